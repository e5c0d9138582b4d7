// What drivers read of a shader through functions that the library itself does not call.
#include <gmock/gmock.h>

#include "bed/chip.h"
#include "bed/refusal.h"
#include "bed/results.h"
#include "hep_test.h"
#include "legacy/shader/code/builder.h"
#include "legacy/shader/code/calls.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/samples.h"
#include "legacy/shader/shader.h"
#include "tzc/hints.h"
#include "tzc/legacy/link.h"
#include "tzc/legacy/merge.h"

using namespace testing;

namespace {

// Holds a vertex shader and a kernel program that are made anew for each test, so a test may
// overwrite fields of their records without putting them back.
class LegacyAccessors : public Test {
  protected:
    void SetUp() override { useChip(); }
    // With what no test looks at.
    void TearDown() override {
        noteResult(vertex_);
        noteResult(program_);
    }

    // The owners stand before the plain pointers because members are initialized in the order of
    // their declaration, and the pointers are taken from them.
    const LegacyShaderPtr vertexOwner_ = richVertexShader(), programOwner_ = richKernelProgram();
    ztSHADER* const vertex_ = vertexOwner_.get();
    ztSHADER* const program_ = programOwner_.get();
    // This is the kernel at position 1, not 0, so an answer of 1 can be told from a plain zero in
    // the tests that look for its index.
    ztKERNEL_FUNCTION* const first_ = program_->kernelFunctions[1];
};

// What a function gives through its last argument.
template <class Value, class Get, class... Arguments>
Value given(Get get, const Arguments&... arguments) {
    // Lets a getter stand inside an expectation: the status goes to require, and the value comes
    // back as the result. It fits just those getters that have a single result in the last place;
    // the others are called directly.
    Value value{};
    require(get(arguments..., &value));
    return value;
}
template <class Get, class... Arguments>
uint32_t number(Get get, const Arguments&... arguments) {
    // Most counts and switches are uint32_t, and naming that type here lets the calls leave out
    // the template argument.
    return given<uint32_t>(get, arguments...);
}

// Each record by its position, and none behind the last.
template <class Record, class GetCount, class Get>
void expectAll(const ztSHADER* shader, Record* const* records, uint32_t count, GetCount getCount,
               Get get) {
    // With an empty list the loop below would check nothing, so the sample has to hold at least
    // one record of the kind.
    EXPECT_GT(count, 0u);
    EXPECT_EQ(number(getCount, shader), count);
    for (uint32_t i = 0; i < count; ++i) EXPECT_EQ(given<Record*>(get, shader, i), records[i]);
    // Starts as a real record, so the null afterwards shows that the getter wrote it. The position
    // asked for is count, the first one behind the end, and the status is dropped because just the
    // pointer matters here.
    Record* none = *records;
    (void)get(shader, count, &none);
    EXPECT_EQ(none, nullptr);
}

TEST_F(LegacyAccessors, GiveTheRecordsInTheirOrder) {
    const ztSHADER* v = vertex_;
    expectAll(v, v->attributes, v->attributeCount, ztSHADER_GetAttributeCount,
              ztSHADER_GetAttribute);
    expectAll(v, v->outputs, v->outputCount, ztSHADER_GetOutputCount, ztSHADER_GetOutput);
    expectAll(v, v->variables, v->variableCount, ztSHADER_GetVariableCount, ztSHADER_GetVariable);
    expectAll(v, v->uniforms, v->uniformCount, ztSHADER_GetKernelUniformCount, ztSHADER_GetUniform);
    expectAll(v, v->uniformBlocks, v->uniformBlockCount, ztSHADER_GetUniformBlockCount,
              ztSHADER_GetUniformBlock);
    expectAll(v, v->storageBlocks, v->storageBlockCount, ztSHADER_GetStorageBlockCount,
              ztSHADER_GetStorageBlock);
    expectAll(v, v->ioBlocks, v->ioBlockCount, ztSHADER_GetIoBlockCount, ztSHADER_GetIoBlock);
    // The kernel functions come from the program, while the other lists are those of the vertex
    // shader.
    expectAll(program_, program_->kernelFunctions, program_->kernelFunctionCount,
              ztSHADER_GetKernelFunctionCount, ztSHADER_GetKernelFunction);
}

TEST_F(LegacyAccessors, FindRecordsByWhatIsKnownOfThem) {
    // Takes any number of keys, since a search by name needs the text and its length, while one by
    // index or address needs a single number. The name is handed back because it reads better in a
    // failure than a pointer.
    const auto uniformAt = [&](auto get, auto... key) {
        return given<ztUNIFORM*>(get, vertex_, key...)->name;
    };
    EXPECT_STREQ(uniformAt(ztSHADER_GetUniformByName, "heights", 7), "heights");
    EXPECT_STREQ(uniformAt(ztSHADER_GetUniformByUniformIndex, uint16_t{1}), "s");
    EXPECT_STREQ(uniformAt(ztSHADER_GetUniformByPhysicalAddress, 0), "heights");
    EXPECT_STREQ(given<ztVARIABLE*>(ztSHADER_GetVariableByName, vertex_, "array", 5)->name,
                 "array");
    const auto outputAt = [&](auto get, auto key) { return given<ztOUTPUT*>(get, vertex_, key); };
    EXPECT_EQ(outputAt(ztSHADER_GetOutputByBuiltinId, ztBUILTIN_POSITION), vertex_->outputs[0]);
    EXPECT_EQ(outputAt(ztSHADER_GetOutputByTempIndex, 3), vertex_->outputs[2]);
    // Each 4x4 matrix fills four temps, so m[0] holds t2 to t5 and m[1] holds t6 to t9, and each
    // element has an output record of its own. The table asks for the first and last temp of both,
    // for t10 behind them, and for t1, which belongs to no output and gives null.
    const LegacyShaderPtr matrices =
        parseLegacy("vertex\noutput matrix4x4 m[2] = t2\noutput float4 last = t10");
    for (const auto& [temp, index] : {std::pair{1, -1}, {2, 0}, {5, 0}, {6, 1}, {9, 1}, {10, 2}})
        EXPECT_EQ(given<ztOUTPUT*>(ztSHADER_GetOutputByTempIndex, matrices.get(), temp),
                  index < 0 ? nullptr : matrices->outputs[index])
            << temp;
    // The head of a kernel is the index of its first code.
    const uint32_t head = first_->function.codeStart;
    EXPECT_EQ(given<ztKERNEL_FUNCTION*>(ztSHADER_GetKernelFunctionByHeadIndex, program_, head),
              first_);
    ztKERNEL_FUNCTION* kernel;
    // Called without the helper because a failure is wanted: a code index at which no kernel
    // begins is an error here, unlike the unowned temp above, which gives a null record.
    EXPECT_EQ(ztSHADER_GetKernelFunctionByHeadIndex(program_, 9999, &kernel),
              ztSTATUS_NAME_NOT_FOUND);
}

TEST_F(LegacyAccessors, SayWhichRoutineCodeBelongsToOrCalls) {
    // The result is a position in one of two lists, and the flag says which: 0 for functions, 1
    // for kernelFunctions. That is why the same number could stand for two routines if the flag
    // were ignored.
    const ztFUNCTION* through = program_->functions[0];
    const struct {
        // Two cases ask one code behind the start, so a search that knows only the heads would
        // fail, and the third asks for a head itself. Code 9999 lies in no routine and gives
        // UINT32_MAX with the flag at 0.
        uint32_t index, wanted, isKernel;
    } cases[] = {{through->codeStart + 1, 0, 0},
                 {first_->function.codeStart + 1, 1, 1},
                 {program_->kernelFunctions[2]->function.codeStart, 2, 1},
                 {9999, UINT32_MAX, 0}};
    for (const auto& [index, wanted, isKernel] : cases) {
        uint32_t flag = 0;
        EXPECT_EQ(ztSHADER_FindFunctionByCodeIndex(program_, index, &flag), wanted);
        EXPECT_EQ(flag, isKernel);
    }
    // A call may name its target by label or by the index of the first code, and both ways have to
    // lead to the same routine.
    for (const bool byLabel : {false, true}) {
        const auto target = [&](const ztFUNCTION* routine) {
            return byLabel ? routine->label : routine->codeStart;
        };
        // Starts at 1 so that the 0 expected for a plain function has to be written by the call.
        uint32_t flag = 1;
        EXPECT_EQ(_ztSHADER_FindCallee(program_, target(through), &flag), 0);
        EXPECT_EQ(flag, 0);
        EXPECT_EQ(_ztSHADER_FindCallee(program_, target(&first_->function), &flag), 1);
        EXPECT_EQ(flag, 1);
    }
    // The flag is optional, and a target that fits nothing gives UINT32_MAX.
    EXPECT_EQ(_ztSHADER_FindCallee(program_, 9999, nullptr), UINT32_MAX);
}

TEST_F(LegacyAccessors, DescribeInputsAndOutputs) {
    ztATTRIBUTE* turn = vertex_->attributes[1];
    uint32_t type, length;
    require(ztATTRIBUTE_GetType(vertex_, turn, &type, &length));
    // A matrix that is no array counts as one element, so the length is 1 and not the number of
    // its columns.
    EXPECT_EQ(std::pair(type, length), std::pair(uint32_t{ztTYPE_FLOAT_2X2}, 1u));
    EXPECT_EQ(given<uint16_t>(ztATTRIBUTE_GetIndex, turn), 1);
    EXPECT_EQ(given<int32_t>(ztATTRIBUTE_GetLocation, turn), 4);
    EXPECT_EQ(number(ztATTRIBUTE_GetPrecision, turn), ztPRECISION_MEDIUM);
    require(ztATTRIBUTE_SetPrecision(turn, ztPRECISION_LOW));
    EXPECT_EQ(number(ztATTRIBUTE_GetPrecision, turn), ztPRECISION_LOW);
    // Sets one flag at a time and packs the five answers into bits 0 to 4. With the per-patch flag
    // alone the sum has to be 0x2, so a getter that looks at a wrong flag shows up as a missing or
    // an extra bit.
    for (const auto& [flag, wanted] : {std::pair{ztATTRIBUTE_FLAG_ENABLED, 0x1},
                                       {ztATTRIBUTE_FLAG_PER_PATCH, 0x2},
                                       {ztATTRIBUTE_FLAG_SAMPLE, 0x4},
                                       {ztATTRIBUTE_FLAG_FEEDS_POSITION, 0x8},
                                       {ztATTRIBUTE_FLAG_IS_POSITION, 0x10}}) {
        turn->flags = flag;
        // One call answers both questions about the position, hence two results that are shifted
        // into bits 3 and 4.
        uint32_t feeds, is;
        require(ztATTRIBUTE_IsPosition(turn, &feeds, &is));
        EXPECT_EQ(number(ztATTRIBUTE_IsEnabled, turn) | number(ztATTRIBUTE_IsPerPatch, turn) << 1 |
                      number(ztATTRIBUTE_IsSample, turn) << 2 | feeds << 3 | is << 4,
                  wanted);
    }

    ztOUTPUT* uv = vertex_->outputs[2];
    const char* name;
    require(ztOUTPUT_GetName(vertex_, uv, false, &length, &name));
    EXPECT_EQ(std::string_view(name, length), "uv");
    require(ztOUTPUT_GetType(uv, &type, &length));
    EXPECT_EQ(std::pair(type, length), std::pair(uint32_t{ztTYPE_FLOAT_X2}, 2u));
    // Either result may be declined with a null pointer.
    require(ztOUTPUT_GetType(uv, nullptr, nullptr));
    // The index is 3 though the record lies at position 2 in outputs, so the two must not be mixed
    // up.
    EXPECT_EQ(number(ztOUTPUT_GetIndex, uv), 3);
    EXPECT_EQ(given<int32_t>(ztOUTPUT_GetLocation, vertex_->outputs[3]), 5);
    require(ztOUTPUT_SetLayoutQualifier(uv, 6));
    EXPECT_EQ(number(ztOUTPUT_GetLayoutQualifier, uv), 6);

    uint32_t isArray;
    // The first of the two varyings captures the single element uv[1]. Its type is therefore a
    // plain float2 and isArray is 0, although uv itself has two elements.
    EXPECT_EQ(number(ztSHADER_GetTransformFeedbackVaryingCount, vertex_), 2);
    require(
        ztSHADER_GetTransformFeedbackVarying(vertex_, 0, &name, &length, &type, &isArray, nullptr));
    EXPECT_EQ(std::string_view(name, length), "uv[1]");
    EXPECT_EQ(std::pair(type, isArray), std::pair(uint32_t{ztTYPE_FLOAT_X2}, 0u));
    // Varying 0 reads its type from uv, so changing declaredType there changes the stride. The
    // sizes are in bytes: a float2 takes 2 * 4 = 8, a 4x3 matrix 12 * 4 = 48, a bool 4 and a long2
    // 2 * 8 = 16. Types that cannot be captured this way give 0 without an error.
    for (const auto& [captured, size] : {std::pair{ztTYPE_FLOAT_X2, 8},
                                         {ztTYPE_FLOAT_4X3, 48},
                                         {ztTYPE_BOOL, 4},
                                         {ztTYPE_LONG_X2, 16},
                                         {ztTYPE_HALF_X4, 0},
                                         {ztTYPE_SAMPLER_2D, 0}}) {
        uv->declaredType = captured;
        EXPECT_EQ(number(ztSHADER_GetTransformFeedbackVaryingStrideSeparate, vertex_, 0), size)
            << captured;
    }
    // There are two varyings, so position 2 is the first one behind the end.
    EXPECT_EQ(ztSHADER_GetTransformFeedbackVaryingStrideSeparate(vertex_, 2, &length),
              ztSTATUS_INVALID_DATA);
    EXPECT_EQ(ztSHADER_GetTransformFeedbackVaryingStride(vertex_, nullptr),
              ztSTATUS_INVALID_ARGUMENT);

    // An input for each vertex is as long as a patch may be, unless it is a built-in.
    ztGetGLSLCaps()->words[ztGLSL_PATCH_VERTICES] = 32;
    // Only the first case meets all conditions and gets 32 in place of its declared 3: an
    // evaluation shader, an input marked pervertex, and a name that is no built-in. Each other
    // case lacks exactly one of them and keeps its 3.
    for (const auto& [text, wanted] : {std::pair{"tes\n attribute float a[3] pervertex", 32},
                                       {"tes\n attribute float a[3]", 3},
                                       {"tes\n attribute float gl_PointSize[3] pervertex", 3},
                                       {"geometry\n attribute float a[3] pervertex", 3}}) {
        const LegacyShaderPtr shader = parseLegacy(text);
        require(ztATTRIBUTE_GetType(shader.get(), shader->attributes[0], nullptr, &length));
        EXPECT_EQ(length, wanted) << text;
    }
}

TEST_F(LegacyAccessors, DescribeUniformsAndBlocks) {
    ztUNIFORM* heights = given<ztUNIFORM*>(ztSHADER_GetUniformByName, vertex_, "heights", 7);
    uint32_t type, length;
    const char* name;
    require(ztUNIFORM_GetName(heights, &length, &name));
    EXPECT_EQ(std::string_view(name, length), "heights");
    require(ztUNIFORM_GetType(heights, &type, &length));
    EXPECT_EQ(std::pair(type, length), std::pair(uint32_t{ztTYPE_SAMPLER_2D}, 2u));
    // Goes from the record to its index and back, which has to end at the same record.
    EXPECT_EQ(given<ztUNIFORM*>(ztSHADER_GetUniformByUniformIndex, vertex_,
                                given<uint16_t>(ztUNIFORM_GetIndex, heights)),
              heights);
    EXPECT_EQ(number(ztUNIFORM_GetFlags, heights) & ztUNIFORM_FLAG_ARRAY, ztUNIFORM_FLAG_ARRAY);
    // The sampler number is the binding, so it follows when the binding is changed to 5.
    EXPECT_EQ(number(ztUNIFORM_GetSampler, heights), 0);
    heights->binding = 5;
    EXPECT_EQ(number(ztUNIFORM_GetSampler, heights), 5);
    // A uniform of another type has its own status for this, so a caller can tell it from a bad
    // argument.
    EXPECT_EQ(ztUNIFORM_GetSampler(vertex_->uniforms[0], &type), ztSTATUS_NOT_A_SAMPLER);
    EXPECT_EQ(number(ztSHADER_GetSamplerCount, vertex_), 2);

    uint32_t format;
    int32_t isPointer;
    require(ztUNIFORM_SetFormat(heights, ztSL_INT16, true));
    require(ztUNIFORM_GetFormat(heights, &format, &isPointer));
    EXPECT_EQ(std::pair(format, isPointer), std::pair(uint32_t{ztSL_INT16}, 1));
    // Brings the usage up to date before the count of used vectors is asked for.
    require(ztSHADER_UpdateUniformUsage(vertex_, 0));
    EXPECT_EQ(number(ztSHADER_GetUniformVectorCountUsedInShader, vertex_), 6);

    require(ztUNIFORM_BLOCK_GetName(vertex_->uniformBlocks[0], &length, &name));
    EXPECT_EQ(std::string_view(name, length), "Lights");
    EXPECT_EQ(number(ztSHADER_GetUniformBlockCountUsedInShader, vertex_), 1);
    uint32_t category, precision;
    // Gives four results at once, and the call after the check shows that each of them may be
    // declined.
    require(ztUNIFORM_GetTypeEx(heights, &type, &category, &precision, &length));
    EXPECT_EQ(std::tuple(category, precision, length),
              std::tuple(uint32_t{ztCATEGORY_SAMPLER}, uint32_t{ztPRECISION_HIGH}, 2u));
    require(ztUNIFORM_GetTypeEx(heights, nullptr, nullptr, nullptr, nullptr));
    heights->modelViewProj = 4;
    // Returns the value itself and no status, so it does not go through number().
    EXPECT_EQ(ztUNIFORM_GetModelViewProjMatrix(heights), 4);
    EXPECT_EQ(number(ztSHADER_GetIoBlockVariableCount, vertex_, vertex_->ioBlocks[0]), 0);
    // Members of a block are counted from 0, so this is the second one.
    const auto member =
        given<ztVARIABLE*>(ztSHADER_GetStorageBlockVariable, vertex_, vertex_->storageBlocks[0], 1);
    EXPECT_STREQ(member->name, "tail");
}

TEST_F(LegacyAccessors, DescribeKernels) {
    uint32_t length;
    const char* name;
    require(ztKERNEL_FUNCTION_GetName(first_, &length, &name));
    EXPECT_EQ(std::string_view(name, length), "first");
    EXPECT_EQ(number(ztKERNEL_FUNCTION_GetLabel, first_), first_->function.label);
    EXPECT_EQ(number(ztKERNEL_FUNCTION_GetUniformArgumentCount, first_), 2);
    // There are two uniform arguments, so position 1 is the last.
    EXPECT_STREQ(given<ztUNIFORM*>(ztKERNEL_FUNCTION_GetUniformArgument, first_, 1)->name, "out");
    uint32_t temp;
    uint8_t enable, swizzle, image;
    require(ztKERNEL_FUNCTION_GetArgument(first_, 1, &temp, &enable, &swizzle));
    // The plus turns the uint8_t into an int, which a failure prints as a number and not as a
    // character.
    EXPECT_EQ(std::pair(temp, +enable), std::pair(5u, int{ztSL_ENABLE_X}));
    // Behind the last argument the call has to fail; just the sign of the status is checked.
    EXPECT_LT(ztKERNEL_FUNCTION_GetArgument(first_, 2, &temp, &enable, &swizzle), 0);

    // At first each uniform counts as an original one. Once uniform 2 has the category of an
    // image's helper the answer is 2, the number of uniforms that lie before it.
    EXPECT_EQ(number(ztSHADER_GetKernelOriginalUniformCount, program_), program_->uniformCount);
    program_->uniforms[2]->category = ztUNIFORM_IMAGE_FOR_CL_IMAGE;
    EXPECT_EQ(number(ztSHADER_GetKernelOriginalUniformCount, program_), 2);

    uint32_t isConstant, sampler;
    EXPECT_EQ(number(ztKERNEL_FUNCTION_GetImageSamplerCount, first_), 1);
    require(ztKERNEL_FUNCTION_GetImageSampler(first_, 0, &image, &isConstant, &sampler));
    EXPECT_EQ(std::tuple(+image, isConstant, sampler), std::tuple(1, 1u, 0x12u));

    // The property below has three words, and the call copies them into this array, so it must
    // have room for all of them.
    uint32_t type, values[3];
    EXPECT_EQ(number(ztKERNEL_FUNCTION_GetPropertyCount, first_), 2);
    require(ztKERNEL_FUNCTION_GetProperty(first_, 1, &length, &type, values));
    EXPECT_EQ(length, 3);
    EXPECT_THAT(values, ElementsAre(16, 16, 1));
}

TEST_F(LegacyAccessors, GiveBackWhatWasSet) {
    const LegacyShaderPtr owner = newShader(ztSHADER_TYPE_FRAGMENT);
    ztSHADER* s = owner.get();
    // The ids and sizes are all different, so a setter that writes into a neighbour's field would
    // be noticed when the values are read back.
    require(ztSHADER_SetShaderID(s, 11));
    require(ztSHADER_SetDefaultUBO(s, 12));
    require(ztSHADER_SetDisableEZ(s, 1));
    require(ztSHADER_SetEarlyFragTest(s, 1));
    require(ztSHADER_SetNotStagesRelatedLinkError(s, ztSTATUS_FAILED));
    require(ztSHADER_SetPrivateMemorySize(s, 15));
    require(ztSHADER_SetLocalMemorySize(s, 16));
    // Setting twice shows that the second call replaces the bytes of the first: "efgh" is expected
    // below, not "abcdefgh".
    for (const char* bytes : {"abcd", "efgh"}) require(ztSHADER_SetConstantMemorySize(s, 4, bytes));
    // The calls pass 2 and then 3, and the field is expected to hold 2 afterwards, so a later call
    // does not simply overwrite an earlier one.
    ztSHADER_SetFragOutUsage(s, 2);
    ztSHADER_SetFragOutUsage(s, 3);
    EXPECT_EQ(number(ztSHADER_GetShaderID, s), 11);
    EXPECT_EQ(s->defaultUBO, 12);
    EXPECT_EQ(number(ztSHADER_GetDisableEZ, s), 1);
    EXPECT_EQ(number(ztSHADER_GetEarlyFragTest, s), 1);
    EXPECT_EQ(given<ztSTATUS>(ztSHADER_GetNotStagesRelatedLinkError, s), ztSTATUS_FAILED);
    EXPECT_EQ(number(ztSHADER_GetPrivateMemorySize, s), 15);
    EXPECT_EQ(number(ztSHADER_GetLocalMemorySize, s), 16);
    uint32_t size;
    void* bytes;
    require(ztSHADER_GetConstantMemorySize(s, &size, &bytes));
    EXPECT_EQ(std::string_view(static_cast<char*>(bytes), size), "efgh");
    require(ztSHADER_GetConstantMemorySize(s, nullptr, &bytes));
    // Unlike setting, adding appends: two bytes turn "efgh" into "efghij", and adding zero bytes
    // changes nothing.
    for (const uint32_t count : {2, 0}) require(ztSHADER_AddConstantMemorySize(s, count, "ij"));
    // Size and pointer are fetched again because the earlier ones describe the memory before it
    // grew.
    require(ztSHADER_GetConstantMemorySize(s, &size, &bytes));
    EXPECT_EQ(std::string_view(static_cast<char*>(bytes), size), "efghij");
    EXPECT_EQ(s->fragOutUsage, 2);
    EXPECT_EQ(number(ztSHADER_GetType, s), ztSHADER_TYPE_FRAGMENT);
    // Flags are set and reset as masks: 6 sets bits 1 and 2, 2 clears bit 1, and 4 remains. The
    // mask of 7 leaves the higher flags out of the comparison.
    require(ztSHADER_SetFlag(s, 6));
    require(ztSHADER_ResetFlag(s, 2));
    EXPECT_EQ(s->flags & 7, 4);

    const uint32_t compiler[] = {7, 8};
    require(ztSHADER_SetCompilerVersion(s, compiler));
    // The getter hands out a pointer to the words and not a copy of them.
    const uint32_t* words = given<uint32_t*>(ztSHADER_GetCompilerVersion, s);
    EXPECT_EQ(std::pair(words[0], words[1]), std::pair(7u, 8u));
    ztVARIABLE* variable = program_->variables[1];
    // The middle number selects the field: 1 is the temp index and 2 the qualifiers, as the check
    // below shows. Field 3 merely has to be accepted.
    for (const auto& [field, value] : {std::pair{1, 50}, {2, 60}, {3, 70}})
        require(ztSHADER_UpdateVariable(program_, 1, field, value));
    EXPECT_EQ(std::pair(variable->tempIndex, +variable->variableQualifiers), std::pair(50u, 60));
    // Two null pointers would be equal as well, so the next check makes sure that there is debug
    // information at all.
    EXPECT_EQ(ztSHADER_GetDebugInfo(program_), program_->debugInfo);
    EXPECT_TRUE(program_->debugInfo);
}

TEST_F(LegacyAccessors, SayWhereTheSamplersOfAStageBegin) {
    // Each slot gets a different offset, 10 plus its number, so an answer taken from a wrong slot
    // cannot look right.
    ztHINTS hints{};
    for (uint32_t slot = 0; slot < ztHINTS_STAGE_SLOT_COUNT; ++slot)
        hints.samplerBaseOffsets[slot] = 10 + slot;
    for (const auto& [type, slot] : {std::pair{ztSHADER_TYPE_VERTEX, ztHINTS_STAGE_VERTEX},
                                     {ztSHADER_TYPE_TCS, ztHINTS_STAGE_TESS_CONTROL},
                                     {ztSHADER_TYPE_TES, ztHINTS_STAGE_TESS_EVALUATION},
                                     {ztSHADER_TYPE_GEOMETRY, ztHINTS_STAGE_GEOMETRY},
                                     {ztSHADER_TYPE_FRAGMENT, ztHINTS_STAGE_FRAGMENT}})
        EXPECT_EQ(ztHINTS_GetSamplerBaseOffset(&hints, newShader(type).get()), 10u + slot);
}

TEST_F(LegacyAccessors, TurnSelectorsIntoComponents) {
    EXPECT_EQ(ztSL_ConvertSwizzle2Enable(0, 0, 0, 0), ztSL_ENABLE_X);
    EXPECT_EQ(ztSL_ConvertSwizzle2Enable(3, 1, 1, 3), ztSL_ENABLE_Y | ztSL_ENABLE_W);
    EXPECT_EQ(ztSL_ConvertSwizzle2Enable(2, 4, 9, 2), ztSL_ENABLE_Z);
}

TEST_F(LegacyAccessors, NameTypes) {
    // The first number in the name of a matrix is its rows and the second its components, so
    // matrix4x3 has 3 components in 4 rows. A vector has a single row.
    for (const auto& [type, name, components, rows] :
         {std::tuple{ztTYPE_FLOAT_4X3, "matrix4x3", 3u, 4u}, {ztTYPE_INT_X2, "int2", 2u, 1u}}) {
        uint32_t givenComponents, givenRows;
        const char* givenName;
        ztTYPE_GetTypeInfo(type, &givenComponents, &givenRows, &givenName);
        EXPECT_EQ(std::pair(givenComponents, givenRows), std::pair(components, rows));
        EXPECT_STREQ(givenName, name);
    }
}

TEST_F(LegacyAccessors, DescribeTheStage) {
    const auto stage = [](const char* text) { return parseLegacy(text); };
    // The shader is a temporary that lives until number() has returned, which is enough because
    // the answer is copied out. A result that points into the shader could not outlive this call.
    const auto asks = [&](const char* text, auto get) { return number(get, stage(text).get()); };
    EXPECT_EQ(asks("tcs layout(3)", ztSHADER_GetTCSPatchOutputVertices), 3);
    // The four numbers are the primitive mode, the spacing, the ordering and the point mode, in
    // this order.
    const char* const tes = "tes layout(1, 2, 3, 1)";
    EXPECT_EQ(asks(tes, ztSHADER_GetTESPrimitiveMode), 1);
    EXPECT_EQ(asks(tes, ztSHADER_GetTESVertexSpacing), 2);
    EXPECT_EQ(asks(tes, ztSHADER_GetTESOrdering), 3);
    EXPECT_EQ(asks(tes, ztSHADER_GetTESPointMode), 1);
    // Kept in a variable, since its fields are changed before the getters are asked.
    const LegacyShaderPtr control = stage("tcs layout(3)\n uniform int count");
    control->inputPatchVertices = 5;
    control->layout.tcs.inputVertices = control->uniforms[0];
    EXPECT_EQ(number(ztSHADER_GetTCSPatchInputVertices, control.get()), 5);
    // Asked of the same control shader: both getters give the count that was set in
    // inputPatchVertices.
    EXPECT_EQ(number(ztSHADER_GetTESPatchInputVertices, control.get()), 5);
    EXPECT_STREQ(given<ztUNIFORM*>(ztSHADER_GetTCSInputVerticesUniform, control.get())->name,
                 "count");
    const auto layout =
        given<ztGEOMETRY_LAYOUT>(ztSHADER_GetGSLayout, stage("geometry layout(2, 6, 4, 5)").get());
    EXPECT_EQ(std::tuple(layout.invocations, layout.maxVertices, layout.inputPrimitive,
                         layout.outputPrimitive),
              std::tuple(2, 6, 4, 5));
    // The same two getters serve inputs and outputs, and the last argument chooses. At position 1
    // lies the attribute with location 4, while the output there gives -1.
    for (const bool isInput : {true, false}) {
        EXPECT_EQ(number(ztSHADER_GetLocationCount, vertex_, isInput), isInput ? 3 : 4);
        EXPECT_EQ(given<int32_t>(ztSHADER_GetLocation, vertex_, 1, isInput), isInput ? 4 : -1);
    }
    // The size is the product of the three dimensions, 4 * 2 * 3 = 24.
    EXPECT_EQ(asks("compute layout(4, 2, 3)", ztSHADER_GetWorkGroupSize), 24);
    // A NOP is counted like any other instruction.
    EXPECT_EQ(asks("vertex\nMOV t1, t2\nNOP", ztSHADER_GetInstructionCount), 2);
    for (const auto& [text, isWide] :
         {std::pair{"vertex\nMOV t1, t2", false}, {"vertex\nMOV t1.long, t2.long", true}})
        EXPECT_EQ(ztSHADER_Has64BitOperation(stage(text).get()), isWide) << text;
    // Packs the four answers into bits 0 to 3, so each shader has to be recognized by exactly one
    // of them. Version 3.2, for example, must give 4 and not 7: it does not count as 3.0 or 3.1
    // too.
    for (const auto& [text, bits] : {std::pair{"vertex version(3, 0)", 1},
                                     {"vertex version(3, 1)", 2},
                                     {"vertex version(3, 2)", 4},
                                     {"vertex language(GL)", 8}}) {
        const LegacyShaderPtr shader = stage(text);
        EXPECT_EQ(ztSHADER_IsES30Compiler(shader.get()) |
                      ztSHADER_IsES31Compiler(shader.get()) << 1 |
                      ztSHADER_IsES32Compiler(shader.get()) << 2 |
                      ztSHADER_IsOGLCompiler(shader.get()) << 3,
                  bits)
            << text;
    }
}

TEST_F(LegacyAccessors, MakeRoomAndKeepWhatIsThere) {
    // The dump is the measure of what must not change: making room may move the lists, but their
    // contents have to read the same.
    const std::string before = dumpShader(vertex_);
    ztSHADER* s = vertex_;
    // Pairs each function with the field that holds the size of its list, so that one loop can
    // check them all.
    for (const auto& [reallocate, size] :
         {std::pair{&ztSHADER_ReallocateAttributes, &ztSHADER::attributeArraySize},
          {ztSHADER_ReallocateOutputs, &ztSHADER::outputArraySize},
          {ztSHADER_ReallocateUniforms, &ztSHADER::uniformArraySize},
          {ztSHADER_ReallocateVariables, &ztSHADER::variableArraySize},
          {ztSHADER_ReallocateFunctions, &ztSHADER::functionArraySize},
          {ztSHADER_ReallocateUniformBlocks, &ztSHADER::uniformBlockArraySize}}) {
        require(reallocate(s, 100));
        EXPECT_EQ(s->*size, 100);
    }
    EXPECT_EQ(dumpShader(vertex_), before);

    const uint32_t codeCount = s->codeCount;
    // This raises codeCount itself and not just the room behind it, so it comes after the dumps
    // have been compared.
    require(ztSHADER_ExpandCode(s, 7));
    EXPECT_EQ(s->codeCount, codeCount + 7);

    const std::string program = dumpShader(program_);
    // The list holds pointers to its records. first_ is used again right after it has grown, so
    // the records themselves have to stay where they are.
    require(ztSHADER_ReallocateKernelFunctions(program_, 20));
    require(ztKERNEL_FUNCTION_ReallocateArguments(first_, 30));
    require(ztKERNEL_FUNCTION_ReallocateImageSamplers(first_, 40));
    // Three different sizes, so that one written into a wrong field would show.
    EXPECT_EQ(std::tuple(program_->kernelFunctionArraySize, first_->function.argumentArraySize,
                         first_->imageSamplerArraySize),
              std::tuple(20u, 30u, 40u));
    EXPECT_EQ(dumpShader(program_), program);
}

TEST_F(LegacyAccessors, BuildIndexedOperands) {
    const LegacyShaderPtr owner = newShader(ztSHADER_TYPE_FRAGMENT);
    ztSHADER* s = owner.get();
    ztUNIFORM* uniform;
    ztATTRIBUTE* attribute;
    require(ztSHADER_AddUniform(s, "u", ztTYPE_FLOAT_X4, 8, ztPRECISION_HIGH, &uniform));
    require(ztSHADER_AddAttribute(s, "a", ztTYPE_FLOAT_X4, 2, 0, 0, ztPRECISION_HIGH, &attribute));
    constexpr uint32_t kAll = ztSL_SWIZZLE_XYZW;
    // A source goes to the instruction that was added last, so the order of these calls decides
    // what belongs together. The target here is temp 3 indexed by temp 9 in x, printed as
    // temp(3+temp(9).x) with .mp for medium precision.
    require(ztSHADER_AddOpcodeIndexedWithPrecision(s, ztSL_ADD, 3, ztSL_ENABLE_XYZW, ztSL_INDEXED_X,
                                                   9, ztSL_FLOAT, ztPRECISION_MEDIUM, 0));
    // Printed as uniform(0+2+temp(8).y): the uniform's own index, the constant offset, and the
    // temp that is added at run time.
    require(ztSHADER_AddSourceUniformIndexed(s, uniform, kAll, 2, ztSL_INDEXED_Y, 8));
    require(ztSHADER_AddSourceAttributeIndexed(s, attribute, kAll, 1, ztSL_INDEXED_Z, 7));
    // The same with a condition, which is printed behind the opcode as SET.L. A target that is not
    // indexed shows its register alone.
    require(ztSHADER_AddOpcodeConditionIndexedWithPrecision(s, ztSL_SET, ztSL_COND_L, 4,
                                                            ztSL_ENABLE_X, ztSL_NOT_INDEXED, 0,
                                                            ztSL_INT, ztPRECISION_HIGH, 0));
    require(ztSHADER_AddSourceIndexedWithPrecision(s, ztSL_KIND_TEMP, 5, kAll, ztSL_INDEXED_W, 6,
                                                   ztSL_FLOAT, ztPRECISION_LOW));
    require(ztSHADER_AddSourceConstant(s, 1));
    // Full masks and swizzles are left out of the text, so the ADD has no suffix for them while
    // the SET ends its target in .x.
    EXPECT_EQ(dumpCode(s),
              "ADD temp(3+temp(9).x).mp, uniform(0+2+temp(8).y).hp, attribute(0+1+temp(7).z).hp\n"
              "SET.L temp.int(4).hp.x, temp(5+temp(6).w).lp, 1.000000\n");
    // What a front end notes at an operand stays there.
    require(ztSHADER_AddOpcode(s, ztSL_MOV, 1, ztSL_ENABLE_X, ztSL_FLOAT, ztPRECISION_HIGH, 0));
    require(ztSHADER_AddSourceUniformIndexedFormattedWithPrecision(
        s, uniform, kAll, 0, ztSL_NOT_INDEXED, 1, 0, ztSL_FLOAT, ztPRECISION_HIGH));
    // Sources take no place of their own in the code, so the MOV is at index 2, behind the ADD and
    // the SET.
    EXPECT_EQ(s->code[2].source[0].frontEndBits, 1);
}

// A chip that binds uniforms gets them so once both kinds of registers are shared.
TEST_F(LegacyAccessors, UploadAsTheChipTakesThem) {
    TZC_HW_CONFIG chip = useChip();
    ztUNIFORM* uniform = vertex_->uniforms[0];
    uniform->physical = 0;
    const int32_t values[] = {1, 2, 3, 4};
    // Bit 0 shares the constants, bit 1 shares the samplers and bit 2 is the feature of the chip.
    // Only 7 has all three and expects a bound upload; 3 shares both, but on a chip without the
    // feature.
    for (const uint32_t mode : {0, 1, 2, 3, 7}) {
        setChipFeature(chip, TZC_HW_UNIFORM_BINDING, mode & 4);
        const ztHINTS hints = {.unifiedConstMode = mode & 1, .unifiedSamplerMode = mode >> 1 & 1};
        require(ztUNIFORM_SetValue_Ex(uniform, 1, &hints, values));
        // A single matcher also demands that there was exactly one upload since the last look.
        EXPECT_THAT(hepTestTakeUploads(), ElementsAre(Field(&HepTestUpload::bound, mode == 7)));
    }
    // The last round left the feature switched on, so the chip is set up afresh.
    useChip();
}

// Where the driver finds the constants of a stage, its first value lies at c3.y.
TEST_F(LegacyAccessors, UploadToTheConstantsOfTheStage) {
    // The bases lie far apart, so an address computed from the wrong stage's base cannot match by
    // accident.
    ztHINTS hints = {.vsConstAddress = 1000,
                     .hsConstAddress = 2000,
                     .dsConstAddress = 3000,
                     .gsConstAddress = 4000,
                     .psConstAddress = {5000}};
    // Register 3 and swizzle 1 together are c3.y, and one used element lets the single value
    // through.
    ztUNIFORM* uniform = vertex_->uniforms[0];
    uniform->physical = 3;
    uniform->swizzle = 1;
    uniform->usedArraySize = 1;
    // Compute stands here twice: it takes the pixel constants when their address is given, and the
    // vertex constants when that address is 0.
    for (const auto& [type, base] : {std::pair{ztSHADER_TYPE_VERTEX, 1000u},
                                     {ztSHADER_TYPE_TCS, 2000u},
                                     {ztSHADER_TYPE_TES, 3000u},
                                     {ztSHADER_TYPE_GEOMETRY, 4000u},
                                     {ztSHADER_TYPE_FRAGMENT, 5000u},
                                     {ztSHADER_TYPE_COMPUTE, 5000u},
                                     {ztSHADER_TYPE_COMPUTE, 1000u}}) {
        hints.psConstAddress[0] = base == 1000 ? 0 : 5000;  // such a stage has one of the two
        uniform->stageBits.shaderType = type;
        const int32_t values[] = {1, 2, 3, 4};
        require(ztUNIFORM_SetValue_Ex(uniform, 1, &hints, values));
        // A register has four components of four bytes, so c3.y lies 4 * (3 * 4 + 1) = 52 bytes
        // behind the base: 1052 for the vertex stage.
        EXPECT_THAT(hepTestTakeUploads(),
                    ElementsAre(Field(&HepTestUpload::address, base + 4 * (3 * 4 + 1))));
    }
}

// Behind the elements that the code reads lies another uniform.
TEST_F(LegacyAccessors, UploadOnlyTheElementsThatHaveRegisters) {
    ztUNIFORM* array = vertex_->uniforms[4];
    // Makes sure that position 4 of the sample still is the array of two that the test is about.
    ASSERT_EQ(array->arrayLength, 2);
    array->physical = 0;
    const float values[] = {1, 2, 3};
    const ztHINTS hints = {};
    // The caller passes three values each time, more than the array has. What is uploaded is cut
    // to usedArraySize, so one row is expected at first and then two.
    for (const uint16_t used : {1, 2}) {
        array->usedArraySize = used;
        // Both ways of setting a value have to keep to the limit, hence two uploads in each round.
        require(ztUNIFORM_SetValueF_Ex(array, 3, &hints, values));
        require(ztUNIFORM_SetValueF(array, 3, values));
        EXPECT_THAT(hepTestTakeUploads(), ElementsAre(Field(&HepTestUpload::rows, used),
                                                      Field(&HepTestUpload::rows, used)));
    }
}

TEST_F(LegacyAccessors, UploadToTheAddressOfTheUniform) {
    // No hints are given here, so the address must be the one stored in the uniform.
    ztUNIFORM* uniform = vertex_->uniforms[0];
    uniform->physical = 3;
    uniform->address = 1234;
    const int32_t words[] = {1, 2, 3, 4};
    require(ztUNIFORM_SetValue(uniform, 1, words));
    const float floats[] = {1, 2, 3, 4};
    require(ztUNIFORM_SetValueF(uniform, 1, floats));
    // The matcher compares raw words. Integers arrive as they are, and floats arrive as their bit
    // patterns, not converted: 1.0f is 0x3f800000 and 2.0f is 0x40000000.
    const auto isUpload = [](std::initializer_list<uint32_t> values) {
        return AllOf(Field(&HepTestUpload::address, 1234), Field(&HepTestUpload::physical, 3),
                     Field(&HepTestUpload::columns, 4), Field(&HepTestUpload::rows, 1),
                     Field(&HepTestUpload::values, ElementsAreArray(values)));
    };
    EXPECT_THAT(hepTestTakeUploads(),
                ElementsAre(isUpload({1, 2, 3, 4}),
                            isUpload({0x3f800000, 0x40000000, 0x40400000, 0x40800000})));
}

// A sampler's number is no register, and what lies in a block has none.
TEST_F(LegacyAccessors, UploadOnlyWhatHasARegister) {
    const LegacyShaderPtr shader = parseLegacy(
        "vertex\n uniform sampler2D map\n uniform float unread\n"
        "uniformblock b size(16) { float4 member offset(0) }");
    const ztHINTS hints = {};
    const float value = 1;
    for (ztUNIFORM* uniform : tzc::uniformsOf(shader.get())) {
        // The block brings a uniform for its own address, which this test says nothing about.
        if (uniform->category == ztUNIFORM_BLOCK_ADDRESS) continue;
        // Setting a value is a mistake of the caller for a sampler and for a member of a block.
        // For the unread float it is not, even though there is no register to write to.
        const bool isMistaken =
            uniform->category == ztUNIFORM_BLOCK_MEMBER || uniform->type == ztTYPE_SAMPLER_2D;
        // Before the link nobody keeps a value.
        EXPECT_EQ(ztUNIFORM_SetValueF(uniform, 1, &value), ztSTATUS_INVALID_ARGUMENT);
        // Stands in for the link, which is what gives a uniform its stage.
        uniform->stageBits.shaderType = ztSHADER_TYPE_VERTEX;
        const ztSTATUS status = isMistaken ? ztSTATUS_INVALID_ARGUMENT : ztSTATUS_OK;
        EXPECT_EQ(ztUNIFORM_SetValueF(uniform, 1, &value), status) << uniform->name;
        EXPECT_EQ(ztUNIFORM_SetValueF_Ex(uniform, 1, &hints, &value), status) << uniform->name;
    }
    // Not even the accepted call for the unread float may upload anything.
    EXPECT_THAT(hepTestTakeUploads(), ElementsAre());
}

TEST_F(LegacyAccessors, SayWhatAnUploadLacks) {
    const ztHINTS hints = {};
    const float value = 1;
    // The console is captured before the call and taken right after it, so the report belongs to
    // this call alone. An empty result means that no fault was found in the report.
    const auto faultOf = [&](const ztHINTS* given, const float* values, const char* reason) {
        hepTestCaptureConsole();
        const ztSTATUS status = ztUNIFORM_SetValueF_Ex(vertex_->uniforms[0], 1, given, values);
        EXPECT_EQ(status, ztSTATUS_INVALID_ARGUMENT);
        return faultOfReport(hepTestTakeConsole(), status, reason);
    };
    // Just one argument is null in each call, so the report can name only that one.
    EXPECT_EQ(faultOf(nullptr, &value, "the hints are null"), "");
    EXPECT_EQ(faultOf(&hints, nullptr, "gets a value, and that is null"), "");
    // Written out because faultOf passes a real uniform each time, and here the uniform itself is
    // missing.
    hepTestCaptureConsole();
    const ztSTATUS status = ztUNIFORM_SetValueF(nullptr, 1, &value);
    EXPECT_EQ(status, ztSTATUS_INVALID_ARGUMENT);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, "a uniform that is null"), "");
}

