// The translation of one instruction into the decoded form of its machine instruction. Functions
// that return 1 or 0 say whether there is such a form.
#pragma once

#include "codegen/mcode/gen.h"

extern "C" {

// All but the target of a jump or call.
uint32_t _tzcGEN_GenCommon(const TZC_MC_GEN_CONTEXT* ctx, NUR_Inst* inst,
                           TZC_MC_DECODED_INST* decoded);
uint32_t _tzcGEN_GetMcOpcode(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst, uint32_t* opcode,
                             uint32_t* subOpcode);
uint32_t _tzcGEN_GenControl(const TZC_MC_GEN_CONTEXT* ctx, NUR_Inst* inst, uint32_t opcode,
                            TZC_MC_INST_CONTROL* control);
uint32_t _tzcGEN_GenDest(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst,
                         TZC_MC_DECODED_INST* decoded);
// Appends the operand, if it is one that the machine reads.
uint32_t _tzcGEN_GenSrc(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst, uint32_t index,
                        TZC_MC_DECODED_INST* decoded);

// The McDataType that the operation works on.
uint32_t _tzcGEN_GetInstType(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst);
// The McSourceType of a symbol operand.
uint32_t _tzcGEN_GetRegType(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Operand* operand);
// The register or slot of an operand's symbol; kNoMcRegister when it has none.
uint32_t _tzcGEN_GetSymHwReg(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst,
                             const NUR_Operand* operand);
uint32_t _tzcGEN_GetSwizzle(const NUR_Inst* inst, uint32_t index);
// The McRelative of an operand.
uint32_t _tzcGEN_GetRelAddrMode(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Operand* operand);
// The McImmediateKind; *value becomes what is encoded for it.
uint32_t _tzcGEN_GetImmKind(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst,
                            const NUR_Operand* operand, uint32_t* value);
void _tzcGEN_NegateSrc(TZC_MC_SRC* src, const NUR_Operand* operand);

}  // extern "C"

inline constexpr uint32_t kNoMcRegister = 0xFFFF;

namespace tzc {

// The built-in type of one value of the operand, also when it names an array; the row of the
// unknown type for an operand that is null or has no value.
const NUR_BuiltinTypeInfo& valueType(const NUR_Shader* shader, const NUR_Operand* operand);

// Whether both threads of a dual-16 shader run the instruction, each on its half of the registers.
inline bool runsOnHalves(const NUR_Shader* shader, const NUR_Inst* inst) {
    return shader->dual16Mode && inst->threadMode != NUR_THREAD_T0 &&
           inst->threadMode != NUR_THREAD_T1;
}

// The register that a register operand names, its constant index included; kNoMcRegister when it
// has none.
uint32_t registerOf(const TZC_MC_GEN_CONTEXT* ctx, const NUR_Inst* inst,
                    const NUR_Operand* operand);

// Whether a register holds 32 bits for each thread of a dual-16 shader.
bool isHighPrecision(const NUR_Shader* shader, const NUR_Operand* operand);

// Whether the instruction reads or writes a hardware register through the operand.
inline bool hasHwRegister(const NUR_Operand* operand) {
    return operand && (operand->kind == NUR_OPND_SYMBOL || operand->kind == NUR_OPND_VIRREG);
}

// The channel at which the operand's value begins in its register.
inline uint32_t firstHwChannel(const NUR_Operand* operand) {
    return hasHwRegister(operand) && operand->flags & NUR_OPNDFLAG_HAS_HW_REG ? operand->hwChannel
                                                                              : 0;
}

}  // namespace tzc
