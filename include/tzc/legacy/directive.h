/* Patch directives: what the chip cannot do and the shader shall do in its place.
 *
 * The driver makes a list and hands it to the patcher, which writes the uniforms and outputs that
 * it adds into the payloads. An empty list is a null pointer. A new directive becomes the head
 * unless it is to be appended, and a failure leaves the list as it was. */
#ifndef TZC_LEGACY_DIRECTIVE_H
#define TZC_LEGACY_DIRECTIVE_H

#include "tzc/legacy/io.h"
#include "tzc/legacy/uniform.h"

TZC_BEGIN_DECLS

/* What each makes the shader do. Those about colours, depth and samples leave all stages but the
 * fragment stage alone. A colour that the shader does not write stays so, and only
 * ztPATCH_OUTPUT_CONVERSION fails without it; a texture that it does not load from needs nothing.
 * A sampler may be named by its record in the shader that this one is a copy of. */
typedef enum ztPATCH_KIND {
    /* Loads of a texture whose format the chip cannot sample, or not swizzle, give what they
     * should. */
    ztPATCH_INPUT_CONVERSION = 1,
    /* A colour is written as its render target stores it, whose format the chip cannot write. */
    ztPATCH_OUTPUT_CONVERSION = 2,
    /* Loads that compare with a depth do so in code. */
    ztPATCH_DEPTH_COMPARISON = 3,
    /* A colour is multiplied by constants. */
    ztPATCH_COLOR_FACTORING = 6,
    /* A colour is multiplied by its own alpha. To blend it, take ztPATCH_ALPHA_BLEND. */
    ztPATCH_ALPHA_BLENDING = 7,
    /* The depth grows with the slope of the surface and by a constant. */
    ztPATCH_DEPTH_BIAS = 8,
    /* Coordinates are wrapped in code, for textures whose sizes are no powers of two. */
    ztPATCH_NP2_TEXTURE = 9,
    /* A kernel of one dimension that is started as a rectangle, being too long for the chip, sees
     * the ids of a row. */
    ztPATCH_GLOBAL_WORK_SIZE = 10,
    /* A kernel reads or writes an image by the library function for its format. */
    ztPATCH_READ_IMAGE = 11,
    ztPATCH_WRITE_IMAGE = 12,
    /* Loads of a texture that lies upside down take 1 - y. */
    ztPATCH_Y_FLIPPED_TEXTURE = 13,
    /* Instructions that write nothing but the alpha of a colour are removed. */
    ztPATCH_REMOVE_ALPHA_ASSIGNMENT = 14,
    /* For a render target that lies upside down: gl_FragCoord and its like, the face and the
     * derivatives are turned round. */
    ztPATCH_Y_FLIPPED_SHADER = 15,
    /* Alpha to coverage, sample coverage and the sample mask are applied in code. */
    ztPATCH_SAMPLE_MASK = 16,
    ztPATCH_IGNORED = 17, /* changes nothing */
    /* The tessellation control stage gets patches of another size than it was compiled for. */
    ztPATCH_TCS_INPUT_MISMATCH = 18,
    /* One instruction on 64-bit integers becomes the call of a library function. */
    ztPATCH_CL_LONG_ULONG = 19,
    /* Fragments whose colour is 0 in all components are dropped. Only an output that is called
     * gl_Color or #Color is that colour. */
    ztPATCH_COLOR_KILL = 20,
    /* A colour is blended with what the render target holds, for one that the chip cannot blend. */
    ztPATCH_ALPHA_BLEND = 21,
} ztPATCH_KIND;

#define ztPATCH_MAX_LAYERS 4
#define ztPATCH_MAX_RENDER_TARGETS 16

/* ztFORMAT_INFO.componentType; any other value is float. */
enum {
    ztFORMAT_COMPONENT_UINT = 2,
    ztFORMAT_COMPONENT_INT = 3,
};

/* The driver's description of a surface format; what is reserved is its own. */
typedef struct ztFORMAT_INFO {
    const char* name;
    uint32_t format;
    uint32_t reserved12;
    uint32_t componentType;
    uint32_t reserved20[4];
    uint8_t layers;
    uint8_t reserved37[83];
} ztFORMAT_INFO;

