// Fits the instructions of a dual-16 shader to a chip that runs two threads at a time. A register
// then has 16 bits for each. An instruction that needs all 32 is marked, and runs for one thread
// after the other.
//
// A comparison or selection has one type, that of what it compares. By this type the chip widens
// each half that the instruction reads, and narrows its result to a half. So a value that it merely
// picks gets wrong bits if it has another type and another width than the result:
//
//     SELECT.gz  r, f, u, 5            r = f > 0 ? u : 5
//
// Here f is a float, r an integer of 16 bits, and u an integer in a constant register, which has
// 32. So the chip narrows u as if it were a float.
//
// TZC_CGPREPROC takes each instruction through four steps. `wide` is a float of 32 bits, and `half`
// one of 16:
//
//     convertBeforeSelect()      SELECT.gz  r, f, u, 5            MOV            t, u
//                                                                 SELECT.gz      r, f, t, 5
//     compareHalves()            CMP.eq     r, half, 0.1, -1      MOV            t, 0.1
//                                                                 CMP.eq         r, half, t, -1
//     selectAfterComparison()    CMP.lt     r, wide, 0.5, 7       CMP.lt         t, wide, 0.5, -1
//                                                                 SELECT.selmsb  r, t, 7, 0
//     fitToDual16()              marks what needs 32 bits
//
// The copies come first, since an instruction that reads one may do without 32 bits.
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

// Whether the chip reads 32 bits of a value that the instruction picks. An immediate has 32
// only where one thread runs after the other.
static bool isReadWhole(NUR_Inst* inst, const NUR_Operand* picked) {
    if (picked->kind == NUR_OPND_IMMEDIATE) return needsSingleThread(inst);
    return uniformIn(picked) || (symbolIn(picked) && isHighp(picked));
}

// Whether the value would change its width by the type of what is compared, and so get wrong bits.
static bool wouldBeMisconverted(NUR_Inst* inst, const NUR_Operand* picked) {
    const uint32_t differences = typeInfo(inst->src[0]).flags ^ typeInfo(picked).flags;
    const bool isWide = isReadWhole(inst, picked);
    if (isWide == isHighp(inst->dest)) return false;
    // The sign counts only for a narrow integer, which is made wider: a wide one is cut off.
    return differences & (isWide ? NUR_BUILTIN_FLOAT : NUR_BUILTIN_FLOAT | NUR_BUILTIN_UNSIGNED);
}

// ---- selections

// SELECT.selmsb r, mask, a, b picks a where the top bit of the mask is set. Its type is that of a.
// If that is unsigned, a mask of 16 bits is widened to 0x0000ffff and has lost its top bit, so a is
// then read as signed. Halves that this would widen with a sign are widened before.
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

// A SELECT picks its sources 1 or 2; a CMOV compares those before its last one, which it may move.
static TZC_ERR convertBeforeSelect(NUR_Inst* inst, bool* outChanged) {
    if (inst->opcode != NUR_OP_SELECT && inst->opcode != NUR_OP_CMOV) return TZC_OK;
    const bool testsTopBit =
        inst->condition >= NUR_COND_ANYMSB && inst->condition <= NUR_COND_SELMSB;
    if (testsTopBit) return readMaskAsSigned(inst, outChanged);
    inst->threadMode = NUR_THREAD_BOTH_DEFAULT;  // fitToDual16() marks it anew, if it still must
    const uint32_t precision = isHighp(inst->dest) ? NUR_PRECISION_HIGH : NUR_PRECISION_MEDIUM;
    const auto picked = sourcesOf(inst).subspan(inst->opcode == NUR_OP_SELECT ? 1 : 2);
    // Immediates come last: once the others are copied, both threads may run at once, and then an
    // immediate has 16 bits.
    for (const bool areImmediates : {false, true}) {
        for (NUR_Operand* source : picked) {
            if ((source->kind == NUR_OPND_IMMEDIATE) == areImmediates &&
                wouldBeMisconverted(inst, source)) {
                TZC_TRY(readFromCopy(inst, source, inst->dest->swizzle, precision, outChanged));
            }
        }
    }
    return TZC_OK;
}

