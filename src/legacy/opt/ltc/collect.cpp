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
// This file collects such expressions, choose.cpp decides which get a uniform, and uniforms.cpp
// makes these. One of two rules holds for a whole shader:
//
// - Usually cost decides. An expression that costs the shader no more than to read a uniform stays
//   there. Equal expressions share a uniform, so that later passes see that they are equal.
// - With compareFunctionWorkaround, for a listed application, the driver computes all that it can,
//   whatever it costs the shader, and no uniform is shared. Then the array may also hold loads from
//   uniform blocks, and branches whose two arms write the same (diamond.h).
#include "legacy/opt/ltc/diamond.h"
#include "legacy/opt/ltc/numbering.h"
#include "legacy/opt/ltc/rules.h"
#include "legacy/opt/ltc/steps.h"
#include "legacy/opt/passes/passes.h"
#include "legacy/shader/dump/dump.h"
#include "tzc/legacy/dump.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

constexpr uint32_t kTraceCollection = 8;
constexpr uint32_t kHighestCost = 1000;  // as far as it is counted

class Collector {
  public:
    explicit Collector(ztOPTIMIZER* optimizer)
        : optimizer_(optimizer), shader_(optimizer->shader), flow_(optimizer->flow) {}

    ztSTATUS run() {
        TZC_TRY(temps_.grow(optimizer_->tempArray.size() + 1));
        TZC_TRY(collection_.expressionOf.grow(optimizer_->codes.size()));
        if (optimizer_->compareFunctionWorkaround) TZC_TRY(twins_.grow(optimizer_->codes.size()));
        TZC_TRY(numbering_.prepare(optimizer_->codes.size()));
        for (const ztOPT_FUNCTION* function : optimizer_->calleesFirst)
            TZC_TRY(ztOpt_FindLoadTimeConstants(function));
        trace();
        TZC_TRY(chooseExpressions(optimizer_, collection_));
        TZC_TRY(ztOpt_MakeLoadTimeConstantUniforms(optimizer_, collection_));
        TZC_TRY(rekeySplitMatrices(optimizer_));
        return finish(optimizer_, shader_->ltcUniformCount, "After Loadtime Constant Folding");
    }

  private:
    struct Temp {
        uint32_t slot;                 // in the driver's table, from 1
        uint8_t components;            // that hold a load-time constant
        const ztOPT_CODE* latest[4];   // the collected code that has written each component last
        uint32_t latestExpression[4];  // and its expression
    };

    // ------------------------------------------------------------ which codes are collected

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

