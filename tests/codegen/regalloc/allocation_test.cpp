// Written cases: where values go, and that the shader computes the same however few registers it
// gets.
#include <regex>

#include "bed/program/stage.h"
#include "codegen/regalloc/allocated.h"
#include "hep_test.h"
#include "tzc/nur/query.h"
#include "tzc/options.h"

using testing::HasSubstr;
using testing::Not;

namespace {

// Wraps `code` in a vertex shader with the inputs `v` and `n` and the output `result`. The output
// has location 0, so further ones in `declarations` need another. RET is added at the end.
std::string vertexShader(const std::string& declarations, const std::string& code) {
    return "VK:vertex\nlevel 4\nvec4 in layout(location=0) v;\nivec4 in layout(location=1) n;\n"
           "vec4 out layout(location=0) result;\n" +
           declarations + "\nfunction @main(void)() {\n" + code + "\nRET\n}\n";
}

// With every number of registers that is enough, and every second time with all that the allocator
// can say of it; returns the least.
uint32_t expectRightWithAnyBudget(const std::string& text, const TZC_HW_CONFIG& chip = useChip()) {
    // Taken from a shader of its own, since allocation changes the one it works on.
    const Behaviour before = behaviourOf(readShader(text).get());
    uint32_t least = 0;
    // Goes down from 20 until the allocator says that the registers do not suffice, with a newly
    // read shader for each number.
    for (uint32_t regs = 20; regs; --regs) {
        hepTestCaptureConsole();
        const Allocated allocated(
            text, "-RA:regs:" + std::to_string(regs) + (regs % 2 ? "" : ":trace:0x3f"), chip);
        hepTestTakeConsole();
        // Only these two errors end the search. Any other leaves a complaint, which the next check
        // reports, so this test has to come first.
        if (allocated.err == TZC_ERR_NO_REGISTER || allocated.err == TZC_ERR_REGISTERS_SHORT) break;
        EXPECT_EQ(allocated.complaint, "") << regs;
        EXPECT_EQ(difference(before, allocated.shader.get()), "") << regs;
        EXPECT_LE(allocated.shader->hwRegCount, regs);
        least = regs;
    }
    // `least` is still 0 if not even 20 registers were enough.
    EXPECT_NE(least, 0u);
    return least;
}

// `count` vectors that are all alive at once.
std::string crowdedShader(uint32_t count) {
    // `v` is read after the last vector is written and the vectors only after that, so count + 1
    // registers are needed at the peak. `result` can then take over the one of `v`. The
    // temporaries start at 10; tests that insert code use higher numbers for new ones.
    std::string code;
    for (uint32_t i = 0; i < count; ++i) {
        code += "ADD vec4 temp(" + std::to_string(10 + i) + "), v, " + std::to_string(i) + ".5\n";
    }
    code += "MOV result, v\n";
    for (uint32_t i = 0; i < count; ++i) {
        code += "MAD result, result, 0.5, vec4 temp(" + std::to_string(10 + i) + ")\n";
    }
    return vertexShader("", code);
}

// Element k becomes v + k. The AND leaves 0 or 1 in each channel of `i`, whatever `n` is, so
// indexes made from it stay inside the array. The caller has to declare `a` and `i`.
constexpr char kFilledArray[] = R"(
    MOV a[0], v
    ADD a[1], v, 1.0
    ADD a[2], v, 2.0
    ADD a[3], v, 3.0
    AND_BITWISE i, n, 1
)";

// ---- colours

