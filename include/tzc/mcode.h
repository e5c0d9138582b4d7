/* Machine code of the shader cores: 128-bit instructions, and the codec through which they are
 * written, read and printed. */
#ifndef TZC_MCODE_H
#define TZC_MCODE_H

#include "tzc/caps.h"
#include "tzc/dumper.h"

TZC_BEGIN_DECLS

/* One instruction; all zero is a nop. */
typedef struct TZC_MC_INST {
    uint32_t word[4];
} TZC_MC_INST;

/* Lives wherever the caller likes, between tzcMC_BeginCodec and tzcMC_EndCodec. */
typedef struct TZC_MC_CODEC {
    const ztHW_CAPS* hwConfig;
    uint32_t dual16; /* the code is that of a dual-16 shader */
    uint32_t inUse;
    uint32_t mode;
} TZC_MC_CODEC;

/* The capabilities must outlive the codec. Of a TZC_HW_CONFIG pass its capabilities. `dual16` is
 * the hint TZC_HINT_executeOnDual16 of the stage that the code belongs to; `mode` changes nothing.
 */
TZC_API void tzcMC_BeginCodec(TZC_MC_CODEC* codec, const ztHW_CAPS* hwConfig, uint32_t dual16,
                              uint32_t mode);
TZC_API void tzcMC_EndCodec(TZC_MC_CODEC* codec);

/* One line of text: pc, operation, operands and the raw words. The first writes it out, the second
 * leaves it in the dumper's buffer, for which 256 bytes are enough. With fewer the console warns of
 * each part that does not fit. Both return 0, and print nothing for an unknown instruction. */
TZC_API uint32_t tzcMC_DumpInst(const TZC_MC_CODEC* codec, const TZC_MC_INST* inst, uint32_t pc,
                                TZC_DUMPER* dumper);
TZC_API uint32_t tzcMC_DisassembleInst(const TZC_MC_CODEC* codec, const TZC_MC_INST* inst,
                                       uint32_t pc, TZC_DUMPER* dumper);

TZC_END_DECLS

#endif
