// SPIR-V to the high level of NUR, one instruction after the other. Every result gets a variable.
// Pointers, images and samplers get none: they are known here, and only their uses become code.
#pragma once

#include <utility>
#include <variant>

#include "source_notes.h"
#include "spirv/module.h"
#include "to_nur/builder.h"

namespace frontend {

using spirv::Id;
using spirv::Instruction;
using spirv::Type;

// A number, a part of which may be known only when the shader runs.
struct Offset {
    uint32_t fixed = 0;
    Value variable;  // a uint
};

// Where a pointer leads.
struct Pointer {
    enum Space {
        Registers,  // variables, and the inputs and outputs of this invocation
        Vertices,   // those of all vertices of a patch or primitive
        Memory,     // blocks, and what a work group shares
        Resource,   // images and samplers
    };
    Space space = Registers;
    const Type* type = nullptr;
    // Null for a built-in or a block of inputs or outputs, until it is known what of it is used.
    const NUR_Symbol* symbol = nullptr;
    const Instruction* variable = nullptr;

    bool awaitsElement = false;  // the next index chooses the vertex, or one of an array of blocks
    Offset element;
    Offset offset;    // registers; of memory bytes; of resources elements
    Value component;  // of a vector in registers, whose type `vector` is
    const Type* vector = nullptr;
    spirv::MatrixLayout layout = {};
};

// What an instruction samples, reads or writes. A sampler that is bound apart comes with it.
struct Handle {
    Pointer resource;
    std::optional<Pointer> sampler;

    const Type& imageType() const {
        return resource.type->kind == spv::OpTypeSampledImage ? *resource.type->element
                                                              : *resource.type;
    }
};

struct Texel {
    Pointer image;
    Value coordinate;
};

using Meaning = std::variant<Value, Pointer, Handle, Texel>;

inline uint32_t precisionFor(bool isRelaxed) {
    return isRelaxed ? uint32_t{NUR_PRECISION_MEDIUM} : uint32_t{NUR_PRECISION_HIGH};
}

// The NUR_SYMFLAG_* and NUR_IOFLAG_* that say how an input or output is passed.
uint32_t interpolationFlags(const spirv::Decorations& decorations);

class Translator {
  public:
    Translator(const spirv::Module& module, Shader& shader)
        : module_(module),
          shader_(shader),
          code_(shader.nur.get()),
          notes_(module, shader.debugInfo.get()) {}
    void run(const PipelineState& state);

  private:
    // One translation of a function.
    struct Frame {
        std::unordered_map<Id, Meaning> meanings;
        std::unordered_map<Id, NUR_Label*> labels;
        Id block = 0;                             // that of the instruction at hand
        std::unordered_map<Id, NUR_Label*> ends;  // the last label in a block that has several
        std::vector<std::pair<NUR_Inst*, const Instruction*>> phis;
        Value result;
    };

    // ---- translator.cpp: ids and instructions
    void setModes(const PipelineState& state);
    void translate(const Instruction& in);
    void define(const Instruction& in, Meaning meaning) {
        frame_->meanings.insert_or_assign(in.result, std::move(meaning));
    }
    Meaning meaning(Id id);
    template <class Kind>
    Kind meaningAs(Id id) {
        const Meaning found = meaning(id);
        if (!std::holds_alternative<Kind>(found))
            spirv::notTranslated("a pointer, image or sampler that is used as a value");
        return std::get<Kind>(found);
    }
    Value value(Id id) { return meaningAs<Value>(id); }
    Pointer pointer(Id id) { return meaningAs<Pointer>(id); }
    uint32_t resultType(const Instruction& in) { return typeId(module_.type(in.type)); }
    uint32_t precisionOf(Id id) const { return precisionFor(module_.isRelaxed(id)); }

    // ---- values.cpp: types, constants and composites
    uint32_t typeId(const Type& type);
    uint32_t addStruct(const Type& type);
    std::optional<uint32_t> number(Id id) const;
    Value constant(const Instruction& in);
    Value partOf(const Value& whole, const Type& type, uint32_t index);
    void assign(const Value& dest, const Type& type, Id source);
    void assignZero(const Value& dest, const Type& type);
    Value selectParts(const Value& condition, const Value& yes, const Value& no, const Type& type);
    Value copyParts(const Value& value, const Type& from, const Type& to);
    Value extractComponent(const Value& vector, const Value& index);
    void insertComponent(const Value& vector, const Value& index, const Value& component);
    std::optional<Value> composite(const Instruction& in);

