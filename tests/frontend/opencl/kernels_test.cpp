// Kernels as people write them, from their text to the chip, against the same in C++.
#include <gmock/gmock.h>

#include <cmath>
#include <numeric>
#include <random>

#include "bed/legacy/checker.h"
#include "bed/legacy/kernel.h"
#include "bed/nur/passes.h"
#include "hep.h"
#include "opencl.h"

namespace {

using Arguments = std::vector<KernelArgument>;
using testing::ElementsAre;
using testing::FloatNear;
using testing::HasSubstr;
using testing::Pointwise;

// The mask is applied to the raw 64 bits before the cast, so it bounds the value: 0xffff keeps an
// int32_t from being negative, and 15 gives whole floats from 0 to 15. With the default mask a
// narrow type just keeps the low bits.
template <class T>
std::vector<T> randomNumbers(size_t count, uint64_t mask = UINT64_MAX) {
    // One engine for each T, seeded by default and living as long as the process. The numbers are
    // repeatable for a given run order, but a test sees others when a test before it that draws
    // the same T is added or filtered out.
    static std::mt19937_64 random;
    std::vector<T> numbers(count);
    for (T& number : numbers) number = static_cast<T>(random() & mask);
    return numbers;
}

// As a driver does that converts the kernel itself, with the passes that it otherwise skips.
constexpr uint32_t kFromHighLevel = 3;

// The parameter picks the road from text to chip. Values below kFromHighLevel are levels for
// Kernel::link, and kFromHighLevel itself goes through Kernel::create. A test hands run() its
// arguments as they are before the kernel and gets them back as the kernel left them, in the same
// order, so after[1] is the second argument.
class Kernels : public testing::TestWithParam<uint32_t> {
  protected:
    // The kernel k. Each road gets the same program.
    Arguments run(const std::string& text, Arguments arguments, const KernelRange& range,
                  const char* chipName = "full") {
        // Keyed by the whole text, so the levels of one test share a single front end compile and
        // start from the same SPIR-V. What follows, from translation on, is done anew at each
        // level.
        static std::map<std::string, frontend::Spirv> compiled;
        if (!compiled.contains(text)) compiled[text] = frontend::compileOpenCl(text);
        frontend::legacy::installCompilers();
        const TZC_HW_CONFIG chip = useChip(chipName);
        // The level is capped, since kFromHighLevel is no level of its own. Only link takes these
        // flags.
        const uint32_t flags = useKernelLevel(std::min<uint32_t>(GetParam(), ztNURCG_FULL_LINKER));
        Kernel kernel(frontend::translateOpenCl(compiled[text]).get(), "k");
        EXPECT_THAT(checkShader(kernel.shader()), testing::IsEmpty());
        // The shader is changed in place, after the check above and before either road compiles
        // it.
        frontend::patchLongIntegers(kernel.shader());
        // Made before the compile and read after it: the complaint must be empty, and failedPass
        // goes into the message when the status or the run is bad.
        const PassChecker checker;
        const ztSTATUS status =
            GetParam() == kFromHighLevel ? kernel.create(chip) : kernel.link(flags);
        EXPECT_EQ(checker.complaint, "");
        // A bad status is thrown as the same error that a bad run gives, so one handler reports
        // both and the kernel is not run. The failure does not end the test: the arguments still
        // go back, and the caller's own checks will probably fail as well.
        try {
            if (status != ztSTATUS_OK) throw McError{"status " + std::to_string(status)};
            kernel.run(arguments, range);
        } catch (const McError& error) {
            ADD_FAILURE() << error.what << " " << checker.failedPass;
        }
        // Kept in the fixture because the kernel is gone when this returns, while TearDown needs
        // the listing.
        listing_ = kernel.listing();
        return arguments;
    }
    // Prints the machine code just for tests that failed, whether in run() or in the test's own
    // checks.
    void TearDown() override { EXPECT_FALSE(HasFailure()) << listing_; }

