// The steps of a link on one stage: each must leave what the shader computes.
#include "legacy/tree/tree.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

#include "bed/chip.h"
#include "bed/legacy/eval.h"
#include "bed/legacy/random.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "tzc/legacy/link.h"
#include "tzc/legacy/optimizer.h"

namespace {

using Step = std::function<ztSTATUS(ztSHADER*)>;

// All that a refresh makes anew.
std::string listsOf(const ztLINKTREE* tree) {
    std::ostringstream text;
    // Writes a chain as kind:indexxcount in the order of its links, so two lists with the same
    // items in another order count as different.
    const auto list = [&](const char* title, const ztLINKTREE_ITEM* first) {
        text << title;
        for (const ztLINKTREE_ITEM* item : tzc::Chain(first))
            text << " " << item->kind << ":" << item->index << "x" << item->count;
    };
    for (uint32_t position = 0; position < tree->attributeCount; ++position)
        list("\nattribute", tree->attributeArray[position].users);
    for (const ztLINKTREE_TEMP& temp : tzc::tree::tempsOf(tree)) {
        // The four flags stand together as digits, such as 1000. The braces make the usage a plain
        // int, since a byte-wide type would be printed as a character.
        text << "\ntemp " << temp.index << " " << temp.isOutput << temp.isIndexRegister
             << temp.isInRange << temp.isIndexed << " " << int{temp.usage};
        list(" written", temp.definitions);
        list(" read", temp.users);
    }
    for (const ztLINKTREE_CODE& code : std::span(tree->codeArray, tree->codeCount))
        text << "\ncode " << code.stretch << " " << code.groupStart << " " << code.groupEnd;
    return text.str();
}

// Each leaves the lists as the code is.
Step onTree(std::vector<ztSTATUS (*)(ztLINKTREE*)> steps, uint32_t flags = 0) {
    // Captures by copy, because the returned step outlives the arguments of `onTree`. Each call
    // builds a tree of its own for the shader and destroys it at the end.
    return [=](ztSHADER* shader) {
        ztLINKTREE* tree = nullptr;
        // Returning early is fine here, as there is no tree to destroy yet. From here on errors
        // are kept in `status` instead, so that control still reaches the destroy call.
        TZC_TRY(ztLINKTREE_Construct(&tree));
        ztSTATUS status = ztLINKTREE_Build(tree, shader, flags);
        if (!status) ztLINKTREE_MarkAllLive(tree);
        for (const auto step : steps) {
            if (!status) status = step(tree);
            // The lists are written down after the step and before the refresh. If the step kept
            // them up to date while it changed the code, rebuilding them changes nothing; if it
            // forgot an item, the two texts differ. After a failure neither the step nor the
            // refresh runs, and the comparison holds trivially.
            const std::string kept = listsOf(tree);
            if (!status) status = tzc::tree::refresh(tree);
            EXPECT_EQ(kept, listsOf(tree));
        }
        ztLINKTREE_Destroy(tree);
        return status;
    };
}

const Step kDeadCode = onTree({ztLINKTREE_RemoveDeadCode});
// The one step here whose tree is built with a link flag; the others pass 0.
const Step kCleanUp = onTree({ztLINKTREE_RemoveDeadCode, ztLINKTREE_CleanUp}, ztLINK_DEAD_CODE);
const Step kMoves = onTree({ztLINKTREE_Optimize});
const Step kVectors = onTree({ztLINKTREE_AllocateConstVectors});
const Step kSamplers = onTree({ztLINKTREE_AssignSamplers});
// Dead code is removed twice: once before the moves and constant vectors, and again for the
// instructions whose results these leave unread.
const Step kAll =
    onTree({ztLINKTREE_AnalysePosition, ztLINKTREE_RemoveDeadCode, ztLINKTREE_AssignSamplers,
            ztLINKTREE_Optimize, ztLINKTREE_AllocateConstVectors, ztLINKTREE_RemoveDeadCode});

// Works on the shader without a tree from `onTree`, so the lists are not compared. The split has
// to come first: it deals with targets that overlap their sources before the optimizer sees them.
const Step kSplitAndOptimize = [](ztSHADER* shader) {
    TZC_TRY(ztLINKTREE_SplitTargetSourceOverlap(shader));
    shader->optimizationOption = ztOPTIMIZE_DEAD_CODE;
    return ztOptimizeShader(shader, nullptr);
};

// Empty when the shader computes the same before and after the step, else a text that says what
// differs. A failing step is noted without ending the test.
std::string difference(ztSHADER* shader, const Step& step) {
    return keepsBehaviour(shader, [&] { EXPECT_EQ(step(shader), ztSTATUS_OK); });
}

TEST(LinkTree, AnswersForArgumentsCallsAndItems) {
    const LegacyShaderPtr shader = parseLegacy(
        "fragment\nattribute float4 a\noutput float4 o = t1\n"
        "MOV t2, a\nCALL f\nCALL f\nMOV t1, t3\n"
        "function f(in t2, out t3) {\nCALL g\nMUL t3, t2, t2\nRET\n}\nfunction g() {\nRET\n}");
    // Code is counted from 0 through main and then the functions: main takes 0 to 3 with its calls
    // of f at 1 and 2, f takes 4 to 6, and g is the RET at 7.
    const ztFUNCTION *f = shader->functions[0], *g = shader->functions[1];
    // t3 is declared `out`, so asking for it as an input finds no function.
    EXPECT_EQ(ztLINKTREE_FindArgumentFunction(shader.get(), 3, ztARGUMENT_OUT), f);
    EXPECT_EQ(ztLINKTREE_FindArgumentFunction(shader.get(), 3, ztARGUMENT_IN), nullptr);

    ztLINKTREE* tree;
    ASSERT_EQ(ztLINKTREE_Construct(&tree), ztSTATUS_OK);
    ASSERT_EQ(ztLINKTREE_Build(tree, shader.get(), 0), ztSTATUS_OK);
    ASSERT_EQ(ztLINKTREE_ComputeLiveRanges(tree), ztSTATUS_OK);
    // Each entry is level, start and answer. At level 0 the answer lies in main, where the later
    // call of f, at 2, leads to g. Starting from 3, already in main and further on, keeps 3, while
    // 7 lies inside g and gives 2. Level 1 looks in f, which calls g at 4. `position` is both
    // input and output.
    for (auto [level, position, wanted] :
         {std::array{0, -1, 2}, {0, 7, 2}, {0, 3, 3}, {1, -1, 4}}) {
        EXPECT_EQ(ztLINKTREE_FindCallSite(tree, g, level, &position), ztSTATUS_OK);
        EXPECT_EQ(position, wanted);
    }
    // The product reads it twice.
    ztLINKTREE_ITEM** users = &tree->tempArray[2].users;
    // Instruction 4 is the call of g and no reader of t2, so removing it succeeds and changes
    // nothing. The first removal of 5 takes one of its two reads, and the second empties the
    // chain.
    for (const auto& [index, isLeft] : {std::pair{4, true}, {5, true}, {5, false}}) {
        EXPECT_EQ(ztLINKTREE_RemoveItem(tree, users, ztITEM_INSTRUCTION, index), ztSTATUS_OK);
        EXPECT_EQ(*users != nullptr, isLeft);
    }
    ztLINKTREE_Destroy(tree);
}

// The body that reads its argument comes later.
TEST(LinkTree, ALibraryFunctionNeedsItsArguments) {
    // With kind 0 the empty body shows that t2 is not read, so the move into it goes and the call
    // comes first. For a library function the move has to stay.
    for (const auto& [kind, first] :
         {std::pair{0, ztSL_CALL}, {ztFUNCTION_KIND_LIBRARY, ztSL_MOV}}) {
        const LegacyShaderPtr shader = parseLegacy(
            "fragment\nattribute float4 a\noutput float4 o = t1\n"
            "MOV t2, a\nCALL f\nMOV t1, a\nfunction f(in t2) {\nRET\n}");
        shader->functions[0]->kind = kind;
        EXPECT_EQ(kDeadCode(shader.get()), ztSTATUS_OK);
        const auto code = tzc::codeOf(shader.get());
        // Removed instructions become NOPs in place, so the first one that is no NOP tells what
        // survived at the front.
        EXPECT_EQ(
            std::ranges::find_if(code, [](auto& inst) { return inst.opcode != ztSL_NOP; })->opcode,
            first);
    }
}

TEST(LinkTree, StepsKeepWhatRandomShadersCompute) {
    useChip();
    // The last two take a shader directly and need no tree, so they run without the comparison of
    // lists.
    const Step steps[] = {kDeadCode,
                          kCleanUp,
                          kMoves,
                          kVectors,
                          kSamplers,
                          kAll,
                          ztLINKTREE_ThreadJumps,
                          ztLINKTREE_MergeJumpTails};
    for (uint32_t seed : seeds(40)) {
        for (const Step& step : steps) {
            // A step changes its shader, so each one gets a new shader made from the same seed.
            // The type runs from 1 to 4: seed 0 gives 1, seed 7 gives 4.
            const LegacyShaderPtr shader = makeRandomLegacy(seed, {.type = 1 + seed % 4});
            // An assertion, so the test ends at the first difference. The message has the seed and
            // the place of the step in the array, which the pointer difference yields because the
            // loop variable is a reference.
            ASSERT_EQ(difference(shader.get(), step), "") << seed << " step " << &step - steps;
        }
    }
}

TEST(LinkTree, WrittenCasesShrinkAsFarAsIsRight) {
    useChip();
    const struct {
        Step step;
        // Follows the common header, so it may begin with declarations of its own. Jump targets
        // written as numbers count instructions from 0, without the declarations.
        std::string code;
        // Instructions that are no NOPs after the step. In the first case nobody reads t3, so the
        // TEXLD goes, then the TEXLOD that served it, then the MUL that fed that one: 1 is left.
        // In the second the TEXLD writes the output t1, and all 3 stay. In the case for threading
        // jumps, `JMP 3` stands at 2 and leads to the next instruction, so 4 of 5 remain.
        long left;
    } cases[] = {
        {kDeadCode, "MUL t2, a, a\n TEXLOD s, t2.x\n TEXLD t3, s, a\n MOV t1, a", 1},
        {kDeadCode, "MUL t2, a, a\n TEXLOD s, t2.x\n TEXLD t1, s, a", 3},
        {kCleanUp, "storageblock data size(16)\n MOV t1, a\n ATOMADD u2.x, data.x, 1u", 2},
        {kMoves, "ADD t2, a, b\n MOV t1, t2.wzyx", 1},
        {kMoves, "MOV t3, b\n SIN t2, a\n MUL t1, t3, b\n MOV t3, t2\n ADD t4, t3, t1\n MOV t1, t4",
         6},
        {kMoves, "ADD t2.xy, a, b\n MUL t2.zw, a, b\n MOV t1, t2", 2},
        {kMoves, "MOV t2, a.yxwz\n ADD t3, t2.zzxy, b\n MUL t1, t3, -t2", 2},
        {kMoves, "ADD t2, a, b\n ADD t4, t2, b\n MOV t3, t2\n MUL t2, t4, b\n ADD t1, t3, t2", 5},
        {kMoves, "variable float4 v[2] = t2\n MOV v[0], a\n MOV v[1], b\n SUB t1, v[1], v[0].z", 3},
        {kMoves, "SIN t2, a\n MOV t3, t2\n SET.Z t1.x, t2, 0.0\n SET.NZ t1.y, t3, 0.0", 4},
        // The second half of a select reads the old target, as an index and through an offset.
        {kSplitAndOptimize,
         "uniform int4 k[2]\n AND_BITWISE i2, k, 1\n CMP.Z i2, k[1], 5\n CMP.NZ i2, k[1], k[i2.x]\n"
         "I2F t1, i2",
         5},
        {kSplitAndOptimize,
         "variable float4 v[2] = t2\n SIN t3, a\n CMP.Z t3, b, a\n CMP.NZ t3, b, t2[1]\n COS t1, "
         "t3",
         5},
        {kMoves, "MOV t2, b.yxwz\n SET.Z t3, t2, 0.0\n ADD t1, t3, a", 2},
        // The first vertex must not have the second one's value.
        {kMoves, "SIN t2, b\n EMIT_VERTEX\n MOV t1, t2\n EMIT_VERTEX", 4},
        // The sum reads the target of its product.
        {kSplitAndOptimize, "FMA_MUL.SAT t1, a, b\n FMA_ADD t1, t1, b", 2},
        {kVectors, "MOV t2.x, 1.0\n MOV t2.yz, 2.0\n MOV t2.w, 3.0\n MUL t1, a, t2.wzyx", 1},
        {kVectors, "MOV t2.x, 1.0\n MOV t2.y, 2.0\n TEXLD t1, s, t2.xy", 2},
        {kVectors,
         "MOV t2.x, 1.0\n MOV t2.y, 2.0\n MUL t3, a, t2.xyxy\n TEXLD t4, s, t2.xy\n ADD t1, t3, t4",
         4},
        {kSamplers, "GET_SAMPLER_IDX i2.x, s\n TEXLD t1, sampler(0+temp(2).x), a", 1},
        {kSamplers,
         "uniform sampler2D many[2]\n MOV i3.x, 0\n GET_SAMPLER_IDX i2.x, many[i3.x]\n"
         "TEXLD t1, sampler(0+temp(2).x), a\n MOV i3.x, 1",
         3},
        {kSamplers,
         "uniform sampler2D many[2]\n MOV i3.x, 0\n GET_SAMPLER_IDX i2.x, many[i3.x]\n"
         "MOV i3.x, 1\n TEXLD t1, sampler(0+temp(2).x), a",
         4},
        {ztLINKTREE_ThreadJumps, "MOV t1, a\n JMP.L 4, a.x, b.x\n JMP 3\n MOV t1, b\n RET", 4},
        {ztLINKTREE_MergeJumpTails,
         "JMP.L 4, a.x, b.x\n MOV t2, a\n MUL t1, t2, b\n JMP 7\n"
         "MOV t2, b\n MUL t1, t2, b\n JMP 7\n RET",
         7},
        {ztLINKTREE_MergeJumpTails,
         "JMP.L 7, a.y, b.y\n JMP.L 4, a.x, b.x\n SIN t1, a\n JMP 9\n"
         "MOV t2, b\n SIN t1, a\n JMP 9\n COS t1, a\n JMP 9\n RET",
         9},
        // The loop of a function begins where main steps over the function.
        {ztLINKTREE_MergeJumpTails,
         "MOV t4.x, 0.0\n CALL f\n SIN t1, a\n JMP 4\n function f() {\n ADD t5.x, t4.x, 1.0\n"
         "MOV t4.x, t5.x\n JMP.G 9, t4.x, 2.0\n SIN t1, a\n JMP 4\n RET\n }\n MUL t2, t1, a\n"
         "MOV t1, t2",
         12},
    };
    for (const auto& [step, code, left] : cases) {
        // The stage follows from the code: `find` gives npos, which is larger than any size, when
        // no vertex is emitted, and the case is then a fragment shader.
        const LegacyShaderPtr shader = parseLegacy(
            (code.find("EMIT") < code.size() ? "geometry" : "fragment") +
            std::string("\n attribute float4 a\n attribute float4 b\n uniform sampler2D s\n"
                        "output float4 o = t1\n") +
            code);
        // Runs the step as well as comparing the results, so it must stand before the count.
        EXPECT_EQ(difference(shader.get(), step), "") << code;
        EXPECT_EQ(std::ranges::count_if(tzc::codeOf(shader.get()),
                                        [](const auto& inst) { return inst.opcode != ztSL_NOP; }),
                  left)
            << dumpCode(shader.get());
    }
}

// A parsed shader with its tree and live ranges, for tests that look into the tree itself.
// Failures in the constructor are expectations, because a gtest assertion would return a value,
// which a constructor cannot.
struct Built {
    explicit Built(const std::string& text, uint32_t flags = ztLINK_LIVE_RANGES)
        : shader(parseLegacy(text)) {
        EXPECT_EQ(ztLINKTREE_Construct(&tree), ztSTATUS_OK);
        EXPECT_EQ(ztLINKTREE_Build(tree, shader.get(), flags), ztSTATUS_OK);
        EXPECT_EQ(ztLINKTREE_ComputeLiveRanges(tree), ztSTATUS_OK);
    }
    // The body of the destructor runs before the members are destroyed, so the tree goes while its
    // shader still exists.
    ~Built() { ztLINKTREE_Destroy(tree); }

