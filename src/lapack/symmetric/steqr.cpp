// Eigenvalues and vectors of a symmetric tridiagonal matrix by implicit QL and QR steps.
#include "core/blas.h"
#include "lapack/auxiliary/rotations.h"
#include "lapack/auxiliary/sorting.h"
#include "lapack/symmetric/blocks.h"
#include "lapack/symmetric/symmetric.h"

namespace ruv {
namespace {

// One step from row `last` back to row `first`. A rotation, if it is wanted, goes where the element of e stands that is
// between the two rows which it turns.
void sweep(const tridiagonal::block& b, index first, index last, double* cosines, double* sines) {
  // `pivot` begins as d(last) less the shift: the eigenvalue of the first two rows that lies nearer to d(first).
  const double half = (b.d(first + 1) - b.d(first)) / (2 * b.e(first)), length = lapy2(half, 1);
  double pivot = b.d(last) - b.d(first) + b.e(first) / (half >= 0 ? half + length : half - length);
  double s = 1, c = 1, taken = 0;  // from d by the rotation before
  for (index i = last - 1; i >= first; --i) {
    const double bulge = s * b.e(i), rest = c * b.e(i);
    const auto turn = lartg(pivot, bulge);
    c = turn.c;
    s = turn.s;
    if (i + 1 < last) b.e(i + 1) = turn.r;
    const double before = b.d(i + 1) - taken, r = (b.d(i) - before) * s + 2 * c * rest;
    taken = s * r;
    b.d(i + 1) = before + taken;
    pivot = c * r - rest;
    if (cosines) {
      cosines[b.place(i)] = c;
      sines[b.place(i)] = b.step > 0 ? -s : s;
    }
  }
  b.d(first) -= taken;
  b.e(first) = pivot;
}

// The rotations of several sweeps over one block, which turn the columns of Z all at once: each sweep has a column of
// cosines and one of sines, with identities where it reaches less far than others. Short columns gain nothing by it,
// and without a buffer it cannot be: there each sweep turns them by itself. A complex Z counts as a real matrix with
// twice the rows, except for long columns without a buffer: frozen.
template <class T>
struct sweeps_over_columns {
  static constexpr index parts = is_complex<T> ? 2 : 1;  // which are turned alike

  const index n;
  const matrix<T> z;
  const bool forward;
  double *const buffer, *const work;
  const index most = most_sweeps(n);
  const matrix<double> rotations{buffer ? buffer : work, n - 1};
  index count = 0, first = n, last = 0;

  static constexpr index most_sweeps(index n) { return n < 1000 ? 32 : n <= 1500 ? 48 : n <= 7500 ? 80 : 160; }
  static bool is_short(index n) { return parts * n <= short_line; }
  matrix<double> real_columns(index from) const { return {reinterpret_cast<double*>(z.column(from)), parts * z.ld}; }
  static index buffer_size(index n) {
    const index most = most_sweeps(n);
    return !is_short(n) ? most * (2 * (n - 1) + parts * n + 4 * most) : 0;
  }

  // Where the next sweep goes.
  double* cosines() const { return rotations.column(2 * count); }
  double* sines() const { return rotations.column(2 * count + 1); }

  // Adds it, with the columns of Z that it turns.
  void add(index from, index to) {
    const auto apply_at_once = [&](auto columns, index rows) {
      lasr(side::right, forward, rows, to - from + 1, cosines() + from, sines() + from, columns);
    };
    if (is_short(n)) return apply_at_once(real_columns(from), parts * n);
    if (!buffer) return apply_at_once(z.block(0, from), n);
    cover_same_lines(rotations, count, first, last, from, to);
    first = at_most(first, from);
    last = at_least(last, to);
    if (++count == most) apply();
  }
  void apply() {
    if (count > 0)
      lasr_sweeps(side::right, forward, parts * n, last - first + 1, count, rotations.block(first, 0),
                  real_columns(first), rotations.column(2 * most));
    count = 0;
    first = n;
    last = 0;
  }
};

}  // namespace

template <class T>
void sort_pairs(index n, double* d, matrix<T> z) {
  lasrt(sequence::ascending, n, d, [=](index i, index j) { swap(n, z.column(i), 1, z.column(j), 1); });
}
RUV_INSTANTIATE(sort_pairs)

template <class T>
int steqr(index n, double* d, double* e, matrix<T> z, double* work) {
  if (n <= 1) return 0;
  const workspace<double> buffer(z ? sweeps_over_columns<T>::buffer_size(n) : 0);
  // A 0 splits beside a NaN, too.
  const auto splits = [](double x, double above, double below) {
    return x == 0 || tridiagonal::negligible(x, above, below);
  };
  const auto solve = [&](tridiagonal::block b, double norm, index& sweeps, index most) {
    sweeps_over_columns<T> turns{n, z, b.step < 0, buffer, work};
    // Products in a sweep underflow where the norm is large: such elements would never become smaller.
    const double tiny = safe_minimum * std::max(1.0, norm);
    for (index first = 0; first <= b.last;) {
      const index last = b.split(first, [=](double x, double above, double below) {
        return x * x <= rounding * rounding * std::fabs(above) * std::fabs(below) + tiny;
      });
      if (last == first) {
        ++first;
      } else if (last == first + 1) {
        turns.apply();
        const index k = b.place(first);
        const auto [values, c, s] = laev2(d[k], e[k], d[k + 1]);
        if (z) rot(n, z.column(k), 1, z.column(k + 1), 1, c, s);
        d[k] = values.larger;
        d[k + 1] = values.smaller;
        e[k] = 0;
        first += 2;
      } else {
        if (sweeps == most) break;
        ++sweeps;
        sweep(b, first, last, z ? turns.cosines() : nullptr, z ? turns.sines() : nullptr);
        const index upper = at_most(b.place(first), b.place(last - 1));
        if (z) turns.add(upper, upper + last - first);
      }
    }
    turns.apply();
  };
  const int left = tridiagonal::each_block(n, d, e, splits, solve);
  if (left == 0 && z) sort_pairs(n, d, z);
  if (left == 0 && !z) lasrt(sequence::ascending, n, d);
  return left;
}
RUV_INSTANTIATE(steqr)

}  // namespace ruv
