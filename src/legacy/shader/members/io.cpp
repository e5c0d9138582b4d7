// Attributes, which are the inputs of any stage, and outputs: making, finding and describing them.
#include "config/chip.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/shader.h"
#include "support/destroyed.h"
#include "tzc/options.h"

using namespace tzc;
using sl::give;

namespace {

// A bit of the argument `texture` of ztSHADER_AddAttribute: the input is the point coordinate. To
// ztSHADER_AddAttributeWithLocation it only matters whether `texture` is 0.
constexpr uint32_t kTextureBit15 = 0x8000;

// The callers pass whole words as `holds`, such as `texture & kTextureBit15`. The conversion to
// bool makes any bit count, so the flag given back need not be the bit that was tested.
constexpr uint32_t flagIf(bool holds, uint32_t flag) {
    return holds ? flag : 0;
}

// Checks an input or output that is about to be added. Built-in outputs may come again: there may
// be several colours, and all of them have the same id.
template <class Record>
ztSTATUS checkNew(const ztSHADER* shader, Members<Record> records, const char* name, uint32_t type,
                  const char* kind) {
    // Comes first because the name is compared and printed further down.
    TZC_TRY(sl::checkName(shader, kind, name));
    // `type` is unsigned, so this one comparison bounds it on both sides.
    if (type >= ztTYPE_COUNT)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "the type %u of '%s' is no ztTYPE", type,
                          name);
    // Only inputs are compared by id. For outputs the id stays ztBUILTIN_NONE, so a second colour
    // is not refused for having the id of the first. The tests of `id` as a truth value count on
    // ztBUILTIN_NONE being 0.
    const int32_t id = std::is_same_v<Record, ztATTRIBUTE> ? sl::builtinId(name) : ztBUILTIN_NONE;
    // An empty name is never taken for a duplicate, so several nameless records can stand side by
    // side.
    const auto isNamedSo = [&](const Record* other) {
        return id ? sl::isBuiltin(other, id) : *name && sl::nameOf(other) == name;
    };
    if (!records.find(isNamedSo)) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "the %s shader has %s '%s' already",
                      sl::stageName(shader), kind, name);
}

// Numbered as the next of the shader, but not yet in its array.
ztSTATUS newAttribute(const ztSHADER* shader, const char* name, uint32_t type, uint32_t arrayLength,
                      uint32_t shaderMode, uint32_t precision, ztATTRIBUTE** out) {
    // Checked here too, since addBuiltinInputs comes without a call of checkNew.
    TZC_TRY(sl::checkName(shader, "an input", name));
    TZC_TRY(sl::newRecord(ztATTRIBUTE_MAGIC, name, out, sl::builtinId(name)));
    ztATTRIBUTE* attribute = *out;
    // The count is not raised here. That is left to the caller, once the record has its place in
    // an array, so a failure on the way leaves no counted slot without a record.
    attribute->index = shader->attributeCount;
    attribute->type = type;
    attribute->precision = precision;
    attribute->arrayLength = arrayLength;
    // A length of 1 is taken for no array. ztSHADER_AddAttributeWithLocation knows what was
    // declared and overwrites this, so there an array of 1 stays an array.
    attribute->isArray = arrayLength > 1;
    attribute->flags = ztATTRIBUTE_FLAG_ENABLED;
    attribute->shaderMode = shaderMode;
    std::ranges::fill(attribute->componentModes, shaderMode);
    // -1 stands for "none yet" in these fields. Readers test for it:
    // ztSHADER_GetVertexInstIdInputIndex skips an inputIndex of -1, and
    // ztSHADER_SetAttrLocationByDriver takes a location of -1 as free.
    attribute->inputIndex = attribute->location = attribute->fieldIndex = -1;
    attribute->ioBlockIndex = attribute->linkHalf = -1;
    attribute->memberLinks = {-1, -1};
    return ztSTATUS_OK;
}

// Called before a record is made, so that when there is no room there is no record to release
// either.
ztSTATUS roomForAttribute(ztSHADER* shader) {
    return sl::makeRoom(shader->attributes, shader->attributeArraySize, shader->attributeCount);
}

// The id alone is not enough: a variable that has no temps does not count as one that holds an id.
bool isIdVariable(const ztVARIABLE* variable, int32_t id) {
    return sl::hasTemps(variable) && sl::isBuiltin(variable, id);
}

