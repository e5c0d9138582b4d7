// What the chip asks of an instruction, in the order of _ztCG_AppendInstruction():
//
//     any instruction            reads at most one constant register
//     a branch that any channel  becomes a branch for each channel
//         may take
//     RCP, SIN and their like    compute one value, and give it to all their channels
//     loads, stores, atomics     have workarounds of their own
#include "legacy/codegen/machine/emit.h"

using namespace tzc;
using namespace tzc::cg;
using namespace mcField;

namespace {

constexpr uint32_t kMaskXy = ztSL_ENABLE_XY, kMaskZw = ztSL_ENABLE_Z | ztSL_ENABLE_W;

ztSTATUS push(ztCODEGEN* codegen, const TZC_MC_INST& inst) {
    ztCODEGEN_CODE_CHUNK& code = codegen->currentFunction->code;
    if (mcIsAny(opcodeOf(inst), MC_OP_BRANCH, MC_OP_BRANCH_ANY, MC_OP_CALL))
        TZC_TRY(code.branchFixups.push({_ztCG_GetCurrentPc(codegen), codegen->branchTarget}));
    codegen->lastRunsOn = true;
    return code.insts.push(inst);
}

bool isReplicated(const TZC_MC_INST& inst, uint32_t slot) {
    return swizzleIn(inst, slot) == _ztCG_ReplicateSelector(swizzleIn(inst, slot), X);
}

// A BRANCH needs its condition in all channels. What is taken by any channel becomes one for each:
// the JMP.NE of vectors, and JMP_ANY on chips without BRANCH_ANY.
bool branchesForEachChannel(const ztCODEGEN* codegen, const TZC_MC_INST& inst) {
    return opcodeOf(inst) == MC_OP_BRANCH_ANY
               ? !tree::hasFeature(codegen->tree, TZC_HW_INST_STATES_V2)
               : opcodeOf(inst) == MC_OP_BRANCH && mcGet(inst, kCondition) == MC_COND_NE;
}

ztSTATUS appendBranches(ztCODEGEN* codegen, TZC_MC_INST inst) {
    mcSetOpcode(MC_OP_BRANCH, &inst);
    if (isReplicated(inst, 0) && isReplicated(inst, 1)) return push(codegen, inst);
    for (const uint32_t channel : {X, Y, Z, W}) {
        TZC_MC_INST part = inst;
        replicate(part, 0, channel);
        replicate(part, 1, channel);
        TZC_TRY(push(codegen, part));
    }
    return ztSTATUS_OK;
}

// Chips with TZC_HW_DIV_TRIG_PI give the result as two factors, in x and y.
ztSTATUS appendAsTwoFactors(ztCODEGEN* codegen, TZC_MC_INST inst, uint32_t scratch) {
    TZC_MC_INST product = helper(inst, MC_OP_MUL);
    copyDest(product, inst);
    _ztCG_SetSource(product, 0, tempSource(scratch, ztSL_SWIZZLE_XXXX));
    _ztCG_SetSource(product, 1, tempSource(scratch, ztSL_SWIZZLE_YYYY));
    setDest(inst, scratch, kMaskXy);
    mcSet(inst, kSaturate, 0);
    mcSet(inst, kRounding, MC_ROUND_ZERO);
    mcSet(inst, kPack, 0);
    TZC_TRY(push(codegen, inst));
    return push(codegen, product);
}

uint32_t channelsLike(const TZC_MC_INST& inst, uint32_t channel) {
    const auto argumentsOf = [&](uint32_t position) {
        return std::pair(sl::componentAt(swizzleIn(inst, 1), position),
                         sl::componentAt(swizzleIn(inst, 2), position));
    };
    uint32_t channels = 0;
    for (const uint32_t other : {X, Y, Z, W})
        channels |= uint32_t{argumentsOf(other) == argumentsOf(channel)} << other;
    return channels & maskOf(inst);
}

// Once for each group of channels that have the same arguments.
ztSTATUS appendScalar(ztCODEGEN* codegen, TZC_MC_INST inst) {
    const bool hasFactors = codegen->hasDivTrigPi &&
                            mcIsAny(opcodeOf(inst), MC_OP_LOG, MC_OP_SIN, MC_OP_COS, MC_OP_DIV);
    uint32_t left = maskOf(inst), scratch = 0;
    if (left && channelsLike(inst, std::countr_zero(left)) != left)
        TZC_TRY(separateSources(codegen, inst));
    if (hasFactors) TZC_TRY(takeScratch(codegen, kMaskXy, &scratch));
    while (left) {
        const uint32_t channel = std::countr_zero(left);
        TZC_MC_INST part = inst;
        mcSet(part, kWriteMask, channelsLike(inst, channel));
        replicate(part, 1, channel);
        replicate(part, 2, channel);
        TZC_TRY(hasFactors ? appendAsTwoFactors(codegen, part, scratch) : push(codegen, part));
        left &= ~maskOf(part);
    }
    return ztSTATUS_OK;
}

// It works on pairs of channels, x and y or z and w. Source 2 has one: what is expected and what
// comes in its place. The result fills the pair that it is to lie in, and both if it is wanted in
// several channels. So it goes into a scratch register, from where a MOV takes the one value.
ztSTATUS appendCompareExchange(ztCODEGEN* codegen, TZC_MC_INST inst) {
    const uint32_t mask = maskOf(inst);
    const uint32_t pair = !std::has_single_bit(mask) ? kMaskXy | kMaskZw
                          : mask & kMaskXy           ? kMaskXy
                                                     : kMaskZw;
    uint32_t scratch;
    TZC_TRY(takeScratch(codegen, ztSL_ENABLE_XYZW, &scratch));
    TZC_MC_INST move = helper(inst, MC_OP_MOV);
    copyDest(move, inst);
    _ztCG_SetSource(move, 2, tempSource(scratch, sl::replicate(std::countr_zero(pair))));
    setDest(inst, scratch, pair);
    setSwizzle(inst, 2, _ztCG_ReplicateHalf(swizzleIn(inst, 2), 0));
    TZC_TRY(push(codegen, inst));
    return push(codegen, move);
}

ztSTATUS appendMemoryAccess(ztCODEGEN* codegen, TZC_MC_INST inst) {
    const uint32_t opcode = opcodeOf(inst);
    // Helper fragments only lend their values. The chip lays down that they do nothing but LOAD.
    if (codegen->hasExtendedInsts && codegen->tree->shader->type == ztSHADER_TYPE_FRAGMENT &&
        opcode != MC_OP_LOAD)
        mcSet(inst, kSkpHp, 1);
    if (opcode == MC_OP_STORE) mcSet(inst, kDestValid, 0);
    if (!codegen->storesThroughDest) return push(codegen, inst);

    if (mcIsAtomic(opcode)) mcSet(inst, kDestHighPrecision, 0);
    if (opcode == MC_OP_ATOM_CMP_XCHG) return appendCompareExchange(codegen, inst);
    if (mcIsAtomic(opcode)) replicate(inst, 2, X);
    // The chip stores anything but a plain temp by way of the destination, to which it moves the
    // value itself. So that becomes a scratch register.
    if (mcIsAny(opcode, MC_OP_STORE, MC_OP_IMG_STORE, MC_OP_IMG_STORE_3D) &&
        (!reads(inst, 2, MC_SRC_TEMP) || sourceIn(inst, 2).relative)) {
        uint32_t scratch;
        TZC_TRY(takeScratch(codegen, ztSL_ENABLE_XYZW, &scratch));
        setDest(inst, scratch, maskOf(inst));
    }
    return push(codegen, inst);
}

}  // namespace

