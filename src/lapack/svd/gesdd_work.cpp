// The work arrays of the singular value decomposition: what it must have, and what lets every step run at its full
// width. Sizes may lie beyond the range of an int.
#include <algorithm>
#include <initializer_list>

#include "lapack/auxiliary/tuning.h"
#include "lapack/svd/paths.h"
#include "lapack/svd/svd.h"

namespace ruv {

template <class T>
svd_work gesdd_work(svd_job job, index m, index n) {
  if (m == 0 || n == 0) return {1, 1};
  const index order = at_most(m, n), length = at_least(m, n);
  const bool tall = m >= n, compressed = length >= compressed_from<T>(order);
  const long long k = order, l = length, square = k * k, whole = k * l, solver = solver_work<T>(job, k),
                  vectors = (is_complex<T> ? 2 : 3) * k;  // the factors of the reflectors, and e
  const auto most = [](std::initializer_list<long long> sizes) { return std::max(sizes); };

  svd_work size;
  if (compressed) {
    const long long factor = k + k * (tall ? block_geqrf(m, n) : block_reflectors(m, n)),
                    reduce = vectors + 2 * k * block_gebrd<T>(order, order),
                    carry = vectors + k * block_ormqr<T>(order, order);
    const bool all = job == svd_job::all;
    const long long form = all ? k + l * block_orgqr<T>(length, length, order) : k + k * block_orgqr<T>(m, n, order),
                    with_vectors = most({factor, form, reduce, carry, solver + vectors});
    if (job == svd_job::none)
      size = {is_complex<T> ? 3 * k : solver + k, most({factor, reduce, solver + k})};
    else if (job == svd_job::overwrite)
      size = {solver + 2 * square + 3 * k, with_vectors + (is_complex<T> ? whole + square : 2 * square)};
    else
      size = {solver + square + (all ? 2 * k + l : 3 * k), with_vectors + square};
  } else {
    const long long reduce = vectors + (k + l) * block_gebrd<T>(m, n);
    size = {vectors + std::max(l, solver), std::max(reduce, vectors + solver)};
    if (job != svd_job::none) {
      const bool all = job == svd_job::all;
      const index q_columns = all ? m : order, p_rows = all ? n : order;
      // How wide the factors are applied, or formed.
      const bool formed = is_complex<T> && (all || length >= formed_from(order));
      const long long q = formed ? block_orgqr<T>(m, q_columns, n) : block_ormqr<T>(m, q_columns),
                      p = formed ? block_orgqr<T>(p_rows, n, order) : block_ormqr<T>(p_rows, n);
      size.best = most({size.best, vectors + q_columns * q, vectors + p_rows * p});
    }
    if (job == svd_job::overwrite) {
      size.least = is_complex<T> ? vectors + l + square : vectors + std::max(l, square + solver);
      size.best += whole;
    }
  }
  size.best = std::max(size.best, size.least);
  return size;
}

template svd_work gesdd_work<double>(svd_job, index, index);
template svd_work gesdd_work<cplx>(svd_job, index, index);

}  // namespace ruv
