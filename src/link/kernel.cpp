// Compiling an OpenCL kernel into its profile and its hardware states.
#include "driver/compile.h"
#include "link/hw/link.h"
#include "nur/refusal.h"
#include "profile/io_layout.h"
#include "profile/passes.h"
#include "profile/program/record.h"
#include "support/dumper.h"

using namespace tzc;

namespace {

// With `isStandalone` the caller gets no profile: there is none, or it is only a step towards the
// states, which need no arguments.
TZC_ERR compile(TZC_SHADER_PASS_MANAGER* pm, Kep* kep, bool isStandalone) {
    const TZC_COMPILE_PARAM* request = pm->compileParam;
    const TZC_HW_CONFIG* hw = request->systemContext->hwConfig;
    const TZC_LINK_CONTEXT context = {&pm->memory->sharedPool.mm, hw, hw->caps.renderTargetCount};
    TZC_TRY(tzcLNK_AssignInputIndices(context, request->shader, /*byLocation=*/true));
    TZC_TRY(tzcLNK_AssignOutputIndices(context, request->shader, /*byLocation=*/true));
    // A kernel that says no size leaves it to the driver.
    auto& layout = request->shader->layout.compute;
    const auto& [x, y, z] = layout.groupSize;
    if (!(x | y | z)) layout.isGroupSizeDeclared = 0;
    if (request->compileFlags & TZC_COMPILE_KERNEL_FLAG) {
        request->shader->flags |= NUR_SHADERFLAG_KERNEL_REQUEST;
    }
    TZC_TRY(tzcRunShaderPassPipeline(pm, kep ? &kep->sep : nullptr, isStandalone));
    return isStandalone ? TZC_OK : runPass(pm, TZC_PASS(TZC_KEPGEN), /*instance=*/0, kep);
}

// After a failure the profile is empty.
TZC_ERR tzcLNK_CompileKernel(TZC_SHADER_PASS_MANAGER* pm, Kep* kep,
                             TZC_HW_PIPELINE_SHADERS_STATES* states) {
    if (!kep && !states)
        return compile(pm, /*kep=*/nullptr, /*isStandalone=*/true);  // the shader alone, in place
    Kep ownKep;
    if (!kep) (void)tzcInitializeKEP(kep = &ownKep);

    TZC_ERR err = compile(pm, kep, kep == &ownKep);
    if (!err && states) {
        const TZC_HW_LINK_REQUEST request = {pm->compileParam->systemContext, {&kep->sep}};
        // There is no other stage for the kernel to depend on.
        err = tzcERR_StatusToErr(
            tzcProgramHwShaderStages(&request, states, TZC_COMPILE_SEPARATE_STAGES));
    }
    if (err || kep == &ownKep) (void)tzcFinalizeKEP(kep);
    return err;
}

ztSTATUS checkKernel(const NUR_Shader* shader) {
    TZC_TRY(checkShader(shader));
    if (shader->kind != NUR_SHADER_COMPUTE)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "the kernel is a shader of the %s stage",
                          stageName(shader));
    const NUR_Function *kernel = shader->kernelFunction, *main = shader->mainFunction;
    if (shader->level > NUR_LEVEL_HIGH || !kernel || !main || kernel == main) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                      "the kernelFunction of the shader is '%s', and must be main, where the code "
                      "of a kernel stands",
                      nameOfFunction(kernel));
}

}  // namespace

ztSTATUS tzcCreateKernel(TZC_COMPILE_PARAM* request, Kep* kep,
                         TZC_HW_PIPELINE_SHADERS_STATES* states) {
    if (kep) (void)tzcInitializeKEP(kep);
    emptyStates(states);
    ztSTATUS status = checkRequest(request);
    if (!failed(status)) status = checkKernel(request->shader);
    if (failed(status)) return status;
    // Its arguments may point into one buffer, whatever API the shader names.
    if (request->clientApi == NUR_CLIENT_CL) request->shader->clientApi = NUR_API_CL;
    CompileSession session(request);
    TZC_ERR err = session.begin();
    if (!err) err = checkLibraries(request);
    if (!err) err = tzcLNK_CompileKernel(&session.pm, kep, states);
    return tzcERR_ErrToStatus(err);
}

// Kernels are compiled one by one: there is nothing to link.
ztSTATUS tzcLinkKernelProgram(TZC_PROGRAM_LINK_PARAM*, uint32_t* outResult) {
    if (outResult) *outResult = 0;
    return ztSTATUS_OK;
}
