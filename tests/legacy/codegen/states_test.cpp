// What the legacy generator tells a driver beside the code: where inputs and uniforms lie, the
// commands and the hints. That the states run right is the matter of the tests of the roads.
#include "legacy/codegen/states/states.h"

#include <gmock/gmock.h>

#include "bed/option_word.h"
#include "hep_test.h"
#include "legacy/link/random_programs.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Each declaration provokes something that the tests below look for. No instruction names
// `unread`, `unused` or `kept`; `turn` takes two registers, so that `a` lands in the third;
// `table` and `heights` are read at index 2, so that three elements count; `at` and `depth` have
// three components together and so fit into one slot. A test appends code to this text, so it has
// to end with a line break.
const std::string kVertex = R"(vertex
    attribute float4 unread
    attribute matrix2x2 turn
    attribute float4 a
    uniform float gain
    uniform float4 unused
    uniform float4 kept flags(0x2000)
    uniform float3 table[8]
    uniform sampler2D heights[3]
    output float4 gl_Position = t1
    output float gl_PointSize = t2
    output float2 at = t3
    output float depth flat = t4
    TEXLD t5, heights[2], a.xy
    MAX t1, t5, table[2].xyzz
    MUL t2.x, gain.x, 3.0
    ADD t3.xy, turn[1].xy, a.zw
    MOV t4.x, a.w
)";
// It reads both varyings of kVertex by their names. Its colour goes to location 5 instead of 0,
// its depth is written, its kill needs a value below -100, and the w of the colour is written by
// an instruction of its own. SayWhereEverythingLies expects hints about these.
// RunOnChipsOfOtherKinds replaces the words "float2 at" in the text, so they have to stay as they
// are.
const std::string kFragment = R"(fragment
    attribute float2 at
    attribute float depth flat
    uniform sampler2D picture
    uniform float4 tint
    output float4 second location(5) = t1
    output float #Depth = t2
    KILL.L at.x, -100.0
    TEXLD t3, picture, at.xy
    MUL t1, t3, tint
    MOV t1.w, depth.x
    MOV t2.x, depth.x
)";

// A program that is parsed and linked at the legacy level as it is constructed, for tests that
// look at the outcome. Tests that change a shader before the link, choose another level or expect
// the link to fail use LegacyProgram itself.
struct Linked : LegacyProgram {
    explicit Linked(const std::vector<std::string>& texts = {kVertex, kFragment},
                    uint32_t more = 0) {
        const uint32_t flags = useLevel(ztNURCG_LEGACY) | more;
        for (const std::string& text : texts) add(parseLegacy(text));
        // An EXPECT, because an ASSERT returns from its function and cannot be used in a
        // constructor. After a failed link the test therefore still runs on.
        EXPECT_EQ(link(flags), ztSTATUS_OK);
    }
    // The stage is the index into `shaders`: 0 for the vertex shader and 4 for the fragment
    // shader. The tests dereference the result at once, so the name must be one that the shader
    // declares. A uniform that nobody reads is still found, with its flag for being inactive.
    const ztUNIFORM* uniform(uint32_t stage, std::string_view name) const {
        return tzc::uniformsOf(shaders[stage].get()).find([&](auto* each) {
            return each->name == name;
        });
    }
};

// The same states are written twice. The first pass has no buffers and only counts; the second
// fills buffers of exactly the counted size. A writer that counts otherwise than it writes is
// caught by this.
TEST(StateWriter, JoinsNeighboursUpToTheLongestCommand) {
    const auto write = [](ztCODEGEN& codegen) {
        // The states 0x5000 to 0x53fc are neighbours and get the values 0 to 1020. That is one
        // more than a command holds, so the last of them has to open a second command. 0x800 is no
        // neighbour and opens a third.
        for (uint32_t i = 0; i < 1021; ++i) ASSERT_EQ(_ztCG_AddState(&codegen, 0x5000 + i, i), 0);
        ASSERT_EQ(_ztCG_AddState(&codegen, 0x800, 7), ztSTATUS_OK);
    };
    ztCODEGEN sizing{}, filling{};
    // The capacity and stateOffset are in bytes, whereas deltaIndex counts words. With the largest
    // capacity the counting pass cannot run into the limit.
    sizing.states.stateCapacity = UINT32_MAX;
    write(sizing);
    std::vector<uint32_t> commands(sizing.states.stateOffset / 4), delta(sizing.states.deltaIndex);
    filling.states.stateBuffer = commands.data();
    filling.states.stateCapacity = 4 * commands.size();
    filling.states.deltaBuffer = delta.data();
    write(filling);
    // The upper half of a command's first word is 0x0800 plus the count, the lower half is the
    // first address. 0x0bfc is 0x0800 + 0x3fc, so this command carries 1020 values from 0x5000 on.
    EXPECT_EQ(commands[0], 0x0bfc5000u);
    // The first word and its 1020 values make 1021 words, so a 0 fills them up to an even number
    // before the next command. The two commands after it have one value each, which makes two
    // words, and need no filler.
    EXPECT_THAT(std::vector(&commands[1020], &*commands.end()),
                ElementsAre(1019, 0, 0x080153fc, 1020, 0x08010800, 7));
    // A record here is the address, the count, the values and then 0xfeeffeef as its end, without
    // a filler. The values of the first record start at index 2, so index 1021 holds the last of
    // them, 1019.
    EXPECT_THAT(
        std::vector(&delta[1021], &*delta.end()),
        ElementsAre(1019, 0xfeeffeef, 0x53fc, 1, 1020, 0xfeeffeef, 0x800, 1, 7, 0xfeeffeef));
    // The buffer is exactly full now. 0x801 would lengthen the last command and 0x900 would open a
    // new one, so both ways to grow have to be refused.
    EXPECT_EQ(_ztCG_AddState(&filling, 0x801, 0), ztSTATUS_BUFFER_TOO_SMALL);
    EXPECT_EQ(_ztCG_AddState(&filling, 0x900, 0), ztSTATUS_BUFFER_TOO_SMALL);
}

