// Making and finding uniforms, and how far an offset reaches through them.
#include "config/patch_ids.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/refusal.h"
#include "support/destroyed.h"
#include "tzc/hints.h"

using namespace tzc;
using sl::give;

namespace {

// Makes a record with its number, but does not put it into the list: uniformCount stays as it is
// until append(). A caller that fails in between must release the record, as setDimensions() does.
ztSTATUS beginUniform(ztSHADER* shader, const char* name, uint32_t type, uint32_t precision,
                      ztUNIFORM** out) {
    TZC_TRY(sl::checkName(shader, "a uniform", name));
    if (*name != '#') sl::warnIfTooLate(shader, "a uniform");  // a link adds its own
    // Room is made first, so that append() can store the pointer without a check and cannot fail.
    TZC_TRY(sl::makeRoom(shader->uniforms, shader->uniformArraySize, shader->uniformCount));
    TZC_TRY(sl::newUniform(name, out));
    (*out)->index = shader->maxKernelFunctionArgs + shader->uniformCount;
    (*out)->type = type;
    (*out)->precision = precision;
    return ztSTATUS_OK;
}

// Sets the flags by assignment, so a caller must add its own flags afterwards. The array length
// must be final as well, because it decides how many sampler numbers are taken.
void append(ztSHADER* shader, ztUNIFORM* uniform) {
    if (sl::isBufferSampler(uniform))
        uniform->flags = ztUNIFORM_FLAG_BUFFER_SAMPLER;  // alone, also for an array
    else if (uniform->arrayDimCount)
        uniform->flags = ztUNIFORM_FLAG_ARRAY;
    if (sl::isSampler(uniform)) {
        uniform->physical = shader->samplerIndex;
        // With samplerIndex at 3, an array of four samplers gets 3 to 6 and the next sampler 7. An
        // array of unknown or zero length still takes one number.
        shader->samplerIndex += std::max(uniform->arrayLength, 1);
    }
    shader->uniforms[shader->uniformCount++] = uniform;
}

// Some applications declare far more than they use, and more than the smallest chips hold. Their
// arrays are cut to lengths that suit the listed applications. A matrix takes four vectors, so
// these leave so many of the 168 for other uniforms:
//
//     36 matrices    24
//     33 matrices    36
//     84 vectors     84
int32_t lengthThatFits(const ztSHADER* shader, uint32_t type, int32_t length) {
    constexpr int64_t kSmallChipVectors = 168;
    const ztHW_CAPS* caps = ztGetHWCaps();
    const bool cutsMore = isListed(kCutUniformArrayMoreApps, *ztGetPatchId());
    // Both must hold: the vertex stage has exactly 168 constant registers, and the application is
    // in one of the two lists. Otherwise the declared length stays.
    if (caps->stageConstRegCount[ztHINTS_STAGE_VERTEX] != kSmallChipVectors ||
        !(cutsMore || isListed(kCutUniformArrayApps, *ztGetPatchId())))
        return length;
    // The product is taken in 64 bits, so that a huge declared length cannot wrap around and seem
    // to fit. An open length of -1 gives a negative product and is returned unchanged.
    const int64_t vectors = int64_t{length} * sl::typeInfo(type).rows;
    if (shader->type != ztSHADER_TYPE_VERTEX) {
        // With a limit of 64 registers, an array of 17 matrices would need 68. It is cut to 64 / 5
        // = 12 matrices, which take 48.
        const int32_t limit = caps->stageConstRegCount[ztHINTS_STAGE_FRAGMENT];
        // These take four fifths.
        return type == ztTYPE_FLOAT_4X4 && vectors > limit ? limit / 5 : length;
    }
    // 42 matrices take just 168 vectors and are kept. 43 would take 172, and are cut to 36 or 33.
    if (vectors <= kSmallChipVectors) return length;
    if (type == ztTYPE_FLOAT_4X4) return cutsMore ? 33 : 36;
    return type == ztTYPE_FLOAT_X4 ? 84 : length;
}

// Both searches by sampler number use this, so a sampler of another category is not found by its
// number.
bool isNormalSampler(const ztUNIFORM* uniform) {
    return uniform->category == ztUNIFORM_NORMAL && sl::isSampler(uniform);
}

// Adds up array length times rows over the uniforms that `counts` accepts. The full declared
// length counts, even where usedArraySize is smaller.
template <class Predicate>
uint32_t countVectors(const ztSHADER* shader, Predicate counts) {
    uint32_t vectors = 0;
    for (const ztUNIFORM* uniform : uniformsOf(shader))
        if (counts(uniform)) vectors += uniform->arrayLength * sl::typeInfoOf(uniform).rows;
    return vectors;
}

// It hangs below a sampler or image, and is no part of it.
bool isCompanion(const ztUNIFORM* uniform) {
    return sl::kindOf(uniform) == ztUNIFORM_KIND_EXTRA_LAYER ||
           uniform->category == ztUNIFORM_LOD_MIN_MAX ||
           uniform->category == ztUNIFORM_LEVEL_BASE_SIZE ||
           uniform->flags & ztUNIFORM_FLAG_TEXTURE_LAYER;
}

// Below these there are no parts that an offset could run into, so walkTree() visits the uniform
// itself and does not go down.
bool hasOnlyCompanions(const ztUNIFORM* uniform) {
    if (uniform->category != ztUNIFORM_NORMAL) return false;
    const uint32_t category = sl::typeInfoOf(uniform).category;
    return category == ztCATEGORY_IMAGE || category == ztCATEGORY_CL_IMAGE ||
           category == ztCATEGORY_SAMPLER;
}

// Calls visit(position, uniform) for a uniform and all that it consists of, in the order in which
// an offset runs through them. The first failure ends it.
template <class Visit>
ztSTATUS walkTree(Members<ztUNIFORM> uniforms, int32_t position, const Visit& visit) {
    // The caller must give a position that holds a uniform, since the record is used without a
    // check for null.
    const ztUNIFORM* uniform = uniforms.at(position);
    TZC_TRY(visit(position, uniform));
    if (hasOnlyCompanions(uniform)) return ztSTATUS_OK;
    // A parent is visited before its children, and each child's whole subtree before the next
    // sibling. The chain ends at -1, for which there is no record.
    for (int32_t child = uniform->firstChild; uniforms.at(child);
         child = uniforms.at(child)->nextSibling)
        TZC_TRY(walkTree(uniforms, child, visit));
    return ztSTATUS_OK;
}

// An offset runs on through the leaves of an array of structures. This finds how far that is from
// one leaf on, and the leaf in which a row lies. For instance, in
// `struct { mat2 a; float b[3]; } s[2]`, counted from s[0].b on: the rows 0 to 2 are its own, 3 and
// 4 are s[1].a, and 6 is s[1].b[1].
struct RangeCount {
    int32_t from;
    int64_t row;              // that is looked for, counted from the next leaf
    bool isCounting = false;  // since `from`
    int32_t last = 0;         // the last position that is reached
    int32_t leaf = -1;        // the one with the row

