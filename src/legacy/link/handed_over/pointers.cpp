/*
 * Finds memory accesses whose address lies in a temp component that got numbers and nothing that
 * may be an address. After prepare, note takes the instructions in order and adds bits to the
 * masks in held_, which are not cleared again, while accesses through temps are queued in
 * accesses_. They are judged in warn, after the walk, because a write further on, as in a loop,
 * can still give the temp an address. Constants, inputs and a STORE of its own address are
 * reported at once. A value in doubt counts as an address, which keeps a warning back.
 */
#include "legacy/link/handed_over/pointers.h"

namespace tzc::tree {

ztSTATUS Pointers::prepare() {
    // Otherwise held_ stays empty, so that note returns at once and warn has no accesses to judge.
    const bool hasMemory = isKernel_ || shader_->uniformBlockCount || shader_->storageBlockCount;
    return hasMemory ? held_.grow(shader_->tempRegCount) : ztSTATUS_OK;
}

bool Pointers::mayHoldAddress(const Inst& inst, const Source& source) const {
    switch (source.kind) {
        case ztSL_KIND_NONE:
        case ztSL_KIND_CONSTANT:
        case ztSL_KIND_ATTRIBUTE:
            return false;
        case ztSL_KIND_UNIFORM:
            // A uniform that is not found gives kAny and so may hold an address.
            return numbersOf(sl::uniformByNumber(shader_, source.number())) != Numbers::kFloats;
        case ztSL_KIND_TEMP:
            break;
        default:
            return true;
    }
    const uint32_t temp = source.number() + source.offset();
    if (source.isIndexed() || temp >= held_.size()) return true;
    const uint32_t read = sl::componentsRead(source.swizzle, sl::positionsRead(inst));
    const Held& held = held_[temp];
    // Nobody shifts an address from memory, and what lies behind an address is a place.
    const bool isNumber = inst.opcode == ztSL_RSHIFT || takesAddress(inst);
    const uint32_t addresses = held.addresses | (isNumber ? 0 : held.loaded);
    // A component without a noted number counts as a possible address: if .xy is read and x alone
    // got one, 3 & ~1 leaves 2.
    return addresses & read || read & ~held.numbers;
}

// No address is a multiple of another one, or has its last bits alone.
static bool makesNumber(const Inst& inst) {
    // A mask of 0xfffffff0 merely aligns an address, so its result may still be one.
    constexpr uint32_t kLastBits = 0xffff;
    const Source mask = sl::sourceOf(inst, 1);
    return inst.opcode == ztSL_MUL ||
           (inst.opcode == ztSL_AND_BITWISE && mask.isConstant() && mask.bits() <= kLastBits);
}

// Needs a source that mayHoldAddress has just refused: that proves the index into held_ to be in
// range. Loaded components, which an RSHIFT can bring here, are left out, or the next write to the
// temp would set isLost_.
void Pointers::trust(const Inst& inst, const Source& source) {
    if (!source.isTemp()) return;
    Held& held = held_[source.number() + source.offset()];
    held.trusted |=
        sl::componentsRead(source.swizzle, sl::positionsRead(inst)) & ~uint32_t{held.loaded};
}

// What is loaded is noted by itself, but a kernel may well keep its pointers in memory.
bool Pointers::mayBeAddress(const Inst& inst) {
    if (sl::hasFlag(inst, sl::kReadsMemory | sl::kTextureLoad | sl::kAtomic)) return isKernel_;
    if (sl::hasFlag(inst, sl::kImageAccess)) return true;
    // Comes before the sources are looked at: the result is a number whatever they turn out to
    // hold, so they need not be trusted.
    if (makesNumber(inst)) return false;
    const Source first = sl::sourceOf(inst, 0), second = sl::sourceOf(inst, 1);
    if (isKernel_ && first.isConstant() && !first.bits()) return true;  // a null pointer
    if (mayHoldAddress(inst, first) || mayHoldAddress(inst, second)) return true;
    trust(inst, first);
    trust(inst, second);
    return false;
}

ztSTATUS Pointers::noteAddress(const Inst& access) {
    // The sum of both sources counts, in either order.
    if (takesOffset(access) && mayHoldAddress(access, sl::sourceOf(access, 1))) return ztSTATUS_OK;
    const Source address = sl::sourceOf(access, 0);
    if (address.isConstant())
        TZC_WARN_ONCE(handed_, Doubt::kAccess,
                      "%s in the %s shader takes the constant %u for an address", nameOf(access),
                      sl::stageName(shader_), address.bits());
    // A kernel may have lost an input that its code still names.
    const ztATTRIBUTE* input =
        address.kind == ztSL_KIND_ATTRIBUTE ? attributesOf(shader_).at(address.number()) : nullptr;
    if (input)
        TZC_WARN_ONCE(handed_, Doubt::kAccess,
                      "%s in the %s shader takes the input '%s' for an address", nameOf(access),
                      sl::stageName(shader_), sl::shownName(input));
    if (access.opcode == ztSL_STORE && address.isTemp() && !address.isIndexed() &&
        address.number() == access.target.index &&
        access.target.enable == 1u << sl::componentAt(address.swizzle, 0))
        TZC_WARN_ONCE(handed_, Doubt::kAccess,
                      "STORE in the %s shader stores its own address: the value is its target, and "
                      "the second source that of STORE1",
                      sl::stageName(shader_));
    if (!address.isTemp() || address.isIndexed()) return ztSTATUS_OK;
    const uint32_t temp = address.number() + address.offset();
    // The address of the atomic is the sum that this LOAD names.
    const bool isGroup = last_ && last_->opcode == ztSL_LOAD && sl::hasFlag(access, sl::kAtomic) &&
                         sl::targetOf(*last_).number() == temp;
    // warn indexes held_ without a check, so a temp out of range must not be queued.
    if (isGroup || temp >= held_.size()) return ztSTATUS_OK;
    return accesses_.push({&access, temp, uint8_t(1u << sl::componentAt(address.swizzle, 0))});
}

ztSTATUS Pointers::note(const Inst& inst) {
    if (!held_.size()) return ztSTATUS_OK;
    const bool isLocal = inst.opcode == ztSL_LOAD_L || inst.opcode == ztSL_STORE_L;
    // Must precede the update of last_, which still has to name the instruction before this one,
    // and the noting of what this one writes.
    if (takesAddress(inst) && !isLocal) TZC_TRY(noteAddress(inst));
    last_ = &inst;
    for (const sl::TempUse& use : sl::tempsOf(inst)) {
        if (!use.isWritten()) continue;
        const bool isAddress = mayBeAddress(inst);
        const bool isLoaded = inst.opcode == ztSL_LOAD && !sl::isFloat(inst.target.format);
        const uint32_t first = use.temp + use.offset;
        isLost_ |= isAddress && use.isIndexed;
        for (uint32_t temp = first; temp < std::min(first + use.count, held_.size()); ++temp) {
            Held& held = held_[temp];
            (isAddress ? held.addresses : held.numbers) |= use.components;
            if (isLoaded) held.loaded |= use.components;
            // If ADD t2, t1, 4 made t2 a number and t1 gets an address later, t2 may hold one too,
            // and the masks no longer tell.
            isLost_ |= ((held.addresses | held.loaded) & held.trusted) != 0;
        }
    }
    return ztSTATUS_OK;
}

void Pointers::warn() const {
    for (const auto& [inst, temp, component] : accesses_) {
        const Held& held = held_[temp];
        // One lost address silences all queued accesses. A component with both bits passes, as
        // does one that no noted instruction wrote.
        if (isLost_ || held.addresses & component || !(held.numbers & component)) continue;
        if (held.loaded & component && !sl::hasFlag(*inst, sl::kAtomic)) continue;
        TZC_WARN_ONCE(
            handed_, Doubt::kAccess,
            "%s in the %s shader takes temp %u for an address, and it has %s", nameOf(*inst),
            sl::stageName(shader_), temp,
            held.loaded & component
                ? "what a LOAD gave: only right in front of it does a LOAD name the address"
                : "that of no block or pointer");
    }
}

}  // namespace tzc::tree
