// Shaders that no front end writes: copies back and forth between a few temps, and jumps to
// anywhere. Nearly every rewrite has a near miss here. Integers keep the comparison exact.
#include <random>

#include "bed/legacy/program.h"
#include "bed/seeds.h"
#include "legacy/opt/optimize.h"

namespace {

using LegacyOptimizerDense = LegacyOptimizerTest;

// Every choice is drawn from random_, within bounds that keep the shader runnable: jumps go to
// labels that exist, the array index stays at 0 or 1, and the loops share a limited number of
// turns. body() sets function_ and last_ before it writes a statement, because the helpers below
// choose their temps and labels by them.
class DenseWriter {
  public:
    explicit DenseWriter(uint32_t seed) : random_(seed) {}

    // i1 to i5 are free, i6 and i7 an array, i8 an index, and i9 and i10 end the loops. The first
    // function takes i11 and gives i12; the second works on the others' temps.
    std::string write() {
        // i9.x gets its 6 here and is not set anew anywhere, so it is one budget for the whole
        // run, functions included.
        text_ =
            "vertex\nattribute int4 a\nuniform int4 k[2]\nstorageblock data size(64)\n"
            "output int4 o = t1\noutput int2 p = t2\nvariable int4 v[2] = t6\n"
            "MOV i8, 0\nMOV i9.x, 6\n";
        // With a value in each of i1 to i7, no later read of them can meet a temp that nothing has
        // written.
        for (int temp = 1; temp < 8; ++temp) line("MOV i", temp, ", ", pick({"a", "k", "1", "0"}));
        // Main has 8 to 32 statements. Lengths have to stay below 100, since labels are numbered
        // 100 * function + position.
        body(0, 8 + below(25));
        // f may read i11, i12 and i13 in any order, so i12 and i13 need values before its body
        // starts.
        line("function f(in i11, out i12) {\nMOV i13, i11\nMOV i12, 2");
        body(1, below(10));
        line("RET\n}\nfunction g() {");
        body(2, below(6));
        line("RET\n}");
        return text_;
    }

  private:
    // The standard fixes the numbers of mt19937 but not those of its distributions, hence the
    // plain remainder. A count of 0 is not allowed.
    uint32_t below(uint32_t count) { return random_() % count; }
    // A word that is listed more than once is drawn more often.
    std::string pick(std::initializer_list<const char*> words) {
        return words.begin()[below(words.size())];
    }
    template <class... Parts>
    void line(const Parts&... parts) {
        std::ostringstream out;
        (out << ... << parts) << '\n';
        text_ += out.str();
    }

    // Inside f half of the draws give its own i11 to i13. The others give the shared i1 to i7, so
    // f also changes what its callers hold.
    uint32_t anyTemp() { return function_ == 1 && below(2) ? 11 + below(3) : 1 + below(7); }
    std::string operand(uint32_t temp) {
        const std::string name = "i" + std::to_string(temp);
        // i6 is at times reached through i8, which may then mean i7 as well. Both components of i8
        // hold 0 or 1 at all times.
        return temp == 6 && below(2) ? name + "[i8." + pick({"x", "y"}) + "]" : name;
    }
    // A target of 0 excludes nothing, as temps start at 1.
    std::string source(uint32_t target, bool isScalar = false) {
        if (!below(5)) return pick({"0", "1", "2", "-3"});
        uint32_t temp = anyTemp();
        // Half of the sources that are not plain numbers prefer the temp written last, which
        // builds chains of copies.
        if (last_ && below(2)) temp = last_;
        // The target is not read under its own name, though i6[i8.x] can still reach a target of
        // i7.
        const std::string name =
            temp != target && below(6) ? operand(temp) : pick({"a", "k", "k[1]", "k[i8.x]"});
        const std::string value = name + (isScalar ? pick({".x", ".x", ".y"})
                                                   : pick({"", "", "", ".x", ".yxwz", ".xyyy"}));
        return below(8) ? value : below(2) ? "-" + value : "|" + value + "|";
    }

    void assignment() {
        const uint32_t temp = anyTemp();
        const std::string target = operand(temp) + pick({"", "", "", ".x", ".y", ".xy", ".zw"});
        const std::string a = source(temp), b = source(temp), c = source(temp);
        // Of twelve draws seven are copies. The last kind writes two comparisons with opposite
        // conditions, which share the target and the first operand.
        const uint32_t kind = below(12);
        if (kind < 7)
            line("MOV ", target, ", ", a);
        else if (kind < 10)
            line(pick({"ADD ", "SUB ", "MUL ", "MUL "}), target, ", ", a, ", ", b);
        else if (kind == 10)
            line("LOAD ", target, ", data, ", 16 * below(2));
        else
            line("CMP.Z ", target, ", ", a, ", ", b, "\nCMP.NZ ", target, ", ", a, ", ", c);
        last_ = temp;
    }

