// Built-in inputs that the chip does not deliver: they become variables, which the shader computes
// first from inputs that the chip has, and from uniforms that the driver fills.
#include "lower/high/builtin_io.h"
#include "lower/high/expand.h"
#include "nur/emitter.h"
#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

// A uniform that the driver fills, knowing by its kind what belongs in it.
TZC_ERR getDriverUniform(NUR_Shader* shader, const char* name, uint32_t typeId, uint32_t kind,
                         NUR_Symbol** outUniform) {
    const TZC_ERR err =
        NUR_Shader_AddCompilerUniform(shader, name, typeAt(shader, typeId), outUniform);
    if (err) return err == TZC_ERR_ALREADY_PRESENT ? TZC_OK : err;
    (*outUniform)->storageClass = kind;
    (*outUniform)->precision = NUR_PRECISION_HIGH;
    (*outUniform)->flags |= NUR_UNIFLAG_USED;
    return TZC_OK;
}

// Makes `computed` a plain variable, and finds or adds the input that it comes from.
TZC_ERR beginComputedInput(NUR_Shader* shader, NUR_Symbol* computed, uint32_t fromNameId,
                           uint32_t fromTypeId, NUR_Symbol** outFrom) {
    TZC_TRY(_tzcHLEXPAND_FlattenVariable(shader, computed));
    computed->flags = (computed->flags & ~kInUse) | NUR_SYMFLAG_UNUSED;
    uint32_t id;
    const TZC_ERR err =
        NUR_Shader_AddSymbol(shader, NUR_SYM_VARIABLE, fromNameId, typeAt(shader, fromTypeId),
                             computed->storageClass, &id);
    if (err && err != TZC_ERR_ALREADY_PRESENT) return err;
    *outFrom = symbolAt(shader, id);
    if (err) return TZC_OK;
    (*outFrom)->flags |= kInUse;
    return addRegistersOf(shader, *outFrom);
}

// The chip's id has the first vertex in it already, so nothing is left to add. A MOV would do as
// well as the sum with 0.
TZC_ERR expandVertexIndex(NUR_Shader* shader, NUR_Symbol* index) {
    NUR_Symbol* id;
    TZC_TRY(beginComputedInput(shader, index, NUR_NAME_GL_VERTEX_ID, NUR_TYPE_INT, &id));
    Emitter code = Emitter::atStart(shader->mainFunction);
    code.into(Dest(index, NUR_TYPE_INT)).add(Value(id, NUR_TYPE_INT), 0);
    return code.finish();
}

TZC_ERR expandInstanceIndex(NUR_Shader* shader, const TZC_HW_CONFIG* hw, NUR_Symbol* index) {
    NUR_Symbol* id;
    NUR_Symbol* base = nullptr;
    TZC_TRY(beginComputedInput(shader, index, NUR_NAME_GL_INSTANCE_ID, NUR_TYPE_UINT, &id));
    if (!tzcHW_HasFeature(hw, TZC_HW_INSTANCE_INDEX)) {
        TZC_TRY(getDriverUniform(shader, "#BaseInstance", NUR_TYPE_UINT, NUR_UNIFORM_BASE_INSTANCE,
                                 &base));
    }
    Emitter code = Emitter::atStart(shader->mainFunction);
    Emitter::Target result = code.into(Dest(index, NUR_TYPE_UINT));
    if (base) {
        result.add(Value(id, NUR_TYPE_UINT), base);
    } else {
        result.mov(Value(id, NUR_TYPE_UINT));
    }
    return code.finish();
}

