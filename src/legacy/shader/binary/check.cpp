// What must hold in a shader from a file before anybody follows its numbers: files come from
// applications and from shared folders.
//
// Records are only ever appended, so links to children and later siblings lead onward and those to
// parents and earlier ones lead back. That is asked for here, and so no walk can go round.
#include "legacy/shader/binary/image.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/shader.h"
#include "legacy/shader/temps.h"
#include "tzc/nur/intrinsics.h"

namespace tzc::sl {

namespace {

// The deepest level a record may have, with roots at depth 0: a record at depth 64 passes and its
// child at 65 is refused. The limit must stay well under 255, because checkTrees keeps depths in a
// uint8_t and adds 1 to them before it compares.
constexpr uint32_t kMostNesting = 64;

// A record that takes no registers may lie behind all temps.
bool isTempOrNone(uint32_t temp) {
    return temp <= kMostTemps || temp == ztNO_TEMP;
}

// The index word of a temp holds its number and two bits of offset, and is used as a whole.
bool isTempIndex(uint32_t index) {
    // Shifting the number out leaves the offset and whatever lies above it, so a bit set higher up
    // makes the result too large and the index is refused.
    return index >> ztSL_NUMBER_BITS <= ztSL_LOW_OFFSET_MASK;
}

// A length of zero or more belongs to a name in the record. A negative one is the id of a built-in
// name and has to be one that builtinOf knows.
bool isNameOrId(int32_t length) {
    return length >= 0 || builtinOf(length);
}

// For links whose direction does not matter, such as those from one kind of record to another.
// Only -1 means none, and a position whose slot is empty is refused like one outside.
template <class Record>
bool isNoneOrIn(Members<Record> all, int32_t position) {
    return position == -1 || all.at(position);
}

// The cast lets one comparison refuse negative places too: -1 becomes 4294967295, which is below
// no size. With a size of 0 nothing lies inside.
bool liesIn(uint32_t size, int32_t place) {
    return static_cast<uint32_t>(place) < size;
}

// Asks for a link to a strictly later record, so a record that names itself is refused. From
// position 3, a link to 5 holds if there is a record at 5, and links to 3 or 2 do not.
template <class Record>
bool leadsOn(Members<Record> all, int32_t from, int32_t link) {
    return link == -1 || (link > from && all.at(link));
}

// The mirror image of leadsOn. The first record can have no link back but -1.
template <class Record>
bool leadsBack(Members<Record> all, int32_t from, int32_t link) {
    return link == -1 || (link < from && all.at(link));
}

// The type has to be compared first, since typeInfo looks it up. The product is taken in 64 bits
// so that a huge length cannot wrap to a small one: 1073741825 elements of 4 rows would make 4 in
// 32 bits. A length of -1 gives a negative product and passes.
bool hasSoundSize(uint32_t type, int32_t length) {
    return type < ztTYPE_COUNT && length >= -1 &&
           int64_t{length} * typeInfo(type).rows <= kMostTemps;
}

// A member of a block takes no registers, and may be as large as its buffer.
template <class Record>
bool hasSoundShape(const Record* record, bool isBlockMember) {
    // The type is checked for block members too, before they are let off the limits on size.
    if (hasTypeId(record) && record->type >= ztTYPE_COUNT) return false;
    if (isBlockMember) return true;
    // Lengths of -1 and 0 count as 1, so dimensions of 4, -1 and 3 make 4, 4 and then 12. As the
    // limit is tested after each factor, the product is small before the next multiplication and
    // cannot overflow.
    int64_t product = 1;
    for (const int32_t length : std::span(record->arrayLengths, record->arrayDimCount)) {
        product *= std::max(length, 1);
        if (length < -1 || product > kMostTemps) return false;
    }
    // The flat length is checked on its own, together with the rows of the type. It is not
    // compared with the product of the dimensions.
    return hasSoundSize(typeInfoOf(record).type, record->arrayLength);
}

// Holds a shader for the length of one check and does not own it. The methods named is, has and
// are only read and answer yes or no; run turns a no into ztSTATUS_INVALID_DATA.
class Checker {
  public:
    Checker(ztSHADER* shader, Variant variant) : shader_(shader), variant_(variant) {}