TEST(LegacyStates, SayWhereEverythingLies) {
    useChip("unified");
    const Linked program;
    const ztHINTS& hints = *program.state.hints;
    const auto attributes = tzc::attributesOf(program.shaders[0].get());
    // An attribute that is not read gets no register: `turn` has 0 and 1, and `a` follows at 2
    // although three rows are declared before it.
    EXPECT_FALSE(attributes.at(0)->flags & ztATTRIBUTE_FLAG_ENABLED);
    EXPECT_EQ(attributes.at(2)->inputIndex, 2);

    // The three elements that are read lie beside the scalar.
    EXPECT_TRUE(program.uniform(0, "unused")->flags & ztUNIFORM_FLAG_INACTIVE);
    // No code reads this one either. Its flag 0x2000 is what sets it apart from `unused` and keeps
    // it active.
    EXPECT_FALSE(program.uniform(0, "kept")->flags & ztUNIFORM_FLAG_INACTIVE);
    EXPECT_EQ(program.uniform(0, "table")->usedArraySize, 3u);
    // Addresses are in bytes, hence the factor 4 on 0xC000. `gain` has the x of the first
    // register, and `table` begins 4 bytes further on, at its y.
    EXPECT_EQ(program.uniform(0, "table")->address, 4 * 0xC000 + 4);
    // The constants of the fragment shader lie at the end of 512 registers of 16 bytes each. The
    // first of them is therefore as many registers before the end as the shader has constants.
    EXPECT_EQ(program.uniform(4, "tint")->address,
              4 * 0xC000 + 16 * (512 - hints.fragmentConstantCount));
    // The vertex shader's samplers end at 15, so the three of `heights` are 13, 14 and 15, and the
    // first is what `physical` tells. Together with `picture` at 0 they make the mask 0xe000 | 1.
    EXPECT_EQ(program.uniform(0, "heights")->physical, 13);
    EXPECT_EQ(hints.samplerMask, 0xe001u);

    // The two varyings share a slot.
    EXPECT_EQ(hints.vsOutputSlots, 3u);
    // The three outputs are the position, the point size and the slot that `at` and `depth` share.
    // The count of components is 4, although the two varyings have only three between them.
    EXPECT_EQ(hints.inputComponentCount, 4u);
    // The fragment code is placed so that it ends at instruction 1024, wherever its length makes
    // it start.
    EXPECT_EQ(hints.psInstStart + hints.psInstCount, 1024u);
    EXPECT_EQ(hints.psRtOutputs[0], 5u);
    // There is a bit for each stage, by its index in `shaders`: 1 << 0 for the vertex and 1 << 4
    // for the fragment shader.
    EXPECT_EQ(hints.programmedStages, 0x11u);
    EXPECT_EQ(hints.fragmentShaderId, program.shaders[4]->id);
    EXPECT_TRUE(hints.psizeOut && hints.psDepthOut && hints.psKill && hints.psKill2 &&
                hints.psAlphaAlone && hints.psFlatMode &&
                hints.middleTextureUse[ztHINTS_STAGE_VERTEX]);
}

// The counter gets no place of its own but the register and the component of the uniform that
// holds its buffer's address. Both orders of declaration are tried, because the linker may meet
// the counter before the buffer has its place.
TEST(LegacyStates, ACounterLiesWhereTheAddressOfItsBufferDoes) {
    useChip("full");
    const std::string buffer = "uniform uint buffer\n",
                      counter = "uniform atomic_uint hits offset(4)\n";
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR})
        for (const bool isFirst : {false, true}) {
            const uint32_t flags = useLevel(level);
            LegacyProgram program({"compute\n uniform float4 other\n" +
                                   (isFirst ? counter + buffer : buffer + counter) + R"(
                storageblock data size(16) { uint4 a offset(0) }
                ATOMADD u1.x, hits.x, 5u
                STORE u1.x, data.x, 0u)"});
            ztUNIFORM** uniforms = program.shaders[0]->uniforms;
            // `other` is uniform 0. If the counter is declared first, it is uniform 1 and the
            // buffer is 2, else it is the other way round. So 1 + isFirst is the buffer and 2 -
            // isFirst the counter.
            const ztUNIFORM* address = uniforms[1 + isFirst];
            ztUNIFORM* hits = uniforms[2 - isFirst];
            // The text does not tie the counter to its buffer, so the test does it by the buffer's
            // index. This has to happen before the link, which gives out the registers.
            hits->counterBuffer = 1 + isFirst;
            ASSERT_EQ(program.link(flags), ztSTATUS_OK) << level;
            EXPECT_GE(hits->physical, 0) << level;
            EXPECT_EQ(hits->physical, address->physical) << level;
            EXPECT_EQ(hits->swizzle, address->swizzle) << level;
        }
}