// (z * count.y + y) * count.x + x
TZC_ERR _tzcHLEXPAND_ExpandWorkGroupIndex(NUR_Shader* shader, NUR_Symbol* index) {
    NUR_Symbol* input;
    NUR_Symbol* uniform;
    TZC_TRY(beginComputedInput(shader, index, NUR_NAME_GL_WORK_GROUP_ID, NUR_TYPE_UINT_X3, &input));
    TZC_TRY(getGroupCount(shader, &uniform));
    const Value id(input, NUR_TYPE_UINT_X3), count(uniform, NUR_TYPE_UINT_X3);
    const auto scalar = [](const Value& value) { return value.as(NUR_TYPE_UINT); };

    Emitter code = Emitter::atStart(shader->mainFunction);
    const Value layers = code.mul(NUR_TYPE_UINT, scalar(id.z()), scalar(count.y()));
    const Value rows = code.add(NUR_TYPE_UINT, layers, scalar(id.y()));
    const Value before = code.mul(NUR_TYPE_UINT, rows, scalar(count.x()));
    code.into(Dest(index, NUR_TYPE_UINT)).add(before, scalar(id.x()));
    return code.finish();
}

TZC_ERR expandLocalIndex(NUR_Shader* shader, NUR_Symbol* index) {
    NUR_Symbol* id;
    TZC_TRY(
        beginComputedInput(shader, index, NUR_NAME_GL_LOCAL_INVOCATION_ID, NUR_TYPE_UINT_X4, &id));
    return NUR_Shader_GenLocalInvocationIndex(shader, shader->mainFunction, index,
                                              /*before=*/nullptr,
                                              /*reuseRegister=*/true);
}

// The size that the shader declares. The chip may run smaller work groups.
TZC_ERR expandWorkGroupSize(NUR_Shader* shader, NUR_Symbol* size) {
    const auto& layout = shader->layout.compute;
    if (!layout.groupSize[0]) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "the code reads '%s', which is not known; nurShaderSetWorkGroupSize says "
                          "it",
                          nameOf(size));
    }
    TZC_TRY(_tzcHLEXPAND_FlattenVariable(shader, size));
    size->flags = (size->flags & ~kInUse) | NUR_SYMFLAG_UNUSED;
    Emitter code = Emitter::atStart(shader->mainFunction);
    code.into(Dest(size, NUR_TYPE_UINT_X3)).mov(code.constant(NUR_TYPE_UINT_X3, layout.groupSize));
    return code.finish();
}

// The chip gives all three numbers of a place, and what is computed from it needs them, however
// many the shader declares. Without them in its type, they would have no channels of the register.
void declareWholePlace(NUR_Symbol* input) {
    constexpr uint32_t kDimensions = 3;
    if (builtinIo(input->nameId).integers == kDimensions && isBuiltinType(input->typeId) &&
        builtinType(input->typeId).componentCount < kDimensions)
        input->typeId = NUR_TYPE_UINT_X3;
}

}  // namespace

TZC_ERR getGroupCount(NUR_Shader* shader, NUR_Symbol** outUniform) {
    return getDriverUniform(shader, "gl_NumWorkGroups", NUR_TYPE_UINT_X3, NUR_UNIFORM_NUM_GROUPS,
                            outUniform);
}

TZC_ERR expandInput(NUR_Shader* shader, const TZC_HW_CONFIG* hw, NUR_Symbol* input) {
    declareWholePlace(input);
    if (!shader->mainFunction) return _tzcHLEXPAND_FlattenVariable(shader, input);
    switch (input->nameId) {
        case NUR_NAME_GL_LOCAL_INVOCATION_INDEX:
            return expandLocalIndex(shader, input);
        case NUR_NAME_GL_WORK_GROUP_SIZE:
            return expandWorkGroupSize(shader, input);
        case NUR_NAME_GL_WORK_GROUP_INDEX:
            return _tzcHLEXPAND_ExpandWorkGroupIndex(shader, input);
        case NUR_NAME_GL_VERTEX_INDEX:
            return expandVertexIndex(shader, input);
        case NUR_NAME_GL_INSTANCE_INDEX:
            return expandInstanceIndex(shader, hw, input);
        default:
            return _tzcHLEXPAND_FlattenVariable(shader, input);
    }
}

}  // namespace tzc
