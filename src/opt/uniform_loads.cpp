// Joins loads from a uniform block: what lies in the same 16 bytes is loaded at once. No shader
// writes such a block, so an earlier load may bring what later ones ask for.
//
//     LOAD  x, block, 0              LOAD  t.xyz, block, 0
//     ADD   y, x, 1                  MOV   x, t.x
//     LOAD  z, block, 8              ADD   y, x, 1
//                                    MOV   z, t.z
//
// Copy propagation removes the moves.
#include "analysis/dominators.h"
#include "nur/emitter.h"
#include "opt/common/code.h"
#include "opt/common/trace.h"
#include "opt/passes.h"
#include "support/map.h"

using namespace tzc;

namespace {

constexpr uint32_t kSlotSize = 16;  // in bytes
constexpr uint32_t kWordSize = 4;
// How far a value may be loaded ahead of the place that asks for it, in instructions.
constexpr uint32_t kFarthest = 256;

// Whether it takes whole words from one row of 16 bytes, known by now, into the first channels of a
// register that holds them bit by bit.
bool isCandidate(const NUR_Inst* inst) {
    if (!readsUniformBlock(inst) || inst->isPacked || inst->isKept) return false;
    const NUR_Operand* dest = inst->dest;
    const NUR_Operand* offset = inst->src[1];
    const uint32_t count = channelCount(dest->swizzle);
    return !isModifiedOrShifted(dest) && hasPlainType(dest) && isHighp(dest) &&
           builtinType(scalarTypeOf(dest->typeId)).byteSize == kWordSize &&
           dest->swizzle == (1u << count) - 1 && !isIndexed(inst->src[0]) &&
           !isModifiedOrShifted(inst->src[0]) && offset->kind == NUR_OPND_IMMEDIATE &&
           !isModifiedOrShifted(offset) && offset->immediate % kWordSize == 0 &&
           offset->immediate % kSlotSize + count * kWordSize <= kSlotSize;
}

// The channels that the load takes of its 16 bytes.
uint32_t channelsOf(const NUR_Inst* load) {
    return load->dest->swizzle << load->src[1]->immediate % kSlotSize / kWordSize;
}

class Joiner {
  public:
    explicit Joiner(TZC_MM* mm) : loads_(mm), groups_(mm), newest_(mm), dominance_(mm) {}

