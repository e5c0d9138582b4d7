// The steps that all ways of allocating share, and the plain way: one shader's uniforms in the
// order of their list, each into the lowest register that has room.
//
//     A uniform that                               gets
//     lies in memory, or is placed by its parts    nothing: _tzcUA_GetAllocatableUniform()
//     is a texture that is read                    sampler slots: _tzcUA_PlaceSampler()
//     is any other that is read                    registers: _tzcUA_PlaceUniformGroup()
//     nobody reads                                 nothing, and is marked as inactive
//
// "Read" also says what the front end or the resource layout wants to have a place: needsSlots()
// and needsRegisters() ask for that. The uniforms of one struct are a group, which lies side by
// side.
#include "codegen/uniforms/allocator.h"

#include <algorithm>
#include <functional>

#include "hwpass/walks.h"
#include "tzc/nur/query.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

// ---- the map of the constant registers

static void _tzcUA_MarkChannels(TZC_UA_CONST_REG_MAP* map, uint32_t first, uint32_t count,
                                uint32_t mask) {
    for (uint8_t& taken : std::span(map->taken + first, count)) taken |= mask;
}

static bool _tzcUA_AreChannelsFree(const TZC_UA_CONST_REG_MAP* map, uint32_t first, uint32_t count,
                                   uint32_t mask) {
    return std::none_of(map->taken + first, map->taken + first + count,
                        [mask](uint8_t taken) { return taken & mask; });
}

// Registers that all stages share begin where those of the vertex stage do.
void _tzcUA_InitUnifiedConstRegMap(const TZC_HW_CONFIG* hw, TZC_UA_CONST_REG_MAP* map) {
    *map = {.regCount = std::min(hw->caps.constRegCount, TZC_UA_CONST_REG_MAP::kMaxRegCount),
            .base = hw->caps.stageConstStateBase[TZC_PEP_STAGE_VERTEX]};
}

void _tzcUA_InitConstRegMap(const NUR_Shader* shader, const TZC_HW_CONFIG* hw,
                            TZC_UA_CONST_REG_MAP* map) {
    _tzcUA_InitUnifiedConstRegMap(hw, map);
    const uint32_t stage = constantStageOf(shader, hw);
    map->base = stage < kUniformStageCount ? hw->caps.stageConstStateBase[stage] : 0;
}

TZC_ERR _tzcUA_FindFreeSlot(TZC_UA_CONST_REG_MAP* map, uint32_t channelCount, uint32_t regCount,
                            bool startsAtX, ConstSlot* outSlot) {
    const uint32_t lastStart = startsAtX ? 0 : NUR_CHANNEL_COUNT - channelCount;
    for (uint32_t reg = 0; uint64_t{reg} + regCount <= map->regCount; ++reg) {
        for (uint32_t channel = 0; channel <= lastStart; ++channel) {
            const uint32_t mask = ((1u << channelCount) - 1) << channel;
            if (!_tzcUA_AreChannelsFree(map, reg, regCount, mask)) continue;
            _tzcUA_MarkChannels(map, reg, regCount, mask);
            *outSlot = {reg, channel, NUR_Enable_2_Swizzle(mask)};
            return TZC_OK;
        }
    }
    return kNoConstantSpace;
}

void tzc::setPlace(const TZC_UA_CONST_REG_MAP& map, NUR_Uniform* uniform, const ConstSlot& slot) {
    uniform->hwReg = static_cast<int32_t>(slot.reg);
    uniform->swizzle = slot.swizzle;
    uniform->address =
        kChannelBytes * (map.base + NUR_CHANNEL_COUNT * slot.reg + slot.firstChannel);
}

void tzc::copyPlace(NUR_Uniform* to, const NUR_Uniform* from) {
    to->hwReg = from->hwReg;
    to->swizzle = from->swizzle;
    to->address = from->address;
}

void tzc::clearPlaces(NUR_Shader* shader) {
    shader->isSamplerRemapped = 0;
    for (uint32_t position = 0; position < shader->uniforms.count; ++position) {
        const NUR_Symbol* symbol = uniformAt(shader, position);
        if (!symbol) continue;
        symbol->uniform->hwReg = symbol->uniform->hwRegHigh = -1;
        symbol->uniform->swizzle = 0;
        symbol->uniform->address = UINT32_MAX;
    }
}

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

// LTC: what depends on uniforms alone, and the driver computes before a draw.
bool tzc::isUniformRead(const NUR_Symbol* uniform) {
    constexpr uint32_t kUses =
        NUR_UNIFLAG_USED | NUR_UNIFLAG_USED_IN_TEXTURE_SIZE | NUR_UNIFLAG_USED_IN_LTC;
    return uniform->flags & kUses;
}

