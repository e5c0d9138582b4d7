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
    // NaN has many bit patterns, so any of them will do where one is wanted.
    if (std::isnan(wanted)) return std::isnan(got);
    // Neighbouring floats of one sign have neighbouring bit patterns, so the difference counts
    // units in the last place. 0 and -0 lie 2^31 apart and fail. The subtraction is done in 64
    // bits, so it can't wrap.
    return std::abs(int64_t{std::bit_cast<uint32_t>(got)} - std::bit_cast<uint32_t>(wanted)) <=
           units;
}

TEST(OpenClArcs, FollowTheLanguageAtZerosLimitsAndNoNumbers) {
    std::vector<float> values = {NAN};
    for (const float size : {0.0f, 1e-20f, 0.3f, 0.5f, 0.51f, 0.999f, 1.0f, 2.5f, 1e15f, INFINITY})
        values.insert(values.end(), {size, -size});
    // NaN and ten sizes with both signs make 21 values, hence 441 pairs of x and y and 2205
    // results.
    const uint32_t count = values.size();

    frontend::legacy::installCompilers();
    useChip("full");
    // Beside 0 there are denormal numbers.
    const uint32_t flags = useKernelLevel(ztNURCG_FULL_LINKER) & ~ztLINK_NO_DENORM_FLAG;
    // The index of x is the slow one and each pair owns five floats, which is the order in which
    // the loops below advance got.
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
            // Only nextafter must match bit for bit: of 0 and -0 it has to give -0, the second
            // argument.
            for (int i = 0; i < 5; ++i, ++got)
                EXPECT_TRUE(isNear(*got, wanted[i], i < 4 ? 4 : 0))
                    << "function " << i << " of " << x << " and " << y << " gives " << *got;
        }
    }
}

TEST(OpenClFunctions, AreExactToAFewUnits) {
    // The name goes into the kernel's text, the function gives the wanted value in double. The
    // functions with pi have period 2, so remainder first brings x into -1 to 1 without an error;
    // a large x times M_PI would lose its fraction.
    const struct {
        const char* name;
        double (*function)(double);
        int units;
    } kFunctions[] = {
        {"sinh", std::sinh, 4},
        {"cosh", std::cosh, 4},
        {"tanh", std::tanh, 5},
        {"asinh", std::asinh, 4},
        {"acosh", std::acosh, 4},
        {"atanh", std::atanh, 5},
        {"expm1", std::expm1, 3},
        {"log1p", std::log1p, 4},
        {"cbrt", std::cbrt, 2},
        {"erf", std::erf, 16},
        {"erfc", std::erfc, 16},
        {"sinpi", [](double x) { return std::sin(M_PI * std::remainder(x, 2)); }, 4},
        {"cospi", [](double x) { return std::cos(M_PI * std::remainder(x, 2)); }, 4},
        {"tanpi", [](double x) { return std::tan(M_PI * std::remainder(x, 2)); }, 6},
    };
    std::vector<float> values = {NAN, 0, -0.0f, INFINITY, -INFINITY};
    // Steps are coarse at the ends and fine between: 1e-6 grows by 7.7 to about 0.027, then by
    // 1.13 until it passes 100.
    for (float size = 1e-6f; size < 1e12f; size *= size < 0.01f || size > 100 ? 7.7f : 1.13f)
        values.insert(values.end(), {size, -size});
    // e^x leaves the floats at about 88.72, but sinh and cosh are half of it and still finite at
    // 88.9 and 89.2. At 1 and -1 atanh is infinite.
    values.insert(values.end(), {88.9f, 89.2f, 1, -1});
    std::string text =
        "kernel void k(global const float* values, global float* out) {"
        "const float x = values[get_global_id(0)];"
        "global float* own = out + get_global_id(0) * COUNT;";
    for (const auto& each : kFunctions) text += std::string("*own++ = ") + each.name + "(x);";

    frontend::legacy::installCompilers();
    useChip("full");
    const uint32_t flags = useKernelLevel(ztNURCG_FULL_LINKER);
    const std::string count = "-DCOUNT=" + std::to_string(std::size(kFunctions));
    Kernel kernel(frontend::translateOpenCl(frontend::compileOpenCl(text + "}", count)).get(), "k");
    ASSERT_EQ(kernel.link(flags), ztSTATUS_OK);
    KernelArgument arguments[] = {values,
                                  std::vector<float>(std::size(kFunctions) * values.size())};
    kernel.run(arguments, {.global = {static_cast<uint32_t>(values.size()), 1, 1}});

    const std::vector<float> results = arguments[1].as<float>();
    const float* got = results.data();
    for (const float x : values) {
        for (const auto& [name, function, units] : kFunctions) {
            const auto wanted = static_cast<float>(function(x));
            // Units mean little here: sin(M_PI) is about 1.2e-16 on the host where an exact sinpi
            // gives 0, and a denormal may come out as 0. Zeros count as tiny too, so their sign is
            // not checked in this test.
            const bool isTiny = std::abs(wanted) < FLT_MIN || std::string(name).ends_with("pi");
            EXPECT_TRUE(isNear(*got, wanted, units) || (isTiny && std::abs(*got - wanted) < 1e-6f))
                << name << " of " << x << " gives " << *got << ", not " << wanted;
            ++got;
        }
    }
}

}  // namespace
