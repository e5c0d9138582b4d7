/* Debug information inside the library: its tables, the walks over them, the line table that code
 * generation fills, and the form in which a saved shader holds it all.
 *
 * A DIE is an entry of the tree. A software location (SWLoc) is a place in the numbered registers
 * or the memory of the shader, and a hardware location (HWLoc) the place on the chip for it. */
#pragma once

#include <iterator>
#include <span>

#include "codegen/debug_locations.h"
#include "hep.h"
#include "tzc/debuginfo.h"

extern "C" {

/* Strings. Adding returns the offset, TZC_DI_NO_NAME when there is no room. */
uint32_t tzcDIAddString(TZC_DI_CONTEXT* context, const char* string);
const char* tzcDIGetString(const TZC_DI_CONTEXT* context, uint32_t offset);

/* Adds an empty entry as the last child of `parent`; unlike tzcDIAddDIE, whatever `enableWord`. */
uint16_t tzcDINewDIE(TZC_DI_CONTEXT* context, uint32_t tag, uint16_t parent);

uint16_t tzcDIAddHWLoc(TZC_DI_CONTEXT* context);
TZC_DI_HW_LOCATION* tzcDIGetHWLoc(const TZC_DI_CONTEXT* context, uint16_t index);

/* Saved form: a byte 0 for no context, or 1 and the context. Saving adds the size to *size and
 * writes at *cursor; either may be null. Loading starts after that byte. When it runs out of
 * memory, *out may hold a context with some of the tables, which the caller destroys. */
ztSTATUS tzcDISaveDebugInfo(const TZC_DI_CONTEXT* context, uint8_t** cursor, uint32_t* size);
ztSTATUS tzcDILoadDebugInfo(TZC_DI_CONTEXT** out, const uint8_t** cursor, uint32_t* remaining);

TZC_DIE* tzcDIGetSubProgramByPC(const TZC_DI_CONTEXT* context, uint32_t pc);
}

namespace tzc {

constexpr size_t kDebugTextSize = 256;
constexpr int kMemoryOfRegister = 16; /* bytes */

/* Entries and locations of one kind. The last id means "none". */
constexpr uint16_t kMaxDebugRecords = 0xFFFF;

inline bool isScope(const TZC_DIE& entry) {
    return entry.tag == TZC_DI_TAG_SUBPROGRAM || entry.tag == TZC_DI_TAG_LEXICAL_BLOCK;
}

inline bool isVariable(const TZC_DIE& entry) {
    return entry.tag == TZC_DI_TAG_VARIABLE || entry.tag == TZC_DI_TAG_PARAMETER;
}

inline std::span<const TZC_DI_LINE_ENTRY> lineTable(const TZC_DI_CONTEXT* context) {
    if (!context) return {};
    return {context->lines, context->lineCount};
}

inline uint32_t sourceNumberOf(const TZC_DI_LINE_ENTRY& entry) {
    return entry.source & 0x3F;
}
inline uint32_t columnOf(const TZC_DI_LINE_ENTRY& entry) {
    return entry.source >> 6 & 0x3FF;
}
inline uint32_t lineOf(const TZC_DI_LINE_ENTRY& entry) {
    return entry.source >> 16;
}

/* A dumped line, composed in the context's buffer: "|", four spaces for each level, then what is
 * added. A line that is too long is cut. */
class DebugTextLine {
  public:
    DebugTextLine(TZC_DI_CONTEXT* context, uint32_t depth);
    HEP_PRINTF(2, 3) bool add(const char* format, ...);
    void print() const;

  private:
    char* text_;
    uint32_t end_ = 0;
};

/* Visits an entry, its descendants, and its later siblings with theirs, parents first. */
class DebugTreeWalk {
  public:
    DebugTreeWalk(const TZC_DI_CONTEXT* context, uint16_t first)
        : context_(context), entry_(tzcDIGetDIE(context, first)) {}

    const TZC_DIE* entry() const { return entry_; }
    uint32_t depth() const { return depth_; }

    void enter() {
        if (entry_->firstChild == TZC_DI_NONE) return pass();
        entry_ = tzcDIGetDIE(context_, entry_->firstChild);
        ++depth_;
    }

    /* Goes on without the descendants. */
    void pass() {
        while (entry_->nextSibling == TZC_DI_NONE && depth_ > 0) {
            entry_ = tzcDIGetDIE(context_, entry_->parent);
            --depth_;
        }
        entry_ = tzcDIGetDIE(context_, entry_->nextSibling);
    }

  private:
    const TZC_DI_CONTEXT* context_;
    const TZC_DIE* entry_;
    uint32_t depth_ = 0;
};

/* The locations linked through `next`. A damaged file may link them in a circle, so that a walk
 * ends after as many steps as there are records. */
template <class Location>
class LocationChain {
  public:
    LocationChain(const Location* table, uint16_t count, uint16_t first)
        : table_(table), count_(count), first_(first) {}

    class Iterator {
      public:
        Iterator(const LocationChain& chain)
            : chain_(chain), index_(chain.first_), stepsLeft_(chain.count_) {}
        const Location& operator*() const { return chain_.table_[index_]; }
        void operator++() {
            index_ = chain_.table_[index_].next;
            --stepsLeft_;
        }
        bool operator==(std::default_sentinel_t) const {
            return index_ >= chain_.count_ || stepsLeft_ == 0;
        }

      private:
        const LocationChain& chain_;
        uint16_t index_;
        uint16_t stepsLeft_;
    };

    Iterator begin() const { return Iterator(*this); }
    std::default_sentinel_t end() const { return {}; }

  private:
    const Location* table_;
    uint16_t count_;
    uint16_t first_;
};

inline LocationChain<TZC_DI_SW_LOCATION> softwareLocations(const TZC_DI_CONTEXT* context,
                                                           const TZC_DIE& entry) {
    const uint16_t first = isVariable(entry) ? entry.firstSWLoc : uint16_t{TZC_DI_NONE};
    return {context->swLocs, context->swLocCount, first};
}

inline LocationChain<TZC_DI_HW_LOCATION> hardwareLocations(const TZC_DI_CONTEXT* context,
                                                           const TZC_DI_SW_LOCATION& location) {
    return {context->hwLocs, context->hwLocCount, location.firstHWLoc};
}

/* Frames point at entries; they follow when the entries move from `from` to `to`. */
inline void moveFrames(TZC_DI_CONTEXT* context, const TZC_DIE* from, TZC_DIE* to) {
    for (TZC_DI_FRAME& frame : context->frames)
        if (frame.subprogram) frame.subprogram = to + (frame.subprogram - from);
}

}  // namespace tzc
