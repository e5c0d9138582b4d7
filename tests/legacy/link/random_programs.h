// The roads of a link, and random programs that their chips can run.
#pragma once

#include <regex>

#include "bed/legacy/program.h"
#include "bed/legacy/random.h"
#include "hep_chips.h"

// Behind the name of a chip: it compares addresses with their bounds itself.
inline const std::string kChecksBounds = "+" + std::to_string(TZC_HW_BOUNDS_CHECK);

// One way through a link, given by the chip it is for and the level it runs at. The capabilities
// are looked up by name at each question, so a suffix that changes features counts as soon as it
// is part of the name.
struct Road {
    std::string chip;
    uint32_t level;

    std::string name() const { return chip + " at level " + std::to_string(level); }
    ztHW_CAPS caps() const { return *chips::named(chip); }
    // The capabilities come back by value and the query takes a pointer, so they need a local copy
    // that lives through the call.
    bool has(uint32_t feature) const {
        const ztHW_CAPS all = caps();
        return ztHW_HasFeature(&all, feature);
    }
    bool isSmall() const { return caps().instStateAreaSize <= 256; }
    // Integers alone do not suffice: one of the two type fields must be there as well.
    bool hasKernels() const {
        return has(TZC_HW_INTEGER) && (has(TZC_HW_INT_TYPE_FIELD) || has(TZC_HW_INT_TYPE_FIELD2));
    }
};

// The chips basic and es3 stop at level 1, the others go up to 2. Tests index this table with a
// seed modulo its size, so a changed order or length gives old seeds other roads.
inline const std::vector<Road> kRoads = {
    {"basic", 0}, {"basic", 1}, {"es3", 0},     {"es3", 1},     {"small", 0},
    {"small", 1}, {"small", 2}, {"unified", 0}, {"unified", 1}, {"unified", 2},
    {"full", 0},  {"full", 1},  {"full", 2},
};

// One of those, or one on a chip of chance.
inline Road roadFor(uint32_t seed) {
    // Seed 14, for example, takes entry 14 % 13 = 1, which is basic at level 1.
    if (seed % 3) return kRoads[seed % kRoads.size()];
    // Only multiples of three come here. Seed 9 gives 9 / 3 = 3, which is odd, so the road is
    // older9 at level 9 / 6 % 2 = 1; seed 12 gives chance12 at level 12 / 6 % 3 = 2.
    const bool isOlder = seed / 3 % 2;
    return {(isOlder ? "older" : "chance") + std::to_string(seed), seed / 6 % (isOlder ? 2 : 3)};
}

// Replaces every match. In the new text $& stands for the whole match and $1 for its first group,
// which the callers use to keep parts of a declaration.
inline std::string replaced(const std::string& text, const char* pattern, const char* by) {
    return std::regex_replace(text, std::regex(pattern), by);
}

// Lets a random shader use only what the chip of the road has, since the link could not be
// expected to take the rest.
inline RandomLegacyOptions optionsFor(const Road& road, uint32_t type, uint32_t instCount) {
    RandomLegacyOptions options = {.instCount = instCount, .type = type};
    options.integers = road.has(TZC_HW_INTEGER);
    options.memory = road.has(TZC_HW_FULL_LINKER);
    options.bitFields = road.has(TZC_HW_EXTENDED_INSTS);
    return options;
}

// The fragment stage gets the attributes of the vertices, which are exact, and hands on the
// integers that the vertex stage has computed.
inline std::vector<std::string> randomPair(uint32_t seed, RandomLegacyOptions options) {
    options.type = ztSHADER_TYPE_VERTEX;
    std::string vertex = randomLegacyText(seed, options);
    // The inputs give up their names, because the outputs declared below need them to meet the
    // attributes of the fragment stage.
    vertex = replaced(vertex, "\\b(color\\d?|normal)\\b", "$1In");
    std::string passed =
        "$&output float4 color = t900\noutput float3 normal = t901\n"
        "MOV t900, colorIn.wzyx\nMOV t901.xyz, normalIn.xyz\n";
    // Each further copy has a colour of its own: copy 1 is passed from color1In to color1 in t902,
    // copy 2 in t903.
    for (uint32_t copy = 1; copy < options.copies; ++copy) {
        const std::string number = std::to_string(copy), temp = std::to_string(901 + copy);
        passed += "output float4 color" + number + " = t" + temp + "\nMOV t" + temp + ", color" +
                  number + "In.yxwz\n";
    }
    // The new declarations and moves go right behind that of the position, which $& at their start
    // puts back.
    vertex = replaced(vertex, "output float4 gl_Position.*\n", passed.c_str());
    options.type = ztSHADER_TYPE_FRAGMENT;
    options.kills = seed / 16 % 2;
    // The complement of the seed gives the fragment stage another random text than the vertex
    // stage has.
    std::string fragment = randomLegacyText(~seed, options);
    fragment = replaced(fragment, "output (mediump )?float4 result",
                        options.integers ? "$& location(0)" : "output $1float4 gl_Color");
    // What would be an output of the fragment becomes its input from the vertex stage. Its own
    // numbers go to location 1 in their old register, and those received go to location 2, so that
    // both are compared. Texts without integers do not match and stay as they are.
    fragment = replaced(fragment, "output int4 numbers flat(.*)\n",
                        "attribute int4 numbers flat\noutput int4 own location(1)$1\n"
                        "output int4 handed location(2) = i900\nMOV i900, numbers\n");
    return {vertex, fragment};
}
inline std::vector<std::string> randomPair(uint32_t seed, const Road& road, uint32_t instCount,
                                           uint32_t copies = 1) {
    // The type given here does not matter, for the other overload sets it for each stage.
    RandomLegacyOptions options = optionsFor(road, ztSHADER_TYPE_VERTEX, instCount);
    options.copies = copies;
    return randomPair(seed, options);
}

// A compute shader or a kernel. The invocations of a larger group would race for the memory.
inline std::string randomComputation(uint32_t seed, const Road& road, uint32_t type,
                                     uint32_t instCount, uint32_t copies = 1) {
    RandomLegacyOptions options = optionsFor(road, type, instCount);
    options.copies = copies;
    return replaced(randomLegacyText(seed, options), "\\(2, 2, 1\\)", "(1, 1, 1)");
}

// Returns an empty string if the linked program does what its texts say, and otherwise a verdict
// that begins with the status if the link failed.
inline std::string linksRight(const std::vector<std::string>& texts, const LegacySetup& setup) {
    return legacyLinksRight(
        [&](LegacyProgram& program) {
            // The texts are parsed anew whenever a program is filled, since a link changes the
            // shaders that it gets.
            for (const std::string& text : texts) program.add(parseLegacy(text));
        },
        setup);
}
