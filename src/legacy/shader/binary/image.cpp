// The sections of an image in their order, and all that follows the declarations.
#include "legacy/shader/binary/image.h"

#include "legacy/shader/code/builder.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/operand.h"
#include "profile/debuginfo/debuginfo.h"

namespace tzc::sl {

namespace {

// The least that a record of each kind takes, as in records.cpp.
constexpr uint32_t kFunctionSize = 42;
constexpr uint32_t kKernelSize = 54;
constexpr uint32_t kArgumentSize = 12;
constexpr uint32_t kImageSamplerSize = 16;
constexpr uint32_t kVaryingSize = 16;
constexpr uint32_t kListEntrySize = 12;

// Keeps the source text from being read at a glance.
constexpr uint8_t kSourceMask = 0xa5;

template <class Routine, class Transfer>
void routines(Stream& io, Routine**& array, uint32_t& size, uint32_t& slots, uint32_t leastSize,
              Transfer transfer) {
    uint32_t count = Members<Routine>(array, slots).count();
    io.count16(count);
    if (io.isReading() && io.prepare(array, count, leastSize)) size = slots = count;
    for (Routine*& slot : std::span(array, slots))
        if (io.isGood() && (slot || io.isReading())) transfer(slot);
}

// The array comes before its count, so that a count never stands without one.
template <class Element, class Transfer>
void elements(Stream& io, Element*& array, uint32_t& size, uint32_t& field, uint32_t count,
              uint32_t storedSize, Transfer transfer) {
    if (!io.prepare(array, count, storedSize)) return;
    if (io.isReading()) size = field = count;
    for (Element& element : std::span(array, count)) transfer(element);
}

}  // namespace

// The two forms have no mark, so a reader must be told which it gets. Sections that one of them
// lacks are lost, as the storage blocks of a kernel program are.
void Image::transfer() {
    io_.u32(shader_->samplerIndex);
    attributes();
    uniforms();
    outputs();
    if (isKernel_) {
        variables();
        functions();
        kernels();
        kernelMemory();
        layout();
        code();
        loadTimeConstants();
        io_.u32(shader_->typeNameBufferSize);
        io_.array(shader_->typeNameBuffer, shader_->typeNameBufferSize, /*spare=*/1);
        io_.zeros(shader_->typeNameBufferSize % 2);
        source();
        debugInfo();
    } else {
        locations();
        storageAndIoBlocks(variables());
        functions();
        layout();
        feedback();
        code();
        loadTimeConstants();
        source();
        for (ztINDEX_LIST*& head : shader_->codeIndexLists) list(head, /*namesUniforms=*/false);
        io_.u32(shader_->shaderId);
    }
}

void Image::functions() {
    routines(io_, shader_->functions, shader_->functionArraySize, shader_->functionCount,
             kFunctionSize, [&](ztFUNCTION*& slot) { function(slot); });
}

void Image::kernels() {
    ztSHADER& s = *shader_;
    io_.count16(s.maxKernelFunctionArgs);
    if (io_.isReading()) placeKernelUniforms();
    routines(io_, s.kernelFunctions, s.kernelFunctionArraySize, s.kernelFunctionCount, kKernelSize,
             [&](ztKERNEL_FUNCTION*& slot) { kernel(slot); });
    io_.require(io_.isWriting() || s.type == ztSHADER_TYPE_CL ||
                (!s.maxKernelFunctionArgs && !s.kernelFunctionCount));
}

// A function or kernel is stored as its fields, its name and its lists. A reader can only make the
// record when it has read the length of the name, which is one of the fields. So function() and
// kernel() go in three steps:
//
//                          a writer                    a reader
//     the fields           takes a copy of the record  fills an empty copy
//     recordAndName()      writes the name             makes the record from the copy, in `slot`
//     the lists            writes those of the record  fills those of the record
bool Image::recordAndName(ztFUNCTION*& slot, const ztFUNCTION& fields, uint32_t magic) {
    if (!io_.require(fields.nameLength >= 0) || !io_.hasRoomFor(fields.nameLength, 1)) return false;
    if (io_.isReading()) {
        const std::string_view name(reinterpret_cast<const char*>(io_.cursor()), fields.nameLength);
        if (!io_.check(newRoutine(magic, name, &slot))) return false;
        copyPlainFields(slot, &fields);
        slot->label = fields.label;
    }
    return io_.padded(slot->name, slot->nameLength).isGood();
}

void Image::function(ztFUNCTION*& slot) {
    ztFUNCTION f = slot ? *slot : ztFUNCTION{};
    uint32_t localCount = localVariablesOf(&f).count();
    io_.count16(f.argumentCount).u16(f.packedAwayArgumentCount).count16(localCount).zeros(2);
    io_.u32(f.firstTemp).u32(f.lastTemp).u32(f.tempCount).u32(f.codeStart).u32(f.codeLength);
    io_.exactS16(f.label).exactS16(f.nameLength).u32(f.flags).u32(f.kind);
    isKernel_ ? io_.u16(f.debugEntry) : io_.zeros(2);
    if (!recordAndName(slot, f, ztFUNCTION_MAGIC)) return;

    arguments(slot, f.argumentCount);
    localVariables(slot, localCount);
}

void Image::kernel(ztKERNEL_FUNCTION*& slot) {
    ztKERNEL_FUNCTION k = slot ? *slot : ztKERNEL_FUNCTION{};
    ztFUNCTION& f = k.function;
    uint32_t uniformCount = uniformArgumentsOf(&k).count();
    uint32_t localCount = localVariablesOf(&f).count();
    io_.count16(f.argumentCount).exactS16(f.label).u32(k.localMemorySize).count16(uniformCount);
    io_.u16(k.samplerArgumentCount).count16(k.imageSamplerCount).count16(localCount);
    io_.u32(f.firstTemp).u32(f.lastTemp).u32(f.tempCount);
    io_.count16(k.propertyCount).count16(k.propertyValueCount);
    io_.u32(f.codeStart).u32(f.codeLength).u32(k.codeEnd).u16(k.isMain).u16(f.debugEntry);
    io_.exactS16(f.nameLength).u32(f.flags);
    // The record of a kernel begins with that of a function.
    ztFUNCTION*& functionSlot = reinterpret_cast<ztFUNCTION*&>(slot);
    if (!recordAndName(functionSlot, f, ztKERNEL_FUNCTION_MAGIC)) return;
    if (io_.isReading()) {
        slot->shader = shader_;
        copyPlainFields(slot, &k);  // what only kernels have
    }

    arguments(&slot->function, f.argumentCount);
    uniformArguments(slot, uniformCount);
    elements(io_, slot->imageSamplers, slot->imageSamplerArraySize, slot->imageSamplerCount,
             k.imageSamplerCount, kImageSamplerSize, [&](ztIMAGE_SAMPLER& pair) {
                 io_.zeros(4).u32(pair.isConstantSampler).u8(pair.image).zeros(3).u32(pair.sampler);
             });
    localVariables(&slot->function, localCount);
    elements(io_, slot->properties, slot->propertyArraySize, slot->propertyCount, k.propertyCount,
             sizeof(ztKERNEL_PROPERTY),
             [&](ztKERNEL_PROPERTY& property) { io_.u32(property.type).u32(property.valueCount); });
    elements(io_, slot->propertyValues, slot->propertyValueArraySize, slot->propertyValueCount,
             k.propertyValueCount, sizeof(uint32_t), [&](uint32_t& value) { io_.u32(value); });
}

void Image::arguments(ztFUNCTION* routine, uint32_t count) {
    elements(io_, routine->arguments, routine->argumentArraySize, routine->argumentCount, count,
             kArgumentSize, [&](ztFUNCTION_ARGUMENT& own) {
                 ztFUNCTION_ARGUMENT a = own;
                 if (io_.isWriting()) renumbering_->apply(a);
                 io_.u32(a.temp).u8(a.enable).u8(a.qualifier).u8(a.precision).u8(a.flags);
                 io_.s16(a.variableIndex).zeros(2);
                 if (io_.isReading()) own = a;
             });
}

void Image::kernelMemory() {
    io_.count16(shader_->privateMemorySize).count16(shader_->constantMemorySize);
    io_.array(reinterpret_cast<uint8_t*&>(shader_->constantMemory), shader_->constantMemorySize);
    io_.zeros(shader_->constantMemorySize % 2);
}

void Image::layout() {
    ztSHADER& s = *shader_;
    auto& [localSize, isSizeDeclared] = s.layout.compute;
    io_.u16(s.constVectorUniformCount).u16(s.ltcUniformNameCount);
    io_.u32(s.tempRegCount).u32(s.sharedTempCount);
    if (isKernel_) {
        io_.u16(isSizeDeclared).u16(s.inputPatchVertices).u16(s.workGroupSize);
        io_.bytes(s.workGroupCutFactors, sizeof s.workGroupCutFactors).u32(s.optimizationOption);
        return;
    }
    io_.u32(s.constantUboIndex).u32(s.earlyFragTest).u32(s.usesLastFragData);
    if (s.type == ztSHADER_TYPE_COMPUTE) {
        io_.bytes(localSize, sizeof localSize).u32(isSizeDeclared);
        io_.u32(s.inputPatchVertices).u32(s.workGroupSize);
        io_.bytes(s.workGroupCutFactors, sizeof s.workGroupCutFactors);
    }
    io_.u32(s.notStagesRelatedLinkError);
}

void Image::feedback() {
    ztSHADER& s = *shader_;
    const auto hasName = [](const ztFEEDBACK_VARYING& varying) { return varying.name != nullptr; };
    uint32_t count = std::ranges::count_if(feedbackVaryingsOf(shader_), hasName);
    io_.count16(count).u16(s.feedbackBufferMode);
    if (io_.isReading() && io_.prepare(s.feedbackVaryings, count, kVaryingSize))
        s.feedbackVaryingCount = count;
    for (ztFEEDBACK_VARYING& v : feedbackVaryingsOf(shader_)) {
        if (io_.isWriting() && !v.name) continue;
        int32_t output = io_.isWriting() ? renumbering_->outputPosition(v.output) : 0;
        uint32_t length = io_.isWriting() ? std::strlen(v.name) : 0;
        io_.count16(output).length16(v.elementCount).s16(v.isWholeOutput).s16(v.isArray);
        io_.s16(v.isIndexed).s16(v.element).s16(v.endOfBuffer).count16(length);
        io_.array(v.name, length, /*spare=*/1).zeros(length % 2);
        if (io_.isReading()) v.output = outputsOf(shader_).at(output);
        if (io_.isGood() && v.name) io_.require(std::strlen(v.name) == length);
    }
}

// In the form for kernels a program without code is refused. A kernel that does nothing may have
// none left, and is written with a NOP.
void Image::code() {
    const ztSL_INSTRUCTION nop = instruction(ztSL_NOP);
    std::span<const ztSL_INSTRUCTION> stored = codeSlotsOf(shader_);
    if (io_.isWriting() && isKernel_ && stored.empty()) stored = {&nop, 1};
    uint32_t count = stored.size();
    io_.u32(count);
    if (io_.isWriting()) return writeInstructions(stored, /*mayNameLabels=*/true);
    if (io_.require(count || !isKernel_) && io_.array(shader_->code, count).isGood())
        shader_->codeCount = shader_->lastInstruction = count;
}

// An image has no labels, so the writer does to it what packing would do.
void Image::writeInstructions(std::span<const ztSL_INSTRUCTION> code, bool mayNameLabels) {
    uint8_t* const start = io_.cursor();
    for (ztSL_INSTRUCTION inst : code) {
        if (start) renumbering_->apply(inst);
        io_.bytes(&inst, sizeof inst);
    }
    if (!start || !mayNameLabels || !io_.isGood()) return;
    forEachResolvedUser(shader_, [&](uint32_t user, uint32_t target) {
        uint8_t* inst = start + size_t{user} * sizeof(ztSL_INSTRUCTION);
        std::memcpy(inst + offsetof(ztSL_INSTRUCTION, target.index), &target, sizeof target);
    });
}

void Image::loadTimeConstants() {
    ztSHADER& s = *shader_;
    uint32_t count = s.ltcInstructionCount;
    io_.u32(s.ltcUniformCount).u32(s.ltcUniformBegin).u32(count);
    list(s.ltcCodeUniformIndex, /*namesUniforms=*/true);
    if (io_.isWriting())
        return writeInstructions(ltcExpressionsOf(shader_), /*mayNameLabels=*/false);
    if (io_.array(s.ltcExpressions, count).isGood()) s.ltcInstructionCount = count;
}

// A list comes back in reverse. It is only ever searched, so its order means nothing.
void Image::list(ztINDEX_LIST*& head, bool namesUniforms) {
    uint32_t count = 0;
    for ([[maybe_unused]] const ztINDEX_LIST* node : Chain(head)) ++count;
    io_.count16(count).hasRoomFor(count, kListEntrySize);
    for (const ztINDEX_LIST* next = head; count-- && io_.isGood();) {
        ztINDEX_LIST node = next ? *next : ztINDEX_LIST{};
        next = node.next;
        if (io_.isWriting() && namesUniforms)
            node.data[0] = renumbering_->uniformNumber(node.data[0]);
        io_.u32(node.index).u32(node.data[0]).u32(node.data[1]);
        if (io_.isReading())
            io_.check(ztSHADER_InsertList(shader_, &head, node.index, node.data[0], node.data[1]));
    }
}

void Image::source() {
    io_.u32(shader_->sourceSize);
    char* stored = reinterpret_cast<char*>(io_.cursor());
    if (!io_.array(shader_->source, shader_->sourceSize, /*spare=*/1).isGood() || !stored) return;
    for (char& letter : std::span(io_.isReading() ? shader_->source : stored, shader_->sourceSize))
        letter ^= kSourceMask;
}

// A byte in front says whether there is any. Saving writes it too, but loading begins behind it.
void Image::debugInfo() {
    if (io_.isWriting()) {
        uint8_t* cursor = io_.cursor();
        uint32_t size = 0;
        if (io_.isGood()) io_.check(tzcDISaveDebugInfo(shader_->debugInfo, &cursor, &size));
        return io_.advance(size);
    }
    bool isThere = false;
    if (!io_.u8(isThere).isGood() || !isThere) return;
    const uint8_t* cursor = io_.cursor();
    uint32_t left = io_.left();
    io_.check(tzcDILoadDebugInfo(&shader_->debugInfo, &cursor, &left));
    io_.advance(io_.left() - left);
}

}  // namespace tzc::sl
