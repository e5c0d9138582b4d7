// Conversions between built-in type ids, and from them to enables and swizzles.
#include <iterator>

#include "nur/code/questions.h"
#include "nur/type/table.h"
#include "tzc/nur/swizzle.h"

using tzc::builtinType;
using tzc::typeInfo;

namespace {

// What is known of the scalar types that make vectors. The vectors of a family follow one another
// in the order of their sizes.
struct Scalar {
    // The key that findScalar() looks for.
    uint32_t typeId;
    // The vector of two components, from which vectorOfFamily() counts on to the larger ones.
    uint32_t firstVector;
    uint32_t firstPackedVector;  // 0 for components that fill a channel
    uint32_t signedTypeId;       // the type itself when it is no integer
    uint32_t unsignedTypeId;
};

// A scalar without a row here makes no vectors, and the integer conversions leave its types as
// they are.
constexpr Scalar kScalars[] = {
    {NUR_TYPE_FLOAT, NUR_TYPE_FLOAT_X2, 0, NUR_TYPE_FLOAT, NUR_TYPE_FLOAT},
    {NUR_TYPE_HALF, NUR_TYPE_HALF_X2, NUR_TYPE_HALF_P2, NUR_TYPE_HALF, NUR_TYPE_HALF},
    {NUR_TYPE_BOOL, NUR_TYPE_BOOL_X2, NUR_TYPE_BOOL_P2, NUR_TYPE_BOOL, NUR_TYPE_BOOL},
    {NUR_TYPE_INT, NUR_TYPE_INT_X2, 0, NUR_TYPE_INT, NUR_TYPE_UINT},
    {NUR_TYPE_UINT, NUR_TYPE_UINT_X2, 0, NUR_TYPE_INT, NUR_TYPE_UINT},
    {NUR_TYPE_SHORT, NUR_TYPE_SHORT_X2, NUR_TYPE_SHORT_P2, NUR_TYPE_SHORT, NUR_TYPE_USHORT},
    {NUR_TYPE_USHORT, NUR_TYPE_USHORT_X2, NUR_TYPE_USHORT_P2, NUR_TYPE_SHORT, NUR_TYPE_USHORT},
    {NUR_TYPE_CHAR, NUR_TYPE_CHAR_X2, NUR_TYPE_CHAR_P2, NUR_TYPE_CHAR, NUR_TYPE_UCHAR},
    {NUR_TYPE_UCHAR, NUR_TYPE_UCHAR_X2, NUR_TYPE_UCHAR_P2, NUR_TYPE_CHAR, NUR_TYPE_UCHAR},
    {NUR_TYPE_INT64, NUR_TYPE_INT64_X2, 0, NUR_TYPE_INT64, NUR_TYPE_UINT64},
    {NUR_TYPE_UINT64, NUR_TYPE_UINT64_X2, 0, NUR_TYPE_INT64, NUR_TYPE_UINT64},
};

// Null for a type that makes no vectors.
const Scalar* findScalar(uint32_t typeId) {
    for (const Scalar& scalar : kScalars) {
        if (scalar.typeId == typeId) return &scalar;
    }
    return nullptr;
}

// Adds the place of the size in the list to the first id: 8 components stand at index 3, so the
// result is firstTypeId + 3. This relies on the ids of each family, packed or not, following one
// another in just this order. Sizes that are not listed, 0 and 1 among them, give
// NUR_TYPE_UNKNOWN.
uint32_t vectorOfFamily(uint32_t firstTypeId, uint32_t componentCount) {
    constexpr uint32_t kSizes[] = {2, 3, 4, 8, 16, 32};
    for (uint32_t i = 0; i < std::size(kSizes); ++i) {
        if (kSizes[i] == componentCount) return firstTypeId + i;
    }
    return NUR_TYPE_UNKNOWN;
}

uint32_t composeVector(uint32_t componentTypeId, uint32_t componentCount) {
    // The norm types of bytes have no vectors and stand for themselves.
    if (componentTypeId == NUR_TYPE_UNORM8 || componentTypeId == NUR_TYPE_SNORM8) {
        // Whatever the component count.
        return componentTypeId;
    }
    const Scalar* scalar = findScalar(componentTypeId);
    if (!scalar) return NUR_TYPE_UNKNOWN;
    // A single component is the scalar itself, which vectorOfFamily() would not find as its sizes
    // begin at 2.
    return componentCount == 1 ? componentTypeId
                               : vectorOfFamily(scalar->firstVector, componentCount);
}

// The table goes by columns first, as the names do: 2 rows and 3 columns read kMatrices[1][0],
// which is NUR_TYPE_MAT3X2.
uint32_t composeMatrix(uint32_t rowCount, uint32_t columnCount) {
    static constexpr uint32_t kMatrices[3][3] = {
        {NUR_TYPE_MAT2, NUR_TYPE_MAT2X3, NUR_TYPE_MAT2X4},
        {NUR_TYPE_MAT3X2, NUR_TYPE_MAT3, NUR_TYPE_MAT3X4},
        {NUR_TYPE_MAT4X2, NUR_TYPE_MAT4X3, NUR_TYPE_MAT4},
    };
    // The column count has no lower check here. It must be at least 2, or the index would wrap
    // around; NUR_TypeId_ComposeNonOpaqueType() sends smaller ones to composeVector().
    if (rowCount < 2 || rowCount > 4 || columnCount > 4) return NUR_TYPE_UNKNOWN;
    return kMatrices[columnCount - 2][rowCount - 2];
}

// The vector or scalar of the same size, packed like the given one, with other components.
uint32_t withComponentType(const NUR_BuiltinTypeInfo& type, uint32_t componentTypeId) {
    // Only the packed families keep small components together in a channel, so the flag decides
    // which family the new type comes from.
    return type.flags & NUR_BUILTIN_PACKED
               ? NUR_TypeId_ComposePackedType(componentTypeId, type.componentCount)
               : composeVector(componentTypeId, type.componentCount);
}

bool isSamplerOrImage(const NUR_BuiltinTypeInfo& type) {
    return type.kind == NUR_TYPEKIND_SAMPLER || (type.flags & NUR_BUILTIN_ANY_IMAGE);
}

}  // namespace

