// The records of an object are taken in their order. One that the shader has too, its twin, becomes
// that, and any other is copied:
//
//     object                  shader
//     0  uniform tint         3  uniform tint       its twin
//     1  uniform light        8  uniform light      a copy, behind all others
//     0  variable sum = t2    5  variable sum = t7  its twin, so t2 becomes t7
//
// Three things say what has become of the object's numbers:
//
//     Places            the position of a record    links between records: parents, members, blocks
//     map->uniforms     the number of a uniform     code, and the `uniformIndex` of a block
//     map->temps        a temp                      code, and `tempIndex`
//
// A uniform's number is its `index`, and not its position. For all other records both are the same.
//
// A copied record has such numbers too. Each is translated as soon as what it names is there:
//
//     copy of     at once                  behind its kind      at the end of all
//     block       position                                      members, neighbours, uniform
//     input       position                 block, neighbours
//     output      position, location       block, neighbours    temp
//     uniform     number, block, tree      counter buffer
//     variable    position, block, tree                         temp
//
// The tree is that of parents and siblings.
#include "legacy/shader/merge/interface.h"

#include <utility>

#include "legacy/shader/members/records.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/merge/array_lengths.h"
#include "legacy/shader/merge/common_temps.h"
#include "legacy/shader/merge/shared_variables.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/shader.h"
#include "legacy/shader/temps.h"

namespace tzc::sl {

namespace {

constexpr uint32_t kInheritedFlags = ztSHADER_FLAG_VERTEX_ID | ztSHADER_FLAG_INSTANCE_ID |
                                     ztSHADER_FLAG_NEEDS_BUILTINS | ztSHADER_FLAG_NEEDS_CENTROID |
                                     ztSHADER_FLAG_SHARED_IN_GLOBAL_MEMORY;

// What the object's records of one kind have become, by their positions.
class Places {
  public:
    ztSTATUS grow(uint32_t count) { return places_.grow(count); }
    uint32_t size() const { return places_.size(); }

    void setTwin(uint32_t theirs, uint32_t own) { places_[theirs] = {int16_t(own), Kind::Twin}; }
    void setCopy(uint32_t theirs, uint32_t own) { places_[theirs] = {int16_t(own), Kind::Copy}; }

    bool isCopied(uint32_t theirs) const { return places_[theirs].kind == Kind::Copy; }
    // The position in the shader. -1 stands for no record on both sides.
    int16_t of(int32_t theirs) const {
        const bool isKnown =
            static_cast<uint32_t>(theirs) < places_.size() && places_[theirs].kind != Kind::None;
        return isKnown ? places_[theirs].position : -1;
    }

  private:
    enum class Kind : uint8_t {
        None,
        Twin,
        Copy
    };
    struct Place {
        int16_t position;
        Kind kind;
    };
    Scratch<Place> places_;
};

ztSTATUS complain(const char* what, const char* name) {
    ztoOS_Print("ERROR: %s %s is declared in two ways\n", what, name);
    return ztSTATUS_INVALID_DATA;
}

// What main's object says of it counts.
void warnOfOther(const char* quality, const char* what, const char* name) {
    TZC_WARN(ztSTATUS_INVALID_DATA, "two objects of a shader give the %s '%s' another %s", what,
             name, quality);
}

// The shader's own may be longer, since lengthenArrays has seen to it that none of its is shorter.
bool areAlike(const ztVARIABLE* one, const ztVARIABLE* own) {
    return !hasTypeId(one) || isLonger(own, one) ||
           (one->type == own->type && one->arrayLength == own->arrayLength);
}

class Joiner {
  public:
    Joiner(ztSHADER* shader, const ztSHADER* object, ztLIB_LINK_MAP* map)
        : to_(shader), from_(object), map_(map), commonTemps_(map) {}

