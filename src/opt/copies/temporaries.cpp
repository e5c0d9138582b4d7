// Front ends give every value that they load or compute a variable of its own, so that three
// instructions of four are moves to or from a register that is written once and read close by.
// Copy propagation would remove them, but only after chains were built for all of them. This sweep
// goes first, and needs no analysis: within straight code, a count of reads and writes tells all.
// It does nothing that copy propagation would not, and obeys its options.
//
//     MOV  t, a
//     ADD  u, t, 1
//     MOV  x, u          becomes   ADD  x, a, 1
#include "nur/symbol/reg_symbol.h"
#include "opt/common/chains.h"
#include "opt/copies/propagation.h"
#include "opt/copies/sources.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// A register as it is: no element chosen by an index, no half of a pair, and not bound to a
// register of the chip.
bool isPlain(const NUR_Operand* operand) {
    return operand->kind == NUR_OPND_SYMBOL && !isModifiedOrShifted(operand) &&
           !isIndexed(operand) && !(operand->flags & (kHalfOfPair | NUR_OPNDFLAG_HAS_HW_REG)) &&
           hasPlainType(operand);
}

// Whether the instruction only computes its result from its sources. SUBSAT and MOVA are left to
// copy propagation, which has rules for them.
bool isArithmetic(const NUR_Inst* inst) {
    return hasRegNumber(inst->dest) && !inst->isKept && !inst->isPacked && !mayTouchArray(inst) &&
           !readsMemory(inst->opcode) && !writesMemory(inst->opcode) &&
           inst->opcode != NUR_OP_SUBSAT && inst->opcode != NUR_OP_MOVA &&
           !NUR_Inst_IsPartialDestWrite(inst) &&
           (worksByChannel(inst) || isDotProduct(inst->opcode));
}

bool isNumber(const NUR_Operand* operand) {
    return operand->kind == NUR_OPND_IMMEDIATE && !isModifiedOrShifted(operand);
}

// First count() notes how often each register is read and written. Then visit() goes down the code:
// readOriginal() lets the ADD of the example read a, and writeDirectly() lets it write x.
class Sweep {
  public:
    explicit Sweep(TZC_PASS_WORKER* worker)
        : shader_(shaderOf(worker)),
          opts_(optionsOf<TZC_CPP_OPTIONS>(worker)->opts),
          hidden_(worker->mm),
          regs_(worker->mm) {}

    TZC_ERR run() {
        TZC_TRY(hidden_.find(shader_));
        TZC_TRY(regs_.resize(NUR_Shader_GetVirRegCount(shader_)));
        for (const NUR_Function* function : functionsOf(shader_)) {
            for (NUR_Inst* inst : instsOf(function)) count(inst);
        }
        for (NUR_Function* function : functionsOf(shader_)) {
            functionStart_ = start_ = ++place_;
            for (NUR_Inst* inst : instsOf(function)) TZC_TRY(visit(inst));
        }
        return TZC_OK;
    }

    bool isChanged() const { return isChanged_; }

  private:
    struct Reg {
        NUR_Inst* move;      // the last writer, if that is a move that readers can look through
        uint32_t writtenAt;  // the place of the last writer
        uint32_t reads : 30;
        uint32_t writes : 2;  // no more than two are counted
    };

    std::span<Reg> recordsOf(const Regs& regs) const {
        if (regs.first >= regs_.size()) return {};
        return {regs_.data() + regs.first, std::min(regs.count, regs_.size() - regs.first)};
    }

    void count(NUR_Inst* inst) {
        for (Reg& reg : recordsOf(regsWritten(inst))) reg.writes += reg.writes < 2;
        forEachSource(inst, [&](NUR_Operand* source) {
            const Regs read = mayTouchArray(inst) ? regsRead(inst, source) : Regs{regOf(source), 1};
            for (Reg& reg : recordsOf(read)) ++reg.reads;
        });
    }

    // The record of a register that one instruction writes; null for any other operand.
    Reg* temporaryOf(const NUR_Operand* operand) {
        const uint32_t reg = regOf(operand);
        const bool isTemporary = reg < regs_.size() && regs_[reg].writes == 1 && isPlain(operand) &&
                                 !hidden_.has(reg) && isPrivate(operand);
        return isTemporary ? &regs_[reg] : nullptr;
    }

    // The move whose result is read, else null. It is in this straight code, or copies what never
    // changes.
    NUR_Inst* moveBehind(const NUR_Operand* source) const {
        const uint32_t reg = regOf(source);
        NUR_Inst* move = reg < regs_.size() ? regs_[reg].move : nullptr;
        if (!move || regs_[reg].writtenAt >= start_) return move;
        const bool isForGood = regs_[reg].writes == 1 && regs_[reg].writtenAt >= functionStart_ &&
                               (isNumber(move->src[0]) ||
                                (namesInput(move->src[0]) && !regs_[regOf(move->src[0])].writes));
        return isForGood ? move : nullptr;
    }

    bool isSimpleMove(const NUR_Inst* inst) const {
        if (inst->opcode != NUR_OP_MOV || inst->isPacked) return false;
        const NUR_Operand* source = inst->src[0];
        return isPlain(inst->dest) && isPlain(source) && copiesBits(inst) &&
               areSameClass(inst->dest->typeId, source->typeId) && !hidden_.isUnseen(inst->dest) &&
               !hidden_.isUnseen(source) &&
               (isPrivate(source) || namesUniform(source) || namesInput(source));
    }

    // Such as the bounds of a clamp: lowering must see them where they are used.
    bool isMoveOfNumber(const NUR_Inst* inst) const {
        if (inst->opcode != NUR_OP_MOV || inst->isPacked) return false;
        const NUR_Operand* source = inst->src[0];
        return isPlain(inst->dest) && isNumber(source) && copiesBits(inst) &&
               scalarTypeOf(inst->dest->typeId) == source->typeId && !hidden_.isUnseen(inst->dest);
    }

