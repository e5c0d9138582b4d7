// Takes instructions on matrices, arrays and structs apart into instructions on one register each.
// The operands name registers, and no longer variables: _tzcHLEXPAND_RewriteInstOperands has seen
// to that, and is called again for the new instructions.
//
//     MUL  v, m, u      MUL  t1, m0, u.xx         m is a matrix, and m0 and m1 its columns
//                       MAD  t2, m1, u.yy, t1
//                       MOV  v, t2
//
// splitByRegisters() at the end is where to begin.
#include <algorithm>
#include <utility>

#include "lower/high/whole_inst.h"
#include "nur/generate/moves.h"
#include "nur/type/table.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

// A scalar or vector that every column needs: the source itself, or a copy where the source may lie
// in the destination, whose first column is written before the others are computed.
Value keptFromDest(WholeInst& whole, const NUR_Operand* source) {
    if (source->kind == NUR_OPND_UNDEF) return {};
    if (isMatrix(source) || !namesSymbol(source->kind) || source->symbol->kind != NUR_SYM_VIRREG) {
        return source;
    }
    const bool isUnknown = isIndexedByRegister(whole.inst->dest) || isIndexedByRegister(source);
    return isUnknown || whole.liesInDest(source->symbol) ? whole.code.mov(source->typeId, source)
                                                         : source;
}

// The same operation for each column; a source that is no matrix serves them all.
void splitByColumns(WholeInst& whole) {
    const NUR_Inst* inst = whole.inst;
    Value sources[NUR_MAX_SOURCES];
    for (uint32_t i = 0; i < inst->srcCount; ++i) sources[i] = keptFromDest(whole, inst->src[i]);
    for (uint32_t n = 0; n < columnsOf(inst->dest); ++n) {
        for (uint32_t i = 0; i < inst->srcCount; ++i) {
            if (isMatrix(inst->src[i])) sources[i] = whole.column(inst->src[i], n);
        }
        whole.destColumn(n).op(inst->opcode, {sources[0], sources[1], sources[2], sources[3]},
                               inst->condition);
    }
}

// ---- copies

// Whether it is an array of textures or images, which an assignment of data leaves out.
bool holdsResources(const NUR_Shader* shader, const NUR_Type* type) {
    return type->kind == NUR_TYPEKIND_ARRAY && isBuiltinType(type->baseTypeId) &&
           !NUR_Type_GetDataRegCount(shader, typeAt(shader, type->baseTypeId),
                                     /*countElements=*/false);
}

void copyResources(WholeInst& copy, const NUR_Type* array) {
    const uint32_t typeId = array->baseTypeId;
    for (uint32_t i = 0; i < arrayLengthOf(array); ++i)
        copy.destPart(i, typeId).mov(copy.part(copy.inst->src[0], i, typeId));
}

bool isScalar(const NUR_Operand* operand) {
    return isBuiltinType(operand->typeId) &&
           builtinType(operand->typeId).kind == NUR_TYPEKIND_SCALAR;
}

void splitCopy(WholeInst& copy) {
    NUR_Shader* shader = copy.shader;
    const NUR_Operand* dest = copy.inst->dest;
    const NUR_Operand* source = copy.inst->src[0];
    if (source->kind == NUR_OPND_UNDEF) return;
    const NUR_Type* type = typeAt(shader, dest->typeId);
    // A scalar fills the whole matrix. What lies behind it is something else.
    if (type->kind == NUR_TYPEKIND_MATRIX &&
        (!namesSymbol(source->kind) || source->modifier || isScalar(source))) {
        return splitByColumns(copy);
    }
    if (!copy.code.check(namesSymbol(source->kind) ? TZC_OK : TZC_ERR_INVALID_DATA)) return;
    if (holdsResources(shader, type)) return copyResources(copy, type);
    const auto assign = type->kind == NUR_TYPEKIND_STRUCT  ? NUR_Shader_GenStructAssignment
                        : type->kind == NUR_TYPEKIND_ARRAY ? NUR_Shader_GenArrayAssignment
                                                           : NUR_Shader_GenSimpleAssignment;
    const WholeInst::Index to = copy._tzcHLEXPAND_GetIndexOperand(dest);
    const WholeInst::Index from = copy._tzcHLEXPAND_GetIndexOperand(source);
    if (!copy.code.check(TZC_OK)) return;  // finding the indices has failed
    copy.code.check(assign(shader, functionOf(copy.inst), copy.inst, type, dest->symbol->id,
                           source->symbol->id, to.kind, to.value, from.kind, from.value));
}

