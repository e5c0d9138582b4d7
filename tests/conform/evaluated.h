// A case as it is written, run by the evaluator: no part of the compiler has a say in it.
#pragma once

#include "bed/program/reference.h"
#include "conform/door.h"

namespace conform {

class EvaluatedCase {
  public:
    // What nobody has written may become no number, so that it shows.
    explicit EvaluatedCase(const Case& source, bool marksUndefined = false);

    // Of any fragment, as what is drawn must not matter to it: the attributes are made up. What has
    // medium precision is taken for numbers of 16 bits, chosen by the seed.
    Drawn::Fragment drawFragment(const Bindings& bindings, uint32_t halfSeed) const;
    // Words that depend on the order of the invocations count as written by nobody.
    void compute(Bindings& bindings, const std::array<uint32_t, 3>& groups) const;

  private:
    EvalValues runGroups(const EvalInput& input, const std::array<uint32_t, 3>& groups,
                         bool isBackwards) const;

    frontend::Program program_;
    bool marksUndefined_;
    StageShaders stages_ = {};
    NUR_Shader* kernel_ = nullptr;  // in their place
};

// Of what nobody has written: no number.
inline constexpr uint32_t kUndefinedWord = 0x7fc00000;

// The texels of an image as texels.h has them, for the chip in use.
uint32_t formatOf(const frontend::Program& program, const std::string& image);
// What a Vulkan program gets for what the application has set.
EvalInput inputFor(const frontend::Program& program, const Bindings& bindings);
BufferBlocks buffersOf(const frontend::Program& program);
std::map<std::string, Image*> imagesOf(const frontend::Program& program, const Bindings& bindings);

}  // namespace conform
