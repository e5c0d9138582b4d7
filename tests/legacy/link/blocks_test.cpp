// Uniform blocks for the legacy generator: the default block, the placement, and loads that become
// reads of registers.
#include "legacy/link/blocks/blocks.h"

#include <gtest/gtest.h>

#include <optional>
#include <random>

#include "bed/chip.h"
#include "bed/legacy/checker.h"
#include "bed/legacy/eval.h"
#include "bed/legacy/program.h"
#include "bed/legacy/text.h"
#include "bed/option_word.h"
#include "bed/refusal.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

ztUNIFORM* named(const LegacyShaderPtr& shader, std::string_view name) {
    return uniformsOf(shader.get()).find([&](auto* each) { return sl::nameOf(each) == name; });
}

// Such chips put plain uniforms into a block, and blocks into registers.
struct ChipWithBlocks {
    explicit ChipWithBlocks(const char* name = "es3") {
        TZC_HW_CONFIG chip = useChip(name);
        setChipFeature(chip, TZC_HW_UNIFORM_BLOCKS, true);
    }
    OptionWord createsBlock{ztOPTION_CREATE_DEFAULT_UBO, 1}, uploads{ztOPTION_UPLOAD_UBO, 1};
};

TEST(LegacyBlocks, MembersAreAlignedByTheirLayout) {
    constexpr uint32_t kStandard = ztBLOCK_LAYOUT_STD140, kPacked = ztBLOCK_LAYOUT_PACKED;
    // Type, layout and whether it is an array; the offset from 4 on, the size and the matrix
    // stride.
    const std::array<int32_t, 6> cases[] = {
        {ztTYPE_INT, 0, 1, 4, 4, 0},
        {ztTYPE_INT, kStandard, 1, 16, 16, 0},
        {ztTYPE_FLOAT_X2, kStandard, 0, 8, 8, 0},
        {ztTYPE_BOOL_X3, kPacked, 0, 4, 12, 0},
        {ztTYPE_UINT_X3, 0, 0, 16, 16, 0},
        {ztTYPE_FLOAT_2X2, 0, 0, 8, 16, 8},
        {ztTYPE_FLOAT_2X2, kStandard, 0, 16, 32, 16},
        {ztTYPE_FLOAT_3X3, 0, 0, 16, 48, 16},
        {ztTYPE_FLOAT_4X3, kPacked, 0, 4, 48, 12},
        {ztTYPE_FLOAT_3X2, 0, 0, 8, 48, 8},
        {ztTYPE_FLOAT_4X2, 0, 0, 8, 32, 8},
        {ztTYPE_FLOAT_X8, 0, 0, 0, 0, 0},
    };
    for (const auto& [type, layout, isArray, offset, size, stride] : cases) {
        int32_t gotStride, gotSize, alignment;
        const int32_t got =
            ztLINKTREE_MemberLayout(4, type, layout, isArray, &gotStride, &gotSize, &alignment);
        EXPECT_EQ(std::tuple(got, gotSize, gotStride), std::tuple(offset, size, stride)) << type;
    }
}

