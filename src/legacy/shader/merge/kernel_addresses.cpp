/*
 * Recognises by their instructions the places where code works out an address in private memory,
 * and tells whether a temp can be relied on for a base address. The search for places starts at
 * each read of the private address uniform and walks back through straight code to the product
 * that is added to it. The check of a temp looks instead at whatever may write it: arguments,
 * variables and instructions. For both, a negative answer is a normal result, an empty list or
 * false, and the status tells only of failures.
 */
#include "legacy/shader/merge/kernel_addresses.h"

#include "legacy/shader/code/builder.h"
#include "legacy/shader/temps.h"

namespace tzc::sl {

namespace {

// An indexed write counts for whichever temp is asked about, as it may land there. Otherwise one
// unsigned comparison tests both ends of the range: for a use of two temps from t5 on, t4 gives
// 0xffffffff, which is not below 2.
bool writes(const ztSL_INSTRUCTION& inst, uint32_t temp, uint32_t components = ztSL_ENABLE_XYZW) {
    return std::ranges::any_of(tempsOf(inst), [&](const TempUse& use) {
        return use.isWritten() && use.components & components &&
               (use.isIndexed || temp - use.temp - use.offset < use.count);
    });
}

// A call ends the run too, as the callee may write the temp that is being traced.
bool endsRun(const ztSL_INSTRUCTION& inst) {
    return isJump(inst) || inst.opcode == ztSL_CALL || inst.opcode == ztSL_RET;
}

// Which source the instruction multiplies by the size of a part, or kNoPosition.
uint32_t findNumber(const ztSL_INSTRUCTION& inst, uint32_t size) {
    const auto isFactor = [&](uint32_t which, uint32_t bits) {
        const Source source = sourceOf(inst, which);
        return source.isConstant() && source.bits() == bits;
    };
    // With a size of 16, a shift left by 4 gives the same product; a size of 24 has only the MUL
    // form. A shift has its factor in source 1 alone, a MUL in either.
    const bool isShift = inst.opcode == ztSL_LSHIFT && std::has_single_bit(size);
    if (isShift && isFactor(1, std::countr_zero(size))) return 0;
    if (inst.opcode != ztSL_MUL) return kNoPosition;
    return isFactor(1, size) ? 0 : isFactor(0, size) ? 1 : kNoPosition;
}

// The instruction that gives a source of this one its value, if no jump leads between the two.
uint32_t findWriter(const ztSHADER* program, const Scratch<bool>& isEntered, uint32_t index,
                    uint32_t which) {
    const Source source = sourceOf(program->code[index], which);
    // A modifier would change the product on its way into the sum, and an indexed source does not
    // say which temp it reads.
    if (!source.isTemp() || source.isIndexed() || source.hasModifier()) return kNoPosition;
    const uint32_t components = componentsRead(source.swizzle, positionsRead(program->code[index]));
    // An entered instruction may itself be the writer, but the walk goes no higher, since another
    // path could bring another value.
    while (index > 0 && !isEntered[index] && !endsRun(program->code[index - 1]))
        if (writes(program->code[--index], source.number(), components)) return index;
    return kNoPosition;
}

}  // namespace

bool readsKind(const ztSHADER* program, const Source& source, uint32_t kind) {
    const ztUNIFORM* uniform =
        source.isUniform() ? uniformByNumber(program, source.number()) : nullptr;
    return uniform && kindOf(uniform) == kind;
}

ztSTATUS findPrivatePlaces(const ztSHADER* program, Scratch<PrivatePlace>& found) {
    const std::span code = codeOf(program);
    Scratch<bool> isEntered;
    TZC_TRY(isEntered.grow(code.size()));
    const auto enter = [&](uint32_t target) {
        // A target may lie just behind the last instruction, where there is nothing to mark.
        if (target < code.size()) isEntered[target] = true;
    };
    for (const ztSL_INSTRUCTION& inst : code)
        if (isJump(inst)) enter(inst.target.index);
    forEachResolvedUser(program, [&](uint32_t, uint32_t target) { enter(target); });

    for (uint32_t index = 0; index < code.size(); ++index)
        for (const uint32_t which : {0, 1}) {
            if (!readsKind(program, sourceOf(code[index], which), ztUNIFORM_KIND_PRIVATE_ADDRESS))
                continue;
            // Only the other operand of an ADD can be the product. If both are the address,
            // findWriter rejects the other one, as it is no temp.
            const uint32_t product = code[index].opcode == ztSL_ADD
                                         ? findWriter(program, isEntered, index, 1 - which)
                                         : kNoPosition;
            const uint32_t number = product == kNoPosition
                                        ? kNoPosition
                                        : findNumber(code[product], program->privateMemorySize);
            // One read that does not fit discards the places found before it too, so that no
            // caller moves only some of them.
            if (number == kNoPosition) {
                found.truncate(0);
                return ztSTATUS_OK;
            }
            // With a size of 16, `MUL t, n, 16` at 4 and `ADD p, t, #private` at 5 give {4, 5, 0,
            // 0}.
            TZC_TRY(found.push({product, index, number, 1 - which}));
        }
    return ztSTATUS_OK;
}

// A front end that shares temps has given this one its meaning. Of any other, nothing may write it
// but the entry parts, and these only the address.
ztSTATUS holdsAddress(const ztSHADER* program, uint32_t temp, uint32_t kind, bool* holds) {
    *holds = temp < program->sharedTempCount;
    if (*holds) return ztSTATUS_OK;
    for (const ztFUNCTION* routine : routinesOf(program))
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine))
            if (argument.temp == temp) return ztSTATUS_OK;
    // The code may store to a variable's temps as it likes, so none of them qualifies.
    for (const ztVARIABLE* variable : variablesOf(program))
        if (hasTemps(variable) && temp - variable->tempIndex < registerCountOf(variable))
            return ztSTATUS_OK;
    CodeOwners owners;
    TZC_TRY(owners.build(program));
    const std::span code = codeOf(program);
    for (uint32_t index = 0; index < code.size(); ++index) {
        if (!writes(code[index], temp)) continue;
        const ztFUNCTION* owner = owners.at(index);
        // Code that no function owns counts as outside the entry parts, so a write there also
        // makes the answer no.
        const bool isInEntry = owner && index >= bodyEndOf(owner);
        if (!isInEntry || (!readsKind(program, sourceOf(code[index], 0), kind) &&
                           !readsKind(program, sourceOf(code[index], 1), kind)))
            return ztSTATUS_OK;
    }
    *holds = true;
    return ztSTATUS_OK;
}

}  // namespace tzc::sl
