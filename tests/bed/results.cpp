/*
 * Boils down what the library produces in a test to a set of 64-bit hashes, and adds these up on
 * request. The public functions turn what they get into bytes or printed text, which end up in
 * note and so in one set shared by all threads. What can be saved is also loaded and saved once
 * more, so that a loss on the way back changes the number too. Tests whose allocations may fail
 * add nothing. takeResults empties the set, so a test that wants its own number has to call it
 * after its last result and before the next test notes one.
 */
#include "bed/results.h"

#include <array>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <numeric>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "hep_test.h"
#include "profile/debuginfo/debuginfo.h"
#include "tzc/legacy/binary.h"
#include "tzc/legacy/dump.h"
#include "tzc/legacy/shader.h"
#include "tzc/nur/dump.h"
#include "tzc/nur/shader.h"
#include "tzc/program_profile.h"
#include "tzc/shader_api.h"

namespace {

// Held wherever noted is touched, in note and in takeResults.
std::mutex mutex;
// The same result counts once: tests with failing allocations begin again as often as a build has
// allocations.
std::set<uint64_t> noted;

void note(std::string_view bytes) {
    // FNV-1a, which depends on the order of the bytes. An empty text has a hash as well, so noting
    // it is not the same as noting nothing.
    uint64_t hash = 0xcbf29ce484222325;
    for (const unsigned char byte : bytes) hash = (hash ^ byte) * 0x100000001b3;
    const std::lock_guard lock(mutex);
    // The shift binds tighter than the xor: the upper half is mixed into the lower one and itself
    // stays as it is, so two different hashes remain different.
    noted.insert(hash ^ hash >> 32);
}

// For `./dev changes`
bool isPrinted() {
    // The environment is read once, at the first call. A variable that is set but empty counts as
    // set.
    static const bool isIt = std::getenv("TZC_PRINT_RESULTS");
    return isIt;
}

void print(std::string_view bytes) {
    std::printf("%zu bytes\n", bytes.size());
    for (size_t i = 0; i < bytes.size(); i += sizeof(uint32_t)) {
        // Starts at zero because the last word may be short: of 6 bytes, the second word gets two,
        // and the rest of it stays zero.
        uint32_t word = 0;
        std::memcpy(&word, &bytes[i], std::min(sizeof word, bytes.size() - i));
        // A row has eight words of four bytes, so the one at offset 28, 60 or 92 ends its line.
        std::printf("%08x%c", word, i % 32 == 28 ? '\n' : ' ');
    }
    std::puts("");
}

// Notes two things about the shader that comes back: the bytes it saves to, and its verbose dump.
void noteReloaded(void* saved, uint32_t size) {
    NUR_Shader* loaded = nullptr;
    if (tzcLoadShaderFromBinary(saved, size, &loaded, false) != ztSTATUS_OK || !loaded) return;
    void* again = nullptr;
    uint32_t sizeAgain = 0;
    if (tzcSaveShaderToBinary(loaded, &again, &sizeAgain) == ztSTATUS_OK)
        note({static_cast<char*>(again), sizeAgain});
    (void)ztoOS_Free(nullptr, again);
    // Set on the loaded copy, which is destroyed below, so the shader of the test keeps its own
    // setting.
    loaded->dumper->verbose = true;
    note(hepTestPrintedBy([&] { (void)NUR_Shader_Dump(nullptr, "", loaded, false); }));
    (void)tzcDestroyShader(loaded);
}

// Shaders are saved without it.
void noteDebugInfo(TZC_DI_CONTEXT* info) {
    // The first call, without a buffer, only yields the size; the second one writes.
    uint32_t size = 0;
    (void)tzcDISaveDebugInfo(info, nullptr, &size);
    std::vector<uint8_t> saved(size);
    // Passed by its address, so the call may move it. The note below therefore starts from the
    // vector and not from here.
    uint8_t* cursor = saved.data();
    (void)tzcDISaveDebugInfo(info, &cursor, nullptr);
    note({reinterpret_cast<char*>(saved.data()), saved.size()});
    if (!isPrinted()) return;
    tzcDIDumpDIETree(info, 0, UINT32_MAX);
    tzcDIDumpLineTable(info);
}

void notePrinted(uint32_t kind, const void* profile) {
    TZC_HW_CONFIG chip = {*ztGetHWCaps()};
    const TZC_SYSTEM_CONTEXT context = {.hwConfig = &chip};
    // A single profile is treated as a row of one. A kernel's profile goes through the same cast,
    // so its shader profile has to lie at its very start. For a program the row is replaced by its
    // stages.
    std::span stages(static_cast<const TZC_SHADER_EXECUTABLE_PROFILE*>(profile), 1);
    if (kind == TZC_EP_PROGRAM)
        stages = static_cast<const TZC_PROGRAM_EXECUTABLE_PROFILE*>(profile)->stages;
    for (const TZC_SHADER_EXECUTABLE_PROFILE& sep : stages)
        note(hepTestPrintedBy([&] { (void)tzcPrintSEP(&context, &sep, nullptr); }));
}

// Of a kernel only the profile of its stage is saved.
void noteArguments(const TZC_KERNEL_EXECUTABLE_PROFILE& kep) {
    // Gathers all in one text, beginning with the raw bytes of the constant memory.
    std::string text(reinterpret_cast<const char*>(kep.constantMemory), kep.constantMemorySize);
    const auto add = [&text](std::initializer_list<uint32_t> words) {
        // The space keeps neighbours apart: without it, 1 and 23 would read like 12 and 3.
        for (const uint32_t word : words) text += std::to_string(word) + ' ';
    };
    // Of a mapping only the register and the channels of its first constant count; a null one adds
    // nothing.
    const auto addPlace = [&](const TZC_CONST_SUB_ARRAY_MAPPING* place) {
        if (place) add({place->hwFirstConstLoc.hwRegNo, place->hwFirstConstLoc.validChannelMask});
    };
    add({kep.usesPrintf, kep.countOfImageArguments, kep.countOfSamplerArguments,
         kep.privateMemorySize, kep.propertyFlags});
    for (const TZC_KEP_PROPERTY& property : kep.properties)
        add({property.type, property.countOfValues, property.values[0], property.values[1],
             property.values[2]});
    for (const TZC_KEP_ARGUMENT& argument : std::span(kep.arguments, kep.countOfArguments)) {
        add({argument.number, argument.isImage, argument.isSampler, argument.isPointerArgument,
             argument.type, argument.addressSpace, argument.typeQualifier,
             argument.typeQualifierCopy});
        // A null name must not reach the string, which would read through it.
        for (const char* name : {argument.name, argument.typeName}) text += name ? name : "none";
    }
    for (const TZC_KEP_IMAGE_ARGUMENT& image : std::span(kep.images, kep.countOfImages)) {
        add({image.imageNumber, image.hasNoSampler, image.samplerNumber, image.ownSamplerWord,
             image.pairedSamplerWord});
        for (const uint32_t word : image.imageInfo) add({word});
        addPlace(image.descriptor);
    }
    for (const auto& constant : std::span(kep.constants, kep.countOfConstants)) {
        add({constant.number});
        addPlace(constant.value);
    }
    // By way of noteResult and not note, so that the text is printed too when that is asked for.
    noteResult(text);
}

void noteReloaded(const ztSHADER* shader) {
    // Kernels take the Ex functions both ways, since saving and loading must use the same format.
    const bool isKernel = shader->type == ztSHADER_TYPE_CL;
    const auto save = isKernel ? ztSHADER_SaveEx : ztSHADER_Save;
    const auto load = isKernel ? ztSHADER_LoadEx : ztSHADER_Load;
    uint32_t size = 0;
    ztSHADER* loaded = nullptr;
    if (save(shader, nullptr, &size) != ztSTATUS_OK ||
        ztSHADER_Construct(ztSHADER_TYPE_PRECOMPILED, &loaded) != ztSTATUS_OK)
        return;
    std::string bytes(size, '\0');
    const bool isSaved = save(shader, bytes.data(), &size) == ztSTATUS_OK;
    if (isSaved) note(bytes);
    // The size is asked for again, because the loaded shader may save to another length than the
    // first.
    if (isSaved && load(loaded, bytes.data(), bytes.size()) == ztSTATUS_OK &&
        save(loaded, nullptr, &size) == ztSTATUS_OK) {
        std::string again(size, '\0');
        if (save(loaded, again.data(), &size) == ztSTATUS_OK) note(again);
    }
    (void)ztSHADER_Destroy(loaded);
}

// Pointers differ from run to run.
template <class Record, class... Pointers>
void add(std::string& text, const Record& record, Pointers Record::*... pointers) {
    // Works on a copy, so clearing the pointers leaves the record itself intact. All other bytes
    // count, so a caller has to name each member that holds an address, or the hash changes from
    // run to run.
    std::array<char, sizeof(Record)> bytes;
    std::memcpy(bytes.data(), &record, bytes.size());
    // Without any pointers to clear, the fold below is empty and nothing uses this.
    [[maybe_unused]] auto* const copy = reinterpret_cast<Record*>(bytes.data());
    (std::memset(&(copy->*pointers), 0, sizeof(Pointers)), ...);
    text.append(bytes.data(), bytes.size());
}

template <class Record, class... Pointers>
void addAll(std::string& text, Record* const* records, uint32_t count,
            Pointers Record::*... pointers) {
    // The sign tells where the gaps are: records A, null, B give +A-+B, and A, B, null give +A+B-,
    // though the same bytes were added.
    for (const Record* record : std::span(records, count)) {
        text += record ? '+' : '-';
        if (record) add(text, *record, pointers...);
    }
}

// Profile is deduced from finalize, and nothing compares it with kind. The two must match, or the
// loader fills an object of another type.
template <class Profile>
void noteReloaded(uint32_t kind, std::string_view saved, ztSTATUS (*finalize)(Profile*)) {
    Profile profile = {};
    (void)tzcLoadEPFromBinary(kind, reinterpret_cast<const uint8_t*>(saved.data()), saved.size(),
                              &profile);
    uint8_t* again = nullptr;
    const uint32_t size = tzcSaveEPToBinary(kind, &profile, &again, 0);
    note({reinterpret_cast<char*>(again), size});
    (void)ztoOS_Free(nullptr, again);
    (void)finalize(&profile);
}

}  // namespace

