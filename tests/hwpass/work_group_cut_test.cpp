// A smaller work group whose threads do the work of several invocations leaves the same in memory.
#include <gmock/gmock.h>

#include "bed/nur/passes.h"
#include "bed/nur/text/shader_text.h"
#include "bed/program/stage.h"
#include "bed/refusal.h"
#include "hep_test.h"
#include "hwpass/passes.h"
#include "nur/views.h"
#include "tzc/nur/operand.h"

namespace {

// Builds small compute shaders as text, runs the pass that cuts the work group, and checks the new
// sizes and the memory that the threads leave. The shaders of the first four tests come from
// kernel, which gives an invocation the word at y * 8 + x and, with the lowest bit flipped, that
// of its neighbour. cut changes a shader in place, and memoryAfter evaluates one, so that a cut
// shader can be compared with an uncut one. The last test runs the whole compiler, where a
// shortage of registers calls for the cut.
std::string kernel(const std::string& size, const std::string& code) {
    return "VK:compute\ngroup_size " + size + R"(
level 6
struct Data { uint[256] words; }
struct Data buffer layout(std430 set=0 binding=0) data;
uvec3 in gl_LocalInvocationID;
uvec3 in gl_GlobalInvocationID;
uint in base;
uint uniform rounds;
uint global own; uint global other; uint global t; uint global i; uint global unused;
uint[2] global pair;
function @helper(void)() {
    RET
}
function @main(void)() {
    MAD     own, gl_LocalInvocationID.y, 8u, gl_LocalInvocationID.x
    XOR_BITWISE other, own, 1u
    LSHIFT  own, own, 2u
    LSHIFT  other, other, 2u
    ADD     t, gl_GlobalInvocationID.x, gl_GlobalInvocationID.y
    STORE   unused, data, own, t
)" + code + "\n}";
}

constexpr char kExchange[] = R"(
    BARRIER
    LOAD    t, data, other
    MAD     t, t, 3u, own
    BARRIER
    STORE   unused, data, own, t
)";

TZC_HW_CONFIG chipOf(uint32_t cores) {
    TZC_HW_CONFIG chip = useChip();
    chip.caps.threadBudget = ztGetHWCaps()->threadBudget = cores;
    return chip;
}

EvalValues memoryAfter(NUR_Shader* shader, uint32_t seed) {
    // In the first group the global ids do not depend on how the runner makes them.
    std::vector<EvalInput> inputs = groupInputs(shader, {.seed = seed});
    for (EvalInput& input : inputs) {
        input.values["gl_GlobalInvocationID"] = input.values["gl_LocalInvocationID"];
    }
    const EvalResult result = evaluateGroup(shader, inputs).back();
    EXPECT_EQ(result.error, "");
    return result.memory;
}

// Works on the shader itself, so a second call cuts what the first one left. It reads the layout
// after the pass and prints size/factor for each axis: 64 1 1 on one core becomes "16/4 1/0 1/0 ",
// where factor 0 stands for an axis left alone.
std::string cut(NUR_Shader* shader, uint32_t cores) {
    EXPECT_EQ(Compiler(shader, chipOf(cores)).run(TZC_PASS(TZC_CUTWGSIZE)), "");
    const auto& layout = shader->layout.compute;
    std::string text;
    for (uint32_t i = 0; i < 3; ++i) {
        text +=
            std::to_string(layout.groupSize[i]) + "/" + std::to_string(layout.cutFactors[i]) + " ";
    }
    return text;
}

TEST(WorkGroupCut, DividesTheFirstEvenSize) {
    const auto sizes = [](const char* size, uint32_t cores, const char* code = "") {
        return cut(readShader(kernel(size, code)).get(), cores);
    };
    // One core divides by 4 and two cores by 2 where the size allows it. An odd 7 is passed over
    // for the next axis, where 6 has a single factor 2 and gives 3, and the 4 behind it stays
    // whole. A call in main keeps the group as it is.
    EXPECT_EQ(sizes("64 1 1", 1), "16/4 1/0 1/0 ");
    EXPECT_EQ(sizes("64 1 1", 2), "32/2 1/0 1/0 ");
    EXPECT_EQ(sizes("7 6 4", 1), "7/0 3/2 4/0 ");
    EXPECT_EQ(sizes("7 3 1", 1), "7/0 3/0 1/0 ");
    EXPECT_EQ(sizes("8 1 1", 1, "CALL @helper"), "8/0 1/0 1/0 ");
    const ShaderPtr large = readShader(kernel("64 1 1", ""));
    // Factors multiply over several runs: 64 / 4 = 16 on one core, then 16 / 2 = 8 on two, noted
    // as 8/8.
    cut(large.get(), 1);
    EXPECT_EQ(cut(large.get(), 2), "8/8 1/0 1/0 ");
    const ShaderPtr usesPrivateMemory = readShader(kernel("8 1 1", ""));
    usesPrivateMemory->privateMemorySize = 16;
    EXPECT_EQ(cut(usesPrivateMemory.get(), 1), "2/4 1/0 1/0 ");
    const ShaderPtr isOpen = readShader(kernel("8 1 1", ""));
    auto& layout = isOpen->layout.compute;
    // Sizes of zero leave the group size open, and the cut goes to the default size, 64 / 4 = 16.
    // The factor is still noted on the first axis.
    layout.groupSize[0] = layout.groupSize[1] = layout.groupSize[2] = 0;
    layout.defaultGroupSize = 64;
    EXPECT_EQ(cut(isOpen.get(), 1), "0/4 0/0 0/0 ");
    EXPECT_EQ(layout.defaultGroupSize, 16u);
}

