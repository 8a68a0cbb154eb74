/*
 * Copies the leading bytes of the parameters into a ParamBlob.
 */
#include "algo/vqe/param_blob.h"

#include <cstring>

#include "algo/vqe/chain.h"

ParamBlob read_param_blob(const VqeVoiceParams* params)
{
    ParamBlob blob;
    std::memcpy(&blob, params, sizeof(blob));
    return blob;
}
