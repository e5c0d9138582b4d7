// The optimiser inside whole links, with options that the usual flags leave off. The chip's results
// are compared with those of the unlinked stages.
#include <limits>
#include <random>
#include <set>

#include "bed/nur/passes.h"
#include "bed/refusal.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "legacy/link/random_programs.h"
#include "legacy/opt/optimize.h"

namespace {

using LegacyOptimizerInLinks = LegacyOptimizerTest;

// Whether the stages are too long for the small chip even when nothing is inlined or unrolled.
bool outgrowsSmallChip(const std::function<void(LegacyProgram&)>& build, uint32_t flags) {
    constexpr uint32_t kRoomy = 1024;
    // The chip has to be chosen first, since the limits changed below are those of the chip in
    // use.
    useChip("small");
    ztHW_CAPS& caps = *ztGetHWCaps();
    // The true size of the area is kept for the comparison at the end. With the raised limits the
    // link can finish, and the length can be counted instead of being refused.
    const uint32_t area = std::exchange(caps.instStateAreaSize, kRoomy);
    caps.vsInstLimit = caps.psInstLimit = kRoomy;
    const PassOptionText noUnrolling("-LOOP:off");
    // The caller's inline level is cleared before inlining is forbidden, so that the two do not
    // mix. The other flags stay as in the link that was refused.
    flags = useLevel(ztNURCG_FULL_LINKER) | (flags & ~ztLINK_INLINE_MASK) | ztLINK_NO_INLINE;
    LegacyProgram program;
    // The hints are read only after a link that succeeded. One that fails even with this much room
    // counts as false, so the refusal is not excused by length.
    build(program);
    return program.link(flags) == ztSTATUS_OK &&
           program.state.hints->vsInstCount + program.state.hints->psInstCount > area;
}

TEST_F(LegacyOptimizerInLinks, WithAnyOptions) {
    // The two zeros make a third of the draws add no inline flag.
    constexpr uint32_t kInlineLevels[] = {0, 0, ztLINK_NO_INLINE, 0x100000, 0x400000, 0x800000};
    uint32_t refused = 0;
    for (const uint32_t seed : seeds(30)) {
        std::mt19937 random(seed);
        const Road& road = kRoads[random() % kRoads.size()];
        for (const uint32_t word : {ztOPTION_PACK_REGISTERS, ztOPTION_PACK_VARYING,
                                    ztOPTION_INLINER, ztOPTION_CREATE_DEFAULT_UBO,
                                    ztOPTION_UPLOAD_UBO, ztOPTION_SPLIT_MAD, ztOPTION_NO_IMMEDIATE})
            options[word] = random() % 2;
        // Which no chip without them obeys.
        options[ztOPTION_FORCE_IMMEDIATE] = road.has(TZC_HW_IMMEDIATES) && random() % 2;
        // Flipping bits instead of setting them lets a feature that is on be turned off, and
        // leaves the rest of the word alone.
        options[ztOPTION_FEATURES] ^=
            random() & (ztFEATURE_OWN_TEMPS_FOR_COPIES | ztFEATURE_NO_CONST_MOV_PATTERN |
                        ztFEATURE_ALTERNATIVE_LINK_STEP);
        // Half of the seeds take the folding of load-time constants away. One in eight asks for
        // reduced optimisation.
        const uint32_t withoutFlags = random() % 2 ? 0 : ztLINK_FOLD_LTC;
        const uint32_t flags = (random() % 8 ? 0 : ztLINK_REDUCED_OPTIMIZE) |
                               kInlineLevels[random() % std::size(kInlineLevels)];
        const std::vector<std::string> texts = randomPair(seed, road, 25);
        // The texts are parsed anew at each call, because a program takes over the shaders it is
        // given and this may be called for two links of the same seed.
        const auto build = [&](LegacyProgram& program) {
            for (const std::string& text : texts) {
                LegacyShaderPtr shader = parseLegacy(text);
                shader->defaultUBO = 1;
                program.add(std::move(shader));
            }
        };
        // The verdict is empty when all is well. The space after the number in the prefixes tested
        // below matters: "status -16" alone would also accept a status such as -160.
        const std::string verdict = legacyLinksRight(build, {.chip = road.chip,
                                                             .level = road.level,
                                                             .withFlags = flags,
                                                             .withoutFlags = withoutFlags});
        // Code may be too long for a chip, and the older generator spills no register.
        const bool doesNotFit =
            verdict.starts_with("status -1016 ") ||
            (verdict.starts_with("status -16 ") &&
             (road.level < 2 || (road.chip == "small" && outgrowsSmallChip(build, flags))));
        // Eight programs that do not fit are passed over. The ninth goes on to the check below and
        // fails there, so the test cannot pass by having most of its programs refused.
        if (doesNotFit && ++refused <= 8) continue;
        ASSERT_EQ(verdict, "") << seed << ", " << road.name() << ", flags " << std::hex << flags;
    }
}

// Whether a driver computes what depends on uniforms alone, or the chip.
TEST_F(LegacyOptimizerInLinks, LoadTimeConstantsAreWhatTheChipComputes) {
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    // Each pair holds u and v, and their components meet one by one. In the second pair u / v
    // gives 0 / 0, infinity / infinity, -1 / -0 and 3e38 / 1e-3, which is too large for a float.
    // In the third, -1e-20 * 1e-20 is too small for a normal float.
    const std::array<float, 4> values[][2] = {
        {{0, -2.5f, kInfinity, 1e-30f}, {-3, 0, 0.75f, -kInfinity}},
        {{0, kInfinity, -1, 3e38f}, {0, kInfinity, -0.0f, 1e-3f}},
        {{-1e-20f, 1e-20f, 2, -7}, {1e-20f, 1e30f, 3, 0.5f}},
    };
    for (const char* code :
         {"DIV t2, u, v", "DIV t2, v, u", "DIV t2, 1.0, u", "MUL t3, u, v\nADD t2, t3, u",
          "MUL t3, u, v\nMUL t2, t3, v", "SUB t3, u, v\nDIV t4, t3, v\nMAX t2, t4, -1.0",
          "RCP t3, v\nSIGN t2, t3"}) {
        // All of the tested code reads only uniforms and numbers. The last MUL brings in the
        // varying c, so the result still depends on something that no driver can compute ahead.
        const std::string fragment =
            "fragment client(3) version(1, 1)\nattribute float4 c\nuniform float4 u\nuniform "
            "float4 v\n"
            "output float4 color = t1\n" +
            std::string(code) + "\nMUL t1, t2, c";
        for (const Road& road : kRoads) {
            // Both ways have to agree with the unlinked stages: with the folding of load-time
            // constants and without it.
            for (const uint32_t withoutFlags : {0u, uint32_t{ztLINK_FOLD_LTC}}) {
                LegacySetup setup = {.chip = road.chip,
                                     .level = road.level,
                                     .withoutFlags = withoutFlags,
                                     .runs = 1};
                for (const auto& [u, v] : values) {
                    // The inputs are passed as raw words, which keeps the sign of -0 and the
                    // infinities exactly.
                    const auto wordsOf = [](const std::array<float, 4>& numbers) {
                        const auto words = std::bit_cast<std::array<uint32_t, 4>>(numbers);
                        return std::vector(words.begin(), words.end());
                    };
                    setup.input.values = {{"u", wordsOf(u)}, {"v", wordsOf(v)}};
                    EXPECT_EQ(
                        legacyLinksRight({"vertex client(3) version(1, 1)\nattribute float4 a\n"
                                          "output float4 gl_Position = t1\n"
                                          "output float4 c = t2\nMOV t1, a\nMOV t2, a",
                                          fragment},
                                         setup),
                        "")
                        << code << ", " << road.name() << ", " << u[0] << ", " << withoutFlags;
                }
            }
        }
    }
}

// Main and each of so many functions call the next so often.
std::string nestedCalls(uint32_t depth, uint32_t calls, uint32_t length) {
    // The id goes through every function in i1.x and is stored at the end, so a call that is lost
    // or doubled changes the result. A nest needs a depth of at least 1 if main calls anything, as
    // f0 would be missing otherwise.
    std::string text =
        "compute layout(1, 1, 1)\nattribute uint3 #global_id\nstorageblock data size(16)\n"
        "MOV i1.x, #global_id.x\n";
    for (uint32_t i = 0; i < calls; ++i) text += "CALL f0\n";
    text += "STORE i1.x, data, 0u\n";
    for (uint32_t level = 0; level < depth; ++level) {
        text += "function f" + std::to_string(level) + "() {\n";
        // The body comes in pairs, so an odd length is rounded up. The added number depends on
        // level and position, which keeps the functions different from each other.
        for (uint32_t i = 0; i < length; i += 2)
            text += "MUL i2.x, i1.x, 3\nADD i1.x, i2.x, " + std::to_string(level + i) + "\n";
        // The deepest function calls nothing, which ends the chain.
        for (uint32_t i = 0; level + 1 < depth && i < calls; ++i)
            text += "CALL f" + std::to_string(level + 1) + "\n";
        text += "RET\n}\n";
    }
    return text;
}

// The return addresses that the code needs at once, from `first` on.
uint32_t stackOf(const ztSHADER* shader, const ztFUNCTION* first = nullptr) {
    // Gives null for code outside every function, which is how main is told apart. The subtraction
    // is unsigned: an index before the start wraps to a huge number and fails the one comparison.
    const auto functionAt = [&](uint32_t index) {
        return tzc::functionsOf(shader).find(
            [&](const ztFUNCTION* one) { return index - one->codeStart < one->codeLength; });
    };
    // A set, so that a function called a hundred times from one place in the chain is followed
    // once.
    std::set<const ztFUNCTION*> callees;
    for (uint32_t i = 0; i < shader->codeCount; ++i)
        if (shader->code[i].opcode == ztSL_CALL && functionAt(i) == first)
            callees.insert(functionAt(shader->code[i].target.index));
    uint32_t stack = 0;
    // A callee adds one address to what it needs itself. For main, f0, f1 and f2 in a chain this
    // gives 0 for f2, 1 for f1, 2 for f0 and 3 for main. A cycle of calls would not come to an end
    // here.
    for (const ztFUNCTION* callee : callees) stack = std::max(stack, 1 + stackOf(shader, callee));
    return stack;
}

TEST_F(LegacyOptimizerInLinks, NestedCallsAreFlattenedAsFarAsTheStackNeedsOrTheBudgetAllows) {
    struct Nest {
        uint32_t depth, calls, length, stack, mostCodes;
    };
    // Full flattening is out of reach for the last nest: two calls on each of 40 levels would make
    // 2^40 copies of f39. Its bound of 25000 codes can be met only if some calls stay, and the
    // stack of 3 says how many may be open at once.
    for (const auto& [depth, calls, length, stack, mostCodes] : {Nest{4, 2, 10, 2, 200},
                                                                 {3, 100, 200, 3, 1000},
                                                                 {4, 20, 200, 3, 5000},
                                                                 {9, 2, 300, 3, 20000},
                                                                 {40, 2, 2, 3, 25000}}) {
        const LegacyShaderPtr shader = parseLegacy(nestedCalls(depth, calls, length));
        runLegacyPass(shader.get(), ztOpt_InlineDeepCallStacks);
        EXPECT_EQ(stackOf(shader.get()), stack) << depth << " " << calls;
        EXPECT_LE(shader->codeCount, mostCodes) << depth << " " << calls;
    }
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_FULL_LINKER})
        EXPECT_EQ(legacyLinksRight({nestedCalls(5, 3, 200)}, {.level = level, .runs = 1}), "");
    // No chip could hold this one, with calls or without.
    LegacyProgram program({nestedCalls(10, 150, 100)});
    constexpr ztSTATUS kTooLong = ztSTATUS_TOO_MANY_INSTRUCTIONS;
    // The console must be captured before the link, as the report is written while it runs, and is
    // taken afterwards.
    hepTestCaptureConsole();
    EXPECT_EQ(program.link(useLevel(ztNURCG_FULL_LINKER)), kTooLong);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), kTooLong, "too long where '.*' is called"), "");
}

