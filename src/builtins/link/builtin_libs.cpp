// Before a link each stage gets the library code that it asks for. linkStage() takes these steps:
//
//     1. inputs that the chip does not deliver   only declares functions: see fragment_inputs.cpp
//     2. declared functions                      get their code
//     3. 64-bit integers of a kernel             become calls
//     4. blend equations that the chip lacks     are computed at the end: see advanced_blend.cpp
//
// The flag that asks for a step is cleared when the step is done, so one that failed is tried again
// by the next link.
#include "builtins/library/caches.h"
#include "builtins/link/function.h"
#include "builtins/link/stages.h"
#include "builtins/patch/opencl/opencl.h"
#include "config/gates.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/merge/function_copy.h"
#include "legacy/shader/opcodes.h"
#include "support/destroyed.h"

using namespace tzc;

namespace {

// `library` is null for GLSL: there each function is loaded by itself.
ztSTATUS linkDeclared(ztSHADER* shader, ztSHADER* library) {
    for (uint32_t position = 0; position < shader->functionCount; ++position) {
        const ztFUNCTION* function = shader->functions[position];
        if (!function || !sl::isFromBuiltinLibrary(function) || function->codeLength) continue;
        ztSHADER* source = library;
        if (!source) TZC_TRY(_ztSHADER_LoadBuiltinFunction(shader, function->name, &source));
        TZC_TRY(ztSHADER_LinkLibFunction(shader, source, function->name, nullptr));
    }
    return library ? _ztSHADER_AddLibraryConstantMemory(shader, library) : ztSTATUS_OK;
}

// `type` is the ztLIB_TYPE of the library.
ztSTATUS _ztSHADER_LinkLibraryCode(ztSHADER* shader, ztSHADER* library, uint32_t type) {
    if (shader->type != ztSHADER_TYPE_CL) TZC_TRY(_ztSHADER_ReserveMainEnd(shader, nullptr));
    TZC_TRY(type == ztLIB_BLEND_EQUATION ? patch::blendOutputs(shader, library)
                                         : linkDeclared(shader, library));
    return ztSHADER_Pack(shader);
}

// A kernel program takes all from one library, whose constant memory follows it.
ztSTATUS linkBuiltins(ztSHADER* shader) {
    if (shader->type != ztSHADER_TYPE_CL)
        return _ztSHADER_LinkLibraryCode(shader, /*library=*/nullptr, ztLIB_GLSL);
    ztSHADER* library;
    TZC_TRY(_ztSHADER_LoadCLBuiltinLibrary(shader, ztSHADER_TYPE_LIBRARY, ztLIB_CL, &library));
    _ztSHADER_FreeLibNames(shader, library);
    return _ztSHADER_LinkLibraryCode(shader, library, ztLIB_CL);
}

ztSTATUS linkBlendEquations(ztSHADER* shader) {
    ztSHADER* library;
    TZC_TRY(_ztSHADER_LoadBuiltinLibrary(shader, shader->type, ztLIB_BLEND_EQUATION, &library));
    return _ztSHADER_LinkLibraryCode(shader, library, ztLIB_BLEND_EQUATION);
}

bool isInteger(uint32_t format) {
    return format >= ztSL_INT && format <= ztSL_UINT64 && format != ztSL_BOOL;
}

// Those between floats and 64-bit integers, and those that saturate a 64-bit integer to any integer
// type. Other conversions only move or extend words.
bool convertsByLibrary(const ztSL_INSTRUCTION& inst) {
    const uint32_t from = inst.source[0].format, to = inst.target.format;
    if (!sl::isLong(from)) return from == ztSL_FLOAT && sl::isLong(to);
    return to == ztSL_FLOAT || (inst.saturate && isInteger(to));
}

bool needsLongFunction(const ztSL_INSTRUCTION& inst) {
    static constexpr uint8_t kArithmetic[] = {
        ztSL_LSHIFT,   ztSL_RSHIFT, ztSL_ROTATE, ztSL_ADD,   ztSL_ADDLO, ztSL_ADDSAT,
        ztSL_SUB,      ztSL_SUBSAT, ztSL_MUL,    ztSL_MULLO, ztSL_MULHI, ztSL_MULSAT,
        ztSL_MADSAT,   ztSL_DIV,    ztSL_MOD,    ztSL_ABS,   ztSL_CMP,   ztSL_POPCOUNT,
        ztSL_LEADZERO, ztSL_MAX,    ztSL_MIN,    ztSL_I2F,   ztSL_F2I,
    };
    if (!sl::isLong(inst.target.format) && !sl::isLong(inst.source[0].format) &&
        !sl::isLong(inst.source[1].format))
        return false;
    const uint32_t condition = inst.target.condition;
    const bool compares = condition >= ztSL_COND_NE && condition <= ztSL_COND_GE;
    if (inst.opcode == ztSL_CONV) return convertsByLibrary(inst);
    // A CMP with another condition is half of a select, which only moves words.
    if (inst.opcode == ztSL_JMP || inst.opcode == ztSL_CMP) return compares;
    return std::ranges::count(kArithmetic, inst.opcode);
}

// The library itself has no 64-bit arithmetic, so what is appended needs no patch.
ztSTATUS _ztSHADER_PatchInt64(ztSHADER* shader) {
    TZC_TRY(ztSHADER_Pack(shader));
    ztSHADER* library = nullptr;
    sl::Emitter code(shader);
    ztSTATUS status = ztSTATUS_OK;
    for (uint32_t index = shader->lastInstruction; index-- && !failed(status);) {
        if (!needsLongFunction(shader->code[index])) continue;
        if (!library) {
            TZC_TRY(loadClPatch(nullptr, ztCL_PATCH_LONG));
            library = ztCLPatchLibs[ztCL_PATCH_LONG];
            _ztSHADER_FreeLibNames(shader, library);
        }
        const bool isScalar = ztSL_EnableComponentCount(shader->code[index].target.enable) == 1;
        const uint32_t channelCount = isScalar ? 1 : 0;  // which stands for any vector
        status = patch::replaceLongInstruction(code, shader, library, index, channelCount);
    }
    // Also after a failure: the jumps that are changed need their calls.
    TZC_TRY(code.finish());
    TZC_TRY(status);
    if (library) TZC_TRY(_ztSHADER_AddLibraryConstantMemory(shader, library));
    TZC_TRY(ztSHADER_Pack(shader));
    if (ztSHADER_DumpCodeGenVerbose(shader)) sl::dumpShader("Dynamic Patched INT64 Shader", shader);
    return ztSTATUS_OK;
}

ztSTATUS linkStage(ztSHADER* shader, bool& hasChanged) {
    const auto step = [&](uint32_t& word, uint32_t asked, ztSTATUS (*run)(ztSHADER*)) {
        if (!(word & asked)) return ztSTATUS_OK;
        TZC_TRY(run(shader));
        word &= ~asked;
        hasChanged = true;
        return ztSTATUS_OK;
    };
    if (shader->type == ztSHADER_TYPE_FRAGMENT) TZC_TRY(_ztSHADER_EmulateLastFragData(shader));
    TZC_TRY(step(shader->flags, ztSHADER_FLAG_NEEDS_CENTROID, _ztSHADER_PatchCentroid));
    TZC_TRY(step(shader->flags, ztSHADER_FLAG_NEEDS_BUILTINS, linkBuiltins));
    // Without the option the driver asks for each function by a directive.
    if (shader->type == ztSHADER_TYPE_CL && ztGetOptimizerOption()[ztOPTION_CL_INT64_IN_NUR])
        TZC_TRY(step(shader->flags, ztSHADER_FLAG_NEEDS_INT64, _ztSHADER_PatchInt64));
    if (zteLAYOUT_QUALIFIER_HasHWNotSupportingBlendMode(shader->blendModeQualifier))
        TZC_TRY(step(shader->blendModeQualifier, UINT32_MAX, linkBlendEquations));
    return ztSHADER_AnalyzeFunctions(shader, /*checkMain=*/false);
}

}  // namespace

ztSTATUS ztSHADER_LinkBuiltinLibs(ztSHADER** slots) {
    if (!slots) return ztSTATUS_INVALID_ARGUMENT;
    bool hasChanged = false;  // this stage or an earlier one: from then on the dump shows them all
    for (ztSHADER* shader : Members<ztSHADER>(slots, ztSTAGE_SLOT_COUNT)) {
        TZC_TRY(checkNotDestroyed(shader));
        const ztSTATUS status = linkStage(shader, hasChanged);
        // The link renumbers temps, and the libraries may go before the shader.
        ztSHADER_FreeLibLinkMaps(shader);
        TZC_TRY(status);
        if (!ztSHADER_DumpCodeGenVerbose(shader)) continue;
        if (hasChanged)
            sl::dumpShader("Shader after LinkBuiltinLibs ", shader);
        else
            ztoOS_Print("Shader (id:%d) after LinkBuiltinLibs: No Change\n", shader->id);
    }
    return ztSTATUS_OK;
}
