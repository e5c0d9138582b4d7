// Whether the components that an instruction reads are there, and a vector as long as what is made
// of it.
#include <algorithm>
#include <bit>

#include "lower/high/builtin_io.h"
#include "lower/high/misfits.h"
#include "tzc/nur/swizzle.h"
#include "tzc/nur/type.h"

using namespace tzc;
using namespace tzc::misfits;

namespace {

bool holdsMatrix(const NUR_Operand* operand) {
    return isMatrix(&typeInfo(operand->typeId));
}

uint32_t channelsOf(uint32_t typeId) {
    const NUR_BuiltinTypeInfo& type = typeInfo(typeId);
    const bool isVector = type.regCount == 1 && !(type.flags & NUR_BUILTIN_PACKED) && type.channels;
    return isVector ? type.channels : uint32_t{NUR_CHANNEL_COUNT};
}

// Also of a constant.
bool namesAllInOrder(const NUR_Operand* source, const NUR_BuiltinTypeInfo& type) {
    return (source->kind == NUR_OPND_SYMBOL || source->kind == NUR_OPND_CONST) &&
           type.kind == NUR_TYPEKIND_VECTOR &&
           source->swizzle == NUR_Swizzle_GenSwizzleByComponentCount(type.componentCount);
}

// Whether a vector that is read whole has its last component in several of these channels.
bool repeatsLast(const NUR_BuiltinTypeInfo& vector, uint32_t channels) {
    const uint32_t last = channels >> (vector.componentCount - 1);
    return last & (last - 1);
}

// The type of the element or member that the operand names, or that of a struct where it may be
// any: a variable index need not count whole structs, though it hardly ever does not.
const NUR_Type* partNamedBy(const NUR_Operand* operand, bool countsWholeStructs) {
    const NUR_Symbol* variable = operand->symbol;
    const NUR_Shader* shader = shaderOf(variable);
    const NUR_Type* type = typeInsideArrays(shader, variable->typeId);
    // A uniform counts its textures apart from its values.
    if (!countsWholeStructs && (variable->kind != NUR_SYM_VARIABLE || isIndexedByRegister(operand)))
        return type;
    uint32_t reg = constantOffsetOf(operand);
    const auto hasRegister = [&](uint32_t id) {
        const NUR_Symbol* member = symbolAt(shader, id);
        return reg - member->fieldInfo->regOffset <
               NUR_Type_GetVirRegCount(shader, typeAt(shader, member->typeId), kOwnLength);
    };
    while (type->kind == NUR_TYPEKIND_STRUCT && !(type->flags & NUR_TYPEFLAG_UNION)) {
        reg %= std::max(NUR_Type_GetVirRegCount(shader, type, kOwnLength), 1u);
        const std::span<const uint32_t> ids = fieldsOf(type);
        const auto id = std::ranges::find_if(ids, hasRegister);
        if (id == ids.end()) break;
        reg -= symbolAt(shader, *id)->fieldInfo->regOffset;
        type = typeInsideArrays(shader, symbolAt(shader, *id)->typeId);
    }
    return type;
}

// Whether a vector is made of so many components of a longer variable, each once, as in v.xz. One
// with the type of its variable may repeat what it likes.
bool picksComponents(const NUR_Operand* source, const NUR_BuiltinTypeInfo& type) {
    const uint32_t named = leadingChannels(type.componentCount),
                   rest = NUR_ENABLE_XYZW & ~(named >> 1);
    return source->kind == NUR_OPND_SYMBOL && type.kind == NUR_TYPEKIND_VECTOR &&
           type.componentCount < componentsOf(source) &&
           std::popcount(NUR_Swizzle_GetUsedChannels(named, source->swizzle)) ==
               static_cast<int>(type.componentCount) &&
           std::has_single_bit(NUR_Swizzle_GetUsedChannels(rest, source->swizzle));
}

}  // namespace

misfits::SourceName misfits::nameInMessage(const NUR_Operand* source) {
    return source->kind == NUR_OPND_CONST ? SourceName{"", "a constant"}
                                          : SourceName{"'", nameOf(source->symbol)};
}

