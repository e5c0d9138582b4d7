// Raises to high precision, which is 32 bits, what the chip cannot do with 16, whatever the shader
// has declared. More bits never make a result wrong. The precision belongs to the variable, so all
// that write and read it rise together, also in the code before.
//
// One walk through each function does it. These rise where the walk meets them:
//
//     1. even if they are low, and from here on all that is low may rise, too:
//            sources    variables of hasAllBits(), such as gl_Position; texture coordinates that
//            are
//                       inputs *
//            results    integers that an older chip reads from a texture
//     2. even if they are low:
//            sources    addresses and offsets; inputs that are not interpolated
//            results    outputs that are integers, or that hasAllBits() names
//     3. if they are medium; if they are low, only after the walk has met one of group 1:
//            sources    the image or attribute that is accessed; what is stored; what is converted
//                       from an input or to 32 bits; what RCP, FRAC and MOD compute from *; texture
//                       coordinates that are copies of inputs *
//            results    of MOVA, of stores, and of RCP, FRAC and MOD *
//            both       of instructions that only move or test bits, once one of them has needed 32
//                       bits: see bit_movers.h
//
//     * by an option that is on unless the driver says otherwise: HighpOption
//
// So most shaders keep what is low up to their first texture read. With `wide` of high precision,
// `low` of low, and all others of medium:
//
//                              rises
//     AND a, b, b              nothing
//     AND c, c, wide           c: from here on bit movers need 32 bits
//     ADD a, a, c              nothing, as it computes
//     XOR d, b, low            d and b
//     TEXLD color, tex, uv     color and uv: from here on low values may rise, too
//     XOR d, d, low            low
#include "analysis/def_use/readers.h"
#include "hwpass/low/bit_movers.h"
#include "hwpass/passes.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "nur/dump/trace.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "support/vector.h"
#include "tzc/nur/api.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

// The bits of ztOPTION_DUAL16_HIGHP. All are on from the start, but for kOutputs.
enum HighpOption : uint32_t {
    kTextureCoordinates = 0x1,  // those that are inputs, or copies of one
    kReciprocals = 0x2,
    kFractions = 0x4,  // and remainders
    kOutputs = 0x20,   // all of them, also floats
};

bool storesImage(uint32_t opcode) {
    return opcode == NUR_OP_IMG_STORE || opcode == NUR_OP_IMG_STORE_3D;
}

NUR_Symbol* inputIn(const NUR_Operand* operand) {
    NUR_Symbol* variable = variableIn(operand);
    const bool isInput = variable && (variable->storageClass == NUR_STORAGE_IN ||
                                      variable->storageClass == NUR_STORAGE_INOUT);
    return isInput ? variable : nullptr;
}
bool isInputOtherThan(const NUR_Operand* operand, uint32_t nameId) {
    return inputIn(operand) && inputIn(operand)->nameId != nameId;
}

bool hasAllBits(const NUR_Symbol* variable) {
    switch (variable ? variable->nameId : uint32_t{NUR_NAME_UNKNOWN}) {
        case NUR_NAME_GL_POSITION:
        case NUR_NAME_GL_FRAG_DEPTH:
        case NUR_NAME_SUBSAMPLE_DEPTH:
        case NUR_NAME_GL_SAMPLE_POSITION:
        case NUR_NAME_GL_SAMPLE_MASK_IN:
        case NUR_NAME_GL_SAMPLE_MASK:
        case NUR_NAME_GL_IN_GL_POSITION:
            return true;
        default:
            return false;
    }
}

// An address has 32 bits, and so has its offset, whatever has been declared.
bool isAddress(uint32_t opcode, uint32_t index) {
    return takesAddress(opcode) && index < 2;
}
// Whether the source is an image, an attribute, or what is stored.
bool isWideInAccess(uint32_t opcode, uint32_t index) {
    if (takesAddress(opcode)) return index == 2 && isPlainStore(opcode);
    if (!takesImage(opcode) && !loadsAttribute(opcode)) return false;
    // In three dimensions the coordinate has the address of the slice as its third.
    const bool isInSlice = opcode == NUR_OP_IMG_LOAD_3D || opcode == NUR_OP_IMG_STORE_3D ||
                           opcode == NUR_OP_IMG_ADDR_3D;
    return index == 0 || (index == 1 && isInSlice) || (index == 2 && storesImage(opcode));
}

