/* Saved and copied debug information, damaged files included. */
#include <gmock/gmock.h>

#include "profile/debuginfo/sample.h"

// Turns a context into text, the entry tree from entry 0 and then the line table, so that tests
// can compare two contexts by what they print.
static std::string dump(const DebugContext& context) {
    hepTestCaptureConsole();
    tzcDIDumpDIETree(context.get(), 0, TZC_DI_ALL_TAGS);
    tzcDIDumpLineTable(context.get());
    return hepTestTakeConsole();
}

TEST(DebugInfoBinary, NoContextIsOneByte) {
    uint32_t size = 5;
    // The 9 makes the written zero visible. The size is added to and not overwritten, so 5 becomes
    // 6, and the cursor ends just behind the byte.
    uint8_t byte = 9;
    uint8_t* cursor = &byte;
    EXPECT_EQ(tzcDISaveDebugInfo(nullptr, &cursor, &size), 0);
    EXPECT_EQ(size, 6u);
    EXPECT_EQ(byte, 0);
    EXPECT_EQ(cursor, &byte + 1);
}

TEST(DebugInfoBinary, LoadGivesWhatWasSaved) {
    DebugContext original = makeSampleDebugInfo();
    tzcDIPushCallStack(original.get(), 0, 0);
    const std::string text = dump(original);
    const std::vector<uint8_t> bytes = saveDebugInfo(original.get());
    // A fixed 224 bytes, then 64 for each entry, the string table byte for byte, 8 for each line
    // entry and 28 for each location, software or hardware. A change to the saved form has to
    // change these numbers too.
    EXPECT_EQ(bytes.size(), 224u + 64 * original->dieCount + original->stringSize +
                                8 * original->lineCount +
                                28 * (original->swLocCount + original->hwLocCount));
    original.reset();

    std::vector<uint8_t> file = bytes;
    file.push_back(0xAB); /* what follows in the file */
    const uint8_t* cursor = file.data();
    uint32_t remaining = static_cast<uint32_t>(file.size());
    TZC_DI_CONTEXT* raw = nullptr;
    ASSERT_EQ(tzcDILoadDebugInfo(&raw, &cursor, &remaining), 0);
    const DebugContext loaded(raw);
    EXPECT_EQ(remaining, 1u);
    EXPECT_EQ(*cursor, 0xAB);
    EXPECT_EQ(dump(loaded), text);
    EXPECT_EQ(saveDebugInfo(loaded.get()), bytes);
    // Depth is the index of the top frame: 0 is the one pushed frame, come back from the file,
    // where an empty stack would give 0xFFFFFFFF.
    EXPECT_EQ(tzcDIGetCallStackDepth(loaded.get()), 0u);
    useDebugInfo(loaded.get());
}

/* The tables of a fresh context have no lines and no locations; its saved form has fixed bytes. */
TEST(DebugInfoBinary, EmptyTablesStayEmpty) {
    const DebugContext fresh = makeDebugContext();
    EXPECT_EQ(tzcDIAllocLineTable(fresh.get(), 0), ztSTATUS_OK);
    const std::vector<uint8_t> bytes = saveDebugInfo(fresh.get());
    // 224 fixed bytes, 64 for the compilation unit and 7 for "CU_DIE" with its terminator make
    // 295, so both sides are 296.
    EXPECT_EQ(bytes.size() + 1, 296u);

    DebugContext loaded;
    ASSERT_EQ(loadDebugInfo(bytes.data(), bytes.size(), loaded), 0);
    TZC_DI_CONTEXT* copy = nullptr;
    ASSERT_EQ(tzcDICopyDebugInfo(loaded.get(), &copy), 0);
    loaded.reset();
    const DebugContext owner(copy);
    EXPECT_LT(tzcDICopyDebugInfo(copy, nullptr), 0);
    EXPECT_STREQ(tzcDIGetString(copy, copy->dies[0].name), "CU_DIE");
    useDebugInfo(copy);
}

