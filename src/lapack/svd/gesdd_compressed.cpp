// The singular values of a matrix that is much longer one way than the other: QR or LQ compresses it to a triangle, and
// the vectors of its long side are those of Q times a small factor.
#include "lapack/svd/decomposition.h"

namespace ruv {

template <class T>
void decomposition<T>::compressed() {
  if (job == svd_job::none) {
    const work<T> all_of_it = w;
    compress(w.take(order));
    clear_beside(a);
    w = all_of_it;
    solve_values(reduce(order, order, a));
  } else if (job == svd_job::all) {
    compressed_with_all();
  } else if (job == svd_job::some) {
    const matrix<T> x = w.take(order, order);
    const reduced r = reduce_triangle(x);
    solve_and_carry(r, u, vt);
    lacpy(part::full, order, order, tall ? u : vt, x);
    multiply_long<T>(length, a, x, tall ? u : vt);
  } else {
    compressed_in_place();
  }
}

// The triangle goes to x, and a becomes Q.
template <class T>
typename decomposition<T>::reduced decomposition<T>::reduce_triangle(matrix<T> x) {
  const work<T> behind = w;
  T* const tau = w.take(order);
  compress(tau);
  lacpy(triangle(), order, order, a, x);
  clear_beside(x);
  form_q(m, n, a, tau);
  w = behind;
  return reduce(order, order, x);
}

template <class T>
void decomposition<T>::compressed_with_all() {
  const matrix<T> small = w.take(order, order), q = tall ? u : vt;
  const work<T> behind = w;
  T* const tau = w.take(order);
  compress(tau);
  lacpy(other_triangle(), m, n, a, q);
  form_q(length, length, q, tau);
  clear_beside(a);
  w = behind;
  const reduced r = reduce(order, order, a);
  solve_and_carry(r, tall ? small : u, tall ? vt : small);
  multiply_long<T>(length, q, small, a);
  lacpy(part::full, m, n, a, q);
}

// How the work array is divided decides how many lines are multiplied at a time, and that on the last bits. So tall
// real matrices keep to the caller's leading dimension, though there are fewer lines.
template <class T>
void decomposition<T>::compressed_in_place() {
  constexpr bool is_real = !is_complex<T>;
  const index square = order * order, lines = is_real && tall ? a.ld : length;
  index chunk = lines;
  if (size < lines * order + square + 3 * order + solver_work<T>(job, order))
    chunk = (size - square - (is_real && !tall ? 0 : 3 * order + solver_work<T>(job, order))) / order;
  const bool small_first = !is_real || !tall;
  matrix<T> small{};
  if (small_first) small = w.take(order, order);
  const matrix<T> x{w.take(is_real && !tall ? square : chunk * order), tall ? chunk : m};
  const reduced r = reduce_triangle(x);
  if (!small_first) small = w.take(order, order);
  solve_and_carry(r, tall ? small : u, tall ? vt : small);
  multiply_in_place<T>(small, x, chunk);
}

template <class T>
void decomposition<T>::solve_and_carry(const reduced& r, matrix<T> to_u, matrix<T> to_vt) {
  solve(r, to_u, to_vt);
  carry_u(r, order, to_u);
  carry_vt(r, order, to_vt);
}

template void decomposition<double>::compressed();
template void decomposition<cplx>::compressed();

}  // namespace ruv
