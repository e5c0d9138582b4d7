// Symbols: which are the same, where their values live, and how those of two stages match.
#include "nur/symbol/builtin_names.h"
#include "test_shader.h"
#include "tzc/compile.h"
#include "tzc/nur/swizzle.h"

using testing::ElementsAre;
using tzc::symbolAt;
using tzc::test::TestShader;

namespace {

TEST(Symbol, NamesAreUniqueForEachKindAndStruct) {
    TestShader shader;
    const uint32_t name = shader.name("x");
    const NUR_Type* type = shader.type(NUR_TYPE_FLOAT);
    const auto create = [&](uint32_t kind, const NUR_Type* symbolType, uint32_t* id) {
        return NUR_Symbol_Create(shader, &shader->symbalTable, kind, name, symbolType, 0, id);
    };
    uint32_t variable, again, uniform, reg;
    EXPECT_EQ(create(NUR_SYM_VARIABLE, type, &variable), 0u);
    // The type is no part of the key of a variable, so an int x collides with the float x. The
    // error still comes with an id, that of the symbol already there, so a caller can go on with
    // it.
    EXPECT_EQ(create(NUR_SYM_VARIABLE, shader.type(NUR_TYPE_INT), &again), TZC_ERR_ALREADY_PRESENT);
    EXPECT_EQ(again, variable);
    EXPECT_EQ(create(NUR_SYM_UNIFORM, type, &uniform), 0u);
    EXPECT_EQ(create(NUR_SYM_VIRREG, type, &reg), 0u);  // a number that happens to be equal

    uint32_t structs[2], fields[2];
    for (int i = 0; i < 2; ++i) {
        structs[i] = shader.structOf(i ? "T" : "S", {});
        // For a field the type argument is the struct it belongs to, and it is part of the key: S
        // and T can each have an x, but neither can have two.
        EXPECT_EQ(create(NUR_SYM_FIELD, shader.type(structs[i]), &fields[i]), 0u);
        EXPECT_EQ(create(NUR_SYM_FIELD, shader.type(structs[i]), &again), TZC_ERR_ALREADY_PRESENT);
    }
    EXPECT_NE(fields[0], fields[1]);

    EXPECT_EQ(NUR_Shader_FindSymbolByName(shader, NUR_SYM_VARIABLE, "x")->id, variable);
    EXPECT_EQ(NUR_Shader_FindSymbolByName(shader, NUR_SYM_SAMPLER, "x"), nullptr);
    // Both structs have a field of this name, so the struct type has to choose between them. The
    // result must be the field of T, the second one made.
    EXPECT_EQ(NUR_Shader_GetSymIdByNameId(shader, NUR_SYM_FIELD, name, shader.type(structs[1]),
                                          nullptr, &again),
              0u);
    EXPECT_EQ(again, fields[1]);
    EXPECT_EQ(NUR_Shader_GetSymIdByNameId(shader, NUR_SYM_LABEL, name, nullptr, nullptr, &again),
              TZC_ERR_SYMBOL_NOT_FOUND);
}

TEST(Symbol, IsFoundByItsNewName) {
    TestShader shader;
    NUR_Symbol* symbol = shader.add(NUR_SYM_VARIABLE, "old", NUR_TYPE_FLOAT);
    NUR_Symbol* other = shader.add(NUR_SYM_VARIABLE, "other", NUR_TYPE_FLOAT);
    const auto find = [&](const char* name) {
        return NUR_Shader_FindSymbolByName(shader, NUR_SYM_VARIABLE, name);
    };
    // The new name must lead to the symbol and the old one must stop doing so, which a plain write
    // to nameId would not promise for a table that is searched by name.
    NUR_Symbol_SetNameId(symbol, shader.name("new"));
    EXPECT_EQ(find("new"), symbol);
    EXPECT_EQ(find("old"), nullptr);
    // Two variables now share a name. The one that had it first is still found, and the renamed
    // one does not take its place.
    NUR_Symbol_SetNameId(symbol, other->nameId);
    EXPECT_EQ(find("other"), other);
}

TEST(Symbol, LocalSymbolsHaveLocalIds) {
    TestShader shader;
    NUR_Function* function = shader.function("f");
    uint32_t id, again;
    const NUR_Type* type = shader.type(NUR_TYPE_FLOAT);
    const uint32_t name = shader.name("x");
    // The function is passed in place of the shader, along with its own symbol table. That is what
    // makes the new symbol a local one.
    ASSERT_EQ(NUR_Symbol_Create(function, &function->localSymbolTable, NUR_SYM_VARIABLE, name, type,
                                NUR_STORAGE_LOCAL, &id),
              0u);
    EXPECT_EQ(NUR_Symbol_Create(function, &function->localSymbolTable, NUR_SYM_VARIABLE, name, type,
                                NUR_STORAGE_LOCAL, &again),
              TZC_ERR_ALREADY_PRESENT);
    EXPECT_EQ(again, id);
    // The id carries a flag that marks it as local, so it has to be looked up through the function
    // and not in the table of the shader.
    EXPECT_TRUE(id & NUR_ID_LOCAL);
    const NUR_Symbol* symbol = NUR_Function_GetSymFromId(function, id);
    EXPECT_EQ(symbol->id, id);
    EXPECT_EQ(symbol->functionId, function->symbolId);
    // A local symbol leads back to the shader too, although it was created with the function as
    // its owner.
    EXPECT_EQ(tzc::shaderOf(symbol), shader.get());
    // The search in the shader does not look into functions, so a local x stays hidden from it.
    EXPECT_EQ(NUR_Shader_FindSymbolByNameId(shader, NUR_SYM_VARIABLE, name), nullptr);
}

TEST(Symbol, SaysWhatItIs) {
    TestShader shader;
    const auto input = [&](const char* name, uint32_t storageClass) {
        return shader.add(NUR_SYM_VARIABLE, name, NUR_TYPE_FLOAT, storageClass);
    };
    // The part up to the dot is dropped from the name that is returned.
    EXPECT_STREQ(NUR_Symbol_GetNameString(shader, input("gl_in.gl_Position", NUR_STORAGE_IN)),
                 "gl_Position");
    EXPECT_STREQ(NUR_SymbolKind_GetName(NUR_SYM_IOBLOCK), "SYM_IOBLOCK");
    EXPECT_STREQ(NUR_SymbolKind_GetName(99), "SYM_UNKNOWN");

    // The storage class alone does not decide: gl_VertexIndex has registers, while the plain input
    // and the patch input below have none.
    EXPECT_TRUE(NUR_Symbol_IsVirRegBacked(input("gl_VertexIndex", NUR_STORAGE_INOUT)));
    EXPECT_FALSE(NUR_Symbol_IsVirRegBacked(input("v", NUR_STORAGE_IN)));
    EXPECT_FALSE(NUR_Symbol_IsVirRegBacked(input("p", NUR_STORAGE_PATCH_IN)));
    NUR_Symbol* local = input("l", NUR_STORAGE_LOCAL);
    EXPECT_TRUE(NUR_Symbol_IsVirRegBacked(local));
    // The flag overrides the storage class, and clearing it brings the first answer back, so the
    // answer follows the present flags.
    NUR_Symbol_SetFlag(local, NUR_SYMFLAG_NO_VIRREG);
    EXPECT_FALSE(NUR_Symbol_IsVirRegBacked(local));
    NUR_Symbol_ClearFlag(local, NUR_SYMFLAG_NO_VIRREG);
    EXPECT_TRUE(NUR_Symbol_IsVirRegBacked(local));

    // The numbers of uniform kinds and storage classes overlap.
    NUR_Symbol* uniform = shader.add(NUR_SYM_UNIFORM, "u", NUR_TYPE_FLOAT, NUR_STORAGE_FUNC_STATIC);
    // A uniform whose class has the same number as NUR_STORAGE_FUNC_STATIC must not be taken for a
    // static variable. For a uniform the bit in flags2 decides, for a variable the storage class
    // does.
    EXPECT_FALSE(NUR_Symbol_IsVirRegBacked(uniform));
    EXPECT_FALSE(NUR_Symbol_IsFuncStatic(shader, uniform));
    uniform->flags2 |= NUR_SYMFLAG2_FUNC_STATIC;
    EXPECT_TRUE(NUR_Symbol_IsFuncStatic(shader, uniform));
    EXPECT_TRUE(NUR_Symbol_IsFuncStatic(shader, input("s", NUR_STORAGE_FUNC_STATIC)));
}

TEST(Symbol, TakesComponentsOfItsLocation) {
    TestShader shader(NUR_SHADER_FRAGMENT);
    // Two levels of arrays around a float2: the range below must come from the innermost element,
    // not from the array.
    const uint32_t arrays = shader.arrayOf(shader.arrayOf(NUR_TYPE_FLOAT_X2, 3), 2);
    NUR_Symbol* symbol = shader.add(NUR_SYM_VARIABLE, "v", arrays, NUR_STORAGE_IN);
    const auto range = [&](uint32_t wholeRegister) {
        uint32_t start, end;
        NUR_Symbol_GetComponentRange(symbol, wholeRegister, &start, &end);
        return std::pair(start, end);
    };
    // The end is one past the last component, so a float2 gives 0 to 2. Asked for the whole
    // register, it gives 0 to 4.
    EXPECT_EQ(range(0), std::pair(0u, 2u));
    EXPECT_EQ(range(1), std::pair(0u, 4u));
    symbol->layoutFlags |= NUR_LAYOUT_HAS_COMPONENT;
    symbol->component = 1;
    // An explicit component wins over the request for a whole register: two components from 1 on
    // give 1 to 3.
    EXPECT_EQ(range(1), std::pair(1u, 3u));

    TZC_HW_CONFIG chip = {};
    // The lambda refers to the shader, the chip and the symbol, so each call sees the changes made
    // before it. The count is for one element: the six of the array still give 1.
    const auto regs = [&] { return NUR_Symbol_GetDual16IoRegCount(shader, &chip, symbol); };
    symbol->precision = NUR_PRECISION_HIGH;
    EXPECT_EQ(regs(), 1u);
    // In this mode a high precision input takes two registers. With narrow io a float2 fits into
    // one again, a float3 does not, and medium precision brings the float3 back to one.
    shader->dual16Mode = 1;
    EXPECT_EQ(regs(), 2u);
    ztHW_SetFeature(&chip.caps, TZC_HW_DUAL16_NARROW_IO, 1);
    EXPECT_EQ(regs(), 1u);
    symbol->typeId = NUR_TYPE_FLOAT_X3;
    EXPECT_EQ(regs(), 2u);
    symbol->precision = NUR_PRECISION_MEDIUM;
    EXPECT_EQ(regs(), 1u);
}

// ---- registers

class RegisterTest : public testing::Test {
  protected:
    // Registers of a variable, one symbol for each.
    NUR_Symbol* reg(const NUR_Symbol* variable, uint32_t number) {
        uint32_t id = NUR_NONE;
        EXPECT_EQ(
            NUR_Shader_AddSymbol(shader_, NUR_SYM_VIRREG, number, shader_.type(NUR_TYPE_FLOAT_X4),
                                 variable->storageClass, &id),
            0u);
        NUR_Symbol* symbol = symbolAt(shader_, id);
        // The link to the owner is just an id. If the variable is a local one, the caller must
        // also set functionId, or the id cannot be resolved.
        symbol->variableId = variable->id;
        symbol->endVirReg = variable->endVirReg;
        return symbol;
    }

