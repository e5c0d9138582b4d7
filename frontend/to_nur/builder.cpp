/*
 * Writes small values into the operands and instructions of a shader under construction. A Value
 * describes an immediate, a constant or part of a symbol; read() puts it into an operand, and
 * add() makes an instruction, then reads its destination and sources into it. The larger
 * operations build on add() and usually leave their result in a new variable. The position, line,
 * column and precision are shared state: a caller sets them first, and they hold for what is made
 * afterwards. Library calls that return an error code pass through check(), which throws.
 */
#include "to_nur/builder.h"

#include <algorithm>
#include <bit>

namespace frontend {
namespace {

// The id is tested first because ids from NUR_TYPE_BUILTIN_COUNT on have no entry in the table.
// The comparison relies on scalars and vectors being numbered no higher than NUR_TYPEKIND_VECTOR.
bool isScalarOrVector(uint32_t typeId) {
    return typeId < NUR_TYPE_BUILTIN_COUNT &&
           NUR_Shader_GetBuiltInTypes(typeId)->kind <= NUR_TYPEKIND_VECTOR;
}

// Types without channels of their own, such as structs, get all four, so that an operand on them
// leaves nothing out.
uint32_t wholeSwizzle(uint32_t typeId) {
    const bool hasChannels =
        isScalarOrVector(typeId) || (typeId >= NUR_TYPE_MAT2 && typeId <= NUR_TYPE_HMAT4X3);
    return hasChannels ? NUR_TypeId_Conv2Swizzle(typeId) : uint32_t{NUR_SWIZZLE_XYZW};
}

}  // namespace

void check(TZC_ERR err) {
    if (err)
        throw Error(Error::Library, "the shader could not be built: error " + std::to_string(err));
}

uint32_t vectorOf(uint32_t scalarTypeId, uint32_t count) {
    return NUR_TypeId_ComposeNonOpaqueType(scalarTypeId, count, 1);
}
// An id outside the built-in table gives 0 and no error, here and in countOf().
uint32_t scalarOf(uint32_t typeId) {
    return typeId < NUR_TYPE_BUILTIN_COUNT ? NUR_Shader_GetBuiltInTypes(typeId)->componentTypeId
                                           : 0;
}
uint32_t countOf(uint32_t typeId) {
    return typeId < NUR_TYPE_BUILTIN_COUNT ? NUR_Shader_GetBuiltInTypes(typeId)->componentCount : 0;
}

// A half becomes a 16-bit integer, so its bits can be handled as one. Whatever is not listed,
// float and bool included, counts as 32 bits wide.
uint32_t withSign(uint32_t scalarTypeId, bool isSigned) {
    switch (scalarTypeId) {
        case NUR_TYPE_HALF:
        case NUR_TYPE_SHORT:
        case NUR_TYPE_USHORT:
            return isSigned ? NUR_TYPE_SHORT : NUR_TYPE_USHORT;
        case NUR_TYPE_CHAR:
        case NUR_TYPE_UCHAR:
            return isSigned ? NUR_TYPE_CHAR : NUR_TYPE_UCHAR;
        default:
            return isSigned ? NUR_TYPE_INT : NUR_TYPE_UINT;
    }
}

bool isNarrow(uint32_t typeId) {
    const uint32_t scalar = scalarOf(typeId);
    return scalar == NUR_TYPE_HALF || scalar == NUR_TYPE_SHORT || scalar == NUR_TYPE_USHORT ||
           scalar == NUR_TYPE_CHAR || scalar == NUR_TYPE_UCHAR;
}

uint32_t widenedType(uint32_t typeId) {
    // Matrices come first, since the path below would rebuild them as plain vectors. The
    // subtraction needs both ranges to list the same shapes in the same order: the third half
    // matrix becomes the third full one.
    if (typeId >= NUR_TYPE_HMAT2 && typeId <= NUR_TYPE_HMAT4X3)
        return typeId - NUR_TYPE_HMAT2 + NUR_TYPE_MAT2;
    const uint32_t scalar = scalarOf(typeId);
    if (!isNarrow(typeId)) return typeId;
    // The sign survives: three shorts become three ints, three uchars become three uints.
    return vectorOf(scalar == NUR_TYPE_HALF                               ? NUR_TYPE_FLOAT
                    : scalar == NUR_TYPE_SHORT || scalar == NUR_TYPE_CHAR ? NUR_TYPE_INT
                                                                          : NUR_TYPE_UINT,
                    countOf(typeId));
}

// ---- values

Value::Value(const NUR_Symbol* whole)
    : kind(Symbol), typeId(whole->typeId), swizzle(wholeSwizzle(typeId)), symbol(whole) {}

// The float is kept bit for bit, so 1.0f is stored as 0x3F800000.
Value::Value(float number) : Value(NUR_TYPE_FLOAT, std::bit_cast<uint32_t>(number)) {}

// Picks from the swizzle that is already there, so selections can be chained. The length must be
// at least 1.
Value Value::components(uint32_t first, uint32_t length) const {
    Value value = *this;
    value.typeId = vectorOf(scalarOf(typeId), length);
    for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
        // Channels past the length repeat the last one. From xyzw, components(1, 2) reads 1, 2, 2,
        // 2 and gives yzzz. As a destination this names only y and z, and add() takes its write
        // mask from exactly that.
        const uint32_t from = std::min(first + std::min(i, length - 1), 3u);
        value.swizzle = nurSwizzleSetChannel(value.swizzle, i, nurSwizzleChannel(swizzle, from));
    }
    return value;
}

