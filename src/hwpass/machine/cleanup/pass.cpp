// The last clean-up at the machine level: it removes the few forms that are left for which the chip
// has no instruction.
#include "analysis/cfg.h"
#include "analysis/def_use/def_use.h"
#include "config/chip.h"
#include "hwpass/dual16.h"
#include "hwpass/edit.h"
#include "hwpass/immediates.h"
#include "hwpass/machine/cleanup/steps.h"
#include "hwpass/passes.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "lower/operands.h"
#include "nur/dump/trace.h"
#include "nur/symbol/builtin_names.h"
#include "tzc/nur/api.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

// ---- dual-16 shaders

bool holdsFloat(const TZC_DU_INFO* du, const NUR_Inst* inst, const NUR_Operand* source) {
    return std::ranges::any_of(defsReaching(du, inst, source), [&](uint32_t index) {
        const NUR_Inst* writer = defAt(du, index)->inst;
        if (isRealInst(writer)) return isFloat(writer->dest);
        const NUR_Symbol* input = variableIn(source);
        return input && innermostType(shaderOf(input), input->typeId).flags & NUR_BUILTIN_FLOAT;
    });
}

// Whether a float would be wrong once its precision changes between source and destination. The
// number 1.0 has the bits 0x3F800000 in 32, and 0x3C00 in 16. Read as another type, it becomes:
//
//     32 bits to 16, as an integer     0x0000        right: an integer keeps its low bits
//     32 bits to 16, as a bool         0x0000        wrong: that is false
//     16 bits to 32, as either         0x00003C00    wrong: 1.0 has 0x3F800000 there
//
// In the last case a MOV reads by the type of its destination.
bool dependsOnPrecision(const NUR_Inst* inst, const NUR_Operand* source) {
    if (isHighp(source) == isHighp(inst->dest)) return false;
    const NUR_Operand* readAs = inst->opcode == NUR_OP_MOV ? inst->dest : source;
    return isHighp(source) ? typeInfo(source).componentTypeId == NUR_TYPE_BOOL
                           : typeInfo(readAs).flags & NUR_BUILTIN_INTEGER_OR_BOOL;
}

// The chip changes a value's precision by the type that it is read as. A float that is read as an
// integer has to change it first.
TZC_ERR _tzcFCP_FixDual16Precision(TZC_PASS_WORKER* worker, NUR_Inst* inst) {
    if (!symbolIn(inst->dest) || writesMemory(inst->opcode)) return TZC_OK;
    for (NUR_Operand* source : sourcesOf(inst)) {
        if (!symbolIn(source) || isArrayOfLoad(inst, source) || !dependsOnPrecision(inst, source) ||
            !holdsFloat(worker->duInfo, inst, source)) {
            continue;
        }
        Emitter code = Emitter::before(inst);
        code.setPrecision(NUR_Operand_GetPrecision(inst->dest));
        const Value copy =
            code.mov(NUR_TYPE_FLOAT_X4, withoutModifiers(source).as(NUR_TYPE_FLOAT_X4));
        TZC_TRY(code.finish());
        code.last()->threadMode = NUR_THREAD_T0T1;
        readFrom(source, copy.symbol());
        source->swizzle = NUR_SWIZZLE_XYZW;
        report(worker, TZC_PASS_SPOILS_DEF_USE);
    }
    return TZC_OK;
}

// A jump that needs 32 bits gets a comparison in front. TZC_CGPREPROC asks again, since by then its
// operands may have changed.
TZC_ERR _tzcFCP_FixDual16Jump(TZC_PASS_WORKER* worker, NUR_Inst* jump) {
    bool isSplit = false;
    TZC_TRY(fitToDual16(jump, &isSplit));
    if (isSplit) report(worker, TZC_PASS_SPOILS_DEF_USE);
    return TZC_OK;
}

TZC_ERR fixDual16(TZC_PASS_WORKER* worker) {
    TZC_TRY(require(worker, TZC_PASS_NEEDS_DU_CHAINS));
    for (NUR_Inst* inst : AllInsts(shaderOf(worker))) {
        TZC_TRY(isConditionalJump(inst) ? _tzcFCP_FixDual16Jump(worker, inst)
                                        : _tzcFCP_FixDual16Precision(worker, inst));
    }
    return TZC_OK;
}

// ---- single operands

