// Plays the commands of a case, as an application would.
#include <algorithm>
#include <cmath>
#include <sstream>

#include "bed/half.h"
#include "bed/nur/eval/state.h"
#include "conform/screen.h"
#include "conform/script.h"

namespace conform {
namespace {

// The defaults make a probe that gives just a place cover one pixel.
struct Rect {
    int32_t x, y, width = 1, height = 1;
};

// Also reads other groups of four numbers, such as sides or tolerances. With three channels the
// fourth stays 0, and probe() does not compare it.
Color readColor(Line& line, uint32_t channels = 4) {
    Color color = {};
    for (uint32_t i = 0; i < channels; ++i) color[i] = line.number();
    return color;
}

std::string textOf(const Color& color) {
    return (std::ostringstream() << color[0] << " " << color[1] << " " << color[2] << " "
                                 << color[3])
        .str();
}

// What names say without them, what the compiler has no part in, and what is always so here.
constexpr const char* kNothingToDo[] = {
    "block binding", "block offset",   "block row major", "block matrix stride",
    "link success",  "verify",         "active uniform",  "patch parameter",
    "hint",          "memory barrier", "image texture",
};

// The lower two quarters come first.
Image quarteredImage(uint32_t width, uint32_t height, const std::array<Color, 4>& colors) {
    Image image = {{width, height}};
    for (uint32_t i = 0; i < width * height; ++i) {
        // The right half adds 1 and the upper half adds 2. In an image of 4 by 4, texel 6 is at x
        // = 2, y = 1, which is the lower right quarter, colour 1.
        const auto color = std::bit_cast<McChannels>(
            colors[(i % width >= width / 2) + 2 * (i / width >= height / 2)]);
        image.words.insert(image.words.end(), color.begin(), color.end());
    }
    return image;
}

// As a texture of bytes keeps it.
Color inBytes(Color color) {
    // So 0.5 becomes 128 / 255, about 0.502, and a probe of the texture finds that value.
    for (float& channel : color) channel = std::round(channel * 255) / 255;
    return color;
}

constexpr Color kRed = {1, 0, 0, 1}, kGreen = {0, 1, 0, 1}, kBlue = {0, 0, 1, 1},
                kWhite = {1, 1, 1, 1};

using Comparison = decltype(Picture::passes);
// The reference comes first and the texel second; swapping them would turn "less" into "greater".
const std::map<std::string, Comparison> kComparisons = {
    {"never", [](float, float) { return false; }},
    {"always", [](float, float) { return true; }},
    {"equal", [](float reference, float texel) { return reference == texel; }},
    {"notequal", [](float reference, float texel) { return reference != texel; }},
    {"less", [](float reference, float texel) { return reference < texel; }},
    {"lequal", [](float reference, float texel) { return reference <= texel; }},
    {"greater", [](float reference, float texel) { return reference > texel; }},
    {"gequal", [](float reference, float texel) { return reference >= texel; }},
};
// The modes whose primitives share no vertices. assemble() cuts the vertices into groups of this
// size and treats strips, fans, quads and patches on its own.
const std::map<std::string, uint32_t> kPrimitiveSizes = {
    {"GL_POINTS", 1}, {"GL_LINES", 2}, {"GL_TRIANGLES", 3}, {"GL_TRIANGLES_ADJACENCY", 6}};

// Keeps what lasts from one command to the next: uniforms, buffers and textures in bindings_, the
// render target, the clear colour and the tolerance. Commands change this state, draws take it as
// it is at that moment, and probes add to complaints_.
class Script {
  public:
    Script(const Case& source, const Executable& program, const Conditions& conditions)
        : case_(source),
          program_(program),
          conditions_(conditions),
          screen_(source.width, source.height),
          bindings_{source.uniforms} {
        // Until a command sets another one, the projection leaves x and y as they are: 2 / 2 = 1
        // for the scale and 0 for the shift.
        project(-1, 1, -1, 1);
        stretchTolerance();
    }

    std::vector<std::string> run() {
        // Works on a copy of the line, because take() and the readers use it up while the case
        // stays constant. The complaints are moved out at the end, so a Script runs once.
        for (Line line : case_.commands) play(line);
        return std::move(complaints_);
    }

