// Legacy shaders as bytes, and their copies.
#include <gmock/gmock.h>

#include <random>

#include "bed/chip.h"
#include "bed/legacy/checker.h"
#include "bed/legacy/eval.h"
#include "bed/legacy/random.h"
#include "bed/results.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "legacy/shader/use_loaded.h"
#include "tzc/hints.h"

using namespace testing;
using namespace tzc;

namespace {

// Each test builds its shaders afresh and works on the chip that SetUp selects, so the damage one
// test does never reaches the next. A test that needs another chip calls useChip again in its
// body, as the one on damaged images does.
class LegacyBinary : public Test {
    void SetUp() override { useChip(); }
};

// Copies the bytes out instead of casting a pointer, since records are packed and fields can lie
// at odd places: the location of the first uniform below is at byte 74, which is no multiple of
// four. Nothing checks the range, so offset + sizeof(Value) must not exceed the size of the image.
template <class Value>
Value at(const std::string& image, size_t offset) {
    Value value;
    std::memcpy(&value, image.data() + offset, sizeof value);
    return value;
}

// The same program after one of its kernels has been picked by name. Each call makes a new shader,
// so callers may change theirs, and two calls can stand for the same input.
LegacyShaderPtr loadedKernel() {
    LegacyShaderPtr shader = richKernelProgram();
    require(ztSHADER_LoadKernel(shader.get(), "first"));
    return shader;
}

TEST_F(LegacyBinary, RecordsHaveTheirStoredSizesAndPlaces) {
    // Saves the head alone and with one more declaration. What both images share cancels out, so
    // the difference is the cost of that declaration: its record, its name and what hangs on it.
    // The head has to parse without the addition.
    const auto growth = [](const std::string& head, const std::string& more) {
        return saveLegacy(parseLegacy(head + "\n" + more).get()).size() -
               saveLegacy(parseLegacy(head).get()).size();
    };
    // Header, sampler index, seven counts, side values, layout, and the sections behind it.
    EXPECT_EQ(saveLegacy(parseLegacy("vertex").get()).size(),
              36 + 4 + 16 + 4 + 28 + 4 + 4 + 14 + 4 + 4 + 4);
    EXPECT_EQ(growth("vertex", "attribute float abc"), 28 + 4 + 2);
    EXPECT_EQ(growth("vertex", "uniform float ab[3]"), 134 + 4 + 2 + 2);
    EXPECT_EQ(growth("vertex", "output float4 gl_Position = t1"), 36 + 2);
    EXPECT_EQ(growth("vertex", "variable float ab = t1"), 32 + 2 + 4);
    // A block brings more than its own record. The first 134 + 2 bytes are what a uniform record
    // and a name of two letters take, and only the rest, 22 + 2 here, belongs to the block itself.
    EXPECT_EQ(growth("vertex\nuniform int a", "uniformblock ab"), 134 + 2 + 22 + 2);
    EXPECT_EQ(growth("vertex\nuniform int a\nvariable int b = i1", "storageblock ab"),
              134 + 2 + 24 + 2);
    // The last 36 bytes are the one instruction in the body, RET. The same size is used further
    // down to find the last instruction of an image.
    EXPECT_EQ(growth("vertex", "function ab(in t1) {\nRET\n}"), 42 + 2 + 12 + 36);
    EXPECT_EQ(growth("kernels", "variable float ab = t1"), 40 + 2);
    EXPECT_EQ(growth("kernels", "kernel ab(int cd = i1.x) size(1, 1, 1)"),
              54 + 2 + 12 + 132 + 8 + 12);

    // A location and an offset with different values, so that a swap of the two fields would show.
    const std::string image =
        saveLegacy(parseLegacy("fragment\nuniform int2 u location(7) offset(12)").get());
    // The length of 8 has to be given, because the text holds zero bytes and would otherwise end
    // after "SHDR". The last byte, 0x27, is 39, the version number that the test of the header
    // expects as the current one.
    EXPECT_EQ(image.substr(0, 8), std::string("SHDR\0\0\x01\x27", 8));
    // The size field counts what follows the header of 36 bytes, not the whole image. Tests that
    // cut or shorten an image must rewrite it, or the reader refuses the size before it gets to
    // the contents.
    EXPECT_EQ(at<uint32_t>(image, 32), image.size() - 36);
    // This comes to 46, and the record is 134 bytes long, so the name begins at byte 180. The
    // place holds only for this little shader, which has nothing else declared before its uniform.
    constexpr size_t kUniform = 36 + 4 + 4 + 2;
    EXPECT_EQ(at<uint16_t>(image, kUniform), ztTYPE_INT_X2);
    EXPECT_EQ(at<uint32_t>(image, kUniform + 28), 7);
    EXPECT_EQ(at<uint32_t>(image, kUniform + 44), 12);
    EXPECT_EQ(at<int16_t>(image, kUniform + 122), -1);
    EXPECT_EQ(image[kUniform + 134], 'u');

    const std::string code =
        saveLegacy(parseLegacy("vertex\nADD.SAT.RTZ i5[i2.y].xz, -t3.mp.w, 0x12345").get());
    // Counts from the end: 36 bytes for the only instruction, and behind it the 26 bytes that the
    // sections after the code take when they are empty, which are the last terms, 14 + 4 + 4 + 4,
    // of the sum for the bare vertex shader.
    const size_t inst = code.size() - 26 - 36;
    EXPECT_EQ(at<uint64_t>(code, inst), 0x0001'0000'0002'0907);
    // The 5 in the low four bits is the mask for .xz, with 1 for x and 4 for z. It only happens to
    // equal the number of the register i5.
    EXPECT_EQ(at<uint32_t>(code, inst + 8), 5 | 2 << 4 | 3 << 7 | 1 << 15);
    // A swizzle takes two bits for each of four components. The source reads w everywhere, which
    // is 3 four times, hence 0xff.
    EXPECT_EQ(at<uint32_t>(code, inst + 16), 1 | 0xff << 10 | 2 << 18 | 1 << 21);
    // The immediate 0x12345 is split: this word has 0x2345, and the 0x10000 that is left over does
    // not appear in it.
    EXPECT_EQ(at<uint32_t>(code, inst + 28), 0x2345);
}

TEST_F(LegacyBinary, RichShadersComeBack) {
    for (const auto make : {richVertexShader, richKernelProgram, loadedKernel}) {
        const LegacyShaderPtr shader = make();
        const std::string image = saveLegacy(shader.get());
        const LegacyShaderPtr loaded = loadLegacy(image);
        ASSERT_TRUE(loaded);
        EXPECT_THAT(checkShader(loaded.get()), IsEmpty());
        // Saving what was loaded must give the same bytes, which is stricter than comparing dumps:
        // a field that no dump prints would still show here.
        EXPECT_EQ(saveLegacy(loaded.get()), image);
        EXPECT_EQ(dumpCode(loaded.get()), dumpCode(shader.get()));
    }
    const LegacyShaderPtr vertex = loadLegacy(saveLegacy(richVertexShader().get()));
    // The source text travels in the image, but not in plain form. The loaded shader has it again,
    // while the bytes saved from that shader do not contain "main".
    EXPECT_STREQ(vertex->source, "void main()");
    EXPECT_THAT(saveLegacy(vertex.get()), Not(HasSubstr("main")));
    // Pointers cannot be stored, so the loader has to rebuild them. The varying must point at the
    // output of the loaded shader itself, not merely at one that looks alike.
    EXPECT_EQ(vertex->feedbackVaryings[0].output, vertex->outputs[2]);
    EXPECT_EQ(vertex->outputs[2]->arrayIndex, 1);
    EXPECT_TRUE(vertex->ioBlocks[0]->description.isOutput);
    EXPECT_EQ(vertex->variables[0]->linkedIndex, -1);

    const LegacyShaderPtr kernel = loadLegacy(saveLegacy(loadedKernel().get()));
    EXPECT_EQ(difference(behaviourOf(loadedKernel().get()), kernel.get()), "");
    // A kernel argument is also in the list of uniforms of the program. Both ways must lead to one
    // object, or a value set through one would not be seen through the other.
    EXPECT_EQ(kernel->currentKernelFunction->uniformArguments[1], kernel->uniforms[1]);
    EXPECT_THAT(kernel->layout.compute.localSize, ElementsAre(8, 8, 1));
    // After loading, each uniform counts as used over its whole array.
    for (const ztUNIFORM* uniform : uniformsOf(kernel.get()))
        EXPECT_EQ(uniform->usedArraySize, uniform->arrayLength) << uniform->name;
    EXPECT_EQ(kernel->variableCount, 1);
    EXPECT_TRUE(kernel->debugInfo);
}

// Even if the shader leaves numbers to arguments, they may begin at 0. Two slots are empty here.
TEST_F(LegacyBinary, LinksBetweenUniformsLeadToTheSlotsThatTheyComeBackTo) {
    const LegacyShaderPtr shader = loadedKernel();
    // Without the flag the shader counts as a program from which no kernel was picked, though its
    // contents are still those of the picked one. The braces make the constant unsigned before ~
    // inverts it, so no signed value is mixed into the mask.
    shader->flags &= ~uint32_t{ztSHADER_FLAG_LOADED_KERNEL};
    for (const uint32_t room : {0, 4}) {
        shader->maxKernelFunctionArgs = room;
        const LegacyShaderPtr loaded = loadLegacy(saveLegacy(shader.get()));
        ASSERT_TRUE(loaded) << room;
        for (const ztUNIFORM* uniform : uniformsOf(shader.get())) {
            // The index of the saved uniform is used as the slot in the loaded shader. firstChild
            // and nextSibling are such slot numbers, so if uniforms moved while the links stayed
            // as they were, the links would lead to other uniforms.
            const ztUNIFORM* copy = loaded->uniforms[uniform->index];
            ASSERT_TRUE(copy) << room;
            EXPECT_EQ(copy->firstChild, uniform->firstChild) << room << uniform->name;
            EXPECT_EQ(copy->nextSibling, uniform->nextSibling) << room << uniform->name;
        }
    }
}

TEST_F(LegacyBinary, RandomShadersDoTheSameWhenLoadedOrCopied) {
    // The seed also picks the kind of shader: type runs through 1 to 4, and packing is off for
    // each third seed. Seed 3 gives type 4 without packing, seed 8 gives type 1 with packing.
    // Twelve seeds in a row meet each pair once.
    for (const uint32_t seed : seeds(30)) {
        LegacyShaderPtr shader =
            makeRandomLegacy(seed, {.type = 1 + seed % 4, .isPacked = seed % 3 != 0});
        // Taken before anything else happens to the shader, because the variable is given the copy
        // later and the original is gone by then.
        const Behaviour before = behaviourOf(shader.get(), 2);
        const LegacyShaderPtr loaded = loadLegacy(saveLegacy(shader.get()));
        ASSERT_TRUE(loaded) << seed;
        ASSERT_EQ(difference(before, loaded.get()), "") << seed;
        if (shader->type == ztSHADER_TYPE_CL) continue;
        // The copy is made first, and only then does the assignment release the source. What
        // follows therefore also fails if the copy still leans on memory of the original.
        shader = copyLegacy(shader.get());
        ASSERT_EQ(difference(before, shader.get()), "") << seed;
        ASSERT_EQ(dumpShader(shader.get()), before.text) << seed;
    }
}

TEST_F(LegacyBinary, ACopyOutlivesItsSource) {
    LegacyShaderPtr shader = richVertexShader();
    uint32_t count;
    // The count is not read afterwards. The members of this block are looked up by name in the
    // copy at the end of the test.
    require(ztSHADER_GetUniformBlockUniformCount(shader.get(), shader->uniformBlocks[0], &count));
    // A pointer from one uniform to another. The copy has to turn it into a pointer to its own
    // uniform, since the old one dies with the source.
    shader->uniforms[0]->addressChainNext = shader->uniforms[1];
    shader->functions[0]->codeLength = 0;  // as if its body were still to come
    // Opens the function again, so that the shader is copied in the middle of being built. The
    // current function and the label that belongs to it must then lead to the function of the
    // copy.
    require(ztSHADER_BeginFunction(shader.get(), shader->functions[0]));
    require(ztSHADER_AddTypeNameBuffer(shader.get(), 5, "Name"));
    const std::string text = dumpShader(shader.get());
    // What a feedback captures is not copied.
    const uint32_t captured = std::exchange(shader->feedbackVaryingCount, 0);
    // The image to compare with is saved as if there were no feedback. The count is put back right
    // after, so that the source does have varyings while it is copied, and the copy is seen to
    // leave them out.
    shader->feedbackBufferMode = 0;
    const std::string image = saveLegacy(shader.get());
    shader->feedbackVaryingCount = captured;
    shader = copyLegacy(shader.get());
    EXPECT_EQ(dumpShader(shader.get()), text);
    // Compared inside EXPECT_TRUE, so that a failure does not print two whole binary images.
    EXPECT_TRUE(saveLegacy(shader.get()) == image);
    EXPECT_STREQ(shader->uniformBlocks[0]->members[1]->name, "count");
    EXPECT_EQ(shader->uniforms[0]->addressChainNext, shader->uniforms[1]);
    EXPECT_EQ(shader->currentFunction, shader->functions[0]);
    EXPECT_EQ(shader->labels[31]->function, shader->functions[0]);
    EXPECT_EQ(shader->functionLabelCount, 1);
    EXPECT_STREQ(shader->typeNameBuffer, "Name");
    // For a built-in variable nameLength holds the number of the built-in instead of a length.
    // Code that copies names must not take it for a count of bytes.
    EXPECT_EQ(shader->functions[0]->localVariables[0]->nameLength, ztBUILTIN_VERTEX_ID);
}

TEST_F(LegacyBinary, AUsedShaderKeepsNothingOfWhatItWas) {
    for (const auto make : {richVertexShader, richKernelProgram, loadedKernel}) {
        const LegacyShaderPtr loaded = make(), copied = make();
        // Neither plain shader below has feedback, so a mode that survives loading or copying
        // would show up in the saved bytes.
        loaded->feedbackBufferMode = copied->feedbackBufferMode = ztFEEDBACK_SEPARATE;
        const bool isKernel = loaded->type == ztSHADER_TYPE_CL;
        // The replacement is of the same kind as the used shader, because the loader refuses an
        // image whose type differs from that of the shader it fills.
        const LegacyShaderPtr plain = parseLegacy(isKernel ? "kernels\nNOP" : "vertex\nNOP");
        const std::string image = saveLegacy(plain.get());
        require(
            (isKernel ? ztSHADER_LoadEx : ztSHADER_Load)(loaded.get(), image.data(), image.size()));
        EXPECT_TRUE(saveLegacy(loaded.get()) == image);
        require(ztSHADER_Copy(copied.get(), plain.get()));
        // The yardstick is a copy into a new shader, not the image of the source. What copying
        // itself leaves out is then the same on both sides, and only leftovers of the target can
        // make a difference.
        EXPECT_TRUE(saveLegacy(copied.get()) == saveLegacy(copyLegacy(plain.get()).get()));
    }
}

TEST_F(LegacyBinary, ListsComeBackInReverse) {
    const LegacyShaderPtr shader = newShader(ztSHADER_TYPE_VERTEX);
    for (const uint32_t number : {3, 2, 1})
        require(ztSHADER_InsertList(shader.get(), &shader->codeIndexLists[1], number, number + 10,
                                    number + 20));
    // The pointers are taken by reference because each owns its shader. The temporary list that
    // holds them lives until the loop ends.
    for (const LegacyShaderPtr& kept :
         {loadLegacy(saveLegacy(shader.get())), copyLegacy(shader.get())}) {
        std::vector<uint32_t> words;
        // Each node gives three words, its number and then the number plus 10 and plus 20, so node
        // 3 reads 3, 13, 23. This way a node whose data went to another one is noticed as well.
        for (const ztINDEX_LIST* node = kept->codeIndexLists[1]; node; node = node->next)
            words.insert(words.end(), {node->index, node->data[0], node->data[1]});
        EXPECT_THAT(words, ElementsAre(3, 13, 23, 2, 12, 22, 1, 11, 21));
    }
}

TEST_F(LegacyBinary, WhatFollowsAnEmptySlotIsRenumbered) {
    // The first attribute, uniform and output are the ones removed below, so each reference in the
    // code names something behind a gap. output(1), for example, is the slot of "kept". Two
    // outputs stay behind the gap, so that mixing them up changes the result.
    const LegacyShaderPtr shader = parseLegacy(R"(fragment
        attribute float4 gone
        attribute float4 color
        uniform float4 dropped
        uniform struct s { float4 a  float4 b }
        uniformblock Lights size(16) { float4 sun offset(0) }
        output float4 unread = t1
        output float4 kept = t2
        output float4 twin = t3
        LOAD t4, Lights.x, 0
        ADD t5, t4, "s.a"[1]
        MUL t2, t5, color
        MOV t3, output(1))");
    (void)ztoOS_Free(nullptr, std::exchange(shader->attributes[0], nullptr));
    (void)ztoOS_Free(nullptr, std::exchange(shader->uniforms[0], nullptr));
    (void)ztoOS_Free(nullptr, std::exchange(shader->outputs[0], nullptr));
    // What the driver computes when it loads the shader names uniforms too.
    require(ztoOS_Allocate(nullptr, sizeof shader->code[1],
                           reinterpret_cast<void**>(&shader->ltcExpressions)));
    // Borrows the ADD from the code, since its second source already names a uniform behind the
    // gap. Its first source is a temporary, so it is overwritten with the second, and the target
    // becomes constant 0, the only one that a count of 1 allows.
    ztSL_INSTRUCTION& expression = shader->ltcExpressions[0] = shader->code[1];
    expression.target.index = 0;
    expression.source[0] = expression.source[1];
    shader->ltcInstructionCount = 1;
    const LegacyShaderPtr loaded = loadLegacy(saveLegacy(shader.get()));
    ASSERT_TRUE(loaded);
    EXPECT_EQ(difference(behaviourOf(shader.get()), loaded.get()), "");
    // The gap among the attributes is kept: color does not move down into slot 0.
    EXPECT_EQ(loaded->attributes[0], nullptr);
    ASSERT_EQ(loaded->ltcInstructionCount, 1);
    // The numbers are compared with each other and not with a fixed value. Wherever the uniform
    // went, the code and the expression must have followed it alike.
    EXPECT_EQ(loaded->ltcExpressions[0].source[1].index, loaded->code[1].source[1].index);
}

// A function that nobody calls any more may still name what the linker has dropped.
TEST_F(LegacyBinary, DeadCodeMayReadWhatIsGone) {
    const LegacyShaderPtr shader = parseLegacy(
        "fragment\nuniform float4 gone\nuniform float4 kept\noutput float4 unread = t5\n"
        "output float4 o = t1\nMOV t1, kept\nRET\nfunction f(out t2) {\nADD t2, gone, kept\n"
        "ADD t2, output(0), t2\nRET\n}");
    (void)ztoOS_Free(nullptr, std::exchange(shader->uniforms[0], nullptr));
    (void)ztoOS_Free(nullptr, std::exchange(shader->outputs[0], nullptr));
    // The main code returns before f and does not call it, so the two ADDs never run. Saving must
    // still cope with operands whose slot is null, and loading must not refuse them as it refuses
    // other numbers that lead nowhere.
    const LegacyShaderPtr loaded = loadLegacy(saveLegacy(shader.get()));
    ASSERT_TRUE(loaded);
    EXPECT_EQ(difference(behaviourOf(shader.get(), 2), loaded.get()), "");
}

// Marks the attribute and the output as members of block 0 but adds no such block. The first test
// below adds it, where it gets index 0, and the second leaves it out.
LegacyShaderPtr shaderOfBlockMembers() {
    LegacyShaderPtr shader =
        parseLegacy("fragment\nattribute float4 a\noutput float4 o = t1\nMOV t1, a");
    shader->attributes[0]->flags |= ztATTRIBUTE_FLAG_BLOCK_MEMBER;
    shader->outputs[0]->flags |= ztOUTPUT_FLAG_BLOCK_MEMBER;
    shader->attributes[0]->ioBlockIndex = shader->outputs[0]->ioBlockIndex = 0;
    return shader;
}

// An image has blocks only beside variables.
TEST_F(LegacyBinary, BlocksNeedNoVariableOfTheShader) {
    const LegacyShaderPtr shader = shaderOfBlockMembers();
    const ztDESCRIPTION description{.prevBlock = -1};
    ztIO_BLOCK* block;
    require(ztSHADER_AddIoBlock(shader.get(), "Block", "b", &description, 0, &block));
    const std::string image = saveLegacy(shader.get());
    const LegacyShaderPtr loaded = loadLegacy(image);
    ASSERT_TRUE(loaded);
    ASSERT_EQ(loaded->ioBlockCount, 1u);
    EXPECT_EQ(loaded->attributes[0]->ioBlockIndex, 0);
    EXPECT_EQ(loaded->outputs[0]->ioBlockIndex, 0);
    EXPECT_EQ(difference(behaviourOf(shader.get(), 2), loaded.get()), "");
    // A second round must not make the image grow, as it would if each save added something more
    // for the sake of the block. Only the sizes are compared here, not the bytes.
    EXPECT_EQ(saveLegacy(loaded.get()).size(), image.size());
}

TEST_F(LegacyBinary, VaryingsWithoutTheirBlockStandAlone) {
    const LegacyShaderPtr shader = shaderOfBlockMembers();
    const LegacyShaderPtr loaded = loadLegacy(saveLegacy(shader.get()));
    EXPECT_EQ(loaded->ioBlockCount, 0);
    // Index 0 would name a block that does not exist. The loader does not refuse it but cuts the
    // tie, and it clears the flag along with the index so that the two agree.
    EXPECT_EQ(loaded->attributes[0]->ioBlockIndex, -1);
    EXPECT_EQ(loaded->outputs[0]->ioBlockIndex, -1);
    EXPECT_FALSE(loaded->attributes[0]->flags & ztATTRIBUTE_FLAG_BLOCK_MEMBER);
    EXPECT_FALSE(loaded->outputs[0]->flags & ztOUTPUT_FLAG_BLOCK_MEMBER);
}

// The linker drops outputs that nobody reads.
TEST_F(LegacyBinary, ABlockBeginsWithTheFirstOutputThatIsLeft) {
    // The variable is there because blocks are stored only beside variables. The outputs none, a
    // and b take the slots 0, 1 and 2.
    const LegacyShaderPtr shader = parseLegacy(
        "vertex\nvariable int v = i9\noutput float4 none = t1\noutput float4 a = t2\n"
        "output float4 b = t3\nMOV t3, 1.0");
    ztDESCRIPTION description{};
    description.prevBlock = -1;
    description.isOutput = true;
    for (const auto& [name, first] : {std::pair{"Gone", 0}, {"Block", 1}}) {
        ztIO_BLOCK* block;
        require(ztSHADER_AddIoBlock(shader.get(), name, "", &description, 0, &block));
        block->description.firstMember = first;
        // With first = 0 the bound is 1, so "Gone" gets output 0 alone. With first = 1 it is 3, so
        // "Block" gets 1 and 2. Once 0 and 1 are freed, the first block has no member left and the
        // second has only b.
        for (int32_t member = first; member < 1 + 2 * first; ++member)
            shader->outputs[member]->ioBlockIndex = block->index;
    }
    for (const int32_t gone : {0, 1})
        (void)ztoOS_Free(nullptr, std::exchange(shader->outputs[gone], nullptr));
    const LegacyShaderPtr loaded = loadLegacy(saveLegacy(shader.get()));
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->ioBlocks[0]->description.firstMember, -1);
    // The slot of b in the loaded shader is left open, so it is checked by name. The check for -1
    // has to come first, as the number is used as an index.
    const int32_t first = loaded->ioBlocks[1]->description.firstMember;
    ASSERT_GE(first, 0);
    EXPECT_STREQ(loaded->outputs[first]->name, "b");
}

TEST_F(LegacyBinary, AProgramFindsItsConstantBlockAgain) {
    // The block is declared second on purpose: an index that stayed at 0 would name the block a.
    const LegacyShaderPtr loaded = loadLegacy(saveLegacy(
        parseLegacy("kernels\nuniformblock a { int x }\nuniformblock #ConstantUBO { int y }\nNOP")
            .get()));
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->constantUboIndex, 1);
}

