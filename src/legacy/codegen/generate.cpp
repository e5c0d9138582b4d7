// One stage through the legacy code generator: what the chip can do, then its phases in their
// order. All that goes into the program state is made on the side, and handed over at the end.
#include <memory>
#include <utility>

#include "config/hw_limits.h"
#include "legacy/codegen/machine/registers.h"
#include "legacy/codegen/resources/resources.h"
#include "legacy/codegen/states/states.h"
#include "legacy/shader/shader.h"
#include "link/states/values.h"
#include "nur/type/table.h"
#include "support/destroyed.h"
#include "tzc/exe_hints.h"

using namespace tzc;

namespace {

constexpr uint32_t kMostConstants = 512;  // that an instruction can name

void readChip(const ztLINKTREE* tree, ztCODEGEN* codegen) {
    const ztHW_CAPS& caps = tree->hwCaps;
    const auto has = [&](uint32_t feature) { return tree::hasFeature(tree, feature); };
    codegen->threadFactor = caps.threadBudget;
    codegen->maxVaryings = caps.maxVaryingSlot;
    codegen->maxAttributes = caps.maxInputs;
    codegen->registerCount = std::min(caps.threadRegCount, ztCG_PLACEHOLDER_REGISTER);
    codegen->unifiedConstants = has(TZC_HW_UNIFIED_CONST_REGS);
    codegen->hasFloorCeilSign = has(TZC_HW_FLOOR_CEIL_SIGN);
    codegen->hasSqrtSinCos = has(TZC_HW_SQRT_SIN_COS);
    codegen->hasDivTrigPi = has(TZC_HW_DIV_TRIG_PI);
    codegen->hasTexLodBias = has(TZC_HW_FULL_LINKER);
    codegen->hasIntTypeField = has(TZC_HW_INT_TYPE_FIELD);
    codegen->hasIntTypeField2 = has(TZC_HW_INT_TYPE_FIELD2);
    codegen->supportsCL = codegen->hasIntTypeField || codegen->hasIntTypeField2;
    codegen->supportsES30 = has(TZC_HW_INTEGER);
    codegen->supportsDual16 = has(TZC_HW_DUAL16);
    codegen->hasLodqFlush = has(TZC_HW_LODQ_FLUSH);
    codegen->hasExtendedInsts = has(TZC_HW_EXTENDED_INSTS);
    codegen->hasNarrowIntTypes = has(TZC_HW_NARROW_INT);
    codegen->hasIsaExtensions = has(TZC_HW_IMMEDIATES);
    codegen->hasIntJmpCompare = has(TZC_HW_INT_JMP_COMPARE);
    codegen->storesThroughDest = has(TZC_HW_MEMORY_DEST);
    codegen->instructionCache = has(TZC_HW_SEPARATE_START_END_STATES);  // chips have both
    codegen->altStateAddresses = has(TZC_HW_INST_STATES_V2);
    codegen->fragmentCodeLow = caps.psInstStateBase == kLowFragmentInstBase;
    const uint32_t* options = ztGetOptimizerOption();
    codegen->useImmediates = codegen->hasIsaExtensions && options[ztOPTION_NO_IMMEDIATE] != 1;
    codegen->immediateOption = options[ztOPTION_FORCE_IMMEDIATE] == 1;
}

void readStage(const ztLINKTREE* tree, ztCODEGEN* codegen) {
    const ztSHADER* shader = tree->shader;
    const ztHW_CAPS& caps = tree->hwCaps;
    codegen->isKernel = shader->type == ztSHADER_TYPE_CL;
    codegen->isCompute = shader->type == ztSHADER_TYPE_COMPUTE;
    codegen->isTorve = ztSHADER_IsTorveCompiler(shader);
    codegen->isPreallocated = ztSHADER_IsRegisterAllocated(shader);
    // Registers that are given were chosen for one way to run.
    codegen->isDual16 = codegen->supportsDual16 && ztSHADER_IsDual16Shader(shader, nullptr) &&
                        (!codegen->isPreallocated || shader->dual16Mode);
    const bool borrowsVertexPipe =
        codegen->isKernel && !tree::hasFeature(tree, TZC_HW_COMPUTE_ON_FRAGMENT_PIPE);
    codegen->stageKind = borrowsVertexPipe ? uint32_t{ztSHADER_TYPE_VERTEX} : shader->type;
    codegen->useInstructionMemory =
        codegen->instructionCache && (codegen->isKernel || tree->runsFromVideoMemory);

    const bool isVertex = codegen->stageKind == ztSHADER_TYPE_VERTEX;
    const uint32_t pipe = isVertex ? ztHINTS_STAGE_VERTEX : ztHINTS_STAGE_FRAGMENT;
    // Where the stages share the constant registers, only what computes on the fragment pipe keeps
    // to the part of the fragment stage.
    const bool sharesFile =
        codegen->unifiedConstants && (isVertex || !(codegen->isKernel || codegen->isCompute));
    codegen->constantBase = caps.stageConstStateBase[pipe];
    codegen->constantCount = std::min(
        sharesFile ? caps.unifiedConstCount : caps.stageConstRegCount[pipe], kMostConstants);
    codegen->lastSampler = caps.stageSamplerBase[pipe] + caps.stageSamplerCount[pipe] - 1;
}

ztSTATUS checkSupport(const ztCODEGEN* codegen) {
    const bool lacksCl = codegen->isKernel && !(codegen->supportsCL && codegen->supportsES30);
    if (!lacksCl && (!codegen->isTorve || codegen->supportsES30)) return ztSTATUS_OK;
    if (*ztoHAL_GetUserDebugOption())
        ztoOS_Print(lacksCl ? "Error: GPU does not support OpenCL"
                            : "Error: GPU does not support GLES30");
    return lacksCl ? ztSTATUS_NO_OPENCL_SUPPORT : ztSTATUS_NO_ES30_SUPPORT;
}

ztSTATUS makeMap(sl::Scratch<ztCODEGEN_REGISTER>& map, uint32_t count) {
    TZC_TRY(map.grow(count));
    for (ztCODEGEN_REGISTER& reg : map) std::ranges::fill(reg.lastUse, ztCG_FREE);
    return ztSTATUS_OK;
}

ztSTATUS makeRecords(const ztLINKTREE* tree, ztCODEGEN* codegen) {
    TZC_TRY(makeMap(codegen->constantImage, codegen->constantCount));
    TZC_TRY(makeMap(codegen->registerMap, codegen->registerCount));
    TZC_TRY(codegen->instructionMap.grow(tree->codeCount));
    const size_t count = 1 + tree->shader->functionCount + tree->shader->kernelFunctionCount;
    ztCODEGEN_FUNCTION* functions;
    TZC_TRY(sl::allocate(count, &functions));
    std::uninitialized_default_construct_n(functions, count);
    codegen->functions = {functions, count};
    return ztSTATUS_OK;
}

// ---------------------------------------------------------------- hints

ztHINTS firstHints(const ztHW_CAPS& caps) {
    ztHINTS hints{};
    std::memset(hints.stageCodeSlots, 0xff, sizeof hints.stageCodeSlots);
    std::ranges::fill(hints.psOutputRegs, UINT32_MAX);
    hints.psPointCoordComp = hints.psRtIndexComp = hints.psPrimIdComp = UINT32_MAX;
    hints.psSpecialInputCode = UINT32_MAX;
    hints.unifiedConstMode = TZC_ALLOC_PACK_FLOAT;
    hints.vsInstEnd = hints.psInstStart = UINT32_MAX;
    hints.packedConstRegCount = hints.packedPsConstBase = UINT32_MAX;
    hints.gpipeSamplerBase = caps.stageSamplerBase[ztHINTS_STAGE_VERTEX];
    hints.psSamplerEnd = hints.gpipeSamplerBase - 1;
    return hints;
}

ztHINTS_STAGE_SLOT slotOf(const ztCODEGEN* codegen) {
    switch (codegen->stageKind) {
        case ztSHADER_TYPE_VERTEX:
            return ztHINTS_STAGE_VERTEX;
        case ztSHADER_TYPE_FRAGMENT:
            return ztHINTS_STAGE_FRAGMENT;
        case ztSHADER_TYPE_COMPUTE:
            return ztHINTS_STAGE_COMPUTE;
        default:
            return ztHINTS_STAGE_CL;
    }
}

// A bit for each group of which the code has an opcode. The groups stand as
// TZC_HINT_middleMemoryUse and its like have the bits, but for barriers, which have computeBarrier.
uint32_t census(const ztSHADER_INFO& info,
                std::initializer_list<std::initializer_list<uint32_t>> groups) {
    uint32_t bits = 0, bit = 1;
    for (const auto& group : groups) {
        for (const uint32_t opcode : group)
            if (info.opcodeCount[opcode]) bits |= bit;
        bit <<= 1;
    }
    return bits;
}

void noteInstructions(const ztCODEGEN* codegen, const ztSHADER_INFO& info, ztHINTS& hints) {
    const uint32_t slot = slotOf(codegen);
    hints.middleMemoryUse[slot] = hints.machineMemoryUse[slot] =
        census(info, {{ztSL_LOAD},
                      {ztSL_STORE, ztSL_STORE1},
                      {ztSL_IMAGE_RD, ztSL_IMAGE_RD_3D},
                      {ztSL_IMAGE_WR, ztSL_IMAGE_WR_3D},
                      {ztSL_ATOMADD, ztSL_ATOMSUB, ztSL_ATOMXCHG, ztSL_ATOMCMPXCHG, ztSL_ATOMMIN,
                       ztSL_ATOMMAX, ztSL_ATOMOR, ztSL_ATOMAND, ztSL_ATOMXOR}});
    hints.middleControlUse[slot] = hints.machineControlUse[slot] =
        census(info, {{ztSL_JMP, ztSL_JMP_ANY}, {ztSL_CALL}, {ztSL_KILL}});
    hints.middleTextureUse[slot] = hints.machineTextureUse[slot] = census(
        info,
        {{ztSL_TEXLD, ztSL_TEXLDP, ztSL_TEXLDPCF, ztSL_TEXLDPCFPROJ, ztSL_TEXLODQ, ztSL_TEXLD_U}});
    hints.computeBarrier = census(info, {{ztSL_BARRIER}});
    hints.psDsx = census(info, {{ztSL_DSX, ztSL_FWIDTH}});
    hints.psDsy = census(info, {{ztSL_DSY, ztSL_FWIDTH}});
    // Whether anything depends on which way y points. Bytes 1 and 5 are y of the position and of
    // the point coordinate.
    hints.psFacingOrPos = hints.psInputMaskBytes[1] || hints.psInputMaskBytes[5] ||
                          hints.psFrontFacingIn || hints.psSamplePositionIn || hints.psDsx ||
                          hints.psDsy;
}

bool hasFlatInput(const ztLINKTREE* tree) {
    return attributesOf(tree->shader).find([&](const ztATTRIBUTE* attribute) {
        return tree->attributeArray[attribute->index].inUse &&
               std::ranges::count(attribute->componentModes, ztINTERPOLATE_FLAT);
    });
}

ztSTATUS noteStage(const ztLINKTREE* tree, const ztCODEGEN* codegen, ztHINTS& hints) {
    constexpr uint32_t kFlatAsInGl = 2;
    ztSHADER* shader = tree->shader;
    const uint32_t slot = slotOf(codegen);
    hints.programmedStages |= 1u << (codegen->isKernel ? uint32_t{ztHINTS_STAGE_CL} : slot);
    hints.samplerBaseOffsets[slot] =
        tree->hwCaps.stageSamplerBase[std::min<uint32_t>(slot, ztHINTS_STAGE_COMPUTE)];
    hints.disableEZ |= shader->disableEZ != 0;
    if (slot == ztHINTS_STAGE_VERTEX) {  // comes before the fragment stage
        hints.vsConstAddress = 4 * codegen->constantBase;
        hints.vsConstRegBase = hints.psFlatMode = 0;
        hints.positionMatrixChain = tree->positionMatrixChain;
        hints.positionMatrixCount = tree->positionMatrixCount;
        hints.positionWFromZ = tree->positionWFromZ;
    } else {
        std::ranges::fill(hints.psConstAddress, 4 * codegen->constantBase);
        std::ranges::fill(hints.psConstRegBase, 0);
        if (hasFlatInput(tree)) hints.psFlatMode = kFlatAsInGl;
    }
    if (!codegen->isKernel && !codegen->isCompute) return ztSTATUS_OK;
    // From a link of NUR these are something else: see hints.h.
    hints.computeHalfA = shader->layout.compute.localSize[0];
    hints.computeHalfB = shader->layout.compute.localSize[1];
    hints.computeHalfC = shader->layout.compute.localSize[2];
    return ztSHADER_GetComputeIdAttributeOrder(shader, &hints.computeIdOrder);
}

// ---------------------------------------------------------------- around the code

// Samplers have their numbers only now. The shader gets its instructions back, since a pipeline
// may number them anew.
class SamplerNumbers {
  public:
    explicit SamplerNumbers(ztSHADER* shader) : shader_(shader) {}
    ~SamplerNumbers() {
        for (const auto& [index, inst] : saved_) shader_->code[index] = inst;
    }

