// The caches and files of the libraries, with front ends that count their calls; and the templates.
#include "builtins/library/caches.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <thread>

#include "bed/chip.h"
#include "bed/legacy/text.h"
#include "bed/nur/text/shader_text.h"
#include "bed/option_word.h"
#include "bed/program/stage.h"
#include "bed/refusal.h"
#include "builtins/library/nur_library.h"
#include "builtins/library/template.h"
#include "builtins/patch/opencl/opencl.h"
#include "hep.h"
#include "hep_test.h"
#include "legacy.h"
#include "support/memory.h"

namespace fs = std::filesystem;
using testing::HasSubstr;

namespace {

// Counts the calls of either front end. It is atomic because four threads load libraries at once
// in one of the tests.
std::atomic<int> compiles;
// What compileLittle returns once it has counted the call. Any value but ztSTATUS_OK makes it
// leave without a shader. It is not atomic, so change it while no other thread compiles.
ztSTATUS answer;

// Whatever the text, a success hands the caller a library whose one function is f, which is what
// loadBuiltins and loadIntrinsics look for afterwards.
ztSTATUS compileLittle(uint32_t type, uint32_t length, const char* text, ztSHADER** shader,
                       char** log) {
    EXPECT_EQ(length, std::strlen(text));
    ++compiles;
    // Gives other threads a chance to ask for the same library while this compile is still going
    // on, so that a second compile for one slot is likelier to show in the count.
    std::this_thread::yield();
    (void)ztoOS_StrDup(nullptr, "the log", log);
    // The log is already written here, so a failure has one too: KeepNothingOfAFailure expects to
    // see it printed. The shader pointer stays as the caller set it.
    if (answer) return answer;
    *shader = frontend::legacy::compileLibrary(type, "#version 400\nfloat f(float x) { return x; }")
                  .release();
    return ztSTATUS_OK;
}

// Puts the OpenCL signature in front of compileLittle, so both kinds of library share one counter,
// one log and one `answer`.
ztSTATUS compileLittleKernels(void*, uint32_t length, const char* text, const char*,
                              ztSHADER** shader, char** log) {
    return compileLittle(ztSHADER_TYPE_LIBRARY, length, text, shader, log);
}

// A file that cannot be opened reads as an empty string, since its stream is at the end from the
// start.
std::string contentOf(const fs::path& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Gives each test an empty directory as TMPDIR and forgets what earlier tests have loaded. Front
// ends, environment and loaded libraries belong to the whole process, which is why they are set up
// anew for each test.
class Libraries : public testing::Test {
  protected:
    Libraries() {
        std::string name = fs::temp_directory_path() / "librariesXXXXXX";
        // Has to be read before TMPDIR is changed below, because temp_directory_path follows that
        // variable; the destructor puts this value back.
        outer_ = fs::temp_directory_path();
        // mkdtemp replaces the six X in place, so it needs the string's own writable buffer.
        directory_ = mkdtemp(name.data());
        setenv("TMPDIR", directory_.c_str(), true);
        unsetenv("KEX_LIB_SHADER_DIR");
        ztSetGLSLCompiler(compileLittle);
        ztSetCLCompiler(compileLittleKernels);
        forgetLibraries();
        compiles = 0;
        answer = ztSTATUS_OK;
        EXPECT_EQ(ztSHADER_Construct(ztSHADER_TYPE_FRAGMENT, &shader_), ztSTATUS_OK);
    }
    ~Libraries() {
        (void)ztSHADER_Destroy(shader_);
        // The libraries loaded here have nothing but f, so they must not stay for whatever test
        // comes next in this process.
        forgetLibraries();
        setenv("TMPDIR", outer_.c_str(), true);
        fs::remove_all(directory_);
    }

    ztSTATUS loadBuiltins() {
        ztSHADER* library = nullptr;
        const ztSTATUS status =
            _ztSHADER_LoadBuiltinLibrary(shader_, ztSHADER_TYPE_LIBRARY, ztLIB_GLSL, &library);
        // Checks both directions: a success must come with a library that has f, and a failure
        // must not.
        EXPECT_EQ(status == ztSTATUS_OK, library && ztSHADER_HasFunctionName(library, "f"));
        return status;
    }
    TZC_ERR loadIntrinsics(bool isOpenCl = false) {
        TZC_PMP pool;
        // Returns at once when the pool cannot be set up, which happens in the test that lets
        // allocations fail.
        TZC_TRY(tzcPMP_Intialize(&pool, nullptr, 512, 8, TZC_PMP_POOLED));
        NUR_Shader* library = nullptr;
        const TZC_ERR err =
            tzcGetNurIntrinsicLib(&chip_, &pool.mm, isOpenCl, true, false, &library);
        // The library is looked at while its pool still exists; the pool is finalized right after,
        // so no pointer to the library may leave this method.
        EXPECT_EQ(err == TZC_OK, library && findFunction(library, "f"));
        (void)tzcPMP_Finalize(&pool);
        return err;
    }
    // How many of the two GLSL libraries a new process would compile.
    int compilesOfNextProcess() {
        // With the loaded libraries forgotten, the files are all that is left, as for a new
        // process. The result is 0 when both files served, 1 when one did and 2 when neither did.
        forgetLibraries();
        compiles = 0;
        EXPECT_EQ(loadBuiltins(), ztSTATUS_OK);
        EXPECT_EQ(loadIntrinsics(), TZC_OK);
        return compiles;
    }
    void forBothFiles(const std::function<void(const fs::path&)>& change) {
        // These are the names under which loadBuiltins and loadIntrinsics keep their libraries, in
        // this order. The files must exist for changes that resize or chmod them, so tests call
        // compilesOfNextProcess first.
        change(directory_ / "kex_zt_img_builtin.lib");
        change(directory_ / "kex_nur_intrinsic.lib");
    }

    const TZC_HW_CONFIG chip_ = useChip();
    // Files are both read and written unless a test puts an OptionWord of its own over this one
    // for a while.
    const OptionWord mode_{ztOPTION_LIB_SHADER_FILE, ztLIB_FILE_READ_WRITE};
    fs::path directory_, outer_;
    ztSHADER* shader_;
};

TEST_F(Libraries, AreCompiledOnceForEachSlotWhateverTheThreads) {
    for (const bool takesReferences : {false, true}) {
        // Files are written but not read, so the second round has to compile again after
        // forgetLibraries instead of finding the files of the first.
        const OptionWord mode(ztOPTION_LIB_SHADER_FILE, ztLIB_FILE_WRITE);
        forgetLibraries();
        compiles = 0;
        const auto loadAll = [&] {
            ztSHADER* library;
            if (takesReferences) {
                EXPECT_EQ(ztInitializeRecompilation(), ztSTATUS_OK);
            }
            EXPECT_EQ(loadBuiltins(), ztSTATUS_OK);
            EXPECT_EQ(loadIntrinsics(), TZC_OK);
            EXPECT_EQ(loadIntrinsics(true), TZC_OK);
            EXPECT_EQ(
                _ztSHADER_LoadCLBuiltinLibrary(shader_, ztSHADER_TYPE_LIBRARY, ztLIB_CL, &library),
                ztSTATUS_OK);
            EXPECT_EQ(tzc::loadClPatch(nullptr, ztCL_PATCH_LONG), ztSTATUS_OK);
            EXPECT_EQ(ztLoadCLPatchLibrary(nullptr, ztCL_PATCH_EMPTY), ztSTATUS_OK);
            // Each thread gives back its own reference. One thread may be through before another
            // begins, so the count of 8 also requires that libraries outlive these calls.
            if (takesReferences) {
                EXPECT_EQ(ztFinalizeRecompilation(), ztSTATUS_OK);
            }
        };
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i) threads.emplace_back(loadAll);
        // Destroying a jthread joins it, so the count is final when it is read below.
        threads.clear();
        EXPECT_EQ(compiles, 8);
    }
}

TEST_F(Libraries, WaitForNoCompileOfAnother) {
    // The front end is a plain function pointer, so its lambda cannot capture anything; static
    // variables are the way to reach it.
    static std::atomic<bool> isCompiling, mayEnd;
    ztSetCLCompiler([](void* os, uint32_t length, const char* text, const char* options,
                       ztSHADER** shader, char** log) {
        isCompiling = true;
        // If the loads below did wait for this compile, mayEnd would never be set. The limit turns
        // such a deadlock into a failed count: the compile would go on and make it 3.
        const auto latest = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        while (!mayEnd && std::chrono::steady_clock::now() < latest) std::this_thread::yield();
        return compileLittleKernels(os, length, text, options, shader, log);
    });
    // Declared after the front end is set and joined when the test ends, which is why mayEnd must
    // be true by then.
    std::jthread other([&] { EXPECT_EQ(loadIntrinsics(true), TZC_OK); });
    while (!isCompiling) std::this_thread::yield();
    // The second turn finds both libraries loaded and adds nothing to the count.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(loadBuiltins(), ztSTATUS_OK);
        EXPECT_EQ(loadIntrinsics(), TZC_OK);
    }
    EXPECT_EQ(compiles, 2);  // the other is still at it
    mayEnd = true;
}