    TestShader shader_;
};

TEST_F(RegisterTest, BelongToVariables) {
    NUR_Symbol* array =
        shader_.add(NUR_SYM_VARIABLE, "m", shader_.arrayOf(NUR_TYPE_MAT3, 4), NUR_STORAGE_GLOBAL);
    // Four matrices of three registers each take 10 to 21, and endVirReg is one past the last.
    array->firstVirReg = 10;
    array->endVirReg = 22;
    // Register 17 is 7 past the first. With three registers to an element that is 2 * 3 + 1:
    // element 2, offset 1.
    NUR_Symbol* symbol = reg(array, 17);
    const NUR_VirRegOwnerInfo info = NUR_Symbol_GetVirRegOwnerInfo(shader_, symbol);
    EXPECT_EQ(info.symbol, symbol);
    EXPECT_EQ(info.variable, array);
    EXPECT_EQ(info.elementIndex, 2u);
    EXPECT_EQ(info.regOffset, 1u);
    EXPECT_TRUE(NUR_Symbol_BelongsToVariable(symbol, array));
    EXPECT_TRUE(NUR_Symbol_SpansMultipleRegs(symbol));

    NUR_Symbol* single = shader_.add(NUR_SYM_VARIABLE, "v", NUR_TYPE_FLOAT_X4, NUR_STORAGE_GLOBAL);
    // The end is one past the first, so this variable has a single register. It is the counterpart
    // to the array above.
    single->firstVirReg = 30;
    single->endVirReg = 31;
    EXPECT_FALSE(NUR_Symbol_SpansMultipleRegs(reg(single, 30)));
    EXPECT_FALSE(NUR_Symbol_BelongsToVariable(symbol, single));

    // A register of no variable stands for itself.
    symbol->variableId = NUR_NONE;
    EXPECT_EQ(NUR_Symbol_GetVirRegOwnerInfo(shader_, symbol).variable, symbol);
}

// A local id says nothing of its function: parameters are found through the function they belong
// to.
TEST_F(RegisterTest, OfParametersAreFoundInTheirFunction) {
    // Both functions get a parameter of the same name in the same position, so a lookup that
    // ignored the function could return the parameter of the wrong one.
    NUR_Function* functions[2] = {shader_.function("f"), shader_.function("g")};
    for (NUR_Function* function : functions) {
        uint32_t id;
        ASSERT_EQ(
            NUR_Function_AddParameter(function, "p", NUR_TYPE_FLOAT_X4, NUR_STORAGE_INPARM, &id),
            0u);
        NUR_Symbol* parameter = NUR_Function_GetSymFromId(function, id);
        // The numbers come from the shader, not from the function, so the registers of f and g
        // differ even where the ids of their parameters may not.
        parameter->firstVirReg = NUR_Shader_AllocVirRegs(shader_, 1);
        NUR_Symbol* symbol = reg(parameter, parameter->firstVirReg);
        // This has to be set before the owner is asked for, since reg() fills in variableId alone.
        symbol->functionId = function->symbolId;
        EXPECT_EQ(NUR_Symbol_GetVirRegOwnerInfo(shader_, symbol).variable, parameter);
    }
}

TEST_F(RegisterTest, OfFieldsAddUpThroughTheirContainers) {
    const uint32_t inner = shader_.structOf("I", {{"a", NUR_TYPE_FLOAT}, {"b", NUR_TYPE_FLOAT_X2}});
    const uint32_t outer = shader_.structOf("O", {{"m", NUR_TYPE_MAT4}, {"i", inner}});
    NUR_Symbol* variable = shader_.add(NUR_SYM_VARIABLE, "v", outer, NUR_STORAGE_GLOBAL);
    variable->firstVirReg = 100;
    variable->endVirReg = 106;
    NUR_Symbol* i = symbolAt(shader_, shader_.type(outer)->fields->ids[1]);
    NUR_Symbol* b = symbolAt(shader_, shader_.type(inner)->fields->ids[1]);
    // Without a container there is no first register to start from. The offset of b in its struct,
    // 1, is then added to NUR_NONE, so a caller cannot test the result against NUR_NONE itself.
    EXPECT_EQ(NUR_Symbol_GetFieldVirRegIndex(b), NUR_NONE + 1);
    // The containers form a chain from b through i to the variable, and the sum follows it: 100
    // for the variable, 4 for the matrix before i, 1 for a before b, which gives 105.
    b->containerId = i->id;
    i->containerId = variable->id;
    EXPECT_EQ(NUR_Symbol_GetFieldVirRegIndex(b), 105u);
    // b fits into one register, but the variable it lies in takes six, from 100 to 105.
    EXPECT_TRUE(NUR_Symbol_SpansMultipleRegs(b));
}

// ---- uniforms

TEST(Uniform, ConstantsAreFoundInsideOthers) {
    TestShader shader;
    const auto constant = [](uint32_t typeId, std::initializer_list<float> values) {
        NUR_Const made = {.typeId = typeId};
        std::copy(values.begin(), values.end(), made.value.f32);
        return made;
    };
    // Only said to have a value.
    NUR_Symbol* empty = shader.add(NUR_SYM_UNIFORM, "empty", NUR_TYPE_FLOAT_X4);
    empty->flags |= NUR_UNIFLAG_INITIALIZED;
    // The flag promises a value but there is no constant behind it. The search has to notice this
    // and pass on to the next uniform instead of following the id.
    empty->uniform->constId = NUR_NONE;
    NUR_Uniform* held;
    uint32_t swizzle;
    const NUR_Const four = constant(NUR_TYPE_FLOAT_X4, {0, 1, 2, 3});
    ASSERT_EQ(NUR_Shader_AddConstantUniform(shader, &four, &held, &swizzle), 0u);

    const auto find = [&](const NUR_Const& wanted) {
        NUR_Uniform* found;
        uint32_t foundSwizzle = 0xff;
        const bool isFound =
            NUR_Shader_FindConstUniform(shader, &wanted, &found, &foundSwizzle) != 0;
        // found has no value before the call, so this also requires that a failed search sets it
        // to null.
        EXPECT_EQ(found, isFound ? held : nullptr);
        // A swizzle lies between 0 and 255, so -1 cannot be mistaken for one.
        return isFound ? static_cast<int>(foundSwizzle) : -1;
    };
    // The first component is in y and the second in x. The channels past the last component repeat
    // it, so the swizzle is "yxxx", 0x01.
    EXPECT_EQ(find(constant(NUR_TYPE_FLOAT_X2, {1, 0})), 0x01);
    EXPECT_EQ(find(constant(NUR_TYPE_FLOAT, {3})), 0xff);
    // The two 2s are read from z and the 1 from y, which then repeats: 2, 2, 1, 1 from the low
    // bits up is 0x5a. A component may be read more than once.
    EXPECT_EQ(find(constant(NUR_TYPE_FLOAT_X3, {2, 2, 1})), 0x5a);
    // One component is there and the other is not. A partial match does not count.
    EXPECT_EQ(find(constant(NUR_TYPE_FLOAT_X2, {1, 4})), -1);
    // Those that take two registers cannot be read from one.
    EXPECT_EQ(find(constant(NUR_TYPE_MAT2, {0, 1, 2, 3})), -1);
    EXPECT_EQ(find(constant(NUR_TYPE_INT64, {0, 1})), -1);
    // A packed register is more than its first channel.
    EXPECT_EQ(find(constant(NUR_TYPE_HALF_P4, {1, 7, 7, 7})), -1);
}

TEST(Uniform, ConstantsAreFoundAmongHundreds) {
    TestShader shader;
    const auto pair = [](float a, float b) {
        return NUR_Const{.typeId = NUR_TYPE_FLOAT_X2, .value = {.f32 = {a, b}}};
    };
    constexpr uint32_t kCount = 300;
    std::vector<NUR_Uniform*> uniforms(kCount);
    uint32_t swizzle;
    for (uint32_t i = 0; i < kCount; ++i) {
        // Uniform i holds 1 and i + 2, so they share the 1 and differ in the second value. No pair
        // can be read from an earlier uniform, and each call must make a new one.
        const NUR_Const constant = pair(1, static_cast<float>(i + 2));
        ASSERT_EQ(NUR_Shader_AddConstantUniform(shader, &constant, &uniforms[i], &swizzle), 0u);
    }
    EXPECT_EQ(std::set(uniforms.begin(), uniforms.end()).size(), kCount);
    const auto find = [&](const NUR_Const& wanted) {
        NUR_Uniform* found;
        const bool isFound = NUR_Shader_FindConstUniform(shader, &wanted, &found, &swizzle) != 0;
        return isFound ? std::ranges::find(uniforms, found) - uniforms.begin() : -1;
    };
    EXPECT_EQ(find(pair(1, 1)), 0) << "all hold it: the first is taken";
    // 202 is i + 2 for i = 200. It is in y and the 1 in x, so the low four bits of the swizzle are
    // 1 and 0, together 0x1. The upper channels are not looked at.
    EXPECT_EQ(find(pair(202, 1)), 200);
    EXPECT_EQ(swizzle & 0xf, 0x1u);
    // 202 is in uniform 200 and 203 in uniform 201. Each value is found, but one register must
    // hold both.
    EXPECT_EQ(find(pair(202, 203)), -1) << "no uniform holds both";
    // Only what is still in a register can be read.
    symbolAt(shader, uniforms[200]->symbolId)->flags |= NUR_UNIFLAG_MOVED_TO_CUBO;
    // No other uniform holds 202, so the search must fail here and not fall back on the one that
    // was moved.
    EXPECT_EQ(find(pair(202, 1)), -1);
}

TEST(Uniform, NotesOperationsForEachElement) {
    TestShader shader;
    NUR_Symbol* textures = shader.add(NUR_SYM_IMAGE, "t", shader.arrayOf(NUR_TYPE_IMAGE_2D, 3));
    NUR_Symbol* sampler = shader.add(NUR_SYM_SAMPLER, "s", NUR_TYPE_SAMPLER);
    NUR_Symbol* both = shader.add(NUR_SYM_SAMPLER, "b", NUR_TYPE_SAMPLER_2D);
    both->storageClass = NUR_UNIFORM_SAMPLED_IMAGE;
    // The sampled image has no image or sampler of its own. It refers to element 0 of the sampler
    // and element 2 of the textures by id and index.
    both->samplerId = sampler->id;
    // NUR_NONE says that the ids belong to the shader. With a function set they would be looked up
    // among its local symbols.
    both->samplerFunctionId = both->functionId = NUR_NONE;
    both->imageId = textures->id;
    both->samplerIndex = 0;
    both->imageIndex = 2;
    EXPECT_EQ(NUR_Symbol_GetSeparateImage(shader, both), textures);

    const auto masks = [](const NUR_Symbol* symbol) {
        const NUR_Uniform* uniform = symbol->uniform;
        return std::vector(uniform->resOpMasks, uniform->resOpMasks + uniform->resOpMaskCount);
    };
    const auto note = [&](NUR_Symbol* symbol, uint32_t operation, uint32_t element) {
        EXPECT_EQ(NUR_Uniform_SetResOpBits(shader, symbol->uniform, operation, element), 0u);
    };
    // One note on the pair must reach three uniforms: the pair itself, the sampler, and the
    // textures at imageIndex. The masks of the textures then have one entry for each element, with
    // 0 for those not used.
    note(both, NUR_RESOP_SAMPLE, 0);
    constexpr uint32_t kSample = 1 << NUR_RESOP_SAMPLE;
    constexpr uint32_t kFetch = 1 << NUR_RESOP_FETCH;
    EXPECT_THAT(masks(both), ElementsAre(kSample));
    EXPECT_THAT(masks(sampler), ElementsAre(kSample));
    EXPECT_THAT(masks(textures), ElementsAre(0, 0, kSample));
    note(textures, NUR_RESOP_FETCH, 1);
    note(textures, NUR_RESOP_FETCH, 3);  // past the end
    EXPECT_THAT(masks(textures), ElementsAre(0, kFetch, kSample));
    // UINT32_MAX stands for the whole array, so the fetch is added to each element and the sample
    // noted before stays. An index such as 3, just past the end, changes nothing.
    note(textures, NUR_RESOP_FETCH, UINT32_MAX);
    EXPECT_THAT(masks(textures), ElementsAre(kFetch, kFetch, kFetch | kSample));

    // What is done to one uniform is done to an element of another.
    const auto merge = [&](const NUR_Symbol* from, uint32_t element, NUR_Symbol* to) {
        // The element is one of the target. The operations of the source are added to what is
        // already noted there and replace nothing.
        EXPECT_EQ(NUR_Uniform_MergeResOpBits(shader, from->uniform, element, to->uniform), 0u);
    };
    NUR_Symbol* others = shader.add(NUR_SYM_IMAGE, "others", shader.arrayOf(NUR_TYPE_IMAGE_2D, 2));
    merge(others, 0, textures);  // nothing is done to it
    // The merge above had nothing to pass on. This one puts the sample of the sampler into element
    // 1 and leaves element 0 at 0.
    merge(sampler, 1, others);
    EXPECT_THAT(masks(others), ElementsAre(0, kSample));
    merge(textures, 1, others);
    EXPECT_THAT(masks(others), ElementsAre(0, kSample | kFetch));
    // Unlike in NUR_Uniform_SetResOpBits, an index past the end marks each element here. Element 0
    // receives the fetch alone, although the last texture was sampled as well.
    merge(textures, 2, others);  // past the end
    EXPECT_THAT(masks(others), ElementsAre(kFetch, kSample | kFetch));
}

// A pair of arrays has each image with each sampler.
TEST(Uniform, NotesOperationsForEachElementOfAnArrayOfArrays) {
    TestShader shader;
    NUR_Symbol* images =
        shader.add(NUR_SYM_IMAGE, "i", shader.arrayOf(shader.arrayOf(NUR_TYPE_IMAGE_2D, 2), 2));
    NUR_Symbol* samplers = shader.add(NUR_SYM_SAMPLER, "s", shader.arrayOf(NUR_TYPE_SAMPLER, 2));
    // Two by two images with two samplers make 4 * 2 = 8 pairs. The array of arrays counts as four
    // elements in a row.
    NUR_Symbol* pairs = shader.add(NUR_SYM_SAMPLER, "p", shader.arrayOf(NUR_TYPE_SAMPLER_2D, 8));
    nurSymbolSetSampledImage(pairs, images, NUR_ELEMENT_BY_REGISTER, samplers,
                             NUR_ELEMENT_BY_REGISTER);
    pairs->storageClass = NUR_UNIFORM_SAMPLED_IMAGE;
    const auto masks = [](const NUR_Symbol* symbol) {
        const NUR_Uniform* uniform = symbol->uniform;
        return std::vector(uniform->resOpMasks, uniform->resOpMasks + uniform->resOpMaskCount);
    };
    // Element 7 is the last pair and so joins the last image, 3, with the last sampler, 1. An
    // index must be split into these two before it is noted on either.
    EXPECT_EQ(NUR_Uniform_SetResOpBits(shader, pairs->uniform, NUR_RESOP_SAMPLE, 7), 0u);
    EXPECT_THAT(masks(images), ElementsAre(0, 0, 0, 1 << NUR_RESOP_SAMPLE));
    EXPECT_THAT(masks(samplers), ElementsAre(0, 1 << NUR_RESOP_SAMPLE));
}

TEST(Uniform, RobustAddressesTakeFourWords) {
    TestShader shader;
    NUR_Symbol* address =
        shader.add(NUR_SYM_UNIFORM, "a", NUR_TYPE_UINT, NUR_UNIFORM_STORAGE_BLOCK_ADDR);
    NUR_Symbol* addresses = shader.add(NUR_SYM_UNIFORM, "b", shader.arrayOf(NUR_TYPE_UINT, 3),
                                       NUR_UNIFORM_UNIFORM_BLOCK_ADDR);
    NUR_Symbol* other = shader.add(NUR_SYM_UNIFORM, "c", NUR_TYPE_UINT);
    for (NUR_Symbol* symbol : {address, addresses, other}) {
        // The call succeeds for a uniform that holds no address too, and leaves its type alone. An
        // array keeps its length, and its element type is replaced.
        EXPECT_EQ(NUR_Shader_SetAddrUniformType(shader, symbol), 0u);
    }
    EXPECT_EQ(address->typeId, uint32_t{NUR_TYPE_UINT_X4});
    EXPECT_EQ(addresses->typeId, shader.arrayOf(NUR_TYPE_UINT_X4, 3));
    EXPECT_EQ(other->typeId, uint32_t{NUR_TYPE_UINT});
}

TEST(Uniform, NarrowPushConstantsAreReadFromMemory) {
    TestShader shader;
    const auto needsBuffer = [&](const char* name, uint32_t typeId) {
        // The type to test lies in a struct, in an array, in the block, so the check has to go
        // down through each of these. The float2 before it is in every case and must not be enough
        // by itself, as the cases that expect false show.
        const uint32_t inner = shader.structOf(name, {{"f", NUR_TYPE_FLOAT_X2}, {"m", typeId}});
        const uint32_t block = shader.structOf((std::string("Block") + name).c_str(),
                                               {{"s", shader.arrayOf(inner, 2)}});
        return NUR_Shader_TreatPushConstantAsBuffer(shader, shader.type(block)) != 0;
    };
    EXPECT_TRUE(needsBuffer("A", NUR_TYPE_MAT4X2));
    EXPECT_FALSE(needsBuffer("B", NUR_TYPE_MAT4));
    // An array of single floats needs the buffer, an array of float3 does not, and neither does a
    // lone float.
    EXPECT_TRUE(needsBuffer("C", shader.arrayOf(NUR_TYPE_FLOAT, 4)));
    EXPECT_FALSE(needsBuffer("D", shader.arrayOf(NUR_TYPE_FLOAT_X3, 4)));
    EXPECT_FALSE(needsBuffer("E", NUR_TYPE_FLOAT));
}

// ---- matching of two stages

class LinkTest : public testing::Test {
  protected:
    // The extra name makes equal strings get different ids in the two shaders. A comparison of ids
    // across stages would then fail these tests, and the strings have to be compared.
    LinkTest() { b_.name("shifts the ids of the second shader"); }

