// SPIR-V to ztSL, one instruction after the other. Every result gets new temps and never changes,
// so a part of one is the same registers again. Pointers get none: they are known here, and only
// their uses become code.
//
// Temps are static, and those of a function lie in a row. So the variables outside the functions
// come first, then each function behind all that it calls, and main last.
#pragma once

#include <utility>
#include <variant>

#include "source_notes.h"
#include "spirv/module.h"
#include "to_legacy/builder.h"

namespace frontend::legacy {

using spirv::Id;
using spirv::Instruction;
using spirv::Type;

// ---- types.cpp

// Of a number, or of the numbers in a vector or matrix.
uint32_t formatOf(const Type& type);
// Whether they have 8 or 16 bits.
bool isNarrow(const Type& type);
uint32_t memoryFormatOf(const Type& type);
// The format and the components of each of its `slots` registers.
Value shapesOf(const Type& type);
// The ztTYPE_* of what is no array or struct.
uint32_t typeIdOf(const Type& type);
// What a variable, value or function is declared with. A bool has no use for a high one.
uint32_t precisionOf(const Type& type, bool isRelaxed);
// Of all dimensions together; 1 for what is no array.
uint32_t elementCountOf(const Type& type);
// As GLSL has it, of a scalar, vector or matrix.
std::string glslNameOf(const Type& type);
// A scalar or vector, which the module need not have.
const Type& integerType(uint32_t count, bool isSigned = true);
// Of a sampled image; an image is its own.
const Type& imageOf(const Type& type);
// A field, element, column or component.
Value partOf(const Value& whole, const Type& type, uint32_t index);

// A number, a part of which may be known only when the shader runs.
struct Offset {
    uint32_t fixed = 0;
    Operand variable = {};  // an int temp
};

// Where a pointer leads.
struct Pointer {
    enum Space {
        Registers,  // variables, uniforms, and the inputs and outputs of this invocation
        Vertices,   // those of all vertices of a patch or primitive
        Memory,
    };
    Space space = Registers;
    const Type* type = nullptr;
    // Those of the whole variable, a record of which may be missing. Of memory the address, or that
    // of each block in an array.
    std::shared_ptr<const Value> registers;

    bool neverChanges = false;   // though it lies in temps
    bool awaitsElement = false;  // the next index chooses the vertex, or one of an array of blocks
    Operand vertex = {};
    Offset offset = {};       // `fixed` counts in `registers`; of memory both are bytes
    uint32_t structsEnd = 0;  // of the registers of all structs that an index chooses from
    Operand component = {};   // of a vector in registers, whose type `vector` is
    const Type* vector = nullptr;
    spirv::MatrixLayout layout = {};

    static Pointer to(Space space, const Type& type, Value registers) {
        return {space, &type, std::make_shared<const Value>(std::move(registers))};
    }
};

struct Texel {
    Id image;  // a pointer
    Id coordinate;
};

// An image or sampler is a Value too: the uniform, or what a parameter holds of it.
using Meaning = std::variant<Value, Pointer, Texel>;

class Emitter {
  public:
    Emitter(const spirv::Module& module, ztSHADER* shader, const GlslModule& source)
        : module_(module),
          code_(shader),
          source_(source),
          notes_(module, ztSHADER_GetDebugInfo(shader)) {}

    // One of these two is the whole work.
    void emitStage(Stage stage);
    void emitLibrary();

  private:
    // One translation of a function.
    struct Frame {
        std::unordered_map<Id, Meaning> meanings;
        std::unordered_map<Id, uint32_t> labels;
        // What a block hands to the phis behind it: their temps, and the value.
        std::unordered_map<Id, std::vector<std::pair<Value, Id>>> handedOn;
        std::unordered_map<Id, Value> phis;
        std::unordered_map<Id, Code> comparisons;  // of scalars, which a jump can make itself
        Id block = 0, nextBlock = 0;
        Value result;
        uint32_t end = 0;  // the label that a return jumps to; 0 where it is a RET
        uint16_t debugEntry = TZC_DI_NONE;
    };
    // A function of the shader, or of the built-in library.
    struct Routine {
        struct Parameter {
            Value temps;
            ztARGUMENT_QUALIFIER direction;
        };
        ztFUNCTION* record = nullptr;
        std::vector<Parameter> parameters;  // the result is the last
    };

