// Integer division as the legacy generator gets it, and the rewrites of built-in outputs.
#include "legacy/link/steps.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "bed/chip_with.h"
#include "bed/legacy/eval.h"
#include "bed/legacy/program.h"
#include "bed/legacy/random.h"
#include "bed/seeds.h"
#include "legacy/link/graphics.h"
#include "legacy/link/image_samplers.h"
#include "legacy/link/work_groups.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/views.h"

using namespace tzc;

namespace {

// Splits divisions into single channels where the chip needs that, then replaces the 32-bit ones
// it cannot do. How much is left depends on the chip: nothing on es3, one instruction per channel
// on basic.
void divide(ztSHADER* shader) {
    EXPECT_EQ(ztLINKTREE_ScalarizeMod(shader), ztSTATUS_OK);
    EXPECT_EQ(_ztLinkConvert32BitModulus(shader, false), ztSTATUS_OK);
}

size_t countOf(const ztSHADER* shader, uint32_t opcode) {
    return std::ranges::count(codeOf(shader), opcode, &ztSL_INSTRUCTION::opcode);
}

TEST(LegacyDivision, IsExactAtTheEdgesAndAtRandom) {
    useChip("es3");
    // These lie around the limits of 16 bits, of the whole numbers a float can hold (0x1000001 is
    // 2^24 + 1), and of signed and unsigned 32 bits. Read as int, the last ones are small negative
    // numbers, and 0x80000000 / 0xffffffff is the quotient that overflows.
    std::vector<uint32_t> values = {1,          2,          3,          7,          0xffff,
                                    0x1000001,  0x7ffffffe, 0x7fffffff, 0x80000000, 0x80000001,
                                    0xfffffff9, 0xfffffffe, 0xffffffff};
    // The seed is fixed, so each run tries the same numbers. The shift by 0 to 31 gives them all
    // magnitudes, and the 1 put into the lowest bit keeps out zero, as every value also serves as
    // divisor.
    std::mt19937 random(1);
    while (values.size() < 30) values.push_back(random() >> random() % 32 | 1);
    for (const std::string type : {"int", "uint"}) {
        const std::string t = type.substr(0, 1);
        // With the inputs below, x and y get a / b and (a - 1) / b, z and w the two remainders.
        // The swizzles differ from the order of the targets, so an expansion that mixes up
        // channels gives another result.
        const std::string text = "vertex\n attribute " + type + "4 a\n attribute " + type +
                                 "4 b\n output " + type + "4 o = t1\n DIV " + t +
                                 "1.xy, a.wz, b.xy\n MOD " + t + "1.zw, a.xxwz, b.zzxy";
        const LegacyShaderPtr before = parseLegacy(text), after = parseLegacy(text);
        divide(after.get());
        EXPECT_EQ(countOf(after.get(), ztSL_DIV) + countOf(after.get(), ztSL_MOD), 0u);
        // Both instructions write two channels and are expanded once for each: 62 instructions for
        // a quotient and a remainder of int, 50 for uint. A change to the expansion has to change
        // these numbers.
        EXPECT_EQ(codeOf(after.get()).size(), type == "int" ? 2 * (30 + 32u) : 2 * (24 + 26u));
        for (const uint32_t a : values) {
            for (const uint32_t b : values) {
                // The unused components of b are zero, so a read from the wrong channel divides by
                // zero. For a = 1 the second dividend is zero.
                const EvalInput input = {.values = {{"a", {0, 0, a - 1, a}}, {"b", {b, b, 0, 0}}}};
                ASSERT_EQ(difference(evaluate(before.get(), input), evaluate(after.get(), input)),
                          "")
                    << type << " " << a << " / " << b;
            }
        }
    }
}

TEST(LegacyDivision, ComponentsDoNotSeeEachOthersResults) {
    useChip("basic");
    // The targets form a ring: x needs the old z, y the old x and z the old y. No order of three
    // single instructions is right by itself, so the split has to keep a copy of the source.
    const LegacyShaderPtr shader = parseLegacy(R"(vertex
        attribute int4 a
        output int4 o = t1
        ADD i1, a, 1000
        MOD i1.xyz, i1.zxy, 7)");
    EXPECT_EQ(keepsBehaviour(shader.get(), [&] { divide(shader.get()); }), "");
    EXPECT_EQ(countOf(shader.get(), ztSL_MOD), 3u);
}

// Not every chip that divides 32 bits does so in several channels.
TEST(LegacyDivision, LeavesToTheChipWhatItDivides) {
    for (const bool dividesVectors : {false, true}) {
        // The chip divides 32 bits in both rounds, so nothing is expanded. The second feature
        // decides whether the DIV stays whole or becomes one for each of its three channels, again
        // with sources that overlap the targets.
        chipWith({TZC_HW_INT32_DIV, {TZC_HW_INT_DIV, dividesVectors}}, "es3");
        const LegacyShaderPtr shader = parseLegacy(R"(vertex
            attribute int4 a
            output int4 o = t1
            ADD i1, a, 1000
            DIV i1.xyz, i1.zxy, 7)");
        EXPECT_EQ(keepsBehaviour(shader.get(), [&] { divide(shader.get()); }), "");
        EXPECT_EQ(countOf(shader.get(), ztSL_DIV), dividesVectors ? 1u : 3u);
    }
}

TEST(LegacyDivision, KeepsRandomShadersRight) {
    useChip("es3");
    for (uint32_t seed : seeds(40)) {
        const LegacyShaderPtr shader = makeRandomLegacy(seed);
        ASSERT_EQ(keepsBehaviour(shader.get(), [&] { divide(shader.get()); }), "") << seed;
    }
}

TEST(LegacyTables, AreTheArraysThatGetOnlyConstants) {
    // Fills the four elements of `c`, which lie in t4 to t7, with one move each. Two of them set
    // only x, so a table may have channels that nobody wrote.
    const std::string fill = "MOV t4.xy, 1.0\n MOV t5.x, 2.0\n MOV t6.xy, 3.0\n MOV t7.x, 4.0\n ";
    const std::string read = "AND_BITWISE i2.x, n.x, 3\n MOV t1, t4[i2.x].xyxx";
    // The index is masked to 0 to 3 and stays inside the array. In a table the moves that fill it
    // go, also when they come twice with the same values, and only the moves that read it are
    // left. Otherwise all stay: four that fill, one that reads and, in most of these cases, one
    // that spoils the table by another value, an input, another format or an indexed write. The
    // last two cases have no indexed read, and an output array in t8 and t9.
    const struct {
        std::string code;
        size_t moves;  // that are left
    } cases[] = {
        {fill + read, 1},
        {fill + fill + read, 1},
        {fill + read + "\n ADD t1.x, t1.x, t6.y", 1},
        {fill + read + "\n MOV t1.y, t5[i2.x].x", 2},
        // What is no table
        {fill + "MOV t5.x, 7.0\n " + read, 6},
        {fill + "MOV t5.x, a.x\n " + read, 6},
        {fill + "MOV i5.x, 7\n " + read, 6},
        {fill + "AND_BITWISE i2.x, n.x, 3\n MOV t4[i2.x].x, 7.0\n MOV t1, t4[i2.x].x", 6},
        {fill + "MOV t1, t5.x", 5},
        {"AND_BITWISE i2.x, n.x, 1\n MOV t8.x, 1.0\n MOV t9.x, 2.0\n MOV t1, t8[i2.x].x", 3},
    };
    useChip("es3");
    for (const auto& [code, moves] : cases) {
        const LegacyShaderPtr shader = parseLegacy(R"(vertex
            attribute float4 a
            attribute int4 n
            output float4 o = t1
            output float4 seen[2] = t8
            variable float2 c[4] = t4
            )" + code);
        // Compares what the shader does before and after the step, which runs inside the lambda;
        // the count below then shows whether the table was really taken out.
        EXPECT_EQ(
            keepsBehaviour(shader.get(),
                           [&] { EXPECT_EQ(_ztLinkConstantTables(shader.get()), ztSTATUS_OK); }),
            "")
            << code;
        EXPECT_EQ(countOf(shader.get(), ztSL_MOV), moves) << code;
    }
}

TEST(LegacyTables, KeepRandomShadersRight) {
    useChip("es3");
    for (uint32_t seed : seeds(40)) {
        const LegacyShaderPtr shader = makeRandomLegacy(seed);
        ASSERT_EQ(
            keepsBehaviour(shader.get(),
                           [&] { EXPECT_EQ(_ztLinkConstantTables(shader.get()), ztSTATUS_OK); }),
            "")
            << seed;
    }
}

TEST(LegacyLinkSteps, OnlyTheLegacyGeneratorNeedsOutputsForWhatTheChipGivesAFragment) {
    for (const std::string chip : {"es3", "reference"}) {
        useChip(chip);
        const LegacyShaderPtr vertex =
            parseLegacy("vertex\n output float4 gl_Position = t1\n MOV t1, 1.0");
        // The fragment reads both the point coordinate and the position, so the step has a reason
        // to add either output.
        const LegacyShaderPtr fragment =
            parseLegacy("fragment\n attribute float2 gl_PointCoord\n attribute float4 gl_Position");
        ASSERT_EQ(_ztLinkPositionWAndPointCoord(vertex.get(), fragment.get()), ztSTATUS_OK);
        // Built-in variables carry their id in nameLength, so they are found by that and not by a
        // name.
        const auto has = [&](int32_t id) {
            return outputsOf(vertex.get()).find([&](auto* each) { return each->nameLength == id; });
        };
        for (const int32_t id : {ztBUILTIN_POINT_COORD, ztBUILTIN_POSITION_W})
            EXPECT_EQ(has(id) != nullptr, chip == "es3") << id;
    }
}

TEST(LegacyLinkSteps, APositionWithoutATempIsNotRead) {
    useChip("es3");
    const LegacyShaderPtr vertex =
        parseLegacy("vertex\n output float4 gl_Position = t1\n MOV t2, 1.0");
    const LegacyShaderPtr fragment = parseLegacy("fragment\n attribute float4 gl_Position");
    // The parser gave the position t1; this takes it away again. A step that still copied from the
    // position would add a second MOV to the one of the text.
    vertex->outputs[0]->tempIndex = ztNO_TEMP;
    ASSERT_EQ(_ztLinkPositionWAndPointCoord(vertex.get(), fragment.get()), ztSTATUS_OK);
    EXPECT_EQ(countOf(vertex.get(), ztSL_MOV), 1u);
}

TEST(LegacyLinkSteps, TheBoundingBoxTakesOnlyItsOwnTempsWithIt) {
    useChip("reference");
    for (const bool hasTemp : {true, false}) {
        const LegacyShaderPtr shader = parseLegacy(
            "vertex\n output float4 box = t1\n MOV t0, 1.0\n MOV t1, 2.0\n MOV t2, 3.0\n"
            " ADD t3, t0, t2\n JMP 1");
        // The text is parsed as a vertex shader and then turned into the stage and the built-in
        // that the step looks for.
        shader->type = ztSHADER_TYPE_TCS;
        shader->outputs[0]->nameLength = ztBUILTIN_BOUNDING_BOX;
        if (!hasTemp) shader->outputs[0]->tempIndex = ztNO_TEMP;
        _ztLinkRemoveBoundingBox(shader.get());
        // The box takes two registers, t1 and t2, though it is declared as one float4. Their two
        // moves go and the one to t0 stays. Without a temp there is nothing to take, and all three
        // stay.
        EXPECT_EQ(countOf(shader.get(), ztSL_MOV), hasTemp ? 1u : 3u);
        // The target of the jump has the same number as the first temp of the box, and must not be
        // mistaken for it.
        EXPECT_EQ(countOf(shader.get(), ztSL_JMP), 1u);
        // The ADD is still instruction 3, since what is removed keeps its place. Its read of t0
        // stays, while the read of t2 becomes a constant once the box is gone.
        EXPECT_TRUE(sl::sourceOf(shader->code[3], 0).isTemp());
        EXPECT_EQ(sl::sourceOf(shader->code[3], 1).isConstant(), hasTemp);
    }
}

TEST(LegacyLinkSteps, WhatReadsTheBoundingBoxReadsZero) {
    useChip("reference");
    const LegacyShaderPtr shader = parseLegacy(
        "tes\n attribute float4 box[2]\n attribute float4 a\n uniform float4 u[4]\n"
        "output float4 o = t1\n MOV t2, box[1]\n MOV t3, u[i4.x]\n ADD t1, a, box");
    shader->attributes[0]->nameLength = ztBUILTIN_BOUNDING_BOX;
    _ztLinkRemoveBoundingBox(shader.get());
    // Both reads of the attribute become zero, with an index and without. The uniform has number 0
    // just like the box and has to stay, together with its index.
    EXPECT_EQ(dumpCode(shader.get()),
              "MOV temp(2).hp, 0.000000\nMOV temp(3).hp, uniform(0+temp(4).x).hp\n"
              "ADD temp(1).hp, attribute(1).hp, 0.000000\n");

    // Here i2 is the second register of the box, so its move becomes a NOP and the index read from
    // it counts as zero: u[i2.x] turns into plain uniform 0.
    const LegacyShaderPtr control = parseLegacy(
        "tcs\n uniform float4 u[4]\n output float4 box = t1\n MOV i2.x, 3\n MOV t5, u[i2.x]");
    control->outputs[0]->nameLength = ztBUILTIN_BOUNDING_BOX;
    _ztLinkRemoveBoundingBox(control.get());
    EXPECT_EQ(dumpCode(control.get()), "NOP\nMOV temp(5).hp, uniform(0).hp\n");
}

// A front end may have written it for memory of the group's own.
TEST(LegacyLinkSteps, SharedVariablesInGlobalMemoryAreReadAndWrittenThere) {
    // Writes n into the second member of the shared block and reads it back into data. Only the
    // two opcodes vary: those for global memory, or those for memory of the group's own.
    const auto text = [](const char* flags, const char* load, const char* store) {
        return std::string("compute ") + flags +
               " layout(1, 1, 1, 1)\n uniform uint n\n"
               "storageblock S size(32) shared { uint4 a offset(0)  uint4 b offset(16) }\n"
               "storageblock data size(16) { uint4 out offset(0) }\n"
               "MOV u2.x, S.x\n ADD u3.x, u2.x, 16u\n " +
               store + " u0.x, u3.x, n.x\n " + load + " u4.x, u2.x, 16u\n STORE u4.x, data.x, 4u";
    };
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER}) {
        useChip("full");
        const uint32_t flags = useLevel(level);
        for (const char* shared : {"flags(0x800)", ""}) {  // in parts for each group, or not
            LegacyProgram plain({text(shared, "LOAD", "STORE1")});
            LegacyProgram local({text(shared, "LOAD_L", "STORE_L")});
            ASSERT_EQ(local.link(flags), ztSTATUS_OK) << level;
            // The program with the global opcodes is the measure: the one with the local opcodes
            // must leave the same results after its link.
            EXPECT_EQ(difference(plain, local), "") << level << shared;
        }
    }
    // Nobody takes the address of what nobody uses.
    const LegacyShaderPtr unused = parseLegacy(
        "compute flags(0x800)\n storageblock S size(16) shared { int4 a offset(0) }\n MOV t1, 1.0");
    EXPECT_EQ(_ztLinkSharedInGlobalMemory(unused.get()), ztSTATUS_OK);
    // Only the MOV of the text is left, so the step added nothing for the address.
    EXPECT_EQ(codeOf(unused.get()).size(), 1u);
}

