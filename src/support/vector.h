// A growing array of plain values in memory of a TZC_MM.
//
//     Vector<NUR_Inst*> work(mm);
//     TZC_TRY(work.push(inst));
//     while (!work.empty()) visit(work.pop());
//
// What fails leaves it as it was. Growing moves the elements.
#pragma once

#include <algorithm>
#include <cassert>
#include <span>
#include <utility>

#include "support/memory.h"
#include "support/try.h"

namespace tzc {

template <class Element>
class Vector {
    // Growing copies raw bytes and no element is ever destroyed, which only trivially copyable
    // types allow.
    static_assert(std::is_trivially_copyable_v<Element> && alignof(Element) <= kMinAlignment);

  public:
    explicit Vector(TZC_MM* mm) : mm_(mm) {}
    // Leaves the other vector empty but with its memory manager, so it can be filled again.
    Vector(Vector&& other) : mm_(other.mm_) { swap(other); }
    // The old elements pass to the other vector, which frees them when it is destroyed.
    Vector& operator=(Vector&& other) {
        swap(other);
        return *this;
    }
    ~Vector() {
        if (data_) tzcMM_Free(mm_, data_);
    }

    uint32_t size() const { return size_; }
    bool empty() const { return size_ == 0; }
    Element* data() const { return data_; }
    Element* begin() const { return data_; }
    Element* end() const { return data_ + size_; }
    Element& operator[](size_t index) const {
        assert(index < size_);
        return data_[index];
    }
    Element& front() const { return (*this)[0]; }
    Element& back() const { return (*this)[size_ - 1]; }
    bool contains(const Element& element) const {
        return std::find(begin(), end(), element) != end();
    }

    // Pushing up to there cannot fail.
    TZC_ERR reserve(uint64_t capacity) { return capacity <= capacity_ ? TZC_OK : grow(capacity); }
    // The element is taken by value, so pushing one of the vector's own elements works even when
    // growing frees the old block.
    TZC_ERR push(Element element) {
        // Widened before adding, so that a size of 0xffffffff would not wrap to 0 and seem to fit.
        TZC_TRY(reserve(uint64_t{size_} + 1));
        pushReserved(element);
        return TZC_OK;
    }
    void pushReserved(Element element) {
        assert(size_ < capacity_);
        data_[size_++] = element;
    }
    TZC_ERR insert(uint32_t index, Element element) {
        // Appends, then rotates the new element into place: inserting x at 1 into a b c gives a b
        // c x, then a x b c. An index equal to the old size just appends; a larger one is not
        // allowed.
        TZC_TRY(push(element));
        std::rotate(begin() + index, end() - 1, end());
        return TZC_OK;
    }
    // New elements are copies of `filler`.
    TZC_ERR resize(uint64_t size, Element filler = {}) {
        TZC_TRY(reserve(size));
        if (size > size_) std::fill(end(), data_ + size, filler);
        size_ = static_cast<uint32_t>(size);
        return TZC_OK;
    }

    Element pop() {
        assert(size_);
        return data_[--size_];
    }
    // Closes the gap and keeps the order: erasing 1 from a b c d leaves a c d. The index must be
    // below the size.
    void erase(uint32_t index) {
        std::copy(begin() + index + 1, end(), begin() + index);
        --size_;
    }
    template <class Predicate>
    void eraseIf(Predicate predicate) {
        truncate(static_cast<uint32_t>(std::remove_if(begin(), end(), predicate) - begin()));
    }
    // Can only shrink; a larger size changes nothing. The block is kept for later pushes.
    void truncate(uint32_t size) { size_ = std::min(size_, size); }
    void clear() { size_ = 0; }
    void swap(Vector& other) {
        // The manager goes along with its block, which must be freed where it was allocated.
        std::swap(mm_, other.mm_);
        std::swap(data_, other.data_);
        std::swap(size_, other.size_);
        std::swap(capacity_, other.capacity_);
    }

  private:
    TZC_ERR grow(uint64_t needed) {
        // At least doubles, so that repeated pushes copy seldom: from capacity 8, a need of 9
        // gives 16, and a need of 100 gives 100.
        const uint64_t capacity = std::max({needed, uint64_t{capacity_} * 2, uint64_t{8}});
        // Keeps the byte count within the 32 bits that the allocation takes. For elements of 8
        // bytes the limit is 536870911.
        if (capacity > UINT32_MAX / sizeof(Element)) return TZC_ERR_OUT_OF_MEMORY;
        void* block = tzcMM_Alloc(mm_, static_cast<uint32_t>(capacity * sizeof(Element)));
        if (!block) return TZC_ERR_OUT_OF_MEMORY;
        if (data_) {
            std::memcpy(block, data_, size_ * sizeof(Element));
            tzcMM_Free(mm_, data_);
        }
        data_ = static_cast<Element*>(block);
        capacity_ = static_cast<uint32_t>(capacity);
        return TZC_OK;
    }

    TZC_MM* mm_;
    Element* data_ = nullptr;
    uint32_t size_ = 0;
    uint32_t capacity_ = 0;
};

}  // namespace tzc
