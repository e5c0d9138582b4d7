// Takes loads and stores of whole matrices, arrays and structs apart, by how these lie in memory:
//
//     LOAD  s, p, 16          s is a struct { float a; mat2 m; }, and m0 and m1 the columns of m
//
//     LOAD  a, p, 16
//     LOAD  m0, p, 24         a column lies in one piece, and so in one register
//     LOAD  m1, p, 32
//
//     LOAD  t, p, 24          row by row instead: a row lies in one piece, but each of its
//     MOV   m0.x, t.x         components belongs to another register
//     MOV   m1.x, t.y
//     ...
#include <algorithm>

#include "lower/high/whole_inst.h"
#include "nur/refusal.h"
#include "nur/type/table.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

// What a part does not say itself, but what it is in.
struct MemoryLayout {
    uint32_t matrixStride = 0;
    bool isRowMajor = false;
    uint32_t arrayStride = 0;
    const NUR_Symbol* member = nullptr;  // of a struct, where that is what tells it
};

// A part of the value: where it begins, in bytes of memory and in registers.
struct Place {
    uint32_t offset = 0;
    uint32_t reg = 0;
};

class Access {
  public:
    explicit Access(WholeInst& whole)
        : whole_(whole), inst_(whole.inst), shader_(whole.shader), code_(whole.code) {}

    void split() {
        NUR_Operand base = *inst_->src[0];
        const MemoryLayout layout = {.matrixStride = static_cast<uint32_t>(base.matrixStride),
                                     .isRowMajor = (base.matrixLayout & NUR_LAYOUT_ROW_MAJOR) != 0};
        if (namesSymbol(base.kind))
            nurOperandSetMatrixLayout(&base, /*stride=*/0, /*layoutFlags=*/0);
        base_ = &base;
        const NUR_Symbol* index =
            isIndexedByRegister(&base) ? symbolAt(shader_, indexSymbolId(&base)) : nullptr;
        if (whole_.liesInDest(base_.symbol()) || whole_.liesInDest(index)) {
            Emitter code = Emitter::before(inst_);
            base_ = code.mov(NUR_TYPE_UINT, scalarOf(base_));
            code_.check(code.finish());
        }
        accessPart(inst_->dest->typeId, {}, layout);
    }

  private:
    void accessPart(uint32_t typeId, Place place, const MemoryLayout& layout) {
        const NUR_Type* type = typeAt(shader_, typeId);
        if (!code_.check(type ? TZC_OK : TZC_ERR_INVALID_DATA)) return;
        switch (type->kind) {
            case NUR_TYPEKIND_ARRAY:
                return accessElements(type, place, layout);
            case NUR_TYPEKIND_STRUCT:
                return accessFields(type, place, layout.isRowMajor);
            case NUR_TYPEKIND_MATRIX:
                return accessMatrix(builtinType(typeId), place, layout);
            case NUR_TYPEKIND_POINTER:
                return accessRegister(NUR_TYPE_UINT, place);
            default:
                return accessRegister(typeId, place);
        }
    }

    // From one element to the next where nothing says it: that of a member of the block.
    uint32_t usualStride(const NUR_Type* array, const MemoryLayout& layout) {
        const uint32_t flags = (inst_->src[0]->matrixLayout & ~uint32_t{NUR_LAYOUT_ROW_MAJOR}) |
                               (layout.isRowMajor ? NUR_LAYOUT_ROW_MAJOR : 0);
        NUR_FieldInfo info = {.offset = 0,
                              .arrayStride = -1,
                              .matrixStride = static_cast<int32_t>(layout.matrixStride),
                              .alignment = -1};
        NUR_Symbol member = {};
        member.typeId = array->typeId;
        member.fieldInfo = &info;
        const NUR_Type* innermost = typeInsideArrays(shader_, array);
        uint32_t size = 0;
        code_.check(innermost->kind == NUR_TYPEKIND_STRUCT
                        ? NUR_Type_CalcStructFieldLayout(shader_, &member, flags, innermost, &size,
                                                         /*writeBack=*/0)
                        : NUR_Type_CalcFieldLayout(shader_, &member, flags, &size,
                                                   /*writeBack=*/0));
        return size / std::max(arrayLengthOf(array), 1u);
    }

    void accessElements(const NUR_Type* array, Place place, MemoryLayout layout) {
        const NUR_Type* element = typeAt(shader_, array->baseTypeId);
        const uint32_t stride = array->arrayStride   ? array->arrayStride
                                : layout.arrayStride ? layout.arrayStride
                                                     : usualStride(array, layout);
        const uint32_t regs = NUR_Type_GetDataRegCount(shader_, element, /*countElements=*/false);
        if (element->kind == NUR_TYPEKIND_ARRAY) {
            layout.arrayStride = stride / std::max(arrayLengthOf(element), 1u);
        }
        for (uint32_t i = 0; i < arrayLengthOf(array); ++i) {
            accessPart(array->baseTypeId, {place.offset + i * stride, place.reg + i * regs},
                       layout);
        }
    }

