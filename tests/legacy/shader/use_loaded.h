// Does with a loaded shader all that follows its numbers and links, for the sanitizers to watch.
#pragma once

#include "legacy/shader/samples.h"
#include "legacy/shader/shader.h"
#include "legacy/shader/views.h"
#include "tzc/legacy/link.h"
#include "tzc/legacy/merge.h"
#include "tzc/legacy/optimizer.h"

// It may be refused: a file can say anything.
inline void tryToLink(ztSHADER* shader) {
    // With these flags the link goes through dead code removal and optimization as well, so more
    // of the loaded numbers are followed.
    constexpr uint32_t kFlags = ztLINK_DEAD_CODE | ztLINK_OPTIMIZE | ztLINK_LEGACY_CODEGEN;
    // Zeroed because it is freed below even when the link was refused before it filled anything
    // in.
    ztPROGRAM_STATE state = {};
    if (shader->type == ztSHADER_TYPE_CL)
        (void)ztLinkKernel(shader, kFlags, &state);
    else
        (void)ztLinkProgram(1, &shader, kFlags, nullptr, &state);
    require(ztFreeProgramState(&state));
}

// Whether its own image loads again.
inline bool useLoaded(ztSHADER* shader) {
    using namespace tzc;
    // Dumping walks the shader, and then a copy of it, before anything below changes it. The copy
    // lives until the end of its statement.
    dumpShader(shader);
    dumpShader(copyLegacy(shader).get());
    // The link gets the reloaded shader, so this one stays unlinked for the calls that follow.
    const LegacyShaderPtr again = loadLegacy(saveLegacy(shader));
    if (again) tryToLink(again.get());

    // A damaged expression may have no value.
    (void)ztSHADER_EvaluateLTCValueWithinLinkTime(shader);

    // These receive results that nobody reads; the calls are made for the walking they do.
    uint32_t count, first, end;
    int32_t last;
    ztSHADER_INFO info{};
    ztSHADER_GetTempCount(shader);
    require(ztSHADER_CollectShaderInfo(shader, &info));
    require(ztSHADER_UpdateUniformUsage(shader, 0));
    require(ztSHADER_AnalyzeFunctions(shader, false));
    require(ztSHADER_InitTransformFeedbackVaryingInfo(shader));
    require(ztSHADER_GetAttributeAndBuiltinInputCount(shader, &count));
    for (const ztATTRIBUTE* attribute : attributesOf(shader))
        require(ztATTRIBUTE_GetNameEx(shader, attribute, &count, nullptr));
    for (const ztOUTPUT* output : outputsOf(shader))
        require(ztOUTPUT_GetNameEx(shader, output, &count, nullptr));
    for (uint32_t i = 0; i < shader->uniformCount; ++i)
        require(ztSHADER_GetUniformIndexingRange(shader, i, 3, &last, nullptr, nullptr));
    for (const ztVARIABLE* variable : variablesOf(shader))
        require(ztSHADER_GetVariableIndexingRange(shader, variable, true, &first, &end));
    for (ztUNIFORM_BLOCK* block : uniformBlocksOf(shader))
        require(ztSHADER_GetUniformBlockUniformCount(shader, block, &count));
    for (ztSTORAGE_BLOCK* block : storageBlocksOf(shader))
        require(ztSHADER_GetStorageBlockVariableCount(shader, block, &count));
    // Comes after the queries because it changes the code. The middle is rounded down: with 7
    // instructions the place is 3, and with none it is 0.
    require(ztSHADER_InsertNOP2BeforeCode(shader, shader->codeCount / 2, 2, true, false));
    // Without the count there would be no first kernel to take the name from. The load may be
    // refused, so its status is dropped.
    if (shader->kernelFunctionCount)
        (void)ztSHADER_LoadKernel(shader, shader->kernelFunctions[0]->function.name);
    // Says that the image loaded, not that it linked: a refused link still gives true.
    return again != nullptr;
}
