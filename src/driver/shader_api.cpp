#include "tzc/shader_api.h"

#include <unistd.h>

#include "builtins/nur_library.h"
#include "hep.h"
#include "nur/binary/binary.h"
#include "nur/copy.h"
#include "support/dumper.h"
#include "support/memory.h"
#include "tzc/nur/dump.h"
#include "tzc/nur/shader.h"
#include "tzc/options.h"

namespace {

uint32_t shaderKindOf(uint32_t clientKind) {
    switch (clientKind) {
        case TZC_CLIENT_SHADER_VERTEX:
            return NUR_SHADER_VERTEX;
        case TZC_CLIENT_SHADER_TC:
            return NUR_SHADER_TC;
        case TZC_CLIENT_SHADER_TE:
            return NUR_SHADER_TE;
        case TZC_CLIENT_SHADER_GEOMETRY:
            return NUR_SHADER_GEOMETRY;
        case TZC_CLIENT_SHADER_FRAGMENT:
            return NUR_SHADER_FRAGMENT;
        case TZC_CLIENT_SHADER_COMPUTE:
            return NUR_SHADER_COMPUTE;
        case TZC_CLIENT_SHADER_LIBRARY:
            return NUR_SHADER_LIBRARY;
        default:
            return NUR_SHADER_UNKNOWN;
    }
}

ztSTATUS allocateShader(NUR_Shader** outShader) {
    void* memory;
    const ztSTATUS status = ztoOS_Allocate(nullptr, sizeof(NUR_Shader), &memory);
    *outShader = static_cast<NUR_Shader*>(memory);
    return status;
}

// Null when it cannot be built.
ztSTATUS constructShader(uint32_t kind, NUR_Shader** outShader) {
    NUR_Shader* shader;
    *outShader = nullptr;
    if (ztSTATUS status = allocateShader(&shader); status < 0) return status;
    if (TZC_ERR err = NUR_Shader_Construct(nullptr, kind, shader)) {
        (void)tzcDestroyShader(shader);
        return tzcERR_ErrToStatus(err);
    }
    *outShader = shader;
    return ztSTATUS_OK;
}

}  // namespace

// ---- shaders

ztSTATUS tzcCreateShader(NUR_Shader** shaderOut, uint32_t clientKind) {
    return constructShader(shaderKindOf(clientKind), shaderOut);
}

ztSTATUS tzcDestroyShader(NUR_Shader* shader) {
    if (TZC_ERR err = NUR_Shader_Destroy(shader)) return tzcERR_ErrToStatus(err);
    return ztoOS_Free(nullptr, shader);
}

ztSTATUS tzcCopyShader(NUR_Shader** shaderOut, const NUR_Shader* source) {
    NUR_Shader* shader;
    if (ztSTATUS status = allocateShader(&shader); status < 0) return status;
    *shaderOut = shader;
    return tzcERR_ErrToStatus(tzcNUR_CopyShader(shader, source));
}

ztSTATUS tzcPrintShader(NUR_Shader* shader, TZC_DUMPER* dumper, const char* title, uint32_t flag) {
    TZC_DUMPER* ownDumper = shader->dumper;
    if (dumper) {
        dumper->shader = shader;
        shader->dumper = dumper;
    }
    const TZC_ERR err = NUR_Shader_Dump(nullptr, title, shader, flag);
    shader->dumper = ownDumper;
    return tzcERR_ErrToStatus(err);
}

uint32_t tzcGetShaderKindFromShaderHandle(const NUR_Shader* shader) {
    constexpr uint32_t kLegacyTypes[NUR_SHADER_KIND_COUNT] = {0, 1, 2, 5, 3, 9, 10, 11, 6};
    return shader->kind < NUR_SHADER_KIND_COUNT ? kLegacyTypes[shader->kind] : 0;
}

void tzcSetIsLibraryShader(NUR_Shader* shader, uint32_t value) {
    if (shader) shader->isLibrary = value;
}