  private:
    void play(Line& line) {
        // Comes before the commands, so that pipeline_ is up to date when a draw compares it in
        // programForPatches().
        notePatches(line, pipeline_);
        // The first phrase that fits wins, so a longer one has to stand before its own beginning:
        // "probe atomic counter buffer" before "probe atomic counter", and that before "probe".
        if (line.take("uniform")) return setUniform(line);
        if (line.take("draw rect")) return drawRect(line, false);
        if (line.take("draw instanced rect")) return drawRect(line, true);
        if (line.take("draw arrays")) return drawArrays(line);
        if (line.take("probe ssbo")) {
            const std::string type = line.word(), buffer = line.word();
            return probeWord(line, type, bindings_.buffers[buffer]);
        }
        if (line.take("probe atomic counter buffer")) {
            std::vector<uint32_t>& buffer = counters(line.integer());
            return probeWord(line, "uint", buffer);
        }
        // Here the place is the number of a counter, not of a byte: counter 2 times 4 is byte 8,
        // which is word 2.
        if (line.take("probe atomic counter")) return probeWord(line, "uint", counters(0), 4);
        if (line.take("probe")) return probe(line, false);
        if (line.take("relative probe")) return probe(line, true);
        if (line.take("clear color")) {
            clearColor_ = readColor(line);
        } else if (line.take("clear")) {
            // Goes to the window or, while a texture is the target, replaces that image with one
            // whose four quarters have the same colour.
            if (!target_) return screen_.clear(clearColor_);
            *target_ = quarteredImage(target_->size.width, target_->size.height,
                                      {clearColor_, clearColor_, clearColor_, clearColor_});
        } else if (line.take("tolerance")) {
            tolerance_ = readColor(line);
        } else if (line.take("ortho")) {
            // Without numbers, the projection maps the window's own pixels, from 0 to its width
            // and height.
            const Color sides = line.isAtEnd()
                                    ? Color{0, 1.0f * case_.width, 0, 1.0f * case_.height}
                                    : readColor(line);
            project(sides[0], sides[1], sides[2], sides[3]);
        } else if (line.take("color")) {
            const Color color = readColor(line);
            bindings_.uniforms[kColorUniform] =
                evalFloats({color[0], color[1], color[2], color[3]});
        } else if (line.take("compute")) {
            std::array<uint32_t, 3> groups;
            for (uint32_t& count : groups) count = line.integer();
            // With a reference the evaluator does the work on the bindings, and no chip is loaded.
            if (conditions_.reference) return conditions_.reference->compute(bindings_, groups);
            Chip chip = program_.load(bindings_, groups);
            chip.dispatch(groups);
            // Without this step later commands would not see what the dispatch wrote to memory.
            program_.takeBack(chip, bindings_);
        } else if (line.take("ssbo")) {
            fillBuffer(line);
        } else if (line.take("atomic counters")) {
            counters(0).resize(line.integer());
        } else if (line.take("atomic counter buffer")) {
            std::vector<uint32_t>& buffer = counters(line.integer());
            // Resizing keeps the counters that are there and fills new ones with 0.
            buffer.resize(line.integer());
        } else if (line.take("atomic counter")) {
            std::vector<uint32_t>& buffer = counters(line.integer());
            uint32_t& counter = wordAt(buffer, line.integer(), line);
            counter = line.component("uint");
        } else if (line.take("ubo array index") || line.take("block array index")) {
            blockElement_ = "[" + line.word() + "]";
        } else if (line.take("texture")) {
            makeTexture(line);
        } else if (line.take("texparameter")) {
            changeTexture(line);
        } else if (line.take("fb tex 2d")) {
            const uint32_t unit = line.integer();
            // The texture has to exist, as target_ points into its first level. A draw writes its
            // pixels back there, so the texture itself changes.
            if (!bindings_.textures.contains(unit)) notTranslated(kUnfilledResource, line.text());
            target_ = &bindings_.textures.at(unit)->levels.at(0);
        } else if (std::ranges::none_of(kNothingToDo,
                                        [&](const char* words) { return line.take(words); })) {
            notTranslated("the command " + line.word(), line.text());
        }
    }

