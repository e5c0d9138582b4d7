// Prints whole shaders and functions.
#include "tzc/nur/dump.h"

#include "nur/dump/flow.h"
#include "nur/dump/text.h"
#include "support/refuse.h"
#include "support/try.h"
#include "tzc/nur/shader.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

constexpr char kTitleLine[] = "********************************************************";
constexpr char kEndLine[] = "========================================================";
// 56 characters and the closing zero, so both lines have the same width.
static_assert(sizeof(kTitleLine) == 57 && sizeof(kEndLine) == 57);

constexpr const char* kClientKindNames[] = {
    "UNKNOWN", "D3D", "ES11", "ES20", "ES30", "ES31", "ES32", "GL", "VG", "CL", "VK",
};
// The kind is the index into the names, so a new kind without a name must stop the build.
static_assert(std::size(kClientKindNames) == NUR_CLIENT_KIND_COUNT);

constexpr const char* kShaderKindNames[] = {
    "UNKNOWN", "vertex", "fragment", "precompiled", "compute", "TC", "TE", "geometry", "library",
};
static_assert(std::size(kShaderKindNames) == NUR_SHADER_KIND_COUNT);

// Each text ends in a space, so that the words of several flags can follow one another: static and
// inline give "static inline ".
constexpr FlagText kFunctionFlags[] = {
    {NUR_FUNCFLAG_INTRINSICS, "intrinsics "}, {NUR_FUNCFLAG_STATIC, "static "},
    {NUR_FUNCFLAG_EXTERN, "extern "},         {NUR_FUNCFLAG_INLINE, "inline "},
    {NUR_FUNCFLAG_NOINLINE, "noinline "},     {NUR_FUNCFLAG_INLINEHINT, "inlinehint "},
    {NUR_FUNCFLAG_READNONE, "readnone "},     {NUR_FUNCFLAG_READONLY, "readonly "},
    {NUR_FUNCFLAG_STRUCTRET, "structret "},   {NUR_FUNCFLAG_NORETURN, "noreturn "},
    {NUR_FUNCFLAG_INREG, "inreg "},           {NUR_FUNCFLAG_BYVAL, "byval "},
    {NUR_FUNCFLAG_KERNEL, "kernel "},         {NUR_FUNCFLAG_RECURSIVE, "recursive "},
};

void dumpTitle(TZC_DUMPER* dumper, const NUR_Shader* shader, const char* title) {
    tzcDumper_PrintStrSafe(dumper, "%s\n", kTitleLine);
    tzcDumper_PrintStrSafe(dumper, "%s\n", title);
    tzcDumper_PrintStrSafe(dumper, "%s\n", kTitleLine);
    tzcDumper_PrintStrSafe(dumper, "Dump %s:%s IR. (id:%u)\n", clientKindName(shader->clientKind),
                           shaderKindName(shader->kind), shader->id);
    // Written out at once, so the title is there even if the first section fails.
    tzcDumper_DumpBuffer(dumper);
}

TZC_ERR dumpVariables(TZC_DUMPER* dumper, const NUR_Shader* shader) {
    const struct {
        const NUR_IdList& list;
        const char* title;
    } sections[] = {
        {shader->globals, "/* Global variables */"},
        {shader->attributes, "/* Attributes */"},
        {shader->outputs, "/* Outputs */"},
        {shader->perPatchInputs, "/* Per Patch Input */"},
        {shader->perPatchOutputs, "/* Per Patch Output */"},
    };
    for (const auto& [list, title] : sections) {
        // Skipped here as well as in NUR_Shader_DumpSymbolList, because the empty line after a
        // section would be printed otherwise.
        if (!list.count) continue;
        // The 1 asks for the separator after the last symbol too, so every declaration ends in a
        // semicolon and a line break.
        TZC_TRY(NUR_Shader_DumpSymbolList(dumper, &shader->symbalTable, &list, ";\n", 1, title));
        printText(dumper, "\n");
    }
    return TZC_OK;
}

