// Pointers are followed here, index by index; only the arithmetic on indices that are not constant
// becomes code. What is read or written through one depends on where it leads.
#include "to_nur/translator.h"

namespace frontend {
namespace {

// NUR_OP_NOP doubles as "no atomic": accessMemory tests the result as a truth value and rejects
// the instruction when it is zero. Signed and unsigned minima and maxima share one opcode here, so
// atomic() has to carry the difference in the scalar type.
uint32_t atomicOpcodeOf(spv::Op opcode) {
    switch (opcode) {
        case spv::OpAtomicStore:
        case spv::OpAtomicExchange:
            return NUR_OP_ATOMXCHG;
        case spv::OpAtomicCompareExchange:
            return NUR_OP_ATOMCMPXCHG;
        case spv::OpAtomicIIncrement:
        case spv::OpAtomicIAdd:
            return NUR_OP_ATOMADD;
        case spv::OpAtomicIDecrement:
        case spv::OpAtomicISub:
            return NUR_OP_ATOMSUB;
        case spv::OpAtomicSMin:
        case spv::OpAtomicUMin:
            return NUR_OP_ATOMMIN;
        case spv::OpAtomicSMax:
        case spv::OpAtomicUMax:
            return NUR_OP_ATOMMAX;
        case spv::OpAtomicAnd:
            return NUR_OP_ATOMAND;
        case spv::OpAtomicOr:
            return NUR_OP_ATOMOR;
        case spv::OpAtomicXor:
            return NUR_OP_ATOMXOR;
        default:
            return NUR_OP_NOP;
    }
}

// The layout goes on the first source, the address operand of a load or store. Everything but
// matrices and arrays of them is left as it is.
void setMatrixLayout(NUR_Inst* access, const Pointer& pointer) {
    if (!pointer.type->withoutArrays().isMatrix()) return;
    nurOperandSetMatrixLayout(
        access->src[0], static_cast<int32_t>(pointer.layout.matrixStride),
        pointer.layout.isRowMajor ? NUR_LAYOUT_ROW_MAJOR : NUR_LAYOUT_COLUMN_MAJOR);
}

}  // namespace

// ---- following a pointer

void Translator::advance(Offset& offset, const Value& index, uint32_t step) {
    // Constant shares are folded and give no code: index 3 with step 4 adds 12 to fixed. An index
    // i that is not constant adds i * 4 to variable instead, and the two shares meet only in
    // sumOf.
    if (index.kind == Value::Immediate) {
        offset.fixed += index.bits * step;
        return;
    }
    Value added = index.as(NUR_TYPE_UINT);
    if (step != 1) added = code_.op(NUR_OP_MUL, NUR_TYPE_UINT, {added, step});
    offset.variable =
        offset.variable ? code_.op(NUR_OP_ADD, NUR_TYPE_UINT, {offset.variable, added}) : added;
}

// An immediate, or x of a new variable.
Value Translator::sumOf(const Offset& offset) {
    if (!offset.variable) return offset.fixed;
    const WithPrecision ofAddresses(code_, NUR_PRECISION_HIGH);
    // The copy matters even when there is nothing to add: variable may be some component of a
    // larger value, while indexed() keeps only the symbol of what it gets.
    return offset.fixed ? code_.op(NUR_OP_ADD, NUR_TYPE_UINT, {offset.variable, offset.fixed})
                        : code_.copy(offset.variable);
}

// A constant offset of 3 selects part 3 directly. With a variable share the part stays 0 and index
// holds the whole sum, i + 3, so the fixed share is not counted twice.
Value Translator::indexed(const NUR_Symbol* symbol, const Offset& offset, uint32_t typeId) {
    Value value = Value(symbol).part(offset.variable ? 0 : offset.fixed, typeId);
    value.index = sumOf(offset).symbol;
    return value;
}

// A pointer without a symbol must have a variable. Blocks normally get their symbol in step(), by
// member; this covers the variables that have one symbol as a whole.
Pointer Translator::resolved(Pointer pointer) {
    if (!pointer.symbol) pointer.symbol = varyingSymbol(*pointer.variable, std::nullopt);
    return pointer;
}

// Applies one index. The type is moved on before the branches run, so in them pointer.type is the
// part reached and whole is the type it was taken from. The order of the branches counts: an
// awaited element is taken before a block's member, and that before any offset.
Pointer Translator::step(Pointer pointer, const Value& index) {
    const Type& whole = *pointer.type;
    if (whole.isStruct() && index.kind != Value::Immediate)
        spirv::damaged("a member that is no constant");
    pointer.type = &whole.part(index.bits);
    if (pointer.awaitsElement) {
        // Nested arrays in memory are flattened into one element number. For [2][3] indexed by 1
        // and then 2, the first step adds 1 * 3 and still awaits an element, the second adds 2,
        // giving element 5. In other spaces a single index settles the element.
        const bool isOfArrays = pointer.space == Pointer::Memory && pointer.type->isArray();
        advance(pointer.element, index, isOfArrays ? pointer.type->elementCount() : 1);
        pointer.awaitsElement = isOfArrays;
    } else if (!pointer.symbol && module_.decorations(whole.id).contains(spv::DecorationBlock)) {
        // The member decides the symbol itself, so nothing is added to the offset.
        pointer.symbol = varyingSymbol(*pointer.variable, index.bits);
    } else if (pointer.space == Pointer::Resource) {
        // Counted in elements, not registers or bytes, so that arrays of arrays run on in one
        // sequence.
        advance(pointer.offset, index, pointer.type->elementCount());
    } else if (pointer.space != Pointer::Memory) {
        pointer = resolved(pointer);
        if (whole.isVector()) {
            // Offsets here count registers, and a component lies within one. It is therefore kept
            // apart, with its vector, which placeOf() and the stores need for the type of the
            // whole register.
            pointer.component = index;
            pointer.vector = &whole;
        } else if (whole.isStruct()) {
            pointer.offset.fixed += whole.slotOf(index.bits);
        } else {
            // An index outside must not lead to another variable's registers.
            const bool isOutside = index.kind == Value::Immediate && index.bits >= whole.count;
            advance(pointer.offset, isOutside ? Value(0u) : index, pointer.type->slots);
        }
    } else if (whole.isStruct()) {
        const spirv::Field& field = whole.fields[index.bits];
        pointer.offset.fixed += field.offset;
        // Has to happen before any further index is applied: strides inside the member, and later
        // the matrix layout of the access, are taken from this layout.
        pointer.layout.enter(field);
    } else {
        advance(pointer.offset, index, pointer.layout.strideIn(whole));
    }
    return pointer;
}

// ---- loads and stores

// Of a component, its vector.
Value Translator::placeOf(const Pointer& pointer) {
    return indexed(pointer.symbol, pointer.offset,
                   typeId(pointer.component ? *pointer.vector : *pointer.type));
}

// For memory the symbol holds an address and a size for each element; read as a single uint, this
// is the address. OpArrayLength reads the same place as a pair.
Value Translator::baseOf(const Pointer& pointer) {
    return indexed(pointer.symbol, pointer.element, NUR_TYPE_UINT);
}

// Whether no one instruction reaches all that the pointer leads to.
bool Translator::goesByParts(const Pointer& pointer) const {
    const Type& type = *pointer.type;
    if (pointer.awaitsElement) return true;
    // The components of a column in a row-major matrix are not adjacent: with a matrix stride of
    // 16 they lie at 0, 16 and 32, so each needs its own access.
    if (pointer.space == Pointer::Memory) return type.isVector() && pointer.layout.isRowMajor;
    if (pointer.space == Pointer::Vertices) return type.isComposite();
    return !pointer.symbol && module_.decorations(type.id).contains(spv::DecorationBlock);
}

// Recurses through step() until one instruction suffices. The result is always a new value, never
// the place itself.
Value Translator::load(const Pointer& given) {
    const Type& type = *given.type;
    if (goesByParts(given)) {
        const Value result = code_.variable(typeId(type));
        for (uint32_t i = 0; i < type.partCount(); ++i)
            code_.move(partOf(result, type, i), load(step(given, i)));
        return result;
    }
    // Must follow the test above: a block that already had a symbol would no longer be taken
    // member by member.
    const Pointer pointer = resolved(given);
    if (pointer.space == Pointer::Memory) {
        const Value result = code_.variable(typeId(type));
        setMatrixLayout(code_.add(NUR_OP_LOAD, result, {baseOf(pointer), sumOf(pointer.offset)}),
                        pointer);
        return result;
    }
    if (pointer.space == Pointer::Vertices) {
        const uint32_t read = typeId(pointer.component ? *pointer.vector : type);
        // The whole vector is read even for one component, which is picked out afterwards. The
        // element, such as the vertex, and the register offset are separate operands.
        const Value vector = code_.op(
            NUR_OP_ATTR_LD, read,
            {Value(pointer.symbol).part(0, read), sumOf(pointer.element), sumOf(pointer.offset)});
        return pointer.component ? extractComponent(vector, pointer.component) : vector;
    }
    const Value place = placeOf(pointer);
    if (pointer.variable && pointer.symbol->nameId == code_.text("gl_HelperInvocation")) {
        return code_.op(NUR_OP_SET, NUR_TYPE_BOOL, {place, {NUR_TYPE_BOOL, 1}}, NUR_COND_EQ);
    }
    // Copied, since a later store to the same registers must not change a value already loaded.
    return code_.copy(pointer.component ? extractComponent(place, pointer.component) : place);
}

// Mirrors load(): the same test splits the value, and part i of it goes to part i of the place.
void Translator::store(const Pointer& given, const Value& value) {
    const Type& type = *given.type;
    if (goesByParts(given)) {
        for (uint32_t i = 0; i < type.partCount(); ++i)
            store(step(given, i), partOf(value, type, i));
        return;
    }
    const Pointer pointer = resolved(given);
    // A component known only at run time becomes a chain of comparisons, each guarding a store
    // with a constant component, which does not come back here. For index 1 of three, the stores
    // of 0 and 2 are jumped over; an index beyond the vector stores nothing.
    if (pointer.component.kind == Value::Symbol && shader_.stage == Stage::TessControl) {
        // The other components are left alone: other invocations may be writing them.
        Pointer one = pointer;
        for (uint32_t i = 0; i < pointer.vector->count; ++i) {
            NUR_Label* other = code_.newLabel(code_.uniqueName("other"));
            one.component = i;
            code_.jumpIf(NUR_COND_NE, pointer.component.as(NUR_TYPE_UINT), i, other);
            store(one, value);
            code_.place(other);
            // The new labels split the block being translated, so the label its code ends under
            // has to be recorded anew each time.
            frame_->ends[frame_->block] = other;
        }
        return;
    }
    if (pointer.space == Pointer::Registers) {
        const Value place = placeOf(pointer);
        return pointer.component ? insertComponent(place, pointer.component, value)
                                 : code_.move(place, value);
    }
    // The store instructions below take their data from a variable, so a constant is put into one
    // first.
    Value data = value.kind == Value::Symbol ? value : code_.copy(value);
    if (pointer.space == Pointer::Memory) {
        // The destination only says what is stored.
        return setMatrixLayout(code_.add(NUR_OP_STORE, code_.variable(typeId(type)),
                                         {baseOf(pointer), sumOf(pointer.offset), data}),
                               pointer);
    }
    Value dest = Value(pointer.symbol).part(0, typeId(pointer.component ? *pointer.vector : type));
    // A constant component narrows the destination, and the rest of the vector is not written.
    if (pointer.component.kind == Value::Immediate) {
        dest = extractComponent(dest, pointer.component);
    } else if (pointer.component) {
        // With a variable component the vector is read, changed and written back whole. Clearing
        // the component makes load() return the full vector, in a new variable that can be altered
        // freely.
        Pointer whole = pointer;
        whole.type = pointer.vector;
        whole.component = {};
        data = load(whole);
        insertComponent(data, pointer.component, value);
    }
    code_.add(NUR_OP_ATTR_ST, dest, {sumOf(pointer.element), sumOf(pointer.offset), data});
}

// Gives the value from before.
Value Translator::atomic(const Instruction& in) {
    const WithPrecision ofMemory(code_, NUR_PRECISION_HIGH);
    const spv::Op opcode = in.opcode;
    uint32_t scalar = typeId(*module_.typeOf(in[0]).element);
    if (opcode == spv::OpAtomicSMin || opcode == spv::OpAtomicSMax) scalar = NUR_TYPE_INT;
    // Floats are handled as their bits; accessMemory() turns the result back into the type asked
    // for.
    if (opcode == spv::OpAtomicUMin || opcode == spv::OpAtomicUMax || scalar == NUR_TYPE_FLOAT)
        scalar = NUR_TYPE_UINT;

    Value operand;
    if (opcode == spv::OpAtomicCompareExchange) {
        // The pair is ordered comparator first, new value second, the reverse of the order in
        // which SPIR-V gives them.
        operand = code_.variable(vectorOf(scalar, 2));
        code_.move(operand[0], value(in[5]));
        code_.move(operand[1], value(in[4]));
    } else {
        // Increment and decrement have no value operand, so in[3] may not be read for them.
        const bool countsOne =
            opcode == spv::OpAtomicIIncrement || opcode == spv::OpAtomicIDecrement;
        operand = code_.copy((countsOne ? Value(1) : value(in[3])).as(scalar));
    }

    const Meaning target = meaning(in[0]);
    // A texel's address is computed in full beforehand, hence the offset of 0.
    if (const Texel* texel = std::get_if<Texel>(&target)) {
        const Value address = texelAddress(*texel);
        return code_.op(atomicOpcodeOf(opcode), scalar, {address, 0u, operand});
    }
    const Pointer place = pointer(in[0]);
    if (place.space != Pointer::Memory) spirv::notTranslated(in.name() + " outside memory");
    return code_.op(atomicOpcodeOf(opcode), scalar, {baseOf(place), sumOf(place.offset), operand});
}

// Returns false, with nothing emitted, for an instruction that does not belong here.
bool Translator::accessMemory(const Instruction& in) {
    switch (in.opcode) {
        case spv::OpVariable: {
            const Type& type = *module_.type(in.type).element;
            const WithPrecision declared(code_, precisionOf(in.result));
            const Value variable = code_.variable(typeId(type), module_.name(in.result));
            if (notes_)
                notes_.addVariable(TZC_DI_TAG_VARIABLE, in.result, debugEntry(), type,
                                   code_.reserveRegisters(variable.symbol, type.slots));
            // The first operand is the storage class; a second one, if present, is the
            // initializer.
            if (in.operands.size() > 1) assign(variable, type, in[1]);
            define(in, Pointer{.type = &type, .symbol = variable.symbol});
            break;
        }
        case spv::OpAccessChain:
        case spv::OpInBoundsAccessChain: {
            Pointer result = pointer(in[0]);
            for (Id index : in.from(1)) result = step(result, code_.widened(value(index)));
            define(in, result);
            break;
        }
        case spv::OpLoad:
        case spv::OpAtomicLoad: {
            const Pointer source = pointer(in[0]);
            // Loading a resource gives no code: the handle just remembers where the pointer leads.
            if (source.space == Pointer::Resource)
                define(in, Handle{source});
            else
                define(in, copyParts(load(source), *source.type, module_.type(in.type)));
            break;
        }
        case spv::OpStore: {
            const Pointer dest = pointer(in[0]);
            // A table need not be built twice.
            const bool isPlain = dest.space == Pointer::Registers && dest.symbol &&
                                 !dest.component && !dest.offset.variable;
            const Type& given = module_.typeOf(in[1]);
            isPlain&& given.id == dest.type->id
                ? assign(placeOf(dest), *dest.type, in[1])
                : store(dest, copyParts(value(in[1]), given, *dest.type));
            break;
        }
        case spv::OpCopyMemory:
            // The source is read completely into a new value before anything is written.
            store(pointer(in[0]),
                  copyParts(load(pointer(in[1])), *pointer(in[1]).type, *pointer(in[0]).type));
            break;
        case spv::OpArrayLength: {
            // The size of the bound range comes with the address.
            const Pointer block = pointer(in[0]);
            const spirv::Field& last = block.type->fields.at(in[1]);
            const Value size = indexed(block.symbol, block.element, NUR_TYPE_UINT_X2)[1];
            // With 80 bytes bound, the last member at 16 and a stride of 16, the length is (80 -
            // 16) / 16 = 4. A partial element at the end is not counted.
            const Value bytes = code_.op(NUR_OP_SUB, NUR_TYPE_UINT, {size, last.offset});
            define(in, code_.op(NUR_OP_DIV, NUR_TYPE_UINT, {bytes, last.type->stride}));
            break;
        }
        default: {
            if (!atomicOpcodeOf(in.opcode)) return false;
            const Value before = atomic(in);
            // OpAtomicStore is an exchange whose old value nobody asks for, so it has no result to
            // define.
            if (in.result) define(in, before.as(resultType(in)));
        }
    }
    return true;
}

}  // namespace frontend
