// The passes that take a shader from the middle to the low level: three sets of patterns, and
// later, when the optimiser is through with it, integer division.
#include "config/chip.h"
#include "hep.h"
#include "lower/array_access.h"
#include "lower/passes.h"
#include "lower/patterns/common.h"
#include "lower/patterns/wide.h"
#include "nur/code/opcode_table.h"
#include "nur/dump/trace.h"
#include "support/try.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

constexpr char kTitle[] = "After Lowered to LowLevel.";

// ---- the lists of set A

// After a wide instruction was split, the walk goes on at the first half, so that the patterns see
// both.
constexpr TZC_PATTERN kAfterSplit[] = {{{}, {}, TZC_PATTERN_KEEP | TZC_PATTERN_RESUME_AT_NEW}};

// The legacy code generator has forms of its own for these.
bool isLeftToLegacy(uint32_t opcode) {
    return nurOpcodeIsTextureSample(opcode) || opcode == NUR_OP_DOT || opcode == NUR_OP_BITINSERT ||
           opcode == NUR_OP_UCARRY;
}

PatternList visionList(uint32_t opcode) {
    if (!chipHas(TZC_HW_VX2)) return {};
    // This prints a message, and the compile goes on. A kernel whose calls cl_intrinsics.cpp has
    // converted was refused there.
    if (opcode == NUR_OP_VX_DP2X16 || opcode == NUR_OP_VX_SELECTADD) {
        ztoOS_Print("Error: opcode %s is not supported in VX2", NUR_OpcodeNames[opcode]);
    }
    return visionPatterns(opcode);
}

template <auto... families>
PatternList firstOf(uint32_t opcode) {
    PatternList list;
    (void)(... || !(list = families(opcode)).empty());
    return list;
}

constexpr auto generalList =
    firstOf<movePatterns, swizzlePatterns, anyAllPatterns, bitPatterns, arithmeticPatterns,
            comparisonPatterns, branchPatterns, memoryPatterns, arrayPatterns, divisionPatterns,
            functionPatterns, texturePatterns, shadowPatterns, longPatterns, imageQueryPatterns>;

// ---- the runs

// How an instruction is compared with a pattern's. Each set has a name for it, known outside. Set A
// splits wide instructions, so the second one of a pattern may not be one yet.
bool _tzcLOWER_CmpOpcodeA(TZC_PATTERN_CONTEXT* context, const TZC_PATTERN_INST* row,
                          const NUR_Inst* inst) {
    return hasOpcode(context, row, inst) && !isTooWide(inst);
}
constexpr auto _tzcLOWER_CmpOpcodeB = hasOpcode;
constexpr auto _tzcLOWER_CmpOpcodeC = hasOpcode;

// What the low level lacks, or has on some chips only.
TZC_ERR _tzcLOWER_RunM2LPatternsA(TZC_COMPILE_PARAM* request, TZC_LOWER_CONTEXT* context) {
    return runPatternSet(context, request, _tzcLOWER_GetM2LPatternsA, _tzcLOWER_CmpOpcodeA);
}
// One instruction for each channel, where the chip computes one at a time.
TZC_ERR _tzcLOWER_RunM2LPatternsB(TZC_COMPILE_PARAM* request, TZC_LOWER_CONTEXT* context) {
    return runPatternSet(context, request, _tzcLOWER_GetM2LPatternsB, _tzcLOWER_CmpOpcodeB);
}
// What those scalar instructions become.
TZC_ERR _tzcLOWER_RunM2LPatternsC(TZC_COMPILE_PARAM* request, TZC_LOWER_CONTEXT* context) {
    return runPatternSet(context, request, _tzcLOWER_GetM2LPatternsC, _tzcLOWER_CmpOpcodeC);
}
TZC_ERR _tzcLOWER_RunM2LDivModPatterns(TZC_COMPILE_PARAM* request, TZC_LOWER_CONTEXT* context) {
    return runPatternSet(context, request, _tzcLOWER_GetM2LDivModPatterns, _tzcLOWER_CmpOpcodeC);
}

