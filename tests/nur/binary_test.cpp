// Shaders in files, and copies of shaders: both must keep all that a shader has.
#include "nur/binary/binary.h"

#include <gmock/gmock.h>

#include <cstring>
#include <map>
#include <set>
#include <vector>

#include "bed/chip.h"
#include "bed/nur/behaviour.h"
#include "bed/nur/checker.h"
#include "bed/nur/random/shader.h"
#include "bed/seeds.h"
#include "hep_test.h"
#include "nur/driver_shader.h"
#include "nur/stored_shader.h"
#include "nur/symbol/builtin_names.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/caps.h"
#include "tzc/options.h"

using namespace tzc;
using namespace tzc::test;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// ---- what is kept

DriverShader throughFile(const NUR_Shader* shader) {
    // The file bytes are a temporary that dies when this returns, so the result can't hold
    // pointers into them.
    return loadShader(saveShader(shader));
}
// The loaded shader is freed as soon as the copy is made, so a pointer that the copy shares with
// it would dangle.
DriverShader copyOfLoaded(const NUR_Shader* shader) {
    return copyShader(throughFile(shader).get());
}

// One way to get a second shader from a first. The name becomes the suffix of the test's name, so
// it must be unique and hold only letters, digits and underscores.
struct Way {
    const char* name;
    DriverShader (*take)(const NUR_Shader*);
};

// Runs each test once for every Way. The tests build a source, note what it has, give it up
// through take() and then look at the result alone. Ids, numbers and text can be noted beforehand,
// but pointers into the source are dead after take(), so symbols and functions are looked up again
// in the result.
class Kept : public testing::TestWithParam<Way> {
  protected:
    void SetUp() override { useChip(); }

    // The source is gone before anyone looks at the result.
    DriverShader take(ShaderPtr source) const { return GetParam().take(source.get()); }
};
// The prefix is empty, so a test is called for instance Kept.HasItsKernel/Copied.
INSTANTIATE_TEST_SUITE_P(, Kept,
                         testing::Values(Way{"Loaded", throughFile}, Way{"Copied", copyShader},
                                         Way{"CopiedAfterLoading", copyOfLoaded}),
                         [](const auto& info) { return info.param.name; });

// Text and file are taken before the source is given up. Both shaders are dumped before they are
// saved, as dumping changes the instruction numbers. The files are compared inside EXPECT_TRUE,
// which keeps their raw bytes out of a failure message.
TEST_P(Kept, PrintsAndSavesAsItsSource) {
    ShaderPtr source = makeStoredShader();
    const std::string text = dumpShader(source.get());  // this numbers the instructions
    const std::string file = saveShader(source.get());
    ASSERT_THAT(checkShader(source.get()), IsEmpty());
    const DriverShader kept = take(std::move(source));
    EXPECT_EQ(dumpShader(kept.get()), text);
    EXPECT_TRUE(saveShader(kept.get()) == file);
    EXPECT_THAT(checkShader(kept.get()), IsEmpty());
}

// Does the same for random shaders and also compares what they do. The behaviour of the source is
// recorded while it still exists, and difference() then holds the result against that record.
TEST_P(Kept, BehavesAsItsSource) {
    for (uint32_t seed : seeds(24)) {
        SCOPED_TRACE(seed);
        // Levels run from 1 to 6: seed 5 gives 6 and seed 6 gives 1 again. Phis come with
        // multiples of 12, and those are multiples of 6 too, so shaders with phis are at level 1
        // here.
        const uint32_t level = 1 + seed % 6;
        ShaderPtr source = makeRandomShader(seed, {.level = level, .phis = seed % 12 == 0});
        const Behaviour before = behaviourOf(source.get());
        const DriverShader kept = take(std::move(source));
        // Stops here when there is no result, because the next lines dereference it.
        ASSERT_TRUE(kept);
        EXPECT_EQ(dumpShader(kept.get()), before.text);
        EXPECT_EQ(difference(before, kept.get()), "");
    }
}

TEST_P(Kept, HasTheWordsOfTheShader) {
    // This one table drives the filling, the reading back and the comparison. Its order matters:
    // the expected value of kind is set below through its index, 8, so an entry added or removed
    // in front of kind must change that index too. Only members of type uint32_t fit.
    constexpr uint32_t NUR_Shader::*kWords[] = {
        &NUR_Shader::clientKind,
        &NUR_Shader::id,
        &NUR_Shader::constUniformCount,
        &NUR_Shader::legacyWord,
        &NUR_Shader::registerBase,
        &NUR_Shader::nextVirReg,
        &NUR_Shader::tempCount,
        &NUR_Shader::level,
        &NUR_Shader::kind,
        &NUR_Shader::flags,
        &NUR_Shader::flags2,
        &NUR_Shader::apiVersion,
        &NUR_Shader::constUboIndex,
        &NUR_Shader::defaultUboIndex,
        &NUR_Shader::defaultUboWord,
        &NUR_Shader::privateMemorySize,
        &NUR_Shader::localMemorySize,
        &NUR_Shader::isSamplerOffsetMode,
        &NUR_Shader::baseSamplerId,
        &NUR_Shader::storageBlockWord,
        &NUR_Shader::fragOutUsage,
        &NUR_Shader::hasKill,
        &NUR_Shader::usesDsx,
        &NUR_Shader::usesDsy,
        &NUR_Shader::hasBarrier,
        &NUR_Shader::isEarlyFragTest,
        &NUR_Shader::lastFragData,
        &NUR_Shader::isConstSpilled,
        &NUR_Shader::spillUavIndex,
        &NUR_Shader::dual16Mode,
        &NUR_Shader::dual16Threshold,
        &NUR_Shader::kernelNameId,
        &NUR_Shader::hwRegCount,
        &NUR_Shader::isRegsAllocated,
        &NUR_Shader::isUnifiedUniforms,
        &NUR_Shader::isUniformsAllocated,
        &NUR_Shader::isUnifiedSamplers,
        &NUR_Shader::isSamplerRemapped,
        &NUR_Shader::stageInfoReg,
        &NUR_Shader::stageInfoChannel,
        &NUR_Shader::isRegSpilled,
        &NUR_Shader::specialInputReg,
        &NUR_Shader::specialInputChannel,
        &NUR_Shader::spillSize,
    };
    ShaderPtr source = makeStoredShader();
    std::vector<uint32_t> values;
    // Each word gets its own number, 0x1000 plus its index, so that two words that change places
    // show up: id at index 1 becomes 0x1001, nextVirReg at index 5 becomes 0x1005.
    for (auto word : kWords) {
        // These three keep what the stored shader has instead of a made-up number. They are still
        // recorded and compared.
        const bool isLimited = word == &NUR_Shader::clientKind || word == &NUR_Shader::level ||
                               word == &NUR_Shader::kind;
        if (!isLimited) source.get()->*word = 0x1000 + static_cast<uint32_t>(values.size());
        values.push_back(source.get()->*word);
    }
    // The loop has already recorded the old kind, so the expected entry must change together with
    // the field.
    source->kind = values[8] = NUR_SHADER_COMPUTE;
    source->layout.compute = {{8, 4, 2}, 1, 1, 128, {2, 3, 4}, 0};
    source->clientApi = NUR_API_CL;
    // Negative, to show that the sign survives.
    source->samplerBase = source->baseSamplerReg = -7;
    // The slot of the last level, so a count of levels that is one too small would lose it.
    source->instUsage[2][NUR_LEVEL_COUNT - 1] = 99;
    source->positionUsage[3] = source->pointCoordUsage[3] = 5;
    // Needs 33 bits. If only the lower 32 were kept, 0x23456789 would come back.
    source->legacyWord64 = 0x123456789;
    // Both arrays belong to this test and outlive the source, which only borrows them.
    int32_t groupValues[] = {-3, 4};
    NUR_Inst groupInsts[2] = {};
    groupInsts[1].opcode = NUR_OP_BARRIER;
    // Gives the instruction a real operand, so that the null expected below says something: it has
    // to come from the copying or loading, not from the zeroed array.
    groupInsts[1].dest = lastInst(findFunction(source.get(), "main"))->dest;
    source->instGroup = {2, 6, 2, groupValues, groupInsts};

    const DriverShader kept = take(std::move(source));
    std::vector<uint32_t> keptValues;
    // Reads in the order of kWords, so the position of a differing element in a failure message
    // tells which word it is.
    for (auto word : kWords) keptValues.push_back(kept.get()->*word);
    EXPECT_EQ(keptValues, values);
    EXPECT_THAT(kept->layout.compute.groupSize, ElementsAre(8, 4, 2));
    EXPECT_THAT(kept->layout.compute.cutFactors, ElementsAre(2, 3, 4));
    EXPECT_EQ(kept->clientApi, NUR_API_CL);
    EXPECT_EQ(kept->samplerBase, -7);
    EXPECT_EQ(kept->baseSamplerReg, -7);
    EXPECT_EQ(kept->instUsage[2][NUR_LEVEL_COUNT - 1], 99u);
    EXPECT_EQ(kept->positionUsage[3], 5u);
    EXPECT_EQ(kept->pointCoordUsage[3], 5u);
    EXPECT_EQ(kept->legacyWord64, 0x123456789u);
    ASSERT_EQ(kept->instGroup.count, 2u);
    EXPECT_THAT(std::vector(kept->instGroup.values, kept->instGroup.values + 2),
                ElementsAre(-3, 4));
    EXPECT_EQ(kept->instGroup.insts[1].opcode, NUR_OP_BARRIER);
    EXPECT_EQ(kept->instGroup.insts[1].dest, nullptr);  // only a function has operands
    // Four characters and no more: the size doesn't count a terminator.
    EXPECT_THAT(std::vector(kept->sourceText, kept->sourceText + kept->sourceTextSize),
                ElementsAre('v', 'o', 'i', 'd'));
    EXPECT_THAT(std::vector(kept->constMemory, kept->constMemory + 3), ElementsAre(1, 2, 3));
    EXPECT_THAT(kept->sourceEntries[1], ElementsAre(5, 6, 7, 8));
}

