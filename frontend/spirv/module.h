// A SPIR-V module as tables: what each id declares, and the code of each function. It knows nothing
// of what is made from it.
#pragma once

#include <deque>
#include <glslang/SPIRV/spirv.hpp>
#include <map>
#include <unordered_map>
#include <unordered_set>

#include "frontend.h"

namespace frontend::spirv {

using Id = uint32_t;

[[noreturn]] void damaged(const std::string& what);
[[noreturn]] void notTranslated(const std::string& what);
struct Instruction;
// From now on that names the instruction's line, where the module says it.
void workOn(const Instruction& in);

struct Instruction {
    spv::Op opcode = spv::OpNop;
    Id type = 0;
    Id result = 0;
    std::vector<uint32_t> operands;  // what follows these two
    uint32_t line = 0;               // in the source; 0 when the module does not say

    uint32_t operator[](size_t index) const;
    std::span<const uint32_t> from(size_t index) const;
    std::string name() const;  // "OpFAdd"
};

// The first literal of each; 0 for those without one.
struct Decorations : std::map<spv::Decoration, uint32_t> {
    uint32_t get(spv::Decoration which, uint32_t otherwise = 0) const {
        return contains(which) ? at(which) : otherwise;
    }
};

struct Type;

struct Field {
    std::string name;
    Decorations decorations;
    const Type* type = nullptr;
    uint32_t offset = 0;        // in bytes
    uint32_t matrixStride = 0;  // of a matrix, or an array of them
    uint32_t slot = 0;          // the slots of the fields before it

    bool isRowMajor() const { return decorations.contains(spv::DecorationRowMajor); }
    bool isRelaxed() const { return decorations.contains(spv::DecorationRelaxedPrecision); }
};

// Types that say nothing of their place in memory are laid out by the rules of std430, and those of
// kernels by the rules of OpenCL C.
struct Type {
    spv::Op kind = spv::OpNop;  // the instruction that declares it
    Id id = 0;
    uint32_t width = 0;  // bits of a number, or of the numbers in a vector or matrix
    bool isSigned = false;
    // Component, column, element, pointee, the texel of an image, the image of a sampled image, or
    // the result of a function.
    const Type* element = nullptr;
    uint32_t count = 1;  // of these; 1 for an array in memory that is sized at run time
    std::vector<Field> fields;
    spv::StorageClass storage = {};  // of a pointer

    struct Image {
        spv::Dim dim;
        bool isDepth, isArrayed, isMultisampled, isStorage;
        spv::ImageFormat format;
    } image = {};

    uint32_t slots = 0;  // one for each scalar, vector and column: a register, or a location
    uint32_t byteSize = 0;
    uint32_t alignment = 1;
    uint32_t stride = 0;  // of an array

    bool isArray() const { return kind == spv::OpTypeArray || kind == spv::OpTypeRuntimeArray; }
    bool isStruct() const { return kind == spv::OpTypeStruct; }
    bool isMatrix() const { return kind == spv::OpTypeMatrix; }
    bool isVector() const { return kind == spv::OpTypeVector; }
    bool isComposite() const { return isArray() || isStruct() || isMatrix(); }
    const Type& withoutArrays() const { return isArray() ? element->withoutArrays() : *this; }
    // Of an array, and of those that it consists of; 1 for what is none.
    uint32_t elementCount() const { return isArray() ? count * element->elementCount() : 1; }
    bool isOpaque() const;

    // Of a composite or vector: how many parts it has, their types, and where they begin.
    uint32_t partCount() const { return isStruct() ? static_cast<uint32_t>(fields.size()) : count; }
    const Type& part(uint32_t index) const;
    uint32_t slotOf(uint32_t index) const {
        return isStruct() ? fields.at(index).slot : index * element->slots;
    }
    Shape shape() const;
};

// How the matrices behind a pointer lie in memory, which the member that holds them says.
struct MatrixLayout {
    uint32_t matrixStride = 0;
    bool isRowMajor = false;

    void enter(const Field& field);
    // The bytes from one part of an array, matrix or vector to the next.
    uint32_t strideIn(const Type& whole) const;
};

// Of numbers that are known.
inline bool isPositive(int32_t number) {
    return number > 0;
}
inline bool isPowerOfTwo(int32_t number) {
    return number > 0 && !(number & (number - 1));
}

struct Function {
    std::vector<Instruction> parameters;
    std::vector<Instruction> code;  // from its first OpLabel on
    const Type* result = nullptr;
};

class Module {
  public:
    explicit Module(const Spirv& words);
    Module(const Module&) = delete;

