// Tells the place of an access chain in registers. With `struct { vec4 a; vec3 list[4]; } s` it
// takes these steps to s.list[i].y, where i is known only at run time:
//
//     index            adds    code
//     1, for list      1
//     i                i * 1   offset = i * 1
//     1, for y         0
//     after the last           offset = offset + 1
//
// The place has the offset `offset` and the component 1: the caller reads s[offset].y.
//
// In s.list[i][j] the component is known only at run time too. No instruction can choose it in a
// vector, but one can choose an element of an array. So the steps go on:
//
//                              parts[0] = s[offset].x
//                              parts[1] = s[offset].y
//                              parts[2] = s[offset].z
//
// The place has the component j and `parts` as its vectorArray: the caller reads parts[j]. Where s
// is what each vertex has, an ATTR_LD gets s[offset] first.
#include "nur/generate/chain.h"
#include "nur/type/table.h"
#include "support/try.h"

using namespace tzc;

namespace {

uint32_t registersBefore(const AccessChain& chain, const ChainLevel& member) {
    if (member.whole->flags & NUR_TYPEFLAG_UNION) return 0;
    uint32_t count = 0;
    for (uint32_t id : fieldsOf(member.whole).first(member.index.value)) {
        const NUR_Type* before = typeAt(chain.shader, symbolAt(chain.shader, id)->typeId);
        count += NUR_Type_GetDataRegCount(chain.shader, before, chain.options.countElements);
    }
    return count;
}

// Makes `parts` of the vector in that register.
TZC_ERR copyComponents(AccessChain& chain, ChainNumber reg, const NUR_BuiltinTypeInfo& type,
                       NUR_Symbol** outParts) {
    Value vector;
    TZC_TRY(chain.readRegister(reg, type.typeId, &vector));
    TZC_TRY(
        chain.addArray("#spv_ac_vector_dynamic", type.componentTypeId, type.channels, outParts));
    const Value parts(*outParts, type.componentTypeId);
    for (uint32_t i = 0; i < type.channels; ++i) {
        chain.code.into(parts.element(static_cast<int32_t>(i))).mov(scalarOf(vector, i));
    }
    return TZC_OK;
}

}  // namespace

TZC_ERR tzc::placeInRegisters(AccessChain& chain, ChainPlace* outPlace) {
    ChainSum registers(chain);
    const NUR_Type* vector = nullptr;
    ChainNumber component;  // of that vector
    while (chain.walk.hasNext()) {
        ChainLevel level;
        TZC_TRY(chain.walk.next(&level));
        if (level.isVertex) continue;
        if (level.member) {
            registers.add(registersBefore(chain, level));
        } else if (level.whole->kind == NUR_TYPEKIND_VECTOR) {
            vector = level.whole;
            component = level.index;
        } else {  // an element of an array, or a column of a matrix
            TZC_TRY(registers.add(level.index, chain.registerCountOf(level.part)));
        }
    }
    const ChainNumber offset = registers.finish();
    if (!vector || component.isKnown()) {
        *outPlace = {.offset = offset, .component = component};
        return TZC_OK;
    }
    NUR_Symbol* parts;
    TZC_TRY(copyComponents(chain, offset, builtinType(vector->typeId), &parts));
    // parts[j] needs no offset, and the kind says so. The value still tells front ends which
    // variable the copies were read with, if any. Beside a vertex they get the offset itself.
    const ChainNumber none = {NUR_GENKIND_NONE, offset.isKnown() ? NUR_NONE : offset.value};
    *outPlace = {.offset = chain.loadsFromVertex() ? offset : none,
                 .component = component,
                 .vectorArray = parts};
    return TZC_OK;
}
