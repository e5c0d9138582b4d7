#include "hwpass/uniform_blocks/stage_uniforms.h"

#include <algorithm>

#include "hwpass/walks.h"
#include "support/try.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

constexpr uint16_t kNoGroup = 0xffff;

bool mayReadAnyElement(const NUR_Inst* inst, const NUR_Operand* source) {
    return hasRunTimeIndex(source) || isArrayOfLoad(inst, source) ||
           (inst->opcode == NUR_OP_GET_SAMPLER_IDX && source == inst->src[0]);
}

// An array is used up to the last element that an instruction reads.
void noteRead(const NUR_Shader* shader, const NUR_Inst* inst, const NUR_Operand* source) {
    NUR_Symbol* symbol = source->symbol;
    symbol->flags |= NUR_UNIFLAG_USED;
    const NUR_Type* type = typeAt(shader, symbol->typeId);
    if (!type || type->kind != NUR_TYPEKIND_ARRAY) return;

    uint32_t count = arrayLengthOf(type);
    if (!mayReadAnyElement(inst, source)) {
        const uint32_t regsOfElement =
            std::max(NUR_Type_GetVirRegCount(shader, type, /*outerLength=*/1), 1u);
        const uint32_t element = std::max(constantOffsetOf(source), 0) / regsOfElement;
        // A read behind the end of an array does not make it longer, unless its length was left
        // open. Even then a constant has no more elements than it has values.
        const bool hasEnd =
            !(type->flags & NUR_TYPEFLAG_UNSIZED_ARRAY) || symbol->flags & NUR_UNIFLAG_INITIALIZED;
        count = hasEnd ? std::min(element + 1, count) : element + 1;
    }
    symbol->uniform->usedCount = std::max(symbol->uniform->usedCount, static_cast<int32_t>(count));
}

}  // namespace

void tzc::forgetUsedSamplers(NUR_Shader* shader) {
    for (const uint32_t id : idsOf(shader->uniforms)) {
        NUR_Symbol* symbol = symbolAt(shader, id);
        if (!symbol || symbol->kind != NUR_SYM_SAMPLER) continue;
        symbol->flags &= ~NUR_UNIFLAG_USED;
        symbol->flags2 &= ~NUR_SYMFLAG2_FUNC_STATIC;
    }
}

// Through an index known only at run time, or one that was, as that of an unrolled loop.
bool tzc::mayReadNextMember(const NUR_Inst* inst, const NUR_Operand* source) {
    const NUR_Symbol* uniform = source->symbol;
    if (!(uniform->flags & NUR_SYMFLAG_FIELD)) return false;
    return hasRunTimeIndex(source) || isArrayOfLoad(inst, source) ||
           static_cast<uint32_t>(constantOffsetOf(source)) >=
               NUR_Symbol_GetVirRegCount(shaderOf(uniform), uniform);
}

TZC_ERR tzcUF_CalcUniformUsedSizes(NUR_Shader* shader) {
    TZC_TRY(NUR_Shader_ReindexSymbolList(shader, &shader->uniforms));
    // What a front end has marked stays used, since a driver may set it. Constants nobody sets, so
    // of them only those count that the code reads.
    for (uint32_t position = 0; position < shader->uniforms.count; ++position) {
        NUR_Symbol* symbol = uniformAt(shader, position);
        if (symbol && symbol->flags & NUR_UNIFLAG_INITIALIZED) symbol->flags &= ~NUR_UNIFLAG_USED;
    }
    for (NUR_Inst* inst : AllInsts(shader)) {
        for (const NUR_Operand* source : AllSources(inst)) {
            if (uniformIn(source)) noteRead(shader, inst, source);
        }
    }
    for (uint32_t position = 0; position < shader->uniforms.count; ++position) {
        NUR_Symbol* symbol = uniformAt(shader, position);
        if (!symbol) continue;
        if (shader->flags2 & NUR_SHADERFLAG2_ROBUST_ADDRESSES) {
            TZC_TRY(NUR_Shader_SetAddrUniformType(shader, symbol));
        }
        // One that no code reads counts whole: if it gets registers, it is for what the driver
        // sets.
        int32_t& usedCount = symbol->uniform->usedCount;
        if (usedCount < 0) usedCount = static_cast<int32_t>(outerLengthOf(symbol));
    }
    return TZC_OK;
}

uint32_t tzcUF_FindLinkedUniformIndex(const NUR_Shader* shader, uint32_t position) {
    const NUR_Symbol* first = uniformAt(shader, position);
    if (!first || first->uniform->groupEnd == kNoGroup) return position;
    for (uint32_t last = position; last < shader->uniforms.count; ++last) {
        const NUR_Symbol* symbol = uniformAt(shader, last);
        if (symbol && symbol->uniform->physicalIndex == first->uniform->groupEnd) return last;
    }
    return position;
}

uint32_t _tzcUF_GetUniformElementType(const NUR_Symbol* uniform) {
    const NUR_BuiltinTypeInfo& type = innermostType(shaderOf(uniform), uniform->typeId);
    const bool isNumbers = type.kind >= NUR_TYPEKIND_SCALAR && type.kind <= NUR_TYPEKIND_MATRIX;
    const bool isLoadable = isNumbers && !(type.flags & NUR_BUILTIN_PACKED) &&
                            builtinType(type.componentTypeId).byteSize <= sizeof(uint32_t);
    return isLoadable ? type.rowTypeId : uint32_t{NUR_TYPE_UNKNOWN};
}

// Indexes count registers. One that runs from member to member of a structure meets several types,
// so there each has the bytes of a whole register.
uint32_t _tzcUF_GetElementStride(const NUR_Symbol* uniform) {
    constexpr uint32_t kOfField = NUR_SYMFLAG_FIELD | NUR_UNIFLAG_INITIALIZED;
    if ((uniform->flags & kOfField) == NUR_SYMFLAG_FIELD) return kRegisterBytes;
    return builtinType(_tzcUF_GetUniformElementType(uniform)).byteSize;
}
