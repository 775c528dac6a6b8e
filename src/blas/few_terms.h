// Rank updates with few terms. A product of matrices takes them in the same order in every element, whatever its shape
// is: so the elements of C may take them in a single pass over the triangle, and get the same bits.
#pragma once

#include "blas/rank_update.h"

namespace ruv::RUV_LEVEL {

// So many terms have the same order in all sums of gemm.
inline constexpr frozen real_terms = 3;
inline constexpr frozen complex_terms = 4;
inline constexpr frozen transposed_terms = 3;  // complex: unless the level fuses the fourth has its place in groups
inline constexpr frozen unsliced_terms = 1;    // complex, from ssse3 to sse42: more may go in slices, part by part
// Two complex products would find too few registers for more; with A transposed gemm is as fast with a third term.
inline constexpr free_limit terms_of_two = 3;
inline constexpr free_limit terms_of_two_transposed = 2;

template <bool Plain>
inline constexpr index terms_in_one_order = level_from(processor_type::ssse3) && level_up_to(processor_type::sse42)
                                                ? unsliced_terms
                                            : Plain || fused ? complex_terms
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

// C += alpha op(A) op(A)^T, with B = A, or both products of syr2k and her2k. `order` is that of the diagonal blocks, a
// power of two: there a product is finished before C takes it.
template <int Products, class T>
void add_few_terms(const rank_update<T>& update, index order, T alpha, matrix<const T> a, matrix<const T> b,
                   matrix<T> c);

}  // namespace ruv::RUV_LEVEL
