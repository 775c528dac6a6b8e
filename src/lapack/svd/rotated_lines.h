// What the rotations of a bidiagonal matrix B are applied to: its singular vectors, and right-hand sides.
#pragma once

#include <utility>

#include "core/blas.h"
#include "lapack/auxiliary/rotations.h"
#include "lapack/auxiliary/tuning.h"
#include "lapack/svd/svd.h"

namespace ruv::bidiagonal {

// The vectors of one side of B. Rows that are as long as columns lie transposed while the iteration lasts: then they
// are columns, too.
struct vectors {
  matrix<double> a;
  index n, length;
  bool are_columns;

  vectors(index n, lines from, bool are_columns) : a(from.a), n(n), length(from.length), are_columns(are_columns) {}
  double* line(index i) const { return are_columns ? a.column(i) : &a(i, 0); }
  index step() const { return are_columns ? 1 : a.ld; }
  void transpose() {
    for (index j = 0; j < n; ++j)
      for (index i = 0; i < j; ++i) std::swap(a(i, j), a(j, i));
    are_columns = !are_columns;
  }
  void rotate(index i, double c, double s) const {
    if (length > 0) rot(length, line(i), step(), line(i + 1), step(), c, s);
  }
  void exchange(index i, index j) const {
    if (length > 0) swap(length, line(i), step(), line(j), step());
  }
  // Applies rotations of neighbours, from line `first` on, to `count` lines: in turn those of each sweep. Without a
  // work array there is one sweep.
  void rotate_all(bool forward, index first, index count, index sweeps, matrix<const double> rotations,
                  double* work = nullptr) const {
    if (length == 0) return;
    const side at = are_columns ? side::right : side::left;
    const index rows = are_columns ? length : count, columns = are_columns ? count : length;
    const matrix<double> rotated = are_columns ? a.block(0, first) : a.block(first, 0);
    if (work)
      lasr_sweeps(at, forward, rows, columns, sweeps, rotations, rotated, work);
    else
      lasr(at, forward, rows, columns, rotations.column(0), rotations.column(1), rotated);
  }
};

struct all_vectors {
  vectors vt, u, c;
  bool none() const { return vt.length == 0 && u.length == 0 && c.length == 0; }
  index longest() const { return at_least(at_least(vt.length, u.length), c.length); }
};

// The rotations of several sweeps in one direction, which are applied together. Each sweep has a column of cosines and
// one of sines for either side of B, with identities where it reaches less far than others.
class two_sided_sweeps {
  const all_vectors& all;
  const index n;
  const workspace<double> buffer;
  const index capacity;
  const matrix<double> left, right;
  index count, first, last;  // so many sweeps, over these lines

  // One sweep over short lines is applied as it is.
  static index buffer_size(index n, index length) {
    const index sweeps = block_bdsqr(n);
    return length == 0 || (sweeps == 1 && length <= short_line) ? 0 : sweeps * (length + 4 * n + 4 * sweeps);
  }
  void clear() {
    count = 0;
    first = n;
    last = 0;
  }

 public:
  bool forward = true;

  // Without a buffer there is room for one sweep, in `work`.
  two_sided_sweeps(index n, const all_vectors& all, double* work)
      : all(all),
        n(n),
        buffer(buffer_size(n, all.longest())),
        capacity(buffer ? block_bdsqr(n) : 1),
        left{buffer ? buffer : work, n - 1},
        right(left.block(0, 2 * capacity)) {
    clear();
  }
  // Where the next sweep goes.
  matrix<double> for_left() const { return left.block(0, 2 * count); }
  matrix<double> for_right() const { return right.block(0, 2 * count); }

  void add(index from, index to) {
    for (const matrix<double>& rotations : {left, right}) cover_same_lines(rotations, count, first, last, from, to);
    first = at_most(from, first);
    last = at_least(to, last);
    if (++count == capacity) apply();
  }
  void apply() {
    if (count > 0) {
      const index lines = last - first + 1;
      double* const work = buffer ? buffer + 4 * n * capacity : nullptr;
      all.vt.rotate_all(forward, first, lines, count, right.block(first, 0), work);
      all.u.rotate_all(forward, first, lines, count, left.block(first, 0), work);
      all.c.rotate_all(forward, first, lines, count, left.block(first, 0), work);
    }
    clear();
  }
};

}  // namespace ruv::bidiagonal
