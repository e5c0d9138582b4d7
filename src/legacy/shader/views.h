// Ranges over what a legacy shader holds, and small questions to its records:
//
//     for (ztUNIFORM* uniform : uniformsOf(shader))
//         if (sl::isSampler(uniform)) ...
//     for (ztSL_INSTRUCTION& inst : codeOf(shader)) ...
#pragma once

#include <algorithm>
#include <array>
#include <span>
#include <string_view>

#include "tzc/legacy/shader.h"

namespace tzc {

// The records of an array, or of two, without the empty slots. Those of the second array have to
// begin with a Record, as a kernel does with its function. The loop must not add to the array.
template <class Record, class Second = Record>
class Members {
  public:
    class Iterator {
      public:
        Iterator(const Members* members, size_t at) : members_(members), at_(at) {
            while (at_ < members->size() && !**this) ++at_;
        }
        Record* operator*() const {
            const auto& [first, second] = members_->arrays_;
            return at_ < first.size() ? first[at_]
                                      : reinterpret_cast<Record*>(second[at_ - first.size()]);
        }
        Iterator& operator++() { return *this = Iterator(members_, at_ + 1); }
        bool operator==(const Iterator& other) const { return at_ == other.at_; }

      private:
        const Members* members_;
        size_t at_;
    };

    Members(Record* const* array, uint32_t count, std::span<Second* const> second = {})
        : arrays_({array, count}, second) {}
    Iterator begin() const { return Iterator(this, 0); }
    Iterator end() const { return Iterator(this, size()); }

    // The first for which it holds, or null.
    template <class Predicate>
    Record* find(Predicate holds) const {
        for (Record* record : *this)
            if (holds(record)) return record;
        return nullptr;
    }
    uint32_t count() const {
        uint32_t count = 0;
        for ([[maybe_unused]] Record* record : *this) ++count;
        return count;
    }
    // Null for an empty slot and for a position outside the array, such as -1.
    Record* at(int64_t position) const {
        return static_cast<uint64_t>(position) < arrays_.first.size() ? arrays_.first[position]
                                                                      : nullptr;
    }

  private:
    size_t size() const { return arrays_.first.size() + arrays_.second.size(); }

    std::pair<std::span<Record* const>, std::span<Second* const>> arrays_;
};

inline Members<ztATTRIBUTE> attributesOf(const ztSHADER* shader) {
    return {shader->attributes, shader->attributeCount};
}
inline Members<ztOUTPUT> outputsOf(const ztSHADER* shader) {
    return {shader->outputs, shader->outputCount};
}
inline Members<ztUNIFORM> uniformsOf(const ztSHADER* shader) {
    return {shader->uniforms, shader->uniformCount};
}
inline Members<ztVARIABLE> variablesOf(const ztSHADER* shader) {
    return {shader->variables, shader->variableCount};
}
inline Members<ztUNIFORM_BLOCK> uniformBlocksOf(const ztSHADER* shader) {
    return {shader->uniformBlocks, shader->uniformBlockCount};
}
inline Members<ztSTORAGE_BLOCK> storageBlocksOf(const ztSHADER* shader) {
    return {shader->storageBlocks, shader->storageBlockCount};
}
inline Members<ztIO_BLOCK> ioBlocksOf(const ztSHADER* shader) {
    return {shader->ioBlocks, shader->ioBlockCount};
}
inline Members<ztFUNCTION> functionsOf(const ztSHADER* shader) {
    return {shader->functions, shader->functionCount};
}
inline Members<ztKERNEL_FUNCTION> kernelsOf(const ztSHADER* shader) {
    return {shader->kernelFunctions, shader->kernelFunctionCount};
}
// The functions and then the kernels.
inline Members<ztFUNCTION, ztKERNEL_FUNCTION> routinesOf(const ztSHADER* shader) {
    return {shader->functions,
            shader->functionCount,
            {shader->kernelFunctions, shader->kernelFunctionCount}};
}
inline std::span<ztFEEDBACK_VARYING> feedbackVaryingsOf(const ztSHADER* shader) {
    return {shader->feedbackVaryings, shader->feedbackVaryingCount};
}

inline std::span<ztFUNCTION_ARGUMENT> argumentsOf(const ztFUNCTION* function) {
    return {function->arguments, function->argumentCount};
}
inline Members<ztVARIABLE> localVariablesOf(const ztFUNCTION* function) {
    return {function->localVariables, function->localVariableCount};
}
inline Members<ztUNIFORM> uniformArgumentsOf(const ztKERNEL_FUNCTION* kernel) {
    return {kernel->uniformArguments, kernel->uniformArgumentCount};
}

// The instructions so far, an open one too.
inline std::span<ztSL_INSTRUCTION> codeOf(const ztSHADER* shader) {
    const uint32_t count = shader->lastInstruction + (shader->instructionState != ztBUILD_NOTHING);
    return {shader->code, std::min(count, shader->codeCount)};
}
// Has the spare NOPs of a shader that is not packed, too.
inline std::span<ztSL_INSTRUCTION> codeSlotsOf(const ztSHADER* shader) {
    return {shader->code, shader->codeCount};
}
inline std::span<ztSL_INSTRUCTION> codeOf(const ztSHADER* shader, const ztFUNCTION* function) {
    const uint32_t start = std::min(function->codeStart, shader->codeCount);
    return {shader->code + start, std::min(function->codeLength, shader->codeCount - start)};
}
inline std::span<ztSL_INSTRUCTION> ltcExpressionsOf(const ztSHADER* shader) {
    return {shader->ltcExpressions, shader->ltcInstructionCount};
}

// The nodes of a list that is linked through `next`. The loop may free the one that it stands on.
template <class Node>
class Chain {
  public:
    explicit Chain(Node* node) : node_(node), next_(node ? node->next : nullptr) {}
    Chain begin() const { return *this; }
    Chain end() const { return Chain(nullptr); }
    Node* operator*() const { return node_; }
    Chain& operator++() { return *this = Chain(next_); }
    bool operator==(const Chain& other) const { return node_ == other.node_; }