TEST(Allocation, PacksValuesIntoChannelsUnlessTheyCannotMove) {
    const Allocated allocated(vertexShader("float global a; float global b; float global c;", R"(
        MUL a, v.x, v.y
        MUL b, v.y, v.z
        DP2 c, v.xy, v.zw
        MAD result, v, a.x, b.x
        ADD result, result, c.x)"));
    EXPECT_EQ(allocated.placeOf("a"), "r1.x");
    EXPECT_EQ(allocated.placeOf("b"), "r1.y");
    // r1.z is free, but the result of a DP2 is not moved to another channel, and x is taken there.
    EXPECT_EQ(allocated.placeOf("c"), "r2.x");
    EXPECT_EQ(allocated.placeOf("result"), "r0.x");  // the input has been read for the last time
    EXPECT_EQ(allocated.shader->hwRegCount, 3u);
    // Nobody reads `n`, so it needs no register.
    EXPECT_TRUE(findSymbol(allocated.shader.get(), "n")->flags & NUR_SYMFLAG_UNUSED);
}

// Most chips make whoever uses a register wait until it is stored.
TEST(Allocation, PutsNothingBesideAStoredValueThatIsNeededSoon) {
    std::string code = "MOV result, v\n";
    for (uint32_t i = 0; i < 9; ++i) code += "MAD result, result, v, 0.5\n";
    const std::string text = vertexShader(
        "struct Data { float f; } struct Data buffer layout(std430 set=0 binding=0) data;"
        "float global a; float global b; float global unused;",
        code +
            "MUL a, v.x, v.y\nMUL b, v.y, v.z\nSTORE unused, data, 0u, b\n"
            "MAD result, result, a.x, v");
    TZC_HW_CONFIG chip = useChip("all-stages");
    // With wide loads the two may share a register. Otherwise `b`, which is stored, must not lie
    // beside `a`, which the very next instruction reads. The first two characters of a place, such
    // as "r1", are the register.
    for (const bool isWide : {false, true}) {
        setChipFeature(chip, TZC_HW_WIDE_LOAD, isWide);
        const Allocated allocated(text, "", chip);
        ASSERT_EQ(allocated.complaint, "");
        EXPECT_EQ(allocated.placeOf("a").substr(0, 2) == allocated.placeOf("b").substr(0, 2),
                  isWide);
    }
}

TEST(Allocation, LendsARegisterWhileItsValueIsDead) {
    const std::string text = vertexShader("vec4 global sum; vec4 global t; int global i;", R"(
        MOV i, 0
        MOV sum, v
        LABEL loop:
        DP4 i.x, sum, sum
        MUL t, v, v
        ADD sum, t, v
        JMPC.lt loop, v.x, -100.0
        ADD result, sum, v)");
    const Allocated allocated(text);
    // The DP4 reads `sum` for the last time in a round, and the ADD writes it anew. `t` lives only
    // between them, so it fits into the gap although `sum` is alive across the jump back.
    EXPECT_EQ(allocated.placeOf("t"), allocated.placeOf("sum"));

    // An array needs its neighbours too.
    expectRightWithAnyBudget(
        vertexShader("vec4 global sum; vec4 global kept; vec4 global t; vec4[2] global row;"
                     "int global i;",
                     R"(
        MOV sum, v
        MOV kept, v.wzyx
        LABEL loop:
        DP4 t.x, sum, sum
        MOV row[0], t.x
        ADD row[1], v, 1.0
        AND_BITWISE i, n.x, 1
        LDARR sum, row, i
        JMPC.lt loop, v.x, -100.0
        ADD result, sum, kept)"));
}

// Those count in no map of what is taken, and lend nothing.
TEST(Allocation, StoresAndKeepsValuesOfTheChipsOwnRegisters) {
    // gl_VertexID is read at the very start, but gl_InstanceID only behind the label, so its
    // register has to outlast `a` and `b`, which come before it in the text.
    expectRightWithAnyBudget(R"(VK:vertex
level 6
vec4 in layout(location=0) v; int in gl_VertexID; int in gl_InstanceID;
struct Data { int i; }
struct Data buffer layout(std430 set=0 binding=0) data;
vec4 out layout(location=0) result;
float global a; float global b; int global unused;
function @main(void)() {
    STORE   unused, data, 0u, gl_VertexID
    MOV     result, v
    JMPC.gt other, v.x, 0.0
    ADD     a, v.x, 1.0
    MUL     b, a, v.y
    ADD     result, result, b.x
    ADD     result, result, a.x
    JMP     end
    LABEL   other:
    I2F     result, gl_InstanceID.x
    LABEL   end:
    RET
})",
                             useChip("all-stages"));
}

TEST(Allocation, KeepsValuesAcrossCallsAndBetweenThem) {
    // `memory` has to survive from the first call to the second, though main never names it. With
    // v = 1, the first call leaves memory = 3 and answer = 2 + 3 = 5, so b is 8; the second call
    // adds that 3 to its own product. `a` and `t` live across calls as well.
    expectRightWithAnyBudget(R"(VK:vertex
level 6
vec4 in layout(location=0) v;
vec4 out layout(location=0) result;
vec4 global argument; vec4 global answer; vec4 global memory; int global isKnown;
vec4 global a; vec4 global b; vec4 global c; vec4 global t; vec4 global u;
function @inner(void)() {
    MUL     u, argument, 3.0
    JMPC.eq first, isKnown, 0
    ADD     u, u, memory
    LABEL   first:
    MOV     memory, u
    MOV     isKnown, 1
    RET
}
function @outer(void)() {
    ADD     t, argument, 1.0
    CALL    @inner
    ADD     answer, t, memory
    RET
}
function @main(void)() {
    MOV     isKnown, 0
    ADD     a, v, 2.0
    MOV     argument, v
    CALL    @outer
    ADD     b, a, answer
    MUL     c, b, b
    MOV     argument, b.wzyx
    CALL    @outer
    MAD     result, c, b, answer
    RET
})");
}

// Each value is dead more than once, and several others lie in its register meanwhile.
TEST(Allocation, SharesRegistersAmongFunctionsThatRunInTurn) {
    std::string variables, functions, calls;
    for (const char* name : {"A", "B", "C", "D", "E"}) {
        const auto named = [name](const char* text) {
            return std::regex_replace(text, std::regex("NAME"), name);
        };
        variables += named("vec4 global pNAME; vec4 global qNAME; vec4 global rNAME;\n");
        functions += named(R"(
function @fNAME(void)() {
    MAD     rNAME, pNAME, qNAME, 0.5
    JMPC.gt over, rNAME.x, 0.0
    ADD     rNAME, rNAME.yzwx, pNAME
    LABEL   over:
    RET
})");
        // `x` carries the result of one function to the next, so the sets p, q and r are needed
        // one after the other. The list of calls is used twice below, which gives each value more
        // than one life.
        calls += named("MOV pNAME, x\nMUL qNAME, v, x.x\nCALL @fNAME\nMOV x, rNAME\n");
    }
    const std::string text =
        "VK:vertex\nlevel 6\nvec4 in layout(location=0) v;\n"
        "vec4 out layout(location=0) result;\nvec4 global x;\n" +
        variables + functions + "\nfunction @main(void)() {\nMOV x, v\n" + calls + calls +
        "MOV result, x\nRET\n}";
    // Fifteen vectors belong to the functions, and `v` and `x` come on top.
    EXPECT_LE(Allocated(text).shader->hwRegCount, 4u);
    expectRightWithAnyBudget(text);
}

// The first function that is coloured knows `a` alone, and gives it the register of an input that
// is dead by then. Where both are alive, `a` has to leave and the input to stay. The sum changes
// its register too; it can go to memory unless it is the output itself.
TEST(Allocation, PartsValuesThatFunctionsHavePutIntoOneRegister) {
    // Main sets `k` to 0, so @both does write `a`. By its code alone it might jump over the MUL,
    // though, so `a` counts as alive from before the call. SUM stands for the variable that is put
    // in below.
    const std::string text = R"(VK:vertex
level 6
vec4 in layout(location=0) v;
vec4 uniform w;
vec4 out layout(location=0) result;
int global k; vec4 global a; vec4 global b; vec4 global total; vec4 global t;
function @takeA(void)() {
    ADD     SUM, SUM, a
    RET
}
function @takeB(void)() {
    MAD     SUM, SUM, 0.5, b
    RET
}
function @both(void)() {
    JMPC.ne known, k, 0
    MUL     a, v, 2.0
    LABEL   known:
    MUL     t, v, v
    ADD     b, v.wzyx, t
    CALL    @takeA
    CALL    @takeB
    ADD     SUM, SUM, v
    RET
}
function @onlyA(void)() {
    MUL     a, w, 3.0
    CALL    @takeA
    RET
}
function @onlyB(void)() {
    ADD     b, w, 2.0
    CALL    @takeB
    RET
}
function @main(void)() {
    MOV     k, 0
    MOV     SUM, v
    CALL    @both
    CALL    @onlyA
    CALL    @onlyB
    MOV     result, SUM
    RET
})";
    // Once the sum is the output itself, and once a variable that may be spilled.
    for (const char* sum : {"result", "total"})
        EXPECT_LE(expectRightWithAnyBudget(std::regex_replace(text, std::regex("SUM"), sum)), 4u);
}