// Beside a scalar there would be room for it.
TEST(LegacyStates, TheChipFillsTheNumberOfGroupsFromXOn) {
    useChip("full");
    for (const uint32_t level : {ztNURCG_NUR, ztNURCG_FULL_LINKER}) {
        const uint32_t flags = useLevel(level);
        LegacyProgram program({R"(compute
            uniform uint k
            uniform uint3 "#num_groups"
            storageblock data size(32) { uint4 a offset(0) }
            ADD u1.xyz, "#num_groups", k.x
            STORE u1.xyz, data.x, 0u)"});
        ASSERT_EQ(program.link(flags), ztSTATUS_OK) << level;
        // The low two bits of the swizzle choose the component that is read as x. Packed behind
        // `k`, the three components would begin at y and leave 1 here.
        EXPECT_EQ(program.shaders[0]->uniforms[1]->swizzle & 3, 0) << level;
    }
}

// The derivatives have to set the hint just as gl_FrontFacing does, be it along x, along y or
// both. The plain MOV shows that it is not simply set for any fragment shader.
TEST(LegacyStates, SayWhatDependsOnWhichWayIsUp) {
    useChip("unified");
    for (const auto& [code, depends] :
         {std::pair{"MOV t1, tint", false},
          {"DSX t1, at.xyxy", true},
          {"DSY t1, at.xyxy", true},
          {"FWIDTH t1, at.xyxy", true},
          {"attribute bool gl_FrontFacing\nSET.Z t1.x, gl_FrontFacing.x, tint", true}}) {
        const Linked program({kVertex, std::string("fragment\nattribute float2 at\nuniform float4 "
                                                   "tint\noutput float4 color = t1\n") +
                                           code});
        EXPECT_EQ(program.state.hints->psFacingOrPos != 0, depends) << code;
    }
}

// A sprite's coordinates may lie in any half of a varying, and a fog's is never flat.
TEST(LegacyStates, SayHowEachVaryingIsInterpolated) {
    for (const char* chip : {"basic", "es3", "small", "unified"}) {
        useChip(chip);
        const std::string head = " client(3) version(1, 1)\n";
        const uint32_t flags = useLevel(ztNURCG_LEGACY);
        LegacyProgram program({"vertex" + head + R"(
            attribute float4 a
            output float4 gl_Position = t1
            output float4 plain = t2
            output float4 upper = t3
            output float4 both = t4
            output float gl_FogFragCoord flat = t5
            output float gl_PointSize = t6
            MOV t1, a
            MUL t2, a, 0.5
            MUL t3, a, 0.25
            MUL t4, a, 2.0
            MOV t5.x, a.z
            MOV t6.x, a.w)",
                               "fragment" + head + R"(
            attribute float4 plain flags(0x4000)
            attribute float4 upper flags(0x40)
            attribute float4 both flags(0x41)
            attribute float gl_FogFragCoord flat
            attribute float2 gl_PointCoord
            output float4 gl_Color = t1
            ADD t2, plain, upper
            MUL t3, t2, both
            ADD t4, t3, gl_FogFragCoord.x
            MUL t1, t4, gl_PointCoord.xyxy)"});
        // Nothing in the texts sets these fields. They are written by hand before the link, which
        // has to carry them over into the hints.
        program.shaders[0]->clipDistanceWord = 1;
        program.shaders[4]->earlyFragTest = program.shaders[4]->disableEZ = 1;
        ASSERT_EQ(program.link(flags), ztSTATUS_OK) << chip;
        const ztHINTS& hints = *program.state.hints;
        // Components are counted through the varyings in order. The three of four components take
        // 0 to 11, the fog takes 12, and so the coordinates of the point begin at 13.
        EXPECT_EQ(hints.psPointCoordComp, 13u) << chip;
        EXPECT_EQ(hints.vsClipDistances, 1u) << chip;
        EXPECT_TRUE(hints.psEarlyTest && hints.disableEZ && hints.psLastCentroid) << chip;
        // Two bits for each component: 2 and 3 are the coordinates.
        if (chip == std::string("unified")) continue;
        // The lowest pair belongs to component 0. `plain` has four pairs of 00; `upper` has 00 00
        // and then 2 and 3 in its zw; `both` has 2 and 3 in each half. The fog at 12 is 00 in
        // spite of its "flat", the point coordinates at 13 and 14 are 2 and 3, and component 15 is
        // not used.
        EXPECT_EQ(LegacyDriver(program, {}).hardware.field(0xE0A),
                  0b00'11'10'00'11'10'11'10'11'10'00'00'00'00'00'00u)
            << chip;
    }
}

// Only the vertex shader's output varies between the two modes, and the fragment shader never says
// "flat". The hint has to be the same in either case and at each of the three levels.
TEST(LegacyStates, AnIntegerIsFlatWhetherOrNotTheShadersSayIt) {
    useChip("full");
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER})
        for (const std::string mode : {"", " flat"}) {
            const uint32_t flags = useLevel(level);
            LegacyProgram program(
                {"vertex\n attribute float4 a\n output float4 gl_Position = t1\n"
                 "output int4 n" +
                     mode + " = i2\n MOV t1, a\n F2I i2, a",
                 "fragment\n attribute int4 n\n output float4 color = t1\n I2F t1, n"});
            ASSERT_EQ(program.link(flags), ztSTATUS_OK) << level;
            EXPECT_EQ(program.state.hints->psFlatMode, 2u) << level;
        }
}

