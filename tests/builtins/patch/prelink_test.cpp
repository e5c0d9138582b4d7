// What is done to every stage before a link.
#include "builtins/link/prelink.h"

#include "bed/legacy/random.h"
#include "bed/listed_app.h"
#include "bed/seeds.h"
#include "legacy/shader/code/calls.h"
#include "patching.h"

using namespace patching;
using namespace tzc;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;
using testing::Not;

namespace {

// The shader goes into the second slot whatever its stage is, and the other slots stay null, so
// each test prelinks one stage alone.
ztSTATUS prelink(ztSHADER* shader, uint32_t flags = 0) {
    ztSHADER* slots[ztSTAGE_SLOT_COUNT] = {nullptr, shader};
    return ztPreLinkShaders(slots, flags);
}

// Main has to reach to the end of the code, close with RET and contain no NOP.
void expectRegularMain(const ztSHADER* shader) {
    int32_t start, end;
    ASSERT_EQ(ztSHADER_FindMainCodeRange(shader, &start, &end), ztSTATUS_OK);
    const std::span code = codeOf(shader);
    EXPECT_EQ(size_t(end), code.size());
    EXPECT_EQ(code.back().opcode, ztSL_RET);
    for (const ztSL_INSTRUCTION& inst : code.subspan(start)) {
        EXPECT_NE(inst.opcode, ztSL_NOP);
        // The subtraction is compared as unsigned, which checks both ends at once. With main from
        // 6 to 10, a target of 4 wraps to a huge number and a target of 10 gives 4, so both fail.
        EXPECT_TRUE(inst.opcode != ztSL_JMP || inst.target.index - start < uint32_t(end - start));
    }
}

// The shaders are those with a known shape of main, one with no code at all, and random ones, of
// which the even seeds are packed.
TEST(Prelink, MainComesLastInOnePieceAndDoesTheSame) {
    useLibraries();
    std::vector<LegacyShaderPtr> shaders;
    for (const std::string& text : shapesOfMain(kColorHead)) shaders.push_back(parseLegacy(text));
    shaders.push_back(parseLegacy("fragment"));
    for (const uint32_t seed : seeds(100))
        shaders.push_back(makeRandomLegacy(seed, {.isPacked = seed % 2 == 0}));
    for (const LegacyShaderPtr& shader : shaders) {
        // The evaluator compares the shader before and after the call, so moving code may not
        // change a result.
        EXPECT_EQ(
            keepsBehaviour(shader.get(), [&] { EXPECT_EQ(prelink(shader.get()), ztSTATUS_OK); }),
            "");
        expectRegularMain(shader.get());
        // A second prelink must find nothing left to do, since a shader can be linked more than
        // once.
        const std::string once = dumpCode(shader.get());
        EXPECT_EQ(prelink(shader.get()), ztSTATUS_OK);
        EXPECT_EQ(dumpCode(shader.get()), once);
    }
}

// Main of a kernel is not moved: the listing has to be the same to the letter.
TEST(Prelink, AKernelKeepsItsLayout) {
    useLibraries();
    const LegacyShaderPtr kernel = makeRandomLegacy(1, {.type = ztSHADER_TYPE_CL});
    const std::string before = dumpCode(kernel.get());
    EXPECT_EQ(prelink(kernel.get()), ztSTATUS_OK);
    EXPECT_EQ(dumpCode(kernel.get()), before);
}

// TEXLOD stands before an ADD that has nothing to do with the texture. It must end up directly
// before the TEXLD it modifies, and the colour must equal that of a shader written in that order.
TEST(Prelink, AModifierMovesToItsLoad) {
    useLibraries();
    const std::string head = kColorHead + "uniform sampler2D tex\n";
    const LegacyShaderPtr apart =
        parseLegacy(head + "TEXLOD tex, 2.0\nADD t2, v, v\nTEXLD t1, tex, t2.xy");
    ASSERT_EQ(prelink(apart.get()), ztSTATUS_OK);
    EXPECT_EQ(
        colorOf(apart.get()),
        colorOf(parseLegacy(head + "ADD t2, v, v\nTEXLOD tex, 2.0\nTEXLD t1, tex, t2.xy").get()));
    // The three instructions written above and the closing RET: the old place of the modifier
    // leaves no gap.
    EXPECT_EQ(codeOf(apart.get()).size(), 4u);
    EXPECT_EQ(apart->uniforms[0]->linkWord, 1u);
}

// An instruction may have written the zero, and a modifier goes with the load.
TEST(Prelink, AListedApplicationHasItsTexelAtTheOriginInTheCode) {
    useLibraries();
    const ListedApp app(kConstantTexldApps);
    const std::string head = kColorHead + "uniform sampler2D tex\n";
    // A load is known only when the last write to both coordinates is the constant zero. In the
    // last case x is overwritten by an ADD, so the zero in y does not help, whatever v holds when
    // the shader runs.
    for (const auto& [load, isKnown] : {
             std::pair{"TEXLD t1, tex, 0.0", true},
             {"MOV t2.xy, 0.0\nTEXLD t1, tex, t2.xy", true},
             {"MOV t2.xy, 0.0\nTEXLOD tex, 2.0\nTEXLD t1, tex, t2.xy", true},
             {"MOV t2.xy, 1.0\nTEXLD t1, tex, t2.xy", false},
             {"ADD t2.xy, v, 0.0\nTEXLD t1, tex, t2.xy", false},
             {"MOV t2.xy, 0.0\nADD t2.x, v, 0.0\nTEXLD t1, tex, t2.xy", false},
         }) {
        const LegacyShaderPtr shader = parseLegacy(head + load);
        ASSERT_EQ(prelink(shader.get()), ztSTATUS_OK);
        // No texture is given to the evaluator, so the known colour can only come from constants
        // in the code. In the other cases the load has to stay.
        if (isKnown)
            EXPECT_THAT(colorOf(shader.get()), ElementsAre(0.3125f, 0.546875f, 0.96875f, 0))
                << load;
        else
            EXPECT_THAT(dumpCode(shader.get()), HasSubstr("TEXLD")) << load;
    }
}

// For a sampler the instruction stays as it is. For the two kinds of buffer it has to turn into a
// plain MOV in the same place.
TEST(Prelink, BuffersOfTexelsHaveNoSamplersNumber) {
    useLibraries();
    for (const auto& [type, opcode] : {std::pair("sampler2D", ztSL_GET_SAMPLER_IDX),
                                       {"samplerBuffer", ztSL_MOV},
                                       {"uimageBuffer", ztSL_MOV}}) {
        const LegacyShaderPtr shader =
            parseLegacy(std::string("fragment\noutput uint4 o = t1\nuniform ") + type +
                        " source\nGET_SAMPLER_IDX u1, source");
        ASSERT_EQ(prelink(shader.get()), ztSTATUS_OK);
        EXPECT_EQ(codeOf(shader.get())[0].opcode, opcode) << type;
    }
}

// The shader answers 1 in a helper invocation and 0 elsewhere. Without the feature the answer must
// be 0 even when the input says 1, so the code may no longer depend on the attribute.
TEST(Prelink, TheHelperInvocationIsReadOnlyWhereTheChipHasIt) {
    for (const bool hasIt : {false, true}) {
        useLibraries("full", {{TZC_HW_HELPER_INVOCATION, hasIt}});
        const LegacyShaderPtr shader = parseLegacy(kColorHead + R"(
            attribute bool gl_HelperInvocation
            MOV t1, 0.0
            JMP.Z done, gl_HelperInvocation.x
            MOV t1, 1.0
          done:)");
        ASSERT_EQ(prelink(shader.get()), ztSTATUS_OK);
        for (const uint32_t helps : {0, 1})
            EXPECT_EQ(colorOf(shader.get(), {.values = {{"gl_HelperInvocation", {helps}}}})[0],
                      hasIt && helps);
    }
}

// Offsets count bytes: `one` at 4 is word 1, and `many` at 8 covers words 2 to 4. The index is
// tried both as a constant and from a register.
TEST(Prelink, CountersAreWordsOfTheirBuffer) {
    useLibraries();
    const LegacyShaderPtr shader = parseLegacy(R"(fragment
        uniform uint buffer
        uniform atomic_uint one offset(4)
        uniform atomic_uint many[3] offset(8)
        uniform int which
        output uint4 o = t1
        ATOMADD u1.x, one.x, 5u
        MOV u1.y, many[2].x
        MOV i2.y, which.x
        ATOMADD u1.z, many[i2.y].x, 7u
        MOV u1.w, one.x)");
    // The counters are tied by hand to uniform 0, the buffer, after the text has been parsed.
    shader->uniforms[1]->counterBuffer = shader->uniforms[2]->counterBuffer = 0;
    ASSERT_EQ(prelink(shader.get()), ztSTATUS_OK);
    const EvalResult result = run(
        shader.get(), {.values = {{"which", {1}}}, .memory = {{"buffer", {10, 11, 12, 13, 14}}}});
    // ATOMADD gives the value from before: 11 for `one`, then 14 from many[2], 13 from many[1],
    // and at last 16, because the final read comes after the first addition.
    for (uint32_t i = 0; const uint32_t word : {11, 14, 13, 16})
        EXPECT_EQ(result.outputs.at("o")[i++].bits, word);
    // Only the words of the two additions change: 11 + 5 is 16 and 13 + 7 is 20.
    for (uint32_t i = 0; const uint32_t word : {10, 16, 12, 20, 14})
        EXPECT_EQ(result.memory.at("buffer")[i++].bits, word);
}

// ---------------------------------------------------------------- vertex shaders

const std::string kPlainFragments = "fragment\noutput float4 color = t1 location(0)\nMOV t1, 1.0";
// The ids are declared in t5 and t6 but read as i5 and i6, so the code expects integers there
// whatever the chip delivers.
const std::string kIds = R"(vertex
    variable int gl_VertexID = t5
    variable int gl_InstanceID = t6
    output int2 ids = t1
    MOV i1.x, i5.x
    MOV i1.y, i6.x)";

