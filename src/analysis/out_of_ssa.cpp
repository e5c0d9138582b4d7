// Takes a shader out of static single assignment form: copies at the ends of the blocks before take
// the place of phis, and aliases that of their symbols.
#include "analysis/out_of_ssa.h"

#include "analysis/cfg.h"
#include "config/pass_options.h"
#include "nur/dump/trace.h"
#include "nur/refusal.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/memory.h"
#include "support/try.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// The code from a LABEL to the next one, or to a JMP: what follows that is never reached.
struct Region {
    NUR_Label* label;
    uint32_t place;  // counted in the order of the code
    NUR_Inst* first;
    NUR_Inst* last;
    bool hasEarlyJump;  // a conditional one with code behind it
    uint32_t wayCount;  // how many regions lead here
    const Region* latestWay;
    // The latest copy of each kind, behind which the next one goes (see PhiReplacer):
    NUR_Inst* valueCopy;  // to a duplicate, at the region's end
    NUR_Inst* phiCopy;    // to a phi's variable, behind all of these
    NUR_Inst* earlyCopy;  // to a duplicate, in front of an early jump

    bool isLeft() const { return last->opcode == NUR_OP_JMP; }
    bool endsTheFunction() const { return last->opcode == NUR_OP_RET; }
    // Its last instruction but for the jumps that end it.
    NUR_Inst* lastBeforeJumps() const { return beforeJumps(last); }
    static NUR_Inst* beforeJumps(NUR_Inst* inst) {
        while (isJump(inst)) inst = inst->prev;
        return inst;
    }
    // Whether its end leads there.
    bool leadsTo(const Region* next) const {
        for (const NUR_Inst* inst = last; isJump(inst); inst = inst->prev) {
            if (jumpTarget(inst) == next->label) return true;
        }
        return !isLeft() && !endsTheFunction() && place + 1 == next->place;
    }
    NUR_Inst* earlyJumpTo(const Region* next) const {
        if (!hasEarlyJump || !next) return nullptr;
        const NUR_Inst* end = lastBeforeJumps();
        for (NUR_Inst* inst = first; inst != end; inst = inst->next) {
            if (jumpTarget(inst) == next->label) return inst;
        }
        return nullptr;
    }
    bool endsInConditionalJump() const {
        for (const NUR_Inst* inst = last; isJump(inst); inst = inst->prev) {
            if (isConditionalJump(inst)) return true;
        }
        return false;
    }
};

// Replaces the SPV_PHIs of one function. Each phi's variable x gets a duplicate d, and
// x = phi(a from P, b from Q) becomes
//
//     P: ... d = a; x = d; jump             Q: ... d = b; x = d; jump
//
// All phis of a block read their values at the same time, and may read each other. So the copies to
// all duplicates come before those to the variables. With y = phi(x from P, ...) besides:
//
//     P: ... d = a; e = x; x = d; y = e; jump
//
// Where Q still needs the old x, one second copy serves all ways, in the phi's own place:
//
//     Q: ... d = b; jump if x < 9           Q ends a loop that begins with the phi: the condition
//     where the phi was: x = d              reads x, and so may the code behind the loop
//
//     Q: ... d = b; jump if x < 9; ...      the jump to the phi is an early one: the rest of Q may
//     where the phi was: x = d              read x
class PhiReplacer {
  public:
    PhiReplacer(NUR_Function* function, std::span<Region> regions)
        : function_(function), regions_(regions) {}

    TZC_ERR run() {
        findRegions();
        Region* here = nullptr;
        bool isBehindCode = false;
        for (NUR_Inst* inst : instsOf(function_)) {
            if (Region* begun = regionBegunBy(inst)) {
                here = begun;
                isBehindCode = false;
            } else if (inst->opcode == NUR_OP_SPV_PHI) {
                TZC_TRY(replace(inst, here, isBehindCode));
            } else {
                isBehindCode = true;
            }
        }
        return TZC_OK;
    }

  private:
    // Null for what is no LABEL, and for one that names no label: that is refused later.
    Region* regionBegunBy(const NUR_Inst* inst) {
        const NUR_Operand* place = inst->opcode == NUR_OP_LABEL ? inst->dest : nullptr;
        const bool isNamed = place && place->kind == NUR_OPND_LABEL && place->label;
        return isNamed && place->label->id < regions_.size() ? &regions_[place->label->id]
                                                             : nullptr;
    }

