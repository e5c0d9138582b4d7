// Marks the instructions of a dual-16 shader that must run for one thread after the other, and
// mends what goes wrong where 16 bits meet 32.
//
// The chip widens each half that an instruction reads, computes with 32 bits, and narrows a result
// of 16. It does all that by one type, which the instruction has, and where a value of another type
// changes its width, it gets wrong bits:
//
//     instruction              its type is that of      gets wrong        mended by
//     SELECT, CMOV that        what they compare        what they pick    convertBeforeSelect()
//         compare
//     SELECT by the top bit    what it picks first      the mask, if      readMaskAsSigned()
//                                                       unsigned
//     CMP                      what it compares         its result        selectAfterComparison()
//
// Besides, a temporary may have lost bits that a constant register still has, so that equal numbers
// differ: compareHalves() lets both lose them.
#include "analysis/cfg.h"
#include "hwpass/dual16.h"
#include "hwpass/immediates.h"
#include "hwpass/lost_bits.h"
#include "hwpass/passes.h"
#include "hwpass/walks.h"
#include "nur/code/dual16.h"
#include "nur/dump/trace.h"
#include "nur/emitter.h"
#include "tzc/nur/api.h"

using namespace tzc;

// ---- the mark

// Whether the instruction needs all 32 bits, and so must run for one thread after the other.
static bool needsSingleThread(NUR_Inst* inst) {
    uint32_t needsIt = 0, isUnsupported = 0;
    (void)findSingleThreadNeeds(inst, &needsIt, &isUnsupported, /*traceOptions=*/nullptr,
                                /*dumper=*/nullptr);
    return needsIt;
}

