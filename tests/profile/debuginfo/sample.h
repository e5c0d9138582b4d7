/* Debug information of a small shader, for the tests and the fuzzer. */
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "hep_test.h"
#include "profile/debuginfo/debuginfo.h"
#include "tzc/options.h"

/* The level lives in an option outside the contexts, so it stays in force for later compilations
   until it is set again. */
inline void setDebugLevel(uint32_t level) {
    ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL] = level;
}

/* Other tests of the process compile as if nobody had asked for debug information. */
struct DestroyDebugContext {
    void operator()(TZC_DI_CONTEXT* context) const {
        tzcDIDestroyContext(context);
        setDebugLevel(ztDEBUG_OFF);
    }
};
using DebugContext = std::unique_ptr<TZC_DI_CONTEXT, DestroyDebugContext>;

/* The level is raised before the context is constructed, and enableWord is set only if
   construction returned 0. The returned pointer owns the context. */
inline DebugContext makeDebugContext() {
    setDebugLevel(ztDEBUG_LOCATIONS);
    TZC_DI_CONTEXT* context = nullptr;
    if (tzcDIConstructContext(nullptr, nullptr, &context) == 0) context->enableWord = 1;
    return DebugContext(context);
}

/* Each entry carries the same fixed 1 and 9 that setLines packs beside a line number. Callers get
   a 16-bit id and look the entry up again with tzcDIGetDIE to set further fields. */
inline uint16_t addEntry(const DebugContext& context, uint32_t tag, uint16_t parent,
                         const char* name, uint32_t line = 0, uint32_t endLine = 0) {
    return tzcDIAddDIE(context.get(), tag, parent, name, 1, line, endLine, 9);
}

/* A variable with software locations in the given temporary registers, all with components xyz. */
inline uint16_t addVariable(const DebugContext& context, uint16_t parent, const char* name,
                            std::vector<std::pair<uint16_t, uint16_t>> registers) {
    const uint16_t id = addEntry(context, TZC_DI_TAG_VARIABLE, parent, name, 2);
    tzcDIGetDIE(context.get(), id)->typeWord0 = registers.empty() ? 0 : 1;
    /* link is the field that takes the id of the next location: first the entry's own firstSWLoc,
       then the next field of the location just filled. So {{3, 4}, {5, 5}} is chained in the order
       given, and an empty list adds no location at all. */
    uint16_t* link = &tzcDIGetDIE(context.get(), id)->firstSWLoc;
    for (const auto& [first, last] : registers) {
        *link = tzcDIAddSWLoc(context.get()); /* at most 128 of them, so that the link stays */
        TZC_DI_SW_LOCATION* location = tzcDIGetSWLoc(context.get(), *link);
        location->isRegister = 1;
        location->regFirst = first;
        location->regLast = last;
        location->channelMask = 0x7;
        link = &location->next;
    }
    return id;
}

/* Names a register range for tzcDIMapSWLocToHWLoc. The channel mask stays 0 here, while
   addVariable records 0x7. */
inline TZC_DI_SW_LOCATION temporaries(uint16_t first, uint16_t last) {
    TZC_DI_SW_LOCATION location = {};
    location.isRegister = 1;
    location.regFirst = first;
    location.regLast = last;
    return location;
}

/* Both ends are inclusive: inRegisters(4, 6, 11, 11) holds for pcs 4, 5 and 6 and names register
   11 alone. */
inline TZC_DI_HW_LOCATION inRegisters(uint16_t startPc, uint16_t endPc, uint16_t first,
                                      uint16_t last) {
    TZC_DI_HW_LOCATION location = {};
    location.startPc = startPc;
    location.endPc = endPc;
    location.place.isRegister = 1;
    location.place.regFirst = first;
    location.place.regLast = last;
    return location;
}

/* isRegister keeps its 0, which tells this place from one made by inRegisters; regFirst then
   carries the base. */
inline TZC_DI_HW_LOCATION inMemory(uint16_t startPc, uint16_t endPc, uint16_t base, uint16_t start,
                                   uint16_t end) {
    TZC_DI_HW_LOCATION location = {};
    location.startPc = startPc;
    location.endPc = endPc;
    location.place.regFirst = base;
    location.place.offsetStart = start;
    location.place.offsetEnd = end;
    return location;
}

