// For chips that compute with no integers, which are those without TZC_HW_TORVE0. Every integer and
// boolean symbol, value and operand becomes a float. Then these are left:
//
//     a conversion from an integer      becomes a move
//     one to an integer                 must still drop the fraction: dropFraction()
//     a division of integers            too: divideWhole()
//     a shift, and AND with 2^n - 1     becomes a product: shiftWhole(), keepLowBits()
//     a comparison                      gives other numbers: see convertInst()
//     what else works on bits           is possible for masks, and for constants: leaveToIntegers()
#include "hwpass/low/steps.h"

#include <algorithm>
#include <bit>

#include "hwpass/immediates.h"
#include "hwpass/walks.h"
#include "nur/emitter.h"
#include "nur/refusal.h"
#include "nur/symbol/known_words.h"
#include "support/map.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// Whether it is an integer or bool, or a vector of them. Matrices come behind these.
bool isWhole(const NUR_BuiltinTypeInfo& type) {
    return type.flags & NUR_BUILTIN_INTEGER_OR_BOOL && type.typeId < NUR_TYPE_MAT2;
}

uint32_t floatTypeLike(const NUR_BuiltinTypeInfo& type) {
    return vectorType(NUR_TYPE_FLOAT, type.componentCount);
}

TZC_ERR convertConstant(NUR_Shader* shader, uint32_t* constId) {
    const NUR_Const* constant = constantAt(shader, *constId);
    if (!constant || !isBuiltinType(constant->typeId)) return TZC_OK;
    const NUR_BuiltinTypeInfo& type = builtinType(constant->typeId);
    if (!isWhole(type)) return TZC_OK;
    NUR_Const floats = {};
    for (uint32_t i = 0; i < type.componentCount; ++i) {
        floats.value.f32[i] = type.flags & NUR_BUILTIN_SIGNED
                                  ? static_cast<float>(constant->value.i32[i])
                                  : static_cast<float>(constant->value.u32[i]);
    }
    return NUR_Shader_AddConstant(shader, floatTypeLike(type), &floats.value, constId);
}

TZC_ERR convertSymbol(NUR_Shader* shader, NUR_Symbol* symbol) {
    const bool holdsNumbers = symbol->kind == NUR_SYM_UNIFORM || symbol->kind == NUR_SYM_VARIABLE ||
                              symbol->kind == NUR_SYM_VIRREG;
    const NUR_BuiltinTypeInfo& element = innermostType(shader, symbol->typeId);
    if (!holdsNumbers || !isWhole(element)) return TZC_OK;

    const bool isArray = !isBuiltinType(symbol->typeId);
    const uint32_t length = NUR_Type_GetLeafCount(shader, typeAt(shader, symbol->typeId));
    if (symbol->kind == NUR_SYM_UNIFORM && symbol->flags & NUR_UNIFLAG_INITIALIZED) {
        uint32_t* constIds = isArray ? symbol->uniform->constIds : &symbol->uniform->constId;
        for (uint32_t& id : std::span(constIds, constIds ? outerLengthOf(symbol) : 0)) {
            TZC_TRY(convertConstant(shader, &id));
        }
        forgetKnownWords(shader);
    }
    uint32_t typeId = floatTypeLike(element);
    if (isArray) TZC_TRY(NUR_Shader_AddArrayType(shader, typeId, length, /*stride=*/0, &typeId));
    symbol->typeId = typeId;
    return TZC_OK;
}

// *outWasWhole: the operand has been an integer or boolean one.
TZC_ERR _tzcHWP_ConvertOperandToFloat(NUR_Shader* shader, NUR_Operand* operand, bool* outWasWhole) {
    *outWasWhole = false;
    if (!operand || operand->kind == NUR_OPND_TEXLD) return TZC_OK;
    if (NUR_Symbol* symbol = symbolIn(operand)) TZC_TRY(convertSymbol(shader, symbol));
    if (operand->kind == NUR_OPND_CONST) TZC_TRY(convertConstant(shader, &operand->constId));
    const NUR_BuiltinTypeInfo& type = typeInfo(operand);
    if (!isWhole(type)) return TZC_OK;
    if (operand->kind == NUR_OPND_IMMEDIATE) NUR_Operand_ConvertImmediate(operand, NUR_TYPE_FLOAT);
    operand->typeId = floatTypeLike(type);
    *outWasWhole = true;
    return TZC_OK;
}

