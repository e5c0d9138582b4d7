// What the code generators count in a shader before they begin: opcodes, and the built-ins and
// precisions in use.
#include "legacy/shader/members/records.h"
#include "legacy/shader/shader.h"
#include "legacy/shader/temps.h"

using namespace tzc;
using sl::Source;

namespace {

// Only the older slots say -1 for a built-in that is not there; the others keep the caller's value.
void fillBuiltinSlots(const ztSHADER* shader, ztSHADER_INFO* info) {
    for (int32_t id = ztBUILTIN_POSITION; id >= ztBUILTIN_SUBSAMPLE_DEPTH; --id)
        if (id != ztBUILTIN_HELPER_INVOCATION) info->builtinSlot[sl::builtinOf(id)->infoSlot] = -1;
    const auto fill = [&](int32_t id, sl::BuiltinSide side, uint32_t value) {
        const sl::Builtin* builtin = sl::builtinOf(id);
        if (builtin && builtin->infoSides & side) info->builtinSlot[builtin->infoSlot] = value;
    };
    for (const ztATTRIBUTE* attribute : attributesOf(shader))
        fill(sl::builtinIdOf(attribute), sl::kFromInput, attribute->index);
    for (const ztOUTPUT* output : outputsOf(shader))
        fill(sl::builtinIdOf(output), sl::kFromOutput, output->tempIndex);
    for (const ztVARIABLE* variable : variablesOf(shader))
        fill(sl::builtinIdOf(variable), sl::kFromVariable, variable->tempIndex);
}

// These four slots hold temps, as no input fills them (members/builtins.inc).
void noteTemp(ztSHADER_INFO* info, int32_t temp) {
    info->usesVertexIdTemp |= temp == info->builtinSlot[ztINFO_SLOT_VERTEX_ID];
    info->usesInstanceIdTemp |= temp == info->builtinSlot[ztINFO_SLOT_INSTANCE_ID];
    info->usesDepthTemp |= temp == info->builtinSlot[ztINFO_SLOT_DEPTH];
    info->usesSubsampleDepthTemp |= temp == info->builtinSlot[ztINFO_SLOT_SUBSAMPLE_DEPTH];
}

bool readsInput(const ztSHADER_INFO* info, const Source& source, uint32_t slot) {
    return source.kind == ztSL_KIND_ATTRIBUTE &&
           static_cast<int32_t>(source.number()) == info->builtinSlot[slot];
}

bool comparesTwo(const ztSL_INSTRUCTION& inst) {
    constexpr uint8_t kComparing[] = {ztSL_JMP, ztSL_JMP_ANY, ztSL_KILL, ztSL_SET, ztSL_CMP};
    return std::ranges::count(kComparing, inst.opcode) && !sl::isZeroTest(inst.target.condition);
}

// Whether the source keeps a shader out of dual-16 mode, in which values have 16 bits. That has
// ways of its own for the position, for constants, and for normalising what is no temp.
bool needsHighPrecision(const ztSHADER_INFO* info, const ztSL_INSTRUCTION& inst,
                        const Source& source) {
    // What the stage before hands on becomes a 16-bit float, which would spoil an integer.
    if (source.kind == ztSL_KIND_ATTRIBUTE &&
        (source.format == ztSL_INT || source.format == ztSL_UINT))
        return true;
    if (source.precision != ztPRECISION_HIGH || source.isConstant()) return false;
    if (inst.opcode == ztSL_NORM) return source.isTemp();
    if (source.isUniform() && comparesTwo(inst)) return true;
    // Beside something else of high precision a uniform does not count. The rule takes a first
    // source for that something even when it is the uniform itself, so only a second one can count:
    // with u alone of high precision, `MUL t, a, u` counts, and `MUL t, u, a` does not. That is
    // odd, and stays, since it decides which shaders run in dual-16 mode.
    if (source.isUniform())
        return inst.target.precision != ztPRECISION_HIGH &&
               inst.source[0].precision != ztPRECISION_HIGH;
    return !readsInput(info, source, ztINFO_SLOT_POSITION);
}

void noteInstruction(ztSHADER_INFO* info, const ztSL_INSTRUCTION& inst) {
    if (inst.target.enable) {
        info->usesHighPrecision |= inst.target.precision == ztPRECISION_HIGH;
        info->usesIntegerTarget |=
            inst.target.format == ztSL_INT || inst.target.format == ztSL_UINT;
        if (inst.target.indexMode) noteTemp(info, inst.targetIndexReg);
    }
    for (const Source& source : {sl::sourceOf(inst, 0), sl::sourceOf(inst, 1)}) {
        if (source.isTemp()) noteTemp(info, source.number());
        if (source.isIndexed()) noteTemp(info, source.indexReg);
        info->readsPositionInput |= readsInput(info, source, ztINFO_SLOT_POSITION);
        info->readsFrontFacingInput |= readsInput(info, source, ztINFO_SLOT_FRONT_FACING);
        info->usesHighPrecision |= needsHighPrecision(info, inst, source);
    }
}

}  // namespace

ztSTATUS ztSHADER_CollectShaderInfo(const ztSHADER* shader, ztSHADER_INFO* info) {
    fillBuiltinSlots(shader, info);
    // The older code generator gives every load of a vertex shader a level.
    const bool addsLevels =
        shader->type == ztSHADER_TYPE_VERTEX && !ztSHADER_UsesNurCodeGenerator();
    uint32_t previous = ztSL_NOP;
    for (const ztSL_INSTRUCTION& inst : codeSlotsOf(shader)) {
        if (inst.opcode < ztSL_OPCODE_COUNT) ++info->opcodeCount[inst.opcode];
        if (addsLevels && sl::hasFlag(inst, sl::kTextureLoad) && previous != ztSL_TEXLOD)
            ++info->opcodeCount[ztSL_TEXLOD];
        noteInstruction(info, inst);
        previous = inst.opcode;
    }
    return ztSTATUS_OK;
}
