// The example phone's parameter sets, written on the modules' own records. The
// build turns them into voip_default.xml; tests and benchmarks play them as they are.
//
// A set is a short function that starts from a base and says what differs, and why.
#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <vector>

#include "algo/chain_fixed/param_blob.h"
#include "algo/vqe/chain/param_blob.h"

namespace example_phone {

// rate: 16000 or 48000 Hz.

// The float chains (float_sets.cpp).
ParamBlob headset(int32_t rate);
ParamBlob loudspeaker(int32_t rate);
ParamBlob loudspeaker_with_faulty_microphone(int32_t rate);
ParamBlob loudspeaker_raw(int32_t rate);
ParamBlob car_kit(int32_t rate);

// The fixed-point chain (handset_sets.cpp).
AudioVoiceParams handset(int32_t rate);
AudioVoiceParams handset_with_faulty_microphone(int32_t rate);

struct ParameterSet {
    int32_t id;
    std::string name;
    VqeVoiceParams params;
};

// Every set of the phone under the id by which the library looks for it.
std::vector<ParameterSet> all_sets();

// The text of voip_default.xml.
std::string parameter_file(const std::vector<ParameterSet>& sets);

// A record as the bytes of a set, with zeros behind it.
template <typename Record>
VqeVoiceParams as_params(const Record& record)
{
    static_assert(sizeof(Record) <= sizeof(VqeVoiceParams));
    VqeVoiceParams params{};
    std::memcpy(&params, &record, sizeof(record));
    return params;
}

}  // namespace example_phone
