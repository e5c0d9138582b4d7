// The vertices that a geometry shader emits. Behind each EMIT_VERTEX its outputs are undefined:
//
//     MOV t1, position        both written
//     MOV t2, colour
//     EMIT_VERTEX
//     MOV t1, other
//     EMIT_VERTEX             without a colour
#pragma once

#include "legacy/link/handed_over/checks.h"

namespace tzc::tree {

// Follows the walk through a geometry shader, and knows what it surely emits: up to the first jump
// or call of main.
class Vertices {
  public:
    explicit Vertices(const ztSHADER* shader) : shader_(shader) {}
    void note(const Inst& inst);
    // At the end.
    void warn() const;

  private:
    using Outputs = uint64_t;  // a bit for each of the first ones
    static constexpr uint32_t kMostOutputs = 64;

    Outputs outputsWritten(const Inst& inst) const;
    bool isInFunction(const Inst& inst) const;

    const ztSHADER* shader_;
    bool isStraight_ = true;  // no jump, call or return so far
    Outputs written_ = 0;     // since the last vertex
    Outputs everWritten_ = 0;
    Outputs missing_ = 0;  // in some vertex
};

}  // namespace tzc::tree