    // ---- interface.cpp: the variables outside the functions
    void declareVariables();
    void initialize(const Pointer& pointer, const Value& value);
    Pointer declareVarying(const Instruction& variable);
    Pointer declareResource(const Instruction& variable);
    void declareSharedMemory();
    void initializeSharedMemory();
    // The symbol of a whole variable, or of one member of its block.
    void noteVarying(const std::string& name, const Type& type, const NUR_Symbol* symbol);
    void noteBlock(const std::string& name, const Type& type, const NUR_Symbol* symbol);
    void captureOutputs();
    const NUR_Symbol* varyingSymbol(const Instruction& variable, std::optional<uint32_t> member);
    NUR_Symbol* builtIn(uint32_t which, bool isInput, uint32_t typeId, uint32_t flags);

    // ---- memory.cpp: pointers, and what reads and writes through them
    void advance(Offset& offset, const Value& index, uint32_t step);
    Value sumOf(const Offset& offset);
    Value indexed(const NUR_Symbol* symbol, const Offset& offset, uint32_t typeId);
    Pointer step(Pointer pointer, const Value& index);
    Pointer resolved(Pointer pointer);
    Value placeOf(const Pointer& pointer);
    Value load(const Pointer& pointer);
    void store(const Pointer& pointer, const Value& value);
    Value baseOf(const Pointer& pointer);
    bool goesByParts(const Pointer& pointer) const;
    Value atomic(const Instruction& in);
    bool accessMemory(const Instruction& in);

    // ---- flow.cpp: functions and jumps
    void noteFunction(const spirv::Function& function);
    uint16_t debugEntry() const {
        return static_cast<uint16_t>(code_.position.function->debugEntry);
    }
    NUR_Function* addFunction(Id id, const std::string& name, std::span<const Id> arguments);
    void translateBody(const spirv::Function& function);
    void waitForGroup();
    void call(const Instruction& in);
    NUR_Label* label(Id id);
    bool controlFlow(const Instruction& in);

    // ---- arithmetic.cpp
    std::optional<Value> arithmetic(const Instruction& in);
    Value signedModulo(const Instruction& in);
    Value extendedResult(const Instruction& in);
    Value extendedInstruction(const Instruction& in);
    Value bitCast(const Type& from, const Type& to, Value given);

    // ---- groups.cpp: subgroups and quads
    std::optional<Value> groupOperation(const Instruction& in);
    Value isSecondInQuad(uint32_t direction);
    Value neighbour(const Value& value, uint32_t direction);
    bool declareGroupMask(const Instruction& variable);

    // ---- images.cpp
    struct ImageOperands;
    uint32_t resourceTypeId(const Type& type, bool isSampled);
    uint32_t samplerTypeId(const Type& image, bool compares);
    Value samplerOf(const Handle& handle, bool compares);
    Value imageOf(const Pointer& image);
    Value coordinateOf(const Type& image, Value given, const Value& reference, bool projects);
    ImageOperands imageOperands(const Instruction& in, size_t first);
    Value sample(const Instruction& in);
    Value sampleOnce(uint32_t opcode, uint32_t typeId, const Value& sampler,
                     const Value& coordinate, const ImageOperands& operands);
    Value fetch(uint32_t typeId, const Handle& handle, Value place, const ImageOperands& operands);
    Value querySize(const Instruction& in);
    Value texelCoordinate(const Type& image, const Value& given);
    Value texelAddress(const Texel& texel);
    bool accessImage(const Instruction& in);

    const spirv::Module& module_;
    Shader& shader_;
    Builder code_;
    SourceNotes notes_;

    std::unordered_map<Id, uint32_t> typeIds_;
    std::unordered_map<Id, Pointer> globals_;
    std::map<std::pair<Id, uint32_t>, const NUR_Symbol*> varyings_;
    std::unordered_map<Id, NUR_Function*> functions_;  // those that serve every call
    Frame* frame_ = nullptr;
    uint32_t callDepth_ = 0;
    NUR_Inst* mainBody_ = nullptr;  // its first label
};

}  // namespace frontend
