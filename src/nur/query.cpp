// Counts over a shader, the gate of its dumps, and the moves around a call.
#include "tzc/nur/query.h"

#include <algorithm>

#include "config/gates.h"
#include "nur/code/opcode_table.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/hash_table.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

constexpr uint32_t kReadsSampler =
    NUR_UNIFLAG_USED | NUR_UNIFLAG_USED_IN_LTC | NUR_UNIFLAG_USED_IN_TEXTURE_SIZE;

// Whether the slots of a texture and a sampler that are bound apart hold another such pair too. The
// allocator finds that out anew when it places them (codegen/uniforms/pairs.cpp).
bool holdsPair(const NUR_Symbol* pair, const NUR_Symbol* other) {
    const auto holds = [](uint16_t element, uint16_t part) {
        return element == part || element == NUR_ELEMENT_BY_REGISTER;
    };
    if (pair->imageId != other->imageId || !holds(pair->imageIndex, other->imageIndex))
        return false;
    if (other->samplerId == NUR_NONE) return true;
    // Two arrays have a slot for each texture with each sampler: first all textures with the first
    // sampler. So those of fewer textures with any sampler do not lie side by side.
    const bool isInOnePiece =
        other->samplerIndex != NUR_ELEMENT_BY_REGISTER || pair->imageIndex == other->imageIndex;
    return pair->samplerId == other->samplerId && isInOnePiece &&
           holds(pair->samplerIndex, other->samplerIndex);
}

bool isInOtherPair(const NUR_Shader* shader, const NUR_Symbol* pair) {
    return pair->storageClass == NUR_UNIFORM_SAMPLED_IMAGE &&
           std::ranges::any_of(idsOf(shader->uniforms), [&](uint32_t id) {
               const NUR_Symbol* other = symbolAt(shader, id);
               return other && other->storageClass == NUR_UNIFORM_SAMPLED_IMAGE &&
                      other->flags & kReadsSampler && holdsPair(other, pair) &&
                      !holdsPair(pair, other);
           });
}

}  // namespace

TZC_ERR NUR_Shader_CountSamplerRegs(const NUR_Shader* shader, uint32_t* outCount) {
    uint32_t count = 0;
    for (uint32_t id : idsOf(shader->uniforms)) {
        const NUR_Symbol* symbol = symbolAt(shader, id);
        if (!symbol || symbol->kind != NUR_SYM_SAMPLER || !symbol->uniform ||
            symbol->id == shader->baseSamplerId ||
            !(symbol->flags & kReadsSampler || NUR_Symbol_IsFuncStatic(shader, symbol))) {
            continue;
        }
        const NUR_Type* type = typeAt(shader, symbol->typeId);
        const bool isArray = type && type->kind == NUR_TYPEKIND_ARRAY;
        // A sampler that is bound apart has the slots of the textures that it reads.
        if (type && (isArray ? type->baseTypeId : type->typeId) == NUR_TYPE_SAMPLER) continue;
        if (isInOtherPair(shader, symbol)) continue;
        count += isArray ? arrayLengthOf(type) : 1;
    }
    if (outCount) *outCount = count;
    return TZC_OK;
}

void NUR_Shader_CountOpcodes(const NUR_Shader* shader, uint32_t* counts) {
    for (const NUR_Function* function : functionsOf(shader)) {
        for (const NUR_Inst* inst : instsOf(function)) ++counts[inst->opcode];
    }
}

uint32_t NUR_Shader_IsFlag2000000Clear(const NUR_Shader* shader) {
    return !(shader->flags & NUR_SHADERFLAG_NO_MIDDLE_CLEANUPS);
}

uint32_t NUR_Shader_IsDumpEnabled(const NUR_Shader* shader) {
    const uint32_t* options = ztGetOptimizerOption();
    if (shader->flags2 & NUR_SHADERFLAG2_NO_DUMP || !options[ztOPTION_DUMP_CODEGEN_VERBOSE] ||
        (shader->isLibrary && !options[ztOPTION_DUMP_LIBRARY])) {
        return 0;
    }
    return ztOPT_IsShaderIdInRange(shader->id, static_cast<int32_t>(options[ztOPTION_DUMP_WINDOW]),
                                   static_cast<int32_t>(options[ztOPTION_DUMP_WINDOW + 1]));
}

// ---- call sites

