// What conditional jumps ask for. A truth value may have come a long way: by moves, negations, and
// the mask of which a COMPARE is made a bool.
#include "opt/control_flow/tests.h"

#include "nur/code/conditions.h"
#include "opt/common/chains.h"
#include "opt/common/unread.h"
#include "tzc/nur/shader.h"

namespace tzc {
namespace {

bool isPlainWord(const NUR_Operand* operand) {
    const uint32_t typeId = wordTypeOf(operand->typeId);
    const bool fillsWord =
        typeId == NUR_TYPE_BOOL || (typeId && builtinType(typeId).byteSize == sizeof(uint32_t));
    return fillsWord && !isModifiedOrShifted(operand) && !isIndexed(operand);
}

// Whether a walk back ends here: control may come from elsewhere, or the instruction may change
// registers that it does not name. A jump on the way only leads away.
bool endsWalkBack(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_LABEL || isCall(inst) || isEmit(inst);
}

//     CSELECT.selmsb  x, mask, 1, 0
bool isBoolOfMask(const NUR_Inst* inst) {
    const auto isNumber = [](const NUR_Operand* source, uint32_t number) {
        return source->kind == NUR_OPND_IMMEDIATE && source->immediate == number;
    };
    return inst->opcode == NUR_OP_CSELECT && inst->condition == NUR_COND_SELMSB &&
           isNumber(inst->src[1], 1) && isNumber(inst->src[2], 0) && isPlainWord(inst->src[0]) &&
           hasRegNumber(inst->src[0]) && isIntegerType(inst->dest->typeId) &&
           !isModifiedOrShifted(inst->dest);
}

// The comparison whose outcome the place has at the instruction.
NUR_Inst* comparisonFor(const NUR_Inst* reader, Place& place) {
    uint32_t looked = 0;
    for (NUR_Inst* inst = reader->prev; inst && !endsWalkBack(inst); inst = inst->prev) {
        const NUR_Operand* literal = nullptr;
        if (++looked > kMostLookedAt) return nullptr;
        if (!goBack(inst, place, &literal)) return comparisonBehind(inst, place);
        if (literal) return nullptr;
    }
    return nullptr;
}

// Whether the jump would read the same from the source.
bool isReadableAt(const NUR_Inst* jump, NUR_Inst* comparison, NUR_Operand* source) {
    if (!wordTypeOf(source->typeId) || hasRunTimeIndex(source)) return false;
    if (isLiteral(source) || namesUniform(source)) return true;
    if (!hasRegNumber(source) || !(isPrivate(source) || namesInput(source))) return false;
    const Regs read = regsRead(comparison, source);
    for (NUR_Inst* inst = comparison; inst != jump; inst = inst->next) {
        if (regsWritten(inst).overlaps(read)) return false;
    }
    return true;
}

}  // namespace

bool isTest(const NUR_Inst* jump) {
    if (jump->opcode != NUR_OP_JMPC || !jump->srcCount) return false;
    const NUR_Operand* source = jump->src[0];
    if (!hasRegNumber(source) || !isPlainWord(source) ||
        channelCount(channelsRead(jump, source)) != 1)
        return false;
    return isOneOperandCondition(jump->condition) ||
           (jump->srcCount > 1 && jump->src[1]->kind == NUR_OPND_IMMEDIATE &&
            isPlainWord(jump->src[1]));
}

Place placeTested(const NUR_Inst* jump) {
    return {regOf(jump->src[0]), firstChannel(channelsRead(jump, jump->src[0]))};
}

Verdict outcomeFor(const NUR_Inst* jump, uint32_t value) {
    const uint32_t typeId = wordTypeOf(jump->src[0]->typeId);
    return isOneOperandCondition(jump->condition)
               ? evaluateCondition(jump->condition, value, typeId, 0, typeId)
               : evaluateCondition(jump->condition, value, typeId, jump->src[1]->immediate,
                                   wordTypeOf(jump->src[1]->typeId));
}

bool asksForTruth(const NUR_Inst* inst) {
    const uint32_t condition = inst->condition;
    if (!isIntegerType(inst->src[0]->typeId)) return false;
    if (condition == NUR_COND_NZ || condition == NUR_COND_NOT) return true;
    return (condition == NUR_COND_NE || condition == NUR_COND_EQ) && inst->srcCount > 1 &&
           inst->src[1]->kind == NUR_OPND_IMMEDIATE && !inst->src[1]->immediate &&
           isIntegerType(inst->src[1]->typeId);
}
bool holdsForZero(const NUR_Inst* inst) {
    return inst->condition == NUR_COND_EQ || inst->condition == NUR_COND_NOT;
}

//     MOV     x, y        x is y
//     SET.ne  x, y, 0     whether y is true
//     SET.eq  x, y, 0     whether it is not, as LOGICAL_NOT x, y gives
bool goBack(NUR_Inst* inst, Place& place, const NUR_Operand** outLiteral) {
    if (isCall(inst)) return false;
    if (!place.isWrittenBy(inst)) return true;
    const bool isNot = inst->opcode == NUR_OP_LOGICAL_NOT;
    const bool isTruth = isNot || (inst->opcode == NUR_OP_SET && asksForTruth(inst));
    if ((inst->opcode != NUR_OP_MOV && !isTruth) || NUR_Inst_IsPartialDestWrite(inst)) return false;
    const NUR_Operand* source = inst->src[0];
    if (!isPlainWord(inst->dest) || !isPlainWord(source) ||
        (isTruth && !(isIntegerType(inst->dest->typeId) && isIntegerType(source->typeId))))
        return false;
    if (isLiteral(source)) {
        *outLiteral = source;
    } else if (!hasRegNumber(source)) {
        return false;
    } else {
        place.reg = regOf(source);
        place.channel = nurSwizzleChannel(source->swizzle, place.channel);
    }
    place.isNegated ^= isNot || (isTruth && holdsForZero(inst));
    place.isTruth |= isTruth;
    return true;
}

NUR_Inst* comparisonBehind(NUR_Inst* writer, Place& place) {
    const bool isMask = isBoolOfMask(writer);
    if (isMask) {
        place.reg = regOf(writer->src[0]);
        place.channel = nurSwizzleChannel(writer->src[0]->swizzle, place.channel);
        uint32_t looked = 0;
        do {
            writer = writer->prev;
            if (!writer || endsWalkBack(writer) || ++looked > kMostLookedAt) return nullptr;
        } while (!place.isWrittenBy(writer));
    }
    const uint32_t opcode = isMask ? NUR_OP_COMPARE : NUR_OP_SET;
    return writer->opcode == opcode && writer->srcCount == 2 &&
                   NUR_ConditionOp_IsTwoOperandCompare(writer->condition) &&
                   isIntegerType(writer->dest->typeId) && !isModifiedOrShifted(writer->dest)
               ? writer
               : nullptr;
}

Verdict outcomeLike(const NUR_Inst* jump, bool isTaken, NUR_Inst* comparison, uint32_t channel) {
    if (jump->srcCount != 2) return Verdict::kUnknown;
    for (const uint32_t i : {0, 1}) {
        const Value compared = scalarOf(comparison->src[i], channel);
        if (!NUR_Operand_Identical(jump->src[i], &compared.operand(), functionOf(jump)->shader) ||
            !isReadableAt(jump, comparison, comparison->src[i]))
            return Verdict::kUnknown;
    }
    if (jump->condition == comparison->condition) return isTaken ? Verdict::kTrue : Verdict::kFalse;
    return isConditionReversible(comparison) &&
                   jump->condition == NUR_ConditionOp_Reverse(comparison->condition)
               ? (isTaken ? Verdict::kFalse : Verdict::kTrue)
               : Verdict::kUnknown;
}

bool looksAtNeighbours(uint32_t opcode) {
    return opcode == NUR_OP_DSX || opcode == NUR_OP_DSY || opcode == NUR_OP_FWIDTH ||
           (opcode >= NUR_OP_TEXLD && opcode <= NUR_OP_LODQ_G);
}

bool isMeeting(const NUR_Shader* shader, const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_BARRIER ||
           (shader->kind == NUR_SHADER_FRAGMENT && looksAtNeighbours(inst->opcode));
}

// ---- decisions

namespace {

// Its two sources have room for those of a comparison.
bool isTruthTest(const NUR_Inst* jump) {
    return isTest(jump) && asksForTruth(jump) && jump->srcCount == 2;
}

}  // namespace

//     SET.lt   t, a, b
//     JMPC.eq  far, t, 0            JMPC.ge  far, a, b
TZC_ERR Decider::compare(NUR_Inst* jump) const {
    Place place = placeTested(jump);
    NUR_Inst* comparison = comparisonFor(jump, place);
    if (!comparison || !isReadableAt(jump, comparison, comparison->src[0]) ||
        !isReadableAt(jump, comparison, comparison->src[1]))
        return TZC_OK;
    const bool isReversed = holdsForZero(jump) != place.isNegated;
    if (isReversed && !isConditionReversible(comparison)) return TZC_OK;
    jump->condition =
        isReversed ? NUR_ConditionOp_Reverse(comparison->condition) : comparison->condition;
    for (const uint32_t i : {0, 1}) {
        forgetUsage(chains_, jump, jump->src[i]);
        scalarOf(comparison->src[i], place.channel).storeIn(jump->src[i]);
        if (hasRegNumber(jump->src[i]))
            TZC_TRY(copyUsage(chains_, jump, jump->src[i], comparison, comparison->src[i]));
    }
    return TZC_OK;
}

// An instruction that replaces the value that it reads, as in t = t & b, is no further reader.
TZC_ERR Decider::countReads() {
    TZC_TRY(reads_.resize(NUR_Shader_GetVirRegCount(shader_)));
    for (NUR_Inst* inst : AllInsts(shader_)) {
        const uint32_t written = regOf(inst->dest);
        forEachSource(inst, [&](NUR_Operand* source) {
            const Regs read = regsRead(inst, source);
            for (uint32_t reg = read.first; reg < reads_.size() && reg - read.first < read.count;
                 ++reg)
                reads_[reg] += reg != written;
        });
    }
    return TZC_OK;
}

// The conjunction or disjunction of bools that only this jump asks for. Until countReads() has run,
// others may ask for it too.
NUR_Inst* Decider::junctionFor(NUR_Inst* jump, Place& place) const {
    uint32_t looked = 0;
    for (NUR_Inst* inst = jump->prev; inst && !endsWalkBack(inst); inst = inst->prev) {
        if (++looked > kMostLookedAt) return nullptr;
        if (!place.isWrittenBy(inst)) continue;
        const NUR_Operand* literal = nullptr;
        if (!reads_.empty() && !isReadOnce(place.reg)) return nullptr;
        if (goBack(inst, place, &literal) && !literal) continue;
        const bool isJunction =
            inst->opcode == NUR_OP_AND_BITWISE || inst->opcode == NUR_OP_OR_BITWISE;
        return isJunction && !NUR_Inst_IsPartialDestWrite(inst) ? inst : nullptr;
    }
    return nullptr;
}

// Whether the jumps spare at least one comparison.
bool Decider::isWorthSplitting(NUR_Inst* jump, NUR_Inst* junction, uint32_t channel) const {
    bool isWorthIt = false;
    for (NUR_Operand* source : sourcesOf(junction)) {
        if (wordTypeOf(source->typeId) != NUR_TYPE_BOOL || !isPlainWord(source) ||
            !hasRegNumber(source) || !isReadableAt(jump, junction, source))
            return false;
        Place place = {regOf(source), nurSwizzleChannel(source->swizzle, channel)};
        NUR_Inst* comparison = isReadOnce(place.reg) ? comparisonFor(junction, place) : nullptr;
        isWorthIt =
            isWorthIt || (comparison && isReadableAt(jump, comparison, comparison->src[0]) &&
                          isReadableAt(jump, comparison, comparison->src[1]));
    }
    return isWorthIt;
}

// Makes the jump go when the source of the junction is true, or when it is false.
TZC_ERR Decider::readTruth(NUR_Inst* jump, const NUR_Inst* junction, uint32_t index,
                           uint32_t channel, bool isTrue) const {
    jump->condition = isTrue ? NUR_COND_NE : NUR_COND_EQ;
    forgetUsage(chains_, jump, jump->src[0]);
    scalarOf(junction->src[index], channel).storeIn(jump->src[0]);
    Value::immediate(NUR_TYPE_BOOL, 0).storeIn(jump->src[1]);
    return copyUsage(chains_, jump, jump->src[0], junction, junction->src[index]);
}

//     AND_BITWISE  t, a, b          JMPC.eq  far, a, 0
//     JMPC.eq      far, t, 0        JMPC.eq  far, b, 0
//
//     AND_BITWISE  t, a, b          JMPC.eq  near, a, 0
//     JMPC.ne      far, t, 0        JMPC.ne  far, b, 0
//                                   LABEL    near
TZC_ERR Decider::split(NUR_Inst* jump, uint32_t* outSplit, uint32_t depth) {
    constexpr uint32_t kMostDepth = 8;
    if (!isTruthTest(jump)) return TZC_OK;
    Place place = placeTested(jump);
    NUR_Inst* junction = depth < kMostDepth ? junctionFor(jump, place) : nullptr;
    if (!junction || !isWorthSplitting(jump, junction, place.channel)) return compare(jump);

    const bool goesIfTrue = holdsForZero(jump) == place.isNegated;
    // The first source alone decides that the jump goes, or else that it does not. So the new jump
    // in front goes for the value that decides, to the target or right behind the other jump.
    const bool isDirect = (junction->opcode == NUR_OP_OR_BITWISE) == goesIfTrue;
    NUR_Label* target = jumpTarget(jump);
    if (!isDirect) {
        Emitter behind = Emitter::after(jump);
        behind.place(target = behind.newLabel());
        TZC_TRY(behind.finish());
    }
    Emitter code = Emitter::before(jump);
    code.jumpIf(NUR_COND_NE, Value(jump->src[0]), Value::immediate(NUR_TYPE_BOOL, 0), target);
    NUR_Inst* first = code.last();
    TZC_TRY(code.finish());
    *outSplit = 1;
    TZC_TRY(readTruth(first, junction, 0, place.channel, isDirect ? goesIfTrue : !goesIfTrue));
    TZC_TRY(readTruth(jump, junction, 1, place.channel, goesIfTrue));
    // The last one first: a label behind `first` would hide from it what stands above.
    TZC_TRY(split(jump, outSplit, depth + 1));
    return split(first, outSplit, depth + 1);
}

TZC_ERR Decider::run(uint32_t* outSplit) {
    bool hasJunctions = false;
    for (NUR_Inst* inst : AllInsts(shader_)) {
        if (!isTruthTest(inst)) continue;
        TZC_TRY(compare(inst));
        if (!isTruthTest(inst)) continue;  // it makes the comparison itself now
        Place place = placeTested(inst);
        hasJunctions = hasJunctions || junctionFor(inst, place);
    }
    // A jump more would part threads, and some have to come together.
    if (!hasJunctions ||
        anyInst(shader_, [this](const NUR_Inst* inst) { return isMeeting(shader_, inst); }))
        return TZC_OK;
    // What nobody reads would count as a reader.
    HiddenRegs hidden(worker_->mm);
    TZC_TRY(hidden.find(shader_));
    TZC_TRY(removeUnread(worker_, hidden, chains_, [](const NUR_Function*) { return true; }));
    TZC_TRY(countReads());
    for (NUR_Inst* inst : AllInsts(shader_)) TZC_TRY(split(inst, outSplit));
    return TZC_OK;
}

}  // namespace tzc
