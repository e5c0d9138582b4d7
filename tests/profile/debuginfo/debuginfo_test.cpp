/* Building debug information: the tables as they grow, mapped locations, and the dumps. */
#include <gmock/gmock.h>

#include <algorithm>
#include <map>
#include <random>

#include "hep_test.h"
#include "profile/debuginfo/sample.h"

using testing::AllOf;
using testing::Each;
using testing::ElementsAre;
using testing::Field;

static std::string nameOf(const DebugContext& context, uint16_t id) {
    const char* name = tzcDIGetString(context.get(), tzcDIGetDIE(context.get(), id)->name);
    return name ? name : "(none)";
}

TEST(DebugInfo, NeedsTheOptionAndTheFrontEnd) {
    // Starts as a value that is not null, so the test can see that a refused construction still
    // clears the pointer.
    TZC_DI_CONTEXT* none = reinterpret_cast<TZC_DI_CONTEXT*>(1);
    setDebugLevel(ztDEBUG_OFF);
    EXPECT_EQ(tzcDIConstructContext(nullptr, nullptr, &none), TZC_DI_NOT_REQUESTED);
    EXPECT_EQ(none, nullptr);

    DebugContext context = makeDebugContext();
    ASSERT_EQ(context->dieCount, 1);
    EXPECT_EQ(context->dies[0].tag, TZC_DI_TAG_COMPILATION_UNIT);
    EXPECT_EQ(nameOf(context, context->cuDie), "CU_DIE");
    // With the enable word at zero the context takes no new entries, though it exists and keeps
    // the one it has.
    context->enableWord = 0;
    EXPECT_EQ(addEntry(context, TZC_DI_TAG_VARIABLE, 0, "x"), TZC_DI_NONE);
    EXPECT_EQ(tzcDIGetDIEType(context.get()), 1);
    EXPECT_EQ(tzcDINewDIE(context.get(), TZC_DI_TAG_TYPE, 2), TZC_DI_NONE) << "no such parent";
}

/* As compilers and debuggers call them for a shader without debug information. */
TEST(DebugInfo, NothingIsAskedAndToldWithoutIt) {
    // The 7s show what gets written: without a context a and b keep theirs, while count is set to
    // 0, so a caller's loop over the places ends at once.
    uint32_t a = 7, b = 7, count = 7;
    EXPECT_EQ(tzcDIAddDIE(nullptr, TZC_DI_TAG_VARIABLE, 0, "x", 1, 2, 3, 4), TZC_DI_NONE);
    EXPECT_EQ(tzcDIGetDIEType(nullptr), TZC_DI_NONE);
    EXPECT_EQ(tzcDIGetDIE(nullptr, 0), nullptr);
    EXPECT_EQ(tzcDIAddSWLoc(nullptr), TZC_DI_NONE);
    EXPECT_EQ(tzcDIGetSWLoc(nullptr, 0), nullptr);
    tzcDIChangeUniformSWLoc(nullptr, 0, 1, 2);
    EXPECT_EQ(tzcDIAllocLineTable(nullptr, 5), ztSTATUS_OK);
    EXPECT_EQ(tzcDISetLineTableEntry(nullptr, 0, 1, 2, 3), ztSTATUS_OK);
    hepTestCaptureConsole();
    tzcDIDumpDIE(nullptr, 0, 0, TZC_DI_ALL_TAGS);
    tzcDIDumpDIETree(nullptr, 0, TZC_DI_ALL_TAGS);
    tzcDIDumpLineTable(nullptr);
    EXPECT_EQ(hepTestTakeConsole(), "");
    EXPECT_EQ(tzcDIGetSrcLineByPC(nullptr, 0, &a), 0u);
    EXPECT_EQ(tzcDIGetPCByFuncName(nullptr, "main"), uint32_t{TZC_DI_NONE});
    EXPECT_EQ(tzcDIGetVaribleLocByNameAndPC(nullptr, 0, "x", nullptr, &count), 0u);
    EXPECT_EQ(count, 0u);
    tzcDIPushCallStack(nullptr, 0, 0);
    tzcDIPopCallStack(nullptr);
    EXPECT_EQ(tzcDIGetCallStackDepth(nullptr), 0u);
    tzcDIGetStackFrameInfo(nullptr, -1, &a, &b, nullptr, 0);
    EXPECT_EQ(a, 7u);
    EXPECT_EQ(b, 7u);
    tzcDIDestroyContext(nullptr);
}