TEST_F(LegacyBinary, ALoadedShaderHasTheLocationsAndAddressesOfTheSavedOne) {
    const LegacyShaderPtr shader = newShader(ztSHADER_TYPE_VERTEX);
    for (const char* name : {"a", "b"})
        require(ztSHADER_AddAttribute(shader.get(), name, ztTYPE_FLOAT, 1, 0, 0, 0, nullptr));
    for (const int32_t location : {7, 3})  // a driver may change its mind
        require(ztSHADER_SetAttrLocationByDriver(shader.get(), "b", location));
    require(ztSHADER_SetAttrLocationByDriver(shader.get(), "a", 5));
    ztUNIFORM* uniform;
    require(ztSHADER_AddUniform(shader.get(), "u", ztTYPE_FLOAT, 1, 0, &uniform));
    // Register 3 of 16 bytes each plus 8 bytes is address 56. With the vertex base of 100 the
    // upload must go to 156; the fragment base would give 956, so a wrong stage is noticed too.
    uniform->physical = 3;
    uniform->address = 3 * 16 + 8;
    uniform->usedArraySize = 1;

    const LegacyShaderPtr loaded = loadLegacy(saveLegacy(shader.get()));
    EXPECT_EQ(loaded->attributes[0]->location, 5);
    EXPECT_EQ(loaded->attributes[1]->location, 3);
    const ztHINTS hints = {.vsConstAddress = 100, .psConstAddress = {900}};
    const float value = 1;
    require(ztUNIFORM_SetValueF_Ex(loaded->uniforms[0], 1, &hints, &value));
    EXPECT_THAT(hepTestTakeUploads(), ElementsAre(Field(&HepTestUpload::address, 156)));
}

