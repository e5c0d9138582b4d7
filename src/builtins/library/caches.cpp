// Every library comes into its slot in the same way, by load(): its file is read, or else its text
// is compiled and the file written. So the rest only says which slot and file each library has, and
// how it is compiled.
#include "builtins/library/caches.h"

#include <utility>

#include "builtins/library/compilation.h"
#include "builtins/library/parts.h"
#include "config/gates.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/merge/function_copy.h"
#include "legacy/shader/views.h"
#include "support/destroyed.h"
#include "support/refuse.h"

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

// ---- what all have in common

struct Kind {
    // Which file it has: see files.h
    uint32_t type;
    bool isPatch = false;
    bool hasImages = false;

    bool isDumped = false;  // when the code of shaders is
};

struct Source {
    ~Source() { sl::release(text); }
    char* text = nullptr;
};

ztSTATUS refuseWithout(const char* setter, ztSTATUS status = ztSTATUS_INVALID_ADDRESS) {
    return TZC_REFUSE(status, "the built-in libraries need the front end that %s registers",
                      setter);
}

ztSTATUS reported(ztSTATUS status, const char* log = "") {
    if (status) ztoOS_Print("Compiler Error:\n%s\n", log);
    return status;
}

// What a front end answers with a positive status is no library either.
ztSTATUS strictly(ztSTATUS status) {
    return status > 0 ? ztSTATUS_LIBRARY_UNAVAILABLE : status;
}

ztSTATUS compileGlsl(uint32_t shaderType, const char* text, ztSHADER*& library) {
    Compilation compilation;
    const ztSTATUS status = compilation.glsl(shaderType, text);
    TZC_TRY(strictly(reported(status, compilation.log())));
    return compilation.moveTo(library);
}

bool readFile(const Kind& kind, ztSHADER*& library) {
    const auto read =
        kind.isPatch ? ztSHADER_ReadPatchLibFromFile : ztSHADER_ReadBuiltinLibFromFile;
    return read(kind.hasImages, kind.type, &library) == ztSTATUS_OK;
}

void writeFile(const Kind& kind, const ztSHADER* library) {
    const auto write = kind.isPatch ? ztSHADER_WritePatchLibToFile : ztSHADER_WriteBuiltinLibToFile;
    const ztSTATUS status = write(library, kind.hasImages, kind.type);
    if (status && ztSHADER_DumpCodeGenVerbose(library))
        ztoOS_Print("ztSHADER_WriteBuiltinLibToFile Error:%d\n", status);
}

void dump(ztSHADER* library) {
    if (ztSHADER_DumpCodeGenVerbose(library)) sl::dumpTitled("Library Shader", library);
}

// Whoever copies a function packs the library first if that still has labels. Several links may do
// so at a time, and must only read the library.
ztSTATUS pack(ztSHADER*& library) {
    const ztSTATUS status = ztSHADER_Pack(library);
    if (failed(status)) (void)ztSHADER_Destroy(std::exchange(library, nullptr));
    return status;
}

// Does nothing when the slot is full. `compile` gets the place for the library.
template <class Compile>
ztSTATUS load(Slot<ztSHADER>& slot, const Kind& kind, Compile compile) {
    return slot.fill([&](ztSHADER*& library) {
        TZC_TRY(readOrCompile([&] { return readFile(kind, library); },
                              [&] { return compile(library); }, [&] { writeFile(kind, library); }));
        if (kind.isDumped) dump(library);
        return pack(library);
    });
}

// ---- built-in libraries

ztSTATUS compileBuiltins(const ztSHADER* shader, uint32_t compileType, uint32_t type,
                         ztSHADER*& library) {
    if (!ztGetGLSLCompiler())
        return refuseWithout("ztSetGLSLCompiler", ztSTATUS_LIBRARY_UNAVAILABLE);
    Source source;
    TZC_TRY(reported(ztBuildGLSLBuiltinLibSource(shader, type, &source.text)));
    return compileGlsl(compileType, source.text, library);
}

ztSTATUS compileClBuiltins(const ztSHADER* shader, uint32_t type, ztSHADER*& library) {
    Source source;
    TZC_TRY(reported(ztBuildCLBuiltinLibSource(shader, type, &source.text)));
    Compilation compilation;
    // Here a positive status may come with a library, as it may for the libraries of NUR.
    const ztSTATUS status = compilation.cl(source.text, "");
    if (!failed(status)) return compilation.moveTo(library);
    ztoOS_Print("Builtin library compile Error:\n%s\n", compilation.log());
    return status;
}

}  // namespace

ztSTATUS _ztSHADER_LoadBuiltinLibrary(const ztSHADER* shader, uint32_t compileType, uint32_t type,
                                      ztSHADER** library) {
    if (type != ztLIB_GLSL && type != ztLIB_BLEND_EQUATION) return ztSTATUS_INVALID_ARGUMENT;
    const bool hasImages = usesImageInsts(shader);
    Slot<ztSHADER>& slot = type == ztLIB_BLEND_EQUATION ? ztBlendEquationLib
                           : hasImages                  ? ztBuiltinLibImg
                                                        : ztBuiltinLibNoImg;
    const Kind kind = {.type = type,
                       .hasImages = hasImages,
                       .isDumped = ztGetOptimizerOption()[ztOPTION_DUMP_LIBRARY] != 0};
    TZC_TRY(load(slot, kind, [&](ztSHADER*& compiled) {
        return compileBuiltins(shader, compileType, type, compiled);
    }));
    return sl::give(library, slot.library());
}

