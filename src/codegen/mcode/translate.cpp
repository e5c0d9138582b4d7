// Translates one instruction into the decoded form of its machine instruction: its fields, which
// the codec then packs into 128 bits. First come the control fields, then the destination and the
// sources, all as for any operation. At last adjust() sees to the operations that the machine has
// in another form: a SUB becomes an addition of the negated source.
//
// Which operations have a flag, such as those of keepsDenormals() and skipsHelperPixels(), is laid
// down by the chip. Such a list may not be changed because it looks incomplete.
#include <bit>

#include "analysis/def_use/joints.h"
#include "codegen/mcode/fields.h"
#include "codegen/mcode/immediates.h"
#include "codegen/mcode/translate.h"
#include "nur/code/opcode_classes.h"
#include "nur/code/questions.h"
#include "nur/code/vision.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/query.h"
#include "tzc/options.h"

using namespace tzc;

// ---- operations that have much in common

static bool isImageLoad(uint32_t opcode) {
    return opcode == NUR_OP_IMG_LOAD || opcode == NUR_OP_IMG_LOAD_3D;
}
static bool isImageStore(uint32_t opcode) {
    return mcIsAny(opcode, NUR_OP_IMG_STORE, NUR_OP_IMG_STORE_3D, NUR_OP_VX_IMG_STORE,
                   NUR_OP_VX_IMG_STORE_3D);
}
static bool isVisionImageAccess(uint32_t opcode) {
    return mcIsAny(opcode, NUR_OP_VX_IMG_LOAD, NUR_OP_VX_IMG_LOAD_3D, NUR_OP_VX_IMG_STORE,
                   NUR_OP_VX_IMG_STORE_3D);
}
static bool isLoadOrStore(uint32_t opcode) {
    return isPlainLoad(opcode) || isPlainStore(opcode);
}
static bool isAttributeAccess(uint32_t opcode) {
    return mcIsAny(opcode, NUR_OP_LOAD_ATTR, NUR_OP_LOAD_ATTR_O, NUR_OP_STORE_ATTR);
}

// The operations that compare their first sources.
static bool isConditional(uint32_t mcOpcode) {
    return mcIsAny(mcOpcode, MC_OP_MOV, MC_OP_MOVAR, MC_OP_MOVAF, MC_OP_MOVAI, MC_OP_SELECT,
                   MC_OP_CMP, MC_OP_SET, MC_OP_TEXKILL, MC_OP_BRANCH, MC_OP_BRANCH_ANY);
}

// ---- control

// Whether the operation passes numbers on as they are. Rounded to zero, one from a constant
// register would differ from the same number that was loaded.
static bool passesNumbersOn(uint32_t mcOpcode) {
    return mcIsAny(mcOpcode, MC_OP_MOV, MC_OP_SELECT, MC_OP_CMP);
}

static uint32_t roundingOf(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst, uint32_t mcOpcode) {
    if (!inst->dest) return MC_ROUND_DEFAULT;
    switch (inst->dest->rounding) {
        case NUR_ROUND_RTE:
            return MC_ROUND_NEAREST_EVEN;
        case NUR_ROUND_RTZ:
            return MC_ROUND_ZERO;
        case NUR_ROUND_NONE:
            return runsOnHalves(ctx->shader, inst) && !passesNumbersOn(mcOpcode) &&
                           !(ctx->compileFlags & TZC_COMPILE_NO_DUAL16_ROUNDING)
                       ? MC_ROUND_ZERO
                       : MC_ROUND_DEFAULT;
        default:
            return MC_ROUND_DEFAULT;
    }
}

static bool keepsDenormals(uint32_t opcode) {
    return isLoadOrStore(opcode) || isImageAccess(opcode) ||
           mcIsAny(opcode, NUR_OP_CMP, NUR_OP_SELECT, NUR_OP_LOAD_ATTR, NUR_OP_LOAD_ATTR_O);
}

static bool skipsHelperPixels(uint32_t opcode) {
    return isAtomic(opcode) || isVisionImageAccess(opcode) || isImageLoad(opcode) ||
           isImageStore(opcode) ||
           mcIsAny(opcode, NUR_OP_STORE, NUR_OP_STORE_L, NUR_OP_IMG_ADDR, NUR_OP_IMG_ADDR_3D);
}

