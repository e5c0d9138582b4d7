// The records of an object are taken in their order: one that the shader has too, its twin, becomes
// that, and any other is copied. Then the common temps, which belong to no function, follow their
// records, and those without a record get new numbers.
#include "legacy/shader/merge/interface.h"

#include <utility>

#include "legacy/shader/code/calls.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/shader.h"
#include "legacy/shader/temps.h"

namespace tzc::sl {

namespace {

constexpr uint32_t kInheritedFlags = ztSHADER_FLAG_VERTEX_ID | ztSHADER_FLAG_INSTANCE_ID |
                                     ztSHADER_FLAG_NEEDS_BUILTINS | ztSHADER_FLAG_NEEDS_CENTROID |
                                     ztSHADER_FLAG_SHARED_IN_GLOBAL_MEMORY;

// Indexed by position in the object: the position in the shader, and whether the record there is a
// copy.
struct Place {
    int16_t position;
    bool isKnown, isNew;
};

class Places {
  public:
    ztSTATUS grow(uint32_t count) { return places_.grow(count); }
    uint32_t size() const { return places_.size(); }
    Place& operator[](uint32_t position) const { return places_[position]; }
    // -1 for none.
    int16_t of(int32_t position) const {
        const bool isKnown =
            static_cast<uint32_t>(position) < places_.size() && places_[position].isKnown;
        return isKnown ? places_[position].position : -1;
    }

  private:
    Scratch<Place> places_;
};

ztSTATUS complain(const char* what, const char* name) {
    ztoOS_Print("ERROR: %s %s is declared in two ways\n", what, name);
    return ztSTATUS_INVALID_DATA;
}

const ztSTORAGE_BLOCK* sharedBlockOf(const ztSHADER* shader) {
    return storageBlocksOf(shader).find([](const ztSTORAGE_BLOCK* block) {
        return block->blockFlags & ztBLOCK_FLAG_SHARED_VARIABLES;
    });
}

bool readsAddress(const Source& source, const ztSTORAGE_BLOCK* block) {
    return source.isUniform() && source.number() == static_cast<uint32_t>(block->uniformIndex);
}
bool takesAddress(const ztSL_INSTRUCTION& inst, const ztSTORAGE_BLOCK* block) {
    return inst.opcode == ztSL_MOV && readsAddress(sourceOf(inst, 0), block);
}

// Front ends for older chips give an output without a location the number of its record.
bool isNumbered(const ztSHADER* shader, const ztOUTPUT* output) {
    return output->location == output->index && ztSHADER_GetOutputDefaultLocation(shader) != -1;
}

// An array that is declared without a size has in each object the one that this needs.
bool isLonger(const ztVARIABLE* one, const ztVARIABLE* other) {
    return one->category == ztVARIABLE_NORMAL && one->type == other->type &&
           one->arrayDimCount == 1 && other->arrayDimCount == 1 &&
           one->arrayLength > other->arrayLength;
}
// Of the first elements. Members of a block are paired by their order, and stay as they are.
bool isLonger(const ztOUTPUT* one, const ztOUTPUT* other) {
    return !one->arrayIndex && !other->arrayIndex && one->declaredType == other->declaredType &&
           one->flags & other->flags & ztOUTPUT_FLAG_ARRAY && other->ioBlockIndex == -1 &&
           one->arrayLength > other->arrayLength;
}

// Moves some temps in a row, with the code and the records that name them.
ztSTATUS moveTemps(ztSHADER* shader, uint32_t first, uint32_t count, uint32_t to) {
    const auto moved = [&](uint32_t temp) {
        return temp - first < count ? temp - first + to : temp;
    };
    for (ztOUTPUT* output : outputsOf(shader)) output->tempIndex = moved(output->tempIndex);
    for (ztVARIABLE* variable : variablesOf(shader))
        if (hasTemps(variable)) variable->tempIndex = moved(variable->tempIndex);
    for (ztSL_INSTRUCTION& inst : codeOf(shader))
        TZC_TRY(renumberTemps(inst, [&](const TempUse& use) { return moved(use.temp); }));
    return ztSTATUS_OK;
}

// The elements of an output have their records in a row, and their temps. So a longer array begins
// anew behind all others.
ztSTATUS lengthenOutput(ztSHADER* shader, uint32_t start, uint32_t length) {
    const ztOUTPUT* array = shader->outputs[start];
    const uint32_t oldLength = array->arrayLength, rows = std::max(typeInfoOf(array).rows, 1u);
    const uint32_t temps = ztSHADER_NewTempRegs(shader, length * rows, array->type);
    // The first element comes last, for the others may name its temp.
    for (uint32_t element = oldLength; element-- > 0;)
        TZC_TRY(moveTemps(shader, firstTempOf(shader, shader->outputs[start + element]), rows,
                          temps + element * rows));
    TZC_TRY(makeRoom(shader->outputs, shader->outputArraySize, shader->outputCount, length));
    const uint32_t newStart = shader->outputCount;
    const int32_t location = isNumbered(shader, array) ? newStart : array->location;
    TZC_TRY(ztSHADER_AddOutputLocations(shader, location, length));
    for (uint32_t element = 0; element < length; ++element) {
        ztOUTPUT* output;
        if (element < oldLength)
            output = std::exchange(shader->outputs[start + element], nullptr);
        else
            TZC_TRY(cloneRecord(shader->outputs[newStart], &output));
        output->index = newStart + element;
        output->arrayIndex = element;
        output->arrayLength = length;
        output->tempIndex = temps + element * rows;
        if (location != -1) output->location = location + element;
        shader->outputs[shader->outputCount++] = output;
    }
    for (ztSL_INSTRUCTION& inst : codeOf(shader)) {
        for (const uint32_t which : {0, 1}) {
            Source source = sourceOf(inst, which);
            const uint32_t element = source.number() - start;
            if (source.kind != ztSL_KIND_OUTPUT || element >= oldLength) continue;
            source.setNumber(newStart + element);
            setSource(inst, which, source);
        }
    }
    return ztSTATUS_OK;
}

// The shader's own may be longer, since lengthenArrays has seen to it that none of its is shorter.
bool areAlike(const ztVARIABLE* one, const ztVARIABLE* own) {
    return !hasTypeId(one) || isLonger(own, one) ||
           (one->type == own->type && one->arrayLength == own->arrayLength);
}

class Joiner {
  public:
    Joiner(ztSHADER* shader, const ztSHADER* object, ztLIB_LINK_MAP* map)
        : to_(shader), from_(object), map_(map) {}

