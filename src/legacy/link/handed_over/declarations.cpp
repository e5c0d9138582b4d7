// What a shader declares, and how it is set up, with hardly a look at its code: its client, the
// types and names of its uniforms and variables, and its outputs.
//
// The lists of blocks are checked in blocks.cpp. Whether the code writes the outputs is for
// temps.cpp, and what functions declare of their arguments for arguments.cpp.
#include "legacy/link/handed_over/checks.h"
#include "nur/symbol/builtin_names.h"
#include "support/numeric.h"

namespace tzc::tree {

// A wrong length would have the passes go over as many temps.
template <class Record>
static ztSTATUS checkTempsOf(const ztSHADER* shader, const Record* record) {
    const uint32_t temp = record->tempIndex, count = sl::registerCountOf(record);
    if (temp == ztNO_TEMP || uint64_t{temp} + count <= sl::kMostTemps) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "'%s' of the %s shader has %u temps from temp %u on, and there are %u",
                      sl::shownName(record), sl::stageName(shader), count, temp, sl::kMostTemps);
}

ztSTATUS checkTempCount(const ztSHADER* shader) {
    if (shader->tempRegCount > sl::kMostTemps)
        return TZC_REFUSE(ztSTATUS_OUT_OF_RESOURCES, "the %s shader has more than %u temps",
                          sl::stageName(shader), sl::kMostTemps);
    for (const ztVARIABLE* variable : variablesOf(shader))
        if (sl::hasTemps(variable)) TZC_TRY(checkTempsOf(shader, variable));
    for (const ztOUTPUT* output : outputsOf(shader)) TZC_TRY(checkTempsOf(shader, output));
    return ztSTATUS_OK;
}

ztSTATUS checkClient(const ztSHADER* shader) {
    const bool isForVulkan = shader->clientApiVersion == ztCLIENT_VK;
    if ((!isForVulkan && (shader->clientApiVersion != ztCLIENT_CL || isOfWorkGroup(shader))) ||
        linkLevel() != ztNURCG_FULL_LINKER)
        return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_FAILED, "the %s shader is for %s: see ztSHADER_SetClientApiVersion",
                      sl::stageName(shader), isForVulkan ? "ztCLIENT_VK" : "OpenCL");
}

// A front end may leave it 0, but a plain 320 is lower than all.
void warnOfVersion(const ztSHADER* shader) {
    const uint32_t version = shader->compilerVersion;
    if (version && version < ztCOMPILER_VERSION(1, 0))
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "the %s shader has the compilerVersion %u, which is no version: "
                 "ztCOMPILER_VERSION makes one",
                 sl::stageName(shader), version);
}

// Its functions are in the shader that ztSHADER_MergeShader gave.
void warnOfMergedObject(const ztSHADER* shader) {
    if (shader->flags & ztSHADER_FLAG_MERGED)
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "the %s shader has no main: it was merged into another one, which is to be linked",
                 sl::stageName(shader));
}

// ---------------------------------------------------------------- uniforms and variables