    // The trees and the uniform numbers come first, so that a later lookup by number can find only
    // one uniform. The temp count is raised last, because that walks the code and must not meet an
    // instruction that has not passed; a shader refused before then keeps its count.
    ztSTATUS run() {
        TZC_TRY(checkTrees(uniformsOf(shader_), shader_->uniformCount));
        TZC_TRY(checkTrees(variablesOf(shader_), shader_->variableCount));
        TZC_TRY(checkUniformNumbers());
        if (!areDeclarationsSound() || !areBlocksSound() || !areRoutinesSound() || !isCodeSound() ||
            !areExpressionsSound())
            return ztSTATUS_INVALID_DATA;
        raiseTempCount();
        return ztSTATUS_OK;
    }

  private:
    // Looks for the first record that breaks the rule, so a collection without records holds.
    template <class Range, class Record>
    bool all(const Range& records, bool (Checker::*holds)(const Record*) const) const {
        return !records.find([&](const Record* record) { return !(this->*holds)(record); });
    }

    // One way down to each record, or a walk could take exponential time.
    template <class Record>
    static ztSTATUS checkTrees(Members<Record> records, uint32_t count) {
        // What is known of a record before the loop gets to it: whether a child or sibling link
        // has led there, and how deep it lies. Both start out as false and 0, which is right for a
        // root.
        struct Node {
            bool isReached;
            uint8_t depth;
        };
        Scratch<Node> nodes;
        TZC_TRY(nodes.grow(count));
        // Going up through the positions settles each depth in time: parents lie earlier and are
        // done, and links down or sideways write only to records still to come.
        for (int32_t position = 0; position < static_cast<int32_t>(count); ++position) {
            const Record* record = records.at(position);
            if (!record) continue;
            if (!leadsBack(records, position, record->parent) ||
                !leadsBack(records, position, record->prevSibling))
                return ztSTATUS_INVALID_DATA;
            // The links up and down need not agree: the deeper place counts.
            uint8_t& depth = nodes[position].depth;
            // A record reached at depth 1 as a child of record 0 may name record 4, at depth 3, as
            // its parent. It then counts as depth 4. The parent's depth has already passed the
            // limit, so adding 1 fits the byte.
            if (record->parent != -1)
                depth = std::max<uint8_t>(depth, nodes[record->parent].depth + 1);
            // Claims the record a link leads to. A second claim fails, even if it comes from the
            // same record, as when firstChild and nextSibling are equal.
            const auto reach = [&](int32_t link, uint8_t linkDepth) {
                if (link == -1) return true;
                if (!leadsOn(records, position, link) || nodes[link].isReached) return false;
                nodes[link] = {true, linkDepth};
                return true;
            };
            if (depth > kMostNesting || !reach(record->firstChild, depth + 1) ||
                !reach(record->nextSibling, depth))
                return ztSTATUS_INVALID_DATA;
        }
        return ztSTATUS_OK;
    }

    ztSTATUS checkUniformNumbers() const {
        // Loading a kernel again would put its arguments among the uniforms twice.
        if (shader_->flags & ztSHADER_FLAG_LOADED_KERNEL && shader_->maxKernelFunctionArgs)
            return ztSTATUS_INVALID_DATA;
        // Sorting brings equal numbers side by side and the greatest to the end, so two looks are
        // enough. The size is asked first because an empty list has no last element.
        Scratch<uint16_t> numbers;
        for (const ztUNIFORM* uniform : uniformsOf(shader_)) TZC_TRY(numbers.push(uniform->index));
        std::ranges::sort(numbers);
        const bool isTwice = std::ranges::adjacent_find(numbers) != numbers.end();
        const bool isOutside = numbers.size() && numbers.end()[-1] >= uniformNumberEnd();
        return isTwice || isOutside ? ztSTATUS_INVALID_DATA : ztSTATUS_OK;
    }

    // Uniform numbers also cover the arguments of kernels. With 3 uniforms and room for 2
    // arguments this is 5, and 4 is the highest number allowed.
    uint32_t uniformNumberEnd() const {
        return shader_->uniformCount + shader_->maxKernelFunctionArgs;
    }