// All four kinds of chip are tried: ids as integers or floats, with the start of the array
// included or not. The shader has to see the same integers on each.
TEST(Prelink, IdsBecomeIntegersThatCountFromTheStartOfTheArray) {
    for (const bool areIntegers : {false, true})
        for (const bool includesStart : {false, true}) {
            useLibraries("full", {{TZC_HW_VERTEX_ID_INPUTS, areIntegers},
                                  {TZC_HW_VERTEX_ID_FROM_START, includesStart}});
            const LegacyShaderPtr shader = parseLegacy(kIds);
            ASSERT_EQ(prelink(shader.get()), ztSTATUS_OK);
            // Gives an id in the form in which this chip would hand it over, as an integer or as
            // the bits of a float.
            const auto delivered = [&](uint32_t id) {
                return areIntegers ? std::vector{id} : evalFloats({float(id)});
            };
            // The start of 40 is given in every case. A chip that counts from zero delivers 2 and
            // needs it added to reach 42. One that delivers 42 would show 82 if it were added
            // again. The instance id stays 3 throughout.
            const EvalResult result =
                run(shader.get(), {.values = {{"gl_VertexID", delivered(includesStart ? 42 : 2)},
                                              {"gl_InstanceID", delivered(3)},
                                              {"#sh_startVertex", {40}}}});
            EXPECT_EQ(result.outputs.at("ids")[0].bits, 42u);
            EXPECT_EQ(result.outputs.at("ids")[1].bits, 3u);
        }
}

