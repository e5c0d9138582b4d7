/* What a debugger asks: lines, variables and the call stack. */
#include <gmock/gmock.h>

#include "profile/debuginfo/sample.h"

using testing::ElementsAre;

struct PcRange {
    uint32_t start = 1;
    uint32_t end = 1;
    uint32_t result = 1;
    bool operator==(const PcRange&) const = default;
};

static PcRange pcsOfLine(const DebugContext& context, uint32_t line) {
    PcRange range;
    range.result = tzcDIGetPCBySrcLine(context.get(), line, 0, &range.start, &range.end);
    return range;
}

/* {found line, first entry, last entry} */
static std::vector<uint32_t> nearLine(const DebugContext& context, uint32_t line) {
    std::vector<uint32_t> result = {77, 77, 77};
    tzcDIGetNearPCBySrcLine(context.get(), line, &result[0], &result[1], &result[2]);
    return result;
}

TEST(DebugInfoQuery, LinesAndPcs) {
    const DebugContext context = makeDebugContext();
    EXPECT_EQ(pcsOfLine(context, 5), (PcRange{0xFFFF, 0xFFFF, 0xFFFF}));
    EXPECT_THAT(nearLine(context, 5), ElementsAre(77, 0xFFFF, 77)) << "no lines yet";

    setLines(context, {{5, 0, 3}, {7, 4, 6}, {5, 7, 9}});
    EXPECT_EQ(pcsOfLine(context, 5), (PcRange{0, 3, 3}));
    EXPECT_EQ(pcsOfLine(context, 6), (PcRange{0xFFFF, 0xFFFF, 0xFFFF}));
    EXPECT_THAT(nearLine(context, 0), ElementsAre(5, 0, 2));
    EXPECT_THAT(nearLine(context, 5), ElementsAre(5, 0, 2));
    EXPECT_THAT(nearLine(context, 6), ElementsAre(7, 1, 1));
    EXPECT_THAT(nearLine(context, 8), ElementsAre(77, 0xFFFF, 77)) << "above all lines";
    EXPECT_THAT(nearLine(context, 0xFFFFFFFF), ElementsAre(77, 0xFFFF, 77));

    uint32_t line = 0;
    EXPECT_EQ(tzcDIGetSrcLineByPC(context.get(), 6, &line), 1u);
    EXPECT_EQ(line, 7u);
    EXPECT_EQ(tzcDIGetSrcLineByPC(context.get(), 10, &line), 0u);
}

TEST(DebugInfoQuery, CallStack) {
    const DebugContext context = makeSampleDebugInfo();
    TZC_DI_CONTEXT* raw = context.get();
    // Depth is the index of the top frame, so an empty stack gives 0xFFFFFFFF, which is -1 in 32
    // bits.
    EXPECT_EQ(tzcDIGetCallStackDepth(raw), 0xFFFFFFFFu);
    tzcDIPushCallStack(raw, 3, 10); /* no frame could hold the return pc */
    tzcDIPopCallStack(raw);
    EXPECT_EQ(tzcDIGetCallStackDepth(raw), 0xFFFFFFFFu);

    tzcDIPushCallStack(raw, 0, 0);
    // main calls helper: the frame of main keeps the pc 3, and a new frame starts at pc 10, in
    // helper. Frame 0 is then helper and frame -1 its caller.
    tzcDIPushCallStack(raw, 3, 10);
    uint32_t id = 0, returnPc = 0, line = 0;
    char name[16] = "";
    tzcDIGetStackFrameInfo(raw, 0, &id, &returnPc, name, sizeof name);
    EXPECT_STREQ(name, "helper");
    EXPECT_EQ(returnPc, 0xFFFFFFFFu) << "it waits for no call";
    // Four bytes hold three letters and the terminator. The query after this one must leave the
    // buffer as it is, so "mai" is seen again.
    tzcDIGetStackFrameInfo(raw, -1, &id, &returnPc, name, 4);
    EXPECT_STREQ(name, "mai");
    EXPECT_EQ(returnPc, 3u);
    tzcDIGetStackFrameInfo(raw, 1, &id, &returnPc, name, sizeof name);
    EXPECT_STREQ(name, "mai") << "no such frame";

    /* Stepping out shows the line behind the call, but scopes are still those of the pc. */
    tzcDIStep(raw, -1, TZC_DI_STEP_OUT);
    tzcDIGetSrcLineByPC(raw, 11, &line);
    EXPECT_EQ(line, 2u);
    tzcDIStep(raw, 0, TZC_DI_STEP_OUT);
    tzcDIGetSrcLineByPC(raw, 11, &line);
    EXPECT_EQ(line, 8u);
    tzcDIPushCallStack(raw, 12, 10);
    tzcDIGetStackFrameInfo(raw, 1, &id, &returnPc, name, sizeof name);
    EXPECT_STREQ(name, "helper");

    // The stack holds four frames, with depths 0 to 3, and drops further calls. The five pops are
    // more than the calls it holds, and the outermost frame stays.
    for (int i = 0; i < 5; ++i) tzcDIPushCallStack(raw, 12, 10);
    EXPECT_EQ(tzcDIGetCallStackDepth(raw), 3u);
    for (int i = 0; i < 5; ++i) tzcDIPopCallStack(raw);
    EXPECT_EQ(tzcDIGetCallStackDepth(raw), 0u);
    tzcDIGetStackFrameInfo(raw, -1, &id, &returnPc, name, sizeof name);
    EXPECT_EQ(returnPc, 0xFFFFFFFFu) << "that call has returned";
}

