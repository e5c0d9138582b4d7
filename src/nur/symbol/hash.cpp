#include "nur/symbol/hash.h"

#include "tzc/nur/nur.h"

namespace tzc {

uint32_t hashSymbol(const void* key) {
    const auto* symbol = static_cast<const NUR_Symbol*>(key);
    uint32_t hash = symbol->nameId | uint32_t{symbol->kind} << 20;
    if (symbol->kind == NUR_SYM_FIELD) hash |= symbol->structTypeId << 10;
    return hash & 0x7fffffff;
}

// A name is unique among the symbols of its kind, a field's name in its struct. Symbols without a
// kind may share one.
uint32_t matchSymbols(const void* entryKey, const void* searchedKey) {
    const auto* entry = static_cast<const NUR_Symbol*>(entryKey);
    const auto* searched = static_cast<const NUR_Symbol*>(searchedKey);
    return entry->kind == searched->kind && entry->kind != NUR_SYM_UNKNOWN &&
           entry->nameId == searched->nameId &&
           (entry->kind != NUR_SYM_FIELD || entry->structTypeId == searched->structTypeId);
}

}  // namespace tzc
