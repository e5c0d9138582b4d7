// Two passes give every known value its place. The first makes an immediate of all that is one
// scalar, which spares a constant register and the instruction's one read of them. The second
// moves to uniforms what is left, and the immediates that have too many bits.
//
//     0.5           an immediate, as is {0.5, 0.5}; but a uniform in dual-16 code, where
//                   immediates have 16 bits and are no floats
//     {0.5, 0.25}   a uniform: an immediate has one value for all channels
//     1.0 / 3       a uniform: the float needs more than the 20 bits of an immediate
//
// Numbers that become fields of the machine instruction stay immediates: mustStayImmediate().
#include "hwpass/immediates.h"

#include <algorithm>
#include <bit>

#include "hwpass/dual16.h"
#include "hwpass/edit.h"
#include "hwpass/lost_bits.h"
#include "hwpass/passes.h"
#include "hwpass/walks.h"
#include "nur/code/data_types.h"
#include "nur/dump/trace.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

constexpr uint32_t kSignModifiers = NUR_SRCMOD_NEG | NUR_SRCMOD_ABS;

// Whether its numbers can be negated. Between the two ids lie floats and integers of all sizes.
bool hasSign(const NUR_BuiltinTypeInfo& type) {
    return type.componentTypeId >= NUR_TYPE_FLOAT && type.componentTypeId <= NUR_TYPE_UCHAR;
}

bool fitsImmediate(const NUR_BuiltinTypeInfo& type, uint32_t value, bool mustFit16Bits) {
    constexpr uint32_t kBits = kMcImmediateBits, kNarrowBits = 16;
    constexpr uint32_t kDroppedFloatBits = (1u << (32 - kBits)) - 1;  // the lowest ones
    if (type.flags & NUR_BUILTIN_PACKED) return value < 1u << kBits;
    if (type.componentTypeId == NUR_TYPE_FLOAT)
        return !mustFit16Bits && !(value & kDroppedFloatBits);
    const uint32_t limit = 1u << (mustFit16Bits ? kNarrowBits : kBits);
    if (type.flags & NUR_BUILTIN_UNSIGNED) return value < limit;
    if (!(type.flags & NUR_BUILTIN_INTEGER_OR_BOOL)) return true;  // a half has 16 bits
    const uint32_t magnitude = std::min(value, 0 - value);
    return magnitude < limit / 2;
}

}  // namespace

std::optional<uint32_t> tzc::knownWord(const NUR_Shader* shader, const NUR_Operand* source,
                                       uint32_t channel) {
    if (hasLongComponents(typeInfo(source)) || hasRunTimeIndex(source)) return {};
    if (source->kind != NUR_OPND_CONST) {
        const Value plain = withoutModifiers(source).withSwizzle(NUR_SWIZZLE_XYZW);
        if (!NUR_Operand_IsConstOrInitUniform(&plain.operand())) return {};
        return NUR_Operand_GetConstChannelValue(&plain.operand(), const_cast<NUR_Shader*>(shader),
                                                channel, nullptr);
    }
    const NUR_Const* constant = constantAt(shader, source->constId);
    if (!isBuiltinType(constant->typeId) || hasLongComponents(builtinType(constant->typeId)))
        return {};
    // A matrix has its columns one behind the other.
    const uint32_t word =
        static_cast<uint32_t>(constantOffsetOf(source)) * builtinType(constant->typeId).channels +
        channel;
    if (word >= std::size(constant->value.u32)) return {};
    return constant->value.u32[word];
}