// The compiler's own question does not count.
TEST(LegacyStates, AFragmentRunsForEachSampleWhenItAsksWhichOne) {
    useChip("full");
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_FULL_LINKER}) {
        // 0x20000 alone still makes the fragment run for each sample, and 0xa0000 is 0x20000 with
        // 0x80000 added. So it is 0x80000 that marks the question as the compiler's own. The empty
        // entry stands for a shader that does not ask at all.
        for (const auto& [marks, runsForEach] : {std::pair{"", false},
                                                 {"flags(0)", true},
                                                 {"flags(0x20000)", true},
                                                 {"flags(0xa0000)", false}}) {
            const uint32_t flags = useLevel(level);
            LegacyProgram program(
                {kVertex, std::string("fragment\n output float4 color = t1\n") +
                              (*marks ? std::string("attribute int gl_SampleID ") + marks +
                                            "\nI2F t1, gl_SampleID.x"
                                      : "MOV t1, 1.0")});
            ASSERT_EQ(program.link(flags), ztSTATUS_OK);
            EXPECT_EQ(program.state.hints->psSampleFreq, runsForEach) << level << marks;
        }
    }
}

// What a fragment reads of its sample lies behind the registers that its code names.
TEST(LegacyStates, TheValuesOfASampleTakeOneRegister) {
    for (const char* allocator : {"", "-RA:on"}) {
        setenv("TZC_OPTION", allocator, true);
        for (const char* chip : {"es3", "full"}) {
            useChip(chip);
            const uint32_t flags = useLevel(ztNURCG_NUR);
            LegacyProgram program({kVertex, R"(fragment
                attribute int gl_SampleID flags(0x20000)
                output float4 color = t1
                I2F t1, gl_SampleID.x)"});
            ASSERT_EQ(program.link(flags), ztSTATUS_OK) << chip << allocator;
            // This is a bound and no exact number, because the two allocators and the two chips
            // need not agree on how many registers they use.
            EXPECT_LE(program.state.hints->psTempCount, 5u) << chip << allocator;
            EXPECT_TRUE(program.state.hints->psSampleFreq) << chip << allocator;
        }
    }
    // The variable belongs to the whole process, so it is removed lest later tests link with this
    // option.
    unsetenv("TZC_OPTION");
}

TEST(LegacyStates, RunOnChipsOfOtherKinds) {
    const std::pair<const char*, std::vector<uint32_t>> chips[] = {
        {"unified", {TZC_HW_FIXED_CONST_ALLOC, TZC_HW_SAMPLERS_FROM_BOTTOM}},
        {"unified", {TZC_HW_LAST_INST_STATE, TZC_HW_VS_OUTPUT_BY_COMPONENTS}},
        {"es3", {TZC_HW_PS_INPUT_SLOT_STATES, TZC_HW_CTRL_FLAG_A}},
        {"full", {TZC_HW_END_OF_BLOCK_BIT}},
    };
    for (const auto& [name, features] : chips) {
        for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR}) {
            // The features are added to what useChip has just set up, so it is called anew for
            // each level.
            TZC_HW_CONFIG chip = useChip(name);
            for (const uint32_t feature : features) setChipFeature(chip, feature, true);
            // Some tell coordinates of textures from other varyings.
            const std::string fragment = replaced(kFragment, "float2 at", "float2 at flags(1)");
            // The name of the chip is left empty wherever a test has set up a chip and changed it.
            // The tests that do name a chip here have changed nothing about it.
            EXPECT_EQ(
                linksRight({kVertex, fragment}, {.chip = "", .level = level, .isReloaded = true}),
                "")
                << "case " << name << " with " << features[0] << " at level " << level;
        }
    }
}

// An index counts the rows of a structure that no code names, and what a sampler among them takes.
TEST(LegacyStates, AnIndexPassesWhatNobodyReads) {
    // A structure takes 1 + 3 + 1 + 1 = 6 rows, the sampler included, so i21 is 0 or 6 and reaches
    // the same member of s[0] or s[1]. Of `b` only the first element is read and `c` is not read
    // at all. Were their rows left out of the layout, an index of 6 would land on the wrong row.
    const std::string parts = R"(uniform struct s[2] { float4 a  float b[3]  sampler2D c  float4 d }
        uniform int4 n
        uniform float4 behind
        AND_BITWISE i20.x, n.x, 1
        MUL i21.x, i20.x, 6
        ADD t22, "s[0].a"[i21.x], "s[0].b"[0].x
        ADD t23, "s[0].d"[i21.x], behind
        MUL t24, t22, t23)";
    const std::string vertex =
        "vertex\n attribute float4 a\n output float4 gl_Position = t1\n"
        "output float4 rows[3] = t2\n" +
        parts + R"(
        ADD t1, t24, a
        MOV t2, a
        MOV t3, a.wzyx
        MOV t4, t24)";
    // i20 is 0 or 1, so the index is 1 or 2 and stays within the three rows. rows[0] is never
    // read, yet it has to keep its place, since the index counts from it.
    const std::string fragment =
        "fragment\n attribute float4 rows[3]\n"
        "output float4 color location(0) = t1\n" +
        parts + R"(
        ADD i25.x, i20.x, 1
        MUL t1, rows[i25.x], t24)";
    for (const char* allocator : {"", "-RA:on"}) {
        setenv("TZC_OPTION", allocator, true);
        for (const Road& road : kRoads) {
            // The texts need bitwise operations on integers, so chips without integers are passed
            // over. The second allocator is tried at level 1 alone.
            if (!road.has(TZC_HW_INTEGER) || (*allocator && road.level != 1)) continue;
            EXPECT_EQ(
                linksRight({vertex, fragment}, {.chip = road.chip, .level = road.level, .runs = 4}),
                "")
                << road.name() << allocator;
        }
    }
    unsetenv("TZC_OPTION");
}

