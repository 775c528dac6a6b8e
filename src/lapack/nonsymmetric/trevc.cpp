// Eigenvectors of a Schur form, (T - w) x = 0 and y^H (T - w) = 0: one triangular solve for each, with its own shift on
// the diagonal. They are scaled as they grow, so that none leaves the range.
#include <algorithm>
#include <utility>

#include "core/blas.h"
#include "lapack/auxiliary/scalar.h"
#include "lapack/auxiliary/small_systems.h"
#include "lapack/linear/linear.h"
#include "lapack/nonsymmetric/nonsymmetric.h"

namespace ruv {
namespace {

// The vector of one block of T, in the columns of x: one, or the real and the imaginary part. right() solves for the
// rows above the block, left() for those below it.
template <class T>
struct eigenvector {
  const index n;
  const matrix<T> t, x;
  double* const sums;  // of the columns above the diagonal
  const double smallest = safe_minimum * (static_cast<double>(n) / precision);

  // Diagonal elements that come closer to 0 are raised, so that equal eigenvalues get vectors, too.
  double least(cplx w) const { return std::fmax(precision * magnitude(w), smallest); }
};

struct complex_eigenvector : eigenvector<cplx> {
  void solve(index k, range others, op trans) const {
    const cplx w = t(k, k);
    cplx* const diagonal = x.column(1);
    for (index i = others.first; i < others.end(); ++i) {
      diagonal[i] = t(i, i);
      t(i, i) = t(i, i) - w;
      if (magnitude(t(i, i)) < least(w)) t(i, i) = cplx(least(w));
    }
    x(k, 0) = cplx(latrs<cplx>(uplo::upper, trans, diag::non_unit, true, others.count,
                               t.block(others.first, others.first), &x(others.first, 0), sums + others.first));
    for (index i = others.first; i < others.end(); ++i) t(i, i) = diagonal[i];
  }
  void right(range block) const {
    const index k = block.first;
    for (index i = 0; i < k; ++i) x(i, 0) = -t(i, k);
    solve(k, {0, k}, op::none);
  }
  void left(range block) const {
    const index k = block.first;
    for (index i = k + 1; i < n; ++i) x(i, 0) = -conj(t(k, i));
    solve(k, {k + 1, n - k - 1}, op::conj_trans);
  }
};

// V is the type of the eigenvalue.
class real_eigenvector : eigenvector<double> {
  const double large = (1 - precision) / smallest;

  template <class V>
  V get(index i) const {
    if constexpr (is_complex<V>)
      return {x(i, 0), x(i, 1)};
    else
      return x(i, 0);
  }
  // f(a column of x, the part of s that belongs to it)
  template <class F>
  void each_part(double s, F f) const {
    f(x.column(0), s);
  }
  template <class F>
  void each_part(cplx s, F f) const {
    f(x.column(0), s.re), f(x.column(1), s.im);
  }
  template <class V>
  void scale(range rows, double by) const {
    each_part(V(), [&](double* part, double) { scal(rows.count, by, part + rows.first, 1); });
  }
  template <class V>
  small_solution<V> solve_block(bool transposed, range rows, V w) const {
    const index first = rows.first;
    return laln2<V>(transposed, rows.count, least(cplx(w)), 1, t.block(first, first), 1, 1,
                    {get<V>(first), get<V>(rows.end() - 1)}, w);
  }
  double beside(range rows) const { return std::fmax(sums[rows.first], sums[rows.end() - 1]); }

  // (T - w) x = 0 from row known.first - 1 up.
  template <class V>
  void solve_up(range known, V w) const {
    for (range rows = known; rows.first > 0;) {
      rows = block_at(n, t, rows.first - 1);
      small_solution<V> s = solve_block(false, rows, w);
      if (s.norm > 1 && beside(rows) > large / s.norm) {
        for (V& e : s.x) e = mul(1 / s.norm, e);
        s.scale /= s.norm;
      }
      if (s.scale != 1) scale<V>({0, known.end()}, s.scale);
      for (index i = 0; i < rows.count; ++i)
        each_part(s.x[i], [&](double* part, double e) {
          part[rows.first + i] = e;
          axpy(rows.first, -e, t.column(rows.first + i), 1, part, 1);
        });
    }
  }
  // (T - w)^T x = 0 from row known.end() on.
  template <class V>
  void solve_down(range known, V w) const {
    const range growing{known.first, n - known.first};
    const index start = known.end();
    double largest = 1;
    for (range rows = known; rows.end() < n;) {
      rows = block_at(n, t, rows.end());
      if (beside(rows) > large / largest) {
        scale<V>(growing, 1 / largest);
        largest = 1;
      }
      for (index i = rows.first; i < rows.end(); ++i)
        each_part(V(),
                  [&](double* part, double) { part[i] -= dotc(rows.first - start, &t(start, i), 1, part + start, 1); });
      const small_solution<V> s = solve_block(true, rows, w);
      if (s.scale != 1) scale<V>(growing, s.scale);
      for (index i = 0; i < rows.count; ++i)
        each_part(s.x[i], [&](double* part, double e) {
          part[rows.first + i] = e;
          largest = std::fmax(largest, std::fabs(e));
        });
    }
  }