    // Members ask where their block has gone, so the blocks come first. What these say of their
    // members is filled in last.
    ztSTATUS run() {
        TZC_TRY(findCommonTemps());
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
        if (movedVariable_) TZC_TRY(checkSharedAddress());
        numberCommonTemps();
        finishBlocks();
        to_->flags |= from_->flags & kInheritedFlags;
        to_->earlyFragTest |= from_->earlyFragTest;
        to_->usesLastFragData |= from_->usesLastFragData;
        to_->blendModeQualifier |= from_->blendModeQualifier;
        to_->disableEZ |= from_->disableEZ;
        return ztSTATUS_OK;
    }

  private:
    // One without code has its arguments alone.
    static uint32_t ownTempCount(const ztFUNCTION* function) {
        return function->codeLength ? function->tempCount : 0;
    }
    static bool isInFunction(const ztSHADER* shader, uint32_t temp) {
        return functionsOf(shader).find([&](const ztFUNCTION* function) {
            return temp - function->firstTemp < ownTempCount(function);
        });
    }

    ztSTATUS findCommonTemps() {
        TZC_TRY(isCommon_.grow(map_->tempCount));
        std::ranges::fill(isCommon_, true);
        for (const ztFUNCTION* function : functionsOf(from_))
            for (uint32_t i = 0; i < ownTempCount(function); ++i)
                if (function->firstTemp + i < isCommon_.size())
                    isCommon_[function->firstTemp + i] = false;
        return ztSTATUS_OK;
    }
    bool isCommon(uint32_t temp) const { return temp < isCommon_.size() && isCommon_[temp]; }