TEST(Allocation, LeavesAnInputsPlaceToAFunctionThatWritesTheInput) {
    // Main reads `v` for the last time in its first instruction, so the register looks free
    // afterwards. @overwrite still writes it while `t` and `u` are alive, so neither may lie
    // there.
    expectRightWithAnyBudget(R"(VK:vertex
level 6
vec4 in layout(location=0) v;
vec4 out layout(location=0) result;
vec4 out layout(location=1) other;
vec4 global t; vec4 global u;
function @overwrite(void)() {
    MOV     v, 3.0
    MOV     other, v
    RET
}
function @main(void)() {
    ADD     t, v, 1.0
    MUL     u, t, t
    CALL    @overwrite
    MAD     result, u, t, 0.5
    RET
})");
}

TEST(Allocation, KnowsWhatAConditionalWriteLeavesInALoop) {
    // `kept` is written in the first round alone; later rounds read what that one left. Its
    // register must not go to `t` at the head of the loop, although a write follows. Each round
    // adds 7v + v, so the result is 24v.
    expectRightWithAnyBudget(vertexShader("vec4 global kept; vec4 global t; int global i;", R"(
        MOV i, 0
        MOV result, 0.0
        LABEL loop:
        MUL t, v, 7.0
        ADD result, result, t
        CMOV.eq kept, i.x, 0, v
        ADD result, result, kept
        ADD i, i, 1
        JMPC.lt loop, i, 3)"));
}

TEST(Allocation, GivesRegistersToCodeThatNeverEnds) {
    const Allocated allocated(vertexShader("vec4 global t; vec4 global u;", R"(
        MOV t, v
        LABEL loop:
        MUL u, t, v
        KILL.gt u.x, t.y
        ADD t, u, v
        JMP loop)"));
    ASSERT_EQ(allocated.complaint, "");
    // `v`, `t` and `u` are alive together. The loop has no way out but KILL, so lifetimes cannot
    // be counted back from an end.
    EXPECT_EQ(allocated.shader->hwRegCount, 3u);
}

// ---- arrays

TEST(Allocation, ReadsAnElementInPlaceUnlessTheArrayOrTheBlockChanges) {
    // One MOV belongs to the filling of the array. With nothing in between, the load vanishes into
    // its reader. The STARR becomes a MOV and makes the load one too, since it may change the
    // element: 3. A new block keeps the load as well: 2.
    const struct {
        const char* between;
        size_t moveCount;
    } cases[] = {{"", 1}, {"STARR a, address, v", 3}, {"JMPC.gt on, v.x, 0.0\nLABEL on:", 2}};
    for (const auto& [between, moveCount] : cases) {
        // A reader in place has to join both swizzles: `t` is a.yzwx, so t.zzxy reads a.wwyz,
        // negated.
        const std::string text =
            vertexShader("vec4[4] global a; ivec4 global i; int global address; vec4 global t;",
                         kFilledArray + ("MOVA address, i.y\nLDARR t, a.yzwx, address\n" +
                                         std::string(between) + "\nADD result, t.neg.zzxy, a[1]"));
        EXPECT_EQ(Allocated(text).all(NUR_OP_MOV).size(), moveCount) << between;
        expectRightWithAnyBudget(text);
    }
}

TEST(Allocation, HoldsMoreIndexesThanTheAddressRegisterHasChannels) {
    std::string declarations =
        "vec4[4] global a; vec4[4] uniform table; ivec4 global i; int global k;";
    std::string moves, reads;
    for (const char digit : std::string("012345")) {
        const std::string address = std::string("address") + digit;
        declarations += "int global " + address + "; vec4 global t" + digit + ";";
        // The XOR with 3 turns 0 and 1 into 3 and 2 and back, so the indexes differ but stay
        // inside four elements.
        moves += "MOVA " + address + ", i." + "xyzw"[digit % 4] + "\nXOR_BITWISE i, i.yzwx, 3\n";
        // Digits 0 and 3 read the uniform, the others the array. All six indexes are made before
        // the loop and read in both of its rounds, so they are alive together. The stores keep
        // changing the array under later loads.
        reads += std::string("LDARR t") + digit + (digit % 3 ? ", a, " : ", table, ") + address +
                 "\nMAD result, result, 0.5, t" + digit + "\nSTARR a, " + address + ", result\n";
    }
    const std::string text =
        vertexShader(declarations, kFilledArray + ("MOV k, 0\nMOV result, v\n" + moves +
                                                   "LABEL loop:\nJMPC.ge end, k, 2\n" + reads +
                                                   "ADD k, k, 1\nJMP loop\nLABEL end:"));
    expectRightWithAnyBudget(text);
    EXPECT_EQ(compilesRight(text), "");
    TZC_HW_CONFIG chip = useChip();
    // Once more for a chip with this register, as the indexes may be held differently there.
    setChipFeature(chip, TZC_HW_B0_REGISTER, true);
    EXPECT_EQ(compilesRight(text, {.chip = chip}), "");
}

TEST(Allocation, IndexesAUniformFromAnyElementOn) {
    // The index is 0 or 1, so the last case reaches table[7], the end of the array. The second
    // shader does the same with a float as the index.
    for (const std::string start : {"3", "4", "6"}) {
        const std::string text =
            vertexShader("vec4[8] uniform table; int global i;",
                         "AND_BITWISE i, n.x, 1\nLDARR result, table[" + start + "], i");
        EXPECT_EQ(compilesRight(text), "") << start;
        EXPECT_EQ(compilesRight(vertexShader(
                      "vec4[8] uniform table; int global i; float global f;",
                      "AND_BITWISE i, n.x, 1\nI2F f, i\nLDARR result, table[" + start + "], f")),
                  "")
            << start;
    }
}

TEST(Allocation, AConstantIndexLeadsBackToTheFirstElement) {
    // Element 2 with the index -2 is table[0]: the sum counts, not the sign of the index.
    expectRightWithAnyBudget(vertexShader("vec4[8] uniform table;", "LDARR result, table[2], -2"));
}

TEST(Allocation, FollowsAFloatIndexIntoSpillMemory) {
    // The index is 1.5 or 2.5, which stays inside the array however it is rounded. The store
    // changes y and w alone, so the load through the same address must return 9 in two channels
    // and the old values of x and z in the others.
    expectRightWithAnyBudget(
        vertexShader("vec4[4] global a; ivec4 global i; float global f; float global address;",
                     kFilledArray + std::string(R"(
        I2F f, i.x
        ADD f, f, 1.5
        MOVA address, f
        STARR a.yw, address, 9.0
        LDARR result, a.wzyx, address)")));
}

// An index leads to memory also where it has no choice.
TEST(Allocation, StoresTheOnlyElementOfASpilledArrayBeforeAnIndexReadsIt) {
    std::string text = crowdedShader(6);
    // The index is 0 but is computed, so it does not show as a constant. The write to one[0] has
    // to reach memory before the load, which would otherwise find whatever was there. It goes
    // before the first MOV to `result`, where all six vectors are alive.
    text.insert(text.find("MOV result"), R"(
        AND_BITWISE int temp(30), n, 0
        MOVA int temp(31), int temp(30)
        MUL one[0], v, v
        LDARR vec4 temp(10), one, int temp(31)
    )");
    text.insert(text.find("function"), "vec4[1] global one;\n");
    expectRightWithAnyBudget(text);
}

// Chips whose numbers are constants copy only the memory's address, which is a constant too.
TEST(Allocation, CopiesNoIndexIntoSpillMemoryThatHasARegister) {
    const std::string text =
        vertexShader("vec4[4] global a; ivec4 global i; int global address;",
                     kFilledArray + std::string("MOVA address, i.x\nLDARR result, a, address"));
    TZC_HW_CONFIG chip = useChip();
    for (const bool hasImmediates : {true, false}) {
        setChipFeature(chip, TZC_HW_IMMEDIATES, hasImmediates);
        const Allocated allocated(text, "-RA:regs:5", chip);
        EXPECT_TRUE(allocated.shader->isRegSpilled);
        // MOVA is an instruction of its own and not counted here, so a needless copy of the index
        // would show as one MOV more.
        EXPECT_EQ(allocated.all(NUR_OP_MOV).size(), hasImmediates ? 3u : 4u) << allocated.code();
    }
}

TEST(Allocation, BringsASamplersIndexToEachOfItsReaders) {
    // `i` is overwritten before the first reader, and the second lies in another block. Both still
    // have to use the index that `address` was given.
    const std::string text = R"(VK:fragment
level 6
vec4 in layout(location=0) v;
int in flat layout(location=1) n;
vec4 out layout(location=0) result;
sampler2D[4] uniform layout(set=0 binding=0) textures;
int global i; int global address; sampler2D global chosen; vec4 global t;
function @main(void)() {
    AND_BITWISE i, n, 3
    MOVA    address, i
    LDARR   chosen, textures, address
    MOV     i, 0
    TEXLD   result, chosen, v.xy
    JMPC.gt end, v.x, 0.0
    TEXLD   t, chosen, v.zw
    ADD     result, result, t
    LABEL   end:
    RET
})";
    const Allocated allocated(text);
    ASSERT_EQ(allocated.all(NUR_OP_TEXLD).size(), 2u);
    for (const NUR_Inst* load : allocated.all(NUR_OP_TEXLD)) {
        // The source is the sampler variable itself; no register stands in for it.
        EXPECT_EQ(load->src[0]->symbol->kind, NUR_SYM_SAMPLER);
    }
    expectRightWithAnyBudget(text);
}

// Where memory takes its index from a constant register, and the address may need one too.
TEST(Allocation, IndexesByAUniform) {
    // By the initial value of `k`, `t` is a[2] = v + 2. Then a[1] becomes v.wzyx and is read back
    // at once, so the result is v.wzyx + v + 2. The load of `t` comes before the store and must
    // not be affected by it.
    const std::string text = vertexShader(
        "vec4[4] global a; ivec4 uniform k = ivec4(2, 1, 0, 3); vec4 global t;",
        "MOV a[0], v\nADD a[1], v, 1.0\nADD a[2], v, 2.0\nADD a[3], v, 3.0\n"
        "LDARR t, a, k.x\nSTARR a, k.y, v.wzyx\nLDARR result, a, k.y\nADD result, result, t");
    expectRightWithAnyBudget(text);
    for (const char* chip : {"full", "no-immediates"}) {
        EXPECT_EQ(
            compilesRight(text, {.chip = useChip(chip), .options = "-RA:regs:5 -O:0 -CPP:off"}), "")
            << chip;
    }
}

// The optimiser leaves none of these, but it may be switched off.
TEST(Allocation, TakesConstantIndexesAndMovedSamplersAndEvictsAnIndexWhoseElementIsStillRead) {
    const std::string head = R"(VK:fragment
level 6
vec4 in layout(location=0) v; ivec4 in flat layout(location=1) n; vec4 out layout(location=0) r;
sampler2D[4] uniform layout(set=0 binding=0) textures; sampler2D global s; sampler2D global copy;
vec4[4] global a; ivec4 global i; vec4 global t; vec4 global u; vec4[4] global unwritten;
function @main(void)() {)";
    // The first index is needed until `t` is read, which happens only after four more have been
    // made. That is one more than the address register has channels, so this one may have to leave
    // while its element is still to be read in place.
    std::string crowded = "MOVA int temp(50), i.x\nLDARR t, a, int temp(50)\n";
    std::string reads = "ADD r, t, v\n";
    for (const std::string address :
         {"int temp(51)", "int temp(52)", "int temp(53)", "int temp(54)"}) {
        crowded += "XOR_BITWISE i, i.yzwx, 2\nMOVA " + address + ", i.x\n";
        reads += "LDARR u, a, " + address + "\nMAD r, r, 0.5, u\n";
    }
    // Offsets and constant indexes add up: a[1] with 2 is a[3], also when the 2 is a float.
    // unwritten[2] is read without ever being written, but its value does not reach the output.
    const std::string cases[] = {"LDARR r, a[1], 2",
                                 "STARR a, 3.0, v.yxwz\nLDARR r, a[1], 2.0",
                                 "STARR a, 1, v.wzyx\nMOV r, a[1]",
                                 "MOV t, unwritten[2]\nMOV r, v.wzyx",
                                 "LDARR s, textures, 2\nTEXLD r, s, v.xy",
                                 "MOV s, sampler2D textures[1]\nMOV copy, s\nTEXLD r, copy, v.xy",
                                 crowded + reads};
    for (const std::string& code : cases) {
        EXPECT_EQ(compilesRight(head + kFilledArray + code + "\n}", {.options = "-O:0 -CPP:off"}),
                  "")
            << code;
    }
}

// No register can stand in for them, whatever the optimiser has left to do.
TEST(Allocation, ReadsSamplersAndImagesInPlaceThatWereLoadedByAnIndexAndCopied) {
    const std::string head = R"(VK:fragment
level 6
vec4 in layout(location=0) v; ivec4 in flat layout(location=1) n; vec4 out layout(location=0) r;
sampler2D[4] uniform layout(set=0 binding=0) textures; sampler2D global s; sampler2D global copy;
image_2d[4] uniform layout(set=0 binding=1) pictures; image_2d global p; image_2d global q;
sampler2D[3] global some; image_2d[2] global few;
uvec4 global d; uint global word; ivec4 global i; int[3] global k; vec4 global t;
function @main(void)() {
    AND_BITWISE i, n, 1
    AND_BITWISE k[0], n.x, 1
    AND_BITWISE k[1], n.y, 1
)";
    // Copies must still lead to the right element. With some[0] = textures[1] and some[1] =
    // textures[2], the index i.x means textures[i.x + 1]. Where `p` is given a new image after it
    // was copied, `q` has to go on meaning the old one.
    const std::string cases[] = {
        "LDARR s, textures, i.x\nMOV r, v",  // nobody reads it
        "LDARR s, textures, i.x\nMOV i, 0\nMOV copy, s\nTEXLD r, copy, v.xy",
        "LDARR p, pictures, i.x\nMOV d, p\nIMG_LOAD r, d, ivec2(1, 0)",
        "LDARR p, pictures, i.x\nMOV q, p\nMOV p, pictures[0]\nIMG_LOAD r, q, ivec2(1, 0)\n"
        "IMG_LOAD t, p, ivec2(0, 0)\nADD r, r, t",
        // Another register of the index's array changes in between.
        "LDARR s, textures, k[1]\nMOV k[0], 2\nTEXLD r, s, v.xy\nLDARR i.y, k, i.x\n"
        "I2F t.x, i.y\nADD r, r, t.x",
        // Arrays whose elements were copied apart, one of them twice
        "MOV s, sampler2D textures[2]\nMOV sampler2D some[1], s\n"
        "MOV sampler2D some[0], sampler2D textures[1]\nLDARR s, some, i.x\nTEXLD r, s, v.xy",
        "MOV p, image_2d pictures[2]\nMOV image_2d few[1], p\n"
        "MOV image_2d few[0], image_2d pictures[1]\nLDARR q, few, i.x\n"
        "IMG_LOAD r, q, ivec2(1, 0)",
        // Nobody writes the first element, from which the indexes count.
        "MOV sampler2D some[1], sampler2D textures[0]\n"
        "MOV sampler2D some[2], sampler2D textures[1]\nLDARR s, some, 2\nTEXLD r, s, v.xy\n"
        "ADD i, i, 1\nLDARR s, some, i.x\nTEXLD t, s, v.xy\nADD r, r, t",
        "MOV image_2d few[1], image_2d pictures[0]\nLDARR d, few, 1\n"
        "AND_BITWISE word, d.y, 1u\nI2F t.x, word\nADD r, v, t.x",
    };
    for (const std::string& code : cases) {
        // Once with the optimiser and once without, since it may remove the copies before the
        // allocator meets them.
        for (const char* options : {"", kUnoptimised}) {
            EXPECT_EQ(compilesRight(head + code + "\n}", {.options = options}), "")
                << options << "\n"
                << code;
        }
    }

    // The descriptor is a value too.
    const Allocated allocated(head +
                              "LDARR d, pictures, 2\nIMG_LOAD r, d, ivec2(1, 0)\n"
                              "AND_BITWISE word, d.y, 1u\nI2F t.x, word\nADD r, r, t.x\n}");
    // The head of the shader has three more of these for its indexes, so the last one is the
    // reader of the descriptor.
    const NUR_Inst* reader = allocated.all(NUR_OP_AND_BITWISE).back();
    EXPECT_EQ(reader->src[0]->symbol->kind, NUR_SYM_IMAGE);
    EXPECT_EQ(nurSwizzleChannel(reader->src[0]->swizzle, 0), uint32_t{NUR_CHANNEL_Y});
}

// ---- pairs

TEST(Allocation, PutsTheHalvesOfAPairIntoAnEvenRegisterAndTheNext) {
    std::string text = crowdedShader(6);
    // temp(13) is the second half of the first pair and the first half of the next, so no single
    // register suits both. The third instruction pairs `v`, an input, with a result of the first.
    text.insert(text.find("MOV result"), R"(
        VX_DP16X1_B vec4 temp(30), vec4 temp(11), vec4 temp(13), v
        VX_DP16X1_B vec4 temp(31), vec4 temp(13), vec4 temp(12), v
        VX_DP16X1_B vec4 temp(32), v, vec4 temp(30), vec4 temp(31)
    )");
    // crowdedShader(6) alone needs seven registers. The budgets get tighter so that pairs have to
    // be found also where few neighbours are free.
    for (const char* options : {"", "-RA:regs:10", "-RA:regs:9", "-RA:regs:8"}) {
        const Allocated allocated(text, options);
        ASSERT_EQ(allocated.complaint, "") << options;
        for (const NUR_Inst* inst : allocated.all(NUR_OP_VX_DP16X1_B)) {
            EXPECT_EQ(inst->src[0]->hwRegister % 2, 0u) << allocated.code();
            EXPECT_EQ(inst->src[1]->hwRegister, inst->src[0]->hwRegister + 1) << allocated.code();
            // The third source belongs to no pair, but it must lie within the count that the
            // shader reports.
            EXPECT_LT(inst->src[2]->hwRegister, allocated.shader->hwRegCount);
        }
    }
}

TEST(Allocation, GivesACompareExchangeBothChannelsOfItsPair) {
    // The instruction takes a pair of values and here asks for t.x alone. `t.y` was set to 7
    // before and is stored afterwards, so it has to survive even though the instruction occupies
    // both channels.
    std::string text = R"(VK:compute
level 6
struct Data { uvec4 words; }
struct Data buffer layout(std430 set=0 binding=0) data;
uvec2 global t; uvec2 global values; uvec2 global unused;
function @main(void)() {
    MOV     t.y, 7u
    MOV     values, uvec2(1, 2)
    ATOMCMPXCHG t.x, data, 0u, values
    STORE   unused, data, 8u, t
    RET
})";
    const Allocated allocated(text, "", useChip("all-stages"));
    // The mask covers y as well, though the text names only x.
    EXPECT_EQ(allocated.all(NUR_OP_ATOMCMPXCHG).at(0)->dest->swizzle, NUR_ENABLE_XY);
    expectRightWithAnyBudget(text, useChip("all-stages"));
    // In the upper half of a longer vector too
    text = std::regex_replace(text, std::regex("uvec2 global t;"), "uvec4 global t;");
    // Now z and w are the pair, and the 9 in w is what must survive.
    text =
        std::regex_replace(text, std::regex("ATOMCMPXCHG t.x"), "MOV t.xyw, 9u\nATOMCMPXCHG t.z");
    // A uvec4 has 16 bytes, which is the whole block, so it can no longer start at byte 8.
    text = std::regex_replace(text, std::regex("8u, t\n"), "0u, t\n");
    expectRightWithAnyBudget(text, useChip("all-stages"));
}

// ---- spilling

TEST(Allocation, SpillsFromTheFirstValueTooMany) {
    // Nine vectors and `v` make exactly ten registers; one vector more is one too many.
    EXPECT_FALSE(Allocated(crowdedShader(9), "-RA:regs:10").shader->isRegSpilled);
    const Allocated allocated(crowdedShader(10), "-RA:regs:10");
    EXPECT_TRUE(allocated.shader->isRegSpilled);
    EXPECT_THAT(allocated.code(), testing::StartsWith("ATOMADD_S"));
    // 12 groups of threads on each of 8 cores are 384 threads, which get 1024 slots.
    const auto areaSize = static_cast<uint32_t>(allocated.all(NUR_OP_STORE_S).size() * 16);
    EXPECT_EQ(allocated.shader->spillSize, 1024 * areaSize + 4);
    EXPECT_LE(expectRightWithAnyBudget(crowdedShader(10)), 4u);
    EXPECT_EQ(compilesRight(crowdedShader(130), {.options = "-CPP:off -PH:off"}), "");
}

TEST(Allocation, LeavesASpilledResultInItsRegisterForTheNextInstruction) {
    std::string text = crowdedShader(6);
    // temp(30) is read by the very next instruction and never again, so it can do without a trip
    // through memory.
    text.insert(text.find("MOV result"),
                "MUL vec4 temp(30), v, v\nADD vec4 temp(10), vec4 temp(30), v\n");
    const Allocated kept(text, "-RA:regs:6");
    // The same budget with part of the allocator's work switched off, to compare with. The exact
    // numbers do not matter, only that both stores and loads become fewer.
    const Allocated stored(text, "-RA:regs:6:opts:0x3");
    EXPECT_LT(kept.all(NUR_OP_STORE_S).size(), stored.all(NUR_OP_STORE_S).size());
    EXPECT_LT(kept.all(NUR_OP_LOAD_S).size(), stored.all(NUR_OP_LOAD_S).size());
    expectRightWithAnyBudget(text);
}

// The inputs and the outputs are alive together, and would not fit side by side.
TEST(Allocation, KeepsOutputsInMemoryAsALastResort) {
    // The text ends with a RET or without one, and it has another RET in the middle. Outputs that
    // were kept in memory have to be back in their registers at either exit.
    for (const char* end : {"RET\n}", "}"}) {
        const std::string text = R"(VK:vertex
level 4
vec4 in layout(location=0) v;
ivec4 in layout(location=1) n;
vec4[3] out layout(location=0) row;
vec2 out layout(location=3) pair;
vec4 out layout(location=4) once;
int global i; int global address;
function @inner(void)() {
    MUL     pair.y, v.z, 3.0
    RET
}
function @main(void)() {
    ADD     once, v, 4.0
    MOV     row[0], v
    ADD     row[1], v, 1.0
    ADD     row[2], v, 2.0
    MOV     pair, v.wz
    JMPC.gt on, v.x, 0.0
    RET
    LABEL   on:
    CALL    @inner
    AND_BITWISE i, n.x, 1
    MOVA    address, i
    STARR   row.xz, address, v.y
)" + std::string(end);
        // The outputs alone take five registers at the end, three for `row` and one each for
        // `pair` and `once`; the shader needs one more.
        EXPECT_EQ(expectRightWithAnyBudget(text), 5u + 1);
        EXPECT_EQ(compilesRight(text, {.options = "-RA:regs:6 -IL:off"}), "");
    }
}

TEST(Allocation, FindsAThreadsSlotAmongAsManyAs16BitsCount) {
    TZC_HW_CONFIG chip = useChip();
    chip.caps.threadBudget = 1024;
    const CompileSetup setup = {.chip = chip, .options = "-RA:regs:8 -CPP:off -PH:off -IS:off"};
    const ShaderPtr shader = readShader(crowdedShader(8));
    const CompiledStage compiled(shader.get(), setup);
    // 16 << 16 is 65536 slots of 16 bytes. Whatever number of vectors a slot holds, the size is a
    // multiple of that plus 4.
    EXPECT_EQ(compiled.shader->spillSize % (16 << 16), 4u);
    EXPECT_EQ(compiled.difference(shader.get()), "");
}

TEST(Allocation, KeepsAllValuesInMemoryForADebugger) {
    // The option is global, so it is set back right after the allocation and before the checks, or
    // later tests would be compiled for a debugger too.
    ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL] = ztDEBUG_LOCATIONS;
    const Allocated allocated(crowdedShader(3));
    ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL] = ztDEBUG_OFF;
    // Seven instructions write a vector here: three ADD, one MOV and three MAD. All results but
    // one go to memory, although the registers would be enough for them.
    EXPECT_EQ(allocated.all(NUR_OP_STORE_S).size(), 6u);
    EXPECT_EQ(allocated.shader->hwRegCount, 2u + 4 + 1);
    EXPECT_EQ(sameBehaviour(readShader(crowdedShader(3)).get(), allocated.shader.get()), "");
}

