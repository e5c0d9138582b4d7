// The chip's loads from images, in set B on the way to the machine level. They take integers as
// coordinates, and may add a small offset to these:
//
//     IMG_LOAD  result, image, coordinate, small offset, sampler
//
// Those with VX are of the vision extension, and have a modifier in place of the sampler. It says
// which bins, the packed components of the result, are written.
//
// docs/lowering.md explains the words of the tables.
#include "lower/patterns/common.h"
#include "nur/code/vision.h"
#include "tzc/nur/constant.h"
#include "tzc/nur/create.h"
#include "tzc/nur/opcode_queries.h"
#include "tzc/options.h"

namespace tzc {

using namespace notation;

namespace {

// ---- coordinates

bool isLoadFromSlices(uint32_t opcode) {
    return opcode == NUR_OP_IMG_LOAD_3D || opcode == NUR_OP_VX_IMG_LOAD_3D;
}
uint32_t coordinateCount(const NUR_Inst* load) {
    return isLoadFromSlices(load->opcode) ? 3 : 2;
}

constexpr auto writeIntXY = inTurn<setType<NUR_TYPE_INT_X2>, writeXY>;
void writeIntCoordinates(PatternContext* context, NUR_Inst* inst, NUR_Operand* dest) {
    (isLoadFromSlices(context->matched->opcode) ? writeIntXYZ : writeIntXY)(context, inst, dest);
}

// ---- a small offset goes into the load itself, five bits for each coordinate

constexpr uint32_t kOffsetBits = 5;

// NUR_OFFSET_DOES_NOT_FIT when one of the first `count` channels is too large, or not known.
uint32_t _tzcLOWER_PackConst5Bit(NUR_Shader* shader, const NUR_Operand* offset, uint32_t count) {
    if (!isIntOrBool(offset) || !NUR_Operand_IsConstOrInitUniform(offset)) {
        return NUR_OFFSET_DOES_NOT_FIT;
    }
    constexpr int32_t kLimit = 1 << (kOffsetBits - 1);
    uint32_t packed = 0;
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t bits = NUR_Operand_GetConstChannelValue(offset, shader, i, nullptr);
        const auto value = static_cast<int32_t>(bits);
        if (value < (isSigned(offset) ? -kLimit : 0) || value >= kLimit) {
            return NUR_OFFSET_DOES_NOT_FIT;
        }
        packed |= (bits & (2 * kLimit - 1)) << (kOffsetBits * i);
    }
    return packed;
}

uint32_t packedOffset(const PatternContext* context) {
    const NUR_Inst* add = context->matched;
    return _tzcLOWER_PackConst5Bit(context->shader, add->src[1], coordinateCount(add->next));
}

bool isOffsetSmall(PatternContext* context, NUR_Inst* add) {
    return isInt32(add->dest) && packedOffset(context) != NUR_OFFSET_DOES_NOT_FIT;
}

// Whether the sum gives the load all of its coordinates, and there is no offset yet. Only a load
// from a legacy shader has an undefined operand there: image_access.cpp gives each an offset of 0.
bool takesWholeSum(PatternContext*, NUR_Inst* load) {
    return !isDefined(load->src[2]) &&
           !(leadingChannels(coordinateCount(load)) & ~load->prev->dest->swizzle);
}

void setPackedOffset(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    becomeNumber(operand, NUR_TYPE_INT, packedOffset(context));
}

bool precedesLoad(PatternContext*, NUR_Inst* inst) {
    const uint32_t opcode = inst->next->opcode;
    return opcode == NUR_OP_IMG_LOAD || opcode == NUR_OP_VX_IMG_LOAD || isLoadFromSlices(opcode);
}

// clang-format off
// Where the coordinate is a sum with a small offset, the load adds that by itself. The sum stays
// for its other readers:
//
//     ADD n, m, 1    IMG_LOAD d, image, n           becomes
//     ADD n, m, 1    IMG_LOAD d, image, m, 1
constexpr TZC_PATTERN kOffset[] = {
    {{match(NUR_OP_ADD, o1, o2, o3).when(precedesLoad, isOffsetSmall, keepsFirstSources),
      match(kAnyOpcode, o4, o5, o1, o6, o7).when(takesWholeSum)},
     {emit(NUR_OP_ADD, o1, o2, o3),
      emit(kSecondOpcode, o4, o5, o2, o3(setPackedOffset), o7)},
     TZC_PATTERN_RESUME_AT_NEW},
};
// clang-format on

// ---- the border colour, which a load from outside the image leaves in its destination

bool allowsPartialReads(PatternContext*, NUR_Inst*) {
    return ztGetOptimizerOption()[ztOPTION_FEATURES] & ztFEATURE_PARTIAL_IMAGE_READ;
}

bool fillsRegister(PatternContext*, NUR_Inst* load) {
    const NUR_Operand* modifier = NUR_Inst_GetZemiModifierOperand(load);
    if (!modifier) return false;
    const uint32_t bins = vxModifier(*modifier).endBin - vxModifier(*modifier).startBin + 1;
    return bins * componentBytes(load->dest) == kRegisterBytes;
}

// Stands at the destination of a MOV, and gives it the colour as its source. The uniform has that
// once for each size of component.
void readBorderColour(PatternContext* context, NUR_Inst* inst, NUR_Operand*) {
    const NUR_Uniform* border = NUR_Shader_GetConstBorderValueUniform(context->shader);
    if (!check(context, border ? TZC_OK : TZC_ERR_OUT_OF_MEMORY)) return;
    const NUR_Operand* dest = inst->dest;
    NUR_Operand* source = inst->src[0];
    pointAt(source, symbolAt(context->shader, border->symbolId));
    source->typeId = dest->typeId;
    source->swizzle = componentOf(dest) == NUR_TYPE_FLOAT ? NUR_SWIZZLE_WWWW
                      : isInt32(dest)                     ? NUR_SWIZZLE_ZZZZ
                      : isInt16(dest)                     ? NUR_SWIZZLE_YYYY
                                                          : NUR_SWIZZLE_XXXX;
}

void keepBinsAlone(PatternContext*, NUR_Inst* inst, NUR_Operand*) {
    NUR_Operand* operand = NUR_Inst_GetZemiModifierOperand(inst);
    const VxModifier all = vxModifier(*operand);
    operand->vxModifier =
        std::bit_cast<uint32_t>(VxModifier{.endBin = all.endBin, .startBin = all.startBin});
}

bool isVxModifier(const NUR_Operand* operand) {
    return operand->kind == NUR_OPND_VX_MODIFIER;
}

constexpr auto hasBins = sourceIs<3, isVxModifier>;

// clang-format off
// By an option, a load from outside the image writes nothing, so the border colour goes to the
// destination first. Else such a load gives zeros.
constexpr TZC_PATTERN kLoad[] = {
    {{match(kAnyOpcode, o1, o2, o3, o4, o5).when(allowsPartialReads, sourceIs<1, isFloat>)},
     {emit(NUR_OP_F2I, t1(writeIntCoordinates), o3),
      emit(NUR_OP_MOV, o1(readBorderColour)),
      emit(kSameOpcode, o1, o2, t1, o4, o5)}},
    {{match(kAnyOpcode, o1, o2, o3, o4, o5).when(allowsPartialReads)},
     {emit(NUR_OP_MOV, o1(readBorderColour)),
      emit(kSameOpcode, o1, o2, o3, o4, o5)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(kAnyOpcode, o1, o2, o3, o4, o5).when(sourceIs<1, isFloat>)},
     {emit(NUR_OP_F2I, t1(writeIntCoordinates), o3),
      emit(kSameOpcode, o1, o2, t1, o4, o5)}},
};

// The same for vision instructions. Where the load fills only some bins, VX_CLAMP of three equal
// values moves the colour to just those.
constexpr TZC_PATTERN kVisionLoad[] = {
    {{match(kAnyOpcode, o1, o2, o3, o4, o5)
          .when(allowsPartialReads, sourceIs<1, isFloat>, fillsRegister)},
     {emit(NUR_OP_F2I, t1(writeIntCoordinates), o3),
      emit(NUR_OP_MOV, o1(readBorderColour)),
      emit(kSameOpcode, o1, o2, t1, o4, o5)}},
    {{match(kAnyOpcode, o1, o2, o3, o4, o5)
          .when(allowsPartialReads, sourceIs<1, isFloat>, hasBins)},
     {emit(NUR_OP_F2I, t1(writeIntCoordinates), o3),
      emit(NUR_OP_MOV, t2(readBorderColour)),
      emit(NUR_OP_VX_CLAMP, o1(keepBinsAlone), t2, t2, t2, o5),
      emit(kSameOpcode, o1, o2, t1, o4, o5)}},
    {{match(kAnyOpcode, o1, o2, o3, o4, o5).when(allowsPartialReads, fillsRegister)},
     {emit(NUR_OP_MOV, o1(readBorderColour)),
      emit(kSameOpcode, o1, o2, o3, o4, o5)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(kAnyOpcode, o1, o2, o3, o4, o5).when(allowsPartialReads, hasBins)},
     {emit(NUR_OP_MOV, t1(readBorderColour)),
      emit(NUR_OP_VX_CLAMP, o1(keepBinsAlone), t1, t1, t1, o5),
      emit(kSameOpcode, o1, o2, o3, o4, o5)},
     TZC_PATTERN_SAVES_SOURCES},
    {{match(kAnyOpcode, o1, o2, o3, o4, o5).when(sourceIs<1, isFloat>)},
     {emit(NUR_OP_F2I, t1(writeIntCoordinates), o3),
      emit(kSameOpcode, o1, o2, t1, o4, o5)}},
};
// clang-format on

}  // namespace

PatternList imageLoadPatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_ADD:
            return kOffset;
        case NUR_OP_IMG_LOAD:
        case NUR_OP_IMG_LOAD_3D:
            return kLoad;
        case NUR_OP_VX_IMG_LOAD:
        case NUR_OP_VX_IMG_LOAD_3D:
            return kVisionLoad;
        default:
            return {};
    }
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_IMAGE_LOADS
#include "lower/patterns/established_names.h"
