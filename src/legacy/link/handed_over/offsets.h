// Which temps hold the number of an invocation where memory takes bytes:
//
//     MOV    t1, #global_id      kPlain: the words would overlap
//     STORE  t2, Data, t1
//     MUL    t1, #global_id, 4   kInWords: sound
//     STORE1 t2, Data, t1        has the sources of a STORE, and stores t1
#pragma once

#include "legacy/link/handed_over/checks.h"

namespace tzc::tree {

// Follows the walk through a compute shader or a kernel.
class Offsets {
  public:
    explicit Offsets(HandedOver& handed) : handed_(handed), shader_(handed.shader) {}
    ztSTATUS prepare() {
        return isOfWorkGroup(shader_) ? held_.grow(shader_->tempRegCount) : ztSTATUS_OK;
    }
    // For each instruction that can run, in their order.
    void note(const Inst& inst);

  private:
    enum Kind : uint8_t {
        kOther,
        kPlain,    // a number, or an odd multiple of one
        kInWords,  // a number times 4, 8 and so on
        kKindCount
    };
    // The components of a temp that got a value of each kind.
    struct Held {
        uint8_t got[kKindCount];
        uint32_t callCount;  // how many calls stood before it was written
        bool isWritten() const { return got[kOther] | got[kPlain] | got[kInWords]; }
    };

    Kind kindOf(const Source& source, uint32_t positions) const;
    static Kind kindOfProduct(Kind kind, uint32_t factor);
    Kind kindComputed(const Inst& inst) const;
    bool keepsKind(const Source& added) const;
    void checkAccess(const Inst& access);

    HandedOver& handed_;
    const ztSHADER* shader_;
    uint32_t callCount_ = 0;
    sl::Scratch<Held> held_;  // by temp; empty where nothing is to be checked
};

}  // namespace tzc::tree
