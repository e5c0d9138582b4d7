// Programs whose fragment stage runs two threads at a time, with values of every precision. All
// numbers are small multiples of a quarter, which 16 bits hold exactly, so nothing is tolerated.
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "bed/nur/passes.h"
#include "bed/option_word.h"
#include "bed/program/linked.h"
#include "bed/seeds.h"
#include "link/stage_text.h"

namespace {

// Writes a vertex and a fragment program from a seed, which the first test links and runs, while
// the later tests spell out their own programs for one case each. The constructor does all the
// drawing: varyings add text to both stages, steps then stir the two running sums fsum and isum,
// and the outputs copy those sums last. vertex() and fragment() only wrap finished text, so they
// may be called in either order. The tests want complaint and difference() empty, and look at
// dual16Hint as well, because a program run one thread at a time could agree without trying what
// is tested.
class MixedPair {
  public:
    explicit MixedPair(uint32_t seed) : random_(seed) {
        // There is at least one varying, but there may be no step at all. Counting down gives each
        // varying its own name and each step its own number, and the number keeps the labels of
        // two jumps in one program apart.
        for (uint32_t count = 1 + below(6); count; --count) addVarying("v" + std::to_string(count));
        for (uint32_t count = below(8); count; --count) addStep(std::to_string(count));
        addOutputs();
    }

    std::string vertex() const {
        return vertexText(
            "ivec4 in hp layout(location=1) bits; ivec4 global hp n; vec4 global hp f;\n" +
                outputs_,
            writes_, "ES32");
    }
    std::string fragment() const {
        // The sums need a start because every varying and step reads them back. f needs one too:
        // the step that fills row copies f, perhaps before any other step has written it.
        return stageText("ES32:fragment", declarations_,
                         "MOV fsum, 0.25\nMOV isum, 1\nMOV f, 1.0\nMOV n, 2\n" + code_);
    }

  private:
    // The standard fixes the numbers mt19937 yields but not those of its distributions, so a plain
    // remainder gives the same program for a seed with every library. The limit must not be zero.
    uint32_t below(uint32_t limit) { return random_() % limit; }
    // Two in five are hp, two in five mp and one in five lp.
    std::string precision() { return std::array{" hp ", " hp ", " mp ", " mp ", " lp "}[below(5)]; }
    // Used for sums, temporaries and colours, which are never lp, unlike varyings.
    std::string wideEnough() { return below(2) ? " hp " : " mp "; }
    // Gives four letters whatever the width, but only names components that exist: width 1 always
    // gives .xxxx, width 2 may give .yxxy.
    std::string swizzle(uint32_t width = 4) {
        std::string text = ".";
        for (uint32_t i = 0; i < 4; ++i) text += "xyzw"[below(width)];
        return text;
    }
    static std::string typeOf(bool isInt, uint32_t width) {
        return width == 1 ? (isInt ? "int" : "float")
                          : (isInt ? "ivec" : "vec") + std::to_string(width);
    }

    // Declares one varying in both stages, lets the vertex stage fill it and the fragment stage
    // add it to a sum or subtract it. Each statement here makes its draws in a fixed order. Two
    // draws joined by + in one expression could be evaluated in either order, and a seed would
    // then mean different programs with different compilers.
    void addVarying(const std::string& name) {
        const bool isInt = below(3) == 0;
        // One varying in four is an array of two elements; length 0 stands for no array, and the
        // loop below still runs once for it.
        const uint32_t width = 1 + below(4), length = below(4) ? 0 : 2;
        const std::string element = typeOf(isInt, width), type = element + (length ? "[2]" : "");
        // Integers cannot be interpolated, so they are flat without a draw; of the others one in
        // four is.
        const std::string flat = isInt || below(4) == 0 ? " flat" : "";
        // precision() is drawn anew for each stage, so the two declarations of a varying may
        // differ in precision. The type and flat are shared.
        outputs_ += type + " out" + flat + precision() + name + ";\n";
        declarations_ += type + " in" + flat + precision() + name + ";\n";
        for (uint32_t i = 0; i < std::max(length, 1u); ++i) {
            const std::string value =
                element + " " + name + (length ? "[" + std::to_string(i) + "]" : "");
            // The mask and the subtraction bring any input into -3 to 4, negative input included.
            // A component of 6 with 5 added is 11, masked 3, and ends as 0. Such small whole
            // numbers are exact in 16 bits, as a comparison without tolerance needs.
            writes_ += "ADD n, bits" + swizzle();
            writes_ += ", " + std::to_string(below(8)) +
                       "\nAND_BITWISE n, n, 7\nSUB n, n, 3\nCONVERT f, n\nMOV " + value +
                       (isInt ? ", n\n" : ", f\n");
            const std::string sum = isInt ? "isum" : "fsum";
            // The sum is rotated by one component as it is read, so a wrong component of one
            // varying spreads to other components when further values follow.
            code_ += (below(2) ? "ADD " : "SUB ") + sum + ", " + sum + ".yzwx, " + value;
            code_ += swizzle(width) + "\n";
        }
    }

