// The SPIR-V of OpenCL C to a legacy shader.
//
// Integers have no sign there: values are unsigned, and an operation reads them as it needs. A
// pointer is a byte address, whatever it points into. Functions do not recur, so each variable
// whose address is taken has one place in the private memory of the work item.
#pragma once

#include <set>

#include "opencl/code.h"
#include "source_notes.h"
#include "spirv/module.h"

namespace frontend::opencl {

using spirv::Id;
using spirv::Instruction;
using spirv::notTranslated;
using spirv::Type;

class Translator {
  public:
    // An object keeps what others can use, and declares what it uses of them.
    Translator(const spirv::Module& module, ztSHADER* shader, bool isObject);
    void run();

  private:
    // All kernels of a program, and all programs that are merged, have these temps in common.
    enum SharedTemp {
        kPrivateBase = 1,
        kLocalBase = 2,
        kGroupNumber = 3,
        kConstantBase = 4,
        kFirstScratch = 5,
        kSharedTempCount = 8
    };

    // Loads take the offset as it is, so it is added only for whoever needs the sum.
    struct Address {
        Value base;
        uint32_t offset = 0;

        Address operator+(uint32_t bytes) const { return {base, offset + bytes}; }
    };
    struct Comparison {
        uint32_t condition;
        Value a, b;
    };
    struct Routine {
        ztFUNCTION* function;
        std::vector<Value> parameters;
        Value result;
    };
    // A variable of the source that a debugger can find, or a part of a structure or array.
    struct Local {
        Value temps;   // none for an image or sampler
        Value copy;    // what it is since it was last written
        Value always;  // the uniform that it never differs from
    };
    // One translation of a function's code.
    struct Frame {
        Value result;
        std::optional<uint32_t> end;   // the label that stands for RET in inlined code
        std::map<Id, Value> uniforms;  // what the parameters of a kernel have
        std::map<Id, Value> values;
        std::map<Id, Address> addresses;
        std::map<Id, Comparison> comparisons;  // those that only a branch reads
        std::map<Id, Value> incoming;          // of each phi
        // By variable and slot, and the pointers to them.
        using LocalKey = std::pair<Id, uint32_t>;
        std::map<LocalKey, Local> locals;
        std::map<Id, LocalKey> toLocals;
        uint16_t debugEntry = TZC_DI_NONE;
        std::map<Id, std::span<const Instruction>> blocks;
        std::map<Id, uint32_t> labels;
        std::map<uint32_t, uint32_t> mentions;
        Id block = 0, nextBlock = 0;
    };

    // ---- program.cpp: kernels, functions and what they have in common
    void addKernel(const spirv::Module::Kernel& kernel);
    ztUNIFORM* addUniformArgument(const Instruction& parameter, const std::string& typeName);
    void findOwnMemory(bool hasLocalArguments);
    Value numberOf(const Value& id, const Value& counts, const Value& outer = {});
    void addCallees(Id function);
    void addFunction(Id id);
    bool isForeign(Id function) const;
    bool isExported(Id id) const;
    bool isNamed(const Type& parameter) const;
    Value addArgument(ztFUNCTION* function, const Type& type, uint32_t qualifier);
    Value addArgument(ztFUNCTION* function, uint32_t format, uint32_t count, uint32_t qualifier);
    bool isInlined(Id function) const;
    Value call(const Routine& routine, std::span<const Value> arguments);
    Value callLibrary(const std::string& name, uint32_t format, std::span<const Value> arguments);
    Value uniform(const char* name, uint32_t kind, uint32_t count = 1);
    Value builtIn(uint32_t which);