TEST_F(LegacyBinary, TheWriterRefusesWhatDoesNotFit) {
    const LegacyShaderPtr shader = richKernelProgram();
    // On the way in, size is the room in the buffer. When that is too small, the call fails but
    // leaves the needed size there, so a caller can allocate and try again.
    uint32_t size = 10;
    char buffer[10];
    hepTestCaptureConsole();
    EXPECT_EQ(ztSHADER_SaveEx(shader.get(), buffer, &size), ztSTATUS_BUFFER_TOO_SMALL);
    EXPECT_THAT(hepTestTakeConsole(), HasSubstr("bytes, and 10 fit"));
    EXPECT_EQ(size, saveLegacy(shader.get()).size());
    // One more than 16 bits can hold. The writer refuses even when, as here, it is given no buffer
    // and asked only for the size.
    shader->privateMemorySize = 0x10000;
    EXPECT_EQ(ztSHADER_SaveEx(shader.get(), nullptr, &size), ztSTATUS_INVALID_DATA);
    // The name has 32768 characters, one more than the largest signed 16-bit number.
    require(ztSHADER_AddVariable(shader.get(), std::string(0x8000, 'a').c_str(), ztTYPE_INT, 1, 1));
    EXPECT_EQ(ztSHADER_Save(shader.get(), nullptr, &size), ztSTATUS_INVALID_DATA);
}

