// Linked programs as bytes and back.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <functional>

#include "bed/chip.h"
#include "bed/option_word.h"
#include "bed/refusal.h"
#include "hep_test.h"
#include "legacy/link/programs.h"
#include "legacy/shader/views.h"

namespace {

// Both programs are alive at once, so their video memory cannot have the same addresses. The test
// checks each place that holds an address, puts the saved value back, and then expects equal
// bytes.
TEST(ProgramBinary, LoadingMovesTheVideoMemoryAndKeepsAllElse) {
    useChip();
    for (const uint32_t type : kProgramTypes) {
        LegacyProgram saved, loaded;
        fillSampleProgram(saved, type);
        // A value set by hand after the sample is filled, to see that the hints come from the
        // bytes.
        saved.state.hints->vsTempCount = 7;
        const bool isCompute = type == ztSHADER_TYPE_COMPUTE;
        // The loader of a compute program takes the places of the addresses from the state it is
        // given, so they must be set before the load. Without them it refuses, as
        // WhatCouldNotRunAgainIsRefused shows.
        if (isCompute) loaded.state.patchOffsets = saved.state.patchOffsets;
        ASSERT_EQ(loaded.load(type, saved.binary()), ztSTATUS_OK) << type;

        EXPECT_EQ(loaded.state.hints->vsTempCount, 7u);
        // Only the two kinds other than compute get a state delta, so the code below must not
        // touch it for compute.
        ASSERT_EQ(!loaded.state.stateDelta, isCompute);
        for (uint32_t patch = 0; patch < TZC_HW_PATCH_COUNT; ++patch) {
            const uint32_t address = memoryOf(loaded.state, patch)->gpuAddress;
            EXPECT_NE(address, memoryOf(saved.state, patch)->gpuAddress);
            // In the sample, the address of a patch stands in word patch + 1 of the state buffer.
            // The exchange checks the new address and restores the old one in one step.
            EXPECT_EQ(std::exchange(loaded.state.stateBuffer[patch + 1],
                                    saved.state.stateBuffer[patch + 1]),
                      address)
                << patch;
            if (!isCompute) {
                // In the delta the same address stands one word further on. It is set to 0 before
                // the bytes are compared.
                EXPECT_EQ(std::exchange(loaded.state.stateDelta[patch + 2], 0), address) << patch;
            }
        }
        // The addresses were the only expected difference, so once they are undone, any other one
        // is a loss in saving or loading.
        EXPECT_EQ(loaded.binary(), saved.binary());
        // Two programs that both lack something would also compare equal, so a piece of the
        // content is looked for by itself.
        EXPECT_NE(loaded.binary().find("memory 18"), std::string::npos);
    }
    // Both programs of each round are gone by now, and must have given back all their nodes.
    EXPECT_EQ(hepTestVideoMemoryNodeCount(), 0);
}

TEST(ProgramBinary, TheSaverSaysHowMuchRoomItNeeds) {
    useChip();
    LegacyProgram program;
    fillSampleProgram(program, ztSHADER_TYPE_VERTEX);
    std::string bytes = program.binary();
    void* buffer = bytes.data();
    // One byte too few is the closest case that must fail. The saver then writes the needed size
    // here, which the next check reads.
    uint32_t size = bytes.size() - 1;
    hepTestCaptureConsole();
    EXPECT_EQ(program.save(&buffer, &size), ztSTATUS_BUFFER_TOO_SMALL);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_BUFFER_TOO_SMALL, "has .* bytes, and"),
              "");
    EXPECT_EQ(size, bytes.size());
    // With a null buffer the saver allocates one itself, and the caller has to release it, as the
    // last line does.
    buffer = nullptr;
    ASSERT_EQ(program.save(&buffer, &size), ztSTATUS_OK);
    EXPECT_EQ(std::string(static_cast<char*>(buffer), size), bytes);
    tzc::sl::release(buffer);
}

