/* The inputs and outputs of a legacy shader, and those outputs that transform feedback captures.
 *
 * A record ends in its name. One with a built-in name has the negative id in place of the name's
 * length, and an empty name. Optional outputs of the functions may be null. */
#ifndef TZC_LEGACY_IO_H
#define TZC_LEGACY_IO_H

#include "tzc/base.h"

TZC_BEGIN_DECLS

typedef struct ztSHADER ztSHADER;

typedef enum ztBUILTIN_ID {
    ztBUILTIN_NONE = 0,
    ztBUILTIN_POSITION = -1,
    ztBUILTIN_POINT_SIZE = -2,
    ztBUILTIN_COLOR = -3,
    ztBUILTIN_FRONT_FACING = -4,
    ztBUILTIN_POINT_COORD = -5,
    ztBUILTIN_POSITION_W = -6,
    ztBUILTIN_DEPTH = -7,
    ztBUILTIN_FOG_FRAG_COORD = -8,
    ztBUILTIN_VERTEX_ID = -9,
    ztBUILTIN_INSTANCE_ID = -10,
    ztBUILTIN_GROUP_ID = -11,
    ztBUILTIN_LOCAL_ID = -12,
    ztBUILTIN_GLOBAL_ID = -13,
    ztBUILTIN_HELPER_INVOCATION = -14,
    ztBUILTIN_FRONT_COLOR = -15,
    ztBUILTIN_BACK_COLOR = -16,
    ztBUILTIN_FRONT_SECONDARY_COLOR = -17,
    ztBUILTIN_BACK_SECONDARY_COLOR = -18,
    ztBUILTIN_TEX_COORD = -19,
    ztBUILTIN_SUBSAMPLE_DEPTH = -20,
    ztBUILTIN_PER_VERTEX = -21,
    ztBUILTIN_IN = -22,
    ztBUILTIN_OUT = -23,
    ztBUILTIN_INVOCATION_ID = -24,
    ztBUILTIN_PATCH_VERTICES_IN = -25,
    ztBUILTIN_PRIMITIVE_ID = -26,
    ztBUILTIN_TESS_LEVEL_OUTER = -27,
    ztBUILTIN_TESS_LEVEL_INNER = -28,
    ztBUILTIN_LAYER = -29,
    ztBUILTIN_PRIMITIVE_ID_IN = -30,
    ztBUILTIN_TESS_COORD = -31,
    ztBUILTIN_SAMPLE_ID = -32,
    ztBUILTIN_SAMPLE_POSITION = -33,
    ztBUILTIN_SAMPLE_MASK_IN = -34,
    ztBUILTIN_SAMPLE_MASK = -35,
    ztBUILTIN_IN_POSITION = -36,
    ztBUILTIN_IN_POINT_SIZE = -37,
    ztBUILTIN_BOUNDING_BOX = -38,
    ztBUILTIN_LAST_FRAG_DATA = -39,
    ztBUILTIN_CLUSTER_ID = -40,
    ztBUILTIN_COUNT = 40,
} ztBUILTIN_ID;

/* shaderMode; any other value is smooth. */
typedef enum ztINTERPOLATION {
    ztINTERPOLATE_SMOOTH = 0,
    ztINTERPOLATE_FLAT = 1,
    ztINTERPOLATE_NO_PERSPECTIVE = 2,
} ztINTERPOLATION;

#define ztATTRIBUTE_MAGIC 0x52545441u /* "ATTR" */
#define ztOUTPUT_MAGIC 0x5054554fu    /* "OUTP" */
#define ztNO_TEMP 0xffffffffu