// The uniforms or blocks of a list, each through the printer of its record.
template <class DumpRecord>
TZC_ERR dumpRecords(TZC_DUMPER* dumper, const NUR_IdList& list, const char* title,
                    const char* separator, DumpRecord dumpRecord) {
    tzcDumper_PrintStrSafe(dumper, "%s\n", title);
    tzcDumper_DumpBuffer(dumper);
    for (uint32_t i = 0; i < list.count; ++i) {
        const NUR_Symbol* symbol = symbolAt(dumper->shader, list.ids[i]);
        // The record is handed on to its printer, so a symbol without one ends the section with an
        // error.
        if (!symbol || !symbol->payload) return TZC_ERR_FAILURE;
        TZC_TRY(dumpRecord(symbol));
        printText(dumper, separator);
        // One more line break sets the last record off from the next section.
        if (i + 1 == list.count) printText(dumper, "\n");
        // Emptying the buffer after each record means that those before a failing one have been
        // written.
        tzcDumper_DumpBuffer(dumper);
    }
    return TZC_OK;
}

// Whoever reads a dump mostly wants the code. So a uniform that cannot be printed ends only its own
// section, and its error is returned only when no other section follows. A block's ends the dump.
TZC_ERR dumpUniformsAndFunctions(TZC_DUMPER* dumper, const NUR_Shader* shader) {
    TZC_ERR err = TZC_OK;
    if (shader->uniforms.count) {
        // This error is not returned at once, and any later section overwrites it. If a uniform
        // fails but one function follows and prints well, the result is TZC_OK.
        err = dumpRecords(dumper, shader->uniforms, "/* Uniforms */", "",
                          [&](auto* symbol) { return NUR_Uniform_Dump(dumper, symbol->uniform); });
    }
    if (shader->uniformBlocks.count) {
        err = dumpRecords(
            dumper, shader->uniformBlocks, "/* Uniform blocks */", "\n",
            [&](auto* symbol) { return NUR_UniformBlock_Dump(dumper, symbol->uniformBlock); });
        // Unlike a failed uniform, a failed block leaves the functions unprinted.
        if (err) return err;
    }
    if (shader->storageBlocks.count) {
        err = dumpRecords(
            dumper, shader->storageBlocks, "/* Storage blocks */", "\n",
            [&](auto* symbol) { return NUR_StorageBlock_Dump(dumper, symbol->storageBlock); });
        if (err) return err;
    }
    for (const NUR_Function* function : functionsOf(shader)) {
        err = NUR_Function_Dump(dumper, function);
        if (err) return err;
        printText(dumper, "\n");
    }
    // With neither blocks nor functions, this is still the result of the uniforms.
    return err;
}

}  // namespace

const char* tzc::clientKindName(uint32_t clientKind) {
    // A kind beyond the table is shown as entry 0, "UNKNOWN", so a damaged shader can be printed
    // too.
    return kClientKindNames[clientKind < NUR_CLIENT_KIND_COUNT ? clientKind : 0];
}

const char* tzc::shaderKindName(uint32_t shaderKind) {
    return kShaderKindNames[shaderKind < NUR_SHADER_KIND_COUNT ? shaderKind : 0];
}

TZC_ERR NUR_Shader_DumpSymbolList(TZC_DUMPER* dumper, const TZC_BLOCK_TABLE* table,
                                  const NUR_IdList* ids, const char* separator,
                                  uint32_t separatorAfterLast, const char* title) {
    // An empty list prints nothing, not even its title.
    if (!ids->count) return TZC_OK;
    tzcDumper_PrintStrSafe(dumper, "%s\n", title);
    tzcDumper_DumpBuffer(dumper);
    for (uint32_t i = 0; i < ids->count; ++i) {
        // The table is a parameter because the ids may be those of a shader or of one function's
        // local symbols.
        const auto* symbol = static_cast<const NUR_Symbol*>(NUR_GetSymFromId(table, ids->ids[i]));
        // The symbols before an unknown id have been written by then.
        if (!symbol) return TZC_ERR_FAILURE;
        TZC_TRY(NUR_Symbol_Dump(dumper, symbol, NUR_TYPEDUMP_FIELDS));
        // With ", " and 0, three symbols come out as "a, b, c"; with ";" and 1 they come out as
        // "a;b;c;".
        if (i + 1 < ids->count || separatorAfterLast) printText(dumper, separator);
        tzcDumper_DumpBuffer(dumper);
    }
    return TZC_OK;
}