// Whoever looks for a record and finds none hands on a null pointer.
TEST_F(LegacyAccessors, ANullRecordIsAnInvalidArgument) {
    const ztUNIFORM* uniform = vertex_->uniforms[0];
    const float value = 1;
    uint32_t* words;
    ztSHADER* list = nullptr;
    // The whole list is evaluated before the loop begins, so all calls have been made by the time
    // the first status is checked.
    for (const ztSTATUS status :
         {ztATTRIBUTE_GetType(vertex_, nullptr, nullptr, nullptr),
          ztATTRIBUTE_GetName(vertex_, nullptr, true, nullptr, nullptr),
          ztATTRIBUTE_GetNameEx(vertex_, nullptr, nullptr, nullptr),
          ztOUTPUT_GetName(vertex_, nullptr, false, nullptr, nullptr),
          ztOUTPUT_GetNameEx(vertex_, nullptr, nullptr, nullptr),
          ztGetSBUnsizedArrayLength(vertex_, nullptr, 16, nullptr),
          ztSHADER_GetCompilerVersion(nullptr, &words), ztUNIFORM_SetValueF(uniform, 1, nullptr),
          ztUNIFORM_SetValueF_Ex(uniform, 1, nullptr, &value),
          ztKERNEL_FUNCTION_AddKernelFunctionProperties(first_, 0, 3, nullptr),
          ztLinkProgram(1, nullptr, 0, nullptr, nullptr), ztValidateProgramPipeline(1, nullptr)})
        EXPECT_EQ(status, ztSTATUS_INVALID_ARGUMENT);
    // A missing name is reported as bad data here, not as a bad argument.
    EXPECT_EQ(ztSHADER_LoadKernel(program_, nullptr), ztSTATUS_INVALID_DATA);
    // A list with an empty place in it is fine, while the missing list above is refused.
    EXPECT_EQ(ztValidateProgramPipeline(1, &list), ztSTATUS_OK);
    EXPECT_EQ(ztGetSBLastVariable(vertex_, nullptr), nullptr);
    // The position is checked even when all results are declined, and one behind the end has a
    // status of its own.
    EXPECT_EQ(ztKERNEL_FUNCTION_GetProperty(first_, 99, nullptr, nullptr, nullptr),
              ztSTATUS_FAILED);
    EXPECT_EQ(ztKERNEL_FUNCTION_GetImageSampler(first_, 99, nullptr, nullptr, nullptr),
              ztSTATUS_FAILED);
}

