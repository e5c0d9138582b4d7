// What a front end gets for a mistake: a code, and a shader that is as it was.
#include <algorithm>
#include <cstring>

#include "bed/nur/checker.h"
#include "hep_test.h"
#include "nur/code/labels.h"
#include "test_shader.h"
#include "tzc/nur/setters.h"

using testing::IsEmpty;
using tzc::fieldsOf;
using tzc::symbolAt;
using tzc::test::TestShader;

namespace {

// A field is first made as a symbol and then added to its struct, and each step refuses what does
// not fit. The empty list from the checker at the end shows that the refused calls left no damage
// behind.
TEST(BuildErrors, OnlyFieldsGoIntoStructs) {
    TestShader shader;
    const uint32_t structId = shader.structOf("S", {});
    uint32_t fieldId;
    // First the type of the field is unknown, then the struct it is meant for.
    EXPECT_EQ(NUR_Shader_AddFieldSymbol(shader, shader.name("f"), shader.type(99999),
                                        shader.type(structId), 0, &fieldId),
              TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(NUR_Shader_AddFieldSymbol(shader, shader.name("f"), shader.type(NUR_TYPE_FLOAT),
                                        shader.type(99999), 0, &fieldId),
              TZC_ERR_INVALID_ARGUMENT);
    // This one has to succeed, so that the refusal below is about the vector, which is no struct,
    // and not about the field.
    ASSERT_EQ(NUR_Shader_AddFieldSymbol(shader, shader.name("f"), shader.type(NUR_TYPE_FLOAT),
                                        shader.type(structId), 0, &fieldId),
              0u);
    EXPECT_EQ(NUR_Type_AddField(shader, shader.type(NUR_TYPE_FLOAT_X4), fieldId),
              TZC_ERR_INVALID_ARGUMENT);

    // A uniform is a symbol too, but not a field. The refused call must also leave its pointer to
    // the uniform record alone.
    const NUR_Symbol* uniform = shader.add(NUR_SYM_UNIFORM, "u", NUR_TYPE_FLOAT);
    const NUR_Uniform* record = uniform->uniform;
    EXPECT_EQ(NUR_Type_AddField(shader, shader.type(structId), uniform->id),
              TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(uniform->uniform, record);
    EXPECT_THAT(checkShader(shader), IsEmpty());
}

// A struct that held itself would have no finite size. The test tries it directly, through an
// array, through another struct and through a typedef.
TEST(BuildErrors, StructsThatContainThemselves) {
    TestShader shader;
    // Outer starts empty because the other types need its id before it can get a field of them.
    const uint32_t outer = shader.structOf("Outer", {});
    const uint32_t inner = shader.structOf("Inner", {{"o", shader.arrayOf(outer, 2)}});
    uint32_t alias;
    ASSERT_EQ(NUR_Shader_AddTypedefType(shader, outer, shader.name("Alias"), 0, 0, &alias), 0u);
    // What is printed between the capture and the take comes back as a string, so the capture has
    // to start before the calls that complain.
    hepTestCaptureConsole();
    for (uint32_t typeId : {outer, shader.arrayOf(outer, 3), inner, alias}) {
        uint32_t fieldId;
        // Making the field symbol is allowed; only adding it to the struct closes the circle. The
        // type id in the name keeps the names apart.
        ASSERT_EQ(
            NUR_Shader_AddFieldSymbol(shader, shader.name(("f" + std::to_string(typeId)).c_str()),
                                      shader.type(typeId), shader.type(outer), 0, &fieldId),
            0u);
        EXPECT_EQ(NUR_Type_AddField(shader, shader.type(outer), fieldId), TZC_ERR_INVALID_ARGUMENT);
    }
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("would put a struct into itself"));
    // The one field that Inner has is added again. That gets a code of its own, and the list does
    // not grow.
    const uint32_t fieldId = fieldsOf(shader.type(inner)).front();
    EXPECT_EQ(NUR_Type_AddField(shader, shader.type(inner), fieldId), TZC_ERR_ALREADY_PRESENT);
    EXPECT_EQ(fieldsOf(shader.type(inner)).size(), 1u);
}

TEST(BuildErrors, UnknownTypesAndOpcodes) {
    TestShader shader;
    // A value to recognise: the failing calls get a pointer to it and must not write there.
    uint32_t id = 7;
    // First there is no type, then a symbol kind that does not exist.
    EXPECT_EQ(NUR_Shader_AddSymbol(shader, NUR_SYM_UNIFORM, shader.name("u"), nullptr, 0, &id),
              TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(NUR_Shader_AddSymbol(shader, 99, shader.name("u"), shader.type(NUR_TYPE_INT), 0, &id),
              TZC_ERR_INVALID_ARGUMENT);
    // Here the return type is unknown; below it is known and a parameter type is not.
    EXPECT_EQ(NUR_Shader_AddFunctionType(shader, 99999, nullptr, &id), TZC_ERR_INVALID_ARGUMENT);
    NUR_IdList* parameters = nullptr;
    ASSERT_EQ(NUR_IdList_Init(&shader->pool.mm, 1, &parameters), 0u);
    ASSERT_EQ(NUR_IdList_Add(parameters, 99999), 0u);
    EXPECT_EQ(NUR_Shader_AddFunctionType(shader, NUR_TYPE_VOID, parameters, &id),
              TZC_ERR_INVALID_ARGUMENT);
    const uint32_t value[32] = {};
    EXPECT_EQ(NUR_Shader_AddConstant(shader, 99999, value, &id), TZC_ERR_INVALID_ARGUMENT);
    // The name is missing here, while kind and type are good.
    EXPECT_EQ(NUR_Shader_AddSymbolWithName(shader, NUR_SYM_UNIFORM, nullptr,
                                           shader.type(NUR_TYPE_INT), 0, &id),
              TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(id, 7u);
    // These return the symbol and not a code, so null is the only sign of failure.
    EXPECT_EQ(NUR_Shader_AddInput(shader, 99999, 0, shader.name("in")), nullptr);
    EXPECT_EQ(NUR_Shader_AddOutput(shader, 99999, 0, shader.name("out")), nullptr);
    // Has no value on purpose: the null expected below must have been written by the failing call.
    NUR_Inst* inst;
    // Starts only here, so the three reasons looked for below come from the three calls that
    // follow.
    hepTestCaptureConsole();
    EXPECT_EQ(NUR_Function_AddInstruction(shader.function("main"), NUR_OP_MAXOPCODE, NUR_TYPE_FLOAT,
                                          &inst),
              TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(inst, nullptr);
    EXPECT_EQ(NUR_Shader_AddSymbol(shader, NUR_SYM_VARIABLE, shader.name("odd"), nullptr, 0, &id),
              TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(NUR_Shader_AddArrayType(shader, 99999, 2, 0, &id), TZC_ERR_INVALID_ARGUMENT);
    const std::string console = hepTestTakeConsole();
    // One reason for each call, in the order of the calls; each names the thing that was wrong.
    for (const char* reason :
         {"is no opcode", "'odd' is to have a type", "no type with the id 99999"})
        EXPECT_NE(console.find(reason), console.npos) << console;
    EXPECT_THAT(checkShader(shader), IsEmpty());
}

// A caller may have no use for an id, or forget its place.
TEST(BuildErrors, OutputsMayBeNull) {
    // Each call in the list has null where it would put its result, and has to do its work all the
    // same.
    TestShader shader;
    NUR_Function* function = shader.function("main");
    const NUR_Type* type = shader.type(NUR_TYPE_FLOAT);
    const uint32_t value[32] = {}, structId = shader.structOf("S", {});
    const uint32_t name = shader.name("n");
    // A braced list is evaluated from left to right, so the calls run in the order written. The
    // return is added last and must be the last instruction, while the no-op is prepended.
    for (const TZC_ERR err :
         {NUR_Shader_AddString(shader, "text", nullptr),
          NUR_Shader_AddConstant(shader, NUR_TYPE_FLOAT, value, nullptr),
          NUR_Shader_AddStructType(shader, 0, name, 0, nullptr),
          NUR_Shader_AddStructType(shader, 0, name, 1, nullptr),
          NUR_Shader_AddArrayType(shader, NUR_TYPE_FLOAT, 3, 0, nullptr),
          NUR_Shader_AddSymbol(shader, NUR_SYM_UNIFORM, name, type, 0, nullptr),
          NUR_Shader_AddFieldSymbol(shader, name, type, shader.type(structId), 0, nullptr),
          NUR_Type_AddFieldWithInfo(shader, shader.type(structId), "f", -1, -1, -1, 0, 0, 0, 0,
                                    nullptr),
          NUR_Shader_AddFunction(shader, 0, "g", NUR_TYPE_VOID, nullptr),
          NUR_Function_AddLocalVariable(function, "l", NUR_TYPE_FLOAT, nullptr),
          NUR_Function_AddSymbol(function, NUR_SYM_VARIABLE, name, type, 0, nullptr),
          NUR_Function_AddLabel(function, nullptr, nullptr),
          NUR_Function_PrependInstruction(function, NUR_OP_NOP, NUR_TYPE_VOID, nullptr),
          NUR_Function_AddInstruction(function, NUR_OP_RET, NUR_TYPE_VOID, nullptr)})
        EXPECT_EQ(err, TZC_OK);
    EXPECT_EQ(tzc::lastInst(function)->opcode, uint32_t{NUR_OP_RET});
    // The field "f" was added to the struct without a type. It gets one here, before the checker
    // looks at the shader.
    symbolAt(shader, fieldsOf(shader.type(structId)).front())->typeId = NUR_TYPE_FLOAT;
    // What hangs on nothing would be lost.
    for (const TZC_ERR err :
         {NUR_Function_NewInstruction(function, NUR_OP_RET, NUR_TYPE_VOID, nullptr),
          NUR_Function_NewOperand(function, nullptr),
          NUR_Function_NewParameters(function, 2, nullptr)})
        EXPECT_EQ(err, TZC_ERR_INVALID_ARGUMENT);
    EXPECT_THAT(checkShader(shader), IsEmpty());
}

// A table of them would have no values.
TEST(BuildErrors, ArraysAreMadeOfConstantsOfTheirType) {
    // Tried are an id that is no constant, a constant of another type and an empty list, and last
    // a good one.
    TestShader shader;
    const uint32_t value[32] = {};
    uint32_t scalar;
    ASSERT_EQ(NUR_Shader_AddConstant(shader, NUR_TYPE_FLOAT, value, &scalar), TZC_OK);
    NUR_Symbol* table = nullptr;
    // The first id is good, so the call has to look at every element and not just at the first.
    const uint32_t unknown[] = {scalar, 77};
    hepTestCaptureConsole();
    EXPECT_EQ(NUR_Shader_AddConstantArray(shader, NUR_TYPE_FLOAT, unknown, 2, &table),
              TZC_ERR_INVALID_ARGUMENT);
    // The constant exists, but a float is no element for an array of vec4.
    EXPECT_EQ(NUR_Shader_AddConstantArray(shader, NUR_TYPE_FLOAT_X4, &scalar, 1, &table),
              TZC_ERR_INVALID_ARGUMENT);
    // Both messages have to be there, in the order of the calls: the unknown id, then the type
    // found and the type wanted.
    EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex("77, .* type float(.|\n)* type vec4"));
    hepTestCaptureConsole();
    EXPECT_EQ(NUR_Shader_AddConstantArray(shader, NUR_TYPE_FLOAT, &scalar, 0, &table),
              TZC_ERR_INVALID_ARGUMENT);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("one constant or more"));
    // None of the refused calls may have written a table. The same constant then makes an array of
    // one element.
    EXPECT_EQ(table, nullptr);
    EXPECT_EQ(NUR_Shader_AddConstantArray(shader, NUR_TYPE_FLOAT, &scalar, 1, &table), TZC_OK);
}

TEST(BuildErrors, AnInstructionIsDeletedOnce) {
    TestShader shader;
    NUR_Function* function = shader.function("main");
    NUR_Inst *deleted, *kept;
    // The one that stays is added first, so at the end it has to be both the first and the last
    // instruction.
    ASSERT_EQ(NUR_Function_AddInstruction(function, NUR_OP_RET, NUR_TYPE_VOID, &kept), 0u);
    ASSERT_EQ(NUR_Function_AddInstruction(function, NUR_OP_RET, NUR_TYPE_VOID, &deleted), 0u);
    EXPECT_EQ(NUR_Function_DeleteInstruction(function, deleted), 0u);
    // A deleted instruction and null are refused alike, by deleting and by removing, with the same
    // message. The cast is needed because all elements of a braced list must have one type.
    for (NUR_Inst* gone : {deleted, static_cast<NUR_Inst*>(nullptr)}) {
        hepTestCaptureConsole();
        EXPECT_EQ(NUR_Function_DeleteInstruction(function, gone), TZC_ERR_INVALID_ARGUMENT);
        EXPECT_EQ(NUR_Function_RemoveInstruction(function, gone), TZC_ERR_INVALID_ARGUMENT);
        EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("was deleted before"));
    }
    EXPECT_EQ(tzc::firstInst(function), kept);
    EXPECT_EQ(tzc::lastInst(function), kept);
}

// Goes through setters, getters and builders with a missing operand, instruction, function or
// shader, or an index out of range. Setters without a return value may only warn; the others give
// an error code or null.
TEST(BuildErrors, WhatIsNotThereChangesNothing) {
    TestShader shader;
    NUR_Function* function = shader.function("main");
    const NUR_Symbol* variable =
        shader.add(NUR_SYM_VARIABLE, "v", NUR_TYPE_FLOAT, NUR_STORAGE_GLOBAL);
    NUR_Inst* move;
    ASSERT_EQ(NUR_Function_AddInstruction(function, NUR_OP_MOV, NUR_TYPE_FLOAT, &move), 0u);
    NUR_Operand_SetSymbol(move->dest, function, variable->id);
    // An unknown id of the shader, an unknown id local to the function, and the id that means
    // none. Adding 0u makes the last one unsigned like the others, as the list needs one type.
    for (uint32_t id : {99999u, 99999u | NUR_ID_LOCAL, NUR_NONE + 0u}) {
        NUR_Operand_SetSymbol(move->dest, function, id);
        // Asks for an int, so a type that was changed although the symbol was not found would show
        // below.
        NUR_Operand_SetSymbolWithType(move->dest, function, id, NUR_TYPE_INT);
        EXPECT_EQ(move->dest->symbol, variable);
        EXPECT_EQ(move->dest->typeId, uint32_t{NUR_TYPE_FLOAT});
    }
    // Another function may have a variable with the id of a label.
    uint32_t labelId;
    ASSERT_EQ(NUR_Function_AddLabel(function, "l", &labelId), 0u);
    // The symbol of a label is no value that an operand could hold, so the operand keeps its
    // variable.
    NUR_Operand_SetSymbol(move->dest, function, tzc::labelAt(function, labelId)->symbolId);
    NUR_Operand_SetSymbol(move->dest, nullptr, variable->id);
    EXPECT_EQ(move->dest->symbol, variable);
    const NUR_Inst before = *move;
    // NUR_MAX_SOURCES is the first index past the sources. Comparing the bytes of the whole
    // instruction shows a write into any field beside them.
    NUR_Inst_SetSource(move, NUR_MAX_SOURCES, move->dest);
    EXPECT_EQ(std::memcmp(&before, move, sizeof before), 0);

    // A new jump has no target yet, and both getters have to say so with null.
    NUR_Inst* jump;
    ASSERT_EQ(NUR_Function_AddInstruction(function, NUR_OP_JMP, NUR_TYPE_VOID, &jump), 0u);
    EXPECT_EQ(NUR_Inst_GetBranchTargetInst(jump), nullptr);
    EXPECT_EQ(NUR_Inst_GetBranchTargetBB(jump), nullptr);

    // Where an operation takes no operand, there is none to set.
    NUR_Operand* none = jump->src[0];
    ASSERT_EQ(none, nullptr);
    // From here to the take, each refused call must print exactly one line; they are counted
    // below.
    hepTestCaptureConsole();
    NUR_Operand_SetParameters(none, nullptr);
    NUR_Operand_SetLabel(none, nullptr);
    NUR_Operand_SetFunction(none, function);
    NUR_Operand_SetIntrinsic(none, NUR_INTRIN_SIN);
    NUR_Operand_SetName(none, variable->nameId);
    NUR_Operand_SetArray(none, move->dest, nullptr);
    NUR_Operand_SetFieldAccess(none, move->dest, 1);
    NUR_Operand_SetConst(none, NUR_TYPE_INT, 0);
    NUR_Operand_SetTexldLod(none, move->dest);
    NUR_Operand_SetRelIndexing(none, variable->id);
    NUR_Operand_SetRelIndexingImmed(none, 1);
    NUR_Operand_SetPrecision(none, NUR_PRECISION_LOW);
    // The uniform is real, so only the missing operand is at fault.
    NUR_Operand_SetUniform(none, shader.add(NUR_SYM_UNIFORM, "u", NUR_TYPE_INT)->uniform, shader);
    NUR_Symbol* sampler = shader.add(NUR_SYM_SAMPLER, "s", NUR_TYPE_SAMPLER_2D);
    NUR_Operand_SetSamplerIndexing(none, shader, sampler);
    // The flag belongs to the whole shader and must not be set when the operand was refused.
    EXPECT_FALSE(shader->flags & NUR_SHADERFLAG_SAMPLER_INDEXING);
    nurOperandSetIndexMode(none, NUR_INDEX_X);
    nurOperandSetRounding(none, NUR_ROUND_RTZ);
    nurOperandSetMatrixLayout(none, 16, 0);
    nurInstSetCondition(nullptr, NUR_COND_LT);
    nurInstSetSourceLocation(nullptr, 1, 1, 1);
    nurLabelSetDefinition(nullptr, jump);
    nurTypeSetUnsized(nullptr);
    nurShaderSetLevel(nullptr, NUR_LEVEL_HIGH);
    // Copying is refused in both directions, with no target and with no source.
    NUR_Operand_Copy(none, move->dest);
    NUR_Operand_Copy(move->dest, none);
    NUR_Operand_Change2Src(none);
    NUR_Inst_SetSource(nullptr, 0, move->dest);
    NUR_Inst_SetDest(nullptr, move->dest);
    // A move has no source 1, and NUR_MAX_SOURCES lies past the last one for any instruction.
    EXPECT_EQ(NUR_Inst_CopySource(move, 1, move->dest, 0), TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(NUR_Inst_CopySource(move, NUR_MAX_SOURCES, move->dest, 0), TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(NUR_Function_DupOperand(function, nullptr, &none), TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(NUR_Function_NewOperand(nullptr, &none), TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(NUR_Function_AddPhiOperandArrayForInst(function, nullptr, 2),
              TZC_ERR_INVALID_ARGUMENT);
    NUR_Inst* beside;
    // There is no instruction to go after, so the new one would have no place.
    EXPECT_EQ(NUR_Function_AddInstructionAfter(function, NUR_OP_RET, 0, nullptr, 0, &beside),
              TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(NUR_Function_MoveInstructionBefore(function, nullptr, move),
              TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(NUR_Shader_AddSymbol(nullptr, NUR_SYM_VARIABLE, 1, nullptr, 0, nullptr),
              TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(NUR_Shader_AddInput(nullptr, NUR_TYPE_FLOAT, 0, 1), nullptr);
    EXPECT_EQ(NUR_IdList_Add(nullptr, 1), TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(NUR_Shader_GenSimpleAssignment(shader, function, move, nullptr, variable->id,
                                             variable->id, 0, 0, 0, 0),
              TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(NUR_Shader_CompositeConstruct(shader, function, move, variable->id, NUR_TYPE_FLOAT_X4,
                                            0, nullptr, nullptr, 4),
              TZC_ERR_INVALID_ARGUMENT);
    const std::string warnings = hepTestTakeConsole();
    // One line for each of the 39 refused calls since the capture. Whoever adds or removes a call
    // there has to change the number.
    EXPECT_EQ(std::count(warnings.begin(), warnings.end(), '\n'), 39) << warnings;

    const uint32_t count = shader->globals.count;
    // With an empty list the check below would show little; "v" is among the globals here.
    ASSERT_GT(count, 0u);
    // The count is one past the last index, so nothing may be deleted.
    NUR_IdList_DeleteByIndex(&shader->globals, count);
    EXPECT_EQ(shader->globals.count, count);
}

// What a front end has not found is null.
TEST(BuildErrors, AnOperandStaysAsItIsWhenItGetsNothing) {
    TestShader shader;
    NUR_Function* function = shader.function("main");
    NUR_Inst* move;
    ASSERT_EQ(NUR_Function_AddInstruction(function, NUR_OP_MOV, NUR_TYPE_FLOAT, &move), 0u);
    NUR_Operand* source = move->src[0];
    // Gives the source a kind first, so that a setter that went ahead with nothing would change
    // it.
    NUR_Operand_SetImmediateFloat(source, 0.5f);
    NUR_Symbol* variable = shader.add(NUR_SYM_VARIABLE, "v", NUR_TYPE_FLOAT);
    hepTestCaptureConsole();
    NUR_Operand_SetUniform(source, NUR_Symbol_GetUniformPointer(shader, nullptr), shader);
    // A plain variable has no uniform, so it is to be treated like the null above it.
    NUR_Operand_SetUniform(source, NUR_Symbol_GetUniformPointer(shader, variable), shader);
    NUR_Operand_SetSamplerIndexing(source, shader, nullptr);
    NUR_Operand_SetSamplerIndexing(source, shader, variable);
    NUR_Type_SetQualifier(nullptr, 1);
    NUR_Type_SetAddrSpace(nullptr, 1);
    NUR_Type_SetAlignment(nullptr, 4);
    const std::string warnings = hepTestTakeConsole();
    // Seven statements since the capture, one line for each.
    EXPECT_EQ(std::count(warnings.begin(), warnings.end(), '\n'), 7) << warnings;
    EXPECT_EQ(source->kind, NUR_OPND_IMMEDIATE);
}

// The null stands in turn for a function, a label, an instruction, an operand, a memory manager, a
// shader or the place for a result.
TEST(BuildErrors, WhatWasNotFoundIsNotCopied) {
    TestShader shader;
    NUR_Function* function = shader.function("main");
    NUR_Inst *jump, *copy;
    ASSERT_EQ(NUR_Function_AddInstruction(function, NUR_OP_JMP, NUR_TYPE_VOID, &jump), 0u);
    uint32_t id;
    NUR_IdList* ids = nullptr;
    NUR_ValueList* values = nullptr;
    // A real block, so that the size calculation at the end of the list lacks only its shader.
    NUR_Symbol* symbol = shader.add(NUR_SYM_UBO, "b", shader.structOf("B", {}));
    for (const TZC_ERR err :
         {NUR_Shader_AddFunctionLike(shader, nullptr, "f"),
          NUR_Function_DupLabel(function, nullptr, &id), NUR_Inst_Copy(jump, nullptr, 0),
          NUR_Inst_Copy(nullptr, jump, 0), NUR_Inst_ChangeJmpTarget(jump, nullptr),
          NUR_Inst_CopyDest(nullptr, jump->dest, 0), NUR_Operand_Negate(shader, nullptr),
          NUR_Function_AddCopiedInstructionAfter(function, nullptr, jump, 0, &copy),
          NUR_Inst_UpdateResOpType(nullptr), NUR_IdList_Init(nullptr, 1, &ids),
          NUR_IdList_Init(&shader->pool.mm, 1, nullptr), NUR_ValueList_Init(nullptr, 1, 4, &values),
          NUR_ValueList_Init(&shader->pool.mm, 1, 4, nullptr),
          NUR_Shader_AddConstantArray(nullptr, NUR_TYPE_FLOAT, &id, 1, &symbol),
          NUR_InterfaceBlock_CalcDataByteSize(nullptr, symbol, 0)})
        EXPECT_EQ(err, TZC_ERR_INVALID_ARGUMENT);
    // These have no error code to give, so each answers with its own empty value: no register,
    // null or no enabled component.
    EXPECT_EQ(NUR_Shader_AllocVirRegs(nullptr, 1), uint32_t{NUR_NONE});
    EXPECT_EQ(NUR_Type_GetVirRegType(nullptr, shader.type(NUR_TYPE_FLOAT), 0), nullptr);
    EXPECT_EQ(NUR_Type_Conv2Enable(nullptr), 0u);
    EXPECT_EQ(NUR_Inst_GetCallee(nullptr), nullptr);
    // Returns nothing; it is enough that the call comes back.
    NUR_Inst_FreeSource(nullptr, 0);
}

// The values of a phi lie in an array that is added separately, and setting a value never makes
// room for it.
TEST(BuildErrors, APhiHasRoomForItsValues) {
    TestShader shader;
    NUR_Function* function = shader.function("main");
    NUR_Inst* phi;
    NUR_Operand* value;
    ASSERT_EQ(NUR_Function_AddInstruction(function, NUR_OP_SPV_PHI, NUR_TYPE_FLOAT, &phi), 0u);
    ASSERT_EQ(NUR_Function_NewOperand(function, &value), 0u);
    hepTestCaptureConsole();
    // There is no array yet, so this value is dropped with a warning and not kept for later.
    nurPhiSetValue(phi, 0, value, nullptr);
    ASSERT_EQ(NUR_Function_AddPhiOperandArrayForInst(function, phi, 1), 0u);
    // The array has one place, index 0, so index 1 is the first one outside.
    nurPhiSetValue(phi, 1, value, nullptr);
    const std::string warnings = hepTestTakeConsole();
    EXPECT_EQ(std::count(warnings.begin(), warnings.end(), '\n'), 2) << warnings;
    // The place is there but empty: the value for index 0 came before the array did.
    EXPECT_EQ(phi->src[0]->phi->operands[0].value, nullptr);
}

// A block has its own record where a member has its strides.
TEST(BuildErrors, OnlyMembersHaveStrides) {
    TestShader shader;
    NUR_Symbol* block = shader.add(NUR_SYM_BUFFER, "b", NUR_TYPE_UINT);
    // A copy of the record itself and not of the pointer, to compare with after the refused call.
    const NUR_StorageBlock record = *block->storageBlock;
    hepTestCaptureConsole();
    nurFieldSetStrides(block, 16, 16);
    // The warning names the symbol, so that a front end can find its mistake.
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("'b'"));
    // Goes through the pointer again, so it would also notice if the symbol now pointed at another
    // record.
    EXPECT_EQ(std::memcmp(&record, block->storageBlock, sizeof record), 0);
}

// Shared memory and block flags are for blocks; a plain variable gets a warning from both setters.
TEST(BuildErrors, OnlyBlocksAreShared) {
    TestShader shader;
    NUR_Symbol* variable = shader.add(NUR_SYM_VARIABLE, "tile", NUR_TYPE_UINT);
    hepTestCaptureConsole();
    nurSymbolSetSharedMemory(shader, variable, 64);
    EXPECT_THAT(hepTestTakeConsole(),
                testing::HasSubstr("a work group shares is a NUR_SYM_BUFFER"));
    hepTestCaptureConsole();
    nurSymbolSetBlockFlag(variable, NUR_BLOCK_SHARED);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("the flags of a block"));
}

// Equal constants share one id, and only the components that the type has are compared. A vector
// of two sees 1 and 2 in both arrays; the 3 lies beyond its end and must not make a second
// constant.
TEST(BuildErrors, AConstantIsAsLongAsItsType) {
    TestShader shader;
    const float whole[32] = {1, 2}, longer[32] = {1, 2, 3};
    uint32_t id, sameId;
    ASSERT_EQ(NUR_Shader_AddConstant(shader, NUR_TYPE_FLOAT_X2, whole, &id), 0u);
    ASSERT_EQ(NUR_Shader_AddConstant(shader, NUR_TYPE_FLOAT_X2, longer, &sameId), 0u);
    EXPECT_EQ(id, sameId);
}

}  // namespace
