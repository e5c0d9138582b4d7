// Written programs: built-ins, what linking saves, and the other ways to call the linker.
#include <gmock/gmock.h>

#include "bed/program/linked.h"
#include "hep_test.h"
#include "link/random_program.h"
#include "link/request.h"
#include "link/stage_text.h"

using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

constexpr const char* kChips[] = {"full", "unified", "small", "reference"};

std::span<const uint32_t> wordsOf(const TZC_HW_PIPELINE_SHADERS_STATES& states) {
    return {states.stateBuffer, states.stateBufferSize / 4};
}

TEST(Programs, BuiltInsAndSharedLocations) {
    const std::string out = "vec2 out layout(location=3) v;", write = "MUL v, place.zx, 0.5\n";
    const std::string in = "vec2 in layout(location=3) v;";
    const struct {
        const char* what;
        std::string vertex, fragment;
    } cases[] = {
        {"ids",
         vertexText(out + "int in gl_VertexIndex; int in gl_InstanceIndex;",
                    "CONVERT v.x, gl_InstanceIndex\nCONVERT v.y, gl_VertexIndex"),
         fragmentText(in, "MOV color, v.xyyx")},
        {"points", vertexText("float out gl_PointSize;" + out, write + "MOV gl_PointSize, 3.0"),
         fragmentText("vec2 in gl_PointCoord;" + in, "ADD color, v.xyyx, gl_PointCoord.xxyy")},
        {"primitive id", vertexText(out, write),
         fragmentText("int in flat gl_PrimitiveID;" + in,
                      "MOV color.xyz, v.xyy\nCONVERT color.w, gl_PrimitiveID")},
        {"depth before the colours", vertexText(out, write),
         fragmentText("float out gl_FragDepth; vec2 out layout(location=2) second;" + in,
                      "MOV gl_FragDepth, v.y\nADD second, v, v\nMOV color, v.yxxy")},
        {"attributes in one location",
         vertexText(out + "float in layout(location=2 component=3) a; vec2 in layout(location=2 "
                          "component=0) b;",
                    "MAD v, b.yx, a.xx, b"),
         fragmentText(in, "MOV color, v.xyyx")},
        {"colours in one location", vertexText(out, write),
         fragmentText(in + "vec2 out layout(location=1 component=2) high; vec2 out "
                           "layout(location=1 component=0) low;",
                      "MOV color, v.xyyx\nADD high, v, 1.0\nMUL low, v.yx, 3.0")},
    };
    for (const auto& [what, vertex, fragment] : cases) {
        for (const char* chip : kChips) {
            EXPECT_EQ(linksRight({vertex, fragment}, {.chip = useChip(chip), .runs = 1}), "")
                << what << " on " << chip;
        }
    }
}

TEST(Programs, VaryingsArePackedAndUnreadOnesCostNothing) {
    const auto link = [](const std::string& moreCode) {
        return LinkedProgram(
            {vertexText(numbered(8, "float out v#;") +
                            "vec4 out unread; vec4 in layout(location=5) extra;",
                        numbered(8, "ADD v#, place.x, #.5") + moreCode, "ES32"),
             fragmentText(numbered(8, "float in v#;") + "vec4 in unread; float global t;",
                          "MOV t, v0\n" + numbered(8, "MAD t, t, 0.5, v#") + "MOV color, t.xxxx",
                          "ES32")},
            {.chip = useChip("full")});
    };
    const LinkedProgram plain = link(""), wasteful = link("MAD unread, extra, place, extra");
    ASSERT_EQ(wasteful.complaint + wasteful.difference(), "");
    EXPECT_EQ(wasteful.states.hints.stageInputCount, 2u);
    EXPECT_EQ(wasteful.states.hints.vsInstCount, plain.states.hints.vsInstCount);
}

TEST(Programs, WorkGroupsGetTheirIdsAndMemory) {
    for (const char* ids : {"L", "W", "G", "LW", "GL", "WG", "LWG", "GWL", "WLG"}) {
        std::string declarations = R"(struct Data { uvec4[256] words; }
            struct Data buffer layout(std430 set=0 binding=0) data;
            uvec3 global sum; uint global at; uvec3 global unread;)";
        std::string code = "MOV sum, uvec3(0u, 0u, 0u)\n";
        for (const char id : std::string_view(ids)) {
            const std::string name = id == 'L'   ? "gl_LocalInvocationID"
                                     : id == 'W' ? "gl_WorkGroupID"
                                                 : "gl_GlobalInvocationID";
            declarations += "uvec3 in " + name + ";\n";
            code += "MAD sum, sum, uvec3(7u, 7u, 7u), " + name + "\n";
        }
        code += "AND_BITWISE at, sum.x, 255u\nMUL at, at, 16u\nSTORE unread, data, at, sum";
        for (const char* chip : {"full", "small"}) {
            EXPECT_EQ(linksRight({stageText("VK:compute\ngroup_size 3 1 1", declarations, code)},
                                 {.chip = useChip(chip), .runs = 1}),
                      "")
                << ids << " on " << chip;
        }
    }
    const ShaderPtr sharing =
        makeRandomShader(1, {.instCount = 40, .stage = NUR_SHADER_COMPUTE, .workGroup = true});
    EXPECT_EQ(linksRight(std::vector{sharing.get()}, {.chip = useChip("full"), .runs = 1}), "");
}

