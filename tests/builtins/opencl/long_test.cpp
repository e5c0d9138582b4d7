// Every instruction on 64-bit integers, through its library function to the chip, against C++.
#include <gmock/gmock.h>

#include <cfenv>
#include <cmath>
#include <random>

#include "bed/legacy/kernel.h"
#include "bed/seeds.h"
#include "opencl.h"

namespace {

using Wide = __int128;  // holds a long and a ulong as the number that it is

// One line of the generated kernel, or several, with the result that C++ expects for a pair of
// inputs. An expected value of nullopt means that whatever the chip gives is accepted, as for a
// division by zero. The size is that of one component in bytes and has to agree with the format,
// because the comparison finds the results by it.
struct Row {
    std::string code;  // from A, B and the floats F to R; L is the format
    std::function<std::optional<Wide>(Wide a, Wide b)> expected;
    std::string format = "L";  // of R
    uint32_t size = 8;
};

std::vector<uint64_t> edgeValues() {
    // Some values are there for the rounding to float. 0x100'0001 is 2^24 + 1, halfway between two
    // floats: to nearest it becomes 2^24, upwards 2^24 + 2. As a ulong, 0x8000'0080'0000'0001 lies
    // just above such a middle, and only its last bit makes it round up.
    std::vector<uint64_t> values = {0, 1, 5, 63, 0x100'0001, 0x8000'0080'0000'0001, INT64_MAX};
    for (const int bit : {31, 32, 63}) values.push_back(uint64_t{1} << bit);
    values.insert(values.end(), {UINT32_MAX, -uint64_t{1}, -uint64_t{5}, -uint64_t{0x8000'0001}});
    for (const uint32_t seed : seeds(2)) {
        std::mt19937_64 random(seed);
        const uint64_t bits = random();
        // The shift by 0 to 39 bits varies the magnitude, so that not all random values fill the
        // upper half.
        values.push_back(bits >> random() % 40);
    }
    return values;
}

// Each work item loads four pairs of A and B and stores 32 bytes for each row. The results of one
// item lie together: with 2 rows, item 3 begins at byte 3 * 32 * 2 = 192 and has its second row at
// 224. F is the low word of A, read as a float. The function expectRight relies on this layout.
std::string kernelFor(const std::vector<Row>& rows, const std::string& format) {
    std::string text = R"(kernels
        attribute uint3 #global_id
        kernel k(global a = u8.x, global b = u9.x, global out = u10.x) {
            MUL u11.x, #global_id.x, 32u
            LOAD t12.L, u8.x, u11.x
            LOAD t14.L, u9.x, u11.x
            LONGLO u16, t12.L
            MUL u17.x, u11.x, )" +
                       std::to_string(rows.size()) + "u\nADD u18.x, u10.x, u17.x\n";
    for (size_t i = 0; i < rows.size(); ++i) {
        // Results are two registers apart, since four components of 64 bits fill two registers of
        // four words.
        const std::string result = "t" + std::to_string(20 + 2 * i) +
                                   (rows[i].format == "float" ? "" : "." + rows[i].format);
        const std::string code =
            rows[i].code + "\nSTORE R, u18.x, " + std::to_string(32 * i) + "u\n";
        const std::map<char, std::string> names = {
            {'A', "t12.L"}, {'B', "t14.L"}, {'F', "t16"}, {'R', result}};
        for (size_t at = 0; at < code.size(); ++at) {
            // A letter is a name only after a space, so the A of "ADD" stays as it is. The sign @
            // becomes the number of the row, which keeps the labels of different rows apart: "x@"
            // in row 3 is "x3".
            const bool isName = names.contains(code[at]) && at && code[at - 1] == ' ';
            text += isName            ? names.at(code[at])
                    : code[at] == '@' ? std::to_string(i)
                                      : code.substr(at, 1);
        }
    }
    // Puts the real format in place of L, but only behind a register's number: "t12.L" becomes
    // "t12.ulong". The L of "CMP.L" or "JMP.LE" is a condition and stays, as no digit stands
    // before its dot.
    for (size_t at = 0; (at = text.find(".L", at)) != text.npos; ++at)
        if (!std::isupper(text[at + 2]) && std::isdigit(text[at - 1]))
            text.replace(at + 1, 1, format);
    return text + "RET\n}";
}

// With or without a sign, at a level. At level 0 the driver gives directives; else the link finds
// the instructions itself.
class Longs : public testing::TestWithParam<std::tuple<bool, uint32_t>> {
  protected:
    bool isSigned() const { return std::get<bool>(GetParam()); }
    Wide least() const { return isSigned() ? INT64_MIN : 0; }
    Wide most() const { return isSigned() ? Wide{INT64_MAX} : Wide{UINT64_MAX}; }
    Wide clamped(Wide number) const { return std::clamp(number, least(), most()); }
    // The same bits as the number that the tested type sees in them: 64 ones are -1 for a long and
    // 2^64 - 1 for a ulong.
    Wide numberOf(uint64_t bits) const { return isSigned() ? Wide{int64_t(bits)} : Wide{bits}; }
    std::string format() const { return isSigned() ? "long" : "ulong"; }

    // On all pairs of the values.
    void expectRight(const std::vector<Row>& rows,
                     const std::vector<uint64_t>& values = edgeValues()) {
        frontend::legacy::installCompilers();
        useChip("full");
        const uint32_t flags = useKernelLevel(std::get<uint32_t>(GetParam()));
        Kernel kernel(parseLegacy(kernelFor(rows, format())).get(), "k");
        // Has to come before the link, which works on the shader as this call leaves it.
        frontend::patchLongIntegers(kernel.shader());
        ASSERT_EQ(kernel.link(flags), ztSTATUS_OK);

        std::vector<uint64_t> a, b;
        // Goes on past the last pair until the count is a multiple of four, since an item takes
        // four pairs. 13 values make 169 pairs, so three more are added, and the remainders let
        // these start again from the first pair.
        for (size_t i = 0; i < values.size() * values.size() || i % 4; ++i) {
            a.push_back(values[i / values.size() % values.size()]);
            b.push_back(values[i % values.size()]);
        }
        // Every row gets a full 64 bits for each pair, even if its results are narrower, because
        // the kernel stores the rows 32 bytes apart.
        std::vector<KernelArgument> arguments = {a, b,
                                                 std::vector<uint64_t>(a.size() * rows.size())};
        try {
            kernel.run(arguments, {{uint32_t(a.size() / 4), 1, 1}, {1, 1, 1}});
        } catch (const McError& error) {
            FAIL() << error.what << "\n" << kernel.listing();
        }
        for (size_t r = 0; r < rows.size(); ++r) {
            for (size_t i = 0; i < a.size(); ++i) {
                // A result is found by item, row and component. With 3 rows, pair 6 in row 1 with
                // 4 bytes lies at 32 * (1 * 3 + 1) + 2 * 4 = 136.
                const auto& [code, expected, _, size] = rows[r];
                const std::optional<Wide> result = expected(numberOf(a[i]), numberOf(b[i]));
                uint64_t found = 0;
                std::memcpy(&found,
                            &arguments[2].bytes[32 * (i / 4 * rows.size() + r) + i % 4 * size],
                            size);
                // Only the low bytes of the expected number count, so it may be wider than the
                // result or negative: for one byte the mask is 0xff, and -5 is compared as 0xfb.
                if (!result || found == (uint64_t(*result) & UINT64_MAX >> (64 - 8 * size)))
                    continue;
                ADD_FAILURE() << code << std::hex << " of " << a[i] << " and " << b[i] << " is "
                              << found << " and not " << uint64_t(*result);
                // One failure is enough for a row; the other rows are still checked.
                break;
            }
        }
    }
};
INSTANTIATE_TEST_SUITE_P(SignedAndLevel, Longs,
                         testing::Combine(testing::Bool(), testing::Values(0u, 2u)));

// Makes the expected function of a row from an expression in a and b. It copies the local
// variables that the expression uses, so a row made in a loop stays valid after that turn of the
// loop.
#define GIVES(result) [=, this]([[maybe_unused]] Wide a, [[maybe_unused]] Wide b) { return result; }

TEST_P(Longs, SumsAndBits) {
    // Wide holds a sum or difference of two 64-bit numbers exactly, so the saturating rows can
    // clamp the true result, while the plain ones wrap when their low 64 bits are compared. The
    // shift to the right brings in the sign for a long and zeros for a ulong, whose number is
    // never negative here.
    expectRight({
        {"ADD R, A, B", GIVES(a + b)},
        {"ADDLO R, A, B", GIVES(a + b)},
        {"SUB R, A, B", GIVES(a - b)},
        {"ADDSAT R, A, B", GIVES(clamped(a + b))},
        {"SUBSAT R, A, B", GIVES(clamped(a - b))},
        {"MIN R, A, B", GIVES(std::min(a, b))},
        {"MAX R, A, B", GIVES(std::max(a, b))},
        {"ABS R, A", GIVES(a < 0 ? -a : a)},
        {"LSHIFT R, A, B", GIVES(uint64_t(a) << (b & 63))},
        {"RSHIFT R, A, B", GIVES(a >> (b & 63))},
        {"ROTATE R, A, B", GIVES(std::rotl(uint64_t(a), b & 63))},
        {"LEADZERO R, A", GIVES(std::countl_zero(uint64_t(a)))},
        {"POPCOUNT R, A", GIVES(std::popcount(uint64_t(a)))},
    });
}

TEST_P(Longs, ProductsAndQuotients) {
    // Two longs always have a product that fits into Wide. Two large ulongs may not: (2^64 - 1)
    // squared needs all 128 bits without a sign. An overflow thus occurs only without a sign and
    // stands for the largest value.
    const auto saturated = [this](Wide a, Wide b) {
        Wide product;
        return __builtin_mul_overflow(a, b, &product) ? most() : clamped(product);
    };
    // The high half is taken from an unsigned product of the sign-extended numbers, which has the
    // right bits for longs too: -1 times 5 gives 64 ones. The least long divided by -1 is 2^63 in
    // Wide, and its low bits are again the least long. MADSAT has no addend here and must agree
    // with MULSAT.
    expectRight({
        {"MUL R, A, B", GIVES(uint64_t(a) * uint64_t(b))},
        {"MULLO R, A, B", GIVES(uint64_t(a) * uint64_t(b))},
        {"MULHI R, A, B", GIVES(Wide(__uint128_t(a) * __uint128_t(b) >> 64))},
        {"MULSAT R, A, B", saturated},
        {"MADSAT R, A, B", saturated},
        {"DIV R, A, B", GIVES(b ? std::optional(a / b) : std::nullopt)},
        {"MOD R, A, B", GIVES(b ? std::optional(a % b) : std::nullopt)},
    });
}

TEST(BuiltinLongs, AProductThatTheFrontEndDeclares) {
    frontend::legacy::installCompilers();
    useChip("full");
    const uint32_t flags = useKernelLevel(ztNURCG_FULL_LINKER);
    // The function is declared without a body, and the kernel passes its arguments through the
    // registers that the declaration names: t10 and t12 go in, t14 comes out.
    Kernel kernel(parseLegacy(R"(kernels flags(0x1040)
        function _kex_mul_long(in t10.ulong.x, in t12.ulong.x, out t14.ulong.x) kind(69)
        kernel k(global data = u8.x) {
            LOAD t20.ulong.xy, u8.x, 0u
            MOV t10.ulong.x, t20.ulong.x
            MOV t12.ulong.x, t20.ulong.y
            CALL _kex_mul_long
            MOV t22.ulong.x, t14.ulong.x
            STORE t22.ulong.x, u8.x, 0u
            RET
        })")
                      .get(),
                  "k");
    ASSERT_EQ(kernel.link(flags), ztSTATUS_OK);
    const uint64_t a = 0x9e37'79b9'7f4a'7c15, b = 0xbf58'476d'1ce4'e5b9;
    std::vector<KernelArgument> arguments = {std::vector{a, b}};
    kernel.run(arguments);
    // The full product needs more than 64 bits. In C++ an unsigned product wraps, so this compares
    // the low half alone.
    EXPECT_EQ(arguments[0].as<uint64_t>()[0], a * b);
}

// Another call lies between its two arguments.
TEST(BuiltinLongs, AProductOfWhatAFunctionGives) {
    frontend::legacy::installCompilers();
    useChip("full");
    const uint32_t flags = useKernelLevel(ztNURCG_FULL_LINKER);
    // The first argument is already in t10 when the other function is called, and the product is
    // still needed from t14 after the second call of it. Both have to survive a call that does not
    // mention them.
    Kernel kernel(parseLegacy(R"(kernels flags(0x1040)
        function _kex_mul_long(in t10.ulong.x, in t12.ulong.x, out t14.ulong.x) kind(69)
        function other(in t30.ulong.x, out t32.ulong.x) {
            ADD t32.ulong.x, t30.ulong.x, t30.ulong.x
            RET
        }
        kernel k(global data = u8.x) {
            LOAD t20.ulong.xy, u8.x, 0u
            MOV t10.ulong.x, t20.ulong.x
            MOV t30.ulong.x, t20.ulong.y
            CALL other
            MOV t12.ulong.x, t32.ulong.x
            CALL _kex_mul_long
            MOV t30.ulong.x, t20.ulong.y
            CALL other
            ADD t22.ulong.x, t14.ulong.x, t32.ulong.x
            STORE t22.ulong.x, u8.x, 0u
            RET
        })")
                      .get(),
                  "k");
    ASSERT_EQ(kernel.link(flags), ztSTATUS_OK);
    const uint64_t a = 0x9e37'79b9'7f4a'7c15, b = 0xbf58'476d'1ce4'e5b9;
    std::vector<KernelArgument> arguments = {std::vector{a, b}};
    kernel.run(arguments);
    // The other function doubles b. The product is therefore a * 2b, to which the second call adds
    // 2b.
    EXPECT_EQ(arguments[0].as<uint64_t>()[0], a * 2 * b + 2 * b);
}

TEST_P(Longs, ComparisonsAndJumps) {
    const std::pair<std::string, std::function<bool(Wide, Wide)>> conditions[] = {
        {"EQ", std::equal_to()},   {"NE", std::not_equal_to()}, {"L", std::less()},
        {"LE", std::less_equal()}, {"G", std::greater()},       {"GE", std::greater_equal()}};
    std::vector<Row> rows;
    for (const auto& [name, holds] : conditions) {
        // Here -1 stands for a comparison with B, while 0 and 5 are written into the code as
        // constants. Constants are tried with three of the conditions only.
        for (const int known : {-1, 0, 5}) {
            if (known >= 0 && name != "EQ" && name != "NE" && name != "L") continue;
            const std::string other =
                known < 0 ? "B" : format() + "(" + std::to_string(known) + ")";
            // A condition that holds gives -1, which is all ones in whatever width the row has.
            const auto expected = [=](Wide a, Wide b) { return -holds(a, known < 0 ? b : known); };
            rows.push_back({"CMP." + name + " R, A, " + other, expected});
            // Each component starts at -1 and is set to 0 unless its own jump is taken. So the
            // jumps must leave the same numbers as the comparison, in four bytes instead of eight.
            // The constant is a scalar and gets no component.
            std::string jumps = "MOV R, -1";
            for (const std::string lane : {"x", "y", "z", "w"})
                jumps += "\nJMP." + name + " " + lane + "@, A." + lane + ", " + other +
                         (known < 0 ? "." + lane : "") + "\nMOV R." + lane + ", 0\n" + lane + "@:";
            rows.push_back({jumps, expected, "int", 4});
        }
    }
    // Some of these values agree in one half only: 5 and 0x5'0000'0005 have the same low word,
    // 0x5'0000'0000 and 0x5'0000'0005 the same high word. A comparison that looked at one half
    // alone would give wrong answers.
    const std::vector<uint64_t> values = {0,          5,           0x5'0000'0000, 0x5'0000'0005,
                                          UINT32_MAX, -uint64_t{5}};
    expectRight(rows, values);
}

TEST_P(Longs, ToNarrowerIntegersAndFloats) {
    std::vector<Row> rows;
    const std::string from = format();
    for (const auto& [name, size] :
         {std::pair{"char", 1u}, {"short", 2u}, {"int", 4u}, {"long", 8u}}) {
        // Half of the type's range: for one byte it is 128, which gives -128 to 127 with a sign
        // and 0 to 255 without. The code is the same for both, and the format of the result makes
        // the difference.
        const Wide half = Wide{1} << (8 * size - 1);
        const std::string code = "CONV.SAT R, A, " + from;
        rows.push_back({code, GIVES(std::clamp(a, -half, half - 1)), name, size});
        rows.push_back(
            {code, GIVES(std::clamp(a, Wide{0}, 2 * half - 1)), std::string("u") + name, size});
    }
    for (const auto& [name, mode] : {std::pair{"RTNE", FE_TONEAREST},
                                     {"RTZ", FE_TOWARDZERO},
                                     {"RTP", FE_UPWARD},
                                     {"RTN", FE_DOWNWARD}}) {
        // Lets the processor round in the mode that is set. The volatile variables keep the
        // compiler from converting ahead of time or outside the two calls that set the mode. The
        // long double takes the number exactly where it has 64 bits of precision, as on x86, so it
        // is rounded only once, to float.
        const auto rounded = [mode = mode](Wide a, Wide) {
            std::fesetround(mode);
            const volatile long double exact = a;
            const volatile float result = exact;
            std::fesetround(FE_TONEAREST);
            return std::bit_cast<uint32_t>(+result);
        };
        rows.push_back({std::string("CONV.") + name + " R, A, " + from, rounded, "float", 4});
        if (mode == FE_TONEAREST) rows.push_back({"I2F R, A", rounded, "float", 4});
    }
    expectRight(rows);
}

TEST_P(Longs, FromFloats) {
    std::vector<Row> rows;
    using Round = float (*)(float);
    for (const auto& [name, round] : {std::pair<std::string, Round>{"", std::trunc},
                                      {".RTNE", std::rint},
                                      {".RTP", std::ceil},
                                      {".RTN", std::floor}}) {
        // NaN counts as 0. Infinity cannot be converted to an integer in C++, so the number is
        // first held within 2^100, which is still far outside both types and saturates as infinity
        // would.
        const auto whole = [round = round](Wide a) {
            const float x = round(std::bit_cast<float>(uint32_t(a)));
            return std::isnan(x) ? 0 : Wide(std::clamp(x, -0x1p100f, 0x1p100f));
        };
        rows.push_back({"CONV.SAT" + name + " R, F, float", GIVES(clamped(whole(a)))});
        // Without saturation a result is checked only if the type can hold it: 2^63 is checked for
        // a ulong but not for a long. NaN is checked, and 0 is expected for it.
        rows.push_back(
            {name.empty() ? "F2I R, F" : "CONV" + name + " R, F, float",
             GIVES(clamped(whole(a)) == whole(a) ? std::optional(whole(a)) : std::nullopt)});
    }
    std::vector<uint64_t> values;
    // 2.5 and -3.5 lie between two integers and go to the even ones, 2 and -4. 0x1.fffffep63 is
    // the largest float below 2^64, so it fits a ulong and saturates a long.
    for (const float x : {0.0f, -0.3f, 2.5f, -3.5f, 8388607.5f, 3e9f, -1.2345e12f, 0x1p63f,
                          -0x1p63f, 0x1.fffffep63f, 0x1p64f, -INFINITY, NAN})
        values.push_back(std::bit_cast<uint32_t>(x));
    expectRight(rows, values);
}

}  // namespace
