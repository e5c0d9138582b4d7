// Three numbers stand for an expression:
//
//     index          its place in the array, from 0
//     index + 1      where 0 means none: in expressionOf, CollectedTemp::number and Computation
//     temp number    the index of the first expression that writes the temp; see driver_code.h
#include "legacy/opt/ltc/driver_code.h"

namespace tzc::sl::opt {

namespace {

constexpr uint32_t kHighestCost = 1000;  // as far as it is counted

}  // namespace

ztSTATUS DriverCode::ztOpt_AddCodeToLTCList(ztOPT_CODE* code) {
    ztSL_INSTRUCTION copy = code->instruction;
    // A jump comes only with compareFunctionWorkaround, and then each code is one expression.
    if (code->target) copy.target.index = expressions_.size() + code->target->id - code->id;
    // Only a CONV may have another one, toward 0, and the evaluator always does that.
    copy.rounding = ztSL_ROUND_DEFAULT;
    // The evaluator's NEG loses the sign of zero.
    if (copy.opcode == ztSL_NEG && copy.target.format == ztSL_FLOAT) {
        copy.opcode = ztSL_MUL;
        setSource(copy, 1, constant(-1.0f));
    }
    // The evaluator has no quotients. The chip too multiplies by the reciprocal.
    if (copy.opcode == ztSL_DIV) {
        const uint32_t reciprocal = temps_.size() - 1;  // no temp of the shader
        ztSL_INSTRUCTION inverse = copy;
        inverse.opcode = ztSL_RCP;
        inverse.target.index = reciprocal;
        setSource(inverse, 0, sourceOf(copy, 1));
        setSource(inverse, 1, {});
        TZC_TRY(add(inverse, nullptr));
        copy.opcode = ztSL_MUL;
        setSource(copy, 1, temp(reciprocal, ztSL_FLOAT, copy.target.precision));
    }
    TZC_TRY(add(copy, code));
    expressionOf_[code->id] = expressions_.size();
    return ztSTATUS_OK;
}

// Adds the expression, with its temps as the driver knows them.
ztSTATUS DriverCode::add(ztSL_INSTRUCTION inst, ztOPT_CODE* code) {
    const uint32_t index = expressions_.size();
    TZC_TRY(expressions_.push({.code = code}));
    addCost(inst, expressions_[index]);
    TZC_TRY(findSame(inst, index));
    if (inst.opcode != ztSL_JMP) {
        CollectedTemp& temp = temps_[inst.target.index];
        if (!temp.number) temp.number = index + 1;
        forEachComponent(inst.target.enable,
                         [&](uint32_t component) { temp.latest[component] = index; });
    }
    TZC_TRY(renumberTemps(inst, [&](const TempUse& use) { return temps_[use.temp].number - 1; }));
    return instructions_.push(inst);
}

void DriverCode::addCost(const ztSL_INSTRUCTION& inst, Expression& expression) const {
    expression.cost = ownCost(optimizer_, inst, expression.code);
    expression.readsUniform = sourceOf(inst, 0).isUniform() || sourceOf(inst, 1).isUniform();
    for (const TempUse& use : tempsOf(inst)) {
        if (!use.isRead()) continue;
        uint32_t dearest = 0;
        forEachComponent(use.components, [&](uint32_t component) {
            const Expression& read = expressions_[temps_[use.temp].latest[component]];
            dearest = std::max(dearest, read.cost);
            expression.readsUniform |= read.readsUniform;
        });
        expression.cost = std::min(expression.cost + dearest, kHighestCost);
    }
}

ztSTATUS DriverCode::findSame(const ztSL_INSTRUCTION& inst, uint32_t index) {
    Expression& expression = expressions_[index];
    expression.sameAs = index;
    // An expression in an arm has its value only there.
    if (optimizer_->compareFunctionWorkaround) return ztSTATUS_OK;
    Computation computation{.inst = inst};
    computation.inst.srcLoc = computation.inst.target.index = 0;
    const auto operandOf = [&](uint32_t read) { return expressions_[read].sameAs + 1; };
    for (const TempUse& use : tempsOf(inst)) {
        if (!use.isRead()) continue;
        forEachComponent(use.components, [&](uint32_t component) {
            computation.operands[static_cast<uint32_t>(use.place)][component] =
                operandOf(temps_[use.temp].latest[component]);
        });
        TZC_TRY(setTemp(computation.inst, use.place, 0));
    }
    if (expression.code && expression.code->joinsPrevious)
        computation.partner = operandOf(index - 1);
    return numbering_.findFirst(computation, index, &expression.sameAs);
}

}  // namespace tzc::sl::opt