Value Value::as(uint32_t scalarTypeId) const {
    Value value = *this;
    value.typeId = vectorOf(scalarTypeId, count());
    return value;
}

// Offsets add up, so a part of a part works. The swizzle starts afresh from the new type, so
// components chosen earlier are lost: take the part first and the components after it.
Value Value::part(uint32_t registers, uint32_t partTypeId) const {
    Value value = *this;
    value.typeId = partTypeId;
    value.swizzle = wholeSwizzle(partTypeId);
    value.offset += registers;
    return value;
}

// ---- symbols

NUR_Type* Builder::type(uint32_t typeId) const {
    return static_cast<NUR_Type*>(NUR_GetSymFromId(&shader_->typeTable, typeId));
}
NUR_Symbol* Builder::symbol(uint32_t symbolId) const {
    return static_cast<NUR_Symbol*>(NUR_GetSymFromId(&shader_->symbalTable, symbolId));
}
uint32_t Builder::text(const std::string& text) const {
    uint32_t id;
    check(NUR_Shader_AddString(shader_, text.c_str(), &id));
    return id;
}

std::string Builder::uniqueName(std::string wanted) {
    constexpr size_t kMaxLength = 200;
    // Without a parenthesis find() gives npos, the largest size_t, which never wins the minimum.
    // So "shade(vf4;" is cut to "shade".
    wanted.resize(std::min({wanted.size(), wanted.find('('), kMaxLength}));
    std::ranges::replace(wanted, '.', '_');
    // With '#' gone from wanted names, none of them can equal a numbered name made below.
    std::ranges::replace(wanted, '#', '_');
    if (!wanted.empty() && names_.insert(wanted).second) return wanted;
    // The counter alone makes these unique, so they need no entry in names_. An empty name gets
    // here too and becomes "#" and a number.
    return wanted + "#" + std::to_string(nextNumber_++);
}

uint32_t Builder::precisionOf(uint32_t typeId) const {
    return scalarOf(typeId) == NUR_TYPE_BOOL ? uint32_t{NUR_PRECISION_MEDIUM} : precision;
}

NUR_Symbol* Builder::addSymbol(uint32_t kind, const std::string& name, uint32_t typeId,
                               uint32_t storageClass, uint32_t flags) {
    uint32_t id;
    check(
        NUR_Shader_AddSymbolWithName(shader_, kind, name.c_str(), type(typeId), storageClass, &id));
    NUR_Symbol* added = symbol(id);
    NUR_Symbol_SetFlag(added, flags | NUR_SYMFLAG_ENABLED);
    nurSymbolSetPrecision(added, precisionOf(typeId));
    return added;
}

// Of the shader, not of a function: only these can be an index.
Value Builder::variable(uint32_t typeId, const std::string& name) {
    return addSymbol(NUR_SYM_VARIABLE, uniqueName(name), typeId, NUR_STORAGE_GLOBAL,
                     NUR_SYMFLAG_NEEDS_EXPANSION);
}

