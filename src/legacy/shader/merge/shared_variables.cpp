/*
 * Finds room in the shader's shared block for each object's variables, and makes the object's code
 * reach them there. Variables of the block are matched by name: a twin is the same memory, and the
 * rest go behind the block's end. Code that canFollowShared() accepts keeps its form until it is
 * copied, and then handOnSharedAddress() rewrites its constant offsets. For other code
 * moveSharedMemory() looks beforehand for one distance that suits all variables. Both ways build
 * on the shader's byteSize, which placeShared() advances with each new variable, so one object has
 * to be finished before the next is measured.
 */
#include "legacy/shader/merge/shared_variables.h"

#include "legacy/shader/code/calls.h"
#include "legacy/shader/emitter.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/temps.h"

namespace tzc::sl {

namespace {

// Must stay a power of two, because ends are rounded up with the mask -kAlignment: an end at 20
// becomes (20 + 15) & -16 = 32.
constexpr int32_t kAlignment = 16;

// Null where the shader has no such block. The helpers below use the result unchecked, so their
// callers have to test for it first.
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

// Starts at the block's first member and follows its siblings, so what lies inside a structure is
// not visited.
Siblings<ztVARIABLE> membersOf(const ztSHADER* shader, const ztSTORAGE_BLOCK* block) {
    return {variablesOf(shader), block->description.firstMember};
}

// The shader's variable of the same name.
const ztVARIABLE* findTwin(const ztSHADER* shader, const ztVARIABLE* variable) {
    const int32_t block = sharedBlockOf(shader)->index;
    return variablesOf(shader).find([&](const ztVARIABLE* other) {
        // Only the outermost variables count, since a member of some structure may bear the same
        // name.
        return other->ownerBlock == block && other->parent == -1 &&
               nameOf(other) == nameOf(variable);
    });
}

// How far the object's memory can move as a whole so that its variables lie on their twins, and the
// others behind all of the shader's. 0 if it cannot, or need not.
int32_t findDistance(const ztSHADER* shader, const ztSHADER* object) {
    const ztSTORAGE_BLOCK *own = sharedBlockOf(shader), *block = sharedBlockOf(object);
    // A twin allows exactly one distance and so bounds both sides, while a new variable only sets
    // a least one. Take a shader of 20 bytes with b at 16, and an object with b at 0 and c at 16:
    // b asks for 16 - 0, c for 32 - 16, and everything moves by 16.
    int32_t least = 0, most = INT32_MAX;
    for (const ztVARIABLE* variable : membersOf(object, block)) {
        const ztVARIABLE* twin = findTwin(shader, variable);
        const int32_t end = (static_cast<int32_t>(own->byteSize) + kAlignment - 1) & -kAlignment;
        const int32_t distance = (twin ? twin->memoryOffset : end) - variable->memoryOffset;
        least = std::max(least, distance);
        if (twin) most = std::min(most, distance);
    }
    // Twins that ask for different distances leave least above most. So does a twin that lies
    // lower in the shader, as least starts at 0 and memory never moves down.
    return least <= most ? least : 0;
}

// Where in the shader's memory lies what lies at this offset in the object's. It may be a part of a
// variable.
uint32_t newOffset(const ztSHADER* shader, const ztSHADER* object, uint32_t offset) {
    // The holder is the variable that begins last at or before the offset. If c has gone from 16
    // to 32, offset 20 lies 4 bytes into it and becomes 36.
    const ztVARIABLE* holder = nullptr;
    for (const ztVARIABLE* variable : membersOf(object, sharedBlockOf(object)))
        if (static_cast<uint32_t>(variable->memoryOffset) <= offset &&
            (!holder || holder->memoryOffset < variable->memoryOffset))
            holder = variable;
    if (!holder) return offset;
    const ztVARIABLE* twin = findTwin(shader, holder);
    return twin ? offset + twin->memoryOffset - holder->memoryOffset : offset;
}

bool usesSharedMemory(const ztSHADER* shader) {
    const ztSTORAGE_BLOCK* block = sharedBlockOf(shader);
    return block && std::ranges::any_of(codeOf(shader), [&](const ztSL_INSTRUCTION& inst) {
               return readsAddress(sourceOf(inst, 0), block) ||
                      readsAddress(sourceOf(inst, 1), block);
           });
}

}  // namespace

bool areSharedUnlisted(Members<ztSHADER> objects) {
    uint32_t userCount = 0;
    bool isUnlisted = false;
    for (const ztSHADER* object : objects) {
        if (!usesSharedMemory(object)) continue;
        ++userCount;
        isUnlisted |= !placesVariables(sharedBlockOf(object));
    }
    // A single user is no problem even without records, as there is nobody whose variables it
    // could be confused with.
    return userCount > 1 && isUnlisted;
}

void appendShared(ztSHADER* shader, ztVARIABLE* copy, int16_t position) {
    // Links are positions in the variable array of one shader, so those from elsewhere must not
    // survive here.
    copy->firstChild = copy->nextSibling = copy->prevSibling = copy->parent = -1;
    int16_t& first = shader->storageBlocks[copy->ownerBlock]->description.firstMember;
    // Leaves the last member as the previous sibling. This has to run before `first` is set, or
    // the copy would find itself in an empty block.
    for (const ztVARIABLE* member : Siblings(variablesOf(shader), first))
        copy->prevSibling = static_cast<int16_t>(member->index);
    if (first == -1) first = position;
    linkIntoTree(variablesOf(shader), copy, position);
}

void placeShared(ztSHADER* shader, const ztSHADER* object, const ztVARIABLE* variable,
                 ztVARIABLE* copy) {
    const Members<ztVARIABLE> theirs = variablesOf(object);
    // Needs the parent to be placed already, and the copy still to hold the object's offset. If
    // the parent went from 16 to 32, a member at 20 goes to 36.
    if (const ztVARIABLE* parent = variablesOf(shader).at(copy->parent)) {
        copy->memoryOffset += parent->memoryOffset - theirs.at(variable->parent)->memoryOffset;
        return;
    }
    // Siblings are taken to lie in their order, so each ends where the next one begins.
    const ztVARIABLE* next = theirs.at(variable->nextSibling);
    const ztSTORAGE_BLOCK* block = storageBlocksOf(object).at(variable->ownerBlock);
    const int32_t end = next ? next->memoryOffset : static_cast<int32_t>(block->byteSize);
    ztSTORAGE_BLOCK* own = shader->storageBlocks[copy->ownerBlock];
    // An offset at or behind the end stands. That keeps new variables where moveSharedMemory() has
    // put them, and where the object's code now expects them.
    if (copy->memoryOffset < static_cast<int32_t>(own->byteSize))
        copy->memoryOffset = (static_cast<int32_t>(own->byteSize) + kAlignment - 1) & -kAlignment;
    // With 32 bytes in the shader, a variable at 16 in an object of 20 bytes goes to 32 and the
    // block grows to 36. Siblings out of order would give a negative length, which counts as 0.
    own->byteSize = copy->memoryOffset + std::max(end - variable->memoryOffset, 0);
}

ztSTATUS canFollowShared(const ztSHADER* object, bool* canFollow) {
    const ztSTORAGE_BLOCK* block = sharedBlockOf(object);
    const std::span code = codeOf(object);
    CodeOwners owners;
    TZC_TRY(owners.build(object));
    const auto isAddressMove = [&](uint32_t index) {
        return !owners.at(index) && takesAddress(code[index], block);
    };
    uint32_t addressMove = 0;
    while (addressMove < code.size() && !isAddressMove(addressMove)) ++addressMove;
    // Without such a MOV any read of the address found below rules the code out, and code that
    // never reads it passes.
    const uint32_t address = addressMove < code.size() ? code[addressMove].target.index : ztNO_TEMP;

    // No other instruction may read the address itself, and its temp only an ADD of an offset.
    *canFollow = true;
    for (uint32_t index = 0; index < code.size(); ++index) {
        if (index == addressMove) continue;
        const Source first = sourceOf(code[index], 0), second = sourceOf(code[index], 1);
        if (readsAddress(first, block) || readsAddress(second, block)) *canFollow = false;
        const bool addsOffset =
            code[index].opcode == ztSL_ADD && !owners.at(index) && second.isConstant();
        for (const TempUse& use : tempsOf(code[index]))
            if (use.temp == address && use.isRead() && !addsOffset) *canFollow = false;
    }
    return ztSTATUS_OK;
}

ztSTATUS moveSharedMemory(const ztSHADER* shader, ztSHADER* object) {
    const ztSTORAGE_BLOCK* own = sharedBlockOf(shader);
    ztSTORAGE_BLOCK* block = const_cast<ztSTORAGE_BLOCK*>(sharedBlockOf(object));
    if (!own || !block || !placesVariables(block)) return ztSTATUS_OK;
    bool canFollow;
    TZC_TRY(canFollowShared(object, &canFollow));
    // Code that can follow stays as it is, because handOnSharedAddress() will correct each offset
    // by itself.
    const int32_t distance = canFollow ? 0 : findDistance(shader, object);
    if (!distance) return ztSTATUS_OK;

    for (ztVARIABLE* variable : variablesOf(object))
        if (variable->ownerBlock == block->index) variable->memoryOffset += distance;
    // The size moves too, since placeShared() takes it as the end of the last variable.
    block->byteSize += distance;
    int32_t start;
    TZC_TRY(ztSHADER_FindMainCodeRange(object, &start, nullptr));
    Emitter code(object);
    const Target address = code.newTemp(ztSL_UINT, ztSL_ENABLE_X);
    // All reads of the old address go to the new temp first. The ADD emitted below is then the one
    // instruction that still names the uniform.
    for (ztSL_INSTRUCTION& inst : codeOf(object))
        for (const uint32_t which : {0, 1}) {
            const Source source = sourceOf(inst, which);
            if (readsAddress(source, block))
                setSource(inst, which, address.read().as(source.format));
        }
    if (start != -1) code.at(start, kCallsEnter);
    code.emit(ztSL_ADD, address, read(uniformByNumber(object, block->uniformIndex)).x(),
              constant(static_cast<uint32_t>(distance)));
    return code.finish();
}

void handOnSharedAddress(ztSHADER* shader, const ztSHADER* object,
                         std::span<ztSL_INSTRUCTION> initializers) {
    const ztSTORAGE_BLOCK* shared = sharedBlockOf(shader);
    if (!shared || !sharedBlockOf(object)) return;
    // The copied code already names the shader's uniform, so it is compared with the shader's
    // block and not with the object's.
    const auto takes = [&](const ztSL_INSTRUCTION& inst) { return takesAddress(inst, shared); };
    const auto first = std::ranges::find_if(initializers, takes);
    // Code that moveSharedMemory() has changed takes the address with an ADD and no MOV, so it
    // ends here and its offsets are not moved twice.
    if (first == initializers.end()) return;
    const Source address = targetOf(*first).read();
    for (ztSL_INSTRUCTION& inst : initializers) {
        const Source source = sourceOf(inst, 0), offset = sourceOf(inst, 1);
        if (inst.opcode == ztSL_ADD && source.isTemp() && source.number() == address.number() &&
            offset.isConstant())
            setSource(inst, 1, constant(newOffset(shader, object, offset.bits())));
    }
    const auto end = codeOf(shader).end();
    // The initializers must be a part of the shader's own code, because the search runs on from
    // their end to the end of that code.
    const auto next = std::find_if(initializers.end(), end, takes);
    if (next != end) setSource(*next, 0, address);
}

}  // namespace tzc::sl
