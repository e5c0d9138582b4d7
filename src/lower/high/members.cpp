// What a LOAD or STORE with a constant offset finds in its block, by the block's members. One that
// begins between two of them, or takes floats for integers, is legal: code may read a register of
// memory whole, or for its bits. Far more often somebody has counted bytes wrongly.
#include <algorithm>
#include <bit>

#include "lower/high/expand.h"
#include "lower/high/misfits.h"
#include "nur/code/named_symbols.h"
#include "nur/refusal.h"
#include "nur/symbol/builtin_names.h"
#include "nur/type/size.h"
#include "nur/type/table.h"
#include "support/map.h"
#include "tzc/nur/swizzle.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// A byte of a block, and the scalar or vector that it belongs to or lies behind.
struct Place {
    const NUR_Symbol* member = nullptr;  // null where the members do not tell
    const NUR_BuiltinTypeInfo* type = nullptr;
    uint32_t offset = 0;   // of the byte, in what has that type
    bool hasRows = false;  // whether the rows of a matrix lie in one piece, not its columns
    bool isInArray = false;
    uint32_t stride = 0;  // there: from one element to the next
};

const NUR_Symbol* lastMemberBefore(const NUR_Shader* shader, const NUR_Type* structType,
                                   uint32_t offset) {
    const NUR_Symbol* last = nullptr;
    for (uint32_t id : fieldsOf(structType)) {
        const NUR_Symbol* field = symbolAt(shader, id);
        const int32_t start = field->fieldInfo->offset;
        if (start < 0 || field->fieldInfo->isBitField) return nullptr;
        if (static_cast<uint32_t>(start) <= offset && (!last || start > last->fieldInfo->offset))
            last = field;
    }
    return last;
}

// The byte of a matrix as one of a column, or of a row when these lie in one piece.
Place inVectorOf(Place place) {
    const NUR_BuiltinTypeInfo& matrix = *place.type;
    const int32_t stride = place.member->fieldInfo->matrixStride;
    if (stride <= 0) return {};
    place.type = &builtinType(place.hasRows ? vectorType(matrix.componentTypeId, matrix.regCount)
                                            : matrix.rowTypeId);
    place.offset %= static_cast<uint32_t>(stride);
    return place;
}

Place placeIn(const NUR_Symbol* block, uint32_t offset) {
    const NUR_Shader* shader = shaderOf(block);
    const NUR_Type* type = typeInsideArrays(shader, block->typeId);
    Place place = {.offset = offset, .hasRows = isRowMajor(block, /*isOuterRowMajor=*/false)};
    while (type->kind == NUR_TYPEKIND_STRUCT) {
        if (type->flags & NUR_TYPEFLAG_UNION) return {};
        place.member = lastMemberBefore(shader, type, place.offset);
        if (!place.member) return {};
        place.hasRows = isRowMajor(place.member, place.hasRows);
        const NUR_FieldInfo& info = *place.member->fieldInfo;
        place.offset -= static_cast<uint32_t>(info.offset);
        type = typeAt(shader, place.member->typeId);
        place.isInArray = type->kind == NUR_TYPEKIND_ARRAY;
        uint32_t stride = static_cast<uint32_t>(std::max(info.arrayStride, 0));
        while (type->kind == NUR_TYPEKIND_ARRAY) {
            if (type->arrayStride) stride = type->arrayStride;
            if (!stride) return {};
            place.offset %= stride;
            place.stride = stride;
            type = typeAt(shader, type->baseTypeId);
            if (type->kind == NUR_TYPEKIND_ARRAY) stride /= std::max(arrayLengthOf(type), 1u);
        }
    }
    if (!isBuiltinType(type->typeId)) return {};
    place.type = &builtinType(type->typeId);
    return place;
}

// Whether an access may take an array from so many bytes behind its start on, or a part of it.
// Where it holds numbers, they may stand for bytes of any kind.
bool mayBeTaken(const NUR_Shader* shader, const NUR_Type* array, uint32_t stride, uint32_t start,
                const NUR_Type* taken) {
    const auto sizeOf = [shader](uint32_t typeId) {
        return NUR_Type_GetTypeByteSize(shader, typeAt(shader, typeId));
    };
    const bool isAlike =
        taken->kind == NUR_TYPEKIND_ARRAY &&
        misfits::haveSameRegisters(shader, array->baseTypeId, taken->baseTypeId) &&
        sizeOf(array->baseTypeId) == sizeOf(taken->baseTypeId);  // a char is no int in memory
    const uint64_t size =
        isAlike ? uint64_t{arrayLengthOf(taken)} * stride : NUR_Type_GetTypeByteSize(shader, taken);
    const bool isInside = array->flags & NUR_TYPEFLAG_UNSIZED_ARRAY ||
                          start + size <= uint64_t{arrayLengthOf(array)} * stride;
    const bool holdsNumbers = isBuiltinType(array->baseTypeId) &&
                              builtinType(array->baseTypeId).kind != NUR_TYPEKIND_MATRIX;
    return isInside && (isAlike ? start % stride == 0 : holdsNumbers);
}

