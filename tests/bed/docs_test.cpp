// What docs/representation.md and examples/front_end.c say stays true.
#include <gmock/gmock.h>
#include <stdio.h>
#include <stdlib.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>

#include "bed/chip.h"
#include "bed/machine/machine.h"
#include "bed/nur/checker.h"
#include "bed/nur/eval/eval.h"
#include "bed/nur/text/shader_text.h"
#include "codegen/mcode/gen.h"
#include "hep_test.h"
#include "nur/views.h"
#include "project.h"
#include "tzc/tzc.h"

// Its own includes are all above, so they bring nothing into the namespace.
namespace example {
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
        if (line.starts_with("```")) {
            isInside = !isInside;
            if (isInside) listings.emplace_back();
        } else if (isInside) {
            listings.back() += line + "\n";
        }
    }
    return listings;
}

// What the register allocator leaves in the symbols, told from the operands.
void noteHardwareRegisters(NUR_Shader* shader) {
    const auto note = [&](const NUR_Operand* operand) {
        if (!operand || !(operand->flags & NUR_OPNDFLAG_HAS_HW_REG)) return;
        NUR_Symbol* variable = symbolAt(shader, operand->symbol->variableId);
        for (NUR_Symbol* symbol : {operand->symbol, variable}) {
            if (symbol) symbol->hwRegister = operand->hwRegister;
        }
    };
    for (const NUR_Inst* inst : instsOf(shader->mainFunction)) {
        note(inst->dest);
        for (const NUR_Operand* source : sourcesOf(inst)) note(source);
    }
    shader->isRegsAllocated = 1;
    shader->state->isNewRegAlloc = 1;
}

class RepresentationPage : public testing::Test {
  protected:
    void SetUp() override {
        const std::vector<std::string> listings = readListings();
        ASSERT_EQ(listings.size(), 4u);
        machineListing_ = listings.back();
        for (size_t i = 0; i < 3; ++i) {
            std::string error;
            forms_.push_back(readShader(listings[i], &error));
            ASSERT_TRUE(forms_.back()) << "listing " << i << ", " << error;
            ASSERT_THAT(checkShader(forms_.back().get()), IsEmpty());
        }
        NUR_Shader* last = forms_.back().get();
        noteHardwareRegisters(last);
        ASSERT_EQ(generateMachineCode(last, &chip_, 0, nullptr, last->dumper, &last->pool.mm),
                  TZC_OK);
        for (const NUR_Inst* inst : instsOf(last->mainFunction)) {
            code_.insert(code_.end(), inst->machineCode,
                         inst->machineCode + inst->machineCodeCount);
        }
    }

    std::string printCode() const {
        TZC_MC_CODEC codec;
        tzcMC_BeginCodec(&codec, &chip_.caps, 0, 1);
        std::string text;
        for (uint32_t pc = 0; pc < code_.size(); ++pc) {
            hepTestCaptureConsole();
            tzcMC_DumpInst(&codec, &code_[pc], pc, forms_.back()->dumper);
            text += hepTestTakeConsole();
        }
        tzcMC_EndCodec(&codec);
        return text;
    }

    TZC_HW_CONFIG chip_ = useChip();
    std::vector<ShaderPtr> forms_;
    std::string machineListing_;
    std::vector<TZC_MC_INST> code_;
};

TEST_F(RepresentationPage, AllFormsComputeTheSame) {
    constexpr uint32_t kAddress = 0x1000;
    std::minstd_rand random(1);
    const auto value = [&] { return static_cast<float>(random() % 33) / 8 - 2; };
    uint32_t darkCount = 0;
    for (int round = 0; round < 50; ++round) {
        const float n[] = {value(), value(), value()}, l[] = {value(), value(), value()};
        const float tint[] = {value(), value(), value(), value()};
        const float light = n[0] * l[0] + n[1] * l[1] + n[2] * l[2];
        darkCount += light < 0.25f;
        const float strength = std::max(light, 0.25f);

        EvalInput input;
        input.values["normal"] = evalFloats({n[0], n[1], n[2]});
        input.memory["surface"] =
            evalFloats({tint[0], tint[1], tint[2], tint[3], l[0], l[1], l[2], 0});
        for (const ShaderPtr& form : forms_) {
            const EvalResult result = evaluate(form.get(), input);
            ASSERT_EQ(result.error, "");
            for (uint32_t i = 0; i < 4; ++i) {
                EXPECT_EQ(result.outputs.at("color")[i].asFloat(), tint[i] * strength);
            }
        }

        McMachine machine(chip_.caps);
        machine.temps[0] = mcFloats(n[0], n[1], n[2]);
        machine.uniforms[0] = {kAddress};
        machine.memory[kAddress] = input.memory["surface"];
        ASSERT_EQ(mcRun(machine, code_, static_cast<uint32_t>(code_.size()) - 1).error, "");
        for (uint32_t i = 0; i < 4; ++i) EXPECT_EQ(machine.temp(1, i), tint[i] * strength);
    }
    EXPECT_GT(darkCount, 5u);
    EXPECT_LT(darkCount, 45u);
}

TEST_F(RepresentationPage, ShowsTheGeneratedCode) {
    EXPECT_EQ(printCode(), machineListing_);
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
vec4 global texel;
float global cutoff;
vec4 global tint;
vec3 global light;
float global strength;

function @lit(void)(vec3 inparm n, vec3 inparm l, float outparm result) {
    DOT     result, n, l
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

std::string layoutOf(NUR_Shader* shader, const char* name) {
    const NUR_Symbol* symbol = findSymbol(shader, name);
    if (!symbol) return "missing";
    std::ostringstream text;
    text << std::hex << symbol->flags << " " << symbol->layoutFlags << " " << symbol->location
         << " " << symbol->descriptorSet << " " << symbol->binding;
    return text.str();
}

TEST(FrontEndExample, BuildsTheShaderThatItDescribes) {
    useChip();
    NUR_Shader shader;
    example::buildShader(&shader);
    EXPECT_THAT(checkShader(&shader), IsEmpty());
    const ShaderPtr expected = readShader(kExampleText);
    EXPECT_EQ(dumpShader(&shader), dumpShader(expected.get()));
    for (const char* name : {"surface", "picture", "normal", "place", "color", "texel"}) {
        EXPECT_EQ(layoutOf(&shader, name), layoutOf(expected.get(), name)) << name;
    }
    (void)NUR_Shader_Destroy(&shader);
}

}  // namespace
