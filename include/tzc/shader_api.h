/* What a driver does with whole shaders: create, copy, print, save, load and destroy them. */
#ifndef TZC_SHADER_API_H
#define TZC_SHADER_API_H

#include "tzc/compile.h"
#include "tzc/debuginfo.h"
#include "tzc/nur/nur.h"

TZC_BEGIN_DECLS

/* The driver's own numbers of the stages. */
typedef enum TZC_ClientShaderKind {
    TZC_CLIENT_SHADER_VERTEX = 0,
    TZC_CLIENT_SHADER_TC = 1,
    TZC_CLIENT_SHADER_TE = 2,
    TZC_CLIENT_SHADER_GEOMETRY = 3,
    TZC_CLIENT_SHADER_FRAGMENT = 4,
    TZC_CLIENT_SHADER_COMPUTE = 5,
    TZC_CLIENT_SHADER_LIBRARY = 255,
} TZC_ClientShaderKind;

/* A shader is the caller's until tzcDestroyShader. What was destroyed is refused, here and by a
 * link, a save or a copy, until another object has its memory. `clientKind` is a
 * TZC_ClientShaderKind, and not what the shader has under that name. */
TZC_API ztSTATUS tzcCreateShader(NUR_Shader** shaderOut, uint32_t clientKind);
TZC_API ztSTATUS tzcDestroyShader(NUR_Shader* shader);
/* The copy shares the source's debug information. After a failed copy *shaderOut is only good to be
 * destroyed. */
TZC_API ztSTATUS tzcCopyShader(NUR_Shader** shaderOut, const NUR_Shader* source);
/* Through the shader's own dumper when `dumper` is NULL. `flag` asks for the title. */
TZC_API ztSTATUS tzcPrintShader(NUR_Shader* shader, TZC_DUMPER* dumper, const char* title,
                                uint32_t flag);
/* The legacy number of the shader's stage, 0 when it has none. */
TZC_API uint32_t tzcGetShaderKindFromShaderHandle(const NUR_Shader* shader);
/* Library shaders are printed only when the options ask for it. */
TZC_API void tzcSetIsLibraryShader(NUR_Shader* shader, uint32_t value);

/* Takes the request's shader, in place, to the level that its flags name. With TZC_COMPILE_CODEGEN
 * it fills `sep`, which may be NULL, or else comes from tzcInitializeSEP. */
struct TZC_SHADER_EXECUTABLE_PROFILE;
TZC_API ztSTATUS tzcCompileShader(TZC_COMPILE_PARAM* request,
                                  struct TZC_SHADER_EXECUTABLE_PROFILE* sep);

/* Fills *bufferInOut, which has *sizeInOut bytes. When it is NULL, both receive a new buffer, which
 * the caller releases with ztoOS_Free. */
TZC_API ztSTATUS tzcSaveShaderToBinary(const NUR_Shader* shader, void** bufferInOut,
                                       uint32_t* sizeInOut);
/* A size that is enough for the caller's buffer. */
TZC_API ztSTATUS tzcQueryShaderBinarySize(const NUR_Shader* shader, uint32_t* sizeOut);
/* What another version or another chip has saved is no error: the status is 0 and *shaderOut stays
 * as it was. With releaseBuffer the buffer is freed in any case. */
TZC_API ztSTATUS tzcLoadShaderFromBinary(void* buffer, uint32_t size, NUR_Shader** shaderOut,
                                         uint32_t releaseBuffer);
/* Does nothing; its arguments are not read. */
TZC_API ztSTATUS tzcExtractSubShader(const void* shader, ...);

TZC_API TZC_DI_CONTEXT* tzcGetDebugInfo(const NUR_Shader* shader);
/* A copy that the caller destroys, or NULL. */
TZC_API TZC_DI_CONTEXT* tzcDupDebugInfo(const NUR_Shader* shader);
TZC_API ztSTATUS tzcDestroyDebugInfo(TZC_DI_CONTEXT* context);

/* Puts the driver on the new compiler path or takes it off; for set-up time. */
TZC_API void tzcSetDriverNURPath(uint32_t enable);
/* `dest` has TZC_TEMPORARY_DIR_SIZE bytes. */
#define TZC_TEMPORARY_DIR_SIZE 1024
TZC_API ztSTATUS tzcGetTemporaryDir(char* dest);

/* What one driver context keeps between compiles: the library shaders that were linked. */
struct TZC_PRIVATE_DATA;
TZC_API ztSTATUS tzcCreatePrivateData(void* context, struct TZC_PRIVATE_DATA** privateOut);
TZC_API ztSTATUS tzcDestroyPrivateData(void* context, struct TZC_PRIVATE_DATA* privateData);

TZC_END_DECLS

#endif