// However the code reads the address of the block, and whatever that is called.
TEST(LegacyLinkSteps, EachWorkGroupHasItsOwnSharedVariables) {
    // Each group writes its number plus 5 and reads it back after the barrier. Its place in data
    // is the number modulo 4, times 16 bytes: group 2 writes 7 and stores it at offset 32. Groups
    // that shared one copy of the block could read the number of another.
    const std::string head =
        "compute flags(0x800) layout(1, 1, 1, 1)\n attribute uint3 #group_id\n"
        "storageblock Mine size(32) shared { uint4 a offset(0)  uint4 b offset(16) }\n"
        "storageblock data size(64) { uint4 out[4] offset(0) }\n"
        "AND_BITWISE u7.x, #group_id.x, 3u\n LSHIFT u7.x, u7.x, 4u\n ADD u8.x, #group_id.x, 5u\n";
    // All of these store u8.x at byte 16 of the block, wait, and load it into u4.x. They differ in
    // how the address gets there: through a move of one channel or of all, straight from the
    // block, read a second time after the barrier, or from inside a function.
    const char* const codes[] = {
        "MOV u2.x, Mine.x\n ADD u3.x, u2.x, 16u\n STORE1 u0.x, u3.x, u8.x\n BARRIER\n"
        "LOAD u4.x, u2.x, 16u\n",
        // A move keeps the bits, whatever the formats.
        "MOV t2.x, Mine.x\n ADD u3.x, u2.x, 16u\n STORE1 u0.x, u3.x, u8.x\n BARRIER\n"
        "LOAD u4.x, u2.x, 16u\n",
        "MOV u2, Mine\n ADD u3.x, u2.x, 16u\n STORE1 u0.x, u3.x, u8.x\n BARRIER\n"
        "LOAD u4.x, u2.x, 16u\n",
        "MOV u2, Mine\n ADD u3, Mine, 16u\n STORE1 u0.x, u3.x, u8.x\n BARRIER\n"
        "LOAD u4.x, u2.x, 16u\n",
        "ADD u3.x, Mine.x, 16u\n STORE1 u0.x, u3.x, u8.x\n BARRIER\n LOAD u4.x, Mine, 16u\n",
        "MOV u2.x, Mine.x\n ADD u3.x, u2.x, 16u\n STORE1 u0.x, u3.x, u8.x\n BARRIER\n"
        "MOV u5.x, Mine.x\n LOAD u4.x, u5.x, 16u\n",
        "function f() {\n LOAD u4.x, Mine, 16u\n RET\n }\n"
        "ADD u3.x, Mine.x, 16u\n STORE1 u0.x, u3.x, u8.x\n BARRIER\n CALL f\n",
    };
    for (const bool hasOwnMemory : {false, true}) {
        chipWith({{TZC_HW_COMPUTE_GROUP_STATE, hasOwnMemory}}, "full");
        for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER}) {
            const uint32_t flags = useLevel(level);
            for (const char* code : codes) {
                const std::string text = head + code + "STORE u4.x, data.x, u7.x";
                const LegacyShaderPtr alone = parseLegacy(text);
                EXPECT_EQ(_ztLinkSharedInGlobalMemory(alone.get()), ztSTATUS_OK);
                // The text has no MOD, so this one comes from the step. There must be just one,
                // however often the code reads the address.
                EXPECT_EQ(countOf(alone.get(), ztSL_MOD), 1u) << code;
                LegacyProgram plain({text}), linked({text});
                ztSHADER* shader = linked.shaders[0].get();
                // Links the same shader twice, first without a state. The second link meets code
                // that was already rewritten and must not move the address once more, or the
                // results would differ from those of the plain text.
                ASSERT_EQ(ztLinkProgram(1, &shader, flags, nullptr, nullptr), ztSTATUS_OK);
                ASSERT_EQ(linked.link(flags), ztSTATUS_OK) << level << code;
                EXPECT_EQ(difference(plain, linked), "")
                    << level << hasOwnMemory << code << linked.listing();
            }
        }
    }
}