    ztSTATUS putIn(const ztLINKTREE* tree) {
        for (uint32_t index = 0; index < tree->codeCount; ++index) {
            if (shader_->code[index].opcode != ztSL_GET_SAMPLER_IDX) continue;
            TZC_TRY(saved_.push({index, shader_->code[index]}));
            ztLINKTREE_LowerGetSamplerIdx(shader_, shader_->code[index], true);
        }
        return ztSTATUS_OK;
    }

  private:
    struct Saved {
        uint32_t index;
        ztSL_INSTRUCTION inst;
    };
    ztSHADER* shader_;
    sl::Scratch<Saved> saved_;
};

// Each texture load in flight keeps registers of all threads busy.
void _ztCG_NoteSharedRegisters(ztCODEGEN* codegen, const ztSHADER_INFO& info) {
    const uint64_t loads = info.opcodeCount[ztSL_TEXLD] + info.opcodeCount[ztSL_TEXLDP];
    const uint64_t count =
        std::min<uint64_t>(2 * loads * codegen->threadFactor, codegen->registerCount);
    if (count) _ztCG_NoteRegisterUse(codegen, count - 1);
}

// Registers that a stage takes even if its code does not name them. They are noted before the code
// is made, since the depths of the samples lie behind all others.
void reserveRegisters(const ztLINKTREE* tree, ztCODEGEN* codegen, const ztSHADER_INFO& info) {
    constexpr uint32_t kLeast = 4, kLeastOfOlderKernels = 10;
    if (codegen->isKernel)
        _ztCG_NoteRegisterUse(codegen,
                              (codegen->hasIntTypeField2 ? kLeast : kLeastOfOlderKernels) - 1);
    // The register for the depths of the samples is still to come, and counts among the least.
    if (codegen->useInstructionMemory && !tree::hasFeature(tree, TZC_HW_NO_MIN_TEMP_REGS))
        _ztCG_NoteRegisterUse(codegen, kLeast - 1 - codegen->writesSampleDepths);
    if (codegen->flags & ztLINK_TEXTURE_REGISTERS) _ztCG_NoteSharedRegisters(codegen, info);
    if (!codegen->isPreallocated) return;
    // An index reaches registers that no instruction names.
    if (const uint32_t count = tree->shader->hwRegisterCount)
        _ztCG_NoteRegisterUse(codegen, count - 1);
    for (const ztLINKTREE_OUTPUT& output : std::span(tree->outputArray, tree->outputCount))
        if (output.tempIndex >= 0)
            _ztCG_NoteRegisterUse(codegen, output.tempIndex + output.tempCount - 1);
}

// The constants that the code loads follow the `oldSize` bytes that the block had. A block without
// any needs no memory.
ztSTATUS fillConstantBlock(ztSHADER* shader, const ztCODEGEN* codegen, uint32_t oldSize) {
    const ztUNIFORM_BLOCK* block = uniformBlocksOf(shader).at(shader->constantUboIndex);
    if (!block) return ztSTATUS_OK;
    // The passes of NUR, which saw no load, may have taken the address for unused.
    if (ztUNIFORM* address = sl::uniformByNumber(shader, block->uniformIndex)) {
        address->flags &= ~uint32_t{ztUNIFORM_FLAG_INACTIVE};
        if (!block->byteSize) address->flags |= ztUNIFORM_FLAG_INACTIVE;
    }
    const uint32_t added =
        std::ranges::count(codegen->constantList, true, &ztCG_CONST_ENTRY::isInTemp);
    if (!added) return ztSTATUS_OK;
    uint32_t* words;
    TZC_TRY(sl::allocateBytes(block->byteSize, &words));
    if (shader->constantUboData)
        std::memcpy(words, shader->constantUboData, std::min(oldSize, block->byteSize));
    uint32_t* next = words + 4 * (shader->constantUboRegisters - added);
    for (const ztCG_CONST_ENTRY& entry : codegen->constantList)
        if (entry.isInTemp) next = std::copy_n(entry.values, 4, next);
    sl::release(shader->constantUboData);
    shader->constantUboData = words;
    return ztSTATUS_OK;
}

// Takes out what an earlier run of this generator has put into the constant block, since this one
// puts in its own. Gives the size that is left.
uint32_t resetConstantBlock(ztSHADER* shader) {
    ztUNIFORM_BLOCK* block = uniformBlocksOf(shader).at(shader->constantUboIndex);
    if (!block) return 0;
    block->byteSize = shader->constantUboPassBytes;
    shader->constantUboRegisters = (block->byteSize + kRegisterBytes - 1) / kRegisterBytes;
    return block->byteSize;
}

// All threads of a group that meets at a barrier must have their registers at once.
void limitWorkGroup(const ztLINKTREE* tree, const ztCODEGEN* codegen, const ztSHADER_INFO& info) {
    constexpr uint32_t kImageWriteRegisters = 3, kThreadsPerCore = 4;
    ztSHADER* shader = tree->shader;
    if ((!codegen->isKernel && !codegen->isCompute) || shader->layout.compute.isSizeDeclared ||
        !info.opcodeCount[ztSL_BARRIER])
        return;
    const bool writesImages = census(info, {{ztSL_IMAGE_WR, ztSL_IMAGE_WR_3D}});
    const uint32_t registers = codegen->maxRegister + 1 + (writesImages ? kImageWriteRegisters : 0);
    const TZC_HW_CONFIG hw = {tree->hwCaps, nullptr};
    shader->workGroupSize = tzcGetHwMaxTempRegCount(&hw) / std::max(registers, 2u) *
                            codegen->threadFactor * kThreadsPerCore;
}

// ---------------------------------------------------------------- the program state

// The state that will take the old one's place: what that has, and the stage's part behind it. This
// object owns what the caller's state does not: the new buffers and code, and once these are handed
// over, the replaced ones.
class NextState {
  public:
    NextState(const ztLINKTREE* tree, ztPROGRAM_STATE& state)
        : hints(state.hints ? *state.hints : firstHints(tree->hwCaps)), state_(state) {
        next_.patchOffsets = state.patchOffsets;
    }
    ~NextState() {
        sl::release(next_.stateBuffer);
        sl::release(next_.stateDelta);
        sl::release(next_.hints);
        for (uint32_t slot = 0; slot < ztHINTS_MEMORY_SLOT_COUNT; ++slot) {
            void* node = hints.instMemNode[slot];
            if (node && !(state_.hints && state_.hints->instMemNode[slot] == node))
                (void)ztoSHADER_FreeVidMem(nullptr, HEP_VIDEO_MEMORY_INSTRUCTIONS,
                                           "instruction memory", node);
        }
    }

