// Whether each instruction has the sources that it needs, and whether the uniforms and inputs that
// they name can be read in that way.
//
// What has a subject of its own is handed on: the address of a block to accesses.cpp, a sampler to
// textures.cpp, an image to images.cpp, and the kind of the numbers to unconverted.cpp. Temps are
// the matter of temps.cpp.
#include <bit>

#include "legacy/link/handed_over/textures.h"

namespace tzc::tree {

namespace {

uint32_t neededSources(const Inst& inst) {
    if (!compares(inst)) return sl::opcodeInfo(inst.opcode).sourceCount;
    if (inst.target.condition == ztSL_ALWAYS) return 0;
    return inst.target.condition < ztSL_COND_NZ ? 2 : 1;  // from NZ on one is tested
}

// Whether it takes its sources for values, and not for textures, images or addresses.
bool computes(const Inst& inst) {
    return compares(inst) || sl::hasFlag(inst, sl::kPerComponent) || sl::isDotProduct(inst) ||
           inst.opcode == ztSL_NORM || inst.opcode == ztSL_CROSS;
}

// A uniform or input without a type has no register.
template <class Record>
ztSTATUS checkType(const ztSHADER* shader, const Inst& inst, const Record* record) {
    if constexpr (requires { record->category; })
        if (!sl::hasTypeId(record)) return ztSTATUS_OK;
    if (record->type != ztTYPE_UNKNOWN) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "%s in the %s shader reads '%s', whose type is ztTYPE_UNKNOWN", nameOf(inst),
                      sl::stageName(shader), sl::shownName(record));
}

// The code of a kernel may have lost what it would only read for another one.
ztSTATUS refuseMissing(const ztSHADER* shader, const Inst& inst, const char* what,
                       const Source& source) {
    if (shader->type == ztSHADER_TYPE_CL) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "%s in the %s shader reads the %s %u, and there is none", nameOf(inst),
                      sl::stageName(shader), what, source.number());
}

// Whether it gives the number of a sampler, if its source is one and not such a number.
bool numbersSampler(const Inst& inst) {
    return inst.opcode == ztSL_GET_SAMPLER_IDX || inst.opcode == ztSL_SAMPLER_ASSIGN;
}

// Whether a uniform in the first source must be a texture, which is read or asked for its size.
bool takesTexture(const Inst& inst) {
    return sl::hasFlag(inst, sl::kTextureLoad) || inst.opcode == ztSL_GET_SAMPLER_LBS ||
           inst.opcode == ztSL_GET_SAMPLER_LMM || numbersSampler(inst);
}

template <class Record>
ztSTATUS refuseTexture(const ztSHADER* shader, const Record* record) {
    return TZC_REFUSE(ztSTATUS_NOT_A_SAMPLER,
                      "the %s stage reads a texture through '%s', which is no sampler, but "
                      "of type %s",
                      sl::stageName(shader), sl::shownName(record), sl::typeInfoOf(record).name);
}

// Components that a register does not have, of those that the result depends on.
uint32_t componentsBeyond(const Inst& inst, const Source& source, bool isAddress,
                          uint32_t components) {
    if (!isAddress && !computes(inst)) return 0;
    const uint32_t positions = isAddress ? +ztSL_ENABLE_X : sl::positionsRead(inst);
    return sl::componentsRead(source.swizzle, positions) & ~sl::firstComponents(components);
}

// An offset or an index leads from one member to the next, which may have more components.
bool isMember(const ztUNIFORM* uniform) {
    return uniform->parent != -1;
}
bool isMember(const ztATTRIBUTE* input) {
    return input->ioBlockIndex != -1;
}

template <class Record>
void warnOfComponents(HandedOver& handed, const Inst& inst, const Source& source, bool isAddress,
                      const Record* record) {
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(record);
    if (!type.components || type.isPacked) return;
    if ((source.isIndexed() || source.offset()) && isMember(record)) return;
    const uint32_t components =
        std::min<uint32_t>(type.components, componentsOfBuiltin(sl::builtinIdOf(record)));
    if (const uint32_t beyond = componentsBeyond(inst, source, isAddress, components))
        TZC_WARN_ONCE(handed, Doubt::kComponents,
                      "%s in the %s shader reads component %c of '%s', which has %u", nameOf(inst),
                      sl::stageName(handed.shader), "xyzw"[std::countr_zero(beyond)],
                      sl::shownName(record), components);
}