    // Called for the parts of a tree in walking order. What comes before `from` is passed over,
    // and a structure has no rows of its own: only its leaves count.
    void add(int32_t position, const ztUNIFORM* uniform) {
        isCounting |= position == from;
        if (!isCounting || !sl::hasTypeId(uniform)) return;
        // The maximum is needed because the walk follows the links, and a later leaf may have a
        // lower position.
        last = std::max(last, position);
        // Once the leaf is found, `row` must stay as it is: it is now the row within that leaf.
        // The walk still goes on for the sake of `last`.
        if (leaf != -1 || row < 0) return;
        const int64_t rows = int64_t{uniform->arrayLength} * sl::typeInfoOf(uniform).rows;
        // In the example above, row 6 is not among the 3 rows of s[0].b, which leaves 3, nor among
        // the 2 of s[1].a, which leaves 1. So it is row 1 of s[1].b.
        if (row < rows)
            leaf = position;
        else
            row -= rows;
    }
};

// The largest array that the uniform is a part of; without one, the uniform itself.
int32_t outermostArray(Members<ztUNIFORM> uniforms, int32_t position) {
    // Climbs to the root and remembers the last array on the way, so an array within a structure
    // within an array gives the outer one. Parents that are no arrays are passed over without
    // ending the climb. A companion is not climbed from at all.
    int32_t start = position;
    for (const ztUNIFORM* uniform = uniforms.at(position);
         !isCompanion(uniform) && uniforms.at(uniform->parent);
         uniform = uniforms.at(uniform->parent))
        if (uniforms.at(uniform->parent)->arrayLength > 1) start = uniform->parent;
    return start;
}

}  // namespace

