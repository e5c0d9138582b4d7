// Decides whether a fragment shader runs two threads at a time, which pays when few of its
// instructions need 32 bits; and marks those that do, once the code is final. In this mode a
// channel of a register has 16 bits for either thread. A value of 32 bits takes a register for
// each, and an instruction on such values runs for one thread after the other.
#include "hwpass/dual16.h"

#include <bit>
#include <cmath>

#include "analysis/cfg.h"
#include "config/gates.h"
#include "config/patch_ids.h"
#include "hwpass/immediates.h"
#include "hwpass/passes.h"
#include "hwpass/walks.h"
#include "nur/code/dual16.h"
#include "nur/dump/trace.h"
#include "nur/emitter.h"
#include "support/dumper.h"
#include "support/map.h"
#include "support/numeric.h"
#include "tzc/nur/api.h"

using namespace tzc;

// Whether the instruction needs all 32 bits, and so must run for one thread after the other.
bool tzc::needsSingleThread(NUR_Inst* inst) {
    uint32_t needsIt = 0, isUnsupported = 0;
    (void)findSingleThreadNeeds(inst, &needsIt, &isUnsupported, nullptr, nullptr);
    return needsIt;
}

static bool isEquation(const NUR_Inst* inst) {  // or its opposite
    return inst->condition == NUR_COND_EQ || inst->condition == NUR_COND_NE;
}

// Whether the instruction finds out which of two floats is the greater, or whether they are equal.
// A selection of the greater or lesser of two values does not count: when the two are nearly equal,
// either will do.
bool tzc::comparesFloats(const NUR_Inst* inst) {
    const bool compares =
        inst->opcode == NUR_OP_STEP || (NUR_ConditionOp_IsTwoOperandCompare(inst->condition) &&
                                        (inst->opcode != NUR_OP_SELECT || isEquation(inst)));
    return compares && inst->srcCount > 1 && isFloat(inst->src[0]);
}

// Whether it compares floats, or gives 0 for equal ones. Both must then have lost the same bits.
bool tzc::findsEqualFloats(const NUR_Inst* inst) {
    const bool isSum = inst->opcode == NUR_OP_ADD || inst->opcode == NUR_OP_SUB;
    return comparesFloats(inst) || (isSum && isFloat(inst->src[0]));
}

// The half nearest to the float. A number outside the range of halves stays as it is, so that it
// remains on its side of 0.
static uint32_t nearestHalf(uint32_t floatBits) {
    constexpr float kLeast = 0x1p-14f, kGreatest = 65504;
    const float size = std::fabs(std::bit_cast<float>(floatBits));
    return size >= kLeast && size <= kGreatest ? tzcFloat16ToFloat32(tzcFloat32ToFloat16(floatBits))
                                               : floatBits;
}

// What a source must hold in place of a known word, so that it equals a temporary that has only 16
// bits of the same number.
uint32_t tzc::wordInDual16(const NUR_Inst* inst, uint32_t index, uint32_t componentTypeId,
                           uint32_t word) {
    if (!functionOf(inst)->shader->dual16Mode || index > 1 || inst->srcCount < 2) return word;
    const NUR_Operand* other = inst->src[1 - index];
    if (!symbolIn(other) || uniformIn(other) || isHighp(other)) return word;
    if (componentTypeId == NUR_TYPE_FLOAT) return findsEqualFloats(inst) ? nearestHalf(word) : word;
    if (!NUR_ConditionOp_IsTwoOperandCompare(inst->condition) || inst->opcode == NUR_OP_SELECT)
        return word;
    // The temporary's 16 bits are widened by its type, so -1u comes back as 0xffff.
    if (componentTypeId == NUR_TYPE_UINT) return word >= 0xffff8000 ? word & 0xffff : word;
    // An equation may read unsigned numbers as signed ones. From 0x8000 on they come back negative.
    const bool comesBackNegative =
        componentTypeId == NUR_TYPE_INT && isEquation(inst) && word >= 0x8000 && word <= 0xffff;
    return comesBackNegative ? word | 0xffff0000 : word;
}

