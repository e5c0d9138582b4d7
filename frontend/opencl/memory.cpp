// Addresses, loads, stores and atomics.
#include <spirv/unified1/OpenCL.std.h>

#include <algorithm>
#include <cstring>

#include "opencl/translator.h"

namespace frontend::opencl {
namespace {

// Up to so many moves of a copy stand one after the other; more make a loop.
constexpr uint32_t kMostMovesInARow = 4;

// Where the next of that type lies in an area, which grows by it.
uint32_t reserve(uint32_t& size, const Type& type) {
    // Rounds up to the alignment: with size 5 and alignment 4, (5 + 3) / 4 * 4 = 8. A type of 4
    // bytes then leaves size at 12.
    const uint32_t offset = (size + type.alignment - 1) / type.alignment * type.alignment;
    if (__builtin_add_overflow(offset, type.byteSize, &size)) notTranslated("so much memory");
    return offset;
}

// The sign decides the format of the operand and of the old value. Only the signed minimum and
// maximum set it, since there it changes which value wins.
struct Atomic {
    uint32_t opcode;
    bool isSigned = false;
};
// Increment and decrement share the opcodes of add and subtract; atomic() supplies the 1 that they
// lack as an operand.
const std::map<spv::Op, Atomic> kAtomics = {
    {spv::OpAtomicIAdd, {ztSL_ATOMADD}},       {spv::OpAtomicIIncrement, {ztSL_ATOMADD}},
    {spv::OpAtomicISub, {ztSL_ATOMSUB}},       {spv::OpAtomicIDecrement, {ztSL_ATOMSUB}},
    {spv::OpAtomicExchange, {ztSL_ATOMXCHG}},  {spv::OpAtomicCompareExchange, {ztSL_ATOMCMPXCHG}},
    {spv::OpAtomicSMin, {ztSL_ATOMMIN, true}}, {spv::OpAtomicUMin, {ztSL_ATOMMIN}},
    {spv::OpAtomicSMax, {ztSL_ATOMMAX, true}}, {spv::OpAtomicUMax, {ztSL_ATOMMAX}},
    {spv::OpAtomicAnd, {ztSL_ATOMAND}},        {spv::OpAtomicOr, {ztSL_ATOMOR}},
    {spv::OpAtomicXor, {ztSL_ATOMXOR}},
};

}  // namespace

// ---- addresses

Translator::Address Translator::address(Id pointer) {
    // Addresses worked out in this frame come first, as they keep base and constant offset apart.
    // A pointer that is neither here nor a variable of the module is used by its value.
    if (const auto known = frame_->addresses.find(pointer); known != frame_->addresses.end())
        return known->second;
    if (variables_.contains(pointer)) return addressOfVariable(*variables_[pointer]);
    return {value(pointer)};
}

// A variable gets its place when it is first named.
Translator::Address Translator::addressOfVariable(const Instruction& variable) {
    const Type& type = *module_.type(variable.type).element;
    const Id id = variable.result;
    if (variable[0] == spv::StorageClassWorkgroup) {
        // Later uses must find the same offset, so space is reserved only on the first.
        if (!localOffsets_.contains(id)) localOffsets_[id] = reserve(localSize_, type);
        return {inTemps(kLocalBase, ztSL_UINT, 1), localOffsets_[id]};
    }
    // The first operand is the storage class; a second one is the initializer. Without it a
    // constant is accepted only in an object, where another module may define it.
    const bool isDefined = variable.operands.size() > 1;
    if (variable[0] != spv::StorageClassUniformConstant || !(isDefined || isObject_))
        notTranslated("the variable " + module_.name(id));
    if (!constantOffsets_.contains(id)) {
        // reserve needs a 32-bit size to advance, so it works on a copy. The memory must be
        // resized before writeConstant, which writes into the new area.
        auto size = static_cast<uint32_t>(constantMemory_.size());
        constantOffsets_[id] = reserve(size, type);
        constantMemory_.resize(size);
        if (isDefined) writeConstant(variable[1], constantOffsets_[id]);
        if (isObject_ && isExported(id)) declareConstant(variable, constantOffsets_[id]);
    }
    return {inTemps(kConstantBase, ztSL_UINT, 1), constantOffsets_[id]};
}

// So that the modules find it by its name. A merge brings the value to each place.
void Translator::declareConstant(const Instruction& variable, uint32_t offset) {
    const Type& type = *module_.type(variable.type).element;
    // A variable that is no array counts as one element, so its stride below is its full size; an
    // array of 3 elements in 36 bytes gets 12.
    const auto length = static_cast<int32_t>(type.isArray() ? type.count : 1);
    int16_t position;
    check(ztSHADER_AddVariableEx(shader_, module_.name(variable.result).c_str(), ztTYPE_UINT,
                                 type.isArray(), &length, ztNO_TEMP, ztVARIABLE_NORMAL,
                                 ztPRECISION_HIGH, 0, -1, -1, &position));
    ztVARIABLE* record = shader_->variables[position];
    record->memoryOffset = static_cast<int32_t>(offset);
    record->arrayStride = static_cast<int32_t>(type.byteSize / length);
    // A variable with an initializer is defined here and is done. The rest only mark one that is
    // expected from elsewhere.
    if (variable.operands.size() > 1) return;
    record->flags |= ztVARIABLE_FLAG_EXTERN;
    shader_->flags |= ztSHADER_FLAG_EXTERN_VARIABLES;
}

// Writes a constant at its offset, going down through composites until it reaches scalars.
void Translator::writeConstant(Id id, uint32_t offset) {
    const Instruction* given = module_.constant(id);
    if (!given || given->opcode == spv::OpSpecConstantOp) notTranslated("an address in a constant");
    const Type& type = module_.typeOf(id);
    if (given->opcode == spv::OpConstant)
        std::memcpy(&constantMemory_.at(offset), given->operands.data(), type.byteSize);
    // Other constants, such as a null, leave the bytes of their area as they are.
    if (given->opcode != spv::OpConstantComposite) return;
    // Fields of a struct lie at their declared offsets, other parts one after the other: part 2 of
    // a float array goes to offset + 8.
    for (uint32_t i = 0; i < type.partCount(); ++i)
        writeConstant((*given)[i], offset + (type.isStruct() ? type.fields[i].offset
                                                             : i * type.part(i).byteSize));
}

Translator::Address Translator::newPrivate(const Type& type) {
    // Each call takes fresh space, so the caller must keep the address; accessMemory puts it into
    // the frame.
    return {inTemps(kPrivateBase, ztSL_UINT, 1), reserve(privateSize_, type)};
}

// Adds index * stride to an address. A constant index goes into the offset and costs no
// instruction: index 3 with stride 8 adds 24. Unsigned wrapping makes negative ones work too: -1
// with stride 4 adds 0xFFFFFFFC, which is -4 modulo 2^32.
Translator::Address Translator::indexed(Address from, const Value& index, uint32_t stride) {
    if (const auto known = index.constant(); known && index.width() >= 32)
        return from + static_cast<uint32_t>(*known) * stride;
    // Narrow indexes come here even when constant, because this conversion extends their sign.
    // Wider ones are reduced to 32 bits, the width of an address.
    Value bytes = code_.convert(ztSL_UINT, index.signedIf(true));
    if (stride != 1) bytes = code_.op(ztSL_MUL, bytes, constant(stride));
    return {code_.op(ztSL_ADD, from.base, bytes), from.offset};
}

// For instructions that take one address without a separate offset, such as the STORE1 in store.
Value Translator::sumOf(const Address& address) {
    return address.offset ? code_.op(ztSL_ADD, address.base, constant(address.offset))
                          : address.base;
}

// ---- loads and stores

Value Translator::load(const Address& from, uint32_t format, uint32_t count) {
    // One LOAD fills at most four lanes, so eight lanes of 32 bits take two, at offsets 0 and 16.
    const Value data = code_.temps(format, count);
    for (uint32_t first = 0; first < count; first += 4)
        code_.write(ztSL_LOAD, data.slice(first, 4), from.base,
                    constant(from.offset + first * data.width() / 8, ztSL_INT));
    return data;
}

void Translator::store(const Address& to, const Value& data) {
    for (uint32_t first = 0; first < data.count(); first += 4) {
        const Value part = code_.gathered(data.slice(first, 4));
        const Value place = sumOf(to + first * data.width() / 8);
        // The instruction wants a target, so it gets new temps that nothing reads afterwards.
        code_.write(ztSL_STORE1, code_.temps(part.format, part.count()), place, part);
    }
}

void Translator::copyMemory(const Address& to, const Address& from, uint32_t size,
                            uint32_t alignment) {
    // The unit is the lowest bit set in size, alignment or 4, so it divides both and is at most 4
    // bytes. Size 10 with alignment 4 gives 14, whose lowest bit is 2; alignment 1 always gives
    // single bytes.
    const uint32_t unit = 1u << std::countr_zero(size | alignment | 4);
    const uint32_t format = integerFormat(8 * unit), step = 4 * unit;
    uint32_t done = 0;
    // With units of 4 a step is 16 bytes, so a loop begins above 64. For 100 bytes done becomes
    // 96, which the loop copies in 6 rounds, and the last 4 are left to the moves below.
    if (size > kMostMovesInARow * step) {
        done = size / step * step;
        const Value offset = code_.copy(constant(0));
        const uint32_t loop = code_.newLabel();
        code_.place(loop);
        const Value data = load(indexed(from, offset, 1), format, 4);
        store(indexed(to, offset, 1), data);
        code_.move(offset, code_.op(ztSL_ADD, offset, constant(step)));
        // The test stands at the end, so the body runs at least once; that is right because done
        // is at least one step here.
        code_.jump(loop, ztSL_COND_L, offset, constant(done));
    }
    // Copies everything if there was no loop, else the remainder. The last move may have fewer
    // than four lanes, and size 0 emits nothing.
    for (; done < size; done += step)
        store(to + done, load(from + done, format, std::min(step, size - done) / unit));
}

// Gives nothing for an opcode that is not handled here. Instructions whose result is a pointer
// record it in the addresses of the frame and return an empty Value, so later uses must go through
// address().
std::optional<Value> Translator::accessMemory(const Instruction& in) {
    switch (in.opcode) {
        case spv::OpVariable:
            // A variable that the frame keeps as a local gets no private memory. Access chains to
            // it are skipped below, and loads and stores reach it through localAt.
            if (frame_->toLocals.contains(in.result)) {
                declareLocal(in.result);
                break;
            }
            frame_->addresses[in.result] = newPrivate(*module_.type(in.type).element);
            break;
        case spv::OpBitcast:
        case spv::OpPtrCastToGeneric:  // an address is the same in every space
        case spv::OpGenericCastToPtr:
            // Only casts between pointers are a matter of addresses; another bitcast is left to
            // the caller.
            if (module_.type(in.type).kind != spv::OpTypePointer) return std::nullopt;
            frame_->addresses[in.result] = address(in[0]);
            break;
        case spv::OpPtrAccessChain:
        case spv::OpInBoundsPtrAccessChain: {
            if (frame_->toLocals.contains(in.result)) break;
            const Type* type = module_.typeOf(in[0]).element;
            const Address start = address(in[0]);
            // The first index steps over whole objects, the later ones go into them. For a struct
            // of 12 bytes, index 2 and then a field at offset 4 give 2 * 12 + 4 = 28.
            Address at = indexed(start, value(in[1]), type->byteSize);
            for (const Id index : in.from(2)) {
                // SPIR-V demands constant indexes into structs, so the number is there. Elements
                // of other types are alike, and part 0 stands for them all.
                const uint32_t field = type->isStruct() ? module_.number(index).value() : 0;
                const Type& part = type->part(field);
                at = type->isStruct() ? at + type->fields[field].offset
                                      : indexed(at, value(index), part.byteSize);
                type = &part;
            }
            frame_->addresses[in.result] = at;
            break;
        }
        case spv::OpLoad:
            // Has to come before address(), which would reject a built-in variable for its storage
            // class.
            if (const spirv::Decorations& marks = module_.decorations(in[0]);
                marks.contains(spv::DecorationBuiltIn))
                return builtIn(marks.get(spv::DecorationBuiltIn));
            if (Local* local = localAt(in[0])) return loadLocal(*local);
            return load(address(in[0]), formatOf(in), countOf(in));
        case spv::OpStore: {
            if (Local* local = localAt(in[0])) {
                storeLocal(*local, value(in[1]));
                break;
            }
            const Address to = address(in[0]);
            store(to, value(in[1]));
            break;
        }
        case spv::OpCopyMemorySized: {
            if (!module_.number(in[2])) notTranslated("a copy whose size is computed");
            // The alignment follows the mask of memory operands. Without one nothing is known of
            // it, so 1 is assumed and the copy goes by bytes.
            const bool isAligned = in.operands.size() > 4 && in[3] & spv::MemoryAccessAlignedMask;
            // Taken before the call because C++ leaves the order of arguments open, and each
            // address may reserve space for a variable.
            const Address to = address(in[0]);
            copyMemory(to, address(in[1]), *module_.number(in[2]), isAligned ? in[4] : 1);
            break;
        }
        case spv::OpControlBarrier:
        case spv::OpMemoryBarrier:
            code_.write(in.opcode == spv::OpControlBarrier ? ztSL_BARRIER : ztSL_MEM_BARRIER, {});
            break;
        default:
            return std::nullopt;
    }
    return Value{};
}

// vload, vstore and their forms for halves.
std::optional<Value> Translator::accessVectors(const Instruction& in) {
    using namespace OpenCLLIB;
    const uint32_t which = in[1];
    // The numbers of these functions are consecutive in OpenCL.std, so a range check finds them
    // all.
    if (which < Vloadn || which > Vstorea_halfn_r) return std::nullopt;
    const bool isLoad = module_.type(in.type).kind != spv::OpTypeVoid;
    const Value data = isLoad ? Value{} : value(in[2]);
    const uint32_t count = isLoad ? countOf(in) : data.count();
    // Stores have the data before the offset, which moves the offset and the pointer one place on.
    const uint32_t offsetAt = isLoad ? 2 : 3;
    // The format in memory comes from the pointer. For the half forms it differs from that of the
    // value, hence the conversions on load and store.
    const uint32_t format = formatOf(*module_.typeOf(in[offsetAt + 1]).element);
    // The aligned forms come last in the numbering and step by a power of two: at offset 2, three
    // halves lie at 2 * 4 * 2 = 16 bytes, in the packed form at 2 * 3 * 2 = 12.
    const uint32_t stride = (which >= Vloada_halfn ? std::bit_ceil(count) : count);
    const Address start = address(in[offsetAt + 1]);
    const Address place = indexed(start, value(in[offsetAt]), stride * widthOf(format) / 8);
    if (isLoad) return code_.convert(formatOf(in), load(place, format, count));
    // Only the forms with an explicit rounding mode have a sixth operand; the others round to
    // nearest even.
    const uint32_t mode = in.operands.size() > 5 ? in[5] : +spv::FPRoundingModeRTE;
    store(place, code_.convert(format, data, {.rounding = roundingOf(mode)}));
    return Value{};
}

std::optional<Value> Translator::atomic(const Instruction& in) {
    const auto found = kAtomics.find(in.opcode);
    if (found == kAtomics.end()) return std::nullopt;
    if (module_.type(in.type).width != 32) notTranslated("an atomic operation on 64 bits");
    // Pointer, scope and semantics make three operands, which is all that increment and decrement
    // have. In the others the last operand is the value.
    Value operand = in.operands.size() > 3 ? Value{} : constant(1);
    if (in.operands.size() > 3) operand = value(in.operands.back());
    // The last operand of a compare-exchange is the comparator, so the operand holds the
    // comparator first and the new value second.
    if (in.opcode == spv::OpAtomicCompareExchange) operand += value(in[4]);
    const Value old = code_.temps(integerFormat(32, found->second.isSigned), 1);
    // A LOAD of the address right before it would be taken for a part of it.
    code_.write(found->second.opcode, old, code_.copy(value(in[0])), operand.as(old.format));
    return old;
}

}  // namespace frontend::opencl
