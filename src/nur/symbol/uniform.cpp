// Uniforms, samplers and images: finding them, their constants, their parts, and the uses that are
// noted in them.
#include <algorithm>
#include <new>

#include "nur/shader/tables.h"
#include "nur/symbol/known_words.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/memory.h"
#include "support/try.h"
#include "tzc/nur/function.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/swizzle.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

constexpr uint32_t kAllElements = UINT32_MAX;

// One half of a sampled image. A local half lies in the table of the function `functionId`. The
// pair's field of that name speaks of its image's function, not of its own.
NUR_Symbol* separatePart(const NUR_Shader* shader, uint32_t symbolId, uint32_t functionId) {
    if (symbolId == NUR_NONE) return nullptr;
    if (functionId == NUR_NONE) return symbolAt(shader, symbolId);
    const NUR_Symbol* function = symbolAt(shader, functionId);
    if (!function || function->kind != NUR_SYM_FUNCTION || !function->function) return nullptr;
    return NUR_Function_GetSymFromId(function->function, symbolId | NUR_ID_LOCAL);
}

// ---- constants

// The value as the words of its one register; no words for a type that takes more, or none.
std::span<const uint32_t> registerWords(const NUR_Const* constant) {
    if (!fitsOneRegister(constant->typeId)) return {};
    return {constant->value.u32, builtinType(constant->typeId).channels};
}

bool isPacked(const NUR_Const* constant) {
    return builtinType(constant->typeId).flags & NUR_BUILTIN_PACKED;
}

// The swizzle that reads the wanted words out of those at hand; a word may serve twice.
bool findSwizzle(std::span<const uint32_t> wanted, std::span<const uint32_t> words,
                 uint32_t* outSwizzle) {
    uint32_t swizzle = 0;
    uint32_t component = 0;
    for (uint32_t channel = 0; channel < 4; ++channel) {
        if (channel < wanted.size()) {
            const auto found = std::find(words.begin(), words.end(), wanted[channel]);
            if (found == words.end()) return false;
            component = static_cast<uint32_t>(found - words.begin());
        }
        swizzle |= component << (2 * channel);
    }
    *outSwizzle = swizzle;
    return true;
}

// What the uniform at this position of the list holds in one register; null when that is nothing.
const NUR_Const* valueAt(const NUR_Shader* shader, uint32_t position) {
    const NUR_Symbol* symbol = symbolAt(shader, shader->uniforms.ids[position]);
    if (!symbol || symbol->kind != NUR_SYM_UNIFORM || !symbol->uniform) return nullptr;
    // One that has moved to memory has no register to read.
    if (symbol->flags & (NUR_UNIFLAG_MOVED_TO_DUBO | NUR_UNIFLAG_MOVED_TO_CUBO)) return nullptr;
    // An array holds its constants elsewhere.
    if (!(symbol->flags & NUR_UNIFLAG_INITIALIZED) || !isBuiltinType(symbol->typeId))
        return nullptr;
    return constantAt(shader, symbol->uniform->constId);
}

bool readsFrom(const NUR_Const* held, const NUR_Const* wanted, uint32_t* outSwizzle) {
    const auto words = registerWords(held);
    const auto wantedWords = registerWords(wanted);
    if (words.size() < wantedWords.size()) return false;
    // The components of packed types have no channels of their own to select.
    if (!isPacked(wanted) && !isPacked(held)) return findSwizzle(wantedWords, words, outSwizzle);
    if (!matchConstants(held, wanted)) return false;
    *outSwizzle = NUR_TypeId_Conv2Swizzle(wanted->typeId);
    return true;
}

