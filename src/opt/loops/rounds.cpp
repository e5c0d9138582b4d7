#include "opt/loops/rounds.h"

#include "nur/constant/fold.h"

namespace tzc {

// ---- how many

namespace {

// The operation that updates the counter. A subtraction is an addition, since its step is stored
// negated.
uint32_t updateOpcode(const TZC_LOOP_IV* iv) {
    return iv->update->opcode == NUR_OP_SUB ? uint32_t{NUR_OP_ADD} : iv->update->opcode;
}

// Only a uint is counted by shifts.
uint32_t nextValue(const TZC_LOOP_IV* iv, uint32_t value) {
    if (iv->typeId == NUR_TYPE_FLOAT)
        return std::bit_cast<uint32_t>(std::bit_cast<float>(value) +
                                       std::bit_cast<float>(iv->step));
    if (updateOpcode(iv) == NUR_OP_ADD) return value + iv->step;
    return updateOpcode(iv) == NUR_OP_MUL ? value * iv->step : value >> (iv->step & 31);
}

}  // namespace

uint32_t countRounds(const TZC_LOOP_INFO* loop, uint32_t most) {
    const TZC_LOOP_UPPER_BOUND& test = loop->upperBound;
    const bool isCounted = test.iv->typeId != NUR_TYPE_FLOAT || updateOpcode(test.iv) == NUR_OP_ADD;
    if (!isCounted || !isLiteral(test.bound) || !isLiteral(loop->lowerBound.start)) return 0;
    uint32_t value = loop->lowerBound.start->immediate;
    for (uint32_t rounds = 1; rounds <= std::min(most, kMostAddedInsts); ++rounds) {
        value = nextValue(test.iv, value);
        const Verdict goesOn =
            evaluateCondition(test.condition, value, scalarTypeOf(test.variable->typeId),
                              test.bound->immediate, scalarTypeOf(test.bound->typeId));
        if (goesOn != Verdict::kTrue) return goesOn == Verdict::kFalse ? rounds : 0;
    }
    return 0;
}

bool stepsOverBound(const TZC_LOOP_INFO* loop) {
    const TZC_LOOP_UPPER_BOUND& test = loop->upperBound;
    if (!loop->lowerBound.iv || test.condition != NUR_COND_NE || !isLiteral(test.bound) ||
        !isLiteral(loop->lowerBound.start) || updateOpcode(test.iv) != NUR_OP_ADD)
        return false;
    const uint32_t start = loop->lowerBound.start->immediate, bound = test.bound->immediate;
    if (test.iv->typeId != NUR_TYPE_FLOAT) {
        const auto step = int64_t{static_cast<int32_t>(test.iv->step)};
        return step && (step > 0 ? bound - start : start - bound) % std::abs(step);
    }
    const auto distanceFrom = [&](uint32_t value) {
        const float distance = std::bit_cast<float>(bound) - std::bit_cast<float>(value);
        return std::bit_cast<float>(test.iv->step) < 0 ? -distance : distance;
    };
    uint32_t value = start;
    for (uint32_t rounds = 0; distanceFrom(value) > 0; ++rounds) {
        if (rounds == kMostAddedInsts) return false;
        value = nextValue(test.iv, value);
    }
    return value != start && distanceFrom(value) < 0;
}

bool approachesFixedBound(const TZC_LOOP_INFO* loop, uint32_t rounds) {
    const TZC_LOOP_UPPER_BOUND& test = loop->upperBound;
    if (test.iv->typeId == NUR_TYPE_FLOAT || updateOpcode(test.iv) != NUR_OP_ADD) return false;
    const bool isSmallNumber = isLiteral(test.bound) && test.bound->immediate <= INT32_MAX;
    const uint32_t typeId = scalarTypeOf(test.variable->typeId);
    if (typeId != scalarTypeOf(test.bound->typeId) && !(isSmallNumber && typeId == NUR_TYPE_UINT))
        return false;
    const int64_t distance = int64_t{rounds} * static_cast<int32_t>(test.iv->step);
    const bool rises = test.condition == NUR_COND_LT || test.condition == NUR_COND_LE;
    const bool falls = test.condition == NUR_COND_GT || test.condition == NUR_COND_GE;
    const bool isApproached = (rises && distance > 0) || (falls && distance < 0);
    if (!isApproached || std::abs(distance) > INT32_MAX) return false;
    // The copies would never run where the loop is known to have no more rounds than they hold, or
    // where so many steps lead from 0 past the bound. A start below 0 is not told apart.
    if (countRounds(loop, rounds) || (rises && isSmallNumber && distance >= test.bound->immediate))
        return false;
    return !loop->opts->hidden.isUnseen(test.bound) &&
           !tzcLOOP_CountDefs(loop, regsRead(test.compare, test.bound));
}

// ---- what copies are worth

bool isIdle(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_NOP ||
           (inst->opcode == NUR_OP_LABEL && !inst->dest->label->referrers);
}

namespace {

bool loadsOrSamples(const NUR_Inst* inst) {
    return isPlainLoad(inst->opcode) || inst->opcode == NUR_OP_LODQ ||
           (inst->opcode >= NUR_OP_TEXLD && inst->opcode <= NUR_OP_TEXLD_FETCH_MS);
}
bool loadsFromImage(const NUR_Inst* inst) {
    return isImageAccess(inst->opcode) && !writesMemory(inst->opcode) && readsMemory(inst->opcode);
}
bool isVisionButReadOrDot(const NUR_Inst* inst) {
    constexpr uint32_t kReadsAndDots[] = {
        NUR_OP_VX_IMG_LOAD, NUR_OP_VX_IMG_LOAD_3D, NUR_OP_VX_DP16X1, NUR_OP_VX_DP8X2,
        NUR_OP_VX_DP4X4,    NUR_OP_VX_DP2X8,       NUR_OP_VX_DP32X1, NUR_OP_VX_DP16X2,
        NUR_OP_VX_DP8X4,    NUR_OP_VX_DP4X8,       NUR_OP_VX_DP2X16};
    return isVision(inst) && !std::ranges::count(kReadsAndDots, uint32_t{inst->opcode});
}

}  // namespace

// Its first and last block count, which every round runs. What lies between is mostly one of
// several ways.
bool gainsByOverlap(const TZC_LOOP_INFO* loop) {
    constexpr uint32_t kMostInstsPerRead = 32;  // with more, the reads hardly overlap
    constexpr uint32_t kMostWritesInPart = 3;   // that keep some of what a register has held
    const TZC_BASIC_BLOCK* head = loop->head;
    uint32_t reads = countInsts(head, loadsOrSamples) + countInsts(head, loadsFromImage);
    uint32_t insts = head->instCount;
    if (loop->end != head) {
        reads += countInsts(loop->end, loadsOrSamples);
        insts += loop->end->instCount;
    }
    const auto writesInPart = [](const NUR_Inst* inst) {
        return NUR_Inst_IsPartialDestWrite(inst) != 0;
    };
    return reads && insts / reads <= kMostInstsPerRead && !countInsts(head, isVisionButReadOrDot) &&
           countInsts(head, writesInPart) <= kMostWritesInPart;
}

// Copies save a few instructions of each round. That is little of a long one, and of an outer loop,
// as the time goes into the inner ones: the shader must not double for it.
bool mayAdd(const TZC_LOOP_INFO* loop, uint32_t length, uint64_t added, uint32_t shaderLength) {
    constexpr uint32_t kLongRound = 96;
    constexpr uint32_t kSmallShader = 32;  // so much may come to any shader
    return (loop->children.empty() && length <= kLongRound) ||
           added <= std::max(shaderLength, kSmallShader);
}

TZC_ERR willUnrollFully(TZC_LOOP_INFO* loop, bool* outWill) {
    const TZC_LOOP_OPTS* opts = loop->opts;
    *outWill = false;
    if (!(opts->options->opts & TZC_LOOP_OPT_UNROLLING) || !isConditionalJump(loop->end->last))
        return TZC_OK;
    TZC_TRY(tzcLOOP_DetectIVs(loop));
    TZC_TRY(tzcLOOP_ComputeBounds(loop));
    const uint32_t rounds = loop->lowerBound.iv ? countRounds(loop, opts->options->fuf) : 0;
    const uint32_t length = tzcLOOP_GetInstCount(loop);
    *outWill = rounds && uint64_t{rounds} * length < kMostAddedInsts &&
               mayAdd(loop, length, uint64_t{rounds - 1} * length,
                      NUR_Shader_GetTotalInstCount(opts->function->shader));
    return TZC_OK;
}

}  // namespace tzc
