// The real libraries, compiled by the front ends, through their files to a later process.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <random>

#include "bed/legacy/kernel.h"
#include "bed/nur/text/shader_text.h"
#include "bed/option_word.h"
#include "bed/program/stage.h"
#include "builtins/library/caches.h"
#include "frontend/glsl_run.h"
#include "opencl.h"

namespace fs = std::filesystem;

namespace {

// Calls functions that come from the library, and reads and writes an image. The vec4 forms of
// atan and reflect must stay: a later test damages the files of just these two.
const frontend::Source kGlsl = {frontend::Stage::Compute, R"(#version 450
    layout(local_size_x = 1) in;
    layout(std430, binding = 0) buffer Data { vec4 v[8]; uvec4 u[4]; mat4 m; };
    layout(binding = 1, rgba8) uniform image2D picture;
    void main() {
        v[0] = atan(v[1], v[2]) + roundEven(v[3]) + reflect(v[4], v[5]);
        u[0].x = packHalf2x16(v[6].xy) + packSnorm4x8(v[7]);
        m = inverse(m);
        imageStore(picture, ivec2(u[1].xy), imageLoad(picture, ivec2(u[1].zw)));
    })"};

// Mixes a float function, a sampled image and 64-bit arithmetic, so that one compile asks for
// several kinds of built-in code.
const char* const kKernel = R"(
    kernel void k(global float* f, global long* l, read_only image2d_t picture, sampler_t sampler) {
        f[0] = atan2(f[1], f[2]) + read_imagef(picture, CLK_FILTER_LINEAR, (float2)(f[3], f[4])).x;
        l[0] = l[1] / l[2] + (long)f[5];
    })";

// What a road makes of its shader, as text; nothing when it fails.
using Road = std::function<std::string()>;

// Every shader of a process has a number of its own.
std::string withoutIds(std::string text) {
    // Cuts from "(id:" up to the closing bracket, which stays: "main(id:12)" becomes "main)". Both
    // texts of a comparison go through this, so the odd bracket does no harm.
    for (size_t at = 0; (at = text.find("(id:", at)) != text.npos;)
        text.erase(at, text.find(')', at) - at);
    return text;
}

// The GLSL is compiled once, when the road is made, and the closure keeps the module. Each call
// translates and compiles it anew, and so needs the libraries again.
Road nurRoad(const TZC_HW_CONFIG& chip) {
    return [chip, module = frontend::compileGlsl({&kGlsl, 1}).at(0)] {
        const frontend::Shader shader = frontend::translate(module);
        const CompiledStage compiled(shader.nur.get(), {.chip = chip});
        return compiled.status ? "" : dumpShader(compiled.shader);
    };
}

Road legacyRoad(uint32_t level) {
    return [level, module = frontend::compileGlslModules({&kGlsl, 1}).at(0)] {
        const uint32_t flags = useLevel(level);
        LegacyProgram program;
        // The translated shader is released by its first owner and belongs to the LegacyShaderPtr
        // from here on.
        program.add(LegacyShaderPtr(frontend::legacy::translate(module).release()));
        return program.link(flags) ? "" : program.listing();
    };
}

// As with the other roads, the source is compiled when the road is made, before fromFiles sets
// front ends that refuse.
Road kernelRoad() {
    return [spirv = frontend::compileOpenCl(kKernel)] {
        const uint32_t flags = useKernelLevel(ztNURCG_FULL_LINKER);
        const OptionWord nurPath(ztOPTION_DRIVER_NUR_PATH, 1);
        Kernel kernel(frontend::translateOpenCl(spirv).get(), "k");
        return kernel.link(flags) ? "" : kernel.listing();
    };
}

// The libraries that the driver's directives need, themselves.
std::string patchRoad() {
    // Stops at the first library that fails to load; the empty text then says so, as for the other
    // roads.
    if (ztLoadCLPatchLibrary(nullptr, ztCL_PATCH_IMAGES) || ztCompileTexFormatConvertLibrary() ||
        _ztSHADER_LoadBlendLibrary())
        return "";
    std::string text = dumpShader(ztTexFmtConvertLib) + dumpShader(ztBlendLib);
    for (const auto& library : ztCLPatchLibs)
        if (library) text += dumpShader(library);
    return text;
}

// Uses the real front ends and an empty directory of its own as TMPDIR, so the files found there
// come from the test itself.
class LibraryFiles : public testing::Test {
  protected:
    LibraryFiles() {
        std::string name = outer_ / "librariesXXXXXX";
        directory_ = mkdtemp(name.data());
        setenv("TMPDIR", directory_.c_str(), true);
        unsetenv("KEX_LIB_SHADER_DIR");
        frontend::legacy::installCompilers();
        forgetLibraries();
    }
    ~LibraryFiles() {
        // fromFiles leaves front ends that refuse everything, and they are set for the whole
        // process.
        frontend::legacy::installCompilers();
        forgetLibraries();
        setenv("TMPDIR", outer_.c_str(), true);
        fs::remove_all(directory_);
    }

