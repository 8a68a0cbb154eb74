// The scene classifier's network:
//
//   10 frames of 16 features -> convolution: 6 filters of 10 x 3, at every second feature -> 42
//                            -> LSTM -> 20 -> dense, sigmoid -> 11 scores
#pragma once

#include <array>

#include "algo/chain_fixed/scene/dnn.h"
#include "algo/chain_fixed/scene/scene_classifier.h"

namespace scene_model {

constexpr int kFilters = 6;
constexpr int kKernelWidth = 3;
constexpr int kPlaces = 7;
constexpr int kLstmInputs = kFilters * kPlaces;
constexpr int kUnits = 20;
constexpr int kGateRows = 4 * kUnits;

}  // namespace scene_model

extern "C" {

// ---- model.cpp ----

extern TALKWELL_API const AudioDnnModel zelvo_dnn_model;
extern TALKWELL_API const AudioDnnConvLayer conv2d_3;
extern TALKWELL_API const AudioDnnLstmLayer lstm_3;
extern TALKWELL_API const AudioDnnDenseLayer dense_3;
extern TALKWELL_API const std::array<int16_t, scene_model::kFilters> sConv2d_3_bias;
extern TALKWELL_API const std::array<int16_t, kDnnClasses> sDense_3_bias;
// Of the features in training, Q15: their means, and one over their deviations.
extern TALKWELL_API const std::array<int32_t, kDnnFeatures> iMean;
extern TALKWELL_API const std::array<int16_t, kDnnFeatures> sInvvar;

// ---- stand_in_weights.cpp; dnn.h has the orders and formats ----

extern TALKWELL_API const std::array<int16_t, scene_model::kFilters * kDnnWindowFrames * scene_model::kKernelWidth>
    sConv2d_3_weights;
extern TALKWELL_API const std::array<int16_t, scene_model::kGateRows * scene_model::kLstmInputs> sLstm_3_weights;
extern TALKWELL_API const std::array<int16_t, scene_model::kGateRows * scene_model::kUnits> sLstm_3_recurrent_weights;
extern TALKWELL_API const std::array<int16_t, scene_model::kGateRows> sLstm_3_bias;
extern TALKWELL_API const std::array<int16_t, kDnnClasses * scene_model::kUnits> sDense_3_weights;

}  // extern "C"