TEST_F(LegacyBinary, WarnsOfAnImageThatNobodyLoads) {
    // The warning and the refusal must go together: a type that cannot be loaded is still saved,
    // but with a warning, and a type that can be loaded is saved without one.
    for (const auto& [type, isLoaded] : {std::pair{ztSHADER_TYPE_VERTEX, true},
                                         {ztSHADER_TYPE_TCS, false},
                                         {ztSHADER_TYPE_TES, false},
                                         {ztSHADER_TYPE_GEOMETRY, false},
                                         {ztSHADER_TYPE_FRAGMENT, true}}) {
        hepTestCaptureConsole();
        const std::string image = saveLegacy(newShader(type).get());
        const bool isWarned =
            hepTestTakeConsole().find("is saved, but cannot be loaded") != std::string::npos;
        EXPECT_EQ(isWarned, !isLoaded) << type;
        hepTestCaptureConsole();
        EXPECT_EQ(ztSHADER_Load(newShader(type).get(), image.data(), image.size()),
                  isLoaded ? ztSTATUS_OK : ztSTATUS_INVALID_DATA)
            << type;
        hepTestTakeConsole();
    }
}

TEST_F(LegacyBinary, TheHeaderMustSuitTheChipAndTheShader) {
    // Each case changes one byte of a good image. The type is that of the shader which is to load
    // it, so a changed type byte can either disagree with the shader, as 2 against 1, or agree
    // with it and fail a later check, as 4 with 4.
    const struct {
        size_t offset;
        char byte;
        uint32_t type;
        int32_t status;
        const char* message;
    } cases[] = {
        {0, 'X', 1, -17, "Signature does not match with 'SHDR'"},
        {7, 40, 1, -24, "version of 0.0.1:40 is not compatible with current version 0.0.1:39"},
        {11, 1, 1, -24, "chipModel"},
        {15, 1, 1, -24, "chipRevision"},
        {18, 2, 1, -17, "expected \"vertex\" shader type"},
        {18, 11, 11, -17, "Invalid shader type 11"},
        {18, 4, 4, -17, "Invalid compiler type \"ES\""},
        {23, 5, 1, -17, "0.0.1:5 is newer than current version 0.0.0:4"},
        {35, 1, 1, -17, "does not match actual file size"},
    };
    for (const auto& [offset, byte, type, status, message] : cases) {
        std::string image = saveLegacy(parseLegacy("vertex").get());
        image[offset] = byte;
        hepTestCaptureConsole();
        EXPECT_EQ(ztSHADER_Load(newShader(type).get(), image.data(), image.size()), status)
            << message;
        EXPECT_THAT(hepTestTakeConsole(), HasSubstr(message));
    }
    EXPECT_EQ(ztSHADER_Load(newShader(1).get(), nullptr, 100), ztSTATUS_INVALID_DATA);

    const std::string program = saveLegacy(parseLegacy("kernels").get());
    const LegacyShaderPtr newer = newShader(ztSHADER_TYPE_CL);
    // The opposite of the case above where the image is too new: here the shader asks for a newer
    // compiler than the one the program was saved with.
    newer->compilerVersion = ztCOMPILER_VERSION(1, 2);
    hepTestCaptureConsole();
    EXPECT_EQ(ztSHADER_LoadEx(newer.get(), program.data(), program.size()), ztSTATUS_INVALID_DATA);
    EXPECT_THAT(hepTestTakeConsole(), HasSubstr("is older than current version"));
}