TEST(WorkGroupCut, StoresMayNameAVariableWithoutRegisters) {
    const ShaderPtr shader = readShader(kernel("8 1 1", kExchange));
    for (NUR_Inst* inst : tzc::instsOf(shader->mainFunction)) {
        if (inst->opcode != NUR_OP_STORE) continue;
        // Points the store at the variable that underlies its destination and takes the variable's
        // first register away. The pass has to get by without one and still divide 8 by 4.
        NUR_Symbol* variable = NUR_Operand_GetUnderlyingSymbol(inst->dest);
        inst->dest->symbol = variable;
        variable->firstVirReg = NUR_NONE;
    }
    EXPECT_EQ(cut(shader.get(), 1), "2/4 1/0 1/0 ");
}

TEST(WorkGroupCut, KeepsWhatTheGroupComputes) {
    const std::string exchange = kExchange;
    const std::string cases[] = {
        exchange + "BARRIER\nBARRIER",
        // a barrier that all pass by, or none
        "AND_BITWISE i, rounds, 1u\nJMPC.eq past, i, 0u\n" + exchange +
            "LABEL past:\nADD t, t, 5u\nBARRIER\nSTORE unused, data, own, t",
        // in a loop with a way out of its middle, and a branch that each takes for itself
        "MOV i, 0u\nLABEL loop:\nJMPC.gt end, i, 3u\nBARRIER\nLOAD t, data, other\n"
        "JMPC.lt small, t, 9u\nSUB t, t, 7u\nLABEL small:\nJMPC.eq end, i, rounds\nBARRIER\n"
        "MAD t, t, 3u, i\nSTORE unused, data, own, t\nADD i, i, 1u\nJMP loop\nLABEL end:",
        // one that ends early does not take the others along
        exchange + "JMPC.gt on, own, 4u\nRET\nLABEL on:\nSTORE unused, data, own, 77u",
        // an input that all share, until each changes it
        "ADD t, t, base\nADD base, base, own\n" + exchange + "STORE unused, data, own, base",
        // each has its own array
        "MOV pair[0], t\nMOV pair[1], own\n" + exchange +
            "AND_BITWISE i, t, 1u\nLDARR t, pair, i\nSTORE unused, data, own, t",
        // a jump that each decides for itself leads past a barrier in the text, but not in the run
        "JMPC.lt waits, rounds, 20u\nJMPC.gt end, own, 4u\nSTORE unused, data, own, 5u\nJMP "
        "end\nLABEL waits:" +
            exchange + "LABEL end:",
    };
    for (const std::string& code : cases) {
        // 8 2 1 fills words 0 to 15 in pairs that exchange values. 1 2 1 writes words 0 and 8 but
        // reads 1 and 9, which no invocation writes. 6 1 1 has three pairs and a single factor 2
        // to give.
        for (const auto& [size, cores] :
             {std::pair("8 2 1", 1u), std::pair("1 2 1", 2u), std::pair("6 1 1", 2u)}) {
            const ShaderPtr before = readShader(kernel(size, code));
            const ShaderPtr after = readShader(kernel(size, code));
            // What is still too large is cut again.
            for (uint32_t seed = 0; seed < 12; ++seed) {
                // Runs at seeds 0 and 6, so the first six seeds test one run of the pass and the
                // others a second run on its result. before stays uncut as the measure.
                if (seed % 6 == 0) cut(after.get(), cores);
                EXPECT_EQ(difference({.memory = memoryAfter(before.get(), seed)},
                                     {.memory = memoryAfter(after.get(), seed)}),
                          "")
                    << size << code;
            }
        }
    }
}