    void mapTemps(uint32_t theirs, uint32_t own, uint32_t count) {
        for (uint32_t i = 0; i < count && isCommon(theirs + i); ++i)
            map_->temps[theirs + i] = own + i;
    }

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
            places[block->index] = {static_cast<int16_t>(own ? own->index : count), true, !own};
            if (own) {
                own->blockFlags |= block->blockFlags;
                if (!own->bindingPoint) own->bindingPoint = block->bindingPoint;
                if (!placesVariables(block))
                    own->byteSize = std::max(own->byteSize, block->byteSize);
                continue;
            }
            TZC_TRY(makeRoom(all, size, count));
            TZC_TRY(cloneRecord(block, &all[count]));
            all[count]->index = static_cast<int16_t>(count);
            ++count;
        }
        return ztSTATUS_OK;
    }

    // ---- shared variables

    // Whether each object has put variables of its own into the block. One without records of its
    // variables is the same memory for all.
    static bool placesVariables(const auto*) { return false; }
    static bool placesVariables(const ztSTORAGE_BLOCK* block) {
        return block->blockFlags & ztBLOCK_FLAG_SHARED_VARIABLES &&
               block->description.firstMember != -1;
    }

    // Two objects may have different ones in their one block. Those that are new lie behind the
    // others, and the code that finds them from the block's address follows:
    //
    //     shader       a at 0, b at 16
    //     object       b at 0, c at 16              ADD t, address, 16      the address of c
    //     together     a at 0, b at 16, c at 32     ADD t, address, 32
    //
    // This places a variable, or a member where its parent has gone. checkSharedAddress() and
    // handOnSharedAddress() see to the code.
    void placeShared(const ztVARIABLE* variable, ztVARIABLE* copy) {
        constexpr int32_t kAlignment = 16;
        const Members<ztVARIABLE> theirs = variablesOf(from_);
        if (const ztVARIABLE* parent = variablesOf(to_).at(copy->parent)) {
            copy->memoryOffset += parent->memoryOffset - theirs.at(variable->parent)->memoryOffset;
            return;
        }
        // Siblings are taken to lie in their order, so each ends where the next one begins.
        const ztVARIABLE* next = theirs.at(variable->nextSibling);
        const ztSTORAGE_BLOCK* block = storageBlocksOf(from_).at(variable->ownerBlock);
        const int32_t end = next ? next->memoryOffset : static_cast<int32_t>(block->byteSize);
        ztSTORAGE_BLOCK* own = to_->storageBlocks[copy->ownerBlock];
        copy->memoryOffset = (static_cast<int32_t>(own->byteSize) + kAlignment - 1) & -kAlignment;
        own->byteSize = copy->memoryOffset + std::max(end - variable->memoryOffset, 0);
    }
    void appendMember(ztSTORAGE_BLOCK* block, ztVARIABLE* copy, int16_t position) {
        copy->firstChild = copy->nextSibling = copy->prevSibling = copy->parent = -1;
        int16_t& first = block->description.firstMember;
        for (const ztVARIABLE* member : Siblings(variablesOf(to_), first))
            copy->prevSibling = static_cast<int16_t>(member->index);
        if (first == -1) first = position;
        linkIntoTree(variablesOf(to_), copy, position);
    }
    // Code names no shared variable: it takes the address of their memory, and adds the offset of
    // one. Where one MOV takes it outside all functions, handOnSharedAddress() will correct the
    // offsets that are added there. Any other use of the address would go on to the old place, so
    // this refuses to move a variable if there is one.
    ztSTATUS checkSharedAddress() const {
        const ztSTORAGE_BLOCK* block = sharedBlockOf(from_);
        const std::span code = codeOf(from_);
        CodeOwners owners;
        TZC_TRY(owners.build(from_));
        uint32_t taken = 0;
        while (taken < code.size() && (owners.at(taken) || !takesAddress(code[taken], block)))
            ++taken;
        const uint32_t address = taken < code.size() ? code[taken].target.index : ztNO_TEMP;
        for (uint32_t index = 0; index < code.size(); ++index) {
            if (index == taken) continue;
            const Source offset = sourceOf(code[index], 1);
            const bool isOffset =
                code[index].opcode == ztSL_ADD && !owners.at(index) && offset.isConstant();
            bool isOtherUse =
                readsAddress(sourceOf(code[index], 0), block) || readsAddress(offset, block);
            for (const TempUse& use : tempsOf(code[index]))
                isOtherUse |= use.temp == address && use.isRead() && !isOffset;
            if (isOtherUse) return complain("shared variable", movedVariable_->name);
        }
        return ztSTATUS_OK;
    }

