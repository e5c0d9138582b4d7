// Where the uniforms of a stage ended up: the constant registers that the driver fills, and the
// literals that it must put there.
#include "nur/res_alloc.h"
#include "nur/type/table.h"
#include "profile/sep/generate.h"
#include "support/try.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// ---- literals

// One register of a uniform's value.
struct LiteralRegister {
    uint32_t words[NUR_CHANNEL_COUNT];
    uint32_t count;
    // In memory:
    uint32_t componentSize;
    uint32_t size;
};

// The columns of a matrix follow each other without gaps. 64-bit values fill their registers in
// pairs: the lower words of four components, then the upper ones. Constants hold halves as floats;
// registers and memory hold them as they are.
LiteralRegister literalRegister(const NUR_Const& constant, uint32_t reg) {
    const NUR_BuiltinTypeInfo& type = builtinType(constant.typeId);
    const uint32_t componentSize = builtinType(type.componentTypeId).byteSize;
    const bool isLong = componentSize == 8, isPacked = type.flags & NUR_BUILTIN_PACKED;
    const bool isHalf = type.componentTypeId == NUR_TYPE_HALF && !isPacked;
    LiteralRegister value = {{},
                             std::min<uint32_t>(type.channels, NUR_CHANNEL_COUNT),
                             isLong || isPacked ? 4 : componentSize,
                             builtinType(type.rowTypeId).byteSize};
    for (uint32_t i = 0; i < value.count; ++i) {
        const uint32_t word = isLong ? 2 * (reg / 2 * 4 + i) + reg % 2 : reg * value.count + i;
        if (word < std::size(constant.value.u32)) value.words[i] = constant.value.u32[word];
        if (isHalf) value.words[i] = NUR_ConvFloat32ToFloat16(std::bit_cast<float>(value.words[i]));
    }
    return value;
}

// Calls visit(number, value) for each register of a uniform that has a value at compile time.
template <class Visit>
TZC_ERR forEachLiteralRegister(const NUR_Shader* shader, const NUR_Symbol* symbol, Visit visit) {
    const NUR_Uniform& uniform = *symbol->uniform;
    std::span<const uint32_t> elements(&uniform.constId, 1);
    if (const NUR_Type* array = constArrayType(shader, *symbol, uniform)) {
        const uint32_t count = std::min(usedElementsOf(symbol), arrayLengthOf(array));
        elements = {uniform.constIds, uniform.constIds ? count : 0};
    }
    const uint32_t regs =
        NUR_Type_GetVirRegCount(shader, typeInsideArrays(shader, symbol->typeId), kOwnLength);
    for (uint32_t element = 0; element < elements.size(); ++element) {
        const NUR_Const* constant = constantAt(shader, elements[element]);
        if (!constant || !isBuiltinType(constant->typeId)) continue;
        for (uint32_t reg = 0; reg < regs; ++reg) {
            TZC_TRY(visit(element * regs + reg, literalRegister(*constant, reg)));
        }
    }
    return TZC_OK;
}

TZC_CONST_VAL_MAPPING* addLiteral(Sep* sep) {
    TZC_CONST_VAL_MAPPING* literal = tzcSEP_AddConstValMappings(&sep->constMapping, 1);
    if (literal) tzcSEP_InitializeConstValMapping(literal);
    return literal;
}

// Several literals may share a register. Those in memory have no hwRegNo, and are made later.
TZC_CONST_VAL_MAPPING* literalInRegister(Sep* sep, uint32_t reg) {
    for (TZC_CONST_VAL_MAPPING& literal : literalsOf(*sep)) {
        if (literal.hwConstLoc.hwRegNo == reg) return &literal;
    }
    TZC_CONST_VAL_MAPPING* literal = addLiteral(sep);
    if (!literal) return nullptr;
    literal->hwConstLoc.hwRegNo = reg;
    literal->hwConstLoc.hwRegRange = 1;
    return literal;
}

TZC_ERR mapLiteral(const NUR_Shader* shader, const NUR_Symbol* symbol, Sep* sep) {
    const NUR_Uniform& uniform = *symbol->uniform;
    return forEachLiteralRegister(shader, symbol, [&](uint32_t reg, const LiteralRegister& value) {
        TZC_CONST_VAL_MAPPING* literal = literalInRegister(sep, uniform.hwReg + reg);
        if (!literal) return TZC_ERR_OUT_OF_MEMORY;
        for (uint32_t i = 0; i < value.count; ++i) {
            const uint32_t channel = nurSwizzleChannel(uniform.swizzle, i);
            // A constant may lie inside another one that has the same words, so this one is there
            // already.
            if (nurEnableHas(literal->hwConstLoc.validChannelMask, channel)) continue;
            tzcSEP_SetChannelBit(&literal->hwConstLoc, channel);
            literal->constValue[channel] = value.words[i];
        }
        return TZC_OK;
    });
}

