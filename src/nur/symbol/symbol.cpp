// Symbols: making and finding them, and what one symbol says of itself.
#include "tzc/nur/symbol.h"

#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/block_table.h"
#include "tzc/compile.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// Indexed by kind, so the order must be that of the NUR_SYM_ values. The first entry also serves
// for numbers that are no kind.
const char* const NUR_SymbolKindNames[NUR_SYM_KIND_COUNT] = {
    "SYM_UNKNOWN",  "SYM_UNIFORM", "SYM_UBO",       "SYM_VARIABLE", "SYM_BUFFER",  "SYM_FIELD",
    "SYM_FUNCTION", "SYM_SAMPLER", "SYM_SAMPLER_T", "SYM_TEXTURE",  "SYM_IMAGE",   "SYM_IMAGE_T",
    "SYM_CONST",    "SYM_VIRREG",  "SYM_TYPE",      "SYM_LABEL",    "SYM_IOBLOCK",
};

// Builds both new symbols and the keys for searching. NUR_Symbol_Create and
// NUR_Shader_GetSymIdByNameId must go through it alike, or a look-up could miss what creation has
// entered. Without a type the key has NUR_NONE as its type id.
NUR_Symbol makeSymbol(uint32_t kind, uint32_t key, const NUR_Type* type) {
    NUR_Symbol symbol = {};
    symbol.kind = kind;
    symbol.typeId = type ? type->typeId : NUR_NONE;
    symbol.redirectId = NUR_NONE;
    symbol.location = -1;
    symbol.component = -1;
    symbol.sourceLocation = -1;
    symbol.ioIndex = -1;
    symbol.descriptorSet = -1;
    symbol.binding = -1;
    symbol.ioMemOffset = -1;
    symbol.firstMappingIndex = -1;
    symbol.constArrayIndex = -1;
    symbol.firstUavIndex = -1;
    symbol.nameId = key;
    symbol.functionId = NUR_NONE;
    symbol.imageId = NUR_NONE;
    symbol.containerId = NUR_NONE;
    // To variableOf this means a free register, which a new one is until a variable claims it.
    if (kind == NUR_SYM_VIRREG) symbol.variableId = NUR_NONE;
    // A field is made, and found, by the type of its struct. Its own type comes afterwards.
    if (kind == NUR_SYM_FIELD) symbol.structTypeId = symbol.typeId;
    return symbol;
}

const NUR_Type* typeOf(const NUR_Symbol* symbol) {
    return typeAt(shaderOf(symbol), symbol->typeId);
}

}  // namespace

// ---- creation and look-up

TZC_ERR NUR_Symbol_Create(void* owner, TZC_BLOCK_TABLE* table, uint32_t kind, uint32_t key,
                          const NUR_Type* type, uint32_t storageClass, uint32_t* outId) {
    // The table's flag alone tells what `owner` points at, a function or a shader. The caller must
    // pass the owner that fits the table, since the casts below do not check it.
    const bool isLocal = table->flags & TZC_BT_FUNCTION_SYMBOLS;
    if (kind >= NUR_SYM_KIND_COUNT)
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, "%u is no kind of symbol", kind);
    const auto* shader =
        isLocal ? static_cast<NUR_Function*>(owner)->shader : static_cast<const NUR_Shader*>(owner);
    if (!type || !ownsType(shader, type)) {
        // The key of a register or constant is not the id of a string, so it must not be looked up
        // as text for the message.
        const bool isNamed = kind != NUR_SYM_VIRREG && kind != NUR_SYM_CONST;
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "the symbol '%s' is to have a type that the shader lacks",
                          isNamed ? textAt(shader, key) : "");
    }
    // Ids of local symbols carry this bit, indices in the table do not. It is added to what is
    // handed out and masked off before a table is read.
    const uint32_t localBit = isLocal ? NUR_ID_LOCAL : 0;
    const BlockTableView<NUR_Symbol> symbols(table);

    NUR_Symbol symbol = makeSymbol(kind, key, type);
    // A symbol that exists already is not changed, and its storage class is not compared with the
    // one asked for. The caller gets its id together with TZC_ERR_ALREADY_PRESENT and can go on
    // with it.
    const uint32_t existingId = symbols.search(symbol);
    if (existingId != kNoEntry) {
        *outId = existingId | localBit;
        return TZC_ERR_ALREADY_PRESENT;
    }
    symbol.storageClass = storageClass;
    if (isLocal) {
        symbol.ownerFunction = static_cast<NUR_Function*>(owner);
        symbol.functionId = symbol.ownerFunction->symbolId;
        symbol.flags = NUR_SYMFLAG_LOCAL;
    } else {
        symbol.ownerShader = static_cast<NUR_Shader*>(owner);
    }
    // Relies on the search above having found nothing.
    const uint32_t index = symbols.addUnfound(symbol);
    if (index == kNoEntry) return TZC_ERR_OUT_OF_MEMORY;
    // The id can be set only now, because the index is known only once the symbol is in the table.
    // It is written to the entry there, not to the local copy.
    symbols[index].id = index | localBit;
    *outId = index | localBit;
    return TZC_OK;
}