// ---- products

Value _tzcHLEXPAND_ExpandMatTimesVec(WholeInst& product, const NUR_Operand* matrix,
                                     const Value& vector) {
    const uint32_t typeId = columnTypeOf(matrix);
    Value sum = product.code.mul(typeId, product.column(matrix, 0), scalarOf(vector, 0));
    for (uint32_t n = 1; n < columnsOf(matrix); ++n) {
        sum = product.code.mad(typeId, product.column(matrix, n), scalarOf(vector, n), sum);
    }
    return sum;
}

// Built in temporaries, since the destination may be one of the sources.
void matrixTimesMatrix(WholeInst& product, const NUR_Operand* a, const NUR_Operand* b) {
    Value columns[NUR_CHANNEL_COUNT];
    const uint32_t count = std::min<uint32_t>(columnsOf(b), NUR_CHANNEL_COUNT);
    for (uint32_t n = 0; n < count; ++n)
        columns[n] = _tzcHLEXPAND_ExpandMatTimesVec(product, a, product.column(b, n));
    for (uint32_t n = 0; n < count; ++n) product.destColumn(n).mov(columns[n]);
}

void vectorTimesMatrix(WholeInst& product, const Value& vector, const NUR_Operand* matrix) {
    const NUR_BuiltinTypeInfo& type = builtinType(matrix->typeId);
    const uint32_t dot = NUR_OP_DP2 + type.componentCount - 2;
    const Value result = product.code.newRegister(product.inst->dest->typeId);
    for (uint32_t n = 0; n < type.regCount; ++n) {
        product.code.into(Dest(result).only(1 << n).as(type.componentTypeId))
            .op(dot, {vector, product.column(matrix, n)});
    }
    product.code.into(product.inst->dest).mov(result);
}

void outerProduct(WholeInst& product) {
    const Value a = keptFromDest(product, product.inst->src[0]);
    const Value b = keptFromDest(product, product.inst->src[1]);
    for (uint32_t n = 0; n < columnsOf(product.inst->dest); ++n)
        product.destColumn(n).mul(a, scalarOf(b, n));
}

bool isVector(const NUR_Operand* operand) {
    return isBuiltinType(operand->typeId) &&
           builtinType(operand->typeId).kind == NUR_TYPEKIND_VECTOR;
}

void splitProduct(WholeInst& product) {
    const NUR_Operand* a = product.inst->src[0];
    const NUR_Operand* b = product.inst->src[1];
    if (isMatrix(a) && isMatrix(b)) return matrixTimesMatrix(product, a, b);
    if (isVector(a) && isMatrix(b)) return vectorTimesMatrix(product, a, b);
    if (isVector(a) && isVector(b)) return outerProduct(product);
    if (isMatrix(a) && isVector(b)) {
        const Value sum = _tzcHLEXPAND_ExpandMatTimesVec(product, a, b);
        product.code.into(product.inst->dest).mov(sum);
        return;
    }
    splitByColumns(product);
}

// ---- calls of intrinsic functions

// One argument for each register. The call itself stays.
TZC_ERR spreadArguments(WholeInst& call) {
    NUR_Inst* inst = call.inst;
    NUR_Operand* list = inst->src[1];
    uint32_t count = 0;
    for (const NUR_Operand* arg : argsOf(list->parameters))
        count += isMatrix(arg) ? columnsOf(arg) : 1;
    // The result stays whole, and its enable is that of each column.
    if (isMatrix(inst->dest))
        inst->dest->swizzle = NUR_TypeId_Conv2Enable(columnTypeOf(inst->dest));
    if (count == list->parameters->count) return call.code.finish();

    NUR_Function* function = functionOf(inst);
    NUR_Parameters* spread;
    if (!call.code.check(NUR_Function_NewParameters(function, count, &spread)))
        return call.code.finish();
    NUR_Operand** next = spread->args;
    for (NUR_Operand*& arg : argsOf(list->parameters)) {
        if (!isMatrix(arg)) {
            std::swap(*next++, arg);
            continue;
        }
        for (uint32_t n = 0; n < columnsOf(arg); ++n) call.column(arg, n).storeIn(*next++);
    }
    call.code.check(NUR_Function_FreeParameters(function, std::exchange(list->parameters, spread)));
    return call.code.finish();
}

