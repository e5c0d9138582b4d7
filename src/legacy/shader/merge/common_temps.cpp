#include "legacy/shader/merge/common_temps.h"

#include "legacy/shader/code/builder.h"
#include "legacy/shader/members/variables.h"

namespace tzc::sl {

// A function without code has its arguments alone. Their temps are mapped with the calls of the
// function (code_copy.cpp).
static uint32_t ownTempCount(const ztFUNCTION* function) {
    return function->codeLength ? function->tempCount : 0;
}

bool isInFunction(const ztSHADER* shader, uint32_t temp) {
    return functionsOf(shader).find([&](const ztFUNCTION* function) {
        return temp - function->firstTemp < ownTempCount(function);
    });
}

ztSTATUS CommonTemps::find(const ztSHADER* object) {
    TZC_TRY(isCommon_.grow(map_->tempCount));
    std::ranges::fill(isCommon_, true);
    for (const ztFUNCTION* function : functionsOf(object))
        for (uint32_t i = 0; i < ownTempCount(function); ++i)
            if (function->firstTemp + i < isCommon_.size())
                isCommon_[function->firstTemp + i] = false;
    // One that a front end has declared while it built a function is still everybody's.
    for (const ztOUTPUT* output : outputsOf(object))
        for (uint32_t i = 0; output->tempIndex != ztNO_TEMP && i < typeInfoOf(output).rows; ++i)
            if (const uint32_t temp = firstTempOf(object, output) + i; temp < isCommon_.size())
                isCommon_[temp] = true;
    return ztSTATUS_OK;
}

void CommonTemps::join(uint32_t theirs, uint32_t own, uint32_t count) {
    for (uint32_t i = 0; i < count && holds(theirs + i); ++i) map_->temps[theirs + i] = own + i;
}

// In one go, so that the temps of an array still lie in a row.
void CommonTemps::numberRest(ztSHADER* shader) {
    for (uint32_t temp = 0; temp < isCommon_.size(); ++temp)
        if (isCommon_[temp] && map_->temps[temp] == ztNO_TEMP)
            map_->temps[temp] = newTemps(shader, 1);
}

}  // namespace tzc::sl