// What is loaded belongs to the new shaders, and can be saved again.
TEST(ProgramBinary, AStateIsSavedWithItsOwnShaders) {
    const std::string vertex =
        "vertex\n attribute float4 a\n output float4 gl_Position = t1\n MOV t1, a";
    const std::string fragment = "fragment\n output float4 color = t1\n MOV t1, 0.5";
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER}) {
        useChip("full");
        const uint32_t flags = useLevel(level);
        // The two programs come from the same texts, so their content cannot tell them apart. The
        // refusal has to rest on which shaders the state was linked with.
        LegacyProgram one({vertex, fragment}), other({vertex, fragment});
        ASSERT_EQ(one.link(flags), ztSTATUS_OK);
        ASSERT_EQ(other.link(flags), ztSTATUS_OK);
        auto shaders = one.pointers();
        uint32_t size = 0;
        hepTestCaptureConsole();
        EXPECT_EQ(ztSaveGraphicsProgram(shaders.data(), &other.state, nullptr, &size),
                  ztSTATUS_INVALID_ARGUMENT);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_ARGUMENT,
                                "the state is that of another program"),
                  "");
        // The reload replaces shaders and state together, so they match again and the save goes
        // through.
        one.reload();
        EXPECT_EQ(one.save(nullptr, &size), ztSTATUS_OK) << level;
    }
}

TEST(ProgramBinary, AProgramIsSavedWithItsCode) {
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER}) {
        useChip("full");
        const uint32_t flags = useLevel(level);
        LegacyProgram program(
            {"vertex\n attribute float4 a\n output float4 gl_Position = t1\n MOV t1, a"});
        ASSERT_EQ(program.link(flags), ztSTATUS_OK);
        // Frees the video memory behind the hints while the state and the shaders stay as they
        // are.
        ASSERT_EQ(ztHINTS_Destroy(program.state.hints), ztSTATUS_OK);
        uint32_t size = 0;
        hepTestCaptureConsole();
        // Only the size is asked for here, and the save is refused all the same, so a caller
        // learns of the loss before making room for the bytes.
        EXPECT_EQ(program.save(nullptr, &size), ztSTATUS_INVALID_ARGUMENT) << level;
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_ARGUMENT,
                                "has lost its video memory, which ztHINTS_Destroy frees"),
                  "");
    }
}

// The copy of the record has the same buffers.
TEST(ProgramBinary, AProgramIsFreedOnce) {
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_FULL_LINKER}) {
        useChip("full");
        const uint32_t flags = useLevel(level);
        const std::vector<std::string> texts = {
            "vertex\n attribute float4 a\n output float4 gl_Position = t1\n MOV t1, a"};
        LegacyProgram program(texts);
        ASSERT_EQ(program.link(flags), ztSTATUS_OK);
        // A plain copy of the record, whose pointers are the same as those of the original. After
        // the original is freed they lead to buffers that are gone.
        ztPROGRAM_STATE copy = program.state;
        EXPECT_EQ(ztFreeProgramState(&program.state), ztSTATUS_OK);
        // Freeing the same record a second time is no error. Only the copy, which did not take
        // part in the first free, is refused.
        EXPECT_EQ(ztFreeProgramState(&program.state), ztSTATUS_OK);
        uint32_t size = 0;
        auto shaders = program.pointers();
        // Each use gets its own capture, so that one report cannot stand in for the other.
        for (const auto& use : std::initializer_list<std::function<ztSTATUS()>>{
                 [&] { return ztFreeProgramState(&copy); },
                 [&] { return ztSaveGraphicsProgram(shaders.data(), &copy, nullptr, &size); }}) {
            hepTestCaptureConsole();
            EXPECT_EQ(use(), ztSTATUS_INVALID_ARGUMENT);
            EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_ARGUMENT,
                                    "the program of the ztPROGRAM_STATE has already been"),
                      "");
        }
        // A link takes it for a record that was never zeroed.
        const LegacyShaderPtr next = parseLegacy(texts[0]);
        hepTestCaptureConsole();
        // The stale copy serves as the output of a new link. The link must neither free nor use
        // its old pointers: it reports them, fills the record anew, and the free below then works
        // as usual.
        EXPECT_EQ(ztLinkShaders(next.get(), nullptr, flags, &copy), ztSTATUS_OK);
        EXPECT_NE(hepTestTakeConsole().find("and holds no program"), std::string::npos);
        EXPECT_EQ(ztFreeProgramState(&copy), ztSTATUS_OK);
    }
}

