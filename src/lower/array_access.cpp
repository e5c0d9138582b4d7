// Makes an access by an index an instruction of its own, with the value in a new register, so that
// later passes meet no operand with an index in a register:
//
//     ATTR_LD value, variable, vertex, element      what belongs to a vertex or to the patch,
//     ATTR_ST variable, vertex, element, value      also where the index is a constant
//     LDARR   value, array, index                   any other array, where it is a register
//     STARR   array, index, value
//
// An element of any other array with a constant index stays an operand: it is a known register.
//
// On the way it notes which input vertices the shader reads.
#include "lower/array_access.h"

#include <algorithm>

#include "lower/operands.h"
#include "nur/emitter.h"
#include "nur/symbol/builtin_names.h"
#include "tzc/nur/function.h"
#include "tzc/nur/setters.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

enum class Access {
    Direct,  // the operand stays as it is
    Array,
    PerVertex,
    PerPatch
};

bool isPerVertex(const NUR_Symbol* variable) {
    return variable && !isUniformLike(variable) && variable->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX;
}

// Whether the stage can access inputs or outputs of other vertices.
bool mayReachOtherVertices(const NUR_Shader* shader) {
    return shader->kind != NUR_SHADER_VERTEX && shader->kind != NUR_SHADER_FRAGMENT &&
           shader->kind != NUR_SHADER_COMPUTE;
}

// Where there are no other vertices, only operands with an index in a register are lowered. Most
// instructions have none, and need no closer look.
bool hasIndexRegister(NUR_Inst* inst) {
    if (inst->dest && isIndexedByRegister(inst->dest)) return true;
    for (const NUR_Operand* source : AllSources(inst)) {
        if (isIndexedByRegister(source)) return true;
    }
    return false;
}

class AccessLowering {
  public:
    explicit AccessLowering(NUR_Shader* shader)
        : shader_(shader), reachesOtherVertices_(mayReachOtherVertices(shader)) {}

    TZC_ERR run();
    bool hasChanged() const { return hasChanged_; }

  private:
    TZC_ERR lower(NUR_Inst* inst);
    // `isArrayOfInst`: this is the array that the instruction, an LDARR or STARR, accesses.
    Access accessOf(const NUR_Operand* operand, bool isArrayOfInst) const;
    Value takeIndex(NUR_Operand* operand) const;
    TZC_ERR addValueRegister(const NUR_Operand* operand, uint32_t precision, NUR_Symbol** outReg);
    void load(Emitter& code, Access access, const NUR_Operand* place, NUR_Symbol* reg);
    void store(Emitter& code, Access access, const NUR_Operand* place, NUR_Symbol* reg);
    TZC_ERR lowerSource(NUR_Inst* inst, NUR_Operand* source);
    TZC_ERR lowerDest(NUR_Inst* inst);
    void completeAttributeAccess(NUR_Inst* inst);
    void noteAttributeRead(const NUR_Inst* load);
    void noteRestart();

    NUR_Shader* shader_;
    bool reachesOtherVertices_;
    bool hasChanged_ = false;
};

Access AccessLowering::accessOf(const NUR_Operand* operand, bool isArrayOfInst) const {
    const bool isValue = operand->kind == NUR_OPND_SYMBOL || operand->kind == NUR_OPND_VIRREG;
    if (isValue && !isArrayOfInst && reachesOtherVertices_) {
        const NUR_Symbol* variable = NUR_Operand_GetUnderlyingSymbol(operand);
        if (isPerVertex(variable)) return Access::PerVertex;
        if (isPerPatch(variable)) return Access::PerPatch;
    }
    const bool mayHaveIndex = isValue || operand->kind == NUR_OPND_SAMPLER_INDEXING;
    return mayHaveIndex && isIndexedByRegister(operand) ? Access::Array : Access::Direct;
}

// The operand's index as a value of its own. Beside an index register, the offset stays with the
// operand.
Value AccessLowering::takeIndex(NUR_Operand* operand) const {
    Value index;
    if (isIndexedByRegister(operand)) {
        const NUR_Symbol* reg = symbolAt(shader_, indexSymbolId(operand));
        index = Value(reg, typeInfo(elementType(shader_, reg->typeId)).componentTypeId)
                    .withSwizzle((operand->indexMode - NUR_INDEX_X) * NUR_SWIZZLE_YYYY);
    } else {
        index = constantOffsetOf(operand);
        operand->subIndex = 0;
    }
    operand->isImmediateIndex = 0;
    operand->indexMode = NUR_INDEX_NONE;
    operand->index = 0;
    return index;
}

