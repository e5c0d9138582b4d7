// Notes which kinds of instructions the shader holds at its level. The driver learns from these
// words whether it touches memory, samples textures or discards pixels.
#include "nur/shader/inst_usage.h"
#include "analysis/cfg.h"
#include "hwpass/passes.h"
#include "hwpass/walks.h"

using namespace tzc;

namespace {

// An opcode yields at most one flag, from the first test that holds; an image access for which
// readsImage() is true therefore counts as a read alone.
uint32_t memoryUsageOf(uint32_t opcode) {
    if (isPlainLoad(opcode)) return kUsesLoads;
    if (isPlainStore(opcode)) return kUsesStores;
    if (isImageAccess(opcode)) return readsImage(opcode) ? kUsesImageReads : kUsesImageWrites;
    if (isAtomic(opcode)) return kUsesAtomics;
    if (opcode == NUR_OP_BARRIER || opcode == NUR_OP_MEM_BARRIER) return kUsesBarriers;
    return opcode == NUR_OP_VX_ATOMICADD ? uint32_t{kUsesVisionAtomics} : 0;
}

uint32_t controlUsageOf(const NUR_Inst* inst) {
    if (isJump(inst)) return kUsesJumps;
    if (inst->opcode == NUR_OP_CALL || inst->opcode == NUR_OP_ICALL) return kUsesCalls;
    return inst->opcode == NUR_OP_KILL ? uint32_t{kUsesKills} : 0;
}

}  // namespace

void TZC_INSTUSAGE_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    // The product comes before the subtraction: if the last level's bit were 8, this would give
    // 15, that bit and every lower one.
    property->levelMask |= 2 * TZC_PASS_LEVEL_LAST - 1;  // all levels
}

uint32_t TZC_INSTUSAGE_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_INSTUSAGE_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    uint32_t memory = 0, control = 0, texture = 0;
    for (const NUR_Inst* inst : AllInsts(shader)) {
        // What is skipped here adds to none of the three words.
        if (isComponentwise(inst)) continue;  // arithmetic
        memory |= memoryUsageOf(inst->opcode);
        control |= controlUsageOf(inst);
        texture |= nurOpcodeIsTextureSample(inst->opcode);
    }
    // Assigned rather than merged, so a repeated run at one level forgets instructions that are
    // gone, and a shader without any gets zeros. The words of other levels stay as they were.
    shader->instUsage[kMemoryUsage][shader->level] = memory;
    shader->instUsage[kControlUsage][shader->level] = control;
    shader->instUsage[kTextureUsage][shader->level] = texture;
    return TZC_OK;
}