ztSTATUS _ztCG_AppendInstruction(ztCODEGEN* codegen, TZC_MC_INST inst) {
    const uint32_t opcode = opcodeOf(inst);
    // This looks at the low six bits of the opcode, which IABS shares. A driver that is told of a
    // kill where there is none does no harm.
    codegen->killEmitted |= mcGet(inst, kOpcodeLow) == MC_OP_TEXKILL;
    TZC_TRY(readOneConstantRegister(codegen, inst));
    if (branchesForEachChannel(codegen, inst)) return appendBranches(codegen, inst);
    if (isScalarOperation(opcode)) return appendScalar(codegen, inst);
    if (mcIsMemoryAccess(opcode)) return appendMemoryAccess(codegen, inst);
    if (opcode == MC_OP_MOVAI) _ztCG_SetInstType(inst, MC_TYPE_U32);
    return push(codegen, inst);
}

ztSTATUS _ztCG_CopySourceToScratch(ztCODEGEN* codegen, TZC_MC_INST& inst, uint32_t slot) {
    TZC_MC_SRC source = sourceIn(inst, slot);
    TZC_MC_SRC whole = registerSource(source.type, source.reg, kMcSwizzleXyzw);
    whole.relative = source.relative;
    uint32_t scratch;
    TZC_TRY(takeScratch(codegen, ztSL_ENABLE_XYZW, &scratch));
    // In dual-16 code a copy keeps 16 bits of each channel, and its type says how to cut it. An
    // address needs all 32, so it goes to a high-precision register.
    const bool isAddress = codegen->isDual16 && slot < 2 && mcIsMemoryAccess(opcodeOf(inst));
    TZC_MC_INST move = helper(inst, MC_OP_MOV,
                              isAddress           ? MC_TYPE_U32
                              : codegen->isDual16 ? typeOf(inst)
                                                  : MC_TYPE_F32);
    setDest(move, scratch, ztSL_ENABLE_XYZW);
    mcSet(move, kDestHighPrecision, isAddress);
    _ztCG_SetSource(move, 2, whole);
    source.type = isAddress ? MC_SRC_HIGH_TEMP : MC_SRC_TEMP;
    source.reg = scratch;
    source.relative = MC_REL_NONE;
    _ztCG_SetSource(inst, slot, source);
    return push(codegen, move);
}

