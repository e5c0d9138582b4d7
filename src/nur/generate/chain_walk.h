// The walk along an access chain: each index leads one level deeper, from a type to a part of it.
//
// So with `struct Item { vec4 a; vec3 list[4]; }` and `Item v[3]`, v[i].list[2].y has these levels:
//
//     index   whole      part
//     i       Item[3]    Item       isVertex, if the options say that v is an array of vertices
//     1       Item       vec3[4]    member is `list`
//     2       vec3[4]    vec3
//     1       vec3       float
//
// Only types count here. access_chain.cpp adds up how far each part lies behind the start of its
// whole.
#pragma once

#include <span>

#include "tzc/nur/generate.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/type.h"

namespace tzc {

// A number, or the id of a symbol that holds it at run time.
struct ChainIndex {
    uint32_t kind = NUR_GENKIND_IMMEDIATE;
    uint32_t value = NUR_NONE;

    bool isNone() const { return value == NUR_NONE; }
    bool isNumber() const { return kind == NUR_GENKIND_IMMEDIATE; }
};

struct ChainLevel {
    const NUR_Type* whole = nullptr;
    const NUR_Type* part = nullptr;
    ChainIndex index;
    const NUR_Symbol* member = nullptr;  // of a struct, else null
    bool isVertex = false;
};

class ChainWalk {
  public:
    ChainWalk(NUR_Shader* shader, NUR_Function* function, const NUR_Symbol* base,
              const NUR_Type* baseType, const NUR_AccessChainOptions& options,
              std::span<const uint32_t> indexValues, std::span<const uint32_t> indexKinds);

    bool hasNext() const { return !values_.empty(); }
    // Refuses an index that selects no part.
    TZC_ERR next(ChainLevel* outLevel);

    // What the indices so far have led to.
    const NUR_Type* type() const { return type_; }
    // NUR_LayoutFlag, of the last member on the way. A member that does not say whether its
    // matrices are row-major has the order of the struct or block around it.
    uint32_t layoutFlags() const { return layoutFlags_; }
    ChainIndex vertex() const { return vertex_; }  // isNone() if no index has named one

  private:
    TZC_ERR selectMember(ChainLevel* level);
    bool isFloat(ChainIndex index) const;
    TZC_ERR refuse(const char* why) const;

    NUR_Shader* shader_;
    NUR_Function* function_;
    const NUR_Symbol* base_;
    bool hasVertexIndex_;
    std::span<const uint32_t> values_;  // of the indices that are still to be followed
    std::span<const uint32_t> kinds_;

    const NUR_Type* type_;
    uint32_t layoutFlags_ = 0;
    uint32_t matrixOrder_;  // of layoutFlags_; before the first member, that of the base
    ChainIndex vertex_;
};

}  // namespace tzc