// Whether the block may have an array or a struct like the one that is accessed where that begins.
bool mayHoldAggregate(const NUR_Symbol* block, uint32_t offset, const NUR_Type* taken) {
    const NUR_Shader* shader = shaderOf(block);
    const NUR_Type* type = typeInsideArrays(shader, block->typeId);
    if (type->kind != NUR_TYPEKIND_STRUCT) return true;
    uint32_t stride = 0;
    while (offset || !misfits::haveSameRegisters(shader, type->typeId, taken->typeId)) {
        if (type->kind == NUR_TYPEKIND_STRUCT) {
            const NUR_Symbol* member =
                type->flags & NUR_TYPEFLAG_UNION ? nullptr : lastMemberBefore(shader, type, offset);
            if (!member) return true;
            offset -= static_cast<uint32_t>(member->fieldInfo->offset);
            stride = static_cast<uint32_t>(std::max(member->fieldInfo->arrayStride, 0));
            type = typeAt(shader, member->typeId);
        } else if (type->kind == NUR_TYPEKIND_ARRAY) {
            if (type->arrayStride) stride = type->arrayStride;
            if (!stride || mayBeTaken(shader, type, stride, offset, taken)) return true;
            offset %= stride;
            type = typeAt(shader, type->baseTypeId);
            if (type->kind == NUR_TYPEKIND_ARRAY) stride /= std::max(arrayLengthOf(type), 1u);
        } else {
            return false;
        }
    }
    return true;
}

void warnOfPlace(const NUR_Inst* inst, const NUR_Symbol* block, uint32_t offset, const char* fault,
                 const NUR_Symbol* member) {
    TZC_WARN(TZC_ERR_INVALID_DATA, "%s in the %s stage begins at byte %u of '%s', %s '%s'",
             NUR_OpcodeNames[inst->opcode], stageName(shaderOf(block)), offset, nameOf(block),
             fault, nameOf(member));
}

// A matrix that is accessed as one must lie there as the access says.
bool takesOtherLayout(const NUR_Operand* access, const Place& place) {
    const int32_t stride = place.member->fieldInfo->matrixStride;
    const bool takesRows = access->matrixLayout & NUR_LAYOUT_ROW_MAJOR,
               isLaidOut = stride > 0 && access->matrixStride > 0;  // refused later without
    return isLaidOut && (access->matrixStride != stride || takesRows != place.hasRows);
}

// Whether code multiplies a vector by the matrix that is loaded. That is right where its rows are
// taken for columns and the shader's source has them the other way round: v * m for m * v.
bool isMultipliedFromLeft(const NUR_Inst* load) {
    for (const NUR_Inst* inst = load->next; inst; inst = inst->next)
        if (inst->opcode == NUR_OP_MUL && inst->src[1]->kind == NUR_OPND_SYMBOL &&
            underlyingSymbol(inst->src[1]) == underlyingSymbol(load->dest) &&
            typeInfo(inst->src[0]->typeId).kind == NUR_TYPEKIND_VECTOR)
            return true;
    return false;
}

void warnOfLayout(const NUR_Inst* inst, const NUR_Symbol* block, const Place& place) {
    const NUR_Operand* access = inst->src[0];
    if (inst->opcode == NUR_OP_LOAD &&
        access->matrixStride == place.member->fieldInfo->matrixStride && isMultipliedFromLeft(inst))
        return;
    const auto partsOf = [](bool isRowMajor) { return isRowMajor ? "rows" : "columns"; };
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage takes '%s' of '%s' for %s %d bytes apart, and it has %s %d apart",
             NUR_OpcodeNames[inst->opcode], stageName(shaderOf(block)), nameOf(place.member),
             nameOf(block), partsOf(access->matrixLayout & NUR_LAYOUT_ROW_MAJOR),
             access->matrixStride, partsOf(place.hasRows), place.member->fieldInfo->matrixStride);
}

