// The way from the GLSL of a case to a program that the chip of the test bed runs. Each door of the
// library has a driver of its own; nothing else here knows which one it talks to.
#pragma once

#include <functional>
#include <memory>

#include "bed/nur/eval/state.h"
#include "bed/program/hardware.h"
#include "conform/case.h"

namespace conform {

using Image = Picture::Level;

// What the application has set. The uniform of a sampler or image has the number of its texture.
struct Bindings {
    Uniforms uniforms;
    std::map<uint32_t, std::shared_ptr<Picture>> textures;
    std::map<std::string, std::vector<uint32_t>> buffers;  // by the names of bufferName()
};

// Storage buffers go by their bindings. Atomic counters, which have bindings of their own, lie in
// blocks that the front end makes.
inline constexpr char kCounters[] = "gl_AtomicCounterBlock_";
std::string bufferName(const std::string& block, uint32_t binding);

// With a program, and the addresses of what its shaders may store to: images by their uniforms.
struct Chip : Hardware {
    std::map<std::string, uint32_t> buffers = {}, images = {};
};

class Executable {
  public:
    virtual ~Executable() = default;

    // Ready to draw, or to run so many work groups.
    virtual Chip load(const Bindings& bindings,
                      const std::array<uint32_t, 3>& groups = {}) const = 0;
    // What the shaders have stored.
    void takeBack(const Chip& chip, Bindings& bindings) const;
    // By the registers that the chip fetches them into.
    virtual std::map<uint32_t, McChannels> place(const Vertex& vertex) const = 0;
    virtual std::string listing() const = 0;
    // For other patches.
    std::function<std::unique_ptr<Executable>(const frontend::PipelineState&)> linkAgain;

  protected:
    // As texels.h has it.
    virtual uint32_t formatOf(const std::string& image) const = 0;
};

struct Setup;
// Throws a Verdict or a frontend::Error.
using Door = std::unique_ptr<Executable> (*)(const Case& source, const Setup& setup);

// Through SPIR-V and NUR into tzcLinkProgram.
std::unique_ptr<Executable> linkAsVulkan(const Case& source, const Setup& setup);

// Vulkan has no precisions that count, so these become shaders of ES, whose drivers expand them.
std::vector<NUR_Shader*> shadersOfEs(frontend::Program& program, TZC_HW_CONFIG chip,
                                     uint32_t client = NUR_CLIENT_ES32);

// As legacy shaders into ztLinkProgram.
std::unique_ptr<Executable> linkAsOpenGl(const Case& source, const Setup& setup);

struct Setup {
    Door door = linkAsVulkan;
    std::string chip = "full";
    std::optional<uint32_t> level = {};  // of a legacy link, when it is not the chip's own
    bool isPlain = false;                // without the passes that a driver asks for
    bool isApart = false;                // each stage compiled by itself, for the Vulkan door
    bool isMedium = false;               // the precision of fragments, on a chip with dual-16
    bool hasHalves = false;              // in place of floats
    bool isRobust = false;               // with bounds behind each address
    bool hasObjects = false;             // the legacy door merges each stage from two
    bool isReloaded = false;             // saved, and run from what is loaded
    bool isStrict = false;               // with what no rule defines, nothing passes
    bool listsCode = false;              // in the details of the verdict
};

// For the doors, which link for this chip.
TZC_HW_CONFIG useChipOf(const Setup& setup);
// Older chips interpolate all that they interpolate with perspective.
void requireInterpolation(const Case& source);
// The complaint is that of the checker between the passes.
void requireLinked(ztSTATUS status, const std::string& complaint, const std::string& details);
// A uniform block with what the application has set. The names of its members begin with `prefix`.
std::vector<uint32_t> fillBlock(uint32_t byteSize, const std::vector<frontend::Member>& members,
                                const std::string& prefix, const Uniforms& uniforms);
// The blocks of storage buffers, and the names of the buffers.
using BufferBlocks = std::map<std::string, std::string>;
void addBuffers(const BufferBlocks& blocks, const Bindings& bindings, EvalInput& input);
Chip chipWith(Hardware hardware, const EvalInput& input, const BufferBlocks& blocks,
              const EvalMemory& memory);
// Of one sampler, or of an array of them.
void addPictures(const std::string& sampler, uint32_t length, const Bindings& bindings,
                 EvalInput& input);
// Also of an element, such as "layers[1]".
Image& imageOf(const Bindings& bindings, const std::string& uniform);
// What a driver says of the screen: a pixel has one sample.
inline const std::map<std::string, std::vector<uint32_t>> kScreenValues = {
    {"#EnableMultiSampleBuffer", {0}}};
inline constexpr char kOnlyNewLinker[] = "tessellation or geometry, which only the new linker has";
inline constexpr char kUnfilledResource[] = "a block, texture or image that no command fills";

// By what is thrown.
Verdict verdictOn(const std::function<void()>& run);
// Runs the commands of a case, given as the text of its file.
Verdict runCase(const std::string& text, const Setup& setup = {});

}  // namespace conform
