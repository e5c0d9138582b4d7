// Which function or kernel an instruction lies in, and which one a CALL goes to. Main is all the
// code that lies in none.
#pragma once

#include "legacy/shader/memory.h"
#include "legacy/shader/views.h"

namespace tzc::sl {

inline constexpr uint32_t kNoPosition = UINT32_MAX;

// This is for a pass that asks of many instructions; each of the searches below walks all routines.
class CodeOwners {
  public:
    ztSTATUS build(const ztSHADER* shader);

    // Null in main and behind the code. A kernel with isMain is main.
    ztFUNCTION* at(uint32_t index) const {
        return index < owners_.size() ? owners_[index] : nullptr;
    }
    // The call names its callee by an instruction index or a function's label. Null when there is
    // none.
    ztFUNCTION* calleeOf(const ztSL_INSTRUCTION& call) const;

  private:
    const ztSHADER* shader_ = nullptr;
    Scratch<ztFUNCTION*> owners_;
};

// A function without code may have the same codeStart as the one behind it, which is meant then.
ztFUNCTION* findCallee(const ztSHADER* shader, uint32_t target);

inline constexpr std::string_view kVisionPrefix = "kex_intrinsic_";
// The vision extension's instructions are calls of empty functions with reserved names. One with
// code of its own is any other function of the source.
inline bool isVisionFunction(const ztSHADER* shader, const ztFUNCTION* function) {
    return nameOf(function).starts_with(kVisionPrefix) &&
           std::ranges::all_of(codeOf(shader, function), [](const ztSL_INSTRUCTION& inst) {
               return inst.opcode == ztSL_NOP || inst.opcode == ztSL_RET;
           });
}

}  // namespace tzc::sl

extern "C" {

// Searches that are known outside. New code takes findCallee(), or CodeOwners for many
// instructions:
//
//                                              finds by               among
//     CodeOwners::at                           any instruction        functions and kernels
//     CodeOwners::calleeOf, findCallee         the first one, label   functions and kernels
//     ztSHADER_FindFunctionByCodeIndex         any instruction        functions and kernels
//     _ztSHADER_FindCallee                     the first one, label   functions and kernels
//     ztSHADER_GetFunctionByHeadIndex          the first one, label   functions
//     _ztSHADER_FindFunctionByHeadIndex        the first one          functions
//     ztSHADER_GetKernelFunctionByHeadIndex    the first one          kernels

// These two give a position among the functions or the kernels, or kNoPosition. The first writes
// `isKernel` only when it is one; the second takes null for it.
uint32_t ztSHADER_FindFunctionByCodeIndex(const ztSHADER* shader, uint32_t index,
                                          uint32_t* isKernel);
uint32_t _ztSHADER_FindCallee(const ztSHADER* shader, uint32_t target, uint32_t* isKernel);
// Gives 1 or 0.
uint32_t _ztSHADER_FindFunctionByHeadIndex(const ztSHADER* shader, uint32_t index,
                                           ztFUNCTION** function);

// The first stretch of main; -1 twice when all code lies in functions. Outputs may be null.
ztSTATUS ztSHADER_FindMainCodeRange(const ztSHADER* shader, int32_t* start, int32_t* end);

// Sets isCalledByKernel in all kernels that this one reaches.
ztSTATUS _ztSHADER_MarkCalledKernelFunctions(ztKERNEL_FUNCTION* kernel);

}  // extern "C"
