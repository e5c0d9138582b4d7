// Local vectorization packs narrow work of one block into fewer, wider instructions:
//
//     ADD  t.x, a.x, b.x            ADD  t.xy, a.xy, b.xy
//     ADD  u.x, a.y, b.y
//     MUL  v.x, t.x, u.x            MUL  v.x,  t.x,  t.y
//
// Each block goes through these steps:
//
//     1. Vectors that are put together twice are read from one place (gathered.cpp).
//     2. The instructions are sorted into groups of one opcode.
//     3. Each instruction is tried with the next few of its group (pair.cpp). One merge may open
//        the way for another, so there can be a second round.
//     4. A last round also moves what is in the way (writers.cpp).
//     5. Sums meet differences, as a MAD whose factors are 1 and -1:
//
//     ADD  t.xy, a.xy, b.xy         MAD  t, b.xyxy, (1, 1, -1, -1), a.xyxy
//     SUB  u.xy, a.xy, b.xy
#include "opt/vectorize/vectorize.h"

#include "config/chip.h"
#include "opt/common/trace.h"
#include "opt/passes.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// ---- which instructions are tried

// Whether it writes an output of a whole patch, which stays as it is.
bool TZC_VEC_DefIsPerPatch(const TZC_VEC& vec, const NUR_Inst* inst) {
    const uint32_t def =
        findDef(vec.chains.du, inst, regOf(inst->dest), firstChannel(inst->dest->swizzle));
    return def != NUR_NONE && defAt(vec.chains.du, def)->flags & TZC_DEF_PER_PATCH;
}

// Whether the chip does it one channel at a time, so that a wider one would be taken apart again.
bool takesAnInstPerChannel(const TZC_VEC& vec, const NUR_Inst* inst) {
    const uint32_t typeId = scalarTypeOf(inst->dest->typeId);
    const bool isWhole = typeId == NUR_TYPE_INT || typeId == NUR_TYPE_UINT;
    switch (inst->opcode) {
        case NUR_OP_I2F:
        case NUR_OP_F2I:
        case NUR_OP_F2IRND:
        case NUR_OP_AND_BITWISE:
        case NUR_OP_OR_BITWISE:
        case NUR_OP_XOR_BITWISE:
        case NUR_OP_NOT_BITWISE:
        case NUR_OP_LSHIFT:
        case NUR_OP_RSHIFT:
        case NUR_OP_ROTATE:
            return tzcHW_HasFeature(vec.hw, TZC_HW_INT_TYPE_FIELD);
        case NUR_OP_ADD:
            return isWhole && tzcHW_HasFeature(vec.hw, TZC_HW_INT_TYPE_FIELD);
        case NUR_OP_MUL:
        case NUR_OP_MULHI:
        case NUR_OP_MAD:
            return isWhole;
        default:
            return false;
    }
}

bool isCandidate(const TZC_VEC& vec, NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    // Divisions go one channel at a time. DIV has the flag that says so, and MOD has not.
    if (!hasRegNumber(inst->dest) || inst->dest->swizzle == NUR_ENABLE_XYZW ||
        !inst->dest->swizzle || opcode == NUR_OP_MOD || opcodeInfo(opcode).flags & NUR_OPF_SCALAR ||
        !(worksByChannel(inst) || opcode == NUR_OP_LDARR) || inst->isPacked || inst->isKept) {
        return false;
    }
    bool isPlain = true;
    forEachOperand(inst, [&](const NUR_Operand* operand) {
        isPlain &=
            hasPlainType(operand) && !hasRunTimeIndex(operand) && !vec.chains.hidden.has(operand);
    });
    return isPlain &&
           !vec.chains.hidden.has(opcode == NUR_OP_LDARR ? regsRead(inst, inst->src[0]) : Regs{}) &&
           !TZC_VEC_DefIsPerPatch(vec, inst);
}

// Whether the chip does several at once, or at least one of those that read the result: these can
// only be merged if their sources are. Which instructions further down the block are worth merging
// is known by now.
bool isWorthMerging(const TZC_VEC& vec, NUR_Inst* inst) {
    if (!takesAnInstPerChannel(vec, inst)) return true;
    return vec.chains.anyUse(inst, [&](Use use) {
        if (use.isOutput()) return false;
        if (isInSameBlock(inst, use.inst) && use.inst->id > inst->id)
            return bool{vec.isGrouped[use.inst->id]};
        return worksByChannel(use.inst) && !takesAnInstPerChannel(vec, use.inst);
    });
}

