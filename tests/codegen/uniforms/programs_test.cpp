// Two stages that share some of their uniforms are linked for chips with few constant registers,
// and run from what a driver writes.
#include <random>

#include "bed/program/linked.h"
#include "bed/seeds.h"
#include "hwpass/fixture.h"
#include "link/stage_text.h"
#include "support/dumper.h"
#include "tzc/nur/shader.h"

namespace {

// Builds pairs of vertex and fragment shader texts that crowd the constant registers, links each
// pair for a chip with a chosen register count and checks the outcome. chipFor sets the limits and
// crowdedProgram makes random texts, while the smaller texts are put together in the tests. Where
// a link should succeed, linksRight must return an empty string; one test expects a failure status
// from LinkedProgram instead. A stage's declarations and code grow side by side, because one
// uniform may go into both stages.
struct Stage {
    std::string declarations = "vec4 global sum; int global i;\n";
    std::string code;
};

// More than 64 registers in each stage, of every width; some have their values beforehand.
std::vector<std::string> crowdedProgram(uint32_t seed) {
    std::mt19937 random(seed);
    // Plain modulo on mt19937 gives the same program for a seed with every standard library, which
    // the std distributions do not promise. Adding or reordering a draw changes all later ones.
    const auto below = [&](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
    constexpr const char* kTypes[] = {"float", "vec2", "vec3", "vec4"};
    constexpr const char* kChannels[] = {".x", ".xy", ".xyz", ".xyzw"};
    Stage stages[2];
    for (uint32_t k = 0; k < 24; ++k) {
        // The first eight arrays are vec4[8], so 8 * 8 = 64 registers are there whatever the seed;
        // the other sixteen vary.
        const uint32_t width = k < 8 ? 3 : below(4), length = k < 8 ? 8 : 1 + below(8);
        const std::string name = "u" + std::to_string(k), type = kTypes[width];
        std::string values;
        if (width == 0 && below(2)) {
            for (uint32_t n = 0; n < length; ++n) {
                values += (n ? ", float(" : " = {float(") + std::to_string(below(99)) + ".1)";
            }
            values += "}";
        }
        // A bit mask: 1 is the vertex stage, 2 the fragment stage, 3 both. The text is built from
        // the same type, length, binding and values for both, so a shared uniform is declared
        // alike.
        const uint32_t users = k < 8 ? 3 : 1 + below(3);
        for (uint32_t s = 0; s < 2; ++s) {
            if (!(users >> s & 1)) continue;
            stages[s].declarations += type + "[" + std::to_string(length) +
                                      "] uniform hp layout(binding=" + std::to_string(k) + ") " +
                                      name + values + ";\n";
            // The index i lies in 0..3, so it is used only on arrays of at least four elements.
            // Otherwise the index is constant, and for the first eight arrays it is the last
            // element, 7.
            const std::string read =
                length > 3 && below(2) ? "i" : std::to_string(k < 8 ? length - 1 : below(length));
            const std::string sum = std::string("sum") + kChannels[width];
            // Scaling the old sum by 0.7 before each addition makes the result depend on which
            // value was read at which step, and keeps it from growing without bound.
            stages[s].code +=
                "MAD " + sum + ", sum, 0.7, " + type + " " + name + "[" + read + "]\n";
        }
    }
    // The index comes from a stage input, so it is not a constant in the text; the AND keeps it in
    // 0..3.
    const auto start = [](const std::string& from) {
        return "MOV sum, " + from + "\nCONVERT i, " + from + ".x\nAND_BITWISE i, i, 3\n";
    };
    // The vertex sum reaches the fragment stage through v and starts its sum, so a wrong uniform
    // in either stage can show in the color.
    return {
        withMain("ES30:vertex\nlevel 2\nvec4 in layout(location=0) place; vec4 out gl_Position;"
                 "vec4 out flat hp v;" +
                     stages[0].declarations,
                 start("place") + stages[0].code + "MOV v, sum\nMOV gl_Position, place"),
        withMain("ES30:fragment\nlevel 2\nvec4 in flat hp v; vec4 out layout(location=0) color;" +
                     stages[1].declarations,
                 start("v") + stages[1].code + "MOV color, sum")};
}

TZC_HW_CONFIG chipFor(const char* name, uint32_t regCount, std::initializer_list<uint32_t> added) {
    TZC_HW_CONFIG chip = useChip(name);
    // Features go in before the query below, so that one passed in added counts there too.
    for (uint32_t feature : added) setChipFeature(chip, feature, true);
    std::ranges::fill(chip.caps.stageConstRegCount, regCount);
    chip.caps.unifiedConstCount = 2 * regCount;
    if (tzcHW_HasFeature(&chip, TZC_HW_UNIFIED_CONST_REGS)) chip.caps.constRegCount = 2 * regCount;
    return chip;
}

// Each stage has room for its own, but not the registers that they share. What the driver sets by
// itself cannot move, so then the other stage must make room.
TEST(UniformsOfPrograms, MoveFromTheStageThatHasMost) {
    TZC_HW_CONFIG chip = chipFor("unified", 48, {TZC_HW_UNIFORM_BLOCKS});
    // Each stage may still hold 48, but both together only 20, while every case declares 22 vec4.
    chip.caps.unifiedConstCount = chip.caps.constRegCount = 20;
    const auto sumOf = [](const std::string& result, uint32_t count, const std::string& name) {
        return numbered(count, "ADD " + result + ", " + result + ", " + name + "#");
    };
    const std::string ofDriver = " flags(" +
                                 std::to_string(NUR_SYMFLAG_ENABLED | NUR_SYMFLAG_STATICALLY_USED |
                                                NUR_UNIFLAG_USED | NUR_SYMFLAG_BUILTIN) +
                                 ")";
    // Only the vertex uniforms take these flags. With 12 from the driver, the fragment stage has
    // to give way although it has just 10.
    const struct {
        uint32_t count;
        std::string flags;
        uint32_t compileFlags;
    } cases[] = {{3, "", 0},
                 {19, "", 0},
                 {12, ofDriver, 0},
                 {3, "", TZC_COMPILE_ROBUST_ACCESS},
                 {12, "", TZC_COMPILE_ROBUST_ACCESS}};
    for (const auto& [count, flags, compileFlags] : cases) {
        const std::string vertex = numbered(count, "vec4 uniform hp u#" + flags + ";"),
                          fragment = numbered(22 - count, "vec4 uniform hp w#;");
        EXPECT_EQ(
            linksRight({vertexText(vertex + "vec4 out hp v;",
                                   "MOV v, place\n" + sumOf("v", count, "u"), "ES30"),
                        fragmentText(fragment + "vec4 in hp v;",
                                     "MOV color, v\n" + sumOf("color", 22 - count, "w"), "ES30")},
                       {.chip = chip, .flags = compileFlags, .runs = 1}),
            "")
            << count << flags << compileFlags;
    }
}

// What both read has one place for both.
TEST(UniformsOfPrograms, LieWithinTheRegistersOfEachStage) {
    // Reads the last element of each array, so all 30 + 10 = 40 registers count.
    const auto sumOf = [](const std::string& result, const std::string& from) {
        return "MOV sum, " + from + "\nADD sum, sum, vec4 u[29]\nADD sum, sum, vec4 w[9]\nMOV " +
               result + ", sum";
    };
    // Ends in an open "vec4 " that each stage completes with its own out or in declaration of v.
    const std::string uniforms =
        "vec4[30] uniform hp u; vec4[10] uniform hp w; vec4 global sum; vec4 ";
    // The 40 registers exceed the limit of 36 in the fragment stage, then in the vertex stage,
    // then in neither.
    for (const auto& [vertexCount, fragmentCount] : {std::pair(64, 36), {36, 64}, {64, 64}}) {
        TZC_HW_CONFIG chip = chipFor("full", vertexCount, {TZC_HW_UNIFORM_BLOCKS});
        chip.caps.stageConstRegCount[NUR_ShaderKind_GetStageIndex(NUR_SHADER_FRAGMENT)] =
            fragmentCount;
        EXPECT_EQ(linksRight({vertexText(uniforms + "out hp v;", sumOf("v", "place"), "ES30"),
                              fragmentText(uniforms + "in hp v;", sumOf("color", "v"), "ES30")},
                             {.chip = chip, .runs = 1}),
                  "")
            << vertexCount;
    }
}

TEST(UniformsOfPrograms, FitOrMoveToMemory) {
    const TZC_HW_CONFIG chips[] = {
        chipFor("full", 24, {}),
        chipFor("full", 48, {TZC_HW_B0_REGISTER}),
        chipFor("unified", 24, {TZC_HW_UNIFORM_BLOCKS}),
        chipFor("unified", 250, {}),
        chipFor("small", 250, {}),
    };
    for (const uint32_t seed : seeds(15)) {
        const std::vector<std::string> texts = crowdedProgram(seed);
        // Five chips and a flag on every third seed share no factor, so fifteen consecutive seeds
        // pair each chip with the flag on and off. Seed 7, for one, takes chips[2] with robust
        // access.
        const uint32_t flags = seed % 3 == 1 ? uint32_t{TZC_COMPILE_ROBUST_ACCESS} : 0;
        const CompileSetup setup = {
            .chip = chips[seed % std::size(chips)], .flags = flags, .runs = 1};
        EXPECT_EQ(linksRight({texts[0], texts[1]}, setup), "") << seed;
    }
}

TEST(UniformsOfPrograms, TooManyForAChipWithoutBlocksAreRefused) {
    // Any seed would do, since the 64 registers of the first eight arrays already exceed 24 per
    // stage.
    const std::vector<std::string> texts = crowdedProgram(0);
    for (const char* name : {"small", "unified"}) {
        const LinkedProgram program({texts[0], texts[1]}, {.chip = chipFor(name, 24, {})});
        EXPECT_EQ(program.status, tzcERR_ErrToStatus(TZC_ERR_NOT_FOUND))
            << name << program.complaint;
    }
}

// What does not fit into one set of registers for both still fits stage by stage.
TEST(UniformsOfPrograms, MayFillTheRegistersOfEachStage) {
    // The names differ, so nothing is shared: 40 registers per stage fit into 64, but the 80 of
    // both would not.
    const auto stage = [](const std::string& head, const std::string& name, const char* result) {
        return withMain(head + "vec4[40] uniform hp " + name + "; vec4 global sum;",
                        "MOV sum, vec4 " + name + "[39]\nADD sum, sum, vec4 " + name + "[1]\nMOV " +
                            result + ", sum");
    };
    const TZC_HW_CONFIG chip =
        chipFor("full", 64, {TZC_HW_FIXED_CONST_ALLOC, TZC_HW_SAMPLERS_FROM_BOTTOM});
    EXPECT_EQ(linksRight({stage("ES30:vertex\nlevel 2\nvec4 out gl_Position;", "a", "gl_Position"),
                          stage("ES30:fragment\nlevel 2\nvec4 out layout(location=0) color;", "b",
                                "color")},
                         {.chip = chip}),
              "");
}

}  // namespace