TEST(LegacyLinkSteps, AReadWithoutASamplerStaysAsItIs) {
    useChip("reference");
    LegacyProgram program({R"(kernels
        kernel k(image2d_t picture = u6, int2 at = i9.xy) {
            MOV i2.xy, i9.xy
            IMAGE_RD t4, u6, i2.xy
            RET
        })"});
    ztSHADER* kernel = program.shaders[0].get();
    // The image is an argument of the kernel and no IMAGE_SAMPLER goes with it, so there is no
    // pair to make and the code must come out word for word the same.
    const std::string before = dumpCode(kernel);
    EXPECT_EQ(_ztLinkPairImageSamplers(kernel, 0), ztSTATUS_OK);
    EXPECT_EQ(dumpCode(kernel), before);
}

// Both numbers are the same float.
TEST(LegacyLinkSteps, LargeIntegersDifferWhereTheChipCanCompareThem) {
    for (const uint32_t level : {0, 1, 2}) {
        // As integers the two numbers differ, so the jump is taken and the output stays 0. A
        // comparison as floats would find them equal, fall through and give 1.
        EXPECT_EQ(
            legacyLinksRight(
                {"vertex\n attribute float4 a\n output float4 gl_Position = t1\n"
                 "MOV t1, a",
                 "fragment\n uniform int n\n output float4 o location(0) = t1\n"
                 "MOV t1, 0.0\n JMP.NE end, n.x, 16777217\n MOV t1, 1.0\n end:"},
                {.chip = "unified-31", .level = level, .input = {.values = {{"n", {16777216}}}}}),
            "")
            << level;
    }
}

// A link without the optimiser leaves the moves.
TEST(LegacyLinkSteps, AReadTakesTheImageAndTheSamplerThatWereMovedThereLast) {
    useChip("reference");
    for (const std::string read : {"IMAGE_RD", "IMAGE_RD_3D"}) {
        // u12 holds two images in turn. The first read sees `second`, by way of u11, with the
        // sampler from `how`; the second sees `first`, by way of u10, with the constant 5. Taking
        // the first move for both would pair the wrong image.
        std::string text = R"(kernels
        uniform image2d_t first
        uniform image2d_t second
        uniform int how
        kernel k(global data = u8.x) size(1, 1, 1) {
            MOV i9.xy, 1
            MOV u10, first
            MOV u11, second
            MOV u12, u11
            MOV u13.x, how.x
            IMAGE_SAMPLER u14, u12, u13.x
            IMAGE_RD t15, u12, i9.xy
            MOV u12, u10
            IMAGE_SAMPLER u14, u12, 5
            IMAGE_RD t16, u12, i9.xy
            ADD t17, t15, t16
            STORE t17, u8.x, 0u
            RET
        })";
        // Puts the opcode under test in place of the 8 letters of IMAGE_RD. The step by its full
        // length is needed because IMAGE_RD_3D begins with the same letters and would be found
        // again for ever.
        for (size_t at = 0; (at = text.find("IMAGE_RD", at)) != text.npos; at += read.size())
            text.replace(at, 8, read);
        LegacyProgram program({text});
        ztSHADER* kernel = program.shaders[0].get();
        ASSERT_EQ(_ztLinkPairImageSamplers(kernel, ztLINK_CL_LIBRARY), ztSTATUS_OK);
        const auto named = [&](std::string_view name) {
            return uniformsOf(kernel).find([&](auto* each) { return sl::nameOf(each) == name; });
        };
        // The step names a new sampler after its image and numbers the pairs in the order of the
        // code.
        const ztUNIFORM *one = named("sampler#second#0"), *other = named("sampler#first#1");
        ASSERT_TRUE(one && other) << dumpCode(kernel);
        EXPECT_EQ(one->parent, named("second")->index);
        // A sampler that comes from a uniform is kept as a reference to that uniform, while a
        // constant one goes into the initializer.
        EXPECT_EQ(one->pairedSampler, named("how")->index);
        EXPECT_EQ(other->initializer[0], 5u);
        std::vector<uint32_t> samplers;
        // The reads have become TEXLD with the sampler as source 0. Collected in the order of the
        // code, they show that each read got its own pair.
        for (const ztSL_INSTRUCTION& inst : codeOf(kernel))
            if (inst.opcode == ztSL_TEXLD) samplers.push_back(sl::sourceOf(inst, 0).number());
        EXPECT_EQ(samplers, (std::vector<uint32_t>{one->index, other->index}));
    }
}

