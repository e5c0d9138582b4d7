/* Setters for the fields that a front end writes and no exported function sets. Their values are
 * those of the enum that the field names in tzc/nur/nur.h. */
#ifndef TZC_NUR_SETTERS_H
#define TZC_NUR_SETTERS_H

#include "tzc/dumper.h"
#include "tzc/nur/symbol.h"

/* What was not found, or could not be made, is null. Then the setters of symbols, types, code and
 * operands warn, and set nothing. */
static inline uint32_t nurIsThere(const void* object, const char* what) {
    if (object) return 1;
    tzcERR_ReportWarning("setters.h", __LINE__, (uint32_t)ztSTATUS_INVALID_ARGUMENT,
                         "%s is set that is not there", what);
    return 0;
}

/* ---------------------------------------------------------------- the shader */

/* A front end's is NUR_LEVEL_HIGH. A new shader has none, and is refused without one. */
static inline void nurShaderSetLevel(NUR_Shader* shader, uint32_t level) {
    if (!nurIsThere(shader, "a shader")) return;
    shader->level = level;
}

/* A NUR_ClientKind, such as NUR_CLIENT_VK. */
static inline void nurShaderSetClient(NUR_Shader* shader, uint32_t clientKind) {
    if (!nurIsThere(shader, "a shader")) return;
    shader->clientKind = clientKind;
}

/* NUR_API_ES, NUR_API_CL or NUR_API_VG, and no NUR_CLIENT_*; the version 3.1 is 0x03010000. */
static inline void nurShaderSetApi(NUR_Shader* shader, uint16_t api, uint32_t version) {
    if (!nurIsThere(shader, "a shader")) return;
    shader->clientApi = api;
    shader->apiVersion = version;
}

/* Adds the flags to those that are set. */
static inline void nurShaderSetFlag(NUR_Shader* shader, uint32_t bits) {
    if (!nurIsThere(shader, "a shader")) return;
    shader->flags |= bits;
}

static inline void nurShaderSetEarlyFragTest(NUR_Shader* shader) {
    if (!nurIsThere(shader, "a shader")) return;
    shader->isEarlyFragTest = 1;
}

static inline void nurShaderSetWorkGroupSize(NUR_Shader* shader, uint32_t x, uint32_t y,
                                             uint32_t z) {
    if (!nurIsThere(shader, "a shader")) return;
    shader->layout.compute.groupSize[0] = x;
    shader->layout.compute.groupSize[1] = y;
    shader->layout.compute.groupSize[2] = z;
    shader->layout.compute.isGroupSizeDeclared = 1;
}

/* Of tessellation control: how many vertices the patches of the pipeline have, for which its code
 * is made. Of an evaluation stage without its control stage: how many the patches that it gets. */
static inline void nurShaderSetInputVertexCount(NUR_Shader* shader, uint32_t count) {
    if (!nurIsThere(shader, "a shader")) return;
    shader->layout.tess.inputVertexCount = count;
}

/* Of tessellation control: how many vertices it makes of them. */
static inline void nurShaderSetOutputVertexCount(NUR_Shader* shader, uint32_t count) {
    if (!nurIsThere(shader, "a shader")) return;
    shader->layout.tess.outputVertexCount = count;
}

typedef enum NUR_TessDomain {
    NUR_TESS_TRIANGLES = 0,
    NUR_TESS_QUADS = 1,
    NUR_TESS_ISOLINES = 2,
} NUR_TessDomain;

typedef enum NUR_TessSpacing {
    NUR_TESS_EQUAL = 0,
    NUR_TESS_FRACTIONAL_EVEN = 1,
    NUR_TESS_FRACTIONAL_ODD = 2,
} NUR_TessSpacing;

typedef enum NUR_TessOrder {
    NUR_TESS_CLOCKWISE = 1,
    NUR_TESS_COUNTER_CLOCKWISE = 2, /* so is 0 */
} NUR_TessOrder;

/* Of tessellation evaluation. A control stage needs none. `domain` is a NUR_TessDomain, `spacing` a
 * NUR_TessSpacing and `order` a NUR_TessOrder. */
static inline void nurShaderSetTessellation(NUR_Shader* shader, uint32_t domain, uint32_t spacing,
                                            uint32_t order, uint32_t isPointMode) {
    if (!nurIsThere(shader, "a shader")) return;
    shader->layout.tess.code =
        (uint16_t)(domain | spacing << 4 | order << 7 | (isPointMode ? 1u : 0u) << 10);
}

typedef enum NUR_GeometryPrimitive {
    NUR_GEOMETRY_POINTS = 0,
    NUR_GEOMETRY_LINES = 1,
    NUR_GEOMETRY_LINES_ADJACENCY = 2,
    NUR_GEOMETRY_TRIANGLES = 3,
    NUR_GEOMETRY_TRIANGLES_ADJACENCY = 4,
    NUR_GEOMETRY_LINE_STRIP = 5,
    NUR_GEOMETRY_TRIANGLE_STRIP = 6,
} NUR_GeometryPrimitive;

