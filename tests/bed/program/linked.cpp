// The driver's half: it turns names into places by the profile, and knows no state by its number.
#include "bed/program/linked.h"

#include <algorithm>

#include "bed/nur/eval/ops.h"
#include "bed/nur/passes.h"
#include "bed/program/comparison.h"
#include "bed/program/places.h"
#include "bed/program/resources.h"
#include "bed/program/slots.h"
#include "bed/results.h"
#include "hep.h"
#include "nur/res_alloc.h"
#include "nur/symbol/builtin_names.h"
#include "nur/views.h"
#include "pipeline_layout.h"
#include "tzc/nur/setters.h"
#include "tzc/shader_api.h"

using namespace tzc;

namespace {

using Pep = TZC_PROGRAM_EXECUTABLE_PROFILE;

// The index in the table is the stage number, so its order must be that of the TZC_PEP_STAGE
// values, which index `sources_`. The search covers only the first TZC_PEP_STAGE_COMPUTE entries,
// and a kind that is not among them gives TZC_PEP_STAGE_COMPUTE.
uint32_t stageOf(const NUR_Shader* shader) {
    constexpr uint32_t kKinds[] = {NUR_SHADER_VERTEX,   NUR_SHADER_TC,       NUR_SHADER_TE,
                                   NUR_SHADER_GEOMETRY, NUR_SHADER_FRAGMENT, NUR_SHADER_COMPUTE};
    return std::find(kKinds, kKinds + TZC_PEP_STAGE_COMPUTE, shader->kind) - kKinds;
}

// A null shader gives an empty pointer. A copy that fails ends the process, as no verdict could be
// given without it.
ShaderPtr copyOf(const NUR_Shader* shader) {
    NUR_Shader* copy = nullptr;
    if (shader && tzcCopyShader(&copy, shader) != ztSTATUS_OK) std::abort();
    return ShaderPtr(copy);
}

// Takes the shader through its binary form and back. The argument stays as it is, and the result
// is a shader of its own, so the caller can put it in the place of the old one.
ShaderPtr reloaded(const ShaderPtr& shader) {
    void* saved = nullptr;
    uint32_t size = 0;
    NUR_Shader* loaded = nullptr;
    if (tzcSaveShaderToBinary(shader.get(), &saved, &size) != ztSTATUS_OK ||
        tzcLoadShaderFromBinary(saved, size, &loaded, false) != ztSTATUS_OK)
        std::abort();
    (void)ztoOS_Free(nullptr, saved);
    return ShaderPtr(loaded);
}

// The profile is replaced in place: it has to be saved before it is finalized, and emptied before
// the load fills it again. A size of zero counts as a failed save.
void reload(Pep& pep) {
    uint8_t* saved = nullptr;
    const uint32_t size = tzcSaveEPToBinary(TZC_EP_PROGRAM, &pep, &saved, 0);
    if (!size || tzcFinalizePEP(&pep) != ztSTATUS_OK) std::abort();
    pep = {};
    (void)tzcLoadEPFromBinary(TZC_EP_PROGRAM, saved, size, &pep);
    (void)ztoOS_Free(nullptr, saved);
}

std::string nameOf(const NUR_Symbol* symbol) {
    return textAt(shaderOf(symbol), symbol->nameId);
}

// ---------------------------------------------------------------- the two sides, by the same names

// Domain, spacing and primitive, as the tessellator numbers them; either stage may say them.
std::vector<uint32_t> tessellatorModes(const NUR_Shader* control, const NUR_Shader* evaluation) {
    // The evaluation stage has the first word. Only when its bits hold the value for unset do
    // those of the control stage count, and if both are unset, the unset value itself comes back.
    const auto said = [&](uint32_t shift, uint32_t mask, uint32_t unset) {
        const uint32_t own = evaluation->layout.tess.code >> shift & mask;
        return own != unset ? own : control->layout.tess.code >> shift & mask;
    };
    // Indexed by the two spacing bits. The value for unset, 3, ends up as 0 just as index 0 does,
    // while 1 becomes 3.
    constexpr uint32_t kIsolines = 2, kSpacings[] = {0, 3, 2, 0};
    const uint32_t domain = said(0, 3, 3);
    // The winding reads the other way round for clients other than NUR_CLIENT_VK. With the bits at
    // 1, isClockwise is true for that client and false for the others; with them unset (2) it is
    // the reverse.
    const bool isClockwise = (said(7, 7, 2) == 1) != (evaluation->clientKind == NUR_CLIENT_VK);
    // The order of the cases matters: point mode beats everything, isolines come next and have no
    // winding, and only then does the direction choose between 2 and 3.
    return {domain, kSpacings[said(4, 3, 3)],
            said(10, 3, 0)        ? 0u
            : domain == kIsolines ? 1u
            : isClockwise         ? 2u
                                  : 3u};
}

// Lays out the evaluator's varyings as the chip should have captured them, vertex after vertex,
// and compares that with each buffer word by word. A shader without varyings has nothing compared.
void compareFeedback(const NUR_Shader* shader, const ExpectedDraw& expected, const Drawn& drawn,
                     Comparison& both) {
    const NUR_TransformFeedbackInfo& feedback = shader->transformFeedback;
    if (!feedback.varyings) return;
    std::array<std::vector<EvalWord>, 4> buffers;
    for (const EvalValues& vertex : expected.vertices) {
        // Each vertex starts again at the first buffer, and its words go behind those of the
        // vertex before.
        uint32_t buffer = 0;
        for (uint32_t id : idsOf(*feedback.varyings)) {
            const NUR_Symbol* varying = evalVariableOf(symbolAt(shader, id));
            for (const EvalLeaf& leaf : evalLeavesOf(varying)) {
                const uint32_t typeId = evalInnermostType(shader, leaf.typeId)->typeId;
                const std::vector<EvalWord>& words = vertex.at(leaf.name);
                for (uint32_t i = 0; i < words.size(); ++i) {
                    // Values come as four words to a register. Channels that the type lacks have
                    // an empty mask and take no room in the buffer.
                    if (evalChannelMask(typeId, i % 4)) buffers.at(buffer).push_back(words[i]);
                }
            }
            // The sum adds 0 or 1. With a nonzero mode each varying has its own buffer; otherwise
            // the next one is used only after a varying with the flag. Of three varyings with the
            // flag on the second, the buffers are 0, 0 and 1.
            buffer +=
                feedback.bufferMode != 0 || varying->flags2 & NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER;
        }
    }
    for (uint32_t i = 0; i < buffers.size(); ++i) {
        const std::string name = "feedback buffer " + std::to_string(i);
        both.add(name, buffers[i], drawn.feedback[i]);
        both.add("size of " + name, std::vector{static_cast<uint32_t>(buffers[i].size())},
                 {static_cast<uint32_t>(drawn.feedback[i].size())});
    }
}

// The colour that has an output's location, or its name. The built-in one is the first target,
// whatever the profile says.
std::optional<uint32_t> colorIndex(const Pep& pep, const NUR_Symbol* output, uint32_t reg) {
    if (output->nameId == NUR_NAME_GL_COLOR) return reg;
    for (const TZC_PROG_FRAGOUT_ENTRY& entry : std::span(pep.fragOutputs, pep.countOfFragOutputs)) {
        for (uint32_t i = 0; i < entry.countOfLocations; ++i) {
            // Without a location the name decides and `i` counts the registers of the output. With
            // one, the location of the register decides: register 1 of an output at location 2
            // matches an entry's location 3.
            const bool isIts = output->location < 0 ? nameOf(output) == entry.name && i == reg
                                                    : entry.locations[i] == output->location + reg;
            // The usage of the first valid channel stands for the whole register. An entry that
            // goes elsewhere than to a colour gives no index.
            if (isIts &&
                entry.mapping[i].ioChannelMapping[entry.mapping[i].firstValidIoChannel].ioUsage ==
                    TZC_IO_USAGE_COLOR) {
                return entry.mapping[i].ioIndex;
            }
        }
    }
    // For outputs such as depth, this makes compareFragment stop looking for colours.
    return std::nullopt;
}

// Gathers what the chip wrote for each output in the order of the evaluator's words. Whether the
// fragment was killed is compared first, and if either side killed it, its outputs no longer
// count.
void compareFragment(const Pep& pep, const NUR_Shader* shader, const std::string& place,
                     const EvalResult& expected, const Drawn::Fragment& drawn, Comparison& both) {
    both.add(place + "killed", std::vector<uint32_t>{expected.isKilled}, {drawn.isKilled});
    if (expected.isKilled || drawn.isKilled) return;
    for (uint32_t id : idsOf(shader->outputs)) {
        const NUR_Symbol* output = symbolAt(shader, id);
        const std::string name = nameOf(output);
        if (!expected.outputs.contains(name)) continue;
        std::vector<uint32_t> words;
        if (name == "gl_FragDepth" && drawn.depth) words.push_back(*drawn.depth);
        if (name == "gl_SampleMask" && drawn.sampleMask) {
            // The chip has four samples.
            const uint32_t above = expected.outputs.at(name)[0].bits & ~0xfu;
            // The bits above the chip's four samples are taken from the expected value, so they
            // cannot differ. An expected 0xffffffff and a drawn 0x3 give 0xfffffff3, which differs
            // in the low four bits alone.
            words.push_back(above | *drawn.sampleMask);
        }
        const uint32_t typeId = evalInnermostType(shader, output->typeId)->typeId;
        for (uint32_t reg = 0; reg < expected.outputs.at(name).size() / 4; ++reg) {
            const std::optional<uint32_t> index = colorIndex(pep, output, reg);
            // The words end at the first register without a colour, so a target that was not
            // written leaves the actual value shorter than the expected one. Depth and sample mask
            // keep the one word from above.
            if (!index || !drawn.colors.contains(*index)) break;
            for (uint32_t i = 0; i < 4; ++i) {
                // An output with a component starts at that channel of the target, but its own
                // words start at 0. With component 2, words 0 and 1 come from z and w. The mask
                // clears the channels that the type does not have.
                words.push_back(drawn.colors.at(*index)[(i + std::max(output->component, 0)) % 4] &
                                evalChannelMask(typeId, i));
            }
        }
        both.add(place, expected.outputs, name, words);
    }
}

}  // namespace

