// What the files of the high-level expansion share: symbols.cpp and flatten.cpp give the symbols
// their final form, operands.cpp points the code at them, split.cpp takes instructions on whole
// aggregates apart, and expand.cpp is the pass. Others check what the front end has handed over:
//
//     interface_checks.cpp    inputs and outputs
//     handed_over.cpp         operands: whether they are there, and each in one place
//     misfits*.cpp            whether the operands of an instruction go together
//     indices.cpp             indices into arrays
//     members.cpp             accesses to blocks, and how the members of these lie
#pragma once

#include "nur/code/questions.h"
#include "nur/views.h"
#include "support/try.h"
#include "tzc/compile.h"

namespace tzc {

// What all leaves of one flattened symbol have in common.
struct Flattening {
    NUR_Shader* shader;
    NUR_Function* function = nullptr;  // of a parameter or local variable
    uint32_t kind = NUR_SYM_VARIABLE;  // of leaves that are neither sampler nor image
    uint32_t storageClass = NUR_STORAGE_NONE;
    uint32_t flags = 0;
    uint32_t blockIndex = NUR_NONE;
    // The members of a storage block only describe its memory: they get no registers, and one
    // element stands for all of an array.
    bool isInMemory = false;

    uint32_t firstLeafId = NUR_NONE;  // the result
};

// A part of that symbol, with what it inherits on the way down.
struct FlatMember {
    uint32_t nameId;
    uint32_t typeId;
    uint32_t precision;
    uint32_t flags = 0;
    uint32_t flags2 = 0;
    int32_t* location = nullptr;  // counts on from leaf to leaf
    int32_t component = -1;
    uint32_t byteOffset = 0;
    uint32_t arrayStride = 0;  // for an array type that does not say its own
};

// ---- the checks

// Whether its stage has it, a neighbouring stage or the application can find it, and a built-in one
// has the right type.
TZC_ERR checkInputOrOutput(const NUR_Symbol* io);
// The type alone, also of one that has become a uniform.
TZC_ERR checkBuiltinType(const NUR_Symbol* io);
// How many integers or truth values a built-in one consists of; 0 for any other. A longer type has
// nothing behind them.
uint32_t integersIn(uint32_t nameId);
// Whether each operand has one place in the code: a pass that changes an instruction would change
// another one with it. Places without an operand get an empty one.
TZC_ERR checkPlaces(NUR_Function* function, TZC_MM* mm);
// Whether the front end has left out something that the instruction cannot do without. The code
// would read or write just any register.
TZC_ERR checkOperands(const NUR_Inst* inst);
// Whether indices are whole; a constant one that leads out of its array is mended.
TZC_ERR checkIndices(NUR_Inst* inst);
// An LDARR or STARR of a matrix, an array or a struct becomes a MOV, which is taken apart later. So
// does one whose array has an index already: the MOV has the sum.
TZC_ERR moveWholeElement(NUR_Inst* inst);
// Whether its operands go together by their kinds and types, and the layout, or null, binds a
// texture that it reads as one.
TZC_ERR checkTypes(const NUR_Inst* inst, const TZC_SHADER_RESOURCE_LAYOUT* layout);
// Of an access to an image: whether the layout binds one.
TZC_ERR checkImageBinding(const NUR_Inst* inst, const TZC_SHADER_RESOURCE_LAYOUT& layout);
// Of an access to the block at a constant offset: whether the member there is of the type that it
// takes.
void warnOfOtherMember(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& type,
                       const NUR_Symbol* block);
// Of a block whose members share bytes.
void warnOfOverlap(const NUR_Symbol* block);
TZC_ERR checkArgument(const NUR_Inst* parm, const NUR_Symbol* parameter,
                      const NUR_Operand* argument);
// For a shader that comes expanded, in place of the checks above: whether its operands are there,
// and its variables have registers. Only shaders of Vulkan are given theirs.
TZC_ERR checkExpanded(const NUR_Shader* shader);

// ---- symbols, types and operands

// Gives a variable consecutive new registers, each with its symbol.
TZC_ERR addRegistersOf(NUR_Shader* shader, NUR_Symbol* variable);
// All of a symbol, before any of it is taken apart. *location is what its leaves count their
// locations in. It starts at the symbol's own, and must live as long as they are made.
FlatMember wholeOf(const NUR_Symbol* symbol, int32_t* location);

inline bool holdsStructs(const NUR_Shader* shader, uint32_t typeId) {
    if (isBuiltinType(typeId)) return false;
    const NUR_Type* type = typeInsideArrays(shader, typeId);
    return type && type->kind == NUR_TYPEKIND_STRUCT;
}
inline bool isArrayOrStruct(const NUR_Type* type) {
    return type->kind == NUR_TYPEKIND_ARRAY || type->kind == NUR_TYPEKIND_STRUCT;
}

// Whether the rows of its matrices lie in one piece, not their columns. A member that does not say
// it has the order of what it is in.
inline bool isRowMajor(const NUR_Symbol* member, bool isOuterRowMajor) {
    const uint32_t order = member->layoutFlags & (NUR_LAYOUT_ROW_MAJOR | NUR_LAYOUT_COLUMN_MAJOR);
    return order ? (order & NUR_LAYOUT_ROW_MAJOR) != 0 : isOuterRowMajor;
}

// The number of registers that an ATTR_LD or ATTR_ST adds to this operand; null for all others.
inline NUR_Operand* attributeOffsetOf(const NUR_Inst* inst, const NUR_Operand* operand) {
    NUR_Operand* offset = nullptr;
    if (inst->opcode == NUR_OP_ATTR_LD && operand == inst->src[0]) offset = inst->src[2];
    if (inst->opcode == NUR_OP_ATTR_ST && operand == inst->dest) offset = inst->src[1];
    return offset && offset->kind != NUR_OPND_UNDEF ? offset : nullptr;
}

// ---- flatten.cpp

// Adds what stands for a block or a part of it. Names are unique within one kind of symbols, so a
// uniform block, a storage block and a variable may share theirs. Where that leads to one name for
// two new symbols, the second one gets a number behind it.
TZC_ERR addSymbolOfBlock(NUR_Shader* shader, uint32_t kind, uint32_t nameId, const NUR_Type* type,
                         uint32_t storageClass, uint32_t* outId);
// Adds the leaves for a member of any type.
TZC_ERR flatten(Flattening& leaves, const FlatMember& member);
TZC_ERR _tzcHLEXPAND_FlattenVariable(NUR_Shader* shader, NUR_Symbol* variable);

// ---- symbols.cpp

TZC_ERR _tzcHLEXPAND_ExpandShaderSymbols(NUR_Shader* shader, const TZC_HW_CONFIG* hw);
// Transform feedback captures the leaves of a struct, one after the other.
TZC_ERR captureLeaves(NUR_Shader* shader);
// Takes the symbols that were flattened out of the shader's lists.
TZC_ERR dropFlattenedSymbols(NUR_Shader* shader);

// ---- shared_memory.cpp

// Finds memory for the variables that a work group shares. Must be called before the symbols are
// expanded.
TZC_ERR shareMemory(NUR_Shader* shader, const TZC_HW_CONFIG* hw);

// ---- operands.cpp; running them again changes nothing

TZC_ERR _tzcHLEXPAND_RewriteAllOperands(NUR_Shader* shader);
TZC_ERR _tzcHLEXPAND_RewriteInstOperands(NUR_Inst* inst);

// ---- split.cpp

// Afterwards the instruction, or those in its place, work on one register each.
TZC_ERR splitByRegisters(NUR_Inst* inst);

// ---- interface_index.cpp

// Afterwards every index into an input or output stays within one leaf.
TZC_ERR confineInterfaceIndices(NUR_Shader* shader);

}  // namespace tzc