// Components of a packed type share channels, so its bytes count, at four to a channel: two packed
// halves have 4 bytes and enable x, four have 8 and enable x and y. Other types enable one channel
// for each that they have.
uint32_t NUR_TypeId_Conv2Enable(uint32_t typeId) {
    const NUR_BuiltinTypeInfo& type = typeInfo(typeId);
    // Asked first, so that samplers and images get all four channels whatever their table entry
    // says of channels.
    if (isSamplerOrImage(type)) return NUR_ENABLE_XYZW;
    if (!(type.flags & NUR_BUILTIN_PACKED)) return tzc::leadingChannels(type.channels);
    if (type.byteSize <= 4) return NUR_ENABLE_X;
    return type.byteSize <= 8 ? NUR_ENABLE_XY : NUR_ENABLE_XYZW;
}

// What one register of the type holds, not the whole value. Packed types and samplers have no case
// of their own here, unlike in NUR_TypeId_Conv2Enable().
uint32_t NUR_TypeId_Conv2RegEnable(uint32_t typeId) {
    return tzc::leadingChannels(typeInfo(typeId).componentsPerReg);
}

// Channels beyond the last one of the type repeat it, so that a read of all four stays within the
// value: two channels give xyyy.
uint32_t NUR_TypeId_Conv2Swizzle(uint32_t typeId) {
    const NUR_BuiltinTypeInfo& type = typeInfo(typeId);
    if (isSamplerOrImage(type)) return NUR_SWIZZLE_XYZW;
    if (type.flags & NUR_BUILTIN_PACKED) {
        if (type.byteSize <= 4) return NUR_SWIZZLE_XXXX;
        // Three shorts have 6 bytes, and this swizzle although they lie in x and y.
        return type.byteSize == 8 ? NUR_SWIZZLE_XYYY : NUR_SWIZZLE_XYZW;
    }
    switch (type.channels) {
        // Types without channels are treated like scalars.
        case 0:
        case 1:
            return NUR_SWIZZLE_XXXX;
        case 2:
            return NUR_SWIZZLE_XYYY;
        case 3:
            return NUR_SWIZZLE_XYZZ;
        default:
            return NUR_SWIZZLE_XYZW;
    }
}

// Column counts of 0 and 1 both mean a scalar or vector. For a matrix, componentCount is the
// number of rows.
uint32_t NUR_TypeId_ComposeNonOpaqueType(uint32_t componentTypeId, uint32_t componentCount,
                                         uint32_t columnCount) {
    return columnCount < 2 ? composeVector(componentTypeId, componentCount)
                           : composeMatrix(componentCount, columnCount);
}

// Four ushorts give NUR_TYPE_USHORT_P2 + 2. Components that fill a channel have no packed family
// and get their ordinary vector. The norm types of bytes are unknown here, though composeVector()
// returns them as they are.
uint32_t NUR_TypeId_ComposePackedType(uint32_t componentTypeId, uint32_t componentCount) {
    const Scalar* scalar = findScalar(componentTypeId);
    if (!scalar) return NUR_TYPE_UNKNOWN;
    if (componentCount == 1) return componentTypeId;
    return vectorOfFamily(
        scalar->firstPackedVector ? scalar->firstPackedVector : scalar->firstVector,
        componentCount);
}

