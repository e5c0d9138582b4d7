// Built-in inputs and outputs: which stage has them, and what the chip gives or takes there. Their
// declarations change none of that.
#include "legacy/link/handed_over/checks.h"

namespace tzc::tree {

namespace {

struct BuiltinForm {
    uint32_t stage;  // the only one that has it as an input; 0 when others do, too
    Numbers numbers;
    uint32_t components;
};

BuiltinForm formOf(int32_t id) {
    switch (id) {
        case ztBUILTIN_VERTEX_ID:
        case ztBUILTIN_INSTANCE_ID:
            return {ztSHADER_TYPE_VERTEX, Numbers::kIntegers, 1};
        case ztBUILTIN_SAMPLE_ID:
            return {ztSHADER_TYPE_FRAGMENT, Numbers::kIntegers, 1};
        case ztBUILTIN_SAMPLE_MASK_IN:
            return {ztSHADER_TYPE_FRAGMENT, Numbers::kIntegers, 4};
        case ztBUILTIN_FRONT_FACING:
        case ztBUILTIN_HELPER_INVOCATION:
        case ztBUILTIN_LAST_FRAG_DATA:
            return {ztSHADER_TYPE_FRAGMENT, Numbers::kAny, 4};
        case ztBUILTIN_POINT_COORD:
        case ztBUILTIN_SAMPLE_POSITION:
            return {ztSHADER_TYPE_FRAGMENT, Numbers::kFloats, 2};
        case ztBUILTIN_GROUP_ID:
        case ztBUILTIN_LOCAL_ID:
        case ztBUILTIN_GLOBAL_ID:
            return {ztSHADER_TYPE_COMPUTE, Numbers::kIntegers, 4};
        case ztBUILTIN_INVOCATION_ID:
        case ztBUILTIN_PATCH_VERTICES_IN:
        case ztBUILTIN_PRIMITIVE_ID:
        case ztBUILTIN_PRIMITIVE_ID_IN:
        case ztBUILTIN_LAYER:
            return {0, Numbers::kIntegers, 1};
        case ztBUILTIN_SAMPLE_MASK:
            return {0, Numbers::kIntegers, 4};
        case ztBUILTIN_POSITION:
        case ztBUILTIN_POINT_SIZE:
        case ztBUILTIN_DEPTH:
        case ztBUILTIN_TESS_COORD:
        case ztBUILTIN_TESS_LEVEL_OUTER:
        case ztBUILTIN_TESS_LEVEL_INNER:
        case ztBUILTIN_IN_POSITION:
        case ztBUILTIN_IN_POINT_SIZE:
            return {0, Numbers::kFloats, 4};
        default:
            return {0, Numbers::kAny, 4};
    }
}

bool isOfStage(const ztSHADER* shader, uint32_t stage) {
    return !stage || shader->type == stage ||
           (stage == ztSHADER_TYPE_COMPUTE && shader->type == ztSHADER_TYPE_CL);
}

const char* nameOfStage(uint32_t stage) {
    return stage == ztSHADER_TYPE_VERTEX     ? "vertex"
           : stage == ztSHADER_TYPE_FRAGMENT ? "fragment"
                                             : "compute";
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
        if (!isOfVulkan(sl::nameOf(input))) return ztSTATUS_OK;
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader reads '%s', which no legacy shader has",
                          nameOf(inst), sl::stageName(shader), input->name);
    }
    const BuiltinForm form = formOf(id);
    if (!isOfStage(shader, form.stage))
        return TZC_REFUSE(
            ztSTATUS_INVALID_DATA, "%s in the %s shader reads '%s', which only a %s shader has",
            nameOf(inst), sl::stageName(shader), sl::shownName(input), nameOfStage(form.stage));
    if (id == ztBUILTIN_LAST_FRAG_DATA && !chipHas(TZC_HW_LAST_FRAG_DATA))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader reads '%s', and the chip has no "
                          "TZC_HW_LAST_FRAG_DATA",
                          nameOf(inst), sl::stageName(shader), sl::shownName(input));
    // An id is one register with x, y and z. Three elements would take three.
    if (form.stage == ztSHADER_TYPE_COMPUTE && input->arrayLength != 1)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader reads '%s', which is declared with %d elements",
                          nameOf(inst), sl::stageName(shader), sl::shownName(input),
                          input->arrayLength);
    return ztSTATUS_OK;
}

// The chip gives an integer or a float, whatever type the input is declared with.
void warnOfBuiltinNumbers(HandedOver& handed, const Inst& inst, const Source& source,
                          const ztATTRIBUTE* input) {
    const Numbers given = numbersOfBuiltin(sl::builtinIdOf(input));
    const Numbers taken = numbersIn(handed.shader, source, false);
    if (given == Numbers::kAny || taken == Numbers::kAny || given == taken ||
        !chipHas(TZC_HW_INTEGER))
        return;
    TZC_WARN_ONCE(
        handed, Doubt::kNumbers, "%s in the %s shader takes '%s' for %s", nameOf(inst),
        sl::stageName(handed.shader), sl::shownName(input),
        given == Numbers::kFloats ? "an integer: it is a float" : "a float: it is an integer");
}

}  // namespace tzc::tree
