/*
 * Tests text output that is collected in a buffer and flushed as lines to the console or a file,
 * and the mapping between error codes and status values. The fixture captures the console before
 * it sets up a dumper with a 32-byte buffer, and the tests compare the captured text as a whole.
 */
#include "support/dumper.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>
#include <sstream>
#include <string>

#include "hep_test.h"

namespace {

class DumperTest : public testing::Test {
  protected:
    void SetUp() override {
        hepTestCaptureConsole();
        tzcDumper_Initialize(&dumper, nullptr, nullptr, buffer, sizeof(buffer));
    }
    void TearDown() override { hepTestTakeConsole(); }

    char buffer[32];
    TZC_DUMPER dumper;
};

TEST_F(DumperTest, EachFlushIsOneConsoleLine) {
    // Nothing is collected yet, and the expected text starts with "x", so an empty flush writes no
    // empty line.
    tzcDumper_DumpBuffer(&dumper);
    tzcDumper_PrintStrSafe(&dumper, "%s = ", "x");
    tzcDumper_PrintStrSafe(&dumper, "%d%%", 5);
    EXPECT_EQ(dumper.position, 6u);
    tzcDumper_DumpBuffer(&dumper);
    // This text brings its own line end, and the flush adds no second one.
    tzcDumper_PrintStrSafe(&dumper, "next\n");
    tzcDumper_DumpBuffer(&dumper);
    // Without a dumper the text goes out at once. It is no format, so its %s stays as it is.
    tzcDumper_PrintString(nullptr, nullptr, "100%s");
    EXPECT_EQ(hepTestTakeConsole(), "x = 5%\nnext\n100%s\n");
}

TEST_F(DumperTest, TextThatDoesNotFitIsDroppedWithAWarning) {
    tzcDumper_PrintStrSafe(&dumper, "lost");
    // 40 letters exceed the 32 bytes. The warning appears at once, and the "lost" collected before
    // goes too, so the buffer starts empty for "kept".
    tzcDumper_PrintStrSafe(&dumper, "%s", std::string(40, 'a').c_str());
    tzcDumper_PrintStrSafe(&dumper, "kept");
    tzcDumper_DumpBuffer(&dumper);
    EXPECT_EQ(hepTestTakeConsole(), "Warning: Print status is not OK !!\nkept\n");
}

TEST_F(DumperTest, FileGetsTheSameLines) {
    const std::string path = testing::TempDir() + "dumper_test.txt";
    void* file = nullptr;
    ASSERT_GE(ztoOS_Open(nullptr, path.c_str(), HEP_OPEN_WRITE, &file), 0);
    TZC_DUMPER toFile;
    tzcDumper_Initialize(&toFile, nullptr, file, buffer, sizeof(buffer));
    tzcDumper_DumpBuffer(&toFile);
    tzcDumper_PrintStrSafe(&toFile, "one");
    tzcDumper_DumpBuffer(&toFile);
    tzcDumper_PrintStrSafe(&toFile, "two\n");
    tzcDumper_DumpBuffer(&toFile);
    tzcDumper_PrintString(nullptr, file, "three");
    // Closed before the file is read back through another stream.
    EXPECT_EQ(ztoOS_Close(nullptr, file), ztSTATUS_OK);

    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    EXPECT_EQ(text.str(), "one\ntwo\nthree\n");
    std::remove(path.c_str());
}

TEST_F(DumperTest, ReportsAreOneLineOfLimitedLength) {
    tzcERR_ReportError("a.c", 12, 4, "no %s", "memory");
    // Of the 600 letters 511 remain. The limit counts the message alone, not the place and number
    // before it or the line end.
    tzcERR_ReportWarning("b.c", 3, 1001, "%s", std::string(600, 'w').c_str());
    EXPECT_EQ(hepTestTakeConsole(),
              "a.c:12 Error 4: no memory\nb.c:3 Warning 1001: " + std::string(511, 'w') + "\n");
}

TEST(StatusTest, CodesAndStatusValuesMapBothWays) {
    const struct {
        uint32_t code;
        int32_t status;
        // The code after a round trip. It differs from code where several codes share a status, as
        // 11 and 3 share -17, or where the status leads back to the general 1, as -9 does.
        uint32_t back;
    } cases[] = {
        {0, 0, 0},           {1, -1, 1},          {2, -13, 2},         {3, -17, 3},
        {4, -3, 4},          {5, -16, 5},         {6, -24, 6},         {7, -1, 1},
        {8, -1, 1},          {9, -9, 1},          {10, -29, 10},       {11, -17, 3},
        {12, -12, 1},        {13, -13, 2},        {1000, -1000, 1000}, {1001, -1001, 1001},
        {1002, -1003, 1002}, {1003, -1018, 1003}, {1004, -1004, 1004}, {1005, -1005, 1005},
        {1006, -1006, 1006}, {1007, -1007, 1007}, {1008, -1008, 1008}, {1009, -1002, 1009},
        {1010, -1022, 1010}, {1011, -1, 1},       {1012, -1028, 1012}, {1013, -1014, 1},
        {100, -16, 5},       {101, -16, 5},       {4000, -17, 3},
    };
    for (auto [code, status, back] : cases) {
        EXPECT_EQ(tzcERR_ErrToStatus(TZC_ERR{code}), status) << code;
        EXPECT_EQ(tzcERR_StatusToErr(ztSTATUS{status}), back) << code;
    }
}

}  // namespace
