// States, code and constants of a stage; vertices, fragments and work groups.
#include "bed/program/hardware.h"
#include "bed/watch.h"

#include <algorithm>
#include <cstring>
#include <sstream>

#include "bed/half.h"
#include "codegen/mcode/fields.h"
#include "hep.h"

namespace {

using States = std::map<uint32_t, uint32_t>;

// The states of the stages, in their order.
constexpr uint32_t kCodeAddress[] = {0x21B, 0x5282, 0x52C3, 0x445, 0x40A};
// One entry for each stage, indexed by Stage. Together with kEndPc it bounds the code in codeOf;
// for the two pipes some chips use the states of PipeStates instead.
constexpr uint32_t kStartPc[] = {0x21D, 0x5280, 0x52C1, 0x443, 0x21F};
constexpr uint32_t kEndPc[] = {0x21E, 0x5281, 0x52C2, 0x444, 0x220};
constexpr uint32_t kFirstConstant[] = {0x219, 0x5291, 0x52C9, 0x453, 0x409};
// There is no entry for the fragment stage: thread() takes its count from the hints, so this must
// not be indexed with kFragment. The same holds for kOutputMap, as fragments have no slots to hand
// on.
constexpr uint32_t kTempCount[] = {0x203, 0x5285, 0x52C6, 0x440};
constexpr uint32_t kOutputMap[] = {0x238, 0x5288, 0x52D0, 0x448};
constexpr const char* kStageNames[] = {"vertex", "control", "evaluation", "geometry", "fragment"};

// Those that only the two pipes have.
struct PipeStates {
    // `range` packs the first pc into its low half and the last into its high half. `endInMemory`
    // and `smallEnd` point one behind the last instruction, so codeOf subtracts one from them.
    uint32_t endInMemory, range, smallStart, smallEnd;
};
constexpr PipeStates kVertexPipe = {0x22F, 0x217, 0x20E, 0x200};
constexpr PipeStates kFragmentPipe = {0x424, 0x407, 0x406, 0x400};

constexpr uint32_t kCodeSource = 0x21A;
constexpr uint32_t kVertexInputs = 0x202;
constexpr uint32_t kOldOutputMap = 0x204;
// Four targets share a state, one byte each with the register in the low six bits. Target 5 is
// thus in the second state, from bit 8.
constexpr uint32_t kTargets[] = {0x401, 0x40B};
constexpr uint32_t kHighTargets[] = {0x40D, 0x40E};
constexpr uint32_t kVaryingCounts = 0x2A4;
constexpr uint32_t kVaryingTypes = 0xE30;
constexpr uint32_t kIntegerVaryings = 0x410;
constexpr uint32_t kOldVaryingCounts[] = {0xE08, 0xE0D};
constexpr uint32_t kOldVaryingTypes[] = {0xE0A, 0xE0B, 0xE0E, 0xE15};
constexpr uint32_t kLocalMemory = 0x427;
constexpr uint32_t kFeedbackCount = 0x7040;
constexpr uint32_t kFeedback = 0x7200;

// Of these a chip has one form.
constexpr uint32_t kOldVaryingStates[] = {kOldOutputMap, kOldVaryingCounts[0], kOldVaryingTypes[0]};
// The constructor refuses these on a chip without TZC_HW_VARYING_STATES_V2, and kOldVaryingStates
// on a chip with it.
constexpr uint32_t kNewVaryingStates[] = {0x21C, 0x228, kOutputMap[0], kVaryingCounts,
                                          kVaryingTypes};

constexpr uint32_t kOneConstantWindow = 4;  // unifiedConstMode

// A driver that changes states reads in the hints what they were.
struct RepeatedState {
    // Read with memcpy as one 32-bit word, so the offset must be that of a member of this size.
    uint32_t offset;  // in ztHINTS
    // The state holds the hint minus `less`: with 1, a hint of 40 belongs to a state of 39.
    uint32_t address, firstBit, bitCount, less = 0;
    enum {
        kAlways,
        kByLegacyCode,
        kByNur
    } who = kAlways;
};
// An entry counts only when the commands wrote its state, and `who` can limit it to one of the two
// generators. An address may appear more than once, with different hints.
constexpr RepeatedState kRepeatedStates[] = {
    // The last bit says that some stage has atomics. The stages write the state one after the
    // other.
    {offsetof(ztHINTS, shaderControl), 0x5580, 0, 31},
    {offsetof(ztHINTS, shaderControl), 0x218, 0, 31, 0, RepeatedState::kByLegacyCode},
    {offsetof(ztHINTS, vsInstEnd), 0x217, 16, 16},
    {offsetof(ztHINTS, psInstStart), 0x407, 0, 16},
    {offsetof(ztHINTS, packedPsConstBase), 0x409, 0, 32, 0, RepeatedState::kByLegacyCode},
    {offsetof(ztHINTS, vsOutputSlots), 0x21C, 0, 7},
    {offsetof(ztHINTS, vsTempCount), 0x203, 0, 7},
    {offsetof(ztHINTS, psInstCount), 0x425, 0, 32, 1},
    {offsetof(ztHINTS, samplerBaseOffsets[ztHINTS_STAGE_FRAGMENT]), 0x416, 0, 32, 0,
     RepeatedState::kByNur},
    {offsetof(ztHINTS, psConstRegBase), 0x409, 0, 32},
    {offsetof(ztHINTS, psOutputRegs), 0x401, 0, 32},
};

std::string hex(uint32_t value) {
    return (std::ostringstream() << "0x" << std::hex << value).str();
}

// Copies `count` words, from index `at` on, to consecutive states. A state that was set before
// gets the new value, as on a chip that takes commands in order.
void setStates(States& states, uint32_t address, std::span<const uint32_t> words, size_t at,
               uint32_t count) {
    if (at + count > words.size()) throw McError{"a command that is cut off"};
    for (uint32_t i = 0; i < count; ++i) states[address + i] = words[at + i];
}

// Writes to the source of the code set off flushes, so `flushes` gets the bits of all of them.
States playCommands(std::span<const uint32_t> words, uint32_t& flushes) {
    States states;
    for (size_t at = 0; at < words.size();) {
        // The top six bits of a header are the kind of command, and loading states is the one kind
        // that is accepted here.
        if (words[at] >> 26 != 2) throw McError{"no command: " + hex(words[at])};
        // Ten bits hold the count, and 0 stands for 1024: header bits of 1 give (1 - 1) % 1024 + 1
        // = 1, those of 0 wrap to 1023 + 1. The low half is the first state.
        const uint32_t count = ((words[at] >> 16) - 1) % 1024 + 1, first = words[at] & 0xffff;
        setStates(states, first, words, at + 1, count);
        // One unsigned comparison tests both ends, as the difference wraps to a huge number when
        // `first` is behind kCodeSource. A command for 4 states from 0x218 gives 2 < 4, so the
        // third of its values is the one.
        if (kCodeSource - first < count) flushes |= words[at + 1 + kCodeSource - first];
        // A command with its header fills an even number of words: a count of 1 advances by 2,
        // counts of 2 and 3 by 4. The word of padding is not looked at.
        at += (count + 2) / 2 * 2;
    }
    return states;
}

// A record is the address, the count, that many values and the end mark, hence count + 3 words. An
// empty list gives no states.
States playDelta(std::span<const uint32_t> words) {
    constexpr uint32_t kEnd = 0xFEEFFEEF;
    States states;
    for (size_t at = 0; at < words.size(); at += words[at + 1] + 3) {
        // The order of the tests matters: the first makes sure that the count can be read before
        // the others use it to find the end mark.
        if (at + 2 >= words.size() || at + 2 + words[at + 1] >= words.size() ||
            words[at + 2 + words[at + 1]] != kEnd) {
            throw McError{"a record of the delta list without its end"};
        }
        setStates(states, words[at], words, at + 2, words[at + 1]);
    }
    return states;
}

// `first` is a copy that becomes the result. `second` needs at least as many slots. All bits are
// blended as floats, also those of integers; what needs exact bits is taken from Pixel::flat
// instead.
Drawn::Slots blendSlots(Drawn::Slots first, const Drawn::Slots& second) {
    for (size_t slot = 0; slot < first.size(); ++slot) {
        for (uint32_t channel = 0; channel < 4; ++channel) {
            uint32_t& bits = first[slot][channel];
            bits = std::bit_cast<uint32_t>(blendVertices(
                std::bit_cast<float>(bits), std::bit_cast<float>(second[slot][channel])));
        }
    }
    return first;
}

}  // namespace

