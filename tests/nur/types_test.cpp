// The table of built-in types: rules that hold over whole families, and the conversions of ids.
#include <gmock/gmock.h>

#include <cstring>
#include <utility>

#include "nur/symbol/builtin_names.h"
#include "nur/type/table.h"
#include "support/block_table.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/swizzle.h"

using tzc::builtinType;

namespace {

// Calls the check for each id from 0 up to, but not including, NUR_TYPE_BUILTIN_COUNT, and adds
// the type's name to the message of a check that fails. The check is one object for the whole
// walk, so a mutable lambda keeps its state from row to row. An ASSERT or a return in the lambda
// leaves only that call, and the walk goes on with the next type.
template <class Check>
void forAllTypes(Check check) {
    for (uint32_t id = 0; id < NUR_TYPE_BUILTIN_COUNT; ++id) {
        const NUR_BuiltinTypeInfo& type = builtinType(id);
        SCOPED_TRACE(type.name);
        check(type);
    }
}

TEST(BuiltinTypes, TableEndsWithARowWithoutName) {
    // The counter lives in the lambda and goes up by one per row, so the row at index 5 must carry
    // the typeId 5. Whoever adds a type has to keep ids and places equal, since an id is used as
    // an index everywhere below.
    forAllTypes([id = 0u](const NUR_BuiltinTypeInfo& type) mutable {
        ASSERT_NE(type.name, nullptr);
        EXPECT_EQ(type.typeId, id++);
        // Addresses are compared, not contents: both ways to a type must lead to the same row.
        EXPECT_EQ(NUR_Shader_GetBuiltInTypes(type.typeId), &type);
    });
    // The row just past the last id can be read and has a null name, where a walk without the
    // count can stop.
    EXPECT_EQ(builtinType(NUR_TYPE_BUILTIN_COUNT).name, nullptr);
}

// A new shader's string table has the built-in variables and then the names of the types, each
// string once; an id is the place of its first byte.
TEST(BuiltinTypes, NameIdsAreThoseOfANewStringTable) {
    NUR_Shader shader;
    // All that follows reads the shader's tables, so a failure here ends the test.
    ASSERT_EQ(NUR_Shader_Construct(nullptr, NUR_SHADER_VERTEX, &shader), TZC_OK);
    const auto find = [&](const char* name) { return tzcBT_HashSearch(&shader.stringTable, name); };
    EXPECT_EQ(find("gl_Position"), uint32_t{NUR_NAME_GL_POSITION});
    EXPECT_EQ(find("gl_ViewIndex"), uint32_t{NUR_NAME_GL_VIEW_INDEX});
    // The place where the next new string has to begin. It starts behind the names of the built-in
    // variables.
    uint32_t end = NUR_NAME_UPPER_BOUND;
    const auto expectName = [&](uint32_t id, const char* name) {
        EXPECT_EQ(find(name), id);
        EXPECT_STREQ(static_cast<const char*>(tzc::entryAt(shader.stringTable, id)), name);
        // A name with the id 0 does not belong to the run of strings that begins at the upper
        // bound, so it must not move the end.
        if (!id) return;
        // The exchange gives back the old end, which must be this id, and stores the place after
        // the terminating zero. A name of 5 characters at 100 moves the end to 106. So the names
        // must follow each other in the order of the walk, with no gap and no string between them.
        EXPECT_EQ(std::exchange(end, id + std::strlen(name) + 1), id);
    };
    forAllTypes([&](const NUR_BuiltinTypeInfo& type) {
        expectName(type.nameId, type.name);
        // A second name lies directly behind the first one of the same type, so it has to be
        // checked before the next row.
        if (type.altName) expectName(type.altNameId, type.altName);
        // The type table of a new shader already has the built-in types, each at its own id.
        const auto& known = *static_cast<NUR_Type*>(tzc::entryAt(shader.typeTable, type.typeId));
        EXPECT_EQ(known.nameId, type.nameId);
        // The entry itself is the key, and the search by content must come back to the same id.
        EXPECT_EQ(tzcBT_HashSearch(&shader.typeTable, &known), type.typeId);
    });
    // Nothing may follow the name of the last type in a new table.
    EXPECT_EQ(tzc::endId(shader.stringTable), end);
    EXPECT_EQ(NUR_Shader_Destroy(&shader), TZC_OK);
}

// A register holds four channels of four bytes.
TEST(BuiltinTypes, ValuesFitTheirRegisters) {
    forAllTypes([](const NUR_BuiltinTypeInfo& type) {
        // The size of one component decides whether the type counts as 64 bits wide.
        const NUR_BuiltinTypeInfo& component = builtinType(type.componentTypeId);
        const bool isPacked = type.flags & NUR_BUILTIN_PACKED;
        const bool is64Bit = component.byteSize == 8;
        EXPECT_LE(type.channels, 4u);
        switch (type.kind) {
            case NUR_TYPEKIND_SCALAR:
            case NUR_TYPEKIND_VECTOR: {
                const uint32_t perReg = type.componentsPerReg;
                // Rounds up to whole registers: 16 components at four per register give (16 + 3) /
                // 4 = 4, and 3 components at three per register give (3 + 2) / 3 = 1.
                const uint32_t regs = (type.componentCount + perReg - 1) / perReg;
                // Components of eight bytes take twice as many registers as their number alone
                // would need.
                EXPECT_EQ(type.regCount, is64Bit ? 2 * regs : regs);
                EXPECT_EQ(component.kind, uint32_t{NUR_TYPEKIND_SCALAR});
                // Packed components lie close together, so eight shorts take 16 bytes, and the row
                // type is what fits into one register.
                if (isPacked) {
                    EXPECT_EQ(type.byteSize, type.componentCount * component.byteSize);
                    EXPECT_EQ(builtinType(type.rowTypeId).componentCount, perReg);
                } else {
                    // Without packing each component has a channel to itself, however narrow it
                    // is.
                    EXPECT_EQ(perReg, type.channels);
                }
                break;
            }
            // For a matrix, componentCount is the length of one column, regCount the number of
            // columns, and rowTypeId the type of a column. Four columns of 12 bytes make 48.
            case NUR_TYPEKIND_MATRIX: {
                const NUR_BuiltinTypeInfo& column = builtinType(type.rowTypeId);
                EXPECT_EQ(column.kind, uint32_t{NUR_TYPEKIND_VECTOR});
                EXPECT_EQ(column.componentCount, type.componentCount);
                EXPECT_EQ(column.componentTypeId, type.componentTypeId);
                EXPECT_EQ(type.byteSize, type.regCount * column.byteSize);
                break;
            }
            default:
                break;
        }
    });
}

TEST(BuiltinTypes, FlagsOfAComponentAreThoseOfItsVectors) {
    constexpr uint32_t kClass = NUR_BUILTIN_FLOAT | NUR_BUILTIN_INTEGER_OR_BOOL;
    forAllTypes([](const NUR_BuiltinTypeInfo& type) {
        // The two counter types are left out, as their class need not be that of their component.
        const bool isCounter =
            type.typeId == NUR_TYPE_ATOMIC_UINT || type.typeId == NUR_TYPE_ATOMIC_UINT_X4;
        // The range relies on the order of the enumerators: a kind put between scalar and matrix
        // would be checked too.
        if (type.kind >= NUR_TYPEKIND_SCALAR && type.kind <= NUR_TYPEKIND_MATRIX && !isCounter) {
            EXPECT_EQ(type.flags & kClass, builtinType(type.componentTypeId).flags & kClass);
        }
    });
}

TEST(BuiltinTypes, Flags) {
    // Whole flag words are compared, so a bit too many fails as well as one that is missing. A new
    // flag that applies to one of these types changes its number here.
    const std::pair<uint32_t, uint32_t> flags[] = {
        {NUR_TYPE_VOID, 0},
        {NUR_TYPE_FLOAT, 0x11},
        {NUR_TYPE_UNORM8, 0x41},
        {NUR_TYPE_BOOL_X3, 0x81},
        {NUR_TYPE_SHORT_P8, 0x25},
        {NUR_TYPE_SAMPLER, 0},
        {NUR_TYPE_SAMPLER_CUBE_ARRAY, 0x1400000},
        {NUR_TYPE_SAMPLER_2D_ARRAY_SHADOW, 0x2500000},
        {NUR_TYPE_SAMPLER_2D_RECT, 0x500000},
        {NUR_TYPE_ISAMPLER_1D_ARRAY, 0x480000},
        {NUR_TYPE_SAMPLER_2D_MS, 0x4100000},
        {NUR_TYPE_IMAGE_2D_ARRAY, 0x8a01},
        {NUR_TYPE_UIMAGE_CUBE_ARRAY, 0x22801},
        {NUR_TYPE_SUBPASS_INPUT, 0xc001},
        {NUR_TYPE_ISUBPASS_INPUT, 0x14001},
        {NUR_TYPE_IMAGE_2D_DEPTH, 0x8008201},
        {NUR_TYPE_IMAGE_CUBE_DEPTH_ARRAY, 0xa801},
        {NUR_TYPE_KEX_GENERIC_GL_IMAGE, 0x1},
        {NUR_TYPE_IMAGE1D_BUFFER_T, 0x1101},
        {NUR_TYPE_KEX_GENERIC_IMAGE_T, 0x701},
    };
    for (auto [typeId, expected] : flags) {
        EXPECT_EQ(builtinType(typeId).flags, expected) << builtinType(typeId).name;
    }
}

TEST(TypeIds, ComposeGivesBackEveryVectorAndMatrix) {
    forAllTypes([](const NUR_BuiltinTypeInfo& type) {
        const uint32_t component = type.componentTypeId;
        const std::string name = type.name;
        // Doubles are floats, and counters ints, to everything that composes.
        if (name.starts_with("d") || name.starts_with("atomic")) return;
        // The flag is asked before the kind, because packed types count as scalars or vectors too
        // and would otherwise be expected from the function for plain types.
        if (type.flags & NUR_BUILTIN_PACKED) {
            EXPECT_EQ(NUR_TypeId_ComposePackedType(component, type.componentCount), type.typeId);
        } else if (type.kind == NUR_TYPEKIND_VECTOR) {
            EXPECT_EQ(NUR_TypeId_ComposeNonOpaqueType(component, type.componentCount, 1),
                      type.typeId);
        } else if (type.kind == NUR_TYPEKIND_MATRIX && component == NUR_TYPE_FLOAT) {
            // The component asked for is int, yet the float matrix is expected: with several
            // columns the answer is a matrix of floats.
            EXPECT_EQ(
                NUR_TypeId_ComposeNonOpaqueType(NUR_TYPE_INT, type.componentCount, type.regCount),
                type.typeId);
        }
    });
}

TEST(TypeIds, ComposeScalarsAndTheImpossible) {
    // The last two fields are the answers expected from the two functions, where 0 says that there
    // is no such type.
    struct Case {
        uint32_t component, count, columns, plain, packed;
    };
    for (const Case& c : {
             // One component gives the scalar itself, and 0 columns count like 1. Where floats are
             // concerned, the packed function gives the plain vector. UNORM8 comes back unchanged
             // for four components, but only from the plain function.
             Case{NUR_TYPE_UINT, 1, 1, NUR_TYPE_UINT, NUR_TYPE_UINT},
             Case{NUR_TYPE_HALF, 1, 0, NUR_TYPE_HALF, NUR_TYPE_HALF},
             Case{NUR_TYPE_FLOAT, 3, 1, NUR_TYPE_FLOAT_X3, NUR_TYPE_FLOAT_X3},
             Case{NUR_TYPE_FLOAT, 5, 1, 0, 0},
             Case{NUR_TYPE_FLOAT, 0, 1, 0, 0},
             Case{NUR_TYPE_UNORM8, 4, 1, NUR_TYPE_UNORM8, 0},
             Case{NUR_TYPE_UNORM16, 1, 1, 0, 0},
             Case{NUR_TYPE_DOUBLE, 2, 1, 0, 0},
             Case{NUR_TYPE_SAMPLER_2D, 1, 1, 0, 0},
         }) {
        EXPECT_EQ(NUR_TypeId_ComposeNonOpaqueType(c.component, c.count, c.columns), c.plain);
        EXPECT_EQ(NUR_TypeId_ComposePackedType(c.component, c.count), c.packed);
    }
    // Five is one too many for the rows as well as for the columns, even if the other number is
    // possible.
    EXPECT_EQ(NUR_TypeId_ComposeNonOpaqueType(NUR_TYPE_FLOAT, 5, 2), 0u);
    EXPECT_EQ(NUR_TypeId_ComposeNonOpaqueType(NUR_TYPE_FLOAT, 2, 5), 0u);
}

TEST(TypeIds, EnablesAndSwizzles) {
    struct Case {
        uint32_t typeId, enable, regEnable, swizzle;
    };
    // The first mask counts channels of four bytes, the second one components, up to four. Three
    // packed ushorts are 6 bytes, which touch two channels, so 0x3, but three components, so 0x7.
    // The swizzle repeats the last channel in use, as XYYY for two, but USHORT_P3 has XYZW, so it
    // cannot be derived from the first mask alone.
    for (const Case& c : {
             Case{NUR_TYPE_VOID, 0x0, 0x0, NUR_SWIZZLE_XXXX},
             Case{NUR_TYPE_FLOAT_X2, 0x3, 0x3, NUR_SWIZZLE_XYYY},
             Case{NUR_TYPE_MAT4X3, 0x7, 0x7, NUR_SWIZZLE_XYZZ},
             Case{NUR_TYPE_UINT_X16, 0xf, 0xf, NUR_SWIZZLE_XYZW},
             Case{NUR_TYPE_SAMPLER_2D, 0xf, 0xf, NUR_SWIZZLE_XYZW},
             Case{NUR_TYPE_SAMPLER_T, 0xf, 0x1, NUR_SWIZZLE_XYZW},
             Case{NUR_TYPE_IMAGE_2D, 0xf, 0xf, NUR_SWIZZLE_XYZW},
             Case{NUR_TYPE_HALF_P2, 0x1, 0x3, NUR_SWIZZLE_XXXX},
             Case{NUR_TYPE_USHORT_P3, 0x3, 0x7, NUR_SWIZZLE_XYZW},
             Case{NUR_TYPE_CHAR_P8, 0x3, 0xf, NUR_SWIZZLE_XYYY},
             Case{NUR_TYPE_SHORT_P16, 0xf, 0xf, NUR_SWIZZLE_XYZW},
         }) {
        SCOPED_TRACE(builtinType(c.typeId).name);
        EXPECT_EQ(NUR_TypeId_Conv2Enable(c.typeId), c.enable);
        EXPECT_EQ(NUR_TypeId_Conv2RegEnable(c.typeId), c.regEnable);
        EXPECT_EQ(NUR_TypeId_Conv2Swizzle(c.typeId), c.swizzle);
    }
}

// The signed and the unsigned type of a shape turn into each other, whatever the shape.
TEST(TypeIds, IntegerTypesKeepTheirShape) {
    forAllTypes([](const NUR_BuiltinTypeInfo& type) {
        for (uint32_t toUnsigned : {0u, 1u}) {
            // Built-in ids are converted without a shader.
            const uint32_t id = NUR_TypeId_ConvertIntegerType(nullptr, type.typeId, toUnsigned);
            const NUR_BuiltinTypeInfo& result = builtinType(id);
            // Only these types have an unsigned partner to turn into. The signed flag is asked as
            // well, since the component alone does not decide it.
            const bool isPair =
                type.kind != NUR_TYPEKIND_MATRIX &&
                (type.componentTypeId == NUR_TYPE_INT || type.componentTypeId == NUR_TYPE_SHORT ||
                 type.componentTypeId == NUR_TYPE_CHAR || type.componentTypeId == NUR_TYPE_INT64) &&
                (type.flags & NUR_BUILTIN_SIGNED);
            if (isPair && toUnsigned) {
                EXPECT_TRUE(result.flags & NUR_BUILTIN_UNSIGNED);
                EXPECT_EQ(result.componentCount, type.componentCount);
                EXPECT_EQ(result.byteSize, type.byteSize);
                EXPECT_EQ(result.flags & NUR_BUILTIN_PACKED, type.flags & NUR_BUILTIN_PACKED);
                // The way back must end at the type it began with, so no two signed types may
                // share an unsigned one.
                EXPECT_EQ(NUR_TypeId_ConvertIntegerType(nullptr, id, 0), type.typeId);
            } else if (!(type.flags & NUR_BUILTIN_UNSIGNED)) {
                // Floats, samplers and the like, and signed types that are to be signed, come back
                // as they are.
                EXPECT_EQ(id, type.typeId);
            }
        }
    });
    EXPECT_EQ(NUR_TypeId_ConvertIntegerType(nullptr, NUR_TYPE_UINT64_X3, 0),
              uint32_t{NUR_TYPE_INT64_X3});
}

TEST(TypeIds, HalvesAsUshorts) {
    // Packed halves stay packed, and a type without halves is returned unchanged.
    const std::pair<uint32_t, uint32_t> types[] = {
        {NUR_TYPE_HALF, NUR_TYPE_USHORT},         {NUR_TYPE_HALF_X3, NUR_TYPE_USHORT_X3},
        {NUR_TYPE_HALF_X16, NUR_TYPE_USHORT_X16}, {NUR_TYPE_HALF_P8, NUR_TYPE_USHORT_P8},
        {NUR_TYPE_FLOAT_X4, NUR_TYPE_FLOAT_X4},
    };
    for (auto [typeId, expected] : types) {
        EXPECT_EQ(NUR_TypeId_ConvertHalfToUshort(nullptr, typeId), expected);
    }
}

TEST(TypeIds, Samplers) {
    struct Case {
        uint32_t typeId, dimension, image;
    };
    // A cube is looked up with three coordinates, but its image is a 2D one. Being an array adds
    // nothing to the dimension. The id 1000 gets what is given by default: two dimensions and a 2D
    // image.
    for (const Case& c : {
             Case{NUR_TYPE_SAMPLER_1D, 1, NUR_TYPE_IMAGE_1D},
             Case{NUR_TYPE_USAMPLER_1D_ARRAY, 1, NUR_TYPE_UIMAGE_1D_ARRAY},
             Case{NUR_TYPE_SAMPLER_2D, 2, NUR_TYPE_IMAGE_2D},
             Case{NUR_TYPE_ISAMPLER_3D, 3, NUR_TYPE_IIMAGE_3D},
             Case{NUR_TYPE_SAMPLER_CUBE, 3, NUR_TYPE_IMAGE_2D},
             Case{NUR_TYPE_SAMPLER_BUFFER, 2, NUR_TYPE_IMAGE_BUFFER},
             Case{1000, 2, NUR_TYPE_IMAGE_2D},
         }) {
        // The number is printed instead of a name, because 1000 need not have a row in the table.
        EXPECT_EQ(NUR_TypeId_GetSamplerDimension(c.typeId), c.dimension) << c.typeId;
        EXPECT_EQ(NUR_TypeId_ConvertSamplerTypeToImageType(nullptr, c.typeId), c.image) << c.typeId;
    }
}

}  // namespace
