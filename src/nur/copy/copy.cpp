// The deep copy of a shader, in this order (tzcNUR_CopyShader, at the end):
//
//     the words in front of the tables
//     strings, types, constants, symbols
//     the functions with their code (code.cpp), which may name any symbol
//     the words behind them
//     the functions that own the local symbols
//
// A table is copied as it lies in memory, so that each entry keeps its id. The pointers in an entry
// lead to the source's records then, until the table's fixup gives it records of its own.
#include "nur/copy/copy.h"

#include <algorithm>

#include "nur/binary/binary.h"
#include "nur/shader/state.h"
#include "nur/shader/words.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/hash_table.h"
#include "support/try.h"
#include "tzc/nur/function.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// Copies what describeHead and describeTail name from one shader to the other.
class WordCopier {
  public:
    // Both shaders have the same layout, so one distance serves for all fields. With the new
    // shader at 0x1000 and the source at 0x5000 it is 0x4000, and the field at 0x1010 is read from
    // 0x5010.
    WordCopier(NUR_Shader* newShader, const NUR_Shader* source)
        : mm_(&newShader->pool.mm),
          distance_(reinterpret_cast<const char*>(source) - reinterpret_cast<char*>(newShader)) {}

    // The copying methods return nothing, so the first failure is held here for the caller to ask
    // for.
    TZC_ERR error() const { return error_; }

    template <class... Word>
    void words(Word&... values) {
        (bytes(&values, sizeof values), ...);
    }
    void half(uint16_t& value) { bytes(&value, sizeof value); }
    // `field` must lie inside the new shader's record itself. For memory that the record merely
    // points to, the distance means nothing.
    void bytes(void* field, size_t size) {
        std::memcpy(field, static_cast<char*>(field) + distance_, size);
    }
    template <class Element>
    void counted(uint32_t& count, Element*& elements) {
        // The count has to be there before the elements, since it says how many to copy.
        words(count);
        // This brings over the source's pointer, which copyElements then replaces by a copy, or by
        // null if there are no elements.
        bytes(&elements, sizeof elements);
        note(copyElements(mm_, elements, count));
    }
    // As it is: only files have it scrambled.
    void scrambled(uint32_t& size, uint8_t*& text) { counted(size, text); }
    // The record's bytes bring the source's element pointer along; ownIdList exchanges it.
    void idList(NUR_IdList& list) {
        bytes(&list, sizeof list);
        note(ownIdList(mm_, list));
    }
    void instGroup(NUR_InstGroup& group) {
        bytes(&group, sizeof group);
        // The values are copied for the whole capacity, but the instructions only up to the count.
        note(copyElements(mm_, group.values, static_cast<uint32_t>(group.capacity)));
        // If this fails, `insts` is null while `count` keeps its value, so the loop below tests
        // the pointer too.
        note(copyElements(mm_, group.insts, group.count));
        // The group's instructions belong to no function, and only a function can hold operands.
        for (uint32_t i = 0; group.insts && i < group.count; ++i) {
            NUR_Inst& inst = group.insts[i];
            // Links, function and operands would all lead into the source, so none of them may
            // stay.
            inst.links = {};
            inst.function = nullptr;
            inst.inBlock = 0;
            inst.dest = nullptr;
            std::ranges::fill(inst.src, nullptr);
            inst.machineCode = nullptr;
            inst.machineCodeCount = 0;
        }
    }

  private:
    // Later steps go on after a failure, and their results must not hide the first error.
    void note(TZC_ERR err) {
        if (!error_) error_ = err;
    }

    TZC_MM* mm_;
    std::ptrdiff_t distance_;  // from a field of the new shader to the source's
    TZC_ERR error_ = TZC_OK;
};

// Gives a typed fixup the void* signature that NUR_Copy_BlockTable calls. The fixup is a template
// argument, so each use is a plain function whose address fits into the table list of copyTables.
template <class Entry, TZC_ERR fixup(NUR_CopyContext*, Entry*)>
TZC_ERR fixupEntry(NUR_CopyContext* context, void* entry) {
    return fixup(context, static_cast<Entry*>(entry));
}

