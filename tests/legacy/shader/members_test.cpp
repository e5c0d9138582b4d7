// The declarations of a legacy shader: names, ranges, usage, feedback, and the summary.
#include <gmock/gmock.h>

#include "bed/chip.h"
#include "bed/listed_app.h"
#include "bed/refusal.h"
#include "bed/results.h"
#include "hep_test.h"
#include "legacy/shader/samples.h"
#include "legacy/shader/shader.h"
#include "legacy/shader/views.h"
#include "tzc/hints.h"
#include "tzc/legacy/directive.h"
#include "tzc/options.h"

using namespace testing;
using namespace tzc;

namespace {

// The table is read by using a type as an index, so each row must stand at the place that its own
// type names. The addresses are compared, which shows a row in the wrong place even if its
// contents look right. A row must also agree with the rows of the types it refers to: in category
// with its component type, in the number of components with its row type.
TEST(LegacyTypes, RowsAgreeWithTheirShapes) {
    for (const ztSHADER_TYPE_INFO& info : ztvShaderTypeInfo) {
        EXPECT_EQ(&info, &ztvShaderTypeInfo[info.type]);
        EXPECT_EQ(info.category, ztvShaderTypeInfo[info.componentType].category) << info.name;
        EXPECT_EQ(info.components, ztvShaderTypeInfo[info.rowType].components) << info.name;
    }
    // Format, components, rows and the type expected for them. Five components in three rows of
    // format 0 give ztTYPE_FLOAT_3X3, and the same in a single row gives 3. A row count of -1 is
    // accepted too.
    const int32_t cases[][4] = {{0, 5, 3, ztTYPE_FLOAT_3X3},
                                {0, 2, 3, 31},
                                {0, 3, 2, 33},
                                {0, 5, 1, 3},
                                {0, 1, 3, 5},
                                {0, 2, -1, 6},
                                {12, 2, 1, 1},
                                {10, 1, 1, 3},
                                {5, 3, 1, 46},
                                {9, 2, 1, 88},
                                {ztSL_INT64, 2, 1, ztTYPE_LONG_X2}};
    for (const auto& [format, components, rows, type] : cases)
        EXPECT_EQ(ztTYPE_GetTypeFromFormat(format, components, rows), type);
}

// Follows data through a table of blocks of 64 bytes in which offsets are multiples of 16. Offsets
// run through all blocks, so the second block begins at 64.
TEST(LegacyTypes, TheBlockTableGivesAlignedOffsetsAndGrows) {
    ztBLOCKTABLE table;
    require(ztBLOCKTABLE_Init(&table, 64, 1, 16));
    std::vector<uint32_t> offsets;
    // Each entry consists of bytes that hold its own size, by which it can be recognized later.
    // The entry of 0 bytes still gets an offset.
    for (const uint32_t size : {10, 10, 20, 5, 64, 0})
        require(ztBLOCKTABLE_AddData(&table, std::string(size, size).data(), size,
                                     &offsets.emplace_back()));
    // The first entry lies at 16, not at 0, and the second at 32. The 20 bytes would begin at 48
    // and end at 68, beyond the first block, so they go to 64. The 5 bytes then still fit at 48.
    // The 64 bytes need a block of their own, at 128. The empty entry gets the next aligned place
    // of the second block: 64 + 20 is 84, rounded up to 96.
    EXPECT_THAT(offsets, ElementsAre(16, 32, 64, 48, 128, 96));
    void* address;
    // An offset may point into an entry. 64 + 19 is the last byte of the third one, which holds
    // 20.
    require(ztBLOCKTABLE_GetAddress(&table, 64 + 19, &address));
    EXPECT_EQ(*static_cast<char*>(address), 20);
    // Far beyond the blocks that exist, so the lookup has to be refused and not computed.
    EXPECT_EQ(ztBLOCKTABLE_GetAddress(&table, 64000, &address), ztSTATUS_INVALID_ARGUMENT);
    // A table may be destroyed twice. Afterwards it takes no data, not even an empty entry, and
    // finds no address.
    for (int twice = 0; twice < 2; ++twice) require(ztBLOCKTABLE_Destory(&table));
    EXPECT_EQ(ztBLOCKTABLE_AddData(&table, "", 0, nullptr), ztSTATUS_INVALID_ARGUMENT);
    EXPECT_EQ(ztBLOCKTABLE_GetAddress(&table, 16, &address), ztSTATUS_INVALID_ARGUMENT);
}

TEST(LegacyShader, IdsAndKnownSources) {
    // An aligned id leaves 1 when divided by 16. Asking again gives the same id, since asking
    // takes nothing. The shader made next takes it, and though that shader is gone at the end of
    // its line, its id does not come back: the next aligned one is id + 16, which ztSHADER_NextId
    // then hands out.
    const uint32_t id = ztSHADER_AlignId();
    EXPECT_EQ(id % 16, 1);
    EXPECT_EQ(ztSHADER_AlignId(), id);
    EXPECT_EQ(newShader(ztSHADER_TYPE_VERTEX)->id, id);
    EXPECT_EQ(ztSHADER_AlignId(), id + 16);
    EXPECT_EQ(ztSHADER_NextId(), id + 16);
    // Null is accepted and does nothing, so a caller need not check before it destroys.
    EXPECT_EQ(ztSHADER_Destroy(nullptr), ztSTATUS_OK);

    // The comment, the continued line, the tab and the carriage return are there on purpose: a
    // known source must be recognized whatever its spacing.
    const char* vertex =
        "// x\nvoid main()\n{\n gl_Position = mvp * vec4(in_position, 1.0);\\\n"
        "gl_Position.z = gl_Position.w;\tout_texcoord0 = in_texcoord0;\r\n}";
    uint32_t clipW = 0;
    // Apart from blanks this fragment shader differs from the one below in the name of its
    // sampler, and that is enough for it not to be recognized.
    require(ztSHADER_CheckClipW(vertex, "void main(){gl_FragColor=texture2D(other,out_texcoord0);}",
                                &clipW));
    EXPECT_EQ(clipW, 0);
    require(ztSHADER_CheckClipW(
        vertex, "void main(){ gl_FragColor = texture2D(texture_unit0, out_texcoord0); }", &clipW));
    EXPECT_EQ(clipW, 1);
}

// Compares the name an attribute is stored under with the name handed out for it, which depends on
// the stage and on the block it lies in.
TEST(LegacyNames, BuiltinsAndMembersOfBlocks) {
    // In a block the name of the instance gives way to that of the block, with or without an
    // index: "inst[10].x" becomes "Block.x". The instance must end where its name ends, so
    // "instant.x" is a member of its own and becomes "Block.instant.x". Outside of a block the
    // stage decides: "#Position" is "gl_Position" for type 1, and "gl_Position" is "gl_FragCoord"
    // for type 2.
    const struct {
        uint32_t type;
        const char* stored;
        bool isInBlock;
        const char* given;
    } cases[] = {
        {1, "#Position", false, "gl_Position"},     {2, "gl_Position", false, "gl_FragCoord"},
        {2, "#Position.w", false, "gl_Position.w"}, {3, "gl_WorkGroupID", false, "#group_id"},
        {1, "gl_Other", false, "gl_Other"},         {2, "inst.x", true, "Block.x"},
        {2, "inst[10].x", true, "Block.x"},         {2, "x", true, "Block.x"},
        {2, "instant.x", true, "Block.instant.x"},  {2, "ward.x", true, "Block.ward.x"},
    };
    for (const auto& [type, stored, isInBlock, given] : cases) {
        const LegacyShaderPtr shader = newShader(type);
        ztDESCRIPTION description{};
        // -1 says that no block comes before this one. The zero left by the initialization would
        // name block 0, which does not exist yet and is refused, as
        // LegacyBlocks.FollowOnlyOnesThatAreThere shows.
        description.prevBlock = -1;
        require(ztSHADER_AddIoBlock(shader.get(), "Block", "inst", &description, 0, nullptr));
        // A block that has an instance name is found by both names together. The block name alone
        // is not enough.
        EXPECT_EQ(ztSHADER_GetIoBlockByName(shader.get(), "Block", "inst", nullptr), ztSTATUS_OK);
        EXPECT_EQ(ztSHADER_GetIoBlockByName(shader.get(), "Block", nullptr, nullptr),
                  ztSTATUS_NAME_NOT_FOUND);
        ztATTRIBUTE* attribute;
        require(ztSHADER_AddAttribute(shader.get(), stored, ztTYPE_FLOAT, 1, 0, 0, 0, &attribute));
        // Puts the attribute into the block added above, the first of this shader. It is done by
        // hand because the call that adds the attribute takes no description of a block.
        if (isInBlock) attribute->ioBlockIndex = 0;
        char* name;
        uint32_t length;
        // The name is memory that the caller has to free, which is done at the end of the loop.
        require(ztATTRIBUTE_GetNameEx(shader.get(), attribute, &length, &name));
        // The length leaves out the terminating zero. One character more is compared, to see that
        // the zero is there.
        EXPECT_EQ(std::string(name, length + 1), std::string(given) + '\0');
        (void)ztoOS_Free(nullptr, name);
    }
}

TEST(LegacyNames, OnlyAPrefixMakesABuiltin) {
    // Both "gl_" and "#" mark a builtin, and without one of them "Position" is an ordinary name.
    // Behind the prefix the whole name must match, so "gl_Positions" is none either.
    for (const auto& [name, id] : {std::pair{"gl_Position", ztBUILTIN_POSITION},
                                   {"#Position", ztBUILTIN_POSITION},
                                   {"Position", ztBUILTIN_NONE},
                                   {"gl_Positions", ztBUILTIN_NONE},
                                   {"gl_WorkGroupID", ztBUILTIN_GROUP_ID},
                                   {"gl_LocalInvocationID", ztBUILTIN_LOCAL_ID},
                                   {"gl_GlobalInvocationID", ztBUILTIN_GLOBAL_ID},
                                   {"WorkGroupID", ztBUILTIN_NONE}})
        EXPECT_EQ(ztSHADER_GetBuiltinId(name), id) << name;
}

TEST(LegacyNames, ABuiltinIsNamedAsItsStageKnowsIt) {
    // The same id may have several names. The position is gl_Position as an output of a vertex
    // shader and gl_FragCoord as an input of a fragment shader. The two stages below them name it
    // as a member of gl_PerVertex.
    const struct {
        uint32_t type;
        int32_t id;
        bool isInput;
        const char* name;
    } cases[] = {
        {ztSHADER_TYPE_VERTEX, ztBUILTIN_POSITION, false, "gl_Position"},
        {ztSHADER_TYPE_FRAGMENT, ztBUILTIN_POSITION, true, "gl_FragCoord"},
        {ztSHADER_TYPE_TCS, ztBUILTIN_POSITION, false, "gl_PerVertex.gl_Position"},
        {ztSHADER_TYPE_TCS, ztBUILTIN_POINT_SIZE, false, "gl_PerVertex.gl_PointSize"},
        {ztSHADER_TYPE_GEOMETRY, ztBUILTIN_IN_POSITION, false, "gl_PerVertex.gl_Position"},
        {ztSHADER_TYPE_GEOMETRY, ztBUILTIN_IN_POINT_SIZE, false, "gl_PerVertex.gl_PointSize"},
    };
    // The shader lives until the comparison is done, so the name may even be part of it.
    for (const auto& [type, id, isInput, name] : cases)
        EXPECT_STREQ(ztSHADER_GetBuiltinNameString(newShader(type).get(), id, isInput), name);
}

TEST(LegacyMembers, AreAddedWithTheirFlagsAndLinks) {
    const LegacyShaderPtr shader = newShader(ztSHADER_TYPE_VERTEX);
    // Each case changes one field of an otherwise empty description. The flags are what the
    // variable must end up with, and 0 marks a description that has to be refused.
    const struct {
        void (*describe)(ztDESCRIPTION&);
        uint32_t flags;
    } cases[] = {
        {[](ztDESCRIPTION& v) { v.isLocal = 1; }, ztVARIABLE_FLAG_LOCAL},
        {[](ztDESCRIPTION& v) { v.isOutput = 1; }, ztVARIABLE_FLAG_OUTPUT},
        {[](ztDESCRIPTION& v) { v.isPrecise = 1; }, ztVARIABLE_FLAG_PRECISE},
        {[](ztDESCRIPTION& v) { v.isPerVertex = 1; }, ztVARIABLE_FLAG_PER_VERTEX},
        {[](ztDESCRIPTION& v) { v.parent = 9; }, 0},
        {[](ztDESCRIPTION& v) { v.prevSibling = 9; }, 0},
    };
    for (const auto& [describe, flags] : cases) {
        ztDESCRIPTION description{};
        // -1 means no parent and no sibling. Zero would name member 0, so these two can't be left
        // as the initialization makes them. The 9 in two of the cases names a member that isn't
        // there.
        description.parent = description.prevSibling = -1;
        describe(description);
        const ztSTATUS expected = flags ? ztSTATUS_OK : ztSTATUS_INVALID_ARGUMENT;
        EXPECT_EQ(ztSHADER_AddVariableEx1(shader.get(), "v", 1, &description, nullptr), expected);
        // Uniforms take the same two links as plain arguments and must accept or refuse them just
        // as variables do.
        EXPECT_EQ(ztSHADER_AddUniformEx1(shader.get(), "u", ztTYPE_FLOAT, 0, -1, -1, -1, 0, nullptr,
                                         ztUNIFORM_NORMAL, 0, description.parent,
                                         description.prevSibling, 0, nullptr, nullptr),
                  expected);
        // A refused variable has not been added, so there is no new last one to look at.
        if (!flags) continue;
        const ztVARIABLE* variable = shader->variables[shader->variableCount - 1];
        EXPECT_EQ(variable->flags, flags);
        // Something that is not an array has the length 1, not 0.
        EXPECT_EQ(variable->arrayLength, 1);
    }
}

// What the two constructors say of a varying
TEST(LegacyIo, VaryingsKeepTheirQualifiers) {
    const LegacyShaderPtr shader = newShader(ztSHADER_TYPE_GEOMETRY);
    // The lowest bit stands for invariant and the next one for precise, so 0 to 3 go through the
    // four combinations. The number also serves as the name, which keeps the varyings apart, and
    // changes the arguments from round to round.
    for (uint32_t which = 0; which < 4; ++which) {
        const bool isInvariant = which & 1, isPrecise = which & 2;
        ztATTRIBUTE* attribute;
        require(ztSHADER_AddAttributeWithLocation(
            shader.get(), std::to_string(which).c_str(), ztTYPE_FLOAT_X2, ztPRECISION_LOW, 3, true,
            which == 1, which % 3, which + 10, 7, isInvariant, isPrecise, &attribute));
        // The double negation turns the masked bit into true or false, since the flag itself is
        // some power of two.
        EXPECT_EQ(!!(attribute->flags & ztATTRIBUTE_FLAG_INVARIANT), isInvariant);
        EXPECT_EQ(!!(attribute->flags & ztATTRIBUTE_FLAG_PRECISE), isPrecise);
        ztOUTPUT* output;
        require(ztSHADER_AddOutputWithLocation(
            shader.get(), std::to_string(which).c_str(), ztTYPE_FLOAT_X2, ztPRECISION_LOW, true, 2,
            4, which % 3, which + 10, 7, isInvariant, isPrecise, &output));
        EXPECT_EQ(!!(output->flags & ztOUTPUT_FLAG_INVARIANT), isInvariant);
        EXPECT_EQ(!!(output->flags & ztOUTPUT_FLAG_PRECISE), isInvariant);
    }
    noteRecords(*shader);
}

TEST(LegacyIo, IdInputsLocationsAndElements) {
    // One real attribute, two variables that carry the names of builtin inputs in temps 1 and 5,
    // and an array of three outputs from temp 2 on.
    const LegacyShaderPtr shader = parseLegacy(
        "vertex\nattribute float a location(2)\nvariable int gl_InstanceID = i1\n"
        "variable int gl_VertexID = i5\noutput float o[3] = t2");
    uint32_t count;
    require(ztSHADER_GetAttributeAndBuiltinInputCount(shader.get(), &count));
    // The attribute a and the two ids, although these were declared as variables.
    EXPECT_EQ(count, 3);
    for (const auto& [name, id] : {std::pair{"gl_InstanceID", ztBUILTIN_INSTANCE_ID},
                                   {"gl_VertexID", ztBUILTIN_VERTEX_ID}}) {
        ztATTRIBUTE* found;
        // The length counts the terminating zero. The ids are handed out as attributes, and
        // nameLength then holds the number of the builtin instead of a length.
        require(ztSHADER_GetAttributeByName(shader.get(), name, std::strlen(name) + 1, &found));
        EXPECT_EQ(found->nameLength, id);
    }
    ztATTRIBUTE* other;
    // The name is right but the length is not that of the text, so nothing is found. This counts
    // as success with a null result, and a caller must look at the pointer and not only at the
    // status.
    require(ztSHADER_GetAttributeByName(shader.get(), "gl_VertexID", 1 << 30, &other));
    EXPECT_EQ(other, nullptr);
    // 12 letters and the zero make 13, so the length is right here. The shader just has no such
    // input.
    require(ztSHADER_GetAttributeByName(shader.get(), "gl_FragCoord", 13, &other));
    EXPECT_EQ(other, nullptr);
    // The text gave a the location 2, and the driver may not move it to 3. A name that does not
    // exist has a status of its own.
    EXPECT_EQ(ztSHADER_SetAttrLocationByDriver(shader.get(), "a", 3), ztSTATUS_LOCATION_CONFLICT);
    EXPECT_EQ(ztSHADER_SetAttrLocationByDriver(shader.get(), "b", 3), ztSTATUS_NAME_NOT_FOUND);
    require(ztSHADER_AddOutput(shader.get(), "p", ztTYPE_FLOAT_2X2, 2, 10, 0));
    // The elements of o are 0 to 2, so 3 is the first index that has to be refused.
    EXPECT_EQ(ztSHADER_AddOutputIndexed(shader.get(), "o", 3, 9), ztSTATUS_INDEX_OUT_OF_RANGE);
    EXPECT_EQ(ztSHADER_AddOutputIndexed(shader.get(), "none", 0, 9), ztSTATUS_OUTPUT_NOT_FOUND);
    // Each element of an array is an output of its own: o takes 0 to 2 and p takes 3 and 4.
    EXPECT_EQ(shader->outputs[4]->location, 4);
    // The two matrices of p begin at temp 10 and take two registers each, 10 to 13, so 14 temps
    // are in use.
    EXPECT_EQ(ztSHADER_GetTempCount(shader.get()), 14);
    const LegacyShaderPtr fragment = parseLegacy("fragment\noutput float4 o = t2");
    // Even with the counter cleared, the output in temp 2 shows that at least three temps are
    // needed.
    fragment->tempRegCount = 0;
    EXPECT_EQ(ztSHADER_GetTempCount(fragment.get()), 3);
}

TEST(LegacyTypes, SamplersOfBuffersAreMarked) {
    // The text sets no flags, so the mark comes from the type alone.
    for (const std::string type : {"samplerBuffer", "isamplerBuffer", "usamplerBuffer"})
        EXPECT_TRUE(parseLegacy("fragment\nuniform " + type + " s")->uniforms[0]->flags &
                    ztUNIFORM_FLAG_BUFFER_SAMPLER);
}

TEST(LegacyRanges, AnIndexReachesThroughTheOutermostArray) {
    // Structures in arrays are laid out with a record for the array, one for each element and one
    // for each member. One element of s takes five registers, two for the matrix and three for b.
    // One element of v takes four, one for a and three for b.
    const LegacyShaderPtr shader = parseLegacy(R"(vertex
        uniform struct s[2] { matrix2x2 a  float b[3] }
        variable struct v[2] { float4 a  matrix3x3 b } = t10
        variable struct one { float4 a[2]  float4 b } = t20)");
    // s, s[0], s[0].a, s[0].b, s[1], s[1].a, s[1].b
    int32_t last, leaf, row;
    // Counted from s[0].b, its own three registers are 0 to 2, s[1].a has 3 and 4, and s[1].b has
    // 5 to 7. So 6 is row 1 of uniform 6, which is also the last one that an index can reach. The
    // 8 below lies one behind the end of the array.
    require(ztSHADER_GetUniformIndexingRange(shader.get(), 3, 6, &last, &leaf, &row));
    EXPECT_THAT((std::array{last, leaf, row}), ElementsAre(6, 6, 1));
    EXPECT_EQ(ztSHADER_GetUniformIndexingRange(shader.get(), 3, 8, &last, &leaf, &row),
              ztSTATUS_INVALID_DATA);

    // What the driver adds for a sampler is no part of it.
    const LegacyShaderPtr sampling = parseLegacy("fragment\nuniform sampler2D s[2]");
    // A uniform of another category, with the sampler as its parent, right behind it. Though it is
    // the next record, the range of the sampler still ends at 0.
    require(ztSHADER_AddUniformEx1(sampling.get(), "s.levels", ztTYPE_FLOAT_X4, 0, -1, -1, -1, 0,
                                   nullptr, ztUNIFORM_LOD_MIN_MAX, 0, 0, -1, 0, nullptr, nullptr));
    require(ztSHADER_GetUniformIndexingRange(sampling.get(), 0, 1, &last, &leaf, &row));
    EXPECT_EQ(last, 0);

    for (const ztSHADER* each : {shader.get(), sampling.get()}) {
        std::vector<int32_t> ends(each->uniformCount);
        // Computes for the whole shader at once what the other function finds for one uniform, so
        // the two must agree.
        require(sl::findIndexingEnds(each, ends));
        for (uint32_t i = 0; i < each->uniformCount; ++i) {
            // Uniforms without a type id, such as the records of structures, are not asked for and
            // are expected to have the end -1. The leaf and the row may be null if only the end is
            // wanted.
            last = -1;
            if (sl::hasTypeId(each->uniforms[i]))
                require(ztSHADER_GetUniformIndexingRange(each, i, -1, &last, nullptr, nullptr));
            EXPECT_EQ(ends[i], last) << i;
        }
    }

    // Room for the temps 11 to 17, which the call for the types fills in below.
    uint32_t first, end, types[7];
    // Variable 3 is v[0].b, behind the records of v, v[0] and v[0].a. With true the range covers
    // the whole array: two elements of four temps from 10 on, with the end 18 not included.
    require(
        ztSHADER_GetVariableIndexingRange(shader.get(), shader->variables[3], true, &first, &end));
    EXPECT_EQ(std::pair(first, end), std::pair(10u, 18u));
    // With false the range begins at the member itself. v[0].a takes temp 10, so v[0].b begins at
    // 11.
    require(
        ztSHADER_GetVariableIndexingRange(shader.get(), shader->variables[3], false, &first, &end));
    EXPECT_EQ(std::pair(first, end), std::pair(11u, 18u));
    // One type for each temp from 11 on: three rows of v[0].b, then v[1].a, then three rows of
    // v[1].b. This is why the 3 stands in the middle of the 2s.
    require(ztSHADER_GetVariableTempTypes(shader.get(), shader->variables[3], 0, first, types));
    EXPECT_THAT(types, ElementsAre(2, 2, 2, 3, 2, 2, 2));
    const auto* inOne = variablesOf(shader.get()).find([](const ztVARIABLE* each) {
        return sl::nameOf(each) == "one.a";
    });
    // The structure one is no array, so an index reaches no further than the member. a[2] takes
    // the temps 20 and 21, and b in 22 is left out.
    require(ztSHADER_GetVariableIndexingRange(shader.get(), inOne, true, &first, &end));
    EXPECT_EQ(std::pair(first, end), std::pair(20u, 22u));
}

TEST(LegacyBlocks, MembersAreCollectedThroughStructures) {
    // The default block is declared twice but must exist once. Its members lie partly in
    // structures, which do not count themselves: s.a, s.b, c and t.d have the positions 0 to 3.
    const LegacyShaderPtr shader = parseLegacy(R"(compute
        uniformblock #DefaultUBO { struct s { float a  float b }  int c  struct t { float d } }
        uniformblock #DefaultUBO
        storageblock data unsized { int head[2][3]  float4 tail[] offset(32) })");
    ztSHADER* s = shader.get();
    EXPECT_EQ(s->uniformBlockCount, 1);
    ztUNIFORM* member;
    require(ztSHADER_GetUniformByName(s, "t", 1, &member));
    // The other category must make no difference to the position of t.d.
    member->category = ztUNIFORM_TOP_LEVEL_STRUCT;
    for (const auto& [position, name] : {std::pair{2, "c"}, {3, "t.d"}}) {
        require(ztSHADER_GetUniformBlockUniform(s, s->uniformBlocks[0], position, &member));
        EXPECT_STREQ(member->name, name);
    }
    EXPECT_EQ(ztSHADER_GetUniformBlockUniform(s, s->uniformBlocks[0], 4, &member), ztSTATUS_FAILED);

    // The strides are set by hand, as the text gives none. Variable 0 is head and variable 1 is
    // tail.
    s->variables[0]->arrayStride = 12;
    s->variables[1]->arrayStride = 16;
    int32_t length;
    // tail begins at 32 and has elements of 16 bytes. Of 100 bytes 68 are left for it, which is
    // four whole elements. A buffer that ends at or before 32 leaves none, and the length must not
    // fall below 0.
    for (const auto& [bufferSize, elements] : {std::pair{100, 4}, {32, 0}, {0, 0}}) {
        require(ztGetSBUnsizedArrayLength(s, s->storageBlocks[0], bufferSize, &length));
        EXPECT_EQ(length, elements) << bufferSize;
    }
    require(ztSHADER_SetStorageBlockTopLevelMemberArrayInfo(s, 0, true, 0, 0));
    EXPECT_EQ(s->variables[0]->topLevelArrayStride, 12);
    EXPECT_EQ(s->variables[1]->topLevelArrayStride, 0);
    // The array of two by three becomes a plain one of six.
    require(ztSHADER_ExpandArraysOfArrays(s));
    EXPECT_EQ(s->variables[0]->arrayLength, 6);
    // Takes away the mark that the block ends in an array without a size. The same question is
    // then refused, with a report that names the missing flag.
    s->storageBlocks[0]->blockFlags = 0;
    hepTestCaptureConsole();
    EXPECT_EQ(ztGetSBUnsizedArrayLength(s, s->storageBlocks[0], 100, &length),
              ztSTATUS_INVALID_REQUEST);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_REQUEST,
                            "has no ztBLOCK_FLAG_UNSIZED"),
              "");
    hepTestCaptureConsole();
    // A null block has a status and a report of its own, so that it can't be mistaken for a block
    // without the flag.
    EXPECT_EQ(ztGetSBUnsizedArrayLength(s, nullptr, 100, &length), ztSTATUS_INVALID_ARGUMENT);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_ARGUMENT, "block is null"), "");
}