// `modifier` is that of a vision-extension instruction, else null.
static bool saturates(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst,
                      const NUR_Operand* modifier) {
    if (inst->opcode == NUR_OP_SAT) return true;
    if (hasHwRegister(inst->dest) &&
        (inst->dest->modifier == NUR_DSTMOD_SAT || (modifier && isSaturatingSum(inst, *modifier))))
        return true;
    // The chip wants the flag with every integer that goes into an image.
    return isImageStore(inst->opcode) && inst->srcCount > 2 &&
           !(valueType(ctx->shader, inst->src[2]).flags & NUR_BUILTIN_FLOAT);
}

static uint32_t memoryFlagsOf(const NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    uint32_t flags = 0;
    // By this option all loads and stores are marked as those of a work group's own memory.
    const bool allLocal = ztGetOptimizerOption()[ztOPTION_FEATURES] & ztFEATURE_MEMORY_INST_FLAG;
    if (mcIsAny(opcode, NUR_OP_LOAD_L, NUR_OP_STORE_L) || isLocalAtomic(opcode) ||
        (allLocal && isLoadOrStore(opcode))) {
        flags |= MC_MEM_LOCAL;
    }
    const bool knowsByteOrder = isAtomic(opcode) || mcIsAny(opcode, NUR_OP_LOAD, NUR_OP_STORE);
    if (knowsByteOrder && inst->src[0]->isBigEndian) flags |= MC_MEM_BIG_ENDIAN;
    if (inst->isUnaligned) flags |= MC_MEM_UNALIGNED;
    if (isVisionImageAccess(opcode)) flags |= MC_MEM_ZEMI;
    return flags;
}

// Inputs lie in the buffer of the stage before; only a control stage comes before an evaluation.
static uint32_t attributeOwner(const NUR_Shader* shader, uint32_t opcode) {
    if (opcode != NUR_OP_LOAD_ATTR) return shader->kind;
    if (shader->state->previousKind) return shader->state->previousKind;
    return shader->kind == NUR_SHADER_TE ? NUR_SHADER_TC : NUR_SHADER_VERTEX;
}

// `linear` goes with the buffers that a control or a geometry stage has written, or writes.
static void setAttributeWords(const NUR_Shader* shader, uint32_t opcode,
                              TZC_MC_INST_CONTROL* control) {
    const uint32_t kind = shader->kind;
    const uint32_t owner = attributeOwner(shader, opcode);
    control->stage = owner == NUR_SHADER_TC         ? 1
                     : owner == NUR_SHADER_TE       ? 2
                     : owner == NUR_SHADER_GEOMETRY ? 3
                                                    : 0;
    switch (opcode) {
        case NUR_OP_LOAD_ATTR:
            control->linear = kind == NUR_SHADER_TE;
            break;
        case NUR_OP_STORE_ATTR:
            control->linear = kind == NUR_SHADER_TC || kind == NUR_SHADER_GEOMETRY;
            break;
        default:
            control->linear = 1;
    }
}

