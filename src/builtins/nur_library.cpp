/*
 * Destroys a library shader, then frees the shader object itself.
 */
#include "builtins/nur_library.h"

#include "hep.h"
#include "tzc/nur/shader.h"

TZC_ERR tzcDestroyNurLibShader(NUR_Shader* shader) {
    (void)NUR_Shader_Destroy(shader);
    (void)ztoOS_Free(nullptr, shader);
    // Callers see success even if either step failed.
    return TZC_OK;
}
