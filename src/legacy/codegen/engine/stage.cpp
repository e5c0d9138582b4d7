// Prologues bring inputs into the form that the language has, epilogues outputs into the chip's.
#include "legacy/codegen/engine/stage.h"

#include "legacy/codegen/engine/operands.h"

using namespace tzc;
using namespace tzc::cg;
using namespace mcField;

namespace {

const ztATTRIBUTE* usedInput(const ztLINKTREE* tree, int32_t name) {
    return attributesOf(tree->shader).find([&](const ztATTRIBUTE* attribute) {
        return sl::isBuiltin(attribute, name) && tree->attributeArray[attribute->index].inUse;
    });
}

const ztOUTPUT* findOutput(const ztSHADER* shader, int32_t name) {
    return outputsOf(shader).find([&](const ztOUTPUT* output) {
        return sl::isBuiltin(output, name) && output->tempIndex != ztNO_TEMP;
    });
}

ztSTATUS placeFloat(ztCODEGEN* codegen, TZC_MC_INST& inst, uint32_t slot, float value) {
    ztCG_CONSTANT constant;
    TZC_TRY(_ztCG_AllocConstFloat1(codegen, &constant, value));
    _ztCG_SetConstSource(inst, slot, constant);
    return ztSTATUS_OK;
}

// Copies the position out of r0, for one of two reasons: the depth will be written there, or the
// chip has left out the w of the position. That is then the reciprocal of a varying. In dual-16
// code each thread has its own position: r0 is that of thread 0, and r1 that of thread 1.
ztSTATUS preparePosition(ztCODEGEN* codegen) {
    const ztLINKTREE* tree = codegen->tree;
    if (tree->shader->type != ztSHADER_TYPE_FRAGMENT) return ztSTATUS_OK;
    const ztATTRIBUTE* w =
        codegen->preparesPositionW ? usedInput(tree, ztBUILTIN_POSITION_W) : nullptr;
    const bool isOverwritten =
        usedInput(tree, ztBUILTIN_POSITION) && findOutput(tree->shader, ztBUILTIN_DEPTH);
    if (!w && !isOverwritten) return ztSTATUS_OK;

    ztCG_PLACE place;
    TZC_TRY(takeScratch(codegen, {.type = ztTYPE_FLOAT_X4, .rows = 1u + codegen->hasPositionPair},
                        &place));
    codegen->positionRegister = place.reg;
    const uint32_t threads = 1 + codegen->hasPositionPair;
    for (uint32_t thread = 0; thread < threads; ++thread) {
        const auto write = [&](uint32_t opcode, uint32_t mask, const TZC_MC_SRC& source) {
            TZC_MC_INST inst = instruction(opcode);
            setDest(inst, place.reg + thread, mask);
            _ztCG_SetSource(inst, 2, source);
            if (codegen->hasPositionPair) setThread(inst, MC_THREAD_0 + thread);
            mcSet(inst, kDestHighPrecision, codegen->hasPositionPair);
            return _ztCG_EmitInstruction(codegen, inst);
        };
        const uint32_t type = codegen->hasPositionPair ? MC_SRC_HIGH_TEMP : MC_SRC_TEMP;
        const uint32_t given = thread;  // r0 or r1
        TZC_TRY(write(MC_OP_MOV, ztSL_ENABLE_XYZW, registerSource(type, given, kMcSwizzleXyzw)));
        if (w)
            TZC_TRY(write(MC_OP_RCP, ztSL_ENABLE_W, tempSource(w->inputIndex, ztSL_SWIZZLE_XXXX)));
    }
    return ztSTATUS_OK;
}

// With a flag of the link, the front is what the chip takes for the back. And the chip gives a
// float, so a shader that wants a bool needs the instruction without the flag too.
ztSTATUS prepareFace(ztCODEGEN* codegen) {
    const ztATTRIBUTE* face = usedInput(codegen->tree, ztBUILTIN_FRONT_FACING);
    const bool isFloat = !face || sl::isFloat(sl::read(face).format);
    if (!codegen->frontFacingPrologue && isFloat) return ztSTATUS_OK;
    ztCG_PLACE place;
    TZC_TRY(takeScratch(codegen, {.type = ztTYPE_FLOAT}, &place));
    codegen->frontFacingRegister = place.reg;
    codegen->frontFacingEnable = place.enable;
    TZC_MC_INST set = instruction(MC_OP_SET, isFloat ? MC_TYPE_F32 : MC_TYPE_S32);
    mcSet(set, kCondition, codegen->frontFacingPrologue ? MC_COND_NOT : MC_COND_NZ);
    setDest(set, place.reg, place.enable);
    _ztCG_SetSource(set, 0, registerSource(MC_SRC_FACE, 0, ztSL_SWIZZLE_XXXX));
    return _ztCG_EmitInstruction(codegen, set);
}

// Whether the fragment is a helper. The chip has a condition for it, and no register. Its readers
// expect it in x.
ztSTATUS prepareHelper(ztCODEGEN* codegen) {
    if (!usedInput(codegen->tree, ztBUILTIN_HELPER_INVOCATION)) return ztSTATUS_OK;
    ztCG_PLACE place;
    TZC_TRY(takeScratch(codegen, {.type = ztTYPE_FLOAT, .isAligned = true}, &place));
    codegen->helperRegister = place.reg;
    TZC_MC_INST set = instruction(MC_OP_SET, MC_TYPE_S32);
    mcSet(set, kCondition, MC_COND_HLP);
    setDest(set, place.reg, place.enable);
    return _ztCG_EmitInstruction(codegen, set);
}

// y becomes 1 - y.
ztSTATUS preparePointCoord(ztCODEGEN* codegen) {
    if (!codegen->pointCoordPrologue) return ztSTATUS_OK;
    TZC_MC_INST add = instruction(MC_OP_ADD);
    setDest(add, codegen->pointCoordRegister, ztSL_ENABLE_Y);
    TZC_TRY(placeFloat(codegen, add, 0, 1));
    _ztCG_SetSource(add, 2, readDest(add));
    _ztCG_SetSourceNeg(add, 2);
    return _ztCG_EmitInstruction(codegen, add);
}

// Outputs start at x, so there is no shift to think of.
ztSTATUS writeOutput(ztCODEGEN* codegen, TZC_MC_INST& inst, const ztOUTPUT* output, uint32_t mask) {
    uint32_t shift;
    return _ztCG_SetDest(codegen, inst,
                         sl::target(output->tempIndex, mask, ztSL_FLOAT, ztPRECISION_MEDIUM), {},
                         &shift);
}

// z becomes (z + w) / 2.
ztSTATUS convertDepthRange(ztCODEGEN* codegen) {
    const ztOUTPUT* position = findOutput(codegen->tree->shader, ztBUILTIN_POSITION);
    if (codegen->stageKind != ztSHADER_TYPE_VERTEX || !(codegen->flags & ztLINK_DEPTH_RANGE) ||
        !position)
        return ztSTATUS_OK;
    TZC_MC_INST add = instruction(MC_OP_ADD), halve = instruction(MC_OP_MUL);
    TZC_TRY(writeOutput(codegen, add, position, ztSL_ENABLE_Z));
    _ztCG_SetSource(add, 0, readDest(add));
    _ztCG_SetSource(add, 2, tempSource(readDest(add).reg, ztSL_SWIZZLE_WWWW));
    TZC_TRY(_ztCG_EmitInstruction(codegen, add));
    copyDest(halve, add);
    _ztCG_SetSource(halve, 0, readDest(add));
    TZC_TRY(placeFloat(codegen, halve, 1, 0.5f));
    return _ztCG_EmitInstruction(codegen, halve);
}

ztSTATUS emitNop(ztCODEGEN* codegen) {
    return _ztCG_AppendInstruction(codegen, {});
}

// A DP4 and a TEXKILL lie behind the end. The driver moves the end over them to drop black, clear
// fragments. The others then have the sum of their channels for alpha.
ztSTATUS emitColorEpilogue(ztCODEGEN* codegen) {
    if (codegen->stageKind != ztSHADER_TYPE_FRAGMENT ||
        !(codegen->flags & ztLINK_FRAGMENT_POST_PASS))
        return ztSTATUS_OK;
    const ztSHADER* shader = codegen->tree->shader;
    const ztOUTPUT* color = findOutput(shader, ztBUILTIN_COLOR);
    const auto isOtherColor = [&](const ztOUTPUT* output) {
        return output != color && sl::isBuiltin(output, ztBUILTIN_COLOR);
    };
    if (!color || outputsOf(shader).find(isOtherColor)) return ztSTATUS_OK;
    if (!_ztCG_GetCurrentPc(codegen)) TZC_TRY(emitNop(codegen));

    auto& [sum, kill] = codegen->colorEpilogue;
    kill = instruction(MC_OP_TEXKILL);
    mcSet(kill, kCondition, MC_COND_LT);
    TZC_TRY(writeOutput(codegen, kill, color, ztSL_ENABLE_XYZW));
    _ztCG_SetSource(kill, 0, tempSource(readDest(kill).reg, ztSL_SWIZZLE_WWWW));
    TZC_TRY(placeFloat(codegen, kill, 1, 1.0f / 256));
    sum = instruction(MC_OP_DP4);
    setDest(sum, readDest(kill).reg, ztSL_ENABLE_W);
    _ztCG_SetSource(sum, 0, readDest(kill));
    TZC_TRY(placeFloat(codegen, sum, 1, 1));

    TZC_TRY(_ztCG_EmitInstruction(codegen, sum));
    codegen->endBehindSum = _ztCG_GetCurrentPc(codegen);
    TZC_TRY(_ztCG_EmitInstruction(codegen, kill));
    codegen->endBehindKill = _ztCG_GetCurrentPc(codegen);
    return ztSTATUS_OK;
}

}  // namespace

namespace tzc::cg {

ztSTATUS emitPrologues(ztCODEGEN* codegen) {
    TZC_TRY(preparePosition(codegen));
    TZC_TRY(prepareFace(codegen));
    TZC_TRY(prepareHelper(codegen));
    return preparePointCoord(codegen);
}

ztSTATUS emitEpilogues(ztCODEGEN* codegen) {
    codegen->mainEnd = _ztCG_GetCurrentPc(codegen);
    TZC_TRY(convertDepthRange(codegen));
    // Where there is no code yet, a nop will come: from emitColorEpilogue, or else from below.
    codegen->endPC = std::max(_ztCG_GetCurrentPc(codegen), 1u);
    TZC_TRY(emitColorEpilogue(codegen));
    // A jump to the end of main leads right behind it, where no function may begin. And a program
    // has at least one instruction.
    const bool needsNop = codegen->functions.size() > 1 || !_ztCG_GetCurrentPc(codegen);
    return needsNop ? emitNop(codegen) : ztSTATUS_OK;
}

}  // namespace tzc::cg