// An array of structures has a record above its elements. At the top each of them counts.
TEST(LegacyBlocks, OfInnerArraysOfStructuresTheFirstElementStandsForAll) {
    // Holds the kinds of members that are counted differently: an array of structures inside
    // another, one with two dimensions, a single structure, and an array of plain numbers.
    const LegacyShaderPtr shader = parseLegacy(R"(compute
        storageblock data {
            struct s[2] { int a  struct q[3] { int b  int c } }
            struct last[1][3] { int d }
            struct one { int e }
            int f[4][5]
        })");
    // Finds a variable by its full name, so "s" is the record of the whole array and not one of
    // its elements.
    const auto named = [&](std::string_view name) {
        return variablesOf(shader.get()).find([&](auto* one) { return sl::nameOf(one) == name; });
    };
    // Only records of structures that are arrays are marked. A single structure such as one has no
    // dimensions and keeps its category.
    for (ztVARIABLE* variable : variablesOf(shader.get()))
        if (variable->category == ztVARIABLE_STRUCT && variable->arrayDimCount)
            variable->category = ztVARIABLE_TOP_LEVEL_STRUCT;
    uint32_t count;
    require(ztSHADER_GetStorageBlockVariableCount(shader.get(), shader->storageBlocks[0], &count));
    std::string names;
    // Both elements of s appear, since s lies at the top, but of q only q[0]. The structure one
    // shows up through its member, and f is a single member whatever its dimensions.
    for (uint32_t i = 0; i < count; ++i)
        names += shader->storageBlocks[0]->members[i]->name + std::string(" ");
    EXPECT_EQ(names,
              "s[0].a s[0].q[0].b s[0].q[0].c s[1].a s[1].q[0].b s[1].q[0].c last[0].d one.e f ");

    // Each member learns of the array at the top that it lies in.
    named("s")->arrayStride = 40;
    named("last")->arrayStride = 4;
    // -1 stands for an array without a size, for which 0 is expected as the size below.
    named("last")->arrayLength = -1;
    named("f")->arrayStride = 20;
    require(ztSHADER_SetStorageBlockTopLevelMemberArrayInfo(shader.get(), 0, true, 0, 0));
    // A member deep inside, such as s[1].q[2].c, gets the values of s: two elements, 40 bytes
    // apart. The stride 4 of last is that of one structure, and with three of them in each outer
    // element it becomes 12. The 20 of f already is the distance between its outer elements. What
    // lies in no array has the size 1 and the stride 0.
    for (const auto& [name, size, stride] : {std::tuple{"s", 2u, 40},
                                             {"s[1].q[2].c", 2u, 40},
                                             {"last", 0u, 12},
                                             {"one", 1u, 0},
                                             {"one.e", 1u, 0},
                                             {"f", 4u, 20}}) {
        EXPECT_EQ(named(name)->topLevelArraySize, size) << name;
        EXPECT_EQ(named(name)->topLevelArrayStride, stride) << name;
    }
}

