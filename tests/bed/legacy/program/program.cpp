// Linking, saving and listing a program, and comparing its runs with the evaluator's.
#include "bed/legacy/program.h"

#include <algorithm>
#include <stdexcept>

#include "bed/legacy/eval/state.h"
#include "bed/nur/passes.h"
#include "bed/program/comparison.h"
#include "bed/program/resources.h"
#include "bed/results.h"
#include "hep_test.h"
#include "tzc/legacy/merge.h"
#include "tzc/nur/setters.h"

using namespace tzc;
// These also serve as indices into LegacyProgram::shaders, whose slots are in the same order.
constexpr auto kVertex = Hardware::kVertex, kControl = Hardware::kControl,
               kGeometry = Hardware::kGeometry, kFragment = Hardware::kFragment;

namespace {

// The place of a type in this table is its slot, so the order must match that of the stages.
constexpr uint32_t kTypes[] = {ztSHADER_TYPE_VERTEX, ztSHADER_TYPE_TCS, ztSHADER_TYPE_TES,
                               ztSHADER_TYPE_GEOMETRY, ztSHADER_TYPE_FRAGMENT};

// Throws a runtime_error, which difference() does not catch: it turns EvalError and McError into
// text, while a failed status here ends the test.
void require(ztSTATUS status) {
    if (status != ztSTATUS_OK) throw std::runtime_error("status " + std::to_string(status));
}

LegacyShaderPtr emptyShader(uint32_t type) {
    ztSHADER* shader;
    require(ztSHADER_Construct(type, &shader));
    return LegacyShaderPtr(shader);
}

// Outputs without a location take the targets in their order.
void compareFragment(const ztSHADER* shader, const std::string& place, const EvalResult& expected,
                     const Drawn::Fragment& drawn, Comparison& both) {
    // A killed fragment has no outputs worth comparing. If the two sides disagree, the line above
    // has already noted it.
    both.add(place + "killed", std::vector<uint32_t>{expected.isKilled}, {drawn.isKilled});
    if (expected.isKilled || drawn.isKilled) return;
    std::map<std::string, std::vector<uint32_t>> actual;
    uint32_t nextTarget = 0;
    for (const ztOUTPUT* output : outputsOf(shader)) {
        // The entry is made even if no words follow, so that an output the chip did not write is
        // still held against the evaluator's.
        std::vector<uint32_t>& words = actual[evalNameOf(output->nameLength, output->name)];
        if (output->nameLength == ztBUILTIN_DEPTH && drawn.depth) words.push_back(*drawn.depth);
        // Negative lengths stand for built-in names, and of these the colour alone goes to a
        // target.
        if (output->nameLength < 0 && output->nameLength != ztBUILTIN_COLOR) continue;
        // Two outputs without locations get targets 0 and 1. An output with a location does not
        // advance the count.
        const uint32_t target = output->location < 0 ? nextTarget++ : output->location;
        const McChannels color =
            drawn.colors.contains(target) ? drawn.colors.at(target) : kNothingWritten;
        words.insert(words.end(), color.begin(), color.end());
    }
    // The sample mask gets no words above, so there is nothing to compare it with.
    for (const auto& [name, words] : actual)
        if (name != "gl_SampleMask") both.add(place, expected.outputs, name, words);
}

// A block that the linked program has no address of is as it was.
void compareMemory(const EvalValues& expected, const LegacyDriver& driver, Comparison& both) {
    // Expects the driver to have run already, since it reads the chip's memory as it is now.
    both.expected.memory = expected;
    dropScratchMemory(both.expected.memory);
    both.actual.memory = driver.memory();
    // Works on copies and adds the blocks that the driver lacks, with emplace leaving the others
    // alone. Words that the sources stored to are marked undefined in the copy, so a link that
    // lost such a block does not pass as having written it.
    for (auto [name, words] : both.expected.memory) {
        for (EvalWord& word : words) word.isDefined = !word.isStored;
        both.actual.memory.emplace(name, words);
    }
}

// Gives a text when the draws differ in shape, so that they cannot be compared piece by piece.
// Otherwise it fills `both` and gives an empty string, and the values are judged by
// runDifference().
std::string compareDraw(const LegacyProgram& sources, LegacyDriver& driver, const EvalInput& input,
                        Comparison& both) {
    Draw draw = drawFor(sources, input.seed);
    const ExpectedDraw expected = expectedDraw(sources, input, draw);
    // The values come from the unlinked vertex shader, the registers from the linked one, which
    // may have dropped or moved attributes.
    for (uint32_t i = 0; i < draw.vertices.size(); ++i)
        driver.placeAttributes(draw.vertices[i],
                               vertexInput(sources.shaders[kVertex].get(), input, draw, i));
    const Drawn drawn = driver.hardware.draw(draw);
    // The counts must agree before the loops and comparisons below pair up the entries by index.
    if (drawn.vertices.size() != expected.vertices.size())
        return std::to_string(expected.vertices.size()) + " vertices became " +
               std::to_string(drawn.vertices.size());
    if (drawn.fragments.size() != expected.fragments.size())
        return "the fragment stage does not run";
    if (sources.shaders[kFragment]) compareVertices(expected, drawn, both);
    for (size_t i = 0; i < drawn.fragments.size(); ++i)
        compareFragment(sources.shaders[kFragment].get(), "fragment " + std::to_string(i) + ": ",
                        expected.fragments[i], drawn.fragments[i], both);
    if (sources.shaders[kControl]) compareLevels(expected, drawn, both);
    // Points form no strips, so there are no restarts to compare.
    if (const auto& geometry = sources.shaders[kGeometry];
        geometry && geometry->layout.geometry.outputPrimitive != NUR_GEOMETRY_POINTS)
        compareRestarts(expected, drawn, both);
    compareMemory(expected.memory, driver, both);
    return "";
}

void compareGroup(const ztSHADER* source, LegacyDriver& driver, const EvalInput& input,
                  Comparison& both) {
    // The evaluator runs the groups one after the other on a memory of its own, the chip runs them
    // all in one call. Stores of an earlier group are seen by the later ones, and the last
    // result's memory is the expected one.
    const std::vector<Hardware::GroupId> ids = neighbouringGroups(input);
    EvalMemory memory(nullptr, input);
    EvalValues expected;
    for (const Hardware::GroupId& id : ids) {
        const std::vector<EvalInput> invocations = groupInputs(source, inGroup(input, id));
        for (const EvalResult& result : evaluateGroup(source, invocations, &memory)) {
            // Handed on as an exception, so that difference() reports it as the evaluator's
            // failure and not as a mismatch.
            if (!result.error.empty()) throw EvalError{result.error};
            expected = result.memory;
        }
    }
    driver.hardware.runGroups(ids);
    // Shared variables end with their group, and the driver lays out several copies of them, so
    // their final contents are not expected to match.
    for (const ztSTORAGE_BLOCK* block : storageBlocksOf(source))
        if (block->blockFlags & ztBLOCK_FLAG_SHARED_VARIABLES) expected.erase(block->name);
    compareMemory(expected, driver, both);
}

// Runs both sides once with one seed. The input is taken by value because the blocks' contents are
// added to it.
std::string runDifference(const LegacyProgram& sources, const LegacyProgram& linked,
                          EvalInput input, Tolerance tolerance) {
    // The contents come from the unlinked shaders, so both sides start from the same memory even
    // if the link has removed a block. merge() keeps those that the setup gave. This has to
    // precede the driver, which copies the input.
    for (const ztSHADER* shader : sources.pointers())
        if (shader) input.memory.merge(legacyInput(shader, input.seed).memory);
    LegacyDriver driver(linked, input);
    Comparison both;
    if (sources.computes())
        compareGroup(sources.shaders[0].get(), driver, input, both);
    else if (const std::string text = compareDraw(sources, driver, input, both); !text.empty())
        return text;
    return difference(both.expected, both.actual, tolerance);
}

}  // namespace

