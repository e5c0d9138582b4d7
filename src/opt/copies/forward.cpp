// A source that only a move has written reads what the move has read, when that is still there:
//
//     MOV  t, a.yx
//     ADD  x, t, 1        becomes   ADD  x, a.yx, 1
//
// For a number or a constant the questions are in takesLiteral(), and for all else in
// takesSymbol().
#include "nur/code/data_types.h"
#include "nur/constant/fold.h"
#include "opt/copies/forwarding.h"
#include "opt/copies/sources.h"

namespace tzc {
namespace {

bool isOutParameter(const NUR_Symbol* symbol) {
    return symbol && (symbol->storageClass == NUR_STORAGE_OUTPARM ||
                      symbol->storageClass == NUR_STORAGE_IOPARM);
}

// Up to the middle level, the inliner and the library linker find the results of a call by the
// moves behind it, so these must stay.
bool isResultOfEarlyCall(const TZC_CPP& cpp, const NUR_Operand* operand) {
    return cpp.shader->level <= NUR_LEVEL_MIDDLE && hasRegNumber(operand) &&
           isOutParameter(operand->symbol);
}

// Half of a pair stays where it is, beside the other half.
bool mayBeReplaced(const TZC_CPP& cpp, const NUR_Operand* use) {
    return hasRegNumber(use) && !use->modifier && !use->rounding && !(use->flags & kHalfOfPair) &&
           !cpp.chains.hidden.has(use) && !isResultOfEarlyCall(cpp, use);
}

// ---- constants

// Whether the reader can still be encoded. At the machine level, each immediate has been found to
// fit into its instruction, with the type that it has there.
bool staysEncodable(const TZC_CPP& cpp, const Forwarding& f) {
    // An immediate without this bit is the same number with a sign and without.
    constexpr uint32_t kSignBit = 1u << (kMcImmediateBits - 1);
    if (cpp.shader->level < NUR_LEVEL_LOW_LOWERED) return true;
    const NUR_Operand* original = f.original;
    if (original->kind != NUR_OPND_IMMEDIATE) return false;
    // The chip subtracts with saturation by adding a negated register. An immediate has no such
    // modifier.
    if (f.inst->opcode == NUR_OP_SUBSAT && f.index == 1) return false;
    if (isIntegerType(original->typeId) && isIntegerType(f.use->typeId)) {
        const bool areSigned =
            typeFlagsOf(original->typeId) & typeFlagsOf(f.use->typeId) & NUR_BUILTIN_SIGNED;
        return areSigned || original->immediate < kSignBit;
    }
    return !original->immediate || scalarTypeOf(original->typeId) == scalarTypeOf(f.use->typeId);
}

bool takesLiteral(const TZC_CPP& cpp, const Forwarding& f) {
    const uint32_t readType = wordTypeOf(f.use->typeId);
    const uint32_t writtenType = wordTypeOf(f.original->typeId);
    // A packed operation wants its numbers side by side in a channel, as its other operands are.
    // The bits of a half say something else when they are read as a float.
    if (!readType || !writtenType || !fitsOneRegister(f.original->typeId) || f.inst->isPacked ||
        (readType == NUR_TYPE_HALF) != (writtenType == NUR_TYPE_HALF)) {
        return false;
    }
    // The only number that a vision instruction takes is its modifier.
    if (isVision(f.inst) &&
        (!f.index || f.index != nurOpcodeVxModifierSource(&opcodeInfo(f.inst->opcode)))) {
        return false;
    }
    return f.move->opcode == NUR_OP_MOV && f.inst->opcode != NUR_OP_COPY &&
           f.use->kind == NUR_OPND_SYMBOL && !f.isArrayBase() && staysEncodable(cpp, f);
}

// Whether the reader learns from the type of this source how many components there are.
bool saysWidth(const TZC_CPP& cpp, const Forwarding& f) {
    return cpp.shader->level < NUR_LEVEL_LOW_LOWERED && isWidthTakenFromType(f.inst, f.use) &&
           !isVision(f.inst) && !f.isArrayIndex();
}

TZC_ERR replaceByLiteral(TZC_CPP& cpp, const Forwarding& f) {
    NUR_Operand* use = f.use;
    const uint32_t typeId = use->typeId;
    const uint32_t lanes = lanesOf(f.inst, use);
    forgetUsage(cpp.chains.du, f.inst, use);
    readThrough(f.inst, use, f.move, 0);  // now its swizzle says which component each lane gets
    const LaneValues values = literalValues(cpp.shader, use);
    // With a constant index the access touches fewer registers than the def-use information says.
    cpp.isDefUseSpoiled |= f.isArrayIndex();

    // What the source becomes:
    //
    //                                  if saysWidth()                  else
    //     the lanes read are alike     a vector as wide as its type    one number
    //     they differ                  a vector of these lanes         the vector that was copied,
    //                                                                  with the type of this source
    const uint32_t scalarTypeId = scalarTypeOf(typeId);
    const bool areAlike = areAllEqual(values, lanes);
    if (saysWidth(cpp, f)) {
        const uint32_t width = areAlike ? NUR_TypeId_Conv2Enable(typeId) : lanes;
        TZC_TRY(setConstant(cpp.shader, use, scalarTypeId, values, width));
    } else if (areAlike) {
        setImmediate(use, scalarTypeId, values[firstChannel(lanes)]);
        if (isVision(f.inst)) becomeVisionModifier(use);
        return TZC_OK;
    } else {
        const uint32_t copiedTypeId = constantAt(cpp.shader, use->constId)->typeId;
        const bool keepsVector = scalarTypeOf(copiedTypeId) == scalarTypeId;
        if (!keepsVector) TZC_TRY(setConstant(cpp.shader, use, scalarTypeId, values, lanes));
    }
    use->typeId = typeId;
    return TZC_OK;
}

// ---- symbols

uint32_t builtinOf(const NUR_Shader* shader, uint32_t typeId) {
    while (!isBuiltinType(typeId)) {
        const NUR_Type* type = typeAt(shader, typeId);
        if (!type || type->baseTypeId == typeId) return NUR_TYPE_UNKNOWN;
        typeId = type->baseTypeId;
    }
    return typeId;
}

bool doTypesAgree(const NUR_Shader* shader, const Forwarding& f) {
    const uint32_t written = builtinOf(shader, f.move->dest->typeId);
    const uint32_t read = builtinOf(shader, f.use->typeId);
    const auto isIntegerOrImage = [](uint32_t typeId) {
        return isIntegerType(typeId) || builtinType(typeId).kind == NUR_TYPEKIND_IMAGE;
    };
    return (isFloatType(written) && isFloatType(read)) ||
           (isIntegerOrImage(written) && isIntegerOrImage(read)) ||
           (isIntegerType(written) && builtinType(read).kind == NUR_TYPEKIND_SAMPLER) ||
           (written == read && isTextureType(read));
}

// Where one reader gets its value from elsewhere too, the move has to stay. Nothing is won then if
// the others do without it.
bool areAllUsesReplaceable(TZC_CPP& cpp, NUR_Inst* move) {
    TZC_CPP::Verdict& verdict = cpp.verdicts[move->id];
    if (verdict == TZC_CPP::Verdict::kOpen) {
        verdict =
            cpp.chains.isOnlyDefOfItsUses(move) ? TZC_CPP::Verdict::kYes : TZC_CPP::Verdict::kNo;
    }
    return verdict == TZC_CPP::Verdict::kYes;
}

// An instruction that takes an array as a whole can read the original only if a COPY has written
// it. It must not start before the copy, but may read past its end: what lies there is undefined.
bool fitsArrayAccess(const TZC_CPP& cpp, const Forwarding& f) {
    const Regs read = regsRead(f.inst, f.use);
    if (f.isArrayBase() || read.count > 1) {
        const Regs copied = regsWritten(f.move);
        if (f.move->opcode != NUR_OP_COPY || read.first < copied.first ||
            cpp.chains.hidden.has(read)) {
            return false;
        }
    }
    if (f.inst->opcode == NUR_OP_LDARR && namesInput(f.original)) {
        return refuseForward(cpp, "[FW] ==> bail out because movSrc is input");
    }
    if (f.isArrayIndex() && (f.original->symbol->kind != NUR_SYM_VIRREG || isIndexed(f.original))) {
        return refuseForward(cpp, "[FW] ==> bail out because LDARR index has to be temp ");
    }
    return true;
}

bool takesSymbol(TZC_CPP& cpp, const Forwarding& f) {
    NUR_Inst* move = f.move;
    const NUR_Operand* original = f.original;
    if (functionOf(move) != functionOf(f.inst)) {
        return refuseForward(cpp,
                             "[FW] ==> bail out: definition and user are not in same function");
    }
    // A uniform has the bits of a highp float whatever its precision.
    if (reinterprets(move) && isHighp(move->dest) != isHighp(original) && !namesUniform(original)) {
        return refuseForward(cpp, "[FW] ==> bail out because of bits that depend on the precision");
    }
    if (differInPrecision(cpp, move)) {
        return refuseForward(cpp,
                             "[FW] ==> bail out: because of different precision in dual16 mode");
    }
    // An array is read in place of its copy only where nothing can write to it.
    if (move->opcode == NUR_OP_COPY && (!namesUniform(original) || hasRunTimeIndex(original))) {
        return refuseForward(cpp, "[FW] ==> bail out: copy's src is not uniform");
    }
    // Another invocation may have written such an output since.
    if (NUR_Operand_IsPerPatch(move->dest))
        return refuseForward(cpp, "[FW] ==> bail out: mov's dest is per patch output");
    if (!doTypesAgree(cpp.shader, f))
        return refuseForward(cpp, "[FW] ==> bail out because of not same type");
    if (move->dest->kind != NUR_OPND_SYMBOL || original->kind != NUR_OPND_SYMBOL) {
        return refuseForward(cpp, "[FW] ==> bail out because of not symbol");
    }
    if (!(cpp.data.flags & TZC_CPP_FROM_OUTPUT_PARAMETERS) && hasRegNumber(original) &&
        (isOutParameter(original->symbol) ||
         isOutParameter(NUR_Operand_GetUnderlyingSymbol(original)))) {
        return false;
    }
    // With `MOV t, u`, this operand names t and stands for the sampler whose slot is in t. If it
    // named the uniform u, it would stand for the number in u: see nameSamePlace().
    if (f.use->kind == NUR_OPND_SAMPLER_INDEXING && !hasRegNumber(original) &&
        original->symbol->kind == NUR_SYM_UNIFORM) {
        return false;
    }
    // staysEncodable() refuses numbers there. Nothing is known to need the same for uniforms: one
    // with a known value stays a uniform in this place (hwpass/immediates.cpp).
    if (f.inst->opcode == NUR_OP_SUBSAT && f.index == 1 && namesUniform(original)) return false;
    if (!areAllUsesReplaceable(cpp, move))
        return refuseForward(cpp, "[FW] ==> bail out because one use could not be replaced\n");
    if (!fitsArrayAccess(cpp, f) || !isOriginalIntact(cpp, f)) return false;

    NUR_Operand trial = *f.use;
    readThrough(f.inst, &trial, move, 0);
    // VX_IMG_LOAD and the like are vision instructions, but the chip runs them as IMG_LOAD and so
    // on, which take any swizzle.
    return takesImage(f.inst->opcode) || takesSwizzle(f.inst, trial.swizzle) ||
           refuseForward(cpp,
                         "[FW] ==> bail out because of VX instruction cannot swizzle source\n");
}

bool keepsSamplerType(const TZC_CPP& cpp, const Forwarding& f) {
    return cpp.data.flags & TZC_CPP_KEEP_MULTISAMPLE_TYPE && f.inst->opcode == NUR_OP_INTRINSIC &&
           f.inst->src[0]->intrinsic == NUR_INTRIN_IMAGE_FETCH &&
           typeFlagsOf(f.original->typeId) & NUR_BUILTIN_SAMPLER_MS;
}

TZC_ERR TZC_CPP_ReplaceSource(TZC_CPP& cpp, const Forwarding& f) {
    NUR_Operand* use = f.use;
    // The move may write several registers, as a COPY does, and this source read a later one.
    const auto element = static_cast<int32_t>(regOf(use) - regOf(f.move->dest));
    inheritThreadMode(f.inst, f.move, f.original);
    forgetUsage(cpp.chains.du, f.inst, use);
    readThrough(f.inst, use, f.move, 0);
    if (element) NUR_Operand_SetRelIndexingImmed(use, use->index + element);
    if (keepsSamplerType(cpp, f)) use->typeId = f.original->typeId;
    return copyUsage(cpp.chains.du, f.inst, use, f.move, f.original);
}

// ---- both

bool mayBeForwarded(const TZC_CPP& cpp, const Forwarding& f) {
    const NUR_Operand* original = f.original;
    if (isResultOfEarlyCall(cpp, original)) {
        return refuseForward(cpp, "[FW] ==> bail out: output parameter not copied before lowlevel");
    }
    if (hasRunTimeIndex(original) &&
        !tzcDU_GetUniqueUsageOfDef(cpp.chains.du, f.move, /*checkOperand=*/1, nullptr, nullptr,
                                   nullptr)) {
        return refuseForward(
            cpp,
            "[FW] ==> bail out: movSrc is indexing access and dest has 1+ usage no good "
            "for propagation");
    }
    if (isModifiedOrShifted(f.move->dest) || isModifiedOrShifted(original))
        return refuseForward(cpp, "[FW] ==> bail out because of modifier");
    constexpr uint32_t kBound = kHalfOfPair | NUR_OPNDFLAG_HAS_HW_REG;
    return copiesBits(f.move) && !(original->flags & kBound);
}

TZC_ERR TZC_CPP_RemoveDeadMov(TZC_CPP& cpp, NUR_Inst* move) {
    if (cpp.chains.isUsed(move) || cpp.chains.hidden.has(regsWritten(move))) return TZC_OK;
    cpp.trace.show(kTraceForward, "[FW] ==> removed instruction\n", move);
    return cpp.chains.remove(move);
}

}  // namespace

TZC_ERR TZC_CPP_ForwardOperand(TZC_CPP& cpp, NUR_Inst* inst, NUR_Operand* use, uint32_t index) {
    if (use->kind == NUR_OPND_TEXLD || !mayBeReplaced(cpp, use)) return TZC_OK;
    NUR_Inst* move = cpp.chains.onlyDefOf(inst, use);
    if (!move || move == inst || (move->opcode != NUR_OP_MOV && move->opcode != NUR_OP_COPY))
        return TZC_OK;
    cpp.trace.show(kTraceForward, "\n[FW] instruction:\n", inst, "[FW] def Instruction:\n", move);

    const Forwarding f = {inst, use, index, move, move->src[0]};
    if (!mayBeForwarded(cpp, f)) return TZC_OK;
    if (isLiteral(f.original)) {
        if (!takesLiteral(cpp, f)) return TZC_OK;
        TZC_TRY(replaceByLiteral(cpp, f));
    } else {
        if (!takesSymbol(cpp, f)) return TZC_OK;
        TZC_TRY(TZC_CPP_ReplaceSource(cpp, f));
    }
    TZC_TRY(TZC_CPP_RemoveDeadMov(cpp, move));
    cpp.trace.show(kTraceForward, "[FW] ==> change to:\n", inst);
    ++cpp.forwardCount;
    return TZC_OK;
}

}  // namespace tzc
