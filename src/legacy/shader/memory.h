// Legacy shaders live in the platform's memory, a block for each record and array, because front
// ends and drivers make and free some of the blocks themselves.
#pragma once

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>

#include "hep.h"
#include "support/try.h"

namespace tzc::sl {

// Zeroed; the output is only written on success.
template <class T>
ztSTATUS allocateBytes(size_t size, T** out) {
    void* memory;
    TZC_TRY(ztoOS_Allocate(nullptr, size, &memory));
    *out = static_cast<T*>(std::memset(memory, 0, size));
    return ztSTATUS_OK;
}

// Gives null for none.
template <class T>
ztSTATUS allocate(size_t count, T** out) {
    if (count) return allocateBytes(count * sizeof(T), out);
    *out = nullptr;
    return ztSTATUS_OK;
}

template <class T>
void release(T*& block) {
    if (block) (void)ztoOS_Free(nullptr, block);
    block = nullptr;
}

// Gives null for none, and after a failure.
template <class T>
ztSTATUS duplicate(const T* source, size_t count, T** out) {
    *out = nullptr;
    if (!source) return ztSTATUS_OK;
    TZC_TRY(allocate(count, out));
    std::copy_n(source, count, *out);
    return ztSTATUS_OK;
}

// The copy has a zero behind it.
inline ztSTATUS duplicateText(std::string_view text, char** out) {
    TZC_TRY(allocate(text.size() + 1, out));
    text.copy(*out, text.size());
    return ztSTATUS_OK;
}

// Far more than can be numbered. To clear what somebody asks for by mistake would take minutes.
inline constexpr uint32_t kMostSlots = 1u << 24;

// Gives an array exactly so many slots; new ones are zero.
template <class T>
ztSTATUS resizeArray(T*& array, uint32_t& size, uint32_t count, uint64_t newSize) {
    if (newSize < count) return ztSTATUS_FAILED;
    if (newSize == size) return ztSTATUS_OK;
    if (newSize > kMostSlots) return ztSTATUS_OUT_OF_RESOURCES;
    void* memory = nullptr;
    if (newSize) TZC_TRY(ztoOS_Allocate(nullptr, newSize * sizeof(T), &memory));
    T* resized = static_cast<T*>(memory);
    std::copy_n(array, count, resized);
    if (newSize > count)
        std::memset(static_cast<void*>(resized + count), 0, (newSize - count) * sizeof(T));
    release(array);
    array = resized;
    size = static_cast<uint32_t>(newSize);
    return ztSTATUS_OK;
}

// Short arrays grow by ten and long ones by half, so that filling one takes linear time.
template <class T>
ztSTATUS makeRoom(T*& array, uint32_t& size, uint32_t count, uint32_t more = 1) {
    const uint64_t needed = uint64_t{count} + more;
    if (needed <= size) return ztSTATUS_OK;
    return resizeArray(array, size, count, needed + std::max(9u, count / 2));
}

// An array for the time of one function. Spare room is not touched, since fresh pages cost time.
template <class T>
class Scratch {
  public:
    Scratch() = default;
    Scratch(const Scratch&) = delete;
    Scratch& operator=(const Scratch&) = delete;
    ~Scratch() { release(data_); }

    // Room for so many in all.
    ztSTATUS reserve(uint64_t capacity) {
        return capacity <= capacity_ ? ztSTATUS_OK : moveTo(capacity);
    }
    ztSTATUS makeRoomFor(uint32_t more) {
        if (more <= capacity_ - size_) return ztSTATUS_OK;
        return moveTo(uint64_t{size_} + more + std::max(size_, 16u));
    }
    // Adds zeroed elements.
    ztSTATUS grow(uint32_t count) {
        TZC_TRY(makeRoomFor(count));
        if (count) std::memset(static_cast<void*>(data_ + size_), 0, count * sizeof(T));
        size_ += count;
        return ztSTATUS_OK;
    }
    ztSTATUS push(T element) {
        if (size_ == capacity_) TZC_TRY(makeRoomFor(1));
        pushReserved(element);
        return ztSTATUS_OK;
    }
    void pushReserved(const T& element) { data_[size_++] = element; }
    // Counts in those that were written into the room behind the end.
    void extendTo(const T* end) { size_ = static_cast<uint32_t>(end - data_); }
    T pop() { return data_[--size_]; }
    // Keeps the memory.
    void truncate(uint32_t size) { size_ = std::min(size, size_); }
    void clear() {
        release(data_);
        size_ = capacity_ = 0;
    }

    uint32_t size() const { return size_; }
    T* begin() const { return data_; }
    T* end() const { return data_ + size_; }
    T& operator[](size_t index) const { return data_[index]; }

  private:
    [[gnu::noinline]] ztSTATUS moveTo(uint64_t capacity) {
        if (capacity > UINT32_MAX) return ztSTATUS_OUT_OF_MEMORY;
        void* memory;
        TZC_TRY(ztoOS_Allocate(nullptr, capacity * sizeof(T), &memory));
        if (size_) std::memcpy(memory, data_, size_ * sizeof(T));
        release(data_);
        data_ = static_cast<T*>(memory);
        capacity_ = static_cast<uint32_t>(capacity);
        return ztSTATUS_OK;
    }

    T* data_ = nullptr;
    uint32_t size_ = 0;
    uint32_t capacity_ = 0;
};

// Writes an output that the caller may have left out.
template <class T, class Value>
ztSTATUS give(T* out, Value value) {
    if (out) *out = value;
    return ztSTATUS_OK;
}

}  // namespace tzc::sl
