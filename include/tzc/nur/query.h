/* Questions that several passes ask of a shader or an instruction, copies of instructions, and the
 * uniforms behind a program's resource bindings. */
#ifndef TZC_NUR_QUERY_H
#define TZC_NUR_QUERY_H

#include "tzc/compile.h"
#include "tzc/nur/nur.h"

struct TZC_PASS_OPTIONS;

TZC_BEGIN_DECLS

/* ---- dual-16 mode, in which one instruction runs two 16-bit threads */

/* Whether the instruction has to run for one thread after the other. *outNotSupported becomes 1 for
 * an operand that dual-16 mode cannot handle at all. Immediates that fit 16 bits get medium
 * precision. With trace bit 0x4 in the options the reasons go to the dumper. Nothing reads
 * `ignored` and `zero`: pass NULL and 0. */
TZC_API TZC_ERR NUR_Inst_NeedsSingleT(NUR_Inst* inst, uint32_t* outNeedsSingleT,
                                      uint32_t* outNotSupported, void* ignored,
                                      const struct TZC_PASS_OPTIONS* traceOptions,
                                      TZC_DUMPER* dumper, uint32_t zero);
TZC_API uint32_t NUR_Operand_ImmFits16Bit(const NUR_Operand* operand);
TZC_API uint32_t NUR_Symbol_IsFragDepth(const NUR_Symbol* symbol);
TZC_API uint32_t NUR_Symbol_IsSampleOrDepthBuiltin(const NUR_Symbol* symbol);

/* ---- work groups, and the registers and threads that they leave */

TZC_API uint32_t NUR_Shader_GetWorkGroupSize(const NUR_Shader* shader);
TZC_API uint32_t NUR_Shader_IsWorkGroupSizeFixed(const NUR_Shader* shader);
TZC_API uint32_t NUR_Shader_IsRegCountLimitedByWorkGroup(const NUR_Shader* shader);
TZC_API uint32_t NUR_Shader_GetMaxRegCountForWorkGroup(NUR_Shader* shader, const TZC_HW_CONFIG* hw);
/* Whether the group leaves each thread too few registers, and can be halved. */
TZC_API uint32_t NUR_Shader_CheckEvenWorkGroupSize(NUR_Shader* shader, const TZC_HW_CONFIG* hw);
TZC_API uint32_t NUR_Shader_CalcConcurrentWorkItems(const NUR_Shader* shader,
                                                    const TZC_HW_CONFIG* hw);
TZC_API uint32_t NUR_Shader_CalcConcurrentWorkGroups(const NUR_Shader* shader,
                                                     const TZC_HW_CONFIG* hw);
TZC_API uint32_t NUR_Shader_CalcWorkGroupsPerCoreGroup(const NUR_Shader* shader,
                                                       const TZC_HW_CONFIG* hw);
/* Moves the default size of an OpenCL kernel by `step`; 0, and no change, when that leaves the
 * chip's limits. */
TZC_API uint32_t NUR_Shader_AdjustWorkGroupSize(NUR_Shader* shader, const TZC_HW_CONFIG* hw,
                                                uint32_t decrease, uint32_t step);

/* ---- call sites */

/* The next instruction that moves a value to or from the parameter; null at the end of the function
 * or at another call of `calledFunction`. */
TZC_API NUR_Inst* NUR_Inst_FindCallParamInst(const NUR_Function* calledFunction, NUR_Inst* start,
                                             uint32_t backward, const NUR_Symbol* parameter,
                                             NUR_Operand** outOperand);
/* The moves around a call write and read the registers of the callee's parameters. This makes them
 * name other registers. They lie in `lookupFunction`, the caller, before and behind the
 * instructions `beforeCall` and `afterCall`; where one of these is null, that side stays as it is.
 * `map` leads from the symbol of a register of paramFunction's parameters to that of another
 * register.
 *
 * With `useMap` the call is about to be inlined: the moves name the parameters' registers, and get
 * what `map` has for them. Without it they name what `map` has, and now `calledFunction` is called
 * in place of `paramFunction`: they get the registers of its parameters. */
TZC_API TZC_ERR NUR_Function_MapCallSiteParameters(NUR_Shader* shader, NUR_Function* calledFunction,
                                                   NUR_Function* paramFunction,
                                                   NUR_Function* lookupFunction,
                                                   NUR_Inst* beforeCall, NUR_Inst* afterCall,
                                                   uint32_t useMap, TZC_HASH_TABLE* map);

/* ---- counts and gates */

TZC_API TZC_ERR NUR_Shader_CountSamplerRegs(const NUR_Shader* shader, uint32_t* outCount);
/* `counts` has NUR_OP_MAXOPCODE words and is added to. */
TZC_API void NUR_Shader_CountOpcodes(const NUR_Shader* shader, uint32_t* counts);
/* Whether the shader goes through the clean-ups of the middle level. The flag that its name means
 * is NUR_SHADERFLAG_NO_MIDDLE_CLEANUPS. */