// Null for a shader with few uniforms, which are soon looked through, and when memory is out.
const KnownWords* knownWordsOf(const NUR_Shader* shader) {
    constexpr uint32_t kFew = 64;
    const uint32_t count = shader->uniforms.count;
    if (count <= kFew) return nullptr;
    KnownWords*& known = static_cast<ShaderState*>(shader->state)->knownWords;
    if (!known) {
        TZC_MM* mm = &const_cast<NUR_Shader*>(shader)->pool.mm;
        void* memory = tzcMM_Alloc(mm, sizeof(KnownWords));
        if (!memory) return nullptr;
        known = new (memory) KnownWords(mm);
    }
    for (; known->readCount < count; ++known->readCount) {
        const NUR_Const* held = valueAt(shader, known->readCount);
        if (held && known->add(registerWords(held), known->readCount)) return nullptr;
    }
    return known;
}

// ---- resource operations

TZC_ERR ensureMasks(NUR_Shader* shader, NUR_Uniform* uniform) {
    if (uniform->resOpMasks) return TZC_OK;
    const NUR_Symbol* symbol = symbolAt(shader, uniform->symbolId);
    const uint32_t count = symbol ? std::max(elementCountOf(symbol), 1u) : 1;
    uniform->resOpMasks = allocArray<uint32_t>(&shader->pool.mm, count);
    if (!uniform->resOpMasks) return TZC_ERR_OUT_OF_MEMORY;
    uniform->resOpMaskCount = count;
    return TZC_OK;
}

// Notes an operation in one half of a sampled image, which may be an array. The pair itself says
// which element it has, or that a register chooses it; then `chosen` is that element, or all.
TZC_ERR setInHalf(NUR_Shader* shader, const NUR_Symbol* half, uint32_t resOpType, uint16_t fixed,
                  uint32_t chosen) {
    if (!half || !hasUniform(half) || !half->uniform) return TZC_OK;
    const bool isChosen = fixed == NUR_ELEMENT_BY_REGISTER;
    return NUR_Uniform_SetResOpBits(shader, half->uniform, resOpType, isChosen ? chosen : fixed);
}

}  // namespace

NUR_Uniform* NUR_Symbol_GetUniformPointer(const NUR_Shader*, const NUR_Symbol* symbol) {
    return hasUniform(symbol) ? symbol->uniform : nullptr;
}

NUR_Symbol* NUR_Symbol_GetSeparateSampler(const NUR_Shader* shader, const NUR_Symbol* symbol) {
    return separatePart(shader, symbol->samplerId, symbol->samplerFunctionId);
}
NUR_Symbol* NUR_Symbol_GetSeparateImage(const NUR_Shader* shader, const NUR_Symbol* symbol) {
    return separatePart(shader, symbol->imageId, symbol->functionId);
}

NUR_Uniform* NUR_Shader_FindUniformByIndex(const NUR_Shader* shader, uint32_t physicalIndex) {
    for (uint32_t id : idsOf(shader->uniforms)) {
        NUR_Uniform* uniform = NUR_Symbol_GetUniformPointer(shader, symbolAt(shader, id));
        if (uniform && uniform->physicalIndex == physicalIndex) return uniform;
    }
    return nullptr;
}

uint32_t NUR_Shader_FindConstUniform(const NUR_Shader* shader, const NUR_Const* constant,
                                     NUR_Uniform** outUniform, uint32_t* outSwizzle) {
    *outUniform = nullptr;
    const auto wanted = registerWords(constant);
    if (wanted.empty()) return false;
    const auto holds = [&](uint32_t position) {
        const NUR_Const* held = valueAt(shader, position);
        if (!held || !readsFrom(held, constant, outSwizzle)) return false;
        *outUniform = symbolAt(shader, shader->uniforms.ids[position])->uniform;
        return true;
    };
    if (const KnownWords* known = knownWordsOf(shader)) return known->find(wanted, holds);
    for (uint32_t position = 0; position < shader->uniforms.count; ++position) {
        if (holds(position)) return true;
    }
    return false;
}

