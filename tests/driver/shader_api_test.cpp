/*
 * Calls the driver's entry points directly and checks the status, the outputs and the console
 * report of each, with good input, bad input and too little memory. A fixture chooses the chip
 * before each test. Small shaders are built from text or created empty, then handed to the library
 * as raw pointers, and most tests are about who owns what afterwards. The tests on failure follow
 * one pattern: capture the console, make the call, then compare status and report. Where shaders
 * or debug contexts are destroyed early, the order of the calls is part of the test.
 */
#include "tzc/shader_api.h"

#include <gmock/gmock.h>

#include <cstring>
#include <functional>
#include <map>

#include "bed/chip.h"
#include "bed/nur/text/shader_text.h"
#include "bed/option_word.h"
#include "bed/refusal.h"
#include "builtins/library/nur_library.h"
#include "hep_test.h"
#include "nur/driver_shader.h"
#include "support/destroyed.h"
#include "tzc/tzc.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// It is kept tiny so that saving, copying and loading it take few allocations: the test on running
// out of memory gives up after 20 rounds.
constexpr char kText[] = "VK:vertex\nvec4 global t;\nfunction @main(void)() {\nMOV t, t\nRET\n}";

// A buffer that the library may free.
void* heapCopy(const std::string& file) {
    void* data = nullptr;
    // The library's own allocator is used because the library is to free the block. The whole file
    // is copied even where a test states a smaller size, so the loader has only the stated size to
    // go by.
    EXPECT_EQ(ztoOS_Allocate(nullptr, file.size(), &data), 0);
    return std::memcpy(data, file.data(), file.size());
}

class ShaderApi : public testing::Test {
  protected:
    void SetUp() override { useChip(); }
};

TEST_F(ShaderApi, NumbersTheStages) {
    struct Kinds {
        uint32_t client, kind, legacy;
    };
    for (const auto& [client, kind, legacy] : {Kinds{0, 1, 1},
                                               {1, 5, 9},
                                               {2, 6, 10},
                                               {3, 7, 11},
                                               {4, 2, 2},
                                               {5, 4, 3},
                                               {6, 0, 0},
                                               {255, 8, 6}}) {
        const DriverShader shader = createShader(client);
        EXPECT_EQ(shader->kind, kind);
        EXPECT_EQ(tzcGetShaderKindFromShaderHandle(shader.get()), legacy);
    }
    // No client number in the table leads to these two kinds, so they are written into the shader
    // by hand. The second lies past the last valid kind and has to give 0 rather than a read
    // outside a table.
    const DriverShader shader = createShader();
    shader->kind = NUR_SHADER_PRECOMPILED;
    EXPECT_EQ(tzcGetShaderKindFromShaderHandle(shader.get()), 5u);
    shader->kind = NUR_SHADER_KIND_COUNT;
    EXPECT_EQ(tzcGetShaderKindFromShaderHandle(shader.get()), 0u);
}