// A block may name the one before it, but here the shader has none, so the index 0 is already too
// large. A missing description is refused as well. No result is asked for, which is why the last
// argument is null.
TEST(LegacyBlocks, FollowOnlyOnesThatAreThere) {
    const LegacyShaderPtr shader = newShader(ztSHADER_TYPE_VERTEX);
    ztDESCRIPTION description{};
    description.prevBlock = 0;
    EXPECT_EQ(ztSHADER_AddUniformBlock(shader.get(), "b", &description, 0, -1, 1, nullptr),
              ztSTATUS_INVALID_ARGUMENT);
    EXPECT_EQ(ztSHADER_AddUniformBlock(shader.get(), "b", nullptr, 0, -1, 1, nullptr),
              ztSTATUS_INVALID_ARGUMENT);
    EXPECT_EQ(ztSHADER_AddStorageBlock(shader.get(), "b", &description, 0, nullptr),
              ztSTATUS_INVALID_ARGUMENT);
    EXPECT_EQ(ztSHADER_AddIoBlock(shader.get(), "b", nullptr, &description, 0, nullptr),
              ztSTATUS_INVALID_ARGUMENT);
}

TEST(LegacyUniforms, AListedApplicationGetsShorterArraysOnTheSmallestChip) {
    useChip();
    // Adds one uniform with the given length to a new shader and returns the length that was kept.
    // With a new shader each time, no case can influence the next.
    const auto lengthOf = [](uint32_t stage, uint32_t type, int32_t length) {
        const LegacyShaderPtr shader = newShader(stage);
        require(ztSHADER_AddUniformEx1(shader.get(), "u", type, 0, -1, -1, -1, 1, &length,
                                       ztUNIFORM_NORMAL, 0, -1, -1, 0, nullptr, nullptr));
        return shader->uniforms[0]->arrayLength;
    };
    // The stage, the type and a length; what is left of it for no list, the first and the second.
    const std::array<int32_t, 6> cases[] = {
        {ztSHADER_TYPE_VERTEX, ztTYPE_FLOAT_4X4, 42, 42, 42, 42},
        {ztSHADER_TYPE_VERTEX, ztTYPE_FLOAT_4X4, 43, 43, 36, 33},
        {ztSHADER_TYPE_VERTEX, ztTYPE_FLOAT_X4, 168, 168, 168, 168},
        {ztSHADER_TYPE_VERTEX, ztTYPE_FLOAT_X4, 169, 169, 84, 84},
        {ztSHADER_TYPE_VERTEX, ztTYPE_FLOAT, 169, 169, 169, 169},
        {ztSHADER_TYPE_FRAGMENT, ztTYPE_FLOAT_4X4, 15, 15, 15, 15},
        {ztSHADER_TYPE_FRAGMENT, ztTYPE_FLOAT_4X4, 17, 17, 12, 12},
        {ztSHADER_TYPE_FRAGMENT, ztTYPE_FLOAT_X4, 169, 169, 169, 169},
    };
    // Fixes the number of constant registers that the lengths are measured against. 42 matrices of
    // four registers take just 168 and stay, while 43 would take 172 and are cut. In the fragment
    // shader 15 matrices take 60 of the 64 and stay, while 17 take 68 and become 12. 169 vectors
    // are one too many for the vertex shader and are halved to 84, but single floats are left
    // alone.
    ztGetHWCaps()->stageConstRegCount[ztHINTS_STAGE_VERTEX] = 168;
    ztGetHWCaps()->stageConstRegCount[ztHINTS_STAGE_FRAGMENT] = 64;
    for (const auto& [stage, type, length, unlisted, listed, more] : cases) {
        EXPECT_EQ(lengthOf(stage, type, length), unlisted);
        {
            // The inner braces end this entry before the next one is made, so that only one list
            // is in force at a time.
            const ListedApp app(kCutUniformArrayApps);
            EXPECT_EQ(lengthOf(stage, type, length), listed) << type << " " << length;
        }
        const ListedApp app(kCutUniformArrayMoreApps);
        EXPECT_EQ(lengthOf(stage, type, length), more) << type << " " << length;
    }
    useChip();
}