// Makes input records out of the variables that hold the vertex and instance ids, at most one for
// each. The vertex id comes first, so it has slot 0 if both exist; a lone instance id has slot 0
// itself. The records stay out of the attribute array and are counted apart from it.
void addBuiltinInputs(ztSHADER* shader) {
    for (const int32_t id : {ztBUILTIN_VERTEX_ID, ztBUILTIN_INSTANCE_ID}) {
        const ztVARIABLE* variable = variablesOf(shader).find([&](const ztVARIABLE* variable) {
            return isIdVariable(variable, id) && !(variable->flags & ztVARIABLE_FLAG_COMPILER_MADE);
        });
        if (!variable) continue;
        // newAttribute works out the id from the name, so the id is turned into its name first. If
        // the record can't be made, the count stays at the inputs that are complete.
        if (failed(newAttribute(shader, ztSHADER_GetBuiltinNameString(shader, id, /*isInput=*/true),
                                variable->type, variable->arrayLength, ztINTERPOLATE_SMOOTH,
                                variable->precision,
                                &shader->builtinInputs[shader->builtinInputCount])))
            return;
        ++shader->builtinInputCount;
    }
}

// These two are asked for with the zero behind their names.
int32_t idInputNamed(const char* name, int32_t length) {
    // `size` is that of the literal with its closing zero, so "gl_VertexID" needs a length of 12
    // and "gl_InstanceID" one of 14. The length is compared before the text, so memcmp reads no
    // more than the caller has announced. A negative length, which stands for a built-in id, turns
    // into a huge unsigned number and matches neither.
    const auto isCalled = [&]<size_t size>(const char(&text)[size]) {
        return name && length == size && !std::memcmp(name, text, size);
    };
    if (isCalled("gl_VertexID")) return ztBUILTIN_VERTEX_ID;
    return isCalled("gl_InstanceID") ? ztBUILTIN_INSTANCE_ID : ztBUILTIN_NONE;
}

// "instance.x" and "instance[2].x" give "x"; any other name stays whole.
std::string_view withoutInstance(std::string_view name, std::string_view instance) {
    // A name as long as the instance has nothing behind it, and the next line reads the character
    // there.
    if (!name.starts_with(instance) || name.size() == instance.size()) return name;
    // This character tells a member of the instance from a name that only begins alike. With the
    // instance "in", the name "in.x" goes on with a dot and is cut to "x", while "input.x" goes on
    // with 'p' and stays whole. "in[2]" has no dot, so it stays whole too.
    const char next = name[instance.size()];
    const size_t dot = name.find('.', instance.size());
    if ((next == '.' || next == '[') && dot != name.npos) name.remove_prefix(dot + 1);
    return name;
}

// Hands out the characters the view refers to without copying them, unlike giveNameInBlock. The
// length doesn't count a closing zero.
template <class Record>
ztSTATUS giveFullName(const ztSHADER* shader, const Record* record, bool isInput, uint32_t* length,
                      const char** name) {
    const std::string_view fullName = sl::fullNameOf(shader, record, isInput);
    if (length) *length = fullName.size();
    return give(name, fullName.data());
}

// Names a member by its block instead of by the block's instance. With a block "Light" whose
// instance is "light", the full name "light[2].pos" loses its first part and becomes "Light.pos",
// with a length of 9. Without a block, or with a block that has no instance name, the full name is
// given as it is.
template <class Record>
ztSTATUS giveNameInBlock(const ztSHADER* shader, const Record* record, bool isInput,
                         uint32_t* length, char** out) {
    std::string_view name = sl::fullNameOf(shader, record, isInput);
    std::string_view prefix;  // the block's name with its dot
    // A new record has the block index -1, which means that it is in no block; the test of `block`
    // below is for that case.
    const ztIO_BLOCK* block = ioBlocksOf(shader).at(record->ioBlockIndex);
    if (block && !sl::instanceNameOf(block).empty()) {
        prefix = {block->names, sl::blockNameOf(block).size() + 1};
        name = withoutInstance(name, sl::instanceNameOf(block));
    }
    // A caller that passes no `out` only wants the length, and nothing is allocated for it.
    if (out) {
        TZC_TRY(sl::allocate(prefix.size() + name.size() + 1, out));
        // The inner copy puts the prefix at the front and returns its length, which is just where
        // the name has to go on.
        name.copy(*out + prefix.copy(*out, prefix.size()), name.size());
    }
    return give(length, static_cast<uint32_t>(prefix.size() + name.size()));
}