TEST_F(LegacyBinary, TheReaderRefusesNumbersThatLeadNowhere) {
    // Each entry breaks one number in a shader that is otherwise good. The writer stores it as it
    // stands, so the reader has to find it. Some make a chain run into itself, such as uniform 3
    // as its own next sibling or block 0 followed by block 0, and a walk along it would not end.
    void (*const damages[])(ztSHADER&) = {
        [](ztSHADER& s) { s.uniforms[1]->parent = 2; },
        [](ztSHADER& s) { s.uniforms[3]->nextSibling = 3; },
        [](ztSHADER& s) { s.uniforms[0]->type = 207; },
        [](ztSHADER& s) { s.uniforms[0]->blockIndex = 1; },
        [](ztSHADER& s) { s.uniforms[4]->arrayLengths[0] = 1 << 21; },
        [](ztSHADER& s) { s.attributes[1]->index = 0; },
        [](ztSHADER& s) { s.outputs[2]->index = 1; },
        [](ztSHADER& s) { s.outputs[0]->nameLength = -41; },
        [](ztSHADER& s) { s.outputs[0]->tempIndex = 1 << 21; },
        [](ztSHADER& s) { s.functions[0]->codeLength = 9; },
        [](ztSHADER& s) { s.functions[0]->arguments[0].temp = ztNO_TEMP; },
        [](ztSHADER& s) { s.functions[0]->arguments[0].enable = 0x1f; },
        [](ztSHADER& s) { s.code[0].opcode = 157; },
        [](ztSHADER& s) { s.code[0].target.index |= 1 << 22; },
        [](ztSHADER& s) { s.code[1].source[0].index = 3; },
        [](ztSHADER& s) { s.code[4].target.index = s.codeCount; },
        [](ztSHADER& s) { s.code[6].target.index = s.codeCount + 1; },
        [](ztSHADER& s) { s.ltcExpressions[0].target.index = 1; },
        // What computes such constants takes the word for a number, with the bits of the offset.
        [](ztSHADER& s) { s.ltcExpressions[0].target.index = 1 << ztSL_NUMBER_BITS; },
        [](ztSHADER& s) {
            s.ltcExpressions[0].source[0].kind = ztSL_KIND_TEMP;
            // The bits below the offset are all zero here, so a check that masks the offset away
            // would see temporary 0 and let it pass.
            s.ltcExpressions[0].source[0].index = 1 << ztSL_NUMBER_BITS;
        },
        [](ztSHADER& s) {
            // A NOP computes nothing, but its target is held to the same limit.
            s.ltcExpressions[0].opcode = ztSL_NOP;
            s.ltcExpressions[0].target.index = 1;
        },
        [](ztSHADER& s) { s.uniforms[0]->ltcPlace = 1; },
        [](ztSHADER& s) { s.storageBlocks[0]->description.nextBlock = 0; },
        [](ztSHADER& s) { s.uniformBlocks[0]->description.nextBlock = 0; },
        [](ztSHADER& s) { s.ioBlocks[0]->description.nextBlock = 0; },
        [](ztSHADER& s) { s.constantUboIndex = 5; },
    };
    for (const auto& damage : damages) {
        const LegacyShaderPtr shader = richVertexShader();
        damage(*shader);
        ztSTATUS status;
        loadLegacy(saveLegacy(shader.get()), &status);
        // The loop variable is a reference into the array, so this difference is the position of
        // the failing entry.
        EXPECT_EQ(status, ztSTATUS_INVALID_DATA) << &damage - damages;
    }
}

