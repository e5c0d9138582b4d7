/* Maps the software locations of variables to the places that register allocation chose. */
#include <bit>
#include <utility>

#include "profile/debuginfo/debuginfo.h"
#include "tzc/options.h"

using namespace tzc;

/* Registers match where some are the same, uniforms and parts of memory only as a whole. */
static bool matches(const TZC_DI_SW_LOCATION& record, const TZC_DI_SW_LOCATION& wanted) {
    if (!record.isRegister != !wanted.isRegister) return false;
    const bool hasSameNumbers =
        record.regFirst == wanted.regFirst && record.regLast == wanted.regLast;
    if (!wanted.isRegister)
        return hasSameNumbers && record.isUniform == wanted.isUniform &&
               record.memStart == wanted.memStart && record.memEnd == wanted.memEnd;
    if (wanted.isUniform) return hasSameNumbers && record.isUniform;
    return !record.isUniform && record.regFirst <= wanted.regLast &&
           wanted.regFirst <= record.regLast;
}

/* `place` holds some registers. Returns where `count` of them lie, from number `first` on. */
static TZC_DI_VARIABLE_LOCATION partOf(TZC_DI_VARIABLE_LOCATION place, int first, int count) {
    if (place.isRegister) {
        place.regFirst = static_cast<uint16_t>(place.regFirst + first);
        place.regLast = static_cast<uint16_t>(place.regFirst + count - 1);
    } else {
        place.offsetStart = static_cast<uint16_t>(place.offsetStart + kMemoryOfRegister * first);
        place.offsetEnd = static_cast<uint16_t>(place.offsetStart + kMemoryOfRegister * count);
    }
    return place;
}

bool tzcDIAddPlace(TZC_DI_CONTEXT* context, uint16_t index, TZC_DI_HW_LOCATION location) {
    const uint16_t added = tzcDIAddHWLoc(context);
    if (added == TZC_DI_NONE) return false;
    location.id = added;
    location.next = std::exchange(context->swLocs[index].firstHWLoc, added);
    context->hwLocs[added] = location;
    return true;
}

/* The channels that hold the variable's components, when the channels `from` of its register went
 * to `to`. A debugger that finds only some takes each for the component of that name:
 *
 *     components    from    to
 *     xyz           xyz     yzw    yzw
 *     xyz           xy      xy     xy
 *     xyz           xy      yz     none, as the x in channel y would pass for the y */
static uint16_t placedChannels(uint16_t components, uint16_t from, uint16_t to) {
    if (!components || !from || !to) return to;
    const int shift = std::countr_zero(to) - std::countr_zero(from);
    const int held = components & from;
    if (shift && held != components) return 0;
    return static_cast<uint16_t>((shift < 0 ? held >> -shift : held << shift) & 0xF);
}

/* Registers from `reg` on get a software location of their own, behind this one. Its places have
 * the same order, for where several hold at a pc, the first one counts. As each new place comes to
 * the front, empty ones are added first, and then filled in that order. */
static bool cutSWLoc(TZC_DI_CONTEXT* context, uint16_t index, uint16_t reg) {
    const uint16_t restIndex = tzcDIAddSWLoc(context);
    if (restIndex == TZC_DI_NONE) return false;
    TZC_DI_SW_LOCATION& record = context->swLocs[index];
    TZC_DI_SW_LOCATION& rest = context->swLocs[restIndex];
    rest = record;
    rest.id = restIndex;
    rest.regFirst = reg;
    rest.firstHWLoc = TZC_DI_NONE;
    for (uint16_t i = record.firstHWLoc; i < context->hwLocCount; i = context->hwLocs[i].next)
        if (!tzcDIAddPlace(context, restIndex, {})) return false;

    const int kept = reg - record.regFirst;
    const int moved = record.regLast - reg + 1;
    record.next = restIndex;
    record.regLast = static_cast<uint16_t>(reg - 1);
    uint16_t added = rest.firstHWLoc;
    for (uint16_t i = record.firstHWLoc; i < context->hwLocCount; i = context->hwLocs[i].next) {
        TZC_DI_HW_LOCATION& whole = context->hwLocs[i];
        TZC_DI_HW_LOCATION& copy = context->hwLocs[added];
        copy.startPc = whole.startPc;
        copy.endPc = whole.endPc;
        copy.place = partOf(whole.place, kept, moved);
        whole.place = partOf(whole.place, 0, kept);
        added = copy.next;
    }
    return true;
}