namespace tzc::cg {

ztSTATUS readOneConstantRegister(ztCODEGEN* codegen, TZC_MC_INST& inst) {
    const auto isConstant = [&](uint32_t slot) { return reads(inst, slot, MC_SRC_UNIFORM); };
    if (isConstant(0) + isConstant(1) + isConstant(2) < 2) return ztSTATUS_OK;
    // The register that two slots share stays, or else the last.
    const bool keepsFirst = isConstant(0) && isSameRegister(sourceIn(inst, 0), sourceIn(inst, 1));
    const TZC_MC_SRC kept = sourceIn(inst, isConstant(2) && !keepsFirst ? 2 : 1);
    // A copy in dual-16 code has lost bits. Two equal numbers must still have no difference, so
    // both are copied where one would do.
    const bool copiesAll = codegen->isDual16 && opcodeOf(inst) == MC_OP_ADD &&
                           !isSameRegister(sourceIn(inst, 0), sourceIn(inst, 2));
    for (uint32_t slot = 0; slot < kMcSlotCount; ++slot)
        if (isConstant(slot) && (copiesAll || !isSameRegister(sourceIn(inst, slot), kept)))
            TZC_TRY(_ztCG_CopySourceToScratch(codegen, inst, slot));
    return ztSTATUS_OK;
}

ztSTATUS separateSources(ztCODEGEN* codegen, TZC_MC_INST& inst) {
    const uint32_t mask = maskOf(inst);
    for (uint32_t slot = 0; slot < kMcSlotCount; ++slot) {
        if (!hasSource(inst, slot) || !mayReadDest(sourceIn(inst, slot), inst)) continue;
        bool readsAcross = false;
        for (const uint32_t channel : {X, Y, Z, W}) {
            const uint32_t own = mask & 1u << channel;
            readsAcross |= (sl::componentsRead(swizzleIn(inst, slot), own) & mask & ~own) != 0;
        }
        if (readsAcross) TZC_TRY(_ztCG_CopySourceToScratch(codegen, inst, slot));
    }
    return ztSTATUS_OK;
}

}  // namespace tzc::cg