// The buffer goes on every path; the sanitizer would report it otherwise.
TEST_F(ShaderApi, LoadsAndReleasesTheBuffer) {
    const std::string file = saveShader(readShader(kText).get());
    std::string otherVersion = file;
    // One flipped bit in the fifth byte makes the file one that isn't loaded. The status is still
    // good, so a caller has to look at the pointer to learn whether there is a shader.
    otherVersion[4] ^= 1;
    const struct {
        const std::string& file;
        uint32_t size;
        ztSTATUS status;
        bool loads;
    } cases[] = {
        {file, static_cast<uint32_t>(file.size()), ztSTATUS_OK, true},
        {otherVersion, static_cast<uint32_t>(file.size()), ztSTATUS_OK, false},
        {file, 100, ztSTATUS{-9}, false},
        {file, 0, ztSTATUS{-9}, false},
    };
    for (const auto& [bytes, size, status, loads] : cases) {
        // Any address that no shader can have will do, and it is never followed. It shows whether
        // the loader wrote to the output, which must keep its old value when nothing is loaded.
        NUR_Shader* const before = reinterpret_cast<NUR_Shader*>(&useChip);
        NUR_Shader* shader = before;
        hepTestCaptureConsole();
        EXPECT_EQ(tzcLoadShaderFromBinary(heapCopy(bytes), size, &shader, true), status);
        EXPECT_EQ(shader != before, loads);
        if (loads) (void)tzcDestroyShader(shader);
        const std::string console = hepTestTakeConsole();
        // The report about a file that is cut off must come with the bad status and only then. The
        // file with the changed byte may not be called cut off.
        EXPECT_EQ(console.find("stored shader is cut off") != console.npos, status != 0) << console;
    }
    NUR_Shader* shader;
    EXPECT_EQ(tzcLoadShaderFromBinary(nullptr, 100, &shader, true), ztSTATUS_INVALID_ARGUMENT);
    // There is nowhere to put a shader, yet the buffer was handed over and has to be freed even
    // so.
    EXPECT_EQ(tzcLoadShaderFromBinary(heapCopy(file), 100, nullptr, true),
              ztSTATUS_INVALID_ARGUMENT);
}

TEST_F(ShaderApi, EndsWithACodeWhenMemoryRunsOut) {
    const DriverShader source = loadShader(saveShader(readShader(kText).get()));
    std::string file = saveShader(source.get());
    // The keys are pointers and are ordered by address, not by their letters. The steps may
    // therefore run in any order, and none may rely on another.
    const std::map<const char*, std::function<ztSTATUS()>> steps = {
        {"create",
         [] {
             // The pointer is left uninitialized on purpose: the call has to set it to null even
             // when it fails, or the check below reads garbage.
             NUR_Shader* shader;
             const ztSTATUS status = tzcCreateShader(&shader, 0);
             EXPECT_EQ(shader != nullptr, status == 0);
             if (shader) (void)tzcDestroyShader(shader);
             return status;
         }},
        {"copy",
         [&] {
             NUR_Shader* shader = source.get();  // which no failure may leave there
             const ztSTATUS status = tzcCopyShader(&shader, source.get());
             EXPECT_NE(shader, source.get());
             if (shader != source.get()) (void)tzcDestroyShader(shader);
             return status;
         }},
        {"save",
         [&] {
             // A null pointer asks the library to allocate the buffer. After a failure it must
             // still be null, so that nothing half-written is handed out.
             void* data = nullptr;
             uint32_t size = 0;
             const ztSTATUS status = tzcSaveShaderToBinary(source.get(), &data, &size);
             EXPECT_EQ(data != nullptr, status == 0);
             (void)ztoOS_Free(nullptr, data);
             return status;
         }},
        {"load",
         [&] {
             NUR_Shader* shader = nullptr;
             // With false as the last argument the buffer stays the caller's. It has to, as these
             // bytes belong to a string and the library could not free them.
             const ztSTATUS status = tzcLoadShaderFromBinary(
                 file.data(), static_cast<uint32_t>(file.size()), &shader, false);
             EXPECT_EQ(shader != nullptr, status == 0);
             if (shader) (void)tzcDestroyShader(shader);
             return status;
         }},
    };
    for (const auto& [name, step] : steps) {
        uint64_t successes = 0;
        // Each round allows one more allocation until the step succeeds. A step that needs five
        // fails in the rounds with 0 to 4 and succeeds with 5, and the counter then ends at 6.
        for (ztSTATUS status = ztSTATUS_FAILED; status < 0; ++successes) {
            // A step that never succeeds would otherwise keep the loop going for ever.
            ASSERT_LT(successes, 20u) << name;
            hepTestFailAllocationsAfter(successes);
            status = step();
            // The limit is lifted before the result is checked, so that reporting a failure has
            // memory to work with.
            hepTestFailAllocationsAfter(kHepNeverFail);
            EXPECT_TRUE(status == 0 || status == ztSTATUS_OUT_OF_MEMORY) << name;
        }
        // The counter ends one above the allowance that was enough. More than 1 therefore means
        // that at least one round ran out of memory, and that the step was really tested.
        EXPECT_GT(successes, 1u) << name;
    }
}

