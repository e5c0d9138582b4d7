// A shader in text under single passes, and the questions that the tests ask of it afterwards.
#pragma once

#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "bed/chip_with.h"
#include "bed/nur/behaviour.h"
#include "bed/nur/passes.h"
#include "bed/nur/text/shader_text.h"
#include "hwpass/passes.h"
#include "hwpass/walks.h"
#include "nur/code/opcode_table.h"

// Reads a shader from text, runs chosen passes over it and tells what is left, so that a test can
// state its case in a few lines. A Subject holds one shader and hands that same shader to its
// compiler, so each run changes what the later questions see.
inline std::string withMain(const std::string& declarations, const std::string& code) {
    return declarations + "\nfunction @main(void)() {\n" + code + "\n}\n";
}

struct Subject {
    explicit Subject(const std::string& text, const TZC_HW_CONFIG& chip = useChip(),
                     uint32_t compileFlags = 0, const std::string& options = "")
        : shader(readShader(text)), compiler(shader.get(), chip, compileFlags, options) {}

    std::string run(const tzc::Pass& pass, void* passData = nullptr) {
        return compiler.run(pass, 0, passData);
    }
    // And the shader computes what it did before.
    std::string runAndCompare(const tzc::Pass& pass, void* passData = nullptr) {
        std::string complaint;
        // The pass runs inside the callback, so its complaint gets out through the captured
        // string. An empty result means that neither the pass nor the comparison complained.
        const std::string difference =
            keepsBehaviour(shader.get(), [&] { complaint = run(pass, passData); });
        return complaint + difference;
    }

    std::vector<NUR_Inst*> insts(uint32_t opcode = NUR_OP_MAXOPCODE) const {
        std::vector<NUR_Inst*> found;
        for (NUR_Inst* inst : tzc::AllInsts(shader.get())) {
            // NUR_OP_MAXOPCODE, the default, means no filter.
            if (opcode == NUR_OP_MAXOPCODE || inst->opcode == opcode) found.push_back(inst);
        }
        return found;
    }
    // "MOV ADD RET"
    std::string opcodes() const {
        std::string names;
        for (const NUR_Inst* inst : insts()) {
            names += (names.empty() ? "" : " ") + std::string(NUR_OpcodeNames[inst->opcode]);
        }
        return names;
    }
    NUR_Symbol* symbol(const char* name) const { return findSymbol(shader.get(), name); }
    std::string dump() const { return dumpShader(shader.get()); }

    // Must stand before compiler: members are built in this order, and compiler is given the
    // pointer that shader holds.
    ShaderPtr shader;
    Compiler compiler;
};