    // ---- emitter.cpp: ids and instructions
    void moveToLineOf(const Instruction& in);
    void translate(const Instruction& in);
    // Of its result. What only moves constants has none: it follows from where it goes.
    uint32_t precisionOfResult(const Instruction& in) const;
    Meaning meaning(Id id);
    void define(const Instruction& in, Meaning meaning);
    template <class Kind>
    Kind meaningAs(Id id) {
        Meaning found = meaning(id);
        if (!std::holds_alternative<Kind>(found)) spirv::notTranslated("a pointer that is a value");
        return std::get<Kind>(std::move(found));
    }
    // In the format of its type.
    Value value(Id id) { return meaningAs<Value>(id); }
    Pointer pointer(Id id) { return meaningAs<Pointer>(id); }
    // Of what has one register.
    Operand operand(Id id) { return value(id).at(0); }
    const Type& resultType(const Instruction& in) { return module_.type(in.type); }

    // ---- values.cpp: constants and composites
    Value constant(const Instruction& in);
    // With variables on them, so that an index may run through them.
    Value declareTemps(const std::string& name, const Type& type, bool isRelaxed, uint32_t category,
                       std::vector<int16_t>* variables = nullptr);
    Operand vectorOf(const Value& parts);
    Operand extractComponent(const Operand& vector, const Operand& index);
    Operand insertComponent(const Operand& vector, const Operand& index, const Operand& component);
    std::optional<Value> composite(const Instruction& in);

    // ---- varyings.cpp: inputs and outputs
    struct Varying;
    Pointer declareVarying(const Instruction& variable);
    void addVarying(const Varying& varying, const Type& type, Value& registers);
    Value addVaryingRecord(const Varying& varying, uint32_t typeId, uint32_t length);
    Value addBuiltIn(Varying varying, const Type& type);
    Operand addLocalIndex();
    Operand addFragCoord();
    bool usesMember(const Instruction& variable, uint32_t member) const;
    // For a debugger, which knows temps alone: an input is read from a copy then.
    void noteVariable(const Instruction& variable, Pointer& place);
    Pointer copyOfInput(const Instruction& variable, const Pointer& input);

    // ---- uniforms.cpp: all other variables outside the functions
    struct Link;
    void declareVariable(const Instruction& variable);
    void declareVariables();
    void initializeVariables();
    Pointer declareUniform(const Instruction& variable);
    Pointer declareBlocks(const Instruction& variable);
    Pointer declareShared(const Instruction& variable);
    int16_t addMember(const std::string& name, const Type& type, Link link, Value& registers);
    void addUniform(const std::string& name, const Type& type, bool isRelaxed, Value& registers);

    // ---- memory.cpp: pointers, and what reads and writes through them
    void advance(Offset& offset, const Operand& index, uint32_t step);
    Operand sumOf(const Offset& offset);
    Pointer step(Pointer pointer, const Operand& index);
    Operand addressOf(const Pointer& pointer);
    Operand chosenSampler(const Pointer& pointer, uint32_t first);
    Value placeOf(const Pointer& pointer);
    Value load(const Pointer& pointer);
    Value loadedAs(const Type& type, const Pointer& pointer);
    void store(const Pointer& pointer, const Value& value);
    Operand atomic(const Instruction& in);
    bool accessMemory(const Instruction& in);

    // ---- flow.cpp: functions and jumps
    // Whether each call gets a copy of the body, since no temp can hold one of its parameters.
    bool isExpanded(Id function);
    // Writes those that it reaches and that are not there.
    void emitCallees(Id function, uint32_t depth = 0);
    void emitFunction(Id function);
    // All that main does not reach.
    void emitOtherFunctions();
    Routine::Parameter addParameter(ztFUNCTION* record, const std::string& name, const Type& type,
                                    bool isRelaxed, ztARGUMENT_QUALIFIER direction);
    void endDeclaration(ztFUNCTION* record);
    void translateBody(const spirv::Function& function, Frame& frame);
    // Here and now, with what the parameters mean. Gives the result.
    Value expand(Id function, std::span<const Meaning> arguments);
    // Of a parameter that only goes out, the meaning is a pointer or is missing. Gives the result.
    Value call(const Routine& routine, std::span<const Meaning> arguments);
    struct LibraryArgument {
        const Type* type;
        Meaning meaning;  // a pointer for one that goes out
    };
    LibraryArgument argument(Id id);
    Value callLibrary(const std::string& name, ztFUNCTION_KIND kind,
                      std::span<const LibraryArgument> arguments, const Type* result);
    uint32_t label(Id block);
    void leaveBlock();
    void jumpTo(Id block);
    void branch(const Instruction& in);
    void leaveFunction();
    bool controlFlow(const Instruction& in);