TEST(Allocation, ShrinksAWorkGroupOfOpenSizeWhileThatHelpsBeforeItSpills) {
    const TZC_HW_CONFIG chip = useChip();
    const uint32_t largest = chip.caps.maxWorkGroupSize;
    // For 30 vectors a smaller group frees enough registers. For 130 it does not, so the shader
    // spills as well.
    for (const uint32_t count : {30, 130}) {
        std::string code = "MOV vec4 temp(9), v\n";
        for (uint32_t i = 10; i < 10 + count; ++i)
            code += "ADD vec4 temp(" + std::to_string(i) + "), v, " + std::to_string(i) + ".5\n";
        for (uint32_t i = 10; i < 10 + count; ++i)
            code += "MUL vec4 temp(9), vec4 temp(9), vec4 temp(" + std::to_string(i) + ")\n";
        const Allocated allocated(
            "CL:compute\nlevel 6\nvec4 uniform v;\nfunction @main(void)() {\n" + code + "}", "",
            chip, [&](NUR_Shader* shader) {
                shader->flags |= NUR_SHADERFLAG_BOUNDED_BY_GROUP;
                // The shader has no size of its own, so the allocator may change it, beginning
                // with the largest that the chip allows.
                shader->layout.compute.isGroupSizeDeclared = 0;
                shader->layout.compute.isGroupSizeAdjusted = 1;
                shader->layout.compute.defaultGroupSize = largest;
            });
        ASSERT_EQ(allocated.complaint, "");
        NUR_Shader* shader = allocated.shader.get();
        EXPECT_EQ(shader->isRegSpilled, count > 100);
        EXPECT_LT(shader->layout.compute.defaultGroupSize, largest);
        const uint32_t most = NUR_Shader_GetMaxRegCountForWorkGroup(shader, &chip);
        EXPECT_LE(shader->hwRegCount, most);
        // Eight more threads would leave fewer registers for each, so the group was not made
        // smaller than this number of registers demands.
        shader->layout.compute.defaultGroupSize += 8;
        EXPECT_LT(NUR_Shader_GetMaxRegCountForWorkGroup(shader, &chip), most);
    }
}