// Follows the links between symbols, their records and their registers. What a link should lead to
// is looked up by name in the kept shader itself, so a link that still led into the source would
// fail the comparison.
TEST_P(Kept, HasTheRecordsOfItsSymbols) {
    const DriverShader kept = take(makeStoredShader());
    NUR_Shader* shader = kept.get();
    const NUR_Uniform* tex = findSymbol(shader, "tex")->uniform;
    // All four masks count, including the empty ones around the third, which has bit 3 set.
    EXPECT_THAT(std::vector(tex->resOpMasks, tex->resOpMasks + tex->resOpMaskCount),
                ElementsAre(0, 0, 1 << 3, 0));
    const NUR_Uniform* picture = findSymbol(shader, "picture")->uniform;
    EXPECT_EQ(picture->image.desc.type, 9);
    ASSERT_EQ(picture->resOpMaskCount, 1u);
    EXPECT_EQ(picture->resOpMasks[0], 1u << 5);

    const NUR_UniformBlock* lights = findSymbol(shader, "lights")->uniformBlock;
    // Members of a uniform block are pointers to uniform records, so they must be those of the
    // kept shader, in the same order. The members of a storage block further down are symbol ids.
    EXPECT_THAT(std::vector(lights->members, lights->members + lights->memberCount),
                ElementsAre(findSymbol(shader, "tint")->uniform, tex));
    const NUR_StorageBlock* store = findSymbol(shader, "store")->storageBlock;
    ASSERT_EQ(store->memberCount, 1u);
    EXPECT_EQ(store->members[0], findSymbol(shader, "steps")->id);
    EXPECT_EQ(findSymbol(shader, "ioBlock")->ioBlock->instanceNameLength, 5);

    const NUR_Function* shade = findFunction(shader, "shade");
    // Goes from a variable of the function to its first register and from the register's number to
    // the register's symbol. That symbol must name the variable again, so both directions of the
    // link are covered.
    const NUR_Symbol* s = NUR_Function_GetSymFromId(shade, shade->localVariables.ids[0]);
    const NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(shader, s->firstVirReg);
    ASSERT_TRUE(reg);
    EXPECT_TRUE(NUR_Symbol_BelongsToVariable(reg, s));
    EXPECT_EQ(s->ownerFunction, shade);

    // The pointer leads to the first of three infos that lie in a row, with two items, one item,
    // and none. The third has a count of 5 but a null list, and both facts must be kept as they
    // are.
    const NUR_FeedbackRegInfo* info = NUR_Shader_GetTransformFeedbackVaryingRegInfo(shader, 0);
    ASSERT_TRUE(info);
    EXPECT_THAT(std::vector(info->items, info->items + info->itemCount), ElementsAre(11, 12));
    ASSERT_EQ(shader->transformFeedback.regInfos->count, 3u);
    EXPECT_THAT(std::vector(info[1].items, info[1].items + info[1].itemCount), ElementsAre(13));
    EXPECT_EQ(info[2].itemCount, 5);
    EXPECT_EQ(info[2].items, nullptr);
    // Index 1 has no info, yet it has a stride. The one must not be dropped or made up because of
    // the other.
    EXPECT_EQ(NUR_Shader_GetTransformFeedbackVaryingRegInfo(shader, 1), nullptr);
    EXPECT_EQ(shader->transformFeedback.strides[1], 32u);
}

// A sampler of the shader and a picture of a function.
TEST_P(Kept, HasTheHalvesOfASampledImage) {
    // Turns the plain symbol "u" into a pair whose halves live in different scopes. The sampler
    // belongs to the shader, so its function id is NUR_NONE. The image is a local variable of
    // shade, and its id means something only together with the id of that function.
    ShaderPtr source = makeStoredShader();
    const NUR_Function* shade = findFunction(source.get(), "shade");
    const uint32_t samplerId = findSymbol(source.get(), "samplerT")->id;
    const uint32_t imageId = shade->localVariables.ids[0], functionId = shade->symbolId;
    NUR_Symbol* made = findSymbol(source.get(), "u");
    made->flags |= NUR_SYMFLAG_NO_VIRREG;
    made->samplerId = samplerId;
    made->samplerFunctionId = NUR_NONE;
    made->imageId = imageId;
    made->functionId = functionId;
    // Different numbers for the two indices, so that an exchange of them would show.
    made->samplerIndex = 1;
    made->imageIndex = 2;
    const DriverShader kept = take(std::move(source));
    ASSERT_TRUE(kept);
    const NUR_Symbol* pair = findSymbol(kept.get(), "u");
    EXPECT_THAT(
        (std::array{pair->samplerId, pair->samplerFunctionId, pair->imageId, pair->functionId}),
        ElementsAre(samplerId, NUR_NONE, imageId, functionId));
    EXPECT_EQ(std::pair(pair->samplerIndex, pair->imageIndex), std::pair(uint16_t{1}, uint16_t{2}));
    // Goes through the whole symbol table, because the other symbols must still say that they have
    // no image.
    for (const NUR_Symbol& symbol : BlockTableView<NUR_Symbol>(&kept->symbalTable)) {
        EXPECT_EQ(symbol.imageId, &symbol == pair ? imageId : NUR_NONE) << symbol.id;
    }
}

// Changes the functions in ways that the stored shader doesn't have by itself, and then checks
// main, the entry function, the counters and the kernel's data.
TEST_P(Kept, HasItsFunctions) {
    ShaderPtr source = makeStoredShader();
    NUR_Function* sourceMain = findFunction(source.get(), "main");
    uint32_t labelId;
    // Adds a label that no instruction of this test uses. The counters are read after this, so
    // they are those of the function as it is handed over.
    ASSERT_EQ(NUR_Function_AddLabel(sourceMain, nullptr, &labelId), 0u);
    // An operand that holds a parameter list, but a null one. It must come back with the same kind
    // and still without a list.
    NUR_Operand_SetParameters(lastInst(sourceMain)->src[0], nullptr);
    const uint32_t nextInstId = sourceMain->nextInstId;
    const uint32_t nextLabelNumber = sourceMain->nextLabelNumber;
    // The entry function is made a different one from main, so that a mix-up of the two pointers
    // can't pass.
    source->entryFunction = findFunction(source.get(), "shade");
    source->entryFunction->flags |= NUR_FUNCFLAG_ENTRY;

    const DriverShader kept = take(std::move(source));
    const NUR_Function* main = findFunction(kept.get(), "main");
    EXPECT_EQ(kept->mainFunction, main);
    EXPECT_EQ(kept->entryFunction, findFunction(kept.get(), "shade"));
    // The counters are compared as they stand and not with the number of entries, so that
    // additions to the kept function go on with the same numbers as in the source.
    EXPECT_EQ(main->nextInstId, nextInstId);
    EXPECT_EQ(main->nextLabelNumber, nextLabelNumber);
    // No function is left open for editing in the result.
    EXPECT_EQ(kept->currentFunction, nullptr);
    const NUR_Operand* noParameters = lastInst(main)->src[0];
    EXPECT_EQ(uint32_t{noParameters->kind}, uint32_t{NUR_OPND_PARAMETERS});
    EXPECT_EQ(noParameters->parameters, nullptr);
    const NUR_KernelInfo* kernel = findFunction(kept.get(), "shade")->kernelInfo;
    ASSERT_TRUE(kernel);
    EXPECT_EQ(kernel->localMemorySize, 640u);
    // The list of properties is untyped, so its elements have to be cast before their values can
    // be read.
    const auto* property = static_cast<const NUR_KernelProperty*>(kernel->properties.elements);
    EXPECT_THAT(property->values, ElementsAre(8, 4, 1));
}

