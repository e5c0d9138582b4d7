/* Debug information of a shader: its source-level entities as a tree, the line of each machine
 * instruction, and where its variables live while it runs.
 *
 * Front ends build the tree and the software locations, debuggers ask for lines, variables and the
 * call stack. Ids and indices are 16 bits wide. Saved shaders hold the records as they are here.
 *
 * The last instruction and the last register belong to a range (endPc, regLast), and so does the
 * last line; a range of bytes ends in front of memEnd or offsetEnd. */
#ifndef TZC_DEBUGINFO_H
#define TZC_DEBUGINFO_H

#include "tzc/base.h"

#define TZC_DI_NONE 0xFFFFu /* no entry, no location */
#define TZC_DI_NO_NAME 0xFFFFFFFFu

/* What an entry stands for. */
enum {
    TZC_DI_TAG_INVALID = 0,
    TZC_DI_TAG_COMPILATION_UNIT = 1,
    TZC_DI_TAG_VARIABLE = 2,
    TZC_DI_TAG_SUBPROGRAM = 3,
    TZC_DI_TAG_LEXICAL_BLOCK = 4,
    TZC_DI_TAG_PARAMETER = 5,
    TZC_DI_TAG_CONSTANT = 6,
    TZC_DI_TAG_TYPE = 7,
};
#define TZC_DI_ALL_TAGS 0xFFFFFFFFu

/* Step modes. The debugger's others have no meaning here. */
enum {
    TZC_DI_STEP_OUT = 3, /* tzcDIGetSrcLineByPC gives the line that the call returns to */
};

/* Result of tzcDIConstructContext when debug information is switched off. */
enum {
    TZC_DI_NOT_REQUESTED = 15,
};

/* An entry of the tree. The front end fills what follows `endLine`, but for the pcs of subprograms:
 * these come from the compile. */
typedef struct TZC_DIE {
    uint16_t id;
    uint16_t reserved2;
    uint32_t tag;
    uint16_t parent;
    uint16_t firstChild;
    uint16_t nextSibling;
    uint16_t reserved14;
    uint32_t name; /* offset in the string table, or TZC_DI_NO_NAME */
    uint8_t sourceId;
    uint8_t column;
    uint16_t line;    /* of a scope: its first line */
    uint16_t endLine; /* last line of a scope */
    uint16_t reserved26;
    union {
        uint16_t firstSWLoc; /* variables and parameters */
        __extension__ struct {
            uint16_t startPc; /* subprograms */
            uint16_t endPc;
        };
        uint32_t definedTypeId; /* types */
    };
    /* A dump shows the type words in the order of their numbers. */
    int32_t typeWord2;         /* variables: number of array dimensions, at most 4 */
    uint32_t typeWords3to6[4]; /* variables: their lengths, the outermost first */
    uint32_t primitiveTypeId;  /* types: 0 when another entry defines the type */
    uint32_t typeWord0;        /* variables: 0 when only their members have locations */
    uint32_t typeWord1;        /* variables: NUR_TYPE_* of an element */
} TZC_DIE;

/* Machine instructions startPc to endPc come from one place in the source. */
typedef struct TZC_DI_LINE_ENTRY {
    uint32_t source; /* bits 5..0 source number, 15..6 column, 31..16 line */
    uint16_t startPc;
    uint16_t endPc;
} TZC_DI_LINE_ENTRY;

/* Where (a part of) a variable lives in the compiler's registers or memory. */
typedef struct TZC_DI_SW_LOCATION {
    uint16_t id;
    uint16_t next; /* further location of the same variable */
    uint32_t isRegister;
    uint32_t isUniform;   /* memory: 1 for a uniform block, 0 for a storage block */
    uint16_t regFirst;    /* memory: the block */
    uint16_t regLast;     /* memory: the element of an array of blocks */
    uint16_t channelMask; /* registers: the components in use */
    uint16_t reserved18;
    uint16_t memStart; /* memory: byte range */
    uint16_t memEnd;
    uint16_t firstHWLoc;
    uint16_t reserved26;
} TZC_DI_SW_LOCATION;

/* A place in the hardware, and what a query for a variable gives for each of its locations. */
typedef struct TZC_DI_VARIABLE_LOCATION {
    uint32_t isRegister;
    uint32_t isConstant; /* constant registers, else temporary ones */
    uint16_t regFirst;   /* memory: the register that holds the base address */
    uint16_t regLast;
    uint16_t channelMask;
    uint16_t reserved14;
    uint16_t offsetStart; /* memory: byte range */
    uint16_t offsetEnd;
} TZC_DI_VARIABLE_LOCATION;