TEST_F(ShaderApi, PrintsThroughTheGivenDumper) {
    const DriverShader shader = loadShader(saveShader(readShader(kText).get()));
    char buffer[2048];
    TZC_DUMPER dumper;
    tzcDumper_Initialize(&dumper, nullptr, nullptr, buffer, sizeof buffer);
    // Printing may borrow the given dumper, but afterwards the shader must have its own back.
    // Otherwise it would keep a pointer to one on this stack.
    TZC_DUMPER* const own = shader->dumper;
    // The cast gives both elements of the list the same type. With null the shader has to print
    // all the same.
    for (TZC_DUMPER* given : {&dumper, static_cast<TZC_DUMPER*>(nullptr)}) {
        hepTestCaptureConsole();
        EXPECT_EQ(tzcPrintShader(shader.get(), given, "A title", 1), 0);
        EXPECT_THAT(hepTestTakeConsole(), HasSubstr("A title"));
        EXPECT_EQ(shader->dumper, own);
    }
    // Null is accepted and does nothing. A shader marked as a library then prints nothing at all,
    // though the status is still good.
    tzcSetIsLibraryShader(nullptr, 1);
    tzcSetIsLibraryShader(shader.get(), 1);
    hepTestCaptureConsole();
    EXPECT_EQ(tzcPrintShader(shader.get(), nullptr, "A title", 1), 0);
    EXPECT_EQ(hepTestTakeConsole(), "");
}

TEST_F(ShaderApi, HandsOutDebugInformation) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    TZC_DI_CONTEXT* context = nullptr;
    ASSERT_EQ(tzcDIConstructContext(nullptr, nullptr, &context), 0);
    context->enableWord = 1;
    const uint16_t id = tzcDIAddDIE(context, TZC_DI_TAG_VARIABLE, TZC_DI_NONE, "v", 0, 12, 12, 3);
    const DriverShader shader = createShader();
    // Without debug information there is nothing to copy, and null is the answer rather than an
    // error.
    EXPECT_EQ(tzcDupDebugInfo(shader.get()), nullptr);
    shader->debugInfo = context;
    // A copied shader shares the context instead of getting its own. The copy is destroyed at the
    // end of this statement, and the context must outlast it, as it is duplicated next.
    EXPECT_EQ(tzcGetDebugInfo(copyShader(shader.get()).get()), context);
    TZC_DI_CONTEXT* copy = tzcDupDebugInfo(shader.get());
    ASSERT_TRUE(copy && copy != context);
    // The original goes first and the duplicate is read afterwards, which shows that the two share
    // no memory.
    EXPECT_EQ(tzcDestroyDebugInfo(context), 0);
    EXPECT_EQ(tzcDIGetDIE(copy, id)->line, 12);
    EXPECT_EQ(tzcDestroyDebugInfo(copy), 0);
    EXPECT_EQ(tzcDestroyDebugInfo(nullptr), 0);
    EXPECT_EQ(tzcGetDebugInfo(nullptr), nullptr);
    EXPECT_EQ(tzcDupDebugInfo(nullptr), nullptr);
}