    void findRegions() {
        Region* region = nullptr;
        bool isReached = true;
        uint32_t place = 0;
        for (NUR_Inst* inst : instsOf(function_)) {
            if (Region* begun = regionBegunBy(inst)) {
                if (isReached) addWay(region, *begun);
                region = begun;
                region->label = inst->dest->label;
                region->place = ++place;
                region->first = region->last = inst;
                isReached = true;
            }
            const NUR_Label* target = isReached ? jumpTarget(inst) : nullptr;
            if (target && target->id < regions_.size()) addWay(region, regions_[target->id]);
            isReached &= inst->opcode != NUR_OP_JMP && inst->opcode != NUR_OP_RET;
            if (!region || region->isLeft()) continue;
            region->hasEarlyJump |= isConditionalJump(region->last) && !isJump(inst);
            region->last = inst;
        }
    }

    // From the function's start, `from` is null.
    static void addWay(const Region* from, Region& to) {
        to.wayCount += !to.wayCount || to.latestWay != from;
        to.latestWay = from;
    }

    Region* regionOf(const NUR_Label* label) {
        if (!label || label->id >= regions_.size()) return nullptr;
        Region* region = &regions_[label->id];
        return region->label == label ? region : nullptr;
    }

    TZC_ERR refuse(const char* what) const {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA, "SPV_PHI in the %s stage %s",
                          stageName(function_->shader), what);
    }

    TZC_ERR checkOperands(const NUR_Inst* phi) const {
        if (!phi->dest || phi->dest->kind != NUR_OPND_SYMBOL) return refuse("has no destination");
        if (phi->dest->symbol->kind == NUR_SYM_VIRREG)
            return refuse("is not for expanded shaders, which have a MOV on each way");
        if (phi->src[0] && phi->src[0]->kind == NUR_OPND_PHI && phi->src[0]->phi) return TZC_OK;
        return refuse("has no values, for which NUR_Function_AddPhiOperandArrayForInst makes room");
    }

    // Whether copies in the region can reach the phi.
    TZC_ERR checkEntry(const NUR_PhiOperand& entry, const Region* region,
                       const Region* here) const {
        if (!entry.value || entry.value->kind <= NUR_OPND_UNDEF)
            return refuse("has no value for one of its labels");
        if (entry.value->kind == NUR_OPND_PHI)
            return refuse("has a list of values for one of its labels");
        if (!region) return refuse("has a value for a label that is null, or that no LABEL places");
        const bool isLeftEarly = region->earlyJumpTo(here);
        if (region->endsTheFunction() && !isLeftEarly)
            return refuseLabel(entry.label, "behind which the function ends");
        if (isLeftEarly && region->leadsTo(here))
            return refuseLabel(entry.label,
                               "from which it is reached twice: another must begin the rest of "
                               "that");
        if (here && !isLeftEarly && !region->leadsTo(here))
            TZC_WARN(TZC_ERR_INVALID_DATA,
                     "SPV_PHI in the %s stage has a value for the label '%s', which is not the "
                     "last one on any way to it",
                     stageName(function_->shader), nameOfLabel(entry.label));
        return TZC_OK;
    }

    const char* nameOfLabel(const NUR_Label* label) const {
        return nameOf(NUR_Function_GetSymFromId(function_, label->symbolId));
    }

    TZC_ERR refuseLabel(const NUR_Label* label, const char* fault) const {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "SPV_PHI in the %s stage has a value for the label '%s', %s",
                          stageName(function_->shader), nameOfLabel(label), fault);
    }

    void warn(const char* what) const {
        TZC_WARN(TZC_ERR_INVALID_DATA, "SPV_PHI in the %s stage %s", stageName(function_->shader),
                 what);
    }

    // The copies keep the bits, and only a zero has the same as a float and as an integer.
    void warnOfType(const NUR_Inst* phi, const NUR_Operand* value) const {
        const NUR_BuiltinTypeInfo &type = typeInfo(phi->dest->typeId),
                                  &given = typeInfo(value->typeId);
        const bool isZero = value->kind == NUR_OPND_IMMEDIATE && !value->immediate;
        if (!(type.flags & given.flags & NUR_BUILTIN_HAS_DATA) || isZero) return;
        if ((type.flags ^ given.flags) & NUR_BUILTIN_FLOAT)
            warn("takes an integer for a float, or a float for an integer");
        else if ((type.componentTypeId == NUR_TYPE_HALF) !=
                 (given.componentTypeId == NUR_TYPE_HALF))
            warn("takes a half for a float, or a float for a half");
    }

    // Whoever has filled it anew for the next label has changed the first value too.
    void warnOfSharedOperand(std::span<const NUR_PhiOperand> incoming) const {
        const auto isShared = [](const NUR_PhiOperand& a, const NUR_PhiOperand& b) {
            return a.value == b.value && a.label != b.label;
        };
        if (std::ranges::adjacent_find(incoming, isShared) != incoming.end())
            warn("has one operand for the values of two labels, and each needs its own");
    }

    // On a way without a value the phi has whatever its variable, or a copy of it, held before.
    void warnOfWayWithoutValue(std::span<const NUR_PhiOperand> incoming, const Region* here) const {
        for (const Region& region : regions_) {
            const bool leadsHere = region.label && region.wayCount &&
                                   (region.leadsTo(here) || region.earlyJumpTo(here));
            if (!leadsHere ||
                std::ranges::find(incoming, region.label, &NUR_PhiOperand::label) != incoming.end())
                continue;
            return TZC_WARN(TZC_ERR_INVALID_DATA,
                            "SPV_PHI in the %s stage has no value for the label '%s', from which "
                            "control comes too",
                            stageName(function_->shader), nameOfLabel(region.label));
        }
    }

    // Whether the code on the way to the phi may still read its variable when the value is known.
    static bool needsOldValue(const Region* region, const Region* here) {
        const bool endsLoop = !here || region->place >= here->place;
        return (endsLoop && region->endsInConditionalJump()) || region->earlyJumpTo(here);
    }

    // Code in front of the phi may use its variable too: then the copy to that stays behind it.
    TZC_ERR replace(NUR_Inst* phi, Region* here, bool isBehindCode) {
        TZC_TRY(checkOperands(phi));
        const std::span<NUR_PhiOperand> incoming = operandsOf(phi->src[0]->phi);
        bool isInPlace = isBehindCode;
        for (const NUR_PhiOperand& entry : incoming) {
            const Region* region = regionOf(entry.label);
            TZC_TRY(checkEntry(entry, region, here));
            warnOfType(phi, entry.value);
            isInPlace |= needsOldValue(region, here);
        }
        warnOfSharedOperand(incoming);

        uint32_t wayCount = 0;  // with a value
        NUR_Symbol* duplicate;
        TZC_TRY(duplicateVariableOf(phi, &duplicate));
        for (const NUR_PhiOperand& entry : incoming) {
            Region* region = regionOf(entry.label);
            const NUR_Inst* early = region->earlyJumpTo(here);
            NUR_Inst*& copy = early ? region->earlyCopy : region->valueCopy;
            if (copy && copy->dest->symbol == duplicate) {
                if (NUR_Operand_Identical(copy->src[0], entry.value, function_->shader)) continue;
                return refuse("has two values for one label");
            }
            wayCount += early || (here && region->leadsTo(here));
            NUR_Inst* after = early  ? Region::beforeJumps(early->prev)
                              : copy ? copy
                                     : region->lastBeforeJumps();
            TZC_TRY(addMove(phi, *region, after, &copy));
            copy->dest->symbol = duplicate;
            NUR_Operand_Copy(copy->src[0], entry.value);
            if (isInPlace) continue;

            after = region->phiCopy ? region->phiCopy : copy;
            TZC_TRY(addMove(phi, *region, after, &region->phiCopy));
            read(duplicate, phi->dest, region->phiCopy->src[0]);
        }
        if (here && wayCount < here->wayCount) warnOfWayWithoutValue(incoming, here);
        if (isInPlace) return turnIntoMove(phi, duplicate);
        if (here && here->last == phi) here->last = phi->prev;
        return NUR_Function_DeleteInstruction(function_, phi);
    }

    TZC_ERR duplicateVariableOf(const NUR_Inst* phi, NUR_Symbol** outDuplicate) {
        NUR_Symbol model = *phi->dest->symbol;
        // The next stage, or the caller, gets the phi's own variable alone.
        model.storageClass = NUR_STORAGE_GLOBAL;
        model.location = -1;
        uint32_t id;
        TZC_TRY(NUR_Shader_DuplicateVariable(function_->shader, &model, &id));
        *outDuplicate = symbolAt(function_->shader, id);
        return TZC_OK;
    }

    // A MOV to the phi's variable. Where a condition leaves the region, a debugger is to find the
    // MOV on the source line of that: what the phi's own line does first may be still to come.
    TZC_ERR addMove(const NUR_Inst* phi, const Region& region, NUR_Inst* after,
                    NUR_Inst** outMove) {
        TZC_TRY(NUR_Function_AddInstructionAfter(function_, NUR_OP_MOV, phi->dest->typeId, after,
                                                 /*keepBlock=*/1, outMove));
        NUR_Operand_Copy((*outMove)->dest, phi->dest);
        (*outMove)->sourceLocation =
            (region.endsInConditionalJump() ? region.last : phi)->sourceLocation;
        return TZC_OK;
    }

    // Makes the source read what `dest` writes, from the duplicate.
    static void read(NUR_Symbol* duplicate, const NUR_Operand* dest, NUR_Operand* source) {
        NUR_Operand_Copy(source, dest);
        NUR_Operand_Change2Src_WShift(source);
        source->symbol = duplicate;
    }

    TZC_ERR turnIntoMove(NUR_Inst* phi, NUR_Symbol* duplicate) {
        NUR_Operand* source;
        TZC_TRY(NUR_Function_NewOperand(function_, &source));
        read(duplicate, phi->dest, source);
        NUR_Inst_SetSource(phi, 0, source);
        phi->opcode = NUR_OP_MOV;
        return TZC_OK;
    }

    NUR_Function* function_;
    std::span<Region> regions_;  // by label id
};