    template <class Record>
    bool isSoundVarying(Members<Record> all, const Record* record) const {
        // The record has to be found at its own index first, because the two member links are then
        // compared with that index as its position.
        return all.at(record->index) == record && isNameOrId(record->nameLength) &&
               hasSoundSize(record->type, record->arrayLength) &&
               isNoneOrIn(ioBlocksOf(shader_), record->ioBlockIndex) &&
               leadsOn(all, record->index, record->memberLinks.next) &&
               leadsBack(all, record->index, record->memberLinks.previous) &&
               isNoneOrIn(variablesOf(shader_), record->linkHalf);
    }
    bool isSoundAttribute(const ztATTRIBUTE* attribute) const {
        return isSoundVarying(attributesOf(shader_), attribute);
    }
    bool isSoundOutput(const ztOUTPUT* output) const {
        return isSoundVarying(outputsOf(shader_), output) && output->declaredType < ztTYPE_COUNT &&
               isTempOrNone(output->tempIndex);
    }

    bool hasLtcValue(const ztUNIFORM* uniform) const {
        return liesIn(shader_->ltcUniformCount, uniform->ltcPlace);
    }
    // Serves the shader's uniforms and the arguments of its kernels alike, and both have to name
    // blocks and counter buffers of this shader.
    bool isSoundUniform(const ztUNIFORM* uniform) const {
        // Built-in names, which have a negative length, are for other records.
        if (uniform->nameLength < 0) return false;
        if (!hasSoundShape(uniform, uniform->category == ztUNIFORM_BLOCK_MEMBER)) return false;

        // When programs are merged, the following numbers move without another look. One that leads
        // nowhere would then name something of another program.
        const bool hasBlock = standsForStorageBlock(uniform)
                                  ? isNoneOrIn(storageBlocksOf(shader_), uniform->blockIndex)
                                  : isNoneOrIn(uniformBlocksOf(shader_), uniform->blockIndex);
        if (!hasBlock || !isNoneOrIn(uniformsOf(shader_), uniform->counterBuffer)) return false;
        if (uniform->typeNamePlace != -1 &&
            !liesIn(shader_->typeNameBufferSize, uniform->typeNamePlace))
            return false;
        // Only such a value lies in the constant memory. Elsewhere the offset counts in a block.
        const bool hasValueInMemory = variant_ == Variant::Kernel && uniform->offset >= 0 &&
                                      uniform->flags & ztUNIFORM_FLAG_INITIALIZED &&
                                      uniform->blockIndex == -1;
        if (hasValueInMemory && !liesIn(shader_->constantMemorySize, uniform->offset)) return false;

        // Its value is looked up in ltcValues.
        const bool isLtcResult = (uniform->flags & ztUNIFORM_LTC_RESULT) == ztUNIFORM_LTC_RESULT;
        return !isLtcResult || hasLtcValue(uniform);
    }

    bool isSoundVariable(const ztVARIABLE* variable) const {
        // Here a link only has to lead to a variable of the shader. For the shader's own
        // variables, checkTrees has already asked for the direction.
        for (const int16_t link :
             {variable->firstChild, variable->nextSibling, variable->prevSibling, variable->parent})
            if (!isNoneOrIn(variablesOf(shader_), link)) return false;
        return isNameOrId(variable->nameLength) &&
               hasSoundShape(variable, variable->category == ztVARIABLE_BLOCK_MEMBER) &&
               (!hasTemps(variable) || isTempOrNone(variable->tempIndex));
    }

    bool areDeclarationsSound() const {
        const auto isWhole = [](const ztFEEDBACK_VARYING& varying) {
            return varying.name && varying.output;
        };
        return all(attributesOf(shader_), &Checker::isSoundAttribute) &&
               all(outputsOf(shader_), &Checker::isSoundOutput) &&
               all(uniformsOf(shader_), &Checker::isSoundUniform) &&
               all(variablesOf(shader_), &Checker::isSoundVariable) &&
               std::ranges::all_of(feedbackVaryingsOf(shader_), isWhole) &&
               shader_->tempRegCount <= kMostTemps && shader_->sharedTempCount <= kMostTemps;
    }

