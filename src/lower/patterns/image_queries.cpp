// What a kernel asks of an image stands in its descriptor, which takes two registers:
//
//     first.z     width | height << 16
//     second.y    depth, or the size of the array
//     second.z    channel order | channel type << 16
//
// readSize, readDepth and readFormat read these. docs/lowering.md explains the other words.
#include "lower/patterns/common.h"

namespace tzc {

using namespace notation;

namespace {

void setImageKind(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    // The answer counts from 0 at image1d_t in the order of NUR's types. OpenCL's own constants for
    // kinds of images are others.
    const uint32_t typeId = imageTypeOf(context->shader, operand);
    const bool isKnown = typeId >= NUR_TYPE_IMAGE1D_T && typeId <= NUR_TYPE_IMAGE3D_T;
    becomeNumber(operand, NUR_TYPE_UINT, isKnown ? typeId - NUR_TYPE_IMAGE1D_T : UINT32_MAX);
}

// clang-format off
// Without a row, IMG_ADDR stays as it is.
constexpr TZC_PATTERN kAddress[] = {
    {{match(NUR_OP_IMG_ADDR, o1, o2, o3)
          .when(chipHas<TZC_HW_EXTENDED_INSTS>, imageHas<NUR_BUILTIN_IMAGE_3D>)},
     {emit(NUR_OP_IMG_ADDR_3D, kSame, o1, o2, o3)}},
};

constexpr TZC_PATTERN kWidth[] = {
    {{match(NUR_OP_IMG_WIDTH, o1, o2)},
     {emit(NUR_OP_AND_BITWISE, kSame, o1, o2(readSize), kUint<0xffff>)}},
};

constexpr TZC_PATTERN kHeight[] = {
    {{match(NUR_OP_IMG_HEIGHT, o1, o2)},
     {emit(NUR_OP_RSHIFT, kSame, o1, o2(readSize), kUint<16>)}},
};

constexpr TZC_PATTERN kDepthOrArraySize[] = {
    {{match(kAnyOpcode, o1, o2)},
     {emit(NUR_OP_AND_BITWISE, kSame, o1, o2(readDepth), kUint<0xffff>)}},
};

constexpr TZC_PATTERN kSize[] = {
    {{match(NUR_OP_IMG_DIM, o1, o2).when(imageHas<NUR_BUILTIN_IMAGE_2D>)},
     {emit(NUR_OP_AND_BITWISE, kSame, o1(writeX), o2(readSize), kUint<0xffff>),
      emit(NUR_OP_RSHIFT, kSame, o1(writeY), o2(readSize), kUint<16>)}},
    {{match(NUR_OP_IMG_DIM, o1, o2).when(imageHas<NUR_BUILTIN_IMAGE_3D>)},
     {emit(NUR_OP_AND_BITWISE, kSame, o1(writeX), o2(readSize), kUint<0xffff>),
      emit(NUR_OP_RSHIFT, kSame, o1(writeY), o2(readSize), kUint<16>),
      emit(NUR_OP_AND_BITWISE, kSame, o1(writeZ), o2(readDepth), kUint<0xffff>),
      emit(NUR_OP_MOV, kSame, o1(writeW), o2(setUint<0>))}},
};

constexpr TZC_PATTERN kFormat[] = {
    {{match(NUR_OP_IMG_FORMAT, o1, o2)},
     {emit(NUR_OP_RSHIFT, kSame, o1, o2(readFormat), kUint<16>)}},
};

constexpr TZC_PATTERN kOrder[] = {
    {{match(NUR_OP_IMG_ORDER, o1, o2)},
     {emit(NUR_OP_AND_BITWISE, kSame, o1, o2(readFormat), kUint<0xffff>)}},
};

constexpr TZC_PATTERN kType[] = {
    {{match(NUR_OP_IMG_TYPE, o1, o2)},
     {emit(NUR_OP_MOV, kSame, o1, o2(setImageKind))}},
};
// clang-format on

}  // namespace

PatternList imageQueryPatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_IMG_ADDR:
            return kAddress;
        case NUR_OP_IMG_WIDTH:
            return kWidth;
        case NUR_OP_IMG_HEIGHT:
            return kHeight;
        case NUR_OP_IMG_DEPTH:
        case NUR_OP_IMG_ARRAY_SIZE:
            return kDepthOrArraySize;
        case NUR_OP_IMG_DIM:
            return kSize;
        case NUR_OP_IMG_FORMAT:
            return kFormat;
        case NUR_OP_IMG_ORDER:
            return kOrder;
        case NUR_OP_IMG_TYPE:
            return kType;
        default:
            return {};
    }
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_IMAGE_QUERIES
#include "lower/patterns/established_names.h"