    // Which may be given by its location.
    std::string uniformName(Line& line) const {
        const std::string word = line.word();
        if (!std::isdigit(word[0])) return word;
        const int32_t location = std::stoi(word);
        // Finds the last uniform that starts at or before the location. With "a" at 0 and "b[0]"
        // at 3, location 5 leads to "b[0]" and, as 5 - 3 = 2, to element 2 of b.
        const auto next = case_.uniformLocations.upper_bound(location);
        if (next == case_.uniformLocations.begin())
            notTranslated("a uniform without a location", line.text());
        const auto& [first, name] = *std::prev(next);
        if (location == first && !name.empty()) return name;
        // Past its first location, a uniform can be resolved just when it is an array; the offset
        // then counts elements. An entry with an empty name is turned down here as well.
        if (!name.ends_with("[0]")) notTranslated("a member of a uniform by its location");
        return evalElementName(name.substr(0, name.size() - 3), location - first);
    }

    void setUniform(Line& line) {
        const std::string type = line.word();
        std::string name = uniformName(line);
        // The element chosen by an earlier command goes before the first dot: with "[2]",
        // "Block.x" becomes "Block[2].x". While no element is chosen, the name stays the same.
        if (const size_t dot = name.find('.'); dot != name.npos) name.insert(dot, blockElement_);
        std::vector<uint32_t>& value = bindings_.uniforms[name];
        for (value.clear(); !line.isAtEnd();) value.push_back(line.component(type));
        // Integers keep their low 16 bits, and signed ones are extended again by their sign: 40000
        // becomes 40000 in an unsigned type and -25536 in a signed one. The first letter of the
        // type decides; floats pass through.
        if (conditions_.cutsIntegers) {
            for (uint32_t& bits : value)
                bits = type[0] == 'u'   ? bits & 0xffff
                       : type[0] == 'i' ? static_cast<int16_t>(bits)
                                        : bits;
        }
        // The new value replaced the stretched one, so it needs the factor as well.
        if (name == kToleranceUniform) stretchTolerance();
    }

    // Multiplies in place, so it may run just once for each value: in the constructor for the one
    // of the case, and in setUniform() after a new one. A case without this uniform is left alone.
    void stretchTolerance() {
        const auto found = bindings_.uniforms.find(kToleranceUniform);
        if (found == bindings_.uniforms.end()) return;
        for (uint32_t& bits : found->second)
            bits = std::bit_cast<uint32_t>(std::bit_cast<float>(bits) * conditions_.tolerance);
    }

    void project(float left, float right, float bottom, float top) {
        const float width = right - left, height = top - bottom;
        // Written column by column. For sides 0 and 200 the scale of x is 2 / 200 = 0.01 and the
        // shift -200 / 200 = -1, so that 100 lands at 0, the middle.
        bindings_.uniforms[kProjectionUniform] =
            evalFloats({2 / width, 0, 0, 0, 0, 2 / height, 0, 0, 0, 0, -1, 0,
                        -(right + left) / width, -(top + bottom) / height, 0, 1});
    }

    // ---- textures

    void makeTexture(Line& line) {
        const std::string kind = line.word();
        // A 1DArray has layers but no rows, so its line gives no height. "2DArray" is tried before
        // the plain "2D", which is optional.
        const bool hasRows = !line.take("1DArray"), hasLayers = line.take("2DArray") || !hasRows;
        if (!hasLayers) (void)line.take("2D");
        lastTexture_ = line.integer();
        const std::array<Color, 4> colors = {kRed, kGreen, kBlue, kWhite};
        const auto plain = [](uint32_t width, uint32_t height, const Color& color) {
            return quarteredImage(width, height, {color, color, color, color});
        };
        Picture picture;
        // Four levels with sides of 8, 4, 2 and 1 in red, green, blue and white, so that a colour
        // tells which level was read.
        if (kind == "miptree") {
            for (uint32_t i = 0; i < colors.size(); ++i)
                picture.levels.push_back(plain(8 >> i, 8 >> i, colors[i]));
        } else if (hasLayers && (kind == "rgbw" || kind == "junk")) {
            const uint32_t width = line.integer(), height = hasRows ? line.integer() : 1;
            Image layers = {{width, height}, {}, static_cast<uint32_t>(line.integer())};
            // The layers lie one after another in the same words, in red, green, blue and white;
            // layer 4 is red again.
            for (uint32_t i = 0; i < layers.layers; ++i) {
                const Image layer = plain(width, height, colors[i % colors.size()]);
                layers.words.insert(layers.words.end(), layer.words.begin(), layer.words.end());
            }
            picture.levels = {layers};
        } else if (kind == "rgbw") {
            const uint32_t width = line.integer(), height = line.integer();
            picture.levels = {quarteredImage(width, height, colors)};
            picture.levels[0].hasOnlyRed = line.take("GL_R32F");
        } else if (kind == "checkerboard" && line.take("0")) {
            const uint32_t width = line.integer(), height = line.integer();
            const Color one = inBytes(readColor(line)), other = inBytes(readColor(line));
            // The lower left and upper right quarters get the first colour, the other two the
            // second.
            picture.levels = {quarteredImage(width, height, {one, other, other, one})};
            picture.border = kRed;
        } else if (kind.starts_with("shadow")) {
            const uint32_t width = line.integer(), height = line.isAtEnd() ? 1 : line.integer();
            Image depths = {{width, height}, std::vector<uint32_t>(4 * width * height)};
            // The depth rises from 0 in the left column to 1 in the right one, the same in all
            // rows and channels. With a width of 5, texel 6 is in column 1 and gets 1 / 4.
            for (uint32_t i = 0; i < depths.words.size(); ++i)
                depths.words[i] = std::bit_cast<uint32_t>(i / 4 % width / (width - 1.0f));
            picture.levels = {depths};
        } else {
            notTranslated("the texture " + kind, line.text());
        }
        picture.lastLevel = picture.levels.size() - 1;
        // A new picture takes the place of the old one under this unit, and later texparameter
        // commands change the texture made last.
        bindings_.textures[lastTexture_] = std::make_shared<Picture>(std::move(picture));
    }