// A jump cannot run once for each thread. It gets to test the 16-bit result of a comparison that
// can.
TZC_ERR tzc::compareBeforeJump(NUR_Inst* jump) {
    const bool isFloat = typeInfo(jump->src[0]).flags & NUR_BUILTIN_FLOAT;
    const NUR_Operand* second = sourceAt(jump, 1);
    Emitter code = Emitter::before(jump);
    code.setPrecision(NUR_PRECISION_MEDIUM);
    // In all four channels, since a jump asks for all.
    const Value holds =
        code.op(NUR_OP_CMP, vectorType(typeInfo(jump->src[0]).componentTypeId, NUR_CHANNEL_COUNT),
                {jump->src[0], second ? Value(second) : Value(), isFloat ? Value(1.0f) : Value(-1)},
                jump->condition);
    TZC_TRY(code.finish());
    code.last()->threadMode = NUR_THREAD_T0T1;
    holds.storeIn(jump->src[0]);
    NUR_Inst_SetSrcNum(jump, 1);
    jump->condition = NUR_COND_NZ;
    return TZC_OK;
}

// Marks an instruction that needs all 32 bits.
TZC_ERR tzc::fitToDual16(NUR_Inst* inst, bool* outChanged) {
    if (isJump(inst)) inst->threadMode = NUR_THREAD_BOTH_DEFAULT;  // addCost() may have marked it
    narrowImmediates(inst);
    if (!needsSingleThread(inst)) return TZC_OK;
    *outChanged = true;
    if (isConditionalJump(inst)) return compareBeforeJump(inst);
    inst->threadMode = NUR_THREAD_T0T1;
    return TZC_OK;
}

// ---- the decision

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

// ---- the marks
//
// Two things go wrong where 16 bits meet 32. A selection or comparison has one type, and changes
// the width of all its values as if they had that type: convertBeforeSelect(), readMaskAsSigned()
// and selectAfterComparison() see to those that have another. And a temporary may have lost bits
// that a constant register still has, so that the two differ: compareHalves() lets both lose them.

static bool isAllOnes(const NUR_Operand* source) {
    return source->kind == NUR_OPND_IMMEDIATE && source->immediate == UINT32_MAX;
}

// Whether the selection would change the width of a value that it picks as if that had another
// type: it takes the type of what it compares.
static bool wouldBeMisconverted(const NUR_Inst* select, const NUR_Operand* picked) {
    // One that tests the top bit takes the type of what it picks.
    if (select->condition >= NUR_COND_ANYMSB && select->condition <= NUR_COND_SELMSB) return false;
    const uint32_t differences = typeInfo(select->src[0]).flags ^ typeInfo(picked).flags;
    const bool isWide = uniformIn(picked) || (symbolIn(picked) && isHighp(picked));
    if (isWide == isHighp(select->dest)) return false;
    // The sign counts only for a narrow integer, which is made wider: a wide one is cut off.
    return differences & (isWide ? NUR_BUILTIN_FLOAT : NUR_BUILTIN_FLOAT | NUR_BUILTIN_UNSIGNED);
}

// Lets the source read a copy with this precision, which is made right before.
static TZC_ERR readFromCopy(NUR_Inst* inst, NUR_Operand* source, uint32_t enable,
                            uint32_t precision, bool* outChanged) {
    Emitter code = Emitter::before(inst);
    code.setPrecision(precision);
    const Value copy =
        code.newRegister(vectorType(typeInfo(source).componentTypeId, NUR_CHANNEL_COUNT));
    code.into(Dest(copy).only(enable)).mov(source);
    TZC_TRY(code.finish());
    TZC_TRY(fitToDual16(code.last(), outChanged));
    copy.storeIn(source);
    return TZC_OK;
}

// A SELECT picks its sources 1 or 2; a CMOV compares those before its last one, which it may move.
static TZC_ERR convertBeforeSelect(NUR_Inst* inst, bool* outChanged) {
    if (inst->opcode != NUR_OP_SELECT && inst->opcode != NUR_OP_CMOV) return TZC_OK;
    const uint32_t precision = isHighp(inst->dest) ? NUR_PRECISION_HIGH : NUR_PRECISION_MEDIUM;
    for (NUR_Operand* picked : sourcesOf(inst).subspan(inst->opcode == NUR_OP_SELECT ? 1 : 2)) {
        if (wouldBeMisconverted(inst, picked))
            TZC_TRY(readFromCopy(inst, picked, inst->dest->swizzle, precision, outChanged));
    }
    return TZC_OK;
}