    std::string listing_;
};
// The end of Range is exclusive, hence the + 1: the levels are 0, 1, 2 and 3.
INSTANTIATE_TEST_SUITE_P(AtLevel, Kernels, testing::Range(0u, kFromHighLevel + 1));

// With 64 items the step goes 32, 16, 8, 4, 2, 1. In a round the items below step write their own
// slot and read slots from step to 2 * step - 1, which nobody writes in that round. The barrier at
// its start makes the sums of the round before visible. After the last round item 0 reads only
// what it wrote itself, so no further barrier is needed.
TEST_P(Kernels, AReductionWithBarriers) {
    const auto numbers = randomNumbers<int32_t>(128, 0xffff);
    const Arguments after = run(R"(
        kernel void k(global const int* in, global int* sums, local int* part) {
            const size_t own = get_local_id(0);
            part[own] = in[get_global_id(0)];
            for (uint step = get_local_size(0) / 2; step > 0; step >>= 1) {
                barrier(CLK_LOCAL_MEM_FENCE);
                if (own < step) part[own] += part[own + step];
            }
            if (own == 0) sums[get_group_id(0)] = part[0];
        })",
                                {numbers, std::vector<int32_t>(2), std::vector<int32_t>(64)},
                                {{128, 1, 1}, {64, 1, 1}});
    // The second end is written as a pointer plus 64, because numbers[128] would index past the
    // last element.
    EXPECT_THAT(after[1].as<int32_t>(), ElementsAre(std::reduce(&numbers[0], &numbers[64]),
                                                    std::reduce(&numbers[64], &numbers[64] + 64)));
}

// Each group of 4 by 4 loads one tile of a and one of b together, then multiplies them, for first
// = 0 and 4. The first barrier completes the tiles before anyone reads them. The second keeps the
// next round from overwriting a tile that a neighbour still reads. The factors are whole numbers
// up to 15, so a sum is at most 8 * 225 = 1800 and exact in a float, which allows the comparison
// with EXPECT_EQ.
TEST_P(Kernels, ATiledProductOfMatrices) {
    constexpr int kSize = 8;
    const auto a = randomNumbers<float>(kSize * kSize, 15), b = randomNumbers<float>(a.size(), 15);
    std::vector<float> product(a.size());
    const Arguments after =
        run(R"(
        #define TILE 4
        kernel __attribute__((reqd_work_group_size(TILE, TILE, 1)))
        void k(global const float* a, global const float* b, global float* c, int n) {
            local float left[TILE][TILE], right[TILE][TILE];
            const int x = get_local_id(0), y = get_local_id(1);
            const int column = get_global_id(0), row = get_global_id(1);
            float sum = 0;
            for (int first = 0; first < n; first += TILE) {
                left[y][x] = a[row * n + first + x];
                right[y][x] = b[(first + y) * n + column];
                barrier(CLK_LOCAL_MEM_FENCE);
                for (int i = 0; i < TILE; ++i) sum += left[y][i] * right[i][x];
                barrier(CLK_LOCAL_MEM_FENCE);
            }
            c[row * n + column] = sum;
        })",
            {a, b, product, std::vector{kSize}}, {{kSize, kSize, 1}, {4, 4, 1}});
    // One counter stands for three loops: i / 64 is the row, i / 8 % 8 the column and i % 8 the
    // inner index. For i = 83 these are 1, 2 and 3, so product[10] gains a[11] * b[26].
    for (int i = 0; i < kSize * kSize * kSize; ++i)
        product[i / kSize] +=
            a[i / kSize / kSize * kSize + i % kSize] * b[i % kSize * kSize + i / kSize % kSize];
    EXPECT_EQ(after[2].as<float>(), product);
}