    // What has been drawn keeps the texture as it was.
    void changeTexture(Line& line) {
        line.word();
        const std::string what = line.word();
        const Color border = what == "border_color" ? readColor(line) : Color{};
        const std::string value = line.isAtEnd() ? "" : line.word();
        std::shared_ptr<Picture>& texture = bindings_.textures[lastTexture_];
        if (!texture) notTranslated(kUnfilledResource, line.text());
        texture = std::make_shared<Picture>(*texture);
        // Levels past the end mean the last one: with four levels, 1000 becomes 3.
        const auto level = [&] { return std::min(std::stoul(value), texture->levels.size() - 1); };
        if (what == "min") {
            // "linear_mipmap_linear" blends two levels, "linear_mipmap_nearest" uses levels
            // without blending them, and "linear" does neither.
            texture->blendsLevels = value.ends_with("mipmap_linear");
            texture->usesLevels = value.find("mipmap") != value.npos;
        } else if (what == "compare_func") {
            // Older chips compare in code, which the driver would patch.
            if (value != "lequal" && !ztHW_HasFeature(ztGetHWCaps(), TZC_HW_FULL_LINKER))
                notTranslated("a comparison of depths that this chip does not have");
            texture->passes = kComparisons.at(value);
        } else if (what == "border_color" || value == "clamp_to_border") {
            // The border colour and the clamping may come in either order: clamping keeps a border
            // that is set, and otherwise takes one of four zeros.
            texture->border = what == "border_color" ? border : texture->border.value_or(border);
        } else if (what == "base_level") {
            texture->firstLevel = level();
        } else if (what == "max_level") {
            texture->lastLevel = level();
        } else if (what == "lod_bias") {
            texture->bias = std::stof(value);
        } else if (what != "mag" && what != "depth_mode") {
            // "mag" and "depth_mode" are accepted without any effect on the picture.
            notTranslated("the texparameter " + what, line.text());
        }
        // Runs after each change, since either a bias or the blending of levels makes the answer
        // of a level query differ. The search is in plain text, so a mention of the function
        // anywhere in a source is enough.
        if (texture->bias == 0 && !texture->blendsLevels) return;
        for (const frontend::Source& source : case_.sources)
            if (source.text.find("textureQueryLO") != source.text.npos ||
                source.text.find("textureQueryLod") != source.text.npos)
                notTranslated("a level that depends on the filter, which code does not know");
    }

    // ---- memory

    std::vector<uint32_t>& counters(uint32_t binding) {
        // A binding that was not named before starts with an empty buffer, so it has to be given a
        // size before a counter in it can be set or probed.
        return bindings_.buffers[kCounters + std::to_string(binding)];
    }

    static uint32_t& wordAt(std::vector<uint32_t>& buffer, size_t index, const Line& line) {
        if (index >= buffer.size()) notTranslated("a place outside a buffer", line.text());
        return buffer[index];
    }

