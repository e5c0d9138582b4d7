// Raises to high precision what the chip cannot do with 16 bits, whatever the shader has declared.
// More bits never make a result wrong. The precision belongs to the symbol, so all that write and
// read a value rise together. What rises:
//
//     always               addresses and offsets, inputs that are not interpolated, outputs of
//                          integers, and the variables that hasAllBits() names
//     unless it is low     the image, attribute or indexed sampler that is accessed, what is
//                          stored, what a gather reads, what is converted from an input or to 32
//                          bits, and the results of MOVA and of stores
//     the same, once       what only moves or tests bits: bit operations, selections, and what
//     one of them has      texture and image reads give; see bitMoversNeed32_
//     met 32 bits
//     by option            what HighpOption names
//
// Low precision is no exception any more once respectsLowp_ is off.
#include "analysis/def_use/readers.h"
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

// The bits of ztOPTION_DUAL16_HIGHP: what the driver wants with high precision besides.
enum HighpOption : uint32_t {
    kTextureCoordinates = 0x1,
    kReciprocals = 0x2,
    kFractions = 0x4,
    kOutputs = 0x20,
};

bool isBitwise(const NUR_Inst* inst) {
    return inst->opcode >= NUR_OP_AND_BITWISE && inst->opcode <= NUR_OP_NOT_BITWISE;
}
bool testsTopBit(const NUR_Inst* inst) {
    return inst->condition >= NUR_COND_ANYMSB && inst->condition <= NUR_COND_SELMSB;
}
bool isWhole(const NUR_Operand* operand) {
    return typeInfo(operand).flags & NUR_BUILTIN_INTEGER_OR_BOOL;
}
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

// Whether the source is an address, an offset, an image, or what is stored.
bool isWideInAccess(uint32_t opcode, uint32_t index) {
    if (takesAddress(opcode)) return index < 2 || isPlainStore(opcode);
    if (!takesImage(opcode) && !loadsAttribute(opcode)) return false;
    // In three dimensions the coordinate has the address of the slice as its third.
    const bool isInSlice = opcode == NUR_OP_IMG_LOAD_3D || opcode == NUR_OP_IMG_STORE_3D ||
                           opcode == NUR_OP_IMG_ADDR_3D;
    return index == 0 || (index == 1 && isInSlice) || (index == 2 && storesImage(opcode));
}

// An index may choose any register of a variable, so all must be alike.
void raiseSymbol(NUR_Shader* shader, NUR_Operand* operand) {
    operand->precision = NUR_PRECISION_HIGH;
    if (!namesSymbol(operand->kind)) return;
    NUR_Symbol* variable = variableIn(operand);
    const bool wasHigh = operand->symbol->precision == NUR_PRECISION_HIGH;
    operand->symbol->precision = NUR_PRECISION_HIGH;
    if (!variable || (wasHigh && variable->precision == NUR_PRECISION_HIGH)) return;
    variable->precision = NUR_PRECISION_HIGH;
    const uint32_t first = firstRegOf(variable);
    if (first == NUR_NONE) return;
    const uint32_t end =
        std::max(first + NUR_Symbol_GetVirRegCount(shader, variable), variable->endVirReg);
    for (uint32_t number = first; number < end; ++number) {
        NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(shader, number);
        if (reg) reg->precision = NUR_PRECISION_HIGH;
    }
}

// Adjusts the precisions in one function, in one walk through its code.
class PrecisionRaiser {
  public:
    explicit PrecisionRaiser(TZC_PASS_WORKER* worker)
        : worker_(worker),
          shader_(shaderOf(worker)),
          options_(ztGetOptimizerOption()[ztOPTION_DUAL16_HIGHP]) {}

    TZC_ERR adjust(NUR_Inst* inst);

  private:
    TZC_ERR noteHighp(NUR_Inst* inst);
    TZC_ERR noteSelection(NUR_Inst* inst);
    bool _tzcPREC_SrcNeedsHighp(const NUR_Inst* inst, uint32_t index);
    TZC_ERR textureSourceNeedsHighp(NUR_Inst* inst, uint32_t index, bool* outNeedsIt);
    bool _tzcPREC_DestNeedsHighp(const NUR_Inst* inst) const;
    bool _tzcPREC_RaiseToHighp(NUR_Operand* operand);
    TZC_ERR raiseWhatFeeds(NUR_Inst* inst, NUR_Operand* source);
    bool isRaisedByOption(uint32_t opcode) const {
        return (opcode == NUR_OP_RCP && options_ & kReciprocals) ||
               ((opcode == NUR_OP_FRAC || opcode == NUR_OP_MOD) && options_ & kFractions);
    }
    // Builds the chains when they are first needed: most shaders need none. Raising a precision
    // changes no instruction, so they stay good.
    TZC_ERR needDefUse() {
        return worker_->duInfo ? TZC_OK : require(worker_, TZC_PASS_NEEDS_DU_CHAINS);
    }