TZC_ERR replacePhis(NUR_Shader* shader) {
    TZC_PMP scratch;
    TZC_ERR err = tzcPMP_Intialize(&scratch, nullptr, 4096, 8, TZC_PMP_POOLED);
    for (NUR_Function* function : functionsOf(shader)) {
        const uint32_t labelCount = std::max(endId(function->labelTable), 1u);
        if (err) break;
        auto* regions = allocArray<Region>(&scratch.mm, labelCount);
        err = regions ? PhiReplacer(function, {regions, labelCount}).run() : TZC_ERR_OUT_OF_MEMORY;
    }
    (void)tzcPMP_Finalize(&scratch);
    return err;
}

}  // namespace

TZC_ERR tzcNUR_TransformFromSpirvSSA(NUR_Shader* shader) {
    TZC_TRY(replacePhis(shader));
    shader->flags &= ~NUR_SHADERFLAG_FRONT_END_SSA;
    dumpIfAsked(shader, "After Transform from Spirv SSA.");
    return TZC_OK;
}

TZC_ERR tzcNUR_TransformToSSA(NUR_Shader* shader) {
    shader->flags |= NUR_SHADERFLAG_SSA;
    return TZC_OK;
}

TZC_ERR tzcNUR_TransformFromSSA(NUR_Shader* shader) {
    if (!NUR_SymAliasTable_IsEmpty(&shader->symAliasTable)) {
        for (NUR_Function* function : functionsOf(shader)) {
            for (NUR_Inst* inst : instsOf(function)) {
                if (inst->opcode == NUR_OP_PHI) {
                    (void)NUR_Function_DeleteInstruction(function, inst);
                    continue;
                }
                (void)_tzcNUR_ReplaceOperandAlias(shader, inst->dest);
                for (NUR_Operand* source : sourcesOf(inst)) {
                    (void)_tzcNUR_ReplaceOperandAlias(shader, source);
                }
            }
        }
        (void)NUR_Shader_DestroySymAliasTable(shader);
    }
    shader->flags &= ~NUR_SHADERFLAG_SSA;
    dumpIfAsked(shader, "After Transform from SSA.");
    return TZC_OK;
}

TZC_ERR _tzcNUR_ReplaceOperandAlias(NUR_Shader* shader, NUR_Operand* operand) {
    if (!operand) return TZC_OK;
    switch (operand->kind) {
        case NUR_OPND_PARAMETERS:
            for (NUR_Operand* arg : argsOf(operand->parameters)) {
                (void)_tzcNUR_ReplaceOperandAlias(shader, arg);
            }
            break;
        case NUR_OPND_TEXLD:
            for (NUR_Operand* modifier : operand->texld) {
                (void)_tzcNUR_ReplaceOperandAlias(shader, modifier);
            }
            break;
        case NUR_OPND_SYMBOL:
            if (auto* alias = NUR_SymAliasTable_GetAlias(&shader->symAliasTable, operand->symbol)) {
                operand->symbol = alias;
            }
            break;
        default:
            break;
    }
    return TZC_OK;
}
