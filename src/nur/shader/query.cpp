// What the shader as a whole can be asked: its API and version, its stage, its functions.
#include <cstring>

#include "nur/shader/stage_layout.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/list.h"
#include "tzc/compile.h"
#include "tzc/exe_hints.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/shader.h"
#include "tzc/program_profile.h"

using namespace tzc;

namespace {

// The major number is in the top byte and the minor one in the byte below, so plain integer
// comparison puts versions in order. NUR_Shader_DecodeLangVersionToCompilerVersion makes the same
// form: 310 becomes 0x03010000.
enum : uint32_t {
    kVersion11 = 0x01010000,
    kVersion30 = 0x03000000,
    kVersion31 = 0x03010000,
    kVersion32 = 0x03020000,
    kVersion40 = 0x04000000,
};

// All 32 bits must agree. A version that also has the bit 0x100 set equals none of the constants
// above.
bool isEsVersion(const NUR_Shader* shader, uint32_t version) {
    return NUR_Shader_IsES(shader) && shader->apiVersion == version;
}

}  // namespace

// ---- API and version

uint32_t NUR_Shader_IsES(const NUR_Shader* shader) {
    return shader->clientApi == NUR_API_ES;
}
uint32_t NUR_Shader_IsES11(const NUR_Shader* shader) {
    return shader->clientKind == NUR_CLIENT_ES11;
}
// Takes a range, from 1.1 up to but not including 3.0, where the tests for later versions want one
// exact value. ES 1.1 clients are told by clientKind, not by version, so they are ruled out first.
uint32_t NUR_Shader_IsES20(const NUR_Shader* shader) {
    return !NUR_Shader_IsES11(shader) && NUR_Shader_IsES(shader) &&
           shader->apiVersion >= kVersion11 && shader->apiVersion < kVersion30;
}
uint32_t NUR_Shader_IsES30(const NUR_Shader* shader) {
    return isEsVersion(shader, kVersion30);
}
uint32_t NUR_Shader_IsES31(const NUR_Shader* shader) {
    return isEsVersion(shader, kVersion31);
}
uint32_t NUR_Shader_IsES32(const NUR_Shader* shader) {
    return isEsVersion(shader, kVersion32);
}
uint32_t NUR_Shader_IsES40(const NUR_Shader* shader) {
    return isEsVersion(shader, kVersion40);
}
// Has no upper end, so 3.2 and 4.0 pass too.
uint32_t NUR_Shader_IsES31OrAbove(const NUR_Shader* shader) {
    return NUR_Shader_IsES(shader) && shader->apiVersion >= kVersion31;
}

// The language version is decimal, and its last digit is dropped: 320 gives major 3 and minor 2,
// so 0x03020000, or 0x03020100 with setsBit8. A kernel gets a fixed version, whatever the other
// two arguments are.
uint32_t NUR_Shader_DecodeLangVersionToCompilerVersion(const NUR_Shader* shader, uint32_t setsBit8,
                                                       uint32_t langVersion) {
    if (isOpenClKernel(shader)) return 0x01000000;
    const uint32_t major = langVersion / 100;
    const uint32_t minor = langVersion % 100 / 10;
    return major << 24 | minor << 16 | (setsBit8 ? 0x100 : 0);
}

// outVersion receives major and minor together, not the minor alone: 0x03010000 gives 3 in
// outMajor and 0x0301 in outVersion. The low 16 bits are dropped. Either pointer may be null.
void NUR_Shader_DecodeCompilerVersionToShVersion(const NUR_Shader* shader, uint32_t encoded,
                                                 uint32_t* outMajor, uint32_t* outVersion) {
    uint32_t version = encoded >> 16;
    if (version == 0 && isOpenClKernel(shader)) version = 1;  // it may name none
    if (outMajor) *outMajor = encoded >> 24;
    if (outVersion) *outVersion = version;
}

// ---- stage

