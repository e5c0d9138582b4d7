/* The tables of a shader's debug information: strings, entry tree, locations and lines. */
#include "profile/debuginfo/debuginfo.h"

#include <string.h>

#include <algorithm>
#include <type_traits>

#include "hep.h"
#include "support/destroyed.h"
#include "support/try.h"
#include "tzc/options.h"

using namespace tzc;

static constexpr uint32_t kFirstEntryCapacity = 1024;
static constexpr uint32_t kFirstLocationCapacity = 128;
// In bytes, while the other two count records.
static constexpr uint32_t kFirstStringCapacity = 10240;
static constexpr char kCompilationUnitName[] = "CU_DIE";

// Turns the status and the output pointer of the callback into one result: null for a failed
// status, and also for a success that stored no memory.
static void* allocateBlock(TZC_DI_ALLOCATE allocate, size_t size) {
    void* memory = nullptr;
    return allocate(nullptr, size, &memory) >= 0 ? memory : nullptr;
}

static void* allocateTable(const TZC_DI_CONTEXT* context, size_t size) {
    void* memory = allocateBlock(context->allocate, size);
    if (!memory) ztoOS_Print("out of memory when allocate strTable");
    return memory;
}

/* Makes room for one more record. When that fails, the table stays as it is. */
template <class Record>
static bool makeRoom(TZC_DI_CONTEXT* context, Record*& table, uint16_t& capacity, uint16_t count,
                     uint32_t firstCapacity) {
    if (count < capacity) return true;
    // An id of 0xFFFF would mean "none", so the highest one given out is 0xFFFE.
    if (count == kMaxDebugRecords) return false;

    // Doubling goes from 1024 to 2048 and so on up to 32768; the next step would be 65536, which
    // does not fit the 16-bit capacity, and is cut to 65535. A loaded table starts from its exact
    // count, so 3 becomes 6.
    const uint32_t newCapacity =
        capacity ? std::min<uint32_t>(capacity * 2, kMaxDebugRecords) : firstCapacity;
    auto* grown = static_cast<Record*>(allocateTable(context, newCapacity * sizeof(Record)));
    if (!grown) return false;
    if (table) {
        memcpy(grown, table, count * sizeof(Record));
        // Only entries are pointed at by frames. The pointers are moved while the old table still
        // exists, since the new ones are worked out from their distance to its start.
        if constexpr (std::is_same_v<Record, TZC_DIE>) moveFrames(context, table, grown);
        (void)context->free(nullptr, table);
    }
    table = grown;
    capacity = static_cast<uint16_t>(newCapacity);
    return true;
}

ztSTATUS tzcDIConstructContext(TZC_DI_ALLOCATE allocate, TZC_DI_FREE free, TZC_DI_CONTEXT** out) {
    if (!out) return ztSTATUS_FAILED;
    *out = nullptr;
    // With debugging off there is no context: *out stays null and the status tells this apart from
    // a lack of memory.
    if (ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL] == ztDEBUG_OFF)
        return ztSTATUS{TZC_DI_NOT_REQUESTED};

    if (!allocate) allocate = ztoOS_Allocate;
    if (!free) free = ztoOS_Free;
    auto* context = static_cast<TZC_DI_CONTEXT*>(allocateBlock(allocate, sizeof(TZC_DI_CONTEXT)));
    if (!context) return ztSTATUS_OUT_OF_MEMORY;
    forgetDestroyed(context);
    *context = {};
    // Both are needed before the first entry is added, because the tables grow through them.
    context->allocate = allocate;
    context->free = free;
    // The lowest value that loading accepts; the highest is TZC_DI_MAX_FRAMES - 1.
    context->callDepth = -1;
    // `enableWord` is still 0 here, and tzcDIAddDIE lets this tag through regardless. As the first
    // entry, the unit gets id 0.
    context->cuDie =
        tzcDIAddDIE(context, TZC_DI_TAG_COMPILATION_UNIT, TZC_DI_NONE, kCompilationUnitName,
                    /*sourceId=*/0, /*line=*/0, /*endLine=*/0, /*column=*/0);
    // A missing entry or name skips the buffer, so that one test below handles all three failures.
    // Destroying copes with the tables that were not made.
    const TZC_DIE* unit = tzcDIGetDIE(context, context->cuDie);
    if (unit && unit->name != TZC_DI_NO_NAME)
        context->textBuffer = static_cast<char*>(allocateBlock(allocate, kDebugTextSize));
    if (!context->textBuffer) {
        tzcDIDestroyContext(context);
        return ztSTATUS_OUT_OF_MEMORY;
    }
    context->textBuffer[0] = 0;
    *out = context;
    return ztSTATUS_OK;
}

