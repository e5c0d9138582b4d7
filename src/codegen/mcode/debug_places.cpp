// Finds from which instruction on a debugger can read each variable in its place.
#include "codegen/mcode/debug_places.h"

#include <algorithm>
#include <span>

#include "codegen/debug_locations.h"
#include "codegen/mcode/translate.h"
#include "nur/code/questions.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/views.h"
#include "support/try.h"
#include "support/vector.h"
#include "tzc/debuginfo.h"
#include "tzc/nur/function.h"
#include "tzc/nur/shader.h"

namespace tzc {
namespace {

// A place is told as one range of pcs, which ends with the code. A loop or a call may lead from an
// assignment back to lower pcs, where the value is there too:
//
//     0        mov    r1, 1
//     1  loop: add    r1, r1, 2
//     2        mov    r2, r1
//     3        branch loop
//
// Behind the assignment to r2 come 3, and then 1 again: r2 has its variable from 1 on. So the range
// begins at the lowest pc that may run behind any assignment to the place. This finds that
// assignment.
class FirstAssignments {
  public:
    FirstAssignments(const TZC_MC_GEN_CONTEXT* ctx, TZC_MM* mm)
        : ctx_(ctx),
          insts_(mm),
          behind_(mm),
          behindCallsOf_(mm),
          toRegisters_(mm),
          toMemory_(mm),
          toElements_(mm) {}

    // The ids of the instructions are their places in this list, since generateMachineCode() has
    // just numbered them.
    TZC_ERR find() {
        for (const NUR_Inst* inst : AllInsts(ctx_->shader)) TZC_TRY(insts_.push(inst));
        TZC_TRY(behind_.resize(insts_.size(), ctx_->pc));
        TZC_TRY(behindCallsOf_.resize(insts_.size(), ctx_->pc));
        while (followWays()) {
        }
        for (const NUR_Inst* inst : insts_) {
            if (inst->opcode == NUR_OP_STORE_S) {
                const NUR_Operand* offset = inst->src[1];
                TZC_TRY(offset->kind == NUR_OPND_IMMEDIATE
                            ? note(toMemory_, offset->immediate / kSlotSize, inst)
                            : toElements_.push(inst));
            } else if (hasHwRegister(inst->dest)) {
                const NUR_Operand* dest = inst->dest;
                // The value may start at another channel of its register than x.
                const uint32_t channels = dest->swizzle << firstHwChannel(dest) & NUR_ENABLE_XYZW;
                for (const uint32_t channel : Channels(channels))
                    TZC_TRY(
                        note(toRegisters_, NUR_CHANNEL_COUNT * dest->hwRegister + channel, inst));
            }
        }
        return TZC_OK;
    }

    // The lowest pc of all that may run behind the instruction, however late.
    uint32_t pcBehind(const NUR_Inst* inst) const { return behind_[inst->id]; }

    // Null where the code assigns nothing.
    const NUR_Inst* firstFor(const TZC_DI_SW_LOCATION& source,
                             const TZC_DI_VARIABLE_LOCATION& place) const {
        const NUR_Inst* first = nullptr;
        if (place.isRegister) {
            for (uint32_t reg = place.regFirst; reg <= place.regLast; ++reg)
                for (const uint32_t channel : Channels(place.channelMask))
                    first =
                        reachingLower(first, at(toRegisters_, NUR_CHANNEL_COUNT * reg + channel));
            return first;
        }
        for (uint32_t offset = place.offsetStart; offset < place.offsetEnd; offset += kSlotSize)
            first = reachingLower(first, at(toMemory_, offset / kSlotSize));
        for (const NUR_Inst* store : toElements_)
            if (isOf(source, store)) first = reachingLower(first, store);
        return first;
    }

  private:
    static constexpr uint32_t kSlotSize = 16;

    // Finds more of what runs behind each instruction; false when there is no more.
    bool followWays() {
        bool isChanged = false;
        const auto lower = [&isChanged](uint32_t& pc, uint32_t other) {
            isChanged |= other < pc;
            pc = std::min(pc, other);
        };
        // Backwards, since most ways lead on. Only loops and functions need another round.
        for (uint32_t i = insts_.size(); i--;) {
            const NUR_Inst* inst = insts_[i];
            uint32_t& behind = behind_[inst->id];
            const auto addWay = [&](uint32_t& pc, const NUR_Inst* next) {
                if (next) lower(pc, std::min(ctx_->entries[next->id].pc, behind_[next->id]));
            };
            if (const NUR_Label* target = jumpTarget(inst)) addWay(behind, target->definition);
            const NUR_Inst* entry =
                inst->opcode == NUR_OP_CALL ? firstInst(NUR_Inst_GetCallee(inst)) : nullptr;
            if (entry) {
                addWay(behind, entry);
                addWay(behindCallsOf_[entry->id], inst->next);
            }
            if (inst->opcode == NUR_OP_RET || !inst->next)
                lower(behind, behindCallsOf_[firstInst(functionOf(inst))->id]);
            else if (inst->opcode != NUR_OP_JMP)
                addWay(behind, inst->next);
        }
        return isChanged;
    }

