// Which temps code takes for an address though they only ever hold numbers. An address has that of
// a block in it, or comes from IMAGE_ADDR:
//
//     MUL     t1, id, 4u       numbers alone
//     ADD     t2, t1, Data     an address
//     STORE1  t3, t2, t4       sound
//     STORE1  t3, t1, t4       would write to wherever the number leads
#pragma once

#include "legacy/link/handed_over/checks.h"

namespace tzc::tree {

// Follows the walk through the code. A kernel has addresses from its arguments, and from memory.
class Pointers {
  public:
    explicit Pointers(HandedOver& handed)
        : handed_(handed),
          shader_(handed.shader),
          isKernel_(handed.shader->type == ztSHADER_TYPE_CL) {}
    ztSTATUS prepare();

    // For each instruction that can run, in their order.
    ztSTATUS note(const Inst& inst);
    // At the end.
    void warn() const;

  private:
    // Masks of components. Whoever makes a number of a temp that held numbers so far trusts that it
    // always does.
    struct Held {
        uint8_t numbers, addresses, trusted;
        // Numbers from memory, where addresses may lie too. Before an atomic a LOAD is more likely
        // the half of a group that something has parted.
        uint8_t loaded;
    };
    struct Access {
        const Inst* inst;
        uint32_t temp;
        uint8_t component;
    };

    bool mayBeAddress(const Inst& inst);
    bool mayHoldAddress(const Inst& inst, const Source& source) const;
    void trust(const Inst& inst, const Source& source);
    ztSTATUS noteAddress(const Inst& access);

    HandedOver& handed_;
    const ztSHADER* shader_;
    const bool isKernel_;
    sl::Scratch<Held> held_;        // by temp; empty where nothing is to be checked
    sl::Scratch<Access> accesses_;  // through temps
    const Inst* last_ = nullptr;
    bool isLost_ = false;  // some address may be anywhere
};

}  // namespace tzc::tree
