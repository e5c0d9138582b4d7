// Walks the code of a stage and lets patterns turn it into machine instructions. Temps take and
// give back registers on the way, so the order matters: main comes first, and a function when its
// first call does, with the registers that are free then. The live ranges of the link tree count in
// the same order (tree/order.h).
#include "config/call_stack.h"
#include "config/gates.h"
#include "legacy/codegen/engine/narrow.h"
#include "legacy/codegen/engine/operands.h"
#include "legacy/codegen/engine/stage.h"
#include "legacy/shader/code/calls.h"
#include "legacy/shader/refusal.h"
#include "support/refuse.h"
#include "tzc/legacy/dump.h"

using namespace tzc;
using namespace tzc::cg;
using namespace mcField;

namespace {

// The source's name for what only some chips have.
const char* sourceNameOf(uint32_t opcode) {
    switch (opcode) {
        case ztSL_TEXGRAD:
            return "textureGrad";
        case ztSL_TEXLODQ:
            return "textureQueryLod";
        default:
            return sl::opcodeInfo(opcode).name;
    }
}

class Generator {
  public:
    explicit Generator(ztCODEGEN* codegen) : codegen_(codegen), tree_(codegen->tree) {}

    ztSTATUS prepare();
    // Null is main.
    ztSTATUS _ztCG_GenerateFunction(const ztFUNCTION* function);

  private:
    ztCODEGEN_FUNCTION* entryOf(const ztFUNCTION* function) const;
    uint32_t& callDepthOf(const ztCODEGEN_FUNCTION* entry) {
        return callDepths_[entry - &codegen_->functions[0]];
    }
    void enterLabel();
    ztSTATUS keepPreservedTemps(uint32_t index);
    ztSTATUS generateCallee(uint32_t call);
    ztSTATUS returnFromMain(uint32_t index);
    ztSTATUS generateAt(uint32_t index, uint32_t* count);
    ztSTATUS closeFunction();

    ztCODEGEN* codegen_;
    ztLINKTREE* tree_;
    sl::Scratch<ztSL_INSTRUCTION> code_;  // canonical
    sl::Scratch<uint32_t> callDepths_;    // by function entry: the longest chain of calls in it
    sl::Scratch<uint8_t> isOpen_;         // by function entry: its code is not whole yet
};

ztSTATUS Generator::prepare() {
    TZC_TRY(code_.grow(tree_->codeCount));
    const uint32_t entryCount =
        1 + tree_->shader->functionCount + tree_->shader->kernelFunctionCount;
    TZC_TRY(callDepths_.grow(entryCount));
    TZC_TRY(isOpen_.grow(entryCount));
    for (uint32_t index = 0; index < tree_->codeCount; ++index)
        code_[index] = canonical(codegen_, index);
    return noteExtendedFormats(codegen_, code_);
}

ztCODEGEN_FUNCTION* Generator::entryOf(const ztFUNCTION* function) const {
    const ztSHADER* shader = tree_->shader;
    if (!function) return &codegen_->functions[0];
    const auto positionIn = [](auto* array, uint32_t count, auto* wanted) {
        return std::find(array, array + count, wanted) - array;
    };
    const std::span functions = codegen_->functions.subspan(1);
    if (const ztKERNEL_FUNCTION* kernel = sl::asKernel(function))
        return &functions[shader->functionCount +
                          positionIn(shader->kernelFunctions, shader->kernelFunctionCount, kernel)];
    return &functions[positionIn(shader->functions, shader->functionCount, function)];
}

// From here on nothing is known of the instruction that ran before.
void Generator::enterLabel() {
    codegen_->lastRunsOn = false;
    forgetAddresses(codegen_);
}

// At the head of a loop the link tree has noted the temps that live on through it: they get their
// registers now, before temps inside can take these (tree/liveness.h has an example). At the head
// of a function it has noted the temps that outlive a later call of it: they are only kept out of
// the registers that the function writes.
ztSTATUS Generator::keepPreservedTemps(uint32_t index) {
    ztLINKTREE_TEMP_REF* preserved = tree_->codeArray[index].preservedTemps;
    if (!preserved || codegen_->isPreallocated) return ztSTATUS_OK;
    const bool isVerbose = ztSHADER_DumpCodeGenVerbose(tree_->shader);
    if (isVerbose) ztoOS_Print("allocate registers at loop/func head %d", index);
    bool isLoopHead = false;
    for (const ztLINKTREE_CODE_REF* caller : Chain(tree_->codeArray[index].callers))
        isLoopHead |= sl::isJump(tree_->shader->code[caller->index]);
    for (const ztLINKTREE_TEMP_REF* reference : Chain(preserved))
        TZC_TRY(isLoopHead ? _ztCG_AssignTempRegister(codegen_, *reference->temp)
                           : preserve(codegen_, *reference->temp));
    if (isVerbose) ztoOS_Print("end of allocate registers at loop/func head %d", index);
    return ztSTATUS_OK;
}

// The callee's code must be there before that of the call: only then is it known which registers it
// writes.
ztSTATUS Generator::generateCallee(uint32_t call) {
    const uint32_t target = code_[call].target.index;
    const ztFUNCTION* callee = target < tree_->codeCount ? tree_->codeArray[target].owner : nullptr;
    if (!callee || callee->codeStart != target) return ztSTATUS_LIBRARY_FUNCTION_MISSING;
    ztCODEGEN_FUNCTION* caller = codegen_->currentFunction;
    if (!codegen_->instructionMap[target].function) {
        TZC_TRY(_ztCG_GenerateFunction(callee));
        codegen_->currentFunction = caller;
        enterLabel();
    }
    uint32_t& depth = callDepthOf(caller);
    const ztCODEGEN_FUNCTION* entry = codegen_->instructionMap[target].function;
    depth = std::max(depth, 1 + callDepthOf(entry));
    if (isOpen_[entry - &codegen_->functions[0]])
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "'%s' of the %s stage calls itself, or leads there", callee->name,
                          sl::stageName(tree_->shader));
    if (depth <= kMaxCallDepth) return ztSTATUS_OK;
    codegen_->tree->shortage = "nested calls";
    return ztSTATUS_LIMIT_EXCEEDED;
}

