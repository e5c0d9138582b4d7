// Types, constants, and putting values together and taking them apart. A result never changes, so a
// part of one needs no variable of its own.
#include <algorithm>
#include <bit>

#include "to_nur/translator.h"

namespace frontend {
namespace {

// In the order of Shape::Scalar; null for what the library has no type for.
const uint32_t* scalarsOf(const Type& type) {
    // Only the table of words has an entry for bool, so a bool has to come with a width of 32:
    // index 3 would lie past the end of the other two. A 16-bit uint, for example, is kShorts[2].
    // There is no float of 8 bits, hence the unknown type that keeps the other bytes in their
    // places.
    static constexpr uint32_t kWords[] = {NUR_TYPE_FLOAT, NUR_TYPE_INT, NUR_TYPE_UINT,
                                          NUR_TYPE_BOOL},
                              kShorts[] = {NUR_TYPE_HALF, NUR_TYPE_SHORT, NUR_TYPE_USHORT},
                              kBytes[] = {NUR_TYPE_UNKNOWN, NUR_TYPE_CHAR, NUR_TYPE_UCHAR};
    if (type.isOpaque() || type.shape().rows > NUR_CHANNEL_COUNT) return nullptr;
    return type.width == 32   ? kWords
           : type.width == 16 ? kShorts
           : type.width == 8  ? kBytes
                              : nullptr;
}

}  // namespace

// ---- types

uint32_t Translator::typeId(const Type& type) {
    // One type id of the module gives one NUR type. Without this, each request for a struct would
    // add another one under a new unique name.
    if (const auto known = typeIds_.find(type.id); known != typeIds_.end()) return known->second;
    uint32_t id;
    if (type.kind == spv::OpTypeVoid) {
        id = NUR_TYPE_VOID;
    } else if (type.isArray()) {
        // The library gets a count of 0 for an array without a size, and the mark below tells it
        // from one that is really sized.
        const bool isUnsized = type.kind == spv::OpTypeRuntimeArray;
        check(NUR_Shader_AddArrayType(code_.shader(), typeId(*type.element),
                                      isUnsized ? 0 : type.count, type.stride, &id));
        if (isUnsized) nurTypeSetUnsized(code_.type(id));
    } else if (type.isStruct()) {
        id = addStruct(type);
    } else if (const uint32_t* scalars = scalarsOf(type)) {
        const Shape shape = type.shape();
        id = NUR_TypeId_ComposeNonOpaqueType(scalars[shape.scalar], shape.rows, shape.columns);
        // For a matrix of halves the composed id is moved from the float matrices to the half
        // ones, which relies on both being listed in the same order. With two rows and two
        // columns, NUR_TYPE_MAT2 becomes NUR_TYPE_HMAT2.
        if (type.isMatrix() && type.width == 16) id += NUR_TYPE_HMAT2 - NUR_TYPE_MAT2;
    } else {
        spirv::notTranslated(type.width ? "numbers of " + std::to_string(type.width) + " bits"
                                        : "a value of " + Instruction{type.kind}.name());
    }
    return typeIds_[type.id] = id;
}

// Adds the empty struct first, since each field symbol needs it as its parent, and then the fields
// in their order. A field's own type is made on the way through typeId(), which comes back here
// for nested structs.
uint32_t Translator::addStruct(const Type& type) {
    NUR_Shader* shader = code_.shader();
    uint32_t id;
    check(NUR_Shader_AddStructType(shader, false,
                                   code_.text(code_.uniqueName(module_.name(type.id))), true, &id));
    std::unordered_set<std::string> names;
    for (const spirv::Field& field : type.fields) {
        // A name counts only the first time. A field without one, or with one already taken, is
        // called by its index: the third field becomes "#2".
        const bool isNamed = !field.name.empty() && names.insert(field.name).second;
        const std::string name =
            isNamed ? field.name : "#" + std::to_string(&field - type.fields.data());
        const NUR_Type* fieldType = code_.type(typeId(*field.type));
        uint32_t fieldId;
        check(NUR_Shader_AddFieldSymbol(shader, code_.text(name), fieldType, code_.type(id),
                                        NUR_STORAGE_NONE, &fieldId));
        check(NUR_Type_AddField(shader, code_.type(id), fieldId));

        NUR_Symbol* symbol = code_.symbol(fieldId);
        NUR_Symbol_SetFlag(symbol, interpolationFlags(field.decorations));
        nurSymbolSetPrecision(symbol, precisionFor(field.isRelaxed()));
        if (field.decorations.contains(spv::DecorationNoPerspective))
            nurSymbolSetNoPerspective(symbol);
        const bool hasMatrix = field.type->withoutArrays().isMatrix();
        NUR_Symbol_SetFieldOffsets(symbol, field.offset, field.slot);
        // A stride of -1 means that there is none. The matrix stride looks through arrays: an
        // array of matrices 64 bytes apart with columns 16 bytes apart gives 64 and 16, a plain
        // float -1 and -1.
        nurFieldSetStrides(symbol,
                           field.type->isArray() ? static_cast<int32_t>(field.type->stride) : -1,
                           hasMatrix ? static_cast<int32_t>(field.matrixStride) : -1);
        if (hasMatrix)
            nurSymbolSetLayout(symbol,
                               field.isRowMajor() ? NUR_LAYOUT_ROW_MAJOR : NUR_LAYOUT_COLUMN_MAJOR);
    }
    return id;
}

// ---- constants

// As the library has it: a half as a float.
std::optional<uint32_t> Translator::number(Id id) const {
    const Type& type = module_.typeOf(id);
    std::optional<uint32_t> bits = module_.number(id);
    // The module holds the 16 bits of the half, so they have to be converted, not just widened:
    // 1.0 is 0x3C00 there and 0x3F800000 here.
    if (bits && type.kind == spv::OpTypeFloat && type.width == 16)
        bits = std::bit_cast<uint32_t>(NUR_ConvFloat16ToFloat32(static_cast<uint16_t>(*bits)));
    return bits;
}

// One that takes instructions gets them at each use, which keeps its registers free in between.
Value Translator::constant(const Instruction& in) {
    const Type& type = module_.type(in.type);
    if (in.opcode == spv::OpSpecConstantOp) {
        // The first operand is the opcode to carry out and the rest are its operands, so this goes
        // the way of any other instruction. That way ends in define(), and the entry is taken out
        // of the frame again: otherwise a later use would find a value that was computed in a
        // branch which may not have run.
        translate({static_cast<spv::Op>(in[0]),
                   in.type,
                   in.result,
                   {in.operands.begin() + 1, in.operands.end()}});
        return std::get<Value>(frame_->meanings.extract(in.result).mapped());
    }
    if (!type.isComposite() && !type.isVector()) {
        const auto known = number(in.result);
        if (!known) spirv::notTranslated(in.name());
        return {typeId(type), *known};
    }
    if (type.isVector()) {
        std::vector<uint32_t> words;
        for (Id id : in.operands) {
            if (const auto known = number(id)) words.push_back(*known);
        }
        // One component without a known number leaves the list too short, and the vector is then
        // built in a variable below.
        if (words.size() == in.operands.size()) return code_.constant(typeId(type), words);
    }
    const Value built = code_.variable(typeId(type));
    assign(built, type, in.result);
    return built;
}

// Adds no code: what comes back names a place within the whole, so it serves as a source and as a
// destination alike. The index may come straight from the module, hence the check.
Value Translator::partOf(const Value& whole, const Type& type, uint32_t index) {
    if (index >= type.partCount()) spirv::damaged("a part that its value does not have");
    return type.isVector() ? whole[index]
                           : whole.part(type.slotOf(index), typeId(type.part(index)));
}

// Writes a constant composite part by part straight into its destination, so that it needs no
// variable in between. Everything else is one move of its value. An undefined constant may hold
// anything and becomes zero.
void Translator::assign(const Value& dest, const Type& type, Id source) {
    const Instruction* in = module_.constant(source);
    if (in && (in->opcode == spv::OpConstantNull || in->opcode == spv::OpUndef))
        return assignZero(dest, type);
    const auto isNumber = [&](Id id) { return module_.number(id).has_value(); };
    // A vector of known numbers goes to value(), which gives it as one constant. One with other
    // components must not: constant() calls this function to build it, and value() would lead back
    // there without end.
    if (!in || in->opcode != spv::OpConstantComposite ||
        (type.isVector() && std::ranges::all_of(in->operands, isNumber))) {
        return code_.move(dest, value(source));
    }
    for (uint32_t i = 0; i < type.partCount(); ++i)
        assign(partOf(dest, type, i), type.part(i), (*in)[i]);
}

void Translator::assignZero(const Value& dest, const Type& type) {
    // Vectors are not split, as the one zero serves all their channels.
    if (!type.isComposite()) return code_.move(dest, {scalarOf(dest.typeId), 0});
    for (uint32_t i = 0; i < type.partCount(); ++i) assignZero(partOf(dest, type, i), type.part(i));
}

// ---- composites

Value Translator::selectParts(const Value& condition, const Value& yes, const Value& no,
                              const Type& type) {
    // Scalars and vectors take one select. Larger values are split until only those are left, each
    // under the same condition.
    if (!type.isComposite()) return code_.select(condition, yes, no, typeId(type));
    const Value result = code_.variable(typeId(type));
    for (uint32_t i = 0; i < type.partCount(); ++i) {
        code_.move(partOf(result, type, i),
                   selectParts(condition, partOf(yes, type, i), partOf(no, type, i), type.part(i)));
    }
    return result;
}

// Into a type that differs by its layout or its width. In a block, a bool is a uint.
Value Translator::copyParts(const Value& value, const Type& from, const Type& to) {
    if (from.id == to.id) return value;
    if (!to.isComposite()) {
        if (from.width != to.width) return code_.convert(typeId(to), value);
        // Anything but zero is true, so a uint of 2 from a block gives true as well.
        return to.shape().scalar == Shape::Bool ? code_.compare(NUR_COND_NE, value, 0u)
                                                : value.as(scalarOf(typeId(to)));
    }
    const Value result = code_.variable(typeId(to));
    // The parts are paired by index, and each side finds its own by its own type, which is why the
    // layouts may differ.
    for (uint32_t i = 0; i < to.partCount(); ++i)
        code_.move(partOf(result, to, i),
                   copyParts(partOf(value, from, i), from.part(i), to.part(i)));
    return result;
}

// No index reaches a channel: each is chosen by a comparison.
Value Translator::extractComponent(const Value& vector, const Value& index) {
    // An index past the end takes the last channel: 7 in a vector of three gives channel 2.
    if (index.kind == Value::Immediate) return vector[std::min(index.bits, vector.count() - 1)];
    // The first channel stands until a comparison matches. In a vector of three, index 2 fails
    // against 1 and matches 2, which gives the third channel. An index out of range matches
    // nothing and gives the first.
    Value result = vector[0];
    for (uint32_t i = 1; i < vector.count(); ++i) {
        result = code_.select(code_.compare(NUR_COND_EQ, index.as(NUR_TYPE_UINT), i), vector[i],
                              result, result.typeId);
    }
    return result;
}

void Translator::insertComponent(const Value& vector, const Value& index, const Value& component) {
    if (index.kind == Value::Immediate)
        return code_.move(extractComponent(vector, index), component);
    constexpr uint32_t kChannels[] = {0, 1, 2, 3};
    const Value channels = code_.constant(vectorOf(NUR_TYPE_UINT, vector.count()),
                                          std::span(kChannels, vector.count()));
    // Compares all channel numbers with the index at once. For index 1 in a vector of three, only
    // the second channel takes the component and the others keep what they had. An index out of
    // range changes nothing.
    const Value isChosen = code_.compare(NUR_COND_EQ, channels, index.as(NUR_TYPE_UINT));
    code_.add(NUR_OP_CSELECT, vector, {isChosen, component, vector}, NUR_COND_NZ);
}

std::optional<Value> Translator::composite(const Instruction& in) {
    if (!in.type) return std::nullopt;
    const Type& type = module_.type(in.type);
    // Follows literal indices inward, one level each: {1, 2} in a matrix is column 1 and then its
    // channel 2.
    const auto descend = [&](Value part, const Type* partType, std::span<const uint32_t> indices) {
        for (const uint32_t index : indices) {
            part = partOf(part, *partType, index);
            partType = &partType->part(index);
        }
        return part;
    };
    switch (in.opcode) {
        case spv::OpUndef:
            return code_.variable(typeId(type));
        case spv::OpCopyLogical:
            return copyParts(value(in[0]), module_.typeOf(in[0]), type);
        case spv::OpCompositeExtract:
            return descend(value(in[0]), &module_.typeOf(in[0]), in.from(1));
        case spv::OpCompositeInsert: {
            // The old composite may still be read later, so the change is made to a copy.
            const Value result = code_.copy(value(in[1]));
            code_.move(descend(result, &type, in.from(2)), value(in[0]));
            return result;
        }
        case spv::OpCompositeConstruct: {
            // As many operands as components, and all the same id, can only be one scalar
            // repeated. Its register is then read as a vector without a move; what lies in no
            // register gets one through a MOV.
            const bool isOneScalar =
                type.isVector() && std::ranges::count(in.operands, in[0]) == type.count;
            if (isOneScalar) {
                Value scalar = value(in[0]);
                if (scalar.kind != Value::Symbol)
                    return code_.op(NUR_OP_MOV, typeId(type), {scalar});
                scalar.typeId = typeId(type);
                return scalar;
            }
            const Value result = code_.variable(typeId(type));
            // Counts components for a vector and parts for anything else. A vector of four made
            // from a pair and two scalars is filled at 0, 2 and 3.
            uint32_t next = 0;
            for (Id id : in.operands) {
                const Type& given = module_.typeOf(id);
                assign(type.isVector() ? result.components(next, given.count)
                                       : partOf(result, type, next),
                       given, id);
                next += type.isVector() ? given.count : 1;
            }
            return result;
        }
        case spv::OpVectorShuffle: {
            const Value a = value(in[0]), b = value(in[1]);
            // An index of all ones leaves the component undefined, so the first one will do.
            const auto chosen = [&](uint32_t i) { return in[2 + i] == UINT32_MAX ? 0 : in[2 + i]; };
            // Tries to do with a new swizzle of the first vector alone, combined with the one it
            // already has. Channels past the end repeat the last: indices 2 and 1 give z, y, y, y.
            // Once an index reaches the second vector, the swizzle is given up for single moves.
            Value result = a;
            bool isOfFirst = true;
            for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
                const uint32_t from = chosen(std::min(i, type.count - 1));
                isOfFirst = isOfFirst && from < a.count();
                result.swizzle =
                    nurSwizzleSetChannel(result.swizzle, i, nurSwizzleChannel(a.swizzle, from % 4));
            }
            if (isOfFirst) {
                if (a.kind == Value::Symbol) result.typeId = typeId(type);
                return result;
            }
            result = code_.variable(typeId(type));
            // The indices run on from the first vector into the second: with three components in
            // the first, index 4 is component 1 of the second.
            for (uint32_t i = 0; i < type.count; ++i) {
                code_.move(result[i],
                           chosen(i) < a.count() ? a[chosen(i)] : b[chosen(i) - a.count()]);
            }
            return result;
        }
        case spv::OpVectorExtractDynamic:
            return extractComponent(value(in[0]), code_.widened(value(in[1])));
        case spv::OpVectorInsertDynamic: {
            const Value result = code_.copy(value(in[0]));
            insertComponent(result, code_.widened(value(in[2])), value(in[1]));
            return result;
        }
        case spv::OpTranspose: {
            const Value matrix = value(in[0]), result = code_.variable(typeId(type));
            for (uint32_t column = 0; column < type.count; ++column) {
                for (uint32_t row = 0; row < type.element->count; ++row) {
                    // Row and column change places, so the source goes by its own type, whose
                    // shape is another one unless the matrix is square.
                    code_.move(partOf(result, type, column)[row],
                               partOf(matrix, module_.typeOf(in[0]), row)[column]);
                }
            }
            return result;
        }
        case spv::OpSelect: {
            const Value condition = value(in[0]), yes = value(in[1]), no = value(in[2]);
            return selectParts(condition, yes, no, type);
        }
        default:
            return std::nullopt;
    }
}

}  // namespace frontend
