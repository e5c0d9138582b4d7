// Takes instructions on matrices, arrays and structs apart into instructions on one register each.
// The operands name registers, and no longer variables: _tzcHLEXPAND_RewriteInstOperands has seen
// to that, and is called again for the new instructions.
//
//     MUL  v, m, u      MUL  t1, m0, u.xx         m is a matrix, and m0 and m1 its columns
//                       MAD  t2, m1, u.yy, t1
//                       MOV  v, t2
#include <algorithm>
#include <utility>

#include "lower/high/expand.h"
#include "nur/emitter.h"
#include "nur/generate/moves.h"
#include "nur/refusal.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/type/table.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

bool isMatrix(const NUR_Operand* operand) {
    return operand && operand->kind != NUR_OPND_TEXLD && isBuiltinType(operand->typeId) &&
           builtinType(operand->typeId).kind == NUR_TYPEKIND_MATRIX;
}
uint32_t columnsOf(const NUR_Operand* matrix) {
    return builtinType(matrix->typeId).regCount;
}
uint32_t columnTypeOf(const NUR_Operand* matrix) {
    return builtinType(matrix->typeId).rowTypeId;  // of one register, which holds a column
}

// How many registers an operand can be offset by beside its index.
constexpr uint32_t kMaxSubIndex = 3;

// The registers that code_ makes have the precision of the data. Indices and addresses need the
// highest one, so each is calculated by an emitter of its own.
class Splitter {
  public:
    explicit Splitter(NUR_Inst* inst)
        : inst_(inst), shader_(functionOf(inst)->shader), code_(Emitter::before(inst)) {
        if (const uint32_t precision = NUR_Operand_GetPrecision(inst->dest)) {
            code_.setPrecision(precision);
        }
    }

    // The new code replaces the instruction.
    TZC_ERR finish() {
        TZC_TRY(code_.finish());
        return NUR_Function_DeleteInstruction(functionOf(inst_), inst_);
    }

    void copy() {
        const NUR_Operand* source = inst_->src[0];
        if (source->kind == NUR_OPND_UNDEF) return;
        const NUR_Type* type = typeAt(shader_, inst_->dest->typeId);
        if (type->kind == NUR_TYPEKIND_MATRIX && (!namesSymbol(source->kind) || source->modifier)) {
            return byColumns();
        }
        if (!code_.check(namesSymbol(source->kind) ? TZC_OK : TZC_ERR_INVALID_DATA)) return;
        if (holdsResources(type)) return copyResources(type);
        const auto assign = type->kind == NUR_TYPEKIND_STRUCT  ? NUR_Shader_GenStructAssignment
                            : type->kind == NUR_TYPEKIND_ARRAY ? NUR_Shader_GenArrayAssignment
                                                               : NUR_Shader_GenSimpleAssignment;
        const Index to = _tzcHLEXPAND_GetIndexOperand(inst_->dest);
        const Index from = _tzcHLEXPAND_GetIndexOperand(source);
        if (!code_.check(TZC_OK)) return;  // finding the indices has failed
        code_.check(assign(shader_, functionOf(inst_), inst_, type, inst_->dest->symbol->id,
                           source->symbol->id, to.kind, to.value, from.kind, from.value));
    }

    void access() {
        NUR_Operand base = *inst_->src[0];
        const MemoryLayout layout = {.matrixStride = static_cast<uint32_t>(base.matrixStride),
                                     .isRowMajor = (base.matrixLayout & NUR_LAYOUT_ROW_MAJOR) != 0};
        if (namesSymbol(base.kind)) nurOperandSetMatrixLayout(&base, 0, 0);
        base_ = &base;
        const NUR_Symbol* index =
            isIndexedByRegister(&base) ? symbolAt(shader_, indexSymbolId(&base)) : nullptr;
        if (liesInDest(base_.symbol()) || liesInDest(index)) {
            Emitter code = Emitter::before(inst_);
            base_ = code.mov(NUR_TYPE_UINT, scalarOf(base_));
            code_.check(code.finish());
        }
        accessPart(inst_->dest->typeId, 0, 0, layout);
    }