typedef struct ztINPUT_CONVERSION {
    uint32_t layers;
    struct {
        uint32_t leading[3];
        float value;
        uint32_t trailing[8];
    } textureParams; /* the driver's own */
    ztUNIFORM* sampler;
    ztUNIFORM* layerSamplers[ztPATCH_MAX_LAYERS]; /* the sampler, and those that the patcher adds */
    uint32_t arrayIndex; /* the element that is meant, where the sampler is an array */
    ztFORMAT_INFO formatInfo;
    uint32_t swizzled;   /* the swizzle changes something */
    uint32_t flagA;      /* the format needs a conversion function */
    uint32_t flagB;      /* 0 chooses the unsigned variant of a depth and stencil format */
    uint32_t swizzle[4]; /* the channel for each component: 0 to 3, 4 for zero, 5 for one */
    uint32_t shaderType; /* the stage that it is for */
} ztINPUT_CONVERSION;

typedef struct ztOUTPUT_CONVERSION {
    uint32_t layers;
    ztFORMAT_INFO formatInfo;
    int32_t location;
    ztOUTPUT* layerOutputs[ztPATCH_MAX_LAYERS]; /* the colour, and those that the patcher adds */
} ztOUTPUT_CONVERSION;

typedef struct ztDEPTH_COMPARISON {
    ztFORMAT_INFO formatInfo;
    ztUNIFORM* sampler;
    uint32_t arrayIndex;
    uint32_t compareMode;     /* 0: loads give the depth itself */
    uint32_t compareFunction; /* from 0x200, never, to 0x207, always, as OpenGL numbers them */
    uint32_t hasDepthSuffix;  /* the patcher chose a function for the depth format */
} ztDEPTH_COMPARISON;

typedef struct ztCOLOR_FACTORING {
    int32_t location;
    float factors[4];
} ztCOLOR_FACTORING;

typedef struct ztALPHA_BLENDING {
    int32_t location;
} ztALPHA_BLENDING;

/* Of ztPATCH_DEPTH_BIAS the factor of the slope and the constant, and of ztPATCH_Y_FLIPPED_SHADER
 * the height of the render target, both added by the patcher; of ztPATCH_Y_FLIPPED_TEXTURE the
 * sampler, which the driver names. */
typedef struct ztPATCH_UNIFORM {
    ztUNIFORM* uniform;
} ztPATCH_UNIFORM;

typedef struct ztNP2_TEXTURE_ENTRY {
    uint32_t sampler; /* its number, not that of the uniform */
    uint32_t wrap[3]; /* ztWRAP_* of tzc/legacy/patch.h, for each coordinate */
    uint32_t coordinateCount;
} ztNP2_TEXTURE_ENTRY;

typedef struct ztNP2_TEXTURE {
    uint32_t count;
    ztNP2_TEXTURE_ENTRY* entries;
} ztNP2_TEXTURE;

/* Either uniform has in x how many work items, or groups, the rectangle has in a row. */
typedef struct ztGLOBAL_WORK_SIZE {
    ztUNIFORM* globalWidth;
    ztUNIFORM* groupWidth;
    uint32_t flag; /* the last row is not full: items from globalWidth.y on do nothing */
} ztGLOBAL_WORK_SIZE;

/* Uniforms by number, as in the next. Of the types and orders the low four bits of OpenCL's numbers
 * count. */
typedef struct ztREAD_IMAGE {
    uint32_t imageSampler; /* loads from it are patched */
    uint32_t reserved4;
    uint32_t imageType;
    uint32_t image; /* this and the next describe them to a chip without image instructions */
    uint32_t sampler;
    uint32_t samplerValue; /* TZC_SAMPLER_* */
    uint32_t channelDataType;
    uint32_t channelOrder;
} ztREAD_IMAGE;

typedef struct ztWRITE_IMAGE {
    uint32_t image;     /* writes to it are patched */
    uint32_t imageData; /* this and the next describe it to a chip without image stores */
    uint32_t imageSize;
    uint32_t channelDataType;
    uint32_t channelOrder;
    uint32_t imageType;
    uint32_t reserved24[2];
} ztWRITE_IMAGE;

typedef struct ztREMOVE_ALPHA_ASSIGNMENT {
    uint32_t removes[ztPATCH_MAX_RENDER_TARGETS]; /* by location */
} ztREMOVE_ALPHA_ASSIGNMENT;

/* The patcher adds the two uniforms, if they are asked for. */
typedef struct ztSAMPLE_MASK {
    uint32_t hasAlphaToCoverage;
    uint32_t hasSampleCoverage;
    ztUNIFORM* coverage; /* x how much is covered, y whether to invert that */
    uint32_t hasSampleMask;
    ztUNIFORM* mask; /* a bit for each sample */
    uint64_t reserved;
} ztSAMPLE_MASK;

typedef struct ztTCS_INPUT_MISMATCH {
    uint32_t inputVertices;
    uint32_t reserved4[3];
} ztTCS_INPUT_MISMATCH;