// Here the start of the array is a float too, and the sum 2.0 + 40.0 is made in floats. The
// comparison is by bits, so an integer 42 would fail.
TEST(Prelink, IdsAreCountedInFloatsWithoutIntegers) {
    useLibraries("full", {{TZC_HW_VERTEX_ID_INPUTS, false},
                          {TZC_HW_VERTEX_ID_FROM_START, false},
                          {TZC_HW_INTEGER, false}});
    const LegacyShaderPtr shader = parseLegacy(R"(vertex
        variable int gl_VertexID = t5
        output float id = t1
        MOV t1.x, t5.x)");
    ASSERT_EQ(prelink(shader.get()), ztSTATUS_OK);
    const EvalInput input = {
        .values = {{"gl_VertexID", evalFloats({2})}, {"#sh_startVertex", evalFloats({40})}}};
    EXPECT_EQ(run(shader.get(), input).outputs.at("id")[0].bits, std::bit_cast<uint32_t>(42.0f));
}

// A front end may declare them as variables or as inputs.
TEST(Prelink, IdsReachTheMachineCode) {
    const std::string variables = R"(vertex
        variable int gl_VertexID = t5
        variable int gl_InstanceID = t6
        output float4 gl_Position = t1
        I2F t1.xz, i5.x
        I2F t1.yw, i6.x)";
    // An ordinary attribute stands between the two ids, so taking them out of the inputs must not
    // disturb the place of `a`.
    const std::string inputs = R"(vertex
        attribute int gl_VertexID
        attribute float4 a
        attribute int gl_InstanceID
        output float4 gl_Position = t1
        I2F t1.xz, gl_VertexID.x
        I2F t1.yw, gl_InstanceID.x
        ADD t1, t1, a)";
    // Each source runs on each chip and level, as a program, as a pipeline, and as a program that
    // is linked twice and reloaded. The remaining combinations of the three flags are left out.
    for (const std::string& vertex : {variables, inputs})
        for (const char* chip : {"small", "unified", "full"})
            for (const uint32_t level : kLevels)
                for (const auto& [isPipeline, isLinkedTwice, isReloaded] :
                     {std::tuple(false, false, false), {true, false, false}, {false, true, true}})
                    EXPECT_EQ(
                        legacyLinksRight({vertex, kPlainFragments}, {.chip = chip,
                                                                     .level = level,
                                                                     .isPipeline = isPipeline,
                                                                     .isLinkedTwice = isLinkedTwice,
                                                                     .isReloaded = isReloaded}),
                        "")
                        << chip << level << isPipeline << isLinkedTwice << isReloaded;
}