    // Members ask where their block has gone, so the blocks come first. What these say of their
    // members is filled in last.
    ztSTATUS run() {
        TZC_TRY(commonTemps_.find(from_));
        TZC_TRY(joinBlocks(ioBlocksOf(from_), to_->ioBlocks, to_->ioBlockArraySize,
                           to_->ioBlockCount, ioBlocks_));
        TZC_TRY(joinBlocks(uniformBlocksOf(from_), to_->uniformBlocks, to_->uniformBlockArraySize,
                           to_->uniformBlockCount, uniformBlocks_));
        TZC_TRY(joinBlocks(storageBlocksOf(from_), to_->storageBlocks, to_->storageBlockArraySize,
                           to_->storageBlockCount, storageBlocks_));
        TZC_TRY(joinAttributes());
        TZC_TRY(joinOutputs());
        TZC_TRY(uniforms_.grow(from_->uniformCount));
        for (uint32_t i = 0; i < from_->uniformCount; ++i) TZC_TRY(joinUniform(i));
        finishCounters();
        TZC_TRY(variables_.grow(from_->variableCount));
        for (uint32_t i = 0; i < from_->variableCount; ++i) TZC_TRY(joinVariable(i));
        TZC_TRY(checkMovedVariable());
        finishTemps();
        finishBlocks();
        to_->flags |= from_->flags & kInheritedFlags;
        to_->earlyFragTest |= from_->earlyFragTest;
        to_->usesLastFragData |= from_->usesLastFragData;
        to_->blendModeQualifier |= from_->blendModeQualifier;
        to_->disableEZ |= from_->disableEZ;
        return ztSTATUS_OK;
    }

  private:
    // ---- blocks

    static bool areOneBlock(const ztIO_BLOCK* one, const ztIO_BLOCK* other) {
        return one->blockNameLength == other->blockNameLength &&
               blockNameOf(one) == blockNameOf(other) &&
               !one->description.isOutput == !other->description.isOutput;
    }
    template <class Block>
    static bool areOneBlock(const Block* one, const Block* other) {
        return nameOf(one) == nameOf(other);
    }

    template <class Block>
    ztSTATUS joinBlocks(Members<Block> blocks, Block**& all, uint32_t& size, uint32_t& count,
                        Places& places) {
        for (const Block* block : blocks) {
            TZC_TRY(places.grow(block->index + 1 - places.size()));
            Block* own = Members<Block>(all, count).find([&](const Block* other) {
                return areOneBlock(block, other);
            });
            if (own) {
                places.setTwin(block->index, own->index);
                own->blockFlags |= block->blockFlags;
                if (!own->bindingPoint) own->bindingPoint = block->bindingPoint;
                if constexpr (requires { block->name; })
                    if (block->bindingPoint && block->bindingPoint != own->bindingPoint)
                        warnOfOther("binding", "block", block->name);
                if (!placesVariables(block))
                    own->byteSize = std::max(own->byteSize, block->byteSize);
                continue;
            }
            places.setCopy(block->index, count);
            TZC_TRY(makeRoom(all, size, count));
            TZC_TRY(cloneRecord(block, &all[count]));
            all[count]->index = static_cast<int16_t>(count);
            ++count;
        }
        return ztSTATUS_OK;
    }

    template <class Block>
    void finishBlocks(Members<Block> blocks, Block** all, const Places& places,
                      const Places& members) {
        for (const Block* original : blocks) {
            if (!places.isCopied(original->index)) continue;
            Block* block = all[places.of(original->index)];
            ztDESCRIPTION& description = block->description;
            description.firstMember = members.of(description.firstMember);
            description.nextBlock = places.of(description.nextBlock);
            description.prevBlock = places.of(description.prevBlock);
            if constexpr (requires { block->uniformIndex; })
                block->uniformIndex = map_->uniforms[block->uniformIndex];
        }
    }

