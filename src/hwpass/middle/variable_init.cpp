// A register that is read where no write stands in front of it starts at 0, so that the allocator
// finds a beginning for every value and the chip reads no leftovers. The zero is written before all
// else, where it can overwrite nothing.
//
// What nothing has written on any way is a fault of the shader, and the driver is warned of it too:
//
//                                          hasNoWriteBefore()     neverWritten()
//                                          starts at 0            the driver is warned
//     if (c) v = x; use(v);                no                     no
//     for (;;) { if (c) use(v); v = x; }   yes                    no
//     for (;;) { use(v); v = x; }          yes                    yes
//     for (;;) if (c) sum += x;            yes                    yes
//     use(v);                              yes                    yes
//
// An output that the code does not read gets no zero. But gl_PointSize must have a value, which is
// 1 where the shader writes none: see the last functions.
#include <cstring>
#include <utility>

#include "analysis/call_graph.h"
#include "analysis/def_use/def_use.h"
#include "analysis/dominators.h"
#include "hwpass/low/steps.h"
#include "hwpass/passes.h"
#include "hwpass/walks.h"
#include "nur/emitter.h"
#include "nur/refusal.h"
#include "nur/shader/state.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "support/map.h"
#include "tzc/driver_options.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// ---- which reads need a value

// The channels of the register that the instruction needs. A BITINSERT of x and y reads all four of
// its first source, and does nothing with two.
uint32_t channelsNeeded(const TZC_DU_USAGE& usage) {
    const NUR_Inst* inst = usage.inst;
    const auto sources = sourcesOf(inst);
    const auto place = std::ranges::find(sources, usage.operand) - sources.begin();
    if (inst->dest && nurOpcodeSourceFollowsDest(&opcodeInfo(inst->opcode), place))
        return NUR_Swizzle_GetUsedChannels(inst->dest->swizzle, usage.operand->swizzle);
    return channelsRead(inst, usage.operand);
}

// Whether some channel that is read has no write at all, or all writes stand behind the read in the
// code, as in a loop. What comes from outside counts as written. Of a write in another function the
// place tells nothing.
bool hasNoWriteBefore(const TZC_DU_INFO* du, const TZC_DU_USAGE& usage) {
    uint32_t unwritten = channelsNeeded(usage);
    bool isWrittenBefore = false;
    for (const uint32_t index : defIndexesOf(&usage)) {
        const TZC_DU_DEF& def = *defAt(du, index);
        if (!isRealInst(def.inst)) return false;
        if (isEmit(def.inst)) continue;  // gives no register a value
        unwritten &= ~(1u << def.channel);
        isWrittenBefore |=
            functionOf(def.inst) != functionOf(usage.inst) || def.inst->id < usage.inst->id;
        if (isWrittenBefore && !unwritten) return false;
    }
    return true;
}

// Whether a loop can collect something by the operation: a sum, a product, the largest so far.
// Not by a selection, which may write its own source component by component.
bool collects(uint32_t opcode) {
    return opcode == NUR_OP_ADD || opcode == NUR_OP_SUB || opcode == NUR_OP_MUL ||
           opcode == NUR_OP_MAD || opcode == NUR_OP_MIN || opcode == NUR_OP_MAX;
}

// Whether the definition makes the channel of the register from what is there already.
bool isStep(const TZC_DU_DEF& def) {
    if (!isRealInst(def.inst) || !collects(def.inst->opcode)) return false;
    return std::ranges::any_of(sourcesOf(def.inst), [&def](const NUR_Operand* source) {
        const NUR_Symbol* symbol = symbolIn(source);
        return symbol && firstRegOf(symbol) + constantOffsetOf(source) == def.reg &&
               nurSwizzleChannel(source->swizzle, def.channel) == def.channel;
    });
}

// Whether the channel of the register is written by nothing but such steps. An unrolled loop has
// several.
bool hasNoBeginning(const TZC_DU_INFO* du, const TZC_DU_DEF& step) {
    for (const TZC_DU_DEF* def : defsOfReg(du, step.reg))
        if (def->channel == step.channel && !isStep(*def)) return false;
    return true;
}

// Whether the reader runs before the writer ever does: all ways to that lead through it. Of another
// function that is not known.
bool comesFirst(const Dominance& dominance, const NUR_Inst* reader, const NUR_Inst* writer) {
    if (functionOf(reader) != functionOf(writer)) return false;
    return reader->block == writer->block ? reader->id <= writer->id
                                          : dominance.holds(reader->block, writer->block);
}