bool tzc::_tzcHWP_ImmNeedsUniform(const NUR_Shader* shader, const NUR_Operand* operand,
                                  const TZC_HW_CONFIG* hw, bool mustFit16Bits,
                                  NUR_Const* outValue) {
    if (isOfKind(operand, NUR_OPND_CONST)) {
        *outValue = *constantAt(shader, operand->constId);
        return true;
    }
    if (!isOfKind(operand, NUR_OPND_IMMEDIATE)) return false;
    const NUR_BuiltinTypeInfo& type = typeInfo(operand);
    if (tzcHW_HasFeature(hw, TZC_HW_IMMEDIATES) &&
        fitsImmediate(type, operand->immediate, mustFit16Bits || shader->dual16Mode)) {
        return false;
    }
    // The word is what counts, also where it holds several components or half of one.
    const uint32_t size = builtinType(type.componentTypeId).byteSize;
    const bool isOneWord = size && size <= sizeof(uint32_t) && !(type.flags & NUR_BUILTIN_PACKED);
    *outValue = {.typeId = isOneWord ? type.componentTypeId : uint32_t{NUR_TYPE_UINT}};
    outValue->value.u32[0] = operand->immediate;
    return true;
}

void tzc::makeImmediate(NUR_Operand* source, uint32_t word) {
    NUR_Operand_SetImmediate(source, typeInfo(source).componentTypeId, word);
    source->swizzle = NUR_SWIZZLE_XXXX;
    source->payload = 0;  // forgets the constant or uniform that it named, and the index
    source->indexWord = 0;
}

void tzc::applyModifiersToImmediate(const NUR_Inst* inst, NUR_Operand* source) {
    // For complex numbers the same bits mean the conjugate.
    if (!isOfKind(source, NUR_OPND_IMMEDIATE) || !(source->modifier & kSignModifiers) ||
        !hasSign(typeInfo(source)) || nurOpcodeIsComplex(inst->opcode)) {
        return;
    }
    const uint32_t typeId = typeInfo(source).componentTypeId;
    const bool isAbsolute = source->modifier & NUR_SRCMOD_ABS;
    if (isAbsolute) NUR_ScalarConstVal_Abs(typeId, &source->immediate, &source->immediate);
    const bool isNegationLost = isAbsolute && source->modifierOrder == NUR_MODORDER_NEG_FIRST;
    if (source->modifier & NUR_SRCMOD_NEG && !isNegationLost) {
        NUR_ScalarConstVal_Negate(typeId, &source->immediate, &source->immediate);
    }
    source->modifier &= ~kSignModifiers;
    source->modifierOrder = NUR_MODORDER_NONE;
}

// ---- constants to immediates

namespace {

// The second source of a SUBSAT has been put into a uniform on purpose: the chip takes its
// negative, for which an immediate may have no room. A *wide* source reads four constant registers.
bool mayBeImmediate(const NUR_Inst* inst, uint32_t index) {
    const NUR_Operand* source = inst->src[index];
    const NUR_BuiltinTypeInfo& type = typeInfo(source);
    if ((inst->opcode == NUR_OP_SUBSAT && index == 1) || isArrayOfLoad(inst, source) ||
        isWideUniformSource(inst->opcode, index) || type.flags & NUR_BUILTIN_PACKED ||
        (type.kind != NUR_TYPEKIND_SCALAR && type.kind != NUR_TYPEKIND_VECTOR)) {
        return false;
    }
    // X3 multiplies by 3, which is not computed here.
    return !source->modifier || (!(source->modifier & NUR_SRCMOD_X3) && hasSign(type) &&
                                 !nurOpcodeIsComplex(inst->opcode));
}

// The word that all channels hold that the instruction reads; none when they differ or are not
// known.
std::optional<uint32_t> scalarRead(const NUR_Shader* shader, const NUR_Inst* inst,
                                   const NUR_Operand* source) {
    const uint32_t channels = channelsRead(inst, source);
    std::optional<uint32_t> scalar;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        if (!nurEnableHas(channels, channel)) continue;
        const auto word = knownWord(shader, source, channel);
        if (!word || (scalar && word != scalar)) return {};
        scalar = word;
    }
    return scalar;
}

bool hasValue(const NUR_Operand* source) {
    const NUR_Symbol* uniform = uniformIn(source);
    return isOfKind(source, NUR_OPND_CONST) ||
           (uniform && uniform->flags & NUR_UNIFLAG_INITIALIZED);
}

}  // namespace

