// A link takes a part of a library: one function, with those that it calls. Both have files:
//
//     the whole library    is read, or else compiled and converted         getLibrary
//     a part               is read, or else taken out of the whole one     getPart
//
// Where the front end has no error, but gives no library, there is no error here either, and the
// library is null.
#include "builtins/library/nur_library.h"

#include <algorithm>
#include <utility>

#include "builtins/library/compilation.h"
#include "builtins/library/parts.h"
#include "builtins/library/slot.h"
#include "builtins/library/sources.h"
#include "builtins/nur_link/importer.h"
#include "config/gates.h"
#include "hwpass/middle/image_library.h"
#include "legacy/convert/convert.h"
#include "nur/dump/trace.h"
#include "support/dumper.h"
#include "support/memory.h"
#include "tzc/nur/dump.h"
#include "tzc/nur/shader.h"
#include "tzc/shader_api.h"

using namespace tzc;

namespace {

// Both of OpenCL have an LS in their established names, so only Img tells them apart.
constinit Slot<NUR_Shader> tzcNurGLSLIntrinsicLibNoImg;
constinit Slot<NUR_Shader> tzcNurGLSLIntrinsicLibImg;
constinit Slot<NUR_Shader> tzcNurCLIntrinsicLibImgLS;
constinit Slot<NUR_Shader> tzcNurCLIntrinsicLibLS;

Parts<NUR_Shader> parts;

struct Kind {
    Slot<NUR_Shader>& slot;
    const char* file;
    bool isOpenCl;
    bool hasImages;  // the shader may use image instructions; in OpenCL, the chip reads images
};

// clang-format off
constexpr Kind tzcNurIntrinsicLibSlots[] = {
    {tzcNurGLSLIntrinsicLibNoImg, "kex_nur_noimg_intrinsic.lib",    false, false},
    {tzcNurGLSLIntrinsicLibImg,   "kex_nur_intrinsic.lib",          false, true},
    {tzcNurCLIntrinsicLibImgLS,   "kex_nur_cl_intrinsic_ImgLS.lib", true,  true},
    {tzcNurCLIntrinsicLibLS,      "kex_nur_cl_intrinsic_LS.lib",    true,  false},
};
// clang-format on

ztSTATUS convert(ztSHADER* legacy, const TZC_HW_CONFIG* hw, NUR_Shader** out) {
    NUR_Shader* library;
    TZC_TRY(tzcCreateShader(&library, TZC_CLIENT_SHADER_LIBRARY));
    const ztSTATUS status = tzcDoConvertZtShader2NurShader(legacy, &hw->caps, library);
    if (failed(status)) {
        (void)tzcDestroyNurLibShader(library);
        return status;
    }
    *out = library;
    return ztSTATUS_OK;
}

// Without the dumps of the conversion, as is established for OpenCL alone. Every thread reads the
// option, so it is written only when somebody is tracing.
ztSTATUS convertQuietly(ztSHADER* legacy, const TZC_HW_CONFIG* hw, NUR_Shader** out) {
    uint32_t& verbose = ztGetOptimizerOption()[ztOPTION_DUMP_CODEGEN_VERBOSE];
    if (!verbose) return convert(legacy, hw, out);
    const uint32_t before = std::exchange(verbose, 0);
    const ztSTATUS status = convert(legacy, hw, out);
    verbose = before;
    return status;
}

ztSTATUS compile(const Kind& kind, const TZC_HW_CONFIG* hw, TZC_MM* mm, NUR_Shader*& library) {
    if (kind.isOpenCl ? !ztGetCLCompiler() : !ztGetGLSLCompiler())
        return ztSTATUS_LIBRARY_UNAVAILABLE;
    char* text;
    TZC_TRY(kind.isOpenCl ? buildSource("cl/intrinsic.cl", hw->caps,
                                        {.readsImages = kind.hasImages}, mm, &text)
                          : buildSource("glsl/intrinsic.glsl", hw->caps,
                                        {.hasImages = kind.hasImages}, mm, &text));
    const bool hasVision = ztGetOptimizerOption()[ztOPTION_CL_PACKED_BASIC_TYPE];
    Compilation compilation;
    const ztSTATUS status = kind.isOpenCl
                                ? compilation.cl(text, hasVision ? "-cl-kex-vx-extension" : "")
                                : compilation.glsl(ztSHADER_TYPE_LIBRARY, text);
    tzcMM_Free(mm, text);
    TZC_TRY(status);
    if (!compilation.shader()) return ztSTATUS_OK;
    return (kind.isOpenCl ? convertQuietly : convert)(compilation.shader(), hw, &library);
}

ztSTATUS load(const Kind& kind, const TZC_HW_CONFIG* hw, TZC_MM* mm, bool dump,
              NUR_Shader*& library) {
    const auto read = [&] {
        (void)ztSHADER_ReadNurLibFromFile(kind.file, &library);
        return library != nullptr;
    };
    const auto write = [&] {
        if (!library) return;
        const ztSTATUS status = ztSHADER_WriteNurLibToFile(kind.file, library);
        if (status && dump) ztoOS_Print("ztSHADER_WriteNurLibToFile Error:%d\n", status);
    };
    TZC_TRY(readOrCompile(
        read, [&] { return compile(kind, hw, mm, library); }, write));
    if (dump && library) dumpTitled(library, "NUR library shader IR.");
    return ztSTATUS_OK;
}

const Kind& kindFor(const TZC_HW_CONFIG* hw, bool isOpenCl, bool isGraphics) {
    const bool hasImages = isOpenCl
                               ? tzcGetImageLibModeForHWCfg(hw) == TZC_IMAGE_LIB_IMAGE_READ
                               : NUR_Shader_HwSupportsImageInst(/*shader=*/nullptr, hw, isGraphics);
    return *std::ranges::find_if(tzcNurIntrinsicLibSlots, [&](const Kind& each) {
        return each.isOpenCl == isOpenCl && each.hasImages == hasImages;
    });
}

TZC_ERR getLibrary(const Kind& kind, const TZC_HW_CONFIG* hw, TZC_MM* mm, bool dump,
                   NUR_Shader** library) {
    const ztSTATUS status =
        kind.slot.fill([&](NUR_Shader*& loaded) { return load(kind, hw, mm, dump, loaded); });
    // The general mapping would make a plain failure of it, and hide from the driver what it lacks.
    if (status == ztSTATUS_LIBRARY_UNAVAILABLE) return TZC_ERR_LIBRARY_UNAVAILABLE;
    TZC_TRY(tzcERR_StatusToErr(status));
    *library = kind.slot;
    return TZC_OK;
}

// ---- parts

bool readPart(const Kind& kind, const char* file, const char* name, NUR_Shader** part) {
    if (!isNurLibUpToDate(file, kind.file)) return false;
    if (failed(ztSHADER_ReadNurLibFromFile(file, part)) || !*part) return false;
    if (findInLibrary(*part, name)) return true;
    (void)tzcDestroyNurLibShader(std::exchange(*part, nullptr));
    return false;
}

// Null when the library has no such function, or none that can have a file.
TZC_ERR getPart(const Kind& kind, const TZC_HW_CONFIG* hw, TZC_MM* mm, const char* name,
                NUR_Shader** part) {
    char file[kPartNameSize];
    *part = nullptr;
    if (!namePartFile(kind.file, name, file)) return TZC_OK;
    const auto read = [&] { return readPart(kind, file, name, part); };
    TZC_ERR err = TZC_OK;  // says more than the status that comes back through readOrCompile()
    const auto extract = [&] {
        NUR_Shader* whole;
        err = getLibrary(kind, hw, mm, /*dump=*/false, &whole);
        if (!err && whole) err = extractFunction(whole, name, part);
        return err ? ztSTATUS_FAILED : ztSTATUS_OK;
    };
    const auto write = [&] {
        if (*part) (void)ztSHADER_WriteNurLibToFile(file, *part);
    };
    const ztSTATUS status = readOrCompile(read, extract, write);
    return err ? err : tzcERR_StatusToErr(status);
}

}  // namespace