// Whether the instruction only hands the source on, so that what it gets may not count: the front
// end may know that only a later round of a loop will look at it.
bool handsOn(const TZC_DU_USAGE& usage) {
    const auto sources = sourcesOf(usage.inst);
    const auto place = std::ranges::find(sources, usage.operand) - sources.begin();
    switch (usage.inst->opcode) {
        case NUR_OP_MOV:
            return true;
        case NUR_OP_CSELECT:
        case NUR_OP_SELECT:
            return place != 0;
        case NUR_OP_CMOV:
        case NUR_OP_CMP:
            return place > 1;
        case NUR_OP_BITINSERT:
            return place == 0;
        default:
            return usage.operand->isDest;
    }
}

// The channels that are read and have no write at all. One on one of several ways is enough: the
// front end may know that on the others the value does not matter. But a write that only a later
// round of a loop finds gives the first round nothing, and what a loop collects, such as a sum, has
// no beginning if nothing else writes it. In legacy shaders these do count, since the link has
// already warned of such a sum.
uint32_t neverWritten(const NUR_Shader* shader, const TZC_DU_INFO* du, const TZC_DU_USAGE& usage,
                      const Dominance& dominance) {
    uint32_t unwritten = channelsNeeded(usage);
    // An LDARR reads all that the swizzle names, and hands on what its result takes.
    if (isArrayOfLoad(usage.inst, usage.operand))
        unwritten &= NUR_Swizzle_GetUsedChannels(usage.inst->dest->swizzle, usage.operand->swizzle);
    for (const uint32_t index : defIndexesOf(&usage)) {
        const TZC_DU_DEF& def = *defAt(du, index);
        if (isEmit(def.inst)) continue;
        const bool isLater = !handsOn(usage) && comesFirst(dominance, usage.inst, def.inst),
                   isStepAlone = isStep(def) && hasNoBeginning(du, def);
        if (wasLegacy(shader) || !(isLater || isStepAlone)) unwritten &= ~(1u << def.channel);
    }
    return unwritten;
}

// Whether the register has the upper words of what a computation with 64-bit integers gives. One
// that is left as a whole names only the register of the lower words.
bool hasUpperWords(const TZC_DU_INFO* du, const NUR_Symbol* reg) {
    if (!reg->regNumber) return false;
    for (const TZC_DU_DEF* def : defsOfReg(du, reg->regNumber - 1))
        if (isRealInst(def->inst) && hasLongComponents(typeInfo(def->inst->dest))) return true;
    return false;
}

// Whether the channels lie behind the place that a texture reads: of a vec4, one with two
// dimensions takes x and y.
bool areBehindPlace(const TZC_DU_USAGE& usage, uint32_t channels) {
    const NUR_Inst* inst = usage.inst;
    const uint32_t opcode = inst->opcode;
    const bool hasLevelInW = opcode == NUR_OP_TEXLDL || opcode == NUR_OP_TEXLDB,
               hasPlaceAlone = opcode == NUR_OP_TEXLD || opcode == NUR_OP_TEXLD_PLAIN ||
                               opcode == NUR_OP_TEXLD_LOD || opcode == NUR_OP_TEXLD_BIAS;
    if ((!hasLevelInW && !hasPlaceAlone) || usage.operand != inst->src[1]) return false;
    const NUR_BuiltinTypeInfo& texture = typeInfo(inst->src[0]);
    if (texture.flags & (NUR_BUILTIN_SAMPLER_ARRAY | NUR_BUILTIN_SAMPLER_SHADOW)) return false;
    const uint32_t place = leadingChannels(NUR_TypeId_GetSamplerDimension(texture.typeId)) |
                           (hasLevelInW ? NUR_ENABLE_W : 0);
    return !(channels & NUR_Swizzle_GetUsedChannels(place, usage.operand->swizzle));
}

// Whether no instruction writes any register of the variable that this one belongs to. A part of an
// array may be left out, and go with the rest.
bool hasNoWriter(const TZC_DU_INFO* du, const NUR_Symbol* reg) {
    const NUR_Symbol* variable = variableOf(reg);
    if (!variable) return false;
    for (uint32_t number = variable->firstVirReg;
         number < std::max(variable->endVirReg, reg->regNumber + 1); ++number) {
        const auto defs = defsOfReg(du, number);
        if (defs.begin() != defs.end()) return false;
    }
    return true;
}

