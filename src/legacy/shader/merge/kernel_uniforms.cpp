// Records name a uniform by its position in the shader's list, code by its number (`index`): the
// position + maxKernelFunctionArgs, as the arguments of kernels have the numbers below.
#include "legacy/shader/merge/kernel_uniforms.h"

#include "legacy/shader/members/records.h"
#include "tzc/hints.h"

namespace tzc::sl {

namespace {

// The driver has one value of each for all inputs.
bool isBuiltinKind(uint32_t kind) {
    return kind == ztUNIFORM_KIND_LOCAL_MEMORY_SIZE ||
           (kind >= ztUNIFORM_KIND_LOCAL_ADDRESS && kind <= ztUNIFORM_KIND_WORK_DIM) ||
           kind == ztUNIFORM_KIND_PRINTF_ADDRESS || kind == ztUNIFORM_KIND_PRINTF_BUFFER_SIZE ||
           kind == ztUNIFORM_KIND_GLOBAL_WORK_SCALE || kind == ztUNIFORM_KIND_NUM_GROUPS_SINGLE_GPU;
}

// The uniforms of one input, on their way into the merged program.
class Uniforms {
  public:
    Uniforms(const KernelInput& input, ztSHADER* merged) : input_(input), merged_(merged) {}

    ztSTATUS add(ztUNIFORM** builtins) {
        const ztSHADER* from = input_.shader;
        // Each input has numbered its samplers from here on.
        const uint32_t firstSampler = ztGetHWCaps()->stageSamplerBase[ztHINTS_STAGE_FRAGMENT];
        TZC_TRY(twins_.grow(from->uniformCount));
        for (uint32_t i = 0; i < from->uniformCount; ++i) {
            const ztUNIFORM* original = from->uniforms[i];
            if (!original) continue;
            // The first of a built-in kind serves all inputs.
            const uint32_t kind = kindOf(original);
            ztUNIFORM* own = isBuiltinKind(kind) ? builtins[kind] : nullptr;
            twins_[i].isNew = !own;
            if (!own) TZC_TRY(copy(original, merged_->samplerIndex - firstSampler, &own));
            if (isBuiltinKind(kind)) builtins[kind] = own;
            twins_[i].uniform = own;
        }
        for (const auto& [uniform, isNew] : twins_) {
            if (!isNew) continue;
            for (int16_t* link : {&uniform->firstChild, &uniform->nextSibling,
                                  &uniform->prevSibling, &uniform->parent, &uniform->counterBuffer})
                *link = newPositionOf(*link);
        }
        merged_->samplerIndex += std::max(from->samplerIndex, firstSampler) - firstSampler;
        return addBlocks();
    }

    void _ztSHADER_RemapUniformSources(std::span<const RoutineCopy> routines) const {
        remapSources(merged_, input_.firstInstruction, ztSL_KIND_UNIFORM,
                     [&](uint32_t number) { return newNumberOf(number); });
        for (const auto& [original, copy] : routines) {
            const ztKERNEL_FUNCTION* kernel = asKernel(copy);
            if (!kernel || asKernel(original)->shader != input_.shader) continue;
            for (ztIMAGE_SAMPLER& pair :
                 std::span(kernel->imageSamplers, kernel->imageSamplerCount)) {
                pair.image = newNumberOf(pair.image);
                if (!pair.isConstantSampler) pair.sampler = newNumberOf(pair.sampler);
            }
        }
    }

  private:
    // What a uniform of the input has become.
    struct Twin {
        ztUNIFORM* uniform;
        bool isNew;
    };

    // Where a uniform of the input lies now, and how code names it now.
    int16_t newPositionOf(int32_t position) const {
        if (static_cast<uint32_t>(position) >= twins_.size() || !twins_[position].uniform)
            return -1;
        return twins_[position].uniform->index - merged_->maxKernelFunctionArgs;
    }
    // The arguments of kernels keep their numbers.
    uint32_t newNumberOf(uint32_t number) const {
        const int16_t position = newPositionOf(uniformPosition(input_.shader, number));
        return position == -1 ? number : position + merged_->maxKernelFunctionArgs;
    }

    ztSTATUS copy(const ztUNIFORM* original, uint32_t samplerShift, ztUNIFORM** out) {
        TZC_TRY(makeRoom(merged_->uniforms, merged_->uniformArraySize, merged_->uniformCount));
        TZC_TRY(cloneRecord(original, out));
        ztUNIFORM* copy = *out;
        copy->index = merged_->maxKernelFunctionArgs + merged_->uniformCount;
        merged_->uniforms[merged_->uniformCount++] = copy;
        copy->addressChainNext = nullptr;
        if (copy->typeNamePlace != -1) copy->typeNamePlace += input_.typeNameOffset;
        if (isSampler(copy)) copy->physical += samplerShift;
        // A program of kernels does not keep its storage blocks, only their addresses. addBlocks()
        // will put the input's uniform blocks behind those that are there. Without a block, an
        // initialised uniform has its place in the constant memory.
        if (copy->blockIndex != -1)
            copy->blockIndex =
                standsForStorageBlock(copy) ? -1 : copy->blockIndex + merged_->uniformBlockCount;
        else if (copy->flags & ztUNIFORM_FLAG_INITIALIZED && copy->offset >= 0)
            copy->offset += input_.constantOffset;
        return ztSTATUS_OK;
    }

    ztSTATUS addBlocks() {
        uint32_t& count = merged_->uniformBlockCount;
        const uint32_t first = count;
        for (const ztUNIFORM_BLOCK* original : uniformBlocksOf(input_.shader)) {
            TZC_TRY(makeRoom(merged_->uniformBlocks, merged_->uniformBlockArraySize, count));
            TZC_TRY(cloneRecord(original, &merged_->uniformBlocks[count]));
            ztUNIFORM_BLOCK* block = merged_->uniformBlocks[count];
            if (original->index == input_.shader->constantUboIndex &&
                merged_->constantUboIndex == -1)
                merged_->constantUboIndex = count;
            block->index = count++;
            block->uniformIndex = newNumberOf(block->uniformIndex);
            block->description.firstMember = newPositionOf(block->description.firstMember);
            for (int16_t* link : {&block->description.nextBlock, &block->description.prevBlock})
                if (*link != -1) *link += first;
        }
        return ztSTATUS_OK;
    }

    const KernelInput& input_;
    ztSHADER* merged_;
    Scratch<Twin> twins_;  // by position in the input
};

}  // namespace

ztSTATUS KernelUniforms::addBuiltin(const char* name, uint32_t kind, uint32_t type,
                                    Source* source) {
    ztUNIFORM*& uniform = builtins_[kind];
    TZC_TRY(
        ztSHADER_AddUniform(merged_, name, type, /*arrayLength=*/1, ztPRECISION_HIGH, &uniform));
    TZC_TRY(ztUNIFORM_SetFlags(uniform, kind));
    *source = read(uniform);
    const bool isAddress = type == ztTYPE_UINT;  // of bytes
    return ztUNIFORM_SetFormat(uniform, isAddress ? ztSL_INT8 : ztSL_UINT, isAddress);
}

ztSTATUS KernelUniforms::_ztSHADER_MergeKernelUniforms(const KernelInput& input,
                                                       std::span<const RoutineCopy> routines) {
    Uniforms uniforms(input, merged_);
    TZC_TRY(uniforms.add(builtins_));
    uniforms._ztSHADER_RemapUniformSources(routines);
    return ztSTATUS_OK;
}

}  // namespace tzc::sl
