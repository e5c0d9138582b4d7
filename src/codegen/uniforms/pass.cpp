// The pass that gives one shader's uniforms their constant registers, and its samplers their slots.
// Each uniform that is read goes into the lowest register that has room. But if the driver brings a
// resource layout, it writes whole bindings: then each resource in the layout gets room for all of
// it, read or not, as long as there are registers. A block that was never given a binding has no
// memory then: what is loaded from it is 0, and what is stored to it is dropped.
#include "analysis/def_use/readers.h"
#include "codegen/passes.h"
#include "codegen/uniforms/layout.h"
#include "hwpass/edit.h"
#include "hwpass/walks.h"
#include "nur/refusal.h"
#include "support/map.h"

using namespace tzc;

namespace {

// A stage that has got its registers before, without this layout, has no record of who lies where
// (resAlloc). Then the program's profile could not tell the driver where to bind the stage's
// resources, so the stage is refused if it has any. A variable that stands for a texture with a
// sampler is the compiler's own, but the two are bound.
TZC_ERR checkRecord(const NUR_Shader* shader, const TZC_SHADER_RESOURCE_LAYOUT* layout) {
    if (!layout || shader->resAlloc) return TZC_OK;
    for (uint32_t position = 0; position < shader->uniforms.count; ++position) {
        const NUR_Symbol* uniform = uniformAt(shader, position);
        const bool isBound = uniform && (uniform->storageClass == NUR_UNIFORM_SAMPLED_IMAGE ||
                                         !(uniform->flags & NUR_SYMFLAG_COMPILER_GEN));
        if (!isBound || !needsRegisters(uniform)) continue;
        return TZC_REFUSE(TZC_ERR_INVALID_ARGUMENT,
                          "the %s stage has got its code before, without this resource layout: "
                          "tzcCopyShader must copy it before its first compile",
                          stageName(shader));
    }
    return TZC_OK;
}

// The sources that read an address without a place, or what was computed from one.
using Readers = Set<const NUR_Operand*>;

bool accessesByAddress(uint32_t opcode) {
    return opcode == NUR_OP_LOAD || opcode == NUR_OP_STORE || isGlobalAtomic(opcode);
}

// Follows the values forward, from definition to usage: a register may hold good addresses too.
TZC_ERR findReaders(TZC_PASS_WORKER* worker, const Vector<NUR_Symbol*>& addresses,
                    Readers* readers) {
    TZC_DU_INFO* du = worker->duInfo;
    Vector<NUR_Inst*> work(worker->mm);
    const auto add = [&](NUR_Inst* inst, const NUR_Operand* source) {
        if (readers->contains(source)) return TZC_OK;
        TZC_TRY(readers->set(source));
        return accessesByAddress(inst->opcode) ? TZC_OK : work.push(inst);
    };
    for (NUR_Inst* inst : AllInsts(shaderOf(worker))) {
        for (const NUR_Operand* source : AllSources(inst)) {
            if (addresses.contains(symbolIn(source))) TZC_TRY(add(inst, source));
        }
    }
    while (!work.empty()) {
        TZC_TRY(forEachUsageOfResult(du, work.pop(), [&](const TZC_DU_USAGE* usage) {
            return isOutputUsage(usage) ? TZC_OK : add(usage->inst, usage->operand);
        }));
    }
    return TZC_OK;
}

bool _tzcUA_IsFromUnplacedBlockAddr(const Readers& readers, const NUR_Inst* inst) {
    return accessesByAddress(inst->opcode) && readers.contains(inst->src[0]);
}

// A load by such an address becomes a move of 0, and a store goes.
TZC_ERR dropAccesses(TZC_PASS_WORKER* worker, const Vector<NUR_Symbol*>& addresses) {
    TZC_TRY(require(worker, TZC_PASS_NEEDS_DU_CHAINS));
    Readers readers(worker->mm);
    TZC_TRY(findReaders(worker, addresses, &readers));
    if (readers.empty()) return TZC_OK;
    report(worker, TZC_PASS_SPOILS_DEF_USE);
    for (NUR_Inst* inst : AllInsts(shaderOf(worker))) {
        if (!_tzcUA_IsFromUnplacedBlockAddr(readers, inst)) {
            // The arithmetic on the address stays, and has no register to read it from.
            for (NUR_Operand* source : AllSources(inst)) {
                if (addresses.contains(symbolIn(source))) Value(0u).storeIn(source);
            }
        } else if (inst->opcode == NUR_OP_STORE) {
            TZC_TRY(NUR_Function_ChangeInstToNop(functionOf(inst), inst));
        } else {
            turnIntoMove(inst, zeroFor(inst->dest));
        }
    }
    return TZC_OK;
}

}  // namespace

TZC_ERR tzc::refuseIfShort(TZC_ERR err, const NUR_Shader* shader) {
    if (err != kNoConstantSpace && err != kNoSamplerSlot) return err;
    return TZC_REFUSE(
        err, "the %s stage needs more %s of the chip's description", stageName(shader),
        err == kNoSamplerSlot ? "textures than it has by the stageSamplerCount"
                              : "constant registers than it has by the constRegCount");
}

void TZC_UA_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_CODEGEN;
    property->optionKind = TZC_OPTION_RA;
}

uint32_t TZC_UA_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_UA_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader* shader = shaderOf(worker);
    const bool isWanted = optionsOf<TZC_RA_OPTIONS>(worker)->opts & TZC_RA_OPT_CONST_REGISTERS;
    if (!isWanted) return TZC_OK;
    // A link has placed them for all stages together, or an earlier compile for this one alone.
    if (shader->isUniformsAllocated)
        return checkRecord(shader, worker->compileParam->resourceLayout);
    // A link has placed them, but there are new ones since, which cleared isUniformsAllocated: on a
    // chip without immediates, the checks of addresses read their numbers from uniforms. The link
    // has kept room for these.
    if (shader->isUnifiedUniforms && !tzcHW_HasFeature(hwConfigOf(worker), TZC_HW_IMMEDIATES))
        return _tzcUA_PlaceLateNumbers(shader, hwConfigOf(worker), worker->mm);

    if (const TZC_SHADER_RESOURCE_LAYOUT* layout = worker->compileParam->resourceLayout) {
        bool isChanged = false;
        TZC_TRY(moveToRanges(shader, *layout, hwConfigOf(worker), &isChanged));
        if (isChanged) report(worker, TZC_PASS_SPOILS_DEF_USE);
        Vector<NUR_Symbol*> unplaced(worker->mm);  // addresses of blocks without a binding
        TZC_TRY(refuseIfShort(
            _tzcUA_AllocLayoutUniforms(shader, hwConfigOf(worker), layout, &unplaced, worker->mm),
            shader));
        if (!unplaced.empty()) TZC_TRY(dropAccesses(worker, unplaced));
    } else {
        TZC_TRY(refuseIfShort(_tzcUA_AllocShaderUniforms(shader, hwConfigOf(worker), worker->mm),
                              shader));
        warnOfNoValue(shader);
    }
    shader->isUniformsAllocated = 1;
    dumpIfAsked(shader, "After Uniform allocation");
    return TZC_OK;
}