/* Where a software location lives in the hardware while instructions startPc to endPc run. */
typedef struct TZC_DI_HW_LOCATION {
    uint16_t id;
    uint16_t next; /* further location of the same software location */
    uint16_t startPc;
    uint16_t endPc;
    TZC_DI_VARIABLE_LOCATION place;
} TZC_DI_HW_LOCATION;

/* One level of the call stack. */
typedef struct TZC_DI_FRAME {
    uint16_t reserved0[4];
    uint32_t returnPc; /* of the call that this frame waits for, plus one; 0 in the top frame */
    uint32_t reserved12;
    TZC_DIE* subprogram;
} TZC_DI_FRAME;

#define TZC_DI_MAX_FRAMES 4

typedef ztSTATUS (*TZC_DI_ALLOCATE)(void* os, size_t size, void** memory);
typedef ztSTATUS (*TZC_DI_FREE)(void* os, void* memory);

typedef struct TZC_DI_CONTEXT {
    uint32_t enableWord; /* 1 from the front end; with 0 only a compilation unit is added */
    uint32_t reserved4;
    TZC_DI_ALLOCATE allocate;
    TZC_DI_FREE free;

    char* strings; /* zero-terminated names one after another */
    uint32_t stringCapacity;
    uint32_t stringSize;

    TZC_DIE* dies;
    uint16_t dieCapacity;
    uint16_t dieCount;
    uint32_t reserved52;

    TZC_DI_LINE_ENTRY* lines;
    uint32_t lineCount;
    uint32_t reserved68;

    TZC_DI_HW_LOCATION* hwLocs;
    uint16_t hwLocCapacity;
    uint16_t hwLocCount;
    uint32_t reserved84;

    TZC_DI_SW_LOCATION* swLocs;
    uint16_t swLocCapacity;
    uint16_t swLocCount;
    uint32_t reserved100;

    uint16_t cuDie; /* the compilation unit, root of the tree */
    uint16_t reserved106[3];
    char* textBuffer; /* 256 bytes in which dumped lines are composed */

    TZC_DI_FRAME frames[TZC_DI_MAX_FRAMES];
    int32_t callDepth; /* index of the top frame, -1 when the stack is empty */
    uint32_t stepMode;
} TZC_DI_CONTEXT;

TZC_BEGIN_DECLS

/* Null callbacks stand for the platform's. Returns TZC_DI_NOT_REQUESTED and no context when option
 * word 47 is 0. The caller destroys a context, and a copy of one, unless a shader owns it. */
TZC_API ztSTATUS tzcDIConstructContext(TZC_DI_ALLOCATE allocate, TZC_DI_FREE free,
                                       TZC_DI_CONTEXT** out);
TZC_API void tzcDIDestroyContext(TZC_DI_CONTEXT* context);
TZC_API ztSTATUS tzcDICopyDebugInfo(const TZC_DI_CONTEXT* source, TZC_DI_CONTEXT** copy);

/* The tree. An added entry becomes the last child of its parent. The result is its id, or
 * TZC_DI_NONE. Pointers to entries hold until the next entry is added. */
TZC_API uint16_t tzcDIAddDIE(TZC_DI_CONTEXT* context, uint32_t tag, uint16_t parent,
                             const char* name, uint32_t sourceId, uint32_t line, uint32_t endLine,
                             uint32_t column);
TZC_API TZC_DIE* tzcDIGetDIE(const TZC_DI_CONTEXT* context, uint16_t id);
TZC_API uint16_t tzcDIGetDIEType(TZC_DI_CONTEXT* context); /* adds a type entry */

/* Software locations, with the same rules. */
TZC_API uint16_t tzcDIAddSWLoc(TZC_DI_CONTEXT* context);
TZC_API TZC_DI_SW_LOCATION* tzcDIGetSWLoc(const TZC_DI_CONTEXT* context, uint16_t index);
/* Registers first to last turned out to be the uniform in newRegister. */
TZC_API void tzcDIChangeUniformSWLoc(TZC_DI_CONTEXT* context, uint16_t first, uint16_t last,
                                     uint16_t newRegister);

/* The line table, as long as the instructions need it. A table of another size is replaced. */
TZC_API ztSTATUS tzcDIAllocLineTable(TZC_DI_CONTEXT* context, uint32_t entryCount);
TZC_API ztSTATUS tzcDISetLineTableEntry(TZC_DI_CONTEXT* context, uint32_t index, uint32_t source,
                                        uint32_t startPc, uint32_t endPc);