    template <class Block>
    void finishBlocks(Members<Block> blocks, Block** all, const Places& places,
                      const Places& members) {
        for (const Block* original : blocks) {
            if (!places[original->index].isNew) continue;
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
            if (!ioBlocks_[original->index].isNew) continue;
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
            if (!block->description.isOutput != !isOutput || ioBlocks_[block->index].isNew)
                continue;
            const Record* record = theirs.at(block->description.firstMember);
            const Record* twin =
                own.at(to_->ioBlocks[ioBlocks_.of(block->index)]->description.firstMember);
            for (; record && twin; record = theirs.at(record->memberLinks.next),
                                   twin = own.at(twin->memberLinks.next))
                places[record->index] = {static_cast<int16_t>(twin->index), true, false};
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
        pairMembers(theirs, attributesOf(to_), false, attributes_);
        for (const ztATTRIBUTE* attribute : theirs) {
            ztATTRIBUTE* own = attributesOf(to_).at(attributes_.of(attribute->index));
            const bool isNew =
                !own && !ztSHADER_FindAttributeByFullName(to_, from_, attribute, &own);
            if (isNew) {
                TZC_TRY(ztSHADER_CopyAttribute(to_, attribute, &own));
                TZC_TRY(ztSHADER_AddInputLocations(to_, own->location, 1));
            } else if (attribute->type != own->type) {
                return complain("input", attribute->name);
            }
            // An array without a size has that which its object needs.
            own->arrayLength = std::max(own->arrayLength, attribute->arrayLength);
            own->flags |= attribute->flags & ztATTRIBUTE_FLAG_STATICALLY_USED;
            attributes_[attribute->index] = {static_cast<int16_t>(own->index), true, isNew};
            map_->attributes[attribute->index] = own->index;
        }
        for (const ztATTRIBUTE* attribute : theirs)
            if (attributes_[attribute->index].isNew)
                finishVarying(to_->attributes[attributes_.of(attribute->index)], attributes_);
        return ztSTATUS_OK;
    }

    // Two objects may number their outputs alike. Returns how far the locations of the new one move
    // then.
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
        pairMembers(theirs, outputsOf(to_), true, outputs_);
        int32_t shift = 0;
        for (const ztOUTPUT* output : theirs) {
            ztOUTPUT* own = outputsOf(to_).at(outputs_.of(output->index));
            if (!own)
                own = outputsOf(to_).find([&](const ztOUTPUT* other) {
                    return other->arrayIndex == output->arrayIndex && haveOneName(other, output);
                });
            const bool isNew = !own;
            if (!output->arrayIndex) shift = isNew ? findShift(output) : 0;
            if (isNew) {
                TZC_TRY(makeRoom(to_->outputs, to_->outputArraySize, to_->outputCount));
                TZC_TRY(cloneRecord(output, &own));
                own->index = to_->outputCount;
                own->location += shift;
                to_->outputs[to_->outputCount++] = own;
                TZC_TRY(ztSHADER_AddOutputLocations(to_, own->location, 1));
            } else if (own->declaredType != output->declaredType || isLonger(output, own)) {
                return complain("output", output->name);
            } else if (own->tempIndex != ztNO_TEMP && output->tempIndex != ztNO_TEMP) {
                mapTemps(firstTempOf(from_, output), firstTempOf(to_, own),
                         typeInfo(output->type).rows);
            }
            own->flags |= output->flags & ztOUTPUT_FLAG_STATICALLY_USED;
            outputs_[output->index] = {static_cast<int16_t>(own->index), true, isNew};
            map_->outputs[output->index] = own->index;
        }
        for (const ztOUTPUT* output : theirs)
            if (outputs_[output->index].isNew)
                finishVarying(to_->outputs[outputs_.of(output->index)], outputs_);
        return ztSTATUS_OK;
    }

