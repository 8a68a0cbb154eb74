// Leaves the spectra as they are until the noise reducer stands.
#include "algo/nr_float/wiener_nr.h"

#include "algo/common/checks.h"

namespace {

constexpr uint32_t kStateBytes = 808744;  // of the finished module, so that chains lay out their memory for it

}  // namespace

extern "C" {

int32_t AudioVoicePmwfGetSize(uint32_t* size)
{
    if (size == nullptr) {
        return -8;
    }
    *size = kStateBytes;
    return 0;
}

// Checks its arguments and writes nothing to the state. The first fault decides the code: rate
// 44100 with 3 channels gives -3, not -4.
int32_t AudioVoicePmwfInit(PmwfState* state, uint8_t channels, uint32_t rate, int16_t fft_length)
{
    if (state == nullptr) {
        return -1;
    }
    if (misaligned(state, 8)) {
        return -2;
    }
    if (!known_rate(rate)) {
        return -3;
    }
    if (channels < 1 || channels > 2) {
        return -4;
    }
    return fft_length != 512 && fft_length != 1024 ? -5 : 0;
}

// Stores nothing; 0 means that each checked word lies within its bounds, both ends included. Words
// 13 to 15 have no rule and pass with any value.
int32_t AudioVoicePmwfSetParams(PmwfState* state, const PmwfParams* params)
{
    if (state == nullptr) {
        return -60;
    }
    if (params == nullptr) {
        return -61;
    }
    // The order of the rows is the order of the checks. Word 1 stands before word 0, so when both
    // are 0 the answer is -42.
    constexpr struct {
        int word;
        int least;
        int most;
        int32_t code;
    } kRules[] = {
        {1, 1, 32767, -42},     {0, 1, 32767, -41},     {2, 0, 80, -43}, {3, 100, 1100, -44},   {4, 0, 2, -45},
        {5, 1, 60, -46},        {6, 2, 100, -47},       {7, 0, 20, -48}, {8, 5000, 10000, -49}, {9, 5000, 10000, -50},
        {10, 5000, 10000, -51}, {11, 5000, 10000, -52}, {12, 1, 2, -53},
    };
    for (const auto& rule : kRules) {
        if (params->words[rule.word] < rule.least || params->words[rule.word] > rule.most) {
            return rule.code;
        }
    }
    return 0;
}

// Looks at `data` alone and changes nothing in it. The pointer to the lowest band's gains is
// tested for null before its alignment, to tell -26 from -27.
int32_t AudioVoicePmwfApply(PmwfState*, const void*, VqeFreqData* data, uint16_t, uint16_t, void*)
{
    if (data->echoFlag > 1) {
        return -24;
    }
    if (data->bandMode > 1) {
        return -25;
    }
    if (data->gains[0] == nullptr) {
        return -26;
    }
    return misaligned(data->gains[0], 8) ? -27 : 0;
}

}  // extern "C"
