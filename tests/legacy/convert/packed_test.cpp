// Kernels with packed vectors, whose narrow components lie side by side in a register, and with the
// vision extension. The legacy evaluator knows neither, so the results are worked out here.
#include <gmock/gmock.h>

#include <numeric>
#include <random>
#include <regex>

#include "bed/legacy/kernel.h"

using testing::ContainsRegex;

namespace {

// Runs small kernels written as legacy text and compares the bytes they leave in a buffer with
// bytes computed here in 64-bit integers. An Element describes one integer type: it spells
// registers of that type for the kernel text and reads its values from memory for the expectation.
// computesRight() fills a template with such registers and checks one formula component by
// component, while resultOf() runs a given body and returns what it wrote. The vision tests at the
// end only link their kernels and search the listing for instructions. Every test chooses the chip
// and the kernel level before it links.
struct Element {
    // Goes into the kernel text as it is: as a register's type, as the type of a constant such as
    // char(5), and in uniform declarations.
    std::string name;
    uint32_t bytes;
    bool isSigned;
    // Read only for the narrow types, when a uniform's format is overridden, so the words can keep
    // the default.
    uint32_t format = ztSL_INT;

    // For one signed byte this is -(1 << 7) = -128. The shift is done in 64 bits, so that four
    // bytes work too.
    int64_t least() const { return isSigned ? -(int64_t{1} << (8 * bytes - 1)) : 0; }
    // Relies on * binding tighter than <<: for char, -128 + 256 - 1 = 127. The size must stay
    // below eight bytes, since a shift by 64 is undefined.
    int64_t most() const { return least() + (int64_t{1} << 8 * bytes) - 1; }
    // The index counts elements of this type, not bytes.
    int64_t at(const std::vector<uint8_t>& memory, uint32_t index) const {
        int64_t value = 0;
        // Fills the low bytes of a zeroed value, which takes a little-endian host. The sign is
        // still missing afterwards.
        std::memcpy(&value, &memory[index * bytes], bytes);
        // Restores the sign: the byte 255 read as char is above 127 and becomes 255 - 256 = -1. An
        // unsigned value is never above most(), so it passes unchanged.
        return value > most() ? value - (int64_t{1} << 8 * bytes) : value;
    }
    // A vector in one register, with all its channels.
    std::string vector(uint32_t count) const {
        // One channel for every four bytes begun: three chars need (3 + 3) / 4 = 1 channel, three
        // shorts (6 + 3) / 4 = 2, and three ints (12 + 3) / 4 = 3.
        const std::string channels = std::string("xyzw").substr(0, (count * bytes + 3) / 4);
        // Sixteen chars give "char.p16.xyzw", two ints "int.xy": only types narrower than a word
        // carry the count of packed components.
        return name + (bytes < 4 ? ".p" + std::to_string(count) : "") + "." + channels;
    }
};
const Element kNarrow[] = {{"char", 1, true, ztSL_INT8},
                           {"uchar", 1, false, ztSL_UINT8},
                           {"short", 2, true, ztSL_INT16},
                           {"ushort", 2, false, ztSL_UINT16}};
// The constants test takes kWords[1] for the unsigned word, so the order matters.
const Element kWords[] = {{"int", 4, true}, {"uint", 4, false}};

using Formula = std::function<int64_t(int64_t a, int64_t b, const Element& result)>;

// The expected value of saturating instructions: for uchar, 200 + 100 = 300 becomes 255, and 100 -
// 200 becomes 0.
int64_t clamped(int64_t value, const Element& element) {
    // std::clamp returns a reference that may point to one of the temporary bounds; returning by
    // value copies it while they still live.
    return std::clamp(value, element.least(), element.most());
}

// The flag is that of the vision extension, with which the counts of operands mean packed vectors.
const std::string kHead = "kernels flags(0x4000)\n";

// The code makes $r of the loaded $a and $b; $c is of their type too, and $T its name.
std::string computesRight(std::string code, const Element& from, const Element& to, uint32_t count,
                          const Formula& formula) {
    useChip("full");
    const uint32_t flags = useKernelLevel(ztNURCG_FULL_LINKER);
    // The buffer holds $a at byte 0, $b at 16 and the result at 32, so no vector may exceed 16
    // bytes. STORE1 has no operand for an offset, hence the address is added up in u9.x first.
    code = kHead + "kernel k(global data = u8.x) {\n LOAD $a, u8.x, 0u\n LOAD $b, u8.x, 16u\n" +
           code + "\n ADD u9.x, u8.x, 32u\n STORE1 $0, u9.x, $r\n RET\n }";
    // The dollar is escaped because it means the end of the input in a regular expression. The
    // registers t10 to t13 are taken by these names, so a case that needs others must use
    // different ones, as the PARAM_CHAIN case does with t20 and t21.
    const std::pair<const char*, std::string> names[] = {
        {"\\$a", "t10." + from.vector(count)}, {"\\$b", "t11." + from.vector(count)},
        {"\\$c", "t12." + from.vector(count)}, {"\\$r", "t13." + to.vector(count)},
        {"\\$0", "t0." + to.vector(count)},    {"\\$T", from.name}};
    // Each pass replaces all occurrences of one name. For sixteen uchars, "ADD $r, $a, $T(3)" ends
    // as "ADD t13.uchar.p16.xyzw, t10.uchar.p16.xyzw, uchar(3)".
    for (const auto& [name, text] : names) code = std::regex_replace(code, std::regex(name), text);

    std::vector<uint8_t> memory(64);
    // The seed is the count alone, so a failure repeats with the same bytes in the next run.
    std::ranges::generate(memory, std::mt19937(count));
    std::copy_n(&memory[0], 2, &memory[16]);  // so that some components are equal
    // Taken after the two bytes are made equal. Everything outside the result keeps its random
    // bytes, so a kernel that writes too much fails as well: three shorts may change only bytes 32
    // to 37.
    std::vector<uint8_t> expected = memory;
    for (uint32_t i = 0; i < count; ++i) {
        // $b starts at byte 16, which is element 16 for bytes and element 8 for shorts.
        const int64_t value = formula(from.at(memory, i), from.at(memory, 16 / from.bytes + i), to);
        // Copies only the low bytes, so results wrap as the narrow type does and formulas need not
        // care: 200 + 100 = 300 is stored as 44 in a uchar.
        std::memcpy(&expected[32 + i * to.bytes], &value, to.bytes);
    }

    Kernel kernel(parseLegacy(code).get(), "k");
    // Any status but zero is a failure; it is returned as text, with the kernel, instead of
    // running code that did not link.
    if (const ztSTATUS status = kernel.link(flags))
        return "status " + std::to_string(status) + "\n" + code;
    KernelArgument arguments[] = {memory};
    kernel.run(arguments);
    const std::vector<uint8_t> got = arguments[0].as<uint8_t>();
    // The empty string means success. Callers compare with "", so that on failure the message
    // itself gets printed.
    if (got == expected) return "";
    // The index is that of the whole buffer: byte 34 with shorts is component (34 - 32) / 2 = 1,
    // and an index below 32 means that an input was overwritten.
    return "byte " + std::to_string(std::ranges::mismatch(got, expected).in1 - got.begin()) +
           " differs\n" + code + kernel.listing();
}

// Formulas use different subsets of the three parameters, hence the attributes. A comma in the
// value must stand inside parentheses, as in std::min(a, b), or the preprocessor sees two
// arguments.
#define FORMULA(value)                                         \
    []([[maybe_unused]] int64_t a, [[maybe_unused]] int64_t b, \
       [[maybe_unused]] const Element& r) -> int64_t { return value; }

TEST(PackedKernels, ComputeEachComponent) {
    // Formulas give the exact value, and computesRight() cuts it to the type. MULHI takes the
    // upper half of the full product: 100 * 50 = 5000 for char, and 5000 >> 8 = 19. Divisors get
    // their lowest bit set, so none is zero. CMP.G leaves a mask, from which CMP.Z picks $a where
    // it is zero and CMP.NZ picks $b elsewhere, which gives the minimum. For SELMSB the shift
    // leaves just the top bit, or copies of it if signed, and any value but zero selects $b.
    const std::pair<std::string, Formula> cases[] = {
        {"MOV $r, $a", FORMULA(a)},
        {"MOV $r, $T(5)", FORMULA(5)},
        {"ADD $r, $a, $b", FORMULA(a + b)},
        {"ADD $r, $a, $T(3)", FORMULA(a + 3)},
        {"SUB $r, $a, $b", FORMULA(a - b)},
        {"MUL $r, $a, $b", FORMULA(a * b)},
        {"MUL $r, $a, $T(4)", FORMULA(a * 4)},
        {"MUL $c, $a, $b\n ADD $r, $c, $a", FORMULA(a * b + a)},
        {"MULHI $r, $a, $b", FORMULA(a * b >> 8 * r.bytes)},
        {"NEG $r, $a", FORMULA(-a)},
        {"ABS $r, $a", FORMULA(std::abs(a))},
        {"MIN $r, $a, $b", FORMULA(std::min(a, b))},
        {"MAX $r, $a, $T(9)", FORMULA(std::max<int64_t>(a, 9))},
        {"ADDSAT $r, $a, $b", FORMULA(clamped(a + b, r))},
        {"SUBSAT $r, $a, $b", FORMULA(clamped(a - b, r))},
        {"AND_BITWISE $r, $a, $T(15)", FORMULA(a & 15)},
        {"NOT_BITWISE $c, $a\n XOR_BITWISE $r, $c, $b", FORMULA(~a ^ b)},
        {"LSHIFT $r, $a, $T(3)", FORMULA(a * 8)},
        {"RSHIFT $r, $a, $T(2)", FORMULA(a >> 2)},
        {"OR_BITWISE $c, $b, $T(1)\n DIV $r, $a, $c", FORMULA(a / (b | 1))},
        {"OR_BITWISE $c, $b, $T(1)\n MOD $r, $a, $c", FORMULA(a % (b | 1))},
        {"DIV $r, $a, $T(4)", FORMULA(a / 4)},
        {"CMP.L $r, $a, $b", FORMULA(a < b ? -1 : 0)},
        {"CMP.EQ $r, $a, $b", FORMULA(a == b ? -1 : 0)},
        {"CMP.G $c, $a, $b\n CMP.Z $r, $c, $a\n CMP.NZ $r, $c, $b", FORMULA(std::min(a, b))},
        {"CMP.SELMSB $r, $a, $b\n CMP.SELMSB $r, $a, $a", FORMULA(a >> (8 * r.bytes - 1) ? b : a)},
        {"PARAM_CHAIN t20, $a, $b\n PARAM_CHAIN t21, t20, $a\n INTRINSIC $r, " +
             std::to_string(NUR_INTRIN_IMADLO0) + ", t21",
         FORMULA(a * b + a)},
        {"MOV $c, $T(100)\n ADD $r, $c, $T(100)", FORMULA(200)},
    };
    // Three components leave part of the register unused, and 16 / bytes fill it: sixteen chars or
    // eight shorts.
    for (const auto& [code, formula] : cases)
        for (const Element& element : kNarrow)
            for (uint32_t count : {3u, 16 / element.bytes}) {
                EXPECT_EQ(computesRight(code, element, element, count, formula), "");
            }
}

TEST(PackedKernels, ConvertBetweenAllWidths) {
    std::vector<Element> all(std::begin(kNarrow), std::end(kNarrow));
    all.insert(all.end(), std::begin(kWords), std::end(kWords));
    // Pairs of the same type are included, where the conversion must change nothing.
    for (const Element& from : all)
        for (const Element& to : all)
            for (uint32_t count : {2, 3, 4, 8, 16}) {
                // Both sides have to fit one register of 16 bytes: four chars to ints just fit,
                // while eight would need 32 bytes.
                if (count * std::max(from.bytes, to.bytes) > 16) continue;
                // Without saturation the low bytes remain: the int 300 becomes the uchar 44.
                EXPECT_EQ(computesRight("CONV $r, $a, $T", from, to, count, FORMULA(a)), "");
                // With it the value is clamped to the target type first, so the same 300 becomes
                // 255.
                EXPECT_EQ(
                    computesRight("CONV.SAT $r, $a, $T", from, to, count, FORMULA(clamped(a, r))),
                    "");
            }
}

// What the kernel leaves in the second half of 128 bytes, whose first half counts up from 1. The
// first uniform may hold data of another format than its type says.
std::vector<uint8_t> resultOf(const std::string& declarations, const std::string& code,
                              const std::string& head = kHead,
                              std::optional<uint32_t> format = std::nullopt,
                              uint32_t level = ztNURCG_FULL_LINKER) {
    useChip("full");
    const uint32_t flags = useKernelLevel(level);
    const LegacyShaderPtr program =
        parseLegacy(head + declarations + "\nkernel k(global data = u8.x) {\n" + code + "\nRET\n}");
    // Has to happen before the kernel is linked, and needs declarations that contain a uniform.
    if (format) (void)ztUNIFORM_SetFormat(program->uniforms[0], *format, 0);
    Kernel kernel(program.get(), "k");
    // Zeroed, so that the second half shows only what the kernel stores there.
    std::vector<uint8_t> memory(128);
    std::iota(&memory[0], &memory[64], 1);
    KernelArgument arguments[] = {memory};
    EXPECT_EQ(kernel.link(flags), ztSTATUS_OK);
    kernel.run(arguments);
    memory = arguments[0].as<uint8_t>();
    // A kernel's offset 64u becomes index 0 of the result.
    memory.erase(memory.begin(), memory.begin() + 64);
    while (!memory.empty() && !memory.back()) memory.pop_back();
    // Zeros at the end are gone, so an expectation must not end in one: the stored word 5 comes
    // back as the single byte 5.
    return memory;
}

// Expected bytes for inputs that count up: counting(34, 2, 32) is 34, 36 and so on up to 96. Sums
// wrap at 256.
std::vector<uint8_t> counting(uint8_t first, uint8_t step, uint32_t count) {
    std::vector<uint8_t> bytes;
    for (uint32_t i = 0; i < count; ++i) bytes.push_back(first + i * step);
    return bytes;
}

TEST(PackedKernels, SpanTwoRegisters) {
    // What lies behind the copy is still needed.
    EXPECT_EQ(resultOf(R"(variable short16_packed sum = t10
                          variable short16_packed b = t12
                          variable short16_packed c = t14
                          variable short16_packed a = t16)",
                       R"(LOAD t16.short.p16, u8.x, 0u
                          LOAD t12.short.p16, u8.x, 32u
                          COPY t14.short.p16, t12.short.p16, 32u
                          ADD t10.short.p16, t16.short.p16, t14.short.p16
                          STORE t10.short.p16, u8.x, 64u)"),
              counting(34, 2, 32));
    // Sixteen uchars fit one register, but as ushorts they take two, so both conversions cross the
    // boundary. The largest product, 16 * 3 = 48, still fits a byte.
    EXPECT_EQ(resultOf(R"(variable uchar16_packed a = t10
                          variable ushort16_packed b = t12
                          variable ushort16_packed c = t14
                          variable uchar16_packed sum = t16)",
                       R"(LOAD t10.uchar.p16, u8.x, 0u
                          CONV t12.ushort.p16, t10.uchar.p16, uchar
                          MUL t14.ushort.p16, t12.ushort.p16, ushort(3)
                          CONV t16.uchar.p16, t14.ushort.p16, ushort
                          STORE t16.uchar.p16, u8.x, 64u)"),
              counting(3, 3, 16));
}

