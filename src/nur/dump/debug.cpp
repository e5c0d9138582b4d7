// Prints single records on the console, for use from a debugger.
#include "nur/code/pseudo_inst.h"
#include "nur/dump/text.h"

#include "tzc/mcode.h"
#include "tzc/nur/dump.h"
#include "tzc/nur/function.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

// A dumper for one record; what is left in it is written out at the end.
class ConsoleDumper {
  public:
    // The printers look up ids in this shader. It may be null, as it is for a pseudo-instruction.
    explicit ConsoleDumper(NUR_Shader* shader) {
        tzcDumper_Initialize(&dumper_, nullptr, nullptr, buffer_, sizeof buffer_);
        dumper_.shader = shader;
    }
    // The dumper holds the address of the buffer beside it, so a copy would write into the buffer
    // of the first object.
    ConsoleDumper(const ConsoleDumper&) = delete;
    // The functions below need no flush of their own: leaving the scope writes out the rest, on an
    // early return too.
    ~ConsoleDumper() { tzcDumper_DumpBuffer(&dumper_); }

    // Lets the object be passed wherever a TZC_DUMPER* is expected.
    operator TZC_DUMPER*() { return &dumper_; }

  private:
    TZC_DUMPER dumper_;
    char buffer_[4096];
};

// A pseudo-instruction is not asked for its function, so there is no shader for it.
NUR_Shader* shaderOf(const NUR_Inst* inst) {
    return isPseudoInst(inst) ? nullptr : functionOf(inst)->shader;
}

}  // namespace

void dbg_dumpNUR(const NUR_Inst* inst) {
    ConsoleDumper dumper(shaderOf(inst));
    (void)NUR_Inst_Dump(dumper, inst);
    printText(dumper, "\n");
}

void dbg_dumpNType(NUR_Shader* shader, const NUR_Type* type) {
    ConsoleDumper dumper(shader);
    tzcDumper_PrintStrSafe(dumper, "Type id(%d) ", type->typeId);
    (void)NUR_Type_Dump(dumper, type, /*doIt=*/true, NUR_TYPEDUMP_FIELDS);
    printText(dumper, "\n");
}

void dbg_dumpNTypeId(NUR_Shader* shader, uint32_t typeId) {
    // An id without a type prints nothing.
    if (const NUR_Type* type = typeAt(shader, typeId)) dbg_dumpNType(shader, type);
}

// The operand does not lead to its shader, so the instruction that uses it is needed for that.
void dbg_dumpNOperand(const NUR_Inst* inst, const NUR_Operand* operand) {
    ConsoleDumper dumper(shaderOf(inst));
    tzcDumper_PrintStrSafe(dumper, "Operand id(%d): ", operand->id);
    (void)NUR_Operand_Dump(dumper, inst, operand, /*withQualifiers=*/true);
    printText(dumper, "\n");
}

void dbg_dumpNSym(NUR_Shader* shader, const NUR_Symbol* symbol) {
    ConsoleDumper dumper(shader);
    // The id is shown in both notations: 26 appears as 26(0x1a).
    tzcDumper_PrintStrSafe(dumper, "%s %d(0x%x): ", NUR_SymbolKind_GetName(symbol->kind),
                           symbol->id, symbol->id);
    // A symbol may have no type that can be found; its declaration is printed all the same.
    if (const NUR_Type* type = typeAt(shader, symbol->typeId)) {
        (void)NUR_Type_Dump(dumper, type, /*doIt=*/true, NUR_TYPEDUMP_FIELDS);
    }
    printText(dumper, " ");
    (void)NUR_Symbol_DumpDecl(dumper, symbol, /*withQualifiers=*/true, /*withLayout=*/true);
    printText(dumper, "\n");
}

void dbg_dumpNSymId(NUR_Shader* shader, uint32_t symbolId) {
    if (const NUR_Symbol* symbol = symbolAt(shader, symbolId)) dbg_dumpNSym(shader, symbol);
}

// For local symbols, whose ids are looked up through their function and not in the shader.
void dbg_dumpNLSymId(const NUR_Function* function, uint32_t symbolId) {
    const NUR_Symbol* symbol = NUR_Function_GetSymFromId(function, symbolId);
    if (symbol) dbg_dumpNSym(function->shader, symbol);
}

void dbg_dumpNNameId(NUR_Shader* shader, uint32_t nameId) {
    ConsoleDumper dumper(shader);
    // The name goes in as an argument, so a percent sign in it is printed as it stands.
    tzcDumper_PrintStrSafe(dumper, "%s\n", textAt(shader, nameId));
}

// Uses the shader's own dumper and not one for the console. Text still waiting in that dumper is
// dropped, and a library is printed only if the options ask for it.
void dbg_dumpNShader(NUR_Shader* shader) {
    (void)NUR_Shader_Dump(nullptr, "Dump Shader", shader, true);
}

void dbg_dumpNFunc(const NUR_Function* function) {
    ConsoleDumper dumper(function->shader);
    (void)NUR_Function_Dump(dumper, function);
}

// Machine code belongs to no shader here, so a plain dumper does. The codec has to be begun for
// the current hardware before it can print an instruction, and ended afterwards.
void dbg_dumpMCode(const TZC_MC_INST* inst, uint32_t dual16) {
    char buffer[1024];
    TZC_DUMPER dumper;
    tzcDumper_Initialize(&dumper, nullptr, nullptr, buffer, sizeof buffer);
    TZC_MC_CODEC codec;
    tzcMC_BeginCodec(&codec, ztGetHWCaps(), dual16, 0);
    tzcMC_DumpInst(&codec, inst, 0, &dumper);
    tzcMC_EndCodec(&codec);
}