// The code steps from element to element by the size of their type, which has gaps for some vectors
// of small integers.
TZC_ERR mapSpilledLiteral(const NUR_Shader* shader, NUR_Symbol* member, Sep* sep) {
    member->firstMappingIndex = sep->constMapping.countOfConstValMapping;
    return forEachLiteralRegister(shader, member, [&](uint32_t reg, const LiteralRegister& value) {
        TZC_CONST_VAL_MAPPING* literal = addLiteral(sep);
        if (!literal) return TZC_ERR_OUT_OF_MEMORY;
        TZC_CONST_HW_LOCATION& location = literal->hwConstLoc;
        location.hwAccessMode = TZC_CONST_ACCESS_MEMORY;
        location.memKind = TZC_CONST_MEM_UAV;
        location.memOffset = member->uniform->offset + reg * value.size;
        location.memComponentSize = value.componentSize;
        for (uint32_t i = 0; i < value.count; ++i) {
            tzcSEP_SetChannelBit(&location, i);
            literal->constValue[i] = value.words[i];
        }
        return TZC_OK;
    });
}

// ---- uniforms in registers

// Whether the uniform is listed among those in registers:
//
//     a sampler              no, unless the code reads it as a constant
//     what nobody uses       no, unless the resource layout has a binding for it
//     moved to a block       only a kernel's argument, with its place in memory
//     with a register        yes
//     without a register     yes, with an open register number: a kernel's arguments are found by
//                            these entries
//
// Three kinds without a register are left out all the same. What load-time expressions read is for
// the driver's own computations; a value that is known needs a register to be put into; and so does
// the address of a uniform block, for the code to read through it.
bool isListed(const NUR_Symbol* symbol) {
    if (!uniformOf(symbol)) return false;
    if (symbol->kind == NUR_SYM_SAMPLER && !(symbol->flags & NUR_UNIFLAG_SAMPLER_AS_CONST)) {
        return false;
    }
    if (!(symbol->flags & kUsedByCode) && !hasLayoutBinding(symbol)) return false;
    if (symbol->flags & NUR_UNIFLAG_MOVED_TO_CUBO) return false;
    if (symbol->flags & NUR_UNIFLAG_MOVED_TO_DUBO)
        return symbol->uniform->bindingKey != kNoArgument;
    return isPlaced(symbol) ||
           !(symbol->flags & (NUR_UNIFLAG_USED_IN_LTC | NUR_UNIFLAG_INITIALIZED) ||
             symbol->storageClass == NUR_UNIFORM_UNIFORM_BLOCK_ADDR);
}

void countRegisters(TZC_CONST_MAPPING_TABLE& table, uint32_t end) {
    table.hwConstRegCount = std::max(table.hwConstRegCount, end);
    table.maxHwConstRegIndex = static_cast<int32_t>(table.hwConstRegCount) - 1;
}

// The one array that lists all uniforms. Its constKind says of which type they are, and here they
// are of all types. Profiles for one version of D3D have 0 there; the library only saves the field.
TZC_CONST_ARRAY_MAPPING* constantArray(const NUR_Shader* shader, TZC_CONST_MAPPING_TABLE& table) {
    constexpr uint32_t kMixedKinds = 3, kDxVersionWithoutKinds = 3;
    if (table.countOfConstArrayMapping) return table.constArrayMappings;
    auto* array = table.constArrayMappings = hepAllocate<TZC_CONST_ARRAY_MAPPING>();
    if (!array) return nullptr;
    table.countOfConstArrayMapping = 1;
    table.constUsageFlags |= TZC_CONST_ARRAY_EXISTS;
    tzcSEP_InitializeConstArrayMapping(array);
    array->arrayIndex = 0;
    if (shader->clientKind != NUR_CLIENT_D3D || shader->apiVersion != kDxVersionWithoutKinds) {
        array->constKind = kMixedKinds;
    }
    return array;
}

// Components have their own size there, and no gaps but those of mapSpilledLiteral().
void placeInDefaultBlock(const NUR_Shader* shader, const NUR_Symbol* argument,
                         TZC_CONST_HW_LOCATION* location) {
    const uint32_t typeId = typeInsideArrays(shader, argument->typeId)->typeId;
    location->hwAccessMode = TZC_CONST_ACCESS_MEMORY;
    location->memKind = TZC_CONST_MEM_NO_BASE;
    location->memOffset = argument->uniform->offset;
    location->memComponentSize = builtinType(typeInfo(typeId).componentTypeId).byteSize;
    for (uint32_t i = 0; i < NUR_Symbol_GetRegComponentCount(argument); ++i)
        tzcSEP_SetChannelBit(location, i);
}

