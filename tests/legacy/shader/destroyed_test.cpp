// What a driver has destroyed and still hands over must be refused before it is read: its memory
// may have gone back to the system.
#include <gmock/gmock.h>

#include <functional>
#include <regex>

#include "bed/chip.h"
#include "bed/refusal.h"
#include "hep_test.h"
#include "project.h"
#include "support/destroyed.h"
#include "tzc/tzc.h"

using namespace testing;
using namespace tzc;

namespace {

// Lies where no memory is. So do the other arguments, which may have belonged to the shader.
constexpr uintptr_t kGone = 4096;

// Stands in for an argument of whatever type a parameter asks for, so that one expression can fill
// parameter lists that have nothing in common. A pointer parameter becomes kGone, or null if it
// points to a ztPROGRAM_STATE. A parameter of another kind becomes its zero value, through the
// second operator, whose constraint keeps the two from competing.
struct Argument {
    template <class T>
    operator T*() const {
        // A state is the caller's, and read first.
        if (std::is_same_v<std::remove_const_t<T>, ztPROGRAM_STATE>) return nullptr;
        // Only the address is made here and nothing is read through it. A function that reads one
        // of its arguments before it has checked the shader does so at this address.
        return reinterpret_cast<T*>(kGone);
    }
    template <class T>
    requires(!std::is_pointer_v<T>) operator T() const { return {}; }
};

// Hides the signature of a function behind a call without arguments that returns a status, so that
// functions with different parameters and results can stand in one array.
struct Call {
    // Shader and Others are deduced from the function pointer, so a first parameter of pointer
    // type is needed, const or not, and another function does not compile. The constructor is not
    // explicit, which lets the array below be filled with bare function names.
    template <class Result, class Shader, class... Others>
    Call(Result (*function)(Shader*, Others...))
        : run([=] {
              // The status of a function that has one is passed on. Void functions and those that
              // return a value can't say that they refuse, so the wanted status is returned for
              // them and only their report on the console is left to judge them by.
              if constexpr (std::is_same_v<Result, ztSTATUS>) {
                  // The first argument converts to the shader pointer by itself. The others are
                  // cast to the types of the pack, one Argument for each, which picks the operator
                  // that suits the parameter.
                  return function(Argument(), static_cast<Others>(Argument())...);
              } else {
                  (void)function(Argument(), static_cast<Others>(Argument())...);
                  return ztSTATUS_INVALID_ARGUMENT;
              }
          }) {}

