// Gives each chosen load-time constant a uniform, from which the shader then reads it. collect.cpp
// introduces the matter.
#include "legacy/opt/ltc/steps.h"
#include "legacy/opt/passes/passes.h"
#include "legacy/shader/shader.h"
#include "tzc/hints.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

uint32_t constantRegisters(const ztOPTIMIZER* optimizer) {
    switch (optimizer->shader->type) {
        case ztSHADER_TYPE_VERTEX:
            return optimizer->maxVertexUniforms;
        case ztSHADER_TYPE_TCS:
            return optimizer->hwCaps.stageConstRegCount[ztHINTS_STAGE_TESS_CONTROL];
        case ztSHADER_TYPE_TES:
            return optimizer->hwCaps.stageConstRegCount[ztHINTS_STAGE_TESS_EVALUATION];
        case ztSHADER_TYPE_GEOMETRY:
            return optimizer->hwCaps.stageConstRegCount[ztHINTS_STAGE_GEOMETRY];
        default:
            return optimizer->maxFragmentUniforms;
    }
}

uint32_t precisionOf(const ztSL_TARGET& target) {
    return target.precision == ztPRECISION_HIGH ? ztPRECISION_HIGH : ztPRECISION_MEDIUM;
}

// Adds the uniform in which the driver will put the result of the expression with this index.
ztSTATUS addUniform(ztSHADER* shader, const ztSL_TARGET& target, uint32_t index,
                    ztUNIFORM** uniform) {
    char name[64];
    uint32_t length = 0;
    (void)ztoOS_PrintStrSafe(name, sizeof name, &length, "#sh%d_ltc_uniform_%d", shader->type,
                             shader->ltcUniformNameCount);
    const uint32_t type =
        ztTYPE_GetTypeFromFormat(target.format, std::popcount(target.enable + 0u), /*rows=*/1);
    TZC_TRY(
        ztSHADER_AddUniformEx(shader, name, type, precisionOf(target), /*arrayLength=*/1, uniform));
    // This does not call ztSHADER_InsertList, whose search would make it quadratic.
    ztINDEX_LIST* node;
    TZC_TRY(allocate(1, &node));
    *node = {shader->ltcCodeUniformIndex, index, {(*uniform)->index, 0}};
    shader->ltcCodeUniformIndex = node;
    (*uniform)->flags |= ztUNIFORM_LTC_RESULT;
    (*uniform)->ltcPlace = shader->ltcUniformCount++;  // its place in ltcValues
    ++shader->ltcUniformNameCount;
    shader->ltcInstructionCount = index + 1;
    return ztSTATUS_OK;
}

// Makes the code a MOV. The uniform has only the enabled components, one behind the other.
void readUniform(ztOPT_CODE* code, const ztUNIFORM* uniform) {
    ztSL_INSTRUCTION& inst = code->instruction;
    uint32_t swizzle = 0;
    for (uint32_t position = 0; position < 4; ++position) {
        const int upToHere = std::popcount(inst.target.enable & firstComponents(position + 1));
        swizzle = ztOpt_SetSwizzleComponent(swizzle, position, std::max(upToHere - 1, 0));
    }
    if (code->joinsPrevious) ztOpt_DeleteCode(code->prev);
    inst.opcode = ztSL_MOV;
    inst.rounding = ztSL_ROUND_DEFAULT;
    inst.target.condition = ztSL_ALWAYS;
    setSource(inst, 0,
              makeSource(ztSL_KIND_UNIFORM, uniform->index, swizzle, inst.target.format,
                         precisionOf(inst.target)));
    setSource(inst, 1, {});
}

}  // namespace

ztSTATUS opt::ztOpt_MakeLoadTimeConstantUniforms(ztOPTIMIZER* optimizer, Collection& collection) {
    ztSHADER* const shader = optimizer->shader;
    const auto& expressions = collection.expressions;
    const auto& driverCode = collection.driverCode;
    if (!expressions.size()) return ztSTATUS_OK;
    uint32_t used;  // how many registers the shader's own uniforms will take
    TZC_TRY(ztSHADER_GetUniformVectorCount(shader, &used));
    // With the workaround many uniforms are read by the driver's array alone in the end, and such
    // take no registers. That three tenths keep theirs is a guess for the application; were it too
    // low, some would find no register, as in any shader with too many uniforms.
    if (optimizer->compareFunctionWorkaround) used = std::max(used * 3 / 10, 10u);
    const uint32_t limit = constantRegisters(optimizer);
    release(shader->ltcExpressions);
    TZC_TRY(duplicate(driverCode.begin(), driverCode.size(), &shader->ltcExpressions));
    shader->ltcUniformBegin = shader->uniformCount;
    for (uint32_t i = 0; i < expressions.size(); ++i) {
        if (!expressions[i].isChosen) continue;
        ztUNIFORM*& uniform = expressions[expressions[i].sameAs].uniform;
        if (!uniform && used + shader->ltcUniformCount < limit)
            TZC_TRY(addUniform(shader, expressions[i].code->instruction.target, i, &uniform));
        if (uniform) readUniform(expressions[i].code, uniform);
    }
    // The driver stops behind the last result that has a uniform, so no jump may lead further.
    // There are jumps only with the workaround, for branches (diamond.h), and all lead forward.
    for (ztSL_INSTRUCTION& inst : ltcExpressionsOf(shader))
        if (inst.opcode == ztSL_JMP)
            inst.target.index = std::min(inst.target.index, shader->ltcInstructionCount);
    if (!shader->ltcUniformCount) release(shader->ltcExpressions);
    return ztSTATUS_OK;
}
