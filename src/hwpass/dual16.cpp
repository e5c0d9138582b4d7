// Decides whether a fragment shader runs two threads at a time, which pays when few of its
// instructions need 32 bits. In this mode a channel of a register has 16 bits for either thread. A
// value of 32 bits takes a register for each, and an instruction on such values runs for one thread
// after the other. Once the code is final, dual16_marks.cpp marks these.
#include "nur/code/dual16.h"

#include "config/gates.h"
#include "config/patch_ids.h"
#include "hwpass/immediates.h"
#include "hwpass/passes.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "nur/dump/trace.h"
#include "support/dumper.h"
#include "support/map.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

enum Trace : uint32_t {
    kTraceInput = 0x1,
    kTraceOutput = 0x2,
    kTraceReasons = 0x4,
};

// What the driver's option asks for.
enum Mode : uint32_t {
    kNever = 0,
    kForListedApps = 1,
    kWhereItPays = 2,
};

// Longer shaders, and those with more inputs, run one thread at a time.
constexpr uint32_t kMaxInputRegs = 15;
constexpr uint32_t kMaxInstCount = 1023;

struct Cost {
    uint32_t insts = 0;
    uint32_t extraInsts = 0;  // that single-thread execution adds
    uint32_t halfReads = 0;   // single-thread reads of memory that fill half a register each
    uint32_t isUnsupported = 0;
};

template <class... Args>
void explain(const TZC_PASS_WORKER* worker, Args... text) {
    if (!(worker->options->trace & kTraceReasons)) return;
    tzcDumper_PrintStrSafe(worker->dumper, text...);
    tzcDumper_DumpBuffer(worker->dumper);
}

// Whether a register of the variable has high precision.
bool hasHighRegister(NUR_Shader* shader, const NUR_Symbol* variable) {
    for (uint32_t number = variable->firstVirReg; number < variable->endVirReg; ++number) {
        const NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(shader, number);
        if (reg && reg->precision == NUR_PRECISION_HIGH) return true;
    }
    return false;
}

// One element of an array may have got high precision alone, such as by a quotient of integers.
// Whoever reads the array by an index must find all its elements in the same form.
TZC_ERR alignIndexedArrays(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    Set<NUR_Symbol*> indexed(worker->mm);
    const auto collect = [&indexed](const NUR_Inst* inst, const NUR_Operand* operand) {
        NUR_Symbol* variable = variableIn(operand);
        return variable && reachesFurther(inst, operand) ? indexed.set(variable) : TZC_OK;
    };
    for (NUR_Inst* inst : AllInsts(shader)) {
        TZC_TRY(collect(inst, inst->dest));
        for (const NUR_Operand* source : AllSources(inst)) TZC_TRY(collect(inst, source));
    }
    for (const auto& [variable, member] : indexed)
        if (hasHighRegister(shader, variable)) raiseVariable(shader, variable);
    return TZC_OK;
}

// Inputs of high precision take registers for either thread, so they count twice. The registers of
// each count have a few components to spare.
bool inputsFit(const NUR_Shader* shader) {
    constexpr uint32_t kSpareComponents = 6;
    const auto regsFor = [](uint32_t components) {
        return (components + kSpareComponents + NUR_CHANNEL_COUNT - 1) / NUR_CHANNEL_COUNT;
    };
    uint32_t all = 0, high = 0;
    for (uint32_t id : idsOf(shader->attributes)) {
        const NUR_Symbol* input = symbolAt(shader, id);
        if (!isLive(input)) continue;
        const uint32_t count =
            NUR_Symbol_GetRegComponentCount(input) * NUR_Symbol_GetVirRegCount(shader, input);
        all += count;
        if (input->precision == NUR_PRECISION_HIGH) high += count;
    }
    return regsFor(high) + regsFor(all) <= kMaxInputRegs;
}

