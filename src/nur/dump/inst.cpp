// Prints instructions, in columns: number and opcode, destination, sources.
#include <algorithm>

#include "nur/code/opcode_table.h"
#include "nur/code/pseudo_inst.h"
#include "nur/dump/text.h"
#include "support/try.h"
#include "tzc/nur/dump.h"
#include "tzc/nur/function.h"
#include "tzc/nur/symbol.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

// The number and opcode have the columns before 24, the destination starts at 24, and source i
// starts at 48 + i * 24, so source 2 starts at 96.
constexpr uint32_t kDestColumn = 24;
constexpr uint32_t kSourceColumn = 48;
constexpr uint32_t kColumnWidth = 24;

// These are no records: the address itself, from -1 downwards, says which one it is.
void dumpPseudoInst(TZC_DUMPER* dumper, const NUR_Inst* inst) {
    // The index is the negated address less one: -1 gives entry 0 and -3 gives entry 2,
    // HW_SPECIAL_DEF_INST. The order must therefore follow the pseudo addresses, and an address
    // below -5 has no entry. The pointer is never followed.
    constexpr const char* kNames[] = {"ANY_DEF_INST\n", "UNDEF_INST\n", "HW_SPECIAL_DEF_INST\n",
                                      "INPUT_DEF_INST\n", "OUTPUT_USAGE_INST\n"};
    if (dumper->verbose) printText(dumper, kNames[-reinterpret_cast<intptr_t>(inst) - 1]);
}

void dumpSourceLocation(TZC_DUMPER* dumper, const NUR_Inst* inst) {
    const uint32_t* options = ztGetOptimizerOption();
    // Either option alone is enough to show the location.
    if (!options[ztOPTION_DEBUG_LEVEL] && !options[ztOPTION_DUMP_SOURCE_LOCATION]) return;
    tzcDumper_PrintStrSafe(dumper, "\t\t #Loc(%d,%d,%d)", inst->sourceFile, inst->sourceLine,
                           inst->sourceColumn);
}

TZC_ERR dumpDest(TZC_DUMPER* dumper, const NUR_Inst* inst) {
    // Many instructions can do without a destination, so null is no error here, unlike a null
    // source in dumpSource. The false is no last word: NUR_Operand_Dump turns the qualifiers on
    // itself for an operand marked as a destination.
    return inst->dest ? NUR_Operand_Dump(dumper, inst, inst->dest, /*withQualifiers=*/false)
                      : TZC_OK;
}

void startSource(TZC_DUMPER* dumper, uint32_t index) {
    // The comma comes before each source, the first one included, so it stands there even when no
    // destination was printed.
    printText(dumper, ", ");
    padToColumn(dumper, kSourceColumn + index * kColumnWidth);
}

TZC_ERR dumpSource(TZC_DUMPER* dumper, const NUR_Inst* inst, uint32_t index) {
    // Callers ask only for indexes below srcCount, or for one they know to exist, so a null here
    // means a broken instruction and fails the dump.
    return inst->src[index]
               ? NUR_Operand_Dump(dumper, inst, inst->src[index], /*withQualifiers=*/false)
               : TZC_ERR_FAILURE;
}

// The first entry ends its line, and so does every second one behind it.
TZC_ERR dumpPhi(TZC_DUMPER* dumper, const NUR_Inst* phi) {
    TZC_TRY(dumpDest(dumper, phi));
    startSource(dumper, 0);
    printText(dumper, "{");
    // A phi keeps all its incoming values in one operand, src[0], whose array pairs each value
    // with the label it comes from. Without that array the dump fails, with the opening brace
    // already printed.
    const NUR_Operand* source = phi->src[0];
    NUR_PhiOperandArray* array = source && source->kind == NUR_OPND_PHI ? source->phi : nullptr;
    if (!array) return TZC_ERR_FAILURE;
    const NUR_Function* function = functionOf(phi);
    for (uint32_t i = 0; i < array->count; ++i) {
        const auto& [value, label, flags] = array->operands[i];
        // The label carries only a symbol id, which is looked up through the phi's own function.
        // An entry lacking its value, its label or the label's symbol fails the whole phi.
        const NUR_Symbol* name =
            label ? NUR_Function_GetSymFromId(function, label->symbolId) : nullptr;
        if (!value || !name) return TZC_ERR_FAILURE;
        printText(dumper, "[");
        TZC_TRY(NUR_Operand_Dump(dumper, phi, value, /*withQualifiers=*/false));
        tzcDumper_PrintStrSafe(dumper, ", %s]", NUR_Symbol_GetNameString(function->shader, name));
        if (i + 1 < array->count) printText(dumper, ", ");
        // With four entries, i = 0 and i = 2 end a line, which leaves one entry on the first line,
        // two on the second and one on the third.
        if (i % 2 == 0) {
            printText(dumper, "\t");
            tzcDumper_DumpBuffer(dumper);
        }
        padToColumn(dumper, kDestColumn);
    }
    printText(dumper, "}");
    dumpSourceLocation(dumper, phi);
    return TZC_OK;
}

