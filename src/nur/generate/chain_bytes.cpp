// Tells the place of an access chain in bytes. With `struct { vec4 a; vec3 list[4]; } s`, whose
// list begins at byte 16 and has its elements 16 bytes apart, it takes these steps to s.list[i].y,
// where i is known only at run time:
//
//     index            adds     code
//     1, for list      16
//     i                i * 16   offset = i * 16
//     1, for y         4
//     after the last            offset = offset + 20
//
// The result is `offset`: the caller loads from that byte of s.
#include "nur/generate/chain.h"
#include "nur/refusal.h"
#include "nur/type/table.h"
#include "support/try.h"

using namespace tzc;

namespace {

// An attribute outside a block has no layout: each of its elements takes whole registers.
uint32_t strideOf(const AccessChain& chain, const ChainLevel& level) {
    const bool hasLayout = level.stride || !chain.isForAttributeLoad;
    return hasLayout ? level.stride : chain.registerCountOf(level.part) * kRegisterBytes;
}

// Each block has an address of its own, which the caller chooses by the index. Without a stride the
// index adds nothing to the offset.
bool isArrayOfBlocks(const AccessChain& chain, const NUR_Type* array) {
    const NUR_Symbol* base = chain.base;
    return base && base->typeId == array->typeId &&
           (base->kind == NUR_SYM_UBO || base->kind == NUR_SYM_BUFFER);
}

TZC_ERR addElement(const AccessChain& chain, const ChainLevel& element, ChainSum* bytes) {
    const uint32_t stride = strideOf(chain, element);
    if (!stride && !isArrayOfBlocks(chain, element.whole)) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "an access chain into '%s' counts the bytes of an array whose stride is "
                          "not known: NUR_Shader_AddArrayType takes it, and "
                          "NUR_InterfaceBlock_CalcDataByteSize finds those of a block's members",
                          chain.base ? nameOf(chain.base) : "");
    }
    return bytes->add(element.index, stride);
}

// A row-major matrix has one row after the other in memory. So m[2][1], whose rows lie 16 bytes
// apart, is the float at 1 * 16 + 2 * 4. The place of a whole column is that of its first
// component.
TZC_ERR addColumn(AccessChain& chain, const ChainLevel& column, ChainSum* bytes) {
    if (!chain.walk.isRowMajorColumn()) return bytes->add(column.index, strideOf(chain, column));
    if (chain.walk.hasNext()) {
        ChainLevel row;
        TZC_TRY(chain.walk.next(&row));
        TZC_TRY(bytes->add(row.index, column.stride));
    }
    const uint32_t componentTypeId = builtinType(column.part->typeId).componentTypeId;
    return bytes->add(column.index, builtinType(componentTypeId).byteSize);
}

}  // namespace

TZC_ERR tzc::offsetInBytes(AccessChain& chain, ChainNumber* outOffset) {
    ChainSum bytes(chain);
    while (chain.walk.hasNext()) {
        ChainLevel level;
        TZC_TRY(chain.walk.next(&level));
        if (level.isVertex) continue;
        switch (level.whole->kind) {
            case NUR_TYPEKIND_STRUCT:
                if (!level.member->fieldInfo) return TZC_ERR_INVALID_DATA;
                bytes.add(static_cast<uint32_t>(level.member->fieldInfo->offset));
                break;
            case NUR_TYPEKIND_ARRAY:
                TZC_TRY(addElement(chain, level, &bytes));
                break;
            case NUR_TYPEKIND_MATRIX:
                TZC_TRY(addColumn(chain, level, &bytes));
                break;
            default:  // a component of a vector
                TZC_TRY(bytes.add(level.index, builtinType(level.part->typeId).byteSize));
        }
    }
    *outOffset = bytes.finish();
    return TZC_OK;
}
