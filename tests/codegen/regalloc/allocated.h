// A shader in text that has been given registers, and what a test asks of it.
#pragma once

#include <gmock/gmock.h>

#include "bed/nur/behaviour.h"
#include "bed/nur/passes.h"
#include "bed/nur/text/shader_text.h"
#include "codegen/passes.h"
#include "nur/code/opcode_table.h"
#include "nur/views.h"
#include "tzc/nur/symbol.h"

// Reads the text, has the compiler run TZC_RA on it and keeps the shader with the outcome. Nothing
// is asserted here: a test looks at `complaint` and `err` itself, since some expect a failure.
struct Allocated {
    explicit Allocated(std::string_view text, const std::string& options = "",
                       const TZC_HW_CONFIG& chip = useChip(),
                       const std::function<void(NUR_Shader*)>& adjust = nullptr)
        : shader(readShader(text)) {
        // Comes before the compiler is set up, so that it sees the changed shader.
        if (adjust) adjust(shader.get());
        Compiler compiler(shader.get(), chip, 0, options);
        complaint = compiler.run(TZC_PASS(TZC_RA));
        err = compiler.err;
    }

    // In the order of the functions and, within them, of the code, so that front() and back() mean
    // something. The pointers last as long as this object, which owns the shader.
    std::vector<const NUR_Inst*> all(uint32_t opcode) const {
        std::vector<const NUR_Inst*> found;
        for (NUR_Function* function : tzc::functionsOf(shader.get())) {
            for (const NUR_Inst* inst : tzc::instsOf(function)) {
                if (inst->opcode == opcode) found.push_back(inst);
            }
        }
        return found;
    }

    // "r2.y": where a variable's x lies.
    std::string placeOf(const char* name) const {
        // The name must exist, and a variable that got no register has no meaningful place.
        const NUR_Symbol* symbol = findSymbol(shader.get(), name);
        return "r" + std::to_string(symbol->hwRegister) + "." + "xyzw"[symbol->hwChannel];
    }

    // The main function, an instruction a line: "ADD r1.y r0.x 5". A source shows its first
    // channel.
    std::string code() const {
        std::string text;
        for (const NUR_Inst* inst : tzc::instsOf(shader->mainFunction)) {
            text += NUR_OpcodeNames[inst->opcode] + textOf(inst->dest);
            for (const NUR_Operand* source : tzc::sourcesOf(inst)) text += textOf(source);
            text += "\n";
        }
        return text;
    }

    static std::string textOf(const NUR_Operand* operand) {
        if (!operand) return "";
        if (operand->kind == NUR_OPND_IMMEDIATE) return " " + std::to_string(operand->immediate);
        // Without a register nothing is printed, so the code of a shader before allocation has
        // names of instructions and numbers alone.
        if (operand->kind != NUR_OPND_SYMBOL || !(operand->flags & NUR_OPNDFLAG_HAS_HW_REG))
            return "";
        // A destination's swizzle is a mask of channels, a source's has two bits for each. A
        // source that reads x gives 1; with the variable at channel 1 that is shifted to 2, which
        // is y.
        const uint32_t channels = operand->isDest ? operand->swizzle : 1u << (operand->swizzle & 3);
        return " r" + std::to_string(operand->hwRegister) + "." +
               NUR_Enable_GetName(channels << operand->hwChannel, 0);
    }

    ShaderPtr shader;
    std::string complaint;
    TZC_ERR err;
};