    // As a process does that has nothing but the files.
    static std::string fromFiles(const Road& road) {
        // A library that does not come from a file now makes its road fail, so any text that
        // fromFiles returns was made without a compile of a library.
        ztSetGLSLCompiler([](auto...) { return ztSTATUS_FAILED; });
        ztSetCLCompiler([](auto...) { return ztSTATUS_FAILED; });
        forgetLibraries();
        return road();
    }

    const TZC_HW_CONFIG chip_ = useChip("full");
    const OptionWord mode_{ztOPTION_LIB_SHADER_FILE, ztLIB_FILE_READ_WRITE};
    // Initialized before the constructor's body changes TMPDIR, so it is the directory that the
    // destructor has to restore.
    const fs::path outer_ = fs::temp_directory_path();
    fs::path directory_;
};

TEST_F(LibraryFiles, GiveTheCodeThatTheFreshLibrariesGave) {
    for (const Road& road :
         {nurRoad(chip_), legacyRoad(ztNURCG_FULL_LINKER), kernelRoad(), Road(patchRoad)}) {
        // The round before has ended with front ends that refuse.
        frontend::legacy::installCompilers();
        const std::string fresh = road();
        // Two failures would both give an empty text and pass as equal below.
        ASSERT_NE(fresh, "");
        EXPECT_EQ(withoutIds(fromFiles(road)), withoutIds(fresh));
    }
    std::vector<std::string> names;
    for (const auto& file : fs::directory_iterator(directory_))
        names.push_back(file.path().filename());
    // More files may lie there, such as those of single functions.
    EXPECT_THAT(names, testing::IsSupersetOf({"kex_nur_intrinsic.lib", "kex_zt_img_builtin.lib",
                                              "kex_nur_cl_intrinsic_ImgLS.lib",
                                              "kex_cl_img_builtin.lib", "kex_cl_long_ulong.lib"}));
}

TEST(PartFile, HasANameWhereItFitsWithItsEnd) {
    // These are 10 characters, and 11 bytes are needed with the terminator. So a buffer of 10 is
    // refused, and one more byte is enough.
    constexpr std::string_view kName = "/a/b_f.lib";
    std::vector<char> file(kName.size());
    EXPECT_FALSE(tzc::namePartFile("/a/b.lib", "_f", file));
    file.push_back('?');
    ASSERT_TRUE(tzc::namePartFile("/a/b.lib", "_f", file));
    // Reads the buffer as a C string, so this also checks that the terminator has replaced the
    // question mark.
    EXPECT_EQ(file.data(), kName);
}

TEST_F(LibraryFiles, OfSingleFunctionsSufficeAndAreReplacedWhenTheyAreNoGood) {
    const std::pair<Road, std::string> libraries[] = {
        {nurRoad(chip_), "kex_nur_intrinsic"},
        {legacyRoad(ztNURCG_FULL_LINKER), "kex_zt_img_builtin"},
    };
    for (const auto& [road, name] : libraries) {
        SCOPED_TRACE(name);
        frontend::legacy::installCompilers();
        const std::string fresh = withoutIds(road());
        ASSERT_NE(fresh, "");
        const fs::path whole = directory_ / (name + ".lib");
        const fs::path reflect = directory_ / (name + "_kex_reflect_vec4.lib");
        const fs::path arc = directory_ / (name + "_kex_atan2_vec4.lib");
        const auto size = fs::file_size(reflect);
        // A file cut in half, a sound file that holds another function, and no file at all. The
        // second can be told only by what is in it.
        const std::function<void()> damages[] = {
            [&] { fs::resize_file(reflect, size / 2); },
            [&] { fs::copy_file(arc, reflect, fs::copy_options::overwrite_existing); },
            [&] { fs::remove(reflect); },
        };
        for (const auto& damage : damages) {
            damage();
            // The front ends refuse, so the function must have come from the whole library, which
            // is still intact here. The file of the single function is then written again at its
            // old size.
            EXPECT_EQ(withoutIds(fromFiles(road)), fresh);
            EXPECT_EQ(fs::file_size(reflect), size);
        }
        // The whole library is not read, but tells whether the small ones are still its own.
        const auto written = fs::last_write_time(whole);
        // Cutting the file changes its time, so the old time is put back. The road still works,
        // which shows that just the time of the whole library counted and not its content.
        fs::resize_file(whole, 100);
        fs::last_write_time(whole, written);
        EXPECT_EQ(withoutIds(fromFiles(road)), fresh);
        // A newer whole library makes the small files out of date. What would have to replace them
        // is cut to 100 bytes, and no front end helps, so the road fails.
        fs::last_write_time(whole, fs::file_time_type::clock::now() + std::chrono::seconds(1));
        EXPECT_EQ(fromFiles(road), "");
        // Without the whole library nothing vouches for the small files, so they are not used even
        // though they are there.
        fs::remove(whole);
        EXPECT_EQ(fromFiles(road), "");
    }
}

}  // namespace
