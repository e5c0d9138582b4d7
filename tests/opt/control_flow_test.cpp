/*
 * Checks the pass that clears up jumps: it drops labels and jumps that lead nowhere else, turns a
 * jump over a jump round, takes jumps whose test is known and lets a jump do the comparison whose
 * flag it tests. Rows give code before and after, and a row with one text must stay as it is.
 * Flags that lose their readers need the sweep of TZC_DCE, after which the pass often runs once
 * more. Shaders too long to write out as rows go to judge, which must answer with an empty text;
 * Decisions makes such shaders from random numbers.
 */
#include <random>

#include "opt/judge.h"

namespace {

const tzc::Pass kPass = TZC_PASS(TZC_CFO);

TEST(ControlFlow, Patterns) {
    // A jump over a jump becomes one jump with the opposite test, to the other label. For vectors
    // the opposite of "all channels are less" is "some channel is not", hence JMP_ANY.ge, while ne
    // already passes if one channel differs and turns into a plain eq. Floats are turned round for
    // a single channel against a number, but not where a vector is compared, and the and of two
    // sources stays too. Labels at the same place become one, and a jump to the next instruction
    // goes, together with the label that only it used.
    expectRewrites(
        {kPass},
        {
            {"NOP; LABEL x:; MOV o, a; JMP y; LABEL y:; JMPC.lt z, i.x, 0; LABEL z:", "MOV o, a"},
            {"MOV o, a; JMPC.lt x, i.x, 0; JMPC.lt y, i.y, 0; JMPC.lt z, i.z, 0; MOV o, b; LABEL "
             "x:; LABEL y:; LABEL z:",
             "MOV o, a; JMPC.lt x, i.x, 0; JMPC.lt x, i.y, 0; JMPC.lt x, i.z, 0; MOV o, b; LABEL "
             "x:"},
            {"MOV o, a; JMPC.lt x, i.x, 0; JMPC.lt y, i.y, 0; LABEL y:; LABEL x:", "MOV o, a"},
            {"MOV o, a; JMPC.lt x, i.x, i.y; JMP y; LABEL x:; MOV o, b; LABEL y:",
             "MOV o, a; JMPC.ge y, i.x, i.y; MOV o, b; LABEL y:"},
            {"MOV o, a; JMPC.nz x, i.x; JMP y; LABEL x:; MOV o, b; LABEL y:",
             "MOV o, a; JMPC.not y, i.x; MOV o, b; LABEL y:"},
            {"MOV o, a; JMPC.lt x, a.x, 0.5; JMP y; LABEL x:; MOV o, b; LABEL y:",
             "MOV o, a; JMPC.ge y, a.x, 0.5; MOV o, b; LABEL y:"},
            {"MOV o, a; JMPC.lt x, i, i.yzwx; JMP y; LABEL x:; MOV o, b; LABEL y:",
             "MOV o, a; JMP_ANY.ge y, i, i.yzwx; MOV o, b; LABEL y:"},
            {"MOV k, i; MOV k.y, 1; MOV o, a; JMPC.ne x, i, k; JMP y; LABEL x:; MOV o, b; LABEL y:",
             "MOV k, i; MOV k.y, 1; MOV o, a; JMPC.eq y, i, k; MOV o, b; LABEL y:"},
            {"MOV o, a; JMPC.and x, n.x, n.y; JMP y; LABEL x:; MOV o, b; LABEL y:"},
            {"MOV o, a; JMPC.lt x, a, b; JMP y; LABEL x:; MOV o, b; LABEL y:"},
            {"MOV o, a; JMPC.lt x, a.x, b; JMP y; LABEL x:; MOV o, b; LABEL y:"},
        });
}

TEST(ControlFlow, TakesKnownJumps) {
    // Without the jump to x this sets o to a, with it o to b and p to a. The writes that remain
    // show which way was taken.
    const std::string choice = "MOV o, a; JMP y; LABEL x:; MOV o, b; MOV p, a; LABEL y:";
    // The code that is never reached goes, and with it the labels and the jump to y. SET.eq of 0
    // and 0 is 1, so a jump on k.x == 0 is not taken and one on k.x != 0 is. The SET itself stays,
    // as nothing sweeps here. If the comparison depends on i.x, the jump stays.
    expectRewrites({kPass}, {
                                {"JMPC.ne x, 0, 0; " + choice, "MOV o, a"},
                                {"JMPC.eq x, 0, 0; " + choice, "MOV o, b; MOV p, a"},
                                {"SET.eq k.x, 0, 0; JMPC.eq x, k.x, 0; " + choice,
                                 "SET.eq k.x, 0, 0; MOV o, a"},
                                {"SET.eq k.x, 0, 0; JMPC.ne x, k.x, 0; " + choice,
                                 "SET.eq k.x, 0, 0; MOV o, b; MOV p, a"},
                                {"SET.eq k.x, i.x, 0; JMPC.eq x, k.x, 0; MOV o, a; LABEL x:"},
                            });
    // What the lost code has written is no longer among the definitions.
    expectRewrites({TZC_PASS(TZC_LCSE), kPass},
                   {{"ADD k, i, 1; ADD l, i, 1; JMPC.eq x, 0, 0; MOV k, i; LABEL x:; MOV oi, k",
                     "ADD k, i, 1; MOV l, k; MOV oi, k"}});
}

TEST(ControlFlow, KnowsAJumpByTheChannelThatIsCompared) {
    // Only x is written and tested, so 1 is compared with 1 and k.x is 1, although the other three
    // channels differ. The jump on 0 is therefore never taken.
    expectRewrites({kPass},
                   {{"SET.eq k.x, ivec4(1, 2, 3, 4), ivec4(1, 0, 0, 0); JMPC.eq x, k.x, 0; "
                     "MOV o, a; LABEL x:",
                     "SET.eq k.x, (1), (1); MOV o, a"}});
}

// A front end may give a comparison with 0 its one source alone.
TEST(ControlFlow, ReversesJumpsWithOneSource) {
    // Cuts each JMPC down to one source before the pass runs, as the text always makes two.
    // Reversing such a jump must not count on a second source.
    const auto dropSecondSource = [](NUR_Shader* shader) {
        for (NUR_Inst* inst : tzc::AllInsts(shader)) {
            if (inst->opcode == NUR_OP_JMPC) NUR_Inst_SetSrcNum(inst, 1);
        }
    };
    expectRewrites({.passes = {kPass}, .prepare = dropSecondSource},
                   {{"MOV o, a; JMPC.nz x, i.x; JMP y; LABEL x:; MOV o, b; LABEL y:",
                     "MOV o, a; JMPC.not y, i.x; MOV o, b; LABEL y:"}});
}

TEST(ControlFlow, KeepsTheChains) {
    // With its target right behind it the jump is dropped, and so its reads of k.x and l.x must
    // leave the chains that the first pass has set up.
    expectRewrites({TZC_PASS(TZC_LCSE), kPass},
                   {{"ADD k, i, 1; ADD l, i, 2; JMPC.lt x, k.x, l.x; LABEL x:; MOV oi, k",
                     "ADD k, i, 1; ADD l, i, 2; MOV oi, k"}});
}

TEST(ControlFlow, ReversesOnlyWhatChipAndLanguageAllow) {
    // With this chip feature given, comparisons of several channels are not turned round, whether
    // the second source is a vector, one channel repeated or two channels.
    expectRewrites({{kPass}, "", {TZC_HW_EXTENDED_INSTS}},
                   {{"MOV o, a; JMPC.lt x, i, i.yzwx; JMP y; LABEL x:; MOV o, b; LABEL y:"},
                    {"MOV o, a; JMPC.lt x, i, i.y; JMP y; LABEL x:; MOV o, b; LABEL y:"},
                    {"MOV o, a; JMPC.lt x, i.xx, i.yz; JMP y; LABEL x:; MOV o, b; LABEL y:"}});
    // In Patterns the same code becomes JMPC.ge. Here one setting at a time, of the chip, of the
    // language and of the options, has to keep it as it is.
    const Rewrite floats = {"MOV o, a; JMPC.lt x, a.x, 0.5; JMP y; LABEL x:; MOV o, b; LABEL y:"};
    expectRewrites({{kPass}, "", {TZC_HW_KEEP_JMP_OVER_JMP}}, {floats});
    expectRewrites(
        {.passes = {kPass}, .prepare = [](NUR_Shader* shader) { shader->clientApi = NUR_API_CL; }},
        {floats});
    expectRewrites({{kPass}, "-CFO:opts:2"}, {floats});
}

// What && and || leave, in the forms in which it comes, and flags.
TEST(ControlFlow, LeadsPastTestsThatAreDecided) {
    // Where a flag gets a known value on the way to its test, the jump can lead straight to where
    // that test would lead. In the first case i.x is 0 on the jump to x, so k.x is 0 and the jump
    // can go to y. For || the way leads behind the last test, where no label stood, so a new one
    // is made. In the case of 3 and 5 only 5 passes the test against 4, so a single jump on a.x
    // remains. The second run joins what the sweep has left side by side.
    expectRewrites(
        {{kPass, TZC_PASS(TZC_DCE), kPass}},
        {
            // if (i.x && i.y)
            {"MOV o, a; MOV k.x, i.x; JMPC.eq x, i.x, 0; MOV k.x, i.y; LABEL x:; JMPC.eq y, k.x, "
             "0; "
             "MOV o, b; LABEL y:",
             "MOV o, a; JMPC.eq y, i.x, 0; MOV k.x, i.y; JMPC.eq y, k.x, 0; MOV o, b; LABEL y:"},
            // if (i.x || i.y || i.z)
            {"MOV o, a; MOV k.x, i.x; LOGICAL_NOT l.x, i.x; JMPC.eq x, l.x, 0; MOV k.x, i.y; LABEL "
             "x:; "
             "MOV k.y, k.x; LOGICAL_NOT l.y, k.x; JMPC.eq y, l.y, 0; MOV k.y, i.z; LABEL y:; "
             "JMPC.eq z, k.y, 0; MOV o, b; LABEL z:",
             "MOV o, a; LOGICAL_NOT l.x, i.x; JMPC.eq #main_label_0, l.x, 0; MOV k.x, i.y; "
             "LOGICAL_NOT l.y, k.x; JMPC.eq #main_label_0, l.y, 0; MOV k.y, i.z; "
             "JMPC.eq z, k.y, 0; LABEL #main_label_0:; MOV o, b; LABEL z:"},
            // a flag, and the value that an inlined function returns
            {"MOV o, a; MOV k.x, 0; JMPC.lt x, a.x, 0.5; MOV k.x, 1; LABEL x:; JMPC.ne y, k.x, 0; "
             "MOV o, b; LABEL y:",
             "MOV o, a; JMPC.ge y, a.x, 0.5; MOV o, b; LABEL y:"},
            {"MOV o, a; JMPC.lt x, a.x, 0.5; MOV k.x, 3; JMP y; LABEL x:; MOV k.x, 5; LABEL y:; "
             "JMPC.gt z, k.x, 4; MOV o, b; LABEL z:",
             "MOV o, a; JMPC.lt z, a.x, 0.5; MOV o, b; LABEL z:"},
            // The value is read again.
            {"MOV o, a; MOV k.x, 0; JMPC.lt x, a.x, 0.5; MOV k.x, 1; LABEL x:; MOV k.y, k.x; "
             "JMPC.ne y, k.x, 0; "
             "MOV o, b; LABEL y:; MOV oi, k"},
        });
}

// Both functions have a way past a write of s, and main reads what f has left there.
TEST(ControlFlow, KeepsWhatAnotherFunctionReads) {
    // On the way of the jump k.x is 0 and the last test falls through to the ADD of p; on the
    // other it is 1 and jumps to y. Both ways are decided, but the write of s stands between the
    // label and the test, and it has to happen on either way.
    const std::string flag =
        "MOV k.x, 0; JMPC.lt x, a.x, 0.5; MOV k.x, 1; LABEL x:; ADD s, a, b; JMPC.ne y, k.x, 0; "
        "ADD p, p, a; LABEL y:";
    std::string callee = flag;
    // In main instructions are parted by semicolons, in the body of a function they stand on
    // lines.
    std::ranges::replace(callee, ';', '\n');
    const ShaderPtr shader = smallShader("MOV s, a; MOV p, b; CALL @f; MOV o, s; " + flag,
                                         "function @f(void)() {\n" + callee + "\nRET\n}");
    EXPECT_EQ(judge(shader.get(), {kPass}), "");
    // So does f itself, when it is called again.
    const ShaderPtr twice =
        smallShader("MOV s, a; MOV p, b; CALL @f; CALL @f",
                    "function @f(void)() {\nADD p, p, s\n" + callee + "\nRET\n}");
    EXPECT_EQ(judge(twice.get(), {kPass}), "");
}

// What is never reached no longer counts when a jump takes over a comparison.
TEST(ControlFlow, ForgetsLostCodeBeforeJumpsDecide) {
    // The first jump is always taken, so the write of k.x from i.y is lost. Only when its
    // definition is gone does k.x have the value of the ADD alone, and only then may the jump on
    // l.x take over the comparison of k.x with k.y.
    const ShaderPtr shader = smallShader(
        "ADD k, i, 1; ADD l, i, 1; JMPC.eq x, 0, 0; MOV k.x, i.y; LABEL x:; SET.lt l.x, k.x, k.y; "
        "JMPC.eq y, l.x, 0; MOV o, a; CALL @f; LABEL y:",
        "function @f(void)() {\nMOV p, b\nRET\n}");
    EXPECT_EQ(judge(shader.get(), {TZC_PASS(TZC_LCSE), kPass}), "");
}

// Code that does little but decide: flags in c and d are set, copied, joined and tested, in
// branches and loops, and what has run is added up in oi.
class Decisions {
  public:
    // All channels of c and d are set from the input and oi is cleared first, so no random
    // instruction reads a flag without a value. The depth of 3 bounds how far branches and loops
    // are nested.
    explicit Decisions(uint32_t seed) : random_(seed) {
        text_ = "SET.lt c, i, i.yzwx; SET.gt d, i, 0; MOV oi, 0";
        addSome(3);
    }
    const std::string& text() const { return text_; }