// The data of both passes begins with whether registers will be allocated.
void begin(TZC_PASS_WORKER* worker, TZC_LOWER_CONTEXT* context) {
    NUR_Shader* shader = shaderOf(worker);
    if (worker->passData) shader->state->isNewRegAlloc = *static_cast<uint32_t*>(worker->passData);
    tzcLOWER_InitContext(shader, context, hwConfigOf(worker), worker->mm);
}

void setProperty(TZC_PASS_PROPERTY* property, uint32_t level) {
    property->flags = TZC_PASS_ALWAYS_RUNS;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= level;
    property->optionKind = TZC_OPTION_LOWERM2L;
}

}  // namespace

PatternList tzc::_tzcLOWER_GetM2LPatternsA(TZC_PATTERN_CONTEXT* context, NUR_Inst* inst) {
    const uint32_t opcode = inst->opcode;
    if (isTooWide(inst)) {
        check(context, _tzcLOWER_SplitWideInst(context, inst));
        return kAfterSplit;
    }
    if (nurOpcodeIsVisionExtension(opcode)) return visionList(opcode);
    if (isLeftToLegacy(opcode) && !hasFullLinker(context, inst)) return {};
    if (opcode == NUR_OP_CONVERT) return conversionPatterns(inst);
    return generalList(opcode);
}

void TZC_LOWERM2L_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    setProperty(property, TZC_PASS_LEVEL_MIDDLE);
}

uint32_t TZC_LOWERM2L_NeedRun(TZC_PASS_WORKER* worker) {
    return shaderOf(worker)->level == NUR_LEVEL_MIDDLE;
}

TZC_ERR TZC_LOWERM2L_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    TZC_LOWER_CONTEXT context;
    begin(worker, &context);
    SpoilsIfChanged spoils(worker, context);  // reports it when the pass returns

    // Indexed operands, and those of other vertices, get instructions of their own.
    uint32_t hasLoweredAccesses = 0;
    const TZC_ERR result =
        tzcLOWER_LowerAttrAndArrayAccess(shader, context.hwConfig, &hasLoweredAccesses);
    context.hasAnySetChanged = hasLoweredAccesses;
    TZC_TRY(result);
    TZC_TRY(_tzcLOWER_RunM2LPatternsA(worker->compileParam, &context));
    TZC_TRY(_tzcLOWER_RunM2LPatternsB(worker->compileParam, &context));
    // The legacy code generator has forms of its own for scalar instructions.
    if (usesFullLinker(context.hwConfig)) {
        TZC_TRY(_tzcLOWER_RunM2LPatternsC(worker->compileParam, &context));
    }
    shader->level = NUR_LEVEL_MIDDLE_LOWERED;
    dumpIfAsked(shader, kTitle);
    return TZC_OK;
}

void TZC_LOWERM2LDIVMOD_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    setProperty(property, TZC_PASS_LEVEL_LOW);
}

uint32_t TZC_LOWERM2LDIVMOD_NeedRun(TZC_PASS_WORKER* worker) {
    // The shader keeps this level until the optimiser is through.
    return shaderOf(worker)->level == NUR_LEVEL_MIDDLE_LOWERED;
}

TZC_ERR TZC_LOWERM2LDIVMOD_Perform(TZC_PASS_WORKER* worker) {
    TZC_LOWER_CONTEXT context;
    begin(worker, &context);
    SpoilsIfChanged spoils(worker, context);
    // As above, the legacy code generator does it itself.
    if (usesFullLinker(context.hwConfig)) {
        TZC_TRY(_tzcLOWER_RunM2LDivModPatterns(worker->compileParam, &context));
    }
    if (auto* data = static_cast<TZC_LOWERM2LDIVMOD_PASS_DATA*>(worker->passData))
        data->hasDivided = context.hasAnySetChanged;
    dumpIfAsked(shaderOf(worker), kTitle);
    return TZC_OK;
}