    // The temps that have to keep their values across the given instruction, as a set, so that a
    // test can ask for one without caring about the order of the chain.
    std::set<uint32_t> preservedAt(uint32_t index) const {
        std::set<uint32_t> temps;
        for (const auto* node : tzc::Chain(tree->codeArray[index].preservedTemps))
            temps.insert(node->temp->index);
        return temps;
    }

    LegacyShaderPtr shader;
    ztLINKTREE* tree = nullptr;
};

// The uniform with its size hangs below an image as one with its levels hangs below a sampler.
TEST(LinkTree, AnImageWhoseSizeIsAskedForIsNoTexture) {
    useChip("full");
    const Built built(
        "fragment\n uniform image2D picture\n uniform int4 size\n"
        "output float4 o location(0) = t1\n MOV t1, size");
    ztUNIFORM *picture = nullptr, *size = nullptr;
    ASSERT_EQ(ztSHADER_GetUniform(built.shader.get(), 0, &picture), ztSTATUS_OK);
    ASSERT_EQ(ztSHADER_GetUniform(built.shader.get(), 1, &size), ztSTATUS_OK);
    // Turns the second uniform into the size of the first by hand: a category and the index of its
    // parent.
    size->category = ztUNIFORM_LEVEL_BASE_SIZE;
    size->parent = picture->index;
    uint32_t* limits = ztGetGLSLCaps()->words;
    // With no samplers allowed, the check passes just when neither the image nor its size counts
    // as a texture.
    limits[ztGLSL_STAGE_SAMPLERS + 2] = 0;  // the word of the fragment stage
    EXPECT_EQ(ztLINKTREE_CheckResourceLimits(built.tree, false), ztSTATUS_OK);
    // Now the image itself is one too many. The message must speak of 1 image, so the size below
    // it is not counted as another.
    limits[ztGLSL_STAGE_IMAGES + 1] = 0;
    hepTestCaptureConsole();
    EXPECT_EQ(ztLINKTREE_CheckResourceLimits(built.tree, false), ztSTATUS_LIMIT_EXCEEDED);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("1 images, of at most 0"));
}