// For registers that states or hints name. These can be wrong in the code under test, so a number
// out of range becomes an error rather than an access behind the vector.
McChannels& tempOf(McMachine& thread, uint32_t reg) {
    if (reg < thread.temps.size()) return thread.temps[reg];
    throw McError{"r" + std::to_string(reg) +
                  " is an input or output, and behind the last register"};
}

// Plays the commands into `states`, then checks them against the delta list, the kind of chip and
// the hints, and last copies the video memory that the hints name. Any contradiction throws, so no
// Hardware comes into being from inconsistent input.
Hardware::Hardware(const ztHW_CAPS& caps, std::span<const uint32_t> commands,
                   std::span<const uint32_t> delta, const ztHINTS& hints, bool isLegacyCode)
    : caps_(caps), hints_(hints), isLegacyCode_(isLegacyCode) {
    states = playCommands(commands, flushes_);
    // What is compared is the final value of each state. The two lists may group or order their
    // writes differently.
    if (playDelta(delta) != states) throw McError{"the delta list differs from the commands"};
    // The list is that of the other kind of chip: whatever is in it must not have been written.
    for (const uint32_t state : has(TZC_HW_VARYING_STATES_V2)
                                    ? std::span<const uint32_t>(kOldVaryingStates)
                                    : std::span<const uint32_t>(kNewVaryingStates)) {
        if (states.contains(state)) throw McError{"the chip has no state " + hex(state)};
    }
    for (const auto& [offset, address, firstBit, bitCount, less, who] : kRepeatedStates) {
        // kAlways is 0 and so skips the test of the generator. For kByNur with legacy code, true
        // != false holds and the entry is passed over.
        if (!states.contains(address) ||
            (who && isLegacyCode != (who == RepeatedState::kByLegacyCode)))
            continue;
        uint32_t hint;
        std::memcpy(&hint, reinterpret_cast<const char*>(&hints) + offset, sizeof hint);
        // A field of 31 bits leaves out the top one, so that is masked from the hint too. For
        // narrower fields nothing is masked: a hint with bits above the field is an error.
        const uint32_t unseen = bitCount == 31 ? 1u << 31 : 0;
        if (((hint - less) & ~unseen) != field(address, firstBit, bitCount))
            throw McError{"the hint at " + std::to_string(offset) + " is " + hex(hint) +
                          ", but not state " + hex(address)};
    }
    for (uint32_t slot = 0; slot < ztHINTS_MEMORY_SLOT_COUNT; ++slot) {
        // A slot without such memory has a null node, which mapNode passes over.
        for (void* node :
             {hints.instMemNode[slot], hints.tempSpillNode[slot], hints.immSpillNode[slot]}) {
            mapNode(node);
        }
        // Behind the count of threads, whatever others have left.
        if (const auto* spill = static_cast<const HepVideoMemory*>(hints.tempSpillNode[slot]))
            std::fill(memory[spill->gpuAddress].begin() + 1, memory[spill->gpuAddress].end(),
                      McMachine::kNotWritten);
    }
    mapNode(hints.sharedMemNode);
}

