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

inline std::string withMain(const std::string& declarations, const std::string& code) {
    return declarations + "\nfunction @main(void)() {\n" + code + "\n}\n";
}

// Before a pass it makes analyses that may be spoiled. Behind it the checkers hold those that the
// pass has not reported against a new build.
inline const tzc::Pass kAsksForEverything = {
    "the next pass", [](TZC_PASS_WORKER*) { return TZC_OK; },
    [](TZC_PASS_PROPERTY* property, void*) {
        property->flags = TZC_PASS_NEEDS_CALL_GRAPH | TZC_PASS_NEEDS_CFG | TZC_PASS_NEEDS_DU_CHAINS;
    },
    [](TZC_PASS_WORKER*) { return 1u; }};

struct Subject {
    explicit Subject(const std::string& text, const TZC_HW_CONFIG& chip = useChip(),
                     uint32_t compileFlags = 0, const std::string& options = "")
        : shader(readShader(text)), compiler(shader.get(), chip, compileFlags, options) {}

    std::string run(const tzc::Pass& pass, void* passData = nullptr) {
        if (shader->level < NUR_LEVEL_MIDDLE) return compiler.run(pass, 0, passData);
        std::string complaint = compiler.run(kAsksForEverything);
        if (complaint.empty()) complaint = compiler.run(pass, 0, passData);
        if (!complaint.empty()) return complaint;
        complaint = compiler.run(kAsksForEverything);
        return complaint.empty() ? "" : pass.name + (": " + complaint);
    }
    // And the shader computes what it did before.
    std::string runAndCompare(const tzc::Pass& pass, void* passData = nullptr) {
        std::string complaint;
        const std::string difference =
            keepsBehaviour(shader.get(), [&] { complaint = run(pass, passData); });
        return complaint + difference;
    }

    std::vector<NUR_Inst*> insts(uint32_t opcode = NUR_OP_MAXOPCODE) const {
        std::vector<NUR_Inst*> found;
        for (NUR_Inst* inst : tzc::AllInsts(shader.get())) {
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

    ShaderPtr shader;
    Compiler compiler;
};
