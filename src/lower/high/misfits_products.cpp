// Products of scalars, vectors and matrices.
#include <algorithm>
#include <bit>

#include "lower/high/misfits.h"
#include "tzc/nur/type.h"

using namespace tzc;
using namespace tzc::misfits;

namespace {

// Whether the rows of a are as long as the columns of b. Two vectors are multiplied by components,
// unless it is their dot product, which matrices do not have.
bool canMultiply(uint32_t opcode, const NUR_BuiltinTypeInfo& a, const NUR_BuiltinTypeInfo& b) {
    if (a.kind == NUR_TYPEKIND_SCALAR || b.kind == NUR_TYPEKIND_SCALAR) return true;
    const bool areVectors = a.kind == NUR_TYPEKIND_VECTOR && b.kind == NUR_TYPEKIND_VECTOR;
    if (opcode == NUR_OP_MUL && areVectors) return true;
    if (opcode != NUR_OP_MUL && !areVectors) return false;
    return (a.kind == NUR_TYPEKIND_MATRIX ? a.regCount : a.componentCount) == b.componentCount;
}

// The product of a matrix and a vector is as long as a column, or has a component for each column.
void warnOfShortProduct(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& a,
                        const NUR_BuiltinTypeInfo& b) {
    const bool isColumn = a.kind == NUR_TYPEKIND_MATRIX && b.kind == NUR_TYPEKIND_VECTOR,
               isRow = a.kind == NUR_TYPEKIND_VECTOR && b.kind == NUR_TYPEKIND_MATRIX;
    if (!isColumn && !isRow) return;
    const uint32_t count = isColumn ? a.componentCount : b.regCount, written = inst->dest->swizzle;
    // Whoever writes the first components of a longer variable has chosen them.
    const bool isShort = written >> count,
               isLong = written == leadingChannels(channelCount(written)) &&
                        channelCount(written) < count &&
                        componentsOf(inst->dest) == channelCount(written);
    if (!isShort && !isLong) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage makes %s components than the %u of a %s and a %s", nameOf(inst),
             stageName(functionOf(inst)->shader), isShort ? "more" : "fewer", count, a.name,
             b.name);
}

// How many components the first channels of the source read, if the last of several stands for the
// rest as z does in xyzz. Otherwise 0.
uint32_t componentsBeforeRepeat(const NUR_Operand* source, uint32_t length) {
    const auto component = [source](uint32_t i) { return nurSwizzleChannel(source->swizzle, i); };
    const uint32_t count =
        channelCount(NUR_Swizzle_GetUsedChannels(leadingChannels(length), source->swizzle));
    for (uint32_t i = count; i < length; ++i)
        if (component(i) != component(count - 1)) return 0;
    return count > 1 && count < length ? count : 0;
}

}  // namespace

void misfits::warnOfRepeatedComponent(const NUR_Inst* inst, std::span<NUR_Operand* const> vectors) {
    const bool isNormalized =
        inst->opcode == NUR_OP_NORM ||
        (inst->opcode == NUR_OP_INTRINSIC && inst->src[0]->intrinsic == NUR_INTRIN_NORMALIZE);
    uint32_t count = 0;
    const NUR_Operand* repeating = nullptr;
    for (const NUR_Operand* vector : vectors) {
        const NUR_BuiltinTypeInfo* type = valueTypeOf(vector);
        if (!type || type->kind != NUR_TYPEKIND_VECTOR) continue;
        const uint32_t termCount =
            isNormalized ? std::countr_one(inst->dest->swizzle) : type->componentCount;
        // warnOfShortVector() tells of a result that is longer.
        if (termCount > std::min<uint32_t>(type->componentCount, NUR_CHANNEL_COUNT)) return;
        const uint32_t found = componentsBeforeRepeat(vector, termCount);
        if (!found || (count && count != found)) return;
        count = found;
        repeating = vector;
    }
    if (!repeating) return;
    const auto [quote, name] = nameInMessage(repeating);
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage counts the %c of %s%s%s more than once: to read %u, %s%s",
             nameOf(inst), stageName(functionOf(inst)->shader),
             "xyzw"[nurSwizzleChannel(repeating->swizzle, count - 1)], quote, name, quote, count,
             isNormalized ? "it must write no more" : "its operands must have the type ",
             isNormalized ? "" : builtinType(vectorType(NUR_TYPE_FLOAT, count)).name);
}

