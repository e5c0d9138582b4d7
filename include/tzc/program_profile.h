/* What a linked program and a compiled kernel deliver: the profiles of their stages, and the tables
 * that tie them to what an application binds.
 *
 * The caller owns the record; all it points to is the record's, allocated through ztoOS_Allocate,
 * but for pointers to entries of a stage's profile in the same record, which own nothing. Arrays by
 * stage follow TZC_PEP_STAGE. The ordinal of an entry is its place in its table. */
#ifndef TZC_PROGRAM_PROFILE_H
#define TZC_PROGRAM_PROFILE_H

#include "tzc/nur/nur.h"
#include "tzc/profile.h"

TZC_BEGIN_DECLS

typedef enum TZC_PEP_CLIENT {
    TZC_PEP_CLIENT_GL = 1,
    TZC_PEP_CLIENT_VK = 2,
} TZC_PEP_CLIENT;

typedef enum TZC_PEP_STAGE {
    TZC_PEP_STAGE_VERTEX = 0,
    TZC_PEP_STAGE_TESS_CONTROL = 1,
    TZC_PEP_STAGE_TESS_EVALUATION = 2,
    TZC_PEP_STAGE_GEOMETRY = 3,
    TZC_PEP_STAGE_FRAGMENT = 4,
    TZC_PEP_STAGE_COMPUTE = 5,
    TZC_PEP_STAGE_COUNT = 6,
} TZC_PEP_STAGE;

/* ---------------------------------------------------------------- attributes, fragment outputs */

typedef enum TZC_COMPONENT_FLAG {
    TZC_COMPONENT_FLOAT = 0x1,
    TZC_COMPONENT_SIGNED = 0x2,
    TZC_COMPONENT_UNSIGNED = 0x4,
} TZC_COMPONENT_FLAG;

typedef struct TZC_PROG_ATTRIBUTE_ENTRY {
    uint32_t type;           /* NUR type id; of an array's elements */
    uint32_t componentFlags; /* TZC_COMPONENT_FLAG */
    char* name;
    uint32_t nameLength;
    uint32_t arrayLength; /* 1 for what is no array, and for an unsized one */
    uint32_t ordinal;
    TZC_IO_REG_MAPPING* mapping;
    uint32_t* locations; /* one a register */
    uint32_t countOfLocations;
    uint32_t countOfValidLocations;
    uint32_t validLocationMask;
} TZC_PROG_ATTRIBUTE_ENTRY;

typedef struct TZC_PROG_FRAGOUT_ENTRY {
    uint32_t type;
    uint32_t componentFlags;
    char* name;
    uint32_t nameLength;
    uint32_t reserved;
    uint32_t ordinal;
    TZC_IO_REG_MAPPING* mapping;
    uint32_t* locations;
    uint32_t countOfLocations;
    uint32_t countOfValidLocations;
    uint32_t validLocationMask;
} TZC_PROG_FRAGOUT_ENTRY;

/* ---------------------------------------------------------------- Vulkan */

/* Every entry of a descriptor set begins with this. */
typedef struct TZC_PROG_VK_ENTRY {
    TZC_PROG_VK_BINDING binding; /* identifies the entry */
    uint32_t ordinal;
    uint32_t stageMask; /* stages that declare it */
    /* Stages that use it. What the entry says of places in any other stage means nothing. */
    uint32_t activeStageMask;
} TZC_PROG_VK_ENTRY;

typedef struct TZC_PROG_VK_ORDINALS {
    uint32_t* ordinals;
    uint32_t count;
} TZC_PROG_VK_ORDINALS;

/* The driver-supplied constants of a sampled texture: up to two of each kind in a stage. */
typedef struct TZC_PROG_VK_TEXTURE_CONSTS {
    TZC_PRIV_CONST_MAPPING* levelBaseSize[TZC_PEP_STAGE_COUNT][2];
    TZC_PRIV_CONST_MAPPING* lodMinMax[TZC_PEP_STAGE_COUNT][2];
    TZC_PRIV_CONST_MAPPING* levelsSamples[TZC_PEP_STAGE_COUNT][2];
} TZC_PROG_VK_TEXTURE_CONSTS;