TEST(LegacyBlocks, TheStagesShareOneDefaultBlock) {
    const ChipWithBlocks chip;
    const auto link = [](const LegacyShaderPtr& vertex, const LegacyShaderPtr& fragment) {
        vertex->defaultUBO = fragment->defaultUBO = 1;
        uint32_t uploadMode;
        const ztSTATUS status =
            _ztLinkDefaultUniformBlocks(vertex.get(), fragment.get(), &uploadMode);
        EXPECT_EQ(uploadMode, status == ztSTATUS_OK);
        return status;
    };
    const char* vertexText = R"(vertex
        uniform float3 a
        uniform float2 shared[3]
        uniform struct s { float4 x  sampler2D t }
        uniform float "#hidden")";
    const LegacyShaderPtr vertex = parseLegacy(vertexText);
    const LegacyShaderPtr fragment = parseLegacy(R"(fragment
        uniform float "#DepthRange.far"
        uniform sampler2D texture
        uniform float2 shared[3])");
    ASSERT_EQ(link(vertex, fragment), ztSTATUS_OK);
    EXPECT_EQ(named(vertex, "shared")->offset, 12);
    EXPECT_EQ(named(vertex, "s.x")->offset, 48);
    EXPECT_EQ(named(fragment, "shared")->offset, 12);
    EXPECT_EQ(named(fragment, "shared")->elementStride, 8);
    EXPECT_EQ(named(fragment, "#DepthRange.far")->offset, 64);
    for (const ztUNIFORM* outside :
         {named(vertex, "#hidden"), named(vertex, "s.t"), named(fragment, "texture")})
        EXPECT_EQ(outside->category, ztUNIFORM_NORMAL) << outside->name;
    for (const LegacyShaderPtr* shader : {&vertex, &fragment}) {
        EXPECT_EQ((*shader)->uniformBlocks[0]->byteSize, 68u);
        EXPECT_EQ(checkShader(shader->get()), std::vector<std::string>{});
    }
    EXPECT_STREQ(fragment->uniformBlocks[0]->members[0]->name, "shared");

    hepTestCaptureConsole();
    const ztSTATUS mismatch =
        link(parseLegacy(vertexText), parseLegacy("fragment\n uniform int3 a"));
    EXPECT_EQ(mismatch, ztSTATUS_UNIFORM_MISMATCH);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), mismatch, "uniform 'a'"), "");

    // The driver uploads to registers alone only where all uniforms of both stages have some.
    for (const bool isVertexLong : {false, true})
        for (const int more : {0, 1}) {
            const std::string isLong =
                "uniform float4 many[" +
                std::to_string(tree::constantRegisterLimit(isVertexLong ? ztSHADER_TYPE_VERTEX
                                                                        : ztSHADER_TYPE_FRAGMENT) +
                               more) +
                "]";
            const LegacyShaderPtr stages[] = {
                parseLegacy("vertex\n" + (isVertexLong ? isLong : "uniform float4 u")),
                parseLegacy("fragment\n" + (isVertexLong ? "uniform float4 v" : isLong))};
            stages[0]->defaultUBO = stages[1]->defaultUBO = 1;
            uint32_t uploadMode;
            ASSERT_EQ(_ztLinkDefaultUniformBlocks(stages[0].get(), stages[1].get(), &uploadMode),
                      ztSTATUS_OK);
            EXPECT_EQ(uploadMode, !more) << isVertexLong;
        }

    ztHW_SetFeature(ztGetHWCaps(), TZC_HW_UNIFORM_BLOCKS, false);
    const LegacyShaderPtr plain[] = {parseLegacy(vertexText),
                                     parseLegacy("fragment\n uniform int3 a")};
    plain[0]->defaultUBO = plain[1]->defaultUBO = 1;
    uint32_t uploadMode;
    EXPECT_EQ(_ztLinkDefaultUniformBlocks(plain[0].get(), plain[1].get(), &uploadMode),
              ztSTATUS_OK);
    EXPECT_EQ(uploadMode + plain[0]->uniformBlockCount, 0u);
}

TEST(LegacyBlocks, MembersGetRegistersWhileTheBudgetLasts) {
    const ChipWithBlocks chip;
    // The plain uniforms and the addresses take 3, and `read` 2.
    const std::pair<uint32_t, std::string> cases[] = {
        {4, "refused"}, {5, "read "}, {6, "small read "}, {11, "big small read other "}};
    for (const auto& [budget, inRegisters] : cases) {
        const LegacyShaderPtr shader = parseLegacy(R"(vertex
            uniform float4 plain[2]
            uniformblock A size(80) { float4 big[4] offset(0)  float4 small offset(64) }
            uniformblock B size(48) { float4 read[2] offset(0)  float4 other offset(32) }
            output float4 o = t1
            MOV t1, read[1])");
        bool anyInMemory = false;
        std::string names;
        if (failed(_ztLinkPlaceUniformBlocks(shader.get(), budget, nullptr, &anyInMemory)))
            names = "refused";
        for (const ztUNIFORM* uniform : uniformsOf(shader.get()))
            if (names != "refused" && (uniform->flags & ztUNIFORM_FLAG_IN_REGISTERS))
                names += uniform->name + std::string(" ");
        EXPECT_EQ(names, inRegisters) << budget;
        EXPECT_EQ(anyInMemory, budget == 5 || budget == 6) << budget;
    }
}

