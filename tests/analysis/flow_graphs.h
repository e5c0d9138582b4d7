// A shader in text with its call graph and its control-flow graphs.
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "analysis/call_graph.h"
#include "analysis/cfg.h"
#include "analysis/reachability.h"
#include "bed/nur/text/shader_text.h"
#include "support/memory.h"
#include "tzc/nur/function.h"

class FlowGraphs {
  public:
    explicit FlowGraphs(const std::string& functions)
        : shader(readShader("VK:fragment\nint global i;\n" + functions)) {
        (void)tzcPMP_Intialize(&pool_, nullptr, 1 << 16, 8, TZC_PMP_POOLED);
        (void)tzcBMS_Initialize(&memory_, &pool_);
    }
    FlowGraphs(const FlowGraphs&) = delete;
    ~FlowGraphs() {
        (void)tzcNUR_DestroyCallGraph(&callGraph);
        // Counted after the call graph has given its memory back and before the finalizers run, so
        // what is left belongs to an analysis that did not clean up.
        EXPECT_EQ(memory_.bytesInUse, 0u) << "the analyses keep memory";
        tzcBMS_Finalize(&memory_, 1);
        (void)tzcPMP_Finalize(&pool_);
    }

    TZC_ERR buildCallGraph() { return tzcNUR_BuildCallGraph(mm(), shader.get(), &callGraph); }
    TZC_ERR build() {
        // A failed call graph ends the build with its own error, and the control-flow graphs are
        // not tried.
        const TZC_ERR err = buildCallGraph();
        return err ? err : tzcNUR_BuildCFG(mm(), shader.get());
    }

    TZC_MM* mm() { return &memory_.mm; }
    NUR_Function* function(const char* name) const { return findFunction(shader.get(), name); }
    TZC_CFG* cfg(const char* name = "main") const { return tzc::cfgOf(function(name)); }

    // The block that the label begins.
    TZC_BASIC_BLOCK* block(const std::string& label, const char* name = "main") const {
        for (TZC_BASIC_BLOCK* block : tzc::blocksOf(cfg(name))) {
            // Empty blocks and those that begin with other code have no name here, so asking for
            // them yields null.
            if (!block->first || block->first->opcode != NUR_OP_LABEL) continue;
            const uint32_t symbolId = block->first->dest->label->symbolId;
            const NUR_Symbol* symbol = NUR_Function_GetSymFromId(function(name), symbolId);
            if (tzc::textAt(shader.get(), symbol->nameId) == label) return block;
        }
        return nullptr;
    }

    // The edges of a graph: "0-2 2-3f 2-4t 3-1 4-1", by node ids; f and t mark the two ways of a
    // conditional jump.
    std::string edges(const char* name = "main") const {
        // The text follows the order of the blocks and of their successor lists, so a test that
        // compares it depends on both orders too.
        std::string text;
        for (const TZC_BASIC_BLOCK* block : tzc::blocksOf(cfg(name))) {
            for (const auto* edge : tzc::successorEdgesOf<TZC_CFG_EDGE>(block)) {
                if (!text.empty()) text += ' ';
                text +=
                    std::to_string(block->node.id) + "-" + std::to_string(edge->edge.neighbour->id);
                if (edge->kind != TZC_EDGE_ALWAYS) text += edge->kind == TZC_EDGE_TRUE ? "t" : "f";
            }
        }
        return text;
    }

    ShaderPtr shader;
    TZC_CALL_GRAPH callGraph{};

  private:
    TZC_PMP pool_{};
    TZC_BMS memory_{};
};

// Adds only the frame, so the code brings its own RET.
inline std::string mainOf(const std::string& code) {
    return "function @main(void)() {\n" + code + "\n}\n";
}