TEST(Programs, OtherRequestsGiveTheSameStates) {
    const std::vector<std::string> texts = RandomInterfaces(2, false, false).texts;
    const TZC_HW_CONFIG chip = useChip("reference");
    LinkRequest whole(chip, texts), validated(chip, texts), statesOnly(chip, texts),
        twoSteps(chip, texts);
    hepTestCaptureConsole();
    ASSERT_EQ(whole.link(), ztSTATUS_OK);
    validated.param.isValidated = 1;
    ASSERT_EQ(validated.link(), ztSTATUS_OK);
    ASSERT_EQ(tzcLinkProgram(&statesOnly.param, nullptr, &statesOnly.states), ztSTATUS_OK);
    ASSERT_EQ(tzcLinkProgram(&twoSteps.param, &twoSteps.pep, nullptr), ztSTATUS_OK);
    TZC_HW_LINK_REQUEST stages = {&twoSteps.context, {}};
    for (const int stage : {TZC_PEP_STAGE_VERTEX, TZC_PEP_STAGE_FRAGMENT})
        stages.stages[stage] = &twoSteps.pep.stages[stage];
    ASSERT_EQ(tzcProgramHwShaderStages(&stages, &twoSteps.states, 0), ztSTATUS_OK);
    hepTestTakeConsole();
    for (const LinkRequest* other : {&validated, &statesOnly, &twoSteps}) {
        EXPECT_THAT(wordsOf(other->states), ElementsAreArray(wordsOf(whole.states)));
    }
}

// They know nothing of each other until their profiles are linked.
TEST(Programs, SeparateStagesMeetAtTheirLocations) {
    const TZC_HW_CONFIG chip = useChip("full");
    LinkedProgram program(
        {vertexText("vec2 out layout(location=4) b; vec4 out layout(location=2) unread; vec3 out "
                    "layout(location=1) a;",
                    "ADD a, place.zyx, 1.0\nMUL b, place.wx, 3.0\nMOV unread, place"),
         fragmentText("vec3 in layout(location=1) a; vec2 in layout(location=4) b;",
                      "MAD color, a.xyzx, b.xyyx, a.zzxy")},
        {.chip = chip, .flags = TZC_COMPILE_SEPARATE_STAGES});
    ASSERT_EQ(program.complaint, "");
    TZC_HW_CONFIG config = chip;
    TZC_SYSTEM_CONTEXT context = {&config, nullptr, ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    TZC_HW_LINK_REQUEST stages = {&context, {}};
    for (const int stage : {TZC_PEP_STAGE_VERTEX, TZC_PEP_STAGE_FRAGMENT})
        stages.stages[stage] = &program.pep.stages[stage];
    ASSERT_EQ(tzcFinalizeHwPipelineShadersStates(&context, &program.states), ztSTATUS_OK);
    ASSERT_EQ(tzcProgramHwShaderStages(&stages, &program.states, 0), ztSTATUS_OK);
    EXPECT_EQ(program.difference(), "");
}

TEST(Programs, VideoMemoryCanMove) {
    const std::vector<std::string> texts = crowdedPair();
    LinkedProgram program({texts[0], texts[1]},
                          {.chip = useChip("full"), .options = kFewRegisters, .runs = 1});
    ASSERT_EQ(program.complaint, "");
    const auto move = [&states = program.states](void* node, uint32_t patch) {
        ASSERT_NE(node, nullptr) << patch;
        const uint32_t address = static_cast<HepVideoMemory*>(node)->gpuAddress += 0x4000000;
        states.stateBuffer[states.patchOffsets.stateBufferOffsets[patch]] = address;
        states.stateDelta[states.patchOffsets.stateDeltaOffsets[patch]] = address;
    };
    for (const uint32_t slot : {ztHINTS_MEMORY_VERTEX, ztHINTS_MEMORY_FRAGMENT}) {
        move(program.states.hints.instMemNode[slot], TZC_HW_PATCH_INSTRUCTIONS + slot);
        move(program.states.hints.tempSpillNode[slot], TZC_HW_PATCH_TEMP_SPILL + slot);
    }
    EXPECT_EQ(program.difference(), "");
}

}  // namespace