// The end is exclusive: 3 registers from 10 on give 10 and 13. The cast is needed because a Value
// only holds its symbol as const.
uint32_t Builder::reserveRegisters(const NUR_Symbol* variable, uint32_t count) {
    auto* reserved = const_cast<NUR_Symbol*>(variable);
    reserved->firstVirReg = NUR_Shader_AllocVirRegs(shader_, count);
    reserved->endVirReg = reserved->firstVirReg + count;
    return reserved->firstVirReg;
}

Value Builder::constant(uint32_t typeId, std::span<const uint32_t> words) {
    // Components for which no word is given stay zero. There must be no more words than the array
    // holds.
    NUR_Const constant = {};
    std::ranges::copy(words, constant.value.u32);
    Value value;
    value.kind = Value::Constant;
    check(NUR_Shader_AddConstant(shader_, typeId, &constant.value, &value.bits));
    // Called with no registers, part() only fills in the type and the whole swizzle.
    return value.part(0, typeId);
}

// ---- instructions

void Builder::read(NUR_Operand* source, const Value& value) const {
    switch (value.kind) {
        // Leaves the operand as it was made, swizzle included. compare() counts on this when it is
        // given no second value.
        case Value::Undefined:
            return;
        case Value::Immediate:
            NUR_Operand_SetImmediate(source, scalarOf(value.typeId), value.bits);
            break;
        case Value::Constant:
            NUR_Operand_SetConst(source, value.typeId, value.bits);
            break;
        case Value::Symbol:
            NUR_Operand_SetSymbolWithType(source, position.function, value.symbol->id,
                                          value.typeId);
            // An index holds the whole distance in its x, so the offset is not looked at when
            // there is one.
            if (value.index) {
                NUR_Operand_SetRelIndexing(source, value.index->id);
                nurOperandSetIndexMode(source, NUR_INDEX_X);
            } else if (value.offset) {
                NUR_Operand_SetRelIndexingImmed(source, static_cast<int32_t>(value.offset));
            }
            break;
    }
    NUR_Operand_SetSwizzle(source, value.swizzle);
}

NUR_Operand* Builder::newOperand(const Value& value) const {
    NUR_Operand* operand;
    check(NUR_Function_NewOperand(position.function, &operand));
    read(operand, value);
    return operand;
}

NUR_Inst* Builder::add(uint32_t opcode, const Value& dest, Values sources, uint32_t condition) {
    NUR_Inst* inst;
    // Inserting leaves position.before as it is, so several instructions in a row keep the order
    // in which they were added.
    check(position.before
              ? NUR_Function_AddInstructionBefore(position.function, opcode, dest.typeId,
                                                  position.before, true, &inst)
              : NUR_Function_AddInstruction(position.function, opcode, dest.typeId, &inst));
    nurInstSetCondition(inst, condition);
    nurInstSetSourceLocation(inst, 0, line, column);
    // Jumps, labels and calls pass no destination and fill in the operand themselves afterwards.
    if (dest) {
        read(inst->dest, dest);
        NUR_Operand_SetEnable(inst->dest,
                              NUR_Swizzle_GetUsedChannels(NUR_ENABLE_XYZW, dest.swizzle));
    }
    // Sources fill the slots from the first on, so there must be no more of them than the opcode
    // has.
    NUR_Operand** source = inst->src;
    for (const Value& value : sources) read(*source++, value);
    return inst;
}

Value Builder::op(uint32_t opcode, uint32_t typeId, Values sources, uint32_t condition) {
    const Value result = variable(typeId);
    add(opcode, result, sources, condition);
    return result;
}

Value Builder::convert(uint32_t typeId, const Value& value) {
    const NUR_BuiltinTypeInfo& to = *NUR_Shader_GetBuiltInTypes(typeId);
    // The type is looked up without a range check, so it has to be a built-in one.
    if (to.kind != NUR_TYPEKIND_MATRIX) return op(NUR_OP_CONVERT, typeId, {value});
    const Value result = variable(typeId);
    const uint32_t column = vectorOf(to.componentTypeId, to.componentCount),
                   from = vectorOf(scalarOf(value.typeId), to.componentCount);
    // A matrix takes one conversion for each register. With a regCount of 3 and four components,
    // registers 0 to 2 are each converted as a vector of four.
    for (uint32_t i = 0; i < to.regCount; ++i)
        add(NUR_OP_CONVERT, result.part(i, column), {value.part(i, from)});
    return result;
}

