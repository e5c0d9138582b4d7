// Tells the place of an access chain for ATTR_LD, which reads a whole register of a vertex. A
// register is 16 bytes, so the offset in bytes (chain_bytes.cpp) is divided by that. With
// `struct { vec4 a; vec3 list[4]; } v[3]`, one for each vertex, v[i].list[2].y is at byte 52: the
// place has the offset 3 and the component 1.
//
// An offset that is known only at run time is divided by code. For v[i].list[j].y that is:
//
//     offset = j * 16             in bytes, from offsetInBytes()
//     offset = offset + 20
//     part = offset % 16
//     part = part / 4             which float of its register
//     offset = offset / 16        which register
//     loaded = ATTR_LD v, i, offset
//     parts[0] = loaded.x         and so on up to w, since no instruction can choose a component of
//                                 a vector, but one can choose an element of an array
//
// The place has the offset `part` and `parts` as its vectorArray: the caller reads parts[part].
#include "nur/generate/chain.h"
#include "nur/type/table.h"
#include "support/try.h"

using namespace tzc;

namespace {

// Registers are counted from the first member of the block, whose own offset need not be 0.
uint32_t firstMemberOffset(const AccessChain& chain) {
    const NUR_Type* type = typeAt(chain.shader, chain.base->typeId);
    while (type && (type->kind == NUR_TYPEKIND_ARRAY || type->kind == NUR_TYPEKIND_POINTER)) {
        type = typeAt(chain.shader, type->baseTypeId);
    }
    if (!type || type->kind != NUR_TYPEKIND_STRUCT || fieldsOf(type).empty()) return 0;
    const NUR_Symbol* field = symbolAt(chain.shader, fieldsOf(type).front());
    const bool hasOffset = field && field->fieldInfo && field->fieldInfo->offset > 0;
    return hasOffset ? static_cast<uint32_t>(field->fieldInfo->offset) : 0;
}

// Makes `parts` of that register, each of the given type.
TZC_ERR copyParts(AccessChain& chain, ChainNumber reg, const NUR_BuiltinTypeInfo& type,
                  NUR_Symbol** outParts) {
    const uint32_t wholeTypeId = NUR_TypeId_ComposeNonOpaqueType(type.componentTypeId, 4, 1);
    Value whole;
    TZC_TRY(chain.readRegister(reg, wholeTypeId, &whole));
    const uint32_t count = kRegisterBytes / type.byteSize;
    TZC_TRY(chain.addArray("_spv_ac_vector_dynamic", type.typeId, count, outParts));
    const Value parts(*outParts, type.typeId);
    for (uint32_t i = 0; i < count; ++i) {  // of a vec2, parts[0] is xy, and parts[1] is zw
        const uint32_t firstChannel = i * type.byteSize / kChannelBytes;
        const uint32_t channels = NUR_TypeId_Conv2Enable(type.typeId) << firstChannel;
        chain.code.into(parts.element(static_cast<int32_t>(i)))
            .mov(whole.as(type.typeId).withSwizzle(NUR_Enable_2_Swizzle(channels)));
    }
    return TZC_OK;
}

// Every chip can divide integers of 16 bits, which are enough for offsets in attributes. The result
// fills all 32 bits of the variable.
TZC_ERR divideAtRunTime(AccessChain& chain, ChainNumber offset, ChainPlace* outPlace) {
    Emitter& code = chain.code;
    // One variable: it holds the bytes first, and then the number of the register.
    const Value bytes = chain.read(offset).as(NUR_TYPE_USHORT), reg = bytes;
    const uint32_t firstMember = firstMemberOffset(chain);
    if (firstMember) code.into(bytes).sub(bytes, firstMember);

    const NUR_BuiltinTypeInfo& type = builtinType(chain.walk.type()->typeId);
    const bool fitsTwice = type.byteSize != 0 && type.byteSize <= kRegisterBytes / 2;
    if (!fitsTwice) {  // the value has the register for itself
        code.into(reg).op(NUR_OP_DIV, {bytes, kRegisterBytes});
        *outPlace = {.offset = offset};
        return TZC_OK;
    }
    NUR_Symbol *part, *parts;
    TZC_TRY(chain.addVariable("_spv_ac_arr_idx", NUR_TYPE_USHORT, &part));
    code.into(part).op(NUR_OP_MOD, {bytes, kRegisterBytes});
    code.into(part).op(NUR_OP_DIV, {part, type.byteSize});
    code.into(reg).op(NUR_OP_DIV, {bytes, kRegisterBytes});
    TZC_TRY(copyParts(chain, offset, type, &parts));
    *outPlace = {.offset = {NUR_GENKIND_SYMBOL, part->id}, .vectorArray = parts};
    return TZC_OK;
}

}  // namespace

TZC_ERR tzc::placeForAttributeLoad(AccessChain& chain, ChainPlace* outPlace) {
    ChainNumber offset;
    TZC_TRY(offsetInBytes(chain, &offset));
    if (!isBuiltinType(chain.walk.type()->typeId)) return TZC_ERR_INVALID_ARGUMENT;
    if (!offset.isKnown()) return divideAtRunTime(chain, offset, outPlace);

    const uint32_t bytes = offset.value - firstMemberOffset(chain);
    *outPlace = {.offset = {NUR_GENKIND_IMMEDIATE, bytes / kRegisterBytes},
                 .component = {NUR_GENKIND_IMMEDIATE, bytes % kRegisterBytes / kChannelBytes}};
    return TZC_OK;
}
