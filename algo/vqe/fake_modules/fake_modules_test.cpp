#include "algo/vqe/fake_modules/fake_modules.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <cstring>
#include <numbers>
#include <numeric>
#include <sstream>

#include "algo/aec_car/neural_reference.h"
#include "algo/aec_float/neural_residual_echo.h"
#include "algo/float_frame/windows.h"
#include "algo/nr_float/neural_nr.h"
#include "algo/voice/voice.h"
#include "algo/vqe/chain/param_blob.h"

FakeModules fake;

struct MusicDetectionState {
    int32_t mode;
};

namespace {

constexpr int kTones = 10;
constexpr uint32_t kStateBytes = 64;

template <typename... Parts>
std::string text(const Parts&... parts)
{
    std::ostringstream out;
    (out << ... << parts);
    return out.str();
}

template <typename... Details>
int answer(const std::string& name, const Details&... details)
{
    fake.calls.push_back(sizeof...(details) == 0 ? name : text(name, ": ", details...));
    return fake.results[name];
}

std::string describe(int tone, double level)
{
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

// Samples; "noise" when they are more than one tone.
template <typename T>
std::string hear(const T* samples, int count, int rate)
{
    if (samples == nullptr) {
        return "nothing";
    }
    int loudest = 0;
    double level = 0;
    for (int tone = 0; tone < kTones; ++tone) {
        std::complex<double> sum = 0;
        for (int i = 0; i < count; ++i) {
            sum += std::polar<double>(samples[i], 2 * std::numbers::pi * tone_hz(tone) * i / rate);
        }
        if (2 * std::abs(sum) / count > level) {
            level = 2 * std::abs(sum) / count;
            loudest = tone;
        }
    }
    const double power = std::inner_product(samples, samples + count, samples, 0.0) / count;
    return power > 0.51 * level * level + 1 ? "noise" : describe(loudest, level);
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
    *size = kStateBytes;
    return 0;
}

int32_t cancel_car_echo(const int16_t* mic0, const int16_t* mic1, const int16_t* ref0, const int16_t* ref1,
                        int16_t* out, int rate)
{
    const int length = rate / 1000 * 16;
    for (int i = 0; i < length; ++i) {
        out[i] = static_cast<int16_t>(mic0[i] / 2);
        out[length + i] = static_cast<int16_t>(mic1[i] / 2);
        out[2 * length + i] = static_cast<int16_t>(mic0[i] / 4);
        out[3 * length + i] = static_cast<int16_t>(mic1[i] / 4);
    }
    return answer("car echo canceller", hear(mic0, length, rate), " ", hear(mic1, length, rate), " against ",
                  hear(ref0, length, rate), " ", hear(ref1, length, rate));
}

}  // namespace

extern "C" {

// ---- Echo cancellers ----

uint32_t AudioVqeAecGetSize()
{
    return kStateBytes;
}
int32_t AudioVqeAecInit(AudioVqeAecState*, uint16_t, uint16_t, uint8_t, int16_t, int16_t)
{
    return 0;
}
int32_t AudioVqeAecSetParams(AudioVqeAecState*, const AudioVqeAecParams*)
{
    return answer("set echo canceller");
}
int32_t AudioVqeAecApply(AudioVqeAecState*, VqeFreqData* mics, VqeFreqData* refs, VqeFreqData* out, float*)
{
    for (int mic = 0; mic < 2 && out->entries[mic][0] != nullptr; ++mic) {
        std::copy_n(mics->entries[mic][0], 1026, out->entries[kSetA + mic][0]);
        halve(out->entries[kSetA + mic][0]);
        std::copy_n(out->entries[kSetA + mic][0], 1026, out->entries[kSetB + mic][0]);
        halve(out->entries[kSetB + mic][0]);
        halve(out->entries[kSetB + mic][0]);
    }
    return answer("echo canceller", hear(mics->entries, 2), " against ", hear(refs->entries[0][0], 256, 16000));
}
int32_t AudioVqeAecRefAddWinApply(AudioVqeAecState*, VqeFreqData*, VqeFreqData* refs, VqeFreqData*, float*)
{
    return answer("reference windows", hear(refs->entries[0][0], 256, 16000));
}

extern const AudioVqeAiResParams AUDIO_VQE_AIRES_CFG_TAB = {};

int32_t AudioVqeVoiceAiResGetSize(uint32_t* size)
{
    return take_size(size);
}
int32_t AudioVqeVoiceAiResInit(AudioVqeAiResState*, int32_t, int32_t, int32_t)
{
    return 0;
}
int32_t AudioVqeVoiceAiResSetParams(AudioVqeAiResState*, const AudioVqeAiResParams*, const float*, int32_t, int32_t)
{
    return answer("set residual echo");
}
int32_t AudioVqeVoiceAiResApply(AudioVqeAiResState*, SreCarAecState*, const VqeFreqData*, VqeFreqData* out, float*)
{
    const std::string heard = hear(out->entries, 2);
    halve_set_a(out, 2);
    return answer("residual echo", heard);
}

uint32_t ZelvoSreCarAECGetSize()
{
    return kStateBytes;
}
uint32_t ZelvoSreCarAECCommonGetSize()
{
    return kStateBytes;
}
int32_t ZelvoSreCarAECInit(SreCarAecState*)
{
    return 0;
}
int32_t AudioSrecarCommonInit(SreCarAecCommon*, int32_t)
{
    return 0;
}
int32_t CarAecNLPSetParams(SreCarAecState*, const CarAecNlpParams*, int32_t)
{
    return 0;
}
int32_t TKV_AEC_Process_16ms(SreCarAecState*, SreCarAecCommon*, const int16_t* mic0, const int16_t* mic1,
                             const int16_t* ref0, const int16_t* ref1, void*, int16_t* out, int32_t)
{
    return cancel_car_echo(mic0, mic1, ref0, ref1, out, 16000);
}
int32_t TKV_AEC_Process_16ms_48k(SreCarAecState*, SreCarAecCommon*, const int16_t* mic0, const int16_t* mic1,
                                 const int16_t* ref0, const int16_t* ref1, void*, int16_t* out, int32_t)
{
    return cancel_car_echo(mic0, mic1, ref0, ref1, out, 48000);
}

uint32_t AudioAecNNRefGetSize()
{
    return kStateBytes;
}
void AudioAecNNRefInit(AudioAecNNRefState*) {}
void AudioAecNNRefApply(const int16_t* in, int16_t* out, AudioAecNNRefState*, void*)
{
    std::transform(in, in + 256, out, [](int16_t x) { return static_cast<int16_t>(x / 2); });
}

// ---- Noise reducers ----

int32_t AudioVqeWpeDrbGetSize(uint32_t* size, int32_t)
{
    return take_size(size);
}
int32_t AudioVqeWpeDrbInit(WpeDrbState*, int32_t, int32_t, int32_t)
{
    return 0;
}
int32_t AudioVqeWpeDrbSetParams(WpeDrbState*, const WpeDrbParams*, int32_t)
{
    return answer("set dereverberation");
}
int32_t AudioVqeVoiceWpeDrbApply(WpeDrbState*, const VqeFreqData* data, int32_t mics, uint32_t set, float* out,
                                 int32_t bins, float*)
{
    std::copy_n(data->entries[set == 0 ? kSetA : kSetB][0], 2 * bins, out);
    halve(out);
    return answer("dereverberation", hear(data->entries + (set == 0 ? kSetA : kSetB), mics));
}

int32_t AudioVqeVoiceAiNrV2GetSize(uint32_t* size)
{
    return take_size(size);
}
int32_t AudioVqeVoiceAiNrV2Init(AiNrV2State*)
{
    return 0;
}
int32_t AudioVqeVoiceAiNrV2SetParam(AiNrV2State*, const float*)
{
    return answer("set neural noise reducer");
}
int32_t AudioVqeVoiceAiNrV2Apply(AiNrV2State*, const float* re, const float* im, float*, float*, float* mask, float*)
{
    std::vector<std::complex<double>> bins;
    for (int bin = 0; bin <= 512; ++bin) {
        bins.emplace_back(re[bin], im[bin]);
    }
    mask[0] = 0.25f;
    return answer("neural noise reducer", hear(bins));
}
int32_t AudioVqeVoiceAiNrV2GainApply(int32_t, VqeFreqData* data, const float*, const float*)
{
    return answer("neural gains", hear(data->entries[kSetA][0]));
}

int32_t AudioVoicePmwfGetSize(uint32_t* size)
{
    return take_size(size);
}
int32_t AudioVoicePmwfInit(PmwfState*, uint8_t, uint32_t, int16_t)
{
    return 0;
}
int32_t AudioVoicePmwfSetParams(PmwfState*, const PmwfParams*)
{
    return answer("set noise reducer");
}
int32_t AudioVoicePmwfApply(PmwfState*, const void*, VqeFreqData* data, uint16_t mics, uint16_t set, void*)
{
    if (fake.on_wiener_nr) {
        fake.on_wiener_nr(*data);
    }
    const bool uplink = data->entries[kSetB][0] != nullptr;
    const std::string heard =
        text(hear(data->entries, mics), uplink ? text(" / ", hear(data->entries + kSetB, mics)) : "", ", set ", set,
             data->bandMode == 1 ? ", three bands" : "");
    halve_set_a(data, mics);
    return answer("noise reducer", heard);
}

uint32_t AudioVqeMusicDetectionSize()
{
    return kStateBytes;
}
int32_t AudioVqeMusicDetectionCreate(MusicDetectionState** handle, void* memory, uint32_t)
{
    *handle = static_cast<MusicDetectionState*>(memory);
    return 0;
}
int16_t AudioVqeMusicDetectionCheck(const MusicDetectionParams*)
{
    return static_cast<int16_t>(fake.results["check music detection"]);
}
int16_t AudioVqeMusicDetectionInit(MusicDetectionState*)
{
    return 0;
}
int16_t AudioVqeMusicDetectionSetParams(MusicDetectionState* state, const MusicDetectionParams* params, const float*)
{
    state->mode = params->mode;
    return static_cast<int16_t>(answer("set music detection"));
}
int16_t AudioVqeMusicDetectionProcess(MusicDetectionState*, const float* spectrum, float* probability)
{
    *probability = fake.music_probability;
    return static_cast<int16_t>(answer("music detection", hear(spectrum)));
}

// ---- Several microphones ----

int32_t AudioBeamformGetSize(uint32_t* size)
{
    return take_size(size);
}
int32_t AudioBeamformInit(BeamformState*, int32_t)
{
    return 0;
}
int32_t AudioBeamformSetParams(BeamformState*, const BeamformParams*, const float*)
{
    return answer("set beamformer");
}
int32_t AudioBeamformApply(BeamformState*, float* const* spectra, float*, int32_t, float*)
{
    return answer("beamformer", hear(spectra[0]), " ", hear(spectra[1]));
}

int32_t AudioVoiceMmhfGetSize(uint32_t* size)
{
    return take_size(size);
}
int32_t AudioVoiceMmhfInit(MmhfFloatState*, uint8_t, int32_t, int32_t, uint16_t)
{
    return 0;
}
int32_t AudioVoiceMmhfSetParams(MmhfFloatState*, const MmhfFloatParams*, uint32_t)
{
    return answer("set multi-microphone noise reducer");
}
int32_t AudioVoiceMmhfApply(MmhfFloatState*, VqeSharedFloatArea* shared, VqeFreqData* data, uint16_t mics, float*)
{
    const std::string heard =
        text(hear(data->entries, mics), ", dereverberated ", hear(shared->dereverbSpectrum),
             shared->useDereverb == 1 ? " wanted" : "", ", set ", shared->useSetB, ", mask ", shared->mask[0]);
    halve_set_a(data, mics);
    return answer("multi-microphone noise reducer", heard);
}

// ---- The fixed-point chain ----

uint32_t AudioVoiceCreate(AudioVoiceState** state, const AudioVoiceExtMem* external, uint32_t memory_bytes,
                          uint32_t min_scratch_bytes, void* memory)
{
    std::memset(memory, 0x77, memory_bytes);
    std::memset(external->blocks[0].memory, 0x77, external->blocks[0].size);
    *state = static_cast<AudioVoiceState*>(memory);
    return static_cast<uint32_t>(answer("create", min_scratch_bytes));
}
uint32_t AudioVoiceReset(const AudioVoiceSysConfig* config, AudioVoiceState*)
{
    return static_cast<uint32_t>(answer("reset", "device ", config->deviceMode, ", rates ", config->rateIndex, " ",
                                        config->inRateIndex, ", ", config->bitWidth, " bits"));
}
uint32_t AudioVoiceSetParams(AudioVoiceState*, const void*, const AudioVoiceMemBlock* scratch, uint32_t length)
{
    std::memset(scratch->memory, 0, scratch->size);
    return static_cast<uint32_t>(answer("set", length));
}
uint32_t AudioVoiceApplyUp(AudioVoiceIo* io, int16_t* out, AudioMaintainTrace* trace, AudioVoiceDynParams* dynamic,
                           AudioVoiceUpExport* exported)
{
    std::memset(io->scratch->memory, 0, io->scratch->size);
    std::memset(exported, 0, sizeof(*exported));
    trace->micStatus = fake.mic_status;
    std::copy_n(io->mic0, 160, out);
    return static_cast<uint32_t>(answer("up", hear(io->mic0, 160, 16000), " ", hear(io->mics, 160, 16000), " against ",
                                        hear(io->ref, 160, 16000), ", ", int{dynamic->byte6}));
}
uint32_t AudioVoiceApplyDown(AudioVoiceIo* io, const int16_t* in, int16_t* out, AudioMaintainTrace*,
                             AudioVoiceDynParams* dynamic)
{
    std::memset(io->scratch->memory, 0, io->scratch->size);
    std::copy_n(in, 160, out);
    return static_cast<uint32_t>(answer("down", hear(in, 160, 16000), ", ", dynamic->word8));
}
uint32_t AudioVoiceGetStatLog(const AudioVoiceState*, uint8_t*, uint32_t)
{
    return 0;
}
uint32_t AudioVoiceGetBsdEchoDet(const AudioVoiceState*, void*, uint32_t)
{
    return 0;
}

}  // extern "C"

float car_high_band_ratio(const SreCarAecCommon*, int microphone)
{
    return fake.high_band_ratios[microphone];
}
void aec_set_counts(AudioVqeAecState*, int outputs, int microphones, int references)
{
    answer("echo canceller's channels", outputs, " ", microphones, " ", references);
}
void aec_set_zero_crossing_rate(AudioVqeAecState*, float rate)
{
    answer("zero crossings", rate * 256);
}
int32_t music_detection_mode(const MusicDetectionState* state)
{
    return state->mode;
}