TEST_P(Kept, HasTheBitsOfItsInstructions) {
    ShaderPtr source = makeStoredShader();
    NUR_Inst* last = lastInst(findFunction(source.get(), "main"));
    // Works out the expected control word in a copy. All bits are set first, then the fields with
    // a meaning of their own are put back: srcCount must match the operands that the instruction
    // really has, and inBlock and spareBits are expected to be zero.
    NUR_Inst bits = *last;
    bits.control = UINT32_MAX;
    bits.srcCount = last->srcCount;
    bits.inBlock = bits.spareBits = 0;
    last->control = bits.control;
    last->flagA = last->flagB = 1;
    // Set in the source but zero in the expected word, so the comparison of control fails if this
    // bit is carried over.
    last->inBlock = 1;  // the blocks are the source's
    last->sourceLocation = 0x12345678;
    // A field of the operand and not of the instruction, so it is kept by other code than the bits
    // above.
    last->src[0]->componentOffset = 3;
    const DriverShader kept = take(std::move(source));
    const NUR_Inst* inst = lastInst(findFunction(kept.get(), "main"));
    EXPECT_EQ(inst->control, bits.control);
    EXPECT_TRUE(inst->flagA && inst->flagB);
    EXPECT_EQ(inst->sourceLocation, 0x12345678u);
    EXPECT_EQ(inst->src[0]->componentOffset, 3u);
}

// With two functions added the same way, the kernel can't be found by being the only one. It is
// also not the last one, so taking the latest would fail.
TEST_P(Kept, HasItsKernel) {
    ShaderPtr source = readShader("CL:compute");
    NUR_Function* kernel;
    ASSERT_EQ(NUR_Shader_AddFunction(source.get(), true, "kernel", NUR_TYPE_VOID, &kernel), 0u);
    // Has to be stored now, since the next call reuses the same variable for "other".
    source->kernelFunction = kernel;
    source->kernelNameId = findSymbol(source.get(), "kernel")->nameId;
    ASSERT_EQ(NUR_Shader_AddFunction(source.get(), true, "other", NUR_TYPE_VOID, &kernel), 0u);
    const DriverShader kept = take(std::move(source));
    EXPECT_EQ(kept->kernelFunction, findFunction(kept.get(), "kernel"));
    // The chosen kernel also comes first when the kernels are listed.
    EXPECT_EQ(*kernelsOf(kept.get()).begin(), kept->kernelFunction);
}

// The kernel and main are the same function here. The result must have one function behind both
// pointers and not two equal ones.
TEST_P(Kept, HasItsKernelInMain) {
    ShaderPtr source = readShader("VK:compute\nfunction @main(void)() { RET }");
    // An empty record on the stack that the source borrows. Only its presence is looked at
    // afterwards, so zeros are enough.
    NUR_KernelInfo info = {};
    source->kernelFunction = source->mainFunction;
    source->kernelFunction->kernelInfo = &info;
    const DriverShader kept = take(std::move(source));
    ASSERT_TRUE(kept->kernelFunction);
    EXPECT_EQ(kept->kernelFunction, kept->mainFunction);
    EXPECT_TRUE(kept->kernelFunction->kernelInfo);
}

// Its symbols stay, and whoever looks at them finds their function.
TEST_P(Kept, HasSymbolsOfRemovedFunctions) {
    // The symbol "t" is made a local one of shade, and then shade is removed. After that the
    // symbol is the only thing looked at here that still names the function.
    ShaderPtr source = makeStoredShader();
    NUR_Function* shade = findFunction(source.get(), "shade");
    NUR_Symbol* t = findSymbol(source.get(), "t");
    t->flags |= NUR_SYMFLAG_LOCAL;
    t->ownerFunction = shade;
    // Empties main first, so that none of its instructions can still refer to shade when that is
    // removed.
    for (NUR_Inst* inst : instsOf(findFunction(source.get(), "main"))) {
        EXPECT_EQ(NUR_Function_DeleteInstruction(findFunction(source.get(), "main"), inst), TZC_OK);
    }
    ASSERT_EQ(NUR_Shader_RemoveFunction(source.get(), shade), 0u);
    const DriverShader kept = take(std::move(source));
    ASSERT_TRUE(kept);
    const NUR_Symbol* symbol = findSymbol(kept.get(), "t");
    // An owner has to exist although the function was removed, and it must point to the kept
    // shader and not to the source, which is gone.
    ASSERT_TRUE(symbol->ownerFunction);
    EXPECT_EQ(symbol->ownerFunction->shader, kept.get());
}

// Fields of a variable that lives in a function.
TEST_P(Kept, HasFieldsOfLocalVariables) {
    // Takes the second field of the struct behind the array "pairs" and places it in a local
    // variable of shade. Finding its register then has to start from the field, go through the
    // owner function and the container, and end at that variable.
    ShaderPtr source = makeStoredShader();
    NUR_Function* shade = findFunction(source.get(), "shade");
    const uint32_t pair =
        typeAt(source.get(), findSymbol(source.get(), "pairs")->typeId)->baseTypeId;
    const uint32_t fieldId = fieldsOf(typeAt(source.get(), pair))[1];
    NUR_Symbol* field = symbolAt(source.get(), fieldId);
    field->flags |= NUR_SYMFLAG_LOCAL;
    field->ownerFunction = shade;
    field->containerId = shade->localVariables.ids[0];
    // Noted as a number before the source goes. The field itself is found again by its id, which
    // is the same in the result.
    const uint32_t reg = NUR_Symbol_GetFieldVirRegIndex(field);
    const DriverShader kept = take(std::move(source));
    ASSERT_TRUE(kept);
    EXPECT_EQ(NUR_Symbol_GetFieldVirRegIndex(symbolAt(kept.get(), fieldId)), reg);
}

// ---- the form of the file

class Binary : public testing::Test {
  protected:
    // Each test gets its own shader, so it may change shader_ without affecting the others.
    void SetUp() override {
        useChip();
        shader_ = makeStoredShader();
    }

    // The words that one step writes.
    template <class Step>
    std::vector<uint32_t> written(Step step) {
        // Zeroed, since the last word may be only partly written: 9 bytes count as (9 + 3) / 4 = 3
        // words, and the unused bytes of the third are then zero. A step has room for 256 words.
        uint32_t words[256] = {};
        TZC_IO_BUFFER buffer = {
            .capacity = sizeof words, .data = reinterpret_cast<uint8_t*>(words), .fixed = true};
        TZC_NUR_SHADER_IO io;
        EXPECT_EQ(tzcNUR_InitShaderIO(&io), TZC_OK);
        io.buffer = &buffer;
        io.shader = shader_.get();
        // Steps that write parts of a function need to know which one. A test sets currentFunction
        // before it calls this; otherwise it is null.
        io.function = shader_->currentFunction;
        EXPECT_EQ(step(&io), 0u);
        return {words, words + (buffer.position + 3) / 4};
    }

    // A record that is written, read into another one, and written from there.
    template <class Record, class Save, class Load>
    void expectBack(const Record* record, Record loaded, Save save, Load load) {
        // The two records aren't compared in memory, because they hold pointers that differ.
        // Instead the loaded one is written again and must give the same words. What the load
        // doesn't fill in must already be in `loaded`, which the caller prepares.
        std::vector<uint32_t> words = written([&](auto* io) { return save(io, record); });
        TZC_IO_BUFFER buffer = {.capacity = static_cast<uint32_t>(words.size() * 4),
                                .data = reinterpret_cast<uint8_t*>(words.data())};
        TZC_NUR_SHADER_IO io;
        EXPECT_EQ(tzcNUR_InitShaderIO(&io), TZC_OK);
        io.buffer = &buffer;
        io.shader = shader_.get();
        EXPECT_EQ(load(&io, &loaded), TZC_OK);
        // Must come before the second writing, which needs the symbols that these operands name.
        findForeignSymbols(io);
        EXPECT_EQ(written([&](auto* io) { return save(io, &loaded); }), words);
    }

    // What names a symbol of another function finds it when all functions are there.
    static void findForeignSymbols(const TZC_NUR_SHADER_IO& io) {
        // Until then the payload holds two ids: the upper half is the symbol of the function that
        // owns the symbol, the lower half the symbol's id in that function. A payload of
        // 0x0000000700000002 means symbol 2 of the function whose symbol is 7.
        for (auto* operand : dataListOf<NUR_Operand>(io.pendingOperands)) {
            const NUR_Symbol* owner = symbolAt(io.shader, operand->payload >> 32);
            operand->symbol =
                NUR_Function_GetSymFromId(owner->function, static_cast<uint32_t>(operand->payload));
        }
    }