TEST(ProgramBinary, TheShadersCanBeLoadedAlone) {
    useChip();
    LegacyProgram saved, loaded;
    fillSampleProgram(saved, ztSHADER_TYPE_VERTEX);
    // The uniform is there only to recognise the shader after the load. It is parsed as linked
    // because the saver refuses a shader that was not.
    saved.shaders[0] = parseAsLinked("vertex\n uniform float4 a");
    const std::string bytes = saved.binary();
    loaded.makeEmptyShaders(ztSHADER_TYPE_VERTEX);
    auto all = loaded.pointers();
    // A null state asks for the shaders only. The caller still has to make the empty shaders
    // beforehand.
    ASSERT_EQ(ztLoadGraphicsProgram(bytes.data(), bytes.size(), all.data(), nullptr), ztSTATUS_OK);
    ASSERT_EQ(all[0]->uniformCount, 1u);
    EXPECT_STREQ(all[0]->uniforms[0]->name, "a");
}

TEST(ProgramBinary, AStateWithoutHintsHasNoVideoMemory) {
    useChip();
    LegacyProgram saved, loaded;
    saved.shaders[0] = parseAsLinked("vertex");
    saved.shaders[ztHINTS_STAGE_FRAGMENT] = parseAsLinked("fragment");
    // The size counts bytes, so the single word of this state makes it 4.
    saved.state.stateBufferSize = sizeof(uint32_t);
    require(tzc::sl::allocate(1, &saved.state.stateBuffer));
    const std::string bytes = saved.binary();
    ASSERT_EQ(loaded.load(ztSHADER_TYPE_VERTEX, bytes), ztSTATUS_OK);
    EXPECT_EQ(loaded.state.hints, nullptr);
    // The state holds no addresses that a load could change, so the bytes agree at once, without
    // the exchanges of the first test.
    EXPECT_EQ(loaded.binary(), bytes);
}

TEST(ProgramBinary, WhatIsLoadedGoesToAFileWhenAsked) {
    useChip();
    LegacyProgram saved, loaded;
    fillSampleProgram(saved, ztSHADER_TYPE_VERTEX);
    // Saved before the option is set, so that only the load runs with it.
    const std::string bytes = saved.binary();
    const OptionWord asked(ztOPTION_DUMP_BINARY_TO_FILE, 1);
    hepTestCaptureConsole();
    // The status is kept and checked only after the console is taken back, since a failing ASSERT
    // here would leave the test with the capture still on.
    const ztSTATUS status = loaded.load(ztSHADER_TYPE_VERTEX, bytes);
    std::string path = hepTestTakeConsole();
    ASSERT_EQ(status, ztSTATUS_OK);
    ASSERT_NE(path.find(" to the file "), path.npos) << path;
    // The searched text has 13 characters, so this leaves what follows it; the next line cuts that
    // at the end of the line.
    path = path.substr(path.find(" to the file ") + 13);
    path.erase(path.find('\n'));
    std::ifstream file(path, std::ios::binary);
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), bytes);
    // The test would otherwise leave one more file behind on each run.
    std::filesystem::remove(path);
}