/* In all entries, `resOpMasks` has a word for each array element: bit n - 1 is set when a stage
 * reads the element by NUR_ResOpType n. Only reads count for which the front end has called
 * NUR_Inst_UpdateResOpType. `privSamplers` has one pointer for each element. */
typedef struct TZC_PROG_VK_COMBINED_ENTRY {
    TZC_PROG_VK_ENTRY entry;
    TZC_PROG_VK_TEXTURE_CONSTS consts;
    uint32_t* resOpMasks;
    struct {
        TZC_SAMPLER_MAPPING sampler; /* of it only the hardware slots */
        TZC_PRIV_SAMPLER_MAPPING** privSamplers;
        TZC_RESOURCE_MAPPING resource;
        TZC_PROG_VK_ORDINALS reservedLists[2]; /* empty */
    } stages[TZC_PEP_STAGE_COUNT];
    uint32_t sampledTextures[TZC_PEP_STAGE_COUNT]; /* ordinal, or 0xffffffff without one */
} TZC_PROG_VK_COMBINED_ENTRY;

typedef struct TZC_PROG_VK_SAMPLER_ENTRY {
    TZC_PROG_VK_ENTRY entry;
    uint32_t* resOpMasks;
    uint32_t isPaired;
    struct {
        TZC_PROG_VK_ORDINALS pairs;
        uint32_t hwSamplerSlot; /* of its first pair; an array has none */
    } stages[TZC_PEP_STAGE_COUNT];
} TZC_PROG_VK_SAMPLER_ENTRY;

typedef struct TZC_PROG_VK_SAMPLED_TEXTURE_ENTRY {
    TZC_PROG_VK_ENTRY entry;
    uint32_t* resOpMasks;
    uint32_t isPaired;
    struct {
        TZC_PRIV_CONST_MAPPING* imageSize;
        TZC_PRIV_MEM_MAPPING* extraLayer;
        TZC_UAV_MAPPING uav;
        TZC_PROG_VK_ORDINALS pairs;
    } stages[TZC_PEP_STAGE_COUNT];
} TZC_PROG_VK_SAMPLED_TEXTURE_ENTRY;

typedef enum TZC_TEXEL_BUFFER_KIND {
    TZC_TEXEL_BUFFER_RESOURCE = 0,
    TZC_TEXEL_BUFFER_TEXTURE = 1,
} TZC_TEXEL_BUFFER_KIND;

typedef enum TZC_TEXEL_BUFFER_MODE {
    TZC_TEXEL_BUFFER_IN_CONSTANTS = 1,
    TZC_TEXEL_BUFFER_IN_SAMPLER = 2,
} TZC_TEXEL_BUFFER_MODE;

typedef struct TZC_PROG_VK_TEXEL_BUFFER_ENTRY {
    TZC_PROG_VK_ENTRY entry;
    TZC_PRIV_CONST_MAPPING* levelBaseSize[TZC_PEP_STAGE_COUNT][2];
    uint32_t texelFormat; /* NUR_ImageFormat */
    uint32_t* resOpMasks;
    struct {
        uint32_t kind; /* TZC_TEXEL_BUFFER_KIND */
        union {
            TZC_RESOURCE_MAPPING resource;
            struct {
                uint32_t mode; /* TZC_TEXEL_BUFFER_MODE */
                union {
                    TZC_SAMPLER_MAPPING sampler; /* of it only the hardware slots */
                    TZC_CONST_HW_LOCATION* location;
                };
            } texture;
        };
        TZC_PRIV_SAMPLER_MAPPING** privSamplers;
    } stages[TZC_PEP_STAGE_COUNT];
} TZC_PROG_VK_TEXEL_BUFFER_ENTRY;

typedef struct TZC_PROG_VK_INPUT_ATTACHMENT_ENTRY {
    TZC_PROG_VK_ENTRY entry;
    struct {
        TZC_UAV_MAPPING uav;
        TZC_PRIV_SAMPLER_MAPPING** privSamplers; /* only when bound to a hardware slot */
    } stages[TZC_PEP_STAGE_COUNT];
    TZC_PRIV_CONST_MAPPING* imageSize[TZC_PEP_STAGE_COUNT];
    TZC_PRIV_MEM_MAPPING* extraLayer[TZC_PEP_STAGE_COUNT];
    TZC_PROG_VK_TEXTURE_CONSTS consts;
    uint32_t* resOpMasks;
} TZC_PROG_VK_INPUT_ATTACHMENT_ENTRY;