    void finishBlocks() {
        finishBlocks(uniformBlocksOf(from_), to_->uniformBlocks, uniformBlocks_, uniforms_);
        finishBlocks(storageBlocksOf(from_), to_->storageBlocks, storageBlocks_, variables_);
        for (int32_t ztSHADER::*index : {&ztSHADER::defaultUboIndex, &ztSHADER::constantUboIndex})
            if (to_->*index == -1) to_->*index = uniformBlocks_.of(from_->*index);
        for (const ztIO_BLOCK* original : ioBlocksOf(from_)) {
            if (!ioBlocks_.isCopied(original->index)) continue;
            ztDESCRIPTION& description = to_->ioBlocks[ioBlocks_.of(original->index)]->description;
            const Places& members = description.isOutput ? outputs_ : attributes_;
            description.firstMember = members.of(description.firstMember);
            description.nextBlock = ioBlocks_.of(description.nextBlock);
            description.prevBlock = ioBlocks_.of(description.prevBlock);
        }
    }

    // ---- inputs and outputs

    // The instance of a block may have another name, so its members go by their order.
    template <class Record>
    void pairMembers(Members<Record> theirs, Members<Record> own, bool isOutput, Places& places) {
        for (const ztIO_BLOCK* block : ioBlocksOf(from_)) {
            if (!block->description.isOutput != !isOutput || ioBlocks_.isCopied(block->index))
                continue;
            const Record* record = theirs.at(block->description.firstMember);
            const Record* twin =
                own.at(to_->ioBlocks[ioBlocks_.of(block->index)]->description.firstMember);
            for (; record && twin; record = theirs.at(record->memberLinks.next),
                                   twin = own.at(twin->memberLinks.next))
                places.setTwin(record->index, twin->index);
        }
    }

    template <class Record>
    void finishVarying(Record* copy, const Places& places) {
        copy->ioBlockIndex = ioBlocks_.of(copy->ioBlockIndex);
        copy->memberLinks = {places.of(copy->memberLinks.next),
                             places.of(copy->memberLinks.previous)};
        copy->linkHalf = -1;
    }

    ztSTATUS joinAttributes() {
        const Members<ztATTRIBUTE> theirs = attributesOf(from_);
        TZC_TRY(attributes_.grow(from_->attributeCount));
        TZC_TRY(allocate(from_->attributeCount, &map_->attributes));
        pairMembers(theirs, attributesOf(to_), /*isOutput=*/false, attributes_);
        for (const ztATTRIBUTE* attribute : theirs) TZC_TRY(joinAttribute(attribute));
        for (const ztATTRIBUTE* attribute : theirs)
            if (attributes_.isCopied(attribute->index))
                finishVarying(to_->attributes[attributes_.of(attribute->index)], attributes_);
        return ztSTATUS_OK;
    }

    ztSTATUS joinAttribute(const ztATTRIBUTE* attribute) {
        ztATTRIBUTE* own = attributesOf(to_).at(attributes_.of(attribute->index));
        if (own || ztSHADER_FindAttributeByFullName(to_, from_, attribute, &own)) {
            if (attribute->type != own->type) return complain("input", attribute->name);
            if (attribute->shaderMode != own->shaderMode)
                warnOfOther("interpolation", "input", shownName(attribute));
            attributes_.setTwin(attribute->index, own->index);
        } else {
            TZC_TRY(ztSHADER_CopyAttribute(to_, attribute, &own));
            TZC_TRY(ztSHADER_AddInputLocations(to_, own->location, 1));
            attributes_.setCopy(attribute->index, own->index);
        }
        // An array without a size has that which its object needs.
        own->arrayLength = std::max(own->arrayLength, attribute->arrayLength);
        own->flags |= attribute->flags & ztATTRIBUTE_FLAG_STATICALLY_USED;
        map_->attributes[attribute->index] = own->index;
        return ztSTATUS_OK;
    }

    // Two objects may give different outputs one location, since each numbers its own. Then the new
    // output moves behind all others. Returns by how much.
    int32_t findShift(const ztOUTPUT* output) const {
        if (!isNumbered(to_, output)) return 0;
        int64_t end = 0;
        bool isTaken = false;
        for (const ztOUTPUT* other : outputsOf(to_)) {
            const int64_t distance = int64_t{other->location} - output->location;
            isTaken |= !sl::isBuiltin(other) && distance >= 0 && distance < output->arrayLength;
            end = std::max(end, distance + 1);
        }
        return isTaken ? static_cast<int32_t>(end) : 0;
    }

