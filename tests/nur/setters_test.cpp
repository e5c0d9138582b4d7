// The setters for front ends, held against the fields that the reader of shader texts writes.
#include "tzc/nur/setters.h"

#include <gmock/gmock.h>

#include <cstring>

#include "bed/nur/checker.h"
#include "bed/nur/text/shader_text.h"
#include "hep_test.h"
#include "test_shader.h"

using tzc::symbolAt;
using tzc::typeAt;
using tzc::test::TestShader;

namespace {

// From the layout flags up to the owner.
std::string layoutBytes(const NUR_Symbol* symbol) {
    // The range ends before ownerShader, because the symbols compared with each other belong to
    // two different shaders. Copying the bytes into a string makes the comparison cover any
    // padding between the fields as well.
    const auto* bytes = reinterpret_cast<const char*>(symbol);
    return {bytes + offsetof(NUR_Symbol, layoutFlags), bytes + offsetof(NUR_Symbol, ownerShader)};
}

// Each case states one stage layout twice, as text and as setter calls. The whole layout record
// must then be equal byte for byte, so a field that no setter touches has to hold the same default
// in a new shader as in one that was read.
TEST(Setters, DescribeTheStage) {
    const struct {
        const char* text;
        uint32_t kind;
        void (*set)(NUR_Shader*);
    } cases[] = {
        {"VK:compute\ngroup_size 8 4 2", NUR_SHADER_COMPUTE,
         [](NUR_Shader* shader) { nurShaderSetWorkGroupSize(shader, 8, 4, 2); }},
        {"VK:TC\ninput_vertices 4\noutput_vertices 3", NUR_SHADER_TC,
         [](NUR_Shader* shader) {
             nurShaderSetInputVertexCount(shader, 4);
             nurShaderSetOutputVertexCount(shader, 3);
         }},
        {"VK:TE\ntess isolines odd ccw point_mode", NUR_SHADER_TE,
         [](NUR_Shader* shader) {
             nurShaderSetTessellation(shader, NUR_TESS_ISOLINES, NUR_TESS_FRACTIONAL_ODD,
                                      NUR_TESS_COUNTER_CLOCKWISE, true);
         }},
        {"VK:geometry\ngeometry invocations 2 max_vertices 4 in 3 out 6", NUR_SHADER_GEOMETRY,
         [](NUR_Shader* shader) {
             nurShaderSetGeometry(shader, 2, 4, NUR_GEOMETRY_TRIANGLES,
                                  NUR_GEOMETRY_TRIANGLE_STRIP);
         }},
    };
    for (const auto& [text, kind, set] : cases) {
        SCOPED_TRACE(text);
        const ShaderPtr expected = readShader(text);
        TestShader shader(kind);
        set(shader);
        EXPECT_EQ(std::memcmp(&shader->layout, &expected->layout, sizeof shader->layout), 0);
    }
}

TEST(Setters, PlaceSymbols) {
    const ShaderPtr expected = readShader(R"(VK:fragment
        struct S { mat4[2] layout(matrix_stride=16 array_stride=64 row_major) m; float[] rest; }
        vec2 in noperspective layout(location=3 component=2) v;
        struct S buffer layout(std430 set=1 binding=2) b;
        image_2d[4] uniform layout(set=1 binding=3 image_format=1f) i;
        sampler uniform layout(set=1 binding=4) s;
        sampler2D global sampled(i[2], s) both;
        uint buffer shared memory size 256;
    )");
    TestShader shader(NUR_SHADER_FRAGMENT);

    NUR_Symbol* input = shader.add(NUR_SYM_VARIABLE, "v", NUR_TYPE_FLOAT_X2, NUR_STORAGE_IN);
    nurSymbolSetLocation(input, 3);
    nurSymbolSetComponent(input, 2);
    nurSymbolSetNoPerspective(input);
    EXPECT_EQ(input->flags2, findSymbol(expected.get(), "v")->flags2);

    // The array type is made with a length of one element and then marked as unsized, which makes
    // it the float[] of the text.
    const uint32_t rest = shader.arrayOf(NUR_TYPE_FLOAT, 1);
    nurTypeSetUnsized(shader.type(rest));
    const uint32_t structId =
        shader.structOf("S", {{"m", shader.arrayOf(NUR_TYPE_MAT4, 2)}, {"rest", rest}});
    // Strides and matrix order are set on the symbol of the field, not on its type. The setter
    // takes the array stride first, while the text names the matrix stride first.
    NUR_Symbol* member = symbolAt(shader, shader.type(structId)->fields->ids[0]);
    nurFieldSetStrides(member, 64, 16);
    nurSymbolSetLayout(member, NUR_LAYOUT_ROW_MAJOR);

    NUR_Symbol* block = shader.add(NUR_SYM_BUFFER, "b", structId);
    nurSymbolSetLayout(block, NUR_LAYOUT_STD430);
    nurSymbolSetBinding(block, 1, 2);
    // The text has no word for this flag. It is set by hand because the flags are compared below
    // with those of the reader, whose block also ends in an unsized array.
    nurSymbolSetBlockFlag(block, NUR_BLOCK_UNSIZED);
    ASSERT_EQ(NUR_InterfaceBlock_CalcDataByteSize(shader, block, 1), 0u);
    const NUR_Symbol* expectedBlock = findSymbol(expected.get(), "b");
    EXPECT_EQ(block->storageBlock->flags, expectedBlock->storageBlock->flags);
    // Type ids count within one shader, so each type is handed over together with its shader, and
    // the ids themselves are not compared.
    EXPECT_TRUE(NUR_Type_Identical(shader, shader.type(structId), expected.get(),
                                   typeAt(expected.get(), expectedBlock->typeId)));

    NUR_Symbol* image = shader.add(NUR_SYM_IMAGE, "i", shader.arrayOf(NUR_TYPE_IMAGE_2D, 4));
    nurSymbolSetBinding(image, 1, 3);
    // The text writes the format in hexadecimal without a prefix, so 1f there is 0x1f here.
    nurSymbolSetImageFormat(image, 0x1f);
    NUR_Symbol* sampler = shader.add(NUR_SYM_SAMPLER, "s", NUR_TYPE_SAMPLER);
    nurSymbolSetBinding(sampler, 1, 4);
    NUR_Symbol* both =
        shader.add(NUR_SYM_VARIABLE, "both", NUR_TYPE_SAMPLER_2D, NUR_STORAGE_GLOBAL);
    // Matches sampled(i[2], s): element 2 of the four images, and index 0 for the sampler, which
    // is no array.
    nurSymbolSetSampledImage(both, image, 2, sampler, 0);
    EXPECT_EQ(NUR_Symbol_GetSeparateImage(shader, both), image);
    EXPECT_EQ(NUR_Symbol_GetSeparateSampler(shader, both), sampler);
    const NUR_Symbol* expectedBoth = findSymbol(expected.get(), "both");
    EXPECT_EQ(both->imageIndex, expectedBoth->imageIndex);
    EXPECT_EQ(both->samplerIndex, expectedBoth->samplerIndex);

    NUR_Symbol* memory = shader.add(NUR_SYM_BUFFER, "memory", NUR_TYPE_UINT);
    nurSymbolSetSharedMemory(shader, memory, 256);
    hepTestCaptureConsole();
    nurSymbolSetSharedMemory(shader, both, 99);  // has no record for it
    EXPECT_THAT(hepTestTakeConsole(),
                testing::HasSubstr("a work group shares is a NUR_SYM_BUFFER"));
    // The refused call must leave no trace: if its 99 had been counted, the size would no longer
    // match the shader that was read, where memory alone takes 256.
    EXPECT_EQ(shader->localMemorySize, expected->localMemorySize);
    EXPECT_EQ(memory->storageBlock->flags,
              findSymbol(expected.get(), "memory")->storageBlock->flags);

    for (const char* name : {"v", "b", "i", "s"}) {
        EXPECT_EQ(layoutBytes(findSymbol(shader, name)),
                  layoutBytes(findSymbol(expected.get(), name)))
            << name;
    }
}

TEST(Setters, FinishInstructions) {
    const ShaderPtr expected = readShader(R"(VK:vertex
        vec4[3] global list;
        ivec2 global at;
        int global n;
        float global f;
        function @main(void)() {
            LABEL   head:
            SPV_PHI f, {[0.5, head]}
            CONVERT n.rtz, list[at.y].x #Loc(1,20,3)
            JMPC.ne head, n, 0
        }
    )");
    TestShader shader;
    nurShaderSetClient(shader, NUR_CLIENT_VK);
    nurShaderSetLevel(shader, NUR_LEVEL_HIGH);
    const auto addVariable = [&](const char* name, uint32_t typeId) {
        NUR_Symbol* symbol = shader.add(NUR_SYM_VARIABLE, name, typeId, NUR_STORAGE_GLOBAL);
        nurSymbolSetPrecision(symbol, NUR_PRECISION_HIGH);
        return symbol->id;
    };
    const uint32_t list = addVariable("list", shader.arrayOf(NUR_TYPE_FLOAT_X4, 3));
    const uint32_t at = addVariable("at", NUR_TYPE_INT_X2);
    const uint32_t n = addVariable("n", NUR_TYPE_INT);
    const uint32_t f = addVariable("f", NUR_TYPE_FLOAT);
    NUR_Function* function = shader.function("main");
    // Without destId the destination is left to the caller, as the label and the jump put a label
    // there. With it, x alone is enabled, since the destinations f and n are scalars.
    const auto add = [&](uint32_t opcode, uint32_t destId = NUR_NONE) {
        NUR_Inst* inst = nullptr;
        EXPECT_EQ(NUR_Function_AddInstruction(function, opcode, NUR_TYPE_UNKNOWN, &inst), 0u);
        if (destId != NUR_NONE) {
            NUR_Operand_SetSymbol(inst->dest, function, destId);
            NUR_Operand_SetEnable(inst->dest, NUR_ENABLE_X);
        }
        return inst;
    };

    uint32_t labelId;
    // A label exists in the table of the function before it has a place in the code. The LABEL
    // instruction then points to it and nurLabelSetDefinition points back, so both links have to
    // be made.
    ASSERT_EQ(NUR_Function_AddLabel(function, "head", &labelId), 0u);
    auto* head = static_cast<NUR_Label*>(NUR_GetSymFromId(&function->labelTable, labelId));
    NUR_Inst* label = add(NUR_OP_LABEL);
    NUR_Operand_SetLabel(label->dest, head);
    nurLabelSetDefinition(head, label);

    NUR_Inst* phi = add(NUR_OP_SPV_PHI, f);
    NUR_Operand* half;
    ASSERT_EQ(NUR_Function_NewOperand(function, &half), 0u);
    NUR_Operand_SetImmediateFloat(half, 0.5f);
    // Makes room for one pair of value and label, which nurPhiSetValue fills as pair 0 afterwards.
    // Nothing here sets the flag checked below, so making the phi has to raise it.
    ASSERT_EQ(NUR_Function_AddPhiOperandArrayForInst(function, phi, 1), 0u);
    EXPECT_TRUE(static_cast<NUR_Shader*>(shader)->flags & NUR_SHADERFLAG_FRONT_END_SSA);
    nurPhiSetValue(phi, 0, half, head);

    NUR_Inst* convert = add(NUR_OP_CONVERT, n);
    nurOperandSetRounding(convert->dest, NUR_ROUND_RTZ);
    // Builds list[at.y].x in steps: the operand is typed as one float though list holds vectors,
    // at becomes the index, and the index mode picks its y.
    NUR_Operand_SetSymbolWithType(convert->src[0], function, list, NUR_TYPE_FLOAT);
    NUR_Operand_SetRelIndexing(convert->src[0], at);
    nurOperandSetIndexMode(convert->src[0], NUR_INDEX_Y);
    nurInstSetSourceLocation(convert, 1, 20, 3);

    NUR_Inst* jump = add(NUR_OP_JMPC);
    nurInstSetCondition(jump, NUR_COND_NE);
    NUR_Operand_SetLabel(jump->dest, head);
    NUR_Operand_SetSymbol(jump->src[0], function, n);
    NUR_Operand_SetImmediateInt(jump->src[1], 0);
    // Comes after the phi and the jump, which both refer to head, and before the checker goes
    // through the function.
    ASSERT_EQ(NUR_Function_BuildLabelReferrers(function), 0u);

    EXPECT_THAT(checkShader(shader), testing::IsEmpty());
    EXPECT_EQ(dumpShader(shader), dumpShader(expected.get()));
}

}  // namespace
