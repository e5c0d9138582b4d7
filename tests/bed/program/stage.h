// Compiles a vertex, fragment or compute shader with tzcCompileShader, runs its machine code with
// the mappings of its profile, and compares the results with those of the source:
//
//     EXPECT_EQ(compilesRight(text), "");
//     EXPECT_EQ(compilesRight(makeRandomShader(seed).get(), {.chip = useChip("full"), .options =
//     "-RA:regs:6"}), "");
//
// The checkers run after every pass. The text says what is wrong, which pass first changed what the
// shader does, and shows the shader. The other stages need neighbours: see linked.h.
#pragma once

#include <string_view>

#include "bed/chip.h"
#include "bed/nur/behaviour.h"
#include "tzc/profile.h"

// For random shaders that mix precisions. A loop adds up one small error many times.
constexpr Tolerance mixedTolerance(bool hasLoops) {
    return hasLoops ? Tolerance{1, 0.02f} : Tolerance{0.1f, 0.002f};
}

// The options that leave out all optimising passes, and the scheduler.
inline constexpr char kUnoptimised[] =
    "-SCPP:off -LOOP:off -CFO:off -IL:off -SCL:off -PH:off -SIMP:off -CPP:off -CPF:off -VEC:off "
    "-LCSE:off -DCE:off -IS:off";

struct CompileSetup {
    TZC_HW_CONFIG chip = useChip();
    uint32_t flags = 0;        // TZC_COMPILE_*, besides those for machine code
    std::string options = "";  // as in TZC_OPTION
    EvalInput input = {};
    uint32_t runs = 3;  // each with the next seed
    Tolerance tolerance = kChipTolerance;
    uint64_t driverOptions = 0;  // TZC_DRIVER_*
    bool isReloaded = false;     // a linked program, from the files of its shaders and its profile
    uint32_t firstTo = 0;        // TZC_COMPILE_TO_*: its stages are compiled so far, without layout
    uint32_t firstStages = ~0u;  // only these, by the bits 1 << TZC_PEP_STAGE_*
};

// By the evaluator, without scratch memory; a work group runs as a whole.
EvalResult expectedResult(NUR_Shader* shader, const EvalInput& input);

// A copy of a shader, compiled. A Vulkan shader gets the resource layout that it declares.
class CompiledStage {
  public:
    CompiledStage(const NUR_Shader* source, const CompileSetup& setup = {},
                  std::function<std::string(NUR_Shader*)> alsoCheck = nullptr);
    CompiledStage(const CompiledStage&) = delete;
    ~CompiledStage();

    // A compute shader runs for a whole work group. The result has the blocks that `memory` has.
    EvalResult run(const EvalInput& input, const EvalValues& memory = {}) const;
    // From the evaluator's results for the source.
    std::string difference(NUR_Shader* source) const;

    ztSTATUS status;
    std::string complaint;  // of the checkers, or about the status
    NUR_Shader* shader = nullptr;
    TZC_SHADER_EXECUTABLE_PROFILE sep;

  private:
    CompileSetup setup_;
};

std::string compilesRight(NUR_Shader* source, const CompileSetup& setup = {});
std::string compilesRight(std::string_view text, const CompileSetup& setup = {});