// The captured values live in t10 to t15 and the id in t9, clear of the registers that
// shapesOfMain uses. They cover an array, a matrix and an integer beside a plain vector.
const std::string kCaptured = R"(vertex
    attribute float4 v
    output float4 gl_Position = t1
    output float2 pair[2] = t10
    output matrix3x3 matrix = t12
    output int number = t15 location(8)
    variable int gl_VertexID = t9
    )";
// The last instruction is left open: `capturing` adds its operand, which is a constant or the
// vertex id.
const std::string kValues = R"(
    MOV t10.xy, v.xy
    MOV t11.xy, v.zw
    MOV t12.xyz, 1.0
    MOV t13.xyz, 2.0
    MOV t14.xyz, v
    MOV i15.x, )";
// Fills the buffers beforehand, so that a store outside the place of the vertex shows.
constexpr uint32_t kUntouched = 0xdddddddd;

// How many varyings go to each buffer.
struct Buffers {
    uint32_t mode, size;
};
// With four varyings these give one buffer for all, two buffers of two, and a buffer for each.
constexpr Buffers kBuffers[] = {
    {ztFEEDBACK_INTERLEAVED, 4}, {ztFEEDBACK_INTERLEAVED, 2}, {ztFEEDBACK_SEPARATE, 1}};

// `number` is the text of an operand and not a value, so a test can have the code read the vertex
// id by passing its register or its name.
LegacyShaderPtr capturing(std::string text, const Buffers& buffers,
                          const std::string& number = "77") {
    // The text searched for is 18 characters long, so the values go right behind the last
    // declaration and before the first code of each shape. Main therefore sets them on both of its
    // ways.
    text.insert(text.find("uniform float4 way") + 18, kValues + number + "\n");
    LegacyShaderPtr shader = parseLegacy(text);
    // The order differs from that of the declarations, so capturing has to follow this list. The
    // marker for the next buffer goes in after two names and leaves number and gl_Position in the
    // first.
    std::vector<const char*> names = {"number", "gl_Position", "pair", "matrix"};
    if (buffers.size == 2) names.insert(names.begin() + 2, "gl_NextBuffer");
    EXPECT_EQ(ztSHADER_SetTransformFeedbackVarying(shader.get(), names.size(), names.data(),
                                                   buffers.mode),
              ztSTATUS_OK);
    return shader;
}

// The words of each varying, as the shader that does not capture leaves them.
std::vector<std::vector<uint32_t>> varyingsOf(const EvalResult& result) {
    // The names have to stay in the order of the list in `capturing`, since the callers share the
    // varyings out to buffers by position.
    std::vector<std::vector<uint32_t>> varyings;
    for (const char* name : {"number", "gl_Position", "pair", "matrix"}) {
        varyings.emplace_back();
        // Words that were never written are padding and are not captured. What is left is 1 word
        // for number, 4 for gl_Position, 4 for pair and 9 for matrix.
        for (const EvalWord& word : result.outputs.at(name))
            if (word.isDefined) varyings.back().push_back(word.bits);
    }
    return varyings;
}

