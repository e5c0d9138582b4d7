// What the built-in libraries cost: their first use, their reading by a later process, and then
// each shader that links a function, beside the same shader with that function written out.
#include <benchmark/benchmark.h>

#include <chrono>
#include <filesystem>

#include "bed/legacy/program.h"
#include "bed/option_word.h"
#include "legacy.h"

namespace {

using Clock = std::chrono::steady_clock;

// The values are also benchmark arguments: they are cast back from state.range(0) and printed
// under the name "legacy", so 0 is the NUR road and 1 the legacy one.
enum Door {
    kNur,
    kLegacy
};

// Both texts are pasted into the shader of Subject, whose buffer supplies a and b. Each writtenOut
// must define own() with two vec4 parameters, because it is called as own(a, b), and must compute
// the same as call. That is why the own() of roundEven adds b itself.
struct Function {
    const char* name;
    const char* call;
    const char* writtenOut;  // as own(), and as the library has it
};

// The smallest shows the fixed cost of a link, the others what a copy costs.
const Function kFunctions[] = {
    {"reflect", "reflect(a, b)", "vec4 own(vec4 i, vec4 n) { return i - 2.0 * dot(n, i) * n; }"},
    {"roundEven", "roundEven(a) + b", R"(vec4 own(vec4 x, vec4 b) {
        vec4 below = floor(x), beyond = x - below - 0.5, isOdd = 2.0 * fract(0.5 * below);
        vec4 rounded = below + step(0.0, beyond) * max(sign(beyond), isOdd);
        return mix(x, rounded, lessThan(abs(x), vec4(8388608.0))) + b; })"},
    {"atan2", "atan(a, b)", R"(vec4 own(vec4 y, vec4 x) {
        vec4 across = abs(x), up = abs(y), t = min(across, up) / max(max(across, up), 1.2e-38), s = t * t;
        vec4 sum = ((0.0028662257 * s - 0.0161657367) * s + 0.0429096138) * s - 0.0752896400;
        sum = (((sum * s + 0.1065626393) * s - 0.1420889944) * s + 0.1999355085) * s - 0.3333314528;
        vec4 angle = sum * s * t + t;
        angle = mix(angle, 1.5707963 - angle, lessThan(across, up));
        angle = mix(angle, 3.1415927 - angle, lessThan(x, vec4(0.0)));
        return mix(angle, -angle, lessThan(y, vec4(0.0))); })"},
};

// A compute shader of one statement. Only what the compiler does with it is timed.
class Subject {
  public:
    // The GLSL is compiled to a module here, once, so no later timing contains it. The chip is
    // kept as a copy because compile() passes its address on.
    Subject(Door door, const TZC_HW_CONFIG& chip, const std::string& functions,
            const std::string& call)
        : door_(door), chip_(chip) {
        const frontend::Source source = {
            frontend::Stage::Compute,
            "#version 450\nlayout(local_size_x = 1) in;\n"
            "layout(std430, binding = 0) buffer Data { vec4 a, b, result; };\n" +
                functions + "\nvoid main() { result = " + call + "; }"};
        module_ = frontend::compileGlslModules({&source, 1}).at(0);
    }

    // Either road ends in timed(), which sets the two time points that are subtracted here. A
    // refused shader marks the benchmark as failed, but a time is still returned.
    double seconds(benchmark::State& state) {
        const ztSTATUS status = door_ == kNur ? compile() : link();
        if (status) state.SkipWithError("the shader is refused");
        return std::chrono::duration<double>(end_ - start_).count();
    }

  private:
    // The request and the profile are prepared before the clock starts, and the profile is
    // finalized after it has stopped.
    ztSTATUS compile() {
        frontend::Program program({&module_.spirv, 1});
        TZC_SYSTEM_CONTEXT context = {.hwConfig = &chip_};
        TZC_COMPILE_PARAM request = program.compileRequest(frontend::Stage::Compute, &context);
        TZC_SHADER_EXECUTABLE_PROFILE sep;
        (void)tzcInitializeSEP(&sep);
        const ztSTATUS status = timed([&] { return tzcCompileShader(&request, &sep); });
        (void)tzcFinalizeSEP(&sep);
        return status;
    }
    // The module is translated anew for each link, since the program takes over the shader. This
    // too happens before the clock starts.
    ztSTATUS link() {
        const uint32_t flags = useLevel(ztNURCG_FULL_LINKER);
        LegacyProgram program;
        program.add(LegacyShaderPtr(frontend::legacy::translate(module_).release()));
        return timed([&] { return program.link(flags); });
    }
    ztSTATUS timed(const auto& work) {
        start_ = Clock::now();
        const ztSTATUS status = work();
        end_ = Clock::now();
        return status;
    }

