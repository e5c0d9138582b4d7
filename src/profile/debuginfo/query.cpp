/* What a debugger asks: lines, functions and variables at a pc, and the call stack. */
#include <algorithm>
#include <bit>

#include "hep.h"
#include "profile/debuginfo/debuginfo.h"

using namespace tzc;

template <class T>
static void store(T* out, T value) {
    if (out) *out = value;
}

static bool hasName(const TZC_DI_CONTEXT* context, const TZC_DIE& entry, const char* name) {
    const char* const own = tzcDIGetString(context, entry.name);
    return own && ztoOS_StrCmp(own, name) == 0;
}

static bool holdsLine(const TZC_DIE& entry, uint32_t line) {
    return entry.line <= line && line <= entry.endLine;
}

/* The line of the pc itself, whatever the step mode. */
static bool findLine(const TZC_DI_CONTEXT* context, uint32_t pc, uint32_t* line) {
    for (const TZC_DI_LINE_ENTRY& entry : lineTable(context)) {
        if (entry.startPc > pc || pc > entry.endPc) continue;
        *line = lineOf(entry);
        return true;
    }
    return false;
}

uint32_t tzcDIGetSrcLineByPC(const TZC_DI_CONTEXT* context, uint32_t pc, uint32_t* line) {
    if (!context) return 0;
    if (context->stepMode == TZC_DI_STEP_OUT && context->callDepth > 0)
        pc = context->frames[context->callDepth - 1].returnPc;
    uint32_t found = 0;
    if (!findLine(context, pc, &found)) return 0;
    store(line, found);
    return 1;
}

uint32_t tzcDIGetPCBySrcLine(const TZC_DI_CONTEXT* context, uint32_t line, uint32_t /*ignored*/,
                             uint32_t* startPc, uint32_t* endPc) {
    uint32_t start = TZC_DI_NONE;
    uint32_t end = TZC_DI_NONE;
    const auto table = lineTable(context);
    const auto isOfLine = [line](const TZC_DI_LINE_ENTRY& entry) { return lineOf(entry) == line; };
    const auto first = std::find_if(table.begin(), table.end(), isOfLine);
    if (first != table.end()) {
        start = first->startPc;
        end = std::find_if_not(first, table.end(), isOfLine)[-1].endPc;
    }
    store(startPc, start);
    store(endPc, end);
    return end;
}

void tzcDIGetNearPCBySrcLine(const TZC_DI_CONTEXT* context, uint32_t line, uint32_t* foundLine,
                             uint32_t* first, uint32_t* last) {
    uint32_t nearest = UINT32_MAX;
    uint32_t firstIndex = TZC_DI_NONE;
    uint32_t lastIndex = 0;
    const auto table = lineTable(context);
    for (uint32_t i = 0; i < table.size(); ++i) {
        const uint32_t entryLine = lineOf(table[i]);
        if (entryLine < line || entryLine > nearest) continue;
        if (entryLine < nearest) firstIndex = i;
        nearest = entryLine;
        lastIndex = i;
    }
    store(first, firstIndex);
    if (nearest == UINT32_MAX) return;
    store(foundLine, nearest);
    store(last, lastIndex);
}

static bool hasOwnCode(const TZC_DIE& function) {
    return function.startPc || function.endPc;
}

/* An inlined function has no code of its own, but its lines have some. */
static uint32_t startOf(const TZC_DI_CONTEXT* context, const TZC_DIE& function) {
    if (hasOwnCode(function)) return function.startPc;
    uint32_t first = TZC_DI_NONE;
    for (const TZC_DI_LINE_ENTRY& entry : lineTable(context))
        if (holdsLine(function, lineOf(entry))) first = std::min<uint32_t>(first, entry.startPc);
    return first;
}

uint32_t tzcDIGetPCByFuncName(const TZC_DI_CONTEXT* context, const char* name) {
    if (!context || !name) return TZC_DI_NONE;
    for (uint32_t id = 0; id < context->dieCount; ++id) {
        const TZC_DIE& entry = context->dies[id];
        if (entry.tag == TZC_DI_TAG_SUBPROGRAM && hasName(context, entry, name))
            return startOf(context, entry);
    }
    return TZC_DI_NONE;
}

/* The compilation unit when no function holds the line. */
static TZC_DIE* innermostScope(const TZC_DI_CONTEXT* context, uint32_t line) {
    TZC_DIE* scope = &context->dies[context->cuDie];
    TZC_DIE* entry = tzcDIGetDIE(context, scope->firstChild);
    while (entry) {
        const bool isInside = isScope(*entry) && holdsLine(*entry, line);
        if (isInside) scope = entry;
        entry = tzcDIGetDIE(context, isInside ? entry->firstChild : entry->nextSibling);
    }
    return scope;
}

/* By the lines, so that an inlined function is found too. Only what gives global variables their
 * values may lie on no function's lines: it belongs to the function whose code it is in. */
TZC_DIE* tzcDIGetSubProgramByPC(const TZC_DI_CONTEXT* context, uint32_t pc) {
    uint32_t line = 0;
    if (!context || !findLine(context, pc, &line)) return nullptr;
    for (TZC_DIE* scope = innermostScope(context, line); scope;
         scope = tzcDIGetDIE(context, scope->parent))
        if (scope->tag == TZC_DI_TAG_SUBPROGRAM) return scope;
    for (TZC_DIE& entry : std::span(context->dies, context->dieCount))
        if (entry.tag == TZC_DI_TAG_SUBPROGRAM && hasOwnCode(entry) && entry.startPc <= pc &&
            pc <= entry.endPc)
            return &entry;
    return nullptr;
}