    // ---- uniforms and variables

    // Gives a copy the place in the shader's tree that its original has in the object's. The parent
    // and the earlier siblings are there: a record can only be added behind them (see canLink).
    template <class Record>
    static void hang(Members<Record> all, Record* copy, const Places& places, int16_t position) {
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
        Place& place = uniforms_[position];
        if (own) {
            if (hasTypeId(uniform) && uniform->type != own->type)
                return complain("uniform", uniform->name);
            lengthen(own, uniform->arrayLength);
            own->flags |= uniform->flags;
            if (own->location == -1) own->location = uniform->location;
            if (own->bindingPoint == -1) own->bindingPoint = uniform->bindingPoint;
            place = {static_cast<int16_t>(uniformPosition(to_, own->index)), true, false};
        } else {
            TZC_TRY(makeRoom(to_->uniforms, to_->uniformArraySize, to_->uniformCount));
            TZC_TRY(cloneRecord(uniform, &own));
            place = {static_cast<int16_t>(to_->uniformCount), true, true};
            own->index = to_->maxKernelFunctionArgs + to_->uniformCount;
            to_->uniforms[to_->uniformCount++] = own;
            own->blockIndex = block;
            own->addressChainNext = nullptr;
            if (isSampler(own)) numberSampler(own);
            hang(uniformsOf(to_), own, uniforms_, place.position);
        }
        map_->uniforms[uniform->index] = own->index;
        return ztSTATUS_OK;
    }

    // A counter may stand in front of its buffer.
    void finishCounters() {
        for (uint32_t i = 0; i < from_->uniformCount; ++i)
            if (uniforms_[i].isNew)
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

    // A variable becomes its twin, or is copied. One that is shared then lies behind those that the
    // shader's block has already.
    ztSTATUS joinVariable(uint32_t position) {
        const ztVARIABLE* variable = from_->variables[position];
        if (!variable) return ztSTATUS_OK;
        // The variables and arguments of a function are copied with it.
        const TempRange temps = tempRangeFrom(from_, variable, variable);
        const bool isArgument = hasTemps(variable) && variable->category != ztVARIABLE_NORMAL;
        if (isArgument || (temps.size() && !isCommon(temps.first))) return ztSTATUS_OK;
        const int16_t parent = variables_.of(variable->parent),
                      block = storageBlocks_.of(variable->ownerBlock);
        const bool isShared =
            block != -1 && placesVariables(storageBlocksOf(from_).at(variable->ownerBlock));
        Place& place = variables_[position];
        ztVARIABLE* own = findTwin(variable, parent, block);
        if (own) {
            if (!areAlike(variable, own)) return complain("variable", variable->name);
            place = {static_cast<int16_t>(own->index), true, false};
            if (isShared && variable->memoryOffset != own->memoryOffset) movedVariable_ = variable;
            if (hasTemps(variable))
                mapTemps(variable->tempIndex, own->tempIndex, registerCountOf(variable));
            return ztSTATUS_OK;
        }
        TZC_TRY(ztSHADER_CopyVariable(to_, variable, &place.position));
        place.isKnown = place.isNew = true;
        own = to_->variables[place.position];
        own->ownerBlock = block;
        const bool joinsOthers = isShared && !storageBlocks_[variable->ownerBlock].isNew;
        if (joinsOthers && parent == -1)
            appendMember(to_->storageBlocks[block], own, place.position);
        else
            hang(variablesOf(to_), own, variables_, place.position);
        if (joinsOthers) {
            placeShared(variable, own);
            movedVariable_ = variable;
        }
        return ztSTATUS_OK;
    }

    // ---- temps

    void numberCommonTemps() {
        for (uint32_t temp = 0; temp < isCommon_.size(); ++temp)
            if (isCommon_[temp] && map_->temps[temp] == ztNO_TEMP)
                map_->temps[temp] = ztSHADER_NewTempRegs(to_, 1, ztTYPE_FLOAT_X4);
        const auto follow = [&](uint32_t& temp) {
            if (isCommon(temp)) temp = map_->temps[temp];
        };
        for (const ztOUTPUT* output : outputsOf(from_))
            if (outputs_[output->index].isNew)
                follow(to_->outputs[outputs_.of(output->index)]->tempIndex);
        for (uint32_t i = 0; i < from_->variableCount; ++i)
            if (variables_[i].isNew && hasTemps(from_->variables[i]))
                follow(to_->variables[variables_.of(i)]->tempIndex);
    }

    ztSHADER* to_;
    const ztSHADER* from_;
    ztLIB_LINK_MAP* map_;
    Scratch<bool> isCommon_;  // by temp of the object: it belongs to no function
    Places ioBlocks_, uniformBlocks_, storageBlocks_, attributes_, outputs_, uniforms_, variables_;
    const ztVARIABLE* movedVariable_ = nullptr;  // a shared one that lies elsewhere than it did
};

}  // namespace

