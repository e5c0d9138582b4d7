/*
 * Runs one optimization pass for loops on small shaders written as text and checks two things:
 * that the shader still computes the same, and that its code has or has not taken the expected
 * shape. Most tests wrap a body in a counted loop, pass it through `optimized` and then count or
 * locate instruction names in the printed result. Others give a code and its expected rewriting to
 * `expectRewrites`, or only ask `judge` whether behaviour is kept. Towards the end a generator
 * makes nested loops from a seed, and other random shaders follow.
 */
#include <gmock/gmock.h>

#include <random>
#include <regex>
#include <set>

#include "analysis/cfg.h"
#include "hep_test.h"
#include "opt/judge.h"

using namespace tzc;

namespace {

// The number behind `opts:` is a sum of flags. With 1 the tests expect the exit test to move to
// the bottom, with 2 unchanging work to leave the loop, and with 4 rounds to be copied; 6
// therefore asks for the last two together and 7 for all three.
Trial loopPass(const std::string& options) {
    return {{TZC_PASS(TZC_LOOP)}, "-LOOP:" + options};
}

// The code after the pass, which must compute what it did.
std::string optimized(const std::string& code, const std::string& options,
                      const std::string& more = "") {
    // The pass changes this very shader while `judge` runs, so `codeOf` must come after it. A
    // failure is only recorded, because an ASSERT cannot stand in a function that returns a value;
    // the caller goes on with whatever code there is.
    const ShaderPtr shader = smallShader(code, more);
    EXPECT_EQ(judge(shader.get(), loopPass(options)), "");
    return codeOf(shader.get());
}

// The search goes on one character behind the last hit, so overlapping hits would count too. It
// compares plain text: a short name is also found inside a longer word, which is why callers add a
// blank or a comma where that matters.
size_t occurrences(const std::string& text, const std::string& part) {
    size_t count = 0;
    for (size_t at = 0; (at = text.find(part, at)) != std::string::npos; ++at) ++count;
    return count;
}

// The body sees `k.x` as 0, 1, 2 and 3, since the counter rises behind it and the test stands at
// the bottom. `s` and `t` are read behind the loop, `v` is not, so a body can choose whether its
// result matters there. The body must not end in a semicolon, as one is added. It may raise `k.x`
// itself, which then costs rounds.
std::string fourRounds(const std::string& body) {
    return "MOV k.x, 0; MOV s, a; MOV t, a; MOV v, b; LABEL top:; " + body +
           "; ADD k.x, k.x, 1; JMPC.lt top, k.x, 4; MOV o, s; MOV p, t";
}

// Two blocks that differ in what may change them: `given` is uniform, `alive` is volatile storage.
// A load through the first may leave a loop even across a BARRIER, a load through the second may
// not. `kChangesS` is appended because some bodies call `@f`, which the strings above do not
// define.
const std::string kGivenAndF = std::string(
                                   "struct Words uniform layout(std140 set=0 binding=1) given;\n"
                                   "uint uniform block_addr given_BaseAddr;\n"
                                   "struct Words buffer layout(std430 set=0 binding=2) alive;\n"
                                   "uint storage block_addr volatile alive_BaseAddr;\n") +
                               kChangesS;

TEST(Loops, HoistOnlyWhatNeverChanges) {
    // `watched` names the instruction whose first place in the result decides, and `moves` tells
    // whether that place is in front of the loop. `a` and `b` are never written in these bodies,
    // so `MUL t, a, b` may go unless `t` has a second writer, is read before it is written, or is
    // skipped in some rounds. A load from `$` stays if its value decides on leaving the loop, be
    // it directly, through an AND_BITWISE or through a branch that sets `t.x`.
    const struct {
        const char* body;
        const char* watched;
        bool moves;
    } rows[] = {
        {"MUL t, a, b; ADD s, s, t", "MUL", true},
        {"MUL v, a, b; MAX t, v, u; ADD s, s, t", "MAX", true},
        {"LOAD m, $, 16u; MOV on, m", "LOAD", true},
        {"ADD s, s, t; MUL t, a, b", "MUL", false},  // the first round reads the older value
        {"MUL t, s, b; ADD s, s, t", "MUL", false},
        {"MUL t, a, b; ADD s, s, t; MOV t.x, s.x", "MUL", false},
        {"MUL t, s, b; CALL @f", "MUL", false},
        {"JMPC.gt skip, s.x, 0.5; MUL t, a, b; LABEL skip:; ADD s, s, 0.25", "MUL", false},
        {"JMPC.gt done, s.x, 0.5; MUL t, a, b; ADD s, s, 0.25", "MUL", false},
        {"CALL @f; MUL v, a, b; LABEL next:; ADD s, s, v", "MUL", true},
        // Some rounds end early, and do not come to what changes the value.
        {"MUL v, t, b; ADD s, s, v; ADD k.x, k.x, 1; JMPC.eq top, k.x, 2; ADD t, t, a", "MUL",
         false},
        {"MUL v, a, b; ADD s, s, v; ADD k.x, k.x, 1; JMPC.eq top, k.x, 2; ADD t, t, a", "MUL",
         true},
        {"LOAD m, $, 16u; ADD q, m, 1u; STORE q, $, 16u, q", "LOAD", false},
        {"BARRIER; LOAD m, $, 16u; MOV on, m", "LOAD", false},
        {"LOAD m, $, 16u; JMPC.eq done, m.x, 0u", "LOAD", false},
        {"LOAD m, $, 16u; AND_BITWISE q, m, 1u; JMPC.eq done, q.x, 9u", "LOAD", false},
        {"LOAD m, $, 16u; AND_BITWISE q, m, 1u; JMPC.eq skip, q.x, 0u; MOV t.x, 1.0; LABEL skip:; "
         "JMPC.gt done, t.x, 0.5",
         "LOAD", false},
        // No thread changes a uniform block.
        {"LOAD m, given_BaseAddr, 16u; JMPC.eq done, m.x, 9u", "LOAD", true},
        {"BARRIER; LOAD m, given_BaseAddr, 16u; MOV on, m", "LOAD", true},
        {"LOAD m, alive_BaseAddr, 16u; MOV on, m", "LOAD", false},
        {"JMPC.gt skip, a.x, 0.0; MOV l.x, 0; LABEL inner:; MUL t, a, b; ADD l.x, l.x, 1; JMPC.lt "
         "inner, l.x, 2; LABEL skip:",
         "MUL", false},
        {"MOV l.x, 0; LABEL inner:; MUL t, a, b; ADD l.x, l.x, 1; JMPC.lt inner, l.x, 2", "MUL",
         true},
    };
    // `done` is where some bodies jump to leave early. The added `MOV p, t` reads `t` there, so a
    // product computed too soon would show after an early exit: in the row that leaves when `s.x`
    // is above 0.5, `t` must still hold what it had before.
    for (const auto& [body, watched, moves] : rows) {
        const std::string loop = fourRounds(body) + "; LABEL done:; MOV p, t";
        // With a value from before the loop, `m` is no register whose readers are known at once.
        for (const std::string& code : {loop, "MOV m, n; " + loop + "; MOV on, m"}) {
            const std::string after = optimized(code, "opts:2", kGivenAndF);
            // `find` gives the first occurrence, or the largest possible number if there is none,
            // which then counts as not moved.
            EXPECT_EQ(after.find(watched) < after.find("LABEL top"), moves) << after;
        }
    }
    // The evaluator knows no gathers.
    Trial gathers = loopPass("opts:2");
    gathers.isRun = false;
    const std::string start = "MOV k.x, 0; MOV s, a; MOV t, a; ", gather = "VX_GATHER m, $, i; ",
                      end = "ADD k.x, k.x, 1; JMPC.lt top, k.x, 4; MOV o, s; MOV p, t";
    // With a STORE to `$` in the loop the gather has to stay. Without it, the gather and the MOV
    // that reads it go into a block with a new label in front of `top`, and only the counter is
    // left inside.
    expectRewrites(
        gathers,
        {{start + "LABEL top:; " + gather + "MOV on, m; STORE q, $, 16u, n; " + end},
         {start + "LABEL top:; " + gather + "MOV on, m; " + end,
          start + "LABEL #main_label_0:; " + gather + "MOV on, m; NOP; LABEL top:; " + end}});
}

// `m` does not change, and so the loop need not add it to each place.
TEST(Loops, AddressTakesOverWhatIsFixedOfAPlace) {
    // The byte offset is `(m.x + k.x) * 4`. Only `k.x` changes, so `m.x * 4` can be added once to
    // the address in front of the loop. The callers cut `m.x` to 0 to 7, so with `k.x` up to 3 the
    // offset is at most 40.
    const std::string place = "ADD l.x, int m.x, k.x; MUL q.x, uint l.x, 4u; ";
    // The rows that keep their code show what forbids the change: another reader of `l.x` that
    // needs the full sum, an `m.x` that grows in the loop, a volatile block, and an access that a
    // branch can skip.
    const struct {
        std::string body;
        bool moves;
    } rows[] = {
        {place + "LOAD v.x, $, q.x; MOV on.x, uint v.x", true},
        {place + "STORE uint t.x, $, q.x, n.x", true},
        {place + "ADD uint v.x, $, q.x; STORE uint t.x, uint v.x, 0u, n.x", true},
        {place + "LOAD v.x, $, q.x; MOV on.x, uint v.x; MOV oi.x, l.x", false},
        {place + "ADD m.x, m.x, 1u; STORE uint t.x, $, q.x, n.x", false},
        {place + "LOAD v.x, alive_BaseAddr, q.x; MOV on.x, uint v.x", false},
        {"JMPC.eq skip, k.x, 1; " + place + "STORE uint t.x, $, q.x, n.x; LABEL skip:", false},
    };
    for (const auto& [body, moves] : rows) {
        const std::string code =
            optimized("AND_BITWISE m.x, n.x, 7u; " + fourRounds(body), "opts:2", kGivenAndF);
        // In front of the loop the given code has no ADD, while the counter's own ADD remains
        // inside. The first ADD therefore comes before the label just when the new address is
        // computed there.
        EXPECT_EQ(code.find("ADD") < code.find("LABEL top"), moves) << code;
    }
    // Two addresses in one register
    optimized("AND_BITWISE m.x, n.x, 7u; ADD m.y, $, 0u; ADD m.z, $, 64u; " +
                  fourRounds(place + "LOAD q.y, m.y, q.x; LOAD q.z, m.z, q.x; SUB on.x, q.y, q.z"),
              "opts:2");
    // The bytes stay in their order.
    const ShaderPtr shader =
        smallShader("AND_BITWISE m.x, n.x, 7u; " + fourRounds(rows[0].body), kGivenAndF);
    // Looks for the load anew at each call, because the pass may have put other instructions or
    // operands in place of those seen before. It expects that `main` has a load; the walk has no
    // other end.
    const auto load = [&] {
        NUR_Inst* inst = tzc::firstInst(shader->mainFunction);
        while (inst->opcode != NUR_OP_LOAD) inst = inst->next;
        return inst;
    };
    // The flag sits on the address operand, which is the very operand that the pass replaces in
    // this body. The new operand must take the flag over, or the bytes would be read in another
    // order.
    load()->src[0]->isBigEndian = 1;
    EXPECT_EQ(judge(shader.get(), loopPass("opts:2")), "");
    EXPECT_TRUE(load()->src[0]->isBigEndian);
}

// Nothing else writes `t`, but the first inner round reads what the outer round before has left.
TEST(Loops, WhatAnEarlierVisitLeftIsAnOlderValueToo) {
    // The reader is once an instruction in the loop and once a called function, which must count
    // as reading `t` too. In the second outer round `v` is `b + 1`, but the first inner round
    // still has to read `b * 2` from the round before. A product moved in front of `inner` would
    // give it `(b + 1) * 2`.
    for (const std::string reader : {"ADD s, s, t", "CALL @f"}) {
        const std::string code = optimized(
            "MOV s, a; MOV v, b; MOV k.x, 0; LABEL outer:; MOV l.x, 0; LABEL inner:; JMPC.eq "
            "first, k.x, 0; " +
                reader +
                "; LABEL first:; MUL t, v, 2.0; ADD l.x, l.x, 1; JMPC.lt inner, l.x, 2; ADD v, v, "
                "1.0; ADD k.x, k.x, 1; JMPC.lt outer, k.x, 3; MOV o, s",
            "opts:2", "function @f(void)() {\nADD s, s, t\nRET\n}");
        EXPECT_GT(code.find("MUL"), code.find("LABEL inner")) << code;
    }
    // Nor can the address take over what is fixed in one visit.
    optimized(
        "AND_BITWISE m.x, n.x, 3u; MOV on, 0u; MOV k.x, 0; LABEL outer:; MOV k.y, 0; LABEL inner:; "
        "JMPC.eq first, k.x, 0; LOAD v.x, $, q.x; ADD on.x, on.x, uint v.x; LABEL first:; ADD l.x, "
        "int m.x, k.y; MUL q.x, uint l.x, 4u; ADD k.y, k.y, 1; JMPC.lt inner, k.y, 3; ADD m.x, "
        "m.x, "
        "4u; ADD k.x, k.x, 1; JMPC.lt outer, k.x, 3",
        "opts:2");
}

// An EMIT leaves all outputs undefined.
TEST(Loops, EachVertexGetsItsOutputsAnew) {
    // `a` and `b` stay the same in all three rounds, so by its sources alone the ADD could leave
    // the loop. Then only the first vertex would have a defined `o`.
    expectRewrites(loopPass("opts:2"),
                   {{"MOV k.x, 0; LABEL top:; ADD o, a, b; EMIT0; ADD k.x, k.x, "
                     "1; JMPC.lt top, k.x, 3",
                     Rewrite::kUnchanged, kGeometry}});
}

// Stored shaders may have such operands.
TEST(Loops, KeepWhatNamesItsRegisterByNumber) {
    Trial trial = loopPass("opts:2");
    // Turns the first source of the product into an operand of another kind. The body changes `v`
    // at its end, so the pass has to recognize that this operand reads the register written there;
    // otherwise it would take the product for unchanging and move it out.
    trial.prepare = [](NUR_Shader* shader) {
        for (NUR_Inst* inst : instsOf(shader->mainFunction))
            if (inst->opcode == NUR_OP_MUL) inst->src[0]->kind = NUR_OPND_VIRREG;
    };
    expectRewrites(trial, {{fourRounds("MUL t, v, b; ADD s, s, t; ADD v, v, a")}});
}

// With `licm:4` even the short loop here counts as large. A product moved out of it would hold a
// register through all rounds, so one that is read only inside stays inside.
TEST(Loops, LargeOnesKeepWhatOnlyTheyRead) {
    const std::string loop = fourRounds("MUL v, a, b; ADD s, s, v");
    const std::string code = optimized(loop, "opts:2:licm:4");
    EXPECT_GT(code.find("MUL"), code.find("LABEL top"));
    // Also where nothing stands in front of the product, as behind a loop inside.
    const std::string inner =
        "MOV l.x, 0; LABEL in:; ADD t, t, b; ADD l.x, l.x, 1; JMPC.lt in, l.x, 3; ";
    // The jump back of the inner loop ends a block, so the product is the first instruction of the
    // next one.
    const std::string outer =
        optimized(fourRounds(inner + "MUL v, a, b; ADD s, s, v"), "opts:2:licm:4");
    EXPECT_GT(outer.find("MUL"), outer.find("LABEL top")) << outer;
    // Copies compute it once, but for a product that each adds to something.
    EXPECT_EQ(occurrences(optimized(loop, "opts:6:licm:4"), "MUL"), 4u);
    // A SUB counts like an ADD here: each of the four copies keeps its own product beside the
    // operation that takes it up.
    const std::string difference = fourRounds("MUL v, a, b; SUB s, s, v");
    EXPECT_EQ(occurrences(optimized(difference, "opts:6:licm:4"), "MUL"), 4u);
    // MAX adds nothing to the product, so one product before the copies serves all four.
    const std::string other = fourRounds("MUL v, a, b; MAX s, s, v");
    EXPECT_EQ(occurrences(optimized(other, "opts:6:licm:4"), "MUL"), 1u);
}

// Values that are alive all through the loop leave no registers for others: in a large loop, or for
// more than a few.
TEST(Loops, AreSparedMoreWorkWhileThereAreRegisters) {
    // Twenty products, each of which a MAX reads at once and nothing reads behind the loop. Moving
    // them all out would need twenty registers for the whole loop.
    std::string many;
    for (uint32_t i = 0; i < 20; ++i) {
        const std::string reg = "float temp(" + std::to_string(400 + i) + ")";
        many += "MUL " + reg + ", a.x, " + std::to_string(i) + ".5; MAX s.x, s.x, " + reg + "; ";
    }
    // The `taken` registers are written before the loop and read behind it, so they are alive
    // through all of it. Their numbers begin at 300 and those of the products at 400, which keeps
    // the two groups apart.
    for (const uint32_t taken : {4, 20}) {
        std::string before, after;
        for (uint32_t i = 0; i < taken; ++i) {
            const std::string reg = "vec4 temp(" + std::to_string(300 + i) + ")";
            before += "ADD " + reg + ", a, " + std::to_string(i) + ".0; ";
            after += "; ADD o, o, " + reg;
        }
        // Counts the products from the label on, that is, those that did not leave. What is added
        // behind the loop has only ADDs and cannot disturb the count.
        const auto staying = [&](const std::string& body, const std::string& options) {
            const std::string code = optimized(before + fourRounds(body) + after, options);
            return occurrences(code.substr(code.find("LABEL top")), "MUL");
        };
        // With 4 registers taken the product leaves even a loop that counts as large; with 20
        // taken it stays.
        EXPECT_EQ(staying("MUL v, a, b; MAX s, s, v", "opts:2:licm:4"), taken == 4 ? 0u : 1u);
        // Under `licm:100` this loop, with about 42 instructions, is not large. All twenty
        // products leave while 4 registers are taken; with 20 taken, 16 leave and 4 stay.
        EXPECT_EQ(staying(many, "opts:2:licm:100"), taken == 4 ? 0u : 4u);
    }
}

// The block in front of the loop then begins the function, and is newer than all else there.
TEST(Loops, RegistersAreCountedWhereAFunctionBeginsWithALoop) {
    // No counter can be set before a loop that begins the function, so this one counts in memory.
    // Each round adds 1 to the word at `$` and goes on while its two lowest bits are not 0.
    // Whatever the word holds at first, the loop ends after at most four rounds.
    const std::string code = optimized(
        "LABEL top:; LOAD m, given_BaseAddr, 16u; MOV on, m; MUL v, a, b; MAX o, v, b; "
        "LOAD q.x, $, 0u; ADD q.x, q.x, 1u; STORE uint t.x, $, 0u, q.x; "
        "AND_BITWISE l.x, int q.x, 3; JMPC.ne top, l.x, 0",
        "opts:2:licm:4", kGivenAndF);
    EXPECT_LT(code.find("LOAD"), code.find("LABEL top")) << code;
    EXPECT_LT(code.find("MUL"), code.find("LABEL top")) << code;
}

TEST(Loops, LoseWhatIsOnlyReadToChangeIt) {
    expectRewrites({{TZC_PASS(TZC_LOOP)}, "-LOOP:opts:2", {}, nullptr, false},
                   {{"MOV k, 0; LABEL x:; VX_ABSDIFF l, k, i; ADD k.x, k.x, 1; JMPC.lt x, k.x, 3; "
                     "MOV oi, k"}});
    // `v` is set to `b` again at the start of each round, and nothing behind the loop reads it.
    // The sum written to `v` is therefore lost each time and its ADD can go; what remains is the
    // ADD for `s` and the one for the counter.
    const std::string code =
        optimized(fourRounds("MOV v, b; MOV q, v; ADD v, v, 1.0; ADD s, s, a"), "opts:2");
    EXPECT_EQ(occurrences(code, "ADD"), 2u) << code;
}

// Else their cost would be the square of their number.
TEST(Loops, ByTheDozenInEachOtherStayAsTheyAre) {
    for (const uint32_t depth : {3u, 100u}) {
        std::string loops = "MUL t, a, b; ADD s, s, t";
        // Wraps from the inside outwards, so `l0` is the innermost loop and the last label the
        // outermost. `k.x` is 1 and each test asks whether it is below 0, so each loop runs once,
        // however deep the nest is.
        for (uint32_t i = 0; i < depth; ++i) {
            const std::string label = "l" + std::to_string(i);
            loops = "LABEL " + label + ":; " + loops + "; JMPC.lt " + label + ", k.x, 0";
        }
        const std::string code =
            optimized("MOV k.x, 1; MOV s, a; " + loops + "; MOV o, s", "opts:2");
        // `l0` begins no other label here, as `l1` would begin `l10`, so the search cannot find
        // the wrong loop. At depth 3 the product leaves the innermost loop; at depth 100 it must
        // stay.
        EXPECT_EQ(code.find("MUL") < code.find("LABEL l0"), depth == 3) << depth;
    }
}

// The loop has two ways back, a conditional one and a plain jump, and may run no round at all if
// `l.x` is 0. The first test therefore has to remain in front, while its opposite, `lt` for `ge`,
// goes to the end, where leaving the loop means falling into `done`.
TEST(Loops, TestMovesToTheBottom) {
    const std::string loop =
        "MOV k.x, 0; MOV s, a; AND_BITWISE l.x, i.x, 7; LABEL top:; JMPC.ge done, k.x, l.x; ADD "
        "k.x, k.x, 1; JMPC.eq top, k.x, 2; ADD s, s, b; JMP top; LABEL done:; MOV o, s";
    const std::string code = optimized(loop, "opts:1");
    EXPECT_THAT(code, testing::ContainsRegex("JMPC.ge done.*JMPC.lt [^;]*, k.x, l.x; LABEL done"));
    // A blank before and a comma or semicolon behind match `top` as the target of a jump but not
    // in `LABEL top:`. Neither of the two old jumps may still lead to the old test.
    EXPECT_EQ(occurrences(code, " top,") + occurrences(code, " top;"), 0u) << code;
    // One way back is no jump.
    const std::string falling =
        "MOV k.x, 0; MOV s, a; AND_BITWISE l.x, i.x, 7; JMP top; LABEL again:; ADD s, s, b; LABEL "
        "top:; JMPC.ge done, k.x, l.x; ADD k.x, k.x, 1; JMPC.eq again, k.x, 2; JMP top; LABEL "
        "done:; MOV o, s";
    EXPECT_EQ(optimized(falling, "opts:1"), falling);
}

// While the test stands at the top, the product may not go in front of it, since with `l.x` at 0
// it is not computed at all. Once the test is at the bottom there is a place behind the first test
// and before the loop, which is reached only if a round will run. The pattern asks for just this
// order.
TEST(Loops, WhatStoodBehindTheTestLeavesTheLoopToo) {
    const std::string code = optimized(
        "MOV k.x, 0; MOV s, a; AND_BITWISE l.x, i.x, 7; LABEL top:; JMPC.ge done, k.x, l.x; MUL t, "
        "a, b; ADD s, s, t; ADD k.x, k.x, 1; JMP top; LABEL done:; MOV o, s",
        "opts:3");
    EXPECT_THAT(code, testing::ContainsRegex("JMPC.ge done.*MUL.*LABEL.*ADD.*JMPC.lt")) << code;
}

// That not all channels are at their bound does not mean that all are below it.
TEST(Loops, TestOfSeveralChannelsStaysAtTheTop) {
    // In the first loop `k.xy` runs through (0, 2), (1, 3) and (2, 4). There `ge` 4 does not hold
    // for both channels, so the loop goes on; but `lt` 4 does not hold for both either, and a test
    // turned round would end the loop two rounds too soon.
    expectRewrites(loopPass("opts:1"),
                   {{"MOV k.x, 0; MOV k.y, 2; MOV o, a; LABEL top:; JMPC.ge done, ivec2 k.xy, 4; "
                     "ADD k.xy, k, 1; ADD o, o, b; JMP top; LABEL done:"},
                    // a condition without an opposite
                    {"MOV o, a; AND_BITWISE m.x, n.x, 7u; MOV m.y, 0u; LABEL top:; JMPC.and done, "
                     "m.x, m.y; ADD m.y, m.y, 1u; ADD o, o, b; JMP top; LABEL done:"}});
}

TEST(Loops, CountTheirRounds) {
    // The rounds are worked out in the type of the counter. From 1 by `MUL 3` up to 30 the values
    // are 3, 9, 27 and 81, which makes 4 rounds. Ten float additions of 0.01 stay just below 0.1,
    // so that row takes 11. A count of 17 is too many to copy. Where a call, a second update, a
    // modifier, a narrow type or a changing bound makes the count unsure, the loop stays.
    const struct {
        // The code puts MOV before `start` and `JMPC.` before `test`, so `k.x, 0` becomes `MOV
        // k.x, 0`. A semicolon in `start` or `update` brings in further instructions, such as a
        // call between the start and the loop.
        const char* start;
        const char* update;
        const char* test;
        size_t copies;  // 1 with a jump: it stays
        // Tells a loop that was kept from one that runs a single round: both have one copy, but
        // only the first still jumps back.
        bool stays = false;
    } rows[] = {
        {"k.x, 0", "ADD k.x, k.x, 1", "lt top, k.x, 4", 4},
        {"k.y, 0", "ADD k.y, 3, k.y", "gt top, 10, k.y", 4},
        {"k.x, 0", "ADD k.x, k.x, 3", "le top, k.x, 9", 4},
        {"k.x, 10", "SUB k.x, k.x, 1", "lt top, k.x, 5", 1},
        {"k.x, 1", "MUL k.x, k.x, 3", "lt top, k.x, 30", 4},
        {"k.x, 1", "MUL k.x, 3, k.x", "lt top, k.x, 30", 4},
        {"m.x, 64u", "RSHIFT m.x, m.x, 2u", "gt top, m.x, 0u", 4},
        {"t.x, 0.0", "ADD t.x, t.x, 0.01", "lt top, t.x, 0.1", 11},
        {"t.x, 0.0", "ADD t.x, t.x, 0.25", "ne top, t.x, 1.0", 4},
        {"k.x, 0", "ADD k.x, k.x, 1; COMPARE.lt l.x, k.x, 3; CSELECT.selmsb l.x, l.x, 1, 0",
         "ne top, l.x, 0", 3},
        {"k.x, 0", "ADD k.x, k.x, 1; COMPARE.ge l.x, k.x, 3; CSELECT.selmsb l.x, l.x, 1, 0",
         "eq top, l.x, 0", 3},
        {"k.x, 0",
         "MOV l.y, 0; ADD k.x, k.x, 1; COMPARE.lt l.x, k.x, 3; CSELECT.selmsb l.x, l.y, 1, 0",
         "ne top, l.x, 0", 1, true},
        {"k.x, 0", "JMPC.gt done, s.x, 1.0; ADD k.x, k.x, 1", "lt top, k.x, 5", 5},
        {"k.x, 0", "ADD k.x, k.x, 1", "lt top, k.x, 17", 1, true},
        {"k.x, 2.neg", "ADD k.x, k.x, 1", "lt top, k.x, 4", 1, true},
        {"k.x, 1", "MUL k.x, k.x, 2", "le top, k.x, 8", 4},
        {"m.x, 3u", "SUB m.x, m.x, 1u", "gt top, m.x, 0u", 3},
        {"k.x, 15", "SUB k.x, 7, k.x", "gt top, k.x, 0", 1, true},  // counts nothing
        {"m.x, 0u", "ADD m.x, m.x, 2u", "ne top, m.x, 8u", 4},
        {"t.x, -1.0", "ADD t.x, t.x, 1.0", "le top, t.x, 1.0", 3},
        {"t.x, 1.0", "MUL t.x, t.x, 0.5", "gt top, t.x, 0.1", 1, true},
        {"k.x, -9", "ADD k.x, k.x, 1", "gt top, k.abs.x, 4", 1, true},
        {"k.x, 0", "ADD k.x, k.x, 1; ADD k.x, k.x, 1", "lt top, k.x, 4", 1, true},
        {"k.x, 0", "LABEL inner:; ADD k.x, k.x, 1; AND_BITWISE l.x, k.x, 1; JMPC.ne inner, l.x, 0",
         "lt top, k.x, 9", 1, true},
        {"s.x, 0.0", "CALL @f; ADD s.x, s.x, 1.0", "lt top, s.x, 4.0", 1, true},
        {"k.x, 0", "CALL @f; ADD k.x, k.x, 1", "lt top, k.x, 4", 1, true},
        {"ushort m.x, 0", "ADD ushort m.x, ushort m.x, 1", "lt top, ushort m.x, 4", 1, true},
        {"k.x, 0", "ADD k.isat.x, k.x, 1", "lt top, k.x, 4", 1, true},
        {"k.x, 4", "ADD k.x, k.x, 1.neg", "gt top, k.x, 0", 1, true},
        {"m.x, 64u", "RSHIFT m.x, int m.x, 2u", "gt top, m.x, 0u", 1, true},
        {"t.x, 4.0", "SUB t.x, t.x, 1.0", "gt top, t.x, 0.0", 4},
        {"k.x, 0", "ADD k.x, k.x, 1; COMPARE.lt l.x, k.x, 3; CSELECT.selmsb l.x, l.x, 1, 0",
         "ne top, l.x, 1", 1, true},
        {"k.x, 0", "ADD k.x, k.x, 1; COMPARE.lt l.x, k.x, 3; CSELECT.selmsb l.x, l.x, 0, 1",
         "ne top, l.x, 0", 1, true},
        {"k.x, 0", "ADD k.x, k.x, 1; COMPARE.lt l.x, k.x, 3; CSELECT.selmsb l.isat.x, l.x, 1, 0",
         "ne top, l.x, 0", 1, true},
        {"k.x, 0", "ADD k.x, k.x, 1; COMPARE.lt l.x, k.x, 3; CSELECT.selmsb l.x, l.x, 1.neg, 0",
         "ne top, l.x, 0", 1, true},
        {"t.x, 0.0", "ADD t.x, t.x, 1.0", "lt top, t.x, 4", 1, true},
        {"k.x, 0; MOV k.y, 8", "ADD k.x, k.x, 1; SUB k.y, k.y, 1", "lt top, k.x, k.y", 1, true},
        {"k.x, 0; MOV k.y, 2", "ADD k.x, k.x, 1", "lt top, ivec2 k.xy, 4", 1, true},
        {"s.x, 0.0; CALL @f", "ADD s.x, s.x, 1.0", "lt top, s.x, 4.0", 1, true},
        {"k.x, 0; CALL @f", "ADD k.x, k.x, 1", "lt top, k.x, 4", 4},
        {"k.x, 0", "BARRIER; ADD k.x, k.x, 1", "lt top, k.x, 1", 1},
        {"t.sat.x, 0.0", "ADD t.x, t.x, 0.25", "ne top, t.x, 1.0", 1, true},
    };
    for (const auto& [start, update, test, copies, stays] : rows) {
        // MAD is the mark that is counted. It builds on its own last result and `o` reads it at
        // the end, so no copy can be merged or dropped. `done` is there for the row that leaves
        // early.
        const std::string code = optimized(std::string("MOV s, a; MOV v, a; MOV ") + start +
                                               "; LABEL top:; MAD v, v, b, a; " + update +
                                               "; JMPC." + test + "; LABEL done:; MOV o, v",
                                           "opts:4", kChangesS);
        EXPECT_EQ(occurrences(code, "MAD"), copies) << code;
        EXPECT_EQ(occurrences(code, " top,"), stays) << code;
    }
    // Two ways lead in, each with a start of its own.
    expectRewrites(
        loopPass("opts:4"),
        {{"MOV o, a; MOV k.x, 0; JMPC.lt top, i.x, 0; MOV k.x, 2; LABEL top:; MAD o, o, b, a; "
          "ADD k.x, k.x, 1; JMPC.lt top, k.x, 4"},
         // One round counts several times, in a cycle with two entries.
         {"MOV v, a; MOV k.x, 0; LABEL top:; MAD v, v, b, a; JMPC.lt two, i.x, 0; LABEL one:; ADD "
          "v, v, a; LABEL two:; ADD k.x, k.x, 1; AND_BITWISE l.x, k.x, 1; JMPC.ne one, l.x, 0; "
          "JMPC.lt top, k.x, 9; MOV o, v"}});
}

// A result that only its own next round reads, as in `MUL v, v, b`, is as useless as one that
// nothing reads. If `ADD s, s, v` stands before the product, the next round reads it, and all four
// products stay although no round follows the last. The loop with a BARRIER is not copied, hence
// its 1.
TEST(Loops, LoseWhatNobodyReads) {
    const struct {
        const char* body;
        size_t copies;
    } rows[] = {
        {"MUL v, a, b", 0},
        {"MUL v, v, b", 0},
        {"MUL l.x, k.x, 3; I2F v.x, l.x", 0},
        {"MUL v, a, b; ADD s, s, v", 4},
        {"MUL t, t, b", 4},  // read behind the loop
        {"ADD s, s, v; MUL v, a, b", 4},
        {"BARRIER; MUL s, s, b", 1},
    };
    for (const auto& [body, copies] : rows) {
        const std::string code = optimized(fourRounds(body), "opts:4");
        EXPECT_EQ(occurrences(code, "MUL"), copies) << code;
    }
}

// Copies save little of a long round.
TEST(Loops, LongRoundsDoNotDoubleTheShader) {
    // Four rounds of 60 products are copied and give 240. Four rounds of 120 are not, so the count
    // stays at 120.
    for (const auto& [length, copies] : {std::pair{60, 240u}, {120, 120u}}) {
        std::string body = "MUL s, s, b";
        for (int i = 1; i < length; ++i) body += "; MUL s, s, b";
        EXPECT_EQ(occurrences(optimized(fourRounds(body), "opts:4"), "MUL"), copies);
    }
}

// Each loop alone would.
TEST(Loops, AllCopiesTogetherFitTheChip) {
    const TZC_HW_CONFIG chip = useChip();
    Trial trial = loopPass("opts:4:puf:8");
    trial.isRun = false;
    // With an instruction cache it runs longer code than it holds.
    if (tzcHW_HasFeature(&chip, TZC_HW_SEPARATE_START_END_STATES))
        trial.features = {TZC_HW_SEPARATE_START_END_STATES};
    const uint32_t limit = chip.caps.psInstLimit;
    // The bound 8 makes the number of rounds known, so that a loop can be replaced by copies
    // altogether. With `l.x`, which is anything from 0 to 63, only several rounds at a time are
    // possible.
    for (const std::string bound : {"8", "l.x"}) {
        std::string code = "MOV on, n; AND_BITWISE l.x, i.x, 63";
        // Each loop has about six instructions with its label, so without copies all of them fill
        // less than half of the limit. Copied in full, one loop needs at least 16, namely eight
        // loads and eight additions, and together they would pass the limit. The length must
        // therefore end between the two: some loops are copied, but not all.
        for (uint32_t i = 0; i < limit / 16; ++i) {
            const std::string label = "l" + std::to_string(i);
            code += "; MOV k.x, 0; LABEL " + label +
                    ":; LOAD q, $, 16u; ADD on, on, q; ADD k.x, k.x, 1; JMPC.lt " + label +
                    ", k.x, " + bound;
        }
        const ShaderPtr shader = smallShader(code);
        ASSERT_EQ(judge(shader.get(), trial), "");
        const uint32_t length = NUR_Shader_GetTotalInstCount(shader.get());
        EXPECT_GT(length, limit / 2);
        EXPECT_LE(length, limit);
    }
}

// What follows from the counter, what is the same in all rounds, and what other code reads.
TEST(Loops, CopiesComputeWhatTheLoopDid) {
    // Values that copies can get wrong though the number of rounds is right. `SUB l.x, 1, l.x`
    // alternates between 1 and 0. After `LSHIFT l.x, k.x, 8` the code behind the loop must read
    // 768, from the last round with `k.x` at 3. Where the product can be skipped, `v` may come
    // from an earlier round.
    const std::string codes[] = {
        fourRounds("I2F v.x, k.x; ADD s, s, v.x"),
        fourRounds("JMPC.gt out, s.x, 1.0; ADD s, s, a") + "; LABEL out:; I2F o.x, k.x",
        "MOV l.x, 0; " + fourRounds("SUB l.x, 1, l.x; I2F v.x, l.x; ADD s, s, v.x"),
        fourRounds("LSHIFT l.x, k.x, 8") + "; MOV oi.x, l.x",
        fourRounds("JMPC.gt skip, s.x, 1.0; MUL v, a, b; LABEL skip:; ADD s, s, v"),
        fourRounds("MUL v, a, b; ADD s, s, v") +
            "; MOV k.x, 0; LABEL next:; MUL v, s, b; ADD s, s, v; ADD k.x, k.x, 1; JMPC.lt next, "
            "k.x, 4; MOV p, s",
        fourRounds("MOV m.x, 1u; ADD q.xy, m.x, 1u; ADD l.x, q.x, 1; I2F v.x, l.x; ADD s, s, v.x"),
    };
    // The returned code is of no interest here; the check is the comparison inside `optimized`.
    for (const std::string& code : codes) optimized(code, "opts:4");
}

// The outer counter takes the values 1, 2 and 3. Once the outer loop is copied, the bound of each
// inner loop is a known number, and the inner loops run 1 + 2 + 3 = 6 rounds without any jump.
TEST(Loops, InnerBoundsFollowFromTheOuterCounter) {
    const std::string code = optimized(
        "MOV v, a; MOV k.x, 1; LABEL top:; MOV l.x, 0; LABEL inner:; MAD v, v, b, a; ADD l.x, l.x, "
        "1; JMPC.lt inner, l.x, k.x; ADD k.x, k.x, 1; JMPC.lt top, k.x, 4; MOV o, v",
        "opts:4");
    EXPECT_EQ(occurrences(code, "MAD"), 6u) << code;
    EXPECT_EQ(occurrences(code, "JMPC"), 0u) << code;
}

// Every number of rounds that is left over, in both directions, and bounds at the end of the range.
TEST(Loops, ThoseThatReadMemoryRunSeveralRoundsAtATime) {
    // The bound is in a register, so the code may not depend on `rounds`. The four loads are three
    // for the rounds done together under `puf:3` and one for those left over. Even with 0 the test
    // at the bottom lets one round run.
    for (int rounds = 0; rounds < 11; ++rounds) {
        const std::string n = std::to_string(rounds);
        // The third row starts next to the smallest int. A bound lowered by several steps of 2
        // would wrap round to a large positive number there, and the loop would run far too long.
        const std::string rows[][3] = {
            {"MOV k.x, 0; MOV l.x, " + n, "ADD k.x, k.x, 1", "lt top, k.x, l.x"},
            {"MOV k.x, " + n + "; MOV l.x, 0", "SUB k.x, k.x, 1", "le top, l.x, k.x"},
            {"MOV k.x, -2147483647; ADD l.x, k.x, " + n, "ADD k.x, k.x, 2", "le top, k.x, l.x"},
            {"MOV m.y, 0u; MOV m.z, " + n + "u", "ADD m.y, m.y, 1u", "lt top, m.y, m.z"},
            {"MOV k.x, 0; MOV k.y, " + n,
             "ADD k.x, k.x, 1; COMPARE.lt l.x, k.x, k.y; CSELECT.selmsb l.x, l.x, 1, 0",
             "ne top, l.x, 0"},
        };
        for (const auto& [start, update, test] : rows) {
            const std::string code =
                optimized("MOV on, n; " + start + "; LABEL top:; LOAD q, $, 16u; ADD on, on, q; " +
                              update + "; JMPC." + test,
                          "opts:4:puf:3");
            EXPECT_EQ(occurrences(code, "LOAD"), 4u) << code;
        }
    }
    // The bound changes, or the counter is none that adds whole numbers.
    for (const auto& [start, update, test] : std::vector<std::array<std::string, 3>>{
             {"k.x, 0; MOV l.x, 9", "SUB l.x, l.x, k.x; ADD k.x, k.x, 1", "lt top, k.x, l.x"},
             {"k.x, 1; MOV l.x, 99", "MUL k.x, k.x, 3", "lt top, k.x, l.x"},
             {"k.x, 0; MOV l.x, 9", "ADD k.x, k.x, 1", "ne top, k.x, l.x"},
             {"m.x, 0u; MOV l.x, 9", "ADD m.x, m.x, 1u", "lt top, m.x, l.x"},
             {"s.x, 0.0; MOV s.y, 4.5", "ADD s.x, s.x, 1.0", "lt top, s.x, s.y"}}) {
        // None of these loops may run several rounds at a time. A test with `ne`, for example,
        // works only if the counter meets the bound exactly, and in larger steps it could pass it.
        const std::string code =
            optimized("MOV on, n; MOV " + start + "; LABEL top:; LOAD q, $, 16u; ADD on, on, q; " +
                          update + "; JMPC." + test,
                      "opts:4");
        EXPECT_EQ(occurrences(code, "LOAD"), 1u) << code;
    }
    // With `puf:1` one round at a time is all that is allowed, which is the loop as it stands.
    expectRewrites(loopPass("opts:4:puf:1"),
                   {{"MOV on, n; MOV k.x, 0; MOV l.x, 9; LABEL top:; LOAD q, $, 16u; ADD on, on, "
                     "q; ADD k.x, k.x, 1; JMPC.lt top, k.x, l.x"}});
    // So many rounds never come.
    for (const std::string counts :
         {"MOV k.x, 0; LABEL top:; $; ADD k.x, k.x, 1; JMPC.lt top, k.x, 4",
          "MOV k.x, 4; LABEL top:; $; SUB k.x, k.x, 1; JMPC.gt top, k.x, 0",
          "MOV k.x, l.x; LABEL top:; $; ADD k.x, k.x, 1; JMPC.lt top, k.x, 4"}) {
        // The dollar sign in `counts` marks the place of the body and is escaped, since it means
        // the end of the text in a pattern. Under `fuf:1` these loops are not copied in full
        // although four rounds are known. The third starts at 0 or 1, so it runs four rounds or
        // three, known only when the shader runs.
        const std::string code =
            optimized("MOV on, n; AND_BITWISE l.x, i.x, 1; " +
                          std::regex_replace(counts, std::regex("\\$"),
                                             "LOAD q, given_BaseAddr, 16u; ADD on, on, q"),
                      "opts:4:fuf:1", kGivenAndF);
        EXPECT_EQ(occurrences(code, "LOAD"), 1u) << code;
    }
    // Of a long round only the test would go, and the shader would double for it.
    std::string body = "LOAD q, $, 16u; ADD on, on, q";
    for (int i = 0; i < 9; ++i) body += "; MUL on, on, q";
    EXPECT_EQ(occurrences(optimized("MOV on, n; MOV k.x, 0; MOV l.x, 9; LABEL top:; " + body +
                                        "; ADD k.x, k.x, 1; JMPC.lt top, k.x, l.x",
                                    "opts:4"),
                          "LOAD"),
              1u);
}

TEST(Loops, AnalysesAreNotBuiltAgainForEachFunction) {
    // Hooks into the pass and counts how often analyses are begun while the shader has no control
    // flow graph. `before` has to be called first, as it stores the manager that `buildsAnalyses`
    // reads.
    struct Counter : PassWatcher {
        void before(const Pass&, TZC_SHADER_PASS_MANAGER* manager) override { pm = manager; }
        void buildsAnalyses(bool isDone) override {
            // The hook gets `isDone` as false at the start of a build and true at its end; only
            // the start counts, so one build is not counted twice.
            count += !isDone && !tzcNUR_IsCFGBuilt(pm->analyses.shader);
        }
        TZC_SHADER_PASS_MANAGER* pm = nullptr;
        uint32_t count = 0;
    };
    // Makes a shader whose main function calls `functionCount` others, each with a loop that has a
    // product to move and rounds to copy, and returns the number of builds. The same shader is
    // made twice, because judging changes the first one and the count needs one that the pass has
    // not touched.
    const auto buildsWith = [](uint32_t functionCount) {
        std::string calls = "MOV s, a", functions;
        for (uint32_t i = 0; i < functionCount; ++i) {
            const std::string name = "@f" + std::to_string(i);
            calls += "; CALL " + name;
            functions += "function " + name +
                         "(void)() {\nMOV k.x, 0\nLABEL top:\nMUL t, a, b\nADD s, s, t\n"
                         "ADD k.x, k.x, 1\nJMPC.lt top, k.x, 4\nRET\n}\n";
        }
        const ShaderPtr judged = smallShader(calls + "; MOV o, s", functions);
        EXPECT_EQ(judge(judged.get(), loopPass("opts:7")), "");
        const ShaderPtr shader = smallShader(calls + "; MOV o, s", functions);
        Compiler compiler(shader.get(), useChip(), 0, "-LOOP:on:opts:7");
        Counter counter;
        // `counter` lives only in this call, so the former watcher must be put back before
        // returning, or the global pointer would be left dangling. The check in between is an
        // EXPECT, which goes on after a failure and so reaches that line.
        PassWatcher* outer = std::exchange(passWatcher, &counter);
        EXPECT_EQ(runPass(&compiler.pm, TZC_PASS(TZC_LOOP)), TZC_OK);
        passWatcher = outer;
        // Without this, two counts of zero from a watcher that is never called would also be
        // equal.
        EXPECT_GT(counter.count, 1u);
        return counter.count;
    };
    EXPECT_EQ(buildsWith(12), buildsWith(1));
}

TEST(Loops, TracesTellEveryStep) {
    const auto traceOf = [](const std::string& code) {
        const ShaderPtr shader = smallShader(code);
        // The first expected line of the trace names the shader by this number.
        shader->id = 1;
        Compiler compiler(shader.get(), useChip(), 0, "-LOOP:trace:0x3fff");
        hepTestCaptureConsole();
        EXPECT_EQ(compiler.run(TZC_PASS(TZC_LOOP)), "");
        return hepTestTakeConsole();
    };
    const std::string text = traceOf(fourRounds("MUL t, a, b; ADD s, s, t"));
    for (const char* line : {"Loop optimizations start for shader(1)",
                             "back bone bb ids: ", "new generated preHead:", "upbound:", "int 4",
                             "lowbound:", "full loop unrolling output:"}) {
        EXPECT_THAT(text, testing::HasSubstr(line));
    }
    // The counter goes from 0.5 through 1.5, 2.5 and 3.5 to 4.5. The trace must print both bounds
    // as floats, the start as 0.500000 and the end as 4.000000.
    const std::string byFloats = traceOf(
        "MOV t.x, 0.5; MOV s, a; LABEL top:; ADD s, s, b; ADD t.x, t.x, 1.0; JMPC.lt top, t.x, "
        "4.0; MOV o, s");
    EXPECT_THAT(byFloats, testing::HasSubstr("float 4.000000\n"));
    EXPECT_THAT(byFloats, testing::HasSubstr("\n0.500000\n"));
    // The start is an input and no constant, so there is no number to look for; the heading must
    // be printed all the same.
    const std::string fromVariable = traceOf(
        "MOV k.x, i.x; MOV s, a; LABEL top:; ADD s, s, b; ADD k.x, k.x, 1; JMPC.lt top, k.x, 4; "
        "MOV o, s");
    EXPECT_THAT(fromVariable, testing::HasSubstr("lowbound:"));
}

// Counted loops in, beside and behind each other. They share counters and registers, which are read
// anywhere.
class RandomLoops {
  public:
    // Everything is drawn from `random_`, so the seed of a failing run brings the same code back
    // in the same build. Each fourth seed is loose: its code sometimes reads channels of a `y`
    // register that the preceding straight code has not written.
    explicit RandomLoops(uint32_t seed) : random_(seed), isLoose_(!(seed % 4)) {}

