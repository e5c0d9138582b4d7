/*
 * Compiles a shader, runs its machine code on a simulated machine and compares the results with
 * the evaluator's. The constructor of CompiledStage compiles a copy and leaves any trouble in
 * `complaint`. Its run loads what threads share with loadStage and what is their own with
 * loadInputs, executes the groups, and collects outputs and memory. Its difference does so for
 * several seeds against expectedResult. compilesRight joins these steps, and when results differ
 * it has blame compile once more to find the pass that changed them.
 */
#include "bed/program/stage.h"

#include <algorithm>
#include <bit>
#include <ranges>

#include "bed/half.h"
#include "bed/nur/eval/ops.h"
#include "bed/nur/passes.h"
#include "bed/nur/text/shader_text.h"
#include "bed/program/resources.h"
#include "bed/results.h"
#include "nur/views.h"
#include "pipeline_layout.h"
#include "tzc/shader_api.h"

using namespace tzc;

namespace {

using Profile = TZC_SHADER_EXECUTABLE_PROFILE;

// Where the spill memory lies in the machine. It shares one map with the blocks of Resources, so
// none of those may have this address.
constexpr uint32_t kSpillAddress = 0x20000000;

uint32_t hint(const Profile& sep, TZC_HINT field) {
    return tzcGetHint(&sep.exeHints, field);
}

// Calls visit(component, channel's mapping) for those of one register of an input or output.
template <class Visit>
void visitChannels(const TZC_IO_MAPPING_TABLE& table, const NUR_Symbol* symbol, uint32_t reg,
                   const Visit& visit) {
    const uint32_t index = symbol->ioIndex + reg;
    // A negative index would wrap in the sum above, so the symbol's own index is tested first. A
    // register that the mask leaves out counts as missing too.
    if (symbol->ioIndex < 0 || index >= table.countOfIoRegMapping ||
        !(table.ioIndexMask >> index & 1)) {
        throw EvalError{std::string("the profile lacks ") +
                        textAt(shaderOf(symbol), symbol->nameId)};
    }
    const TZC_IO_REG_MAPPING& entry = table.ioRegMappings[index];
    // Components count from the first valid channel, with gaps included: mask 0b1010 starting at
    // channel 1 visits channels 1 and 3 as components 0 and 2.
    for (uint32_t channel = entry.firstValidIoChannel; channel < 4; ++channel) {
        if (entry.validChannelMask >> channel & 1) {
            visit(channel - entry.firstValidIoChannel, entry.ioChannelMapping[channel]);
        }
    }
}

// The word of a machine that a mapping names, and how the value lies in it.
struct Place {
    // Refers into the machine, so a Place must not outlive a resize of its registers.
    uint32_t& word;
    // Two threads then share the register, 16 bits each. Values with a high half have a full
    // register for either thread, and special registers are not split.
    bool isHalf;
    bool isFloat;
    // 0 for thread 0 and for a machine that does not run in pairs, 16 for thread 1.
    uint32_t shift;

    Place(McMachine& machine, const TZC_IO_CHANNEL_MAPPING& at)
        : word(wordOf(machine, at)),
          isHalf(machine.dual16Thread && !(at.flags & TZC_IO_CHANNEL_HAS_HIGH_HALF) &&
                 at.hwRegNo != TZC_HW_REG_SPECIAL),
          isFloat(!(at.flags & TZC_IO_CHANNEL_INTEGER)),
          shift(16 * machine.dual16Thread.value_or(0)) {}

    void set(uint32_t bits) {
        const uint32_t half = isFloat ? floatToHalf(std::bit_cast<float>(bits)) : bits & 0xffff;
        // Leaves the other thread's half alone. If thread 1 sets 1.0, which is 0x3c00 as a half, a
        // word of 0x00004000 becomes 0x3c004000.
        word = isHalf ? (word & ~(0xffffu << shift)) | half << shift : bits;
    }
    // The type matters only for an integer that lies in a half. A full word is returned as it is.
    uint32_t get(EvalType type) const {
        if (!isHalf) return word;
        if (isFloat) return std::bit_cast<uint32_t>(halfToFloat(word >> shift));
        return static_cast<uint32_t>(EvalFormat{type, 16}.fit(word >> shift));
    }