TEST_F(Libraries, KeepNothingOfAFailure) {
    answer = ztSTATUS_INVALID_DATA;
    testing::internal::CaptureStdout();
    EXPECT_EQ(loadBuiltins(), ztSTATUS_INVALID_DATA);
    EXPECT_EQ(loadIntrinsics(), TZC_ERR_INVALID_DATA);
    // Both loads have failed, but the log is expected exactly once.
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Compiler Error:\nthe log\n");
    // No failure, but no library either
    answer = static_cast<ztSTATUS>(7);
    testing::internal::CaptureStdout();
    EXPECT_EQ(loadBuiltins(), ztSTATUS_LIBRARY_UNAVAILABLE);
    testing::internal::GetCapturedStdout();
    // Neither kind of failure may leave a file, because a later process would take it for a
    // library.
    EXPECT_TRUE(fs::is_empty(directory_));
    answer = ztSTATUS_OK;
    EXPECT_EQ(compilesOfNextProcess(), 2);
}

TEST_F(Libraries, OfImagesAreAllThereAfterOneOfThemHasFailed) {
    ztSetCLCompiler([](void* os, uint32_t length, const char* text, const char* options,
                       ztSHADER** shader, char** log) {
        // `compiles` is read before compileLittle raises it, so the second compile is the one that
        // fails: 0 passes, 1 runs out of memory, 2 and later pass.
        answer = compiles == 1 ? ztSTATUS_OUT_OF_MEMORY : ztSTATUS_OK;
        return compileLittleKernels(os, length, text, options, shader, log);
    });
    const ztWRITE_IMAGE write = {};
    testing::internal::CaptureStdout();
    EXPECT_EQ(_ztPATCH_WriteImage(shader_, &write), ztSTATUS_OUT_OF_MEMORY);
    testing::internal::GetCapturedStdout();
    // The library that was loaded before the failure must not make this call believe that all of
    // them are there.
    EXPECT_EQ(_ztPATCH_WriteImage(shader_, &write), ztSTATUS_OK);
    EXPECT_NE(ztCLPatchLibs[ztCL_PATCH_IMAGES_BGRA], nullptr);
    EXPECT_NE(ztCLPatchLibs[ztCL_PATCH_IMAGES_R], nullptr);
    const ztREAD_IMAGE read = {.imageSampler = 99};  // which the shader does not have
    EXPECT_EQ(_ztPATCH_ReadImage(shader_, &read), ztSTATUS_FAILED);
}