// A new register for as many components as the instruction writes, and in the same channels.
Emitter::Target temporary(Emitter& code, const NUR_Inst* inst,
                          uint32_t componentTypeId = NUR_TYPE_FLOAT) {
    const uint32_t typeId = vectorType(componentTypeId, typeInfo(inst->dest).componentCount);
    const Dest whole = code.newRegister(vectorType(componentTypeId, 4));
    return code.into(whole.as(typeId).only(inst->dest->swizzle));
}

// Turns a conversion of a float to an integer into one to the float of that integer. Chips with
// TZC_HW_INTEGER can convert to an integer and back, though they compute with none.
TZC_ERR dropFraction(NUR_Inst* inst, const TZC_HW_CONFIG* hw) {
    const Value source = inst->src[0];
    Emitter code = Emitter::before(inst);
    if (tzcHW_HasFeature(hw, TZC_HW_INTEGER)) {
        code.setPrecision(NUR_Operand_GetPrecision(inst->dest));
        temporary(code, inst, NUR_TYPE_INT).op(NUR_OP_F2I, {source}).storeIn(inst->src[0]);
        inst->opcode = NUR_OP_I2F;
        return code.finish();
    }
    code.setPrecision(NUR_PRECISION_MEDIUM);
    const Value sign = temporary(code, inst).op(NUR_OP_SIGN, {source});
    code.setPrecision(NUR_Operand_GetPrecision(inst->src[0]));
    const Value size = temporary(code, inst).op(NUR_OP_ABS, {source});
    code.into(inst->dest).mul(sign, temporary(code, inst).op(NUR_OP_FLOOR, {size}));
    TZC_TRY(code.finish());
    return NUR_Function_DeleteInstruction(functionOf(inst), inst);
}

// Of the floats of two integers, a / b or a % b as integers have it. The product with the chip's
// reciprocal may come out a little too small: the half that is added to |a| keeps it from the next
// lower number.
TZC_ERR divideWhole(NUR_Inst* inst) {
    const Value a = inst->src[0], b = inst->src[1];
    Emitter code = Emitter::before(inst);
    const auto compute = [&](uint32_t opcode, Sources sources) {
        return temporary(code, inst).op(opcode, sources);
    };
    const Value more = compute(NUR_OP_ADD, {compute(NUR_OP_ABS, {a}), 0.5f});
    const Value ratio =
        compute(NUR_OP_MUL, {more, compute(NUR_OP_RCP, {compute(NUR_OP_ABS, {b})})});
    const Value sign = compute(NUR_OP_MUL, {compute(NUR_OP_SIGN, {a}), compute(NUR_OP_SIGN, {b})});
    const Value quotient = compute(NUR_OP_MUL, {sign, compute(NUR_OP_FLOOR, {ratio})});
    if (inst->opcode == NUR_OP_DIV)
        code.into(inst->dest).mov(quotient);
    else
        code.into(inst->dest).sub(a, compute(NUR_OP_MUL, {b, quotient}));
    TZC_TRY(code.finish());
    return NUR_Function_DeleteInstruction(functionOf(inst), inst);
}

// The second source, if it is one known number for all channels.
std::optional<float> knownNumber(const NUR_Shader* shader, const NUR_Inst* inst) {
    const NUR_Operand* source = inst->src[1];
    if (source->modifier) return {};
    std::optional<uint32_t> word;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        if (!nurEnableHas(inst->dest->swizzle, channel)) continue;
        const auto own =
            source->kind == NUR_OPND_IMMEDIATE
                ? std::optional(source->immediate)
                : knownWord(shader, source, nurSwizzleChannel(source->swizzle, channel));
        if (!own || (word && own != word)) return {};
        word = own;
    }
    return word ? std::optional(std::bit_cast<float>(*word)) : std::nullopt;
}

// Of the float of an integer, a << n or a >> n.
TZC_ERR shiftWhole(NUR_Inst* inst, uint32_t count) {
    const auto power = static_cast<float>(1u << count);
    const Value a = inst->src[0];
    Emitter code = Emitter::before(inst);
    if (inst->opcode == NUR_OP_LSHIFT)
        code.into(inst->dest).mul(a, power);
    else
        code.into(inst->dest).op(NUR_OP_FLOOR, {temporary(code, inst).mul(a, 1 / power)});
    TZC_TRY(code.finish());
    return NUR_Function_DeleteInstruction(functionOf(inst), inst);
}