// Each thread may do the work of several items, which still have an array each.
TEST_P(Kernels, ALargeGroupWhoseItemsHaveArrays) {
    constexpr int kItems = 1024;
    const auto numbers = randomNumbers<uint32_t>(kItems, 0xffff);
    const Arguments after =
        run(R"(
        kernel __attribute__((reqd_work_group_size(1024, 1, 1)))
        void k(global const uint* in, global uint* out) {
            local uint all[1024];
            uint own[4];
            const uint id = get_local_id(0), first = in[id];
            for (uint i = 0; i < 4; ++i) own[(first + i) & 3] = first * i;
            all[id] = own[id & 3];
            barrier(CLK_LOCAL_MEM_FENCE);
            out[id] = all[1023 - id] + own[first >> 2 & 3];
        })",
            {numbers, std::vector<uint32_t>(kItems)}, {{kItems, 1, 1}, {kItems, 1, 1}});
    // What slot i of the private array of item id holds. The kernel writes first * n to slot
    // (first + n) & 3, so n is (i - first) & 3, and unsigned wrapping keeps that right when first
    // is larger than i. With first = 6, slot 1 gives n = 3 and the value 18, as (6 + 3) & 3 is 1.
    const auto element = [&](uint32_t id, uint32_t i) {
        return numbers[id] * ((i - numbers[id]) & 3);
    };
    std::vector<uint32_t> expected(kItems);
    // The first term comes from the mirrored item through local memory, the second from the item's
    // own array, read after the barrier. Both arrays are indexed by the data, so a mix-up between
    // items gives other sums.
    for (uint32_t id = 0; id < kItems; ++id)
        expected[id] = element(1023 - id, (1023 - id) & 3) + element(id, numbers[id] >> 2 & 3);
    EXPECT_EQ(after[1].as<uint32_t>(), expected);
}

// The array could lie on the chip, and the argument cannot.
TEST_P(Kernels, PointersIntoAnArrayOrAnArgument) {
    const auto numbers = randomNumbers<uint32_t>(16, 0xffff);
    const Arguments after = run(R"(
        __attribute__((noinline)) uint sum(local const uint* from, int count) {
            uint all = 0;
            for (int i = 0; i < count; ++i) all += from[i];
            return all;
        }
        kernel void k(global const uint* in, global uint* sums, local uint* part) {
            local uint own[8];
            const int id = get_local_id(0);
            own[id] = in[get_global_id(0)];
            part[id] = own[id] + id;
            barrier(CLK_LOCAL_MEM_FENCE);
            local const uint* chosen = id & 1 ? own : part;
            sums[get_global_id(0)] = sum(own, id) + 3 * sum(part, 8) + 5 * chosen[7];
        })",
                                {numbers, std::vector<uint32_t>(16), std::vector<uint32_t>(8)},
                                {{16, 1, 1}, {8, 1, 1}}, "full+58+88");
    std::vector<uint32_t> sums(16);
    for (int i = 0; i < 16; ++i) {
        // i & 8 is where the group of item i begins, and i & 7 its local id. For item 10 these are
        // 8 and 2: sum(own, 2) adds numbers 8 and 9, and as 2 is even, chosen is part, whose last
        // element is group[7] + 7. The 28 below is 0 + 1 + ... + 7, which part holds in excess of
        // own.
        const uint32_t *group = &numbers[i & 8], id = i & 7;
        sums[i] = std::accumulate(group, group + id, 0u) +
                  3 * std::accumulate(group, group + 8, 28u) + 5 * (group[7] + (id & 1 ? 0 : 7));
    }
    EXPECT_EQ(after[1].as<uint32_t>(), sums);
}