// Takes a copy under the block's GPU address, which is how code and loads find it later. Threads
// then work on this copy, not on the node.
void Hardware::mapNode(void* node) {
    if (!node) return;
    const auto* block = static_cast<const HepVideoMemory*>(node);
    void* contents = nullptr;
    if (ztoSURF_LockNode(node, 0, &contents) != ztSTATUS_OK)
        throw McError{"video memory that cannot be read"};
    std::vector<uint32_t>& words = memory[block->gpuAddress];
    // Rounds up to whole words before the bytes are copied: a block of 10 bytes gets 3 words.
    words.resize((block->size + 3) / 4);
    std::copy_n(static_cast<const char*>(contents), block->size,
                reinterpret_cast<char*>(words.data()));
    (void)ztoSURF_UnLockNode(node, 0);
}

// Reading a state that was never written is an error, not zero, so callers with a default ask
// states.contains first. bitCount must be 1 to 32, since 0 would shift by 32. Of 0x00120005, bits
// 16 to 31 give 0x12.
uint32_t Hardware::field(uint32_t address, uint32_t firstBit, uint32_t bitCount) const {
    const auto found = states.find(address);
    if (found == states.end()) throw McError{"nobody wrote state " + hex(address)};
    return found->second >> firstBit & UINT32_MAX >> (32 - bitCount);
}

// The hints have byte addresses, while states are numbered by word, four to a register. With an
// address of 0x14000, channel 1 of register 2 is state 0x5000 + 8 + 1 = 0x5009.
uint32_t Hardware::constantState(Stage stage, uint32_t reg, uint32_t channel) const {
    const uint32_t addresses[] = {hints_.vsConstAddress, hints_.hsConstAddress,
                                  hints_.dsConstAddress, hints_.gsConstAddress,
                                  hints_.psConstAddress[0]};
    return addresses[stage] / 4 + 4 * reg + channel;
}

// ---------------------------------------------------------------- a stage

// A chip with a cache runs what that holds until it is flushed.
void Hardware::requireFlush(Stage stage, uint32_t codeAddress) const {
    // Code in memory goes through a cache on any chip, code in states only where start and end
    // have states of their own.
    const bool hasCache = codeAddress || has(TZC_HW_SEPARATE_START_END_STATES);
    const bool flushesElsewhere = has(TZC_HW_NO_CONST_SELECT_STATE) ||
                                  (codeAddress && isLegacyCode_ && has(TZC_HW_INST_STATES_V2));
    // Each pipe has its own bit. playCommands has gathered them from all writes to kCodeSource, so
    // it does not matter which of the writes had it.
    const uint32_t flush = stage == kVertex ? 0x10 : 0x20;
    if (hasCache && !flushesElsewhere && !(flushes_ & flush))
        throw McError{"the cache keeps older code"};
}

// Finds the first and last pc in the states that this chip uses, then loads the code from memory
// or from the state area. In the result the code begins at 0, and endPc is that of its last
// instruction.
Hardware::Code Hardware::codeOf(Stage stage) const {
    const bool isPipe = stage == kVertex || stage == kFragment;
    const PipeStates& pipe = stage == kVertex ? kVertexPipe : kFragmentPipe;
    // An address of 0 means that a pipe's code lies in states. The other stages have no such area,
    // so for them 0 is looked up in memory like any other address.
    const uint32_t address = states.contains(kCodeAddress[stage]) ? field(kCodeAddress[stage]) : 0;
    uint32_t start, end;
    // The order of the cases matters: code in memory has its own end state on chips with
    // TZC_HW_INST_STATES_V2, and the size of the state area is asked only for code that lies
    // there.
    if (!isPipe || (address && has(TZC_HW_INST_STATES_V2))) {
        start = field(kStartPc[stage]);
        end = field(isPipe ? pipe.endInMemory : kEndPc[stage]) - 1;
    } else if (!address && caps_.instStateAreaSize <= 256) {
        start = field(pipe.smallStart);
        end = field(pipe.smallEnd) - 1;
    } else if (address || has(TZC_HW_SEPARATE_START_END_STATES)) {
        // Here, as in the packed range below, the end is already the last instruction, so nothing
        // is subtracted.
        start = field(kStartPc[stage]);
        end = field(kEndPc[stage]);
    } else {
        start = field(pipe.range, 0, 16);
        end = field(pipe.range, 16, 16);
    }

    if (isPipe) requireFlush(stage, address);
    std::vector<uint32_t> words;
    if (address || !isPipe) {
        const auto block = memory.find(address);
        if (block == memory.end()) throw McError{"no code at address " + hex(address)};
        // A pc counts instructions of four words. The minimum keeps the iterator inside the block
        // when the start is behind it; no words are left then, and the check of endPc throws.
        words.assign(block->second.begin() + std::min<size_t>(4 * start, block->second.size()),
                     block->second.end());
    } else {
        const uint32_t base = stage == kVertex ? caps_.vsInstStateBase : caps_.psInstStateBase;
        // Reads on until the first state that nobody wrote, or the end of the area. A gap within
        // the code therefore makes it too short, which the check below reports.
        for (uint32_t i = 4 * start; i < 4 * caps_.instStateAreaSize && states.contains(base + i);
             ++i) {
            words.push_back(field(base + i));
        }
    }
    Code code = {std::vector<TZC_MC_INST>(words.size() / 4), end - start};
    // This also catches an end before the start: with 5 and 3 the unsigned difference wraps to
    // 0xFFFFFFFE, which is behind any code.
    if (code.endPc >= code.insts.size()) throw McError{"the code ends behind what was loaded"};
    std::memcpy(code.insts.data(), words.data(), code.insts.size() * sizeof(TZC_MC_INST));
    return code;
}