uint32_t useLevel(uint32_t level) {
    constexpr uint32_t kUsual = ztLINK_DEAD_CODE | ztLINK_LIVE_RANGES | ztLINK_OPTIMIZE |
                                ztLINK_POSITION_PROLOGUE | ztLINK_POINT_COORD_PROLOGUE |
                                ztLINK_CUT_UNIFORM_ARRAYS | ztLINK_NO_DENORM_FLAG |
                                ztLINK_NO_UNIFIED_UNIFORMS | ztLINK_FOLD_LTC;
    // A level other than the two lower ones adds no generator flag and leaves the choice to the
    // new linker.
    const uint32_t flags = kUsual | (level == ztNURCG_LEGACY ? ztLINK_LEGACY_CODEGEN
                                     : level == ztNURCG_NUR  ? ztLINK_NUR_CODEGEN
                                                             : 0);
    // Set for both lower levels; the flags then tell the two apart. These options are global and
    // stay in force until the next call.
    ztGetOptimizerOption()[ztOPTION_NURCG_FORCED] = level != ztNURCG_FULL_LINKER;
    ztSetOptimizerOption(flags);
    return flags;
}

LegacyProgram::LegacyProgram(const std::vector<std::string>& texts) {
    for (const std::string& text : texts) add(parseLegacy(text));
}

