// What instructions and operands ask of the registers that they get.
#pragma once

#include "codegen/regalloc/context.h"
#include "nur/code/opcode_classes.h"
#include "nur/code/questions.h"
#include "tzc/nur/function.h"

namespace tzc::ra {

// The farthest that a reader may stand from its LDARR and still read the array itself. The index
// takes up one of four channels all the way.
inline constexpr uint32_t kMaxFoldDistance = 32;
inline constexpr uint32_t kSpilledRegSize = 16;

// ---- operands

// Samplers and images: no register can stand in for them.
inline bool isOpaque(const NUR_Operand* operand) {
    return operand->kind == NUR_OPND_SAMPLER_INDEXING ||
           (operand->kind == NUR_OPND_SYMBOL && hasUniform(operand->symbol) && !isUniform(operand));
}
// An image is a constant register, unlike a sampler; so is the sampler of a buffer.
inline bool isImage(const NUR_Operand* operand) {
    return isOpaque(operand) &&
           (operand->symbol->kind == NUR_SYM_IMAGE || operand->symbol->kind == NUR_SYM_IMAGE_T ||
            operand->symbol->flags & NUR_UNIFLAG_SAMPLER_AS_CONST);
}
// Whether the instruction accesses the image that the source names, or works with the descriptor.
inline bool isAccessedImage(const NUR_Inst* inst, const NUR_Operand* source) {
    return takesImage(inst->opcode) && source == inst->src[0];
}
// The variable may be null.
bool isInput(const NUR_Symbol* variable);
// Whether the chip puts it into registers.
bool isRegisterInput(const NUR_Symbol* input);

// Unlike AllSources, this takes undefined sources too, and looks into no argument list:
// visit(NUR_Operand*).
template <class Visit>
void forEachSourceOrModifier(NUR_Inst* inst, Visit visit) {
    for (NUR_Operand* source : sourcesOf(inst)) {
        if (!source) continue;
        if (source->kind != NUR_OPND_TEXLD) {
            visit(source);
            continue;
        }
        for (NUR_Operand* modifier : source->texld) {
            if (modifier) visit(modifier);
        }
    }
}
// The sources that read a register. The one that names what an ATTR_LD loads does not.
template <class Visit>
void forEachRegisterSource(NUR_Inst* inst, Visit visit) {
    const NUR_Operand* attribute = inst->opcode == NUR_OP_ATTR_LD ? inst->src[0] : nullptr;
    forEachSourceOrModifier(inst, [&](NUR_Operand* source) {
        if (namesRegister(source) && source != attribute) visit(source);
    });
}

// ---- instructions

// Whether the instruction chooses the bytes that it reads and writes by other means than channels.
inline bool ignoresChannels(const NUR_Inst* inst) {
    return isVision(inst) || inst->opcode == NUR_OP_SWIZZLE;
}
bool isLoad(uint32_t opcode);
// The destination of most stores only names channels.
bool writesRegister(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst);
// Whether the result has to lie in the channels that the destination names.
bool staysInItsChannels(const NUR_Inst* inst);
// As an ATOMCMPXCHG does on some chips: it fills xy or zw, also where one of the two is named.
bool writesChannelPairs(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst);
uint32_t widenToPairs(uint32_t channels);
// Null when the instruction writes no register, or nobody asked for what it writes.
const TZC_DU_WEB* webOfResult(const TZC_RA_CONTEXT* ctx, const NUR_Inst* inst);

// ---- arrays

inline bool isArrayAccess(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_LDARR || inst->opcode == NUR_OP_STARR;
}
inline NUR_Operand* arrayOf(const NUR_Inst* access) {
    return access->opcode == NUR_OP_LDARR ? access->src[0] : access->dest;
}
inline NUR_Operand* indexOf(const NUR_Inst* access) {
    return access->src[access->opcode == NUR_OP_LDARR ? 1 : 0];
}
inline bool isConstantIndex(const NUR_Operand* index) {
    return index->kind == NUR_OPND_IMMEDIATE || index->kind == NUR_OPND_UNDEF;
}
// 0 when a register holds the index.
int32_t constantIndexOf(const NUR_Operand* index);

// The virtual registers that an operand may touch.
struct Regs {
    uint32_t first;
    uint32_t count;
    bool isExact;  // it touches all of them
};
Regs regsOf(NUR_Inst* inst, NUR_Operand* operand);

}  // namespace tzc::ra