// ---- instructions that stay

bool isStore(uint32_t opcode) {
    switch (opcode) {
        case NUR_OP_STORE:
        case NUR_OP_STORE_S:
        case NUR_OP_VX_SCATTER:
        case NUR_OP_VX_SCATTER_B:
            return true;
        default:
            return (opcode >= NUR_OP_IMG_WRITE && opcode <= NUR_OP_IMG_STORE_3D) ||
                   (opcode >= NUR_OP_VX_IMG_WRITE && opcode <= NUR_OP_VX_IMG_STORE_3D);
    }
}

// The destination of a store only says which channels go to memory, yet counts as written. Were it
// the stored variable, the write that gave that its value would look dead.
TZC_ERR giveStoreOwnRegister(NUR_Shader* shader, NUR_Inst* store) {
    NUR_Operand* dest = store->dest;
    const uint32_t precision = NUR_Operand_GetPrecision(dest);
    NUR_Symbol* reg;
    TZC_TRY(addRegister(shader, dest->typeId, precision ? precision : uint32_t{NUR_PRECISION_HIGH},
                        &reg));
    Dest(reg).only(dest->swizzle & NUR_ENABLE_XYZW).storeIn(dest);
    return TZC_OK;
}

// ---- the choice

using Split = void(WholeInst& whole);

Split* splitFor(const NUR_Shader* shader, const NUR_Inst* inst) {
    const NUR_Operand* dest = inst->dest;
    if (!dest) return nullptr;
    const bool isWhole = isMatrix(dest) || (!isBuiltinType(dest->typeId) &&
                                            isArrayOrStruct(typeAt(shader, dest->typeId)));
    switch (inst->opcode) {
        case NUR_OP_MOV:
            return isWhole ? splitCopy : nullptr;
        case NUR_OP_LOAD:
        case NUR_OP_STORE:
            return isWhole ? splitAccess : nullptr;
        case NUR_OP_MUL:
            return isMatrix(dest) || isMatrix(inst->src[0]) || isMatrix(inst->src[1]) ? splitProduct
                                                                                      : nullptr;
        case NUR_OP_ATTR_LD:
        case NUR_OP_ATTR_ST:
            return isMatrix(dest) ? splitByColumns : nullptr;
        default:
            return isMatrix(dest) && NUR_Inst_IsComponentwise(inst) ? splitByColumns : nullptr;
    }
}

TZC_ERR split(NUR_Shader* shader, NUR_Inst* inst, bool* outChanged) {
    if (Split* split = splitFor(shader, inst)) {
        if (!namesSymbol(inst->dest->kind) && !isStore(inst->opcode)) return TZC_ERR_INVALID_DATA;
        WholeInst whole(inst);
        split(whole);
        return whole.replace();
    }
    if (isStore(inst->opcode) && inst->dest) return giveStoreOwnRegister(shader, inst);
    if (inst->dest && inst->dest->kind == NUR_OPND_UNDEF && isAtomic(inst->opcode))
        return giveAtomicDestination(shader, inst);
    if (inst->opcode == NUR_OP_INTRINSIC && inst->src[1]->kind == NUR_OPND_PARAMETERS) {
        WholeInst call(inst);
        return spreadArguments(call);
    }
    *outChanged = false;
    return TZC_OK;
}

}  // namespace

TZC_ERR giveAtomicDestination(NUR_Shader* shader, NUR_Inst* atomic) {
    const NUR_Operand* value = atomic->src[atomic->src[2]->kind == NUR_OPND_UNDEF ? 1 : 2];
    NUR_Symbol* reg;
    TZC_TRY(addRegister(shader, typeInfo(value->typeId).componentTypeId, NUR_PRECISION_HIGH, &reg));
    Dest(reg).storeIn(atomic->dest);
    return TZC_OK;
}

TZC_ERR splitByRegisters(NUR_Inst* inst) {
    NUR_Function* function = functionOf(inst);
    const NUR_Inst* previous = inst->prev;
    const NUR_Inst* next = inst->next;
    bool isChanged = true;
    TZC_TRY(split(function->shader, inst, &isChanged));
    if (!isChanged) return TZC_OK;
    NUR_Inst* made = previous ? previous->next : firstInst(function);
    for (; made != next; made = made->next) TZC_TRY(_tzcHLEXPAND_RewriteInstOperands(made));
    return TZC_OK;
}

}  // namespace tzc