// The candidates with one opcode, in the order of the block.
using Group = std::span<NUR_Inst*>;

// Of one block. What they hold is in `candidates`.
struct Groups {
    explicit Groups(TZC_MM* mm) : all(mm), candidates(mm), sumsAndDifferences(mm) {}

    Vector<Group> all;  // in the order in which their opcodes first occur
    Vector<NUR_Inst*> candidates;
    Vector<NUR_Inst*> sumsAndDifferences;  // of joinSumsAndDifferences()
};

TZC_ERR formGroups(TZC_VEC& vec, const TZC_BASIC_BLOCK* block, Groups& groups) {
    Vector<NUR_Inst*>& candidates = groups.candidates;
    candidates.clear();
    groups.all.clear();
    for (NUR_Inst* inst = block->last;; inst = inst->prev) {
        if (isCandidate(vec, inst) && isWorthMerging(vec, inst)) {
            vec.isGrouped[inst->id] = true;
            TZC_TRY(candidates.push(inst));
        }
        if (inst == block->first) break;
    }
    std::ranges::sort(candidates, {}, [](const NUR_Inst* inst) {
        return std::pair<uint32_t, uint32_t>(inst->opcode + 0u, inst->id + 0u);
    });
    for (NUR_Inst** first = candidates.begin(); first != candidates.end();
         first += groups.all.back().size()) {
        const auto isOther = [first](const NUR_Inst* inst) {
            return inst->opcode != (*first)->opcode;
        };
        TZC_TRY(groups.all.push(Group(first, std::find_if(first, candidates.end(), isOther))));
    }
    std::ranges::sort(groups.all, {}, [](Group group) { return group[0]->id + 0u; });
    return TZC_OK;
}

// ---- one group

void erase(Group& group, size_t index) {
    std::shift_left(group.begin() + static_cast<ptrdiff_t>(index), group.end(), 1);
    group = group.first(group.size() - 1);
}

TZC_ERR vectorizeGroup(TZC_VEC& vec, Group& group) {
    // Results of instructions that stand further apart would wait for each other in registers. So
    // each is tried with a few others only, however large the group.
    const uint32_t reach = vec.movesWriters ? 16 : 32;
    for (size_t i = 0; i < group.size(); ++i) {
        for (size_t j = i + 1; j < group.size();) {
            if (group[j]->id > group[i]->id + reach) break;
            // A writer may have moved in front of those that were before it.
            if (vec.movesWriters && comesBefore(group[j], group[i])) std::swap(group[i], group[j]);
            Outcome outcome;
            TZC_TRY(tryPair(vec, group[i], group[j], j == i + 1, &outcome));
            if (outcome == Outcome::kApart) {
                ++j;
            } else if (outcome == Outcome::kAtA) {
                erase(group, j);
            } else {
                // A goes on from B's place. Those between the two lose their turn as A in this
                // round.
                group[j] = group[i];
                erase(group, i);
                i = j - 1;
            }
        }
    }
    return TZC_OK;
}

// Merges sums with differences, such as `place + step` with `place - step`. Each has met its own
// kind by then.
TZC_ERR joinSumsAndDifferences(TZC_VEC& vec, Groups& groups) {
    const auto groupOf = [&groups](uint32_t opcode) {
        return std::ranges::find_if(groups.all,
                                    [opcode](Group group) { return group[0]->opcode == opcode; });
    };
    const auto sums = groupOf(NUR_OP_ADD), differences = groupOf(NUR_OP_SUB);
    if (sums == groups.all.end() || differences == groups.all.end()) return TZC_OK;
    Vector<NUR_Inst*>& both = groups.sumsAndDifferences;
    both.clear();
    for (const Group group : {*sums, *differences}) {
        for (NUR_Inst* inst : group) {
            // The factors take the constant register that an instruction may read.
            if (scalarTypeOf(inst->dest->typeId) == NUR_TYPE_FLOAT &&
                std::ranges::all_of(sourcesOf(inst), hasRegNumber))
                TZC_TRY(both.push(inst));
        }
    }
    std::ranges::sort(both, comesBefore);
    Group group(both.begin(), both.end());
    return vectorizeGroup(vec, group);
}

