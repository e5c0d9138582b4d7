// What the files of the high-level expansion share: symbols.cpp and flatten.cpp give the symbols
// their final form, operands.cpp points the code at them, split.cpp takes instructions on whole
// aggregates apart, and expand.cpp is the pass, which shows the order. Others check what the front
// end has handed over:
//
//     interface_checks.cpp    inputs and outputs
//     handed_over.cpp         operands: whether they are there, and each in one place
//     came_expanded.cpp       what a shader that comes expanded has to say itself
//     misfits*.cpp            whether the operands of an instruction go together
//     indices.cpp             indices into arrays
//     members.cpp             accesses to the members of blocks
//     member_layout.cpp       how these members lie
#pragma once

#include "nur/code/questions.h"
#include "nur/views.h"
#include "support/map.h"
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
    // Whether code finds the members by the registers that the front end has counted.
    bool countsRegisters = false;

    uint32_t firstLeafId = NUR_NONE;  // the result
};

// A part of that symbol, with what it inherits on the way down.
struct FlatMember {
    uint32_t nameId;
    uint32_t typeId;
    uint32_t precision;
    uint32_t flags = 0;
    uint32_t flags2 = 0;
    // Counts on from leaf to leaf. All members of a struct share that of the struct, unless one has
    // a location of its own.
    int32_t* location = nullptr;
    int32_t component = -1;
    uint32_t byteOffset = 0;
    uint32_t arrayStride = 0;  // for an array type that does not say its own
};

// ---- the checks

// Whether the stage has such an input or output, somebody can find it, be that a neighbouring stage
// or the application, and a built-in one has the right type.
TZC_ERR checkInputOrOutput(const NUR_Symbol* io);
// Warns of a variable that may be meant for an input or output, and is none.
void warnOfLocation(const NUR_Symbol* global);
// Of a colour of truth values.
void warnOfTruthColor(const NUR_Symbol* io);
// No chip has 64 bits for a float.
bool isDouble(uint32_t typeId);
void warnOfDouble(const NUR_Symbol* variable);
// The type of a built-in one alone, also of one that has become a uniform.
TZC_ERR checkBuiltinType(const NUR_Symbol* io);
// The same of a shader that comes expanded, where only the types and names of built-in ones are
// sure: others may have no location, or one that nobody needs. Code writes these channels of it.
TZC_ERR checkExpandedIo(const NUR_Symbol* io, uint32_t channels);
// Whether an input or output of a stage that sees several vertices says what it belongs to.
TZC_ERR checkVertexOrPatch(const NUR_Symbol* io);
// Whether numbers say what they are. The registers and constants of Direct3D are just bits.
inline bool hasTypedNumbers(const NUR_Shader* shader) {
    return shader->clientKind != NUR_CLIENT_D3D;
}
// Of one that has nearly the name of a built-in one.
void warnOfName(const NUR_Symbol* io);
// Warns of functions that are called and have no code, or have it and are not called, and of
// results of main.
void warnOfCalls(const NUR_Shader* shader);
// Only the library moves uniforms to a block, and marks them.
TZC_ERR checkHasItsBlock(const NUR_Symbol* uniform);
// Whether each operand has one place in the code: a pass that changes an instruction would change
// another one with it. Places without an operand get an empty one, and those with a number in a
// scalar constant an immediate.
TZC_ERR checkPlaces(NUR_Function* function, TZC_MM* mm);
// Whether the front end has left out something that the instruction cannot do without. The code
// would read or write just any register.
TZC_ERR checkOperands(const NUR_Inst* inst);
// Whether the bits of the integer are hardly those of a float that anybody means: one without all
// its digits, but not 0.
constexpr bool isNoUsualFloat(uint32_t bits) {
    return bits && bits < 0x800000;
}
// Whether indices are whole numbers. A constant one that leads out of its array is mended.
TZC_ERR checkIndices(NUR_Inst* inst);
// An LDARR or STARR of what takes several registers, lies among others or in memory becomes a MOV,
// which is taken apart later. So does one whose array has an index already: the MOV has the sum.
TZC_ERR moveWholeElement(NUR_Inst* inst);
// Whether the operands of an instruction go together by their kinds and types. Where there is a
// layout, it must bind what the instruction reads as a texture as one.
TZC_ERR checkTypes(const NUR_Inst* inst, const TZC_SHADER_RESOURCE_LAYOUT* layout);
// Adds all variables that get anything computed from the symbols, wherever in the code. What lies
// in memory is nothing that was computed from its address.
TZC_ERR addComputed(NUR_Shader* shader, Set<const NUR_Symbol*>& symbols);
TZC_ERR warnOfArraysAtAddresses(NUR_Shader* shader, TZC_MM* mm);
// Whether the layout binds an image where the instruction accesses one.
TZC_ERR checkImageBinding(const NUR_Inst* inst, const TZC_SHADER_RESOURCE_LAYOUT& layout);
// Both of a shader that was expanded before its layout was known.
TZC_ERR checkBindings(const NUR_Shader* shader, const TZC_SHADER_RESOURCE_LAYOUT& layout);
// What a LOAD or STORE with this destination takes in memory: only the channels that it writes.
const NUR_BuiltinTypeInfo& typeInMemory(const NUR_Operand* dest);
// Warns of an access at a constant offset of the block where no member of that type lies.
void warnOfOtherMember(const NUR_Inst* inst, uint32_t offset, const NUR_BuiltinTypeInfo& type,
                       const NUR_Symbol* block);
