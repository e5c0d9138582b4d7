// The directives that a driver gives for arithmetic on 64-bit integers.
#include <algorithm>

#include "opencl.h"
#include "to_legacy/builder.h"

namespace frontend {
namespace {

// Finds the instructions on 64-bit integers that the target cannot do word by word, collects a
// directive for each and patches the kernel once with the whole list. Nothing happens if the
// option says that such integers are handled later.
bool needsFunction(const ztSL_INSTRUCTION& inst) {
    constexpr uint32_t kByWords[] = {ztSL_MOV,         ztSL_MOV_LONG,   ztSL_LONGLO,
                                     ztSL_LONGHI,      ztSL_LOAD,       ztSL_STORE1,
                                     ztSL_AND_BITWISE, ztSL_OR_BITWISE, ztSL_XOR_BITWISE,
                                     ztSL_NOT_BITWISE, ztSL_STORE};
    const uint32_t to = inst.target.format, from = inst.source[0].format;
    if (!legacy::isLong(to) && !legacy::isLong(from)) return false;
    if (inst.opcode != ztSL_CONV) return !std::ranges::count(kByWords, inst.opcode);
    // A plain conversion from long to int needs no function, but a saturating one does, as does a
    // conversion to or from float.
    return to == ztSL_FLOAT || from == ztSL_FLOAT || (inst.saturate && legacy::isLong(from));
}

}  // namespace

void patchLongIntegers(ztSHADER* kernel) {
    if (ztGetOptimizerOption()[ztOPTION_CL_INT64_IN_NUR]) return;
    ztPATCH_DIRECTIVE* list = nullptr;
    ztSTATUS status = ztSTATUS_OK;
    for (uint32_t i = 0; i < kernel->lastInstruction && status == ztSTATUS_OK; ++i) {
        const ztSL_INSTRUCTION& inst = kernel->code[i];
        if (needsFunction(inst))
            status = ztCreateCLLongULongDirective(i, inst.target.enable == ztSL_ENABLE_X, &list);
    }
    // Directives name instructions by index, so the patch waits until the walk is over.
    if (list && status == ztSTATUS_OK) status = ztSHADER_DynamicPatch(kernel, list);
    (void)ztDestroyPatchDirective(&list);
    // Checked only after the list is destroyed, so that a failure does not leak it.
    legacy::check(status);
}

}  // namespace frontend