// A new register for one element.
TZC_ERR AccessLowering::addValueRegister(const NUR_Operand* operand, uint32_t precision,
                                         NUR_Symbol** outReg) {
    hasChanged_ = true;
    TZC_TRY(addRegister(shader_, NUR_TYPE_UNKNOWN, precision, outReg));
    return finishTemporary(shader_, *outReg, elementType(shader_, operand->typeId));
}

// Calls move(element, value) for each piece of the value that one instruction moves: a place in the
// array, and one in the register. Both come as destinations, of which a Value may be made too.
// Later patterns move the two registers of 64-bit components.
template <class Move>
void forEachPiece(Emitter& code, NUR_Operand element, NUR_Symbol* reg, const Move& move) {
    NUR_Shader* shader = code.function()->shader;
    const NUR_BuiltinTypeInfo& type = typeInfo(reg->typeId);
    const uint32_t step = isInt64(&element) ? 2 : 1;
    clearModifiers(&element);
    element.leftShift = 0;
    NUR_Operand_Change2Dest(&element);
    element.typeId = type.regCount > step ? type.rowTypeId : reg->typeId;
    NUR_Operand value = element;
    pointAt(&value, reg);
    value.typeId = element.typeId;
    move(&element, &value);
    for (uint32_t done = step; done < type.regCount; done += step) {
        code.check(advanceRegister(shader, &element, step));
        code.check(advanceRegister(shader, &value, step));
        move(&element, &value);
    }
}

void AccessLowering::load(Emitter& code, Access access, const NUR_Operand* place, NUR_Symbol* reg) {
    NUR_Operand whole = *place;
    const Value index = takeIndex(&whole);
    forEachPiece(code, whole, reg, [&](const NUR_Operand* element, const NUR_Operand* value) {
        if (access == Access::Array) {
            code.into(value).op(NUR_OP_LDARR, {element, index});
            return;
        }
        const bool isVertex = access == Access::PerVertex;
        code.into(value).op(NUR_OP_ATTR_LD, {element, isVertex ? index : 0, isVertex ? 0 : index});
        if (code.last()) noteAttributeRead(code.last());
    });
}

void AccessLowering::store(Emitter& code, Access access, const NUR_Operand* place,
                           NUR_Symbol* reg) {
    NUR_Operand whole = *place;
    const Value index = takeIndex(&whole);
    forEachPiece(code, whole, reg, [&](const NUR_Operand* element, const NUR_Operand* value) {
        if (access == Access::Array) {
            code.into(element).op(NUR_OP_STARR, {index, value});
            return;
        }
        const bool isVertex = access == Access::PerVertex;
        code.into(element).op(NUR_OP_ATTR_ST, {isVertex ? index : 0, isVertex ? 0 : index, value});
    });
}

TZC_ERR AccessLowering::lowerSource(NUR_Inst* inst, NUR_Operand* source) {
    const bool isFirst = source == inst->src[0];
    if (isFirst && inst->opcode == NUR_OP_ATTR_LD) return TZC_OK;
    const Access access = accessOf(source, isFirst && inst->opcode == NUR_OP_LDARR);
    if (access == Access::Direct) return TZC_OK;

    NUR_Symbol* reg;
    TZC_TRY(addValueRegister(source, NUR_Operand_GetPrecision(source), &reg));
    Emitter code = Emitter::before(inst);
    load(code, access, source, reg);
    pointAt(source, reg);
    return code.finish();
}

void clampTessLevel(Emitter& code, const NUR_Symbol* variable, const NUR_Operand* value) {
    const uint32_t limit = ztGetOptimizerOption()[ztOPTION_TESS_LEVEL];
    if (limit == ztOPTION_TESS_LEVEL_UNSET) return;
    if (isNamed(variable, NUR_NAME_GL_TESS_LEVEL_OUTER) ||
        isNamed(variable, NUR_NAME_GL_TESS_LEVEL_INNER)) {
        const auto highest = static_cast<float>(limit);
        code.into(Value(value)).op(NUR_OP_CMOV, {value, highest, highest}, NUR_COND_GT);
    }
}

TZC_ERR AccessLowering::lowerDest(NUR_Inst* inst) {
    NUR_Operand* dest = inst->dest;
    if (!dest || inst->opcode == NUR_OP_ATTR_ST) return TZC_OK;
    const Access access = accessOf(dest, inst->opcode == NUR_OP_STARR);
    if (access == Access::Direct) return TZC_OK;

    // Never less than what the element holds: precision also decides how an operation is done.
    NUR_Symbol* reg;
    TZC_TRY(addValueRegister(
        dest, std::max(NUR_Inst_ComputeResultPrecision(inst), NUR_Operand_GetPrecision(dest)),
        &reg));
    const NUR_Operand place = *dest;
    pointAt(dest, reg);
    if (NUR_Inst_IsPartialDestWrite(inst)) {
        Emitter code = Emitter::before(inst);
        load(code, access, &place, reg);
        TZC_TRY(code.finish());
    }
    Emitter code = Emitter::after(inst);
    if (access == Access::PerPatch)
        clampTessLevel(code, NUR_Operand_GetUnderlyingSymbol(&place), dest);
    store(code, access, &place, reg);
    return code.finish();
}

