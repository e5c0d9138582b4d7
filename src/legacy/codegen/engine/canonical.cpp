// ztSL can say one thing in several ways, and has fields that do not count. Patterns see each
// instruction in one form, so that they need not think of the others:
//
//     a double                         a float
//     a modifier of a constant         the constant that it gives
//     NORM of a single component       SIGN
//     LOAD t, a                        LOAD t, a, 0
//     TEXLD of a sampler that          TEXLDPCF
//         compares
//
// An instruction that no pattern can do gets an opcode without any, and so is refused.
#include "legacy/codegen/engine/pattern.h"
#include "support/numeric.h"

using namespace tzc;
using namespace tzc::cg;

namespace {

uint32_t plainFormat(uint32_t format) {
    return format == ztSL_DOUBLE ? uint32_t{ztSL_FLOAT} : format;
}

// The value as it lies in a register.
uint32_t wordOf(ztCG_VALUE value) {
    switch (value.format) {
        case ztSL_INT8:
            return static_cast<int8_t>(value.bits);
        case ztSL_UINT8:
            return static_cast<uint8_t>(value.bits);
        case ztSL_INT16:
            return static_cast<int16_t>(value.bits);
        case ztSL_UINT16:
            return static_cast<uint16_t>(value.bits);
        case ztSL_FLOAT16:
            return tzcFloat32ToFloat16(value.bits);
        default:
            return value.bits;
    }
}

sl::Source withoutModifiers(const sl::Source& constant) {
    const uint32_t format = constant.format;
    if (sl::isLong(format)) {
        uint64_t bits = constant.longBits();
        if (constant.absolute && static_cast<int64_t>(bits) < 0) bits = 0 - bits;
        return sl::constant(constant.negate ? 0 - bits : bits, format, constant.precision);
    }
    ztCG_VALUE value = {format, constant.bits()};
    if (!sl::isFloat(format)) value.bits = wordOf(value);
    if (constant.absolute) value.bits = _ztCG_AbsImmediateValue(value).bits;
    if (constant.negate) value.bits = _ztCG_NegImmediateValue(value).bits;
    // A half was a float until here, and a narrow integer may have left its range.
    return sl::constant(wordOf(value), format, constant.precision);
}

sl::Source canonicalSource(sl::Source source) {
    source.format = plainFormat(source.format);
    if (source.isConstant()) return withoutModifiers(source);
    if (source.kind == ztSL_KIND_NONE) return {};
    return source;
}

void settleOpcode(const ztLINKTREE* tree, uint32_t index, ztSL_INSTRUCTION& inst) {
    const sl::Source second = sl::sourceOf(inst, 1);
    switch (inst.opcode) {
        case ztSL_CONV:
            if (second.isConstant()) inst.source[0].format = plainFormat(second.bits());
            break;
        case ztSL_NORM:  // a number over its own size
            if (std::has_single_bit(uint32_t{inst.target.enable})) inst.opcode = ztSL_SIGN;
            break;
        case ztSL_LOAD:
        case ztSL_STORE:
            if (second.kind == ztSL_KIND_NONE) sl::setSource(inst, 1, sl::constant(0));
            break;
        case ztSL_TEXLD:
        case ztSL_TEXLDP:
            if (const ztUNIFORM* sampler = samplerOf(tree->shader, sl::sourceOf(inst, 0));
                sampler && sl::comparesDepth(sampler))
                inst.opcode = inst.opcode == ztSL_TEXLD ? ztSL_TEXLDPCF : ztSL_TEXLDPCFPROJ;
            break;
        // The sampler that counts is the load's.
        case ztSL_TEXBIAS:
        case ztSL_TEXLOD:
        case ztSL_TEXFETCH_MS:
        case ztSL_TEXPCF:
            sl::setSource(inst, 1, second.x());
            if (index + 1 < tree->codeCount)
                sl::setSource(inst, 0,
                              canonicalSource(sl::sourceOf(tree->shader->code[index + 1], 0)));
            break;
        default:
            break;
    }
}

bool tests(uint32_t opcode) {
    return mcIsAny(opcode, ztSL_JMP, ztSL_JMP_ANY, ztSL_KILL, ztSL_SET, ztSL_CMP, ztSL_CALL,
                   ztSL_RET);
}

void clearWhatDoesNotCount(ztSL_INSTRUCTION& inst) {
    if (!tests(inst.opcode)) inst.target.condition = ztSL_ALWAYS;
    if (inst.opcode == ztSL_CONV) return;
    if (!sl::isFloat(inst.target.format) || sl::roleOf(inst) != sl::Role::Written)
        inst.rounding = inst.saturate = 0;
}

// The patterns make floats of halves and back. Of 64-bit integers they make others, unless the
// result saturates, and back.
bool convertsByPatterns(const ztSL_INSTRUCTION& inst) {
    const uint32_t from = inst.source[0].format, to = inst.target.format;
    if (from == ztSL_FLOAT16 || to == ztSL_FLOAT16) return sl::isFloat(from) && sl::isFloat(to);
    if (!sl::isLong(from) && !sl::isLong(to)) return true;
    return !sl::isFloat(from) && !sl::isFloat(to) && !(sl::isLong(from) && inst.saturate);
}

// Of 64 bits the patterns only move and combine words; the rest are calls into the library by now.
bool computesLongByPatterns(const ztCODEGEN* codegen, const ztSL_INSTRUCTION& inst) {
    const auto isModified = [](const ztSL_SOURCE& source) {
        return sl::isLong(source.format) && (source.negate || source.absolute);
    };
    if (isModified(inst.source[0]) || isModified(inst.source[1])) return false;
    if (sl::isLong(inst.source[0].format) && (tests(inst.opcode) || inst.opcode == ztSL_I2F))
        return false;
    if (!sl::targetIsTemp(inst) || !sl::isLong(inst.target.format)) return true;
    return codegen->isKernel && codegen->hasIntegers &&
           mcIsAny(inst.opcode, ztSL_MOV, ztSL_AND_BITWISE, ztSL_OR_BITWISE, ztSL_XOR_BITWISE,
                   ztSL_NOT_BITWISE, ztSL_LOAD, ztSL_STORE, ztSL_STORE1, ztSL_CONV, ztSL_MOV_LONG);
}

// Halves only in short patterns: the constants of the longer ones are floats.
bool computesHalfByPatterns(const ztSL_INSTRUCTION& inst) {
    const bool hasHalf = (sl::targetIsTemp(inst) && inst.target.format == ztSL_FLOAT16) ||
                         inst.source[0].format == ztSL_FLOAT16;
    return !hasHalf || tests(inst.opcode) ||
           sl::hasFlag(inst, sl::kTextureLoad | sl::kTextureModifier | sl::kImageAccess) ||
           mcIsAny(inst.opcode, ztSL_MOV, ztSL_CONV, ztSL_LOAD, ztSL_STORE, ztSL_STORE1, ztSL_ADD,
                   ztSL_SUB, ztSL_MUL, ztSL_NEG, ztSL_ABS, ztSL_MAX, ztSL_MIN);
}

// Two kinds of texture loads have no patterns. One has a coordinate of integers, which only the
// loads by texel take. The other reads a cube array with a level on an older chip: that wants the
// level in w, which the coordinate needs itself. In a vertex shader every load has a level.
bool samplesByPatterns(const ztCODEGEN* codegen, uint32_t index, const ztSL_INSTRUCTION& inst) {
    if (!sl::hasFlag(inst, sl::kTextureLoad)) return true;
    const ztSHADER* shader = codegen->tree->shader;
    const uint32_t modifier = index ? shader->code[index - 1].opcode : uint32_t{ztSL_NOP};
    const bool hasLevel =
        shader->type == ztSHADER_TYPE_VERTEX || mcIsAny(modifier, ztSL_TEXBIAS, ztSL_TEXLOD);
    if (hasLevel && !codegen->hasTexLodBias &&
        isCubeArray(samplerOf(shader, sl::sourceOf(inst, 0))))
        return false;
    return sl::isFloat(inst.source[1].format) ||
           mcIsAny(modifier, ztSL_TEXFETCH_MS, ztSL_TEXU, ztSL_TEXU_LOD);
}

// Whether the patterns of its opcode can do this instruction. The generator refuses all others.
bool hasPatterns(const ztCODEGEN* codegen, uint32_t index, const ztSL_INSTRUCTION& inst) {
    if (inst.opcode == ztSL_RET && inst.target.condition != ztSL_ALWAYS) return false;
    if (inst.opcode == ztSL_CONV && !convertsByPatterns(inst)) return false;
    return computesLongByPatterns(codegen, inst) && computesHalfByPatterns(inst) &&
           samplesByPatterns(codegen, index, inst);
}

}  // namespace