// ---- the records of symbols. Each symbol still has the record of the source's, until
// NUR_Shader_RegisterSymbol gives it a new one.

TZC_ERR copyUniform(NUR_CopyContext* context, NUR_Symbol* symbol) {
    // Must be read before the symbol is registered, because that replaces symbol->uniform.
    const NUR_Uniform* source = symbol->uniform;
    TZC_MM* mm = context->mm;
    // Registered under the source's index, so that the uniform keeps its number.
    TZC_TRY(
        NUR_Shader_RegisterSymbol(context->newShader, symbol, source->index, /*enterLists=*/false));
    NUR_Uniform* uniform = symbol->uniform;
    *uniform = *source;
    // The record was assigned as a whole, so its arrays are still the source's until they are
    // copied here.
    TZC_TRY(copyElements(mm, uniform->resOpMasks, uniform->resOpMaskCount));
    // For a constant array there is one id per element, so a length of 4 copies 4 ids. Otherwise
    // the field stays as the assignment left it. The type is looked up in the new shader, which
    // works because types are copied before symbols.
    const NUR_Type* array = constArrayType(context->newShader, *symbol, *uniform);
    return array ? copyElements(mm, uniform->constIds, arrayLengthOf(array)) : TZC_OK;
}

// `Block` is the record of a uniform, storage or I/O block. The members of a uniform block are
// the source's until findMembers.
template <class Block>
TZC_ERR copyBlock(NUR_CopyContext* context, NUR_Symbol* symbol, Block* NUR_Symbol::*record) {
    // As in copyUniform, the source's record has to be fetched before registering replaces it.
    const Block* source = symbol->*record;
    TZC_TRY(NUR_Shader_RegisterSymbol(context->newShader, symbol, source->blockIndex,
                                      /*enterLists=*/false));
    Block* block = symbol->*record;
    *block = *source;
    // Records without a `members` field are complete after the assignment; this part is not even
    // compiled for them.
    if constexpr (requires { block->members; }) {
        TZC_TRY(copyElements(context->mm, block->members, block->memberCount));
    }
    return TZC_OK;
}

// Runs after the whole symbol table has been fixed up. A member's symbol may have a higher id than
// its block, and its new uniform does not exist before its own turn.
void findMembers(NUR_Shader* newShader) {
    for (NUR_Symbol& symbol : BlockTableView<NUR_Symbol>(&newShader->symbalTable)) {
        if (symbol.kind != NUR_SYM_UBO || !symbol.uniformBlock) continue;
        const NUR_UniformBlock* block = symbol.uniformBlock;
        for (NUR_Uniform*& member : std::span(block->members, block->memberCount)) {
            // `member` is still the source's uniform; its symbolId is the one thing needed from
            // it.
            const NUR_Symbol* copy = member ? symbolAt(newShader, member->symbolId) : nullptr;
            // A member without a counterpart becomes null, so that no pointer into the source
            // remains.
            member = copy && hasUniform(copy) ? copy->uniform : nullptr;
        }
    }
}

