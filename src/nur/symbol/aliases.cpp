// Which symbols stand for others. A shader in SSA form may come with such a table, and
// tzcNUR_TransformFromSSA() then puts the last alias of each symbol in its place.
#include "nur/views.h"
#include "support/hash_table.h"
#include "support/memory.h"
#include "tzc/nur/type.h"

using namespace tzc;

// Keeps aliases as a hash table from a symbol to the next one, so that several entries can form a
// chain. Inserting extends a chain at its end, and looking up follows it to the last symbol. The
// table is made on first request and belongs to the shader.
static HashTableView<const NUR_Symbol*, NUR_Symbol*> aliasesOf(const NUR_SymAliasTable* table) {
    return HashTableView<const NUR_Symbol*, NUR_Symbol*>(table->table);
}

TZC_ERR NUR_Shader_CreateSymAliasTable(NUR_Shader* shader) {
    TZC_MM* mm = &shader->pool.mm;
    auto* table = alloc<NUR_SymAliasTable>(mm);
    if (!table) return TZC_ERR_OUT_OF_MEMORY;
    *table = {tzcHTBL_Create(mm, tzcHTBL_HashIdentity, nullptr, 512), mm};
    if (!table->table) return TZC_ERR_OUT_OF_MEMORY;
    // Set only once both parts exist, so a failed creation leaves the shader without a table.
    shader->symAliasTable = table;
    return TZC_OK;
}

NUR_SymAliasTable** NUR_Shader_GetCreatedSymAliasTable(NUR_Shader* shader) {
    if (!shader->symAliasTable && NUR_Shader_CreateSymAliasTable(shader) != TZC_OK) return nullptr;
    return &shader->symAliasTable;
}

TZC_ERR NUR_Shader_DestroySymAliasTable(NUR_Shader* shader) {
    NUR_SymAliasTable* table = shader->symAliasTable;
    if (!table) return TZC_OK;
    // The hash table goes first, since the struct that is freed next holds the pointer to it.
    tzcHTBL_Destroy(table->table);
    tzcMM_Free(table->mm, table);
    shader->symAliasTable = nullptr;
    return TZC_OK;
}

uint32_t NUR_SymAliasTable_IsEmpty(NUR_SymAliasTable* const* table) {
    return !*table || aliasesOf(*table).size() == 0;
}

TZC_ERR NUR_SymAliasTable_Insert(NUR_SymAliasTable** table, NUR_Symbol* symbol, NUR_Symbol* alias) {
    const auto aliases = aliasesOf(*table);
    // With A to B present, inserting A to C stores B to C. If the alias is met on the way, nothing
    // is added.
    while (symbol != alias) {
        NUR_Symbol* next = aliases.get(symbol);
        if (!next) return aliases.set(symbol, alias);
        symbol = next;
    }
    return TZC_OK;
}

NUR_Symbol* NUR_SymAliasTable_GetAlias(NUR_SymAliasTable* const* table, const NUR_Symbol* symbol) {
    if (!*table) return nullptr;
    const auto aliases = aliasesOf(*table);
    // A symbol without an alias gives null, not itself.
    NUR_Symbol* alias = aliases.get(symbol);
    while (NUR_Symbol* next = alias ? aliases.get(alias) : nullptr) alias = next;
    return alias;
}