// ---- options and failures

TEST(Allocation, FollowsItsOptions) {
    const std::string text = crowdedShader(9);
    // The shader needs ten registers. `wm` raises a count that lies below it, so 5 changes nothing
    // and 20 gives 20; 200 has no effect.
    EXPECT_EQ(Allocated(text, "-RA:wm:5").shader->hwRegCount, 10u);
    EXPECT_EQ(Allocated(text, "-RA:wm:20").shader->hwRegCount, 20u);
    EXPECT_EQ(Allocated(text, "-RA:wm:200").shader->hwRegCount, 10u);
    // With this `as` the limit of 6 does not apply, and the shader gets its ten registers.
    EXPECT_EQ(Allocated(text, "-RA:regs:6:as:100000").shader->hwRegCount, 10u);
    // A limit above what the chip has does not add any registers.
    EXPECT_TRUE(Allocated(crowdedShader(130), "-RA:regs:500").shader->isRegSpilled);
    EXPECT_FALSE(Allocated(text, "-RA:opts:0").shader->isRegsAllocated);

    hepTestCaptureConsole();
    // Ten registers are needed and eight given, so the trace has to show both rounds: the first
    // that gives up and the second with spills.
    const Allocated traced(text, "-RA:regs:8:trace:0x3f");
    const std::string trace = hepTestTakeConsole();
    for (const char* line :
         {"tmp(10) \tmask[15] \trestricted:[N] \tmaster:[N] \ttype:[G] \t",
          "live interval:[1, 11] \tdead intervals: \tcolor:[r1.xyzw]",
          "!!!8 registers is not enough!!! restart the coloring with spills.", "color:[spilled 0]",
          "8 register used", "Shader after Register Allocation"}) {
        EXPECT_THAT(trace, HasSubstr(line));
    }
}

