// Carries out what the microphone management has decided, by moving this frame's samples and
// spectra between the slots. The slots' histories stay, so each verdict is carried out anew
// in every frame. Only slots below `micNum` are ever touched: the others hold nothing.
#pragma once

#include "algo/fixed_frame/common_state.h"

struct AudioMcState;
struct AudioVoiceState;

void AudioCommonSwapMicData(AudioCommonState& common, int a, int b);

// The two switches: to the microphone that hears the talker better, and away from one that
// hears too much echo.
void AudioCommonMicReplace(AudioCommonState& common, const AudioMcState& mc);

// Marks the unusable slots (the caller has cleared the marks), adds the level tests' own findings, and puts the second
// microphone in the place of an unusable main one. What a level test has found stands until the object is created anew
// or a frame of the same device runs without that test.
void AudioCommonMicFaultProc(const AudioVoiceState& state, AudioCommonState& common, AudioMcState& mc);

// Hands-free: the second microphone takes over or hands back, with its level matched and a short cross-fade.
void follow_main_mic_change(AudioCommonState& common);

void report_mic_verdicts(const AudioVoiceState& state, AudioMaintainTrace& trace);
