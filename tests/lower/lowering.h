// The lowering passes in a test, and a look at the code that they leave.
#pragma once

#include <gtest/gtest.h>

#include "bed/nur/behaviour.h"
#include "bed/nur/passes.h"
#include "bed/nur/text/shader_text.h"
#include "lower/passes.h"
#include "nur/code/opcode_table.h"
#include "nur/views.h"

// From the middle level to machine forms, with no other pass between. The text is Compiler's.
inline std::string lowerToMachine(Compiler& compiler) {
    TZC_LOWERM2LDIVMOD_PASS_DATA data = {.allocatesRegisters = 1};  // begins as that of the other
    for (const tzc::Pass& pass : {TZC_PASS(TZC_LOWERM2L), TZC_PASS(TZC_LOWERM2LDIVMOD)}) {
        const std::string complaint = compiler.run(pass, 0, &data);
        if (!complaint.empty()) return complaint;
    }
    compiler.request.shader->level = NUR_LEVEL_LOW;
    return compiler.run(TZC_PASS(TZC_LL2MC));
}

inline std::vector<NUR_Inst*> instsOfMain(NUR_Shader* shader, uint32_t opcode) {
    std::vector<NUR_Inst*> found;
    for (NUR_Inst* inst : tzc::instsOf(shader->mainFunction)) {
        if (inst->opcode == opcode) found.push_back(inst);
    }
    return found;
}

// As "MOV ADD RET", without NOPs.
inline std::string opcodesOf(NUR_Shader* shader) {
    std::string text;
    for (NUR_Inst* inst : tzc::instsOf(shader->mainFunction)) {
        if (inst->opcode == NUR_OP_NOP) continue;
        text += (text.empty() ? "" : " ") + std::string(NUR_OpcodeNames[inst->opcode]);
    }
    return text;
}

inline ShaderPtr shaderWith(const std::string& declarations, const std::string& code,
                            const std::string& stage = "VK:fragment") {
    return readShader(stage + "\nlevel 4\n" + declarations + "\nfunction @main(void)() {\n" + code +
                      "\n}\n");
}
