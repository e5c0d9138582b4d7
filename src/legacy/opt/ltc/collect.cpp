// Load-time constants: instructions that depend only on uniforms and constants are copied into an
// array that the driver evaluates, and the shader reads their results from new uniforms. When
// `scale` is a uniform, the driver gets the ADD, and the shader keeps a MOV:
//
//     ADD  t, scale, 1          MOV  t, ltc_uniform_0
//     MUL  u, t, color          MUL  u, t, color
//
// The array runs straight through, and all writers of a temp share one slot of the driver's table.
// So an instruction belongs there only when each component that it reads comes from the latest
// writer that is there too.
//
// ztOpt_FindLoadTimeConstants() collects such expressions, choose() decides which get a uniform,
// and ztOpt_MakeLoadTimeConstantUniforms() makes these. One of two rules holds for a whole shader:
//
// - Usually cost decides. An expression that costs the shader no more than to read a uniform stays
//   there: see ownCost() and isWorthwhile(). Equal expressions share a uniform, so that later
//   passes see that they are equal.
// - With compareFunctionWorkaround, for a listed application, the driver computes all that it can,
//   whatever it costs the shader, and no uniform is shared. Then the array may also hold loads from
//   uniform blocks, and branches whose two arms write the same (Diamond).
#include "config/gates.h"
#include "legacy/opt/ltc/numbering.h"
#include "legacy/opt/ltc/rules.h"
#include "legacy/opt/passes/arithmetic.h"
#include "legacy/opt/passes/passes.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/shader.h"
#include "tzc/hints.h"
#include "tzc/legacy/dump.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

constexpr uint32_t kTraceCollection = 8;
constexpr uint32_t kHighestCost = 1000;  // as far as it is counted

// The same temp, components, type and precision.
bool haveOneTarget(const ztSL_INSTRUCTION& a, const ztSL_INSTRUCTION& b) {
    return !std::memcmp(&a.target, &b.target, sizeof a.target);
}

// The code of an if with an else, between its first jump and the place where the arms meet.
struct Diamond {
    ztOPT_CODE* arms[2];
    ztOPT_CODE* join;
};

// `JMP.c second; first arm; JMP join; second arm`. An equality may come as a jump over a jump:
// `JMP.EQ first; JMP second; first arm; JMP join; second arm`.
std::optional<Diamond> diamondAt(const ztOPT_CODE* jump) {
    const ztSL_INSTRUCTION& inst = jump->instruction;
    const uint32_t format = inst.source[0].format;
    const auto isComparable = [&](const ztSL_SOURCE& source) {
        return source.kind != ztSL_KIND_NONE && isScalar(source) && source.format == format &&
               !source.negate && !source.absolute;
    };
    // The evaluator compares two words of one format, without modifiers. And nobody else may jump
    // to where this one goes, further down.
    if (inst.target.condition < ztSL_COND_NE || inst.target.condition > ztSL_COND_GE ||
        !isWord(format) || !std::ranges::all_of(inst.source, isComparable) ||
        jump->target->id <= jump->id || jump->target->jumpCount != 1)
        return std::nullopt;
    Diamond diamond = {{jump->next, jump->target}};
    if (isGoto(jump->next->instruction)) {
        diamond = {{jump->target, jump->next->target}};
        if (inst.target.condition != ztSL_COND_EQ || jump->next->jumpCount ||
            jump->target != jump->next->next || diamond.arms[1]->jumpCount != 1)
            return std::nullopt;
    } else if (jump->next->jumpCount) {
        return std::nullopt;
    }
    if (diamond.arms[1]->id <= diamond.arms[0]->id) return std::nullopt;
    const ztOPT_CODE* exit = diamond.arms[1]->prev;
    const uint32_t length = exit->id - diamond.arms[0]->id;
    if (!isGoto(exit->instruction) || exit->jumpCount ||
        exit->target->id != diamond.arms[1]->id + length)
        return std::nullopt;
    diamond.join = exit->target;
    return diamond;
}

class Collector {
  public:
    explicit Collector(ztOPTIMIZER* optimizer)
        : optimizer_(optimizer), shader_(optimizer->shader), flow_(optimizer->flow) {}