    void multiply() {
        const NUR_Operand* a = inst_->src[0];
        const NUR_Operand* b = inst_->src[1];
        const auto isVector = [](const NUR_Operand* operand) {
            return isBuiltinType(operand->typeId) &&
                   builtinType(operand->typeId).kind == NUR_TYPEKIND_VECTOR;
        };
        if (isMatrix(a) && isMatrix(b)) {
            matrixTimesMatrix(a, b);
        } else if (isMatrix(a) && isVector(b)) {
            code_.into(inst_->dest).mov(_tzcHLEXPAND_ExpandMatTimesVec(a, b));
        } else if (isVector(a) && isMatrix(b)) {
            vectorTimesMatrix(a, b);
        } else if (isVector(a) && isVector(b)) {
            outerProduct();
        } else {
            byColumns();
        }
    }

    // The same operation for each column; a source that is no matrix serves them all.
    void byColumns() {
        Value sources[NUR_MAX_SOURCES];
        for (uint32_t i = 0; i < inst_->srcCount; ++i) sources[i] = keptFromDest(inst_->src[i]);
        for (uint32_t n = 0; n < columnsOf(inst_->dest); ++n) {
            for (uint32_t i = 0; i < inst_->srcCount; ++i) {
                if (isMatrix(inst_->src[i])) sources[i] = column(inst_->src[i], n);
            }
            destColumn(n).op(inst_->opcode, {sources[0], sources[1], sources[2], sources[3]},
                             inst_->condition);
        }
    }

    // One argument for each register.
    TZC_ERR spreadArguments() {
        NUR_Operand* list = inst_->src[1];
        uint32_t count = 0;
        for (const NUR_Operand* arg : argsOf(list->parameters))
            count += isMatrix(arg) ? columnsOf(arg) : 1;
        // The result stays whole, and its enable is that of each column.
        if (isMatrix(inst_->dest))
            inst_->dest->swizzle = NUR_TypeId_Conv2Enable(columnTypeOf(inst_->dest));
        if (count == list->parameters->count) return code_.finish();

        NUR_Function* function = functionOf(inst_);
        NUR_Parameters* spread;
        if (!code_.check(NUR_Function_NewParameters(function, count, &spread)))
            return code_.finish();
        NUR_Operand** next = spread->args;
        for (NUR_Operand*& arg : argsOf(list->parameters)) {
            if (!isMatrix(arg)) {
                std::swap(*next++, arg);
                continue;
            }
            for (uint32_t n = 0; n < columnsOf(arg); ++n) column(arg, n).storeIn(*next++);
        }
        code_.check(NUR_Function_FreeParameters(function, std::exchange(list->parameters, spread)));
        return code_.finish();
    }

  private:
    // Whether it is an array of textures or images, which an assignment of data leaves out.
    bool holdsResources(const NUR_Type* type) const {
        return type->kind == NUR_TYPEKIND_ARRAY && isBuiltinType(type->baseTypeId) &&
               !NUR_Type_GetDataRegCount(shader_, typeAt(shader_, type->baseTypeId), false);
    }
    void copyResources(const NUR_Type* array) {
        for (uint32_t i = 0; i < arrayLengthOf(array); ++i) {
            const NUR_Operand element =
                _tzcHLEXPAND_SetRegOperand(inst_->dest, i, array->baseTypeId);
            code_.into(&element).mov(part(inst_->src[0], i, array->baseTypeId));
        }
    }

    // Whether it is a register that the parts of the result are written to, one after the other.
    // What they all need must not stay there.
    bool liesInDest(const NUR_Symbol* symbol) const {
        const NUR_Operand* dest = inst_->dest;
        if (inst_->opcode == NUR_OP_STORE || !namesSymbol(dest->kind)) return false;
        return symbol && symbol->kind == NUR_SYM_VIRREG &&
               symbol->regNumber - firstRegOf(dest->symbol) <
                   NUR_Type_GetDataRegCount(shader_, typeAt(shader_, dest->typeId), false);
    }

    struct Index {
        uint32_t kind;  // NUR_GENKIND_*
        uint32_t value;
    };
    struct MemoryLayout {
        uint32_t matrixStride = 0;
        bool isRowMajor = false;
        uint32_t arrayStride = 0;  // for an array type that does not say its own
    };