    // The counts here must agree with the draws below: four `x`, four `y`, six `c` and four
    // elements of `ar`.
    static constexpr char kVariables[] = R"(
        uvec4 global x0;
        uvec4 global x1;
        uvec4 global x2;
        uvec4 global x3;
        uvec4 global y0;
        uvec4 global y1;
        uvec4 global y2;
        uvec4 global y3;
        ivec4 global c0;
        ivec4 global c1;
        ivec4 global c2;
        ivec4 global c3;
        ivec4 global c4;
        ivec4 global c5;
        uvec4[4] global ar;
    )";

    // Gives each variable a value first, so that even a loose read finds a defined one. At the end
    // `x0` to `x3` go to memory and four counters to an output; a wrong value in `y` or `ar` shows
    // only if it has found its way into one of these.
    std::string make() {
        text_ = "MOV x0, n";
        for (const char* name : {"x1", "x2", "x3", "y0", "y1", "y2", "y3"})
            add(std::string("MOV ") + name + ", n.yzwx");
        for (const char* name : {"ar[0]", "ar[1]", "ar[2]", "ar[3]"})
            add(std::string("MOV ") + name + ", n");
        for (uint32_t i = 0; i < 6; ++i) add("MOV c" + std::to_string(i) + ", i");
        // The values just given to the temporaries do not count as written, so reads prefer what
        // the random statements themselves write.
        defined_ = next_ = {};
        addStatements(0);
        for (uint32_t i = 0; i < 4; ++i)
            add("STORE q, $, " + std::to_string(16 * i) + "u, x" + std::to_string(i));
        add("MOV oi.x, c0.x; MOV oi.y, c1.x; MOV oi.z, c2.x; MOV oi.w, c3.x");
        return text_ + "; LABEL end:";
    }