uint32_t NUR_Shader_GetDefaultPrecision(const NUR_Shader* shader, uint32_t typeId, uint32_t kind) {
    // These two samplers are low in every stage and version, so they are settled before anything
    // else is looked at.
    if (typeId == NUR_TYPE_SAMPLER_2D || typeId == NUR_TYPE_SAMPLER_CUBE) return NUR_PRECISION_LOW;
    if (!isBuiltinType(typeId)) return NUR_PRECISION_DEFAULT;

    // The widest vectors have no default, though some lie in the ranges below. Neither have packed
    // types and matrices of halves and doubles, which lie in none.
    if (builtinType(typeId).componentCount == 32) return NUR_PRECISION_DEFAULT;
    // The ranges rest on the order of the type ids. An id that is inserted between two ends gets
    // the precision of that range without any change here.
    const bool isPlainFloat = (typeId >= NUR_TYPE_FLOAT_X2 && typeId <= NUR_TYPE_FLOAT_X16) ||
                              (typeId >= NUR_TYPE_HALF_X2 && typeId <= NUR_TYPE_HALF_X16) ||
                              (typeId >= NUR_TYPE_MAT2 && typeId <= NUR_TYPE_MAT4X3) ||
                              typeId == NUR_TYPE_FLOAT || typeId == NUR_TYPE_HALF ||
                              typeId == NUR_TYPE_DOUBLE;
    if (isPlainFloat) {
        // Not ES 3.2, for which drivers are given a default that the language does not have.
        const bool isEs3 = NUR_Shader_IsES30(shader) || NUR_Shader_IsES31(shader);
        // In ES 3.0 and 3.1 only the vertex stage has a default for floats. In any other version
        // all stages get high. The stage is the argument kind; shader->kind is not read.
        return isEs3 && kind != NUR_SHADER_VERTEX ? NUR_PRECISION_DEFAULT : NUR_PRECISION_HIGH;
    }
    // Integers have a default in the vertex and fragment stages alone. For a compute shader, say,
    // they fall through to the last return, as do all types that are in neither group.
    const bool isInteger = (typeId >= NUR_TYPE_INT && typeId <= NUR_TYPE_UCHAR) ||
                           typeId == NUR_TYPE_INT64 || typeId == NUR_TYPE_UINT64 ||
                           (typeId >= NUR_TYPE_INT_X2 && typeId <= NUR_TYPE_INT64_X16);
    if (isInteger && kind == NUR_SHADER_VERTEX) return NUR_PRECISION_HIGH;
    if (isInteger && kind == NUR_SHADER_FRAGMENT) return NUR_PRECISION_MEDIUM;
    return NUR_PRECISION_DEFAULT;
}

// Places the stages that a program can have together. A compute shader is alone in its program, and
// takes the first place, not TZC_PEP_STAGE_COMPUTE.
uint32_t NUR_ShaderKind_GetStageIndex(uint32_t kind) {
    switch (kind) {
        case NUR_SHADER_VERTEX:
        case NUR_SHADER_COMPUTE:
            return TZC_PEP_STAGE_VERTEX;
        case NUR_SHADER_TC:
            return TZC_PEP_STAGE_TESS_CONTROL;
        case NUR_SHADER_TE:
            return TZC_PEP_STAGE_TESS_EVALUATION;
        case NUR_SHADER_GEOMETRY:
            return TZC_PEP_STAGE_GEOMETRY;
        case NUR_SHADER_FRAGMENT:
            return TZC_PEP_STAGE_FRAGMENT;
        default:
            return TZC_PEP_STAGE_COMPUTE;  // no graphics program has it: a library or the like
    }
}

// A kernel's size is kept with its function, and the shader's own field is ignored for it. While
// no kernel function is set, or it has no kernelInfo, the answer is 0.
uint32_t NUR_Shader_GetLocalMemorySize(const NUR_Shader* shader) {
    if (!isOpenClKernel(shader)) return shader->localMemorySize;
    const NUR_Function* kernel = shader->kernelFunction;
    return kernel && kernel->kernelInfo ? kernel->kernelInfo->localMemorySize : 0;
}

uint32_t NUR_Shader_HwSupportsImageInst(const NUR_Shader* shader, const TZC_HW_CONFIG* hwConfig,
                                        uint32_t isGraphics) {
    if (!tzcHW_HasFeature(hwConfig, TZC_HW_IMAGE_INSTS)) return false;
    // Only hardware that has the V2 states but not the feature for all stages gets past this test.
    // For it alone does the stage matter below.
    if (!tzcHW_HasFeature(hwConfig, TZC_HW_INST_STATES_V2) ||
        tzcHW_HasFeature(hwConfig, TZC_HW_IMAGE_ALL_STAGES)) {
        return true;
    }
    if (isGraphics) return false;
    // The shader may be null, and then isGraphics alone has decided. This has to stay ahead of the
    // switch, which reads the kind.
    if (!shader) return true;
    switch (shader->kind) {
        case NUR_SHADER_VERTEX:
        case NUR_SHADER_FRAGMENT:
        case NUR_SHADER_TC:
        case NUR_SHADER_TE:
        case NUR_SHADER_GEOMETRY:
            return false;
        default:
            return true;
    }
}