    // Calls the function anew each time, with arguments made on the spot. The lambda holds a copy
    // of the function pointer, so it does not depend on the constructor's parameter.
    std::function<ztSTATUS()> run;
};

// With their names, since a name is all that a crash would leave.
#define FUNCTIONS(...)                   \
    const Call kCalls[] = {__VA_ARGS__}; \
    const std::string kNames = #__VA_ARGS__;
// The list is expanded twice, as initializers and as text, so the order of the names is that of
// the calls. The preprocessor turns each line break between two names into a single blank, which
// is what the test splits the text at. A new function is added here once and gets both.
FUNCTIONS(dbg_dumpShader, tzcConvertZtShader2NurShader, ztATTRIBUTE_GetName, ztATTRIBUTE_GetNameEx,
          ztATTRIBUTE_GetType, ztGetSBLastVariable, ztGetSBUnsizedArrayLength, ztLinkKernel,
          ztLinkShaders, ztLoadCLPatchLibrary, ztOPT_DoConstantFoldingLTC, ztOPT_GetUniformSrcLTC,
          ztOUTPUT_GetName, ztOUTPUT_GetNameEx, ztOptimizeShader, ztSHADER_AddAttribute,
          ztSHADER_AddAttributeWithLocation, ztSHADER_AddConstVectorUniform,
          ztSHADER_AddConstantMemorySize, ztSHADER_AddFunction, ztSHADER_AddIoBlock,
          ztSHADER_AddKernelFunction, ztSHADER_AddLabel, ztSHADER_AddOpcode, ztSHADER_AddOpcode2,
          ztSHADER_AddOpcodeConditionIndexed, ztSHADER_AddOpcodeConditionIndexedWithPrecision,
          ztSHADER_AddOpcodeConditional, ztSHADER_AddOpcodeConditionalFormatted,
          ztSHADER_AddOpcodeConditionalFormattedEnable, ztSHADER_AddOpcodeIndexed,
          ztSHADER_AddOpcodeIndexedWithPrecision, ztSHADER_AddOutput, ztSHADER_AddOutputIndexed,
          ztSHADER_AddOutputWithLocation, ztSHADER_AddRoundingMode, ztSHADER_AddSaturation,
          ztSHADER_AddSource, ztSHADER_AddSourceAttribute, ztSHADER_AddSourceAttributeFormatted,
          ztSHADER_AddSourceAttributeIndexed, ztSHADER_AddSourceAttributeIndexedFormatted,
          ztSHADER_AddSourceAttributeIndexedFormattedWithPrecision, ztSHADER_AddSourceConstant,
          ztSHADER_AddSourceConstantFormatted, ztSHADER_AddSourceConstantFormattedWithPrecision,
          ztSHADER_AddSourceIndexed, ztSHADER_AddSourceIndexedWithPrecision,
          ztSHADER_AddSourceOutputIndexedFormattedWithPrecision, ztSHADER_AddSourceSamplerIndexed,
          ztSHADER_AddSourceSamplerIndexedFormatted,
          ztSHADER_AddSourceSamplerIndexedFormattedWithPrecision, ztSHADER_AddSourceUniform,
          ztSHADER_AddSourceUniformFormatted, ztSHADER_AddSourceUniformIndexed,
          ztSHADER_AddSourceUniformIndexedFormatted,
          ztSHADER_AddSourceUniformIndexedFormattedWithPrecision, ztSHADER_AddStorageBlock,
          ztSHADER_AddTypeNameBuffer, ztSHADER_AddUniform, ztSHADER_AddUniformBlock,
          ztSHADER_AddUniformEx, ztSHADER_AddUniformEx1, ztSHADER_AddUniformWithInitializer,
          ztSHADER_AddVariable, ztSHADER_AddVariableEx, ztSHADER_AddVariableEx1,
          ztSHADER_AnalyzeFunctions, ztSHADER_BeginFunction, ztSHADER_BeginKernelFunction,
          ztSHADER_CheckValidity, ztSHADER_ConvertIntOrUIntAttribute, ztSHADER_Copy,
          ztSHADER_CopyVariable, ztSHADER_DeleteFunction, ztSHADER_Destroy, ztSHADER_DynamicPatch,
          ztSHADER_EndFunction, ztSHADER_EndKernelFunction, ztSHADER_EvaluateLTCValueWithinLinkTime,
          ztSHADER_ExpandArraysOfArrays, ztSHADER_FindAddUniform, ztSHADER_FindLabel,
          ztSHADER_FindNextUsedLabelId, ztSHADER_FindSamplerUniformByIndex, ztSHADER_GetAttribute,
          ztSHADER_GetAttributeAndBuiltinInputCount, ztSHADER_GetAttributeByName,
          ztSHADER_GetAttributeCount, ztSHADER_GetBuiltinNameString, ztSHADER_GetCompilerVersion,
          ztSHADER_GetConstantMemorySize, ztSHADER_GetDebugInfo, ztSHADER_GetDisableEZ,
          ztSHADER_GetEarlyFragTest, ztSHADER_GetFunctionByHeadIndex, ztSHADER_GetFunctionByName,
          ztSHADER_GetGSLayout, ztSHADER_GetInstructionCount, ztSHADER_GetIoBlock,
          ztSHADER_GetIoBlockByName, ztSHADER_GetIoBlockCount, ztSHADER_GetIoBlockVariableCount,
          ztSHADER_GetKernelFunction, ztSHADER_GetKernelFunctionByHeadIndex,
          ztSHADER_GetKernelFunctionByName, ztSHADER_GetKernelFunctionCount,
          ztSHADER_GetKernelOriginalUniformCount, ztSHADER_GetKernelUniformCount,
          ztSHADER_GetLocalMemorySize, ztSHADER_GetLocation, ztSHADER_GetLocationCount,
          ztSHADER_GetLtcCodeUniformIndex, ztSHADER_GetNotStagesRelatedLinkError,
          ztSHADER_GetOutput, ztSHADER_GetOutputByBuiltinId, ztSHADER_GetOutputByName,
          ztSHADER_GetOutputByTempIndex, ztSHADER_GetOutputCount, ztSHADER_GetOutputDefaultLocation,
          ztSHADER_GetOutputIndexByOutput, ztSHADER_GetPrivateMemorySize, ztSHADER_GetSamplerCount,
          ztSHADER_GetShaderID, ztSHADER_GetStorageBlock, ztSHADER_GetStorageBlockCount,
          ztSHADER_GetStorageBlockVariable, ztSHADER_GetStorageBlockVariableCount,
          ztSHADER_GetTCSInputVerticesUniform, ztSHADER_GetTCSPatchInputVertices,
          ztSHADER_GetTCSPatchOutputVertices, ztSHADER_GetTESOrdering,
          ztSHADER_GetTESPatchInputVertices, ztSHADER_GetTESPointMode, ztSHADER_GetTESPrimitiveMode,
          ztSHADER_GetTESVertexSpacing, ztSHADER_GetTempCount, ztSHADER_GetTransformFeedbackVarying,
          ztSHADER_GetTransformFeedbackVaryingCount, ztSHADER_GetTransformFeedbackVaryingStride,
          ztSHADER_GetTransformFeedbackVaryingStrideSeparate, ztSHADER_GetType, ztSHADER_GetUniform,
          ztSHADER_GetUniformBlock, ztSHADER_GetUniformBlockCount,
          ztSHADER_GetUniformBlockCountUsedInShader, ztSHADER_GetUniformBlockUniform,
          ztSHADER_GetUniformBlockUniformCount, ztSHADER_GetUniformByName,
          ztSHADER_GetUniformByPhysicalAddress, ztSHADER_GetUniformByUniformIndex,
          ztSHADER_GetUniformCount, ztSHADER_GetUniformIndexingRange,
          ztSHADER_GetUniformVectorCount, ztSHADER_GetUniformVectorCountByCategory,
          ztSHADER_GetUniformVectorCountUsedInShader, ztSHADER_GetVariable,
          ztSHADER_GetVariableByName, ztSHADER_GetVariableCount, ztSHADER_GetVariableIndexingRange,
          ztSHADER_GetVariableTempTypes, ztSHADER_GetVertexInstIdInputIndex,
          ztSHADER_GetWorkGroupSize, ztSHADER_Has64BitOperation, ztSHADER_HasFunctionName,
          ztSHADER_InsertList, ztSHADER_InsertNOP2BeforeCode, ztSHADER_IsDual16Shader,
          ztSHADER_IsES11Compiler, ztSHADER_IsES30Compiler, ztSHADER_IsES31Compiler,
          ztSHADER_IsES32Compiler, ztSHADER_IsESCompiler, ztSHADER_IsOGLCompiler,
          ztSHADER_IsTorveCompiler, ztSHADER_LinkLibFunction, ztSHADER_Load, ztSHADER_LoadEx,
          ztSHADER_LoadHeader, ztSHADER_LoadKernel, ztSHADER_MoveCodeListBeforeCode,
          ztSHADER_NewTempRegs, ztSHADER_Pack, ztSHADER_PackRegister, ztSHADER_ReallocateAttributes,
          ztSHADER_ReallocateFunctions, ztSHADER_ReallocateKernelFunctions,
          ztSHADER_ReallocateOutputs, ztSHADER_ReallocateUniformBlocks, ztSHADER_ReallocateUniforms,
          ztSHADER_ReallocateVariables, ztSHADER_ResetFlag, ztSHADER_Save, ztSHADER_SaveEx,
          ztSHADER_SetAttrLocationByDriver, ztSHADER_SetClientApiVersion,
          ztSHADER_SetCompilerVersion, ztSHADER_SetConstantMemorySize, ztSHADER_SetDebugInfo,
          ztSHADER_SetDefaultUBO, ztSHADER_SetDisableEZ, ztSHADER_SetEarlyFragTest,
          ztSHADER_SetFlag, ztSHADER_SetFragOutUsage, ztSHADER_SetLocalMemorySize,
          ztSHADER_SetMaxKernelFunctionArgs, ztSHADER_SetNotStagesRelatedLinkError,
          ztSHADER_SetOptimizationOption, ztSHADER_SetPrivateMemorySize, ztSHADER_SetShaderID,
          ztSHADER_SetStorageBlockTopLevelMemberArrayInfo, ztSHADER_SetTransformFeedbackVarying,
          ztSHADER_UpdateResOpType, ztSHADER_UpdateSourcePacked, ztSHADER_UpdateTargetPacked,
          ztSHADER_UpdateVariable, ztSHADER_WriteShaderToFile)
#undef FUNCTIONS

TEST(Destroyed, ShadersAreRefusedByEveryFunctionThatTakesOne) {
    useChip();
    // This is the address that Argument gives for the shader, so each call below is handed one
    // that is known to be destroyed. It has to be noted before the first call, for the functions
    // can tell it from a living shader only by this note.
    rememberDestroyed(reinterpret_cast<void*>(kGone));
    std::istringstream names(kNames);
    for (const Call& call : kCalls) {
        std::string name;
        // Read in step with the calls. Extraction stops at a blank, so a name keeps its comma, as
        // in "ztLinkKernel,", which does no harm in a trace.
        names >> name;
        SCOPED_TRACE(name);
        // Started anew for each call and taken right after it, so that a report can't be credited
        // to the function behind it.
        hepTestCaptureConsole();
        // This says something only for functions that return a status. For the others Call
        // supplies the value.
        EXPECT_EQ(call.run(), ztSTATUS_INVALID_ARGUMENT);
        // The result is compared with an empty text and not just tested, so that a failure prints
        // what faultOfReport found wrong with the report.
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_ARGUMENT,
                                "the shader has already been destroyed"),
                  "");
    }
    // The note outlives the calls, so it is taken back here. The next test enters the same address
    // again and starts from a clean state.
    forgetDestroyed(reinterpret_cast<void*>(kGone));
}

