// An ES 2 shader keeps its integers in floats, and truncates with a CONV from float to float. That
// becomes a conversion to an integer where the value only ends in index registers, else one there
// and back, or on chips without integers floor(|x|) * sign(x). The first case is only for chips
// with TZC_HW_FULL_LINKER, and for an index from which nothing but other indices is computed, with
// whole numbers:
//
//     CONV t5, x                   F2I  t5, x
//     MUL  t6, t5, 2.0        ->   MUL  t6, t5, 2
//     ADD  r, k[t5], k[t6]         ADD  r, k[t5], k[t6]
#include <cmath>

#include "config/patch_ids.h"
#include "legacy/shader/emitter.h"
#include "legacy/tree/tree.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

constexpr uint32_t kLongestChain = 16;

bool isTruncation(const ztSL_INSTRUCTION& inst) {
    const sl::Source format = sl::sourceOf(inst, 1);
    return inst.opcode == ztSL_CONV && inst.rounding == ztSL_ROUND_RTZ &&
           inst.target.format == ztSL_FLOAT && inst.source[0].format == ztSL_FLOAT &&
           format.isConstant() && format.bits() == ztSL_FLOAT;
}

bool isWholeNumber(const sl::Source& source) {
    constexpr float kLargest = 32767;  // that a ztSL_INT16 can hold too
    const float value = std::bit_cast<float>(source.bits());
    return source.isConstant() && source.format == ztSL_FLOAT && !source.hasModifier() &&
           std::fabs(value) <= kLargest && value == static_cast<float>(static_cast<int32_t>(value));
}

constexpr uint32_t kOnlyIndex = 2;

// Which source is the temp, 0 or 1; kOnlyIndex if it is none. Where the target is read, as by a
// STORE, that counts as source 0: ztLINKTREE_IsIntegerOnly() lets none of these pass.
uint32_t sourceThatIs(const ztSL_INSTRUCTION& inst, uint32_t temp) {
    for (const sl::TempUse& use : sl::tempsOf(inst)) {
        if (use.temp != temp || !use.isRead()) continue;
        if (use.place <= sl::Place::Source1) return use.place == sl::Place::Source1;
        if (use.place == sl::Place::Target) return 0;
    }
    return kOnlyIndex;
}

// Whether the result only ends in index registers. It may be added to or multiplied by a whole
// number on the way, or be compared with one, if the chip compares integers.
bool ztLINKTREE_IsIntegerOnly(const ztLINKTREE* tree, const ztSL_INSTRUCTION& writer,
                              uint32_t depth) {
    const ztLINKTREE_TEMP& temp = tree->tempArray[sl::targetOf(writer).number()];
    if (!temp.isIndexRegister || !temp.isPrivate() || temp.definitions->next || writer.saturate ||
        depth > kLongestChain)
        return false;
    for (const ztLINKTREE_ITEM* user : Chain(temp.users)) {
        const ztSL_INSTRUCTION& reader = tree->shader->code[user->index];
        const uint32_t which = sourceThatIs(reader, temp.index), other = 1 - which;
        if (which == kOnlyIndex) continue;
        if (!isWholeNumber(sl::sourceOf(reader, other)) ||
            sl::sourceOf(reader, which).hasModifier())
            return false;
        const uint32_t opcode = reader.opcode;
        const bool stays = opcode == ztSL_JMP
                               ? hasFeature(tree, TZC_HW_INT_JMP_COMPARE)
                               : (opcode == ztSL_ADD || opcode == ztSL_SUB || opcode == ztSL_MUL) &&
                                     ztLINKTREE_IsIntegerOnly(tree, reader, depth + 1);
        if (!stays) return false;
    }
    return true;
}

// Makes integers of the result and of all that is computed from it. Only for what
// ztLINKTREE_IsIntegerOnly() has let pass: this follows the same readers, and trusts that they end,
// and that each has a whole number for its other source.
void ztLINKTREE_SetIntegerChain(const ztLINKTREE* tree, ztSL_INSTRUCTION& writer, uint32_t format) {
    writer.target.format = format;
    const uint32_t temp = sl::targetOf(writer).number();
    for (const ztLINKTREE_ITEM* user : Chain(tree->tempArray[temp].users)) {
        ztSL_INSTRUCTION& reader = tree->shader->code[user->index];
        const uint32_t which = sourceThatIs(reader, temp), other = 1 - which;
        if (which == kOnlyIndex) continue;
        const float value = std::bit_cast<float>(sl::sourceOf(reader, other).bits());
        reader.source[which].format = format;
        sl::setSource(reader, other, sl::constant(static_cast<int32_t>(value)).as(format));
        if (reader.opcode != ztSL_JMP) ztLINKTREE_SetIntegerChain(tree, reader, format);
    }
}

void convert(const ztLINKTREE* tree, sl::Emitter& emitter, ztSL_INSTRUCTION& inst) {
    const sl::Source value = sl::sourceOf(inst, 0);
    const uint32_t enable = inst.target.enable;
    inst.rounding = ztSL_ROUND_DEFAULT;
    sl::setSource(inst, 1, {});
    if (hasFeature(tree, TZC_HW_FULL_LINKER) && ztLINKTREE_IsIntegerOnly(tree, inst, 0)) {
        inst.opcode = ztSL_F2I;
        ztLINKTREE_SetIntegerChain(
            tree, inst, isListed(kShortConversionApps, tree->patchId) ? ztSL_INT16 : ztSL_INT);
    } else if (hasFeature(tree, TZC_HW_INTEGER)) {
        inst.opcode = ztSL_I2F;
        sl::setSource(inst, 0, emitter.emit(ztSL_F2I, emitter.newTemp(ztSL_INT, enable), value));
    } else {
        const sl::Source size = emitter.compute(ztSL_ABS, enable, value);
        inst.opcode = ztSL_MUL;
        sl::setSource(inst, 0, emitter.compute(ztSL_FLOOR, enable, size));
        sl::setSource(inst, 1, emitter.compute(ztSL_SIGN, enable, value));
    }
}

}  // namespace

ztSTATUS tzc::tree::convertTruncations(ztLINKTREE* tree, bool* changed) {
    ztSHADER* shader = tree->shader;
    const auto code = codeOf(shader);
    *changed = shader->clientApiVersion == ztCLIENT_ES20 && std::ranges::any_of(code, isTruncation);
    if (!*changed) return ztSTATUS_OK;
    sl::Emitter emitter(shader);
    for (uint32_t index = 0; index < code.size(); ++index) {
        if (!isTruncation(code[index])) continue;
        emitter.before(index).setLocation(code[index].srcLoc);
        convert(tree, emitter, code[index]);
    }
    TZC_TRY(emitter.finish());
    return ztSHADER_Pack(shader);
}