TEST(Allocation, LeavesTheShaderAsItWasWhenRegistersDoNotSuffice) {
    const std::string text = vertexShader(
        "vec4[4] global a; ivec4 global i; int global address; vec4 out layout(location=1) second;",
        kFilledArray + std::string("MOVA address, i.x\nLDARR result, a, address\nMOV second, v"));
    // The two errors come from different budgets, and the shader must be unharmed after either.
    const std::pair<const char*, TZC_ERR> cases[] = {{"-RA:regs:2", TZC_ERR_REGISTERS_SHORT},
                                                     {"-RA:regs:3", TZC_ERR_NO_REGISTER}};
    for (const auto& [options, err] : cases) {
        const Allocated failed(text, options);
        EXPECT_EQ(failed.err, err);
        EXPECT_FALSE(failed.shader->isRegsAllocated || failed.shader->isRegSpilled);
        EXPECT_THAT(failed.code(), Not(HasSubstr(" r")));
        // `opts:0` skips the allocation, so this is the code as the allocator received it. Spill
        // code left over from a failed attempt would make a difference.
        EXPECT_EQ(failed.code(), Allocated(text, "-RA:opts:0").code());
        EXPECT_THAT(compilesRight(text, {.options = options}), HasSubstr("TZC_RA failed"));
    }
}

