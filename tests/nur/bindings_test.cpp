// The uniforms behind resource bindings, and the invocation index that a compute shader calculates.
#include "nur/res_alloc.h"
#include "nur/symbol/builtin_names.h"
#include "register_machine.h"
#include "tzc/nur/query.h"

namespace tzc::test {
namespace {

// Places symbols at a descriptor set and binding of a fragment shader and asks for the uniforms
// found there.
struct Bindings : testing::Test {
    TestShader shader{NUR_SHADER_FRAGMENT};

    // The symbol comes back writable because some tests change its flags or storage class
    // afterwards. Samplers and images keep the plain uniform kind; only blocks pass another.
    NUR_Symbol* at(uint32_t kind, const char* name, uint32_t typeId, int32_t set, int32_t binding,
                   uint32_t uniformKind = NUR_UNIFORM_PLAIN) {
        NUR_Symbol* symbol = shader.add(kind, name, typeId, uniformKind);
        symbol->descriptorSet = set;
        symbol->binding = binding;
        return symbol;
    }
    // Asks twice, once with room for the result and once with null, and expects the same count, so
    // a caller may count first. The pair has two places, enough for the two halves of a combined
    // descriptor. The order of the result matters to the comparison.
    std::vector<const NUR_Uniform*> find(const TZC_PROG_VK_BINDING& binding, uint32_t mode) {
        NUR_Uniform* pair[2] = {};
        // The descriptor type decides which kind of block address is looked for, so one binding
        // number can give different uniforms for a uniform buffer and a storage buffer.
        const uint32_t count = NUR_Shader_FindUniformByResBinding(
            shader, NUR_ResType_GetBlockAddrUniformKind(binding.type), &binding, mode, pair);
        EXPECT_EQ(
            NUR_Shader_FindUniformByResBinding(
                shader, NUR_ResType_GetBlockAddrUniformKind(binding.type), &binding, mode, nullptr),
            count);
        return {pair, pair + count};
    }
};

TEST_F(Bindings, UniformsOfABinding) {
    const uint32_t arrayId = shader.arrayOf(NUR_TYPE_SAMPLER_2D, 4);
    // The parts of a structure have uniforms of their own.
    at(NUR_SYM_UNIFORM, "whole", shader.structOf("S", {{"s", NUR_TYPE_SAMPLER_2D}}), 1, 2);
    // Shares set 1, binding 2 with "whole", yet the cases expect only this one.
    const NUR_Symbol* single = at(NUR_SYM_SAMPLER, "single", NUR_TYPE_SAMPLER_2D, 1, 2);
    const NUR_Symbol* several = at(NUR_SYM_SAMPLER, "several", arrayId, 1, 3);
    // This and "storage" lie at the same binding and differ in their uniform kind, so the
    // descriptor type alone has to pick the right one.
    const NUR_Symbol* block =
        at(NUR_SYM_UNIFORM, "block", NUR_TYPE_UINT, 1, 4, NUR_UNIFORM_UNIFORM_BLOCK_ADDR);
    const NUR_Symbol* storage =
        at(NUR_SYM_UNIFORM, "storage", NUR_TYPE_UINT_X2, 1, 4, NUR_UNIFORM_STORAGE_BLOCK_ADDR);
    const NUR_Symbol* image = at(NUR_SYM_IMAGE, "image", NUR_TYPE_IMAGE_2D, 1, 5);
    NUR_Symbol* sampler = at(NUR_SYM_SAMPLER, "sampler", NUR_TYPE_SAMPLER_2D, 1, 5);
    // Of the two symbols at binding 5 only the sampler gets this flag here. The NAMED case expects
    // the sampler and the UNNAMED case the image.
    sampler->flags2 |= NUR_SYMFLAG2_FUNC_STATIC;

    using Found = std::vector<const NUR_Uniform*>;
    // A binding is written as type, set, binding and array size. "several" has 4 elements, so a
    // size of 4 finds it and a size of 3 finds nothing.
    struct {
        TZC_PROG_VK_BINDING binding;
        uint32_t mode;
        Found found;
    } const cases[] = {
        {{TZC_DESCRIPTOR_SAMPLER, 1, 2, 1}, NUR_RESBINDING_ALL, {single->uniform}},
        // a shader may name fewer elements than there are, but not more
        {{TZC_DESCRIPTOR_SAMPLER, 1, 2, 4}, NUR_RESBINDING_ALL, {single->uniform}},
        {{TZC_DESCRIPTOR_SAMPLER, 1, 3, 4}, NUR_RESBINDING_ALL, {several->uniform}},
        {{TZC_DESCRIPTOR_SAMPLER, 1, 3, 3}, NUR_RESBINDING_ALL, {}},
        {{TZC_DESCRIPTOR_UNIFORM_BUFFER_DYNAMIC, 1, 4, 1}, NUR_RESBINDING_ALL, {block->uniform}},
        {{TZC_DESCRIPTOR_STORAGE_BUFFER, 1, 4, 1}, NUR_RESBINDING_ALL, {storage->uniform}},
        // a combined one has two halves, the sampler first
        {{TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER, 1, 5, 1},
         NUR_RESBINDING_ALL,
         {sampler->uniform, image->uniform}},
        {{TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER, 1, 5, 1},
         NUR_RESBINDING_NAMED,
         {sampler->uniform}},
        {{TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER, 1, 5, 1},
         NUR_RESBINDING_UNNAMED,
         {image->uniform}},
        {{TZC_DESCRIPTOR_SAMPLED_IMAGE, 1, 5, 1}, NUR_RESBINDING_ALL, {image->uniform}},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(find(c.binding, c.mode), c.found)
            << "type " << c.binding.type << " binding " << c.binding.binding << " mode " << c.mode;
    }
}

// texture(sampler2D(image, sampler)), where the layout has a combined descriptor for the image.
TEST_F(Bindings, CombinedForSeparateImageAndSampler) {
    // The combined sampler and the image share set 0, binding 7, while the separate sampler lies
    // at binding 8.
    NUR_Symbol* combined = at(NUR_SYM_SAMPLER, "combined", NUR_TYPE_SAMPLER_2D, 0, 7);
    combined->flags2 |= NUR_SYMFLAG2_FUNC_STATIC;
    NUR_Symbol* image = at(NUR_SYM_IMAGE, "image", NUR_TYPE_IMAGE_2D, 0, 7);
    NUR_Symbol* sampler = at(NUR_SYM_SAMPLER, "sampler", NUR_TYPE_SAMPLER, 0, 8);
    NUR_Symbol* both = at(NUR_SYM_SAMPLER, "both", NUR_TYPE_SAMPLER_2D, 0, 9);
    both->storageClass = NUR_UNIFORM_SAMPLED_IMAGE;
    both->samplerId = sampler->id;
    // The sampler is a symbol of the shader itself, so no function goes with its id.
    both->samplerFunctionId = NUR_NONE;
    both->imageId = image->id;
    // Everything below rests on these two links, so the test stops if either is wrong.
    ASSERT_EQ(NUR_Symbol_GetSeparateImage(shader, both), image);
    ASSERT_EQ(NUR_Symbol_GetSeparateSampler(shader, both), sampler);

    // The layout points at this array, so a later change of an entry is seen through it.
    TZC_PROG_VK_BINDING bindings[] = {{TZC_DESCRIPTOR_SAMPLER, 0, 8, 1},
                                      {TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER, 0, 7, 1}};
    const TZC_SHADER_RESOURCE_LAYOUT layout = {.bindingCount = 2, .bindings = bindings};
    const auto find = [&](const TZC_SHADER_RESOURCE_LAYOUT* in) {
        return NUR_Shader_FindCombinedImageSamplerUniform(in, shader, both);
    };
    EXPECT_EQ(find(&layout), combined->uniform);
    // With neither a layout nor an allocation in the shader there is nothing to search.
    EXPECT_EQ(find(nullptr), nullptr);
    // As long as the shader has no allocation, the answer is the separate sampler.
    EXPECT_EQ(NUR_Shader_GetSamplerSymbolForResource(shader, both), sampler);

    TZC_RES_BINDING_ALLOC entries[2] = {};
    // The entries take copies of the bindings, so later changes to the array reach the layout but
    // not the allocation.
    for (uint32_t i = 0; i < 2; ++i) entries[i].binding = bindings[i];
    TZC_SHADER_RES_ALLOC alloc = {.bindingCount = 2, .bindings = entries};
    shader->resAlloc = &alloc;
    // Without a layout the search falls back on the allocation of the shader.
    EXPECT_EQ(find(nullptr), combined->uniform);
    EXPECT_EQ(NUR_Shader_GetSamplerSymbolForResource(shader, both), combined);

    // The allocation still holds a combined descriptor here, yet nothing is found: a layout that
    // is passed in goes before it.
    bindings[1].type = TZC_DESCRIPTOR_SAMPLED_IMAGE;
    EXPECT_EQ(find(&layout), nullptr);
    bindings[1].type = TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER;
    // Both lie there, or the texture alone.
    image->flags2 ^= NUR_SYMFLAG2_FUNC_STATIC;
    EXPECT_EQ(find(&layout), combined->uniform);
    // The flag is now on the image and off the combined sampler, which is then no longer found.
    combined->flags2 ^= NUR_SYMFLAG2_FUNC_STATIC;
    EXPECT_EQ(find(&layout), nullptr);
    EXPECT_EQ(NUR_Shader_GetSamplerSymbolForResource(shader, both), sampler);
    // Toggles both flags back, so that the last check differs from the first in the binding alone.
    for (NUR_Symbol* symbol : {image, combined}) symbol->flags2 ^= NUR_SYMFLAG2_FUNC_STATIC;

    sampler->binding = 7;  // now both halves are at one binding
    EXPECT_EQ(find(&layout), nullptr);
    // The allocation lives in this test body and the shader in the fixture, which outlives it, so
    // the pointer must not stay.
    shader->resAlloc = nullptr;
}

// A compute shader with the invocation index as an input, whose code is run on a register machine.
// The initialiser of the index calls input(), which needs the shader, so the shader has to be
// declared first.
struct InvocationIndex : testing::Test {
    TestShader shader{NUR_SHADER_COMPUTE};
    NUR_Function* function = shader.function("main");
    NUR_Symbol* index = input(NUR_NAME_GL_LOCAL_INVOCATION_INDEX, NUR_TYPE_UINT);

