// What the entry layer and the float chains answer. A code below -200 is a module's
// own, less its ModuleOffset (chain/chain.h); a positive one is the fixed-point chain's.
#pragma once

#include <cstdint>

enum VqeCode : int32_t {
    // Arguments of the size, Init and SetParam calls
    kVqeNullSize = -1,
    kVqeMisaligned = -2,  // the size record or the handle
    kVqeNullHandleOrContext = -4,
    kVqeInitNullParams = -5,
    kVqeInitMisalignedParams = -6,
    kVqeNullScratch = -7,
    kVqeScratchTooSmall = -8,
    kVqeNullInstance = -9,
    kVqeNullParams = -10,
    kVqeMisalignedParams = -11,
    kVqeNotInitialised = -12,
    kVqeGuardBroken = -13,
    kVqeNullBinParams = -19,
    kVqeHandleTooSmall = -37,
    kVqeNullVersion = -105,
    kVqeUnknownMusicMode = -882,

    // The way to the fixed-point chain
    kVqeConvertersDamaged = -110,

    // The uplink's part of a blob's header
    kVqeBadMicInputs = -22,
    kVqeBadMicsUsed = -23,
    kVqeBadRefInputs = -24,
    kVqeBadRefsUsed = -25,
    kVqeBadAecChannels = -26,
    kVqeBadOutputs = -27,
    kVqeBadScene = -28,
    kVqeBadRate = -29,
    kVqeBadMicMapSwitch = -30,
    kVqeBadRefMapSwitch = -31,
    kVqeBadMicMap = -32,
    kVqeBadRefMap = -33,
    kVqeFrameAndFftDiffer = -34,
    kVqeLayoutUnfitForCar = -35,
    kVqeAecWithoutReference = -44,
    kVqeAecWithoutChannel = -45,
    kVqeNoiseReducerWantsMoreMics = -46,  // than its direction has; in the downlink, too
    kVqeTwoNoiseReducers = -58,

    // An uplink frame
    kVqeUpApplyNullInstance = -47,
    kVqeUpApplyNotInitialised = -48,
    kVqeUpApplyGuardBroken = -49,
    kVqeNullIo = -50,
    kVqeUpApplyMisalignedIo = -51,
    kVqeUpApplyNullInput = -52,
    kVqeUpApplyMisalignedInput = -53,
    kVqeUpApplyNullOutput = -54,
    kVqeUpApplyMisalignedOutput = -55,
    kVqeUpApplyScratchTooSmall = -56,
    kVqeUpApplyNullScratch = -57,

    // The downlink's set-up
    kVqeDownNullSize = -63,
    kVqeDownNullHandle = -65,
    kVqeDownInitNullParams = -69,
    kVqeDownInitMisalignedParams = -70,
    kVqeDownNullScratch = -71,
    kVqeDownScratchTooSmall = -72,
    kVqeDownNullInstance = -73,
    kVqeDownNullParams = -74,
    kVqeDownMisalignedParams = -75,
    kVqeDownNotInitialised = -76,
    kVqeDownGuardBroken = -77,
    kVqeDownBadRateOrFrame = -83,
    kVqeDownBadFftOrOtherRate = -84,  // the FFT size, or a rate that isn't the uplink's

    // A downlink frame
    kVqeDownApplyNullInstance = -90,
    kVqeDownApplyNotInitialised = -92,
    kVqeDownApplyGuardBroken = -93,
    kVqeDownApplyNullIo = -94,
    kVqeDownApplyMisalignedIo = -95,
    kVqeDownApplyNullInput = -98,
    kVqeDownApplyMisalignedInput = -99,
    kVqeDownApplyNullOutput = -100,
    kVqeDownApplyMisalignedOutput = -101,
    kVqeDownApplyScratchTooSmall = -102,
    kVqeDownApplyNullScratch = -103,
};