TEST(LegacyUniforms, OneOfAnotherTypeIsHandedOutAndRefused) {
    const LegacyShaderPtr shader = newShader(ztSHADER_TYPE_VERTEX);
    ztUNIFORM *first, *second;
    // The first call adds the uniform, and the second finds it by its name and type and returns
    // the same one.
    require(ztSHADER_FindAddUniform(shader.get(), "u", ztTYPE_FLOAT, 1, 0, &first));
    EXPECT_EQ(ztSHADER_FindAddUniform(shader.get(), "u", ztTYPE_FLOAT, 1, 0, &second), ztSTATUS_OK);
    EXPECT_EQ(first, second);
    // Cleared so that the last comparison shows that the call itself has written the pointer. The
    // uniform is handed out even though the status reports the other type, so a caller must not
    // take a pointer for success.
    second = nullptr;
    EXPECT_EQ(ztSHADER_FindAddUniform(shader.get(), "u", ztTYPE_INT, 1, 0, &second),
              ztSTATUS_UNIFORM_MISMATCH);
    EXPECT_EQ(first, second);
}

// The kernel gets its arguments in turn, and only samplers use up a number. The integer between
// them gets -1 and leaves no gap.
TEST(LegacyUniforms, ArgumentsOfKernelsTakeSamplersInTheirOrder) {
    const LegacyShaderPtr program = parseLegacy("kernels\nuniform sampler2D s\nkernel k()");
    ztKERNEL_FUNCTION* kernel = program->kernelFunctions[0];
    std::vector<int32_t> physical;
    for (const uint32_t type : {ztTYPE_SAMPLER_2D, ztTYPE_INT, ztTYPE_SAMPLER_3D}) {
        ztUNIFORM* argument;
        require(ztKERNEL_FUNCTION_AddUniformArgument(kernel, "a", type, 2, &argument));
        // The length 2 makes each argument an array, the integer as well.
        EXPECT_EQ(argument->flags, ztUNIFORM_FLAG_ARRAY);
        physical.push_back(argument->physical);
    }
    // Read behind the loop, yet the first sampler has this very number, so the arguments count on
    // from the index of the program without moving it. An array of samplers moves the count by one
    // here, not by its length.
    const int32_t next = program->samplerIndex;
    EXPECT_THAT(physical, ElementsAre(next, -1, next + 1));
}