// ---------------------------------------------------------------- uniforms

bool isValue(const ztUNIFORM* uniform) {
    const uint32_t category = sl::typeInfoOf(uniform).category;
    return category >= ztCATEGORY_FLOAT && category <= ztCATEGORY_FIXED;
}

// In OpenCL images are textures too, and what describes one may come as integers, which tell its
// size. A sampler_t only says how to read one.
bool givesNoTexture(const ztSHADER* shader, const Inst& inst, const ztUNIFORM* uniform) {
    const bool isKernel = shader->type == ztSHADER_TYPE_CL;
    const bool asksForSize = !sl::hasFlag(inst, sl::kTextureLoad);
    if (isValue(uniform))
        return !isKernel || !asksForSize || numbersOf(uniform) == Numbers::kFloats;
    const uint32_t category = sl::typeInfoOf(uniform).category;
    return !asksForSize &&
           (category == ztCATEGORY_CL_SAMPLER || (category == ztCATEGORY_IMAGE && !isKernel));
}

// Only what has a register of its own can be read as a value.
ztSTATUS checkRegister(const ztSHADER* shader, const Inst& inst, const Source& source,
                       const ztUNIFORM* uniform) {
    if (!sl::hasTypeId(uniform) && computes(inst))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader reads '%s' whole: each member is a uniform",
                          nameOf(inst), sl::stageName(shader), uniform->name);
    if (uniform->arrayLength <= 0 && (uniform->arrayDimCount > 0 || source.isIndexed()))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader reads '%s', which has no elements", nameOf(inst),
                          sl::stageName(shader), uniform->name);
    // The legacy generator finds the register that such a member may have.
    if (isValue(uniform) && uniform->category == ztUNIFORM_BLOCK_MEMBER &&
        linkLevel() != ztNURCG_LEGACY)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader reads '%s', which lies in a block: a LOAD takes "
                          "the block's address, and the place in it",
                          nameOf(inst), sl::stageName(shader), uniform->name);
    return ztSTATUS_OK;
}

// A sampler has a number, and no register that could be read. Only the first source of a texture
// load, or of what modifies one, stands for it; a TEXGATHER has the component there, and a TEXGRAD
// a gradient.
ztSTATUS checkSampler(const ztSHADER* shader, const Inst& inst, uint32_t which,
                      const ztUNIFORM* sampler) {
    const bool isOfTexture = sl::hasFlag(inst, sl::kTextureLoad | sl::kTextureModifier);
    const bool wantsValue =
        computes(inst) ||
        (isOfTexture && (which || inst.opcode == ztSL_TEXGATHER || inst.opcode == ztSL_TEXGRAD));
    const bool wantsImage = sl::hasFlag(inst, sl::kImageAccess) && !which;
    const bool wantsAddress = takesAddress(inst) && !which;
    if (!wantsValue && !wantsImage && !wantsAddress) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA, "%s in the %s shader takes the sampler '%s' for %s",
                      nameOf(inst), sl::stageName(shader), sampler->name,
                      wantsImage     ? "an image"
                      : wantsAddress ? "an address"
                                     : "a value");
}

// An image or a buffer texture is its register, and has no number. ztPreLinkShaders() makes a MOV
// of what hands on such a register whole.
ztSTATUS checkHasNumber(const ztSHADER* shader, const Inst& inst, const ztUNIFORM* uniform) {
    const Source element = sl::sourceOf(inst, 1);
    const bool isFirst =
        element.kind == ztSL_KIND_NONE || (element.isConstant() && !element.bits());
    const bool isOfBuffer =
        uniform->type >= ztTYPE_SAMPLER_BUFFER && uniform->type <= ztTYPE_UIMAGE_BUFFER;
    if (!numbersSampler(inst) || shader->type == ztSHADER_TYPE_CL ||
        (isOfBuffer && isFirst && inst.target.enable == ztSL_ENABLE_XYZW))
        return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "%s in the %s shader takes '%s', of type %s, which has no number: a MOV "
                      "hands on its whole register",
                      nameOf(inst), sl::stageName(shader), uniform->name,
                      sl::typeInfoOf(uniform).name);
}

bool isOfStructure(const ztUNIFORM* uniform) {
    return uniform->parent != -1 || sl::nameOf(uniform).find('.') != std::string_view::npos;
}