// One that needs memory anyhow waits for the others. The five addresses take two registers.
TEST(LegacyBlocks, ThoseThatFitAsAWholeGetRegistersFirst) {
    const ChipWithBlocks chip;
    const std::pair<uint32_t, const char*> cases[] = {
        {4, ""}, {5, "b d e "}, {6, "b c d "}, {7, "b c d e "}, {8, "rest b c d e "}};
    for (const auto& [budget, inRegisters] : cases) {
        const LegacyShaderPtr shader = parseLegacy(R"(vertex
            uniformblock A size(48) { float4 a[2] offset(0)  float4 rest offset(32) }
            uniformblock B size(16) { float4 b offset(0) }
            uniformblock C size(32) { float4 c[2] offset(0) }
            uniformblock D size(16) { float4 d offset(0) }
            uniformblock E size(16) { float4 e offset(0) })");
        named(shader, "a")->flags |= ztUNIFORM_FLAG_READ_INDEXED;
        bool anyInMemory = false;
        uint32_t used;
        ASSERT_EQ(_ztLinkPlaceUniformBlocks(shader.get(), budget, &used, &anyInMemory),
                  ztSTATUS_OK);
        std::string names;
        for (const ztUNIFORM* uniform : uniformsOf(shader.get()))
            if (uniform->flags & ztUNIFORM_FLAG_IN_REGISTERS)
                names += uniform->name + std::string(" ");
        EXPECT_EQ(names, inRegisters) << budget;
        EXPECT_EQ(used, budget);
        EXPECT_TRUE(anyInMemory);
    }
}

// Whatever the budget, each register is counted once.
TEST(LegacyBlocks, WhatIsUsedLiesInRegisters) {
    const ChipWithBlocks chip;
    for (const uint32_t seed : seeds(50)) {
        std::mt19937 random(seed);
        const uint32_t blockCount = 3 + random() % 6;
        std::string text = "vertex";
        for (uint32_t block = 0; block < blockCount; ++block) {
            const std::string name = "b" + std::to_string(block);
            text += "\n uniformblock " + name + " size(400) {";
            for (uint32_t i = 0, count = 1 + random() % 4; i < count; ++i)
                text += " float4 " + name + "m" + std::to_string(i) + "[" +
                        std::to_string(1 + random() % 4) + "] offset(" + std::to_string(64 * i) +
                        ")";
            text += " }";
        }
        std::optional<int64_t> withoutMembers;
        for (uint32_t budget = blockCount; budget < 40; ++budget) {
            const LegacyShaderPtr shader = parseLegacy(text);
            for (ztUNIFORM* uniform : uniformsOf(shader.get()))
                if (uniform->name[0] == 'b' && random() % 4 == 0)
                    uniform->flags |= ztUNIFORM_FLAG_READ_INDEXED;
            bool anyInMemory = false;
            uint32_t used;
            ASSERT_EQ(_ztLinkPlaceUniformBlocks(shader.get(), budget, &used, &anyInMemory),
                      ztSTATUS_OK);
            EXPECT_LE(used, budget);
            int64_t rest = used, whole = 0;
            for (const ztUNIFORM* uniform : uniformsOf(shader.get()))
                if (uniform->flags & ztUNIFORM_FLAG_IN_REGISTERS) rest -= uniform->arrayLength;
            for (const ztUNIFORM_BLOCK* block : uniformBlocksOf(shader.get()))
                whole += !block->isInMemory;
            // A register for the address of each, of which four would have room in one
            rest += std::min<int64_t>(whole, blockCount - 2 - blockCount / 4);
            EXPECT_EQ(rest, withoutMembers.value_or(rest)) << seed << " " << budget << text;
            withoutMembers = rest;
        }
    }
}

// A block that lies in registers as a whole gives back one, and that may be what the other lacked.
TEST(LegacyBlocks, AProgramRunsHoweverFewRegistersItsBlocksFind) {
    uint32_t inRegisters = 0, inMemory = 0;
    // What is read from a register and from memory.
    const std::vector<uint32_t> same = {0x3f800000, 0x40000000, 0x40400000, 0x40800000};
    for (uint32_t round = 8; round < 20; ++round) {
        const uint32_t spare = round / 2;
        const std::string read = round % 2 ? "LOAD t3, B, 0" : "MOV t3, small";
        const ChipWithBlocks chip("small");
        const uint32_t flags = useLevel(ztNURCG_LEGACY);
        const uint32_t last = tree::constantRegisterLimit(ztSHADER_TYPE_VERTEX) - spare - 1;
        const std::vector<std::string> texts = {
            "vertex\n uniform float4 plain[" + std::to_string(last + 1) + R"(]
            uniformblock A size(64) { matrix4x4 big offset(0) }
            uniformblock B size(16) { float4 small offset(0) }
            output float4 gl_Position = t1
            LOAD t2, A, 48
            )" + read +
                R"(
            ADD t4, t2, t3
            ADD t1, t4, plain[)" +
                std::to_string(last) + "]",
            "fragment\n output float4 color = t1 location(0)\n MOV t1, 1.0"};
        LegacyProgram sources(texts), linked(texts);
        ztUNIFORM* big = named(linked.shaders[0], "big");
        big->vectorStride = 16;
        for (ztSHADER* stage : linked.pointers())
            if (stage) stage->defaultUBO = 1;
        ASSERT_EQ(linked.link(flags), ztSTATUS_OK) << spare;
        EXPECT_EQ(difference(sources, linked,
                             {.input = {.values = {{"small", same}}, .memory = {{"B", same}}}}),
                  "")
            << spare << linked.listing();
        ++(big->flags & ztUNIFORM_FLAG_IN_REGISTERS ? inRegisters : inMemory);
    }
    EXPECT_GT(inRegisters, 0u);
    EXPECT_GT(inMemory, 0u);
}

