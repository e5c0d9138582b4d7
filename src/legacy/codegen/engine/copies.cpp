// An example of a source that has to be saved: `SIGN t1, t1` on a chip without such an instruction,
// with t1 in r1. The pattern has three rows, and each reads the source, which they name 2:
//
//     emit(MC_OP_SELECT, {1, 2, K, 2}, …)     mov        r2, r1
//                                             select.gz  r1, r2, c0.x, r2
//     emit(MC_OP_SELECT, {1, 2, K, 1}, …)     select.eq  r1, r2, c0.y, r1
//     emit(MC_OP_SELECT, {1, 2, -K, 1}, …)    select.lz  r1, r2, -c0.x, r1
//
// Without the move, the second row would find the result of the first in place of the source.
#include "legacy/codegen/engine/copies.h"

#include "legacy/codegen/engine/narrow.h"
#include "legacy/codegen/engine/operands.h"
#include "legacy/codegen/engine/send.h"

namespace tzc::cg {

ztSTATUS takeForPattern(ztCODEGEN* codegen, const Match& match, uint32_t enable,
                        ztCG_BINDING& binding) {
    ztCG_PLACE place;
    TZC_TRY(takeScratch(codegen,
                        {.type = _ztCG_MaskToVectorType(enable),
                         .mark = static_cast<int32_t>(match.first),
                         .isAligned = true},
                        &place));
    binding.enable = enable;
    binding.scratch = place.reg;
    return ztSTATUS_OK;
}

namespace {

// Makes the move, and lets the rows read its destination from now on. They also apply the source's
// modifiers, so the move does not.
ztSTATUS prepareCopy(ztCODEGEN* codegen, const Match& match, ztCG_BINDING& binding,
                     TZC_MC_INST* move) {
    sl::Source source = match.sourceOf(binding);
    source.negate = source.absolute = 0;
    *move = instruction(
        MC_OP_MOV, codegen->isDual16 ? _ztCG_TypeOfFormat(source.format) : uint32_t{MC_TYPE_F32});
    TZC_TRY(setSourceFromOperand(codegen, *move, 2, source));
    const uint32_t channels = sl::positionsRead(match.code[binding.sourceRow]);
    TZC_TRY(takeForPattern(codegen, match, channels, binding));
    setDest(*move, binding.scratch, binding.enable);
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS extendNarrowSources(ztCODEGEN* codegen, Match& match) {
    if (!codegen->extendedFormats.size()) return ztSTATUS_OK;
    for (ztCG_BINDING& binding : match.operands) {
        if (binding.sourceRow < 0 ||
            !needsExtension(codegen, match.code[binding.sourceRow], binding.sourceSlot))
            continue;
        TZC_MC_INST move;
        codegen->addressComponentsInUse = 0;
        TZC_TRY(prepareCopy(codegen, match, binding, &move));
        TZC_TRY(emitExtension(codegen, move, match.sourceOf(binding).format));
    }
    return ztSTATUS_OK;
}

ztSTATUS saveOverwrittenSources(ztCODEGEN* codegen, Match& match,
                                std::span<const ztCG_PATTERN_ROW> rowsBehind) {
    const uint32_t result = runOf(codegen->tree, sl::targetOf(match.last()));
    for (const ztCG_PATTERN_ROW& row : rowsBehind) {
        for (const int8_t reference : row.sources) {
            if (std::abs(reference) >= A) continue;
            ztCG_BINDING& binding = match.operands[std::abs(reference)];
            const bool isCopied = binding.scratch >= 0;
            if (binding.sourceRow < 0 || isCopied) continue;
            const sl::Source source = match.sourceOf(binding);
            if (!source.isTemp() || runOf(codegen->tree, source) != result) continue;
            // What works on 64 bits does so word by word: a row reads the words that it writes, and
            // no later one needs these.
            if (sl::isLong(source.format)) continue;
            TZC_MC_INST move;
            TZC_TRY(prepareCopy(codegen, match, binding, &move));
            TZC_TRY(emitMoveToScratch(codegen, match, move, source));
        }
    }
    return ztSTATUS_OK;
}

}  // namespace tzc::cg