// Three groups of 32 items count into 16 local bins. Only the first 16 items clear a bin and later
// add it to the global one, with a barrier after the clearing and another before the adding. The
// shared minimum and maximum start at 0, so the expected values need a byte that is not positive
// and one that is not negative. Just one item can find the 7 and replace it by 9, so the last
// counter drops once, to -1.
TEST_P(Kernels, AHistogramWithAtomics) {
    const auto bytes = randomNumbers<int8_t>(96);
    std::vector<uint32_t> bins(16);
    const Arguments after =
        run(R"(
        kernel void k(global const char* in, global uint* bins, global int* more) {
            local uint own[16];
            const int id = get_local_id(0), value = in[get_global_id(0)];
            if (id < 16) own[id] = 0;
            barrier(CLK_LOCAL_MEM_FENCE);
            atomic_inc(&own[(uchar)value >> 4]);
            atomic_min(more, value);
            atomic_max(more + 1, value);
            atomic_sub(more + 2, value);
            if (atomic_cmpxchg(more + 3, 7, 9) == 7) atomic_dec(more + 4);
            barrier(CLK_LOCAL_MEM_FENCE);
            if (id < 16) atomic_add(&bins[id], own[id]);
        })",
            {bytes, bins, std::vector{0, 0, 0, 7, 0}}, {{96, 1, 1}, {32, 1, 1}});
    // The conversion to uint8_t matches the uchar cast in the kernel: -1 becomes 255 and falls
    // into bin 15, where a signed shift would give a negative index.
    for (const uint8_t byte : bytes) ++bins[byte >> 4];
    EXPECT_EQ(after[1].as<uint32_t>(), bins);
    EXPECT_THAT(after[2].as<int32_t>(),
                ElementsAre(std::ranges::min(bytes), std::ranges::max(bytes),
                            -std::accumulate(bytes.begin(), bytes.end(), 0), 9, -1));
}

TEST_P(Kernels, PrivateArraysStructuresAndConstants) {
    // Must keep the layout of Item in the kernel's text, since the bytes are passed as they are. A
    // padding byte follows tag, so weight lies at offset 2 and numbers at 4.
    struct Item {
        int8_t tag;
        int16_t weight;
        int32_t numbers[20];
    };
    std::vector<Item> items(4);
    for (Item& item : items) std::ranges::copy(randomNumbers<int32_t>(20, 0xfff), item.numbers);
    const Arguments after = run(R"(
        typedef struct { char tag; short weight; int numbers[20]; } Item;
        constant short weights[] = {-300, 200, -100, 50};
        void swap(int* a, int* b) { const int old = *a; *a = *b; *b = old; }
        Item sorted(Item item) {
            for (int i = 1; i < 20; ++i)
                for (int j = i; j > 0 && item.numbers[j] < item.numbers[j - 1]; --j)
                    swap(item.numbers + j, item.numbers + j - 1);
            return item;
        }
        kernel void other(global int* out) { *out = weights[*out]; }
        kernel void k(global Item* items, Item first) {
            const int id = get_global_id(1) * 2 + get_global_id(0);
            const char tags[4] = {3, -1, 4, -5};
            Item item = sorted(items[id]);
            switch (id) {
                case 1: item.tag = first.tag; break;
                case 2: item.numbers[0] = -1;
                default: item.tag = tags[id];
            }
            item.weight = weights[id];
            items[id] = item;
        })",
                                {items, std::vector{Item{77}}}, {{2, 2, 1}, {2, 1, 1}});
    // Compared field by field, so the padding does not matter. Item 1 takes its tag, 77, from the
    // structure passed by value. Item 2 sets numbers[0] and falls through to default, so it gets
    // the tag 4 as well.
    const std::vector<Item> found = after[0].as<Item>();
    for (int id = 0; id < 4; ++id) {
        std::ranges::sort(items[id].numbers);
        // After the sort, as in the kernel, where -1 replaces the smallest number.
        if (id == 2) items[id].numbers[0] = -1;
        EXPECT_THAT(found[id].numbers, testing::ElementsAreArray(items[id].numbers));
        EXPECT_EQ(found[id].tag, (std::array{3, 77, 4, -5}[id]));
        EXPECT_EQ(found[id].weight, (std::array{-300, 200, -100, 50}[id]));
    }
}