static inline void nurShaderSetGeometry(NUR_Shader* shader, uint32_t invocations,
                                        uint32_t maxVertices, uint32_t inputPrimitive,
                                        uint32_t outputPrimitive) {
    if (!nurIsThere(shader, "a shader")) return;
    shader->layout.geometry.invocations = invocations;
    shader->layout.geometry.maxVertices = maxVertices;
    shader->layout.geometry.inputPrimitive = inputPrimitive;
    shader->layout.geometry.outputPrimitive = outputPrimitive;
}

/* ---------------------------------------------------------------- symbols */

static inline uint32_t nurSymbolIsThere(NUR_Symbol* symbol) {
    if (symbol) return 1;
    NUR_Symbol_SetFlag(symbol, 0); /* warns */
    return 0;
}

static inline void nurSymbolSetPrecision(NUR_Symbol* symbol, uint32_t precision) {
    if (!nurSymbolIsThere(symbol)) return;
    symbol->precision = precision;
}

/* For an input of the fragment stage that is not to be corrected for perspective. Only a chip with
 * TZC_HW_VARYING_STATES_V2 can do without. For any other, no more comes of it than channels in the
 * profile that lack TZC_IO_CHANNEL_PERSPECTIVE. */
static inline void nurSymbolSetNoPerspective(NUR_Symbol* input) {
    if (!nurSymbolIsThere(input)) return;
    input->flags2 |= NUR_SYMFLAG2_NOPERSPECTIVE;
}

/* Adds NUR_LayoutFlag bits, such as NUR_LAYOUT_STD140 or NUR_LAYOUT_ROW_MAJOR. */
static inline void nurSymbolSetLayout(NUR_Symbol* symbol, uint32_t layoutFlags) {
    if (!nurSymbolIsThere(symbol)) return;
    symbol->layoutFlags |= layoutFlags;
}

static inline void nurSymbolSetLocation(NUR_Symbol* symbol, int32_t location) {
    if (!nurSymbolIsThere(symbol)) return;
    symbol->location = location;
    symbol->layoutFlags |= NUR_LAYOUT_HAS_LOCATION;
}

/* The channel of its location at which an input or output starts. */
static inline void nurSymbolSetComponent(NUR_Symbol* symbol, int32_t component) {
    if (!nurSymbolIsThere(symbol)) return;
    symbol->component = component;
    symbol->layoutFlags |= NUR_LAYOUT_HAS_COMPONENT;
}

static inline void nurSymbolSetBinding(NUR_Symbol* symbol, int32_t descriptorSet, int32_t binding) {
    if (!nurSymbolIsThere(symbol)) return;
    symbol->descriptorSet = descriptorSet;
    symbol->binding = binding;
    symbol->layoutFlags |= NUR_LAYOUT_HAS_BINDING;
}

static inline void nurSymbolSetOffset(NUR_Symbol* symbol, uint32_t offset) {
    if (!nurSymbolIsThere(symbol)) return;
    symbol->offset = offset;
    symbol->layoutFlags |= NUR_LAYOUT_HAS_OFFSET;
}

/* A NUR_ImageFormat, which code must know on a chip without TZC_HW_IMAGE_INSTS. */
static inline void nurSymbolSetImageFormat(NUR_Symbol* image, uint32_t format) {
    if (!nurSymbolIsThere(image)) return;
    image->imageFormat = format;
    image->layoutFlags |= NUR_LAYOUT_HAS_IMAGE_FORMAT;
}

/* An element that a register chooses. The variable that stands for the pair is then an array, and
 * is indexed by the element of the image or of the sampler. Where both are chosen, its index is
 * sampler * (length of the image's array) + image. */
#define NUR_ELEMENT_BY_REGISTER 0xffffu

/* Makes a variable stand for an image and a sampler that are bound apart. The sampler may be null:
 * then code can only fetch texels. An element is 0 where there is no array. The variable is a
 * NUR_SYM_VARIABLE of NUR_STORAGE_GLOBAL. Its type is that of the texture as code reads it, such as
 * NUR_TYPE_SAMPLER_2D, or an array of these when a register chooses among them.
 */
static inline void nurSymbolSetSampledImage(NUR_Symbol* variable, const NUR_Symbol* image,
                                            uint16_t imageElement, const NUR_Symbol* sampler,
                                            uint16_t samplerElement) {
    if (!nurSymbolIsThere(variable)) return;
    variable->flags = (variable->flags & ~NUR_SYMFLAG_NEEDS_EXPANSION) | NUR_SYMFLAG_NO_VIRREG;
    variable->samplerId = sampler ? sampler->id : NUR_NONE;
    variable->samplerFunctionId = NUR_NONE;
    variable->functionId = NUR_NONE;
    variable->imageId = image ? image->id : NUR_NONE;
    variable->samplerIndex = samplerElement;
    variable->imageIndex = imageElement;
}

/* Says on the console that a setter is for symbols of another kind. */
static inline void nurSymbolIsOther(const NUR_Symbol* symbol, const char* what) {
    tzcERR_ReportWarning("setters.h", __LINE__, (uint32_t)ztSTATUS_INVALID_ARGUMENT,
                         "%s, and not a symbol of the kind %u", what, (unsigned)symbol->kind);
}