static std::string functionAt(const DebugContext& context, uint32_t pc) {
    const TZC_DIE* function = tzcDIGetSubProgramByPC(context.get(), pc);
    return function ? tzcDIGetString(context.get(), function->name) : "none";
}

/* 1  float one; void first() {...}    inlined into main
 * 2  float two = ...;
 * 3  void main() {...}                pcs 0 to 9
 * 4  void last() {...}                pcs 10 to 13 */
TEST(DebugInfoQuery, FunctionsByPc) {
    const DebugContext context = makeDebugContext();
    const uint16_t unit = context->cuDie;
    const auto addFunction = [&](const char* name, uint32_t line, uint16_t start, uint16_t end) {
        const uint16_t id = addEntry(context, TZC_DI_TAG_SUBPROGRAM, unit, name, line, line);
        tzcDIGetDIE(context.get(), id)->startPc = start;
        tzcDIGetDIE(context.get(), id)->endPc = end;
    };
    addEntry(context, TZC_DI_TAG_VARIABLE, unit, "one", 1, 1);
    // Start and end 0 stand for a function without code of its own. Taken as a range they would
    // contain pc 0, so the lookup there must not settle on this entry.
    addFunction("first", 1, 0, 0);
    addEntry(context, TZC_DI_TAG_VARIABLE, unit, "two", 2, 2);
    addFunction("main", 3, 0, 9);
    addFunction("last", 4, 10, 13);
    setLines(context, {{2, 0, 3}, {1, 4, 6}, {3, 7, 9}, {4, 10, 13}});
    EXPECT_EQ(functionAt(context, 0), "main") << "which gives global variables their values";
    EXPECT_EQ(functionAt(context, 5), "first") << "a variable on its line hides no function";
    EXPECT_EQ(functionAt(context, 8), "main");
    EXPECT_EQ(functionAt(context, 12), "last");
    EXPECT_EQ(functionAt(context, 14), "none");
}

TEST(DebugInfoQuery, FunctionsByName) {
    const DebugContext context = makeSampleDebugInfo();
    addEntry(context, TZC_DI_TAG_SUBPROGRAM, 0, nullptr);
    EXPECT_EQ(tzcDIGetPCByFuncName(context.get(), "helper"), 10u);
    EXPECT_EQ(tzcDIGetPCByFuncName(context.get(), "x"), 0xFFFFu);
    EXPECT_EQ(tzcDIGetPCByFuncName(context.get(), ""), 0xFFFFu) << "not an unnamed one";
    /* Neither has code of its own, but the lines of the first one are in main. */
    addEntry(context, TZC_DI_TAG_SUBPROGRAM, 0, "inlined", 7, 10);
    addEntry(context, TZC_DI_TAG_SUBPROGRAM, 0, "gone", 20, 22);
    EXPECT_EQ(tzcDIGetPCByFuncName(context.get(), "inlined"), 4u);
    EXPECT_EQ(tzcDIGetPCByFuncName(context.get(), "gone"), 0xFFFFu);
}