void warnOfOtherMatrix(const NUR_Inst* inst, const NUR_Symbol* block, uint32_t offset,
                       const Place& place) {
    if (takesOtherLayout(inst->src[0], place)) return warnOfLayout(inst, block, place);
    const int32_t stride = place.member->fieldInfo->matrixStride;
    const bool hasRows = place.hasRows;
    if (stride <= 0) return;
    const auto extentOf = [=](const NUR_BuiltinTypeInfo& matrix) {
        return static_cast<uint32_t>(stride) * (hasRows ? matrix.componentCount : matrix.regCount);
    };
    const NUR_BuiltinTypeInfo& taken = typeInfo(inst->dest->typeId);
    const auto lengthOf = [=](const NUR_BuiltinTypeInfo& matrix) {
        return hasRows ? matrix.regCount : matrix.componentCount;
    };
    if (place.offset + extentOf(taken) > extentOf(*place.type) ||
        lengthOf(taken) > lengthOf(*place.type))
        warnOfPlace(inst, block, offset, "and goes on behind", place.member);
}

// Whether the access, of a place that is not known, may take a matrix of the struct as it lies, or
// an array of numbers for one. If not, `other` is one of the type that it takes, if there is any.
bool mayTakeMatrix(const NUR_Inst* inst, const NUR_Type* structType, bool hasRows, Place* other) {
    const NUR_Shader* shader = functionOf(inst)->shader;
    return std::ranges::any_of(fieldsOf(structType), [&](uint32_t id) {
        const NUR_Symbol* member = symbolAt(shader, id);
        const NUR_Type* type = typeInsideArrays(shader, member->typeId);
        Place place = {.member = member, .hasRows = isRowMajor(member, hasRows)};
        if (type->kind == NUR_TYPEKIND_STRUCT)
            return mayTakeMatrix(inst, type, place.hasRows, other);
        place.type = &builtinType(type->typeId);
        if (place.type->kind != NUR_TYPEKIND_MATRIX) return type->typeId != member->typeId;
        if (!takesOtherLayout(inst->src[0], place)) return true;
        if (type->typeId == inst->dest->typeId) *other = place;
        return false;
    });
}

void warnOfOtherMatrices(const NUR_Inst* inst, const NUR_Symbol* block) {
    const NUR_Type* type = typeInsideArrays(shaderOf(block), block->typeId);
    const bool hasRows = isRowMajor(block, /*isOuterRowMajor=*/false);
    Place other;
    if (type->kind == NUR_TYPEKIND_STRUCT && !mayTakeMatrix(inst, type, hasRows, &other) &&
        other.member)
        warnOfLayout(inst, block, other);
}

// How an offset grows with some number: by the same distance each time, from its value for 0 on.
struct Steps {
    uint32_t distance = 1;
    uint32_t start = 0;
    const NUR_Symbol* number = nullptr;  // where it is a variable
};

// By the code shortly before the reader. What that does not tell is taken for the number itself.
Steps stepsIn(const NUR_Inst* reader, const NUR_Operand* source, uint32_t mostParts = 4) {
    const NUR_Inst* writer =
        source->kind == NUR_OPND_SYMBOL && mostParts
            ? misfits::writerOf(reader, source->symbol, nurSwizzleChannel(source->swizzle, 0))
            : nullptr;
    const uint32_t opcode = writer ? writer->opcode : uint32_t{NUR_OP_NOP};
    const bool isCopied =
        opcode == NUR_OP_MOV ||
        (opcode == NUR_OP_CONVERT && !misfits::holdsFloats(misfits::valueTypeOf(writer->src[0])));
    if (isCopied) return stepsIn(writer, writer->src[0], mostParts - 1);
    if (opcode == NUR_OP_AND_BITWISE && writer->src[1]->kind == NUR_OPND_IMMEDIATE) {
        // The lowest bit that is left, of the number or of the mask
        const uint32_t mask = writer->src[1]->immediate;
        const Steps steps = stepsIn(writer, writer->src[0], mostParts - 1);
        const uint32_t lowest = 1u << std::countr_zero((steps.distance | steps.start) | 1u << 31);
        return {std::max(lowest, mask & -mask), 0, steps.number};
    }
    const bool isShift = opcode == NUR_OP_LSHIFT, isMad = opcode == NUR_OP_MAD;
    if (!isShift && !isMad && opcode != NUR_OP_ADD && opcode != NUR_OP_MUL)
        return {.number = source->kind == NUR_OPND_SYMBOL ? source->symbol : nullptr};
    const bool isTurned = !isShift && writer->src[0]->kind == NUR_OPND_IMMEDIATE;
    const NUR_Operand *number = writer->src[isTurned ? 0 : 1],
                      *other = writer->src[isTurned ? 1 : 0];
    if (number->kind != NUR_OPND_IMMEDIATE || (isMad && writer->src[2]->kind != NUR_OPND_IMMEDIATE))
        return {};
    // An index may count from 1 on.
    if (opcode == NUR_OP_ADD && number->immediate >> 31) return {};
    Steps steps = stepsIn(writer, other, mostParts - 1);
    if (opcode == NUR_OP_ADD) {
        steps.start += number->immediate;
        return steps;
    }
    const uint32_t factor = isShift ? 1u << number->immediate % 32 : number->immediate;
    steps.distance *= factor;
    steps.start = steps.start * factor + (isMad ? writer->src[2]->immediate : 0);
    return steps;
}

