/* The process-wide capability records, the patch id and the front ends' compilers. */
#include "tzc/caps.h"

#include <algorithm>

#include "hep.h"

static ztHW_CAPS hwCaps;
static uint32_t patchId;
static ztGLSL_COMPILER glslCompiler;
static ztCL_COMPILER clCompiler;
static ztGLSL_CAPS glslCaps;

ztHW_CAPS* ztGetHWCaps(void) {
    return &hwCaps;
}
uint32_t* ztGetPatchId(void) {
    return &patchId;
}

void ztSetGLSLCompiler(ztGLSL_COMPILER compiler) {
    glslCompiler = compiler;
}
void ztSetCLCompiler(ztCL_COMPILER compiler) {
    clCompiler = compiler;
}
ztGLSL_COMPILER ztGetGLSLCompiler(void) {
    return glslCompiler;
}
ztCL_COMPILER ztGetCLCompiler(void) {
    return clCompiler;
}

ztGLSL_CAPS* ztGetGLSLCaps(void) {
    return &glslCaps;
}

static constexpr char kExtensions[] =
    "GL_OES_texture_storage_multisample_2d_array GL_KHR_blend_equation_advanced "
    "GL_EXT_texture_buffer GL_EXT_texture_cube_map_array GL_EXT_shader_io_blocks "
    "GL_EXT_gpu_shader5 GL_EXT_geometry_shader GL_EXT_geometry_point_size "
    "GL_EXT_tessellation_shader GL_EXT_tessellation_point_size GL_OES_sample_variables "
    "GL_OES_shader_multisample_interpolation";

namespace {

/* What the platform says of the chip. A query that fails leaves the values here. */
struct Limits {
    uint32_t attributes = 8;
    uint32_t vertexUniforms = 128;
    uint32_t fragmentUniforms = 16;
    uint32_t varyings = 8;
    uint32_t vertexSamplers = 0;
    uint32_t fragmentSamplers = 8;
    uint32_t drawBuffers = 1;
    uint32_t samples = 1;
};

}  // namespace

