#include "builtins/library/caches.h"

#include <utility>

#include "builtins/library/parts.h"
#include "config/gates.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/merge/function_copy.h"
#include "legacy/shader/views.h"
#include "support/refuse.h"
#include "tzc/legacy/dump.h"

using namespace tzc;

constinit Slot<ztSHADER> ztCLPatchLibs[ztCL_PATCH_LIB_COUNT];
constinit Slot<ztSHADER> ztTexFmtConvertLib;
constinit Slot<ztSHADER> ztBlendLib;

namespace {

constinit Slot<ztSHADER> ztBuiltinLibImg;
constinit Slot<ztSHADER> ztBuiltinLibNoImg;
constinit Slot<ztSHADER> ztBlendEquationLib;
constinit Slot<ztSHADER> ztCLBuiltinLib;
constinit Slot<ztSHADER> ztCLBuiltinLibNur;

Parts<ztSHADER> builtinParts;

struct PatchText {
    const char* text;
    const char* order;
    ztLIB_TYPE type;
    const char* options = "";
};

// By ztCL_PATCH_LIB.
constexpr PatchText kClPatchTexts[ztCL_PATCH_LIB_COUNT] = {
    {"cl/images.cl", "RGBA", ztLIB_CL}, {"cl/images.cl", "BGRA", ztLIB_CL_BGRA},
    {"cl/images.cl", "R", ztLIB_CL_R},  {},
    {"cl/long.cl", "", ztLIB_CL_LONG},
};
// The same functions for kernels whose driver gives a directive for each 64-bit instruction.
constexpr PatchText kDirectedLongs = {"cl/long.cl", "", ztLIB_CL_LONG_DIRECTIVE,
                                      "-cl-kex-longulong-patch"};

struct Source {
    ~Source() { sl::release(text); }
    char* text = nullptr;
};

ztSTATUS reported(ztSTATUS status, const Compilation& compilation) {
    if (status) ztoOS_Print("Compiler Error:\n%s\n", compilation.log());
    return status;
}

// What a front end answers with a positive status is no library either.
ztSTATUS strictly(ztSTATUS status) {
    return status > 0 ? ztSTATUS_LIBRARY_UNAVAILABLE : status;
}

ztSTATUS refuseWithout(const char* setter, ztSTATUS status = ztSTATUS_INVALID_ADDRESS) {
    return TZC_REFUSE(status, "the built-in libraries need the front end that %s registers",
                      setter);
}

// Whoever copies a function packs the library first if that still has labels. Several links may do
// so at a time, and must only read the library.
ztSTATUS pack(ztSHADER*& library) {
    const ztSTATUS status = ztSHADER_Pack(library);
    if (failed(status)) (void)ztSHADER_Destroy(std::exchange(library, nullptr));
    return status;
}

ztSTATUS compileGlsl(uint32_t shaderType, const char* text, ztSHADER*& library) {
    Compilation compilation;
    TZC_TRY(strictly(reported(compilation.glsl(shaderType, text), compilation)));
    return compilation.moveTo(library);
}

ztSTATUS compileClPatch(const PatchText& patch, ztSHADER*& library) {
    Source source;
    TZC_TRY(buildSource(patch.text, *ztGetHWCaps(), {.order = patch.order}, nullptr, &source.text));
    Compilation compilation;
    if (const ztSTATUS status = compilation.cl(source.text, patch.options)) {
        ztoOS_Print("Compiler Error:");
        if (*compilation.log()) ztoOS_Print("%s\n", compilation.log());
        return strictly(status);
    }
    return compilation.moveTo(library);
}

void reportWrite(ztSTATUS status, const ztSHADER* library) {
    if (status && ztSHADER_DumpCodeGenVerbose(library))
        ztoOS_Print("ztSHADER_WriteBuiltinLibToFile Error:%d\n", status);
}

void dump(ztSHADER* library) {
    if (ztSHADER_DumpCodeGenVerbose(library))
        ztOpt_Dump(nullptr, "Library Shader", nullptr, library);
}

// `compile` gets the place for the library.
template <class Compile>
ztSTATUS loadPatch(ztSHADER*& library, uint32_t type, Compile compile) {
    TZC_TRY(readOrCompile(
        [&] { return ztSHADER_ReadPatchLibFromFile(false, type, &library) == ztSTATUS_OK; },
        [&] { return compile(library); },
        [&] { reportWrite(ztSHADER_WritePatchLibToFile(library, false, type), library); }));
    return pack(library);
}

template <class Compile>
ztSTATUS loadBuiltins(ztSHADER*& library, bool hasImages, uint32_t type, bool mayDump,
                      Compile compile) {
    TZC_TRY(readOrCompile(
        [&] { return ztSHADER_ReadBuiltinLibFromFile(hasImages, type, &library) == ztSTATUS_OK; },
        [&] { return compile(library); },
        [&] { reportWrite(ztSHADER_WriteBuiltinLibToFile(library, hasImages, type), library); }));
    if (mayDump) dump(library);
    return pack(library);
}

// All functions whose names begin like that: a variant has a longer name than its function. There
// is no part of a library with uniforms, which its functions must share.
ztSTATUS extractFunctions(ztSHADER* whole, std::string_view name, ztSHADER** out) {
    if (uniformsOf(whole).find([](const ztUNIFORM* each) { return !sl::isConstantVector(each); }))
        return ztSTATUS_OK;
    ztSHADER* part;
    TZC_TRY(ztSHADER_Construct(whole->type, &part));
    part->compilerType = whole->compilerType;
    part->compilerVersion = whole->compilerVersion;
    part->clientApiVersion = whole->clientApiVersion;
    ztSTATUS status = ztSTATUS_OK;
    for (const ztFUNCTION* function : functionsOf(whole))
        if (!failed(status) && sl::nameOf(function).starts_with(name))
            status = _ztSHADER_CopyFunction(part, whole, function->name, nullptr);
    ztSHADER_FreeLibLinkMaps(part);
    if (!failed(status) && part->functionCount) return sl::give(out, part);
    (void)ztSHADER_Destroy(part);
    return status;
}

}  // namespace

