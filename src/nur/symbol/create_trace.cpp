/*
 * Writes lines to the shader's dumper about symbols that were added or could not be, and does
 * nothing while dumps are off.
 */
#include "nur/symbol/create_trace.h"

#include "nur/views.h"
#include "support/dumper.h"
#include "tzc/nur/dump.h"
#include "tzc/nur/query.h"
#include "tzc/nur/symbol.h"

void tzc::traceAddedSymbol(NUR_Shader* shader, const char* what, const NUR_Symbol* symbol) {
    if (!NUR_Shader_IsDumpEnabled(shader)) return;
    TZC_DUMPER* dumper = shader->dumper;
    // The id is masked, so the line shows the symbol's index without the other bits of the id.
    tzcDumper_PrintStrSafe(dumper, "%s %s %d: ", what, NUR_SymbolKind_GetName(symbol->kind),
                           symbol->id & NUR_ID_INDEX_MASK);
    (void)NUR_Symbol_Dump(dumper, symbol, /*flags=*/0);
    tzcDumper_DumpBuffer(dumper);
}

void tzc::traceFailedSymbol(NUR_Shader* shader, TZC_ERR err, uint32_t kind, uint32_t key) {
    if (!NUR_Shader_IsDumpEnabled(shader)) return;
    // For these two kinds the key is not a string id, so it must not be looked up as text; only
    // the number is printed.
    const bool isNumber = kind == NUR_SYM_VIRREG || kind == NUR_SYM_CONST;
    tzcDumper_PrintStrSafe(shader->dumper, "Error %d on adding %s: (id:%d)%s ", err,
                           NUR_SymbolKind_GetName(kind), key, isNumber ? "" : textAt(shader, key));
    tzcDumper_DumpBuffer(shader->dumper);
}

void tzc::traceFailedCopy(NUR_Shader* shader, TZC_ERR err, uint32_t kind, uint32_t nameId) {
    if (!NUR_Shader_IsDumpEnabled(shader)) return;
    tzcDumper_PrintStrSafe(shader->dumper, "Error %d on adding %s: %s ", err,
                           NUR_SymbolKind_GetName(kind), textAt(shader, nameId));
    tzcDumper_DumpBuffer(shader->dumper);
}