typedef struct TZC_PROG_VK_STORAGE_ENTRY {
    TZC_PROG_VK_ENTRY entry;
    TZC_PRIV_CONST_MAPPING* imageSize[TZC_PEP_STAGE_COUNT];
    TZC_PRIV_MEM_MAPPING* extraLayer[TZC_PEP_STAGE_COUNT];
    TZC_UAV_MAPPING uavs[TZC_PEP_STAGE_COUNT];
} TZC_PROG_VK_STORAGE_ENTRY;

typedef struct TZC_PROG_VK_UNIFORM_BUFFER_ENTRY {
    TZC_PROG_VK_ENTRY entry;
    TZC_CONST_HW_LOCATION locations[TZC_PEP_STAGE_COUNT];
} TZC_PROG_VK_UNIFORM_BUFFER_ENTRY;

/* The TZC_DESCRIPTOR_TYPE of an entry decides its table. */
typedef struct TZC_PROG_VK_DESCRIPTOR_SET {
    TZC_PROG_VK_COMBINED_ENTRY* combined;
    uint32_t countOfCombined;
    TZC_PROG_VK_SAMPLER_ENTRY* samplers;
    uint32_t countOfSamplers;
    TZC_PROG_VK_SAMPLED_TEXTURE_ENTRY* sampledTextures;
    uint32_t countOfSampledTextures;
    TZC_PROG_VK_TEXEL_BUFFER_ENTRY* texelBuffers;
    uint32_t countOfTexelBuffers;
    TZC_PROG_VK_INPUT_ATTACHMENT_ENTRY* inputAttachments;
    uint32_t countOfInputAttachments;
    TZC_PROG_VK_STORAGE_ENTRY* storages; /* images, texel buffers and buffers */
    uint32_t countOfStorages;
    TZC_PROG_VK_UNIFORM_BUFFER_ENTRY* uniformBuffers;
    uint32_t countOfUniformBuffers;
} TZC_PROG_VK_DESCRIPTOR_SET;

typedef struct TZC_PROG_VK_PUSH_CONSTANT_ENTRY {
    uint32_t offset;
    uint32_t size;
    uint32_t stageMask;
    uint32_t activeStageMask;
    TZC_CONST_HW_LOCATION locations[TZC_PEP_STAGE_COUNT];
} TZC_PROG_VK_PUSH_CONSTANT_ENTRY;

/* A texture and a sampler, bound apart, that a stage samples together; or a texture that it reads
 * without a sampler, whose entry is then null. */
typedef struct TZC_PROG_VK_SAMPLER_TEXTURE_PAIR {
    uint32_t ordinal;
    uint32_t isUsed; /* always 1 */
    struct {
        TZC_PROG_VK_SAMPLED_TEXTURE_ENTRY* entry;
        uint32_t arrayIndex; /* 0 when the code computes it */
        uint32_t arraySize;
    } texture;
    struct {
        TZC_PROG_VK_SAMPLER_ENTRY* entry;
        uint32_t arrayIndex;
        uint32_t arraySize;
    } sampler;
    TZC_SAMPLER_MAPPING* mapping;
    TZC_PRIV_SAMPLER_MAPPING** privSamplers; /* [sampler element][texture element] */
} TZC_PROG_VK_SAMPLER_TEXTURE_PAIR;

typedef struct TZC_PROG_VK_MAPPING {
    TZC_PROG_VK_DESCRIPTOR_SET* descriptorSets; /* by set number; an unused one is all zero */
    uint32_t countOfDescriptorSets;
    TZC_PROG_VK_PUSH_CONSTANT_ENTRY* pushConstants;
    uint32_t countOfPushConstants;
    TZC_PROG_VK_SAMPLER_TEXTURE_PAIR* pairs;
    uint32_t countOfPairs;
} TZC_PROG_VK_MAPPING;

/* ---------------------------------------------------------------- OpenGL */

/* Only a profile read from a file has these tables; the compiler leaves them empty. The words are
 * saved as they are, and nothing reads them. */