// Follows some channels of a register to whoever needs them. Nobody needs the last components here,
// nor the copy of a variable that a function will only write:
//
//     v.xy = a;  w = v * 2;  use(w.xy);
class Need {
  public:
    Need(const TZC_DU_INFO* du, const NUR_Symbol* reg) : du_(du), reg_(reg) {}

    bool isThere(const TZC_DU_USAGE& usage, uint32_t channels) {
        if (goesFurther(usage, channels, /*isNothing=*/true)) return true;
        for (uint32_t i = 0; i < count_; ++i) {  // the list grows on the way
            const TZC_DU_DEF& def = *defAt(du_, defs_[i]);
            for (const TZC_DU_USAGE* next : usagesOf(du_, &def)) {
                const bool isLeft = next && isCopy_[i] && isOneOfSeveral(def, *next);
                if (next && !isLeft && goesFurther(*next, 1u << def.channel, isCopy_[i]))
                    return true;
            }
        }
        return false;
    }

  private:
    // Whether the reader gets a copy of nothing by one way, and a value by another, as compilers
    // leave it where they know that the value is only needed on that: if (c) v = x; else v = none;
    // An argument of one of several calls is no such copy, if no instruction writes the variable.
    bool isOneOfSeveral(const TZC_DU_DEF& copy, const TZC_DU_USAGE& usage) const {
        if (isRealInst(usage.inst) && functionOf(copy.inst) != functionOf(usage.inst) &&
            hasNoWriter(du_, reg_))
            return false;
        return std::ranges::any_of(defIndexesOf(&usage), [&](uint32_t index) {
            const TZC_DU_DEF& def = *defAt(du_, index);
            return &def != &copy && def.channel == copy.channel && isRealInst(def.inst) &&
                   !isEmit(def.inst) && !isStep(def);
        });
    }

    // Lists what the reader makes of the channels. Returns whether they are needed for more than
    // the same channels of registers, or the list is full. `isNothing` is false for what is
    // computed from nothing.
    bool goesFurther(const TZC_DU_USAGE& usage, uint32_t channels, bool isNothing) {
        NUR_Inst* inst = usage.inst;
        if (isOutputUsage(&usage)) return true;
        if (areBehindPlace(usage, channels)) return false;
        const bool isChoice = opcodeInfo(inst->opcode).flags & NUR_OPF_HAS_CONDITION;
        if (isChoice && handsOn(usage)) return false;  // as by one of several ways
        if (!isComponentwise(inst) || !symbolIn(inst->dest) || inst->isPacked ||
            usage.operand->isDest || usage.operand->flags & NUR_OPNDFLAG_FULL_READ)
            return true;
        const DefRange result = defRangeOf(inst);
        if (result.count != 1 || result.isRange) return true;
        for (const uint32_t channel : Channels(result.channelMask)) {
            if (!(channels & 1u << nurSwizzleChannel(usage.operand->swizzle, channel))) continue;
            const uint32_t def = findDef(du_, inst, result.first, channel);
            const std::span<const uint32_t> listed(defs_, count_);
            if (def == NUR_NONE || std::ranges::find(listed, def) != listed.end()) continue;
            if (count_ == std::size(defs_)) return true;
            isCopy_[count_] = isNothing && inst->opcode == NUR_OP_MOV;
            defs_[count_++] = def;
        }
        return false;
    }

    const TZC_DU_INFO* du_;
    const NUR_Symbol* reg_;
    uint32_t defs_[16];
    bool isCopy_[16];
    uint32_t count_ = 0;
};

// Whether the variable holds vectors of several registers. An instruction that writes such a vector
// names only the first of them, until TZC_LOWERM2L takes it apart; then this pass runs again.
bool hasWholeVectors(const NUR_Shader* shader, const NUR_Symbol* variable) {
    if (shader->level >= NUR_LEVEL_MIDDLE_LOWERED) return false;
    const NUR_Type* type = typeInsideArrays(shader, variable->typeId);
    return type && type->kind == NUR_TYPEKIND_VECTOR && typeInfo(type->typeId).regCount > 1;
}