// What the first truncation of an ES 2 shader gives is an index at least.
TEST(LinkTree, TruncatedIndicesAreIntegersWhereAllReadersMayHaveOne) {
    useChip("full");
    // True means that t5 and what is computed from it can stay integers. Whole constants such as
    // 2.0 and 3.0, sums, products and comparisons allow it. The factor 1.5, modifiers on the
    // operands, saturation, MIN and a sum written to the output as a float do not.
    const std::pair<std::string, bool> cases[] = {
        {"MOV t1, k[t5.x]", true},
        {"MUL t6.x, t5.x, 2.0\n ADD t1, k[t5.x], k[t6.x]", true},
        {"SUB t6.x, 3.0, t5.x\n ADD t7.x, t6.x, 1.0\n ADD t2, k[t5.x], k[t6.x]\n ADD t1, t2, "
         "k[t7.x]",
         true},
        {"MUL t6.x, t5.x, 1.5\n ADD t1, k[t5.x], k[t6.x]", false},
        {"MUL t6.x, t5.x, |-1.0|\n ADD t1, k[t5.x], k[t6.x]", false},
        {"MUL t6.x, -t5.x, -1.0\n ADD t1, k[t5.x], k[t6.x]", false},
        {"MUL.SAT t6.x, t5.x, 2.0\n ADD t1, k[t5.x], k[t6.x]", false},
        {"MIN t6.x, t5.x, 1.0\n ADD t1, k[t5.x], k[t6.x]", false},
        {"ADD t1, k[t5.x], t5.x", false},
        {"MOV t1, k[t5.x]\n JMP.L end, t5.x, 1.0\n MOV t1, a\n end:", true},
    };
    for (const auto& [code, areIntegers] : cases) {
        // The header clips |a| to 2.5 and truncates, so t5.x is 0, 1 or 2. The largest index in
        // the cases is then 4, from 2 * 2.0 or from 3.0 - 0 + 1.0, and stays within the 8 elements
        // of k.
        const Built built(
            "vertex client(3) version(1, 1)\n attribute float4 a\n uniform float4 k[8]\n"
            "output float4 gl_Position = t1\n ABS t3, a\n MIN t4, t3, 2.5\n"
            "CONV.RTZ t5.x, t4.x, float\n" +
            code);
        ztSHADER* shader = built.shader.get();
        bool changed;
        EXPECT_EQ(keepsBehaviour(shader,
                                 [&] {
                                     EXPECT_EQ(tzc::tree::convertTruncations(built.tree, &changed),
                                               ztSTATUS_OK);
                                 }),
                  "")
            << code;
        // A reader that needs the float gets it back through an I2F, so its absence shows that the
        // readers took the integer. The behaviour has to be the same either way.
        EXPECT_EQ(dumpCode(shader).find("I2F") == std::string::npos, areIntegers)
            << code << dumpCode(shader);
    }
}