    // The caller picks the collection for the first member: uniforms for uniform blocks, variables
    // for storage blocks, and outputs or attributes for the others.
    template <class Block, class Member>
    static bool isChained(Members<Block> blocks, const Block* block, Members<Member> members) {
        return leadsOn(blocks, block->index, block->description.nextBlock) &&
               leadsBack(blocks, block->index, block->description.prevBlock) &&
               isNoneOrIn(members, block->description.firstMember);
    }
    // The uniform is given by its number, which need not be its position, so it is looked up and
    // not compared with the count. A block may have none, but its name cannot be a built-in one.
    template <class Block>
    bool hasAddress(const Block* block) const {
        return block->nameLength >= 0 &&
               (block->uniformIndex == -1 || uniformByNumber(shader_, block->uniformIndex));
    }
    bool isSoundUniformBlock(const ztUNIFORM_BLOCK* block) const {
        return isChained(uniformBlocksOf(shader_), block, uniformsOf(shader_)) && hasAddress(block);
    }
    bool isSoundStorageBlock(const ztSTORAGE_BLOCK* block) const {
        return isChained(storageBlocksOf(shader_), block, variablesOf(shader_)) &&
               hasAddress(block);
    }
    bool isSoundIoBlock(const ztIO_BLOCK* block) const {
        return isNameOrId(block->blockNameLength) && block->instanceNameLength >= 0 &&
               (block->description.isOutput
                    ? isChained(ioBlocksOf(shader_), block, outputsOf(shader_))
                    : isChained(ioBlocksOf(shader_), block, attributesOf(shader_)));
    }
    bool areBlocksSound() const {
        return all(uniformBlocksOf(shader_), &Checker::isSoundUniformBlock) &&
               all(storageBlocksOf(shader_), &Checker::isSoundStorageBlock) &&
               all(ioBlocksOf(shader_), &Checker::isSoundIoBlock) &&
               isNoneOrIn(uniformBlocksOf(shader_), shader_->constantUboIndex);
    }

    bool isSoundKernel(const ztKERNEL_FUNCTION* kernel) const {
        // The sum is 64 bits wide so that it cannot wrap round to the expected count: in 32 bits,
        // 4294967295 and 2 would add up to 1.
        uint64_t valueCount = 0;
        for (const ztKERNEL_PROPERTY& property :
             std::span(kernel->properties, kernel->propertyCount))
            valueCount += property.valueCount;
        return kernel->function.codeStart <= kernel->codeEnd &&
               kernel->codeEnd <= shader_->codeCount && valueCount == kernel->propertyValueCount &&
               all(uniformArgumentsOf(kernel), &Checker::isSoundUniform);
    }
    bool isSoundRoutine(const ztFUNCTION* routine) const {
        // An argument needs a real temp, so the limit itself is refused here, while isTempOrNone
        // lets it pass.
        const auto isSound = [&](const ztFUNCTION_ARGUMENT& argument) {
            return argument.temp < kMostTemps && argument.enable <= ztSL_ENABLE_XYZW &&
                   isNoneOrIn(variablesOf(shader_), argument.variableIndex);
        };
        // Start and length are added in 64 bits, or a start near the top of the range could wrap
        // and seem to end inside the code. A routine may end exactly at codeCount.
        return uint64_t{routine->codeStart} + routine->codeLength <= shader_->codeCount &&
               uint64_t{routine->firstTemp} + routine->tempCount <= kMostTemps &&
               std::ranges::all_of(argumentsOf(routine), isSound) &&
               all(localVariablesOf(routine), &Checker::isSoundVariable);
    }
    bool areRoutinesSound() const {
        return all(routinesOf(shader_), &Checker::isSoundRoutine) &&
               all(kernelsOf(shader_), &Checker::isSoundKernel);
    }

    bool isSoundSource(const Source& source) const {
        // Attributes and outputs are bounded by their counts and uniforms by their numbers. Other
        // kinds get no real bound here; temps are held by isTempIndex below.
        const uint32_t end = source.kind == ztSL_KIND_ATTRIBUTE ? shader_->attributeCount
                             : source.kind == ztSL_KIND_OUTPUT  ? shader_->outputCount
                             : source.isUniform()               ? uniformNumberEnd()
                                                                : UINT32_MAX;
        // A constant has its upper half where the index register would be.
        if ((source.isConstant() || source.kind == ztSL_KIND_NONE) && source.isIndexed())
            return false;
        return source.kind < ztSL_KIND_COUNT && source.indexMode <= ztSL_INDEXED_W &&
               source.number() < end && (!source.isTemp() || isTempIndex(source.index));
    }