// Whether the fragment stage can write memory, judged by its opcodes. `runs` is asked first,
// because codeOf throws when the states of a stage are missing.
bool Hardware::fragmentsStore() const {
    return runs(kFragment) &&
           std::ranges::any_of(codeOf(kFragment).insts, [](const TZC_MC_INST& inst) {
               const uint32_t opcode = mcGetOpcode(&inst);
               return mcIsAny(opcode, MC_OP_STORE, MC_OP_STOREP, MC_OP_IMG_STORE,
                              MC_OP_IMG_STORE_3D, MC_OP_IMG_ATOM) ||
                      (opcode >= MC_OP_ATOM_ADD && opcode <= MC_OP_ATOM_XOR);
           });
}

// A thread as it is before its inputs arrive: registers, constants and textures of the stage. The
// callers add what differs from one thread to the next.
McMachine Hardware::thread(Stage stage) const {
    McMachine machine(caps_);
    const uint32_t tempCount = stage == kFragment
                                   ? hints_.psTempCount
                                   : field(kTempCount[stage], stage == kVertex ? 0 : 12, 7);
    // There is at least one register, and each starts with the mark for a value that nobody wrote.
    machine.temps.assign(std::max(tempCount, 1u), kNothingWritten);
    const uint32_t first =
        states.contains(kFirstConstant[stage]) ? field(kFirstConstant[stage]) : 0;
    // With a single window, the constants of all stages are counted from the base of the vertex
    // stage, and kFirstConstant tells them apart.
    const uint32_t window =
        caps_.stageConstStateBase[hints_.unifiedConstMode == kOneConstantWindow ? kVertex : stage] +
        4 * first;
    // The map is sorted, so this visits just the states that were written, from the window on.
    // With a first constant of 2 the window is base + 8, and state base + 13 is word 5: channel 1
    // of uniform 1.
    for (auto at = states.lower_bound(window); at != states.end(); ++at) {
        const uint32_t word = at->first - window;
        if (word / 4 >= machine.uniforms.size()) break;
        machine.uniforms[word / 4][word % 4] = at->second;
    }
    machine.textures = textures[stage];
    machine.hasNeighbours = stage == kFragment;
    machine.packsComponents = !isLegacyCode_;
    machine.checksBounds = isRobust && has(TZC_HW_BOUNDS_CHECK);
    return machine;
}

// Runs all threads to their end, in place: afterwards the callers read the outputs from the
// registers of `threads`, which must not be empty. What the threads store stays in `memory` for
// later stages and draws.
std::vector<McRunResult> Hardware::run(Stage stage, std::span<McMachine> threads,
                                       size_t groupCount) {
    const Code code = codeOf(stage);
    currentWatch.stage = stage;
    ++currentWatch.runs;
    // The first thread carries the memory for all of them. It is moved in and out again rather
    // than copied, so `memory` must not be used in between.
    threads[0].memory = std::move(memory);
    std::vector<McRunResult> results = mcRunGroups(threads, code.insts, code.endPc, groupCount);
    memory = std::move(threads[0].memory);
    for (const McRunResult& result : results) {
        // The parentheses make a std::string of the right side first; two plain literals could not
        // be added. An error in a compute shader names the pipe that it runs on.
        if (!result.error.empty()) throw McError{kStageNames[stage] + (" stage: " + result.error)};
    }
    return results;
}

uint32_t Hardware::slotCount(Stage stage) const {
    switch (stage) {
        case kVertex:
            return has(TZC_HW_VARYING_STATES_V2) ? field(0x21C, 0, 6) : hints_.vsOutputSlots;
        case kControl:
            return field(0x5287, 0, 6);
        case kEvaluation:
            return field(0x52C8, 0, 6);
        default:
            return field(0x451, 2, 6);
    }
}

