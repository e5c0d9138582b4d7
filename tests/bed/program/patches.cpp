// The tessellation and geometry stages, which reach their vertices through tokens. What a token
// holds is the chip's secret, so all that counts is that the right one comes back.
#include "bed/program/hardware.h"

namespace {

constexpr uint32_t kControl0 = 0x5285;
constexpr uint32_t kControlSlots = 0x5287;
constexpr uint32_t kTessellator = 0x52C0;
constexpr uint32_t kGeometry0 = 0x440;
constexpr uint32_t kGeometryCounts = 0x442;

// How the control stage finds its own vertices.
enum OutputMode {
    kNotRead,
    kOwnMaps,
    kBehindInputs,  // from entry 4 of the one map
};

// The low byte counts groups of eight vertices, or vertices.
constexpr uint32_t kInputMap = 0x7a110000;
// Bits above the low byte tell the kind of token, and the low byte picks a group: kOutputMap + 1
// stands for output vertices 8 to 15.
constexpr uint32_t kOutputMap = 0x7a120000;
// Here the low byte is the vertex itself, so kVertexToken + 3 leads to outputs[3].
constexpr uint32_t kVertexToken = 0x7a130000;
constexpr uint32_t kPatchToken = 0x7a140000;

// Returns the register behind the maps.
uint32_t giveMaps(McMachine& thread, uint32_t reg, uint32_t token, size_t vertexCount) {
    // One register serves eight vertices, with the same token in each of its channels. Nine
    // vertices take two registers, with groups 0 and 1; no vertices take none, and reg comes back
    // unchanged.
    for (uint32_t group = 0; 8 * group < vertexCount; ++group)
        tempOf(thread, reg++).fill(token + group);
    return reg;
}

template <class Element>
Element& elementOf(std::vector<Element>& all, uint32_t index, const char* what) {
    // The index is unsigned, so a difference that went below zero becomes huge and is refused
    // here. The message casts it back: a token one below kVertexToken is reported as vertex -1.
    if (index < all.size()) return all[index];
    throw McError{std::string("no ") + what + " " + std::to_string(static_cast<int32_t>(index))};
}

}  // namespace

// The buffers that one stage sees while it runs: the vertices of the stage before, its own outputs
// and the patch. Shader instructions come in through load, store, emit and restart, each with a
// token that is checked before it leads to a slot. An access that the tokens do not allow throws
// an McError.
class Hardware::Buffers final : public McAttributes {
  public:
    Buffers(const Hardware& hardware, Stage own, Stage before, std::vector<Slots> vertices)
        : inputs(std::move(vertices)), hardware_(hardware), own_(own), before_(before) {}

    McChannels load(uint32_t stage, uint32_t token, uint32_t vertex, uint32_t slot) override {
        const uint32_t kind = token & ~0xffu;
        // In compact mode there is no token for the outputs, so the vertex number alone decides:
        // vertex 5 of the input map is output 1. Vertices 0 to 3 remain inputs.
        const bool isBehindInputs = isCompact && kind == kInputMap && vertex >= 4;
        const bool isOutput = kind == kOutputMap || isBehindInputs;
        // The patch belongs to the control stage even when the evaluation stage loads from it.
        // Outputs are the running stage's own, and inputs are those of the stage before.
        const Stage owner = kind == kPatchToken ? kControl : isOutput ? own_ : before_;
        if (stage != static_cast<uint32_t>(owner))
            throw McError{"a load from the buffer of another stage"};
        // The patch token must match exactly. One with a low byte set goes on to the next check
        // and is refused there, as is a vertex token.
        if (token == kPatchToken) return elementOf(patch, slot, "slot");
        if (kind != kInputMap && kind != kOutputMap) throw McError{"a load without a map"};
        // The group comes from the token and the place in the group from the vertex, so vertex 10
        // through group 1 is 8 + 2 = 10.
        const uint32_t index = isBehindInputs ? vertex - 4 : 8 * (token & 0xff) + vertex % 8;
        return elementOf(elementOf(isOutput ? outputs : inputs, index, "vertex"), slot, "slot");
    }

