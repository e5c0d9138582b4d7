// The lowering from the high to the middle level: jumps that a front end made only for form's sake
// go, built-in functions become plain instructions where they can, and indexed operands become
// instructions of their own.
#include "lower/array_access.h"
#include "lower/context.h"
#include "lower/high/expand.h"
#include "lower/high/jumps.h"
#include "lower/high/patterns.h"
#include "lower/operands.h"
#include "lower/passes.h"
#include "nur/constant/fold.h"
#include "nur/emitter.h"
#include "nur/views.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

constexpr PatternCompare _tzcLOWER_CmpOpcodeH2M = hasOpcode;

TZC_ERR _tzcLOWER_RunH2MPatterns(TZC_PASS_WORKER* worker) {
    TZC_LOWER_CONTEXT context = {};
    tzcLOWER_InitContext(shaderOf(worker), &context, hwConfigOf(worker), worker->mm);
    tzcPATN_Initialize(&context, worker->compileParam, shaderOf(worker), worker->mm,
                       _tzcLOWER_GetH2MPatterns, _tzcLOWER_CmpOpcodeH2M);
    TZC_TRY(tzcPATN_Transform(&context));
    tzcPATN_Finalize(&context);
    return TZC_OK;
}

// A bool is 1 or 0, whatever the number was.
TZC_ERR compareForBool(NUR_Inst* inst) {
    if (inst->opcode != NUR_OP_CONVERT) return TZC_OK;
    const NUR_BuiltinTypeInfo& type = typeInfo(inst->src[0]);
    if (!(typeInfo(inst->dest).flags & NUR_BUILTIN_BOOL) || type.componentTypeId == NUR_TYPE_BOOL)
        return TZC_OK;
    Emitter code = Emitter::before(inst);
    // One component of 32 bits to a channel, each in the place of the bool that it is for
    const auto compute = [&](uint32_t opcode, uint32_t componentTypeId, Sources sources) {
        const uint32_t count = std::max(4u, typeInfo(inst->dest).componentCount);
        const Value result = code.newRegister(vectorType(componentTypeId, count));
        code.into(Dest(result).only(inst->dest->swizzle)).op(opcode, sources);
        return result;
    };
    Value number = inst->src[0];
    if (hasLongComponents(type)) {
        const Value low = compute(NUR_OP_LONGLO, NUR_TYPE_UINT, {number}),
                    high = compute(NUR_OP_LONGHI, NUR_TYPE_UINT, {number});
        number = compute(NUR_OP_OR_BITWISE, NUR_TYPE_UINT, {low, high});
    } else if (type.componentTypeId == NUR_TYPE_HALF) {  // which the chip cannot compare
        number = compute(NUR_OP_CONVERT, NUR_TYPE_FLOAT, {number});
    } else if (type.flags & NUR_BUILTIN_PACKED) {
        number = compute(NUR_OP_CONVERT, NUR_TYPE_INT, {number});
    }
    const Value zero = Value::immediate(componentOf(&number.operand()), 0);
    code.into(inst->dest).op(NUR_OP_SET, {number, zero}, NUR_COND_NE);
    TZC_TRY(code.finish());
    return NUR_Function_ChangeInstToNop(functionOf(inst), inst);
}

// Whether the wider of two integers is a number that the type of the narrow one holds, too.
bool fitsBeside(const NUR_Operand* narrow, const NUR_Operand* wide) {
    const bool losesSign =
        typeInfo(narrow).flags & NUR_BUILTIN_SIGNED && !(typeInfo(wide).flags & NUR_BUILTIN_SIGNED);
    return wide->kind == NUR_OPND_IMMEDIATE && !losesSign &&
           cutToWidth(wide->immediate, componentOf(narrow)) == wide->immediate;
}

// A narrow integer counts in full beside a wider one, as in C. The chip would compare both in the
// width of the first. It needs a conversion, since a register may have other bits beyond a narrow
// number than its sign, as where a uchar was taken for a char.
TZC_ERR compareInFull(NUR_Inst* inst) {
    if (inst->srcCount < 2 || !(opcodeInfo(inst->opcode).flags & NUR_OPF_HAS_CONDITION) ||
        isOneOperandCondition(inst->condition))
        return TZC_OK;
    NUR_Operand *a = inst->src[0], *b = inst->src[1];
    const auto isWord = hasComponent<NUR_TYPE_INT, NUR_TYPE_UINT>;
    const auto isInteger = [=](const NUR_Operand* operand) {
        return (isInt8(operand) || isInt16(operand) || isWord(operand)) && !isPacked(operand);
    };
    if (!isInteger(a) || !isInteger(b) || componentBytes(a) == componentBytes(b)) return TZC_OK;
    const bool isFirstWide = componentBytes(a) > componentBytes(b);
    if (isFirstWide ? fitsBeside(b, a) : fitsBeside(a, b)) {
        if (isFirstWide) a->typeId = componentOf(b);
        return TZC_OK;
    }
    const uint32_t component = isWord(a)   ? componentOf(a)
                               : isWord(b) ? componentOf(b)
                                           : uint32_t{NUR_TYPE_INT};
    const bool hasResult = inst->dest && inst->dest->kind == NUR_OPND_SYMBOL;
    const uint32_t count = std::max({typeInfo(a).componentCount, typeInfo(b).componentCount,
                                     hasResult ? uint32_t{NUR_CHANNEL_COUNT} : 0});
    Emitter code = Emitter::before(inst);
    for (NUR_Operand* source : {a, b}) {
        const bool isChosen = source == b && inst->opcode == NUR_OP_CSELECT;  // it is a result, too
        if (isWord(source) || isChosen) continue;
        const Value full = code.newRegister(vectorType(component, count));
        const Dest all = full;
        code.into(hasResult ? all.only(inst->dest->swizzle) : all).op(NUR_OP_CONVERT, {source});
        full.storeIn(source);
    }
    return code.finish();
}