    // Returns the error code, where loadShader() gives a shader or none. The file is taken by
    // value because the buffer wants bytes that can be written. The shader that was filled,
    // perhaps only in part, is freed on return.
    TZC_ERR load(std::string file, uint32_t mode) {
        const DriverShader shader = createShader();
        TZC_IO_BUFFER buffer = {.capacity = static_cast<uint32_t>(file.size()),
                                .data = reinterpret_cast<uint8_t*>(file.data())};
        TZC_NUR_SHADER_IO io;
        EXPECT_EQ(tzcNUR_InitShaderIO(&io), TZC_OK);
        io.buffer = &buffer;
        return tzcNUR_LoadShaderFromBuffer(shader.get(), &io, mode);
    }

    ShaderPtr shader_;
};

// The first word of each operand that the tests below write out.
constexpr uint32_t kDebugTag = 0x47554244;

// The header is five words, 20 bytes: a tag, the two words that are compared with the current
// version and file, and then the model and revision of the chip. Other tests below change these
// words by their byte offsets.
TEST_F(Binary, BeginsAndEndsWithItsTags) {
    const std::string file = saveShader(shader_.get());
    const ztHW_CAPS* caps = ztGetHWCaps();
    uint32_t words[5];
    std::memcpy(words, file.data(), sizeof words);
    EXPECT_THAT(words, ElementsAre(0x52444853, 0x22010000, 0xCC3E98A4, caps->chipModel,
                                   caps->chipRevision));
    EXPECT_EQ(file.substr(file.size() - 4), "ENDS");
}

// A constant is written as its id, its type and then as many bytes as the type needs. The lambda
// fills one component per word, starting from the first, and leaves the rest zero.
TEST_F(Binary, StoresConstantsByTheirType) {
    const auto stored = [this](uint32_t typeId, std::initializer_list<uint32_t> words) {
        NUR_Const constant = {.id = 9, .typeId = typeId};
        std::copy(words.begin(), words.end(), constant.value.u32);
        return written([&](auto* io) { return tzcNUR_SaveConst(io, &constant); });
    };
    EXPECT_THAT(stored(NUR_TYPE_FLOAT_X2, {1, 2}), ElementsAre(9, NUR_TYPE_FLOAT_X2, 1, 2));
    // Each component shrinks to 16 bits and two share a word: 0xffffffff becomes 0xffff in the
    // lower half, and 5 goes to the upper half.
    EXPECT_THAT(stored(NUR_TYPE_SHORT_X2, {UINT32_MAX, 5}),
                ElementsAre(9, NUR_TYPE_SHORT_X2, 0x0005ffff));
    // Four components of one byte each in one word, the first in the lowest byte: 1, 2, 3 and 255
    // give 0xff030201.
    EXPECT_THAT(stored(NUR_TYPE_UCHAR_X4, {1, 2, 3, 255}),
                ElementsAre(9, NUR_TYPE_UCHAR_X4, 0xff030201));
    // For these types the whole value of 32 words is written, whatever is used of it. The same
    // holds for NUR_TYPE_BUILTIN_COUNT, the first id after the built-in types.
    EXPECT_EQ(stored(NUR_TYPE_HALF, {1}).size(), 2u + 32u);
    EXPECT_EQ(stored(NUR_TYPE_CHAR_P4, {1}).size(), 2u + 32u);
    EXPECT_EQ(stored(NUR_TYPE_BUILTIN_COUNT, {1}).size(), 2u + 32u);
}

// Pins the exact words, because a change of the layout that saving and loading both follow would
// pass all the round trips.
TEST_F(Binary, StoresOperandsAndInstructions) {
    NUR_Operand value = {};
    value.kind = NUR_OPND_IMMEDIATE;
    value.id = 6;
    value.typeId = NUR_TYPE_INT;
    value.swizzle = 0xe4;
    value.precision = NUR_PRECISION_HIGH;
    value.modifierOrder = NUR_MODORDER_ABS_FIRST;
    value.hwChannel = 1;
    value.hwRegister = 3;
    value.leftShift = 2;
    value.flags = NUR_OPNDFLAG_HAS_HW_REG;
    value.immediate = 77;
    // The second word has the kind in its lower five bits and the id above them, so kind 12 and id
    // 6 give 12 + 6 * 32 = 204. The swizzle 0xe4 is the top byte of the fourth word.
    EXPECT_THAT(
        written([&](auto* io) { return tzcNUR_SaveOperand(io, &value); }),
        ElementsAre(kDebugTag, 12 | 6 << 5, NUR_TYPE_INT, 0xe4640000, 0x40300040, 1, 77, 0, 77, 0));

    // Modifiers of a texture access are written as ids: 6 for the slot that holds the operand from
    // above, and NUR_NONE for the empty ones.
    NUR_Operand modifiers = {};
    modifiers.kind = NUR_OPND_TEXLD;
    modifiers.id = 8;
    modifiers.texld[NUR_TEXLD_LOD] = &value;
    constexpr uint32_t kNone = NUR_NONE;
    EXPECT_THAT(written([&](auto* io) { return tzcNUR_SaveOperand(io, &modifiers); }),
                ElementsAre(kDebugTag, 6 | 8 << 5, kNone, 6, kNone, kNone, kNone, kNone, kNone));

    NUR_Inst inst = {};
    inst.opcode = NUR_OP_ADD;
    inst.id = 5;
    inst.flagB = 1;
    inst.typeId = NUR_TYPE_FLOAT;
    inst.condition = 3;
    inst.isPacked = 1;
    // Says two sources although only the first is set. The second still takes a word, which is
    // NUR_NONE, so the length follows the count and not the operands that are there.
    inst.srcCount = 2;
    inst.threadMode = NUR_THREAD_T0;
    inst.resOpType = 1;
    inst.isUnaligned = 1;
    inst.src[0] = &value;
    // The opcode starts at bit 22 of the first word, the id at bit 2, and flagB is bit 0. In the
    // third word the condition starts at bit 27.
    EXPECT_THAT(written([&](auto* io) { return tzcNUR_SaveInstruction(io, &inst); }),
                ElementsAre(NUR_OP_ADD << 22 | 5 << 2 | 1, NUR_TYPE_FLOAT,
                            3 << 27 | 1 << 24 | 2 << 21 | 2 << 18 | 1 << 11 | 1 << 7, 0, kNone, 6,
                            kNone, 0x54534e49));
}

TEST_F(Binary, GivesSingleRecordsOfSymbolsBack) {
    // The loaded record starts with nothing but its symbolId. Anything else that is written has to
    // come from the load, or the second writing differs.
    const auto check = [&]<class Record>(const Record* record, auto save, auto load) {
        expectBack(record, {.symbolId = record->symbolId}, save, load);
    };
    std::set<uint32_t> kinds;
    for (const NUR_Symbol& symbol : BlockTableView<NUR_Symbol>(&shader_->symbalTable)) {
        SCOPED_TRACE(symbol.id);
        kinds.insert(symbol.kind);
        if (hasUniform(&symbol)) {
            // Loading a uniform takes the kind of its symbol as a third argument, so it is wrapped
            // to fit the two that expectBack passes.
            check(symbol.uniform, tzcNUR_SaveUniformRecord, [&](auto* io, auto* record) {
                return tzcNUR_LoadUniformRecord(io, record, symbol.kind);
            });
        } else if (symbol.kind == NUR_SYM_UBO) {
            check(symbol.uniformBlock, tzcNUR_SaveUboRecord, tzcNUR_LoadUboRecord);
        } else if (symbol.kind == NUR_SYM_BUFFER) {
            check(symbol.storageBlock, tzcNUR_SaveSboRecord, tzcNUR_LoadSboRecord);
        } else if (symbol.kind == NUR_SYM_IOBLOCK) {
            check(symbol.ioBlock, tzcNUR_SaveIoBlockRecord, tzcNUR_LoadIoBlockRecord);
        }
    }
    // Guards the loop above: if the stored shader lost one of these kinds, its branch would no
    // longer run and the test would pass without checking it.
    EXPECT_THAT(kinds, testing::IsSupersetOf({NUR_SYM_UNIFORM, NUR_SYM_SAMPLER, NUR_SYM_UBO,
                                              NUR_SYM_BUFFER, NUR_SYM_IOBLOCK}));
}

