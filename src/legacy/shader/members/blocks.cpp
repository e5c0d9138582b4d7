// Uniform, storage and io blocks, and their lists of members.
#include "legacy/shader/members/records.h"
#include "support/destroyed.h"

using namespace tzc;
using sl::give;

namespace {

// Runs before anything is allocated or linked, so a refusal leaves the shader as it was.
// Afterwards append() may read the description and index the array with prevBlock without checks
// of its own.
template <class Block>
ztSTATUS checkDescription(Members<Block> blocks, const char* name,
                          const ztDESCRIPTION* description) {
    if (!description)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "the block '%s' has no description", name);
    if (description->prevBlock == -1 || blocks.at(description->prevBlock)) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                      "the prevBlock of the block '%s' is %d, which is not there: -1 says none",
                      name, description->prevBlock);
}

// Enters a finished record into the array and into the chain of its neighbours. The caller must
// have made room for one more and checked the description. What can fail for the record itself,
// such as its address uniform, has to come earlier, because from here on the shader counts the
// block.
template <class Block>
ztSTATUS append(Block** blocks, uint32_t& count, Block* block, const ztDESCRIPTION* description,
                uint32_t storageKind, Block** out) {
    // The index is the position in the array, so it is taken before the count grows: with 3 blocks
    // there, the new one gets index 3 and the count becomes 4.
    block->index = static_cast<int16_t>(count);
    block->storageKind = storageKind;
    block->description = *description;
    // The copy brings the caller's links along, which mean nothing for a new record. Only
    // prevBlock is kept from it; members and a following block are linked later.
    block->description.firstMember = block->description.nextBlock = -1;
    block->description.descHalf = -1;
    block->description.arrayLengths = nullptr;  // the caller's
    // Closes the chain in the other direction: a block 5 whose prevBlock is 4 makes 5 the
    // nextBlock of block 4. A second block with the same prevBlock would take over that link.
    if (description->prevBlock != -1)
        blocks[description->prevBlock]->description.nextBlock = block->index;
    blocks[count++] = block;
    return give(out, block);
}

// After a failure the block is gone.
template <class Block>
ztSTATUS addAddress(ztSHADER* shader, Block*& block, uint32_t position, uint32_t type,
                    uint32_t length, uint32_t flags) {
    // The uniform bears the block's name and is tied to it both ways: blockIndex leads to the
    // block, and uniformIndex leads back.
    ztUNIFORM* uniform;
    const ztSTATUS status =
        ztSHADER_AddUniform(shader, block->name, type, length, ztPRECISION_HIGH, &uniform);
    // The block is in no array yet, so nothing else could release it once the caller returns with
    // the failure.
    if (failed(status)) {
        sl::release(block);
        return status;
    }
    uniform->category = ztUNIFORM_BLOCK_ADDRESS;
    // The block has no index of its own until append() runs, so the caller passes the position it
    // is going to get, which is the present count. No block may be added to the same array in
    // between.
    uniform->blockIndex = static_cast<int16_t>(position);
    // Added to the flags that ztSHADER_AddUniform may have set, not put in their place.
    uniform->flags |= flags;
    block->uniformIndex = uniform->index;
    return ztSTATUS_OK;
}

// Where the shader notes the one block of this name, or of any that begins like that of constants.
int32_t* specialBlockIndex(ztSHADER* shader, std::string_view name) {
    // The result points into the shader, so the caller can both look up the block noted there and
    // note a new one. Null means an ordinary name, of which nothing is noted.
    if (name == ztDEFAULT_UBO_NAME) return &shader->defaultUboIndex;
    return name.starts_with(ztCONSTANT_UBO_NAME) ? &shader->constantUboIndex : nullptr;
}

// Goes depth first through the uniforms of a block. Structures are entered whatever their
// category, since the members may lie several levels down, and the order of the visits is the
// order in which the getters number the members.
template <class Visit>
void visitMembers(Members<ztUNIFORM> all, int32_t first, Visit& visit) {
    for (ztUNIFORM* uniform : Siblings(all, first)) {
        if (sl::isStruct(uniform)) visitMembers(all, uniform->firstChild, visit);
        if (uniform->category == ztUNIFORM_BLOCK_MEMBER) visit(uniform);
    }
}

