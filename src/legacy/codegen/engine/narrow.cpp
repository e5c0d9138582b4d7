// Which formats a temp is extended in is settled once for the whole shader: those in which
// everything that writes it leaves it extended. A path on which some writer does not run counts
// like any other, so now and then a value is extended once more than needed.
#include "legacy/codegen/engine/narrow.h"

namespace tzc::cg {

namespace {

bool isNarrow(uint32_t format) {
    return format >= ztSL_INT8 && format <= ztSL_UINT16;
}

// Whether the result is extended as the format that the instruction writes.
bool extendsResult(const ztSL_INSTRUCTION& inst) {
    const uint32_t format = inst.target.format;
    switch (inst.opcode) {
        case ztSL_MOV:  // hands on all bits of its source
            return inst.source[0].format == format;
        case ztSL_CONV:  // gives a char its sign in all bits, also where it becomes a ushort
            return inst.source[0].format != ztSL_INT8 || format != ztSL_UINT16;
        case ztSL_SET:
        case ztSL_CMP: {  // may be half of a select, which hands on source 1: see isSelectPair()
            const uint32_t condition = inst.target.condition;
            const bool maySelect = sl::isZeroTest(condition) || sl::isMsbTest(condition);
            return !maySelect || inst.source[1].format == format;
        }
        default:
            return true;
    }
}

}  // namespace

ztSTATUS noteExtendedFormats(ztCODEGEN* codegen, std::span<const ztSL_INSTRUCTION> code) {
    const auto readsNarrow = [](const ztSL_INSTRUCTION& inst) {
        return isNarrow(inst.source[0].format) || isNarrow(inst.source[1].format);
    };
    if (std::ranges::none_of(code, readsNarrow)) return ztSTATUS_OK;
    // One entry more than needed: an empty list would say that nothing narrow is read.
    TZC_TRY(codegen->extendedFormats.grow(codegen->tree->tempCount + 1));
    std::ranges::fill(codegen->extendedFormats, UINT16_MAX);  // all, until a write clears some
    for (const ztSL_INSTRUCTION& inst : code) {
        if (sl::roleOf(inst) != sl::Role::Written) continue;
        const uint32_t run = runOf(codegen->tree, sl::targetOf(inst));
        // It is extended in no other format: this clears their bits, and perhaps its own.
        codegen->extendedFormats[run] &= extendsResult(inst) << inst.target.format;
    }
    return ztSTATUS_OK;
}

bool needsExtension(const ztCODEGEN* codegen, const ztSL_INSTRUCTION& reader, uint32_t which) {
    const sl::Source source = sl::sourceOf(reader, which);
    // STORE1 has patterns of its own that do it (rows/memory.inc).
    if (!isNarrow(source.format) || source.isConstant() || reader.opcode == ztSL_STORE1)
        return false;
    return !source.isTemp() ||
           !(codegen->extendedFormats[runOf(codegen->tree, source)] >> source.format & 1);
}

// A signed value is shifted up to the sign bit of the register and back down; of any other one the
// upper bits are cleared.
ztSTATUS emitExtension(ztCODEGEN* codegen, const TZC_MC_INST& move, uint32_t format) {
    const uint32_t spare = format <= ztSL_UINT8 ? 24 : 16;
    const bool isSigned = sl::isSigned(format);
    TZC_MC_INST step = instruction(isSigned ? MC_OP_LSHIFT : MC_OP_AND, MC_TYPE_S32);
    copyDest(step, move);
    _ztCG_SetSource(step, 0, sourceIn(move, 2));
    TZC_TRY(placeConstant(codegen, step, 2, isSigned ? spare : UINT32_MAX >> spare));
    TZC_TRY(_ztCG_EmitInstruction(codegen, step));
    if (!isSigned) return ztSTATUS_OK;
    mcSetOpcode(MC_OP_RSHIFT, &step);
    _ztCG_SetSource(step, 0, readDest(step));
    return _ztCG_EmitInstruction(codegen, step);
}

}  // namespace tzc::cg
