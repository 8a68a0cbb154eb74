// What the AudioVoice functions answer. Their own codes lie below 100. A module's
// negative code comes back added to its base: 197 is the echo canceller's -3.
#pragma once

#include <cstdint>

enum AudioVoiceCode : uint32_t {
    kVoiceOk = 0,

    // Arguments
    kVoiceNullState = 1,
    kVoiceNullMemory = 2,
    kVoiceNullParams = 5,
    kVoiceNullFarEnd = 9,  // the uplink's reference, the downlink's input
    kVoiceNullMainMic = 10,
    kVoiceNullFurtherMics = 11,
    kVoiceNullUplinkOutput = 12,
    kVoiceNullDownlinkOutput = 13,
    kVoiceScratchTooSmall = 15,
    kVoiceBadParamLength = 22,
    kVoiceNullConfig = 24,
    kVoiceNullScratch = 25,
    kVoiceNullLog = 41,
    kVoiceLogTooSmall = 42,
    kVoiceNullDynamicParams = 45,
    kVoiceMemoryTooSmall = 46,
    kVoiceNullTable = 55,
    kVoiceMisalignedState = 57,
    kVoiceNullMessage = 71,
    kVoiceNullIo = 72,

    // A configuration: out of range, or for a soft update not the running one
    kVoiceBadRate = 8,
    kVoiceBadDeviceMode = 19,
    kVoiceBadBitWidth = 44,
    kVoiceBadSecondMic = 47,
    kVoiceOtherReservedWord = 49,  // and 50
    kVoiceBadStereo = 54,

    // Parameters
    kVoiceModulesExcludeEachOther = 27,
    kVoiceBadCompensation = 56,
    kVoiceNullBackupList = 58,
    kVoiceNullBackupVolume = 59,        // to 61
    kVoiceNullBackupCompensation = 62,  // to 69
    kVoiceBadBackupLength = 70,

    // The object's life
    kVoiceNotCreated = 6,
    kVoiceNotReady = 7,  // for parameters: no reset yet; for frames: no parameters in force
    kVoiceNotRunning = 48,

    // A damaged object
    kVoiceNoAec = 28,
    kVoiceNoAnr = 29,
    kVoiceNoTmnr = 30,
    kVoiceNoFmp = 31,
    kVoiceNoAgc = 32,
    kVoiceNoEq = 33,
    kVoiceNoDrc = 34,
    kVoiceModuleTableChanged = 36,
    kVoiceGuardBroken = 37,
    kVoiceNoHfnr = 43,
};

enum AudioVoiceModuleBase : int32_t {
    kVoiceAecBase = 200,
    kVoiceAnrUpBase = 300,
    kVoiceAgcUpBase = 400,
    kVoiceFmpBase = 500,
    kVoiceTmnrBase = 600,
    kVoiceEqUpBase = 700,
    kVoiceLimiterUpBase = 800,
    kVoiceWnrBase = 900,
    kVoiceMcBase = 1000,  // in an uplink frame kVoiceCommonBase comes on top: 2193 is -7 there, and the downlink
                          // equaliser's -7 in a set
    kVoiceHfnrBase = 1100,
    kVoiceCommonBase = 1200,  // the shared record, calibration and pre-processing
    kVoiceSrcBase = 1300,
    kVoiceDpgaBase = 1400,
    kVoiceMmhfBase = 1500,
    kVoiceDrcUpBase = 1600,
    kVoiceMmhesBase = 1700,
    kVoiceAnrDnBase = 2000,
    kVoiceAgcDnBase = 2100,
    kVoiceEqDnBase = 2200,
    kVoiceDrcDnBase = 2300,
    kVoiceLimiterDnBase = 2400,
    kVoiceAveBase = 2500,
    kVoiceBweBase = 2600,
    kVoiceDeesserBase = 2700,
    kVoiceDdrcBase = 2800,
    kVoiceDnnBase = 2900,
};

constexpr uint32_t voice_code(AudioVoiceModuleBase base, int32_t module_code)
{
    return module_code == 0 ? 0 : static_cast<uint32_t>(base + module_code);
}
