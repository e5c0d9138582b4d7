// Takes a new symbol into the shader: the record of its kind, the list of its role, the number of
// its register.
#include <algorithm>

#include "nur/symbol/known_words.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/destroyed.h"
#include "support/hash_table.h"
#include "support/memory.h"
#include "support/refuse.h"
#include "support/try.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// Marks an index as unset. Because it is also the largest 16-bit value, no list entry may ever
// have it as its real index.
constexpr uint16_t kNoIndex = 0xffff;

// A symbol's place in its list: at the end of it, or what the caller says.
struct ListPlace {
    // Counts only when `enter` is false.
    uint32_t index;
    bool enter;

    // Delivers the index that the symbol's record is to keep. When entering, it appends the id and
    // gives the new last position; otherwise it leaves the list alone and passes on the caller's
    // index, cut to 16 bits.
    TZC_ERR take(NUR_IdList& list, uint32_t symbolId, uint16_t* outIndex) const {
        if (enter) {
            // The check comes before the append. With 65534 entries the next one gets index 65534,
            // the last that is allowed; with 65535 it would get 0xffff, which means none.
            if (list.count >= kNoIndex)
                return TZC_REFUSE(TZC_ERR_OUT_OF_RESOURCES,
                                  "a shader has more than %u uniforms, or blocks of one kind: of "
                                  "an array of structures each element counts",
                                  uint32_t{kNoIndex});
            TZC_TRY(NUR_IdList_Add(&list, symbolId));
        }
        *outIndex = static_cast<uint16_t>(enter ? list.count - 1 : index);
        return TZC_OK;
    }
};

// Gives a new record its unset values: 0xffff for 16-bit indices, -1 for signed places and
// NUR_NONE for ids. The index in the uniform list is not set here but by ListPlace::take. The kind
// of the symbol decides which of the groups sampler, image and plain is filled.
void initUniform(NUR_Uniform* uniform, const NUR_Symbol* symbol) {
    uniform->symbolId = symbol->id;
    uniform->physicalIndex = kNoIndex;
    uniform->bindingKey = kNoArgument;
    uniform->groupEnd = kNoIndex;
    uniform->blockIndex = -1;
    uniform->offset = -1;
    uniform->usedCount = -1;
    uniform->requestedReg = -1;
    uniform->hwReg = -1;
    uniform->hwRegHigh = -1;
    uniform->linkedSymbol = NUR_NONE;
    if (isBuiltinType(symbol->typeId)) uniform->constId = NUR_NONE;  // an array has a list
    switch (symbol->kind) {
        case NUR_SYM_SAMPLER:
        case NUR_SYM_SAMPLER_T:
            uniform->samplerClass = 1;
            uniform->sampler = {.lodMinMaxId = NUR_NONE,
                                .levelBaseSizeId = NUR_NONE,
                                .levelsSamplesId = NUR_NONE,
                                .reserved = NUR_NONE,
                                .texelBufferSamplerId = NUR_NONE,
                                .boundValue = NUR_SAMPLER_UNBOUND};
            break;
        case NUR_SYM_IMAGE:
        case NUR_SYM_IMAGE_T:
            uniform->imageClass = 1;
            uniform->image = {.boundSampler = NUR_SAMPLER_UNBOUND,
                              .samplerId = NUR_NONE,
                              .nextVariantId = NUR_NONE,
                              .firstImageId = NUR_NONE,
                              .libFuncNameId = NUR_NONE,
                              .companionId = NUR_NONE};
            break;
        default:
            uniform->plain = {NUR_NONE, NUR_NONE, NUR_NONE, NUR_NONE, {NUR_NONE, NUR_NONE}};
    }
}

