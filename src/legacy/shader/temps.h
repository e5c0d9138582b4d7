// The one walk over the temps that an instruction names: sources, index registers and the target.
//
//     for (const sl::TempUse& use : sl::tempsOf(inst))
//         if (use.isRead()) live[use.temp] |= use.components;
//
// What a CALL or an emit reads, and a source of kind output, name no temp and are not in it.
#pragma once

#include "legacy/shader/opcodes.h"
#include "legacy/shader/operand.h"

namespace tzc::sl {

// In the order of the walk: all reads come before the write.
enum class Place : uint8_t {
    Source0,
    Source1,
    Source0Index,
    Source1Index,
    TargetIndex,
    Target
};

struct TempUse {
    uint32_t temp;  // as the operand numbers it, without its offset
    Place place;
    Role role;           // Read, but for the target, and the index register of a Role::Named one
    uint8_t components;  // that are read or written
    bool isIndexed;      // by a register: any temp of its variable's range may be meant
    uint32_t offset;     // constant
    uint32_t count;      // temps in a row: two for a long value, and all that a COPY takes

    bool isRead() const { return role == Role::Read || role == Role::Updated; }
    bool isWritten() const { return role == Role::Written || role == Role::Updated; }
    // One temp, the one that it names.
    bool isPlain() const { return !isIndexed && !offset && count == 1; }
};

inline constexpr uint32_t kMostTempUses = 6;

// Writes the uses to `out`, and gives their end.
TempUse* listTemps(const ztSL_INSTRUCTION& inst, TempUse* out);

class TempUses {
  public:
    explicit TempUses(const ztSL_INSTRUCTION& inst) : count_(listTemps(inst, uses_) - uses_) {}
    const TempUse* begin() const { return uses_; }
    const TempUse* end() const { return uses_ + count_; }

  private:
    TempUse uses_[kMostTempUses];
    size_t count_;
};

inline TempUses tempsOf(const ztSL_INSTRUCTION& inst) {
    return TempUses(inst);
}

// The positions of a source's swizzle that the result depends on.
uint32_t positionsRead(const ztSL_INSTRUCTION& inst);

inline constexpr uint32_t kMostTemps = ztSL_NUMBER_MASK + 1;
// An index register has 16 bits, which the converter reads with a sign.
inline constexpr uint32_t kLastIndexRegister = 0x7fff;

// Keeps the operand's offset. Out of resources when the number does not fit the place.
ztSTATUS setTemp(ztSL_INSTRUCTION& inst, Place place, uint32_t temp);

// `map` takes a TempUse and gives its new number.
template <class Map>
ztSTATUS renumberTemps(ztSL_INSTRUCTION& inst, Map map) {
    for (const TempUse& use : tempsOf(inst)) {
        const uint32_t temp = map(use);
        if (temp == use.temp) continue;
        if (const ztSTATUS status = setTemp(inst, use.place, temp)) return status;
    }
    return ztSTATUS_OK;
}

}  // namespace tzc::sl