    void jump(uint32_t at, uint32_t length) {
        const uint32_t to = below(length + 1);
        const std::string label = "l" + std::to_string(100 * function_ + to);
        // Going back costs one turn. From 6 the jump is taken at 5, 4, 3, 2 and 1 and falls
        // through at 0, so at most five are taken in a run, however many such jumps there are.
        if (to <= at)
            return line("SUB i10.x, i9.x, 1\nMOV i9.x, i10.x\nJMP.G ", label, ", i9.x, 0");
        // Only forward jumps may be unconditional; one that went back would not end.
        if (!below(4)) return line("JMP ", label);
        const std::string test = pick({"L", "EQ", "NE", "GE"});
        // One time in five, two jumps in a row share condition and label and differ only in what
        // they compare.
        if (!below(5))
            line("JMP.", test, " ", label, ", i3.y, a.y\nJMP.", test, " ", label, ", i3.x, a.z");
        else
            line("JMP.", test, " ", label, ", ", source(0, true), ", ", source(0, true));
    }

    void body(uint32_t function, uint32_t length) {
        function_ = function;
        // Without this, the first sources of g could name i11 to i13, which belong to f.
        last_ = 0;
        for (uint32_t at = 0; at <= length; ++at) {
            line("l", 100 * function + at, ":");
            // The last round writes a label alone, so that a forward jump from the last statement
            // has a place to land. Calls go from main to f or g and from f to g, so there is no
            // recursion; a kind that a function may not use leaves its label without a statement.
            const uint32_t kind = at == length ? 100 : below(24);
            if (kind < 15)
                assignment();
            else if (kind < 18)
                jump(at, length);
            else if (kind == 18)
                line("STORE i", anyTemp(), pick({"", ".x", ".yz"}), ", data, 0");
            else if (kind == 19)
                line("AND_BITWISE i8", pick({".x", ".xy"}), ", ", source(0), ", 1");
            else if (kind == 20)
                line("MOV i8", pick({".x", ".y"}), ", ", below(2));
            else if (kind == 21 && function == 0)
                line("MOV i11, ", source(0), "\nCALL f\nMOV i", last_ = anyTemp(), ", i12");
            else if (kind == 22 && function < 2)
                line("CALL g");
            else if (kind == 23 && !below(3))
                line("RET");
        }
    }

    std::mt19937 random_;
    std::string text_;
    uint32_t function_ = 0;
    uint32_t last_ = 0;  // the temp that was written last
};

TEST_F(LegacyOptimizerDense, EachPassAloneAndTheWhole) {
    for (const uint32_t seed : seeds(60)) {
        const std::string text = DenseWriter(seed).write();
        // Level and chip revision vary independently: seeds 0 to 3 give each of the four pairs
        // once.
        useLevel(seed % 2 ? ztNURCG_LEGACY : ztNURCG_FULL_LINKER);
        ztGetHWCaps()->chipRevision = seed / 2 % 2;
        // The passes change a shader in place, so the single passes and the whole optimiser each
        // start from their own copy.
        const LegacyShaderPtr inTurn = parseLegacy(text), whole = parseLegacy(text);
        const Behaviour before = behaviourOf(whole.get(), 3);
        std::mt19937 random(seed);
        for (uint32_t step = 0; step < 8; ++step) {
            const auto& [name, pass] = kLegacyPasses[random() % std::size(kLegacyPasses)];
            // Load-time constants are not collected again once the shader has some.
            if (pass == ztOpt_CollectLoadTimeConstants && inTurn->ltcUniformCount) continue;
            // Taken before the pass runs, so that a failure shows the code that the pass was
            // given. Each pass works on what the earlier ones left, but is compared with the
            // behaviour of the untouched shader.
            const std::string old = dumpCode(inTurn.get());
            runLegacyPass(inTurn.get(), pass);
            ASSERT_EQ(difference(before, inTurn.get()), "") << name << ", seed " << seed << "\n"
                                                            << old;
        }
        // Seeds that are divisible by three go without inlining, at both levels.
        whole->optimizationOption =
            ztOPTIMIZE_DEFAULT | ztOPTIMIZE_LOAD_USERS | (seed % 3 ? 0 : ztOPTIMIZE_NO_INLINE);
        ASSERT_EQ(ztOptimizeShader(whole.get(), nullptr), ztSTATUS_OK) << seed;
        ASSERT_EQ(difference(before, whole.get()), "") << "seed " << seed;
    }
}

}  // namespace
