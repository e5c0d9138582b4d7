// Which pieces a library has is said in the texts themselves. Here they are told about the chip.
//
// A library serves every shader that asks later, so its text never depends on what one shader uses.
#include "builtins/library/sources.h"

#include <cstdio>

#include "builtins/library/template.h"
#include "config/chip.h"
#include "config/gates.h"
#include "config/link_options.h"
#include "legacy/shader/memory.h"

namespace tzc {
namespace {

// Turns what is known of the chip, the GLSL front end and the caller's variant into text
// variables, and expands an embedded text with them. Everything meets in buildSource, which
// gathers the variables and runs the expansion; the exported builders pick a file and a variant
// for it. The two predicates at namespace level build no text, but answer which library a shader
// or kernel gets.
struct FeatureSwitch {
    std::string_view name;
    uint32_t feature;
};

struct ExtensionSwitch {
    std::string_view name;
    const char* extension;
};

// clang-format off
constexpr FeatureSwitch kFeatures[] = {
    {"BITINSTS",     TZC_HW_EXTENDED_INSTS},
    {"REVERSALS",    TZC_HW_FULL_LINKER},
    {"TEXLDU",       TZC_HW_TEXLD_U},
    {"TEXLDUFETCH",  TZC_HW_TEXLD_U_FETCH},
    {"MSFETCH",      TZC_HW_MULTISAMPLE_FETCH},
    {"IMAGEINSTS",   TZC_HW_IMAGE_INSTS},  // in some stage at least
    {"WIDETEXELS",   TZC_HW_IMAGE_FORMAT_IN_INST},
    {"GATHER",       TZC_HW_GATHER_INSTS},
    {"REDUCEDBLEND", TZC_HW_ADVANCED_BLEND},
};
constexpr ExtensionSwitch kExtensions[] = {
    {"MSARRAYS",      "GL_OES_texture_storage_multisample_2d_array"},
    {"CUBEARRAYS",    "GL_EXT_texture_cube_map_array"},
    {"BUFFERS",       "GL_EXT_texture_buffer"},
    {"INTERPOLATION", "GL_OES_shader_multisample_interpolation"},
};
// clang-format on

bool isAnnounced(const char* extension) {
    // Stays null, and so gives false, when the front end has no extension list or the search finds
    // nothing.
    char* position = nullptr;
    if (const char* all = ztGetGLSLCaps()->extensions)
        (void)ztoOS_StrStr(all, extension, &position);
    return position;
}

TextVariable switchOf(std::string_view name, bool isOn) {
    return {name, isOn ? "1" : "0"};
}

}  // namespace

ztSTATUS buildSource(const char* file, const ztHW_CAPS& caps, const TextVariant& variant,
                     TZC_MM* mm, char** source) {
    // Ten digits at most, as in 4294967295, and the 0 at the end take 11 of the 12 bytes. The
    // buffer has to outlive both expansions below, which get it through the variables.
    char cores[12];
    std::snprintf(cores, sizeof cores, "%u", caps.threadBudget);
    const TextVariable others[] = {
        switchOf("IMAGES", variant.hasImages),
        switchOf("IMAGEREADS", variant.readsImages),
        switchOf("DESKTOP", variant.isDesktop),
        switchOf("ATOMICS", needsAtomicsPatch(caps)),
        {"CORES", cores},
        {"ORDER", variant.order},
    };
    // Sized from the three tables, now 6 + 9 + 4 = 19, and the loops below fill it exactly. A new
    // row in a table therefore needs no change here.
    TextVariable variables[std::size(others) + std::size(kFeatures) + std::size(kExtensions)];
    TextVariable* next = std::copy(std::begin(others), std::end(others), variables);
    for (const auto& [name, feature] : kFeatures)
        *next++ = switchOf(name, ztHW_HasFeature(&caps, feature));
    // These are asked of the GLSL front end for OpenCL texts too, since each text gets the full
    // set of variables.
    for (const auto& [name, extension] : kExtensions)
        *next++ = switchOf(name, isAnnounced(extension));

    uint32_t length;
    // Without a destination this only measures. The second expansion must get the same file and
    // variables, or the text would not match the length allocated for it.
    TZC_TRY(expandTemplate(kEmbeddedTexts, file, variables, nullptr, &length));
    *source = mm ? static_cast<char*>(tzcMM_Alloc(mm, length + 1)) : hepAllocate<char>(length + 1);
    if (!*source) return ztSTATUS_OUT_OF_MEMORY;
    return expandTemplate(kEmbeddedTexts, file, variables, *source, &length);
}

// Chips with the newer states have such instructions in compute stages alone, unless a feature says
// that all stages have them.
bool usesImageInsts(const ztSHADER* shader) {
    const bool computes = shader->type == ztSHADER_TYPE_COMPUTE || shader->type == ztSHADER_TYPE_CL;
    // With TZC_HW_INST_STATES_V2 but not TZC_HW_IMAGE_ALL_STAGES, a compute shader gives true and
    // a fragment shader false. Without the newer states, the stage does not matter.
    return chipHas(TZC_HW_IMAGE_INSTS) &&
           (computes || chipHas(TZC_HW_IMAGE_ALL_STAGES) || !chipHas(TZC_HW_INST_STATES_V2));
}

bool takesNurClLibrary(const ztSHADER* kernel) {
    // The optimizer flag is a veto: once it is set, the kernel itself is not even asked about.
    return chipHas(TZC_HW_IMAGE_INSTS) && !(linkWords().optimizerFlags & ztOPTIMIZE_CL_LIBRARY) &&
           ztSHADER_GoNURPass(kernel);
}

}  // namespace tzc

using namespace tzc;

ztSTATUS ztBuildGLSLBuiltinLibSource(const ztSHADER* shader, uint32_t type, char** source) {
    if (!ztGetGLSLCompiler()) return ztSTATUS_LIBRARY_UNAVAILABLE;
    const char* file = type == ztLIB_GLSL             ? "glsl/builtin.glsl"
                       : type == ztLIB_BLEND_EQUATION ? "patch/advanced_blend.glsl"
                                                      : "glsl/header.glsl";
    const TextVariant variant = {.hasImages = usesImageInsts(shader),
                                 .isDesktop = shader->clientApiVersion == ztCLIENT_GL};
    return buildSource(file, *ztGetHWCaps(), variant, /*mm=*/nullptr, source);
}

ztSTATUS ztBuildCLBuiltinLibSource(const ztSHADER*, uint32_t type, char** source) {
    // The shader is ignored and the variant is the default one, so $IMAGEREADS is "0" here
    // whatever the chip.
    return buildSource(type == ztLIB_CL ? "cl/builtin.cl" : "cl/header.cl", *ztGetHWCaps(), {},
                       /*mm=*/nullptr, source);
}

// One text serves all of these chips. The oldest, which have only floats, get none.
char* ztBuildTexFormatConvertLibSource() {
    constexpr uint32_t kLevels[] = {TZC_HW_FULL_LINKER, TZC_HW_TORVE1_SINGLE_PIPE,
                                    TZC_HW_UNIFORM_BLOCKS, TZC_HW_TORVE0};
    // The status is dropped below, so a chip without any of these levels and a failed allocation
    // look the same to the caller: null.
    char* source = nullptr;
    if (std::ranges::any_of(kLevels, chipHas))
        (void)buildSource("patch/format_conversion.glsl", *ztGetHWCaps(), {}, /*mm=*/nullptr,
                          &source);
    return source;
}