    // The symbols are made on the stack and are in no table. Each takes its name id from its own
    // shader, and both get the same flags.
    uint32_t namesMatch(const char* out, const char* in, uint32_t flags = 0) {
        NUR_Symbol a = {.flags = flags, .nameId = a_.name(out)};
        NUR_Symbol b = {.flags = flags, .nameId = b_.name(in)};
        a.kind = b.kind = NUR_SYM_VARIABLE;
        return NUR_Symbol_IoNamesMatch(a_, &a, b_, &b);
    }

    TestShader a_;
    TestShader b_{NUR_SHADER_FRAGMENT};
};

TEST_F(LinkTest, NamesOfInputsAndOutputs) {
    EXPECT_TRUE(namesMatch("colour", "colour"));
    EXPECT_FALSE(namesMatch("colour", "color"));
    EXPECT_TRUE(namesMatch("gl_in.gl_Position", "gl_Position"));
    EXPECT_TRUE(namesMatch("gl_Position", "gl_in.gl_Position"));
    // This pair is not symmetric: the name with In is accepted for the output side and, as the
    // next line shows, not for the input side. The prefix gl_in above is ignored on either side.
    EXPECT_TRUE(namesMatch("gl_PrimitiveIDIn", "gl_PrimitiveID"));
    EXPECT_FALSE(namesMatch("gl_PrimitiveID", "gl_PrimitiveIDIn"));
    EXPECT_FALSE(namesMatch("gl_PointSize", "gl_Position"));
    EXPECT_FALSE(namesMatch("gl_Position", "colour"));

    constexpr uint32_t kMember = NUR_SYMFLAG_IOBLOCK_MEMBER;
    constexpr uint32_t kInstance = kMember | NUR_SYMFLAG_INSTANCE_MEMBER;
    // With the instance flag the part before the dot is left out and color is compared with color.
    // With kMember alone the names count as a whole, and blk and inst differ.
    EXPECT_TRUE(namesMatch("blk.color", "inst.color", kInstance));
    EXPECT_FALSE(namesMatch("blk.color", "inst.colour", kInstance));
    EXPECT_FALSE(namesMatch("blk.color", "inst.color", kMember));
}

TEST_F(LinkTest, NamesOfIoBlocks) {
    NUR_Symbol* out = a_.add(NUR_SYM_IOBLOCK, "Data", NUR_TYPE_UNKNOWN);
    NUR_Symbol* same = b_.add(NUR_SYM_IOBLOCK, "Data", NUR_TYPE_UNKNOWN);
    NUR_Symbol* other = b_.add(NUR_SYM_IOBLOCK, "Date.x", NUR_TYPE_UNKNOWN);
    NUR_Symbol* variable = b_.add(NUR_SYM_VARIABLE, "Data", NUR_TYPE_FLOAT);
    EXPECT_TRUE(NUR_Symbol_IoNamesMatch(a_, out, b_, same));
    EXPECT_FALSE(NUR_Symbol_IoNamesMatch(a_, out, b_, other));
    EXPECT_FALSE(NUR_Symbol_IoNamesMatch(a_, out, b_, variable));
    // The length limits the comparison to the first three characters, and "Dat" begins both names.
    // The block called same keeps its old length and so no longer matches, although its full name
    // is equal.
    out->ioBlock->blockNameLength = other->ioBlock->blockNameLength = 3;
    EXPECT_TRUE(NUR_Symbol_IoNamesMatch(a_, out, b_, other));
    EXPECT_FALSE(NUR_Symbol_IoNamesMatch(a_, out, b_, same));
}

// Each case changes one thing of two equal uniforms.
TEST_F(LinkTest, Uniforms) {
    // kNoPair is no error: the call succeeds and matched stays 0. kMismatch is for symbols that
    // belong together but are declared differently.
    enum {
        kNoPair,
        kPair,
        kMismatch
    };
    struct Case {
        const char* what;
        int expected;
        void (*change)(NUR_Symbol& a, NUR_Symbol& b);
    };
    // The flag is set on one side, and that is enough. The names differ, so the pair can come from
    // the equal bindings alone.
    const auto byLocation = [](NUR_Symbol& a, NUR_Symbol& b) {
        a.flags |= NUR_SYMFLAG_MATCH_BY_LOCATION;
        a.binding = b.binding = 3;
        b.nameId = NUR_NAME_GL_COLOR;
    };
    const Case cases[] = {
        {"nothing", kPair, [](NUR_Symbol&, NUR_Symbol&) {}},
        {"name", kNoPair, [](NUR_Symbol&, NUR_Symbol& b) { b.nameId = NUR_NAME_GL_COLOR; }},
        {"name, with the same location", kMismatch,
         [](NUR_Symbol& a, NUR_Symbol& b) {
             // Without the flag, two names at one location are a conflict, not two unrelated
             // uniforms.
             b.nameId = NUR_NAME_GL_COLOR;
             a.location = b.location = 2;
         }},
        {"name, matched by location", kPair, byLocation},
        {"binding, matched by location", kNoPair,
         [](NUR_Symbol& a, NUR_Symbol& b) {
             // The locations agree here, but the bindings are compared as well and b alone has 3.
             // The result is no pair and not an error.
             a.flags |= NUR_SYMFLAG_MATCH_BY_LOCATION;
             b.binding = 3;
             a.location = b.location = 2;
         }},
        {"kind", kMismatch, [](NUR_Symbol&, NUR_Symbol& b) { b.kind = NUR_SYM_SAMPLER; }},
        {"type", kMismatch, [](NUR_Symbol&, NUR_Symbol& b) { b.typeId = NUR_TYPE_INT; }},
        {"binding", kMismatch, [](NUR_Symbol&, NUR_Symbol& b) { b.binding = 1; }},
        {"one location", kPair, [](NUR_Symbol&, NUR_Symbol& b) { b.location = 1; }},
        {"locations", kMismatch,
         [](NUR_Symbol& a, NUR_Symbol& b) {
             a.location = 2;
             b.location = 1;
         }},
        {"uniform kind", kMismatch,
         [](NUR_Symbol&, NUR_Symbol& b) { b.storageClass = NUR_UNIFORM_PUSH_CONSTANT; }},
        {"precision", kMismatch,
         [](NUR_Symbol&, NUR_Symbol& b) { b.precision = NUR_PRECISION_LOW; }},
        {"image format", kMismatch,
         [](NUR_Symbol& a, NUR_Symbol& b) {
             // Both sides change kind and type together, so that the format is the one thing that
             // differs.
             a.kind = b.kind = NUR_SYM_IMAGE;
             a.typeId = b.typeId = NUR_TYPE_IMAGE_2D;
             b.imageFormat = 7;
         }},
        {"precision that is the default", kPair,
         [](NUR_Symbol&, NUR_Symbol& b) { b.precision = NUR_PRECISION_HIGH; }},
    };
    // Each case works on fresh copies, so no change reaches the next one. The copies are shallow:
    // a change that wrote through a pointer such as uniform would stay.
    const NUR_Symbol uniformA = *a_.add(NUR_SYM_UNIFORM, "u", NUR_TYPE_FLOAT);
    const NUR_Symbol uniformB = *b_.add(NUR_SYM_UNIFORM, "u", NUR_TYPE_FLOAT);
    for (const Case& test : cases) {
        SCOPED_TRACE(test.what);
        NUR_Symbol a = uniformA;
        NUR_Symbol b = uniformB;
        test.change(a, b);
        uint32_t matched = 0;
        const TZC_ERR err = NUR_Symbol_CheckIdentical(a_, &a, b_, &b, 1, &matched);
        EXPECT_EQ(err, test.expected == kMismatch ? TZC_ERR_DECLARATION_MISMATCH : TZC_OK);
        // After an error matched has no expected value, so it is looked at for successful calls
        // alone.
        if (err == TZC_OK) {
            EXPECT_EQ(matched, test.expected == kPair);
        }
    }
}

TEST_F(LinkTest, AStructHasOneLocation) {
    const auto addStruct = [](TestShader& shader) {
        const uint32_t type = shader.structOf("S", {{"x", NUR_TYPE_FLOAT}});
        return shader.add(NUR_SYM_UNIFORM, "s", type, NUR_UNIFORM_UNIFORM_STRUCT);
    };
    NUR_Symbol *a = addStruct(a_), *b = addStruct(b_);
    // A location of -1 is none, and one side without a location agrees with what the other says.
    // Two that are set must be equal.
    for (const auto& [location, expected] :
         {std::pair{-1, TZC_OK}, {2, TZC_OK}, {1, TZC_ERR_DECLARATION_MISMATCH}}) {
        a->location = 2;
        b->location = location;
        uint32_t matched = 0;
        EXPECT_EQ(NUR_Symbol_CheckIdentical(a_, a, b_, b, 0, &matched), expected) << location;
    }
}

// Uniforms of one name in two stages are one only if their blocks are.
TEST_F(LinkTest, MembersOfBlocks) {
    const auto addMember = [](TestShader& shader, NUR_Symbol** block) {
        *block = shader.add(NUR_SYM_UBO, "block", shader.structOf("Block", {{"x", NUR_TYPE_INT}}));
        NUR_Symbol* member =
            shader.add(NUR_SYM_UNIFORM, "x", NUR_TYPE_INT, NUR_UNIFORM_UNIFORM_BLOCK_MEMBER);
        member->uniform->blockIndex = (*block)->uniformBlock->blockIndex;
        return member;
    };
    // The extra block shifts the index, so that the same block has another blockIndex in each
    // stage. Comparing the indices would fail; each has to be resolved in its own shader.
    b_.add(NUR_SYM_UBO, "first", NUR_TYPE_UNKNOWN);
    NUR_Symbol *blockA, *blockB;
    const NUR_Symbol* a = addMember(a_, &blockA);
    const NUR_Symbol* b = addMember(b_, &blockB);
    const auto check = [&] {
        uint32_t matched = 0;
        return NUR_Symbol_CheckIdentical(a_, a, b_, b, 0, &matched);
    };
    EXPECT_EQ(check(), TZC_OK);
    // The members are still equal. It is the name of the block around them that makes them differ.
    blockB->nameId = b_.name("other");
    EXPECT_EQ(check(), TZC_ERR_DECLARATION_MISMATCH);
    blockA->uniformBlock->flags |= NUR_BLOCK_MATCHED;  // by their bindings
    EXPECT_EQ(check(), TZC_OK);
    // a is still in a matched block and b is now in none, which the mark on the block cannot make
    // up for.
    b->uniform->blockIndex = -1;
    EXPECT_EQ(check(), TZC_ERR_DECLARATION_MISMATCH);
    // An index past the blocks of the shader counts as no block, the same as -1, so the two agree
    // again.
    a->uniform->blockIndex = 99;
    EXPECT_EQ(check(), TZC_OK) << "neither is in a block";
}

// The members of a storage block have no uniforms, and a struct in it has a layout of its own.
TEST_F(LinkTest, StorageBlocks) {
    const auto makeBlock = [](TestShader& shader, uint32_t innerLayout) {
        // The matrix layout is set on a field of the inner struct, two levels below the block. A
        // comparison of the block members alone would not see it.
        const uint32_t inner = shader.structOf("Inner", {{"m", NUR_TYPE_MAT3, innerLayout}});
        const uint32_t type =
            shader.structOf("Block", {{"s", shader.arrayOf(inner, 2)}, {"x", NUR_TYPE_INT}});
        NUR_Symbol* block = shader.add(NUR_SYM_BUFFER, "block", type);
        const auto fields = tzc::fieldsOf(shader.type(type));
        // The members are the field ids of the struct type itself, not a copy, so the type has to
        // outlive the block.
        block->storageBlock->members = fields.data();
        block->storageBlock->memberCount = static_cast<uint32_t>(fields.size());
        return block;
    };
    NUR_Symbol* a = makeBlock(a_, NUR_LAYOUT_ROW_MAJOR);
    NUR_Symbol* b = makeBlock(b_, NUR_LAYOUT_ROW_MAJOR);
    const auto check = [&](const NUR_Shader* shader, const NUR_Symbol* other) {
        uint32_t matched = 0;
        return NUR_Symbol_CheckUboIdentical(a_, a, shader, other, &matched);
    };
    EXPECT_EQ(check(b_, b), TZC_OK);
    NUR_Symbol* last = symbolAt(b_, b->storageBlock->members[1]);
    // The old id is kept to undo the change. The check must pass again afterwards, so a failed
    // comparison may leave nothing behind.
    const uint32_t name = std::exchange(last->nameId, b_.name("y"));
    EXPECT_NE(check(b_, b), TZC_OK);
    last->nameId = name;
    EXPECT_EQ(check(b_, b), TZC_OK);
    TestShader columns;
    EXPECT_EQ(check(columns, makeBlock(columns, NUR_LAYOUT_COLUMN_MAJOR)),
              TZC_ERR_DECLARATION_MISMATCH);
    TestShader uniforms;
    // The names are equal, but a storage block and a uniform block cannot be one.
    EXPECT_EQ(check(uniforms, uniforms.add(NUR_SYM_UBO, "block", NUR_TYPE_UNKNOWN)),
              TZC_ERR_DECLARATION_MISMATCH);
    // A block already marked as matched is refused, though nothing else differs. The successful
    // checks above therefore cannot have set this mark on b.
    b->storageBlock->flags |= NUR_BLOCK_MATCHED;
    EXPECT_EQ(check(b_, b), TZC_ERR_DECLARATION_MISMATCH);
}

TEST_F(LinkTest, UniformBlocks) {
    const auto makeBlock = [](TestShader& shader) {
        const uint32_t type =
            shader.structOf("Block", {{"x", NUR_TYPE_FLOAT}, {"y", NUR_TYPE_FLOAT_X4}});
        NUR_Symbol* block = shader.add(NUR_SYM_UBO, "block", type);
        // 16 bytes are room for two pointers of eight bytes each. They come from the pool of the
        // shader, so nothing here frees them.
        auto* members = static_cast<NUR_Uniform**>(tzcMM_Alloc(&shader->pool.mm, 16));
        members[0] = shader.add(NUR_SYM_UNIFORM, "x", NUR_TYPE_FLOAT, 20)->uniform;
        members[1] = shader.add(NUR_SYM_UNIFORM, "y", NUR_TYPE_FLOAT_X4, 20)->uniform;
        block->uniformBlock->members = members;
        block->uniformBlock->memberCount = 2;
        return block;
    };
    NUR_Symbol* a = makeBlock(a_);
    NUR_Symbol* b = makeBlock(b_);
    // wasMatched is a parameter by value, so what the call writes to it is lost and each check
    // starts from the number given.
    const auto check = [&](uint32_t wasMatched) {
        return NUR_Symbol_CheckUboIdentical(a_, a, b_, b, &wasMatched);
    };
    EXPECT_EQ(check(0), 0u);
    // Uniforms outside of blocks have one that the compiler makes, for each stage another.
    a->flags |= NUR_UBOFLAG_DEFAULT_BLOCK;
    // The blocks now have two members and one. For default blocks this is no conflict, and the
    // flag on a is enough.
    b->uniformBlock->memberCount = 1;
    EXPECT_EQ(check(0), 0u);
    a->flags &= ~uint32_t{NUR_UBOFLAG_DEFAULT_BLOCK};
    b->uniformBlock->memberCount = 2;

    NUR_Symbol* member = symbolAt(b_, b->uniformBlock->members[1]->symbolId);
    member->layoutFlags = NUR_LAYOUT_ROW_MAJOR;
    EXPECT_EQ(check(0), TZC_ERR_DECLARATION_MISMATCH);
    // The layout is still different, but the name is reported first, with an error of its own.
    member->nameId = b_.name("z");
    EXPECT_EQ(check(0), TZC_ERR_BLOCK_MEMBER_MISMATCH);
    EXPECT_EQ(check(1), 0u);  // the members were compared before
    // A different number of members is an error of the block, not of a member, and has the other
    // code.
    b->uniformBlock->memberCount = 1;
    EXPECT_EQ(check(0), TZC_ERR_DECLARATION_MISMATCH);
    // Passing 1 skips the members, not the block: b now differs in its layout and its count, and
    // is still refused.
    b->layoutFlags = NUR_LAYOUT_STD140;
    EXPECT_EQ(check(1), TZC_ERR_DECLARATION_MISMATCH);
    // With another name there is nothing to compare, so the differences left from above no longer
    // matter.
    b->nameId = b_.name("other");
    EXPECT_EQ(check(0), 0u);  // no pair
}

}  // namespace
