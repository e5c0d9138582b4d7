// The runner of OpenCL cases, and a case of our own.
#include "conform/opencl/case.h"

#include <gmock/gmock.h>

#include <fstream>

#include "opencl.h"
#include "project.h"

namespace {

using conform::Outcome;

TEST(KernelCases, OurOwnPassesAtEveryLevel) {
    frontend::legacy::installCompilers();
    std::ifstream file(projectRoot() / "tests/conform/opencl/language.cl");
    const std::string text(std::istreambuf_iterator<char>(file), {});
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER}) {
        const conform::Verdict verdict = conform::runKernelCase(text, {.level = level});
        EXPECT_EQ(verdict.outcome, Outcome::Passed)
            << level << ": " << verdict.reason << ": " << verdict.details;
    }
}

TEST(KernelCases, PassOnlyWithTheRightNumbers) {
    const std::pair<std::string, Outcome> cases[] = {
        {"float[2] repeat 1.5", Outcome::Passed},
        {"float[2] 1.5 1.6 tolerance 0.2", Outcome::Passed},
        {"float[2] 1.5 1.5000003 tolerance 1 ulp", Outcome::Wrong},
        {"float[3] repeat 1.5", Outcome::Wrong},
        {"double[1] 1.5", Outcome::NotTranslated},
    };
    for (const auto& [numbers, outcome] : cases) {
        const std::string text = "/*!\n[test]\nkernel_name: k\narg_out: 0 buffer " + numbers +
                                 "\n!*/ kernel void k(global float2* out) { *out = 1.5f; }";
        EXPECT_EQ(conform::runKernelCase(text).outcome, outcome) << numbers;
    }
}

}  // namespace
