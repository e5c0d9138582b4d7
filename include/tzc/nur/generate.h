/* Code for whole values: constructing, clearing and assigning vectors, matrices, arrays and
 * structs, and finding the place that an access chain names.
 *
 * Instructions go in front of `before`, or to the end of the function when that is null or there
 * is none. After a failure those made so far stay. */
#ifndef TZC_NUR_GENERATE_H
#define TZC_NUR_GENERATE_H

#include "tzc/nur/nur.h"

TZC_BEGIN_DECLS

/* An index and a value are each given by a kind and a word, in two parameters:
 *
 *     kind                    word of an index                 word of a value
 *     NUR_GENKIND_IMMEDIATE   the index itself                 a constant's id
 *     NUR_GENKIND_NONE        the index itself                 a symbol's id
 *     any other               id of the symbol with it in x    a symbol's id
 *
 * Of an index, NONE and IMMEDIATE mean the same, so that two zeros are the index 0. A function that
 * takes an index and no kind takes the number. Indices count registers, but for those of access
 * chains. A sub-index is the column of a matrix, from 0 to 3, that begins at the index. */
#define NUR_GENKIND_NONE 0u /* also of an offset that an access chain does not have */
#define NUR_GENKIND_SYMBOL 3u
#define NUR_GENKIND_IMMEDIATE 12u
#define NUR_GENKIND_REGISTER 13u /* a symbol too: the new register of NUR_Shader_GenIndexAdd */

/* ---------------------------------------------------------------- construction and zeros */

/* With `zero` the values are not read. Those of a vector follow one another through its channels,
 * and must fill them; others are the columns, elements or fields. */
TZC_API TZC_ERR NUR_Shader_CompositeConstruct(NUR_Shader* shader, NUR_Function* function,
                                              NUR_Inst* before, uint32_t destId, uint32_t typeId,
                                              uint32_t zero, const uint32_t* valueIds,
                                              const uint32_t* valueKinds, uint32_t count);
TZC_API TZC_ERR NUR_Shader_GenZeroInit(NUR_Shader* shader, NUR_Function* function, NUR_Inst* before,
                                       uint32_t destId, uint32_t typeId);
TZC_API TZC_ERR NUR_Shader_GenZeroMove(NUR_Shader* shader, NUR_Function* function, NUR_Inst* before,
                                       uint32_t destId, uint32_t typeId, uint32_t subIndex,
                                       uint32_t index);
TZC_API TZC_ERR NUR_Shader_GenMatrixZeroInit(NUR_Shader* shader, NUR_Function* function,
                                             NUR_Inst* before, uint32_t destId, uint32_t typeId,
                                             uint32_t index);
TZC_API TZC_ERR NUR_Shader_GenArrayZeroInit(NUR_Shader* shader, NUR_Function* function,
                                            NUR_Inst* before, uint32_t destId, uint32_t typeId,
                                            uint32_t index);
TZC_API TZC_ERR NUR_Shader_GenStructZeroInit(NUR_Shader* shader, NUR_Function* function,
                                             NUR_Inst* before, uint32_t destId, uint32_t typeId,
                                             uint32_t index);

/* ---------------------------------------------------------------- single moves */

/* Writes the channels from `startChannel` on; the value must fit there. */
TZC_API TZC_ERR NUR_Shader_GenComponentMove(NUR_Shader* shader, NUR_Function* function,
                                            NUR_Inst* before, uint32_t destId,
                                            uint32_t destIndexKind, uint32_t destIndex,
                                            uint32_t valueKind, uint32_t valueId,
                                            uint32_t startChannel);
/* A scalar or vector. It is written to the channels from `enableShift` on. */
TZC_API TZC_ERR NUR_Shader_GenPartMove(NUR_Shader* shader, NUR_Function* function, NUR_Inst* before,
                                       uint32_t destId, uint32_t typeId, uint32_t destIndexKind,
                                       uint32_t destIndex, uint32_t valueKind, uint32_t valueId,
                                       uint32_t sourceIndexKind, uint32_t sourceIndex,
                                       uint32_t enableShift, uint32_t destSubIndex,
                                       uint32_t sourceSubIndex);
/* One move for a whole symbol of any type. */
TZC_API TZC_ERR NUR_Shader_GenSymbolMove(NUR_Shader* shader, NUR_Function* function,
                                         NUR_Inst* before, const NUR_Type* type, uint32_t destId,
                                         uint32_t sourceId, uint32_t destIndex);

/* ---------------------------------------------------------------- assignment */

/* Scalars, vectors and matrices. */
TZC_API TZC_ERR NUR_Shader_GenSimpleAssignment(NUR_Shader* shader, NUR_Function* function,
                                               NUR_Inst* before, const NUR_Type* type,
                                               uint32_t destId, uint32_t sourceId,
                                               uint32_t destIndexKind, uint32_t destIndex,
                                               uint32_t sourceIndexKind, uint32_t sourceIndex);
TZC_API TZC_ERR NUR_Shader_GenArrayAssignment(NUR_Shader* shader, NUR_Function* function,
                                              NUR_Inst* before, const NUR_Type* type,
                                              uint32_t destId, uint32_t sourceId,
                                              uint32_t destIndexKind, uint32_t destIndex,
                                              uint32_t sourceIndexKind, uint32_t sourceIndex);