// A function that takes an array of shaders can't go through Call, which would hand it kGone as
// the array itself. Here the array is real memory and only the shader in it is gone, so the check
// has to be made for the elements.
TEST(Destroyed, ShadersAreRefusedInListsToo) {
    useChip();
    // The conversion of Argument yields kGone as a ztSHADER pointer, the same address as in the
    // test above.
    ztSHADER* gone = Argument();
    rememberDestroyed(gone);
    ztSHADER* merged;
    // The first slot holds the destroyed shader and the rest are null. The array has its full
    // length because ztSHADER_LinkBuiltinLibs gets no count, while the others are told to look at
    // one entry.
    ztSHADER* slots[ztSTAGE_SLOT_COUNT] = {gone};
    ztPROGRAM_STATE state = {};
    // The lambdas refer to the locals above, so they must run inside this test. The results merged
    // and state are never looked at, since each call is expected to end in a refusal.
    const std::function<ztSTATUS()> calls[] = {
        [&] { return ztSHADER_MergeShader(1, slots, &merged); },
        [&] { return ztSHADER_MergeKernel(1, slots, &merged); },
        [&] { return ztSHADER_LinkBuiltinLibs(slots); },
        [&] { return ztLinkProgram(1, slots, 0, nullptr, &state); },
        [&] { return ztLinkProgramPipeline(1, slots, &state); },
        [&] { return ztValidateProgramPipeline(1, slots); },
    };
    for (const auto& call : calls) {
        hepTestCaptureConsole();
        EXPECT_EQ(call(), ztSTATUS_INVALID_ARGUMENT);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_ARGUMENT,
                                "the shader has already been destroyed"),
                  "");
    }
    forgetDestroyed(gone);
}