// Each function calls the next one twice, if only once when it runs.
TEST_F(LegacyOptimizerInLinks, PartsOfALongChainKeepTheirMeaning) {
    constexpr uint32_t kDepth = 28;
    // If both calls ran at each level, f27 would run 2^28 times, about 268 million. With the
    // guards it runs twice, since only main still makes both of its calls.
    std::string text = nestedCalls(kDepth, 2, 2);
    for (uint32_t level = 1; level < kDepth; ++level) {
        // The line break belongs to the pattern; without it "CALL f1" would also match the start
        // of "CALL f10".
        const std::string call = "CALL f" + std::to_string(level) + "\n";
        const std::string once = "once" + std::to_string(level);
        // The label carries the level, so that each function has a name of its own to jump to.
        const std::string guarded =
            call + "JMP.L " + once + ", #global_id.x, 1000u\n" + call + once + ":\n";
        text = replaced(text, (call + call).c_str(), guarded.c_str());
    }
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_FULL_LINKER})
        EXPECT_EQ(legacyLinksRight({text}, {.level = level, .runs = 1}), "") << level;
}

// The chip of the tests stops at a fourth call.
TEST_F(LegacyOptimizerInLinks, CallsFitTheStackWithoutTheInlinersOrAreRefused) {
    const std::string text = nestedCalls(5, 2, 4);
    // A chain of five calls is too deep as it stands, so each of the twelve links has to shorten
    // it, even those that forbid inlining.
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_NUR, ztNURCG_FULL_LINKER}) {
        for (const uint32_t leftToNur : {0, 1}) {
            options[ztOPTION_INLINER] = leftToNur;
            for (const uint32_t flags : {0u, uint32_t{ztLINK_NO_INLINE}})
                EXPECT_EQ(legacyLinksRight({text}, {.level = level, .withFlags = flags, .runs = 1}),
                          "")
                    << level << " " << leftToNur << " " << flags;
        }
    }
    // No inliner can shorten a cycle.
    LegacyProgram program({replaced(text, "CALL f4", "CALL f0")});
    // The replaced call makes f3 go back to f0, so f0 to f3 call each other in a circle.
    EXPECT_EQ(program.link(useLevel(ztNURCG_LEGACY)), ztSTATUS_INVALID_DATA);
}