TEST_F(Libraries, NeedAFrontEndOrAFile) {
    const ShaderPtr shader = readShader(R"(VK:fragment
        vec4 in layout(location=0) a;
        vec4 out layout(location=0) result;
        function @main(void)() {
            INTRINSIC result, roundEven, [a]
            RET
        })");
    ztSetGLSLCompiler(nullptr);
    ztSetCLCompiler(nullptr);
    ztSTATUS status;
    // The lambda brings the status out through a reference, while the return value is the text
    // printed meanwhile.
    const std::string said =
        hepTestPrintedBy([&] { status = CompiledStage(shader.get(), {.chip = chip_}).status; });
    EXPECT_EQ(status, ztSTATUS_LIBRARY_UNAVAILABLE);
    EXPECT_EQ(faultOfReport(said, status, "'_kex_roundEven_vec4',.* ztInitGLSLCaps"), "");
    ztSetGLSLCompiler(compileLittle);
    answer = static_cast<ztSTATUS>(7);  // no failure, but no library either
    EXPECT_NE(CompiledStage(shader.get(), {.chip = chip_}).status, ztSTATUS_OK);
    ztSetGLSLCompiler(nullptr);
    answer = ztSTATUS_OK;
    EXPECT_EQ(loadBuiltins(), ztSTATUS_LIBRARY_UNAVAILABLE);
    EXPECT_EQ(ztCompileTexFormatConvertLibrary(), ztSTATUS_INVALID_ADDRESS);
    EXPECT_EQ(ztLoadCLPatchLibrary(nullptr, 0), ztSTATUS_INVALID_ADDRESS);
    // There is no OpenCL front end here either, yet the answer differs from that for 0: the number
    // is refused before the front end is missed.
    EXPECT_EQ(ztLoadCLPatchLibrary(nullptr, 5), ztSTATUS_FAILED);

    ztSetGLSLCompiler(compileLittle);
    EXPECT_EQ(compilesOfNextProcess(), 2);
    ztSetGLSLCompiler(nullptr);
    // Without a front end nothing could raise the count, so the real proof is in
    // compilesOfNextProcess, which expects both loads to succeed.
    EXPECT_EQ(compilesOfNextProcess(), 0);
}

