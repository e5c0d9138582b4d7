// Counts the instructions that look the same. Now and then another one looks like one of them,
// since texts are only compared by a hash.
#include "opt/subexpressions/repeated_code.h"

#include <bit>

#include "opt/subexpressions/expressions.h"
#include "pass/options.h"

namespace tzc {

TZC_ERR RepeatedCode::find(const NUR_Function* function) {
    texts_.clear();
    for (const TZC_BASIC_BLOCK* block : blocksOf(cfgOf(function))) {
        if (!block->first) continue;
        for (const NUR_Inst* inst : instsOf(block)) TZC_TRY(texts_.push(textOf(inst)));
    }
    const uint32_t size = std::bit_ceil(8 * texts_.size());
    counts_.clear();
    TZC_TRY(counts_.resize(size));
    for (Text& text : texts_) {
        for (uint32_t* place : {&text.whole, &text.result}) {
            *place &= size - 1;
            counts_[*place] += counts_[*place] < 2;
        }
    }
    return TZC_OK;
}

RepeatedCode::Text RepeatedCode::textOf(const NUR_Inst* inst) {
    uint32_t hash = inst->opcode;
    const auto add = [&hash](const NUR_Operand* operand) {
        const uint32_t place =
            namesSymbol(operand->kind) ? operand->symbol->id : operand->immediate ^ operand->kind;
        hash = (hash ^ place ^ operand->swizzle << 20) * 0x9e3779b1;
        hash ^= hash >> 15;
    };
    if (inst->dest) add(inst->dest);
    const uint32_t result = hash;
    for (const NUR_Operand* source : sourcesOf(inst)) add(source);
    // Turned over, for without sources both would be one place, and count twice.
    return {~hash, result, optionFor(inst->opcode) == TZC_LCSE_OPT_LOADS};
}

// An instruction that looks the same may want the result again. A load is worth it also when the
// next one to its register loads something else, which then need not wait until this result has
// been used.
bool RepeatedCode::isWorthSaving(uint32_t number) const {
    const Text& text = texts_[number];
    return counts_[text.whole] > 1 || (text.isLoad && counts_[text.result] > 1);
}

}  // namespace tzc
