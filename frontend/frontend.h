// A stand-in for the front end of a Vulkan driver: GLSL or SPIR-V in, shaders for the compiler out.
//
//     const Source sources[] = {{Stage::Vertex, vertexText}, {Stage::Fragment, fragmentText}};
//     Program program(compileGlsl(sources));
//     TZC_PROGRAM_LINK_PARAM request = program.linkRequest(&systemContext);
//
// GLSL may leave out locations and bindings, and may have uniforms outside any block, as OpenGL
// allows: these are gathered in one block, kLooseUniforms. What goes wrong is thrown as an Error.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "pipeline_layout.h"
#include "tzc/tzc.h"

namespace frontend {

// Numbered as TZC_PEP_STAGE is.
enum class Stage {
    Vertex,
    TessControl,
    TessEvaluation,
    Geometry,
    Fragment,
    Compute
};

struct Error : std::runtime_error {
    enum Kind {
        BadSource,      // the GLSL or SPIR-V is wrong
        NotTranslated,  // it is right, but has something that no form is known for
        Library,        // the compiler has refused to build what it was told
    };
    Error(Kind errorKind, const std::string& text) : std::runtime_error(text), kind(errorKind) {}
    ~Error() override;  // out of line: one file that throws it is built without type information
    Kind kind;
};

// Why the compiler has refused a request, in words.
std::string reasonFor(ztSTATUS status);

// ---- GLSL and HLSL to SPIR-V

using Spirv = std::vector<uint32_t>;

struct Source {
    Stage stage;
    std::string text;
    std::string name = "shader";  // for messages
};

inline constexpr std::string_view kLooseUniforms = "gl_DefaultUniformBlock";

// One module for each stage that has sources, in the order of the stages. They agree on the
// locations and bindings that the text leaves open; where it leaves none open, each is made without
// a look at the others.
std::vector<Spirv> compileGlsl(std::span<const Source> sources);

// Those of the parameters of each function, by the name that it has in the module.
using Directions = std::map<std::string, std::vector<ztARGUMENT_QUALIFIER>>;
struct GlslModule {
    Spirv spirv;
    Directions directions = {};
    // Of one object among several for its stage: whether main is its own, and the functions that
    // another defines.
    bool isObject = false;
    bool hasMain = true;
    std::set<std::string> foreign = {};
    Spirv wholeStage = {};  // any object may declare the size of a work group and the like for all
};
// The same, with what SPIR-V does not say.
std::vector<GlslModule> compileGlslModules(std::span<const Source> sources);
// It keeps the functions that main does not reach.
GlslModule compileGlslFunctions(const Source& source);
// One for each source. Those of a stage may call each other's functions.
std::vector<GlslModule> compileGlslObjects(std::span<const Source> sources);

// HLSL as engines write it: all stages of a program in one text, with entry points that are named
// VSMain, HSMain, DSMain, GSMain, PSMain and CSMain, and compiled each by itself. In space 0 the
// registers b, t, s and u have bindings of their own; in others t1 and s1 share one, as the halves
// of one descriptor.
std::vector<Spirv> compileHlsl(const std::string& text, const std::string& name = "shader");

// Checks the contents of a file.
Spirv loadSpirv(std::string_view bytes);

// ---- what a shader shows to the outside

// Of a scalar, vector or matrix. In a block, a bool is a uint.
struct Shape {
    enum Scalar {
        Float,
        Int,
        Uint,
        Bool
    } scalar = Float;
    uint32_t rows = 1;
    uint32_t columns = 1;
};

// An input or output that is not built in; of a struct or block, each member. Every column of every
// element takes one location.
struct Varying {
    std::string name;
    Shape shape;
    uint32_t elementCount = 1;  // without the vertices of a patch or primitive
    uint32_t location = 0;
    uint32_t component = 0;
};

// A scalar, vector or matrix in a uniform block, named as in GLSL: "lights[1].color", "weights[0]".
struct Member {
    std::string name;
    Shape shape;
    uint32_t offset = 0;  // in bytes, like the stride
    uint32_t matrixStride = 0;
    bool isRowMajor = false;
    uint32_t width = 32;  // bits of a component

    // Puts the components, column after column, into the words of the block. They are given in 32
    // bits each.
    void write(std::span<const uint32_t> components, std::span<uint32_t> block) const;
};

// A block, sampler or image.
struct Resource {
    std::string name;  // of its symbol too; of a block without an instance name, the block's
    // What OpenGL writes before the members: the name of a block that has an instance name.
    std::string blockName;
    TZC_PROG_VK_BINDING binding = {};
    uint32_t byteSize = 0;        // of a block, without a last member that is sized at run time
    std::vector<Member> members;  // of a uniform block
};

// ---- SPIR-V to the compiler's own representation

struct Shader {
    struct Deleter {
        void operator()(NUR_Shader* shader) const;
        void operator()(TZC_DI_CONTEXT* context) const;
    };

    Stage stage;
    // For a debugger; null when none is asked for.
    std::unique_ptr<TZC_DI_CONTEXT, Deleter> debugInfo;
    std::unique_ptr<NUR_Shader, Deleter> nur;
    std::vector<Varying> inputs;
    std::vector<Varying> outputs;
    std::vector<Resource> resources;
    std::optional<TZC_PUSH_CONST_RANGE> pushConstants;
    std::optional<Resource> pushedBlock;  // which declares them
};

// What a driver learns from the pipeline. The chip is the one that ztGetHWCaps describes.
struct PipelineState {
    uint32_t patchVertices = 3;
    // Of OpenGL, which has a control stage of its own for programs without one. Vulkan demands one.
    struct TessLevels {
        std::array<float, 4> outer;
        std::array<float, 2> inner;

        bool operator==(const TessLevels&) const = default;
    };
    std::optional<TessLevels> defaultLevels = {};

    bool operator==(const PipelineState&) const = default;
};

// Hands on what the evaluation stage reads of the vertices, and sets the default levels.
GlslModule compileDefaultControl(const Spirv& evaluation, const PipelineState& state);

// The module's first entry point.
Shader translate(const Spirv& spirv, const PipelineState& state = {});

// The passes that the compiler runs only when a driver asks for them.
inline constexpr uint64_t kDriverOptions = TZC_DRIVER_INLINE | TZC_DRIVER_PACK_IO;

// The stages of one pipeline, and a layout with all that they bind and more. Its requests point
// into it, and ask for machine code.
class Program {
  public:
    explicit Program(std::span<const Spirv> modules, const PipelineState& state = {});
    Program(const Program&) = delete;

    TZC_COMPILE_PARAM compileRequest(Stage stage, TZC_SYSTEM_CONTEXT* context);
    TZC_PROGRAM_LINK_PARAM linkRequest(TZC_SYSTEM_CONTEXT* context);

    // In the order of the stages.
    const std::vector<Shader>& shaders() const { return shaders_; }
    // Null when there is none.
    const Shader* shader(Stage stage) const;
    const Resource* resource(std::string_view name) const;
    const Member* looseUniform(std::string_view name) const;
    // Of the first stage.
    const Varying* input(std::string_view name) const;

  private:
    void makeLayout();

    std::vector<Shader> shaders_;
    PipelineLayout layout_;
};

}  // namespace frontend
