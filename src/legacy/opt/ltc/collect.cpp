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
// This file finds these instructions, driver_code.cpp writes the array, choose.cpp decides which
// results get a uniform, and uniforms.cpp makes these. One of two rules holds for a whole shader:
//
// - Usually cost decides. An expression that costs the shader no more than to read a uniform stays
//   there. Equal expressions share a uniform, so that later passes see that they are equal.
// - With compareFunctionWorkaround, for a listed application, the driver computes all that it can,
//   whatever it costs the shader, and no uniform is shared. Then the array may also hold loads from
//   uniform blocks, and branches whose two arms write the same (diamond.h).
#include "legacy/opt/ltc/diamond.h"
#include "legacy/opt/ltc/driver_code.h"
#include "legacy/opt/ltc/rules.h"
#include "legacy/opt/passes/passes.h"
#include "legacy/shader/dump/dump.h"
#include "tzc/legacy/dump.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

constexpr uint32_t kTraceCollection = 8;

class Collector {
  public:
    explicit Collector(ztOPTIMIZER* optimizer)
        : optimizer_(optimizer), shader_(optimizer->shader), flow_(optimizer->flow) {}

    ztSTATUS run() {
        TZC_TRY(driverCode_.prepare());
        if (optimizer_->compareFunctionWorkaround) TZC_TRY(twins_.grow(optimizer_->codes.size()));
        for (const ztOPT_FUNCTION* function : optimizer_->calleesFirst)
            TZC_TRY(ztOpt_FindLoadTimeConstants(function));
        trace();
        TZC_TRY(chooseExpressions(optimizer_, collection_));
        TZC_TRY(ztOpt_MakeLoadTimeConstantUniforms(optimizer_, collection_));
        TZC_TRY(rekeySplitMatrices(optimizer_));
        return finish(optimizer_, shader_->ltcUniformCount, "After Loadtime Constant Folding");
    }

  private:
    // ------------------------------------------------------------ which codes are collected

    // What comes into a function has no code for its value, so nothing that reads it passes.
    ztSTATUS ztOpt_FindLoadTimeConstants(const ztOPT_FUNCTION* function) {
        for (ztOPT_CODE* code = function->firstCode; code->next;) {
            const ztOPT_CODE* end = endOfConstant(code);
            // A slot's number must fit where an operand names a temp. A code has two at most.
            if (!end ||
                collection_.expressions.size() + 2 * (end->id - code->id) > kLastIndexRegister) {
                ztOpt_MarkNotLoadTimeConstant(std::exchange(code, code->next));
                continue;
            }
            for (; code != end; code = code->next) {
                const ztSL_TARGET& target = code->instruction.target;
                if (!code->target) _AddToTempRegList(target.index, target.enable);
                TZC_TRY(driverCode_.ztOpt_AddCodeToLTCList(code));
            }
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

    // Whether each component comes from the latest writer in the driver's array.
    bool ztOpt_CheckSourceDefinitionsLTC(const Read& read) const {
        const CollectedTemp& temp = temps_[read.cell];
        if (read.components & ~temp.components) return false;
        for (uint32_t component = 0; component < 4; ++component) {
            if (!(read.components >> component & 1)) continue;
            const Expression& latest = collection_.expressions[temp.latest[component]];
            if (!comesFrom(flow_.values[read.values[component]], latest.code)) return false;
        }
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

    // These components hold load-time constants from here on.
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

    // What the code writes holds none from here on. A CALL writes all that its callee does.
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

    void trace() const {
        const auto& instructions = collection_.driverCode;
        if (!instructions.size() || !ztDumpOption(kTraceCollection)) return;
        ztoOS_Print("Collected LTC expressions, count=%d", instructions.size());
        for (uint32_t i = 0; i < instructions.size(); ++i) dbg_dumpIR(&instructions[i], i);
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
        // too. Nothing is known that others would spoil: an if to which they lead is left out so
        // that programs stay as they are.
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
    DriverCode driverCode_{optimizer_, collection_};
    Scratch<CollectedTemp>& temps_ = collection_.temps;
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
