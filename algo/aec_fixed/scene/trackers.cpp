// What follows a signal slowly: the activity detector, the floors and usual levels of both
// ends, and the noise in each bin.
#include "algo/aec_fixed/state.h"

using namespace aec_fixed;

namespace {

// ---- Activity: shares of the way to the new level, for each frame ----
constexpr int kStartFrames = 50;
// For the first 50 frames the floor covers half of its gap in each frame, so that it settles
// before the slow rise takes over.
constexpr int16_t kStartRiseQ15 = q15(0.5);
constexpr int16_t kFloorRiseQ15 = 16;     // 0.0005
constexpr int16_t kFloorFallQ15 = 29490;  // 0.9
constexpr int16_t kPeakRiseQ15 = 22937;   // 0.7
constexpr int16_t kPeakFallQ15 = q15(0.5);
constexpr int16_t kFloorPlayDbQ8 = db_q8(1);
constexpr int16_t kPeakPlayDbQ8 = db_q8(4);
// Activity without a break is more likely a new noise: the floor's rise doubles every 640 ms.
constexpr int kLongRunFrames = 128;
constexpr int kDoublingFrames = 64;
// A shift of 32767 by 11 less runCount / 64, but by at least 6. A run of 129 gives 11 - 2 = 9 and
// a share of 63; from 320 on it stays at 511, about 1/64 of the gap.
constexpr int kSlowestRiseBits = 11;  // the share is 2^-bits
constexpr int kFastestRiseBits = 6;

// ---- Slow levels ----
constexpr int kSureRunFrames = 10;
constexpr int16_t kSpeechJumpDbQ8 = db_q8(15);
constexpr int16_t kFloorJumpDbQ8 = db_q8(5);
constexpr Keep kNearSpeechKeep = {q31(0.9), q31(0.995)};
constexpr Keep kFarSpeechKeep = {q31(0.9), q31(0.98)};
constexpr Keep kFarFloorKeep = {q31(0.98), q31(0.9)};
constexpr Keep kNearFloorKeep = {q31(0.99), q31(0.9)};

// ---- Noise ----
constexpr int16_t kNoiseStartFrames = 25;
constexpr int16_t kLastLowBin = 32;  // 1 kHz
constexpr int16_t kLastMidBin = 96;  // 3 kHz

struct NoiseMode {
    int32_t alphaS, gamma, beta, alphaP, alphaD, alphaSpare;
    int16_t deltaLow, deltaMid, deltaHigh;
};
constexpr NoiseMode kNoiseModes[] = {
    // 0.819, 0.990, 0.696, 0.670, 0.961, 0.987; 1, 1.5, 2
    {0x68cc2b58, 0x7eb9f3f5, 0x5926a8cd, 0x55cd0c1a, 0x7afb25fa, 0x7e4dfe3f, 4096, 6144, 8192},
    // 0.607, 0.980, 0.594, 0.135, 0.951, 0.987; 1.1, 1.2, 1.5
    {0x4da2cbf2, 0x7d77266f, 0x4c07dfca, 0x1152aaa4, 0x79c1e2c3, 0x7e4dfe3f, 4506, 4915, 6144},
    // 0.700, 0.998, 0.799, 0.189, 0.951, 0.990; 2, 2, 5
    {0x598edea5, 0x7fbe878d, 0x664c28d0, 0x182d1365, 0x79c1e2c3, 0x7eb9f3f5, 8192, 8192, 20480},
};

// Levels are in 1/256 dB. At kFloorRiseQ15 a gap of 8 dB is 2048 and moves the floor by 2048 * 16
// / 32768 = 1 unit; a gap under 4 dB comes to less than half a unit.
void move_by_share(int16_t& tracker, int16_t level_db, int16_t share_q15)
{
    tracker = add16(tracker, mul_round_q15(sub16(level_db, tracker), share_q15));
}

void follow_speech(int16_t& speech_db, int16_t level_db, Keep keep)
{
    if (level_db - speech_db > kSpeechJumpDbQ8) {
        speech_db = level_db;
    } else {
        follow(speech_db, level_db, keep);
    }
}

void follow_near_floors(AecStatistics& s, int16_t near_db)
{
    // Zero stands for a floor not yet set, which the first level seeds.
    if (s.nearFloorDb == 0) {
        s.nearFloorDb = near_db;
    }
    follow(s.nearFloorDb, near_db, kNearFloorKeep);
    if (s.errLowFloorDb - s.errLowDb > kFloorJumpDbQ8) {
        s.errLowFloorDb = s.errLowDb;
    } else {
        follow(s.errLowFloorDb, s.errLowDb, kNearFloorKeep);
    }
}

// Takes the place of the minimum search until mcraStartCount reaches 0. The power is halved in the
// caller's own buffer, so later readers in these frames see half. smoothPow must be fed before
// that, as it carries on at full scale.
void start_noise(AecMcraRecord& r, int64_t* power, int bins)
{
    --r.mcraStartCount;
    AecSmooth2(power, r.smoothPow, r.alphaS, bins);
    const int32_t keep_q31 = divide_q(1, r.mcraWin, 31);
    for (int k = 0; k < bins; ++k) {
        power[k] >>= 1;
        r.minPow[k] = r.noisePow[k] = blended(r.noisePow[k], power[k], keep_q31);
    }
}

}  // namespace

