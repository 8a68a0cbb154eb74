// The basic operators by name, for hosts: the library itself takes the inline forms of
// fixmath.h, which differ only by the process-wide flag that tells that a value was clamped.
#include "algo/common/alias.h"
#include "algo/common/fixed/fixed.h"
#include "algo/common/fixed/fixmath.h"

// The operators only ever raise this to 1. A caller that wants to know about one stretch of work
// clears it beforehand.
int32_t giOverflow = 0;

namespace {

// Several threads may clamp at once; all of them store the same value.
void note_overflow()
{
    // Relaxed order is enough to make the store itself atomic, but it orders no other memory: a
    // thread that sees the 1 may not conclude anything about other data.
    __atomic_store_n(&giOverflow, 1, __ATOMIC_RELAXED);
}

template <typename Result>
Result clamp_noted(int64_t exact)
{
    // The caller must pass the exact result, computed wide enough not to overflow. Comparing it
    // with its clamped form then tells whether anything was lost.
    const int64_t clamped =
        std::clamp<int64_t>(exact, std::numeric_limits<Result>::min(), std::numeric_limits<Result>::max());
    if (clamped != exact) {
        note_overflow();
    }
    return static_cast<Result>(clamped);
}

// From 15 (31) places on every value but 0 counts as clamped, even a -1 that
// would just fit.
template <typename Value>
Value shift_left_noted(Value x, int count)
{
    // 15 for int16_t and 31 for int32_t.
    constexpr int kLastPlace = std::numeric_limits<Value>::digits;
    // A count of 0 or less is a shift to the right, which cannot overflow. Zero also leaves here,
    // whatever the count, so it never raises the flag.
    if (count <= 0 || x == 0) {
        return static_cast<Value>(fix::shr32(x, -count));
    }
    if (count >= kLastPlace) {
        note_overflow();
        return x < 0 ? std::numeric_limits<Value>::min() : std::numeric_limits<Value>::max();
    }
    // At most 30 places remain here, so the product stays within 2^61 in magnitude and is exact in
    // 64 bits.
    return clamp_noted<Value>(int64_t{x} * (int64_t{1} << count));
}

int64_t shift_left64_noted(int64_t x, int count)
{
    const int64_t shifted = fix::shl64(x, count);
    // No wider type is at hand to hold the exact value, so the result is shifted back and
    // compared. For 1 by 63 places the clamped maximum shifts back to 0, which raises the flag;
    // for -1 the minimum shifts back to -1, which does not. Beyond 63 places shifting back would
    // be undefined, and any value but 0 counts as clamped.
    if (count > 0 && (count > 63 ? x != 0 : (shifted >> count) != x)) {
        note_overflow();
    }
    return shifted;
}

}  // namespace

// ---- With the flag ----

int16_t Add(int16_t a, int16_t b)
{
    return clamp_noted<int16_t>(a + b);
}
int16_t Sub(int16_t a, int16_t b)
{
    return clamp_noted<int16_t>(a - b);
}
int16_t Negate(int16_t x)
{
    return clamp_noted<int16_t>(-x);
}
int16_t Saturate(int32_t x)
{
    return clamp_noted<int16_t>(x);
}
int16_t ExtractH(int32_t x)
{
    // The shift rounds down, so -1 gives -1 and not 0.
    return static_cast<int16_t>(x >> 16);
}
int16_t ExtractL(int32_t x)
{
    // Keeps the low 16 bits without clamping: 0x8000 becomes -32768.
    return static_cast<int16_t>(x);
}
int32_t LDepositH(int16_t x)
{
    return int32_t{x} * 65536;
}
int32_t LDepositL(int16_t x)
{
    return x;
}
int32_t LAbs(int32_t x)
{
    // Widened before the negation, because the most negative value has no 32-bit counterpart.
    return clamp_noted<int32_t>(x < 0 ? -int64_t{x} : x);
}
int32_t LNegate(int32_t x)
{
    return clamp_noted<int32_t>(-int64_t{x});
}
int32_t LAdd(int32_t a, int32_t b)
{
    return clamp_noted<int32_t>(int64_t{a} + b);
}
int32_t LSub(int32_t a, int32_t b)
{
    return clamp_noted<int32_t>(int64_t{a} - b);
}
int32_t LMult(int16_t a, int16_t b)
{
    // Only -32768 · -32768 is clamped: doubled it gives 2^31, one more than fits.
    return clamp_noted<int32_t>(int64_t{2} * a * b);
}
int32_t LMsu(int32_t acc, int16_t a, int16_t b)
{
    // Clamps in two places. With acc = 0 and both factors -32768, the product is first cut to 2^31
    // − 1, so the result is −2^31 + 1 with the flag raised.
    return LSub(acc, LMult(a, b));
}
int16_t Mult(int16_t a, int16_t b)
{
    // Rounds down, where MultR rounds to nearest: for -1 · 1 this gives -1 and MultR gives 0.
    return clamp_noted<int16_t>((a * b) >> 15);
}
int16_t MultR(int16_t a, int16_t b)
{
    return clamp_noted<int16_t>((a * b + 0x4000) >> 15);
}
TALKWELL_ALIAS(CarAudioVqeVoiceMultiInt16toInt16, MultR);
int16_t VadRound(int32_t x)
{
    // Adding half of the low part first turns the cut into rounding. That sum may clamp, as for
    // 0x7FFF8000, which yields 32767 and the flag.
    return ExtractH(LAdd(x, 0x8000));
}
TALKWELL_ALIAS(CarAudioVqeVoiceRound, VadRound);
int16_t NormS(int16_t x)
{
    // Moved to the upper half, the value has the same room in 32 bits as it had in 16: 1 gives 14.
    return static_cast<int16_t>(fix::norm32(int32_t{x} * 65536));
}
int16_t NormL(int32_t x)
{
    return static_cast<int16_t>(fix::norm32(x));
}