bool misfits::fitsShape(const NUR_BuiltinTypeInfo& result, const NUR_BuiltinTypeInfo& source) {
    if (!isMatrix(&result) && !isMatrix(&source)) return true;
    return source.kind == NUR_TYPEKIND_SCALAR ||
           (result.kind == source.kind && result.regCount == source.regCount &&
            result.componentCount == source.componentCount);
}

TZC_ERR misfits::checkProduct(const NUR_Inst* inst) {
    const NUR_BuiltinTypeInfo* a = valueTypeOf(inst->src[0]);
    const NUR_BuiltinTypeInfo* b = valueTypeOf(inst->src[1]);
    if (!a || !b) return TZC_OK;
    if (!areAlike(*a, *b) || !canMultiply(inst->opcode, *a, *b)) return refuseTypes(inst, *a, *b);
    if (inst->opcode != NUR_OP_MUL && !holdsFloats(a))  // no chip has a dot product of integers
        return refuseTypes(inst, builtinType(NUR_TYPE_FLOAT), *a);
    const NUR_BuiltinTypeInfo &result = typeInfo(inst->dest->typeId),
                              &larger = a->kind == NUR_TYPEKIND_SCALAR ? *b : *a;
    const bool hasScalar = a->kind == NUR_TYPEKIND_SCALAR || b->kind == NUR_TYPEKIND_SCALAR;
    if (hasScalar && isMatrix(&larger) && !fitsShape(result, larger))
        return refuseTypes(inst, result, larger);
    // It has a column for each of b, as long as those of a.
    const bool isOfMatrices = isMatrix(a) && isMatrix(b);
    if (isOfMatrices && (!isMatrix(&result) || result.regCount != b->regCount ||
                         result.componentCount != a->componentCount))
        return refuseTypes(inst, result, *b);
    // Only of two vectors comes a matrix, with a column for each component of b.
    const bool makesVector =
        a->kind != b->kind && (a->kind == NUR_TYPEKIND_VECTOR || b->kind == NUR_TYPEKIND_VECTOR);
    if (makesVector && isMatrix(&result)) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "%s in the %s stage makes a vector of a %s and a %s, and its result is a "
                          "%s",
                          nameOf(inst), stageName(functionOf(inst)->shader), a->name, b->name,
                          result.name);
    }
    if (inst->opcode == NUR_OP_MUL) warnOfShortProduct(inst, *a, *b);
    return TZC_OK;
}

TZC_ERR misfits::checkDotProduct(const NUR_Inst* inst) {
    const uint32_t count = inst->opcode - NUR_OP_DP2 + 2;
    for (const NUR_Operand* source : sourcesOf(inst)) {
        const NUR_BuiltinTypeInfo* type = valueTypeOf(source);
        if (type && type->kind == NUR_TYPEKIND_VECTOR && type->componentCount < count)
            return refuseTypes(inst, builtinType(vectorType(NUR_TYPE_FLOAT, count)), *type);
        // A variable of four may hold any vector.
        if (!type || type->componentCount <= count || type->componentCount == NUR_CHANNEL_COUNT ||
            !isReadWhole(source, *type))
            continue;
        TZC_WARN(TZC_ERR_INVALID_DATA, "%s in the %s stage reads %u components of '%s', a %s",
                 nameOf(inst), stageName(functionOf(inst)->shader), count, nameOf(source->symbol),
                 type->name);
    }
    return checkProduct(inst);
}

TZC_ERR misfits::checkCross(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& result,
                            std::span<NUR_Operand* const> vectors) {
    // Of a vec4 it may write the first three components.
    const bool isPart = result.componentCount == 4 && !(inst->dest->swizzle & NUR_ENABLE_W);
    if (result.componentCount != 3 && !isPart)
        return refuseTypes(inst, result, builtinType(NUR_TYPE_FLOAT_X3));
    for (const NUR_Operand* vector : vectors) {
        if (isLiteral(vector)) continue;  // a number stands for each component
        TZC_TRY(checkIsOneValue(inst, vector));
        const NUR_BuiltinTypeInfo* type = valueTypeOf(vector);
        if (type && type->componentCount < 3) return refuseTypes(inst, result, *type);
    }
    if (!(inst->dest->swizzle & NUR_ENABLE_W)) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "%s in the %s stage writes w, and its result has x, y and z alone",
                      nameOf(inst), stageName(functionOf(inst)->shader));
}