// A guess at the copies that reading several constant registers will take: one for each further
// register that is read, or two for a value of 32 bits. It is on the safe side, and takes them once
// for each source behind the first.
uint32_t uniformCopiesOf(const NUR_Inst* inst, const TZC_HW_CONFIG* hw) {
    if (tzcHW_HasFeature(hw, TZC_HW_MANY_CONST_READS) &&
        !nurOpcodeWideUniformSource(&opcodeInfo(inst->opcode))) {
        return 0;
    }
    const auto elementOf = [](const NUR_Operand* source) {
        return source->symbol->uniform->index + constantOffsetOf(source);
    };
    const NUR_Operand* first = nullptr;
    uint32_t count = 0;
    for (const NUR_Operand* source : sourcesOf(inst)) {
        if (!uniformIn(source)) continue;
        if (!first) {
            first = source;
        } else if (hasRunTimeIndex(first) || hasRunTimeIndex(source) ||
                   elementOf(first) != elementOf(source)) {
            count += isHighp(source) ? 2 : 1;
        }
    }
    return count * (inst->srcCount - 1);
}

// One such instruction keeps the shader from the mode. Sines do so only in some applications.
bool hasNoDual16Form(uint32_t opcode, uint32_t patchId) {
    if (opcode == NUR_OP_SINPI || opcode == NUR_OP_COSPI)
        return isListed(kNoDual16SinCosApps, patchId);
    return opcode == NUR_OP_CALL || opcode == NUR_OP_ICALL || opcode == NUR_OP_RET ||
           (opcode >= NUR_OP_LOOP && opcode <= NUR_OP_ENDREP);
}

// One that needs 32 bits is written twice. A jump cannot be: it gets a comparison in front, which
// is, and so is the copy of a number for which that has no room.
uint32_t extraInstsOf(const NUR_Shader* shader, const NUR_Inst* inst, const TZC_HW_CONFIG* hw) {
    if (!isConditionalJump(inst)) return 1;
    constexpr uint32_t kComparison = 2, kCopyOfNumber = 2;  // both written twice
    NUR_Const value;
    for (const NUR_Operand* source : sourcesOf(inst)) {
        if (_tzcHWP_ImmNeedsUniform(shader, source, hw, /*mustFit16Bits=*/true, &value))
            return kComparison + kCopyOfNumber;
    }
    return kComparison;
}

// Counts what the function's instructions cost in the mode, and marks those that need all 32 bits.
// Immediates that fit 16 bits get medium precision.
void addCost(TZC_PASS_WORKER* worker, NUR_Function* function, Cost* cost) {
    const TZC_HW_CONFIG* hw = hwConfigOf(worker);
    for (NUR_Inst* inst : instsOf(function)) {
        const uint32_t opcode = inst->opcode;
        if (worker->options->trace & kTraceReasons) (void)NUR_Inst_Dump(worker->dumper, inst);
        cost->extraInsts += uniformCopiesOf(inst, hw);
        const bool hasForm = !hasNoDual16Form(opcode, worker->compileParam->patchId);
        uint32_t isSingle = 0;
        if (hasForm) {
            narrowImmediates(inst);
            (void)findSingleThreadNeeds(inst, &isSingle, &cost->isUnsupported, worker->options,
                                        worker->dumper);
        }
        cost->isUnsupported |= !hasForm;
        if (cost->isUnsupported) explain(worker, "%s", "inst not supported by dual16.\n");
        if (!hasForm) return;

        cost->insts += opcode != NUR_OP_LABEL;
        if (!isSingle) continue;
        // Nobody reads the mark if the shader does not become dual-16 code after all.
        inst->threadMode = NUR_THREAD_T0T1;
        cost->extraInsts += extraInstsOf(function->shader, inst, hw);
        const bool isRead =
            nurOpcodeIsTextureSample(opcode) || isPlainLoad(opcode) || readsImage(opcode);
        cost->halfReads +=
            isRead && !isHighp(inst->dest) && !tzcHW_HasFeature(hw, TZC_HW_FAST_HALF_READS);
    }
}

