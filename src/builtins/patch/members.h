// The uniforms, attributes and outputs that patches look for, and add when they are missing.
#pragma once

#include "legacy/shader/operand.h"
#include "legacy/shader/views.h"

// The last parameter may be null.
ztSTATUS _ztSHADER_GetRtHeightUniform(ztSHADER* shader, ztUNIFORM** height);
ztSTATUS _ztPATCH_GetSamplerRectUniforms(ztSHADER* shader, const ztUNIFORM* sampler,
                                         ztUNIFORM** rect, ztUNIFORM** lodMinMax);
ztSTATUS _ztSHADER_GetSubsampleDepthOutput(ztSHADER* shader, ztOUTPUT** output);

namespace tzc::patch {

struct UniformShape {
    uint32_t type;
    uint32_t precision = ztPRECISION_HIGH;
    uint32_t category = ztUNIFORM_NORMAL;
    int32_t length = 1;
    const ztUNIFORM* parent = nullptr;
};

// Both functions mark the uniform as the compiler's own.
ztSTATUS addUniform(ztSHADER* shader, const char* name, const UniformShape& shape, ztUNIFORM** out);
ztSTATUS getUniform(ztSHADER* shader, const char* name, const UniformShape& shape, ztUNIFORM** out);

// A driver may name a sampler by the record of the shader that this one was copied from. This finds
// the shader's own record. Without one there is a warning, and `own` is null.
ztSTATUS findSampler(const ztSHADER* shader, const ztUNIFORM* named, const ztUNIFORM** own);

ztATTRIBUTE* findAttribute(const ztSHADER* shader, ztBUILTIN_ID id);
// The fragment's position; `precision` is that of a new one.
ztSTATUS getPosition(ztSHADER* shader, ztATTRIBUTE** out, uint32_t precision = ztPRECISION_HIGH);

ztOUTPUT* findOutput(const ztSHADER* shader, ztBUILTIN_ID id);
// One that goes to a render target; depth and sample mask have a location too.
bool isColor(const ztOUTPUT* output);
// Null also when it has no temp.
ztOUTPUT* findColor(const ztSHADER* shader, int32_t location);
// The same for the colour that a directive names. Without one there is a warning.
ztOUTPUT* namedColor(const ztSHADER* shader, int32_t location);

// The variable lies on new temps.
ztSTATUS addVariable(ztSHADER* shader, const char* name, uint32_t type, int32_t length,
                     uint32_t precision, ztVARIABLE** out);

// The components that the type has.
template <class Record>
uint32_t enableOf(const Record* record) {
    return sl::firstComponents(sl::typeInfoOf(record).components);
}
template <class Record>
sl::Source valueOf(const Record* record) {
    return sl::read(record).swizzled(ztSL_ConvertEnable2Swizzle(enableOf(record)));
}
// A temp in the format of its type.
template <class Record>
sl::Target targetLike(const Record* record, uint32_t temp) {
    return sl::target(temp, enableOf(record), ztTYPE_GetFormat(record->type), record->precision);
}
inline sl::Target targetOf(const ztOUTPUT* output) {
    return targetLike(output, output->tempIndex);
}

// A uniform, and which of its elements.
struct Element {
    ztUNIFORM* uniform = nullptr;
    uint32_t index = 0;
};
// What a sampler or uniform source names, leaving its index register aside; else no uniform.
Element elementOf(const ztSHADER* shader, const sl::Source& source);

}  // namespace tzc::patch