    Door door_;
    TZC_HW_CONFIG chip_;
    frontend::GlslModule module_;
    Clock::time_point start_, end_;
};

// Without image instructions the libraries are largest.
TZC_HW_CONFIG chipFor(bool hasImageInsts) {
    frontend::legacy::installCompilers();
    TZC_HW_CONFIG chip = useChip("full");
    setChipFeature(chip, TZC_HW_IMAGE_INSTS, hasImageInsts);
    setChipFeature(chip, TZC_HW_IMAGE_ALL_STAGES, hasImageInsts);
    return chip;
}

// Measures the first shader that needs a library, again and again in one process: forgetting the
// libraries before each round stands in for a new process. The files go to a fresh folder, so
// those left by earlier runs are not found.
void firstShader(benchmark::State& state, uint32_t fileMode) {
    Subject subject(static_cast<Door>(state.range(0)), chipFor(state.range(1)), "",
                    kFunctions[0].call);
    const std::filesystem::path outer = std::filesystem::temp_directory_path();
    // mkdtemp() replaces the six X in place, so afterwards this string holds the real name of the
    // folder.
    std::string directory = outer / "librariesXXXXXX";
    setenv("TMPDIR", mkdtemp(directory.data()), true);
    const OptionWord mode(ztOPTION_LIB_SHADER_FILE, fileMode);
    forgetLibraries();
    // This untimed run starts with an empty folder. What it writes there is what the timed rounds
    // can read if fileMode allows reading.
    subject.seconds(state);
    for (auto _ : state) {
        forgetLibraries();
        state.SetIterationTime(subject.seconds(state));
    }
    for (const auto& file : std::filesystem::directory_iterator(directory))
        state.counters["file_KB"] += static_cast<double>(file.file_size()) / 1024;
    std::filesystem::remove_all(directory);
    // Without this, the next call of temp_directory_path() would look for the folder that was just
    // removed, and throw.
    setenv("TMPDIR", outer.c_str(), true);
}

void LibraryFirstUse(benchmark::State& state) {
    firstShader(state, ztLIB_FILE_WRITE);
}
void LibraryFromFile(benchmark::State& state) {
    firstShader(state, ztLIB_FILE_READ_WRITE);
}

// In turns, so that both meet the same machine. The ratio should stay below 2.
void LibraryInMemory(benchmark::State& state) {
    const Function& function = kFunctions[state.range(1)];
    const auto door = static_cast<Door>(state.range(0));
    const TZC_HW_CONFIG chip = chipFor(false);
    Subject linking(door, chip, "", function.call),
        own(door, chip, function.writtenOut, "own(a, b)");
    // Brings the library into memory, so that the loop times only links that find it there.
    linking.seconds(state);
    double linked = 0, writtenOut = 0;
    for (auto _ : state) {
        const double seconds = linking.seconds(state);
        // Only the link with the library counts as the time of the benchmark; the shader written
        // out enters the ratio alone. If the sums are 6 ms and 4 ms, the ratio is 1.5.
        state.SetIterationTime(seconds);
        linked += seconds;
        writtenOut += own.seconds(state);
    }
    state.SetLabel(function.name);
    state.counters["to_written_out"] = linked / writtenOut;
}

// The order of the lists is that of state.range(0) and state.range(1) in firstShader(). Two doors
// by two chips make four rows for each benchmark.
void byDoorAndChip(benchmark::internal::Benchmark* benchmark) {
    benchmark->ArgsProduct({{kNur, kLegacy}, {1, 0}})->ArgNames({"legacy", "image_insts"});
    benchmark->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(5);
}
BENCHMARK(LibraryFirstUse)->Apply(byDoorAndChip);
BENCHMARK(LibraryFromFile)->Apply(byDoorAndChip);
// The second list holds indices into kFunctions, so a function added there needs its index here.
BENCHMARK(LibraryInMemory)
    ->ArgsProduct({{kNur, kLegacy}, {0, 1, 2}})
    ->ArgNames({"legacy", "function"})
    ->UseManualTime()
    ->Unit(benchmark::kMicrosecond);

}  // namespace
