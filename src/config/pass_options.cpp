/*
 * Gives 1 only for a kind in the mask and an id in the window.
 */
#include "config/pass_options.h"

#include "config/gates.h"

uint32_t tzcOPTN_CheckDumpFlag(const TZC_DUMP_OPTIONS* options, uint32_t shaderId,
                               uint32_t kindBits) {
    return options && options->mask & kindBits &&
           ztOPT_IsShaderIdInRange(shaderId, options->bs, options->as);
}