ztSTATUS tzcExtractSubShader(const void*, ...) {
    return ztSTATUS_OK;
}

// ---- the binary form

ztSTATUS tzcSaveShaderToBinary(const NUR_Shader* shader, void** bufferInOut, uint32_t* sizeInOut) {
    if (*bufferInOut) {
        return tzcERR_ErrToStatus(tzcNUR_SaveShaderToBuffer(shader, *bufferInOut, *sizeInOut));
    }
    TZC_NUR_SHADER_IO io;
    (void)tzcNUR_InitShaderIO(&io);
    const TZC_ERR err = tzcNUR_SaveShaderToNewBuffer(shader, &io);
    if (!err) {
        *bufferInOut = io.buffer->data;
        *sizeInOut = io.buffer->position;
    }
    (void)tzcNUR_FinalizeShaderIO(&io);
    return tzcERR_ErrToStatus(err);
}

ztSTATUS tzcQueryShaderBinarySize(const NUR_Shader* shader, uint32_t* sizeOut) {
    return tzcERR_ErrToStatus(tzcNUR_SaveQueryShaderSize(shader, sizeOut));
}

ztSTATUS tzcLoadShaderFromBinary(void* buffer, uint32_t size, NUR_Shader** shaderOut,
                                 uint32_t releaseBuffer) {
    TZC_IO_BUFFER bytes = {.capacity = size, .data = static_cast<uint8_t*>(buffer)};
    TZC_NUR_SHADER_IO io;
    (void)tzcNUR_InitShaderIO(&io);
    io.buffer = &bytes;

    NUR_Shader* shader;
    ztSTATUS status = constructShader(NUR_SHADER_UNKNOWN, &shader);
    if (shader) {
        const TZC_ERR err = tzcNUR_LoadShaderFromBuffer(shader, &io, NUR_LOAD_INFO);
        if (!err) {
            *shaderOut = shader;
        } else {
            (void)tzcDestroyShader(shader);
        }
        status = err == TZC_ERR_VERSION_MISMATCH ? ztSTATUS_OK : tzcERR_ErrToStatus(err);
    }
    tzcNUR_LoadReleaseBuffer(&io, releaseBuffer);
    (void)tzcNUR_FinalizeShaderIO(&io);
    return status;
}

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
    if (context) tzcDIDestroyContext(context);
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

ztSTATUS tzcGetTemporaryDir(char* dest) {
    char* directory = nullptr;
    for (const char* name : {"TMPDIR", "TEMP", "TMP", "TEMPDIR"}) {
        (void)ztoOS_GetEnv(nullptr, name, &directory);
        if (directory) return ztoOS_StrCopySafe(dest, TZC_TEMPORARY_DIR_SIZE, directory);
    }
    const bool isUsable = access("/tmp", R_OK | W_OK) == 0;
    return ztoOS_StrCopySafe(dest, TZC_TEMPORARY_DIR_SIZE, isUsable ? "/tmp" : ".");
}

ztSTATUS tzcCreatePrivateData(void*, TZC_PRIVATE_DATA** privateOut) {
    void* memory;
    const ztSTATUS status = ztoOS_Allocate(nullptr, sizeof(TZC_PRIVATE_DATA), &memory);
    if (status < 0) return status;
    *privateOut = static_cast<TZC_PRIVATE_DATA*>(memory);
    **privateOut = {};
    return ztSTATUS_OK;
}

ztSTATUS tzcDestroyPrivateData(void*, TZC_PRIVATE_DATA* privateData) {
    if (!privateData) return ztSTATUS_OK;
    for (NUR_Shader*& library : privateData->libraries) {
        if (library) (void)tzcDestroyNurLibShader(library);
        library = nullptr;
    }
    if (tzcPMP_IsInitialized(&privateData->pool)) (void)tzcPMP_Finalize(&privateData->pool);
    (void)ztoOS_Free(nullptr, privateData);
    return ztSTATUS_OK;
}
