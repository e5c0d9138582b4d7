// The values of a shader that runs: registers, symbols without registers, uniforms and memory.
#pragma once

#include <array>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "bed/nur/eval/eval.h"
#include "bed/texture.h"

// Thrown by whatever cannot go on.
struct EvalError {
    std::string what;
};

using EvalRegister = std::array<EvalWord, 4>;

// packHalf2x16 and unpackHalf2x16
EvalRegister evalPackedHalves(const EvalRegister& value);
EvalRegister evalUnpackedHalves(EvalWord word);

// One component, as EvalFormat holds it.
struct EvalNumber {
    uint64_t bits = 0;
    bool isDefined = false;
};

std::string evalElementName(const std::string& name, uint32_t index);
std::string evalVertexName(const std::string& name, uint32_t vertex);
// Without its array levels.
const NUR_Type* evalInnermostType(const NUR_Shader* shader, uint32_t typeId);
// A small value of the scalar type: small numbers meet each other and the constants of a shader
// more often, and sums of floats stay exact.
uint32_t evalSeededValue(const std::string& name, uint32_t index, uint32_t seed, uint32_t typeId);
// The parts of a symbol that are no struct and hold none: what remains when structs are taken
// apart.
struct EvalLeaf {
    std::string name;
    uint32_t typeId, first, count;  // registers in the symbol
};
std::vector<EvalLeaf> evalLeavesOf(const NUR_Symbol* symbol);
// The id of a work item by the name of its built-in; the same for all that the input leaves open.
std::optional<std::array<uint32_t, 3>> evalWorkItemId(const NUR_Shader* shader,
                                                      const EvalInput& input,
                                                      const std::string& name);
// The variable that a register belongs to; any other symbol itself.
const NUR_Symbol* evalVariableOf(const NUR_Symbol* symbol);
// Of a texture, sampler or image: all variables that share a binding have one name for it.
std::string evalResourceName(const NUR_Shader* shader, int32_t set, int32_t binding);
// Of one element, where any of the variables is an array.
std::string evalDescriptorName(const NUR_Shader* shader, int32_t set, int32_t binding,
                               uint32_t element);
// The texture behind an element of a sampler, or of an image and a sampler that are joined.
Texture evalTextureOf(const NUR_Symbol* sampler, uint32_t element);

// What the shader's memory holds. Each block has addresses of its own, with gaps between them, so
// that an access outside is found.
class EvalMemory {
  public:
    EvalMemory(NUR_Shader* shader, const EvalInput& input) : shader_(shader), input_(input) {}
    // The stages of a program share their blocks.
    void useShader(NUR_Shader* shader) { shader_ = shader; }

    struct Block {
        uint32_t address;
        std::vector<EvalWord> words;
    };
    // By the name that EvalInput gives it. Blocks that share a binding are one, under the name that
    // comes first in the alphabet.
    const Block& block(const std::string& name);
    // The address and size of the block, or of an element of an array of blocks.
    struct Range {
        uint32_t address, bytes;
    };
    Range rangeOf(const NUR_Symbol* symbol, uint32_t element);
    // One that the compiler has made for uniforms; its words are written by whoever knows them.
    const Block& room(const std::string& name, uint32_t bytes);
    const Block& image(const std::string& name, uint32_t typeId);
    // The other half of the texels of the image at the address.
    const Block& extraLayer(uint32_t address, uint32_t typeId);
    // The memory behind register allocation, which is nobody's result.
    const Block& spilledRegisters();
    // Where an access to the memory of the work group leads.
    uint32_t localAddress(uint32_t address);
    EvalWord& wordAt(uint32_t address);
    // Always, but with robust access.
    bool mayTouch(uint32_t address, uint32_t bytes) const;
    EvalNumber read(uint32_t address, uint32_t bytes);
    void write(uint32_t address, uint32_t bytes, EvalNumber value, bool isFloat);

    EvalValues contents() const;
    const EvalValues& contentsAtStart() const { return atStart_; }
    const std::map<std::string, Block>& blocks() const { return blocks_; }
    // Whether the block is the memory of the work group.
    bool isShared(const Block& block) const { return &block == shared_; }
    // The next work group finds nothing there.
    void forgetShared() {
        if (shared_) shared_->words.assign(shared_->words.size(), {});
    }