// There is nothing to return to, and the epilogues must run. They do by themselves if no more of
// main's code comes in between; else a branch leads to them.
ztSTATUS Generator::returnFromMain(uint32_t index) {
    do ++index;
    while (index < tree_->codeCount &&
           (tree_->codeArray[index].owner || code_[index].opcode == ztSL_NOP));
    if (index == tree_->codeCount) return ztSTATUS_OK;
    codegen_->branchTarget = tree_->codeCount;
    return _ztCG_EmitInstruction(codegen_, instruction(MC_OP_BRANCH));
}

ztSTATUS Generator::generateAt(uint32_t index, uint32_t* count) {
    const ztSL_INSTRUCTION& inst = code_[index];
    *count = 1;
    if (inst.opcode == ztSL_NOP) return ztSTATUS_OK;
    if (inst.opcode == ztSL_RET && !tree_->codeArray[index].owner) return returnFromMain(index);
    if (inst.opcode == ztSL_CALL) TZC_TRY(generateCallee(index));
    Match match;
    if (!findMatch({codegen_, &inst, index}, &match)) {
        const ztSL_INSTRUCTION& given = tree_->shader->code[index];
        dbg_dumpIR(&given, index);
        const bool isLong = sl::isLong(given.target.format) || sl::isLong(given.source[0].format);
        const bool countsTexels =
            sl::hasFlag(given, sl::kTextureModifier) && (&given)[1].opcode == ztSL_TEXLD_U;
        return TZC_REFUSE(ztSTATUS_FAILED,
                          "the %s stage needs %s%s, and the chip has no instructions for that%s",
                          sl::stageName(tree_->shader), sourceNameOf(given.opcode),
                          isLong         ? " of 64-bit integers"
                          : countsTexels ? " with TEXLD_U"
                                         : "",
                          isLong ? ": see ztCreateCLLongULongDirective" : "");
    }
    *count = match.count;
    codegen_->currentInstruction = index + match.count;
    TZC_TRY(emitMatch(codegen_, match));

    if (inst.opcode == ztSL_CALL || inst.opcode == ztSL_MOVA) forgetAddresses(codegen_);
    for (const ztSL_INSTRUCTION& matched : std::span(&inst, match.count))
        if (sl::roleOf(matched) == sl::Role::Written)
            forgetAddresses(codegen_, sl::targetOf(matched));
    return ztSTATUS_OK;
}

// A function that is left by its end, or by a jump there, returns too. So it must end with a RET
// that such a jump reaches: a label behind the last one, which has reset lastRunsOn, wants another.
ztSTATUS Generator::closeFunction() {
    ztCODEGEN_FUNCTION* entry = codegen_->currentFunction;
    const uint32_t size = entry->code.insts.size();
    const bool returns =
        size && codegen_->lastRunsOn && opcodeOf(entry->code.insts[size - 1]) == MC_OP_RET;
    entry->end = size - returns;
    return returns ? ztSTATUS_OK : _ztCG_EmitInstruction(codegen_, instruction(MC_OP_RET));
}