    // ---- flow.cpp: the code of a function
    void translateCode(Id function, std::span<const Value> arguments, Frame frame,
                       ztFUNCTION* record = nullptr);
    void enterFirstLine(const spirv::Function& function);
    void orderBlocks(Id block, std::vector<Id>& order);
    void translate(const Instruction& in);
    void feedPhis(const Instruction& branch);
    void branch(const Instruction& in);
    void goTo(Id block);
    Value callFunction(const Instruction& in);
    Value value(Id id);
    Value number(Id id) { return code_.widened(value(id)); }
    Value constantValue(const Instruction& in);
    std::vector<Value> values(std::span<const uint32_t> ids);
    uint32_t formatOf(const Type& type) const;
    uint32_t formatOf(const Instruction& in) const { return formatOf(module_.type(in.type)); }
    uint32_t countOf(const Instruction& in) const { return module_.type(in.type).count; }

    // ---- variables.cpp: for a debugger
    void findLocals(const spirv::Function& function);
    void findPart(const Instruction& chain);
    Local* localAt(Id pointer);
    void declareLocal(Id variable);
    Value loadLocal(Local& local);
    void storeLocal(Local& local, const Value& data);
    void forgetCopies();

    // Each of these gives nothing for an instruction that is not of its kind.
    // ---- arithmetic.cpp
    std::optional<Value> compute(const Instruction& in);
    std::optional<Value> compare(const Instruction& in);
    std::optional<Value> classify(const Instruction& in);
    std::optional<Value> convert(const Instruction& in);
    std::optional<Value> moveLanes(const Instruction& in);
    Value bitCast(uint32_t format, Value from);
    Value pick(const Value& vector, const Value& index);
    Value dot(const Value& a, const Value& b);

    // ---- functions.cpp: the set OpenCL.std
    Value standardFunction(const Instruction& in);
    Value withoutWhole(const Instruction& in);
    Value withSecondResult(const Instruction& in);
    Value integerFunction(uint32_t which, const std::vector<Value>& arguments);
    Value floatFunction(uint32_t which, const std::vector<Value>& arguments);
    Value multiplyAndAddSaturated(const Value& a, const Value& b, const Value& c);

    // ---- memory.cpp
    std::optional<Value> accessMemory(const Instruction& in);
    std::optional<Value> accessVectors(const Instruction& in);
    std::optional<Value> atomic(const Instruction& in);
    Address address(Id pointer);
    Address addressOfVariable(const Instruction& variable);
    void declareConstant(const Instruction& variable, uint32_t offset);
    Address newPrivate(const Type& type);
    Address indexed(Address from, const Value& index, uint32_t stride);
    Value sumOf(const Address& address);
    void writeConstant(Id id, uint32_t offset);
    Value load(const Address& from, uint32_t format, uint32_t count);
    void store(const Address& to, const Value& data);
    void copyMemory(const Address& to, const Address& from, uint32_t size, uint32_t alignment);

    // ---- images.cpp: and the other instructions that the libraries' text may name
    std::optional<Value> accessImage(const Instruction& in);
    Value readImage(const Instruction& in, const Type& type, const Value& image,
                    const Value& sampler);
    void useDescriptors();
    void findSignedTexels();
    Value withSign(const Value& texel, Id id) const;
    Value queryImage(Id image, const std::string& what);
    Value assemble(const std::string& name, uint32_t format, const std::vector<Value>& arguments);

    const spirv::Module& module_;
    ztSHADER* shader_;
    const bool isObject_;
    Code code_;
    SourceNotes notes_;
    Frame* frame_ = nullptr;
    ztKERNEL_FUNCTION* kernel_ = nullptr;  // the open one
    std::map<Id, const Instruction*> variables_;
    std::map<Id, std::optional<Routine>> functions_;  // empty while its callees are added
    std::map<std::string, Routine> libraryFunctions_;
    std::map<Id, uint32_t> constantOffsets_, localOffsets_;
    std::set<Id> signedTexels_;
    std::vector<uint8_t> constantMemory_;
    uint32_t privateSize_ = 0, localSize_ = 0;
};

// The blocks that the last instruction of a block may lead to.
std::vector<Id> successorsOf(const spirv::Module& module, const Instruction& last);
// Its ztSHADER_TYPE_ID.
uint32_t imageTypeOf(const Type& image);
// The ztSL_ROUNDING of an spv::FPRoundingMode.
uint32_t roundingOf(uint32_t mode);

}  // namespace frontend::opencl
