/* Saves, loads and copies the debug information of a shader. */
#include <string.h>

#include "hep.h"
#include "profile/debuginfo/debuginfo.h"
#include "support/destroyed.h"
#include "support/try.h"

using namespace tzc;

/* Where the tables of a context to copy are; not aligned in a file. */
struct TableSources {
    // Untyped, so that they can point both at the typed tables of a live context and at byte
    // positions in a saved shader. They are read through memcpy alone.
    const void* dies;
    const void* strings;
    const void* lines;
    const void* swLocs;
    const void* hwLocs;
};

static uint64_t entryBytes(const TZC_DI_CONTEXT& context) {
    return context.dieCount * uint64_t{sizeof(TZC_DIE)};
}
// A loaded count is still unchecked when this runs. The product is made in 64 bits so that a huge
// count cannot wrap to a small size and pass the comparison with the bytes that remain.
static uint64_t lineBytes(const TZC_DI_CONTEXT& context) {
    return context.lineCount * uint64_t{sizeof(TZC_DI_LINE_ENTRY)};
}
static uint64_t softwareLocationBytes(const TZC_DI_CONTEXT& context) {
    return context.swLocCount * uint64_t{sizeof(TZC_DI_SW_LOCATION)};
}
static uint64_t hardwareLocationBytes(const TZC_DI_CONTEXT& context) {
    return context.hwLocCount * uint64_t{sizeof(TZC_DI_HW_LOCATION)};
}
// Covers the five tables that are saved. The text buffer is left out, since each copy gets a new
// one.
static uint64_t tableBytes(const TZC_DI_CONTEXT& context) {
    return entryBytes(context) + context.stringSize + lineBytes(context) +
           softwareLocationBytes(context) + hardwareLocationBytes(context);
}

// Leaves a context that owns nothing. Saving uses it to keep addresses out of the file, and
// copying to drop those of the source. The counts stay, so the caller must bring them in line.
static void clearPointers(TZC_DI_CONTEXT& context) {
    context.allocate = nullptr;
    context.free = nullptr;
    context.strings = nullptr;
    context.dies = nullptr;
    context.lines = nullptr;
    context.hwLocs = nullptr;
    context.swLocs = nullptr;
    context.textBuffer = nullptr;
    for (TZC_DI_FRAME& frame : context.frames) frame.subprogram = nullptr;
}

// Measures first and writes only when there is a cursor, so a caller can ask for the size, provide
// the memory and call again. The size is added to what *size holds, which lets several parts be
// summed up.
ztSTATUS tzcDISaveDebugInfo(const TZC_DI_CONTEXT* context, uint8_t** cursor, uint32_t* size) {
    // The 1 is the leading byte, so a missing context still takes one byte.
    const uint64_t bytes = 1 + (context ? sizeof(TZC_DI_CONTEXT) + tableBytes(*context) : 0);
    if (size) *size += static_cast<uint32_t>(bytes);
    if (!cursor || !*cursor) return ztSTATUS_OK;

    // A reference, so that each step forward also moves the caller's cursor.
    uint8_t*& out = *cursor;
    *out++ = context != nullptr;
    if (!context) return ztSTATUS_OK;

    // A table without records may be a null pointer, which memcpy must not get even for a size of
    // 0.
    const auto write = [&out](const void* data, uint64_t dataSize) {
        if (dataSize > 0) memcpy(out, data, dataSize);
        out += dataSize;
    };
    // The changes are made in a local copy; the live context keeps its pointers and capacities.
    TZC_DI_CONTEXT saved = *context;
    clearPointers(saved);
    // Only used records are written, so spare room is not part of the saved form: 3 entries in a
    // table for 1024 are saved with a capacity of 3. Loading refuses capacities that differ from
    // the counts.
    saved.dieCapacity = saved.dieCount;
    saved.stringCapacity = saved.stringSize;
    saved.hwLocCapacity = saved.hwLocCount;
    saved.swLocCapacity = saved.swLocCount;
    write(&saved, sizeof saved);
    // Loading finds the tables by adding up their sizes in this same order, so a change here needs
    // one there.
    write(context->dies, entryBytes(saved));
    write(context->strings, saved.stringSize);
    write(context->lines, lineBytes(saved));
    write(context->swLocs, softwareLocationBytes(saved));
    write(context->hwLocs, hardwareLocationBytes(saved));
    return ztSTATUS_OK;
}

