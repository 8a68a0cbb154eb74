/*
 * Checks with fixed addresses in a small block how a Carver places pieces, and how the sanitizer's
 * poison follows them.
 */
#include "algo/common/carver.h"

#include <gtest/gtest.h>

namespace {

TEST(Carver, HandsOutAlignedPiecesUpToTheEndAndNoneAfterARefusal)
{
    alignas(8) uint8_t block[64];
    // Bytes 1 to 44 are usable, so 3 bytes go to 8 and the next piece to 16, the multiple of 8
    // after 11.
    Carver memory = carve(block + 1, 44);
    EXPECT_EQ(memory.take<uint8_t>(3), block + 8);
    EXPECT_EQ(memory.take<uint8_t>(16), block + 16);
    Carver again = memory;
    EXPECT_EQ(memory.take<uint8_t>(13), block + 32) << "the last piece needs no padding";
    EXPECT_FALSE(memory.exhausted);
    // The copy still has 13 bytes from 32 on; 14 are refused, and then even one that would fit.
    EXPECT_EQ(again.zeroed<uint8_t>(14), nullptr);
    EXPECT_EQ(again.take<uint8_t>(1), nullptr);
    EXPECT_TRUE(again.exhausted);
    // The first multiple of 8 lies past the end at 5.
    EXPECT_EQ(carve(block + 1, 4).take<uint8_t>(1), nullptr);
}

#ifdef TALKWELL_FENCES
TEST(Carver, FencesTheScratchForOneFrame)
{
    alignas(8) static uint8_t block[256];
    {
        FencedScratch fenced(block, sizeof block);
        const uint8_t* const piece = fenced.memory.take<uint8_t>(12);
        EXPECT_FALSE(__asan_address_is_poisoned(piece + 11));
        EXPECT_TRUE(__asan_address_is_poisoned(piece + 12));
        EXPECT_FALSE(__asan_address_is_poisoned(fenced.memory.rest<uint8_t>()));
    }
    // Null means that no byte is still poisoned once the scope has closed.
    EXPECT_EQ(__asan_region_is_poisoned(block, sizeof block), nullptr);
}
#endif

}  // namespace