TEST(ProgramBinary, WhatCouldNotRunAgainIsRefused) {
    useChip();
    LegacyProgram drawing, computing;
    fillSampleProgram(drawing, ztSHADER_TYPE_VERTEX);
    // A stage added by hand after the sample was filled, and never linked with the others.
    drawing.shaders[ztHINTS_STAGE_GEOMETRY] = parseLegacy("geometry");
    uint32_t size = 0;
    EXPECT_EQ(drawing.save(nullptr, &size), ztSTATUS_INVALID_ARGUMENT);
    for (const uint32_t type : kProgramTypes) {
        LegacyProgram freed;
        fillSampleProgram(freed, type);
        // After the free the shaders are still there, but the state has nothing left to save.
        EXPECT_EQ(ztFreeProgramState(&freed.state), ztSTATUS_OK);
        EXPECT_EQ(freed.save(nullptr, &size), ztSTATUS_INVALID_ARGUMENT) << type;
    }
    // Another language, of which each loader tells in its own words.
    const char* complaints[] = {"ztLoadGraphicsProgram: expect language type 'ES' instead of CL",
                                "the saved program is a kernel",
                                "ztLoadCLSingleKernel: expect language type 'CL' instead of ES"};
    for (uint32_t kind = 0; kind < std::size(kProgramTypes); ++kind) {
        const bool isKernel = kProgramTypes[kind] == ztSHADER_TYPE_CL;
        LegacyProgram foreign;
        // The kernel loader is given a drawing program, and the other two are given a kernel.
        fillSampleProgram(foreign, isKernel ? ztSHADER_TYPE_VERTEX : ztSHADER_TYPE_CL);
        hepTestCaptureConsole();
        EXPECT_EQ(LegacyProgram().load(kProgramTypes[kind], foreign.binary()),
                  ztSTATUS_INVALID_DATA);
        std::string told = hepTestTakeConsole();
        // The report ends with a line break, which would make ends_with fail.
        if (told.ends_with('\n')) told.pop_back();
        EXPECT_TRUE(told.ends_with(complaints[kind])) << told;
    }
    LegacyProgram linked;
    fillSampleProgram(linked, ztSHADER_TYPE_VERTEX);
    const std::string binary = linked.binary();
    // The list has the right length but no shader in it. The loader fills shaders that the caller
    // has made, so a stage in the bytes without one in the list is an error.
    ztSHADER* none[ztGRAPHICS_STAGE_COUNT] = {};
    hepTestCaptureConsole();
    EXPECT_EQ(ztLoadGraphicsProgram(binary.data(), binary.size(), none, nullptr),
              ztSTATUS_INVALID_DATA);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_DATA, "place 0, where none"),
              "");
    // Nobody says where the address of the code goes.
    fillSampleProgram(computing, ztSHADER_TYPE_COMPUTE);
    // A fresh program has no patch offsets, and the bytes of a compute program do not make up for
    // that.
    EXPECT_EQ(LegacyProgram().load(ztSHADER_TYPE_COMPUTE, computing.binary()),
              ztSTATUS_INVALID_DATA);
}

// No loader would take what these make.
TEST(ProgramBinary, IsSavedByTheFunctionForItsKind) {
    useChip();
    void* buffer = nullptr;
    uint32_t size;
    // Checks one refused call: its status, its report, and that no buffer was handed out. The call
    // runs before the body does, so a capture must already be on. That is why one is started ahead
    // of the first call and again at the end of each check.
    const auto refuses = [&](ztSTATUS status, const char* reason) {
        EXPECT_EQ(status, ztSTATUS_INVALID_ARGUMENT) << reason;
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, reason), "");
        EXPECT_EQ(buffer, nullptr);
        hepTestCaptureConsole();
    };
    hepTestCaptureConsole();
    // The saver of drawing programs is missing here as it takes the list of all stages, not one
    // shader. It is tried separately below.
    const std::pair<decltype(&ztSaveComputeProgram), uint32_t> savers[] = {
        {ztSaveComputeProgram, ztSHADER_TYPE_COMPUTE}, {ztSaveCLSingleKernel, ztSHADER_TYPE_CL}};
    const char* names[] = {"ztSaveGraphicsProgram", "ztSaveComputeProgram", "ztSaveCLSingleKernel"};
    for (uint32_t kind = 0; kind < std::size(kProgramTypes); ++kind) {
        LegacyProgram program;
        fillSampleProgram(program, kProgramTypes[kind]);
        auto all = program.pointers();
        // Each saver of another kind must refuse the program, and its report must name the
        // function that fits.
        for (const auto& [saver, type] : savers)
            if (type != kProgramTypes[kind])
                refuses(saver(all[0], &program.state, &buffer, &size), names[kind]);
        // Index 0 is the drawing program, which this function is meant for, so only the other two
        // kinds are tried.
        if (kind)
            refuses(ztSaveGraphicsProgram(all.data(), &program.state, &buffer, &size), names[kind]);
        refuses(program.save(&buffer, nullptr), "without `size`");
    }
    LegacyProgram drawing;
    fillSampleProgram(drawing, ztSHADER_TYPE_VERTEX);
    auto places = drawing.pointers();
    // The index in the list is the stage. After this swap the fragment shader stands in place 1,
    // and after the next one in place 0, where the report has to follow it.
    std::swap(places[ztHINTS_STAGE_FRAGMENT], places[1]);
    refuses(ztSaveGraphicsProgram(places.data(), &drawing.state, &buffer, &size),
            "fragment shader stands in place 1");
    std::swap(places[0], places[1]);
    refuses(ztSaveGraphicsProgram(places.data(), &drawing.state, &buffer, &size),
            "fragment shader stands in place 0");
    places = drawing.pointers();
    // The hints hold one bit for each programmed stage. With the vertex bit set and place 0 empty,
    // the list contradicts the hints, which is what must be noticed.
    drawing.state.hints->programmedStages = 1 << ztHINTS_STAGE_VERTEX;
    places[0] = nullptr;
    refuses(ztSaveGraphicsProgram(places.data(), &drawing.state, &buffer, &size),
            "a shader for place 0 of the list, which is null");
    const LegacyShaderPtr unlinked = parseLegacy("vertex");
    places[0] = unlinked.get();
    refuses(ztSaveGraphicsProgram(places.data(), &drawing.state, &buffer, &size),
            "the vertex shader was not linked");
    places = drawing.pointers();
    // A compilerType joins a language and a shader type. The bare language leaves the type at 0,
    // which is no stage.
    places[0]->compilerType = ztLANGUAGE_ES;
    refuses(ztSaveGraphicsProgram(places.data(), &drawing.state, &buffer, &size),
            "type 0 of its compilerType");
    LegacyProgram kernel;
    fillSampleProgram(kernel, ztSHADER_TYPE_CL);
    // Here the shader type is right and only the language is wrong, the reverse of the case above.
    kernel.pointers()[0]->compilerType = ztCOMPILER_TYPE(ztLANGUAGE_ES, ztSHADER_TYPE_CL);
    refuses(kernel.save(&buffer, &size), "is not in ztLANGUAGE_CL");
    (void)hepTestTakeConsole();
}

