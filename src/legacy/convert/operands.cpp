// The analyses look at the symbol of an operand and not at its constant offset, so an offset picks
// the register, or the leaf of a structure, that it comes to.
#include "legacy/convert/operands.h"

#include <bit>

#include "legacy/shader/refusal.h"
#include "legacy/shader/temps.h"
#include "lower/operands.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"

namespace tzc::convert {
namespace {

// Indexed by the rounding field of an instruction, so that field must stay below 8. The last three
// places have no entry of their own and hold zero.
constexpr uint8_t kRoundings[8] = {NUR_ROUND_NONE, NUR_ROUND_RTZ, NUR_ROUND_RTE, NUR_ROUND_RTP,
                                   NUR_ROUND_RTN};

// By a rule of operands.h, or the rule itself where that is a number.
uint32_t _tzcConv_GetSourceComponentCount(const NUR_Shader* nur, const NUR_Symbol* symbol, int rule,
                                          uint32_t enable, uint32_t swizzle) {
    // What the swizzle reads comes before what the target enables: xxxx counts as 1 even under an
    // enable of xyz. With xyzw the same enable gives 3, and an enable of nothing gives the full 4.
    if (rule == kByEnable) {
        if (std::has_single_bit(sl::componentsRead(swizzle))) return 1;
        return enable ? std::popcount(enable) : 4;
    }
    if (rule != kBySymbol) return rule;
    // A temp that no variable owns has no declared width to go by, so it counts as a full
    // register.
    if (symbol->kind == NUR_SYM_VIRREG && symbol->variableId == NUR_NONE) return 4;
    // An array is measured by its element. What is no builtin type even then, such as a structure,
    // counts as 4.
    const uint32_t typeId = elementType(nur, symbol->typeId);
    return isBuiltinType(typeId) ? builtinType(typeId).componentsPerReg : 4;
}

// Only its variable says that a register is packed.
void _tzcConv_AdjustOperandTypeToSymbol(NUR_Operand* operand, const NUR_Symbol* variable) {
    const NUR_BuiltinTypeInfo& declared = typeInfo(variable->typeId);
    const bool isSameClass = isIntOrBool(operand) ? declared.flags & NUR_BUILTIN_INTEGER_OR_BOOL
                                                  : declared.flags & NUR_BUILTIN_FLOAT;
    // The instruction's format decides between integer and float, and the variable may only add
    // that the register is packed. So a float operand on a packed integer variable keeps the type
    // it has.
    if (isSameClass && declared.flags & NUR_BUILTIN_PACKED && !isPacked(operand))
        operand->typeId = _tzcConv_GetRegisterType(variable->typeId);
}

// Changes only operands on a virtual register that belongs to a variable. Uniforms, inputs with
// symbols of their own and free temps keep the type that came from the format.
void adjustToVariable(NUR_Operand* operand) {
    if (operand->kind != NUR_OPND_SYMBOL || operand->symbol->kind != NUR_SYM_VIRREG) return;
    if (const NUR_Symbol* variable = variableOf(operand->symbol))
        _tzcConv_AdjustOperandTypeToSymbol(operand, variable);
}

// Works the modifiers into the bits, since source() returns a constant before it gets to its own
// handling of absolute and negate.
Value constantOf(const Conversion& c, const sl::Source& source) {
    const uint32_t typeId = c.typeOf(source.format, 1);
    uint64_t bits = source.longBits();
    if (sl::isFloat(source.format)) {
        // The sign is cleared first and flipped afterwards, so both modifiers together give -|x|:
        // 0xC0000000, which is -2.0, becomes 0x40000000 and then 0xC0000000 again.
        constexpr uint32_t kSign = 0x80000000;
        if (source.absolute) bits &= ~kSign;
        if (source.negate) bits ^= kSign;
    } else {
        const bool isLong = sl::isLong(source.format);
        // The sign sits in bit 63 of a long and in bit 31 of anything shorter. An unsigned value
        // never counts as negative, so absolute leaves it as it is.
        const bool isNegative = sl::isSigned(source.format) && bits >> (isLong ? 63 : 31) & 1;
        // Two negations cancel out, hence the comparison. With both modifiers -5 stays -5, as true
        // equals true, while 5 becomes -5.
        if ((source.absolute && isNegative) != source.negate) bits = -bits;
    }
    NUR_Operand operand = Value::immediate(typeId, static_cast<uint32_t>(bits)).operand();
    // Negating a short value also fills the upper half of the 64 bits. That half is dropped here
    // unless the format is a long one.
    if (sl::isLong(source.format)) operand.immediateHigh = bits >> 32;
    return &operand;  // which the Value copies, here and below
}

}  // namespace

// Gives the element type for an array, and NUR_TYPE_UNKNOWN for a temp that has no register yet or
// whose register belongs to no variable.
uint32_t declaredTypeOf(const Conversion& c, uint32_t temp) {
    const NUR_Symbol* reg = symbolIn(c.registers, temp);
    const NUR_Symbol* variable = reg ? variableOf(reg) : nullptr;
    return variable ? elementType(c.nur, variable->typeId) : NUR_TYPE_UNKNOWN + 0u;
}

// Only the first failure of an instruction is told.
Value Operands::fail(const char* what, uint32_t number) {
    // Checking TZC_OK asks whether the emitter is still without an error. The message is only made
    // if it is.
    if (code_.check(TZC_OK))
        code_.check(TZC_REFUSE(TZC_ERR_FAILURE,
                               "an operand in the %s shader names the %s %u, which is not there",
                               sl::stageName(c_.shader), what, number));
    // The error itself stays in code_. The empty value lets the callers go on without a test of
    // their own, until source() sees that there is no symbol.
    return {};
}

// The type with four components matters for a temp that nothing has named before. A register that
// exists already has its type from whoever named it first.
Value Operands::inRegister(uint32_t temp, uint32_t format, uint32_t precision) {
    NUR_Symbol* reg;
    if (!code_.check(_tzcConv_GetTempVirReg(c_, temp, c_.typeOf(format, 4),
                                            translatePrecision(precision), &reg)))
        return {};
    return reg;
}

// An operand has a field for the low bits of the offset, and its constant index for the rest.
Value Operands::inSymbol(const NUR_Symbol* symbol, uint32_t offset) {
    // An empty symbol comes from a failed lookup in the caller and is passed on as an empty value.
    if (!symbol) return {};
    // If the mask were 3, an offset of 6 would be split into sub-index 2 and element 4. The two
    // parts always add up to the offset.
    const uint32_t low = offset & ztSL_LOW_OFFSET_MASK;
    const Value value = Value(symbol).withSubIndex(low);
    return offset == low ? value : value.element(offset - low);
}

// An operand names a uniform by its index, while the tables go by position in the shader. The
// offset may then move the position on to another leaf.
Value Operands::inUniform(const sl::Source& source) {
    int32_t position = sl::uniformPosition(c_.shader, source.number());
    if (!symbolIn(c_.uniforms, position)) return fail("uniform", source.number());
    const ztUNIFORM* uniform = c_.shader->uniforms[position];
    int32_t offset = source.offset();
    if (source.isIndexed()) {
        // The index may run on through the leaves behind this one. All of them are marked as used
        // and in full length: what is not used gets no place, and the distances would be wrong.
        for (int32_t leaf = position; leaf <= c_.indexingEnds[position]; ++leaf) {
            // A leaf in the range may have no symbol, and that is no failure here. Only the leaf
            // that the operand itself names must have one.
            NUR_Symbol* symbol = symbolIn(c_.uniforms, leaf);
            if (!symbol) continue;
            // Nobody reads a sampler among values: it only takes up room.
            const bool isPassed = symbol->kind == NUR_SYM_SAMPLER && !sl::isSampler(uniform);
            symbol->flags |= isPassed ? NUR_UNIFLAG_IMPLICITLY_USED : NUR_UNIFLAG_USED;
            const NUR_Type* type = typeAt(c_.nur, symbol->typeId);
            // The whole length is set, as the value of the index is not known. Anything but an
            // array counts as one element.
            symbol->uniform->usedCount = type->kind == NUR_TYPEKIND_ARRAY ? arrayLengthOf(type) : 1;
        }
    } else if (uniform->parent != -1 && source.offset() >= sl::registerCountOf(uniform)) {
        // The offset leads to a later leaf of the structure.
        if (failed(ztSHADER_GetUniformIndexingRange(c_.shader, position, offset, nullptr, &position,
                                                    &offset))) {
            // The lookup replaces position and offset together, so that the offset counts from the
            // leaf it lands in. If it finds no such leaf, the operand is refused.
            if (code_.check(TZC_OK))
                code_.check(TZC_REFUSE(TZC_ERR_FAILURE,
                                       "the offset %u from '%s' in the %s shader leads out of the "
                                       "structures around it",
                                       source.offset(), uniform->name, sl::stageName(c_.shader)));
            return {};
        }
    }
    // Looked up again, because the position may now be that of a later leaf.
    NUR_Symbol* symbol = symbolIn(c_.uniforms, position);
    if (!symbol) return fail("uniform", source.number());
    symbol->flags |= NUR_UNIFLAG_USED;
    // Samplers and images have no registers: their elements are counted one by one.
    if (symbol->kind != NUR_SYM_UNIFORM && offset && !source.isIndexed())
        return Value(symbol).element(offset);
    // With an index the offset still counts from the leaf that was named, and the index is added
    // to it later by indexed().
    return inSymbol(symbol, offset);
}

Value Operands::inOutput(const sl::Source& source, bool staysWhole) {
    const NUR_Symbol* symbol = symbolIn(c_.outputs, source.number());
    if (!symbol) return fail("output", source.number());
    const ztOUTPUT* output = c_.shader->outputs[source.number()];
    // The elements of an output array are numbered one by one but share the array's symbol.
    // Element 2 of a type with 2 rows, read at offset 1, is therefore register 5 of that symbol.
    const uint32_t offset =
        source.offset() + (output ? output->arrayIndex * sl::typeInfoOf(output).rows : 0);
    // Where the output belongs to a vertex, the operand must keep naming the symbol, with the
    // offset on it. Elsewhere it can name the exact register.
    if (staysWhole || symbol->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX)
        return inSymbol(symbol, offset);
    // Registers have the numbers of the temps, so the sum can be looked up like a temp.
    return inRegister(symbol->firstVirReg + offset, source.format, source.precision);
}

// A sampler by its number. That is known, or it lies in the index register: then the operand names
// a symbol that stands for all samplers.
Value Operands::inSampler(const sl::Source& source) {
    if (!source.isIndexed()) {
        // Looks for the sampler uniform whose range of physical numbers holds the wanted one. With
        // physical 2 and length 4, sampler 5 is element 3.
        for (uint32_t position = 0; position < c_.uniforms.size(); ++position) {
            const ztUNIFORM* uniform = c_.shader->uniforms[position];
            if (!uniform || !sl::isSampler(uniform)) continue;
            // The subtraction is unsigned, so a number below the start wraps round to a huge one.
            // The single comparison that follows thus rejects both sides of the range.
            const uint32_t element = source.samplerNumber() - uniform->physical;
            if (element >= static_cast<uint32_t>(std::max(uniform->arrayLength, 1))) continue;
            // The right uniform is found but was given no symbol, so looking further is pointless
            // and the operand fails.
            if (!c_.uniforms[position]) break;
            c_.uniforms[position]->flags |= NUR_UNIFLAG_USED;
            const Value sampler = c_.uniforms[position];
            return element ? sampler.element(element) : sampler;
        }
        return fail("sampler", source.samplerNumber());
    }
    uint32_t nameId;
    if (!code_.check(NUR_Shader_AddString(c_.nur, "#BaseSamplerSym", &nameId))) return {};
    // The shader has one such symbol for all its indexed samplers. The first of them creates it,
    // and later ones find it by its name.
    NUR_Symbol* base = NUR_Shader_FindSymbolByNameId(c_.nur, NUR_SYM_SAMPLER, nameId);
    if (!base) {
        if (!code_.check(addSymbol(c_.nur, NUR_SYM_SAMPLER, nameId, NUR_TYPE_KEX_GENERIC_GL_SAMPLER,
                                   NUR_UNIFORM_PLAIN, &base))) {
            return {};
        }
        base->qualifier = NUR_QUALIFIER_CONST;
        base->addressSpace = NUR_ADDRSPACE_CONSTANT;
        base->precision = NUR_PRECISION_ANY;
        base->flags |= NUR_SYMFLAG_COMPILER_GEN;
        c_.nur->baseSamplerId = base->id;
    }
    NUR_Operand operand = Value(base).operand();
    // This gives the operand the kind by which source() knows that the type must come from the
    // index register.
    NUR_Operand_SetSamplerIndexing(&operand, c_.nur, base);
    return &operand;
}

// Finds only what the operand lies on. Index, modifiers, swizzle and type are added by source(),
// in that order.
Value Operands::place(const ztSL_INSTRUCTION& inst, const sl::Source& source) {
    switch (source.kind) {
        case ztSL_KIND_TEMP:
            return inRegister(source.number() + source.offset(), source.format, source.precision);
        case ztSL_KIND_ATTRIBUTE: {
            const NUR_Symbol* input = symbolIn(c_.attributes, source.number());
            if (!input) return fail("input", source.number());
            // Reading a single input of this kind marks the shader as a whole.
            if (isOfSample(input)) c_.nur->flags |= NUR_SHADERFLAG_SAMPLE_RATE;
            return inSymbol(input, source.offset());
        }
        case ztSL_KIND_UNIFORM:
            return inUniform(source);
        case ztSL_KIND_OUTPUT:
            return inOutput(source, inst.opcode == ztSL_ATTR_LD);
        case ztSL_KIND_SAMPLER:
            return inSampler(source);
        default:
            return fail("ztSL_KIND", source.kind);
    }
}

Value Operands::indexed(const Value& value, uint32_t indexMode, uint32_t indexReg) {
    if (indexMode == ztSL_NOT_INDEXED) return value;
    if (indexMode > ztSL_INDEXED_W || indexReg > sl::kLastIndexRegister)
        return fail("index in temp", indexReg);
    // The index asks for an integer, but a register that exists keeps the type it was given by
    // what writes it.
    const Value index = inRegister(indexReg, ztSL_INT, ztPRECISION_ANY);
    // The mode picks one component, which is then used for all four: ztSL_INDEXED_X gives xxxx.
    return value.indexedBy(index.withSwizzle(sl::replicate(indexMode - ztSL_INDEXED_X)));
}

uint32_t Operands::typeFor(const ztSL_INSTRUCTION& inst, uint32_t format, uint32_t count,
                           uint32_t packedCount) const {
    // Memory has real halves, and so has the conversion of what comes from there or goes there.
    const bool isMemory = inst.opcode == ztSL_LOAD || inst.opcode == ztSL_STORE ||
                          inst.opcode == ztSL_STORE1 || inst.opcode == ztSL_CONV;
    // A packed count takes the place of the plain one even if packed types are off. It then gives
    // an ordinary vector of that many components.
    return _tzcConv_GetTypeFromFormat(format, packedCount ? packedCount : count,
                                      packedCount && c_.countsArePacked,
                                      c_.halfAsFloat && !isMemory);
}

// An empty value means either that the instruction has no such source or that it failed. Only the
// error in code_ tells these apart.
Value Operands::source(const ztSL_INSTRUCTION& inst, uint32_t which, int countRule) {
    const sl::Source source = sl::sourceOf(inst, which);
    if (source.kind == ztSL_KIND_NONE) return {};
    const uint32_t precision = translatePrecision(source.precision);
    if (source.isConstant()) {
        NUR_Operand operand = constantOf(c_, source).operand();
        operand.precision = precision;
        return &operand;
    }
    Value value = indexed(place(inst, source), source.indexMode, source.indexReg);
    const NUR_Symbol* symbol = value.symbol();
    if (!symbol) return {};
    // Absolute has to come before negate, so that both together mean -|x|.
    if (source.absolute) value = value.absolute();
    if (source.negate) value = value.negated();

    NUR_Operand operand = value.withSwizzle(source.swizzle).operand();
    // A default precision says nothing of its own, so the operand keeps the one it got from its
    // symbol.
    if (precision != NUR_PRECISION_DEFAULT) operand.precision = precision;
    if (source.isIndexed()) operand.componentOffset = source.frontEndBits;  // only carried along
    if (operand.kind == NUR_OPND_SAMPLER_INDEXING) {
        const uint32_t declared = declaredTypeOf(c_, source.indexReg);
        const bool isSampler = typeInfo(declared).kind == NUR_TYPEKIND_SAMPLER;
        // If the index register is declared as a sampler, its type says more than the generic one
        // of the base symbol, which is the fallback.
        operand.typeId = isSampler ? declared : symbol->typeId;
        // The register is sure to exist, since indexed() has just asked for it.
        operand.precision = c_.registers[source.indexReg]->precision;
    } else if (hasUniform(symbol) && symbol->kind != NUR_SYM_UNIFORM) {
        // Samplers and images take their declared type, as the format describes values and not the
        // object.
        operand.typeId = elementType(c_.nur, symbol->typeId);
    } else {
        const uint32_t count = _tzcConv_GetSourceComponentCount(c_.nur, symbol, countRule,
                                                                inst.target.enable, source.swizzle);
        // A vertex and, outside kernels, the place of a texel are told in integers, whatever their
        // format says.
        const bool isPlace =
            which && (sl::namesVertex(inst) ||
                      (sl::hasFlag(inst, sl::kImageAccess) && c_.shader->type != ztSHADER_TYPE_CL));
        const uint32_t format =
            isPlace && sl::isFloat(source.format) ? ztSL_INT + 0u : source.format;
        operand.typeId = typeFor(inst, format, count, source.packedCount);
        adjustToVariable(&operand);
    }
    return &operand;
}

Dest Operands::dest(const ztSL_INSTRUCTION& inst) {
    const sl::Target target = sl::targetOf(inst);
    // An offset leads to another register. But a vertex has registers of its own, so there it stays
    // on the operand.
    const bool isOfVertex = inst.opcode == ztSL_ATTR_ST;
    // With t4 and an offset of 2 the target is register 6. For ztSL_ATTR_ST it is register 4, and
    // the 2 goes onto the operand below.
    const uint32_t temp = target.number() + (isOfVertex ? 0 : target.offset());
    const Value reg = inRegister(temp, target.format, target.precision);
    const Value value = indexed(inSymbol(reg.symbol(), isOfVertex ? target.offset() : 0),
                                target.indexMode, target.indexReg);

    NUR_Operand operand = Dest(value).only(target.enable).operand();
    // Counts the components that are written, not how far they reach: an enable of x and z gives
    // 2, although the register itself must be 3 wide.
    operand.typeId =
        typeFor(inst, target.format, std::popcount(uint32_t{target.enable}), target.packedCount);
    operand.precision = translatePrecision(target.precision);
    operand.rounding = kRoundings[inst.rounding];
    // Saturation is taken over for float targets, and for integer ones only in a conversion. A
    // target that is merely named receives no value to clamp.
    const bool saturates = inst.saturate && sl::roleOf(inst) != sl::Role::Named &&
                           (sl::isFloat(target.format) || inst.opcode == ztSL_CONV);
    operand.modifier = saturates ? NUR_DSTMOD_SAT : NUR_DSTMOD_NONE;
    // A named target is not written, so it keeps the type of its format whatever its variable
    // says.
    if (sl::roleOf(inst) != sl::Role::Named) adjustToVariable(&operand);
    return &operand;
}

}  // namespace tzc::convert