// Passes may leave nothing of a kernel. The form for kernels has no empty code, as a damaged file
// may.
TEST_F(LegacyBinary, AKernelWithoutCodeComesBack) {
    const LegacyShaderPtr kernel = parseLegacy("kernels\n kernel k(global out = u1.x) {\n RET\n }");
    require(ztSHADER_LoadKernel(kernel.get(), "k"));
    ztKERNEL_FUNCTION* function = kernel->kernelFunctions[0];
    // Start, length and end are cleared together with the counts of the shader, so that no range
    // points at instructions which are no longer counted.
    function->function.codeStart = function->function.codeLength = function->codeEnd = 0;
    kernel->codeCount = kernel->lastInstruction = 0;
    std::string image = saveLegacy(kernel.get());
    const LegacyShaderPtr loaded = loadLegacy(image);
    ASSERT_TRUE(loaded);
    EXPECT_THAT(checkShader(loaded.get()), IsEmpty());
    EXPECT_EQ(saveLegacy(loaded.get()), image);
    EXPECT_TRUE(useLoaded(loaded.get()));

    // The count lies before the NOP, whose bytes go with it.
    const std::string nop(reinterpret_cast<const char*>(loaded->code), sizeof loaded->code[0]);
    const size_t count = image.find(std::string("\1\0\0\0", 4) + nop);
    ASSERT_NE(count, std::string::npos);
    // Forty bytes, the count and the instruction, give way to four zero bytes, so the image now
    // claims to have no code. The payload size is then corrected, or the image would be refused
    // for that instead.
    image.replace(count, 4 + nop.size(), 4, '\0');
    const uint32_t payload = image.size() - 36;
    std::memcpy(&image[32], &payload, sizeof payload);
    ztSTATUS status;
    EXPECT_FALSE(loadLegacy(image, &status));
    EXPECT_EQ(status, ztSTATUS_INVALID_DATA);
}