int16_t AecVadGetAlfa(const AudioAecState* state, const AecVadRecord* record)
{
    if (state->frameCount <= kStartFrames) {
        return kStartRiseQ15;
    }
    if (record->runCount <= kLongRunFrames) {
        return kFloorRiseQ15;
    }
    return shr16(kMax16, std::max(kSlowestRiseBits - record->runCount / kDoublingFrames, kFastestRiseBits));
}

// The 1 dB and 4 dB of play hold back only a rising floor and a falling peak; in the other
// direction each follows the level at once and by a large share.
void AecVadGetFrmDb(AecVadRecord* record, int16_t level_db, int16_t floor_rise_q15, int16_t peak_fall_q15)
{
    if (level_db - record->floorDb > kFloorPlayDbQ8) {
        move_by_share(record->floorDb, level_db, floor_rise_q15);
    } else if (level_db < record->floorDb) {
        move_by_share(record->floorDb, level_db, kFloorFallQ15);
    }
    if (level_db > record->peakDb) {
        move_by_share(record->peakDb, level_db, kPeakRiseQ15);
    } else if (record->peakDb - level_db > kPeakPlayDbQ8) {
        move_by_share(record->peakDb, level_db, peak_fall_q15);
    }
}

// The rise share comes from the run up to the frame before, but the verdict uses the floor and
// peak already moved by this level. One inactive frame sets the run to 0 and so ends the floor's
// faster rise.
int16_t AecVad2(const AudioAecState* state, AecVadRecord* record, int16_t level_db)
{
    AecVadGetFrmDb(record, level_db, AecVadGetAlfa(state, record), kPeakFallQ15);
    const bool active = record->peakDb - record->floorDb > record->spreadMinDb * db_q8(1) &&
                        level_db - record->floorDb > record->aboveFloorMinDb * db_q8(1);
    record->runCount = active ? add16(record->runCount, 1) : int16_t{0};
    return active;
}

void AecCoefFarVad(AudioAecState* state)
{
    AecStatistics& s = state->stats;
    state->farActiveOut = s.farActive =
        s.farVad == 1 && s.farDetector.runCount > kSureRunFrames && far_end_is_loud(*state);
}

// Echo would raise the near level, so it is learnt only while the far end is below its active
// level. near_level_is_known waits for 21 such frames.
void AecCoefUpDataDbsm(AudioAecState* state)
{
    AecStatistics& s = state->stats;
    if (s.farDb < s.farActiveDb && s.nearVad == 1) {
        count_up(s.nearLevelCount, kMax16);
        follow_speech(s.nearSpeechDb, state->nearDb, kNearSpeechKeep);
    }
}

