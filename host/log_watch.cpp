/*
 * Listens to the phone's log and turns the lines that tell of trouble into one clear problem and a
 * collection of warnings. While the object lives, a hook passes every log line to read(), which
 * only records; check() throws later, when the caller asks. Some lines make sense only with
 * earlier ones, so the current parameter set, the last error and a failed opening are remembered
 * from line to line. Error codes are traced back to the module that gave them by the range in
 * which they fall.
 */
#include "host/log_watch.h"

#include <cstdio>
#include <cstring>
#include <stdexcept>

#include "algo/chain_fixed/codes.h"
#include "algo/vqe/chain/chain.h"
#include "platform/host/phone_hooks.h"

namespace {

// In both tables `offset` separates the modules' codes: a float module's lie below its negated
// offset, a fixed-point module's just below its positive base.
struct Module {
    int offset;
    const char* name;
};

// A float chain answers a module's negative code less its offset.
constexpr Module kFloatModules[] = {{0, "the entry layer"},
                                    {kEchoCancellerOffset, "the echo canceller"},
                                    {kComfortNoiseOffset, "the comfort noise"},
                                    {kAgcOffset, "the AGC"},
                                    {kWienerNrOffset, "the Wiener noise reducer"},
                                    {kDownlinkWienerNrOffset, "the downlink's Wiener noise reducer"},
                                    {kEqOffset, "the equaliser"},
                                    {kDrcOffset, "the DRC"},
                                    {kDereverbOffset, "the dereverberation"},
                                    {kLimiterOffset, "the limiter"},
                                    {kMusicOffset, "the music detector"},
                                    {kBeamformerOffset, "the beamformer"},
                                    {kDpgaOffset, "the pre-gain"},
                                    {kNeuralNrOffset, "the neural noise reducer"},
                                    {kMultimicNrOffset, "the multi-microphone noise reducer"},
                                    {kDownlinkMusicOffset, "the downlink's music detector"},
                                    {kMicManagementOffset, "the microphone management"},
                                    {kNeuralResidualEchoOffset, "the neural residual-echo suppressor"}};

// The fixed-point chain answers it plus the module's base, and its own below 100.
constexpr Module kFixedModules[] = {{kVoiceAecBase, "the echo canceller"},
                                    {kVoiceAnrUpBase, "the one-microphone noise reducer"},
                                    {kVoiceAgcUpBase, "the AGC"},
                                    {kVoiceFmpBase, "the comfort noise"},
                                    {kVoiceTmnrBase, "the two-microphone noise reducer"},
                                    {kVoiceEqUpBase, "the equaliser"},
                                    {kVoiceLimiterUpBase, "the limiter"},
                                    {kVoiceWnrBase, "the wind-noise reducer"},
                                    {kVoiceMcBase, "the microphone management"},
                                    {kVoiceHfnrBase, "the hands-free noise reducer"},
                                    {kVoiceCommonBase, "the common settings"},
                                    {kVoiceSrcBase, "the rate converter"},
                                    {kVoiceDpgaBase, "the pre-gain"},
                                    {kVoiceMmhfBase, "the multi-microphone noise reducer"},
                                    {kVoiceDrcUpBase, "the DRC"},
                                    {kVoiceMmhesBase, "the headset's noise reducer"},
                                    {kVoiceAnrDnBase, "the downlink's noise reducer"},
                                    {kVoiceAgcDnBase, "the downlink's AGC"},
                                    {kVoiceEqDnBase, "the downlink's equaliser"},
                                    {kVoiceDrcDnBase, "the downlink's DRC"},
                                    {kVoiceLimiterDnBase, "the downlink's limiter"},
                                    {kVoiceAveBase, "the noise-adaptive volume"},
                                    {kVoiceBweBase, "the bandwidth extension"},
                                    {kVoiceDeesserBase, "the de-esser"},
                                    {kVoiceDdrcBase, "the multi-band compressor"},
                                    {kVoiceDnnBase, "the scene classifier"}};

// The log names only the file of weights, so this tells which stage stays off without it.
constexpr struct {
    const char* name;
    const char* weights;
} kNetworks[] = {{"the neural noise reducer", "voip_nnnr.prm"},
                 {"the music detector", "voip_md.prm"},
                 {"the neural residual-echo suppressor", "voip_aires.prm"}};

// "the AGC with -383 (its own code -33)". In an uplink frame the pre-processing hands on the microphone
// management's codes, and these fall among the downlink equaliser's, which only a set or a downlink frame has.
std::string who_answered(int code, bool in_uplink_frame = false)
{
    // Such a code carries two bases, the module's own and that of the common settings, and both
    // must come off to get back to the module's code.
    constexpr Module kMicManagementInFrame = {kVoiceCommonBase + kVoiceMcBase, "the microphone management"};
    // With an offset of 0 the code is already the module's own, and isn't given twice.
    const auto say = [code](const Module& module, int own) {
        return module.name + (" with " + std::to_string(code)) +
               (module.offset != 0 ? " (its own code " + std::to_string(own) + ")" : "");
    };
    if (code < 0) {
        // The last row with an offset below the negated code wins, so the rows must stand in
        // rising order. The first row, with 0, matches every negative code, so there is always an
        // answer. For -383 and an offset of 350 the own code is -383 + 350 = -33; -350 itself
        // would still belong to the row before.
        const Module* found = kFloatModules;
        for (const Module& module : kFloatModules) {
            found = module.offset < -code ? &module : found;
        }
        return say(*found, code + found->offset);
    }
    // Own codes from -1 to -99 are recognised: with a base of 1000, 967 is the module's -33, while
    // 1000 and 900 are not its codes.
    const auto is_from = [code](const Module& module) { return code < module.offset && code > module.offset - 100; };
    // Must come before the table, where the equaliser's row would claim the same code.
    if (in_uplink_frame && is_from(kMicManagementInFrame)) {
        return say(kMicManagementInFrame, code - kMicManagementInFrame.offset);
    }
    for (const Module& module : kFixedModules) {
        if (is_from(module)) {
            return say(module, code - module.offset);
        }
    }
    return say({0, "the fixed-point chain"}, code);
}

// Whether `text` holds `words`, followed by a number.
bool number_after(const std::string& text, const char* words, int& number)
{
    // %i also takes hexadecimal numbers with 0x in front. Without a match `number` keeps its
    // value, so read() can pass its members directly and a line that doesn't mention them changes
    // nothing. Only the first place where the words stand is tried.
    const size_t at = text.find(words);
    return at != std::string::npos && std::sscanf(text.c_str() + at + std::strlen(words), "%i", &number) == 1;
}

bool has(const std::string& text, const char* words)
{
    return text.find(words) != std::string::npos;
}

// Takes what stands between the first two single quotes, and the whole text if there are none.
std::string quoted_path(const std::string& text)
{
    const size_t first = text.find('\'') + 1;
    return phone::host_path(text.substr(first, text.find('\'', first) - first));
}

// A negative number is shown as its bits: -1 gives 0xffffffff.
std::string hex(int number)
{
    char text[16];
    std::snprintf(text, sizeof text, "0x%x", static_cast<unsigned>(number));
    return text;
}

}  // namespace

