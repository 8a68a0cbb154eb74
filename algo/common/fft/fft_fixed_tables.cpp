// The tables and plans of the fixed-point FFT that hosts know by name. Nothing in the
// library reads them: the transforms use the same factors, sorted for lanes.
#include "algo/common/fft/fft.h"
#include "algo/common/fft/fft_fixed_twiddles.h"

namespace {

// W^k, W^2k, W^3k for each butterfly k of a block of `points`.
template <int kPoints>
constexpr std::array<int16_t, 3 * kPoints / 2> stage_twiddles(bool inverse)
{
    // The size comes out even: kPoints / 4 butterflies with three factors of two words each. For 8
    // points that is 2 * 3 * 2 = 12.
    std::array<int16_t, 3 * kPoints / 2> table{};
    size_t i = 0;
    for (int k = 0; k < kPoints / 4; ++k) {
        for (int power = 1; power <= 3; ++power) {
            // power * k stays below kPoints, so no factor makes a full turn. In the table of 8, k
            // = 1 gives W^2 = (0, -32768) forward: -1 fits into Q15, while +1 is cut to 32767.
            const auto [re, im] = fft::twiddle_q15(power * k, kPoints, inverse);
            table[i++] = re;
            table[i++] = im;
        }
    }
    return table;
}

// Four butterflies at a time leave the pointer 6 words behind their first value;
// the increments lead it to the next four, block after block, and back to the
// start. `block` is the length of the first middle stage.
template <size_t kSteps>
constexpr std::array<int16_t, kSteps> increments(int points, int block)
{
    // kSteps has to be the number of passes times points / 16. One too small fails to compile, as
    // the table is built in a constant expression; one too large would leave zeros at the end.
    std::array<int16_t, kSteps> table{};
    size_t i = 0;
    for (; block >= 16; block /= 4) {
        int at = 0;
        while (at < points) {
            // Just the first quarter of a block holds first values of butterflies, so the walk
            // leaves the block after its last four. With block = 32 it visits 0 and 4, then goes
            // on to 32.
            const bool block_done = at % block + 4 == block / 4;
            const int next = block_done ? at - at % block + block : at + 4;
            // Steps count complex values, the pointer counts words, hence the 2; the 6 words
            // already passed come off. For 128 points, 0 to 4 gives 2 * 4 - 6 = 2, 4 to 32 gives
            // 50, and the last, 100 back to 0, gives -206.
            table[i++] = static_cast<int16_t>(2 * ((next < points ? next : 0) - at) - 6);
            at = next;
        }
    }
    return table;
}

}  // namespace

// A constexpr at namespace scope stays local to its file unless it was declared extern before, so
// hosts can link to these names only through the declarations in the included header.
constexpr std::array<int16_t, 12> G_AUDIO_COMMON_FFT_TWD_R8 = stage_twiddles<8>(false);
constexpr std::array<int16_t, 24> G_AUDIO_COMMON_FFT_TWD16 = stage_twiddles<16>(false);
constexpr std::array<int16_t, 48> G_AUDIO_COMMON_FFT_TWD32 = stage_twiddles<32>(false);
constexpr std::array<int16_t, 96> G_AUDIO_COMMON_FFT_TWD64 = stage_twiddles<64>(false);
constexpr std::array<int16_t, 192> G_AUDIO_COMMON_FFT_TWD128 = stage_twiddles<128>(false);
constexpr std::array<int16_t, 384> G_AUDIO_COMMON_FFT_TWD256 = stage_twiddles<256>(false);
constexpr std::array<int16_t, 768> G_AUDIO_COMMON_FFT_TWD512 = stage_twiddles<512>(false);
// These aren't the exact negatives of the forward imaginary parts: a quarter turn is -32768
// forward but 32767 here, since the clamp works on one side.
constexpr std::array<int16_t, 12> G_AUDIO_COMMON_IFFT_TWD_R8 = stage_twiddles<8>(true);
constexpr std::array<int16_t, 24> G_AUDIO_COMMON_IFFT_TWD16 = stage_twiddles<16>(true);
constexpr std::array<int16_t, 48> G_AUDIO_COMMON_IFFT_TWD32 = stage_twiddles<32>(true);
constexpr std::array<int16_t, 96> G_AUDIO_COMMON_IFFT_TWD64 = stage_twiddles<64>(true);
constexpr std::array<int16_t, 192> G_AUDIO_COMMON_IFFT_TWD128 = stage_twiddles<128>(true);
constexpr std::array<int16_t, 384> G_AUDIO_COMMON_IFFT_TWD256 = stage_twiddles<256>(true);
constexpr std::array<int16_t, 768> G_AUDIO_COMMON_IFFT_TWD512 = stage_twiddles<512>(true);