TEST(LegacyUsage, MarksWhatTheCodeCanReach) {
    // The text on the right lists the uniforms in use, with the size used of each and a star if it
    // is gathered from. A constant index 2 into a uses 3 elements, while one known only at run
    // time uses the full 8. An index into a member of s can run on into what lies behind it: with
    // i2.x to the end of the array, with 1 as far as s[1].p. One into one.c stops at that member,
    // and a member of a block marks its block as well.
    const std::pair<const char*, const char*> cases[] = {
        {"MOV t1, a[2]", "a:3 "},
        {"MOV t1, a[i2.x]", "a:8 "},
        {"MOV t1.long, wide[2]", "wide:2 "},
        {"MOV t1, \"s[0].q\"[i2.x]", "s[0].q:0 s[1].p:0 s[1].q:0 "},
        {"MOV t1, \"s[0].q\"[1]", "s[0].q:0 s[1].p:0 "},
        {"MOV t1, \"one.c\"[i2.x]", "one.c:2 "},
        {"MOV t1, member", "Block:0 member:0 "},
        {"TEXGATHER 0, 0\n TEXLD t1, sampler(0+1), t2", "pictures:0* "},
    };
    for (const auto& [code, expected] : cases) {
        const LegacyShaderPtr shader = parseLegacy(std::string(R"(fragment
            uniform float4 a[8] flags(0x200)
            uniform long wide[4] flags(0x20)
            uniform struct s[2] { float4 p  float4 q }
            uniform struct one { float4 c[2]  float4 d }
            uniformblock Block { float4 member }
            uniform sampler2D pictures[2]
        )") + code);
        // The sampler array is declared last. It gets the number 0, so that sampler(0+1) in the
        // code leads to it.
        shader->uniforms[shader->uniformCount - 1]->physical = 0;
        require(ztSHADER_UpdateUniformUsage(shader.get(), 0));
        std::string used;
        // Goes in the order of the declarations, which is also that of the names in the expected
        // text. Uniforms that the code can't reach are left out, so a wrong mark shows up as an
        // extra name.
        for (const ztUNIFORM* uniform : uniformsOf(shader.get()))
            if (uniform->flags & ztUNIFORM_FLAG_USED_IN_SHADER)
                used += uniform->name + (":" + std::to_string(uniform->usedArraySize)) +
                        (uniform->flags & ztUNIFORM_FLAG_GATHERED ? "* " : " ");
        EXPECT_EQ(used, expected) << code;
    }
}

TEST(LegacyFeedback, NamesLeadToOutputs) {
    // A varying is written as its name, a star and the number of elements if it is a whole output,
    // the index of the output behind @, and, if it ends a buffer, the bytes of that buffer. So
    // "a*3@1=24" is the whole of a, three elements from output 1 on, with 3 * 8 bytes.
    const struct {
        std::vector<const char*> names;
        const char* expected;  // name, output and the bytes of its buffer so far
    } cases[] = {
        {{"a", "gl_NextBuffer", "gl_Position"}, "a*3@1=24 gl_Position*1@0=16 "},
        {{"a[2]", "ab[1]"}, "a[2]@3 ab[1]@5=16 "},
        {{"s[1].x", "s[1].v[1]"}, "s[1].x*1@6 s[1].v[1]@8=8 "},
        {{"gl_SkipComponents3", "s[1]"}, "#SkipComponents3_1*1@16 s[1].x*1@6=16 "},
        {{"gl_SkipComponents1"}, "#SkipComponents1_1*1@16=4 "},
        {{"gl_SkipComponents4", "a[1]", "gl_SkipComponents4"},
         "#SkipComponents4_1*1@16 a[1]@2 #SkipComponents4_2*1@17=40 "},
        {{"gl_TessLevelOuter[1]", "gl_TexCoord"}, "gl_TessLevelOuter[1]@10 gl_TexCoord*3@13=52 "},
        {{"gl_TexCoord[1]", "gl_TessLevelOuter"}, "gl_TexCoord[1]@14 gl_TessLevelOuter*4@9=32 "},
        {{"a[0]", "a[1]"}, "a[0]@1 a[1]@2=16 "},
        {{"a[1]", "a"}, "twice"},
        {{"a", "a[1]"}, "twice"},
        {{"gl_SkipComponents0"}, "refused"},
        {{"a[2x]"}, "refused"},
        {{"gl_TessLevelOuter[2x]"}, "refused"},
        {{"gl_NextBuffer"}, ""},
        {{"a", "a[3]"}, "refused"},
        {{"abc[1]"}, "refused"},
    };
    // Each element is an output of its own, so a has 1 to 3, ab has 4 and 5, and gl_TexCoord, the
    // last one, has 13 to 15. Skipped components are given outputs behind these, from 16 on, and
    // count 4 bytes each: 16 for four of them, 8 for a[1] and 16 again make 40.
    const std::string text = R"(vertex client(7)
        output float4 gl_Position = t1
        output float2 a[3] = t2
        output float2 ab[2] = t5
        output float "s[1].x" = t7
        output float "s[1].v"[2] = t8
        output float gl_TessLevelOuter[4] = t10
        output float4 gl_TexCoord[3] = t14)";
    for (const auto& [names, expected] : cases) {
        const LegacyShaderPtr shader = parseLegacy(text);
        const char* first = "a";
        // Every case begins with varyings and their information already in place, so that the new
        // list has to replace both. Three elements of two floats make the 24 bytes.
        require(ztSHADER_SetTransformFeedbackVarying(shader.get(), 1, &first, 0));
        require(ztSHADER_InitTransformFeedbackVaryingInfo(shader.get()));
        EXPECT_EQ(shader->feedbackVertexSize, 24);
        // The same ones may be set again, and find the same outputs.
        ztSTATUS status;
        for (int time = 0; time < 2; ++time)
            status =
                ztSHADER_SetTransformFeedbackVarying(shader.get(), names.size(), names.data(), 0);
        // Setting varyings drops the information built from the old ones, also when the list is
        // refused. It has to be initialized again before it can be used.
        EXPECT_EQ(shader->feedbackInfos, nullptr);
        // A name that leads to no output and an output captured twice have different statuses,
        // turned into words here. Neither leaves varyings behind, so the loop below adds nothing
        // to the word.
        std::string found = status == ztSTATUS_UNBOUND_REFERENCE  ? "refused"
                            : status == ztSTATUS_INVALID_ARGUMENT ? "twice"
                                                                  : "";
        // Room for two buffers, the most that a case uses. They begin as zero, because a refused
        // or empty list may leave them as they are.
        uint32_t strides[2] = {}, buffer = 0;
        (void)ztSHADER_GetTransformFeedbackVaryingStride(shader.get(), strides);
        for (const ztFEEDBACK_VARYING& varying : feedbackVaryingsOf(shader.get()))
            found += varying.name +
                     (varying.isWholeOutput ? "*" + std::to_string(varying.elementCount) : "") +
                     "@" + std::to_string(varying.output->index) +
                     (varying.endOfBuffer ? "=" + std::to_string(strides[buffer++]) : "") + " ";
        EXPECT_EQ(found, expected);
        // Whether the varyings share buffers or have one each, their bytes must add up to the same
        // sum.
        uint32_t alone = 0;  // each in a buffer of its own
        for (uint32_t i = 0; i < shader->feedbackVaryingCount; ++i) {
            uint32_t size;
            require(ztSHADER_GetTransformFeedbackVaryingStrideSeparate(shader.get(), i, &size));
            alone += size;
        }
        EXPECT_EQ(alone, strides[0] + strides[1]) << expected;
        // The rest looks at the first varying, which does not exist after a refusal or with
        // gl_NextBuffer alone.
        if (!shader->feedbackVaryingCount) continue;
        // The other results may be null. The length does not count the terminating zero, unlike
        // the one taken by ztSHADER_GetAttributeByName.
        uint32_t length = 0;  // whoever wants it alone
        require(ztSHADER_GetTransformFeedbackVarying(shader.get(), 0, nullptr, &length, nullptr,
                                                     nullptr, nullptr));
        EXPECT_EQ(length, std::strlen(shader->feedbackVaryings[0].name));
        // Built anew, the size for one vertex covers both buffers: 24 + 16 = 40 in the first case.
        require(ztSHADER_InitTransformFeedbackVaryingInfo(shader.get()));
        EXPECT_EQ(shader->feedbackVertexSize, strides[0] + strides[1]) << expected;
    }
}