// The register that a usage reads, of an array the one that it names. Null for what gets its value
// from outside, as inputs and the outputs of the other vertices of a patch do, for address
// registers, which only a MOVA can write, and for vectors that are yet whole.
NUR_Symbol* registerOf(NUR_Shader* shader, const TZC_DU_USAGE& usage) {
    const NUR_Operand* operand = usage.operand;
    NUR_Symbol* symbol = symbolIn(operand);
    if (!symbol || firstRegOf(symbol) == NUR_NONE) return nullptr;
    const NUR_Symbol* variable = NUR_Symbol_GetVirRegOwnerInfo(shader, symbol).variable;
    if (!NUR_Symbol_IsVirRegBacked(variable) || variable->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX ||
        variable->storageClass == NUR_STORAGE_PATCH_OUT ||
        variable->storageClass == NUR_STORAGE_ADDR_REG || hasWholeVectors(shader, variable)) {
        return nullptr;
    }
    uint32_t number = firstRegOf(symbol) + constantOffsetOf(operand);
    if (isArrayOfLoad(usage.inst, operand) && isOfKind(usage.inst->src[1], NUR_OPND_IMMEDIATE)) {
        number += usage.inst->src[1]->immediate;
    }
    return NUR_Shader_FindVirRegSymbol(shader, number);
}

// The function at whose start the register is set to 0. Only a function's own variables begin anew
// with each call; all others are set by main.
NUR_Function* homeOf(NUR_Shader* shader, const NUR_Symbol* reg, NUR_Function* reader) {
    const NUR_Symbol* variable = variableOf(reg);
    const bool isOwn = variable && variable->flags & NUR_SYMFLAG_LOCAL &&
                       variable->ownerFunction == reader &&
                       variable->storageClass == NUR_STORAGE_LOCAL;
    return isOwn ? reader : shader->mainFunction;
}

// The zero that a register starts with.
struct Start {
    NUR_Function* function;  // at its start
    uint32_t componentTypeId;
    uint32_t enable;
    bool isNeverWritten;
};

// Arguments of legacy functions have no other name, also once they are inlined. Of these the link
// has told, which knows how many components an instruction needs.
bool isLegacyArgument(const NUR_Symbol* variable) {
    return std::strstr(nameOf(variable), "@param_");
}

// Once for each variable, of which several registers may be listed.
TZC_ERR warnOfUnwritten(const NUR_Shader* shader, const Map<NUR_Symbol*, Start>& starts,
                        TZC_MM* mm) {
    Set<const NUR_Symbol*> named(mm);
    for (const auto& [reg, start] : starts) {
        const NUR_Symbol* variable = variableOf(reg);
        if (!start.isNeverWritten || !variable || named.contains(variable)) continue;
        if (wasLegacy(shader) && isLegacyArgument(variable)) continue;
        // A function that calls itself is refused later, and what it reads is not known.
        if (findRecursion(callGraphOf(shader))) return TZC_OK;
        TZC_TRY(named.set(variable));
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "the %s stage reads from '%s' what nothing has written before", stageName(shader),
                 nameOf(variable));
    }
    return TZC_OK;
}

TZC_ERR findStarts(NUR_Shader* shader, const TZC_DU_INFO* du, Map<NUR_Symbol*, Start>& starts,
                   TZC_MM* mm) {
    Dominance dominance(mm);
    const NUR_Function* dominated = nullptr;
    for (uint32_t index = 0, count = usageCount(du); index < count; ++index) {
        const TZC_DU_USAGE& usage = *usageAt(du, index);
        if (!usage.inst || isOutputUsage(&usage) || !usage.operand || !hasNoWriteBefore(du, usage))
            continue;
        NUR_Symbol* reg = registerOf(shader, usage);
        NUR_Function* home = reg ? homeOf(shader, reg, functionOf(usage.inst)) : nullptr;
        if (!home) continue;
        // Any other type gives an unsigned integer, as zero has the same bits in all.
        const uint32_t read = typeInfo(usage.operand).componentTypeId;
        const bool isPlain =
            read == NUR_TYPE_FLOAT || read == NUR_TYPE_INT || read == NUR_TYPE_BOOL;
        Start start = starts.get(reg, {home, isPlain ? read : NUR_TYPE_UINT + 0u, 0, false});
        start.enable |= channelsNeeded(usage);
        if (std::exchange(dominated, functionOf(usage.inst)) != functionOf(usage.inst))
            TZC_TRY(dominance.find(cfgOf(functionOf(usage.inst))));
        const uint32_t unwritten =
            start.isNeverWritten ? 0 : neverWritten(shader, du, usage, dominance);
        start.isNeverWritten |=
            unwritten && !hasUpperWords(du, reg) && Need(du, reg).isThere(usage, unwritten);
        TZC_TRY(starts.set(reg, start));
    }
    return TZC_OK;
}

