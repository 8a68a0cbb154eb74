// The post filter's judgements before and after its work on a frame, and its start values.
#include "algo/aec_float/state.h"

using namespace aec_float;

namespace {

constexpr float kFarSilenceDb = 35.0f;  // below it the near end can be measured
constexpr float kFarAudibleDb = 10.0f;  // below it there is no echo to learn from

constexpr int32_t kEchoHoldFrames = 500;

constexpr float kOutputMemory = 0.7f;
constexpr float kShutMeanGain = 0.1f;
constexpr float kOpenMeanGain = 0.2f;
constexpr float kInaudibleDb = 0.0f;
constexpr float kAudibleDb = 20.0f;
constexpr int kSuppressedFrames = 6;
constexpr float kBelowNearTalkerDb = 8.0f;
constexpr int kKnownNearTalkerFrames = 21;

// A steady path or no loud echo lets the residual die quickly; a wavering path or a
// ringing room keeps it long. Either finding holds for minutes.
void choose_residual_memory(Verdicts& v, EchoPath path, Reverberation room)
{
    // The order of the three tests decides, since later ones overrule earlier ones. A steady path
    // with recent echo first gets the linear hold and then loses it again, but it has still ended
    // the other hold.
    if (path == kPathSteady || v.echoState == kNoRecentEcho) {
        v.gainHoldLinear = kRoomHoldFrames;
        v.gainHoldNear = 0;
    }
    // A very reverberant room starts the hold only when it stands at 0, whereas a wavering path
    // sets it to its full length each time.
    if (path == kPathFluctuates || (room == kVeryReverberant && v.gainHoldNear == 0)) {
        v.gainHoldLinear = 0;
        v.gainHoldNear = kRoomHoldFrames;
    }
    if (room == kReverberant || v.echoState == kRecentEcho) {
        v.gainHoldLinear = 0;
    }
    v.resGainFactor = next_room_memory(v.resGainFactor, v.gainHoldLinear, v.gainHoldNear);
}

bool is_the_near_talker(const AudioVqeAecState& state, float out_db)
{
    const Features& f = state.features;
    const float noise_db = level_db(state, f.noiseMcra.noisePsd, state.freqDict.bin250, state.freqDict.bin3600);
    // With a near speech level of 60 dB, the output must be above 52 dB, and the noise must lie
    // below both the output and the 60 dB. Before 21 frames of near speech, the level isn't relied
    // upon.
    return f.nearSpeechCount >= kKnownNearTalkerFrames && out_db > f.nearSpeechLevel - kBelowNearTalkerDb &&
           noise_db < f.nearSpeechLevel && noise_db < out_db;
}

void judge_output(AudioVqeAecState& state, float out_db)
{
    Verdicts& v = state.verdicts;
    // Both the gain and the smoothed output must be low, and one frame that fails sets the run
    // back to 0. Suppression is thus declared from the sixth such frame on, unless the near talker
    // is recognised first.
    if (state.gains.meanGain < kShutMeanGain && level_db(state, v.outPowSmooth) < kInaudibleDb) {
        count_up(v.lowOutRun);
    } else {
        v.lowOutRun = 0;
    }
    if (is_the_near_talker(state, out_db)) {
        v.afterState = kOutputIsNearTalk;
    } else {
        v.afterState = v.lowOutRun >= kSuppressedFrames ? kOutputSuppressed : kOutputUnclear;
    }
}

}  // namespace