    ztSTATUS joinOutputs() {
        const Members<ztOUTPUT> theirs = outputsOf(from_);
        TZC_TRY(outputs_.grow(from_->outputCount));
        TZC_TRY(allocate(from_->outputCount, &map_->outputs));
        pairMembers(theirs, outputsOf(to_), /*isOutput=*/true, outputs_);
        int32_t shift = 0;
        for (const ztOUTPUT* output : theirs) {
            ztOUTPUT* own = findTwin(output);
            // An array has a record for each element, and they all move as far as the first.
            if (!output->arrayIndex) shift = own ? 0 : findShift(output);
            TZC_TRY(own ? joinTwin(output, own) : copyOutput(output, shift, &own));
            own->flags |= output->flags & ztOUTPUT_FLAG_STATICALLY_USED;
            map_->outputs[output->index] = own->index;
        }
        for (const ztOUTPUT* output : theirs)
            if (outputs_.isCopied(output->index))
                finishVarying(to_->outputs[outputs_.of(output->index)], outputs_);
        return ztSTATUS_OK;
    }

    ztOUTPUT* findTwin(const ztOUTPUT* output) const {
        if (ztOUTPUT* paired = outputsOf(to_).at(outputs_.of(output->index))) return paired;
        return outputsOf(to_).find([&](const ztOUTPUT* other) {
            return other->arrayIndex == output->arrayIndex && haveOneName(other, output);
        });
    }

    ztSTATUS joinTwin(const ztOUTPUT* output, ztOUTPUT* own) {
        if (own->declaredType != output->declaredType || isLonger(output, own))
            return complain("output", output->name);
        const auto isPlaced = [](const ztSHADER* shader, const ztOUTPUT* output) {
            return output->location != -1 && !output->arrayIndex && !isNumbered(shader, output);
        };
        if (isPlaced(from_, output) && isPlaced(to_, own) && output->location != own->location)
            warnOfOther("location", "output", shownName(output));
        if (own->tempIndex != ztNO_TEMP && output->tempIndex != ztNO_TEMP)
            commonTemps_.join(firstTempOf(from_, output), firstTempOf(to_, own),
                              typeInfo(output->type).rows);
        outputs_.setTwin(output->index, own->index);
        return ztSTATUS_OK;
    }

    ztSTATUS copyOutput(const ztOUTPUT* output, int32_t shift, ztOUTPUT** out) {
        TZC_TRY(makeRoom(to_->outputs, to_->outputArraySize, to_->outputCount));
        TZC_TRY(cloneRecord(output, out));
        ztOUTPUT* copy = *out;
        copy->index = to_->outputCount;
        copy->location += shift;
        to_->outputs[to_->outputCount++] = copy;
        outputs_.setCopy(output->index, copy->index);
        return ztSHADER_AddOutputLocations(to_, copy->location, 1);
    }

    // ---- uniforms and variables

    // Gives a copy the place in the shader's tree that its original has in the object's. The parent
    // and the earlier siblings are there: a record can only be added behind them (see canLink).
    template <class Record>
    static void putIntoTree(Members<Record> all, Record* copy, const Places& places,
                            int16_t position) {
        copy->firstChild = copy->nextSibling = -1;
        copy->parent = places.of(copy->parent);
        copy->prevSibling = places.of(copy->prevSibling);
        linkIntoTree(all, copy, position);
    }

    int16_t blockOf(const ztUNIFORM* uniform) const {
        return (standsForStorageBlock(uniform) ? storageBlocks_ : uniformBlocks_)
            .of(uniform->blockIndex);
    }

    // An array without a size has that which its object needs.
    void lengthen(ztUNIFORM* array, int32_t length) {
        if (array->arrayDimCount != 1 || length <= array->arrayLength) return;
        array->arrayLength = array->arrayLengths[0] = length;
        if (isSampler(array)) numberSampler(array);
    }

    void numberSampler(ztUNIFORM* sampler) {
        sampler->physical = static_cast<int32_t>(to_->samplerIndex);
        to_->samplerIndex += std::max(sampler->arrayLength, 1);
    }