// One record for each element, or none at all.
ztSTATUS addOutputs(ztSHADER* shader, const char* name, uint32_t type, uint32_t precision,
                    uint32_t length, uint32_t temp, int32_t location, std::span<ztOUTPUT*>* added) {
    TZC_TRY(checkNew(shader, outputsOf(shader), name, type, "an output"));
    // Widened to 64 bits before adding, because a 32-bit sum could wrap: 1 output and a length of
    // 0xFFFFFFFF would give 0 and pass.
    if (uint64_t{shader->outputCount} + length > UINT16_MAX)  // a record has no more for its number
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "the output '%s' of the %s shader has %u elements", name,
                          sl::stageName(shader), length);
    // This only warns. With a length of 0 the loop below does not run, `added` is empty and the
    // call succeeds, so callers must be ready for an empty span.
    if (!length)
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "the output '%s' of the %s shader has no elements, so there is none: "
                 "what is no array has 1",
                 name, sl::stageName(shader));
    // These two are no arrays: the caller has probably swapped the length and the temp.
    const int32_t id = sl::builtinId(name);
    // Outputs of other stages may have these names with more elements, so only the vertex shader
    // is held to a length of 1.
    if (length > 1 && shader->type == ztSHADER_TYPE_VERTEX &&
        (id == ztBUILTIN_POSITION || id == ztBUILTIN_POINT_SIZE))
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "'%s' of the vertex shader has %u elements",
                          name, length);
    // Room for all the elements is made at once, so the array does not move while `added` points
    // into it.
    TZC_TRY(sl::makeRoom(shader->outputs, shader->outputArraySize, shader->outputCount, length));
    TZC_TRY(ztSHADER_AddOutputLocations(shader, location, length));
    *added = {shader->outputs + shader->outputCount, length};
    // The locations of this output are the last ones in their array, so they are found by counting
    // back from its end: with 5 locations after adding 2, they start at slot 3. The pointer is
    // taken only after the adding, which may have moved the array.
    const int32_t* locations = shader->outputLocations + shader->outputLocationCount - length;
    for (uint32_t element = 0; element < length; ++element) {
        // A reference to the slot itself, so newRecord writes straight into the array. The slots
        // lie behind outputCount, so nobody finds them before the count is raised.
        ztOUTPUT*& output = (*added)[element];
        const ztSTATUS status = sl::newRecord(ztOUTPUT_MAGIC, name, &output, sl::builtinId(name));
        if (failed(status)) {
            // Takes back what was done so far: the records of the earlier elements and the
            // locations of the whole output. outputCount has not changed yet, so the shader has
            // the same outputs as before the call.
            for (ztOUTPUT*& made : added->first(element)) sl::release(made);
            shader->outputLocationCount -= length;
            return status;
        }
        // `index` runs through all outputs of the shader, arrayIndex only through this one. With 4
        // outputs present, an array of 3 gets the indices 4, 5 and 6 and the array indices 0, 1
        // and 2.
        output->index = shader->outputCount + element;
        output->declaredType = output->type = type;
        output->precision = precision;
        // All the elements start with the same temp. ztSHADER_AddOutputIndexed can give each one
        // its own afterwards.
        output->tempIndex = temp;
        output->arrayLength = length;
        output->arrayIndex = element;
        output->location = locations[element];
        output->ioBlockIndex = output->linkHalf = -1;
        output->memberLinks = {-1, -1};
    }
    // Raised only when every element is complete, which makes them visible all at once.
    shader->outputCount += length;
    return ztSTATUS_OK;
}

// The built-in outputs whose elements can get their temps one by one.
bool isBuiltinArray(int32_t id) {
    return id == ztBUILTIN_BOUNDING_BOX || id == ztBUILTIN_TESS_LEVEL_INNER ||
           id == ztBUILTIN_TESS_LEVEL_OUTER || id == ztBUILTIN_COLOR;
}

// Gives 0 or 1 and not the bare bit, so callers can compare the result with 1.
ztSTATUS giveFlag(const ztATTRIBUTE* attribute, uint32_t flag, uint32_t* out) {
    return give(out, (attribute->flags & flag) != 0);
}

}  // namespace

ztSTATUS ztSHADER_AddAttribute(ztSHADER* shader, const char* name, uint32_t type,
                               uint32_t arrayLength, uint32_t texture, uint32_t shaderMode,
                               uint32_t precision, ztATTRIBUTE** out) {
    TZC_TRY(checkAlive(shader));
    TZC_TRY(checkNew(shader, attributesOf(shader), name, type, "an input"));
    // Compares the text, not the pointers, because one operand is a string_view. The fragment
    // position must come in under its other name, which the message tells the caller.
    if (shader->type == ztSHADER_TYPE_FRAGMENT && name == std::string_view("gl_FragCoord"))
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "a fragment shader has gl_FragCoord as its input 'gl_Position'");
    TZC_TRY(roomForAttribute(shader));
    ztATTRIBUTE* attribute;
    TZC_TRY(newAttribute(shader, name, type, arrayLength, shaderMode, precision, &attribute));
    // Any nonzero `texture` sets the first flag, and 0x8000 sets both.
    attribute->flags |= flagIf(texture, ztATTRIBUTE_FLAG_TEXTURE) |
                        flagIf(texture & kTextureBit15, ztATTRIBUTE_FLAG_TEXTURE_BIT_15);
    shader->attributes[shader->attributeCount++] = attribute;
    return give(out, attribute);
}