  private:
    uint32_t below(uint32_t bound) { return random_() % bound; }
    // The separator comes first, so there must be an instruction in the text already; the
    // constructor sees to that.
    void add(const std::string& inst) { text_ += "; " + inst; }
    // One of eight flags, such as c.z. It has to begin with a std::string, since a char plus a
    // literal would be pointer arithmetic.
    std::string flag() { return std::string(1, "cd"[below(2)]) + "." + "xyzw"[below(4)]; }
    std::string newLabel() { return "label" + std::to_string(labels_++); }

    std::string test(const std::string& label) {
        // Tests for equality stand twice, so they come up twice as often as gt or lt, and three in
        // four compare with false. Those are the forms that the pass can decide.
        constexpr const char* kTests[] = {"eq", "ne", "eq", "ne", "gt", "lt"};
        return std::string("JMPC.") + kTests[below(6)] + " " + label + ", " + flag() + ", " +
               (below(4) ? "false" : "true");
    }
    void addSome(uint32_t depth) {
        // At least one and at most five, so a branch is never empty.
        for (uint32_t count = 1 + below(5); count; --count) addOne(depth);
    }
    void addOne(uint32_t depth) {
        // Kinds 0 to 8 are single instructions, 9 to 11 branches and 12 a loop. At depth 0 only
        // the first nine can be drawn, which ends the recursion.
        const uint32_t kind = below(depth ? 13 : 9);
        const std::string to = flag();
        const std::string value = std::string("i.") + "xyzw"[below(4)];
        if (kind == 0) return add("MOV " + to + ", " + (below(2) ? "true" : "false"));
        if (kind == 1) return add("MOV " + to + ", " + flag());
        if (kind == 2) return add("LOGICAL_NOT " + to + ", " + flag());
        if (kind == 3) return add("SET.eq " + to + ", " + flag() + ", false");
        if (kind == 4) return add("SET.lt " + to + ", " + value + ", 99");
        // COMPARE gives a mask, whose highest bit selmsb then turns into a flag in the same
        // channel.
        if (kind == 5)
            return add("COMPARE.ge " + to + ", " + value + ", i.x; CSELECT.selmsb " + to + ", " +
                       to + ", true, false");
        if (kind == 6) return add("AND_BITWISE " + to + ", " + flag() + ", " + flag());
        if (kind == 7) return add("OR_BITWISE " + to + ", " + flag() + ", " + flag());
        // Adds 1 to 999 where the code runs, so a wrong way through the shader shows in the sum.
        if (kind == 8) return add("ADD oi.x, oi.x, " + std::to_string(1 + below(999)));
        const std::string end = newLabel();
        if (kind == 12) return addLoop(depth, end);
        // Half of the branches have no second part: then the test jumps straight to the end.
        const std::string otherwise = below(2) ? newLabel() : end;
        // The jump is taken when the test holds, so the code that follows is for the case when it
        // does not.
        add(test(otherwise));
        addSome(depth - 1);
        if (otherwise != end) {
            // The first part has to jump over the second one, or both would run.
            add("JMP " + end + "; LABEL " + otherwise + ":");
            addSome(depth - 1);
        }
        add("LABEL " + end + ":");
    }
    // Each has a counter of its own, and is left early.
    void addLoop(uint32_t depth, const std::string& end) {
        const std::string head = newLabel();
        // A loop inside this one has a smaller depth and so another channel of m. Loops side by
        // side may share a channel, since each sets it to 0 again. Loops begin at depth 1, so x is
        // not used.
        const std::string counter = std::string("m.") + "xyzw"[depth];
        add("MOV " + counter + ", 0u; LABEL " + head + ":");
        if (below(2)) add(test(end));
        addSome(depth - 1);
        if (below(2)) add(test(end));
        // The counter reaches 1, 2 and 3, so the body runs three times at most. Nothing else
        // writes m, and a loop without an early exit still ends.
        add("ADD " + counter + ", " + counter + ", 1u; JMPC.lt " + head + ", " + counter + ", 3u");
        add("LABEL " + end + ":");
    }