// Behind its last element in use lies the next uniform, which a driver would overwrite.
TEST(ProgramBinary, AnArrayOfAKernelStaysAsShortAsTheLinkHasCutIt) {
    useChip("full");
    // The kernel reads table[2] and nothing beyond it, so three of the eight elements are in use
    // and the link puts `next` right behind them, at register + 3.
    LegacyProgram program({R"(kernels
        uniform float4 table[8]
        uniform float4 next
        kernel k(global data = u8.x) size(1, 1, 1) {
            ADD t1, table[2], next
            STORE1 t1, u8.x, t1
            RET
        })"});
    ASSERT_EQ(program.link(useLevel(ztNURCG_FULL_LINKER)), ztSTATUS_OK);
    // The first round looks at the link's own result, the second at the same program after a save
    // and a load. A loader that went by the declared size would give 8 and fail there.
    for (const bool isReloaded : {false, true}) {
        if (isReloaded) program.reload();
        const auto all = tzc::uniformsOf(program.shaders[0].get());
        const auto named = [&](std::string_view name) {
            return all.find([=](auto* uniform) { return tzc::sl::nameOf(uniform) == name; });
        };
        EXPECT_EQ(named("table")->usedArraySize, 3u) << isReloaded;
        EXPECT_EQ(named("next")->physical, named("table")->physical + 3) << isReloaded;
    }
}

// The bytes of a compute program begin like those of a drawing one.
TEST(ProgramBinary, IsLoadedByTheFunctionForItsKind) {
    useChip();
    // Both directions are tried, as each loader has to recognise the other's bytes by more than
    // their beginning.
    for (const auto& [saved, other] : {std::pair{ztSHADER_TYPE_VERTEX, ztSHADER_TYPE_COMPUTE},
                                       std::pair{ztSHADER_TYPE_COMPUTE, ztSHADER_TYPE_VERTEX}}) {
        LegacyProgram program;
        fillSampleProgram(program, saved);
        hepTestCaptureConsole();
        EXPECT_EQ(LegacyProgram().load(other, program.binary()), ztSTATUS_INVALID_DATA);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_DATA,
                                saved == ztSHADER_TYPE_VERTEX ? "is no compute program"
                                                              : "is a compute program"),
                  "");
    }
    LegacyProgram program;
    fillSampleProgram(program, ztSHADER_TYPE_COMPUTE);
    const auto binary = program.binary();
    // The shader given to a loader has to be empty. This one already carries a compiler version,
    // and the load is refused for it although the bytes are good.
    const LegacyShaderPtr newer = newShader(ztSHADER_TYPE_COMPUTE);
    newer->compilerVersion = ztCOMPILER_VERSION(9, 9);
    hepTestCaptureConsole();
    EXPECT_EQ(ztLoadComputeProgram(binary.data(), binary.size(), newer.get(), nullptr),
              ztSTATUS_INVALID_DATA);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_DATA, "needs no .*Version"), "");
}