    ztSTATUS joinUniform(uint32_t position) {
        const ztUNIFORM* uniform = from_->uniforms[position];
        // Constants are copied with the code that reads them.
        if (!uniform || isConstantVector(uniform)) return ztSTATUS_OK;
        const int16_t parent = uniforms_.of(uniform->parent), block = blockOf(uniform);
        ztUNIFORM* own = uniformsOf(to_).find([&](const ztUNIFORM* other) {
            return other->category == uniform->category && other->parent == parent &&
                   other->blockIndex == block && nameOf(other) == nameOf(uniform);
        });
        if (own) {
            TZC_TRY(joinTwin(uniform, own));
            uniforms_.setTwin(position, uniformPosition(to_, own->index));
        } else {
            uniforms_.setCopy(position, to_->uniformCount);
            TZC_TRY(copyUniform(uniform, block, &own));
        }
        map_->uniforms[uniform->index] = own->index;
        return ztSTATUS_OK;
    }

    // Whether the object's code finds there what it looks for. It reads a member of a block by its
    // place alone.
    static bool haveOnePlace(const ztUNIFORM* uniform, const ztUNIFORM* own) {
        return uniform->category == ztUNIFORM_BLOCK_MEMBER
                   ? uniform->offset == own->offset
                   : uniform->arrayLength <= std::max(own->arrayLength, 1);
    }

    ztSTATUS joinTwin(const ztUNIFORM* uniform, ztUNIFORM* own) {
        lengthen(own, uniform->arrayLength);
        if ((hasTypeId(uniform) && uniform->type != own->type) || !haveOnePlace(uniform, own))
            return complain("uniform", uniform->name);
        own->flags |= uniform->flags;
        const auto join = [&](int32_t& number, int32_t theirs, const char* quality) {
            if (number == -1) number = theirs;
            if (theirs != -1 && theirs != number) warnOfOther(quality, "uniform", uniform->name);
        };
        join(own->location, uniform->location, "location");
        join(own->bindingPoint, uniform->bindingPoint, "binding");
        return ztSTATUS_OK;
    }

    ztSTATUS copyUniform(const ztUNIFORM* uniform, int16_t block, ztUNIFORM** out) {
        TZC_TRY(makeRoom(to_->uniforms, to_->uniformArraySize, to_->uniformCount));
        TZC_TRY(cloneRecord(uniform, out));
        ztUNIFORM* copy = *out;
        const auto position = static_cast<int16_t>(to_->uniformCount);
        copy->index = to_->maxKernelFunctionArgs + to_->uniformCount;
        to_->uniforms[to_->uniformCount++] = copy;
        copy->blockIndex = block;
        copy->addressChainNext = nullptr;
        if (isSampler(copy)) numberSampler(copy);
        putIntoTree(uniformsOf(to_), copy, uniforms_, position);
        return ztSTATUS_OK;
    }

    // A counter may stand in front of its buffer.
    void finishCounters() {
        for (uint32_t i = 0; i < from_->uniformCount; ++i)
            if (uniforms_.isCopied(i))
                to_->uniforms[uniforms_.of(i)]->counterBuffer =
                    uniforms_.of(from_->uniforms[i]->counterBuffer);
    }

    // A static variable belongs to its object alone. One of the same name in the shader may be a
    // function's own.
    ztVARIABLE* findTwin(const ztVARIABLE* variable, int16_t parent, int16_t block) const {
        const auto isForAll = [](const ztVARIABLE* one) {
            return sl::isBuiltin(one) || isGlobal(one);
        };
        if (!isForAll(variable)) return nullptr;
        return variablesOf(to_).find([&](const ztVARIABLE* other) {
            return other->category == variable->category && other->parent == parent &&
                   other->ownerBlock == block && haveOneName(other, variable) && isForAll(other) &&
                   !(hasTemps(other) && isInFunction(to_, other->tempIndex));
        });
    }