bool hasMatrixLayoutForVector(const NUR_Inst* inst) {
    return takesAddress(inst->opcode) && misfits::blockIn(inst->src[0]) &&
           inst->src[0]->matrixStride > 0 && typeInMemory(inst->dest).kind == NUR_TYPEKIND_VECTOR;
}

// Whether the access takes a vector where a matrix begins, though it has the layout of a matrix.
bool takesFirstVector(const NUR_Inst* access, const Place& place) {
    if (place.offset || !hasMatrixLayoutForVector(access)) return false;
    const uint32_t distance = stepsIn(access, access->src[1]).distance;
    const bool isKnown = access->src[1]->kind == NUR_OPND_IMMEDIATE || distance != 1;
    return isKnown && distance != static_cast<uint32_t>(access->src[0]->matrixStride);
}

void warnOfFirstVector(const NUR_Inst* access, const Place& place) {
    const NUR_Symbol* block = access->src[0]->symbol;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage has the layout of a matrix for a %s, and takes only the first %s "
             "of '%s' in '%s'",
             NUR_OpcodeNames[access->opcode], stageName(shaderOf(block)),
             typeInMemory(access->dest).name, place.hasRows ? "row" : "column",
             nameOf(place.member), nameOf(block));
}

// Whether code far from the reader lets the number go up by more than 1: for (...; i += 4)
bool growsInSteps(const NUR_Function* function, const NUR_Symbol* number, uint32_t mostCopies = 2) {
    for (const NUR_Inst* inst : instsOf(function)) {
        if (!inst->dest || inst->dest->kind != NUR_OPND_SYMBOL || inst->dest->symbol != number)
            continue;
        const NUR_Operand* last = inst->srcCount ? inst->src[inst->srcCount - 1] : nullptr;
        const bool isNumber = last && last->kind == NUR_OPND_IMMEDIATE;
        if (inst->opcode == NUR_OP_MUL || inst->opcode == NUR_OP_LSHIFT ||
            (inst->opcode == NUR_OP_ADD && isNumber && last->immediate > 1))
            return true;
        if (inst->opcode == NUR_OP_MOV && last->kind == NUR_OPND_SYMBOL && mostCopies &&
            growsInSteps(function, last->symbol, mostCopies - 1))
            return true;
    }
    return false;
}

// Whether the variable is an output whose components the chip takes all. Of any other the next
// stage may read only some.
bool isTakenWhole(const NUR_Symbol* variable) {
    return variable->storageClass == NUR_STORAGE_OUT &&
           (shaderOf(variable)->kind == NUR_SHADER_FRAGMENT ||
            variable->nameId == NUR_NAME_GL_POSITION);
}

// Whether the channel of the writer's result is needed, by the code shortly behind it: for one
// number, or in the end for an output. Who computes with whole vectors may want only a part.
bool isNeeded(const NUR_Inst* writer, uint32_t channel, uint32_t mostSteps = 4) {
    const auto variableIn = [](const NUR_Operand* operand) {
        return symbolIn(operand) ? underlyingSymbol(operand) : nullptr;
    };
    const NUR_Symbol* result = variableIn(writer->dest);
    if (!result || !mostSteps) return false;
    const NUR_Inst* inst = writer->next;
    if (isTakenWhole(result)) {
        while (inst &&
               !(variableIn(inst->dest) == result && nurEnableHas(inst->dest->swizzle, channel)))
            inst = inst->next;
        return !inst;  // else something may replace it
    }
    for (; inst && misfits::writerOf(inst, result, channel) == writer; inst = inst->next) {
        const NUR_Symbol* next = variableIn(inst->dest);
        // Other copies may only take it along.
        if (!next || !(opcodeInfo(inst->opcode).flags & NUR_OPF_COMPONENTWISE) ||
            (inst->opcode == NUR_OP_MOV && !isTakenWhole(next)))
            continue;
        const bool isOneNumber = channelCount(inst->dest->swizzle) == 1 && !isTakenWhole(next);
        for (const NUR_Operand* source : sourcesOf(inst)) {
            if (variableIn(source) != result) continue;
            const uint32_t read = misfits::channelsReadFor(inst, source);
            for (uint32_t made = 0; made < NUR_CHANNEL_COUNT; ++made)
                if (read >> made & 1 && nurSwizzleChannel(source->swizzle, made) == channel &&
                    (isOneNumber || isNeeded(inst, made, mostSteps - 1)))
                    return true;
        }
    }
    return false;
}

