// One stage through the legacy code generator: what the chip can do, then its phases in their
// order. All that goes into the program state is made on the side, and handed over at the end.
#include <memory>
#include <utility>

#include "config/chip.h"
#include "config/hw_limits.h"
#include "legacy/codegen/machine/registers.h"
#include "legacy/codegen/resources/resources.h"
#include "legacy/codegen/states/states.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/shader.h"
#include "link/states/values.h"
#include "nur/type/table.h"
#include "support/destroyed.h"

using namespace tzc;

namespace {

constexpr uint32_t kMostConstants = 512;  // that an instruction can name

void readChip(const ztLINKTREE* tree, ztCODEGEN* codegen) {
    const ztHW_CAPS& caps = tree->hwCaps;
    const auto has = [&](uint32_t feature) { return tree::hasFeature(tree, feature); };
    codegen->coreCount = caps.threadBudget;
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
    codegen->hasTypedIntegers = codegen->hasIntTypeField || codegen->hasIntTypeField2;
    codegen->hasIntegers = has(TZC_HW_INTEGER);
    codegen->supportsDual16 = has(TZC_HW_DUAL16);
    codegen->hasLodqFlush = has(TZC_HW_LODQ_FLUSH);
    codegen->hasExtendedInsts = has(TZC_HW_EXTENDED_INSTS);
    codegen->hasNarrowIntTypes = has(TZC_HW_NARROW_INT);
    codegen->hasIsaExtensions = has(TZC_HW_IMMEDIATES);
    codegen->hasIntJmpCompare = has(TZC_HW_INT_JMP_COMPARE);
    codegen->storesThroughDest = has(TZC_HW_MEMORY_DEST);
    codegen->hasInstructionCache = has(TZC_HW_SEPARATE_START_END_STATES);  // chips have both
    codegen->hasStatesV2 = has(TZC_HW_INST_STATES_V2);
    codegen->hasLowFragmentStates = caps.psInstStateBase == kLowFragmentInstBase;
    const uint32_t* options = ztGetOptimizerOption();
    codegen->mayUseImmediates =
        (codegen->hasIsaExtensions && options[ztOPTION_NO_IMMEDIATE] != 1) ||
        options[ztOPTION_FORCE_IMMEDIATE] == 1;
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
    codegen->runsFromVideoMemory =
        codegen->hasInstructionCache && (codegen->isKernel || tree->runsFromVideoMemory);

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
    const bool lacksCl = codegen->isKernel && !(codegen->hasTypedIntegers && codegen->hasIntegers);
    if (!lacksCl && (!codegen->isTorve || codegen->hasIntegers)) return ztSTATUS_OK;
    if (*ztoHAL_GetUserDebugOption())
        ztoOS_Print(lacksCl ? "Error: GPU does not support OpenCL"
                            : "Error: GPU does not support GLES30");
    return lacksCl ? ztSTATUS_NO_OPENCL_SUPPORT : ztSTATUS_NO_ES30_SUPPORT;
}

// Such a read becomes a NOP, so the program may do without what depends on it.
void warnOfLostGathers(const ztCODEGEN* codegen, const ztSHADER_INFO& info) {
    if (!info.opcodeCount[ztSL_TEXGATHER] || codegen->hasExtendedInsts) return;
    TZC_WARN(ztSTATUS_FAILED,
             "the %s stage needs TEXGATHER, and the chip has no instruction for that: the texture "
             "is not read",
             sl::stageName(codegen->tree->shader));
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
            ztLINKTREE_LowerGetSamplerIdx(shader_, shader_->code[index], /*toNumber=*/true);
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
        std::min<uint64_t>(2 * loads * codegen->coreCount, codegen->registerCount);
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
    if (codegen->runsFromVideoMemory && !tree::hasFeature(tree, TZC_HW_NO_MIN_TEMP_REGS))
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
    constexpr uint32_t kImageWriteRegisters = 3;
    ztSHADER* shader = tree->shader;
    if ((!codegen->isKernel && !codegen->isCompute) || shader->layout.compute.isSizeDeclared ||
        !info.opcodeCount[ztSL_BARRIER])
        return;
    const bool writesImages = info.opcodeCount[ztSL_IMAGE_WR] || info.opcodeCount[ztSL_IMAGE_WR_3D];
    const uint32_t registers = codegen->maxRegister + 1 + (writesImages ? kImageWriteRegisters : 0);
    const TZC_HW_CONFIG hw = {tree->hwCaps, nullptr};
    shader->workGroupSize = tzcGetHwMaxTempRegCount(&hw) / std::max(registers, 2u) *
                            codegen->coreCount * kThreadsPerCore;
}

// ---------------------------------------------------------------- the program state

// The state that will take the old one's place: what that has, and the stage's part behind it. This
// object owns, and releases in the end, what the caller's state does not have:
//
//                          state_, the caller's     next_          hints
//     before handOver()    old buffers and hints    new buffers    the new hints, with new code
//     behind it            new buffers and hints    old buffers    the old hints, with old code
//
// A caller without a record for hints gets a new one.
class NextState {
  public:
    NextState(const ztLINKTREE* tree, ztPROGRAM_STATE& state)
        : hints(state.hints ? *state.hints : cg::firstHints(tree->hwCaps)), state_(state) {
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

    // The first run has no buffers, and only finds out how large they must be. It takes no video
    // memory for the code either.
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

    // Both sides change places. The caller's record for hints stays, with the new ones in it.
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
    warnOfLostGathers(&codegen, info);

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

    cg::noteInstructions(&codegen, info, next.hints);
    TZC_TRY(cg::noteStage(tree, &codegen, next.hints));
    TZC_TRY(next.emit(tree, &codegen));
    next.handOver();
    return ztSTATUS_OK;
}