    // ---- arithmetic.cpp
    Operand elementwise(const Instruction& in, const Operand& first, const Operand& second);
    Operand matrixTimesVector(const Value& matrix, const Operand& vector);
    Operand signedModulo(const Instruction& in, const Operand& a, const Operand& b);
    Value extendedResult(const Instruction& in);
    Operand countedBits(const Operand& x);
    Operand bitField(const Instruction& in);
    std::optional<Value> arithmetic(const Instruction& in);

    // ---- groups.cpp: subgroups and quads
    std::optional<Value> groupOperation(const Instruction& in);
    std::optional<Value> groupBuiltIn(uint32_t which);
    Operand quadOperation(const Instruction& in);
    Operand isSecondInQuad(uint32_t direction);
    Operand neighbour(const Operand& value, uint32_t direction);

    // ---- narrow.cpp: numbers of 8 and 16 bits
    Operand cutInteger(const Operand& value, uint32_t width, bool isSigned);
    Operand toHalf(const Operand& value);
    void cut(std::span<Operand> value, const Type& type);
    // For an operation that reads integers with this sign, whatever their type says.
    Value valueAs(Id id, bool isSigned);
    Operand bitsOf(const Operand& component, const Type& type);
    Operand withBits(const Operand& bits, const Type& type);
    Operand bitCast(const Instruction& in);

    // ---- functions.cpp: the built-in functions of GLSL
    std::optional<Value> libraryFunction(const Instruction& in);
    Operand formula(uint32_t which, std::span<const Operand> x);
    Value builtInFunction(const Instruction& in);

    // ---- resources.cpp: the same for samplers, images and inputs
    Value callWith(const Instruction& in, const std::string& name, ztFUNCTION_KIND kind,
                   std::span<const Id> ids);
    Operand textureSize(Id sampler, const Operand& level, uint32_t count);
    Value gather(const Instruction& in);
    Value imageAtomic(const Instruction& in, const Texel& texel);
    Value interpolate(const Instruction& in);
    std::optional<Value> resourceFunction(const Instruction& in);

    // ---- assembly.cpp
    Value assemblyInstruction(const Instruction& in);

    // ---- images.cpp
    struct ImageOperands;
    ImageOperands imageOperands(const Instruction& in, size_t first);
    Operand sizeOf(Id resource, const Operand& level);
    Operand levelOf(const Instruction& in, const ImageOperands& operands, const Operand& direction);
    Operand sampleOnce(const Instruction& in, const ImageOperands& operands);
    Operand sample(const Instruction& in);
    Operand imageInstruction(uint32_t opcode, const Operand& target, const Operand& image,
                             const Type& type, const Operand& coordinate);
    bool accessImage(const Instruction& in);

    const spirv::Module& module_;
    Builder code_;
    const GlslModule& source_;
    SourceNotes notes_;
    Stage stage_ = Stage::Fragment;
    bool isLibrary_ = false;  // whose code can call no other library

    std::unordered_map<Id, Pointer> globals_;
    std::vector<std::function<void()>> prologue_;  // what main does first
    std::vector<std::function<void()>> sharedValues_;
    std::optional<Operand> localIndex_;  // says which invocation stores them
    std::unordered_map<Id, Routine> routines_;
    std::unordered_set<Id> visited_;  // functions whose callees are there
    std::map<std::string, Routine> libraryRoutines_;
    std::unordered_map<Id, const Type*>
        sampledTypes_;  // the image of a sampler is still that sampler
    ztSTORAGE_BLOCK* sharedBlock_ = nullptr;
    Operand sharedAddress_;
    int16_t lastShared_ = -1;  // its record
    Frame* frame_ = nullptr;
};

// Of a block that follows this one in its array, or none.
ztDESCRIPTION blockDescription(int16_t previous);

// A new shader of that ztSHADER_TYPE_*.
ShaderPtr construct(uint32_t type, ztCLIENT_API client, ztLANGUAGE language, uint32_t version);
// When debugging is on. Gives null otherwise.
TZC_DI_CONTEXT* addDebugInfo(ztSHADER* shader);

// What stands for the line that asks for GL_KEX_asm: declarations of those that the text names.
std::string assemblyDeclarations(std::string_view text);
inline constexpr std::string_view kAssemblySet = "NonSemantic.kex";

}  // namespace frontend::legacy