namespace {

template <class Record>
ztSTATUS checkTypesOf(Members<Record> records) {
    const Record* odd = records.find(
        [](const Record* record) { return sl::hasTypeId(record) && record->type >= ztTYPE_COUNT; });
    if (odd)
        return TZC_REFUSE(ztSTATUS_UNBOUND_REFERENCE, "the type %u of '%s' is no ztTYPE", odd->type,
                          odd->name);
    // Some functions take it before the length of an array, others behind that: these two are
    // easily mixed up.
    const Record* imprecise =
        records.find([](const Record* record) { return record->precision > ztPRECISION_ANY; });
    if (imprecise)
        TZC_WARN(ztSTATUS_INVALID_DATA, "the precision %u of '%s' is no ztPRECISION",
                 static_cast<uint32_t>(imprecise->precision), sl::shownName(imprecise));
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS checkTypes(const ztSHADER* shader) {
    TZC_TRY(checkTypesOf(variablesOf(shader)));
    return checkTypesOf(uniformsOf(shader));
}

namespace {

// The last part, which the members of all elements have in common.
std::string_view fieldNameOf(const ztUNIFORM* member) {
    std::string_view name = sl::nameOf(member);
    name.remove_prefix(name.rfind('.') + 1);
    return name;
}

// Each element has the members of the first one, with another number in their names. Gives whether
// it warned.
bool warnOfOtherMembers(const ztSHADER* shader, const ztUNIFORM* first, const ztUNIFORM* element) {
    const char* stage = sl::stageName(shader);
    const Members<ztUNIFORM> uniforms = uniformsOf(shader);
    const ztUNIFORM* like = uniforms.at(first->firstChild);
    const ztUNIFORM* member = uniforms.at(element->firstChild);
    for (; member && like; member = uniforms.at(member->nextSibling)) {
        const bool isTwin =
            sl::haveOneName(member, like) && sl::nameOf(member).find('[') != std::string_view::npos;
        if (isTwin)
            TZC_WARN(ztSTATUS_INVALID_DATA,
                     "the %s shader has two members '%s': one of them is below '%s'", stage,
                     member->name, element->name);
        const bool isOfOtherType = sl::hasTypeId(member) && sl::hasTypeId(like) &&
                                   member->type != like->type &&
                                   fieldNameOf(member) == fieldNameOf(like);
        if (isOfOtherType)
            TZC_WARN(ztSTATUS_INVALID_DATA,
                     "'%s' of the %s shader is of type %s, and of type %s in the first element",
                     member->name, stage, sl::typeInfoOf(member).name, sl::typeInfoOf(like).name);
        if (isTwin || isOfOtherType) return true;
        like = uniforms.at(like->nextSibling);
    }
    if (!member && !like) return false;
    TZC_WARN(ztSTATUS_INVALID_DATA, "'%s' of the %s shader has another number of members than '%s'",
             element->name, stage, first->name);
    return true;
}

// An index runs through the records of the elements.
ztSTATUS checkElements(const ztSHADER* shader, const ztUNIFORM* array) {
    int32_t count = 0;
    bool isTold = false;
    const ztUNIFORM* first = uniformsOf(shader).at(array->firstChild);
    for (const ztUNIFORM* element : childrenOf(shader, array))
        if (count++ && !isTold) isTold = warnOfOtherMembers(shader, first, element);
    if (count > array->arrayLength)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the array of structures '%s' in the %s shader has the length %d, and "
                          "records of %d elements",
                          array->name, sl::stageName(shader), array->arrayLength, count);
    if (count && count < array->arrayLength)
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "the array of structures '%s' in the %s shader has %d elements, and records of %d",
                 array->name, sl::stageName(shader), array->arrayLength, count);
    return ztSTATUS_OK;
}

// Whoever asks for one of two by its name gets the first.
void warnOfTwinMembers(const ztSHADER* shader, const ztUNIFORM* structure) {
    for (const ztUNIFORM* member : childrenOf(shader, structure)) {
        const ztUNIFORM* twin = uniformsOf(shader).at(member->prevSibling);
        while (twin && !sl::haveOneName(twin, member))
            twin = uniformsOf(shader).at(twin->prevSibling);
        if (!twin) continue;
        TZC_WARN(ztSTATUS_INVALID_DATA, "the structure '%s' of the %s shader has two members '%s'",
                 structure->name, sl::stageName(shader), member->name);
        return;
    }
}

// Longer ones lie in constant memory.
ztSTATUS checkInitializer(const ztSHADER* shader, const ztUNIFORM* uniform) {
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(uniform);
    const uint64_t words = uint64_t{type.components} * type.rows * uniform->arrayLength;
    if (uniform->offset >= 0 || words <= ztUNIFORM_INITIALIZER_WORDS || !isOfNumbers(uniform) ||
        std::ranges::none_of(uniform->initializer, std::identity()))
        return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "the value of '%s' in the %s shader has %llu words, and its initializer room "
                      "for %u: a longer table may be written into temps",
                      uniform->name, sl::stageName(shader), static_cast<unsigned long long>(words),
                      ztUNIFORM_INITIALIZER_WORDS);
}

// A front end may give integers for it. Behind the value its caller's memory may have anything.
bool hasTinyFloats(const ztUNIFORM* uniform) {
    const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(uniform);
    const size_t words = size_t{type.components} * type.rows * std::max(uniform->arrayLength, 1);
    return numbersOf(uniform) == Numbers::kFloats &&
           std::ranges::any_of(std::span(uniform->initializer)
                                   .first(std::min<size_t>(words, ztUNIFORM_INITIALIZER_WORDS)),
                               isSmallIntegerInFloat);
}

}  // namespace