/* A variable of the scope or of those around it comes first. Then any entry below them, nearest
 * first: members, and variables of scopes that are not entered at this line. */
static const TZC_DIE* findVariable(const TZC_DI_CONTEXT* context, const TZC_DIE* innermost,
                                   const char* name) {
    const auto isWanted = [=](const TZC_DIE& entry) {
        return isVariable(entry) && hasName(context, entry, name);
    };
    const auto next = [=](uint16_t id) -> const TZC_DIE* { return tzcDIGetDIE(context, id); };

    for (const TZC_DIE* scope = innermost; scope; scope = next(scope->parent))
        for (const TZC_DIE* child = next(scope->firstChild); child;
             child = next(child->nextSibling))
            if (isWanted(*child)) return child;

    const TZC_DIE* searched = nullptr;
    for (const TZC_DIE* scope = innermost; scope; scope = next(scope->parent)) {
        DebugTreeWalk walk(context, scope->firstChild);
        while (const TZC_DIE* entry = walk.entry()) {
            if (isWanted(*entry)) return entry;
            if (entry == searched)
                walk.pass();
            else
                walk.enter();
        }
        searched = scope;
    }
    return nullptr;
}

static void locate(const TZC_DI_CONTEXT* context, const TZC_DI_SW_LOCATION& location, uint32_t pc,
                   TZC_DI_VARIABLE_LOCATION& place) {
    for (const TZC_DI_HW_LOCATION& candidate : hardwareLocations(context, location)) {
        if (candidate.startPc > pc || pc > candidate.endPc) continue;
        place = candidate.place;
        if (!location.isRegister) return;
        /* The chip may keep a register of the shader in memory, 4 bytes for each channel. */
        if (place.isRegister)
            place.channelMask = place.channelMask ? place.channelMask : location.channelMask;
        else if (location.channelMask != 0)
            place.offsetEnd = static_cast<uint16_t>(
                place.offsetStart + kMemoryOfRegister * (location.regLast - location.regFirst) +
                4 * std::bit_width(location.channelMask));
        return;
    }
}

/* Returns how many locations the entry itself has. */
static uint32_t listLocations(const TZC_DI_CONTEXT* context, const TZC_DIE& entry, uint32_t pc,
                              TZC_DI_VARIABLE_LOCATION* places) {
    uint32_t count = 0;
    for (const TZC_DI_SW_LOCATION& location : softwareLocations(context, entry)) {
        if (places) locate(context, location, pc, places[count]);
        ++count;
    }
    return count;
}

uint32_t tzcDIGetVaribleLocByNameAndPC(const TZC_DI_CONTEXT* context, uint32_t pc, const char* name,
                                       TZC_DI_VARIABLE_LOCATION* locations, uint32_t* count) {
    store(count, uint32_t{0});
    uint32_t line = 0;
    if (!context || !name || !findLine(context, pc, &line)) return 0;
    const TZC_DIE* variable = findVariable(context, innermostScope(context, line), name);
    if (!variable) return 0;

    uint32_t total = 0;
    if (variable->typeWord0 != 0) total = listLocations(context, *variable, pc, locations);
    if (total == 0) {
        for (const TZC_DIE* member = tzcDIGetDIE(context, variable->firstChild); member;
             member = tzcDIGetDIE(context, member->nextSibling))
            total += listLocations(context, *member, pc, locations ? locations + total : nullptr);
    }
    store(count, total);
    return total > 0;
}

/* The first function of all, which returns nowhere, has the return pc 0. A frame keeps the pc that
 * runs after the return, one behind the call: the line where a step out stops. */
void tzcDIPushCallStack(TZC_DI_CONTEXT* context, uint32_t returnPc, uint32_t pc) {
    if (!context) return;
    if (returnPc == 0) {
        if (context->callDepth != -1) return;
    } else {
        if (context->callDepth < 0 || context->callDepth + 1 >= TZC_DI_MAX_FRAMES) return;
        context->frames[context->callDepth].returnPc = returnPc + 1;
    }
    context->frames[++context->callDepth].subprogram = tzcDIGetSubProgramByPC(context, pc);
}

void tzcDIPopCallStack(TZC_DI_CONTEXT* context) {
    if (!context || context->callDepth <= 0) return;
    --context->callDepth;
    context->frames[context->callDepth].returnPc = 0;
}

uint32_t tzcDIGetCallStackDepth(const TZC_DI_CONTEXT* context) {
    return context ? static_cast<uint32_t>(context->callDepth) : 0;
}

void tzcDIGetStackFrameInfo(const TZC_DI_CONTEXT* context, int32_t i, uint32_t* id,
                            uint32_t* returnPc, char* nameBuffer, uint32_t nameSize) {
    if (!context || i < -1 || i >= context->callDepth) return;
    const TZC_DI_FRAME& frame = context->frames[i + 1];
    if (!frame.subprogram || frame.subprogram->tag != TZC_DI_TAG_SUBPROGRAM) return;
    store(id, uint32_t{frame.subprogram->id});
    store(returnPc, frame.returnPc - 1);
    const char* const name = tzcDIGetString(context, frame.subprogram->name);
    if (nameBuffer) (void)ztoOS_StrCopySafe(nameBuffer, nameSize, name ? name : "");
}

/* Only the sign of `gate` counts: with a negative one the step mode stays. */
void tzcDIStep(TZC_DI_CONTEXT* context, int32_t gate, uint32_t mode) {
    if (context && gate >= 0) context->stepMode = mode;
}