    void accessFields(const NUR_Type* type, Place place, bool isOuterRowMajor) {
        for (uint32_t id : fieldsOf(type)) {
            const NUR_Symbol* field = symbolAt(shader_, id);
            const NUR_FieldInfo& info = *field->fieldInfo;
            accessPart(field->typeId, {place.offset + info.offset, place.reg},
                       {.matrixStride = static_cast<uint32_t>(std::max(info.matrixStride, 0)),
                        .isRowMajor = isRowMajor(field, isOuterRowMajor),
                        .arrayStride = static_cast<uint32_t>(std::max(info.arrayStride, 0)),
                        .member = field});
            place.reg += NUR_Type_GetDataRegCount(shader_, typeAt(shader_, field->typeId),
                                                  /*countElements=*/false);
        }
    }

    void accessMatrix(const NUR_BuiltinTypeInfo& matrix, Place place, const MemoryLayout& layout) {
        const uint32_t stride = layout.matrixStride;
        const uint32_t size = layout.isRowMajor
                                  ? matrix.regCount * typeInfo(matrix.componentTypeId).byteSize
                                  : typeInfo(matrix.rowTypeId).byteSize;
        if (!code_.check(checkStride(size, layout))) return;
        if (layout.isRowMajor) return accessRows(matrix, place, stride);
        for (uint32_t n = 0; n < matrix.regCount; ++n)
            accessRegister(matrix.rowTypeId, {place.offset + n * stride, place.reg + n});
    }

    TZC_ERR checkStride(uint32_t size, const MemoryLayout& layout) const {
        const uint32_t stride = layout.matrixStride;
        if (!stride && layout.member) {
            return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                              "%s in the %s stage needs to know how the matrix '%s' of its struct "
                              "lies in memory, which nurFieldSetStrides says",
                              NUR_OpcodeNames[inst_->opcode], stageName(shader_),
                              nameOf(layout.member));
        }
        if (!stride) {
            return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                              "%s in the %s stage does not say how its matrix lies in memory, "
                              "which nurOperandSetMatrixLayout does",
                              NUR_OpcodeNames[inst_->opcode], stageName(shader_));
        }
        if (stride < size) {
            return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                              "%s in the %s stage has a matrix whose columns or rows have %u bytes "
                              "and lie %u bytes apart",
                              NUR_OpcodeNames[inst_->opcode], stageName(shader_), size, stride);
        }
        return TZC_OK;
    }

    void accessRows(const NUR_BuiltinTypeInfo& matrix, Place place, uint32_t stride) {
        const uint32_t rowType =
            NUR_TypeId_ComposeNonOpaqueType(matrix.componentTypeId, matrix.regCount, 1);
        for (uint32_t row = 0; row < matrix.componentCount; ++row) {
            const Value address = offsetBy(place.offset + row * stride);
            if (inst_->opcode == NUR_OP_LOAD) {
                loadRow(matrix, row, place.reg, code_.op(NUR_OP_LOAD, rowType, {base_, address}));
            } else {
                const Value components = gatherRow(matrix, row, place.reg, rowType);
                code_.into(code_.newRegister(rowType))
                    .op(NUR_OP_STORE, {base_, address, components});
            }
        }
    }

    // Spreads what has been loaded over the columns.
    void loadRow(const NUR_BuiltinTypeInfo& matrix, uint32_t row, uint32_t reg,
                 const Value& components) {
        for (uint32_t n = 0; n < matrix.regCount; ++n) {
            const Value column = whole_.part(inst_->dest, reg + n, matrix.componentTypeId);
            code_.into(Dest(column).only(1 << row)).mov(scalarOf(components, n));
        }
    }

    Value gatherRow(const NUR_BuiltinTypeInfo& matrix, uint32_t row, uint32_t reg,
                    uint32_t rowType) {
        const Value components = code_.newRegister(rowType);
        for (uint32_t n = 0; n < matrix.regCount; ++n) {
            const Value column = whole_.part(inst_->src[2], reg + n, matrix.rowTypeId);
            code_.into(scalarOf(components, n)).mov(scalarOf(column, row));
        }
        return components;
    }

    void accessRegister(uint32_t typeId, Place place) {
        const Value address = offsetBy(place.offset);
        if (inst_->opcode == NUR_OP_LOAD) {
            whole_.destPart(place.reg, typeId).op(NUR_OP_LOAD, {base_, address});
        } else {
            code_.into(code_.newRegister(typeId))
                .op(NUR_OP_STORE, {base_, address, whole_.part(inst_->src[2], place.reg, typeId)});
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

    WholeInst& whole_;
    NUR_Inst* const inst_;
    NUR_Shader* const shader_;
    Emitter& code_;
    Value base_;    // the address, without the layout of a matrix
    Value offset_;  // and its offset, if that is no number
};

}  // namespace

void splitAccess(WholeInst& access) {
    Access(access).split();
}

}  // namespace tzc