uint32_t misfits::componentsOf(const NUR_Operand* operand) {
    if (operand->kind != NUR_OPND_SYMBOL || !holdsValue(operand->symbol)) return NUR_CHANNEL_COUNT;
    const NUR_Symbol* variable = operand->symbol;
    // Members of structs may share a register, which has the type of one of them.
    if (variable->kind == NUR_SYM_VIRREG)
        return std::max(channelsOf(variable->typeId), channelsOf(operand->typeId));
    // Some built-in ones may be declared longer than they are.
    const bool hasName = variable->kind == NUR_SYM_VARIABLE;
    const uint32_t integers = hasName ? builtinIo(variable->nameId).integers : 0;
    if (integers && !(typeFlagsOf(variable->typeId) & NUR_BUILTIN_FLOAT)) return integers;
    const bool isElement = !isBuiltinType(variable->typeId) && isBuiltinType(operand->typeId);
    return channelsOf(isElement ? partNamedBy(operand, /*countsWholeStructs=*/false)->typeId
                                : variable->typeId);
}

bool misfits::isOneNumber(const NUR_Operand* operand) {
    if (operand->kind != NUR_OPND_SYMBOL || !holdsValue(operand->symbol) ||
        typeInfo(operand->typeId).kind != NUR_TYPEKIND_SCALAR)
        return false;
    return isBuiltinType(operand->symbol->typeId)
               ? componentsOf(operand) == 1
               : channelsOf(partNamedBy(operand, /*countsWholeStructs=*/true)->typeId) == 1;
}

// In a product with a matrix, or one that makes a matrix, a vector is read as long as it is,
// whatever the length of the result. So is that of a LENGTH.
uint32_t misfits::channelsReadFor(const NUR_Inst* inst, const NUR_Operand* source) {
    const NUR_BuiltinTypeInfo& type = typeInfo(source->typeId);
    const bool isInProduct =
        inst->opcode == NUR_OP_MUL && type.kind == NUR_TYPEKIND_VECTOR &&
        (holdsMatrix(inst->dest) || holdsMatrix(inst->src[0]) || holdsMatrix(inst->src[1]));
    const bool isReadWhole = isInProduct || (inst->opcode == NUR_OP_LENGTH && type.regCount == 1);
    return isReadWhole ? leadingChannels(type.componentCount) : inst->dest->swizzle;
}

TZC_ERR misfits::checkComponents(const NUR_Inst* inst, const NUR_Operand* source,
                                 uint32_t channels) {
    const uint32_t count = componentsOf(source);
    if (count == NUR_CHANNEL_COUNT ||
        !(NUR_Swizzle_GetUsedChannels(channels, source->swizzle) >> count))
        return TZC_OK;
    return refuseSymbol(inst, "reads a component behind the last one of", source->symbol);
}

TZC_ERR misfits::checkReadComponents(const NUR_Inst* inst) {
    const NUR_OpcodeInfo& info = opcodeInfo(inst->opcode);
    // checkValue() and checkTexture() look at those.
    if (info.flags & NUR_OPF_COMPONENTWISE || nurOpcodeIsTextureSample(inst->opcode)) return TZC_OK;
    // The first source may be an address, of which x counts, or an array in which another source
    // tells the place.
    const bool isFirstOther = takesAddress(inst->opcode) || inst->opcode == NUR_OP_ATTR_LD ||
                              inst->opcode == NUR_OP_LDARR;
    for (uint32_t i = isFirstOther; i < inst->srcCount; ++i) {
        const NUR_Operand* source = inst->src[i];
        const NUR_BuiltinTypeInfo* type = valueTypeOf(source);
        if (!type || source->kind != NUR_OPND_SYMBOL) continue;
        const uint32_t channels = inst->dest && nurOpcodeSourceFollowsDest(&info, i)
                                      ? inst->dest->swizzle
                                      : leadingChannels(type->componentCount);
        // A DP3 reads three components of a longer vector.
        if ((channelsRead(inst, source) & NUR_Swizzle_GetUsedChannels(channels, source->swizzle)) >>
            componentsOf(source))
            return refuseSymbol(inst, "reads a component behind the last one of", source->symbol);
    }
    return TZC_OK;
}

void misfits::warnOfSwizzle(const NUR_Inst* inst, const NUR_Operand* source) {
    if (readsOneChannel(source) || typeInfo(source->typeId).kind != NUR_TYPEKIND_SCALAR) return;
    const NUR_Shader* shader = functionOf(inst)->shader;
    const bool isConstant = source->kind == NUR_OPND_CONST;
    if (!isConstant && source->kind != NUR_OPND_SYMBOL) return;
    const uint32_t count =
        isConstant ? typeInfo(constantAt(shader, source->constId)->typeId).componentCount
                   : componentsOf(source);
    if (count == 1) return;
    const auto [quote, name] = nameInMessage(source);
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage reads %s%s%s as one number, and its swizzle names more",
             nameOf(inst), stageName(shader), quote, name, quote);
}

