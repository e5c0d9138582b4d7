// Every pattern of the table, for its meaning: the machine code does what the ztSL code says.
#include "bed/seeds.h"
#include "hep_test.h"
#include "pattern_case.h"

using namespace tzc;

namespace {

using Rows = std::span<const ztCG_PATTERN_ROW>;

bool has(Rows rows, std::initializer_list<uint32_t> opcodes) {
    return std::ranges::any_of(rows,
                               [&](auto& row) { return std::ranges::count(opcodes, row.opcode); });
}

// Nothing fixes what these compute, so their code only has to be well formed. The slice of an image
// is its number in one evaluator and its address in the other, and a nop gathers nothing.
bool hasMeaning(Rows matched, Rows emitted) {
    return !has(matched, {ztSL_ADDLO, ztSL_MULLO, ztSL_PRE_DIV, ztSL_NORM_MUL, ztSL_NORM_DP2,
                          ztSL_NORM_DP3, ztSL_NORM_DP4, ztSL_MOVA, ztSL_UNPACK, ztSL_TEXU,
                          ztSL_TEXU_LOD, ztSL_TEXPCF, ztSL_IMAGE_OFFSET}) &&
           !has(emitted, {MC_OP_IMG_LOAD_3D, MC_OP_IMG_STORE_3D, MC_OP_IMG_ADDR_3D}) &&
           !(matched[0].opcode == ztSL_TEXGATHER && emitted[0].opcode == MC_OP_NOP);
}

// What can be said of code that does not run: a result that is indexed is written so.
std::string complaintAbout(const Generated& generated, const ztSL_INSTRUCTION& last) {
    const auto indexedWrites = std::ranges::count_if(
        generated.code, [](auto& inst) { return mcGet(inst, mcField::kDestRelative) != 0; });
    // One of them fills the result beforehand.
    const bool losesIndex = sl::roleOf(last) == sl::Role::Written && last.target.indexMode &&
                            indexedWrites < 2 && last.opcode != ztSL_MOVA &&
                            generated.text().find("nop") == std::string::npos;
    return losesIndex ? "the index is lost\n" + generated.text() : generated.complaint();
}

bool takes(const ztCG_PATTERN_ROW* pattern, const PatternCase& drawn) {
    const Generated generated(drawn.shader());
    return !generated.status && generated.patternAt(drawn.start) == pattern;
}

// False when the case says nothing about this pattern.
bool check(Rows matched, bool mustRun, const PatternCase& drawn, std::string* wrong) {
    ztSHADER* copy;
    EXPECT_EQ(ztSHADER_Construct(drawn.shader()->type, &copy), ztSTATUS_OK);
    const LegacyShaderPtr owner(copy);
    EXPECT_EQ(ztSHADER_Copy(copy, drawn.shader()), ztSTATUS_OK);
    const EvalResult expected = evaluate(copy, drawn.input);
    if (mustRun && !expected.error.empty()) return false;
    Generated generated(copy);
    const bool isTaken = generated.patternAt(drawn.start) == matched.data();
    hepTestCaptureConsole();
    const ztSTATUS status = generated.generate();
    hepTestTakeConsole();
    // The chip may lack what the code around it, or what is left of the pattern, needs.
    uint32_t next = generated.codegen.currentInstruction;
    while (next < copy->codeCount && copy->code[next].opcode == ztSL_NOP) ++next;
    if (status == ztSTATUS_FAILED && next < copy->codeCount && !generated.patternAt(next))
        return false;
    *wrong = mustRun  ? generated.difference(expected, drawn.input, drawn.start % 2)
             : status ? "status " + std::to_string(status) + dumpCode(copy)
                      : complaintAbout(generated, copy->code[drawn.start + matched.size() - 1]);
    return isTaken;
}

// How often the pattern was taken.
uint32_t tryPattern(Rows matched, Rows emitted, uint32_t seed) {
    constexpr uint32_t kShapes = 2, kDetails = 16, kMostTries = 20000;
    uint32_t taken = 0, shapes = 0;
    for (uint32_t shape = seed * kMostTries + 1;
         shape <= (seed + 1) * kMostTries && shapes < kShapes; ++shape) {
        const uint32_t scattered = shape * 2654435761u >> 1;
        if (!takes(matched.data(), PatternCase(matched, scattered, std::nullopt))) continue;
        const uint32_t before = taken;
        for (uint32_t details = 0; details < kDetails; ++details) {
            std::string wrong;
            const PatternCase drawn(
                matched, scattered,
                details ? std::optional(scattered + details * 7919) : std::nullopt);
            taken += check(matched, hasMeaning(matched, emitted), drawn, &wrong);
            if (wrong.empty()) continue;
            ADD_FAILURE() << wrong;
            return 1;
        }
        shapes += taken > before;
    }
    return taken;
}

struct Pattern {
    std::string name;
    Rows matched, emitted;
};

std::vector<Pattern> patternsOf(uint32_t opcode) {
    std::vector<Pattern> patterns;
    for (Rows list = _ztCG_Patterns(opcode); !list.empty();) {
        const Rows matched = list.first(list[0].index);
        const Rows emitted = list.subspan(matched.size(), -list[matched.size()].index);
        list = list.subspan(matched.size() + emitted.size());
        patterns.push_back({sl::opcodeInfo(opcode).name + (" " + std::to_string(patterns.size())),
                            matched, emitted});
    }
    return patterns;
}

// Calls and returns run in the random programs. No application is listed for the workarounds, and
// the rest wait for the position in dual-16 code, which has a test of its own, for a chip without
// integers or for saturating floats, which the language lacks.
const std::set<std::string> kNotTaken = {"NORM 0", "NORM 1",   "NORM 2",  "DP3 4", "MAX 1",
                                         "MAX 2",  "MIN 1",    "MIN 2",   "TAN 2", "F2I 1",
                                         "F2I 2",  "ADDSAT 1", "SUBSAT 1"};

class Patterns : public testing::TestWithParam<uint32_t> {};

TEST_P(Patterns, MeanWhatTheyMatch) {
    TZC_HW_CONFIG chip = useChip("full");
    // Else the linker writes divisions out, or splits them into their channels.
    setChipFeature(chip, TZC_HW_INT32_DIV, true);
    setChipFeature(chip, TZC_HW_INT_DIV, true);
    useLevel(ztNURCG_LEGACY);
    for (uint32_t opcode = GetParam(); opcode < ztSL_OPCODE_COUNT; opcode += 4) {
        for (const auto& [name, matched, emitted] : patternsOf(opcode)) {
            if (kNotTaken.contains(name) || mcIsAny(opcode, ztSL_CALL, ztSL_RET)) continue;
            SCOPED_TRACE(name);
            for (const uint32_t seed : seeds(1)) EXPECT_GT(tryPattern(matched, emitted, seed), 0u);
        }
    }
}
INSTANTIATE_TEST_SUITE_P(Quarter, Patterns, testing::Range(0u, 4u));

TEST(Workarounds, MeanWhatTheyMatch) {
    const struct {
        uint32_t opcode, number;
        const char* code;
    } cases[] = {
        {ztSL_DP3, 4, "DP3 t1, a, b"}, {ztSL_MAX, 1, "MAX i1, n, 2"}, {ztSL_MAX, 2, "MAX t1, a, b"},
        {ztSL_MIN, 1, "MIN i1, n, 2"}, {ztSL_MIN, 2, "MIN t1, a, b"}, {ztSL_TAN, 2, "TAN t1, a"},
    };
    useChip("es3");
    useLevel(ztNURCG_LEGACY);
    for (const auto& [opcode, number, code] : cases) {
        const LegacyShaderPtr shader = parseLegacy(R"(fragment
            uniform float4 a = (0.25, -1.0, 2.25, 4.0)
            uniform float4 b = (1.0, -2.0, 0.5, 8.0)
            uniform int4 n = (-1, 2, 3, 0)
            output float4 o = t1
            )" + std::string(code));
        const EvalResult expected = evaluate(shader.get());
        Generated generated(shader.get());
        EXPECT_EQ(generated.generate(patternsOf(opcode).at(number).matched.data()), ztSTATUS_OK);
        EXPECT_EQ(generated.difference(expected, {}), "");
    }
}

}  // namespace