int16_t Shl(int16_t x, int16_t count)
{
    return shift_left_noted(x, count);
}
int16_t Shr(int16_t x, int16_t count)
{
    // The count is negated as an int, so even -32768 turns into a proper 32768.
    return shift_left_noted(x, -count);
}
int32_t LShl(int32_t x, int16_t count)
{
    return shift_left_noted(x, count);
}
int32_t LShr(int32_t x, int16_t count)
{
    return shift_left_noted(x, -count);
}
int64_t AnrShl64s(int64_t x, int16_t count)
{
    return shift_left64_noted(x, count);
}
int64_t AnrShr64s(int64_t x, int16_t count)
{
    return shift_left64_noted(x, -count);
}

// ---- Without it ----

int32_t AudioVqeVoiceAbsInt32(int32_t x)
{
    return fix::abs32(x);
}
TALKWELL_ALIAS(AudioSrecarCommonLabs, AudioVqeVoiceAbsInt32);
int16_t AudioVqeVoiceAbsInt16(int16_t x)
{
    return fix::abs16(x);
}
TALKWELL_ALIAS(AudioSrecarCommonAbsS, AudioVqeVoiceAbsInt16);
int16_t AudioVqeVoiceSaturate(int32_t x)
{
    return fix::sat16(x);
}
TALKWELL_ALIAS(AudioSrecarCommonSaturate, AudioVqeVoiceSaturate);
int32_t AudioVqeVoiceShrinkInt64toInt32(int64_t x)
{
    return fix::sat32(x);
}
TALKWELL_ALIAS(AudioSrecarVoipShrinkInt64toInt32, AudioVqeVoiceShrinkInt64toInt32);
int64_t AudioVqeVoiceAddInt64(int64_t a, int64_t b)
{
    return fix::add64(a, b);
}
TALKWELL_ALIAS(CarAudioVqeVoiceAddInt64, AudioVqeVoiceAddInt64);
int32_t AudioVqeVoiceAddInt32(int32_t a, int32_t b)
{
    return fix::add32(a, b);
}
int32_t AudioVqeVoiceSubInt32(int32_t a, int32_t b)
{
    return fix::sub32(a, b);
}
int32_t AudioVqeVoiceMultiInt16toInt32(int16_t a, int16_t b)
{
    return fix::mul2_16(a, b);
}
TALKWELL_ALIAS(AudioSrecarCommonLMult, AudioVqeVoiceMultiInt16toInt32);
int16_t AudioVqeVoiceMultiInt16toInt16(int16_t a, int16_t b)
{
    return fix::mul_round_q15(a, b);
}
int16_t AudioVqeVoiceRound(int32_t x)
{
    return static_cast<int16_t>(fix::add32(x, 0x8000) >> 16);
}
int32_t AudioVqeVoiceShiftLeftInt32(int32_t x, int16_t count)
{
    return fix::shl32(x, count);
}
TALKWELL_ALIAS(AudioSrecarCommonLshl, AudioVqeVoiceShiftLeftInt32);
int32_t AudioVqeVoiceShiftRightInt32(int32_t x, int16_t count)
{
    return fix::shr32(x, count);
}
TALKWELL_ALIAS(AudioSrecarCommonLshr, AudioVqeVoiceShiftRightInt32);
int64_t AudioVqeVoiceShiftLeftInt64(int64_t x, int16_t count)
{
    return fix::shl64(x, count);
}
int64_t AudioVqeVoiceShiftRightInt64(int64_t x, int16_t count)
{
    return fix::shr64(x, count);
}
int16_t AudioVqeVoiceNorm(int32_t x)
{
    // Differs from NormL at 0: this gives 31 there, NormL gives 0.
    return static_cast<int16_t>(fix::headroom32(x));
}

// ---- Division ----

void AudioVqeVoiceDivisionUint(uint32_t n, uint32_t d, uint32_t* quotient, uint32_t* remainder)
{
    // Either pointer may be null when that part is not wanted. A divisor of 0 gives quotient 0 and
    // remainder n, so n = quotient · d + remainder still holds.
    if (quotient != nullptr) {
        *quotient = d == 0 ? 0 : n / d;
    }
    if (remainder != nullptr) {
        *remainder = d == 0 ? n : n % d;
    }
}

void AudioVqeVoiceDivisionint(int32_t n, int32_t d, int32_t* quotient, int32_t* remainder)
{
    // In 64 bits the most negative value can be divided by -1; its quotient then wraps.
    if (quotient != nullptr) {
        *quotient = d == 0 ? 0 : static_cast<int32_t>(int64_t{n} / d);
    }
    // The remainder takes the sign of n: -7 by 2 leaves -1, and 7 by -2 leaves 1.
    if (remainder != nullptr) {
        *remainder = d == 0 ? n : static_cast<int32_t>(int64_t{n} % d);
    }
}