// Both by hand, and with the second of two shaders that own it.
TEST_F(ShaderApi, ADebugContextEndsOnceAndIsLinkedBefore) {
    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    TZC_DI_CONTEXT* context = nullptr;
    ztSHADER* shaders[2];
    ASSERT_EQ(tzcDIConstructContext(nullptr, nullptr, &context), ztSTATUS_OK);
    // The loop variable is a reference to the pointer, so that the constructed shader lands in the
    // array. Both shaders then hold the same context.
    for (ztSHADER*& shader : shaders) {
        ASSERT_EQ(ztSHADER_Construct(ztSHADER_TYPE_VERTEX, &shader), ztSTATUS_OK);
        EXPECT_EQ(ztSHADER_SetDebugInfo(shader, context), ztSTATUS_OK);
    }
    // This ends the context along with the first shader. The second one, and the shader made
    // below, are left with a pointer to something that no longer exists.
    EXPECT_EQ(ztSHADER_Destroy(shaders[0]), ztSTATUS_OK);

    TZC_HW_CONFIG chip = useChip("full");
    TZC_SYSTEM_CONTEXT system = {&chip, nullptr, ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    const DriverShader nur = createShader();
    nur->debugInfo = context;
    TZC_COMPILE_PARAM request = {.systemContext = &system, .shader = nur.get()};
    // The order matters: the second shader is destroyed last because the first use still links it.
    // Its destruction succeeds, since the shader itself was alive, but the context in it is
    // reported.
    const std::pair<std::function<ztSTATUS()>, ztSTATUS> uses[] = {
        {[&] { return ztLinkShaders(shaders[1], nullptr, 0, nullptr); }, ztSTATUS_INVALID_ARGUMENT},
        {[&] { return tzcCompileShader(&request, nullptr); }, ztSTATUS_INVALID_ARGUMENT},
        {[&] { return tzcDestroyDebugInfo(context); }, ztSTATUS_INVALID_ARGUMENT},
        {[&] { return ztSHADER_Destroy(shaders[1]); }, ztSTATUS_OK},
    };
    for (const auto& [use, status] : uses) {
        hepTestCaptureConsole();
        EXPECT_EQ(use(), status);
        // The report is checked against the invalid argument in all four uses, even the last,
        // where the call itself returns success.
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_ARGUMENT,
                                "the debug context has already been destroyed"),
                  "");
    }
}

TEST_F(ShaderApi, DestroysThePrivateDataWithItsLibraries) {
    TZC_PRIVATE_DATA* data = nullptr;
    EXPECT_EQ(tzcDestroyPrivateData(nullptr, nullptr), 0);
    // First comes private data with nothing in it, then the same with a library and a pool, as the
    // destructor has to cope with both.
    ASSERT_EQ(tzcCreatePrivateData(nullptr, &data), 0);
    EXPECT_EQ(tzcDestroyPrivateData(nullptr, data), 0);
    ASSERT_EQ(tzcCreatePrivateData(nullptr, &data), 0);
    // Ownership passes to the private data here. The wrapper lets go of the shader, or it would be
    // destroyed twice.
    data->libraries[1] = createShader(TZC_CLIENT_SHADER_LIBRARY).release();
    ASSERT_EQ(tzcPMP_Intialize(&data->pool, nullptr, 1024, 8, TZC_PMP_POOLED), 0u);
    EXPECT_EQ(tzcDestroyPrivateData(nullptr, data), 0);
}

