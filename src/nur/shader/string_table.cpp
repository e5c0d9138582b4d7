// Ids, and what a shader stores once and names by an id: strings and constants.
#include <algorithm>
#include <cstring>

#include "nur/refusal.h"
#include "nur/shader/tables.h"
#include "nur/symbol/builtin_names.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/block_table.h"
#include "support/refuse.h"
#include "tzc/nur/shader.h"

using namespace tzc;

void* NUR_GetSymFromId(const TZC_BLOCK_TABLE* table, uint32_t id) {
    const bool isLocal = id & NUR_ID_LOCAL;
    if (isLocal && !(table->flags & TZC_BT_FUNCTION_SYMBOLS)) return nullptr;
    return findEntry(*table, id & NUR_ID_INDEX_MASK);
}

uint32_t NUR_StringTable_FindOrAdd(TZC_BLOCK_TABLE* table, const char* bytes, uint32_t length) {
    const uint32_t id = tzcBT_HashSearch(table, bytes);
    return id != kNoEntry ? id : addUnfound(*table, bytes, length);
}

TZC_ERR NUR_Shader_AddString(NUR_Shader* shader, const char* text, uint32_t* outId) {
    if (!shader) return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, "a name is for no shader");
    if (!text) return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, "a name is null");
    const size_t length = std::strlen(text) + 1;
    if (length > shader->stringTable.blockSize) return TZC_ERR_OUT_OF_MEMORY;
    const uint32_t id =
        NUR_StringTable_FindOrAdd(&shader->stringTable, text, static_cast<uint32_t>(length));
    if (id == kNoEntry) return TZC_ERR_OUT_OF_MEMORY;
    if (outId) *outId = id;
    return TZC_OK;
}

uint32_t NUR_Shader_IsNameBuiltIn(const NUR_Shader*, uint32_t nameId) {
    return nameId > NUR_NAME_UNKNOWN && nameId <= NUR_NAME_UPPER_BOUND;
}

uint32_t tzc::hashConstant(const void* key) {
    const auto* constant = static_cast<const NUR_Const*>(key);
    const uint32_t* words = constant->value.u32;
    const uint32_t sum = words[0] + (words[1] << 5) + (words[2] << 10) + (words[3] << 15);
    // The low bits of most floats are 0. They choose the bucket in a table of the usual size, whose
    // order files keep; in one that has grown the other bits do too.
    uint32_t mixed = constant->typeId;
    for (uint32_t i = 0; i < 4; ++i) mixed = (mixed ^ words[i]) * 0x9e3779b1;
    return ((mixed ^ mixed >> 16) << 8 | (sum & 0xff)) & 0x7fffffff;
}

uint32_t tzc::matchConstants(const void* entryKey, const void* searchedKey) {
    const auto* entry = static_cast<const NUR_Const*>(entryKey);
    const auto* searched = static_cast<const NUR_Const*>(searchedKey);
    if (entry->typeId != searched->typeId) return false;
    uint32_t count = std::size(entry->value.u32);
    if (isBuiltinType(entry->typeId)) {
        constexpr uint32_t kRegisterWords = 4;
        count = std::min(count, kRegisterWords * builtinType(entry->typeId).regCount);
    }
    const uint32_t* words = entry->value.u32;
    const uint32_t* others = searched->value.u32;
    // Most differ in the first.
    return !count || (*words == *others && std::equal(words, words + count, others));
}

TZC_ERR NUR_Shader_AddConstant(NUR_Shader* shader, uint32_t typeId, const void* value,
                               uint32_t* outId) {
    if (!typeAt(shader, typeId)) return refuseType(typeId);
    NUR_Const constant = {.typeId = typeId};
    std::memcpy(&constant.value, value, sizeof(constant.value));
    const BlockTableView<NUR_Const> constants(&shader->constTable);
    const uint32_t id = constants.addUnique(constant);
    if (id == kNoEntry) return TZC_ERR_OUT_OF_MEMORY;
    constants[id].id = id;
    if (outId) *outId = id;
    return TZC_OK;
}