    // No step takes a sum far from where it was.
    void addStep(const std::string& number) {
        // Each entry leaves the sums as multiples of a quarter. Doubling the fraction in the FLOOR
        // step turns 0.75 into 1.5, and the index of row is masked to 0 or 1, so it stays within
        // the two elements just written. Temporaries are written before they are read, except f.
        // Numbers such as 40000 and 4294967295 go into u, which may have only 16 bits, but reach a
        // sum only through a comparison, which must come out as it would with 32 bits.
        const std::string steps[] = {
            "CONVERT f, isum\nMIN f, f, 3.0\nMAX f, f, -3.0\nADD fsum, fsum, f",
            "CONVERT n, fsum\nAND_BITWISE n, n, 7\nSUB isum, isum, n",
            "CSELECT.gz f, isum, fsum.wzyx, 2.5\nMOV fsum, f.yxwz",
            "CSELECT.lz n, fsum, isum.zwxy, -5\nMOV isum, n",
            "JMPC.lt over" + number + ", fsum.x, fsum.z\nADD isum, isum, 3\nLABEL over" + number +
                ":",
            "JMPC.ge over" + number + ", isum.y, 2\nMOV fsum.xz, fsum.neg.zzxx\nLABEL over" +
                number + ":",
            "MOV row[0], fsum\nMOV row[1], f\nAND_BITWISE index, isum.x, 1\nMOV f, "
            "row[index.x]\nMAX fsum, f.yzwx, 1.0",
            "FLOOR f, fsum\nSUB f, fsum, f\nMAD fsum, f, 2.0, fsum.yzwx",
            "CSELECT.nz f, gl_FrontFacing.xxxx, 1.5, -2.0\nADD fsum, fsum, f",
            "COMPARE.gt n, gl_Position, 0.0\nADD isum, isum, n",
            "ADD fsum.xy, fsum.xy, gl_PointCoord",
            "ADD fsum.zw, fsum.xy, gl_SamplePosition.xxyx",
            "ADD isum, isum, gl_SampleID.x",
            "AND_BITWISE n, gl_SampleMaskIn.x, 3\nSUB isum, isum, n",
            "AND_BITWISE u, uvec4 isum, 7u\nCSELECT.gz u, fsum, u.wzyx, 5u\nCONVERT f, u\n"
            "ADD fsum, fsum, f",
            "MAX f, fsum, 0.0\nCONVERT u, f\nCSELECT.lz u, isum, 3u, u\nAND_BITWISE u, u, 7u\n"
            "SUB isum, isum, ivec4 u",
            "CSELECT.gz u, isum, 40000u, 7u\nJMPC.ne over" + number +
                ", ivec4 u.y, 40000\nADD isum, isum, 2\nLABEL over" + number + ":",
            "CSELECT.lz u, fsum, 4294967295u, 1u\nCOMPARE.eq n, u, 4294967295u\n"
            "ADD isum, isum, n",
        };
        // The choice depends on the length and order of the list, so adding or moving an entry
        // changes the program of nearly every seed, also of those the test below names by number.
        const std::string& step = steps[below(std::size(steps))];
        code_ += step + "\n";
        // Declares a built-in input only if the chosen step reads it, and only once, though
        // several steps may name it. Both searches look for plain text, so a new name must not be
        // contained in another one that is declared.
        const auto declareIfNamed = [&](const std::string& type, const std::string& name) {
            if (step.find(name) != step.npos && declarations_.find(name) == step.npos)
                declarations_ += type + name + ";\n";
        };
        declareIfNamed("bool in mp ", "gl_FrontFacing");
        declareIfNamed("vec4 in hp ", "gl_Position");
        declareIfNamed("vec2 in mp ", "gl_PointCoord");
        declareIfNamed("vec2 in mp ", "gl_SamplePosition");
        declareIfNamed("int in mp ", "gl_SampleID");
        declareIfNamed("int in mp ", "gl_SampleMaskIn");
    }

