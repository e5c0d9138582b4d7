// Compiled libraries as files, which spare later processes the compile. A file holds the binary of
// its shader and nothing else.
#pragma once

#include <span>
#include <string_view>

#include "builtins/library/locks.h"
#include "tzc/nur/nur.h"
#include "tzc/options.h"

// GLSL and CL have two libraries each: a built-in one, and one for patches.
enum ztLIB_TYPE : uint32_t {
    ztLIB_GLSL = 0,
    ztLIB_BLEND_EQUATION = 1,  // built-in only
    ztLIB_DX = 2,              // built-in only
    ztLIB_CL = 3,
    // Patch only
    ztLIB_CL_LONG = 4,
    ztLIB_CL_LONG_DIRECTIVE = 5,
    ztLIB_CL_BGRA = 6,
    ztLIB_CL_R = 7,
    ztLIB_BLEND = 8,
};

inline constexpr uint32_t ztLIB_PATH_SIZE = 1025;

extern "C" {

// The path of a library's file, whichever directory that is in. Paths have room for ztLIB_PATH_SIZE
// characters.
ztSTATUS ztSHADER_GetTemporaryName(uint32_t isPatch, uint32_t hasImages, uint32_t type, char* path);
// `path` is a directory, and becomes that of a file in it.
ztSTATUS ztAppendLibFileName(const char* name, char* path);

// These lie in the directory KEX_LIB_SHADER_DIR, or else in the temporary one. There, a file that
// is not the user's own is neither read nor written.
ztSTATUS ztSHADER_WriteBuiltinLibToFile(const ztSHADER* library, uint32_t hasImages, uint32_t type);
ztSTATUS ztSHADER_ReadBuiltinLibFromFile(uint32_t hasImages, uint32_t type, ztSHADER** library);
ztSTATUS ztSHADER_WritePatchLibToFile(const ztSHADER* library, uint32_t hasImages, uint32_t type);
ztSTATUS ztSHADER_ReadPatchLibFromFile(uint32_t hasImages, uint32_t type, ztSHADER** library);

// Always in the temporary directory. The file of another version or chip is read as no library.
ztSTATUS ztSHADER_WriteNurLibToFile(const char* name, const NUR_Shader* library);
ztSTATUS ztSHADER_ReadNurLibFromFile(const char* name, NUR_Shader** library);

}  // extern "C"

namespace tzc {

// "kex_nur_intrinsic.lib" and "_kex_reflect_vec3" make "kex_nur_intrinsic_kex_reflect_vec3.lib",
// the file of the part for that function. A name that a shader brings along may hold anything, and
// then there is no file.
bool namePartFile(std::string_view whole, std::string_view function, std::span<char> file);

// Whether a file that was made from the NUR library of another still stands for it.
bool isNurLibUpToDate(const char* name, const char* source);

// The parts of the GLSL library lie beside it.
ztSTATUS writeBuiltinPart(const ztSHADER* part, bool hasImages, const char* function);
ztSTATUS readBuiltinPart(bool hasImages, const char* function, ztSHADER** part);

// Reads a library or compiles and writes it, as the library-file option says. `read` tells whether
// it found one; nothing that goes wrong with a file is a failure.
template <class Read, class Compile, class Write>
ztSTATUS readOrCompile(Read read, Compile compile, Write write) {
    const uint32_t mode = ztGetOptimizerOption()[ztOPTION_LIB_SHADER_FILE];
    if (mode != ztLIB_FILE_READ_WRITE && mode != ztLIB_FILE_WRITE) return compile();
    const Held<ztInitializeLibFile, ztFinalizeLibFile> reference;
    TZC_TRY(reference.status);
    if (mode == ztLIB_FILE_READ_WRITE && read()) return ztSTATUS_OK;
    const ztSTATUS status = compile();
    if (status == ztSTATUS_OK) write();
    return status;
}

}  // namespace tzc
