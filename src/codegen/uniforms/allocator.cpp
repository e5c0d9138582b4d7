// How a uniform finds its place in all ways of allocating, and the plain way: one shader's uniforms
// in the order of their list, each into the lowest register that has room.
//
//     A uniform that                               gets
//     lies in memory, or is placed by its parts    nothing: _tzcUA_GetAllocatableUniform()
//     is a texture that somebody wants             sampler slots: _tzcUA_PlaceSampler()
//     is any other that somebody wants             registers: _tzcUA_PlaceUniformGroup()
//     nobody wants                                 nothing, and is marked as inactive
//
// The uniforms of one struct are a group, which lies side by side.
//
// Not only code wants uniforms. Each of these flags says who does, and what that one needs:
//
//                               who wants it                             a texture  any other
//     USED                      code that reads it                       slots      registers
//     (hasLayoutBinding())      the resource layout                      slots      registers
//     IMPLICITLY_USED           an index that runs through its struct,              registers
//                               or its struct in another stage
//     USED_IN_TEXTURE_SIZE      code that asks for its size              slots
//     USED_IN_LTC               the driver: it computes with the value   slots      to be active
//     FORCED_ACTIVE             the driver                                          to be active
//
// needsSlots() and needsRegisters() ask for what stands in these columns.
#include "codegen/uniforms/allocator.h"

#include <algorithm>
#include <functional>

#include "hwpass/walks.h"
#include "nur/res_alloc.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

// ---- who needs what

// Whether the uniform may have registers or slots at all, read or not. A block lies in memory, and
// its address in a register. Its members have registers where the chip cannot read it there, and
// with BlockPlace::kMixed those that a front end has marked for them (DUB are the registers). Then
// the block's address is left alone unless code reads it.
bool _tzcUA_GetAllocatableUniform(const NUR_Symbol* symbol, BlockPlace blocks) {
    if (!symbol || symbol->storageClass >= NUR_UNIFORM_KIND_COUNT) return false;
    switch (symbol->storageClass) {
        case NUR_UNIFORM_UNIFORM_STRUCT:  // its members are uniforms of their own
        case NUR_UNIFORM_LOCALTIME_CONST:
            return false;
        case NUR_UNIFORM_UNIFORM_BLOCK_ADDR:
            return blocks == BlockPlace::kMemory || symbol->flags & NUR_UNIFLAG_USED;
        case NUR_UNIFORM_UNIFORM_BLOCK_MEMBER:
            return blocks == BlockPlace::kRegisters ||
                   (blocks == BlockPlace::kMixed && symbol->flags & NUR_UNIFLAG_MOVED_TO_DUB);
        default:
            return !(symbol->flags & (NUR_UNIFLAG_MOVED_TO_DUBO | NUR_UNIFLAG_MOVED_TO_CUBO));
    }
}

// A sampler_t of OpenCL is a number that the code reads, and lies in a register.
bool _tzcUA_IsSamplerUniform(const NUR_Symbol* symbol) {
    const NUR_BuiltinTypeInfo& type = innermostType(shaderOf(symbol), symbol->typeId);
    return type.kind == NUR_TYPEKIND_SAMPLER && type.typeId != NUR_TYPE_SAMPLER_T;
}

uint32_t tzc::usedRegCountOf(const NUR_Symbol* symbol) {
    const NUR_Shader* shader = shaderOf(symbol);
    return NUR_Type_GetVirRegCount(shader, typeAt(shader, symbol->typeId),
                                   static_cast<uint32_t>(symbol->uniform->usedCount));
}

// The chip itself fills some uniforms, and vision instructions cannot select channels.
bool tzc::startsAtX(const NUR_Symbol* symbol) {
    return symbol->flags2 & NUR_SYMFLAG2_START_AT_X ||
           symbol->storageClass == NUR_UNIFORM_NUM_GROUPS ||
           symbol->storageClass == NUR_UNIFORM_NUM_GROUPS_FOR_SINGLE_GPU ||
           symbol->storageClass == NUR_UNIFORM_BASE_INSTANCE;
}

