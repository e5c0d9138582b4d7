// The small entry points around a compile: a shader's debug information, a driver's private data.
#include "tzc/shader_api.h"

#include "builtins/library/nur_library.h"
#include "hep.h"
#include "support/destroyed.h"
#include "support/memory.h"
#include "support/refuse.h"
#include "support/try.h"
#include "tzc/debuginfo.h"
#include "tzc/options.h"

// ---- debug information

TZC_DI_CONTEXT* tzcGetDebugInfo(const NUR_Shader* shader) {
    return shader ? shader->debugInfo : nullptr;
}

TZC_DI_CONTEXT* tzcDupDebugInfo(const NUR_Shader* shader) {
    TZC_DI_CONTEXT* copy = nullptr;
    if (shader) (void)tzcDICopyDebugInfo(shader->debugInfo, &copy);
    return copy;
}

ztSTATUS tzcDestroyDebugInfo(TZC_DI_CONTEXT* context) {
    TZC_TRY(tzc::checkNotDestroyed(context, "debug context"));
    tzcDIDestroyContext(context);
    return ztSTATUS_OK;
}

// ---- the driver's surroundings

void tzcSetDriverNURPath(uint32_t enable) {
    uint32_t* options = ztGetOptimizerOption();
    for (uint32_t word :
         {ztOPTION_CL_INT64_IN_NUR, ztOPTION_CL_UNIFORM_FOR_CONSTANT, ztOPTION_DRIVER_NUR_PATH}) {
        options[word] = enable != 0;
    }
}

ztSTATUS tzcCreatePrivateData(void*, TZC_PRIVATE_DATA** privateOut) {
    if (!privateOut)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "there is no pointer for the private data");
    void* memory;
    TZC_TRY(ztoOS_Allocate(nullptr, sizeof(TZC_PRIVATE_DATA), &memory));
    tzc::forgetDestroyed(memory);
    *privateOut = static_cast<TZC_PRIVATE_DATA*>(memory);
    **privateOut = {};
    return ztSTATUS_OK;
}

ztSTATUS tzcDestroyPrivateData(void*, TZC_PRIVATE_DATA* privateData) {
    if (!privateData) return ztSTATUS_OK;
    TZC_TRY(tzc::checkNotDestroyed(privateData, "private data"));
    for (NUR_Shader*& library : privateData->libraries) {
        if (library) (void)tzcDestroyNurLibShader(library);
        library = nullptr;
    }
    if (tzcPMP_IsInitialized(&privateData->pool)) (void)tzcPMP_Finalize(&privateData->pool);
    tzc::rememberDestroyed(privateData);
    (void)ztoOS_Free(nullptr, privateData);
    return ztSTATUS_OK;
}
