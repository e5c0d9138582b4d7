// Who wants to know when a register channel is written. A walk through a block that remembers facts
// about registers finds by this those that a write ends, without looking at all the others.
#pragma once

#include "opt/common/code.h"
#include "support/vector.h"
#include "tzc/nur/shader.h"

namespace tzc {

template <class Watcher>
class Watchers {
  public:
    explicit Watchers(TZC_MM* mm) : newest_(mm), entries_(mm) {}

    // Registers that are made later are not watched: add() and written() pass them over.
    TZC_ERR open(const NUR_Shader* shader) {
        return newest_.resize(uint64_t{NUR_Shader_GetVirRegCount(shader)} * NUR_CHANNEL_COUNT,
                              kEnd);
    }

    TZC_ERR add(const Regs& regs, Watcher watcher) {
        TZC_TRY(entries_.reserve(entries_.size() + uint64_t{regs.count} * NUR_CHANNEL_COUNT));
        forEachList(regs, [&](uint32_t list) {
            entries_.pushReserved({watcher, list, newest_[list]});
            newest_[list] = entries_.size() - 1;
        });
        return TZC_OK;
    }

    // Whether holds(Watcher) for any that watches one of the channels.
    template <class Predicate>
    bool any(const Regs& regs, Predicate holds) const {
        bool isAny = false;
        forEachList(regs, [&](uint32_t list) {
            for (uint32_t i = newest_[list]; i != kEnd && !isAny; i = entries_[i].older)
                isAny = holds(entries_[i].watcher);
        });
        return isAny;
    }

    // tell(Watcher) for each channel that it watches; then it watches these no more.
    template <class Tell>
    void written(const Regs& regs, Tell tell) {
        forEachList(regs, [&](uint32_t list) {
            for (uint32_t i = std::exchange(newest_[list], kEnd); i != kEnd;
                 i = entries_[i].older) {
                tell(entries_[i].watcher);
            }
        });
    }

    void clear() {
        for (const Entry& entry : entries_) newest_[entry.list] = kEnd;
        entries_.clear();
    }

  private:
    static constexpr uint32_t kEnd = UINT32_MAX;
    struct Entry {
        Watcher watcher;
        uint32_t list;
        uint32_t older;
    };

    template <class Visit>
    void forEachList(const Regs& regs, Visit visit) const {
        const uint32_t end = std::min(regs.first + regs.count, newest_.size() / NUR_CHANNEL_COUNT);
        for (uint32_t reg = regs.first; reg < end; ++reg) {
            for (const uint32_t channel : Channels(regs.channels))
                visit(reg * NUR_CHANNEL_COUNT + channel);
        }
    }

    Vector<uint32_t> newest_;  // the head of a list for each register channel
    Vector<Entry> entries_;
};

}  // namespace tzc