// Of a vector that goes on over the next members. Between these there may be nothing. A front end
// may have four components for a vec3 everywhere.
void warnOfGap(const NUR_Inst* load, const NUR_Symbol* block, uint32_t offset,
               const NUR_BuiltinTypeInfo& type) {
    const uint32_t size = builtinType(type.componentTypeId).byteSize, enable = load->dest->swizzle;
    if (load->opcode != NUR_OP_LOAD || type.kind != NUR_TYPEKIND_VECTOR || size != 4) return;
    for (uint32_t component = 1; component < type.componentCount; ++component) {
        Place place = placeIn(block, offset + component * size);
        if (place.member && place.type->kind == NUR_TYPEKIND_MATRIX) place = inVectorOf(place);
        if (!place.member) return;
        const uint32_t channel = component + (enable ? std::countr_zero(enable) : 0);
        if (place.offset < bytesInMemory(*place.type) || place.type->componentCount == 3 ||
            !isNeeded(load, channel))
            continue;
        return TZC_WARN(TZC_ERR_INVALID_DATA,
                        "%s in the %s stage begins at byte %u of '%s', and its %c lies in the gap "
                        "behind %s'%s'",
                        nameOf(load), stageName(shaderOf(block)), offset, nameOf(block),
                        "xyzw"[channel % 4], place.isInArray ? "an element of " : "",
                        nameOf(place.member));
    }
}

}  // namespace

void tzc::warnOfDistance(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& type,
                         const NUR_Symbol* block) {
    if (isOpenClKernel(shaderOf(block))) return;
    const auto [distance, start, number] = stepsIn(inst, inst->src[1]);
    if (distance == 1) {  // it is no product
        if (type.kind == NUR_TYPEKIND_MATRIX) warnOfOtherMatrices(inst, block);
        return;
    }
    warnOfOtherMember(inst, start, type, block);
    const Place place = placeIn(block, start);
    // Without gaps between them, the elements may stand for bytes of any kind.
    if (!place.isInArray || place.type->kind == NUR_TYPEKIND_MATRIX ||
        bytesInMemory(*place.type) >= place.stride || distance % place.stride == 0)
        return;
    // The number may choose a component: v[1][i].
    if (type.kind == NUR_TYPEKIND_SCALAR && place.type->kind == NUR_TYPEKIND_VECTOR &&
        distance != bytesInMemory(*place.type))
        return;
    if (number && growsInSteps(functionOf(inst), number)) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage takes the elements of '%s' in '%s' for %u bytes apart, and they "
             "lie %u apart",
             NUR_OpcodeNames[inst->opcode], stageName(shaderOf(block)), nameOf(place.member),
             nameOf(block), distance, place.stride);
}

const NUR_BuiltinTypeInfo& tzc::typeInMemory(const NUR_Operand* dest) {
    const NUR_BuiltinTypeInfo& type = typeInfo(dest->typeId);
    const uint32_t enable = dest->swizzle;
    const bool isPlain = type.kind == NUR_TYPEKIND_VECTOR && type.regCount == 1 &&
                         !(type.flags & NUR_BUILTIN_PACKED);
    if (!isPlain || !enable) return type;
    const uint32_t count = std::bit_width(enable) - std::countr_zero(enable);
    return builtinType(vectorType(type.componentTypeId, std::min(count, type.componentCount)));
}