    // The code behind those that are collected together with this one; null when it is not
    // collected.
    ztOPT_CODE* endOfConstant(ztOPT_CODE* code) {
        if (code->instruction.opcode == ztSL_JMP)
            return optimizer_->compareFunctionWorkaround ? endOfDiamond(code) : nullptr;
        if (code->joinsPrevious || !ztOpt_CheckLoadTimeConstantCode(code)) return nullptr;
        if (code->instruction.opcode != ztSL_SET) return code->next;
        return ztOpt_CheckLoadTimeConstantCode(code->next) ? code->next->next : nullptr;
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

    bool hasKnownOperands(const ztOPT_CODE* code) const {
        return code->flow.isReachable && ztOpt_IsLoadTimeConstantSource(code, 0) &&
               ztOpt_IsLoadTimeConstantSource(code, 1) &&
               std::ranges::all_of(readsOf(optimizer_, code), [&](const Read& read) {
                   return ztOpt_CheckSourceDefinitionsLTC(read);
               });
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

    bool ztOpt_CheckSourceDefinitionsLTC(const Read& read) const {
        const Temp& temp = temps_[read.cell];
        if (read.components & ~temp.components) return false;
        for (uint32_t component = 0; component < 4; ++component)
            if (read.components >> component & 1 &&
                !comesFrom(flow_.values[read.values[component]], temp.latest[component]))
                return false;
        return true;
    }

    // The value is that of the code, or is merged from it and its like in the other arm.
    bool comesFrom(const Value& value, const ztOPT_CODE* code) const {
        if (value.code || !value.operands) return value.code == code;
        const ztOPT_CODE* twin = twins_.size() ? twins_[code->id] : nullptr;
        for (uint32_t link = value.operands; link; link = flow_.links[link].next) {
            const ztOPT_CODE* definer = flow_.values[flow_.links[link].value].code;
            if (!twin || (definer != code && definer != twin)) return false;
        }
        return true;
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

    // ------------------------------------------------------------ their expressions

    ztSTATUS ztOpt_AddCodeToLTCList(ztOPT_CODE* code) {
        ztSL_INSTRUCTION copy = code->instruction;
        // A jump comes only with the workaround, and then each code is one expression.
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
        TZC_TRY(addExpression(copy, code));
        collection_.expressionOf[code->id] = expressions_.size();
        return ztSTATUS_OK;
    }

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
        expression.cost = ownCost(optimizer_, inst, expression.code);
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

    void trace() const {
        if (!expressions_.size() || !ztDumpOption(kTraceCollection)) return;
        ztoOS_Print("Collected LTC expressions, count=%d", expressions_.size());
        for (uint32_t i = 0; i < expressions_.size(); ++i) dbg_dumpIR(&driverCode_[i], i);
    }

    // ------------------------------------------------------------ only with the workaround

    // The driver hands the evaluator what lies there.
    bool loadsFromUniformBlock(const ztOPT_CODE* code) const {
        const ztSL_INSTRUCTION& inst = code->instruction;
        if (!optimizer_->compareFunctionWorkaround || inst.opcode != ztSL_LOAD || isInGroup(code) ||
            !isWord(inst.target.format) || !sourceOf(inst, 0).isUniform())
            return false;
        const ztUNIFORM* address = uniformByNumber(shader_, sourceOf(inst, 0).number());
        return address && address->category == ztUNIFORM_BLOCK_ADDRESS;
    }

    // Where the arms of an if meet, when all in them can be collected; else null. No code of an arm
    // reads another one, since none is collected before all have passed.
    ztOPT_CODE* endOfDiamond(const ztOPT_CODE* jump) {
        // Of the jumps that come here, one may be that of the if right before, which is collected
        // too.
        const bool isEntered = jump->jumpCount > (jump == lastJoin_);
        if (isEntered || !hasKnownOperands(jump)) return nullptr;
        const std::optional<Diamond> diamond = diamondAt(jump);
        if (!diamond) return nullptr;
        const auto [first, second] = diamond->arms;
        for (const ztOPT_CODE *a = first, *b = second; b != diamond->join; a = a->next, b = b->next)
            if (!ztOpt_CheckLoadTimeConstantCode(a) || !ztOpt_CheckLoadTimeConstantCode(b))
                return nullptr;
        for (const ztOPT_CODE *a = first, *b = second; b != diamond->join; a = a->next, b = b->next)
            twins_[b->id] = a;
        lastJoin_ = diamond->join;
        return diamond->join;
    }

    ztOPTIMIZER* optimizer_;
    const ztSHADER* shader_;
    const Flow& flow_;
    Collection collection_;
    Scratch<Expression>& expressions_ = collection_.expressions;
    Scratch<ztSL_INSTRUCTION>& driverCode_ = collection_.driverCode;
    Scratch<Temp> temps_;  // and one for reciprocals
    Numbering numbering_;
    // With the workaround: of a code in a second arm its like in the first, by id; and where the
    // arms of the last diamond meet.
    Scratch<const ztOPT_CODE*> twins_;
    const ztOPT_CODE* lastJoin_ = nullptr;
};

}  // namespace

ztSTATUS ztOpt_CollectLoadTimeConstants(ztOPTIMIZER* optimizer) {
    TZC_TRY(ztOpt_BuildDataFlow(optimizer));
    return Collector(optimizer).run();
}