// A sampler or image has children as well: the uniforms that tell its size and the like.
ztSTATUS checkStructures(const ztSHADER* shader) {
    const ztUNIFORM *empty = nullptr, *parent = nullptr, *tiny = nullptr;
    for (const ztUNIFORM* uniform : uniformsOf(shader)) {
        // The first element of an array stands for all. The record of the array has the elements,
        // which are no members.
        if (sl::isStruct(uniform) && uniform->prevSibling == -1 && uniform->arrayDimCount <= 0)
            warnOfTwinMembers(shader, uniform);
        if (uniform->category == ztUNIFORM_STRUCT && uniform->firstChild == -1) empty = uniform;
        if (uniform->category == ztUNIFORM_NORMAL && uniform->firstChild != -1 &&
            isOfNumbers(uniform))
            parent = uniform;
        if (sl::isStruct(uniform) && uniform->arrayDimCount == 1 && uniform->blockIndex == -1)
            TZC_TRY(checkElements(shader, uniform));
        if (!(uniform->flags & ztUNIFORM_FLAG_INITIALIZED)) continue;
        TZC_TRY(checkInitializer(shader, uniform));
        if (hasTinyFloats(uniform) && shader->type != ztSHADER_TYPE_CL) tiny = uniform;
    }
    if (tiny)
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "'%s' of the %s shader is of type %s, and its value has the bits of integers",
                 tiny->name, sl::stageName(shader), sl::typeInfoOf(tiny).name);
    if (empty)
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "no uniform names the structure '%s' of the %s shader as its parent", empty->name,
                 sl::stageName(shader));
    if (parent)
        TZC_WARN(
            ztSTATUS_INVALID_DATA,
            "the uniform '%s' of the %s shader has members, and the category ztUNIFORM_NORMAL: "
            "a structure has ztUNIFORM_STRUCT",
            parent->name, sl::stageName(shader));
    return ztSTATUS_OK;
}

// Whoever asks for one of two by its name gets the first. A member's name counts only within its
// structure, and the address of a block has the block's name.
ztSTATUS checkUniformNames(const ztSHADER* shader) {
    // A link would take it for the one where it puts literals, which has no members.
    const ztUNIFORM_BLOCK* literals = uniformBlocksOf(shader).at(shader->constantUboIndex);
    if (literals && literals->description.firstMember != -1 && shader->type != ztSHADER_TYPE_CL)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the %s shader has a uniform block '%s', a name that only a link gives",
                          sl::stageName(shader), literals->name);
    sl::Scratch<const ztUNIFORM*> uniforms;
    TZC_TRY(uniforms.reserve(shader->uniformCount));
    for (const ztUNIFORM* uniform : uniformsOf(shader)) {
        if (uniform->category == ztUNIFORM_NORMAL && uniform->parent == -1 &&
            uniform->nameLength > 0 && !(uniform->flags & ztUNIFORM_FLAG_COMPILER_MADE))
            uniforms.pushReserved(uniform);
    }
    std::ranges::sort(uniforms, {}, sl::nameOf<ztUNIFORM>);
    const auto hasNameOfUniform = [&](const auto* block) {
        return std::ranges::binary_search(uniforms, sl::nameOf(block), {}, sl::nameOf<ztUNIFORM>);
    };
    const ztUNIFORM_BLOCK* block = uniformBlocksOf(shader).find(hasNameOfUniform);
    const ztSTORAGE_BLOCK* storage = storageBlocksOf(shader).find(hasNameOfUniform);
    if (block || storage)
        TZC_WARN(ztSTATUS_INVALID_DATA, "the %s shader has a block and a uniform '%s'",
                 sl::stageName(shader), block ? block->name : storage->name);
    // A merged program has its own #constant_address, beside that of a kernel. The driver gives
    // both the same value, as it does for all uniforms of such a kind.
    const auto areTwins = [](const ztUNIFORM* one, const ztUNIFORM* next) {
        const uint32_t kind = sl::kindOf(one);
        const bool haveOneValue = kind >= ztUNIFORM_KIND_LOCAL_ADDRESS &&
                                  kind <= ztUNIFORM_KIND_WORK_DIM && kind == sl::kindOf(next);
        return sl::haveOneName(one, next) && !haveOneValue;
    };
    const auto clash =
        std::ranges::adjacent_find(uniforms, [&](const ztUNIFORM* one, const ztUNIFORM* next) {
            return areTwins(one, next) && one->type != next->type;
        });
    if (clash != uniforms.end())
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the %s shader has two uniforms '%s' of different types",
                          sl::stageName(shader), (*clash)->name);
    const auto twin = std::ranges::adjacent_find(uniforms, areTwins);
    if (twin != uniforms.end())
        TZC_WARN(ztSTATUS_INVALID_DATA, "the %s shader has two uniforms '%s'",
                 sl::stageName(shader), (*twin)->name);
    return ztSTATUS_OK;
}