TEST(LegacyStates, TheCodeOfAFragmentMayHaveAnAreaOfItsOwn) {
    for (const uint32_t base : {0x2000, 0x3000}) {
        useChip("es3");
        // The field is set after useChip, and the empty name below keeps the changed chip in use.
        ztGetHWCaps()->psInstStateBase = base;
        EXPECT_EQ(linksRight({kVertex, kFragment}, {.chip = "", .level = ztNURCG_LEGACY}), "")
            << base;
    }
}

// As many as the chip has, so that the ids have no register behind them.
TEST(LegacyStates, TheIdsComeBesideAllAttributes) {
    // The two ids are no attributes in the text but variables, which are read as i90 and i91. With
    // count 0 they are the sole input of the shader.
    for (const uint32_t count : {0, 1, 15, 16}) {
        std::string text = R"(vertex
            variable int gl_VertexID = t90
            variable int gl_InstanceID = t91
            output float4 gl_Position = t1
            I2F t2.x, i90.x
            I2F t2.y, i91.x
            ADD t1, t2.xyxy, 0.5
        )";
        // Each round mixes its attribute into the position, so none of them goes unread and loses
        // its register. The temporaries run up to t18 at most, well clear of the ids at t90 and
        // t91.
        for (uint32_t i = 0; i < count; ++i)
            text += "attribute float4 a" + std::to_string(i) + "\n MAX t" + std::to_string(3 + i) +
                    ", t1.yzwx, a" + std::to_string(i) + "\n MOV t1, t" + std::to_string(3 + i) +
                    "\n";
        for (const char* chip : {"es3", "unified", "full"})
            EXPECT_EQ(linksRight({text, "fragment"}, {.chip = chip, .level = ztNURCG_LEGACY}), "")
                << count << " on " << chip;
    }
}

// In the oldest language attributes may have one location, and then one register.
TEST(LegacyStates, OldAttributesMayShareTheirLocation) {
    // Sharing depends on size and order. `second` needs one register and finds location 0 already
    // held by the two of `wide`. `wider` needs two, but location 3 is held by the single one of
    // `other`.
    useChip("es3");
    const Linked program({R"(vertex client(3) version(1, 1)
        attribute matrix2x4 wide location(0)
        attribute float4 second location(0)
        attribute float4 other location(3)
        attribute matrix2x4 wider location(3)
        attribute float4 alone location(6)
        output float4 gl_Position = t1
        ADD t2, wide[0], wide[1]
        ADD t3, second, other
        ADD t4, wider[0], wider[1]
        ADD t5, t2, t3
        ADD t6, t4, t5
        ADD t1, t6, alone)"});
    std::vector<int32_t> registers;
    for (const ztATTRIBUTE* attribute : tzc::attributesOf(program.shaders[0].get()))
        registers.push_back(attribute->inputIndex);
    // `wide` has 0 and 1, and `second` shares 0. `other` has 2, which is too small for `wider`, so
    // that gets 3 and 4 for itself, and `alone` follows at 5. Registers are given out without
    // gaps, so they are not the locations.
    EXPECT_THAT(registers, ElementsAre(0, 0, 2, 3, 5));
}

// Of four components each, so that none share a slot; the point size comes behind them.
std::vector<std::string> withVaryings(uint32_t count) {
    std::string vertex =
        "vertex\n attribute float4 a\n output float4 gl_Position = t1\nMOV t1, a\n"
        "output float gl_PointSize = t90\nMUL t90.x, a.w, 3.0\n";
    std::string fragment = "fragment\n output float4 color location(0) = t1\nMOV t1, 1.0\n";
    // The fragment shader adds each varying to its colour, so none can be dropped as unread. The
    // highest count used here is 17, which ends at t18 and leaves t90 to the point size.
    for (uint32_t i = 0; i < count; ++i) {
        const std::string name = "v" + std::to_string(i), temp = "t" + std::to_string(2 + i);
        // name[1] is the first digit of the number: v3 is a times 0.3, and v12 is a times 0.1, as
        // v1 is.
        vertex +=
            "output float4 " + name + " = " + temp + "\nMUL " + temp + ", a, 0." + name[1] + "\n";
        fragment += "attribute float4 " + name + "\nADD " + temp + ", t1, " + name + "\nMOV t1, " +
                    temp + "\n";
    }
    return {vertex, fragment};
}

TEST(LegacyStates, AChipMayHaveFewVaryings) {
    for (const uint32_t most : {8, 12, 16}) {
        useChip("es3");
        ztGetHWCaps()->maxVaryingSlot = most;
        const auto verdictOn = [&](uint32_t count) {
            return linksRight(withVaryings(count), {.chip = "", .level = ztNURCG_LEGACY});
        };
        // The limit is for varyings alone. The position and the point size come on top of it and
        // still have to fit.
        EXPECT_EQ(verdictOn(most), "") << most;
        // The space behind the number keeps a longer status that begins alike from passing.
        EXPECT_TRUE(verdictOn(most + 1).starts_with("status -1019 "))
            << most << verdictOn(most + 1);
    }
}

TEST(LegacyStates, ConstantsThatFindNoRegisterAreLoaded) {
    std::string vertex =
        "vertex\n attribute float4 a\n uniform float4 u[2]\n uniform float4 k = (1, 2, 3, 4)\n"
        "output float4 gl_Position = t1\n ADD t2, a, u[1]\n ADD t1, t2, k\n";
    // These are thirty different numbers, from 0.01 to 2.91. Even with four of them in a register
    // they fill eight, which is more than the six that are allowed below. The MAX feeds each sum
    // into the next, so none of the numbers can be dropped.
    for (uint32_t i = 0; i < 30; ++i)
        vertex += "ADD t2, t1.yzwx, " + std::to_string(0.1 * i + 0.01) + "\n MAX t1, t2, a\n";
    for (const bool isPipeline : {false, true}) {
        TZC_HW_CONFIG chip = useChip("full");
        ztGetHWCaps()->stageConstRegCount[0] = chip.caps.stageConstRegCount[0] = 6;
        for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER}) {
            if (isPipeline && level == ztNURCG_FULL_LINKER) continue;
            EXPECT_EQ(linksRight({vertex, "fragment"},
                                 {.chip = "", .level = level, .isPipeline = isPipeline}),
                      "")
                << level;
        }
        // Passes have put constants into the block already.
        setenv("TZC_OPTION", "-DUBO:heuristics:0x11", true);
        EXPECT_EQ(linksRight({vertex, "fragment"},
                             {.chip = "", .level = ztNURCG_NUR, .isPipeline = isPipeline}),
                  "");
        unsetenv("TZC_OPTION");
        const Linked program({vertex});
        const ztSHADER* shader = program.shaders[0].get();
        // Eight registers for the thirty numbers, two for `u` and one for `k` make eleven.
        EXPECT_GT(shader->constantUboRegisters, 10u);
        const ztUNIFORM_BLOCK* block = shader->uniformBlocks[shader->constantUboIndex];
        // No line of the text names the uniform behind this block. It has to stay active all the
        // same, because the loads need what the driver puts there.
        EXPECT_FALSE(shader->uniforms[block->uniformIndex]->flags & ztUNIFORM_FLAG_INACTIVE);
    }
}