    // The size, or some words and where they go.
    void fillBuffer(Line& line) {
        std::vector<uint32_t>& buffer = bindings_.buffers[line.word()];
        // Sizes and offsets come in bytes and are kept in words. A size is rounded up: 10 bytes
        // need (10 + 3) / 4 = 3 words. Storing data does not make the buffer larger, as wordAt()
        // turns down a place past its end.
        if (!line.take("subdata")) return buffer.resize((line.integer() + 3) / 4);
        const std::string type = line.word();
        for (size_t at = line.integer() / 4; !line.isAtEnd(); ++at)
            wordAt(buffer, at, line) = line.component(type);
    }

    // The place is counted in units of so many bytes.
    void probeWord(Line& line, const std::string& type, std::vector<uint32_t>& buffer,
                   uint32_t unit = 1) {
        const uint32_t word = wordAt(buffer, line.integer() * unit / 4, line);
        const bool isSame = line.take("=="), isOther = line.take("!=");
        if (!isSame && !isOther) notTranslated("this kind of probe", line.text());
        // One expression for both operators: for "!=" isSame is false, so words that differ give
        // false == false, which is right.
        const bool isRight = (word == line.component(type)) == isSame;
        complaints_.push_back(isRight ? "" : line.text() + ": found " + std::to_string(word));
    }

    // ---- drawing

    void drawRect(Line& line, bool hasInstances) {
        const bool isInPixels = line.take("ortho"), isPatch = line.take("patch");
        const bool hasTexCoords = line.take("tex");
        const uint32_t instances = hasInstances ? line.integer() : 1;
        const auto [left, bottom, width, height] = readColor(line);
        const Color texture = hasTexCoords ? readColor(line) : Color();
        // Lower left, lower right, upper left, upper right: the order of a strip, which
        // Screen::draw() turns into two triangles.
        std::vector<Vertex> corners;
        for (const float y : {bottom, bottom + height}) {
            for (const float x : {left, left + width}) {
                // In pixels, x = 50 in a window of 200 becomes 2 * 50 / 200 - 1 = -0.5. The
                // comparisons below count as 0 or 1, so the far corners get the texture's offset
                // plus its size.
                corners.push_back({{case_.placeAttribute,
                                    {isInPixels ? mcFloats(2 * x / case_.width - 1,
                                                           2 * y / case_.height - 1, 0, 1)
                                                : mcFloats(x, y, 0, 1)}},
                                   {kTexCoordAttribute,
                                    {mcFloats(texture[0] + (x > left) * texture[2],
                                              texture[1] + (y > bottom) * texture[3], 0, 1)}}});
            }
        }
        draw(isPatch ? "GL_PATCHES" : "GL_TRIANGLE_STRIP", corners, 0, 4, instances);
    }

    void drawArrays(Line& line) {
        const bool hasInstances = line.take("instanced");
        const std::string mode = line.word();
        const uint32_t first = line.integer(), count = line.integer();
        std::vector<Vertex> vertices = case_.vertices;
        // Vertices beyond those of the case are empty ones.
        vertices.resize(first + count);
        draw(mode, vertices, first, count, hasInstances ? line.integer() : 1);
    }

    // Which vertices make each primitive.
    std::vector<std::vector<uint32_t>> assemble(const std::string& mode, uint32_t count) const {
        // The indices count from 0, and draw() adds the first vertex. Each list is in the order
        // that Screen::draw() reads as a strip.
        std::vector<std::vector<uint32_t>> primitives;
        if (mode == "GL_TRIANGLE_FAN") {
            for (uint32_t i = 2; i < count; ++i) primitives.push_back({0, i - 1, i});
        } else if (mode == "GL_TRIANGLE_STRIP") {
            // Every second triangle swaps its first two vertices to keep its winding: i = 3 gives
            // 2, 1, 3.
            for (uint32_t i = 2; i < count; ++i)
                primitives.push_back({i - 2 + i % 2, i - 1 - i % 2, i});
        } else if (mode == "GL_QUADS" || mode == "GL_QUAD_STRIP") {
            const bool isStrip = mode == "GL_QUAD_STRIP";
            // A quad goes around its edge, a strip from side to side, so the last two of a quad
            // are swapped: 0, 1, 2, 3 becomes 0, 1, 3, 2. A quad strip has that order already.
            for (uint32_t i = 0; i + 4 <= count; i += isStrip ? 2 : 4)
                primitives.push_back({i, i + 1, i + 3 - isStrip, i + 2 + isStrip});
        } else if (kPrimitiveSizes.contains(mode) || mode == "GL_PATCHES") {
            const uint32_t size =
                mode == "GL_PATCHES" ? pipeline_.patchVertices : kPrimitiveSizes.at(mode);
            primitives.resize(count / size);
            // Vertices that do not fill a primitive are dropped: 7 of them make two triangles, and
            // the one with index 6 is left out.
            for (uint32_t i = 0; i < count / size * size; ++i) primitives[i / size].push_back(i);
        } else {
            notTranslated("drawing " + mode);
        }
        return primitives;
    }

