/* Maps the software locations of variables to the places that register allocation chose. */
#include <bit>

#include "profile/debuginfo/debuginfo.h"
#include "tzc/options.h"

using namespace tzc;

static bool matches(const TZC_DI_SW_LOCATION& record, const TZC_DI_SW_LOCATION& wanted) {
    if (!wanted.isRegister)
        return !record.isRegister && record.isUniform == wanted.isUniform &&
               record.regFirst == wanted.regFirst && record.memStart == wanted.memStart &&
               record.memEnd == wanted.memEnd;
    if (!record.isRegister) return false;
    if (wanted.isUniform)
        return record.isUniform && record.regFirst == wanted.regFirst &&
               record.regLast == wanted.regLast;
    return !record.isUniform && record.regFirst <= wanted.regLast &&
           wanted.regFirst <= record.regLast;
}

static uint16_t findSoftwareLocation(const TZC_DI_CONTEXT* context,
                                     const TZC_DI_SW_LOCATION& wanted) {
    for (uint16_t i = 0; i < context->swLocCount; ++i)
        if (matches(context->swLocs[i], wanted)) return i;
    return TZC_DI_NONE;
}

/* Narrows a record to the registers that are mapped. A new record behind it keeps all of the old
 * range, so that none of the variable's registers is lost. */
static bool narrow(TZC_DI_CONTEXT* context, uint16_t index, uint16_t regFirst, uint16_t regLast) {
    const uint16_t restIndex = tzcDIAddSWLoc(context);
    if (restIndex == TZC_DI_NONE) return false;
    TZC_DI_SW_LOCATION& record = context->swLocs[index];
    TZC_DI_SW_LOCATION& rest = context->swLocs[restIndex];
    rest = record;
    rest.id = restIndex;
    record.next = restIndex;
    record.regFirst = regFirst;
    record.regLast = regLast;
    return true;
}

/* The channels that hold the variable's components, given that its register's `from` went to `to`.
 */
static uint16_t placedChannels(uint16_t components, uint16_t from, uint16_t to) {
    if (!components || !from || !to) return to;
    const int shift = std::countr_zero(to) - std::countr_zero(from);
    return static_cast<uint16_t>((shift < 0 ? components >> -shift : components << shift) & 0xF);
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

void tzcDIMapSWLocToHWLoc(TZC_DI_CONTEXT* context, TZC_DI_SW_LOCATION swLocation,
                          TZC_DI_HW_LOCATION hwLocation) {
    if (!context) return;
    const uint16_t index = findSoftwareLocation(context, swLocation);
    if (index == TZC_DI_NONE) return traceMapping(context, swLocation, nullptr);

    const bool isTemporary = swLocation.isRegister && !swLocation.isUniform;
    if (isTemporary && context->swLocs[index].regLast != swLocation.regLast &&
        !narrow(context, index, swLocation.regFirst, swLocation.regLast))
        return;
    const uint16_t added = tzcDIAddHWLoc(context);
    if (added == TZC_DI_NONE) return;
    TZC_DI_HW_LOCATION& record = context->hwLocs[added];
    record = hwLocation;
    record.id = added;
    record.next = context->swLocs[index].firstHWLoc;
    record.place.channelMask = placedChannels(context->swLocs[index].channelMask,
                                              swLocation.channelMask, hwLocation.place.channelMask);
    context->swLocs[index].firstHWLoc = added;
    traceMapping(context, swLocation, &hwLocation);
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
        if (!record.isRegister || record.regFirst != first || record.regLast != last) continue;
        record.isUniform = 1;
        record.regFirst = newRegister;
        record.regLast = newRegister;
        return;
    }
}
