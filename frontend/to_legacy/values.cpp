// Constants, variables, and putting values together and taking them apart. Only vectors take code.
#include <algorithm>

#include "to_legacy/emitter.h"

namespace frontend::legacy {
namespace {

bool areOfOneRegister(const Operand& a, const Operand& b) {
    // Channels and constant bits are left out on purpose, as asOneOperand gathers those for each
    // scalar.
    return a.kind == b.kind && a.number == b.number && a.offset == b.offset && a.index == b.index;
}

// Up to four scalars as one operand, where that takes no code.
std::optional<Operand> asOneOperand(std::span<const Operand> scalars) {
    // The first scalar sets the register that the others must share, so there must be at least
    // one. It starts with four channels to have room for as many constants.
    Operand result = Operand::of(scalars[0].kind, scalars[0].number, scalars[0].format, 4);
    result.precision = scalars[0].precision;
    result.offset = scalars[0].offset;
    result.index = scalars[0].index;
    std::vector<uint32_t> channels;
    for (const Operand& scalar : scalars) {
        // A scalar from elsewhere means that no single operand will do, and vectorOf then joins
        // the parts with code.
        if (!areOfOneRegister(scalar, result)) return std::nullopt;
        result.bits[channels.size()] = scalar.constantAt();
        // A constant has just been put into the next free place, so 7 and 9 become bits {7, 9}
        // with channels {0, 1}. Registers keep their own channel: z and x of one register give {2,
        // 0}.
        channels.push_back(scalar.isConstant() ? channels.size() : scalar.channel(0));
    }
    return result.picked(channels);
}

// Registers hold a half as a float.
uint32_t constantBits(const Type& type, uint32_t literal) {
    // The literal of a half is converted, not just widened: 0x3C00, which is 1.0, becomes
    // 0x3F800000. Other literals pass as they are.
    if (type.kind != spv::OpTypeFloat || type.width != 16) return literal;
    return std::bit_cast<uint32_t>(NUR_ConvFloat16ToFloat32(static_cast<uint16_t>(literal)));
}

Value scalarsOf(std::span<const Operand> vector) {
    Value scalars;
    // Order is kept: a vec3 followed by a float gives four scalars, x, y and z first.
    for (const Operand& part : vector)
        for (uint32_t i = 0; i < part.count; ++i) scalars.push_back(part[i]);
    return scalars;
}

}  // namespace

Value Emitter::constant(const Instruction& in) {
    const Type& type = resultType(in);
    // Holds until the function returns, so what is built here does not take on the precision of
    // the code around it.
    const Builder::Precision none(code_, ztPRECISION_DEFAULT);
    switch (in.opcode) {
        case spv::OpSpecConstantOp:
            // The first operand is the operation itself and the rest are its own operands, so it
            // is translated like an ordinary instruction.
            translate({static_cast<spv::Op>(in[0]),
                       in.type,
                       in.result,
                       {in.operands.begin() + 1, in.operands.end()}});
            // Translating leaves the result among the meanings of the frame. It is taken out
            // again, so that the caller gets it and the frame does not keep it.
            return std::get<Value>(frame_->meanings.extract(in.result).mapped());
        case spv::OpConstant:
            return {Operand::constant(formatOf(type), constantBits(type, in[0]))};
        case spv::OpConstantTrue:
            return {Operand::constant(ztSL_BOOL, 1)};
        case spv::OpConstantFalse:
        case spv::OpConstantNull:
        case spv::OpUndef:
            // The shapes are constants of zero, which serve as false, as null and as an undefined
            // value.
            return shapesOf(type);
        case spv::OpConstantComposite:
            return *composite({spv::OpCompositeConstruct, in.type, in.result, in.operands});
        default:
            spirv::notTranslated(in.name());
    }
}

// A struct has a variable for each field, and an array of structs one of vectors for all.
Value Emitter::declareTemps(const std::string& name, const Type& type, bool isRelaxed,
                            uint32_t category, std::vector<int16_t>* variables) {
    Value temps;
    if (type.isStruct()) {
        for (const spirv::Field& field : type.fields) {
            // Each field is declared by its own precision, and the mark of the whole struct is not
            // passed on. The registers are appended in the order of slots.
            const Value part = declareTemps(name + "." + field.name, *field.type, field.isRelaxed(),
                                            category, variables);
            temps.insert(temps.end(), part.begin(), part.end());
        }
        return temps;
    }
    const uint32_t precision = precisionOf(type, isRelaxed);
    const Builder::Precision declared(code_, precision);
    temps = code_.tempsLike(shapesOf(type));
    // Without registers there is nothing to record. A single one that is no array needs a record
    // just when the caller wants the variables.
    if (temps.empty() || (temps.size() == 1 && !variables && !type.isArray())) return temps;

    const Type& inner = type.withoutArrays();
    const bool isMixed = inner.isStruct();
    // An array of 3 structs, each with a vec3 and a float, has 3 * 2 = 6 slots, so it is recorded
    // as six vectors of four floats, however small the fields are.
    const auto length = static_cast<int32_t>(isMixed ? type.slots : elementCountOf(type));
    int16_t position;
    // The record names the first register and a length, and so covers the whole run.
    check(ztSHADER_AddVariableEx(code_.shader(), name.empty() ? "#temp" : name.c_str(),
                                 isMixed ? ztTYPE_FLOAT_X4 + 0u : typeIdOf(inner),
                                 isMixed || type.isArray(), &length, temps[0].number, category,
                                 precision, 0, -1, -1, &position));
    // One entry per register, all with the same position, so that the list stays in step with the
    // registers across the fields of a struct.
    if (variables) variables->insert(variables->end(), temps.size(), position);
    return temps;
}

Operand Emitter::vectorOf(const Value& parts) {
    const Value scalars = scalarsOf(parts);
    if (scalars.size() > 4) spirv::notTranslated("a vector of more than four components");
    const std::optional<Operand> same = asOneOperand(scalars);
    // When the scalars already share a register, picking channels is enough. A join, which takes
    // code, is the last resort.
    return same ? *same : code_.join(parts);
}

// No index reaches a channel: each is chosen by a comparison.
Operand Emitter::extractComponent(const Operand& vector, const Operand& index) {
    if (index.isConstant()) return vector[static_cast<uint32_t>(index.constantAt())];
    // Channel 0 is the start, so an index that matches no channel yields it. With index 2 in a
    // vec3, the test for 1 keeps x and the test for 2 then takes z.
    Operand result = vector[0];
    for (uint32_t i = 1; i < vector.count; ++i)
        result =
            code_.select(code_.compare(ztSL_COND_EQ, index.as(ztSL_UINT), i), vector[i], result);
    return result;
}

Operand Emitter::insertComponent(const Operand& vector, const Operand& index,
                                 const Operand& component) {
    if (index.isConstant()) {
        // Copied first, since the move writes to a channel and would otherwise change the vector
        // that was passed in.
        const Operand result = code_.copy(vector);
        // With a constant index, extractComponent gives the channel itself without code, so it can
        // serve as the target.
        code_.move(extractComponent(result, index), component);
        return result;
    }
    Operand channels = Operand::constant(index.format, 0, vector.count);
    // Compares the channel numbers with the index in one go: index 2 is true for z alone, which
    // takes the component. An index beyond the vector matches none and leaves it unchanged.
    channels.bits = {0, 1, 2, 3};
    return code_.select(code_.compare(ztSL_COND_EQ, channels, index), component, vector);
}

std::optional<Value> Emitter::composite(const Instruction& in) {
    // An instruction without a result is none of these. An empty answer tells the caller so, as
    // does the default at the end.
    if (!in.type) return std::nullopt;
    const Type& type = resultType(in);
    const auto joined = [&](std::span<const Id> ids) {
        Value all;
        for (const Id id : ids) std::ranges::copy(value(id), std::back_inserter(all));
        return all;
    };
    switch (in.opcode) {
        case spv::OpUndef:
            return shapesOf(type);
        case spv::OpCopyLogical: {
            // In a block, a bool is a uint.
            Value result = value(in[0]);
            const Value shapes = shapesOf(type);
            for (size_t i = 0; i < result.size(); ++i) {
                // Compared with zero, so a nonzero uint becomes true. Values that are bools
                // already stay as they are.
                if (shapes.at(i).format == ztSL_BOOL && result[i].format != ztSL_BOOL)
                    result[i] = code_.compare(ztSL_COND_NE, result[i], 0u);
            }
            return result;
        }
        case spv::OpCompositeExtract: {
            Value part = value(in[0]);
            const Type* partType = &module_.typeOf(in[0]);
            // Goes one level down per index. The type must go along with the value, since partOf
            // needs it to find the slots.
            for (const uint32_t index : in.from(1)) {
                part = partOf(part, *partType, index);
                partType = &partType->part(index);
            }
            return part;
        }
        case spv::OpCompositeInsert: {
            Value result = value(in[1]), part = value(in[0]);
            // Points into the copy, whose size does not change below, so the iterator stays valid.
            auto place = result.begin();
            const Type* partType = &type;
            for (const uint32_t index : in.from(2)) {
                if (partType->isVector()) {
                    // A component is no register of its own, so the part becomes the whole vector
                    // with that component replaced. Indices 1 and 2 in a matrix move to column 1,
                    // renew its channel 2, and the copy below writes the column back.
                    part = {insertComponent(*place, index, part.at(0))};
                } else {
                    place += partType->slotOf(index);
                }
                partType = &partType->part(index);
            }
            std::ranges::copy(part, place);
            return result;
        }
        case spv::OpCompositeConstruct:
            // Structs, arrays and matrices are just their registers in a row, and take no code. A
            // vector must fit into one operand.
            return type.isVector() ? Value{vectorOf(joined(in.operands))} : joined(in.operands);
        case spv::OpVectorShuffle: {
            const Value scalars = scalarsOf(joined(std::span(in.operands).first(2)));
            Value chosen;
            // Indices count through both vectors: after a vec2, index 3 is y of the second. SPIR-V
            // marks a component without a value by 0xFFFFFFFF, which is out of range and takes the
            // first scalar.
            for (const uint32_t index : in.from(2))
                chosen.push_back(scalars[index < scalars.size() ? index : 0]);
            return Value{vectorOf(chosen)};
        }
        case spv::OpVectorExtractDynamic:
            return Value{extractComponent(operand(in[0]), operand(in[1]))};
        case spv::OpVectorInsertDynamic:
            // The instruction has the component before the index, while insertComponent takes the
            // index first.
            return Value{insertComponent(operand(in[0]), operand(in[2]), operand(in[1]))};
        case spv::OpTranspose: {
            const Value matrix = value(in[0]);
            Value result;
            // The type is that of the result, whose columns are the rows of the source: 2 columns
            // of 3 rows become 3 columns of 2.
            for (uint32_t row = 0; row < type.count; ++row) {
                Value across;
                for (const Operand& column : matrix) across.push_back(column[row]);
                result.push_back(code_.join(across));
            }
            return result;
        }
        case spv::OpSelect: {
            const Value yes = value(in[1]), no = value(in[2]);
            Value result;
            // Each register gets a select of its own with the same condition, so structs and
            // arrays work as well.
            for (size_t i = 0; i < yes.size(); ++i)
                result.push_back(code_.select(operand(in[0]), yes[i], no.at(i)));
            return result;
        }
        default:
            return std::nullopt;
    }
}

}  // namespace frontend::legacy
