// The table of built-in inputs and outputs in docs/settings.md: in each stage that a row names, one
// declared like that is read or written, and nobody complains.
#include <gtest/gtest.h>

#include <regex>
#include <sstream>

#include "hep_test.h"
#include "link/request.h"
#include "link/stage_text.h"
#include "project.h"

namespace {

// One case for the test: a single name in a single stage.
struct BuiltIn {
    std::string name, direction, type, stage;
};

std::vector<std::string> split(const std::string& list) {
    // The dot belongs to a word, so a name such as gl_in.x stays whole, while backticks, commas
    // and spaces separate.
    static const std::regex word(R"([\w.]+)");
    return {std::sregex_token_iterator(list.begin(), list.end(), word),
            std::sregex_token_iterator()};
}

std::vector<BuiltIn> builtInsOfPage() {
    static const std::regex row(
        R"(\| (`gl_.*`) \| (in|out) `(\w+)(\[\d?\])?` \| ([\w, ]+) \| .+ \|)");
    std::istringstream page(projectText("docs/settings.md"));
    std::vector<BuiltIn> builtIns;
    std::smatch cells;
    for (std::string line; std::getline(page, line);) {
        if (!line.starts_with("| `gl_")) continue;
        // A row that starts like a built-in but has another form is a failure; skipping it quietly
        // would leave its names untested.
        if (!std::regex_match(line, cells, row)) {
            ADD_FAILURE() << line;
            continue;
        }
        // An array without a length needs one to be declared, and 2 will do.
        const std::string length = cells[4] == "[]" ? "[2]" : cells[4].str();
        // A row with two names and three stages gives six cases.
        for (const std::string& name : split(cells[1]))
            for (const std::string& stage : split(cells[5]))
                builtIns.push_back({name, cells[2], cells[3].str() + length, stage});
    }
    return builtIns;
}

std::string headOf(const std::string& stage) {
    if (stage == "control") return "VK:TC\ninput_vertices 3\noutput_vertices 3";
    if (stage == "evaluation") return "VK:TE\ninput_vertices 3\ntess triangles";
    if (stage == "geometry") return "VK:geometry\ngeometry invocations 1 max_vertices 1 in 0 out 0";
    return "VK:" + stage + (stage == "compute" ? "\ngroup_size 4 1 1" : "");
}

// Writes a small program that uses the built-in once. An input is read and stored in a buffer, so
// the value has a use; an output gets a constant. An output of type float[2] outside the control
// stage gives "MOV value, 1.0" and then a MOV into its element 0.
std::string textOf(const BuiltIn& builtIn) {
    const auto& [name, direction, type, stage] = builtIn;
    // Inputs named gl_in. and the control stage's outputs exist once per vertex and are accessed
    // with ATTR_LD and ATTR_ST. The tessellation levels belong to the patch instead and take a
    // plain MOV.
    const bool isInput = direction == "in", isArray = type.ends_with(']'),
               isOfPatch = name.starts_with("gl_TessLevel"),
               isOfVertex = isInput ? name.starts_with("gl_in.") : stage == "control" && !isOfPatch;
    const std::string quoted = '"' + name + '"', element = type.substr(0, type.find('['));
    // gl_InvocationID is declared just where ATTR_ST needs it as the vertex index. A bool is
    // stored as an int, for which the code below selects 1 or 0.
    const std::string declarations =
        type + (isOfPatch ? " patch " : " ") + direction + (isOfVertex ? " per_vertex " : " ") +
        quoted + ";" + element + " global value; int global number;" +
        (isOfVertex && !isInput ? "int in gl_InvocationID;" : "") + "struct Sink { " +
        (element == "bool" ? "int" : element) +
        " a; } struct Sink buffer layout(std430 set=0 binding=0) sink;";
    const std::string place = quoted + (isArray ? "[0]" : "");
    std::string code;
    if (isInput) {
        code = isOfVertex ? "ATTR_LD value, " + element + " " + quoted + ", 0, 0"
                          : "MOV value, " + place;
        code += element == "bool"
                    ? "\nCSELECT.nz number, value, 1, 0\nSTORE int sink, sink, 0u, number"
                    : "\nSTORE " + element + " sink, sink, 0u, value";
    } else {
        code = "MOV value, " + std::string(element == "int" ? "1" : "1.0") + "\n" +
               (isOfVertex ? "ATTR_ST " + element + " " + quoted + ", gl_InvocationID, 0, value"
                           : "MOV " + place + ", value");
    }
    if (stage == "geometry") code += "\nEMIT0";
    if (stage != "control") return stageText(headOf(stage), declarations, code);
    // The chip reads these whatever else there is.
    const std::string outer =
        name == "gl_TessLevelOuter" ? "" : "float[4] patch out gl_TessLevelOuter;";
    return stageText(headOf(stage), declarations + outer,
                     code + "\nMOV gl_TessLevelOuter[0], 1.0\nMOV gl_TessLevelOuter[1], 1.0");
}

TEST(BuiltInNames, AreWhatTheirPageSays) {
    const std::vector<BuiltIn> builtIns = builtInsOfPage();
    // Without this, a page that could not be parsed would give an empty list and a test that
    // passes.
    EXPECT_GT(builtIns.size(), 60u);
    for (const BuiltIn& builtIn : builtIns) {
        const std::string text = textOf(builtIn);
        SCOPED_TRACE(text);
        LinkRequest request(useChip("full"), {text});
        // These stages are linked here without the neighbours they would have in a pipeline;
        // compute stands alone anyway.
        if (builtIn.stage != "compute") request.param.compileFlags |= TZC_COMPILE_SEPARATE_STAGES;
        // Has to start before linking, so that a warning fails the test even when the link
        // succeeds.
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), ztSTATUS_OK);
        EXPECT_EQ(hepTestTakeConsole(), "");
    }
}

}  // namespace
