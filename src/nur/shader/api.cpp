// Shaders in records of their own, as drivers and the libraries hold them.
#include "tzc/shader_api.h"

#include "hep.h"
#include "nur/binary/binary.h"
#include "nur/copy/copy.h"
#include "nur/shader/state.h"
#include "nur/views.h"
#include "support/destroyed.h"
#include "support/refuse.h"
#include "support/try.h"
#include "tzc/legacy/shader.h"
#include "tzc/nur/dump.h"
#include "tzc/nur/shader.h"

namespace {

// Only the eight listed values have a stage. Any other gives NUR_SHADER_UNKNOWN, which
// tzcCreateShader() warns of but still builds.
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
    void* memory = nullptr;
    // The pointer is handed out whatever the status. `memory` starts as null, so that a failure
    // which leaves it alone gives no stray address.
    const ztSTATUS status = ztoOS_Allocate(nullptr, sizeof(NUR_Shader), &memory);
    *outShader = static_cast<NUR_Shader*>(memory);
    return status;
}

// For calls that need a shader: null is refused here, whereas tzcDestroyShader() takes it as
// nothing to do.
ztSTATUS checkGiven(const NUR_Shader* shader) {
    if (shader) return tzc::checkNotDestroyed(shader);
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "there is no shader");
}

ztSTATUS refusePointer() {
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "there is no pointer for the new shader");
}

// Null when it cannot be built.
ztSTATUS constructShader(uint32_t kind, NUR_Shader** outShader) {
    NUR_Shader* shader;
    *outShader = nullptr;
    TZC_TRY(allocateShader(&shader));
    // Destroying gives back the contents and the record alike. Its own status is dropped, so that
    // the caller learns why the construction failed.
    if (TZC_ERR err = NUR_Shader_Construct(/*unused=*/nullptr, kind, shader)) {
        (void)tzcDestroyShader(shader);
        return tzcERR_ErrToStatus(err);
    }
    *outShader = shader;
    return ztSTATUS_OK;
}

}  // namespace

// ---- shaders

ztSTATUS tzcCreateShader(NUR_Shader** shaderOut, uint32_t clientKind) {
    if (!shaderOut) return refusePointer();
    const uint32_t kind = shaderKindOf(clientKind);
    // Only a warning: the shader is still made, with the kind NUR_SHADER_UNKNOWN.
    if (kind == NUR_SHADER_UNKNOWN)
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "%u is no TZC_ClientShaderKind: the shader is of no stage", clientKind);
    return constructShader(kind, shaderOut);
}

ztSTATUS tzcDestroyShader(NUR_Shader* shader) {
    if (!shader) return ztSTATUS_OK;
    TZC_TRY(tzc::checkNotDestroyed(shader));
    // A legacy shader has its own destroy function, so it must be turned away before anything of
    // it is taken apart.
    if (shader->magic == ztSHADER_MAGIC)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "it is ztSHADER_Destroy that takes a ztSHADER");
    // This has to come before the shader is destroyed, while its list of functions can still be
    // walked.
    for (const NUR_Function* function : tzc::functionsOf(shader)) tzc::rememberDestroyed(function);
    if (TZC_ERR err = NUR_Shader_Destroy(shader)) return tzcERR_ErrToStatus(err);
    return ztoOS_Free(nullptr, shader);
}

ztSTATUS tzcCopyShader(NUR_Shader** shaderOut, const NUR_Shader* source) {
    if (!shaderOut) return refusePointer();
    *shaderOut = nullptr;  // which the caller may destroy after any failure
    TZC_TRY(checkGiven(source));
    TZC_TRY(allocateShader(shaderOut));
    // The copy goes into a record that NUR_Shader_Construct() has not seen. If it fails,
    // *shaderOut keeps that record for the caller to destroy, whereas constructShader() cleans up
    // by itself and gives null.
    return tzcERR_ErrToStatus(tzcNUR_CopyShader(*shaderOut, source));
}

ztSTATUS tzcPrintShader(NUR_Shader* shader, TZC_DUMPER* dumper, const char* title, uint32_t flag) {
    TZC_TRY(checkGiven(shader));
    // A given dumper stands in for the shader's own during this one dump. The old one is put back
    // even if the dump fails, so the shader keeps no pointer to the caller's. With null, the
    // shader's own is used.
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
    // Indexed by the NUR kind, so the entries must keep the order of that enumeration: fragment
    // comes right after vertex, and compute before the tessellation stages.
    constexpr uint32_t kLegacyTypes[NUR_SHADER_KIND_COUNT] = {
        0,
        ztSHADER_TYPE_VERTEX,
        ztSHADER_TYPE_FRAGMENT,
        ztSHADER_TYPE_PRECOMPILED,
        ztSHADER_TYPE_COMPUTE,
        ztSHADER_TYPE_TCS,
        ztSHADER_TYPE_TES,
        ztSHADER_TYPE_GEOMETRY,
        ztSHADER_TYPE_LIBRARY,
    };
    return shader && shader->kind < NUR_SHADER_KIND_COUNT ? kLegacyTypes[shader->kind] : 0;
}