// Gathers the outputs of a thread that has run, ordered by slot. The map has a byte for each slot:
// slot 5 is in the second state, bits 8 to 15.
Hardware::Slots Hardware::outputsOf(Stage stage, const McMachine& thread) const {
    const bool isOldMap = stage == kVertex && !has(TZC_HW_VARYING_STATES_V2);
    const uint32_t furtherRegs[] = {hints_.vsOutputReg16, hints_.vsOutputReg17,
                                    hints_.vsOutputReg18};
    Slots slots;
    for (uint32_t slot = 0; slot < slotCount(stage); ++slot) {
        if (isOldMap && slot > 18) throw McError{"more slots than the map has"};
        // The four states of the old map end with slot 15. The registers of slots 16 to 18 are
        // known from the hints alone.
        const uint32_t reg = isOldMap && slot >= 16
                                 ? furtherRegs[slot - 16]
                                 : field((isOldMap ? kOldOutputMap : kOutputMap[stage]) + slot / 4,
                                         8 * (slot % 4), 8);
        // The cast only lets tempOf serve a const thread; the register is copied and not changed.
        slots.push_back(tempOf(const_cast<McMachine&>(thread), reg));
    }
    return slots;
}

// ---------------------------------------------------------------- graphics

Drawn Hardware::runVertices(const Draw& draw) {
    Drawn drawn;
    for (uint32_t i = 0; i < draw.vertices.size(); ++i)
        drawn.vertices.push_back(runVertex(draw, i));
    std::vector<std::vector<Slots>> primitives;
    // Without tessellation all vertices form a single list, so that the loop below treats both
    // cases alike.
    if (runs(kControl)) {
        primitives = tessellate(draw, drawn);
    } else {
        primitives.push_back(std::move(drawn.vertices));
    }
    // The list may have been moved from. From here on it takes the vertices that leave the last
    // stage before the fragments.
    drawn.vertices.clear();
    for (std::vector<Slots>& primitive : primitives) {
        if (runs(kGeometry)) {
            // The geometry stage reads the slots of whichever stage ran before it, and appends its
            // vertices to `drawn` itself.
            runGeometry(draw, runs(kControl) ? kEvaluation : kVertex, std::move(primitive), drawn);
            continue;
        }
        std::ranges::move(primitive, std::back_inserter(drawn.vertices));
        if (draw.tessellator) drawn.restarts.push_back(drawn.vertices.size());
    }
    // Feedback comes after all stages, since it records the vertices in their final form.
    if (states.contains(kFeedbackCount)) capture(drawn);
    return drawn;
}

// Makes one fragment between each vertex and the next, instead of covering triangles: three
// vertices give two fragments. Without vertices or a fragment stage, what the vertices gave is the
// result.
Drawn Hardware::draw(const Draw& draw) {
    Drawn drawn = runVertices(draw);
    const size_t count = drawn.vertices.size();
    if (!count || !runs(kFragment)) return drawn;
    if (hints_.psizeOut2 || (isLegacyCode_ && hints_.psizeOut)) {
        drawn.pointSizeSlot = hints_.psizeSlot;
    }
    // A single vertex still gets a fragment: the maximum makes it one round, and (0 + 1) % 1
    // blends the vertex with itself.
    for (size_t i = 0; i < std::max<size_t>(count - 1, 1); ++i) {
        const Slots &first = drawn.vertices[i], &second = drawn.vertices[(i + 1) % count];
        const Slots blended = blendSlots(first, second);
        // Perspective and linear values are the same here, and flat ones come from the first of
        // the two vertices.
        const Pixel pixel = {.perspective = blended, .linear = blended, .flat = first};
        drawn.fragments.push_back(runFragment(draw, {&pixel, 1}));
    }
    return drawn;
}

// Fills the input registers with ids and attributes, runs the stage and returns its slots.
Hardware::Slots Hardware::runVertex(const Draw& draw, uint32_t index) {
    McMachine machine = thread(kVertex);
    uint32_t count = field(kVertexInputs, 0, 6);
    const uint32_t id = draw.vertexIds.empty() ? draw.firstVertex + index : draw.vertexIds[index];
    if (!has(TZC_HW_VERTEX_ID_INPUTS)) {
        const auto given = [&](uint32_t number) {
            return givesFloatIds ? std::bit_cast<uint32_t>(static_cast<float>(number)) : number;
        };
        // Chips without inputs for the ids have them in special registers, as floats where
        // givesFloatIds is set.
        machine.specials[{MC_SRC_HIGH_TEMP, 15}].fill(given(id));
        machine.specials[{MC_SRC_HIGH_TEMP, 0}].fill(given(id));
        machine.specials[{MC_SRC_SPECIAL, 0}].fill(given(draw.instance));
    } else if (field(kVertexInputs, 31, 1)) {
        // The ids take the last input register. Lowering the count keeps attributes out of it:
        // with 4 inputs, r3 has the ids and attributes may use r0 to r2.
        McChannels& ids = tempOf(machine, --count);
        ids[0] = id;
        ids[1] = draw.instance;
    }
    for (const auto& [reg, value] : draw.vertices[index]) {
        if (reg >= count)
            throw McError{"an attribute in r" + std::to_string(reg) +
                          ", which the chip does not fill"};
        tempOf(machine, reg) = value;
    }
    run(kVertex, {&machine, 1});
    return outputsOf(kVertex, machine);
}