    // The whole index of an operand, as a number or in x of a register.
    Index _tzcHLEXPAND_GetIndexOperand(const NUR_Operand* operand, uint32_t more = 0) {
        more += operand->subIndex;
        if (!isIndexedByRegister(operand)) {
            return {NUR_GENKIND_IMMEDIATE, more + (operand->isImmediateIndex ? operand->index : 0)};
        }
        const NUR_Symbol* symbol = symbolAt(shader_, indexSymbolId(operand));
        if (symbol->kind != NUR_SYM_VIRREG || operand->indexMode != NUR_INDEX_X || more ||
            liesInDest(symbol)) {
            // A swizzle has two bits for each lane, and those of YYYY are all 1. So a channel's
            // number times YYYY reads that channel in all lanes.
            const Value index =
                Value(symbol, NUR_TYPE_UINT)
                    .withSwizzle((operand->indexMode - NUR_INDEX_X) * NUR_SWIZZLE_YYYY);
            Emitter code = Emitter::before(inst_);
            symbol = (more ? code.add(NUR_TYPE_UINT, index, more) : code.mov(NUR_TYPE_UINT, index))
                         .symbol();
            if (!code_.check(code.finish())) return {NUR_GENKIND_IMMEDIATE, 0};
        }
        return {NUR_GENKIND_REGISTER, symbol->id};
    }

    // The scalar or vector that lies `n` registers into the operand. Each temporary register has a
    // symbol of its own; in uniforms and the like the operand's index moves on.
    NUR_Operand _tzcHLEXPAND_SetRegOperand(const NUR_Operand* operand, uint32_t n,
                                           uint32_t typeId) {
        NUR_Operand part = *operand;
        const uint32_t enable = NUR_TypeId_Conv2Enable(typeId);
        part.typeId = typeId;
        part.swizzle = part.isDest ? enable : NUR_Enable_2_Swizzle_WShift(enable);
        if (operand->kind == NUR_OPND_CONST) {
            const uint32_t count = builtinType(typeId).componentCount;
            const uint32_t* words = constantAt(shader_, operand->constId)->value.u32;
            const bool isInside = (n + 1) * count <= std::size(NUR_Const().value.u32);
            if (!code_.check(isInside ? TZC_OK : TZC_ERR_INVALID_DATA)) return part;
            part.constId = code_.constant(typeId, {words + n * count, count}).operand().constId;
        } else if (!namesSymbol(operand->kind) || n == 0) {
            return part;
        } else if (NUR_Symbol_IsVirRegBacked(operand->symbol)) {
            uint32_t id;
            if (code_.check(findRegSymbol(shader_, firstRegOf(operand->symbol) + n, &id))) {
                part.symbol = symbolAt(shader_, id);
            }
        } else if (operand->subIndex + n <= kMaxSubIndex && isMatrix(operand)) {
            part.subIndex += n;
        } else {
            const Index index = _tzcHLEXPAND_GetIndexOperand(operand, n);
            part.indexWord = 0;
            part.index = static_cast<int32_t>(index.value);
            part.isImmediateIndex = index.kind == NUR_GENKIND_IMMEDIATE;
            part.indexMode = part.isImmediateIndex ? NUR_INDEX_NONE : NUR_INDEX_X;
        }
        return part;
    }
    Value part(const NUR_Operand* operand, uint32_t n, uint32_t typeId) {
        const NUR_Operand part = _tzcHLEXPAND_SetRegOperand(operand, n, typeId);
        return Value(&part);  // a copy
    }
    Value column(const NUR_Operand* matrix, uint32_t n) {
        return part(matrix, n, columnTypeOf(matrix));
    }
    Emitter::Target destColumn(uint32_t n) {
        const NUR_Operand part =
            _tzcHLEXPAND_SetRegOperand(inst_->dest, n, columnTypeOf(inst_->dest));
        return code_.into(&part);
    }

    // ---- products

    // A scalar or vector that every column needs: the source itself, or a copy where the source may
    // lie in the destination, whose first column is written before the others are computed.
    Value keptFromDest(const NUR_Operand* source) {
        if (source->kind == NUR_OPND_UNDEF) return {};
        if (isMatrix(source) || !namesSymbol(source->kind) ||
            source->symbol->kind != NUR_SYM_VIRREG) {
            return source;
        }
        const bool isUnknown = isIndexedByRegister(inst_->dest) || isIndexedByRegister(source);
        return isUnknown || liesInDest(source->symbol) ? code_.mov(source->typeId, source) : source;
    }

