// Chooses the uniforms that move to memory, and gives each its place in a block:
//
//     a uniform that                              goes to memory
//     has NUR_UNIFLAG_ALWAYS_IN_DUB               never; see markRead()
//     has moved in an earlier run                 no more: it stays where it is
//     each thread may index in its own way        always, on chips with B0: these are slow at that
//     came with NUR_UNIFLAG_MOVING_TO_DUBO        always
//     is the application's own, or a constant     while some stage is short of registers
//     is one that the driver computes from, too   the same, when there are no others left
//     is any other                                never: the driver sets it, or nobody reads it
//
// canMove() asks besides whether the driver and the code can do with it at all. Where registers are
// short, uniforms go in the order of their declaration. What an index may run through goes
// together.
//
// The names of flags and functions have DUB (default uniform block) for the constant registers, and
// DUBO and CUBO for the two blocks of memory, #DefaultUBO and #ConstantUBO. AUBO (auxiliary) stands
// for both.
#include "hwpass/uniform_blocks/blocks.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "hwpass/walks.h"
#include "support/try.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

using Item = TZC_GLOBAL_UNIFORM_ITEM;
using State = TZC_DUBO_STATE;

// For the addresses of the two blocks with their bounds, and to spare.
constexpr uint32_t kRobustAddressRegs = 4;

void traceItem(const State* state, uint32_t traceBits, const Item* item) {
    if (isTraced(state, traceBits)) tzcUF_DumpGlobalUniformItem(item);
}

void traceCounts(const State* state, uint32_t traceBits, const char* title,
                 const uint32_t* counts) {
    trace(state, traceBits, "%s%d %d %d %d %d \n", title, counts[0], counts[1], counts[2],
          counts[3], counts[4]);
}

// Null when nothing speaks against blocks for the shader.
const char* reasonToSkip(const State* state, const NUR_Shader* shader) {
    if (optionsLeaveOut(shader->id, state->options->bs, state->options->as))
        return "";  // whoever has set the option knows the reason
    if (NUR_Shader_IsES11(shader) && !tzcHW_HasFeature(state->hw, TZC_HW_B0_REGISTER)) {
        return " because it's not an es20 or above shader";
    }
    const bool isVg = shader->clientKind == NUR_CLIENT_VG || shader->clientApi == NUR_API_VG;
    return isVg ? " because it's an OpenVG shader" : nullptr;
}

bool isApplicable(const State* state) {
    if (!tzcHW_HasFeature(state->hw, TZC_HW_UNIFORM_BLOCKS)) {
        trace(state, TZC_DUBO_TRACE_ANY,
              "DefaultUBO is skipped because TORVE1 is not available:\n");
        return false;
    }
    for (const NUR_Shader* shader : state->table->stageShaders) {
        const char* reason = shader ? reasonToSkip(state, shader) : nullptr;
        if (!reason) continue;
        trace(state, TZC_DUBO_TRACE_ANY, "Default UBO skips shader(id=%d)%s\n", shader->id, reason);
        return false;
    }
    trace(state, TZC_DUBO_TRACE_ANY, "Default UBO starts for program\n");
    return true;
}

// ---- what the stages have, and what they need

// A binding takes registers also in a stage that has no uniform for it.
uint32_t regsKeptForBindings(const NUR_Shader* shader, uint32_t stage,
                             const TZC_PROGRAM_RESOURCE_LAYOUT* layout) {
    if (shader->kind == NUR_SHADER_COMPUTE) stage = TZC_PEP_STAGE_COMPUTE;
    uint32_t count = 0;
    for (const TZC_PROGRAM_DESCRIPTOR_SET& set : std::span(layout->sets, layout->setCount)) {
        for (const auto& [binding, stageMask] : std::span(set.bindings, set.bindingCount)) {
            const uint32_t kind = NUR_ResType_GetBlockAddrUniformKind(binding.type);
            if (stageMask >> stage & 1 &&
                !NUR_Shader_FindUniformByResBinding(shader, kind, &binding, NUR_RESBINDING_ALL,
                                                    nullptr)) {
                count += binding.arraySize;
            }
        }
    }
    return count;
}

void setLimits(State* state, const TZC_PROGRAM_RESOURCE_LAYOUT* layout) {
    const ztHW_CAPS& caps = state->hw->caps;
    forEachStage(state, [&](uint32_t stage, const NUR_Shader* shader) {
        const uint32_t limit = caps.stageConstRegCount[constantStageOf(shader, state->hw)];
        state->maxRegs[stage] = std::min(limit, caps.constRegCount);
        state->reserved[stage] = (isRobust(shader) ? kRobustAddressRegs : 0) +
                                 (layout ? regsKeptForBindings(shader, stage, layout) : 0);
    });
    trace(state, TZC_DUBO_TRACE_LIMITS, "DUBO Initialization\n");
    traceCounts(state, TZC_DUBO_TRACE_LIMITS,
                "Max Default Uniform Block Reg Count: ", state->maxRegs);
}