    // What becomes of a variable of the object:
    //
    //     one of a function, or an argument     nothing here: it is copied with its function
    //     one that the shader has too           that one, its twin
    //     a new one in the block of shared      a copy behind the others there. Its offset changes,
    //     variables, which both have            and so does that of a twin that lies elsewhere
    //     any other                             a copy
    ztSTATUS joinVariable(uint32_t position) {
        const ztVARIABLE* variable = from_->variables[position];
        if (!variable) return ztSTATUS_OK;
        const TempRange temps = tempRangeFrom(from_, variable, variable);
        const bool isArgument = hasTemps(variable) && variable->category != ztVARIABLE_NORMAL;
        if (isArgument || (temps.size() && !commonTemps_.holds(temps.first))) return ztSTATUS_OK;
        const int16_t parent = variables_.of(variable->parent),
                      block = storageBlocks_.of(variable->ownerBlock);
        const bool isShared =
            block != -1 && placesVariables(storageBlocksOf(from_).at(variable->ownerBlock));
        ztVARIABLE* own = findTwin(variable, parent, block);
        return own ? joinTwin(variable, own, isShared)
                   : copyVariable(variable, parent, block, isShared);
    }

    ztSTATUS joinTwin(const ztVARIABLE* variable, ztVARIABLE* own, bool isShared) {
        const bool isMoved =
            variable->ownerBlock != -1 && variable->memoryOffset != own->memoryOffset;
        if (!areAlike(variable, own) || (isMoved && !isShared))
            return complain("variable", variable->name);
        variables_.setTwin(variable->index, own->index);
        if (isMoved) movedVariable_ = variable;
        if (hasTemps(variable))
            commonTemps_.join(variable->tempIndex, own->tempIndex, registerCountOf(variable));
        return ztSTATUS_OK;
    }

    ztSTATUS copyVariable(const ztVARIABLE* variable, int16_t parent, int16_t block,
                          bool isShared) {
        int16_t position;
        TZC_TRY(ztSHADER_CopyVariable(to_, variable, &position));
        variables_.setCopy(variable->index, position);
        ztVARIABLE* copy = to_->variables[position];
        copy->ownerBlock = block;
        const bool joinsOthers = isShared && !storageBlocks_.isCopied(variable->ownerBlock);
        if (joinsOthers && parent == -1)
            appendShared(to_, copy, position);
        else
            putIntoTree(variablesOf(to_), copy, variables_, position);
        if (joinsOthers) {
            placeShared(to_, from_, variable, copy);
            if (copy->memoryOffset != variable->memoryOffset) movedVariable_ = variable;
        }
        return ztSTATUS_OK;
    }

    // The code must follow a shared variable that has moved. Where it cannot, the message is the
    // same as for one that is declared in two ways.
    ztSTATUS checkMovedVariable() const {
        if (!movedVariable_) return ztSTATUS_OK;
        bool canFollow;
        TZC_TRY(canFollowShared(from_, &canFollow));
        return canFollow ? ztSTATUS_OK : complain("shared variable", movedVariable_->name);
    }

    // ---- temps

    void finishTemps() {
        commonTemps_.numberRest(to_);
        const auto finish = [&](uint32_t& temp) { temp = commonTemps_.follow(temp); };
        for (const ztOUTPUT* output : outputsOf(from_))
            if (outputs_.isCopied(output->index))
                finish(to_->outputs[outputs_.of(output->index)]->tempIndex);
        for (uint32_t i = 0; i < from_->variableCount; ++i)
            if (variables_.isCopied(i) && hasTemps(from_->variables[i]))
                finish(to_->variables[variables_.of(i)]->tempIndex);
    }

    ztSHADER* to_;
    const ztSHADER* from_;
    ztLIB_LINK_MAP* map_;
    CommonTemps commonTemps_;  // of the object
    Places ioBlocks_, uniformBlocks_, storageBlocks_, attributes_, outputs_, uniforms_, variables_;
    const ztVARIABLE* movedVariable_ = nullptr;  // a shared one with another offset here
};

}  // namespace

ztSTATUS joinInterface(ztSHADER* shader, const ztSHADER* object, ztLIB_LINK_MAP* map) {
    return Joiner(shader, object, map).run();
}

}  // namespace tzc::sl