bool isWorthIt(const TZC_PASS_WORKER* worker, const Cost& cost, uint32_t mode) {
    if (cost.isUnsupported || cost.insts + cost.extraInsts > kMaxInstCount) return false;
    // A higher mode asks for it whatever the ratios. So does dual16Threshold, which holds no
    // threshold, for one shader.
    if (mode > kWhereItPays || shaderOf(worker)->dual16Threshold) return true;
    // The two options say what share of the instructions is too much.
    const auto* options = optionsOf<TZC_DUAL16_OPTIONS>(worker);
    const auto insts = static_cast<float>(cost.insts);
    return static_cast<float>(cost.extraInsts) <= insts * options->percentage &&
           static_cast<float>(cost.halfReads) <= insts * options->halfDep;
}

// The chosen inputs keep their order.
template <class Predicate>
void bringInputsToFront(NUR_Shader* shader, Predicate isChosen) {
    uint32_t* front = shader->attributes.ids;
    for (uint32_t& id : idsOf(shader->attributes)) {
        if (isChosen(symbolAt(shader, id))) std::swap(*front++, id);
    }
}

// The chip delivers first the inputs that take a register for each thread. On some chips those of
// up to two components do not.
void sortInputs(NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    const auto isHigh = [](const NUR_Symbol* input) {
        return input->precision == NUR_PRECISION_HIGH;
    };
    bringInputsToFront(shader, isHigh);
    if (!tzcHW_HasFeature(hw, TZC_HW_DUAL16_NARROW_IO)) return;
    bringInputsToFront(shader, [&](const NUR_Symbol* input) {
        return isHigh(input) && NUR_Symbol_GetRegComponentCount(input) > 2;
    });
}

}  // namespace

void TZC_DUAL16_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_MACHINE;
    property->optionKind = TZC_OPTION_DUAL16;
}

uint32_t TZC_DUAL16_NeedRun(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    shader->dual16Mode = 0;
    // Only in some APIs do the precisions count that a shader declares; in vector graphics they do
    // not. That a shader with HIGHP_OUTPUT_ARRAY never runs so is what its halves in memory rely on
    // (lower/high/patterns.cpp). The last two: an option leaves out some shaders, and a debugger
    // wants full values.
    return tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_DUAL16) && hasPrecisions(shader) &&
           shader->clientKind != NUR_CLIENT_VG && shader->clientApi != NUR_API_VG &&
           !(shader->flags & NUR_SHADERFLAG_HIGHP_OUTPUT_ARRAY) &&
           ztOPT_doDual16ForShaderId(shader->id) && !isDebugging();
}

TZC_ERR TZC_DUAL16_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    const TZC_HW_CONFIG* hw = hwConfigOf(worker);
    const uint32_t mode = ztGetDual16Mode(tzcHW_HasFeature(hw, TZC_HW_FULL_LINKER));
    if (mode == kNever ||
        (mode == kForListedApps && !isListed(kDual16TestedApps, worker->compileParam->patchId))) {
        return TZC_OK;
    }
    TZC_TRY(alignIndexedArrays(worker));
    if (!inputsFit(shader)) {
        explain(worker, "bails dual16 because shader(%d)'s attribute components exceed 60.\n",
                shader->id);
        return TZC_OK;
    }
    if (worker->options->trace & kTraceInput) dumpTitled(shader, "before dual16 shader check.");
    Cost cost;
    for (NUR_Function* function : functionsOf(shader)) addCost(worker, function, &cost);
    if (!isWorthIt(worker, cost, mode)) {
        explain(worker, "%s", "dual16 not supported.\n");
        return TZC_OK;
    }
    sortInputs(shader, hw);
    shader->dual16Mode = 1;
    const auto dump = worker->options->trace & kTraceOutput ? dumpTitled : dumpIfAsked;
    dump(shader, "After dual16 shader transform.");
    return TZC_OK;
}