TEST_F(Binary, GivesSingleEntriesOfTablesBack) {
    for (const NUR_Type& type : BlockTableView<NUR_Type>(&shader_->typeTable)) {
        expectBack(&type, {}, tzcNUR_SaveType, tzcNUR_LoadType);
    }
    for (const NUR_Const& constant : BlockTableView<NUR_Const>(&shader_->constTable)) {
        NUR_Const other;
        // The target starts full of 0x55, so a load that sets only the words its type uses leaves
        // garbage behind. The comparison covers the whole value and not just the part that is
        // written.
        std::memset(&other, 0x55, sizeof other);
        expectBack(&constant, other, tzcNUR_SaveConst, [&](auto* io, NUR_Const* loaded) {
            const TZC_ERR err = tzcNUR_LoadConst(io, loaded);
            EXPECT_EQ(std::memcmp(&loaded->value, &constant.value, sizeof constant.value), 0)
                << constant.id;
            return err;
        });
    }
    std::set<uint32_t> kinds;
    for (NUR_Function* function : functionsOf(shader_.get())) {
        // Operands and instructions are found by their ids in the current function, and written()
        // takes its function from here too.
        shader_->currentFunction = function;
        for (const NUR_Label& label : BlockTableView<NUR_Label>(&function->labelTable)) {
            // The definition is handed over in advance and not expected from the load, which sees
            // a single label here.
            expectBack(&label, {.definition = label.definition}, tzcNUR_SaveLabelEntry,
                       tzcNUR_LoadLabelEntry);
        }
        for (const NUR_Operand& operand : BlockTableView<NUR_Operand>(&function->operandTable)) {
            SCOPED_TRACE(operand.id);
            kinds.insert(operand.kind);
            expectBack(&operand, {}, tzcNUR_SaveOperand, tzcNUR_LoadOperand);
            if (operand.kind == NUR_OPND_PARAMETERS) {
                // The record is the list pointer itself, so the load gets the address of a null
                // pointer and has to put a list there. The wrapper around the save takes one level
                // of pointers away again. Phi operands below are handled in the same way.
                NUR_Parameters* list = nullptr;
                const auto save = [](auto* io, auto* of) { return tzcNUR_SaveParameters(io, *of); };
                expectBack(&operand.parameters, list, save, tzcNUR_LoadParameters);
            } else if (operand.kind == NUR_OPND_PHI) {
                NUR_PhiOperandArray* array = nullptr;
                const auto save = [](auto* io, auto* of) {
                    return tzcNUR_SavePhiOperandArray(io, *of);
                };
                expectBack(&operand.phi, array, save, tzcNUR_LoadPhiOperandArray);
            } else if (operand.kind == NUR_OPND_ARRAY) {
                const NUR_OperandLink* first = operand.indexList;
                // A list of links is written as the ids of its operands in order, ended by
                // NUR_NONE. The expected words also say that this list has exactly two links.
                EXPECT_THAT(written([&](auto* io) { return tzcNUR_SaveLinkList(io, first); }),
                            ElementsAre(first->operand->id, first->next->operand->id, NUR_NONE));
            }
        }
        for (const NUR_Inst* inst : instsOf(function)) {
            expectBack(inst, {}, tzcNUR_SaveInstruction, tzcNUR_LoadInstruction);
        }
    }
    // At least 13 kinds must have occurred, so that the loop can't lose most of its work
    // unnoticed.
    EXPECT_GT(kinds.size(), 12u);
    shader_->currentFunction = nullptr;
}

// The tables of a shader and a whole function, and the tables of the other function.
TEST_F(Binary, GivesEachPartBack) {
    // The order of the tables is written down once and used for both saving and loading, with the
    // functions passed in. The parts are read one after another from the same buffer, so both
    // sides must agree on the order. The next lambda does the same for the parts of a function.
    const auto tablesOf = [](TZC_NUR_SHADER_IO* io, auto* shader, auto strings, auto types,
                             auto constants, auto symbols, auto feedback) {
        EXPECT_EQ(strings(io, &shader->stringTable), TZC_OK);
        EXPECT_EQ(types(io, &shader->typeTable), TZC_OK);
        EXPECT_EQ(constants(io, &shader->constTable), TZC_OK);
        EXPECT_EQ(symbols(io, &shader->symbalTable), TZC_OK);
        EXPECT_EQ(feedback(io, &shader->transformFeedback), TZC_OK);
    };
    const auto partsOf = [](TZC_NUR_SHADER_IO* io, auto* function, auto symbols, auto labels,
                            auto operands, auto insts) {
        EXPECT_EQ(symbols(io, &function->localSymbolTable), TZC_OK);
        EXPECT_EQ(labels(io, &function->labelTable), TZC_OK);
        EXPECT_EQ(operands(io, &function->operandTable), TZC_OK);
        EXPECT_EQ(insts(io, function), TZC_OK);
    };
    // Writes the tables, the lists and parts of shade one by one, and main in a single call. The
    // loading below repeats this sequence by hand, so a change here needs the same change there.
    // The lambda runs twice: for the original and for what was loaded from it.
    const auto save = [&](NUR_Shader* shader) {
        std::string file(1 << 16, '\0');
        TZC_IO_BUFFER buffer = {.capacity = static_cast<uint32_t>(file.size()),
                                .data = reinterpret_cast<uint8_t*>(file.data()),
                                .fixed = true};
        TZC_NUR_SHADER_IO io = {.buffer = &buffer, .shader = shader};
        tablesOf(&io, shader, tzcNUR_SaveStringTable, tzcNUR_SaveTypeTable, tzcNUR_SaveConstTable,
                 tzcNUR_SaveSymbolTable, tzcNUR_SaveIdListRecord);
        const NUR_Function* shade = findFunction(shader, "shade");
        EXPECT_EQ(tzcNUR_SaveIdList(&io, &shade->parameters), TZC_OK);
        EXPECT_EQ(tzcNUR_SaveIdList(&io, &shade->localVariables), TZC_OK);
        EXPECT_EQ(tzcNUR_SaveIdList(&io, shader->transformFeedback.varyings), TZC_OK);
        EXPECT_EQ(tzcNUR_SaveFunctionExtraRecord(&io, shade->kernelInfo), TZC_OK);
        // Set only now, because the tables of the shader come first and the same function writes
        // the shader's symbols and a function's local ones.
        io.function = shade;
        partsOf(&io, shade, tzcNUR_SaveSymbolTable, tzcNUR_SaveLabelTable, tzcNUR_SaveOperandTable,
                tzcNUR_SaveInstructionList);
        EXPECT_EQ(tzcNUR_SaveFunction(&io, findFunction(shader, "main")), TZC_OK);
        // Cuts the 65536 bytes down to what was written, so that the two files can be compared as
        // a whole.
        file.resize(buffer.position);
        return file;
    };

    std::string file = save(shader_.get());
    const DriverShader loaded = createShader();
    // This word isn't among the parts that are written, and the numbers of registers have to lie
    // below it.
    loaded->nextVirReg = shader_->nextVirReg;
    TZC_IO_BUFFER buffer = {.capacity = static_cast<uint32_t>(file.size()),
                            .data = reinterpret_cast<uint8_t*>(file.data())};
    TZC_NUR_SHADER_IO io = {.buffer = &buffer, .shader = loaded.get()};
    tablesOf(&io, loaded.get(), tzcNUR_LoadStringTable, tzcNUR_LoadTypeTable, tzcNUR_LoadConstTable,
             tzcNUR_LoadSymbolTable, tzcNUR_LoadIdListRecord);
    NUR_Function *shade, *main;
    // The functions have to exist before their parts can be read into them. Their symbols are
    // found by name, so this can only happen after the tables are loaded.
    for (const auto& [name, function] : {std::pair{"shade", &shade}, {"main", &main}}) {
        ASSERT_EQ(
            NUR_Function_Initialize(loaded.get(), findSymbol(loaded.get(), name), function, 1),
            TZC_OK);
    }
    // Two ways to load a list are tried: here into the one that the function already has, and
    // below, for the varyings, with a null pointer and 1 as the last argument.
    NUR_IdList* parameters = &shade->parameters;
    EXPECT_EQ(tzcNUR_LoadIdListEx(&io, &parameters, 0), TZC_OK);
    EXPECT_EQ(tzcNUR_LoadIdList(&io, &shade->localVariables), TZC_OK);
    loaded->transformFeedback.varyings = nullptr;
    EXPECT_EQ(tzcNUR_LoadIdListEx(&io, &loaded->transformFeedback.varyings, 1), TZC_OK);
    EXPECT_EQ(tzcNUR_LoadFunctionExtraRecord(&io, shade), TZC_OK);
    // Must be set before the parts of shade are read, since its operands and instructions refer to
    // each other by id within the current function.
    loaded->currentFunction = shade;
    partsOf(&io, shade, tzcNUR_LoadSymbolTable, tzcNUR_LoadLabelTable, tzcNUR_LoadOperandTable,
            tzcNUR_LoadInstructionList);
    EXPECT_EQ(tzcNUR_LoadFunction(&io, main), TZC_OK);
    // Each byte was used. A load that stops a field too early would otherwise be noticed only by
    // what follows it, and after main nothing follows.
    EXPECT_EQ(buffer.position, buffer.capacity);
    // Only possible now that both functions are filled: an operand of one may name a symbol of the
    // other.
    findForeignSymbols(io);
    EXPECT_EQ(tzcNUR_LoadFixupFuncScopeSymbols(loaded.get(), &io.pendingSymbols), TZC_OK);
    EXPECT_TRUE(save(loaded.get()) == file);
    // Compares the code only, from the first function on. What is printed ahead of it includes
    // words of the shader that were not among the parts.
    const auto codeOf = [](NUR_Shader* shader) {
        const std::string text = dumpShader(shader);
        return text.substr(text.find("function @"));
    };
    EXPECT_EQ(codeOf(loaded.get()), codeOf(shader_.get()));
}

