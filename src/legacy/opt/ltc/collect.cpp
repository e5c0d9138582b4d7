// Load-time constants: instructions that depend only on uniforms and constants are copied into an
// array that the driver evaluates, and the shader reads their results from new uniforms.
//
// The array runs straight through, and all writers of a temp share one slot of the driver's table.
// So an instruction belongs there only when each component that it reads comes from the latest
// writer that is there too.
#include "legacy/opt/passes/passes.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/shader.h"
#include "tzc/legacy/dump.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

constexpr uint32_t kTraceCollection = 8;
constexpr uint32_t kNotAtLoadTime = 1u << 29;  // a flag of uniforms

// The evaluator gets it exactly right.
bool canEvaluate(const ztSL_INSTRUCTION& inst) {
    const uint32_t format = inst.target.format;
    const Source a = sourceOf(inst, 0), b = sourceOf(inst, 1);
    const bool isFloatResult = format == ztSL_FLOAT;
    const bool isTruncation = inst.opcode == ztSL_CONV && inst.rounding == ztSL_ROUND_RTZ;
    if (!isWord(format) || !isWord(a.format) || !isWord(b.format) || inst.saturate ||
        inst.resOpType || (inst.rounding && !isTruncation) || a.hasModifier() || b.hasModifier())
        return false;
    if (inst.opcode == ztSL_MOV) return a.format == format;
    if (format == ztSL_BOOL) return false;
    const auto fits = [&](const Source& source) {
        return source.kind == ztSL_KIND_NONE || isFloat(source.format) == isFloatResult;
    };
    const bool isUniformlyTyped = fits(a) && fits(b);
    switch (inst.opcode) {
        case ztSL_I2F:
            return isFloatResult && a.format != ztSL_FLOAT;
        case ztSL_F2I:
            return !isFloatResult && a.format == ztSL_FLOAT;
        case ztSL_CONV:
            return isTruncation && isFloatResult && a.format == ztSL_FLOAT && b.isConstant() &&
                   !b.bits();
        case ztSL_SET:
            return fits(b);
        case ztSL_ADD:
        case ztSL_SUB:
        case ztSL_MUL:
        case ztSL_MAX:
        case ztSL_MIN:
        case ztSL_ABS:
        case ztSL_NEG:
            return isUniformlyTyped;
        case ztSL_AND_BITWISE:
        case ztSL_OR_BITWISE:
        case ztSL_XOR_BITWISE:
        case ztSL_NOT_BITWISE:
        case ztSL_LSHIFT:
        case ztSL_RSHIFT:
            return isUniformlyTyped && !isFloatResult;
        case ztSL_DP2:
        case ztSL_DP3:
        case ztSL_DP4:
        case ztSL_CROSS:
        case ztSL_SIGN:
            return isUniformlyTyped && format != ztSL_UINT;
        case ztSL_NORM:
            return isUniformlyTyped && isFloatResult &&
                   inst.target.enable == firstComponents(std::popcount(inst.target.enable + 0u));
        case ztSL_SAT:
        case ztSL_RCP:
        case ztSL_POW:
        case ztSL_RSQ:
        case ztSL_LOG:
        case ztSL_FRAC:
        case ztSL_FLOOR:
        case ztSL_CEIL:
        case ztSL_SIN:
        case ztSL_COS:
        case ztSL_TAN:
        case ztSL_EXP:
        case ztSL_STEP:
        case ztSL_SQRT:
        case ztSL_ACOS:
        case ztSL_ASIN:
        case ztSL_ATAN:
            return isUniformlyTyped && isFloatResult;
        default:
            return false;
    }
}

bool isKnownAtLoadTime(const ztUNIFORM* uniform) {
    if (!uniform || uniform->flags & kNotAtLoadTime ||
        (uniform->flags & ztUNIFORM_FLAG_INITIALIZED && uniform->blockIndex >= 0))
        return false;
    const uint32_t category = typeInfoOf(uniform).category;
    if (category < ztCATEGORY_FLOAT || category > ztCATEGORY_BOOL) return false;
    switch (uniform->category) {
        case ztUNIFORM_NORMAL:
        case ztUNIFORM_BLOCK_MEMBER:
        case ztUNIFORM_LOD_MIN_MAX:
        case ztUNIFORM_LEVEL_BASE_SIZE:
        case ztUNIFORM_SAMPLE_LOCATION:
        case ztUNIFORM_MULTISAMPLE_BUFFERS:
            return kindOf(uniform) != ztUNIFORM_KIND_FEEDBACK_BUFFER &&
                   kindOf(uniform) != ztUNIFORM_KIND_FEEDBACK_STATE;
        case ztUNIFORM_BLOCK_ADDRESS:
            return kindOf(uniform) == ztUNIFORM_KIND_NONE;
        default:
            return false;
    }
}

class Collector {
  public:
    explicit Collector(ztOPTIMIZER* optimizer)
        : optimizer_(optimizer), shader_(optimizer->shader) {}

    ztSTATUS run() {
        TZC_TRY(temps_.grow(optimizer_->tempArray.size()));
        TZC_TRY(isCollected_.grow(optimizer_->codes.size()));
        TZC_TRY(isWanted_.grow(optimizer_->codes.size()));
        TZC_TRY(ztOpt_FindLoadTimeConstants());
        markWanted();
        TZC_TRY(ztOpt_MakeLoadTimeConstantUniforms());
        rekeySplitMatrices();
        return finish(optimizer_, shader_->ltcUniformCount, "After Loadtime Constant Folding");
    }