// This mark is apart from shader->kind, which stays as it is. NUR_Shader_IsDumpEnabled() asks for
// a further option where it is set.
void tzcSetIsLibraryShader(NUR_Shader* shader, uint32_t value) {
    if (shader) shader->isLibrary = value;
}

ztSTATUS tzcExtractSubShader(const void*, ...) {
    return ztSTATUS_OK;
}

// ---- the binary form

ztSTATUS tzcSaveShaderToBinary(const NUR_Shader* shader, void** bufferInOut, uint32_t* sizeInOut) {
    if (!bufferInOut || !sizeInOut) return ztSTATUS_INVALID_ARGUMENT;
    TZC_TRY(checkGiven(shader));
    // With a buffer given, *sizeInOut is its capacity and is not changed. With null, a new buffer
    // is made, and both values are set only on success.
    if (*bufferInOut) {
        const TZC_ERR err = tzcNUR_SaveShaderToBuffer(shader, *bufferInOut, *sizeInOut);
        return tzcERR_ErrToStatus(
            err != TZC_ERR_TOO_SHORT
                ? err
                : TZC_REFUSE(err,
                             "the saved shader does not fit into a buffer of %u bytes: "
                             "tzcQueryShaderBinarySize says how large it is",
                             *sizeInOut));
    }
    TZC_NUR_SHADER_IO io;
    (void)tzcNUR_InitShaderIO(&io);
    const TZC_ERR err = tzcNUR_SaveShaderToNewBuffer(shader, &io);
    // Both are read before the finalizing below. The size is the position where writing ended, not
    // the capacity of the buffer.
    if (!err) {
        *bufferInOut = io.buffer->data;
        *sizeInOut = io.buffer->position;
    }
    (void)tzcNUR_FinalizeShaderIO(&io);
    return tzcERR_ErrToStatus(err);
}

ztSTATUS tzcQueryShaderBinarySize(const NUR_Shader* shader, uint32_t* sizeOut) {
    if (!sizeOut) return ztSTATUS_INVALID_ARGUMENT;
    TZC_TRY(checkGiven(shader));
    return tzcERR_ErrToStatus(tzcNUR_SaveQueryShaderSize(shader, sizeOut));
}

ztSTATUS tzc::loadShader(TZC_IO_BUFFER* buffer, NUR_Shader** shaderOut) {
    NUR_Shader* shader;
    // The caller names no kind, so the shader begins without one.
    TZC_TRY(constructShader(NUR_SHADER_UNKNOWN, &shader));
    TZC_NUR_SHADER_IO io;
    (void)tzcNUR_InitShaderIO(&io);
    // The buffer remains the caller's: tzcLoadShaderFromBinary() still reads its position, and may
    // release it, after this has returned.
    io.buffer = buffer;
    const TZC_ERR err = tzcNUR_LoadShaderFromBuffer(shader, &io, NUR_LOAD_INFO);
    (void)tzcNUR_FinalizeShaderIO(&io);
    // Only here is *shaderOut written. A version mismatch returns ztSTATUS_OK as well, so a caller
    // can tell the two apart only if it has set *shaderOut to null before.
    if (!err) {
        noteCompile(shader, *ztGetHWCaps());
        *shaderOut = shader;
        return ztSTATUS_OK;
    }
    (void)tzcDestroyShader(shader);
    // By the API's contract no error: the driver sees that it has no shader, and compiles anew.
    return err == TZC_ERR_VERSION_MISMATCH ? ztSTATUS_OK : tzcERR_ErrToStatus(err);
}

ztSTATUS tzcLoadShaderFromBinary(void* buffer, uint32_t size, NUR_Shader** shaderOut,
                                 uint32_t releaseBuffer) {
    // This wraps the caller's bytes without a copy, and its position starts at 0.
    TZC_IO_BUFFER bytes = {.capacity = size, .data = static_cast<uint8_t*>(buffer)};
    ztSTATUS status = ztSTATUS_INVALID_ARGUMENT;
    if (!buffer || !shaderOut) {
        (void)TZC_REFUSE(status, buffer ? "there is no place for the loaded shader"
                                        : "there are no bytes to load a shader from");
    } else {
        status = tzc::loadShader(&bytes, shaderOut);
        // When memory runs out, the bytes are not to blame, so that status passes without the
        // message. Otherwise the position tells how far reading came: if it stops at 120 of 200
        // bytes, the message names both numbers.
        if (status && status != ztSTATUS_OUT_OF_MEMORY)
            (void)TZC_REFUSE(status,
                             "the stored shader is cut off, damaged or none: no more than %u of %u "
                             "bytes can be read",
                             bytes.position, size);
    }
    // This happens after failures, too, so a caller that sets releaseBuffer must not use the
    // buffer again whatever the status. It comes last because the message above needs the
    // position.
    if (releaseBuffer) (void)tzcIO_Finalize(&bytes);
    return status;
}