// Behind the last attribute that is read.
TEST_F(LegacyAccessors, SayWhereTheIdsOfAVertexComeIn) {
    TZC_HW_CONFIG chip = useChip();
    setChipFeature(chip, TZC_HW_VERTEX_ID_INPUTS, true);
    // A shader that reads neither attributes nor ids has no such input, which is -1.
    EXPECT_EQ(ztSHADER_GetVertexInstIdInputIndex(parseLegacy("vertex").get()), -1);
    // Gives the inputs 0, 1 and 3. The gap is there because attribute 1 is a 2x2 matrix and takes
    // two inputs, 1 and 2.
    for (uint32_t i = 0; i < 3; ++i) vertex_->attributes[i]->inputIndex = i + (i == 2);
    vertex_->attributes[2]->flags &= ~uint32_t{ztATTRIBUTE_FLAG_ENABLED};
    // Attribute 2 is switched off and does not count, so the ids come right behind the matrix, at
    // 3. Had it counted, they would lie behind input 3.
    EXPECT_EQ(ztSHADER_GetVertexInstIdInputIndex(vertex_), 3);
    // It may lie where an earlier one does.
    vertex_->attributes[2]->flags |= ztATTRIBUTE_FLAG_ENABLED;
    // Now the last attribute in the list has the lowest input. The answer stays 3, so it has to
    // come from the highest input in use and not from the last record.
    vertex_->attributes[2]->inputIndex = 0;
    EXPECT_EQ(ztSHADER_GetVertexInstIdInputIndex(vertex_), 3);
    // This shader reads an id but has no attributes. The ids begin at input 1, or at 0 where the
    // chip allows that, and the negated bool is just that number.
    for (const bool mayStartAtZero : {false, true}) {
        setChipFeature(chip, TZC_HW_VS_COUNT_IDS, mayStartAtZero);
        EXPECT_EQ(ztSHADER_GetVertexInstIdInputIndex(
                      parseLegacy("vertex\n variable int gl_VertexID = i1").get()),
                  !mayStartAtZero);
    }
}

