// What docs/representation.md and examples/front_end.c say stays true.
#include <gmock/gmock.h>
#include <stdio.h>
#include <stdlib.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <regex>
#include <sstream>

#include "bed/chip.h"
#include "bed/nur/checker.h"
#include "bed/nur/passes.h"
#include "bed/nur/text/shader_text.h"
#include "bed/program/stage.h"
#include "hep_test.h"
#include "nur/views.h"
#include "project.h"
#include "tzc/tzc.h"

// Its own includes are all above, so they bring nothing into the namespace.
namespace example {
// Turns the example's main into an ordinary function of the namespace, which leaves the name main
// free for the test program. The #undef behind the include keeps the rest of the file from being
// renamed.
#define main printShader
#include "../../examples/front_end.c"
#undef main
}  // namespace example

using testing::IsEmpty;
using namespace tzc;

namespace {

// ---------------------------------------------------------------- the page

// What stands between two lines of three backquotes.
std::vector<std::string> readListings() {
    const auto root = projectRoot();
    std::ifstream page(root / "docs/representation.md");
    std::vector<std::string> listings;
    bool isInside = false;
    for (std::string line; std::getline(page, line);) {
        // Each line of backquotes flips the state, and only an opening one starts a listing. So
        // back() has an element whenever isInside holds, and what follows the backquotes on their
        // line is dropped.
        if (line.starts_with("```")) {
            isInside = !isInside;
            if (isInside) listings.emplace_back();
        } else if (isInside) {
            listings.back() += line + "\n";
        }
    }
    return listings;
}

// The code, without the declarations in front of it.
std::string functionsOfDump(NUR_Shader* shader) {
    const std::string dump = dumpShader(shader);
    const size_t start = dump.find("function @");
    // The 2 takes in the last brace and the line break behind it: with start at 100 and the brace
    // at 300, 202 characters reach up to 301. Blanks at the ends of lines go, so that the page
    // need not hold them.
    return std::regex_replace(dump.substr(start, dump.rfind('}') + 2 - start), std::regex(" +\n"),
                              "\n");
}

// Works on a shader that is already compiled to code, since it prints the words attached to each
// instruction of main. The dumper writes to the console, so the capture must begin before the
// first dump and be taken after the last.
std::string machineCodeOf(NUR_Shader* shader, const TZC_HW_CONFIG& chip) {
    TZC_MC_CODEC codec;
    tzcMC_BeginCodec(&codec, &chip.caps, 0, 1);
    hepTestCaptureConsole();
    // Counts machine words across instructions, as one NUR instruction may have several of them or
    // none.
    uint32_t pc = 0;
    for (const NUR_Inst* inst : instsOf(shader->mainFunction)) {
        for (const TZC_MC_INST& words : std::span(inst->machineCode, inst->machineCodeCount)) {
            tzcMC_DumpInst(&codec, &words, pc++, shader->dumper);
        }
    }
    tzcMC_EndCodec(&codec);
    return hepTestTakeConsole();
}

TEST(RepresentationPage, ShowsWhatTheLibraryPrints) {
    const std::vector<std::string> listings = readListings();
    ASSERT_EQ(listings.size(), 3u);
    EXPECT_EQ(compilesRight(listings[0], {.options = "-IL:on"}), "");

    const ShaderPtr shader = readShader(listings[0]);
    Compiler compiler(shader.get(), useChip(), 0, "-IL:on");
    // On a mismatch this prints the whole right text between backquotes, ready to be put into the
    // page.
    const auto expectListing = [&](size_t number, const std::string& printed) {
        EXPECT_TRUE(listings[number] == printed) << "listing " << number << " should be:\n```\n"
                                                 << printed << "```\n";
    };
    // The compiler changes the shader in place and goes on from where it stopped. The low level
    // must therefore be dumped before compileToCode takes the same shader further.
    ASSERT_EQ(compiler.compileTo(NUR_LEVEL_LOW), "");
    expectListing(1, functionsOfDump(shader.get()));
    ASSERT_EQ(compiler.compileToCode(), "");
    expectListing(2, machineCodeOf(shader.get(), compiler.chip));
}

// ---------------------------------------------------------------- the example

// The shader that the example builds, as text.
constexpr char kExampleText[] = R"(VK:fragment
struct Surface { vec4 tint; vec3 light; float cutoff; }
struct Surface uniform layout(std140 set=0 binding=0) surface;
sampler2D uniform layout(set=0 binding=1) picture;
vec3 in layout(location=0) normal;
vec2 in layout(location=1) place;
vec4 out layout(location=0) color;
vec3 global direction;
vec4 global texel;
float global cutoff;
vec4 global tint;
vec3 global light;
float global strength;

function @lit(void)(vec3 inparm n, vec3 inparm l, float outparm result) {
    INTRINSIC direction, normalize, [n]
    DOT     result, direction, l
    MAX     result, result, 0.25
    RET
}
function @main(void)() {
    TEXLD   texel, picture, place
    LOAD    cutoff, surface, 28u
    JMPC.lt dark, texel.w, cutoff
    JMP     bright
    LABEL   dark:
    MOV     color, vec4(0.0, 0.0, 0.0, 1.0)
    JMP     end
    LABEL   bright:
    LOAD    tint, surface, 0u
    LOAD    light, surface, 16u
    PARM    @lit, [normal, light, strength]
    CALL    @lit
    MUL     tint, texel, tint
    MUL     color, tint, strength
    JMP     end
    LABEL   end:
    RET
}
)";

// Puts the layout fields into one text, in hexadecimal, so that a failed comparison shows all of
// them at once. A name that is not found gives "missing" and is not dereferenced.
std::string layoutOf(NUR_Shader* shader, const char* name) {
    const NUR_Symbol* symbol = findSymbol(shader, name);
    if (!symbol) return "missing";
    std::ostringstream text;
    text << std::hex << symbol->flags << " " << symbol->layoutFlags << " " << symbol->location
         << " " << symbol->descriptorSet << " " << symbol->binding;
    return text.str();
}

TEST(FrontEndExample, BuildsTheShaderThatItDescribes) {
    // Called for its effect on the process: the chip's record and limits are in place before the
    // example builds its shader.
    useChip();
    // A local object without a ShaderPtr, so the test itself has to destroy it at the end.
    NUR_Shader shader;
    example::buildShader(&shader);
    // The built shader must be valid by itself, since the comparison below only shows that it is
    // like the text.
    EXPECT_THAT(checkShader(&shader), IsEmpty());
    const ShaderPtr expected = readShader(kExampleText);
    EXPECT_EQ(dumpShader(&shader), dumpShader(expected.get()));
    // The layouts are compared field by field in addition to the dumps. "texel" is a global that
    // the text gives no layout, so the plain case is covered as well.
    for (const char* name : {"surface", "picture", "normal", "place", "color", "texel"}) {
        EXPECT_EQ(layoutOf(&shader, name), layoutOf(expected.get(), name)) << name;
    }
    (void)NUR_Shader_Destroy(&shader);
}

}  // namespace