// Room for eight vertices, of which one is there.
EvalInput withBuffers(const ztSHADER* shader, EvalInput input, uint32_t place,
                      const std::vector<std::vector<uint32_t>>& varyings,
                      std::map<std::string, std::vector<uint32_t>>& expected) {
    std::map<std::string, std::vector<uint32_t>> vertex;
    for (size_t i = 0; i < varyings.size(); ++i) {
        // The array is indexed by varying and not by buffer, so several entries may name one
        // buffer. Their words are then joined in the order of the varyings. Without the array, all
        // of them go to the single buffer.
        const ztUNIFORM* buffer = shader->feedbackBufferUniforms ? shader->feedbackBufferUniforms[i]
                                                                 : shader->feedbackBufferUniform;
        std::ranges::copy(varyings[i], std::back_inserter(vertex[buffer->name]));
    }
    for (const auto& [name, words] : vertex) {
        // Input and expectation start out alike, and only the words at `place` differ. With all 18
        // words in one buffer, vertex 7 begins at word 126 of 144.
        expected[name] = input.memory[name] = std::vector(8 * words.size(), kUntouched);
        std::ranges::copy(words, expected[name].begin() + place * words.size());
    }
    return input;
}

// Whole buffers are compared, so the untouched words around the vertex count as well. Buffers that
// are not in `expected` are ignored.
void expectMemory(const EvalValues& memory,
                  const std::map<std::string, std::vector<uint32_t>>& expected) {
    for (const auto& [name, words] : expected) {
        std::vector<uint32_t> found;
        for (const EvalWord& word : memory.at(name)) found.push_back(word.bits);
        EXPECT_THAT(found, ElementsAreArray(words)) << name;
    }
}

// Here the simulated hardware captures, and what it streams out is compared with the outputs of
// the same shader in the evaluator, before any link.
TEST(Prelink, AChipThatStreamsOutCapturesInProgramsAndPipelines) {
    const std::string text = shapesOfMain(kCaptured)[0];
    const EvalInput input = {.values = {{"way", wordsOf({1})}, {"v", wordsOf({0.5f, 2, 3, 4})}}};
    for (const bool isPipeline : {false, true})
        for (const Buffers& buffers : kBuffers) {
            useChip("full");
            const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
            std::array<std::vector<uint32_t>, 4> expected;
            uint32_t varying = 0;
            // Dividing by the size gives the buffer: with two to a buffer, varyings 0 and 1 go to
            // the first, 2 and 3 to the second. Buffers that get nothing must stay empty.
            for (const auto& words : varyingsOf(run(capturing(text, buffers).get(), input)))
                std::ranges::copy(words, std::back_inserter(expected[varying++ / buffers.size]));
            LegacyProgram program;
            program.add(capturing(text, buffers));
            program.add(parseLegacy(kPlainFragments));
            ASSERT_EQ(isPipeline ? program.linkAsPipeline(flags) : program.link(flags),
                      ztSTATUS_OK);
            LegacyDriver driver(program, input);
            Draw draw = {.vertices = {{}}};
            driver.placeAttributes(draw.vertices[0], input);
            EXPECT_EQ(driver.hardware.draw(draw).feedback, expected)
                << buffers.size << " to a buffer" << (isPipeline ? ", pipeline" : "");
        }
}