void tzc::warnOfOtherMember(const NUR_Inst* inst, uint32_t offset, const NUR_BuiltinTypeInfo& type,
                            const NUR_Symbol* block) {
    const NUR_Shader* shader = shaderOf(block);
    if (isOpenClKernel(shader)) return;
    const NUR_Type* taken = typeAt(shader, inst->dest->typeId);
    if (inst->dest->kind == NUR_OPND_SYMBOL && isArrayOrStruct(taken)) {
        if (mayHoldAggregate(block, offset, taken)) return;
        return TZC_WARN(TZC_ERR_INVALID_DATA,
                        "%s in the %s stage takes an array or a struct at byte %u of '%s', where "
                        "none of its type and length begins",
                        NUR_OpcodeNames[inst->opcode], stageName(shader), offset, nameOf(block));
    }
    if (!(type.flags & NUR_BUILTIN_HAS_DATA)) return;
    Place place = placeIn(block, offset);
    if (!place.member || !(place.type->flags & NUR_BUILTIN_HAS_DATA)) return;
    const char* behind = "and goes on behind";
    if (place.type->kind == NUR_TYPEKIND_MATRIX) {
        // Vectors may be read as a matrix too.
        if (type.kind == NUR_TYPEKIND_MATRIX) return warnOfOtherMatrix(inst, block, offset, place);
        place = inVectorOf(place);
        behind = place.hasRows ? "and goes on behind a row of" : "and goes on behind a column of";
    }
    if (!place.member) return;
    const bool isBehind = place.offset >= bytesInMemory(*place.type),
               isAcross =
                   place.offset && place.offset + bytesInMemory(type) > bytesInMemory(*place.type);
    const auto bytesOf = [](const NUR_BuiltinTypeInfo& each) {
        return std::min<uint32_t>(builtinType(each.componentTypeId).byteSize, 4);
    };
    // The numbers of an array without gaps may stand for chars and shorts, which begin anywhere.
    if (isAcross && place.isInArray && bytesInMemory(*place.type) == place.stride &&
        bytesOf(type) < bytesOf(*place.type))
        return;
    if (isBehind || isAcross)
        return warnOfPlace(inst, block, offset, isBehind ? "behind" : behind, place.member);
    if (place.offset + bytesInMemory(type) > bytesInMemory(*place.type))
        warnOfGap(inst, block, offset, type);
    const bool isAlike = !((type.flags ^ place.type->flags) & NUR_BUILTIN_FLOAT) &&
                         bytesOf(type) == bytesOf(*place.type);
    // An array may stand for bytes of any kind, as that of a raw buffer does. And a float may be
    // copied as a uint, or read for its bits.
    const bool takesBits = type.flags & NUR_BUILTIN_UNSIGNED && !isAtomic(inst->opcode) &&
                           bytesOf(type) == bytesOf(*place.type);
    if (place.isInArray || isAlike || takesBits || !hasTypedNumbers(shaderOf(block))) return;
    TZC_WARN(TZC_ERR_INVALID_DATA,
             "%s in the %s stage takes '%s' of '%s' for %s, and its type is %s",
             NUR_OpcodeNames[inst->opcode], stageName(shaderOf(block)), nameOf(place.member),
             nameOf(block), type.name, place.type->name);
}

TZC_ERR tzc::warnOfFirstVectors(const NUR_Shader* shader, TZC_MM* mm) {
    if (isOpenClKernel(shader) || !anyInst(shader, hasMatrixLayoutForVector)) return TZC_OK;
    struct Access {
        const NUR_Inst* inst;  // null where several take something of the matrix
        Place place;
    };
    Map<const NUR_Symbol*, Access> accesses(mm);
    for (const NUR_Inst* inst : AllInsts(shader)) {
        const NUR_Symbol* block =
            takesAddress(inst->opcode) ? misfits::blockIn(inst->src[0]) : nullptr;
        if (!block) continue;
        const NUR_Operand* offset = inst->src[1];
        const Place place =
            placeIn(block, offset->kind == NUR_OPND_IMMEDIATE ? offset->immediate
                                                              : stepsIn(inst, offset).start);
        if (!place.member || place.type->kind != NUR_TYPEKIND_MATRIX) continue;
        const bool isFirst = takesFirstVector(inst, place),
                   mayBeColumn = !place.hasRows && inst->opcode == NUR_OP_LOAD;
        if (isFirst && !mayBeColumn) warnOfFirstVector(inst, place);
        const bool isLone = isFirst && mayBeColumn && !accesses.contains(place.member);
        TZC_TRY(accesses.set(place.member, {isLone ? inst : nullptr, place}));
    }
    for (const auto& [member, access] : accesses)
        if (access.inst) warnOfFirstVector(access.inst, access.place);
    return TZC_OK;
}