// Visits the members of a storage block. Of an array of structures at the top all elements count,
// and of one further down the first stands for all. So of `s[2] { q[3] { b } }` this visits
// s[0].q[0].b and s[1].q[0].b:
//
//     s                     an array of structures, whose children are its elements
//         s[0]              a structure
//             q             an array of structures
//                 q[0]      a structure
//                     b     a member
//                 q[1], q[2]
//         s[1]
//
// Both kinds of array have the category ztVARIABLE_TOP_LEVEL_STRUCT.
template <class Visit>
void visitMembers(Members<ztVARIABLE> all, int32_t first, Visit& visit, bool isTopLevel = true) {
    // For the example above, the first call meets s and passes on its firstChild, so s[0] and s[1]
    // are both walked. Within each, q is no longer at the top, so the walk continues with the
    // children of q[0] and never reaches q[1] and q[2].
    for (ztVARIABLE* variable : Siblings(all, first)) {
        if (variable->category == ztVARIABLE_BLOCK_MEMBER) visit(variable);
        if (!sl::isStruct(variable)) continue;
        // This may be null for a structure without children, hence the test of child below; the
        // walk then goes on with the structure's own firstChild.
        const ztVARIABLE* child = all.at(variable->firstChild);
        // The category alone does not tell an array that may be shortened: its first child must be
        // a structure too, and it must lie below the top. Otherwise all children are walked, as
        // those of a plain structure must be.
        const bool takesFirstElement = !isTopLevel && child && sl::isStruct(child) &&
                                       variable->category == ztVARIABLE_TOP_LEVEL_STRUCT;
        visitMembers(all, (takesFirstElement ? child : variable)->firstChild, visit,
                     /*isTopLevel=*/false);
    }
}

// Fills the block's list of members when one of the getters first asks for it.
template <class Block, class Record>
ztSTATUS collectMembers(Members<Record> all, Block* block) {
    // A count of 0 stands for a list not yet made, so a block without members is walked again at
    // each call. Once the list has entries it is not rebuilt here, so all members must be linked
    // before the first getter asks.
    if (block->memberCount) return ztSTATUS_OK;
    // Two walks with the same rules: the first finds the size for the allocation, the second fills
    // it. Both must visit the same records, or the second would write past the end.
    uint32_t count = 0;
    auto countIt = [&](Record*) { ++count; };
    visitMembers(all, block->description.firstMember, countIt);
    // An earlier call that found no members may have left a list behind, with the count still at
    // 0.
    sl::release(block->members);
    // If this fails, memberCount is still 0, so a later call starts over and does not read a list
    // that is not there.
    TZC_TRY(sl::allocate(count, &block->members));
    // memberCount is also the place for the next entry, and ends up equal to count.
    auto addIt = [&](Record* member) { block->members[block->memberCount++] = member; };
    visitMembers(all, block->description.firstMember, addIt);
    return ztSTATUS_OK;
}

// Collects first, so a caller may ask for a member without having asked for the count. A position
// at or beyond the count fails and leaves *out untouched.
template <class Block, class Record>
ztSTATUS giveMember(Members<Record> all, Block* block, uint32_t member, Record** out) {
    TZC_TRY(collectMembers(all, block));
    return member < block->memberCount ? give(out, block->members[member]) : ztSTATUS_FAILED;
}

// Describes the top-level array around a member of a storage block, which applications can ask for.
// The last dimension of plain values is the member's own, and does not count:
//
//     member                         size    stride
//     int a[4], int a[], struct s    1       0
//     int a[2][4], struct s[2][3]    2       arrayStride
//     int a[][4], struct s[]         0       arrayStride
//     struct s[][3]                  0       3 * arrayStride, which is that of one structure
struct ArrayInfo {
    uint32_t size;
    int32_t stride;
};