// A jump cannot run once for each thread. It gets to test the 16-bit result of a comparison that
// can.
static TZC_ERR compareBeforeJump(NUR_Inst* jump) {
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

TZC_ERR tzc::fitToDual16(NUR_Inst* inst, bool* outChanged) {
    if (isJump(inst)) inst->threadMode = NUR_THREAD_BOTH_DEFAULT;  // TZC_DUAL16 may have marked it
    narrowImmediates(inst);
    if (!needsSingleThread(inst)) return TZC_OK;
    *outChanged = true;
    if (isConditionalJump(inst)) return compareBeforeJump(inst);
    inst->threadMode = NUR_THREAD_T0T1;
    return TZC_OK;
}

// ---- values of another type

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

// Whether the selection would change the width of a value that it picks by another type than that
// has: by the type of what it compares.
static bool wouldBeMisconverted(const NUR_Inst* select, const NUR_Operand* picked) {
    // One that tests the top bit takes the type of what it picks.
    if (select->condition >= NUR_COND_ANYMSB && select->condition <= NUR_COND_SELMSB) return false;
    const uint32_t differences = typeInfo(select->src[0]).flags ^ typeInfo(picked).flags;
    const bool isWide = uniformIn(picked) || (symbolIn(picked) && isHighp(picked));
    if (isWide == isHighp(select->dest)) return false;
    // The sign counts only for a narrow integer, which is made wider: a wide one is cut off.
    return differences & (isWide ? NUR_BUILTIN_FLOAT : NUR_BUILTIN_FLOAT | NUR_BUILTIN_UNSIGNED);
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

// A selection by the top bit takes its type from src[1], which it picks first. If that is unsigned,
// half a mask has no top bit any more, so src[1] is then read as signed. Halves that are unsigned,
// which the selection would now widen with a sign, are widened before.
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

static bool isAllOnes(const NUR_Operand* source) {
    return source->kind == NUR_OPND_IMMEDIATE && source->immediate == UINT32_MAX;
}

// Lets the instruction select by a mask, which a comparison of the same two sources makes before.
static TZC_ERR selectByMask(NUR_Inst* inst, NUR_Inst** outComparison) {
    Emitter code = Emitter::before(inst);
    code.setPrecision(NUR_PRECISION_MEDIUM);
    const Value mask = code.newRegister(NUR_TYPE_INT_X4);
    code.into(Dest(mask).only(inst->dest->swizzle))
        .op(NUR_OP_CMP, {inst->src[0], inst->src[1], -1}, inst->condition);
    TZC_TRY(code.finish());
    *outComparison = code.last();
    inst->opcode = NUR_OP_SELECT;
    inst->condition = NUR_COND_SELMSB;
    inst->threadMode = NUR_THREAD_BOTH_DEFAULT;
    mask.storeIn(inst->src[0]);
    return TZC_OK;
}

// A result of another type than what is compared would be narrowed wrongly. So the comparison only
// makes a mask, whose top bit survives that, and a selection then picks the value.
TZC_ERR tzc::selectAfterComparison(NUR_Inst* inst, bool* outChanged) {
    if (inst->opcode != NUR_OP_CMP || isFloat(inst->src[0]) == isFloat(inst->dest) ||
        isHighp(inst->dest) || isAllOnes(inst->src[2]) || !needsSingleThread(inst)) {
        return TZC_OK;
    }
    NUR_Inst* comparison;
    TZC_TRY(selectByMask(inst, &comparison));
    TZC_TRY(fitToDual16(comparison, outChanged));
    Value(inst->src[2]).storeIn(inst->src[1]);
    Value(0).storeIn(inst->src[2]);
    return readMaskAsSigned(inst, outChanged);
}

// ---- equal numbers

// SELECT.eq r, t, u, x is r = t == u ? u : x. It reads u both for the comparison and for r, and a
// copy of the number would cut r.
static bool wouldCutResult(const NUR_Inst* inst, uint32_t index) {
    return inst->opcode == NUR_OP_SELECT && index == 1 && isHighp(inst->dest) &&
           uniformIn(inst->src[index])->flags & NUR_UNIFLAG_INITIALIZED;
}

// Copies a constant register that shows bits which the other side has lost, so that it loses them,
// too. Where both sides are constant registers, TZC_READPORTFIX makes the copies, if the chip
// cannot read both.
static TZC_ERR compareHalves(NUR_Inst* inst, const ShortenedCopies& copies, bool* outChanged) {
    if (inst->srcCount < 2) return TZC_OK;
    const uint32_t index = uniformIn(inst->src[1]) != nullptr;
    NUR_Operand* uniform = inst->src[index];
    if (!uniformIn(uniform) || isHighp(uniform) || !meetsHalf(inst, index) ||
        !seesLostBits(inst, index, copies)) {
        return TZC_OK;
    }
    if (!wouldCutResult(inst, index))
        return readFromCopy(inst, uniform, NUR_ENABLE_XYZW, NUR_PRECISION_MEDIUM, outChanged);
    NUR_Inst* comparison;
    TZC_TRY(selectByMask(inst, &comparison));
    TZC_TRY(readFromCopy(comparison, comparison->src[index], NUR_ENABLE_XYZW, NUR_PRECISION_MEDIUM,
                         outChanged));
    return fitToDual16(comparison, outChanged);
}

// ---- the pass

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
    ShortenedCopies copies(worker->mm);
    TZC_TRY(copies.find(shader));
    bool isChanged = false;
    // The copies come first: an instruction that reads one may do without 32 bits, and both
    // selectAfterComparison() and fitToDual16() ask for that.
    for (NUR_Inst* inst : AllInsts(shader)) {
        TZC_TRY(convertBeforeSelect(inst, &isChanged));
        TZC_TRY(compareHalves(inst, copies, &isChanged));
        TZC_TRY(selectAfterComparison(inst, &isChanged));
        TZC_TRY(readMaskAsSigned(inst, &isChanged));
        TZC_TRY(fitToDual16(inst, &isChanged));
    }
    // New instructions may have numbers, which such a chip reads from uniforms.
    if (isChanged && !tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_IMMEDIATES))
        TZC_TRY(replaceImmediates(shader, hwConfigOf(worker)));
    if (NUR_Shader_GetTotalInstCount(shader) != instCount) report(worker, TZC_PASS_SPOILS_DEF_USE);
    if (isChanged) dumpIfVerbose(shader, "Shader after preprocess CG");
    return TZC_OK;
}