TEST(LegacyStates, AnOldColourIsTheTargetOfItsLocation) {
    useChip("es3");
    const Linked program({R"(vertex client(3) version(1, 1)
        attribute float4 a
        output float4 gl_Position = t1
        MOV t1, a)",
                          R"(fragment client(3) version(1, 1)
        output float4 gl_Color location(2) = t1
        MOV t1, 1.0)"});
    const ztHINTS& hints = *program.state.hints;
    // The shader of SayWhereEverythingLies has its first colour in entry 0, which tells the
    // location 5. An old colour stands in the entry of its location instead, so entry 0 stays
    // UINT32_MAX and entry 2 holds 2.
    EXPECT_EQ(hints.outputLocationMask, 1u << 2);
    EXPECT_EQ(hints.psRtOutputs[0], UINT32_MAX);
    EXPECT_EQ(hints.psRtOutputs[2], 2u);
}

// The driver's own targets lie behind those of the language.
TEST(LegacyStates, AnApplicationHasFewerTargetsThanTheChip) {
    useChip("unified");
    // This is a reference into the capabilities themselves, so the 4 holds for the links below
    // until the old value is put back at the end. Location 5 lies beyond it: `color` has to fail,
    // while the name with the # is the driver's own and may go there.
    uint32_t& most = ztGetGLSLCaps()->words[ztGLSL_DRAW_BUFFERS];
    const uint32_t before = std::exchange(most, 4);
    for (const auto& [name, fits] : {std::pair{"color", false}, {"\"#color\"", true}}) {
        const uint32_t flags = useLevel(ztNURCG_LEGACY);
        LegacyProgram program({kVertex, std::string("fragment\noutput float4 ") + name +
                                            " location(5) = t1\nMOV t1, 1.0"});
        EXPECT_EQ(program.link(flags) == ztSTATUS_OK, fits) << name;
    }
    most = before;
}

