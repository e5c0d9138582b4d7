// NUR operands as those of ztSL, which has no vector constants, no negative offsets, and no way to
// say how an index register is to be read. What an operand cannot say, instructions before it do:
//
//     ADD  r, table[i - 1], {2, 3}      ADD  t1, i, -1
//                                       MOV  t2.x, 2
//                                       MOV  t2.y, 3
//                                       ADD  r, table[t1], t2
//
// So each function that makes an operand may write instructions first, with
// _tzcConvBack_AddOpcode() and _tzcConvBack_NewTemp(). Behind these two they stand in this order,
// and call each other so:
//
//     _tzcConvBack_AddSource()              any source
//       inSymbol()                          a value in a register or uniform
//         _tzcConvBack_GetIndexRegister()   its index, which may be any source itself
//         placed()                          the operand with its offset and index
//           servesAsIndex()                 whether the index register needs no copy
//       immediate(), inConstant()           numbers
//     target()                              a result: uses the index and placed() as well
//     sampler(), writeSamplerNumber()       a sampler, and the number that stands for one
//
// Which register and channels a value has is the business of places.cpp.
#include <bit>

#include "config/chip.h"
#include "legacy/convert/back/back.h"
#include "legacy/shader/temps.h"
#include "lower/operands.h"
#include "nur/symbol/reg_symbol.h"