// Lets the instruction only select, by a mask that a comparison makes before:
//
//     CMP.lt     r, a, b, c            CMP.lt  t, a, b, -1      SELECT.selmsb  r, t, c, 0
//     SELECT.lt  r, a, b, c            CMP.lt  t, a, b, -1      SELECT.selmsb  r, t, b, c
//
// The top bit of -1 survives whatever the type by which the mask is narrowed.
static TZC_ERR selectByMask(NUR_Inst* inst, NUR_Inst** outComparison, bool* outChanged) {
    Emitter code = Emitter::before(inst);
    code.setPrecision(NUR_PRECISION_MEDIUM);
    const Value mask = code.newRegister(NUR_TYPE_INT_X4);
    code.into(Dest(mask).only(inst->dest->swizzle))
        .op(NUR_OP_CMP, {inst->src[0], inst->src[1], -1}, inst->condition);
    TZC_TRY(code.finish());
    *outComparison = code.last();
    mask.storeIn(inst->src[0]);
    if (inst->opcode == NUR_OP_CMP) {
        Value(inst->src[2]).storeIn(inst->src[1]);
        Value(0).storeIn(inst->src[2]);
    }
    inst->opcode = NUR_OP_SELECT;
    inst->condition = NUR_COND_SELMSB;
    inst->threadMode = NUR_THREAD_BOTH_DEFAULT;
    return readMaskAsSigned(inst, outChanged);
}

// ---- comparisons

// SELECT.eq r, t, u, x is r = t == u ? u : x, so a copy of u that loses bits cuts r, too. That is
// right where the shader has declared u with medium precision. But a number has no precision, so
// only a comparison of its own may read the copy.
static bool wouldCutNumber(const NUR_Inst* inst, uint32_t index) {
    return inst->opcode == NUR_OP_SELECT && index == 1 && isHighp(inst->dest) &&
           uniformIn(inst->src[index])->flags & NUR_UNIFLAG_INITIALIZED;
}

// A temporary of 16 bits may have lost bits that a constant register still has, so that equal
// numbers differ: see lost_bits.h. The instruction then reads a copy of the register, which loses
// them, too. Where both sides are constant registers, TZC_READPORTFIX makes the copies, if the chip
// cannot read both.
static TZC_ERR compareHalves(NUR_Inst* inst, const ShortenedCopies& copies, bool* outChanged) {
    if (inst->srcCount < 2) return TZC_OK;
    const uint32_t index = uniformIn(inst->src[1]) != nullptr;
    NUR_Operand* uniform = inst->src[index];
    if (!uniformIn(uniform) || isHighp(uniform) || !meetsHalf(inst, index) ||
        !seesLostBits(inst, index, copies)) {
        return TZC_OK;
    }
    if (!wouldCutNumber(inst, index))
        return readFromCopy(inst, uniform, NUR_ENABLE_XYZW, NUR_PRECISION_MEDIUM, outChanged);
    NUR_Inst* comparison;
    TZC_TRY(selectByMask(inst, &comparison, outChanged));
    TZC_TRY(readFromCopy(comparison, comparison->src[index], NUR_ENABLE_XYZW, NUR_PRECISION_MEDIUM,
                         outChanged));
    return fitToDual16(comparison, outChanged);
}

static bool isAllOnes(const NUR_Operand* source) {
    return source->kind == NUR_OPND_IMMEDIATE && source->immediate == UINT32_MAX;
}

// A CMP picks its last source, or 0. All ones are a mask already.
TZC_ERR tzc::selectAfterComparison(NUR_Inst* inst, bool* outChanged) {
    if (inst->opcode != NUR_OP_CMP || isAllOnes(inst->src[2]) ||
        !wouldBeMisconverted(inst, inst->src[2])) {
        return TZC_OK;
    }
    NUR_Inst* comparison;
    TZC_TRY(selectByMask(inst, &comparison, outChanged));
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
    for (NUR_Inst* inst : AllInsts(shader)) {
        TZC_TRY(convertBeforeSelect(inst, &isChanged));
        TZC_TRY(compareHalves(inst, copies, &isChanged));
        TZC_TRY(selectAfterComparison(inst, &isChanged));
        TZC_TRY(fitToDual16(inst, &isChanged));
    }
    // New instructions may have numbers, which such a chip reads from uniforms.
    if (isChanged && !tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_IMMEDIATES))
        TZC_TRY(replaceImmediates(shader, hwConfigOf(worker)));
    if (NUR_Shader_GetTotalInstCount(shader) != instCount) report(worker, TZC_PASS_SPOILS_DEF_USE);
    if (isChanged) dumpIfVerbose(shader, "Shader after preprocess CG");
    return TZC_OK;
}