// The shaders are copied, so the caller keeps its own and can link them again with another setup.
// Of two shaders for one stage the later one stays.
LinkedProgram::LinkedProgram(std::span<NUR_Shader* const> sources, const CompileSetup& setup)
    : setup_(setup) {
    for (const NUR_Shader* source : sources) sources_[stageOf(source)] = copyOf(source);
    link();
}

LinkedProgram::LinkedProgram(std::initializer_list<std::string_view> texts,
                             const CompileSetup& setup)
    : setup_(setup) {
    for (const std::string_view text : texts) {
        ShaderPtr source = readShader(text);
        sources_[stageOf(source.get())] = std::move(source);
    }
    link();
}

// Compiles one stage by itself before the link, with the flags of the setup. Of the request's
// flags only robust access is carried over. On failure it leaves a complaint, and link() stops
// there.
bool LinkedProgram::compileFirst(NUR_Shader* shader, const TZC_PROGRAM_LINK_PARAM& request) {
    TZC_COMPILE_PARAM alone = {
        .clientApi = shader->clientKind,
        .systemContext = &context_,
        .compileFlags = setup_.firstTo | (request.compileFlags & TZC_COMPILE_ROBUST_ACCESS),
        .shader = shader};
    status = tzcCompileShader(&alone, nullptr);
    if (status != ztSTATUS_OK)
        complaint = "the first compile failed with status " + std::to_string(status) + "\n";
    return status == ztSTATUS_OK;
}