TEST(LegacySummary, Dual16NeedsPlainCodeOfLowPrecision) {
    useChip();
    uint32_t* options = ztGetOptimizerOption();
    options[ztOPTION_DUAL16_GIVEN] = true;
    // Each instruction and whether it lets the shader run in this mode. One operand at full
    // precision is enough to rule it out, unless it is a uniform or attribute in a place where
    // that is allowed. So "MUL t1.mp, u, t2.mp" suits, while the same with u as the second source
    // does not.
    const std::pair<const char*, bool> cases[] = {
        {"MUL t1.mp, t2.mp, 2.0", true},
        {"MOV t1.mp, gl_Position", true},
        {"MUL t1, t2.mp, t2.mp", false},
        {"MOV t1.mp, t2", false},
        {"MOV i1.mp, 1", false},
        {"CALL 0", false},
        {"MOV t1.mp, uniform(0+i9.x).mp", false},
        {"MOV t1.mp, uniform(0+i8.x).mp", false},
        // It can read a uniform at full precision, but compare it with nothing but 0.
        {"uniform float4 u\nMUL t1.mp, u, t2.mp", true},
        {"uniform float4 u\nMUL t1.mp, t2.mp, u", false},
        {"uniform float4 u\nSET.L t1.mp, u, t2.mp", false},
        {"uniform float4 u\nSET.Z t1.mp, u, t2.mp", true},
        {"uniform float4 u\nKILL.G t1.mp, u", false},
        {"attribute float4 v\nNORM t1.mp, v", true},
        {"attribute float4 v\nMOV t1.mp, v", false},
        {"NORM t1.mp, t2", false},
    };
    for (const auto& [code, suits] : cases) {
        // The lines in front give the vertex id to i9 and the instance id to i8. The cases that
        // index a uniform by one of these registers therefore read a builtin id and are ruled out.
        const LegacyShaderPtr shader = parseLegacy(
            std::string("fragment\nattribute float4 gl_Position\nvariable int gl_VertexID = i9\n"
                        "variable int gl_InstanceID = i8\n") +
            code);
        // 0 turns the mode off whatever the code is, 3 forces it on, and with 2 the code decides.
        for (const uint32_t mode : {0, 2, 3}) {
            options[ztOPTION_DUAL16_MODE] = mode;
            EXPECT_EQ(ztSHADER_IsDual16Shader(shader.get(), nullptr),
                      mode == 3 || (mode == 2 && suits))
                << code;
        }
    }
    // The driver goes by the application, of which some have been tried with all their shaders.
    options[ztOPTION_DUAL16_MODE] = 1;
    for (const auto& [code, suits] :
         {std::pair{"MUL t1.mp, t2.mp, 2.0", true}, {"MOV i1.mp, 1", false}}) {
        const LegacyShaderPtr shader = parseLegacy(std::string("fragment\n") + code);
        // With no list in force the answer is no, even for code that would suit.
        EXPECT_FALSE(ztSHADER_IsDual16Shader(shader.get(), nullptr));
        {
            // An application from this list is judged by its code, just as with the mode 2. One
            // from the list below gets the mode even for code that does not suit.
            const ListedApp app(kDual16TestedApps);
            EXPECT_EQ(ztSHADER_IsDual16Shader(shader.get(), nullptr), suits) << code;
        }
        const ListedApp app(kDual16AlwaysApps);
        EXPECT_TRUE(ztSHADER_IsDual16Shader(shader.get(), nullptr)) << code;
    }
    // The caller knows how long the code will be, and whether something else forbids it.
    options[ztOPTION_DUAL16_MODE] = 2;
    const LegacyShaderPtr shader = parseLegacy("fragment\nNOP");
    // 1023 instructions are still accepted and 1024 are not. If the caller forbids it, even an
    // estimate of 0 does not help. The code itself is a single NOP, so nothing in it can decide
    // the outcome.
    for (const auto& [forbids, length, suits] :
         {std::tuple{0u, 1023u, true}, {0u, 1024u, false}, {1u, 0u, false}}) {
        const ztSHADER_INFO info = {.forbidsDual16 = forbids, .instructionEstimate = length};
        EXPECT_EQ(ztSHADER_IsDual16Shader(shader.get(), &info), suits) << length;
    }
    useChip();
}