ztSTATUS ztSHADER_AddAttributeWithLocation(ztSHADER* shader, const char* name, uint32_t type,
                                           uint32_t precision, uint32_t arrayLength,
                                           uint32_t isArray, uint32_t texture, uint32_t shaderMode,
                                           int32_t location, int32_t fieldIndex,
                                           uint32_t isInvariant, uint32_t isPrecise,
                                           ztATTRIBUTE** out) {
    TZC_TRY(checkAlive(shader));
    // First, so that no attribute is left without its location.
    TZC_TRY(sl::makeRoom(shader->inputLocations, shader->inputLocationArraySize,
                         shader->inputLocationCount));
    ztATTRIBUTE* attribute;
    // `texture != 0` passes on just 0 or 1, so ztATTRIBUTE_FLAG_TEXTURE_BIT_15 can't be set on
    // this way.
    TZC_TRY(ztSHADER_AddAttribute(shader, name, type, arrayLength, texture != 0, shaderMode,
                                  precision, &attribute));
    attribute->isArray = isArray;
    attribute->location = location;
    attribute->fieldIndex = fieldIndex;
    attribute->flags |= flagIf(isInvariant, ztATTRIBUTE_FLAG_INVARIANT) |
                        flagIf(isPrecise, ztATTRIBUTE_FLAG_PRECISE);
    TZC_TRY(ztSHADER_AddInputLocations(shader, location, 1));
    return give(out, attribute);
}

ztSTATUS ztSHADER_CopyAttribute(ztSHADER* shader, const ztATTRIBUTE* attribute, ztATTRIBUTE** out) {
    TZC_TRY(roomForAttribute(shader));
    ztATTRIBUTE* copy;
    TZC_TRY(sl::cloneRecord(attribute, &copy));
    // The clone brings along the number it had where it came from, which is wrong for its new
    // place, so it is numbered as the next one here.
    copy->index = shader->attributeCount;
    shader->attributes[shader->attributeCount++] = copy;
    return give(out, copy);
}

ztSTATUS ztSHADER_ReallocateAttributes(ztSHADER* shader, uint32_t size) {
    TZC_TRY(checkAlive(shader));
    return sl::resizeArray(shader->attributes, shader->attributeArraySize, shader->attributeCount,
                           size);
}

ztSTATUS ztSHADER_GetAttributeCount(const ztSHADER* shader, uint32_t* count) {
    TZC_TRY(checkAlive(shader));
    return give(count, shader->attributeCount);
}

// The id inputs are made on the first call of this method and not when the variables are added.
// ztSHADER_GetAttribute and ztSHADER_GetAttributeByName only read them, so they find these inputs
// only if the count was asked for before.
ztSTATUS ztSHADER_GetAttributeAndBuiltinInputCount(ztSHADER* shader, uint32_t* count) {
    TZC_TRY(checkAlive(shader));
    const bool hasIds = shader->flags & (ztSHADER_FLAG_VERTEX_ID | ztSHADER_FLAG_INSTANCE_ID);
    // A count above 0 shows that they have been made, so that later calls do not make them again.
    if (hasIds && !shader->builtinInputCount) addBuiltinInputs(shader);
    return give(count, shader->attributeCount + shader->builtinInputCount);
}

ztSTATUS ztSHADER_GetAttribute(const ztSHADER* shader, uint32_t index, ztATTRIBUTE** attribute) {
    TZC_TRY(checkAlive(shader));
    if (index < shader->attributeCount) return give(attribute, shader->attributes[index]);
    const Members<ztATTRIBUTE> inputs(shader->builtinInputs, shader->builtinInputCount);
    // The id inputs are numbered on behind the attributes. With 3 attributes and 2 id inputs, the
    // indices 3 and 4 give the id inputs 0 and 1. The subtraction can't wrap, as smaller indices
    // have returned above.
    return give(attribute, inputs.at(index - shader->attributeCount));
}

ztSTATUS ztSHADER_GetAttributeByName(const ztSHADER* shader, const char* name, int32_t length,
                                     ztATTRIBUTE** attribute) {
    TZC_TRY(checkAlive(shader));
    // Only a length that counts the closing zero leads to the id inputs. "gl_VertexID" with 12 is
    // looked for among them, but with 11 among the ordinary attributes.
    if (const int32_t id = idInputNamed(name, length)) {
        const Members<ztATTRIBUTE> inputs(shader->builtinInputs, shader->builtinInputCount);
        return give(attribute, sl::findByName(inputs, nullptr, id));
    }
    return give(attribute, sl::findByName(attributesOf(shader), name, length));
}