// A front end may start below the level at which these become loads and stores.
TEST(Allocation, RefusesIndexesThatAreNoInstructionsOfTheirOwn) {
    // One index is in a destination and one in a source, as both kinds have to be refused.
    for (const std::string inst : {"MOV a[i.x], v", "MOV result, a[i.x]"}) {
        const Allocated refused(
            vertexShader("vec4[4] global a; int global i;", "MOV i, n.x\n" + inst));
        EXPECT_EQ(refused.err, TZC_ERR_INVALID_DATA) << inst;
    }
}

// Runs a pass on memory of which only so many requests are met.
uint32_t successesLeft;
// Gives the pass a pool of its own whose requests go through the counter. The lambda has to become
// a plain function pointer and so cannot capture anything, which is why the counter is global.
template <TZC_ERR (*kPerform)(TZC_PASS_WORKER*)>
TZC_ERR performWithLittleMemory(TZC_PASS_WORKER* worker) {
    // The counter goes down even at 0 and then wraps around to its largest value. So exactly one
    // request fails and later ones are met again, which shows whether the pass remembers the
    // failure.
    const TZC_PMP_ALLOCATORS allocators = {
        [](size_t size) { return successesLeft-- ? std::malloc(size) : nullptr; }, std::realloc,
        std::free};
    TZC_PMP pool;
    TZC_TRY(tzcPMP_Intialize(&pool, &allocators, 1024, 8, 0));
    worker->mm = &pool.mm;
    // The result is held back so that the pool is released whether or not the pass succeeded.
    const TZC_ERR err = kPerform(worker);
    (void)tzcPMP_Finalize(&pool);
    return err;
}

