// What a front end may forget of tessellation and geometry stages, or get wrong.
#pragma once

#include "tzc/link.h"

namespace tzc {

// Checks a geometry stage by itself. Here and in checkPrimitives() it is null when the program has
// none. `next` is the fragment stage, or null where that is not known.
TZC_ERR checkGeometry(const NUR_Shader* geometry, const NUR_Shader* next, TZC_MM* mm);
// Warns when it emits too many vertices, or none, or reads more than there are. This follows the
// code up to the first jump, so it counts a loop only once that is unrolled.
void warnOfVertexCount(const NUR_Shader* geometry);
// Whether the stage reads gl_PatchVerticesIn.
bool asksForVertexCount(const NUR_Shader* shader);
// Checks the two tessellation stages, once they know each other's layout. A patch may have `most`
// vertices; 0 when that is not known.
TZC_ERR checkTessellation(const NUR_Shader* control, const NUR_Shader* evaluation, uint32_t most);
// Checks what a stage that is compiled by itself can know: when its front end has just made it.
TZC_ERR checkLoneStage(NUR_Shader* shader, TZC_MM* mm);
// Settles how many vertices the patches have that the control stage takes.
void settlePatchSize(NUR_Shader* control);
// Whether the geometry stage takes what the tessellator gives.
TZC_ERR checkPrimitives(const NUR_Shader* evaluation, const NUR_Shader* geometry);
// Warns of a stage that the chip lacks.
void warnOfLackingStage(const NUR_Shader* shader, const TZC_HW_CONFIG* hw);

}  // namespace tzc
