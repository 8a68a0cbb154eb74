// The answers of both dereverberation modules.
#pragma once

#include <cstdint>

// Most operations number the same fault differently, so that the code alone tells which call
// refused. All values are negative, which leaves 0 for success.
enum DereverbCode : int32_t {
    // GetSize
    kDereverbNoSize = -4,
    kDereverbSizeMisaligned = -5,
    kDereverbSizeMicsOutOfRange = -6,
    // Init
    kDereverbInitNoState = -7,
    kDereverbInitStateMisaligned = -8,
    kDereverbInitMicsOutOfRange = -9,
    // Belongs to Init although its number lies behind those of Apply.
    kDereverbUnknownFftLength = -37,
    // Apply
    kDereverbNoState = -20,
    kDereverbStateMisaligned = -21,
    kDereverbNoFrame = -22,
    kDereverbFrameMisaligned = -23,
    kDereverbBandModeOutOfRange = -24,
    kDereverbUnknownSpectrumSet = -25,
    kDereverbNoWeights = -26,
    kDereverbWeightsMisaligned = -27,
    // The multichannel Apply also gives this when the count stored in the state is itself out of
    // range.
    kDereverbOtherMicCount = -28,
    kDereverbNoScratch = -29,
    kDereverbScratchMisaligned = -30,
    kDereverbNoCore = -31,
    kDereverbCoreMisaligned = -32,
    kDereverbNoSpectrum = -33,
    kDereverbSpectrumMisaligned = -34,
    // Found last of the checks on a core, after null, alignment and the ready flag.
    kDereverbGuardBroken = -35,
    kDereverbNotInitialised = -36,
    // SetParams
    kDereverbSetNoState = -40,
    kDereverbSetStateMisaligned = -41,
    kDereverbSetNoParams = -42,
    kDereverbSetParamsMisaligned = -43,
    kDereverbSetNoCore = -44,
    kDereverbSetCoreMisaligned = -45,
    kDereverbSetNotInitialised = -46,
    kDereverbDelayOutOfRange = -47,
    kDereverbOrderOutOfRange = -48,
    // GetParams
    kDereverbGetNoState = -60,
    kDereverbGetStateMisaligned = -61,
    kDereverbGetNoParams = -62,
    kDereverbGetParamsMisaligned = -63,
    kDereverbGetNoCore = -64,
    kDereverbGetCoreMisaligned = -65,
    kDereverbGetNotInitialised = -66,
    // Both
    kDereverbMicsOutOfRange = -67,
};