TEST(Allocation, ReportsEveryRequestForMemoryThatFails) {
    tzc::Pass schedule = TZC_PASS(TZC_IS), allocate = TZC_PASS(TZC_RA);
    schedule.perform = performWithLittleMemory<TZC_IS_Perform>;
    allocate.perform = performWithLittleMemory<TZC_RA_Perform>;
    for (const char* algorithm : {"0", "1"}) {
        // Lets the first request fail, then the second and so on, until both passes get through
        // without meeting a failure.
        for (uint32_t successes = 0;; ++successes) {
            // Read anew, as a pass that ran out of memory may have left the last one half changed.
            const ShaderPtr shader = readShader(crowdedShader(12));
            Compiler compiler(
                shader.get(), useChip(), 0,
                std::string("-RA:on:regs:8 -IS:on:lli_only:off:algorithm:") + algorithm);
            successesLeft = successes;
            TZC_ERR err = runPass(&compiler.pm, schedule);
            // Both passes draw on the same counter, so the requests of the allocator get their
            // turn once those of the scheduler are met.
            if (!err) err = runPass(&compiler.pm, allocate);
            // True while the counter has not wrapped. With 5 to start from, three requests leave
            // 2; a sixth request fails and leaves 4294967295.
            if (successesLeft <= successes) {
                EXPECT_EQ(err, TZC_OK);
                // Guards against a loop that ends early because the passes hardly used the counted
                // pool.
                EXPECT_GT(successes, 30u);
                break;
            }
            ASSERT_EQ(err, TZC_ERR_OUT_OF_MEMORY) << successes;
        }
    }
}

}  // namespace