ztSTATUS Generator::_ztCG_GenerateFunction(const ztFUNCTION* function) {
    ztCODEGEN_FUNCTION* entry = codegen_->currentFunction = entryOf(function);
    uint8_t& isOpen = isOpen_[entry - &codegen_->functions[0]];
    isOpen = true;
    enterLabel();
    if (!function) TZC_TRY(emitPrologues(codegen_));
    const uint32_t end =
        function ? std::min(sl::bodyEndOf(function), tree_->codeCount) : tree_->codeCount;
    for (uint32_t index = function ? function->codeStart : 0, count; index < end; index += count) {
        count = 1;
        if (tree_->codeArray[index].owner != function) continue;
        if (tree_->codeArray[index].callers) enterLabel();
        TZC_TRY(keepPreservedTemps(index));
        codegen_->instructionMap[index] = {entry, _ztCG_GetCurrentPc(codegen_)};
        TZC_TRY(generateAt(index, &count));
        releaseRegisters(codegen_, {index, index + count});
    }
    isOpen = false;
    if (function) return closeFunction();
    TZC_TRY(emitEpilogues(codegen_));
    entry->end = codegen_->mainEnd;
    return ztSTATUS_OK;
}

ztSTATUS checkLength(const ztCODEGEN* codegen) {
    const bool isVertex = codegen->stageKind == ztSHADER_TYPE_VERTEX;
    const ztHW_CAPS& caps = codegen->tree->hwCaps;
    const uint32_t limit = isVertex ? caps.vsInstLimit : caps.psInstLimit;
    if ((!isVertex && codegen->stageKind != ztSHADER_TYPE_FRAGMENT) ||
        codegen->hasInstructionCache ||
        ztGetOptimizerOption()[ztOPTION_FEATURES] & ztFEATURE_NO_INSTRUCTION_LIMITS ||
        codegen->instructionCount <= limit)
        return ztSTATUS_OK;
    ztoOS_Print("Shader has too many instructions: %d (maximum is %d)", codegen->instructionCount,
                limit);
    return ztSTATUS_TOO_MANY_INSTRUCTIONS;
}

ztSTATUS resolveBranches(const ztCODEGEN* codegen, ztCODEGEN_FUNCTION& entry) {
    for (const ztCODEGEN_BRANCH_FIXUP& branch : entry.code.branchFixups) {
        ztCODEGEN_INSTRUCTION_MAP target = {&entry, entry.end};
        if (branch.target < codegen->tree->codeCount)
            target = codegen->instructionMap[branch.target];
        if (!target.function) return ztSTATUS_INVALID_INDEX;
        const uint32_t pc = target.function->startPC + target.pc;
        // In dual-16 code two bits of that field name the threads, so a source has the target.
        if (codegen->isDual16)
            _ztCG_SetImmediateSource(entry.code.insts[branch.position], 2, {ztSL_UINT, pc});
        else
            mcSet(entry.code.insts[branch.position], kTargetPc, pc);
    }
    return ztSTATUS_OK;
}

// The register behind all others takes the place of the one that stood in for it.
ztSTATUS replacePlaceholder(ztCODEGEN* codegen) {
    const uint32_t reg = ++codegen->maxRegister;
    if (reg >= codegen->registerCount) return ztSTATUS_NOT_FOUND;
    codegen->tree->tempArray[codegen->sampleDepthsTemp].reg = reg;
    const auto replace = [&](TZC_MC_INST& inst, McField field) {
        if (mcGet(inst, field) == ztCG_PLACEHOLDER_REGISTER) mcSet(inst, field, reg);
    };
    for (ztCODEGEN_FUNCTION& entry : codegen->functions) {
        for (TZC_MC_INST& inst : entry.code.insts) {
            if (mcGet(inst, kDestValid)) replace(inst, kDestRegLow);
            for (uint32_t slot = 0; slot < kMcSlotCount; ++slot)
                if (reads(inst, slot, MC_SRC_TEMP)) replace(inst, kMcSlots[slot].reg);
        }
    }
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS _ztCG_GenerateCode(ztLINKTREE* tree, ztCODEGEN* codegen) {
    codegen->tree = tree;
    Generator generator(codegen);
    TZC_TRY(generator.prepare());
    TZC_TRY(generator._ztCG_GenerateFunction(nullptr));
    codegen->currentFunction = nullptr;

    for (ztCODEGEN_FUNCTION& entry : codegen->functions) {
        entry.startPC = codegen->instructionCount;
        codegen->instructionCount += entry.code.insts.size();
    }
    TZC_TRY(checkLength(codegen));
    // This must come before the targets are set, whose bits lie over the last source.
    if (codegen->writesSampleDepths) TZC_TRY(replacePlaceholder(codegen));
    for (ztCODEGEN_FUNCTION& entry : codegen->functions) TZC_TRY(resolveBranches(codegen, entry));
    return ztSTATUS_OK;
}
