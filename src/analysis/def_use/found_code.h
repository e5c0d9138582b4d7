// What the code writes and reads, in its order. The build of the definitions (def_use.cpp) and that
// of the chains (chains.cpp) go through these lists, so that each operand is looked at once.
#pragma once

#include "analysis/def_use/internal.h"
#include "analysis/shader_flow.h"

namespace tzc {

struct FoundDef {
    NUR_Inst* inst;
    uint32_t first;  // register
    uint32_t count;
    uint32_t firstIndex;  // its definitions in FoundCode::indexes, by register and then by channel
    uint8_t channelMask;
    uint8_t halfMask;
    uint8_t defFlags;
    uint8_t isRange;  // it writes only one of the registers, which an index chooses
};

struct FoundRead {
    NUR_Inst* inst;
    NUR_Operand* operand;
    uint32_t first;  // register
    uint32_t count;
    uint8_t channelMask;
    uint8_t halfMask;
};

struct FoundCode {
    // The first definition and the first read from some point of the code on.
    struct Place {
        uint32_t def;
        uint32_t read;
    };
    struct Block {
        const TZC_BASIC_BLOCK* block;
        bool isBehindCall;  // the part of the block behind its CALL
        Place start;
    };

    explicit FoundCode(TZC_MM* mm)
        : defs(mm), reads(mm), blocks(mm), starts(mm), indexes(mm), alike(mm) {}

    // The three steps, in this order. The first fills `defs`, `reads` and `blocks`.
    TZC_ERR read(const TZC_CALL_GRAPH* callGraph);
    // Fills `indexes`, when `du` has the definitions already. While it gets them, DefNumberer
    // does that, and fills `alike` as well.
    TZC_ERR findDefNumbers(const TZC_DU_INFO* du);
    // Fills `starts`.
    TZC_ERR placeIn(const ShaderFlow& flow);

    // The channels of a register that have definitions, if each instruction that writes one of them
    // writes all: what holds for one then holds for the others. Else none.
    uint32_t alikeIn(uint32_t reg) const { return reg < alike.size() ? alike[reg] : 0; }
    // The channel that stands for all that are alike.
    static uint32_t firstOf(uint32_t alike) { return std::countr_zero(alike); }

    // What an instruction writes. Behind it stand the values that it reads from outside the shader:
    // these count as written there, by a pseudo instruction.
    Vector<FoundDef> defs;
    Vector<FoundRead> reads;
    Vector<Block> blocks;
    Vector<Place> starts;          // by stretch of the flow
    Vector<uint32_t> indexes;      // the numbers of definitions: see FoundDef::firstIndex
    Vector<uint8_t> alike;         // by register: see alikeIn()
    uint32_t firstReg = NUR_NONE;  // with a definition
    uint32_t regCount = 0;
    bool hasEmit = false;

  private:
    TZC_ERR readInst(NUR_Inst* inst);
    TZC_ERR addDef(const FoundDef& def);
};

// Finds which definitions reach each read, and links the two: the chains. `code` has its numbers by
// then. All that is kept lies in `du`, so the scratch memory may go afterwards.
TZC_ERR _tzcDU_BuildUsages(TZC_CALL_GRAPH* callGraph, TZC_DU_INFO* du, FoundCode& code,
                           TZC_MM* scratch);

}  // namespace tzc