TEST(LinkTree, ValuesLiveRoundLoopsAndThroughCalls) {
    useChip();
    const std::string text = R"(vertex
        attribute float4 a
        attribute float4 b
        output float4 gl_Position = t1
        MOV t2, a
      again:
        ADD t3, t2, a
        MOV t4, t3
        CALL outer
        JMP.L skip, t4.x, 0.0
        MOV t5, t6
      skip:
        JMP.L again, t6.x, 1.0
        MOV t7, t5
        CALL outer
        MOV t8, a
        ADD t1, t7, t6
        function outer(out t6) {
            CALL inner
            MOV t6, t9
            RET
        }
        function inner(out t9) {
            MOV t9, b
            RET
        })";
    // By index, main is 0 to 10: the loop runs from 1 to 6, and outer is called at 3 and 8. The
    // body of outer is 11 to 13, and that of inner is 14 and 15. The numbers below are these
    // indices.
    const Built built(text);
    const auto lastUse = [&](uint32_t temp) { return built.tree->tempArray[temp].lastUse; };
    EXPECT_EQ(lastUse(1), ztLAST_USE_END);
    // t2 is read at 1, at the top of the loop, but is written before it, so the next round needs
    // it again and it lives to the jump at 6. t3 is written anew in each round and ends at its
    // reader, 2.
    EXPECT_EQ(lastUse(2), 6);
    EXPECT_EQ(lastUse(3), 2);
    EXPECT_EQ(lastUse(8), 9);  // nobody reads it
    // b is read at 14, inside inner. Seen from main, that is the last call that leads there, at 8.
    EXPECT_EQ(built.tree->attributeArray[1].lastUse, 8);
    // t5 is written at 5 in some rounds only and read at 7 after the loop, so its value must
    // survive the instructions of a later round. t3 is about to be overwritten at 1 and need not.
    EXPECT_TRUE(built.preservedAt(1).contains(2) && built.preservedAt(1).contains(5));
    EXPECT_FALSE(built.preservedAt(1).contains(3));
    // The functions are generated before the code names t7.
    EXPECT_TRUE(built.preservedAt(11).contains(7) && built.preservedAt(14).contains(7));
    EXPECT_FALSE(built.preservedAt(14).contains(9));
    // Main calls outer and outer calls inner, hence level 2. The call at 3 lies in the loop, so
    // the code of inner belongs to it up to 6.
    EXPECT_EQ(built.tree->codeArray[14].callLevel, 2);
    EXPECT_EQ(built.tree->codeArray[14].loopEnd, 6);
    // Without the flag for live ranges, t3 is taken to live to the end, although its last reader
    // is at 2.
    EXPECT_EQ(Built(text, 0).tree->tempArray[3].lastUse, ztLAST_USE_END);
}