    static uint32_t& wordOf(McMachine& machine, const TZC_IO_CHANNEL_MAPPING& at) {
        if (at.hwRegNo == TZC_HW_REG_SPECIAL)
            return machine.specials[specialOf(at.ioUsage)][at.hwChannel];
        // The second thread finds its full value in a register and channel of its own, while the
        // first one uses the plain numbers.
        const bool isSecond = machine.dual16Thread == 1u && at.flags & TZC_IO_CHANNEL_HAS_HIGH_HALF;
        const uint32_t reg = isSecond ? at.hwRegNoHigh : at.hwRegNo;
        // Thrown as an EvalError, so that run reports a bad mapping as a result instead of reading
        // past the registers.
        if (reg >= machine.temps.size())
            throw EvalError{"an input or output behind the last register"};
        return machine.temps[reg].at(isSecond ? at.hwChannelHigh : at.hwChannel);
    }
    static std::pair<uint32_t, uint32_t> specialOf(uint32_t usage) {
        switch (usage) {
            case TZC_IO_USAGE_ISFRONTFACE:
                return {MC_SRC_FACE, 0};
            case TZC_IO_USAGE_VERTEXID:
                return {MC_SRC_HIGH_TEMP, 15};
            case TZC_IO_USAGE_INSTANCEID:
                return {MC_SRC_SPECIAL, 0};
            case TZC_IO_USAGE_SAMPLEINDEX:
                return {MC_SRC_SPECIAL, 16};
            case TZC_IO_USAGE_SAMPLEPOS:
                return {MC_SRC_SPECIAL, 17};
            case TZC_IO_USAGE_SAMPLEMASK:
                return {MC_SRC_SPECIAL, 18};
            default:  // no instruction reads it
                // The 100 keeps these apart from the numbers used above, so that setting such an
                // input does not overwrite one that the code reads.
                return {MC_SRC_SPECIAL, usage + 100};
        }
    }
};

// Variables that share a location have become one, which is behind them in the list.
struct Holder {
    Holder(NUR_Shader* shader, const NUR_IdList& variables, const NUR_Symbol* part) {
        // A live variable holds itself, from its first register and channel on. An unused one that
        // was not merged leaves the symbol null, and callers skip it.
        if (isLive(part)) symbol = part;
        if (!(part->flags & NUR_SYMFLAG_VECTORIZED_OUT)) return;
        for (const uint32_t id : idsOf(variables)) {
            const NUR_Symbol* other = symbolAt(shader, id);
            const auto end =
                other->location + static_cast<int32_t>(NUR_Symbol_GetVirRegCount(shader, other));
            if (!isLive(other) || part->location < other->location || part->location >= end)
                continue;
            // With the part at location 3, component 2, and the merged variable at location 2, the
            // part begins in register 1, channel 2 of the merged one. A part without a component
            // begins at channel 0.
            symbol = other;
            firstReg = part->location - other->location;
            firstChannel = std::max(part->component, 0);
        }
    }
    const NUR_Symbol* symbol = nullptr;  // null when nobody uses the variable
    uint32_t firstReg = 0, firstChannel = 0;
};

void loadInputs(McMachine& machine, NUR_Shader* shader, const Profile& sep,
                const EvalInput& input) {
    Resources resources(input);
    const auto ids = idsOf(shader->attributes);
    // Backwards, so that a merged variable is loaded before its parts, which then put their own
    // values over it.
    for (auto id = ids.rbegin(); id != ids.rend(); ++id) {
        const NUR_Symbol* symbol = symbolAt(shader, *id);
        const Holder holder(shader, shader->attributes, symbol);
        if (!holder.symbol) continue;
        const std::vector<EvalRegister> value = resources.valueOf(symbol);
        for (uint32_t reg = 0; reg < value.size(); ++reg) {
            visitChannels(sep.inputMapping.perVertex, holder.symbol, holder.firstReg + reg,
                          [&](uint32_t channel, const auto& at) {
                              // Channels before the part wrap to huge numbers and fail the test
                              // for 4 below. With firstChannel 2, channel 3 is component 1, and
                              // channel 1 is skipped.
                              const uint32_t i = channel - holder.firstChannel;
                              // A part must not wipe out with an undefined word what was loaded
                              // for the merged variable or for another part.
                              if (i >= 4 || (holder.symbol != symbol && !value[reg][i].isDefined))
                                  return;
                              uint32_t bits = value[reg][i].bits;
                              // The evaluator's true may be any nonzero word, but the register
                              // gets the float 1.0. False stays 0.
                              if (at.ioUsage == TZC_IO_USAGE_ISFRONTFACE && bits)
                                  bits = std::bit_cast<uint32_t>(1.0f);
                              // Only for Vulkan does the chip count y as the shader does.
                              if (at.ioUsage == TZC_IO_USAGE_POINTCOORD && i == 1 &&
                                  shader->clientKind != NUR_CLIENT_VK) {
                                  // Turns y over: 0.25 becomes 0.75.
                                  bits = std::bit_cast<uint32_t>(1 - value[reg][i].asFloat());
                              }
                              Place(machine, at).set(bits);
                              // The code reads these two in the channel that the states name.
                              if (at.ioUsage == TZC_IO_USAGE_SAMPLEINDEX ||
                                  at.ioUsage == TZC_IO_USAGE_SAMPLEMASK)
                                  machine.specials[Place::specialOf(at.ioUsage)].fill(bits);
                          });
        }
    }
}

EvalValues readOutputs(McMachine& machine, NUR_Shader* shader, const Profile& sep) {
    EvalValues outputs;
    for (uint32_t id : idsOf(shader->outputs)) {
        const NUR_Symbol* symbol = symbolAt(shader, id);
        const Holder holder(shader, shader->outputs, symbol);
        if (!holder.symbol) continue;
        for (const EvalLeaf& leaf : evalLeavesOf(symbol)) {
            const uint32_t typeId = evalInnermostType(shader, leaf.typeId)->typeId;
            std::vector<EvalWord>& words = outputs[leaf.name];
            // Four words for each register, whether or not the profile maps all of its channels.
            // Those that it does not map are not written below.
            words.resize(4 * leaf.count);
            for (uint32_t reg = 0; reg < leaf.count; ++reg) {
                visitChannels(
                    sep.outputMapping.perVertex, holder.symbol, holder.firstReg + leaf.first + reg,
                    [&](uint32_t channel, const auto& at) {
                        // Undoes the shift of a merged variable as loadInputs does, so that the
                        // words carry the numbering of the part and not of its holder.
                        const uint32_t i = channel - holder.firstChannel;
                        if (i >= 4) return;
                        const uint32_t bits =
                            Place(machine, at).get(evalTypeOf(typeId).value_or(EvalType::Uint));
                        // Component 1 of register 2 is word 9. The mask drops the bits that do not
                        // count for this type and channel.
                        words[4 * reg + i] = {bits & evalChannelMask(typeId, i), true};
                    });
            }
        }
    }
    return outputs;
}

void writeAddress(McMachine& machine, const TZC_CONST_HW_LOCATION& place, bool hasBounds,
                  uint32_t size) {
    uint32_t i = 0;
    // Goes through the set channels in order while i counts them. With bounds the third one gets
    // the last address inside: for 256 bytes 0x200000ff. The others get the start.
    for (uint32_t mask = place.validChannelMask; mask; mask &= mask - 1, ++i) {
        machine.uniforms.at(place.hwRegNo)[std::countr_zero(mask)] =
            kSpillAddress + (hasBounds && i == 2 ? size - 1 : 0);
    }
}

// What all threads have in common: constants, textures and memory.
McMachine loadStage(const ztHW_CAPS& caps, NUR_Shader* shader, const Profile& sep,
                    Resources& resources, uint32_t seed) {
    McMachine machine(caps);
    // The fresh machine's first register is the pattern for the rest, and for the uniforms below.
    // There is at least one even if the profile needs none.
    machine.temps.resize(std::max(sep.tempRegCount, 1u), machine.temps[0]);
    machine.uniforms.resize(sep.constMapping.hwConstRegCount, machine.temps[0]);
    const auto write = [&](uint32_t reg, uint32_t channel, uint32_t bits) {
        if (reg >= machine.uniforms.size()) throw EvalError{"a uniform behind the last register"};
        machine.uniforms[reg][channel] = bits;
    };
    // Constants that the compiler placed itself. Only those read from registers are written, each
    // through the mask of its place.
    for (const auto& [value, place] :
         std::span(sep.constMapping.constValMappings, sep.constMapping.countOfConstValMapping)) {
        for (uint32_t channel = 0; channel < 4 && place.hwAccessMode == TZC_CONST_ACCESS_REGISTER;
             ++channel) {
            if (place.validChannelMask >> channel & 1)
                write(place.hwRegNo, channel, value[channel]);
        }
    }
    // Has to come before upload: evaluating uniforms is what hands out addresses, and upload
    // copies only the blocks that have one.
    resources.writeUniforms(shader, sep, write);
    resources.upload(machine.memory, hint(sep, TZC_HINT_concurrentGroups));
    for (const TZC_PRIV_MEM_MAPPING& memory : std::span(
             sep.staticPrivMapping.privMemMappings, sep.staticPrivMapping.countOfPrivMemMapping)) {
        if (memory.privMemKind != TZC_PRIV_MEM_TEMP_REG_SPILL) continue;
        // The size is in bytes and memory in words. Word 0 is set to a count close to its end: for
        // seed 2 it is 0xfffff82f, which reaches 0 after 2001 steps, so code that cannot bear the
        // wrap shows it.
        machine.memory[kSpillAddress].assign(memory.uav->uavSize / 4, McMachine::kNotWritten);
        // Threads that have taken their part before; the count is about to begin anew.
        machine.memory[kSpillAddress][0] = ~(1000 * seed);
        writeAddress(machine, *memory.uav->addr.location, hint(sep, TZC_HINT_robustAddresses),
                     memory.uav->uavSize);
    }
    // Local memory exists only for a compute shader whose code uses the chip's own. Other shared
    // blocks came with upload.
    if (shader->kind == NUR_SHADER_COMPUTE && hint(sep, TZC_HINT_chipSharedMemory)) {
        machine.localMemory[0].assign(caps.localMemorySize / 4, McMachine::kNotWritten);
    }
    machine.textures = Resources::texturesOf(shader);
    // It takes both, code compiled with bounds in its addresses and a chip that checks them.
    machine.checksBounds =
        hint(sep, TZC_HINT_robustAddresses) && ztHW_HasFeature(&caps, TZC_HW_BOUNDS_CHECK);
    // Even seeds run as the first thread of a pair and odd ones as the second, so two runs in a
    // row try both halves of the registers.
    if (hint(sep, TZC_HINT_executeOnDual16)) machine.dual16Thread = seed % 2;
    return machine;
}

// A compute shader runs in several work groups.
std::vector<std::vector<EvalInput>> groupsFor(const NUR_Shader* shader, const EvalInput& input) {
    // Other kinds run as one group of a single thread, so callers need no case of their own for
    // them.
    if (shader->kind != NUR_SHADER_COMPUTE) return {{input}};
    std::vector<std::vector<EvalInput>> groups;
    for (const auto& id : neighbouringGroups(input))
        groups.push_back(groupInputs(shader, inGroup(input, id)));
    return groups;
}

// The first pass after which the evaluator gives something else; empty when there is none.
std::string blame(NUR_Shader* source, const CompileSetup& setup) {
    // Evaluated once for all seeds, before the shader is compiled anew, so each pass is held
    // against the same results.
    std::vector<EvalResult> expected;
    EvalInput input = setup.input;
    for (uint32_t i = 0; i < setup.runs; ++i) {
        input.seed = setup.input.seed + i;
        expected.push_back(expectedResult(source, input));
    }
    std::string before;
    const auto check = [&](NUR_Shader* shader) -> std::string {
        for (uint32_t i = 0; i < setup.runs; ++i) {
            // The seeds are those of CompiledStage::difference, so that the runs which failed
            // there are tried here.
            input.seed = setup.input.seed + i;
            const std::string text =
                difference(expected[i], expectedResult(shader, input), setup.tolerance);
            if (!text.empty())
                return text + "\n---- before the pass\n" + before + "---- after it\n";
        }
        // Kept only when every run agreed, so on failure this is the text from just before the
        // guilty pass. It is empty if the first check fails.
        before = dumpShader(shader);
        return "";
    };
    // Compiles a second time for the check alone; the stage is dropped and only its complaint is
    // kept.
    return CompiledStage(source, setup, check).complaint;
}

// The chip has four samples, and other things in the bits above them.
EvalResult withFourSamples(EvalResult result) {
    const auto mask = result.outputs.find("gl_SampleMask");
    // A mask of 0xffffffff becomes 0xf. Both sides of a comparison go through this, so neither the
    // evaluator nor the machine fails by the upper bits.
    if (mask != result.outputs.end()) mask->second[0].bits &= 0xf;
    return result;
}

}  // namespace