// A chip whose atomics give a result takes their value from the channel that it goes to. A compare
// and exchange has two, the expected and the new one, from x and y or from z and w.
bool spreadAtomicValue(NUR_Inst* inst) {
    NUR_Operand* value = sourceAt(inst, 2);
    if (!isAtomic(inst->opcode) || !value) return false;
    const bool isPair = inst->opcode == NUR_OP_ATOMCMPXCHG || inst->opcode == NUR_OP_ATOMCMPXCHG_L;
    const uint32_t swizzle = Value(value).swizzled(isPair ? "xyxy" : "x").operand().swizzle;
    const bool isNew = swizzle != value->swizzle;
    value->swizzle = swizzle;
    return isNew;
}

// Brings the modifiers into the one form that the chip has: it takes the absolute value first, and
// an immediate has neither.
void settleModifiers(const NUR_Inst* inst, NUR_Operand* source) {
    applyModifiersToImmediate(inst, source);
    // With complex numbers the bit of ABS conjugates.
    if (!symbolIn(source) || nurOpcodeIsComplex(inst->opcode)) return;
    if (source->modifierOrder == NUR_MODORDER_NEG_FIRST && source->modifier & NUR_SRCMOD_ABS) {
        source->modifier &= ~NUR_SRCMOD_NEG;  // |-x| is |x|
    }
    source->modifierOrder = NUR_MODORDER_NONE;
}

// The chip applies them by the one type that it has for all sources, also where an operation reads
// this one as another, as F2I does. It has no absolute value of integers.
bool chipAppliesModifiers(const NUR_Inst* inst, const NUR_Operand* source) {
    const NUR_BuiltinTypeInfo& type = innermostType(functionOf(inst)->shader, source->typeId);
    const bool hasFloats = type.flags & NUR_BUILTIN_FLOAT;
    return hasFloats == worksOnFloats(inst) && (hasFloats || !(source->modifier & NUR_SRCMOD_ABS));
}

// The modifiers become an instruction of their own. One value for all channels stays one: some
// chips divide only by channel.
TZC_ERR applyModifiersBefore(NUR_Inst* inst, NUR_Operand* source) {
    const bool isOneValue = isReplicated(source);
    const uint32_t typeId =
        typeInfo(source).flags & NUR_BUILTIN_PACKED
            ? source->typeId
            : vectorType(typeInfo(source).componentTypeId, isOneValue ? 1 : NUR_CHANNEL_COUNT);
    Emitter code = Emitter::before(inst);
    code.setPrecision(NUR_Operand_GetPrecision(source));
    const Value copy = code.newRegister(typeId);
    if (isFloat(source)) {
        code.into(copy).mov(Value(source).as(typeId));
    } else {
        Value value = withoutModifiers(source).as(typeId);
        if (source->modifier & NUR_SRCMOD_ABS) value = code.into(copy).op(NUR_OP_ABS, {value});
        if (source->modifier & NUR_SRCMOD_NEG) code.into(copy).mov(value.negated());
    }
    TZC_TRY(code.finish());
    for (NUR_Inst* added = code.first(); added != inst; added = added->next) {
        bool isChanged = false;
        if (functionOf(inst)->shader->dual16Mode) TZC_TRY(fitToDual16(added, &isChanged));
    }
    readFrom(source, copy.symbol());
    source->swizzle = isOneValue ? NUR_SWIZZLE_XXXX : NUR_SWIZZLE_XYZW;
    source->modifier &= ~(NUR_SRCMOD_ABS | NUR_SRCMOD_NEG);
    return TZC_OK;
}

// An array cannot be copied to apply its modifiers: the element is loaded first, and the
// instruction becomes a move that has them. They go by the type of the array.
TZC_ERR loadElementBefore(NUR_Inst* load) {
    NUR_Operand* array = load->src[0];
    const NUR_BuiltinTypeInfo& type = innermostType(functionOf(load)->shader, array->typeId);
    const uint32_t typeId = vectorType(type.componentTypeId, NUR_CHANNEL_COUNT);
    Emitter code = Emitter::before(load);
    code.setPrecision(NUR_Operand_GetPrecision(array));
    const Value element = code.newRegister(typeId);
    code.into(Dest(element).only(load->dest->swizzle))
        .op(NUR_OP_LDARR, {withoutModifiers(array), load->src[1]});
    TZC_TRY(code.finish());
    readFrom(array, element.symbol());
    array->typeId = typeId;
    array->swizzle = NUR_SWIZZLE_XYZW;
    turnIntoMove(load, array);
    return TZC_OK;
}