TZC_ERR NUR_Shader_SetAddrUniformType(NUR_Shader* shader, NUR_Symbol* symbol) {
    const bool isAddress = symbol->kind == NUR_SYM_UNIFORM &&
                           (symbol->storageClass == NUR_UNIFORM_UNIFORM_BLOCK_ADDR ||
                            symbol->storageClass == NUR_UNIFORM_STORAGE_BLOCK_ADDR ||
                            symbol->storageClass == NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS);
    if (!isAddress) return TZC_OK;
    uint32_t typeId = NUR_TYPE_UINT_X4;
    const NUR_Type* type = typeAt(shader, symbol->typeId);
    if (type && type->kind == NUR_TYPEKIND_ARRAY) {
        TZC_TRY(NUR_Shader_AddArrayType(shader, NUR_TYPE_UINT_X4, arrayLengthOf(type), 0, &typeId));
    }
    symbol->typeId = typeId;
    return TZC_OK;
}

uint32_t NUR_Shader_TreatPushConstantAsBuffer(const NUR_Shader* shader, const NUR_Type* blockType) {
    for (uint32_t id : fieldsOf(blockType)) {
        const NUR_Symbol* member = symbolAt(shader, id);
        const NUR_Type* type = member ? typeAt(shader, member->typeId) : nullptr;
        bool isIndexed = type && type->kind == NUR_TYPEKIND_MATRIX;
        while (type && type->kind == NUR_TYPEKIND_ARRAY) {
            isIndexed = true;
            type = typeAt(shader, type->baseTypeId);
        }
        if (!type) continue;
        if (type->kind == NUR_TYPEKIND_STRUCT) {
            if (NUR_Shader_TreatPushConstantAsBuffer(shader, type)) return true;
        } else if (isIndexed && isBuiltinType(type->typeId)) {
            // Rows this narrow lie closer together in memory than registers do.
            if (builtinType(builtinType(type->typeId).rowTypeId).channels < 3) return true;
        }
    }
    return false;
}

TZC_ERR NUR_Uniform_SetResOpBits(NUR_Shader* shader, NUR_Uniform* uniform, uint32_t resOpType,
                                 uint32_t elementIndex) {
    if (resOpType >= 32) return TZC_ERR_INVALID_ARGUMENT;
    TZC_TRY(ensureMasks(shader, uniform));
    for (uint32_t i = 0; i < uniform->resOpMaskCount; ++i) {
        if (elementIndex == kAllElements || elementIndex == i) {
            uniform->resOpMasks[i] |= 1u << resOpType;
        }
    }
    const NUR_Symbol* symbol = symbolAt(shader, uniform->symbolId);
    if (!symbol || symbol->storageClass != NUR_UNIFORM_SAMPLED_IMAGE) return TZC_OK;
    // The images that one sampler may be paired with lie side by side.
    const NUR_Symbol* image = NUR_Symbol_GetSeparateImage(shader, symbol);
    const bool isChosen = image && symbol->imageIndex == NUR_ELEMENT_BY_REGISTER;
    const uint32_t imageCount = isChosen ? std::max(elementCountOf(image), 1u) : 1;
    const bool isAny = elementIndex == kAllElements;
    TZC_TRY(setInHalf(shader, image, resOpType, symbol->imageIndex,
                      isAny ? kAllElements : elementIndex % imageCount));
    return setInHalf(shader, NUR_Symbol_GetSeparateSampler(shader, symbol), resOpType,
                     symbol->samplerIndex, isAny ? kAllElements : elementIndex / imageCount);
}

// Adds what the source's first element serves to this element, or to the first if there is none.
TZC_ERR NUR_Uniform_MergeResOpBits(NUR_Shader* shader, const NUR_Uniform* source,
                                   uint32_t elementIndex, NUR_Uniform* destination) {
    if (!source->resOpMasks) return TZC_OK;
    TZC_TRY(ensureMasks(shader, destination));
    const uint32_t index = elementIndex < destination->resOpMaskCount ? elementIndex : 0;
    destination->resOpMasks[index] |= source->resOpMasks[0];
    return TZC_OK;
}