// ---- the front ends

Compilation::~Compilation() {
    if (shader_) (void)ztSHADER_Destroy(shader_);
    sl::release(log_);
}

ztSTATUS Compilation::glsl(uint32_t shaderType, const char* text) {
    const ztSTATUS status =
        ztGetGLSLCompiler()(shaderType, std::strlen(text), text, &shader_, &log_);
    dropLines();
    return status;
}

ztSTATUS Compilation::cl(const char* text, const char* options) {
    const ztSTATUS status =
        ztGetCLCompiler()(nullptr, std::strlen(text), text, options, &shader_, &log_);
    dropLines();
    return status;
}

void Compilation::dropLines() {
    if (!shader_) return;
    for (ztSL_INSTRUCTION& inst : codeOf(shader_)) inst.srcLoc = 0;
}

ztSTATUS Compilation::moveTo(ztSHADER*& library) {
    library = std::exchange(shader_, nullptr);
    return library ? ztSTATUS_OK : ztSTATUS_LIBRARY_UNAVAILABLE;
}

// ---- built-in libraries

ztSTATUS _ztSHADER_LoadBuiltinLibrary(const ztSHADER* shader, uint32_t compileType, uint32_t type,
                                      ztSHADER** library) {
    if (type != ztLIB_GLSL && type != ztLIB_BLEND_EQUATION) return ztSTATUS_INVALID_ARGUMENT;
    const bool hasImages = usesImageInsts(shader);
    Slot<ztSHADER>& slot = type == ztLIB_BLEND_EQUATION ? ztBlendEquationLib
                           : hasImages                  ? ztBuiltinLibImg
                                                        : ztBuiltinLibNoImg;
    const auto compile = [&](ztSHADER*& compiled) {
        if (!ztGetGLSLCompiler())
            return refuseWithout("ztSetGLSLCompiler", ztSTATUS_LIBRARY_UNAVAILABLE);
        Source source;
        TZC_TRY(reported(ztBuildGLSLBuiltinLibSource(shader, type, &source.text), {}));
        return compileGlsl(compileType, source.text, compiled);
    };
    TZC_TRY(slot.fill([&](ztSHADER*& loaded) {
        const bool mayDump = ztGetOptimizerOption()[ztOPTION_DUMP_LIBRARY];
        return loadBuiltins(loaded, hasImages, type, mayDump, compile);
    }));
    return sl::give(library, slot.library());
}

ztSTATUS _ztSHADER_LoadBuiltinFunction(const ztSHADER* shader, const char* name,
                                       ztSHADER** library) {
    const bool hasImages = usesImageInsts(shader);
    const Slot<ztSHADER>* const slot = hasImages ? &ztBuiltinLibImg : &ztBuiltinLibNoImg;
    const auto loadWhole = [&](ztSHADER** whole) {
        return _ztSHADER_LoadBuiltinLibrary(shader, ztSHADER_TYPE_LIBRARY, ztLIB_GLSL, whole);
    };
    if ((*library = builtinParts.find(slot, name))) return ztSTATUS_OK;
    ztSHADER* part = nullptr;
    const auto read = [&] {
        if (failed(readBuiltinPart(hasImages, name, &part))) return false;
        if (sl::functionByName(part, name)) return true;
        (void)ztSHADER_Destroy(std::exchange(part, nullptr));
        return false;
    };
    const auto extract = [&] {
        ztSHADER* whole;
        TZC_TRY(loadWhole(&whole));
        return extractFunctions(whole, name, &part);
    };
    const auto write = [&] {
        if (part) (void)writeBuiltinPart(part, hasImages, name);
    };
    TZC_TRY(readOrCompile(read, extract, write));
    if (!part) return loadWhole(library);
    TZC_TRY(pack(part));
    if (ztGetOptimizerOption()[ztOPTION_DUMP_LIBRARY]) dump(part);
    TZC_TRY(builtinParts.add(slot, name, part, ztSHADER_Destroy));
    return sl::give(library, part);
}

