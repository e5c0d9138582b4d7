// The declarations of a shader in its image: the fields of each record in their order, then the
// lengths of its dimensions, then its name.
//
// Each ...Fields function lists the fields of one kind of record, for writer and reader alike; what
// they hold is said in the headers of tzc/legacy. An image of a kernel program has zeros where the
// other has a field that kernels do not need, and the other way round. A reader sets what stands in
// neither, mostly to -1 for none. Applications keep images in files, so the order and the widths of
// the fields stay as they are.
#include "legacy/shader/members/records.h"
#include "legacy/shader/binary/image.h"

namespace tzc::sl {

namespace {

// The least that a record of each kind takes. A reader checks a count against the bytes that are
// left before it takes memory for so many.
constexpr uint32_t kAttributeSize = 28;
constexpr uint32_t kUniformSize = 130;
constexpr uint32_t kOutputSize = 36;
constexpr uint32_t kVariableSize = 32;
constexpr uint32_t kBlockSize = 22;

void attributeFields(Stream& io, ztATTRIBUTE& a, bool isKernel) {
    a.magic = ztATTRIBUTE_MAGIC;
    isKernel ? io.zeros(2) : io.u16(a.index);
    io.s16(a.type).u32(a.flags).length16(a.arrayLength).s16(a.isArray);
    io.exactS16(a.nameLength).s16(a.precision);
    isKernel ? io.zeros(4) : io.s16(a.ioBlockIndex).s16(a.linkWord);
    // Its neighbours in its io block, and its variable.
    io.s16(a.memberLinks.next).s16(a.memberLinks.previous).s16(a.linkHalf);
    isKernel ? io.zeros(2) : io.s16(a.shaderMode);
    a.inputIndex = a.location = -1;
}

void outputFields(Stream& io, ztOUTPUT& o, bool isKernel) {
    o.magic = ztOUTPUT_MAGIC;
    io.u16(o.index).s16(o.declaredType).s16(o.type).length16(o.arrayLength);
    io.u32(o.tempIndex).u32(o.flags).exactS16(o.nameLength);
    isKernel ? io.zeros(6) : io.s16(o.precision).s16(o.ioBlockIndex).s16(o.linkWord);
    io.s16(o.memberLinks.next).s16(o.memberLinks.previous).s16(o.linkHalf);
    isKernel ? io.zeros(6) : io.s16(o.shaderMode).u32(o.layoutQualifier);
    o.location = -1;
}

template <class Record>
void treeLinks(Stream& io, Record& record) {
    io.s16(record.firstChild).s16(record.nextSibling).s16(record.prevSibling).s16(record.parent);
}

// The values of an initialised uniform. The address of a block has none, so the first word is free
// for a further address into the default block: it says how far from the start that leads. From
// this word restoreAddressChains (binary.cpp) knows such an address again.
void value(Stream& io, ztUNIFORM& u) {
    if (u.addressChainOffset) u.initializer[0] = u.addressChainOffset;
    io.bytes(u.initializer, sizeof u.initializer);
}

// Where a link has put it. The last word is mostly linkWord, which is how its texture is read.
void placement(Stream& io, ztUNIFORM& u, uint32_t& word) {
    io.s16(u.physical).s16(u.binding).u32(u.address).u32(word);
}

void graphicsUniformFields(Stream& io, ztUNIFORM& u) {
    int16_t isRowMajor = u.stageBits.isRowMajor;
    u.magic = ztUNIFORM_MAGIC;
    io.u16(u.type).length16(u.arrayLength).count16(u.arrayDimCount).exactS16(u.nameLength);
    io.u32(u.flags).s16(u.pairedSampler).u16(u.category);
    treeLinks(io, u);
    io.s16(u.precision).zeros(2).u32(u.location).s16(u.counterBuffer).s16(u.blockIndex);
    // How it lies in its block: two strides, the order of a matrix, and the offset.
    io.u32(u.elementStride).s16(u.vectorStride).s16(isRowMajor).u32(u.offset);
    value(io, u);
    io.s16(u.ltcPlace).u32(u.bindingPoint).u16(u.imageTexelFormat).length16(u.usedArraySize);
    placement(io, u, u.linkWord);
    u.stageBits.isRowMajor = isRowMajor;
    u.typeNamePlace = -1;
}

// Also for the arguments of a kernel that is not loaded.
void kernelUniformFields(Stream& io, ztUNIFORM& u, bool isArgument) {
    int16_t isPointer = u.stageBits.isPointer;
    u.magic = ztUNIFORM_MAGIC;
    io.u16(u.type).u16(u.index).length16(u.arrayLength).count16(u.arrayDimCount).u32(u.flags);
    io.u16(u.imageFormat).s16(isPointer).s16(u.precision).exactS16(u.nameLength);
    io.s16(u.pairedSampler).u16(u.auxHalf);
    value(io, u);
    isArgument ? io.zeros(2) : io.s16(u.ltcPlace);
    // What OpenCL tells of an argument: qualifiers, vector width, and the name of its type.
    io.s16(u.argumentQualifiers).s16(u.argumentVectorWidth).u32(u.typeNamePlace).u16(u.category);
    treeLinks(io, u);
    io.s16(u.blockIndex).u32(u.elementStride).u32(u.offset);
    // Only samplers and images have a linkWord. In its place an array of numbers that a link has
    // cut has its usedArraySize.
    const uint32_t category = typeInfoOf(&u).category, length = u.arrayLength;
    const bool isTexture = category >= ztCATEGORY_IMAGE && category <= ztCATEGORY_CL_SAMPLER;
    uint32_t cutTo = u.usedArraySize < length ? u.usedArraySize : 0;
    if (isArgument)
        io.zeros(4).zeros(8);  // as long as a placement
    else
        placement(io, u, isTexture ? u.linkWord : cutTo);
    u.stageBits.isPointer = isPointer;
    u.vectorStride = u.counterBuffer = -1;
    u.usedArraySize = cutTo ? std::min(cutTo, length) : length;
    if (!isArgument) return;
    // It lies in no array yet, and so in no tree and no block.
    u.blockIndex = u.elementStride = u.offset = -1;
    u.firstChild = u.nextSibling = u.prevSibling = u.parent = -1;
}

// The local variables of a graphics shader have a short form, without dimensions.
void variableFields(Stream& io, ztVARIABLE& v, bool isKernel, bool isLocal) {
    const bool isShort = isLocal && !isKernel;
    v.magic = ztVARIABLE_MAGIC;
    io.u16(v.type).length16(v.arrayLength);
    isShort ? io.zeros(2) : io.count16(v.arrayDimCount);
    io.zeros(2).u32(v.tempIndex).exactS16(v.nameLength).s16(v.category);
    treeLinks(io, v);
    isKernel ? io.u16(v.variableQualifiers) : io.zeros(2);
    io.s16(v.precision).s16(v.flags);
    isShort ? io.zeros(2) : io.s16(v.ownerBlock);
    if (isKernel) io.u32(v.arrayStride).u32(v.memoryOffset);
    if (isShort) v.arrayDimCount = 0;
    v.linkedIndex = -1;
}

void descriptionFields(Stream& io, ztDESCRIPTION& d) {
    io.s16(d.descIndex).s16(d.firstMember).s16(d.nextBlock).s16(d.prevBlock);
    d.descWord = ztVARIABLE_BLOCK;
    d.arrayLength = 1;
}

void uniformBlockFields(Stream& io, ztUNIFORM_BLOCK& b, bool isKernel) {
    b.magic = ztUNIFORM_BLOCK_MAGIC;
    io.u16(b.storageKind).u16(b.byteSize);
    descriptionFields(io, b.description);
    io.s16(b.uniformIndex);
    isKernel ? io.zeros(2) : io.s16(b.auxHalf);
    io.exactS16(b.nameLength).u32(b.bindingPoint);
}

void storageBlockFields(Stream& io, ztSTORAGE_BLOCK& b) {
    b.magic = ztSTORAGE_BLOCK_MAGIC;
    uint32_t sizeAbove = b.byteSize >> 16;
    io.u16(b.storageKind).s16(b.blockFlags).u16(b.byteSize);
    descriptionFields(io, b.description);
    io.s16(b.uniformIndex).exactS16(b.nameLength).u16(sizeAbove).u32(b.bindingPoint);
    if (io.isReading()) b.byteSize |= sizeAbove << 16;
    b.linkedIndex = -1;
}

void ioBlockFields(Stream& io, ztIO_BLOCK& b) {
    b.magic = ztIO_BLOCK_MAGIC;
    io.u16(b.storageKind).s16(b.blockFlags).u16(b.byteSize);
    descriptionFields(io, b.description);
    io.s16(b.location)
        .exactS16(b.blockNameLength)
        .exactS16(b.instanceNameLength)
        .u32(b.bindingPoint);
}

template <class Record>
std::span<char> textOf(Record* record) {
    if constexpr (requires { record->names; })
        return {record->names, namesLength(record)};
    else
        return {record->name, nameOf(record).size()};
}

// For an array in which each record names its own slot: puts them there. Two with one index are
// invalid.
template <class Record>
void placeByIndex(Stream& io, Record**& array, uint32_t& size, uint32_t& count, uint32_t slots) {
    Record** placed;
    if (!io.isGood() || !io.check(allocate(slots, &placed))) return;
    for (Record* record : std::span(array, count))
        if (io.require(record->index < slots && !placed[record->index]))
            placed[record->index] = record;
    if (io.isGood()) {
        std::swap(array, placed);
        size = count = slots;
    }
    release(placed);
}

template <class Record>
void numberByPosition(Record** array, uint32_t count) {
    for (uint32_t position = 0; position < count; ++position) array[position]->index = position;
}

}  // namespace

// `fields` works on a copy, so it may also set what a reader does not find in the file.
template <class Record, class Fields>
void Image::record(Record*& slot, Fields fields) {
    alignas(Record) char room[sizeof(Record) + 1] = {};  // with an empty name
    Record& fixed = *reinterpret_cast<Record*>(room);
    if (io_.isWriting()) {
        std::memcpy(room, slot, sizeof(Record));
        renumbering_->apply(fixed);
    }
    fields(fixed);
    if (io_.isReading()) {
        const size_t length = textOf(&fixed).size();
        if (!io_.hasRoomFor(length, 1) ||
            !io_.check(allocateBytes(sizeof(Record) + length + 1, &slot)))
            return;
        std::memcpy(slot, room, sizeof(Record));
    }
    if constexpr (requires { slot->arrayLengths; })
        io_.array(slot->arrayLengths, fixed.arrayDimCount);
    io_.padded(textOf(slot).data(), textOf(slot).size());
}

template <class Record>
bool Image::isStored(const Record* record) const {
    if constexpr (std::is_same_v<Record, ztVARIABLE>) return record && renumbering_->keeps(record);
    return record;
}

// An array has room for `size` records, and `slots` are in use, of which some may be empty. `count`
// records are stored: those that there are, or into a new array.
template <class Record, class Fields>
void Image::records(Record**& array, uint32_t& size, uint32_t& slots, uint32_t count,
                    uint32_t leastSize, Fields fields) {
    if (io_.isWriting()) {
        for (Record*& slot : std::span(array, slots))
            if (slot) fields(slot);
        return;
    }
    if (!io_.prepare(array, count, leastSize)) return;
    size = count;
    while (slots < count && io_.isGood()) fields(array[slots++]);
}

// A count and the records; gives the count.
template <class Record, class Fields>
uint32_t Image::section(Record**& array, uint32_t& size, uint32_t& slots, uint32_t leastSize,
                        Fields fields) {
    uint32_t count =
        std::count_if(array, array + slots, [&](Record* one) { return isStored(one); });
    // Other records name a block by its position, so none may be missing.
    if constexpr (requires { array[0]->description; }) io_.require(count == slots);
    io_.count16(count);
    records(array, size, slots, count, leastSize, [&](Record*& slot) {
        if (io_.isReading() || isStored(slot)) record(slot, fields);
    });
    // An output and a kernel program's uniform have their indices in the file.
    if constexpr (!std::is_same_v<Record, ztUNIFORM> && !std::is_same_v<Record, ztOUTPUT>)
        if (io_.isReading() && io_.isGood()) numberByPosition(array, slots);
    return count;
}

void Image::attributes() {
    ztSHADER& s = *shader_;
    const auto fields = [&](ztATTRIBUTE& attribute) { attributeFields(io_, attribute, isKernel_); };
    if (isKernel_) {
        section(s.attributes, s.attributeArraySize, s.attributeCount, kAttributeSize, fields);
        return;
    }
    uint32_t count = attributesOf(shader_).count();
    uint32_t slots = s.attributeCount;
    io_.count16(count).count16(slots);
    records(s.attributes, s.attributeArraySize, s.attributeCount, count, kAttributeSize,
            [&](ztATTRIBUTE*& slot) { record(slot, fields); });
    if (io_.isReading())
        placeByIndex(io_, s.attributes, s.attributeArraySize, s.attributeCount, slots);
}

void Image::uniforms() {
    ztSHADER& s = *shader_;
    const uint32_t count = section(
        s.uniforms, s.uniformArraySize, s.uniformCount, kUniformSize, [&](ztUNIFORM& uniform) {
            isKernel_ ? kernelUniformFields(io_, uniform, /*isArgument=*/false)
                      : graphicsUniformFields(io_, uniform);
        });
    if (io_.isReading() && io_.isGood() && !isKernel_) numberByPosition(s.uniforms, s.uniformCount);
    if (!count) return;  // each block has a uniform for its address
    section(s.uniformBlocks, s.uniformBlockArraySize, s.uniformBlockCount, kBlockSize,
            [&](ztUNIFORM_BLOCK& block) { uniformBlockFields(io_, block, isKernel_); });
}

// What the image left out is an empty slot again.
void Image::placeKernelUniforms() {
    ztSHADER& s = *shader_;
    if (!io_.isGood() || !s.uniformCount || !areUniformsNumberedByPosition(shader_)) return;
    uint32_t slots = 0;
    for (const ztUNIFORM* uniform : uniformsOf(shader_))
        slots = std::max(slots, uniform->index + 1u);
    placeByIndex(io_, s.uniforms, s.uniformArraySize, s.uniformCount, slots);
}

void Image::outputs() {
    ztSHADER& s = *shader_;
    const uint32_t count = section(s.outputs, s.outputArraySize, s.outputCount, kOutputSize,
                                   [&](ztOUTPUT& output) { outputFields(io_, output, isKernel_); });
    // In the form for kernels, only an OpenCL program may do without outputs, and without
    // variables.
    if (io_.isWriting() || !io_.require(count || !isKernel_ || s.type == ztSHADER_TYPE_CL)) return;
    // The image has neither the elements' numbers nor, for colours, their locations.
    const ztOUTPUT* previous = nullptr;
    int32_t colorCount = 0;
    for (ztOUTPUT* output : outputsOf(shader_)) {
        if (previous && haveOneName(previous, output))
            output->arrayIndex = previous->arrayIndex + 1;
        if (!isKernel_ && s.type == ztSHADER_TYPE_FRAGMENT && isBuiltin(output, ztBUILTIN_COLOR))
            output->location = colorCount++;
        previous = output;
    }
}

// Besides the locations in its records, a shader has a list of those of all inputs, and one of
// those of all outputs. The image has one number for each, and a reader puts that into both. A list
// that is empty stays so.
void Image::locations() {
    ztSHADER& s = *shader_;
    // Writes or reads how many numbers follow: none, or `full`. Makes a reader's list, and says
    // whether to go on with the numbers.
    const auto begin = [&](int32_t*& list, uint32_t& size, uint32_t& entries, uint32_t full) {
        uint32_t count = entries ? full : 0;
        io_.count16(count);
        if (!count || !io_.require(count == full)) return false;
        if (io_.isReading() && io_.prepare(list, count, sizeof(int16_t))) size = entries = count;
        return io_.isGood();
    };
    if (begin(s.inputLocations, s.inputLocationArraySize, s.inputLocationCount, s.attributeCount)) {
        // By slot. The shader's list is in the order in which locations were given, so those of the
        // records are written.
        for (uint32_t slot = 0; slot < s.attributeCount; ++slot) {
            int32_t none = 0;
            int32_t& location = s.attributes[slot] ? s.attributes[slot]->location : none;
            io_.s16(location);
            if (io_.isReading()) s.inputLocations[slot] = location;
        }
    }
    if (!begin(s.outputLocations, s.outputLocationArraySize, s.outputLocationCount,
               outputsOf(shader_).count()))
        return;
    // This list goes by slot, since an output gets its location when it is added. Empty slots are
    // left out of the image, as they are among its outputs, and a shader that was read has none.
    for (uint32_t slot = 0; slot < s.outputCount; ++slot) {
        if (!s.outputs[slot]) continue;
        int32_t& own = s.outputs[slot]->location;
        // A writer's list may be too short. That of a reader has just got a place for each output.
        const bool isListed = slot < s.outputLocationCount;
        io_.s16(isListed ? s.outputLocations[slot] : own);
        if (io_.isReading()) own = s.outputLocations[slot];
    }
}

// Storage and io blocks are stored only beside variables. For a shader that has blocks alone an
// unused variable is written, so that they are not lost.
uint32_t Image::variables() {
    ztSHADER& s = *shader_;
    const auto fields = [&](ztVARIABLE& variable) {
        variableFields(io_, variable, isKernel_, /*isLocal=*/false);
    };
    if (io_.isWriting() && !isKernel_ && !variablesOf(shader_).count() &&
        (s.storageBlockCount || s.ioBlockCount)) {
        ztVARIABLE unused = {.ownerBlock = -1,
                             .firstChild = -1,
                             .nextSibling = -1,
                             .prevSibling = -1,
                             .parent = -1,
                             .flags = ztVARIABLE_FLAG_COMPILER_MADE | ztVARIABLE_FLAG_UNUSED,
                             .arrayLength = 1,
                             .tempIndex = ztNO_TEMP};
        ztVARIABLE* only = &unused;
        ztVARIABLE** variables = &only;
        uint32_t count = 1;
        return section(variables, count, count, kVariableSize, fields);
    }
    const uint32_t count =
        section(s.variables, s.variableArraySize, s.variableCount, kVariableSize, fields);
    io_.require(io_.isWriting() || count || !isKernel_ || s.type == ztSHADER_TYPE_CL);
    return count;
}

void Image::storageAndIoBlocks(bool hasVariables) {
    ztSHADER& s = *shader_;
    if (hasVariables)
        section(s.storageBlocks, s.storageBlockArraySize, s.storageBlockCount, kBlockSize,
                [&](ztSTORAGE_BLOCK& block) { storageBlockFields(io_, block); });
    io_.u16(s.frontEndWord).u16(s.frontEndHalf);
    if (hasVariables)
        section(s.ioBlocks, s.ioBlockArraySize, s.ioBlockCount, kBlockSize,
                [&](ztIO_BLOCK& block) { ioBlockFields(io_, block); });
}

void Image::localVariables(ztFUNCTION* routine, uint32_t count) {
    uint32_t size;
    records(routine->localVariables, size, routine->localVariableCount, count, kVariableSize,
            [&](ztVARIABLE*& slot) {
                record(slot, [&](ztVARIABLE& local) {
                    variableFields(io_, local, isKernel_, /*isLocal=*/true);
                });
            });
}

// Once a kernel is loaded the arguments are among the shader's uniforms, and only named here.
void Image::uniformArguments(ztKERNEL_FUNCTION* kernel, uint32_t count) {
    const bool isLoaded = shader_->flags & ztSHADER_FLAG_LOADED_KERNEL;
    records(kernel->uniformArguments, kernel->uniformArgumentArraySize,
            kernel->uniformArgumentCount, count, isLoaded ? sizeof(uint16_t) : kUniformSize,
            [&](ztUNIFORM*& slot) {
                if (!isLoaded)
                    return record(slot, [&](ztUNIFORM& one) {
                        kernelUniformFields(io_, one, /*isArgument=*/true);
                    });
                uint16_t number = slot ? slot->index : 0;
                io_.u16(number);
                if (io_.isReading()) slot = uniformByNumber(shader_, number);
            });
}

}  // namespace tzc::sl