void noteResult(std::string_view bytes) {
    if (hepTestMayFailAllocations()) return;
    note(bytes);
    // Happens at each call, even when the set already has the hash.
    if (isPrinted()) print(bytes);
}

void noteResult(const NUR_Shader* original) {
    if (hepTestMayFailAllocations()) return;
    auto* const shader = const_cast<NUR_Shader*>(original);
    // Zero while the shader is saved, so that the bytes do not depend on its id. It is put back
    // before the status is looked at, so that the early return leaves the shader unchanged too.
    const uint32_t id = std::exchange(shader->id, 0);
    void* saved = nullptr;
    uint32_t size = 0;
    const ztSTATUS status = tzcSaveShaderToBinary(shader, &saved, &size);
    shader->id = id;
    if (status != ztSTATUS_OK) return;
    note({static_cast<char*>(saved), size});
    noteReloaded(saved, size);
    (void)ztoOS_Free(nullptr, saved);
    if (shader->debugInfo) noteDebugInfo(shader->debugInfo);
    if (isPrinted()) (void)NUR_Shader_Dump(nullptr, "", shader, false);
}

void noteRecords(const ztSHADER& shader) {
    if (hepTestMayFailAllocations()) return;
    std::string text;
    // The members listed here are blanked in the copy; the counts are not, so they are noted with
    // the rest. What some of the lists hold follows below, record by record.
    add(text, shader, &ztSHADER::id, &ztSHADER::constantUboData, &ztSHADER::constantMemory,
        &ztSHADER::typeNameBuffer, &ztSHADER::attributes, &ztSHADER::builtinInputs,
        &ztSHADER::uniforms, &ztSHADER::uniformBlocks, &ztSHADER::inputLocations,
        &ztSHADER::outputLocations, &ztSHADER::outputs, &ztSHADER::variables,
        &ztSHADER::storageBlocks, &ztSHADER::ioBlocks, &ztSHADER::functions,
        &ztSHADER::currentFunction, &ztSHADER::kernelFunctions, &ztSHADER::currentKernelFunction,
        &ztSHADER::labels, &ztSHADER::code, &ztSHADER::instructionMoveMap,
        &ztSHADER::ltcCodeUniformIndex, &ztSHADER::ltcExpressions, &ztSHADER::ltcValues,
        &ztSHADER::codeIndexLists, &ztSHADER::feedbackVaryings, &ztSHADER::feedbackInfos,
        &ztSHADER::feedbackStateUniform, &ztSHADER::feedbackBufferUniform,
        &ztSHADER::feedbackBufferUniforms, &ztSHADER::source, &ztSHADER::libLinkMaps,
        &ztSHADER::debugInfo);
    addAll(text, shader.attributes, shader.attributeCount);
    addAll(text, shader.builtinInputs, shader.builtinInputCount);
    addAll(text, shader.outputs, shader.outputCount);
    addAll(text, shader.uniforms, shader.uniformCount, &ztUNIFORM::arrayLengths,
           &ztUNIFORM::addressChainNext);
    addAll(text, shader.variables, shader.variableCount, &ztVARIABLE::arrayLengths);
    addAll(text, shader.uniformBlocks, shader.uniformBlockCount, &ztUNIFORM_BLOCK::members);
    addAll(text, shader.storageBlocks, shader.storageBlockCount, &ztSTORAGE_BLOCK::members);
    addAll(text, shader.ioBlocks, shader.ioBlockCount);
    // Of the instructions themselves, only the source location is added here.
    for (const ztSL_INSTRUCTION& inst : std::span(shader.code, shader.codeCount))
        text += std::to_string(inst.srcLoc) + ' ';
    note(text);
}