bool hasModifiersThatChipLacks(const NUR_Inst* inst, const NUR_Operand* source) {
    return symbolIn(source) && source->modifier & (NUR_SRCMOD_ABS | NUR_SRCMOD_NEG) &&
           !nurOpcodeIsComplex(inst->opcode) && !chipAppliesModifiers(inst, source);
}

TZC_ERR settleOperands(TZC_PASS_WORKER* worker) {
    const TZC_HW_CONFIG* hw = hwConfigOf(worker);
    const bool isEncodedHere = usesFullLinker(hw);  // and not by the legacy code generator
    for (NUR_Inst* inst : AllInsts(shaderOf(worker))) {
        if (tzcHW_HasFeature(hw, TZC_HW_MEMORY_DEST) && spreadAtomicValue(inst)) {
            report(worker, TZC_PASS_SPOILS_DEF_USE);
        }
        if (inst->opcode == NUR_OP_LDARR && hasModifiersThatChipLacks(inst, inst->src[0])) {
            report(worker, TZC_PASS_SPOILS_DEF_USE);
            TZC_TRY(loadElementBefore(inst));
        }
        for (NUR_Operand* source : sourcesOf(inst)) {
            settleModifiers(inst, source);
            if (!hasModifiersThatChipLacks(inst, source)) continue;
            report(worker, TZC_PASS_SPOILS_DEF_USE);
            TZC_TRY(applyModifiersBefore(inst, source));
        }
        // Values that fitted may have been negated or copied to other instructions since.
        bool isChanged = false;
        if (isEncodedHere) TZC_TRY(moveValuesToUniforms(inst, hw, &isChanged));
    }
    return TZC_OK;
}

// The preprocessing has put gl_LocalInvocationIndex in the place of gl_SubgroupID, and asks for
// this by NUR_SHADERFLAG2_FLAT_INVOCATION_INDEX.
TZC_ERR computeInvocationIndex(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    NUR_Symbol* index =
        NUR_Shader_FindSymbolByNameId(shader, NUR_SYM_VARIABLE, NUR_NAME_GL_LOCAL_INVOCATION_INDEX);
    if (!index) return TZC_ERR_SYMBOL_NOT_FOUND;
    report(worker, TZC_PASS_SPOILS_CFG);
    index->flags |= NUR_SYMFLAG_UNUSED;  // its I/O index is free
    NUR_Symbol* id;
    TZC_TRY(useBuiltinInput(shader, NUR_NAME_GL_LOCAL_INVOCATION_ID, NUR_TYPE_UINT_X4, &id));
    TZC_TRY(NUR_Shader_GenLocalInvocationIndex(shader, shader->mainFunction, index,
                                               /*before=*/nullptr,
                                               /*reuseRegister=*/true));
    shader->flags2 &= ~NUR_SHADERFLAG2_FLAT_INVOCATION_INDEX;
    return TZC_OK;
}

}  // namespace

void TZC_FCP_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags = TZC_PASS_ALWAYS_RUNS;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_MACHINE;
    property->optionKind = TZC_OPTION_FCP;
}

uint32_t TZC_FCP_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_FCP_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    const auto* given = static_cast<const uint32_t*>(worker->passData);
    const bool willAllocate = !given || *given;  // the registers, in NUR
    // LDARR and STARR become indexed operands, as register allocation would make them.
    if (!willAllocate) TZC_TRY(replaceArrayAccesses(worker));
    // The type casts that front ends put around vision instructions go into these, or become moves.
    if (worker->options->on) TZC_TRY(mergeVisionCasts(worker));
    if (shader->dual16Mode) TZC_TRY(fixDual16(worker));
    if (shader->flags2 & NUR_SHADERFLAG2_FLAT_INVOCATION_INDEX)
        TZC_TRY(computeInvocationIndex(worker));
    TZC_TRY(separateSaturations(worker));  // of integers, into moves
    TZC_TRY(settleOperands(worker));
    TZC_TRY(fitVisionSources(worker));  // copies what they cannot read where it is
    dumpIfVerbose(shader, "Shader after post-MC-cleanup phase\n");
    return TZC_OK;
}
