// Load-time constants: instructions that depend only on uniforms and constants are copied into an
// array that the driver evaluates, and the shader reads their results from new uniforms. When
// `scale` is a uniform, the driver gets the MUL, and the shader keeps a MOV:
//
//     MUL  t, scale, 2          MOV  t, ltc_uniform_0
//     ADD  u, t, color          ADD  u, t, color
//
// The array runs straight through, and all writers of a temp share one slot of the driver's table.
// So an instruction belongs there only when each component that it reads comes from the latest
// writer that is there too. With the workaround for compare functions it may also hold loads from
// uniform blocks, and branches whose two arms write the same.
#include "legacy/opt/ltc/rules.h"
#include "legacy/opt/passes/arithmetic.h"
#include "legacy/opt/passes/passes.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/shader.h"
#include "tzc/legacy/dump.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

constexpr uint32_t kTraceCollection = 8;

// The same temp, components, type and precision.
bool haveOneTarget(const ztSL_INSTRUCTION& a, const ztSL_INSTRUCTION& b) {
    return !std::memcmp(&a.target, &b.target, sizeof a.target);
}

// The code of an if with an else, between its first jump and the place where the arms meet.
struct Diamond {
    ztOPT_CODE* arms[2];
    ztOPT_CODE* join;
};

// `JMP.c second; first arm; JMP join; second arm`, or with an equality also
// `JMP.EQ first; JMP second; first arm; JMP join; second arm`.
std::optional<Diamond> diamondAt(const ztOPT_CODE* jump) {
    const ztSL_INSTRUCTION& inst = jump->instruction;
    const uint32_t format = inst.source[0].format;
    const auto isComparable = [&](const ztSL_SOURCE& source) {
        return source.kind != ztSL_KIND_NONE && isScalar(source) && source.format == format &&
               !source.negate && !source.absolute;
    };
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
        TZC_TRY(temps_.grow(optimizer_->tempArray.size()));
        TZC_TRY(marks_.grow(optimizer_->codes.size()));
        for (const ztOPT_FUNCTION* function : optimizer_->calleesFirst)
            TZC_TRY(ztOpt_FindLoadTimeConstants(function));
        TZC_TRY(markWanted());
        TZC_TRY(ztOpt_MakeLoadTimeConstantUniforms());
        TZC_TRY(rekeySplitMatrices());
        return finish(optimizer_, shader_->ltcUniformCount, "After Loadtime Constant Folding");
    }

  private:
    struct Temp {
        uint32_t slot;       // from 1
        uint8_t components;  // that hold a load-time constant
        const ztOPT_CODE* latest[4];
    };
    struct Mark {
        bool isCollected;
        bool isWanted;
        const ztOPT_CODE* twin;  // of a code in a second arm: its like in the first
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

    // Of a CALL all that its callee writes.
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

    bool ztOpt_IsLoadTimeConstantSource(const Source& source) const {
        // The evaluator takes an index for a float when the last write to its register was one.
        if (source.isUniform())
            return isKnownAtLoadTime(uniformByNumber(shader_, source.number())) &&
                   !(source.isIndexed() && optimizer_->tempArray[source.indexReg].isMixed());
        return source.kind == ztSL_KIND_NONE || source.isConstant() ||
               (source.isTemp() && isDirect(source));
    }

    bool hasKnownOperands(const ztOPT_CODE* code) const {
        return code->flow.isReachable &&
               ztOpt_IsLoadTimeConstantSource(sourceOf(code->instruction, 0)) &&
               ztOpt_IsLoadTimeConstantSource(sourceOf(code->instruction, 1)) &&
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
        if (inst.opcode != ztSL_SET)
            return canEvaluate(shader_, inst) || loadsFromUniformBlock(code);
        // A SET counts only as half of a select.
        const ztSL_INSTRUCTION& other =
            (code->joinsPrevious ? code->prev : code->next)->instruction;
        return isInGroup(code) && canEvaluate(shader_, inst) &&
               other.target.enable == inst.target.enable;
    }

    // Copies the instruction for the driver. There a temp has the number of its slot, which is the
    // place of the first code that writes it.
    ztSTATUS ztOpt_AddCodeToLTCList(ztOPT_CODE* code) {
        ztSL_INSTRUCTION copy = code->instruction;
        if (code->target) {
            copy.target.index = codes_.size() + code->target->id - code->id;
        } else {
            Temp& temp = temps_[copy.target.index];
            if (!temp.slot) temp.slot = codes_.size() + 1;
            for (uint32_t component = 0; component < 4; ++component)
                if (copy.target.enable >> component & 1) temp.latest[component] = code;
            _AddToTempRegList(copy.target.index, copy.target.enable);
        }
        // Only a CONV may have another one, toward 0, and the evaluator always does that.
        copy.rounding = ztSL_ROUND_DEFAULT;
        // The evaluator's NEG loses the sign of zero.
        if (copy.opcode == ztSL_NEG && copy.target.format == ztSL_FLOAT) {
            copy.opcode = ztSL_MUL;
            setSource(copy, 1, constant(-1.0f));
        }
        TZC_TRY(renumberTemps(copy, [&](const TempUse& use) { return temps_[use.temp].slot - 1; }));
        marks_[code->id].isCollected = true;
        TZC_TRY(expressions_.push(copy));
        return codes_.push(code);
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

    // Behind the codes that are collected together with this one; null when it is not.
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
            // A slot's number must fit where an operand names a temp.
            if (!end || codes_.size() + (end->id - code->id) > kLastIndexRegister) {
                ztOpt_MarkNotLoadTimeConstant(std::exchange(code, code->next));
                continue;
            }
            for (; code != end; code = code->next) TZC_TRY(ztOpt_AddCodeToLTCList(code));
        }
        return ztSTATUS_OK;
    }

    // Those whose result the rest of the shader reads.
    ztSTATUS markWanted() {
        Scratch<bool> isSeen;
        Scratch<uint32_t> work;
        TZC_TRY(isSeen.grow(flow_.values.size()));
        const auto want = [&](uint32_t value) {
            return std::exchange(isSeen[value], true) ? ztSTATUS_OK : work.push(value);
        };
        for (const ztOPT_CODE* code : flow_.order)
            if (!marks_[code->id].isCollected)
                for (const Read& read : readsOf(optimizer_, code))
                    for (const uint32_t value : read.values) TZC_TRY(want(value));
        while (work.size()) {
            const Value& value = flow_.values[work.pop()];
            if (value.code) marks_[value.code->id].isWanted = true;
            for (uint32_t link = value.operands; link; link = flow_.links[link].next)
                TZC_TRY(want(flow_.links[link].value));
        }
        return ztSTATUS_OK;
    }

    // Makes the code a MOV from a new uniform, in which the driver will put its result.
    ztSTATUS replaceByUniform(uint32_t index) {
        ztOPT_CODE* code = codes_[index];
        ztSL_INSTRUCTION& inst = code->instruction;
        char name[64];
        uint32_t length = 0;
        (void)ztoOS_PrintStrSafe(name, sizeof name, &length, "#sh%d_ltc_uniform_%d", shader_->type,
                                 shader_->ltcUniformNameCount);
        const uint32_t precision =
            inst.target.precision == ztPRECISION_HIGH ? ztPRECISION_HIGH : ztPRECISION_MEDIUM;
        const uint32_t type =
            ztTYPE_GetTypeFromFormat(inst.target.format, std::popcount(inst.target.enable + 0u), 1);
        ztUNIFORM* uniform;
        TZC_TRY(ztSHADER_AddUniformEx(shader_, name, type, precision, 1, &uniform));
        // Not by ztSHADER_InsertList, whose search would make this quadratic.
        ztINDEX_LIST* node;
        TZC_TRY(allocate(1, &node));
        *node = {shader_->ltcCodeUniformIndex, index, {uniform->index, 0}};
        shader_->ltcCodeUniformIndex = node;
        uniform->flags |= ztUNIFORM_LTC_RESULT;
        uniform->counterHalf = shader_->ltcUniformCount++;  // its place in ltcValues
        ++shader_->ltcUniformNameCount;
        shader_->ltcInstructionCount = index + 1;

        // The uniform has only the enabled components, one behind the other.
        uint32_t swizzle = 0;
        for (uint32_t position = 0; position < 4; ++position) {
            const int upToHere = std::popcount(inst.target.enable & firstComponents(position + 1));
            swizzle = ztOpt_SetSwizzleComponent(swizzle, position, std::max(upToHere - 1, 0));
        }
        if (code->joinsPrevious) ztOpt_DeleteCode(code->prev);
        inst.opcode = ztSL_MOV;
        inst.rounding = ztSL_ROUND_DEFAULT;
        inst.target.condition = ztSL_ALWAYS;
        setSource(
            inst, 0,
            makeSource(ztSL_KIND_UNIFORM, uniform->index, swizzle, inst.target.format, precision));
        setSource(inst, 1, {});
        return ztSTATUS_OK;
    }

    ztSTATUS ztOpt_MakeLoadTimeConstantUniforms() {
        if (!codes_.size()) return ztSTATUS_OK;
        if (ztDumpOption(kTraceCollection)) {
            ztoOS_Print("Collected LTC expressions, count=%d", codes_.size());
            for (uint32_t i = 0; i < codes_.size(); ++i) dbg_dumpIR(&expressions_[i], i);
        }
        uint32_t used;
        TZC_TRY(ztSHADER_GetUniformVectorCount(shader_, &used));
        // With the workaround only three tenths of those in use count, which leaves room for more
        // results.
        if (optimizer_->compareFunctionWorkaround) used = std::max(used * 3 / 10, 10u);
        const uint32_t limit = shader_->type == ztSHADER_TYPE_VERTEX
                                   ? optimizer_->maxVertexUniforms
                                   : optimizer_->maxFragmentUniforms;
        release(shader_->ltcExpressions);
        TZC_TRY(duplicate(expressions_.begin(), expressions_.size(), &shader_->ltcExpressions));
        shader_->ltcUniformBegin = shader_->uniformCount;
        for (uint32_t i = 0; i < codes_.size() && used + shader_->ltcUniformCount < limit; ++i) {
            const ztSL_INSTRUCTION& inst = codes_[i]->instruction;
            const bool isAsCheap = inst.opcode == ztSL_MOV && inst.source[0].kind != ztSL_KIND_TEMP;
            if (marks_[codes_[i]->id].isWanted && !isAsCheap) TZC_TRY(replaceByUniform(i));
        }
        // The driver stops behind the last result that has a uniform.
        for (ztSL_INSTRUCTION& inst : ltcExpressionsOf(shader_))
            if (inst.opcode == ztSL_JMP)
                inst.target.index = std::min(inst.target.index, shader_->ltcInstructionCount);
        if (!shader_->ltcUniformCount) release(shader_->ltcExpressions);
        return ztSTATUS_OK;
    }

    // The front end has listed the temps that hold products of two matrices, a column in each of
    // four. Where these now come from uniforms, the list names that of the first column from here
    // on; else the product leaves the list.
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
    Scratch<Temp> temps_;
    Scratch<Mark> marks_;  // by id
    Scratch<ztOPT_CODE*> codes_;
    Scratch<ztSL_INSTRUCTION> expressions_;
    ztOPT_CODE* lastJoin_ = nullptr;
};

}  // namespace

ztSTATUS ztOpt_CollectLoadTimeConstants(ztOPTIMIZER* optimizer) {
    TZC_TRY(ztOpt_BuildDataFlow(optimizer));
    return Collector(optimizer).run();
}