// Warns of an index into an array of the block that is multiplied by another distance than that of
// its elements.
void warnOfDistance(const NUR_Inst* inst, const NUR_BuiltinTypeInfo& type, const NUR_Symbol* block);
// Warns of a vector with the layout of a matrix, as some front ends give it to each column, where
// the code takes no other column, or the first row. For code whose instructions are all checked.
TZC_ERR warnOfFirstVectors(const NUR_Shader* shader, TZC_MM* mm);
// Warns of members that share bytes, or that the chip cannot read.
void warnOfMemberLayout(const NUR_Symbol* block);
// Warns of a vector that has its first component everywhere since nobody gave it a swizzle. For a
// source with that mark: see nur/code/open_swizzle.h.
void warnOfNoSwizzle(const NUR_Inst* inst, const NUR_Operand* source);
// Whether an argument fits the parameter of the function that PARM names.
TZC_ERR checkArgument(const NUR_Inst* parm, const NUR_Symbol* parameter,
                      const NUR_Operand* argument);
// For a shader that comes expanded, in place of the checks above. Both add what any front end may
// leave out. Of its variables, uniforms and blocks, before those of two stages are compared:
TZC_ERR checkExpandedSymbols(NUR_Shader* shader);
// Of its code: whether its operands and values are there, and its variables have registers. Only
// shaders of Vulkan are given theirs.
TZC_ERR checkExpanded(NUR_Shader* shader, TZC_MM* mm);

// ---- symbols, types and operands

// A front end may have marked a uniform as one with a value, and given it none.
TZC_ERR checkValueOf(const NUR_Symbol* uniform);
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

// ---- calls.cpp

// Whether a call without a PARM in front of it may do without: when its arguments are already in
// the registers of the parameters. That is how the link of a library leaves calls. The functions
// that it has copied are marked, and the parameters of others have their registers then.
TZC_ERR checkCall(const NUR_Inst* call, bool hasArguments);
// Puts moves in the place of a PARM.
TZC_ERR expandArguments(NUR_Inst* parm);
// Calls the function that initialises the global variables, where the front end has made one of its
// own for that.
TZC_ERR callInitializer(NUR_Shader* shader);

// ---- push_constants.cpp

// The range of push constants that holds the byte, or null.
const TZC_PUSH_CONST_RANGE* rangeAt(const TZC_SHADER_RESOURCE_LAYOUT& layout, uint32_t byte);
// The constant register gets the address where a range of push constants begins. Afterwards the
// code counts from there in a block that begins later in its range.
TZC_ERR countFromRanges(NUR_Shader* shader, const TZC_SHADER_RESOURCE_LAYOUT& layout);
// Says so of the addresses, when the blocks have them: their `offset` is where they begin.
void placeInRanges(NUR_Shader* shader, const TZC_SHADER_RESOURCE_LAYOUT& layout);
// Of a shader that was expanded before its layout was known: warns of push constants that are read
// where the layout has none.
void warnOfLostReads(const NUR_Shader* shader, const TZC_SHADER_RESOURCE_LAYOUT& layout);

// ---- symbols.cpp

TZC_ERR _tzcHLEXPAND_ExpandShaderSymbols(NUR_Shader* shader, const TZC_HW_CONFIG* hw);
// Takes the symbols that were flattened out of the shader's lists.
TZC_ERR dropFlattenedSymbols(NUR_Shader* shader);

// ---- computed_inputs.cpp

// The flags of an input or output that the code uses.
inline constexpr uint32_t kInUse = NUR_SYMFLAG_ENABLED | NUR_SYMFLAG_STATICALLY_USED;

// Gives the input its registers, and the shader the code for what the chip does not deliver.
TZC_ERR expandInput(NUR_Shader* shader, const TZC_HW_CONFIG* hw, NUR_Symbol* input);
// Finds or adds the uniform with the number of work groups.
TZC_ERR getGroupCount(NUR_Shader* shader, NUR_Symbol** outUniform);

// ---- feedback.cpp

// Lets transform feedback capture the leaves of a struct in place of it.
TZC_ERR captureLeaves(NUR_Shader* shader);

// ---- shared_memory.cpp

// Finds memory for the variables that a work group shares. Must be called before the symbols are
// expanded.
TZC_ERR shareMemory(NUR_Shader* shader, const TZC_HW_CONFIG* hw, TZC_MM* mm);
// Of a block whose memory is not bound. With a binding, its address would be that of the buffer
// which the application binds there.
void dropBinding(NUR_Symbol* block, const char* what);

// ---- operands.cpp; running them again changes nothing

TZC_ERR _tzcHLEXPAND_RewriteAllOperands(NUR_Shader* shader);
TZC_ERR _tzcHLEXPAND_RewriteInstOperands(NUR_Inst* inst);

// ---- split.cpp

// An atomic operation has the type of its destination, also where nobody wants what was in memory.
TZC_ERR giveAtomicDestination(NUR_Shader* shader, NUR_Inst* atomic);
// Afterwards the instruction, or what has come in its place, works on one register at a time.
TZC_ERR splitByRegisters(NUR_Inst* inst);

// ---- interface_index.cpp

// Afterwards every index into an input or output stays within one leaf.
TZC_ERR confineInterfaceIndices(NUR_Shader* shader);

}  // namespace tzc