// The symbol's table finds it by its name. Its hash node is used again, so that no lack of memory
// can lose it. If another symbol has the new name already, that one stays the one that is found.
void NUR_Symbol_SetNameId(NUR_Symbol* symbol, uint32_t nameId) {
    TZC_BLOCK_TABLE* table = symbol->flags & NUR_SYMFLAG_LOCAL
                                 ? &symbol->ownerFunction->localSymbolTable
                                 : &symbol->ownerShader->symbalTable;
    // This must come before the name changes, as the old name leads to the node. If the search
    // finds another symbol of the same name, that one owns the node, which must then stay.
    const bool isFound = tzcBT_HashSearch(table, symbol) == (symbol->id & NUR_ID_INDEX_MASK);
    TZC_HASH_NODE* node = isFound ? tzcHTBL_RemoveNode(table->hashIndex, symbol) : nullptr;
    symbol->nameId = nameId;
    // The node goes back under the new name only if that name is still free. Otherwise this symbol
    // can be reached by its id but no longer by name.
    if (node && tzcBT_HashSearch(table, symbol) == kNoEntry) {
        tzcHTBL_ReplaceNode(table->hashIndex, symbol, node);
    }
}

// A local id is refused by a table that does not hold function symbols, where its index would pick
// an unrelated entry. The reverse is allowed: a function's table also takes an id without the
// local bit.
void* NUR_GetSymFromId(const TZC_BLOCK_TABLE* table, uint32_t id) {
    const bool isLocal = id & NUR_ID_LOCAL;
    if (!table) return nullptr;
    if (isLocal && !(table->flags & TZC_BT_FUNCTION_SYMBOLS)) return nullptr;
    return findEntry(*table, id & NUR_ID_INDEX_MASK);
}

// For a field, `type` is the struct that contains it, not the type of the field. When nothing is
// found, `outId` is left untouched.
TZC_ERR NUR_Shader_GetSymIdByNameId(NUR_Shader* shader, uint32_t kind, uint32_t nameId,
                                    const NUR_Type* type, void*, uint32_t* outId) {
    const BlockTableView<NUR_Symbol> symbols(&shader->symbalTable);
    const uint32_t id = symbols.search(makeSymbol(kind, nameId, type));
    if (id == kNoEntry) return TZC_ERR_SYMBOL_NOT_FOUND;
    *outId = id;
    return TZC_OK;
}

NUR_Symbol* NUR_Shader_FindSymbolByNameId(NUR_Shader* shader, uint32_t kind, uint32_t nameId) {
    // Set beforehand because a failed look-up does not write it.
    uint32_t id = NUR_NONE;
    (void)NUR_Shader_GetSymIdByNameId(shader, kind, nameId, /*type=*/nullptr, /*unused=*/nullptr,
                                      &id);
    return symbolAt(shader, id);
}