TZC_ERR copyPayload(NUR_CopyContext* context, NUR_Symbol* symbol) {
    switch (symbol->kind) {
        case NUR_SYM_UNIFORM:
        case NUR_SYM_SAMPLER:
        case NUR_SYM_SAMPLER_T:
        case NUR_SYM_IMAGE:
        case NUR_SYM_IMAGE_T:
            // A symbol may have no record; copyUniform reads it at once, so null is sorted out
            // here.
            return symbol->uniform ? copyUniform(context, symbol) : TZC_OK;
        case NUR_SYM_UBO:
            return symbol->uniformBlock ? copyBlock(context, symbol, &NUR_Symbol::uniformBlock)
                                        : TZC_OK;
        case NUR_SYM_BUFFER:
            return symbol->storageBlock ? copyBlock(context, symbol, &NUR_Symbol::storageBlock)
                                        : TZC_OK;
        case NUR_SYM_IOBLOCK:
            return symbol->ioBlock ? copyBlock(context, symbol, &NUR_Symbol::ioBlock) : TZC_OK;
        case NUR_SYM_FIELD:
            // No test for null is needed, since copyElements passes it through.
            return copyElements(context->mm, symbol->fieldInfo, 1);
        case NUR_SYM_FUNCTION: {
            if (!symbol->function) return TZC_OK;
            NUR_Function* function;
            // Makes the function without its tables, so that any code copied later can find it by
            // its symbol. NUR_Copy_FunctionList fills in the tables and the code.
            return NUR_Function_Initialize(context->newShader, symbol, &function,
                                           /*withTables=*/false);
        }
        case NUR_SYM_VIRREG:
            // The map from register number to symbol id is not copied but entered anew, symbol by
            // symbol: register 7 of symbol 42 gives 7 -> 42.
            return HashTableView<uint32_t, uint32_t>(&context->newShader->virRegTable)
                .set(symbol->regNumber, symbol->id);
        default:
            return TZC_OK;
    }
}

// ---- the shader

TZC_ERR copyFeedback(NUR_CopyContext* context) {
    TZC_MM* mm = context->mm;
    NUR_TransformFeedbackInfo& feedback = context->newShader->transformFeedback;
    // All words at once; the steps below then replace its pointers one by one.
    feedback = context->sourceShader->transformFeedback;
    TZC_TRY(ownNewIdList(mm, feedback.varyings));
    TZC_TRY(copyElements(mm, feedback.regInfos, 1));
    if (NUR_ValueList* list = feedback.regInfos) {
        // The entries must be our own before the loop. It overwrites the `items` pointer of each,
        // which would otherwise happen in the source's list.
        TZC_TRY(ownValueList(mm, *list));
        auto* infos = static_cast<NUR_FeedbackRegInfo*>(list->elements);
        for (uint32_t i = 0; i < list->count; ++i) {
            TZC_TRY(tzcNUR_CopyRegInfoItems(context, &infos[i]));
        }
    }
    // The strides are duplicated only when a buffer mode is set, one for each buffer.
    return feedback.bufferMode ? copyElements(mm, feedback.strides, feedback.bufferCount) : TZC_OK;
}

TZC_ERR copyTables(NUR_CopyContext* context) {
    NUR_Shader* to = context->newShader;
    const NUR_Shader* from = context->sourceShader;
    const struct {
        TZC_BLOCK_TABLE NUR_Shader::*table;
        NUR_CopyFixup* fixup;
    } tables[] = {
        {&NUR_Shader::stringTable, nullptr},
        {&NUR_Shader::typeTable, fixupEntry<NUR_Type, NUR_Copy_FixupType>},
        {&NUR_Shader::constTable, nullptr},
        {&NUR_Shader::symbalTable, fixupEntry<NUR_Symbol, NUR_Copy_FixupSymbol>},
    };
    // The order matters: the symbols' fixup looks up types in the new shader. Tables with a null
    // fixup are complete once their bytes are copied.
    for (const auto& [table, fixup] : tables) {
        TZC_TRY(NUR_Copy_BlockTable(context, &(to->*table), &(from->*table), fixup,
                                    tzcNUR_GetEntryById));
    }
    // Has to wait for the end of the symbol table, when each uniform has its new record.
    findMembers(to);
    return TZC_OK;
}

// Needs no context, just the copied symbol table. A function that the source does not have set
// stays null.
NUR_Function* copyOf(const NUR_Shader* newShader, const NUR_Function* function) {
    const NUR_Symbol* symbol = function ? symbolAt(newShader, function->symbolId) : nullptr;
    return symbol && symbol->kind == NUR_SYM_FUNCTION ? symbol->function : nullptr;
}

}  // namespace

