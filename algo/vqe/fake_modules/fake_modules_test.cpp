#include "algo/vqe/fake_modules/fake_modules.h"

#include <algorithm>

#include "algo/float_frame/windows.h"

FakeModules fake;

std::string describe(int tone, double level)
{
    // Below 0.8 nothing is named; this also keeps zero out of the logarithm.
    if (level < kToneLevel * 1e-4) {
        return "silence";
    }
    const std::string name = tone < kFirstReference ? text("mic", tone) : text("ref", tone - kFirstReference);
    const long db = std::lrint(20 * std::log10(level / kToneLevel));
    return db == 0 ? name : text(name, db > 0 ? "+" : "", db);
}

std::string hear(const std::vector<std::complex<double>>& bins)
{
    const double window = fake.fft == 1024
                              ? std::accumulate(AUDIO_VQE_VOICE_WA_1024.begin(), AUDIO_VQE_VOICE_WA_1024.end(), 0.0)
                              : std::accumulate(AUDIO_VQE_VOICE_WA_512.begin(), AUDIO_VQE_VOICE_WA_512.end(), 0.0);
    // Needs at least two bins. They span 16 steps of 500 Hz: of 513 bins, number 32 lies at 1/16,
    // which gives tone 0, and number 64 gives tone 1. A tone's peak is half its amplitude times
    // the window's sum, hence the 2 and the division.
    const auto loudest =
        std::max_element(bins.begin(), bins.end(), [](auto a, auto b) { return std::abs(a) < std::abs(b); });
    const auto place = static_cast<double>(loudest - bins.begin()) / static_cast<double>(bins.size() - 1);
    return describe(static_cast<int>(16 * place) - 1, 2 * std::abs(*loudest) / window);
}

std::string hear(const float* spectrum)
{
    std::vector<std::complex<double>> bins;
    for (int bin = 0; spectrum != nullptr && bin <= fake.fft / 2; ++bin) {
        bins.emplace_back(spectrum[2 * bin], spectrum[2 * bin + 1]);
    }
    return bins.empty() ? "nothing" : hear(bins);
}

std::string hear(float* const (*entries)[kMaxBands], int count)
{
    std::string heard;
    for (int i = 0; i < count; ++i) {
        heard = text(heard, i > 0 ? " " : "", hear(entries[i][0]));
    }
    return heard;
}

void halve(float* spectrum)
{
    std::transform(spectrum, spectrum + 1026, spectrum, [](float x) { return x / 2; });
}

void halve_set_a(VqeFreqData* data, int count)
{
    for (int i = 0; i < count; ++i) {
        halve(data->entries[kSetA + i][0]);
    }
}

int32_t take_size(uint32_t* size)
{
    *size = kFakeStateBytes;
    return 0;
}