struct SampleLine {
    uint32_t line;
    uint32_t startPc;
    uint32_t endPc;
};

inline void setLines(const DebugContext& context, std::vector<SampleLine> lines) {
    (void)tzcDIAllocLineTable(context.get(), static_cast<uint32_t>(lines.size()));
    for (uint32_t i = 0; i < lines.size(); ++i)
        (void)tzcDISetLineTableEntry(context.get(), i, lines[i].line << 16 | 9 << 6 | 1,
                                     lines[i].startPc, lines[i].endPc);
}

/*  1  float helper(float x) {      pcs 10 to 13
 *  2      return x; }
 *  5  void main() {                pcs 0 to 9
 *  6      vec3 x;
 *  7      {                        pcs 4 to 6
 *  8          vec3 x; vec3 inner;
 *  9      }
 * 10      struct { vec3 a, b; } s;
 * 12  } */
inline DebugContext makeSampleDebugInfo() {
    /* The variables and their software locations are entered first; the mappings at the end name
       those same register ranges again to say where the hardware keeps them. */
    DebugContext context = makeDebugContext();
    TZC_DI_CONTEXT* raw = context.get();
    const uint16_t unit = raw->cuDie;
    const auto addFunction = [&](const char* name, uint32_t line, uint32_t endLine, uint16_t start,
                                 uint16_t end) {
        /* addEntry takes no pcs, so a function's range is written afterwards through its id. The
           lexical block below gets no range here. */
        const uint16_t id = addEntry(context, TZC_DI_TAG_SUBPROGRAM, unit, name, line, endLine);
        tzcDIGetDIE(raw, id)->startPc = start;
        tzcDIGetDIE(raw, id)->endPc = end;
        return id;
    };

    const uint16_t type = tzcDIGetDIEType(raw);
    tzcDIGetDIE(raw, type)->primitiveTypeId = 3;
    const uint16_t helper = addFunction("helper", 1, 2, 10, 13);
    addVariable(context, helper, "x", {{0, 0}});
    const uint16_t main = addFunction("main", 5, 12, 0, 9);
    const uint16_t block = addEntry(context, TZC_DI_TAG_LEXICAL_BLOCK, main, nullptr, 7, 9);
    /* This "x" shadows the one of main. At pcs 4 to 6 both have a place, register 11 for this one
       and registers 13 to 14 plus memory for the outer one, so a lookup by name has two
       candidates. */
    addVariable(context, block, "x", {{1, 1}});
    addVariable(context, block, "inner", {{2, 2}});
    addVariable(context, main, "x", {{3, 4}, {5, 5}});
    const uint16_t structure = addVariable(context, main, "s", {});
    addVariable(context, structure, "a", {{6, 6}});
    addVariable(context, structure, "b", {{7, 7}});

    setLines(context, {{6, 0, 3}, {8, 4, 6}, {10, 7, 9}, {2, 10, 13}});
    /* Temporaries 0 and 2, which hold helper's "x" and "inner", are mapped nowhere, so these two
       variables have a software location only. */
    tzcDIMapSWLocToHWLoc(raw, temporaries(1, 1), inRegisters(4, 6, 11, 11));
    tzcDIMapSWLocToHWLoc(raw, temporaries(3, 4), inRegisters(0, 9, 13, 14));
    /* The second part of main's "x" lies in memory while the first is in registers, so one
       variable is split over both kinds of place. */
    tzcDIMapSWLocToHWLoc(raw, temporaries(5, 5), inMemory(0, 9, 20, 64, 80));
    tzcDIMapSWLocToHWLoc(raw, temporaries(6, 6), inRegisters(7, 9, 16, 16));
    tzcDIMapSWLocToHWLoc(raw, temporaries(7, 7), inRegisters(7, 9, 17, 17));
    return context;
}

/* The saved form without its first byte, which only says that a context follows. */
inline std::vector<uint8_t> saveDebugInfo(const TZC_DI_CONTEXT* context) {
    /* The first call has no cursor and only reports the size; the second writes through the cursor
       and moves it on, which must end exactly at the reported size. */
    uint32_t size = 0;
    (void)tzcDISaveDebugInfo(context, nullptr, &size);
    std::vector<uint8_t> bytes(size);
    uint8_t* cursor = bytes.data();
    (void)tzcDISaveDebugInfo(context, &cursor, nullptr);
    if (cursor != bytes.data() + size || bytes[0] != 1) abort();
    bytes.erase(bytes.begin());
    return bytes;
}