// The first temp has the number of the first input, and of whatever else is not there.
TEST(LegacySummary, SaysWhichBuiltInsTheCodeNames) {
    useChip();
    // One bit for each field, so that what a case expects fits into one number: depth and position
    // together are 2 | 4 = 6.
    constexpr uint32_t kVertexId = 1, kDepth = 2, kPosition = 4, kSide = 8;
    // color is input 0 and the vertex id lies in temp 0, so reading color must not be taken for
    // reading the id. The id also counts when it only serves as an index, as in t1[i0.x].
    for (const auto& [code, named] : {std::pair{"MOV t1, 1.0", 0u},
                                      {"MUL t1, color, t2", 0u},
                                      {"MUL t1, t2, gl_Position", kPosition},
                                      {"MOV i1.x, gl_FrontFacing.x", kSide},
                                      {"ADD i1.x, i0.x, i2.x", kVertexId},
                                      {"MOV t1[i0.x], color", kVertexId},
                                      {"MUL t1, t9, gl_Position", kDepth | kPosition}}) {
        const LegacyShaderPtr shader = parseLegacy(
            std::string("fragment\nattribute float4 color\nattribute float4 gl_Position\n"
                        "attribute int gl_FrontFacing\nvariable int gl_VertexID = i0\n"
                        "output float4 #Depth = t9\n") +
            code);
        ztSHADER_INFO info = {};
        require(ztSHADER_CollectShaderInfo(shader.get(), &info));
        // Folds the four fields into the same bits, so that a field set by mistake fails the test
        // just like one that is missing.
        EXPECT_EQ((info.usesVertexIdTemp ? kVertexId : 0) | (info.usesDepthTemp ? kDepth : 0) |
                      (info.readsPositionInput ? kPosition : 0) |
                      (info.readsFrontFacingInput ? kSide : 0),
                  named)
            << code;
    }
}

TEST(LegacySummary, AnInstructionThatReadsItsTargetIsNotValid) {
    // In the second case the first temp is both written and read. In the third it is read twice,
    // but the target of a jump is an instruction and not a temp, so nothing is overwritten.
    for (const auto& [code, status] : {std::pair{"ADD t1, t2, t3", ztSTATUS_OK},
                                       {"ADD t1, t2, t1.x", ztSTATUS_FAILED},
                                       {"JMP.L 1, t1.x, t1.y", ztSTATUS_OK}})
        EXPECT_EQ(ztSHADER_CheckValidity(parseLegacy(std::string("vertex\n") + code).get()), status)
            << code;
}

TEST(LegacySummary, TheOrderOfTheComputeIds) {
    // The ids that a shader declares and the number expected for their order. With none the answer
    // is 3, the same as for the global id alone, so a caller can't tell these two apart by it.
    const std::pair<std::vector<std::string>, uint32_t> cases[] = {{{}, 3},
                                                                   {{"global"}, 3},
                                                                   {{"global", "group"}, 2},
                                                                   {{"group"}, 4},
                                                                   {{"group", "local"}, 1},
                                                                   {{"local", "global"}, 5},
                                                                   {{"local", "group"}, 0}};
    for (const auto& [ids, expected] : cases) {
        std::string text = "compute\n";
        // Declares the ids in the order of the list, one line for each, such as "attribute uint3
        // #group_id".
        for (const std::string& id : ids) text += "attribute uint3 #" + id + "_id\n";
        uint32_t order;
        require(ztSHADER_GetComputeIdAttributeOrder(parseLegacy(text).get(), &order));
        EXPECT_EQ(order, expected) << text;
    }
}