    Value _tzcHLEXPAND_ExpandMatTimesVec(const NUR_Operand* matrix, const Value& vector) {
        const uint32_t typeId = columnTypeOf(matrix);
        Value sum = code_.mul(typeId, column(matrix, 0), scalarOf(vector, 0));
        for (uint32_t n = 1; n < columnsOf(matrix); ++n) {
            sum = code_.mad(typeId, column(matrix, n), scalarOf(vector, n), sum);
        }
        return sum;
    }

    // Built in temporaries, since the destination may be one of the sources.
    void matrixTimesMatrix(const NUR_Operand* a, const NUR_Operand* b) {
        Value columns[NUR_CHANNEL_COUNT];
        const uint32_t count = std::min<uint32_t>(columnsOf(b), NUR_CHANNEL_COUNT);
        for (uint32_t n = 0; n < count; ++n)
            columns[n] = _tzcHLEXPAND_ExpandMatTimesVec(a, column(b, n));
        for (uint32_t n = 0; n < count; ++n) destColumn(n).mov(columns[n]);
    }

    void vectorTimesMatrix(const Value& vector, const NUR_Operand* matrix) {
        const NUR_BuiltinTypeInfo& type = builtinType(matrix->typeId);
        const uint32_t dot = NUR_OP_DP2 + type.componentCount - 2;
        const Value result = code_.newRegister(inst_->dest->typeId);
        for (uint32_t n = 0; n < type.regCount; ++n) {
            code_.into(Dest(result).only(1 << n).as(type.componentTypeId))
                .op(dot, {vector, column(matrix, n)});
        }
        code_.into(inst_->dest).mov(result);
    }

    void outerProduct() {
        const Value a = keptFromDest(inst_->src[0]);
        const Value b = keptFromDest(inst_->src[1]);
        for (uint32_t n = 0; n < columnsOf(inst_->dest); ++n) destColumn(n).mul(a, scalarOf(b, n));
    }

    // ---- memory

    // The part that begins `offset` bytes into the memory and `reg` registers into the value.
    void accessPart(uint32_t typeId, uint32_t offset, uint32_t reg, MemoryLayout layout) {
        const NUR_Type* type = typeAt(shader_, typeId);
        if (!code_.check(type ? TZC_OK : TZC_ERR_INVALID_DATA)) return;
        switch (type->kind) {
            case NUR_TYPEKIND_ARRAY:
                return accessElements(type, offset, reg, layout);
            case NUR_TYPEKIND_STRUCT:
                return accessFields(type, offset, reg, layout.isRowMajor);
            case NUR_TYPEKIND_MATRIX:
                return accessColumns(builtinType(typeId), offset, reg, layout);
            case NUR_TYPEKIND_POINTER:
                return accessRegister(NUR_TYPE_UINT, offset, reg);
            default:
                return accessRegister(typeId, offset, reg);
        }
    }

    void accessElements(const NUR_Type* array, uint32_t offset, uint32_t reg, MemoryLayout layout) {
        const NUR_Type* element = typeAt(shader_, array->baseTypeId);
        const uint32_t stride = array->arrayStride ? array->arrayStride : layout.arrayStride;
        const uint32_t regs = NUR_Type_GetDataRegCount(shader_, element, false);
        if (element->kind == NUR_TYPEKIND_ARRAY) {
            layout.arrayStride = stride / std::max(arrayLengthOf(element), 1u);
        }
        for (uint32_t i = 0; i < arrayLengthOf(array); ++i) {
            accessPart(array->baseTypeId, offset + i * stride, reg + i * regs, layout);
        }
    }