// The sine comes first here, unlike in the stage tables. k covers a quarter turn in steps of
// 1/1024: k = 0 gives (0, 32767), k = 128 gives (23170, 23170).
constexpr std::array<int16_t, 512> G_AUDIO_COMMON_TWIDDLESPLIT = [] {
    std::array<int16_t, 512> table{};
    for (int k = 0; k < 256; ++k) {
        table[2 * k] = fft::round_q15(constmath::sin_turn(k, 1024));
        table[2 * k + 1] = fft::round_q15(constmath::cos_turn(k, 1024));
    }
    return table;
}();

// The first middle block is a quarter of the length. 64 and 128 have one such pass, 4 and 8 steps;
// 256 and 512 have two, of 16 and 32 steps each.
constexpr std::array<int16_t, 4> G_AUDIO_COMMON_FFT_INC64 = increments<4>(64, 16);
constexpr std::array<int16_t, 8> G_AUDIO_COMMON_FFT_INC128 = increments<8>(128, 32);
constexpr std::array<int16_t, 32> G_AUDIO_COMMON_FFT_INC256 = increments<32>(256, 64);
constexpr std::array<int16_t, 64> G_AUDIO_COMMON_FFT_INC512 = increments<64>(512, 128);

namespace {

// From the longest block down, each a quarter of the one before. A list has one table more than
// the increments have passes, because the first table belongs to the stage ahead of the middle
// ones. No count goes along with the pointers.
constexpr const int16_t* kStages64[] = {G_AUDIO_COMMON_FFT_TWD64.data(), G_AUDIO_COMMON_FFT_TWD16.data()};
constexpr const int16_t* kStages128[] = {G_AUDIO_COMMON_FFT_TWD128.data(), G_AUDIO_COMMON_FFT_TWD32.data()};
constexpr const int16_t* kStages256[] = {G_AUDIO_COMMON_FFT_TWD256.data(), G_AUDIO_COMMON_FFT_TWD64.data(),
                                         G_AUDIO_COMMON_FFT_TWD16.data()};
constexpr const int16_t* kStages512[] = {G_AUDIO_COMMON_FFT_TWD512.data(), G_AUDIO_COMMON_FFT_TWD128.data(),
                                         G_AUDIO_COMMON_FFT_TWD32.data()};
constexpr const int16_t* kInverseStages64[] = {G_AUDIO_COMMON_IFFT_TWD64.data(), G_AUDIO_COMMON_IFFT_TWD16.data()};
constexpr const int16_t* kInverseStages128[] = {G_AUDIO_COMMON_IFFT_TWD128.data(), G_AUDIO_COMMON_IFFT_TWD32.data()};
constexpr const int16_t* kInverseStages256[] = {G_AUDIO_COMMON_IFFT_TWD256.data(), G_AUDIO_COMMON_IFFT_TWD64.data(),
                                                G_AUDIO_COMMON_IFFT_TWD16.data()};
constexpr const int16_t* kInverseStages512[] = {G_AUDIO_COMMON_IFFT_TWD512.data(), G_AUDIO_COMMON_IFFT_TWD128.data(),
                                                G_AUDIO_COMMON_IFFT_TWD32.data()};

}  // namespace

// The name counts real samples, the first field complex points, which are half as many.
constexpr AudioCommonRfft16Desc G_AUDIO_COMMON_RFFT16_128{64, G_AUDIO_COMMON_FFT_INC64.data(), kStages64};
constexpr AudioCommonRfft16Desc G_AUDIO_COMMON_RFFT16_256{128, G_AUDIO_COMMON_FFT_INC128.data(), kStages128};
constexpr AudioCommonRfft16Desc G_AUDIO_COMMON_RFFT16_512{256, G_AUDIO_COMMON_FFT_INC256.data(), kStages256};
constexpr AudioCommonRfft16Desc G_AUDIO_COMMON_RFFT16_1024{512, G_AUDIO_COMMON_FFT_INC512.data(), kStages512};
// The inverse walks the data in the same way, so it shares the increments; only the factors
// differ.
constexpr AudioCommonRfft16Desc G_AUDIO_COMMON_RIFFT16_128{64, G_AUDIO_COMMON_FFT_INC64.data(), kInverseStages64};
constexpr AudioCommonRfft16Desc G_AUDIO_COMMON_RIFFT16_256{128, G_AUDIO_COMMON_FFT_INC128.data(), kInverseStages128};
constexpr AudioCommonRfft16Desc G_AUDIO_COMMON_RIFFT16_512{256, G_AUDIO_COMMON_FFT_INC256.data(), kInverseStages256};
constexpr AudioCommonRfft16Desc G_AUDIO_COMMON_RIFFT16_1024{512, G_AUDIO_COMMON_FFT_INC512.data(), kInverseStages512};