    ztSTATUS run() {
        TZC_TRY(temps_.grow(optimizer_->tempArray.size() + 1));
        TZC_TRY(marks_.grow(optimizer_->codes.size()));
        TZC_TRY(numbering_.prepare(optimizer_->codes.size()));
        for (const ztOPT_FUNCTION* function : optimizer_->calleesFirst)
            TZC_TRY(ztOpt_FindLoadTimeConstants(function));
        TZC_TRY(choose());
        TZC_TRY(ztOpt_MakeLoadTimeConstantUniforms());
        TZC_TRY(rekeySplitMatrices());
        return finish(optimizer_, shader_->ltcUniformCount, "After Loadtime Constant Folding");
    }

  private:
    struct Temp {
        uint32_t slot;                 // in the driver's table, from 1
        uint8_t components;            // that hold a load-time constant
        const ztOPT_CODE* latest[4];   // the collected code that has written each component last
        uint32_t latestExpression[4];  // and its expression
    };
    // How the code that stays in the shader reads a result t, which a uniform is to replace.
    enum Use : uint8_t {
        kReadsUniform = 1,       // MUL r, t, x: could read the uniform itself
        kReadsBesideNumber = 2,  // MUL r, t, 2: could, as the only one of its kind: noteReader()
        kReadsProduct = 4,       // ADD r, t, x, where t is a product: could multiply too
        kReadsRegister = 8,      // MOV r, t: one copy, where t was computed, would serve all these
        kReadsBesideOther = 16,  // MUL r, t, u, with a uniform u: each would need its own copy
    };
    struct Mark {
        bool isCollected;
        bool isChosen;  // to get a uniform
        uint8_t uses;
        uint32_t copies;         // for readers that would each need one
        const ztOPT_CODE* twin;  // of a code in a second arm: its like in the first
    };
    struct Expression {
        ztOPT_CODE* code;    // null for the reciprocal in a quotient
        uint32_t number;     // of the first with the same value
        uint32_t cost;       // of it and what it reads, in instructions of the chip
        bool readsUniform;   // or what it reads does
        ztUNIFORM* uniform;  // of the first, for all with its value
    };

    void _AddToTempRegList(uint32_t temp, uint32_t components) {
        const uint32_t old = temps_[temp].components, key = tempKey(temp, components);
        temps_[temp].components |= components;
        if (!ztDumpOption(kTraceCollection)) return;
        if (old)
            ztoOS_Print("_AddToTempRegList(Index=%#x [%d.%#x]): update %#x to %#x", key, temp,
                        components, tempKey(temp, old), tempKey(temp, old | components));
        else
            ztoOS_Print("_AddToTempRegList(Index=%#x  [%d.%#x]): added new index", key, temp,
                        components);
    }

    void _RemoveTempComponentsFromLTCTempRegList(uint32_t temp, uint32_t components) {
        const uint32_t old = temps_[temp].components;
        const uint32_t left = temps_[temp].components &= ~components;
        if (left == old || !ztDumpOption(kTraceCollection)) return;
        if (left)
            ztoOS_Print("%s(TempIndex=%d): update %#x to %#x", __func__, temp, tempKey(temp, old),
                        tempKey(temp, left));
        else
            ztoOS_Print("%s(TempIndex=%d)", __func__, temp);
    }

    // What the code writes is no load-time constant from here on. A CALL writes all that its callee
    // does.
    void ztOpt_MarkNotLoadTimeConstant(const ztOPT_CODE* code) {
        const std::span values = valuesOf(optimizer_, code);
        for (size_t i = 0; i < values.size();) {
            const uint32_t cell = values[i].slot / 4;
            uint32_t components = 0;
            for (; i < values.size() && values[i].slot / 4 == cell; ++i)
                components |= 1u << values[i].slot % 4;
            _RemoveTempComponentsFromLTCTempRegList(cell, components);
        }
    }

    // The value is that of the code, or is merged from it and its like in the other arm.
    bool comesFrom(const Value& value, const ztOPT_CODE* code) const {
        if (value.code || !value.operands) return value.code == code;
        const ztOPT_CODE* twin = marks_[code->id].twin;
        for (uint32_t link = value.operands; link; link = flow_.links[link].next) {
            const ztOPT_CODE* definer = flow_.values[flow_.links[link].value].code;
            if (!twin || (definer != code && definer != twin)) return false;
        }
        return true;
    }