TEST(DebugInfo, EveryFailedAllocationIsReportedAndNothingLeaks) {
    setDebugLevel(ztDEBUG_LOCATIONS);
    hepTestCaptureConsole();
    TZC_DI_CONTEXT* context = nullptr;
    // Starts as a failure so that the loop is entered; each round lets one more allocation succeed
    // until the construction gets through.
    ztSTATUS status = ztSTATUS_OUT_OF_MEMORY;
    for (uint64_t successes = 0; status != 0; ++successes) {
        hepTestFailAllocationsAfter(successes);
        status = tzcDIConstructContext(nullptr, nullptr, &context);
        hepTestFailAllocationsAfter(kHepNeverFail);
        ASSERT_EQ(status, context ? 0 : -3);
    }
    const DebugContext owner(context);

    /* Full tables that cannot grow keep what they have. */
    while (context->swLocCount < context->swLocCapacity || context->swLocCount == 0)
        tzcDIAddSWLoc(context);
    hepTestFailAllocationsAfter(0);
    EXPECT_EQ(tzcDIAddSWLoc(context), TZC_DI_NONE);
    // The name is longer than the room left in the string table, so adding it needs an allocation,
    // which fails. The entry itself still fits and is made, but without a name.
    const std::string longName(20000, 'n');
    // This context was constructed directly, and an entry is refused while the enable word is
    // zero.
    context->enableWord = 1;
    const uint16_t unnamed = addEntry(owner, TZC_DI_TAG_CONSTANT, 0, longName.c_str());
    hepTestFailAllocationsAfter(kHepNeverFail);
    // The table was full at 128 locations, ids 0 to 127, and the failed growth must not change the
    // count.
    EXPECT_EQ(context->swLocCount, 128);
    EXPECT_EQ(tzcDIGetSWLoc(context, 127)->id, 127);
    EXPECT_EQ(nameOf(owner, unnamed), "(none)");
    EXPECT_EQ(nameOf(owner, 0), "CU_DIE");
    EXPECT_EQ(hepTestTakeConsole().find("out of memory when allocate strTable"), 0u);
}

TEST(DebugInfo, NamesAreShared) {
    const DebugContext context = makeDebugContext();
    const uint32_t x = tzcDIAddString(context.get(), "x");
    const uint32_t empty = tzcDIAddString(context.get(), "");
    EXPECT_EQ(tzcDIAddString(context.get(), "x"), x);
    // Empty names are not shared: each one takes new room. The loop below needs this, as it fills
    // the table to its capacity with them.
    EXPECT_NE(tzcDIAddString(context.get(), ""), empty);
    // "DIE" starts at offset 3 of "CU_DIE", the first name in the table, and a search that
    // accepted the ends of names would give that offset.
    EXPECT_NE(tzcDIAddString(context.get(), "DIE"), 3u) << "the end of another name";

    /* A name that lies in the table itself, added when the table has to move. */
    while (context->stringSize < context->stringCapacity) tzcDIAddString(context.get(), "");
    // Offset 1 is "U_DIE" inside the first name. The pointer passed in leads into the block that
    // the growth replaces, so the text has to be taken over before the old block goes.
    const uint32_t moved = tzcDIAddString(context.get(), tzcDIGetString(context.get(), 1));
    EXPECT_STREQ(tzcDIGetString(context.get(), moved), "U_DIE");
    EXPECT_EQ(tzcDIGetString(context.get(), context->stringSize), nullptr);
}

/* Entries come back to earlier parents in any order; children keep the order of creation. */
TEST(DebugInfo, AnEntryBecomesTheLastChild) {
    const DebugContext context = makeDebugContext();
    std::mt19937 random(7);
    // expected[id] holds the children of entry id. It starts with one list for the compilation
    // unit and gets another with each new entry, so its size is also the number of entries, and a
    // parent picked below that size exists.
    std::vector<std::vector<uint16_t>> expected(1);
    for (int i = 0; i < 2000; ++i) {
        const auto parent = static_cast<uint16_t>(random() % expected.size());
        expected[parent].push_back(addEntry(context, TZC_DI_TAG_CONSTANT, parent, nullptr));
        expected.emplace_back();
    }
    for (uint16_t id = 0; id < context->dieCount; ++id) {
        std::vector<uint16_t> children;
        for (uint16_t child = context->dies[id].firstChild; child != TZC_DI_NONE;
             child = context->dies[child].nextSibling)
            children.push_back(child);
        ASSERT_EQ(children, expected[id]) << id;
    }
}