bool misfits::isReadWhole(const NUR_Operand* source, const NUR_BuiltinTypeInfo& type) {
    return source->kind == NUR_OPND_SYMBOL && namesAllInOrder(source, type);
}

void misfits::warnOfScalarType(const NUR_Inst* inst, const NUR_Operand* source) {
    const uint32_t read =
        readsOneChannel(source)
            ? 0
            : NUR_Swizzle_GetUsedChannels(channelsReadFor(inst, source), source->swizzle);
    if (read & (read - 1)) warnOfSwizzle(inst, source);
}

void misfits::warnOfShortConstant(const NUR_Inst* inst, const NUR_Operand* source,
                                  const NUR_BuiltinTypeInfo& type) {
    if (type.kind != NUR_TYPEKIND_VECTOR || type.regCount != 1 || type.flags & NUR_BUILTIN_PACKED ||
        !(NUR_Swizzle_GetUsedChannels(channelsReadFor(inst, source), source->swizzle) >>
          type.componentCount))
        return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage reads a component behind the last one of a constant, a %s",
             nameOf(inst), stageName(functionOf(inst)->shader), type.name);
}

void misfits::warnOfShortVector(const NUR_Inst* inst, const NUR_Operand* source,
                                const NUR_BuiltinTypeInfo& type) {
    // Each register of a longer vector would get the whole of this one.
    const uint32_t made = typeInfo(inst->dest).componentCount, read = channelsReadFor(inst, source);
    const bool isHalf = made > NUR_CHANNEL_COUNT && type.componentCount < made;
    if (!isHalf && !(read & NUR_ENABLE_X)) return warnOfUnshiftedVector(inst, source, type);
    if (!namesAllInOrder(source, type) && !picksComponents(source, type)) return;
    if (!isHalf && !repeatsLast(type, read)) return;
    const auto [quote, name] = nameInMessage(source);
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage makes more components than %s%s%s has, read as a %s", nameOf(inst),
             stageName(functionOf(inst)->shader), quote, name, quote, type.name);
}

void misfits::warnOfUnshiftedVector(const NUR_Inst* inst, const NUR_Operand* source,
                                    const NUR_BuiltinTypeInfo& type) {
    const uint32_t read = channelsReadFor(inst, source);
    if (read & NUR_ENABLE_X || !namesAllInOrder(source, type) || !repeatsLast(type, read)) return;
    const auto [quote, name] = nameInMessage(source);
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage has the %c of %s%s%s for several components: the swizzle of a "
             "source begins at x, wherever the write enable does",
             nameOf(inst), stageName(functionOf(inst)->shader), "xyzw"[type.componentCount - 1],
             quote, name, quote);
}

void misfits::warnOfLongVector(const NUR_Inst* inst, const NUR_Operand* source,
                               const NUR_BuiltinTypeInfo& result, const NUR_BuiltinTypeInfo& type) {
    const bool isLonger = type.componentCount > result.componentCount && type.regCount == 1;
    if (!isLonger || !isReadWhole(source, type)) return;
    // These are also the constructors of shorter vectors, as in vec3(v).
    if (inst->opcode == NUR_OP_MOV || inst->opcode == NUR_OP_CONVERT) return;
    // Direct3D has only registers of four components, and says by the result what counts.
    if (functionOf(inst)->shader->clientKind == NUR_CLIENT_D3D) return;
    // Whoever writes the first components of a longer variable has chosen them.
    const uint32_t written = inst->dest->swizzle;
    const bool fillsVariable = written == leadingChannels(result.componentCount) &&
                               componentsOf(inst->dest) <= result.componentCount;
    // All components count for a LENGTH, and for each one of a product with a matrix.
    const bool losesLast =
        inst->opcode != NUR_OP_LENGTH && channelsReadFor(inst, source) == written;
    if (!fillsVariable || !losesLast) return;
    TZC_WARN(TZC_ERR_INVALID_DATA, "%s in the %s stage makes a %s of '%s', a %s", nameOf(inst),
             stageName(functionOf(inst)->shader), result.name, nameOf(source->symbol), type.name);
}
