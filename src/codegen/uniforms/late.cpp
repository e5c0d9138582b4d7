// The checks of addresses and the register allocator write code with numbers in it. A chip without
// immediates reads them from constant registers, for which a uniform keeps room that nothing else
// needs.
#include "codegen/uniforms/allocator.h"
#include "hwpass/immediates.h"
#include "hwpass/walks.h"
#include "nur/code/questions.h"
#include "tzc/nur/create.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

static constexpr char kRoom[] = "#sh_lateNumbers";

TZC_ERR tzc::keepRoomForLateNumbers(const TZC_UA_CONST_REG_MAP& map, NUR_Shader* shader,
                                    const TZC_HW_CONFIG* hw, uint32_t share, uint32_t shareCount) {
    if (tzcHW_HasFeature(hw, TZC_HW_IMMEDIATES)) return TZC_OK;
    uint32_t end = map.regCount;
    while (end && !map.taken[end - 1]) --end;
    NUR_Symbol* room;
    const TZC_ERR err =
        NUR_Shader_AddCompilerUniform(shader, kRoom, typeAt(shader, NUR_TYPE_UINT_X4), &room);
    if (err && err != TZC_ERR_ALREADY_PRESENT) return err;  // an earlier link may have kept some
    const uint32_t count = (map.regCount - end) / shareCount;
    room->uniform->hwReg = static_cast<int32_t>(end + share * count);
    room->uniform->usedCount = static_cast<int32_t>(count);
    return TZC_OK;
}

static const NUR_Symbol* findRoom(NUR_Shader* shader) {
    return NUR_Shader_FindSymbolByName(shader, NUR_SYM_UNIFORM, kRoom);
}

uint32_t tzc::lateNumberCount(NUR_Shader* shader) {
    const NUR_Symbol* room = findRoom(shader);
    return room ? static_cast<uint32_t>(room->uniform->usedCount) * NUR_CHANNEL_COUNT : 0;
}

static TZC_ERR place(UniformAllocation* run, NUR_Symbol* number) {
    number->flags |= NUR_UNIFLAG_USED;
    number->uniform->usedCount = 1;
    return _tzcUA_PlaceUniformGroup(run, shaderOf(number), number, kPlaceAlone);
}

static TZC_ERR placeNumbers(NUR_Shader* shader, const TZC_HW_CONFIG* hw, TZC_MM* mm) {
    bool isChanged = false;
    for (NUR_Inst* inst : AllInsts(shader)) TZC_TRY(moveValuesToUniforms(inst, hw, &isChanged));
    // Then no number lacks a place: whoever makes a uniform for one clears isUniformsAllocated.
    if (!isChanged && shader->isUniformsAllocated) return TZC_OK;

    const NUR_Symbol* room = findRoom(shader);
    if (!room) return kNoConstantSpace;
    UniformAllocation run(mm);
    _tzcUA_InitConstRegMap(shader, hw, &run.map);
    run.blocks = BlockPlace::kMixed;  // any would do: no number lies in a block
    std::ranges::fill(run.map.taken, uint8_t{NUR_ENABLE_XYZW});
    std::fill_n(run.map.taken + room->uniform->hwReg, room->uniform->usedCount, uint8_t{0});
    for (NUR_Inst* inst : AllInsts(shader)) {
        for (const NUR_Operand* source : AllSources(inst)) {
            NUR_Symbol* number = isUniform(source) ? source->symbol : nullptr;
            if (number && number->flags & NUR_UNIFLAG_INITIALIZED && !isPlaced(number->uniform))
                TZC_TRY(place(&run, number));
        }
    }
    // The next numbers go behind these.
    for (NUR_Uniform* left = room->uniform; left->usedCount && run.map.taken[left->hwReg];) {
        ++left->hwReg;
        --left->usedCount;
    }
    shader->isUniformsAllocated = 1;
    return TZC_OK;
}

TZC_ERR _tzcUA_PlaceLateNumbers(NUR_Shader* shader, const TZC_HW_CONFIG* hw, TZC_MM* mm) {
    return refuseIfShort(placeNumbers(shader, hw, mm), shader);
}
