// What can be said of an instruction from its own record, and from those beside it: groups that are
// not whole, instructions of another stage, and results that nobody can want.
//
// What its sources name is checked in sources.cpp, and the kind of its numbers in unconverted.cpp.
#include <bit>

#include "legacy/link/handed_over/checks.h"
#include "nur/type/table.h"

namespace tzc::tree {

// ---------------------------------------------------------------- groups

namespace {

// The partner text must end in "before" or "behind", since it is set into "has no ... it":
// "BITRANGE before" gives "has no BITRANGE before it".
ztSTATUS refuseAlone(const ztSHADER* shader, const Inst& inst, const char* partner) {
    return TZC_REFUSE(ztSTATUS_INVALID_DATA, "%s in the %s shader has no %s it", nameOf(inst),
                      sl::stageName(shader), partner);
}
// Called with the final instruction of a group, when nothing more can join it. A texture modifier
// is refused there even behind other modifiers, for the load that they all wait for did not come.
// The others are refused only as a group of one.
ztSTATUS checkEndOfGroup(const ztSHADER* shader, const Inst& last, bool isAlone) {
    if (sl::hasFlag(last, sl::kTextureModifier))
        return refuseAlone(shader, last, "texture load behind");
    if (isAlone && last.opcode == ztSL_BITRANGE)
        return refuseAlone(shader, last, "BITEXTRACT or BITINSERT behind");
    if (isAlone && (last.opcode == ztSL_CMAD || last.opcode == ztSL_CMADCJ))
        return refuseAlone(shader, last, "second one behind");
    return ztSTATUS_OK;
}

// Compares the numbers of temps and not their components, so a read of t1.y counts even if the
// first one wrote t1.x alone. That errs towards silence: isLostSelect() then takes the second one
// for a user of the first.
bool readsTargetOf(const Inst& first, const Inst& second) {
    return std::ranges::any_of(sl::tempsOf(second), [&](const sl::TempUse& use) {
        return use.isRead() && use.temp == sl::targetOf(first).number();
    });
}

// Two that look like a select, and test against a value. So the second one undoes the first.
bool isLostSelect(const Inst& first, const Inst& second) {
    // Has a value only once ztSL_InvertCondition() has succeeded, so the comparison with it must
    // stay behind that call in the chain.
    uint32_t inverse;
    // Conditions from ztSL_COND_NZ on test against 0 and can make a real select, so only those
    // below it count. An example is SET.LT t1, t2, t3 with SET.GE t1, t2, t4 behind it. The second
    // sources may differ, as the front end took them for the two values to choose from, and are
    // not compared.
    return (first.opcode == ztSL_SET || first.opcode == ztSL_CMP) &&
           second.opcode == first.opcode && first.target.condition < ztSL_COND_NZ &&
           ztSL_InvertCondition(first.target.condition, &inverse) &&
           second.target.condition == inverse && second.target.index == first.target.index &&
           second.target.enable == first.target.enable &&
           !std::memcmp(&first.source[0], &second.source[0], sizeof first.source[0]) &&
           !readsTargetOf(first, second);
}

}  // namespace

// Some mean something only side by side.
ztSTATUS checkGroups(const ztSHADER* shader) {
    // The scanner tells whether an instruction belongs to the group of the one before, and has to
    // be shown the code in its order.
    sl::GroupScanner scanner;
    // Each of these keeps the last instruction of its kind that was found. They are told of after
    // the walk, so that a shader gets one warning of each kind, and none if a group is refused.
    const Inst *last = nullptr, *half = nullptr, *uneven = nullptr, *bare = nullptr;
    const Inst *lost = nullptr, *sampler = nullptr;
    // For BITRANGE and a BITEXTRACT behind it this is true at the first and false at the second,
    // so endGroup() finds a pair and accepts it.
    bool isAlone = false;  // the last one, so far
    // Runs when the next group begins, and once more behind the code. Without a last instruction,
    // as at the first one or in code of nothing but NOPs, there is no group to end.
    const auto endGroup = [&] {
        if (!last) return ztSTATUS_OK;
        if (isAlone && isHalfOfSelect(*last)) half = last;
        if (isAlone && last->opcode == ztSL_IMAGE_SAMPLER) sampler = last;
        return checkEndOfGroup(shader, *last, isAlone);
    };
    for (const Inst& inst : codeOf(shader)) {
        // Skipped before the scanner sees it, so a NOP between two halves does not part them.
        if (inst.opcode == ztSL_NOP) continue;
        const bool continues = scanner.continues(inst);
        if (!continues) {
            // Comes before the tests of the new instruction, so that of two broken groups the
            // earlier one is named.
            TZC_TRY(endGroup());
            // These two need a BITRANGE, and one that begins a group of its own has none.
            if (inst.opcode == ztSL_BITEXTRACT || inst.opcode == ztSL_BITINSERT)
                return refuseAlone(shader, inst, "BITRANGE before");
            // Looked for only where a new group begins: two that the scanner has joined are a
            // proper select.
            if (last && isLostSelect(*last, inst)) lost = &inst;
        } else if (isHalfOfSelect(inst) != isHalfOfSelect(*last)) {
            // Reading *last in these branches relies on the scanner never letting the first
            // instruction continue a group.
            bare = &inst;
        } else if (isHalfOfSelect(inst) && inst.target.enable != last->target.enable) {
            uneven = &inst;
        }
        isAlone = !continues;
        last = &inst;
    }
    // No instruction follows the last group, so the loop has not checked it.
    TZC_TRY(endGroup());
    if (half)
        TZC_WARN(
            ztSTATUS_INVALID_DATA,
            "%s in the %s shader tests its first source alone, and the second one counts only in a "
            "pair",
            nameOf(*half), sl::stageName(shader));
    if (uneven)
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "the two %s of a select in the %s shader enable different components",
                 nameOf(*uneven), sl::stageName(shader));
    if (bare)
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "one of the two %s of a select in the %s shader has no value", nameOf(*bare),
                 sl::stageName(shader));
    if (lost)
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "%s in the %s shader undoes the one before it: a select tests against zero",
                 nameOf(*lost), sl::stageName(shader));
    if (sampler)
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "%s in the %s shader has no image access right behind it, and its sampler is lost",
                 nameOf(*sampler), sl::stageName(shader));
    return ztSTATUS_OK;
}