EvalResult expectedResult(NUR_Shader* shader, const EvalInput& input) {
    // One memory serves all groups, so a later group sees what an earlier one stored in buffers.
    // Memory of the work group is forgotten before each one.
    EvalMemory memory(shader, input);
    EvalResult last;
    for (const std::vector<EvalInput>& group : groupsFor(shader, input)) {
        memory.forgetShared();
        for (EvalResult& result : evaluateGroup(shader, group, memory)) {
            last = std::move(result);
            // The first error ends it. Without one, the result of the last thread of the last
            // group is returned.
            if (!last.error.empty()) return last;
        }
    }
    dropScratchMemory(last.memory);
    return last;
}

CompiledStage::CompiledStage(const NUR_Shader* source, const CompileSetup& setup,
                             std::function<std::string(NUR_Shader*)> alsoCheck)
    : setup_(setup) {
    // Comes first because the destructor finalizes the profile even after an early return, when
    // the object still counts as constructed.
    status = tzcInitializeSEP(&sep);
    // The passes work on this copy, so the caller's shader stays as it was and can be evaluated
    // for comparison later.
    if (status == ztSTATUS_OK) status = tzcCopyShader(&shader, source);
    if (status != ztSTATUS_OK) {
        complaint = "the shader cannot be copied";
        return;
    }
    TZC_SYSTEM_CONTEXT context = {.hwConfig = &setup_.chip};
    TZC_COMPILE_PARAM request = {
        .clientApi = shader->clientKind,
        .systemContext = &context,
        .compileFlags = setup.flags | TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN,
        .shader = shader};
    request.driverOptionFlags = setup.driverOptions;
    // Declared out here because the request keeps what forShader gives until the compile call
    // below.
    frontend::PipelineLayout layout;
    // A shader that no layout fits is compiled without one.
    if (const std::optional<DeclaredLayout> declared = layoutOf(shader)) {
        layout.add(0, declared->bindings, declared->pushConstants);
        request.resourceLayout = layout.forShader();
    }
    const char* outer = std::getenv("TZC_OPTION");
    // The outer options follow those of the setup. Neither these nor the checker are passed to the
    // compile call, so both must be in place before it and live until it returns.
    const PassOptionText options(setup.options + " " + (outer ? outer : ""));
    PassChecker checker;
    checker.alsoCheck = std::move(alsoCheck);
    status = tzcCompileShader(&request, &sep);
    noteResult(shader);
    if (status == ztSTATUS_OK) noteProfile(TZC_EP_SHADER, &sep);
    // What the checker found goes first, as it says more than a status. A failure without a
    // complaint is reported with the failed pass and the shader as that pass left it.
    complaint = checker.complaint;
    if (status != ztSTATUS_OK && complaint.empty()) {
        complaint = checker.failedPass + " failed, status " + std::to_string(status) + "\n" +
                    dumpShader(shader);
    }
    if (complaint.empty() && !tzcIsValidSEP(&sep)) complaint = "the profile is empty\n";
}