/* Adds NUR_BlockFlag bits to the record of a uniform or storage block. */
static inline void nurSymbolSetBlockFlag(NUR_Symbol* block, uint32_t bits) {
    if (!nurSymbolIsThere(block)) return;
    if (block->kind == NUR_SYM_UBO) {
        block->uniformBlock->flags |= bits;
    } else if (block->kind == NUR_SYM_BUFFER) {
        block->storageBlock->flags |= bits;
    } else {
        nurSymbolIsOther(block, "the flags of a block are for a NUR_SYM_UBO or NUR_SYM_BUFFER");
    }
}

/* Makes a storage block the memory of a work group. Its type is uint, whatever lies in it. */
static inline void nurSymbolSetSharedMemory(NUR_Shader* shader, NUR_Symbol* block,
                                            uint32_t byteSize) {
    if (!nurSymbolIsThere(block) || !nurIsThere(shader, "the memory of a work group")) return;
    if (block->kind != NUR_SYM_BUFFER) {
        nurSymbolIsOther(block, "what a work group shares is a NUR_SYM_BUFFER");
        return;
    }
    block->storageBlock->flags |= NUR_BLOCK_SHARED;
    block->storageBlock->dataSize = byteSize;
    shader->localMemorySize = byteSize;
}

/* Bytes between the elements of an array member and between the columns, or rows, of a matrix; -1
 * where there are none. Where the array type says a stride, that counts. The field must be in its
 * struct already: NUR_Type_AddField makes room. */
static inline void nurFieldSetStrides(NUR_Symbol* field, int32_t arrayStride,
                                      int32_t matrixStride) {
    if (!field || field->kind != NUR_SYM_FIELD || !field->fieldInfo) {
        (void)NUR_Symbol_SetFieldOffsets(field, 0, 0); /* says what is wrong */
        return;
    }
    field->fieldInfo->arrayStride = arrayStride;
    field->fieldInfo->matrixStride = matrixStride;
}

/* For an array type of length 0, which no other array has: it is sized at run time, and ends a
 * storage block. Code that reads the block itself as a NUR_TYPE_UINT_X2 gets in y how many bytes
 * are bound. The length of the array is (y - its offset) / its stride. */
static inline void nurTypeSetUnsized(NUR_Type* arrayType) {
    if (!nurIsThere(arrayType, "a type")) return;
    arrayType->flags |= NUR_TYPEFLAG_UNSIZED_ARRAY;
}

/* ---------------------------------------------------------------- instructions */

/* What is no NUR_ConditionOp leaves the instruction without one. */
static inline void nurInstSetCondition(NUR_Inst* inst, uint32_t condition) {
    if (!nurIsThere(inst, "an instruction")) return;
    inst->condition = condition < NUR_COND_COUNT ? condition : 0;
}

static inline void nurInstSetSourceLocation(NUR_Inst* inst, uint32_t file, uint32_t line,
                                            uint32_t column) {
    if (!nurIsThere(inst, "an instruction")) return;
    inst->sourceFile = file;
    inst->sourceLine = line;
    inst->sourceColumn = column;
}

/* `inst` is the LABEL instruction, where jumps to the label go on. */
static inline void nurLabelSetDefinition(NUR_Label* label, NUR_Inst* inst) {
    if (!nurIsThere(label, "a label")) return;
    label->definition = inst;
}

/* The value that a phi takes when the function comes from the block of `predecessor`.
 * NUR_Function_AddPhiOperandArrayForInst makes room for the values before. */
static inline void nurPhiSetValue(NUR_Inst* phi, uint32_t index, NUR_Operand* value,
                                  NUR_Label* predecessor) {
    NUR_Operand* values = phi ? phi->src[0] : 0;
    if (!values || values->kind != NUR_OPND_PHI || index >= values->phi->count) {
        tzcERR_ReportWarning("setters.h", __LINE__, (uint32_t)ztSTATUS_INVALID_ARGUMENT,
                             "a phi has no room for a value %u, which "
                             "NUR_Function_AddPhiOperandArrayForInst makes",
                             index);
        return;
    }
    values->phi->operands[index].value = value;
    values->phi->operands[index].label = predecessor;
}

/* ---------------------------------------------------------------- operands */

/* With NUR_Operand_SetRelIndexing: which channel of the register holds the index. */
static inline void nurOperandSetIndexMode(NUR_Operand* operand, uint32_t indexMode) {
    if (!nurIsThere(operand, "an operand")) return;
    operand->indexMode = indexMode;
}

static inline void nurOperandSetRounding(NUR_Operand* operand, uint32_t rounding) {
    if (!nurIsThere(operand, "an operand")) return;
    operand->rounding = rounding;
}

/* How a loaded or stored matrix lies in its block. */
static inline void nurOperandSetMatrixLayout(NUR_Operand* operand, int32_t stride,
                                             uint32_t layoutFlags) {
    if (!nurIsThere(operand, "an operand")) return;
    operand->matrixStride = stride;
    operand->matrixLayout = layoutFlags;
}

#endif