// Of the float of an integer, a & (power - 1).
TZC_ERR keepLowBits(NUR_Inst* inst, float power) {
    const Value a = inst->src[0];
    Emitter code = Emitter::before(inst);
    const Value rest =
        temporary(code, inst).op(NUR_OP_FLOOR, {temporary(code, inst).mul(a, 1 / power)});
    code.into(inst->dest).sub(a, temporary(code, inst).mul(rest, power));
    TZC_TRY(code.finish());
    return NUR_Function_DeleteInstruction(functionOf(inst), inst);
}

// The bits of a float are not those of its integer. So the constants among these instructions are
// folded as integers, and the others are refused when machine code is made.
TZC_ERR leaveToIntegers(NUR_Inst* inst, uint32_t integerTypeId) {
    Emitter code = Emitter::before(inst);
    const auto compute = [&](uint32_t opcode, Sources sources) {
        return temporary(code, inst, integerTypeId).op(opcode, sources);
    };
    const Value a = compute(NUR_OP_F2I, {inst->src[0]});
    const Value result = inst->srcCount == 1
                             ? compute(inst->opcode, {a})
                             : compute(inst->opcode, {a, compute(NUR_OP_F2I, {inst->src[1]})});
    code.into(inst->dest).op(NUR_OP_I2F, {result});
    TZC_TRY(code.finish());
    return NUR_Function_DeleteInstruction(functionOf(inst), inst);
}

// What COMPARE and SET give, and what AND, OR, XOR, NOT and MOV make of that. As floats these masks
// can be combined bit by bit.
class Masks {
  public:
    explicit Masks(TZC_MM* mm) : numbers_(mm) {}

    TZC_ERR find(NUR_Shader* shader) {
        for (uint32_t before = NUR_NONE; before != numbers_.size();) {
            before = numbers_.size();
            for (const NUR_Inst* inst : AllInsts(shader))
                if (NUR_Symbol* reg = inst->dest ? symbolIn(inst->dest) : nullptr)
                    if (!isMade(inst)) TZC_TRY(numbers_.set(reg));
        }
        return TZC_OK;
    }
    bool areAllSources(const NUR_Inst* inst) const {
        return std::ranges::all_of(sourcesOf(inst), [this](const NUR_Operand* source) {
            NUR_Symbol* reg = symbolIn(source);
            return reg && reg->kind == NUR_SYM_VIRREG && !numbers_.contains(reg);
        });
    }

  private:
    bool isMade(const NUR_Inst* inst) const {
        const uint32_t opcode = inst->opcode;
        return opcode == NUR_OP_COMPARE || opcode == NUR_OP_SET ||
               ((opcode == NUR_OP_MOV || isBitwise(opcode)) && areAllSources(inst));
    }

    Set<NUR_Symbol*> numbers_;  // the registers that hold anything else
};

TZC_ERR workOnBits(const NUR_Shader* shader, NUR_Inst* inst, uint32_t integerTypeId) {
    const bool isShift = inst->opcode == NUR_OP_LSHIFT || inst->opcode == NUR_OP_RSHIFT;
    if (isShift || inst->opcode == NUR_OP_AND_BITWISE) {
        if (!isShift && !knownNumber(shader, inst)) std::swap(inst->src[0], inst->src[1]);
        const float number = knownNumber(shader, inst).value_or(-1);
        if (isShift && number >= 0 && number < 32)
            return shiftWhole(inst, static_cast<uint32_t>(number));
        if (!isShift && number >= 1 && number < 1u << 31 &&
            std::has_single_bit(static_cast<uint32_t>(number) + 1))
            return keepLowBits(inst, number + 1);
    }
    return leaveToIntegers(inst, integerTypeId);
}

bool isBool(const NUR_Operand* operand) {
    return typeInfo(operand).componentTypeId == NUR_TYPE_BOOL;
}

TZC_ERR negateResult(NUR_Inst* inst) {
    Emitter code = Emitter::after(inst);
    code.into(inst->dest).op(NUR_OP_SUB, {0.0f, inst->dest});  // -0.0 would have the top bit
    return code.finish();
}