TZC_ERR vectorizeBlock(TZC_VEC& vec, const TZC_BASIC_BLOCK* block, Groups& groups) {
    // In a block of many kinds of work, one merge often opens the way for another.
    constexpr uint32_t kGroupsForOneRound = 4;
    TZC_TRY(shareGathered(vec, block));
    TZC_TRY(formGroups(vec, block, groups));
    for (uint32_t rounds = groups.all.size() > kGroupsForOneRound ? 2 : 1; rounds; --rounds) {
        const uint32_t changesBefore = vec.changeCount;
        for (Group& group : groups.all) TZC_TRY(vectorizeGroup(vec, group));
        if (vec.changeCount == changesBefore) break;
    }
    vec.movesWriters = true;
    for (Group& group : groups.all) TZC_TRY(vectorizeGroup(vec, group));
    TZC_TRY(joinSumsAndDifferences(vec, groups));
    vec.movesWriters = false;
    return TZC_OK;
}

// ---- the pass

// Marks the registers that vision instructions write with NUR_SYMFLAG_UNDEFINED, which here means
// that they are packed with nothing else. Notes what may be read by an index.
TZC_ERR TZC_VEC_Prepare(TZC_VEC& vec) {
    for (NUR_Inst* inst : AllInsts(vec.shader)) {
        if (isVision(inst) && inst->dest->kind == NUR_OPND_SYMBOL)
            inst->dest->symbol->flags |= NUR_SYMFLAG_UNDEFINED;
        const Regs array = inst->opcode == NUR_OP_LDARR ? regsRead(inst, inst->src[0]) : Regs{};
        if (!array) continue;
        const uint32_t end = array.first + array.count;
        if (vec.readByIndex.size() < end) TZC_TRY(vec.readByIndex.resize(end));
        for (uint32_t reg = array.first; reg < end; ++reg) vec.readByIndex[reg] |= array.channels;
    }
    return TZC_OK;
}

}  // namespace

void TZC_VEC_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags = TZC_PASS_NEEDS_CFG | TZC_PASS_NEEDS_DU_CHAINS;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask = TZC_PASS_LEVEL_LOW;
    property->optionKind = TZC_OPTION_VEC;
}

// For the legacy code generator only the peephole optimiser vectorizes. While code is debugged,
// what a line computes stays there.
uint32_t TZC_VEC_NeedRun(TZC_PASS_WORKER* worker) {
    const auto* options = optionsOf<TZC_VEC_OPTIONS>(worker);
    if (!usesFullLinker(hwConfigOf(worker)) || isDebugging() ||
        optionsLeaveOut(shaderOf(worker)->id, options->bs, options->as)) {
        return 0;
    }
    bool isSeen[NUR_OP_MAXOPCODE] = {};
    return Trace(worker).isWatched() || anyInst(shaderOf(worker), [&](const NUR_Inst* inst) {
               const uint32_t opcode =
                   inst->opcode == NUR_OP_SUB ? uint32_t{NUR_OP_ADD} : inst->opcode;
               return hasRegNumber(inst->dest) && inst->dest->swizzle != NUR_ENABLE_XYZW &&
                      std::exchange(isSeen[opcode], true);
           });
}

TZC_ERR TZC_VEC_Perform(TZC_PASS_WORKER* worker) {
    TZC_VEC vec(worker);
    const Trace trace(worker);
    TZC_TRY(vec.chains.open());
    TZC_TRY(TZC_VEC_Prepare(vec));
    trace.dump(0, "Before local vectorization");
    TZC_TRY(vec.isGrouped.resize(NUR_Shader_GetTotalInstCount(vec.shader)));
    Groups groups(worker->mm);
    for (NUR_Function* function : functionsOf(vec.shader)) {
        vec.shader->currentFunction = function;
        for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function)))
            if (block->instCount > 1) TZC_TRY(vectorizeBlock(vec, block, groups));
    }
    if (vec.changeCount) vec.chains.close();
    trace.dump(0, "After local vectorization");
    return TZC_OK;
}