    bool ztOpt_CheckSourceDefinitionsLTC(const Read& read) const {
        const Temp& temp = temps_[read.cell];
        if (read.components & ~temp.components) return false;
        for (uint32_t component = 0; component < 4; ++component)
            if (read.components >> component & 1 &&
                !comesFrom(flow_.values[read.values[component]], temp.latest[component]))
                return false;
        return true;
    }

    // The address of a block is there to be loaded from; a sum would lose the bounds behind it.
    bool ztOpt_IsLoadTimeConstantSource(const ztOPT_CODE* code, uint32_t which) const {
        const Source source = sourceOf(code->instruction, which);
        const ztUNIFORM* uniform =
            source.isUniform() ? uniformByNumber(shader_, source.number()) : nullptr;
        if (uniform && uniform->category == ztUNIFORM_BLOCK_ADDRESS &&
            code->instruction.opcode != ztSL_LOAD)
            return false;
        // The evaluator takes an index for a float when the last write to its register was one.
        if (source.isUniform())
            return isKnownAtLoadTime(uniform) &&
                   !(source.isIndexed() && optimizer_->tempArray[source.indexReg].isMixed());
        return source.kind == ztSL_KIND_NONE || source.isConstant() ||
               (source.isTemp() && isDirect(source));
    }

    bool hasKnownOperands(const ztOPT_CODE* code) const {
        return code->flow.isReachable && ztOpt_IsLoadTimeConstantSource(code, 0) &&
               ztOpt_IsLoadTimeConstantSource(code, 1) &&
               std::ranges::all_of(readsOf(optimizer_, code), [&](const Read& read) {
                   return ztOpt_CheckSourceDefinitionsLTC(read);
               });
    }

    // The driver hands the evaluator what lies there.
    bool loadsFromUniformBlock(const ztOPT_CODE* code) const {
        const ztSL_INSTRUCTION& inst = code->instruction;
        if (!optimizer_->compareFunctionWorkaround || inst.opcode != ztSL_LOAD || isInGroup(code) ||
            !isWord(inst.target.format) || !sourceOf(inst, 0).isUniform())
            return false;
        const ztUNIFORM* address = uniformByNumber(shader_, sourceOf(inst, 0).number());
        return address && address->category == ztUNIFORM_BLOCK_ADDRESS;
    }

    bool ztOpt_CheckLoadTimeConstantCode(const ztOPT_CODE* code) const {
        const ztSL_INSTRUCTION& inst = code->instruction;
        if (ztDumpOption(kTraceCollection)) dbg_dumpCode(optimizer_, code);
        if (!hasPlainTarget(optimizer_, inst) || !hasKnownOperands(code)) return false;
        // A quotient is two expressions, and a jump over it counts one for each code.
        if (inst.opcode == ztSL_DIV && optimizer_->compareFunctionWorkaround) return false;
        if (inst.opcode != ztSL_SET)
            return canEvaluate(shader_, inst) || loadsFromUniformBlock(code);
        // A SET counts only as half of a select.
        const ztSL_INSTRUCTION& other =
            (code->joinsPrevious ? code->prev : code->next)->instruction;
        return isInGroup(code) && canEvaluate(shader_, inst) &&
               other.target.enable == inst.target.enable;
    }

    // Copies an instruction for the driver. There a temp has the number of its slot, which is the
    // place of the first expression that writes it.
    ztSTATUS addExpression(ztSL_INSTRUCTION inst, ztOPT_CODE* code) {
        const uint32_t index = expressions_.size();
        TZC_TRY(expressions_.push({.code = code}));
        TZC_TRY(describe(inst, expressions_[index]));
        if (inst.opcode != ztSL_JMP) {
            Temp& temp = temps_[inst.target.index];
            if (!temp.slot) temp.slot = index + 1;
            forEachComponent(inst.target.enable, [&](uint32_t component) {
                temp.latest[component] = code;
                temp.latestExpression[component] = index;
            });
        }
        TZC_TRY(renumberTemps(inst, [&](const TempUse& use) { return temps_[use.temp].slot - 1; }));
        return driverCode_.push(inst);
    }