void TZC_CONST2IMM_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->levelMask |= TZC_PASS_LEVEL_MACHINE;
}

uint32_t TZC_CONST2IMM_NeedRun(TZC_PASS_WORKER* worker) {
    return tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_IMMEDIATES);
}

TZC_ERR TZC_CONST2IMM_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    bool isChanged = false;
    for (NUR_Inst* inst : AllInsts(shader)) {
        for (uint32_t index = 0; index < inst->srcCount; ++index) {
            NUR_Operand* source = inst->src[index];
            if (!hasValue(source) || !mayBeImmediate(inst, index)) continue;
            const auto word = scalarRead(shader, inst, source);
            if (!word) continue;
            makeImmediate(source, *word);
            applyModifiersToImmediate(inst, source);
            isChanged = true;
        }
    }
    if (isChanged) dumpIfVerbose(shader, "After put scalar const to imm");
    return TZC_OK;
}

// ---- immediates to uniforms

namespace {

// Sources that become fields of the machine instruction, or that later passes must be able to read.
bool mustStayImmediate(const NUR_Inst* inst, uint32_t index) {
    if (inst->src[index]->kind != NUR_OPND_IMMEDIATE) return false;
    switch (inst->opcode) {
        case NUR_OP_SELECT_MAP:
        case NUR_OP_EMIT:
            return index + 1 == inst->srcCount;  // which maps, and whether strips may restart
        case NUR_OP_CONV:
        case NUR_OP_I2I:
        case NUR_OP_LDARR:
        case NUR_OP_GET_SAMPLER_IDX:
            return index == 1;  // the number of a type or of an element
        case NUR_OP_STARR:
            return index == 0;  // that of the element
        case NUR_OP_ATTR_LD:
        case NUR_OP_LOAD_ATTR:
        case NUR_OP_LOAD_ATTR_O:
            return index != 0;  // the vertex, and the place in it
        case NUR_OP_ATTR_ST:
        case NUR_OP_STORE_ATTR:
            return index != 2;  // all but the value
        default:
            // An offset that has a field of 5 bits.
            return inst->src[index]->flags & NUR_OPNDFLAG_5BIT_OFFSET;
    }
}

// Whether the instruction negates an unsigned immediate that has no room for the result: the chip
// subtracts by adding the negative, which is a signed immediate.
bool overflowsWhenNegated(const NUR_Inst* inst, uint32_t index) {
    const NUR_Operand* source = inst->src[index];
    const uint32_t opcode = inst->opcode;
    const bool isNegated = (index == 0 && opcode == NUR_OP_NEG) ||
                           (index == 1 && (opcode == NUR_OP_SUB || opcode == NUR_OP_SUBSAT)) ||
                           (index == 2 && (opcode == NUR_OP_ATOMSUB || opcode == NUR_OP_ATOMSUB_L));
    const NUR_BuiltinTypeInfo& type = typeInfo(source);
    return isNegated && source->kind == NUR_OPND_IMMEDIATE && type.flags & NUR_BUILTIN_UNSIGNED &&
           !(type.flags & NUR_BUILTIN_PACKED) && source->immediate >= 1u << (kMcImmediateBits - 1);
}

uint32_t halfBits(uint32_t floatBits) {
    return NUR_ConvFloat32ToFloat16(std::bit_cast<float>(floatBits));
}

// The word of a packed immediate, with its value in every component.
uint32_t widened(const NUR_BuiltinTypeInfo& type, uint32_t value) {
    if (type.componentTypeId == NUR_TYPE_HALF) return halfBits(value) * 0x00010001;
    return type.byteSize / type.componentCount == 1 ? (value & 0xff) * 0x01010101
                                                    : (value & 0xffff) * 0x00010001;
}

// A constant register holds the 16 bits of a half, where a constant has those of a float.
void narrowHalves(NUR_Const* value) {
    if (!isBuiltinType(value->typeId)) return;
    const NUR_BuiltinTypeInfo& type = builtinType(value->typeId);
    if (type.componentTypeId != NUR_TYPE_HALF || type.flags & NUR_BUILTIN_PACKED ||
        type.kind == NUR_TYPEKIND_MATRIX) {
        return;
    }
    for (uint32_t& word : value->value.u32) word = halfBits(word);
    value->typeId = vectorType(NUR_TYPE_UINT, type.componentCount);
}

// Whether the source, a number, must lose the bits that a half has no room for. In a dual-16 shader
// a temporary t that got 0.1 has lost them:
//
//     t - 0.1     the number loses them here, or the result would not be 0
//     t == 0.1    the number keeps them, as t does should the shader run one thread at a time after
//                 all. If two threads run, TZC_CGPREPROC lets the comparison read a copy, which
//                 loses them.
bool mustLoseBits(const NUR_Inst* inst, uint32_t index) {
    return sumsFloats(inst) && meetsHalf(inst, index) &&
           typeInfo(inst->src[index]).componentTypeId == NUR_TYPE_FLOAT;
}

// Whether it is an immediate of packed halves, and the chip has a form for these. Eight fill a
// register, and it has immediates for so many.
bool hasPackedForm(const NUR_Operand* source, const TZC_HW_CONFIG* hw) {
    const NUR_BuiltinTypeInfo& type = typeInfo(source);
    return source->kind == NUR_OPND_IMMEDIATE && type.flags & NUR_BUILTIN_PACKED &&
           type.componentTypeId == NUR_TYPE_HALF && type.componentCount <= 8 &&
           tzcHW_HasFeature(hw, TZC_HW_IMMEDIATES);
}

// Gives an immediate the bits that the instruction reads, whether it stays or moves to a uniform.
void finishImmediate(const NUR_Inst* inst, uint32_t index, const TZC_HW_CONFIG* hw) {
    NUR_Operand* source = inst->src[index];
    if (!isOfKind(source, NUR_OPND_IMMEDIATE) || mustStayImmediate(inst, index)) return;
    applyModifiersToImmediate(inst, source);
    const NUR_BuiltinTypeInfo& type = typeInfo(source);
    if (type.flags & NUR_BUILTIN_PACKED && !hasPackedForm(source, hw))
        source->immediate = widened(type, source->immediate);
}

// Whether the source must be read from a uniform, and with what value. An immediate must have been
// finished.
bool needsUniform(const NUR_Shader* shader, const NUR_Inst* inst, uint32_t index,
                  const TZC_HW_CONFIG* hw, NUR_Const* outValue) {
    const NUR_Operand* source = inst->src[index];
    if ((!isOfKind(source, NUR_OPND_IMMEDIATE) && !isOfKind(source, NUR_OPND_CONST)) ||
        mustStayImmediate(inst, index) || hasPackedForm(source, hw)) {
        return false;
    }
    // An instruction has room for 20 bits; in a dual-16 shader for 16, and for no float. The limit
    // of 16 also keeps out what overflows when negated.
    const bool mustFit16Bits = overflowsWhenNegated(inst, index);
    if (!_tzcHWP_ImmNeedsUniform(shader, source, hw, mustFit16Bits, outValue)) return false;
    narrowHalves(outValue);
    if (mustLoseBits(inst, index) && isBuiltinType(outValue->typeId)) {
        for (uint32_t& word : outValue->value.u32) word = nearestHalf(word);
    }
    return true;
}

// `swizzle` reads the source's value from the uniform. What was a constant keeps its index.
void readUniform(NUR_Shader* shader, NUR_Operand* source, const NUR_Uniform* uniform,
                 uint32_t swizzle) {
    const uint32_t indexWord = source->kind == NUR_OPND_CONST ? source->indexWord : 0;
    readFrom(source, symbolAt(shader, uniform->symbolId));
    source->indexWord = indexWord;
    source->swizzle = swizzle;
    // One that nobody read when uniforms got their registers has none.
    if (uniform->hwReg < 0) shader->isUniformsAllocated = 0;
}

// Immediates of one type share a register, since the instruction can read only one. Those that have
// got it are crossed off in `sources`, a bit for each.
TZC_ERR packImmediates(NUR_Shader* shader, NUR_Inst* inst, const NUR_Const* values,
                       uint32_t* sources) {
    NUR_Const packed = {};
    uint32_t members[NUR_MAX_SOURCES];
    uint32_t count = 0;
    for (uint32_t index = 0; index < inst->srcCount; ++index) {
        if (!(*sources >> index & 1) || inst->src[index]->kind != NUR_OPND_IMMEDIATE ||
            (count && values[index].typeId != values[members[0]].typeId)) {
            continue;
        }
        packed.value.u32[count] = values[index].value.u32[0];
        members[count++] = index;
    }
    if (count < 2 || count > NUR_CHANNEL_COUNT) return TZC_OK;
    packed.typeId = vectorType(values[members[0]].typeId, count);
    if (packed.typeId == NUR_TYPE_UNKNOWN) return TZC_OK;

    // Finds a uniform that holds the values, in any channels, or makes one. The swizzle reads them.
    NUR_Uniform* uniform;
    uint32_t swizzle;
    TZC_TRY(NUR_Shader_AddConstantUniform(shader, &packed, &uniform, &swizzle));
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t own = NUR_Swizzle_Broadcast(swizzle, i);  // its value, for all lanes
        readUniform(shader, inst->src[members[i]], uniform, own);
        *sources &= ~(1u << members[i]);
    }
    return TZC_OK;
}

}  // namespace

