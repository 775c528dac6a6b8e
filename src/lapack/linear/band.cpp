// Band matrices: LU with partial pivoting, and the solve. Seen with a leading dimension that is one less, band storage
// is the matrix itself, of which only the band may be touched; so every rectangle inside the band can go to the BLAS.
#include "core/blas.h"
#include "core/view.h"
#include "core/workspace.h"
#include "lapack/auxiliary/scalar.h"
#include "lapack/auxiliary/tuning.h"
#include "lapack/linear/linear.h"
#include "lapack/progress.h"

namespace ruv {
namespace {

constexpr index widest = 32;  // panel

template <class T>
matrix<T> as_matrix(matrix<T> ab, index kl, index ku) {
  return {ab.data + kl + ku, ab.ld - 1};
}

template <class T>
struct band_factors {
  index m, n, kl, ku;
  matrix<T> a;
  int* pivots;
  progress course;
  index reached = 0;  // the last column that an interchange has filled so far

  index kv() const { return kl + ku; }

  // The part of column j that only interchanges fill.
  void clear_fill(index j) const {
    if (j < n)
      for (index i = larger(0, j - kv()); i < j - ku; ++i) a(i, j) = T(0);
  }
  void clear_first_fill() const {
    for (index j = ku + 1; j < smaller(kv(), n); ++j) clear_fill(j);
  }
  // Finds the pivot of column j, so many rows below the diagonal; false if it is 0.
  bool find_pivot(index j, index& p) {
    clear_fill(j + kv());
    p = iamax(below(j) + 1, &a(j, j), 1) - 1;
    if (a(j + p, j) == T(0)) {
      course.failed_at(j);
      return false;
    }
    reached = larger(reached, smaller(j + ku + p, n - 1));
    return true;
  }
  index below(index j) const { return smaller(kl, m - j - 1); }
  // Divides the column by its pivot and subtracts it from the columns up to `last`.
  void eliminate(index j, index last) const {
    if (below(j) == 0) return;
    scal(below(j), reciprocal(a(j, j)), &a(j + 1, j), 1);
    if (last > j) geru(below(j), last - j, T(-1), &a(j + 1, j), 1, &a(j, j + 1), a.ld, a.block(j + 1, j + 1));
  }
};

template <class T>
void factor_columns(band_factors<T>& f) {
  f.clear_first_fill();
  for (index j = 0; j < smaller(f.m, f.n); ++j) {
    index p;
    const bool found = f.find_pivot(j, p);
    f.pivots[j] = static_cast<int>(j + p + 1);
    if (!found) continue;
    if (p > 0) swap(f.reached - j + 1, &f.a(j + p, j), f.a.ld, &f.a(j, j), f.a.ld);
    f.eliminate(j, f.reached);
  }
}

// Panels of `width` columns. What the band storage cannot hold as a rectangle is worked on in two small arrays: the
// rows of the panel below the band, and the columns right of it.
template <class T>
void factor_panels(band_factors<T>& f, index width) {
  alignas(128) T below_data[widest * widest] = {}, right_data[widest * widest] = {};
  const matrix<T> below{below_data, widest}, right{right_data, widest}, a = f.a;
  const index steps = smaller(f.m, f.n), kl = f.kl, kv = f.kv();
  const T one(1), minus_one(-1);
  f.clear_first_fill();

  for (index j = 0; j < steps; j += width) {
    const index w = smaller(width, steps - j), next = j + w;
    const index inside = smaller(kl - w, f.m - next),
                outside = smaller(w, f.m - j - kl);  // rows below the panel's corner
    // Row jj + p of the columns first .. first + count - 1, which may stand below the band.
    const auto exchange = [&](index jj, index p, index count) {
      if (jj + p < j + kl)
        swap(count, &a(jj, j), a.ld, &a(jj + p, j), a.ld);
      else
        swap(jj - j, &a(jj, j), a.ld, &below(jj + p - j - kl, 0), below.ld);
    };

    for (index jj = j; jj < next; ++jj) {
      index p;
      const bool found = f.find_pivot(jj, p);
      f.pivots[jj] = static_cast<int>(jj - j + p + 1);
      if (found) {
        if (p > 0) {
          exchange(jj, p, w);
          if (jj + p >= j + kl) swap(next - jj, &a(jj, jj), a.ld, &a(jj + p, jj), a.ld);
        }
        f.eliminate(jj, smaller(f.reached, next - 1));
      }
      if (outside > 0) copy(smaller(jj - j + 1, outside), &a(j + kl, jj), 1, &below(0, jj - j), 1);
    }
    if (!f.course.advance(next)) return;

    if (next < f.n) {
      const index near = smaller(f.reached - j + 1, kv) - w, far = larger(0, f.reached - j - kv + 1);
      laswp(near, a.block(j, next), 0, w, f.pivots + j);
      for (index k = 0; k < far; ++k)
        for (index i = j + k, column = next + near + k; i < next; ++i)
          std::swap(a(i, column), a(j + f.pivots[i] - 1, column));
      if (near > 0) {
        trsm(side::left, uplo::lower, op::none, diag::unit, w, near, one, a.block(j, j), a.block(j, next));
        if (inside > 0)
          gemm(op::none, op::none, inside, near, w, minus_one, a.block(next, j), a.block(j, next), one,
               a.block(next, next));
        if (outside > 0)
          gemm(op::none, op::none, outside, near, w, minus_one, below, a.block(j, next), one, a.block(j + kl, next));
      }
      if (far > 0) {
        for (index k = 0; k < far; ++k) copy(w - k, &a(j + k, j + kv + k), 1, &right(k, k), 1);
        trsm(side::left, uplo::lower, op::none, diag::unit, w, far, one, a.block(j, j), right);
        if (inside > 0)
          gemm(op::none, op::none, inside, far, w, minus_one, a.block(next, j), right, one, a.block(next, j + kv));
        if (outside > 0)
          gemm(op::none, op::none, outside, far, w, minus_one, below, right, one, a.block(j + kl, j + kv));
        for (index k = 0; k < far; ++k) copy(w - k, &right(k, k), 1, &a(j + k, j + kv + k), 1);
      }
    }
    for (index i = j; i < next; ++i) f.pivots[i] += static_cast<int>(j);

    // The multipliers go back to the rows where band storage has room for them.
    for (index jj = next - 1; jj >= j; --jj) {
      if (const index p = f.pivots[jj] - 1 - jj; p > 0) exchange(jj, p, jj - j);
      if (outside > 0) copy(smaller(jj - j + 1, outside), &below(0, jj - j), 1, &a(j + kl, jj), 1);
    }
  }
}

// Applies the interchanges and the multipliers of L to columns of B.
template <class T>
void solve_lower(index n, index kl, index columns, matrix<const T> a, const int* pivots, matrix<T> b) {
  if (kl == 0) return;
  for (index j = 0; j + 1 < n; ++j) {
    const index p = pivots[j] - 1;
    if (p != j) swap(columns, &b(p, 0), b.ld, &b(j, 0), b.ld);
    geru(smaller(kl, n - j - 1), columns, T(-1), &a(j + 1, j), 1, &b(j, 0), b.ld, b.block(j + 1, 0));
  }
}

// U X = B by diagonal blocks from the bottom. Above a block, U has a rectangle inside the band and then a triangle,
// which the top of the matrix may cut.
template <class T>
void solve_upper(index n, index kv, index columns, matrix<const T> u, matrix<T> b, index width, matrix<T> work) {
  for (const range block : blocks(n, width, false)) {
    const index i = block.first, w = block.count;
    const matrix<T> solved = b.block(i, 0);
    trsm(side::left, uplo::upper, op::none, diag::non_unit, w, columns, T(1), u.block(i, i), solved);
    const index full = smaller(i, kv - w), cut = smaller(w, i - full), top = i - full - cut;
    gemm(op::none, op::none, full, columns, w, T(-1), u.block(i - full, i), solved, T(1), b.block(i - full, 0));
    if (cut == w) {
      for (index c = 0; c < columns; ++c) copy(w, &solved(0, c), 1, work.column(c), 1);
      trmm(side::left, uplo::lower, op::none, diag::non_unit, w, columns, T(-1), u.block(top, i), work);
      for (index c = 0; c < columns; ++c) axpy(w, T(1), work.column(c), 1, &b(top, c), 1);
    } else if (cut > 0) {
      for (index c = 0; c < w; ++c) {
        const index rows = smaller(cut, w - c);
        for (index r = 0; r < c; ++r) work(r, c) = T(0);
        copy(rows, &u(i - full - rows, i + c), 1, &work(w - rows, c), 1);
      }
      gemm(op::none, op::none, cut, columns, w, T(-1), work.block(w - cut, 0), solved, T(1), b.block(top, 0));
    }
  }
}

}  // namespace

template <class T>
int gbtrf(index m, index n, index kl, index ku, matrix<T> ab, int* pivots) {
  if (m == 0 || n == 0) return 0;
  band_factors<T> f{m, n, kl, ku, as_matrix(ab, kl, ku), pivots, {is_complex<T> ? "XZGBTRF" : "XDGBTRF"}};
  const index width = block_gbtrf(m, n, ku);
  if (width <= 1 || width > kl)
    factor_columns(f);
  else
    factor_panels(f, width);
  return f.course.info;
}

template <class T>
void gbtrs(index n, index kl, index ku, index nrhs, matrix<const T> ab, const int* pivots, matrix<T> b) {
  if (n == 0 || nrhs == 0) return;
  const index kv = kl + ku, width = smaller(block_gbtrs(n, kv, nrhs), kv);
  const matrix<const T> a = as_matrix(ab, kl, ku);
  if (width > 1)
    if (workspace<T> work(width * width); work) {
      for (const range columns : blocks(nrhs, width)) {
        const matrix<T> part = b.block(0, columns.first);
        solve_lower(n, kl, columns.count, a, pivots, part);
        solve_upper(n, kv, columns.count, a, part, width, matrix<T>{work, width});
      }
      return;
    }
  solve_lower(n, kl, nrhs, a, pivots, b);
  for (index j = 0; j < nrhs; ++j) tbsv(uplo::upper, op::none, diag::non_unit, n, kv, ab, b.column(j), 1);
}

#define RUV_INSTANTIATE(T)                                         \
  template int gbtrf(index, index, index, index, matrix<T>, int*); \
  template void gbtrs(index, index, index, index, matrix<const T>, const int*, matrix<T>);
RUV_INSTANTIATE(double)
RUV_INSTANTIATE(cplx)
#undef RUV_INSTANTIATE

}  // namespace ruv
