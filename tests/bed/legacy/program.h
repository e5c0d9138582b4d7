// Legacy programs from their shaders to the chip, down any road of a link:
//
//     EXPECT_EQ(legacyLinksRight({vertexText, fragmentText}, {.chip = "es3", .level = 0}), "");
//
// links the stages, does what a driver does with the shaders' records and the program state, lets
// the chip of bed/program/hardware.h draw or compute, and compares positions, point sizes, colours,
// depth, kills and memory with what the evaluator gives for the unlinked stages. The parts of that
// serve whoever has shaders or expectations of their own:
//
//     useChip("small");
//     const uint32_t flags = useLevel(1);                  // before the shaders are built
//     LegacyProgram program({vertexText, fragmentText});   // or program.add(std::move(shader))
//     ASSERT_EQ(program.link(flags), ztSTATUS_OK);
//     LegacyDriver driver(program, input);                 // uniforms, textures and memory by name
//     driver.placeAttributes(draw.vertices[0], vertexInput);
//     const Drawn drawn = driver.hardware.draw(draw);      // or runGroup(id), then driver.memory()
#pragma once

#include "bed/chip.h"
#include "bed/legacy/eval.h"
#include "bed/legacy/text.h"
#include "bed/program/reference.h"
#include "tzc/legacy/link.h"

// Sets the option words for a level, ztNURCG_*, on the chip in use, and gives the flags of a link
// at it: 0 is the legacy generator alone, 1 the same behind the passes of NUR, 2 the new linker.
uint32_t useLevel(uint32_t level);

// A program as a driver holds it.
struct LegacyProgram {
    LegacyProgram() = default;
    explicit LegacyProgram(const std::vector<std::string>& texts);
    LegacyProgram(const LegacyProgram&) = delete;
    ~LegacyProgram() { (void)ztFreeProgramState(&state); }

    // Of a program of kernels that has none loaded, the first is.
    void add(LegacyShaderPtr shader);
    std::array<ztSHADER*, ztGRAPHICS_STAGE_COUNT> pointers() const;
    // That of the first stage; vertex for all graphics.
    uint32_t type() const;
    bool computes() const { return type() != ztSHADER_TYPE_VERTEX; }

    // Through ztLinkKernel or ztLinkProgram.
    ztSTATUS link(uint32_t flags);
    // What it was linked to before is given up.
    ztSTATUS linkAgain(uint32_t flags);
    // Each stage alone, which may then be saved and loaded, and then all as a pipeline.
    ztSTATUS linkAsPipeline(uint32_t flags, bool reloadsStages = false);

    ztSTATUS save(void** buffer, uint32_t* size) const;
    std::string binary() const;
    // Into the shaders that it has; without any, into those that a program of the type needs.
    ztSTATUS load(uint32_t type, std::string_view bytes);
    void makeEmptyShaders(uint32_t type);
    // Saves the linked program, and goes on with what a driver loads from that.
    void reload();

    // The shaders and their machine code.
    std::string listing() const;

    // By ztHINTS_STAGE_SLOT; a compute shader or a kernel takes the first place.
    LegacyShaderPtr shaders[ztGRAPHICS_STAGE_COUNT];
    ztPROGRAM_STATE state = {};

  private:
    // Into a program without shaders.
    ztSTATUS loadFrom(const LegacyProgram& saved);
    void noteLinked();
};

// The chip in use with the program's states, and with all that the input names, or that its seed
// gives, where the shaders' records say. Throws an McError or an EvalError.
class LegacyDriver {
  public:
    LegacyDriver(const LegacyProgram& program, const EvalInput& input);

    void placeAttributes(std::map<uint32_t, McChannels>& vertex, const EvalInput& input);
    // Where a block or the memory behind a pointer of a kernel lies.
    uint32_t addressOf(const std::string& name) const { return memory_.blocks().at(name).address; }
    const EvalMemory& blocks() const { return memory_; }
    // All blocks as they are now.
    EvalValues memory() const;

    Hardware hardware;

  private:
    void bind(const ztSHADER* shader, Hardware::Stage pipe);

    const LegacyProgram& program_;
    EvalInput input_;
    EvalMemory memory_;
};

// What a draw of the unlinked stages should give, as bed/program/reference.h has it for NUR.
Draw drawFor(const LegacyProgram& sources, uint32_t seed);
EvalInput vertexInput(const ztSHADER* shader, const EvalInput& common, const Draw& draw,
                      uint32_t index);
ExpectedDraw expectedDraw(const LegacyProgram& sources, const EvalInput& input, const Draw& draw);

struct LegacySetup {
    std::string chip = "full";  // empty: the one in use
    uint32_t level = ztNURCG_FULL_LINKER;
    uint32_t withFlags = 0;  // ztLINK_*, beside those of useLevel
    uint32_t withoutFlags = 0;
    bool isPipeline = false;
    bool areStagesReloaded = false;  // before they become a pipeline
    bool isLinkedTwice = false;      // the same shaders, and not as a pipeline
    bool isReloaded = false;  // saved, loaded with its video memory elsewhere, and run from there
    EvalInput input = {};
    uint32_t runs = 2;  // each with the next seed
    Tolerance tolerance = kChipTolerance;
};

// Empty when the linked program does what the unlinked one says.
std::string difference(const LegacyProgram& sources, const LegacyProgram& linked,
                       const LegacySetup& setup = {});
// `build` is called twice, since a link changes the shaders. A link that fails says "status -1016".
std::string legacyLinksRight(const std::function<void(LegacyProgram&)>& build,
                             const LegacySetup& setup = {});
std::string legacyLinksRight(std::initializer_list<std::string> texts,
                             const LegacySetup& setup = {});
