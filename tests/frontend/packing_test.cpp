// GLSL ES says by an algorithm which varyings a chip must have room for. Random ones that it fits
// into the chip's rows are linked, and drawn with.
#include <random>

#include "bed/seeds.h"
#include "frontend/legacy_run.h"

using frontend::Source;
using frontend::Stage;

namespace {

// A model of the chip's varying space, sixteen rows of four columns, decides which random varyings
// go into a pair of shaders. fullPair() offers sixty of them one by one and keeps those with which
// fit() can still place the whole set. It then declares each in both stages, writes every element
// in the vertex shader and adds it to the color in the fragment shader. The test hands each pair
// to the legacy linker.
constexpr uint32_t kRowCount = 16;

struct Varying {
    std::string name;
    // In columns and rows: a mat3 is 3 by 3, and a float[5] is 1 by 5.
    uint32_t width, height;
    bool isArray;
};

class Rows {
  public:
    bool put(const Varying& v) {
        // Widths 3 and 4 start at column 0 only. Width 2 tries columns 0 and 1 from the top, and
        // then columns 2 and 3 from the bottom.
        if (v.width > 1) return putInto(v, 0, false) || (v.width == 2 && putInto(v, 2, true));
        // The column whose free space is the least that holds it.
        std::vector<std::pair<uint32_t, uint32_t>> columns;
        for (uint32_t column = 0; column < 4; ++column) {
            const auto isFree = [&](uint32_t row) { return !(row >> column & 1); };
            columns.emplace_back(std::ranges::count_if(rows_, isFree), column);
        }
        // Equal counts go by the column's number. A column may refuse, as the free rows must also
        // be adjacent, and then the next one is tried.
        std::ranges::sort(columns);
        return std::ranges::any_of(columns, [&](auto c) { return putInto(v, c.second, false); });
    }

  private:
    bool putInto(const Varying& v, uint32_t column, bool fromBelow) {
        // Width 2 at column 2 gives 3 << 2, which is binary 1100.
        const uint32_t mask = ((1u << v.width) - 1) << column;
        // The bound also keeps the start from below at zero or more: with height 3, it goes from
        // row 13 up to row 0.
        for (uint32_t i = 0; i + v.height <= kRowCount; ++i) {
            const std::span part =
                std::span(rows_).subspan(fromBelow ? kRowCount - v.height - i : i, v.height);
            if (std::ranges::any_of(part, [&](uint32_t row) { return row & mask; })) continue;
            for (uint32_t& row : part) row |= mask;
            return true;
        }
        return false;
    }
    // One bit for each column that is taken.
    uint32_t rows_[kRowCount] = {};
};

// Wide ones go first, and among equals the high ones. As a new varying can come before those
// already placed, each call begins with empty rows and sorts a copy.
bool fit(std::vector<Varying> all) {
    std::ranges::stable_sort(all, std::ranges::greater(),
                             [](const Varying& v) { return std::pair(v.width, v.height); });
    Rows rows;
    return std::ranges::all_of(all, [&](const Varying& v) { return rows.put(v); });
}

std::vector<Source> fullPair(uint32_t seed) {
    std::mt19937 random(seed);
    const bool mixesKinds = seed % 2;
    std::vector<Varying> all;
    for (int i = 0; i < 60; ++i) {
        // A third are arrays, of one to nine elements. An array of one is as high as a plain
        // varying, so isArray has to tell them apart.
        const uint32_t width = 1 + random() % 4, kind = random() % 6;
        const bool isArray = kind < 2, isMatrix = kind == 2 && width > 1;
        const uint32_t height = isArray ? 1 + random() % 9 : isMatrix ? width : 1;
        all.push_back({"v" + std::to_string(i), width, height, isArray});
        // One that does not fit is dropped, but a smaller one may still find room later.
        if (!fit(all)) all.pop_back();
    }
    const std::string version = "#version 320 es\nprecision highp float;\n";
    std::string vertex = version + "in vec4 place;", fragment = version + "out vec4 color;";
    std::string writes = "void main() { gl_Position = place;",
                reads = "void main() { color = vec4(0);";
    for (const Varying& v : all) {
        const bool isMatrix = v.height > 1 && !v.isArray, isInt = mixesKinds && random() % 4 == 0;
        const std::string size = std::to_string(v.width);
        const std::string type = isMatrix       ? "mat" + size
                                 : v.width == 1 ? isInt ? "int" : "float"
                                                : (isInt ? "ivec" : "vec") + size;
        constexpr const char* kKinds[] = {"", "", "flat ", "centroid ", "sample "};
        // GLSL ES demands flat for integers that a fragment shader takes in. A matrix stays float,
        // whatever isInt says.
        const std::string kind = isInt && !isMatrix ? "flat "
                                 : mixesKinds       ? kKinds[random() % std::size(kKinds)]
                                                    : "";
        const std::string declared = (random() % 2 ? "mediump " : "highp ") + type + " " + v.name +
                                     (v.isArray ? "[" + std::to_string(v.height) + "];" : ";");
        vertex += kind + "out " + declared;
        fragment += kind + "in " + declared;
        for (uint32_t i = 0; i < v.height; ++i) {
            const bool isPlain = v.height == 1 && !v.isArray;
            const std::string element = v.name + (isPlain ? "" : "[" + std::to_string(i) + "]");
            const std::string row = v.width == 1 ? "float" : "vec" + size;
            // Element 1 of a vec2 array v3 may become "v3[1] = vec2(place.yz * 2.0);". The seven
            // letters suffice for width 4 from w on, which is "wxyz".
            writes += element + " = " + (isMatrix ? row : type) + "(place." +
                      std::string("xyzwxyz").substr(i % 4, v.width) + " * " +
                      std::to_string(1 + random() % 5) + ".0);";
            // The constructor turns integers into floats. Rotating the color lets the next element
            // begin at another channel.
            reads += "color." + std::string("xyzw", v.width) + " += " + row + "(" + element +
                     "); color = color.yzwx;";
        }
    }
    return {{Stage::Vertex, vertex + writes + "}"}, {Stage::Fragment, fragment + reads + "}"}};
}

TEST(Packing, VaryingsThatTheLanguageFitsIntoTheChipAreLinked) {
    for (const uint32_t seed : seeds(24)) {
        const std::vector<Source> sources = fullPair(seed);
        // The vertex shader is printed on failure, and the seed gives the same pair again.
        EXPECT_EQ(legacyLinksRight([&](LegacyProgram& stages) { addGlsl(stages, sources); },
                                   {.chip = "full", .level = ztNURCG_FULL_LINKER}),
                  "")
            << "seed " << seed << "\n"
            << sources[0].text;
    }
}

}  // namespace