// Each register of an image is bound by itself.
TZC_ERR mapSubArrays(const NUR_Shader* shader, NUR_Symbol* symbol, uint32_t regs, Sep* sep) {
    TZC_CONST_ARRAY_MAPPING* array = constantArray(shader, sep->constMapping);
    if (!array) return TZC_ERR_OUT_OF_MEMORY;
    symbol->firstMappingIndex = array->countOfSubArrayMapping;
    symbol->constArrayIndex = 0;
    const uint32_t size = symbol->kind == NUR_SYM_IMAGE ? 1 : regs;
    for (uint32_t offset = 0; offset < regs; offset += size) {
        auto* entry = appendOwned(array->subArrayMappings, array->countOfSubArrayMapping);
        if (!entry) return TZC_ERR_OUT_OF_MEMORY;
        tzcSEP_InitializeConstSubArrayMapping(entry);
        entry->startIdx = array->totalRegCount;
        entry->subArraySize = size;
        entry->validChannelMask = (1u << NUR_Symbol_GetRegComponentCount(symbol)) - 1;
        array->totalRegCount += size;
        if (symbol->flags & NUR_UNIFLAG_MOVED_TO_DUBO)
            placeInDefaultBlock(shader, symbol, &entry->hwFirstConstLoc);
        if (!isPlaced(symbol)) continue;
        entry->hwFirstConstLoc.hwRegNo = symbol->uniform->hwReg + offset;
        entry->hwFirstConstLoc.hwRegRange = size;
        setChannelsOf(&entry->hwFirstConstLoc, symbol->uniform->swizzle);
    }
    return TZC_OK;
}

// The driver writes a whole range, also where no uniform reads it.
void countPushConstants(const NUR_Shader* shader, TZC_CONST_MAPPING_TABLE& table) {
    if (!shader->resAlloc) return;
    for (const TZC_PUSH_CONST_ALLOC& range :
         std::span(shader->resAlloc->pushConsts, shader->resAlloc->pushConstCount)) {
        if (!range.isUsed || range.isWholeBlock) continue;
        const uint32_t bytes = range.offset % kRegisterBytes + range.size;
        countRegisters(table, range.hwReg + (bytes + kRegisterBytes - 1) / kRegisterBytes);
    }
}

TZC_ERR createConstants(NUR_Shader* shader, Sep* sep) {
    for (uint32_t id : idsOf(shader->uniforms)) {
        NUR_Symbol* symbol = symbolAt(shader, id);
        if (!isListed(symbol)) continue;
        const uint32_t regs = usedRegsOf(symbol);
        if (isPlaced(symbol)) countRegisters(sep->constMapping, symbol->uniform->hwReg + regs);
        if (symbol->flags & NUR_UNIFLAG_INITIALIZED) {
            TZC_TRY(mapLiteral(shader, symbol, sep));
        } else if (regs) {
            TZC_TRY(mapSubArrays(shader, symbol, regs, sep));
        }
    }
    countPushConstants(shader, sep->constMapping);

    const NUR_Symbol* block = constantSpillBlock(shader);
    if (!block) return TZC_OK;
    for (const NUR_Uniform* uniform :
         std::span(block->uniformBlock->members, block->uniformBlock->memberCount)) {
        NUR_Symbol* member = uniform ? symbolAt(shader, uniform->symbolId) : nullptr;
        if (uniformOf(member) && member->flags & NUR_UNIFLAG_INITIALIZED) {
            TZC_TRY(mapSpilledLiteral(shader, member, sep));
        }
    }
    return TZC_OK;
}

}  // namespace

uint32_t tzc::usedElementsOf(const NUR_Symbol* symbol) {
    const NUR_Type* type = typeAt(shaderOf(symbol), symbol->typeId);
    if (!type || type->kind != NUR_TYPEKIND_ARRAY) return 1;
    return symbol->uniform->usedCount < 0 ? arrayLengthOf(type) : symbol->uniform->usedCount;
}

uint32_t tzc::usedRegsOf(const NUR_Symbol* symbol) {
    const NUR_Shader* shader = shaderOf(symbol);
    return NUR_Type_GetVirRegCount(shader, typeAt(shader, symbol->typeId), usedElementsOf(symbol));
}

TZC_CONST_SUB_ARRAY_MAPPING* tzc::subArrayOf(const Sep& sep, const NUR_Symbol* symbol,
                                             uint32_t element) {
    if (!symbol || symbol->constArrayIndex != 0) return nullptr;
    if (element && symbol->kind != NUR_SYM_IMAGE) return nullptr;
    return &sep.constMapping.constArrayMappings->subArrayMappings[symbol->firstMappingIndex] +
           element;
}

TZC_ERR tzcSEP_BuildConstMappings(NUR_Shader* shader, Sep* sep, MappingStep step) {
    if (step == MappingStep::kCreate) return createConstants(shader, sep);
    const NUR_Symbol* block = constantSpillBlock(shader);
    for (TZC_CONST_VAL_MAPPING& literal : literalsOf(*sep)) {
        if (literal.hwConstLoc.hwAccessMode != TZC_CONST_ACCESS_MEMORY) continue;
        literal.hwConstLoc.memBase.uav = &sep->uavMapping.uavMappings[block->firstMappingIndex];
    }
    return TZC_OK;
}
