// What a pass prints when its option's trace bits, or the dump options, ask for it.
#pragma once

#include "nur/views.h"
#include "pass/pass.h"

namespace tzc {

inline constexpr uint32_t kAnyTrace = UINT32_MAX;

inline constexpr char kStars[] = "********************************************************";
inline constexpr char kEquals[] = "========================================================";
inline constexpr char kHashes[] = "########################################################";

// Everything here prints only when one of the `bits` is set in the trace word.
class Trace {
  public:
    // One that prints nothing.
    Trace() = default;
    explicit Trace(const TZC_PASS_WORKER* worker)
        : dumper_(worker->dumper), shader_(shaderOf(worker)), bits_(worker->options->trace) {}

    bool has(uint32_t bits) const { return bits_ & bits; }
    // Whether anybody looks: then a pass runs although it has nothing to do.
    bool isWatched() const { return bits_ || isShaderDumped(); }
    TZC_DUMPER* dumper() const { return dumper_; }

    void print(uint32_t bits, const char* format, ...) const __attribute__((format(printf, 3, 4)));
    // Texts, instructions, blocks, graphs and functions, one after the other.
    template <class... Things>
    void show(uint32_t bits, const Things&... things) const {
        if (has(bits)) [[unlikely]] {
            (put(things), ...);
        }
    }
    // For the reason why a change is not made: return trace.refuse(...);
    template <class... Things>
    bool refuse(uint32_t bits, const Things&... things) const {
        show(bits, things...);
        return false;
    }

    // "<title> <name>" between two lines of stars, and the function's graph.
    void graph(uint32_t bits, const char* title, const NUR_Function* function) const;
    // "<title> <id>" in the same way, and the block.
    void block(uint32_t bits, const char* title, const TZC_BASIC_BLOCK* block,
               bool isIndented = false) const;
    void shader(uint32_t bits, const char* title) const;
    // Also when the dump options choose the shader.
    void dump(uint32_t bits, const char* title) const;

  private:
    bool isShaderDumped() const;
    void put(const char* text) const;
    void put(const NUR_Inst* inst) const;
    void put(const TZC_BASIC_BLOCK* block) const;
    void put(const TZC_CFG* cfg) const;
    void put(const NUR_Function* function) const;

    TZC_DUMPER* dumper_ = nullptr;
    NUR_Shader* shader_ = nullptr;
    uint32_t bits_ = 0;
};

}  // namespace tzc