/* The name is for the message, in which most tables go by that of the first. */
template <class Record>
static bool copyTable(Record*& table, const void* source, size_t count, size_t capacity,
                      const char* tableName = "dieTable") {
    // The pointer stays null then, as clearPointers left it. Otherwise the whole capacity is
    // allocated but only `count` records are filled, so the capacity must not be below the count.
    if (capacity == 0) return true;
    table = hepAllocate<Record>(capacity);
    if (!table) {
        ztoOS_Print("out of memory when allocate %s", tableName);
        return false;
    }
    if (count > 0) memcpy(table, source, count * sizeof(Record));
    return true;
}

/* Stores a copy of `from` in *out. When memory runs out, *out is null or a context that has the
 * first tables only. */
static ztSTATUS copyContext(const TZC_DI_CONTEXT& from, const TableSources& sources,
                            TZC_DI_CONTEXT** out) {
    // Stored at once, so that after a later failure the caller can reach the unfinished context
    // and destroy it.
    auto* context = *out = hepAllocate<TZC_DI_CONTEXT>();
    if (!context) return ztSTATUS_OUT_OF_MEMORY;
    // The memory may have the address of a context destroyed earlier, and tzcDIDestroyContext
    // turns away those that are remembered as destroyed.
    forgetDestroyed(context);
    *context = from;
    // Must come before the first return below: destroying an unfinished copy would otherwise free
    // the tables of the source.
    clearPointers(*context);
    // The copy goes by the library's own functions, whatever the source was constructed with. A
    // saved context has none at all.
    context->allocate = ztoOS_Allocate;
    context->free = ztoOS_Free;
    // Each count is set again only once its table is there, so an unfinished context never claims
    // records that it lacks.
    context->dieCapacity = context->dieCount = 0;
    context->stringCapacity = context->stringSize = 0;
    context->lineCount = 0;
    context->swLocCapacity = context->swLocCount = 0;
    context->hwLocCapacity = context->hwLocCount = 0;

    if (!copyTable(context->dies, sources.dies, from.dieCount, from.dieCapacity))
        return ztSTATUS_OUT_OF_MEMORY;
    context->dieCapacity = from.dieCapacity;
    context->dieCount = from.dieCount;
    if (!copyTable(context->strings, sources.strings, from.stringSize, from.stringCapacity,
                   "strTable"))
        return ztSTATUS_OUT_OF_MEMORY;
    context->stringCapacity = from.stringCapacity;
    context->stringSize = from.stringSize;
    // This table has no spare room, so its count is also its capacity.
    if (!copyTable(context->lines, sources.lines, from.lineCount, from.lineCount))
        return ztSTATUS_OUT_OF_MEMORY;
    context->lineCount = from.lineCount;
    if (!copyTable(context->swLocs, sources.swLocs, from.swLocCount, from.swLocCapacity))
        return ztSTATUS_OUT_OF_MEMORY;
    context->swLocCapacity = from.swLocCapacity;
    context->swLocCount = from.swLocCount;
    if (!copyTable(context->hwLocs, sources.hwLocs, from.hwLocCount, from.hwLocCapacity))
        return ztSTATUS_OUT_OF_MEMORY;
    context->hwLocCapacity = from.hwLocCapacity;
    context->hwLocCount = from.hwLocCount;
    if (!copyTable(context->textBuffer, "", 1, kDebugTextSize)) return ztSTATUS_OUT_OF_MEMORY;
    return ztSTATUS_OK;
}

// Unlike loading, this cleans up after a failure itself and leaves *copy as it was.
ztSTATUS tzcDICopyDebugInfo(const TZC_DI_CONTEXT* source, TZC_DI_CONTEXT** copy) {
    if (!source || !copy) return ztSTATUS_FAILED;
    const TableSources tables = {source->dies, source->strings, source->lines, source->swLocs,
                                 source->hwLocs};
    TZC_DI_CONTEXT* context = nullptr;
    const ztSTATUS status = copyContext(*source, tables, &context);
    if (status < 0) {
        tzcDIDestroyContext(context);
        return status;
    }
    // copyContext cleared these pointers. They are first taken over as they are and then moved by
    // the distance between the tables: a frame at source->dies + 5 ends at context->dies + 5.
    for (int i = 0; i < TZC_DI_MAX_FRAMES; ++i)
        context->frames[i].subprogram = source->frames[i].subprogram;
    moveFrames(context, source->dies, context->dies);
    *copy = context;
    return ztSTATUS_OK;
}