CompiledStage::~CompiledStage() {
    // A destructor cannot report a status, so a failure to release ends the program. The shader
    // may be null if copying it never succeeded.
    if (tzcFinalizeSEP(&sep) != ztSTATUS_OK || (shader && tzcDestroyShader(shader) != ztSTATUS_OK))
        std::abort();
}

EvalResult CompiledStage::run(const EvalInput& input, const EvalValues& memory) const {
    EvalResult result;
    try {
        Resources resources(input);
        McMachine machine = loadStage(setup_.chip.caps, shader, sep, resources, input.seed);
        // Moved out before the threads are made, as each is a copy of this machine and would
        // otherwise carry the whole memory along.
        McMemory shared[] = {std::move(machine.memory), std::move(machine.localMemory)};
        const auto groups = groupsFor(shader, input);
        // The chip that hands out the local memory itself is in hardware.h.
        const bool haveSides = hint(sep, TZC_HINT_concurrentGroups) >= groups.size() &&
                               !tzcHW_HasFeature(&setup_.chip, TZC_HW_COMPUTE_GROUP_HINT);
        // Either all groups at once or one by one, so the steps of the loop below end exactly at
        // the number of groups.
        const size_t atATime = haveSides ? groups.size() : 1;
        std::vector<McMachine> threads;
        for (size_t next = 0; next < groups.size();) {
            threads.clear();
            for (size_t i = 0; i < atATime; ++i, ++next) {
                for (const EvalInput& own : groups[next])
                    loadInputs(threads.emplace_back(machine), shader, sep, own);
            }
            // The first thread carries the memory for all. It is taken back after the round, so
            // the next group goes on with what this one stored.
            threads[0].memory = std::move(shared[0]);
            threads[0].localMemory = std::move(shared[1]);
            for (const McRunResult& end :
                 mcRunGroups(threads, {sep.machineCode, sep.instCount}, sep.endPC, atATime)) {
                // The first error is kept and the steps are summed, while isKilled is that of the
                // last thread.
                if (result.error.empty()) result.error = end.error;
                result.isKilled = end.killed;
                result.steps += end.steps;
            }
            shared[0] = std::move(threads[0].memory);
            shared[1] = std::move(threads[0].localMemory);
        }
        if (result.isKilled && !hint(sep, TZC_HINT_hasKill))
            result.error = "a kill that no hint speaks of";
        // The threads of the last round are still there, since they are cleared only when a round
        // begins. Outputs are those of its first thread.
        result.outputs = readOutputs(threads[0], shader, sep);
        result.memory = resources.download(shared[0], memory);
    } catch (const EvalError& error) {
        // Only an EvalError becomes part of the result. Anything else, such as the out_of_range of
        // an at(), goes on to the caller.
        result.error = error.what;
    }
    return result;
}

