/* The process-wide capability records, the patch id and the front ends' compilers. */
#include "tzc/caps.h"

#include <algorithm>

#include "config/gates.h"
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
    /* 1 where the chip has these stages, else 0 */
    uint32_t tess = ztHW_HasFeature(&hwCaps, TZC_HW_TESSELLATION);
    uint32_t geom = ztHW_HasFeature(&hwCaps, TZC_HW_GEOMETRY);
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

/* The limits that the library reads too, which tzc/caps.h names. Those of each stage stand in the
 * order that it gives. */
static void setNamedLimits(ztGLSL_CAPS& caps, const Limits& limits) {
    const auto [attributes, vsUniforms, psUniforms, varyings, vsSamplers, psSamplers, drawBuffers,
                samples, tess, geom] = limits;
    const uint32_t allSamplers = vsSamplers + 2 * psSamplers + 32 * tess + 16 * geom;
    const uint32_t allUniforms = psUniforms + vsUniforms + 2 * vsUniforms * tess;
    set(caps, ztGLSL_DRAW_BUFFERS, drawBuffers, samples);
    set(caps, ztGLSL_STAGE_SAMPLERS, vsSamplers, psSamplers, psSamplers, 16 * tess, 16 * tess,
        16 * geom, allSamplers);
    set(caps, ztGLSL_STAGE_UNIFORM_VECTORS, vsUniforms, psUniforms, psUniforms, vsUniforms * tess,
        vsUniforms * tess, vsUniforms * geom);
    set(caps, ztGLSL_UNIFORM_LOCATIONS, std::max(1024u, allSamplers + 16 + 4 * allUniforms));
    set64(caps, ztGLSL_UNIFORM_BLOCK_SIZE, 65536);
    set(caps, ztGLSL_STAGE_COUNTED_UNIFORMS, 128, 128, 128, 128, 128, 128);
    set64(caps, ztGLSL_STORAGE_BLOCK_SIZE, 134217728);
    set(caps, ztGLSL_STAGE_IMAGES, 8, 8, 8, 0, 0, 0);
    set(caps, ztGLSL_WORK_GROUP_COUNT, 65535, 65535, 65535);
    set(caps, ztGLSL_WORK_GROUP_SIZE, 128, 128, 64);
    set(caps, ztGLSL_WORK_GROUP_INVOCATIONS, 128);
    set(caps, ztGLSL_SHARED_MEMORY_SIZE, 32768);
    set(caps, ztGLSL_PATCH_VERTICES, 32 * tess);
}

/* The limits that only front ends read, by their numbers. */
static void setLimitsOfFrontEnds(ztGLSL_CAPS& caps, const Limits& limits) {
    const uint32_t tess = limits.tess, geom = limits.geom;
    const uint64_t vsComponents = 4 * uint64_t{limits.vertexUniforms};
    const uint64_t psComponents = 4 * uint64_t{limits.fragmentUniforms};
    set(caps, 10, -8, 7);             /* offsets of a texture read, in texels */
    set(caps, 12, -8, 7);             /* offsets of a gather */
    set(caps, 15, limits.attributes); /* of a vertex */
    set(caps, 18, limits.varyings, limits.varyings + 1, limits.varyings + 1); /* vectors */
    set(caps, 21, 32 * tess, 30 * tess, 1024 * tess, 32 * tess); /* of tessellation stages */
    set(caps, 28, 16 * geom, 64 * geom);                         /* of the geometry stage */
    /* components of all uniforms of a stage, with those in its blocks */
    set64(caps, 48, vsComponents + 262144);          /* vertex */
    set64(caps, 50, psComponents + 262144);          /* fragment */
    set64(caps, 52, psComponents + 262144);          /* compute */
    set64(caps, 54, tess * (vsComponents + 196608)); /* tessellation control */
    set64(caps, 56, tess * (vsComponents + 196608)); /* tessellation evaluation */
}

/* What these mean only the front ends know that read them, and they want just these values. A limit
 * that is to change must not be looked for here by its value: ask whoever looks after the front end
 * for the number of its word. */
static void setWordsWithoutNames(ztGLSL_CAPS& caps, const Limits& limits) {
    const uint32_t tess = limits.tess, geom = limits.geom;
    const uint32_t perStage = tess ? 64 : 32, inAll = 16 * geom + perStage;
    set(caps, 14, limits.attributes + 2);
    set(caps, 16, 4, 2);
    set(caps, 25, 32 * geom, 32 * tess, 32 * tess);
    set(caps, 37, 4, tess ? 56 : 32, 16, 16, 16, 12 * tess, 12 * tess, 12 * geom, tess ? 56 : 32);
    set(caps, 66, 8 * inAll, 16, 16, 16, 16 * tess, 16 * tess, 16 * geom, inAll, 16);
    set64(caps, 76, 32 * inAll);
    set(caps, 78, 4, 16, 16, 16, 16 * tess, 16 * tess, 16 * geom, perStage, perStage);
    set(caps, 90, 64, 64, 4, 4, 256);
    set(caps, 101, 32, 16, tess ? 80 : 48);
    set(caps, 113, 64 * tess, tess, geom ? 256 : 64, 1, 32);

    /* The driver may have put something greater there. */
    static constexpr uint32_t kLeast[] = {8, 8, 1024, 8, 2, 64, 64, 1024, 128, 64};
    uint32_t* preset = caps.words + ztGLSL_PRESETS;
    for (const uint32_t least : kLeast) {
        *preset = std::max(*preset, least);
        preset++;
    }
}

ztSTATUS ztInitGLSLCaps(ztGLSL_CAPS* caps) {
    if (!caps) return ztSTATUS_INVALID_ARGUMENT;
    const Limits limits = queryLimits();
    setNamedLimits(*caps, limits);
    setLimitsOfFrontEnds(*caps, limits);
    setWordsWithoutNames(*caps, limits);
    caps->extensions = kExtensions;
    return ztSTATUS_OK;
}