// Looks in `shader` for the counterpart of an attribute that belongs to `owner`. `found` must not
// be null: it is written in either case, with null if there is no counterpart.
uint32_t ztSHADER_FindAttributeByFullName(const ztSHADER* shader, const ztSHADER* owner,
                                          const ztATTRIBUTE* attribute, ztATTRIBUTE** found) {
    // A library does not know the stage, on which the name of the position depends.
    *found = attributesOf(shader).find([&](const ztATTRIBUTE* other) {
        // Two built-in inputs with the same id match without a look at their names. Otherwise each
        // full name is formed with the shader that its record belongs to.
        return (sl::isBuiltin(other) && sl::builtinIdOf(other) == sl::builtinIdOf(attribute)) ||
               sl::fullNameOf(shader, other, /*isInput=*/true) ==
                   sl::fullNameOf(owner, attribute, /*isInput=*/true);
    });
    return *found != nullptr;
}

// Tells which input register the vertex and instance ids take, or -1 if they take none. If a
// variable holds an id, the register is the one behind all other inputs; otherwise it is that of
// an attribute for which isIdFromChip holds, if there is one.
int32_t ztSHADER_GetVertexInstIdInputIndex(const ztSHADER* shader) {
    if (failed(checkAlive(shader))) return 0;
    const ztHW_CAPS* caps = ztGetHWCaps();
    const auto isId = [](const ztVARIABLE* variable) {
        return isIdVariable(variable, ztBUILTIN_VERTEX_ID) ||
               isIdVariable(variable, ztBUILTIN_INSTANCE_ID);
    };
    if (shader->type != ztSHADER_TYPE_VERTEX || !ztHW_HasFeature(caps, TZC_HW_VERTEX_ID_INPUTS))
        return -1;
    if (!variablesOf(shader).find(isId)) {
        const ztATTRIBUTE* id = attributesOf(shader).find(sl::isIdFromChip);
        return id ? id->inputIndex : -1;
    }
    // Stays 0 only while no input has been counted, and the return below tells the two cases apart
    // by that. With nothing counted, the result is 0 on chips that have TZC_HW_VS_COUNT_IDS and 1
    // on the others.
    int32_t behindLast = 0;
    for (const ztATTRIBUTE* attribute : attributesOf(shader)) {
        if (!(attribute->flags & ztATTRIBUTE_FLAG_ENABLED) || attribute->inputIndex == -1 ||
            sl::isIdFromChip(attribute))
            continue;
        // One element takes a register for each row of its type. An array of 3 with 4 rows each
        // that starts in register 2 ends before 2 + 3 * 4 = 14.
        const int32_t end =
            attribute->inputIndex + attribute->arrayLength * sl::typeInfoOf(attribute).rows;
        behindLast = std::max(behindLast, end);  // one may share the registers of an earlier one
    }
    // Without other inputs the ids are the first, which on some chips may not lie in register 0.
    return behindLast ? behindLast : !ztHW_HasFeature(caps, TZC_HW_VS_COUNT_IDS);
}

ztSTATUS ztSHADER_SetAttrLocationByDriver(ztSHADER* shader, const char* name, int32_t location) {
    TZC_TRY(checkAlive(shader));
    TZC_TRY(sl::checkName(shader, "an input", name));
    ztATTRIBUTE* attribute = sl::findByName(attributesOf(shader), name, std::strlen(name));
    if (!attribute) return ztSTATUS_NAME_NOT_FOUND;
    // A location without the driver flag comes from the shader itself, and the driver may repeat
    // it but not change it. A declared 2 accepts 2 and refuses 4, while a location that only the
    // driver has set can still be moved.
    const bool isDeclared =
        attribute->location != -1 && !(attribute->flags & ztATTRIBUTE_FLAG_DRIVER_LOCATION);
    if (isDeclared && attribute->location != location) return ztSTATUS_LOCATION_CONFLICT;
    // Done before the record is touched, so that a failure leaves its flags and location as they
    // were.
    TZC_TRY(ztSHADER_AddInputLocations(shader, location, 1));
    attribute->flags |= ztATTRIBUTE_FLAG_DRIVER_LOCATION;
    attribute->location = location;
    return ztSTATUS_OK;
}