// It lies behind those of the position, the varying and the colour.
TEST(LegacyStates, TheDriverAddsTheRegisterForTheDepthsOfAllSamples) {
    for (const char* chip : {"es3", "small", "unified"}) {
        useChip(chip);
        const Linked program({kVertex, R"(fragment
            attribute float2 at
            output float4 color location(0) = t1
            output float4 "#Subsample_Depth" = t2
            MOV t1, at.xyxy
            MUL t2, t1, 0.5)"});
        EXPECT_EQ(program.state.hints->psTempCount, 3u) << chip;
    }
}

// One that has two opcodes counts alike.
TEST(LegacyStates, SayWhatKindsOfInstructionsThereAre) {
    useChip("unified");
    // The hints are read from the fragment stage, with the same text before the code each time.
    // Only the instruction that is passed in can make a difference.
    const auto kindsIn = [](const std::string& code) {
        const Linked program(
            {kVertex,
             "fragment\nattribute float2 at\nuniform int4 n\nuniform image2D flat\n"
             "uniform image3D deep\nstorageblock data size(64)\n"
             "output float4 color location(0) = t1\nMOV t1, at.xyxy\nMOV i5, n\n" +
                 code});
        const ztHINTS& hints = *program.state.hints;
        return std::array{hints.middleMemoryUse[ztHINTS_STAGE_FRAGMENT],
                          hints.middleControlUse[ztHINTS_STAGE_FRAGMENT],
                          hints.middleTextureUse[ztHINTS_STAGE_FRAGMENT]};
    };
    const std::pair<const char*, const char*> alike[] = {
        {"IMAGE_RD t1, flat, n", "IMAGE_RD_3D t1, deep, n"},
        {"IMAGE_WR t1, flat, n", "IMAGE_WR_3D t1, deep, n"},
        {"ATOMADD i6.x, data.x, n.x", "ATOMXOR i6.x, data.x, n.x"},
        {"ATOMADD i6.x, data.x, n.x", "ATOMCMPXCHG i6.x, data.x, n"},
        {"JMP.L end, at.x, 0.5\nSIN t1, at.yyyy\nend:",
         "JMP_ANY.L end, at.x, 0.5\nSIN t1, at.yyyy\nend:"},
    };
    for (const auto& [one, other] : alike) {
        EXPECT_EQ(kindsIn(one), kindsIn(other)) << one;
        // Without this, two opcodes that are both overlooked would count as alike.
        EXPECT_NE(kindsIn(one), kindsIn("")) << one;
    }
}

// Which a driver may then compute as one.
TEST(LegacyStates, TellOfAPositionThatIsAChainOfMatrices) {
    // t16 is `model` times `a`, and t50 is `view` times t16, which is the position. The same code
    // is linked with and without the list of products, and without it no chain is reported: the
    // generator goes by the list.
    useChip("unified");
    for (const bool hasHints : {true, false}) {
        const uint32_t flags = useLevel(ztNURCG_LEGACY);
        LegacyProgram program({R"(vertex
            attribute float4 a
            uniform matrix4x4 model
            uniform matrix4x4 view
            output float4 gl_Position = t50
            MUL t10, model[0], a.x
            MUL t11, model[1], a.y
            ADD t12, t10, t11
            MUL t13, model[2], a.z
            ADD t14, t12, t13
            MUL t15, model[3], a.w
            ADD t16, t14, t15
            MUL t20, view[0], t16.x
            MUL t21, view[1], t16.y
            ADD t22, t20, t21
            MUL t23, view[2], t16.z
            ADD t24, t22, t23
            MUL t25, view[3], t16.w
            ADD t50, t24, t25)",
                               "fragment"});
        ztSHADER* vertex = program.shaders[0].get();
        ztINDEX_LIST** list = &vertex->codeIndexLists[ztLIST_MATRIX_PRODUCTS];
        // An entry names the temporary with the product, the index of the matrix among the
        // uniforms and the vector. The second takes temporary 16, the result of the first, as its
        // vector, and this is what makes the two a chain.
        for (const auto& [temp, matrix, vector] :
             {std::array{16u, 0u, ztHINT_OPERAND(ztSL_KIND_ATTRIBUTE, 0)},
              {50u, 1u, ztHINT_OPERAND(ztSL_KIND_TEMP, 16)}})
            ASSERT_TRUE(!hasHints ||
                        !ztSHADER_InsertList(vertex, list, temp,
                                             ztHINT_OPERAND(ztSL_KIND_UNIFORM, matrix), vector));
        ASSERT_EQ(program.link(flags), ztSTATUS_OK);
        EXPECT_EQ(program.state.hints->positionMatrixChain, hasHints);
        EXPECT_EQ(program.state.hints->positionMatrixCount, hasHints ? 2u : 0u);
    }
}

// The threads of a group that meets have their registers at once.
TEST(LegacyStates, AGroupIsAsLargeAsItsRegistersAllow) {
    const auto groupSize = [](uint32_t temps, const std::string& meets,
                              const std::string& size = "") {
        useChip("full");
        std::string kernel = "kernels\nuniform image2D picture\nkernel k(global data = u8.x)" +
                             size + " {\nMOV t10, 1.0\n";
        // Each SIN reads the temporary before it, and all of them are stored only after the last
        // is computed. So `temps` registers are in use at once and none can be given to another
        // value.
        for (uint32_t i = 1; i < temps; ++i)
            kernel += "SIN t" + std::to_string(10 + i) + ", t" + std::to_string(9 + i) + "\n";
        for (uint32_t i = 0; i < temps; ++i)
            kernel +=
                "STORE t" + std::to_string(10 + i) + ", u8.x, " + std::to_string(16 * i) + "u\n";
        return Linked({kernel + meets + "RET\n}"}).shaders[0]->workGroupSize;
    };
    // 30 registers are two and a half times 12, but only twice the size is asked for. Without a
    // barrier the number of registers must make no difference, as the next check says.
    EXPECT_GE(groupSize(12, "BARRIER\n"), 2 * groupSize(30, "BARRIER\n"));
    EXPECT_EQ(groupSize(12, ""), groupSize(30, ""));
    // Whoever declares the size of a group keeps it.
    EXPECT_EQ(groupSize(12, "BARRIER\n", " size(8, 1, 1)"),
              groupSize(30, "BARRIER\n", " size(8, 1, 1)"));

    // The chip itself takes some to write an image.
    const std::string writes = "BARRIER\nMOV i9.xy, 0\nIMAGE_WR t10, picture, i9.xy\n";
    EXPECT_LT(groupSize(12, writes), groupSize(12, "BARRIER\n"));
}

