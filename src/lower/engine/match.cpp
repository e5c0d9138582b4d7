// The walk of the pattern engine, and when a pattern fits.
#include <algorithm>

#include "lower/engine/pattern.h"
#include "lower/operands.h"
#include "pass/pass_manager.h"
#include "support/try.h"
#include "tzc/nur/function.h"

using namespace tzc;

namespace {

// ---- two mentions of one operand

// Registers have no type of their own, so an int and a uint in the same register are the same.
bool haveSameComponents(const NUR_Operand* a, const NUR_Operand* b) {
    return componentOf(a) == componentOf(b) || (isInt32(a) && isInt32(b));
}

// A source is the same as a destination when it reads each written channel in its place.
bool haveSameChannels(const NUR_Operand* operand, const NUR_Operand* first) {
    if (operand->isDest == first->isDest) return operand->swizzle == first->swizzle;
    return NUR_Swizzle_KeepEnabledChannels(first->swizzle, operand->swizzle) == NUR_SWIZZLE_XYZW;
}

bool haveSameModifiers(const NUR_Operand* a, const NUR_Operand* b) {
    if (a->rounding != b->rounding) return false;
    if (a->isDest != b->isDest) return !a->modifier && !b->modifier;
    return a->modifier == b->modifier && a->modifierOrder == b->modifierOrder;
}

// Whether the operand is the one that was mentioned first.
bool isSame(const NUR_Operand* operand, const NUR_Operand* first) {
    if (operand->kind != first->kind) return false;
    if (isImmediate(operand))
        return operand->typeId == first->typeId && operand->immediate == first->immediate &&
               operand->immediateHigh == first->immediateHigh && haveSameModifiers(operand, first);
    return namesSymbol(operand->kind) && NUR_Operand_IsSameSymbolAndIndexing(operand, first) &&
           haveSameComponents(operand, first) && haveSameChannels(operand, first) &&
           haveSameModifiers(operand, first);
}

// ---- one pattern

bool opcodesFit(TZC_PATTERN_CONTEXT* context, const TZC_PATTERN& pattern, const NUR_Inst* inst) {
    for (const TZC_PATTERN_MATCH_INST& row : pattern.match) {
        if (!inst || !context->compare(context, &row, inst)) return false;
        if (row.condition != kAnyCondition && row.condition != inst->condition) return false;
        inst = inst->next;
    }
    return true;
}

// The operands that the references of a row stand for, in their order. It keeps those of the last
// instruction, since most patterns of a list are tried on the same one.
class SlotReader {
  public:
    // Null behind the last.
    std::span<NUR_Operand* const, kPatternSlotCount> read(NUR_Inst* inst, uint32_t iteratorMode) {
        if (inst_ == inst && mode_ == iteratorMode) return slots_;
        inst_ = inst;
        mode_ = iteratorMode;
        if (std::ranges::all_of(sourcesOf(inst), holdsNoOthers)) {
            std::ranges::fill(slots_, nullptr);
            slots_[0] = inst->dest;
            std::ranges::copy(sourcesOf(inst), slots_ + (inst->dest != nullptr));
            return slots_;
        }
        NUR_OperandIterator operands;
        NUR_OperandIterator_Init(inst, &operands, iteratorMode, /*skipUndefined=*/false);
        NUR_Operand* operand = NUR_OperandIterator_First(&operands);
        for (NUR_Operand*& slot : slots_) {
            slot = operand;
            if (operand) operand = NUR_OperandIterator_Next(&operands);
        }
        return slots_;
    }

  private:
    static bool holdsNoOthers(const NUR_Operand* source) {
        return source && source->kind != NUR_OPND_TEXLD && source->kind != NUR_OPND_ARRAY;
    }