// Puts the registers into one text, so that a single comparison covers them all. Attributes in
// registers 0 and 1 with the ids in 2 give " 0 1 ids 2".
std::string inputRegistersOf(const LegacyProgram& program) {
    const ztSHADER* vertex = program.shaders[0].get();
    std::string all;
    for (const ztATTRIBUTE* attribute : tzc::attributesOf(vertex))
        all += " " + std::to_string(attribute->inputIndex);
    return all + " ids " + std::to_string(ztSHADER_GetVertexInstIdInputIndex(vertex));
}

// The chip gives the ids behind all attributes, wherever the shader declares them.
TEST(ProgramBinary, AttributesHaveTheRegistersOfTheLink) {
    // Each input has its declaration and the code that reads it. The last has no code, so the link
    // meets an attribute that nothing uses.
    const std::pair<const char*, const char*> inputs[] = {
        {"float4 a", "ADD t1, t1, a\n"},
        {"int gl_VertexID", "I2F t2, gl_VertexID.x\n ADD t1, t1, t2\n"},
        {"float4 m[2]", "ADD t1, t1, m[1]\n"},
        {"int gl_InstanceID", "I2F t3, gl_InstanceID.x\n ADD t1, t1, t3\n"},
        {"float4 unread", ""},
    };
    for (const char* chip : {"full", "es3", "small"}) {
        useChip(chip);
        for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER}) {
            const uint32_t flags = useLevel(level);
            // Must start in ascending order, since next_permutation reports the end when it wraps
            // around to it. Five inputs give 120 orders.
            std::array<uint32_t, std::size(inputs)> order = {0, 1, 2, 3, 4};
            do {
                // Shorter prefixes of each order cover the programs that lack some of the inputs,
                // such as those without either id.
                for (uint32_t count = 1; count <= order.size(); ++count) {
                    // Declarations and instructions are gathered apart, because the output has to
                    // be declared between them.
                    std::string text = "vertex\n", code = "MOV t1, 0.5\n";
                    for (const uint32_t input : std::span(order).first(count)) {
                        text += "attribute " + std::string(inputs[input].first) + "\n";
                        code += inputs[input].second;
                    }
                    LegacyProgram program({text + "output float4 gl_Position = t1\n" + code,
                                           "fragment\n output float4 o = t1\n MOV t1, 0.5"});
                    ASSERT_EQ(program.link(flags), ztSTATUS_OK) << text;
                    // Taken before the reload, which replaces the shaders that these numbers are
                    // read from.
                    const std::string linked = inputRegistersOf(program);
                    program.reload();
                    EXPECT_EQ(inputRegistersOf(program), linked) << chip << level << text;
                }
            } while (std::ranges::next_permutation(order).found);
        }
    }
}