TEST_F(Libraries, UseFilesAsTheOptionSays) {
    const auto compilesIn = [&](uint32_t mode) {
        // Needs a name: a temporary would be gone before the next line, and the option with it.
        const OptionWord word(ztOPTION_LIB_SHADER_FILE, mode);
        return compilesOfNextProcess();
    };
    EXPECT_EQ(compilesIn(ztLIB_FILE_NONE), 2);
    EXPECT_TRUE(fs::is_empty(directory_));
    EXPECT_EQ(compilesIn(ztLIB_FILE_WRITE), 2);
    EXPECT_EQ(compilesIn(ztLIB_FILE_READ_WRITE), 0);
    // The files are there from the calls before, but this mode does not read them.
    EXPECT_EQ(compilesIn(ztLIB_FILE_WRITE), 2);

    // Only the legacy libraries follow the user to another directory.
    fs::create_directory(directory_ / "chosen");
    setenv("KEX_LIB_SHADER_DIR", (directory_ / "chosen").c_str(), true);
    // mode_ holds again. The intrinsics still come from their file in TMPDIR, while the chosen
    // directory is empty and so costs one compile.
    EXPECT_EQ(compilesOfNextProcess(), 1);
    EXPECT_TRUE(fs::exists(directory_ / "chosen/kex_zt_img_builtin.lib"));
}

TEST_F(Libraries, TellWhatTheyDoWhereDumpsAreWanted) {
    const OptionWord verbose(ztOPTION_DUMP_CODEGEN_VERBOSE, 1);
    const auto loadAll = [&] {
        forgetLibraries();
        TZC_PMP pool;
        EXPECT_EQ(tzcPMP_Intialize(&pool, nullptr, 512, 8, TZC_PMP_POOLED), TZC_OK);
        hepTestCaptureConsole();
        EXPECT_EQ(loadBuiltins(), ztSTATUS_OK);
        NUR_Shader* library = nullptr;
        EXPECT_EQ(tzcGetNurIntrinsicLib(&chip_, &pool.mm, false, true, true, &library), TZC_OK);
        const std::string text = hepTestTakeConsole();
        (void)tzcPMP_Finalize(&pool);
        return text;
    };
    EXPECT_THAT(loadAll(), AllOf(HasSubstr("Successfully write the library shader file"),
                                 HasSubstr("NUR library shader IR.")));
    EXPECT_THAT(loadAll(), HasSubstr("Successfully read library shader file"));
    // This directory does not exist, so nothing can be written. loadAll still expects both loads
    // to succeed: a file that fails costs a message, not the library.
    setenv("TMPDIR", (directory_ / "none").c_str(), true);
    EXPECT_THAT(loadAll(), AllOf(HasSubstr("ztSHADER_WriteBuiltinLibToFile Error:"),
                                 HasSubstr("ztSHADER_WriteNurLibToFile Error:")));
}

