// Whether texture loads have what their samplers take. Whether a load names a sampler at all is
// checked in sources.cpp, and that something follows what modifies a load in instructions.cpp.
#include <bit>
#include <cstring>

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

// 0 for a sampler whose shape is not known.
uint32_t dimensionsOf(uint32_t typeId) {
    const uint32_t flags = typeFlagsOf(typeId);
    return flags & (NUR_BUILTIN_SAMPLER_3D | NUR_BUILTIN_SAMPLER_CUBE) ? 3
           : flags & NUR_BUILTIN_SAMPLER_2D                            ? 2
           : flags & NUR_BUILTIN_SAMPLER_1D                            ? 1
                                                                       : 0;
}
// The components of a place in the texture, with the layer.
uint32_t placeLengthOf(uint32_t typeId) {
    const uint32_t dimensions = dimensionsOf(typeId);
    return dimensions + (dimensions && hasLayers(typeId));
}

bool isProjected(const Inst& load) {
    return load.opcode == ztSL_TEXLDP || load.opcode == ztSL_TEXLDPCFPROJ;
}
bool compares(const Inst& load, uint32_t typeId) {
    return typeFlagsOf(typeId) & NUR_BUILTIN_SAMPLER_SHADOW || load.opcode == ztSL_TEXLDPCF ||
           load.opcode == ztSL_TEXLDPCFPROJ;
}

// The components of a coordinate for the sampler: for most reads with what they compare with or
// divide by.
uint32_t coordinatesFor(const Inst& inst, const ztUNIFORM* sampler, bool isModified) {
    const uint32_t typeId = typeIdOf(sampler), count = placeLengthOf(typeId);
    if (inst.opcode == ztSL_TEXLODQ) return dimensionsOf(typeId);
    if (!count || isModified) return count;  // some modifiers bring the rest
    return std::min(count + compares(inst, typeId) + isProjected(inst), 4u);
}

// The components of the vector that the swizzle names; the rest repeats the last one.
uint32_t lengthOf(uint32_t swizzle) {
    uint32_t length = 4;
    while (length > 1 &&
           sl::componentAt(swizzle, length - 1) == sl::componentAt(swizzle, length - 2))
        --length;
    return length;
}

// Whether the load takes more than its vector has, or than is given. A single component may be
// meant for all. So may the second one for the rest of a plain place, if the vector has more.
bool isTooShort(uint32_t swizzle, uint32_t given, uint32_t needed, bool isPlainPlace) {
    const uint32_t length = lengthOf(swizzle), count = std::popcount(given);
    const bool isShort = length > 1 && length < needed,
               readsMore = sl::componentsRead(swizzle, sl::firstComponents(needed)) & ~given;
    return count < needed ? isShort || readsMore : isShort && !isPlainPlace;
}

}  // namespace

uint32_t positionsTaken(const ztSHADER* shader, const Inst& load) {
    const Source source = sl::sourceOf(load, 0);
    const ztUNIFORM* sampler =
        source.isUniform() ? sl::uniformByNumber(shader, source.number()) : nullptr;
    const uint32_t typeId = sampler ? typeIdOf(sampler) : +NUR_TYPE_UNKNOWN;
    const uint32_t count = placeLengthOf(typeId);
    if (!count || isProjected(load)) return ztSL_ENABLE_XYZW;
    return sl::firstComponents(count) | (compares(load, typeId) ? +ztSL_ENABLE_W : 0u);
}

// Without integers on the chip, a sampler's number is a float too.
void warnOfSamplerNumber(HandedOver& handed, const Inst& load, const Inst& maker) {
    if (chipHas(TZC_HW_INTEGER) && numbersWritten(handed.shader, maker) == Numbers::kFloats)
        TZC_WARN_ONCE(
            handed, Doubt::kOtherSampler,
            "%s in the %s shader takes the floats in temp %u for the number of a sampler, "
            "which GET_SAMPLER_IDX gives",
            nameOf(load), sl::stageName(handed.shader), sl::sourceOf(load, 0).number());
}