// Whatever stands before the calls in the functions, and in whichever order these come.
TEST(LinkTree, ALoopLastsForAllThatIsCalledInIt) {
    useChip();
    const std::string main =
        "vertex\n attribute float4 a\n output float4 gl_Position = t1\n MOV t1, a\n again:\n"
        "CALL outer\n JMP.L again, t2.x, 1.0\n CALL last\n";
    const std::string outer =
        "function outer(out t2) {\n MOV t3, a\n CALL inner\n ADD t2, t3, t4\n RET\n }\n";
    const std::string inner = "function inner(out t4) {\n MOV t4, a\n RET\n }\n";
    const std::string last = "function last(out t5) {\n MOV t5, a\n RET\n }\n";
    // In the second order inner stands before outer, its caller, so the result cannot depend on
    // meeting callers first.
    for (const std::string& functions : {outer + inner + last, last + inner + outer}) {
        const Built built(main + functions);
        const ztSHADER* shader = built.shader.get();
        for (uint32_t index = 0; index < built.tree->codeCount; ++index) {
            const ztLINKTREE_CODE& code = built.tree->codeArray[index];
            // Main is 0 to 3, with the loop at 1 and 2. Code with an owner belongs to a function,
            // known here by the temp its first instruction writes: 5 is `last`, which is called
            // after the loop. An instruction outside the loop has its own index as its loop end.
            const bool isInLoop = code.owner ? shader->code[code.owner->codeStart].target.index != 5
                                             : index == 1 || index == 2;
            EXPECT_EQ(code.loopEnd, isInLoop ? 2 : static_cast<int32_t>(index)) << index << "\n"
                                                                                << functions;
        }
    }
}

