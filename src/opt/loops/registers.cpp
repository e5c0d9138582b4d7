#include "opt/loops/registers.h"

#include <numeric>

#include "opt/loops/loop.h"

using namespace tzc;

namespace {

// The least number in the function. What stands first may have a later one: hoisting puts a new
// block in front of a loop, and so of a function that begins with one.
uint32_t firstNumberOf(const NUR_Function* function) {
    uint32_t first = UINT32_MAX;
    for (const NUR_Inst* inst : instsOf(function)) first = std::min(first, inst->id);
    return first;
}

}  // namespace

std::span<uint32_t> LiveChannels::countsIn(const TZC_LOOP_INFO* loop) const {
    const auto [first, last] = stretches_[loop->id];
    return {counts_.data() + first, counts_.data() + last + 1};
}

uint32_t LiveChannels::mostIn(const TZC_LOOP_INFO* loop) const {
    return std::ranges::max(countsIn(loop));
}

void LiveChannels::add(const TZC_LOOP_INFO* loop, uint32_t channels) {
    if (counts_.empty()) return;
    for (uint32_t& count : countsIn(loop)) count += channels;
}

TZC_ERR LiveChannels::findStretches(const TZC_LOOP_OPTS* opts, uint32_t start) {
    stretches_.clear();
    TZC_TRY(stretches_.resize(opts->mgr->nextId));
    for (const TZC_LOOP_INFO* loop : opts->mgr->loops) {
        Stretch& stretch = stretches_[loop->id];
        stretch.first = stretch.last = loop->head->first->id - start;
        for (const auto& block : loop->body) {
            // One that came after the numbering has no place.
            const uint32_t end = block.key->last->id - start;
            if (end < counts_.size()) stretch.last = std::max(stretch.last, end);
        }
    }
    return TZC_OK;
}

TZC_ERR LiveChannels::open(const TZC_LOOP_OPTS* opts) {
    if (!counts_.empty()) return TZC_OK;
    const NUR_Function* function = opts->function;
    const uint32_t start = firstNumberOf(function);
    TZC_TRY(counts_.resize(lastInst(function)->id - start + 1));
    TZC_TRY(findStretches(opts, start));

    Vector<const TZC_LOOP_INFO*> loops(opts->mm);  // the innermost one around each instruction
    TZC_TRY(loops.resize(counts_.size()));
    Vector<TZC_LOOP_INFO*> innermostFirst(opts->mm);
    TZC_TRY(listInnermostFirst(opts, innermostFirst));
    for (const TZC_LOOP_INFO* loop : innermostFirst) {
        const auto [first, last] = stretches_[loop->id];
        for (uint32_t i = first; i <= last; ++i)
            if (!loops[i]) loops[i] = loop;
    }

    Vector<Stretch> lives(opts->mm);  // of each channel of the registers that are named here
    Vector<uint32_t> placesInLives(opts->mm);  // by register, counted from 1
    TZC_TRY(placesInLives.resize(NUR_Shader_GetVirRegCount(function->shader)));
    TZC_TRY(lives.reserve(uint64_t{placesInLives.size()} * NUR_CHANNEL_COUNT));
    const auto livesOf = [&](uint32_t reg) {
        uint32_t& placeInLives = placesInLives[reg];
        if (!placeInLives) {
            placeInLives = lives.size() + 1;
            for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) lives.pushReserved({UINT32_MAX, 0});
        }
        return &lives[placeInLives - 1];
    };
    uint32_t place = 0;
    // The instruction at `place` names the registers, so they live until then. What is older than a
    // loop is wanted again in its next round.
    const auto keepAlive = [&](const NUR_Operand* operand, const Regs& regs) {
        if (!regs.count || namesUniform(operand)) return;
        for (uint32_t reg = regs.first; reg != regs.first + regs.count; ++reg) {
            Stretch* const ownLives = livesOf(reg);
            for (const uint32_t channel : Channels(regs.channels)) {
                Stretch& life = ownLives[channel];
                life = {std::min(life.first, place), std::max(life.last, place)};
                for (const TZC_LOOP_INFO* loop = loops[place]; loop; loop = loop->parent) {
                    const auto [first, last] = stretches_[loop->id];
                    if (life.first < first) life.last = std::max(life.last, last);
                }
            }
        }
    };
    for (NUR_Inst* inst : instsOf(function)) {
        if (inst->id - start < counts_.size()) place = inst->id - start;
        forEachSource(inst,
                      [&](NUR_Operand* source) { keepAlive(source, regsRead(inst, source)); });
        keepAlive(inst->dest, regsWritten(inst));
    }

    // First where the count changes, and then what it is.
    for (const auto [first, last] : lives) {
        if (first >= last) continue;
        ++counts_[first];
        --counts_[last];
    }
    std::partial_sum(counts_.begin(), counts_.end(), counts_.begin());
    return TZC_OK;
}