    // Whether it can stand in an array with so many instructions.
    bool isSoundInstruction(const ztSL_INSTRUCTION& inst, uint32_t count) const {
        // The same word is a temp, the place a jump goes to or the label of a routine, depending
        // on the opcode, so each reading gets its own test below.
        const uint32_t target = inst.target.index;
        const auto isCallee = [&](const ztFUNCTION* routine) { return routine->label == target; };
        const bool isIntrinsic = inst.opcode == ztSL_INTRINSIC || inst.opcode == ztSL_INTRINSIC_ST;
        // A jump may go right behind the last instruction: with 10 instructions, 10 is allowed and
        // 11 is not. A call needs a place inside the code or the label of a routine. Both sources
        // are checked whatever the opcode.
        return inst.opcode < ztSL_OPCODE_COUNT && inst.target.condition < ztSL_CONDITION_COUNT &&
               inst.target.indexMode <= ztSL_INDEXED_W && isSoundSource(sourceOf(inst, 0)) &&
               isSoundSource(sourceOf(inst, 1)) && (!isJump(inst) || target <= count) &&
               (!targetIsTemp(inst) || isTempIndex(target)) &&
               (inst.opcode != ztSL_CALL || target < count || routinesOf(shader_).find(isCallee)) &&
               (!isIntrinsic || sourceOf(inst, 0).bits() <= NUR_INTRIN_LAST);
    }

    bool isCodeSound() const {
        const auto isSound = [&](const ztSL_INSTRUCTION& inst) {
            const auto isTooWide = [](const TempUse& use) { return use.count > kMostTemps; };
            return isSoundInstruction(inst, shader_->codeCount) &&
                   std::ranges::none_of(tempsOf(inst), isTooWide);
        };
        return std::ranges::all_of(codeSlotsOf(shader_), isSound);
    }

    // The file's count may be lower than the temps that the code names.
    void raiseTempCount() {
        for (const ztSL_INSTRUCTION& inst : codeSlotsOf(shader_))
            for (const TempUse& use : tempsOf(inst))
                if (use.role != Role::Named) ztSHADER_UpdateTempCount(shader_, use.temp);
    }

    // Of load-time constants. There a temp is the result of the expression with its number, and has
    // no offset. Each but a jump has a result, whatever its opcode.
    bool areExpressionsSound() const {
        // Expressions form an array of their own, so their jumps and results are measured by this
        // count and not by codeCount.
        const uint32_t count = shader_->ltcInstructionCount;
        // With 4 expressions, temps 0 to 3 name results, and 4 is refused.
        const auto isResult = [&](const TempUse& use) { return use.temp < count && !use.offset; };
        for (const ztSL_INSTRUCTION& inst : ltcExpressionsOf(shader_))
            if (!isSoundInstruction(inst, count) || !std::ranges::all_of(tempsOf(inst), isResult) ||
                (inst.opcode != ztSL_JMP && inst.target.index >= count))
                return false;
        // Each node ties an expression, by its index, to the number of a uniform. That uniform
        // needs a place among the values even if its flags do not call it a result.
        for (const ztINDEX_LIST* node : Chain(shader_->ltcCodeUniformIndex)) {
            const ztUNIFORM* uniform = uniformByNumber(shader_, node->data[0]);
            if (node->index >= count || !uniform || !hasLtcValue(uniform)) return false;
        }
        return shader_->ltcUniformCount <= shader_->uniformCount;
    }

    // Not const, because raiseTempCount writes to it.
    ztSHADER* shader_;
    Variant variant_;
};

}  // namespace

// On success the shader may come back with a higher temp count. Failing to get scratch memory is
// reported with its own status and says nothing about the data.
ztSTATUS checkLoaded(ztSHADER* shader, Variant variant) {
    return Checker(shader, variant).run();
}

}  // namespace tzc::sl