ztSTATUS ztATTRIBUTE_SetPrecision(ztATTRIBUTE* attribute, uint32_t precision) {
    if (!attribute) return ztSTATUS_INVALID_ARGUMENT;
    attribute->precision = precision;
    return ztSTATUS_OK;
}
ztSTATUS ztATTRIBUTE_GetPrecision(const ztATTRIBUTE* attribute, uint32_t* precision) {
    if (!attribute) return ztSTATUS_INVALID_ARGUMENT;
    return give(precision, attribute->precision);
}
ztSTATUS ztATTRIBUTE_GetLocation(const ztATTRIBUTE* attribute, int32_t* location) {
    if (!attribute) return ztSTATUS_INVALID_ARGUMENT;
    return give(location, attribute->location);
}
ztSTATUS ztATTRIBUTE_GetIndex(const ztATTRIBUTE* attribute, uint16_t* index) {
    if (!attribute) return ztSTATUS_INVALID_ARGUMENT;
    return give(index, attribute->index);
}
ztSTATUS ztATTRIBUTE_IsEnabled(const ztATTRIBUTE* attribute, uint32_t* isEnabled) {
    if (!attribute) return ztSTATUS_INVALID_ARGUMENT;
    return giveFlag(attribute, ztATTRIBUTE_FLAG_ENABLED, isEnabled);
}
ztSTATUS ztATTRIBUTE_IsPerPatch(const ztATTRIBUTE* attribute, uint32_t* isPerPatch) {
    if (!attribute) return ztSTATUS_INVALID_ARGUMENT;
    return giveFlag(attribute, ztATTRIBUTE_FLAG_PER_PATCH, isPerPatch);
}
ztSTATUS ztATTRIBUTE_IsSample(const ztATTRIBUTE* attribute, uint32_t* isSample) {
    if (!attribute) return ztSTATUS_INVALID_ARGUMENT;
    return giveFlag(attribute, ztATTRIBUTE_FLAG_SAMPLE, isSample);
}
ztSTATUS ztATTRIBUTE_IsPosition(const ztATTRIBUTE* attribute, uint32_t* feedsPosition,
                                uint32_t* isPosition) {
    if (!attribute) return ztSTATUS_INVALID_ARGUMENT;
    TZC_TRY(giveFlag(attribute, ztATTRIBUTE_FLAG_FEEDS_POSITION, feedsPosition));
    return giveFlag(attribute, ztATTRIBUTE_FLAG_IS_POSITION, isPosition);
}

ztSTATUS ztATTRIBUTE_GetType(const ztSHADER* shader, const ztATTRIBUTE* attribute, uint32_t* type,
                             uint32_t* arrayLength) {
    TZC_TRY(checkAlive(shader));
    if (!attribute) return ztSTATUS_INVALID_ARGUMENT;
    // Such an input has an element for each vertex of the largest patch.
    const bool spansPatch =
        (shader->type == ztSHADER_TYPE_TCS || shader->type == ztSHADER_TYPE_TES) &&
        attribute->flags & ztATTRIBUTE_FLAG_PER_VERTEX_ARRAY && !sl::isBuiltin(attribute);
    if (type) *type = attribute->type;
    // The record is not changed; only the answer differs. If the limit is 32, such an input is
    // reported with 32 elements, whatever arrayLength it holds.
    return give(arrayLength, spansPatch ? ztGetGLSLCaps()->words[ztGLSL_PATCH_VERTICES]
                                        : attribute->arrayLength);
}
ztSTATUS ztATTRIBUTE_GetName(const ztSHADER* shader, const ztATTRIBUTE* attribute, uint32_t isInput,
                             uint32_t* length, const char** name) {
    TZC_TRY(checkAlive(shader));
    if (!attribute) return ztSTATUS_INVALID_ARGUMENT;
    return giveFullName(shader, attribute, isInput, length, name);
}
ztSTATUS ztATTRIBUTE_GetNameEx(const ztSHADER* shader, const ztATTRIBUTE* attribute,
                               uint32_t* length, char** name) {
    TZC_TRY(checkAlive(shader));
    if (!attribute) return ztSTATUS_INVALID_ARGUMENT;
    return giveNameInBlock(shader, attribute, /*isInput=*/true, length, name);
}

