// Whether types of two shaders are the same.
#include <cstring>

#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// Two types under comparison, and those whose comparison led here: a struct may lead back to itself
// through a pointer.
struct Comparison {
    // Belongs to the first shader, and `b` to the second. Their ids and names can only be looked
    // up there.
    const NUR_Type* a;
    const NUR_Type* b;
    // Lives in the stack frame of a caller, so the chain is good only while the comparison runs.
    // Null for the outermost pair.
    const Comparison* outer;

    // Both halves must match: the same `a` against another `b` is a new question.
    bool isUnderWay() const {
        for (const Comparison* c = outer; c; c = c->outer) {
            if (c->a == a && c->b == b) return true;
        }
        return false;
    }
};

// Holds the two shaders, so that the methods need to pass on only the types and the chain of
// comparisons. The left argument is always of shaderA_, the right one of shaderB_.
class TypeComparer {
  public:
    TypeComparer(const NUR_Shader* shaderA, const NUR_Shader* shaderB)
        : shaderA_(shaderA), shaderB_(shaderB) {}

    // Tries what the ids alone can decide, then compares by kind. The helpers below come back here
    // for each type inside, with the current pair added to the chain.
    bool same(const NUR_Type* a, const NUR_Type* b, const Comparison* outer) const {
        if (!a || !b) return false;
        // Equal ids prove something only for built-in types or within one shader, since each
        // shader numbers its other types itself. Different ids prove nothing yet: two structs may
        // still have the same fields.
        if (a->typeId == b->typeId && (isBuiltinType(a->typeId) || shaderA_ == shaderB_)) {
            return true;
        }
        // A built-in type is settled by its id, so one that gets here differs from the other type.
        if (isBuiltinType(a->typeId) || isBuiltinType(b->typeId) || a->kind != b->kind) {
            return false;
        }
        const Comparison here = {a, b, outer};
        // Taken as the same for now, since the comparison further out still finds any difference.
        // For a struct whose only field points to itself, the chain is struct, pointer, struct;
        // the third step meets the first pair again and ends there. Without this the recursion
        // would not end.
        if (here.isUnderWay()) return true;
        switch (a->kind) {
            case NUR_TYPEKIND_STRUCT:
                return sameStructs(here);
            case NUR_TYPEKIND_FUNCTION:
                return sameFunctions(here);
            case NUR_TYPEKIND_POINTER:
                return a->qualifier == b->qualifier && a->addressSpace == b->addressSpace &&
                       a->alignmentLog2 == b->alignmentLog2 && sameBases(here);
            case NUR_TYPEKIND_ARRAY:
                return arrayLengthOf(a) == arrayLengthOf(b) && sameBases(here);
            default:  // typedefs and enums are of kernels, which share nothing
                return false;
        }
    }

  private:
    // Passing the address of `here` makes this pair the `outer` of the next one.
    bool sameIds(uint32_t a, uint32_t b, const Comparison& here) const {
        return same(typeAt(shaderA_, a), typeAt(shaderB_, b), &here);
    }
    bool sameBases(const Comparison& here) const {
        return sameIds(here.a->baseTypeId, here.b->baseTypeId, here);
    }
    bool sameTexts(uint32_t a, uint32_t b) const {
        return std::strcmp(textAt(shaderA_, a), textAt(shaderB_, b)) == 0;
    }

    // A missing parameter list is the same as an empty one.
    bool sameFunctions(const Comparison& here) const {
        const NUR_IdList* a = here.a->parameters;
        const NUR_IdList* b = here.b->parameters;
        const uint32_t count = a ? a->count : 0;
        // The counts must agree before the loop, which uses one index for both lists. With a count
        // of 0 neither list is touched, so either may be null.
        if (count != (b ? b->count : 0) || !sameBases(here)) return false;
        for (uint32_t i = 0; i < count; ++i) {
            if (!sameIds(a->ids[i], b->ids[i], here)) return false;
        }
        return true;
    }

    bool sameStructs(const Comparison& here) const {
        const auto [a, b, outer] = here;
        // The exclusive or leaves the bits that only one of them has: a union never matches a
        // plain struct, nor a generated name a given one.
        if ((a->flags ^ b->flags) & (NUR_TYPEFLAG_UNION | NUR_TYPEFLAG_ANONYMOUS)) return false;
        // Of names only generated ones count; other structs are the same by their fields.
        if (a->flags & NUR_TYPEFLAG_ANONYMOUS && !sameTexts(a->nameId, b->nameId)) return false;
        const auto fieldsA = fieldsOf(a);
        const auto fieldsB = fieldsOf(b);
        if (fieldsA.size() != fieldsB.size()) return false;
        // Fields are compared in order, so the same fields in another order make another struct.
        for (size_t i = 0; i < fieldsA.size(); ++i) {
            const NUR_Symbol* fieldA = symbolAt(shaderA_, fieldsA[i]);
            const NUR_Symbol* fieldB = symbolAt(shaderB_, fieldsB[i]);
            // A field that can't be found makes the structs differ, even if it is missing on both
            // sides.
            if (!fieldA || !fieldB || !sameFields(fieldA, fieldB, here)) return false;
        }
        return true;
    }

    // The flag on either field is enough to leave the names out. Offsets count even then, and a
    // field without layout information has -1, which matches another whose offset is not given.
    // The types come last, as they may lead deep into other structs.
    bool sameFields(const NUR_Symbol* a, const NUR_Symbol* b, const Comparison& here) const {
        const bool byLocation = (a->flags | b->flags) & NUR_SYMFLAG_MATCH_BY_LOCATION;
        const int32_t offsetA = a->fieldInfo ? a->fieldInfo->offset : -1;
        const int32_t offsetB = b->fieldInfo ? b->fieldInfo->offset : -1;
        return offsetA == offsetB && (byLocation || sameTexts(a->nameId, b->nameId)) &&
               sameIds(a->typeId, b->typeId, here);
    }

    const NUR_Shader* shaderA_;
    const NUR_Shader* shaderB_;
};

}  // namespace

// Null types are never the same, not even as two nulls.
uint32_t NUR_Type_Identical(const NUR_Shader* shaderA, const NUR_Type* typeA,
                            const NUR_Shader* shaderB, const NUR_Type* typeB) {
    return TypeComparer(shaderA, shaderB).same(typeA, typeB, /*outer=*/nullptr);
}