TEST_F(LegacyAccessors, KeepListsByTheirIndices) {
    // Null is the empty list. Inserting and deleting take the address of this pointer because
    // either may change the head.
    ztINDEX_LIST* list = nullptr;
    for (const uint32_t index : {1, 2, 3})
        require(ztSHADER_InsertList(vertex_, &list, index, 10 * index, 0));
    // An index that is present keeps its old data: 21 cannot be found afterwards, and 20 still
    // belongs to index 2.
    require(ztSHADER_InsertList(vertex_, &list, 2, 21, 0));  // which is there already
    ztINDEX_LIST* node;
    EXPECT_FALSE(ztSHADER_FindListByData(vertex_, list, 21, 0, &node));
    ASSERT_TRUE(ztSHADER_FindListByData(vertex_, list, 20, 0, &node));
    EXPECT_EQ(node->index, 2);
    // The last number that was given at insertion, 0 here, has to match as well as the data.
    EXPECT_FALSE(ztSHADER_FindListByData(vertex_, list, 20, 1, &node));
    // Changes the index of an entry from 2 to 7 and leaves it in its place.
    require(ztSHADER_UpdateList(vertex_, list, 2, 7));
    require(ztSHADER_DeleteList(vertex_, &list, 3));
    // New entries go to the front, so the list was 3, 2, 1. With 2 renamed and 3 deleted, 7 and 1
    // remain in that order.
    EXPECT_EQ(std::pair(list->index, list->next->index), std::pair(7u, 1u));
    // Deletes the head each time, and the last deletion has to leave the pointer null again.
    for (const uint32_t index : {7, 1}) require(ztSHADER_DeleteList(vertex_, &list, index));
    EXPECT_EQ(list, nullptr);
}

}  // namespace
