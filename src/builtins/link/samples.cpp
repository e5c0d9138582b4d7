// The library's interpolation functions have to know where the fragment and its samples lie. So the
// link adds arguments, from `mode` on:
//
//     interpolateAtCentroid(value,         mode, state...)
//     interpolateAtSample(value, number,   mode, state...)
//     interpolateAtOffset(value, offset,   mode, state...)
//
// The mode depends on the value that a call passes. The state is the same for all calls.
#include "builtins/link/arguments.h"
#include "builtins/link/kinds.h"

namespace tzc::patch {

namespace {

constexpr uint32_t kSampleCount = 4;
constexpr uint32_t kMaskBits = 32;

// Where the hardware has interpolated the value.
enum Mode : int32_t {
    kAtCentroid = 0,
    kAtSample = 1,
    kAtCenter = 2
};

struct SampleArgument {
    const char* name;
    uint32_t type;
    bool isForCentroidAlone = false;
};
// The mode and the state, in the order in which text/glsl/interpolation.glsl takes them.
constexpr SampleArgument kSampleArguments[] = {
    {"_input_mode", ztTYPE_INT},
    {"_input_position", ztTYPE_FLOAT_X4},
    {"_input_multiSampleBuffer", ztTYPE_BOOL},
    {"_input_sampleShading", ztTYPE_BOOL},
    {"_input_sampleId", ztTYPE_INT},
    {"_input_sampleMask", ztTYPE_INT, /*isForCentroidAlone=*/true},
    {"_input_sampleLocation0", ztTYPE_FLOAT_X4},
    {"_input_sampleLocation1", ztTYPE_FLOAT_X4},
    {"_input_sampleLocation2", ztTYPE_FLOAT_X4},
    {"_input_sampleLocation3", ztTYPE_FLOAT_X4},
};

bool isCentroid(uint32_t kind) {
    return kind == ztFUNCTION_KIND_INTERPOLATE_AT_CENTROID;
}

uint32_t positionOfMode(uint32_t kind) {
    return isCentroid(kind) ? 1 : 2;
}

// An id that only the compiler reads does not make the shader run for each sample.
bool shadesSamples(const ztSHADER* shader) {
    return attributesOf(shader).find([](const ztATTRIBUTE* attribute) {
        return (sl::isBuiltin(attribute, ztBUILTIN_SAMPLE_ID) ||
                sl::isBuiltin(attribute, ztBUILTIN_SAMPLE_POSITION)) &&
               !(attribute->flags & ztATTRIBUTE_FLAG_COMPILER_MADE);
    });
}

ztSTATUS getInput(ztSHADER* shader, const char* name, uint32_t type, uint32_t precision,
                  uint32_t length, uint32_t flags, ztATTRIBUTE** out) {
    if ((*out = findAttribute(shader, ztBUILTIN_ID(ztSHADER_GetBuiltinId(name)))))
        return ztSTATUS_OK;
    TZC_TRY(ztSHADER_AddAttributeWithLocation(shader, name, type, precision, length, length > 1,
                                              /*texture=*/false, ztINTERPOLATE_SMOOTH,
                                              /*location=*/-1, /*fieldIndex=*/-1,
                                              /*isInvariant=*/false, /*isPrecise=*/false, out));
    (*out)->flags |= ztATTRIBUTE_FLAG_STATICALLY_USED | flags;
    return ztSTATUS_OK;
}

// The values of the state, in the order of kSampleArguments.
ztSTATUS getSampleState(ztSHADER* shader, uint32_t kind, sl::Scratch<sl::Source>& state) {
    ztUNIFORM *isMultisampled, *locations;
    TZC_TRY(getUniform(shader, "#EnableMultiSampleBuffer",
                       {ztTYPE_BOOL, ztPRECISION_HIGH, ztUNIFORM_MULTISAMPLE_BUFFERS},
                       &isMultisampled));
    TZC_TRY(getUniform(shader, "#SampleLocation",
                       {ztTYPE_FLOAT_X4, ztPRECISION_HIGH, ztUNIFORM_SAMPLE_LOCATION, kSampleCount},
                       &locations));
    isMultisampled->flags |= ztUNIFORM_FLAG_STATICALLY_USED;
    locations->flags |= ztUNIFORM_FLAG_STATICALLY_USED;

    ztATTRIBUTE *position, *id, *mask;
    TZC_TRY(getInput(shader, "#Position", ztTYPE_FLOAT_X4, ztPRECISION_HIGH, 1, /*flags=*/0,
                     &position));
    TZC_TRY(getInput(shader, "#SampleID", ztTYPE_INT, ztPRECISION_LOW, 1,
                     ztATTRIBUTE_FLAG_COMPILER_MADE, &id));
    for (const sl::Source& source : {valueOf(position), valueOf(isMultisampled),
                                     sl::constant(shadesSamples(shader), ztSL_BOOL), valueOf(id)})
        TZC_TRY(state.push(source));
    if (isCentroid(kind)) {
        const uint32_t samples = std::max(ztGetGLSLCaps()->words[ztGLSL_SAMPLES], 1u);
        TZC_TRY(getInput(shader, "#SampleMaskIn", ztTYPE_INT, ztPRECISION_HIGH,
                         (samples + kMaskBits - 1) / kMaskBits, /*flags=*/0, &mask));
        TZC_TRY(state.push(valueOf(mask)));
    }
    for (uint32_t sample = 0; sample < kSampleCount; ++sample)
        TZC_TRY(state.push(valueOf(locations).atOffset(sample)));
    return ztSTATUS_OK;
}

// A value that is not seen to come straight from an input counts as interpolated at the center.
Mode modeOf(const ztSHADER* shader, uint32_t call, uint32_t valueTemp) {
    const uint32_t move = findArgumentMove(shader, call, valueTemp);
    if (move == sl::kNoPosition) return kAtCenter;
    const sl::Source value = sl::sourceOf(shader->code[move], 0);
    if (value.kind != ztSL_KIND_ATTRIBUTE) return kAtCenter;
    const ztATTRIBUTE* attribute = attributesOf(shader).at(value.number());
    if (!attribute) return kAtCenter;
    if (attribute->flags & ztATTRIBUTE_FLAG_CENTROID) return kAtCentroid;
    return attribute->flags & ztATTRIBUTE_FLAG_SAMPLE ? kAtSample : kAtCenter;
}

}  // namespace

ztSTATUS addSampleArguments(ztSHADER* shader, ztFUNCTION* function, uint32_t kind) {
    uint32_t position = positionOfMode(kind);
    for (const SampleArgument& argument : kSampleArguments)
        if (isCentroid(kind) || !argument.isForCentroidAlone)
            TZC_TRY(insertArgument(shader, function, position++, argument.name, argument.type,
                                   ztPRECISION_HIGH));
    return ztSTATUS_OK;
}

ztSTATUS passSampleArguments(ztSHADER* shader, const ztFUNCTION* function, uint32_t kind) {
    sl::Scratch<sl::Source> state;
    TZC_TRY(getSampleState(shader, kind, state));
    if (function->argumentCount <= positionOfMode(kind) + state.size())
        return ztSTATUS_LIBRARY_FUNCTION_MISSING;
    sl::Scratch<uint32_t> calls;
    TZC_TRY(findCalls(shader, function, calls));
    sl::Emitter code(shader);
    for (const uint32_t call : calls) {
        uint32_t position = positionOfMode(kind);
        const int32_t mode = modeOf(shader, call, function->arguments[0].temp);
        code.before(call).mov(argumentOf(function, position, ztSL_INT), sl::constant(mode));
        for (const sl::Source& source : state)
            code.mov(argumentOf(function, ++position, source.format), source);
    }
    return code.finish();
}

}  // namespace tzc::patch
