// Packed vectors: 8- or 16-bit components side by side in the 32-bit channels.
//
// SWIZZLE moves such components about. This one swaps the halves of a vector of four shorts:
//
//     SWIZZLE  d, value, 0x1032, 0xff
//
// Four bits of the selectors say for each component of d which one of the value it gets. The lowest
// four are 2, so component 0 gets component 2, and so on. The mask has a bit for each byte of d
// that is written.
#pragma once

#include "lower/patterns/common.h"

namespace tzc {

// The last two sources of a SWIZZLE, put together component by component.
class Selection {
  public:
    explicit Selection(uint32_t componentBytes) : componentBytes_(componentBytes) {}

    void add(uint32_t to, uint32_t from) {
        selectors_ |= uint64_t{from} << (kSelectorBits * to);
        mask_ |= ((1u << componentBytes_) - 1) << (componentBytes_ * to);
    }
    bool isEmpty() const { return !mask_; }

    // More than eight selectors need a uniform.
    void storeSelectors(PatternContext* context, NUR_Operand* operand) const;
    void storeMask(NUR_Operand* operand) const { becomeNumber(operand, NUR_TYPE_INT, mask_); }

    static constexpr uint32_t kSelectorBits = 4;

  private:
    uint32_t componentBytes_;
    uint64_t selectors_ = 0;
    uint32_t mask_ = 0;
};

// Works out the selection of the SWIZZLE that is being made.
using SelectionRule = Selection (*)(const PatternContext* context, const NUR_Inst* swizzle);

template <SelectionRule rule>
void setSelectors(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    rule(context, inst).storeSelectors(context, operand);
}
template <SelectionRule rule>
void setByteMask(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    rule(context, inst).storeMask(operand);
}

// The packed vector of this component that fills so many channels.
uint32_t packedType(uint32_t componentTypeId, uint32_t channelCount);
// The components of a packed vector; of any other destination, the channels that it writes.
uint32_t countComponents(const NUR_Operand* dest);

// At the mask of a SWIZZLE: notes that the whole destination is written, if the mask says so.
void markFullWriteIfAll(PatternContext*, NUR_Inst*, NUR_Operand*);
// At the selectors of a SWIZZLE: each component stays in its place.
void selectInPlace(PatternContext*, NUR_Inst*, NUR_Operand*);

}  // namespace tzc