// Looks for an earlier jump, with or without a condition, that leads past the instruction. A jump
// at 3 to 7 may skip 5, but not 7 itself, where it lands. Each call walks the code from its start,
// so ask this last.
bool mayBeSkipped(const ztSHADER* shader, const Inst& inst) {
    const uint32_t index = indexOf(shader, inst);
    return std::ranges::any_of(codeOf(shader).first(index), [index](const Inst& jump) {
        return sl::isJump(jump) && jump.target.index > index;
    });
}

// ---------------------------------------------------------------- places

namespace {

// Which stages have the instruction; null when the shader is one of them, or when all have it.
const char* othersWith(const ztSHADER* shader, const Inst& inst) {
    // The text carries its verb, as checkPlace() sets it between "and only" and "it": "only
    // geometry has it". A new text must fit there too.
    const uint32_t type = shader->type;
    const bool isControl = type == ztSHADER_TYPE_TCS;
    const bool isGeometry = type == ztSHADER_TYPE_GEOMETRY;
    switch (inst.opcode) {
        case ztSL_EMIT_VERTEX:
        case ztSL_END_PRIMITIVE:
            return isGeometry ? nullptr : "geometry has";
        case ztSL_ATTR_ST:
            return isControl ? nullptr : "tessellation control has";
        case ztSL_ATTR_LD:
            return isControl || isGeometry || type == ztSHADER_TYPE_TES
                       ? nullptr
                       : "tessellation and geometry have";
        case ztSL_KILL:
            return type == ztSHADER_TYPE_FRAGMENT ? nullptr : "fragment has";
        case ztSL_LOAD_L:
        case ztSL_STORE_L:
            return isOfWorkGroup(shader) ? nullptr : "work groups have";
        default:
            return nullptr;
    }
}

// A block of shared variables lies where the chip has room, and the link chooses the instructions.
bool lacksLocalMemory(const ztSHADER* shader, const Inst& inst) {
    // Other instructions need no local memory, so the capabilities matter for these two alone.
    if (inst.opcode != ztSL_LOAD_L && inst.opcode != ztSL_STORE_L) return false;
    const bool hasSome = ztGetHWCaps()->localMemorySize && (chipHas(TZC_HW_COMPUTE_GROUP_STATE) ||
                                                            chipHas(TZC_HW_COMPUTE_GROUP_HINT));
    // One shared block in the shader is enough to let both instructions pass, whatever the chip
    // has.
    return !hasSome && !storageBlocksOf(shader).find(isShared);
}

}  // namespace