// In the oldest language they may, and a small one has no room for the large one behind it.
TEST(ProgramBinary, AttributesThatShareALocationHaveTheRegistersOfTheLink) {
    const std::string oldest = " client(3) version(1, 1)\n";
    // Outside the loops, and in ascending order as text. The last permutation wraps back to this
    // order, so each chip and level goes through all 24.
    std::array<std::string, 4> inputs = {"float4 a", "matrix2x4 b", "matrix2x4 c", "matrix3x4 d"};
    for (const char* chip : {"full", "es3", "small"}) {
        useChip(chip);
        for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER}) {
            const uint32_t flags = useLevel(level);
            do {
                std::string text = "vertex" + oldest;
                for (const std::string& input : inputs)
                    text += "attribute " + input + " location(0)\n";
                // The four inputs all begin at location 0, and the code reads the last column of
                // each matrix, d[2] being the furthest. The one at location 6 lies clear of them
                // and shows whether what comes behind keeps its register.
                LegacyProgram program({text + R"(attribute float4 behind location(6)
                                          output float4 gl_Position = t1
                                          ADD t1, a, b[1]
                                          ADD t1, t1, c[1]
                                          ADD t1, t1, d[2]
                                          ADD t1, t1, behind)",
                                       "fragment" + oldest + "output float4 o = t1\n MOV t1, 0.5"});
                ASSERT_EQ(program.link(flags), ztSTATUS_OK) << text;
                const std::string linked = inputRegistersOf(program);
                program.reload();
                EXPECT_EQ(inputRegistersOf(program), linked) << chip << level << text;
            } while (std::ranges::next_permutation(inputs).found);
        }
    }
}

TEST(ProgramBinary, DamageAndLackOfMemoryAreRefused) {
    useChip();
    hepTestCaptureConsole();
    for (const uint32_t type : kProgramTypes) {
        LegacyProgram saved;
        fillSampleProgram(saved, type);
        const std::string whole = saved.binary();
        // The last 4 of these bytes hold the size of what follows the header.
        constexpr uint32_t kHeaderSize = 24;
        for (uint32_t size = 0; size < whole.size(); size += 3) {
            std::string cut = whole.substr(0, size);
            // The stored size is made to fit the cut, so that the loader cannot stop at that and
            // has to notice the missing content itself. A cut to 30 bytes gets 6 written at byte
            // 20. For cuts shorter than the header the subtraction wraps around, but the condition
            // then keeps the value unused.
            if (const uint32_t payload = size - kHeaderSize; size >= kHeaderSize)
                std::memcpy(&cut[kHeaderSize - sizeof payload], &payload, sizeof payload);
            EXPECT_EQ(LegacyProgram().load(type, cut), ztSTATUS_INVALID_DATA) << size;
        }
        // Each byte in turn has two of its bits flipped. The status is ignored, since some changes
        // still give a valid program; what counts is that no load touches memory it should not.
        for (size_t at = 0; at < whole.size(); ++at) {
            std::string damaged = whole;
            damaged[at] ^= 0x44;
            (void)LegacyProgram().load(type, damaged);  // the sanitizers are the judges
        }
        ztSTATUS status = ztSTATUS_OUT_OF_MEMORY;
        // The first round lets no allocation succeed, the next one, and so on until the load gets
        // through. That makes each allocation of the load fail once, and any other status ends the
        // loop and fails the check behind it.
        for (uint64_t successes = 0; status == ztSTATUS_OUT_OF_MEMORY; ++successes) {
            LegacyProgram loaded;
            // The shaders are made before the failures are switched on, so that only allocations
            // of the load are counted.
            loaded.makeEmptyShaders(type);
            loaded.state.patchOffsets = saved.state.patchOffsets;
            hepTestFailAllocationsAfter(successes);
            status = loaded.load(type, whole);
            // Has to be undone in each round, as the allocations of the next round's setup would
            // fail otherwise.
            hepTestFailAllocationsAfter(kHepNeverFail);
        }
        EXPECT_EQ(status, ztSTATUS_OK);

        // An offset equal to the number of words points just past the end of the state buffer, the
        // smallest one that must be refused. It reaches the loader both in the saved bytes and
        // through the loaded state.
        saved.state.patchOffsets.stateBufferOffsets[TZC_HW_PATCH_INSTRUCTIONS] = kSampleStateWords;
        LegacyProgram loaded;
        loaded.state.patchOffsets = saved.state.patchOffsets;
        EXPECT_EQ(loaded.load(type, saved.binary()), ztSTATUS_INVALID_DATA);
    }
    hepTestTakeConsole();
    // After all the loads that broke off halfway, no video memory may be left over.
    EXPECT_EQ(hepTestVideoMemoryNodeCount(), 0);
}

}  // namespace
