#include "legacy/link/handed_over/offsets.h"

namespace tzc::tree {

namespace {

// Whether each invocation has another one. In a direction that is one item long all have 0.
bool isNumberOfInvocation(const ztSHADER* shader, const Source& source) {
    const ztATTRIBUTE* input = attributesOf(shader).at(source.number());
    const uint32_t component = sl::componentAt(source.swizzle, 0);
    if (!input || source.isIndexed()) return false;
    return sl::isBuiltin(input, ztBUILTIN_GLOBAL_ID) ||
           (sl::isBuiltin(input, ztBUILTIN_LOCAL_ID) && component < 3 &&
            shader->layout.compute.localSize[component] != 1);
}

// Bytes and halves may lie at any place.
bool isOfWords(const Inst& access) {
    return access.target.format <= ztSL_UINT && !access.target.packedCount;
}

}  // namespace

Offsets::Kind Offsets::kindOf(const Source& source, uint32_t positions) const {
    if (source.hasModifier()) return kOther;
    if (source.kind == ztSL_KIND_ATTRIBUTE)
        return isNumberOfInvocation(shader_, source) ? kPlain : kOther;
    const uint32_t temp = source.number() + source.offset();
    if (!source.isTemp() || source.isIndexed() || temp >= held_.size()) return kOther;
    const uint32_t read = sl::componentsRead(source.swizzle, positions);
    if (held_[temp].callCount != callCount_) return kOther;  // a function may have changed it
    // All that is read must be of one kind.
    const auto& got = held_[temp].got;
    const uint32_t other = read & got[kOther], plain = read & got[kPlain],
                   inWords = read & got[kInWords];
    if (plain == read && !inWords && !other) return kPlain;
    return inWords == read && !plain && !other ? kInWords : kOther;
}

// Whether a sum with it grows from one invocation to the next as the number does: it is the same
// for all, such as an address or the place in a structure. So is the argument of a kernel, whose
// temp nothing has written yet: the code that does stands behind the body.
bool Offsets::keepsKind(const Source& added) const {
    if (!added.isTemp()) return added.isConstant() || added.isUniform();
    const uint32_t temp = added.number() + added.offset();
    return !added.isIndexed() && temp < held_.size() && !held_[temp].isWritten();
}

// Twice a number may still become one of words.
Offsets::Kind Offsets::kindOfProduct(Kind kind, uint32_t factor) {
    if (kind == kPlain && factor % 4 == 0) return kInWords;
    return kind == kPlain && factor % 2 == 0 ? kOther : kind;
}

Offsets::Kind Offsets::kindComputed(const Inst& inst) const {
    const Source first = sl::sourceOf(inst, 0), second = sl::sourceOf(inst, 1);
    const uint32_t positions = inst.target.enable;
    const Kind kind = kindOf(first, positions);
    switch (inst.opcode) {
        case ztSL_MOV:
            return kind;
        case ztSL_ADD:
            if (kind) return keepsKind(second) ? kind : kOther;
            return keepsKind(first) ? kindOf(second, positions) : kOther;
        case ztSL_MUL:
            return second.isConstant() ? kindOfProduct(kind, second.bits()) : kOther;
        case ztSL_LSHIFT:
            return second.isConstant() ? kindOfProduct(kind, 1u << second.bits() % 32) : kOther;
        default:
            return kOther;
    }
}

void Offsets::checkAccess(const Inst& access) {
    const Source address = sl::sourceOf(access, 0), second = sl::sourceOf(access, 1);
    if (kindOf(address, ztSL_ENABLE_X) == kPlain ||
        (takesOffset(access) && kindOf(second, ztSL_ENABLE_X) == kPlain))
        TZC_WARN_ONCE(handed_, Doubt::kAccess,
                      "%s in the %s shader takes the number of an invocation for a place in bytes, "
                      "and a word has 4",
                      nameOf(access), sl::stageName(shader_));
    const uint32_t temp = access.target.index;
    if (access.opcode == ztSL_STORE1 && address.isUniform() && second.isTemp() &&
        second.number() != temp && temp < held_.size() && held_[temp].isWritten() &&
        kindOf(second, ztSL_ENABLE_X) == kInWords)
        TZC_WARN_ONCE(handed_, Doubt::kAccess,
                      "STORE1 in the %s shader stores its second source, temp %u, and not temp %u: "
                      "STORE takes a place there",
                      sl::stageName(shader_), second.number(), temp);
}

void Offsets::note(const Inst& inst) {
    if (!held_.size()) return;
    if (inst.opcode == ztSL_CALL) ++callCount_;
    if (takesAddress(inst) && isOfWords(inst)) checkAccess(inst);
    const sl::Role role = sl::roleOf(inst);
    if (role != sl::Role::Written && role != sl::Role::Updated) return;
    const sl::Target target = sl::targetOf(inst);
    const uint32_t temp = target.number() + target.offset();
    if (temp >= held_.size()) return;
    Held& held = held_[temp];
    const Kind kind = kindComputed(inst);
    if (held.callCount != callCount_) held = {.got = {}, .callCount = callCount_};
    held.got[kind] |= target.enable;
}

}  // namespace tzc::tree
