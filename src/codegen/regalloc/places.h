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

// ---- outputs.cpp

// Gives places to the outputs that do not wait for the scan. All registers below `next` count as in
// use, and afterwards all below the result.
uint32_t placeOutputs(TZC_RA_CONTEXT* ctx, uint32_t next);
// Tells the output's symbols where it lies when the shader ends.
void writeOutputColors(TZC_RA_CONTEXT* ctx, NUR_Symbol* output);

}  // namespace tzc::ra