// A symbol that changed its kind or was copied still points at what it had before; without a record
// of its own it has none.
TZC_ERR registerUniform(NUR_Shader* shader, NUR_Symbol* symbol, ListPlace place) {
    // Cleared before anything can fail, so that an error leaves null and not a record that belongs
    // to another symbol.
    symbol->uniform = nullptr;
    auto* uniform = alloc<NUR_Uniform>(&shader->pool.mm);
    if (!uniform) return TZC_ERR_OUT_OF_MEMORY;
    initUniform(uniform, symbol);
    // The symbol gets its record only after this has succeeded. When the list is full or cannot
    // grow, the symbol stays without one.
    TZC_TRY(place.take(shader->uniforms, symbol->id, &uniform->index));
    symbol->uniform = uniform;
    shader->isUniformsAllocated = 0;
    return TZC_OK;
}

// For the records of uniform, storage and io blocks, which begin alike.
template <class Block>
TZC_ERR registerBlock(NUR_Shader* shader, NUR_Symbol* symbol, NUR_IdList& list, ListPlace place,
                      Block** outBlock) {
    *outBlock = nullptr;
    auto* block = alloc<Block>(&shader->pool.mm);
    if (!block) return TZC_ERR_OUT_OF_MEMORY;
    block->symbolId = symbol->id;
    // The caller's pointer was set to null above and is filled only after this step, so a failure
    // leaves no block that lacks its index.
    TZC_TRY(place.take(list, symbol->id, &block->blockIndex));
    *outBlock = block;
    return TZC_OK;
}

// Chooses the list by storage class alone. A variable of a class that is not named here goes into
// no list, which is no error.
TZC_ERR enterVariable(NUR_Shader* shader, const NUR_Symbol* symbol) {
    switch (symbol->storageClass) {
        case NUR_STORAGE_IN:
            return NUR_IdList_Add(&shader->attributes, symbol->id);
        case NUR_STORAGE_OUT:
            return NUR_IdList_Add(&shader->outputs, symbol->id);
        case NUR_STORAGE_INOUT: {
            TZC_TRY(NUR_IdList_Add(&shader->attributes, symbol->id));
            const TZC_ERR err = NUR_IdList_Add(&shader->outputs, symbol->id);
            // An inout variable is in both lists or in neither. The entry to take back is the last
            // one, since nothing else was added to the attributes in between.
            if (err) --shader->attributes.count;
            return err;
        }
        case NUR_STORAGE_PATCH_IN:
            return NUR_IdList_Add(&shader->perPatchInputs, symbol->id);
        case NUR_STORAGE_PATCH_OUT:
            return NUR_IdList_Add(&shader->perPatchOutputs, symbol->id);
        case NUR_STORAGE_LOCAL:
        case NUR_STORAGE_GLOBAL:
            return NUR_IdList_Add(&shader->globals, symbol->id);
        case NUR_STORAGE_SHARED:
            return NUR_IdList_Add(&shader->sharedVariables, symbol->id);
        default:
            return TZC_OK;
    }
}

// Maps the number of a register to the id of its symbol.
HashTableView<uint32_t, uint32_t> registersOf(NUR_Shader* shader) {
    return HashTableView<uint32_t, uint32_t>(&shader->virRegTable);
}

}  // namespace

// With `enterLists` set and NUR_NONE as index, the symbol is appended to the list of its role.
// With any other index the lists stay as they are, and the record of a uniform or block merely
// notes that index. Registers ignore both arguments, and kinds without a case need nothing and
// succeed.
TZC_ERR NUR_Shader_RegisterSymbol(NUR_Shader* shader, NUR_Symbol* symbol, uint32_t index,
                                  uint32_t enterLists) {
    const ListPlace place = {index, enterLists && index == NUR_NONE};
    switch (symbol->kind) {
        case NUR_SYM_VIRREG:
            // Room is made before the entry is set, so the table does not fill up as registers are
            // added one by one.
            tzcHTBL_GrowIfCrowded(&shader->virRegTable);
            TZC_TRY(registersOf(shader).set(symbol->regNumber, symbol->id));
            // Keeps NUR_Shader_AllocVirRegs from handing out this number again, as the caller may
            // have chosen it freely.
            NUR_Shader_UpdateVirRegCount(shader, symbol->regNumber);
            return TZC_OK;
        case NUR_SYM_UNIFORM:
        case NUR_SYM_SAMPLER:
        case NUR_SYM_SAMPLER_T:
        case NUR_SYM_IMAGE:
        case NUR_SYM_IMAGE_T:
            return registerUniform(shader, symbol, place);
        case NUR_SYM_UBO:
            TZC_TRY(
                registerBlock(shader, symbol, shader->uniformBlocks, place, &symbol->uniformBlock));
            // Reached only when registerBlock has succeeded, so the record exists.
            symbol->uniformBlock->uniformId = NUR_NONE;
            return TZC_OK;
        case NUR_SYM_BUFFER:
            TZC_TRY(
                registerBlock(shader, symbol, shader->storageBlocks, place, &symbol->storageBlock));
            symbol->storageBlock->uniformId = NUR_NONE;
            return TZC_OK;
        case NUR_SYM_IOBLOCK:
            return registerBlock(shader, symbol, shader->ioBlocks, place, &symbol->ioBlock);
        case NUR_SYM_VARIABLE:
            // Variables get no record here. If they are not to be entered in a list, nothing is
            // left to do.
            return place.enter ? enterVariable(shader, symbol) : TZC_OK;
        default:
            return TZC_OK;
    }
}