TEST_F(LegacyOptimizerInLinks, HintsOfMatrixProductsFollowTheirTemps) {
    std::string text =
        "vertex\nattribute float4 a\nuniform matrix4x4 model\nuniform matrix4x4 view\n"
        "output float4 gl_Position = t50\n";
    // Seven instructions for one product. The # becomes the tens digit of the temps, so the first
    // product ends in t16 and the second in t26, and the second takes t16 as its vector.
    const std::string product =
        "MUL t#0, @[0], ~.x\nMUL t#1, @[1], ~.y\nADD t#2, t#0, t#1\nMUL t#3, @[2], ~.z\n"
        "ADD t#4, t#2, t#3\nMUL t#5, @[3], ~.w\nADD t#6, t#4, t#5\n";
    text += replaced(replaced(replaced(product, "#", "1"), "@", "model"), "~", "a");
    text += replaced(replaced(replaced(product, "#", "2"), "@", "view"), "~", "t16");
    const LegacyShaderPtr shader = parseLegacy(text + "MOV t50, t26");
    ztINDEX_LIST** hints = &shader->codeIndexLists[ztLIST_MATRIX_PRODUCTS];
    // Each hint names the temp with the result, the matrix and the vector. No code writes t40, so
    // the third hint describes nothing and has to be gone afterwards.
    for (const auto& [temp, matrix, vector] :
         {std::array{16u, 0u, ztHINT_OPERAND(ztSL_KIND_ATTRIBUTE, 0)},
          {26u, 1u, ztHINT_OPERAND(ztSL_KIND_TEMP, 16)},
          {40u, 1u, ztHINT_OPERAND(ztSL_KIND_TEMP, 16)}})
        ASSERT_EQ(ztSHADER_InsertList(shader.get(), hints, temp,
                                      ztHINT_OPERAND(ztSL_KIND_UNIFORM, matrix), vector),
                  0);
    shader->optimizationOption = ztOPTIMIZE_DEFAULT;
    ASSERT_EQ(ztOptimizeShader(shader.get(), nullptr), ztSTATUS_OK);
    const ztINDEX_LIST* last = *hints;
    // Exactly two hints are left, with that of the second product at the head.
    ASSERT_TRUE(last && last->next && !last->next->next);
    // The copy to t50 may vanish and temps may be renamed, so the hints are compared with the
    // temps that the code uses now, not with 16 and 26.
    EXPECT_EQ(last->index, shader->outputs[0]->tempIndex);
    EXPECT_EQ(last->data[1], ztHINT_OPERAND(ztSL_KIND_TEMP, last->next->index));
    // The first product is codes 0 to 6, and its last ADD writes the result.
    EXPECT_EQ(last->next->index, shader->code[6].target.index);
}

}  // namespace