    void accessFields(const NUR_Type* type, uint32_t offset, uint32_t reg, bool isOuterRowMajor) {
        for (uint32_t id : fieldsOf(type)) {
            const NUR_Symbol* field = symbolAt(shader_, id);
            const NUR_FieldInfo& info = *field->fieldInfo;
            accessPart(field->typeId, offset + info.offset, reg,
                       {.matrixStride = static_cast<uint32_t>(std::max(info.matrixStride, 0)),
                        .isRowMajor = isRowMajor(field, isOuterRowMajor),
                        .arrayStride = static_cast<uint32_t>(std::max(info.arrayStride, 0))});
            reg += NUR_Type_GetDataRegCount(shader_, typeAt(shader_, field->typeId), false);
        }
    }

    void refuseMatrix() {
        code_.check(
            TZC_REFUSE(TZC_ERR_INVALID_DATA,
                       "%s in the %s stage does not say how its matrix lies in memory, which "
                       "nurOperandSetMatrixLayout does",
                       NUR_OpcodeNames[inst_->opcode], stageName(shader_)));
    }

    void refuseStride(uint32_t size, uint32_t stride) {
        code_.check(
            TZC_REFUSE(TZC_ERR_INVALID_DATA,
                       "%s in the %s stage has a matrix whose columns or rows have %u bytes "
                       "and lie %u bytes apart",
                       NUR_OpcodeNames[inst_->opcode], stageName(shader_), size, stride));
    }

    void accessColumns(const NUR_BuiltinTypeInfo& matrix, uint32_t offset, uint32_t reg,
                       MemoryLayout layout) {
        if (!layout.matrixStride) return refuseMatrix();
        const uint32_t size = layout.isRowMajor
                                  ? matrix.regCount * typeInfo(matrix.componentTypeId).byteSize
                                  : typeInfo(matrix.rowTypeId).byteSize;
        if (layout.matrixStride < size) return refuseStride(size, layout.matrixStride);
        if (layout.isRowMajor) return accessRows(matrix, offset, reg, layout.matrixStride);
        for (uint32_t n = 0; n < matrix.regCount; ++n)
            accessPart(matrix.rowTypeId, offset + n * layout.matrixStride, reg + n, layout);
    }

    // A row lies in one piece, but each of its components belongs to another register.
    void accessRows(const NUR_BuiltinTypeInfo& matrix, uint32_t offset, uint32_t reg,
                    uint32_t stride) {
        const uint32_t scalar = matrix.componentTypeId;
        const uint32_t rowType = NUR_TypeId_ComposeNonOpaqueType(scalar, matrix.regCount, 1);
        const bool isLoad = inst_->opcode == NUR_OP_LOAD;
        for (uint32_t row = 0; row < matrix.componentCount; ++row) {
            const Value address = offsetBy(offset + row * stride);
            const Value components = isLoad ? code_.op(NUR_OP_LOAD, rowType, {base_, address})
                                            : code_.newRegister(rowType);
            for (uint32_t n = 0; n < matrix.regCount; ++n) {
                const Value place = scalarOf(components, n);
                if (isLoad) {
                    code_.into(Dest(part(inst_->dest, reg + n, scalar)).only(1 << row)).mov(place);
                } else {
                    code_.into(place).mov(
                        scalarOf(part(inst_->src[2], reg + n, matrix.rowTypeId), row));
                }
            }
            if (!isLoad)
                code_.into(code_.newRegister(rowType))
                    .op(NUR_OP_STORE, {base_, address, components});
        }
    }

    void accessRegister(uint32_t typeId, uint32_t offset, uint32_t reg) {
        const Value address = offsetBy(offset);
        if (inst_->opcode == NUR_OP_LOAD) {
            code_.into(Dest(part(inst_->dest, reg, typeId))).op(NUR_OP_LOAD, {base_, address});
        } else {
            code_.into(code_.newRegister(typeId))
                .op(NUR_OP_STORE, {base_, address, part(inst_->src[2], reg, typeId)});
        }
    }

    Value offsetBy(uint32_t bytes) {
        const NUR_Operand* offset = inst_->src[1];
        if (offset->kind == NUR_OPND_UNDEF) return bytes;
        if (offset->kind == NUR_OPND_IMMEDIATE) return offset->immediate + bytes;
        // The load may overwrite the register with its offset, which is kept for the other parts.
        Emitter code = Emitter::before(inst_);
        if (!offset_.symbol()) offset_ = code.mov(NUR_TYPE_UINT, offset);
        const Value sum = bytes ? code.add(NUR_TYPE_UINT, offset_, bytes) : offset_;
        code_.check(code.finish());
        return sum;
    }