// Appends what each vertex has for feedback to the buffers, vertex by vertex and in the order of
// the entries.
void Hardware::capture(Drawn& drawn) const {
    for (const Slots& vertex : drawn.vertices) {
        std::array<uint32_t, 3> next = {};  // buffer, slot and channel behind the last entry
        for (uint32_t at = kFeedback; at < kFeedback + field(kFeedbackCount); ++at) {
            const uint32_t slot = field(at, 8, 5), first = field(at, 16, 2);
            // Two bits hold the count, and 0 stands for 4: (0 + 3) % 4 + 1 = 4, while 3 gives 6 %
            // 4 + 1 = 3.
            const uint32_t count = (field(at, 20, 2) + 3) % 4 + 1;
            if (slot >= vertex.size() || first + count > 4)
                throw McError{"feedback from outside the slots"};
            // Entries that go on where the last one ended, in the same buffer and slot, should
            // have been one. `first` must not be 0, or the initial zeros of `next` would match an
            // entry for the start of slot 0 in buffer 0.
            if (first && next == std::array{field(at, 0, 2), slot, first})
                throw McError{"two entries for what one could capture"};
            next = {field(at, 0, 2), slot, first + count};
            std::vector<uint32_t>& buffer = drawn.feedback[field(at, 0, 2)];
            buffer.insert(buffer.end(), &vertex[slot][first], &vertex[slot][first] + count);
        }
    }
}

// Puts the position and the varyings into the registers where the code expects them. The thread's
// dual16Thread must be set before, as it decides about registers and halves.
void Hardware::interpolate(const Draw& draw, const Pixel& pixel, McMachine& thread) const {
    // Kind 0 is perspective and 1 linear. Both 2 and 3 read the flat values, 3 being the integers
    // of newer chips.
    const auto valueAt = [&](uint32_t slot, uint32_t channel, uint32_t kind) {
        if (slot >= pixel.flat.size()) throw McError{"a varying behind the last slot"};
        const Slots& slots = kind == 0 ? pixel.perspective : kind == 1 ? pixel.linear : pixel.flat;
        return slots[slot][channel];
    };
    // In dual-16 code the first values have a place for each thread. The others have one register,
    // with the second thread's half on top.
    const bool isSecond = thread.dual16Thread == 1;
    const uint32_t wideCount = isLegacyCode_ ? 0 : hints_.psHighHalfInputs;
    // The last register that the position takes: 1 when each thread has its own, otherwise 0. The
    // varyings count on from there.
    uint32_t reg = hints_.dual16Hint && hints_.psDual16Fixup;
    for (uint32_t channel = 0; channel < 4; ++channel)
        tempOf(thread, reg * isSecond)[channel] = valueAt(0, channel, 0);

    const bool suppliesPrimitive = !isLegacyCode_ && !hints_.primIdOut;
    const bool isV2 = has(TZC_HW_VARYING_STATES_V2);
    if (hints_.stageInputCount > (isV2 ? 32 : 16))
        throw McError{"more varyings than there are states for"};
    // `component` runs on through all varyings, since the types and the hints number single
    // components, while the counts go by varying.
    for (uint32_t k = 0, component = 0; k < hints_.stageInputCount; ++k) {
        const uint32_t count =
            field(isV2 ? kVaryingCounts + k / 8 : kOldVaryingCounts[k / 8], 4 * (k % 8), 3);
        if (count > 4) throw McError{"a varying of more than four components"};
        const bool isHalved = hints_.dual16Hint && k >= wideCount;
        const bool isWide = hints_.dual16Hint && !isHalved;
        // Two threads can share a register for up to two full components: the first has x and y,
        // the second z and w.
        const bool isInZw = isWide && has(TZC_HW_DUAL16_NARROW_IO) && count <= 2;
        // Moves to the last register of this varying. If the position ends at r1, a wide varying
        // of three components makes this 3: r2 is for the first thread and r3 for the second. A
        // halved one after it has r4 for both.
        reg += 1 + (isWide && !isInZw);
        // Compared before the inner loop raises `component`, so it asks whether the varying starts
        // with the point coordinate.
        const bool isPointCoord = hints_.psPointCoordComp == component;
        const bool isPrimitive = suppliesPrimitive && hints_.psPrimIdComp == component;
        for (uint32_t channel = 0; channel < count; ++channel, ++component) {
            const uint32_t kind =
                isV2 ? field(kVaryingTypes + component / 8, 4 * (component % 8), 2)
                     : 2 * (field(kOldVaryingTypes[component / 16], 2 * (component % 16), 2) == 1);
            // Slot 0 is the position, so varying k is found in slot k + 1. The point coordinate
            // and the primitive's number come from no earlier stage.
            const uint32_t bits = isPointCoord  ? std::bit_cast<uint32_t>(kPointCoord[channel % 2])
                                  : isPrimitive ? draw.primitive
                                                : valueAt(k + 1, channel, kind);
            // Integers must keep their bits, whereas floats are converted to halves. Older chips
            // mark them in a state of their own, with one bit for each component.
            const bool isInteger =
                isV2 ? kind == 3
                     : isHalved && !isLegacyCode_ &&
                           field(kIntegerVaryings + component / 32, component % 32, 1);
            const uint32_t half = isInteger ? bits : floatToHalf(std::bit_cast<float>(bits));
            if (isHalved) {
                tempOf(thread, reg)[channel] = half << 16 * isSecond;
            } else {
                tempOf(thread, reg - (isWide && !isInZw &&
                                      !isSecond))[channel + 2 * (isInZw && isSecond)] = bits;
            }
        }
    }
}