bool takesRegisters(const NUR_Symbol* uniform) {
    return uniform->kind != NUR_SYM_SAMPLER || uniform->flags & NUR_UNIFLAG_SAMPLER_AS_CONST;
}

void activate(State* state, Item* item) {
    if (!(item->flags & NUR_SYMFLAG_INACTIVE)) return;
    item->flags &= ~NUR_SYMFLAG_INACTIVE;
    state->table->collection.hasActiveUniform = 1;
    traceItem(state, TZC_DUBO_TRACE_ACTIVE, item);
}

// Ties the members of an array of structures together, from the one on that an index starts at.
void joinGroup(const State* state, uint32_t stage, const NUR_Symbol* first) {
    Item* head = itemOf(state->table, stage, first);
    const bool isJoined = head->group != head || head->nextInGroup;
    if (isJoined) return;
    const NUR_Shader* shader = state->table->stageShaders[stage];
    Item* previous = nullptr;
    const uint32_t last = tzcUF_FindLinkedUniformIndex(shader, first->uniform->index);
    for (uint32_t position = first->uniform->index; position <= last; ++position) {
        const NUR_Symbol* member = uniformAt(shader, position);
        if (!member || member->storageClass == NUR_UNIFORM_UNIFORM_STRUCT) continue;
        Item* item = itemOf(state->table, stage, member);
        item->group = head;
        if (previous) previous->nextInGroup = item;
        previous = item;
    }
}

// Notes that the uniform is read, and whether it must stay in its registers: there the driver
// writes what the resource layout has placed, and vision instructions read several of them at once.
void markRead(State* state, uint32_t stage, const NUR_Inst* inst, const NUR_Operand* source) {
    const NUR_Symbol* uniform = source->symbol;
    Item* item = itemOf(state->table, stage, uniform);
    if (uniform->storageClass == NUR_UNIFORM_PUSH_CONSTANT || uniform->descriptorSet != -1 ||
        isVision(inst->opcode)) {
        item->flags |= NUR_UNIFLAG_ALWAYS_IN_DUB;
    }
    if (mayReadNextMember(inst, source)) joinGroup(state, stage, uniform);
    activate(state, item);
}

// Whether the uniform gets registers though no code reads it: the allocator also serves what a
// front end says is used.
bool isKeptUnread(const NUR_Symbol* uniform) {
    const uint32_t kind = uniform->storageClass;
    // The members of a block lie in its memory, and a structure is placed by its members. The spill
    // address has been active from the start.
    const bool hasOwnPlace =
        kind != NUR_UNIFORM_UNIFORM_BLOCK_MEMBER && kind != NUR_UNIFORM_UNIFORM_STRUCT &&
        kind != NUR_UNIFORM_LOCALTIME_CONST && kind != NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS;
    return hasOwnPlace && takesRegisters(uniform) && needsRegisters(uniform);
}

void markActiveUniforms(State* state) {
    trace(state, TZC_DUBO_TRACE_ACTIVE, "Mark active uniforms:\n");
    forEachStage(state, [&](uint32_t stage, const NUR_Shader* shader) {
        for (NUR_Inst* inst : AllInsts(shader)) {
            for (const NUR_Operand* source : AllSources(inst)) {
                if (uniformIn(source) && takesRegisters(source->symbol))
                    markRead(state, stage, inst, source);
            }
        }
    });
    for (Item* item : itemsOf(state->table)) {
        forEachSymbolOf(item, [&](uint32_t, const NUR_Symbol* uniform) {
            if (isKeptUnread(uniform)) activate(state, item);
        });
    }
}

bool isCounted(const Item* item) {
    return !(item->flags & (NUR_SYMFLAG_INACTIVE | kMovedToBlock));
}

template <class Predicate>
bool allSymbolsOf(const Item* item, Predicate holds) {
    bool holdsForAll = true;
    forEachSymbolOf(item,
                    [&](uint32_t, const NUR_Symbol* symbol) { holdsForAll &= holds(symbol); });
    return holdsForAll;
}

