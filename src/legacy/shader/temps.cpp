// Which temps an instruction names, by the role of its target.
#include "legacy/shader/temps.h"

#include <algorithm>

namespace tzc::sl {

namespace {

constexpr uint32_t kRegisterBytes = 16;

template <class Operand>
TempUse useOf(const ztSL_INSTRUCTION& inst, const Operand& operand, Place place, Role role,
              uint32_t components) {
    uint32_t count = isLong(operand.format) ? 2 : 1;
    if (inst.opcode == ztSL_COPY && inst.source[1].kind == ztSL_KIND_CONSTANT) {
        const uint64_t bytes = sourceOf(inst, 1).bits();
        count = std::max<uint32_t>(1, (bytes + kRegisterBytes - 1) / kRegisterBytes);
        components = ztSL_ENABLE_XYZW;
    }
    return {operand.number(), place, role, static_cast<uint8_t>(components), operand.isIndexed(),
            operand.offset(), count};
}

template <class Operand>
TempUse indexUseOf(const Operand& operand, Place place, Role role) {
    const uint8_t component = 1u << ((operand.indexMode - ztSL_INDEXED_X) & 3);
    return {operand.indexReg, place, role, component, false, 0, 1};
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
            return inst.target.enable;
        default:
            break;
    }
    const bool looksAcross = inst.target.condition == ztSL_COND_ALLMSB ||
                             inst.target.condition == ztSL_COND_ANYMSB || inst.target.packedCount ||
                             inst.source[0].packedCount;
    if (hasFlag(inst, kPerComponent) && !looksAcross) return inst.target.enable;
    return ztSL_ENABLE_XYZW;
}

TempUses tempsOf(const ztSL_INSTRUCTION& inst) {
    TempUses uses;
    if (inst.opcode == ztSL_NOP) return uses;
    const Source sources[] = {sourceOf(inst, 0), sourceOf(inst, 1)};
    const uint32_t positions = positionsRead(inst);
    for (const uint32_t which : {0, 1}) {
        if (!sources[which].isTemp()) continue;
        uses.add(useOf(inst, sources[which], which ? Place::Source1 : Place::Source0, Role::Read,
                       componentsRead(sources[which].swizzle, positions)));
    }
    for (const uint32_t which : {0, 1}) {
        const Source& source = sources[which];
        if (source.kind == ztSL_KIND_NONE || source.isConstant() || !source.isIndexed()) continue;
        uses.add(indexUseOf(source, which ? Place::Source1Index : Place::Source0Index, Role::Read));
    }
    if (!targetIsTemp(inst)) return uses;
    const Target target = targetOf(inst);
    const Role role = roleOf(inst);
    if (target.isIndexed())
        uses.add(indexUseOf(target, Place::TargetIndex, role == Role::Named ? role : Role::Read));
    uses.add(useOf(inst, target, Place::Target, role, target.enable));
    return uses;
}

ztSTATUS setTemp(ztSL_INSTRUCTION& inst, Place place, uint32_t temp) {
    const auto setNumber = [&](uint32_t& index) {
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