// A member needs an array around it, which the records of its structures tell.
bool liesInNoArray(const ztSHADER* shader, const ztUNIFORM* uniform) {
    if (uniform->category != ztUNIFORM_NORMAL) return false;
    const Members<ztUNIFORM> uniforms = uniformsOf(shader);
    for (const ztUNIFORM* around = uniform; around; around = uniforms.at(around->parent))
        if (around->arrayDimCount > 0 || around->arrayLength > 1 || sl::typeInfoOf(around).rows > 1)
            return false;
    return true;
}

// Each step looks at another use of the uniform. Their order only decides which of several faults
// is told.
ztSTATUS checkUniform(HandedOver& handed, Textures& textures, const Inst& inst,
                      const Source& source, uint32_t which) {
    const ztSHADER* shader = handed.shader;
    const ztUNIFORM* uniform = sl::uniformByNumber(shader, source.number());
    if (!uniform) return refuseMissing(shader, inst, "uniform", source);
    TZC_TRY(checkType(shader, inst, uniform));
    if (!which && inst.opcode == ztSL_ATTR_LD)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "ATTR_LD in the %s shader takes the uniform '%s', which has no vertices",
                          sl::stageName(shader), sl::shownName(uniform));
    if (!which && takesTexture(inst) && givesNoTexture(shader, inst, uniform))
        return refuseTexture(shader, uniform);
    if (uniform->arrayLength < 0 && uniform->category == ztUNIFORM_NORMAL)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader reads the uniform '%s', whose arrayLength is %d",
                          nameOf(inst), sl::stageName(shader), uniform->name, uniform->arrayLength);
    TZC_TRY(checkRegister(shader, inst, source, uniform));
    // The older generator takes them for floats.
    if (sl::typeInfoOf(uniform).category == ztCATEGORY_FIXED && computes(inst) &&
        linkLevel() == ztNURCG_FULL_LINKER)
        TZC_WARN_ONCE(handed, Doubt::kNumbers,
                      "%s in the %s shader reads '%s', whose ztTYPE %u is %s, which no instruction "
                      "takes: a NUR_TYPE has other numbers",
                      nameOf(inst), sl::stageName(shader), uniform->name, uniform->type,
                      sl::typeInfoOf(uniform).name);
    const bool isSampler = sl::isSampler(uniform);
    if (isSampler) TZC_TRY(checkSampler(shader, inst, which, uniform));
    TZC_TRY(checkImage(handed, inst, which, uniform));
    TZC_TRY(checkAccess(handed, inst, which, uniform));
    if (uniform->flags & ztUNIFORM_FLAG_ATOMIC_COUNTER ||
        sl::typeInfoOf(uniform).category == ztCATEGORY_ATOMIC)
        TZC_TRY(checkCounter(handed, uniform));
    if ((isSampler || sl::isBufferSampler(uniform)) && !which &&
        sl::hasFlag(inst, sl::kTextureLoad | sl::kTextureModifier))
        TZC_TRY(textures.check(inst, uniform));
    if (isSampler && !which && numbersSampler(inst)) textures.choose(inst, uniform);
    if (!isSampler && !which) TZC_TRY(checkHasNumber(shader, inst, uniform));
    if (source.isIndexed() && liesInNoArray(shader, uniform))
        TZC_WARN_ONCE(handed, Doubt::kIndex, "%s in the %s shader reads '%s' through an index, %s",
                      nameOf(inst), sl::stageName(shader), uniform->name,
                      isOfStructure(uniform)
                          ? "and no record of a structure around it has dimensions"
                          : "and it has one element: ztSHADER_AddUniformEx1 makes arrays of one");
    warnOfComponents(handed, inst, source, takesAddress(inst) && !which, uniform);
    return ztSTATUS_OK;
}

// ---------------------------------------------------------------- inputs

// An attribute that the application would have to fill. Desktop OpenGL has some, like gl_Vertex.
void warnOfUnknownInput(HandedOver& handed, const ztATTRIBUTE* input) {
    if (sl::nameOf(input).starts_with("gl_") && sl::languageOf(handed.shader) == ztLANGUAGE_ES &&
        !hasBuiltinName(input))
        TZC_WARN_ONCE(handed, Doubt::kUnknownInput,
                      "the %s shader reads '%s', and no built-in input is called so",
                      sl::stageName(handed.shader), input->name);
}