TEST_F(Libraries, AreCompiledAnewWhenTheirFileIsCutOrDamaged) {
    ASSERT_EQ(compilesOfNextProcess(), 2);
    testing::internal::CaptureStdout();
    // From an empty file to one that lacks just its last hundredth. Of 1000 bytes, 0, 10, 500 and
    // 990 would stay.
    for (const double kept : {0.0, 0.01, 0.5, 0.99}) {
        forBothFiles(
            [&](const fs::path& path) { fs::resize_file(path, fs::file_size(path) * kept); });
        EXPECT_EQ(compilesOfNextProcess(), 2) << kept;
        // Shows that the compile before has also replaced the damaged files.
        EXPECT_EQ(compilesOfNextProcess(), 0) << kept;
    }
    // An fstream in its default mode overwrites without cutting, so the length stays right and
    // only the content is wrong. The type then reads as 65535, sixteen bits that are all set.
    forBothFiles(
        [](const fs::path& path) { std::fstream(path).seekp(4) << std::string(16, '\xff'); });
    EXPECT_EQ(compilesOfNextProcess(), 2);
    EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr("shadre type=65535"));
}

TEST_F(Libraries, NeitherReadNorWriteWhatOthersMayHavePlanted) {
    const fs::path victim = directory_ / "victim";
    // Links to a file, a link whose target cannot exist because it lies below a regular file, a
    // pipe, on which a plain open for reading would wait for a writer, and permissions that let
    // others write. The directory comes last since its mode stays changed for any round after it.
    const std::function<void(const fs::path&)> plants[] = {
        [&](const fs::path& path) { fs::remove(path), fs::create_symlink(victim, path); },
        [&](const fs::path& path) { fs::remove(path), fs::create_symlink(victim / "...", path); },
        [&](const fs::path& path) { fs::remove(path), fs::create_hard_link(victim, path); },
        [](const fs::path& path) { fs::remove(path), mkfifo(path.c_str(), 0600); },
        [](const fs::path& path) { chmod(path.c_str(), 0666); },
        [&](const fs::path&) { chmod(directory_.c_str(), 0777); },
    };
    for (const auto& plant : plants) {
        SCOPED_TRACE(&plant - plants);
        std::ofstream(victim) << "precious";
        // Removes what the round before has planted; for a symlink this takes the link and leaves
        // its target.
        forBothFiles([](const fs::path& path) { fs::remove(path); });
        ASSERT_EQ(compilesOfNextProcess(), 2);
        forBothFiles(plant);
        EXPECT_EQ(compilesOfNextProcess(), 2);
        // Still 2, so the first process has not put a usable file in place of the planted one.
        EXPECT_EQ(compilesOfNextProcess(), 2);
        EXPECT_EQ(contentOf(victim), "precious");
    }
    // With the sticky bit others may create files here but not replace or remove those of another
    // owner, as in /tmp. The files of the last round are untouched and serve again.
    chmod(directory_.c_str(), 01777);
    EXPECT_EQ(compilesOfNextProcess(), 0);
    // Only the superuser can give a file away.
    bool isGivenAway = true;
    // &= without a shortcut, so both files are tried, and one refusal is enough to expect that
    // they are still read.
    forBothFiles(
        [&](const fs::path& path) { isGivenAway &= chown(path.c_str(), geteuid() + 1, -1) == 0; });
    EXPECT_EQ(compilesOfNextProcess(), isGivenAway ? 2 : 0);
}