// Whether the half of every number that the instruction reads is the number itself.
bool tzc::holdsHalves(const NUR_Inst* inst, const NUR_Operand* uniform) {
    for (const uint32_t channel : Channels(channelsRead(inst, uniform))) {
        const auto word = knownWord(functionOf(inst)->shader, uniform, channel);
        if (!word || !tzcFloat32FitsFloat16(*word)) return false;
    }
    return true;
}

using Symbols = Set<const NUR_Symbol*>;

// Adds the temporary to which the instruction copies a constant register, or what was one.
static TZC_ERR noteCopy(const NUR_Inst* inst, Symbols* copies) {
    const bool picks = inst->opcode == NUR_OP_SELECT || inst->opcode == NUR_OP_CMOV;
    if ((!picks && inst->opcode != NUR_OP_MOV && inst->opcode != NUR_OP_LDARR) ||
        !symbolIn(inst->dest) || !isFloat(inst->dest) || isHighp(inst->dest)) {
        return TZC_OK;
    }
    for (const NUR_Operand* source : sourcesOf(inst)) {
        if (copies->contains(symbolIn(source)) || (uniformIn(source) && !holdsHalves(inst, source)))
            return copies->set(inst->dest->symbol);
    }
    return TZC_OK;
}

// In a loop a copy may be read before the instruction that makes it, so this goes on until no copy
// of a copy is new.
static TZC_ERR findCopies(const NUR_Shader* shader, Symbols* copies) {
    for (uint32_t known = UINT32_MAX; known != copies->size();) {
        known = copies->size();
        for (const NUR_Inst* inst : AllInsts(shader)) TZC_TRY(noteCopy(inst, copies));
    }
    return TZC_OK;
}

// Whether the comparison, or sum, would see bits in a constant register that the other side has
// lost. For floats:
//
//     the register has           in an order    in an equation    in a sum
//     a number as in a half      no             no                no
//     any other of that size     yes            yes               yes
//     a smaller or greater one   no             yes               no
//     what is not known          yes            yes               if the other side is in `copies`
//
// A smaller number would become 0, and an order may have to tell the other side from 0 by it. Most
// numbers in sums have lost their bits before: see needsUniform() in immediates.cpp.
static bool seesLostBits(const NUR_Inst* inst, uint32_t index, const Symbols& copies) {
    const NUR_Operand *uniform = inst->src[index], *other = inst->src[1 - index];
    const bool wouldShow =
        comparesFloats(inst) || (findsEqualFloats(inst) && copies.contains(symbolIn(other)));
    for (const uint32_t channel : Channels(channelsRead(inst, uniform))) {
        const auto word = knownWord(functionOf(inst)->shader, uniform, channel);
        if (!word) return wouldShow;
        if (wordInDual16(inst, index, typeInfo(uniform).componentTypeId, *word) != *word)
            return true;
    }
    return wouldShow && isEquation(inst) && !holdsHalves(inst, uniform);
}

// Copies a constant register that seesLostBits(), so that it loses the same bits. Where both sides
// are constant registers, TZC_READPORTFIX makes the copies, if the chip cannot read both.
static TZC_ERR compareHalves(NUR_Inst* inst, const Symbols& copies, bool* outChanged) {
    if (inst->srcCount < 2 ||
        !(findsEqualFloats(inst) || NUR_ConditionOp_IsTwoOperandCompare(inst->condition))) {
        return TZC_OK;
    }
    const uint32_t index = uniformIn(inst->src[1]) != nullptr;
    NUR_Operand *uniform = inst->src[index], *other = inst->src[1 - index];
    if (!uniformIn(uniform) || uniformIn(other) || isHighp(uniform) || isHighp(other) ||
        !seesLostBits(inst, index, copies)) {
        return TZC_OK;
    }
    return readFromCopy(inst, uniform, NUR_ENABLE_XYZW, NUR_PRECISION_MEDIUM, outChanged);
}

