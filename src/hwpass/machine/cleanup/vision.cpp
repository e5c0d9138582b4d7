// Vision instructions: the casts that front ends put around them, the pairs of sources that lie in
// two registers in a row, and the third sources that are read without a swizzle.
#include <array>

#include "analysis/def_use/def_use.h"
#include "hwpass/edit.h"
#include "hwpass/machine/cleanup/steps.h"
#include "hwpass/walks.h"
#include "nur/symbol/reg_symbol.h"
#include "support/dumper.h"
#include "support/map.h"
#include "tzc/nur/api.h"

using namespace tzc;

// ---- casts
//
// A VX_ICASTP gives a source of the vision instruction behind it another type, and a VX_ICASTD the
// result of the one before. The chip has neither. It need not: a vision instruction can itself read
// what the one has read, and write what the other has written.
//
//     VX_ICASTP   s, a
//     VX_ABSDIFF  t, s, a   ->   VX_ABSDIFF  r, a, a
//     VX_ICASTD   r, t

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

// The instruction that now writes the cast's destination; null when none can.
NUR_Inst* mergeResultCast(TZC_PASS_WORKER* worker, NUR_Inst* cast) {
    NUR_Operand* source = cast->src[0];
    NUR_Inst* writer;
    if (!isPlainCast(cast) ||
        !tzcDU_GetUniqueDefOfUsage(worker->duInfo, cast, source, 0, &writer) ||
        !canTakeCast(writer, cast) ||
        !tzcDU_IsUniqueUsageOfDef(worker->duInfo, writer, cast, source, 0, nullptr, nullptr,
                                  nullptr) ||
        !isUntouchedBetween(writer, cast, cast, cast->dest, /*mayNotRead=*/true)) {
        return nullptr;
    }
    trace(worker, "merges with instruction:\n", writer);
    Dest(cast->dest).withModifier(writer->dest->modifier).storeIn(writer->dest);
    return writer;
}

// The instruction that now reads the cast's source; null when none can.
NUR_Inst* mergeParameterCast(TZC_PASS_WORKER* worker, NUR_Inst* cast) {
    NUR_Inst* reader;
    NUR_Operand* source;
    if (!isPlainCast(cast) ||
        !tzcDU_GetUniqueUsageOfDef(worker->duInfo, cast, true, &reader, &source, nullptr) ||
        !canTakeCast(reader, cast) || source->modifier ||
        !tzcDU_IsUniqueDefOfUsage(worker->duInfo, reader, source, 0, cast, nullptr) ||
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

// ---- pairs

namespace {

TZC_ERR _tzcFCP_CopySrcToTemp(NUR_Inst* inst, uint32_t index) {
    NUR_Operand* source = inst->src[index];
    Emitter code = Emitter::before(inst);
    const Value copy = code.mov(source->typeId, withoutModifiers(source));
    TZC_TRY(code.finish());
    readFrom(source, copy.symbol());
    source->swizzle = copy.operand().swizzle;
    return TZC_OK;
}

// Both halves of a pair must be in registers, and no register can lie beside two others. What does
// not fit is copied here, where the scheduler can still find a place for the copy. Register
// allocation looks again, at the final code (codegen/regalloc/prepare.cpp), and also copies what is
// left to it here, such as a register that is both halves.
class Pairs {
  public:
    explicit Pairs(TZC_MM* mm) : pairOfReg_(mm) {}

    TZC_ERR fit(NUR_Inst* inst, uint32_t first, bool* outChanged) {
        const Pair wanted = pairAt(inst, first);
        const bool isFree = !hasOtherPair(wanted[0], wanted) && !hasOtherPair(wanted[1], wanted);
        for (const uint32_t half : {0, 1}) {
            if (isFree && wanted[half] != NUR_NONE) continue;
            TZC_TRY(_tzcFCP_CopySrcToTemp(inst, first + half));
            *outChanged = true;
        }
        const Pair pair = pairAt(inst, first);
        for (const uint32_t reg : pair) TZC_TRY(pairOfReg_.set(reg, pair));
        return TZC_OK;
    }

  private:
    using Pair = std::array<uint32_t, 2>;  // NUR_NONE for what is in no register

    static Pair pairAt(const NUR_Inst* inst, uint32_t first) {
        const auto registerIn = [](const NUR_Operand* source) {
            return symbolIn(source) && !isIndexed(source) ? firstRegOf(source->symbol) : NUR_NONE;
        };
        return {registerIn(inst->src[first]), registerIn(inst->src[first + 1])};
    }

    bool hasOtherPair(uint32_t reg, const Pair& pair) const {
        return pairOfReg_.get(reg, pair) != pair;
    }

    Map<uint32_t, Pair> pairOfReg_;
};

// ---- third sources

// Whether the third source must be read without a swizzle: in most vision instructions, its bits
// serve other fields.
bool needsWholeThirdSource(const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    const bool hasSwizzle = takesImage(opcode) || opcode == NUR_OP_VX_IACCSQ ||
                            opcode == NUR_OP_VX_LERP || opcode == NUR_OP_VX_MULSHIFT ||
                            opcode == NUR_OP_VX_BILINEAR || opcode == NUR_OP_VX_ATOMICADD;
    const NUR_Operand* source = sourceAt(inst, 2);
    return !hasSwizzle && (symbolIn(source) || isOfKind(source, NUR_OPND_CONST)) &&
           source->swizzle != NUR_SWIZZLE_XYZW;
}

// `border` is the function's copy of the border value, once there is one.
TZC_ERR copyThirdSource(NUR_Inst* inst, const NUR_Symbol** border) {
    NUR_Operand* source = inst->src[2];
    const bool isBorder = inst->opcode == NUR_OP_VX_CLAMP && uniformIn(source) &&
                          source->symbol->storageClass == NUR_UNIFORM_CONST_BORDER_VALUE;
    const NUR_Symbol* copy = isBorder ? *border : nullptr;
    if (!copy) {
        const NUR_BuiltinTypeInfo& type = typeInfo(source);
        const bool isPacked = type.flags & NUR_BUILTIN_PACKED;
        const uint32_t typeId = isPacked ? uint32_t{NUR_TYPE_UINT_X4}
                                         : vectorType(type.componentTypeId, NUR_CHANNEL_COUNT);
        Emitter code = isBorder ? Emitter::atStart(functionOf(inst)) : Emitter::before(inst);
        copy = code.mov(typeId, withoutModifiers(source).as(typeId)).symbol();
        TZC_TRY(code.finish());
        if (isBorder) *border = copy;
    }
    readFrom(source, copy);
    source->swizzle = NUR_SWIZZLE_XYZW;
    source->flags |= NUR_OPNDFLAG_FULL_READ;
    return TZC_OK;
}

}  // namespace

TZC_ERR tzc::fitVisionSources(TZC_PASS_WORKER* worker) {
    Pairs pairs(worker->mm);
    bool isChanged = false;
    for (NUR_Function* function : functionsOf(shaderOf(worker))) {
        const NUR_Symbol* border = nullptr;
        for (NUR_Inst* inst : instsOf(function)) {
            if (!isVision(inst->opcode)) continue;
            if (needsWholeThirdSource(inst)) {
                TZC_TRY(copyThirdSource(inst, &border));
                isChanged = true;
            }
            const uint32_t first = pairedSourceOf(inst);
            if (first != NUR_NONE) TZC_TRY(pairs.fit(inst, first, &isChanged));
        }
    }
    if (isChanged) report(worker, TZC_PASS_SPOILS_CFG);  // the entry block may have a copy
    return TZC_OK;
}