    // The first run has no buffers, and only finds out how large they must be.
    ztSTATUS emit(const ztLINKTREE* tree, ztCODEGEN* codegen) {
        ztHINTS measured = hints;
        startWriter(codegen, UINT32_MAX);
        TZC_TRY(_ztCG_EmitStates(tree, codegen, &measured, &next_.patchOffsets));
        next_.stateBufferSize = (codegen->states.stateOffset + 7) & ~7u;
        next_.stateDeltaSize = 4 * codegen->states.deltaIndex;
        TZC_TRY(sl::allocateBytes(next_.stateBufferSize, &next_.stateBuffer));
        TZC_TRY(sl::allocateBytes(next_.stateDeltaSize, &next_.stateDelta));
        if (!state_.hints) {
            TZC_TRY(sl::allocate(1, &next_.hints));
            forgetDestroyed(next_.hints);
        }
        std::copy_n(state_.stateBuffer, state_.stateBufferSize / 4, next_.stateBuffer);
        std::copy_n(state_.stateDelta, state_.stateDeltaSize / 4, next_.stateDelta);
        startWriter(codegen, next_.stateBufferSize);
        return _ztCG_EmitStates(tree, codegen, &hints, &next_.patchOffsets);
    }

    // Both sides change places, so that this object is left with what was the caller's.
    void handOver() {
        if (state_.hints) next_.hints = std::exchange(state_.hints, nullptr);
        std::swap(*next_.hints, hints);
        std::swap(state_, next_);
    }

