// The place of an instruction is its number, counted from the first one of the function. One that
// came after the numbering has none: what it names counts at the place before.
#include "opt/loops/registers.h"

#include <numeric>

#include "opt/loops/loop.h"

using namespace tzc;

namespace {

using Stretch = LiveChannels::Stretch;

// The least number in the function. What stands first may have a later one: hoisting puts a new
// block in front of a loop, and so of a function that begins with one.
uint32_t firstNumberOf(const NUR_Function* function) {
    uint32_t first = UINT32_MAX;
    for (const NUR_Inst* inst : instsOf(function)) first = std::min(first, inst->id);
    return first;
}

// Lists the innermost loop around each place.
TZC_ERR findInnermost(const TZC_LOOP_OPTS* opts, std::span<const Stretch> loops,
                      Vector<const TZC_LOOP_INFO*>& innermost) {
    Vector<TZC_LOOP_INFO*> innermostFirst(opts->mm);
    TZC_TRY(listInnermostFirst(opts, innermostFirst));
    for (const TZC_LOOP_INFO* loop : innermostFirst) {
        const auto [first, last] = loops[loop->id];
        for (uint32_t place = first; place <= last; ++place)
            if (!innermost[place]) innermost[place] = loop;
    }
    return TZC_OK;
}

}  // namespace

// ---- questions

std::span<uint32_t> LiveChannels::countsIn(const TZC_LOOP_INFO* loop) const {
    const auto [first, last] = loops_[loop->id];
    return {counts_.data() + first, counts_.data() + last + 1};
}

uint32_t LiveChannels::mostIn(const TZC_LOOP_INFO* loop) const {
    return std::ranges::max(countsIn(loop));
}

void LiveChannels::add(const TZC_LOOP_INFO* loop, uint32_t channels) {
    if (counts_.empty()) return;
    for (uint32_t& count : countsIn(loop)) count += channels;
}

// ---- counting

TZC_ERR LiveChannels::findLoops(const TZC_LOOP_OPTS* opts, uint32_t start) {
    loops_.clear();
    TZC_TRY(loops_.resize(opts->mgr->nextId));
    for (const TZC_LOOP_INFO* loop : opts->mgr->loops) {
        Stretch& stretch = loops_[loop->id];
        stretch.first = stretch.last = loop->head->first->id - start;
        for (const auto& block : loop->body) {
            const uint32_t end = block.key->last->id - start;  // no place if that came later
            if (end < counts_.size()) stretch.last = std::max(stretch.last, end);
        }
    }
    return TZC_OK;
}

// The lives of the registers that a function names, channel by channel. A shader may have many
// others.
class LiveChannels::Lives {
  public:
    explicit Lives(TZC_MM* mm) : lives_(mm), firstLives_(mm) {}

    TZC_ERR open(uint32_t regCount) {
        TZC_TRY(firstLives_.resize(regCount));
        return lives_.reserve(uint64_t{regCount} * NUR_CHANNEL_COUNT);
    }
    // Those of the register's channels, which begin when they are first asked for.
    Stretch* of(uint32_t reg) {
        uint32_t& firstLife = firstLives_[reg];
        if (!firstLife) {
            firstLife = lives_.size() + 1;
            for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) lives_.pushReserved({UINT32_MAX, 0});
        }
        return &lives_[firstLife - 1];
    }
    std::span<const Stretch> all() const { return {lives_.data(), lives_.size()}; }

  private:
    Vector<Stretch> lives_;
    Vector<uint32_t> firstLives_;  // by register: the place in lives_, counted from 1
};

TZC_ERR LiveChannels::findLives(const TZC_LOOP_OPTS* opts, uint32_t start, Lives& lives) const {
    Vector<const TZC_LOOP_INFO*> innermost(opts->mm);
    TZC_TRY(innermost.resize(counts_.size()));
    TZC_TRY(findInnermost(opts, loops_, innermost));
    TZC_TRY(lives.open(NUR_Shader_GetVirRegCount(opts->function->shader)));
    uint32_t place = 0;
    const auto keepAlive = [&](const NUR_Operand* operand, const Regs& regs) {
        if (!regs.count || namesUniform(operand)) return;
        for (uint32_t reg = regs.first; reg != regs.first + regs.count; ++reg) {
            Stretch* const ownLives = lives.of(reg);
            for (const uint32_t channel : Channels(regs.channels)) {
                Stretch& life = ownLives[channel];
                life = {std::min(life.first, place), std::max(life.last, place)};
                for (const TZC_LOOP_INFO* loop = innermost[place]; loop; loop = loop->parent) {
                    const auto [first, last] = loops_[loop->id];
                    if (life.first < first) life.last = std::max(life.last, last);
                }
            }
        }
    };
    for (NUR_Inst* inst : instsOf(opts->function)) {
        if (inst->id - start < counts_.size()) place = inst->id - start;
        forEachSource(inst,
                      [&](NUR_Operand* source) { keepAlive(source, regsRead(inst, source)); });
        keepAlive(inst->dest, regsWritten(inst));
    }
    return TZC_OK;
}

void LiveChannels::countLives(std::span<const Stretch> lives) {
    // First where the count changes, and then what it is.
    for (const auto [first, last] : lives) {
        if (first >= last) continue;
        ++counts_[first];
        --counts_[last];
    }
    std::partial_sum(counts_.begin(), counts_.end(), counts_.begin());
}

TZC_ERR LiveChannels::open(const TZC_LOOP_OPTS* opts) {
    if (!counts_.empty()) return TZC_OK;
    const uint32_t start = firstNumberOf(opts->function);
    TZC_TRY(counts_.resize(lastInst(opts->function)->id - start + 1));
    TZC_TRY(findLoops(opts, start));
    Lives lives(opts->mm);
    TZC_TRY(findLives(opts, start, lives));
    countLives(lives.all());
    return TZC_OK;
}