void noteResult(const ztSHADER* shader) {
    if (hepTestMayFailAllocations()) return;
    // Comes before the saving, so the records count even when the shader cannot be saved.
    noteRecords(*shader);
    uint32_t size = 0;
    if (ztSHADER_SaveEx(shader, nullptr, &size) != ztSTATUS_OK) return;
    std::string bytes(size, '\0');
    if (ztSHADER_SaveEx(shader, bytes.data(), &size) == ztSTATUS_OK) {
        note(bytes);
        noteReloaded(shader);
    }
    if (isPrinted()) ztDump_Shader(nullptr, "", nullptr, shader, true);
}

void noteProfile(uint32_t kind, const void* profile) {
    if (hepTestMayFailAllocations()) return;
    uint8_t* saved = nullptr;
    const uint32_t size = tzcSaveEPToBinary(kind, profile, &saved, 0);
    // Only a view of the saved bytes, which is why they are freed at the very end, after the
    // reloading.
    const std::string_view bytes = {reinterpret_cast<char*>(saved), size};
    noteResult(bytes);
    notePrinted(kind, profile);
    // Each kind goes with the finalizer of its own profile type, from which the template takes the
    // type to load into.
    if (kind == TZC_EP_PROGRAM) noteReloaded(kind, bytes, tzcFinalizePEP);
    if (kind == TZC_EP_SHADER) noteReloaded(kind, bytes, tzcFinalizeSEP);
    if (kind == TZC_EP_KERNEL) {
        noteReloaded(kind, bytes, tzcFinalizeKEP);
        noteArguments(*static_cast<const TZC_KERNEL_EXECUTABLE_PROFILE*>(profile));
    }
    (void)ztoOS_Free(nullptr, saved);
}

void noteStates(const TZC_HW_PIPELINE_SHADERS_STATES& states) {
    noteResult({reinterpret_cast<char*>(states.stateBuffer), states.stateBufferSize});
    noteResult({reinterpret_cast<char*>(states.stateDelta), states.stateDeltaSize});
    // The hints count only up to instMemNode; that member and those after it are left out.
    noteResult({reinterpret_cast<const char*>(&states.hints), offsetof(ztHINTS, instMemNode)});
}

uint64_t takeResults() {
    const std::lock_guard lock(mutex);
    // Taken and emptied in one step under the lock, so a hash noted by another thread falls either
    // into this sum or into the next.
    const std::set<uint64_t> all = std::exchange(noted, {});
    // The start value makes this a 64-bit sum, which wraps around on overflow and does not depend
    // on the order.
    return std::accumulate(all.begin(), all.end(), uint64_t{0});
}