  private:
    uint32_t below(uint32_t end) { return random_() % end; }
    bool isOneOf(uint32_t count) { return !below(count); }
    // While the text of a statement is built, `temporary` notes the written channels only in
    // `next_`. They become readable here, once the statement is complete, so its sources do not
    // take its own result for an earlier one. Behind a label or a conditional jump all of this is
    // forgotten, as the code there can be reached in another way or left before.
    void add(const std::string& code) {
        text_ += "; " + code;
        defined_ = next_;
        if (code.starts_with("LABEL") || code.starts_with("JMPC")) defined_ = next_ = {};
    }

    std::string reg() { return "x" + std::to_string(below(4)); }
    std::string channel() { return {'.', "xyzw"[below(4)]}; }
    std::string counter() { return "c" + std::to_string(below(6)) + ".x"; }
    // Most are read in the straight code that has written them.
    std::string temporary(bool isScalar = false) {
        const uint32_t number = below(4);
        // One bit for each channel: a single one for a scalar, otherwise all four in half of the
        // cases and any mix but the empty one in the rest. A mask of 5 gives `.xz`.
        const uint32_t mask = isScalar ? 1 << below(4) : isOneOf(2) ? 15 : 1 + below(15);
        std::string text = "y" + std::to_string(number) + ".";
        for (uint32_t i = 0; i < 4; ++i)
            if (mask >> i & 1) text += "xyzw"[i];
        next_[number] = defined_[number] | mask;
        return text;
    }
    std::string dest() {
        static constexpr const char* kMasks[] = {"", "", ".x", ".y", ".xy", ".zw", ".xyz", ".w"};
        return isOneOf(2) ? temporary() : reg() + kMasks[below(8)];
    }
    // Prefers a temporary with written channels in two of three cases. If the drawn one has none,
    // or in the third case, it takes a constant, an input or an `x` register.
    std::string source() {
        const uint32_t number = below(4), first = below(4);
        if (const uint32_t defined = isLoose_ && isOneOf(30) ? 15 : defined_[number];
            defined && !isOneOf(3)) {
            std::string text = "y" + std::to_string(number) + ".";
            // Goes round the four channels from `first` and takes those that are written, until
            // there are four letters or, after the first one, chance stops it. With `x` and `z`
            // written and `first` at 1 the full result is `.zxzx`. It ends because `defined` is
            // not 0 here.
            for (uint32_t i = first; text.size() < 7; ++i) {
                if (defined >> i % 4 & 1) text += "xyzw"[i % 4];
                if (text.size() == 4 && isOneOf(3)) break;
            }
            return text;
        }
        static constexpr const char* kOrders[] = {"", ".yzwx", ".xxxx", ".zwzw"};
        switch (below(6)) {
            case 0:
                return std::to_string(below(5)) + "u";
            case 2:
                return "n" + channel();
            case 3:
                return "n";
            case 1:
                return reg() + channel();
            default:
                return reg() + kOrders[below(4)];
        }
    }

