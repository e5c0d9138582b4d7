// A case as it is written, run by the evaluator: no part of the compiler has a say in it.
#pragma once

#include "bed/program/reference.h"
#include "conform/case.h"

namespace conform {

class EvaluatedCase {
  public:
    explicit EvaluatedCase(const Case& source);

    // Of any fragment, as what is drawn must not matter to it: the attributes are made up. What has
    // medium precision is taken for numbers of 16 bits, chosen by the seed.
    Drawn::Fragment drawFragment(const Uniforms& uniforms, uint32_t halfSeed) const;

  private:
    frontend::Program program_;
    StageShaders stages_ = {};
};

}  // namespace conform