    ztHINTS hints;

  private:
    void startWriter(ztCODEGEN* codegen, uint32_t capacity) const {
        codegen->states = {};
        codegen->states.stateBuffer = next_.stateBuffer;
        codegen->states.stateCapacity = capacity;
        codegen->states.stateOffset = state_.stateBufferSize;
        codegen->states.deltaBuffer = next_.stateDelta;
        codegen->states.deltaIndex = state_.stateDeltaSize / 4;
    }

    ztPROGRAM_STATE& state_;  // the caller's
    ztPROGRAM_STATE next_ = {};
};

}  // namespace

ztCODEGEN::~ztCODEGEN() {
    std::destroy(functions.begin(), functions.end());
    ztCODEGEN_FUNCTION* block = functions.data();
    sl::release(block);
}

ztSTATUS _ztCG_Initialize(ztLINKTREE* tree, uint32_t flags, ztCODEGEN* codegen) {
    codegen->tree = tree;
    codegen->flags = flags;
    readChip(tree, codegen);
    readStage(tree, codegen);
    TZC_TRY(checkSupport(codegen));
    TZC_TRY(makeRecords(tree, codegen));
    return ztLINKTREE_ComputeLiveRanges(tree);
}

ztSTATUS ztCODEGEN_GenerateCode(ztLINKTREE* tree, uint32_t flags, ztPROGRAM_STATE* state) {
    ztSHADER* shader = tree->shader;
    ztCODEGEN codegen{};
    TZC_TRY(_ztCG_Initialize(tree, flags, &codegen));
    ztSHADER_INFO info{};
    TZC_TRY(ztSHADER_CollectShaderInfo(shader, &info));

    NextState next(tree, *state);
    TZC_TRY(_ztCG_PlaceInputs(tree, &codegen, &next.hints));
    TZC_TRY(_ztCG_MapUniforms(tree, &codegen, &next.hints));
    SamplerNumbers numbers(shader);
    TZC_TRY(numbers.putIn(tree));
    const uint32_t constantBytes = resetConstantBlock(shader);
    reserveRegisters(tree, &codegen, info);
    TZC_TRY(_ztCG_GenerateCode(tree, &codegen));
    TZC_TRY(fillConstantBlock(shader, &codegen, constantBytes));
    limitWorkGroup(tree, &codegen, info);

    noteInstructions(&codegen, info, next.hints);
    TZC_TRY(noteStage(tree, &codegen, next.hints));
    TZC_TRY(next.emit(tree, &codegen));
    next.handOver();
    return ztSTATUS_OK;
}
