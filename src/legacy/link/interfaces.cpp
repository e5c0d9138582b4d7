// Whether the declarations of two stages agree: the storage blocks of a program, and all that goes
// from stage to stage in a pipeline of separate programs.
#include "legacy/link/interfaces.h"

#include "legacy/shader/refusal.h"
#include "support/destroyed.h"
#include "tzc/legacy/link.h"

using namespace tzc;
using sl::haveOneName;

namespace {

constexpr ztSTATUS kNoMatch = ztSTATUS_OK;
constexpr ztSTATUS kMatch = ztSTATUS_TRUE;

// The members of both chains, and all below them: false when they differ, else each has the number
// of its twin.
bool linkMembers(const ztSHADER* one, int32_t first, const ztSHADER* other, int32_t otherFirst) {
    ztVARIABLE* b = variablesOf(other).at(otherFirst);
    for (ztVARIABLE* a : Siblings(variablesOf(one), first)) {
        if (!b || !haveOneName(a, b) || a->category != b->category ||
            a->arrayLength != b->arrayLength || a->memoryOffset != b->memoryOffset ||
            (sl::hasTypeId(a) && a->type != b->type) ||
            !linkMembers(one, a->firstChild, other, b->firstChild))
            return false;
        a->linkedIndex = b->index;
        b->linkedIndex = a->index;
        b = variablesOf(other).at(b->nextSibling);
    }
    return !b;
}

bool linkBlocks(const ztSHADER* one, ztSTORAGE_BLOCK* a, const ztSHADER* other,
                ztSTORAGE_BLOCK* b) {
    if (!tree::areAlike(storageBlocksOf(one), a, storageBlocksOf(other), b) ||
        !linkMembers(one, a->description.firstMember, other, b->description.firstMember))
        return false;
    a->linkedIndex = b->index;
    b->linkedIndex = a->index;
    return true;
}

// The block of a member whose name is global, because its block has no instance name; else null.
const ztSTORAGE_BLOCK* openBlockOf(const ztSHADER* shader, const ztVARIABLE* variable) {
    if (variable->category != ztVARIABLE_BLOCK_MEMBER) return nullptr;
    const ztSTORAGE_BLOCK* block = storageBlocksOf(shader).at(variable->ownerBlock);
    return block && !(block->blockFlags & ztBLOCK_FLAG_HAS_INSTANCE_NAME) ? block : nullptr;
}

// Without the name of the instance. The dot stays, so that a member is no plain varying.
template <class Record>
std::string_view matchedName(const Record* record, const ztIO_BLOCK* block) {
    std::string_view name = sl::nameOf(record);
    if (!block || block->instanceNameLength <= 0) return name;
    const size_t dot = name.find('.');
    if (dot != name.npos) name.remove_prefix(dot);
    return name;
}

// Between two blocks the names of the instances need not agree, and either stage may have none.
bool areSameMember(std::string_view a, std::string_view b) {
    if (a.starts_with('.')) a.remove_prefix(1);
    if (b.starts_with('.')) b.remove_prefix(1);
    return a == b;
}

// One of a stored shader is 0, whatever it was.
bool areDifferentFields(const ztATTRIBUTE* input, const ztOUTPUT* output) {
    const int32_t a = input->fieldIndex, b = output->fieldIndex;
    return a > 0 && b > 0 && a != b;
}

// Whether the input reads the output. It is a failure when it does and the two are declared
// differently.
//
//     locations      equal   different   only one has one   none
//     same name      match   no match    failure            match
//     other name     match   no match    no match           no match
ztSTATUS _ztMatchPipelineVarying(const ztSHADER* producer, const ztOUTPUT* output,
                                 const ztSHADER* consumer, const ztATTRIBUTE* input) {
    if ((input->ioBlockIndex == -1) != (output->ioBlockIndex == -1)) return kNoMatch;
    const bool hasLocation = input->location != -1;
    const bool hasName = ztLINKTREE_IsSameVarying(producer, output, consumer, input);
    if (!hasName && !hasLocation) return kNoMatch;
    if (hasName && hasLocation != (output->location != -1)) return ztSTATUS_INTERFACE_MISMATCH;
    if (input->location != output->location) return kNoMatch;
    const bool hasPrecisions = sl::languageOf(consumer) != ztLANGUAGE_GL;
    if (input->type != output->type || (hasPrecisions && input->precision != output->precision) ||
        input->arrayLength != output->arrayLength || areDifferentFields(input, output) ||
        !input->isArray != !(output->flags & ztOUTPUT_FLAG_ARRAY) ||
        !ztLINKTREE_AreInterpolatedAlike(output, consumer, input))
        return ztSTATUS_INTERFACE_MISMATCH;
    if (hasLocation) return kMatch;
    // The variables behind the two, if they have any: their names must agree as well.
    const ztVARIABLE* a = variablesOf(producer).at(output->linkHalf);
    const ztVARIABLE* b = variablesOf(consumer).at(input->linkHalf);
    return (a && b ? haveOneName(a, b) : !a && !b) ? kMatch : ztSTATUS_INTERFACE_MISMATCH;
}

ztSTATUS refuseVarying(const ztSHADER* producer, const ztOUTPUT* output, const ztSHADER* consumer,
                       const ztATTRIBUTE* input) {
    const char *first = sl::stageName(producer), *second = sl::stageName(consumer);
    if (!output)
        return TZC_REFUSE(ztSTATUS_INTERFACE_MISMATCH,
                          "the %s stage reads '%s', which is no output of the %s stage", second,
                          input->name, first);
    if (!input)
        return TZC_REFUSE(ztSTATUS_INTERFACE_MISMATCH,
                          "the %s stage does not read '%s' of the %s stage", second, output->name,
                          first);
    if ((input->location == -1) != (output->location == -1))
        return TZC_REFUSE(ztSTATUS_INTERFACE_MISMATCH,
                          "'%s' has a location in the %s stage alone: see "
                          "ztSHADER_AddOutputWithLocation and ztSHADER_AddAttributeWithLocation",
                          input->name, input->location == -1 ? first : second);
    return TZC_REFUSE(ztSTATUS_INTERFACE_MISMATCH,
                      "the %s and the %s stage declare '%s' differently", first, second,
                      input->name);
}

ztSTATUS validateIoBlocks(const ztSHADER* producer, const ztSHADER* consumer) {
    for (const ztIO_BLOCK* input : ioBlocksOf(consumer)) {
        if (input->blockNameLength < 0 || input->description.isOutput) continue;
        const ztIO_BLOCK* output = ioBlocksOf(producer).find([&](const ztIO_BLOCK* block) {
            return block->description.isOutput && block->blockNameLength >= 0 &&
                   sl::blockNameOf(block) == sl::blockNameOf(input);
        });
        if (!output || output->description.isArray != input->description.isArray ||
            output->description.arrayLength != input->description.arrayLength)
            return TZC_REFUSE(ztSTATUS_INTERFACE_MISMATCH,
                              "the %s stage has no output block like the input block '%s'",
                              sl::stageName(producer), input->names);
    }
    return ztSTATUS_OK;
}

// Where nothing is wrong this gives kMatch, or kNoMatch if there was no input to compare.
ztSTATUS _ztValidatePipelineStagePair(const ztSHADER* producer, const ztSHADER* consumer) {
    sl::Scratch<bool> isRead;
    TZC_TRY(isRead.grow(producer->outputCount));
    ztSTATUS answer = kNoMatch;
    for (const ztATTRIBUTE* input : attributesOf(consumer)) {
        // Built-in are also the members of gl_in, and what the link of the stage has read in place
        // of #VaryingColor and its like.
        const std::string_view name = sl::nameOf(input);
        if (sl::isBuiltin(input) || name.starts_with("gl_in.") || name.starts_with('#')) continue;
        const ztOUTPUT* match = nullptr;
        for (const ztOUTPUT* output : outputsOf(producer)) {
            if (sl::isBuiltin(output)) continue;
            answer = _ztMatchPipelineVarying(producer, output, consumer, input);
            if (answer == kNoMatch) continue;
            match = output;
            break;
        }
        if (!match || failed(answer)) return refuseVarying(producer, match, consumer, input);
        isRead[match->index] = true;
    }
    // Programs that are linked apart must agree on the whole interface, also on what nobody needs.
    for (const ztOUTPUT* output : outputsOf(producer))
        if (!sl::isBuiltin(output) && !output->arrayIndex && !isRead[output->index])
            return refuseVarying(producer, output, consumer, /*input=*/nullptr);
    TZC_TRY(validateIoBlocks(producer, consumer));
    return answer;
}

template <class Record>
ztSTATUS refusePerVertex(const ztSHADER* shader, const Record* record) {
    return TZC_REFUSE(ztSTATUS_INTERFACE_MISMATCH,
                      "'%s' of the %s stage must be an array with an element for each vertex",
                      sl::shownName(record), sl::stageName(shader));
}

ztSTATUS refuseBlock(const ztSHADER* one, const ztSHADER* other, const char* name) {
    return TZC_REFUSE(ztSTATUS_STORAGE_BLOCK_MISMATCH,
                      "the %s and the %s stage declare the storage block '%s' differently",
                      sl::stageName(one), sl::stageName(other), name);
}

}  // namespace

