// Rank updates with few terms. A product of matrices takes them in the same order in every element, whatever its shape
// is: so the elements of C may take them in a single pass over the triangle, and get the same bits.
#pragma once

#include "blas/rank_update.h"

namespace ruv::RUV_LEVEL {

// These levels pack eight complex columns from two terms on, and then sum the parts of products apart. Elsewhere the
// fourth term of a transposed product has the same place in all sums only where the level fuses.
template <class T>
inline constexpr bool packs_two_terms = is_complex<T>&& level_from(processor_type::ssse3) &&
                                        level_up_to(processor_type::sse42);
template <class T, bool Plain>
inline constexpr int most_terms = !is_complex<T>       ? 3
                                  : packs_two_terms<T> ? 1
                                  : Plain || fused     ? 4
                                                       : 3;

template <class T>
RUV_INLINE bool has_few_terms(const rank_update<T>& update) {
  return update.k > 0 && update.k <= (update.plain ? most_terms<T, true> : most_terms<T, false>);
}

// C += alpha op(A) op(A)^T, with B = A, or with two products C += alpha (op(A) op(B)^T + op(B) op(A)^T). `order` is
// that of the diagonal blocks, a power of two: there a product is finished before C takes it.
template <int Products, class T>
void add_few_terms(const rank_update<T>& update, index order, T alpha, matrix<const T> a, matrix<const T> b,
                   matrix<T> c);

// Where the level fuses, a diagonal block of dsyrk with a transposed A has sums that depend on the place of an element.
// They are left to syrk_block.
RUV_INLINE bool leaves_diagonal_blocks(const rank_update<double>& update) { return fused && !update.plain; }

}  // namespace ruv::RUV_LEVEL