TEST(PackedKernels, TakeTheirTypeFromTheirVariable) {
    // The LOAD and the ADD name only channels and no count, so that they mean eight components has
    // to come from the declarations. Two channels hold 8 bytes, and doubling 1 to 8 gives 2 to 16.
    EXPECT_EQ(resultOf(R"(variable uchar8_packed a = t10
                          variable uchar8_packed b = t11)",
                       R"(LOAD t10.uchar.xy, u8.x, 0u
                          ADD t11.uchar.xy, t10.uchar.xy, t10.uchar.xy
                          STORE t11.uchar.p8.xy, u8.x, 64u)"),
              counting(2, 2, 8));
}

// There the components lie close together, and in registers each has a word.
TEST(NarrowKernels, ReadTheirConstantsFromMemory) {
    // Just enough for the largest case: an offset of 4 and two vectors of four shorts, 4 + 2 * 8 =
    // 20 bytes.
    std::vector<uint8_t> memory(20);
    std::ranges::generate(memory, std::mt19937(1));
    // The same bytes are spelled as five unsigned words, because the head takes its constants as
    // whole numbers.
    std::string head = "kernels constants(";
    for (uint32_t i = 0; i < memory.size(); i += 4)
        head += (i ? ", " : "") + std::to_string(kWords[1].at(memory, i / 4));
    head += ")\n";
    for (const Element& element : kNarrow) {
        std::vector<uint8_t> expected(16);
        for (uint32_t i = 0; i < 4; ++i) {
            // Element of c[1]: the offset of 4 bytes is 4 / bytes elements and c[0] another four.
            // Chars start at element 8, which is byte 8, and shorts at element 6, which is byte
            // 12.
            const int64_t value = element.at(memory, 4 / element.bytes + 4 + i);
            // Four bytes of the 64-bit value, so a negative component arrives with its sign
            // extended to the whole word.
            std::memcpy(&expected[4 * i], &value, 4);
        }
        while (!expected.back()) expected.pop_back();
        const std::string word = element.isSigned ? "int4" : "uint4";
        for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_FULL_LINKER}) {
            // First the uniform has the narrow type itself and CONV widens it.
            EXPECT_EQ(resultOf("uniform " + element.name + "4 c[2] flags(0x20) offset(4)",
                               "CONV i10, c[1], " + element.name + "\nSTORE i10, u8.x, 64u", head,
                               std::nullopt, level),
                      expected)
                << element.name << level;
            // Then it is declared with words and only its format says that the data is narrow. The
            // plain MOV must give the same values as the conversion above.
            EXPECT_EQ(resultOf("uniform " + word + " c[2] flags(0x20) offset(4)",
                               "MOV i10, c[1]\nSTORE i10, u8.x, 64u", head, element.format, level),
                      expected)
                << element.name << level;
        }
    }
}

