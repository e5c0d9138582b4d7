// The maps of temp and constant registers. Each component has a *mark*: the instruction that needs
// it last (ztCODEGEN_REGISTER in codegen.h). A value takes the first components that are free. A
// temp gets its register when the code first names it, and gives it back behind its last use.
// Nothing is spilled.
#pragma once

#include "legacy/codegen/codegen.h"

// The matched instructions, [first, end). What they are the last to need *dies* with them, so that
// their result may take its place.
struct ztCG_DYING {
    uint32_t first = 0;
    uint32_t end = 0;

    bool holds(int32_t mark) const { return static_cast<uint32_t>(mark) - first < end - first; }
};

struct ztCG_REQUEST {
    uint32_t type;                 // gives the components, and the registers of an element
    uint32_t rows = 1;             // elements
    int32_t mark = ztCG_FOR_GOOD;  // the last instruction that needs the value, or ztCG_SCRATCH
    bool isAligned = false;        // it must start at x
    uint32_t firstRegister = 0;    // where the search begins
    ztCG_DYING dying = {};         // the value may overwrite what these are the last to need
    const uint8_t* forbidden = nullptr;  // of each register, the components that it keeps out of
};

struct ztCG_PLACE {
    uint32_t reg;
    uint32_t swizzle;  // reads the components in their order
    uint32_t shift;    // the first of them
    uint32_t enable;
};

// The narrowest of float to float4 that has these components.
uint32_t _ztCG_MaskToVectorType(uint32_t mask);

// ztSTATUS_NOT_FOUND when there is no room.
ztSTATUS _ztCG_AllocRegister(std::span<ztCODEGEN_REGISTER> map, const ztCG_REQUEST& request,
                             ztCG_PLACE* place);
void _ztCG_MarkRegisterMap(std::span<ztCODEGEN_REGISTER> registers, uint32_t enable, int32_t mark);

inline void _ztCG_NoteRegisterUse(ztCODEGEN* codegen, uint32_t reg) {
    if (reg != ztCG_PLACEHOLDER_REGISTER)
        codegen->maxRegister = std::max(codegen->maxRegister, reg);
}
void _ztCG_DumpTempRegister(const ztLINKTREE_TEMP& temp);

// Gives registers to the temp's whole run, unless it has one.
ztSTATUS _ztCG_AssignTempRegister(ztCODEGEN* codegen, ztLINKTREE_TEMP& temp, ztCG_DYING dying = {});

namespace tzc::cg {

// Notes that the temp has to outlive a call of the function in hand. Say main calls f, and reads t
// behind that. If t has its registers by now, they are taken, and f finds others. If not, f may
// take any, and it is t that will keep out of those that f writes, by this note.
ztSTATUS preserve(ztCODEGEN* codegen, const ztLINKTREE_TEMP& temp);
void noteWritten(ztCODEGEN* codegen, uint32_t reg, uint32_t count, uint32_t enable);

// Components that no temp has, noted as used.
ztSTATUS takeScratch(ztCODEGEN* codegen, ztCG_REQUEST request, ztCG_PLACE* place);
// A register with at least these components, until releaseScratch.
ztSTATUS takeScratch(ztCODEGEN* codegen, uint32_t mask, uint32_t* reg);
void releaseScratch(ztCODEGEN* codegen);
// Frees what these instructions were the last to need, and scratch.
void releaseRegisters(ztCODEGEN* codegen, ztCG_DYING dying);

}  // namespace tzc::cg