ztSTATUS ztSHADER_AddOutput(ztSHADER* shader, const char* name, uint32_t type, uint32_t arrayLength,
                            uint32_t temp, uint32_t precision) {
    TZC_TRY(checkAlive(shader));
    std::span<ztOUTPUT*> added;
    // The number of outputs is read before addOutputs raises it, so the first element's location
    // is the number of outputs there were before: 3 outputs give it location 3.
    TZC_TRY(
        addOutputs(shader, name, type, precision, arrayLength, temp, shader->outputCount, &added));
    // Without a word from the caller on whether it is an array, only a length above 1 makes it
    // one. ztSHADER_AddOutputWithLocation goes by its argument isArray instead.
    for (ztOUTPUT* output : added) output->flags = flagIf(arrayLength > 1, ztOUTPUT_FLAG_ARRAY);
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_AddOutputWithLocation(ztSHADER* shader, const char* name, uint32_t type,
                                        uint32_t precision, uint32_t isArray, uint32_t arrayLength,
                                        uint32_t temp, uint32_t shaderMode, int32_t location,
                                        int32_t fieldIndex, uint32_t isInvariant, uint32_t,
                                        ztOUTPUT** out) {
    TZC_TRY(checkAlive(shader));
    std::span<ztOUTPUT*> added;
    TZC_TRY(addOutputs(shader, name, type, precision, arrayLength, temp, location, &added));
    for (ztOUTPUT* output : added) {
        // isInvariant sets both flags, but the setting for the whole shader sets only
        // ztOUTPUT_FLAG_INVARIANT.
        output->flags =
            flagIf(isArray, ztOUTPUT_FLAG_ARRAY) |
            flagIf(isInvariant, ztOUTPUT_FLAG_INVARIANT | ztOUTPUT_FLAG_PRECISE) |
            flagIf(shader->flags & ztSHADER_FLAG_INVARIANT_OUTPUTS, ztOUTPUT_FLAG_INVARIANT);
        output->shaderMode = shaderMode;
        output->fieldIndex = fieldIndex;
        // ztNO_TEMP marks an output without a temp and is no number to count up to.
        if (temp != ztNO_TEMP) ztSHADER_UpdateTempCount(shader, temp);
    }
    // With a length of 0 the span is empty, and reading its first element would be undefined, so
    // the caller gets null.
    return give(out, added.empty() ? nullptr : added[0]);
}

// Despite its name this adds no record. It gives a temp to one element of an output that has been
// added already, and fails if there is none of that name.
ztSTATUS ztSHADER_AddOutputIndexed(ztSHADER* shader, const char* name, uint32_t element,
                                   uint32_t temp) {
    TZC_TRY(checkAlive(shader));
    TZC_TRY(sl::checkName(shader, "an output", name));
    const int32_t id = sl::builtinId(name);
    // Built-in members have their id, which is negative, in place of the length of a name.
    const int32_t length = isBuiltinArray(id) ? id : static_cast<int32_t>(std::strlen(name));
    const ztOUTPUT* first = sl::findByName(outputsOf(shader), name, length);
    if (!first)
        return TZC_REFUSE(ztSTATUS_OUTPUT_NOT_FOUND, "the %s shader has no output '%s'",
                          sl::stageName(shader), name);
    uint16_t position;
    TZC_TRY(ztSHADER_GetOutputIndexByOutput(shader, first, &position));
    // Counts on addOutputs putting the elements of an array next to each other. The 64-bit sum
    // keeps a huge `element` from wrapping round to an earlier output.
    ztOUTPUT* output = outputsOf(shader).at(int64_t{position} + element);
    // A record at that place is not proof enough, as it may belong to the next output. For an
    // output of 2 elements at position 3, element 2 would reach position 5, which is no longer its
    // own.
    if (element >= first->arrayLength || !output)
        return TZC_REFUSE(
            ztSTATUS_INDEX_OUT_OF_RANGE,
            "the output '%s' of the %s shader has %u elements, and none has number %u", name,
            sl::stageName(shader), first->arrayLength, element);
    output->tempIndex = temp;
    if (temp != ztNO_TEMP) ztSHADER_UpdateTempCount(shader, temp);
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_ReallocateOutputs(ztSHADER* shader, uint32_t size) {
    TZC_TRY(checkAlive(shader));
    return sl::resizeArray(shader->outputs, shader->outputArraySize, shader->outputCount, size);
}
ztSTATUS ztSHADER_GetOutputCount(const ztSHADER* shader, uint32_t* count) {
    TZC_TRY(checkAlive(shader));
    return give(count, shader->outputCount);
}
ztSTATUS ztSHADER_GetOutput(const ztSHADER* shader, uint32_t index, ztOUTPUT** output) {
    TZC_TRY(checkAlive(shader));
    return give(output, outputsOf(shader).at(index));
}
ztSTATUS ztSHADER_GetOutputByName(const ztSHADER* shader, const char* name, int32_t length,
                                  ztOUTPUT** output) {
    TZC_TRY(checkAlive(shader));
    return give(output, sl::findByName(outputsOf(shader), name, length));
}
// The id goes where the length of a name would be, and the name is null because it is not needed
// then.
ztSTATUS ztSHADER_GetOutputByBuiltinId(const ztSHADER* shader, int32_t id, ztOUTPUT** output) {
    return ztSHADER_GetOutputByName(shader, nullptr, id, output);
}

ztSTATUS ztSHADER_GetOutputByTempIndex(const ztSHADER* shader, uint32_t temp, ztOUTPUT** out) {
    TZC_TRY(checkAlive(shader));
    const auto holdsTemp = [&](const ztOUTPUT* output) {
        // An output covers one temp for each row of its type: with tempIndex 5 and 4 rows, the
        // temps 5 to 8. The first comparison keeps the unsigned subtraction from wrapping for
        // smaller temps. If several outputs share a temp, a single one of them is given.
        return temp >= output->tempIndex && temp - output->tempIndex < sl::typeInfoOf(output).rows;
    };
    return give(out, outputsOf(shader).find(holdsTemp));
}

ztSTATUS ztSHADER_GetOutputIndexByOutput(const ztSHADER* shader, const ztOUTPUT* output,
                                         uint16_t* index) {
    TZC_TRY(checkAlive(shader));
    const std::span outputs(shader->outputs, shader->outputCount);
    const auto found = std::ranges::find(outputs, output);
    // Not found gives 65535. That can't be mistaken for a position, since addOutputs allows at
    // most 65535 outputs, so the last position is 65534.
    return give(index,
                static_cast<uint16_t>(found == outputs.end() ? -1 : found - outputs.begin()));
}

// Without the full linker this is the same location that ztSHADER_AddOutput would use for the next
// output. With it, -1 leaves the location open.
int32_t ztSHADER_GetOutputDefaultLocation(const ztSHADER* shader) {
    if (failed(checkAlive(shader))) return 0;
    return usesFullLinker() ? -1 : static_cast<int32_t>(shader->outputCount);
}

ztSTATUS ztOUTPUT_GetType(const ztOUTPUT* output, uint32_t* type, uint32_t* arrayLength) {
    if (!output) return ztSTATUS_INVALID_ARGUMENT;
    if (type) *type = output->type;
    return give(arrayLength, output->arrayLength);
}
// What comes back is the temp, not the place among the outputs, which
// ztSHADER_GetOutputIndexByOutput finds.
ztSTATUS ztOUTPUT_GetIndex(const ztOUTPUT* output, uint32_t* temp) {
    if (!output) return ztSTATUS_INVALID_ARGUMENT;
    return give(temp, output->tempIndex);
}
ztSTATUS ztOUTPUT_GetLocation(const ztOUTPUT* output, int32_t* location) {
    if (!output) return ztSTATUS_INVALID_ARGUMENT;
    return give(location, output->location);
}
ztSTATUS ztOUTPUT_SetLayoutQualifier(ztOUTPUT* output, uint32_t qualifier) {
    if (!output) return ztSTATUS_INVALID_ARGUMENT;
    output->layoutQualifier = qualifier;
    return ztSTATUS_OK;
}
ztSTATUS ztOUTPUT_GetLayoutQualifier(const ztOUTPUT* output, uint32_t* qualifier) {
    if (!output) return ztSTATUS_INVALID_ARGUMENT;
    return give(qualifier, output->layoutQualifier);
}
ztSTATUS ztOUTPUT_GetName(const ztSHADER* shader, const ztOUTPUT* output, uint32_t isInput,
                          uint32_t* length, const char** name) {
    TZC_TRY(checkAlive(shader));
    if (!output) return ztSTATUS_INVALID_ARGUMENT;
    return giveFullName(shader, output, isInput, length, name);
}
ztSTATUS ztOUTPUT_GetNameEx(const ztSHADER* shader, const ztOUTPUT* output, uint32_t* length,
                            char** name) {
    TZC_TRY(checkAlive(shader));
    if (!output) return ztSTATUS_INVALID_ARGUMENT;
    return giveNameInBlock(shader, output, /*isInput=*/false, length, name);
}

ztSTATUS ztSHADER_GetComputeIdAttributeOrder(const ztSHADER* shader, uint32_t* order) {
    // The values are the rows and columns of kOrders, so they must keep this order.
    enum Id {
        kGlobal,
        kGroup,
        kLocal
    };
    // What ztHINTS.computeIdOrder has for an order, by its first and its second id. A missing one
    // counts as the global id.
    static constexpr uint8_t kOrders[3][3] = {{3, 2, 3}, {4, 1, 1}, {5, 0, 0}};
    // Both start as the global id, which is how a missing id comes to count as one.
    Id ids[2] = {kGlobal, kGlobal};
    uint32_t count = 0;
    for (const ztATTRIBUTE* attribute : attributesOf(shader)) {
        // Only the first two ids matter. Leaving here also keeps `count` inside the array, since
        // one attribute has one id and so adds at most one entry.
        if (count == std::size(ids)) break;
        if (!(attribute->flags & ztATTRIBUTE_FLAG_ENABLED)) continue;
        if (sl::isBuiltin(attribute, ztBUILTIN_GLOBAL_ID)) ids[count++] = kGlobal;
        if (sl::isBuiltin(attribute, ztBUILTIN_GROUP_ID)) ids[count++] = kGroup;
        if (sl::isBuiltin(attribute, ztBUILTIN_LOCAL_ID)) ids[count++] = kLocal;
    }
    // The group id followed by the local id reads row 1, column 2 and gives 1. The local id alone
    // reads row 2, column 0 and gives 5, and no id at all gives 3.
    return sl::give(order, kOrders[ids[0]][ids[1]]);
}