    ztSTATUS describe(const ztSL_INSTRUCTION& inst, Expression& expression) {
        const uint32_t index = expressions_.size() - 1;
        expression.cost = ownCost(inst, expression.code);
        expression.readsUniform = sourceOf(inst, 0).isUniform() || sourceOf(inst, 1).isUniform();
        Computation computation{.inst = inst};
        computation.inst.srcLoc = 0;
        if (inst.opcode != ztSL_JMP) computation.inst.target.index = 0;
        for (const TempUse& use : tempsOf(inst)) {
            if (!use.isRead()) continue;
            uint32_t cost = 0;
            forEachComponent(use.components, [&](uint32_t component) {
                const Expression& read = expressions_[temps_[use.temp].latestExpression[component]];
                cost = std::max(cost, read.cost);
                expression.readsUniform |= read.readsUniform;
                computation.operands[static_cast<uint32_t>(use.place)][component] = read.number + 1;
            });
            expression.cost = std::min(expression.cost + cost, kHighestCost);
            TZC_TRY(setTemp(computation.inst, use.place, 0));
        }
        if (expression.code && expression.code->joinsPrevious)
            computation.partner = expressions_[index - 1].number + 1;
        // An expression in an arm has its value only there.
        if (!optimizer_->compareFunctionWorkaround)
            return numbering_.numberOf(computation, index, &expression.number);
        expression.number = index;
        return ztSTATUS_OK;
    }

    // Modifiers cost nothing, and to read a second constant register costs a copy.
    uint32_t ownCost(const ztSL_INSTRUCTION& inst, const ztOPT_CODE* code) const {
        const Source a = sourceOf(inst, 0), b = sourceOf(inst, 1);
        switch (code ? code->instruction.opcode : inst.opcode) {
            case ztSL_MOV:
            case ztSL_NEG:
            case ztSL_ABS:
                return 0;
            case ztSL_DIV:  // the product behind the reciprocal, which 1 / x does without
                return a.isConstant() && a.bits() == std::bit_cast<uint32_t>(1.0f) ? 0 : 1;
            // The chip computes one component at a time. All that is more than one counts as two.
            case ztSL_RCP:
            case ztSL_RSQ:
            case ztSL_SQRT:
            case ztSL_LOG:
            case ztSL_EXP:
                return std::has_single_bit(inst.target.enable + 0u) ? 1 : 2;
            case ztSL_SIN:
            case ztSL_COS:
            case ztSL_TAN:
            case ztSL_ASIN:
            case ztSL_ACOS:
            case ztSL_ATAN:
            case ztSL_POW:
            case ztSL_NORM:
            case ztSL_CROSS:
                return 2;
            default:
                break;
        }
        const bool needsCopy =
            !readsManyUniforms_ && a.isUniform() && b.isUniform() && !mayShareRegister(a, b);
        return needsCopy ? 2 : 1;
    }

    bool mayShareRegister(const Source& a, const Source& b) const {
        if (a.number() == b.number()) return a.index == b.index && a.indexReg == b.indexReg;
        const auto componentsOf = [&](const Source& source) {
            return typeInfoOf(uniformByNumber(shader_, source.number())).components;
        };
        return componentsOf(a) + componentsOf(b) <= 4;
    }

    ztSTATUS ztOpt_AddCodeToLTCList(ztOPT_CODE* code) {
        ztSL_INSTRUCTION copy = code->instruction;
        if (code->target)
            copy.target.index = expressions_.size() + code->target->id - code->id;
        else
            _AddToTempRegList(copy.target.index, copy.target.enable);
        // Only a CONV may have another one, toward 0, and the evaluator always does that.
        copy.rounding = ztSL_ROUND_DEFAULT;
        // The evaluator's NEG loses the sign of zero.
        if (copy.opcode == ztSL_NEG && copy.target.format == ztSL_FLOAT) {
            copy.opcode = ztSL_MUL;
            setSource(copy, 1, constant(-1.0f));
        }
        // It has no quotients, and the chip makes them so too.
        if (copy.opcode == ztSL_DIV) {
            const uint32_t reciprocal = temps_.size() - 1;  // no temp of the shader
            ztSL_INSTRUCTION inverse = copy;
            inverse.opcode = ztSL_RCP;
            inverse.target.index = reciprocal;
            setSource(inverse, 0, sourceOf(copy, 1));
            setSource(inverse, 1, {});
            TZC_TRY(addExpression(inverse, nullptr));
            copy.opcode = ztSL_MUL;
            setSource(copy, 1, temp(reciprocal, ztSL_FLOAT, copy.target.precision));
        }
        marks_[code->id].isCollected = true;
        return addExpression(copy, code);
    }