namespace {

bool isOperandOf(const NUR_Operand* operand, const NUR_Symbol* parameter) {
    const uint32_t kind = operand->kind;
    if (kind != NUR_OPND_SYMBOL && kind != NUR_OPND_VIRREG && kind != NUR_OPND_SAMPLER_INDEXING)
        return false;
    // Nothing belongs to a register.
    return operand->symbol == parameter ||
           (parameter->kind != NUR_SYM_VIRREG &&
            NUR_Symbol_BelongsToVariable(operand->symbol, parameter));
}

NUR_Operand* sourceOf(NUR_Inst* inst, const NUR_Symbol* parameter) {
    for (NUR_Operand* source : sourcesOf(inst)) {
        if (!source) continue;
        if (isOperandOf(source, parameter)) return source;
        if (source->kind != NUR_OPND_PARAMETERS || !source->parameters) continue;
        for (NUR_Operand* arg : argsOf(source->parameters)) {
            if (arg && isOperandOf(arg, parameter)) return arg;
        }
    }
    return nullptr;
}

// What a call writes to a register of a parameter. Pointers and samplers come as a whole.
uint32_t channelsOf(const NUR_Symbol* reg) {
    const uint32_t enable = isBuiltinType(reg->typeId) ? NUR_TypeId_Conv2Enable(reg->typeId) : 0;
    return enable ? enable : uint32_t{NUR_ENABLE_X};
}

NUR_Symbol* regSymbol(NUR_Function* function, const NUR_Symbol* parameter, uint32_t reg) {
    return NUR_Shader_FindVirRegSymbol(function->shader, parameter->firstVirReg + reg);
}

}  // namespace

NUR_Inst* NUR_Inst_FindCallParamInst(const NUR_Function* calledFunction, NUR_Inst* start,
                                     uint32_t backward, const NUR_Symbol* parameter,
                                     NUR_Operand** outOperand) {
    NUR_Inst* inst = start;
    while ((inst = backward ? inst->prev : inst->next)) {
        if (inst->opcode == NUR_OP_CALL && NUR_Inst_GetCallee(inst) == calledFunction) {
            return nullptr;
        }
        NUR_Operand* found = nullptr;
        if (!backward) {
            found = sourceOf(inst, parameter);
        } else if (opcodeInfo(inst->opcode).flags & NUR_OPF_HAS_DEST && inst->dest &&
                   isOperandOf(inst->dest, parameter)) {
            found = inst->dest;
        }
        if (found) {
            if (outOperand) *outOperand = found;
            return inst;
        }
    }
    return nullptr;
}

TZC_ERR NUR_Function_MapCallSiteParameters(NUR_Shader*, NUR_Function* calledFunction,
                                           NUR_Function* paramFunction,
                                           NUR_Function* lookupFunction, NUR_Inst* beforeCall,
                                           NUR_Inst* afterCall, uint32_t useMap,
                                           TZC_HASH_TABLE* map) {
    const auto redirect = [&](NUR_Operand* operand, const NUR_Symbol* to) {
        NUR_Operand_SetSymbolWithType(operand, lookupFunction, to->id, operand->typeId);
    };
    for (uint32_t i = 0; i < paramFunction->parameters.count; ++i) {
        const NUR_Symbol* parameter =
            NUR_Function_GetSymFromId(paramFunction, paramFunction->parameters.ids[i]);
        if (!parameter || parameter->kind != NUR_SYM_VARIABLE) continue;
        const uint32_t storage = parameter->storageClass;
        const uint32_t regCount = NUR_Symbol_GetVirRegCount(paramFunction->shader, parameter);
        for (uint32_t reg = 0; reg < regCount; ++reg) {
            const NUR_Symbol* own = regSymbol(paramFunction, parameter, reg);
            if (!own) continue;
            void* mapped = nullptr;
            if (map) tzcHTBL_DirectTestAndGet(map, own, &mapped);
            const NUR_Symbol* image = mapped ? static_cast<const NUR_Symbol*>(mapped) : own;
            // What the moves name now, and what they shall name.
            const NUR_Symbol* from = useMap ? own : image;
            const NUR_Symbol* to = image;
            if (!useMap && calledFunction != paramFunction) {
                const auto parameters = idsOf(calledFunction->parameters);
                const NUR_Symbol* called =
                    i < parameters.size() ? NUR_Function_GetSymFromId(calledFunction, parameters[i])
                                          : nullptr;
                to = called ? regSymbol(calledFunction, called, reg) : nullptr;
            }
            if (!to) continue;

            if (beforeCall && (storage == NUR_STORAGE_INPARM || storage == NUR_STORAGE_IOPARM)) {
                // Each channel may have a move of its own.
                uint32_t missing = channelsOf(own);
                NUR_Operand* operand;
                NUR_Inst* inst = beforeCall;
                while (missing && (inst = NUR_Inst_FindCallParamInst(calledFunction, inst, 1, from,
                                                                     &operand))) {
                    missing &= ~uint32_t{operand->swizzle};
                    redirect(operand, to);
                }
            }
            if (afterCall && (storage == NUR_STORAGE_OUTPARM || storage == NUR_STORAGE_IOPARM)) {
                NUR_Operand* operand;
                NUR_Inst* inst = afterCall;
                while (from != to && (inst = NUR_Inst_FindCallParamInst(calledFunction, inst, 0,
                                                                        from, &operand))) {
                    for (; operand; operand = sourceOf(inst, from)) redirect(operand, to);
                }
            }
        }
    }
    return TZC_OK;
}