ArrayInfo topLevelArrayOf(const ztVARIABLE* member) {
    // Only the outermost dimension can be open, and a length of -1 says so.
    const bool isUnsized = member->arrayLength == -1;
    // For `int a[]` arrayDimCount is 1, so it is no top-level array although it is unsized. A
    // structure needs only one dimension, or an open one, as its elements are no plain values.
    const bool isArray =
        sl::isStruct(member) ? member->arrayDimCount > 0 || isUnsized : member->arrayDimCount > 1;
    if (!isArray) return {1, 0};
    if (!isUnsized) return {static_cast<uint32_t>(member->arrayLength), member->arrayStride};
    uint32_t stride = member->arrayStride;
    // Starts at 1 because dimension 0 is the open one, which has no length to multiply by. For
    // `struct s[][3]` with an arrayStride of 16 this gives 3 * 16 = 48; for `struct s[][3][2]` it
    // gives 96.
    if (sl::isStruct(member))
        for (int32_t dimension = 1; dimension < member->arrayDimCount; ++dimension)
            stride *= member->arrayLengths[dimension];
    return {0, static_cast<int32_t>(stride)};
}

}  // namespace

// Adds the block, or gives the present one if the name is special and already taken. The new
// record is built and gets its address before append() counts it, so a failure up to there leaves
// no half-made block in the array.
ztSTATUS ztSHADER_AddUniformBlock(ztSHADER* shader, const char* name,
                                  const ztDESCRIPTION* description, uint32_t storageKind,
                                  int16_t element, uint16_t addressCount, ztUNIFORM_BLOCK** out) {
    TZC_TRY(checkAlive(shader));
    TZC_TRY(sl::checkName(shader, "a block", name));
    int32_t* special = specialBlockIndex(shader, name);
    // This comes before the check of the description: for a special block that exists, the
    // description and the remaining arguments are not looked at.
    if (special && *special != -1) return give(out, uniformBlocksOf(shader).at(*special));
    TZC_TRY(checkDescription(uniformBlocksOf(shader), name, description));
    // A reference, so that append() raises the count in the shader itself.
    uint32_t& count = shader->uniformBlockCount;
    TZC_TRY(sl::makeRoom(shader->uniformBlocks, shader->uniformBlockArraySize, count));
    // Take an array of three blocks: the first comes with prevBlock -1 and an addressCount of 3,
    // and makes one uniform of length 3. The others name the block before them and copy its
    // uniformIndex. An addressCount of 0 is taken as 1.
    ztUNIFORM_BLOCK* block;
    TZC_TRY(sl::newRecord(ztUNIFORM_BLOCK_MAGIC, name, &block));
    // The elements of an array of blocks share the uniform that holds their addresses.
    if (const ztUNIFORM_BLOCK* previous = uniformBlocksOf(shader).at(description->prevBlock))
        block->uniformIndex = previous->uniformIndex;
    else
        TZC_TRY(addAddress(shader, block, count, ztTYPE_UINT, std::max<uint32_t>(addressCount, 1),
                           ztUNIFORM_FLAG_COMPILER_MADE | ztUNIFORM_FLAG_USED_IN_SHADER));
    block->auxHalf = element;  // in an array of blocks
    block->linkedIndex = -1;
    // Noted only now, since a failure above would otherwise leave the index of a block that does
    // not exist. It must also come before append(), which raises the count.
    if (special) *special = count;
    TZC_TRY(append(shader->uniformBlocks, count, block, description, storageKind, out));
    // Has to follow append(), which copies the caller's whole description. Each element of an
    // array of blocks has a record of its own, so each stands for one block.
    block->description.arrayLength = 1;
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_ReallocateUniformBlocks(ztSHADER* shader, uint32_t size) {
    TZC_TRY(checkAlive(shader));
    return sl::resizeArray(shader->uniformBlocks, shader->uniformBlockArraySize,
                           shader->uniformBlockCount, size);
}
ztSTATUS ztSHADER_GetUniformBlockCount(const ztSHADER* shader, uint32_t* count) {
    return sl::giveCount(shader, &ztSHADER::uniformBlockCount, count);
}

// Whether a block is used is read from its address uniform. Elements of an array share that
// uniform, so they count all together or not at all.
ztSTATUS ztSHADER_GetUniformBlockCountUsedInShader(const ztSHADER* shader, uint32_t* count) {
    if (!shader) return ztSTATUS_FAILED;
    TZC_TRY(checkNotDestroyed(shader));
    uint32_t used = 0;
    for (const ztUNIFORM_BLOCK* block : uniformBlocksOf(shader)) {
        const ztUNIFORM* address = sl::uniformByNumber(shader, block->uniformIndex);
        // Adds 1 or 0: the && turns the flag into a bool, whatever bit it is. A block whose
        // uniform is not found counts as unused.
        used += address && address->flags & ztUNIFORM_FLAG_USED_IN_SHADER;
    }
    return give(count, used);
}

ztSTATUS ztSHADER_GetUniformBlock(const ztSHADER* shader, uint32_t position,
                                  ztUNIFORM_BLOCK** block) {
    TZC_TRY(checkAlive(shader));
    return give(block, uniformBlocksOf(shader).at(position));
}
// The block is not const because the first call builds its list of members. Members of nested
// structures are part of the count, as if the block were flat.
ztSTATUS ztSHADER_GetUniformBlockUniformCount(const ztSHADER* shader, ztUNIFORM_BLOCK* block,
                                              uint32_t* count) {
    if (!shader || !block) return ztSTATUS_FAILED;
    TZC_TRY(checkNotDestroyed(shader));
    TZC_TRY(collectMembers(uniformsOf(shader), block));
    return give(count, block->memberCount);
}
// Positions run from 0 to the count less one, in the order of visitMembers().
ztSTATUS ztSHADER_GetUniformBlockUniform(const ztSHADER* shader, ztUNIFORM_BLOCK* block,
                                         uint32_t member, ztUNIFORM** uniform) {
    TZC_TRY(checkAlive(shader));
    if (!block) return ztSTATUS_INVALID_ARGUMENT;
    return giveMember(uniformsOf(shader), block, member, uniform);
}
ztSTATUS ztUNIFORM_BLOCK_GetName(const ztUNIFORM_BLOCK* block, uint32_t* length,
                                 const char** name) {
    if (!block) return ztSTATUS_INVALID_ARGUMENT;
    return sl::giveName(block, length, name);
}

// Works like ztSHADER_AddUniformBlock, but no name is special, so a repeated name does not lead
// back to the earlier block here.
ztSTATUS ztSHADER_AddStorageBlock(ztSHADER* shader, const char* name,
                                  const ztDESCRIPTION* description, uint32_t storageKind,
                                  ztSTORAGE_BLOCK** out) {
    TZC_TRY(checkAlive(shader));
    TZC_TRY(sl::checkName(shader, "a block", name));
    TZC_TRY(checkDescription(storageBlocksOf(shader), name, description));
    uint32_t& count = shader->storageBlockCount;
    TZC_TRY(sl::makeRoom(shader->storageBlocks, shader->storageBlockArraySize, count));
    ztSTORAGE_BLOCK* block;
    TZC_TRY(sl::newRecord(ztSTORAGE_BLOCK_MAGIC, name, &block));
    // The driver puts the block's size behind its address. Each element of an array of storage
    // blocks has such a uniform of its own.
    TZC_TRY(
        addAddress(shader, block, count, ztTYPE_UINT_X2, 1, ztUNIFORM_KIND_STORAGE_BLOCK_ADDRESS));
    block->linkedIndex = -1;
    TZC_TRY(append(shader->storageBlocks, count, block, description, storageKind, out));
    // As with uniform blocks, one record is one element, and this must come after the copy in
    // append().
    block->description.arrayLength = 1;
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_GetStorageBlockCount(const ztSHADER* shader, uint32_t* count) {
    return sl::giveCount(shader, &ztSHADER::storageBlockCount, count);
}
ztSTATUS ztSHADER_GetStorageBlock(const ztSHADER* shader, uint32_t position,
                                  ztSTORAGE_BLOCK** block) {
    TZC_TRY(checkAlive(shader));
    return give(block, storageBlocksOf(shader).at(position));
}
// Follows the rule for arrays of structures at visitMembers(): for `s[2] { q[3] { b } }` the count
// is 2, not 6.
ztSTATUS ztSHADER_GetStorageBlockVariableCount(const ztSHADER* shader, ztSTORAGE_BLOCK* block,
                                               uint32_t* count) {
    if (!shader || !block) return ztSTATUS_FAILED;
    TZC_TRY(checkNotDestroyed(shader));
    TZC_TRY(collectMembers(variablesOf(shader), block));
    return give(count, block->memberCount);
}
ztSTATUS ztSHADER_GetStorageBlockVariable(const ztSHADER* shader, ztSTORAGE_BLOCK* block,
                                          uint32_t member, ztVARIABLE** variable) {
    TZC_TRY(checkAlive(shader));
    if (!block) return ztSTATUS_INVALID_ARGUMENT;
    return giveMember(variablesOf(shader), block, member, variable);
}

// Gives each variable in the list, and all below it, the size and stride of the top-level array
// around it. The arguments arraySize and arrayStride count only if isTopLevel is 0; at the top
// each member works out its own.
ztSTATUS ztSHADER_SetStorageBlockTopLevelMemberArrayInfo(ztSHADER* shader, int16_t first,
                                                         uint32_t isTopLevel, uint32_t arraySize,
                                                         int32_t arrayStride) {
    TZC_TRY(checkAlive(shader));
    for (ztVARIABLE* member : Siblings(variablesOf(shader), first)) {
        const auto [size, stride] =
            isTopLevel ? topLevelArrayOf(member) : ArrayInfo{arraySize, arrayStride};
        member->topLevelArraySize = size;
        member->topLevelArrayStride = stride;
        // What lies inside takes over the values of its top-level member unchanged. With `struct
        // s[2] { int b[5]; }` and an arrayStride of 32, b gets size 2 and stride 32, and its own 5
        // elements play no part.
        if (sl::isStruct(member))
            TZC_TRY(ztSHADER_SetStorageBlockTopLevelMemberArrayInfo(shader, member->firstChild,
                                                                    /*isTopLevel=*/false, size,
                                                                    stride));
    }
    return ztSTATUS_OK;
}

// Gives exactly 1 or 0, not the bit of the flag, and 0 for a null block.
uint32_t ztIsSBUnsized(const ztSTORAGE_BLOCK* block) {
    if (!block) return 0;
    return (block->blockFlags & ztBLOCK_FLAG_UNSIZED) != 0;
}

// Looks only at the top level of the block, where an unsized array must be the last member. Null
// if the block has no members, but also if the shader or the block cannot be used.
ztVARIABLE* ztGetSBLastVariable(const ztSHADER* shader, const ztSTORAGE_BLOCK* block) {
    if (failed(checkAlive(shader)) || !block) return nullptr;
    ztVARIABLE* last = nullptr;
    for (ztVARIABLE* member : Siblings(variablesOf(shader), block->description.firstMember))
        last = member;
    return last;
}

// Counts the whole elements that fit between the start of the last member and the end of the
// buffer. *length is cleared early, so it is 0 after each refusal that follows.
ztSTATUS ztGetSBUnsizedArrayLength(const ztSHADER* shader, const ztSTORAGE_BLOCK* block,
                                   int32_t bufferSize, int32_t* length) {
    TZC_TRY(checkAlive(shader));
    if (!length) return ztSTATUS_INVALID_ARGUMENT;
    *length = 0;
    // Refused apart from the case below, whose message reads the block's name.
    if (!block) return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "the storage block is null");
    const ztVARIABLE* last = ztIsSBUnsized(block) ? ztGetSBLastVariable(shader, block) : nullptr;
    if (!last)
        return TZC_REFUSE(ztSTATUS_INVALID_REQUEST, "the storage block '%s' has no %s", block->name,
                          ztIsSBUnsized(block) ? "members" : "ztBLOCK_FLAG_UNSIZED");
    // A buffer may end before the array.
    const int64_t byteSize = std::max<int64_t>(int64_t{bufferSize} - last->memoryOffset, 0);
    // With a bufferSize of 100, a memoryOffset of 16 and an arrayStride of 12, 84 bytes remain and
    // the length is 7. With a bufferSize of 90 it is 74 / 12 = 6, as an incomplete element does
    // not count. The test also keeps a stride of 0 from being divided by.
    if (last->arrayStride > 0)
        *length = static_cast<int32_t>(byteSize / last->arrayStride);
    else
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "'%s' has no arrayStride, so its length is not known: a loaded shader "
                 "gets that from its driver",
                 last->name);
    // A missing stride is only warned about: the caller gets success and a length of 0.
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_AddIoBlock(ztSHADER* shader, const char* name, const char* instanceName,
                             const ztDESCRIPTION* description, uint32_t storageKind,
                             ztIO_BLOCK** out) {
    TZC_TRY(checkAlive(shader));
    TZC_TRY(sl::checkName(shader, "a block", name));
    TZC_TRY(checkDescription(ioBlocksOf(shader), name, description));
    TZC_TRY(sl::makeRoom(shader->ioBlocks, shader->ioBlockArraySize, shader->ioBlockCount));
    const std::string_view blockName = name;
    const std::string_view instance = instanceName ? instanceName : "";
    ztIO_BLOCK* block;
    // The names lie behind the record in the same allocation. "Data" and "v" become "Data.v" with
    // a zero at the end; the 2 extra bytes are for the dot and that zero. copy() writes no
    // terminator, so this relies on the allocation being zeroed.
    TZC_TRY(sl::allocateBytes(sizeof *block + blockName.size() + instance.size() + 2, &block));
    block->magic = ztIO_BLOCK_MAGIC;
    block->location = -1;
    // A built-in one, such as gl_in, has its id there and no names.
    block->blockNameLength = sl::builtinId(instance);
    // Zero means the instance is no built-in, and only then does the field hold a real length.
    // Whoever reads blockNameLength must tell the two uses apart.
    if (!block->blockNameLength) {
        block->blockNameLength = blockName.copy(block->names, blockName.size());
        char* dot = block->names + blockName.size();
        block->instanceNameLength = instance.copy(dot + 1, instance.size());
        // Without an instance name the byte stays as it is, and ends the block's name.
        if (!instance.empty()) *dot = '.';
    }
    // One record stands for a whole array of io blocks: it keeps the arrayLength.
    return append(shader->ioBlocks, shader->ioBlockCount, block, description, storageKind, out);
}

ztSTATUS ztSHADER_GetIoBlockCount(const ztSHADER* shader, uint32_t* count) {
    return sl::giveCount(shader, &ztSHADER::ioBlockCount, count);
}
ztSTATUS ztSHADER_GetIoBlock(const ztSHADER* shader, uint32_t position, ztIO_BLOCK** block) {
    TZC_TRY(checkAlive(shader));
    return give(block, ioBlocksOf(shader).at(position));
}

// Both names must match. A null instanceName finds only a block that has none, and a null name
// finds nothing.
ztSTATUS ztSHADER_GetIoBlockByName(const ztSHADER* shader, const char* name,
                                   const char* instanceName, ztIO_BLOCK** out) {
    TZC_TRY(checkAlive(shader));
    ztIO_BLOCK* found = ioBlocksOf(shader).find([&](const ztIO_BLOCK* block) {
        return name && sl::blockNameOf(block) == name &&
               sl::instanceNameOf(block) == (instanceName ? instanceName : "");
    });
    // Written in both cases, so it is null when nothing was found. A caller who only wants to know
    // whether the block exists may pass null for out.
    if (out) *out = found;
    return found ? ztSTATUS_OK : ztSTATUS_NAME_NOT_FOUND;
}

// An io block has no list of members: attributes and outputs name their block (ioBlockIndex).
ztSTATUS ztSHADER_GetIoBlockVariableCount(const ztSHADER* shader, const ztIO_BLOCK*,
                                          uint32_t* count) {
    if (!shader) return ztSTATUS_FAILED;
    TZC_TRY(checkNotDestroyed(shader));
    return give(count, 0u);
}
ztSTATUS ztSHADER_GetIoBlockVariable(const ztSHADER*, const ztIO_BLOCK*, uint32_t,
                                     ztVARIABLE** variable) {
    return give(variable, nullptr);
}