TZC_API TZC_ERR NUR_Shader_GenStructAssignment(NUR_Shader* shader, NUR_Function* function,
                                               NUR_Inst* before, const NUR_Type* type,
                                               uint32_t destId, uint32_t sourceId,
                                               uint32_t destIndexKind, uint32_t destIndex,
                                               uint32_t sourceIndexKind, uint32_t sourceIndex);
/* The index plus the addend. An index in a register needs an instruction and a new register. */
TZC_API TZC_ERR NUR_Shader_GenIndexAdd(NUR_Shader* shader, NUR_Function* function, NUR_Inst* before,
                                       uint32_t addend, uint32_t kind, uint32_t value,
                                       uint32_t* outKind, uint32_t* outValue);

/* ---------------------------------------------------------------- access chains */

/* How a place is told depends on the options, and on which indices are symbols. In these examples i
 * and j are; s is a `struct { vec4 a; vec3 list[4]; }`, and v an array of such structs, one for
 * each vertex, with isPerVertexLoaded. The caller then writes the instruction on the right.
 *
 *     place             offset            component   vectorArray holds     to read it
 *
 *   In registers, where neither of the others applies:
 *     s.list[2].y       3                 1                                 MOV s[3].y
 *     s.list[i].y       1 + i             1                                 MOV s[offset].y
 *     s.list[2][j]      none              j           s.list[2]             MOV vectorArray[j]
 *     v[i].list[2][j]   3                 j           v[i].list[2]          MOV vectorArray[j]
 *
 *   In bytes, with inBytes:
 *     s.list[2].y       52                                                  LOAD s, 52
 *     s.list[i][j]      16 + 16*i + 4*j                                     LOAD s, offset
 *
 *   For ATTR_LD, with loadAttributes if any index is a symbol, be it that of the vertex:
 *     v[i].list[2].y    3                 1                                 ATTR_LD v, i, 3
 *     v[i].list[2]      3                 0                                 ATTR_LD v, i, 3
 *     v[i].list[j]      1 + j                                               ATTR_LD v, i, offset
 *     v[i].list[j].y    1                             v[i], register 1 + j  MOV vectorArray[offset]
 *
 * An offset that depends on a symbol is one too, and there is code that calculates it. An ATTR_LD
 * reads whole registers. Where j chooses one, a value of up to 8 bytes is therefore an element of
 * vectorArray, as in the last row, and the offset is the symbol that says which.
 *
 * For ATTR_LD a register is 16 bytes of the layout, whatever inBytes says, and the first begins
 * with the first member of the block.
 *
 * In an array of blocks without a stride, bytes count from the start of a block: the caller chooses
 * the block by the first index. */
typedef struct NUR_AccessChainOptions {
    uint32_t countElements; /* each value before the place counts as one register, even a matrix */
    uint32_t reserved;
    /* The first array index names a vertex, and is no part of the offset. vectorArray is filled
     * from the base itself, which must then be a copy of what that vertex has. */
    uint32_t isPerVertex;
    uint32_t loadAttributes;
    uint32_t inBytes;
    uint32_t isPerVertexLoaded; /* as isPerVertex, but vectorArray is filled from that vertex */
    uint32_t hasNoVertexIndex;  /* overrules both: the first index is one like the others */
} NUR_AccessChainOptions;

/* Kinds are NUR_GENKIND_IMMEDIATE, for numbers, and NUR_GENKIND_SYMBOL, as are those of the chain's
 * indices. An offset that the table has as none is of NUR_GENKIND_NONE. */
typedef struct NUR_AccessChainResult {
    uint32_t isValid;
    uint32_t vertexKind;
    uint32_t vertex; /* NUR_NONE when there is none */
    uint32_t offsetKind;
    uint32_t offset;
    uint32_t componentKind;
    uint32_t component;       /* NUR_NONE when there is none */
    uint32_t loadsAttributes; /* the place is told for ATTR_LD */
    NUR_Symbol* vectorArray;  /* a variable that the code fills; null when there is none */
    uint32_t arrayStride;     /* in bytes, of an array there whose type does not say its own */
    uint32_t matrixStride;    /* in bytes, of the last member on the way */
    uint32_t layoutFlags;     /* NUR_LayoutFlag */
    /* A whole column of a row-major matrix, in bytes: the components lie matrixStride apart. */
    uint32_t isRowMajorComponent;
} NUR_AccessChainResult;

/* The place in `baseSymbol` that the indices lead to, and the code that calculates it. `chainId`
 * tells the temporaries of one chain from those of others. `result` may be null. For front ends:
 * the library itself has no use for it. */
TZC_API TZC_ERR NUR_Operand_EvaluateOffsetByAccessChain(
    NUR_Shader* shader, NUR_Function* function, uint32_t chainId, NUR_Symbol* baseSymbol,
    uint32_t baseTypeId, const NUR_AccessChainOptions* options, const uint32_t* indexValues,
    const uint32_t* indexKinds, uint32_t count, NUR_AccessChainResult* result);

TZC_END_DECLS

#ifdef __cplusplus
static_assert(sizeof(NUR_AccessChainOptions) == 28);
static_assert(sizeof(NUR_AccessChainResult) == 56);
static_assert(offsetof(NUR_AccessChainResult, vectorArray) == 32);
#endif

#endif