// Whether the code reads the vertex id or not, and however that is declared.
TEST(Prelink, FeedbackIsStoredAtThePlaceOfTheVertex) {
    const std::string variable = "variable int gl_VertexID = t9",
                      input = "attribute int gl_VertexID";
    // The id is declared but unread, read as a variable, or read as an input.
    const std::pair<std::string, std::string> ids[] = {
        {variable, "77"}, {variable, "i9.x"}, {input, "gl_VertexID.x"}};
    uint32_t turn = 0;
    for (const bool includesStart : {false, true})
        for (const Buffers& buffers : kBuffers)
            for (const std::string& shape : shapesOfMain(kCaptured))
                for (const float way : {-1, 1}) {
                    // The way of declaring the id changes after every three turns while the level
                    // changes with each, so nine turns meet every pair of them.
                    const auto& [id, number] = ids[turn / std::size(kLevels) % std::size(ids)];
                    std::string text = shape;
                    text.replace(text.find(variable), variable.size(), id);
                    useLibraries("unified", {{TZC_HW_VERTEX_ID_FROM_START, includesStart}});
                    // The place follows from these numbers: instance 2 with 3 vertices each comes
                    // after 6 others, and vertex 41 is 1 past the start of 40, which makes 7. A
                    // chip that leaves out the start delivers 1 for the same vertex.
                    EvalInput input = {.values = {{"way", wordsOf({way})},
                                                  {"v", wordsOf({0.5f, 2, 3, 4})},
                                                  {"gl_VertexID", {includesStart ? 41u : 1u}},
                                                  {"gl_InstanceID", {2}},
                                                  {"#sh_startVertex", {40}},
                                                  {"#sh_totalVtxCountPerInstance", {3}}}};
                    // This shader is evaluated without prelink, so nothing adds the start for it,
                    // and it has to be given the final id of 41.
                    EvalInput seen = input;
                    seen.values["gl_VertexID"] = {41};
                    const auto varyings =
                        varyingsOf(run(capturing(text, buffers, number).get(), seen));
                    // Buffers and state are looked up by the names in the shader at hand, so it
                    // must already be prelinked or linked. A state of 1 switches capturing on.
                    const auto prepare = [&](const ztSHADER* shader, auto& expected) {
                        EvalInput all = withBuffers(shader, input, 7, varyings, expected);
                        all.values[shader->feedbackStateUniform->name] = {1};
                        return all;
                    };

                    const LegacyShaderPtr shader = capturing(text, buffers, number);
                    ASSERT_EQ(prelink(shader.get()), ztSTATUS_OK);
                    std::map<std::string, std::vector<uint32_t>> expected;
                    EvalInput all = prepare(shader.get(), expected);
                    expectMemory(run(shader.get(), all).memory, expected);
                    // With the state at 0 the same code may not store at all. The flag of each
                    // word is checked, because a store of an equal value would not show in the
                    // contents.
                    all.values[shader->feedbackStateUniform->name] = {0};
                    for (const auto& [name, words] : run(shader.get(), all).memory)
                        EXPECT_TRUE(std::ranges::none_of(words, &EvalWord::isStored));

                    LegacyProgram program;
                    // The counter moves on here, after the choice of the id above and before the
                    // test for a second link below.
                    const uint32_t flags = useLevel(kLevels[turn++ % std::size(kLevels)]);
                    program.add(capturing(text, buffers, number));
                    program.add(parseLegacy(kPlainFragments));
                    ASSERT_EQ(way < 0 ? program.link(flags) : program.linkAsPipeline(flags),
                              ztSTATUS_OK);
                    // A negative way falls on the even turns, so the counter is odd by now and its
                    // remainder by 4 is 1 or 3. Every second program is therefore linked again,
                    // which must not add the stores twice.
                    if (way < 0 && turn % 4 < 2) {
                        ASSERT_EQ(program.linkAgain(flags), ztSTATUS_OK);
                    }
                    // The linked program has a shader of its own, so the expectation is built anew
                    // from the names of its buffers.
                    expected.clear();
                    all = prepare(program.shaders[0].get(), expected);
                    LegacyDriver driver(program, all);
                    // The driver gets the start and the instance as a draw would give them, and
                    // the id in the form this chip delivers.
                    Draw draw = {.vertices = {{}},
                                 .firstVertex = 40,
                                 .instance = 2,
                                 .vertexIds = input.values["gl_VertexID"]};
                    driver.placeAttributes(draw.vertices[0], all);
                    driver.hardware.runVertices(draw);
                    SCOPED_TRACE(program.listing());
                    expectMemory(driver.memory(), expected);
                }
}

TEST(Prelink, NothingIsCapturedByCodeWhereTheChipOrAnEarlierLinkDoesIt) {
    // The full chip captures by itself. The unified one would get stores, as the test before
    // shows, but the flag says that an earlier link has been through the shader.
    for (const auto& [chip, flags] : {std::pair("full", 0u), {"unified", ztLINK_VALIDATED}}) {
        useLibraries(chip);
        const LegacyShaderPtr shader = capturing(shapesOfMain(kCaptured)[0], kBuffers[0]);
        ASSERT_EQ(prelink(shader.get(), flags), ztSTATUS_OK);
        EXPECT_THAT(dumpCode(shader.get()), Not(HasSubstr("STORE")));
        EXPECT_THAT(dumpCode(shader.get()), Not(HasSubstr("F2I")));  // of an id that nobody reads
    }
}

