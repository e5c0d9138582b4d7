// The machine code of small shaders, one for each thing that the compiler does well. It stands in
// tests/listings, so that who reads a change also reads what it does to the code; `./dev results`
// writes it anew.
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <sstream>

#include "bed/program/stage.h"
#include "bed/seeds.h"
#include "frontend.h"
#include "hep_test.h"
#include "legacy.h"
#include "project.h"

namespace {

namespace fs = std::filesystem;

// Compiles each shader of bench/shaders/forms for one chip and compares the printed code with the
// listing kept for it, or writes the listings if TZC_NEW_RESULTS is set. The file's extension
// chooses the stage, the front end turns the source into a shader for CompiledStage, and codeOf
// takes the printed text of the result. A test that fails shows the first line that differs.
const std::map<std::string, frontend::Stage> kStages = {{".vert", frontend::Stage::Vertex},
                                                        {".frag", frontend::Stage::Fragment},
                                                        {".comp", frontend::Stage::Compute}};

// Without the encoded words
std::string codeOf(const CompiledStage& stage, TZC_HW_CONFIG chip) {
    const TZC_SYSTEM_CONTEXT context = {.hwConfig = &chip};
    std::istringstream printed(
        hepTestPrintedBy([&] { (void)tzcPrintSEP(&context, &stage.sep, stage.shader); }));
    std::string code, line;
    // Drops what is printed before the code; without a [code] line the result is empty.
    while (std::getline(printed, line) && line != "[code]") {
    }
    while (std::getline(printed, line)) {
        // find gives npos where there is no '#', which min turns into the length, so that erase
        // removes nothing.
        line.erase(std::min(line.find('#'), line.size()));
        line.erase(line.find_last_not_of(' ') + 1);
        code += line + "\n";
    }
    return code;
}

// The first line that differs, with those before it
std::string firstDifference(const std::string& old, const std::string& made) {
    std::istringstream oldLines(old), madeLines(made);
    std::string before, oldLine, madeLine;
    for (;;) {
        const bool hadOne = bool(std::getline(oldLines, oldLine));
        const bool hasOne = bool(std::getline(madeLines, madeLine));
        if (!hadOne && !hasOne) return "";
        // A text that ends early differs too: old lines a and b against a alone give a, then "- b"
        // and an empty "+ ".
        if (hadOne != hasOne || oldLine != madeLine)
            return before + "- " + (hadOne ? oldLine : "") + "\n+ " + (hasOne ? madeLine : "");
        before += "  " + madeLine + "\n";
    }
}

TEST(Listings, ShowWhatTheCompilerMakes) {
    const char* const folder = std::getenv("TZC_NEW_RESULTS");
    if (std::getenv("TZC_OTHER_TRANSLATORS")) GTEST_SKIP() << "other translators";
    frontend::legacy::installCompilers();
    for (const auto& entry : fs::directory_iterator(projectRoot() / "bench/shaders/forms")) {
        const fs::path file = fs::relative(entry.path(), projectRoot());
        // at() throws for an extension that the map lacks, so a stray file in the folder fails the
        // test.
        const frontend::Source source = {kStages.at(file.extension()), projectText(file)};
        const frontend::Shader shader =
            frontend::translate(frontend::compileGlsl({&source, 1}).at(0));
        const CompileSetup setup = {.chip = useChip("full"),
                                    .driverOptions = frontend::kDriverOptions};
        const CompiledStage stage(shader.nur.get(), setup);
        ASSERT_EQ(stage.complaint, "") << file;
        const std::string code = codeOf(stage, setup.chip);
        // x.frag is kept as x.frag.txt; the extension stays in the name, so that shaders of two
        // stages do not share a listing.
        const fs::path listing = "tests/listings" / file.filename().concat(".txt");
        if (folder)
            std::ofstream(projectRoot() / listing) << code;
        else
            EXPECT_EQ(firstDifference(projectText(listing), code), "") << listing;
    }
}

}  // namespace