    const Type& type(Id id) const;
    // Of what any instruction gives.
    const Type& typeOf(Id value) const;
    // A constant or OpUndef outside the functions; null for all else. Specialisation constants
    // have their defaults, under the opcodes of plain ones.
    const Instruction* constant(Id id) const;
    // Of a scalar constant.
    std::optional<uint32_t> number(Id id) const;
    // Whether it is a constant, each component of which passes the test.
    bool isKnown(Id id, bool (*test)(int32_t)) const;
    const Function& function(Id id) const;
    const Decorations& decorations(Id id) const;
    // Whether 16 bits do for the numbers of a variable or value: it is declared so, it has but
    // bools, or it only moves what is relaxed. Constants are not; they are as precise as what they
    // meet. The fields of a struct say it each for itself.
    bool isRelaxed(Id id) const;
    // Whether any operand in any function has this number.
    bool isMentioned(Id id) const { return mentioned_.contains(id); }
    // Empty when it has none. The name of a set of extended instructions too.
    std::string name(Id id) const;

    // What the debug information of OpenCL C says of a variable in a function: its type with signs
    // and the names of fields, and the lines where it can be named. Nothing for the compiler's own.
    struct Declared {
        const Type* type;
        uint32_t firstLine, lastLine;
    };
    std::optional<Declared> declared(Id variable) const;

    // Of the first entry point.
    spv::ExecutionModel model = {};
    Id entry = 0;
    std::vector<Id> interface;
    std::map<spv::ExecutionMode, std::vector<uint32_t>> modes;

    std::vector<Instruction> variables;  // those outside the functions

    // Of the source, when the module says it; GLSL 4.50 is 450.
    spv::SourceLanguage language = spv::SourceLanguageUnknown;
    uint32_t languageVersion = 0;

    // OpenCL C gives any number of entry points, and a library none.
    struct Kernel {
        Id function;
        std::string name;
        std::map<spv::ExecutionMode, std::vector<uint32_t>> modes;
    };
    bool isOpenCl = false;
    std::vector<Kernel> kernels;
    std::vector<Id> functionIds;       // in the order of the module
    std::vector<std::string> strings;  // of OpString

  private:
    void read(Instruction instruction);
    bool readAnnotation(const Instruction& instruction);
    void noteScope();
    void readDebugInfo(const Instruction& instruction);
    const Type& typeInSource(const Type& type, Id said);
    void readType(const Instruction& instruction);
    void readConstant(Instruction instruction);
    void layOutStruct(Type& type);
    const Type& widened(const Type& type);
    bool movesRelaxed(const Instruction& instruction) const;
    std::optional<uint32_t> computed(const Instruction& instruction) const;

    std::unordered_map<Id, Type> types_;
    std::unordered_map<Id, Id> typeIds_;
    std::unordered_map<Id, Instruction> constants_;
    std::unordered_map<Id, Function> functions_;
    std::unordered_map<Id, Decorations> decorations_;
    std::unordered_map<Id, std::string> names_;
    std::map<std::pair<Id, uint32_t>, Field> fields_;  // what is said of them before their struct
    std::unordered_set<uint32_t> mentioned_;
    std::unordered_set<Id> relaxedMoves_;
    Function* open_ = nullptr;
    uint32_t line_ = 0;
    std::unordered_map<Id, Instruction> debugInfo_;
    std::unordered_map<Id, std::pair<uint32_t, uint32_t>> scopeLines_;
    std::unordered_map<Id, std::pair<Id, const Type*>> declared_;  // scope and type
    std::deque<Type> typesInSource_;
    Id scope_ = 0;
};

// ---- interface.cpp: what the variables show to the outside

// What the execution modes say, in the numbers that both kinds of shader have for it.
struct StageLayout {
    Stage stage;
    uint32_t outputVertices;                        // of a patch, or the most of a geometry stage
    uint32_t domain, spacing, ordering, pointMode;  // NUR_TESS_*
    uint32_t invocations, inputPrimitive, outputPrimitive;  // NUR_GEOMETRY_*
    bool testsEarly;
    uint32_t groupSize[3];
};
StageLayout describeStage(const Module& module);

bool isInput(const Instruction& variable);
// Whether the outermost array of the variable counts the vertices of a patch or primitive.
bool hasVertices(const Module& module, Stage stage, const Instruction& variable);
const Type& typeOfOneVertex(const Module& module, Stage stage, const Instruction& variable);
// A block need not have an instance name.
std::string nameOf(const Module& module, const Instruction& variable);
std::string elementName(const std::string& name, uint32_t index);
// The components of a coordinate within one layer of an image.
uint32_t directionOf(const Type& image);

// The leaves of a block, of which an array without a length has one element.
std::vector<Member> membersOf(const Type& block, size_t maxCount = SIZE_MAX);
// The descriptor of a uniform or storage variable.
Resource describeResource(const Module& module, const Instruction& variable,
                          const std::string& name);
// Adds the leaves of an input or output.
void describeVarying(const std::string& name, const Type& type, uint32_t location,
                     uint32_t component, std::vector<Varying>& varyings);

}  // namespace frontend::spirv
