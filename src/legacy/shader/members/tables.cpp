#include "legacy/shader/members/tables.h"

#include "legacy/shader/memory.h"
#include "legacy/shader/shader.h"
#include "legacy/shader/views.h"

using namespace tzc;

// A uniform's own initializer is too short for the values, so they lie in constant memory.
ztSTATUS sl::addTable(ztSHADER* shader, uint32_t type, uint32_t length, const uint32_t* values,
                      ztUNIFORM** out) {
    char name[64];
    uint32_t nameLength = 0;
    TZC_TRY(ztoOS_PrintStrSafe(name, sizeof name, &nameLength, "#sh%d_ConstArray_%d", shader->type,
                               shader->constVectorUniformCount++));
    ztUNIFORM* uniform;
    TZC_TRY(ztSHADER_AddUniform(shader, name, type, length, ztPRECISION_HIGH, &uniform));
    uniform->flags |= ztUNIFORM_CONSTANT_VECTOR;
    uniform->offset = static_cast<int32_t>(shader->constantMemorySize);
    const uint32_t size = sl::typeInfoOf(uniform).components * sizeof(uint32_t);
    TZC_TRY(ztSHADER_AddConstantMemorySize(shader, length * size, values));
    return give(out, uniform);
}
