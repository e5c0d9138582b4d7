// The control flow of a whole shader as one graph of numbers. Its nodes are stretches of code: a
// block, or the part of a call block up to the CALL, and the part behind it.
#pragma once

#include "nur/views.h"
#include "support/vector.h"

namespace tzc {

class ShaderFlow {
  public:
    // The root of the graph. Its edges lead to the start, and to code that the start does not lead
    // to. Only predecessors() has them: the root itself has no successors().
    static constexpr uint32_t kRoot = 0;
    // In front of the main function, where values from outside are written.
    static constexpr uint32_t kStart = 1;

    // Whether the way from a CALL to what is behind it leads through the callee, or straight there.
    enum class Calls {
        Through,
        Over
    };

    explicit ShaderFlow(TZC_MM* mm)
        : mm_(mm), stretches_(mm), fronts_(mm), order_(mm), successors_(mm), predecessors_(mm) {}
    TZC_ERR build(const TZC_CALL_GRAPH* callGraph, Calls calls);

    // Stretches are numbered by function, and there as the blocks were made.
    uint32_t size() const { return stretches_.size(); }
    InstRange code(uint32_t stretch) const { return stretches_[stretch].code; }
    // The function that the stretch lies in, for the start the main function.
    const TZC_CALL_GRAPH_NODE* function(uint32_t stretch) const {
        return stretches_[stretch].function;
    }
    // The function whose CALL ends in front of the stretch; null for any other stretch.
    const TZC_CALL_GRAPH_NODE* callee(uint32_t stretch) const { return stretches_[stretch].callee; }
    // The stretch that ends in that CALL.
    static uint32_t caller(uint32_t stretch) { return stretch - 1; }
    uint32_t frontOf(const TZC_BASIC_BLOCK* block) const { return fronts_[block->globalId]; }
    uint32_t backOf(const TZC_BASIC_BLOCK* block) const;
    // The exit of the main function; NUR_NONE when it never returns.
    uint32_t end() const { return end_; }

    std::span<const uint32_t> successors(uint32_t stretch) const { return successors_[stretch]; }
    std::span<const uint32_t> predecessors(uint32_t stretch) const {
        return predecessors_[stretch];
    }
    // All stretches from the root on, each before those it leads to as far as cycles allow.
    std::span<const uint32_t> order() const { return order_; }

    struct Edge {
        uint32_t from;
        uint32_t to;
    };
    // Adjacency lists: for each `from` all its `to`.
    class Neighbours {
      public:
        explicit Neighbours(TZC_MM* mm) : starts_(mm), all_(mm) {}
        TZC_ERR build(uint32_t nodeCount, std::span<const Edge> edges);
        std::span<const uint32_t> operator[](uint32_t node) const {
            return {all_.data() + starts_[node], all_.data() + starts_[node + 1]};
        }

      private:
        Vector<uint32_t> starts_;
        Vector<uint32_t> all_;
    };

  private:
    struct Stretch {
        InstRange code;
        const TZC_CALL_GRAPH_NODE* function;
        const TZC_CALL_GRAPH_NODE* callee;
    };

    TZC_ERR addStretches(const TZC_BASIC_BLOCK* block);
    TZC_ERR addEdges(const TZC_BASIC_BLOCK* block, Calls calls, Vector<Edge>& edges) const;
    TZC_ERR findOrder(Vector<Edge>& edges);

    TZC_MM* mm_;
    Vector<Stretch> stretches_;
    Vector<uint32_t> fronts_;  // by global block id
    Vector<uint32_t> order_;
    Neighbours successors_;
    Neighbours predecessors_;
    uint32_t end_ = NUR_NONE;
};

}  // namespace tzc