    TZC_PASS_WORKER* worker_;
    NUR_Shader* shader_;
    uint32_t options_;
    // What only moves or tests bits must work with as many as whatever gave it the value. The walk
    // follows no values for that: the first of these instructions that needs 32 bits sets this, and
    // from there on all get 32. Arithmetic never sets it, but
    //
    //     a bit operation on a value or number of 32 bits
    //     a read of a texture or image of high precision; on older chips of any that gives integers
    //     a gather, and a texture read through a sampler out of an array
    //     a selection, as noteSelection() tells
    bool bitMoversNeed32_ = false;
    // Low precisions are left alone. The first value that needs 32 bits though it may have been
    // declared low, such as gl_FragDepth, ends that for the rest of the function. For the other
    // values it would not have to, but more bits are never wrong.
    bool respectsLowp_ = true;
};

// Whether the source's bits beyond 16 matter. A float in the code is rounded like what it meets,
// but an integer needs all of its bits.
bool hasWideBits(const NUR_Operand* source) {
    return isHighp(source) && !(source->kind == NUR_OPND_IMMEDIATE && isFloat(source));
}

// A selection takes its type from source 0, which it tests, and the chip cuts or widens all its
// values as if they had that type. Floats among floats and integers among integers survive this:
//
//     CSELECT.gz i, j, wide, j    then ADD j, i, i          only integers: 16 bits will do
//                                 then ADD f, float i, 1    i has the bits of a float: 32 for all
//
// One that tests the top bit wants source 0 as wide as its result.
TZC_ERR PrecisionRaiser::noteSelection(NUR_Inst* inst) {
    if (testsTopBit(inst)) {
        bitMoversNeed32_ |= isHighp(inst->dest) && !isHighp(inst->src[0]);
        return TZC_OK;
    }
    if (bitMoversNeed32_ ||
        (!isHighp(inst->dest) && std::ranges::none_of(sourcesOf(inst), hasWideBits))) {
        return TZC_OK;
    }
    const bool isResultWhole = isWhole(inst->dest);
    bitMoversNeed32_ = isWhole(inst->src[0]) != isResultWhole;
    if (bitMoversNeed32_) return TZC_OK;
    TZC_TRY(needDefUse());
    return forEachUsageOfResult(worker_->duInfo, inst, [&](const TZC_DU_USAGE* usage) {
        bitMoversNeed32_ |= !isOutputUsage(usage) && isWhole(usage->operand) != isResultWhole;
        return TZC_OK;
    });
}

TZC_ERR PrecisionRaiser::noteHighp(NUR_Inst* inst) {
    const bool samples = nurOpcodeIsTextureSample(inst->opcode);
    if (isBitwise(inst)) {
        bitMoversNeed32_ |= std::ranges::any_of(sourcesOf(inst), [](const NUR_Operand* source) {
            return isHighp(source) ||
                   (source->kind == NUR_OPND_IMMEDIATE && !NUR_Operand_ImmFits16Bit(source));
        });
    }
    if (samples || readsImage(inst->opcode)) bitMoversNeed32_ |= isHighp(inst->src[0]);
    // On older chips this goes for every texture that gives integers, also those of low precision.
    if (samples && isWhole(inst->dest) && !isHighp(inst->dest) &&
        !tzcHW_HasFeature(hwConfigOf(worker_), TZC_HW_INST_STATES_V2)) {
        bitMoversNeed32_ = true;
        respectsLowp_ = false;
    }
    return inst->opcode == NUR_OP_CSELECT ? noteSelection(inst) : TZC_OK;
}

// Also notes what the answer means for the instructions that follow.
bool PrecisionRaiser::_tzcPREC_SrcNeedsHighp(const NUR_Inst* inst, uint32_t index) {
    const NUR_Operand* source = inst->src[index];
    const uint32_t opcode = inst->opcode;
    const bool onlyMovesBits =
        isBitwise(inst) || (opcode == NUR_OP_CSELECT && (!testsTopBit(inst) || index == 0));
    if (hasAllBits(variableIn(source))) {
        respectsLowp_ = false;
        return true;
    }
    if (onlyMovesBits) return bitMoversNeed32_;
    if (opcode == NUR_OP_CONVERT) {
        // gl_FrontFacing is but yes or no.
        return isInputOtherThan(source, NUR_NAME_GL_FRONT_FACING) || isHighp(inst->dest);
    }
    // A gather works with 32 bits throughout.
    if (opcode == NUR_OP_TEXLD_GATHER || opcode == NUR_OP_TEXLD_GATHER_PCF) {
        return bitMoversNeed32_ = true;
    }
    return isWideInAccess(opcode, index) || (index == 0 && isRaisedByOption(opcode));
}