// A road through NUR finds the members of input blocks by the lists of these.
ztSTATUS checkIsListed(const ztSHADER* shader, const ztATTRIBUTE* input) {
    if (linkLevel() == ztNURCG_LEGACY) return ztSTATUS_OK;
    if (!(input->flags & ztATTRIBUTE_FLAG_BLOCK_MEMBER)) {
        if (input->ioBlockIndex == -1 || sl::isBuiltin(input)) return ztSTATUS_OK;
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "'%s' of the %s shader has an ioBlockIndex, and no "
                          "ztATTRIBUTE_FLAG_BLOCK_MEMBER",
                          input->name, sl::stageName(shader));
    }
    const Members<ztATTRIBUTE> inputs = attributesOf(shader);
    const bool isListed = ioBlocksOf(shader).find([&](const ztIO_BLOCK* block) {
        if (block->description.isOutput) return false;
        const ztATTRIBUTE* member = inputs.at(block->description.firstMember);
        while (member && member != input) member = inputs.at(member->memberLinks.next);
        return member != nullptr;
    });
    if (isListed) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "'%s' of the %s shader has ztATTRIBUTE_FLAG_BLOCK_MEMBER, and no input block "
                      "lists it by its firstMember and the memberLinks.next of others",
                      sl::shownName(input), sl::stageName(shader));
}

ztSTATUS checkInput(HandedOver& handed, const Inst& inst, const Source& source, uint32_t which) {
    const ztSHADER* shader = handed.shader;
    const ztATTRIBUTE* input = attributesOf(shader).at(source.number());
    if (!input) return refuseMissing(shader, inst, "input", source);
    TZC_TRY(checkType(shader, inst, input));
    if (!which && takesTexture(inst)) return refuseTexture(shader, input);
    TZC_TRY(checkIsListed(shader, input));
    if (!isOfNumbers(input))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader reads the input '%s' of type %s, which only a "
                          "uniform can have",
                          nameOf(inst), sl::stageName(shader), sl::shownName(input),
                          sl::typeInfoOf(input).name);
    // At level 0 a varying may have an empty name in both stages, and they meet by that.
    if (!input->nameLength && input->location == -1 && linkLevel() != ztNURCG_LEGACY)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader reads an input that has neither a name nor a "
                          "location, so nothing gets there",
                          nameOf(inst), sl::stageName(shader));
    TZC_TRY(checkBuiltinInput(handed, inst, input));
    if (shader->type == ztSHADER_TYPE_VERTEX) warnOfUnknownInput(handed, input);
    TZC_TRY(checkOwner(handed, inst, which, input));
    if (inst.opcode == ztSL_ATTR_LD && !which) warnOfMissingVertex(handed, inst);
    warnOfPatchSize(handed, input);
    // A member of a block may stand in an array of blocks.
    if (source.isIndexed() && !input->isArray && sl::typeInfoOf(input).rows == 1 &&
        input->ioBlockIndex == -1)
        TZC_WARN_ONCE(handed, Doubt::kIndex,
                      "%s in the %s shader reads '%s' through an index, and it is no array",
                      nameOf(inst), sl::stageName(shader), sl::shownName(input));
    if (isOfWorkGroup(shader) && !sl::isBuiltin(input))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader reads '%s', and no built-in input is called so: "
                          "there are #global_id, #local_id and #group_id",
                          nameOf(inst), sl::stageName(shader), input->name);
    warnOfComponents(handed, inst, source, takesAddress(inst) && !which, input);
    if (sl::isBuiltin(input)) warnOfBuiltinNumbers(handed, inst, source, input);
    return ztSTATUS_OK;
}

// ---------------------------------------------------------------- indexes

// The registers that an index can find, and the one from which it counts. There is no name where it
// leads on to others, or where nobody knows.
struct Indexed {
    const char* name = nullptr;
    int64_t count = 0, start = 0;
};

Indexed indexedIn(const ztSHADER* shader, const Source& source) {
    if (source.isUniform()) {
        const ztUNIFORM* uniform = sl::uniformByNumber(shader, source.number());
        if (!uniform || uniform->category != ztUNIFORM_NORMAL || isMember(uniform)) return {};
        const int64_t count = int64_t{sl::typeInfoOf(uniform).rows} * sl::elementCountOf(uniform);
        return {uniform->name, count, source.offset()};
    }
    const ztATTRIBUTE* input =
        source.kind == ztSL_KIND_ATTRIBUTE ? attributesOf(shader).at(source.number()) : nullptr;
    if (!input || isMember(input) || input->flags & ztATTRIBUTE_FLAG_PER_VERTEX_ARRAY) return {};
    return {sl::shownName(input), sl::registerCountOf(input), source.offset()};
}

