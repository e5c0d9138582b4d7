// These look at registers, not temps, so they also find what only the allocation has made so.
// Nothing lies between an instruction and the last one emitted, not even a label.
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

// The last one, if it has that opcode and writes the same register in the same way.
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

// The later move wins a channel.
ztSTATUS mergeConstants(Row& row, const ztCG_CONSTANT& values) {
    uint32_t mask = 0, swizzle = 0;
    for (uint32_t move = 0; move < row.match->count; ++move) {
        const uint32_t enable = row.matched(move).target.enable;
        mask |= enable;
        for (const uint32_t channel : {X, Y, Z, W})
            if (enable >> channel & 1)
                swizzle = (swizzle & ~(3u << 2 * channel)) | move << 2 * channel;
    }
    mcSet(row.inst, kWriteMask, mask);
    _ztCG_SetConstSource(row.inst, 2, values);
    reswizzle(row.inst, 2, swizzle);
    return ztSTATUS_OK;
}

template <auto kAllocFloats, auto kAllocWords, uint32_t... kMoves>
ztSTATUS mergeConstantMoves(Row& row) {
    const auto bitsOf = [&](uint32_t move) { return sl::sourceOf(row.matched(move), 0).bits(); };
    ztCG_CONSTANT values;
    TZC_TRY(row.format() == ztSL_FLOAT
                ? kAllocFloats(row.codegen, &values, std::bit_cast<float>(bitsOf(kMoves))...)
                : kAllocWords(row.codegen, &values, bitsOf(kMoves)...));
    return mergeConstants(row, values);
}

}  // namespace

namespace tzc::cg {

ztSTATUS _ztCG_MergeMov(Row& row) {
    row.placeChannels();  // those of the last one are in their places
    const TZC_MC_INST& move = row.inst;
    const TZC_MC_SRC source = sourceIn(move, 2);
    if (readsInPlace(move, 2, move) && !source.negate && !source.absolute &&
        !mcGet(move, kSaturate))
        return kMerged;

    TZC_MC_INST* last = findPartner(row, MC_OP_MOV);
    if (!last || !agreeIn(*last, move, {kSaturate}) || maskOf(*last) & maskOf(move) ||
        mayReadResult(move, 2, *last))
        return ztSTATUS_OK;
    const TZC_MC_SRC earlier = sourceIn(*last, 2);
    if (!isSameRegister(earlier, source) || earlier.negate != source.negate ||
        earlier.absolute != source.absolute ||
        (source.type == MC_SRC_IMMEDIATE && earlier.immediateKind != source.immediateKind))
        return ztSTATUS_OK;

    uint32_t selectors = 0;
    for (const uint32_t channel : {X, Y, Z, W})
        if (maskOf(move) >> channel & 1) selectors |= 3u << 2 * channel;
    setSwizzle(*last, 2, (swizzleIn(*last, 2) & ~selectors) | (swizzleIn(move, 2) & selectors));
    mcSet(*last, kWriteMask, maskOf(*last) | maskOf(move));
    return kMerged;
}

ztSTATUS _ztCG_MergeMulAdd(Row& row) {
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

ztSTATUS _ztCG_MergeConstMov2(Row& row) {
    return mergeConstantMoves<_ztCG_AllocConstFloat2, _ztCG_AllocConstUint2, 0, 1>(row);
}
ztSTATUS _ztCG_MergeConstMov3(Row& row) {
    return mergeConstantMoves<_ztCG_AllocConstFloat3, _ztCG_AllocConstUint3, 0, 1, 2>(row);
}
ztSTATUS _ztCG_MergeConstMov4(Row& row) {
    return mergeConstantMoves<_ztCG_AllocConstFloat4, _ztCG_AllocConstUint4, 0, 1, 2, 3>(row);
}

}  // namespace tzc::cg
