// Where the leaves of a flattened uniform lie: they follow one another in the list of uniforms, and
// samplers, images and values are each counted by themselves. Of
//
//     struct { vec4 a; sampler2D t; vec4 list[2]; }
//
// the leaves are 0, 1 and 2. Among the values, register 2 is the last one of leaf 2; among the
// samplers, register 0 is leaf 1.
#pragma once

#include "lower/high/expand.h"
#include "nur/type/table.h"
#include "tzc/nur/api.h"

namespace tzc {

class UniformLeaves {
  public:
    UniformLeaves(const NUR_Shader* shader, uint32_t operandTypeId) : shader_(shader) {
        if (!isBuiltinType(operandTypeId)) return;
        isSampler_ = builtinType(operandTypeId).kind == NUR_TYPEKIND_SAMPLER;
        isImage_ = builtinType(operandTypeId).flags & NUR_BUILTIN_ANY_IMAGE;
    }
    bool countsValues() const { return !isSampler_ && !isImage_; }

    // The number of the leaf that holds the register, NUR_NONE when it lies behind all. *reg
    // becomes the register within that leaf.
    uint32_t find(uint32_t typeId, uint32_t* reg) const {
        const NUR_Type* type = typeAt(shader_, typeId);
        if (*reg >= regsOf(typeId)) return NUR_NONE;
        if (!holdsStructs(shader_, typeId)) return 0;
        if (type->kind == NUR_TYPEKIND_ARRAY) {
            const uint32_t size = regsOf(type->baseTypeId);
            const uint32_t before = *reg / size * leavesOf(type->baseTypeId);
            *reg %= size;
            return before + find(type->baseTypeId, reg);
        }
        uint32_t before = 0;
        for (uint32_t id : fieldsOf(type)) {
            const uint32_t fieldTypeId = symbolAt(shader_, id)->typeId;
            if (*reg < regsOf(fieldTypeId)) return before + find(fieldTypeId, reg);
            *reg -= regsOf(fieldTypeId);
            before += leavesOf(fieldTypeId);
        }
        return NUR_NONE;
    }

  private:
    uint32_t regsOf(uint32_t typeId) const {
        return NUR_Type_GetRegCountByClass(shader_, typeAt(shader_, typeId), isSampler_, isImage_,
                                           /*atomics=*/false, !countsValues());
    }
    uint32_t leavesOf(uint32_t typeId) const {
        if (!holdsStructs(shader_, typeId)) return 1;
        const NUR_Type* type = typeAt(shader_, typeId);
        if (type->kind == NUR_TYPEKIND_ARRAY)
            return arrayLengthOf(type) * leavesOf(type->baseTypeId);
        uint32_t count = 0;
        for (uint32_t id : fieldsOf(type)) count += leavesOf(symbolAt(shader_, id)->typeId);
        return count;
    }

    const NUR_Shader* shader_;
    bool isSampler_ = false;
    bool isImage_ = false;
};

}  // namespace tzc