// checkCode() brings only instructions that read memory or have a side effect. An opcode that is
// added to othersWith() without one of these flags would not be checked from there.
ztSTATUS checkPlace(const ztSHADER* shader, const Inst& inst) {
    if ((inst.opcode == ztSL_CALL || inst.opcode == ztSL_RET) && inst.target.condition &&
        linkLevel() != ztNURCG_LEGACY)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader has a condition, which a JMP must test before it",
                          nameOf(inst), sl::stageName(shader));
    // The stage is checked before the memory, so a STORE_L in a fragment shader is refused for its
    // stage, whatever the chip has.
    if (const char* others = othersWith(shader, inst))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA, "%s stands in the %s shader, and only %s it",
                          nameOf(inst), sl::stageName(shader), others);
    if (lacksLocalMemory(shader, inst))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s stands in the %s shader, and the chip has no local memory: a block "
                          "with ztBLOCK_FLAG_SHARED_VARIABLES needs none",
                          nameOf(inst), sl::stageName(shader));
    return sl::namesVertex(inst) ? checkVertex(shader, inst) : ztSTATUS_OK;
}

// A float has the bits of a large integer, and all that follows would go over so many temps.
ztSTATUS checkCopy(const ztSHADER* shader, const Inst& copy) {
    // The size in bytes. If it is no constant, it is unknown here and the COPY passes.
    const Source bytes = sl::sourceOf(copy, 1);
    // The product is made in 64 bits, so that a large number of temps cannot wrap around and look
    // small. The float 16.0 has the bits 0x41800000, which would be 1098907648 bytes.
    const auto fitsInto = [&](uint64_t temps) { return bytes.bits() <= temps * kRegisterBytes; };
    // The size is refused only if it exceeds both counts of temps.
    if (!bytes.isConstant() || fitsInto(shader->tempRegCount) ||
        fitsInto(ztSHADER_GetTempCount(shader)))
        return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "COPY in the %s shader takes %u bytes, more than all temps have: the second "
                      "source is an integer",
                      sl::stageName(shader), bytes.bits());
}

void warnOfLoneBarrier(HandedOver& handed) {
    const ztSHADER* shader = handed.shader;
    // Invocations of a work group wait for each other, and so do those of tessellation control
    // that share a patch.
    if (isOfWorkGroup(shader) || shader->type == ztSHADER_TYPE_TCS) return;
    TZC_WARN_ONCE(handed, Doubt::kWrongStage, "BARRIER in the %s shader has nobody to wait for",
                  sl::stageName(shader));
}

// A plain texture load is no such thing: without neighbours it takes the first level.
void warnOfNoNeighbours(HandedOver& handed, const Inst& derivative) {
    // TEXLODQ is left out of the plain loads, because the level that it asks for comes from the
    // neighbours themselves.
    const bool isPlainLoad =
        sl::hasFlag(derivative, sl::kTextureLoad) && derivative.opcode != ztSL_TEXLODQ;
    if (handed.shader->type == ztSHADER_TYPE_FRAGMENT || isPlainLoad) return;
    TZC_WARN_ONCE(handed, Doubt::kWrongStage,
                  "%s in the %s shader compares neighbours, which only fragments have",
                  nameOf(derivative), sl::stageName(handed.shader));
}

// It is 0, and a smoothstep over it divides by that.
void warnOfEvenDerivative(HandedOver& handed, const Inst& derivative) {
    const Source source = sl::sourceOf(derivative, 0);
    // Stays null for a source that is no uniform, and then there is nothing to tell.
    const ztUNIFORM* uniform =
        source.isUniform() ? sl::uniformByNumber(handed.shader, source.number()) : nullptr;
    // The result of a texture load changes with its coordinate, so a uniform among its sources
    // does not make it even.
    if (!uniform || sl::hasFlag(derivative, sl::kTextureLoad)) return;
    TZC_WARN_ONCE(handed, Doubt::kWrongStage,
                  "%s in the %s shader is always 0: the uniform '%s' is the same for all fragments",
                  nameOf(derivative), sl::stageName(handed.shader), uniform->name);
}

// ---------------------------------------------------------------- what nobody can want