// The application finds uniforms by their locations in the program. A road through NUR refuses two
// of one location later, when it gives out places. The legacy generator knows each shader alone.
ztSTATUS checkUniformLocations(const Stages& stages) {
    const bool isLegacy = linkLevel() == ztNURCG_LEGACY;
    const auto clash = [isLegacy](const ztUNIFORM* one, const ztUNIFORM* next) {
        return next->location < int64_t{one->location} + std::max(one->arrayLength, 1) &&
               (isLegacy || (next->location != one->location && !sl::haveOneName(one, next)));
    };
    sl::Scratch<const ztUNIFORM*> uniforms;
    for (const ztSHADER* shader : present(stages)) {
        if (shader->type == ztSHADER_TYPE_CL || shader->flags & ztSHADER_FLAG_LINKED) continue;
        if (isLegacy) uniforms.truncate(0);
        for (const ztUNIFORM* uniform : uniformsOf(shader))
            if (uniform->location >= 0 && uniform->parent == -1 && sl::hasTypeId(uniform) &&
                sl::isDeclared(uniform))
                TZC_TRY(uniforms.push(uniform));
        std::ranges::sort(uniforms, {}, &ztUNIFORM::location);
        const auto pair = std::ranges::adjacent_find(uniforms, clash);
        if (pair == uniforms.end()) continue;
        const ztUNIFORM *one = pair[0], *next = pair[1];
        return TZC_REFUSE(
            one->location == next->location ? ztSTATUS_FAILED : ztSTATUS_LOCATION_USED_TWICE,
            "the uniform '%s' has the location %d, which '%s' has too", next->name, next->location,
            one->name);
    }
    return ztSTATUS_OK;
}

// ---------------------------------------------------------------- inputs and outputs

bool hasBuiltinName(const ztATTRIBUTE* input) {
    return sl::isBuiltin(input) ||
           std::ranges::find(kBuiltinNames, sl::nameOf(input)) != std::end(kBuiltinNames);
}

ztSTATUS checkPosition(const ztSHADER* shader) {
    const ztOUTPUT* position = outputsOf(shader).find(
        [](const ztOUTPUT* output) { return sl::isBuiltin(output, ztBUILTIN_POSITION); });
    if (!position || sl::typeInfoOf(position).components == 4) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA, "the %s shader declares '%s' with %u of 4 components",
                      sl::stageName(shader), sl::shownName(position),
                      sl::typeInfoOf(position).components);
}

// Each target takes one register.
ztSTATUS checkColors(const ztSHADER* shader) {
    if (shader->type != ztSHADER_TYPE_FRAGMENT) return ztSTATUS_OK;
    const ztOUTPUT* matrix = outputsOf(shader).find(
        [](const ztOUTPUT* output) { return sl::typeInfoOf(output).rows > 1; });
    if (!matrix) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "the output '%s' of the fragment shader is of type %s, and a colour has one "
                      "register",
                      sl::shownName(matrix), sl::typeInfoOf(matrix).name);
}

// An output with the fieldIndex 0 was most likely made by ztSHADER_AddOutput, which gives it the
// number of its record for a location. So a depth that is declared first leaves no colour for the
// first target.
void warnOfColorLocation(const ztSHADER* shader) {
    if (shader->type != ztSHADER_TYPE_FRAGMENT) return;
    const auto isColor = [](const ztOUTPUT* output) {
        return !sl::isBuiltin(output) || sl::isBuiltin(output, ztBUILTIN_COLOR);
    };
    const ztOUTPUT* first = outputsOf(shader).find(isColor);
    if (!first || !first->index || first->location != first->index || first->fieldIndex ||
        outputsOf(shader).find(
            [&](const ztOUTPUT* output) { return isColor(output) && !output->location; }))
        return;
    TZC_WARN(ztSTATUS_INVALID_DATA,
             "the first colour of the fragment shader, '%s', has location %d: ztSHADER_AddOutput "
             "numbers all outputs, and '%s' comes before it",
             sl::shownName(first), first->location, sl::shownName(outputsOf(shader).at(0)));
}

void warnOfComputedOutput(const ztSHADER* shader) {
    if (!isOfWorkGroup(shader)) return;
    const ztOUTPUT* output = outputsOf(shader).find([](const ztOUTPUT*) { return true; });
    if (output)
        TZC_WARN(ztSTATUS_INVALID_DATA, "nobody takes the output '%s' of the %s shader",
                 sl::shownName(output), sl::stageName(shader));
}