    // Also declares the globals that the steps use, each with a precision of its own, so that f
    // and fsum, or n and isum, may differ. It has to run last, as the moves it appends must read
    // the final sums.
    void addOutputs() {
        for (const std::string name : {"f", "fsum"})
            declarations_ += "vec4 global" + wideEnough() + name + ";\n";
        for (const std::string name : {"n", "isum"})
            declarations_ += "ivec4 global" + wideEnough() + name + ";\n";
        declarations_ += "uvec4 global" + wideEnough() + "u;\n";
        declarations_ += "int global" + wideEnough() + "index;\n";
        declarations_ += "vec4[2] global" + wideEnough() + "row;\n";
        declarations_ += "vec4 out" + wideEnough() + "layout(location=0) floats;\n";
        declarations_ += "vec4 out" + wideEnough() + "layout(location=1) ints;\n";
        code_ += "MOV floats, fsum\nCONVERT ints, isum\n";
        // One pair in four writes a depth and, drawn separately, one in four a sample mask. Both
        // are hp, so a program may have narrow colours beside a wide output.
        if (below(4) == 0) {
            declarations_ += "float out hp gl_FragDepth;\n";
            code_ += "MOV gl_FragDepth, fsum.y\n";
        }
        if (below(4) == 0) {
            declarations_ += "int out hp gl_SampleMask;\n";
            code_ += "MOV gl_SampleMask, isum.z\n";
        }
    }