    // Of two assignments, the one behind which the lower pc may run. Either may be null.
    const NUR_Inst* reachingLower(const NUR_Inst* a, const NUR_Inst* b) const {
        return !a || (b && pcBehind(b) < pcBehind(a)) ? b : a;
    }
    TZC_ERR note(Vector<const NUR_Inst*>& writers, uint32_t place, const NUR_Inst* inst) const {
        if (place >= writers.size()) TZC_TRY(writers.resize(place + 1));
        writers[place] = reachingLower(writers[place], inst);
        return TZC_OK;
    }
    static const NUR_Inst* at(const Vector<const NUR_Inst*>& writers, uint32_t place) {
        return place < writers.size() ? writers[place] : nullptr;
    }
    // Whether the store writes an element of the variable, or a component, that an index chooses.
    // Its value lies in a register of the allocator's, but has kept the variable's symbol.
    static bool isOf(const TZC_DI_SW_LOCATION& source, const NUR_Inst* store) {
        const NUR_Symbol* symbol = store->src[2]->symbol;
        const NUR_Symbol* variable = symbol->kind == NUR_SYM_VIRREG ? variableOf(symbol) : nullptr;
        if (variable) symbol = variable;
        const uint32_t first = firstRegOf(symbol);
        return first <= source.regLast && source.regFirst < std::max(symbol->endVirReg, first + 1);
    }

    const TZC_MC_GEN_CONTEXT* ctx_;
    Vector<const NUR_Inst*> insts_;
    Vector<uint32_t> behind_;         // by instruction, the lowest pc that may run behind it
    Vector<uint32_t> behindCallsOf_;  // by a function's first one, that behind all of its calls
    Vector<const NUR_Inst*> toRegisters_;  // by channel
    Vector<const NUR_Inst*> toMemory_;     // by the slot of a register
    Vector<const NUR_Inst*> toElements_;   // stores to memory that an index chooses
};

// Register allocation has left a mark in endPc, which gets its pc only now.
bool isThereFromStart(const TZC_DI_SW_LOCATION& source, const TZC_DI_HW_LOCATION& location) {
    return !source.isRegister || source.isUniform || location.endPc != kNotYetThere;
}

uint16_t narrow(uint32_t pc) {
    return static_cast<uint16_t>(std::min<uint32_t>(pc, UINT16_MAX));
}

// A variable in memory is in a register before it is stored for the first time. The debugger can
// read it there while that store runs. So a variable that the STORE_S at pc 7 takes from r2 is in
// r2 at pc 7, and in memory from pc 8 on.
TZC_ERR addRegisterOfStore(const TZC_MC_GEN_CONTEXT* ctx, uint16_t variable, uint32_t placeChannels,
                           const NUR_Inst* store) {
    // The register has the value in the same channels as the memory.
    const uint32_t channels = placeChannels & store->dest->swizzle;
    if (!channels) return TZC_OK;
    const uint16_t reg = narrow(store->src[2]->hwRegister);
    const uint16_t pc = narrow(ctx->entries[store->id].pc);
    const bool isAdded = tzcDIAddPlace(
        ctx->shader->debugInfo, variable,
        {.startPc = pc,
         .endPc = pc,
         .place = {
             .isRegister = 1, .regFirst = reg, .regLast = reg, .channelMask = narrow(channels)}});
    return isAdded ? TZC_OK : TZC_ERR_OUT_OF_MEMORY;
}

}  // namespace

TZC_ERR setPcsOfPlaces(const TZC_MC_GEN_CONTEXT* ctx, TZC_MM* mm) {
    TZC_DI_CONTEXT* info = ctx->shader->debugInfo;
    FirstAssignments assignments(ctx, mm);
    TZC_TRY(assignments.find());
    for (uint16_t index = 0; index < info->swLocCount; ++index) {
        const TZC_DI_SW_LOCATION source = info->swLocs[index];
        for (uint16_t i = source.firstHWLoc; i != TZC_DI_NONE; i = info->hwLocs[i].next) {
            const TZC_DI_VARIABLE_LOCATION place = info->hwLocs[i].place;
            const NUR_Inst* first = isThereFromStart(source, info->hwLocs[i])
                                        ? nullptr
                                        : assignments.firstFor(source, place);
            const uint32_t start = first ? assignments.pcBehind(first) : 0;
            info->hwLocs[i].startPc = narrow(start);
            info->hwLocs[i].endPc = narrow(ctx->pc - 1);
            // One store would not have all registers of a variable that takes several.
            const bool isStored = first && !place.isRegister && source.regFirst == source.regLast;
            // If code above the store runs behind it, as in a loop, the memory is told for the
            // store's pc already.
            if (isStored && ctx->entries[first->id].pc + 1 == start) {
                // The new place goes to the front of the list, which this walk has left behind.
                TZC_TRY(addRegisterOfStore(ctx, index, place.channelMask, first));
            }
        }
    }
    return TZC_OK;
}

}  // namespace tzc