// As each link does, whose shaders then have others.
TEST(Destroyed, FunctionsAreRefusedBehindTheirEnd) {
    useChip();
    ztSHADER* shader;
    ztFUNCTION* function;
    // ASSERT leaves the test on failure. The steps behind it would otherwise work with pointers
    // that were not set.
    ASSERT_EQ(ztSHADER_Construct(ztSHADER_TYPE_FRAGMENT, &shader), ztSTATUS_OK);
    ASSERT_EQ(ztSHADER_AddFunction(shader, "f", &function), ztSTATUS_OK);
    // The function ends here while its shader lives on. The variable keeps its old address, which
    // is what a driver would still hand over.
    ASSERT_EQ(ztSHADER_DeleteFunction(shader, function), ztSTATUS_OK);
    // Capturing begins behind the preparations, so the text holds the report of the one call under
    // test.
    hepTestCaptureConsole();
    uint32_t temp;
    EXPECT_EQ(ztFUNCTION_GetArgument(function, 0, &temp, nullptr, nullptr),
              ztSTATUS_INVALID_ARGUMENT);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_ARGUMENT,
                            "the function has already been destroyed"),
              "");
    // The shader must still be one that can be destroyed after its function has been deleted and
    // asked for.
    EXPECT_EQ(ztSHADER_Destroy(shader), ztSTATUS_OK);
}