    const NUR_Inst* inst_ = nullptr;
    uint32_t mode_;
    NUR_Operand* slots_[kPatternSlotCount];
};

// Binds each reference to its operand. One that is bound already must be the same operand. At the
// first 0 the instruction must have no operand, or an undefined one: so a row that names two
// operands does not fit an instruction with three. At further 0s it may have anything.
bool bindOperands(TZC_PATTERN_CONTEXT* context, const TZC_PATTERN_MATCH_INST& row,
                  std::span<NUR_Operand* const, kPatternSlotCount> operands) {
    bool hadZero = false;
    for (uint32_t slot = 0; slot < kPatternSlotCount; ++slot) {
        const int8_t reference = row.references[slot];
        NUR_Operand* operand = operands[slot];
        if (!operand) return hadZero || !reference;
        if (!reference) {
            if (!hadZero && operand->kind != NUR_OPND_UNDEF) return false;
            hadZero = true;
            continue;
        }
        NUR_Operand*& bound = context->bound[reference];
        if (!bound) bound = operand;
        if (bound != operand && !isSame(operand, bound)) return false;
    }
    return true;
}

bool predicatesHold(TZC_PATTERN_CONTEXT* context, const TZC_PATTERN_MATCH_INST& row,
                    NUR_Inst* inst) {
    const auto end = std::ranges::find(row.predicates, nullptr);
    const std::span predicates(std::begin(row.predicates), end);
    const auto holds = [&](PatternPredicate predicate) { return predicate(context, inst); };
    return row.needsOnlyOne ? std::ranges::any_of(predicates, holds)
                            : std::ranges::all_of(predicates, holds);
}

bool fits(TZC_PATTERN_CONTEXT* context, const TZC_PATTERN& pattern, NUR_Inst* inst,
          SlotReader& reader) {
    if (!opcodesFit(context, pattern, inst)) return false;
    const uint32_t mode = pattern.flags & TZC_PATTERN_WHOLE_MODIFIERS
                              ? NUR_ITERATE_ARRAYS
                              : NUR_ITERATE_ARRAYS | NUR_ITERATE_TEXLD;
    std::ranges::fill(context->bound, nullptr);
    for (const TZC_PATTERN_MATCH_INST& row : pattern.match) {
        if (!bindOperands(context, row, reader.read(inst, mode)) ||
            !predicatesHold(context, row, inst))
            return false;
        inst = inst->next;
    }
    return true;
}

// ---- the walk

// `before` is the instruction in front of the replacement, *outBehind the one behind it.
TZC_ERR replace(TZC_PATTERN_CONTEXT* context, NUR_Function* function, const TZC_PATTERN& pattern,
                NUR_Inst* before, NUR_Inst** outBehind) {
    context->hasChanged = true;
    TZC_TRY(insertReplacement(context, pattern));
    if (context->chains)
        TZC_TRY(keepChains(context, pattern, before ? before->next : firstInst(function)));
    NUR_Inst* inst = context->matched;
    for (size_t i = 0; i < pattern.match.size(); ++i) {
        NUR_Inst* next = inst->next;
        TZC_TRY(NUR_Function_DeleteInstruction(function, inst));
        inst = next;
    }
    *outBehind = inst;
    return TZC_OK;
}

TZC_ERR transform(TZC_PATTERN_CONTEXT* context, NUR_Function* function) {
    for (NUR_Inst* inst = firstInst(function); inst;) {
        // The choice of the list may itself put instructions in front of this one. A replacement
        // takes them into the chains. Without one, the chains do not know them.
        NUR_Inst* before = inst->prev;
        const PatternList list = context->getPattern(context, inst);
        const TZC_PATTERN* pattern = list.empty() ? nullptr : findPattern(context, list, inst);
        TZC_TRY(context->error);
        const bool isReplaced = pattern && !(pattern->flags & TZC_PATTERN_KEEP);
        if (!isReplaced && inst->prev != before) context->chains = nullptr;
        inst = inst->next;
        if (!pattern) continue;
        if (passWatcher) passWatcher->matches(*pattern, list.data(), list.size());

        if (isReplaced) TZC_TRY(replace(context, function, *pattern, before, &inst));
        if (pattern->flags & TZC_PATTERN_RESUME_AT_NEW) {
            inst = before ? before->next : firstInst(function);
        } else if (pattern->flags & TZC_PATTERN_RESUME_BEFORE) {
            inst = before ? before : firstInst(function);
        }
    }
    return TZC_OK;
}

}  // namespace

const TZC_PATTERN* tzc::findPattern(TZC_PATTERN_CONTEXT* context, PatternList list,
                                    NUR_Inst* inst) {
    context->matched = inst;
    SlotReader reader;
    for (const TZC_PATTERN& pattern : list) {
        if (fits(context, pattern, inst, reader)) return &pattern;
    }
    return nullptr;
}

void tzcPATN_Initialize(TZC_PATTERN_CONTEXT* context, void* callbackData, NUR_Shader* shader,
                        TZC_MM* mm, PatternChoice getPattern, PatternCompare compare) {
    *context = {.callbackData = callbackData,
                .shader = shader,
                .mm = mm,
                .getPattern = getPattern,
                .compare = compare};
}

TZC_ERR tzcPATN_Transform(TZC_PATTERN_CONTEXT* context) {
    for (NUR_Function* function : functionsOf(context->shader)) {
        TZC_TRY(transform(context, function));
    }
    return TZC_OK;
}

void tzcPATN_Finalize(TZC_PATTERN_CONTEXT* context) {
    context->matched = nullptr;
    std::ranges::fill(context->bound, nullptr);
    std::ranges::fill(context->temporaries, nullptr);
}
