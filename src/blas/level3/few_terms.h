// Rank updates with up to four terms. gemm adds up so few in the same order whatever the shape of the product is. So C
// can take them in a single pass over the triangle, instead of one gemm for each block, and gets the same bits.
#pragma once

#include "blas/level3/rank_update.h"

namespace ruv::RUV_LEVEL {

// Up to this many terms gemm has a single order.
inline constexpr frozen real_terms = 3;
inline constexpr frozen complex_terms = 4;
inline constexpr frozen transposed_terms = 3;  // complex: unless the level fuses, four terms have several orders
inline constexpr frozen unsliced_terms = 1;    // complex, from ssse3 to sse42: from two on a product may go in slices
// For the two products of a complex rank-2k update: more terms lack registers, and with A transposed gemm is as fast.
inline constexpr free_limit terms_of_two = 3;
inline constexpr free_limit terms_of_two_transposed = 2;

template <bool Plain>
inline constexpr index terms_in_one_order = upper_levels&& level_up_to(processor_type::sse42) ? unsliced_terms
                                            : Plain || fused                                  ? complex_terms
                                                                                              : transposed_terms;
template <class T, bool Plain, int Products>
inline constexpr int most_terms =
    !is_complex<T>  ? real_terms
    : Products == 1 ? terms_in_one_order<Plain>
                    : at_most(Plain ? terms_of_two : terms_of_two_transposed, terms_in_one_order<Plain>);

template <int Products, class T>
RUV_INLINE bool has_few_terms(const rank_update<T>& update) {
  return update.k > 0 && update.k <= (update.plain ? most_terms<T, true, Products> : most_terms<T, false, Products>);
}

// Adds one product to C, alpha op(A) op(A)^T, where B = A; or the two of syr2k and her2k. The diagonal blocks of C, in
// which a product is finished before C takes it, have `block_size` rows: a power of two.
template <int Products, class T>
void add_few_terms(const rank_update<T>& update, index block_size, T alpha, matrix<const T> a, matrix<const T> b,
                   matrix<T> c);

}  // namespace ruv::RUV_LEVEL
