// Adding symbols, functions and labels, and the compiler's own uniforms and blocks.
#include <cstdlib>

#include "hep_test.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/names.h"
#include "test_shader.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/swizzle.h"
#include "tzc/options.h"

using testing::ElementsAre;
using testing::HasSubstr;
using tzc::symbolAt;
using tzc::test::TestShader;

namespace {

// The framework builds a new fixture for each test, so every test starts with its own shader_ and
// may rely on exact counts and generated names. Tests that need another shader stage or a second
// shader create a local TestShader beside it.
class CreateTest : public testing::Test {
  protected:
    // Finds a label's name in two steps, because a label id and a symbol id are different numbers:
    // the label id picks the record in the function's label table, and that record's symbolId is
    // then looked up in the scope of the function.
    std::string localName(NUR_Function* function, uint32_t labelId) {
        const auto* label =
            static_cast<NUR_Label*>(NUR_GetSymFromId(&function->labelTable, labelId));
        return shader_.nameOf(NUR_Function_GetSymFromId(function, label->symbolId));
    }

    TestShader shader_;
};

TEST_F(CreateTest, SecondSymbolOfANameIsTheFirst) {
    const NUR_Symbol* first = shader_.add(NUR_SYM_UNIFORM, "u", NUR_TYPE_FLOAT);
    // Starts at NUR_NONE so that the id compared below can only have come from the failing call.
    // Callers may use that id despite the error code.
    uint32_t id = NUR_NONE;
    EXPECT_EQ(NUR_Shader_AddSymbolWithName(shader_, NUR_SYM_UNIFORM, "u",
                                           shader_.type(NUR_TYPE_FLOAT), 0, &id),
              TZC_ERR_ALREADY_PRESENT);
    EXPECT_EQ(id, first->id);
    EXPECT_EQ(shader_->uniforms.count, 1u);
}

TEST_F(CreateTest, InputsAndOutputs) {
    TestShader fragment(NUR_SHADER_FRAGMENT);
    // An integer input of a fragment shader is marked flat without being asked for. The geometry
    // shader below shows that the flag depends on the stage and not on the integer type alone.
    const NUR_Symbol* layer = NUR_Shader_AddInput(fragment, NUR_TYPE_INT, 0, NUR_NAME_GL_LAYER);
    EXPECT_EQ(layer->flags, uint32_t{NUR_SYMFLAG_ENABLED | NUR_SYMFLAG_FLAT});
    EXPECT_EQ(layer->qualifier, uint32_t{NUR_QUALIFIER_CONST});
    EXPECT_EQ(layer->storageClass, uint32_t{NUR_STORAGE_IN});
    // Unlike AddSymbolWithName, adding an input a second time is no error: the existing symbol is
    // returned.
    EXPECT_EQ(NUR_Shader_AddInput(fragment, NUR_TYPE_INT, 0, NUR_NAME_GL_LAYER), layer);

    TestShader geometry(NUR_SHADER_GEOMETRY);
    const NUR_Symbol* id = NUR_Shader_AddInput(geometry, NUR_TYPE_INT, 0, NUR_NAME_GL_PRIMITIVE_ID);
    EXPECT_EQ(id->flags, uint32_t{NUR_SYMFLAG_ENABLED});

    // The argument 1 makes this a per-patch output, which changes both its storage class and the
    // list that it is entered in.
    const NUR_Symbol* out = NUR_Shader_AddOutput(shader_, NUR_TYPE_INT, 1, NUR_NAME_GL_LAYER);
    EXPECT_EQ(out->flags, uint32_t{NUR_SYMFLAG_ENABLED});
    EXPECT_EQ(out->storageClass, uint32_t{NUR_STORAGE_PATCH_OUT});
    EXPECT_EQ(shader_->perPatchOutputs.count, 1u);
}

// Short names are put together on the stack.
TEST_F(CreateTest, NamesMayHaveAnyLength) {
    // The texts grow one character at a time from 6 to 605, so wherever the switch from the stack
    // to a larger buffer lies within that range, the lengths just below, at and above it are all
    // tried.
    for (uint32_t length = 0; length < 600; ++length) {
        const std::string name(length, 'n');
        uint32_t id;
        ASSERT_EQ(tzc::addFormattedString(shader_, &id, "%s_%u_end", name.c_str(), 7u), TZC_OK);
        ASSERT_EQ(tzc::textAt(shader_, id), name + "_7_end");
    }
}

TEST_F(CreateTest, CopiesOfVariablesAreNumbered) {
    const NUR_Symbol* variable =
        shader_.add(NUR_SYM_VARIABLE, "v", NUR_TYPE_FLOAT, NUR_STORAGE_GLOBAL);
    // Takes the name that the second copy would get, so that the numbering has to step over it:
    // the copies become dup0 and dup2.
    shader_.add(NUR_SYM_VARIABLE, "v_#dup1", NUR_TYPE_FLOAT, NUR_STORAGE_GLOBAL);
    // Counted after both variables exist, so that the comparison below shows that copying itself
    // claims no virtual registers.
    const uint32_t registers = NUR_Shader_GetVirRegCount(shader_);
    std::vector<std::string> names;
    for (int i = 0; i < 2; ++i) {
        uint32_t id;
        ASSERT_EQ(NUR_Shader_DuplicateVariablelFromSymId(shader_, variable->id, &id), 0u);
        const NUR_Symbol* copy = symbolAt(shader_, id);
        EXPECT_EQ(copy->id, id);
        EXPECT_EQ(copy->typeId, variable->typeId);
        // The copy must be reachable by name as well as by id, or the next copy could not see that
        // its name is taken.
        EXPECT_EQ(NUR_Shader_FindSymbolByNameId(shader_, NUR_SYM_VARIABLE, copy->nameId), copy);
        names.push_back(shader_.nameOf(copy));
    }
    EXPECT_THAT(names, ElementsAre("v_#dup0", "v_#dup2"));
    // Two variables added by hand and two copies: a copy joins the same list as its original.
    EXPECT_EQ(shader_->globals.count, 4u);
    EXPECT_EQ(NUR_Shader_GetVirRegCount(shader_), registers);
    uint32_t id;
    // No symbol has the id 1000, so the call has to report an error instead of copying.
    EXPECT_NE(NUR_Shader_DuplicateVariablelFromSymId(shader_, 1000, &id), 0u);
}

TEST_F(CreateTest, FieldsWithGivenPlaces) {
    const uint32_t structId = shader_.structOf("S", {});
    uint32_t id;
    // All seven numbers differ, so two arguments stored in each other's place would be noticed.
    ASSERT_EQ(
        NUR_Type_AddFieldWithInfo(shader_, shader_.type(structId), "f", 12, 16, 8, 1, 3, 5, 2, &id),
        0u);
    const NUR_FieldInfo* info = symbolAt(shader_, id)->fieldInfo;
    EXPECT_EQ(info->offset, 12);
    EXPECT_EQ(info->arrayStride, 16);
    EXPECT_EQ(info->matrixStride, 8);
    EXPECT_EQ(info->isBitField, 1);
    EXPECT_EQ(info->startBit, 3);
    EXPECT_EQ(info->bitCount, 5);
    EXPECT_EQ(info->regOffset, 2);
    EXPECT_EQ(shader_.type(structId)->fields->ids[0], id);
    // Adding a field of the same name gives the id of the first one and must not touch its layout:
    // the offset stays 12 although this call passes 0.
    uint32_t again = 0;
    EXPECT_EQ(NUR_Type_AddFieldWithInfo(shader_, shader_.type(structId), "f", 0, 0, 0, 0, 0, 0, 0,
                                        &again),
              TZC_ERR_ALREADY_PRESENT);
    EXPECT_EQ(again, id);
    EXPECT_EQ(info->offset, 12);
}

// ---- functions

TEST_F(CreateTest, FunctionsHaveOneBody) {
    NUR_Function* main = shader_.function("main");
    const NUR_Symbol* symbol = symbolAt(shader_, main->symbolId);
    // The name alone makes it the main function; nothing else in the call says so.
    EXPECT_EQ(shader_->mainFunction, main);
    EXPECT_TRUE(symbol->flags & NUR_FUNCSYM_MAIN);

    NUR_Function* other = nullptr;
    // Varies only the kernel flag and the type, so each call competes for the same name. The
    // result goes to other, which has to stay null when the first attempt fails.
    const auto addMain = [&](uint32_t isKernel, uint32_t typeId) {
        return NUR_Shader_AddFunction(shader_, isKernel, "main", typeId, &other);
    };
    EXPECT_EQ(addMain(0, NUR_TYPE_VOID), TZC_ERR_ALREADY_PRESENT);
    EXPECT_EQ(other, nullptr);

    // A removed function leaves its symbol for the next one of that name, but only once.
    EXPECT_EQ(NUR_Shader_RemoveFunction(shader_, main), TZC_OK);
    EXPECT_EQ(addMain(1, NUR_TYPE_INT), 0u);
    EXPECT_EQ(other->symbolId, main->symbolId);
    // The symbol and the function point at each other, so reusing the symbol means redirecting its
    // function pointer and replacing its type: it was void and is now int.
    EXPECT_EQ(symbol->function, other);
    EXPECT_EQ(symbol->typeId, uint32_t{NUR_TYPE_INT});
    EXPECT_TRUE(other->flags & NUR_FUNCFLAG_KERNEL);
    // The symbol has a body again, so another main is refused and the body just added stays in
    // place.
    EXPECT_EQ(addMain(0, NUR_TYPE_VOID), TZC_ERR_ALREADY_PRESENT);
    EXPECT_EQ(symbol->function, other);
}

TEST_F(CreateTest, ParametersAndLocalVariables) {
    NUR_Function* function = shader_.function("f");
    uint32_t parameter, local, again;
    ASSERT_EQ(
        NUR_Function_AddParameter(function, "p", NUR_TYPE_FLOAT, NUR_STORAGE_INPARM, &parameter),
        0u);
    ASSERT_EQ(NUR_Function_AddLocalVariable(function, "l", NUR_TYPE_INT, &local), 0u);
    // A repeated local name follows the rule for global symbols: an error code together with the
    // id of the first. The count below shows that no second entry was made.
    EXPECT_EQ(NUR_Function_AddLocalVariable(function, "l", NUR_TYPE_INT, &again),
              TZC_ERR_ALREADY_PRESENT);
    EXPECT_EQ(again, local);
    EXPECT_EQ(function->parameters.count, 1u);
    EXPECT_EQ(function->localVariables.count, 1u);
    // The ids in the list belong to the function's scope, so they are resolved through the
    // function and not through the shader.
    EXPECT_EQ(NUR_Function_GetSymFromId(function, function->localVariables.ids[0])->storageClass,
              uint32_t{NUR_STORAGE_LOCAL});
    EXPECT_EQ(NUR_Function_GetSymFromId(function, parameter)->typeId, uint32_t{NUR_TYPE_FLOAT});
}

TEST_F(CreateTest, FunctionLikeThatOfAnotherShader) {
    TestShader library(NUR_SHADER_LIBRARY);
    library.arrayOf(NUR_TYPE_INT, 3);  // shifts the ids of the library's types
    NUR_IdList* parameters = nullptr;
    // The list is taken from the library's pool because the function type built from it belongs to
    // the library.
    ASSERT_EQ(NUR_IdList_Init(&library->pool.mm, 1, &parameters), 0u);
    EXPECT_EQ(NUR_IdList_Add(parameters, NUR_TYPE_FLOAT_X4), TZC_OK);
    uint32_t typeId;
    ASSERT_EQ(NUR_Shader_AddFunctionType(library, NUR_TYPE_INT, parameters, &typeId), 0u);
    library.function("_lib(vf4;", typeId);

    // The function is asked for by the part of its name before the parenthesis, but the new symbol
    // carries the full name "_lib(vf4;".
    ASSERT_EQ(NUR_Shader_AddFunctionLike(shader_, library, "_lib"), 0u);
    const NUR_Symbol* symbol = NUR_Shader_FindSymbolByName(shader_, NUR_SYM_FUNCTION, "_lib(vf4;");
    ASSERT_NE(symbol, nullptr);
    // Type ids have a meaning only within their own shader, so the two types are compared by
    // structure. Comparing the ids would be wrong once the tables differ.
    EXPECT_TRUE(
        NUR_Type_Identical(shader_, shader_.type(symbol->typeId), library, library.type(typeId)));
    EXPECT_EQ(NUR_Shader_AddFunctionLike(shader_, library, "other"), TZC_ERR_NOT_FOUND);

    // One that has the type of its result alone, and those whose types the shader cannot know.
    library.function("_plain", NUR_TYPE_INT_X2);
    ASSERT_EQ(NUR_Shader_AddFunctionLike(shader_, library, "_plain"), 0u);
    EXPECT_EQ(NUR_Shader_FindSymbolByName(shader_, NUR_SYM_FUNCTION, "_plain")->typeId,
              uint32_t{NUR_TYPE_INT_X2});
    // An array type is a type of the library's own, not one of the built-in types whose ids are
    // the same in each shader. It is used once as a parameter and once as a result, because both
    // places have to be checked.
    const uint32_t own = library.arrayOf(NUR_TYPE_INT, 3);
    // The pointer is cleared first because the earlier list now belongs to a function type. The
    // assignment yields the variable itself, so its address can be taken in the same expression.
    ASSERT_EQ(NUR_IdList_Init(&library->pool.mm, 1, &(parameters = nullptr)), 0u);
    EXPECT_EQ(NUR_IdList_Add(parameters, own), TZC_OK);
    ASSERT_EQ(NUR_Shader_AddFunctionType(library, NUR_TYPE_INT, parameters, &typeId), 0u);
    library.function("_takes", typeId);
    ASSERT_EQ(NUR_Shader_AddFunctionType(library, own, nullptr, &typeId), 0u);
    library.function("_gives", typeId);
    for (const char* name : {"_takes", "_gives"}) {
        EXPECT_EQ(NUR_Shader_AddFunctionLike(shader_, library, name), TZC_ERR_INVALID_ARGUMENT);
        // A refused function must leave nothing behind, or a later lookup would find a symbol
        // without a usable type.
        EXPECT_EQ(NUR_Shader_FindSymbolByName(shader_, NUR_SYM_FUNCTION, name), nullptr);
    }
}

// ---- labels

TEST_F(CreateTest, LabelsGetNamesThatNobodyHas) {
    NUR_Function* function = shader_.function("foo");
    function->nextLabelNumber = 3;
    uint32_t taken, first, second;
    // Takes number 4 by hand while the counter stands at 3. The first generated label gets 3, the
    // second finds 4 in use and moves on to 5.
    ASSERT_EQ(NUR_Function_AddLabel(function, "#foo_label_4", &taken), 0u);
    ASSERT_EQ(NUR_Function_AddLabel(function, nullptr, &first), 0u);
    ASSERT_EQ(NUR_Function_AddLabel(function, nullptr, &second), 0u);
    EXPECT_EQ(localName(function, first), "#foo_label_3");
    EXPECT_EQ(localName(function, second), "#foo_label_5");

    // A label that is named again starts anew.
    auto* label = static_cast<NUR_Label*>(NUR_GetSymFromId(&function->labelTable, taken));
    NUR_Inst inst = {};
    // Any non-null address will do here; the instruction only marks the label as defined, so that
    // the reset can be seen.
    label->definition = &inst;
    uint32_t again;
    ASSERT_EQ(NUR_Function_AddLabel(function, "#foo_label_4", &again), 0u);
    // Naming a label again returns the same record with its definition cleared. Code that
    // generates a name must therefore make sure it is free, or it would silently undo a label that
    // is in use.
    EXPECT_EQ(again, taken);
    EXPECT_EQ(label->definition, nullptr);
}

TEST_F(CreateTest, CopiesOfLabelsNeverTakeALiveOne) {
    NUR_Function* function = shader_.function("foo");
    // Returns the record and not the id, since DupLabel takes the label itself.
    const auto addLabel = [&](const char* name) {
        uint32_t id;
        EXPECT_EQ(NUR_Function_AddLabel(function, name, &id), 0u);
        return static_cast<NUR_Label*>(NUR_GetSymFromId(&function->labelTable, id));
    };
    const NUR_Label* label = addLabel("x");
    const NUR_Label* longLabel = addLabel(std::string(52, 'l').c_str());
    // Occupies the first name a copy of "x" would get. Adding a label under an existing name
    // succeeds and resets it, so the copy has to search for a free name instead of waiting for an
    // error.
    addLabel("x_dup0");
    uint32_t copy, longCopy;
    ASSERT_EQ(NUR_Function_DupLabel(function, label, &copy), 0u);
    ASSERT_EQ(NUR_Function_DupLabel(function, longLabel, &longCopy), 0u);
    EXPECT_EQ(localName(function, copy), "x_dup1");
    // A name this long is not extended but replaced by one made from the label's id, which is 1
    // for the second label added. The number 2 follows the 1 of the copy before, so the numbering
    // runs on across different labels.
    EXPECT_EQ(localName(function, longCopy), "label_id_1_dup2");
}

// ---- the compiler's own uniforms

TEST_F(CreateTest, ConstantUniformsAreShared) {
    NUR_Const constant = {.typeId = NUR_TYPE_FLOAT_X2};
    constant.value.f32[0] = 1;
    constant.value.f32[1] = 2;
    NUR_Uniform* uniform;
    // Receives the result of the second request, which must be the very same uniform and not
    // merely an equal one.
    NUR_Uniform* again;
    uint32_t swizzle, swizzleAgain;
    ASSERT_EQ(NUR_Shader_AddConstantUniform(shader_, &constant, &uniform, &swizzle), 0u);
    ASSERT_EQ(NUR_Shader_AddConstantUniform(shader_, &constant, &again, &swizzleAgain), 0u);
    EXPECT_EQ(uniform, again);
    EXPECT_EQ(swizzle, 0x54u);
    EXPECT_EQ(swizzleAgain, 0x54u);
    const NUR_Symbol* symbol = symbolAt(shader_, uniform->symbolId);
    EXPECT_EQ(shader_.nameOf(symbol), "#sh1_const_0");
    EXPECT_TRUE(symbol->flags & NUR_UNIFLAG_INITIALIZED);
    // The uniform refers to its value through constId, so the constant has to be stored in the
    // shader and cannot stay in the caller's variable.
    EXPECT_EQ(tzc::constantAt(shader_, uniform->constId)->value.f32[1], 2);

    // A counter that was lost on the way must not give a constant the name of another.
    shader_->constUniformCount = 0;
    // The pair is now 1 and 3, which no uniform holds yet, so a new one is needed. With the
    // counter back at 0 the first name tried is already in use, and the next number is taken.
    constant.value.f32[1] = 3;
    ASSERT_EQ(NUR_Shader_AddConstantUniform(shader_, &constant, &again, &swizzle), 0u);
    EXPECT_EQ(shader_.nameOf(symbolAt(shader_, again->symbolId)), "#sh1_const_1");

    // No single constant fills an array.
    constant.typeId = shader_.arrayOf(NUR_TYPE_FLOAT, 2);
    // Preset to a known uniform, so that the check below can tell whether the failing call wrote
    // to its output.
    NUR_Uniform* untouched = again;
    EXPECT_NE(NUR_Shader_AddConstantUniform(shader_, &constant, &untouched, &swizzle), 0u);
    EXPECT_EQ(untouched, again);

    // Packed ones are shared as a whole.
    const NUR_Const packed = {.typeId = NUR_TYPE_HALF_P8, .value = {.u32 = {1, 2, 3, 4}}};
    NUR_Uniform* first;
    ASSERT_EQ(NUR_Shader_AddConstantUniform(shader_, &packed, &first, &swizzle), 0u);
    ASSERT_EQ(NUR_Shader_AddConstantUniform(shader_, &packed, &again, &swizzleAgain), 0u);
    EXPECT_EQ(first, again);
    EXPECT_NE(first, uniform);
    // A packed constant is read with the full swizzle, both when it is created and when it is
    // found again.
    EXPECT_EQ(swizzle, uint32_t{NUR_SWIZZLE_XYZW});
    EXPECT_EQ(swizzleAgain, swizzle);
}

TEST_F(CreateTest, SpecialUniformsExistOnce) {
    const NUR_Uniform* border = NUR_Shader_GetConstBorderValueUniform(shader_);
    // The first call creates the uniform and later ones find it, so callers need not remember
    // whether it exists.
    EXPECT_EQ(NUR_Shader_GetConstBorderValueUniform(shader_), border);
    EXPECT_EQ(symbolAt(shader_, border->symbolId)->typeId, uint32_t{NUR_TYPE_UINT_X4});

    // Has to be set before the uniform is requested, because the shader's id becomes part of its
    // name.
    shader_->id = 42;
    const NUR_Uniform* spill = NUR_Shader_GetTempRegSpillMemAddrUniform(shader_, 1);
    EXPECT_EQ(NUR_Shader_GetTempRegSpillMemAddrUniform(shader_, 1), spill);
    const NUR_Symbol* symbol = symbolAt(shader_, spill->symbolId);
    EXPECT_EQ(shader_.nameOf(symbol), "#TempRegSpillMemAddr42");
    EXPECT_EQ(symbol->typeId, uint32_t{NUR_TYPE_UINT_X3});
    EXPECT_EQ(symbol->storageClass, uint32_t{NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS});
    EXPECT_EQ(spill->index, 1);
}

TEST_F(CreateTest, CompilerBlocks) {
    // A pointer that is deliberately not null, never to be followed: the null expected below must
    // then have been written by the call.
    NUR_Symbol* block = reinterpret_cast<NUR_Symbol*>(1);
    NUR_Symbol* address = nullptr;
    // With 0 as the second argument the call only looks. A missing block is no error but a null
    // result, and nothing is added to the shader.
    ASSERT_EQ(NUR_Shader_GetDefaultUBO(shader_, 0, &block, &address), 0u);
    EXPECT_EQ(block, nullptr);
    EXPECT_EQ(shader_->uniformBlocks.count, 0u);

    // Puts a block of the user's own at index 0, so that the default block gets index 1 and a
    // block index mistaken for a constant 0 is noticed.
    shader_.add(NUR_SYM_UBO, "mine", NUR_TYPE_UNKNOWN);
    ASSERT_EQ(NUR_Shader_GetDefaultUBO(shader_, 1, &block, &address), 0u);
    EXPECT_EQ(shader_.nameOf(block), "#DefaultUBO");
    EXPECT_EQ(block->uniformBlock->blockIndex, 1);
    EXPECT_EQ(shader_->defaultUboIndex, 1u);
    // The block and its address uniform are linked both ways: the block holds the symbol id of the
    // uniform, and the uniform holds the index of the block.
    EXPECT_EQ(block->uniformBlock->uniformId, address->id);
    EXPECT_EQ(address->uniform->blockIndex, 1);
    NUR_Symbol* found;
    // The address is optional: a caller who needs only the block may pass null.
    ASSERT_EQ(NUR_Shader_GetDefaultUBO(shader_, 1, &found, nullptr), 0u);
    EXPECT_EQ(found, block);

    // Set before the constant block is created, since the type of the address uniform is chosen at
    // that point. With this flag it has three components.
    shader_->flags2 |= NUR_SHADERFLAG2_ROBUST_ADDRESSES;
    ASSERT_EQ(NUR_Shader_GetConstantUBO(shader_, &block, &address), 0u);
    EXPECT_EQ(shader_.nameOf(address), "#ConstantUBO_addr");
    EXPECT_EQ(address->typeId, uint32_t{NUR_TYPE_UINT_X3});
    EXPECT_EQ(shader_->constUboIndex, 2u);
    EXPECT_TRUE(shader_->isConstSpilled);
    ASSERT_EQ(NUR_Shader_GetConstantUBO(shader_, &found, nullptr), 0u);
    EXPECT_EQ(found, block);
    // The user's block, the default one and the constant one. The repeated requests added none.
    EXPECT_EQ(shader_->uniformBlocks.count, 3u);
}

// ---- dumps and failures

TEST_F(CreateTest, DumpTellsOfEverySymbol) {
    // The option array outlives this test, so the switch is turned off again before the checks;
    // otherwise later tests would print dumps as well.
    uint32_t* options = ztGetOptimizerOption();
    options[ztOPTION_DUMP_CODEGEN_VERBOSE] = 1;
    hepTestCaptureConsole();
    shader_.add(NUR_SYM_VARIABLE, "speed", NUR_TYPE_FLOAT_X2, NUR_STORAGE_GLOBAL);
    // Only receives ids that are not looked at. The second "speed" is added for the message that
    // its failure prints.
    uint32_t id;
    (void)NUR_Shader_AddSymbolWithName(shader_, NUR_SYM_VARIABLE, "speed",
                                       shader_.type(NUR_TYPE_INT), 0, &id);
    NUR_Function* function = shader_.function("f");
    EXPECT_EQ(NUR_Function_AddLocalVariable(function, "local", NUR_TYPE_FLOAT, &id), TZC_OK);
    const std::string text = hepTestTakeConsole();
    options[ztOPTION_DUMP_CODEGEN_VERBOSE] = 0;
    EXPECT_THAT(text, HasSubstr("Added SYM_VARIABLE 0: "));
    EXPECT_THAT(text, HasSubstr("Error 7 on adding SYM_VARIABLE: (id:"));
    // The id between the parentheses is left out of the expected text, so the check does not
    // depend on how symbols are numbered.
    EXPECT_THAT(text, HasSubstr(")speed "));
    EXPECT_THAT(text, HasSubstr("Added function scope SYM_VARIABLE 0: "));
}

// The allocation callback receives nothing but a size, so its budget has to live outside of it.
uint32_t allocationsLeft;

void* allocateWhileAllowed(size_t size) {
    // The test for zero comes first, so an exhausted budget stays at 0 instead of wrapping around
    // to a huge number. With a budget of 1 the first call allocates and each later one returns
    // null.
    return allocationsLeft && allocationsLeft-- ? std::malloc(size) : nullptr;
}

// A front end may not have found what it hands over.
TEST_F(CreateTest, NullIsNoticed) {
    uint32_t id;
    EXPECT_EQ(NUR_Shader_AddConstant(shader_, NUR_TYPE_INT, nullptr, &id),
              TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(NUR_Shader_Dump(nullptr, "", nullptr, 1), TZC_ERR_INVALID_ARGUMENT);
    EXPECT_EQ(NUR_GetSymFromId(nullptr, 3), nullptr);
    EXPECT_EQ(NUR_Symbol_SetFieldOffsets(nullptr, 0, 0), nullptr);
    // An id outside the type table must give a harmless answer, not a read past its end.
    EXPECT_EQ(NUR_TypeId_Conv2Enable(99999), 0u);
    EXPECT_EQ(NUR_TypeId_Conv2Swizzle(99999), uint32_t{NUR_SWIZZLE_XXXX});

    // Lambdas without captures convert to plain function pointers, which brings setters with
    // different parameters under one signature. A new setter needs only a new entry here.
    constexpr void (*kSetters[])(NUR_Symbol*) = {
        [](NUR_Symbol* none) { NUR_Symbol_SetFlag(none, NUR_SYMFLAG_FLAT); },
        [](NUR_Symbol* none) { nurSymbolSetPrecision(none, NUR_PRECISION_HIGH); },
        [](NUR_Symbol* none) { nurSymbolSetNoPerspective(none); },
        [](NUR_Symbol* none) { nurSymbolSetLayout(none, NUR_LAYOUT_STD140); },
        [](NUR_Symbol* none) { nurSymbolSetLocation(none, 1); },
        [](NUR_Symbol* none) { nurSymbolSetComponent(none, 1); },
        [](NUR_Symbol* none) { nurSymbolSetBinding(none, 0, 1); },
        [](NUR_Symbol* none) { nurSymbolSetOffset(none, 4); },
        [](NUR_Symbol* none) { nurSymbolSetImageFormat(none, 1); },
        [](NUR_Symbol* none) { nurSymbolSetSampledImage(none, none, 0, none, 0); },
        [](NUR_Symbol* none) { nurSymbolSetBlockFlag(none, NUR_BLOCK_UNSIZED); },
        [](NUR_Symbol* none) { nurSymbolSetSharedMemory(nullptr, none, 4); },
    };
    for (size_t i = 0; i < std::size(kSetters); ++i) {
        // Each setter gets a capture of its own, so the message of an earlier one cannot satisfy
        // the check for a later one.
        hepTestCaptureConsole();
        kSetters[i](nullptr);
        EXPECT_THAT(hepTestTakeConsole(), HasSubstr("of no symbol")) << "setter " << i;
    }
    // Kept out of the table because its message is worded differently.
    hepTestCaptureConsole();
    nurFieldSetStrides(nullptr, 4, 4);
    EXPECT_THAT(hepTestTakeConsole(), HasSubstr("gets offsets or strides before"));
}

// Whatever allocation fails, it is reported, and what was built can be released.
TEST(OutOfMemory, IsReportedAtEveryStep) {
    // Builds a shader with a limited number of allocations and returns the first error. Each step
    // runs only if all before it succeeded, so the result belongs to the allocation that failed.
    const auto buildWith = [](uint32_t allocations) {
        TestShader shader;
        // Replaced after the shader is constructed, so the budget covers only the steps below.
        shader->pool.allocators.allocate = allocateWhileAllowed;
        shader->pool.chunkSize = 16;  // so that most blocks are allocations of their own
        allocationsLeft = allocations;
        NUR_Symbol* block = nullptr;
        TZC_ERR err = NUR_Shader_GetDefaultUBO(shader, 1, &block, nullptr);
        if (!err) err = NUR_Shader_CreateAttrLocLists(shader);
        // This function and AddInput return a pointer instead of an error code, so null is turned
        // into the code that the test expects.
        if (!err && !NUR_Shader_GetCreatedSymAliasTable(shader)) err = TZC_ERR_OUT_OF_MEMORY;
        if (!err && !NUR_Shader_AddInput(shader, NUR_TYPE_INT, 0, NUR_NAME_GL_VIEW_INDEX)) {
            err = TZC_ERR_OUT_OF_MEMORY;
        }
        if (!err) err = NUR_Shader_LowerDeviceAndViewIndex(shader);
        NUR_Function* function = nullptr;
        if (!err) err = NUR_Shader_AddFunction(shader, 0, "main", NUR_TYPE_VOID, &function);
        for (uint32_t i = 0, id; !err && i < 20; ++i) {
            err = NUR_Function_AddLabel(function, nullptr, &id);
            if (!err) err = NUR_Shader_DuplicateVariable(shader, block, &id);
        }
        // Each has a record of its own or none.
        for (const NUR_Symbol& symbol : tzc::BlockTableView<NUR_Symbol>(&shader->symbalTable)) {
            // This runs after a failure too, on a half-built shader. A copied block that still
            // shared the record of its original would carry the symbolId of the original and fail
            // here.
            if (symbol.kind == NUR_SYM_UBO && symbol.uniformBlock) {
                EXPECT_EQ(symbol.uniformBlock->symbolId, symbol.id);
            } else if (tzc::hasUniform(&symbol) && symbol.uniform) {
                EXPECT_EQ(symbol.uniform->symbolId, symbol.id);
            }
        }
        return err;
    };
    constexpr uint32_t kPlenty = 100000;
    ASSERT_EQ(buildWith(kPlenty), 0u);
    // The budget keeps its value after the run, so the difference is the number of allocations a
    // full build makes: 99950 left would mean 50. It must be read before the next build resets it.
    const uint32_t steps = kPlenty - allocationsLeft;
    // Without this, an allocator that is never called would give 0 steps, and the loop below would
    // pass without testing anything.
    ASSERT_GT(steps, 10u);
    // A budget of step lets that many allocations succeed and fails the next, so the loop goes
    // from the very first allocation to the last. This relies on each build making the same
    // allocations in the same order.
    for (uint32_t step = 0; step < steps; ++step) {
        EXPECT_EQ(buildWith(step), TZC_ERR_OUT_OF_MEMORY) << step;
    }
}

}  // namespace
