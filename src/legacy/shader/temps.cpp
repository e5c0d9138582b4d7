// Which temps an instruction names, by the role of its target.
#include "legacy/shader/temps.h"

#include <algorithm>
#include <array>

#include "nur/type/table.h"

namespace tzc::sl {

namespace {

// Indexed by positions and swizzle.
constexpr auto kComponentsRead = [] {
    // Built at compile time: 16 masks of positions by 256 swizzles, one byte each. The walk then
    // needs a single lookup for each source.
    std::array<std::array<uint8_t, 256>, 16> table{};
    for (uint32_t positions = 0; positions < table.size(); ++positions)
        for (uint32_t swizzle = 0; swizzle < table[0].size(); ++swizzle)
            table[positions][swizzle] = componentsRead(swizzle, positions);
    return table;
}();

// Every pass comes here for every operand, so it reads the words where they lie.
template <class Word>
TempUse useOf(const Word& word, uint32_t indexReg, Place place, Role role, uint8_t components) {
    const bool isIndexed = word.indexMode != ztSL_NOT_INDEXED;
    // Without an index, the field of the index register holds the rest of the offset.
    const uint32_t lowOffset = word.index >> ztSL_NUMBER_BITS & ztSL_LOW_OFFSET_MASK;
    // The values stand in the order of TempUse's members. Without an index, low offset bits of 2
    // and an index field of 4 give offset 6. With one, only the 2 counts, and listTemps lists the
    // register as a use of its own.
    return {word.index & ztSL_NUMBER_MASK,
            place,
            role,
            components,
            isIndexed,
            lowOffset + (isIndexed ? 0 : indexReg),
            isLong(word.format) ? 2u : 1u};
}

TempUse indexUseOf(uint32_t indexMode, uint32_t indexReg, Place place, Role role) {
    // The modes follow each other from ztSL_INDEXED_X, so the difference is the component: X gives
    // mask 1, and the mode two further on gives 1 << 2, which is 4.
    const uint8_t component = 1u << ((indexMode - ztSL_INDEXED_X) & 3);
    return {indexReg, place, role, component, false, 0, 1};
}

// A COPY takes whole registers, as many as its bytes fill.
void widenToCopy(const ztSL_INSTRUCTION& inst, std::span<TempUse> uses) {
    const uint64_t bytes = sourceOf(inst, 1).bits();
    for (TempUse& use : uses) {
        // Index registers keep their single component; only the data moved and its destination
        // grow.
        if (use.place != Place::Source0 && use.place != Place::Target) continue;
        // Rounds up, so one byte more than a full register takes a second one. Zero bytes still
        // count as one temp.
        use.count = std::max<uint32_t>(1, (bytes + kRegisterBytes - 1) / kRegisterBytes);
        use.components = ztSL_ENABLE_XYZW;
    }
}

}  // namespace

uint32_t positionsRead(const ztSL_INSTRUCTION& inst) {
    switch (inst.opcode) {
        case ztSL_DP2:
        case ztSL_NORM_DP2:
            return ztSL_ENABLE_XY;
        case ztSL_DP3:
        case ztSL_NORM_DP3:
        case ztSL_CROSS:
            return ztSL_ENABLE_XYZ;
        case ztSL_NORM:
            // As many components enter the length as are written.
            return inst.target.enable;
        default:
            break;
    }
    // These answer by all components, or have several values in one.
    const bool looksAcross = inst.target.condition == ztSL_COND_ALLMSB ||
                             inst.target.condition == ztSL_COND_ANYMSB || inst.target.packedCount ||
                             inst.source[0].packedCount;
    // Each result component needs only its own position: a target that enables just y reads what
    // the second entry of the swizzle selects, and nothing else.
    if (hasFlag(inst, kPerComponent) && !looksAcross) return inst.target.enable;
    // For all others every position counts. Naming too many only keeps a value alive longer, while
    // leaving one out could let a pass drop a value still needed.
    return ztSL_ENABLE_XYZW;
}

// `first` must have room for kMostTempUses: two sources, their two index registers, the target's
// index register and the target. Uses are written in the order of Place, and the result points
// behind the last one.
[[gnu::flatten]] TempUse* listTemps(const ztSL_INSTRUCTION& inst, TempUse* const first) {
    if (inst.opcode == ztSL_NOP) return first;
    TempUse* out = first;
    const auto& components = kComponentsRead[positionsRead(inst)];
    const auto addSource = [&](uint32_t which, Place place) {
        const ztSL_SOURCE& source = inst.source[which];
        if (source.kind == ztSL_KIND_TEMP)
            *out++ = useOf(source, inst.sourceIndexReg[which], place, Role::Read,
                           components[source.swizzle]);
    };
    const auto addIndex = [&](uint32_t which, Place place) {
        const ztSL_SOURCE& source = inst.source[which];
        // Asked apart from addSource, because a uniform or an input names no temp itself but may
        // still be indexed by one. An empty or constant source has no index register, whatever its
        // indexMode field holds.
        if (source.indexMode && source.kind != ztSL_KIND_NONE && source.kind != ztSL_KIND_CONSTANT)
            *out++ = indexUseOf(source.indexMode, inst.sourceIndexReg[which], place, Role::Read);
    };
    addSource(0, Place::Source0);
    addSource(1, Place::Source1);
    addIndex(0, Place::Source0Index);
    addIndex(1, Place::Source1Index);
    if (targetIsTemp(inst)) {
        // The index register of a target is read even though the target is written. With
        // Role::Named it shares that role, and then counts as neither read nor written.
        const Role role = roleOf(inst);
        if (inst.target.indexMode)
            *out++ = indexUseOf(inst.target.indexMode, inst.targetIndexReg, Place::TargetIndex,
                                role == Role::Named ? role : Role::Read);
        *out++ = useOf(inst.target, inst.targetIndexReg, Place::Target, role, inst.target.enable);
    }
    // The byte count is known only when source 1 is a constant; otherwise the uses keep the counts
    // that useOf gave.
    if (inst.opcode == ztSL_COPY && inst.source[1].kind == ztSL_KIND_CONSTANT)
        widenToCopy(inst, {first, out});
    return out;
}

// A number that does not fit is refused before anything is written, so the operand stays as it
// was.
ztSTATUS setTemp(ztSL_INSTRUCTION& inst, Place place, uint32_t temp) {
    const auto setNumber = [&](uint32_t& index) {
        // A larger number would spill into the offset bits that lie above it in the same word.
        if (temp > ztSL_NUMBER_MASK) return ztSTATUS_OUT_OF_RESOURCES;
        index = (index & ~uint32_t{ztSL_NUMBER_MASK}) | temp;
        return ztSTATUS_OK;
    };
    const auto setRegister = [&](uint16_t& indexReg) {
        if (temp > kLastIndexRegister) return ztSTATUS_OUT_OF_RESOURCES;
        indexReg = static_cast<uint16_t>(temp);
        return ztSTATUS_OK;
    };
    switch (place) {
        case Place::Source0:
            return setNumber(inst.source[0].index);
        case Place::Source1:
            return setNumber(inst.source[1].index);
        case Place::Source0Index:
            return setRegister(inst.sourceIndexReg[0]);
        case Place::Source1Index:
            return setRegister(inst.sourceIndexReg[1]);
        case Place::TargetIndex:
            return setRegister(inst.targetIndexReg);
        default:
            return setNumber(inst.target.index);
    }
}

}  // namespace tzc::sl
