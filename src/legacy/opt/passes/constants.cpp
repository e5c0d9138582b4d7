// Puts constants in place of the temps that hold them, and computes what has only constants left:
//
//     MOV  t, 2             MOV  t, 2
//     MUL  u, t, 3          MOV  u, 6
//     ADD  v, a, list[u]    ADD  v, a, list[6]
//
// It sees through the jumps that its constants decide. Otherwise a row of ifs, each of which
// decides the next, would take a round of all passes for each.
#include "legacy/opt/passes/constants.h"

#include "legacy/opt/passes/arithmetic.h"
#include "nur/constant/fold.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

void becomeMove(ztSL_INSTRUCTION& inst, const Source& source) {
    inst.opcode = ztSL_MOV;
    setSource(inst, 0, source);
    setSource(inst, 1, {});
}

enum Outcome : uint8_t {
    kOpen,
    kOther,  // the source beside the number
    kZero,
    kOne
};

// What an operation of a number n and another source a comes down to.
struct Identity {
    uint32_t opcode;
    Outcome outcomes[2][2];  // by the source that the number is, and by n
};
constexpr Identity kIdentities[] = {
    {ztSL_ADD, {{kOther, kOpen}, {kOther, kOpen}}},  // 0 + a, a + 0
    {ztSL_SUB, {{kOpen, kOpen}, {kOther, kOpen}}},   // a - 0
    {ztSL_MUL, {{kZero, kOther}, {kZero, kOther}}},  // 0 * a, 1 * a, a * 0, a * 1
    {ztSL_DIV, {{kZero, kOpen}, {kOpen, kOther}}},   // 0 / a, a / 1
    {ztSL_POW, {{kZero, kOne}, {kOne, kOther}}},     // 0 ^ a, 1 ^ a, a ^ 0, a ^ 1
};

// Makes an operation a MOV when its source `which` is a 0 or a 1 that decides it. The formats up to
// UINT16 have 32 bits or fewer.
bool applyIdentity(ztSL_INSTRUCTION& inst, uint32_t which) {
    const Source number = sourceOf(inst, which), other = sourceOf(inst, 1 - which);
    const uint32_t format = inst.target.format;
    if (!number.isConstant() || other.isConstant() || number.format != format ||
        other.format != format || format > ztSL_UINT16 || format == ztSL_BOOL || inst.rounding ||
        (inst.saturate && format != ztSL_FLOAT))
        return false;
    const Identity* identity = std::ranges::find(kIdentities, inst.opcode, &Identity::opcode);
    const uint32_t one = format == ztSL_FLOAT ? std::bit_cast<uint32_t>(1.0f) : 1;
    const uint32_t bits = applyModifiers(number, number.bits());
    const bool isZero = format == ztSL_FLOAT ? std::bit_cast<float>(bits) == 0 : bits == 0;
    if (identity == std::end(kIdentities) || (!isZero && bits != one)) return false;
    const Outcome outcome = identity->outcomes[which][isZero ? 0 : 1];
    if (outcome == kOpen) return false;
    becomeMove(inst, outcome == kOther
                         ? other
                         : constant(outcome == kOne ? one : 0, format, number.precision));
    return true;
}

class Propagation {
  public:
    explicit Propagation(ztOPTIMIZER* optimizer) : optimizer_(optimizer), flow_(optimizer->flow) {}

    ztSTATUS run() {
        TZC_TRY(known_.grow(flow_.values.size()));
        TZC_TRY(ways_.grow(flow_.blocks.size()));
        bool hasChanged = false, isPreviousEdited = false;
        for (ztOPT_CODE* code : flow_.order) {
            if (code == flow_.blocks[code->flow.block].first) enter(code->flow.block);
            if (!hasPlainRegisters(code->instruction)) continue;
            // The first half of a select passes its new source 0 on to the second, in
            // tryReplaceSource().
            bool isEdited = code->joinsPrevious && isPreviousEdited;
            for (const uint32_t which : {0, 1})
                isEdited |= substitute(code, which) || resolveIndex(code, which);
            isEdited |= fold(code);
            if (isEdited) TZC_TRY(rereadOperands(optimizer_, code));
            hasChanged |= isEdited;
            isPreviousEdited = isEdited;
            noteDecision(code);
        }
        if (!hasChanged) return ztSTATUS_OK;
        TZC_TRY(endUpkeep(optimizer_));
        TZC_TRY(dumpIfAsked(optimizer_, "Propagated constants in the shader"));
        return kChanged;
    }

  private:
    // What is known of the ways out of a block that the walk has passed.
    struct Ways {
        bool isNeverReached;
        uint32_t neverTaken;  // a successor, or 0
    };

    bool isClosed(uint32_t from, uint32_t to) const {
        return ways_[from].isNeverReached || ways_[from].neverTaken == to;
    }

    // Finds whether any way into the block is open, and which merged values are constants. Ways
    // from the end of a loop, whose blocks the block dominates, do not make it reached. The start
    // of a function, a block without codes, never comes here, and its way is open.
    void enter(uint32_t at) {
        const Block& block = flow_.blocks[at];
        bool isReached = false;
        for (uint32_t link = block.predecessors; link; link = flow_.links[link].next) {
            const uint32_t from = flow_.links[link].value;
            isReached |= !isClosed(from, at) && !block.dominates(flow_.blocks[from]);
        }
        ways_[at].isNeverReached = !isReached;
        for (uint32_t merge = block.merges; merge; merge = flow_.values[merge].nextMerge)
            known_[merge] = commonOperand(merge, at);
    }