    TZC_ERR visit(NUR_Inst* inst) {
        ++place_;
        const auto readsMove = [this](const NUR_Operand* source) { return moveBehind(source); };
        if (opts_ & TZC_CPP_OPT_FORWARD && std::ranges::any_of(sourcesOf(inst), readsMove) &&
            isArithmetic(inst)) {
            for (NUR_Operand* source : sourcesOf(inst)) TZC_TRY(readOriginal(inst, source));
        }
        if (opts_ & TZC_CPP_OPT_FORWARD && inst->opcode == NUR_OP_STORE && inst->srcCount == 3)
            TZC_TRY(readOriginal(inst, inst->src[2]));  // what it stores
        const bool isMove = isSimpleMove(inst);
        for (Reg& reg : recordsOf(regsWritten(inst))) {
            reg.writtenAt = place_;
            reg.move = isMove || isMoveOfNumber(inst) ? inst : nullptr;
        }
        if (endsStraightCode(inst)) start_ = place_ + 1;
        return isMove && opts_ & TZC_CPP_OPT_BACKWARD ? writeDirectly(inst) : TZC_OK;
    }

    // Lets the source read what a move has copied to a temporary. The move goes with its last
    // reader.
    TZC_ERR readOriginal(NUR_Inst* inst, NUR_Operand* source) {
        NUR_Inst* move = moveBehind(source);
        Reg* temporary = move ? temporaryOf(source) : nullptr;
        if (!temporary) return TZC_OK;
        const uint32_t original = regOf(move->src[0]);
        const bool isInRegister = original < regs_.size();
        const bool isOverwritten =
            isInRegister && regs_[original].writtenAt >= temporary->writtenAt;
        const bool readsMoreThanCopied = channelsRead(inst, source) & ~move->dest->swizzle;
        if (isOverwritten || readsMoreThanCopied ||
            !areSameClass(source->typeId, move->dest->typeId)) {
            return TZC_OK;
        }
        const bool copiesNumber = isNumber(move->src[0]);
        const uint32_t scalarType = scalarTypeOf(source->typeId);
        if (copiesNumber &&
            (isWidthTakenFromType(inst, source) || scalarType != move->src[0]->typeId)) {
            return TZC_OK;
        }
        readThrough(inst, source, move, 0);
        if (copiesNumber) source->typeId = scalarType;
        isChanged_ = true;
        if (--temporary->reads) {
            if (isInRegister) ++regs_[original].reads;
            return TZC_OK;
        }
        // The last reader takes the place of the move among those of the original.
        return remove(move);
    }

    // A load leaves outputs to the move.
    static bool loadsFor(const NUR_Inst* def, const NUR_Inst* move) {
        return def->opcode == NUR_OP_LOAD && !def->isKept && !def->isPacked &&
               isPrivate(move->dest) && isHighp(def->dest) == isHighp(move->dest);
    }

    // Whether the instruction before a move would compute the same if it wrote the destination of
    // that.
    static bool canWriteFor(const NUR_Inst* def, const NUR_Inst* move) {
        if (!isPlain(def->dest) || !(isArithmetic(def) || loadsFor(def, move))) return false;
        const uint32_t enable = move->dest->swizzle;
        const uint32_t swizzle = NUR_Swizzle_KeepEnabledChannels(enable, move->src[0]->swizzle);
        const bool staysInItsChannels = def->dest->swizzle == enable && swizzle == NUR_SWIZZLE_XYZW;
        const bool dependsOnPrecision = reinterprets(def);
        return staysInItsChannels && areSameClass(def->dest->typeId, move->dest->typeId) &&
               !(dependsOnPrecision && isHighp(def->dest) != isHighp(move->dest)) &&
               (isPrivate(move->dest) || namesOutput(move->dest)) && mayShareAPlace(def, move);
    }

    // If the instruction just before has computed what the move alone reads, it writes the move's
    // destination.
    TZC_ERR writeDirectly(NUR_Inst* move) {
        const NUR_Operand* source = move->src[0];
        const Reg* temporary = temporaryOf(source);
        NUR_Inst* def = move->prev;
        if (!temporary || temporary->reads != 1 || !def || regOf(def->dest) != regOf(source) ||
            !canWriteFor(def, move)) {
            return TZC_OK;
        }
        const uint32_t typeId = def->dest->typeId;
        NUR_Operand_Copy(def->dest, move->dest);
        def->dest->typeId = typeId;
        isChanged_ = true;
        return remove(move);
    }

    TZC_ERR remove(NUR_Inst* move) {
        regs_[regOf(move->dest)].move = nullptr;
        return NUR_Function_DeleteInstruction(functionOf(move), move);
    }

    NUR_Shader* shader_;
    uint32_t opts_;
    HiddenRegs hidden_;
    Vector<Reg> regs_;
    uint32_t place_ = 0;  // of the instruction at hand
    uint32_t start_ = 0;  // the place at which the straight code around it begins
    uint32_t functionStart_ = 0;
    bool isChanged_ = false;
};

}  // namespace

void TZC_TEMPFOLD_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask = TZC_PASS_LEVEL_MIDDLE;
    property->optionKind = TZC_OPTION_CPP;
}

uint32_t TZC_TEMPFOLD_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_TEMPFOLD_Perform(TZC_PASS_WORKER* worker) {
    Sweep sweep(worker);
    TZC_TRY(sweep.run());
    if (sweep.isChanged()) report(worker, TZC_PASS_SPOILS_CFG);  // a block may be empty now
    return TZC_OK;
}
