// Reads and writes of images become the chip's loads and stores, in set A on the way to the machine
// level. Set B goes on with the loads: see image_loads.cpp.
//
//     IMG_READ   result, image, coordinate, sampler
//     IMG_LOAD   result, image, coordinate, small offset, sampler
//     IMG_WRITE  nothing, image, coordinate, value
//
// Those with VX are of the vision extension, and have a modifier in place of the sampler. It says
// which bins, the packed components of the result, are written.
//
// Loads and stores take two integer coordinates, and for three dimensions the address of the slice
// as the third. readAddress, readSliceBytes and readDepth take what is needed for it from the
// image's descriptor. docs/lowering.md explains the words of the tables.
#include "lower/patterns/common.h"

namespace tzc {

using namespace notation;

namespace {

constexpr auto isLine =
    allOf<imageHas<NUR_BUILTIN_IMAGE_1D>, unless<imageHas<NUR_BUILTIN_IMAGE_ARRAY>>>;
// x and the 0 behind it, with the type of the matched coordinate.
void readAsRow(PatternContext* context, NUR_Inst* inst, NUR_Operand* operand) {
    readXY(context, inst, operand);
    operand->typeId = vectorType(componentOf(context->matched->src[1]), 2);
}

// clang-format off
// An image of one dimension is the row y = 0 of one with two.
constexpr TZC_PATTERN kRead[] = {
    {{match(NUR_OP_IMG_READ, o1, o2, o3, o4).when(isLine)},
     {emit(NUR_OP_MOV, t1(shapeLikeSource<0>), o3),
      emit(NUR_OP_MOV, t1(inTurn<writeY, typeLikeSource0>), kUint<0>),
      emit(NUR_OP_IMG_LOAD, o1, o2, t1(readAsRow), kUint<0>, o4)}},
    {{match(NUR_OP_IMG_READ, o1, o2, o3, o4)},
     {emit(NUR_OP_IMG_LOAD, o1, o2, o3, kUint<0>, o4)}},
    {{match(NUR_OP_VX_IMG_READ, o1, o2, o3, o4).when(isLine)},
     {emit(NUR_OP_MOV, t1(shapeLikeSource<0>), o3),
      emit(NUR_OP_MOV, t1(inTurn<writeY, typeLikeSource0>), kUint<0>),
      emit(NUR_OP_VX_IMG_LOAD, o1, o2, t1(readAsRow), kUint<0>, o4)}},
    {{match(NUR_OP_VX_IMG_READ, o1, o2, o3, o4)},
     {emit(NUR_OP_VX_IMG_LOAD, o1, o2, o3, kUint<0>, o4)}},
};

// z becomes the address of its slice: that of the image + z * bytes of a slice. The chip has a form
// of its own for a MAD of integers, so the new instructions are looked up in turn.
constexpr ReplacementRow kFindSlice =
    emit(NUR_OP_MAD, t1(writeIntZ), o2(readSliceBytes), t1(readIntZ), o2(readAddress));

// The coordinate of a read may be floats, that of a write never is.
constexpr TZC_PATTERN kReadSlice[] = {
    {{match(NUR_OP_IMG_READ_3D, o1, o2, o3, o4)},
     {emit(NUR_OP_CONVERT, t1(writeIntXYZ), o3),
      kFindSlice,
      emit(NUR_OP_IMG_LOAD_3D, o1, o2, t1(readXYZ), kUint<0>, o4)},
     TZC_PATTERN_RESUME_AT_NEW},
    {{match(NUR_OP_VX_IMG_READ_3D, o1, o2, o3, o4)},
     {emit(NUR_OP_CONVERT, t1(writeIntXYZ), o3),
      kFindSlice,
      emit(NUR_OP_VX_IMG_LOAD_3D, o1, o2, t1(readXYZ), kUint<0>, o4)},
     TZC_PATTERN_RESUME_AT_NEW},
};

// A VX_IMG_WRITE comes here too, and fits no row, since its modifier is one operand more. So it
// stays, and machine code has no form for it.
constexpr TZC_PATTERN kWrite[] = {
    {{match(kAnyOpcode, o1, o2, o3, o4).when(isLine)},
     {emit(NUR_OP_MOV, t1(shapeLikeSource<0>), o3),
      emit(NUR_OP_MOV, t1(inTurn<writeY, typeLikeSource0>), kUint<0>),
      emit(NUR_OP_IMG_STORE, o1, o2, t1(readAsRow), o4)}},
    {{match(kAnyOpcode, o1, o2, o3, o4)},
     {emit(NUR_OP_IMG_STORE, o1, o2, o3, o4)}},
};

// The chip cannot check the address of a slice. A read outside the image gives just any value, but
// a write would destroy something, so here z is kept from 0 to the last slice. Their number
// is the lower half of what readDepth takes.
constexpr TZC_PATTERN kWriteSlice[] = {
    {{match(kAnyOpcode, o1, o2, o3, o4)},
     {emit(NUR_OP_MOV, t1(writeIntXYZ), o3),
      emit(NUR_OP_AND_BITWISE, t2(writeIntX), o2(readDepth), kUint<0xffff>),
      emit(NUR_OP_SUB, t2(writeIntX), t2(readIntX), kInt<1>),
      emit(NUR_OP_CLAMP0MAX, t1(writeIntZ), t1(readIntZ), t2(readIntX), kInt<0>),
      kFindSlice,
      emit(NUR_OP_IMG_STORE_3D, o1, o2, t1(readXYZ), o4)},
     TZC_PATTERN_RESUME_AT_NEW},
};
// clang-format on

}  // namespace

PatternList imageAccessPatterns(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_IMG_READ:
        case NUR_OP_VX_IMG_READ:
            return kRead;
        case NUR_OP_IMG_READ_3D:
        case NUR_OP_VX_IMG_READ_3D:
            return kReadSlice;
        case NUR_OP_IMG_WRITE:
        case NUR_OP_VX_IMG_WRITE:
            return kWrite;
        case NUR_OP_IMG_WRITE_3D:
        case NUR_OP_VX_IMG_WRITE_3D:
            return kWriteSlice;
        default:
            return {};
    }
}

}  // namespace tzc

// The longer names of this file's words outside this source; compiled, so that they stay right.
#define TZC_NAMES_OF_IMAGE_ACCESS
#include "lower/patterns/established_names.h"