// Reads a target's color as four 32-bit words, wherever the code has left it. Halves are widened,
// so callers need not know about dual-16 code.
McChannels Hardware::colorOf(McMachine& thread, uint32_t target) const {
    const uint32_t shift = 8 * (target % 4);
    // Halves count as floats: only the target's format would say otherwise.
    if (hints_.dual16Hint && (isLegacyCode_ || !field(kHighTargets[target / 4], shift + 6, 1))) {
        // Both threads share this register. The second has its color in the upper halves, hence
        // the shift by 16 times the thread's number.
        McChannels color = tempOf(thread, field(kTargets[target / 4], shift, 6));
        for (uint32_t& word : color)
            word = std::bit_cast<uint32_t>(halfToFloat(word >> 16 * *thread.dual16Thread));
        return color;
    }
    // With full values each thread has a register of its own, and the second thread's is named in
    // the other state.
    const uint32_t state =
        thread.dual16Thread == 1 ? kHighTargets[target / 4] : kTargets[target / 4];
    return tempOf(thread, field(state, shift, 6));
}

// In x of the last register, or in z or w of the position.
uint32_t& Hardware::sampleValuesOf(McMachine& thread) const {
    // Serves for the mask that goes in and the one that comes out. Place 1 is z and 2 is w of the
    // thread's position register. For 0 it is x of the last register, or of the one before it for
    // the first of two threads.
    const uint32_t place = hints_.psSpecialInputCode;
    if (place > 2) throw McError{"a sample mask without a place"};
    const bool isFirst = thread.dual16Thread == 0;
    return place ? tempOf(thread, thread.dual16Thread.value_or(0))[place + 1]
                 : thread.temps.rbegin()[isFirst][0];
}

// Makes a thread ready for one pixel. The order matters: `interpolate` needs to know which of the
// two threads this is.
McMachine Hardware::fragmentThread(const Draw& draw, const Pixel& pixel) const {
    McMachine machine = thread(kFragment);
    machine.isHelper = pixel.isHelper;
    // Now the one thread, now the other. What the legacy generator does for the first is not known.
    if (hints_.dual16Hint) machine.dual16Thread = isLegacyCode_ || fragmentCount_ % 2;
    interpolate(draw, pixel, machine);
    machine.specials[{MC_SRC_FACE, 0}].fill(
        std::bit_cast<uint32_t>(draw.isFrontFacing ? 1.0f : 0.0f));
    // The sample that it covers: the id, the position, and the mask.
    machine.specials[{MC_SRC_SPECIAL, 16}].fill(0);
    machine.specials[{MC_SRC_SPECIAL, 17}] =
        mcFloats(draw.samplePosition[0], draw.samplePosition[1]);
    machine.specials[{MC_SRC_SPECIAL, 18}].fill(1);
    // Goes behind the registers of the code, and fragmentOf reads it back from there.
    if (sampleDepths) machine.temps.push_back(*sampleDepths);
    const bool hasSampleValues = !isLegacyCode_ && hints_.psSpecialInputCode != UINT32_MAX;
    if (hasSampleValues) sampleValuesOf(machine) = 1;
    return machine;
}

// Collects what a thread that has run leaves for the targets, depth, layer and sample mask, each
// only if the hints say that it is written.
Drawn::Fragment Hardware::fragmentOf(McMachine& machine, bool isKilled) const {
    const bool writesMask = hints_.psSampleMaskOut && !isLegacyCode_;
    Drawn::Fragment fragment = {.isKilled = isKilled};
    if (fragment.isKilled && !hints_.psKill) throw McError{"a kill that no hint speaks of"};
    for (uint32_t target = 0; target < std::min(caps_.renderTargetCount, 8u); ++target) {
        // The hint leads from the target to the shader's output, by which the colors are sorted.
        // When several targets name the same output, emplace keeps the first.
        const uint32_t output = hints_.psRtOutputs[target];
        if (output == UINT32_MAX) continue;
        // Where the legacy generator leaves zeros, the first target counts.
        fragment.colors.emplace(output, colorOf(machine, target));
    }
    const uint32_t positionReg = machine.dual16Thread.value_or(0);
    if (hints_.psDepthOut) fragment.depth = tempOf(machine, positionReg)[2];
    if (hints_.psRtIndexComp != UINT32_MAX && !isLegacyCode_)
        fragment.layer = tempOf(machine, positionReg)[3];
    if (writesMask) fragment.sampleMask = sampleValuesOf(machine) & 0xf;
    if (sampleDepths) fragment.sampleDepths = machine.temps.back();
    return fragment;
}

// `pixels` are run together and `number` is the one whose result is wanted. The others are there
// for differences between neighbours.
Drawn::Fragment Hardware::runFragment(const Draw& draw, std::span<const Pixel> pixels,
                                      size_t number) {
    const bool hasLevels = std::ranges::any_of(textures[kFragment], [](const auto& texture) {
        return texture.second.picture && texture.second.picture->levels.size() > 1;
    });
    // Without derivatives or textures of several levels the neighbours have no influence, so the
    // wanted pixel runs alone. It is then the first of the span, hence the new number.
    if (!hints_.psDsx && !hints_.psDsy && !hasLevels) {
        pixels = pixels.subspan(number, 1);
        number = 0;
    }
    // Raised once for all pixels, before their threads are made, so that they agree on which of
    // the two dual-16 threads they are.
    ++fragmentCount_;
    std::vector<McMachine> threads;
    for (const Pixel& pixel : pixels) threads.push_back(fragmentThread(draw, pixel));
    const bool isKilled = run(kFragment, threads)[number].killed;
    return fragmentOf(threads[number], isKilled);
}

