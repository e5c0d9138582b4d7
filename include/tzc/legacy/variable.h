/* The variables of a legacy shader. They name runs of temps, and so say how far an index can reach;
 * members of storage blocks are variables too. */
#ifndef TZC_LEGACY_VARIABLE_H
#define TZC_LEGACY_VARIABLE_H

#include "tzc/base.h"

TZC_BEGIN_DECLS

typedef struct ztSHADER ztSHADER;

#define ztVARIABLE_MAGIC 0x49524156u /* "VARI" */

typedef enum ztVARIABLE_CATEGORY {
    ztVARIABLE_NORMAL = 0,
    ztVARIABLE_STRUCT = 1,
    ztVARIABLE_BLOCK = 2,
    ztVARIABLE_BLOCK_MEMBER = 3,
    ztVARIABLE_IN_ARGUMENT = 7, /* these three have temps like a normal one */
    ztVARIABLE_OUT_ARGUMENT = 8,
    ztVARIABLE_INOUT_ARGUMENT = 9,
    ztVARIABLE_TOP_LEVEL_STRUCT = 10, /* an array of structures, also inside another one */
} ztVARIABLE_CATEGORY;

enum {
    ztVARIABLE_FLAG_LOCAL = 0x1,  /* optimisers leave what writes and copies it as it is */
    ztVARIABLE_FLAG_OUTPUT = 0x2, /* lies on the temps of an output */
    ztVARIABLE_FLAG_COMPILER_MADE = 0x10,
    ztVARIABLE_FLAG_UNUSED = 0x20,
    ztVARIABLE_FLAG_STATIC = 0x40, /* when shaders are merged, no other of its name is the same */
    ztVARIABLE_FLAG_EXTERN = 0x80, /* another shader defines it */
    ztVARIABLE_FLAG_POINTER = 0x100,
    ztVARIABLE_FLAG_PRECISE = 0x200,
    ztVARIABLE_FLAG_PER_VERTEX = 0x800,
    ztVARIABLE_FLAG_INLINED_ARGUMENT = 0x2000,
    ztVARIABLE_FLAG_WIDE_VECTOR = 0x4000, /* its last dimension counts parts of one vector */
};

/* Links are positions in the shader's array, or -1. */
typedef struct ztVARIABLE {
    uint32_t magic;
    uint16_t index;
    int16_t ownerBlock; /* position of its storage or io block */
    uint32_t category;
    int16_t firstChild;
    int16_t nextSibling;
    int16_t prevSibling;
    int16_t parent;
    uint32_t type;               /* for structures and blocks the index of a type name */
    uint16_t variableQualifiers; /* ztQUALIFIER_* */
    uint32_t precision;
    uint32_t flags;      /* ztVARIABLE_FLAG_* */
    int32_t arrayLength; /* -1: unsized */
    int32_t arrayDimCount;
    int32_t* arrayLengths;
    uint32_t tempIndex;  /* the first of its temps; a member of a storage block has none */
    int32_t arrayStride; /* in bytes, like all strides */
    int16_t matrixStrideInBlock;
    uint32_t topLevelArraySize; /* of the outermost array around a member of a storage block */
    int32_t topLevelArrayStride;
    int32_t memoryOffset; /* offset in its block, or in constant memory; else -1 */
    int16_t linkedIndex;  /* the same variable in the other stage of a link */
    int32_t nameLength;   /* or a ztBUILTIN_*, which is negative */
    char name[];
} ztVARIABLE;

/* What a front end says of a variable or a block. Where two names share a place, a variable has the
 * first, and a block the second. */
typedef struct ztDESCRIPTION {
    union {
        uint32_t category;
        uint32_t descWord; /* of a block: ztVARIABLE_BLOCK */
    };
    uint32_t type;
    int16_t firstMember;
    int16_t nextBlock; /* the next element of an array of blocks */
    union {
        int16_t prevSibling;
        int16_t prevBlock;
    };
    union {
        int16_t parent;
        int16_t descHalf; /* of a block: not read */
    };
    union {
        uint16_t typeNameIndex;
        uint32_t descIndex; /* of a block: saved with it, and not read */
    };
    uint32_t reserved20[3];
    uint8_t precision;
    uint8_t isArray : 2; /* from here on, anything but 0 is yes */
    uint8_t isLocal : 2;
    uint8_t isOutput : 2;
    uint8_t isPrecise : 2;
    uint8_t isPerVertex : 2;
    uint8_t reserved34 : 6;
    uint8_t reserved35;
    int32_t arrayLength;
    int32_t arrayDimCount;
    uint32_t reserved44;
    const int32_t* arrayLengths;
    uint32_t reserved56[2];
} ztDESCRIPTION;

/* What ztSHADER_UpdateVariable sets. */
enum {
    ztVARIABLE_UPDATE_TEMP = 1,
    ztVARIABLE_UPDATE_QUALIFIERS = 2,
};

/* A position may be null. */
TZC_API ztSTATUS ztSHADER_AddVariable(ztSHADER* shader, const char* name, uint32_t type,
                                      uint32_t arrayLength, uint32_t temp);
TZC_API ztSTATUS ztSHADER_AddVariableEx(ztSHADER* shader, const char* name, uint32_t type,
                                        int32_t dimensionCount, const int32_t* lengths,
                                        uint32_t temp, uint32_t category, uint8_t precision,
                                        uint16_t typeNameIndex, int16_t parent, int16_t prevSibling,
                                        int16_t* position);
TZC_API ztSTATUS ztSHADER_AddVariableEx1(ztSHADER* shader, const char* name, uint32_t temp,
                                         const ztDESCRIPTION* description, int16_t* position);
/* The links stay those of the other shader. */
TZC_API ztSTATUS ztSHADER_CopyVariable(ztSHADER* shader, const ztVARIABLE* variable,
                                       int16_t* position);
TZC_API ztSTATUS ztSHADER_ReallocateVariables(ztSHADER* shader, uint32_t size);
TZC_API ztSTATUS ztSHADER_UpdateVariable(ztSHADER* shader, uint32_t position, uint32_t field,
                                         uint32_t value);

TZC_API ztSTATUS ztSHADER_GetVariableCount(const ztSHADER* shader, uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetVariable(const ztSHADER* shader, uint32_t position,
                                      ztVARIABLE** variable);
/* Leaves the output alone when there is none. */
TZC_API ztSTATUS ztSHADER_GetVariableByName(const ztSHADER* shader, const char* name,
                                            uint16_t length, ztVARIABLE** variable);

/* The temps of the outermost array around the variable: all of them, or from the variable on. */
TZC_API ztSTATUS ztSHADER_GetVariableIndexingRange(const ztSHADER* shader,
                                                   const ztVARIABLE* variable, uint32_t whole,
                                                   uint32_t* first, uint32_t* end);
/* The row type of each temp from the variable on to the end of that range, at temp - base. */
TZC_API ztSTATUS ztSHADER_GetVariableTempTypes(const ztSHADER* shader, const ztVARIABLE* variable,
                                               uint32_t unused, uint32_t base, uint32_t* types);
/* One more than the last temp that a declaration or the code uses. */
TZC_API uint32_t ztSHADER_GetTempCount(const ztSHADER* shader);

TZC_END_DECLS

#ifdef __cplusplus
static_assert(sizeof(ztDESCRIPTION) == 64 && offsetof(ztDESCRIPTION, prevBlock) == 12);
static_assert(offsetof(ztDESCRIPTION, precision) == 32 &&
              offsetof(ztDESCRIPTION, arrayLength) == 36);
static_assert(offsetof(ztDESCRIPTION, arrayLengths) == 48);
#endif

#endif
