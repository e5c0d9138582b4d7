// Generates machine code for shaders in text.
#pragma once

#include <gtest/gtest.h>

#include <regex>
#include <string>

#include "bed/chip.h"
#include "bed/nur/text/shader_text.h"
#include "codegen/mcode/gen.h"
#include "nur/views.h"
#include "support/dumper.h"

// Registers are allocated by hand: r3.xy is the hardware register of that number, r3<2.xy the same
// from its third channel on.
inline std::string withRegisters(const std::string& code) {
    // The first alternative swallows a register already in braces, such as {r2.<0}, so that the
    // second cannot rewrite the r2 inside it.
    static const std::regex reg(R"(\{r[^}]*\}|\br(\d+)(?:<(\d))?((?:\.[a-z]\w*)*))");
    std::string text;
    auto from = code.begin();
    for (std::sregex_iterator match(code.begin(), code.end(), reg), end; match != end; ++match) {
        const std::smatch& m = *match;
        // Leaving from where it is makes the next append copy the braces along with the text
        // around them.
        if (!m[1].matched) continue;  // written out
        text.append(from, m[0].first);
        const std::string channel = m[2].matched ? m[2].str() : "0";
        // r3<2.xy becomes temp(3).xy{r3.<2}, and a bare r5 becomes temp(5){r5.<0}.
        text += "temp(" + m[1].str() + ")" + m[3].str() + "{r" + m[1].str() + ".<" + channel + "}";
        from = m[0].second;
    }
    return text.append(from, code.end());
}

class McGen : public testing::Test {
  protected:
    // The failure macro returns from this method only, so callers go on and must look at shader_
    // before they use it.
    void read(const std::string& text) {
        std::string error;
        shader_ = readShader(withRegisters(text), &error);
        if (!shader_) GTEST_FAIL() << error << "\n" << text;
        // Without this flag generate() refuses the shader.
        shader_->state->isNewRegAlloc = 1;
    }
    // A shader of one function.
    void readMain(const std::string& code, const std::string& stage = "VK:fragment") {
        // declarations_ is read here, so a test has to change it before this call.
        read(stage + "\nlevel 8\n" + declarations_ + "function @main(void)() {\n" + code + "\n}\n");
    }
    TZC_ERR generate() {
        return generateMachineCode(shader_.get(), &chip_, compileFlags_, &options_, shader_->dumper,
                                   &shader_->pool.mm);
    }

    // The machine code of one instruction without its pc and words, "; " between two.
    std::string textOf(const NUR_Inst* inst) const {
        std::string text;
        TZC_MC_CODEC codec;
        tzcMC_BeginCodec(&codec, &chip_.caps, shader_->dual16Mode, 0);
        for (uint32_t i = 0; i < inst->machineCodeCount; ++i) {
            char buffer[512] = "";
            TZC_DUMPER dumper;
            tzcDumper_Initialize(&dumper, nullptr, nullptr, buffer, sizeof buffer);
            tzcMC_DisassembleInst(&codec, &inst->machineCode[i], 0, &dumper);
            std::string line = buffer;
            // Without a space in the line, npos + 1 is 0 and the line stays whole.
            line = line.substr(0, line.find("# 0x")).substr(line.find(' ') + 1);
            // Expected texts need not follow the columns.
            line = std::regex_replace(line, std::regex(" +"), " ");
            if (line.ends_with(' ')) line.pop_back();
            text += (i ? "; " : "") + line;
        }
        return text;
    }
    // What the last instruction becomes.
    std::string translate(const std::string& inst, const std::string& stage = "VK:fragment") {
        readMain(inst, stage);
        return shader_ ? translateLast() : "";
    }
    // Generates again for the shader already read, so tests can change the chip, the flags or the
    // instruction in between. A failure becomes text, such as "error 1".
    std::string translateLast() {
        if (const TZC_ERR err = generate()) return "error " + std::to_string(err);
        return textOf(tzc::lastInst(shader_->mainFunction));
    }

    // Each test has its own fixture object, so changes to the chip end with the test.
    TZC_HW_CONFIG chip_ = useChip("all-stages");
    uint32_t compileFlags_ = 0;
    TZC_PASS_OPTIONS options_ = {.on = 1};
    // The places matter for the expected texts: pair starts at channel z, so pair.x is c5.z;
    // list[3] is c23 and tex[1] is s3.
    std::string declarations_ = R"(
vec4 uniform c ==> uniform(0) :c(131);
vec2 uniform pair ==> uniform(1) :c(5).zw;
vec4[8] uniform list ==> uniform(2) :c(20);
uvec4 uniform memory ==> uniform(3) :c(9);
sampler2D[3] uniform tex ==> uniform(4) :s(2);
image_2d uniform floats ==> uniform(5) :c(40);
iimage_2d uniform ints ==> uniform(6) :c(41);
int global i;
)";
    ShaderPtr shader_;
};