// Whoever reads the members needs no address of the block, which takes no register from them. On
// the way through NUR, it is the members that move to memory.
TEST(LegacyBlocks, TheMembersOfTheDefaultBlockMayFillAllRegisters) {
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR}) {
        const ChipWithBlocks chip;
        const uint32_t flags = useLevel(level);
        const uint32_t length = tree::constantRegisterLimit(ztSHADER_TYPE_VERTEX);
        ztGetGLSLCaps()->words[ztGLSL_STAGE_UNIFORM_VECTORS] = length;
        const std::vector<std::string> texts = {
            "vertex\n uniform float4 u[" + std::to_string(length) +
                "]\n output float4 gl_Position = t1\n ADD t1, u[0], u[" +
                std::to_string(length - 1) + "]",
            "fragment\n output float4 color = t1 location(0)\n MOV t1, 1.0"};
        LegacyProgram sources(texts), linked(texts);
        for (ztSHADER* stage : linked.pointers())
            if (stage) stage->defaultUBO = 1;
        ASSERT_EQ(linked.link(flags), ztSTATUS_OK) << level;
        EXPECT_EQ(difference(sources, linked), "") << linked.listing();
    }
    const ChipWithBlocks chip;
    const uint32_t flags = useLevel(ztNURCG_LEGACY);
    const uint32_t length = tree::constantRegisterLimit(ztSHADER_TYPE_VERTEX);
    ztGetGLSLCaps()->words[ztGLSL_STAGE_UNIFORM_VECTORS] = length + 2;
    LegacyProgram tooLarge({"vertex\n uniform float4 u[" + std::to_string(length + 2) +
                                "]\n output float4 gl_Position = t1\n ADD t1, u[0], u[1]",
                            "fragment\n output float4 color = t1 location(0)\n MOV t1, 1.0"});
    for (const LegacyShaderPtr& stage : tooLarge.shaders)
        if (stage) stage->defaultUBO = 1;
    hepTestCaptureConsole();
    EXPECT_EQ(tooLarge.link(flags), ztSTATUS_LIMIT_EXCEEDED);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("need 2 constant registers too many"));
}

