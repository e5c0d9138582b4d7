// Questions about all instructions of a shader.
#include "legacy/shader/opcodes.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/views.h"
#include "support/destroyed.h"
#include "support/try.h"

using namespace tzc;

// Until a shader is linked its instructions may read their own targets, which some expansions of
// the code generator cannot bear. The library itself does not ask.
ztSTATUS ztSHADER_CheckValidity(const ztSHADER* shader) {
    TZC_TRY(checkAlive(shader));
    for (const ztSL_INSTRUCTION& inst : codeSlotsOf(shader)) {
        if (!sl::targetIsTemp(inst)) continue;
        for (const ztSL_SOURCE& source : inst.source)
            if (source.kind == ztSL_KIND_TEMP && source.index == inst.target.index)
                return ztSTATUS_FAILED;
    }
    return ztSTATUS_OK;
}

uint32_t ztSHADER_Has64BitOperation(const ztSHADER* shader) {
    if (failed(checkAlive(shader))) return 0;
    const auto isWide = [](uint32_t format) { return sl::isLong(format) || format == ztSL_DOUBLE; };
    return std::ranges::any_of(codeSlotsOf(shader), [&](const ztSL_INSTRUCTION& inst) {
        const bool isControl = inst.opcode == ztSL_NOP || inst.opcode == ztSL_JMP ||
                               inst.opcode == ztSL_CALL || inst.opcode == ztSL_RET;
        return !isControl && (isWide(inst.target.format) || isWide(inst.source[0].format) ||
                              isWide(inst.source[1].format));
    });
}