// An earlier level has left the element as the index of the variable, or in the place of the vertex
// if the variable belongs to the patch, which has none:
//
//     ATTR_LD  value, v[element], vertex       ATTR_LD  value, v, vertex, element
//     ATTR_LD  value, patch v, element         ATTR_LD  value, v, 0, element
//     ATTR_ST  v[element], value, vertex       ATTR_ST  v, vertex, element, value
//     ATTR_ST  patch v, value, element         ATTR_ST  v, 0, element, value
void AccessLowering::completeAttributeAccess(NUR_Inst* inst) {
    const bool isStore = inst->opcode == NUR_OP_ATTR_ST;
    NUR_Operand* attribute = isStore ? inst->dest : inst->src[0];
    takeIndex(attribute).as(NUR_TYPE_INT).storeIn(inst->src[2]);
    NUR_Operand** sources = inst->src;
    if (isPerPatch(NUR_Operand_GetUnderlyingSymbol(attribute))) {
        std::swap(sources[isStore ? 0 : 1], sources[2]);
    } else if (isStore) {
        std::rotate(sources, sources + 1, sources + 3);
    }
    hasChanged_ = true;
}

void AccessLowering::noteAttributeRead(const NUR_Inst* load) {
    const NUR_Symbol* variable = NUR_Operand_GetUnderlyingSymbol(load->src[0]);
    if (!variable) return;
    const bool isInput = variable->storageClass == NUR_STORAGE_IN;
    const NUR_Operand* vertex = load->src[1];
    const uint32_t vertexCount = isInput && isImmediate(vertex) ? vertex->immediate + 1 : 0;
    uint32_t& known = shader_->state->inputVerticesRead;
    known = std::max(known, vertexCount);
    if (shader_->kind == NUR_SHADER_TC) {
        auto& layout = shader_->layout.tess;
        if (!(shader_->flags & NUR_SHADERFLAG_PER_PATCH_LAYOUT)) {
            layout.inputVertexCount = std::max(layout.inputVertexCount, vertexCount);
        }
        if (isPerVertex(variable) && variable->storageClass == NUR_STORAGE_OUT) {
            layout.isOutputVerticesRead = true;
        }
    }
}

// A strip of lines or triangles goes on until it is restarted, which the hardware must know. Points
// form no strips.
void AccessLowering::noteRestart() {
    if (shader_->layout.geometry.outputPrimitive == NUR_GEOMETRY_POINTS) return;
    hasChanged_ |= !(shader_->flags & NUR_SHADERFLAG_RESTARTS_STRIPS);
    shader_->flags |= NUR_SHADERFLAG_RESTARTS_STRIPS;
}

TZC_ERR AccessLowering::lower(NUR_Inst* inst) {
    if (inst->opcode == NUR_OP_RESTART0) noteRestart();
    if (inst->opcode == NUR_OP_ATTR_LD || inst->opcode == NUR_OP_ATTR_ST) {
        if (!isDefined(inst->src[2])) completeAttributeAccess(inst);
        if (inst->opcode == NUR_OP_ATTR_LD) noteAttributeRead(inst);
    }
    NUR_SrcOperandIterator sources;
    NUR_SrcOperandIterator_Init(inst, &sources);
    for (NUR_Operand* source = NUR_SrcOperandIterator_First(&sources); source;
         source = NUR_SrcOperandIterator_Next(&sources)) {
        TZC_TRY(lowerSource(inst, source));
    }
    return lowerDest(inst);
}

TZC_ERR AccessLowering::run() {
    if (reachesOtherVertices_) shader_->state->inputVerticesRead = 0;
    for (NUR_Function* function : functionsOf(shader_)) {
        for (NUR_Inst* inst : instsOf(function)) {
            if (reachesOtherVertices_ || hasIndexRegister(inst)) TZC_TRY(lower(inst));
        }
    }
    return TZC_OK;
}

}  // namespace

TZC_ERR tzcLOWER_LowerAttrAndArrayAccess(NUR_Shader* shader, const TZC_HW_CONFIG*,
                                         uint32_t* outChanged) {
    AccessLowering lowering(shader);
    const TZC_ERR result = lowering.run();
    if (outChanged) *outChanged = lowering.hasChanged();
    return result;
}