namespace tzc::cg {

ztSL_INSTRUCTION canonical(const ztCODEGEN* codegen, uint32_t index) {
    const ztLINKTREE* tree = codegen->tree;
    ztSL_INSTRUCTION inst = tree->shader->code[index];
    if (inst.opcode == ztSL_NOP) return inst;
    inst.target.format = plainFormat(inst.target.format);
    for (const uint32_t which : {0, 1})
        sl::setSource(inst, which, canonicalSource(sl::sourceOf(inst, which)));
    settleOpcode(tree, index, inst);
    clearWhatDoesNotCount(inst);
    // No pattern begins with this number.
    if (!hasPatterns(codegen, index, inst)) inst.opcode = ztSL_OPCODE_COUNT;
    return inst;
}

const ztUNIFORM* samplerOf(const ztSHADER* shader, const sl::Source& source) {
    if (source.isUniform()) return sl::uniformByNumber(shader, source.number());
    if (source.kind != ztSL_KIND_SAMPLER || source.isIndexed()) return nullptr;
    return uniformsOf(shader).find([&](const ztUNIFORM* uniform) {
        return sl::isSampler(uniform) && uniform->physical >= 0 &&
               source.samplerNumber() - uniform->physical < sl::registerCountOf(uniform);
    });
}

bool isCubeArray(const ztUNIFORM* sampler) {
    return sampler && mcIsAny(sampler->type, ztTYPE_SAMPLER_CUBE_ARRAY, ztTYPE_ISAMPLER_CUBE_ARRAY,
                              ztTYPE_USAMPLER_CUBE_ARRAY, ztTYPE_SAMPLER_CUBE_ARRAY_SHADOW);
}

}  // namespace tzc::cg