// The last shape has main in pieces between functions, so putting it together is part of what runs
// while allocations fail. Each kind of buffer gets its own round.
TEST(Prelink, EveryFailedAllocationIsAStatus) {
    useLibraries("small");
    for (const Buffers& buffers : kBuffers)
        failsCleanly([&] { return capturing(shapesOfMain(kCaptured)[3], buffers); },
                     [](ztSHADER* shader) { return prelink(shader); });
}

// By the chip, and by code for one that cannot.
TEST(Prelink, AnArrayIsCapturedAsAWholeAndByElements) {
    // The second element holds v backwards. A bare name must therefore give eight words, both
    // elements in order, and a name with [1] only the last four.
    const std::pair<const char*, std::vector<uint32_t>> cases[] = {
        {"gl_TexCoord", evalFloats({1, 2, 3, 4, 4, 3, 2, 1})},
        {"gl_TexCoord[1]", evalFloats({4, 3, 2, 1})},
        {"corners", evalFloats({1, 2, 3, 4, 4, 3, 2, 1})},
        {"corners[1]", evalFloats({4, 3, 2, 1})}};
    // Vertex 1 of instance 0, counted from 0, has place 1, so the number of vertices in an
    // instance does not matter here.
    const EvalInput input = {.values = {{"v", wordsOf({1, 2, 3, 4})},
                                        {"gl_VertexID", {1}},
                                        {"gl_InstanceID", {0}},
                                        {"#sh_startVertex", {0}}}};
    for (const auto& [name, words] : cases) {
        // Hides the function of the same name above. It makes a new shader for each half of the
        // test, because the first is handed to a program and linked.
        const auto capturing = [&] {
            LegacyShaderPtr shader = parseLegacy(R"(vertex
                attribute float4 v
                output float4 gl_Position = t1
                output float4 gl_TexCoord[2] = t2
                MOV t1, v
                MOV t2, v
                MOV t3, v.wzyx
                MOV t4, v
                MOV t5, v.wzyx)");
            // The front end names the temp of the first element alone.
            EXPECT_EQ(ztSHADER_AddOutput(shader.get(), "corners", ztTYPE_FLOAT_X4,
                                         /*arrayLength=*/2, /*temp=*/4, ztPRECISION_HIGH),
                      ztSTATUS_OK);
            EXPECT_EQ(ztSHADER_SetTransformFeedbackVarying(shader.get(), 1, &name, 0), ztSTATUS_OK);
            return shader;
        };
        useChip("full");
        const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
        LegacyProgram program;
        program.add(capturing());
        program.add(parseLegacy(kPlainFragments));
        ASSERT_EQ(program.link(flags), ztSTATUS_OK);
        LegacyDriver driver(program, input);
        Draw draw = {.vertices = {{}}};
        driver.placeAttributes(draw.vertices[0], input);
        // There is one varying, so all its words are in the first buffer.
        EXPECT_EQ(driver.hardware.draw(draw).feedback[0], words) << name;

        useLibraries("unified", {{TZC_HW_VERTEX_ID_FROM_START, false}});
        const LegacyShaderPtr shader = capturing();
        ASSERT_EQ(prelink(shader.get()), ztSTATUS_OK);
        // Stops the test if no code for capturing was made, since the name of this uniform is read
        // below.
        ASSERT_TRUE(shader->feedbackStateUniform);
        std::map<std::string, std::vector<uint32_t>> expected;
        EvalInput all = withBuffers(shader.get(), input, 1, {words}, expected);
        all.values[shader->feedbackStateUniform->name] = {1};
        expectMemory(run(shader.get(), all).memory, expected);
    }
}

// The counter at byte 4 is word 1 and holds 8. As an offset in bytes that leads to word 2, which
// is 12, so the counter has to be fetched before the load that uses it.
TEST(Prelink, ALoadMayHaveACounterForItsOffset) {
    useLibraries();
    const LegacyShaderPtr shader = parseLegacy(R"(fragment
        uniform uint buffer
        uniform atomic_uint count offset(4)
        output uint o = t1
        LOAD u1.x, buffer.x, count.x)");
    shader->uniforms[1]->counterBuffer = 0;
    ASSERT_EQ(prelink(shader.get()), ztSTATUS_OK);
    const EvalResult result = run(shader.get(), {.memory = {{"buffer", {10, 8, 12}}}});
    EXPECT_EQ(result.outputs.at("o")[0].bits, 12u);
}

}  // namespace
