// Pointers are followed here, index by index; only the arithmetic on indices that are not constant
// becomes code. What is read or written through one depends on where it leads.
#include <algorithm>

#include "to_legacy/emitter.h"

namespace frontend::legacy {
namespace {

// clang-format off
const std::map<spv::Op, uint32_t> kAtomics = {
    {spv::OpAtomicStore,           ztSL_ATOMXCHG},
    {spv::OpAtomicExchange,        ztSL_ATOMXCHG},
    {spv::OpAtomicCompareExchange, ztSL_ATOMCMPXCHG},
    {spv::OpAtomicIIncrement,      ztSL_ATOMADD},
    {spv::OpAtomicIAdd,            ztSL_ATOMADD},
    {spv::OpAtomicIDecrement,      ztSL_ATOMSUB},
    {spv::OpAtomicISub,            ztSL_ATOMSUB},
    {spv::OpAtomicSMin,            ztSL_ATOMMIN},
    {spv::OpAtomicUMin,            ztSL_ATOMMIN},
    {spv::OpAtomicSMax,            ztSL_ATOMMAX},
    {spv::OpAtomicUMax,            ztSL_ATOMMAX},
    {spv::OpAtomicAnd,             ztSL_ATOMAND},
    {spv::OpAtomicOr,              ztSL_ATOMOR},
    {spv::OpAtomicXor,             ztSL_ATOMXOR},
};
// clang-format on

// Whether no one place holds all that the pointer leads to.
bool goesByParts(const Pointer& pointer) {
    const Type& type = *pointer.type;
    // Before its first index, a pointer to an array of blocks or to per-vertex data has not
    // settled on a block or vertex, so load and store must go through step for each element.
    if (pointer.awaitsElement) return true;
    // One access to memory moves a scalar or a vector whose components lie side by side. Structs,
    // arrays and matrices are more than that, the components of a row-major vector lie a stride
    // apart, and narrow vectors are taken one component at a time.
    return pointer.space == Pointer::Memory &&
           (type.isComposite() ||
            (type.isVector() && (pointer.layout.isRowMajor || isNarrow(type))));
}

// The vector, where the pointer leads to a component.
Pointer wholeOf(Pointer pointer) {
    // Stepping into a vector leaves type at the component and keeps the vector beside it. Undoing
    // this lets store read the whole vector, replace one component and write it back.
    if (pointer.component) pointer.type = pointer.vector;
    pointer.component = {};
    return pointer;
}

// An index into inputs or outputs stays within one record.
void requireOneRecord(const Pointer& array, const Type& type) {
    // A variable index is added to the register within one attribute or output, and cannot move on
    // to another one. The array's first and last slots must therefore carry the same number, or
    // part of it would be out of the index's reach.
    const Operand& first = array.registers->at(array.offset.fixed);
    const Operand& last = array.registers->at(array.offset.fixed + type.slots - 1);
    if ((first.kind == ztSL_KIND_ATTRIBUTE || first.kind == ztSL_KIND_OUTPUT) &&
        first.number != last.number)
        spirv::notTranslated("an index into blocks whose members are interpolated in several ways");
}

// An output is written as its temps, and read as them too unless it belongs to a vertex.
Operand asTemp(const ztSHADER* shader, Operand place) {
    // Other kinds come back unchanged, which store relies on to notice a place that can only be
    // read. For an output whose temps start at 12, offset 2 gives temp 14; the offset is cleared
    // so that it does not count twice.
    if (place.kind != ztSL_KIND_OUTPUT) return place;
    place.kind = ztSL_KIND_TEMP;
    place.number = shader->outputs[place.number]->tempIndex + std::exchange(place.offset, 0);
    return place;
}

}  // namespace

// ---- following a pointer

void Emitter::advance(Offset& offset, const Operand& index, uint32_t step) {
    // A constant index costs no code. The product wraps as unsigned, so index -1 with step 16 adds
    // 2^32 - 16, which takes 16 off the fixed part.
    if (index.isConstant()) {
        offset.fixed += static_cast<uint32_t>(index.constantAt()) * step;
        return;
    }
    // placeOf refers to the variable part by register number alone, so even an index that needs no
    // multiplying is first copied into a register.
    const Operand added = step == 1
                              ? code_.copy(index.as(ztSL_INT))
                              : code_.op(ztSL_MUL, index.as(ztSL_INT), static_cast<int32_t>(step));
    offset.variable = offset.variable ? code_.op(ztSL_ADD, offset.variable, added) : added;
}

Operand Emitter::sumOf(const Offset& offset) {
    // The unit is whatever step counted in: bytes in memory, registers elsewhere. Without a
    // variable part the sum is a plain constant and no instruction is added.
    if (!offset.variable) return offset.fixed;
    const Operand variable = offset.variable.as(ztSL_UINT);
    return offset.fixed ? code_.op(ztSL_ADD, variable, offset.fixed) : variable;
}

// Takes one index and returns a changed copy, so the caller's pointer can be stepped again, as
// load and store do for each part. An index chooses a block or vertex first, then moves by
// registers or by bytes, depending on the space.
Pointer Emitter::step(Pointer pointer, const Operand& index) {
    const Type& whole = *pointer.type;
    // Members differ in type and offset, so which one is meant must be known while translating.
    // Elements of an array share one type, and there the index may be a value of the running
    // shader.
    if (whole.isStruct() && !index.isConstant()) spirv::damaged("a member that is no constant");
    const auto number = static_cast<uint32_t>(index.constantAt());
    pointer.type = &whole.part(number);
    // Clearing the flag here makes only the first index choose the block or vertex; the next one
    // already leads into it.
    if (std::exchange(pointer.awaitsElement, false)) {
        if (pointer.space == Pointer::Vertices) {
            // The vertex stays out of the offset because ATTR_LD and ATTR_ST take it as an operand
            // of their own.
            pointer.vertex = index.as(ztSL_INT);
        } else {
            // Each block has a uniform of its own, with its address and its size.
            Operand chosen =
                pointer.registers->at(index.isConstant() && number < whole.count ? number : 0);
            // Block 0 is the starting choice and each comparison may replace it. With three
            // blocks, index 2 keeps block 0 at i = 1 and takes block 2 at i = 2; an index of 3 or
            // more matches nothing and ends at block 0.
            for (uint32_t i = 1; !index.isConstant() && i < whole.count; ++i) {
                chosen = code_.select(code_.compare(ztSL_COND_EQ, index.as(ztSL_UINT), i),
                                      pointer.registers->at(i), chosen);
            }
            // From here on the pointer has a single entry, which is why loads, stores, atomics and
            // the length of an array can take the address from register 0.
            pointer.registers = std::make_shared<const Value>(1, chosen);
        }
    } else if (pointer.space != Pointer::Memory) {
        // The components of a vector share a register, so the offset stays and the index is kept
        // aside, constant or not. placeOf still needs the vector's type to shape the whole
        // register.
        if (whole.isVector()) {
            pointer.component = index;
            pointer.vector = &whole;
        } else if (index.isConstant()) {
            // An index outside must not lead to another variable's registers.
            pointer.offset.fixed += whole.slotOf(number < whole.partCount() ? number : 0);
        } else {
            requireOneRecord(pointer, whole);
            // Marks where the registers of the outermost variably indexed array of structs end.
            // Arrays further in leave the mark alone, so chosenSampler looks through the elements
            // of the outer array too.
            if (pointer.type->withoutArrays().isStruct() && !pointer.structsEnd)
                pointer.structsEnd = pointer.offset.fixed + whole.slots;
            advance(pointer.offset, index, pointer.type->slots);
        }
    } else if (whole.isStruct()) {
        // In memory offsets count bytes. The layout has to enter the field before any further
        // step, as strideIn takes the distance between parts from it.
        const spirv::Field& field = whole.fields[number];
        pointer.offset.fixed += field.offset;
        pointer.layout.enter(field);
    } else {
        advance(pointer.offset, index, pointer.layout.strideIn(whole));
    }
    return pointer;
}

Operand Emitter::addressOf(const Pointer& pointer) {
    const Operand base = pointer.registers->at(0)[0];
    if (!pointer.offset.fixed && !pointer.offset.variable) return base;
    return code_.op(ztSL_ADD, base, sumOf(pointer.offset));
}

// Samplers are numbered among themselves, so an index that counts registers does not lead from one
// struct's to the next one's.
Operand Emitter::chosenSampler(const Pointer& pointer, uint32_t first) {
    // The offset counts registers from the one in element 0. With three structs of 4 registers and
    // a sampler in register 1, first is 1 and the end is 12; registers 1, 5 and 9 have distances
    // 0, 4 and 8, so index 1 makes the offset 4 and picks register 5.
    Operand chosen = Operand::of(ztSL_KIND_SAMPLER, 0, ztSL_FLOAT, 4), number;
    for (uint32_t i = first; i < pointer.structsEnd; ++i) {
        const Operand& sampler = pointer.registers->at(i);
        if (!code_.isSampler(sampler)) continue;
        const Operand own = code_.temp(ztSL_INT);
        code_.add({ztSL_GET_SAMPLER_IDX, own, sampler});
        const auto distance = static_cast<int32_t>(i - first);
        // The caller has checked that the first register is a sampler, so number is set at
        // distance 0 before a select reads it. It also remains the choice when no distance
        // matches.
        number = distance
                     ? code_.select(code_.compare(ztSL_COND_EQ, pointer.offset.variable, distance),
                                    own, number)
                     : own;
    }
    chosen.index = number.number;
    return chosen;
}

// Of a component, its vector.
Value Emitter::placeOf(const Pointer& pointer) {
    const Type& type = pointer.component ? *pointer.vector : *pointer.type;
    Value places = shapesOf(type);
    for (uint32_t i = 0; i < places.size(); ++i) {
        Operand place = pointer.registers->at(pointer.offset.fixed + i);
        if (!place) spirv::notTranslated("this use of a block of built-in variables");
        // This sampler takes its number from a temp. The offset therefore moves the temp that is
        // read, not the sampler, and the number found there is copied out to become the new index.
        if (pointer.offset.variable && place.kind == ztSL_KIND_SAMPLER) {
            Operand number = Operand::of(ztSL_KIND_TEMP, *place.index, ztSL_INT, 1);
            number.index = pointer.offset.variable.number;
            place.index = code_.copy(number).number;
        } else if (pointer.structsEnd && type.isOpaque() && code_.isSampler(place)) {
            place = chosenSampler(pointer, pointer.offset.fixed + i);
        } else if (pointer.offset.variable) {
            place.index = pointer.offset.variable.number;
        }
        // The register is seen in the format of the part and with as many components as it has.
        // Opaque places keep the form that names their resource.
        places[i] =
            type.isOpaque() ? place : place.as(places[i].format).components(0, places[i].count);
    }
    return places;
}

// ---- loads and stores

Value Emitter::load(const Pointer& pointer) {
    const Type& type = *pointer.type;
    Value result;
    // The parts are loaded in order and their registers strung together, the same order in which
    // store takes them apart. A vector read by components is joined again, since callers expect it
    // in one operand.
    if (goesByParts(pointer)) {
        for (uint32_t i = 0; i < type.partCount(); ++i)
            std::ranges::copy(load(step(pointer, i)), std::back_inserter(result));
        return type.isVector() ? Value{vectorOf(result)} : result;
    }
    if (pointer.space == Pointer::Memory) {
        const Operand read = code_.load(pointer.registers->at(0)[0], sumOf(pointer.offset),
                                        memoryFormatOf(type), type.count);
        return {isNarrow(type) ? code_.convert(read, formatOf(type)) : read.as(formatOf(type))};
    }
    result = placeOf(pointer);
    if (pointer.space == Pointer::Vertices) {
        // Each place is swapped for a fresh temp, while the old place becomes the source of the
        // ATTR_LD. The component is taken only afterwards, from the temp.
        for (Operand& place : result) {
            const Operand read = code_.temp(place.format, place.count);
            code_.add({ztSL_ATTR_LD, read, std::exchange(place, read), pointer.vertex});
        }
    }
    if (pointer.component) result = {extractComponent(result[0], pointer.component)};
    if (pointer.space == Pointer::Vertices || type.isOpaque() || pointer.neverChanges)
        return result;
    // Uniforms and inputs never change.
    for (Operand& place : result) {
        // A temp may be written again while the loaded value is still in use, so the value gets a
        // copy. Outputs are turned into their temps first and are copied for the same reason.
        place = asTemp(code_.shader(), place);
        if (place.kind == ztSL_KIND_TEMP) place = code_.copy(place);
    }
    return result;
}

// From outside narrow numbers come with 32 bits.
Value Emitter::loadedAs(const Type& type, const Pointer& pointer) {
    Value result = load(pointer);
    const auto isFromOutside = [](const Operand& place) {
        return place.kind == ztSL_KIND_ATTRIBUTE || place.kind == ztSL_KIND_UNIFORM;
    };
    // Narrow values in memory were already read in their own format and converted by load; only
    // those from attributes and uniforms still need cutting to the width of the type.
    if (pointer.space != Pointer::Memory && std::ranges::any_of(*pointer.registers, isFromOutside))
        cut(result, type);
    return result;
}

void Emitter::store(const Pointer& pointer, const Value& value) {
    const Type& type = *pointer.type;
    if (goesByParts(pointer)) {
        for (uint32_t i = 0; i < type.partCount(); ++i)
            store(step(pointer, i), partOf(value, type, i));
        return;
    }
    if (pointer.space == Pointer::Memory) {
        const uint32_t format = memoryFormatOf(type);
        return code_.store(addressOf(pointer), format == ztSL_FLOAT16 ? toHalf(value.at(0))
                                               : isNarrow(type) ? code_.convert(value.at(0), format)
                                                                : value.at(0).as(format));
    }
    // Each component gets a comparison and a store with a constant index. For index 2 of four, the
    // jumps skip the stores to 0, 1 and 3; an index past the end writes nothing.
    if (pointer.component && !pointer.component.isConstant() && stage_ == Stage::TessControl) {
        // The other components are left alone: other invocations may be writing them.
        Pointer one = pointer;
        for (uint32_t i = 0; i < pointer.vector->count; ++i) {
            const uint32_t other = code_.newLabel();
            one.component = i;
            code_.jumpIf(ztSL_COND_NE, pointer.component.as(ztSL_UINT), i, other);
            store(one, value);
            code_.place(other);
        }
        return;
    }
    // Elsewhere the vector is read, changed in one component and written whole. The inner store
    // gets a pointer without a component, so it does not come back here.
    if (pointer.component && !pointer.component.isConstant()) {
        const Pointer whole = wholeOf(pointer);
        return store(whole, {insertComponent(load(whole)[0], pointer.component, value.at(0))});
    }
    Value places = placeOf(pointer);
    if (pointer.component) places = {extractComponent(places[0], pointer.component)};
    for (size_t i = 0; i < places.size(); ++i) {
        const Operand place = asTemp(code_.shader(), places[i]);
        if (place.kind != ztSL_KIND_TEMP) spirv::damaged("a store into what can only be read");
        if (pointer.space == Pointer::Vertices) {
            code_.add({ztSL_ATTR_ST, place, value.at(i), pointer.vertex});
        } else {
            code_.move(place, value.at(i));
        }
    }
}

// Gives the value from before.
Operand Emitter::atomic(const Instruction& in) {
    const spv::Op opcode = in.opcode;
    uint32_t format = formatOf(*module_.typeOf(in[0]).element);
    // Signed and unsigned forms share one instruction in kAtomics, so the format has to tell them
    // apart. Floats are exchanged as their bits.
    if (opcode == spv::OpAtomicSMin || opcode == spv::OpAtomicSMax) format = ztSL_INT;
    if (opcode == spv::OpAtomicUMin || opcode == spv::OpAtomicUMax || format == ztSL_FLOAT)
        format = ztSL_UINT;

    Operand given = 1;
    if (opcode == spv::OpAtomicCompareExchange) {
        // The comparator goes first and the new value second, the reverse of their order in
        // SPIR-V. The increment and decrement have no value operand and keep the 1.
        given = code_.join({operand(in[5]), operand(in[4])});
    } else if (opcode != spv::OpAtomicIIncrement && opcode != spv::OpAtomicIDecrement) {
        given = code_.widened(operand(in[3]));
    }
    const Meaning target = meaning(in[0]);
    if (const Texel* texel = std::get_if<Texel>(&target)) {
        const Pointer image = pointer(texel->image);
        const Operand address =
            imageInstruction(ztSL_IMAGE_ADDR, code_.temp(ztSL_UINT), load(image).at(0), *image.type,
                             operand(texel->coordinate));
        return code_.atomic(kAtomics.at(opcode), address, 0u, given.as(format));
    }
    const Pointer place = pointer(in[0]);
    if (place.space != Pointer::Memory) spirv::notTranslated(in.name() + " outside memory");
    return code_.atomic(kAtomics.at(opcode), place.registers->at(0)[0], sumOf(place.offset),
                        given.as(format));
}

bool Emitter::accessMemory(const Instruction& in) {
    switch (in.opcode) {
        case spv::OpVariable: {
            const Type& type = *resultType(in).element;
            const uint32_t first = code_.shader()->variableCount;
            define(in, Pointer::to(Pointer::Registers, type,
                                   declareTemps(module_.name(in.result), type,
                                                module_.isRelaxed(in.result), ztVARIABLE_NORMAL)));
            // The variable must be defined before this, and before its initializer is stored
            // below, because both find it through pointer().
            if (const Value temps = *pointer(in.result).registers; notes_ && !temps.empty())
                notes_.addVariable(TZC_DI_TAG_VARIABLE, in.result, frame_->debugEntry, type,
                                   temps[0].number);
            // The variables of main lie among the global ones.
            for (uint32_t i = first; i < code_.shader()->variableCount; ++i)
                code_.shader()->variables[i]->flags |= ztVARIABLE_FLAG_STATIC;
            if (in.operands.size() > 1) store(pointer(in.result), value(in[1]));
            break;
        }
        case spv::OpAccessChain:
        case spv::OpInBoundsAccessChain: {
            Pointer result = pointer(in[0]);
            for (const Id index : in.from(1)) result = step(result, operand(index));
            define(in, result);
            break;
        }
        case spv::OpLoad:
        case spv::OpAtomicLoad:
            define(in, loadedAs(resultType(in), pointer(in[0])));
            break;
        case spv::OpStore:
            store(pointer(in[0]), value(in[1]));
            break;
        case spv::OpCopyMemory:
            store(pointer(in[0]), load(pointer(in[1])));
            break;
        case spv::OpArrayLength: {
            // The size of the bound range comes with the address.
            const Pointer block = pointer(in[0]);
            // With 80 bytes bound, a last member at 16 and a stride of 16, the length is (80 - 16)
            // / 16 = 4. The division drops an element that is only partly bound.
            const spirv::Field& last = block.type->fields.at(in[1]);
            const Operand bytes = code_.op(ztSL_SUB, block.registers->at(0)[1], last.offset);
            define(in, Value{code_.op(ztSL_DIV, bytes, last.type->stride)});
            break;
        }
        default: {
            // False tells the caller that the instruction is not handled here and nothing was
            // emitted for it.
            if (!kAtomics.contains(in.opcode)) return false;
            const Operand before = atomic(in);
            if (in.result) define(in, Value{before});
        }
    }
    return true;
}

}  // namespace frontend::legacy
