// Places that are known before the scan: those of inputs, and of some outputs.
//
// In dual-16 mode, where two threads run as one, a value of high precision takes twice the room. A
// colour then names a place for each thread:
//
//     {reg}                 one for both: a special register gives each thread its own value
//     inNextRegister(1)     r1 and r2
//     inHalves(1)           r1.xy and r1.zw, for up to two components
//
// These functions do not ask for the mode or the precision. Where a value needs no second place,
// bind() keeps it out of the range, and nobody reads it in the symbol.
#pragma once

#include "codegen/regalloc/forms.h"

namespace tzc::ra {

inline TZC_RA_COLOR inHalves(uint32_t reg) {
    return {reg, NUR_CHANNEL_X, reg, NUR_CHANNEL_Z};
}
inline TZC_RA_COLOR inNextRegister(uint32_t reg, uint32_t shift = 0) {
    return {reg, shift, reg + 1, shift};
}

// Of gl_SampleMask: a legacy shader also reads it, from where it is written.
inline TZC_RA_COLOR sampleMaskColor(const NUR_Shader* shader) {
    const uint32_t reg = shader->specialInputReg;
    return reg < NUR_HWREG_FIRST_SPECIAL ? inNextRegister(reg, shader->specialInputChannel)
                                         : TZC_RA_COLOR{reg};
}

// The scan leaves the range there.
inline void bind(TZC_RA_CONTEXT* ctx, TZC_RA_LR* lr, TZC_RA_COLOR color) {
    lr->flags |= TZC_LR_BOUND;
    tzcRA_AssignColor(ctx, lr, needsHigh(ctx, lr) ? color : TZC_RA_COLOR{color.reg, color.shift});
}

// Keeps `count` registers from `first` on from all ranges.
inline void setAside(TZC_RA_CONTEXT* ctx, uint32_t first, uint32_t count) {
    for (uint32_t reg = first; reg < first + count; ++reg) {
        tzcRA_MarkRegUsed(ctx, TZC_RA_GENERAL, reg, NUR_ENABLE_XYZW);
    }
}

// ---- stage_registers.cpp

// Returns how many registers, from r0 on, are the stage's own, and notes in the shader what the
// driver must know of them.
uint32_t reserveStageRegs(TZC_RA_CONTEXT* ctx);
// Whether two things claim the last register. The chip has no other place for the depths of the
// samples, nor a third one for their mask.
bool isLastRegisterContested(const TZC_RA_CONTEXT* ctx);

// ---- inputs.cpp

// The variable in use that has this name; null when the list has none.
NUR_Symbol* findUsed(const NUR_Shader* shader, const NUR_IdList& list, uint32_t nameId);
// The channels of the input that the code reads. It may be null.
uint32_t readChannelsOf(const TZC_RA_CONTEXT* ctx, const NUR_Symbol* input);
bool needsPlace(const TZC_RA_CONTEXT* ctx, const NUR_Symbol* input);

// ---- outputs.cpp

// Gives places to the outputs that do not wait for the scan. `end` is the register behind all that
// the shader has so far; returns what it is then. The reserve for spill code begins there, or
// behind what the scan takes.
uint32_t placeOutputs(TZC_RA_CONTEXT* ctx, uint32_t end);
// Tells the output's symbols where it lies when the shader ends.
void writeOutputColors(TZC_RA_CONTEXT* ctx, NUR_Symbol* output);

}  // namespace tzc::ra