TEST(DebugInfo, TakesEntriesUntilTheIdsRunOut) {
    const DebugContext context = makeDebugContext();
    const uint16_t function = addEntry(context, TZC_DI_TAG_SUBPROGRAM, 0, "main", 1, 9);
    setLines(context, {{5, 0, 9}});
    tzcDIPushCallStack(context.get(), 0, 0);
    uint32_t added = 2;
    while (addEntry(context, TZC_DI_TAG_CONSTANT, 0, "c", added & 0xFFFF) != TZC_DI_NONE) ++added;

    // Ids have 16 bits and 65535 means none, so 0 to 65534 can be given out: 65535 entries.
    EXPECT_EQ(added, 65535u);
    EXPECT_EQ(nameOf(context, 0), "CU_DIE");
    EXPECT_EQ(tzcDIGetDIE(context.get(), 65534)->line, 65534);
    EXPECT_EQ(tzcDIGetDIE(context.get(), TZC_DI_NONE), nullptr);
    // The frame points at its function in the entry table, and the table may have moved while it
    // grew; the pointer must have been moved with it.
    EXPECT_EQ(context->frames[0].subprogram, tzcDIGetDIE(context.get(), function))
        << "frames follow the table";

    while (tzcDIAddSWLoc(context.get()) != TZC_DI_NONE) {
    }
    EXPECT_EQ(context->swLocCount, 65535);
}

static std::vector<TZC_DI_SW_LOCATION> locationsOf(const DebugContext& context, uint16_t id) {
    std::vector<TZC_DI_SW_LOCATION> locations;
    for (const auto& location : tzc::softwareLocations(context.get(), context->dies[id]))
        locations.push_back(location);
    return locations;
}

TEST(DebugInfo, MappingAPartOfARangeKeepsTheRest) {
    const DebugContext context = makeDebugContext();
    const uint16_t variable = addVariable(context, 0, "v", {{0, 7}, {20, 21}});
    // The range 0 to 7 is cut behind register 3: the first part gets r10 to r13 for pcs 0 to 5,
    // and the part 4 to 7 comes right after it in the chain, with no place yet.
    tzcDIMapSWLocToHWLoc(context.get(), temporaries(0, 3), inRegisters(0, 5, 10, 13));

    const auto locations = locationsOf(context, variable);
    ASSERT_EQ(locations.size(), 3u);
    EXPECT_EQ(locations[0].regLast, 3);
    EXPECT_EQ(tzcDIGetHWLoc(context.get(), locations[0].firstHWLoc)->place.regFirst, 10);
    EXPECT_EQ(locations[1].regFirst, 4);
    EXPECT_EQ(locations[1].regLast, 7);
    EXPECT_EQ(locations[1].firstHWLoc, TZC_DI_NONE);
    EXPECT_EQ(locations[2].regFirst, 20) << "the variable's other location";
}

/* Where two places hold at a pc, the newer one counts, in both halves of a location that is cut. */
TEST(DebugInfo, ACutKeepsTheOrderOfPlaces) {
    const DebugContext context = makeDebugContext();
    const uint16_t variable = addVariable(context, 0, "v", {{0, 3}});
    tzcDIMapSWLocToHWLoc(context.get(), temporaries(0, 3), inRegisters(0, 9, 10, 13));
    tzcDIMapSWLocToHWLoc(context.get(), temporaries(0, 3), inRegisters(5, 9, 20, 23));
    // Cuts the range 0 to 3 in two. Both halves take over the two older places, and in the second
    // half these start two registers further on, 22 and 12 where the first has 20 and 10. The
    // newest place, 40, is put in front.
    tzcDIMapSWLocToHWLoc(context.get(), temporaries(2, 3), inRegisters(30, 39, 40, 41));

    std::vector<std::vector<int>> found;
    for (const TZC_DI_SW_LOCATION& location : locationsOf(context, variable)) {
        found.emplace_back();
        for (const auto& hw : tzc::hardwareLocations(context.get(), location))
            found.back().push_back(hw.place.regFirst);
    }
    EXPECT_EQ(found, (std::vector<std::vector<int>>{{20, 10}, {40, 22, 12}}));
}

/* Whatever parts the allocator maps, each register of the variable has its own part of the place.
 */