/* The walks rely on links that lead onward, and back to the parent that they came from. Entries are
 * only ever added at the end, so that every saved tree has them. */
static bool hasSoundTree(const TZC_DI_CONTEXT& context, const uint8_t* entries) {
    // The entries may lie at any address in the file, so each is copied out before its fields are
    // read.
    const auto entryAt = [entries](uint32_t id) {
        TZC_DIE entry;
        memcpy(&entry, entries + id * sizeof entry, sizeof entry);
        return entry;
    };
    for (uint32_t id = 0; id < context.dieCount; ++id) {
        const TZC_DIE entry = entryAt(id);
        // A link must go to a higher id, so following links onward comes to an end. The range is
        // tested before entryAt reads the target. If entry 2 with parent 0 names 5 as its sibling,
        // entry 5 must exist and have parent 0 too.
        const auto leadsTo = [&](uint16_t next, uint16_t parent) {
            return next == TZC_DI_NONE ||
                   (next > id && next < context.dieCount && entryAt(next).parent == parent);
        };
        if (entry.id != id || (entry.parent != TZC_DI_NONE && entry.parent >= id) ||
            !leadsTo(entry.firstChild, entry.id) || !leadsTo(entry.nextSibling, entry.parent))
            return false;
    }
    // Also refuses a tree without entries, as no id is below 0.
    return context.cuDie < context.dieCount;
}

/* A place is put in front of those that its variable had, so the links lead back to older ones. */
static bool hasSoundPlaces(const TZC_DI_CONTEXT& context, const uint8_t* places) {
    for (uint32_t id = 0; id < context.hwLocCount; ++id) {
        TZC_DI_HW_LOCATION place;
        memcpy(&place, places + id * sizeof place, sizeof place);
        // Ids fall with every step, so a chain cannot form a circle: place 4 may lead to 2, but
        // not to itself or to 7.
        if (place.next != TZC_DI_NONE && place.next >= id) return false;
    }
    return true;
}

ztSTATUS tzcDILoadDebugInfo(TZC_DI_CONTEXT** out, const uint8_t** cursor, uint32_t* remaining) {
    if (!out || !cursor || !*cursor || !remaining) return ztSTATUS_FAILED;
    *out = nullptr;
    TZC_DI_CONTEXT saved;
    // Has to precede the next test, where the unsigned subtraction would wrap if fewer bytes
    // remained.
    if (*remaining < sizeof saved) return ztSTATUS_INVALID_DATA;
    memcpy(&saved, *cursor, sizeof saved);
    // Equal capacities matter to copyTable, which allocates by capacity but copies by count.
    if (tableBytes(saved) > *remaining - sizeof saved || saved.dieCapacity != saved.dieCount ||
        saved.stringCapacity != saved.stringSize || saved.swLocCapacity != saved.swLocCount ||
        saved.hwLocCapacity != saved.hwLocCount || saved.callDepth < -1 ||
        saved.callDepth >= TZC_DI_MAX_FRAMES)
        return ztSTATUS_INVALID_DATA;

    const uint8_t* const entries = *cursor + sizeof saved;
    const uint8_t* const strings = entries + entryBytes(saved);
    const uint8_t* const lines = strings + saved.stringSize;
    const uint8_t* const swLocs = lines + lineBytes(saved);
    const uint8_t* const hwLocs = swLocs + softwareLocationBytes(saved);
    // The search in tzcDIAddString runs strlen from string to string, so the last one must end
    // inside the table.
    if (!hasSoundTree(saved, entries) || !hasSoundPlaces(saved, hwLocs) ||
        (saved.stringSize > 0 && strings[saved.stringSize - 1] != 0))
        return ztSTATUS_INVALID_DATA;

    // On failure this returns with the cursor and the remaining size unmoved.
    TZC_TRY(copyContext(saved, {entries, strings, lines, swLocs, hwLocs}, out));
    const uint32_t bytes = static_cast<uint32_t>(sizeof saved + tableBytes(saved));
    *cursor += bytes;
    *remaining -= bytes;
    return ztSTATUS_OK;
}