TEST_F(LegacyBinary, ArgumentsOfKernelsLieInNoBlock) {
    const LegacyShaderPtr program = richKernelProgram();
    // A number that leads nowhere is not refused here, unlike the block index of a uniform in a
    // vertex shader. For an argument the loader puts -1 in its place.
    program->kernelFunctions[1]->uniformArguments[0]->blockIndex = 5;
    const LegacyShaderPtr loaded = loadLegacy(saveLegacy(program.get()));
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->kernelFunctions[1]->uniformArguments[0]->blockIndex, -1);
}

// Each field of each record in turn has another value than usual.
TEST_F(LegacyBinary, WhatIsLoadedIsSavedTheSameFromThenOn) {
    hepTestCaptureConsole();
    for (const auto make : {richVertexShader, richKernelProgram, loadedKernel}) {
        const std::string image = saveLegacy(make().get());
        // Begins behind the header, which has a test of its own, and flips the lowest bit of one
        // byte at a time.
        for (size_t at = 36; at < image.size(); ++at) {
            std::string changed = image;
            changed[at] ^= 1;
            const LegacyShaderPtr loaded = loadLegacy(changed);
            if (!loaded) continue;
            // The changed image need not come back as it was, since the loader may put right what
            // it reads. What is saved after that must be stable, so the comparison is with this
            // image and not with the changed one.
            const std::string saved = saveLegacy(loaded.get());
            const LegacyShaderPtr again = loadLegacy(saved);
            ASSERT_TRUE(again) << at;
            EXPECT_TRUE(saveLegacy(again.get()) == saved) << at;
            noteResult(std::to_string(at) + saved);
        }
    }
    (void)hepTestTakeConsole();
}