// Raises the operand and all that it may name, even if it is low.
void raiseSymbol(NUR_Shader* shader, NUR_Operand* operand) {
    operand->precision = NUR_PRECISION_HIGH;
    if (!namesSymbol(operand->kind)) return;
    NUR_Symbol* variable = variableIn(operand);
    const bool wasHigh = operand->symbol->precision == NUR_PRECISION_HIGH;
    operand->symbol->precision = NUR_PRECISION_HIGH;
    if (variable && !(wasHigh && variable->precision == NUR_PRECISION_HIGH))
        raiseVariable(shader, variable);
}

// Adjusts the precisions in one function, instruction by instruction. The groups are those at the
// top of this file.
class PrecisionRaiser {
  public:
    explicit PrecisionRaiser(TZC_PASS_WORKER* worker)
        : worker_(worker),
          shader_(shaderOf(worker)),
          options_(ztGetOptimizerOption()[ztOPTION_DUAL16_HIGHP]),
          bitMovers_(worker) {}

    TZC_ERR adjust(NUR_Inst* inst);

  private:
    bool isCoordinateByOption(const NUR_Inst* inst, uint32_t index) const {
        return index == 1 && options_ & kTextureCoordinates &&
               nurOpcodeIsTextureSample(inst->opcode) && !isGather(inst->opcode);
    }
    bool isRaisedByOption(uint32_t opcode) const {
        return (opcode == NUR_OP_RCP && options_ & kReciprocals) ||
               ((opcode == NUR_OP_FRAC || opcode == NUR_OP_MOD) && options_ & kFractions);
    }

    TZC_ERR raiseSource(NUR_Inst* inst, uint32_t index);
    bool endsRespectForLowp(const NUR_Inst* inst, uint32_t index) const;
    bool _tzcPREC_SrcNeedsHighp(const NUR_Inst* inst, uint32_t index) const;
    TZC_ERR raiseCopiedInputs(const NUR_Inst* inst, const NUR_Operand* copy, bool* outFound);
    TZC_ERR raiseWhatFeeds(NUR_Inst* inst, NUR_Operand* source);

    void raiseDest(NUR_Inst* inst);
    bool _tzcPREC_DestNeedsHighp(const NUR_Inst* inst) const;

    bool _tzcPREC_RaiseToHighp(NUR_Operand* operand);

    TZC_PASS_WORKER* worker_;
    NUR_Shader* shader_;
    uint32_t options_;
    BitMovers bitMovers_;
    // Whether what is low stays so in group 3. It does until the walk meets one of group 1.
    bool respectsLowp_ = true;
};

TZC_ERR PrecisionRaiser::adjust(NUR_Inst* inst) {
    TZC_TRY(bitMovers_.note(inst));
    if (bitMovers_.givesWideIntegers(inst)) respectsLowp_ = false;  // its result may be low
    for (uint32_t index = 0; index < inst->srcCount; ++index) {
        if (inst->src[index] && namesSymbol(inst->src[index]->kind))
            TZC_TRY(raiseSource(inst, index));
    }
    if (symbolIn(inst->dest)) raiseDest(inst);
    return TZC_OK;
}

// Raises the operand unless it is low and may stay so. Returns whether it had to rise.
bool PrecisionRaiser::_tzcPREC_RaiseToHighp(NUR_Operand* operand) {
    const uint32_t precision = NUR_Operand_GetPrecision(operand);
    if (precision == NUR_PRECISION_HIGH || (precision == NUR_PRECISION_LOW && respectsLowp_)) {
        return false;
    }
    raiseSymbol(shader_, operand);
    return true;
}

// ---- sources

TZC_ERR PrecisionRaiser::raiseSource(NUR_Inst* inst, uint32_t index) {
    NUR_Operand* source = inst->src[index];
    bool needsHighp = _tzcPREC_SrcNeedsHighp(inst, index);
    if (endsRespectForLowp(inst, index)) {
        respectsLowp_ = false;
        needsHighp = true;
    } else if (isCoordinateByOption(inst, index)) {
        TZC_TRY(raiseCopiedInputs(inst, source, &needsHighp));
    }
    if (needsHighp && _tzcPREC_RaiseToHighp(source) && inst->opcode == NUR_OP_MOD)
        TZC_TRY(raiseWhatFeeds(inst, source));

    // Group 2.
    const NUR_Symbol* input = inputIn(source);
    const bool isFlatInput = input && input->flags & NUR_SYMFLAG_FLAT;  // not interpolated
    if (isAddress(inst->opcode, index) || isFlatInput) raiseSymbol(shader_, source);
    return TZC_OK;
}

// Whether the source is of group 1. The other low values would not have to rise after it, but that
// makes none of them wrong.
bool PrecisionRaiser::endsRespectForLowp(const NUR_Inst* inst, uint32_t index) const {
    const NUR_Operand* source = inst->src[index];
    return hasAllBits(variableIn(source)) ||
           (isCoordinateByOption(inst, index) && isInputOtherThan(source, NUR_NAME_GL_POINT_COORD));
}