ztSTATUS lengthenArrays(ztSHADER* shader, const ztSHADER* object) {
    for (ztVARIABLE* own : variablesOf(shader)) {
        const ztVARIABLE* twin = variablesOf(object).find([&](const ztVARIABLE* other) {
            return isGlobal(own) && isGlobal(other) && haveOneName(own, other) &&
                   isLonger(other, own);
        });
        if (!twin) continue;
        const uint32_t oldCount = registerCountOf(own);
        own->arrayLength = own->arrayLengths[0] = twin->arrayLength;
        const uint32_t temps = ztSHADER_NewTempRegs(shader, registerCountOf(own), own->type);
        TZC_TRY(moveTemps(shader, own->tempIndex, oldCount, temps));
    }
    for (uint32_t i = 0, count = shader->outputCount; i < count; ++i) {
        const ztOUTPUT* own = shader->outputs[i];
        const ztOUTPUT* twin = !own ? nullptr : outputsOf(object).find([&](const ztOUTPUT* other) {
            return haveOneName(own, other) && isLonger(other, own);
        });
        if (twin) TZC_TRY(lengthenOutput(shader, i, twin->arrayLength));
    }
    return ztSTATUS_OK;
}

ztSTATUS joinInterface(ztSHADER* shader, const ztSHADER* object, ztLIB_LINK_MAP* map) {
    return Joiner(shader, object, map).run();
}

void handOnSharedAddress(ztSHADER* shader, const ztSHADER* object,
                         std::span<ztSL_INSTRUCTION> initializers) {
    const ztSTORAGE_BLOCK *shared = sharedBlockOf(shader), *theirs = sharedBlockOf(object);
    if (!shared || !theirs) return;
    // An offset may also lead into a variable.
    const auto placeOf = [&](uint32_t offset) {
        const ztVARIABLE* holder = nullptr;
        for (const ztVARIABLE* variable :
             Siblings(variablesOf(object), theirs->description.firstMember))
            if (static_cast<uint32_t>(variable->memoryOffset) <= offset &&
                (!holder || holder->memoryOffset < variable->memoryOffset))
                holder = variable;
        const ztVARIABLE* twin = !holder ? nullptr : variablesOf(shader).find([&](auto* other) {
            return other->ownerBlock == shared->index && other->parent == -1 &&
                   nameOf(other) == nameOf(holder);
        });
        return twin ? offset + twin->memoryOffset - holder->memoryOffset : offset;
    };
    const auto takes = [&](const ztSL_INSTRUCTION& inst) { return takesAddress(inst, shared); };
    const auto first = std::ranges::find_if(initializers, takes);
    if (first == initializers.end()) return;
    const Source address = targetOf(*first).read();
    for (ztSL_INSTRUCTION& inst : initializers) {
        const Source source = sourceOf(inst, 0), offset = sourceOf(inst, 1);
        if (inst.opcode == ztSL_ADD && source.isTemp() && source.number() == address.number() &&
            offset.isConstant())
            setSource(inst, 1, constant(placeOf(offset.bits())));
    }
    const auto end = codeOf(shader).end();
    const auto next = std::find_if(initializers.end(), end, takes);
    if (next != end) setSource(*next, 0, address);
}

}  // namespace tzc::sl