// Whether something is written to the temp, and at once replaced. A group that chooses between two
// values writes each by its condition.
static bool losesValue(const ztSHADER* shader, uint32_t temp) {
    uint32_t held = 0;  // components that nobody has read yet
    for (const Inst& inst : codeOf(shader)) {
        if (sl::isJump(inst) || inst.opcode == ztSL_CALL || inst.opcode == ztSL_RET) held = 0;
        for (const sl::TempUse& use : sl::tempsOf(inst)) {
            if (use.temp != temp) continue;
            if (use.isRead() || inst.target.condition) held = 0;
            if (held & use.components) return true;
            if (use.isWritten()) held |= use.components;
        }
    }
    return false;
}

// Both outputs get the value. A front end may mean that, above all of two colours, or have
// forgotten to take a new temp.
void warnOfSharedTemp(const ztSHADER* shader) {
    for (const ztOUTPUT* output : outputsOf(shader)) {
        const uint32_t temp = sl::firstTempOf(shader, output);
        const ztOUTPUT* first = outputsOf(shader).find([&](const ztOUTPUT* other) {
            return other->tempIndex != ztNO_TEMP &&
                   temp - sl::firstTempOf(shader, other) <
                       std::max<uint32_t>(sl::typeInfoOf(other).rows, 1);
        });
        if (!first || first == output || temp == ztNO_TEMP ||
            (output->arrayIndex && sl::haveOneName(first, output)) ||
            (shader->type == ztSHADER_TYPE_FRAGMENT && !losesValue(shader, temp)))
            continue;
        TZC_WARN(ztSTATUS_INVALID_DATA, "the outputs '%s' and '%s' of the %s shader share a temp",
                 sl::shownName(first), sl::shownName(output), sl::stageName(shader));
        return;
    }
}

// A road through NUR refuses them. The next stage finds the first.
void warnOfTwinOutput(const ztSHADER* shader) {
    if (linkLevel() != ztNURCG_LEGACY) return;
    for (const ztOUTPUT* output : outputsOf(shader)) {
        const ztOUTPUT* first = outputsOf(shader).find(
            [&](const ztOUTPUT* other) { return sl::haveOneName(other, output); });
        if (first == output || output->arrayIndex || !output->nameLength) continue;
        TZC_WARN(ztSTATUS_INVALID_DATA, "the %s shader has two outputs '%s'", sl::stageName(shader),
                 sl::shownName(output));
        return;
    }
}

// A known one has a number for its name, and no text. Some are called otherwise than in GLSL, such
// as gl_Depth.
void warnOfUnknownOutput(const ztSHADER* shader) {
    const ztOUTPUT* unknown = outputsOf(shader).find(
        [](const ztOUTPUT* output) { return sl::nameOf(output).starts_with("gl_"); });
    if (unknown)
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "the %s shader has the output '%s', and no built-in one is called so",
                 sl::stageName(shader), unknown->name);
}

// Ends a sentence about an output that nobody takes from the stage; null for any other.
static const char* faultOfOutput(const ztSHADER* shader, const ztOUTPUT* output) {
    const bool isFragment = shader->type == ztSHADER_TYPE_FRAGMENT;
    switch (sl::builtinIdOf(output)) {
        case ztBUILTIN_POSITION:
        case ztBUILTIN_POINT_SIZE:
        case ztBUILTIN_LAYER:
            return isFragment ? "comes too late" : nullptr;
        case ztBUILTIN_SAMPLE_MASK:
            if (isFragment && linkLevel() != ztNURCG_FULL_LINKER) return "only level 2 hands on";
            [[fallthrough]];
        case ztBUILTIN_DEPTH:
            return isFragment ? nullptr : "only a fragment shader has";
        case ztBUILTIN_TESS_LEVEL_OUTER:
        case ztBUILTIN_TESS_LEVEL_INNER:
            return shader->type == ztSHADER_TYPE_TCS ? nullptr
                                                     : "only a tessellation control shader has";
        case ztBUILTIN_FRONT_FACING:
            return "is an input";
        default:
            return nullptr;
    }
}

void warnOfForeignOutput(const ztSHADER* shader) {
    const ztOUTPUT* foreign = outputsOf(shader).find(
        [&](const ztOUTPUT* output) { return faultOfOutput(shader, output); });
    if (foreign)
        TZC_WARN(ztSTATUS_INVALID_DATA, "the %s shader has the output '%s', which %s",
                 sl::stageName(shader), sl::shownName(foreign), faultOfOutput(shader, foreign));
}

}  // namespace tzc::tree
