// The instructions of a block whose results only a move reads write the move's destination
// themselves, when nothing touches that in between:
//
//     ADD  t.x, a.x, b.x            ADD  v.x, a.x, b.x
//     MUL  t.y, a.y, b.y            MUL  v.y, a.y, b.y
//     MOV  v.xy, t.xy
//
// When a scalar goes into a vector, its other readers may follow it there (canAllFollow):
//
//     ADD  t.x, a.x, b.x            ADD  v.y, a.x, b.x
//     MOV  v.y, t.x
//     MUL  u.x, t.x, c.x            MUL  u.x, v.y, c.x
#include "opt/copies/channels.h"
#include "opt/copies/propagation.h"
#include "opt/copies/sources.h"

namespace tzc {
namespace {

template <class... Things>
bool refuse(const TZC_CPP& cpp, const Things&... things) {
    return cpp.trace.refuse(kTraceBackward, things...);
}

// Handing a read over costs as much as it has definitions. In a deep nest of loops every move of a
// variable reaches every read of it, so removing them all would take cubic time.
bool isTooEntangled(const TZC_CPP& cpp, NUR_Inst* move) {
    constexpr size_t kMostLinks = 1 << 16;
    size_t links = 0;
    return !cpp.chains.allUses(move, [&](Use use) {
        if (isRealInst(use.inst)) links += cpp.chains.defsOf(use.inst, use.operand).size();
        return links <= kMostLinks;
    });
}

// Whether the move does nothing but pass on the bits of registers that somebody in the function has
// written, so that the writers could do without it. The messages say what speaks against it; the
// last conditions have none.
bool isRemovable(const TZC_CPP& cpp, NUR_Inst* move) {
    const NUR_Operand* dest = move->dest;
    const NUR_Operand* source = move->src[0];
    if (isModifiedOrShifted(dest))
        return refuse(cpp, "[BW] ==> bail out because its dest has modifier or round.\n");
    if (isModifiedOrShifted(source))
        return refuse(cpp, "[BW] ==> bail out because its src0 has modifier or round.\n");
    if (NUR_Operand_IsPerPatch(dest))
        return refuse(cpp, "[BW] ==> bail out because its dest is per patch output.\n");
    if (isLiteral(source))
        return refuse(cpp, "[BW] ==> bail out because its src0 is a constant.\n");
    if (namesInput(source) || namesOutput(source)) {
        return refuse(cpp, "[BW] ==> bail out because its src0 is an input or output.\n");
    }
    if (!isBuiltinType(source->typeId) || !isBuiltinType(dest->typeId)) {
        return refuse(cpp, "[BW] ==> bail out because of non-primitive types.\n");
    }
    if (!areSameClass(source->typeId, dest->typeId) &&
        !(source->typeId == dest->typeId && isTextureType(dest->typeId))) {
        return refuse(cpp, "[BW] ==> bail out because they have different types.\n");
    }
    if (!cpp.chains.isUsed(move))
        return refuse(cpp, "[BW] ==> bail out because its dst0 dose not have any use.\n");
    const size_t defCount = cpp.chains.defsOf(move, source).size();
    if (!defCount)
        return refuse(cpp, "[BW] ==> bail out because its src0 dose not have any def.\n");
    if (defCount > NUR_CHANNEL_COUNT) {  // then two of them write the same channel
        return refuse(cpp,
                      "[BW] ==> bail out because of its multiple def instructions overlapping\n");
    }
    return copiesBits(move) && source->kind == NUR_OPND_SYMBOL && !cpp.chains.hidden.has(source) &&
           !cpp.chains.hidden.has(dest);
}

// Whether the instruction may write another register instead of its own.
bool writesAnyRegister(NUR_Inst* def) {
    const uint32_t opcode = def->opcode;
    // The destination is an array or an address register.
    if (opcode == NUR_OP_STARR || opcode == NUR_OP_COPY || opcode == NUR_OP_MOVA) return false;
    // The destination of a store only names channels. An atomic also gives the old value.
    if (writesMemory(opcode) && !isAtomic(opcode)) return false;
    // Part of the register may have to stay as it was.
    if (NUR_Inst_IsPartialDestWrite(def) || isVision(def)) return false;
    // A move that is kept writes a register to itself, and does its work only there.
    if (def->isKept) return false;
    // These are left alone, though no reason is known why they could not.
    return !(opcode >= NUR_OP_TEXLD && opcode <= NUR_OP_TEXLD_FETCH_MS) &&
           !(opcode >= NUR_OP_SURLD && opcode <= NUR_OP_SURRED);
}

bool isWayClear(const TZC_CPP& cpp, NUR_Inst* def, NUR_Inst* move) {
    constexpr const char* kBetween = "[BW] ==> bail out because between def_inst and inst:\n";
    Regs regs = regsWritten(move);
    if (const NUR_Inst* writer = cpp.chains.writerBetween(def, move, regs)) {
        if (isEmit(writer))
            return refuse(cpp, "[BW] ==> bail out because EMIT between def_inst and inst:\n");
        return refuse(cpp, kBetween, def, "[BW] this intruction re-def inst_dest:\n", writer);
    }
    regs.channels = channelsInDest(cpp.shader, def, move);
    const NUR_Inst* reader = cpp.chains.readerBetween(def, move, regs);
    return !reader ||
           refuse(cpp, kBetween, def, "[BW] this intruction use of inst_dest:\n", reader);
}

bool isReadBy(const NUR_Inst* move, Use use) {
    return use.inst == move && use.operand == move->src[0];
}

// Whether another reader of the result can read it from where the move would have put it.
bool canFollow(const TZC_CPP& cpp, NUR_Inst* def, NUR_Inst* move, Use use) {
    const bool canNameAnotherPlace = !use.isOutput() && use.operand->kind == NUR_OPND_SYMBOL &&
                                     !isIndexed(use.operand) && !mayTouchArray(use.inst) &&
                                     !isVision(use.inst);
    if (!canNameAnotherPlace) return false;
    const bool readsOnlyThis = comesBefore(def, use.inst) &&
                               regOf(use.operand) == regOf(def->dest) &&
                               channelsRead(use.inst, use.operand) == def->dest->swizzle &&
                               cpp.chains.onlyDefOf(use.inst, use.operand) == def;
    if (!readsOnlyThis) return false;
    // In front of the move, isWayClear() sees to it that nothing overwrites the new place.
    return comesBefore(use.inst, move) ||
           !cpp.chains.writerBetween(move, use.inst, regsWritten(move));
}

// Whether all other readers of the result can. Only for a scalar that is moved into a vector: other
// moves mostly go by forward propagation, but the readers of a vector need it gathered.
bool canAllFollow(const TZC_CPP& cpp, NUR_Inst* def, NUR_Inst* move) {
    return channelCount(def->dest->swizzle) == 1 && isPrivate(move->dest) &&
           channelCount(NUR_TypeId_Conv2Enable(move->dest->symbol->typeId)) > 1 &&
           NUR_Operand_GetPrecision(def->dest) == NUR_Operand_GetPrecision(move->dest) &&
           cpp.chains.allUses(
               def, [&](Use use) { return isReadBy(move, use) || canFollow(cpp, def, move, use); });
}

// Makes `def` write to `dest`, in place of the move, and its other readers read from there. These
// are unlinked as long as both name the old place, and linked again when both name the new one.
TZC_ERR followTo(TZC_CPP& cpp, NUR_Inst* def, const NUR_Operand& dest, NUR_Inst* move) {
    TZC_TRY(cpp.chains.collectUses(def, cpp.uses));
    for (const Use use : cpp.uses) {
        if (!isReadBy(move, use)) forgetUsage(cpp.chains.du, use.inst, use.operand);
    }
    TZC_TRY(cpp.chains.redirectDef(def, dest, move));
    for (const Use use : cpp.uses) {
        if (isReadBy(move, use)) continue;
        nameSamePlace(use.operand, &dest);
        use.operand->swizzle = firstChannel(dest.swizzle) * NUR_SWIZZLE_YYYY;  // for all lanes
        TZC_TRY(cpp.chains.linkToDef(use.inst, use.operand, def));
    }
    return TZC_OK;
}

// `covered` collects the channels of the move's destination that have found their writer.
bool canWriteDest(const TZC_CPP& cpp, NUR_Inst* def, NUR_Inst* move, uint32_t& covered) {
    if (!isRealInst(def) || !writesAnyRegister(def)) {
        return refuse(
            cpp, "[BW] ==> bail out because of its def instruction [not supported opcode]:\n", def);
    }
    const uint32_t channels = channelsInDest(cpp.shader, def, move);
    if (!channels) {
        return refuse(cpp,
                      "[BW] ==> bail out because inst_dest's enable dose not match with "
                      "inst_src0's swizzle.\n");
    }
    if (!areSameClass(def->dest->typeId, move->dest->typeId)) {
        return refuse(cpp, "[BW] ==> bail out because of its def instruction [different types]:\n",
                      def);
    }
    if (reinterprets(def) && isHighp(def->dest) != isHighp(move->dest)) {
        return refuse(cpp, "[BW] ==> bail out because of bits that depend on the precision:\n",
                      def);
    }
    if (channels & ~move->dest->swizzle) {
        return refuse(
            cpp, "[BW] ==> bail out because of its def instruction [enable not covered]:\n", def);
    }
    if (channels & covered) {
        return refuse(
            cpp, "[BW] ==> bail out because of its multiple def instructions overlapping\n", def);
    }
    covered |= channels;
    if (isModifiedOrShifted(def->dest))
        return refuse(cpp, "[BW] ==> bail out because its def [has modifier/round]:\n", def);
    if (!comesBefore(def, move)) {
        return refuse(
            cpp,
            "[BW] ==> bail outd because of the following def and inst are not in the same bb:\n",
            def);
    }
    if (!mayShareAPlace(def, move))
        return refuse(cpp, "[BW] ==> bail out because a debugger looks between them:\n", def);
    NUR_Inst* other = nullptr;
    if (!cpp.chains.isOnlyReader(move, def, &other) && !canAllFollow(cpp, def, move)) {
        return refuse(cpp, "[BW] ==> bail out because of another use instruction:\n", other);
    }
    // In dual-16 mode the precision of a result has decided how the instruction runs.
    return !differInPrecision(cpp, move) && isWayClear(cpp, def, move);
}

}  // namespace

TZC_ERR propagateBackward(TZC_CPP& cpp, NUR_Inst* move) {
    cpp.trace.show(kTraceBackward, "\n[BW] instruction:\n", move);
    if (!isRemovable(cpp, move)) return TZC_OK;
    TZC_TRY(cpp.chains.collectDefs(move, move->src[0], cpp.defs));
    uint32_t covered = 0;
    for (NUR_Inst* def : cpp.defs) {
        if (!canWriteDest(cpp, def, move, covered)) return TZC_OK;
    }
    if (covered != move->dest->swizzle) {
        cpp.trace.show(kTraceBackward,
                       "[BW] ==> bail out because of def_enable not fully covered\n",
                       cpp.defs.back());
        return TZC_OK;
    }
    if (isTooEntangled(cpp, move)) return TZC_OK;

    for (NUR_Inst* def : cpp.defs) {
        cpp.trace.show(kTraceBackward, "[BW] ==> changed def instrucion from:\n", def);
        NUR_Operand dest = *move->dest;
        dest.swizzle = channelsInDest(cpp.shader, def, move);
        dest.typeId = def->dest->typeId;
        if (dest.swizzle != def->dest->swizzle) widenOperandType(&dest, dest.swizzle);
        moveSources(cpp.chains, def, move);
        TZC_TRY(followTo(cpp, def, dest, move));
        inheritThreadMode(def, move, move->dest);
        cpp.verdicts[def->id] = TZC_CPP::Verdict::kOpen;  // it has other readers now
        cpp.trace.show(kTraceBackward, "[BW] ==> to:\n", def);
    }
    ++cpp.backwardCount;
    cpp.trace.show(kTraceBackward, "[BW] ==> removed instruction\n", move);
    return cpp.chains.remove(move);
}

}  // namespace tzc