bool tzc::needsSlots(const NUR_Symbol* sampler) {
    return isUniformRead(sampler) || NUR_Symbol_IsFuncStatic(nullptr, sampler);
}

uint32_t tzc::usedRegCountOf(const NUR_Symbol* symbol) {
    const NUR_Shader* shader = shaderOf(symbol);
    return NUR_Type_GetVirRegCount(shader, typeAt(shader, symbol->typeId),
                                   static_cast<uint32_t>(symbol->uniform->usedCount));
}

// The chip itself fills some uniforms, and vision instructions cannot select channels.
static bool startsAtX(const NUR_Symbol* symbol) {
    return symbol->flags2 & NUR_SYMFLAG2_START_AT_X ||
           symbol->storageClass == NUR_UNIFORM_NUM_GROUPS ||
           symbol->storageClass == NUR_UNIFORM_NUM_GROUPS_FOR_SINGLE_GPU ||
           symbol->storageClass == NUR_UNIFORM_BASE_INSTANCE;
}

// ---- constants

// What a uniform's one register holds; nothing when that is not known.
static std::span<const uint32_t> constantWordsOf(const NUR_Shader* shader,
                                                 const NUR_Symbol* symbol) {
    if (symbol->kind != NUR_SYM_UNIFORM || !(symbol->flags & NUR_UNIFLAG_INITIALIZED) ||
        !fitsOneRegister(symbol->typeId)) {
        return {};
    }
    const NUR_Const* constant = constantAt(shader, symbol->uniform->constId);
    const NUR_BuiltinTypeInfo& type = builtinType(symbol->typeId);
    // Halves are not kept as a register holds them.
    if (!constant || type.componentTypeId == NUR_TYPE_HALF) return {};
    return {constant->value.u32, type.channels};
}

// Whether one of the uniforms in front of this one may hold the number, which spares the caller a
// search through all of them for each constant. It says yes when it does not know: in a run for
// several shaders, when memory is short, and for the first uniforms, which are soon looked through.
static bool mayHoldBefore(UniformAllocation* run, const NUR_Shader* shader, uint32_t index,
                          uint32_t number) {
    constexpr uint32_t kFew = 64;
    if (index <= kFew || run->shader != shader) return true;
    for (; run->searched < index; ++run->searched) {
        const NUR_Symbol* symbol = uniformAt(shader, run->searched);
        if (!symbol) continue;
        for (const uint32_t word : constantWordsOf(shader, symbol))
            if (run->numbers.set(word) != TZC_OK) return true;
    }
    return run->numbers.contains(number);
}

// Gives a constant the place of another one that has the same words side by side.
static bool _tzcUA_ReuseConstantRegister(UniformAllocation* run, const NUR_Shader* shader,
                                         const NUR_Symbol* symbol) {
    const auto wanted = constantWordsOf(shader, symbol);
    if (wanted.empty() || !mayHoldBefore(run, shader, symbol->uniform->index, wanted[0]))
        return false;
    for (uint32_t position = 0; position < symbol->uniform->index; ++position) {
        const NUR_Symbol* other = uniformAt(shader, position);
        if (!other || !isPlaced(other->uniform)) continue;
        const auto words = constantWordsOf(shader, other);
        const auto found = std::search(words.begin(), words.end(), wanted.begin(), wanted.end());
        if (found == words.end()) continue;
        const uint32_t channel = nurSwizzleChannel(other->uniform->swizzle,
                                                   static_cast<uint32_t>(found - words.begin()));
        if (channel != NUR_CHANNEL_X && startsAtX(symbol)) continue;
        const uint32_t mask = ((1u << wanted.size()) - 1) << channel;
        setPlace(
            run->map, symbol->uniform,
            {static_cast<uint32_t>(other->uniform->hwReg), channel, NUR_Enable_2_Swizzle(mask)});
        return true;
    }
    return false;
}

// ---- groups

// Puts a member in front, so that members are popped in the order in which they were pushed.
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

// A struct's samplers have slots and no registers. But an index that runs through the struct counts
// them too: then they are marked as implicitly used, and leave a gap among the registers.
//
//     struct { vec4 a; sampler2D s; vec4 b; }    a is in c4, c5 stays free, b is in c6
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
    if (start == last && _tzcUA_ReuseConstantRegister(run, shader, first)) return TZC_OK;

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

// ---- samplers