    // Nine of the fifteen draws have a case of their own; the other six give an operation with two
    // sources. Counters are only read here and never written, which the loops rely on to come to
    // an end.
    void addStatement() {
        static constexpr const char* kOperations[] = {"ADD", "SUB", "MUL", "XOR_BITWISE", "MAX"};
        const std::string scalar = isOneOf(2) ? temporary(true) : reg() + channel();
        switch (below(15)) {
            // The lowest two bits of a counter are always 0 to 3, even if it is negative or has
            // wrapped, so the index stays within the four elements of `ar`.
            case 7: {
                const std::string index = temporary(true);
                add("AND_BITWISE " + index + ", " + counter() + ", 3");
                if (isOneOf(2)) return add("LDARR " + dest() + ", ar, " + index);
                return add("STARR ar, " + index + ", " + source());
            }
            case 8: {
                const std::string index = temporary(true);
                add("AND_BITWISE " + index + ", " + counter() + ", 3");
                // Turns the index into the offset of a vec4: a counter of 6 gives 2 and then 32.
                // These are the places 0, 16, 32 and 48 that `make` also writes at the end, so
                // loads and stores in the loops really meet.
                add("LSHIFT " + index + ", " + index + ", 4u");
                if (isOneOf(2)) return add("LOAD " + reg() + ", $, " + index);
                return add("STORE q, $, " + index + ", " + reg());
            }
            case 0:
                return add("ADD " + scalar + ", " + counter() + ", " + source());
            case 1:
                return add("MUL " + scalar + ", " + counter() + ", 3");
            case 2:
                return add("MOV " + dest() + ", " + source());
            case 3:
                return add("MOV " + scalar + ", " + counter());
            case 4:
                return add("CMOV.lt " + dest() + ", " + source() + ", 9u, " + source());
            case 5:
                return add("SELECT.lt " + dest() + ", " + counter() + ", 2, " + source());
            // The stores of this class end below 64, so this load gives the same value in each
            // round.
            case 6:
                return add("LOAD " + reg() + ", $, 128u");
            default:
                return add(std::string(kOperations[below(5)]) + " " + dest() + ", " + source() +
                           ", " + source());
        }
    }