TZC_ERR tzc::ownIdList(TZC_MM* mm, NUR_IdList& list) {
    // Kept aside, since Init overwrites the list and with it the only pointer to the source's
    // elements.
    const NUR_IdList source = list;
    // Hands the existing record to Init, so that it is filled in place.
    NUR_IdList* slot = &list;
    TZC_ERR err = NUR_IdList_Init(mm, source.count, &slot);
    return err ? err : NUR_IdList_Copy(&list, &source);
}

// Here the list record itself is behind a pointer, so it is copied first and its elements second.
// Null stays null and is no error.
TZC_ERR tzc::ownNewIdList(TZC_MM* mm, NUR_IdList*& list) {
    TZC_ERR err = copyElements(mm, list, 1);
    return err || !list ? err : ownIdList(mm, *list);
}

TZC_ERR tzc::ownValueList(TZC_MM* mm, NUR_ValueList& list) {
    const NUR_ValueList source = list;
    NUR_ValueList* slot = &list;
    // Sized by the source's count, not by any larger room it may have.
    TZC_TRY(NUR_ValueList_Init(mm, source.count, source.elementSize, &slot));
    list.count = source.count;
    // Widened before the multiplication, so that a large list does not wrap around in 32 bits.
    const size_t size = size_t{source.count} * source.elementSize;
    // An empty list may have null elements, which memcpy must not be given even for zero bytes.
    if (size) std::memcpy(list.elements, source.elements, size);
    return TZC_OK;
}

void* tzcNUR_GetEntryById(const TZC_BLOCK_TABLE* table, uint32_t id) {
    return entryAt(*table, id);
}

// The entry must already be the new shader's, because its pointer is overwritten.
TZC_ERR tzcNUR_CopyRegInfoItems(NUR_CopyContext* context, NUR_FeedbackRegInfo* entry) {
    return copyElements(context->mm, entry->items, static_cast<uint32_t>(entry->itemCount));
}

TZC_ERR NUR_Copy_BlockTable(NUR_CopyContext* context, TZC_BLOCK_TABLE* newTable,
                            const TZC_BLOCK_TABLE* sourceTable, NUR_CopyFixup* entryFixup,
                            NUR_CopyKey* keyOf) {
    const TZC_HASH_TABLE* sourceIndex = sourceTable->hashIndex;
    // The same entry and block sizes give each id the same block and offset as in the source.
    // currentBlock is an index, so a value of 2 asks for 3 blocks. Without a source index the new
    // table gets none either.
    TZC_TRY(tzcBT_Initialize(newTable, context->mm, sourceTable->flags, sourceTable->entrySize,
                             sourceTable->blockSize, sourceTable->currentBlock + 1,
                             sourceTable->linkSlot, sourceIndex ? sourceIndex->hash : nullptr,
                             sourceIndex ? sourceIndex->match : nullptr,
                             sourceIndex ? sourceIndex->bucketCount : 0));
    // Up to and including currentBlock, which is the last block in use.
    for (uint32_t block = 0; block <= sourceTable->currentBlock; ++block) {
        newTable->blocks[block] = sourceTable->blocks[block];
        // The whole block is copied, along with any part not yet used, so that later entries can
        // still go there.
        TZC_TRY(copyElements(context->mm, newTable->blocks[block], sourceTable->blockSize));
    }
    // These have to be set before the fixups run, because endId and entryAt work from the table's
    // own state.
    newTable->currentBlock = sourceTable->currentBlock;
    newTable->usedBytes = sourceTable->usedBytes;
    newTable->freeHead = sourceTable->freeHead;
    // Starts once all blocks are there, so that a fixup may look up any id, even one further on.
    for (uint32_t id = 0; entryFixup && id < endId(*newTable); ++id) {
        TZC_TRY(entryFixup(context, entryAt(*newTable, id)));
    }
    if (!sourceIndex) return TZC_OK;

    // Node by node, so that every bucket keeps its order.
    for (int32_t i = 0; i < sourceIndex->bucketCount; ++i) {
        for (const auto* node : listOf<TZC_HASH_NODE>(sourceIndex->buckets[i])) {
            auto* copy = alloc<TZC_HASH_NODE>(context->mm);
            if (!copy) return TZC_ERR_OUT_OF_MEMORY;
            // A node's value is the entry's id, which holds for both tables. Its key leads to the
            // entry itself, so it has to be made anew from the new table.
            const auto id = fromWord<uint32_t>(node->value);
            tzcHTBL_InitializeKeyValueNode(copy, keyOf(newTable, id), node->value);
            // Bucket i of the source goes to bucket i here without hashing again, since both
            // indexes have the same bucket count.
            tzcUNILST_Append(&newTable->hashIndex->buckets[i], &copy->link);
            // The nodes bypass the table's own insertion, so they are counted by hand.
            ++newTable->hashIndex->entryCount;
        }
    }
    return TZC_OK;
}