void LegacyProgram::add(LegacyShaderPtr shader) {
    // A kernel that was loaded before, by the test's own choice, is left as it is.
    if (shader->kernelFunctionCount && !(shader->flags & ztSHADER_FLAG_LOADED_KERNEL))
        require(ztSHADER_LoadKernel(shader.get(), shader->kernelFunctions[0]->function.name));
    // For a type that is not in the table, find() gives the end, 5, and 5 % 5 puts it in slot 0. A
    // fragment shader goes to slot 4. A shader already in the slot is replaced and freed.
    const size_t slot = std::ranges::find(kTypes, shader->type) - kTypes;
    shaders[slot % std::size(kTypes)] = std::move(shader);
}

std::array<ztSHADER*, ztGRAPHICS_STAGE_COUNT> LegacyProgram::pointers() const {
    // Empty slots become null pointers. The program keeps the ownership, so the pointers are good
    // as long as its shaders are.
    std::array<ztSHADER*, ztGRAPHICS_STAGE_COUNT> all;
    std::ranges::transform(shaders, all.begin(), &LegacyShaderPtr::get);
    return all;
}

uint32_t LegacyProgram::type() const {
    // An empty first slot counts as graphics, so a program with a fragment shader alone is linked
    // as one.
    return shaders[0] ? shaders[0]->type : uint32_t{ztSHADER_TYPE_VERTEX};
}

ztSTATUS LegacyProgram::link(uint32_t flags) {
    // Drivers compute load-time constants for graphics and compute shaders alone.
    const ztSTATUS status =
        type() == ztSHADER_TYPE_CL
            ? ztLinkKernel(shaders[0].get(), flags & ~uint32_t{ztLINK_FOLD_LTC}, &state)
            : ztLinkProgram(ztGRAPHICS_STAGE_COUNT, pointers().data(), flags, nullptr, &state);
    if (status == ztSTATUS_OK) noteLinked();
    return status;
}

// The state is cleared even if freeing it fails, so that the destructor does not free it a second
// time; the link is then not tried.
ztSTATUS LegacyProgram::linkAgain(uint32_t flags) {
    const ztSTATUS status = ztFreeProgramState(&state);
    state = {};
    return status == ztSTATUS_OK ? link(flags) : status;
}

// The shaders' ids say how many the process has made before.
void LegacyProgram::noteLinked() {
    // Called after each successful link, to note the records, the saved bytes, and the bytes of a
    // loaded copy saved again.
    for (const ztSHADER* stage : pointers())
        if (stage) noteRecords(*stage);
    // Saving and loading allocate memory themselves, so they are left out when a test makes
    // allocations fail.
    if (!state.hints || hepTestMayFailAllocations()) return;
    // Ids that depend on earlier work would make the same link give different bytes. They are
    // zeroed for the saves, and the whole copy is put back at the end.
    const ztHINTS hints = *state.hints;
    state.hints->vertexShaderId = state.hints->fragmentShaderId = 0;
    uint32_t size = 0;
    // Asks for the size first, as a program that cannot be saved is simply not noted.
    if (save(nullptr, &size) == ztSTATUS_OK) {
        noteResult(binary());
        LegacyProgram loaded;
        if (loaded.loadFrom(*this) == ztSTATUS_OK) noteResult(loaded.binary());
    }
    *state.hints = hints;
}

// First links every stage by itself, then joins them into this program's state. The first stage
// that fails ends it with its status.
ztSTATUS LegacyProgram::linkAsPipeline(uint32_t flags, bool reloadsStages) {
    for (LegacyShaderPtr& shader : shaders) {
        ztSHADER* stage = shader.get();
        if (!stage) continue;
        // Holds the state of the lone link, which is freed at the end of this round; what the
        // pipeline needs is in the shader.
        LegacyProgram alone;
        const ztSTATUS status =
            ztLinkProgram(1, &stage, flags | ztLINK_SEPARATE_STAGES, nullptr, &alone.state);
        if (status != ztSTATUS_OK) return status;
        if (!reloadsStages) continue;
        const size_t place = &shader - shaders;
        // The shader moves over because binary() saves the shaders that a program owns, along with
        // its state.
        alone.shaders[place] = std::move(shader);
        LegacyProgram loaded;
        require(loaded.load(ztSHADER_TYPE_VERTEX, alone.binary()));
        shader = std::move(loaded.shaders[place]);
    }
    const ztSTATUS status =
        ztLinkProgramPipeline(ztGRAPHICS_STAGE_COUNT, pointers().data(), &state);
    if (status == ztSTATUS_OK) noteLinked();
    return status;
}

// With a null buffer it gives the size alone, which binary() and noteLinked() rely on.
ztSTATUS LegacyProgram::save(void** buffer, uint32_t* size) const {
    auto all = pointers();
    if (!computes()) return ztSaveGraphicsProgram(all.data(), &state, buffer, size);
    const auto saver = type() == ztSHADER_TYPE_CL ? ztSaveCLSingleKernel : ztSaveComputeProgram;
    return saver(all[0], &state, buffer, size);
}

