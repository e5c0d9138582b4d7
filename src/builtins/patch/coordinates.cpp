// Directives that change the coordinate of a load: wrapping, which the chip cannot do for sizes
// that are no power of two, and textures that are upside down. Others may read the coordinate too,
// so the load gets a changed copy of it:
//
//     load of                    coordinate              copy, in which s and t then change
//     a plane                    s, t, t, t              s, t, t
//     a plane of an array        s, t, layer, layer      s, t, layer
//     ... that compares          s, t, depth, depth      s, t, depth
//     ... after a projection     s, t, depth, q          s/q, t/q, depth/q
//
// The copy always has a z of its own, since a layer or a depth must stay, and w repeats it. The
// load no longer projects.
#include "builtins/patch/directives.h"
#include "builtins/patch/loads.h"
#include "legacy/shader/refusal.h"

namespace tzc::patch {

namespace {

bool projects(const Load& load) {
    return load.inst.opcode == ztSL_TEXLDP || load.inst.opcode == ztSL_TEXLDPCFPROJ;
}

// The others count texels, or only ask for a level.
bool isFiltered(const Load& load) {
    return (load.inst.opcode == ztSL_TEXLD || projects(load) || load.comparesExplicitly()) &&
           sl::isFloat(load.coordinate().format);
}

// How many it has before it repeats the last one.
uint32_t componentCountOf(const sl::Source& coordinate) {
    uint32_t count = 4;
    while (count > 1 && sl::componentAt(coordinate.swizzle, count - 1) ==
                            sl::componentAt(coordinate.swizzle, count - 2))
        --count;
    return count;
}

struct Copy {
    sl::Source original;
    sl::Target changed;
};

Copy copyCoordinate(sl::Emitter& code, ztSHADER* shader, const Load& load) {
    code.before(load.first).setLocation(load.inst.srcLoc);
    sl::Source original = load.coordinate();
    if (projects(load)) original = code.compute(ztSL_DIV, ztSL_ENABLE_XYZ, original, original.w());
    const uint32_t enable = sl::firstComponents(std::max(3u, componentCountOf(original)));
    const sl::Target changed = code.newTemp(original.format, enable, original.precision);
    ztSL_INSTRUCTION& inst = shader->code[load.index];
    inst.opcode = load.comparesExplicitly() ? ztSL_TEXLDPCF : ztSL_TEXLD;
    sl::setSource(inst, 1, code.mov(changed, original));
    return {original, changed};
}

// 1 - |2 * fract(u / 2) - 1| rises from each even number and falls from each odd one.
void mirror(sl::Emitter& code, const sl::Target& target, const sl::Source& u) {
    const auto compute = [&](uint32_t opcode, const sl::Source& a, const sl::Source& b = {}) {
        return code.compute(opcode, target.enable, a, b);
    };
    const sl::Source one = sl::constant(1.0f);
    const sl::Source phase = compute(ztSL_FRAC, compute(ztSL_MUL, u, sl::constant(0.5f)));
    const sl::Source centered = compute(ztSL_SUB, compute(ztSL_ADD, phase, phase), one);
    code.emit(ztSL_SUB, target, one, compute(ztSL_ABS, centered));
}

uint32_t componentsWith(const ztNP2_TEXTURE_ENTRY& entry, uint32_t wrap) {
    uint32_t enable = 0;
    for (uint32_t i = 0; i < std::min<size_t>(entry.coordinateCount, std::size(entry.wrap)); ++i)
        if (entry.wrap[i] == wrap) enable |= 1u << i;
    return enable;
}

}  // namespace

ztSTATUS wrapCoordinates(ztSHADER* shader, const ztNP2_TEXTURE* textures) {
    const std::span entries(textures->entries, textures->count);
    for (const ztNP2_TEXTURE_ENTRY& entry : entries) {
        const auto hasNumber = [&](const ztUNIFORM* uniform) {
            const int64_t element = int64_t{entry.sampler} - uniform->physical;
            return sl::isSampler(uniform) && element >= 0 &&
                   element < std::max(uniform->arrayLength, 1);
        };
        if (!uniformsOf(shader).find(hasNumber))
            TZC_WARN(ztSTATUS_NOT_A_SAMPLER,
                     "the %s shader has no sampler with the number %u, which a directive names",
                     sl::stageName(shader), entry.sampler);
    }
    sl::Emitter code(shader);
    code.check(forEachLoad(shader, [&](const Load& load) {
        const auto entry =
            std::ranges::find(entries, load.sampler.uniform->physical + load.sampler.index,
                              &ztNP2_TEXTURE_ENTRY::sampler);
        if (entry == entries.end() || !isFiltered(load)) return ztSTATUS_OK;
        const uint32_t repeated = componentsWith(*entry, ztWRAP_REPEAT);
        const uint32_t mirrored = componentsWith(*entry, ztWRAP_MIRRORED_REPEAT);
        if (!(repeated | mirrored)) return ztSTATUS_OK;
        const auto [original, changed] = copyCoordinate(code, shader, load);
        if (repeated) code.emit(ztSL_FRAC, changed.only(repeated), original);
        if (mirrored) mirror(code, changed.only(mirrored), original);
        return ztSTATUS_OK;
    }));
    return code.finish();
}

ztSTATUS flipTexture(ztSHADER* shader, const ztUNIFORM* sampler) {
    sl::Emitter code(shader);
    code.check(forEachLoadOf(sampler, shader, [&](const Load& load) {
        if (!isFiltered(load)) return ztSTATUS_OK;
        const auto [original, changed] = copyCoordinate(code, shader, load);
        code.emit(ztSL_SUB, changed.only(ztSL_ENABLE_Y), sl::constant(1.0f), original.y());
        if (load.modifier.opcode != ztSL_TEXGATHER) return ztSTATUS_OK;
        // Of its four texels x and y lie in one row, w and z in the other, which changes places.
        sl::Source texels = sl::sourceOf(load.inst, 0);
        texels.swizzle ^= ztSL_SWIZZLE_WWWW;  // xyzw becomes wzyx
        sl::setSource(shader->code[load.index], 0, texels);
        return ztSTATUS_OK;
    }));
    return code.finish();
}

}  // namespace tzc::patch