// Code that goes on to NUR has each load name its sampler, and takes the last choice in front of
// it:
//
//     JMP.EQ  else, n, 0
//     GET_SAMPLER_IDX t3.x, a
//     JMP     end
//     else:
//     GET_SAMPLER_IDX t3.x, b
//     end:
//     TEXLD   t1, sampler(t3.x), t2.xy         always reads b
void Textures::warnOfChoiceByJump(const Inst& inst, const ztUNIFORM* sampler) const {
    if (!unreadChoice_ || !hasJumped_ || chosenBy_ != inst.target.index ||
        linkLevel() == ztNURCG_LEGACY)
        return;
    if (std::memcmp(inst.source, unreadChoice_->source, sizeof inst.source))
        TZC_WARN_ONCE(handed_, Doubt::kOtherSampler,
                      "the %s shader chooses between textures by a jump, and always reads the last "
                      "one, '%s': load it in each branch, or choose by an index",
                      sl::stageName(shader_), sampler->name);
}

void Textures::followChoice(const Inst& inst) {
    const auto reads = [this](const sl::TempUse& use) {
        return use.isRead() && use.temp == chosenBy_;
    };
    hasJumped_ |= inst.opcode == ztSL_JMP;
    if (inst.opcode == ztSL_CALL || std::ranges::any_of(sl::tempsOf(inst), reads))
        unreadChoice_ = nullptr;
}

void Textures::choose(const Inst& inst, const ztUNIFORM* sampler) {
    warnOfChoiceByJump(inst, sampler);
    unreadChoice_ = &inst;
    hasJumped_ = false;
    chosen_ = sampler;
    chosenBy_ = inst.target.index;
    const Source element = sl::sourceOf(inst, 1);
    const uint32_t count = std::max(sampler->arrayLength, 1);
    if (element.isConstant() && element.bits() >= count)
        TZC_WARN_ONCE(handed_, Doubt::kIndex,
                      "%s in the %s shader names the sampler %u of '%s', which has %u",
                      nameOf(inst), sl::stageName(shader_), element.bits(), sampler->name, count);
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
        if (temp < temps.size() && temps[temp].written)
            warnOfCoordinate(coordinate, temps[temp].written);
    }
}

// The load may name the temp of its coordinate in the place of the other.
void Textures::warnOfNoNumber(std::span<const TempNotes> temps) const {
    for (const TempNotes& notes : temps) {
        const bool holdsFloats =
            notes.numbers.writtenAs == bitOf(Numbers::kFloats) && chipHas(TZC_HW_INTEGER);
        if (notes.numberedLoad && notes.written && (holdsFloats || !givesNumbers_))
            TZC_WARN_ONCE(handed_, Doubt::kOtherSampler,
                          "%s in the %s shader reads the texture whose number is in temp %u, and "
                          "no GET_SAMPLER_IDX gives it",
                          nameOf(*notes.numberedLoad), sl::stageName(shader_),
                          static_cast<uint32_t>(&notes - temps.data()));
    }
}

ztSTATUS Textures::refuseSecond(const Inst& modifier, const Inst& second) const {
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "%s in the %s shader stands behind %s: only one can modify a texture load",
                      nameOf(second), sl::stageName(shader_), nameOf(modifier));
}

void Textures::warnOfCoordinate(const Coordinate& coordinate, uint32_t given) const {
    const auto& [inst, sampler, needed] = coordinate;
    const uint32_t swizzle = inst->source[1].swizzle, count = std::popcount(given);
    if (isTooShort(swizzle, given, needed, needed == dimensionsOf(typeIdOf(sampler))))
        TZC_WARN_ONCE(
            handed_, Doubt::kCoordinate,
            "%s in the %s shader has %u components of a coordinate for '%s', which takes %u",
            nameOf(*inst), sl::stageName(shader_), std::min(lengthOf(swizzle), count),
            sampler->name, needed);
}

}  // namespace tzc::tree