    // Writes two to seven items: a statement that a jump may skip, a loop, or a plain statement.
    // Loops are allowed at depths 0 to 2, so at most three are nested. Each item uses up a number
    // for its label, so no label appears twice.
    void addStatements(uint32_t depth) {
        for (uint32_t left = 2 + below(6); left; --left) {
            const std::string label = "l" + std::to_string(labels_++);
            if (isOneOf(12)) {
                add("JMPC.lt " + label + ", " + (isOneOf(2) ? counter() : reg() + channel()) +
                    ", 2");
                addStatement();
                add("LABEL " + label + ":");
            } else if (depth < 3 && isOneOf(3)) {
                addLoop(depth, label);
            } else {
                addStatement();
            }
        }
    }

    // The loop ends for sure, since nothing inside writes `own` but its own ADD: it starts at 0 to
    // 2, grows by 1 or 2 and is compared with at most 5, which makes five rounds at most. Three
    // nested loops with two counters each need just the six there are. With deeper nests the
    // search for a free counter would never end.
    void addLoop(uint32_t depth, const std::string& label) {
        std::string own = counter();
        while (inUse_.contains(own)) own = counter();
        inUse_.insert(own);
        add("MOV " + own + ", " + std::to_string(below(3)));
        // Puts code, even whole loops, between the start of the counter and the loop that it
        // belongs to, so the start is not always found right in front.
        if (isOneOf(3)) addStatements(depth + 1);
        // If `other` stays equal to `own`, the loop has no second counter. A second one changes in
        // each round but does not decide how many there are, so it may grow or wrap as it likes.
        std::string other = own;
        if (isOneOf(2)) {
            while (inUse_.contains(other)) other = counter();
            inUse_.insert(other);
            add("MOV " + other + ", " + std::to_string(below(5)));
            if (isOneOf(4)) addStatement();
        }
        add("LABEL " + label + ":");
        addStatements(depth + 1);
        if (other != own) {
            const std::string updates[] = {"SUB O, 7, O", "MUL O, O, 3",    "XOR_BITWISE O, O, 1",
                                           "ADD O, O, O", "LSHIFT O, O, 1", "MOV O, 6"};
            // The pattern takes an `O` only at the end of a word, which spares those in MOV and
            // XOR_BITWISE. `SUB O, 7, O` becomes `SUB c4.x, 7, c4.x`.
            const std::string update =
                std::regex_replace(updates[below(6)], std::regex("O\\b"), other);
            add(update);
            if (isOneOf(2)) addStatements(depth + 1);
        }
        // One loop in six can also be left before its counter has risen, so what follows must find
        // the values of the unfinished round.
        if (isOneOf(6)) add("JMPC.eq " + label + "out, " + reg() + channel() + ", 7u");
        add("ADD " + own + ", " + own + ", " + std::to_string(1 + below(2)));
        if (isOneOf(3)) addStatement();
        add("JMPC.lt " + label + ", " + own + ", " + std::to_string(1 + below(5)));
        add("LABEL " + label + "out:");
        // Only enclosing loops keep their counters to themselves. From here on, loops beside or
        // behind this one may use the same registers with other starts and steps.
        inUse_.erase(own);
        inUse_.erase(other);
    }