// The order of the kernel's statements counts: out needs the old a and b, and the new b needs the
// old a, so a is written last. Four items of 16 lanes cover the 64 elements.
TEST_P(Kernels, NarrowIntegersInWideVectors) {
    const auto a = randomNumbers<int8_t>(64);
    const auto b = randomNumbers<uint16_t>(64);
    const Arguments after =
        run(R"(
        kernel void k(global char16* a, global ushort16* b, global uchar16* out, char bias,
                      short8 steps) {
            const size_t i = get_global_id(0);
            const short16 mixed = convert_short16(a[i]) * (short16)(steps, steps.s76543210) +
                                  as_short16(b[i] >> (ushort)3);
            out[i] = convert_uchar16_sat(mixed >> (short)5);
            b[i] = b[i] / as_ushort16(convert_short16(a[i]) | (short)1) + (ushort)bias;
            a[i] = a[i] < bias ? a[i] >> (char)2 : as_char16(as_int4(a[i]) + 1) % (char)7;
        })",
            {a, b, a, std::vector<int8_t>{-20}, std::vector<int16_t>{1, -2, 3, -4, 5, -6, 7, -8}},
            {{4, 1, 1}, {4, 1, 1}});
    // The kernel adds 1 to whole 32-bit words, so a carry runs into the next lane: the bytes -1,
    // 5, 0, 0 become 0, 6, 0, 0. The same is done here by viewing the bytes as words and back. The
    // addition is unsigned because the largest int32_t would overflow.
    std::vector<int32_t> words = KernelArgument(a).as<int32_t>();
    for (int32_t& word : words) word = static_cast<uint32_t>(word) + 1;
    const std::vector<int8_t> raised = KernelArgument(words).as<int8_t>();
    for (int i = 0; i < 64; ++i) {
        // The upper eight lanes use the steps in reverse. Element 9 maps to lane 6, whose step is
        // 7, and element 1 has the step -2.
        const int lane = i % 16 < 8 ? i % 16 : 15 - i % 16, step = (lane + 1) * (lane % 2 ? -1 : 1);
        // At most 128 * 8 + 8191 = 9215 in size, so nothing is lost in 16 bits. Shifted by 5 that
        // is 287, so the clamp can act at both ends.
        const int16_t mixed = a[i] * step + (b[i] >> 3);
        ASSERT_EQ(after[2].as<uint8_t>()[i], std::clamp(mixed >> 5, 0, 255)) << i;
        // The | 1 keeps the divisor from being zero. A negative lane is widened with its sign and
        // then read as unsigned, so -4 divides by 65533. Adding the bias of -20 wraps modulo
        // 65536.
        ASSERT_EQ(after[1].as<uint16_t>()[i], uint16_t(b[i] / uint16_t(a[i] | 1) - 20)) << i;
        ASSERT_EQ(after[0].as<int8_t>()[i], a[i] < -20 ? a[i] >> 2 : raised[i] % 7) << i;
    }
}

// Covers 64-bit shifts, products, a signed comparison and an unsigned division. Dividing by 100000
// brings any 64-bit value to zero in at most four rounds.
TEST_P(Kernels, LongIntegers) {
    std::vector<uint64_t> states = randomNumbers<uint64_t>(4);
    std::vector<int32_t> digits(4);
    const Arguments after =
        run(R"(
        ulong mixed(ulong z) {
            z = (z ^ z >> 30) * 0xbf58476d1ce4e5b9UL;
            return z ^ z >> 27;
        }
        kernel void k(global ulong* states, global int* digits, long step) {
            const int i = get_global_id(0);
            states[i] = mixed(states[i] + step * (i - 2));
            int sum = (long)states[i] < 0 ? -1000 : 0;
            for (ulong rest = states[i]; rest != 0; rest /= 100000) sum += (uchar)rest;
            digits[i] = sum;
        })",
            {states, digits, std::vector{int64_t{-0x123456789abcdef}}}, {{4, 1, 1}, {2, 1, 1}});
    for (int i = 0; i < 4; ++i) {
        // z refers to the element, so the mixing below changes states itself, which is then
        // compared as a whole. The factor i - 2 is negative, zero or positive depending on the
        // item.
        uint64_t& z = states[i] += int64_t{-0x123456789abcdef} * (i - 2);
        z = (z ^ z >> 30) * 0xbf58476d1ce4e5b9;
        z ^= z >> 27;
        digits[i] = z >> 63 ? -1000 : 0;
        for (uint64_t rest = z; rest; rest /= 100000) digits[i] += rest & 0xff;
    }
    EXPECT_EQ(after[0].as<uint64_t>(), states);
    EXPECT_EQ(after[1].as<int32_t>(), digits);
}

