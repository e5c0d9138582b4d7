// What a front end gets for a mistake: a code, and a shader that is as it was.
#include "bed/checker.h"
#include "test_shader.h"

using testing::IsEmpty;
using tzc::symbolAt;
using tzc::test::TestShader;

namespace {

TEST(BuildErrors, OnlyFieldsGoIntoStructs) {
    TestShader shader;
    const uint32_t structId = shader.structOf("S", {});
    uint32_t fieldId;
    EXPECT_EQ(NUR_Shader_AddFieldSymbol(shader, shader.name("f"), shader.type(99999),
                                        shader.type(structId), 0, &fieldId),
              TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(NUR_Shader_AddFieldSymbol(shader, shader.name("f"), shader.type(NUR_TYPE_FLOAT),
                                        shader.type(99999), 0, &fieldId),
              TZC_ERR_INVALID_ARGUMENT);
    ASSERT_EQ(NUR_Shader_AddFieldSymbol(shader, shader.name("f"), shader.type(NUR_TYPE_FLOAT),
                                        shader.type(structId), 0, &fieldId),
              0u);
    EXPECT_EQ(NUR_Type_AddField(shader, shader.type(NUR_TYPE_FLOAT_X4), fieldId),
              TZC_ERR_INVALID_ARGUMENT);

    const NUR_Symbol* uniform = shader.add(NUR_SYM_UNIFORM, "u", NUR_TYPE_FLOAT);
    const NUR_Uniform* record = uniform->uniform;
    EXPECT_EQ(NUR_Type_AddField(shader, shader.type(structId), uniform->id),
              TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(uniform->uniform, record);
    EXPECT_THAT(checkShader(shader), IsEmpty());
}

TEST(BuildErrors, UnknownTypesAndOpcodes) {
    TestShader shader;
    EXPECT_EQ(NUR_Shader_AddInput(shader, 99999, 0, shader.name("in")), nullptr);
    EXPECT_EQ(NUR_Shader_AddOutput(shader, 99999, 0, shader.name("out")), nullptr);
    NUR_Inst* inst;
    EXPECT_EQ(NUR_Function_AddInstruction(shader.function("main"), NUR_OP_MAXOPCODE, NUR_TYPE_FLOAT,
                                          &inst),
              TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(inst, nullptr);
    EXPECT_THAT(checkShader(shader), IsEmpty());
}

}  // namespace