enum {
    ztATTRIBUTE_FLAG_TEXTURE = 0x1,         /* of a point, x and y are the point coordinate */
    ztATTRIBUTE_FLAG_PACKED_AWAY = 0x2,     /* lies in the free components of another attribute */
    ztATTRIBUTE_FLAG_ALWAYS_USED = 0x4,     /* has registers even if no code reads it */
    ztATTRIBUTE_FLAG_UNUSED = 0x8,          /* the linked code does not read it */
    ztATTRIBUTE_FLAG_TEXTURE_BIT_15 = 0x10, /* of `texture` in AddAttribute */
    ztATTRIBUTE_FLAG_PER_PATCH = 0x20,
    ztATTRIBUTE_FLAG_POINT_COORD = 0x40,    /* like TEXTURE, for z and w, after packing */
    ztATTRIBUTE_FLAG_FEEDS_POSITION = 0x80, /* the position is computed from it */
    ztATTRIBUTE_FLAG_ENABLED = 0x100,       /* the driver must feed it */
    ztATTRIBUTE_FLAG_INVARIANT = 0x200,
    ztATTRIBUTE_FLAG_PER_VERTEX_ARRAY = 0x400,
    ztATTRIBUTE_FLAG_PRECISE = 0x800,
    ztATTRIBUTE_FLAG_BLOCK_MEMBER = 0x1000,
    ztATTRIBUTE_FLAG_INSTANCE_MEMBER = 0x2000, /* the name begins with the instance's */
    ztATTRIBUTE_FLAG_CENTROID = 0x4000,
    ztATTRIBUTE_FLAG_SAMPLE = 0x8000,
    ztATTRIBUTE_FLAG_NOT_PER_VERTEX = 0x10000, /* though its stage needs an array */
    ztATTRIBUTE_FLAG_STATICALLY_USED = 0x20000,
    ztATTRIBUTE_FLAG_EMULATED_CENTROID = 0x40000, /* with CENTROID: a library function finds it */
    ztATTRIBUTE_FLAG_COMPILER_MADE = 0x80000,
    ztATTRIBUTE_FLAG_IS_POSITION = 0x100000, /* is copied straight into it */
    ztATTRIBUTE_FLAG_DRIVER_LOCATION = 0x200000,
    ztATTRIBUTE_FLAG_SHARES_LOCATION = 0x400000, /* with an earlier attribute */
    ztATTRIBUTE_FLAG_OWNS_REGISTERS = 0x800000,  /* inputIndex is not that of another attribute */
};

/* The neighbours of an attribute or output among the members of its io block; -1 for none. */
typedef struct ztMEMBER_LINKS {
    int16_t next;
    int16_t previous;
} ztMEMBER_LINKS;

typedef struct ztATTRIBUTE {
    uint32_t magic;
    uint16_t index; /* in the shader's array */
    uint32_t type;
    uint32_t precision;
    uint32_t arrayLength; /* 1 for what is no array */
    uint32_t isArray;
    uint32_t flags; /* ztATTRIBUTE_FLAG_* */
    /* First hardware register, or -1, as for inputs that a link at level 2 has put into one.
     * Loading brings back the vertex stage's. */
    int32_t inputIndex;
    uint32_t shaderMode;        /* ztINTERPOLATION */
    uint32_t componentModes[4]; /* the same for each component, since packing joins attributes */
    int32_t location;
    int32_t fieldIndex; /* the front end's, or -1 for none; it must agree between stages */
    int32_t ioBlockIndex;
    uint32_t linkWord; /* not read: it only travels with the shader */
    ztMEMBER_LINKS memberLinks;
    int16_t linkHalf; /* position of its variable, whose name must agree between stages; or -1 */
    int32_t nameLength;
    char name[];
} ztATTRIBUTE;

