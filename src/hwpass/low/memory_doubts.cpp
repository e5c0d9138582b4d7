// Accesses to memory whose mistake only the whole function shows. The driver is warned of them.
//
// An offset counts bytes, and the number of an element may stand in its place. It goes up by less
// than an element has, so that the elements overlap:
//
//     LOAD  v, b, gl_LocalInvocationIndex    from one invocation to the next
//
//     LOAD  v, b, i                          from one round of a loop to the next
//     ADD   i, i, 1
//
//     LOAD  v, b, 0                          the same when the loop has been unrolled
//     LOAD  v, b, 1
//
// What a work group shares may be too small for the last of its invocations. And a number may stand
// where the block is missing.
#include <cstring>

#include "analysis/def_use/def_use.h"
#include "hwpass/low/steps.h"
#include "hwpass/walks.h"
#include "nur/refusal.h"
#include "nur/shader/state.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/type/size.h"

namespace tzc {
namespace {

// The last channel of gl_LocalInvocationID may hold an address.
bool countsInvocations(const NUR_Symbol* variable, uint32_t channel) {
    switch (variable->nameId) {
        case NUR_NAME_GL_GLOBAL_INVOCATION_ID:
        case NUR_NAME_GL_LOCAL_INVOCATION_ID:
        case NUR_NAME_GL_WORK_GROUP_ID:
            return channel != NUR_CHANNEL_W;
        case NUR_NAME_GL_LOCAL_INVOCATION_INDEX:
        case NUR_NAME_GL_VERTEX_ID:
        case NUR_NAME_GL_VERTEX_INDEX:
        case NUR_NAME_GL_INSTANCE_ID:
        case NUR_NAME_GL_INSTANCE_INDEX:
        case NUR_NAME_GL_INVOCATION_ID:
        case NUR_NAME_GL_VIEW_INDEX:
        case NUR_NAME_GL_LAYER:
        case NUR_NAME_GL_PRIMITIVE_ID:
        case NUR_NAME_GL_PRIMITIVE_IDIN:
        case NUR_NAME_GL_SAMPLE_ID:
            return true;
        default:
            return false;
    }
}

// The sources from which a value goes on as it is, or with the same added for all.
std::span<NUR_Operand* const> passedOnBy(const NUR_Inst* inst) {
    const auto isFixed = [](const NUR_Operand* source) {
        return source->kind == NUR_OPND_IMMEDIATE || uniformIn(source);
    };
    const std::span<NUR_Operand* const> sources = sourcesOf(inst);
    switch (inst->opcode) {
        case NUR_OP_MOV:
        case NUR_OP_CONVERT:
            return sources.first(1);
        case NUR_OP_MIN:
        case NUR_OP_MAX:
            return sources.first(2);
        case NUR_OP_ADD:
            return isFixed(sources[1]) ? sources.first(1) : sources.subspan(1, isFixed(sources[0]));
        default:
            return {};
    }
}

// The number of an element that an access takes for a place in memory.
class ElementNumber {
  public:
    ElementNumber(const TZC_DU_INFO* du, uint32_t elementSize)
        : du_(du), elementSize_(elementSize) {}

    // The variable that holds it, or null.
    const NUR_Symbol* in(const NUR_Inst* inst, const NUR_Operand* source, uint32_t channel = 0,
                         uint32_t depth = 0) {
        constexpr uint32_t kFarthest = 4;  // in instructions before the access
        constexpr uint32_t kMostDefs = 64;
        if (!symbolIn(source) || isIndexed(source)) return nullptr;
        const NUR_Symbol* variable = underlyingSymbol(source);
        const uint32_t read = nurSwizzleChannel(source->swizzle, channel);
        if (variable && countsInvocations(variable, read)) return variable;
        if (depth == kFarthest) return nullptr;
        for (const uint32_t index : defsReaching(du_, inst, source)) {
            const TZC_DU_DEF& def = *defAt(du_, index);
            if (!isRealInst(def.inst) || def.channel != read) continue;
            if (++seenDefs_ > kMostDefs) return nullptr;
            if (variable && countsRounds(def)) return variable;
            for (const NUR_Operand* passed : passedOnBy(def.inst))
                if (const NUR_Symbol* found = in(def.inst, passed, read, depth + 1)) return found;
        }
        return nullptr;
    }