typedef struct ztCL_LONG_ULONG {
    uint32_t instruction; /* in the code as the front end made it */
    /* 1 for one component, which a shift to the left has a function of its own for. The others are
     * handed the number, and do not need it. */
    uint32_t extra;
} ztCL_LONG_ULONG;

typedef struct ztALPHA_BLEND {
    int32_t location;
    /* From here on the patcher's; the driver gives the uniforms their values. */
    ztOUTPUT* output;
    ztUNIFORM* equation; /* OpenGL's numbers as floats, of the colour and of alpha */
    ztUNIFORM* function; /* in the same way: source and target of the colour, and of alpha */
    ztUNIFORM* renderTargetSize;
    ztUNIFORM* constantColor;
    ztUNIFORM* renderTargetSampler; /* reads what the render target holds */
    ztUNIFORM* yInvert;             /* not 0: it lies upside down */
    uint64_t reserved64[3];
} ztALPHA_BLEND;

typedef struct ztPATCH_DIRECTIVE {
    uint32_t kind;
    union {
        void* payload;
        ztINPUT_CONVERSION* inputConversion;
        ztOUTPUT_CONVERSION* outputConversion;
        ztDEPTH_COMPARISON* depthComparison;
        ztCOLOR_FACTORING* colorFactoring;
        ztALPHA_BLENDING* alphaBlending;
        ztPATCH_UNIFORM* depthBias;
        ztNP2_TEXTURE* np2Texture;
        ztGLOBAL_WORK_SIZE* globalWorkSize;
        ztREAD_IMAGE* readImage;
        ztWRITE_IMAGE* writeImage;
        ztPATCH_UNIFORM* yFlippedTexture;
        ztREMOVE_ALPHA_ASSIGNMENT* removeAlphaAssignment;
        ztPATCH_UNIFORM* yFlippedShader;
        ztSAMPLE_MASK* sampleMask;
        ztTCS_INPUT_MISMATCH* tcsInputMismatch;
        ztCL_LONG_ULONG* longULong;
        ztALPHA_BLEND* alphaBlend;
    };
    struct ztPATCH_DIRECTIVE* next;
} ztPATCH_DIRECTIVE;

/* All of these add to a list, which begins as null. ztSHADER_DynamicPatch skips those that
 * are for another stage: that of ztCreateTcsInputMismatch is for the tessellation control shader.
 *
 * 0 layers are those of the format, and more than ztPATCH_MAX_LAYERS a failure. `value` and the
 * parameters that have a number for their name are only stored. */
TZC_API ztSTATUS ztCreateInputConversionDirective(
    ztUNIFORM* sampler, uint32_t arrayIndex, const ztFORMAT_INFO* format, const uint32_t swizzle[4],
    uint32_t layers, uint32_t param6, uint32_t param7, uint32_t param8, float value,
    uint32_t param9, uint32_t param10, uint32_t param11, uint32_t param12, uint32_t param13,
    uint32_t param14, uint32_t param15, uint32_t param16, uint32_t append, uint32_t flagB,
    uint32_t flagA, uint32_t shaderType, ztPATCH_DIRECTIVE** list);
TZC_API ztSTATUS ztCreateOutputConversionDirective(int32_t location, const ztFORMAT_INFO* format,
                                                   uint32_t layers, uint32_t append,
                                                   ztPATCH_DIRECTIVE** list);
TZC_API ztSTATUS ztCreateDepthComparisonDirective(const ztFORMAT_INFO* format, ztUNIFORM* sampler,
                                                  uint32_t arrayIndex, uint32_t compareMode,
                                                  uint32_t compareFunction,
                                                  ztPATCH_DIRECTIVE** list);
/* Of at most four components: factors that are not given are 1. */
TZC_API ztSTATUS ztCreateColorFactoringDirective(int32_t location, int32_t count,
                                                 const float* factors, uint32_t append,
                                                 ztPATCH_DIRECTIVE** list);
TZC_API ztSTATUS ztCreateAlphaBlendingDirective(int32_t location, uint32_t append,
                                                ztPATCH_DIRECTIVE** list);
TZC_API ztSTATUS ztCreateDepthBiasDirective(ztPATCH_DIRECTIVE** list);
TZC_API ztSTATUS ztCreateNP2TextureDirective(int32_t count, const ztNP2_TEXTURE_ENTRY* entries,
                                             ztPATCH_DIRECTIVE** list);
TZC_API ztSTATUS ztCreateGlobalWorkSizeDirective(ztUNIFORM* globalWidth, ztUNIFORM* groupWidth,
                                                 uint32_t flag, ztPATCH_DIRECTIVE** list);