  private:
    struct Temp {
        uint32_t slot;  // from 1
        const ztOPT_CODE* latest[4];
    };

    bool ztOpt_CheckSourceDefinitionsLTC(const Read& read) const {
        for (uint32_t component = 0; component < 4; ++component) {
            if (read.values[component] == kNotRead) continue;
            const ztOPT_CODE* definer = optimizer_->flow.values[read.values[component]].code;
            if (!definer || definer != temps_[read.cell].latest[component]) return false;
        }
        return true;
    }

    bool ztOpt_IsLoadTimeConstantSource(const Source& source) const {
        if (source.isUniform())
            return isKnownAtLoadTime(uniformByNumber(shader_, source.number())) &&
                   !(source.isIndexed() && optimizer_->tempArray[source.indexReg].isMixed());
        return source.kind == ztSL_KIND_NONE || source.isConstant() ||
               (source.isTemp() && isDirect(source));
    }

    bool ztOpt_CheckLoadTimeConstantCode(const ztOPT_CODE* code) const {
        const ztSL_INSTRUCTION& inst = code->instruction;
        if (ztDumpOption(kTraceCollection)) dbg_dumpIR(&inst, code->id);
        return code->flow.isReachable && hasPlainTarget(optimizer_, inst) && canEvaluate(inst) &&
               ztOpt_IsLoadTimeConstantSource(sourceOf(inst, 0)) &&
               ztOpt_IsLoadTimeConstantSource(sourceOf(inst, 1)) &&
               std::ranges::all_of(readsOf(optimizer_, code), [&](const Read& read) {
                   return ztOpt_CheckSourceDefinitionsLTC(read);
               });
    }

    ztSTATUS collect(ztOPT_CODE* code) {
        ztSL_INSTRUCTION copy = code->instruction;
        Temp& temp = temps_[copy.target.index];
        if (!temp.slot) temp.slot = codes_.size() + 1;
        for (uint32_t component = 0; component < 4; ++component)
            if (copy.target.enable >> component & 1) temp.latest[component] = code;
        copy.rounding = ztSL_ROUND_DEFAULT;
        TZC_TRY(renumberTemps(copy, [&](const TempUse& use) { return temps_[use.temp].slot - 1; }));
        isCollected_[code->id] = true;
        TZC_TRY(expressions_.push(copy));
        return codes_.push(code);
    }

    ztSTATUS ztOpt_FindLoadTimeConstants() {
        for (ztOPT_CODE* code : optimizer_->codes) {
            if (codes_.size() >= kLastIndexRegister) break;
            if (code->joinsPrevious || !ztOpt_CheckLoadTimeConstantCode(code)) continue;
            if (code->instruction.opcode != ztSL_SET) {
                TZC_TRY(collect(code));
            } else if (code->next->joinsPrevious && ztOpt_CheckLoadTimeConstantCode(code->next) &&
                       code->next->instruction.target.enable == code->instruction.target.enable) {
                TZC_TRY(collect(code));
                TZC_TRY(collect(code->next));
            }
        }
        return ztSTATUS_OK;
    }

    // Those whose result the rest of the shader reads.
    void markWanted() {
        const Flow& flow = optimizer_->flow;
        const auto want = [&](uint32_t value) {
            if (flow.values[value].code) isWanted_[flow.values[value].code->id] = true;
        };
        for (const ztOPT_CODE* code : flow.order)
            if (!isCollected_[code->id])
                for (const Read& read : readsOf(optimizer_, code))
                    std::ranges::for_each(read.values, want);
        for (const Value& value : flow.values)
            for (uint32_t link = value.isUsed ? value.operands : 0; link;
                 link = flow.links[link].next)
                want(flow.links[link].value);
    }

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
        uniform->counterHalf = shader_->ltcUniformCount++;
        ++shader_->ltcUniformNameCount;
        shader_->ltcInstructionCount = index + 1;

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
            if (isWanted_[codes_[i]->id] && !isAsCheap) TZC_TRY(replaceByUniform(i));
        }
        if (!shader_->ltcUniformCount) release(shader_->ltcExpressions);
        return ztSTATUS_OK;
    }

    // From here on the list names the uniform of a matrix's first column.
    void rekeySplitMatrices() {
        for (ztINDEX_LIST** at = &shader_->codeIndexLists[ztLIST_SPLIT_MATRICES]; *at;) {
            ztINDEX_LIST* node = *at;
            const ztOPT_CODE* move = nullptr;
            bool hasFirstColumn = false;
            for (const ztOPT_CODE* code : optimizer_->codes) {
                const ztSL_INSTRUCTION& inst = code->instruction;
                const uint32_t column = inst.target.index - node->index;
                if (roleOf(inst) != Role::Written || column > 3) continue;
                if (!(hasFirstColumn |= !column)) break;
                if (!column && inst.opcode == ztSL_MOV && sourceOf(inst, 0).isUniform())
                    move = code;
            }
            if (move) {
                node->index = move->instruction.source[0].index;
                at = &node->next;
            } else {
                *at = node->next;
                release(node);
            }
        }
    }

    ztOPTIMIZER* optimizer_;
    ztSHADER* shader_;
    Scratch<Temp> temps_;
    Scratch<bool> isCollected_;
    Scratch<bool> isWanted_;
    Scratch<ztOPT_CODE*> codes_;
    Scratch<ztSL_INSTRUCTION> expressions_;
};

}  // namespace

ztSTATUS ztOpt_CollectLoadTimeConstants(ztOPTIMIZER* optimizer) {
    TZC_TRY(ztOpt_BuildDataFlow(optimizer));
    return Collector(optimizer).run();
}