Indexed indexedFrom(const ztSHADER* shader, uint32_t temp) {
    const ztVARIABLE* variable = variablesOf(shader).find(
        [&](const ztVARIABLE* variable) { return sl::tempRangeOf(variable).holds(temp); });
    const sl::TempRange array = sl::indexingRangeAt(shader, temp);
    if (!variable || !array.size()) return {};
    return {sl::shownName(variable), array.size(), int64_t{temp} - array.first};
}

// The steps in which the product counts; 0 where nobody knows.
uint32_t stepsOf(const Inst& product) {
    const Source factor = sl::sourceOf(product, 1);
    if (!factor.isConstant()) return 0;
    if (product.opcode == ztSL_LSHIFT) return 1u << factor.bits() % 32;
    return product.opcode == ztSL_MUL ? factor.bits() : 0;
}

}  // namespace

void warnOfIndex(HandedOver& handed, const Inst& inst, sl::Place place, const Inst& maker) {
    const ztSHADER* shader = handed.shader;
    const Source index = sl::sourceOf(maker, 0);
    const bool isKnown = maker.opcode == ztSL_MOV && index.isConstant();
    const auto steps = static_cast<int32_t>(stepsOf(maker));
    // Where an integer is written elsewhere, a float's bits are the index.
    if ((!isKnown && steps <= 1) || sl::isFloat(maker.target.format)) return;
    const bool isTarget = place == sl::Place::TargetIndex;
    const Source source = sl::sourceOf(inst, place == sl::Place::Source1Index);
    const sl::Target target = sl::targetOf(inst);
    const auto [name, count, start] =
        isTarget          ? indexedFrom(shader, target.number() + target.offset())
        : source.isTemp() ? indexedFrom(shader, source.number() + source.offset())
                          : indexedIn(shader, source);
    const int64_t reg = start + static_cast<int32_t>(index.bits());
    if (!name) return;
    if (isKnown && (reg < 0 || reg >= count) && !mayBeSkipped(shader, inst))
        TZC_WARN_ONCE(handed, Doubt::kIndex,
                      "%s in the %s shader %s register %d of '%s', which has %d", nameOf(inst),
                      sl::stageName(shader), isTarget ? "writes" : "reads",
                      static_cast<int32_t>(reg), name, static_cast<int32_t>(count));
    // An array of one light of four registers has an index that is always 0.
    else if (!isKnown && steps > count && count > 1)
        TZC_WARN_ONCE(handed, Doubt::kIndex,
                      "%s in the %s shader has an index for '%s' that counts in steps of %d, and "
                      "there are %d registers: an index counts these, and no bytes",
                      nameOf(inst), sl::stageName(shader), name, steps,
                      static_cast<int32_t>(count));
}

ztSTATUS checkSources(HandedOver& handed, Textures& textures, const Inst& inst) {
    const uint32_t needed = neededSources(inst);
    for (const uint32_t which : {0u, 1u}) {
        const Source source = sl::sourceOf(inst, which);
        if (source.kind == ztSL_KIND_NONE) {
            if (which >= needed) continue;
            return TZC_REFUSE(ztSTATUS_INVALID_DATA, "%s in the %s shader has no %s source",
                              nameOf(inst), sl::stageName(handed.shader),
                              which ? "second" : "first");
        }
        if (source.isUniform()) TZC_TRY(checkUniform(handed, textures, inst, source, which));
        if (source.isConstant() && !which && sl::hasFlag(inst, sl::kTextureLoad))
            return TZC_REFUSE(
                ztSTATUS_NOT_A_SAMPLER,
                "the %s stage reads a texture through a constant, which is no sampler",
                sl::stageName(handed.shader));
        if (source.kind == ztSL_KIND_SAMPLER && !which)
            if (const ztUNIFORM* sampler = textures.chosenFor(source))
                TZC_TRY(textures.check(inst, sampler));
        if (source.kind == ztSL_KIND_ATTRIBUTE) TZC_TRY(checkInput(handed, inst, source, which));
        warnOfOtherNumbers(handed, inst, which);
    }
    return ztSTATUS_OK;
}

}  // namespace tzc::tree