void Builder::move(const Value& dest, const Value& value) {
    Value placed = value;
    // Moves the channels of the value to where the destination writes. If that is zw, the first
    // component of the value has to be read in z and the second in w; unshifted, z and w would get
    // its third and fourth.
    placed.swizzle = NUR_Swizzle_SwizzleWShiftEnable(
        value.swizzle, NUR_Swizzle_GetUsedChannels(NUR_ENABLE_XYZW, dest.swizzle));
    add(NUR_OP_MOV, dest, {placed});
}

Value Builder::compare(uint32_t condition, const Value& a, const Value& b) {
    const Value result = op(NUR_OP_COMPARE, vectorOf(NUR_TYPE_BOOL, std::max(a.count(), b.count())),
                            {a, b}, condition);
    // The comparison leaves a mask for each component, not a number. This turns it into 1 or 0 in
    // the same variable, since others, such as conditional branches, compare a bool with 0.
    add(NUR_OP_CSELECT, result, {result, {NUR_TYPE_BOOL, 1}, {NUR_TYPE_BOOL, 0}}, NUR_COND_SELMSB);
    return result;
}

Value Builder::select(const Value& condition, const Value& yes, const Value& no, uint32_t typeId) {
    return op(NUR_OP_CSELECT, typeId, {condition, yes, no}, NUR_COND_NZ);
}

// A list of any length hangs on one operand, which is how calls and intrinsics take more arguments
// than an instruction has sources.
void Builder::setArguments(NUR_Operand* list, std::span<const Value> arguments) const {
    NUR_Parameters* parameters;
    check(NUR_Function_NewParameters(position.function, static_cast<uint32_t>(arguments.size()),
                                     &parameters));
    for (size_t i = 0; i < arguments.size(); ++i) read(parameters->args[i], arguments[i]);
    NUR_Operand_SetParameters(list, parameters);
}

Value Builder::intrinsic(uint32_t kind, uint32_t typeId, std::span<const Value> arguments) {
    const Value result = variable(typeId);
    // Added without sources, because its two are no plain values: the kind, then the argument
    // list.
    NUR_Inst* inst = add(NUR_OP_INTRINSIC, result);
    NUR_Operand_SetIntrinsic(inst->src[0], kind);
    setArguments(inst->src[1], arguments);
    return result;
}

void Builder::call(NUR_Function* callee, std::span<const Value> arguments) {
    // The arguments go into an instruction of their own in front of the call, and both name the
    // callee. Variables for results are in this list as well.
    NUR_Inst* parm = add(NUR_OP_PARM, {});
    NUR_Operand_SetFunction(parm->dest, callee);
    setArguments(parm->src[0], arguments);
    NUR_Operand_SetFunction(add(NUR_OP_CALL, {})->dest, callee);
}

NUR_Label* Builder::newLabel(const std::string& name) {
    uint32_t id;
    check(NUR_Function_AddLabel(position.function, name.c_str(), &id));
    return static_cast<NUR_Label*>(NUR_GetSymFromId(&position.function->labelTable, id));
}

// Jumps may name the label before it is placed; only here does it learn its instruction.
NUR_Inst* Builder::place(NUR_Label* label) {
    NUR_Inst* inst = add(NUR_OP_LABEL, {});
    NUR_Operand_SetLabel(inst->dest, label);
    nurLabelSetDefinition(label, inst);
    return inst;
}

void Builder::addJump(uint32_t opcode, NUR_Label* label, Values sources, uint32_t condition) {
    NUR_Inst* inst = add(opcode, {}, sources, condition);
    NUR_Operand_SetLabel(inst->dest, label);
    NUR_Link* link;
    check(NUR_Function_NewLink(position.function, &link));
    link->reference = inst;
    // The label keeps a list of the jumps that lead to it. A jump missing there would be unknown
    // to whoever looks for the predecessors of the block.
    NUR_Link_AddLink(&label->referrers, link);
}

}  // namespace frontend
