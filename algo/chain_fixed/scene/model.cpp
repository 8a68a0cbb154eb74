/*
 * Describes the scene network as constant data: the normalisation of its input, the biases, and
 * three layers that point to their weights. zelvo_dnn_apply normalises the window with iMean and
 * sInvvar, then passes zelvo_dnn_model to zelvo_dnn_forward. What one layer puts out must have the
 * size that the next takes in: 6 filters at 7 places make the LSTM's 42 inputs, and its 20 units
 * feed the dense layer.
 */
#include "algo/chain_fixed/scene/model.h"

using namespace scene_model;

extern "C" {

// On the scale of append_features, natural logarithms in Q15: 602518 stands for about 18.39. A
// change to the features' scaling there shifts them all against these means.
constinit const std::array<int32_t, kDnnFeatures> iMean = {602518, 595922, 585767, 591476, 579849, 559389,
                                                           534843, 529180, 527738, 524016, 523698, 520949,
                                                           508307, 501436, 500593, 498083};
// 22071 is about 0.67, a deviation of about 1.48. Q15 in 16 bits ends just below 1, so a deviation
// of 1 or less has no place here.
constinit const std::array<int16_t, kDnnFeatures> sInvvar = {22071, 22870, 22399, 21600, 21319, 21764, 22077, 22068,
                                                             22280, 21997, 22224, 22191, 22118, 22511, 22575, 22791};

constinit const std::array<int16_t, kFilters> sConv2d_3_bias = {12835, 3898, 25360, 17021, 17794, -23081};
constinit const std::array<int16_t, kDnnClasses> sDense_3_bias = {-6632, -4218, -4769, -4324, -6908, -4655,
                                                                  -2697, -2707, -3770, -5568, -3968};

// The kernel is as high as the window, so it fits at one place in time. Across the features it
// fits at (16 - 3) / 2 + 1 = 7 places, the division rounded down.
constinit const AudioDnnConvLayer conv2d_3 = {.kind = kDnnConvolution,
                                              .activation = kDnnRelu,
                                              .height = kDnnWindowFrames,
                                              .width = kDnnFeatures,
                                              .channels = 1,
                                              .rowStride = 1,
                                              .columnStride = 2,
                                              .kernelHeight = kDnnWindowFrames,
                                              .kernelWidth = kKernelWidth,
                                              .filters = kFilters,
                                              .outHeight = 1,
                                              .outWidth = kPlaces,
                                              .weights = sConv2d_3_weights.data(),
                                              .bias = sConv2d_3_bias.data()};

// The weight tables have 4 * 20 = 80 rows, of 42 inputs and of 20 fed-back outputs. The units must
// fit in `cell` and `output` of AudioDnnState, which have 100 places.
constinit const AudioDnnLstmLayer lstm_3 = {.kind = kDnnLstm,
                                            .cellActivation = kDnnHalfTanh,
                                            .gateActivation = kDnnHardSigmoid,
                                            .inputs = kLstmInputs,
                                            .units = kUnits,
                                            .weights = sLstm_3_weights.data(),
                                            .recurrentWeights = sLstm_3_recurrent_weights.data(),
                                            .bias = sLstm_3_bias.data()};

constinit const AudioDnnDenseLayer dense_3 = {.kind = kDnnDense,
                                              .activation = kDnnSigmoid,
                                              .inputs = kUnits,
                                              .outputs = kDnnClasses,
                                              .weights = sDense_3_weights.data(),
                                              .bias = sDense_3_bias.data()};

// The 3 must agree with the number of layers listed.
constinit const AudioDnnModel zelvo_dnn_model = {3, {&conv2d_3, &lstm_3, &dense_3}};

}  // extern "C"
