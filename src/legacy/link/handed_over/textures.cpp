// Whether texture loads have what their samplers take. Whether a load names a sampler at all is
// checked in sources.cpp, and that something follows what modifies a load in instructions.cpp.
#include <bit>

#include "legacy/convert/types.h"
#include "legacy/link/handed_over/temps.h"
#include "legacy/link/handed_over/textures.h"
#include "nur/type/table.h"

namespace tzc::tree {

namespace {

uint32_t typeIdOf(const ztUNIFORM* sampler) {
    uint32_t typeId = NUR_TYPE_UNKNOWN;
    (void)convert::translateType(sampler->type, &typeId);
    return typeId;
}

// The types of rectangle textures carry the flag of arrays, but have no layers.
bool hasLayers(uint32_t typeId) {
    const bool isRectangle =
        typeId >= NUR_TYPE_SAMPLER_2D_RECT && typeId <= NUR_TYPE_SAMPLER_2D_RECT_SHADOW;
    return typeFlagsOf(typeId) & NUR_BUILTIN_SAMPLER_ARRAY && !isRectangle;
}

// The components of a coordinate for the sampler: with the layer, and for most reads with what they
// compare with or divide by. 0 for a sampler whose shape is not known.
uint32_t coordinatesFor(const Inst& inst, const ztUNIFORM* sampler, bool isModified) {
    const uint32_t typeId = typeIdOf(sampler);
    const uint32_t flags = typeFlagsOf(typeId);
    uint32_t count = flags & (NUR_BUILTIN_SAMPLER_3D | NUR_BUILTIN_SAMPLER_CUBE) ? 3
                     : flags & NUR_BUILTIN_SAMPLER_2D                            ? 2
                     : flags & NUR_BUILTIN_SAMPLER_1D                            ? 1
                                                                                 : 0;
    if (!count || inst.opcode == ztSL_TEXLODQ) return count;
    count += hasLayers(typeId);
    if (isModified) return count;  // some modifiers bring the rest
    count += flags & NUR_BUILTIN_SAMPLER_SHADOW || inst.opcode == ztSL_TEXLDPCF ||
             inst.opcode == ztSL_TEXLDPCFPROJ;
    count += inst.opcode == ztSL_TEXLDP || inst.opcode == ztSL_TEXLDPCFPROJ;
    return std::min(count, 4u);
}

// Whether the load reads a component that is not given, or a vector as it is, which only repeats
// its last component in the rest. A single one may be meant for all.
bool isTooShort(uint32_t swizzle, uint32_t given, uint32_t needed) {
    const uint32_t count = std::popcount(given);
    if (count >= needed) return false;
    const bool readsMore = sl::componentsRead(swizzle, sl::firstComponents(needed)) & ~given;
    const bool readsVectorAsItIs = count > 1 && swizzle == ztSL_ConvertEnable2Swizzle(given);
    return readsMore || readsVectorAsItIs;
}

}  // namespace

uint32_t positionsTaken(const ztSHADER* shader, const Inst& load) {
    const bool isProjected = load.opcode == ztSL_TEXLDP || load.opcode == ztSL_TEXLDPCFPROJ;
    const Source source = sl::sourceOf(load, 0);
    const ztUNIFORM* sampler =
        source.isUniform() ? sl::uniformByNumber(shader, source.number()) : nullptr;
    if (!sampler || isProjected) return ztSL_ENABLE_XYZW;
    const uint32_t typeId = typeIdOf(sampler), flags = typeFlagsOf(typeId);
    if (!(flags & NUR_BUILTIN_SAMPLER_2D) || hasLayers(typeId)) return ztSL_ENABLE_XYZW;
    const bool compares = flags & NUR_BUILTIN_SAMPLER_SHADOW || load.opcode == ztSL_TEXLDPCF;
    return compares ? ztSL_ENABLE_XY | ztSL_ENABLE_W : +ztSL_ENABLE_XY;
}

// Some textures are read in one way alone.
ztSTATUS Textures::checkKind(const Inst& load, const ztUNIFORM* sampler) const {
    const uint32_t flags = typeFlagsOf(typeIdOf(sampler));
    if (flags & NUR_BUILTIN_SAMPLER_BUFFER)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader reads the buffer texture '%s', which only IMAGE_RD "
                          "does",
                          nameOf(load), sl::stageName(shader_), sampler->name);
    const bool namesSample = modifier_ && modifier_->opcode == ztSL_TEXFETCH_MS;
    if (flags && namesSample != !!(flags & NUR_BUILTIN_SAMPLER_MS))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader reads '%s', which %s, %s a TEXFETCH_MS before it",
                          nameOf(load), sl::stageName(shader_), sampler->name,
                          namesSample ? "has no samples" : "has several samples",
                          namesSample ? "with" : "without");
    if (load.opcode == ztSL_TEXLD_U && !modifier_ && sl::isFloat(load.source[1].format))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "TEXLD_U in the %s shader counts the texels of '%s', and its coordinate "
                          "has the format of floats",
                          sl::stageName(shader_), sampler->name);
    return modifier_ && modifier_->opcode == ztSL_TEXGATHER ? checkGather(sampler) : ztSTATUS_OK;
}

// A gather takes one component of four neighbours.
ztSTATUS Textures::checkGather(const ztUNIFORM* sampler) const {
    if (typeFlagsOf(typeIdOf(sampler)) & (NUR_BUILTIN_SAMPLER_1D | NUR_BUILTIN_SAMPLER_3D))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "TEXGATHER in the %s shader is not for '%s', which is of type %s",
                          sl::stageName(shader_), sampler->name, sl::typeInfoOf(sampler).name);
    const Source component = sl::sourceOf(*modifier_, 0);
    if (!component.isConstant() || component.bits() < 4) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "TEXGATHER in the %s shader takes the component %u of '%s', of 0 to 3",
                      sl::stageName(shader_), component.bits(), sampler->name);
}