std::string CompiledStage::difference(NUR_Shader* source) const {
    EvalInput input = setup_.input;
    for (uint32_t i = 0; i < setup_.runs; ++i, ++input.seed) {
        const EvalResult expected = withFourSamples(expectedResult(source, input));
        // The expected memory tells run which blocks to bring back, so the evaluator has to go
        // first.
        const EvalResult actual = withFourSamples(run(input, expected.memory));
        // The member of the same name hides the free function, hence the colons.
        const std::string text = ::difference(expected, actual, setup_.tolerance);
        if (!text.empty()) return "run " + std::to_string(i) + ": " + text + "\n";
    }
    return "";
}

std::string compilesRight(NUR_Shader* source, const CompileSetup& setup) {
    const CompiledStage compiled(source, setup);
    if (!compiled.complaint.empty()) return compiled.complaint;
    const std::string text = compiled.difference(source);
    // An empty text means that all runs agree. The other case is returned as it stands, without
    // the search for a pass.
    if (text.empty() || text.find("did not run before") != std::string::npos) return text;
    std::string culprit = blame(source, setup);
    if (culprit.empty())
        culprit = "the evaluator sees no change in any pass\n" + dumpShader(compiled.shader);
    return text + culprit + "---- machine code\n" + disassemble(compiled.sep, setup.chip.caps);
}

std::string compilesRight(std::string_view text, const CompileSetup& setup) {
    // The shader that readShader gives is a temporary. It lives until this whole statement is
    // done, so the pointer holds throughout the call.
    return compilesRight(readShader(text).get(), setup);
}