// Whether it is a single number, on a chip that has no immediates. Moving it frees nothing, for the
// load needs another such number: the offset.
bool isLoneNumber(const State* state, const Item* item) {
    return !tzcHW_HasFeature(state->hw, TZC_HW_IMMEDIATES) &&
           allSymbolsOf(item, [](const NUR_Symbol* symbol) {
               return symbol->flags & NUR_UNIFLAG_INITIALIZED && isBuiltinType(symbol->typeId) &&
                      builtinType(symbol->typeId).kind == NUR_TYPEKIND_SCALAR;
           });
}

// What has moved in an earlier run keeps its place.
void countDemand(State* state) {
    for (Item* item : itemsOf(state->table)) {
        const bool isNumber = isLoneNumber(state, item);
        forEachSymbolOf(item, [&](uint32_t stage, const NUR_Symbol* uniform) {
            if (isCounted(item)) {
                (isNumber ? state->numberCount : state->regCount)[stage] += item->regCount;
            }
            if (!(item->flags & kMovedToBlock)) return;
            TZC_DUBO_BLOCK* block = blockOf(state, item);
            item->offset = static_cast<uint32_t>(uniform->uniform->offset);
            block->byteSize = std::max(block->byteSize, item->offset + item->byteSize);
            ++block->memberCount[stage];
        });
    }
    traceCounts(state, TZC_DUBO_TRACE_DEMAND, "Default Uniform Block Reg Count: ", state->regCount);
}

// ---- choosing

// The uniform array that the instruction reads by an index that may differ between threads:
//
//     LDARR t, u, i      that of the LDARR, unless i is the same for all threads
//     ADD   t, v, u[i]   that of the last such operand. Lowered code has none.
//
// With TZC_DUBO_MOVE_INDEXED_OPERANDS only the second kind counts.
const NUR_Symbol* indexedUniformOf(const NUR_Inst* inst, uint32_t heuristics) {
    if (inst->opcode == NUR_OP_LDARR) {
        const NUR_Operand* index = inst->src[1];
        // A float is an index only on chips without B0, where arrays move when an option says so.
        const bool isSameForAll = index->flags & NUR_OPNDFLAG_UNIFORM_INDEX &&
                                  !(typeInfo(index).flags & NUR_BUILTIN_FLOAT);
        const bool counts = !isSameForAll && !(heuristics & TZC_DUBO_MOVE_INDEXED_OPERANDS);
        return counts ? uniformIn(inst->src[0]) : nullptr;
    }
    const NUR_Symbol* last = nullptr;
    for (const NUR_Operand* source : sourcesOf(inst)) {
        if (uniformIn(source) && hasRunTimeIndex(source)) last = source->symbol;
    }
    return last;
}

// A chip with the address register B0 indexes constant registers slowly where threads differ.
void collectIndexedUniforms(State* state) {
    uint32_t& heuristics = state->options->heuristics;
    if (tzcHW_HasFeature(state->hw, TZC_HW_B0_REGISTER)) heuristics |= TZC_DUBO_MOVE_INDEXED_ARRAYS;
    if (!(heuristics & (TZC_DUBO_MOVE_INDEXED_OPERANDS | TZC_DUBO_MOVE_INDEXED_ARRAYS))) return;
    trace(state, TZC_DUBO_TRACE_INDEXED, "Collect indirectly accessed uniforms:\n");
    forEachStage(state, [&](uint32_t stage, const NUR_Shader* shader) {
        for (const NUR_Inst* inst : AllInsts(shader)) {
            const NUR_Symbol* uniform = indexedUniformOf(inst, heuristics);
            if (!uniform || uniform->kind != NUR_SYM_UNIFORM) continue;
            Item* item = itemOf(state->table, stage, uniform);
            if (item->flags & (kMovedToBlock | NUR_UNIFLAG_ALWAYS_IN_DUB)) continue;
            item->flags |= NUR_UNIFLAG_MOVING_TO_DUBO;
            traceItem(state, TZC_DUBO_TRACE_INDEXED, item);
        }
    });
}

template <class Predicate>
bool allOfGroup(const Item* item, Predicate holds) {
    for (const Item* member = item->group; member; member = member->nextInGroup)
        if (!holds(member)) return false;
    return true;
}

// Whether the driver can put it into a block, and the code load it from there. The member of a
// block that code names is one that lives in registers.
bool canMoveAlone(const Item* item) {
    return !(item->flags &
             (kMovedToBlock | NUR_UNIFLAG_ALWAYS_IN_DUB | NUR_UNIFLAG_ATOMIC_COUNTER)) &&
           allSymbolsOf(item, [](const NUR_Symbol* symbol) {
               return symbol->kind == NUR_SYM_UNIFORM && _tzcUF_GetUniformElementType(symbol) &&
                      (symbol->storageClass == NUR_UNIFORM_PLAIN ||
                       symbol->storageClass == NUR_UNIFORM_UNIFORM_BLOCK_MEMBER);
           });
}