// Where the stage's slots lie. With F slots for fragments and V for vertices:
//
//     a link has given out the slots            the stage's part, on some chips from the top down
//     each stage counts its own from 0          0 up to the stage's count
//     all stages share one row: fragment        0 up to F
//                               vertex          F up to F + V
//                               any other       0 up to F + V
static TZC_ERR _tzcUA_GetSamplerRange(const NUR_Shader* shader, const TZC_HW_CONFIG* hw,
                                      SamplerRange* outRange) {
    const bool startsAtZero = tzcHW_HasFeature(hw, TZC_HW_SAMPLER_BASE_STATES);
    const bool isCompute = shader->kind == NUR_SHADER_COMPUTE;
    if (shader->isSamplerOffsetMode) {  // see budgetSamplers()
        uint32_t count;
        TZC_TRY(NUR_Shader_CountSamplerRegs(shader, &count));
        const int64_t base = startsAtZero ? 0 : shader->samplerBase;
        const bool isDownward = !tzcHW_HasFeature(hw, TZC_HW_SAMPLERS_FROM_BOTTOM) &&
                                shader->kind != NUR_SHADER_FRAGMENT && !isCompute;
        *outRange = isDownward ? SamplerRange{base + count - 1, base, true}
                               : SamplerRange{base, base + count, false};
        return TZC_OK;
    }
    const uint32_t* counts = hw->caps.stageSamplerCount;
    const int64_t ofFragment = counts[TZC_PEP_STAGE_FRAGMENT];
    if (startsAtZero) {
        // NUR_ShaderKind_GetStageIndex() takes a compute shader for a vertex shader.
        const uint32_t stage = isCompute ? uint32_t{TZC_PEP_STAGE_COMPUTE}
                                         : NUR_ShaderKind_GetStageIndex(shader->kind);
        *outRange = {0, counts[stage], false};
    } else if (shader->kind == NUR_SHADER_FRAGMENT) {
        *outRange = {0, ofFragment, false};
    } else {
        *outRange = {shader->kind == NUR_SHADER_VERTEX ? ofFragment : 0,
                     ofFragment + counts[TZC_PEP_STAGE_VERTEX], false};
    }
    return TZC_OK;
}

TZC_ERR _tzcUA_PlaceSampler(UniformAllocation* run, NUR_Shader* shader, NUR_Symbol* sampler,
                            uint32_t minCount) {
    // A texel buffer whose descriptor lies in constant registers, as that of an image does.
    if (sampler->flags & NUR_UNIFLAG_SAMPLER_AS_CONST && sampler->flags & NUR_UNIFLAG_USED) {
        return _tzcUA_PlaceUniformGroup(run, shader, sampler, kPlaceSampler);
    }
    SamplerRange& range = run->samplers;
    const int64_t count = std::max(elementCountOf(sampler), minCount);
    const int64_t slot = range.isDownward ? range.next + 1 - count : range.next;
    if (range.isDownward ? slot < range.limit : slot + count > range.limit) return kNoSamplerSlot;
    range.next += range.isDownward ? -count : count;
    sampler->uniform->hwReg = static_cast<int32_t>(slot);
    if (slot != sampler->uniform->requestedReg) shader->isSamplerRemapped = 1;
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
        return _tzcUA_PlaceUniformGroup(run, shader, symbol, 0);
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

static TZC_ERR placeAll(NUR_Shader* shader, const TZC_HW_CONFIG* hw, TZC_MM* mm) {
    UniformAllocation run(mm);
    TZC_TRY(startAllocation(&run, shader, hw));
    for (uint32_t position = 0; position < shader->uniforms.count; ++position) {
        NUR_Symbol* symbol = uniformAt(shader, position);
        if (_tzcUA_GetAllocatableUniform(symbol, run.blocks)) {
            TZC_TRY(placeIfNeeded(&run, shader, symbol));
        }
    }
    return keepRoomForLateNumbers(run.map, shader, hw);
}

// A uniform that no code reads any more keeps its place while there is room. It goes at once:
//  - where all stages share the registers, since room may be short for the next one
//  - from a pipeline, where all others must lie as they did when their stage was linked alone: then
//    it had no place either, and would push them on now
TZC_ERR _tzcUA_AllocShaderUniforms(NUR_Shader* shader, const TZC_HW_CONFIG* hw, TZC_MM* mm) {
    const bool isOfPipeline = std::ranges::any_of(idsOf(shader->uniforms), [&](uint32_t id) {
        const NUR_Symbol* symbol = symbolAt(shader, id);
        return symbol->kind == NUR_SYM_UNIFORM && symbol->flags & NUR_UNIFLAG_FORCED_ACTIVE;
    });
    const bool keepsUnread = !isOfPipeline && !tzcHW_HasFeature(hw, TZC_HW_UNIFIED_CONST_REGS);
    if (keepsUnread) {
        const TZC_ERR err = placeAll(shader, hw, mm);
        if (err != kNoConstantSpace) return err;
    }
    TZC_TRY(dropUnread(shader, mm));
    return placeAll(shader, hw, mm);
}