void tzcDIDestroyContext(TZC_DI_CONTEXT* context) {
    // A context that is remembered as destroyed is left alone, so a second call does not free it
    // twice.
    if (!context || failed(checkNotDestroyed(context, "debug context"))) return;
    rememberDestroyed(context);
    // Read out beforehand, as the context itself is the last block to be freed.
    const TZC_DI_FREE free = context->free;
    void* const blocks[] = {context->dies,   context->strings,    context->lines, context->hwLocs,
                            context->swLocs, context->textBuffer, context};
    for (void* block : blocks)
        if (block) (void)free(nullptr, block);
}

uint32_t tzcDIAddString(TZC_DI_CONTEXT* context, const char* string) {
    if (!context || !string) return TZC_DI_NO_NAME;
    const size_t size = strlen(string) + 1;
    if (size > 1) { /* an empty one is not worth the search */
        // Steps over whole strings, each with its terminator, so a stored "index" is found for
        // "index" but not for "dex". The offset of a match is shared by all entries of that name.
        for (uint32_t offset = 0; offset < context->stringSize;) {
            const char* stored = context->strings + offset;
            if (ztoOS_StrCmp(stored, string) == 0) return offset;
            offset += static_cast<uint32_t>(strlen(stored) + 1);
        }
    }

    const uint64_t needed = uint64_t{context->stringSize} + size;
    // Computed in 64 bits, so that doubling passes UINT32_MAX visibly instead of wrapping. With
    // 10240 bytes in use and 6 more needed, the table grows to 20480.
    uint64_t capacity = context->stringCapacity ? context->stringCapacity : kFirstStringCapacity;
    while (capacity < needed) capacity *= 2;
    if (capacity > UINT32_MAX) return TZC_DI_NO_NAME;

    char* const old = context->strings;
    if (capacity != context->stringCapacity) {
        auto* grown = static_cast<char*>(allocateTable(context, capacity));
        // Nothing has been changed so far, so the old table stays in use.
        if (!grown) return TZC_DI_NO_NAME;
        if (old) memcpy(grown, old, context->stringSize);
        context->strings = grown;
        context->stringCapacity = static_cast<uint32_t>(capacity);
    }
    const uint32_t offset = context->stringSize;
    memcpy(context->strings + offset, string, size);
    context->stringSize = static_cast<uint32_t>(needed);
    /* Only now: the string may itself be a part of the old table. */
    if (old && old != context->strings) (void)context->free(nullptr, old);
    return offset;
}

// The pointer holds only until a later tzcDIAddString has to grow the table.
const char* tzcDIGetString(const TZC_DI_CONTEXT* context, uint32_t offset) {
    return context && offset < context->stringSize ? context->strings + offset : nullptr;
}

// Climbs from the newest entry to an ancestor that is a child of `parent`, or falls back to the
// first child. That child need not be the last: if A and B are siblings and the newest entry is
// below A, the climb stops at A and the links lead on to B.
static uint16_t lastChildOf(const TZC_DI_CONTEXT* context, uint16_t parent) {
    /* A front end mostly adds entries where it added the last one, so look there first: the tree
     * may have thousands of siblings. */
    const TZC_DIE* entry = tzcDIGetDIE(context, context->dieCount - 1);
    while (entry && entry->parent != parent) entry = tzcDIGetDIE(context, entry->parent);
    if (!entry) entry = tzcDIGetDIE(context, context->dies[parent].firstChild);
    if (!entry) return TZC_DI_NONE;
    while (entry->nextSibling != TZC_DI_NONE) entry = &context->dies[entry->nextSibling];
    return entry->id;
}

uint16_t tzcDINewDIE(TZC_DI_CONTEXT* context, uint32_t tag, uint16_t parent) {
    // A parent must exist already, so its id is always lower than that of the child. hasSoundTree
    // counts on this when a shader is loaded.
    if (!context || (parent != TZC_DI_NONE && parent >= context->dieCount)) return TZC_DI_NONE;
    // Comes before any link is set: a failure then leaves the tree unchanged, and no reference
    // into the table is taken before it moves.
    if (!makeRoom(context, context->dies, context->dieCapacity, context->dieCount,
                  kFirstEntryCapacity))
        return TZC_DI_NONE;

    const uint16_t id = context->dieCount;
    if (parent != TZC_DI_NONE) {
        // dieCount is raised only at the end, so the search still starts from the previous entry
        // and not from the unfilled one.
        const uint16_t previous = lastChildOf(context, parent);
        if (previous == TZC_DI_NONE)
            context->dies[parent].firstChild = id;
        else
            context->dies[previous].nextSibling = id;
    }
    TZC_DIE& entry = context->dies[id];
    // New table memory is not cleared, and 0 is a valid id, so the links need their "none" set
    // explicitly as well.
    entry = {};
    entry.id = id;
    entry.tag = tag;
    entry.parent = parent;
    entry.firstChild = TZC_DI_NONE;
    entry.nextSibling = TZC_DI_NONE;
    entry.name = TZC_DI_NO_NAME;
    ++context->dieCount;
    return id;
}