LogWatch::LogWatch()
{
    // The hook holds `this`, so the object must stay where it is until the destructor has removed
    // the hook.
    phone::set_log_hook([this](const phone::LogLine& line) {
        // Behind the name of the function and its line.
        const size_t start = line.text.find("]: ");
        // A line without the mark is read whole.
        read(line.text.substr(start == std::string::npos ? 0 : start + 3), line.level >= kPhoneLogError);
    });
}

LogWatch::~LogWatch()
{
    phone::set_log_hook(nullptr);
}

// The problem isn't cleared, so every later call throws it again.
void LogWatch::check() const
{
    if (!problem_.empty()) {
        throw std::runtime_error(problem_);
    }
}

void LogWatch::read(const std::string& text, bool is_error)
{
    // These are read from every line, even after a problem was found. The set's number has to be
    // up to date before a refusal that follows is put into words.
    number_after(text, "nv_params: nvid: ", set_);
    number_after(text, "algo sample rate: ", rate_);
    number_after(text, "algo channels[0]: ", microphones_);
    for (const auto& [name, weights] : kNetworks) {
        if (has(text, "goes on without what needs") && has(text, weights)) {
            warnings_.insert(name + (" stays off: " + quoted_path(text)) + " is missing or has another size");
        }
    }
    if (has(text, "which counts as") || has(text, "behind a missing one")) {
        warnings_.insert(text);
    }
    // The first problem stays. Later messages are often only its consequences, and would hide the
    // cause.
    if (!problem_.empty()) {
        return;
    }
    const std::string set = "parameter set " + std::to_string(set_);
    int number = 0;
    // Needs two lines in a row: the flag tells whether the line just before this one said that
    // opening failed. "parse default '" doesn't contain "parse '", so the next case stays apart
    // from this one.
    if (file_unreadable_ && has(text, "parse '")) {
        problem_ = quoted_path(text) + " is not well-formed XML";
    } else if (has(text, "parse default '")) {
        problem_ = "no parameter sets could be read from " + quoted_path(text);
    } else if (has(text, "ap algo: 0")) {
        problem_ = "no phone that uses this library is in " + phone::root() +
                   ": proc/device-tree/audio_hw_config/audio_capability/voip_ap_algo_enable must say \"true\"";
    } else if (has(text, "none device supported")) {
        problem_ = "parameter set 0 lists no device for this library";
    } else if (has(text, "processed according to SCO device") && number_after(text, "device: ", number)) {
        // Reached only if a number could be read, too; otherwise the line is tried against the
        // cases below.
        problem_ = "device " + hex(number) + " is not among those that parameter set 0 lists";
    } else if (number_after(text, "get an invalid nvid by device: ", number)) {
        problem_ = "the library knows no parameter set for device " + hex(number);
    } else if (number_after(text, "get nv parameters error for nvid: ", number)) {
        problem_ = "the phone has no parameter set " + std::to_string(number);
    } else if (number_after(text, "AudioVqeVoiceInit error: ", number) ||
               number_after(text, "AudioVqeVoiceSetParam error: ", number)) {
        // No frame is being processed here, so a code in the shared range is the downlink
        // equaliser's.
        problem_ = set + " was refused by " + who_answered(number);
    } else if (has(text, "update_nv_params_by_nvid error")) {
        // This message has no code of its own. The reason is the last error logged before it,
        // which is why last_error_ is replaced only at the end of this method.
        problem_ = set + " was refused: " + last_error_;
    } else if (number_after(text, "_process_with_dynamic_info error: ", number)) {
        // "downlink_process" doesn't contain "uplink_process", so the direction can be told from
        // the text alone.
        problem_ = "with " + set + " a frame was given up by " + who_answered(number, has(text, "uplink_process"));
    }
    // Set after the cases above, since they ask about the previous line. Any other line in between
    // sets it back to false.
    file_unreadable_ = has(text, "open file failed");
    if (is_error) {
        last_error_ = text;
    }
}