uint32_t _tzcGEN_GenControl(const TZC_MC_GEN_CONTEXT* ctx, NUR_Inst* inst, uint32_t opcode,
                            TZC_MC_INST_CONTROL* control) {
    *control = {};
    const NUR_Operand* modifier =
        isVision(inst->opcode) ? NUR_Inst_GetZemiModifierOperand(inst) : nullptr;
    if (modifier && !isVisionImageAccess(inst->opcode)) {
        control->zemiState = visionState(inst, *modifier);
        control->sourceBin = vxModifier(*modifier).sourceBin;
    }

    // Both sides number the conditions alike. The machine lacks those from EQ_UQ on.
    static_assert(uint32_t{NUR_COND_XOR} == MC_COND_XOR &&
                  uint32_t{NUR_COND_SELMSB} == MC_COND_SELMSB &&
                  uint32_t{NUR_COND_EQ_UQ} == MC_COND_COUNT);
    control->condition = inst->condition;
    if (inst->opcode == NUR_OP_STEP && !inst->condition) control->condition = MC_COND_LE;
    if (control->condition >= MC_COND_COUNT) {
        if (isConditional(opcode)) return 0;
        control->condition = MC_COND_ALWAYS;
    }
    control->dataType = _tzcGEN_GetInstType(ctx, inst);
    control->rounding = roundingOf(ctx, inst, opcode);
    control->pack = !inst->isPacked;
    control->denorm =
        keepsDenormals(inst->opcode) && !(ctx->compileFlags & TZC_COMPILE_NO_DENORM_FLAG);
    control->thread = inst->threadMode == NUR_THREAD_T0   ? MC_THREAD_0
                      : inst->threadMode == NUR_THREAD_T1 ? MC_THREAD_1
                                                          : MC_THREAD_BOTH;
    control->skpHp = skipsHelperPixels(inst->opcode);
    control->saturate = saturates(ctx, inst, modifier);
    control->endOfBlock = inst->isEndOfBlock;
    control->keep = inst->isKept && !isJoint(inst);

    if (mcIsMemoryAccess(opcode)) control->memoryFlags = memoryFlagsOf(inst);
    if (isAttributeAccess(inst->opcode)) setAttributeWords(ctx->shader, inst->opcode, control);
    if (isLoadOrStore(inst->opcode) && inst->srcCount > 1 && inst->src[1]) {
        control->offsetShift = inst->src[1]->leftShift;
        control->offsetTimes3 = (inst->src[1]->modifier & NUR_SRCMOD_X3) != 0;
    }
    switch (inst->opcode) {
        case NUR_OP_MUL_Z:
        case NUR_OP_NORM_MUL:
            control->infX0To0 = 1;
            break;
        case NUR_OP_CONV:
            control->destPacked =
                (valueType(ctx->shader, inst->dest).flags & NUR_BUILTIN_PACKED) != 0;
            control->sourcePacked =
                (valueType(ctx->shader, inst->src[0]).flags & NUR_BUILTIN_PACKED) != 0;
            break;
        default:
            break;
    }
    return 1;
}

// ---- destination

uint32_t _tzcGEN_GenDest(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst,
                         TZC_MC_DECODED_INST* decoded) {
    TZC_MC_DEST& dest = decoded->dest;
    const NUR_Operand* operand = inst->dest;
    const bool hasRegister = !mcIsPlainStore(decoded->opcode, decoded->subOpcode);
    decoded->hasDest = hasRegister && (hasHwRegister(operand) || isVision(inst));
    if (hasHwRegister(operand)) {
        if (hasRegister) {
            dest.reg = registerOf(ctx, inst, operand);
            if (dest.reg == kNoMcRegister) return 0;
            dest.highPrecision = isHighPrecision(ctx->shader, operand);
        }
        // The last source of a SWIZZLE chooses what is written.
        dest.writeMask = inst->opcode == NUR_OP_SWIZZLE ? uint32_t{NUR_ENABLE_XYZW}
                                                        : operand->swizzle & NUR_ENABLE_XYZW;
        // A store's channels name those of its value, which moves along only in some stores.
        if (hasRegister || nurOpcodeSourceFollowsDest(&opcodeInfo(inst->opcode), 2)) {
            dest.writeMask = dest.writeMask << firstHwChannel(operand) & NUR_ENABLE_XYZW;
        }
        dest.relative = _tzcGEN_GetRelAddrMode(ctx, operand);
    }
    if (isVision(inst->opcode)) {
        const NUR_Operand* modifierOperand = NUR_Inst_GetZemiModifierOperand(inst);
        if (!modifierOperand) return 0;
        const VxModifier modifier = vxModifier(*modifierOperand);
        if (modifier.endBin < modifier.startBin) return 0;
        dest.rangeFirst = modifier.startBin;
        dest.rangeCount = modifier.endBin - modifier.startBin + 1;
    }
    return 1;
}

// ---- sources

// In the last source of SELECT_MAP, and of EMIT.
static constexpr uint32_t kMapRangeMask = 0xF, kMapSelectsComponent = 0x80;
static constexpr uint32_t kEmitRestarts = 0x1;

static uint32_t repeatXy(uint32_t swizzle) {
    const uint32_t xy = swizzle & 0xF;
    return xy | xy << 4;
}