    TZC_ERR run(NUR_Function* function) {
        loads_.clear();
        groups_.clear();
        newest_.clear();
        knowsDominance_ = false;
        uint32_t place = lastCall_ = 0;
        for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function))) {
            if (!block->first) continue;
            for (NUR_Inst* inst : instsOf(block)) {
                ++place;
                if (isCall(inst)) lastCall_ = place;
                if (isCandidate(inst)) TZC_TRY(add(inst, place));
            }
        }
        for (Group& group : groups_) {
            if (group.isWorthIt) TZC_TRY(loadTogether(group));
        }
        for (const Load& load : loads_) {
            if (groups_[load.group].isWorthIt) becomeCopy(load.inst, groups_[load.group].value);
        }
        return TZC_OK;
    }

    bool isChanged() const { return isChanged_; }

  private:
    // Loads from the same 16 bytes.
    struct Group {
        NUR_Inst* first;
        uint32_t place;     // of the first, in the code
        uint32_t channels;  // that any of them takes
        // Integers if any of them loads such: where denormal numbers are not kept, a load of floats
        // makes small integers 0.
        uint32_t scalar;
        bool isWorthIt;  // TZC_LCSE would not find that they are the same
        Value value;     // of the one load for them all
    };
    struct Load {
        NUR_Inst* inst;
        uint32_t group;
    };

    TZC_ERR add(NUR_Inst* load, uint32_t place) {
        const uint32_t scalar = scalarTypeOf(load->dest->typeId);
        // The uniform that holds the block's address, the 16 bytes, the channel of the address.
        const NUR_Operand* block = load->src[0];
        const uint64_t key = uint64_t{block->symbol->id} << 32 |
                             load->src[1]->immediate / kSlotSize << 2 |
                             nurSwizzleChannel(block->swizzle, 0);
        const uint32_t* known = newest_.find(key);
        bool isJoined = known && place - groups_[*known].place <= kFarthest;
        if (isJoined) TZC_TRY(isAlwaysBefore(groups_[*known].first, load, &isJoined));
        if (isJoined) {
            Group& group = groups_[*known];
            group.isWorthIt |=
                channelsOf(load) != channelsOf(group.first) || lastCall_ > group.place;
            group.channels |= channelsOf(load);
            if (builtinType(group.scalar).flags & NUR_BUILTIN_FLOAT) group.scalar = scalar;
            return loads_.push({load, *known});
        }
        TZC_TRY(newest_.set(key, groups_.size()));
        TZC_TRY(loads_.push({load, groups_.size()}));
        return groups_.push({load, place, channelsOf(load), scalar, false, {}});
    }

    TZC_ERR isAlwaysBefore(const NUR_Inst* above, const NUR_Inst* inst, bool* outIs) {
        *outIs = above->block == inst->block;
        if (*outIs) return TZC_OK;
        if (!std::exchange(knowsDominance_, true))
            TZC_TRY(dominance_.find(cfgOf(functionOf(inst))));
        *outIs = dominance_.holds(above->block, inst->block);
        return TZC_OK;
    }

    TZC_ERR loadTogether(Group& group) {
        isChanged_ = true;
        const NUR_Inst* first = group.first;
        Emitter code = Emitter::before(group.first);
        group.value = code.op(NUR_OP_LOAD, vectorType(group.scalar, std::bit_width(group.channels)),
                              {first->src[0], first->src[1]->immediate / kSlotSize * kSlotSize});
        return code.finish();
    }

    static void becomeCopy(NUR_Inst* load, const Value& value) {
        const uint32_t from = std::countr_zero(channelsOf(load));
        const uint32_t last = NUR_CHANNEL_W;
        becomeMove(load, /*keptSource=*/0);
        value.as(load->dest->typeId)
            .withSwizzle(NUR_SWIZZLE(from, std::min(from + 1, last), std::min(from + 2, last),
                                     std::min(from + 3, last)))
            .storeIn(load->src[0]);
    }

    Vector<Load> loads_;
    Vector<Group> groups_;
    Map<uint64_t, uint32_t> newest_;  // of each 16 bytes
    Dominance dominance_;
    bool knowsDominance_ = false;
    uint32_t lastCall_ = 0;  // its place
    bool isChanged_ = false;
};

}  // namespace

void TZC_JOINLOADS_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags = TZC_PASS_NEEDS_CFG;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask = TZC_PASS_LEVEL_LOW;
    property->optionKind = TZC_OPTION_LCSE;
}

// Robust access compares each load with the end of the block, and a debugger wants it on its line.
uint32_t TZC_JOINLOADS_NeedRun(TZC_PASS_WORKER* worker) {
    uint32_t count = 0;
    return optionsOf<TZC_LCSE_OPTIONS>(worker)->opts & TZC_LCSE_OPT_LOADS && !isDebugging() &&
           !(worker->compileParam->compileFlags & TZC_COMPILE_ROBUST_ACCESS) &&
           anyInst(shaderOf(worker),
                   [&](const NUR_Inst* inst) { return isCandidate(inst) && ++count > 1; });
}

TZC_ERR TZC_JOINLOADS_Perform(TZC_PASS_WORKER* worker) {
    Joiner joiner(worker->mm);
    for (NUR_Function* function : functionsOf(shaderOf(worker))) TZC_TRY(joiner.run(function));
    if (joiner.isChanged()) report(worker, TZC_PASS_SPOILS_DEF_USE);
    Trace(worker).dump(0, "After joining loads.");
    return TZC_OK;
}