    // Where the arms of an if meet, when both are alike and all in them can be collected; else
    // null. No code of an arm reads another one, since none is collected before all have passed.
    ztOPT_CODE* endOfDiamond(const ztOPT_CODE* jump) {
        const std::optional<Diamond> diamond = diamondAt(jump);
        // Of the jumps that come here, one may be that of the if right before, which is collected
        // too.
        const bool isEntered = jump->jumpCount > (jump == lastJoin_);
        if (!diamond || isEntered || !hasKnownOperands(jump)) return nullptr;
        const auto [first, second] = diamond->arms;
        for (const ztOPT_CODE *a = first, *b = second; b != diamond->join; a = a->next, b = b->next)
            if ((a != first && (a->jumpCount || b->jumpCount)) ||
                !haveOneTarget(a->instruction, b->instruction) ||
                !ztOpt_CheckLoadTimeConstantCode(a) || !ztOpt_CheckLoadTimeConstantCode(b))
                return nullptr;
        for (const ztOPT_CODE *a = first, *b = second; b != diamond->join; a = a->next, b = b->next)
            marks_[b->id].twin = a;
        return lastJoin_ = diamond->join;
    }

    // The code behind those that are collected together with this one; null when it is not
    // collected.
    ztOPT_CODE* endOfConstant(ztOPT_CODE* code) {
        if (code->instruction.opcode == ztSL_JMP)
            return optimizer_->compareFunctionWorkaround ? endOfDiamond(code) : nullptr;
        if (code->joinsPrevious || !ztOpt_CheckLoadTimeConstantCode(code)) return nullptr;
        if (code->instruction.opcode != ztSL_SET) return code->next;
        return ztOpt_CheckLoadTimeConstantCode(code->next) ? code->next->next : nullptr;
    }

    // What comes into a function has no code for its value, so nothing that reads it passes.
    ztSTATUS ztOpt_FindLoadTimeConstants(const ztOPT_FUNCTION* function) {
        for (ztOPT_CODE* code = function->firstCode; code->next;) {
            const ztOPT_CODE* end = endOfConstant(code);
            // A slot's number must fit where an operand names a temp. A code has two at most.
            if (!end || expressions_.size() + 2 * (end->id - code->id) > kLastIndexRegister) {
                ztOpt_MarkNotLoadTimeConstant(std::exchange(code, code->next));
                continue;
            }
            for (; code != end; code = code->next) TZC_TRY(ztOpt_AddCodeToLTCList(code));
        }
        return ztSTATUS_OK;
    }

    // Decides which expressions get a uniform. The others stay in the shader, and so may read the
    // uniforms of earlier ones. The walk goes backwards, since readers come behind what they read.
    ztSTATUS choose() {
        if (!expressions_.size()) return ztSTATUS_OK;
        TZC_TRY(isMergeSeen_.grow(flow_.values.size()));
        for (const ztOPT_CODE* code : flow_.order)
            if (!marks_[code->id].isCollected) TZC_TRY(noteReader(code));
        for (uint32_t index = expressions_.size(); index--;) {
            Expression& expression = expressions_[index];
            const ztOPT_CODE* code = expression.code;
            if (!code || !marks_[code->id].uses) continue;
            if (leaveToOriginal(code)) continue;
            marks_[code->id].isChosen = isWorthwhile(expression);
            if (isChosen(expression)) continue;
            TZC_TRY(noteReader(code));
            if (code->joinsPrevious) TZC_TRY(noteReader(code->prev));
        }
        // Forwards: in -(-x) the inner one has lost its uniform by then, so the outer keeps its.
        for (const Expression& expression : expressions_)
            if (isChosen(expression) && isOriginalChosen(expression.code))
                marks_[expression.code->id].isChosen = false;
        return ztSTATUS_OK;
    }

    bool isChosen(const Expression& expression) const {
        return expression.code && marks_[expression.code->id].isChosen;
    }