// Constants lie closer together in their block than an index through a group counts.
bool canMove(const Item* item) {
    const bool isAlone = !item->group->nextInGroup;
    return allOfGroup(item, [isAlone](const Item* member) {
        return canMoveAlone(member) && (isAlone || !(member->flags & NUR_UNIFLAG_INITIALIZED));
    });
}

// Whether moving it may free registers. That is asked of the application's own uniforms and of all
// constants: what the driver sets by itself stays in registers unless an index has forced it out.
// So does what it computes other uniforms from (LTC), as long as any others are left.
bool mayFreeRegisters(const State* state, const Item* item) {
    const uint32_t heuristics = state->options->heuristics;
    const uint32_t ofLtc = state->isOutOfOthers ? 0u : uint32_t{NUR_UNIFLAG_USED_IN_LTC};
    return isCounted(item) && !isLoneNumber(state, item) &&
           allSymbolsOf(item, [=](const NUR_Symbol* symbol) {
               const bool isConstant = symbol->flags & NUR_UNIFLAG_INITIALIZED;
               const uint32_t unwanted =
                   isConstant ? TZC_DUBO_ONLY_VARIABLES : TZC_DUBO_ONLY_CONSTANTS;
               const uint32_t ofDriver =
                   NUR_SYMFLAG_BUILTIN | ofLtc | (isConstant ? 0 : NUR_SYMFLAG_COMPILER_GEN);
               return symbol->storageClass == NUR_UNIFORM_PLAIN && !(symbol->flags & ofDriver) &&
                      !(heuristics & unwanted);
           });
}

bool _tzcUF_IsDUBOCandidate(const State* state, const Item* item) {
    return canMove(item) &&
           allOfGroup(item, [=](const Item* member) { return mayFreeRegisters(state, member); });
}

void setFlag(Item* item, uint32_t flag) {
    forEachSymbolOf(item,
                    [flag](uint32_t, NUR_Symbol* symbol) { NUR_Symbol_SetFlag(symbol, flag); });
    item->flags |= flag;
}
void _tzcUF_MarkItemMovedToDUBO(Item* item) {
    setFlag(item, NUR_UNIFLAG_MOVED_TO_DUBO);
}
void _tzcUF_MarkItemMovedToCUBO(Item* item) {
    setFlag(item, NUR_UNIFLAG_MOVED_TO_CUBO);
}

void _tzcUF_SetItemOffset(Item* item, uint32_t offset) {
    forEachSymbolOf(item, [offset](uint32_t, NUR_Symbol* symbol) {
        symbol->uniform->offset = static_cast<int32_t>(offset);
    });
    item->offset = offset;
}

void moveOne(State* state, Item* item) {
    TZC_DUBO_BLOCK* block = blockOf(state, item);
    forEachSymbolOf(item, [&](uint32_t stage, const NUR_Symbol*) {
        if (isCounted(item)) state->regCount[stage] -= item->regCount;
        if (!tzcHW_HasFeature(state->hw, TZC_HW_IMMEDIATES))
            state->numberCount[stage] += item->regCount;  // the offsets of its loads
        ++block->memberCount[stage];
    });
    block == &state->cubo ? _tzcUF_MarkItemMovedToCUBO(item) : _tzcUF_MarkItemMovedToDUBO(item);
    _tzcUF_SetItemOffset(item, (block->byteSize + 3) & ~3u);
    block->byteSize = item->offset + item->byteSize;
    traceItem(state, TZC_DUBO_TRACE_PICKING, item);
}

void _tzcUF_MoveUniformToUBO(State* state, Item* item) {
    for (Item* member = item->group; member; member = member->nextInGroup) moveOne(state, member);
}

// Where each stage is in the list of items. No item becomes a candidate during the walk, so once is
// enough.
struct StageWalk {
    TZC_UL_ITERATOR position;
    Item* next;  // null when the stage has no more to give
};

// The registers for addresses of blocks that the stage has come to need. With robust access they
// have their room in `reserved`.
uint32_t blockAddressesOf(const State* state, uint32_t stage) {
    return !!state->dubo.memberCount[stage] + !!state->cubo.memberCount[stage];
}

