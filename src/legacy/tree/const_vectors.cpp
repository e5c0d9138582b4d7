// Constants that fill one temp become one uniform:
//
//     MOV t.x, 1.0         ADD o, constants, b
//     MOV t.y, 2.0
//     ADD o, t, b
#include "config/chip.h"
#include "legacy/tree/readers.h"

using namespace tzc;
using namespace tzc::tree;

namespace {

// What the MOVs of one temp put into it.
struct ConstantVector {
    uint32_t words[ztUNIFORM_INITIALIZER_WORDS];
    uint32_t enable;
    uint32_t format;
    uint32_t first;  // of its MOVs
};

bool ztLINKTREE_CollectComponentWrite(ConstantVector& vector, const ztSL_INSTRUCTION& inst) {
    const sl::Source source = sl::sourceOf(inst, 0);
    if (!isPlainMov(inst) || !source.isConstant() || source.format != vector.format ||
        (inst.target.enable & vector.enable))
        return false;
    vector.enable |= inst.target.enable;
    for (uint32_t component = 0; component < 4; ++component)
        if (inst.target.enable >> component & 1) vector.words[component] = source.bits();
    return true;
}

// Whether all writers of the temp are MOVs of constants that may be one.
bool collectVector(const ztLINKTREE* tree, const ztLINKTREE_TEMP& temp, ConstantVector& vector) {
    if (!temp.inUse || temp.isOutput || temp.isInRange || !temp.users || !temp.definitions ||
        !temp.definitions->next)
        return false;
    const uint32_t last = temp.definitions->index;  // the list begins with the latest
    vector.format = tree->shader->code[last].target.format;
    if (vector.format != ztSL_FLOAT && vector.format != ztSL_INT && vector.format != ztSL_UINT)
        return false;
    for (const ztLINKTREE_ITEM* writer : Chain(temp.definitions)) {
        vector.first = writer->index;  // and ends with the first
        if (!ztLINKTREE_CollectComponentWrite(vector, tree->shader->code[vector.first]))
            return false;
    }
    return ztLINKTREE_IsStraightRange(tree, vector.first, last) &&
           !hasInstructionIn(temp.users, vector.first, last);
}

// The readers read the uniform in place of the temp, if they can. Else one MOV of it stays.
ztSTATUS useUniform(const ztLINKTREE* tree, uint32_t number, const ConstantVector& vector) {
    ztUNIFORM* uniform;
    const uint32_t type =
        ztTYPE_GetTypeFromFormat(vector.format, std::bit_width(vector.enable), /*rows=*/1);
    TZC_TRY(ztSHADER_AddConstVectorUniform(tree->shader, type, vector.words, &uniform));
    const ztLINKTREE_TEMP& temp = tree->tempArray[number];
    ztSL_INSTRUCTION* code = tree->shader->code;
    ztSL_INSTRUCTION mov = code[vector.first];
    uniform->precision = mov.target.precision;
    const sl::Source value =
        sl::read(uniform).as(vector.format).swizzled(ztSL_ConvertEnable2Swizzle(vector.enable));
    for (const ztLINKTREE_ITEM* writer : Chain(temp.definitions)) code[writer->index] = {};

    bool canReplace = temp.isPrivate();
    for (const ztLINKTREE_ITEM* user : Chain(temp.users))
        canReplace = canReplace && takesAnySource(code[user->index]) &&
                     readsAsSource(code[user->index], number, vector.format, vector.enable);
    if (canReplace) {
        replaceReads(tree, number, value);
        return ztSTATUS_OK;
    }
    mov.target.enable = vector.enable;
    sl::setSource(mov, 0, value);
    code[vector.first] = mov;
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS ztLINKTREE_AllocateConstVectors(ztLINKTREE* tree) {
    uint32_t vectors;
    TZC_TRY(ztSHADER_GetUniformVectorCount(tree->shader, &vectors));
    const uint32_t limit =
        uniformVectorLimit(tree->hwCaps, tree->patchId, tree->shader->type == ztSHADER_TYPE_VERTEX);
    const uint32_t before = vectors;
    for (uint32_t number = 0; number < tree->tempCount && vectors < limit; ++number) {
        ConstantVector vector{};
        if (!collectVector(tree, tree->tempArray[number], vector)) continue;
        TZC_TRY(useUniform(tree, number, vector));
        ++vectors;
    }
    return vectors == before ? ztSTATUS_OK : refresh(tree);
}