    // What a MOV, NEG or ABS reads, when one code has written it.
    const ztOPT_CODE* originalOf(const ztOPT_CODE* code) const {
        const uint32_t opcode = code->instruction.opcode;
        const bool isFree = opcode == ztSL_MOV || opcode == ztSL_NEG || opcode == ztSL_ABS;
        return isFree && !optimizer_->compareFunctionWorkaround
                   ? definerOf(optimizer_, readAt(optimizer_, code, Place::Source0))
                   : nullptr;
    }

    // A MOV gets no uniform, unless it joins several values: its readers take that of what it
    // copies. Nor do -x and |x| when x has one, since modifiers cost nothing. So later passes see
    // that all of these go together, and the shader reads fewer constant registers.
    bool leaveToOriginal(const ztOPT_CODE* code) {
        const ztOPT_CODE* original = originalOf(code);
        if (!original || code->instruction.opcode != ztSL_MOV) return false;
        marks_[original->id].uses |= marks_[code->id].uses;
        marks_[original->id].copies += marks_[code->id].copies;
        return true;
    }
    bool isOriginalChosen(const ztOPT_CODE* code) const {
        do code = originalOf(code);
        while (code && code->instruction.opcode == ztSL_MOV);
        return code && marks_[code->id].isChosen;
    }

    // The uniform takes a register, and where the shader cannot read it in place, also a copy.
    bool isWorthwhile(const Expression& expression) const {
        const ztSL_INSTRUCTION& inst = expression.code->instruction;
        if (optimizer_->compareFunctionWorkaround)
            return inst.opcode != ztSL_MOV || sourceOf(inst, 0).isTemp();
        // The passes of NUR do better with numbers that they know.
        if (!expression.cost || (!expression.readsUniform && goesThroughNur_)) return false;
        const Mark& mark = marks_[expression.code->id];
        const uint32_t copies = mark.copies + (mark.uses & kReadsRegister ? 1 : 0);
        // The chip computes a product together with the sum that reads it.
        const uint32_t freeProducts = mark.uses == kReadsProduct ? 1 : 0;
        return expression.cost > copies + freeProducts;
    }

    Use useBy(const ztOPT_CODE* reader, const Read& read, const ztOPT_CODE* definer) const {
        const ztSL_INSTRUCTION& inst = reader->instruction;
        const bool isSource = read.place == Place::Source0 || read.place == Place::Source1;
        if (read.isImplicit || !isSource || isInGroup(reader) || inst.opcode == ztSL_MOV ||
            hasFlag(inst, kTextureLoad | kTextureModifier | kImageAccess))
            return kReadsRegister;
        const Source other = sourceOf(inst, read.place == Place::Source0);
        if ((other.isUniform() && !readsManyUniforms_) ||
            (other.isConstant() && !readsNumbersBesideUniforms_))
            return kReadsBesideOther;
        if (other.isConstant()) return kReadsBesideNumber;
        const bool isSum = inst.opcode == ztSL_ADD || inst.opcode == ztSL_SUB;
        return isSum && isFloat(inst.target.format) && definer->instruction.opcode == ztSL_MUL
                   ? kReadsProduct
                   : kReadsUniform;
    }

    ztSTATUS noteReader(const ztOPT_CODE* reader) {
        Scratch<uint32_t> work;
        for (const Read& read : readsOf(optimizer_, reader)) {
            if (const ztOPT_CODE* definer = definerOf(optimizer_, &read)) {
                Mark& mark = marks_[definer->id];
                Use use = useBy(reader, read, definer);
                // A number stands in the instruction itself. But the vectorizer may join two such
                // readers. Their two numbers then take a constant register, and beside one a chip
                // may be unable to read the uniform.
                if (use == kReadsBesideNumber && mark.uses & use) use = kReadsBesideOther;
                mark.uses |= use;
                mark.copies += use == kReadsBesideOther;
                continue;
            }
            for (const uint32_t value : read.values) TZC_TRY(work.push(value));
        }
        while (work.size()) {
            const uint32_t number = work.pop();
            const Value& value = flow_.values[number];
            if (value.code) marks_[value.code->id].uses |= kReadsRegister;
            if (!value.operands || std::exchange(isMergeSeen_[number], true)) continue;
            for (uint32_t link = value.operands; link; link = flow_.links[link].next)
                TZC_TRY(work.push(flow_.links[link].value));
        }
        return ztSTATUS_OK;
    }

