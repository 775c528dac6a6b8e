// Rank updates with up to three terms. A product of matrices takes so few in turn, whatever its shape is: so the
// elements of C may take them in a single pass over the triangle, and get the same bits.
#pragma once

#include "blas/rank_update.h"

namespace ruv::RUV_LEVEL {

// These levels pack complex matrices from two terms on, and then sum the parts of products apart.
template <class T>
inline constexpr int few_terms = is_complex<T>&& level_from(processor_type::ssse3) && level_up_to(processor_type::sse42)
                                     ? 1
                                     : 3;

template <class T>
RUV_INLINE bool has_few_terms(index k) {
  return k > 0 && k <= few_terms<T>;
}

// C += alpha op(A) op(A)^T, and with B as syr2k and her2k do. `order` is that of the diagonal blocks: there a product
// is finished before C takes it.
template <class T>
void add_few_terms(const rank_update<T>& update, index order, T alpha, matrix<const T> a, matrix<T> c);
template <bool Hermitian, class T>
void add_few_terms(const rank_update<T>& update, index order, T alpha, matrix<const T> a, matrix<const T> b,
                   matrix<T> c);

}  // namespace ruv::RUV_LEVEL