typedef enum TZC_PROG_GL_ITEM_KIND {
    TZC_PROG_GL_ITEM_CONSTANTS = 0,
    TZC_PROG_GL_ITEM_SAMPLER = 1,
} TZC_PROG_GL_ITEM_KIND;

typedef struct TZC_PROG_GL_ITEM {
    uint32_t words[3];
    uint32_t kind; /* TZC_PROG_GL_ITEM_KIND */
    union {
        TZC_CONST_SUB_ARRAY_MAPPING* constants;
        TZC_SAMPLER_MAPPING* sampler;
    };
} TZC_PROG_GL_ITEM;

typedef struct TZC_PROG_GL_UNIFORM {
    uint32_t word;
    char* name;
    uint32_t nameLength;
    uint32_t words[4];
    struct {
        TZC_PROG_GL_ITEM* items;
        uint32_t countOfItems;
    } stages[TZC_PEP_STAGE_COUNT];
    uint32_t lastWords[2];
} TZC_PROG_GL_UNIFORM;

typedef struct TZC_PROG_GL_BLOCK_MEMBER {
    TZC_PROG_GL_UNIFORM uniform;
    uint32_t words[3];
} TZC_PROG_GL_BLOCK_MEMBER;

typedef struct TZC_PROG_GL_BLOCK {
    TZC_PROG_GL_BLOCK_MEMBER* members;
    uint32_t countOfMembers;
    uint32_t* value;
    uint32_t words[2];
    uint32_t lastWords[6];
} TZC_PROG_GL_BLOCK;

typedef enum TZC_PROG_GL_INTERFACE_KIND {
    TZC_PROG_GL_INTERFACE_IO = 0,
    TZC_PROG_GL_INTERFACE_UAV = 1,
} TZC_PROG_GL_INTERFACE_KIND;

typedef struct TZC_PROG_GL_INTERFACE {
    uint32_t word;
    char* name;
    uint32_t nameLength;
    uint32_t words[2];
    uint32_t kind; /* TZC_PROG_GL_INTERFACE_KIND */
    union {
        TZC_IO_REG_MAPPING* io;
        TZC_UAV_MAPPING* uav;
    };
    uint32_t lastWords[2];
} TZC_PROG_GL_INTERFACE;

typedef struct TZC_PROG_GL_MAPPING {
    TZC_PROG_GL_UNIFORM* uniforms;
    uint32_t countOfUniforms;
    uint32_t uniformWords[3];
    TZC_PROG_GL_BLOCK* blocks;
    uint32_t countOfBlocks;
    uint32_t blockWord;
    TZC_PROG_GL_INTERFACE* interfaces;
    uint32_t countOfInterfaces;
    uint32_t interfaceWords[2];
} TZC_PROG_GL_MAPPING;

/* ---------------------------------------------------------------- the program */

typedef struct TZC_PROGRAM_EXECUTABLE_PROFILE {
    uint32_t clientKind;                                       /* TZC_PEP_CLIENT */
    TZC_SHADER_EXECUTABLE_PROFILE stages[TZC_PEP_STAGE_COUNT]; /* an absent one has no code */
    TZC_PROG_ATTRIBUTE_ENTRY* attributes;
    uint32_t countOfAttributes;
    uint32_t longestAttributeName; /* without the final zero */
    TZC_PROG_FRAGOUT_ENTRY* fragOutputs;
    uint32_t countOfFragOutputs;
    union {
        TZC_PROG_GL_MAPPING gl;
        TZC_PROG_VK_MAPPING vk;
    };
    void* loadedBlocks; /* the library's own: the memory of a profile that was read from a file */
} TZC_PROGRAM_EXECUTABLE_PROFILE;

/* Finalising frees all that the record owns; it may be repeated. Both return 0. The stages end with
 * it, and not by tzcFinalizeSEP: the program's lists lead into them. */
TZC_API ztSTATUS tzcInitializePEP(TZC_PROGRAM_EXECUTABLE_PROFILE* pep);
TZC_API ztSTATUS tzcFinalizePEP(TZC_PROGRAM_EXECUTABLE_PROFILE* pep);

/* ---------------------------------------------------------------- kernels */

typedef struct TZC_KEP_PROPERTY {
    uint32_t type;
    uint32_t countOfValues;
    uint32_t values[3];
} TZC_KEP_PROPERTY;