// A table whose entries are written by a function of the caller's, or as they lie.
TEST_F(Binary, GivesTablesBackEntryByEntry) {
    std::string file(1 << 16, '\0');
    TZC_IO_BUFFER buffer = {.capacity = static_cast<uint32_t>(file.size()),
                            .data = reinterpret_cast<uint8_t*>(file.data()),
                            .fixed = true};
    TZC_NUR_SHADER_IO io = {.buffer = &buffer, .shader = shader_.get()};
    // Entries of the symbol table go through these two functions. The string table gets null
    // instead, and its bytes are stored as they are.
    const auto writeSymbol = [](TZC_NUR_SHADER_IO* io, const void* entry) {
        return tzcNUR_SaveSymbol(io, static_cast<const NUR_Symbol*>(entry));
    };
    const auto readSymbol = [](TZC_NUR_SHADER_IO* io, void* entry, uint32_t block) {
        EXPECT_EQ(block, 0u);
        return tzcNUR_LoadSymbol(io, static_cast<NUR_Symbol*>(entry));
    };
    const auto save = [&](const NUR_Shader* shader) {
        // Starts again at the front of the same memory, so the returned string has to be a copy of
        // the part just written.
        buffer.position = 0;
        EXPECT_EQ(tzcNUR_SaveBlockTable(&io, &shader->stringTable, nullptr, NUR_NAME_UPPER_BOUND),
                  TZC_OK);
        // Types come before symbols, because a symbol names its type and its name by id and both
        // must be there when it is loaded.
        EXPECT_EQ(tzcNUR_SaveTypeTable(&io, &shader->typeTable), TZC_OK);
        EXPECT_EQ(tzcNUR_SaveBlockTable(&io, &shader->symbalTable, writeSymbol, 0), TZC_OK);
        return file.substr(0, buffer.position);
    };
    const std::string saved = save(shader_.get());
    const DriverShader loaded = createShader();
    loaded->nextVirReg = shader_->nextVirReg;
    // The same io now loads into the other shader, and it collects the symbols that are completed
    // by the last call.
    io.shader = loaded.get();
    buffer.position = 0;
    EXPECT_EQ(tzcNUR_LoadBlockTable(&io, &loaded->stringTable, nullptr), TZC_OK);
    EXPECT_EQ(tzcNUR_LoadTypeTable(&io, &loaded->typeTable), TZC_OK);
    EXPECT_EQ(tzcNUR_LoadBlockTable(&io, &loaded->symbalTable, readSymbol), TZC_OK);
    // Loading must end exactly where saving did.
    EXPECT_EQ(buffer.position, saved.size());
    EXPECT_EQ(tzcNUR_LoadFixupFuncScopeSymbols(loaded.get(), &io.pendingSymbols), TZC_OK);

    // The index that finds the entries lists each of them once.
    buffer.position = 0;
    // The index is a row of ids with NUR_NONE at its end. Their order depends on the hashes, so
    // they are compared without regard to order, but a missing or doubled id still fails.
    EXPECT_EQ(tzcNUR_SaveHashIndex(&io, &shader_->constTable), TZC_OK);
    std::vector<uint32_t> ids(buffer.position / 4);
    std::memcpy(ids.data(), file.data(), buffer.position);
    EXPECT_EQ(ids.back(), NUR_NONE);
    ids.pop_back();
    std::vector<uint32_t> expected;
    for (const NUR_Const& constant : BlockTableView<NUR_Const>(&shader_->constTable))
        expected.push_back(constant.id);
    EXPECT_THAT(ids, testing::UnorderedElementsAreArray(expected));
}

TEST_F(Binary, SingleValuesHaveTheirSizes) {
    uint8_t bytes[32] = {};
    TZC_IO_BUFFER buffer = {.capacity = sizeof bytes, .data = bytes, .fixed = true};
    TZC_NUR_SHADER_IO io = {.buffer = &buffer};
    // Saves a value and loads it from the same place, and both must move the position by the same
    // size. The size is checked as well, since a save and a load that were both too wide would
    // still agree on the value. The samples use their upper bits or a sign, so a cut-off would
    // show.
    const auto pass = [&](auto save, auto load, auto value, uint32_t size) {
        buffer.position = 0;
        EXPECT_EQ(save(&io, value), TZC_OK);
        EXPECT_EQ(buffer.position, size);
        buffer.position = 0;
        auto loaded = decltype(value)();
        EXPECT_EQ(load(&io, &loaded), TZC_OK);
        EXPECT_EQ(loaded, value);
        EXPECT_EQ(buffer.position, size);
    };
    pass(tzcNUR_SaveInt, tzcNUR_LoadInt, int32_t{-123456789}, 4);
    pass(tzcNUR_SaveUint, tzcNUR_LoadUint, uint32_t{0xfedcba98}, 4);
    pass(tzcNUR_SaveShort, tzcNUR_LoadShort, int16_t{-12345}, 2);
    pass(tzcNUR_SaveUshort, tzcNUR_LoadUshort, uint16_t{0xfedc}, 2);
    pass(tzcNUR_SaveFloat, tzcNUR_LoadFloat, -1.5f, 4);
    pass(tzcNUR_SaveChar, tzcNUR_LoadChar, uint8_t{0xfe}, 1);
    buffer.position = 0;
    EXPECT_EQ(tzcNUR_SaveBlock(&io, "block", 5), TZC_OK);
    // One byte more than the block, because the terminator isn't saved and the comparison needs
    // one.
    char loaded[6] = "";
    buffer.position = 0;
    EXPECT_EQ(tzcNUR_LoadBlock(&io, loaded, 5), TZC_OK);
    EXPECT_STREQ(loaded, "block");
    // The position is 5 of 32 after the block, so 27 bytes remain: asking for 27 is fine, and 28
    // is one too many.
    EXPECT_EQ(tzcNUR_LoadCheckRemaining(&io, 27), TZC_OK);
    EXPECT_EQ(tzcNUR_LoadCheckRemaining(&io, 28), TZC_ERR_TOO_SHORT);
}

// Drivers find a program by their hash.
TEST_F(Binary, EqualShadersHaveEqualBytes) {
    // Makes the same shader twice, at different addresses. An address in the file, or bytes that
    // were never set, would make the two files differ.
    for (const uint32_t seed : seeds(12)) {
        const std::string first = saveShader(makeRandomShader(seed).get());
        const ShaderPtr between = makeRandomShader(seed + 1);  // has taken what memory was freed
        EXPECT_EQ(saveShader(makeRandomShader(seed).get()), first) << seed;
    }
}

TEST_F(Binary, FitsIntoTheSizeThatItReports) {
    const std::string file = saveShader(shader_.get());
    uint32_t reported = 0;
    ASSERT_EQ(tzcQueryShaderBinarySize(shader_.get(), &reported), 0);
    // The reported size is an upper bound and may be larger than the file.
    ASSERT_GE(reported, file.size());

    const auto length = static_cast<uint32_t>(file.size());
    // Both the reported size and the exact length must do. The pointer is passed by address, but
    // it has to stay on the caller's memory.
    for (uint32_t size : {reported, length}) {
        std::string area(size, '?');
        void* data = area.data();
        EXPECT_EQ(tzcSaveShaderToBinary(shader_.get(), &data, &size), 0);
        EXPECT_EQ(data, area.data());
        // With the reported size there may be room behind the file, so only the beginning is
        // compared.
        EXPECT_TRUE(area.starts_with(file));
    }
    std::string area(length, '?');
    void* data = area.data();
    // One byte too few. The area itself has the full length, so its last character lies just
    // behind the size that was given, and it must still be the '?' from before.
    uint32_t size = length - 1;
    EXPECT_LT(tzcSaveShaderToBinary(shader_.get(), &data, &size), 0);
    EXPECT_EQ(data, area.data());
    EXPECT_EQ(area.back(), '?');
}

// ---- files that are not to be trusted

TEST_F(Binary, TellsWhatOtherVersionsAndChipsHaveSaved) {
    const std::string file = saveShader(shader_.get());
    const struct {
        // Offset of the header word that is changed: 4 and 8 are the version and the file word, 12
        // and 16 the model and revision of the chip.
        size_t at;
        // Decides only what is printed, not the result, which is the same error in all cases. Mode
        // 5 has no prefix of its own, so its message begins with the colon.
        uint32_t mode;
        const char* message;
    } cases[] = {
        {4, NUR_LOAD_WARN,
         "WARN: Shader file version 0x7 doesn't match current version 0x22010000.\n"},
        {8, NUR_LOAD_ERROR, "ERROR: Shader file 0x7 doesn't match current file 0xcc3e98a4.\n"},
        {4, 5, ": Shader file version 0x7 doesn't match current version 0x22010000.\n"},
        {4, NUR_LOAD_INFO, ""},
        {12, NUR_LOAD_INFO, ""},
        {16, NUR_LOAD_INFO, ""},
    };
    // With this option at 0, the cases with NUR_LOAD_INFO are expected to print nothing.
    ztGetOptimizerOption()[ztOPTION_DUMP_OPTIMIZER] = 0;
    for (const auto& [at, mode, message] : cases) {
        std::string other = file;
        // Four bytes are copied: the three that are written out and the terminator of the literal.
        // Read as a little-endian word they give 7.
        std::memcpy(&other[at], "\7\0\0", 4);
        hepTestCaptureConsole();
        EXPECT_EQ(load(other, mode), TZC_ERR_VERSION_MISMATCH);
        EXPECT_EQ(hepTestTakeConsole(), message);
    }
}

