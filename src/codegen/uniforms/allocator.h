// Gives uniforms their constant registers and samplers their slots. A uniform that is narrower than
// a register shares one with others, and a constant may lie inside another one.
//
// There are three ways, all of which place one uniform, or one group, after the other:
//
//     _tzcUA_AllocShaderUniforms()   one shader, in the order of its list     allocator.cpp
//     _tzcUA_AllocLayoutUniforms()   one shader, by a resource layout         layout.cpp
//     tzcUA_AllocUnifiedUniforms()   all stages of a program at once          unified.cpp
//
// A run for one shader begins with startAllocation(), which clears all places. Each run ends with
// keepRoomForLateNumbers().
#pragma once

#include "hwpass/uniform_blocks/table.h"
#include "support/map.h"
#include "support/vector.h"
#include "tzc/compile.h"

// The channels of the constant registers that are taken.
struct TZC_UA_CONST_REG_MAP {
    static constexpr uint32_t kMaxRegCount = 512;  // all that an instruction can name

    uint32_t regCount;
    uint32_t base;  // where the stage's registers start among the chip's states
    uint8_t taken[kMaxRegCount];
};

namespace tzc {

inline constexpr TZC_ERR kNoConstantSpace = TZC_ERR_NOT_FOUND;
inline constexpr TZC_ERR kNoSamplerSlot = TZC_ERR_OUT_OF_RESOURCES;
// Tells the driver why, when it was one of these.
TZC_ERR refuseIfShort(TZC_ERR err, const NUR_Shader* shader);

// The same channels of one or more registers.
struct ConstSlot {
    uint32_t reg;
    uint32_t firstChannel;
    uint32_t swizzle;  // reads them
};

// Slots are given out from `next` on: upward to below the limit, or downward to the limit.
struct SamplerRange {
    int64_t next;
    int64_t limit;
    bool isDownward;
};

// Where the members of a shader's uniform blocks live.
enum class BlockPlace {
    kMemory,     // all of them; the blocks' addresses need registers
    kMixed,      // those that are marked have moved to registers
    kRegisters,  // the chip cannot read blocks
};

// One run of the allocator, for one shader or for all stages of a program.
struct UniformAllocation {
    explicit UniformAllocation(TZC_MM* mm) : group(mm), numbers(mm) {}

    TZC_UA_CONST_REG_MAP map;
    SamplerRange samplers;
    BlockPlace blocks;
    Vector<NUR_Uniform*> group;  // the members of the group that is being placed
    // Of a run for one shader: the words of all constants among its first `searched` uniforms. A
    // constant with another word lies inside none of them.
    const NUR_Shader* shader = nullptr;
    Set<uint32_t> numbers;
    uint32_t searched = 0;
};

enum UniformGroupFlag : uint32_t {
    kPlaceAlone = 0x1,     // whatever group it belongs to
    kPlaceIfUnused = 0x2,  // the resource layout wants it
    kPlaceSampler = 0x4,   // alone; the code reads it as a constant
};

inline bool isPlaced(const NUR_Uniform* uniform) {
    return uniform->hwReg >= 0;
}

// ---- places.cpp

// Whatever lies there already.
void takeSlot(TZC_UA_CONST_REG_MAP* map, const ConstSlot& slot, uint32_t channelCount,
              uint32_t regCount);
void setPlace(const TZC_UA_CONST_REG_MAP& map, NUR_Uniform* uniform, const ConstSlot& slot);
void copyPlace(NUR_Uniform* to, const NUR_Uniform* from);
void clearPlaces(NUR_Shader* shader);

// ---- allocator.cpp

// Those of its elements in use.
uint32_t usedRegCountOf(const NUR_Symbol* symbol);
// Whether it must begin with the x of a register.
bool startsAtX(const NUR_Symbol* uniform);

// Clears the shader's places and counts what it uses.
TZC_ERR startAllocation(UniformAllocation* run, NUR_Shader* shader, const TZC_HW_CONFIG* hw);
// Places a uniform of any kind, with its group, if the shader needs it; else it becomes inactive.
TZC_ERR placeIfNeeded(UniformAllocation* run, NUR_Shader* shader, NUR_Symbol* symbol);

// ---- late.cpp and pairs.cpp

// For the numbers of code that is still to come, on a chip without immediates: keeps the registers
// behind the last that is taken, or one stage's share of them.
TZC_ERR keepRoomForLateNumbers(const TZC_UA_CONST_REG_MAP& map, NUR_Shader* shader,
                               const TZC_HW_CONFIG* hw, uint32_t share = 0,
                               uint32_t shareCount = 1);
// How many of them still have room.
uint32_t lateNumberCount(NUR_Shader* shader);
// All textures that are bound apart from their samplers. What the layout binds has its place.
TZC_ERR placePairs(UniformAllocation* run, NUR_Shader* shader, const TZC_HW_CONFIG* hw, TZC_MM* mm);

}  // namespace tzc