static bool isNegativeInteger(const TZC_MC_SRC& immediate) {
    if (immediate.immediateKind == MC_IMM_PACKED16) return immediate.value & kMcPacked16Sign;
    return immediate.immediateKind == MC_IMM_SIGNED && static_cast<int32_t>(immediate.value) < 0;
}

static void takeAbsolute(TZC_MC_SRC* src, const NUR_Operand* operand) {
    if (src->type != MC_SRC_IMMEDIATE) {
        src->absolute = 1;
        src->negate = 0;
    } else if (src->immediateKind == MC_IMM_FLOAT) {
        src->value &= ~kMcFloatSign;
    } else if (isFloat(operand)) {
        src->value &= ~kMcPacked16Sign;  // the bits of a half
    } else if (isNegativeInteger(*src)) {
        _tzcGEN_NegateSrc(src, operand);
    }
}

static void applyModifiers(const NUR_Inst* inst, const NUR_Operand* operand, TZC_MC_SRC* src) {
    const bool isAbsolute = operand->modifier & NUR_SRCMOD_ABS;
    if (isAbsolute) takeAbsolute(src, operand);
    // |-x| is |x|, but on complex numbers the bit conjugates, and the sign stays.
    const bool isNegationLost = isAbsolute && operand->modifierOrder == NUR_MODORDER_NEG_FIRST &&
                                !nurOpcodeIsComplex(inst->opcode);
    if (operand->modifier & NUR_SRCMOD_NEG && !isNegationLost) _tzcGEN_NegateSrc(src, operand);
}

uint32_t _tzcGEN_GenSrc(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst, uint32_t index,
                        TZC_MC_DECODED_INST* decoded) {
    const NUR_Operand* operand = inst->src[index];
    if (!operand || operand->kind == NUR_OPND_NONE || operand->kind == NUR_OPND_UNDEF ||
        operand->kind == NUR_OPND_VX_MODIFIER) {
        return 1;
    }
    const bool isScaled = operand->modifier & NUR_SRCMOD_X3 || operand->leftShift;
    const bool mayScale = index == 1 && isLoadOrStore(inst->opcode);
    if (decoded->sourceCount == kMcMaxSources || (isScaled && !mayScale)) return 0;
    TZC_MC_SRC& src = decoded->sources[decoded->sourceCount];
    src = {};
    switch (operand->kind) {
        case NUR_OPND_SYMBOL:
        case NUR_OPND_VIRREG:
            src.reg = registerOf(ctx, inst, operand);
            break;
        case NUR_OPND_SAMPLER_INDEXING:  // the symbol stands for slot 0
            src.reg = operand->isImmediateIndex ? static_cast<uint32_t>(operand->index) : 0;
            break;
        case NUR_OPND_IMMEDIATE:
            src.type = MC_SRC_IMMEDIATE;
            src.value = operand->immediate;
            src.immediateKind = _tzcGEN_GetImmKind(ctx, inst, operand, &src.value);
            applyModifiers(inst, operand, &src);
            ++decoded->sourceCount;
            return 1;
        default:
            return 0;
    }
    if (src.reg == kNoMcRegister) return 0;
    ++decoded->sourceCount;

    src.type = _tzcGEN_GetRegType(ctx, operand);
    src.relative = _tzcGEN_GetRelAddrMode(ctx, operand);
    applyModifiers(inst, operand, &src);
    src.readsConstant = src.type == MC_SRC_UNIFORM;
    const bool isWholeSampler =
        operand->kind == NUR_OPND_SAMPLER_INDEXING && nurOpcodeIsTextureSample(inst->opcode);
    src.swizzle = isWholeSampler ? kMcSwizzleXyzw : _tzcGEN_GetSwizzle(inst, index);

    if (src.type == MC_SRC_TEMP && pairedSourceOf(inst) == index) src.type = MC_SRC_TEMP_PAIR;
    const bool isWideUniform = operand->symbol->kind == NUR_SYM_UNIFORM && index > 0 &&
                               nurOpcodeWideUniformSource(&opcodeInfo(inst->opcode)) == index;
    if (isWideUniform) {
        src.type = MC_SRC_FOUR_UNIFORMS;
        decoded->control.readsFourUniforms = 1;
    }
    return 1;
}