    // Links again when a command has changed the pipeline of the case, once for each state. The
    // pointers in others_ keep the returned reference valid when the vector grows.
    const Executable& programForPatches() {
        if (pipeline_ == case_.pipeline) return program_;
        for (const auto& [pipeline, program] : others_)
            if (pipeline == pipeline_) return *program;
        return *others_.emplace_back(pipeline_, program_.linkAgain(pipeline_)).second;
    }

    void draw(const std::string& mode, const std::vector<Vertex>& vertices, uint32_t first,
              uint32_t count, uint32_t instances) {
        // Nothing reaches a screen in this mode: the evaluator runs for its own sake and its
        // result is dropped.
        if (conditions_.asksOnlyReference)
            return (void)conditions_.reference->drawFragment(bindings_, conditions_.halfSeed);
        const Executable& program = mode == "GL_PATCHES" ? programForPatches() : program_;
        // One chip for the whole draw, loaded with the bindings of this moment. The triangles
        // share it, by which Screen::settle() knows them as one draw.
        const auto hardware = std::make_shared<Chip>(program.load(bindings_));
        // For a texture, a screen of its size lives as long as this draw. It starts with the
        // pixels that are there and hands them back at the end.
        Screen texture(target_ ? target_->size.width : 0, target_ ? target_->size.height : 0);
        Screen& screen = target_ ? texture : screen_;
        if (target_) texture.setPixels(target_->words);
        // Has to be set before the primitives are drawn, because each triangle copies it.
        if (conditions_.reference) screen.givenFragment = referenceFragment();
        const std::vector<std::vector<uint32_t>> primitives = assemble(mode, count);
        // Runs through the primitives of one instance after another: with three of them, i = 4 is
        // primitive 1 of instance 1. Without primitives the loop does not start, and nothing is
        // divided by 0.
        for (uint32_t i = 0; i < instances * primitives.size(); ++i) {
            Draw draw = {.instance = i / static_cast<uint32_t>(primitives.size()),
                         .primitive = i % static_cast<uint32_t>(primitives.size())};
            for (const uint32_t vertex : primitives[draw.primitive]) {
                draw.vertices.push_back(program.place(vertices[first + vertex]));
                // The index of a vertex includes the first one of the draw, as gl_VertexID does.
                draw.vertexIds.push_back(first + vertex);
            }
            screen.draw(hardware, std::move(draw));
        }
        // In the window, without any memory attached, there is nothing to take back, and the
        // fragments wait for a probe.
        if (!target_ && hardware->buffers.empty() && hardware->images.empty()) return;
        // Has to come before takeBack(), or what the fragments store would not be in the memory
        // yet.
        if (target_ || hardware->fragmentsStore()) screen.settle();
        program.takeBack(*hardware, bindings_);
        if (target_) target_->words = texture.words();
    }

    // Found out when somebody looks.
    std::shared_future<Drawn::Fragment> referenceFragment() const {
        // Copies the bindings now, so later uniforms do not reach this draw. The evaluator runs in
        // the first get(), at most once, and all pixels of the draw share the fragment.
        return std::async(std::launch::deferred, &EvaluatedCase::drawFragment,
                          conditions_.reference, bindings_, conditions_.halfSeed);
    }

    // ---- probing

