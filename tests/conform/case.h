// A case in the .shader_test format: shaders, and commands that draw with them and probe the
// result.
#pragma once

#include <array>
#include <map>
#include <string>
#include <vector>

#include "frontend.h"

namespace conform {

enum class Outcome {
    Passed,
    NotTranslated,
    TooFine,  // passed, but not in medium precision
    Refused,
    Wrong,
    Crashed
};

// Thrown by whatever ends a case early. Cases with one cause have one reason.
struct Verdict {
    Outcome outcome = Outcome::Passed;
    std::string reason;
    std::string details;
};
[[noreturn]] inline void notTranslated(const std::string& reason, const std::string& details = "") {
    throw Verdict{Outcome::NotTranslated, reason, details};
}

// By name, such as "weights[1]"; the components of a matrix come column after column.
using Uniforms = std::map<std::string, std::vector<uint32_t>>;
// Attributes by name; each column of a matrix or element of an array is one entry.
using Vertex = std::map<std::string, std::vector<std::array<uint32_t, 4>>>;

// What stands for the fixed functions of old GLSL.
inline constexpr char kPlaceAttribute[] = "piglit_vertex";
inline constexpr char kTexCoordAttribute[] = "piglit_texcoord";
inline constexpr char kProjectionUniform[] = "fixed_ModelViewProjectionMatrix";
inline constexpr char kColorUniform[] = "fixed_GivenColor";
// By how much the result that a shader checks may be wrong.
inline constexpr char kToleranceUniform[] = "tolerance";

// One line of a section, taken word by word. Brackets and commas count as spaces.
class Line {
  public:
    explicit Line(const std::string& text);

    // Takes these words if all of them come next.
    bool take(const std::string& words);
    std::string word();
    float number();
    int32_t integer() { return static_cast<int32_t>(number()); }
    // The bits of a value whose type is "float", "ivec3", "mat2" or the like.
    uint32_t component(const std::string& type);
    bool isAtEnd() const { return next_ == words_.size(); }
    const std::string& text() const { return text_; }

  private:
    std::string text_;
    std::vector<std::string> words_;
    size_t next_ = 0;
};

// What a command says of the patches that are drawn from then on.
void notePatches(Line line, frontend::PipelineState& pipeline);

struct Case {
    explicit Case(const std::string& text);

    // As applications for ES write it. Whether there is a fragment stage.
    bool useMediumPrecision(bool forIntegers);
    // With float16_t in the place of float.
    void useHalves();

    std::vector<frontend::Source> sources;  // reworded to version 450
    bool hasMediumIntegers = false, hasHalves = false;
    Uniforms uniforms;  // those that have initialisers
    // The names of uniforms with explicit locations; "weights[0]" for an array, whose elements take
    // one each, and none where the members of a struct would have them.
    std::map<int32_t, std::string> uniformLocations;
    std::vector<Vertex> vertices;
    std::string placeAttribute = kPlaceAttribute;  // which a drawn rectangle gives
    std::vector<Line> commands;
    int32_t width = 250, height = 250;
    frontend::PipelineState pipeline;

  private:
    void completeStages();
};

// A uniform has one precision in all stages.
std::string withSharedUniformsHigh(const std::string& text, const std::string& otherStages);
// With `precision mediump float`. A tolerance that stands in the text becomes a uniform.
std::string withMediumPrecision(std::string text, bool forIntegers, Uniforms& uniforms);

// With halves for all floats.
std::string withHalves(std::string text);

// Any version of GLSL as version 450. Initialisers of uniforms go from the text into `uniforms`.
std::string reword(frontend::Stage stage, const std::string& text, Uniforms& uniforms);

// Each source in two, which call each other's functions.
std::vector<frontend::Source> asObjects(std::span<const frontend::Source> sources);

}  // namespace conform