TEST_F(Libraries, AreReadWholeOrNotAtAllWhenMemoryRunsOut) {
    ASSERT_EQ(compilesOfNextProcess(), 2);
    ztSetGLSLCompiler(nullptr);
    testing::internal::CaptureStdout();
    bool areLoaded = false;
    // Each turn allows one more allocation than the last, so every allocation on the way fails
    // once, until both libraries load.
    for (uint64_t successes = 0; !areLoaded; ++successes) {
        forgetLibraries();
        hepTestFailAllocationsAfter(successes);
        areLoaded = loadBuiltins() == ztSTATUS_OK && loadIntrinsics() == TZC_OK;
        hepTestFailAllocationsAfter(kHepNeverFail);
        // Allocations work again here. A load that ran out of memory must not have taken its file
        // for a damaged one and spoilt it, for no front end could replace it.
        ASSERT_EQ(compilesOfNextProcess(), 0) << successes;
    }
    testing::internal::GetCapturedStdout();
}

TEST_F(Libraries, TellWhenBytesCannotBeWrittenOrRead) {
    const std::string path = directory_ / "bytes";
    char* bytes = nullptr;
    uint32_t size = 0;
    testing::internal::CaptureStdout();
    // /dev/full can be opened, but writes to it fail for want of space.
    EXPECT_LT(ztSHADER_WriteBufferToFile("abc", 3, "/dev/full"), 0);
    EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr("Failed to write the buffer"));
    EXPECT_LT(ztSHADER_ReadBufferFromFile(path.c_str(), &bytes, &size), 0);
    // Creates an empty file. With parentheses instead of braces this would declare a variable
    // called path.
    std::ofstream{path};
    EXPECT_EQ(ztSHADER_ReadBufferFromFile(path.c_str(), &bytes, &size), ztSTATUS_INVALID_DATA);
    EXPECT_EQ(bytes, nullptr);
    EXPECT_EQ(ztSHADER_WriteBufferToFile("abc", 3, path.c_str()), ztSTATUS_OK);
    EXPECT_EQ(ztSHADER_ReadBufferFromFile(path.c_str(), &bytes, &size), ztSTATUS_OK);
    EXPECT_EQ(std::string(bytes, size), "abc");
    (void)ztoOS_Free(nullptr, bytes);
}

// ---- templates

std::string expanded(std::string_view text) {
    const tzc::TextFile files[] = {{"main", text}, {"other", "<$ON>\n"}};
    const tzc::TextVariable variables[] = {{"ON", "1"}, {"OFF", "0"}};
    // The first call has no buffer and just measures; the second fills a string of that length.
    // The length counts no terminator, or the comparisons below would fail.
    uint32_t length;
    if (tzc::expandTemplate(files, "main", variables, nullptr, &length)) return "fault";
    std::string result(length, '?');
    EXPECT_EQ(tzc::expandTemplate(files, "main", variables, result.data(), &length), ztSTATUS_OK);
    std::erase(result, '\n');
    return result;
}

TEST(Templates, RepeatChooseAndInclude) {
    // A is x, then y, and for each of them B is first A itself and then z. The braces keep the C
    // out of the name B. A comment line vanishes before its unknown variable could be a fault.
    EXPECT_EQ(expanded("//@for A in x y\n//@for B in $A z\n$A_${B}C;\n//@end\n//@end\n// "
                       "$NOBODY\n//@include other"),
              "x_xC;x_zC;y_yC;y_zC;<1>");
    // In a cell, - stands for nothing. The first row fails both conditions and gives vec1, the row
    // of i passes the first and gives [i], and the row of u fails the first, passes the second and
    // gives + and uvec3.
    EXPECT_EQ(expanded("//@table t G N\n//@ - 1\n//@ i 2\n//@ u 3\n//@end\n//@for t\n"
                       "//@if $G != - u && !$OFF\n[$G]\n//@else\n//@if "
                       "$G\n+\n//@end\n$Gvec$N\n//@end\n//@end\n"),
              "vec1[i]+uvec3");
    // In turn: an unknown variable, an if without an end, a condition of two words, an end without
    // a start, an unknown table, an unknown file, and a row with fewer cells than its table has
    // columns.
    for (const char* wrong :
         {"$NOBODY", "//@if $ON\n", "//@if $ON 1\n//@end\n", "//@end\n", "//@for t\n//@end\n",
          "//@include nothing", "//@table t A B\n//@ 1\n//@end\n//@for t\n//@end\n"})
        EXPECT_EQ(expanded(wrong), "fault") << wrong;
}

}  // namespace
