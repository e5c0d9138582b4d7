// What each stretch of code does to the set of live definitions when one goes back over it: it
// takes out those that it overwrites, and then adds those that it reads without having written
// them. A stretch is a block, or the part of one up to a CALL, or behind it
// (analysis/shader_flow.h).
#pragma once

#include <bit>

#include "analysis/def_use/def_use.h"
#include "analysis/shader_flow.h"

namespace tzc {

// All numbers from `first` to the one before `end`.
struct NumberRange {
    uint32_t first;
    uint32_t end;
};

// Some of 32 neighbouring numbers: first + i for each bit i of the mask.
struct NumberGroup {
    uint32_t first;
    uint32_t mask;

    template <class Visit>
    void forEach(Visit visit) const {
        for (uint32_t rest = mask; rest; rest &= rest - 1) visit(first + std::countr_zero(rest));
    }
};

struct LiveSteps {
    // Where the entries of a stretch begin in the lists. Those of the next stretch follow them.
    struct Start {
        uint32_t read;
        uint32_t kill;
    };

    explicit LiveSteps(TZC_MM* mm) : starts(mm), reads(mm), kills(mm) {}
    // Fills the lists with indexes of definitions.
    TZC_ERR find(const TZC_DU_INFO* du, const ShaderFlow& flow, TZC_MM* scratch);

    std::span<const NumberGroup> readsOf(uint32_t stretch) const {
        return {reads.begin() + starts[stretch].read, reads.begin() + starts[stretch + 1].read};
    }
    std::span<const NumberRange> killsOf(uint32_t stretch) const {
        return {kills.begin() + starts[stretch].kill, kills.begin() + starts[stretch + 1].kill};
    }

    Vector<Start> starts;  // by stretch, and one for the end
    Vector<NumberGroup> reads;
    Vector<NumberRange> kills;
};

}  // namespace tzc