namespace tzc::convert {
namespace {

// Indexed by format.
constexpr uint8_t kComponentTypes[] = {
    NUR_TYPE_FLOAT, NUR_TYPE_INT,    NUR_TYPE_BOOL,    NUR_TYPE_UINT,
    NUR_TYPE_CHAR,  NUR_TYPE_UCHAR,  NUR_TYPE_SHORT,   NUR_TYPE_USHORT,
    NUR_TYPE_INT64, NUR_TYPE_UINT64, NUR_TYPE_SNORM8,  NUR_TYPE_UNORM8,
    NUR_TYPE_HALF,  NUR_TYPE_DOUBLE, NUR_TYPE_SNORM16, NUR_TYPE_UNORM16,
};

constexpr uint8_t kRoundings[8] = {ztSL_ROUND_DEFAULT, ztSL_ROUND_RTNE, ztSL_ROUND_RTZ,
                                   ztSL_ROUND_RTP, ztSL_ROUND_RTN};

uint32_t precisionOf(const NUR_Operand* operand) {
    return translatePrecision(NUR_Operand_GetPrecision(operand));
}

sl::Source countIn(uint32_t format, int32_t count) {
    return sl::isFloat(format) ? sl::constant(static_cast<float>(count)) : sl::constant(count);
}

sl::Target scalar(uint32_t format) {
    return sl::target(/*temp=*/0, ztSL_ENABLE_X, format);
}

uint64_t modified(uint64_t bits, uint32_t format, const sl::Source& modifiers) {
    if (sl::isFloat(format)) {
        constexpr uint32_t kSign = 0x80000000;
        if (modifiers.absolute) bits &= ~kSign;
        return modifiers.negate ? bits ^ kSign : bits;
    }
    const bool isNegative = sl::isSigned(format) && bits >> (sl::isLong(format) ? 63 : 31) & 1;
    return (modifiers.absolute && isNegative) != modifiers.negate ? -bits : bits;
}

sl::Source withModifiers(sl::Source source, const NUR_Operand* operand) {
    source.absolute = (operand->modifier & NUR_SRCMOD_ABS) != 0;
    source.negate = operand->modifier & NUR_SRCMOD_NEG &&
                    !(source.absolute && operand->modifierOrder == NUR_MODORDER_NEG_FIRST);
    return source;
}

}  // namespace

ztSTATUS BackWriter::prepare() {
    tempCount = nur->isRegsAllocated ? nur->hwRegCount : NUR_Shader_GetVirRegCount(nur);
    if (!chipHas(TZC_HW_INTEGER)) samplerFormat_ = ztSL_FLOAT;
    findAttributes();
    if (!nur->isRegsAllocated) noteHowTempsAreWritten();
    return status;
}

void BackWriter::findAttributes() {
    for (uint32_t position = 0; position < shader->attributeCount; ++position) {
        const ztATTRIBUTE* attribute = shader->attributes[position];
        if (!attribute || sl::isIdInTemp(shader, attribute)) continue;
        IoNameRoom room;
        if (const NUR_Symbol* input =
                findVariable(nur, sl::builtinIdOf(attribute), nameInNur(shader, attribute, room)))
            checkErr(attributes_.set(input, position));
    }
}

void BackWriter::begin(const NUR_Inst* inst) {
    inst_ = inst;
    sharedTempsTaken_ = 0;
}

sl::Source BackWriter::_tzcConvBack_AddOpcode(uint32_t opcode, const sl::Target& target,
                                              const sl::Source& a, const sl::Source& b) {
    ztSL_INSTRUCTION inst = sl::instruction(opcode, target, a, b);
    if (inst_) inst.srcLoc = inst_->sourceLine << 16 | inst_->sourceColumn;
    checkErr(code.push(inst));
    return target.read();
}

sl::Target BackWriter::_tzcConvBack_NewTemp(const sl::Target& like, bool isOwn) {
    constexpr uint32_t kRegistersOfLong = 2;
    uint32_t number = tempCount;
    if (sl::isLong(like.format)) {
        tempCount += kRegistersOfLong;
    } else if (isOwn || !nur->isRegsAllocated) {
        ++tempCount;
    } else if (sharedTempsTaken_++ < sharedTemps_.size()) {
        number = sharedTemps_[sharedTempsTaken_ - 1];
    } else {
        checkErr(sharedTemps_.push(tempCount++));
    }
    return sl::target(number, like.enable, like.format, like.precision);
}

uint32_t BackWriter::_tzcConvBack_GetFormat(uint32_t typeId) {
    typeId = elementType(nur, typeId);
    if (!isBuiltinType(typeId)) return ztSL_UINT;  // an address
    const NUR_BuiltinTypeInfo& type = builtinType(typeId);
    if (type.kind == NUR_TYPEKIND_SAMPLER) return samplerFormat_;
    if (type.flags & NUR_BUILTIN_PACKED) refuse();
    const uint8_t* found = std::ranges::find(kComponentTypes, type.componentTypeId);
    return found == std::end(kComponentTypes) ? ztSL_FLOAT + 0u : found - kComponentTypes;
}

// ---- sources

sl::Source BackWriter::_tzcConvBack_AddSource(const NUR_Operand* operand,
                                              const NUR_Operand* index) {
    if (!operand || !isDefined(operand)) return {};
    if (operand->modifier & NUR_SRCMOD_X3 || (operand->leftShift && !namesSymbol(operand->kind)))
        refuse();
    switch (operand->kind) {
        case NUR_OPND_IMMEDIATE: {
            if (!isBuiltinType(operand->typeId)) check(ztSTATUS_UNBOUND_REFERENCE);
            const uint32_t format = _tzcConvBack_GetFormat(operand->typeId);
            const uint64_t bits = uint64_t{operand->immediateHigh} << 32 | operand->immediate;
            return immediate(modified(bits, format, withModifiers({}, operand)), format);
        }
        case NUR_OPND_CONST:
            return inConstant(operand);
        case NUR_OPND_SYMBOL:
        case NUR_OPND_VIRREG: {
            const sl::Source source = withModifiers(inSymbol(operand, index), operand);
            if (!operand->leftShift) return source;
            // Only the offset of a load or store is shifted, and that is a scalar.
            return _tzcConvBack_AddOpcode(ztSL_LSHIFT, _tzcConvBack_NewTemp(scalar(source.format)),
                                          source.x(), sl::constant(uint32_t{operand->leftShift}));
        }
        default:
            return refuse(), sl::Source{};
    }
}

sl::Source BackWriter::inSymbol(const NUR_Operand* operand, const NUR_Operand* index) {
    uint32_t number, row;
    const uint32_t kind = _tzcConvBack_GetSourceKind(operand, &number, &row);
    if (kind == ztSL_KIND_NONE) refuse();
    int32_t offset = constantOffsetOf(operand) + row;
    const sl::Source indexReg = _tzcConvBack_GetIndexRegister(operand, index, &offset);
    if (kind == ztSL_KIND_TEMP) {  // the next temp has the next number, and needs no offset
        number += offset;
        offset = 0;
        if (indexReg.kind) checkErr(indexedRegs.push(operand->symbol));
    }
    return placed(sl::makeSource(kind, number, _tzcConvBack_GetSwizzle(operand),
                                 _tzcConvBack_GetFormat(operand->typeId), precisionOf(operand)),
                  offset, indexReg);
}

// ---- the index of an operand

// The register that is added to the operand's place at run time. An index that is known is added to
// `*offset` instead. The operand may have an index of its own, and the instruction may give
// another:
//
//                                own    given    the index
//     MOV    r, table[i]         i      -        i
//     LDARR  r, table, j         -      j        j
//     LDARR  r, table, 2         -      2        none, and the offset grows by 2
//     LDARR  r, table[i], j      i      j        t, behind ADD t, i, j
//
// After register allocation LDARR and STARR are moves, and their index is the operand's own.
sl::Source BackWriter::_tzcConvBack_GetIndexRegister(const NUR_Operand* operand,
                                                     const NUR_Operand* index, int32_t* offset) {
    sl::Source own = {}, given = {};
    if (isIndexedByRegister(operand)) {
        NUR_Operand reg = {};
        reg.kind = NUR_OPND_SYMBOL;
        reg.symbol = symbolAt(nur, indexSymbolId(operand));
        if (!reg.symbol) return refuse(), own;
        reg.typeId = reg.symbol->typeId;
        // The mode names the channel in the register, also after allocation: `reg` needs no
        // hwChannel.
        reg.swizzle = sl::replicate(operand->indexMode - NUR_INDEX_X);
        own = inSymbol(&reg, nullptr);
    }
    if (index && isDefined(index)) given = _tzcConvBack_AddSource(index).x();
    if (given.isConstant()) {
        *offset += sl::isFloat(given.format)
                       ? static_cast<int16_t>(std::bit_cast<float>(given.bits()))
                       : static_cast<int32_t>(given.bits());
        return own;
    }
    if (!given.kind) return own;
    if (!own.kind) return given;
    for (sl::Source* part : {&own, &given})
        if (sl::isFloat(part->format))
            *part = _tzcConvBack_AddOpcode(ztSL_F2I, _tzcConvBack_NewTemp(scalar(ztSL_INT)), *part);
    return _tzcConvBack_AddOpcode(ztSL_ADD, _tzcConvBack_NewTemp(scalar(ztSL_INT)), own, given);
}

// Beside an index register an operand has two bits for an offset. So `base` gets these:
//
//     index                          offset    written before        base gets
//     none                           any       nothing               the offset
//     a temp that serves as index    0 to 3    nothing               the index and the offset
//     another                        0 to 3    MOV t, index          t and the offset
//     any                            others    ADD t, index, offset  t alone
template <class Operand>
Operand BackWriter::placed(Operand base, int32_t offset, sl::Source index) {
    if (!index.kind) {
        if (offset < 0 || offset > UINT16_MAX) refuse();
        return base.atOffset(offset);
    }
    const bool fits = offset >= 0 && offset <= ztSL_LOW_OFFSET_MASK;
    if (!fits || !servesAsIndex(index)) {
        const uint32_t format = sl::isFloat(index.format) ? ztSL_FLOAT : ztSL_INT;
        const sl::Target copy = _tzcConvBack_NewTemp(scalar(format));
        index = fits ? _tzcConvBack_AddOpcode(ztSL_MOV, copy, index)
                     : _tzcConvBack_AddOpcode(ztSL_ADD, copy, index, countIn(format, offset));
    }
    if (index.number() > sl::kLastIndexRegister) check(ztSTATUS_OUT_OF_RESOURCES);
    return base.indexedBy(index.number(), sl::componentAt(index.swizzle, 0))
        .atOffset(fits ? offset : 0);
}

namespace {

enum WrittenAs : uint8_t {
    kAsFloat = 1,
    kAsInteger = 2
};

}  // namespace

void BackWriter::noteHowTempsAreWritten() {
    const TZC_ERR err = writtenAs_.resize(tempCount, 0);
    if (err) return checkErr(err);
    for (const NUR_Function* function : functionsOf(nur))
        for (const NUR_Inst* inst : instsOf(function)) {
            const NUR_Operand* dest = inst->dest;
            if (!dest || !namesSymbol(dest->kind)) continue;
            const uint32_t reg = firstRegOf(dest->symbol);
            if (reg >= tempCount) continue;
            const bool isSampler = typeInfo(dest).kind == NUR_TYPEKIND_SAMPLER;
            const bool isWrittenAsFloat = isSampler ? samplerFormat_ == ztSL_FLOAT : isFloat(dest);
            writtenAs_[reg] |= isWrittenAsFloat ? kAsFloat : kAsInteger;
        }
}

// Whoever reads the index takes it for a float or an integer by how its temp was written. One that
// is written as the other, or as both, needs a copy. Two kinds of register are not in writtenAs_,
// and always written rightly: temps that are made here, and after register allocation the address
// register, to which the allocator has given the type of the index.
bool BackWriter::servesAsIndex(const sl::Source& index) const {
    if (!index.isTemp() || index.isIndexed() || index.offset() || index.hasModifier()) return false;
    if (index.number() >= writtenAs_.size()) return true;
    return writtenAs_[index.number()] == (sl::isFloat(index.format) ? kAsFloat : kAsInteger);
}

// ---- numbers

// A constant source has 48 bits.
sl::Source BackWriter::immediate(uint64_t bits, uint32_t format) {
    const sl::Source source = sl::constant(bits, format);
    if (!sl::isLong(format) || source.longBits() == bits) return source;
    return _tzcConvBack_AddOpcode(ztSL_MOV_LONG, _tzcConvBack_NewTemp(scalar(format)),
                                  sl::constant(static_cast<uint32_t>(bits)),
                                  sl::constant(static_cast<uint32_t>(bits >> 32)));
}

namespace {

// The lowest of the components, and the others among them that have its value.
uint32_t alikeIn(const uint64_t (&values)[4], uint32_t components) {
    const uint64_t lowest = values[std::countr_zero(components)];
    uint32_t alike = 0;
    for (uint32_t component = 0; component < 4; ++component)
        if (components >> component & 1 && values[component] == lowest) alike |= 1u << component;
    return alike;
}

}  // namespace

// One number where all components that count are alike. Else the vector is a new uniform; or, once
// the uniforms have their registers, it is put together in a temp.
sl::Source BackWriter::inConstant(const NUR_Operand* operand) {
    const NUR_Const* constant = constantAt(nur, operand->constId);
    if (!constant) return refuse(), sl::Source{};
    const uint32_t format = _tzcConvBack_GetFormat(operand->typeId);
    uint64_t values[4];
    for (uint32_t component = 0; component < 4; ++component) {
        const uint64_t bits =
            isInt64(operand) ? constant->value.u64[component] : constant->value.u32[component];
        values[component] = modified(bits, format, withModifiers({}, operand));
    }
    // Of an instruction that works by components, only those count that it writes. Any other, such
    // as a dot product, may need them all.
    const bool isPerChannel =
        NUR_Inst_IsComponentwise(inst_) && inst_->dest && namesSymbol(inst_->dest->kind);
    const uint32_t swizzle = _tzcConvBack_GetSwizzle(operand);
    const uint32_t read = sl::componentsRead(
        swizzle, isPerChannel ? _tzcConvBack_GetEnable(inst_->dest) : ztSL_ENABLE_XYZW + 0u);
    if (!read) return {};  // the instruction writes no component

    if (alikeIn(values, read) == read) return immediate(values[std::countr_zero(read)], format);
    const bool mayAddUniforms = !nur->isUniformsAllocated && !nur->isRegsAllocated;
    if (mayAddUniforms && !sl::isLong(format)) return inNewUniform(operand, constant);
    // Positions that nothing depends on must not name a component that was never written. If only x
    // and y are, the source reads t.xyyy, and there .xyzw becomes .xyyy.
    sl::Source source = inMovedVector(values, read, format);
    source.swizzle = sl::composeSwizzles(source.swizzle, swizzle);
    return source;
}

// Each constant gets one, however often it is read.
sl::Source BackWriter::inNewUniform(const NUR_Operand* operand, const NUR_Const* constant) {
    const uint32_t format = _tzcConvBack_GetFormat(operand->typeId);
    ztUNIFORM* uniform = nullptr;
    if (ztUNIFORM* const* known = constantUniforms_.find(constant)) {
        uniform = *known;
    } else {
        const uint32_t count = std::bit_width(sl::componentsRead(operand->swizzle));
        const uint32_t type = ztTYPE_GetTypeFromFormat(
            format, std::max(typeInfo(constant->typeId).componentCount, count), /*rows=*/1);
        check(ztSHADER_AddConstVectorUniform(shader, type, /*value=*/nullptr, &uniform));
        if (!uniform) return {};
        std::copy_n(constant->value.u32, 4, uniform->initializer);
        uniform->flags |= ztUNIFORM_FLAG_USED_IN_SHADER;
        checkErr(constantUniforms_.set(constant, uniform));
    }
    return withModifiers(sl::read(uniform).as(format).swizzled(operand->swizzle), operand);
}

// With a MOV for each value. The generator makes one move of them.
sl::Source BackWriter::inMovedVector(const uint64_t (&values)[4], uint32_t components,
                                     uint32_t format) {
    sl::Target vector = {};
    for (uint32_t left = components; left;) {
        const uint32_t alike = alikeIn(values, left);
        const sl::Source value = immediate(values[std::countr_zero(left)], format);
        if (!vector.enable)
            vector = _tzcConvBack_NewTemp(sl::target(/*temp=*/0, components, format));
        _tzcConvBack_AddOpcode(ztSL_MOV, vector.only(alike), value);
        left &= ~alike;
    }
    return vector.read();
}

// ---- results

sl::Target BackWriter::target(const NUR_Operand* dest, const NUR_Operand* index) {
    if (!dest || !namesSymbol(dest->kind)) return {};
    uint32_t number, row;
    // Only the allocator knows that an attribute's register is free to be written.
    if (!nur->isRegsAllocated && _tzcConvBack_GetSourceKind(dest, &number, &row) != ztSL_KIND_TEMP)
        refuse();
    int32_t offset = constantOffsetOf(dest);
    const sl::Source indexReg = _tzcConvBack_GetIndexRegister(dest, index, &offset);
    if (indexReg.kind) checkErr(indexedRegs.push(dest->symbol));
    sl::Target target = sl::target(_tzcConvBack_GetRegister(dest->symbol, dest) + offset,
                                   _tzcConvBack_GetEnable(dest),
                                   _tzcConvBack_GetFormat(dest->typeId), precisionOf(dest));
    target.rounding = kRoundings[dest->rounding];
    target.saturate = dest->modifier != NUR_DSTMOD_NONE;
    if (target.saturate && dest->modifier != NUR_DSTMOD_SAT && dest->modifier != NUR_DSTMOD_INT_SAT)
        refuse();
    return placed(target, 0, indexReg);
}

// ---- samplers

// What the operand names, and what the source becomes:
//
//     no symbol                                what any source would be
//     the base sampler, 3 behind it            sampler 3
//     the base sampler, with the index t.x     sampler [t.x]
//     a register v with a sampler's number     sampler [v.x], v's swizzle chooses the channel
//     a register v for the sampler itself      sampler [v.x], v's swizzle is that of the texel
//                                              sampler [v.w] for .w, as v.x is then not written
//     a sampler uniform                        the uniform, in the format of its record
sl::Source BackWriter::sampler(const NUR_Operand* operand) {
    if (!namesSymbol(operand->kind)) return _tzcConvBack_AddSource(operand);
    sl::Source byNumber =
        sl::makeSource(ztSL_KIND_SAMPLER, 0, operand->swizzle, ztSL_FLOAT, precisionOf(operand));
    // This sampler stands for slot 0; the index is the whole number of the slot.
    if (operand->symbol->id == nur->baseSamplerId) {
        int32_t offset = constantOffsetOf(operand);
        const sl::Source index = _tzcConvBack_GetIndexRegister(operand, nullptr, &offset);
        return placed(byNumber, offset, index);
    }
    sl::Source source = inSymbol(operand, nullptr);
    if (!source.isUniform()) {
        if (standsForSampler(operand->symbol))
            source.swizzle = sl::replicate(std::countr_zero(sl::componentsRead(source.swizzle)));
        else
            byNumber.swizzle = ztSL_SWIZZLE_XYZW;
        return placed(byNumber, 0, source.x());
    }
    source.swizzle = operand->swizzle;
    return source.as(sl::read(counterpartOf(shader, operand->symbol)).format);
}

void BackWriter::writeSamplerNumber(const sl::Target& given, const NUR_Operand* sampler,
                                    const NUR_Operand* element) {
    const sl::Target target = given.as(samplerFormat_);
    int32_t offset = constantOffsetOf(sampler);
    sl::Source index = _tzcConvBack_GetIndexRegister(sampler, element, &offset);
    if (index.kind && sl::isFloat(index.format) != sl::isFloat(samplerFormat_))
        index = _tzcConvBack_AddOpcode(sl::isFloat(index.format) ? ztSL_F2I : ztSL_I2F,
                                       _tzcConvBack_NewTemp(scalar(samplerFormat_)), index);
    if (sampler->symbol->id == nur->baseSamplerId) {
        const sl::Source count = countIn(samplerFormat_, offset);
        if (index.kind && offset)
            _tzcConvBack_AddOpcode(ztSL_ADD, target, index, count);
        else
            _tzcConvBack_AddOpcode(ztSL_MOV, target, index.kind ? index : count);
    } else if (const ztUNIFORM* uniform = counterpartOf(shader, sampler->symbol)) {
        // The generator may yet give the samplers other numbers, so it fills this one in.
        _tzcConvBack_AddOpcode(ztSL_GET_SAMPLER_IDX, target, placed(sl::read(uniform), offset, {}),
                               index);
    } else {
        refuse();
    }
}

}  // namespace tzc::convert
