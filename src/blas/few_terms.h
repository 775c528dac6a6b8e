// Rank updates with few terms. A product of matrices takes them in the same order in every element, whatever its shape
// is: so the elements of C may take them in a single pass over the triangle, and get the same bits.
#pragma once

#include "blas/rank_update.h"

namespace ruv::RUV_LEVEL {

// These levels pack eight complex columns from two terms on, and then sum the parts of products apart.
template <class T>
inline constexpr bool packs_two_terms = is_complex<T>&& level_from(processor_type::ssse3) &&
                                        level_up_to(processor_type::sse42);

// With a second factor B a fourth term finds no registers; and nothing is won where only small matrices could have more
// than one.
template <class T>
inline constexpr int most_terms = is_complex<T> ? 4 : 3;
template <class T>
inline constexpr int most_terms_of_both = packs_two_terms<T>                                  ? 1
                                          : is_complex<T>&& level_up_to(processor_type::sse3) ? 2
                                                                                              : 3;

template <class T>
RUV_INLINE bool has_few_terms(const rank_update<T>& update, index most = most_terms<T>) {
  if (packs_two_terms<T> && update.n >= 8) most = 1;
  // The fourth term of a transposed product has the same place in all sums only where the level fuses.
  if (!fused && !update.plain) most = at_most(most, 3);
  return update.k > 0 && update.k <= most;
}

// C += alpha op(A) op(A)^T, and with B as syr2k and her2k do. `order` is that of the diagonal blocks: there a product
// is finished before C takes it.
template <class T>
void add_few_terms(const rank_update<T>& update, index order, T alpha, matrix<const T> a, matrix<T> c);
template <bool Hermitian, class T>
void add_few_terms(const rank_update<T>& update, index order, T alpha, matrix<const T> a, matrix<const T> b,
                   matrix<T> c);

}  // namespace ruv::RUV_LEVEL
