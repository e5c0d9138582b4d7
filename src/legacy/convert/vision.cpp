// Front ends say an instruction of the vision extension as a call of a function with a reserved
// name, whose arguments are its operands.
#include <array>

#include "legacy/convert/conversion.h"
#include "legacy/shader/code/calls.h"
#include "lower/patterns/vision.h"
#include "nur/code/questions.h"

namespace tzc::convert {
namespace {

struct Intrinsic {
    std::string_view name;
    uint32_t opcode;
    uint32_t addedSources;  // the modifier, and behind it the constant of a dot product
};
constexpr Intrinsic kIntrinsics[] = {
#include "legacy/convert/vision.inc"
};

// Behind such a name comes what tells the overloads of a function apart.
const Intrinsic* _tzcConv_FindIntrinsic(std::string_view name) {
    for (const Intrinsic& intrinsic : kIntrinsics)
        if (name.starts_with(intrinsic.name)) return &intrinsic;
    return nullptr;
}

// What a dot product multiplies, since the call does not say it: bin n of one source with bin n of
// the other, for the first five. Only these have a kind. The bins that are named for further terms
// are taken to mean nothing; why they are there is not known.
constexpr DotProduct kFiveProducts = {
    .termKinds = kProduct | kProduct << 2 | kProduct << 4 | kProduct << 6 | kProduct << 8,
    .termSources = 0,             // bins of the first source,
    .binSelects = {0x76543210},   // in their order,
    .factorSources = 0x55555555,  // times bins of the second
    .factorBins = {0x76543210},
    .result = 10,  // the shift
};

TZC_ERR addDotProductConstant(NUR_Shader* nur, NUR_Inst* inst, uint32_t componentType) {
    if (componentType != NUR_TYPE_UCHAR && componentType != NUR_TYPE_CHAR &&
        componentType != NUR_TYPE_USHORT && componentType != NUR_TYPE_SHORT &&
        componentType != NUR_TYPE_HALF)
        return TZC_OK;  // none is known for components of 32 bits
    // Why these two get no terms of halves is not known, nor why the others have a shift.
    const bool isEmpty = componentType == NUR_TYPE_HALF &&
                         (inst->opcode == NUR_OP_VX_DP4X4 || inst->opcode == NUR_OP_VX_DP2X8);
    NUR_Const constant = {.id = NUR_NONE, .typeId = NUR_TYPE_UINT_X16};
    if (!isEmpty)
        std::ranges::copy(std::bit_cast<std::array<uint32_t, 16>>(kFiveProducts),
                          constant.value.u32);
    NUR_Uniform* uniform;
    uint32_t swizzle;
    TZC_TRY(NUR_Shader_AddConstantUniform(nur, &constant, &uniform, &swizzle));
    Value(symbolAt(nur, uniform->symbolId))
        .withSwizzle(swizzle)
        .storeIn(inst->src[inst->srcCount - 1]);
    return TZC_OK;
}

// The modifier covers all components of the value that is worked on.
TZC_ERR addModifier(NUR_Shader* nur, NUR_Inst* inst, uint32_t addedSources) {
    const NUR_Operand* value = inst->opcode == NUR_OP_VX_IMG_LOAD
                                   ? inst->dest
                                   : inst->src[inst->opcode == NUR_OP_VX_IMG_STORE ? 2 : 0];
    if (!isBuiltinType(value->typeId)) return TZC_ERR_INVALID_DATA;
    const NUR_BuiltinTypeInfo& type = builtinType(value->typeId);
    NUR_Operand* modifier = inst->src[inst->srcCount - addedSources];
    modifier->kind = NUR_OPND_VX_MODIFIER;
    modifier->typeId = NUR_TYPE_UINT;
    modifier->vxModifier = std::bit_cast<uint32_t>(VxModifier{.endBin = type.componentCount - 1});
    return addedSources == 2 ? addDotProductConstant(nur, inst, type.componentTypeId) : TZC_OK;
}

TZC_ERR fillOperands(Conversion& c, NUR_Inst* inst, const ztFUNCTION* function) {
    uint32_t slot = 0;
    for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(function)) {
        const NUR_Symbol* reg = symbolIn(c.registers, argument.temp);
        if (!reg) return TZC_ERR_FAILURE;
        uint32_t typeId = reg->typeId;
        if (const ztVARIABLE* variable = variablesOf(c.shader).at(argument.variableIndex))
            TZC_TRY(translateType(variable->type, &typeId));
        if (argument.qualifier == ztARGUMENT_OUT) {
            Dest(reg, typeId).only(argument.enable).storeIn(inst->dest);
        } else if (slot < inst->srcCount) {
            const uint32_t swizzle =
                NUR_Swizzle_FillDisabledFromPrevious(argument.enable, NUR_SWIZZLE_XYZW);
            Value(reg, typeId).withSwizzle(swizzle).storeIn(inst->src[slot++]);
        }
    }
    if (const uint32_t first = pairedSourceOf(inst); first != NUR_NONE) {
        inst->src[first]->flags |= NUR_OPNDFLAG_T256_HI;
        inst->src[first + 1]->flags |= NUR_OPNDFLAG_T256_LO;
    }
    return TZC_OK;
}

}  // namespace

bool writeVisionCall(Conversion& c, Emitter& code, const ztSL_INSTRUCTION& call) {
    ztFUNCTION* function;
    if (!_ztSHADER_FindFunctionByHeadIndex(c.shader, call.target.index, &function) ||
        !sl::isVisionFunction(c.shader, function))
        return false;
    std::string_view name = sl::nameOf(function);
    name.remove_prefix(sl::kVisionPrefix.size());
    const Intrinsic* intrinsic = _tzcConv_FindIntrinsic(name);
    if (!intrinsic) return false;

    code.effect(intrinsic->opcode);
    NUR_Inst* inst = code.last();
    if (!inst || !code.check(fillOperands(c, inst, function))) return true;
    inst->typeId = inst->dest->typeId;
    if (intrinsic->addedSources) code.check(addModifier(c.nur, inst, intrinsic->addedSources));
    return true;
}

}  // namespace tzc::convert