// Whether the machine operation has a place for this source.
static bool readsSource(const NUR_Inst* inst, const TZC_MC_DECODED_INST& decoded, uint32_t index) {
    const uint32_t compared = _tzcMC_CondOperandCount(decoded.control.condition);
    switch (decoded.opcode) {
        case MC_OP_NOP:
        case MC_OP_BARRIER:
        case MC_OP_RET:
            return false;
        case MC_OP_SET:
        case MC_OP_TEXKILL:
        case MC_OP_BRANCH:
        case MC_OP_BRANCH_ANY:
            return index < compared;
        case MC_OP_SELECT:
            return compared || index > 0;
        default:
            break;
    }
    if (isConditional(decoded.opcode)) return index < compared || index + 1 == inst->srcCount;
    if (isImageLoad(inst->opcode)) return index + 1 < inst->srcCount;  // the last is a sampler
    return index != pairedSourceOf(inst) + 1;  // the first of a pair stands for both
}

static uint32_t genSources(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst,
                           TZC_MC_DECODED_INST* decoded) {
    const uint32_t compared =
        isConditional(decoded->opcode) ? _tzcMC_CondOperandCount(decoded->control.condition) : 0;
    if (inst->srcCount < compared) return 0;
    for (uint32_t i = 0; i < inst->srcCount; ++i) {
        if (!readsSource(inst, *decoded, i)) continue;
        if (!_tzcGEN_GenSrc(ctx, inst, i, decoded)) return 0;
        // Without one compared value the next source would be taken for it.
        if (i < compared && decoded->sourceCount != i + 1) return 0;
    }
    return 1;
}

// ---- operations that differ from their machine form in more than the name

static TZC_MC_SRC immediateSource(uint32_t kind, uint32_t value) {
    TZC_MC_SRC src = {};
    src.type = MC_SRC_IMMEDIATE;
    src.immediateKind = kind;
    src.value = value;
    return src;
}

// -x is 0 - x for integers.
static void negateInteger(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst,
                          TZC_MC_DECODED_INST* decoded) {
    decoded->sources[1] = decoded->sources[0];
    decoded->sources[0] =
        immediateSource(runsOnHalves(ctx->shader, inst) ? MC_IMM_PACKED16 : MC_IMM_UNSIGNED, 0);
    decoded->sourceCount = 2;
}

// The slot of an element of a sampler array: the number of the first one, and the index.
static uint32_t addSamplerNumber(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst,
                                 TZC_MC_DECODED_INST* decoded) {
    // The number is known too late to become a constant register.
    if (!tzcHW_HasFeature(ctx->hwConfig, TZC_HW_IMMEDIATES)) return 0;
    if (inst->srcCount < 2 || decoded->sourceCount != 2) return 0;
    const uint32_t number = decoded->sources[0].reg;
    uint32_t unused = 0;
    const uint32_t kind = _tzcGEN_GetImmKind(ctx, inst, inst->src[1], &unused);
    decoded->sources[0] = immediateSource(
        kind, kind == MC_IMM_FLOAT ? std::bit_cast<uint32_t>(static_cast<float>(number)) : number);
    return 1;
}

// Takes the last source, an immediate that stands for fields of the instruction.
static uint32_t takeLastValue(TZC_MC_DECODED_INST* decoded, uint32_t* value) {
    if (!decoded->sourceCount) return 0;
    const TZC_MC_SRC& last = decoded->sources[decoded->sourceCount - 1];
    if (last.type != MC_SRC_IMMEDIATE) return 0;
    *value = last.value;
    --decoded->sourceCount;
    return 1;
}

