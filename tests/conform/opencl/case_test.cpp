// The runner of OpenCL cases, and cases of our own.
#include "conform/opencl/case.h"

#include <gmock/gmock.h>

#include <fstream>

#include "opencl.h"
#include "project.h"

namespace {

using conform::Outcome;

void expectPass(const std::string& name, const conform::Setup& setup) {
    std::ifstream file(projectRoot() / ("tests/conform/opencl/" + name));
    const std::string text(std::istreambuf_iterator<char>(file), {});
    const conform::Verdict verdict = conform::runKernelCase(text, setup);
    // A run without a level is reported as that of the full linker, even when the Vulkan door
    // created the kernel and no legacy level was in use.
    EXPECT_EQ(verdict.outcome, Outcome::Passed)
        << name << " at level " << setup.level.value_or(ztNURCG_FULL_LINKER) << ": "
        << verdict.reason << ": " << verdict.details;
}

TEST(KernelCases, OurOwnPass) {
    frontend::legacy::installCompilers();
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER})
        expectPass("language.cl", {.door = conform::linkAsOpenGl, .level = level});
    // Without a level, the Vulkan door creates the kernel itself. A level beside it would send the
    // case through link(), as in the runs above.
    expectPass("language.cl", {.door = conform::linkAsVulkan});
    // Chips that neither convert halves nor divide 32 bits, on both ways, and one that does both
    expectPass("halves_and_quotients.cl", {.chip = "full-4"});
    expectPass("halves_and_quotients.cl", {.chip = "small-4", .level = ztNURCG_LEGACY});
    expectPass("halves_and_quotients.cl", {.chip = "full+81", .level = ztNURCG_LEGACY});
    for (const char* chip : {"full", "full-4"}) {
        expectPass("halves_up_and_down.cl", {.chip = chip});
        for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR})
            expectPass("halves_up_and_down.cl", {.chip = chip, .level = level});
    }
    // A chip that does not convert integers
    expectPass("narrow_integers.cl", {.chip = "full-22"});
}

TEST(KernelCases, PassOnlyWithTheRightNumbers) {
    // The kernel stores 1.5 twice, as one float2. So 1.6 is only 0.1 off and within 0.2, while
    // 1.5000003 is more than two last places away, one being about 1.19e-7 here. A third number is
    // never written and cannot match.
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

TEST(KernelCases, MayHaveARangeThatDoesNotBeginAt0) {
    // With two dimensions the third offset, 9, has no meaning and runTest clears it. The axis is
    // 3, which is no dimension of the range, so get_global_offset gives 0. The two items then
    // write 5 7 0 2 and 6 7 0 2, and subtracting the offset puts them in elements 0 and 1.
    const conform::Verdict verdict = conform::runKernelCase(R"(/*!
        [test]
        kernel_name: k
        dimensions: 2
        global_size: 2 1 0
        global_offset: 5 7 9
        arg_in: 1 int 3
        arg_out: 0 buffer int4[2] 5 0X7 0 2 \  # a fourth offset is 0
                                  6 0x7 0 2
        !*/
        kernel void k(global int4* out, int axis) {
            out[get_global_id(0) - get_global_offset(0)] =
                (int4)(get_global_id(0), get_global_id(1), get_global_offset(axis), get_work_dim());
        })");
    EXPECT_EQ(verdict.outcome, Outcome::Passed) << verdict.details;
}

TEST(KernelCases, WithoutTestsHaveTheirKernelsLinked) {
    // The text has a [config] but no [test], so the kernel k is linked and not run. The listing is
    // added to the details of a passing verdict too, which is where "store" is looked for.
    const conform::Verdict verdict = conform::runKernelCase(
        "/*!\n[config]\nname: k\n!*/ kernel void k(global int* out) { *out = 1; }",
        {.listsCode = true});
    EXPECT_EQ(verdict.outcome, Outcome::Passed);
    EXPECT_THAT(verdict.details, testing::HasSubstr("store"));
}

}  // namespace