// Their results are to share a register, also in each copy.
TEST(WorkGroupCut, CopiesKeepWhatTiesInstructions) {
    constexpr uint32_t kTie = 7;
    const ShaderPtr shader =
        readShader(kernel("8 1 1", "XOR_BITWISE t, t, own\nXOR_BITWISE t, t, 5u\nBARRIER"));
    // Searches anew at each call, since the pass adds instructions. The XOR that kernel puts into
    // main is tied along with the two of this test, and 8 / 4 = 2 makes four copies of each.
    const auto ties = [&] {
        std::vector<uint32_t> found;
        for (const NUR_Inst* inst : tzc::instsOf(shader->mainFunction))
            if (inst->opcode == NUR_OP_XOR_BITWISE) found.push_back(inst->tie);
        return found;
    };
    for (NUR_Inst* inst : tzc::instsOf(shader->mainFunction))
        if (inst->opcode == NUR_OP_XOR_BITWISE) inst->tie = kTie;
    const size_t count = ties().size();
    cut(shader.get(), 1);
    EXPECT_EQ(ties(), std::vector(4 * count, kTie));
}

// 128 invocations on one core leave each 3 registers, 112 leave 4, and 512 leave none.
TEST(WorkGroupCut, ComesWhenRegistersAreShort) {
    // own is y * 7 + x, shifted by 4 for words of 16 bytes, and flipping bit 4 finds the
    // neighbour's. These loads stand before the BARRIER of each case and the store behind it, so a
    // word is read before its owner overwrites it.
    const std::string head = R"(
struct Data { uvec4[512] words; }
struct Data buffer layout(std430 set=0 binding=0) data;
uvec3 in gl_LocalInvocationID;
uint global own; uint global other; uvec4 global a; uvec4 global b; uvec4 global c; uvec4 global unused;
uint global i; uint[3] global list;
function @turn(void)() {
    MAD     b, b.yzwx, a, b
    RET
}
function @main(void)() {
    MAD     own, gl_LocalInvocationID.y, 7u, gl_LocalInvocationID.x
    LSHIFT  own, own, 4u
    XOR_BITWISE other, own, 16u
    LOAD    a, data, own
    LOAD    b, data, other
)";
    const struct {
        const char *size, *code;
        uint32_t factor = 4;
    } cases[] = {
        {"128 1 1", "MUL c, a, b\nBARRIER\nMAD a, c.yzwx, b, a"},
        {"512 1 1", "MUL c, a, b\nBARRIER\nMAD a, c.yzwx, b, a", 16},
        // a call would have one set of registers for all
        {"128 1 1", "CALL @turn\nMUL c, a, b\nBARRIER\nCALL @turn\nMAD a, c.yzwx, b, a"},
        // no instruction names the later registers of the array
        {"128 1 1",
         "AND_BITWISE i, b.x, 1u\nADD i, i, 1u\nSTARR list, i, a.y\nMUL c, a, b\nBARRIER\n"
         "LDARR b.x, list, i\nMAD a, c.yzwx, b, a"},
        {"7 16 1",
         "AND_BITWISE i, b.x, 1u\nADD i, i, 1u\nSTARR list, i, a.y\nMUL c, a, b\nBARRIER\n"
         "LDARR b.x, list, i\nMAD a, c.yzwx, b, a"},
    };
    for (const auto& [size, code, factor] : cases) {
        const ShaderPtr source = readShader(std::string("VK:compute\ngroup_size ") + size + head +
                                            code + "\nSTORE unused, data, own, a\nRET\n}");
        source->flags |= NUR_SHADERFLAG_BOUNDED_BY_GROUP;
        // Several groups would race for the words.
        const CompileSetup setup = {.chip = chipOf(1),
                                    .input = {.values = {{"gl_WorkGroupID", {0, 0, 0}}}}};
        const CompiledStage compiled(source.get(), setup);
        EXPECT_EQ(compiled.complaint, "") << code;
        if (!compiled.complaint.empty()) continue;
        // 7 is odd, so for 7 16 1 the factor is looked up on y, where 16 / 4 = 4.
        EXPECT_EQ(compiled.shader->layout.compute.cutFactors[*size == '7'], factor) << code;
        EXPECT_EQ(compiled.difference(source.get()), "") << code;
    }
    // 7 * 19 = 133 invocations are more than the 128 that already run short, yet neither axis is
    // even, so no cut can help and the compiler has to refuse.
    const ShaderPtr odd = readShader("VK:compute\ngroup_size 7 19 1" + head + cases[0].code +
                                     "\nSTORE unused, data, own, a\nRET\n}");
    odd->flags |= NUR_SHADERFLAG_BOUNDED_BY_GROUP;
    hepTestCaptureConsole();
    const ztSTATUS status = CompiledStage(odd.get(), {.chip = chipOf(1)}).status;
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, "only one of an even size"), "");
}

}  // namespace