    std::mt19937 random_;
    std::string outputs_, writes_;  // of the vertex stage
    std::string declarations_, code_;
};

// The mode that all tests here set. It does not force two threads: with seven registers,
// expectNumbersPickedAndCompared expects most of its programs to run one at a time.
constexpr uint32_t kAlways = 3;

TEST(Dual16Programs, MixPrecisionsInVaryingsTemporariesAndColours) {
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    uint32_t mixedCount = 0;
    std::vector<uint32_t> all = seeds(40);
    // Values of the sample lie beside a varying.
    if (areSeedsUsual()) all.insert(all.end(), {199, 310});
    // Each bit of the seed below 32 turns one switch: chip, narrow inputs and outputs, sample in
    // R0, the extra step and slot states. Any 32 seeds in a row thus meet all combinations. Seed
    // 199 is odd and has bits 2 and 4, which means the full chip with narrow inputs and the sample
    // in R0. Seed 310 has bits 2, 4 and 16, so it takes the unified chip and slot states as well.
    for (const uint32_t seed : all) {
        CompileSetup setup = {
            .chip = useChip(seed % 2 ? "full" : "unified"), .runs = 2, .tolerance = {0, 0}};
        setChipFeature(setup.chip, TZC_HW_DUAL16, true);
        setChipFeature(setup.chip, TZC_HW_DUAL16_NARROW_IO, seed / 2 % 2);
        setChipFeature(setup.chip, TZC_HW_DUAL16_SAMPLE_IN_R0, seed / 4 % 2);
        setChipFeature(setup.chip, TZC_HW_PS_INPUT_SLOT_STATES, seed / 16 % 2);
        if (seed % 3 == 0) setup.options = "-IS:on:lli_only:off";  // also with registers
        // Nothing refers to this word again; it has to exist before the program below is compiled.
        const OptionWord features(ztOPTION_FEATURES,
                                  seed / 8 % 2 ? ztFEATURE_EXTRA_RA_STEP + 0 : 0);
        const MixedPair pair(seed);
        const LinkedProgram program({pair.vertex(), pair.fragment()}, setup);
        // A program that does not link ends the test here, since its hints would mean nothing. A
        // difference only marks a failure, and the other seeds still run.
        ASSERT_EQ(program.complaint, "") << "seed " << seed << "\n" << pair.fragment();
        EXPECT_EQ(program.difference(), "") << "seed " << seed << "\n"
                                            << pair.fragment() << program.listing();
        const ztHINTS& hints = program.states.hints;
        // Counts programs that run two threads and have some of their inputs, but not all, in high
        // halves. No single seed must do so, but if none did, the test would no longer cover such
        // a mixture, and the check after the loop would fail.
        mixedCount += hints.dual16Hint && hints.psHighHalfInputs &&
                      hints.psHighHalfInputs < hints.stageInputCount;
    }
    EXPECT_GT(mixedCount, 0u);
}

// The chip narrows what a comparison picks as if it had the type of what is compared.
TEST(Dual16Programs, CompareIntoNarrowResultsOfAnyType) {
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    for (const std::string compared : {"vec4", "ivec4"}) {
        for (const std::string precision : {" hp ", " mp "}) {
            for (const std::string result : {"bool", "int", "float"}) {
                CompileSetup setup = {.chip = useChip("full"), .runs = 8, .tolerance = {0, 0}};
                setChipFeature(setup.chip, TZC_HW_DUAL16, true);
                const std::string flat = compared == "vec4" ? "" : "flat";
                // The colour tells which way the jumps went: 0.5 stays if v.x is not greater than
                // v.y, otherwise v is copied, and 1.5 replaces either if low.x is greater than
                // high.x. r is mp in all twelve programs, while what is compared is hp for the
                // uniforms and hp or mp for v. The jump then reads r as a bool, an integer or a
                // float, so zero must be zero in each of these types.
                const LinkedProgram program(
                    {vertexText(compared + " out " + flat + precision +
                                    "v;\nivec4 in hp layout(location=1) bits;\n"
                                    "ivec4 global hp n;\n",
                                "AND_BITWISE n, bits, 7\nSUB n, n, 3\nCONVERT v, n\n", "ES32"),
                     stageText("ES32:fragment",
                               compared + " in " + flat + precision +
                                   "v;\nvec4 out mp layout(location=0) color;\n" + result +
                                   " global mp r;\nvec4 global mp f;\n" + compared +
                                   " uniform hp low;\n" + compared + " uniform hp high;\n",
                               "SET.gt r, v.x, v.y\nMOV f, 0.5\nJMPC.eq over, r, 0\n"
                               "CONVERT f, v\nLABEL over:\n"
                               // the second constant is read from a copy
                               "SET.gt r, low.x, high.x\nJMPC.eq end, r, 0\nMOV f, 1.5\n"
                               "LABEL end:\nMOV color, f\n")},
                    setup);
                // Joining the two texts lets one check catch either failure and print it.
                EXPECT_EQ(program.complaint + program.difference(), "")
                    << compared << precision << result << "\n"
                    << program.listing();
                EXPECT_TRUE(program.states.hints.dual16Hint);
            }
        }
    }
}

// Numbers, too: the chip reads 32 bits of a float, and of an integer if a wide value is compared.
TEST(Dual16Programs, PickNumbersOfAnyTypeForNarrowResults) {
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    for (const std::string compared : {"float", "int", "uint"}) {
        for (const std::string precision : {" hp ", " lp "}) {
            // Each type of result is paired with the same two numbers, spelled as constants of
            // that type.
            for (const auto& [result, numbers] : std::map<std::string, std::string>{
                     {"float", "7.0, 5.0"}, {"int", "7, 5"}, {"uint", "7u, 5u"}}) {
                // The first takes the result of a comparison as a number, the second picks one of
                // two constants, and the third picks a 32-bit register or the first constant, cut
                // out of the pair as the text before the comma.
                for (const std::string& code :
                     {std::string("SET.gt r, t, s"), "CSELECT.nz r, t, " + numbers,
                      "CSELECT.nz r, t, wide, " + numbers.substr(0, numbers.find(','))}) {
                    CompileSetup setup = {.chip = useChip("full"), .runs = 8, .tolerance = {0, 0}};
                    setChipFeature(setup.chip, TZC_HW_DUAL16, true);
                    // The result is doubled after it was picked, so it must be a proper number of
                    // its type in its lp register and not just zero or nonzero. With t at 2, the
                    // second code picks 7 and the colour is 14; with t at 0 it picks 5 and the
                    // colour is 10. t and s have the type and precision under test, while r is
                    // always lp and wide always hp.
                    const LinkedProgram program(
                        {vertexText("vec2 out mp v;\nivec4 in hp layout(location=1) bits;\n"
                                    "ivec2 global hp n;\n",
                                    "AND_BITWISE n, bits.xy, 1\nCONVERT v, n\n", "ES32"),
                         stageText("ES32:fragment",
                                   "vec2 in mp v;\nfloat out mp layout(location=0) color;\n" +
                                       compared + " global" + precision + "t;\n" + compared +
                                       " global" + precision + "s;\n" + result + " global lp r;\n" +
                                       result + " global hp wide;\n",
                                   "CONVERT t, v.x\nCONVERT s, v.y\nADD t, t, t\nADD s, s, s\n"
                                   "CONVERT wide, v.y\nADD wide, wide, wide\n" +
                                       code + "\nADD r, r, r\nCONVERT color, r\n")},
                        setup);
                    EXPECT_EQ(program.complaint + program.difference(), "")
                        << compared << precision << result << " " << code << "\n"
                        << program.listing();
                    EXPECT_TRUE(program.states.hints.dual16Hint);
                }
            }
        }
    }
}

// Also where the comparison picks something out of the register of one of them.
TEST(Dual16Programs, EqualUniformsAreEqual) {
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    // 0.1 is rounded differently in 16 and in 32 bits. If one side of the comparison were narrowed
    // and the other not, equal uniforms would seem to differ.
    const uint32_t tenth = std::bit_cast<uint32_t>(0.1f), two = std::bit_cast<uint32_t>(2.0f);
    CompileSetup setup = {.chip = useChip("full"), .tolerance = {0, 0}};
    setChipFeature(setup.chip, TZC_HW_DUAL16, true);
    setChipFeature(setup.chip, TZC_HW_MANY_CONST_READS, false);
    setup.input.values = {
        {"a", {tenth, two, 0, 0}}, {"b", {tenth, two, 0, 0}}, {"c", {two, two, 0, 0}}};
    // a.x and b.x hold the same bits, so the move must happen, and color.x becomes 2.0 whichever
    // uniform is picked; 0.5 would mean that the comparison failed. Picking a or b reads a
    // register that is also compared, while c needs a third one.
    for (const std::string picked : {"a", "b", "c"}) {
        const LinkedProgram program(
            {vertexText("", "", "ES32"),
             stageText("ES32:fragment",
                       "vec4 uniform mp a;\nvec4 uniform mp b;\nvec4 uniform mp c;\n"
                       "vec4 out mp layout(location=0) color;\n",
                       "MOV color, 0.5\nCMOV.eq color.x, a.x, b.x, " + picked + ".y")},
            setup);
        EXPECT_EQ(program.complaint + program.difference(), "") << program.listing();
        EXPECT_TRUE(program.states.hints.dual16Hint);
    }
}

// The type of what is picked tells the chip how to widen it, and whether half a mask has a top bit.
// With few registers the same code runs one thread at a time after all, where no bits are lost.
void expectNumbersPickedAndCompared(const std::string& options) {
    const PassOptionText registers(options);
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    for (const std::string picked : {" hp ", " mp "}) {
        for (const std::string result : {" hp ", " mp "}) {
            CompileSetup setup = {.chip = useChip("full"), .runs = 30, .tolerance = {0, 0}};
            setChipFeature(setup.chip, TZC_HW_DUAL16, true);
            // A component of 2 in v makes u 40000, which fits in 16 bits without a sign but has
            // the top bit set; widened as a signed number it would be -25536 and no longer equal
            // the constant. A component of 0 wraps to 4294967295 when 1 is subtracted, which half
            // a register holds as 65535, and the comparison must still find them equal. Likewise
            // 0.1 is compared with a copy of itself that has lost bits.
            const LinkedProgram program(
                {vertexText("vec4 out mp v;\nivec4 in hp layout(location=1) bits;\n"
                            "ivec4 global hp n;\n",
                            "AND_BITWISE n, bits, 3\nCONVERT v, n\n", "ES32"),
                 stageText("ES32:fragment",
                           "vec4 in mp v;\nvec4 out mp layout(location=0) color;\n"
                           "bvec4 global lp b;\nvec4 global mp f;\nuvec4 global" +
                               picked + "u;\nuvec4 global" + result + "r;\nuvec4 global" + result +
                               "q;\n",
                           "CONVERT u, v\nMUL u, u, 20000u\nCOMPARE.lt b, v, v.wzyx\n"
                           "CSELECT.selmsb b, b, 1, 0\nCSELECT.nz r, b, u.yzwx, 1u\n"
                           // equations with half a register, read as either kind of number
                           "JMPC.ne over, ivec4 u.x, 40000\nMOV r, 3u\nLABEL over:\n"
                           "SUB u, u, 1u\nJMPC.ne end, u.y, 4294967295u\nMOV r, 5u\nLABEL end:\n"
                           "CSELECT.gz f, v, 0.1, 0.3\nJMPC.ne last, f.x, 0.1\nMOV r, 7u\n"
                           "LABEL last:\n"
                           "CSELECT.eq q, u, 4294967295u, 9u\n"
                           "JMPC.ne done, q.y, 9u\nMOV r, 13u\nLABEL done:\n"
                           "CONVERT color, r\n")},
                setup);
            EXPECT_EQ(program.complaint + program.difference(), "")
                << picked << result << program.listing();
            // Each precision brings its own spaces, hence two in the middle. Without options all
            // four programs must run two threads; with few registers only the one whose u, r and q
            // are all mp still can.
            const bool needsFew = picked + result == " mp  mp ";
            EXPECT_EQ(program.states.hints.dual16Hint, options.empty() || needsFew);
        }
    }
}

TEST(Dual16Programs, PickAndCompareNumbers) {
    for (const char* options : {"", "-RA:regs:7"}) expectNumbersPickedAndCompared(options);
}

// The constant loses bits as t has, or they would not be equal. But the result gets all of them.
TEST(Dual16Programs, PickWholeConstantsThatTheyCompareWithHalves) {
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    // Each constant is what t is compared with and also what may be picked. t is mp and r is hp,
    // so one operand is needed in two widths: 4294967295 must equal a t of 65535, yet arrive in r
    // with all 32 bits.
    const struct {
        std::string type, constant, other;
        bool fits;  // t can hold the constant
    } cases[] = {{"uint", "4294967295u", "9u", true},
                 {"float", "0.1", "9.0", true},
                 {"float", "100000.0", "9.0", false}};
    // 100000.0 is beyond the greatest 16-bit float, 65504, so t is never set to it. That case runs
    // with 9.0 both times: eq must then pick the other number and ne the whole constant.
    for (const auto& [type, constant, other, fits] : cases) {
        for (const std::string& value : {other, fits ? constant : other}) {
            for (const std::string condition : {"eq", "ne"}) {
                CompileSetup setup = {.chip = useChip("full"), .runs = 1, .tolerance = {0, 0}};
                setChipFeature(setup.chip, TZC_HW_DUAL16, true);
                // zero is 0 for any input, but it arrives through a varying, so t gets its value
                // by an addition in the fragment stage.
                const LinkedProgram program(
                    {vertexText("float out mp zero;\nivec4 in hp layout(location=1) bits;\n"
                                "int global hp n;\n",
                                "AND_BITWISE n, bits.x, 0\nCONVERT zero, n\n", "ES32"),
                     stageText("ES32:fragment",
                               "float in mp zero;\nfloat out hp layout(location=0) color;\n" +
                                   type + " global mp t;\n" + type + " global hp r;\n",
                               "CONVERT t, zero\nADD t, t, " + value + "\nCSELECT." + condition +
                                   " r, t, " + constant + ", " + other + "\nCONVERT color, r\n")},
                    setup);
                EXPECT_EQ(program.complaint + program.difference(), "")
                    << value << " " << condition << " " << constant << "\n"
                    << program.listing();
                EXPECT_TRUE(program.states.hints.dual16Hint);
            }
        }
    }
}

// Each thread has an index of its own, and may read another texture, element and component.
TEST(Dual16Programs, IndexTexturesUniformsAndVariables) {
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    uint32_t dualCount = 0;
    // The four bits of run choose the precision of the index, that of the values, the chip and the
    // B0 register, so each combination is met once.
    for (uint32_t run = 0; run < 16; ++run) {
        const std::string index = run % 2 ? " hp " : " mp ", value = run / 2 % 2 ? " hp " : " mp ";
        CompileSetup setup = {.chip = useChip(run / 4 % 2 ? "full" : "unified"),
                              .tolerance = mixedTolerance(false)};
        setChipFeature(setup.chip, TZC_HW_DUAL16, true);
        setChipFeature(setup.chip, TZC_HW_B0_REGISTER, run / 8);
        // which lies in 0 to 3, so it is a valid index of maps and row, and i.x is still within
        // the eight elements of table after 3 is added. With which at (2, 1) the program reads
        // maps[2], table[2], table[5], row[1] and maps[1]. All four elements of row are written
        // first, as any of them may be read.
        const LinkedProgram program(
            {vertexText("vec2 out mp at;\nivec2 out flat mp which;\n"
                        "ivec4 in hp layout(location=1) bits;\nivec2 global hp n;\n",
                        "AND_BITWISE n, bits.xy, 3\nMOV which, n\nMOV at, vec2(0.25, 0.75)\n",
                        "ES32"),
             stageText("ES32:fragment",
                       "vec2 in mp at;\nivec2 in flat mp which;\n"
                       "sampler2D[4] uniform maps;\nvec4[8] uniform" +
                           value +
                           "table;\n"
                           "vec4 out mp layout(location=0) color;\nfloat out hp gl_FragDepth;\n"
                           "ivec2 global" +
                           index +
                           "i;\n"
                           "vec4 global" +
                           value + "t;\nvec4[4] global" + value + "row;\n",
                       "MOV i, which\nTEXLD t, maps[i.x], at\n"
                       "MOV row[0], t\nMOV row[1], t.yzwx\nMOV row[2], 0.5\nMOV row[3], 0.25\n"
                       "ADD t, t, table[i.x]\nADD i.x, i.x, 3\nMAX t, t, table[i.x]\n"
                       "ADD color, t, row[i.y]\nTEXLD t, maps[i.y], at.yx\nADD color, color, t\n"
                       "TEXLD gl_FragDepth, maps[i.y], at\n")},
            setup);
        EXPECT_EQ(program.complaint + program.difference(), "") << run << program.listing();
        dualCount += program.states.hints.dual16Hint;
    }
    // Unlike the test of random pairs, this one demands two threads from every combination.
    EXPECT_EQ(dualCount, 16u);
}

// A quotient of integers has 32 bits, and so get all elements of its array.
TEST(Dual16Programs, IndexArraysWithAQuotientAmongTheirElements) {
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    // Each step gives one element a value from an operation or uniform of another width or type,
    // while its neighbours hold plain mp constants. The third also picks the element to write by
    // an index.
    for (const std::string step :
         {"DIV row[1], which.x, 3\n", "MOD row[1], which.x, 3\n", "DIV row[i], which.x, 3\n",
          "CONVERT row[1], at.x\n", "MULHI row[1], which.x, 1000000000\n",
          "BITFIND_MSB row[1], which.x\n", "CONVERT row[1], table[i]\n"}) {
        CompileSetup setup = {.chip = useChip("full"), .runs = 8, .tolerance = {0, 0}};
        setChipFeature(setup.chip, TZC_HW_DUAL16, true);
        // i is 0 or 1, and the read through it must find elements of one width. With which at (50,
        // 1) the first step puts 16 into row[1], which is read back; with which.y even the read
        // gives the 5 of row[0], which must not suffer from its wider neighbour.
        const LinkedProgram program(
            {vertexText("vec2 out mp at;\nivec2 out flat mp which;\n"
                        "ivec4 in hp layout(location=1) bits;\nivec2 global hp n;\n",
                        "AND_BITWISE n, bits.xy, 63\nMOV which, n\nMOV at, vec2(2.25, 3.75)\n",
                        "ES32"),
             stageText("ES32:fragment",
                       "vec2 in mp at;\nivec2 in flat mp which;\nint global mp i;\n"
                       "int global mp n;\nint[3] global mp row;\nint[2] uniform hp table;\n"
                       "vec4 out mp layout(location=0) color;\n",
                       "AND_BITWISE i, which.y, 1\nMOV row[0], 5\nMOV row[1], 6\n"
                       "MOV row[2], 7\n" +
                           step + "MOV n, row[i]\nCONVERT color, n\n")},
            setup);
        EXPECT_EQ(program.complaint + program.difference(), "") << step << program.listing();
        EXPECT_TRUE(program.states.hints.dual16Hint) << step;
    }
}

// Read with 32 bits, half a register must keep the sign of its number.
TEST(Dual16Programs, ComputeWholeNumbersFromNegativeHalves) {
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    // Runs every step with the division and extended instruction features both off and both on, so
    // that each way of computing it is compared.
    for (const bool hasDivision : {false, true}) {
        for (const std::string step : {"DIV r, a, 3",
                                       "DIV r, a, 6",
                                       "DIV r, a, -3",
                                       "DIV r, a, 5",
                                       "DIV r, a, 7",
                                       "DIV r, a, 8",
                                       "DIV r, a, b",
                                       "MOD r, a, 3",
                                       "REM r, a, 3",
                                       "REM r, a, b",
                                       "MULHI r, a, b",
                                       "MULHI r, a, 1000000000",
                                       "MULLO r, a, b",
                                       "MAD r, a, b, a",
                                       "RSHIFT r, a, 2",
                                       "LSHIFT r, a, 2",
                                       "ABS r, a",
                                       "SIGN r, a",
                                       "NEG r, a",
                                       "BITFIND_MSB r, a",
                                       "BITFIND_LSB r, a",
                                       "BITEXTRACT r, a, 3, 5",
                                       "BITINSERT r, a, b, 2, 3",
                                       "POPCOUNT r, a",
                                       "LEADZERO r, a",
                                       "MAX r, a, b",
                                       "COMPARE.lt r, a, b",
                                       "CSELECT.lz r, a, b, a",
                                       "XOR_BITWISE r, a, b",
                                       "NOT_BITWISE r, a"}) {
            CompileSetup setup = {.chip = useChip("full"), .runs = 8, .tolerance = {0, 0}};
            setChipFeature(setup.chip, TZC_HW_DUAL16, true);
            setChipFeature(setup.chip, TZC_HW_INT32_DIV, hasDivision);
            setChipFeature(setup.chip, TZC_HW_EXTENDED_INSTS, hasDivision);
            // The inputs become odd numbers from -99 to 27, so b is never zero as a divisor, and
            // the MIN with 50 changes none of them. A half without its sign would show: -99 read
            // as 65437 gives 21812 when divided by 3, not -33. r is put out as its lower and upper
            // 16 bits, because a float holds whole numbers exactly only up to 24 bits; for -33 the
            // lower part is 65503.
            const LinkedProgram program(
                {vertexText("ivec2 out flat mp v;\nivec4 in hp layout(location=1) bits;\n"
                            "ivec2 global hp n;\n",
                            "AND_BITWISE n, bits.xy, 127\nSUB n, n, 100\nOR_BITWISE n, n, 1\n"
                            "MOV v, n\n",
                            "ES32"),
                 stageText("ES32:fragment",
                           "ivec2 in flat mp v;\nint global mp a;\nint global mp b;\n"
                           "int global hp r;\nivec2 global hp halves;\n"
                           "vec2 out hp layout(location=0) color;\n",
                           "MIN a, v.x, 50\nMIN b, v.y, 50\n" + step +
                               "\nAND_BITWISE halves.x, r, 65535\nRSHIFT halves.y, r, 16\n"
                               "CONVERT color, halves\n")},
                setup);
            EXPECT_EQ(program.complaint + program.difference(), "") << step << program.listing();
            EXPECT_TRUE(program.states.hints.dual16Hint) << step;
        }
    }
}

// Above 32767 an unsigned number has the top bit of its half, which is no sign.
TEST(Dual16Programs, ComputeWholeNumbersFromGreatUnsignedHalves) {
    const OptionWord given(ztOPTION_DUAL16_GIVEN, 1), mode(ztOPTION_DUAL16_MODE, kAlways);
    for (const bool hasDivision : {false, true}) {
        // Constants such as 4000000000 need all 32 bits, while a and b have only half a register
        // each.
        for (const std::string step :
             {"DIV r, a, 3u", "DIV r, a, 7u", "DIV r, a, 8u", "DIV r, a, b", "MOD r, a, 10u",
              "MOD r, a, b", "MULHI r, a, 4000000000u", "MULLO r, a, b", "MAD r, a, b, a",
              "RSHIFT r, a, 2u", "BITFIND_MSB r, a", "BITFIND_LSB r, a", "BITEXTRACT r, a, 3, 13",
              "MAX r, a, b", "COMPARE.lt r, a, b", "CSELECT.gz r, a, b, a",
              "XOR_BITWISE r, a, b"}) {
            CompileSetup setup = {.chip = useChip("full"), .runs = 8, .tolerance = {0, 0}};
            setChipFeature(setup.chip, TZC_HW_DUAL16, true);
            setChipFeature(setup.chip, TZC_HW_INT32_DIV, hasDivision);
            setChipFeature(setup.chip, TZC_HW_EXTENDED_INSTS, hasDivision);
            // v holds odd multiples of 500 from 500 to 63500, so no divisor is zero, and MIN cuts
            // those above 60000 to fit. 50500 has the top bit of its half set and divided by 3
            // must give 16833; taken as signed it would be -15036. Even 60000 times 60000 plus
            // 60000 stays below 4294967295, so MULLO and MAD do not wrap. The result is put out in
            // two halves, as above.
            const LinkedProgram program(
                {vertexText("uvec2 out flat mp v;\nivec4 in hp layout(location=1) bits;\n"
                            "uvec2 global hp n;\n",
                            "AND_BITWISE n, uvec4 bits.xy, 127u\nOR_BITWISE n, n, 1u\n"
                            "MUL n, n, 500u\nMOV v, n\n",
                            "ES32"),
                 stageText("ES32:fragment",
                           "uvec2 in flat mp v;\nuint global mp a;\nuint global mp b;\n"
                           "uint global hp r;\nuvec2 global hp halves;\n"
                           "vec2 out hp layout(location=0) color;\n",
                           "MIN a, v.x, 60000u\nMIN b, v.y, 60000u\n" + step +
                               "\nAND_BITWISE halves.x, r, 65535u\nRSHIFT halves.y, r, 16u\n"
                               "CONVERT color, halves\n")},
                setup);
            EXPECT_EQ(program.complaint + program.difference(), "") << step << program.listing();
            EXPECT_TRUE(program.states.hints.dual16Hint) << step;
        }
    }
}

}  // namespace