// LOGICAL_NOT would give the integer 1.
TZC_ERR compareWithZero(NUR_Inst* inst) {
    Emitter code = Emitter::before(inst);
    code.into(inst->dest).op(NUR_OP_SET, {inst->src[0], 0.0f}, NUR_COND_EQ);
    TZC_TRY(code.finish());
    return NUR_Function_DeleteInstruction(functionOf(inst), inst);
}

// What an instruction computed with before its operands became floats.
struct Before {
    bool hadWholeSource = false;
    bool gaveWhole = false;    // an integer or bool
    bool gaveInteger = false;  // and no bool
};

TZC_ERR convertOperands(NUR_Shader* shader, NUR_Inst* inst, Before* outBefore) {
    const bool gaveBool = isBool(inst->dest);
    for (NUR_Operand* source : sourcesOf(inst)) {
        bool wasWhole;
        TZC_TRY(_tzcHWP_ConvertOperandToFloat(shader, source, &wasWhole));
        outBefore->hadWholeSource |= wasWhole;
    }
    // The destination of a store to an image, or to another stage, is typed like what lies there.
    if (opcodeInfo(inst->opcode).flags & NUR_OPF_WRITES_MEMORY) return TZC_OK;
    TZC_TRY(_tzcHWP_ConvertOperandToFloat(shader, inst->dest, &outBefore->gaveWhole));
    outBefore->gaveInteger = outBefore->gaveWhole && !gaveBool;
    if (outBefore->gaveWhole) inst->typeId = inst->dest->typeId;
    return TZC_OK;
}

// COMPARE gives an integer or bool the mask ~0, whose top bit SELMSB tests, but a float 1.0:
//
//     its result is    becomes    and SELMSB of that
//     a bool           1.0        becomes NZ
//     an integer       -1.0       stays, for the top bit of a float is the sign as well
TZC_ERR convertInst(NUR_Shader* shader, const TZC_HW_CONFIG* hw, const Masks& masks,
                    NUR_Inst* inst) {
    if (inst->condition == NUR_COND_SELMSB && isBool(inst->src[0])) inst->condition = NUR_COND_NZ;
    const uint32_t componentTypeId = typeInfo(inst->dest).componentTypeId;
    Before before;
    TZC_TRY(convertOperands(shader, inst, &before));
    if (before.gaveInteger && isBitwiseOrShift(inst->opcode)) {
        const bool isShift = inst->opcode == NUR_OP_LSHIFT || inst->opcode == NUR_OP_RSHIFT;
        if (!isShift && masks.areAllSources(inst)) return TZC_OK;
        return workOnBits(shader, inst, componentTypeId);
    }
    switch (inst->opcode) {
        case NUR_OP_COMPARE:
            return before.gaveInteger ? negateResult(inst) : TZC_OK;
        case NUR_OP_LOGICAL_NOT:
            return compareWithZero(inst);
        case NUR_OP_DIV:
        case NUR_OP_MOD:
            return before.gaveWhole ? divideWhole(inst) : TZC_OK;
        case NUR_OP_CONVERT:
            if (typeInfo(inst->dest).componentTypeId != typeInfo(inst->src[0]).componentTypeId)
                return TZC_OK;
            // That of a float to a bool drops the fraction too, on all chips: 0.5 gives false.
            if (before.gaveWhole && !before.hadWholeSource) return dropFraction(inst, hw);
            inst->opcode = NUR_OP_MOV;
            return TZC_OK;
        default:
            return TZC_OK;
    }
}

}  // namespace

TZC_ERR tzc::convertIntegersToFloats(NUR_Shader* shader, const TZC_HW_CONFIG* hw, TZC_MM* mm) {
    Masks masks(mm);
    TZC_TRY(masks.find(shader));
    for (NUR_Inst* inst : AllInsts(shader)) {
        if (takesAddress(inst->opcode))
            return TZC_REFUSE(
                TZC_ERR_FAILURE,
                "%s in the %s stage takes an address, and the chip has no integers: "
                "its description lacks TZC_HW_TORVE0%s",
                nameOf(inst), stageName(shader),
                std::ranges::count(hw->caps.features, 0u) < std::ssize(hw->caps.features)
                    ? ""
                    : " and all other features, as if nobody had filled it");
        // The integer of an ARCTRIG is no value: it says which step the chip takes.
        if (inst->opcode != NUR_OP_ARCTRIG) TZC_TRY(convertInst(shader, hw, masks, inst));
    }
    return TZC_OK;
}