  private:
    // Whether it adds a little to what it has left in the last round of a loop. If others add to
    // that before it does, they may come to a whole element together.
    bool countsRounds(const TZC_DU_DEF& def) const {
        const NUR_Inst* add = def.inst;
        if (add->opcode != NUR_OP_ADD || add->src[1]->kind != NUR_OPND_IMMEDIATE) return false;
        const uint32_t step = add->src[1]->immediate;
        if (!step || step >= elementSize_) return false;
        return std::ranges::any_of(defsReaching(du_, add, add->src[0]), [&](uint32_t index) {
            const TZC_DU_DEF& last = *defAt(du_, index);
            return last.inst == add && last.channel == def.channel;
        });
    }

    const TZC_DU_INFO* du_;
    uint32_t elementSize_;
    uint32_t seenDefs_ = 0;
};

// The only definition that reaches the source; null if there are others, or it comes from outside.
const TZC_DU_DEF* onlyDefOf(const TZC_DU_INFO* du, const NUR_Inst* inst,
                            const NUR_Operand* source) {
    const std::span<const uint32_t> defs = defsReaching(du, inst, source);
    const TZC_DU_DEF* def = defs.size() == 1 ? defAt(du, defs[0]) : nullptr;
    return def && isRealInst(def->inst) ? def : nullptr;
}

// Whether the source is made of nothing but numbers in the code and those of the invocation. An
// address comes from a uniform or from memory.
bool isNoAddress(const TZC_DU_INFO* du, const NUR_Inst* inst, const NUR_Operand* source,
                 uint32_t channel = 0, uint32_t depth = 0) {
    constexpr uint32_t kFarthest = 4;  // in instructions before the access
    if (source->kind == NUR_OPND_IMMEDIATE) return true;
    if (!symbolIn(source) || isIndexed(source)) return false;
    const NUR_Symbol* variable = underlyingSymbol(source);
    const uint32_t read = nurSwizzleChannel(source->swizzle, channel);
    if (variable && countsInvocations(variable, read)) return true;
    const TZC_DU_DEF* def = depth < kFarthest ? onlyDefOf(du, inst, source) : nullptr;
    return def && def->channel == read &&
           opcodeInfo(def->inst->opcode).flags & NUR_OPF_COMPONENTWISE &&
           std::ranges::all_of(sourcesOf(def->inst), [&](const NUR_Operand* part) {
               return isNoAddress(du, def->inst, part, read, depth + 1);
           });
}

// The block may have been forgotten. Returns whether it has warned.
bool warnOfNoAddress(const TZC_DU_INFO* du, const NUR_Inst* inst) {
    const bool reachesBlocks =
        inst->opcode == NUR_OP_LOAD || inst->opcode == NUR_OP_STORE || isGlobalAtomic(inst->opcode);
    if (!reachesBlocks || !isNoAddress(du, inst, inst->src[0]) ||
        !isNoAddress(du, inst, inst->src[1]))
        return false;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage takes a number for an address, and names no block or pointer",
             NUR_OpcodeNames[inst->opcode], stageName(functionOf(inst)->shader));
    return true;
}

// What the access takes in memory. An atomic operation may have no destination to say it.
const NUR_BuiltinTypeInfo& accessedType(const NUR_Inst* inst) {
    return typeInfo(isOfKind(inst->dest, NUR_OPND_SYMBOL) || inst->srcCount < 3 ? inst->dest
                                                                                : inst->src[2]);
}

// Returns whether it has warned.
bool warnOfElementNumber(const TZC_DU_INFO* du, const NUR_Inst* inst) {
    const NUR_Shader* shader = functionOf(inst)->shader;
    const uint32_t size =
        std::min<uint32_t>(builtinType(accessedType(inst).componentTypeId).byteSize, 4);
    if (size < 2) return false;
    const NUR_Operand *address = inst->src[0], *offset = inst->src[1];
    if (offset->kind == NUR_OPND_IMMEDIATE && offset->immediate % size) {
        // A kernel's pointer, and the start of push constants, may need just that.
        const NUR_Symbol* block = uniformIn(address);
        const bool isAligned =
            block && !isOpenClKernel(shader) && !(block->uniform->flags & NUR_UNIREC_BUFFER_ACCESS);
        if (!isAligned) return false;
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "%s in the %s stage comes to the offset %u, which counts bytes",
                 NUR_OpcodeNames[inst->opcode], stageName(shader), offset->immediate);
        return true;
    }
    ElementNumber number(du, size);
    const NUR_Symbol* variable = number.in(inst, offset);
    if (!variable) variable = number.in(inst, address);
    if (!variable) return false;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage takes '%s' for an offset, which counts bytes",
             NUR_OpcodeNames[inst->opcode], stageName(shader), nameOf(variable));
    return true;
}