TEST(DebugInfoBinary, CopyIsIndependent) {
    DebugContext original = makeSampleDebugInfo();
    tzcDIPushCallStack(original.get(), 0, 0);
    const std::string text = dump(original);
    TZC_DI_CONTEXT* raw = nullptr;
    ASSERT_EQ(tzcDICopyDebugInfo(original.get(), &raw), 0);
    const DebugContext copy(raw);
    // Frames point into the entry table. A copy that kept the original's pointers would read freed
    // memory when the name of its frame is asked for below.
    original.reset();

    EXPECT_EQ(dump(copy), text);
    char name[8] = "";
    tzcDIGetStackFrameInfo(copy.get(), -1, nullptr, nullptr, name, sizeof name);
    EXPECT_STREQ(name, "main");
    useDebugInfo(copy.get());
}

TEST(DebugInfoBinary, EveryFailedAllocationIsReportedAndNothingLeaks) {
    const DebugContext original = makeSampleDebugInfo();
    const std::vector<uint8_t> bytes = saveDebugInfo(original.get());
    hepTestCaptureConsole();
    bool done = false;
    // Lets 0, 1, 2 and more allocations succeed before one fails, until the copy gets through. The
    // counter is set again before the load, which must give the same status as the copy at each
    // count, so both have to need the same number of allocations.
    for (uint64_t successes = 0; !done; ++successes) {
        TZC_DI_CONTEXT* copy = nullptr;
        hepTestFailAllocationsAfter(successes);
        const ztSTATUS status = tzcDICopyDebugInfo(original.get(), &copy);
        hepTestFailAllocationsAfter(successes);
        DebugContext loaded;
        EXPECT_EQ(loadDebugInfo(bytes.data(), bytes.size(), loaded), status);
        hepTestFailAllocationsAfter(kHepNeverFail);
        done = status == 0;
        ASSERT_EQ(status, copy ? 0 : -3);
        tzcDIDestroyContext(copy);
    }
    EXPECT_THAT(hepTestTakeConsole(),
                testing::AllOf(testing::HasSubstr("out of memory when allocate strTable\n"),
                               testing::HasSubstr("out of memory when allocate dieTable\n")));
}

/* Whoever follows the places of a variable would never come to an end. */
TEST(DebugInfoBinary, RefusesPlacesInACircle) {
    const DebugContext damaged = makeSampleDebugInfo();
    // Locations are linked by index, so entry 0 now follows itself. Saving writes this as it
    // stands; it is the load that refuses it.
    damaged->hwLocs[0].next = 0;
    const std::vector<uint8_t> bytes = saveDebugInfo(damaged.get());
    DebugContext loaded;
    EXPECT_EQ(loadDebugInfo(bytes.data(), bytes.size(), loaded), ztSTATUS_INVALID_DATA);
}

/* A file may say anything: it gives a code, or a context that can be used. */
TEST(DebugInfoBinary, DamagedFilesDoNoHarm) {
    DebugContext original = makeSampleDebugInfo();
    tzcDIPushCallStack(original.get(), 0, 0);
    const std::vector<uint8_t> bytes = saveDebugInfo(original.get());

    for (size_t size = 1; size < bytes.size(); ++size) {
        // The part gets a buffer of its own, so a read beyond its length also leaves the buffer
        // and does not quietly find the rest of the file.
        const std::vector<uint8_t> part(bytes.begin(), bytes.begin() + size);
        DebugContext context;
        ASSERT_EQ(loadDebugInfo(part.data(), size, context), -17) << size;
    }

    int accepted = 0;
    for (size_t i = 0; i < bytes.size(); ++i) {
        for (const uint8_t value : {0x00, 0x03, 0xFF}) {
            std::vector<uint8_t> damaged = bytes;
            damaged[i] = value;
            DebugContext context;
            const ztSTATUS status = loadDebugInfo(damaged.data(), damaged.size(), context);
            ASSERT_EQ(status, context ? 0 : -17) << "byte " << i;
            if (!context) continue;
            ++accepted;
            useDebugInfo(context.get());
        }
    }
    // Without this, a load that refused all changed files would pass, and useDebugInfo would not
    // have run once.
    EXPECT_GT(accepted, 0);
}