ztSTATUS _ztSHADER_LoadCLBuiltinLibrary(const ztSHADER* shader, uint32_t, uint32_t type,
                                        ztSHADER** library) {
    // The one for NUR goes into the file that is named after images.
    const bool isForNur = takesNurClLibrary(shader);
    Slot<ztSHADER>& slot = isForNur ? ztCLBuiltinLibNur : ztCLBuiltinLib;
    const auto compile = [&](ztSHADER*& compiled) {
        Source source;
        Compilation compilation;
        TZC_TRY(reported(ztBuildCLBuiltinLibSource(shader, type, &source.text), compilation));
        // Here a positive status may come with a library, as it may for the libraries of NUR.
        const ztSTATUS status = compilation.cl(source.text, "");
        if (!failed(status)) return compilation.moveTo(compiled);
        ztoOS_Print("Builtin library compile Error:\n%s\n", compilation.log());
        return status;
    };
    if (!ztGetCLCompiler()) return ztSTATUS_LIBRARY_UNAVAILABLE;
    // Its dump does not wait for ztOPTION_DUMP_LIBRARY, as that of the others does.
    TZC_TRY(slot.fill([&](ztSHADER*& loaded) {
        return loadBuiltins(loaded, isForNur, type, /*mayDump=*/true, compile);
    }));
    return sl::give(library, slot.library());
}

// ---- patch libraries

ztSTATUS ztLoadCLPatchLibrary(const ztSHADER* shader, uint32_t index) {
    if (index >= ztCL_PATCH_LIB_COUNT) return ztSTATUS_FAILED;
    if (ztCLPatchLibs[index]) return ztSTATUS_OK;
    for (uint32_t each = 0; each < ztCL_PATCH_LIB_COUNT; ++each) TZC_TRY(loadClPatch(shader, each));
    return ztSTATUS_OK;
}

// Whichever variant of the 64-bit integers is asked for first serves the whole process.
ztSTATUS tzc::loadClPatch(const ztSHADER* kernel, uint32_t index) {
    if (!kClPatchTexts[index].text || ztCLPatchLibs[index]) return ztSTATUS_OK;
    if (!ztGetCLCompiler()) return refuseWithout("ztSetCLCompiler");
    const bool isDirected =
        index == ztCL_PATCH_LONG && kernel && kernel->flags & ztSHADER_FLAG_LONG_DIRECTIVE;
    const PatchText& patch = isDirected ? kDirectedLongs : kClPatchTexts[index];
    return ztCLPatchLibs[index].fill([&](ztSHADER*& loaded) {
        return loadPatch(loaded, patch.type,
                         [&](ztSHADER*& compiled) { return compileClPatch(patch, compiled); });
    });
}

ztSTATUS ztCompileTexFormatConvertLibrary() {
    return ztTexFmtConvertLib.fill([](ztSHADER*& loaded) {
        if (!ztGetGLSLCompiler()) return refuseWithout("ztSetGLSLCompiler");
        return loadPatch(loaded, ztLIB_GLSL, [](ztSHADER*& compiled) {
            const Source source = {ztBuildTexFormatConvertLibSource()};
            if (!source.text) return ztSTATUS_INVALID_ARGUMENT;
            return compileGlsl(ztSHADER_TYPE_LIBRARY, source.text, compiled);
        });
    });
}

ztSTATUS _ztSHADER_LoadBlendLibrary() {
    return ztBlendLib.fill([](ztSHADER*& loaded) {
        if (!ztGetGLSLCompiler()) return refuseWithout("ztSetGLSLCompiler");
        return loadPatch(loaded, ztLIB_BLEND, [](ztSHADER*& compiled) {
            Source source;
            TZC_TRY(buildSource("patch/blend.glsl", *ztGetHWCaps(), {}, nullptr, &source.text));
            return compileGlsl(ztSHADER_TYPE_FRAGMENT, source.text, compiled);
        });
    });
}

// ---- their end

ztSTATUS ztFreeCLPatchLibrary() {
    for (Slot<ztSHADER>& slot : ztCLPatchLibs) slot.empty(ztSHADER_Destroy);
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_FreeRecompilerLibrary() {
    for (Slot<ztSHADER>* slot : {&ztTexFmtConvertLib, &ztBuiltinLibNoImg, &ztBuiltinLibImg,
                                 &ztCLBuiltinLib, &ztCLBuiltinLibNur, &ztBlendEquationLib})
        slot->empty(ztSHADER_Destroy);
    builtinParts.empty(ztSHADER_Destroy);
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_FreeBlendLibrary() {
    ztBlendLib.empty(ztSHADER_Destroy);
    return ztSTATUS_OK;
}