    // Adds the uniform in which the driver will put the result of the expression.
    ztSTATUS addUniform(uint32_t index, ztUNIFORM** uniform) {
        const ztSL_TARGET& target = expressions_[index].code->instruction.target;
        char name[64];
        uint32_t length = 0;
        (void)ztoOS_PrintStrSafe(name, sizeof name, &length, "#sh%d_ltc_uniform_%d", shader_->type,
                                 shader_->ltcUniformNameCount);
        const uint32_t type =
            ztTYPE_GetTypeFromFormat(target.format, std::popcount(target.enable + 0u), 1);
        TZC_TRY(ztSHADER_AddUniformEx(shader_, name, type, precisionOf(target), 1, uniform));
        // This does not call ztSHADER_InsertList, whose search would make it quadratic.
        ztINDEX_LIST* node;
        TZC_TRY(allocate(1, &node));
        *node = {shader_->ltcCodeUniformIndex, index, {(*uniform)->index, 0}};
        shader_->ltcCodeUniformIndex = node;
        (*uniform)->flags |= ztUNIFORM_LTC_RESULT;
        (*uniform)->ltcPlace = shader_->ltcUniformCount++;  // its place in ltcValues
        ++shader_->ltcUniformNameCount;
        shader_->ltcInstructionCount = index + 1;
        return ztSTATUS_OK;
    }

    static uint32_t precisionOf(const ztSL_TARGET& target) {
        return target.precision == ztPRECISION_HIGH ? ztPRECISION_HIGH : ztPRECISION_MEDIUM;
    }

    // Makes the code a MOV. The uniform has only the enabled components, one behind the other.
    static void readUniform(ztOPT_CODE* code, const ztUNIFORM* uniform) {
        ztSL_INSTRUCTION& inst = code->instruction;
        uint32_t swizzle = 0;
        for (uint32_t position = 0; position < 4; ++position) {
            const int upToHere = std::popcount(inst.target.enable & firstComponents(position + 1));
            swizzle = ztOpt_SetSwizzleComponent(swizzle, position, std::max(upToHere - 1, 0));
        }
        if (code->joinsPrevious) ztOpt_DeleteCode(code->prev);
        inst.opcode = ztSL_MOV;
        inst.rounding = ztSL_ROUND_DEFAULT;
        inst.target.condition = ztSL_ALWAYS;
        setSource(inst, 0,
                  makeSource(ztSL_KIND_UNIFORM, uniform->index, swizzle, inst.target.format,
                             precisionOf(inst.target)));
        setSource(inst, 1, {});
    }

    uint32_t constantRegisters() const {
        switch (shader_->type) {
            case ztSHADER_TYPE_VERTEX:
                return optimizer_->maxVertexUniforms;
            case ztSHADER_TYPE_TCS:
                return optimizer_->hwCaps.stageConstRegCount[ztHINTS_STAGE_TESS_CONTROL];
            case ztSHADER_TYPE_TES:
                return optimizer_->hwCaps.stageConstRegCount[ztHINTS_STAGE_TESS_EVALUATION];
            case ztSHADER_TYPE_GEOMETRY:
                return optimizer_->hwCaps.stageConstRegCount[ztHINTS_STAGE_GEOMETRY];
            default:
                return optimizer_->maxFragmentUniforms;
        }
    }

