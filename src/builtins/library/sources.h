// The source of each library: a file of ../text, expanded for the chip. These are all:
//
//     glsl/builtin.glsl               what legacy shaders declare
//     glsl/intrinsic.glsl             intrinsics of NUR
//     patch/advanced_blend.glsl       blend equations
//     patch/format_conversion.glsl    formats that a driver asks for by directives
//     patch/blend.glsl                blending, asked for in the same way
//     cl/builtin.cl                   what kernels declare
//     cl/intrinsic.cl                 what the passes of NUR call in a kernel
//     cl/images.cl, cl/long.cl        for the directives of kernels
//
// A text asks for the switches of the tables in sources.cpp, which tell what the chip and the front
// end have, and for these:
//
//     $IMAGES        in glsl/: the shader may use image instructions
//     $IMAGEREADS    in cl/intrinsic.cl: the chip reads images itself, and no function does
//     $DESKTOP       the shader is one of desktop OpenGL
//     $ATOMICS       atomics are serialised by library functions
//     $CORES         the number of shader cores
//     $ORDER         in cl/images.cl: the channel order, RGBA, BGRA or R
//     $ROAD          in glsl/: "legacy" or "nur", as builtin.glsl and intrinsic.glsl set it
#pragma once

#include "builtins/library/files.h"
#include "tzc/compile.h"
#include "tzc/legacy/shader.h"
#include "tzc/memory.h"

// The caller frees all texts with ztoOS_Free.
extern "C" {

// ztLIB_GLSL or ztLIB_BLEND_EQUATION; any other type gives only what every library begins with.
// "Library unavailable" when nobody could compile it.
ztSTATUS ztBuildGLSLBuiltinLibSource(const ztSHADER* shader, uint32_t type, char** source);
ztSTATUS ztBuildCLBuiltinLibSource(const ztSHADER* shader, uint32_t type, char** source);
// Null for a chip that has none, and without memory.
char* ztBuildTexFormatConvertLibSource();

}  // extern "C"

namespace tzc {

struct TextVariant {
    bool hasImages = false;  // $IMAGES
    bool isDesktop = false;
    const char* order = "";
    bool readsImages = false;  // $IMAGEREADS
};

// Expands any of the files; the functions above know the file and the variant for their library.
// Takes the platform's memory when `mm` is null.
ztSTATUS buildSource(const char* file, const ztHW_CAPS& caps, const TextVariant& variant,
                     TZC_MM* mm, char** source);

// Whether a legacy shader gets the GLSL library with image instructions.
bool usesImageInsts(const ztSHADER* shader);
// Whether a kernel gets the OpenCL library of those that go through NUR. It has the same text as
// the other, but a slot and a file of its own.
bool takesNurClLibrary(const ztSHADER* kernel);

inline bool needsAtomicsPatch(const ztHW_CAPS& caps) {
    return ztHW_HasFeature(&caps, TZC_HW_MEMORY_DEST) &&
           !ztHW_HasFeature(&caps, TZC_HW_NO_ATOMICS_PATCH);
}

}  // namespace tzc