extern "C" {

// ---- places.cpp

// The first is for one stage with states of its own, the second for all stages together.
void _tzcUA_InitConstRegMap(const NUR_Shader* shader, const TZC_HW_CONFIG* hw,
                            TZC_UA_CONST_REG_MAP* map);
void _tzcUA_InitUnifiedConstRegMap(const TZC_HW_CONFIG* hw, TZC_UA_CONST_REG_MAP* map);
// Takes the first `regCount` registers that have `channelCount` channels free side by side.
TZC_ERR _tzcUA_FindFreeSlot(TZC_UA_CONST_REG_MAP* map, uint32_t channelCount, uint32_t regCount,
                            bool startsAtX, tzc::ConstSlot* outSlot);

// ---- constants.cpp

// Gives a constant the place of another one that has the same words side by side; false if there is
// none.
bool _tzcUA_ReuseConstantRegister(tzc::UniformAllocation* run, const NUR_Shader* shader,
                                  const NUR_Symbol* symbol);

// ---- samplers.cpp

// The slots that the stage may use.
TZC_ERR _tzcUA_GetSamplerRange(const NUR_Shader* shader, const TZC_HW_CONFIG* hw,
                               tzc::SamplerRange* outRange);
// In more slots than it has elements, if `minCount` is greater.
TZC_ERR _tzcUA_PlaceSampler(tzc::UniformAllocation* run, NUR_Shader* shader, NUR_Symbol* sampler,
                            uint32_t minCount = 0);

// ---- the ways of allocating

// Whether the allocator has to do with the symbol at all, which may be null.
bool _tzcUA_GetAllocatableUniform(const NUR_Symbol* symbol, tzc::BlockPlace blocks);
bool _tzcUA_IsSamplerUniform(const NUR_Symbol* symbol);
// Places all members of the group that begins there. `flags` are tzc::UniformGroupFlag.
TZC_ERR _tzcUA_PlaceUniformGroup(tzc::UniformAllocation* run, NUR_Shader* shader, NUR_Symbol* first,
                                 uint32_t flags);

// After a failure the places given so far stay.
TZC_ERR _tzcUA_AllocShaderUniforms(NUR_Shader* shader, const TZC_HW_CONFIG* hw, TZC_MM* mm);
// Every binding gets its place, used or not, and the shader keeps a record of them. Addresses of
// blocks that have no binding are left without one and entered in `unplacedAddresses`.
TZC_ERR _tzcUA_AllocLayoutUniforms(NUR_Shader* shader, const TZC_HW_CONFIG* hw,
                                   const TZC_SHADER_RESOURCE_LAYOUT* layout,
                                   tzc::Vector<NUR_Symbol*>* unplacedAddresses, TZC_MM* mm);
// For a chip without immediates, after the uniforms have their places.
TZC_ERR _tzcUA_PlaceLateNumbers(NUR_Shader* shader, const TZC_HW_CONFIG* hw, TZC_MM* mm);
// A uniform gets the same place in all stages. After a failure nothing has a place.
TZC_ERR tzcUA_AllocUnifiedUniforms(TZC_GLOBAL_UNIFORM_TABLE* table, const TZC_HW_CONFIG* hw);

}  // extern "C"