TZC_ERR _tzcHWP_PrependInitMov(NUR_Symbol* reg, const Start& start) {
    const uint32_t typeId = vectorType(start.componentTypeId, std::popcount(start.enable));
    Emitter code = Emitter::atStart(start.function);
    code.into(Dest(reg, typeId).only(start.enable)).mov(Value::immediate(start.componentTypeId, 0));
    return code.finish();
}

// Whether an unrolled loop may keep code that never runs, such as what its first round leaves out.
bool keepsUnreachedCode(const TZC_PASS_WORKER* worker) {
    constexpr uint64_t kIsOff = TZC_DRIVER_OFF(TZC_DRIVER_CONSTANT_FOLDING);
    return shaderOf(worker)->level > NUR_LEVEL_MIDDLE &&
           worker->compileParam->driverOptionFlags & kIsOff;
}

// ---- gl_PointSize
//
// A vertex shader that never writes it gets its 1 from TZC_POINTSIZE, on the chips that need one.
// NUR_SYMFLAG_UNDEFINED tells the link of it. A geometry shader gets the 1 here.

NUR_Symbol* pointSizeOf(const NUR_Shader* shader) {
    if (shader->kind != NUR_SHADER_VERTEX && shader->kind != NUR_SHADER_GEOMETRY) return nullptr;
    for (uint32_t id : idsOf(shader->outputs)) {
        NUR_Symbol* output = symbolAt(shader, id);
        if (isNamed(output, NUR_NAME_GL_POINT_SIZE)) return output;
    }
    return nullptr;
}

bool isWritten(const TZC_DU_INFO* du, const NUR_Symbol* output) {
    for (const TZC_DU_DEF* def : defsOfReg(du, output->firstVirReg)) {
        if (isRealInst(def->inst) && !isEmit(def->inst)) return true;
    }
    return false;
}

// A vertex takes the outputs with it, so each one needs the size anew.
TZC_ERR emitUnitPointSize(NUR_Shader* shader, const NUR_Symbol* pointSize) {
    const NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(shader, pointSize->firstVirReg);
    if (!reg) return TZC_ERR_SYMBOL_NOT_FOUND;
    for (NUR_Inst* inst : AllInsts(shader)) {
        if (!isEmit(inst)) continue;
        Emitter code = Emitter::before(inst);
        code.into(Dest(reg, NUR_TYPE_FLOAT)).mov(1.0f);
        TZC_TRY(code.finish());
    }
    return TZC_OK;
}

// The output of a geometry shader that must be given its 1; null for none. Of a vertex shader only
// the flag is set.
const NUR_Symbol* findMissingPointSize(const NUR_Shader* shader, const TZC_DU_INFO* du) {
    NUR_Symbol* pointSize = pointSizeOf(shader);
    if (!pointSize) return nullptr;
    const bool isMissing = !isWritten(du, pointSize);
    if (shader->kind == NUR_SHADER_GEOMETRY) return isMissing ? pointSize : nullptr;
    (isMissing ? NUR_Symbol_SetFlag : NUR_Symbol_ClearFlag)(pointSize, NUR_SYMFLAG_UNDEFINED);
    return nullptr;
}

}  // namespace

void TZC_VARINIT_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags |= TZC_PASS_NEEDS_DU_CHAINS;
    property->memoryKind = TZC_PASS_MEMORY_ARENA;
    property->levelMask |= TZC_PASS_LEVEL_MIDDLE | TZC_PASS_LEVEL_LOW;
}

uint32_t TZC_VARINIT_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_VARINIT_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    NUR_Shader_RenumberInstIds(shader);
    // This needs the chains too, and loops that have been unrolled.
    if (shader->level == NUR_LEVEL_MIDDLE_LOWERED) warnOfMemoryDoubts(shader, worker->duInfo);
    Map<NUR_Symbol*, Start> starts(worker->mm);
    TZC_TRY(findStarts(shader, worker->duInfo, starts, worker->mm));
    const NUR_Symbol* missingSize = findMissingPointSize(shader, worker->duInfo);
    if (starts.empty() && !missingSize) return TZC_OK;

    if (!keepsUnreachedCode(worker)) TZC_TRY(warnOfUnwritten(shader, starts, worker->mm));
    report(worker, TZC_PASS_SPOILS_CFG | TZC_PASS_SPOILS_DEF_USE);
    for (const auto& [reg, start] : starts) TZC_TRY(_tzcHWP_PrependInitMov(reg, start));
    if (missingSize) TZC_TRY(emitUnitPointSize(shader, missingSize));
    dumpIfAsked(shader, "After variable initialization");
    return TZC_OK;
}
