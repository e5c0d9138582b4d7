// What a front end may have forgotten in a shader, or cannot have meant. Whatever comes later in a
// link takes the code for sound.
//
// This file calls all checks, and the order of the calls is that of the messages. A new check goes
// into the file of its subject, with its line in checks.h and its call below:
//
//     declarations.cpp  the shader's settings, uniforms, variables and outputs, without its code
//     blocks.cpp        how uniform and storage blocks list their members
//     places.cpp        where in their block these members lie
//     flow.cpp          where functions end, jumps and calls lead, and what never runs
//     arguments.cpp     whether functions use their arguments as declared
//     kernels.cpp       the chosen kernel, and what its body gets
//     instructions.cpp  an instruction by itself, and what must stand beside it
//     sources.cpp       which uniforms and inputs an instruction reads, and how
//     builtins.cpp      which stages have which built-in inputs, and what these hold
//     accesses.cpp      the address of a block, and the place in it
//     pointers.cpp      temps that are taken for addresses
//     offsets.cpp       numbers of invocations that are taken for places in bytes
//     primitives.cpp    layouts of tessellation and geometry, and the vertices that they read
//     vertices.cpp      those that a geometry shader emits
//     textures.cpp      texture loads: their coordinates and what modifies them
//     images.cpp        reads and writes of images: their shape, their texels and qualifiers
//     unconverted.cpp   floats that are taken for integers, or the other way round
//     early_reads.cpp   what is read before it is written
//     temps.cpp         what is never written
//     stages.cpp        outputs that another stage or the chip waits for in vain
//
// The functions check...() refuse what has no meaning, and end the link. The functions warnOf...()
// tell of what is legal but odd, and change nothing; most tell of a kind of Doubt once for a
// shader. All links pay for these checks, so a new one joins the walk through the code in
// checkCode() and adds none of its own.
#include "legacy/link/handed_over/early_reads.h"
#include "legacy/link/handed_over/flow.h"
#include "legacy/link/handed_over/offsets.h"
#include "legacy/link/handed_over/pointers.h"
#include "legacy/link/handed_over/temps.h"
#include "legacy/link/handed_over/textures.h"
#include "legacy/link/handed_over/vertices.h"
#include "legacy/shader/shader.h"
#include "support/destroyed.h"