// Whether the source is of group 3.
bool PrecisionRaiser::_tzcPREC_SrcNeedsHighp(const NUR_Inst* inst, uint32_t index) const {
    const uint32_t opcode = inst->opcode;
    if (opcode == NUR_OP_CONVERT) {
        // gl_FrontFacing is but yes or no.
        return isInputOtherThan(inst->src[index], NUR_NAME_GL_FRONT_FACING) || isHighp(inst->dest);
    }
    return bitMovers_.sourceNeeds32(inst, index) || isWideInAccess(opcode, index) ||
           (index == 0 && isRaisedByOption(opcode));
}

// A coordinate that has been copied from an input needs 32 bits, and so does the input.
TZC_ERR PrecisionRaiser::raiseCopiedInputs(const NUR_Inst* inst, const NUR_Operand* copy,
                                           bool* outFound) {
    if (hasUniform(copy->symbol)) return TZC_OK;
    TZC_TRY(needDefUse(worker_));
    for (uint32_t def : defsReaching(worker_->duInfo, inst, copy)) {
        const NUR_Inst* writer = defAt(worker_->duInfo, def)->inst;
        if (!isRealInst(writer) || writer->opcode != NUR_OP_MOV || !inputIn(writer->src[0]))
            continue;
        raiseSymbol(shader_, writer->src[0]);
        *outFound = true;
    }
    return TZC_OK;
}

// Raises all that the source of a remainder is computed from: the remainder is worthless unless the
// source is exact. It ends at values that are high already.
TZC_ERR PrecisionRaiser::raiseWhatFeeds(NUR_Inst* inst, NUR_Operand* source) {
    TZC_TRY(needDefUse(worker_));
    const TZC_DU_INFO* du = worker_->duInfo;
    Vector<uint32_t> defs(worker_->mm);
    for (uint32_t def : defsReaching(du, inst, source)) TZC_TRY(defs.push(def));
    while (!defs.empty()) {
        NUR_Inst* writer = defAt(du, defs.pop())->inst;
        if (!isRealInst(writer)) continue;
        for (NUR_Operand* fed : sourcesOf(writer)) {
            if (!symbolIn(fed) || !_tzcPREC_RaiseToHighp(fed)) continue;
            for (uint32_t def : defsReaching(du, writer, fed)) TZC_TRY(defs.push(def));
        }
    }
    return TZC_OK;
}

// ---- results

void PrecisionRaiser::raiseDest(NUR_Inst* inst) {
    if (_tzcPREC_DestNeedsHighp(inst)) _tzcPREC_RaiseToHighp(inst->dest);
    const NUR_Symbol* variable = variableIn(inst->dest);
    const bool isOutput = variable && (variable->storageClass == NUR_STORAGE_OUT ||
                                       variable->storageClass == NUR_STORAGE_INOUT);
    if (isOutput &&
        (options_ & kOutputs || hasAllBits(variable) ||
         innermostType(shader_, variable->typeId).flags & NUR_BUILTIN_INTEGER_OR_BOOL)) {
        raiseSymbol(shader_, inst->dest);
    }
}

// Whether the result is of group 3.
bool PrecisionRaiser::_tzcPREC_DestNeedsHighp(const NUR_Inst* inst) const {
    const uint32_t opcode = inst->opcode;
    return isPlainStore(opcode) || storesImage(opcode) || opcode == NUR_OP_VX_IMG_STORE ||
           opcode == NUR_OP_MOVA || isRaisedByOption(opcode) || bitMovers_.resultNeeds32(inst);
}

}  // namespace

void TZC_ADJPRECISION_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_MIDDLE | TZC_PASS_LEVEL_LOW;
}

uint32_t TZC_ADJPRECISION_NeedRun(TZC_PASS_WORKER* worker) {
    return hasPrecisions(shaderOf(worker));
}

TZC_ERR TZC_ADJPRECISION_Perform(TZC_PASS_WORKER* worker) {
    // It removes what is never reached, which the chains would do in the middle of the walk.
    TZC_TRY(require(worker, TZC_PASS_NEEDS_CFG));
    for (NUR_Function* function : functionsOf(shaderOf(worker))) {
        PrecisionRaiser raiser(worker);
        for (NUR_Inst* inst : instsOf(function)) TZC_TRY(raiser.adjust(inst));
    }
    dumpIfVerbose(shaderOf(worker), "After Adjust Precision");
    return TZC_OK;
}