std::string LegacyProgram::binary() const {
    // Two calls: one for the size, one to fill a string of that size. The saver gets the address
    // of a pointer into the string, which keeps the ownership.
    uint32_t size = 0;
    require(save(nullptr, &size));
    std::string bytes(size, '?');
    void* buffer = bytes.data();
    require(save(&buffer, &size));
    return bytes;
}

void LegacyProgram::makeEmptyShaders(uint32_t type) {
    add(emptyShader(type));
    // A graphics program gets a vertex and a fragment shader; the other types need one shader.
    if (type == ztSHADER_TYPE_VERTEX) add(emptyShader(ztSHADER_TYPE_FRAGMENT));
}

ztSTATUS LegacyProgram::load(uint32_t type, std::string_view bytes) {
    // Shaders that are there are loaded into, and the type given, not that of the shaders, picks
    // the loader.
    if (!shaders[0]) makeEmptyShaders(type);
    auto all = pointers();
    if (type == ztSHADER_TYPE_VERTEX)
        return ztLoadGraphicsProgram(bytes.data(), bytes.size(), all.data(), &state);
    const auto loader = type == ztSHADER_TYPE_CL ? ztLoadCLSingleKernel : ztLoadComputeProgram;
    return loader(bytes.data(), bytes.size(), all[0], &state);
}

ztSTATUS LegacyProgram::loadFrom(const LegacyProgram& saved) {
    // One empty shader for each saved stage, so that load() finds its slots filled and a
    // tessellation or geometry stage has a place as well.
    for (const ztSHADER* shader : saved.pointers())
        if (shader) add(emptyShader(shader->type));
    // Carried over before the load, since the new program's state is otherwise empty.
    state.patchOffsets = saved.state.patchOffsets;
    return load(saved.type(), saved.binary());
}

// Loads into a second program and then swaps, so a load that throws leaves this one as it was. The
// old shaders and state are freed with `loaded`.
void LegacyProgram::reload() {
    LegacyProgram loaded;
    require(loaded.loadFrom(*this));
    std::swap(shaders, loaded.shaders);
    std::swap(state, loaded.state);
}

std::string difference(const LegacyProgram& sources, const LegacyProgram& linked,
                       const LegacySetup& setup) {
    EvalInput input = setup.input;
    // Starting from seed 5, two runs use seeds 5 and 6. The first run that differs ends the loop,
    // and its number in the text tells which seed to repeat. With no runs the result is empty.
    for (uint32_t i = 0; i < setup.runs; ++i, ++input.seed) {
        std::string text;
        try {
            text = runDifference(sources, linked, input, setup.tolerance);
        } catch (const EvalError& error) {
            text = "the evaluator: " + error.what;
        } catch (const McError& error) {
            text = "the chip: " + error.what;
        }
        if (!text.empty()) return "run " + std::to_string(i) + ": " + text + "\n";
    }
    return "";
}

std::string legacyLinksRight(const std::function<void(LegacyProgram&)>& build,
                             const LegacySetup& setup) {
    if (!setup.chip.empty()) useChip(setup.chip);
    // A flag in both sets is off, since withoutFlags is applied last. The level is set here
    // because the shaders built below depend on it.
    const uint32_t flags = (useLevel(setup.level) | setup.withFlags) & ~setup.withoutFlags;
    LegacyProgram sources, linked;
    build(sources);
    build(linked);
    // Has to exist before the link, since it watches the passes while they run; its complaint is
    // read afterwards.
    const PassChecker checker;
    ztSTATUS status = setup.isPipeline ? linked.linkAsPipeline(flags, setup.areStagesReloaded)
                                       : linked.link(flags);
    if (status == ztSTATUS_OK && setup.isLinkedTwice) status = linked.linkAgain(flags);
    // A complaint about a pass goes before the status, and either one skips the reload and the
    // runs.
    std::string text = checker.complaint;
    if (text.empty() && status != ztSTATUS_OK)
        text = "status " + std::to_string(status) + " " + checker.failedPass + "\n";
    if (text.empty() && setup.isReloaded) linked.reload();
    if (text.empty()) text = difference(sources, linked, setup);
    // The listings are made on failure alone, and show both sides beneath the difference.
    return text.empty()
               ? text
               : text + "==== sources\n" + sources.listing() + "==== linked\n" + linked.listing();
}

std::string legacyLinksRight(std::initializer_list<std::string> texts, const LegacySetup& setup) {
    // The lambda holds the texts by reference, which is enough as it is called within this call
    // alone.
    return legacyLinksRight(
        [&](LegacyProgram& program) {
            for (const std::string& text : texts) program.add(parseLegacy(text));
        },
        setup);
}