    // Notes which way a jump that compares constants never takes.
    void noteDecision(const ztOPT_CODE* code) {
        const ztSL_INSTRUCTION& inst = code->instruction;
        const auto isGiven = [](const ztSL_SOURCE& source) {
            return source.kind == ztSL_KIND_CONSTANT || source.kind == ztSL_KIND_NONE;
        };
        const auto [next, target] = flow_.blocks[code->flow.block].successors;
        if (inst.opcode != ztSL_JMP || !inst.target.condition || next == target ||
            !(optimizer_->optionWord & ztOPTIMIZE_REDUNDANT_CHECKS) ||
            !std::ranges::all_of(inst.source, isGiven))
            return;
        if (const std::optional<bool> verdict = isTaken(optimizer_, code))
            ways_[code->flow.block].neverTaken = *verdict ? next : target;
    }

    // The constant that a merged value is, whichever open way has been taken.
    Known commonOperand(uint32_t merge, uint32_t block) const {
        Known common{};
        for (uint32_t link = flow_.values[merge].operands; link; link = flow_.links[link].next) {
            const Known known = known_[flow_.links[link].value];
            if (isClosed(flow_.links[link].from, block)) continue;
            if (!known.isKnown || (common.isKnown && known != common)) return {};
            common = known;
        }
        return common;
    }

    Known ztOpt_AllDefinitionsSameConstant(const Read* read) const {
        if (!read) return {};
        const Known common = known_[read->values[std::countr_zero(read->components)]];
        for (const uint32_t value : read->values)
            if (value != kNotRead && known_[value] != common) return {};
        return common;
    }

    // Puts a constant in place of a temp that holds it.
    bool substitute(ztOPT_CODE* code, uint32_t which) {
        const Source old = sourceOf(code->instruction, which);
        // The chip stores from registers, so a constant would soon be copied to one again.
        const bool stores =
            hasFlag(code->instruction, kWritesMemory) && !hasFlag(code->instruction, kAtomic);
        if (!old.isTemp() || old.isIndexed() || stores) return false;
        const Known known =
            ztOpt_AllDefinitionsSameConstant(readAt(optimizer_, code, placeOfSource(which)));
        if (!known.isKnown ||
            (known.format != old.format && !(isWord(known.format) && isWord(old.format))))
            return false;
        return tryReplaceSource(
            code, which, constant(applyModifiers(old, known.bits), old.format, old.precision));
    }

    // Names the element itself where the index register holds a constant.
    bool resolveIndex(ztOPT_CODE* code, uint32_t which) {
        Source source = sourceOf(code->instruction, which);
        if (!source.isIndexed() || source.isConstant()) return false;
        const Known known =
            ztOpt_AllDefinitionsSameConstant(readAt(optimizer_, code, placeOfIndex(which)));
        if (!known.isKnown || known.format > ztSL_UINT16) return false;
        const int32_t index =
            known.format == ztSL_FLOAT
                ? truncateToInteger(std::bit_cast<float>(known.bits), /*isUnsigned=*/false)
                : known.bits;
        const int64_t offset = int64_t{index} + source.offset();
        // The field of the index register will hold it.
        if (offset < 0 || offset > kLastIndexRegister) return false;
        source.indexMode = ztSL_NOT_INDEXED;
        const uint32_t number = source.number() + offset;
        if (source.isTemp()) {
            if (!optimizer_->tempArray[source.number()].range.holds(number)) return false;
            source = source.atOffset(0);
            source.setNumber(number);
            // Its array may need no index any more, which the next pass has to find out. This only
            // marks the flow as outdated: the walk goes on with it.
            ztOpt_DestroyDataFlow(optimizer_);
        } else if (source.kind == ztSL_KIND_SAMPLER) {
            int32_t element = 0;
            const ztUNIFORM* sampler =
                ztSHADER_FindSamplerUniformByIndex(optimizer_->shader, number, &element);
            if (!sampler) return false;
            source = read(sampler).atOffset(element);
        } else if (source.isUniform() && reaches(source.number(), offset)) {
            source = source.atOffset(offset);
        } else {  // it lies behind the uniform; or an input or output keeps its index
            return false;
        }
        return tryReplaceSource(code, which, source);
    }

    // Whether that many registers behind its start there still is a part of the uniform.
    bool reaches(uint32_t uniform, int32_t row) const {
        const int32_t position = uniformPosition(optimizer_->shader, uniform);
        int32_t leaf, rowInLeaf;
        return !failed(ztSHADER_GetUniformIndexingRange(optimizer_->shader, position, row, nullptr,
                                                        &leaf, &rowInLeaf));
    }

    // Makes an operation on constants a MOV of its result, and notes what it writes.
    bool fold(ztOPT_CODE* code) {
        ztSL_INSTRUCTION& inst = code->instruction;
        if (roleOf(inst) != Role::Written || isInGroup(code) ||
            optimizer_->tempArray[targetOf(inst).number()].isUntouchable())
            return false;
        bool hasChanged = applyIdentity(inst, 0) || applyIdentity(inst, 1);
        if (const auto result = ztOpt_EvaluateConstantCode(inst); result && !isCopy(inst)) {
            becomeMove(inst, constant(*result, inst.target.format, inst.target.precision));
            inst.saturate = false;
            hasChanged = true;
        }
        for (const Value& value : valuesOf(optimizer_, code))
            if (!value.operands) known_[&value - flow_.values.begin()] = constantOf(inst);
        return hasChanged;
    }

    ztOPTIMIZER* optimizer_;
    const Flow& flow_;
    Scratch<Known> known_;  // by value
    Scratch<Ways> ways_;    // by block
};

}  // namespace

ztSTATUS ztOpt_PropagateConstants(ztOPTIMIZER* optimizer) {
    TZC_TRY(needReads(optimizer));
    return Propagation(optimizer).run();
}
