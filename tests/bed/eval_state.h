// The values of a shader that runs: registers, symbols without registers, uniforms and memory.
#pragma once

#include <array>
#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "bed/eval.h"

// Thrown by whatever cannot go on.
struct EvalError {
    std::string what;
};

using EvalRegister = std::array<EvalWord, 4>;

std::string evalElementName(const std::string& name, uint32_t index);
// Without its array levels.
const NUR_Type* evalInnermostType(const NUR_Shader* shader, uint32_t typeId);
// A small value of the scalar type: small numbers meet each other and the constants of a shader
// more often, and sums of floats stay exact.
uint32_t evalSeededValue(const std::string& name, uint32_t index, uint32_t seed, uint32_t typeId);

// What the shader's memory holds. Each block has addresses of its own, with gaps between them, so
// that an access outside is found.
class EvalMemory {
  public:
    EvalMemory(NUR_Shader* shader, const EvalInput& input) : shader_(shader), input_(input) {}

    struct Block {
        uint32_t address;
        std::vector<EvalWord> words;
    };
    // By the name that EvalInput gives it.
    const Block& block(const std::string& name);
    // Of the block, or of an element of an array of blocks.
    const Block& blockOf(const NUR_Symbol* symbol, uint32_t element);
    // The memory behind register allocation, which is nobody's result.
    const Block& spilledRegisters();
    EvalWord& wordAt(uint32_t address);

    EvalValues contents() const;

  private:
    const Block& add(const std::string& name, Block made);
    void fill(const std::string& name, const NUR_Symbol* field, uint32_t typeId, uint32_t offset,
              uint32_t layoutFlags, std::vector<EvalWord>& words);

    NUR_Shader* shader_;
    const EvalInput& input_;
    std::map<std::string, Block> blocks_;
    std::map<uint32_t, Block*> byAddress_;
};

class EvalState {
  public:
    EvalState(NUR_Shader* shader, const EvalInput& input, EvalMemory& sharedMemory)
        : memory(sharedMemory), shader_(shader), input_(input) {}
    // Gives the inputs their values.
    void start();

    // A register of a symbol, counted from the symbol's first.
    EvalRegister& registerOf(const NUR_Symbol* symbol, uint32_t offset);
    EvalRegister& hardwareRegister(uint32_t number);

    EvalValues outputs();
    // An emitted vertex takes its outputs with it.
    void forgetOutputs();

    EvalMemory& memory;

  private:
    using Registers = std::vector<EvalRegister>;

    // A register of an input or output, which after register allocation is a hardware register.
    EvalRegister readInterface(const NUR_Symbol* variable, uint32_t offset);
    void writeInterface(const NUR_Symbol* variable, uint32_t offset, const EvalRegister& value);
    bool hasVirRegs(const NUR_Symbol* variable) const;
    Registers& ownRegisters(const NUR_Symbol* symbol);
    Registers initialValue(const NUR_Symbol* symbol);
    Registers constantValue(const NUR_Symbol* symbol) const;
    Registers blockAddresses(const std::string& uniformName, const NUR_Symbol* symbol);
    void fill(const std::string& name, uint32_t typeId, EvalRegister* registers) const;
    void collect(const std::string& name, const NUR_Symbol* symbol, uint32_t typeId, uint32_t first,
                 EvalValues& values);

    NUR_Shader* shader_;
    const EvalInput& input_;
    std::unordered_map<uint32_t, EvalRegister> virRegs_;
    std::unordered_map<const NUR_Symbol*, Registers> own_;
    std::unordered_map<uint32_t, EvalRegister> hardware_;
};

// The words of a constant as registers.
std::vector<EvalRegister> evalConstant(const NUR_Const* constant);