void warnOfCondition(HandedOver& handed, const Inst& inst) {
    // Instructions that test a condition and those that cannot are two separate cases, and the
    // first returns before the second.
    const bool hasCondition = inst.target.condition != ztSL_ALWAYS;
    if (compares(inst)) {
        // A front end may have dropped the test, or taken a function that has no place for it.
        if (!hasCondition && inst.source[0].kind != ztSL_KIND_NONE)
            TZC_WARN_ONCE(handed, Doubt::kNoCondition,
                          "%s in the %s shader has sources, and no condition to test them with",
                          nameOf(inst), sl::stageName(handed.shader));
        // Of a SET or CMP checkGroups() tells.
        const Source second = sl::sourceOf(inst, 1);
        // JMP.NZ with the sources t1 and t2 ignores t2, and is told of. With t1 and the constant 0
        // it says what it does anyway, and passes. In a SET or CMP the second source may be the
        // value of a select.
        if (inst.target.condition >= ztSL_COND_NZ && second.kind != ztSL_KIND_NONE &&
            !(second.isConstant() && !second.longBits()) && inst.opcode != ztSL_SET &&
            inst.opcode != ztSL_CMP)
            TZC_WARN_ONCE(handed, Doubt::kSpareSource,
                          "%s in the %s shader has two sources, and its condition tests the first "
                          "against 0",
                          nameOf(inst), sl::stageName(handed.shader));
        return;
    }
    // A CALL or RET with one is refused, or means it to the legacy generator.
    if (hasCondition && inst.opcode != ztSL_CALL && inst.opcode != ztSL_RET)
        TZC_WARN_ONCE(handed, Doubt::kUntestedCondition,
                      "%s in the %s shader has a condition, which only JMP, KILL, SET and CMP test",
                      nameOf(inst), sl::stageName(handed.shader));
}

// Called for instructions that enable no component, so what is left to decide is whether that can
// be meant.
void warnOfNoTarget(HandedOver& handed, const Inst& inst) {
    // Of a store, the enabled components are those that go to memory. Stores are listed by opcode,
    // since the test below is about results in temps: a new store has to be added here.
    const bool stores = inst.opcode == ztSL_STORE || inst.opcode == ztSL_STORE1 ||
                        inst.opcode == ztSL_STORE_L || inst.opcode == ztSL_IMAGE_WR ||
                        inst.opcode == ztSL_IMAGE_WR_3D;
    // An atomic operation may be there for its effect alone.
    const bool isForResult =
        sl::roleOf(inst) == sl::Role::Written && !sl::hasFlag(inst, sl::kSideEffect);
    if (stores || isForResult)
        TZC_WARN_ONCE(handed, Doubt::kNoTarget,
                      "%s in the %s shader writes nothing: it enables no component", nameOf(inst),
                      sl::stageName(handed.shader));
}

namespace {

// Reached only with a constant number of bits in the second source. The first source, where the
// range begins, may still be a temp, and then its end is unknown.
void warnOfRange(HandedOver& handed, const Inst& range) {
    const Source first = sl::sourceOf(range, 0);
    // Added in 64 bits, lest a huge first bit wrap around and pass. From bit 24, 8 bits end at 32
    // and fit; from bit 28 they end at 36, which is told.
    const uint64_t end = uint64_t{first.bits()} + sl::sourceOf(range, 1).bits();
    if (first.isConstant() && end > 32)
        TZC_WARN_ONCE(handed, Doubt::kOddConstant,
                      "BITRANGE in the %s shader names the bits up to %u of a word",
                      sl::stageName(handed.shader), static_cast<uint32_t>(end));
}

}  // namespace

// Nobody says what a division by 0 gives, or a shift by more bits than there are. Kernels may shift
// by any number, of which only some bits count.
void warnOfConstant(HandedOver& handed, const Inst& inst) {
    // The caller has made sure that the second source is a constant. What it means depends on the
    // opcode: a number of bits, a format, a divisor or a distance to shift.
    const Source source = sl::sourceOf(inst, 1);
    if (inst.opcode == ztSL_BITRANGE) return warnOfRange(handed, inst);
    // Here the constant is the number of a format. Normalized formats pass in kernels alone.
    if (inst.opcode == ztSL_CONV &&
        (source.bits() >= ztSL_INVALID_FORMAT ||
         (isNormalized(source.bits()) && handed.shader->type != ztSHADER_TYPE_CL)))
        TZC_WARN_ONCE(handed, Doubt::kOddConstant,
                      "CONV in the %s shader names the format %u of its source, which is none",
                      sl::stageName(handed.shader), source.bits());
    // What follows is for integers only. A float divided by 0 gives an infinity or a NaN, and is
    // nothing to warn of.
    if (sl::isFloat(inst.target.format) || sl::isFloat(source.format)) return;
    const bool isDivision = inst.opcode == ztSL_DIV || inst.opcode == ztSL_MOD;
    const bool isShift = inst.opcode == ztSL_LSHIFT || inst.opcode == ztSL_RSHIFT;
    // A shift by 32 is told of and one by 31 is not. -1 counts as a very large number here, and
    // the message shows it as -1 again. Targets of 64 bits are left out, whatever the distance.
    const bool isTooLong = isShift && source.longBits() >= 32 && !sl::isLong(inst.target.format) &&
                           handed.shader->type != ztSHADER_TYPE_CL;
    // Looks at all 64 bits of the divisor: 0x100000000 has a low word of 0, and is not 0.
    const bool isUndefined = isTooLong || (isDivision && !source.longBits());
    // A front end may put a test for 0 around the division, which shows as a jump past it. The
    // search walks the code, so it comes after the cheap tests.
    if (isUndefined && !mayBeSkipped(handed.shader, inst))
        TZC_WARN_ONCE(handed, Doubt::kOddConstant, "%s in the %s shader %s %d", nameOf(inst),
                      sl::stageName(handed.shader),
                      isShift ? "shifts a word by" : "divides integers by",
                      static_cast<int32_t>(source.bits()));
}