// Both name the array, and each another texture of it.
void Textures::warnOfOtherElement(const Inst& load, const ztUNIFORM* sampler) const {
    const Source source = sl::sourceOf(load, 0), before = sl::sourceOf(*modifier_, 0);
    const bool areKnown = source.isUniform() && !source.isIndexed() && !before.isIndexed();
    if (areKnown && source.offset() != before.offset())
        TZC_WARN_ONCE(handed_, Doubt::kOtherSampler,
                      "%s in the %s shader names element %u of '%s', and what modifies it names "
                      "element %u",
                      nameOf(load), sl::stageName(shader_), source.offset(), sampler->name,
                      before.offset());
}

// The chip compares with what lies in the texture, which is no depth then. The samplers of Direct3D
// and OpenCL do not tell.
void Textures::warnOfNoShadow(const Inst& load, const ztUNIFORM* sampler) const {
    const uint32_t flags = typeFlagsOf(typeIdOf(sampler));
    const bool compares = load.opcode == ztSL_TEXLDPCF || load.opcode == ztSL_TEXLDPCFPROJ;
    if (compares && flags && !(flags & NUR_BUILTIN_SAMPLER_SHADOW) &&
        shader_->clientApiVersion != ztCLIENT_D3D && shader_->type != ztSHADER_TYPE_CL)
        TZC_WARN_ONCE(handed_, Doubt::kOtherSampler,
                      "%s in the %s shader compares with the depth in '%s', which is no shadow "
                      "texture, but of type %s",
                      nameOf(load), sl::stageName(shader_), sampler->name,
                      sl::typeInfoOf(sampler).name);
}

ztSTATUS Textures::check(const Inst& inst, const ztUNIFORM* sampler) {
    // What modifies a texture load counts for the next one, whatever sampler it names.
    const ztUNIFORM* before = std::exchange(modifiersSampler_, sampler);
    if (modifier_ && before && before != sampler)
        TZC_WARN_ONCE(handed_, Doubt::kOtherSampler,
                      "%s in the %s shader names '%s', and what modifies it names '%s'",
                      nameOf(inst), sl::stageName(shader_), sampler->name, before->name);
    else if (modifier_ && before)
        warnOfOtherElement(inst, sampler);
    if (!sl::hasFlag(inst, sl::kTextureLoad)) return ztSTATUS_OK;

    TZC_TRY(checkKind(inst, sampler));
    warnOfNoShadow(inst, sampler);
    warnOfTexelNumbers(handed_, inst, sampler);
    if (modifier_) warnOfLevelNumbers(handed_, *modifier_, inst);
    warnOfWholeCoordinate(handed_, inst, modifier_);
    const Source source = sl::sourceOf(inst, 1);
    if (source.isIndexed() || source.offset()) return ztSTATUS_OK;
    const Coordinate coordinate = {&inst, sampler, coordinatesFor(inst, sampler, modifier_)};
    if (source.isTemp()) return inTemps_.push(coordinate);
    if (source.isUniform())
        warnOfDeclared(coordinate, componentsOf(sl::uniformByNumber(shader_, source.number())));
    if (source.kind == ztSL_KIND_ATTRIBUTE)
        warnOfDeclared(coordinate, componentsOf(attributesOf(shader_).at(source.number())));
    return ztSTATUS_OK;
}

// It may have enough components, and the load read others.
void Textures::warnOfDeclared(const Coordinate& coordinate, uint32_t declared) const {
    const Inst* const inst = coordinate.inst;
    const uint32_t needed = coordinate.needed;
    const uint32_t beyond =
        sl::componentsRead(inst->source[1].swizzle, sl::firstComponents(needed)) & ~declared;
    if (std::popcount(declared) < static_cast<int>(needed) || !beyond)
        return warnOfCoordinate(coordinate, declared);
    TZC_WARN_ONCE(handed_, Doubt::kCoordinate,
                  "%s in the %s shader reads component %c of the coordinate for '%s', which has %d",
                  nameOf(*inst), sl::stageName(shader_), "xyzw"[std::countr_zero(beyond)],
                  coordinate.sampler->name, std::popcount(declared));
}

void Textures::warnOfShortCoordinate(std::span<const TempNotes> temps) const {
    for (const Coordinate& coordinate : inTemps_) {
        const uint32_t temp = sl::sourceOf(*coordinate.inst, 1).number();
        if (temp >= temps.size() || !temps[temp].written) continue;
        // The swizzle of two components repeats the second one, and nobody reads the third.
        const bool leavesThird = coordinate.inst->source[1].swizzle == ztSL_SWIZZLE_XYYY &&
                                 temps[temp].written & ~temps[temp].read & ztSL_ENABLE_Z;
        warnOfCoordinate(coordinate, leavesThird ? +ztSL_ENABLE_XY : temps[temp].written);
    }
}

ztSTATUS Textures::refuseSecond(const Inst& modifier, const Inst& second) const {
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "%s in the %s shader stands behind %s: only one can modify a texture load",
                      nameOf(second), sl::stageName(shader_), nameOf(modifier));
}

void Textures::warnOfCoordinate(const Coordinate& coordinate, uint32_t given) const {
    const auto& [inst, sampler, needed] = coordinate;
    if (isTooShort(inst->source[1].swizzle, given, needed))
        TZC_WARN_ONCE(
            handed_, Doubt::kCoordinate,
            "%s in the %s shader has %d components of a coordinate for '%s', which takes %u",
            nameOf(*inst), sl::stageName(shader_), std::popcount(given), sampler->name, needed);
}

}  // namespace tzc::tree