TEST(DebugInfo, RandomMappingsPlaceEachRegister) {
    const DebugContext context = makeDebugContext();
    const uint16_t variable = addVariable(context, 0, "v", {{0, 31}, {32, 63}});
    std::mt19937 random(11);
    // expected[reg] gives, for the pc at which a mapping starts, the machine register that holds
    // reg. As each round maps at a pc of its own, no round overwrites what another has entered.
    std::vector<std::map<uint16_t, int>> expected(64);
    for (uint16_t pc = 0; pc < 400; ++pc) {
        uint16_t first = random() % 64, last = random() % 64;
        if (first > last) std::swap(first, last);
        // A mapping may cross the border between 31 and 32 and then touches both of the variable's
        // first ranges. With first 30 and last 33, register 32 belongs in 102, wherever the ranges
        // have been cut.
        tzcDIMapSWLocToHWLoc(context.get(), temporaries(first, last),
                             inRegisters(pc, pc, 100, static_cast<uint16_t>(100 + last - first)));
        for (uint16_t reg = first; reg <= last; ++reg) expected[reg][pc] = 100 + reg - first;

        std::vector<std::map<uint16_t, int>> found(64);
        for (const TZC_DI_SW_LOCATION& location : locationsOf(context, variable)) {
            for (const auto& hw : tzc::hardwareLocations(context.get(), location)) {
                for (int r = 0; r <= location.regLast - location.regFirst; ++r)
                    found[location.regFirst + r][hw.startPc] = hw.place.regFirst + r;
            }
        }
        ASSERT_EQ(found, expected) << "after " << pc;
    }

    tzcDIClearHWLocs(context.get());
    EXPECT_THAT(locationsOf(context, variable),
                Each(Field(&TZC_DI_SW_LOCATION::firstHWLoc, TZC_DI_NONE)));
    EXPECT_EQ(context->hwLocCount, 0);
}

TEST(DebugInfo, TraceShowsHowEachLocationMatches) {
    const DebugContext context = makeDebugContext();
    addVariable(context, 0, "v", {{2, 5}, {8, 9}, {30, 30}});
    tzcDIChangeUniformSWLoc(context.get(), 8, 9, 12);
    TZC_DI_SW_LOCATION memory = {};
    memory.isUniform = 4;
    memory.regFirst = 3;
    memory.memStart = 16;
    memory.memEnd = 32;
    const uint16_t index = tzcDIAddSWLoc(context.get());
    *tzcDIGetSWLoc(context.get(), index) = memory;
    // The assignment above has set this index to 0, which can be a real hardware location;
    // TZC_DI_NONE says that there is none.
    tzcDIGetSWLoc(context.get(), index)->firstHWLoc = TZC_DI_NONE;
    TZC_DI_SW_LOCATION uniform = temporaries(12, 12);
    uniform.isUniform = 1;
    TZC_DI_HW_LOCATION constant = inRegisters(0, 99, 40, 40);
    constant.place.isConstant = 1;

    setDebugLevel(ztDEBUG_LOCATION_TABLES);
    hepTestCaptureConsole();
    tzcDIMapSWLocToHWLoc(context.get(), temporaries(2, 5), inRegisters(1, 4, 6, 9));
    tzcDIMapSWLocToHWLoc(context.get(), temporaries(2, 5), inMemory(5, 9, 7, 64, 128));
    tzcDIMapSWLocToHWLoc(context.get(), uniform, constant);
    tzcDIMapSWLocToHWLoc(context.get(), temporaries(12, 12), constant); /* not the uniform */
    tzcDIMapSWLocToHWLoc(context.get(), memory, inMemory(0, 3, 1, 0, 16));
    tzcDIMapSWLocToHWLoc(context.get(), memory, constant);
    // Base register and range still match the stored location, but the kind no longer does, so
    // nothing is mapped.
    memory.isUniform = 5;
    tzcDIMapSWLocToHWLoc(context.get(), memory, constant);
    EXPECT_EQ(hepTestTakeConsole(),
              "| reg[2,5]    -> [pc1, pc4] r[6,9] |\n"
              "| reg[2,5]    -> [pc5, pc9] 0x7[0x40,0x80] |\n"
              "| uniform[12,12]    -> [pc0, pc99] c[40,40] |\n"
              "| reg[12,12]    -> none                       |\n"
              "| 0x3[0x10,0x20]    -> [pc0, pc3] 0x1[0x0,0x10] |\n"
              "| 0x3[0x10,0x20]    -> [pc0, pc99] c[40,40] |\n"
              "| 0x3[0x10,0x20]    -> none                       |\n");
    // Seven calls, of which two found no match, leave five places.
    EXPECT_EQ(context->hwLocCount, 5);
}

TEST(DebugInfo, TheNumberOfAUniformIsNoRegister) {
    const DebugContext context = makeDebugContext();
    const uint16_t variable = addVariable(context, 0, "v", {{2, 2}, {8, 8}});
    // After this change one location is uniform 8 while another is still temporary 8. The next
    // call must change just the temporary; if it went by the number alone, both would end as 9.
    tzcDIChangeUniformSWLoc(context.get(), 2, 2, 8);
    tzcDIChangeUniformSWLoc(context.get(), 8, 8, 9);
    const auto isUniform = [](uint16_t number) {
        return AllOf(Field(&TZC_DI_SW_LOCATION::isUniform, 1),
                     Field(&TZC_DI_SW_LOCATION::regFirst, number),
                     Field(&TZC_DI_SW_LOCATION::regLast, number));
    };
    EXPECT_THAT(locationsOf(context, variable), ElementsAre(isUniform(8), isUniform(9)));
}