// How many invocations of a work group have a number of their own in the source, as that channel of
// the result gets it. 0 for another source.
uint32_t numbersIn(const NUR_Operand* source, uint32_t resultChannel) {
    const NUR_Symbol* variable = symbolIn(source) ? underlyingSymbol(source) : nullptr;
    if (!variable) return 0;
    const uint32_t(&size)[3] = shaderOf(variable)->layout.compute.groupSize;
    const uint32_t channel = nurSwizzleChannel(source->swizzle, resultChannel);
    if (variable->nameId == NUR_NAME_GL_LOCAL_INVOCATION_INDEX) return size[0] * size[1] * size[2];
    const bool isId = variable->nameId == NUR_NAME_GL_LOCAL_INVOCATION_ID;
    return isId && channel < 3 ? size[channel] : 0;
}

// Whether the last invocation finds its element, whose offset is a multiple of its number, and
// perhaps a start more.
bool warnOfSmallMemory(const TZC_DU_INFO* du, const NUR_Inst* inst) {
    const TZC_DU_DEF* def = onlyDefOf(du, inst, inst->src[1]);
    int64_t start = 0;
    if (def && def->inst->opcode == NUR_OP_ADD && def->inst->src[1]->kind == NUR_OPND_IMMEDIATE) {
        start = static_cast<int32_t>(def->inst->src[1]->immediate);
        def = onlyDefOf(du, def->inst, def->inst->src[0]);
    } else if (def && def->inst->opcode == NUR_OP_MOV) {  // which has added 0
        def = onlyDefOf(du, def->inst, def->inst->src[0]);
    }
    const NUR_Inst* writer = def ? def->inst : nullptr;
    const bool isShift = writer && writer->opcode == NUR_OP_LSHIFT;
    if (!writer || (!isShift && writer->opcode != NUR_OP_MUL) ||
        writer->src[1]->kind != NUR_OPND_IMMEDIATE)
        return false;
    const int64_t count = numbersIn(writer->src[0], def->channel);
    const uint32_t number = writer->src[1]->immediate;
    const NUR_Symbol* memory = count ? underlyingSymbol(inst->src[0]) : nullptr;
    if (!memory || std::strcmp(nameOf(memory), "#sh_localMemoryAddress")) return false;
    const int64_t step = isShift ? 1u << number % 32 : number,
                  end = start + (count - 1) * step + bytesInMemory(accessedType(inst));
    const NUR_Shader* shader = shaderOf(memory);
    if (end <= shader->localMemorySize) return false;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage reaches to byte %u of what a work group shares, which has %u",
             NUR_OpcodeNames[inst->opcode], stageName(shader), static_cast<uint32_t>(end),
             shader->localMemorySize);
    return true;
}

}  // namespace

// Whether only some invocations may go on, such as each fourth one, whose number is the place in
// bytes of a whole element.
static bool choosesNumbers(const NUR_Inst* inst) {
    return isConditionalJump(inst) &&
           (inst->condition == NUR_COND_EQ || inst->condition == NUR_COND_NE);
}

void warnOfMemoryDoubts(const NUR_Shader* shader, const TZC_DU_INFO* du) {
    if (wasLegacy(shader)) return;
    bool areChosen = false;
    for (const NUR_Inst* inst : AllInsts(shader)) {
        areChosen |= choosesNumbers(inst);
        if (takesAddress(inst->opcode) &&
            (warnOfNoAddress(du, inst) || (!areChosen && warnOfElementNumber(du, inst))))
            break;  // says it for all
    }
    if (!shader->localMemorySize || !shader->mainFunction) return;
    for (const NUR_Inst* inst : instsOf(shader->mainFunction)) {
        if (isConditionalJump(inst)) return;  // not all invocations go on
        if (takesAddress(inst->opcode) && warnOfSmallMemory(du, inst)) return;
    }
}

}  // namespace tzc