  // The vector within its block, and the right side that it leaves for the others.
  void begin(range block, range others, op seen) const {
    const op_matrix<double> beside(t, seen);
    const index k = block.first, last = k + 1;
    double re = 1, im = 0;
    if (block.count == 2) {
      const double w = eigenvalue(n, t, k).im, upper = t(k, last), lower = t(last, k);
      const bool by_upper = std::fabs(upper) >= std::fabs(lower);
      re = by_upper ? 1 : -w / lower, im = by_upper ? w / upper : 1;
      if (seen != op::none) std::swap(re, im);
      x(last, 0) = x(k, 1) = 0, x(last, 1) = im;
      for (index i = others.first; i < others.end(); ++i) x(i, 1) = -im * beside(i, last);
    }
    x(k, 0) = re;
    for (index i = others.first; i < others.end(); ++i) x(i, 0) = -re * beside(i, k);
  }

 public:
  explicit real_eigenvector(const eigenvector<double>& base) : eigenvector<double>(base) {}

  void right(range block) const {
    begin(block, {0, block.first}, op::none);
    const cplx w = eigenvalue(n, t, block.first);
    block.count == 2 ? solve_up(block, w) : solve_up(block, w.re);
  }
  void left(range block) const {
    begin(block, {block.end(), n - block.end()}, op::trans);
    const cplx w = eigenvalue(n, t, block.first);
    block.count == 2 ? solve_down(block, conj(w)) : solve_down(block, w.re);
  }
};

// Stores a vector of so many columns, or multiplies it onto Q, which it takes a column of. The largest element becomes
// 1, as a sum of magnitudes.
template <class T>
void deliver(bool onto_q, index n, matrix<const T> x, range block, range others, matrix<T> v, index column) {
  for (index p = 0; p < block.count; ++p) {
    T* const to = v.column(column + p);
    const T own = x(block.first + p, p);
    if (!onto_q) {
      std::fill_n(to, n, T(0));
      for (const range rows : {block, others}) copy(rows.count, &x(rows.first, p), 1, to + rows.first, 1);
    } else if (others.count == 0) {
      scal(n, own, to, 1);
    } else {
      gemv(op::none, n, others.count, T(1), v.block(0, others.first), &x(others.first, p), 1, own, to, 1);
    }
  }
  const T* const first = v.column(column);
  double size = 0;
  if (block.count == 1)
    size = magnitude(first[iamax(n, first, 1) - 1]);
  else
    for (index i = 0; i < n; ++i) size = std::fmax(size, magnitude(first[i]) + magnitude(first[i + v.ld]));
  for (index p = 0; p < block.count; ++p) scal(n, 1 / size, v.column(column + p), 1);
}

}  // namespace

template <class T>
void trevc(which_vectors which, const int* selected, index n, matrix<T> t, const matrix<T>* vl, const matrix<T>* vr,
           T* work, double* sums) {
  for (index j = 0; j < n; ++j) sums[j] = asum(j, t.column(j), 1);
  using vector = std::conditional_t<is_complex<T>, complex_eigenvector, real_eigenvector>;
  const matrix<T> x{work, n};
  const vector one{{n, t, x, sums}};
  const auto wanted = [&](range block) {
    return which != which_vectors::selected || selected[block.first] || selected[block.end() - 1];
  };
  const bool onto_q = which == which_vectors::carried_back;
  index column = 0;
  range block{0, 0};
  for (index k = 0; k < n; k = block.end()) {
    block = block_at(n, t, k);
    if (!wanted(block)) continue;
    const range below{block.end(), n - block.end()};
    if (vl) {
      one.left(block);
      deliver<T>(onto_q, n, x, block, below, *vl, column);
    }
    column += block.count;
  }
  if (!vr) return;
  for (index k = n - 1; k >= 0; k = block.first - 1) {
    block = block_at(n, t, k);
    if (!wanted(block)) continue;
    column -= block.count;
    one.right(block);
    deliver<T>(onto_q, n, x, block, {0, block.first}, *vr, column);
  }
}
template void trevc(which_vectors, const int*, index, matrix<double>, const matrix<double>*, const matrix<double>*,
                    double*, double*);
template void trevc(which_vectors, const int*, index, matrix<cplx>, const matrix<cplx>*, const matrix<cplx>*, cplx*,
                    double*);

}  // namespace ruv