    InvocationIndex() {
        // Three different sizes give each coordinate its own weight: x counts 1, y counts 8 and z
        // counts 8 * 4 = 32.
        const uint32_t size[] = {8, 4, 2};
        std::copy(size, size + 3, shader->layout.compute.groupSize);
    }
    NUR_Symbol* input(uint32_t nameId, uint32_t typeId) {
        NUR_Symbol* made = NUR_Shader_AddInput(shader, typeId, 0, nameId);
        made->flags |= NUR_SYMFLAG_STATICALLY_USED;
        return made;
    }
    // Looked up at each use, because the fixture does not add this input; the generator does.
    NUR_Symbol* invocationId() {
        return NUR_Shader_FindSymbolByNameId(shader, NUR_SYM_VARIABLE,
                                             NUR_NAME_GL_LOCAL_INVOCATION_ID);
    }
    uint32_t run() {
        RegisterMachine machine(shader);
        // The fourth component has no part in the index; 99 would show in the sum if it were read.
        machine.at(invocationId()) = {3, 2, 1, 99};
        machine.run(function);
        return machine.at(index)[0];
    }
};

TEST_F(InvocationIndex, CountsThroughTheGroup) {
    // An instruction that is there already shows where the generated code goes.
    NUR_Inst* first;
    ASSERT_EQ(NUR_Function_AddInstruction(function, NUR_OP_MOV, NUR_TYPE_UINT, &first), 0u);
    const NUR_Symbol* temp = shader.add(NUR_SYM_VARIABLE, "t", NUR_TYPE_UINT, NUR_STORAGE_GLOBAL);
    NUR_Operand_SetSymbol(first->dest, function, temp->id);
    NUR_Operand_SetImmediateUint(first->src[0], 1);

    // With no instruction to go before, the code goes to the start of the function. The 0 at the
    // end leaves the new input at location -1; the next test passes 1 and gets a real location.
    ASSERT_EQ(NUR_Shader_GenLocalInvocationIndex(shader, function, index, nullptr, 0), 0u);
    EXPECT_EQ(run(), 3u + 2 * 8 + 1 * 8 * 4);
    EXPECT_EQ(lastInst(function), first);
    // The index is now calculated, so it must no longer count as an enabled or used input.
    EXPECT_EQ(index->flags & (NUR_SYMFLAG_ENABLED | NUR_SYMFLAG_STATICALLY_USED), 0u);
    EXPECT_TRUE(index->flags & NUR_SYMFLAG_UNUSED);
    EXPECT_EQ(invocationId()->storageClass, uint32_t{NUR_STORAGE_IN});
    EXPECT_EQ(invocationId()->location, -1);
}

TEST_F(InvocationIndex, KeepsTheRegisterAndFindsALocation) {
    // The index has its register before the code is generated, and must keep it, since other code
    // may refer to it.
    giveRegisters(shader, index);
    index->location = 9;  // of no matter: the index is no input any more
    // Three vectors from location 2 take 2, 3 and 4, so the next free location is 5.
    input(shader.name("in"), shader.arrayOf(NUR_TYPE_FLOAT_X4, 3))->location = 2;
    NUR_Inst* end;
    ASSERT_EQ(NUR_Function_AddInstruction(function, NUR_OP_MOV, NUR_TYPE_UINT, &end), 0u);
    NUR_Operand_SetSymbol(end->dest, function, index->id);
    // Only y is written, so the x that run() reads is still the generated value.
    NUR_Operand_SetEnable(end->dest, NUR_ENABLE_Y);
    NUR_Operand_SetSymbol(end->src[0], function, index->id);
    const uint32_t reg = index->firstVirReg;

    // The code goes before this instruction, which therefore stays the last.
    ASSERT_EQ(NUR_Shader_GenLocalInvocationIndex(shader, function, index, end, 1), 0u);
    // 3 + 2 * 8 + 1 * 32 = 51.
    EXPECT_EQ(run(), 51u);
    EXPECT_EQ(index->firstVirReg, reg);
    EXPECT_EQ(invocationId()->location, 5);
    EXPECT_EQ(lastInst(function), end);

    // the input is there now
    const uint32_t inputs = shader->attributes.count;
    // A second call has to reuse the invocation id and not add another input.
    ASSERT_EQ(NUR_Shader_GenLocalInvocationIndex(shader, function, index, end, 1), 0u);
    EXPECT_EQ(shader->attributes.count, inputs);
}

}  // namespace
}  // namespace tzc::test
