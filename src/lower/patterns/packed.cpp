/*
 * Turns selections gathered component by component into SWIZZLE operands, and derives the types,
 * counts and full-write marks that packed destinations need.
 */
#include "lower/patterns/packed.h"

namespace tzc {

void Selection::storeSelectors(PatternContext* context, NUR_Operand* operand) const {
    const uint32_t words[] = {static_cast<uint32_t>(selectors_),
                              static_cast<uint32_t>(selectors_ >> 32)};
    const uint32_t bytesOfFirstWord = 32 / kSelectorBits * componentBytes_;
    // The mask shows whether a ninth selector is in use: for bytes the first word serves mask bits
    // 0 to 7, so 0x7 fits a number but 0x111 needs both words.
    if (!(mask_ >> bytesOfFirstWord)) return becomeNumber(operand, NUR_TYPE_UINT, words[0]);
    check(context, setConstantUniform(context->shader, operand, NUR_TYPE_UINT_X2, words));
}

uint32_t packedType(uint32_t componentTypeId, uint32_t channelCount) {
    const uint32_t perChannel = kChannelBytes / builtinType(componentTypeId).byteSize;
    // Three channels round up to four, so bytes give 16 components.
    return NUR_TypeId_ComposePackedType(componentTypeId, std::bit_ceil(channelCount) * perChannel);
}

uint32_t countComponents(const NUR_Operand* dest) {
    if (isPacked(dest)) return typeInfo(dest).componentCount;
    return enabledCount(dest);
}

void markFullWriteIfAll(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    const NUR_Operand* dest = inst->dest;
    if (!isPacked(dest) || !isImmediate(operand)) return;
    const uint32_t byteCount = typeInfo(dest).componentsPerReg * componentBytes(dest);
    // For 32 bytes the shift below would be undefined.
    if (byteCount > kRegisterBytes) return;
    // Eight bytes from z on give 0xff << 8, which is 0xff00.
    const uint32_t all = ((1u << byteCount) - 1) << (kChannelBytes * firstChannel(dest->swizzle));
    if (operand->immediate == all) inst->isFullDef = 1;
}

void selectInPlace(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    const uint32_t bytes = componentBytes(inst->dest);
    Selection selection(bytes);
    // Shorts give 0x76543210, a plain number; bytes take sixteen selectors and so a uniform.
    for (uint32_t i = 0; i < kRegisterBytes / bytes; ++i) selection.add(i, i);
    selection.storeSelectors(context, operand);
}

}  // namespace tzc
