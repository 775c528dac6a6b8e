// Rank updates with few terms. A product of matrices takes them in the same order in every element, whatever its shape
// is: so the elements of C may take them in a single pass over the triangle, and get the same bits.
#pragma once

#include "blas/rank_update.h"

namespace ruv::RUV_LEVEL {

// Free: gemm may take more terms, but here they would find too few registers. With two complex products of a transposed
// A it is as fast with a third one.
template <class T, bool Plain, int Products>
inline constexpr int terms_in_registers = !is_complex<T>  ? 3
                                          : Products == 1 ? 4
                                          : Plain         ? 3
                                                          : 2;

// Frozen: so many terms have the same order in all complex sums. The levels from ssse3 to sse42 pack eight columns from
// two terms on, and then sum the parts of products apart. Elsewhere it is the fourth term of a transposed product that
// has its place in groups, unless the level fuses.
template <bool Plain>
inline constexpr int terms_in_one_order = level_from(processor_type::ssse3) && level_up_to(processor_type::sse42) ? 1
                                          : Plain || fused                                                        ? 4
                                                                                                                  : 3;

template <class T, bool Plain, int Products>
inline constexpr int most_terms = at_most(terms_in_registers<T, Plain, Products>,
                                          is_complex<T> ? terms_in_one_order<Plain> : 4);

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