// ---- groups

// The group is a queue: who was pushed first is popped first.
static TZC_ERR _tzcUA_PushUniform(Vector<NUR_Uniform*>* group, NUR_Uniform* uniform) {
    return group->insert(0, uniform);
}
static NUR_Uniform* _tzcUA_PopUniform(Vector<NUR_Uniform*>* group) {
    return group->empty() ? nullptr : group->pop();
}

// An atomic counter is read through the address of its buffer, which its neighbours share.
static NUR_Symbol* holderOf(const NUR_Shader* shader, NUR_Symbol* symbol) {
    if (!(symbol->flags & NUR_UNIFLAG_ATOMIC_COUNTER)) return symbol;
    NUR_Symbol* buffer = symbolAt(shader, symbol->uniform->linkedSymbol);
    return buffer && hasUniform(buffer) ? buffer : symbol;
}

static void placeMember(const UniformAllocation* run, NUR_Symbol* member, const ConstSlot& slot) {
    NUR_Symbol* holder = holderOf(shaderOf(member), member);
    if (holder == member || !isPlaced(holder->uniform)) setPlace(run->map, holder->uniform, slot);
    copyPlace(member->uniform, holder->uniform);
    member->flags &= ~NUR_SYMFLAG_INACTIVE;
    holder->flags &= ~NUR_SYMFLAG_INACTIVE;
}

// Gives a counter the place of its buffer, if that has one: it needs no other.
static bool shareCounterBuffer(NUR_Symbol* counter) {
    const NUR_Symbol* holder = holderOf(shaderOf(counter), counter);
    if (holder == counter || !isPlaced(holder->uniform)) return false;
    copyPlace(counter->uniform, holder->uniform);
    return true;
}

// A struct's samplers have slots and no registers. But an index that runs through the struct counts
// them too: then they are marked as implicitly used, and leave a gap among the registers.
//
//     struct { vec4 a; sampler2D s; vec4 b; }    a is in c4, c5 stays free, b is in c6
//
// Only with kPlaceSampler a sampler gets registers itself: see _tzcUA_PlaceSampler().
static bool isGap(const NUR_Symbol* member, uint32_t flags) {
    return member->kind == NUR_SYM_SAMPLER && !(flags & kPlaceSampler);
}

struct GroupSize {
    uint64_t regCount = 0;
    uint32_t channelCount = 0;
    bool isAtX = false;
};

// Lists in run->group the uniforms from one place to another that need registers.
static TZC_ERR gatherGroup(UniformAllocation* run, const NUR_Shader* shader, uint32_t first,
                           uint32_t last, uint32_t flags, GroupSize* outSize) {
    run->group.clear();
    for (uint32_t position = first; position <= last; ++position) {
        NUR_Symbol* member = uniformAt(shader, position);
        if (!_tzcUA_GetAllocatableUniform(member, run->blocks) ||
            !(flags & kPlaceIfUnused || needsRegisters(member)) ||
            (isGap(member, flags) && !(member->flags & NUR_UNIFLAG_IMPLICITLY_USED))) {
            continue;
        }
        TZC_TRY(_tzcUA_PushUniform(&run->group, member->uniform));
        outSize->regCount += usedRegCountOf(member);
        if (isGap(member, flags)) continue;
        outSize->channelCount = std::max(outSize->channelCount,
                                         NUR_Symbol_GetRegComponentCount(holderOf(shader, member)));
        outSize->isAtX |= startsAtX(member);
    }
    return TZC_OK;
}