uint16_t tzcDIAddDIE(TZC_DI_CONTEXT* context, uint32_t tag, uint16_t parent, const char* name,
                     uint32_t sourceId, uint32_t line, uint32_t endLine, uint32_t column) {
    if (!context || (!context->enableWord && tag != TZC_DI_TAG_COMPILATION_UNIT))
        return TZC_DI_NONE;
    const uint16_t id = tzcDINewDIE(context, tag, parent);
    if (id == TZC_DI_NONE) return id;
    TZC_DIE& entry = context->dies[id];
    // This may move the string table but not the entries, so the reference stays valid. If there
    // is no room for the name, the entry is kept with TZC_DI_NO_NAME.
    entry.name = tzcDIAddString(context, name);
    entry.sourceId = static_cast<uint8_t>(sourceId);
    entry.line = static_cast<uint16_t>(line);
    entry.endLine = static_cast<uint16_t>(endLine);
    entry.column = static_cast<uint8_t>(column);
    // The cleared value 0 would link the variable to software location 0.
    if (isVariable(entry)) entry.firstSWLoc = TZC_DI_NONE;
    return id;
}

// Gives null for TZC_DI_NONE too, since no table reaches that id. Do not keep the pointer while
// entries are added, as growth frees the old table.
TZC_DIE* tzcDIGetDIE(const TZC_DI_CONTEXT* context, uint16_t id) {
    return context && id < context->dieCount ? &context->dies[id] : nullptr;
}

// Goes through tzcDINewDIE, so the type is added under the unit whatever `enableWord` says, and
// without a name.
uint16_t tzcDIGetDIEType(TZC_DI_CONTEXT* context) {
    if (!context) return TZC_DI_NONE;
    const uint16_t id = tzcDINewDIE(context, TZC_DI_TAG_TYPE, context->cuDie);
    if (TZC_DIE* entry = tzcDIGetDIE(context, id)) {
        /* Callers may expect these values. Here only the dump reads them. */
        entry->typeWord2 = 17;
        entry->typeWord0 = 1;
    }
    return id;
}

uint16_t tzcDIAddSWLoc(TZC_DI_CONTEXT* context) {
    if (!context || !makeRoom(context, context->swLocs, context->swLocCapacity, context->swLocCount,
                              kFirstLocationCapacity))
        return TZC_DI_NONE;
    const uint16_t id = context->swLocCount++;
    // The id equals the index in the table. Members not named here become 0.
    context->swLocs[id] = {.id = id, .next = TZC_DI_NONE, .firstHWLoc = TZC_DI_NONE};
    return id;
}

TZC_DI_SW_LOCATION* tzcDIGetSWLoc(const TZC_DI_CONTEXT* context, uint16_t index) {
    return context && index < context->swLocCount ? &context->swLocs[index] : nullptr;
}

uint16_t tzcDIAddHWLoc(TZC_DI_CONTEXT* context) {
    if (!context || !makeRoom(context, context->hwLocs, context->hwLocCapacity, context->hwLocCount,
                              kFirstLocationCapacity))
        return TZC_DI_NONE;
    const uint16_t id = context->hwLocCount++;
    context->hwLocs[id] = {.id = id, .next = TZC_DI_NONE};
    return id;
}

TZC_DI_HW_LOCATION* tzcDIGetHWLoc(const TZC_DI_CONTEXT* context, uint16_t index) {
    return context && index < context->hwLocCount ? &context->hwLocs[index] : nullptr;
}

ztSTATUS tzcDIAllocLineTable(TZC_DI_CONTEXT* context, uint32_t entryCount) {
    // An equal count keeps the table with its contents. Any other count replaces it with a cleared
    // one, without taking over old lines, and 0 just frees it.
    if (!context || context->lineCount == entryCount) return ztSTATUS_OK;
    void* lines = nullptr;
    if (entryCount > 0) {
        const size_t size = size_t{entryCount} * sizeof(TZC_DI_LINE_ENTRY);
        lines = allocateBlock(context->allocate, size);
        if (!lines) return ztSTATUS_OUT_OF_MEMORY;
        memset(lines, 0, size);
    }
    // Freed only after the new table was obtained, so running out of memory leaves the old lines
    // usable.
    if (context->lines) (void)context->free(nullptr, context->lines);
    context->lines = static_cast<TZC_DI_LINE_ENTRY*>(lines);
    context->lineCount = entryCount;
    return ztSTATUS_OK;
}

ztSTATUS tzcDISetLineTableEntry(TZC_DI_CONTEXT* context, uint32_t index, uint32_t source,
                                uint32_t startPc, uint32_t endPc) {
    if (!context) return ztSTATUS_OK;
    if (index >= context->lineCount) return ztSTATUS_INVALID_INDEX;
    context->lines[index] = {source, static_cast<uint16_t>(startPc), static_cast<uint16_t>(endPc)};
    return ztSTATUS_OK;
}
