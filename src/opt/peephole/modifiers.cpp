// Saturation, negation, absolute value and conjugation cost nothing as modifiers of an operand: the
// first moves into the instructions that compute its source, the others into their readers.
//
//     ADD  t, a, b        SAT  x, t         becomes   ADD.sat  x, a, b
//     NEG  t, a           ADD  x, t, b      becomes   ADD      x, -a, b
#include "opt/peephole/peephole.h"

namespace tzc {
namespace {

struct TZC_PH_MODIFIER_ENTRY {
    uint32_t opcode;
    uint32_t optionBit;
    uint32_t modifier;
    const char* name;
    // Whether the instruction that would get the modifier can have it; one of the two is given.
    bool (*fitsDest)(const NUR_Inst* def);
    bool (*fitsSource)(const NUR_Inst* inst, Use use);
};

// The texts are established outside this source, and so are their misspelt words.
template <class... Things>
bool refuse(const TZC_PH_CONTEXT& context, const Things&... things) {
    return context.trace.refuse(kTraceModifiers, things...);
}

// ---- who takes which

// Whether it takes its operands for bits, even if their type is float: a sign means nothing there.
bool worksOnBits(uint32_t opcode) {
    return (opcode >= NUR_OP_AND_BITWISE && opcode <= NUR_OP_ROTATE) ||
           (opcode >= NUR_OP_BITSEL && opcode <= NUR_OP_BITEXTRACT);
}

bool takesSaturation(const NUR_Inst* def) {
    const uint32_t opcode = def->opcode;
    return isFloatType(def->dest->typeId) && !readsMemory(opcode) && !writesMemory(opcode) &&
           opcode != NUR_OP_LODQ && !worksOnBits(opcode) && !mayTouchArray(def) && !isVision(def) &&
           !def->isKept && !NUR_Inst_IsPartialDestWrite(def);
}

bool takesSign(const NUR_Inst* inst, Use use) {
    const NUR_Inst* user = use.inst;
    const uint32_t scalar = scalarTypeOf(inst->src[0]->typeId);
    if ((user->dest && scalarTypeOf(user->dest->typeId) != scalar) ||
        scalarTypeOf(use.operand->typeId) != scalar)
        return false;
    // Of the vision instructions only these have a place for it.
    if (isVision(user)) {
        return (user->opcode == NUR_OP_VX_IADD && inst->opcode == NUR_OP_NEG) ||
               (user->opcode == NUR_OP_VX_BILINEAR && use.operand == user->src[2]);
    }
    // On complex numbers the bit of the absolute value conjugates.
    return !readsMemory(user->opcode) && !writesMemory(user->opcode) && !mayTouchArray(user) &&
           !(inst->opcode == NUR_OP_ABS && nurOpcodeIsComplex(user->opcode));
}

bool conjugatesSource1(uint32_t opcode) {
    return opcode >= NUR_OP_CMADCJ && opcode <= NUR_OP_CSUBCJ;
}

// The modifier negates what the reader takes as the imaginary part, and cannot do so twice.
bool takesConjugation(const NUR_Inst* inst, Use use) {
    const NUR_Inst* user = use.inst;
    if (inst->dest->swizzle != NUR_ENABLE_XY) return false;
    if (!nurOpcodeIsComplex(user->opcode)) return true;  // refused later, with a message
    if (user->opcode == NUR_OP_CONJ ||
        (conjugatesSource1(user->opcode) && use.operand == user->src[1]))
        return false;
    const auto isNumberAt = [&](uint32_t lane) {
        return !(user->dest->swizzle >> lane & NUR_ENABLE_XY) ||
               (nurSwizzleChannel(use.operand->swizzle, lane) == NUR_CHANNEL_X &&
                nurSwizzleChannel(use.operand->swizzle, lane + 1) == NUR_CHANNEL_Y);
    };
    return isNumberAt(NUR_CHANNEL_X) && isNumberAt(NUR_CHANNEL_Z);
}

constexpr TZC_PH_MODIFIER_ENTRY kModifiers[] = {
    {NUR_OP_SAT, TZC_PH_MODIFIER_SAT, NUR_DSTMOD_SAT, "SAT_0_TO_1", takesSaturation, nullptr},
    {NUR_OP_NEG, TZC_PH_MODIFIER_NEG, NUR_SRCMOD_NEG, "NEG", nullptr, takesSign},
    {NUR_OP_ABS, TZC_PH_MODIFIER_ABS, NUR_SRCMOD_ABS, "ABS", nullptr, takesSign},
    {NUR_OP_CONJ, TZC_PH_MODIFIER_CONJ, NUR_SRCMOD_ABS, "CONJ", nullptr, takesConjugation},
};

// ---- into the writers, which may have to write other channels. `places` says for each where it
// goes, here x to z and y to w:
//
//     ADD  t.xy, a, b      SAT  o.zw, t.xxxy      becomes   ADD.sat  o.zw, a.xxxy, b.xxxy

bool canWriteDest(const TZC_PH_CONTEXT& context, NUR_Inst* def, NUR_Inst* inst, uint32_t places,
                  const TZC_PH_MODIFIER_ENTRY& row) {
    constexpr const char* kPrevented = "prevented by its def instruction:\n";
    const Chains& chains = context.chains;
    if (!isRealInst(def) || !row.fitsDest(def) ||
        scalarTypeOf(def->dest->typeId) != scalarTypeOf(inst->dest->typeId)) {
        return refuse(context, kPrevented, def,
                      "because the op dose not support Lvalue modifier\n");
    }
    const uint32_t enable = def->dest->swizzle;
    if (enable & ~channelsRead(inst, inst->src[0]))
        return refuse(context, kPrevented, def, "because the enable is not covered\n");
    if (isModifiedOrShifted(def->dest))
        return refuse(context, "not processed because its def in:\n", def, "has modifier:\n");
    if (!comesBefore(def, inst))
        return refuse(
            context,
            "not processed because of the following def and inst are not in the same bb:\n", def);
    if (!mayShareAPlace(def, inst))
        return refuse(context, kPrevented, def, "because a debugger looks between them\n");
    NUR_Inst* other = nullptr;
    if (!chains.isOnlyReader(inst, def, &other)) {
        return refuse(context, "prevented by another use instruction:\n", other);
    }
    other = chains.readerBetween(def, inst, regsWritten(inst));
    if (!other) other = chains.writerBetween(def, inst, regsWritten(inst));
    if (other)
        return refuse(context, "not processed because between def_inst and inst:\n", def,
                      "\nthis intruction uses inst_dest:\n", other);
    const bool staysInPlace = NUR_Swizzle_KeepEnabledChannels(enable, places) == NUR_SWIZZLE_XYZW;
    return hasPlainType(def->dest) &&
           (staysInPlace || worksByChannel(def) || isDotProduct(def->opcode));
}

// Whether the instruction hands all that it reads on, each channel to one place.
bool isFoldableIntoWriters(const TZC_PH_CONTEXT& context, NUR_Inst* inst, uint32_t* outPlaces) {
    const NUR_Operand* source = inst->src[0];
    // The next question would catch these too, and say less.
    if (channelCount(NUR_Swizzle_GetUsedChannels(NUR_ENABLE_XYZW, source->swizzle)) <
        channelCount(inst->dest->swizzle)) {
        return refuse(context,
                      "not processed because its src0 has fewer chanels used than dest.\n");
    }
    if (!NUR_Swizzle_Reverse(source->swizzle, inst->dest->swizzle, outPlaces)) {
        return refuse(context,
                      "not processed because inst_src_swizzle is not one-to-oen mapping to "
                      "inst_dest_enable.\n");
    }
    if (isModifiedOrShifted(inst->dest))
        return refuse(context, "not processed because its dest has modifier.\n");
    if (isModifiedOrShifted(source))
        return refuse(context, "not processed because its src0 has modifier.\n");
    if (namesInput(source) || namesOutput(source))
        return refuse(context, "not processed because its src0 is an input or output.\n");
    // One definition for each channel.
    return context.chains.defsOf(inst, source).size() == channelCount(inst->dest->swizzle) ||
           refuse(context, "not processed because its src0 does not have a def.\n");
}

// The writer takes over the destination, with the modifier.
TZC_ERR writeModified(TZC_PH_CONTEXT& context, NUR_Inst* def, NUR_Inst* inst, uint32_t places,
                      const TZC_PH_MODIFIER_ENTRY& row) {
    context.trace.show(kTraceModifiers, "changed def instrucion from:\n", def);
    const uint32_t moved = def->dest->swizzle;
    for (NUR_Operand* source : sourcesOf(def)) {
        if (worksByChannel(def) && source->kind != NUR_OPND_IMMEDIATE)
            TZC_VEC_RemapSwizzle(source, moved, places);
    }
    NUR_Operand dest = *inst->dest;
    dest.swizzle = NUR_Swizzle_GetUsedChannels(moved, places);
    // The definition's own type reaches up to its last channel. Moved ones may lie beyond.
    if (dest.swizzle == moved) dest.typeId = def->dest->typeId;
    if (def->opcode == NUR_OP_MOV) {
        def->opcode = row.opcode;  // the name of a move that saturates
    } else {
        dest.modifier = row.modifier;
    }
    TZC_TRY(context.chains.redirectDef(def, dest, inst));
    context.trace.show(kTraceModifiers, "to:\n", def);
    return TZC_OK;
}

TZC_ERR TZC_PH_GenerateLvalueModifier(TZC_PH_CONTEXT& context, NUR_Inst* inst,
                                      const TZC_PH_MODIFIER_ENTRY& row) {
    uint32_t places;
    if (!isFoldableIntoWriters(context, inst, &places)) return TZC_OK;
    NUR_Operand* source = inst->src[0];
    TZC_TRY(context.chains.collectDefs(inst, source, context.defs));
    uint32_t covered = 0;
    for (NUR_Inst* def : context.defs) {
        if (!canWriteDest(context, def, inst, places, row)) return TZC_OK;
        covered |= def->dest->swizzle;
    }
    if (covered != channelsRead(inst, source) || context.chains.hidden.has(source) ||
        context.chains.hidden.has(inst->dest))
        return TZC_OK;
    for (NUR_Inst* def : context.defs) TZC_TRY(writeModified(context, def, inst, places, row));
    return context.chains.remove(inst);
}

// ---- into the readers

bool canReadModified(const TZC_PH_CONTEXT& context, NUR_Inst* inst, Use use,
                     const TZC_PH_MODIFIER_ENTRY& row) {
    constexpr MergeTexts kTexts = {
        kTraceModifiers,
        "not processed because of the following usage and inst are not in the same bb:\n",
        "not processed because between inst and use_inst:\n",
        "\nthis intruction redefs inst_src0:\n"};
    if (use.isOutput() || !row.fitsSource(inst, use)) return false;
    const uint32_t opcode = use.inst->opcode;
    if (row.opcode == NUR_OP_CONJ && !nurOpcodeIsComplex(opcode)) {
        return refuse(context, "not processed because use instr is not a complex instruction:\n",
                      use.inst);
    }
    if (worksOnBits(opcode)) {
        return refuse(
            context,
            "not processed because of the following usage's op does not support Rvalue modifier:\n",
            use.inst);
    }
    if (channelsRead(use.inst, use.operand) & ~inst->dest->swizzle) {
        return refuse(context, "prevented by its use instruction:\n", use.inst,
                      "because the enable is not covered\n");
    }
    // This message alone is traced with those of the MAD merges.
    if (isModifiedOrShifted(use.operand))
        return context.trace.refuse(kTraceMad, "not processed because its usage in:\n", use.inst,
                                    "has modifier:\n");
    return canReadThrough(context, inst, use, kTexts);
}

bool isFoldableIntoReaders(const TZC_PH_CONTEXT& context, NUR_Inst* inst) {
    const NUR_Operand* source = inst->src[0];
    if (isIntegerType(source->typeId))
        return refuse(context, "not processed because its operating on interger.\n");
    if (isModifiedOrShifted(inst->dest))
        return refuse(context, "not processed because its dest has modifier.\n");
    const bool isAbsoluteTwice = inst->opcode == NUR_OP_ABS && source->modifier == NUR_SRCMOD_ABS;
    if (isModifiedOrShifted(source) && !isAbsoluteTwice)
        return refuse(context, "not processed because its src0 has modifier.\n");
    if (namesOutput(inst->dest))
        return refuse(context, "not processed because its dest is an output.\n");
    return hasPrivateResult(context, inst, /*traceBits=*/0) && source->kind == NUR_OPND_SYMBOL;
}

TZC_ERR TZC_PH_GenerateRvalueModifier(TZC_PH_CONTEXT& context, NUR_Inst* inst,
                                      const TZC_PH_MODIFIER_ENTRY& row) {
    if (!isFoldableIntoReaders(context, inst)) return TZC_OK;
    UseTable* uses;
    TZC_TRY(TZC_PH_CollectDestUsages(context, inst, &uses));
    if (uses->empty() || !std::ranges::all_of(*uses, [&](Use use) {
            return canReadModified(context, inst, use, row);
        }))
        return TZC_OK;
    for (const Use use : *uses) {
        context.trace.show(kTraceModifiers, "changed instrucion from:\n", use.inst);
        NUR_Operand value = throughSource(use, inst, 0);
        value.modifier = row.modifier;
        TZC_TRY(replaceSource(context, use, value, inst, 0));
        context.trace.show(kTraceModifiers, "to:\n", use.inst);
    }
    return context.chains.remove(inst);
}

// Lowering leaves the maximum behind that has become part of a saturation. As a second reader of
// the value it would keep that from being saturated on its way.
bool isLeftBySaturation(const TZC_PH_CONTEXT& context, NUR_Inst* inst) {
    return inst->opcode == NUR_OP_MAX && context.options.modifiers & TZC_PH_MODIFIER_SAT &&
           !inst->isKept && hasRegNumber(inst->dest) && !context.chains.hidden.has(inst->dest) &&
           !context.chains.isUsed(inst);
}

}  // namespace

TZC_ERR generateModifier(TZC_PH_CONTEXT& context, NUR_Inst* inst) {
    if (isLeftBySaturation(context, inst)) return context.chains.remove(inst);
    for (const TZC_PH_MODIFIER_ENTRY& row : kModifiers) {
        if (inst->opcode != row.opcode || !(context.options.modifiers & row.optionBit)) continue;
        context.trace.show(kTraceModifiers, "\nInstrunction:\n", inst);
        context.trace.print(kTraceModifiers, "\nis up for generating %s modifier %s\n",
                            row.fitsDest ? "Lvalue" : "Rvalue", row.name);
        if (isLiteral(inst->src[0])) {
            refuse(context, "not processed because its src0 is const/imm.\n");
            return TZC_OK;
        }
        return row.fitsDest ? TZC_PH_GenerateLvalueModifier(context, inst, row)
                            : TZC_PH_GenerateRvalueModifier(context, inst, row);
    }
    return TZC_OK;
}

}  // namespace tzc