namespace tzc::tree {

namespace {

ztSTATUS checkRecords(HandedOver& handed) {
    const ztSHADER* shader = handed.shader;
    TZC_TRY(checkTempCount(shader));
    TZC_TRY(checkClient(shader));
    warnOfVersion(shader);
    warnOfMergedObject(shader);
    TZC_TRY(checkKernel(shader));
    TZC_TRY(checkFunctionEnds(shader));
    TZC_TRY(checkPosition(shader));
    TZC_TRY(checkColors(shader));
    warnOfColorLocation(shader);
    TZC_TRY(checkLayout(shader));
    // These two go over the code already, so that nothing is told of code that they refuse.
    TZC_TRY(checkJumps(shader));
    TZC_TRY(checkGroups(shader));
    TZC_TRY(checkTypes(shader));
    TZC_TRY(checkStructures(shader));
    TZC_TRY(checkUniformNames(shader));
    warnOfBlocks(handed);
    warnOfTwinCounter(shader);
    warnOfUncalledKernel(shader);
    warnOfLocalMemory(handed);
    warnOfComputedOutput(shader);
    return ztSTATUS_OK;
}

ztSTATUS checkCode(HandedOver& handed) {
    const ztSHADER* shader = handed.shader;
    Textures textures(handed);
    Reach reach(handed);
    Temps temps(handed);
    EarlyReads earlyReads(shader);
    Pointers pointers(handed);
    Offsets offsets(handed);
    Vertices vertices(shader);
    const bool isGeometry = shader->type == ztSHADER_TYPE_GEOMETRY;
    TZC_TRY(reach.prepare());
    TZC_TRY(temps.prepare());
    TZC_TRY(earlyReads.prepare());
    TZC_TRY(pointers.prepare());
    TZC_TRY(offsets.prepare());
    for (const Inst& inst : codeOf(shader)) {
        if (inst.opcode == ztSL_NOP) {
            warnOfNop(handed, inst);
            continue;
        }
        TZC_TRY(checkSources(handed, textures, inst));
        TZC_TRY(textures.leave(inst));
        if (inst.opcode == ztSL_CALL) TZC_TRY(checkCallee(shader, inst));
        if (inst.opcode == ztSL_COPY) TZC_TRY(checkCopy(shader, inst));
        if (sl::hasFlag(inst, sl::kReadsMemory | sl::kSideEffect)) {
            TZC_TRY(checkPlace(shader, inst));
            handed.mayStore |= mayStore(shader, inst);
        }
        warnOfCondition(handed, inst);
        warnOfFormat(handed, inst);
        if (inst.opcode == ztSL_BARRIER) warnOfLoneBarrier(handed);
        if (sl::hasFlag(inst, sl::kDerivative) || inst.opcode == ztSL_TEXBIAS)
            warnOfNoNeighbours(handed, inst);
        if (sl::hasFlag(inst, sl::kDerivative)) warnOfEvenDerivative(handed, inst);
        if (inst.opcode == ztSL_MOV) warnOfKernelArgument(handed, inst);
        if (inst.opcode == ztSL_MUL) warnOfLocalPart(handed, inst);
        if (inst.opcode == ztSL_CONV) warnOfConversion(handed, inst);
        if (inst.source[0].kind == ztSL_KIND_CONSTANT) warnOfConstantAddress(handed, inst);
        if (inst.opcode == ztSL_NOT_BITWISE) warnOfNegatedBool(handed, inst);
        if (!inst.target.enable) warnOfNoTarget(handed, inst);
        if (inst.source[1].kind == ztSL_KIND_CONSTANT) warnOfConstant(handed, inst);
        if (sl::hasFlag(inst, sl::kAtomic)) {
            handed.isSharedWritten = true;  // the LOAD before it may have named the address
            warnOfAtomic(handed, inst);
        }
        if (inst.source[1].kind != ztSL_KIND_NONE && sl::opcodeInfo(inst.opcode).sourceCount == 1)
            warnOfSpareSource(handed, inst);
        if (inst.target.condition) warnOfBitTest(handed, inst);
        if (inst.opcode == ztSL_CROSS) warnOfCross(handed, inst);
        TZC_TRY(reach.goOnTo(inst));
        if (reach.isAlive()) {
            const sl::TempUses uses = sl::tempsOf(inst);
            temps.note(inst, uses);
            TZC_TRY(earlyReads.note(inst, uses));
            TZC_TRY(pointers.note(inst));
            offsets.note(inst);
        }
        if (isGeometry) vertices.note(inst);
    }
    if (isGeometry) vertices.warn();
    pointers.warn();
    TZC_TRY(checkShared(handed));
    TZC_TRY(warnOfUnwrittenMemory(shader));
    warnOfNoStore(handed);
    if (temps.mayAllBeWritten()) return ztSTATUS_OK;
    temps.needCopied();
    // What is missing may stand where it never runs, of which is told already.
    if (!reach.hasDeadEnd()) {
        if (!reach.discardsAll()) temps.warnOfUnwrittenOutput();
        temps.warnOfSwappedLength();
        temps.warnOfUnwrittenArgument();
        temps.warnOfNarrowArgument();
        temps.warnOfUncalledFunction();
        temps.warnOfUnwrittenResult();
    }
    textures.warnOfNoNumber(temps.notes());
    temps.noteOtherWriters();
    earlyReads.noteFunctions();
    temps.warnOfUnwrittenTemp(earlyReads);
    textures.warnOfShortCoordinate(temps.notes());
    warnOfMistakenTemp(handed, temps.notes());
    warnOfOutputNumbers(handed, temps.notes());
    temps.warnOfOutputComponents();
    warnOfLevels(handed, temps.notes());
    return ztSTATUS_OK;
}

// The next link can take what the last one has left. But the legacy generator would take the temps
// for registers, if the last link was at level 2, or the passes of NUR were told to allocate them.
ztSTATUS checkLinkedBefore(const ztSHADER* shader) {
    if (!ztSHADER_IsRegisterAllocated(shader) || linkLevel() == ztNURCG_FULL_LINKER)
        return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "the %s shader has registers from its last link, which only level 2 can link "
                      "again",
                      sl::stageName(shader));
}

// The evaluation stage is that of the program, or null.
ztSTATUS checkShader(const ztSHADER* shader, const ztSHADER* evaluation) {
    TZC_TRY(checkNotDestroyed(shader->debugInfo, "debug context"));
    if (shader->flags & ztSHADER_FLAG_LINKED) return checkLinkedBefore(shader);
    HandedOver handed = {shader, evaluation};
    TZC_TRY(checkRecords(handed));
    TZC_TRY(checkCode(handed));
    warnOfSharedTemp(shader);
    warnOfTwinOutput(shader);
    warnOfUnknownOutput(shader);
    warnOfForeignOutput(shader);
    return checkArguments(handed);
}

// Code from NUR then takes integers for floats.
void warnOfChip() {
    if (linkLevel() != ztNURCG_LEGACY && chipHas(TZC_HW_INTEGER) && !chipHas(TZC_HW_TORVE0))
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "the chip's description has TZC_HW_INTEGER, and not TZC_HW_TORVE0, without which "
                 "all numbers are floats");
}

}  // namespace

ztSTATUS checkHandedOver(const Stages& stages) {
    warnOfChip();
    for (const ztSHADER* shader : present(stages))
        TZC_TRY(checkShader(shader, stages[kTessEvaluation]));
    TZC_TRY(checkUniformLocations(stages));
    warnWithoutPosition(stages);
    warnOfOtherClient(stages);
    return warnOfUnwritten(stages);
}

}  // namespace tzc::tree
