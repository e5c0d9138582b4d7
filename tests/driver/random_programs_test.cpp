// Two random stages are linked, and draw what their sources draw.
#include <gtest/gtest.h>

#include <regex>

#include "bed/nur/random/shader.h"
#include "bed/program/linked.h"
#include "bed/seeds.h"

namespace {

// The first place where the line occurs counts, so the text must contain it and the wanted place
// must come first.
void insertBehind(std::string& text, const std::string& line, const std::string& added) {
    text.insert(text.find(line) + line.size(), added);
}

// The fragment stage gets the attributes of the first vertex for its inputs, and adds most outputs
// of the vertex stage to its sums.
void connect(std::string& vertex, std::string& fragment, uint32_t seed) {
    // The groups hold the type, the one-digit location and, where there is one, the word for flat
    // with the blank before it. The input made from an output is therefore flat exactly when the
    // output is.
    const std::regex output(R"((\w+) out layout\(location=(\d)\)( flat)? out\d;)");
    std::string declarations, code;
    for (auto at = std::sregex_iterator(vertex.begin(), vertex.end(), output);
         at != std::sregex_iterator(); ++at) {
        const std::string type = at->str(1), name = "passed" + at->str(2);
        // Some outputs stay unread, and which ones moves with the seed. With seed 7 it is location
        // 3, as 7 + 3 is divisible by 5.
        if ((seed + std::stoul(at->str(2))) % 5 == 0) continue;
        // The first letter is enough to choose the sum: int and ivec3 go to the signed one, uint
        // and uvec3 to the unsigned one, and the rest to the floats.
        const std::string sum = type[0] == 'i' ? "intSum" : type[0] == 'u' ? "uintSum" : "floatSum";
        // A vector type ends in its number of channels: vec3 takes four characters, the dot and
        // xyz. A scalar type ends in a letter and takes two, the dot and x.
        const std::string channels =
            std::string(".xyzw").substr(0, std::isdigit(type.back()) ? 1 + type.back() - '0' : 2);
        declarations +=
            type + " in layout(location=" + at->str(2) + ")" + at->str(3) + " " + name + ";\n";
        code += "    ADD " + sum + channels + ", " + sum + channels + ", " + name + "\n";
    }
    // The fragment stage's own inputs move from locations 0 and 1 to 8 and 9 and become flat. This
    // frees the low locations for the outputs of the vertex stage.
    fragment = std::regex_replace(fragment, std::regex(R"(0\) fin;)"), "8) flat fin;");
    fragment = std::regex_replace(fragment, std::regex(R"(1\) flat iin;)"), "9) flat iin;");
    insertBehind(fragment, "flat iin;\n", declarations);
    // The additions have to come behind the line that sets the sum to zero, or their result would
    // be overwritten.
    insertBehind(fragment, "MOV uintSum, 0u\n", code);
    // These two outputs carry the attributes on unchanged, at the locations 8 and 9 where the
    // fragment stage now expects them.
    insertBehind(
        vertex, " iin;\n",
        "vec4 out layout(location=8) flat floats;\nivec4 out layout(location=9) flat ints;\n");
    insertBehind(vertex, "MOV uintSum, 0u\n", "    MOV floats, fin\n    MOV ints, iin\n");
}

// Short enough for the smallest area of instructions.
uint32_t sizeFor(const TZC_HW_CONFIG& chip) {
    return chip.caps.instStateAreaSize <= 256 ? 20 : 60;
}

// Now and then the code is too long all the same, and then the link must say so.
std::string complaintAbout(std::initializer_list<std::string_view> texts,
                           const CompileSetup& setup) {
    const LinkedProgram program(texts, setup);
    // The stages are measured together, since the limit is compared with the sum of their lengths.
    uint32_t length = 0;
    for (const auto& stage : program.pep.stages) length += stage.instCount;
    const bool isTooLong = length > setup.chip.caps.psInstLimit;
    // Only this one status is excused, and only when the code really exceeds the limit. The same
    // status for a shorter program still counts as a failure.
    if (isTooLong && program.status == ztSTATUS_NOT_FOUND) return "";
    // The drawings are compared only if the program has nothing to complain of. The listing is
    // added to a failure alone, so an empty string still means that all went well.
    const std::string text = program.complaint.empty() ? program.difference() : program.complaint;
    return text.empty() ? text : text + program.listing();
}

TEST(RandomPrograms, Draw) {
    for (const uint32_t seed : seeds(12)) {
        const std::string name = anyChip(seed);
        const TZC_HW_CONFIG chip = useChip(name);
        // The copies change after every four seeds: one for seeds 0 to 3, two for 4 to 7, three
        // for 8 to 11, then one again.
        RandomShaderOptions options = {.instCount = sizeFor(chip),
                                       .divisions = false,
                                       .copies = 1 + seed / 4 % 3,
                                       .textures = true};
        std::string fragment = randomShaderText(seed, options);
        options.stage = NUR_SHADER_VERTEX;
        // The vertex stage takes the next seed, so that it isn't built from the same random
        // choices as the fragment stage.
        std::string vertex = randomShaderText(seed + 1, options);
        connect(vertex, fragment, seed);
        // Every third seed turns on the passes over the whole program, and seeds 3, 11, 19 and so
        // on get only 20 registers. Seed 3 has both.
        const CompileSetup setup = {.chip = chip,
                                    .flags = seed % 3 ? 0u : TZC_COMPILE_PROGRAM_PASSES + 0u,
                                    .options = seed % 8 == 3 ? "-RA:regs:20" : "",
                                    .runs = 2};
        const std::string complaint = complaintAbout({vertex, fragment}, setup);
        if (!complaint.empty())
            ADD_FAILURE() << "seed " << seed << " on " << name << ": " << complaint << vertex
                          << fragment;
    }
}

TEST(RandomPrograms, Compute) {
    for (const uint32_t seed : seeds(8)) {
        const std::string name = anyChip(seed);
        const TZC_HW_CONFIG chip = useChip(name);
        // Images are used only where the chip has instructions for them.
        const bool hasImages = tzcHW_HasFeature(&chip, TZC_HW_IMAGE_INSTS);
        const std::string text = randomShaderText(seed, {.instCount = sizeFor(chip),
                                                         .stage = NUR_SHADER_COMPUTE,
                                                         .divisions = false,
                                                         .copies = 1 + seed / 4 % 3,
                                                         .images = hasImages,
                                                         .workGroup = true});
        // A lone compute stage is linked as a program of one, so the same rule for code that is
        // too long applies to it.
        const std::string complaint = complaintAbout({text}, {.chip = chip, .runs = 2});
        if (!complaint.empty())
            ADD_FAILURE() << "seed " << seed << " on " << name << ": " << complaint << text;
    }
}

}  // namespace