void aec_float::start_post_filter(AudioVqeAecState& state)
{
    state.firstNlpFrame = 1;

    Features& f = state.features;
    f.farSilenceThr = f.farNoiseLevel = kFarSilenceDb;
    f.farActiveThr = kFarAudibleDb;
    start_detectors(f.farVadState, f.nearVadState);

    // The minimum starts at the top of the range so that the first recorded coherence replaces it.
    state.scene.traceMin = 1.0f;
    state.verdicts.echoState = kNoRecentEcho;
    // judge_plausibility compares the factor with this very constant, so its correction is
    // possible from the start.
    state.verdicts.resGainFactor = kUsualRoomMemory;

    Gains& g = state.gains;
    g.ddAlpha = kDecisionMemory;
    g.ddMinSnr = kLeastDecidedSnr;
    g.gainFloor = kLeastWienerGain;
    g.cepLen = kFirstPitchQuefrency;
    g.cepThrA = g.cepThreshold = kPitchPeak;
}

void AecEchoJud(AudioVqeAecState* state, int16_t echo_dominates)
{
    Verdicts& v = state->verdicts;
    // An echo frame sets 500 and each later frame takes one off first, so the state changes on the
    // 500th frame in a row without loud echo.
    count_down(v.echoHoldFrames);
    if (echo_dominates != 0 && state->features.farSmoothDb > v.echoThr) {
        v.echoHoldFrames = kEchoHoldFrames;
        v.echoState = kRecentEcho;
    } else if (v.echoHoldFrames == 0) {
        v.echoState = kNoRecentEcho;
    }
}

void AecSrAutoBefor(AudioVqeAecState* state, const float* mic, const float* far_end, const float* second_far_end,
                    const float* a_priori, const float* out, const float* echo)
{
    const Talk& talk = state->talk;
    Verdicts& v = state->verdicts;
    // The calls build on each other: AecStd sets the talk flags that the next ones are given,
    // AecReverbSr sets the room state that the path verdict consults, and the residual memory
    // needs path, room and echo state together.
    AecCoefficient(state, mic, far_end, second_far_end, a_priori, out, echo);
    AecStd(state);
    AecReverbSr(state, levels_say_echo(talk));
    AecSrAutosS(state, anything_says_echo(talk));
    AecEchoJud(state, anything_says_echo(talk));
    choose_residual_memory(v, state->scene.scene, state->reverb.reverbState);
    v.dtMain = levels_say_echo(talk);
    // The trend is enough by itself, whereas coherence and level have to agree.
    v.dtStrict = talk.dtTrendState == kTowardsEcho || (talk.dtCohFlag == 1 && talk.dtLevelFlag == 1);
    // From here on prevCohMax is this frame's value. Whatever compares with the previous frame
    // must run above this line.
    state->previous.prevCohMax = state->features.cohXdMax;
}

void AecSrAutoAfter(AudioVqeAecState* state, const float* out)
{
    const Features& f = state->features;
    Verdicts& v = state->verdicts;
    PerBin power;
    AudioVqeAecPowerFloat(out, power.data(), state->binCount);
    const float mean_power = band_mean(power.data(), state->freqDict.bin250, state->freqDict.bin3600);
    const float out_db = level_db(*state, mean_power);
    // The smoothed power must include this frame before judge_output reads it.
    v.outPowSmooth = blended(v.outPowSmooth, mean_power, kOutputMemory);

    judge_output(*state, out_db);
    // Two cases teach the near talk margins: an output above 20 dB, or an open gain with an output
    // below 0 dB. Levels in between teach nothing here.
    const bool let_through = (state->gains.meanGain > kOpenMeanGain && out_db < kInaudibleDb) || out_db > kAudibleDb;
    AecSrlTrack(state, v.afterState == kOutputSuppressed, let_through, f.farToOutDb, f.echoToOutDb);

    // The whole record is replaced, and members not named would be set to their defaults. It comes
    // last, so that until then all but prevCohMax still describe the frame before.
    state->previous = {.prevCohMax = f.cohXdMax,
                       .prevCohMin = f.cohXdMin,
                       .prevFarToOutDb = f.farToOutDb,
                       .prevEchoToOutDb = f.echoToOutDb,
                       .prevOutDbLow = f.outDbLow,
                       .prevNearDb = f.nearDb,
                       .prevPitchLag = f.pitchLag};
}
