// Built-in inputs and outputs: which stage has them, and what the chip gives or takes there. Their
// declarations change none of that.
#include "legacy/link/handed_over/checks.h"

namespace tzc::tree {

namespace {

// Sets of stages, with a bit for each ztSHADER_TYPE.
constexpr uint32_t kOfVertex = 1u << ztSHADER_TYPE_VERTEX;
constexpr uint32_t kOfFragment = 1u << ztSHADER_TYPE_FRAGMENT;
constexpr uint32_t kOfCompute = 1u << ztSHADER_TYPE_COMPUTE | 1u << ztSHADER_TYPE_CL;
constexpr uint32_t kOfControl = 1u << ztSHADER_TYPE_TCS;
constexpr uint32_t kOfEvaluation = 1u << ztSHADER_TYPE_TES;
constexpr uint32_t kOfGeometry = 1u << ztSHADER_TYPE_GEOMETRY;
constexpr uint32_t kAllStages = UINT32_MAX;

struct BuiltinForm {
    uint32_t stages;  // that have it as an input
    Numbers numbers;
    uint32_t components;
};

// A vertex shader may have attributes of many names, so some are only kept from fragments.
BuiltinForm formOf(int32_t id) {
    switch (id) {
        case ztBUILTIN_VERTEX_ID:
        case ztBUILTIN_INSTANCE_ID:
            return {kOfVertex, Numbers::kIntegers, 1};
        case ztBUILTIN_SAMPLE_ID:
        case ztBUILTIN_LAYER:
            return {kOfFragment, Numbers::kIntegers, 1};
        case ztBUILTIN_SAMPLE_MASK_IN:
            return {kOfFragment, Numbers::kIntegers, 4};
        case ztBUILTIN_FRONT_FACING:
        case ztBUILTIN_HELPER_INVOCATION:
        case ztBUILTIN_LAST_FRAG_DATA:
            return {kOfFragment, Numbers::kAny, 4};
        case ztBUILTIN_POINT_COORD:
        case ztBUILTIN_SAMPLE_POSITION:
            return {kOfFragment, Numbers::kFloats, 2};
        case ztBUILTIN_GROUP_ID:
        case ztBUILTIN_LOCAL_ID:
        case ztBUILTIN_GLOBAL_ID:
            return {kOfCompute, Numbers::kIntegers, 4};
        case ztBUILTIN_INVOCATION_ID:
            return {kOfControl | kOfGeometry, Numbers::kIntegers, 1};
        case ztBUILTIN_PATCH_VERTICES_IN:
            return {kOfControl | kOfEvaluation, Numbers::kIntegers, 1};
        case ztBUILTIN_PRIMITIVE_ID:
            return {kOfControl | kOfEvaluation | kOfFragment, Numbers::kIntegers, 1};
        case ztBUILTIN_PRIMITIVE_ID_IN:
            return {kOfGeometry, Numbers::kIntegers, 1};
        case ztBUILTIN_SAMPLE_MASK:
            return {kAllStages, Numbers::kIntegers, 4};
        case ztBUILTIN_TESS_COORD:
        case ztBUILTIN_TESS_LEVEL_OUTER:
        case ztBUILTIN_TESS_LEVEL_INNER:
            return {kOfEvaluation, Numbers::kFloats, 4};
        case ztBUILTIN_IN_POSITION:
        case ztBUILTIN_IN_POINT_SIZE:
            return {kOfControl | kOfEvaluation | kOfGeometry, Numbers::kFloats, 4};
        case ztBUILTIN_POINT_SIZE:
        case ztBUILTIN_DEPTH:
            return {~kOfFragment, Numbers::kFloats, 4};
        case ztBUILTIN_BOUNDING_BOX:
            return {~kOfFragment, Numbers::kAny, 4};
        case ztBUILTIN_POSITION:
            return {kAllStages, Numbers::kFloats, 4};
        default:
            return {kAllStages, Numbers::kAny, 4};
    }
}

// Ends a sentence about an input that the shader does not have.
const char* ownersOf(const ztSHADER* shader, int32_t id) {
    if (id == ztBUILTIN_PRIMITIVE_ID && shader->type == ztSHADER_TYPE_GEOMETRY)
        return "is its output: the input is gl_PrimitiveIDIn";
    switch (formOf(id).stages) {
        case kOfVertex:
            return "only a vertex shader has";
        case kOfFragment:
            return "only a fragment shader has";
        case kOfCompute:
            return "only a compute shader has";
        case kOfEvaluation:
            return "only a tessellation evaluation shader has";
        case kOfGeometry:
            return "only a geometry shader has";
        case kOfControl | kOfGeometry:
            return "only tessellation control and geometry shaders have";
        case kOfControl | kOfEvaluation:
            return "only tessellation shaders have";
        case kOfControl | kOfEvaluation | kOfGeometry:
            return "only tessellation and geometry shaders have";
        case kOfControl | kOfEvaluation | kOfFragment:
            return "only tessellation and fragment shaders have";
        default:
            return "is no input there";
    }
}

// What Vulkan and its extensions have. Those who hand over NUR can name them.
bool isOfVulkan(std::string_view name) {
    constexpr std::string_view kNames[] = {
        "NumWorkGroups", "WorkGroupSize", "WorkGroupIndex", "LocalInvocationIndex",
        "NumSubgroups",  "SubgroupSize",  "SubgroupID",     "SubgroupInvocationID",
        "DeviceIndex",   "ViewIndex",     "VertexIndex",    "InstanceIndex"};
    if (!name.starts_with("gl_")) return false;
    name.remove_prefix(3);
    return std::ranges::find(kNames, name) != std::end(kNames);
}

}  // namespace

Numbers numbersOfBuiltin(int32_t id) {
    return formOf(id).numbers;
}

uint32_t componentsOfBuiltin(int32_t id) {
    return formOf(id).components;
}

// The chip fills no register for a built-in input that the stage does not have.
ztSTATUS checkBuiltinInput(HandedOver& handed, const Inst& inst, const ztATTRIBUTE* input) {
    const ztSHADER* shader = handed.shader;
    const int32_t id = sl::builtinIdOf(input);
    if (!id) {
        // What a vertex has goes by its text.
        if (shader->type == ztSHADER_TYPE_FRAGMENT && sl::nameOf(input).starts_with("gl_in."))
            return TZC_REFUSE(ztSTATUS_INVALID_DATA, "%s in the %s shader reads '%s', which %s",
                              nameOf(inst), sl::stageName(shader), input->name,
                              ownersOf(shader, ztBUILTIN_IN_POSITION));
        if (!isOfVulkan(sl::nameOf(input))) return ztSTATUS_OK;
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader reads '%s', which no legacy shader has",
                          nameOf(inst), sl::stageName(shader), input->name);
    }
    const uint32_t stages = formOf(id).stages;
    if (!(stages >> shader->type & 1))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA, "%s in the %s shader reads '%s', which %s",
                          nameOf(inst), sl::stageName(shader), sl::shownName(input),
                          ownersOf(shader, id));
    if (id == ztBUILTIN_LAST_FRAG_DATA && !chipHas(TZC_HW_LAST_FRAG_DATA))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader reads '%s', and the chip has no "
                          "TZC_HW_LAST_FRAG_DATA",
                          nameOf(inst), sl::stageName(shader), sl::shownName(input));
    // An id is one register with x, y and z. Three elements would take three.
    if (stages == kOfCompute && input->arrayLength != 1)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader reads '%s', which is declared with %d elements",
                          nameOf(inst), sl::stageName(shader), sl::shownName(input),
                          input->arrayLength);
    return ztSTATUS_OK;
}

// The chip gives an integer or a float, whatever type the input is declared with. A MOV takes the
// bits of a float on purpose, as floatBitsToInt() does.
void warnOfBuiltinNumbers(HandedOver& handed, const Inst& inst, const Source& source,
                          const ztATTRIBUTE* input) {
    const Numbers given = numbersOfBuiltin(sl::builtinIdOf(input));
    const Numbers taken = numbersHeld(handed.shader, source, false);
    const bool takesBits = inst.opcode == ztSL_MOV && given == Numbers::kFloats;
    if (given == Numbers::kAny || taken == Numbers::kAny || given == taken || takesBits ||
        !chipHas(TZC_HW_INTEGER))
        return;
    TZC_WARN_ONCE(
        handed, Doubt::kNumbers, "%s in the %s shader takes '%s' for %s", nameOf(inst),
        sl::stageName(handed.shader), sl::shownName(input),
        given == Numbers::kFloats ? "an integer: it is a float" : "a float: it is an integer");
}

}  // namespace tzc::tree
