/* From a legacy shader to NUR. */
#ifndef TZC_LEGACY_CONVERT_H
#define TZC_LEGACY_CONVERT_H

#include "tzc/legacy/shader.h"

TZC_BEGIN_DECLS

struct NUR_Shader;

/* The shader must be packed. The caller destroys the result with NUR_Shader_Destroy and frees its
 * record with ztoOS_Free. A failure leaves *out alone. */
TZC_API ztSTATUS tzcConvertZtShader2NurShader(ztSHADER* shader, struct NUR_Shader** out);

TZC_END_DECLS

#endif