    void probe(Line& line, bool isRelative) {
        const int32_t width = target_ ? target_->size.width : case_.width;
        const int32_t height = target_ ? target_->size.height : case_.height;
        const bool isAll = line.take("all"), isRect = line.take("rect");
        const uint32_t channels = line.take("rgba") ? 4 : line.take("rgb") ? 3 : 0;
        if (!channels) notTranslated("this kind of probe", line.text());
        // A relative place is a part of the size, cut to whole pixels and kept within the limit:
        // in a width of 250, 0.5 is 125, and 1 is the last column, 249.
        const auto pixels = [&](int32_t size, int32_t most) {
            return isRelative ? std::min(static_cast<int32_t>(line.number() * size), most)
                              : line.integer();
        };
        Rect rect = {0, 0, width, height};
        // Braces evaluate from left to right, so x is read from the line before y; the arguments
        // of a function call would not promise that.
        if (!isAll) rect = {pixels(width, width - 1), pixels(height, height - 1)};
        if (isRect) rect = {rect.x, rect.y, pixels(width, width), pixels(height, height)};
        if (rect.x < 0 || rect.y < 0 || rect.x + rect.width > width ||
            rect.y + rect.height > height)
            notTranslated("a probe outside the window", line.text());
        const Color expected = readColor(line, channels);

        // Of a larger rectangle, a grid from edge to edge.
        constexpr int32_t kGrid = 4;
        const int32_t columns = std::min(rect.width, kGrid), rows = std::min(rect.height, kGrid);
        for (int32_t i = 0; i < columns * rows; ++i) {
            // For a width of 250 the columns are 0, 83, 166 and 249. With a single column the
            // divisor would be 0, hence the lower limit of 1.
            const int32_t x = rect.x + i % columns * (rect.width - 1) / std::max(columns - 1, 1);
            const int32_t y = rect.y + i / columns * (rect.height - 1) / std::max(rows - 1, 1);
            const Color color = pixel(x, y);
            bool isRight = true;
            for (uint32_t channel = 0; isRight && channel < channels; ++channel) {
                // Colours are cut to the range from 0 to 1 before they are compared, so 1.7 passes
                // where 1 is expected.
                isRight = std::abs(std::clamp(color[channel], 0.0f, 1.0f) - expected[channel]) <=
                          tolerance_[channel];
            }
            complaints_.push_back(isRight ? ""
                                          : line.text() + ": found " + textOf(color) + " at " +
                                                std::to_string(x) + ", " + std::to_string(y));
        }
    }

    Color pixel(int32_t x, int32_t y) const {
        if (!target_) return screen_.pixel(x, y);
        McChannels texel;
        std::copy_n(&target_->words.at(4 * (y * target_->size.width + x)), 4, texel.begin());
        // The stored words may hold more, but a texture with only red reads as 0 in green and blue
        // and 1 in alpha.
        if (target_->hasOnlyRed) texel = {texel[0], 0, 0, std::bit_cast<uint32_t>(1.0f)};
        return std::bit_cast<Color>(texel);
    }