TZC_API uint32_t NUR_Shader_IsFlag2000000Clear(const NUR_Shader* shader);
TZC_API uint32_t NUR_Shader_IsDumpEnabled(const NUR_Shader* shader);

/* ---- copies */

/* `to` was made with the opcode and type of `from`. It gets operands, labels and jump-list entries
 * of its own. With keepBlock it joins the block of `from`, and with keepBlockBounds that of the
 * instruction beside it. */
TZC_API TZC_ERR NUR_Inst_Copy(NUR_Inst* to, const NUR_Inst* from, uint32_t keepBlock);
TZC_API TZC_ERR NUR_Function_AddCopiedInstructionAfter(NUR_Function* function, const NUR_Inst* from,
                                                       NUR_Inst* after, uint32_t keepBlockBounds,
                                                       NUR_Inst** outInst);
TZC_API TZC_ERR NUR_Function_AddCopiedInstructionBefore(NUR_Function* function,
                                                        const NUR_Inst* from, NUR_Inst* before,
                                                        uint32_t keepBlockBounds,
                                                        NUR_Inst** outInst);
/* A target that is no LABEL gets one in front of it. After a failure the jump is as it was. */
TZC_API TZC_ERR NUR_Inst_ChangeJmpTarget(NUR_Inst* jump, NUR_Inst* target);

/* ---- gl_LocalInvocationIndex */

/* Computes it from gl_LocalInvocationID, before `before` or first in the function. With
 * `reuseRegister`, as the library itself always has it, the result goes to the register that the
 * variable has, and if the shader lacks that input, it is added at the next free location. Without,
 * the variable gets a new register, and the input no location. Invalid data when the size of the
 * work groups is not known. */
TZC_API TZC_ERR NUR_Shader_GenLocalInvocationIndex(NUR_Shader* shader, NUR_Function* function,
                                                   NUR_Symbol* indexVariable, NUR_Inst* before,
                                                   uint32_t reuseRegister);

/* ---- resource bindings */

typedef enum TZC_DESCRIPTOR_TYPE {
    TZC_DESCRIPTOR_SAMPLER = 0,
    TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER = 1,
    TZC_DESCRIPTOR_SAMPLED_IMAGE = 2,
    TZC_DESCRIPTOR_STORAGE_IMAGE = 3,
    TZC_DESCRIPTOR_UNIFORM_TEXEL_BUFFER = 4,
    TZC_DESCRIPTOR_STORAGE_TEXEL_BUFFER = 5,
    TZC_DESCRIPTOR_UNIFORM_BUFFER = 6,
    TZC_DESCRIPTOR_STORAGE_BUFFER = 7,
    TZC_DESCRIPTOR_UNIFORM_BUFFER_DYNAMIC = 8,
    TZC_DESCRIPTOR_STORAGE_BUFFER_DYNAMIC = 9,
    TZC_DESCRIPTOR_INPUT_ATTACHMENT = 10,
} TZC_DESCRIPTOR_TYPE;

/* Which uniforms to look at: those that the resource layout has a binding for, the others, or all.
 */
typedef enum NUR_ResBindingMode {
    NUR_RESBINDING_NAMED = 0,
    NUR_RESBINDING_UNNAMED = 1,
    NUR_RESBINDING_ALL = 2,
} NUR_ResBindingMode;

/* 0 for descriptors that are no buffers. */
TZC_API uint32_t NUR_ResType_GetBlockAddrUniformKind(uint32_t descriptorType);
/* The number of matches: a combined image sampler can have two, of which the image comes second.
 * outPair has room for two or is null. */
TZC_API uint32_t NUR_Shader_FindUniformByResBinding(const NUR_Shader* shader, uint32_t uniformKind,
                                                    const TZC_PROG_VK_BINDING* binding,
                                                    uint32_t mode, NUR_Uniform** outPair);
/* For drivers that bind a texture and its sampler together. The symbol is the pair of
 * texture(sampler2D(image, sampler)), and the layout has a combined descriptor at the image's
 * binding: this gives the uniform of that descriptor, which comes with a sampler of its own. Null
 * when there is none. With a null layout the bindings that the uniform allocation recorded are
 * searched. */
TZC_API NUR_Uniform* NUR_Shader_FindCombinedImageSamplerUniform(
    const TZC_SHADER_RESOURCE_LAYOUT* layout, const NUR_Shader* shader, const NUR_Symbol* symbol);
/* The symbol of that uniform; without one, the sampler that the shader names. */
TZC_API NUR_Symbol* NUR_Shader_GetSamplerSymbolForResource(const NUR_Shader* shader,
                                                           const NUR_Symbol* symbol);

TZC_END_DECLS

#endif