ztSTATUS _ztSHADER_LoadCLBuiltinLibrary(const ztSHADER* shader, uint32_t, uint32_t type,
                                        ztSHADER** library) {
    if (!ztGetCLCompiler()) return ztSTATUS_LIBRARY_UNAVAILABLE;
    const bool isForNur = takesNurClLibrary(shader);
    Slot<ztSHADER>& slot = isForNur ? ztCLBuiltinLibNur : ztCLBuiltinLib;
    // The one for NUR goes into the file that is named after images. Neither dump waits for
    // ztOPTION_DUMP_LIBRARY, as that of the GLSL libraries does.
    TZC_TRY(load(slot, {.type = type, .hasImages = isForNur, .isDumped = true},
                 [&](ztSHADER*& compiled) { return compileClBuiltins(shader, type, compiled); }));
    return sl::give(library, slot.library());
}

// ---- single functions of the GLSL library, each with its variants in a library of its own

namespace {

Parts<ztSHADER> builtinParts;

bool readPart(bool hasImages, const char* name, ztSHADER*& part) {
    if (failed(readBuiltinPart(hasImages, name, &part))) return false;
    if (sl::functionByName(part, name)) return true;
    (void)ztSHADER_Destroy(std::exchange(part, nullptr));
    return false;
}

// Takes all functions whose names begin like that: a variant has a longer name than its function.
// There is no part of a library with uniforms, which its functions must share.
ztSTATUS extractPart(ztSHADER* whole, std::string_view name, ztSHADER*& out) {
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
    if (!failed(status) && part->functionCount) return sl::give(&out, part);
    (void)ztSHADER_Destroy(part);
    return status;
}

}  // namespace

ztSTATUS _ztSHADER_LoadBuiltinFunction(const ztSHADER* shader, const char* name,
                                       ztSHADER** library) {
    const bool hasImages = usesImageInsts(shader);
    const Slot<ztSHADER>* const slot = hasImages ? &ztBuiltinLibImg : &ztBuiltinLibNoImg;
    if ((*library = builtinParts.find(slot, name))) return ztSTATUS_OK;
    const auto loadWhole = [&](ztSHADER** whole) {
        return _ztSHADER_LoadBuiltinLibrary(shader, ztSHADER_TYPE_LIBRARY, ztLIB_GLSL, whole);
    };
    ztSHADER* part = nullptr;
    const auto read = [&] { return readPart(hasImages, name, part); };
    const auto extract = [&] {
        ztSHADER* whole;
        TZC_TRY(loadWhole(&whole));
        return extractPart(whole, name, part);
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

// ---- patch libraries. They need the front end even when there is a file.

namespace {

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

ztSTATUS compileClPatch(const PatchText& patch, ztSHADER*& library) {
    Source source;
    TZC_TRY(buildSource(patch.text, *ztGetHWCaps(), {.order = patch.order}, /*mm=*/nullptr,
                        &source.text));
    Compilation compilation;
    if (const ztSTATUS status = compilation.cl(source.text, patch.options)) {
        ztoOS_Print("Compiler Error:");
        if (*compilation.log()) ztoOS_Print("%s\n", compilation.log());
        return strictly(status);
    }
    return compilation.moveTo(library);
}

ztSTATUS compileFormatConversion(ztSHADER*& library) {
    const Source source = {ztBuildTexFormatConvertLibSource()};
    if (!source.text) return ztSTATUS_INVALID_ARGUMENT;
    return compileGlsl(ztSHADER_TYPE_LIBRARY, source.text, library);
}

ztSTATUS compileBlending(ztSHADER*& library) {
    Source source;
    TZC_TRY(buildSource("patch/blend.glsl", *ztGetHWCaps(), {}, /*mm=*/nullptr, &source.text));
    return compileGlsl(ztSHADER_TYPE_FRAGMENT, source.text, library);
}

ztSTATUS loadGlslPatch(Slot<ztSHADER>& slot, uint32_t type,
                       ztSTATUS (*compile)(ztSHADER*& library)) {
    if (slot) return ztSTATUS_OK;
    if (!ztGetGLSLCompiler()) return refuseWithout("ztSetGLSLCompiler");
    return load(slot, {.type = type, .isPatch = true}, compile);
}

}  // namespace

ztSTATUS ztLoadCLPatchLibrary(const ztSHADER* shader, uint32_t index) {
    TZC_TRY(checkNotDestroyed(shader));
    if (index >= ztCL_PATCH_LIB_COUNT) return ztSTATUS_FAILED;
    if (ztCLPatchLibs[index]) return ztSTATUS_OK;
    for (uint32_t each = 0; each < ztCL_PATCH_LIB_COUNT; ++each) TZC_TRY(loadClPatch(shader, each));
    return ztSTATUS_OK;
}

// Whichever variant of the 64-bit integers is asked for first serves the whole process.
ztSTATUS tzc::loadClPatch(const ztSHADER* kernel, uint32_t index) {
    Slot<ztSHADER>& slot = ztCLPatchLibs[index];
    if (!kClPatchTexts[index].text || slot) return ztSTATUS_OK;
    if (!ztGetCLCompiler()) return refuseWithout("ztSetCLCompiler");
    const bool isDirected =
        index == ztCL_PATCH_LONG && kernel && kernel->flags & ztSHADER_FLAG_LONG_DIRECTIVE;
    const PatchText& patch = isDirected ? kDirectedLongs : kClPatchTexts[index];
    return load(slot, {.type = patch.type, .isPatch = true},
                [&](ztSHADER*& compiled) { return compileClPatch(patch, compiled); });
}

ztSTATUS ztCompileTexFormatConvertLibrary() {
    return loadGlslPatch(ztTexFmtConvertLib, ztLIB_GLSL, compileFormatConversion);
}

ztSTATUS _ztSHADER_LoadBlendLibrary() {
    return loadGlslPatch(ztBlendLib, ztLIB_BLEND, compileBlending);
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