static uint32_t adjust(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst,
                       TZC_MC_DECODED_INST* decoded) {
    TZC_MC_SRC* sources = decoded->sources;
    const bool isFloat = mcIsAny(decoded->control.dataType, MC_TYPE_F32, MC_TYPE_F16);
    uint32_t value;
    switch (inst->opcode) {
        case NUR_OP_SUB:
        case NUR_OP_SUBSAT:
            _tzcGEN_NegateSrc(&sources[1], inst->src[1]);
            return 1;
        case NUR_OP_ATOMSUB:
        case NUR_OP_ATOMSUB_L:
            _tzcGEN_NegateSrc(&sources[2], inst->src[2]);
            return 1;
        case NUR_OP_ABS:
            if (isFloat) takeAbsolute(&sources[0], inst->src[0]);
            return 1;
        case NUR_OP_NEG:
            _tzcGEN_NegateSrc(&sources[0], inst->src[0]);
            if (!isFloat) negateInteger(ctx, inst, decoded);
            return 1;
        case NUR_OP_DP2:  // the other two channels must not matter
            for (uint32_t i = 0; i < decoded->sourceCount; ++i) {
                if (sources[i].type == MC_SRC_IMMEDIATE) continue;
                sources[i].swizzle = repeatXy(sources[i].swizzle);
            }
            return 1;
        case NUR_OP_DSX:
        case NUR_OP_DSY:  // the machine form names its source twice
            if (decoded->sourceCount == 1) sources[decoded->sourceCount++] = sources[0];
            return 1;
        case NUR_OP_MOVA:
            if (tzcHW_HasFeature(ctx->hwConfig, TZC_HW_B0_REGISTER) && decoded->sourceCount == 1 &&
                inst->dest->flags & NUR_OPNDFLAG_UNIFORM_INDEX) {
                decoded->opcode = MC_OP_EXTENDED;
                decoded->subOpcode = MC_EXT_MOVBIX;
                sources[decoded->sourceCount++] = immediateSource(MC_IMM_UNSIGNED, 0);
            }
            return 1;
        case NUR_OP_GET_SAMPLER_IDX:
            return addSamplerNumber(ctx, inst, decoded);
        case NUR_OP_TEXLD_PCF:
            // Without a reference value the shader compares the depth itself.
            if (decoded->sourceCount != 2) return 1;
            decoded->opcode = MC_PSEUDO_TEXLD;
            [[fallthrough]];
        case NUR_OP_TEXLD:
        case NUR_OP_TEXLD_PLAIN:
            // Only fragment shaders have neighbours from which the level can be told.
            if (ctx->shader->kind != NUR_SHADER_FRAGMENT && decoded->sourceCount == 2) {
                decoded->opcode = MC_PSEUDO_TEXLDL;
                sources[decoded->sourceCount++] = immediateSource(MC_IMM_FLOAT, 0);
            }
            return 1;
        case NUR_OP_LODQ:
            if (decoded->sourceCount == 4) {  // with the points to the right and below
                decoded->opcode = MC_OP_LODQG;
                decoded->subOpcode = 0;
            }
            return 1;
        case NUR_OP_SELECT_MAP:
            if (!takeLastValue(decoded, &value)) return 0;
            decoded->control.word1 = value & kMapRangeMask;
            decoded->control.word2 = (value & kMapSelectsComponent) != 0;
            return 1;
        case NUR_OP_EMIT:
            if (!takeLastValue(decoded, &value)) return 0;
            decoded->control.restart = value & kEmitRestarts;
            decoded->control.word2 = 1;  // with 0 it ends the stage
            return 1;
        default:
            return 1;
    }
}

// Earlier passes put larger values into uniforms.
static bool fits(const TZC_MC_SRC& src) {
    if (src.type != MC_SRC_IMMEDIATE) return true;
    switch (src.immediateKind) {
        case MC_IMM_SIGNED:
            return mcSignedImmediate(src.value) == static_cast<int32_t>(src.value);
        case MC_IMM_UNSIGNED:
            return src.value <= kMcImmediateMask;
        case MC_IMM_PACKED16:
            return src.value <= kMcPacked16Mask;
        default:
            return true;
    }
}

uint32_t _tzcGEN_GenCommon(const TZC_MC_GEN_CONTEXT* ctx, NUR_Inst* inst,
                           TZC_MC_DECODED_INST* decoded) {
    *decoded = {};
    if (!_tzcGEN_GetMcOpcode(ctx, inst, &decoded->opcode, &decoded->subOpcode) ||
        !_tzcGEN_GenControl(ctx, inst, decoded->opcode, &decoded->control) ||
        !_tzcGEN_GenDest(ctx, inst, decoded) || !genSources(ctx, inst, decoded) ||
        !adjust(ctx, inst, decoded)) {
        return 0;
    }
    for (uint32_t i = 0; i < decoded->sourceCount; ++i) {
        if (!fits(decoded->sources[i])) return 0;
    }
    return 1;
}