// A function that reads its shader only behind other checks, or never, is passed over by name.
// Those of tzc/options.h know nothing of shaders but a number, and the compiler is who asks them.
TEST(Destroyed, NoFunctionIsForgotten) {
    // The text of the list goes on with the names that are passed over, and ends in a comma. So
    // each name is followed by one, also the last of the list above, and a search for
    // "ztSHADER_Load," does not stop at ztSHADER_LoadEx.
    const std::string known = kNames +
                              ", ztSHADER_DeleteList, ztSHADER_FindList, ztSHADER_FindListByData, "
                              "ztSHADER_UpdateList, ztSHADER_GetIoBlockVariable, "
                              "ztSaveComputeProgram, ztSaveCLSingleKernel,";
    // Finds a name, a bracket and a shader as the first parameter, as in "f(const ztSHADER* s,".
    // The blanks behind the bracket may include a line break. A pointer to a pointer does not
    // match, since a blank and a name must follow the first star, so functions that hand out a
    // shader first are left alone.
    const std::regex declaration(R"((\w+)\(\s*(const )?(struct )?ztSHADER\* \w+[,)])");
    size_t count = 0;
    for (const auto& file :
         std::filesystem::recursive_directory_iterator(projectRoot() / "include")) {
        if (!file.is_regular_file() || file.path().filename() == "options.h") continue;
        // The iterator gives paths that begin with the root, while projectText is handed one
        // relative to it. The text needs a variable of its own, because the matches below point
        // into it.
        const std::string text = projectText(file.path().lexically_relative(projectRoot()));
        for (std::sregex_iterator found(text.begin(), text.end(), declaration), end; found != end;
             ++found, ++count)
            EXPECT_NE((known + ",").find((*found)[1].str() + ","), known.npos) << (*found)[1];
    }
    // Without a lower bound the test would also pass if the headers had moved or the expression
    // matched nothing, for then the loop would have nothing to check.
    EXPECT_GT(count, 200);
}

}  // namespace