    std::mt19937 random_;
    uint32_t labels_ = 0;
    std::string text_;
};

TEST(ControlFlow, DecidesByItself) {
    constexpr char kFlags[] = "bvec4 global c;";
    // The jump compares by itself and the flag is swept away. If a comparison has to hold for the
    // jump not to be taken, it is reversed: a jump on the negation of i.x < i.y becomes JMPC.ge.
    // In the third row k.x is overwritten between the comparison and the jump, so the flag must
    // stay. An and or an or becomes two jumps, with a new label when the first one alone decides
    // to go on: if i.x >= i.y, the and is false and MOV o, b runs without the second test.
    expectRewrites(
        {{kPass, TZC_PASS(TZC_DCE)}},
        {
            {"MOV o, a; SET.lt c.x, i.x, i.y; LOGICAL_NOT c.y, c.x; JMPC.ne x, c.y, false; MOV o, "
             "b; "
             "LABEL x:",
             "MOV o, a; JMPC.ge x, i.x, i.y; MOV o, b; LABEL x:", kFlags},
            {"MOV o, a; COMPARE.gt c.x, a.x, 0.5; CSELECT.selmsb c.x, c.x, true, false; "
             "JMPC.ne x, c.x, false; MOV o, b; LABEL x:",
             "MOV o, a; JMPC.gt x, a.x, 0.5; MOV o, b; LABEL x:", kFlags},
            {"MOV o, a; MOV k, i; SET.lt c.x, k.x, i.y; MOV k.x, 0; JMPC.ne x, c.x, false; MOV o, "
             "b; "
             "LABEL x:; MOV oi, k",
             Rewrite::kUnchanged, kFlags},
            // a && b, and the three other forms
            {"MOV o, a; SET.lt c.x, i.x, i.y; SET.lt c.y, i.y, i.z; AND_BITWISE c.z, c.x, c.y; "
             "JMPC.eq x, c.z, false; MOV o, b; LABEL x:",
             "MOV o, a; JMPC.ge x, i.x, i.y; JMPC.ge x, i.y, i.z; MOV o, b; LABEL x:", kFlags},
            {"MOV o, a; SET.lt c.x, i.x, i.y; SET.lt c.y, i.y, i.z; AND_BITWISE c.z, c.x, c.y; "
             "JMPC.ne x, c.z, false; MOV o, b; LABEL x:",
             "MOV o, a; JMPC.ge #main_label_0, i.x, i.y; JMPC.lt x, i.y, i.z; "
             "LABEL #main_label_0:; MOV o, b; LABEL x:",
             kFlags},
            {"MOV o, a; SET.lt c.x, i.x, i.y; SET.lt c.y, i.y, i.z; OR_BITWISE c.z, c.x, c.y; "
             "JMPC.eq x, c.z, false; MOV o, b; LABEL x:",
             "MOV o, a; JMPC.lt #main_label_0, i.x, i.y; JMPC.ge x, i.y, i.z; "
             "LABEL #main_label_0:; MOV o, b; LABEL x:",
             kFlags},
            {"MOV o, a; SET.lt c.x, i.x, i.y; SET.lt c.y, i.y, i.z; OR_BITWISE c.z, c.x, c.y; "
             "JMPC.ne x, c.z, false; MOV o, b; LABEL x:",
             "MOV o, a; JMPC.lt x, i.x, i.y; JMPC.lt x, i.y, i.z; MOV o, b; LABEL x:", kFlags},
            // (a && b) || c
            {"MOV o, a; SET.lt f, i.x, i.y; SET.lt g, i.y, i.z; SET.lt h, i.z, i.w; "
             "AND_BITWISE both, f, g; OR_BITWISE any, both, h; JMPC.ne x, any, false; MOV o, b; "
             "LABEL x:",
             "MOV o, a; JMPC.ge #main_label_0, i.x, i.y; JMPC.lt x, i.y, i.z; "
             "LABEL #main_label_0:; JMPC.lt x, i.z, i.w; MOV o, b; LABEL x:",
             "bool global f; bool global g; bool global h; bool global both; bool global any;"},
            // It is no shorter where the result is read again, or where fragments compare values.
            {"MOV o, a; SET.lt c.x, i.x, i.y; SET.lt c.y, i.y, i.z; AND_BITWISE c.z, c.x, c.y; "
             "JMPC.eq x, c.z, false; MOV o, b; LABEL x:; CSELECT.nz oi, c.z, 3, i",
             Rewrite::kUnchanged, kFlags},
            {"MOV o, a; SET.lt c.x, i.x, i.y; SET.lt c.y, i.y, i.z; AND_BITWISE c.z, c.x, c.y; "
             "JMPC.eq x, c.z, false; MOV o, b; LABEL x:; DSX p, a",
             Rewrite::kUnchanged, kFlags},
        });
}

// Fragments that compare their values come to that place together.
TEST(ControlFlow, KeepsNeighboursTogether) {
    // With ||, leading the first jump past the second test would bring some fragments to DSX by a
    // way of their own, so that code stays. With && the new jump only leads past DSX, and those
    // that compute it still come from the same test.
    expectRewrites(
        {{kPass, TZC_PASS(TZC_DCE), kPass}},
        {
            // if (i.x || i.y) dFdx
            {"MOV o, a; MOV k.x, i.x; JMPC.ne x, i.x, 0; MOV k.x, i.y; LABEL x:; JMPC.eq y, k.x, "
             "0; "
             "DSX o, a; LABEL y:"},
            // if (i.x && i.y) dFdx
            {"MOV o, a; MOV k.x, i.x; JMPC.eq x, i.x, 0; MOV k.x, i.y; LABEL x:; JMPC.eq y, k.x, "
             "0; "
             "DSX o, a; LABEL y:",
             "MOV o, a; JMPC.eq y, i.x, 0; MOV k.x, i.y; JMPC.eq y, k.x, 0; DSX o, a; LABEL y:"},
        });
}

TEST(ControlFlow, RandomDecisions) {
    for (const uint32_t seed : seeds(300)) {
        const ShaderPtr shader =
            smallShader(Decisions(seed).text(), "bvec4 global c;\nbvec4 global d;");
        // ASSERT ends the loop at the first shader that fails and prints its seed, from which the
        // text can be made again.
        ASSERT_EQ(judge(shader.get(), {kPass, TZC_PASS(TZC_DCE), kPass}), "") << "seed " << seed;
    }
}

TEST(ControlFlow, RandomShaders) {
    // Here the shaders are general ones, not made up of flags, with the sweep between two runs as
    // above.
    expectOnRandomShaders({kPass, TZC_PASS(TZC_DCE), kPass}, 20);
}

}  // namespace