void AecCoefUpdataXbMin(AudioAecState* state)
{
    AecStatistics& s = state->stats;
    if (s.farDb < s.farQuietDb) {
        follow(s.farFloorDb, s.farDb, kFarFloorKeep);
    }
}

void AecCoefDbMin(AudioAecState* state)
{
    AecStatistics& s = state->stats;
    if (s.farDb < s.farQuietDb && s.nearVad == 0 && state->frameCount >= 2 && s.errOverNoise == 0) {
        follow_near_floors(s, state->nearDb);
    }
    // Uses the verdict of AecCoefFarVad, which has to run first to make it this frame's.
    if (s.farActive == 1) {
        follow_speech(s.farSpeechDb, s.farDb, kFarSpeechKeep);
    }
}

void AecMcra2Estimator(const AudioAecState*, AecMcraRecord* record, int16_t mode)
{
    AecMcraRecord& r = *record;
    if (mode < 0 || mode >= std::ssize(kNoiseModes)) {
        // With deltas of 0 any bin with power counts as speech once the start is over, so presence
        // climbs and the noise estimate all but stands still.
        r.mcraStartCount = r.mcraWin;
        r.deltaLow = r.deltaMid = r.deltaHigh = 0;
        return;
    }
    const NoiseMode& m = kNoiseModes[mode];
    // The values follow the field order of AecMcraRecord. The last four are pointers, carried over
    // without clearing the arrays behind them.
    r = {kNoiseStartFrames, kNoiseStartFrames, m.alphaS,    m.gamma,     m.beta,     m.alphaP,
         m.alphaD,          m.alphaSpare,      kLastLowBin, kLastMidBin, m.deltaLow, m.deltaMid,
         m.deltaHigh,       r.presence,        r.smoothPow, r.minPow,    r.noisePow};
}

void AecGetNoiseEstimate(const AudioAecState* state, AecMcraRecord* record, int64_t* power)
{
    const int bins = state->binCount;
    if (record->mcraStartCount > 0) {
        start_noise(*record, power, bins);
        return;
    }
    const AecMcraRecord r = *record;
    // (1 - gamma) / (1 - beta), in mode 0 about 0.010 / 0.304 = 0.033. A beta of 1 would divide by
    // zero.
    const int32_t climb_q31 = r.beta == kMax32 ? r.beta : divide_q(kMax32 - r.gamma, kMax32 - r.beta, 31);
    for (int k = 0; k < bins; ++k) {
        const int64_t before = r.smoothPow[k];
        const int64_t now = r.smoothPow[k] = blended(before, power[k], r.alphaS);
        // For a steady power P the second term comes to (1 - gamma) * P, so in mode 0 the minimum
        // closes about 1% of its gap to P in each frame. A lower power replaces it at once.
        const int64_t risen =
            add64(share_of(r.minPow[k], r.gamma), share_of(now - share_of(before, r.beta), climb_q31));
        r.minPow[k] = r.minPow[k] < now ? risen : now;

        const int16_t delta_q12 = k <= r.edgeLow ? r.deltaLow : k <= r.edgeHigh ? r.deltaMid : r.deltaHigh;
        // Compares now / minPow with delta without dividing: 4096 is 1, so a delta of 8192 asks
        // for twice the minimum.
        const bool speech = Wide{now} * 4096 > Wide{r.minPow[k]} * delta_q12;
        r.presence[k] = smoothed(r.presence[k], speech ? kMax16 : int16_t{0}, r.alphaP);
        // Full presence keeps the old noise, none leaves alphaD. In mode 0 a presence of one half
        // gives 0.961 + 0.039 / 2, about 0.98.
        const int32_t keep_q31 = add32(r.alphaD, scale_q15(kMax32 - r.alphaD, r.presence[k]));
        r.noisePow[k] = blended(r.noisePow[k], power[k], keep_q31);
    }
}
