// A shader in text with its def-use information and its liveness.
#pragma once

#include "analysis/def_use/def_use.h"
#include "analysis/flow_graphs.h"
#include "analysis/liveness.h"

class DefUseGraphs : public FlowGraphs {
  public:
    explicit DefUseGraphs(const std::string& text) : FlowGraphs("level 2\n" + text) {}
    // Liveness goes first because it was built from du. Both start zeroed, so that is what is
    // handed over if nothing was built.
    ~DefUseGraphs() {
        (void)tzcNUR_DestroyLiveness(&lv);
        (void)tzcNUR_DestroyDefUsage(&du);
    }

    // Liveness needs the def-use tables, and the last step solves sets in the finished liveness.
    // The first error ends the chain.
    TZC_ERR buildAll() {
        TZC_ERR err = build();
        if (!err) err = tzcNUR_BuildDefUsage(&callGraph, &du, 1, 1);
        if (!err) err = tzcNUR_BuildLiveness(&callGraph, &lv, &du);
        if (!err) err = _tzcDU_BuildReachingDefs(&du);
        return err ? err : tzc::solveLivenessSets(&lv);
    }

    // The n-th instruction with the opcode, from 0 on.
    NUR_Inst* inst(uint32_t opcode, int n = 0, const char* name = "main") const {
        for (NUR_Inst* inst : tzc::instsOf(function(name))) {
            // Other opcodes do not count n down, since && stops before it.
            if (inst->opcode == opcode && n-- == 0) return inst;
        }
        return nullptr;
    }
    uint32_t reg(const char* name) const { return findSymbol(shader.get(), name)->firstVirReg; }

    TZC_DU_INFO du{};
    TZC_LV_INFO lv{};
};