TZC_API ztSTATUS ztCreateReadImageDirective(uint32_t imageSampler, uint32_t image, uint32_t sampler,
                                            uint32_t samplerValue, uint32_t channelDataType,
                                            uint32_t channelOrder, uint32_t imageType,
                                            ztPATCH_DIRECTIVE** list);
TZC_API ztSTATUS ztCreateWriteImageDirective(uint32_t image, uint32_t imageData, uint32_t imageSize,
                                             uint32_t channelDataType, uint32_t channelOrder,
                                             uint32_t imageType, ztPATCH_DIRECTIVE** list);
TZC_API ztSTATUS ztCreateYFlippedTextureDirective(ztUNIFORM* sampler, ztPATCH_DIRECTIVE** list);
/* A flag for each location, of which ztPATCH_MAX_RENDER_TARGETS count. */
TZC_API ztSTATUS ztCreateRemoveAssignmentForAlphaChannel(const uint32_t* removes, uint32_t count,
                                                         ztPATCH_DIRECTIVE** list);
TZC_API ztSTATUS ztCreateYFlippedShaderDirective(ztPATCH_DIRECTIVE** list);
TZC_API ztSTATUS ztCreateSampleMaskDirective(uint32_t hasAlphaToCoverage,
                                             uint32_t hasSampleCoverage, uint32_t hasSampleMask,
                                             ztPATCH_DIRECTIVE** list);
/* How many vertices the application's patches have. Otherwise they count as having as many as the
 * control shader gives. */
TZC_API ztSTATUS ztCreateTcsInputMismatch(uint32_t inputVertices, ztPATCH_DIRECTIVE** list);
TZC_API ztSTATUS ztCreateCLLongULongDirective(uint32_t instruction, uint32_t extra,
                                              ztPATCH_DIRECTIVE** list);
TZC_API ztSTATUS ztCreateColorKillDirective(ztPATCH_DIRECTIVE** list);
TZC_API ztSTATUS ztCreateAlphaBlendDirective(int32_t location, ztPATCH_DIRECTIVE** list);
/* All of the list, which is null again. */
TZC_API ztSTATUS ztDestroyPatchDirective(ztPATCH_DIRECTIVE** list);

TZC_API uint32_t ztIsSameInputDirectiveExist(const ztUNIFORM* sampler, uint32_t arrayIndex,
                                             const ztPATCH_DIRECTIVE* list);
/* The format does not count. */
TZC_API uint32_t ztIsSameDepthComparisonDirectiveExist(const ztFORMAT_INFO* format,
                                                       const ztUNIFORM* sampler,
                                                       uint32_t arrayIndex, uint32_t compareMode,
                                                       uint32_t compareFunction,
                                                       const ztPATCH_DIRECTIVE* list);
/* After the patch: the sampler number of each layer, to which `base` is added, or -1 for one that
 * is not used. `swizzled` may be null. */
TZC_API ztSTATUS ztQueryFormatConvertionDirectiveSampler(const ztPATCH_DIRECTIVE* list,
                                                         const ztUNIFORM* sampler,
                                                         uint32_t arrayIndex, uint32_t base,
                                                         uint32_t* samplerNumbers,
                                                         uint32_t* layerCount, uint32_t* swizzled);
/* And the location of each layer. */
TZC_API ztSTATUS ztQueryOutputConversionDirective(const ztPATCH_DIRECTIVE* list, int32_t location,
                                                  int32_t* outLocations, uint32_t* layerCount);

TZC_END_DECLS

#ifdef __cplusplus
static_assert(sizeof(ztFORMAT_INFO) == 120 && offsetof(ztFORMAT_INFO, layers) == 36);
static_assert(sizeof(ztINPUT_CONVERSION) == 256 && offsetof(ztINPUT_CONVERSION, formatInfo) == 104);
static_assert(sizeof(ztOUTPUT_CONVERSION) == 168 && sizeof(ztDEPTH_COMPARISON) == 144);
static_assert(sizeof(ztCOLOR_FACTORING) == 20 && sizeof(ztNP2_TEXTURE_ENTRY) == 20);
static_assert(sizeof(ztNP2_TEXTURE) == 16 && sizeof(ztGLOBAL_WORK_SIZE) == 24);
static_assert(sizeof(ztREAD_IMAGE) == 32 && sizeof(ztWRITE_IMAGE) == 32);
static_assert(sizeof(ztREMOVE_ALPHA_ASSIGNMENT) == 64 && sizeof(ztSAMPLE_MASK) == 40);
static_assert(sizeof(ztTCS_INPUT_MISMATCH) == 16 && sizeof(ztALPHA_BLEND) == 88);
#endif

#endif