// The kernel's own long_abs applies 3x + 1 twice, which makes 9x + 4. For -5 that is -41, and abs
// adds 5. A library function of that name called in its place, or the own one called for abs,
// would change the sums.
TEST_P(Kernels, AFunctionMayBeNamedLikeOneOfTheLibrary) {
    const Arguments after = run(R"(
        __attribute__((noinline)) long long_abs(long x) {
            for (int i = 0; i < 2; ++i) x = 3 * x + 1;
            return x;
        }
        kernel void k(global long* all) {
            const size_t own = get_global_id(0);
            all[own] = long_abs(all[own]) + (long)abs(all[own]);
        })",
                                {std::vector<int64_t>{-5, 7}}, {{2, 1, 1}, {2, 1, 1}});
    EXPECT_THAT(after[0].as<int64_t>(), ElementsAre(-45 + 4 + 5, 63 + 4 + 7));
}

TEST_P(Kernels, FunctionsOfFloats) {
    const float x = -0.8f, y = 3;
    // Expressions in OpenCL C beside the value wanted for x = -0.8 and y = 3. Some add up several
    // results: the classification case is 0 + 2 + 4 + 8 = 14, and the conversions give -1 + 255,
    // as 300 saturates. In the nextafter case, a step from x towards zero lowers its bits by 1,
    // and the smallest float above zero has the bits 1, so -1 + 4 = 3.
    const std::pair<const char*, float> cases[] = {
        {"exp(x)", std::exp(x)},
        {"native_log10(y)", std::log10(y)},
        {"pow(x, y)", x * x * x},
        {"sin(x) + half_cos(y)", std::sin(x) + std::cos(y)},
        {"fmod(10 * x, y)", -2},
        {"trunc(2 * x)", -1},
        {"smoothstep(x, y, 1.1f)", 0.5f},
        {"mix(x, y, 0.25f)", 0.15f},
        {"distance((float2)(y, 4), 0)", 5},
        {"cross((float4)(x, y, 1, 9), (float4)(1, 0, y, 9)).y", 1 - x * y},
        {"fast_normalize((float3)(y, 0, 4)).z", 0.8f},
        {"convert_int_rtn(x) + convert_uchar_sat_rtp(100 * y)", 254},
        {"shuffle2((float2)(x, y), (float2)(5, 6), (uint2)(y, 4)).x", 6},
        {"isnan(x) + 2 * isfinite(y) + 4 * signbit(x) + 8 * islessgreater(x, y)", 14},
        {"asin(x)", std::asin(x)},
        {"asin(x / 2) + acos(x / 2)", M_PI_2},
        {"atan(x) + atan(x / 4)", std::atan(x) + std::atan(x / 4)},
        {"as_int(nextafter(x, y)) - as_int(x) + 4 * as_int(nextafter(0, y))", 3},
        {"acos(x)", std::acos(x)},
        {"atan2((float2)(y), x).y", std::atan2(y, x)},
        {"tanh(x) + sinh(y)", std::tanh(x) + std::sinh(y)},
        {"erf((float3)(x, y, 0.1f)).x", std::erf(x)},
        {"pown(x, 3) + rootn(-27 * y * y * y, 3) + rootn(y, -2)", x * x * x - 9 + 0.57735027f},
        {"logb(100 * x) + remainder(8, y)", 5},
        {"isnan(nan(3u)) + sincos(x, &second) + second", 1 + std::sin(x) + std::cos(x)},
        {"frexp(10 * x, &exponent) + 10 * exponent", 39.5f},
        {"frexp(0 * y, &exponent) + exponent", 0},
        {"twice(x)", 2 * x},
    };
    // Builds one kernel with a statement for each case, writing the results one after another. x
    // and y are arguments, so the compiler cannot work out the results beforehand.
    std::string text =
        "inline float twice(float x) { return 2 * x; }"
        "kernel void k(global float* out, float x, float y) { float second; int exponent;";
    std::vector<float> wanted;
    for (const auto& [expression, result] : cases) {
        text += std::string("*out++ = ") + expression + ";\n";
        wanted.push_back(result);
    }
    const Arguments after =
        run(text + "}", {std::vector<float>(wanted.size()), std::vector{x}, std::vector{y}}, {});
    EXPECT_THAT(after[0].as<float>(), Pointwise(FloatNear(1e-4f), wanted));
}

