// A stand-in for the front end of an OpenCL driver: OpenCL C in, a legacy shader out.
//
//     legacy::installCompilers();
//     const auto program = translateOpenCl(compileOpenCl(text));
//     ztSHADER_LoadKernel(program.get(), "reduce");
//
// A driver gives a kernel its arguments and, by their kinds, the other uniforms:
//
//     #private_address    privateMemorySize bytes for each work item
//     #sh_local_address   localMemorySize bytes for each work group
//     a local pointer     its bytes for the first group; those of the next lie #arg_local_size on
//     #constant_address   a copy of constantMemory
//     a structure         the address of its bytes
//     an image            the two registers of its descriptor
//
// What goes wrong is thrown as an Error.
#pragma once

#include "legacy.h"

namespace frontend {

// Runs clang and llvm-spirv-14. The options are those of clBuildProgram.
Spirv compileOpenCl(std::string_view text, std::string_view options = "");

// The kernels with what they call. A module without any is a library, and keeps every function.
legacy::ShaderPtr translateOpenCl(const Spirv& spirv);
// Modules that use each other's functions, kernels and constants, merged as a driver does it.
legacy::ShaderPtr linkOpenCl(std::span<const Spirv> modules);

// Between ztSHADER_LoadKernel and the link, unless an option leaves 64-bit integers to that.
void patchLongIntegers(ztSHADER* kernel);

// The first two, as a ztCL_COMPILER.
ztSTATUS compileOpenClForLibrary(void* hal, uint32_t length, const char* text, const char* options,
                                 ztSHADER** shader, char** log);

}  // namespace frontend