TEST(LegacyBlocks, OnlyLoadsOfProvenPlacesBecomeReads) {
    const ChipWithBlocks chip;
    const struct {
        std::string code;
        bool isConverted, isRowMajor = false;
    } cases[] = {
        {"LOAD t1, B, 32", true},
        {"LOAD t1.xy, B, 80", true},
        {"LOAD t1.yz, B, 80", false},
        {"LOAD t1.x, B, 20", false},
        {"LOAD u5, B, 128\n I2F t1, u5", true},
        {"LOAD t1, B, 160", true},
        {"LOAD t1, B, 192", true},
        {"LOAD t1, B, 208", true},
        {"LOAD t1, B, 224", false},
        {"MUL i3.x, i2.y, 16\n ADD i4.x, i3.x, 16\n LOAD t1, B, i4.x", true},
        {"LSHIFT i3.y, i2.xy, 4\n ADD i4.x, 64, i3.y\n LOAD t1, B, i4.x", true},
        {"MUL i3.x, 32, i2.y\n MOV i2.y, 0\n ADD i4.x, i3.x, 80\n LOAD t1, B, i4.x", true},
        {"MUL i3.x, 32, i2.y\n MOV i2.y, 0\n ADD i4.x, i3.x, 64\n LOAD t1, B, i4.x", true},
        {"MUL i3.x, i2.y, 32\n ADD i4.x, i3.x, 16\n LOAD t1, B, i4.x", false},
        {"MOV i4.x, 32\n MOV i5.x, 16\n LOAD t1, B, i4[1].x", false},
        {"MOV i4.x, 32\n LOAD t1, B, i4.x", true},
        {"MOV i4.x, 8\n LSHIFT i3.x, i4.x, 1\n ADD i5.x, i3.x, 16\n LOAD t1, B, i5.x", true},
        {"MUL i3.x, 16, n.x\n ADD i4.x, i3.x, 16\n LOAD t1, B, i4.x", true},
        // So long a chain is known only from its middle on.
        {"MOV i10.x, 32\n MOV i11.x, i10.x\n MOV i12.x, i11.x\n MOV i13.x, i12.x\n"
         "MOV i14.x, i13.x\n MOV i15.x, i14.x\n MOV i16.x, i15.x\n MOV i17.x, i16.x\n"
         "ADD i4.x, 16, i17.x\n LOAD t1, B, i4.x",
         true},
        {"MUL i3.x, n.x, -16\n ADD i4.x, i3.x, 32\n LOAD t1, B, i4.x", false},
        {"LSHIFT i3.x, 16, i2.y\n LOAD t1, B, i3.x", false},
        {"MOV i4.x, -32\n LOAD t1, B, -i4.x", false},
        {"MOV i4.x, 0\n JMP.NE on, i2.y, 0\n MOV i4.x, 16\n on:\n LOAD t1, B, i4.x", false},
        // Only a load may stand between a range and what it is for.
        {"BITRANGE i5.x, 1, 2\n LOAD u6, B, 128\n BITINSERT i5.x, 1, u6.x\n I2F t1.x, i5.x", false},
        // The function is entered from elsewhere than it stands.
        {"variable int gl_VertexID = i9\n CALL f\n MOV t1, t10\n MOV i9.x, 16\n"
         "function f(out t10) {\n MOV t11, 1.0\n LOAD t10, B, i9.x\n RET\n }",
         false},
        // A step leads from row to row, and registers hold columns.
        {"MUL i3.x, i2.y, 16\n ADD i4.x, i3.x, 64\n LOAD t1.x, B, i4.x", false, true},
    };
    // Registers and memory hold the same numbers.
    EvalInput input = {.values = {{"gl_VertexID", {0}}, {"n", {1}}}};
    const std::pair<const char*, uint32_t> members[] = {{"first", 4}, {"array", 12}, {"pairs", 16},
                                                        {"marks", 4}, {"more", 8},   {"s.p", 4},
                                                        {"s.q", 4},   {"last", 4}};
    for (const auto& [name, count] : members)
        for (uint32_t word = 0; word < count; ++word) {
            const uint32_t bits = std::bit_cast<uint32_t>(float(input.memory["B"].size()));
            input.memory["B"].push_back(bits);
            input.values[name].push_back(bits);
        }
    input.memory["B"].resize(60);
    for (const auto& [code, isConverted, isRowMajor] : cases) {
        const LegacyShaderPtr shader = parseLegacy(R"(vertex
            uniform int n
            uniformblock B size(240) { float4 first offset(0)  float4 array[3] offset(16)
                matrix2x4 pairs[2] offset(64)  uint4 marks offset(128)  float4 more[2] offset(144)
                struct s { float4 p offset(176)  float4 q offset(192) }  float4 last offset(208) }
            output float4 o = t1
            MOV t1, 0.5
            MOV i2.x, 0
            MOV i2.y, 1
            )" + code);
        for (const char* array : {"array", "more"}) named(shader, array)->elementStride = 16;
        named(shader, "pairs")->vectorStride = 16;
        named(shader, "pairs")->elementStride = 32;
        named(shader, "pairs")->stageBits.isRowMajor = isRowMajor;
        const EvalResult before = evaluate(shader.get(), input);
        ASSERT_EQ(ztLINKTREE_LoadsToUniforms(shader.get()), ztSTATUS_OK);
        EvalResult after = evaluate(shader.get(), input);
        after.memory = before.memory;
        EXPECT_EQ(difference(before, after), "") << code;
        const bool stays =
            std::ranges::count(codeOf(shader.get()), ztSL_LOAD, &ztSL_INSTRUCTION::opcode);
        EXPECT_EQ(stays, !isConverted) << code;
        EXPECT_EQ(shader->uniformBlocks[0]->isInMemory, stays) << code;
    }
}

