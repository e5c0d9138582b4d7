// The shader record: what a new one holds, and its strings, constants, lists and queries.
#include <cstring>

#include "nur/symbol/builtin_names.h"
#include "nur/type/table.h"
#include "test_shader.h"
#include "tzc/caps.h"
#include "tzc/compile.h"

using testing::ElementsAre;
using tzc::textAt;
using tzc::test::TestShader;

namespace {

std::vector<uint32_t> idsOf(const NUR_IdList& list) {
    return {list.ids, list.ids + list.count};
}

// Ids of names and types are used as constants everywhere, so no kind of shader may shift them.
TEST(Shader, EveryNewShaderHasTheSameNamesAndTypes) {
    for (uint32_t kind : {NUR_SHADER_VERTEX, NUR_SHADER_COMPUTE, NUR_SHADER_UNKNOWN}) {
        TestShader shader(kind);
        EXPECT_EQ(shader.name("__unknown"), NUR_NAME_UNKNOWN);
        EXPECT_EQ(shader.name("gl_Position"), 10u);
        EXPECT_EQ(shader.name("gl_ViewIndex"), NUR_NAME_GL_VIEW_INDEX);
        for (uint32_t id = 0; id < NUR_TYPE_BUILTIN_COUNT; ++id) {
            const NUR_BuiltinTypeInfo& row = tzc::builtinType(id);
            const NUR_Type* type = shader.type(id);
            ASSERT_NE(type, nullptr);
            EXPECT_EQ(type->typeId, id);
            EXPECT_EQ(type->nameId, row.nameId);
            EXPECT_STREQ(textAt(shader, type->nameId), row.name);
            EXPECT_STREQ(textAt(shader, row.altNameId), row.altName ? row.altName : row.name);
        }
        EXPECT_EQ(shader.type(NUR_TYPE_BUILTIN_COUNT), nullptr);
    }
    // Works without a shader, so the answer rests on the id alone. NUR_NAME_UNKNOWN does not count
    // as a built-in name, although a new shader holds its text.
    EXPECT_FALSE(NUR_Shader_IsNameBuiltIn(nullptr, NUR_NAME_UNKNOWN));
    EXPECT_TRUE(NUR_Shader_IsNameBuiltIn(nullptr, NUR_NAME_GL_POSITION));
    EXPECT_TRUE(NUR_Shader_IsNameBuiltIn(nullptr, NUR_NAME_GL_VIEW_INDEX));
    EXPECT_FALSE(NUR_Shader_IsNameBuiltIn(nullptr, NUR_NAME_UPPER_BOUND + 1));
}

TEST(Shader, StageLayoutStartsWithDefaults) {
    // Has to be set before the shader is made: a new compute shader takes its default group size
    // from this record, here 192.
    ztGetHWCaps()->maxWorkGroupSize = 192;
    TestShader compute(NUR_SHADER_COMPUTE);
    EXPECT_EQ(compute->layout.compute.defaultGroupSize, 192u);
    EXPECT_EQ(compute->layout.compute.isGroupSizeDeclared, 1u);
    TestShader tess(NUR_SHADER_TE);
    EXPECT_EQ(tess->layout.tess.code, 0x133);
}

TEST(Shader, StringsAreStoredOnce) {
    TestShader shader;
    const uint32_t first = shader.name("colour");
    const uint64_t size = tzcBT_GetUsedSize(&shader->stringTable);
    EXPECT_EQ(shader.name("colour"), first);
    EXPECT_EQ(tzcBT_GetUsedSize(&shader->stringTable), size);
    EXPECT_NE(shader.name("colou"), first);

    // A string never spans two blocks; one that fits no block is refused.
    const std::string longText(32767, 'x');
    // With its closing zero this text takes 32768 bytes and is still accepted. One character more
    // makes 32769 and is refused, and the caller's id keeps the 7 it held before.
    EXPECT_EQ(textAt(shader, shader.name(longText.c_str())), longText);
    uint32_t id = 7;
    EXPECT_NE(NUR_Shader_AddString(shader, (longText + "y").c_str(), &id), 0u);
    EXPECT_EQ(id, 7u);
}

TEST(Shader, IdsThatNameNothingGiveNull) {
    TestShader shader;
    const NUR_Symbol* symbol = shader.add(NUR_SYM_VARIABLE, "v", NUR_TYPE_FLOAT);
    const TZC_BLOCK_TABLE* symbols = &shader->symbalTable;
    EXPECT_EQ(NUR_GetSymFromId(symbols, symbol->id), symbol);
    EXPECT_EQ(NUR_GetSymFromId(symbols, symbol->id + 1), nullptr);
    EXPECT_EQ(NUR_GetSymFromId(symbols, NUR_NONE), nullptr);
    // The local bit makes this a different id. The table must not drop the bit and hand out v.
    EXPECT_EQ(NUR_GetSymFromId(symbols, symbol->id | NUR_ID_LOCAL), nullptr);
}

// Values that differ in their last component only, however large the type.
TEST(Shader, ConstantsAreEqualOnlyInAllComponents) {
    TestShader shader;
    const struct {
        uint32_t typeId;
        // Index of the last 32-bit word to change. INT64_X3 has three components of two words, so
        // 5; UCHAR_P16 packs sixteen bytes into four words, so 3. INT64_X32 would need 64 words,
        // but the value passed has 32, so 31 is the last there is.
        uint32_t lastWord;
    } cases[] = {{NUR_TYPE_FLOAT_X4, 3},   {NUR_TYPE_MAT3, 8},      {NUR_TYPE_MAT3X2, 5},
                 {NUR_TYPE_MAT4, 15},      {NUR_TYPE_INT64_X3, 5},  {NUR_TYPE_FLOAT_X32, 31},
                 {NUR_TYPE_INT64_X32, 31}, {NUR_TYPE_UCHAR_P16, 3}, {NUR_TYPE_INT64, 1}};
    for (auto [typeId, lastWord] : cases) {
        SCOPED_TRACE(tzc::builtinType(typeId).name);
        uint32_t value[32] = {1, 2};
        uint32_t a, b, c;
        EXPECT_EQ(NUR_Shader_AddConstant(shader, typeId, value, &a), 0u);
        EXPECT_EQ(NUR_Shader_AddConstant(shader, typeId, value, &b), 0u);
        // Changes the last word alone: for FLOAT_X4 word 3 goes from 0 to 9, for INT64 word 1 from
        // 2 to 11. A comparison that stops too early would take c for a.
        value[lastWord] += 9;
        EXPECT_EQ(NUR_Shader_AddConstant(shader, typeId, value, &c), 0u);
        EXPECT_EQ(a, b);
        EXPECT_NE(a, c);
        EXPECT_EQ(tzc::constantAt(shader, c)->id, c);
        // Compares all 32 words, so the words past the end of a small type must be stored as they
        // were passed, here as zeros.
        EXPECT_EQ(std::memcmp(&tzc::constantAt(shader, c)->value, value, sizeof(value)), 0);
    }
}

TEST(IdList, GrowsByHalfAndDeletes) {
    TestShader shader;
    NUR_IdList* list = nullptr;
    ASSERT_EQ(NUR_IdList_Init(&shader->pool.mm, 0, &list), 0u);
    std::vector<uint32_t> capacities = {list->capacity};
    for (uint32_t id = 10; id < 20; ++id) {
        ASSERT_EQ(NUR_IdList_Add(list, id), 0u);
        if (list->capacity != capacities.back()) capacities.push_back(list->capacity);
    }
    // Asking for 0 places still gives one. From 3 on, half of the capacity is added, rounded down:
    // 3+1, 4+2, 6+3, 9+4. Half of 1 would round down to nothing, so the first step does not follow
    // this rule and goes to 3.
    EXPECT_THAT(capacities, ElementsAre(1, 3, 4, 6, 9, 13));

    // Index 9 is id 19 and index 0 is id 10. The last one goes first, as deleting index 0 moves
    // the others down by one. Deleting the value 99, which is not in the list, is no error.
    NUR_IdList_DeleteByIndex(list, 9);
    NUR_IdList_DeleteByIndex(list, 0);
    EXPECT_EQ(NUR_IdList_DeleteByValue(list, 14), TZC_OK);
    EXPECT_EQ(NUR_IdList_DeleteByValue(list, 99), TZC_OK);
    EXPECT_THAT(idsOf(*list), ElementsAre(11, 12, 13, 15, 16, 17, 18));
    EXPECT_EQ(NUR_IdList_FindIndex(list, 15), 3u);
    EXPECT_EQ(NUR_IdList_FindIndex(list, 14), NUR_NONE);

    NUR_IdList* copy = nullptr;
    ASSERT_EQ(NUR_IdList_Init(&shader->pool.mm, 2, &copy), 0u);
    ASSERT_EQ(NUR_IdList_Copy(copy, list), 0u);
    EXPECT_EQ(idsOf(*copy), idsOf(*list));
    EXPECT_EQ(copy->capacity, 8u);
}

TEST(ValueList, KeepsElementsOfAnySize) {
    TestShader shader;
    NUR_ValueList* list = nullptr;
    ASSERT_EQ(NUR_ValueList_Init(&shader->pool.mm, 1, 3, &list), 0u);
    // Each element is three bytes, two letters and the closing zero, and the elements lie side by
    // side without padding. Starting with room for one, the list has to grow and keep what it
    // holds.
    for (const char* text : {"ab", "cd", "ef", "gh"}) ASSERT_EQ(NUR_ValueList_Add(list, text), 0u);
    EXPECT_EQ(NUR_ValueList_SetAt(list, 1, "xy"), TZC_OK);
    EXPECT_EQ(std::string(static_cast<const char*>(list->elements), 12),
              std::string("ab\0xy\0ef\0gh\0", 12));
    // More than the memory manager can name.
    NUR_ValueList* huge = nullptr;
    // 0x10000 times 0x10000 is 2 to the power of 32, which comes out as 0 in 32 bits. Init has to
    // refuse such a size, and it leaves the pointer null.
    EXPECT_NE(NUR_ValueList_Init(&shader->pool.mm, 0x10000, 0x10000, &huge), 0u);
    EXPECT_EQ(huge, nullptr);
}

TEST(IdList, GivesItsMemoryBack) {
    TZC_PMP pool;
    TZC_BMS memory;
    ASSERT_EQ(tzcPMP_Intialize(&pool, nullptr, 1 << 13, 8, TZC_PMP_POOLED), TZC_OK);
    ASSERT_EQ(tzcBMS_Initialize(&memory, &pool), TZC_OK);
    NUR_IdList* ids = nullptr;
    NUR_ValueList* values = nullptr;
    ASSERT_EQ(NUR_IdList_Init(&memory.mm, 2, &ids), 0u);
    // sizeof pool just serves as a large element size, and pool as the bytes to copy. Both lists
    // start with two places and take twenty entries, so they outgrow their memory several times.
    ASSERT_EQ(NUR_ValueList_Init(&memory.mm, 2, sizeof pool, &values), 0u);
    for (uint32_t i = 0; i < 20; ++i) {
        ASSERT_EQ(NUR_IdList_Add(ids, i), 0u);
        ASSERT_EQ(NUR_ValueList_Add(values, &pool), 0u);
    }
    NUR_IdList_Destroy(ids);
    NUR_ValueList_Destroy(values);
    // Zero shows that the arrays left behind by growing were given back too, not just the last
    // ones.
    EXPECT_EQ(memory.bytesInUse, 0u);
    tzcBMS_Finalize(&memory, 0);
    (void)tzcPMP_Finalize(&pool);
}

TEST(Shader, LocationListsComeAndGo) {
    TestShader shader;
    const struct {
        NUR_IdList* NUR_Shader::*lists;
        TZC_ERR (*create)(NUR_Shader*);
        TZC_ERR (*destroy)(NUR_Shader*);
    } kinds[] = {
        {&NUR_Shader::attrLocLists, NUR_Shader_CreateAttrLocLists, NUR_Shader_DestroyAttrLocLists},
        {&NUR_Shader::inputLocLists, NUR_Shader_CreateInputLocLists,
         NUR_Shader_DestroyInputLocLists},
        {&NUR_Shader::outputLocLists, NUR_Shader_CreateOutputLocLists,
         NUR_Shader_DestroyOutputLocLists},
    };
    for (const auto& [member, create, destroy] : kinds) {
        ASSERT_EQ(create(shader), 0u);
        NUR_IdList* lists = shader.get()->*member;
        // Adding to the last list shows that the array was set up to its end. A second create must
        // then keep the lists, with the id just added, instead of making new ones.
        ASSERT_EQ(NUR_IdList_Add(&lists[NUR_LOCATION_LIST_COUNT - 1], 5), 0u);
        ASSERT_EQ(create(shader), 0u);
        EXPECT_EQ(shader.get()->*member, lists);
        for (const auto& other : kinds)
            EXPECT_EQ(shader.get()->*other.lists != nullptr, other.lists == member);
        // The second pass destroys lists that are gone already, which must succeed as well.
        for (int i = 0; i < 2; ++i) EXPECT_EQ(destroy(shader), TZC_OK);
        EXPECT_EQ(shader.get()->*member, nullptr);
    }
}

TEST(Shader, SymbolsEnterTheListOfTheirRole) {
    TestShader shader;
    const auto variable = [&](const char* name, uint32_t storageClass) {
        return shader.add(NUR_SYM_VARIABLE, name, NUR_TYPE_FLOAT, storageClass)->id;
    };
    const uint32_t in = variable("in", NUR_STORAGE_IN);
    const uint32_t out = variable("out", NUR_STORAGE_OUT);
    const uint32_t both = variable("both", NUR_STORAGE_INOUT);
    const uint32_t patchIn = variable("patchIn", NUR_STORAGE_PATCH_IN);
    const uint32_t patchOut = variable("patchOut", NUR_STORAGE_PATCH_OUT);
    const uint32_t global = variable("global", NUR_STORAGE_GLOBAL);
    const uint32_t shared = variable("shared", NUR_STORAGE_SHARED);
    variable("extern", NUR_STORAGE_EXTERN);
    EXPECT_THAT(idsOf(shader->attributes), ElementsAre(in, both));
    EXPECT_THAT(idsOf(shader->outputs), ElementsAre(out, both));
    EXPECT_THAT(idsOf(shader->perPatchInputs), ElementsAre(patchIn));
    EXPECT_THAT(idsOf(shader->perPatchOutputs), ElementsAre(patchOut));
    EXPECT_THAT(idsOf(shader->globals), ElementsAre(global));
    EXPECT_THAT(idsOf(shader->sharedVariables), ElementsAre(shared));

    shader->isUniformsAllocated = 1;
    const NUR_Symbol* uniform = shader.add(NUR_SYM_UNIFORM, "u", NUR_TYPE_FLOAT);
    const NUR_Symbol* sampler = shader.add(NUR_SYM_SAMPLER, "s", NUR_TYPE_SAMPLER_2D);
    const NUR_Symbol* image = shader.add(NUR_SYM_IMAGE, "i", NUR_TYPE_IMAGE_2D);
    EXPECT_EQ(shader->isUniformsAllocated, 0u);
    EXPECT_THAT(idsOf(shader->uniforms), ElementsAre(uniform->id, sampler->id, image->id));
    // The index is the position in shader->uniforms, which samplers and images share with plain
    // uniforms.
    EXPECT_EQ(image->uniform->index, 2);
    EXPECT_EQ(image->uniform->symbolId, image->id);
    EXPECT_EQ(uniform->uniform->blockIndex, -1);
    EXPECT_EQ(uniform->uniform->hwReg, -1);
    EXPECT_EQ(sampler->uniform->sampler.boundValue, NUR_SAMPLER_UNBOUND);
    EXPECT_EQ(image->uniform->image.boundSampler, NUR_SAMPLER_UNBOUND);

    const NUR_Symbol* block = shader.add(NUR_SYM_UBO, "b", NUR_TYPE_UNKNOWN);
    const NUR_Symbol* buffer = shader.add(NUR_SYM_BUFFER, "b", NUR_TYPE_UNKNOWN);
    const NUR_Symbol* buffer2 = shader.add(NUR_SYM_BUFFER, "b2", NUR_TYPE_UNKNOWN);
    EXPECT_THAT(idsOf(shader->uniformBlocks), ElementsAre(block->id));
    EXPECT_THAT(idsOf(shader->storageBlocks), ElementsAre(buffer->id, buffer2->id));
    // Block indexes count within one list, so the uniform block made before does not count and b2
    // gets 1. The name b may be used twice because the two symbols are of different kinds.
    EXPECT_EQ(buffer2->storageBlock->blockIndex, 1);
    EXPECT_EQ(buffer2->storageBlock->uniformId, NUR_NONE);

    // Deleting from the list leaves the indexes in the symbols as they were, so
    // NUR_Shader_ReindexSymbolList has to follow: the sampler goes from 1 to 0, the image from 2
    // to 1.
    NUR_IdList_DeleteByIndex(&shader->uniforms, 0);
    EXPECT_EQ(NUR_Shader_ReindexSymbolList(shader, &shader->uniforms), TZC_OK);
    EXPECT_EQ(sampler->uniform->index, 0);
    EXPECT_EQ(image->uniform->index, 1);

    shader.add(NUR_SYM_IOBLOCK, "first", NUR_TYPE_UNKNOWN);
    const NUR_Symbol* ioBlock = shader.add(NUR_SYM_IOBLOCK, "second", NUR_TYPE_UNKNOWN);
    EXPECT_EQ(ioBlock->ioBlock->blockIndex, 1);
    for (NUR_IdList* list : {&shader->ioBlocks, &shader->storageBlocks}) {
        NUR_IdList_DeleteByIndex(list, 0);
        EXPECT_EQ(NUR_Shader_ReindexSymbolList(shader, list), TZC_OK);
    }
    EXPECT_EQ(ioBlock->ioBlock->blockIndex, 0);
    EXPECT_EQ(buffer2->storageBlock->blockIndex, 0);
}

// Whoever restores a shader brings the lists along.
TEST(Shader, RegisteringWithoutListsKeepsTheIndex) {
    TestShader shader;
    NUR_Symbol* uniform = shader.add(NUR_SYM_UNIFORM, "u", NUR_TYPE_FLOAT);
    NUR_Symbol* input = shader.add(NUR_SYM_VARIABLE, "v", NUR_TYPE_FLOAT, NUR_STORAGE_IN);
    // With 0 as the last argument the symbol is not added to the lists again, and the index 5 is
    // stored as given although shader->uniforms has one entry.
    ASSERT_EQ(NUR_Shader_RegisterSymbol(shader, uniform, 5, 0), 0u);
    ASSERT_EQ(NUR_Shader_RegisterSymbol(shader, input, NUR_NONE, 0), 0u);
    EXPECT_EQ(uniform->uniform->index, 5);
    EXPECT_EQ(shader->uniforms.count, 1u);
    EXPECT_EQ(shader->attributes.count, 1u);
}

TEST(Shader, VirtualRegistersAreNumbered) {
    TestShader shader;
    // Returns the first number of the run: three registers take 0 to 2, so the next call gives 3.
    EXPECT_EQ(NUR_Shader_AllocVirRegs(shader, 3), 0u);
    EXPECT_EQ(NUR_Shader_AllocVirRegs(shader, 1), 3u);

    // The first symbol has the id 0, and so may its register have the number 0.
    uint32_t id;
    ASSERT_EQ(NUR_Shader_AddSymbol(shader, NUR_SYM_VIRREG, 0, shader.type(NUR_TYPE_FLOAT), 0, &id),
              0u);
    ASSERT_EQ(id, 0u);
    uint32_t found = 1;
    EXPECT_EQ(NUR_Shader_LookupVirRegSymId(shader, 0, &found), TZC_OK);
    EXPECT_EQ(found, id);
    // A register without a symbol is no error; the answer is NUR_NONE, since 0 is a valid id.
    EXPECT_EQ(NUR_Shader_LookupVirRegSymId(shader, 1, &found), TZC_OK);
    EXPECT_EQ(found, NUR_NONE);

    ASSERT_EQ(NUR_Shader_AddSymbol(shader, NUR_SYM_VIRREG, 9, shader.type(NUR_TYPE_FLOAT), 0, &id),
              0u);
    // Four registers were allocated, but the symbol for register 9 raises the count to 10, one
    // past the highest number in use.
    EXPECT_EQ(NUR_Shader_GetVirRegCount(shader), 10u);
    EXPECT_EQ(NUR_Shader_FindVirRegSymbol(shader, 9)->id, id);
}

TEST(Shader, TellsApiVersions) {
    TestShader shader;
    shader->clientApi = NUR_API_ES;
    using Query = uint32_t (*)(const NUR_Shader*);
    const Query queries[] = {NUR_Shader_IsES20, NUR_Shader_IsES30, NUR_Shader_IsES31,
                             NUR_Shader_IsES32, NUR_Shader_IsES40, NUR_Shader_IsES31OrAbove};
    // Answers stand in the order of queries. The first five ask for one version, the last for a
    // lower bound, so 310 gives 1 for ES31 and for ES31OrAbove.
    const std::pair<uint32_t, std::vector<uint32_t>> cases[] = {
        {100, {0, 0, 0, 0, 0, 0}}, {200, {1, 0, 0, 0, 0, 0}}, {300, {0, 1, 0, 0, 0, 0}},
        {310, {0, 0, 1, 0, 0, 1}}, {320, {0, 0, 0, 1, 0, 1}}, {400, {0, 0, 0, 0, 1, 1}},
    };
    for (const auto& [version, expected] : cases) {
        SCOPED_TRACE(version);
        shader->apiVersion = NUR_Shader_DecodeLangVersionToCompilerVersion(shader, 0, version);
        std::vector<uint32_t> answers;
        for (Query query : queries) answers.push_back(query(shader));
        EXPECT_EQ(answers, expected);
        // Without the ES client each query must say no, whatever the version. The client is put
        // back for the next round.
        shader->clientApi = 0;
        for (Query query : queries) EXPECT_EQ(query(shader), 0u);
        shader->clientApi = NUR_API_ES;
    }
    // The top two bytes hold the version: 320 becomes 3 and 2, and below 0x03020000 turns back
    // into major 3 and version 0x302.
    EXPECT_EQ(NUR_Shader_DecodeLangVersionToCompilerVersion(shader, 1, 320), 0x03020100u);
    uint32_t major, version;
    NUR_Shader_DecodeCompilerVersionToShVersion(shader, 0x03020000, &major, &version);
    EXPECT_EQ(major, 3u);
    EXPECT_EQ(version, 0x302u);

    TestShader kernel(NUR_SHADER_COMPUTE);
    kernel->clientApi = NUR_API_CL;
    EXPECT_EQ(NUR_Shader_DecodeLangVersionToCompilerVersion(kernel, 1, 320), 0x01000000u);
    NUR_Shader_DecodeCompilerVersionToShVersion(kernel, 0, nullptr, &version);
    EXPECT_EQ(version, 1u);
}

TEST(Shader, DefaultPrecision) {
    TestShader shader;
    const struct {
        // The last column is asked with an ES client at version 0x03010000. It differs from
        // inFragment in the rows for FLOAT_X3, DOUBLE and MAT4X3, which drop from 3 to 0 there.
        // The wide FLOAT_X32 gives 0 in all three columns.
        uint32_t typeId, inVertex, inFragment, inEs3Fragment;
    } cases[] = {
        {NUR_TYPE_FLOAT_X3, 3, 3, 0},   {NUR_TYPE_DOUBLE, 3, 3, 0},
        {NUR_TYPE_MAT4X3, 3, 3, 0},     {NUR_TYPE_FLOAT_X32, 0, 0, 0},
        {NUR_TYPE_HMAT2, 0, 0, 0},      {NUR_TYPE_INT_X4, 3, 2, 2},
        {NUR_TYPE_UINT64, 3, 2, 2},     {NUR_TYPE_INT_X32, 0, 0, 0},
        {NUR_TYPE_BOOL, 0, 0, 0},       {NUR_TYPE_SAMPLER_2D, 1, 1, 1},
        {NUR_TYPE_SAMPLER_3D, 0, 0, 0}, {NUR_TYPE_SNORM16, 0, 0, 0},
        {NUR_TYPE_UCHAR_P4, 0, 0, 0},   {1000, 0, 0, 0},
    };
    for (const auto& [typeId, inVertex, inFragment, inEs3Fragment] : cases) {
        SCOPED_TRACE(typeId);
        shader->clientApi = 0;
        EXPECT_EQ(NUR_Shader_GetDefaultPrecision(shader, typeId, NUR_SHADER_VERTEX), inVertex);
        EXPECT_EQ(NUR_Shader_GetDefaultPrecision(shader, typeId, NUR_SHADER_FRAGMENT), inFragment);
        shader->clientApi = NUR_API_ES;
        shader->apiVersion = 0x03010000;
        EXPECT_EQ(NUR_Shader_GetDefaultPrecision(shader, typeId, NUR_SHADER_VERTEX), inVertex);
        EXPECT_EQ(NUR_Shader_GetDefaultPrecision(shader, typeId, NUR_SHADER_FRAGMENT),
                  inEs3Fragment);
    }
}

TEST(Shader, TessellationOutputs) {
    // 0x131 and 0x133 differ in bit 1 alone and give 3 and 1; setting bit 10 in 0x133 makes 0x533,
    // which gives 0.
    EXPECT_EQ(NUR_Shader_GetTessOutputPrimitive(0x133), 1u);
    EXPECT_EQ(NUR_Shader_GetTessOutputPrimitive(0x533), 0u);
    EXPECT_EQ(NUR_Shader_GetTessOutputPrimitive(0x431), 0u);
    EXPECT_EQ(NUR_Shader_GetTessOutputPrimitive(0x0b1), 2u);
    EXPECT_EQ(NUR_Shader_GetTessOutputPrimitive(0x131), 3u);
}

TEST(Shader, ImageInstructionsDependOnChipAndStage) {
    TestShader fragment(NUR_SHADER_FRAGMENT);
    TestShader compute(NUR_SHADER_COMPUTE);
    TZC_HW_CONFIG chip = {};
    const auto supports = [&chip](NUR_Shader* shader, uint32_t flag) {
        return NUR_Shader_HwSupportsImageInst(shader, &chip, flag);
    };
    EXPECT_FALSE(supports(compute, 0));
    // Features add up on the one chip record, so each check rests on those set before it.
    ztHW_SetFeature(&chip.caps, TZC_HW_IMAGE_INSTS, 1);
    EXPECT_TRUE(supports(fragment, 1));
    ztHW_SetFeature(&chip.caps, TZC_HW_INST_STATES_V2, 1);
    // From here on a fragment shader is refused and a compute shader is accepted, unless its flag
    // is 1. Without a shader there is no stage that could rule the instructions out.
    EXPECT_FALSE(supports(fragment, 0));
    EXPECT_TRUE(supports(compute, 0));
    EXPECT_TRUE(supports(nullptr, 0));
    EXPECT_FALSE(supports(compute, 1));
    // Lifts both limits at once: the stage is fragment and the flag is 1, each of which was
    // refused before.
    ztHW_SetFeature(&chip.caps, TZC_HW_IMAGE_ALL_STAGES, 1);
    EXPECT_TRUE(supports(fragment, 1));
}

TEST(Shader, FindsFunctionsWithOrWithoutTheirParameterTypes) {
    TestShader shader;
    // Made first, so that a search by bare prefix would run into it before the function blur.
    NUR_Function* longer = shader.function("blurred(vf4;");
    NUR_Function* blur = shader.function("blur(vf4;");
    NUR_Function* found = nullptr;
    EXPECT_EQ(NUR_Shader_FindFunctionByName(shader, "blur", &found), 0u);
    EXPECT_EQ(found, blur);
    EXPECT_EQ(NUR_Shader_FindFunctionByName(shader, "blurred(vf4;", &found), 0u);
    EXPECT_EQ(found, longer);
    // blurr is the start of blurred, but no parenthesis follows it there, so it is no match.
    EXPECT_EQ(NUR_Shader_FindFunctionByName(shader, "blurr", &found), TZC_ERR_NOT_FOUND);
    EXPECT_EQ(NUR_Shader_FindFunctionByName(shader, nullptr, &found), TZC_ERR_NOT_FOUND);
    EXPECT_FALSE(NUR_FunctionName_MatchPrefix(nullptr, "blur"));
}

TEST(Shader, NumbersInstructionsThroughAllFunctions) {
    TestShader shader;
    for (const char* name : {"a", "b"}) {
        NUR_Function* function = shader.function(name);
        NUR_Inst* inst;
        EXPECT_EQ(NUR_Function_AddInstruction(function, NUR_OP_NOP, NUR_TYPE_UNKNOWN, &inst),
                  TZC_OK);
        // Put in front though made later, so numbering by order of creation would give the wrong
        // ids.
        EXPECT_EQ(NUR_Function_PrependInstruction(function, NUR_OP_NOP, NUR_TYPE_UNKNOWN, &inst),
                  TZC_OK);
    }
    EXPECT_EQ(NUR_Shader_GetTotalInstCount(shader), 4u);
    EXPECT_EQ(NUR_Shader_RenumberInstIds(shader), 4u);
    uint32_t expected = 0;
    for (NUR_Function* function : tzc::functionsOf(shader)) {
        for (NUR_Inst* inst : tzc::instsOf(function)) EXPECT_EQ(inst->id, expected++);
        // Ids run on from one function to the next: a has 0 and 1 and goes on with 2, b has 2 and
        // 3 and goes on with 4.
        EXPECT_EQ(function->nextInstId, expected);
    }
}

// Both inputs lie side by side: taking one out must not skip the other.
TEST(Shader, DeviceAndViewIndexAreNoInputs) {
    TestShader shader;
    NUR_Symbol* device =
        shader.add(NUR_SYM_VARIABLE, "gl_DeviceIndex", NUR_TYPE_INT, NUR_STORAGE_IN);
    NUR_Symbol* view = shader.add(NUR_SYM_VARIABLE, "gl_ViewIndex", NUR_TYPE_INT, NUR_STORAGE_IN);
    NUR_Symbol* other = shader.add(NUR_SYM_VARIABLE, "v", NUR_TYPE_INT, NUR_STORAGE_IN);
    view->flags |= NUR_SYMFLAG_NEEDS_EXPANSION;
    view->precision = NUR_PRECISION_HIGH;

    NUR_Function* main = shader.function("main");
    NUR_Inst* add;
    ASSERT_EQ(NUR_Function_AddInstruction(main, NUR_OP_ADD, NUR_TYPE_INT, &add), 0u);
    NUR_Operand_SetSymbol(add->src[0], main, device->id);
    NUR_Operand_SetSymbol(add->src[1], main, view->id);
    NUR_Inst* call;
    // The argument of a call sits one level deeper, in a parameter list held by the source
    // operand, so the replacement has to look in there too.
    ASSERT_EQ(NUR_Function_AddInstruction(main, NUR_OP_CALL, NUR_TYPE_VOID, &call), 0u);
    NUR_Parameters* args;
    ASSERT_EQ(NUR_Function_NewParameters(main, 1, &args), 0u);
    NUR_Operand_SetSymbol(args->args[0], main, device->id);
    NUR_Operand* argList;
    ASSERT_EQ(NUR_Function_NewOperand(main, &argList), 0u);
    NUR_Operand_SetParameters(argList, args);
    NUR_Inst_SetSrcNum(call, 1);
    NUR_Inst_SetSource(call, 0, argList);

    ASSERT_EQ(NUR_Shader_LowerDeviceAndViewIndex(shader), 0u);
    EXPECT_THAT(idsOf(shader->attributes), ElementsAre(other->id));
    for (const NUR_Operand* operand : {add->src[0], args->args[0]}) {
        EXPECT_EQ(operand->kind, NUR_OPND_IMMEDIATE);
        EXPECT_EQ(operand->immediate, 0u);
    }
    // The view index stays the same symbol and is turned into a uniform in place, so an operand
    // that points to it needs no change.
    EXPECT_EQ(add->src[1]->symbol, view);
    EXPECT_EQ(view->kind, NUR_SYM_UNIFORM);
    EXPECT_EQ(view->storageClass, NUR_UNIFORM_VIEW_INDEX);
    EXPECT_EQ(view->precision, NUR_PRECISION_HIGH);
    EXPECT_EQ(view->qualifier, NUR_QUALIFIER_CONST);
    EXPECT_FALSE(view->flags & NUR_SYMFLAG_NEEDS_EXPANSION);
    EXPECT_THAT(idsOf(shader->uniforms), ElementsAre(view->id));
    EXPECT_EQ(view->uniform->symbolId, view->id);
    // Lookup by name asks for the kind as well, so it has to follow the change from variable to
    // uniform.
    EXPECT_EQ(NUR_Shader_FindSymbolByName(shader, NUR_SYM_UNIFORM, "gl_ViewIndex"), view);
    EXPECT_EQ(NUR_Shader_FindSymbolByName(shader, NUR_SYM_VARIABLE, "gl_ViewIndex"), nullptr);
}

}  // namespace