namespace tzc::sl {

// The record starts out zeroed, but 0 is a valid position, register and offset. Everything that
// can be absent therefore has to be set to -1 here.
ztSTATUS newUniform(std::string_view name, ztUNIFORM** out) {
    TZC_TRY(newRecord(ztUNIFORM_MAGIC, name, out));
    ztUNIFORM* uniform = *out;
    uniform->blockIndex = uniform->pairedSampler = uniform->linkHalf = uniform->vectorStride = -1;
    uniform->physical = uniform->binding = uniform->address = uniform->elementStride = -1;
    uniform->offset = uniform->bindingPoint = uniform->location = uniform->typeNamePlace = -1;
    uniform->counterBuffer = uniform->ltcPlace = -1;
    // A link left at 0 would point to the first uniform of the shader, and walkTree() would run
    // into it.
    uniform->firstChild = uniform->nextSibling = uniform->prevSibling = uniform->parent = -1;
    // What is no array counts as one element, so that length times rows is right for it too.
    uniform->arrayLength = 1;
    return ztSTATUS_OK;
}

// Checks the name and relatives before anything is allocated, then fills the record, links it and
// appends it. Unlike ztSHADER_AddUniform() it takes several dimensions, a parent and a sibling,
// and may shorten the array.
ztSTATUS declareUniform(ztSHADER* shader, const char* name, const UniformDeclaration& declaration,
                        ztUNIFORM** out) {
    TZC_TRY(checkName(shader, "a uniform", name));
    if (!canLink(uniformsOf(shader), shader->uniformCount, declaration.parent,
                 declaration.prevSibling))
        return sl::refuseRelatives(name);
    ztUNIFORM* uniform;
    TZC_TRY(beginUniform(shader, name, declaration.type, declaration.precision, &uniform));
    // After a failure setDimensions() has already released the record, and the shader does not
    // refer to it yet, so returning is enough.
    TZC_TRY(setDimensions(uniform, static_cast<int32_t>(declaration.arrayLengths.size()),
                          declaration.arrayLengths.data()));
    uniform->category = declaration.category;
    // A structure has no type id. Its type field holds the index of its type name instead.
    if (!hasTypeId(uniform)) uniform->type = declaration.typeNameIndex;
    // Only the outermost dimension is cut, and it is stored in two places that must agree. This
    // comes before append(), which reads the length.
    if (uniform->arrayDimCount)
        uniform->arrayLengths[0] = uniform->arrayLength =
            lengthThatFits(shader, typeInfoOf(uniform).type, uniform->arrayLength);
    uniform->location = declaration.location;
    uniform->bindingPoint = declaration.binding;
    uniform->offset = declaration.offset;
    uniform->parent = declaration.parent;
    uniform->prevSibling = declaration.prevSibling;
    uniform->imageTexelFormat = declaration.imageFormat;
    // The count is the position that the record will get, so linking must come before append()
    // raises it. It reads the parent and sibling set above. Neither step can fail, so no relative
    // is left pointing to a uniform that was not added.
    linkIntoTree(uniformsOf(shader), uniform, static_cast<int16_t>(shader->uniformCount));
    append(shader, uniform);
    return give(out, uniform);
}

// Turns a uniform's number into its position in the list, or -1 where no uniform has that number.
int32_t uniformPosition(const ztSHADER* shader, uint32_t number) {
    const Members<ztUNIFORM> uniforms = uniformsOf(shader);
    const auto isAt = [&](int64_t position) {
        return uniforms.at(position) && uniforms.at(position)->index == number;
    };
    // beginUniform() numbers uniforms from maxKernelFunctionArgs on. With 8 there, number 11 is
    // expected at position 3. The subtraction is signed, so a number below 8 gives a negative
    // position and not a huge one.
    const int64_t expected = int64_t{number} - shader->maxKernelFunctionArgs;
    if (isAt(expected)) return static_cast<int32_t>(expected);
    // Reached where number and place do not match. The first uniform with the number wins.
    for (uint32_t position = 0; position < shader->uniformCount; ++position)
        if (isAt(position)) return position;
    return -1;
}

// Each tree is walked once, however many leaves it has.
ztSTATUS findIndexingEnds(const ztSHADER* shader, std::span<int32_t> ends) {
    // Fills in, for each leaf, the last position that an index starting there can reach. Positions
    // that are no such leaf keep -1.
    const Members<ztUNIFORM> uniforms = uniformsOf(shader);
    std::ranges::fill(ends, -1);
    Scratch<int32_t> leaves;
    for (int32_t position = 0; position < static_cast<int32_t>(ends.size()); ++position) {
        const ztUNIFORM* uniform = uniforms.at(position);
        // Only the tops of trees go on from here: a uniform inside an array is handled with that
        // array, and a structure that is no array leaves its members to be tops themselves.
        if (!uniform || (uniform->arrayLength <= 1 && !hasTypeId(uniform)) ||
            outermostArray(uniforms, position) != position)
            continue;
        leaves.truncate(0);
        TZC_TRY(walkTree(uniforms, position, [&](int32_t part, const ztUNIFORM* uniform) {
            return hasTypeId(uniform) ? leaves.push(part) : ztSTATUS_OK;
        }));
        // From the last leaf back, as an index reaches all that follow. A companion of a sampler or
        // image is among the leaves, but belongs to no array, not even to this one.
        for (int32_t last = 0; leaves.size();) {
            // If the walk gave the leaves 5, 9 and 7, they are popped as 7, 9 and 5, and their
            // ends become 7, 9 and 9.
            const int32_t leaf = leaves.pop();
            last = std::max(last, leaf);
            if (outermostArray(uniforms, leaf) == position) ends[leaf] = last;
        }
    }
    return ztSTATUS_OK;
}

}  // namespace tzc::sl