// The first two have the same low word and differ in the upper one: the int is extended by its
// sign, the uint by zeros. A modifier takes the absolute value before it negates, so -|long(-5)|
// is -5. The last value exceeds 32 bits and needs both words.
const std::pair<const char*, int64_t> kConstantsOfLongs[] = {{"int(-256)", -256},
                                                             {"uint(4294967040)", 0xffffff00},
                                                             {"long(-3)", -3},
                                                             {"-|long(-5)|", -5},
                                                             {"|long(-6)|", 6},
                                                             {"-long(-7)", 7},
                                                             {"ulong(81985529216)", 81985529216}};

// Without the zeros at the end, as resultOf() gives them.
std::vector<uint8_t> bytesOf(int64_t value) {
    // Only zeros at the end go: 0xffffff00 becomes the four bytes 0, 255, 255, 255, and 6 becomes
    // a single byte.
    std::vector<uint8_t> bytes(8);
    std::memcpy(bytes.data(), &value, 8);
    while (!bytes.empty() && !bytes.back()) bytes.pop_back();
    return bytes;
}

TEST(LongKernels, StoreConstantsOfAllWidths) {
    // The store writes eight bytes even where the constant is an int or a uint, so the upper word
    // shows whether it was widened correctly.
    for (const auto& [text, value] : kConstantsOfLongs)
        for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_FULL_LINKER})
            EXPECT_EQ(
                resultOf("", std::string("ADD u9.x, u8.x, 64u\nSTORE1 t12.long.x, u9.x, ") + text,
                         kHead, std::nullopt, level),
                bytesOf(value))
                << text << " at level " << level;
}