/* Expects the bytes as saveDebugInfo returns them. The loader moves only this function's copies of
   the pointer and the size. Replacing an earlier context destroys it, and that also turns the
   debug level off. */
inline ztSTATUS loadDebugInfo(const uint8_t* bytes, size_t size, DebugContext& context) {
    uint32_t remaining = static_cast<uint32_t>(size);
    TZC_DI_CONTEXT* raw = nullptr;
    const ztSTATUS status = tzcDILoadDebugInfo(&raw, &bytes, &remaining);
    context.reset(raw);
    return status;
}

/* Asks everything that a debugger can ask, dumps all, and goes on building. */
inline void useDebugInfo(TZC_DI_CONTEXT* context) {
    hepTestCaptureConsole();
    /* The two fixed names are asked for whatever the context contains. The limit of 32 includes
       them, so at most 30 come from the entries, however many a loaded context has. */
    std::vector<std::string> names = {"x", ""};
    for (uint32_t id = 0; id < context->dieCount && names.size() < 32; ++id)
        if (const char* name = tzcDIGetString(context, context->dies[id].name))
            names.emplace_back(name);

    /* The values serve as pcs and as source lines alike. 0xFFFF is the last that fits into 16
       bits, and 0x10000 would turn into 0 if it were cut to them. */
    for (uint32_t pc : {0, 1, 5, 8, 12, 0xFFFF, 0x10000}) {
        uint32_t a = 0, b = 0, c = 0;
        tzcDIGetSrcLineByPC(context, pc, &a);
        tzcDIGetPCBySrcLine(context, pc, 0, &a, &b);
        tzcDIGetNearPCBySrcLine(context, pc, &a, &b, &c);
        for (const std::string& name : names) {
            tzcDIGetPCByFuncName(context, name.c_str());
            uint32_t count = 0;
            /* Asked without a buffer, the function gives the count, which then sizes the buffer
               for the second call. */
            tzcDIGetVaribleLocByNameAndPC(context, pc, name.c_str(), nullptr, &count);
            std::vector<TZC_DI_VARIABLE_LOCATION> locations(count);
            tzcDIGetVaribleLocByNameAndPC(context, pc, name.c_str(), locations.data(), &count);
        }
    }
    char name[16];
    uint32_t id = 0, returnPc = 0;
    /* Frames are asked for below zero and past the depth too, before the pop and the pushes change
       the stack. */
    for (int32_t i = -2; i < 5; ++i)
        tzcDIGetStackFrameInfo(context, i, &id, &returnPc, name, sizeof name);
    tzcDIPopCallStack(context);
    tzcDIPushCallStack(context, 0, 1);
    tzcDIPushCallStack(context, 7, 12);
    tzcDIGetStackFrameInfo(context, 0, &id, &returnPc, name, sizeof name);

    tzcDIDumpDIETree(context, context->cuDie, TZC_DI_ALL_TAGS);
    tzcDIDumpLineTable(context);

    /* Each call may add an entry and so raise dieCount, which is why the loop needs the fixed
       bound of 16 as well. */
    for (uint32_t parent = 0; parent < context->dieCount && parent < 16; ++parent)
        tzcDIAddDIE(context, TZC_DI_TAG_COMPILATION_UNIT, static_cast<uint16_t>(parent), "new", 1,
                    2, 3, 4);
    tzcDIAddSWLoc(context);
    /* The range 0 to 5 reaches across several separate ranges of the sample, such as 1, 3 to 4 and
       5. The dump after it walks whatever these changes have left behind. */
    tzcDIMapSWLocToHWLoc(context, temporaries(0, 5), inRegisters(0, 9, 1, 6));
    tzcDIChangeUniformSWLoc(context, 0, 5, 3);
    tzcDIDumpDIETree(context, context->cuDie, TZC_DI_ALL_TAGS);
    hepTestTakeConsole();
}
