/* What the compiler relies on in the platform library. */
#include "hep_test.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <random>
#include <thread>

namespace {

// Eight bytes hold seven characters and the terminator. A failure is a negative status, hence
// EXPECT_GT(0, ...), and what fits of a text that is too long stays in the buffer with its
// terminator.
TEST(Strings, TextThatDoesNotFitIsCutAndReported) {
    char buffer[8];
    EXPECT_EQ(ztSTATUS_OK, ztoOS_StrCopySafe(buffer, sizeof(buffer), "1234567"));
    EXPECT_GT(0, ztoOS_StrCopySafe(buffer, sizeof(buffer), "abcdefgh"));
    EXPECT_STREQ("abcdefg", buffer);
    EXPECT_EQ(ztSTATUS_OK, ztoOS_StrCopySafe(buffer, sizeof(buffer), "abcd"));
    EXPECT_EQ(ztSTATUS_OK, ztoOS_StrCatSafe(buffer, sizeof(buffer), "efg"));
    // Seven characters already fill the buffer, so not even one more fits, and the text that stood
    // there has to stay as it was.
    EXPECT_GT(0, ztoOS_StrCatSafe(buffer, sizeof(buffer), "h"));
    EXPECT_STREQ("abcdefg", buffer);

    // The offset says where the next print begins and moves on by what was written: "12," takes it
    // from 0 to 3, "4567" from 3 to 7, where the terminator stands.
    uint32_t offset = 0;
    EXPECT_EQ(ztSTATUS_OK, ztoOS_PrintStrSafe(buffer, sizeof(buffer), &offset, "%d,", 12));
    EXPECT_EQ(ztSTATUS_OK, ztoOS_PrintStrSafe(buffer, sizeof(buffer), &offset, "%s", "4567"));
    EXPECT_EQ(7u, offset);
    // From 3 there are five bytes left, for four characters and the terminator, so "abcde" loses
    // its last letter. The offset then counts what was kept, 3 + 4 = 7, not what was asked for.
    offset = 3;
    EXPECT_GT(0, ztoOS_PrintStrSafe(buffer, sizeof(buffer), &offset, "%s", "abcde"));
    EXPECT_STREQ("12,abcd", buffer);
    EXPECT_EQ(7u, offset);
    // An offset equal to the size leaves no room for a terminator either, so this has to fail.
    offset = 8;
    EXPECT_GT(0, ztoOS_PrintStrSafe(buffer, sizeof(buffer), &offset, "x"));
}

TEST(Strings, Searches) {
    const char* text = "a.b.c";
    char* found = nullptr;
    EXPECT_EQ(ztoOS_StrStr(text, ".", &found), ztSTATUS_OK);
    EXPECT_EQ(text + 1, found);
    EXPECT_EQ(ztoOS_StrFindReverse(text, '.', &found), ztSTATUS_OK);
    EXPECT_EQ(text + 3, found);
    // Finding nothing is a success too, and the null pointer is what tells it. Here found still
    // holds the last hit, so the null must have been written by the call.
    EXPECT_EQ(ztoOS_StrStr(text, "x", &found), ztSTATUS_OK);
    EXPECT_EQ(nullptr, found);
    EXPECT_EQ(ztoOS_StrFindReverse(text, 'x', &found), ztSTATUS_OK);
    EXPECT_EQ(nullptr, found);
}

TEST(Strings, Numbers) {
    // Reading stops at the first character that does not belong to the number, as at the comma of
    // "12,3". A leading zero does not mean octal, 0xffffFFFF is taken as the bits of -1, and
    // decimal values out of range end at the nearest limit. A lone "0x" still counts as the number
    // 0.
    const struct {
        const char* text;
        int32_t value;
        bool isNumber;
    } cases[] = {
        {"12,3", 12, true},
        {" -7", -7, true},
        {"+010", 10, true},
        {"0xffffFFFF", -1, true},
        {"0x", 0, true},
        {"99999999999", INT32_MAX, true},
        {"-99999999999", INT32_MIN, true},
        {"", 0, false},
        {"-x", 0, false},
    };
    for (const auto& row : cases) {
        // No row expects 99, so a call that fails without writing its result is noticed: text that
        // is no number has to give 0.
        int32_t value = 99;
        EXPECT_EQ(row.isNumber, ztoOS_StrToInt(row.text, &value) >= 0) << row.text;
        EXPECT_EQ(row.value, value) << row.text;
    }
}

// A line end is added where the text has none and is not doubled where it has one. The 5000
// letters show that long text is not cut.
TEST(Console, EveryCallEndsItsLine) {
    hepTestCaptureConsole();
    ztoOS_Print("%s %d", "a", 1);
    ztoOS_Print("b\n");
    ztoOS_Print("%s", std::string(5000, 'c').c_str());
    EXPECT_EQ("a 1\nb\n" + std::string(5000, 'c') + "\n", hepTestTakeConsole());
}

// Its helpers open the file at path afresh on each call, so a test sees what really reached the
// file. The destructor removes the file, and path is still alive there because members end after
// the destructor's body.
class Files : public testing::Test {
  protected:
    ~Files() override { remove(path.c_str()); }