    NUR_Inst* inst_;
    NUR_Shader* shader_;
    Emitter code_;
    Value base_;    // of a LOAD or STORE: its address, without the layout of a matrix
    Value offset_;  // and its offset, if that is no number
};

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

// An atomic operation has the type of its destination, also where nobody wants what was in memory.
TZC_ERR giveAtomicDestination(NUR_Shader* shader, NUR_Inst* atomic) {
    const NUR_Operand* value = atomic->src[atomic->src[2]->kind == NUR_OPND_UNDEF ? 1 : 2];
    NUR_Symbol* reg;
    TZC_TRY(addRegister(shader, typeInfo(value->typeId).componentTypeId, NUR_PRECISION_HIGH, &reg));
    Dest(reg).storeIn(atomic->dest);
    return TZC_OK;
}

void makeScalarConstantImmediate(const NUR_Shader* shader, NUR_Operand* source) {
    if (!source || source->kind != NUR_OPND_CONST || !isBuiltinType(source->typeId)) return;
    const NUR_BuiltinTypeInfo& type = builtinType(source->typeId);
    const NUR_Const* constant = constantAt(shader, source->constId);
    if (type.kind != NUR_TYPEKIND_SCALAR || type.byteSize > 4 || !constant) return;
    const bool isVector =
        isBuiltinType(constant->typeId) && builtinType(constant->typeId).componentCount > 1;
    // Any lane tells the channel, for all must read the same one.
    const uint32_t channel = isVector ? nurSwizzleChannel(source->swizzle, NUR_CHANNEL_Y) : 0;
    if (isVector && source->swizzle != channel * NUR_SWIZZLE_YYYY) return;
    NUR_Operand_SetImmediate(source, source->typeId, constant->value.u32[channel]);
    source->swizzle = NUR_SWIZZLE_XXXX;
}

using Split = void (Splitter::*)();

Split splitFor(const NUR_Shader* shader, const NUR_Inst* inst) {
    const NUR_Operand* dest = inst->dest;
    if (!dest) return nullptr;
    const bool isWhole = isMatrix(dest) || (!isBuiltinType(dest->typeId) &&
                                            isArrayOrStruct(typeAt(shader, dest->typeId)));
    switch (inst->opcode) {
        case NUR_OP_MOV:
            return isWhole ? &Splitter::copy : nullptr;
        case NUR_OP_LOAD:
        case NUR_OP_STORE:
            return isWhole ? &Splitter::access : nullptr;
        case NUR_OP_MUL:
            return isMatrix(dest) || isMatrix(inst->src[0]) || isMatrix(inst->src[1])
                       ? &Splitter::multiply
                       : nullptr;
        case NUR_OP_ATTR_LD:
        case NUR_OP_ATTR_ST:
            return isMatrix(dest) ? &Splitter::byColumns : nullptr;
        default:
            return isMatrix(dest) && NUR_Inst_IsComponentwise(inst) ? &Splitter::byColumns
                                                                    : nullptr;
    }
}

TZC_ERR split(NUR_Shader* shader, NUR_Inst* inst, bool* outChanged) {
    if (const Split split = splitFor(shader, inst)) {
        if (!namesSymbol(inst->dest->kind) && !isStore(inst->opcode)) return TZC_ERR_INVALID_DATA;
        Splitter splitter(inst);
        (splitter.*split)();
        return splitter.finish();
    }
    if (isStore(inst->opcode) && inst->dest) return giveStoreOwnRegister(shader, inst);
    if (inst->dest && inst->dest->kind == NUR_OPND_UNDEF && isAtomic(inst->opcode))
        return giveAtomicDestination(shader, inst);
    if (inst->opcode == NUR_OP_INTRINSIC && inst->src[1]->kind == NUR_OPND_PARAMETERS) {
        return Splitter(inst).spreadArguments();
    }
    *outChanged = false;
    return TZC_OK;
}

}  // namespace

TZC_ERR splitByRegisters(NUR_Inst* inst) {
    NUR_Function* function = functionOf(inst);
    for (NUR_Operand* source : sourcesOf(inst))
        makeScalarConstantImmediate(function->shader, source);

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