// Their memory must not be read: the sanitizer watches it.
TEST_F(ShaderApi, RefusesWhatWasDestroyed) {
    // These are static because the uses below are plain function pointers. A lambda can only
    // become one if it captures nothing, and it can still reach static variables.
    static NUR_Shader* shader;
    static NUR_Function* function;
    static ztSHADER* legacy;
    static TZC_PRIVATE_DATA* data;
    static TZC_SYSTEM_CONTEXT context;
    TZC_HW_CONFIG chip = useChip("full");
    context = {&chip, nullptr, ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    // The wrapper gives the shader up so that it doesn't destroy it again when it goes out of
    // scope.
    shader = createShader().release();
    // The function belongs to the shader and ends with it, so its pointer becomes as stale as the
    // shader's.
    ASSERT_EQ(NUR_Shader_AddFunction(shader, 0, "main", NUR_TYPE_VOID, &function), TZC_OK);
    ASSERT_EQ(tzcDestroyShader(shader), ztSTATUS_OK);
    ASSERT_EQ(ztSHADER_Construct(ztSHADER_TYPE_VERTEX, &legacy), ztSTATUS_OK);
    ASSERT_EQ(ztSHADER_Destroy(legacy), ztSTATUS_OK);
    ASSERT_EQ(tzcCreatePrivateData(nullptr, &data), ztSTATUS_OK);
    ASSERT_EQ(tzcDestroyPrivateData(nullptr, data), ztSTATUS_OK);

    // Several calls also get null for other arguments. The report still has to speak of the
    // destroyed object, so that is what must be noticed first.
    ztSTATUS (*const uses[])() = {
        [] { return tzcDestroyShader(shader); },
        [] {
            NUR_Shader* copy;
            return tzcCopyShader(&copy, shader);
        },
        [] {
            uint32_t size;
            return tzcQueryShaderBinarySize(shader, &size);
        },
        [] {
            void* buffer = nullptr;
            uint32_t size;
            return tzcSaveShaderToBinary(shader, &buffer, &size);
        },
        [] {
            TZC_COMPILE_PARAM request = {.systemContext = &context, .shader = shader};
            return tzcCompileShader(&request, nullptr);
        },
        [] {
            TZC_COMPILE_PARAM request = {.systemContext = &context, .shader = shader};
            return tzcCreateKernel(&request, nullptr, nullptr);
        },
        [] {
            TZC_PROGRAM_LINK_PARAM request = {.systemContext = &context, .shaders = {shader}};
            return tzcLinkProgram(&request, nullptr, nullptr);
        },
        [] { return tzcDestroyPrivateData(nullptr, data); },
        [] { return ztSHADER_Destroy(legacy); },
        [] {
            uint32_t size = 0;
            return ztSHADER_Save(legacy, nullptr, &size);
        },
        [] { return ztSHADER_Load(legacy, "", 1); },
        [] { return ztSHADER_Pack(legacy); },
        [] { return ztLinkProgram(1, &legacy, 0, nullptr, nullptr); },
        [] { return ztLinkShaders(nullptr, legacy, 0, nullptr); },
        [] { return ztLinkKernel(legacy, 0, nullptr); },
        [] { return ztLinkProgramPipeline(1, &legacy, nullptr); },
    };
    for (size_t i = 0; i < std::size(uses); ++i) {
        hepTestCaptureConsole();
        EXPECT_EQ(uses[i](), ztSTATUS_INVALID_ARGUMENT) << i;
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_ARGUMENT, "destroyed"), "")
            << i;
    }

    // Nor does anybody add to it.
    TZC_ERR(*const additions[])
    () = {
        [] { return NUR_Shader_AddString(shader, "x", nullptr); },
        [] { return NUR_Shader_AddArrayType(shader, NUR_TYPE_INT, 2, 0, nullptr); },
        [] { return NUR_Shader_AddStructType(shader, 0, 0, 0, nullptr); },
        [] { return NUR_Shader_AddConstant(shader, NUR_TYPE_INT, &context, nullptr); },
        [] { return NUR_Shader_AddFunction(shader, 0, "f", NUR_TYPE_VOID, nullptr); },
        [] { return NUR_Function_AddInstruction(function, NUR_OP_RET, 0, nullptr); },
        [] { return NUR_Function_AddLabel(function, nullptr, nullptr); },
        [] { return NUR_Function_AddParameter(function, "x", NUR_TYPE_INT, 0, nullptr); },
    };
    // The first round passes pointers to what was destroyed, the second passes null. The status is
    // the same for both, and only the text of the report tells them apart.
    for (const bool isThere : {true, false}) {
        for (size_t i = 0; i < std::size(additions); ++i) {
            hepTestCaptureConsole();
            EXPECT_EQ(additions[i](), TZC_ERR_INVALID_ARGUMENT) << i;
            EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_ARGUMENT,
                                    isThere ? "destroyed" : "is for no (shader|function)"),
                      "")
                << i;
        }
        // The functions read the static variables when they are called, so clearing these changes
        // what the next round passes.
        shader = nullptr;
        function = nullptr;
    }

    // One of the other kind stays as it is.
    const DriverShader nur = createShader();
    ASSERT_EQ(ztSHADER_Construct(ztSHADER_TYPE_VERTEX, &legacy), ztSTATUS_OK);
    hepTestCaptureConsole();
    // Each shader is handed to the function that destroys the other kind. Both calls must refuse
    // without touching it, which the proper destruction further down confirms.
    EXPECT_EQ(ztSHADER_Destroy(reinterpret_cast<ztSHADER*>(nur.get())), ztSTATUS_INVALID_ARGUMENT);
    EXPECT_EQ(tzcDestroyShader(reinterpret_cast<NUR_Shader*>(legacy)), ztSTATUS_INVALID_ARGUMENT);
    (void)hepTestTakeConsole();
    EXPECT_EQ(ztSHADER_Destroy(legacy), ztSTATUS_OK);

    // Another shader may get the same memory.
    NUR_Shader next;
    // This marks the address as if an earlier shader had lived and ended there. Constructing a new
    // one has to take the mark away, or the query below would be refused.
    tzc::rememberDestroyed(&next);
    ASSERT_EQ(NUR_Shader_Construct(nullptr, NUR_SHADER_VERTEX, &next), TZC_OK);
    uint32_t size;
    EXPECT_EQ(tzcQueryShaderBinarySize(&next, &size), ztSTATUS_OK);
    EXPECT_EQ(NUR_Shader_Destroy(&next), TZC_OK);
    // Destruction sets the mark again. The object is a local variable, so its address stays
    // reserved and no other shader can have taken it in the meantime.
    EXPECT_EQ(tzcQueryShaderBinarySize(&next, &size), ztSTATUS_INVALID_ARGUMENT);
}