TEST(LinkTree, ASelectReadsItsOldTargetInBothHalves) {
    useChip();
    const Built built(
        "vertex\n uniform int4 k[2]\n output int4 o = t1\n MOV i2, 0\n again:\n"
        "CMP.Z i2, k, 1\n CMP.NZ i2, k, k[i2.x]\n MOV i1, i2\n JMP.L again, i1.y, 0");
    // The plain readers of i2 end at 3. But the select at 1 and 2 needs the value of the round
    // before, as its old target and as an index, so i2 must live to the jump at 4.
    EXPECT_EQ(built.tree->tempArray[2].lastUse, 4);
}

TEST(LinkTree, ThePositionIsFoundToBeAChainOfMatrices) {
    useChip();
    // Writes matrix times vector as four products and three sums. From `first` = 10 the products
    // go to t10, t12, t14 and t16 and the sums to t13, t15 and t17, so the result is in `first` +
    // 7. The second product therefore reads t17 and ends in t27, the position.
    const auto product = [](const std::string& matrix, const std::string& vector, uint32_t first) {
        std::string code, sum;
        for (uint32_t i = 0; i < 4; ++i) {
            const std::string term = "t" + std::to_string(first + 2 * i);
            code += "MUL " + term + ", " + matrix + "[" + std::to_string(i) + "], " + vector + "." +
                    "xyzw"[i] + "\n";
            const std::string next = i ? "t" + std::to_string(first + 2 * i + 1) : term;
            if (i) code += "ADD " + next + ", " + sum + ", " + term + "\n";
            sum = next;
        }
        return code;
    };
    for (const bool hasHints : {true, false}) {
        const Built built(
            "vertex\n attribute float4 other\n attribute float4 a\n"
            "uniform matrix4x4 model\n uniform matrix4x4 view\n"
            "output float4 gl_Position = t27\n" +
            product("model", "a", 10) + product("view", "t17", 20));
        ztSHADER* shader = built.shader.get();
        ztINDEX_LIST** hints = &shader->codeIndexLists[ztLIST_MATRIX_PRODUCTS];
        if (hasHints) {
            // An entry holds the temp with the result, then the matrix and the vector it came
            // from. `a` is attribute 1, since `other` is declared first.
            ASSERT_EQ(ztSHADER_InsertList(shader, hints, 17, ztHINT_OPERAND(ztSL_KIND_UNIFORM, 0),
                                          ztHINT_OPERAND(ztSL_KIND_ATTRIBUTE, 1)),
                      0);
            ASSERT_EQ(ztSHADER_InsertList(shader, hints, 27, ztHINT_OPERAND(ztSL_KIND_UNIFORM, 1),
                                          ztHINT_OPERAND(ztSL_KIND_TEMP, 17)),
                      0);
        }
        ASSERT_EQ(ztLINKTREE_AnalysePosition(built.tree), ztSTATUS_OK);
        // The count and the chain rest on the hints. The marks on uniforms and attributes below
        // are expected without them too.
        EXPECT_EQ(built.tree->positionMatrixCount, hasHints ? 2u : 0u);
        EXPECT_EQ(built.tree->positionMatrixChain, hasHints);
        // Matrices are numbered backwards from the position: view, applied last, is 1 and model is
        // 2.
        EXPECT_EQ(shader->uniforms[0]->modelViewProj, 2u);
        EXPECT_EQ(shader->uniforms[1]->modelViewProj, 1u);
        EXPECT_FALSE(shader->attributes[0]->flags & ztATTRIBUTE_FLAG_FEEDS_POSITION);
        EXPECT_TRUE(shader->attributes[1]->flags & ztATTRIBUTE_FLAG_FEEDS_POSITION);
    }
}