// Links copies of the sources and leaves in `shaders`, `pep` and `states` what the other methods
// run. `sources_` is not handed to the linker, since the evaluator needs the shaders as they were
// before it.
void LinkedProgram::link() {
    context_ = {&setup_.chip, nullptr, ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    TZC_PROGRAM_LINK_PARAM request = {
        .systemContext = &context_,
        .compileFlags = setup_.flags | TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN,
        .glslCaps = ztGetGLSLCaps()};
    request.driverOptionFlags = setup_.driverOptions;
    frontend::PipelineLayout layout;
    hasLayout_ = true;
    for (uint32_t stage = 0; stage < TZC_PEP_STAGE_COUNT; ++stage) {
        if (!sources_[stage]) continue;
        noteResult(sources_[stage].get());
        shaders[stage] = copyOf(sources_[stage].get());
        if (setup_.isReloaded) shaders[stage] = reloaded(shaders[stage]);
        request.shaders[stage] = shaders[stage].get();
        // The client of the last stage present is the one that remains in the request.
        request.clientApi = shaders[stage]->clientKind;
        const std::optional<DeclaredLayout> declared = layoutOf(shaders[stage].get());
        if (declared) layout.add(stage, declared->bindings, declared->pushConstants);
        // One stage without a declared layout is enough to link the whole program without any.
        // bind() then leaves the places of uniforms to Resources.
        hasLayout_ = hasLayout_ && declared;
        const bool comesFirst = setup_.firstTo && setup_.firstStages >> stage & 1;
        if (comesFirst && !compileFirst(shaders[stage].get(), request)) return;
    }
    if (hasLayout_) request.resourceLayout = layout.forProgram();

    const char* outer = std::getenv("TZC_OPTION");
    const PassOptionText options(setup_.options + " " + (outer ? outer : ""));
    const PassChecker checker;
    status = tzcInitializeHwPipelineShadersStates(&context_, &states);
    // Stages linked apart get no states from tzcLinkProgram, hence the null. A second call then
    // makes them from the finished stage profiles.
    const bool isApart = setup_.flags & TZC_COMPILE_SEPARATE_STAGES;
    if (status == ztSTATUS_OK) status = tzcLinkProgram(&request, &pep, isApart ? nullptr : &states);
    if (status == ztSTATUS_OK && isApart) {
        TZC_HW_LINK_REQUEST stages = {&context_, {}};
        for (uint32_t stage = 0; stage < TZC_HW_STAGE_COUNT; ++stage) {
            if (shaders[stage]) stages.stages[stage] = &pep.stages[stage];
        }
        status = tzcProgramHwShaderStages(&stages, &states, 0);
    }
    for (const ShaderPtr& shader : shaders)
        if (shader) noteResult(shader.get());
    if (status == ztSTATUS_OK) noteProfile(TZC_EP_PROGRAM, &pep);
    noteStates(states);
    // This comes after the states are made, so they stem from the profile as linked, while bind()
    // and the comparisons use the one that went through the binary.
    if (setup_.isReloaded && status == ztSTATUS_OK) reload(pep);
    // What the checker found counts even when the link succeeded, and verdict() then runs nothing.
    // The status is only reported when the checker has said nothing.
    complaint = checker.complaint;
    if (status != ztSTATUS_OK && complaint.empty()) {
        complaint = "the link failed with status " + std::to_string(status) + " " +
                    checker.failedPass + "\n";
    }
}

// The states and the profile are released through the library that filled them, and a failure
// there ends the process.
LinkedProgram::~LinkedProgram() {
    if (tzcFinalizeHwPipelineShadersStates(&context_, &states) != ztSTATUS_OK ||
        tzcFinalizePEP(&pep) != ztSTATUS_OK) {
        std::abort();
    }
}

// Each call gives a fresh chip, so nothing that one run wrote reaches the next. The sizes are in
// bytes and the spans count words, hence the division by four.
Hardware LinkedProgram::load() const {
    Hardware hardware(setup_.chip.caps, {states.stateBuffer, states.stateBufferSize / 4},
                      {states.stateDelta, states.stateDeltaSize / 4}, states.hints);
    hardware.isRobust = setup_.flags & TZC_COMPILE_ROBUST_ACCESS;
    return hardware;
}

// The addresses of the linker's own memory are in the states already.
void LinkedProgram::bind(Hardware& hardware, Resources& resources) const {
    // A copy from before the first write, so that it holds the linker's states alone. Looking in
    // `hardware.states` instead would take constants written here for the linker's.
    const std::map<uint32_t, uint32_t> linkers = hardware.states;
    std::map<uint32_t, std::string> textures;  // by the chip's own slots, which all stages share
    for (uint32_t stage = 0; stage < TZC_PEP_STAGE_COUNT; ++stage) {
        if (!shaders[stage]) continue;
        // Compute has no pipe of its own: its constants and textures go to the pipe that the hints
        // choose. The other stages have the same number on both sides.
        const auto pipe =
            stage == TZC_PEP_STAGE_COMPUTE ? hardware.computePipe() : Hardware::Stage(stage);
        // Writes a constant only where the linker has set nothing, so its own values win over
        // those of the driver.
        const auto write = [&](uint32_t reg, uint32_t channel, uint32_t bits) {
            const uint32_t state = hardware.constantState(pipe, reg, channel);
            if (!linkers.contains(state)) hardware.states[state] = bits;
        };
        const auto& made = pep.stages[stage].staticPrivMapping;
        for (const auto& block : std::span(made.privMemMappings, made.countOfPrivMemMapping)) {
            if (block.privMemKind != TZC_PRIV_MEM_CONST_SPILL) continue;
            // Literals spilled to memory are reached through an address in a constant, which the
            // linker must have set itself. The lowest valid channel is looked at: a mask of 0b0100
            // gives channel 2.
            const TZC_CONST_HW_LOCATION& at = *block.uav->addr.location;
            if (!linkers.contains(hardware.constantState(pipe, at.hwRegNo,
                                                         std::countr_zero(at.validChannelMask))))
                throw McError{"the link has put the literals nowhere"};
        }
        const ConstantPlaces places(pep, stage);
        const auto locate = [&](const NUR_Symbol* uniform) { return places.of(uniform); };
        resources.writeUniforms(shaders[stage].get(), pep.stages[stage], write,
                                hasLayout_ ? locate : Resources::Locate());
        hardware.textures[pipe] = Resources::texturesOf(shaders[stage].get());
        if (shaders[stage]->resAlloc)
            bindTextures(pep, stage, sources_[stage].get(), hardware.textures[pipe]);
        // Chips with base states count a stage's slots from its own offset. With a base of 16,
        // slot 2 of the stage is slot 18 of the chip.
        const uint32_t first = ztHW_HasFeature(&setup_.chip.caps, TZC_HW_SAMPLER_BASE_STATES)
                                   ? states.hints.samplerBaseOffsets[stage]
                                   : 0;
        for (const auto& [slot, texture] : hardware.textures[pipe]) {
            // The first stage to use a slot settles its texture. Another stage may use the same
            // slot for the same name, but a second name there is an error.
            const std::string& held =
                textures.try_emplace(first + slot, texture.name).first->second;
            if (held != texture.name) throw McError{held + " and " + texture.name + " in one slot"};
        }
    }
    resources.upload(hardware.memory, states.hints.concurrentGroupCount);
}

// Fills the registers of each vertex with the attribute values that the evaluator sees, at the
// places that the profile gives. Built-in attributes are left out.
void LinkedProgram::placeAttributes(Draw& draw, const EvalInput& common) const {
    NUR_Shader* source = sources_[TZC_PEP_STAGE_VERTEX].get();
    for (uint32_t vertex = 0; vertex < draw.vertices.size(); ++vertex) {
        const EvalInput input = vertexInput(source, common, draw, vertex);
        Resources resources(input);
        for (uint32_t id : idsOf(source->attributes)) {
            const NUR_Symbol* attribute = symbolAt(source, id);
            if (attribute->kind != NUR_SYM_VARIABLE || nameOf(attribute).starts_with("gl_"))
                continue;
            const std::vector<EvalRegister> value = resources.valueOf(attribute);
            for (const TZC_PROG_ATTRIBUTE_ENTRY& entry :
                 std::span(pep.attributes, pep.countOfAttributes)) {
                const bool byName = attribute->location < 0;
                if (byName ? nameOf(attribute) != entry.name
                           : std::string_view(entry.name).starts_with("gl_"))
                    continue;
                for (uint32_t i = 0; i < entry.countOfLocations; ++i) {
                    // A location below the attribute's first one wraps to a huge number and fails
                    // the next check. For an attribute of two registers at location 2, location 3
                    // gives register 1 and location 1 is passed over.
                    const uint32_t reg = byName ? i : entry.locations[i] - attribute->location;
                    if (reg >= value.size()) continue;
                    // The chip fetches a whole register, from x on.
                    const uint32_t hwReg =
                        entry.mapping[i]
                            .ioChannelMapping[entry.mapping[i].firstValidIoChannel]
                            .hwRegNo;
                    // Attributes may share a register through their components, so one that is
                    // there already keeps its channels. A new one starts with nothing written.
                    McChannels& to =
                        draw.vertices[vertex].try_emplace(hwReg, kNothingWritten).first->second;
                    // The value counts from its own first channel while the register counts from
                    // the component: with component 2, words 0 and 1 go to z and w.
                    for (uint32_t from = 0, channel = std::max(attribute->component, 0);
                         channel < 4; ++from, ++channel) {
                        // An undefined channel stays unwritten and is not given some number, so
                        // that it remains distinguishable.
                        if (value[reg][from].isDefined) to[channel] = value[reg][from].bits;
                    }
                }
            }
        }
    }
}

// Has the evaluator run the sources and the chip run the linked code on the same draw, then
// compares what both leave behind. An empty string means that they agree.
std::string LinkedProgram::drawDifference(const EvalInput& input) const {
    using enum Hardware::Stage;
    StageShaders stages;
    for (uint32_t stage = 0; stage < stages.size(); ++stage) stages[stage] = sources_[stage].get();
    Draw draw = drawFor(stages, input.seed);
    if (draw.vertices.empty()) return "the control stage does not say its input_vertices";
    const ExpectedDraw expected = expectedDraw(stages, input, draw);

    Hardware hardware = load();
    Resources resources(input);
    bind(hardware, resources);
    placeAttributes(draw, input);
    const Drawn drawn = hardware.draw(draw);
    const size_t count = expected.vertices.size();
    // The counts must agree before anything is compared, as the code below goes through both sides
    // by the same index.
    if (drawn.vertices.size() != count) {
        return std::to_string(count) + " vertices became " + std::to_string(drawn.vertices.size());
    }
    if (drawn.fragments.size() != expected.fragments.size())
        return "the fragment stage does not run";

    Comparison both;
    // Without a fragment stage the values of the vertices are not compared here, only their number
    // and, on chips that stream out, the feedback.
    if (stages[kFragment]) compareVertices(expected, drawn, both);
    for (size_t i = 0; i < drawn.fragments.size(); ++i) {
        compareFragment(pep, stages[kFragment], "fragment " + std::to_string(i) + ": ",
                        expected.fragments[i], drawn.fragments[i], both);
        // Fragment `i` lies between vertex `i` and the next, and a flat value is that of the
        // first, so the layer is expected from vertex `i`.
        both.add("fragment " + std::to_string(i) + ": ", expected.vertices[i], "gl_Layer",
                 std::array{drawn.fragments[i].layer.value_or(McMachine::kNotWritten)});
    }
    if (stages[kControl]) {
        compareLevels(expected, drawn, both);
        both.add("tessellator", tessellatorModes(stages[kControl], stages[kEvaluation]),
                 drawn.tessellator);
    }
    // Points do not form strips, so where they restart makes no difference to what is drawn.
    if (stages[kGeometry] &&
        stages[kGeometry]->layout.geometry.outputPrimitive != NUR_GEOMETRY_POINTS) {
        compareRestarts(expected, drawn, both);
    }
    if (ztHW_HasFeature(&setup_.chip.caps, TZC_HW_STREAM_OUT)) {
        // Feedback takes the outputs of the last stage before the rasteriser: geometry if there is
        // one, else evaluation, else vertex.
        compareFeedback(stages[stages[kGeometry]  ? kGeometry
                               : stages[kControl] ? kEvaluation
                                                  : kVertex],
                        expected, drawn, both);
    }
    both.expected.memory = expected.memory;
    // Scratch memory goes before the download, which is given the remaining expected memory, so
    // that neither side holds it in the comparison.
    dropScratchMemory(both.expected.memory);
    both.actual.memory = resources.download(hardware.memory, both.expected.memory);
    // The leading colons are needed, as the member function of the same name hides the free one.
    return ::difference(both.expected, both.actual, setup_.tolerance);
}

// The counterpart of drawDifference() for compute, where memory is the only result. An error of
// the evaluator is thrown on for difference() to report.
std::string LinkedProgram::groupDifference(const EvalInput& input) const {
    NUR_Shader* source = sources_[TZC_PEP_STAGE_COMPUTE].get();
    const EvalResult expected = expectedResult(source, input);
    if (!expected.error.empty()) throw EvalError{expected.error};
    Hardware hardware = load();
    Resources resources(input);
    bind(hardware, resources);
    hardware.runGroups(neighbouringGroups(input));
    EvalResult actual;
    actual.memory = resources.download(hardware.memory, expected.memory);
    return ::difference(expected, actual, setup_.tolerance);
}

// Tries the setup's input with one seed after another and stops at the first run that differs: a
// seed of 7 and three runs use 7, 8 and 9. Errors from either side become text too, so they count
// as a difference.
std::string LinkedProgram::difference() const {
    EvalInput input = setup_.input;
    for (uint32_t i = 0; i < setup_.runs; ++i, ++input.seed) {
        std::string text;
        try {
            text = sources_[TZC_PEP_STAGE_COMPUTE] ? groupDifference(input) : drawDifference(input);
        } catch (const EvalError& error) {
            text = "the evaluator: " + error.what;
        } catch (const McError& error) {
            text = "the chip: " + error.what;
        }
        if (!text.empty()) return "run " + std::to_string(i) + ": " + text + "\n";
    }
    return "";
}

// Shows each stage as the link left it, followed by the chip's code for it.
std::string LinkedProgram::listing() const {
    std::string text;
    for (uint32_t stage = 0; stage < TZC_PEP_STAGE_COUNT; ++stage) {
        if (!shaders[stage]) continue;
        text += "---- stage " + std::to_string(stage) + "\n" + dumpShader(shaders[stage].get()) +
                disassemble(pep.stages[stage], setup_.chip.caps);
    }
    return text;
}

// A program with a complaint is not run. The listing is added only to a failure, so that an empty
// string still means success.
static std::string verdict(const LinkedProgram& program) {
    const std::string text = program.complaint.empty() ? program.difference() : program.complaint;
    return text.empty() ? text : text + program.listing();
}

// Returns an empty string when the program is right, else the complaint or difference with the
// listing.
std::string linksRight(std::span<NUR_Shader* const> sources, const CompileSetup& setup) {
    return verdict(LinkedProgram(sources, setup));
}

std::string linksRight(std::initializer_list<std::string_view> texts, const CompileSetup& setup) {
    return verdict(LinkedProgram(texts, setup));
}
