// The chip as a driver sees it: states, hints and video memory go in, and a draw or a work group
// runs. It knows nothing of profiles and has the state numbers on its own, so it runs the programs
// of every linker and judges them. To use a state that nobody wrote, a register above the stage's
// count or a slot above its count throws an McError, as does whatever stops a thread.
#pragma once

#include <functional>

#include "bed/machine/machine.h"
#include "tzc/hints.h"

// A fragment covers the first sample alone.
inline constexpr float kSamplePosition[] = {0.375f, 0.5f};

struct Drawn;
// One patch, or one primitive, or some vertices.
struct Draw {
    std::vector<std::map<uint32_t, McChannels>> vertices;  // the attributes of each, by register
    uint32_t firstVertex = 5;
    uint32_t instance = 3;
    uint32_t primitive = 2;
    bool isFrontFacing = true;
    std::array<float, 2> samplePosition = {kSamplePosition[0], kSamplePosition[1]};
    // The vertices that the tessellator makes. Or it is asked for those of each primitive, when it
    // has its state and the levels.
    std::vector<McChannels> tessCoords;
    std::function<std::vector<std::vector<McChannels>>(const Drawn&)> tessellator = {};
    std::vector<uint32_t> vertexIds;  // without them, they count up from `firstVertex`
};

// Between each vertex and the next lies a fragment, with these shares of the two, so that a wrong
// kind of interpolation shows. A flat value is that of the first.
inline float blendVertices(float first, float second) {
    return 0.75f * first + 0.25f * second;
}
// In the middle of y, which some clients count the other way.
inline constexpr float kPointCoord[] = {0.25f, 0.5f};

struct Drawn {
    using Slots = std::vector<McChannels>;
    struct Fragment {
        bool isKilled = false;
        std::map<uint32_t, McChannels> colors;  // by the output that psRtOutputs names
        std::optional<uint32_t> depth, layer, sampleMask;
        std::optional<McChannels> sampleDepths;
    };

    std::vector<Slots> vertices;     // as they leave the last stage before the rasteriser
    std::vector<uint32_t> restarts;  // how many vertices had been emitted at each
    std::optional<uint32_t> pointSizeSlot;
    McChannels outerLevels = {}, innerLevels = {};
    std::vector<uint32_t> tessellator;              // its domain, spacing and primitive
    std::array<std::vector<uint32_t>, 4> feedback;  // by buffer
    std::vector<Fragment> fragments;
};

class Hardware {
  public:
    enum Stage {
        kVertex,
        kControl,
        kEvaluation,
        kGeometry,
        kFragment,
        kStageCount
    };

    // Plays the commands, which the delta list must agree with, and maps the memory of the hints.
    Hardware(const ztHW_CAPS& caps, std::span<const uint32_t> commands,
             std::span<const uint32_t> delta, const ztHINTS& hints, bool isLegacyCode = false);

    // The pipe that runs compute code.
    Stage computePipe() const { return hints_.computeOnFragmentPipeHint ? kFragment : kVertex; }
    // The state that a driver writes a constant of the stage to.
    uint32_t constantState(Stage stage, uint32_t reg, uint32_t channel) const;
    uint32_t field(uint32_t address, uint32_t firstBit = 0, uint32_t bitCount = 32) const;
    struct Code {
        std::vector<TZC_MC_INST> insts;
        uint32_t endPc;
    };
    Code codeOf(Stage stage) const;
    // Otherwise a draw need not shade what nobody looks at.
    bool fragmentsStore() const;

    Drawn draw(const Draw& draw);
    // The two halves of a draw, for whoever places fragments of their own.
    Drawn runVertices(const Draw& draw);
    // The vertices as they reach a pixel, by kinds of interpolation. The first slot is its
    // coordinate.
    struct Pixel {
        Drawn::Slots perspective, linear, flat;
        bool isHelper = false;  // outside of the primitive
    };
    // One pixel, or one of two rows of two, whose derivatives need the others.
    Drawn::Fragment runFragment(const Draw& draw, std::span<const Pixel> pixels, size_t number = 0);
    // Runs the work groups in their order, side by side as many as the chip has at a time.
    using GroupId = std::array<uint32_t, 3>;
    void runGroups(std::span<const GroupId> ids);
    void runGroup(const GroupId& id) { runGroups({&id, 1}); }
    // All of a dispatch.
    void dispatch(const std::array<uint32_t, 3>& groupCount);

    // The ids in special registers, as programs of legacy shaders take them.
    bool givesFloatIds = false;
    // Of the global ids of compute code.
    GroupId idOffset = {};
    // Of compute code, that run side by side: enough to meet each other.
    uint32_t mostGroups = 4;
    // Set for programs with robust access; only some chips look at it.
    bool isRobust = false;
    // With a multisampled target a fragment gets them in one more register.
    std::optional<McChannels> sampleDepths;
    std::map<uint32_t, uint32_t> states;
    McMemory memory;
    std::map<uint32_t, Texture> textures[kStageCount];

  private:
    using Slots = Drawn::Slots;
    class Buffers;

    bool has(uint32_t feature) const { return ztHW_HasFeature(&caps_, feature); }
    bool runs(Stage stage) const { return hints_.programmedStages >> stage & 1; }
    void mapNode(void* node);
    void requireFlush(Stage stage, uint32_t codeAddress) const;
    McMachine thread(Stage stage) const;
    std::vector<McRunResult> run(Stage stage, std::span<McMachine> threads, size_t groupCount = 1);
    uint32_t slotCount(Stage stage) const;
    Slots outputsOf(Stage stage, const McMachine& thread) const;

    Slots runVertex(const Draw& draw, uint32_t index);
    std::vector<std::vector<Slots>> tessellate(const Draw& draw, Drawn& drawn);
    void runGeometry(const Draw& draw, Stage before, std::vector<Slots> inputs, Drawn& drawn);
    void capture(Drawn& drawn) const;
    void interpolate(const Draw& draw, const Pixel& pixel, McMachine& thread) const;
    McMachine fragmentThread(const Draw& draw, const Pixel& pixel) const;
    Drawn::Fragment fragmentOf(McMachine& thread, bool isKilled) const;
    McChannels colorOf(McMachine& thread, uint32_t target) const;
    uint32_t& sampleValuesOf(McMachine& thread) const;
    uint32_t localMemoryParts() const;
    uint32_t residentGroups() const;
    McMemory localMemory() const;
    void giveIds(McMachine& thread, uint32_t number, const GroupId& group, uint32_t place) const;
    std::array<uint32_t, 3> groupSize() const;

    ztHW_CAPS caps_;
    ztHINTS hints_;
    bool isLegacyCode_;
    uint32_t flushes_ = 0;
    uint32_t fragmentCount_ = 0;
};

// The register, or an error when the stage has not so many.
McChannels& tempOf(McMachine& thread, uint32_t reg);
inline constexpr McChannels kNothingWritten = {McMachine::kNotWritten, McMachine::kNotWritten,
                                               McMachine::kNotWritten, McMachine::kNotWritten};