TZC_ERR tzcGetNurIntrinsicLib(const TZC_HW_CONFIG* hw, TZC_MM* mm, uint32_t isOpenCl,
                              uint32_t isGraphics, uint32_t dump, NUR_Shader** library) {
    return isOpenCl ? tzcGetNurCLIntrinsicLib(hw, mm, dump, library)
                    : tzcGetNurGLSLIntrinsicLib(hw, mm, isGraphics, dump, library);
}

TZC_ERR tzcGetNurGLSLIntrinsicLib(const TZC_HW_CONFIG* hw, TZC_MM* mm, uint32_t isGraphics,
                                  uint32_t dump, NUR_Shader** library) {
    return getLibrary(kindFor(hw, /*isOpenCl=*/false, isGraphics), hw, mm, dump, library);
}

TZC_ERR tzcGetNurCLIntrinsicLib(const TZC_HW_CONFIG* hw, TZC_MM* mm, uint32_t dump,
                                NUR_Shader** library) {
    return getLibrary(kindFor(hw, /*isOpenCl=*/true, /*isGraphics=*/false), hw, mm, dump, library);
}

TZC_ERR tzcGetNurIntrinsicFunction(const TZC_HW_CONFIG* hw, TZC_MM* mm, uint32_t isOpenCl,
                                   uint32_t isGraphics, const char* name, NUR_Shader** library) {
    const Kind& kind = kindFor(hw, isOpenCl, isGraphics);
    if ((*library = parts.find(&kind, name))) return TZC_OK;
    TZC_TRY(getPart(kind, hw, mm, name, library));
    if (!*library) return getLibrary(kind, hw, mm, /*dump=*/false, library);
    return tzcERR_StatusToErr(parts.add(&kind, name, *library, tzcDestroyNurLibShader));
}

ztSTATUS tzcFreeNurIntrinsicLib() {
    for (const Kind& kind : tzcNurIntrinsicLibSlots) (void)kind.slot.empty(tzcDestroyNurLibShader);
    parts.empty(tzcDestroyNurLibShader);
    return ztSTATUS_OK;
}

TZC_ERR tzcDestroyNurLibShader(NUR_Shader* shader) {
    (void)NUR_Shader_Destroy(shader);
    (void)ztoOS_Free(nullptr, shader);
    return TZC_OK;
}