// The number of coordinates without an array layer, where a cube takes a direction of three. Types
// that are not built in, and built-in ones with none of these flags, count as two-dimensional.
uint32_t NUR_TypeId_GetSamplerDimension(uint32_t typeId) {
    if (!tzc::isBuiltinType(typeId)) return 2;
    uint32_t flags = builtinType(typeId).flags;
    if (flags & (NUR_BUILTIN_SAMPLER_3D | NUR_BUILTIN_SAMPLER_CUBE)) return 3;
    if (flags & NUR_BUILTIN_SAMPLER_2D) return 2;
    return flags & NUR_BUILTIN_SAMPLER_1D ? 1 : 2;
}

// NUR_TYPE_SAMPLER_2D has no row because its image is also the answer for everything not listed. A
// sampler type added without a row would get that image too, with no sign of an error.
uint32_t NUR_TypeId_ConvertSamplerTypeToImageType(NUR_Shader*, uint32_t samplerTypeId) {
    static constexpr struct {
        uint32_t sampler;
        uint32_t image;
    } kImages[] = {
        {NUR_TYPE_SAMPLER_1D, NUR_TYPE_IMAGE_1D},
        {NUR_TYPE_SAMPLER_3D, NUR_TYPE_IMAGE_3D},
        {NUR_TYPE_ISAMPLER_1D, NUR_TYPE_IIMAGE_1D},
        {NUR_TYPE_ISAMPLER_2D, NUR_TYPE_IIMAGE_2D},
        {NUR_TYPE_ISAMPLER_3D, NUR_TYPE_IIMAGE_3D},
        {NUR_TYPE_USAMPLER_1D, NUR_TYPE_UIMAGE_1D},
        {NUR_TYPE_USAMPLER_2D, NUR_TYPE_UIMAGE_2D},
        {NUR_TYPE_USAMPLER_3D, NUR_TYPE_UIMAGE_3D},
        {NUR_TYPE_SAMPLER_1D_ARRAY, NUR_TYPE_IMAGE_1D_ARRAY},
        {NUR_TYPE_SAMPLER_2D_ARRAY, NUR_TYPE_IMAGE_2D_ARRAY},
        {NUR_TYPE_ISAMPLER_1D_ARRAY, NUR_TYPE_IIMAGE_1D_ARRAY},
        {NUR_TYPE_ISAMPLER_2D_ARRAY, NUR_TYPE_IIMAGE_2D_ARRAY},
        {NUR_TYPE_USAMPLER_1D_ARRAY, NUR_TYPE_UIMAGE_1D_ARRAY},
        {NUR_TYPE_USAMPLER_2D_ARRAY, NUR_TYPE_UIMAGE_2D_ARRAY},
        {NUR_TYPE_SAMPLER_BUFFER, NUR_TYPE_IMAGE_BUFFER},
        {NUR_TYPE_ISAMPLER_BUFFER, NUR_TYPE_IIMAGE_BUFFER},
        {NUR_TYPE_USAMPLER_BUFFER, NUR_TYPE_UIMAGE_BUFFER},
    };
    for (auto [sampler, image] : kImages) {
        if (sampler == samplerTypeId) return image;
    }
    return NUR_TYPE_IMAGE_2D;
}

// Keeps size and packing and changes only the sign. For three ints made unsigned, the row of
// NUR_TYPE_INT names NUR_TYPE_UINT, and composeVector() makes that a vector of three.
uint32_t NUR_TypeId_ConvertIntegerType(NUR_Shader*, uint32_t typeId, uint32_t toUnsigned) {
    const NUR_BuiltinTypeInfo& type = typeInfo(typeId);
    // The class that the type must have for there to be anything to convert. Floats, and integers
    // that already have the wanted sign, come back unchanged.
    uint32_t otherClass = toUnsigned ? NUR_BUILTIN_SIGNED : NUR_BUILTIN_UNSIGNED;
    const Scalar* scalar = findScalar(type.componentTypeId);
    if (!(type.flags & otherClass) || !scalar) return typeId;
    return withComponentType(type, toUnsigned ? scalar->unsignedTypeId : scalar->signedTypeId);
}

// Both components have 16 bits, so the new type has the same size and packing: NUR_TYPE_HALF_P2
// becomes NUR_TYPE_USHORT_P2. Types of other components come back unchanged.
uint32_t NUR_TypeId_ConvertHalfToUshort(NUR_Shader*, uint32_t typeId) {
    const NUR_BuiltinTypeInfo& type = typeInfo(typeId);
    if (type.componentTypeId != NUR_TYPE_HALF) return typeId;
    return withComponentType(type, NUR_TYPE_USHORT);
}