TZC_ERR _tzcUA_PlaceUniformGroup(UniformAllocation* run, NUR_Shader* shader, NUR_Symbol* first,
                                 uint32_t flags) {
    const uint32_t start = first->uniform->index;
    const uint32_t last =
        flags & (kPlaceAlone | kPlaceSampler) ? start : tzcUF_FindLinkedUniformIndex(shader, start);
    GroupSize size;
    TZC_TRY(gatherGroup(run, shader, start, last, flags, &size));
    if (!size.regCount || !size.channelCount) return TZC_OK;
    if (size.regCount > run->map.regCount) return kNoConstantSpace;
    if (start == last &&
        (shareCounterBuffer(first) || _tzcUA_ReuseConstantRegister(run, shader, first)))
        return TZC_OK;

    ConstSlot slot;
    TZC_TRY(_tzcUA_FindFreeSlot(&run->map, size.channelCount, static_cast<uint32_t>(size.regCount),
                                size.isAtX, &slot));
    while (NUR_Uniform* uniform = _tzcUA_PopUniform(&run->group)) {
        NUR_Symbol* member = symbolAt(shader, uniform->symbolId);
        if (!isGap(member, flags)) placeMember(run, member, slot);
        slot.reg += usedRegCountOf(member);
    }
    return TZC_OK;
}

// ---- one shader

static BlockPlace blockPlaceOf(const NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    const bool hasMemory = tzcHW_HasFeature(hw, TZC_HW_UNIFORM_BLOCKS);
    return shader->uniformBlocks.count && !hasMemory ? BlockPlace::kRegisters : BlockPlace::kMemory;
}

TZC_ERR tzc::startAllocation(UniformAllocation* run, NUR_Shader* shader, const TZC_HW_CONFIG* hw) {
    clearPlaces(shader);
    _tzcUA_InitConstRegMap(shader, hw, &run->map);
    run->shader = shader;
    run->blocks = blockPlaceOf(shader, hw);
    TZC_TRY(tzcUF_CalcUniformUsedSizes(shader));
    return _tzcUA_GetSamplerRange(shader, hw, &run->samplers);
}

TZC_ERR tzc::placeIfNeeded(UniformAllocation* run, NUR_Shader* shader, NUR_Symbol* symbol) {
    if (isPlaced(symbol->uniform)) return TZC_OK;
    if (symbol->id == shader->baseSamplerId) {  // stands for slot 0; an index gives the sampler
        symbol->uniform->hwReg = 0;
        return TZC_OK;
    }
    symbol->flags &= ~NUR_SYMFLAG_INACTIVE;
    if (_tzcUA_IsSamplerUniform(symbol)) {
        if (needsSlots(symbol)) return _tzcUA_PlaceSampler(run, shader, symbol);
    } else if (needsRegisters(symbol)) {
        return _tzcUA_PlaceUniformGroup(run, shader, symbol, /*flags=*/0);
    } else if (symbol->flags & (NUR_UNIFLAG_FORCED_ACTIVE | NUR_UNIFLAG_USED_IN_LTC)) {
        return TZC_OK;  // the driver needs its value, though no code reads it
    }
    symbol->flags |= NUR_SYMFLAG_INACTIVE;
    return TZC_OK;
}

// A uniform that was read once keeps its registers when that code has gone. This ends it, but for
// those whose places the driver of a pipeline knows.
static TZC_ERR dropUnread(NUR_Shader* shader, TZC_MM* mm) {
    TZC_TRY(NUR_Shader_ReindexSymbolList(shader, &shader->uniforms));
    Vector<bool> isRead(mm);
    TZC_TRY(isRead.resize(shader->uniforms.count));
    for (NUR_Inst* inst : AllInsts(shader)) {
        for (const NUR_Operand* source : AllSources(inst)) {
            if (const NUR_Symbol* read = uniformIn(source)) isRead[read->uniform->index] = true;
        }
    }
    for (uint32_t first = 0, last; first < shader->uniforms.count; first = last + 1) {
        last = tzcUF_FindLinkedUniformIndex(shader, first);
        if (std::any_of(&isRead[first], &isRead[last] + 1, std::identity())) continue;
        for (uint32_t position = first; position <= last; ++position) {
            NUR_Symbol* symbol = uniformAt(shader, position);
            constexpr uint32_t kStays = NUR_UNIFLAG_FORCED_ACTIVE | NUR_SYMFLAG_COMPILER_GEN;
            if (symbol && symbol->kind == NUR_SYM_UNIFORM &&
                symbol->storageClass == NUR_UNIFORM_PLAIN && !(symbol->flags & kStays))
                symbol->flags &= ~NUR_UNIFLAG_USED;
        }
    }
    return TZC_OK;
}