// Builds a list with one directive of each of four kinds, then checks their contents, the searches
// for an equal one, the limit on layers, the two queries and the destruction. Later steps change
// records that earlier ones made, so the order matters.
TEST(LegacyDirectives, AreListedFoundAndFreed) {
    const LegacyShaderPtr shader = parseLegacy(
        "fragment\nuniform sampler2D a[2]\nuniform sampler2D b\n"
        "output float4 o location(3) = t1");
    ztUNIFORM* sampler = shader->uniforms[0];
    const ztFORMAT_INFO format = {.layers = 3};
    // The third channel also goes to the last, so this is not the usual order and the query below
    // reports it as swizzled.
    const uint32_t swizzle[] = {0, 1, 2, 2};
    const float factors[] = {0.5, 0.25};
    ztPATCH_DIRECTIVE* list = nullptr;
    require(ztCreateDepthComparisonDirective(&format, sampler, 1, 2, 3, &list));
    // Most of the numbers are consecutive and differ from one another, so that a parameter stored
    // in the wrong field is noticed.
    require(ztCreateInputConversionDirective(sampler, 1, &format, swizzle, 0, 6, 7, 8, 0.5, 9, 10,
                                             11, 12, 13, 14, 15, 16, true, 18, 19, 2, &list));
    require(ztCreateColorFactoringDirective(0, 2, factors, false, &list));
    require(ztCreateOutputConversionDirective(3, &format, 1, false, &list));
    // There is nowhere to put the directive if the pointer to the list is null, and the call
    // fails.
    EXPECT_EQ(ztCreateColorKillDirective(nullptr), ztSTATUS_FAILED);

    // The output conversion, made last, stands first, and the color factoring made before it comes
    // next, so these two go to the front. Two factors were given, and the other two are filled
    // with 1.
    EXPECT_THAT(list->next->colorFactoring->factors, ElementsAre(0.5, 0.25, 1, 1));
    // Three steps on, behind the depth comparison that was made before it. So an input conversion
    // is put at the end of the list and not at the front.
    ztINPUT_CONVERSION* input = list->next->next->next->inputConversion;
    // The record does not keep the order of the parameters: 14 and 15 come right behind 9, and 10
    // to 13 follow them.
    EXPECT_THAT(input->textureParams.trailing, ElementsAre(9, 14, 15, 10, 11, 12, 13, 16));
    EXPECT_EQ(input->flagA, 19);
    ztUNIFORM* other = shader->uniforms[1];
    // This one is equal to the directive in the list. Each of the next four differs from it in a
    // single argument, so that none of them can be left out of the comparison.
    EXPECT_TRUE(ztIsSameDepthComparisonDirectiveExist(nullptr, sampler, 1, 2, 3, list));
    EXPECT_FALSE(ztIsSameDepthComparisonDirectiveExist(nullptr, sampler, 1, 2, 4, list));
    EXPECT_FALSE(ztIsSameDepthComparisonDirectiveExist(nullptr, sampler, 1, 1, 3, list));
    EXPECT_FALSE(ztIsSameDepthComparisonDirectiveExist(nullptr, sampler, 0, 2, 3, list));
    EXPECT_FALSE(ztIsSameDepthComparisonDirectiveExist(nullptr, other, 1, 2, 3, list));
    EXPECT_TRUE(ztIsSameInputDirectiveExist(sampler, 1, list));
    EXPECT_FALSE(ztIsSameInputDirectiveExist(sampler, 0, list));
    EXPECT_FALSE(ztIsSameInputDirectiveExist(other, 1, list));

    // Each round sends one channel to its neighbour, as 0 ^ 1 is 1 and 2 ^ 1 is 3. The fifth round
    // changes nothing, and only then the directive must not count as swizzled.
    for (uint32_t moved = 0; moved <= 4; ++moved) {
        uint32_t order[] = {0, 1, 2, 3};
        if (moved < 4) order[moved] ^= 1;
        ztPATCH_DIRECTIVE* one = nullptr;
        require(ztCreateInputConversionDirective(sampler, 0, &format, order, 0, 0, 0, 0, 0, 0, 0, 0,
                                                 0, 0, 0, 0, 0, false, 0, 0, 2, &one));
        EXPECT_EQ(one->inputConversion->swizzled, moved < 4);
        require(ztDestroyPatchDirective(&one));
    }

    // The largest number of layers is accepted by both kinds and one more is refused by both.
    // After a refusal the list must still be one that ztDestroyPatchDirective accepts.
    for (const auto& [layers, status] :
         {std::pair{ztPATCH_MAX_LAYERS, ztSTATUS_OK}, {ztPATCH_MAX_LAYERS + 1, ztSTATUS_FAILED}}) {
        ztPATCH_DIRECTIVE* one = nullptr;
        EXPECT_EQ(ztCreateOutputConversionDirective(3, &format, layers, false, &one), status);
        EXPECT_EQ(ztCreateInputConversionDirective(sampler, 0, &format, swizzle, layers, 0, 0, 0, 0,
                                                   0, 0, 0, 0, 0, 0, 0, 0, false, 0, 0, 2, &one),
                  status);
        require(ztDestroyPatchDirective(&one));
    }

    // Gives the first additional layer a sampler, as the query returns the numbers of the layers
    // too.
    input->layerSamplers[1] = shader->uniforms[1];
    uint32_t numbers[3], layers, swizzled;
    // The first sampler number is chosen so that a begins at 10, whatever its own number is.
    // Element 1 of it is then 11, and b, which follows the two elements of a, is 12. The third
    // layer has no sampler and gets UINT32_MAX.
    require(ztQueryFormatConvertionDirectiveSampler(list, sampler, 1, 10 - sampler->physical,
                                                    numbers, &layers, &swizzled));
    EXPECT_THAT(numbers, ElementsAre(11, 12, UINT32_MAX));
    EXPECT_TRUE(swizzled);
    sampler->physical = -1;  // as a link leaves what no code reads
    // A sampler without a number of its own yields UINT32_MAX, not 10 - 1 + 1. The last argument
    // may be null if nobody asks about the swizzle.
    require(
        ztQueryFormatConvertionDirectiveSampler(list, sampler, 1, 10, numbers, &layers, nullptr));
    EXPECT_EQ(numbers[0], UINT32_MAX);
    // The second sampler is only a layer of the directive and not its subject, so nothing is found
    // for it.
    EXPECT_EQ(ztQueryFormatConvertionDirectiveSampler(list, shader->uniforms[1], 1, 0, numbers,
                                                      &layers, &swizzled),
              ztSTATUS_UNBOUND_REFERENCE);
    int32_t location;
    // The directive for location 3 exists, but its layer has no output yet, and so there is no
    // location to return. Once an output is entered below, the same query succeeds.
    EXPECT_EQ(ztQueryOutputConversionDirective(list, 3, &location, &layers),
              ztSTATUS_UNBOUND_REFERENCE);
    list->outputConversion->layerOutputs[0] = shader->outputs[0];
    require(ztQueryOutputConversionDirective(list, 3, &location, &layers));
    EXPECT_EQ(location, 3);
    // The record of another kind may hold the same number.
    list->kind = ztPATCH_COLOR_FACTORING;
    EXPECT_EQ(ztQueryOutputConversionDirective(list, 3, &location, &layers),
              ztSTATUS_UNBOUND_REFERENCE);
    // The record still is an output conversion, so its kind is put back before the list is
    // destroyed.
    list->kind = ztPATCH_OUTPUT_CONVERSION;
    // Destroys the list as a whole and sets the pointer to null, so that it can't be used by
    // mistake afterwards.
    require(ztDestroyPatchDirective(&list));
    EXPECT_EQ(list, nullptr);
}

}  // namespace