TEST_F(Binary, TakesNoPartOfAFile) {
    const std::string file = saveShader(shader_.get());
    // Tries each length up to 600 and then one in 23, which keeps the test short while the
    // beginning is covered byte by byte.
    for (size_t size = 0; size < file.size(); size += size < 600 ? 1 : 23) {
        ASSERT_EQ(load(file.substr(0, size), NUR_LOAD_ERROR), TZC_ERR_TOO_SHORT) << size;
    }
    // A byte in front shifts the opening tag, and on the next line the closing one is spoiled.
    // Both files have enough bytes, so the error is a different one from that of a cut file.
    EXPECT_EQ(load("S" + file, NUR_LOAD_ERROR), TZC_ERR_INVALID_DATA);
    EXPECT_EQ(load(file.substr(0, file.size() - 1) + "?", NUR_LOAD_ERROR), TZC_ERR_INVALID_DATA);
}

// The source of the main function's n-th MOV.
NUR_Operand*& source(NUR_Shader* shader, uint32_t n) {
    // Because of the &&, n goes down only at a MOV. With n = 1 the first MOV brings it to 0 and
    // the second one is returned. The result is a reference, so a caller can also put another
    // operand in its place.
    for (NUR_Inst* inst : instsOf(findFunction(shader, "main"))) {
        if (inst->opcode == NUR_OP_MOV && !n--) return inst->src[0];
    }
    // There is no operand to refer to, and going on would hide that the stored shader has fewer
    // MOVs than the test needs.
    std::abort();
}

// nextVirReg is one past the last register: if it is 10, this finds the symbol of register 9.
NUR_Symbol* lastRegister(NUR_Shader* shader) {
    return NUR_Shader_FindVirRegSymbol(shader, shader->nextVirReg - 1);
}

// An id that no table here reaches. It differs from NUR_NONE, which some fields use to say that
// there is nothing.
constexpr uint32_t kNoId = 0xfffff;

// Whoever compiles a loaded shader relies on all that holds between two passes.
TEST_F(Binary, RefusesWhatNoPassCanTake) {
    // Each case names one broken rule and breaks it in a shader that is otherwise whole. The keys
    // are pointers and sorted by address, so the cases need not run in the order of this list and
    // must not depend on each other.
    const std::map<const char*, void (*)(NUR_Shader*)> cases = {
        {"an operand of two instructions",
         [](NUR_Shader* shader) { source(shader, 1) = source(shader, 2); }},
        {"an operand in itself",
         [](NUR_Shader* shader) {
             // The operand becomes a field whose base is the operand itself, so following the
             // bases would have no end.
             NUR_Operand* operand = source(shader, 0);
             operand->kind = NUR_OPND_FIELD;
             operand->base = operand;
         }},
        {"a label as a value",
         [](NUR_Shader* shader) {
             NUR_Function* main = findFunction(shader, "main");
             uint32_t id;
             ASSERT_EQ(NUR_Function_AddLabel(main, nullptr, &id), 0u);
             NUR_Operand_SetLabel(source(shader, 0),
                                  BlockTableView<NUR_Label>(&main->labelTable).find(id));
         }},
        {"a struct in itself",
         [](NUR_Shader* shader) {
             const NUR_Symbol* pairs = findSymbol(shader, "pairs");
             // Goes through the array "pairs" to its struct, whose first field then gets the
             // struct itself as its type. Such a struct has no finite size.
             const uint32_t structId = typeAt(shader, pairs->typeId)->baseTypeId;
             symbolAt(shader, fieldsOf(typeAt(shader, structId))[0])->typeId = structId;
         }},
        {"a uniform in another's place",
         [](NUR_Shader* shader) { ++symbolAt(shader, shader->uniforms.ids[0])->uniform->index; }},
        {"an output that is listed twice",
         [](NUR_Shader* shader) {
             (void)NUR_IdList_Add(&shader->outputs, shader->outputs.ids[0]);
         }},
        {"an output among the inputs",
         [](NUR_Shader* shader) {
             (void)NUR_IdList_Add(&shader->attributes, shader->outputs.ids[0]);
         }},
        {"a fifth channel",
         [](NUR_Shader* shader) {
             // The swizzle of a destination has one bit per channel. Four channels make 0xf, and
             // 0x1f adds a fifth bit.
             for (NUR_Inst* inst : instsOf(findFunction(shader, "main")))
                 if (inst->opcode == NUR_OP_MOV) inst->dest->swizzle = 0x1f;
         }},
        {"a move of a library without its source",
         [](NUR_Shader* shader) {
             shader->kind = NUR_SHADER_LIBRARY;
             shader->level = NUR_LEVEL_MIDDLE;
             for (NUR_Inst* inst : instsOf(findFunction(shader, "main")))
                 if (inst->opcode == NUR_OP_MOV) inst->srcCount = 0;
         }},
        {"a register behind the last",
         [](NUR_Shader* shader) { lastRegister(shader)->regNumber = shader->nextVirReg; }},
        {"a register of a texture",
         [](NUR_Shader* shader) {
             lastRegister(shader)->variableId = findSymbol(shader, "tex")->id;
         }},
        {"a local register of no function",
         [](NUR_Shader* shader) {
             NUR_Symbol* reg = lastRegister(shader);
             reg->flags |= NUR_SYMFLAG_LOCAL;
             reg->ownerFunction = nullptr;
             reg->variableId = NUR_ID_LOCAL;
         }},
        {"a call with an argument too few",
         [](NUR_Shader* shader) {
             for (NUR_Inst* inst : instsOf(findFunction(shader, "main")))
                 if (inst->opcode == NUR_OP_PARM) --inst->src[0]->parameters->count;
         }},
        {"a call without its arguments",
         [](NUR_Shader* shader) {
             for (NUR_Inst* inst : instsOf(findFunction(shader, "main")))
                 if (inst->opcode == NUR_OP_PARM) inst->srcCount = 0;
         }},
        {"a function as a value",
         [](NUR_Shader* shader) {
             source(shader, 0)->kind = NUR_OPND_FUNCTION;
             source(shader, 0)->function = findFunction(shader, "main");
         }},
        {"an intrinsic's name in a move",
         [](NUR_Shader* shader) {
             source(shader, 0)->kind = NUR_OPND_INTRINSIC;
             source(shader, 0)->intrinsic = NUR_INTRIN_LAST;
         }},
        {"a result as a value", [](NUR_Shader* shader) { source(shader, 0)->isDest = 1; }},
        {"a value of no type", [](NUR_Shader* shader) { source(shader, 0)->typeId = kNoId; }},
        {"an instruction of no type",
         [](NUR_Shader* shader) { lastInst(findFunction(shader, "main"))->typeId = kNoId; }},
        {"a name that is not there",
         [](NUR_Shader* shader) { findSymbol(shader, "t")->nameId = kNoId; }},
        {"a local variable that is not there",
         [](NUR_Shader* shader) {
             // With NUR_ID_LOCAL set, the id is meant for the function's own symbols, and it isn't
             // found there either.
             NUR_Function* main = findFunction(shader, "main");
             (void)NUR_IdList_Add(&main->localVariables, NUR_ID_LOCAL | kNoId);
         }},
        {"an output's register that is not there",
         [](NUR_Shader* shader) { (void)NUR_IdList_Add(&shader->outputRegs, kNoId); }},
        {"a patch output's register that is not there",
         [](NUR_Shader* shader) { (void)NUR_IdList_Add(&shader->perPatchOutputRegs, kNoId); }},
        {"a shared variable that is not there",
         [](NUR_Shader* shader) { (void)NUR_IdList_Add(&shader->sharedVariables, kNoId); }},
        {"an output among the storage blocks",
         [](NUR_Shader* shader) {
             (void)NUR_IdList_Add(&shader->storageBlocks, shader->outputs.ids[0]);
         }},
        {"an output among the interface blocks",
         [](NUR_Shader* shader) {
             (void)NUR_IdList_Add(&shader->ioBlocks, shader->outputs.ids[0]);
         }},
        {"any number of registers", [](NUR_Shader* shader) { shader->nextVirReg = 0x30000000; }},
        {"a pointer to a pointer, and so on",
         [](NUR_Shader* shader) {
             uint32_t id = NUR_TYPE_FLOAT;
             // Each round makes a pointer to the type of the round before, as id is both input and
             // output. This gives a chain of 300, while the test after this one expects structs
             // nested 200 deep to load.
             for (int i = 0; i < 300; ++i)
                 ASSERT_EQ(NUR_Shader_AddPointerType(shader, id, 0, 0, &id), TZC_OK);
         }},
        {"a struct in the one before it, and so on",
         [](NUR_Shader* shader) {
             std::vector<uint32_t> ids(300);
             uint32_t nameId, fieldId;
             ASSERT_EQ(NUR_Shader_AddString(shader, "part", &nameId), TZC_OK);
             for (uint32_t& id : ids)
                 ASSERT_EQ(NUR_Shader_AddStructType(shader, 0, nameId, 1, &id), TZC_OK);
             // Struct i gets one field of the type of struct i + 1, so the first struct contains
             // all the others. The last one stays without a field, which makes 299 fields for 300
             // structs.
             for (size_t i = 0; i + 1 < ids.size(); ++i) {
                 ASSERT_EQ(NUR_Shader_AddFieldSymbol(shader, nameId, typeAt(shader, ids[i + 1]),
                                                     typeAt(shader, ids[i]), 0, &fieldId),
                           TZC_OK);
                 ASSERT_EQ(NUR_Type_AddField(shader, typeAt(shader, ids[i]), fieldId), TZC_OK);
             }
         }},
        {"a constant of no type",
         [](NUR_Shader* shader) { constantAt(shader, 0)->typeId = kNoId; }},
        {"a uniform without its record",
         [](NUR_Shader* shader) { findSymbol(shader, "tint")->uniform = nullptr; }},
        {"a uniform whose record has no type either",
         [](NUR_Shader* shader) {
             // The type could come from the record or from the symbol, so both are taken away.
             NUR_Symbol* tint = findSymbol(shader, "tint");
             tint->uniform->typeId = kNoId;
             tint->typeId = NUR_NONE;
         }},
        {"a symbol that belongs to a variable instead of a function",
         [](NUR_Shader* shader) {
             // Static, because the shader is saved after this lambda has returned and the owner is
             // still read then. Its symbolId leads to "pairs", which is a variable and not a
             // function.
             static NUR_Function variable;
             variable.symbolId = findSymbol(shader, "pairs")->id;
             NUR_Symbol* t = findSymbol(shader, "t");
             t->flags |= NUR_SYMFLAG_LOCAL;
             t->ownerFunction = &variable;
         }},
        {"a type of another name",
         [](NUR_Shader* shader) {
             // Changes the first letter of the name in the string table, while the type keeps its
             // id. The length stays the same, so the tables still fit together.
             const uint32_t id = builtinType(NUR_TYPE_FLOAT).nameId;
             ++*static_cast<char*>(entryAt(shader->stringTable, id));
         }},
        {"a field in itself",
         [](NUR_Shader* shader) {
             const uint32_t pair = typeAt(shader, findSymbol(shader, "pairs")->typeId)->baseTypeId;
             NUR_Symbol* field = symbolAt(shader, fieldsOf(typeAt(shader, pair))[0]);
             // Looking for the outermost container would then come back to the same field again
             // and again.
             field->containerId = field->id;
         }},
    };
    for (const auto& [what, damage] : cases) {
        const ShaderPtr shader = makeStoredShader();
        damage(shader.get());
        // The error is the same for all cases and doesn't mean that bytes are missing: the files
        // are complete, but their content is refused.
        EXPECT_EQ(load(saveShader(shader.get()), NUR_LOAD_ERROR), TZC_ERR_TOO_SHORT) << what;
    }
}