ztSTATUS tzc::tree::findReadOutputs(const ztSHADER* producer, const ztSHADER* fragment,
                                    sl::Scratch<uint8_t>& masks) {
    sl::Scratch<uint8_t> ofInputs;
    TZC_TRY(ofInputs.grow(fragment->attributeCount));
    for (const ztSL_INSTRUCTION& inst : codeOf(fragment))
        for (const uint32_t which : {0, 1}) {
            const sl::Source source = sl::sourceOf(inst, which);
            if (source.kind == ztSL_KIND_ATTRIBUTE && source.number() < ofInputs.size())
                ofInputs[source.number()] |=
                    sl::componentsRead(source.swizzle, sl::positionsRead(inst));
        }
    TZC_TRY(masks.grow(producer->outputCount));
    for (const ztOUTPUT* output : outputsOf(producer)) {
        uint8_t& mask = masks[output->index];
        if (output->arrayIndex) {
            mask = masks[output->index - output->arrayIndex];
            continue;
        }
        for (const ztATTRIBUTE* input : attributesOf(fragment))
            if (ztLINKTREE_IsSameVarying(producer, output, fragment, input) ||
                (input->location != -1 && input->location == output->location))
                mask |= ofInputs[input->index];
        // An index may lead from one member of a block to the next.
        if (sl::isBuiltin(output) || output->ioBlockIndex != -1) mask = ztSL_ENABLE_XYZW;
    }
    return ztSTATUS_OK;
}

