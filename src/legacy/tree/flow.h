// Follows the flow of values backwards, from the temps and instructions that it is given.
#pragma once

#include <utility>

#include "legacy/tree/tree.h"

namespace tzc::tree {

class Sources {
  public:
    // With whole arrays, what writes by an index needs all elements that it may reach, as if it
    // read them.
    explicit Sources(ztLINKTREE* tree, bool hasWholeArrays = false)
        : tree_(tree), hasWholeArrays_(hasWholeArrays) {}

    ztSTATUS prepare() {
        TZC_TRY(hasInstruction_.grow(tree_->codeCount));
        TZC_TRY(hasTemp_.grow(tree_->tempCount));
        return queue_.grow(tree_->tempCount);
    }
    void addTemp(uint32_t temp) {
        if (!std::exchange(hasTemp_[temp], true)) queue_[queued_++] = temp;
    }
    void addGroup(uint32_t member) {
        if (hasInstruction_[member]) return;
        const ztLINKTREE_CODE& entry = tree_->codeArray[member];
        for (uint32_t index = entry.groupStart; index < entry.groupEnd; ++index) {
            hasInstruction_[index] = true;
            ztLINKTREE_MarkSourcesLive(tree_->shader->code[index]);
        }
    }
    // Adds the writers of all temps that it has, and what they read, until nothing is new.
    void ztLINKTREE_MarkDependencies() {
        while (queued_)
            for (const ztLINKTREE_ITEM* writer :
                 Chain(tree_->tempArray[queue_[--queued_]].definitions))
                addGroup(writer->index);
    }

    bool hasTemp(uint32_t temp) const { return hasTemp_[temp]; }
    bool hasInstruction(uint32_t index) const { return hasInstruction_[index]; }
    bool hasAttribute(uint32_t position) const {
        for (const ztLINKTREE_ITEM* user : Chain(tree_->attributeArray[position].users))
            if (hasInstruction_[user->index]) return true;
        return false;
    }

  private:
    void ztLINKTREE_MarkSourcesLive(const ztSL_INSTRUCTION& inst) {
        for (const sl::TempUse& use : sl::tempsOf(inst)) {
            if (!use.isRead() && (use.isPlain() || !hasWholeArrays_)) continue;
            const auto [first, end] = rangeOf(tree_, use);
            for (uint32_t temp = first; temp < end; ++temp) addTemp(temp);
        }
    }

    ztLINKTREE* tree_;
    bool hasWholeArrays_;
    sl::Scratch<bool> hasInstruction_;
    sl::Scratch<bool> hasTemp_;
    sl::Scratch<uint32_t> queue_;
    uint32_t queued_ = 0;
};

}  // namespace tzc::tree