namespace {

// One that only reads may do so with a zero for both.
void warnOfExpectedValue(HandedOver& handed, const Inst& exchange) {
    // A constant has the same value in x and y, so any but 0 is told of. Of a temp the swizzle
    // decides: xyxx picks two components, and xxxx the same one twice.
    const Source values = sl::sourceOf(exchange, 1);
    const bool isSame = values.isConstant() ? values.longBits() != 0
                                            : sl::componentAt(values.swizzle, 0) ==
                                                  sl::componentAt(values.swizzle, 1);
    if (!isSame) return;
    TZC_WARN_ONCE(handed, Doubt::kExpectedValue,
                  "%s in the %s shader expects the value that it writes: the second source has one "
                  "in x and the other in y",
                  nameOf(exchange), sl::stageName(handed.shader));
}

}  // namespace

// At most one warning comes from each instruction, that of the first branch that fits. So a
// compare and exchange has its values looked at only if its target is in order.
void warnOfAtomic(HandedOver& handed, const Inst& atomic) {
    const uint32_t format = atomic.target.format;
    // No component at all is not a single bit either, and must be let through: the result is then
    // unwanted, and the effect remains.
    if (!std::has_single_bit(uint32_t{atomic.target.enable}) && atomic.target.enable)
        TZC_WARN_ONCE(handed, Doubt::kSpareComponent,
                      "%s in the %s shader writes several components, and gives one",
                      nameOf(atomic), sl::stageName(handed.shader));
    else if (format >= ztSL_INT8 && format <= ztSL_UINT16)
        TZC_WARN_ONCE(handed, Doubt::kNumbers,
                      "%s in the %s shader has a target of less than 32 bits: it takes words",
                      nameOf(atomic), sl::stageName(handed.shader));
    else if (sl::isFloat(format) && atomic.opcode != ztSL_ATOMXCHG && chipHas(TZC_HW_INTEGER))
        TZC_WARN_ONCE(handed, Doubt::kNumbers,
                      "%s in the %s shader has a target of floats: it takes integers, and of "
                      "floats only ATOMXCHG is sure",
                      nameOf(atomic), sl::stageName(handed.shader));
    else if (atomic.opcode == ztSL_ATOMCMPXCHG)
        warnOfExpectedValue(handed, atomic);
}

// The caller has found a second source on an opcode that counts one. Only the opcodes listed here
// are told of; a CONV, for one, names a format in its second source.
void warnOfSpareSource(HandedOver& handed, const Inst& inst) {
    if (inst.opcode == ztSL_MOV || inst.opcode == ztSL_I2F || inst.opcode == ztSL_F2I ||
        isOfFloatsAlone(inst))
        TZC_WARN_ONCE(handed, Doubt::kSpareSource,
                      "%s in the %s shader has two sources, and reads one", nameOf(inst),
                      sl::stageName(handed.shader));
}

// The opcode may be missing.
void warnOfNop(HandedOver& handed, const Inst& nop) {
    // checkCode() shows a NOP to no other check, so this is the one place where its forgotten
    // sources are noticed.
    if (nop.source[0].kind != ztSL_KIND_NONE)
        TZC_WARN_ONCE(handed, Doubt::kSpareSource,
                      "NOP in the %s shader has a source, and does nothing",
                      sl::stageName(handed.shader));
}

void warnOfCross(HandedOver& handed, const Inst& cross) {
    // Any choice among x, y and z is fine, and w alone or beside them is told of.
    if (cross.target.enable & ztSL_ENABLE_W)
        TZC_WARN_ONCE(handed, Doubt::kSpareComponent,
                      "CROSS in the %s shader writes w, and gives x, y and z",
                      sl::stageName(handed.shader));
}

}  // namespace tzc::tree