// The limits are far from what programs have: structures of many members, and many in one another.
TEST_F(Binary, LoadsLargeStructures) {
    // Pairs of depth and width: one struct with 700 members, three levels of 30, and 200 levels of
    // one. Three levels of 30 take only 90 field symbols but stand for 30 * 30 * 30 = 27000
    // vectors.
    for (const auto& [depth, width] : {std::pair(1u, 700u), {3u, 30u}, {200u, 1u}}) {
        const ShaderPtr shader = makeStoredShader();
        uint32_t nameId, memberId, fieldId, id = NUR_TYPE_FLOAT_X4;
        ASSERT_EQ(NUR_Shader_AddString(shader.get(), "part", &nameId), TZC_OK);
        for (uint32_t i = 0; i < depth; ++i) {
            // The type made in the last round is the type of the members in this one, so the
            // structs grow from the inside out. It must be kept here because the next call
            // overwrites id.
            const uint32_t part = id;
            ASSERT_EQ(NUR_Shader_AddStructType(shader.get(), 0, nameId, 1, &id), TZC_OK);
            for (uint32_t member = 0; member < width; ++member) {
                const std::string name = "member" + std::to_string(member);
                ASSERT_EQ(NUR_Shader_AddString(shader.get(), name.c_str(), &memberId), TZC_OK);
                ASSERT_EQ(
                    NUR_Shader_AddFieldSymbol(shader.get(), memberId, typeAt(shader.get(), part),
                                              typeAt(shader.get(), id), 0, &fieldId),
                    TZC_OK);
                ASSERT_EQ(NUR_Type_AddField(shader.get(), typeAt(shader.get(), id), fieldId),
                          TZC_OK);
            }
        }
        uint32_t holderId;
        // Wraps the result once more, as an array of three inside a struct, so that nesting
        // through an array is loaded as well.
        ASSERT_EQ(NUR_Shader_AddArrayType(shader.get(), id, 3, 0, &id), TZC_OK);
        ASSERT_EQ(NUR_Shader_AddStructType(shader.get(), 0, nameId, 1, &holderId), TZC_OK);
        ASSERT_EQ(NUR_Shader_AddFieldSymbol(shader.get(), nameId, typeAt(shader.get(), id),
                                            typeAt(shader.get(), holderId), 0, &fieldId),
                  TZC_OK);
        ASSERT_EQ(NUR_Type_AddField(shader.get(), typeAt(shader.get(), holderId), fieldId), TZC_OK);
        EXPECT_EQ(load(saveShader(shader.get()), NUR_LOAD_ERROR), TZC_OK) << depth;
    }
}

TEST_F(Binary, ASourceTextThatIsGoneLeavesTheRestAlone) {
    // Only the pointer is cleared, and the size still says 4. The file must go by the text that is
    // there, so the loaded shader has a size of 0.
    shader_->sourceText = nullptr;
    const DriverShader loaded = loadShader(saveShader(shader_.get()));
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->sourceTextSize, 0u);
    EXPECT_EQ(dumpShader(loaded.get()), dumpShader(shader_.get()));
}

// Its last block can be empty when memory ran out behind a new one.
TEST_F(Binary, LoadsStringsThatFillTheirBlocks) {
    // Builds by hand the state in which the first block is given up and the second was just opened
    // with nothing in it. The unused end of the first block is zeroed, because it now counts as
    // part of a full block and goes into the file.
    TZC_BLOCK_TABLE& strings = shader_->stringTable;
    ASSERT_EQ(tzcBT_ReserveBlocks(&strings, 2, true), 0u);
    std::memset(strings.blocks[0] + strings.usedBytes, 0, strings.blockSize - strings.usedBytes);
    strings.currentBlock = 1;
    strings.usedBytes = 0;
    const std::string file = saveShader(shader_.get());
    EXPECT_TRUE(saveShader(loadShader(file).get()) == file);
}

// What loads all the same is whole. The fuzzer looks further.
TEST_F(Binary, LoadsAlteredFilesWholeOrNotAtAll) {
    const std::string file = saveShader(shader_.get());
    uint32_t refusedCount = 0;
    // Starts behind the 20 bytes of the header, which have tests of their own. As 53 is one more
    // than a multiple of 4, the offsets 20, 73, 126 and 179 hit all four positions within a word,
    // so changes also fall across two fields.
    for (size_t at = 20; at + 4 <= file.size(); at += 53) {
        for (uint32_t word : {0u, 0x7fffffffu, NUR_NONE}) {
            std::string altered = file;
            std::memcpy(&altered[at], &word, sizeof word);
            const DriverShader loaded = loadShader(altered);
            refusedCount += !loaded;
            if (!loaded) continue;
            EXPECT_THAT(checkShader(loaded.get()), IsEmpty()) << at;
            // The text isn't compared. Printing must get through the shader without failing, and
            // it sets the instruction numbers before the two files are made.
            dumpShader(loaded.get());
            EXPECT_TRUE(saveShader(copyShader(loaded.get()).get()) == saveShader(loaded.get()));
        }
    }
    // Makes sure that the changes matter: if nearly all altered files loaded, the checks above
    // would say little about refusing.
    EXPECT_GT(refusedCount, 300u);
}

}  // namespace