TEST(LongKernels, CombineWithConstantsOfAllWidths) {
    // The first eight bytes that resultOf() puts in memory, 1 to 8, read as a little-endian long.
    // It must change along with that filling.
    constexpr int64_t kLoaded = 0x0807060504030201;
    for (const auto& [text, value] : kConstantsOfLongs)
        for (const auto& [opcode, expected] :
             {std::pair{"AND", kLoaded & value}, {"OR", kLoaded | value}, {"XOR", kLoaded ^ value}})
            for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_FULL_LINKER}) {
                EXPECT_EQ(resultOf("",
                                   std::string("LOAD t10.long.x, u8.x, 0u\n") + opcode +
                                       "_BITWISE t12.long.x, t10.long.x, " + text +
                                       "\nSTORE t12.long.x, u8.x, 64u",
                                   kHead, std::nullopt, level),
                          bytesOf(expected))
                    << opcode << " " << text << " at level " << level;
            }
}

TEST(PackedKernels, ConvertToFloatsAndBack) {
    // The bytes 1 to 4 become 100, 200, 300 and 400 as floats, and the last two saturate to 255.
    EXPECT_EQ(resultOf("", R"(LOAD t10.uchar.p4.x, u8.x, 0u
                          CONV t11, t10.uchar.p4.x, uchar
                          MUL t12, t11, 100.0
                          CONV.SAT t13.uchar.p4.x, t12, float
                          STORE t13.uchar.p4.x, u8.x, 64u)"),
              (std::vector<uint8_t>{100, 200, 255, 255}));
}

