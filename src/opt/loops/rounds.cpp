#include "opt/loops/rounds.h"

#include "nur/code/opcode_table.h"
#include "opt/common/chains.h"
#include "opt/simplify/rules.h"
#include "tzc/nur/constant.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"

namespace tzc {
namespace {

bool isWord(uint32_t typeId) {
    const uint32_t scalar = scalarTypeOf(typeId);
    return scalar == NUR_TYPE_FLOAT || scalar == NUR_TYPE_INT || scalar == NUR_TYPE_UINT ||
           scalar == NUR_TYPE_BOOL;
}

// A lane that the instruction does not use may name a channel too many, never one too few.
uint32_t channelsNamed(const NUR_Operand* source) {
    uint32_t channels = 0;
    for (uint32_t lane = 0; lane < NUR_CHANNEL_COUNT; ++lane)
        channels |= 1u << nurSwizzleChannel(source->swizzle, lane);
    return channels;
}

// Whether constant propagation can put an immediate in the place of the register.
bool takesNumber(const NUR_Inst* inst, const NUR_Operand* source) {
    if (source->kind != NUR_OPND_SYMBOL || isModifiedOrShifted(source) || isIndexed(source) ||
        !isWord(source->typeId) || !std::ranges::count(sourcesOf(inst), source))
        return false;
    if (writesPacked(inst) || isVision(inst) || mayTouchArray(inst) || isCall(inst) ||
        (isPlainStore(inst->opcode) && source == inst->src[0]) ||
        isWidthTakenFromType(inst, source))
        return false;
    return channelCount(channelsNamed(source)) == 1 ||
           channelCount(channelsRead(inst, source)) == 1;
}

bool writesNumber(const NUR_Inst* inst) {
    return isWord(inst->dest->typeId) && !isModifiedOrShifted(inst->dest) &&
           !isIndexed(inst->dest) && !inst->isPacked && !NUR_Inst_IsPartialDestWrite(inst);
}

bool isUnusedLabel(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_LABEL && !inst->dest->label->referrers;
}

bool hasEffect(const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    return !opcodeInfo(opcode).definesValue || writesMemory(opcode) || isVision(inst) ||
           mayTouchArray(inst) || isEmit(inst) || opcode == NUR_OP_INTRINSIC ||
           opcode == NUR_OP_RESTART || inst->isKept;
}

}  // namespace

Rounds::Rounds(const TZC_LOOP_OPTS* opts)
    : opts_(opts),
      cpf_(opts->function->shader, hwConfigOf(opts->worker), opts->hidden, opts->mm, Trace()),
      regs_(opts->mm),
      carried_(opts->mm),
      straight_(opts->mm),
      shared_(opts->mm) {}

Rounds::Reg* Rounds::recordOf(const NUR_Operand* operand) const {
    const uint32_t reg = regOf(operand);
    return reg < regs_.size() ? &regs_[reg] : nullptr;
}

// ---- the look at the code

TZC_ERR Rounds::open() {
    const uint32_t regCount = NUR_Shader_GetVirRegCount(cpf_.shader);
    regs_.clear();
    carried_.clear();
    straight_.clear();
    shared_.clear();
    loopCount_ = 0;
    TZC_TRY(regs_.resize(regCount, {.isNumber = true, .isPlain = true}));
    TZC_TRY(cpf_.constants.open(regCount));
    uint32_t place = 0;
    for (const NUR_Function* function : functionsOf(cpf_.shader)) {
        ++place;
        for (NUR_Inst* inst : instsOf(function)) {
            look(inst, place);
            // A NOP has been the jump at the end of a loop. What lies behind it reads the last
            // round.
            place += endsStraightCode(inst) || inst->opcode == NUR_OP_NOP;
        }
    }
    return TZC_OK;
}

void Rounds::look(NUR_Inst* inst, uint32_t place) {
    const auto enter = [place](Reg& reg) {
        if (std::exchange(reg.place, place) != place) reg.defined = 0;
    };
    if (mayTouchArray(inst)) {
        forEachOperand(inst, [&](NUR_Operand* operand) {
            const Regs regs = operand->isDest ? regsWritten(inst) : regsRead(inst, operand);
            for (uint32_t reg = regs.first; reg < std::min(regs.first + regs.count, regs_.size());
                 ++reg) {
                regs_[reg].isCarried = true;
                ++regs_[reg].reads;
            }
        });
        return;
    }
    forEachSource(inst, [&](const NUR_Operand* source) {
        Reg* reg = recordOf(source);
        if (!reg) return;
        enter(*reg);
        ++reg->reads;
        reg->isCarried = reg->isCarried || channelsNamed(source) & ~reg->defined;
        reg->isNumber = reg->isNumber && takesNumber(inst, source);
        reg->isPlain = reg->isPlain && source->kind == NUR_OPND_SYMBOL && !isIndexed(source);
    });
    Reg* reg = inst->dest ? recordOf(inst->dest) : nullptr;
    if (!reg) return;
    enter(*reg);
    reg->isNumber = reg->isNumber && writesNumber(inst);
    // The loads of all rounds at once would take too many registers.
    reg->isPlain = reg->isPlain && (!readsMemory(inst->opcode) || readsUniformBlock(inst)) &&
                   inst->dest->symbol->kind == NUR_SYM_VIRREG && !isIndexed(inst->dest) &&
                   !NUR_Symbol_SpansMultipleRegs(inst->dest->symbol);
    if (NUR_Inst_IsPartialDestWrite(inst) && inst->dest->swizzle & ~reg->defined)
        reg->isCarried = true;
    reg->defined |= inst->dest->swizzle;
}

bool Rounds::isLocal(const NUR_Operand* dest) const {
    const Reg* reg = recordOf(dest);
    return reg && !reg->isCarried && !opts_->hidden.has(dest) && isPrivate(dest);
}

// ---- what nobody reads

bool Rounds::isUnread(NUR_Inst* inst) const {
    const Reg* reg = inst->dest ? recordOf(inst->dest) : nullptr;
    return reg && !(reg->live & inst->dest->swizzle) && !hasEffect(inst) && isLocal(inst->dest);
}

TZC_ERR Rounds::clean(NUR_Inst* label, NUR_Inst* end) {
    for (NUR_Inst* inst = end->prev; inst != label;) {
        NUR_Inst* above = inst->prev;
        if (isUnread(inst)) {
            forEachSource(inst, [&](const NUR_Operand* source) {
                if (Reg* reg = recordOf(source)) --reg->reads;
            });
            noteLostValue(inst);
            uint32_t isEmptied;
            TZC_TRY(NUR_Function_DeleteInstructionCheckBB(opts_->function, inst, &isEmptied));
        } else {
            Reg* written = inst->dest ? recordOf(inst->dest) : nullptr;
            if (written && !mayTouchArray(inst) && !NUR_Inst_IsPartialDestWrite(inst))
                written->live &= ~inst->dest->swizzle;
            forEachSource(inst, [&](const NUR_Operand* source) {
                if (Reg* reg = recordOf(source)) reg->live |= channelsNamed(source);
            });
        }
        inst = above;
    }
    return TZC_OK;
}

// ---- what is the same in all rounds

void Rounds::noteWrites(NUR_Inst* inst) {
    const Regs written = regsWritten(inst);
    for (uint32_t reg = written.first; reg < std::min(written.first + written.count, regs_.size());
         ++reg) {
        if (std::exchange(regs_[reg].writtenIn, loopCount_) != loopCount_) {
            regs_[reg].writeCount = 0;
            regs_[reg].isShared = false;
        }
        regs_[reg].writeCount += written.count == 1 ? 1 : 2;
    }
}

bool Rounds::isChangedInLoop(const NUR_Operand* source) const {
    if (!namesSymbol(source->kind)) return false;
    const Reg* reg = recordOf(source);
    return opts_->hidden.has(source) || hasRunTimeIndex(source) ||
           (reg && reg->writtenIn == loopCount_ && !reg->isShared);
}

bool Rounds::isSameInAllRounds(const TZC_LOOP_INFO* loop, NUR_Inst* inst) const {
    const Reg* reg = recordOf(inst->dest);
    if (!reg || reg->writeCount != 1 || hasEffect(inst) || !isLocal(inst->dest) ||
        NUR_Inst_IsPartialDestWrite(inst) || readsMemory(inst->opcode) ||
        inst->opcode == NUR_OP_MOVA)
        return false;
    bool isSame = true;
    forEachSource(inst,
                  [&](const NUR_Operand* source) { isSame = isSame && !isChangedInLoop(source); });
    return isSame && dominates(opts_, inst->block, loop->end);
}

// ---- what follows from the round's number

bool Rounds::dependsOnItselfOnly(const NUR_Inst* update) const {
    const NUR_Operand* dest = update->dest;
    return isFoldable(update) && !isSelection(update->opcode) && channelCount(dest->swizzle) == 1 &&
           writesNumber(update) && !update->isKept && !opts_->hidden.has(dest) &&
           std::ranges::all_of(sourcesOf(update), [&](const NUR_Operand* source) {
               return source->kind == NUR_OPND_IMMEDIATE ||
                      (regOf(source) == regOf(dest) &&
                       channelsNamed(source) == uint32_t{dest->swizzle});
           });
}

// The rounds are run to see that each value is known.
TZC_ERR Rounds::findCarried(const TZC_LOOP_INFO* loop, NUR_Inst* update, uint32_t rounds) {
    const Reg* reg = recordOf(update->dest);
    if (!reg || !reg->isCarried || reg->writeCount != 1 || !dependsOnItselfOnly(update) ||
        !dominates(opts_, update->block, loop->end))
        return TZC_OK;
    const uint32_t typeId = scalarTypeOf(update->dest->typeId);
    const uint32_t channel = firstChannel(update->dest->swizzle);
    const NUR_Operand* start = startOf(loop, regOf(update->dest), channel, typeId);
    if (!start || start->kind != NUR_OPND_IMMEDIATE) return TZC_OK;
    Carried carried = {.loop = loop,
                       .update = update,
                       .reg = regOf(update->dest),
                       .channel = channel,
                       .start = {start->immediate, typeId}};
    carried.value = carried.start;
    for (uint32_t round = 0; round < rounds; ++round) {
        cpf_.constants.forgetAll();
        TZC_TRY(know(carried));
        const MaybeConstant next = knownResult(cpf_, update);
        if (!next) return TZC_OK;
        carried.value.bits = next->bits;
    }
    return carried_.push(carried);
}

// Jumps lead down the code, but for those of inner loops, and these hold the value still. So its
// update parts the code in two, as long as it is passed on the way to all that lies below it.
void Rounds::findReads(NUR_Inst* inst) {
    const NUR_Label* target = jumpTarget(inst);
    for (Carried& carried : ours_) {
        const NUR_Inst* update = carried.update;
        const bool isBelow = inst->id > update->id;
        bool isRead = false;
        const Regs regs = {carried.reg, 1, 1u << carried.channel};
        forEachSource(inst, [&](NUR_Operand* source) {
            // It may lie in an array that another register stands for.
            if (mayTouchArray(inst) && regsRead(inst, source).overlaps(regs)) carried.isKept = true;
            if (regOf(source) != carried.reg) return;
            ++carried.reads;
            if (!nurEnableHas(channelsNamed(source), carried.channel)) return;
            isRead = true;
            carried.isKept = carried.isKept || !takesNumber(inst, source);
        });
        const bool turnsBack = target && isBelow && target->definition->id <= update->id;
        if (turnsBack || (isRead && isBelow && !dominates(opts_, update->block, inst->block)))
            carried.loop = nullptr;  // its reads cannot be told apart
    }
}

// Those between the start and the loop, as far as they are found.
template <class Visit>
void Rounds::forEachAbove(const Carried& carried, const NUR_Inst* label, Visit visit) const {
    const Regs regs = {carried.reg, 1, 1u << carried.channel};
    NUR_Inst* start = label->prev;
    const auto runsOn = [](const NUR_Inst* inst) {
        return inst && inst->opcode != NUR_OP_JMP && inst->opcode != NUR_OP_RET;
    };
    while (runsOn(start) && !regsWritten(start).overlaps(regs)) start = start->prev;
    if (!runsOn(start)) return;
    for (NUR_Inst* inst = start->next; inst != label;) {
        NUR_Inst* next = inst->next;
        visit(inst);
        inst = next;
    }
}

TZC_ERR Rounds::prepare(const TZC_LOOP_INFO* loop, NUR_Inst* label, NUR_Inst* end,
                        uint32_t rounds) {
    TZC_TRY(clean(label, end));
    ++loopCount_;
    const uint32_t first = carried_.size();
    // From another block a result is not folded into what reads it, nor merged with any there.
    bool isStraight = true;
    for (NUR_Inst* inst = label->next; inst != end; inst = inst->next) {
        noteWrites(inst);
        isStraight = isStraight && (isUnusedLabel(inst) || !endsStraightCode(inst));
    }
    for (NUR_Inst* inst = label->next; inst != end; inst = inst->next) {
        if (!inst->dest || !hasRegNumber(inst->dest)) continue;
        if (isStraight && isSameInAllRounds(loop, inst)) {
            recordOf(inst->dest)->isShared = true;
            TZC_TRY(shared_.set(inst, false));
        }
        TZC_TRY(findCarried(loop, inst, rounds));
    }
    if (isStraight) TZC_TRY(straight_.push(loop));
    ours_ = std::span(carried_.begin() + first, carried_.end());
    if (ours_.empty()) return TZC_OK;
    for (NUR_Inst* inst = label->next; inst != end; inst = inst->next) findReads(inst);
    for (Carried& carried : ours_) {
        forEachAbove(carried, label, [&carried](NUR_Inst* inst) {
            forEachSource(inst, [&carried](const NUR_Operand* source) {
                carried.reads += regOf(source) == carried.reg;
            });
        });
        carried.isReadBehind = regs_[carried.reg].reads > carried.reads;
        // Who reads an output, as when a vertex is emitted, is not seen.
        carried.isKept = carried.isKept || !isPrivate(carried.update->dest) ||
                         (carried.isReadBehind && !loop->breaks.empty());
    }
    carried_.eraseIf([](const Carried& carried) { return !carried.loop; });
    return TZC_OK;
}

// ---- one round

void Rounds::enter(const TZC_LOOP_INFO* loop) {
    const auto isOurs = [loop](const Carried& carried) { return carried.loop == loop; };
    const auto first = std::ranges::find_if(carried_, isOurs);
    const auto last = std::find_if_not(first, carried_.end(), isOurs);
    ours_ = std::span(first, last);
    // Constant propagation leaves out shaders with too many registers.
    constexpr uint32_t kManyRegs = 2048;
    isRenamed_ = regs_.size() < kManyRegs && straight_.contains(loop);
}

TZC_ERR Rounds::start(uint32_t round, bool isLast) {
    isFirst_ = !round;
    isLast_ = isLast;
    ++round_;
    for (Carried& carried : ours_) {
        if (round > 1) continue;
        carried.value = carried.start;
        if (!round) continue;
        cpf_.constants.forgetAll();
        TZC_TRY(know(carried));
        carried.value.bits = knownResult(cpf_, carried.update)->bits;
    }
    return startStraightCode();
}

TZC_ERR Rounds::startStraightCode() {
    cpf_.constants.forgetAll();
    for (const Carried& carried : ours_) TZC_TRY(know(carried));
    return TZC_OK;
}

TZC_ERR Rounds::know(const Carried& carried) {
    return cpf_.constants.set({carried.reg, carried.channel}, carried.value);
}

Rounds::Carried* Rounds::carriedBy(const NUR_Inst* update) {
    const auto found = std::ranges::find(ours_, update, &Carried::update);
    return found == ours_.end() ? nullptr : &*found;
}

TZC_ERR Rounds::visit(NUR_Inst* inst, bool* outIsLeftOut) {
    *outIsLeftOut = inst->opcode == NUR_OP_NOP || isUnusedLabel(inst);
    const Reg* reg = *outIsLeftOut || !inst->dest ? nullptr : recordOf(inst->dest);
    if (!reg) return TZC_OK;
    if (Carried* carried = carriedBy(inst)) {
        carried->next = knownResult(cpf_, inst)->bits;
        *outIsLeftOut = !carried->isKept && !(isLast_ && carried->isReadBehind);
        if (!*outIsLeftOut) return TZC_OK;
        carried->value.bits = carried->next;
        return know(*carried);
    }
    const bool mayGo = reg->isNumber && !reg->isCarried && !inst->isKept;
    const MaybeConstant result = mayGo ? knownResult(cpf_, inst) : std::nullopt;
    bool* isAwaited = shared_.find(inst);
    if (isAwaited && !isFirst_ && !result) *isAwaited = true;
    // What is known in the first round need not be in those that read its result.
    *outIsLeftOut = isAwaited && *isAwaited ? !isFirst_ : result && isLocal(inst->dest);
    if (!result || !*outIsLeftOut) return TZC_OK;
    return cpf_.constants.set({regOf(inst->dest), firstChannel(inst->dest->swizzle)}, *result);
}

TZC_ERR Rounds::simplify(const NUR_Inst* original, NUR_Inst* inst) {
    Carried* carried = carriedBy(original);
    if (readsConstants(cpf_, inst)) {
        propagateIntoSources(cpf_, inst);
        // A rule that looks at the next instruction would not find it yet.
        const SimplifyRule* rule = inst->opcode == NUR_OP_PRE_DIV ? nullptr : ruleFor(inst);
        if (rule) TZC_TRY(rule->transform(inst));
        TZC_TRY(tzcCPF_EvaluateInst(cpf_, inst, CpfMode::kRewrite));
    } else {
        const Regs written = regsWritten(inst);
        const uint32_t end = std::min(written.first + written.count, regs_.size());
        for (uint32_t reg = written.first; reg < end; ++reg)
            cpf_.constants.forget(reg, written.channels);
    }
    if (carried) {
        carried->value.bits = carried->next;
        TZC_TRY(know(*carried));
    }
    return endsStraightCode(inst) ? startStraightCode() : TZC_OK;
}

// Those that nobody reads in other straight code.
TZC_ERR Rounds::renameRegisters(NUR_Inst* copy) {
    if (!isRenamed_) return TZC_OK;
    forEachSource(copy, [this](NUR_Operand* source) {
        const Reg* reg = recordOf(source);
        if (reg && reg->round == round_) source->symbol = reg->name;
    });
    NUR_Operand* dest = copy->dest;
    Reg* reg = dest ? recordOf(dest) : nullptr;
    if (!reg || !reg->isPlain || !isLocal(dest)) return TZC_OK;
    if (std::exchange(reg->round, round_) != round_)
        TZC_TRY(addRegisterLike(cpf_.shader, dest->symbol, &reg->name));
    noteLostValue(copy);
    dest->symbol = reg->name;
    return TZC_OK;
}

TZC_ERR Rounds::simplifyAbove(const NUR_Inst* label, Vector<NUR_Inst*>& labels) {
    TZC_ERR err = TZC_OK;
    for (Carried& carried : ours_) {
        carried.value = carried.start;
        cpf_.constants.forgetAll();
        TZC_TRY(know(carried));
        forEachAbove(carried, label, [&](NUR_Inst* inst) {
            if (!err && isUnusedLabel(inst)) err = labels.push(inst);
            if (err || !readsConstants(cpf_, inst)) return;
            propagateIntoSources(cpf_, inst);
            if (!isConditionalJump(inst) || !NUR_Inst_CanEvaluateCondition(inst) ||
                NUR_Inst_EvaluateCondition(inst, nullptr))
                return;
            err = labels.push(jumpTarget(inst)->definition);
            uint32_t isEmptied;
            if (!err)
                err = NUR_Function_DeleteInstructionCheckBB(opts_->function, inst, &isEmptied);
        });
    }
    return err;
}

}  // namespace tzc