    // The outputs of a patch, by variable and vertex.
    std::map<std::pair<const NUR_Symbol*, uint32_t>, std::vector<EvalRegister>> patch;

  private:
    const Block& add(const std::string& name, Block made);
    const NUR_Symbol* symbolOf(const std::string& name) const;
    const std::string& sharedName(const std::string& name);
    const Block& pushed(const NUR_Symbol* block);
    void fill(const std::string& name, const NUR_Symbol* field, uint32_t typeId, uint32_t offset,
              uint32_t layoutFlags, std::vector<EvalWord>& words);

    NUR_Shader* shader_;
    const EvalInput& input_;
    std::map<std::string, Block> blocks_;
    EvalValues atStart_;
    std::map<uint32_t, Block*> byAddress_;
    Block* shared_ = nullptr;
    std::set<const NUR_Symbol*> knownViews_;  // of the push constants
    std::map<std::pair<NUR_Shader*, std::string>, std::string> sharedNames_;
};

class EvalState {
  public:
    EvalState(NUR_Shader* shader, const EvalInput& input, EvalMemory& sharedMemory)
        : memory(sharedMemory), shader_(shader), input_(input) {}
    // Gives the inputs their values.
    void start();

    using Registers = std::vector<EvalRegister>;
    // What a driver would put into an input or a uniform.
    Registers initialValue(const NUR_Symbol* symbol, std::optional<uint32_t> vertex = {});

    // A register of a symbol, counted from the symbol's first. A value may go on for `part`
    // registers behind it.
    EvalRegister& registerOf(const NUR_Symbol* symbol, uint32_t offset, uint32_t part = 0);
    // The same for a symbol that each vertex of a patch or primitive has.
    EvalRegister& vertexRegister(const NUR_Symbol* symbol, uint32_t vertex, uint32_t offset);
    EvalRegister& hardwareRegister(uint32_t number);

    EvalValues outputs();
    // An emitted vertex takes its outputs with it.
    void forgetOutputs();

    EvalMemory& memory;

  private:
    // A register of an input or output, which after register allocation is a hardware register.
    EvalRegister readInterface(const NUR_Symbol* variable, uint32_t offset);
    void writeInterface(const NUR_Symbol* variable, uint32_t offset, const EvalRegister& value);
    bool hasVirRegs(const NUR_Symbol* variable) const;
    Registers& ownRegisters(const NUR_Symbol* symbol);
    std::optional<EvalRegister> suppliedValue(const NUR_Symbol* symbol, const std::string& name);
    Registers imageDescriptors(const std::string& name, const NUR_Symbol* symbol);
    Registers constantValue(const NUR_Symbol* symbol) const;
    Registers blockAddresses(const std::string& uniformName, const NUR_Symbol* symbol);
    const EvalMemory::Block& movedUniforms(const NUR_Symbol* block);
    void fill(const std::string& name, uint32_t typeId, EvalRegister* registers) const;
    void collect(const std::string& name, const NUR_Symbol* symbol, uint32_t typeId, uint32_t first,
                 std::optional<uint32_t> vertex, EvalValues& values);

    NUR_Shader* shader_;
    const EvalInput& input_;
    std::unordered_map<uint32_t, EvalRegister> virRegs_;
    std::unordered_map<const NUR_Symbol*, Registers> own_;
    std::unordered_map<uint32_t, EvalRegister> hardware_;
    std::map<std::pair<const NUR_Symbol*, uint32_t>, Registers> vertexInputs_;
};

// How far behind the start of all push constants a block of them begins, or what its address
// uniform points at; 0 for every other.
uint32_t evalPushedOffset(const NUR_Symbol* symbol);

// The value of a sampler in a register: that of the first element, and one more for each further.
inline constexpr uint32_t kEvalSamplerStep = 256;

// The words of a constant as registers.
std::vector<EvalRegister> evalConstant(const NUR_Const* constant);