    void store(uint32_t token, uint32_t slot, const McChannels& value, uint32_t channels) override {
        if (own_ == kEvaluation) throw McError{"a store in a stage without a buffer"};
        // A geometry stage may write only to the vertex that it works on, which also keeps it from
        // the patch.
        if (own_ == kGeometry) checkNext(token);
        Slots& slots =
            token == kPatchToken ? patch : elementOf(outputs, token - kVertexToken, "vertex");
        // Channels outside the mask keep what they had, so several stores can fill one slot.
        for (uint32_t channel = 0; channel < 4; ++channel) {
            if (channels >> channel & 1) elementOf(slots, slot, "slot")[channel] = value[channel];
        }
    }

    uint32_t emit(uint32_t token) override {
        checkNext(token);
        // Outputs that lie in registers are copied now, because the shader goes on to overwrite
        // them for its next vertex.
        if (registers) outputs.back() = hardware_.outputsOf(kGeometry, *registers);
        // The new vertex starts with nothing written, so a value left over from the vertex before
        // cannot pass for an output. The returned token is one higher than the one taken.
        outputs.emplace_back(outputs.back().size(), kNothingWritten);
        return nextToken();
    }

    uint32_t restart(uint32_t token) override {
        checkNext(token);
        // The last output is still open and does not count: after three emits there are four
        // outputs, and the restart is noted at 3. No vertex is added, so the token stays valid.
        restarts.push_back(static_cast<uint32_t>(outputs.size()) - 1);
        return token;
    }

    // Needs at least one output, so runGeometry adds the open vertex before it asks for the first
    // token.
    uint32_t nextToken() const { return kVertexToken + static_cast<uint32_t>(outputs.size()) - 1; }

    std::vector<Slots> inputs;
    std::vector<Slots> outputs;  // the last of a geometry stage is the one that it works on
    Slots patch;
    std::vector<uint32_t> restarts;
    bool isCompact = false;
    const McMachine* registers = nullptr;  // of a geometry stage whose outputs lie there

  private:
    // An emit makes the token before it stale, so a shader that goes on using the old one is
    // caught here.
    void checkNext(uint32_t token) const {
        if (own_ != kGeometry || token != nextToken())
            throw McError{"not the token of the next vertex"};
    }

    const Hardware& hardware_;
    Stage own_, before_;
};

// Runs the control stage once for the patch, then the evaluation stage for the tessellator's
// vertices. It moves the vertices out of drawn, fills in the levels and the tessellator's
// settings, and returns the evaluated vertices grouped by primitive.
std::vector<std::vector<Hardware::Slots>> Hardware::tessellate(const Draw& draw, Drawn& drawn) {
    const uint32_t count = field(kControl0, 0, 6), mode = field(kControl0, 8, 2);
    if (!count) throw McError{"a patch without vertices"};
    Buffers control(*this, kControl, kVertex, std::move(drawn.vertices));
    control.isCompact = mode == kBehindInputs;
    // Outputs and patch get their full size before the run, since store and load refuse indices
    // beyond it.
    control.outputs.assign(count, Slots(slotCount(kControl), kNothingWritten));
    control.patch.assign(field(kControlSlots, 20, 11) - field(kControlSlots, 8, 11),
                         kNothingWritten);
    std::vector<McMachine> threads(count, thread(kControl));
    for (uint32_t i = 0; i < count; ++i) {
        threads[i].attributes = &control;
        // Thread i gets the token of output i, so each invocation has a vertex of its own while
        // they share the patch.
        threads[i].temps[0] = {kVertexToken + i, i, draw.primitive, kPatchToken};
        const uint32_t next = giveMaps(threads[i], 1, kInputMap, control.inputs.size());
        // The output maps follow right behind the input maps: nine input vertices fill r1 and r2,
        // and the outputs start at r3.
        if (mode == kOwnMaps) giveMaps(threads[i], next, kOutputMap, count);
    }
    run(kControl, threads);
    const bool isInRegisters = field(kControl0, 20, 6) != 0;
    // Outputs in registers never reach the buffer through store, so they are fetched from each
    // thread once the run is over.
    for (uint32_t i = 0; i < count && isInRegisters; ++i)
        control.outputs[i] = outputsOf(kControl, threads[i]);
    // Levels and settings must be in drawn before the loop below, which hands drawn to the
    // tessellator.
    drawn.outerLevels = elementOf(control.patch, 0, "slot");
    drawn.innerLevels = elementOf(control.patch, 1, "slot");
    drawn.tessellator = {field(kTessellator, 0, 2), field(kTessellator, 4, 2),
                         field(kTessellator, 8, 2)};

    // The control stage's outputs become the inputs here, which is why the maps below cover count
    // vertices and not the size of the incoming patch.
    Buffers evaluation(*this, kEvaluation, kControl, std::move(control.outputs));
    evaluation.patch = control.patch;
    std::vector<std::vector<Slots>> primitives;
    std::map<McChannels, Slots> shared;  // by the primitives around a vertex
    // Without a tessellator in the draw, its own coordinates make up a single primitive.
    for (const std::vector<McChannels>& coords :
         draw.tessellator ? draw.tessellator(drawn)
                          : std::vector<std::vector<McChannels>>{draw.tessCoords}) {
        std::vector<Slots>& vertices = primitives.emplace_back();
        for (const McChannels& coord : coords) {
            // A coordinate that comes up again reuses the earlier result, so the stage runs once
            // for each distinct coordinate.
            const auto [vertex, isNew] = shared.try_emplace(coord);
            if (isNew) {
                McMachine machine = thread(kEvaluation);
                machine.attributes = &evaluation;
                machine.temps[0] = {coord[0], coord[1], coord[2], kPatchToken};
                giveMaps(machine, 1, kInputMap, count);
                run(kEvaluation, {&machine, 1});
                vertex->second = outputsOf(kEvaluation, machine);
            }
            vertices.push_back(vertex->second);
        }
    }
    return primitives;
}

