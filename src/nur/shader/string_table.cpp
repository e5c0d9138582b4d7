// The strings of a shader, which are stored once and named by an id.
#include <cstring>

#include "nur/symbol/builtin_names.h"
#include "support/block_table.h"
#include "support/destroyed.h"
#include "support/try.h"
#include "tzc/nur/shader.h"

using namespace tzc;

// Keeps the strings of a shader in one block table: each is searched for first and added only when
// the search finds nothing, so a repeated name gets the id it already has. NUR_Shader_AddString()
// checks its input before it comes here.
uint32_t NUR_StringTable_FindOrAdd(TZC_BLOCK_TABLE* table, const char* bytes, uint32_t length) {
    const uint32_t id = tzcBT_HashSearch(table, bytes);
    return id != kNoEntry ? id : addUnfound(*table, bytes, length);
}

TZC_ERR NUR_Shader_AddString(NUR_Shader* shader, const char* text, uint32_t* outId) {
    TZC_TRY(checkOwner(shader, "a name"));
    if (!text) return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, "a name is null");
    // The closing zero counts and is stored too: "abc" takes 4 bytes.
    const size_t length = std::strlen(text) + 1;
    if (length > shader->stringTable.blockSize)
        return TZC_REFUSE(TZC_ERR_OUT_OF_MEMORY, "a name has %zu bytes, and room for %u", length,
                          shader->stringTable.blockSize);
    const uint32_t id =
        NUR_StringTable_FindOrAdd(&shader->stringTable, text, static_cast<uint32_t>(length));
    if (id == kNoEntry) return TZC_ERR_OUT_OF_MEMORY;
    if (outId) *outId = id;
    return TZC_OK;
}

uint32_t NUR_Shader_IsNameBuiltIn(const NUR_Shader*, uint32_t nameId) {
    // The lower bound is excluded, the upper one included.
    return nameId > NUR_NAME_UNKNOWN && nameId <= NUR_NAME_UPPER_BOUND;
}
