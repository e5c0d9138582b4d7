// What a value takes in memory.
#pragma once

#include "nur/type/table.h"

namespace tzc {

// The table has the bytes in registers, where each char or short of a vector takes four.
inline uint32_t bytesInMemory(const NUR_BuiltinTypeInfo& type) {
    const bool isSpread = type.kind == NUR_TYPEKIND_VECTOR && !(type.flags & NUR_BUILTIN_PACKED);
    return isSpread ? type.componentCount * builtinType(type.componentTypeId).byteSize
                    : type.byteSize;
}

}  // namespace tzc