// Three components leave the fourth column to be added as it is.
TEST(LinkTree, AShortVectorIsOneOfTheChainToo) {
    useChip();
    const std::string one = "attribute float3 a\n uniform matrix4x4 m\n";
    // Each entry has the declarations, the operand of the third product and the last summand. A
    // chain needs a.z with the third column and m[3] added unchanged. A wrong component, a wrong
    // column, or an array of vectors or matrices breaks it.
    const std::tuple<std::string, std::string, std::string, bool> cases[] = {
        {one, "a.z", "m[3]", true},
        {one, "a.y", "m[3]", false},
        {one, "a.z", "m[2]", false},
        {"attribute float3 a[2]\n uniform matrix4x4 m\n", "a.z", "m[3]", false},
        {"attribute float3 a\n uniform matrix4x4 m[2]\n", "a.z", "m[3]", false}};
    for (const auto& [declared, third, last, isChain] : cases) {
        const Built built("vertex\n " + declared +
                          "output float4 gl_Position = t7\n MUL t2, m[0], a.x\n MUL t3, m[1], a.y\n"
                          "ADD t4, t2, t3\n MUL t5, m[2], " +
                          third + "\n ADD t6, t4, t5\n ADD t7, t6, " + last);
        ASSERT_EQ(ztSHADER_InsertList(
                      built.shader.get(), &built.shader->codeIndexLists[ztLIST_MATRIX_PRODUCTS], 7,
                      ztHINT_OPERAND(ztSL_KIND_UNIFORM, 0), ztHINT_OPERAND(ztSL_KIND_ATTRIBUTE, 0)),
                  0);
        ASSERT_EQ(ztLINKTREE_AnalysePosition(built.tree), ztSTATUS_OK);
        EXPECT_EQ(built.tree->positionMatrixChain, isChain) << declared << third << last;
        // The flag stands for the number here: one matrix or none.
        EXPECT_EQ(built.tree->positionMatrixCount, isChain);
    }
}

// The driver multiplies the two, and the shader reads one uniform.
TEST(LinkTree, AProductThatTheDriverComputesStandsForBothOfItsMatrices) {
    useChip();
    for (const std::string type : {"matrix4x4", "matrix3x3"}) {
        const Built built("vertex\n attribute float4 a\n uniform matrix4x4 view\n uniform " + type +
                          R"( model
            uniform float4 "#ltc"[4]
            output float4 gl_Position = t9
            MOV t1, a
            MUL t2, "#ltc"[0], t1.x
            MUL t3, "#ltc"[1], t1.y
            ADD t4, t2, t3
            MUL t5, "#ltc"[2], t1.z
            ADD t6, t4, t5
            MUL t7, "#ltc"[3], t1.w
            ADD t9, t6, t7)");
        ztSHADER* shader = built.shader.get();
        shader->uniforms[2]->flags |= ztUNIFORM_FLAG_LOAD_TIME_CONSTANT;
        // The assertion inside returns from the lambda and not from the test, so a failed
        // insertion is reported and the test goes on.
        const auto note = [&](uint32_t list, uint32_t index, uint32_t first, uint32_t second) {
            ASSERT_EQ(
                ztSHADER_InsertList(shader, &shader->codeIndexLists[list], index, first, second),
                0);
        };
        // The first note says that t9 is uniform 2 times t1, the second that uniform 2 is itself
        // uniform 0 times uniform 1. Together they lead from the position to view and model.
        note(ztLIST_MATRIX_PRODUCTS, 9, ztHINT_OPERAND(ztSL_KIND_UNIFORM, 2),
             ztHINT_OPERAND(ztSL_KIND_TEMP, 1));
        note(ztLIST_SPLIT_MATRICES, 2, ztHINT_OPERAND(ztSL_KIND_UNIFORM, 0),
             ztHINT_OPERAND(ztSL_KIND_UNIFORM, 1));
        ASSERT_EQ(ztLINKTREE_AnalysePosition(built.tree), ztSTATUS_OK);
        // With a 3x3 model the product is not taken apart: the count is 0 and neither matrix gets
        // a number. Otherwise view, next to the position, is 1 and model is 2.
        const bool isChain = type == "matrix4x4";
        EXPECT_EQ(built.tree->positionMatrixCount, isChain ? 2u : 0u);
        EXPECT_EQ(shader->uniforms[0]->modelViewProj, isChain ? 1u : 0u);
        EXPECT_EQ(shader->uniforms[1]->modelViewProj, isChain ? 2u : 0u);
    }
}