// Reads the mask of a selection as signed. Such a selection has the type of what it picks first,
// and half a mask that is read as an unsigned number has no top bit. Unsigned numbers that the
// selection would now widen with a sign are widened before.
static TZC_ERR readMaskAsSigned(NUR_Inst* inst, bool* outChanged) {
    if (inst->opcode != NUR_OP_SELECT || inst->condition != NUR_COND_SELMSB ||
        isHighp(inst->src[0]) || !(typeInfo(inst->src[1]).flags & NUR_BUILTIN_UNSIGNED)) {
        return TZC_OK;
    }
    for (NUR_Operand* picked : sourcesOf(inst).subspan(1)) {
        if (isHighp(inst->dest) && symbolIn(picked) && !uniformIn(picked) && !isHighp(picked))
            TZC_TRY(
                readFromCopy(inst, picked, inst->dest->swizzle, NUR_PRECISION_HIGH, outChanged));
    }
    inst->src[1]->typeId = vectorType(NUR_TYPE_INT, NUR_CHANNEL_COUNT);
    return TZC_OK;
}

// A comparison with a result of another type would change its width wrongly, as a selection would.
// So it only makes a mask, whose top bit survives that, and a selection then picks the value.
TZC_ERR tzc::selectAfterComparison(NUR_Inst* inst, bool* outChanged) {
    if (inst->opcode != NUR_OP_CMP || isFloat(inst->src[0]) == isFloat(inst->dest) ||
        isHighp(inst->dest) || isAllOnes(inst->src[2]) || !needsSingleThread(inst)) {
        return TZC_OK;
    }
    Emitter code = Emitter::before(inst);
    code.setPrecision(NUR_PRECISION_MEDIUM);
    const Value mask = code.newRegister(NUR_TYPE_INT_X4);
    code.into(Dest(mask).only(inst->dest->swizzle))
        .op(NUR_OP_CMP, {inst->src[0], inst->src[1], -1}, inst->condition);
    TZC_TRY(code.finish());
    TZC_TRY(fitToDual16(code.last(), outChanged));
    inst->opcode = NUR_OP_SELECT;
    inst->condition = NUR_COND_SELMSB;
    inst->threadMode = NUR_THREAD_BOTH_DEFAULT;
    mask.storeIn(inst->src[0]);
    Value(inst->src[2]).storeIn(inst->src[1]);
    Value(0).storeIn(inst->src[2]);
    return readMaskAsSigned(inst, outChanged);
}

// Moves the immediates to constant registers where the chip has none. An instruction that reads an
// integer there may have to run for one thread at a time.
static TZC_ERR replaceImmediates(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    for (NUR_Inst* inst : AllInsts(shader)) {
        bool isChanged = false;
        TZC_TRY(moveValuesToUniforms(inst, hw, &isChanged));
        if (isChanged) TZC_TRY(fitToDual16(inst, &isChanged));
    }
    return TZC_OK;
}

void TZC_CGPREPROC_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_CODEGEN;
}

uint32_t TZC_CGPREPROC_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_CGPREPROC_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    if (!shader->dual16Mode) return TZC_OK;
    const uint32_t instCount = NUR_Shader_GetTotalInstCount(shader);
    Symbols copies(worker->mm);
    TZC_TRY(findCopies(shader, &copies));
    bool isChanged = false;
    for (NUR_Inst* inst : AllInsts(shader)) {
        TZC_TRY(convertBeforeSelect(inst, &isChanged));
        TZC_TRY(compareHalves(inst, copies, &isChanged));
        TZC_TRY(selectAfterComparison(inst, &isChanged));
        TZC_TRY(readMaskAsSigned(inst, &isChanged));
        // Marks what must run for one thread at a time. A jump gets a comparison in front instead.
        TZC_TRY(fitToDual16(inst, &isChanged));
    }
    // New instructions may have numbers, which such a chip reads from uniforms.
    if (isChanged && !tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_IMMEDIATES))
        TZC_TRY(replaceImmediates(shader, hwConfigOf(worker)));
    if (NUR_Shader_GetTotalInstCount(shader) != instCount) report(worker, TZC_PASS_SPOILS_DEF_USE);
    if (isChanged) dumpIfVerbose(shader, "Shader after preprocess CG");
    return TZC_OK;
}