// Writes the position of each symbol in the list back into its record, as is needed after entries
// have moved or gone. The list must hold fewer than 65536 entries for the positions to fit.
TZC_ERR NUR_Shader_ReindexSymbolList(NUR_Shader* shader, const NUR_IdList* list) {
    // The list is recognised by its address, so a copy of the uniform list does not count as that
    // list.
    if (list == &shader->uniforms) forgetKnownWords(shader);
    for (uint32_t i = 0; i < list->count; ++i) {
        const NUR_Symbol* symbol = symbolAt(shader, list->ids[i]);
        // Such an entry is passed over but still takes up its position: in a list of three whose
        // second id has no symbol, the third still gets index 2.
        if (!symbol || !symbol->payload) continue;
        const auto index = static_cast<uint16_t>(i);
        switch (symbol->kind) {
            case NUR_SYM_UNIFORM:
            case NUR_SYM_SAMPLER:
            case NUR_SYM_SAMPLER_T:
            case NUR_SYM_IMAGE:
            case NUR_SYM_IMAGE_T:
                symbol->uniform->index = index;
                break;
            case NUR_SYM_UBO:
                symbol->uniformBlock->blockIndex = index;
                break;
            case NUR_SYM_BUFFER:
                symbol->storageBlock->blockIndex = index;
                break;
            case NUR_SYM_IOBLOCK:
                symbol->ioBlock->blockIndex = index;
                break;
            default:
                break;
        }
    }
    return TZC_OK;
}

// Reserves consecutive numbers and makes no symbols for them. If the next number is 5, a call for
// 3 registers returns 5 and the next call starts at 8. NUR_NONE means that the owner check failed
// and nothing was reserved.
uint32_t NUR_Shader_AllocVirRegs(NUR_Shader* shader, uint32_t count) {
    if (failed(checkOwner(shader, "a register"))) return NUR_NONE;
    const uint32_t first = shader->nextVirReg;
    shader->nextVirReg += count;
    return first;
}

// Raises the next free number and never lowers it. With 5 as the next number, register 7 makes it
// 8, while register 2 changes nothing.
void NUR_Shader_UpdateVirRegCount(NUR_Shader* shader, uint32_t number) {
    shader->nextVirReg = std::max(shader->nextVirReg, number + 1);
}

// This is the next free number, so gaps and registers without a symbol are counted as well.
uint32_t NUR_Shader_GetVirRegCount(const NUR_Shader* shader) {
    return shader->nextVirReg;
}

// A number without a symbol is no error here: the result is TZC_OK with NUR_NONE as the id.
// Callers that need a symbol use findRegSymbol, which turns that into an error.
TZC_ERR NUR_Shader_LookupVirRegSymId(NUR_Shader* shader, uint32_t number, uint32_t* outId) {
    uint32_t id = NUR_NONE;
    registersOf(shader).find(number, &id);  // 0 is an id like any other
    if (outId) *outId = id;
    return TZC_OK;
}