typedef struct TZC_KEP_ARGUMENT {
    uint32_t number;
    uint32_t isImage;
    uint32_t isSampler;
    uint32_t isPointerArgument; /* it is a pointer */
    uint32_t type;              /* NUR type id */
    uint32_t reserved;
    uint32_t addressSpace; /* NUR_AddressSpace */
    uint32_t typeQualifier;
    uint32_t typeQualifierCopy; /* always the same */
    char* name;
    char* typeName;
} TZC_KEP_ARGUMENT;

/* An image with one sampler that the kernel reads it with, or none. */
typedef struct TZC_KEP_IMAGE_ARGUMENT {
    uint32_t imageNumber; /* of the argument */
    uint32_t hasNoSampler;
    uint32_t samplerNumber;  /* of the sampler argument paired with it, or 0xffffffff */
    uint32_t ownSamplerWord; /* without one: the sampler value that the code was made for */
    TZC_CONST_SUB_ARRAY_MAPPING* descriptor;
    uint32_t imageInfo[8];      /* TZC_IMAGE_DESC, which the code was made for */
    uint32_t pairedSamplerWord; /* with one: that value */
} TZC_KEP_IMAGE_ARGUMENT;

typedef struct TZC_KEP_CONSTANT_ARGUMENT {
    uint32_t number;
    TZC_CONST_SUB_ARRAY_MAPPING* value;
} TZC_KEP_CONSTANT_ARGUMENT;

typedef struct TZC_KERNEL_EXECUTABLE_PROFILE {
    TZC_SHADER_EXECUTABLE_PROFILE sep;
    uint32_t usesPrintf;
    uint32_t countOfImageArguments;
    uint32_t countOfSamplerArguments;
    TZC_KEP_PROPERTY properties[3];
    uint32_t privateMemorySize;
    uint32_t propertyFlags;
    uint32_t constantMemorySize;
    uint8_t* constantMemory;
    uint32_t countOfArguments;
    TZC_KEP_ARGUMENT* arguments; /* by argument number; one that is no uniform is all zero */
    void* reservedTable0;
    uint32_t countOfReserved0;
    TZC_KEP_IMAGE_ARGUMENT* images;
    uint32_t countOfImages;
    TZC_KEP_CONSTANT_ARGUMENT* constants;
    uint32_t countOfConstants;
    void* reservedTable1;
    uint32_t countOfReserved1;
} TZC_KERNEL_EXECUTABLE_PROFILE;

/* For a record that tzcCreateKernel or tzcLoadEPFromBinary filled. Returns 0. */
TZC_API ztSTATUS tzcFinalizeKEP(TZC_KERNEL_EXECUTABLE_PROFILE* kep);

/* ---------------------------------------------------------------- profiles in files */

typedef enum TZC_EP_KIND {
    TZC_EP_SHADER = 1,
    TZC_EP_KERNEL = 2, /* of which only the stage's profile is kept */
    TZC_EP_PROGRAM = 3,
} TZC_EP_KIND;

/* `profile` is a record of that kind, which no compiler checks. Returns the size of the buffer,
 * which may exceed the stream's; 0 when memory runs out, there is no profile or no such kind, or it
 * is of another. *buffer has `size` bytes from ztoOS_Allocate, or is NULL, and is replaced when it
 * is too small; the caller frees it with ztoOS_Free. With `buffer` NULL nothing is written, and the
 * result is a size that will do.
 *
 * The stream has no checksum, and nothing in it is compared with the chip or the library that reads
 * it: a driver puts its own record in front, as examples/cache.h does. */
TZC_API uint32_t tzcSaveEPToBinary(uint32_t kind, const void* profile, uint8_t** buffer,
                                   uint32_t size);
/* `profile` is a record of that kind: the load fills all of it. Returns the bytes read. A stream
 * that is cut off or of another kind, or for which memory runs out, gives an empty profile:
 * tzcIsValidSEP is 0 for each of its stages. So does a damaged one where the damage breaks its
 * form; a changed number goes unseen, and harms nothing before the chip runs the code. Finalise the
 * profile either way; only an unknown kind leaves it as it was. */
TZC_API uint32_t tzcLoadEPFromBinary(uint32_t kind, const uint8_t* data, uint32_t size,
                                     void* profile);

TZC_END_DECLS

#endif