// The stage that must give up a uniform, of those that have one left: the one that exceeds its own
// limit the most. If none does, but the stages share registers and need too many together, it is
// the one that needs the most. kUniformStageCount when all fits, or nobody has any.
uint32_t fullestStage(const State* state, std::span<const StageWalk> walks) {
    uint32_t mostOverLimit = kUniformStageCount, largest = kUniformStageCount;
    int64_t excess = 0, largestDemand = 0, total = 0;
    forEachStage(state, [&](uint32_t stage, const NUR_Shader* shader) {
        const int64_t addresses = blockAddressesOf(state, stage);
        const uint32_t numberRegs =
            (state->numberCount[stage] + NUR_CHANNEL_COUNT - 1) / NUR_CHANNEL_COUNT;
        const int64_t demand = state->regCount[stage] + numberRegs + addresses;
        total += demand;
        if (!walks[stage].next) return;
        const int64_t own = demand - (isRobust(shader) ? addresses : 0) + state->reserved[stage] +
                            state->options->const_reg_reservation - state->maxRegs[stage];
        if (own > excess) std::tie(mostOverLimit, excess) = std::pair(stage, own);
        if (demand > largestDemand) std::tie(largest, largestDemand) = std::pair(stage, demand);
    });
    if (mostOverLimit != kUniformStageCount) return mostOverLimit;
    const bool sharesRegisters = tzcHW_HasFeature(state->hw, TZC_HW_UNIFIED_CONST_REGS);
    return sharesRegisters && total > state->hw->caps.unifiedConstCount ? largest
                                                                        : kUniformStageCount;
}

void moveUntilAllFits(State* state) {
    StageWalk walks[kUniformStageCount];
    for (auto& [position, next] : walks) {
        tzcUF_InitGlobalUniformIterator(&position, state->table);
        next = tzcUF_GetFirstGlobalUniform(&position);
    }
    for (uint32_t stage; (stage = fullestStage(state, walks)) != kUniformStageCount;) {
        auto& [position, next] = walks[stage];
        Item* item = std::exchange(next, tzcUF_GetNextGlobalUniform(&position));
        if (symbolInStage(item, stage) && _tzcUF_IsDUBOCandidate(state, item)) {
            _tzcUF_MoveUniformToUBO(state, item);
        }
    }
}

void pickUniforms(State* state) {
    const uint32_t heuristics = state->options->heuristics;
    trace(state, TZC_DUBO_TRACE_PICKING, "Picked pre-decided uniforms:\n");
    for (Item* item : itemsOf(state->table)) {
        if (item->flags & NUR_UNIFLAG_MOVING_TO_DUBO && canMove(item))
            _tzcUF_MoveUniformToUBO(state, item);
    }
    trace(state, TZC_DUBO_TRACE_PICKING, "Pick uniforms with heuristic %x:\n", heuristics);
    if (heuristics & TZC_DUBO_MOVE_ALL) {
        for (Item* item : itemsOf(state->table)) {
            if (_tzcUF_IsDUBOCandidate(state, item)) _tzcUF_MoveUniformToUBO(state, item);
        }
    } else if (heuristics & TZC_DUBO_MOVE_UNTIL_ALL_FITS) {
        moveUntilAllFits(state);
        state->isOutOfOthers = true;
        moveUntilAllFits(state);
    }
    trace(state, TZC_DUBO_TRACE_PICKING, "DUBO byte size: %d\n", state->dubo.byteSize);
    trace(state, TZC_DUBO_TRACE_PICKING, "CUBO byte size: %d\n", state->cubo.byteSize);
}

}  // namespace

TZC_ERR tzcUF_CreateDefaultUBO(TZC_GLOBAL_UNIFORM_TABLE* table, const TZC_HW_CONFIG* hw,
                               const TZC_PROGRAM_RESOURCE_LAYOUT* layout, TZC_DUBO_OPTIONS* options,
                               bool* outChanged) {
    State state = {.table = table, .hw = hw, .options = options};
    if (!isApplicable(&state)) return TZC_OK;
    setLimits(&state, layout);
    markActiveUniforms(&state);
    if (!table->collection.hasActiveUniform) {
        trace(&state, TZC_DUBO_TRACE_ANY,
              "Default UBO ends for program because there is no active uniform\n");
        return TZC_OK;
    }
    countDemand(&state);
    collectIndexedUniforms(&state);
    pickUniforms(&state);
    if (!state.dubo.byteSize && !state.cubo.byteSize) return TZC_OK;

    *outChanged = true;
    TZC_TRY(makeBlocks(&state));
    for (uint32_t stage = 0; stage < kUniformStageCount; ++stage) {
        if (state.dubo.memberCount[stage] || state.cubo.memberCount[stage]) {
            TZC_TRY(_tzcUF_CreateUBOLoads(&state, stage));
        }
    }
    return TZC_OK;
}
