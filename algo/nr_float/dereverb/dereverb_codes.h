// The answers of both dereverberation modules.
#pragma once

#include <cstdint>

enum DereverbCode : int32_t {
    // GetSize
    kDereverbSizeNull = -4,
    kDereverbSizeMisaligned = -5,
    kDereverbSizeMicsOutOfRange = -6,
    // Init
    kDereverbInitStateNull = -7,
    kDereverbInitStateMisaligned = -8,
    kDereverbInitMicsOutOfRange = -9,
    kDereverbUnknownFftLength = -37,
    // Apply
    kDereverbStateNull = -20,
    kDereverbStateMisaligned = -21,
    kDereverbFrameNull = -22,
    kDereverbFrameMisaligned = -23,
    kDereverbBandModeOutOfRange = -24,
    kDereverbUnknownSpectrumSet = -25,
    kDereverbWeightsNull = -26,
    kDereverbWeightsMisaligned = -27,
    kDereverbOtherMicCount = -28,
    kDereverbScratchNull = -29,
    kDereverbScratchMisaligned = -30,
    kDereverbCoreNull = -31,
    kDereverbCoreMisaligned = -32,
    kDereverbSpectrumNull = -33,
    kDereverbSpectrumMisaligned = -34,
    kDereverbGuardBroken = -35,
    kDereverbNotInitialised = -36,
    // SetParams
    kDereverbSetStateNull = -40,
    kDereverbSetStateMisaligned = -41,
    kDereverbSetParamsNull = -42,
    kDereverbSetParamsMisaligned = -43,
    kDereverbSetCoreNull = -44,
    kDereverbSetCoreMisaligned = -45,
    kDereverbSetNotInitialised = -46,
    kDereverbDelayOutOfRange = -47,
    kDereverbOrderOutOfRange = -48,
    // GetParams
    kDereverbGetStateNull = -60,
    kDereverbGetStateMisaligned = -61,
    kDereverbGetParamsNull = -62,
    kDereverbGetParamsMisaligned = -63,
    kDereverbGetCoreNull = -64,
    kDereverbGetCoreMisaligned = -65,
    kDereverbGetNotInitialised = -66,
    // Both
    kDereverbMicsOutOfRange = -67,
};