TZC_ERR NUR_Function_Dump(TZC_DUMPER* dumper, const NUR_Function* function) {
    const NUR_Symbol* symbol = symbolAt(function->shader, function->symbolId);
    // The name and the type are in the symbol, so without it nothing is printed.
    if (!symbol) return TZC_ERR_FAILURE;
    if (dumper->verbose) {
        printFlags(dumper, function->flags, kFunctionFlags);
        tzcDumper_PrintStrSafe(dumper, "/* function instruction count [%d] */\n\n",
                               tzcBILST_GetNodeCount(&function->insts));
    }
    printText(dumper, "function ");
    TZC_TRY(NUR_Symbol_DumpDecl(dumper, symbol, /*withQualifiers=*/true, /*withLayout=*/true));
    printText(dumper, "(");
    // The first pair of parentheses holds the return type. It stays empty for a function that does
    // not return.
    if (!(function->flags & NUR_FUNCFLAG_NORETURN)) {
        const NUR_Type* type = typeAt(function->shader, symbol->typeId);
        if (!type) return TZC_ERR_FAILURE;
        TZC_TRY(NUR_Type_Dump(dumper, type, /*doIt=*/true, /*flags=*/0));
    }
    printText(dumper, ")(");
    // The parameters are local symbols, so they are looked up in the function's table. The empty
    // title still prints its line break, which puts them on a new line.
    TZC_TRY(NUR_Shader_DumpSymbolList(dumper, &function->localSymbolTable, &function->parameters,
                                      ", ", 0, ""));
    printText(dumper, ") {");
    tzcDumper_DumpBuffer(dumper);
    TZC_TRY(NUR_Shader_DumpSymbolList(dumper, &function->localSymbolTable,
                                      &function->localVariables, ";", 1, "/* Local variables */"));

    // The block of the last header. A header is due when an instruction lies in another block:
    // blocks A, A, B give two.
    const TZC_BASIC_BLOCK* block = nullptr;
    for (const NUR_Inst* inst : instsOf(function)) {
        // inBlock is tested before `block` is read, since an instruction outside the flow graph
        // belongs to none.
        if (!dumper->omitBlockHeaders && inst->inBlock && inst->block != block) {
            block = inst->block;
            // The change of block is noted even when no header is printed, and a failed header
            // does not stop the code from being printed.
            if (dumper->verbose) (void)tzcCFG_DumpBBHeader(dumper, block);
        }
        TZC_TRY(NUR_Inst_Dump(dumper, inst));
    }
    printText(dumper, "}");
    tzcDumper_DumpBuffer(dumper);
    return TZC_OK;
}

TZC_ERR NUR_Shader_Dump(void*, const char* title, NUR_Shader* shader, uint32_t withTitle) {
    if (!shader) return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT, "there is no shader to print");
    const uint32_t* options = ztGetOptimizerOption();
    // A library is passed over without an error unless the option asks for it.
    if (shader->isLibrary && !options[ztOPTION_DUMP_LIBRARY]) return TZC_OK;
    // This changes the ids in the shader itself, not just in the text, so the shader cannot be
    // const here.
    if (options[ztOPTION_DUMP_RENUMBER]) NUR_Shader_RenumberInstIds(shader);
    // The shader's own dumper is used. Setting its position to 0 drops text left over from earlier
    // use.
    TZC_DUMPER* dumper = shader->dumper;
    *dumper->positionPointer = 0;
    if (withTitle) dumpTitle(dumper, shader, title);

    TZC_ERR err = dumpVariables(dumper, shader);
    // Left out after an error in the variables, whereas the steps below run in any case: the end
    // line closes the dump and the rest of the buffer is written out.
    if (!err) err = dumpUniformsAndFunctions(dumper, shader);
    if (withTitle) tzcDumper_PrintStrSafe(dumper, "%s\n", kEndLine);
    tzcDumper_DumpBuffer(dumper);
    return err;
}