TEST(LinkTree, APositionMayHaveItsWFromZ) {
    useChip();
    // True when w is written once, as a plain move of the z that the position has, in one move or
    // in two. A sum does not count, nor does a w that is written twice, even with the same value,
    // or not at all.
    for (const auto& [code, does] : {std::pair{"MOV t1, a.xyzz", true},
                                     {"MOV t1, a", false},
                                     {"MOV t1.xyz, a\n MOV t1.w, a.z", true},
                                     {"MOV t1.xyz, a\n ADD t1.w, a.z, 1.0", false},
                                     {"MOV t1, a.xyzz\n MOV t1.w, a.z", false},
                                     {"MOV t1.xyz, a", false}}) {
        const Built built(
            std::string("vertex\n attribute float4 a\n output float4 gl_Position = t1\n") + code);
        ASSERT_EQ(ztLINKTREE_AnalysePosition(built.tree), ztSTATUS_OK);
        EXPECT_EQ(built.tree->positionWFromZ, does) << code;
    }
}

TEST(LinkTree, EveryElementOfAnOutputArrayLivesAndIsDumped) {
    useChip();
    const LegacyShaderPtr shader = parseLegacy(
        "vertex\n attribute float4 a\n output float4 o[2] = t1\n MOV t1, a\n MUL t2, a, a");
    // The code names t1 and t2 but not the array. t2 is its second element, so removing the MUL as
    // unread would change an output.
    EXPECT_EQ(difference(shader.get(), kDeadCode), "");
    hepTestCaptureConsole();
    EXPECT_EQ(onTree({[](ztLINKTREE* tree) {
                  ztLINKTREE_Dump("Title", tree, false);
                  return ztSTATUS_OK;
              }})(shader.get()),
              ztSTATUS_OK);
    // The attribute is read by both instructions. The later reader comes first, and the MUL
    // appears once although it reads `a` twice.
    EXPECT_NE(hepTestTakeConsole().find("    Users: instruction(1), instruction(0)\n"),
              std::string::npos);
}

TEST(LinkTree, TheDumpSaysWhatEachTempIsFor) {
    useChip();
    std::string text = R"(vertex
        attribute float4 a
        variable float4 own = t2
        variable int gl_VertexID = i3
        output float4 o = t1
        MOV t4, a
        MOV t5, a
        CALL f
        MOV t2, t6
        MOV t8.x, 1.5
        MOV t8.y, 2.0
        MOV t8.y, 3.0
        MOV t8.w, 4.0
        SUB t9, t5, t8.xyyw
        MOV i3.x, i9.x
    )";
    // Five readers of t2, at 10 to 14, make its list of users too long for one line, so the dump
    // has to wrap it after the fourth.
    for (int reader = 0; reader < 5; ++reader) text += "ADD t1, t2, t9\n";
    const Built built(text +
                      "function f(in t4, inout t5, out t6) {\nADD t6, t4, t5\nMOV t5, t4\nRET\n}");
    built.tree->isOptimized = true;
    hepTestCaptureConsole();
    ztLINKTREE_Dump("Title", built.tree, false);
    const std::string dump = hepTestTakeConsole();
    // The first part begins with a line break, so it has to start at a line of its own. In the
    // last, t8.x and t8.w are written once and show their value with its bits as a number, t8.y is
    // written twice and shows xxx, and t8.z has no write and shows dashes.
    for (const char* part : {R"(
  Temp 2:
    No longer referenced after instruction 14
    Variable: own
    Usage: (inUse = 0) .xyzw
    Definitions: instruction(3)
    Dependencies: temp(6)
    Users: instruction(14), instruction(13), instruction(12), instruction(11),
           instruction(10)
    Last Use: 14
  Temp 3:
    No longer referenced after instruction 9
    Variable: gl_VertexID
    Usage: (inUse = 0) .x
)",
                             "  Temp 4:\n    Input attribute for function f\n",
                             "  Temp 5:\n    Inout attribute for function f\n",
                             "  Temp 6:\n    Output attribute for function f\n",
                             "    Constants: {1.500000 (1069547520), xxx, ---, 4.000000 "
                             "(1082130432)}\n    Users: instruction(8)\n"})
        EXPECT_NE(dump.find(part), dump.npos) << part << dump;
}

}  // namespace
