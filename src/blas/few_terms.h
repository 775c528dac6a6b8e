// Rank updates with few terms. A product of matrices takes them in the same order in every element, whatever its shape
// is: so the elements of C may take them in a single pass over the triangle, and get the same bits.
#pragma once

#include "blas/rank_update.h"

namespace ruv::RUV_LEVEL {

// Free: gemm may take more terms, but here they would find too few registers.
template <class T>
inline constexpr int terms_in_registers = is_complex<T> ? 4 : 3;

// Frozen: so many terms have the same order in all complex sums. The levels from ssse3 to sse42 pack eight columns from
// two terms on, and then sum the parts of products apart. Elsewhere it is the fourth term of a transposed product that
// has its place in groups, unless the level fuses.
template <bool Plain>
inline constexpr int terms_in_one_order = level_from(processor_type::ssse3) && level_up_to(processor_type::sse42) ? 1
                                          : Plain || fused                                                        ? 4
                                                                                                                  : 3;

template <class T, bool Plain>
inline constexpr int most_terms = is_complex<T> ? at_most(terms_in_registers<T>, terms_in_one_order<Plain>)
                                                : terms_in_registers<T>;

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