    void* open(uint32_t mode) {
        void* file = nullptr;
        EXPECT_EQ(ztSTATUS_OK, ztoOS_Open(nullptr, path.c_str(), mode, &file));
        return file;
    }
    void write(uint32_t mode, const std::string& text) {
        void* file = open(mode);
        EXPECT_EQ(ztSTATUS_OK, ztoOS_Write(nullptr, file, text.size(), text.data()));
        EXPECT_EQ(ztSTATUS_OK, ztoOS_Close(nullptr, file));
    }
    // Asks for 100 bytes and cuts the string to the count that came back, so a short read is a
    // success. Content beyond 100 bytes would not be seen.
    std::string read() {
        void* file = open(HEP_OPEN_READ);
        std::string text(100, 0);
        size_t size = 0;
        EXPECT_EQ(ztSTATUS_OK, ztoOS_Read(nullptr, file, text.size(), text.data(), &size));
        EXPECT_EQ(ztSTATUS_OK, ztoOS_Close(nullptr, file));
        return text.substr(0, size);
    }

    const std::string path = testing::TempDir() + "hep_files_test";
};

TEST_F(Files, WriteAppendSeekRead) {
    // The second text is shorter on purpose: if opening for writing kept the old content,
    // "shortcontent" would be left. Appending then makes "shorter", whose seven bytes the
    // positions below rely on.
    write(HEP_OPEN_WRITE, "long content");
    write(HEP_OPEN_WRITE, "short");
    write(HEP_OPEN_APPEND, "er");
    EXPECT_EQ("shorter", read());

    void* file = open(HEP_OPEN_READ);
    size_t position = 0;
    char letter = 0;
    EXPECT_EQ(ztSTATUS_OK, ztoOS_Seek(nullptr, file, 0, HEP_SEEK_END));
    EXPECT_EQ(ztSTATUS_OK, ztoOS_GetPos(nullptr, file, &position));
    EXPECT_EQ(7u, position);
    EXPECT_EQ(ztSTATUS_OK, ztoOS_SetPos(nullptr, file, 2));
    // The count of bytes read may be left out by passing null. Position 2 is the third letter, the
    // o.
    EXPECT_EQ(ztSTATUS_OK, ztoOS_Read(nullptr, file, 1, &letter, nullptr));
    EXPECT_EQ('o', letter);
    EXPECT_GT(0, ztoOS_Seek(nullptr, file, -1, HEP_SEEK_SET));
    EXPECT_EQ(ztoOS_Close(nullptr, file), ztSTATUS_OK);
    // The variable still holds the handle closed above, so the null shows that a failed open
    // overwrites it.
    EXPECT_GT(0, ztoOS_Open(nullptr, "/no/such/file", HEP_OPEN_READ, &file));
    EXPECT_EQ(nullptr, file);
}

/* A writer that still waits for the lock has not touched what a reader reads. */
TEST_F(Files, WriterWaitsForReader) {
    write(HEP_OPEN_WRITE, "old");
    void* reader = open(HEP_OPEN_READ);
    EXPECT_EQ(ztoOS_LockFile(nullptr, reader, 1), ztSTATUS_OK);
    std::atomic<bool> isOpen = false;
    std::thread writer([&] {
        void* file = open(HEP_OPEN_WRITE);
        // Set between opening and locking, so the main thread reads while the file is open for
        // writing but the lock is still held by the reader. Emptying the file on opening would
        // make that read come back empty.
        isOpen = true;
        EXPECT_EQ(ztoOS_LockFile(nullptr, file, 0), ztSTATUS_OK);
        EXPECT_EQ(ztoOS_Write(nullptr, file, 4, "new!"), ztSTATUS_OK);
        EXPECT_EQ(ztoOS_UnlockFile(nullptr, file), ztSTATUS_OK);
        EXPECT_EQ(ztoOS_Close(nullptr, file), ztSTATUS_OK);
    });
    while (!isOpen) std::this_thread::yield();
    EXPECT_EQ("old", read());
    // This has to come before the join, since the writer waits for this lock and the join waits
    // for the writer.
    EXPECT_EQ(ztoOS_UnlockFile(nullptr, reader), ztSTATUS_OK);
    writer.join();
    EXPECT_EQ("new!", read());
    EXPECT_EQ(ztoOS_Close(nullptr, reader), ztSTATUS_OK);
}

TEST(Sync, MutexAndCounter) {
    void *mutex, *atom;
    ASSERT_EQ(ztSTATUS_OK, ztoOS_CreateMutex(nullptr, &mutex));
    ASSERT_EQ(ztSTATUS_OK, ztoOS_AtomConstruct(nullptr, &atom));
    int32_t old = -1;
    // Both calls hand out the value from before the change: a new counter starts at 0, so the
    // increment gives 0 and the decrement gives 1.
    EXPECT_EQ(ztoOS_AtomIncrement(nullptr, atom, &old), ztSTATUS_OK);
    EXPECT_EQ(0, old);
    EXPECT_EQ(ztoOS_AtomDecrement(nullptr, atom, &old), ztSTATUS_OK);
    EXPECT_EQ(1, old);
    EXPECT_EQ(ztSTATUS_OK, ztoOS_AcquireMutex(nullptr, mutex, HEP_INFINITE));
    // A second thread has to ask, since this one holds the mutex. The wait is limited, so the call
    // gives up with a negative status and the join can return.
    std::thread([&] { EXPECT_GT(0, ztoOS_AcquireMutex(nullptr, mutex, 1)); }).join();
    EXPECT_EQ(ztSTATUS_OK, ztoOS_ReleaseMutex(nullptr, mutex));
    std::thread([&] {
        EXPECT_EQ(ztSTATUS_OK, ztoOS_AcquireMutex(nullptr, mutex, HEP_INFINITE));
        EXPECT_EQ(ztoOS_ReleaseMutex(nullptr, mutex), ztSTATUS_OK);
    }).join();
    (void)ztoOS_AtomDestroy(nullptr, atom);
    EXPECT_EQ(ztoOS_DeleteMutex(nullptr, mutex), ztSTATUS_OK);
}

/* Nodes and arrays in use keep what was written to them, whatever is taken and freed around them.
 */
TEST(Pools, ContentsSurvive) {
    // Neither size is a multiple of 16, a common strictest alignment, so nodes packed end to end
    // would fail the alignment check below.
    constexpr uint32_t kNodeSize = 20, kElementSize = 12;
    struct Taken {
        uint8_t* memory;
        size_t size;
        uint8_t fill;
        bool isArray;
    };
    void *nodes, *arrays;
    ASSERT_EQ(ztSTATUS_OK, ztfMEM_InitFSMemPool(&nodes, nullptr, 7, kNodeSize));
    ASSERT_EQ(ztSTATUS_OK, ztfMEM_InitAFSMemPool(&arrays, nullptr, 16, kElementSize));
    std::vector<Taken> taken;
    // The fixed seed makes each run take the same steps, so a failure can be repeated.
    std::mt19937 random(1);
    for (int step = 0; step < 5000; step++) {
        // Three draws in five take memory and two free it, so the number in use tends to grow
        // while freed places are still reused.
        if (taken.empty() || random() % 5 < 3) {
            const bool isArray = random() % 2;
            // The count may be 0, and even then the pool has to answer with success and an aligned
            // pointer.
            const uint32_t count = random() % 40;
            void* memory = nullptr;
            ASSERT_EQ(ztSTATUS_OK, isArray ? ztfMEM_AFSMemPoolGetANode(arrays, count, &memory)
                                           : ztfMEM_FSMemPoolGetANode(nodes, &memory));
            EXPECT_EQ(0u, reinterpret_cast<uintptr_t>(memory) % alignof(std::max_align_t));
            const size_t size = isArray ? count * kElementSize : kNodeSize;
            taken.push_back({static_cast<uint8_t*>(memory), size, uint8_t(random()), isArray});
            memset(memory, taken.back().fill, size);
        } else {
            // Moving a random entry to the back frees memory in mixed order, not last in first
            // out, and lets pop_back remove it cheaply.
            std::swap(taken[random() % taken.size()], taken.back());
            const Taken last = taken.back();
            taken.pop_back();
            // The bytes are checked before the memory goes back, because after that the pool may
            // use it again.
            for (size_t i = 0; i < last.size; i++) ASSERT_EQ(last.fill, last.memory[i]);
            last.isArray ? ztfMEM_AFSMemPoolFreeANode(arrays, last.memory)
                         : ztfMEM_FSMemPoolFreeANode(nodes, last.memory);
        }
    }
    (void)ztfMEM_FreeFSMemPool(&nodes);
    (void)ztfMEM_FreeAFSMemPool(&arrays);
    EXPECT_EQ(nullptr, nodes);
}

// The first word of each node points to the next and the last one holds null, so the pool can walk
// the list from first alone. Eight bytes are just enough for a 64-bit pointer.
TEST(Pools, AListIsFreedAtOnce) {
    void *pool, *first = nullptr, *again;
    ASSERT_EQ(ztSTATUS_OK, ztfMEM_InitFSMemPool(&pool, nullptr, 3, 8));
    for (int i = 0; i < 3; i++) {
        void* node;
        EXPECT_EQ(ztfMEM_FSMemPoolGetANode(pool, &node), ztSTATUS_OK);
        *static_cast<void**>(node) = first;
        first = node;
    }
    (void)ztfMEM_FSMemPoolFreeAList(pool, first);
    // Three nodes were given back, so three requests have to be met from them without a new
    // allocation.
    const uint64_t before = hepTestAllocationCount();
    for (int i = 0; i < 3; i++) EXPECT_EQ(ztSTATUS_OK, ztfMEM_FSMemPoolGetANode(pool, &again));
    EXPECT_EQ(before, hepTestAllocationCount());
    (void)ztfMEM_FreeFSMemPool(&pool);
}

TEST(VideoMemory, ContentAndAddress) {
    void *code = nullptr, *spill = nullptr, *memory = nullptr;
    uint32_t codeAddress = UINT32_MAX, spillAddress = UINT32_MAX;
    ASSERT_EQ(ztSTATUS_OK,
              ztoSHADER_AllocateVidMem(nullptr, HEP_VIDEO_MEMORY_INSTRUCTIONS, "code", 5, 256,
                                       &code, nullptr, &codeAddress, "abcd", 0));
    ASSERT_EQ(ztSTATUS_OK, ztoSHADER_AllocateVidMem(nullptr, HEP_VIDEO_MEMORY_DATA, "spill", 4, 256,
                                                    &spill, nullptr, &spillAddress, nullptr, 1));
    // The OR has a low bit set if either address has, so one check covers both: 256 | 512 is 768,
    // a multiple of 256, while 256 | 516 is 772, which is not.
    EXPECT_EQ(0u, (codeAddress | spillAddress) % 256);
    EXPECT_NE(codeAddress, spillAddress);
    EXPECT_EQ(5u, static_cast<HepVideoMemory*>(code)->size);
    EXPECT_EQ(ztSTATUS_OK, ztoSURF_LockNode(code, 0, &memory));
    EXPECT_STREQ("abcd", static_cast<char*>(memory));
    EXPECT_EQ(ztSTATUS_OK, ztoSURF_UnLockNode(code, HEP_VIDEO_MEMORY_INSTRUCTIONS));
    // The one lock is already undone, so a second unlock has nothing to match and fails.
    EXPECT_GT(0, ztoSURF_UnLockNode(code, HEP_VIDEO_MEMORY_INSTRUCTIONS));
    EXPECT_EQ(2, hepTestVideoMemoryNodeCount());
    (void)ztoSHADER_FreeVidMem(nullptr, HEP_VIDEO_MEMORY_INSTRUCTIONS, "code", code);
    (void)ztoSHADER_FreeVidMem(nullptr, HEP_VIDEO_MEMORY_DATA, "spill", spill);
    EXPECT_EQ(0, hepTestVideoMemoryNodeCount());
}

TEST(Memory, ProvokedFailures) {
    void* node = nullptr;
    char* copy = nullptr;
    uint32_t address = UINT32_MAX;
    for (const uint64_t successes : {0, 1}) {
        hepTestFailAllocationsAfter(successes);
        // This call must stay first in the loop. In the round that grants one allocation it uses
        // that one up and fails on a later one, so the calls after it find none left.
        EXPECT_GT(0, ztoSHADER_AllocateVidMem(nullptr, 2, "x", 4, 256, &node, nullptr, &address,
                                              nullptr, 0));
        EXPECT_EQ(nullptr, node);
        EXPECT_EQ(UINT32_MAX, address);
        EXPECT_EQ(ztSTATUS_OUT_OF_MEMORY, ztoOS_StrDup(nullptr, "x", &copy));
        EXPECT_EQ(nullptr, copy);
        // Starts as a pointer that is not null, so that a failing call has to clear it.
        void* object = &node;
        EXPECT_EQ(ztSTATUS_OUT_OF_MEMORY, ztoOS_CreateMutex(nullptr, &object));
        EXPECT_EQ(nullptr, object);
        EXPECT_EQ(ztSTATUS_OUT_OF_MEMORY, ztoOS_AtomConstruct(nullptr, &object));
        EXPECT_EQ(ztSTATUS_OUT_OF_MEMORY, ztoOS_Open(nullptr, "/dev/null", HEP_OPEN_READ, &object));
        EXPECT_EQ(nullptr, object);
    }
    // The limit outlasts the loop, and without this reset the copy below and later tests would
    // fail too.
    hepTestFailAllocationsAfter(kHepNeverFail);
    EXPECT_EQ(ztSTATUS_OK, ztoOS_StrDup(nullptr, "x", &copy));
    EXPECT_STREQ("x", copy);
    (void)ztoOS_Free(nullptr, copy);
}

}  // namespace