TEST_F(ShaderApi, FindsTheTemporaryDirectory) {
    const char* const names[] = {"TMPDIR", "TEMP", "TMP", "TEMPDIR"};
    // The surroundings may have set any of these, so all are cleared before the default is tested.
    for (const char* name : names) unsetenv(name);
    char directory[TZC_TEMPORARY_DIR_SIZE];
    EXPECT_EQ(tzcGetTemporaryDir(directory), 0);
    EXPECT_STREQ(directory, "/tmp");
    // The names are set from last to first and stay set, so each round adds one that must win over
    // all those before it. After TEMPDIR alone comes TMP with TEMPDIR, and at the end TMPDIR wins
    // over the other three.
    for (int i = 3; i >= 0; --i) {  // the first in the list wins, whether it exists or not
        const std::string wanted = "/no/such/place" + std::to_string(i);
        setenv(names[i], wanted.c_str(), true);
        EXPECT_EQ(tzcGetTemporaryDir(directory), 0);
        EXPECT_EQ(directory, wanted);
    }
    // A path that doesn't fit the caller's buffer is an error. It is neither cut short nor passed
    // over for the next name, although the other three are still set.
    setenv("TMPDIR", std::string(2000, 'x').c_str(), true);
    EXPECT_LT(tzcGetTemporaryDir(directory), 0);
    // The variables belong to the whole process, so they are removed again for the tests that
    // follow.
    for (const char* name : names) unsetenv(name);
}

TEST_F(ShaderApi, SwitchesTheDriversPath) {
    // The pointer is fetched once and read again after each switch, so the change has to show in
    // the same words.
    const uint32_t* options = ztGetOptimizerOption();
    for (uint32_t enable : {7u, 0u}) {
        tzcSetDriverNURPath(enable);
        // Whatever isn't zero counts as on and is stored as 1, so 7 gives 1 in all three words.
        // Zero comes last and leaves the path switched off.
        const uint32_t expected = enable != 0;
        const uint32_t words[] = {options[76], options[77], options[93]};
        EXPECT_THAT(words, ElementsAre(expected, expected, expected));
    }
    EXPECT_EQ(tzcExtractSubShader(nullptr, 1, 2), 0);
}

}  // namespace