/* What has the name of an attribute's flag means the same. */
enum {
    ztOUTPUT_FLAG_ALWAYS_USED = 0x2,
    ztOUTPUT_FLAG_CAPTURED = 0x8, /* by transform feedback */
    ztOUTPUT_FLAG_PER_VERTEX_ARRAY = 0x10,
    ztOUTPUT_FLAG_PER_PATCH = 0x20,
    ztOUTPUT_FLAG_ARRAY = 0x40,
    ztOUTPUT_FLAG_POSITION = 0x80,
    ztOUTPUT_FLAG_INVARIANT = 0x200,
    ztOUTPUT_FLAG_PRECISE = 0x400,
    ztOUTPUT_FLAG_BLOCK_MEMBER = 0x800,
    ztOUTPUT_FLAG_INSTANCE_MEMBER = 0x1000,
    ztOUTPUT_FLAG_CENTROID = 0x2000,
    ztOUTPUT_FLAG_SAMPLE = 0x4000,
    ztOUTPUT_FLAG_NOT_PER_VERTEX = 0x8000,
    ztOUTPUT_FLAG_STATICALLY_USED = 0x10000,
};

/* An array has one record for each element, one after the other. */
typedef struct ztOUTPUT {
    uint32_t magic;
    uint16_t index;
    uint32_t declaredType;
    uint32_t type; /* packing may widen it */
    uint32_t precision;
    uint32_t tempIndex; /* or ztNO_TEMP */
    uint32_t flags;     /* ztOUTPUT_FLAG_* */
    uint32_t arrayLength;
    uint32_t arrayIndex; /* the element that this record is */
    uint32_t shaderMode;
    int32_t location;
    uint32_t renderTarget; /* of a linked colour: its number among them */
    uint32_t fieldIndex;   /* this and the next four as in an attribute */
    int32_t ioBlockIndex;
    uint32_t linkWord;
    ztMEMBER_LINKS memberLinks;
    int16_t linkHalf;
    uint32_t layoutQualifier; /* ztBLEND_*: the advanced blend equations that it may be used with */
    int32_t nameLength;
    char name[];
} ztOUTPUT;

/* ztSHADER.feedbackBufferMode. */
enum {
    ztFEEDBACK_INTERLEAVED = 0,
    ztFEEDBACK_SEPARATE = 1, /* each varying has a buffer; a chip with TZC_HW_STREAM_OUT has four */
};

typedef struct ztFEEDBACK_VARYING {
    char* name;
    uint32_t elementCount;  /* how many are captured */
    uint32_t isWholeOutput; /* all of them */
    uint32_t isArray;
    ztOUTPUT* output;     /* the first that is captured */
    uint32_t isIndexed;   /* a built-in name with a bracket */
    int32_t element;      /* the number in the bracket, or -1 */
    uint32_t endOfBuffer; /* the next varying goes to another buffer */
} ztFEEDBACK_VARYING;

/* What linking works out for a varying. */
typedef struct ztFEEDBACK_INFO {
    ztOUTPUT* output;
    uint32_t byteSize;
    uint32_t rows;
    uint32_t isArray;
    uint32_t* cell; /* a word that goes with the record; no code here reads it */
} ztFEEDBACK_INFO;

/* The id of "gl_" or "#" and a key; 0 for any other name. */
TZC_API int32_t ztSHADER_GetBuiltinId(const char* name);
/* As the shader's language calls this input or output; null for ids without a name. */
TZC_API const char* ztSHADER_GetBuiltinNameString(const ztSHADER* shader, int32_t id,
                                                  uint32_t isInput);
TZC_API const char* ztSHADER_GetCanonicalBuiltinName(int32_t id);

TZC_API ztSTATUS ztSHADER_AddAttribute(ztSHADER* shader, const char* name, uint32_t type,
                                       uint32_t arrayLength, uint32_t texture, uint32_t shaderMode,
                                       uint32_t precision, ztATTRIBUTE** attribute);
/* The location and the fieldIndex are -1 where there is none. */
TZC_API ztSTATUS ztSHADER_AddAttributeWithLocation(
    ztSHADER* shader, const char* name, uint32_t type, uint32_t precision, uint32_t arrayLength,
    uint32_t isArray, uint32_t texture, uint32_t shaderMode, int32_t location, int32_t fieldIndex,
    uint32_t isInvariant, uint32_t isPrecise, ztATTRIBUTE** attribute);