ztSTATUS ztSHADER_AddUniform(ztSHADER* shader, const char* name, uint32_t type,
                             uint32_t arrayLength, uint32_t precision, ztUNIFORM** out) {
    TZC_TRY(checkAlive(shader));
    ztUNIFORM* uniform;
    TZC_TRY(beginUniform(shader, name, type, precision, &uniform));
    // The length is stored even when it is 0 or 1, but only a longer one makes a dimension.
    // Without a dimension append() does not set the array flag.
    const int32_t length = uniform->arrayLength = arrayLength;
    TZC_TRY(sl::setDimensions(uniform, length > 1, &length));
    append(shader, uniform);
    return give(out, uniform);
}

ztSTATUS ztSHADER_AddUniformEx(ztSHADER* shader, const char* name, uint32_t type,
                               uint32_t precision, uint32_t arrayLength, ztUNIFORM** out) {
    // Precision and array length change places here. Both are uint32_t, so the compiler would not
    // notice a mix-up.
    return ztSHADER_AddUniform(shader, name, type, arrayLength, precision, out);
}

ztSTATUS ztSHADER_AddUniformEx1(ztSHADER* shader, const char* name, uint32_t type,
                                uint32_t precision, int32_t location, int32_t binding,
                                int32_t offset, int32_t dimensionCount, const int32_t* lengths,
                                uint32_t category, uint16_t typeNameIndex, int16_t parent,
                                int16_t prevSibling, uint16_t imageFormat, int16_t* outPosition,
                                ztUNIFORM** out) {
    TZC_TRY(checkAlive(shader));
    // Taken before the call, which raises the count.
    const int16_t position = static_cast<int16_t>(shader->uniformCount);
    TZC_TRY(sl::declareUniform(
        shader, name,
        {.type = type,
         .typeNameIndex = typeNameIndex,
         .precision = precision,
         .arrayLengths = {lengths, static_cast<size_t>(std::max(dimensionCount, 0))},
         .category = category,
         .location = location,
         .binding = binding,
         .offset = offset,
         .parent = parent,
         .prevSibling = prevSibling,
         .imageFormat = imageFormat},
        out));
    // Written only after success; on failure the caller's value stays.
    if (outPosition) *outPosition = position;
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_AddUniformWithInitializer(ztSHADER* shader, const char* name, uint32_t type,
                                            uint32_t, uint32_t precision, const void* value,
                                            ztUNIFORM** out) {
    TZC_TRY(checkAlive(shader));
    ztUNIFORM* uniform;
    TZC_TRY(ztSHADER_AddUniform(shader, name, type, /*arrayLength=*/1, precision, &uniform));
    // Added after the uniform is in the list, because append() may overwrite the flags.
    uniform->flags |= ztUNIFORM_CONSTANT_VECTOR;
    // The whole initializer is copied whatever the type is, so `value` must have that many bytes.
    // With null the initializer stays zero. The offset remains -1, which makes sl::readConstant()
    // look here.
    if (value) std::memcpy(uniform->initializer, value, sizeof uniform->initializer);
    return give(out, uniform);
}

ztSTATUS ztSHADER_AddConstVectorUniform(ztSHADER* shader, uint32_t type, const void* value,
                                        ztUNIFORM** out) {
    TZC_TRY(checkAlive(shader));
    char name[64];
    uint32_t length = 0;
    // For shader type 2 and count 5 the name is "#sh2_ConstVector_5". The leading '#' also keeps
    // beginUniform() from warning about a late addition.
    TZC_TRY(ztoOS_PrintStrSafe(name, sizeof name, &length, "#sh%d_ConstVector_%d", shader->type,
                               shader->constVectorUniformCount));
    TZC_TRY(
        ztSHADER_AddUniformWithInitializer(shader, name, type, 1, ztPRECISION_HIGH, value, out));
    // Raised only after success, so a failed call uses up no number. sl::addTable() draws on the
    // same counter.
    ++shader->constVectorUniformCount;
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_FindAddUniform(ztSHADER* shader, const char* name, uint32_t type,
                                 uint32_t arrayLength, uint32_t precision, ztUNIFORM** out) {
    TZC_TRY(checkAlive(shader));
    TZC_TRY(sl::checkName(shader, "a uniform", name));
    // The name must be checked before this, as strlen() cannot take null.
    ztUNIFORM* uniform = sl::findByName(uniformsOf(shader), name, std::strlen(name));
    if (!uniform) return ztSHADER_AddUniform(shader, name, type, arrayLength, precision, out);
    // The uniform is handed out even if its type then turns out to differ. Array length and
    // precision are not compared, so an existing uniform may have others than were asked for.
    if (out) *out = uniform;
    if (sl::typeInfoOf(uniform).type == type) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_UNIFORM_MISMATCH, "the %s shader has a uniform '%s' of another type",
                      sl::stageName(shader), name);
}

ztSTATUS ztSHADER_ReallocateUniforms(ztSHADER* shader, uint32_t size) {
    TZC_TRY(checkAlive(shader));
    return sl::resizeArray(shader->uniforms, shader->uniformArraySize, shader->uniformCount, size);
}

ztSTATUS ztSHADER_GetUniformCount(const ztSHADER* shader, uint32_t* count) {
    return sl::giveCount(shader, &ztSHADER::uniformCount, count);
}
ztSTATUS ztSHADER_GetKernelUniformCount(const ztSHADER* shader, uint32_t* count) {
    return ztSHADER_GetUniformCount(shader, count);
}

ztSTATUS ztSHADER_GetKernelOriginalUniformCount(const ztSHADER* shader, uint32_t* count) {
    if (!shader) return ztSTATUS_FAILED;
    TZC_TRY(checkNotDestroyed(shader));
    // What a link has added begins with such an image.
    const std::span uniforms(shader->uniforms, shader->uniformCount);
    // The distance to the first such image is the count: with one at position 5 of 7 the answer is
    // 5, and without one it is 7. Null slots are counted too.
    const auto firstAdded = std::ranges::find_if(uniforms, [](const ztUNIFORM* uniform) {
        return uniform && uniform->category == ztUNIFORM_IMAGE_FOR_CL_IMAGE;
    });
    return give(count, static_cast<uint32_t>(firstAdded - uniforms.begin()));
}

// Takes a place in the list, not the number in the record's index field;
// ztSHADER_GetUniformByUniformIndex() takes that one.
ztSTATUS ztSHADER_GetUniform(const ztSHADER* shader, uint32_t position, ztUNIFORM** uniform) {
    TZC_TRY(checkAlive(shader));
    return give(uniform, uniformsOf(shader).at(position));
}
ztSTATUS ztSHADER_GetUniformByName(const ztSHADER* shader, const char* name, int32_t length,
                                   ztUNIFORM** uniform) {
    if (!shader)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "there is no shader to look for '%s' in",
                          name ? name : "");
    TZC_TRY(checkNotDestroyed(shader));
    // Lengths must be equal, so "color" with length 5 does not find "color2".
    return give(uniform, sl::findByName(uniformsOf(shader), name, length));
}
ztSTATUS ztSHADER_GetUniformByUniformIndex(const ztSHADER* shader, uint16_t number,
                                           ztUNIFORM** uniform) {
    TZC_TRY(checkAlive(shader));
    return give(uniform, sl::uniformByNumber(shader, number));
}

