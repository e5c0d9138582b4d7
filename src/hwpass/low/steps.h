// Steps of the first passes at the low level.
#pragma once

#include "pass/pass.h"

namespace tzc {

// For chips that compute with floats alone. Refuses what such a chip cannot do.
TZC_ERR convertIntegersToFloats(NUR_Shader* shader, const TZC_HW_CONFIG* hw, TZC_MM* mm);
// Gives a precision to what has none.
void decidePrecisions(NUR_Shader* shader);
// Takes constants out of the indexes of arrays: a[i + 2] reads from the third element on.
TZC_ERR mergeConstantOffsets(TZC_PASS_WORKER* worker);
// Of accesses that can hardly be meant so. The instructions must be numbered.
void warnOfMemoryDoubts(const NUR_Shader* shader, const TZC_DU_INFO* du);

}  // namespace tzc