// The high bits have a place of their own.
TEST_F(LegacyBinary, AStorageBlockMayBeLargerThan64Kilobytes) {
    // If the high half were lost, 0x12345678 would come back as 0x5678 and 0x10000 as 0. The size
    // 0xfff0 fits into 16 bits and shows that nothing is added when there are no high bits.
    const std::pair<const char*, uint32_t> cases[] = {
        {"vertex\n variable int v = i9", 0x12345678},
        {"vertex\n variable int v = i9", 0x10000},
        {"compute\n variable int v = i9", 0xfff0},
        {"fragment\n variable int v = i9", 0x2bcdef0}};
    for (const auto& [head, size] : cases) {
        const LegacyShaderPtr shader = parseLegacy(
            head + std::string("\n storageblock a size(16) { int x }\n storageblock b size(") +
            std::to_string(size) + ") { int y }\n NOP");
        for (const LegacyShaderPtr& kept :
             {loadLegacy(saveLegacy(shader.get())), copyLegacy(shader.get())}) {
            ASSERT_EQ(kept->storageBlockCount, 2) << head;
            // The small block comes first and must stay at 16, so high bits that end up with the
            // wrong block are noticed.
            EXPECT_EQ(kept->storageBlocks[0]->byteSize, 16u);
            EXPECT_EQ(kept->storageBlocks[1]->byteSize, size);
        }
    }
}

TEST_F(LegacyBinary, ANameOfAVaryingThatEndsEarlyIsRefused) {
    const LegacyShaderPtr shader = richVertexShader();
    // An odd text that is easy to find again among the bytes of the image.
    std::strcpy(shader->feedbackVaryings[0].name, "$%&");
    std::string image = saveLegacy(shader.get());
    // Shows that the new name alone does no harm, so that the refusal below comes from the zero
    // byte.
    ASSERT_TRUE(loadLegacy(image));
    // If the text were not found, at() would throw instead of writing outside the image.
    image.at(image.find("$%&")) = 0;
    EXPECT_FALSE(loadLegacy(image));
}

TEST_F(LegacyBinary, DamagedImagesFailOrGiveAUsableShader) {
    useChip("es3");  // on which they link
    hepTestCaptureConsole();
    const std::string images[] = {saveLegacy(richVertexShader().get()),
                                  saveLegacy(richKernelProgram().get()),
                                  saveLegacy(loadedKernel().get())};
    for (const std::string& image : images) {
        // Cuts the image at 36, 39, 42 bytes and so on. The payload size is set to match each
        // time, so the header is in order and the readers of the sections have to notice that
        // their data ends too soon.
        for (uint32_t size = 36; size < image.size(); size += 3) {
            std::string cut = image.substr(0, size);
            const uint32_t payload = size - 36;
            std::memcpy(&cut[32], &payload, sizeof payload);
            ASSERT_FALSE(loadLegacy(cut)) << size;
        }
    }
    for (const uint32_t seed : seeds(600)) {
        // The generator gives the same sequence for the same seed on each platform, so the seed
        // printed by a failure is enough to repeat it.
        std::mt19937 random(seed);
        std::string image = images[seed % 3];
        // Changes one to three bytes behind the header. About half of the new values are below 8,
        // which more often pass for a valid count, type or index and so get further into the
        // reader; the others may be any byte.
        for (uint32_t count = 1 + random() % 3; count--;)
            image[36 + random() % (image.size() - 36)] = random() % 2 ? random() % 8 : random();
        // Refusing the image is a good outcome. If it is accepted, the shader has to withstand
        // being used.
        if (const LegacyShaderPtr shader = loadLegacy(image)) {
            ASSERT_TRUE(useLoaded(shader.get())) << seed;
        }
    }
    hepTestTakeConsole();
}

}  // namespace
