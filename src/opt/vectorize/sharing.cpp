/*
 * Answers from type, storage class, flags and name whether two symbols may lie in one register,
 * and changes neither. The three public questions share the small tests above them. Role and
 * component type are asked first, and only a pair that passes has its shape, name and block
 * compared. That order is needed, since the later tests use base types without asking whether they
 * are null.
 */
#include "opt/vectorize/sharing.h"

#include <string_view>

#include "nur/views.h"

using namespace tzc;

const NUR_BuiltinTypeInfo* tzc::baseTypeOf(const NUR_Shader* shader, const NUR_Symbol* symbol) {
    const NUR_Type* type = typeInsideArrays(shader, symbol->typeId);
    return type && isBuiltinType(type->typeId) ? &builtinType(type->typeId) : nullptr;
}

namespace {

bool isIoVariable(const NUR_Symbol* symbol) {
    const uint32_t storage = symbol->storageClass;
    return (symbol->kind == NUR_SYM_VARIABLE || symbol->kind == NUR_SYM_FIELD) &&
           ((storage >= NUR_STORAGE_IN && storage <= NUR_STORAGE_PATCH_OUT) ||
            storage == NUR_STORAGE_INOUT);
}

// Both must have a base type, which canComponentsMix() has to establish first.
bool haveSameComponents(const NUR_Shader* shader, const NUR_Symbol* a, const NUR_Symbol* b) {
    return baseTypeOf(shader, a)->componentTypeId == baseTypeOf(shader, b)->componentTypeId;
}

// Integers with a sign and those without may, and floats when `kindsMayMix`.
bool canComponentsMix(const NUR_Shader* shader, const NUR_Symbol* a, const NUR_Symbol* b,
                      bool kindsMayMix = false) {
    const NUR_BuiltinTypeInfo* baseA = baseTypeOf(shader, a);
    const NUR_BuiltinTypeInfo* baseB = a->typeId == b->typeId ? baseA : baseTypeOf(shader, b);
    const auto mayMix = [&](uint32_t id) {
        return id == NUR_TYPE_INT || id == NUR_TYPE_UINT || (kindsMayMix && id == NUR_TYPE_FLOAT);
    };
    // One packed type is enough to refuse the pair, even if both types are the same.
    return baseA && baseB && !((baseA->flags | baseB->flags) & NUR_BUILTIN_PACKED) &&
           (baseA->componentTypeId == baseB->componentTypeId ||
            (mayMix(baseA->componentTypeId) && mayMix(baseB->componentTypeId)));
}

// Inputs and outputs meet location by location, and so in single registers:
//
//     an array and no array    only inputs and outputs, outside of blocks
//     two arrays               only of one length
//     a matrix and a vector    only inputs and outputs
bool haveSameShape(const NUR_Shader* shader, const NUR_Symbol* a, const NUR_Symbol* b) {
    const NUR_Type* typeA = typeAt(shader, a->typeId);
    const NUR_Type* typeB = typeAt(shader, b->typeId);
    const bool isArray = typeA->kind == NUR_TYPEKIND_ARRAY;
    // Asking `a` alone is enough: areOfOneRole() has found kind and storage class equal, and
    // areOfOneBlock() still compares the membership.
    if (isArray != (typeB->kind == NUR_TYPEKIND_ARRAY))
        return isIoVariable(a) && !(a->flags & NUR_SYMFLAG_IOBLOCK_MEMBER);
    if (isArray && arrayLengthOf(typeA) != arrayLengthOf(typeB)) return false;
    return isIoVariable(a) || baseTypeOf(shader, a)->regCount == baseTypeOf(shader, b)->regCount;
}

// "light." of "light.color". The name of a packed variable, "light.color+size", says it only once.
std::string_view qualifierOf(const NUR_Shader* shader, const NUR_Symbol* symbol) {
    const std::string_view name = textAt(shader, symbol->nameId);
    // In "light.color" the last dot is at 5, so the first 6 characters remain. Without a dot,
    // rfind() gives npos, which wraps to 0 when 1 is added, and the qualifier is empty.
    return {name.data(), name.rfind('.') + 1};
}

bool areInterpolatedAlike(const NUR_Symbol* a, const NUR_Symbol* b) {
    constexpr uint32_t kFlags = NUR_IOFLAG_CENTROID | NUR_IOFLAG_SAMPLE | NUR_SYMFLAG_FLAT;
    return !((a->flags ^ b->flags) & kFlags) &&
           !((a->flags2 ^ b->flags2) & NUR_SYMFLAG2_NOPERSPECTIVE);
}

// TZC_VEC_Prepare() sets NUR_SYMFLAG_UNDEFINED to keep a register alone, so a symbol that has it
// fails here even against itself.
bool areOfOneRole(const NUR_Symbol* a, const NUR_Symbol* b) {
    return a->storageClass == b->storageClass && a->kind == b->kind &&
           !((a->flags | b->flags) & NUR_SYMFLAG_UNDEFINED);
}

bool areOfOneBlock(const NUR_Symbol* a, const NUR_Symbol* b) {
    // The first test leaves both inside blocks or both outside, so the block ids are compared only
    // where both have one.
    return !((a->flags ^ b->flags) & NUR_SYMFLAG_IOBLOCK_MEMBER) &&
           (!(a->flags & NUR_SYMFLAG_IOBLOCK_MEMBER) || a->ioBlockId == b->ioBlockId);
}

}  // namespace

bool tzc::canShareLocation(const NUR_Shader* shader, const NUR_Symbol* a, const NUR_Symbol* b) {
    return areOfOneRole(a, b) && canComponentsMix(shader, a, b) &&
           (!isIoVariable(a) || areInterpolatedAlike(a, b));
}

bool tzc::canShareRegister(const NUR_Shader* shader, const NUR_Symbol* a, const NUR_Symbol* b) {
    return areOfOneRole(a, b) && canComponentsMix(shader, a, b, /*kindsMayMix=*/true);
}

uint32_t tzcVEC_AreIoSymbolsCompatible(const NUR_Shader* shader, const NUR_Symbol* a,
                                       const NUR_Symbol* b) {
    // A signed and an unsigned vector pass canShareLocation(), but haveSameComponents() then parts
    // them. Equal type ids make both type comparisons needless.
    return a->precision == b->precision && canShareLocation(shader, a, b) &&
           (a->typeId == b->typeId ||
            (haveSameComponents(shader, a, b) && haveSameShape(shader, a, b))) &&
           (!hasName(a) || qualifierOf(shader, a) == qualifierOf(shader, b)) &&
           (!isIoVariable(a) || areOfOneBlock(a, b));
}
