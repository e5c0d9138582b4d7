// A map from plain keys to plain values in memory of a TZC_MM, and a set.
//
//     Map<NUR_Label*, NUR_Label*> copies(mm);
//     TZC_TRY(copies.set(label, copy));
//     if (NUR_Label** found = copies.find(label)) ...
//     for (auto& [label, copy] : copies) ...
//
// A loop meets the entries in the order in which they came (the newest takes the place of one that
// is erased), so that nothing depends on addresses. Keys are compared by their bytes.
#pragma once

#include <bit>

#include "support/vector.h"

namespace tzc {

template <class Key, class Mapped>
class Map {
    static_assert(std::has_unique_object_representations_v<Key>, "a key has no padding or floats");

  public:
    struct Entry {
        Key key;
        [[no_unique_address]] Mapped value;
    };

    explicit Map(TZC_MM* mm) : entries_(mm), next_(mm), buckets_(mm) {}

    uint32_t size() const { return entries_.size(); }
    bool empty() const { return entries_.empty(); }
    Entry* begin() const { return entries_.begin(); }
    Entry* end() const { return entries_.end(); }

    // Null when there is none; good until the next entry comes or goes.
    Mapped* find(const Key& key) const {
        const uint32_t index = empty() ? kEnd : *linkTo(key);
        return index == kEnd ? nullptr : &entries_[index].value;
    }
    bool contains(const Key& key) const { return find(key); }
    Mapped get(const Key& key, Mapped otherwise = {}) const {
        const Mapped* found = find(key);
        return found ? *found : otherwise;
    }

    TZC_ERR set(Key key, Mapped value = {}) {
        if (Mapped* found = find(key)) {
            *found = value;
            return TZC_OK;
        }
        if (size() == buckets_.size()) TZC_TRY(grow());
        entries_.pushReserved({key, value});
        chain(size() - 1);
        return TZC_OK;
    }

    bool erase(Key key) {
        if (!contains(key)) return false;
        uint32_t* link = linkTo(key);
        const uint32_t index = std::exchange(*link, next_[*link]);
        if (index != size() - 1) {
            *linkTo(entries_.back().key) = index;
            next_[index] = next_[size() - 1];
            entries_[index] = entries_.back();
        }
        entries_.pop();
        return true;
    }
    // Costs as much as there are entries, however large the map once was.
    void clear() {
        for (const Entry& entry : entries_) bucketOf(entry.key) = kEnd;
        entries_.clear();
    }

  private:
    static constexpr uint32_t kEnd = UINT32_MAX;

    uint32_t& bucketOf(const Key& key) const {
        uint64_t words[(sizeof(Key) + 7) / 8] = {};
        std::memcpy(words, &key, sizeof(Key));
        uint64_t hash = 0;
        for (const uint64_t word : words) hash = (std::rotl(hash, 29) ^ word) * 0x9e3779b97f4a7c15;
        // The top n bits, which a product mixes best, choose one of 2^n buckets.
        return buckets_[hash >> std::countl_zero(uint64_t{buckets_.size() - 1})];
    }
    // The link that leads to the key's entry, or that ends its chain.
    uint32_t* linkTo(const Key& key) const {
        uint32_t* link = &bucketOf(key);
        while (*link != kEnd && std::memcmp(&entries_[*link].key, &key, sizeof(Key))) {
            link = &next_[*link];
        }
        return link;
    }
    void chain(uint32_t index) {
        next_[index] = std::exchange(bucketOf(entries_[index].key), index);
    }
    TZC_ERR grow() {
        const uint64_t capacity = std::max(uint64_t{size()} * 2, uint64_t{8});
        TZC_TRY(entries_.reserve(capacity));
        TZC_TRY(next_.resize(capacity));
        TZC_TRY(buckets_.resize(capacity));
        std::ranges::fill(buckets_, kEnd);
        for (uint32_t index = 0; index < size(); ++index) chain(index);
        return TZC_OK;
    }

    Vector<Entry> entries_;
    Vector<uint32_t> next_;  // in the chain of each entry's bucket
    Vector<uint32_t> buckets_;
};

struct Member {};
// seen.set(inst) puts one in.
template <class Key>
using Set = Map<Key, Member>;

}  // namespace tzc