TEST(LegacyStates, TheDriverMayLetTheColourEpilogueRun) {
    for (const char* chip : {"basic", "es3", "unified"}) {
        useChip(chip);
        const std::string head = " client(3) version(1, 1)\n attribute float4 a\n";
        const Linked program({"vertex" + head + "output float4 a = t1\n MOV t1, a",
                              "fragment" + head + "output float4 gl_Color = t1\n MOV t1, a"},
                             ztLINK_FRAGMENT_POST_PASS);
        const ztHINTS& hints = *program.state.hints;
        LegacyDriver driver(program, {});
        // An instruction is four words long, so the second one of the epilogue begins 4 states
        // behind the first. Both are in the chip's memory from the start, behind the end of the
        // program.
        EXPECT_EQ(driver.hardware.field(hints.psEndPatch[3]), hints.psExtraInst1[0]) << chip;
        EXPECT_EQ(driver.hardware.field(hints.psEndPatch[3] + 4), hints.psExtraInst2[0]) << chip;
        const uint32_t end = driver.hardware.codeOf(Hardware::kFragment).endPc;
        for (const uint32_t count : {1, 2}) {
            // psEndPatch[0] is the state that holds the end, and entries 1 and 2 are the values
            // that move it on by one or two instructions. A driver writes that one state to let
            // the epilogue run and need not load the code again.
            driver.hardware.states[hints.psEndPatch[0]] = hints.psEndPatch[count];
            EXPECT_EQ(driver.hardware.codeOf(Hardware::kFragment).endPc, end + count) << chip;
        }
    }
}

TEST(LegacyStates, AreDumpedOnceWhenAsked) {
    useChip("small");
    // The options have to stay set to the end of the test, since the links further down are
    // expected to print as well.
    const OptionWord code(ztOPTION_DUMP_CODEGEN, 1), verbose(ztOPTION_DUMP_CODEGEN_VERBOSE, 1),
        uniforms(ztOPTION_DUMP_UNIFORM, 1), final(ztOPTION_DUMP_FINAL_IR, 1);
    hepTestCaptureConsole();
    // The added line brings in the 0.1 that the list below looks for as 0x3DCCCCCD. It reads t5,
    // so the vertex shader's texture is used here too.
    const Linked program({kVertex + "ADD t1.x, t5.y, 0.1", kFragment});
    const std::string text = hepTestTakeConsole();
    for (const char* line :
         {"Linked vertex shader", "    Linked to fragment index 0 (attribute 0)",
          "Final vertex shader IR.",
          "VS: inputCount=", "FS: varying mapping:", "Attribute(1) assigned to register r0 - r1",
          "name heights physical 16", "VS: Attribute(2) a ==> r2", "VS: outputCount=3 (pointSize)",
          "(2_1_1), o2 <- r", "= 0.100000 (0x3DCCCCCD)", "FS: packing=3,0,0,",
          "FS: output second ==> r", "***** [ Generated Shader Code ] *****", "texkill"})
        EXPECT_THAT(text, HasSubstr(line));
    // The first and the last place are the same, so the line is not printed a second time.
    EXPECT_EQ(text.find("VS: EndPC"), text.rfind("VS: EndPC"));

    // The list has a number for each slot that the chip has, telling how many components are
    // taken. Two varyings of four fill the first two. The line break at the end makes the length
    // of the list count as well.
    for (const auto& [most, packing] : {std::pair{8, "packing=4,4,0,0,0,0,0,0\n"},
                                        {12, "packing=4,4,0,0,0,0,0,0,0,0,0,0\n"},
                                        {16, "packing=4,4,0,0,0,0,0,0,0,0,0,0,0,0,0,0\n"}}) {
        useChip("es3");
        ztGetHWCaps()->maxVaryingSlot = most;
        hepTestCaptureConsole();
        const Linked two(withVaryings(2));
        EXPECT_THAT(hepTestTakeConsole(), HasSubstr(packing));
    }
    hepTestCaptureConsole();
    // The output is declared but t1 is never written, so the generator has to choose a register
    // itself.
    const Linked idle({kVertex, "fragment\n output float4 o = t1\n KILL"});
    EXPECT_THAT(hepTestTakeConsole(), HasSubstr("Fragment Shader has no output, using r0."));
}

// Each of the two threads has its position in a register of its own.
TEST(LegacyStates, Dual16CodeTakesItsVaryingsBehindTwoPositions) {
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), always(ztOPTION_DUAL16_MODE, 3);
    TZC_HW_CONFIG chip = useChip("unified");
    setChipFeature(chip, TZC_HW_DUAL16, true);
    const std::string vertex =
        "vertex\n attribute float4 a\n output float4 v = t1\n"
        "output float4 #Position = t2\n MOV t1, a\n MOV t2, a";
    for (const bool readsPosition : {false, true}) {
        const Linked program({vertex, std::string(R"(fragment
            attribute mediump float4 v
            attribute float4 #Position
            output mediump float4 color location(0) = t1
            ADD t1.mp, v.mp, )") + (readsPosition ? "#Position.x" : "1.0")});
        // `v` is attribute 0. It lies in register 1 if the position is not read, and in register 2
        // if it is, because the positions of both threads then take 0 and 1.
        EXPECT_EQ(program.shaders[4]->attributes[0]->inputIndex, 1 + readsPosition);
        EXPECT_TRUE(program.state.hints->dual16Hint);
        EXPECT_EQ(program.state.hints->psDual16Fixup, readsPosition);
    }
}

}  // namespace
