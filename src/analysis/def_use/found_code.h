// What the code writes and reads, in its order. The build of the definitions (number_defs.cpp) and
// that of the chains (chains.cpp) go through these lists, so that each operand is looked at once.
#pragma once

#include "analysis/def_use/internal.h"
#include "analysis/shader_flow.h"

namespace tzc {

struct FoundDef {
    NUR_Inst* inst;
    uint32_t first;  // register
    uint32_t count;
    uint32_t firstIndex;  // its definitions in FoundCode::defIndexes, by register, then by channel
    uint8_t channelMask;
    uint8_t defFlags;
    uint8_t isRange;  // it writes only one of the registers, which an index chooses
};

struct FoundRead {
    NUR_Inst* inst;
    NUR_Operand* operand;
    uint32_t first;  // register
    uint32_t count;
    uint8_t channelMask;
};

struct FoundCode {
    // The first definition and the first read from some point of the code on.
    struct Start {
        uint32_t def;
        uint32_t read;
    };
    struct Block {
        const TZC_BASIC_BLOCK* block;
        bool isBehindCall;  // the part of the block behind its CALL
        Start start;
    };

    explicit FoundCode(TZC_MM* mm)
        : defs(mm), reads(mm), blocks(mm), defIndexes(mm), alike(mm), starts(mm) {}

    // The lists are filled in this order:
    //
    //     read()                                defs, reads, blocks
    //     numberDefs() or findDefIndexes()      defIndexes
    //     findAlike(), behind numberDefs()      alike
    //     placeIn()                             starts
    TZC_ERR read(const TZC_CALL_GRAPH* callGraph);
    // For `du` that has its definitions already, and perhaps more than the build has found.
    TZC_ERR findDefIndexes(const TZC_DU_INFO* du);
    TZC_ERR findAlike(TZC_MM* scratch);
    TZC_ERR placeIn(const ShaderFlow& flow);

    // Nearly always, all instructions that write a register write the same channels of it:
    //
    //     MOV  r.xy, a
    //     MOV  r.xy, b
    //
    // These channels are alike: whoever knows which writes of r.x reach a place knows it for r.y
    // too. So only the first of them is searched. With a `MOV r.x, c` besides, none would be alike.
    uint32_t alikeIn(uint32_t reg) const { return reg < alike.size() ? alike[reg] : 0; }
    uint32_t searchedIn(uint32_t reg) const {
        const uint32_t channels = alikeIn(reg);
        return channels ? 1u << std::countr_zero(channels) : uint32_t{NUR_ENABLE_XYZW};
    }

    // What an instruction writes. Behind it stand the values that it reads from outside the shader:
    // these count as written there, by a pseudo instruction.
    Vector<FoundDef> defs;
    Vector<FoundRead> reads;
    Vector<Block> blocks;
    Vector<uint32_t> defIndexes;   // see FoundDef::firstIndex
    Vector<uint8_t> alike;         // by register: see alikeIn()
    Vector<Start> starts;          // by stretch of the flow
    uint32_t firstReg = NUR_NONE;  // with a definition
    uint32_t regCount = 0;
    bool hasEmit = false;

  private:
    TZC_ERR readInst(NUR_Inst* inst);
    TZC_ERR addDef(const FoundDef& def);
    TZC_ERR addFromOutside(NUR_Inst* pseudoInst, uint32_t defFlags, const NUR_Operand* operand,
                           const RegRange& regs);
    TZC_ERR addRead(NUR_Inst* inst, NUR_Operand* operand, const NUR_OperandInfo& info,
                    const RegRange& regs);
};

// Makes the definitions, for information that has none yet.
TZC_ERR numberDefs(TZC_DU_INFO* du, FoundCode& code, TZC_MM* scratch);

// Finds which definitions reach each read, and links the two: the chains. `code` has its indexes by
// then. All that is kept lies in `du`, so the scratch memory may go afterwards.
TZC_ERR _tzcDU_BuildUsages(TZC_CALL_GRAPH* callGraph, TZC_DU_INFO* du, FoundCode& code,
                           TZC_MM* scratch);

}  // namespace tzc