// Source 0 is the sampler, which may have been chosen from an array, and source 1 the coordinate,
// which raises the input that it was copied from.
TZC_ERR PrecisionRaiser::textureSourceNeedsHighp(NUR_Inst* inst, uint32_t index, bool* outNeedsIt) {
    const NUR_Operand* source = inst->src[index];
    const bool isCoordinate = index == 1 && options_ & kTextureCoordinates;
    if (isCoordinate && isInputOtherThan(source, NUR_NAME_GL_POINT_COORD)) {
        respectsLowp_ = false;
        *outNeedsIt = true;
        return TZC_OK;
    }
    if (hasUniform(source->symbol) || (index != 0 && !isCoordinate)) return TZC_OK;
    TZC_TRY(needDefUse());
    for (uint32_t def : defsReaching(worker_->duInfo, inst, source)) {
        const NUR_Inst* writer = defAt(worker_->duInfo, def)->inst;
        if (!isRealInst(writer)) continue;
        if (isCoordinate && writer->opcode == NUR_OP_MOV && inputIn(writer->src[0])) {
            raiseSymbol(shader_, writer->src[0]);
            *outNeedsIt = true;
        } else if (!isCoordinate && writer->opcode == NUR_OP_LDARR) {
            *outNeedsIt = bitMoversNeed32_ = true;
        }
    }
    return TZC_OK;
}

bool PrecisionRaiser::_tzcPREC_DestNeedsHighp(const NUR_Inst* inst) const {
    const uint32_t opcode = inst->opcode;
    if (isPlainStore(opcode) || storesImage(opcode) || opcode == NUR_OP_VX_IMG_STORE ||
        opcode == NUR_OP_MOVA || isRaisedByOption(opcode)) {
        return true;
    }
    return bitMoversNeed32_ &&
           (nurOpcodeIsTextureSample(opcode) || readsImage(opcode) || isBitwise(inst) ||
            (opcode == NUR_OP_CSELECT && !testsTopBit(inst)));
}

// Returns whether it did.
bool PrecisionRaiser::_tzcPREC_RaiseToHighp(NUR_Operand* operand) {
    const uint32_t precision = NUR_Operand_GetPrecision(operand);
    if (precision == NUR_PRECISION_HIGH || (precision == NUR_PRECISION_LOW && respectsLowp_)) {
        return false;
    }
    raiseSymbol(shader_, operand);
    return true;
}

// Raises all that the value is computed from. It is the dividend of a remainder, which is worthless
// unless the dividend is exact.
TZC_ERR PrecisionRaiser::raiseWhatFeeds(NUR_Inst* inst, NUR_Operand* source) {
    TZC_TRY(needDefUse());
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

TZC_ERR PrecisionRaiser::adjust(NUR_Inst* inst) {
    TZC_TRY(noteHighp(inst));
    for (uint32_t index = 0; index < inst->srcCount; ++index) {
        NUR_Operand* source = inst->src[index];
        if (!source || !namesSymbol(source->kind)) continue;
        bool needsIt = _tzcPREC_SrcNeedsHighp(inst, index);
        if (!needsIt && nurOpcodeIsTextureSample(inst->opcode)) {
            TZC_TRY(textureSourceNeedsHighp(inst, index, &needsIt));
        }
        if (needsIt && _tzcPREC_RaiseToHighp(source) && inst->opcode == NUR_OP_MOD) {
            TZC_TRY(raiseWhatFeeds(inst, source));
        }
        // An address has 32 bits, whatever has been declared; so has an input that is not
        // interpolated.
        const bool isAddress = takesAddress(inst->opcode) && index < 2;
        if (isAddress || (inputIn(source) && inputIn(source)->flags & NUR_SYMFLAG_FLAT)) {
            raiseSymbol(shader_, source);
        }
    }
    if (!symbolIn(inst->dest)) return TZC_OK;
    if (_tzcPREC_DestNeedsHighp(inst)) _tzcPREC_RaiseToHighp(inst->dest);

    const NUR_Symbol* variable = variableIn(inst->dest);
    const bool isOutput = variable && (variable->storageClass == NUR_STORAGE_OUT ||
                                       variable->storageClass == NUR_STORAGE_INOUT);
    if (isOutput &&
        (options_ & kOutputs || hasAllBits(variable) ||
         innermostType(shader_, variable->typeId).flags & NUR_BUILTIN_INTEGER_OR_BOOL)) {
        raiseSymbol(shader_, inst->dest);
    }
    return TZC_OK;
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
