// The walk along an access chain: each index leads one level deeper, from a type to a part of it.
//
// So with `struct Item { vec4 a; vec3 list[4]; }` and `Item v[3]`, v[i].list[2].y has these levels:
//
//     index   whole      part       stride
//     i       Item[3]    Item       80       isVertex, if the options say that each vertex has one
//     1       Item       vec3[4]             member is `list`
//     2       vec3[4]    vec3       16
//     1       vec3       float
#pragma once

#include <span>

#include "tzc/nur/generate.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/type.h"

namespace tzc {

// An index or an offset: the number itself, or the id of a symbol that holds it at run time.
struct ChainNumber {
    uint32_t kind = NUR_GENKIND_IMMEDIATE;
    uint32_t value = NUR_NONE;

    bool isNone() const { return value == NUR_NONE; }
    bool isKnown() const { return kind == NUR_GENKIND_IMMEDIATE; }
};

struct ChainLevel {
    const NUR_Type* whole = nullptr;
    const NUR_Type* part = nullptr;
    ChainNumber index;
    const NUR_Symbol* member = nullptr;  // of a struct, else null
    // How many bytes lie from one element of an array to the next, or from one column of a matrix
    // (one row if it is row-major). 0 where no layout tells it.
    uint32_t stride = 0;
    bool isVertex = false;  // the index chooses one, and is no part of any offset
};

class ChainWalk {
  public:
    ChainWalk(NUR_Shader* shader, NUR_Function* function, const NUR_Symbol* base,
              const NUR_Type* baseType, const NUR_AccessChainOptions& options,
              std::span<const uint32_t> indexValues, std::span<const uint32_t> indexKinds);

    bool hasNext() const { return !values_.empty(); }
    // Refuses an index that selects no part.
    TZC_ERR next(ChainLevel* outLevel);

    // ---- what the indices so far have led to

    const NUR_Type* type() const { return type_; }
    ChainNumber vertex() const { return vertex_; }  // isNone() if no index has named one
    // A column of a row-major matrix, whose components lie matrixStride() apart in memory.
    bool isRowMajorColumn() const { return isRowMajorColumn_; }

    // ---- the layout of the last member on the way

    // NUR_LayoutFlag. A member that does not say whether its matrices are row-major has the order
    // of the struct or block around it.
    uint32_t layoutFlags() const { return layoutFlags_; }
    uint32_t matrixStride() const { return matrixStride_; }
    // Of the array that the indices have led to, if its type does not tell its own.
    uint32_t arrayStride() const { return arrayStride_; }

  private:
    TZC_ERR selectMember(ChainLevel* level);
    TZC_ERR selectElement(ChainLevel* level);
    bool isFloat(ChainNumber index) const;
    TZC_ERR refuse(const char* why) const;

    NUR_Shader* shader_;
    NUR_Function* function_;
    const NUR_Symbol* base_;
    bool hasVertexIndex_;
    std::span<const uint32_t> values_;  // of the indices that are still to be followed
    std::span<const uint32_t> kinds_;

    const NUR_Type* type_;
    ChainNumber vertex_;
    bool isRowMajorColumn_ = false;
    uint32_t layoutFlags_ = 0;
    uint32_t matrixOrder_;  // of layoutFlags_; before the first member, that of the base
    uint32_t matrixStride_ = 0;
    uint32_t arrayStride_ = 0;
};

}  // namespace tzc
