// What an application binds for one run, and how a driver hands it to compiled stages. The values
// are those that the evaluator gives the same names.
#pragma once

#include <functional>

#include "bed/machine/machine.h"
#include "bed/nur/eval/state.h"
#include "tzc/compile.h"
#include "tzc/profile.h"

// The descriptor bindings and push constants that a shader declares.
struct DeclaredLayout {
    std::vector<TZC_PROG_VK_BINDING> bindings;
    std::vector<TZC_PUSH_CONST_RANGE> pushConstants;
};
// Nothing for a shader that no layout can serve: one of another client than Vulkan, or with
// uniforms outside of blocks.
std::optional<DeclaredLayout> layoutOf(const NUR_Shader* shader);

bool isLive(const NUR_Symbol* inputOrOutput);

class Resources {
  public:
    explicit Resources(const EvalInput& input) : input_(input), memory_(nullptr, input_) {}

    // Of an input or a uniform; throws an EvalError when there is no such value.
    std::vector<EvalRegister> valueOf(const NUR_Symbol* symbol);

    using Locate = std::function<const TZC_CONST_HW_LOCATION*(const NUR_Symbol* uniform)>;
    using Write = std::function<void(uint32_t reg, uint32_t channel, uint32_t bits)>;
    // Every uniform in constant registers but the literals. It lies where `locate` says, or
    // nowhere, and without that where the stage's profile does.
    void writeUniforms(NUR_Shader* compiled, const TZC_SHADER_EXECUTABLE_PROFILE& sep,
                       const Write& write, const Locate& locate = nullptr);
    static std::map<uint32_t, Texture> texturesOf(const NUR_Shader* compiled);

    // Puts the blocks behind all addresses that were handed out into the memory of a machine, that
    // of a work group for as many as run at a time.
    void upload(McMemory& memory, uint32_t groupCount = 1) const;
    const EvalMemory& memory() const { return memory_; }
    // What `expected` speaks of, as it is now.
    EvalValues download(const McMemory& memory, const EvalValues& expected) const;

  private:
    EvalInput input_;
    EvalMemory memory_;
};

// Blocks that are no result of a shader: those of the work group, and the compiler's own.
void dropScratchMemory(EvalValues& memory);

std::string disassemble(const TZC_SHADER_EXECUTABLE_PROFILE& sep, const ztHW_CAPS& caps);