TEST(PackedKernels, GoThroughCalls) {
    // The second call gets the result of the first, by way of t11, so the bytes are doubled twice:
    // 1 becomes 4 and 16 becomes 64. A call that was dropped or fed the old argument would leave
    // them at twice the input.
    EXPECT_EQ(resultOf(R"(variable uchar16_packed x = t20
                          variable uchar16_packed y = t21
                          function twice(in t20.uchar, out t21.uchar) {
                              ADD t21.uchar.p16, t20.uchar.p16, t20.uchar.p16
                              RET
                          })",
                       R"(LOAD t10.uchar.p16, u8.x, 0u
                          MOV t20.uchar.p16, t10.uchar.p16
                          CALL twice
                          MOV t11.uchar.p16, t21.uchar.p16
                          MOV t20.uchar.p16, t11.uchar.p16
                          CALL twice
                          MOV t12.uchar.p16, t21.uchar.p16
                          STORE t12.uchar.p16, u8.x, 64u)"),
              counting(4, 4, 16));
}

TEST(VisionKernels, ReachTheMachineCodeWhereverTheChipTakesAnImageFrom) {
    // The rounds differ in one chip feature, which decides whether the load may name a register
    // for its image or needs a constant.
    for (const bool readsRegisters : {false, true}) {
        TZC_HW_CONFIG chip = useChip("full");
        setChipFeature(chip, TZC_HW_VISION_INSTS, true);
        setChipFeature(chip, TZC_HW_IMAGE_ANY_SOURCE, readsRegisters);
        const uint32_t flags = useKernelLevel(ztNURCG_FULL_LINKER);
        // The bodies of the intrinsic functions hold nothing but RET, so the instructions expected
        // below can come only from the calls to them. Each COPY of 32 bytes fills two registers
        // with an image, u20 and u30 onwards. The first read adds 1 to both coordinates, the
        // second swaps them without a sum.
        const LegacyShaderPtr program = parseLegacy(kHead + R"(
        variable image2d_t from = t20
        variable int2 at = t22
        variable uchar16_packed row = t23
        variable uchar16_packed a = t24
        variable uchar16_packed b = t25
        variable short4_packed sums = t26
        variable ushort8_packed c = t27
        variable ushort8_packed d = t28
        variable image2d_t to = t30
        variable int2 place = t32
        variable short4_packed texels = t33
        function kex_intrinsic_vx_read_image__a(in u20, in i22.xy, out t23.uchar) {
            RET
        }
        function kex_intrinsic_vx_DP4x4__a(in t24.uchar, in t25.uchar, out t26.short.xy) {
            RET
        }
        function kex_intrinsic_vx_DP2x8__a(in t27.ushort, in t28.ushort, out t29.short.xy) {
            RET
        }
        function kex_intrinsic_vx_write_image__a(in u30, in i32.xy, in t33.short.xy) {
            RET
        }
        kernel k(image2d_t source = u8, image2d_t target = u10, int2 where = i12.xy) {
            COPY u20, uniform.uint(0), 32u
            ADD i22.xy, i12.xy, 1
            CALL kex_intrinsic_vx_read_image__a
            MOV t24.uchar.p16, t23.uchar.p16
            MOV t25.uchar.p16, t23.uchar.p16
            CALL kex_intrinsic_vx_DP4x4__a
            MOV t27.ushort.p8, t23.ushort.p8
            MOV t28.ushort.p8, t23.ushort.p8
            CALL kex_intrinsic_vx_DP2x8__a
            ADD t26.short.p4.xy, t26.short.p4.xy, t29.short.p4.xy
            COPY u30, uniform.uint(1), 32u
            MOV i32.xy, i12.xy
            MOV t33.short.p4.xy, t26.short.p4.xy
            CALL kex_intrinsic_vx_write_image__a
            MOV i22.xy, i12.yx
            CALL kex_intrinsic_vx_read_image__a
            MOV t33.short.p4.xy, t23.short.p4.xy
            CALL kex_intrinsic_vx_write_image__a
            RET
        })");
        Kernel kernel(program.get(), "k");
        ASSERT_EQ(kernel.link(flags), ztSTATUS_OK);
        // No evaluator knows these instructions. The sum has become the offset (1, 1) of the load.
        const std::string listing = kernel.listing();
        // Has to agree with the feature set above: any register if the chip can read one there,
        // else the constant c0.
        const std::string image = readsRegisters ? "r[0-9]" : "c0";
        // The range 0 to 15 covers the sixteen components of row.
        EXPECT_THAT(listing,
                    ContainsRegex("img_load.zemi.u8 +r..\\{0, 15\\}, " + image + ", +....., +33"));
        EXPECT_THAT(listing, ContainsRegex("vx_dp4x4.*s16 .* c5-8"));
        EXPECT_THAT(listing, ContainsRegex("vx_dp2x8.* c[0-9]"));
        // Four shorts, components 0 to 3, as texels is declared.
        EXPECT_THAT(listing, ContainsRegex("img_store.sat.zemi.s16.\\{0, 3\\}"));
    }
}