    std::mt19937 random_;
    bool isLoose_;
    std::string text_;
    std::set<std::string> inUse_;
    uint32_t labels_ = 0;
    std::array<uint32_t, 4> defined_ = {}, next_ = {};  // channels of the temporaries
};

TEST(Loops, RandomNests) {
    for (const uint32_t seed : seeds(60)) {
        const std::string code = RandomLoops(seed).make();
        const ShaderPtr shader = smallShader(code, RandomLoops::kVariables);
        // Each third seed runs all three changes together, the others only the copying. As loose
        // code comes with each fourth seed, both kinds meet both options. The first failure ends
        // the test and prints the seed with its code.
        ASSERT_EQ(judge(shader.get(), loopPass(seed % 3 ? "opts:4" : "opts:7")), "")
            << "seed " << seed << "\n"
            << code;
    }
}

// What is known in a round is not all that the code reads of a register.
TEST(Loops, CopiesReadAllThatTheLoopDid) {
    const std::string count = "; ADD k.x, k.x, 1; JMPC.lt top, k.x, 3; MOV o, s";
    // `arr[1].x` starts at 0.0 and is read through an index that only the input decides. If `l.x`
    // is 1, the first row reads 0.0, 1.0 and 2.0 in its three rounds, so a copy must not go on
    // using the value from before the loop.
    const std::string array =
        "MOV s, a; MOV arr[0], a; MOV arr[1], b; MOV arr[1].x, 0.0; "
        "AND_BITWISE l.x, i.x, 1; MOV k.x, 0; LABEL top:; ";
    const std::pair<std::string, std::string> rows[] = {
        {array + "LDARR t, arr, l.x; ADD s, s, t; ADD arr[1].x, arr[1].x, 1.0" + count, ""},
        {array + "I2F arr[0].x, k.x; LDARR t.x, float arr.x, l.x; ADD s, s, t.x" + count, ""},
        // One channel of a packed result takes several of its source.
        {"MOV s, a; MOV l.y, i.y; MOV k.x, 0; LABEL top:; MOV l.x, k.x; CONVERT char_P2 q.x, ivec2 "
         "l.xy; CONVERT ivec2 l.zw, char_P2 q.xxxx; I2F v.xy, ivec2 l.zw; ADD vec2 s.xy, vec2 "
         "s.xy, vec2 v.xy" +
             count,
         ""},
        {"MOV o, 0.0; MOV p, 0.0; MOV oi, 0; MOV on, 0u; MOV k.x, 0; MOV o.x, 0.0; LABEL top:; "
         "ADD o.x, o.x, 1.0; EMIT0; ADD k.x, k.x, 1; JMPC.lt top, k.x, 3",
         kGeometry},
        // It stands between the start and the loop, but other ways lead there.
        {"MOV s, a; MOV k.x, 7; JMPC.lt early, a.x, 0.0; MOV k.x, 0; JMPC.lt top, a.y, 0.0; LABEL "
         "early:; I2F o.x, k.x; MOV p, a; RET; LABEL top:; ADD s, s, a" +
             count,
         ""},
    };
    for (const auto& [code, more] : rows) {
        // A failure is reported from inside `optimized`, so the row's code is attached to the
        // message here.
        SCOPED_TRACE(code);
        optimized(code, "opts:4", more);
    }
}

