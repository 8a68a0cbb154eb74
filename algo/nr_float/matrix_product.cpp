/*
 * Adds the dot product of each row of x with each row of weights to the output, in blocks of
 * eight, two and one rows of weights, each pass going on where the last one stopped.
 */
#include "algo/nr_float/matrix_product.h"

#include <cmath>
#include <cstddef>

#include "algo/common/float/lanes.h"

namespace {

// Several sums at once hide how long one addition takes. Returns how many outputs are done.
template <int kTogether>
int add_products(const float* x, const float* weights, int first, int outputs, ptrdiff_t length, float* out)
{
    // A length of 10 gives 8 here; the last two elements go through the scalar loop.
    const ptrdiff_t in_lanes = length & ~3;
    for (; first + kTogether <= outputs; first += kTogether) {
        const float* const rows = weights + first * length;
        FloatX4 sums[kTogether] = {};
        for (ptrdiff_t k = 0; k < in_lanes; k += 4) {
            const FloatX4 in = load4(x + k);
            for (int j = 0; j < kTogether; ++j) {
                sums[j] = fma4(in, load4(rows + j * length + k), sums[j]);
            }
        }
        float totals[kTogether];
        for (int j = 0; j < kTogether; ++j) {
            // The old output joins between the lanes and the leftover elements; another order of
            // adding could change the last digits.
            totals[j] = out[first + j] + sum_lanes(sums[j]);
        }
        for (ptrdiff_t k = in_lanes; k < length; ++k) {
            for (int j = 0; j < kTogether; ++j) {
                totals[j] = std::fma(x[k], rows[j * length + k], totals[j]);
            }
        }
        for (int j = 0; j < kTogether; ++j) {
            out[first + j] = totals[j];
        }
    }
    return first;
}

}  // namespace

void add_matrix_product(const float* x, int rows, const float* weights, int outputs, int length, float* out)
{
    for (int row = 0; row < rows; ++row, x += length, out += outputs) {
        // Of 19 outputs, this does 0 to 15, the next 16 and 17, and the last 18.
        int done = add_products<8>(x, weights, 0, outputs, length, out);
        done = add_products<2>(x, weights, done, outputs, length, out);
        add_products<1>(x, weights, done, outputs, length, out);
    }
}