TEST(DebugInfo, LineTableFollowsTheNumberOfInstructions) {
    const DebugContext context = makeDebugContext();
    setLines(context, {{1, 0, 0}, {2, 1, 1}});
    // Two lines have the indices 0 and 1, so index 2 is refused.
    EXPECT_EQ(tzcDISetLineTableEntry(context.get(), 2, 0, 0, 0), -1008);
    setLines(context, {{1, 0, 0}, {2, 1, 1}, {3, 2, 2}});
    EXPECT_EQ(tzc::lineOf(context->lines[2]), 3u);
    hepTestFailAllocationsAfter(0);
    EXPECT_EQ(tzcDIAllocLineTable(context.get(), 9), -3);
    hepTestFailAllocationsAfter(kHepNeverFail);
    EXPECT_EQ(context->lineCount, 3u);
}

TEST(DebugInfo, DumpsTheTreeAndTheLines) {
    const DebugContext context = makeSampleDebugInfo();
    // A name is data and must not reach the printer as a format, so "%s" has to come out as it is.
    // The fields are set before the next addEntry, since the table can move when an entry is
    // added.
    TZC_DIE* arrayType = tzcDIGetDIE(context.get(), addEntry(context, TZC_DI_TAG_TYPE, 0, "%s"));
    arrayType->primitiveTypeId = 5;
    arrayType->typeWord2 = 2;
    arrayType->typeWords3to6[1] = 4;
    TZC_DIE* definedType = tzcDIGetDIE(context.get(), addEntry(context, TZC_DI_TAG_TYPE, 0, "S"));
    definedType->definedTypeId = 8;

    hepTestCaptureConsole();
    // The filter has one bit for each tag. With the bit of variables cleared, the entries 3 and 6
    // to 11 are left out of the tree.
    tzcDIDumpDIETree(context.get(), 0, TZC_DI_ALL_TAGS & ~(1u << TZC_DI_TAG_VARIABLE));
    tzcDIDumpDIE(context.get(), 8, 1, 1u << TZC_DI_TAG_VARIABLE);
    tzcDIDumpLineTable(context.get());
    EXPECT_EQ(
        hepTestTakeConsole(),
        R"(------------------------------------------DIE TREE id = 0---------------------------------------
|id = 0 tag = cu parent = 65535 line (0,0,0) name = CU_DIE
|    id = 1 tag = type parent = 0 line (0,0,0) name = (null), NUR primitive type ID = 3, 17 {0, 0, 0, 0}
|    id = 2 tag = subProgram parent = 0 line(1,1,9) name = helper, pc(10,13)
|    id = 4 tag = subProgram parent = 0 line(1,5,9) name = main, pc(0,9)
|        id = 5 tag = lex block parent = 4 line (1,7,9) name = (null)
|    id = 12 tag = type parent = 0 line (1,0,9) name = %s, NUR primitive type ID = 5, 2 {0, 4, 0, 0}
|    id = 13 tag = type parent = 0 line (1,0,9) name = S, defined type id = 8
-------------------------------------------------------------------------------------------------
|    id = 8 tag = variable parent = 4 line (1,2,9) name = "x", type(1, 0, 0, 0, 0)
|        ---------------------------
|        |SWLoc[3] reg[3,4]        |
|        |[pc0, pc9]  |  r(13,14)  |
|        ---------------------------
|        ---------------------------
|        |SWLoc[4] reg[5,5]        |
|        |[pc0, pc9]  |  r20(0x40,0x50)  |
|        ---------------------------
--------------line table----------------
|   source(1,6,9)         pc(0,3)      |
|   source(1,8,9)         pc(4,6)      |
|   source(1,10,9)         pc(7,9)      |
|   source(1,2,9)         pc(10,13)      |
---------------------------------------------
)");

    const std::string longName(300, 'n');
    const uint16_t cut = addEntry(context, TZC_DI_TAG_CONSTANT, 0, longName.c_str());
    hepTestCaptureConsole();
    // A name of 300 letters at level 1000 is far longer than the buffer; the cut still has to
    // leave room for the line end.
    tzcDIDumpDIE(context.get(), cut, 1000, TZC_DI_ALL_TAGS);
    EXPECT_EQ(hepTestTakeConsole().size(), 256u) << "the text buffer, with a line end";
}