TZC_ERR tzc::moveValuesToUniforms(NUR_Inst* inst, const TZC_HW_CONFIG* hw, bool* outChanged) {
    NUR_Shader* shader = functionOf(inst)->shader;
    NUR_Const values[NUR_MAX_SOURCES];
    uint32_t sources = 0;  // a bit for each that must move
    for (uint32_t index = 0; index < inst->srcCount; ++index) {
        finishImmediate(inst, index, hw);
        sources |= needsUniform(shader, inst, index, hw, &values[index]) << index;
    }
    if (!sources) return TZC_OK;
    *outChanged = true;
    // A vision instruction could not select its own among packed values.
    if (!isVision(inst->opcode)) TZC_TRY(packImmediates(shader, inst, values, &sources));
    for (uint32_t index = 0; index < inst->srcCount; ++index) {
        if (!(sources >> index & 1)) continue;
        NUR_Operand* source = inst->src[index];
        NUR_Uniform* uniform;
        uint32_t swizzle;
        TZC_TRY(NUR_Shader_AddConstantUniform(shader, &values[index], &uniform, &swizzle));
        const bool isConst = source->kind == NUR_OPND_CONST;
        readUniform(shader, source, uniform,
                    isConst ? NUR_Swizzle_Remap(source->swizzle, swizzle) : swizzle);
    }
    return TZC_OK;
}

TZC_ERR tzc::fitLateCode(InstRange added, const TZC_HW_CONFIG* hw) {
    bool isChanged;
    for (NUR_Inst* inst : added) {
        if (functionOf(inst)->shader->dual16Mode) TZC_TRY(fitToDual16(inst, &isChanged));
        if (!tzcHW_HasFeature(hw, TZC_HW_IMMEDIATES))
            TZC_TRY(moveValuesToUniforms(inst, hw, &isChanged));
    }
    return TZC_OK;
}

void TZC_IMM2UNIFORM_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->levelMask |= TZC_PASS_LEVEL_MACHINE;
}

uint32_t TZC_IMM2UNIFORM_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_IMM2UNIFORM_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    bool isChanged = false;
    for (NUR_Inst* inst : AllInsts(shader)) {
        TZC_TRY(moveValuesToUniforms(inst, hwConfigOf(worker), &isChanged));
    }
    if (isChanged) dumpIfVerbose(shader, "After put imm value to uniform");
    return TZC_OK;
}