    const Case& case_;
    const Executable& program_;
    const Conditions conditions_;
    // Starts from case_, so it must stay declared after it.
    frontend::PipelineState pipeline_ = case_.pipeline;
    std::vector<std::pair<frontend::PipelineState, std::unique_ptr<Executable>>> others_;
    Screen screen_;
    Bindings bindings_;
    std::string blockElement_;  // of arrays of blocks, whose uniforms are set
    uint32_t lastTexture_ = 0;
    // Null while the window is drawn to; otherwise a level of a texture in bindings_.
    Image* target_ = nullptr;
    Color clearColor_ = {};
    Color tolerance_ = {0.01f, 0.01f, 0.01f, 0.01f};
    // One entry for each value or pixel checked, empty where it was right, so the count does not
    // depend on the results.
    std::vector<std::string> complaints_;
};

// Tells sources that cannot be handled from programs that are refused. For bad sources a fixed
// text is the reason and the message goes into the details, so that they share one reason.
Verdict verdictOnError(const frontend::Error& error) {
    switch (error.kind) {
        case frontend::Error::BadSource:
            return {Outcome::NotTranslated, "text that glslang or clang does not take",
                    error.what()};
        case frontend::Error::NotTranslated:
            return {Outcome::NotTranslated, error.what()};
        default:
            return {Outcome::Refused, error.what()};
    }
}

}  // namespace

std::vector<std::string> play(const Case& source, const Executable& program,
                              const Conditions& conditions) {
    // A new Script each time, so that runs of the same case share no uniforms, buffers or pixels.
    return Script(source, program, conditions).run();
}

// Turns exceptions into verdicts. A function may throw its Verdict as a result, and one that
// returns normally gives the default one. Exceptions of other types pass through.
Verdict verdictOn(const std::function<void()>& run) {
    try {
        run();
        return {};
    } catch (const Verdict& thrown) {
        return thrown;
    } catch (const frontend::Error& error) {
        return verdictOnError(error);
    } catch (const McError& error) {
        return {Outcome::Wrong, "the chip stops", error.what};
    } catch (const EvalError& error) {
        return {Outcome::Wrong, "the evaluator stops", error.what};
    }
}

namespace {

using Judge = std::function<Verdict(const Executable& program)>;

Verdict run(const Case& source, const Setup& setup, const Judge& judge) {
    // Lives outside the lambda, so that the code can be listed even when judging ends with an
    // exception. It stays null when the door throws.
    std::unique_ptr<Executable> program;
    Verdict verdict = verdictOn([&] {
        program = setup.door(source, setup);
        // Builds the same case for another pipeline, for draws of patches. It refers to the
        // arguments of run(), so it can be called as long as run() has not returned.
        program->linkAgain = [&](const frontend::PipelineState& pipeline) {
            Case other = source;
            other.pipeline = pipeline;
            return setup.door(other, setup);
        };
        // Thrown, because verdictOn() takes its result that way.
        throw judge(*program);
    });
    if (program && setup.listsCode) verdict.details += "\n" + program->listing();
    return verdict;
}

Verdict runPlainly(const Case& source, const Setup& setup) {
    return run(source, setup, [&](const Executable& program) -> Verdict {
        const Verdict verdict = judgePlainly(source, program);
        // When strict, a pass is looked at once more, and one that luck explains does not count.
        if (setup.isStrict && verdict.outcome == Outcome::Passed && passesByLuck(source, program))
            return {Outcome::NotTranslated, "a colour that is right by luck"};
        return verdict;
    });
}

// Where 16 bits do not hold the numbers of a case, it must pass with more.
Verdict runInMedium(const std::string& text, const Setup& setup) {
    Case source(text), exact(text);
    // Where the switch to medium precision reports false, the case runs as an ordinary one.
    if (!source.useMediumPrecision(true)) {
        Setup plain = setup;
        plain.isMedium = false;
        return runPlainly(source, plain);
    }
    if (const Verdict verdict = runPlainly(source, setup); verdict.outcome == Outcome::Passed)
        return verdict;
    // Before 16 bits are blamed, the unchanged case has to pass; if it does not, that verdict
    // stands.
    if (const Verdict verdict = runPlainly(Case(text), setup); verdict.outcome != Outcome::Passed)
        return verdict;
    exact.useMediumPrecision(false);
    std::string reason;
    // Tries both variants in turn. If the first is too fine and the second passes, the integers
    // were the cause; if both are too fine, the floats are. Any other outcome is returned at once.
    for (const Case* tried : {&source, &exact}) {
        const Verdict verdict = run(
            *tried, setup, [&](const Executable& program) { return judgeMedium(*tried, program); });
        if (verdict.outcome == Outcome::Passed && tried == &exact)
            return {Outcome::TooFine, "for its integers", reason};
        if (verdict.outcome != Outcome::TooFine) return verdict;
        reason = verdict.details;
    }
    return {Outcome::TooFine, "for its floats", reason};
}

Verdict runInHalves(const std::string& text, const Setup& setup) {
    Case source(text);
    source.useHalves();
    const Verdict verdict = run(source, setup, [&](const Executable& program) {
        const Verdict plain = judgePlainly(source, program);
        // Only a wrong result goes on to judgeMedium(), which can find that the numbers are too
        // fine instead.
        return plain.outcome == Outcome::Wrong ? judgeMedium(source, program) : plain;
    });
    if (verdict.outcome != Outcome::TooFine) return verdict;
    // Then it must pass with floats.
    const Verdict exact = runPlainly(Case(text), setup);
    // If floats fail as well, halves are not the cause, and the failure with floats is the
    // verdict.
    return exact.outcome == Outcome::Passed ? verdict : exact;
}

}  // namespace

Verdict runCase(const std::string& text, const Setup& setup) {
    // Halves go before medium precision when both are set. The text is parsed inside verdictOn(),
    // so an error in it becomes a verdict too.
    if (setup.hasHalves) return verdictOn([&] { throw runInHalves(text, setup); });
    return verdictOn(
        [&] { throw setup.isMedium ? runInMedium(text, setup) : runPlainly(Case(text), setup); });
}

}  // namespace conform
