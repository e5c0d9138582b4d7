// The smallest shaders that once came out wrong, or not at all.
#include <gtest/gtest.h>
#include <cstring>

#include "bed/machine/machine.h"
#include "bed/nur/text/shader_text.h"
#include "bed/program/stage.h"
#include "nur/code/opcode_classes.h"
#include "nur/views.h"

namespace {

// Main is left open, so each case adds its instructions, RET and the closing brace. There is an
// output for each of float, int and uint, and a case writes the one that suits its result.
constexpr char kHead[] = R"(VK:fragment
vec4 in layout(location=0) f;
ivec4 in flat layout(location=1) n;
uvec2 uniform known = uvec2(5u, 12u);
vec4 out layout(location=0) floats;
ivec4 out layout(location=1) ints;
uvec4 out layout(location=2) uints;
uint global u;
function @main(void)() {
)";

TEST(FoundFaults, StayMended) {
    // Some numbers are picked to show the fault. 4096 is bit 12, which a move through uchar would
    // lose if it kept to eight bits. With 5 in known.x, the subtraction from 15, 48, 3 and 62
    // gives 10, 43, 0 and 57, where only the third has to saturate.
    const char* cases[] = {
        // The chip has no absolute value of integers, and one type for all sources.
        "ADD ints, n.abs.neg, n.yzwx",
        "CONVERT ints, f.abs",
        "CONVERT floats, n.abs",
        "CSELECT.gz floats, n, f.neg, f.abs.wzyx",
        "CSELECT.gz ints, f, n.neg, n.wzyx",
        "CSELECT.selmsb ints, f.abs, n, n.wzyx",
        "CONVERT hvec4 temp(90), f \n CSELECT.selmsb hvec4 temp(90), n, hvec4 temp(90).neg.xyzw, "
        "hvec4 temp(90).abs.wzyx \n CONVERT floats, hvec4 temp(90)",
        // Nor does it saturate in an instruction that compares or converts integers.
        "CSELECT.lez vec4 temp(90), n, f, f.neg.wzyx \n SAT floats, vec4 temp(90).yzwx",
        "CONVERT vec4 temp(90), n \n SAT floats, vec4 temp(90).xyzw",
        "COMPARE.gt floats.sat, n, 0",
        "CSELECT.selmsb floats.sat, f, n, n.wzyx",
        "CONVERT hvec4 temp(90), f \n CSELECT.selmsb hvec4 temp(90).sat, n, hvec4 temp(90), "
        "hvec4 temp(90).wzyx \n CONVERT floats, hvec4 temp(90)",
        "MOV floats, f \n CMOV.gt floats.sat.xzw, n, 0, f.neg.wzyx",
        // A move copies all bits, whatever it calls its destination.
        "OR_BITWISE u, n.x, 4096u \n MOV uchar u, uint u \n MOV uints, uvec4 u.xxxx",
        // The negative of an immediate is no subtrahend.
        "MOV u, known.x \n SUBSAT uints, uvec4(15u, 48u, 3u, 62u), uvec4 u.xxxx",
    };
    for (const char* code : cases) {
        // Each text runs on both chips, since what one has as an instruction may have to be
        // replaced on the other.
        for (const char* chip : {"reference", "full"}) {
            EXPECT_EQ(
                compilesRight(kHead + std::string(code) + "\nRET\n}\n", {.chip = useChip(chip)}),
                "")
                << code;
        }
    }
}

TEST(FoundFaults, WideVectorsGoToMemoryAndBackWhole) {
    // The offset is 0 or 4, so the widest load, of 16 words, ends at byte 68 at the latest. The
    // store goes from 128 to at most 192 of the 256 bytes and does not touch what was loaded.
    // Where a load is split, no part may overwrite the offset while another still needs it.
    for (const std::string type : {"ivec8", "uvec16", "svec8"}) {
        // The load overwrites its own offset.
        const std::string text = R"(CL:compute
            level 4
            struct Data { uvec4[16] words; }
            struct Data buffer layout(std430 set=0 binding=0) data;
            uvec2 storage block_addr layout(set=0 binding=0) data_BaseAddr;
            function @main(void)() {
                LOAD uint temp(10), data_BaseAddr.x, 0u
                AND_BITWISE uint temp(10), uint temp(10), 4u
                LOAD )" + type + " temp(10), data_BaseAddr.x, uint temp(10)\nSTORE " +
                                 type + " temp(20), data_BaseAddr.x, 128u, " + type +
                                 " temp(10)\nRET\n}";
        EXPECT_EQ(compilesRight(text), "") << type;
    }
}

// Nobody need want what was in memory.
TEST(FoundFaults, AtomicsDoWithoutADestination) {
    // Signed and unsigned operations each have a global of their type as destination. The pair for
    // the exchange is loaded from the same word that the atomic then addresses.
    for (const std::string code : {"ATOMADD i, data, 4u, 5", "ATOMMIN i, data, 4u, -5",
                                   "ATOMMAX u, data, 4u, 7u", "ATOMCMPXCHG u, data, 4u, pair"}) {
        const ShaderPtr shader = readShader(R"(VK:compute
            group_size 1 1 1
            struct Data { uint[4] words; }
            struct Data buffer layout(std430 set=0 binding=0) data;
            int global i; uint global u; uvec2 global pair;
            function @main(void)() {
                LOAD pair, data, 4u
                )" + code + "\nRET\n}");
        // The text names a destination, which is taken away in the tree before the first
        // compilation, so both chips get the shader without it.
        for (NUR_Inst* inst : tzc::instsOf(shader->mainFunction))
            if (tzc::isAtomic(inst->opcode)) inst->dest->kind = NUR_OPND_UNDEF;
        for (const char* chip : {"full", "small"})
            EXPECT_EQ(compilesRight(shader.get(), {.chip = useChip(chip)}), "") << code;
    }
}

TEST(FoundFaults, OneNumberNamesATexelOfALine) {
    for (const std::string type : {"samplerBuffer", "sampler1D"}) {
        // The coordinate comes once as n.x and once as all four components of n, although a texel
        // of a line needs one number. Both forms are tried with and without a level of detail.
        for (const std::string code :
             {"TEXLD_U color, tex, n.x", "TEXLD_U color, tex, n.x, [lod, 1]",
              "TEXLD_U color, tex, n", "TEXLD_U color, tex, n, [lod, 1]"}) {
            const std::string text = "VK:fragment\n" + type +
                                     R"( uniform layout(set=0 binding=0) tex;
                ivec4 in flat layout(location=0) n;
                vec4 out layout(location=0) color;
                function @main(void)() {
                )" + code + "\nRET\n}";
            EXPECT_EQ(compilesRight(text, {.chip = useChip("full")}), "") << type << code;
        }
    }
}