// A register holds a column, and memory a row.
TEST(LegacyBlocks, WordsOfARowMajorMatrixAreFoundInItsColumns) {
    const ChipWithBlocks chip;
    EvalInput input;
    input.memory["B"].resize(16 + 4 * 4);
    input.values["m"].resize(2 * 4);
    for (uint32_t row = 0; row < 4; ++row)
        for (uint32_t column = 0; column < 2; ++column)
            input.memory["B"][16 + 4 * row + column] = input.values["m"][4 * column + row] =
                std::bit_cast<uint32_t>(float(10 * row + column));
    for (uint32_t word = 0; word < 16; ++word) {
        const LegacyShaderPtr shader = parseLegacy(
            "vertex\n uniformblock B size(128) { float4 a offset(0)  matrix2x4 m offset(64) }\n"
            "output float o = t1\n LOAD t1.x, B, " +
            std::to_string(64 + 4 * word));
        named(shader, "m")->vectorStride = 16;
        named(shader, "m")->stageBits.isRowMajor = true;
        const EvalResult before = evaluate(shader.get(), input);
        ASSERT_EQ(ztLINKTREE_LoadsToUniforms(shader.get()), ztSTATUS_OK);
        EXPECT_EQ(shader->code[0].opcode == ztSL_MOV, word % 4 < 2) << word;
        EXPECT_EQ(difference(before, evaluate(shader.get(), input)), "") << word;
    }
}

// The code may have lost what read them.
TEST(LegacyBlocks, OnlyThoseOfTheDefaultBlockGetRegistersForAnIndexThatNobodyUses) {
    const ChipWithBlocks chip;
    const LegacyShaderPtr shader = parseLegacy(
        "vertex\n uniformblock #DefaultUBO size(32) { float4 plain[2] offset(0) }\n"
        "uniformblock A size(48) { float4 array[2] offset(0)  float4 b offset(32) }");
    for (const char* name : {"plain", "array"})
        named(shader, name)->flags |= ztUNIFORM_FLAG_READ_INDEXED;
    bool anyInMemory = false;
    ASSERT_EQ(_ztLinkPlaceUniformBlocks(shader.get(), 100, nullptr, &anyInMemory), ztSTATUS_OK);
    EXPECT_TRUE(anyInMemory);
    for (const auto& [name, isIn] : {std::pair{"plain", true}, {"array", false}, {"b", true}})
        EXPECT_EQ(!!(named(shader, name)->flags & ztUNIFORM_FLAG_IN_REGISTERS), isIn) << name;
    EXPECT_FALSE(shader->uniformBlocks[0]->isInMemory);
    EXPECT_TRUE(shader->uniformBlocks[1]->isInMemory);
}

TEST(LegacyBlocks, AnAddressInConstantMemoryIsKnownOnlyWhenAllItsPartsAre) {
    useChip();
    const std::pair<std::string, int32_t> cases[] = {
        {"MOV u6.x, 3u\n LSHIFT u7.x, u6.x, 2u\n ADD u5.x, u7.x, u4.x", 12},
        {"ADD u5.x, u4.x, n.x", -1},
        {"MOV u5.x, 8u", -1},
        {"ADD u6.x, u4.x, 4u\n MUL u5.x, u6.x, 2u", -1},
        {"MOV u5.x, u4.x\n JMP.NE on, n.x, 0u\n ADD u5.x, u4.x, 4u\n on:\n NOP", -1},
    };
    for (const auto& [code, wanted] : cases) {
        const LegacyShaderPtr shader = parseLegacy("compute\n uniform uint n\n" + code);
        tree::Writers writers;
        ASSERT_EQ(writers.build(shader.get()), ztSTATUS_OK);
        int32_t value;
        EXPECT_EQ(ztLINKTREE_EvaluateTemp(writers, 5, shader->codeCount, &value), wanted >= 0);
        EXPECT_EQ(value, wanted) << code;
    }
}

TEST(LegacyBlocks, LiteralsGetABlockOnlyWhileARegisterIsLeftForItsAddress) {
    const ChipWithBlocks chip;
    const uint32_t limit = tree::constantRegisterLimit(ztSHADER_TYPE_FRAGMENT);
    for (const uint32_t count : {limit - 1, limit}) {
        const LegacyShaderPtr shader =
            parseLegacy("fragment\n uniform float4 a[" + std::to_string(count) + "]");
        ASSERT_EQ(_ztLinkAddConstantUBO(shader.get()), ztSTATUS_OK);
        EXPECT_EQ(named(shader, "#ConstantUBO_Fragment") != nullptr, count < limit);
    }
}

}  // namespace
