// Random shaders through the lowering passes, on chips that take different patterns.
#include <gtest/gtest.h>

#include "bed/nur/behaviour.h"
#include "bed/nur/passes.h"
#include "bed/nur/random/shader.h"
#include "bed/seeds.h"
#include "lower/passes.h"
#include "nur/code/opcode_table.h"
#include "nur/views.h"

using namespace tzc;

namespace {

// Returns the first opcode that the machine level does not have, or an empty string, so the result
// can be passed on as a complaint.
std::string opcodeWithoutMachineForm(NUR_Shader* shader) {
    for (NUR_Function* function : functionsOf(shader)) {
        for (NUR_Inst* inst : instsOf(function)) {
            if (!opcodeInfo(inst->opcode).inMachineLevel) return NUR_OpcodeNames[inst->opcode];
        }
    }
    return "";
}

std::string lowerWithSameBehaviour(NUR_Shader* shader, const TZC_HW_CONFIG& chip) {
    // Must be taken before the first pass, as the passes change the shader in place. The check
    // below compares against it.
    const Behaviour before = behaviourOf(shader);
    Compiler compiler(shader, chip);
    compiler.alsoCheck = [&](NUR_Shader* after) { return difference(before, after); };
    uint32_t allocatesRegisters = 1;
    std::string complaint = compiler.run(TZC_PASS(TZC_LOWERM2L), 0, &allocatesRegisters);
    if (complaint.empty()) {
        complaint = compiler.run(TZC_PASS(TZC_LOWERM2LDIVMOD), 0, &allocatesRegisters);
    }
    // The final pass starts from a shader marked as low level, so the mark is set between the two
    // lowering passes and that one.
    shader->level = NUR_LEVEL_LOW;
    if (complaint.empty()) complaint = compiler.run(TZC_PASS(TZC_LL2MC));
    return complaint.empty() ? opcodeWithoutMachineForm(shader) : complaint;
}

TEST(Lowering, RandomShadersKeepTheirMeaningDownToMachineForms) {
    const std::vector<std::string> chips = chipNames();
    for (uint32_t seed : seeds(60)) {
        // Neighbouring seeds take neighbouring chips, and the remainder wraps around the list.
        // Every fourth seed also allows kills in the shader.
        const std::string& name = chips[seed % chips.size()];
        const TZC_HW_CONFIG chip = useChip(name);
        const ShaderPtr shader = makeRandomShader(seed, {.level = 4, .kills = seed % 4 == 0});
        ASSERT_EQ(lowerWithSameBehaviour(shader.get(), chip), "") << seed << " on " << name;
    }
}

}  // namespace
