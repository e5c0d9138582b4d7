// The uniforms and uniform blocks of a merged program of kernels.
#pragma once

#include "legacy/shader/merge/kernel_input.h"

namespace tzc::sl {

class KernelUniforms {
  public:
    explicit KernelUniforms(ztSHADER* merged) : merged_(merged) {}

    // Adds one that the driver fills, for all inputs.
    ztSTATUS addBuiltin(const char* name, uint32_t kind, uint32_t type, Source* source);
    // Adds those of an input, and lets its code and its kernels name them. The code must be in the
    // merged program, and be the last there.
    ztSTATUS _ztSHADER_MergeKernelUniforms(const KernelInput& input,
                                           std::span<const RoutineCopy> routines);

  private:
    ztSHADER* merged_;
    ztUNIFORM* builtins_[ztUNIFORM_KIND_MASK + 1] = {};  // by kind
};

}  // namespace tzc::sl