// The name is first turned into an id by way of the string table, so even a search that finds no
// symbol can add a string to the shader. Null therefore means either that no symbol was found or
// that the string could not be entered.
NUR_Symbol* NUR_Shader_FindSymbolByName(NUR_Shader* shader, uint32_t kind, const char* name) {
    uint32_t nameId;
    if (NUR_Shader_AddString(shader, name, &nameId) != TZC_OK) return nullptr;
    return NUR_Shader_FindSymbolByNameId(shader, kind, nameId);
}

NUR_Symbol* NUR_Shader_FindVirRegSymbol(NUR_Shader* shader, uint32_t registerNumber) {
    // Needs no starting value: NUR_Shader_LookupVirRegSymId writes NUR_NONE when the register has
    // no symbol.
    uint32_t id;
    (void)NUR_Shader_LookupVirRegSymId(shader, registerNumber, &id);
    return symbolAt(shader, id);
}

// Null and symbols without a name give the empty string, so the result can go straight into a
// message.
const char* NUR_Symbol_GetNameString(const NUR_Shader* shader, const NUR_Symbol* symbol) {
    if (!symbol || !hasName(symbol)) return "";
    // Members of gl_in go by the names of the outputs that they come from.
    switch (symbol->nameId) {
        case NUR_NAME_GL_IN_GL_POSITION:
            return textAt(shader, NUR_NAME_GL_POSITION);
        case NUR_NAME_GL_IN_GL_POINT_SIZE:
            return textAt(shader, NUR_NAME_GL_POINT_SIZE);
        default:
            return textAt(shader, symbol->nameId);
    }
}

const char* NUR_SymbolKind_GetName(uint32_t kind) {
    return NUR_SymbolKindNames[kind < NUR_SYM_KIND_COUNT ? kind : 0];
}

// ---- flags and fields

// A symbol that was not found is null.
static bool isThere(const NUR_Symbol* symbol) {
    // Lets callers pass on the result of a look-up unchecked. For null there is a warning and
    // nothing is changed.
    if (symbol) return true;
    TZC_WARN(TZC_ERR_INVALID_ARGUMENT, "a flag or another property is set or cleared of no symbol");
    return false;
}

void NUR_Symbol_SetFlag(NUR_Symbol* symbol, uint32_t bits) {
    if (isThere(symbol)) symbol->flags |= bits;
}
void NUR_Symbol_ClearFlag(NUR_Symbol* symbol, uint32_t bits) {
    if (isThere(symbol)) symbol->flags &= ~bits;
}

// Works only on a field that already has its record. The record is returned so that the caller can
// fill in more of it; null means that the call was refused.
NUR_FieldInfo* NUR_Symbol_SetFieldOffsets(NUR_Symbol* field, uint32_t byteOffset,
                                          uint32_t regOffset) {
    NUR_FieldInfo* info = field && field->kind == NUR_SYM_FIELD ? field->fieldInfo : nullptr;
    if (!info) {
        (void)TZC_REFUSE(
            TZC_ERR_INVALID_ARGUMENT,
            "the field '%s' gets offsets or strides before NUR_Type_AddField has put it into its "
            "struct",
            field ? nameOf(field) : "");
        return nullptr;
    }
    info->offset = static_cast<int32_t>(byteOffset);
    info->regOffset = static_cast<uint16_t>(regOffset);
    return info;
}

uint32_t NUR_Symbol_IsFuncStatic(const NUR_Shader*, const NUR_Symbol* symbol) {
    // Of a uniform this says that the resource layout has a binding for it.
    if (isUniformLike(symbol)) return (symbol->flags2 & NUR_SYMFLAG2_FUNC_STATIC) != 0;
    // For other symbols it is the storage class that tells.
    return symbol->storageClass == NUR_STORAGE_FUNC_STATIC;
}

