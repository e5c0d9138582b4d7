// What a front end tells a debugger: functions, scopes, variables, their types and their places.
#pragma once

#include <unordered_map>
#include <unordered_set>

#include "spirv/module.h"

namespace frontend {

// A register for each slot of a variable's type. Those of a uniform are the numbers that its parts
// have among all uniforms.
struct NotedSlots {
    std::span<const uint32_t> numbers;
    bool areUniforms = false;
};

class SourceNotes {
  public:
    // Does nothing without a context.
    SourceNotes(const spirv::Module& module, TZC_DI_CONTEXT* info) : module_(module), info_(info) {}

    explicit operator bool() const { return info_; }
    // Moves to the line of the instruction. The parts of a `for` lie in one line, as several calls
    // may, and glslang knows no columns, so these are numbered.
    void enter(const spirv::Instruction& in);
    uint32_t line = 0, column = 0;
    bool isBehindCall = false;  // whether another column begins

    // Gives its entry. Variables of the same name are told apart by the lines that use them: each
    // gets a block there.
    uint16_t addFunction(const spirv::Function& function);
    // A local one; its registers are in a row.
    void addVariable(uint32_t tag, spirv::Id id, uint16_t function, const spirv::Type& type,
                     uint32_t firstRegister, bool isUniform = false);
    void addGlobal(const std::string& name, const spirv::Type& type, uint32_t firstRegister);
    // The same for one whose parts need not lie in a row.
    void addGlobal(const std::string& name, const spirv::Type& type, const NotedSlots& slots);
    // Its members lie in memory, and the compiler knows the address: that of this element of the
    // block with this index. An array has one for each of its elements.
    struct BlockPlace {
        uint16_t index, element;
    };
    void addBlock(const std::string& name, const spirv::Type& type, bool isUniform,
                  std::span<const BlockPlace> places);

  private:
    void addMember(uint16_t block, std::string name, const Member& member, bool isUniform,
                   const BlockPlace& where);
    void addPlaces(uint16_t entry, const spirv::Type& type, uint32_t firstSlot,
                   const NotedSlots& slots);

    const spirv::Module& module_;
    TZC_DI_CONTEXT* info_;
    std::unordered_map<const spirv::Function*, uint16_t> functions_;
    std::unordered_map<spirv::Id, uint16_t> scopes_;  // of the variables that have a block
    // What glslang copies arguments to, all with the name "param"; no variables of the source.
    std::unordered_set<spirv::Id> arguments_;
    std::unordered_map<uint32_t, uint32_t> visits_;  // of each line
};

}  // namespace frontend