ztSTATUS ztLINKTREE_CheckTessellationIo(const ztSHADER* shader) {
    if (shader->type < ztSHADER_TYPE_TCS || shader->type > ztSHADER_TYPE_GEOMETRY)
        return ztSTATUS_OK;
    for (const ztATTRIBUTE* attribute : attributesOf(shader))
        if (attribute->flags & ztATTRIBUTE_FLAG_NOT_PER_VERTEX)
            return refusePerVertex(shader, attribute);
    for (const ztOUTPUT* output : outputsOf(shader))
        if (shader->type == ztSHADER_TYPE_TCS && (output->flags & ztOUTPUT_FLAG_NOT_PER_VERTEX))
            return refusePerVertex(shader, output);
    return ztSTATUS_OK;
}

bool ztLINKTREE_IsSameVarying(const ztSHADER* producer, const ztOUTPUT* output,
                              const ztSHADER* consumer, const ztATTRIBUTE* input) {
    if (sl::isBuiltin(output) || sl::isBuiltin(input))
        return sl::builtinIdOf(output) == sl::builtinIdOf(input);
    const ztIO_BLOCK* from = ioBlocksOf(producer).at(output->ioBlockIndex);
    const ztIO_BLOCK* to = ioBlocksOf(consumer).at(input->ioBlockIndex);
    const std::string_view a = matchedName(output, from), b = matchedName(input, to);
    return from && to ? areSameMember(a, b) && sl::blockNameOf(from) == sl::blockNameOf(to)
                      : a == b;
}

bool ztLINKTREE_AreInterpolatedAlike(const ztOUTPUT* output, const ztSHADER* consumer,
                                     const ztATTRIBUTE* input) {
    return output->shaderMode == input->shaderMode ||
           tree::isDesktopSince(consumer, ztCOMPILER_VERSION(4, 4));
}

ztSTATUS ztLINKTREE_LinkStorageBlocks(const ztSHADER* one, const ztSHADER* other) {
    for (ztSTORAGE_BLOCK* a : storageBlocksOf(one))
        for (ztSTORAGE_BLOCK* b : storageBlocksOf(other))
            if (haveOneName(a, b) && !linkBlocks(one, a, other, b))
                return refuseBlock(one, other, a->name);
    // A global name cannot stand for members of two blocks.
    for (const ztVARIABLE* a : variablesOf(one)) {
        const ztSTORAGE_BLOCK* block = openBlockOf(one, a);
        if (!block) continue;
        for (const ztVARIABLE* b : variablesOf(other)) {
            const ztSTORAGE_BLOCK* otherBlock = openBlockOf(other, b);
            if (otherBlock && haveOneName(a, b) && !haveOneName(block, otherBlock))
                return refuseBlock(one, other, block->name);
        }
    }
    return ztSTATUS_OK;
}

ztSTATUS ztValidateProgramPipeline(int32_t count, ztSHADER** shaders) {
    if (count > 0 && !shaders)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "the list of %d shaders is null", count);
    const Members<ztSHADER> stages(shaders, std::max(count, 0));
    for (const ztSHADER* shader : stages) TZC_TRY(checkNotDestroyed(shader));
    const ztSHADER* producer = nullptr;
    ztSTATUS answer = ztSTATUS_OK;
    for (const uint32_t type : {ztSHADER_TYPE_VERTEX, ztSHADER_TYPE_TCS, ztSHADER_TYPE_TES,
                                ztSHADER_TYPE_GEOMETRY, ztSHADER_TYPE_FRAGMENT}) {
        for (const ztSHADER* consumer : stages) {
            if (consumer->type != type) continue;
            if (producer) TZC_TRY(answer = _ztValidatePipelineStagePair(producer, consumer));
            producer = consumer;
        }
    }
    return answer;
}