/* First registers of the places, or 99 for one that is not set. */
static std::vector<uint32_t> registersOf(const DebugContext& context, uint32_t pc,
                                         const char* name) {
    // Asks twice, as a caller would: first without an array to learn the count, then with one of
    // that size. Both calls have to agree, and the variable is reported as found exactly if the
    // count is not zero.
    uint32_t count = 77;
    const uint32_t found = tzcDIGetVaribleLocByNameAndPC(context.get(), pc, name, nullptr, &count);
    EXPECT_EQ(found, count > 0);
    TZC_DI_VARIABLE_LOCATION unset = {};
    unset.regFirst = 99;
    std::vector<TZC_DI_VARIABLE_LOCATION> places(count, unset);
    EXPECT_EQ(tzcDIGetVaribleLocByNameAndPC(context.get(), pc, name, places.data(), &count), found);
    std::vector<uint32_t> registers;
    for (const TZC_DI_VARIABLE_LOCATION& place : places) registers.push_back(place.regFirst);
    return registers;
}

TEST(DebugInfoQuery, VariablesByScope) {
    const DebugContext context = makeSampleDebugInfo();
    EXPECT_THAT(registersOf(context, 0, "x"), ElementsAre(13, 20)) << "of main, not of its block";
    EXPECT_THAT(registersOf(context, 5, "x"), ElementsAre(11)) << "of the block";
    EXPECT_THAT(registersOf(context, 12, "x"), ElementsAre(99)) << "of helper, which has no place";
    EXPECT_THAT(registersOf(context, 8, "s"), ElementsAre(16, 17)) << "the members";
    EXPECT_THAT(registersOf(context, 5, "s"), ElementsAre(99, 99)) << "not yet there";
    EXPECT_THAT(registersOf(context, 8, "b"), ElementsAre(17)) << "a member by itself";
    EXPECT_THAT(registersOf(context, 0, "inner"), ElementsAre(99)) << "out of scope";
    // A name that exists but is out of scope counts one place that is not filled in, as above; a
    // name that no entry has counts none.
    EXPECT_THAT(registersOf(context, 0, "y"), ElementsAre());
    EXPECT_THAT(registersOf(context, 20, "x"), ElementsAre()) << "no line";
}

TEST(DebugInfoQuery, PlacesCarryTheComponents) {
    const DebugContext context = makeSampleDebugInfo();
    TZC_DI_VARIABLE_LOCATION places[2] = {};
    tzcDIGetVaribleLocByNameAndPC(context.get(), 0, "x", places, nullptr);
    EXPECT_TRUE(places[0].isRegister);
    EXPECT_EQ(places[0].channelMask, 0x7);
    EXPECT_FALSE(places[1].isRegister);
    // The mapped place runs from byte 64 to 80, 16 bytes for the register, but mask 0x7 uses three
    // components: 64 + 12 = 76.
    EXPECT_EQ(places[1].offsetStart, 64);
    EXPECT_EQ(places[1].offsetEnd, 76) << "three components of four bytes";

    addVariable(context, 0, "array", {{20, 23}});
    tzcDIMapSWLocToHWLoc(context.get(), temporaries(20, 23), inMemory(0, 9, 20, 128, 192));
    tzcDIGetVaribleLocByNameAndPC(context.get(), 0, "array", places, nullptr);
    // Four registers of 16 bytes start at 128, so the last one starts at 176, and 12 bytes more
    // give 188.
    EXPECT_EQ(places[0].offsetEnd, 188) << "up to the last component of the last register";
}