// The second source says what is asked; most questions need nothing further.
TZC_ERR dumpImageQuery(TZC_DUMPER* dumper, const NUR_Inst* query) {
    // isLast tells dumpImageQuery that no source behind the second one is to be printed.
    struct Question {
        const char* name;
        bool isLast;
    };
    // Indexed by the immediate in the second source, so the order is fixed. For 1 the output ends
    // at FORMAT, while 3, SIZE_LOD, goes on to print the third source.
    constexpr Question kQuestions[] = {
        {"UNKNOWN", false}, {"FORMAT", true}, {"ORDER", true},  {"SIZE_LOD", false},
        {"SIZE", true},     {"LOD", false},   {"LEVELS", true}, {"SAMPLES", true},
    };
    TZC_TRY(dumpDest(dumper, query));
    for (uint32_t i = 0; i < query->srcCount; ++i) {
        startSource(dumper, i);
        if (i != 1) {
            TZC_TRY(dumpSource(dumper, query, i));
            continue;
        }
        const uint32_t number = query->src[1] ? query->src[1]->immediate : 0;
        // A number past the table, or a missing second source, reads as entry 0, UNKNOWN. That
        // entry is not last, so the remaining sources are still printed.
        const Question& question = kQuestions[number < std::size(kQuestions) ? number : 0];
        printText(dumper, question.name);
        // Leaves the loop and not the function, so that the source location still follows.
        if (question.isLast) break;
    }
    dumpSourceLocation(dumper, query);
    return TZC_OK;
}

}  // namespace

TZC_ERR NUR_Inst_DumpOpcode(TZC_DUMPER* dumper, const NUR_Inst* inst) {
    constexpr const char* kThreadModes[] = {"", ".t0t1", ".t0", ".t1", ".highpvec2", "", "", ""};
    // Larger opcodes are clamped to NUR_OP_MAXOPCODE, which needs a name of its own in the table.
    printText(dumper, NUR_OpcodeNames[std::min<uint32_t>(inst->opcode, NUR_OP_MAXOPCODE)]);
    // The thread mode is shown only for a shader in dual16 mode.
    if (functionOf(inst)->shader->dual16Mode) printText(dumper, kThreadModes[inst->threadMode]);
    printText(dumper, NUR_ConditionOpNames[inst->condition]);
    if (inst->isPacked) printText(dumper, ".pack");
    padToColumn(dumper, kDestColumn);
    return TZC_OK;
}

TZC_ERR NUR_Inst_DumpOperands(TZC_DUMPER* dumper, const NUR_Inst* inst) {
    TZC_TRY(dumpDest(dumper, inst));
    for (uint32_t i = 0; i < inst->srcCount; ++i) {
        startSource(dumper, i);
        TZC_TRY(dumpSource(dumper, inst, i));
    }
    dumpSourceLocation(dumper, inst);
    return TZC_OK;
}

TZC_ERR NUR_Inst_Dump(TZC_DUMPER* dumper, const NUR_Inst* inst) {
    // Has to come first: a pseudo instruction has no record behind its address, so reading its id
    // or opcode would be an invalid access.
    if (isPseudoInst(inst)) {
        dumpPseudoInst(dumper, inst);
        return TZC_OK;
    }
    tzcDumper_PrintStrSafe(dumper, "%03u: ", inst->id);
    (void)NUR_Inst_DumpOpcode(dumper, inst);
    TZC_ERR err;
    // Phis and image queries need their own printers because their sources are not plain operands
    // to be listed one by one: a phi holds an array, and a query holds a question number.
    switch (inst->opcode) {
        case NUR_OP_PHI:
        case NUR_OP_SPV_PHI:
            err = dumpPhi(dumper, inst);
            break;
        case NUR_OP_IMG_QUERY:
            err = dumpImageQuery(dumper, inst);
            break;
        default:
            err = NUR_Inst_DumpOperands(dumper, inst);
            if (!err && inst->opcode == NUR_OP_LABEL) printText(dumper, ":");
    }
    // After an error the buffer is not handed on here; the caller gets the error with the partial
    // text still pending.
    if (!err) tzcDumper_DumpBuffer(dumper);
    return err;
}