/* Dumps to the console. Bit 1 << tag of the mask selects the entries with that tag. */
TZC_API void tzcDIDumpDIE(TZC_DI_CONTEXT* context, uint16_t id, uint32_t depth, uint32_t tagMask);
TZC_API void tzcDIDumpDIETree(TZC_DI_CONTEXT* context, uint16_t id, uint32_t tagMask);
TZC_API void tzcDIDumpLineTable(const TZC_DI_CONTEXT* context);

/* Queries. Returns 1 and the line when an instruction at the pc has one, else 0. */
TZC_API uint32_t tzcDIGetSrcLineByPC(const TZC_DI_CONTEXT* context, uint32_t pc, uint32_t* line);
/* The first run of instructions of a line; returns its end, TZC_DI_NONE when the line has none. */
TZC_API uint32_t tzcDIGetPCBySrcLine(const TZC_DI_CONTEXT* context, uint32_t line, uint32_t ignored,
                                     uint32_t* startPc, uint32_t* endPc);
/* The next line from `line` on that has instructions, and its first and last entry in the line
 * table. `first` is TZC_DI_NONE, and the others stay as they are, when there is none. */
TZC_API void tzcDIGetNearPCBySrcLine(const TZC_DI_CONTEXT* context, uint32_t line,
                                     uint32_t* foundLine, uint32_t* first, uint32_t* last);
/* Where the function starts, or the first code of its lines when it was inlined, or TZC_DI_NONE. */
TZC_API uint32_t tzcDIGetPCByFuncName(const TZC_DI_CONTEXT* context, const char* name);
/* One element of `locations` for each software location of the variable; an element stays as it is
 * when the variable has no place at the pc. Null `locations`: only the count. Returns 1 or 0. */
TZC_API uint32_t tzcDIGetVaribleLocByNameAndPC(const TZC_DI_CONTEXT* context, uint32_t pc,
                                               const char* name,
                                               TZC_DI_VARIABLE_LOCATION* locations,
                                               uint32_t* count);

/* Call stack. The first push has returnPc 0; the first frame is never popped. */
TZC_API void tzcDIPushCallStack(TZC_DI_CONTEXT* context, uint32_t returnPc, uint32_t pc);
TZC_API void tzcDIPopCallStack(TZC_DI_CONTEXT* context);
/* The index of the top frame, 0xffffffff when the stack is empty. */
TZC_API uint32_t tzcDIGetCallStackDepth(const TZC_DI_CONTEXT* context);
/* Looks at frame i + 1. Out pointers may be null; nothing is stored when there is no such frame. */
TZC_API void tzcDIGetStackFrameInfo(const TZC_DI_CONTEXT* context, int32_t i, uint32_t* id,
                                    uint32_t* returnPc, char* nameBuffer, uint32_t nameSize);
/* Sets the step mode, unless `gate` is negative. */
TZC_API void tzcDIStep(TZC_DI_CONTEXT* context, int32_t gate, uint32_t mode);

TZC_END_DECLS

#ifdef __cplusplus
static_assert(sizeof(TZC_DIE) == 64 && offsetof(TZC_DIE, name) == 16 &&
              offsetof(TZC_DIE, firstSWLoc) == 28 && offsetof(TZC_DIE, endPc) == 30 &&
              offsetof(TZC_DIE, typeWord2) == 32 && offsetof(TZC_DIE, typeWord1) == 60);
static_assert(sizeof(TZC_DI_LINE_ENTRY) == 8);
static_assert(sizeof(TZC_DI_SW_LOCATION) == 28 && offsetof(TZC_DI_SW_LOCATION, regFirst) == 12 &&
              offsetof(TZC_DI_SW_LOCATION, firstHWLoc) == 24);
static_assert(sizeof(TZC_DI_VARIABLE_LOCATION) == 20 &&
              offsetof(TZC_DI_VARIABLE_LOCATION, channelMask) == 12);
static_assert(sizeof(TZC_DI_HW_LOCATION) == 28 && offsetof(TZC_DI_HW_LOCATION, place) == 8);
static_assert(sizeof(TZC_DI_FRAME) == 24 && offsetof(TZC_DI_FRAME, subprogram) == 16);
static_assert(sizeof(TZC_DI_CONTEXT) == 224 && offsetof(TZC_DI_CONTEXT, strings) == 24 &&
              offsetof(TZC_DI_CONTEXT, dies) == 40 && offsetof(TZC_DI_CONTEXT, lines) == 56 &&
              offsetof(TZC_DI_CONTEXT, hwLocs) == 72 && offsetof(TZC_DI_CONTEXT, swLocs) == 88 &&
              offsetof(TZC_DI_CONTEXT, cuDie) == 104 && offsetof(TZC_DI_CONTEXT, frames) == 120 &&
              offsetof(TZC_DI_CONTEXT, callDepth) == 216);
#endif

#endif