// Their numbers agree in the 8 bits that a pair has for them.
TEST(LegacyLinkSteps, ImagesThatLieFarApartHaveSamplersOfTheirOwn) {
    useChip("reference");
    std::string text = "kernels\n uniform image2d_t first\n";
    // These 255 uniforms put `second` at number 256, whose low 8 bits are zero like the number of
    // `first`. Both reads use the sampler 5, so nothing but the image tells the pairs apart.
    for (int i = 1; i < 256; ++i) text += "uniform float u" + std::to_string(i) + "\n";
    LegacyProgram program({text + R"(uniform image2d_t second
        kernel k(global data = u8.x) size(1, 1, 1) {
            MOV i9.xy, 1
            IMAGE_SAMPLER u14, first, 5
            IMAGE_RD t15, first, i9.xy
            IMAGE_SAMPLER u14, second, 5
            IMAGE_RD t16, second, i9.xy
            ADD t17, t15, t16
            STORE t17, u8.x, 0u
            RET
        })"});
    ztSHADER* kernel = program.shaders[0].get();
    ASSERT_EQ(_ztLinkPairImageSamplers(kernel, ztLINK_CL_LIBRARY), ztSTATUS_OK);
    // A set of the names that the reads use: if both had been given the same sampler, it would
    // hold only one.
    std::set<std::string_view> images;
    for (const ztSL_INSTRUCTION& inst : codeOf(kernel))
        if (inst.opcode == ztSL_TEXLD)
            images.insert(sl::nameOf(sl::uniformByNumber(kernel, sl::sourceOf(inst, 0).number())));
    EXPECT_EQ(images, (std::set<std::string_view>{"sampler#first#0", "sampler#second#1"}));
}

// A front end may link without a state first, to see whether the kernel is sound.
TEST(LegacyLinkSteps, ASecondLinkKeepsThePairsOfImagesAndSamplers) {
    useChip("reference");
    const uint32_t flags =
        useLevel(ztNURCG_FULL_LINKER) | ztLINK_PAIR_IMAGE_SAMPLERS | ztLINK_CL_LIBRARY;
    LegacyProgram program({R"(kernels
        uniform image2d_t picture
        kernel k(global data = u8.x) size(1, 1, 1) {
            MOV i9.xy, 1
            IMAGE_SAMPLER u14, picture, 5
            IMAGE_RD t15, picture, i9.xy
            STORE t15, u8.x, 0u
            RET
        })"});
    // Both rounds link the same kernel. The second finds the pair already made and must neither
    // lose it nor add another, so the count is 1 each time.
    for (ztPROGRAM_STATE* const state : {static_cast<ztPROGRAM_STATE*>(nullptr), &program.state}) {
        ASSERT_EQ(ztLinkKernel(program.shaders[0].get(), flags, state), ztSTATUS_OK);
        uint32_t count = 0;
        (void)ztKERNEL_FUNCTION_GetImageSamplerCount(program.shaders[0]->currentKernelFunction,
                                                     &count);
        EXPECT_EQ(count, 1u);
    }
}

}  // namespace