// Runs the invocations one after the other, each with fresh buffers and its own copy of the
// inputs, and appends what they emit to drawn.
void Hardware::runGeometry(const Draw& draw, Stage before, std::vector<Slots> inputs,
                           Drawn& drawn) {
    // Place 2 is r0.z, 4 is r1.x, 6 is r1.z and 8 is r2.x.
    constexpr uint32_t kMapPlaces[] = {2, 4, 6, 8};  // in channels from r0.x
    const bool readsInvocation = field(kGeometry0, 27, 1),
               readsPrimitive = field(kGeometry0, 26, 1);
    const uint32_t idChannel = field(kGeometry0, 24, 1) ? 3 : 2;
    // A count of zero still means one invocation.
    for (uint32_t invocation = 0; invocation < std::max(field(kGeometryCounts, 0, 7), 1u);
         ++invocation) {
        Buffers buffers(*this, kGeometry, before, inputs);
        buffers.outputs.emplace_back(slotCount(kGeometry), kNothingWritten);
        McMachine machine = thread(kGeometry);
        machine.attributes = &buffers;
        if (field(kGeometry0, 4, 6)) buffers.registers = &machine;
        machine.temps[0][0] = buffers.nextToken();
        if (readsInvocation) machine.temps[0][idChannel] = invocation;
        // The primitive takes the id channel of r0 if the invocation does not need it, and
        // otherwise moves to r1.x.
        if (readsPrimitive)
            (readsInvocation ? tempOf(machine, 1)[0] : machine.temps[0][idChannel]) =
                draw.primitive;
        const uint32_t place = kMapPlaces[field(kGeometry0, 20, 2)];
        tempOf(machine, place / 4)[place % 4] = kInputMap;
        run(kGeometry, {&machine, 1});

        // The open vertex is dropped, and so are vertices beyond the stage's maximum.
        const uint32_t count =
            std::min<uint32_t>(buffers.outputs.size() - 1, field(kGeometryCounts, 16, 9));
        const auto first = static_cast<uint32_t>(drawn.vertices.size());
        // Restarts count from the invocation's start, so they are moved behind the vertices
        // already there and held to the kept ones. With first 6 and count 4, a restart at 3
        // becomes 9 and one at 5 becomes 10.
        for (const uint32_t at : buffers.restarts)
            drawn.restarts.push_back(first + std::min(at, count));
        // The end of an invocation also ends its strip.
        drawn.restarts.push_back(first + count);
        drawn.vertices.insert(drawn.vertices.end(), buffers.outputs.begin(),
                              buffers.outputs.begin() + count);
    }
}