TZC_API ztSTATUS ztSHADER_ReallocateAttributes(ztSHADER* shader, uint32_t size);
TZC_API ztSTATUS ztSHADER_GetAttributeCount(const ztSHADER* shader, uint32_t* count);
/* Behind the attributes come those of gl_VertexID and gl_InstanceID, which counting makes. */
TZC_API ztSTATUS ztSHADER_GetAttributeAndBuiltinInputCount(ztSHADER* shader, uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetAttribute(const ztSHADER* shader, uint32_t index,
                                       ztATTRIBUTE** attribute);
/* Null when there is none. No name, or a built-in id for the length, matches the length alone. */
TZC_API ztSTATUS ztSHADER_GetAttributeByName(const ztSHADER* shader, const char* name,
                                             int32_t length, ztATTRIBUTE** attribute);
/* The register that a linked vertex shader reads its ids from: gl_VertexID in x, and gl_InstanceID
   in y. The states tell the chip, so this is for debuggers. -1 when it reads none, or the chip has
   special registers for them. */
TZC_API int32_t ztSHADER_GetVertexInstIdInputIndex(const ztSHADER* shader);
TZC_API ztSTATUS ztSHADER_SetAttrLocationByDriver(ztSHADER* shader, const char* name,
                                                  int32_t location);

TZC_API ztSTATUS ztATTRIBUTE_SetPrecision(ztATTRIBUTE* attribute, uint32_t precision);
TZC_API ztSTATUS ztATTRIBUTE_GetPrecision(const ztATTRIBUTE* attribute, uint32_t* precision);
TZC_API ztSTATUS ztATTRIBUTE_GetLocation(const ztATTRIBUTE* attribute, int32_t* location);
TZC_API ztSTATUS ztATTRIBUTE_GetIndex(const ztATTRIBUTE* attribute, uint16_t* index);
TZC_API ztSTATUS ztATTRIBUTE_IsEnabled(const ztATTRIBUTE* attribute, uint32_t* isEnabled);
TZC_API ztSTATUS ztATTRIBUTE_IsPerPatch(const ztATTRIBUTE* attribute, uint32_t* isPerPatch);
TZC_API ztSTATUS ztATTRIBUTE_IsSample(const ztATTRIBUTE* attribute, uint32_t* isSample);
TZC_API ztSTATUS ztATTRIBUTE_IsPosition(const ztATTRIBUTE* attribute, uint32_t* feedsPosition,
                                        uint32_t* isPosition);
TZC_API ztSTATUS ztATTRIBUTE_GetType(const ztSHADER* shader, const ztATTRIBUTE* attribute,
                                     uint32_t* type, uint32_t* arrayLength);
TZC_API ztSTATUS ztATTRIBUTE_GetName(const ztSHADER* shader, const ztATTRIBUTE* attribute,
                                     uint32_t isInput, uint32_t* length, const char** name);
/* A member of an io block has the block's name for the instance's. The caller frees the text
 * with ztoOS_Free. */
TZC_API ztSTATUS ztATTRIBUTE_GetNameEx(const ztSHADER* shader, const ztATTRIBUTE* attribute,
                                       uint32_t* length, char** name);

/* Elements take temps in a row; ztSHADER_AddOutputIndexed moves them. What is no array has 1. */
TZC_API ztSTATUS ztSHADER_AddOutput(ztSHADER* shader, const char* name, uint32_t type,
                                    uint32_t arrayLength, uint32_t temp, uint32_t precision);
/* The location and the fieldIndex are -1 where there is none. */
TZC_API ztSTATUS ztSHADER_AddOutputWithLocation(ztSHADER* shader, const char* name, uint32_t type,
                                                uint32_t precision, uint32_t isArray,
                                                uint32_t arrayLength, uint32_t temp,
                                                uint32_t shaderMode, int32_t location,
                                                int32_t fieldIndex, uint32_t isInvariant,
                                                uint32_t unused, ztOUTPUT** output);
TZC_API ztSTATUS ztSHADER_AddOutputIndexed(ztSHADER* shader, const char* name, uint32_t element,
                                           uint32_t temp);
TZC_API ztSTATUS ztSHADER_ReallocateOutputs(ztSHADER* shader, uint32_t size);
TZC_API ztSTATUS ztSHADER_GetOutputCount(const ztSHADER* shader, uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetOutput(const ztSHADER* shader, uint32_t index, ztOUTPUT** output);
/* These three give null when there is none. */
TZC_API ztSTATUS ztSHADER_GetOutputByName(const ztSHADER* shader, const char* name, int32_t length,
                                          ztOUTPUT** output);
TZC_API ztSTATUS ztSHADER_GetOutputByTempIndex(const ztSHADER* shader, uint32_t temp,
                                               ztOUTPUT** output);
TZC_API ztSTATUS ztSHADER_GetOutputByBuiltinId(const ztSHADER* shader, int32_t id,
                                               ztOUTPUT** output);
TZC_API ztSTATUS ztSHADER_GetOutputIndexByOutput(const ztSHADER* shader, const ztOUTPUT* output,
                                                 uint16_t* index);
TZC_API int32_t ztSHADER_GetOutputDefaultLocation(const ztSHADER* shader); /* if none is given */

TZC_API ztSTATUS ztOUTPUT_GetType(const ztOUTPUT* output, uint32_t* type, uint32_t* arrayLength);
TZC_API ztSTATUS ztOUTPUT_GetIndex(const ztOUTPUT* output, uint32_t* temp);
TZC_API ztSTATUS ztOUTPUT_GetLocation(const ztOUTPUT* output, int32_t* location);
TZC_API ztSTATUS ztOUTPUT_SetLayoutQualifier(ztOUTPUT* output, uint32_t qualifier);
TZC_API ztSTATUS ztOUTPUT_GetLayoutQualifier(const ztOUTPUT* output, uint32_t* qualifier);
TZC_API ztSTATUS ztOUTPUT_GetName(const ztSHADER* shader, const ztOUTPUT* output, uint32_t isInput,
                                  uint32_t* length, const char** name);
TZC_API ztSTATUS ztOUTPUT_GetNameEx(const ztSHADER* shader, const ztOUTPUT* output,
                                    uint32_t* length, char** name);

/* Replaces the varyings, of which the next link takes note; a failure leaves none. "gl_NextBuffer"
 * among the names ends a buffer. No output may be captured twice. */
TZC_API ztSTATUS ztSHADER_SetTransformFeedbackVarying(ztSHADER* shader, uint32_t count,
                                                      const char* const* names, uint32_t mode);
TZC_API ztSTATUS ztSHADER_GetTransformFeedbackVaryingCount(const ztSHADER* shader, uint32_t* count);
TZC_API ztSTATUS ztSHADER_GetTransformFeedbackVarying(const ztSHADER* shader, uint32_t index,
                                                      const char** name, uint32_t* length,
                                                      uint32_t* type, uint32_t* isArray,
                                                      uint32_t* arrayLength);
/* Adds to the offset of each buffer the bytes that one vertex takes there. Only "gl_NextBuffer"
 * ends one, so for ztFEEDBACK_SEPARATE the next function is the right one. Where nothing is
 * captured, both give ztSTATUS_INVALID_DATA, and no word of it. */
TZC_API ztSTATUS ztSHADER_GetTransformFeedbackVaryingStride(const ztSHADER* shader,
                                                            uint32_t* offsets);
TZC_API ztSTATUS ztSHADER_GetTransformFeedbackVaryingStrideSeparate(const ztSHADER* shader,
                                                                    uint32_t index, uint32_t* size);

TZC_END_DECLS

#ifdef __cplusplus
static_assert(sizeof(ztFEEDBACK_VARYING) == 48 && sizeof(ztFEEDBACK_INFO) == 32);
#endif

#endif
