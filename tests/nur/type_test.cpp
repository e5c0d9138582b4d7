// A shader's own types: which are the same, what values occupy, how blocks are laid out.
#include <utility>

#include "nur/type/table.h"
#include "test_shader.h"

using testing::ElementsAre;
using tzc::symbolAt;
using tzc::textAt;
using tzc::test::TestShader;

namespace {

// Given as the length to NUR_Type_GetVirRegCount, it keeps the length the array type has. Any
// other number stands in for the outermost length, as the case with 5 elements shows.
constexpr uint32_t kOwnLength = UINT32_MAX;

// Goes from the struct's list of field ids to the symbol, so index must be below fields->count.
// The result is the live record: tests read computed offsets from it and also write given ones
// into it before a layout is computed.
NUR_FieldInfo* fieldInfo(TestShader& shader, uint32_t structId, uint32_t index) {
    return symbolAt(shader, shader.type(structId)->fields->ids[index])->fieldInfo;
}

TEST(Type, EqualTypesShareOneId) {
    TestShader shader;
    const uint32_t array = shader.arrayOf(NUR_TYPE_FLOAT_X4, 4);
    EXPECT_GE(array, uint32_t{NUR_TYPE_BUILTIN_COUNT});
    EXPECT_EQ(shader.arrayOf(NUR_TYPE_FLOAT_X4, 4), array);
    // The stride is part of what an array type is, so one that is given makes another type than
    // the default of 0.
    EXPECT_NE(shader.arrayOf(NUR_TYPE_FLOAT_X4, 4, 32), array);
    EXPECT_NE(shader.arrayOf(NUR_TYPE_FLOAT_X4, 5), array);
    // A logarithm: 2^4 = 16 bytes, the alignment of the four floats in an element.
    EXPECT_EQ(shader.type(array)->alignmentLog2, 4u);

    const auto pointer = [&](uint32_t qualifier, uint32_t space) {
        uint32_t id;
        EXPECT_EQ(NUR_Shader_AddPointerType(shader, array, qualifier, space, &id), 0u);
        return id;
    };
    const uint32_t plain = pointer(0, NUR_ADDRSPACE_GLOBAL);
    EXPECT_EQ(pointer(0, NUR_ADDRSPACE_GLOBAL), plain);
    EXPECT_NE(pointer(NUR_QUALIFIER_CONST, NUR_ADDRSPACE_GLOBAL), plain);
    EXPECT_NE(pointer(0, NUR_ADDRSPACE_LOCAL), plain);

    // Each call fills a new list, so an equal function type can only be found by comparing the
    // parameters in it, with their order and number, and not the address of the list.
    const auto functionOf = [&](std::initializer_list<uint32_t> parameters) {
        NUR_IdList* list = nullptr;
        EXPECT_EQ(NUR_IdList_Init(&shader->pool.mm, 2, &list), 0u);
        for (uint32_t id : parameters) (void)NUR_IdList_Add(list, id);
        uint32_t id;
        EXPECT_EQ(NUR_Shader_AddFunctionType(shader, NUR_TYPE_VOID, list, &id), 0u);
        return id;
    };
    const uint32_t function = functionOf({array, NUR_TYPE_INT});
    EXPECT_EQ(functionOf({array, NUR_TYPE_INT}), function);
    EXPECT_NE(functionOf({NUR_TYPE_INT, array}), function);
    EXPECT_NE(functionOf({array}), function);

    // A base of 0 asks for an enum, which has only a name; any other base asks for a typedef of
    // that type.
    const auto named = [&](const char* name, uint32_t base) {
        uint32_t id = NUR_NONE;
        EXPECT_EQ(base ? NUR_Shader_AddTypedefType(shader, base, shader.name(name), 0, 0, &id)
                       : NUR_Shader_AddEnumType(shader, shader.name(name), &id),
                  0u);
        return id;
    };
    // An enum, a typedef of a built-in type and a typedef of one of the shader's own types.
    for (const uint32_t base : {uint32_t{0}, uint32_t{NUR_TYPE_FLOAT}, array}) {
        EXPECT_EQ(named("N", base), named("N", base));
        EXPECT_NE(named("N", base), named("M", base));
    }
    EXPECT_NE(named("N", NUR_TYPE_FLOAT), named("N", array));

    // For structs the name and the kind decide: struct S and union S live side by side.
    EXPECT_EQ(shader.structOf("S", {}), shader.structOf("S", {}));
    EXPECT_NE(shader.structOf("S", {}), shader.structOf("S", {}, true));

    // The 7 shows that a failed call leaves the output as it was. No type has the id 100000 here.
    uint32_t id = 7;
    EXPECT_NE(NUR_Shader_AddArrayType(shader, 100000, 2, 0, &id), 0u);
    EXPECT_EQ(id, 7u);
}

// Though it counts as one element.
TEST(Type, AnArrayWithoutALengthIsNoArrayOfOne) {
    TestShader shader;
    const uint32_t unsizedArray = shader.arrayOf(NUR_TYPE_FLOAT_X4, 0);
    // Changes the type in place. Later requests must still tell it from its neighbours: length 0
    // finds it again, while length 1 has to make a new type.
    nurTypeSetUnsized(shader.type(unsizedArray));
    EXPECT_EQ(shader.arrayOf(NUR_TYPE_FLOAT_X4, 0), unsizedArray);
    EXPECT_NE(shader.arrayOf(NUR_TYPE_FLOAT_X4, 1), unsizedArray);
}

TEST(Type, DuplicateStructsAreNumbered) {
    TestShader shader;
    const uint32_t name = shader.name("S");
    // With allowDuplicate set, a name already taken makes a new struct under a numbered name. With
    // 0 the call returns the struct that has the name, if there is one.
    const auto add = [&](uint32_t allowDuplicate) {
        uint32_t id;
        EXPECT_EQ(NUR_Shader_AddStructType(shader, 0, name, allowDuplicate, &id), 0u);
        return id;
    };
    const auto nameOf = [&](uint32_t id) {
        return std::string(textAt(shader, shader.type(id)->nameId));
    };
    const uint32_t first = add(1);
    const uint32_t second = add(1);
    const uint32_t third = add(1);
    EXPECT_EQ(nameOf(first), "S");
    EXPECT_EQ(nameOf(second), "S_#dup1");
    EXPECT_EQ(nameOf(third), "S_#dup2");
    // Three structs began as "S", but only the first still has exactly that name.
    EXPECT_EQ(add(0), first);
    uint32_t found;
    // A generated name is a name like any other and can be looked up.
    EXPECT_EQ(NUR_Shader_AddStructType(shader, 0, shader.name("S_#dup1"), 0, &found), TZC_OK);
    EXPECT_EQ(found, second);
}

TEST(Type, ValuesOccupyRegisters) {
    TestShader shader;
    const uint32_t unsizedArray = shader.arrayOf(NUR_TYPE_FLOAT_X4, 1);
    // Marked by hand, with length 1 kept, so that it counts as one element: 1 register and 16
    // bytes in the table below.
    shader.type(unsizedArray)->flags |= NUR_TYPEFLAG_UNSIZED_ARRAY;
    const uint32_t inner = shader.structOf("I", {{"m", NUR_TYPE_MAT3}, {"f", NUR_TYPE_FLOAT}});
    const uint32_t outer =
        shader.structOf("O", {{"v", NUR_TYPE_FLOAT_X3}, {"i", shader.arrayOf(inner, 2)}});
    const uint32_t either =
        shader.structOf("U", {{"m", NUR_TYPE_MAT4}, {"f", NUR_TYPE_FLOAT}}, true);
    uint32_t pointer;
    ASSERT_EQ(NUR_Shader_AddPointerType(shader, outer, 0, 0, &pointer), 0u);
    uint32_t alias;
    ASSERT_EQ(NUR_Shader_AddTypedefType(shader, inner, shader.name("A"), 0, 0, &alias), 0u);
    // The alias is looked through to the struct: 9 floats of the matrix and 1 more are 10 * 4 = 40
    // bytes.
    EXPECT_EQ(NUR_Type_GetTypeByteSize(shader, shader.type(alias)), 40u);

    // Registers hold up to four components of 32 bits or less, and each matrix column starts a new
    // one. Bytes are counted without padding, leaves are the members that are not structs
    // themselves. So outer has 1 + 2 * 4 = 9 registers, 12 + 2 * 40 = 92 bytes and 1 + 2 * 2 = 5
    // leaves. The union takes the registers of its largest member, max(4, 1) = 4, but the sum of
    // the bytes, 64 + 4 = 68. An empty struct still takes one register.
    const struct {
        uint32_t typeId, regs, bytes, leaves;
    } cases[] = {
        {NUR_TYPE_FLOAT_X8, 2, 32, 1},
        {NUR_TYPE_INT64_X3, 2, 24, 1},
        {NUR_TYPE_UCHAR_X4, 1, 4, 1},
        {shader.arrayOf(NUR_TYPE_HALF_X8, 3), 6, 48, 3},
        {NUR_TYPE_MAT3X2, 3, 24, 1},
        {shader.arrayOf(NUR_TYPE_MAT3, 4), 12, 144, 4},
        {unsizedArray, 1, 16, 1},
        {inner, 4, 40, 2},
        {outer, 9, 92, 5},
        {shader.arrayOf(outer, 3), 27, 276, 15},
        {either, 4, 68, 2},
        {shader.structOf("Empty", {}), 1, 0, 0},
        {pointer, 1, 0, 0},
        {shader.arrayOf(outer, 0), 0, 0, 0},
    };
    for (auto [typeId, regs, bytes, leaves] : cases) {
        SCOPED_TRACE(typeId);
        const NUR_Type* type = shader.type(typeId);
        EXPECT_EQ(NUR_Type_GetVirRegCount(shader, type, kOwnLength), regs);
        EXPECT_EQ(NUR_Type_GetTypeByteSize(shader, type), bytes);
        EXPECT_EQ(NUR_Type_GetLeafCount(shader, type), leaves);
    }
    const NUR_Type* array = shader.type(shader.arrayOf(shader.arrayOf(inner, 2), 3));
    // Only the outermost length of 3 is replaced: 5 * 2 * 4 = 40.
    EXPECT_EQ(NUR_Type_GetVirRegCount(shader, array, 5), 40u);
    // More than can be counted stays the largest number.
    const uint32_t big = shader.arrayOf(shader.arrayOf(NUR_TYPE_MAT4, 0x10000), 0x10000);
    EXPECT_EQ(NUR_Type_GetTypeByteSize(shader, shader.type(big)), UINT32_MAX);
    EXPECT_EQ(NUR_Type_GetVirRegCount(shader, shader.type(big), kOwnLength), UINT32_MAX);

    // The registers of outer[]: v, then m0 m1 m2 f twice.
    const NUR_Type* outers = shader.type(shader.arrayOf(outer, 3));
    std::vector<uint32_t> types;
    // Each element has 9 registers, so the second begins at 9 with its v, which is skipped.
    // Registers 10 and 14 begin an inner struct, and there the answer is the struct's type rather
    // than that of its first column.
    for (uint32_t n = 9 + 1; n < 18; ++n) {
        types.push_back(NUR_Type_GetVirRegType(shader, outers, n)->typeId);
    }
    constexpr uint32_t kVec3 = NUR_TYPE_FLOAT_X3;
    EXPECT_THAT(types, ElementsAre(inner, kVec3, kVec3, NUR_TYPE_FLOAT, inner, kVec3, kVec3,
                                   NUR_TYPE_FLOAT));
    // The members of a union lie over one another.
    const NUR_Type* overlaid =
        shader.type(shader.structOf("V", {{"f", NUR_TYPE_FLOAT}, {"i", inner}}, true));
    // Register 3 lies behind the single register of f, so it has to be found in i, where it
    // follows the three columns of m.
    EXPECT_EQ(NUR_Type_GetVirRegType(shader, overlaid, 3)->typeId, uint32_t{NUR_TYPE_FLOAT});
    // Eight floats fill two registers, and each of them by itself is a FLOAT_X4.
    EXPECT_EQ(NUR_Type_GetVirRegType(shader, shader.type(NUR_TYPE_FLOAT_X8), 1)->typeId,
              uint32_t{NUR_TYPE_FLOAT_X4});
}

TEST(Type, ResourcesAreCountedByClass) {
    TestShader shader;
    const uint32_t id = shader.structOf("S", {{"s", shader.arrayOf(NUR_TYPE_SAMPLER_2D, 3)},
                                              {"i", NUR_TYPE_IMAGE2D_T},
                                              {"a", NUR_TYPE_ATOMIC_UINT},
                                              {"m", NUR_TYPE_MAT4},
                                              {"f", NUR_TYPE_FLOAT}});
    // The first three arguments choose classes of resources; with all of them 0 the plain data is
    // counted. The last one counts elements in place of registers.
    const auto count = [&](uint32_t samplers, uint32_t images, uint32_t atomics,
                           uint32_t elements) {
        return NUR_Type_GetRegCountByClass(shader, shader.type(id), samplers, images, atomics,
                                           elements);
    };
    EXPECT_EQ(count(1, 0, 0, 0), 3u);
    // One image takes two registers but is one element, hence 2 here and 1 in the next line.
    EXPECT_EQ(count(0, 1, 0, 0), 2u);
    EXPECT_EQ(count(0, 1, 0, 1), 1u);
    EXPECT_EQ(count(1, 0, 1, 0), 4u);
    // Four columns of m and one float. Counted as elements, below, the same two members give 2.
    EXPECT_EQ(count(0, 0, 0, 0), 5u);
    EXPECT_EQ(NUR_Type_GetDataRegCount(shader, shader.type(id), 1), 2u);
    uint32_t pointer;
    ASSERT_EQ(NUR_Shader_AddPointerType(shader, id, 0, 0, &pointer), 0u);
    const NUR_Type* pointers = shader.type(shader.arrayOf(pointer, 4));
    // A pointer is one register of plain data, whatever it points to: the resources and data of S
    // are not counted through it.
    EXPECT_EQ(NUR_Type_GetRegCountByClass(shader, pointers, 0, 0, 0, 0), 4u);
}

// ---- memory layout

struct BlockLayout {
    std::vector<int32_t> offsets;
    std::vector<int32_t> strides;
    uint32_t size;
    bool operator==(const BlockLayout&) const = default;
};

// GoogleTest finds this operator and prints the numbers when a comparison fails, where it would
// otherwise show raw bytes.
std::ostream& operator<<(std::ostream& out, const BlockLayout& layout) {
    return out << testing::PrintToString(layout.offsets) << testing::PrintToString(layout.strides)
               << layout.size;
}

// Lays out the same block by the given rules. The shader is new each time because the calculation
// writes offsets and strides into the fields, and values already there would be taken as given by
// a second run.
BlockLayout layOut(uint32_t layoutFlags) {
    TestShader shader;
    const uint32_t inner = shader.structOf("I", {{"p", NUR_TYPE_FLOAT_X2}, {"q", NUR_TYPE_FLOAT}});
    const uint32_t members =
        shader.structOf("M", {{"a", NUR_TYPE_FLOAT},
                              {"b", NUR_TYPE_FLOAT_X3},
                              {"m", NUR_TYPE_MAT2},
                              {"r", NUR_TYPE_MAT3X2, NUR_LAYOUT_ROW_MAJOR},
                              {"c", shader.arrayOf(NUR_TYPE_FLOAT, 2)},
                              {"v", shader.arrayOf(shader.arrayOf(NUR_TYPE_FLOAT_X3, 2), 2)},
                              {"s", shader.arrayOf(inner, 2)},
                              {"z", shader.arrayOf(inner, 0)},
                              {"d", NUR_TYPE_FLOAT_X2},
                              {"w", NUR_TYPE_MAT2X3, NUR_LAYOUT_ROW_MAJOR}});
    NUR_Symbol* block = shader.add(NUR_SYM_UBO, "B", members);
    block->layoutFlags = layoutFlags;
    EXPECT_EQ(NUR_InterfaceBlock_CalcDataByteSize(shader, block, 1), 0u);
    BlockLayout layout = {{}, {}, block->uniformBlock->dataSize};
    for (uint32_t i = 0; i < shader.type(members)->fields->count; ++i) {
        layout.offsets.push_back(fieldInfo(shader, members, i)->offset);
        // A stride of -1 marks a member that is not an array. Only c, v, s and z get past this, so
        // the list has four entries.
        if (fieldInfo(shader, members, i)->arrayStride != -1) {
            layout.strides.push_back(fieldInfo(shader, members, i)->arrayStride);
        }
    }
    return layout;
}

TEST(TypeLayout, MembersFollowTheRulesOfTheirBlock) {
    // Here every array element and matrix vector starts at a multiple of 16. So c takes 2 * 16
    // bytes from 96 to 128, and the two rows of r take 32. The array z has no elements, which is
    // why d has the same offset, 224. The three rows of w run from 240 to 288.
    EXPECT_EQ(layOut(NUR_LAYOUT_STD140),
              (BlockLayout{{0, 16, 32, 64, 96, 128, 192, 224, 224, 240}, {16, 32, 16, 16}, 288}));
    // Strides now follow the element's own alignment: the floats of c lie 4 apart, the columns of
    // m 8. A FLOAT_X3 still takes up 16, so v keeps its stride of 32. The three rows of w, 8 bytes
    // each, run from 200 to 224.
    EXPECT_EQ(layOut(NUR_LAYOUT_STD430),
              (BlockLayout{{0, 16, 32, 48, 80, 96, 160, 192, 192, 200}, {4, 32, 16, 16}, 224}));
    // Nothing is padded: b follows a at 4, an element of v is 2 * 12 = 24 bytes, and one of s is 8
    // + 4 = 12.
    EXPECT_EQ(layOut(NUR_LAYOUT_PACKED),
              (BlockLayout{{0, 4, 16, 32, 56, 64, 112, 136, 136, 144}, {4, 24, 12, 12}, 168}));
}

// A member's order wins over that of its block, for all that is in the member.
TEST(TypeLayout, OrderOfMembers) {
    TestShader shader;
    const auto sizeOf = [&](const char* name, uint32_t blockOrder, uint32_t memberOrder) {
        // The calls share one shader, where a struct is found again by its name. Without a name
        // for each call, the members would pile up in one struct.
        const std::string inner = std::string(name) + "Inner";
        const uint32_t structId = shader.structOf(inner.c_str(), {{"m", NUR_TYPE_MAT2X4}});
        NUR_Symbol* block =
            shader.add(NUR_SYM_UBO, name, shader.structOf(name, {{"s", structId, memberOrder}}));
        block->layoutFlags = NUR_LAYOUT_STD140 | blockOrder;
        EXPECT_EQ(NUR_InterfaceBlock_CalcDataByteSize(shader, block, 1), 0u);
        return block->uniformBlock->dataSize;
    };
    // The matrix has two columns of four floats. By columns that is two vectors, by rows four of
    // two floats each, and std140 gives every vector 16 bytes.
    constexpr uint32_t kTwoColumns = 2 * 16, kFourRows = 4 * 16;
    // A member order of 0 says nothing, so the order of the block reaches down through the struct
    // to the matrix.
    EXPECT_EQ(sizeOf("A", NUR_LAYOUT_ROW_MAJOR, 0), kFourRows);
    EXPECT_EQ(sizeOf("B", NUR_LAYOUT_ROW_MAJOR, NUR_LAYOUT_COLUMN_MAJOR), kTwoColumns);
    EXPECT_EQ(sizeOf("C", NUR_LAYOUT_COLUMN_MAJOR, NUR_LAYOUT_ROW_MAJOR), kFourRows);
    EXPECT_EQ(sizeOf("D", NUR_LAYOUT_COLUMN_MAJOR, 0), kTwoColumns);
}

TEST(TypeLayout, CharsAndShortsLieTogether) {
    const auto layOutSmall = [](uint32_t layoutFlags) {
        TestShader shader;
        const uint32_t members = shader.structOf("M", {{"a", NUR_TYPE_UCHAR_X4},
                                                       {"b", NUR_TYPE_CHAR_X3},
                                                       {"c", NUR_TYPE_USHORT_X2},
                                                       {"d", shader.arrayOf(NUR_TYPE_UCHAR_X4, 3)},
                                                       {"e", shader.arrayOf(NUR_TYPE_CHAR_X3, 2)},
                                                       {"f", shader.arrayOf(NUR_TYPE_SHORT_X4, 2)},
                                                       {"g", shader.arrayOf(NUR_TYPE_HALF_X4, 2)}});
        NUR_Symbol* block = shader.add(NUR_SYM_BUFFER, "B", members);
        block->layoutFlags = layoutFlags;
        EXPECT_EQ(NUR_InterfaceBlock_CalcDataByteSize(shader, block, 1), 0u);
        BlockLayout layout = {{}, {}, block->storageBlock->dataSize};
        for (uint32_t i = 0; i < 7; ++i) {
            layout.offsets.push_back(fieldInfo(shader, members, i)->offset);
            // The members from d on are the arrays.
            if (i >= 3) layout.strides.push_back(fieldInfo(shader, members, i)->arrayStride);
        }
        return layout;
    };
    // Three chars are padded to 4 bytes, so c begins at 8 and the elements of e lie 4 apart. The
    // arrays then take 3 * 4, 2 * 4, 2 * 8 and 2 * 8 bytes, from 12 up to 64.
    EXPECT_EQ(layOutSmall(NUR_LAYOUT_STD430),
              (BlockLayout{{0, 4, 8, 12, 24, 32, 48}, {4, 4, 8, 8}, 64}));
    // The single members lie as before; only the array strides grow to 16. So d runs from 16 to 16
    // + 3 * 16 = 64.
    EXPECT_EQ(layOutSmall(NUR_LAYOUT_STD140),
              (BlockLayout{{0, 4, 8, 16, 64, 96, 128}, {16, 16, 16, 16}, 160}));
}

TEST(TypeLayout, MembersOfAUnionShareTheirPlace) {
    TestShader shader;
    const uint32_t either = shader.structOf(
        "U", {{"f", NUR_TYPE_FLOAT}, {"m", NUR_TYPE_MAT4}, {"v", NUR_TYPE_FLOAT_X3}}, true);
    const uint32_t members = shader.structOf("M", {{"u", either}, {"f", NUR_TYPE_FLOAT}});
    NUR_Symbol* block = shader.add(NUR_SYM_BUFFER, "B", members);
    block->layoutFlags = NUR_LAYOUT_STD430;
    ASSERT_EQ(NUR_InterfaceBlock_CalcDataByteSize(shader, block, 1), 0u);
    for (uint32_t i = 0; i < 3; ++i) EXPECT_EQ(fieldInfo(shader, either, i)->offset, 0) << i;
    // The union is as large as its largest member, the matrix with 4 * 16 bytes, though that is
    // not the last one.
    EXPECT_EQ(fieldInfo(shader, members, 1)->offset, 64);
}

// Whatever the order of the elements, no column or row reaches into the next one.
TEST(TypeLayout, MatrixVectorsNeverOverlap) {
    TestShader shader;
    // Relies on the ids of the matrix types following one another without a gap.
    for (uint32_t id = NUR_TYPE_MAT2; id <= NUR_TYPE_DMAT4X3; ++id) {
        const NUR_BuiltinTypeInfo& info = tzc::builtinType(id);
        const uint32_t componentSize = info.componentTypeId == NUR_TYPE_HALF ? 2 : 4;
        for (uint32_t rules : {NUR_LAYOUT_STD140, NUR_LAYOUT_STD430, NUR_LAYOUT_PACKED}) {
            for (uint32_t order : {NUR_LAYOUT_ROW_MAJOR, NUR_LAYOUT_COLUMN_MAJOR}) {
                SCOPED_TRACE(testing::Message() << info.name << " " << rules << " " << order);
                const bool byRow = order == NUR_LAYOUT_ROW_MAJOR;
                // The registers of a matrix are its columns, so a row has one component from each
                // register. MAT3X2, three registers of two, is three vectors of 2 by column and
                // two vectors of 3 by row.
                const uint32_t length = byRow ? info.regCount : info.componentCount;
                const uint32_t count = byRow ? info.componentCount : info.regCount;
                uint32_t offset, size, stride, alignment;
                // Starting at byte 1 shows whether alignment is applied: packed rules leave the
                // matrix there, the others move it up to the first multiple of its alignment,
                // which is the alignment itself.
                ASSERT_EQ(NUR_Type_CalcByteOffset(shader, shader.type(id), 0, rules | order, 1,
                                                  &offset, &size, &stride, &alignment),
                          0u);
                // The lower bound keeps vectors apart; the upper one says that none is given more
                // room than four components need.
                EXPECT_GE(stride, length * componentSize);
                EXPECT_LE(stride, 4 * componentSize);
                // The padding behind the last vector belongs to the size too.
                EXPECT_EQ(size, stride * count);
                if (rules == NUR_LAYOUT_PACKED) {
                    EXPECT_EQ(offset, 1u);
                } else {
                    EXPECT_EQ(offset, alignment);
                }
            }
        }
    }
}

TEST(TypeLayout, GivenValuesWin) {
    TestShader shader;
    const uint32_t members = shader.structOf("M", {{"last", NUR_TYPE_FLOAT_X4},
                                                   {"first", shader.arrayOf(NUR_TYPE_FLOAT, 4)},
                                                   {"next", NUR_TYPE_FLOAT}});
    // Offsets and strides written before the calculation are kept. The members are declared in
    // another order than they lie in memory, so neither the next offset nor the size can come from
    // simply adding up.
    fieldInfo(shader, members, 0)->offset = 256;
    fieldInfo(shader, members, 1)->offset = 0;
    fieldInfo(shader, members, 1)->arrayStride = 32;
    NUR_Symbol* block = shader.add(NUR_SYM_BUFFER, "B", members);
    block->layoutFlags = NUR_LAYOUT_STD430;
    ASSERT_EQ(NUR_InterfaceBlock_CalcDataByteSize(shader, block, 1), 0u);
    // Follows the member declared just before it, with that one's given stride: 0 + 4 * 32 = 128.
    EXPECT_EQ(fieldInfo(shader, members, 2)->offset, 128);
    // The size is the furthest end of any member, 256 + 16, and not the end of the last one
    // declared, 132.
    EXPECT_EQ(block->storageBlock->dataSize, 272u);

    // An array type may say its stride too, as may the one inside it. Code counts by that.
    const uint32_t wide = shader.arrayOf(NUR_TYPE_FLOAT_X4, 3, 32);
    const uint32_t lists = shader.structOf(
        "L", {{"one", wide}, {"several", shader.arrayOf(wide, 2)}, {"next", NUR_TYPE_FLOAT}});
    // Contradicts the 32 in the array type on purpose; the type's own stride has to win.
    fieldInfo(shader, lists, 0)->arrayStride = 16;
    block = shader.add(NUR_SYM_BUFFER, "L", lists);
    ASSERT_EQ(NUR_InterfaceBlock_CalcDataByteSize(shader, block, 1), 0u);
    EXPECT_EQ(fieldInfo(shader, lists, 0)->arrayStride, 32);
    // An element of the outer array is a whole inner one, 3 * 32 = 96 bytes. So "one" ends at 96,
    // and "several" ends 2 * 96 later.
    EXPECT_EQ(fieldInfo(shader, lists, 1)->arrayStride, 96);
    EXPECT_EQ(fieldInfo(shader, lists, 2)->offset, 3 * 96);

    // Two columns as far apart as the front end says.
    const uint32_t matrix = shader.structOf("N", {{"m", NUR_TYPE_MAT2}, {"f", NUR_TYPE_FLOAT}});
    fieldInfo(shader, matrix, 0)->matrixStride = 16;
    block = shader.add(NUR_SYM_BUFFER, "N", matrix);
    ASSERT_EQ(NUR_InterfaceBlock_CalcDataByteSize(shader, block, 1), 0u);
    // The two columns take 2 * 16 bytes.
    EXPECT_EQ(fieldInfo(shader, matrix, 1)->offset, 32);

    // What no 32-bit offset reaches is an error.
    const uint32_t big = shader.structOf("Big", {{"a", shader.arrayOf(NUR_TYPE_MAT4, 0x8000000)}});
    EXPECT_NE(NUR_InterfaceBlock_CalcDataByteSize(shader, shader.add(NUR_SYM_UBO, "Big", big), 1),
              0u);
    // Only a structure has members.
    block = shader.add(NUR_SYM_UBO, "V", NUR_TYPE_FLOAT_X4);
    EXPECT_EQ(NUR_InterfaceBlock_CalcDataByteSize(shader, block, 1), TZC_ERR_INVALID_ARGUMENT);
    // No block has room for what has no size, and only two kinds of blocks lie in memory.
    const uint32_t nothing = shader.structOf("T", {{"v", NUR_TYPE_VOID}});
    block = shader.add(NUR_SYM_UBO, "T", nothing);
    EXPECT_EQ(NUR_InterfaceBlock_CalcDataByteSize(shader, block, 1), TZC_ERR_INVALID_DATA);
    // The same members were laid out in a buffer above, so it is the kind of the block that is
    // refused.
    block = shader.add(NUR_SYM_IOBLOCK, "IO", members);
    EXPECT_EQ(NUR_InterfaceBlock_CalcDataByteSize(shader, block, 1), TZC_ERR_INVALID_ARGUMENT);
    // The logarithm stops at 7: 256 gets it like 128, and so does 3, which is no power of two. An
    // alignment of 0 is stored as 0.
    for (const auto& [bytes, log2] : {std::pair{128, 7}, {256, 7}, {3, 7}, {16, 4}, {0, 0}}) {
        NUR_Type_SetAlignment(shader.type(big), bytes);
        EXPECT_EQ(shader.type(big)->alignmentLog2, log2) << bytes;
    }
}

// Questions for drivers, which the library has no use for.
TEST(Type, WhatOnlyDriversAsk) {
    TestShader shader;
    const uint32_t array = shader.arrayOf(NUR_TYPE_MAT4, 3);
    const uint32_t pair = shader.structOf("S", {{"a", array}, {"b", NUR_TYPE_FLOAT}});
    // Each step goes one level down: from array to element, from matrix to column, from vector to
    // component. A struct has no single element type and gives 0.
    const auto elementOf = [&](uint32_t id) {
        return NUR_Type_GetElementTypeId(shader, shader.type(id));
    };
    EXPECT_EQ(elementOf(array), uint32_t{NUR_TYPE_MAT4});
    EXPECT_EQ(elementOf(NUR_TYPE_MAT4), uint32_t{NUR_TYPE_FLOAT_X4});
    EXPECT_EQ(elementOf(NUR_TYPE_INT_X2), uint32_t{NUR_TYPE_INT});
    EXPECT_EQ(elementOf(pair), 0u);
    const uint32_t pairs = shader.arrayOf(pair, 2);
    for (const uint32_t id : {pair, pairs, shader.arrayOf(pairs, 3)})
        EXPECT_TRUE(NUR_Type_IsStructOrStructArray(shader, shader.type(id)));
    EXPECT_FALSE(NUR_Type_IsStructOrStructArray(shader, shader.type(array)));
    EXPECT_EQ(NUR_Type_GetVirRegCountToLastField(shader, shader.type(array)), 12u);
    // The 3 * 4 registers of the array and one for b; two such structs in an array make 26.
    EXPECT_EQ(NUR_Type_GetVirRegCountToLastField(shader, shader.type(pair)), 13u);
    EXPECT_EQ(NUR_Type_GetVirRegCountToLastField(shader, shader.type(shader.arrayOf(pair, 2))),
              26u);
    const NUR_Type* triples = shader.type(shader.arrayOf(NUR_TYPE_INT_X3, 2));
    // The enable mask is that of an array's element, here three components. A struct has none,
    // hence the 0 below.
    EXPECT_EQ(NUR_Type_Conv2Enable(triples), NUR_ENABLE_XYZ);
    EXPECT_EQ(NUR_Type_Conv2Enable(shader.type(shader.arrayOf(pair, 2))), 0u);
    // Finds the array type made above, four by four floats three times, and makes no second one. A
    // length of UINT32_MAX, in the next call, means no array at all.
    EXPECT_EQ(NUR_Shader_ComposeNonOpaqueArrayType(shader, NUR_TYPE_FLOAT, 4, 4, 3), array);
    EXPECT_EQ(NUR_Shader_ComposeNonOpaqueArrayType(shader, NUR_TYPE_INT, 2, 1, UINT32_MAX),
              uint32_t{NUR_TYPE_INT_X2});
}

// ---- identity and aliases

TEST(TypeIdentity, ComparesWhatTypesAreNotTheirIds) {
    TestShader a;
    TestShader b;
    b.arrayOf(NUR_TYPE_INT, 99);  // shifts the ids of the second shader
    const auto identical = [&](uint32_t idA, uint32_t idB) {
        return NUR_Type_Identical(a, a.type(idA), b, b.type(idB)) != 0;
    };
    const auto make = [](TestShader& shader, const char* name, const char* field, uint32_t length) {
        return shader.structOf(
            name, {{field, shader.arrayOf(NUR_TYPE_FLOAT_X4, length)}, {"n", NUR_TYPE_INT}});
    };
    const uint32_t structA = make(a, "S", "x", 4);
    const uint32_t structB = make(b, "T", "x", 4);
    // The names of ordinary structs do not count, while the names of fields and the lengths of
    // arrays inside do.
    EXPECT_TRUE(identical(structA, structB));
    EXPECT_FALSE(identical(structA, make(b, "U", "y", 4)));
    EXPECT_FALSE(identical(structA, make(b, "V", "x", 5)));
    EXPECT_TRUE(identical(NUR_TYPE_FLOAT, NUR_TYPE_FLOAT));
    EXPECT_FALSE(identical(NUR_TYPE_FLOAT, NUR_TYPE_INT));
    EXPECT_FALSE(identical(NUR_TYPE_FLOAT, structB));

    // The generated names of anonymous structs count, offsets always do.
    a.type(structA)->flags |= NUR_TYPEFLAG_ANONYMOUS;
    EXPECT_FALSE(identical(structA, structB));
    b.type(structB)->flags |= NUR_TYPEFLAG_ANONYMOUS;
    EXPECT_FALSE(identical(structA, structB));
    b.type(structB)->nameId = b.name("S");
    EXPECT_TRUE(identical(structA, structB));
    // The offset was the same on both sides until now, so this alone makes them differ.
    fieldInfo(b, structB, 1)->offset = 8;
    EXPECT_FALSE(identical(structA, structB));
}

// Each of them as it is made in two shaders, where it has different ids.
TEST(TypeIdentity, EveryPartOfATypeTellsItFromOthers) {
    const auto make = [](TestShader& shader) {
        const uint32_t array = shader.arrayOf(NUR_TYPE_FLOAT_X4, 4);
        std::vector<uint32_t> ids = {array,
                                     shader.arrayOf(NUR_TYPE_FLOAT_X4, 5),
                                     shader.arrayOf(NUR_TYPE_INT_X4, 4),
                                     shader.structOf("S", {{"a", array}}),
                                     shader.structOf("U", {{"a", array}}, true),
                                     shader.structOf("T", {{"a", array}, {"b", NUR_TYPE_INT}})};
        for (const auto& [base, qualifier, space] :
             {std::tuple(array, 0, NUR_ADDRSPACE_GLOBAL),
              {array, NUR_QUALIFIER_CONST, NUR_ADDRSPACE_GLOBAL},
              {array, 0, NUR_ADDRSPACE_LOCAL},
              {ids[1], 0, NUR_ADDRSPACE_GLOBAL}}) {
            // The new entry is added first and its address passed on, so the call writes the id
            // straight into the vector. The address need only last for this call, as the next
            // entry may move the vector's contents.
            EXPECT_EQ(
                NUR_Shader_AddPointerType(shader, base, qualifier, space, &ids.emplace_back()), 0u);
        }
        for (const auto& [result, parameters] :
             {std::pair<uint32_t, std::vector<uint32_t>>{NUR_TYPE_VOID, {}},
              {NUR_TYPE_VOID, {array}},
              {NUR_TYPE_VOID, {array, NUR_TYPE_INT}},
              {NUR_TYPE_VOID, {array, NUR_TYPE_FLOAT}},
              {NUR_TYPE_INT, {array, NUR_TYPE_INT}}}) {
            NUR_IdList* list = nullptr;
            EXPECT_EQ(NUR_IdList_Init(&shader->pool.mm, 2, &list), 0u);
            for (uint32_t id : parameters) (void)NUR_IdList_Add(list, id);
            EXPECT_EQ(NUR_Shader_AddFunctionType(shader, result, list, &ids.emplace_back()), 0u);
        }
        return ids;
    };
    TestShader a, b;
    b.arrayOf(NUR_TYPE_INT, 99);
    const std::vector<uint32_t> idsA = make(a), idsB = make(b);
    for (size_t i = 0; i < idsA.size(); ++i) {
        for (size_t j = 0; j < idsB.size(); ++j) {
            // Both lists are made in the same order, so a type may match only the one at its own
            // index. Any part that the comparison ignored would show up as a match beside the
            // diagonal.
            EXPECT_EQ(NUR_Type_Identical(a, a.type(idsA[i]), b, b.type(idsB[j])), i == j)
                << i << " " << j;
        }
    }
    // A missing type on either side is an answer of "not identical" and no error.
    EXPECT_FALSE(NUR_Type_Identical(a, nullptr, b, b.type(idsB[0])));
    EXPECT_FALSE(NUR_Type_Identical(a, a.type(idsA[0]), b, nullptr));
}

TEST(TypeIdentity, EndsWithTypesThatPointToThemselves) {
    TestShader shaders[2];
    uint32_t ids[2];
    for (int i = 0; i < 2; ++i) {
        TestShader& shader = shaders[i];
        // The struct is made empty to get an id the pointer can refer to. The second structOf with
        // the same name finds it again and adds the fields.
        ids[i] = shader.structOf("Node", {});
        uint32_t pointer;
        ASSERT_EQ(NUR_Shader_AddPointerType(shader, ids[i], 0, 0, &pointer), 0u);
        shader.structOf("Node", {{"left", pointer}, {"right", pointer}});
    }
    // Following left leads back to the pair of nodes being compared, so a comparison that just
    // went on through pointers would never return.
    EXPECT_TRUE(NUR_Type_Identical(shaders[0], shaders[0].type(ids[0]), shaders[1],
                                   shaders[1].type(ids[1])));
}

// Seen from one of them, a circle of two looks like the type that points to itself, up to the
// second.
TEST(TypeIdentity, SeesADifferenceBehindAPointerBack) {
    for (const bool isAlike : {true, false}) {
        TestShader a, b;
        const auto pointer = [](TestShader& shader, uint32_t to) {
            uint32_t id = NUR_NONE;
            EXPECT_EQ(NUR_Shader_AddPointerType(shader, to, 0, 0, &id), 0u);
            return id;
        };
        const uint32_t node = a.structOf("Node", {});
        a.structOf("Node", {{"next", pointer(a, node)}, {"value", NUR_TYPE_INT}});
        const uint32_t first = b.structOf("First", {}), second = b.structOf("Second", {});
        b.structOf("First", {{"next", pointer(b, second)}, {"value", NUR_TYPE_INT}});
        const uint32_t other = isAlike ? NUR_TYPE_INT : NUR_TYPE_FLOAT;
        // In the first shader every next leads back to the one node; in the second it leads to
        // Second, whose value may differ. Having met Node before is therefore no reason to stop:
        // what counts is whether the pair of Node and Second was compared.
        b.structOf("Second", {{"next", pointer(b, first)}, {"value", other}});
        EXPECT_EQ(NUR_Type_Identical(a, a.type(node), b, b.type(first)), isAlike);
        // Asked the other way round, the repeating type is on the other side, and the answer must
        // not change.
        EXPECT_EQ(NUR_Type_Identical(b, b.type(first), a, a.type(node)), isAlike);
    }
}

TEST(SymAliasTable, AliasesFormChains) {
    TestShader shader;
    NUR_Symbol symbols[4] = {};
    auto [p, x, y, z] = std::tuple(&symbols[0], &symbols[1], &symbols[2], &symbols[3]);
    // The shader starts without a table, and both questions have to work on that.
    EXPECT_TRUE(NUR_SymAliasTable_IsEmpty(&shader->symAliasTable));
    EXPECT_EQ(NUR_SymAliasTable_GetAlias(&shader->symAliasTable, p), nullptr);
    // The first call makes the table; later ones return the same, as checked further down.
    NUR_SymAliasTable** table = NUR_Shader_GetCreatedSymAliasTable(shader);
    EXPECT_TRUE(NUR_SymAliasTable_IsEmpty(table));
    EXPECT_EQ(NUR_SymAliasTable_Insert(table, p, x), TZC_OK);
    // p already has the alias x, and x is not lost: it leads on to y as well. The same insert once
    // more succeeds and changes nothing.
    EXPECT_EQ(NUR_SymAliasTable_Insert(table, p, y), TZC_OK);
    EXPECT_EQ(NUR_SymAliasTable_Insert(table, p, y), TZC_OK);
    // The answer is the end of the chain, y, and not the x that was inserted first.
    EXPECT_EQ(NUR_SymAliasTable_GetAlias(table, p), y);
    EXPECT_EQ(NUR_SymAliasTable_GetAlias(table, x), y);
    EXPECT_EQ(NUR_SymAliasTable_GetAlias(table, z), nullptr);
    EXPECT_EQ(NUR_Shader_GetCreatedSymAliasTable(shader), table);
    EXPECT_FALSE(NUR_SymAliasTable_IsEmpty(table));
    (void)NUR_Shader_DestroySymAliasTable(shader);
    // Looks at the shader's own field again, which has to read as empty once the table is gone.
    EXPECT_TRUE(NUR_SymAliasTable_IsEmpty(&shader->symAliasTable));
}

}  // namespace