// Where a uniform lay when its stage was linked alone.
struct OldPlace {
    NUR_Symbol* uniform;
    uint32_t reg;
    uint32_t swizzle;
};

static bool isForPipeline(const NUR_Symbol* symbol) {
    return symbol->kind == NUR_SYM_UNIFORM && symbol->flags & NUR_UNIFLAG_FORCED_ACTIVE;
}

static TZC_ERR findOldPlaces(const NUR_Shader* shader, Vector<OldPlace>* places) {
    for (uint32_t id : idsOf(shader->uniforms)) {
        NUR_Symbol* symbol = symbolAt(shader, id);
        const NUR_Uniform* uniform = symbol->uniform;
        if (isForPipeline(symbol) && uniform->requestedReg >= 0)
            TZC_TRY(places->push(
                {symbol, static_cast<uint32_t>(uniform->requestedReg), uniform->swizzle}));
    }
    return TZC_OK;
}

// The place may come from a file, and be none.
static TZC_ERR restore(const OldPlace& old, UniformAllocation* run) {
    if (!_tzcUA_GetAllocatableUniform(old.uniform, run->blocks)) return TZC_OK;
    const uint32_t regCount = usedRegCountOf(old.uniform);
    if (uint64_t{old.reg} + regCount > run->map.regCount) return kNoConstantSpace;
    const ConstSlot slot = {old.reg, nurSwizzleChannel(old.swizzle, 0), old.swizzle};
    takeSlot(&run->map, slot, NUR_Symbol_GetRegComponentCount(old.uniform), regCount);
    placeMember(run, old.uniform, slot);
    return TZC_OK;
}

static TZC_ERR placeAll(NUR_Shader* shader, const TZC_HW_CONFIG* hw, TZC_MM* mm) {
    UniformAllocation run(mm);
    Vector<OldPlace> oldPlaces(mm);
    TZC_TRY(findOldPlaces(shader, &oldPlaces));
    TZC_TRY(startAllocation(&run, shader, hw));
    for (const OldPlace& old : oldPlaces) TZC_TRY(restore(old, &run));
    for (uint32_t position = 0; position < shader->uniforms.count; ++position) {
        NUR_Symbol* symbol = uniformAt(shader, position);
        if (_tzcUA_GetAllocatableUniform(symbol, run.blocks)) {
            TZC_TRY(placeIfNeeded(&run, shader, symbol));
        }
    }
    return keepRoomForLateNumbers(run.map, shader, hw);
}

// A uniform that no code reads any more keeps its place while there is room. In two cases it loses
// it at once:
//  - All stages share the registers. Then room may be short for the next one.
//  - The stage is of a pipeline. It has been linked alone before, and each uniform must lie where
//    it lay then. One that had no place then, and got one now, would push on all that follow it.
TZC_ERR _tzcUA_AllocShaderUniforms(NUR_Shader* shader, const TZC_HW_CONFIG* hw, TZC_MM* mm) {
    const bool isOfPipeline = std::ranges::any_of(
        idsOf(shader->uniforms), [&](uint32_t id) { return isForPipeline(symbolAt(shader, id)); });
    const bool keepsUnread = !isOfPipeline && !tzcHW_HasFeature(hw, TZC_HW_UNIFIED_CONST_REGS);
    if (keepsUnread) {
        const TZC_ERR err = placeAll(shader, hw, mm);
        if (err != kNoConstantSpace) return err;
    }
    TZC_TRY(dropUnread(shader, mm));
    return placeAll(shader, hw, mm);
}