// Uniforms, per-patch inputs and ordinary inputs have no virtual registers. For the inputs named
// below the answer is yes whatever their flags say; for all that remain, NUR_SYMFLAG_NO_VIRREG
// decides.
uint32_t NUR_Symbol_IsVirRegBacked(const NUR_Symbol* symbol) {
    if (hasUniform(symbol)) return false;
    if (symbol->kind == NUR_SYM_VARIABLE || symbol->kind == NUR_SYM_FIELD) {
        switch (symbol->storageClass) {
            case NUR_STORAGE_PATCH_IN:
                return false;
            case NUR_STORAGE_IN:
            case NUR_STORAGE_INOUT:
                // The compiler computes these inputs itself.
                return symbol->nameId == NUR_NAME_GL_LOCAL_INVOCATION_INDEX ||
                       symbol->nameId == NUR_NAME_GL_INSTANCE_INDEX ||
                       symbol->nameId == NUR_NAME_GL_VERTEX_INDEX ||
                       symbol->nameId == NUR_NAME_GL_WORK_GROUP_INDEX ||
                       symbol->nameId == NUR_NAME_GL_WORK_GROUP_SIZE;
            default:
                break;
        }
    }
    return !(symbol->flags & NUR_SYMFLAG_NO_VIRREG);
}

// Goes down through the base types until it meets a built-in one, so an array of three-component
// vectors gives 3. If the chain ends without one, the result is 0.
uint32_t NUR_Symbol_GetRegComponentCount(const NUR_Symbol* symbol) {
    const NUR_Type* type = typeOf(symbol);
    while (type && !isBuiltinType(type->typeId)) type = typeAt(shaderOf(symbol), type->baseTypeId);
    return type ? builtinType(type->typeId).channels : 0;
}

void NUR_Symbol_GetComponentRange(const NUR_Symbol* symbol, uint32_t wholeRegister,
                                  uint32_t* outStart, uint32_t* outEnd) {
    // The end is one past the last component. Two channels at component 1 give 1 to 3, that is y
    // and z. An explicit component takes precedence over `wholeRegister`, which otherwise widens
    // the range to all four.
    const uint32_t channels = NUR_Symbol_GetRegComponentCount(symbol);
    uint32_t start = 0;
    uint32_t end = wholeRegister ? 4 : channels;
    if (symbol->layoutFlags & NUR_LAYOUT_HAS_COMPONENT) {
        start = static_cast<uint32_t>(symbol->component);
        end = start + channels;
    }
    if (outStart) *outStart = start;
    if (outEnd) *outEnd = end;
}

// Gives 2 only for a high-precision input in dual-16 mode that cannot be packed; everything else
// takes one register.
uint32_t NUR_Symbol_GetDual16IoRegCount(const NUR_Shader* shader, const TZC_HW_CONFIG* hwConfig,
                                        const NUR_Symbol* symbol) {
    const bool isInput =
        (symbol->kind == NUR_SYM_VARIABLE || symbol->kind == NUR_SYM_FIELD) &&
        (symbol->storageClass == NUR_STORAGE_IN || symbol->storageClass == NUR_STORAGE_INOUT);
    // Registers of dual-16 code have 16 bits, so an input of 32 takes two.
    if (!shader->dual16Mode || !isInput || symbol->precision != NUR_PRECISION_HIGH) return 1;
    // But some chips put both halves of up to two components into one. Where the states describe
    // slots, each input has four components.
    const bool isNarrowEnough = tzcHW_HasFeature(hwConfig, TZC_HW_DUAL16_NARROW_IO) &&
                                !tzcHW_HasFeature(hwConfig, TZC_HW_PS_INPUT_SLOT_STATES) &&
                                NUR_Symbol_GetRegComponentCount(symbol) <= 2;
    // On a chip that packs, an input of two components takes one register and an input of three
    // takes two.
    return isNarrowEnough ? 1 : 2;
}
