// The functions of floats in the OpenCL built-in library, at the values where they have rules of
// their own.
#include <gmock/gmock.h>

#include <cfloat>
#include <cmath>

#include "bed/legacy/kernel.h"
#include "opencl.h"

namespace {

// The language allows the arcs four to six units in the last place. The sign of a zero counts.
bool isNear(float got, float wanted, int units) {
    if (std::isnan(wanted)) return std::isnan(got);
    return std::abs(int64_t{std::bit_cast<uint32_t>(got)} - std::bit_cast<uint32_t>(wanted)) <=
           units;
}

TEST(OpenClArcs, FollowTheLanguageAtZerosLimitsAndNoNumbers) {
    std::vector<float> values = {NAN};
    for (const float size : {0.0f, 1e-20f, 0.3f, 0.5f, 0.51f, 0.999f, 1.0f, 2.5f, 1e15f, INFINITY})
        values.insert(values.end(), {size, -size});
    const uint32_t count = values.size();

    frontend::legacy::installCompilers();
    useChip("full");
    const uint32_t flags = useKernelLevel(ztNURCG_FULL_LINKER);
    Kernel kernel(frontend::translateOpenCl(frontend::compileOpenCl(R"(
        kernel void k(global const float* values, global float* out) {
            const float x = values[get_global_id(0)], y = values[get_global_id(1)];
            out += 5 * (get_global_id(0) * get_global_size(1) + get_global_id(1));
            out[0] = asin(x), out[1] = acos(x), out[2] = atan(x);
            out[3] = atan2(y, x), out[4] = nextafter(x, y);
        })"))
                      .get(),
                  "k");
    ASSERT_EQ(kernel.link(flags), ztSTATUS_OK);
    KernelArgument arguments[] = {values, std::vector<float>(5 * count * count)};
    kernel.run(arguments, {.global = {count, count, 1}});

    const std::vector<float> results = arguments[1].as<float>();
    const float* got = results.data();
    for (const float x : values) {
        for (const float y : values) {
            const float wanted[] = {std::asin(x), std::acos(x), std::atan(x), std::atan2(y, x),
                                    std::nextafter(x, y)};
            for (int i = 0; i < 5; ++i, ++got)
                EXPECT_TRUE(isNear(*got, wanted[i], i < 4 ? 4 : 0))
                    << "function " << i << " of " << x << " and " << y << " gives " << *got;
        }
    }
}

}  // namespace