bool takesAnswer(uint32_t opcode) {
    return opcode == NUR_OP_SET || opcode == NUR_OP_CMP || opcode == NUR_OP_CMOV ||
           opcode == NUR_OP_CSELECT || opcode == NUR_OP_JMPC || opcode == NUR_OP_JMP_ANY ||
           opcode == NUR_OP_KILL;
}

// Only COMPARE knows the conditions that also hold for what is not a number. Others get its answer,
// which is -1 where the condition holds.
TZC_ERR compareUnordered(NUR_Inst* inst) {
    if (inst->condition < NUR_COND_EQ_UQ || !takesAnswer(inst->opcode)) return TZC_OK;
    if (inst->condition == NUR_COND_NE_UQ) {  // what is not a number differs from all
        inst->condition = NUR_COND_NE;
        return TZC_OK;
    }
    Emitter code = Emitter::before(inst);
    const bool hasResult = inst->dest && inst->dest->kind == NUR_OPND_SYMBOL;
    const uint32_t count = hasResult ? 4
                                     : std::max(typeInfo(inst->src[0]).componentCount,
                                                typeInfo(inst->src[1]).componentCount);
    const Value answer = code.newRegister(vectorType(NUR_TYPE_INT, count));
    const Dest all = answer;
    code.into(hasResult ? all.only(inst->dest->swizzle) : all)
        .op(NUR_OP_COMPARE, {inst->src[0], inst->src[1]}, inst->condition);
    TZC_TRY(code.finish());
    answer.storeIn(inst->src[0]);
    inst->condition = NUR_COND_NZ;
    if (inst->opcode == NUR_OP_CSELECT) return TZC_OK;  // its second source is a result
    Value(-1).storeIn(inst->src[1]);
    inst->condition = NUR_COND_EQ;
    return TZC_OK;
}

}  // namespace

void TZC_HL2ML_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_HIGH | TZC_PASS_LEVEL_MIDDLE;
    property->invalidatedAnalyses |= TZC_PASS_SPOILS_ALL;
}

// A converted legacy shader may come with the second one, though its code is fit for the middle
// level (legacy/convert/convert.cpp).
uint32_t TZC_HL2ML_NeedRun(TZC_PASS_WORKER* worker) {
    const uint32_t level = shaderOf(worker)->level;
    return level == NUR_LEVEL_HIGH_EXPANDED || level == NUR_LEVEL_HIGH_LOWERED;
}

TZC_ERR TZC_HL2ML_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    dumpIfAsked(shader, "Before HighLevel to MiddleLevel.");
    // One of NUR_CLIENT_VK was checked when it was expanded. Those of other clients come expanded.
    if (shader->level == NUR_LEVEL_HIGH_EXPANDED && shader->clientKind != NUR_CLIENT_VK)
        TZC_TRY(checkExpanded(shader, worker->mm));
    if (shader->level == NUR_LEVEL_HIGH_EXPANDED) {
        for (NUR_Inst* inst : AllInsts(shader)) {
            TZC_TRY(compareInFull(inst));
            TZC_TRY(compareForBool(inst));  // in a converted legacy shader it only truncates
            TZC_TRY(compareUnordered(inst));
        }
    }
    for (NUR_Function* function : functionsOf(shader)) {
        TZC_TRY(removeUnreachableBlocks(function));
        // Other clients write only the jumps that they need.
        if (shader->clientKind == NUR_CLIENT_VK) TZC_TRY(tidyJumps(function));
    }
    TZC_TRY(_tzcLOWER_RunH2MPatterns(worker));
    shader->level = NUR_LEVEL_HIGH_LOWERED;
    // Indexed operands; it also notes which input vertices the shader reads.
    TZC_TRY(tzcLOWER_LowerAttrAndArrayAccess(shader, hwConfigOf(worker), nullptr));
    NUR_Shader_RenumberInstIds(shader);
    dumpIfAsked(shader, "After HighLevel to MiddleLevel.");
    return TZC_OK;
}