  private:
    Node* node_;
    Node* next_;
};

template <class Visit>
void forEachLabel(const ztSHADER* shader, Visit visit) {
    for (ztLABEL* bucket : shader->labels)
        for (ztLABEL* label : Chain(bucket)) visit(label);
}

// A uniform or variable and those that follow it along nextSibling.
template <class Record>
class Siblings {
  public:
    Siblings(Members<Record> all, int32_t position) : all_(all), record_(all.at(position)) {}
    Siblings begin() const { return *this; }
    Siblings end() const { return Siblings(all_, -1); }
    Record* operator*() const { return record_; }
    Siblings& operator++() { return *this = Siblings(all_, record_->nextSibling); }
    bool operator==(const Siblings& other) const { return record_ == other.record_; }

  private:
    Members<Record> all_;
    Record* record_;
};

inline Siblings<ztUNIFORM> childrenOf(const ztSHADER* shader, const ztUNIFORM* uniform) {
    return {uniformsOf(shader), uniform->firstChild};
}
inline Siblings<ztVARIABLE> childrenOf(const ztSHADER* shader, const ztVARIABLE* variable) {
    return {variablesOf(shader), variable->firstChild};
}

}  // namespace tzc

namespace tzc::sl {

// Empty for a built-in name.
template <class Record>
std::string_view nameOf(const Record* record) {
    return {record->name, static_cast<size_t>(std::max(record->nameLength, 0))};
}
// What has no name of its own, but a ztBUILTIN_* where the length of a name would be.
template <class Record>
bool isBuiltin(const Record* record) {
    return record->nameLength < 0;
}
template <class Record>
bool isBuiltin(const Record* record, int32_t id) {
    return record->nameLength == id;
}
// An attribute of a linked vertex shader that the chip fills by itself. The older generator takes
// ids for attributes like others, with registers of their own.
inline bool isIdFromChip(const ztATTRIBUTE* attribute) {
    return (isBuiltin(attribute, ztBUILTIN_VERTEX_ID) ||
            isBuiltin(attribute, ztBUILTIN_INSTANCE_ID)) &&
           attribute->flags & ztATTRIBUTE_FLAG_ENABLED &&
           !(attribute->flags & ztATTRIBUTE_FLAG_OWNS_REGISTERS);
}
// 0 for what has a name of its own.
template <class Record>
int32_t builtinIdOf(const Record* record) {
    return std::min(record->nameLength, 0);
}
// The same built-in, or the same name.
template <class Record>
bool haveOneName(const Record* a, const Record* b) {
    return builtinIdOf(a) == builtinIdOf(b) && nameOf(a) == nameOf(b);
}
inline int32_t builtinIdOf(const ztIO_BLOCK* block) {
    return std::min(block->blockNameLength, 0);
}
inline std::string_view blockNameOf(const ztIO_BLOCK* block) {
    return {block->names, static_cast<size_t>(std::max(block->blockNameLength, 0))};
}
inline std::string_view instanceNameOf(const ztIO_BLOCK* block) {
    if (block->blockNameLength <= 0 || block->instanceNameLength <= 0) return {};
    return {block->names + block->blockNameLength + 1,
            static_cast<size_t>(block->instanceNameLength)};
}

inline uint32_t languageOf(const ztSHADER* shader) {
    return shader->compilerType & 0xffff;
}

// Whether `type` is a type id, and not the index of a type name.
inline bool hasTypeId(const ztUNIFORM* uniform) {
    const uint32_t category = uniform->category;
    return category == ztUNIFORM_NORMAL ||
           (category >= ztUNIFORM_BLOCK_MEMBER && category <= ztUNIFORM_LEVEL_BASE_SIZE) ||
           category == ztUNIFORM_SAMPLE_LOCATION || category == ztUNIFORM_MULTISAMPLE_BUFFERS ||
           (category >= ztUNIFORM_SAMPLER_FOR_CL_IMAGE && category <= ztUNIFORM_VIEW_INDEX);
}
inline bool hasTemps(const ztVARIABLE* variable) {
    return variable->category == ztVARIABLE_NORMAL ||
           (variable->category >= ztVARIABLE_IN_ARGUMENT &&
            variable->category <= ztVARIABLE_INOUT_ARGUMENT);
}
// An id that the front end has declared as an input, and that a variable brings in its place since
// the start of the link.
inline bool isIdInTemp(const ztSHADER* shader, const ztATTRIBUTE* attribute) {
    return (isBuiltin(attribute, ztBUILTIN_VERTEX_ID) ||
            isBuiltin(attribute, ztBUILTIN_INSTANCE_ID)) &&
           variablesOf(shader).find([&](const ztVARIABLE* variable) {
               return isBuiltin(variable, attribute->nameLength) && hasTemps(variable);
           });
}
inline bool hasTypeId(const ztVARIABLE* variable) {
    return hasTemps(variable) || variable->category == ztVARIABLE_BLOCK_MEMBER;
}
inline bool isStruct(const ztUNIFORM* uniform) {
    return uniform->category == ztUNIFORM_STRUCT || uniform->category == ztUNIFORM_TOP_LEVEL_STRUCT;
}
inline bool isStruct(const ztVARIABLE* variable) {
    return variable->category == ztVARIABLE_STRUCT ||
           variable->category == ztVARIABLE_TOP_LEVEL_STRUCT;
}

// The row of the unknown type, which takes no registers, for whatever has no type id.
inline const ztSHADER_TYPE_INFO& typeInfo(uint32_t type) {
    return ztvShaderTypeInfo[std::min<uint32_t>(type, ztTYPE_UNKNOWN)];
}
template <class Record>
const ztSHADER_TYPE_INFO& typeInfoOf(const Record* record) {
    if constexpr (requires { record->category; })
        if (!hasTypeId(record)) return typeInfo(ztTYPE_UNKNOWN);
    return typeInfo(record->type);
}
// Counts all elements of an attribute, uniform or variable.
template <class Record>
uint32_t registerCountOf(const Record* record) {
    const int32_t length = static_cast<int32_t>(record->arrayLength);
    return typeInfoOf(record).rows * static_cast<uint32_t>(std::max(length, 1));
}

// For an image: a ztIMAGE_FORMAT.
template <class Uniform>
auto& imageFormatOf(Uniform* uniform) {
    return uniform->imageTexelFormat;
}
// The ztSL format of the data; of a kernel's argument also what the name of its type stands for.
template <class Uniform>
auto& dataFormatOf(Uniform* uniform) {
    return uniform->imageFormat;
}
// For a kernel's argument: 0 counts as 1.
template <class Uniform>
auto& vectorWidthOf(Uniform* uniform) {
    return uniform->argumentVectorWidth;
}
// ztQUALIFIER_*
template <class Uniform>
auto& qualifiersOf(Uniform* uniform) {
    return uniform->argumentQualifiers;
}

// Whether the application may have declared it, and so look for it.
inline bool isDeclared(const ztUNIFORM* uniform) {
    return uniform->category != ztUNIFORM_BLOCK_ADDRESS &&
           !(uniform->flags & ztUNIFORM_FLAG_COMPILER_MADE) && *uniform->name != '#';
}

inline uint32_t kindOf(const ztUNIFORM* uniform) {
    return uniform->flags & ztUNIFORM_KIND_MASK;
}
inline void setKind(ztUNIFORM* uniform, uint32_t kind) {
    uniform->flags = (uniform->flags & ~uint32_t{ztUNIFORM_KIND_MASK}) | kind;
}
// The marks of a uniform that the code reads, or what is computed when the program is loaded.
inline constexpr uint32_t kUsedAnywhere =
    ztUNIFORM_FLAG_USED_IN_SHADER | ztUNIFORM_FLAG_USED_IN_LTC;
// A descriptor in constant registers, as an image is.
inline bool isBufferSampler(const ztUNIFORM* uniform) {
    const uint32_t type = typeInfoOf(uniform).type;
    return type >= ztTYPE_SAMPLER_BUFFER && type <= ztTYPE_USAMPLER_BUFFER;
}
// Any other sampler. It has a number, and no constant registers.
inline bool isSampler(const ztUNIFORM* uniform) {
    return typeInfoOf(uniform).category == ztCATEGORY_SAMPLER && !isBufferSampler(uniform);
}
// Whether a TEXLD of the sampler compares with the depth that it finds. One that was patched gives
// the depth itself, and code behind the load compares.
inline bool comparesDepth(const ztUNIFORM* sampler) {
    constexpr uint32_t kTypes[] = {ztTYPE_SAMPLER_1D_SHADOW,        ztTYPE_SAMPLER_2D_SHADOW,
                                   ztTYPE_SAMPLER_CUBE_SHADOW,      ztTYPE_SAMPLER_1D_ARRAY_SHADOW,
                                   ztTYPE_SAMPLER_2D_ARRAY_SHADOW,  ztTYPE_SAMPLER_2D_RECT_SHADOW,
                                   ztTYPE_SAMPLER_CUBE_ARRAY_SHADOW};
    return !(sampler->flags & ztUNIFORM_FLAG_DEPTH_COMPARE_PATCHED) &&
           std::ranges::find(kTypes, typeInfoOf(sampler).type) != std::end(kTypes);
}
inline bool isConstantVector(const ztUNIFORM* uniform) {
    return (uniform->flags & ztUNIFORM_CONSTANT_VECTOR) == ztUNIFORM_CONSTANT_VECTOR;
}
// Whether its blockIndex is the position of a storage block.
inline bool standsForStorageBlock(const ztUNIFORM* uniform) {
    return kindOf(uniform) == ztUNIFORM_KIND_STORAGE_BLOCK_ADDRESS ||
           kindOf(uniform) == ztUNIFORM_KIND_SPILL_ADDRESS;
}

// For each position, the last one that an index can reach from there; -1 for what has no type.
ztSTATUS findIndexingEnds(const ztSHADER* shader, std::span<int32_t> ends);
// Where the uniform that code names by this number lies in the shader's array, or -1.
int32_t uniformPosition(const ztSHADER* shader, uint32_t number);
// Null for the arguments of a kernel that is not loaded: every kernel numbers its own from 0.
inline ztUNIFORM* uniformByNumber(const ztSHADER* shader, uint32_t number) {
    return uniformsOf(shader).at(uniformPosition(shader, number));
}

// Null for a function.
inline ztKERNEL_FUNCTION* asKernel(const ztFUNCTION* routine) {
    if (routine->magic != ztKERNEL_FUNCTION_MAGIC) return nullptr;
    return reinterpret_cast<ztKERNEL_FUNCTION*>(const_cast<ztFUNCTION*>(routine));
}
inline uint32_t codeEndOf(const ztFUNCTION* routine) {
    return routine->codeStart + routine->codeLength;
}
// The end without the entry part of a kernel.
inline uint32_t bodyEndOf(const ztFUNCTION* routine) {
    const ztKERNEL_FUNCTION* kernel = asKernel(routine);
    return kernel ? kernel->codeEnd : codeEndOf(routine);
}
inline bool holds(const ztFUNCTION* routine, uint32_t index) {
    return index - routine->codeStart < routine->codeLength;
}
inline bool isFromBuiltinLibrary(const ztFUNCTION* function) {
    return function->kind >= ztFUNCTION_KIND_LIBRARY;
}
inline ztFUNCTION* functionByName(const ztSHADER* shader, std::string_view name) {
    return functionsOf(shader).find([&](ztFUNCTION* function) { return nameOf(function) == name; });
}

}  // namespace tzc::sl