// Some take no more than seven components, or write only unsigned ones.
TEST(VisionKernels, EachFunctionReachesTheMachineCode) {
    TZC_HW_CONFIG chip = useChip("full");
    setChipFeature(chip, TZC_HW_VISION_INSTS, true);
    const uint32_t flags = useKernelLevel(ztNURCG_FULL_LINKER);
    // Each pair holds the part of the function's name that goes into the kernel text and the
    // instruction's name in the listing, without its vx_ prefix.
    for (const auto& [function, inst] : {
             std::pair{"AbsDiff", "abs_diff"},
             {"IAdd", "iadd"},
             {"IAccSq", "iacc_sq"},
             {"Lerp", "lerp"},
             {"Filter", "filter"},
             {"MagPhase", "mag_phase"},
             {"MulShift", "mul_shift"},
             {"DP16x1", "dp16x1"},
             {"DP8x2", "dp8x2"},
             {"DP4x4", "dp4x4"},
             {"DP2x8", "dp2x8"},
             {"Clamp", "clamp"},
             {"BiLinear", "bi_linear"},
             {"SelectAdd", "select_add"},
             {"AtomicAdd", "atomic_add"},
             {"BitExtract", "bit_extract"},
             {"BitReplace", "bit_replace"},
         }) {
        // The @ stands in the declaration and in the call, and both must become the same name. All
        // functions share one signature, so its types have to suit every one of them.
        const std::string text = kHead + R"(
        variable uchar4_packed a = t20
        variable short8_packed b = t21
        variable ushort8_packed c = t22
        variable ushort8_packed d = t23
        function kex_intrinsic_vx_@__a(in t20.uchar.x, in t21.short, in t22.ushort, out t23.ushort) {
            RET
        }
        kernel k(global data = u8.x) {
            LOAD t20.uchar.p4.x, u8.x, 0u
            LOAD t21.short.p8, u8.x, 16u
            LOAD t22.ushort.p8, u8.x, 32u
            CALL kex_intrinsic_vx_@__a
            STORE t23.ushort.p8, u8.x, 48u
            RET
        })";
        const LegacyShaderPtr program =
            parseLegacy(std::regex_replace(text, std::regex("@"), function));
        Kernel kernel(program.get(), "k");
        // Ends the whole test at the first function that does not link, so the name is added to
        // tell which it was.
        ASSERT_EQ(kernel.link(flags), ztSTATUS_OK) << function;
        // The kernel is never run; that the instruction appears in the listing is all that is
        // checked.
        EXPECT_THAT(kernel.listing(), testing::HasSubstr(std::string("vx_") + inst));
    }
}

}  // namespace