ztSTATUS ztSHADER_GetUniformByPhysicalAddress(const ztSHADER* shader, int32_t sampler,
                                              ztUNIFORM** out) {
    TZC_TRY(checkAlive(shader));
    const auto isIt = [&](const ztUNIFORM* uniform) {
        // Matches only the first number of a sampler array. For an array at 3 to 6, asking for 5
        // finds nothing here, while ztSHADER_FindSamplerUniformByIndex() finds it.
        return isNormalSampler(uniform) && uniform->physical == sampler;
    };
    return give(out, uniformsOf(shader).find(isIt));
}

ztUNIFORM* ztSHADER_FindSamplerUniformByIndex(const ztSHADER* shader, int32_t sampler,
                                              int32_t* element) {
    if (failed(checkAlive(shader))) return nullptr;
    ztUNIFORM* found = uniformsOf(shader).find([&](const ztUNIFORM* uniform) {
        return isNormalSampler(uniform) && sampler >= uniform->physical &&
               sampler < int64_t{uniform->physical} + uniform->arrayLength;
    });
    // Sampler 5 of an array that starts at 3 is element 2. For a sampler that is no array, or when
    // none is found, `element` is not written, so the caller must set it beforehand.
    if (found && element && found->flags & ztUNIFORM_FLAG_ARRAY)
        *element = sampler - found->physical;
    return found;
}