TEST(Loops, RandomKernels) {
    for (const uint32_t seed : seeds(30)) {
        // The remainder is taken before the product and the shift: there are 60 to 160
        // instructions in steps of 25, and 5, 10 or 20 for `instsPerBranch`.
        const ShaderPtr shader = makeRandomShader(seed, {.instCount = 60 + seed % 5 * 25,
                                                         .instsPerBranch = 5u << seed % 3,
                                                         .level = 6,
                                                         .stage = NUR_SHADER_COMPUTE,
                                                         .isKernel = true,
                                                         .narrow = true,
                                                         .packed = true,
                                                         .longs = true});
        ASSERT_EQ(judge(shader.get(), loopPass("opts:7")), "") << "seed " << seed;
    }
}

TEST(Loops, RandomShaders) {
    // All changes with their usual limits, then copying with very small ones, then moving code out
    // with so large a limit that few loops count as large.
    for (const char* options : {"opts:7", "opts:5:fuf:1:puf:2", "opts:3:licm:1000"})
        expectOnRandomShaders(loopPass(options), 40);
}

TEST(Loops, RandomShadersOfTheHighLevel) {
    for (const uint32_t seed : seeds(100)) {
        // Seeds that divide by 5 get `kills`, and by the same remainder they are the shortest,
        // with 60 instructions. Odd seeds get `precisions`.
        const ShaderPtr shader = makeRandomShader(seed, {.instCount = 60 + seed % 5 * 25,
                                                         .instsPerBranch = 5u << seed % 3,
                                                         .kills = seed % 5 == 0,
                                                         .precisions = seed % 2 == 1,
                                                         .textures = true,
                                                         .images = true,
                                                         .math = true});
        ASSERT_EQ(judge(shader.get(), loopPass("opts:7")), "") << "seed " << seed;
    }
}

}  // namespace
