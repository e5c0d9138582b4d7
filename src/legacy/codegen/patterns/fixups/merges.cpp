// Each row here looks at the instruction that was emitted last, and lets that do its own work too:
//
//     mov  r1.x, r2.y              mul  r1, r2, r3
//     mov  r1.y, r2.z              add  r1, r1, r4
//
//     mov  r1.xy, r2.yz            mad  r1, r2, r3, r4
//
// Nothing runs between the two, not even by way of a jump: a label would have cleared lastRunsOn.
// They are compared by registers, not by temps, so this also finds what only the allocation has
// brought together.
#include "legacy/codegen/patterns/fixups/merges.h"

using namespace tzc;
using namespace tzc::cg;
using namespace mcField;

namespace {

bool agreeIn(const TZC_MC_INST& a, const TZC_MC_INST& b, std::initializer_list<McField> fields) {
    return std::ranges::all_of(fields,
                               [&](McField field) { return mcGet(a, field) == mcGet(b, field); });
}

// In dual-16 code: whether the instruction runs in one thread, or will, since it names a register
// that each thread has. Of those that are merged only a MUL reads slot 1, and it has been emitted,
// so that it has its thread.
bool needsThreads(const TZC_MC_INST& inst) {
    return threadOf(inst) != MC_THREAD_BOTH || mcGet(inst, kDestHighPrecision) ||
           reads(inst, 0, MC_SRC_HIGH_TEMP) || reads(inst, 2, MC_SRC_HIGH_TEMP);
}

// The last instruction, if it has that opcode and writes the same register in the same way. Of the
// register's number only the low bits are ever set here: see setDest().
TZC_MC_INST* findPartner(const Row& row, uint32_t opcode) {
    TZC_MC_INST* last = _ztCG_GetLastEmitted(row.codegen);
    const bool fits = last && opcodeOf(*last) == opcode && typeOf(*last) == typeOf(row.inst) &&
                      agreeIn(*last, row.inst, {kDestRegLow, kDestRelative, kCondition}) &&
                      !needsThreads(*last) && !needsThreads(row.inst);
    return fits ? last : nullptr;
}

// Whether the slot reads the channels that `writer` writes, each in its place.
bool readsInPlace(const TZC_MC_INST& inst, uint32_t slot, const TZC_MC_INST& writer) {
    if (!hasSource(inst, slot) || !isSameRegister(sourceIn(inst, slot), readDest(writer)))
        return false;
    for (const uint32_t channel : {X, Y, Z, W})
        if (maskOf(writer) >> channel & 1 &&
            sl::componentAt(swizzleIn(inst, slot), channel) != channel)
            return false;
    return true;
}

// Then the later instruction needs the result of the earlier one, and cannot run with it.
bool mayReadResult(const TZC_MC_INST& inst, uint32_t slot, const TZC_MC_INST& writer) {
    return mayReadDest(sourceIn(inst, slot), writer) &&
           sl::componentsRead(swizzleIn(inst, slot), maskOf(inst)) & maskOf(writer);
}

// An instruction reads one constant register, so for another the mad would need a copy.
bool needsOtherConstant(const TZC_MC_INST& product, const TZC_MC_SRC& addend) {
    for (const uint32_t slot : {0, 1})
        if (addend.type == MC_SRC_UNIFORM && reads(product, slot, MC_SRC_UNIFORM) &&
            !isSameRegister(sourceIn(product, slot), addend))
            return true;
    return false;
}

bool movesOntoItself(const TZC_MC_INST& move) {
    const TZC_MC_SRC source = sourceIn(move, 2);
    return readsInPlace(move, 2, move) && !source.negate && !source.absolute &&
           !mcGet(move, kSaturate);
}

// Whether one move can read what both do. Only the swizzle may differ.
bool readSameRegister(const TZC_MC_SRC& a, const TZC_MC_SRC& b) {
    return isSameRegister(a, b) && a.negate == b.negate && a.absolute == b.absolute &&
           (a.type != MC_SRC_IMMEDIATE || a.immediateKind == b.immediateKind);
}

}  // namespace

namespace tzc::cg {

ztSTATUS mergesMove(Row& row) {
    row.placeChannels();  // those of the last one are in their places
    const TZC_MC_INST& move = row.inst;
    if (movesOntoItself(move)) return kMerged;
    TZC_MC_INST* last = findPartner(row, MC_OP_MOV);
    if (!last || !agreeIn(*last, move, {kSaturate}) || maskOf(*last) & maskOf(move) ||
        mayReadResult(move, 2, *last) || !readSameRegister(sourceIn(*last, 2), sourceIn(move, 2)))
        return ztSTATUS_OK;

    uint32_t selectors = 0;
    for (const uint32_t channel : {X, Y, Z, W})
        if (maskOf(move) >> channel & 1) selectors |= 3u << 2 * channel;
    setSwizzle(*last, 2, (swizzleIn(*last, 2) & ~selectors) | (swizzleIn(move, 2) & selectors));
    mcSet(*last, kWriteMask, maskOf(*last) | maskOf(move));
    return kMerged;
}

ztSTATUS mergesIntoMad(Row& row) {
    if (ztGetOptimizerOption()[ztOPTION_SPLIT_MAD]) return ztSTATUS_OK;
    row.placeChannels();
    const TZC_MC_INST& sum = row.inst;
    TZC_MC_INST* product = findPartner(row, MC_OP_MUL);
    if (!product || !agreeIn(*product, sum, {kWriteMask, kRounding, kPack}) ||
        mcGet(*product, kSaturate) || mcGet(sum, kSaturate))
        return ztSTATUS_OK;
    const uint32_t productSlot = readsInPlace(sum, 0, *product) ? 0 : 2,
                   addendSlot = 2 - productSlot;
    const TZC_MC_SRC read = sourceIn(sum, productSlot), addend = sourceIn(sum, addendSlot);
    if (!readsInPlace(sum, productSlot, *product) || mayReadResult(sum, addendSlot, *product) ||
        needsOtherConstant(*product, addend))
        return ztSTATUS_OK;

    mcSetOpcode(MC_OP_MAD, product);
    _ztCG_SetSource(*product, 2, addend);
    // |a * b| is |a| * |b|, and -(a * b) is -a * b.
    if (read.absolute)
        for (const uint32_t slot : {0, 1}) _ztCG_SetSourceAbs(*product, slot);
    if (read.negate) _ztCG_SetSourceNeg(*product, 0);
    return kMerged;
}

// The constant vector has the value of each move in its order. Where two moves write one channel,
// the later one counts:
//
//     MOV t.xy, 1.0       mov  r.xyz, c, where c is (1.0, 2.0) and read as x y y
//     MOV t.yz, 2.0
ztSTATUS movesConstantVector(Row& row) {
    const uint32_t count = row.match->count;
    uint32_t values[4], mask = 0, swizzle = 0;
    for (uint32_t move = 0; move < count; ++move) {
        values[move] = sl::sourceOf(row.matched(move), 0).bits();
        const uint32_t enable = row.matched(move).target.enable;
        mask |= enable;
        for (const uint32_t channel : {X, Y, Z, W})
            if (enable >> channel & 1)
                swizzle = (swizzle & ~(3u << 2 * channel)) | move << 2 * channel;
    }
    ztCG_CONSTANT vector;
    TZC_TRY(_ztCG_AllocConstant(row.codegen, sl::firstComponents(count), values, &vector));
    mcSet(row.inst, kWriteMask, mask);
    _ztCG_SetConstSource(row.inst, 2, vector);
    reswizzle(row.inst, 2, swizzle);
    return ztSTATUS_OK;
}

}  // namespace tzc::cg
