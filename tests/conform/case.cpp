// Reads the sections of a case.
#include "conform/case.h"

#include <algorithm>
#include <bit>
#include <regex>
#include <sstream>

namespace conform {
namespace {

using frontend::Stage;

// The brackets belong to the key, because the constructor cuts a heading off just after its "]".
const std::map<std::string, Stage> kShaderSections = {
    {"[vertex shader]", Stage::Vertex},
    {"[tessellation control shader]", Stage::TessControl},
    {"[tessellation evaluation shader]", Stage::TessEvaluation},
    {"[geometry shader]", Stage::Geometry},
    {"[fragment shader]", Stage::Fragment},
    {"[compute shader]", Stage::Compute},
};
// Written with the old built-in names, so it has to go through reword before it becomes a source,
// as does the fragment shader below.
constexpr char kPassThrough[] = "void main() { gl_Position = gl_Vertex; }\n";
constexpr char kColoredFragment[] = "void main() { gl_FragColor = gl_Color; }\n";

// A run of separators counts as one, so no part is empty: "a,,b" split at commas gives a and b.
std::vector<std::string> split(const std::string& text, const char* separators) {
    std::vector<std::string> parts;
    for (size_t at = 0; (at = text.find_first_not_of(separators, at)) != text.npos;) {
        const size_t end = text.find_first_of(separators, at);
        // When no separator follows, end is npos and the rest of the text is the last part. The
        // next search then starts at npos and ends the loop.
        parts.push_back(text.substr(at, end - at));
        at = end;
    }
    return parts;
}

// Without comments and empty lines.
std::vector<Line> linesOf(const std::string& section) {
    std::vector<Line> lines;
    for (const std::string& text : split(section, "\n")) {
        // Without a '#' find gives npos, and the whole line is kept.
        Line line(text.substr(0, text.find('#')));
        if (!line.isAtEnd()) lines.push_back(std::move(line));
    }
    return lines;
}

// The first line names the columns: "place/float/2", or "turn/float/mat2/1" for a second column.
std::vector<Vertex> readVertices(std::vector<Line> lines) {
    // One vertex for each line after the heading. The max keeps an empty section from wrapping
    // round to a huge size.
    std::vector<Vertex> vertices(std::max<size_t>(lines.size(), 1) - 1);
    // Each pass reads one column: a word of the heading, then that column's numbers from every
    // vertex line. The lines remember how far they were read, so a wrong count here would shift
    // the columns that follow.
    while (!lines.empty() && !lines[0].isAtEnd()) {
        const std::vector<std::string> head = split(lines[0].word(), "/");
        if (head.size() < 3 || (head[1] != "float" && head[1] != "int" && head[1] != "uint"))
            notTranslated("this kind of vertex data", lines[0].text());
        // The count is the last digit of the third part, at most 4: 2 for "2" as for "mat2", and 1
        // for "float", which has no digit.
        const int count = std::isdigit(head[2].back()) ? std::min(head[2].back() - '0', 4) : 1;
        for (size_t i = 0; i < vertices.size(); ++i) {
            // Channels that are not given become 0, 0, 0, 1, with the 1 in the column's own type:
            // 0x3f800000 for float, 1 for int.
            std::array<uint32_t, 4> value = {0, 0, 0, Line("1").component(head[1])};
            for (int channel = 0; channel < count; ++channel)
                value[channel] = lines[i + 1].component(head[1]);
            // Cutting the name at '[' puts the elements of an array under one name. They and the
            // columns of a matrix are stored in the order of the heading.
            vertices[i][head[0].substr(0, head[0].find('['))].push_back(value);
        }
    }
    return vertices;
}

// The texture of a sampler or image may stand in the text. An array has it under "maps[]", and its
// elements have that and the next ones.
void noteBindings(const std::string& text, Uniforms& uniforms) {
    static const std::regex kUniform(
        R"(layout\s*\([^)]*\bbinding\s*=\s*(\d+)[^)]*\)[\w\s]*\buniform\s+(?:\w+\s+)*[iu]?(?:sampler|image)\w+\s+(\w+))");
    for (std::sregex_iterator at(text.begin(), text.end(), kUniform), end; at != end; ++at)
        uniforms[(*at)[2].str() + "[]"] = {static_cast<uint32_t>(std::stoul((*at)[1]))};
}

void noteLocations(const std::string& text, std::map<int32_t, std::string>& names) {
    static const std::regex kUniform(
        R"(layout\s*\([^)]*\blocation\s*=\s*(\d+)[^)]*\)\s*uniform\s+(\w+)\s+(\w+)\s*([^;=\s]*))");
    static const std::regex kPlainType(
        R"(bool|float|u?int|[biu]?vec\d|mat\d(?:x\d)?|[iu]?(?:sampler|image)\w+)");
    for (std::sregex_iterator at(text.begin(), text.end(), kUniform), end; at != end; ++at) {
        const std::string type = (*at)[2], name = (*at)[3], lengths = (*at)[4];
        // Structures, blocks and arrays of arrays are not plain.
        const bool isPlain =
            std::regex_match(type, kPlainType) && std::ranges::count(lengths, '[') < 2;
        // "layout(location = 2) uniform vec4 tint[3];" gives 2 the name "tint[0]". An empty name
        // records that the location is taken by something that is not plain.
        names[std::stoi((*at)[1])] = !isPlain ? "" : lengths.empty() ? name : name + "[0]";
    }
}

}  // namespace

// Parentheses, commas and semicolons separate words as blanks do, so "(1, 2)" is read as two
// numbers. The text is kept whole for messages and searches.
Line::Line(const std::string& text) : text_(text), words_(split(text, " \t\r(),;")) {}

bool Line::take(const std::string& words) {
    const std::vector<std::string> wanted = split(words, " ");
    // The length is compared first, because std::equal would otherwise read past the last word. On
    // a mismatch nothing is consumed, so callers can try one phrase after another.
    if (wanted.size() > words_.size() - next_ ||
        !std::equal(wanted.begin(), wanted.end(), words_.begin() + next_)) {
        return false;
    }
    next_ += wanted.size();
    return true;
}

std::string Line::word() {
    // Relies on notTranslated not coming back, since the next line would read past the end.
    if (isAtEnd()) notTranslated("a line that ends early", text_);
    return words_[next_++];
}

float Line::number() {
    return std::bit_cast<float>(component("float"));
}

// Gives the 32 bits as they go into a register or buffer: "1" is 0x3f800000 as a float and 1 as an
// int. Whole numbers are read with 64 bits and then cut, so -1 and 4294967295 both become
// 0xffffffff, and base 0 accepts hexadecimal.
uint32_t Line::component(const std::string& type) {
    const std::string text = word();
    const bool isFloat = type == "float" || type.starts_with("vec") || type.starts_with("mat");
    if (type.starts_with("d") || type.find("64") != type.npos) notTranslated("numbers of 64 bits");
    char* end;
    // A float in hexadecimal is its bits.
    const uint32_t bits = isFloat && !text.starts_with("0x")
                              ? std::bit_cast<uint32_t>(std::strtof(text.c_str(), &end))
                              : static_cast<uint32_t>(std::strtoll(text.c_str(), &end, 0));
    // The end stays at the start when not even one digit could be read.
    if (end == text.c_str()) notTranslated("a word in place of a number", text_);
    return bits;
}

// Takes the line by value, so the command that is run later is still read from its beginning.
void notePatches(Line line, frontend::PipelineState& pipeline) {
    if (line.take("patch parameter vertices")) pipeline.patchVertices = line.integer();
    const auto says = [&](const char* words) {
        return line.text().find(words) != std::string::npos;
    };
    // A rectangle drawn as a patch has its four corners as vertices, whatever was set before.
    if (line.take("draw") && says(" rect") && says(" patch")) pipeline.patchVertices = 4;
    if (line.take("patch parameter default level outer"))
        for (float& level : pipeline.defaultLevels->outer) level = line.number();
    if (line.take("patch parameter default level inner"))
        for (float& level : pipeline.defaultLevels->inner) level = line.number();
}

Case::Case(const std::string& text) {
    // The first section has no name and collects what stands before the first heading. It is
    // passed over below.
    std::vector<std::pair<std::string, std::string>> sections(1);
    std::istringstream stream(text);
    for (std::string line; std::getline(stream, line);) {
        if (line.starts_with('[')) {
            sections.emplace_back(line.substr(0, line.find(']') + 1), "");
        } else {
            sections.back().second += line + "\n";
        }
    }
    // The same shader stands there twice, the second time in GLSL.
    const auto isTwin = [&](std::string name) {
        const size_t at = name.find(" spirv]");
        // A name without " spirv]" has no twin. "[vertex shader spirv]" is looked up as "[vertex
        // shader]"; if that is absent, the section is refused below as unknown.
        if (at == name.npos) return false;
        name.replace(at, name.npos, "]");
        return std::ranges::count(sections, name, &std::pair<std::string, std::string>::first) > 0;
    };
    for (const auto& [name, body] : sections) {
        if (isTwin(name)) continue;
        if (body.find("GL_NV_compute_shader_derivatives") != body.npos)
            notTranslated("derivatives between the threads of a work group");
        if (kShaderSections.contains(name)) {
            const Stage stage = kShaderSections.at(name);
            sources.push_back({stage, reword(stage, body, uniforms)});
            // Both notes read the body as it stands in the case, not the reworded text.
            noteLocations(body, uniformLocations);
            noteBindings(body, uniforms);
        } else if (name == "[vertex shader passthrough]") {
            sources.push_back({Stage::Vertex, reword(Stage::Vertex, kPassThrough, uniforms)});
        } else if (name == "[vertex data]") {
            vertices = readVertices(linesOf(body));
        } else if (name == "[test]") {
            commands = linesOf(body);
        } else if (name == "[require]") {
            for (Line& line : linesOf(body)) {
                // Other requirements are passed over without a check.
                if (!line.take("SIZE")) continue;
                width = line.integer();
                height = line.integer();
            }
        } else if (!name.empty()) {
            notTranslated("the section " + name);
        }
    }
    if (sources.empty()) notTranslated("a case without shaders");
    // Has to wait until all sections are read, because what is added depends on which stages are
    // there and what they mention.
    completeStages();

    // The program is for the first patches that are drawn.
    pipeline.defaultLevels = {{1, 1, 1, 1}, {1, 1}};
    for (const Line& line : commands) {
        notePatches(line, pipeline);
        // Leaves after notePatches has seen this line, so a rectangle still sets its 4 vertices.
        // Patch parameters further down do not reach the program.
        if (line.text().starts_with("draw") && (line.text().find("patch") != std::string::npos ||
                                                line.text().find("PATCH") != std::string::npos))
            break;
    }
}

// With the fixed functions of old OpenGL.
void Case::completeStages() {
    std::map<Stage, std::string> texts;
    // A stage may have several sources, and they are searched as one text. That text is already
    // reworded, hence the search for fixed_Color and not gl_Color.
    for (const frontend::Source& source : sources) texts[source.stage] += source.text;
    const auto mentions = [&](Stage stage, const char* word) {
        return texts.contains(stage) && texts.at(stage).find(word) != std::string::npos;
    };
    const auto anyMentions = [&](const char* word) {
        return std::ranges::any_of(texts,
                                   [&](const auto& text) { return mentions(text.first, word); });
    };
    const auto add = [&](Stage stage, const std::string& text) {
        sources.push_back({stage, reword(stage, text, uniforms)});
        // Keeps the map in step, so the checks further down also see the shaders added here.
        texts[stage] = sources.back().text;
    };
    // Asked before anything is added, so it tells what the case's own shaders use. It decides for
    // both stages below.
    const bool hasColor = anyMentions("fixed_Color");
    if (!texts.contains(Stage::Vertex) && !texts.contains(Stage::Compute))
        add(Stage::Vertex,
            std::string("void main() { gl_Position = gl_Vertex; ") +
                (hasColor ? "gl_FrontColor = gl_Color; " : "") +
                (anyMentions("fixed_TexCoord") ? "gl_TexCoord[0] = gl_MultiTexCoord0; " : "") +
                "}\n");
    if (!texts.contains(Stage::Fragment) && hasColor) add(Stage::Fragment, kColoredFragment);
    // White, as four floats of 1. Asked after the additions, since an added shader may use the
    // uniform too.
    if (anyMentions(kColorUniform))
        uniforms[kColorUniform].assign(4, std::bit_cast<uint32_t>(1.0f));

    if (texts.contains(Stage::Fragment) && anyMentions("gl_CullDistance") &&
        !mentions(Stage::Fragment, "gl_CullDistance"))
        notTranslated("cull distances, by which the chip does not cull");

    static const std::regex kAttribute(R"(\bin\s+vec4\s+(\w+))");
    std::smatch match;
    // The first "in vec4" of the vertex shader takes over the role: "in vec4 corner;" makes it
    // corner. Without a vertex shader the lookup adds an empty text, in which nothing is found.
    if (!mentions(Stage::Vertex, kPlaceAttribute) &&
        std::regex_search(texts[Stage::Vertex], match, kAttribute))
        placeAttribute = match[1];
}

bool Case::useMediumPrecision(bool forIntegers) {
    // Gathered before any source is changed. A uniform that the fragment shader shares with
    // another stage stays at high precision, so that both declare it alike.
    std::string others;
    for (const frontend::Source& source : sources)
        if (source.stage != Stage::Fragment) others += source.text;
    hasMediumIntegers = forIntegers;
    bool hasFragments = false;
    for (frontend::Source& source : sources) {
        if (source.stage != Stage::Fragment) continue;
        source.text =
            withMediumPrecision(withSharedUniformsHigh(source.text, others), forIntegers, uniforms);
        hasFragments = true;
    }
    // False means there was no fragment shader and no text was changed, although hasMediumIntegers
    // has been set.
    return hasFragments;
}

void Case::useHalves() {
    hasHalves = true;
    // Applies to the sources of all stages, unlike medium precision, which is for fragment
    // shaders.
    for (frontend::Source& source : sources) source.text = withHalves(source.text);
}

}  // namespace conform