TZC_ERR NUR_Copy_FixupType(NUR_CopyContext* context, NUR_Type* type) {
    if (isBuiltinType(type->typeId)) return TZC_OK;
    // Only these kinds have an id list in `fields`. The others are left as copied.
    const bool hasIdList = type->kind == NUR_TYPEKIND_STRUCT ||
                           type->kind == NUR_TYPEKIND_FUNCTION || type->kind == NUR_TYPEKIND_ENUM;
    return hasIdList ? ownNewIdList(context->mm, type->fields) : TZC_OK;
}

TZC_ERR NUR_Copy_FixupSymbol(NUR_CopyContext* context, NUR_Symbol* symbol) {
    if (symbol->flags & NUR_SYMFLAG_LOCAL) {
        // An id is kept in place of the pointer, as the owner's symbol may come later in the table
        // and have no new function yet.
        const uint32_t ownerId = symbol->ownerFunction ? symbol->ownerFunction->symbolId : NUR_NONE;
        TZC_TRY(tzcNUR_PostponeOwner(context->mm, &context->pendingSymbols, symbol, ownerId));
    } else {
        // A shared symbol belongs to the shader, which is known from the start, so nothing is
        // postponed.
        symbol->ownerShader = context->newShader;
    }
    return copyPayload(context, symbol);
}

TZC_ERR tzcNUR_CopyShader(NUR_Shader* newShader, const NUR_Shader* source) {
    // Without the full set-up, because copyTables makes the tables itself.
    TZC_TRY(NUR_Shader_Initialize(/*unused=*/nullptr, source->kind, newShader, /*fullInit=*/false));
    newShader->debugInfo = source->debugInfo;
    // All memory comes from the new shader's own pool. The fields not named start as null or
    // empty, so no function is current and no symbol is pending.
    NUR_CopyContext context = {
        .mm = &newShader->pool.mm, .newShader = newShader, .sourceShader = source};

    WordCopier words(newShader, source);
    describeHead(words, *newShader);
    // The tables are not begun if one of the lists in front of them could not be copied.
    TZC_TRY(words.error());
    TZC_TRY(copyTables(&context));
    TZC_TRY(copyFeedback(&context));
    TZC_TRY(NUR_Copy_FunctionList(&context, &newShader->functions, &source->functions));
    // The source's pointers are translated through the symbols, so this has to follow copyTables.
    newShader->currentFunction = copyOf(newShader, source->currentFunction);
    newShader->mainFunction = copyOf(newShader, source->mainFunction);
    newShader->entryFunction = copyOf(newShader, source->entryFunction);
    newShader->kernelFunction = copyOf(newShader, source->kernelFunction);
    // Copied last, as registering the uniforms has changed some of these words.
    describeTail(words, *newShader);
    compiledFor(newShader) = compiledFor(source);
    // The owners are set last, when every function that a postponed id may name has been made.
    return tzcNUR_LoadFixupFuncScopeSymbols(newShader, &context.pendingSymbols);
}
