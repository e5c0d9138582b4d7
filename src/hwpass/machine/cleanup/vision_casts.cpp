// Front ends put casts around vision instructions: a VX_ICASTP gives a source of the instruction
// behind it another type, and a VX_ICASTD the result of the one before. The chip has neither. It
// need not: a vision instruction can itself read what the one has read, and write what the other
// has written.
//
//     VX_ICASTP   s, a
//     VX_ABSDIFF  t, s, a   ->   VX_ABSDIFF  r, a, a
//     VX_ICASTD   r, t
//
// A cast that must stay becomes a move.
#include "analysis/def_use/def_use.h"
#include "hwpass/machine/cleanup/steps.h"
#include "hwpass/walks.h"
#include "nur/emitter.h"
#include "support/dumper.h"
#include "support/vector.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

bool isCast(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_VX_ICASTD || inst->opcode == NUR_OP_VX_ICASTP;
}

// Whether the cast changes nothing else. A vision instruction has no place for a modifier, nor its
// first source for a swizzle.
bool isPlainCast(const NUR_Inst* cast) {
    const NUR_Operand* source = cast->src[0];
    return !source->modifier && !cast->dest->modifier &&
           NUR_Swizzle_KeepEnabledChannels(cast->dest->swizzle, source->swizzle) ==
               NUR_SWIZZLE_XYZW;
}

bool canTakeCast(const NUR_Inst* inst, const NUR_Inst* cast) {
    return isInSameBlock(inst, cast) && isVision(inst->opcode) && !isCast(inst);
}

void trace(const TZC_PASS_WORKER* worker, const char* title, const NUR_Inst* inst) {
    if (!(worker->options->trace & TZC_FCP_OPT_MERGE_CASTS)) return;
    tzcDumper_PrintStrSafe(worker->dumper, "%s", title);
    (void)NUR_Inst_Dump(worker->dumper, inst);
}

// Whether `to` follows `from`, and nothing between them writes, or with `mayNotRead` reads, what an
// operand of the cast names.
bool isUntouchedBetween(NUR_Inst* from, const NUR_Inst* to, NUR_Inst* cast, NUR_Operand* operand,
                        bool mayNotRead) {
    if (hasRunTimeIndex(operand)) return false;  // the index may be written as well
    NUR_Inst* inst = from->next;
    for (; inst && inst != to; inst = inst->next) {
        if (inst->dest && NUR_Operand_Overlaps(inst, inst->dest, cast, operand)) return false;
        for (NUR_Operand* source : AllSources(inst)) {
            if (mayNotRead && NUR_Operand_Overlaps(inst, source, cast, operand)) return false;
        }
    }
    return inst;
}

// ---- who else writes or reads the value

NUR_Inst* onlyWriterOf(TZC_DU_INFO* du, NUR_Inst* reader, NUR_Operand* source) {
    NUR_Inst* writer;
    return tzcDU_GetUniqueDefOfUsage(du, reader, source, /*isIndex=*/0, &writer) ? writer : nullptr;
}
bool isOnlyWriterOf(TZC_DU_INFO* du, NUR_Inst* reader, NUR_Operand* source, NUR_Inst* writer) {
    return tzcDU_IsUniqueDefOfUsage(du, reader, source, /*isIndex=*/0, writer, nullptr);
}
// *outSource is where it reads the value.
NUR_Inst* onlyReaderOf(TZC_DU_INFO* du, NUR_Inst* writer, NUR_Operand** outSource) {
    NUR_Inst* reader;
    return tzcDU_GetUniqueUsageOfDef(du, writer, /*checkOperand=*/true, &reader, outSource, nullptr)
               ? reader
               : nullptr;
}
bool isOnlyReaderOf(TZC_DU_INFO* du, NUR_Inst* writer, NUR_Inst* reader, NUR_Operand* source) {
    return tzcDU_IsUniqueUsageOfDef(du, writer, reader, source, /*isIndex=*/0, nullptr, nullptr,
                                    nullptr);
}

// ---- merging

// The instruction that now writes the cast's destination; null when none can.
NUR_Inst* mergeResultCast(TZC_PASS_WORKER* worker, NUR_Inst* cast) {
    TZC_DU_INFO* du = worker->duInfo;
    NUR_Operand* source = cast->src[0];
    NUR_Inst* writer = isPlainCast(cast) ? onlyWriterOf(du, cast, source) : nullptr;
    if (!writer || !canTakeCast(writer, cast) || !isOnlyReaderOf(du, writer, cast, source) ||
        !isUntouchedBetween(writer, cast, cast, cast->dest, /*mayNotRead=*/true)) {
        return nullptr;
    }
    trace(worker, "merges with instruction:\n", writer);
    Dest(cast->dest).withModifier(writer->dest->modifier).storeIn(writer->dest);
    return writer;
}

// The instruction that now reads the cast's source; null when none can.
NUR_Inst* mergeParameterCast(TZC_PASS_WORKER* worker, NUR_Inst* cast) {
    TZC_DU_INFO* du = worker->duInfo;
    NUR_Operand* source;
    NUR_Inst* reader = isPlainCast(cast) ? onlyReaderOf(du, cast, &source) : nullptr;
    if (!reader || !canTakeCast(reader, cast) || source->modifier ||
        !isOnlyWriterOf(du, reader, source, cast) ||
        !isUntouchedBetween(cast, reader, cast, cast->src[0], /*mayNotRead=*/false)) {
        return nullptr;
    }
    trace(worker, "merges with instruction:\n", reader);
    const uint32_t half = source->flags & kHalfOfPair;
    Value(cast->src[0]).swizzled(source->swizzle).storeIn(source);
    source->flags |= half;
    return reader;
}

}  // namespace

// One kind after the other, on fresh def-use information: a result may be the next parameter.
TZC_ERR tzc::mergeVisionCasts(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    if (!(optionsOf<TZC_FCP_OPTIONS>(worker)->opts & TZC_FCP_OPT_MERGE_CASTS) ||
        !anyInst(shader, isCast)) {
        return TZC_OK;
    }
    for (const uint32_t opcode : {NUR_OP_VX_ICASTD, NUR_OP_VX_ICASTP}) {
        TZC_TRY(require(worker, TZC_PASS_NEEDS_DU_CHAINS));
        Vector<NUR_Inst*> merged(worker->mm);
        for (NUR_Inst* cast : AllInsts(shader)) {
            if (cast->opcode != opcode) continue;
            report(worker, TZC_PASS_SPOILS_DEF_USE);
            trace(worker, "\nicast instruction:\n", cast);
            const NUR_Inst* into = opcode == NUR_OP_VX_ICASTD ? mergeResultCast(worker, cast)
                                                              : mergeParameterCast(worker, cast);
            cast->opcode = NUR_OP_MOV;  // in case it stays
            if (!into) continue;
            trace(worker, "into:\n", into);
            TZC_TRY(merged.push(cast));
        }
        for (NUR_Inst* cast : merged)
            TZC_TRY(NUR_Function_DeleteInstruction(functionOf(cast), cast));
    }
    return TZC_OK;
}