TEST(FoundFaults, AMaskOfSamplesComesFromANumberOrAFloat) {
    // The mask comes from an integer input, a converted float and two immediates. The last, -3,
    // has every bit set except bit 1.
    for (const char* code : {"MOV gl_SampleMask, n.y", "CONVERT gl_SampleMask, f.x",
                             "MOV gl_SampleMask, 0x123456", "MOV gl_SampleMask, -3"}) {
        // The declaration has to follow the first line, which names the kind of shader, and
        // precede main; hence the insertion at the length of that line.
        const std::string text =
            std::string(kHead).insert(strlen("VK:fragment"), "\nint out gl_SampleMask;");
        EXPECT_EQ(compilesRight(text + "MOV floats, f\n" + code + "\nRET\n}\n",
                                {.chip = useChip("full")}),
                  "")
            << code;
    }
}

// Nothing is left of main, but the function that it would have called is still there.
TEST(FoundFaults, AnEmptyMainDoesNotRunOnIntoAnotherFunction) {
    // The jump compares 3 with 3 and is always taken, so the call can be dropped and main has
    // nothing left to do. The other function writes floats, so running on into it would leave a
    // trace in the output.
    const std::string text = std::string(kHead) + R"(
            MOV u, uint 3u
            JMPC.eq end, uint u, 3u
            CALL @other
            LABEL end
            RET
        }
        function @other(void)() {
            MOV floats, f
            RET
        })";
    EXPECT_EQ(compilesRight(text, {.chip = useChip("full")}), "");
}

// A driver knows of locations and components, and nothing of variables.
TEST(FoundFaults, AStageByItselfHasOneRegisterForEachLocation) {
    // The inputs share location 2, with b in x and y and a in w; the outputs share location 1,
    // with low in x and y and high in z and w. Each pair is declared with its higher components
    // first, so the order of declaration does not match that of the channels.
    const ShaderPtr source = readShader(R"(VK:fragment
        float in layout(location=2 component=3) a;
        vec2 in layout(location=2 component=0) b;
        vec2 out layout(location=1 component=2) high;
        vec2 out layout(location=1 component=0) low;
        function @main(void)() {
            ADD high, b, a.xx
            MUL low, b.yx, a.xx
            RET
        })");
    const CompiledStage compiled(source.get());
    ASSERT_EQ(compiled.complaint, "");
    EXPECT_EQ(compiled.difference(source.get()), "");
    const TZC_IO_REG_MAPPING& input = compiled.sep.inputMapping.perVertex.ioRegMappings[2];
    const TZC_IO_REG_MAPPING& output = compiled.sep.outputMapping.perVertex.ioRegMappings[1];
    // Nothing lies in z of the input, so only the other three channels are required. The outputs
    // fill all four between them.
    EXPECT_EQ(input.validChannelMask & NUR_ENABLE_XYW, NUR_ENABLE_XYW);
    ASSERT_EQ(output.validChannelMask, NUR_ENABLE_XYZW);

    McMachine machine(useChip().caps);
    // One register is filled for both inputs: b is 1 and 2, a is 5, and z is unused. The register
    // of channel 0 stands for the whole location.
    machine.temps.at(input.ioChannelMapping[0].hwRegNo) =
        std::bit_cast<McChannels>(std::array{1.0f, 2.0f, 0.0f, 5.0f});
    ASSERT_EQ(mcRun(machine, {compiled.sep.machineCode, compiled.sep.instCount}, compiled.sep.endPC)
                  .error,
              "");
    // The product of b.yx and 5 gives 10 and 5 for low, and the sum of b and 5 gives 6 and 7 for
    // high, all in one register.
    EXPECT_EQ(machine.temps.at(output.ioChannelMapping[0].hwRegNo),
              std::bit_cast<McChannels>(std::array{10.0f, 5.0f, 6.0f, 7.0f}));
}

}  // namespace
