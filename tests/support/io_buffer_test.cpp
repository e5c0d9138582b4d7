/*
 * Exercises the byte buffer in its three modes: growing on demand, only counting when it has no
 * data, and writing into a fixed area of the caller. One helper writes a value of each type, and
 * its known total size serves both the round trip and the counting test. The error cases check
 * that a failed call leaves position and contents as they were.
 */
#include "support/io_buffer.h"

#include <gmock/gmock.h>

#include <vector>

#include "hep_test.h"

namespace {

using testing::ElementsAre;

// The values have their top bit set or are negative, so a wrong sign extension or a lost high byte
// shows up when they are read back.
void writeOneOfEach(TZC_IO_BUFFER* buffer) {
    EXPECT_EQ(tzcIO_WriteUint(buffer, 0x80000102), TZC_OK);
    EXPECT_EQ(tzcIO_WriteInt(buffer, -2), TZC_OK);
    EXPECT_EQ(tzcIO_WriteUshort(buffer, 0x8003), TZC_OK);
    EXPECT_EQ(tzcIO_WriteShort(buffer, -3), TZC_OK);
    EXPECT_EQ(tzcIO_WriteUlong(buffer, 0x8000000000000004), TZC_OK);
    EXPECT_EQ(tzcIO_WriteFloat(buffer, -1.5f), TZC_OK);
    EXPECT_EQ(tzcIO_WriteChar(buffer, 0x85), TZC_OK);
    EXPECT_EQ(tzcIO_WriteBlock(buffer, "block", 5), TZC_OK);
}
constexpr uint32_t kOneOfEach = 4 + 4 + 2 + 2 + 8 + 4 + 1 + 5;

TEST(IoBufferTest, ReadsWhatItWroteAndNothingBeyond) {
    TZC_IO_BUFFER buffer;
    // One byte of capacity makes the writes grow the buffer on the way.
    ASSERT_EQ(tzcIO_Initialize(&buffer, 1), TZC_OK);
    writeOneOfEach(&buffer);
    ASSERT_EQ(buffer.position, kOneOfEach);
    // Words lie with the low byte first: 0x80000102 becomes 2, 1, 0, 0x80.
    EXPECT_THAT(std::vector(buffer.data, buffer.data + 10),
                ElementsAre(2, 1, 0, 0x80, 0xFE, 0xFF, 0xFF, 0xFF, 3, 0x80));

    buffer.position = 0;
    // Growth may leave spare room, so the capacity is cut to the written length to make reads stop
    // there.
    buffer.capacity = kOneOfEach;
    uint32_t u32;
    int32_t i32;
    uint16_t u16;
    int16_t i16;
    uint64_t u64;
    float f32;
    uint8_t u8;
    char block[5];
    EXPECT_EQ(tzcIO_ReadUint(&buffer, &u32), TZC_OK);
    EXPECT_EQ(tzcIO_ReadInt(&buffer, &i32), TZC_OK);
    EXPECT_EQ(tzcIO_ReadUshort(&buffer, &u16), TZC_OK);
    EXPECT_EQ(tzcIO_ReadShort(&buffer, &i16), TZC_OK);
    EXPECT_EQ(tzcIO_ReadUlong(&buffer, &u64), TZC_OK);
    EXPECT_EQ(tzcIO_ReadFloat(&buffer, &f32), TZC_OK);
    EXPECT_EQ(tzcIO_ReadChar(&buffer, &u8), TZC_OK);
    EXPECT_EQ(tzcIO_ReadBlock(&buffer, block, 5), TZC_OK);
    EXPECT_EQ(u32, 0x80000102u);
    EXPECT_EQ(i32, -2);
    EXPECT_EQ(u16, 0x8003);
    EXPECT_EQ(i16, -3);
    EXPECT_EQ(u64, 0x8000000000000004u);
    EXPECT_EQ(f32, -1.5f);
    EXPECT_EQ(u8, 0x85);
    EXPECT_EQ(std::string(block, 5), "block");

    // Three bytes are too few for a word; a length near 4 GiB must not wrap around.
    buffer.position -= 3;
    EXPECT_EQ(tzcIO_ReadUint(&buffer, &u32), TZC_ERR_TOO_SHORT);
    // The position is 27 here, and 27 plus UINT32_MAX is 26 in 32 bits, which would seem to fit
    // into the capacity of 30.
    EXPECT_EQ(tzcIO_ReadBlock(&buffer, block, UINT32_MAX), TZC_ERR_TOO_SHORT);
    EXPECT_EQ(u32, 0x80000102u);
    EXPECT_EQ(buffer.position, kOneOfEach - 3);
    (void)tzcIO_Finalize(&buffer);
}

// A zeroed buffer has no data, so writes merely advance the position; this gives the size needed
// without storing anything.
TEST(IoBufferTest, CountsWithoutData) {
    TZC_IO_BUFFER buffer = {};
    writeOneOfEach(&buffer);
    EXPECT_EQ(buffer.position, kOneOfEach);
    EXPECT_EQ(buffer.data, nullptr);
    buffer.position = UINT32_MAX - 1;
    // Four more bytes would wrap the position round to 2, so the write must fail and leave it
    // alone.
    EXPECT_EQ(tzcIO_WriteUint(&buffer, 0), TZC_ERR_OUT_OF_MEMORY);
    EXPECT_EQ(buffer.position, UINT32_MAX - 1);
}

TEST(IoBufferTest, FailedGrowthKeepsTheData) {
    TZC_IO_BUFFER buffer;
    ASSERT_EQ(tzcIO_Initialize(&buffer, 100), TZC_OK);
    for (uint8_t i = 0; i < 100; i++) (void)tzcIO_WriteChar(&buffer, i);
    // The buffer is exactly full, so the next byte needs an allocation, and that one fails.
    // Allocation is restored right after the write so that the retry can succeed.
    hepTestFailAllocationsAfter(0);
    EXPECT_EQ(tzcIO_WriteChar(&buffer, 100), TZC_ERR_OUT_OF_MEMORY);
    hepTestFailAllocationsAfter(kHepNeverFail);
    EXPECT_EQ(buffer.position, 100u);
    EXPECT_EQ(buffer.capacity, 100u);
    EXPECT_EQ(tzcIO_WriteChar(&buffer, 100), TZC_OK);
    EXPECT_EQ(buffer.capacity, 161u);
    for (uint8_t i = 0; i <= 100; i++) EXPECT_EQ(buffer.data[i], i);
    (void)tzcIO_Finalize(&buffer);
}

TEST(IoBufferTest, FixedBufferStaysTheCallers) {
    uint8_t area[6] = {};
    TZC_IO_BUFFER buffer = {.capacity = sizeof(area), .data = area, .fixed = 1};
    EXPECT_EQ(tzcIO_WriteUint(&buffer, 1), TZC_OK);
    EXPECT_EQ(tzcIO_WriteUint(&buffer, 2), TZC_ERR_TOO_SHORT);
    EXPECT_EQ(buffer.data, area);
    EXPECT_EQ(buffer.position, 4u);
    // The second value needs 8 of 6 bytes. Its low byte would have landed here, so the 0 shows
    // that nothing was written in part.
    EXPECT_EQ(area[4], 0);
    (void)tzcIO_Finalize(&buffer);  // would free the stack
}

}  // namespace