// Point mode wins over the domain, and the domain over the order, since points and lines have no
// winding. Clockwise quads give TRIANGLE_CW, but POINT once point mode is set. Any order besides
// clockwise counts as counter-clockwise.
uint32_t NUR_Shader_GetTessOutputPrimitive(uint32_t layoutCode) {
    const uint32_t domain = tessField(layoutCode, kTessDomain);
    const bool isLines = domain > NUR_TESS_QUADS;  // also while it is unset
    const uint32_t order = tessField(layoutCode, kTessOrder);
    const bool isPointMode = tessField(layoutCode, kTessPointMode);
    if (isPointMode) return TZC_TESS_OUTPUT_POINT;
    if (isLines) return TZC_TESS_OUTPUT_LINE;
    return order == NUR_TESS_CLOCKWISE ? TZC_TESS_OUTPUT_TRIANGLE_CW : TZC_TESS_OUTPUT_TRIANGLE_CCW;
}

// The record at an index belongs to the varying at the same index. The two lists are checked
// separately, as either may be absent or shorter than the other. The result points into the
// shader's own list, so writing through it changes the shader, though that is passed as const.
NUR_FeedbackRegInfo* NUR_Shader_GetTransformFeedbackVaryingRegInfo(const NUR_Shader* shader,
                                                                   uint32_t index) {
    const NUR_TransformFeedbackInfo& feedback = shader->transformFeedback;
    if (!feedback.varyings || index >= feedback.varyings->count) return nullptr;
    if (!feedback.regInfos || index >= feedback.regInfos->count) return nullptr;
    return static_cast<NUR_FeedbackRegInfo*>(feedback.regInfos->elements) + index;
}

// ---- functions

uint32_t NUR_FunctionName_MatchPrefix(const char* functionName, const char* name) {
    // functionName may go on with a parameter list, and name is the bare one: "blend" matches
    // "blend" and "blend(f1;", but not "blend2".
    if (!functionName || !name) return false;
    const size_t length = std::strlen(name);
    if (std::strncmp(functionName, name, length) != 0) return false;
    // This read stays inside the string: the first length characters are equal to those of name,
    // so none of them is the terminator.
    return functionName[length] == 0 || functionName[length] == '(';
}

// The first match in the order of the functions wins, so of several overloads with one name only
// the first is found. When nothing matches, *outFunction is left as it was, so callers must look
// at the result code.
TZC_ERR NUR_Shader_FindFunctionByName(const NUR_Shader* shader, const char* name,
                                      NUR_Function** outFunction) {
    for (NUR_Function* function : functionsOf(shader)) {
        const NUR_Symbol* symbol = symbolAt(shader, function->symbolId);
        if (symbol && NUR_FunctionName_MatchPrefix(textAt(shader, symbol->nameId), name)) {
            *outFunction = function;
            return TZC_OK;
        }
    }
    return TZC_ERR_NOT_FOUND;
}

// Counts the nodes of the lists and not the ids, so it holds whether or not the instructions have
// been renumbered.
uint32_t NUR_Shader_GetTotalInstCount(const NUR_Shader* shader) {
    uint32_t count = 0;
    for (const NUR_Function* function : functionsOf(shader)) {
        count += tzcBILST_GetNodeCount(&function->insts);
    }
    return count;
}

// Ids run on from one function to the next. With 3 and 2 instructions they are 0 to 2 and 3 to 4,
// nextInstId becomes 3 and 5, and the result is 5. So the nextInstId of one function is also the
// first id of the next one that has instructions. Ids noted down before the call are void after
// it.
uint32_t NUR_Shader_RenumberInstIds(NUR_Shader* shader) {
    uint32_t next = 0;
    for (NUR_Function* function : functionsOf(shader)) {
        for (NUR_Inst* inst = firstInst(function); inst; inst = inst->next) inst->id = next++;
        function->nextInstId = next;
    }
    return next;
}
