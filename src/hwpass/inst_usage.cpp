// Notes which kinds of instructions the shader holds at its level. The driver learns from these
// words whether it touches memory, samples textures or discards pixels.
#include "analysis/cfg.h"
#include "hwpass/passes.h"
#include "hwpass/walks.h"

using namespace tzc;

namespace {

enum MemoryUsage : uint32_t {
    kLoads = 0x1,
    kStores = 0x2,
    kImageReads = 0x4,
    kImageWrites = 0x8,
    kAtomics = 0x10,
    kBarriers = 0x20,
    kVisionAtomics = 0x40,
};

enum ControlUsage : uint32_t {
    kJumps = 0x1,
    kCalls = 0x2,
    kKills = 0x4,
};

uint32_t memoryUsageOf(uint32_t opcode) {
    if (isPlainLoad(opcode)) return kLoads;
    if (isPlainStore(opcode)) return kStores;
    if (isImageAccess(opcode)) return readsImage(opcode) ? kImageReads : kImageWrites;
    if (isAtomic(opcode)) return kAtomics;
    if (opcode == NUR_OP_BARRIER || opcode == NUR_OP_MEM_BARRIER) return kBarriers;
    return opcode == NUR_OP_VX_ATOMICADD ? uint32_t{kVisionAtomics} : 0;
}

uint32_t controlUsageOf(const NUR_Inst* inst) {
    if (isJump(inst)) return kJumps;
    if (inst->opcode == NUR_OP_CALL || inst->opcode == NUR_OP_ICALL) return kCalls;
    return inst->opcode == NUR_OP_KILL ? uint32_t{kKills} : 0;
}

}  // namespace

void TZC_INSTUSAGE_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->levelMask |= 2 * TZC_PASS_LEVEL_LAST - 1;  // all levels
}

uint32_t TZC_INSTUSAGE_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_INSTUSAGE_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    uint32_t memory = 0, control = 0, texture = 0;
    for (const NUR_Inst* inst : AllInsts(shader)) {
        if (isComponentwise(inst)) continue;  // arithmetic
        memory |= memoryUsageOf(inst->opcode);
        control |= controlUsageOf(inst);
        texture |= nurOpcodeIsTextureSample(inst->opcode);
    }
    shader->instUsage[0][shader->level] = memory;
    shader->instUsage[1][shader->level] = control;
    shader->instUsage[2][shader->level] = texture;
    return TZC_OK;
}