// Runs only on the road through create; at the other levels it returns at once and passes.
TEST_P(Kernels, AtomicsThatTakeTurns) {
    if (GetParam() != kFromHighLevel) return;
    // Set before the kernel is compiled and removed after the run, so that later tests in this
    // process do not see it.
    setenv("KEX_ENABLE_OPENCV_WORKGROUPSIZE", "1", true);
    const Arguments after = run(R"(
        kernel void k(global int* sums, global uint* owners) {
            const int id = get_global_id(0) + 8 * get_global_id(1);
            atomic_add(sums + id % 2, id);
            atomic_cmpxchg(owners + id % 2, 0, 1 + id % 2);
        })",
                                {std::vector{0, 0}, std::vector{0, 7}}, {{8, 5, 1}, {8, 5, 1}});
    unsetenv("KEX_ENABLE_OPENCV_WORKGROUPSIZE");
    // The kernel's text has neither loop nor condition, so a branch can only come from the way the
    // atomics are compiled.
    EXPECT_THAT(listing_, HasSubstr("branch"));
    // The ids run from 0 to 39: the even ones add up to 380, the odd ones to 400. The first even
    // item to arrive finds 0 and stores 1, while the second owner is 7 and never matches.
    EXPECT_THAT(after[0].as<int32_t>(), ElementsAre(380, 400));
    EXPECT_THAT(after[1].as<int32_t>(), ElementsAre(1, 7));
}

TEST(OpenCl, SaysWhatItCannotCompile) {
    // The program, its options, and a part of the message that the log must contain.
    const std::array<const char*, 3> cases[] = {
        {"kernel void k() { x = 1; }", "", "1:19: error: use of undeclared identifier 'x'"},
        {"kernel void k() {}", "-Xclang -load", "unknown option -Xclang"},
        {"int f(int); kernel void k(global int* a) { *a = f(N); }", "-D N=1", "f is not defined"},
        {"int f(int n) { return f(n); } kernel void k() { f(1); }", "", "f calls itself"},
        {"kernel void k(global double* a) { *a += 1; }", "-cl-kex-vx-extension", "double"},
    };
    for (const auto& [text, options, complaint] : cases) {
        // Stays unset and unread, since each of these compiles is expected to fail. The log
        // belongs to the caller, who frees it below.
        ztSHADER* shader;
        char* log = nullptr;
        EXPECT_LT(
            frontend::compileOpenClForLibrary(nullptr, strlen(text), text, options, &shader, &log),
            0);
        EXPECT_THAT(log, HasSubstr(complaint));
        (void)ztoOS_Free(nullptr, log);
    }
}

}  // namespace