static Limits queryLimits() {
    Limits limits;
    (void)ztoHAL_QueryStreamCaps(nullptr, &limits.attributes, nullptr, nullptr, nullptr, nullptr,
                                 nullptr, nullptr, nullptr, nullptr, nullptr);
    (void)ztoHAL_QueryShaderCaps(nullptr, nullptr, &limits.vertexUniforms, &limits.fragmentUniforms,
                                 &limits.varyings, nullptr, nullptr, nullptr, nullptr, nullptr,
                                 nullptr);
    (void)ztoHAL_QueryTextureCaps(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                  &limits.vertexSamplers, &limits.fragmentSamplers, nullptr,
                                  nullptr, nullptr);
    limits.fragmentSamplers = std::max(limits.fragmentSamplers, 8u);
    (void)ztoHAL_QueryTargetCaps(nullptr, nullptr, nullptr, &limits.drawBuffers, &limits.samples,
                                 nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    return limits;
}

/* Writes the values to consecutive words. */
template <class... Values>
static void set(ztGLSL_CAPS& caps, uint32_t word, Values... values) {
    ((caps.words[word++] = values), ...);
}

static void set64(ztGLSL_CAPS& caps, uint32_t word, uint64_t value) {
    set(caps, word, static_cast<uint32_t>(value), static_cast<uint32_t>(value >> 32));
}

/* Per-stage groups stand in the order that tzc/caps.h gives, which names the words that the library
 * reads itself. The others go by number: only front ends read them, and these want the values that
 * they have always had. What is known of them stands beside them. Of the rest, such as 37 to 45 and
 * 66 to 87, no more than the values is known here; a new limit must not be put into one by guess.
 */
ztSTATUS ztInitGLSLCaps(ztGLSL_CAPS* out) {
    if (!out) return ztSTATUS_INVALID_ARGUMENT;
    ztGLSL_CAPS& caps = *out;
    const Limits limits = queryLimits();
    const uint32_t tess = ztHW_HasFeature(&hwCaps, TZC_HW_TESSELLATION);
    const uint32_t geom = ztHW_HasFeature(&hwCaps, TZC_HW_GEOMETRY);
    const uint32_t vsUniforms = limits.vertexUniforms;
    const uint32_t psUniforms = limits.fragmentUniforms;
    const uint32_t vsSamplers = limits.vertexSamplers;
    const uint32_t psSamplers = limits.fragmentSamplers;
    const uint32_t stageBlocks = tess ? 64 : 32;
    const uint32_t allBlocks = 16 * geom + stageBlocks;
    const uint32_t allSamplers = vsSamplers + 2 * psSamplers + 32 * tess + 16 * geom;
    const uint32_t allUniforms = psUniforms + vsUniforms + 2 * vsUniforms * tess;

    set(caps, ztGLSL_DRAW_BUFFERS, limits.drawBuffers, limits.samples);
    set(caps, ztGLSL_STAGE_SAMPLERS, vsSamplers, psSamplers, psSamplers, 16 * tess, 16 * tess,
        16 * geom, allSamplers);
    set(caps, 10, -8, 7, -8, 7);                                   /* texel and gather offsets */
    set(caps, 14, limits.attributes + 2, limits.attributes, 4, 2); /* 15: vertex attributes */
    set(caps, 18, limits.varyings, limits.varyings + 1, limits.varyings + 1); /* vectors */
    /* tessellation and geometry stages */
    set(caps, 21, 32 * tess, 30 * tess, 1024 * tess, 32 * tess, 32 * geom, 32 * tess, 32 * tess);
    set(caps, 28, 16 * geom, 64 * geom);
    set(caps, ztGLSL_STAGE_UNIFORM_VECTORS, vsUniforms, psUniforms, psUniforms, vsUniforms * tess,
        vsUniforms * tess, vsUniforms * geom);
    set(caps, ztGLSL_UNIFORM_LOCATIONS, std::max(1024u, allSamplers + 16 + 4 * allUniforms));
    set(caps, 37, 4, tess ? 56 : 32, 16, 16, 16, 12 * tess, 12 * tess, 12 * geom, tess ? 56 : 32);

    set64(caps, ztGLSL_UNIFORM_BLOCK_SIZE, 65536);
    /* The components of all uniforms, those in blocks included: vertex, fragment, compute and both
     * tessellation stages. */
    set64(caps, 48, 4 * uint64_t{vsUniforms} + 262144);
    set64(caps, 50, 4 * uint64_t{psUniforms} + 262144);
    set64(caps, 52, 4 * uint64_t{psUniforms} + 262144);
    set64(caps, 54, tess ? 4 * uint64_t{vsUniforms} + 196608 : 0);
    set64(caps, 56, tess ? 4 * uint64_t{vsUniforms} + 196608 : 0);

    set(caps, ztGLSL_STAGE_COUNTED_UNIFORMS, 128, 128, 128, 128, 128, 128);
    set(caps, 66, 8 * allBlocks, 16, 16, 16, 16 * tess, 16 * tess, 16 * geom, allBlocks, 16);
    set64(caps, 76, 32 * allBlocks);
    set(caps, 78, 4, 16, 16, 16, 16 * tess, 16 * tess, 16 * geom, stageBlocks, stageBlocks);
    set64(caps, ztGLSL_STORAGE_BLOCK_SIZE, 134217728);
    set(caps, 90, 64, 64, 4, 4, 256);
    set(caps, ztGLSL_STAGE_IMAGES, 8, 8, 8, 0, 0, 0);
    set(caps, 101, 32, 16, tess ? 80 : 48);
    set(caps, ztGLSL_WORK_GROUP_COUNT, 65535, 65535, 65535);
    set(caps, ztGLSL_WORK_GROUP_SIZE, 128, 128, 64);
    set(caps, ztGLSL_WORK_GROUP_INVOCATIONS, 128);
    set(caps, ztGLSL_SHARED_MEMORY_SIZE, 32768);
    set(caps, ztGLSL_PATCH_VERTICES, 32 * tess, 64 * tess, tess, geom ? 256 : 64, 1, 32);

    static constexpr uint32_t kPresetMinimums[] = {8, 8, 1024, 8, 2, 64, 64, 1024, 128, 64};
    uint32_t* preset = caps.words + ztGLSL_PRESETS;
    for (const uint32_t minimum : kPresetMinimums) {
        *preset = std::max(*preset, minimum);
        preset++;
    }
    caps.extensions = kExtensions;
    return ztSTATUS_OK;
}