ztSTATUS ztSHADER_GetUniformVectorCountByCategory(const ztSHADER* shader, uint32_t category,
                                                  uint32_t* count) {
    TZC_TRY(checkAlive(shader));
    const auto counts = [&](const ztUNIFORM* uniform) { return uniform->category == category; };
    return give(count, countVectors(shader, counts));
}
ztSTATUS ztSHADER_GetUniformVectorCount(const ztSHADER* shader, uint32_t* count) {
    return ztSHADER_GetUniformVectorCountByCategory(shader, ztUNIFORM_NORMAL, count);
}
ztSTATUS ztSHADER_GetUniformVectorCountUsedInShader(const ztSHADER* shader, uint32_t* count) {
    TZC_TRY(checkAlive(shader));
    const auto counts = [](const ztUNIFORM* uniform) {
        // The flag is what ztSHADER_UpdateUniformUsage() last left, so the answer is only as fresh
        // as that call. What only load-time expressions read is not counted.
        return uniform->category == ztUNIFORM_NORMAL &&
               uniform->flags & ztUNIFORM_FLAG_USED_IN_SHADER;
    };
    return give(count, countVectors(shader, counts));
}
ztSTATUS ztSHADER_GetSamplerCount(const ztSHADER* shader, uint32_t* count) {
    TZC_TRY(checkNotDestroyed(shader));
    // Samplers of every category count here, not just the normal ones that the searches by number
    // accept.
    if (count) *count = shader ? countVectors(shader, sl::isSampler) : 0;
    return shader ? ztSTATUS_OK : ztSTATUS_FAILED;
}

// RangeCount has an example. Who asks only for `last` need not give a row that exists.
ztSTATUS ztSHADER_GetUniformIndexingRange(const ztSHADER* shader, int32_t position, int32_t row,
                                          int32_t* last, int32_t* leaf, int32_t* rowInLeaf) {
    TZC_TRY(checkAlive(shader));
    const Members<ztUNIFORM> uniforms = uniformsOf(shader);
    RangeCount range{position, row};
    // The walk starts at the outermost array, because what follows a leaf may hang below another
    // parent. RangeCount then ignores all that comes before `position`.
    if (uniforms.at(position))
        (void)walkTree(uniforms, outermostArray(uniforms, position),
                       [&](int32_t part, const ztUNIFORM* uniform) {
                           range.add(part, uniform);
                           return ztSTATUS_OK;
                       });
    if (last) *last = range.last;
    // A row behind the last leaf is a failure only for a caller that asks for the leaf. `leaf` and
    // `rowInLeaf` then keep their old values, while `last` has been written.
    if (range.leaf == -1) return leaf ? ztSTATUS_INVALID_DATA : ztSTATUS_OK;
    if (leaf) *leaf = range.leaf;
    return give(rowInLeaf, static_cast<int32_t>(range.row));
}