/* `to` is null when no variable has the software location. */
static void traceMapping(TZC_DI_CONTEXT* context, const TZC_DI_SW_LOCATION& from,
                         const TZC_DI_HW_LOCATION* to) {
    if (ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL] < ztDEBUG_LOCATION_TABLES) return;
    const bool isConstant = to && to->place.isRegister && to->place.isConstant;
    DebugTextLine line(context, 0);
    if (from.isRegister)
        line.add(" %s[%d,%d]    -> ", isConstant ? "uniform" : "reg", from.regFirst, from.regLast);
    else
        line.add(" 0x%x[0x%x,0x%x]    -> ", from.regFirst, from.memStart, from.memEnd);

    if (!to) {
        line.add("none                       |");
    } else {
        const TZC_DI_VARIABLE_LOCATION& place = to->place;
        line.add("[pc%d, pc%d] ", to->startPc, to->endPc);
        if (place.isRegister)
            line.add("%s[%d,%d] |", isConstant ? "c" : "r", place.regFirst, place.regLast);
        else
            line.add("0x%x[0x%x,0x%x] |", place.regFirst, place.offsetStart, place.offsetEnd);
    }
    line.print();
}

/* A live range may hold a part of a variable, or more than one. Say a variable has the registers 3
 * to 6, and a range with 5 and 6 has come to r2 and r3. Then the variable's location is cut in two,
 * 3 to 4 and 5 to 6, and the second one gets the place. */
void tzcDIMapSWLocToHWLoc(TZC_DI_CONTEXT* context, TZC_DI_SW_LOCATION swLocation,
                          TZC_DI_HW_LOCATION hwLocation) {
    bool isFound = false;
    for (uint16_t i = 0; context && i < context->swLocCount; ++i) {
        if (!matches(context->swLocs[i], swLocation)) continue;
        isFound = true;
        TZC_DI_HW_LOCATION location = hwLocation;
        if (swLocation.isRegister) {
            const uint16_t first = context->swLocs[i].regFirst;
            if (first < swLocation.regFirst) {
                if (!cutSWLoc(context, i, swLocation.regFirst)) return;
                continue; /* its second half comes later */
            }
            if (context->swLocs[i].regLast > swLocation.regLast &&
                !cutSWLoc(context, i, static_cast<uint16_t>(swLocation.regLast + 1)))
                return;
            if (!swLocation.isUniform)
                location.place = partOf(location.place, first - swLocation.regFirst,
                                        context->swLocs[i].regLast - first + 1);
        }
        location.place.channelMask = placedChannels(
            context->swLocs[i].channelMask, swLocation.channelMask, hwLocation.place.channelMask);
        if (swLocation.channelMask && !location.place.channelMask) continue;
        if (!tzcDIAddPlace(context, i, location)) return;
        traceMapping(context, swLocation, &location);
    }
    if (context && !isFound) traceMapping(context, swLocation, /*to=*/nullptr);
}

void tzcDIClearHWLocs(TZC_DI_CONTEXT* context) {
    if (!context) return;
    context->hwLocCount = 0;
    for (uint16_t i = 0; i < context->swLocCount; ++i) context->swLocs[i].firstHWLoc = TZC_DI_NONE;
}

void tzcDIChangeUniformSWLoc(TZC_DI_CONTEXT* context, uint16_t first, uint16_t last,
                             uint16_t newRegister) {
    for (uint16_t i = 0; context && i < context->swLocCount; ++i) {
        TZC_DI_SW_LOCATION& record = context->swLocs[i];
        if (!record.isRegister || record.isUniform || record.regFirst != first ||
            record.regLast != last)
            continue;
        record.isUniform = 1;
        record.regFirst = newRegister;
        record.regLast = newRegister;
        return;
    }
}