// ---------------------------------------------------------------- compute

std::array<uint32_t, 3> Hardware::groupSize() const {
    if (!hints_.workGroupSizeX)
        return {hints_.computeHalfA, hints_.computeHalfB, hints_.computeHalfC};
    return {hints_.workGroupSizeX, hints_.workGroupSizeY, hints_.workGroupSizeZ};
}

// Into how many parts the chip divides the local memory itself; 0 when each group finds its part
// by its id.
uint32_t Hardware::localMemoryParts() const {
    if (!hints_.sharedMemorySize || !has(TZC_HW_COMPUTE_GROUP_HINT) ||
        !has(TZC_HW_COMPUTE_GROUP_STATE) || computePipe() != kFragment)
        return 0;
    // A state of 0 counts as one part, which also keeps giveIds from dividing by zero.
    return std::max(field(kLocalMemory, 8, 8), 1u);
}

// The legacy generator's code takes any number.
uint32_t Hardware::residentGroups() const {
    // The first number that is not 0 decides, so the chip's own division goes before the hint.
    // mostGroups is a limit in any case.
    for (const uint32_t allowed : {localMemoryParts(), hints_.concurrentGroupCount})
        if (allowed) return std::min(allowed, mostGroups);
    return mostGroups;
}

McMemory Hardware::localMemory() const {
    if (!hints_.sharedMemorySize) return {};
    // Where the chip divides, the whole memory is there. Otherwise it is just what the groups need
    // together: 256 bytes for each of 4 groups make 1024 bytes, or 256 words.
    const uint32_t size = localMemoryParts()
                              ? caps_.localMemorySize
                              : hints_.sharedMemorySize * std::max(hints_.concurrentGroupCount, 1u);
    if (size > caps_.localMemorySize) throw McError{"more local memory than the chip has"};
    return {{0, std::vector<uint32_t>((size + 3) / 4, McMachine::kNotWritten)}};
}

// `place` is that of the group among those on the chip.
void Hardware::giveIds(McMachine& thread, uint32_t number, const GroupId& group,
                       uint32_t place) const {
    // Local id, that of the work group, global id.
    constexpr std::string_view kOrders[] = {"LWG", "WLG", "GWL", "GLW", "WGL", "LGW"};
    const std::array<uint32_t, 3> size = groupSize();
    // x runs fastest. With a size of 4, 2, 3, thread 13 has x = 13 % 4 = 1, y = 3 % 2 = 1 and z =
    // 3 / 2 = 1.
    const uint32_t local[] = {number % size[0], number / size[0] % size[1],
                              number / size[0] / size[1]};
    for (uint32_t reg = 0; reg < hints_.psInputSlots; ++reg) {
        const char id = kOrders[hints_.computeIdOrder][reg];
        McChannels& to = tempOf(thread, reg);
        for (uint32_t axis = 0; axis < 3; ++axis) {
            // The global id adds the offset of the dispatch to the threads before this one on the
            // axis: group 2 of size 4 with local id 1 gives 2 * 4 + 1 = 9.
            to[axis] = id == 'L'   ? local[axis]
                       : id == 'W' ? group[axis]
                                   : idOffset[axis] + group[axis] * size[axis] + local[axis];
        }
        if (id == 'L' && localMemoryParts())
            to[3] = place * (caps_.localMemorySize / localMemoryParts());
    }
}

// Runs the groups in batches of as many as the chip holds at once: with 4 resident, 10 groups go
// as 4, 4 and 2. Memory keeps its contents between batches, local memory starts anew.
void Hardware::runGroups(std::span<const GroupId> ids) {
    // giveIds uses both numbers as indices into its table of orders without a check of its own.
    if (hints_.computeIdOrder > 5 || hints_.psInputSlots > 3)
        throw McError{"ids that the chip does not have"};
    const auto [width, height, depth] = groupSize();
    const uint32_t size = width * height * depth;
    // giveIds divides by the width and height, so neither may be 0.
    if (!size) throw McError{"a work group without a size"};
    McMachine idle = thread(computePipe());
    idle.maxSteps = 100'000'000;  // some kernels work long
    while (!ids.empty()) {
        const auto resident = ids.first(std::min<size_t>(residentGroups(), ids.size()));
        ids = ids.subspan(resident.size());
        std::vector<McMachine> threads(size * resident.size(), idle);
        // The threads of a group lie next to each other, which is why the quotient is the group's
        // place and the remainder the number within it.
        for (uint32_t i = 0; i < threads.size(); ++i)
            giveIds(threads[i], i % size, resident[i / size], i / size);
        // As with `memory`, the first thread holds it for all.
        threads[0].localMemory = localMemory();
        run(computePipe(), threads, resident.size());
    }
}

// Lists the ids of all groups with x running fastest. A count of 0 on any axis leaves the list
// empty, and no thread runs.
void Hardware::dispatch(const std::array<uint32_t, 3>& groupCount) {
    std::vector<GroupId> ids;
    for (uint32_t z = 0; z < groupCount[2]; ++z)
        for (uint32_t y = 0; y < groupCount[1]; ++y)
            for (uint32_t x = 0; x < groupCount[0]; ++x) ids.push_back({x, y, z});
    runGroups(ids);
}