    ztSTATUS ztOpt_MakeLoadTimeConstantUniforms() {
        if (!expressions_.size()) return ztSTATUS_OK;
        if (ztDumpOption(kTraceCollection)) {
            ztoOS_Print("Collected LTC expressions, count=%d", expressions_.size());
            for (uint32_t i = 0; i < expressions_.size(); ++i) dbg_dumpIR(&driverCode_[i], i);
        }
        uint32_t used;
        TZC_TRY(ztSHADER_GetUniformVectorCount(shader_, &used));
        // With the workaround many uniforms are read by the driver's array alone in the end, and
        // such take no registers. That three tenths keep theirs is a guess for the application;
        // were it too low, some would find no register, as in any shader with too many uniforms.
        if (optimizer_->compareFunctionWorkaround) used = std::max(used * 3 / 10, 10u);
        const uint32_t limit = constantRegisters();
        release(shader_->ltcExpressions);
        TZC_TRY(duplicate(driverCode_.begin(), driverCode_.size(), &shader_->ltcExpressions));
        shader_->ltcUniformBegin = shader_->uniformCount;
        for (uint32_t i = 0; i < expressions_.size(); ++i) {
            if (!isChosen(expressions_[i])) continue;
            ztUNIFORM*& uniform = expressions_[expressions_[i].number].uniform;
            if (!uniform && used + shader_->ltcUniformCount < limit)
                TZC_TRY(addUniform(i, &uniform));
            if (uniform) readUniform(expressions_[i].code, uniform);
        }
        // The driver stops behind the last result that has a uniform.
        for (ztSL_INSTRUCTION& inst : ltcExpressionsOf(shader_))
            if (inst.opcode == ztSL_JMP)
                inst.target.index = std::min(inst.target.index, shader_->ltcInstructionCount);
        if (!shader_->ltcUniformCount) release(shader_->ltcExpressions);
        return ztSTATUS_OK;
    }

    // The front end has listed the temps that hold products of two matrices, a column in each of
    // four. Where these now come from uniforms, the list has the number of the first column's
    // uniform in place of its temp from here on; else the product leaves the list. The uniforms are
    // numbered in the order of the code, and whoever reads the list counts on from the first column
    // (position.cpp). So no other column may come earlier.
    ztSTATUS rekeySplitMatrices() {
        constexpr uint32_t kColumns = 4;
        ztINDEX_LIST** at = &shader_->codeIndexLists[ztLIST_SPLIT_MATRICES];
        if (!*at) return ztSTATUS_OK;
        struct Writes {
            const ztOPT_CODE* first;
            const ztOPT_CODE* lastFromUniform;
        };
        Scratch<Writes> writes;  // by temp
        TZC_TRY(writes.grow(temps_.size() + kColumns));
        for (const ztOPT_CODE* code : optimizer_->codes) {
            const ztSL_INSTRUCTION& inst = code->instruction;
            if (roleOf(inst) != Role::Written) continue;
            Writes& own = writes[targetOf(inst).number()];
            if (!own.first) own.first = code;
            if (inst.opcode == ztSL_MOV && sourceOf(inst, 0).isUniform())
                own.lastFromUniform = code;
        }
        while (ztINDEX_LIST* node = *at) {
            const Writes* columns = &writes[std::min(node->index, temps_.size())];
            const auto comesEarlier = [&](const Writes& other) {
                return other.first && other.first->id < columns->first->id;
            };
            if (columns->lastFromUniform &&
                std::none_of(columns + 1, columns + kColumns, comesEarlier)) {
                node->index = columns->lastFromUniform->instruction.source[0].index;
                at = &node->next;
            } else {
                *at = node->next;
                release(node);
            }
        }
        return ztSTATUS_OK;
    }

    ztOPTIMIZER* optimizer_;
    ztSHADER* shader_;
    const Flow& flow_;
    const bool readsManyUniforms_ = ztHW_HasFeature(&optimizer_->hwCaps, TZC_HW_MANY_CONST_READS);
    const bool readsNumbersBesideUniforms_ =
        optimizer_->newerChip && ztHW_HasFeature(&optimizer_->hwCaps, TZC_HW_IMMEDIATES);
    const bool goesThroughNur_ =
        ztGetNURCGLevel(ztHW_HasFeature(&optimizer_->hwCaps, TZC_HW_FULL_LINKER)) != ztNURCG_LEGACY;
    Scratch<Temp> temps_;        // and one for reciprocals
    Scratch<Mark> marks_;        // by id
    Scratch<bool> isMergeSeen_;  // by value
    Scratch<Expression> expressions_;
    Scratch<ztSL_INSTRUCTION> driverCode_;
    Numbering numbering_;
    ztOPT_CODE* lastJoin_ = nullptr;
};

}  // namespace

ztSTATUS ztOpt_CollectLoadTimeConstants(ztOPTIMIZER* optimizer) {
    TZC_TRY(ztOpt_BuildDataFlow(optimizer));
    return Collector(optimizer).run();
}
