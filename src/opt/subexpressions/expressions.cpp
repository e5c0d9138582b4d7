// Compares what instructions compute. A result in one channel is the same whichever channel it goes
// to, so both are compared as if theirs went to x:
//
//     ADD s.x, a.z, b.w
//     ADD t.y, a.z, b.w      the same value
#include "opt/subexpressions/expressions.h"

#include "opt/common/code.h"
#include "pass/options.h"

namespace tzc {

uint32_t optionFor(uint32_t opcode) {
    switch (opcode) {
        // clang-format off
        case NUR_OP_LOAD: case NUR_OP_LOAD_S: case NUR_OP_LOAD_L: case NUR_OP_IMG_LOAD: case NUR_OP_IMG_LOAD_3D:
            return TZC_LCSE_OPT_LOADS;
        case NUR_OP_ATTR_LD:
            return TZC_LCSE_OPT_ATTRIBUTE_LOADS;
        case NUR_OP_MOVA: case NUR_OP_FLOOR: case NUR_OP_FIX: case NUR_OP_CEIL: case NUR_OP_FRAC:
        case NUR_OP_RCP: case NUR_OP_RSQ: case NUR_OP_SQRT: case NUR_OP_NORM: case NUR_OP_SIN:
        case NUR_OP_COS: case NUR_OP_TAN: case NUR_OP_ADD: case NUR_OP_SUB: case NUR_OP_MUL:
        case NUR_OP_MUL_Z: case NUR_OP_NORM_MUL: case NUR_OP_DIV: case NUR_OP_MOD: case NUR_OP_REM:
        case NUR_OP_MAX: case NUR_OP_MIN: case NUR_OP_POW: case NUR_OP_DP2: case NUR_OP_DP3:
        case NUR_OP_DP4: case NUR_OP_LSHIFT: case NUR_OP_RSHIFT: case NUR_OP_MAD: case NUR_OP_FMA:
        case NUR_OP_ABS: case NUR_OP_NEG: case NUR_OP_EXP2: case NUR_OP_PRE_LOG2: case NUR_OP_CONVERT:
        case NUR_OP_I2F: case NUR_OP_F2I: case NUR_OP_MULHI: case NUR_OP_IMADHI0:
        case NUR_OP_AND_BITWISE: case NUR_OP_OR_BITWISE: case NUR_OP_XOR_BITWISE:
        case NUR_OP_COMPARE: case NUR_OP_CSELECT: case NUR_OP_LOG2: case NUR_OP_SINPI:
        case NUR_OP_COSPI:
            return TZC_LCSE_OPT_ARITHMETIC;
        // clang-format on
        default:
            return nurOpcodeIsTextureSample(opcode) ? uint32_t{TZC_LCSE_OPT_LOADS} : 0;
    }
}

namespace {

uint64_t mix(uint64_t hash, uint64_t word) {
    hash = (hash ^ word) * 0x9e3779b97f4a7c15;
    return hash ^ hash >> 29;
}

// A result in one channel is the same whichever channel it goes to.
bool isOneWord(const NUR_Inst* inst) {
    return channelCount(inst->dest->swizzle) == 1 &&
           (isPlainLoad(inst->opcode) || worksByChannel(inst));
}

uint32_t shapeOf(const NUR_Inst* inst) {
    return isOneWord(inst) ? uint32_t{NUR_ENABLE_X} : inst->dest->swizzle;
}

// The sources as they would be if the one word went to x. What gives an address names its channels.
class SourcesForX {
  public:
    explicit SourcesForX(const NUR_Inst* inst)
        : inst_(inst), isMoved_(isOneWord(inst) && !isPlainLoad(inst->opcode)) {}

    NUR_Operand operator[](uint32_t index) const {
        NUR_Operand source = *inst_->src[index];
        if (isMoved_)
            source.swizzle = NUR_SWIZZLE_YYYY *
                             nurSwizzleChannel(source.swizzle, firstChannel(inst_->dest->swizzle));
        return source;
    }

  private:
    const NUR_Inst* inst_;
    bool isMoved_;
};

// Of what a source reads. A texture read's modifiers, TEXLD, are only told apart by the comparison.
uint64_t hashOf(const NUR_Shader* shader, const NUR_Operand* source) {
    uint64_t hash = source->kind == NUR_OPND_TEXLD ? 0 : source->modifier | source->leftShift << 3;
    if (isLiteral(source)) {
        for (const uint32_t value : literalValues(shader, source)) hash = mix(hash, value);
    } else if (namesSymbol(source->kind)) {
        hash = mix(hash, uint64_t{source->symbol->id} << 32 | uint32_t{source->swizzle} << 24 |
                             source->subIndex << 20 | indexSymbolId(source));
    }
    return hash;
}

}  // namespace

// A hash that stays the same when the first two sources of a common commutative operation change
// places. Rare ones are only found as they stand.
uint64_t hashOf(const NUR_Shader* shader, const NUR_Inst* inst) {
    const bool isCommutative = inst->opcode == NUR_OP_ADD || inst->opcode == NUR_OP_MUL ||
                               inst->opcode == NUR_OP_MUL_Z || inst->opcode == NUR_OP_MAD;
    uint64_t hash = mix(inst->opcode | shapeOf(inst) << 10 | inst->dest->modifier << 14 |
                            NUR_Operand_GetPrecision(inst->dest) << 17 | inst->condition << 20,
                        uint64_t{scalarTypeOf(inst->dest->typeId)} << 32);
    const SourcesForX sources(inst);
    for (uint32_t i = 0; i < inst->srcCount; ++i) {
        const NUR_Operand source = sources[i];
        hash += mix(hashOf(shader, &source), isCommutative && i == 1 ? 0 : i);
    }
    return hash;
}

// Sources at the end that one of them leaves undefined do not count.
bool computeTheSame(NUR_Shader* shader, const NUR_Inst* a, const NUR_Inst* b) {
    if (shapeOf(a) != shapeOf(b)) return false;
    NUR_Inst given[] = {*a, *b};
    NUR_Operand sources[2][std::size(NUR_Inst{}.src)];
    for (NUR_Inst& inst : given) {
        while (inst.srcCount && inst.src[inst.srcCount - 1]->kind == NUR_OPND_UNDEF)
            --inst.srcCount;
        const SourcesForX moved(&inst);
        for (uint32_t i = 0; i < inst.srcCount; ++i) {
            NUR_Operand& source = sources[&inst - given][i];
            source = moved[i];
            inst.src[i] = &source;
        }
    }
    return NUR_Inst_Identical(&given[0], &given[1], shader, /*checkPrecision=*/1, /*allowSwap=*/1);
}

}  // namespace tzc
