// Several sweeps of rotations at once: A := A P1 P2 .. PK, where each P turns neighbouring columns, one pair after the
// other.
//
// What K sweeps do to 2 K neighbouring columns is gathered in a matrix W, and the columns are multiplied by it. The
// windows overlap by K columns: half of a window is final, the other half is carried on to the next. Columns move by at
// most K places against the sweeps, which makes one of the blocks of W triangular. From the left everything is
// transposed.
#include "core/blas.h"
#include "lapack/auxiliary/matrices.h"
#include "lapack/auxiliary/rotations.h"

namespace ruv {
namespace {

class window {
  const side at;
  const bool forward;
  const index length, n, sweeps;  // n lines of this length
  const matrix<const double> rotations;
  const matrix<double> a, w, carry;

  bool right() const { return at == side::right; }
  matrix<double> lines(index first) const { return right() ? a.block(0, first) : a.block(first, 0); }
  matrix<double> block(index row, index column) const { return right() ? w.block(row, column) : w.block(column, row); }

  // y := beta y + x W(row.., column..)
  void multiply(double beta, matrix<const double> x, index row, index rows, index column, index columns,
                matrix<double> y) const {
    if (right())
      gemm(op::none, op::none, length, columns, rows, 1.0, x, block(row, column), beta, y);
    else
      gemm(op::none, op::none, columns, length, rows, 1.0, block(row, column), x, beta, y);
  }
  // y := y W(row.., column..), of which the upper or lower triangle is not 0.
  void multiply(uplo half, index row, index column, index order, matrix<double> y) const {
    if (right())
      trmm(at, half, op::none, diag::non_unit, length, order, 1.0, block(row, column), y);
    else
      trmm(at, other(half), op::none, diag::non_unit, order, length, 1.0, block(row, column), y);
  }
  void move(matrix<double> from, index count, matrix<double> to) const {
    lacpy(part::full, right() ? length : count, right() ? count : length, from, to);
  }

  // W for `order` lines from `base` on. At the first window all sweeps begin together, at the last they end together.
  // Only the rows of W that may not be 0 are turned.
  void gather(index base, index order, bool first, bool last) const {
    laset(part::full, order, order, 0.0, 1.0, w);
    const auto turn = [&](index k, index j, index from, index to) {
      const double c = rotations(base + j, 2 * k), s = rotations(base + j, 2 * k + 1);
      if (last && c == 1 && s == 0) return;
      const index step = right() ? 1 : w.ld;
      rot(to - from, block(from, j).data, step, block(from, j + 1).data, step, c, s);
    };
    for (index k = 0; k < sweeps; ++k)
      if (forward) {
        const index from = first ? 0 : sweeps - 1 - k, to = last ? order - 1 : 2 * sweeps - 1 - k;
        for (index j = from; j < to; ++j) turn(k, j, from, at_most(j + k + 2, order));
      } else {
        const index from = last ? 0 : k, to = first ? order - 1 : sweeps + k;
        for (index j = to - 1; j >= from; --j) turn(k, j, at_least(j - k, 0), first ? order : to + 1);
      }
  }

 public:
  window(side at, bool forward, index m, index n, index sweeps, matrix<const double> rotations, matrix<double> a,
         double* work)
      : at(at),
        forward(forward),
        length(at == side::right ? m : n),
        n(at == side::right ? n : m),
        sweeps(sweeps),
        rotations(rotations),
        a(a),
        w{work, 2 * sweeps},
        carry{work + 4 * sweeps * sweeps, at == side::right ? m : at_most(m, sweeps)} {}

  void apply() const {
    const index k = sweeps;
    if (n <= k) {
      gather(0, n, true, true);
      multiply(0, a, 0, n, 0, n, carry);
      move(carry, n, a);
    } else if (forward) {
      ascend();
    } else {
      descend();
    }
  }

 private:
  void ascend() const {
    const index k = sweeps, order = at_most(n, 2 * k), rest = order - k;
    const matrix<double> low = lines(0), high = lines(k);
    gather(0, order, true, order == n);
    multiply(0, low, 0, k, rest, k, carry);
    multiply(1, high, k, rest, rest, k, carry);
    multiply(uplo::upper, k, 0, rest, high);
    multiply(1, low, 0, k, 0, rest, high);
    move(high, rest, low);
    if (order == n) return move(carry, k, lines(rest));

    index base = k;
    for (; n - base > 2 * k; base += k) {
      const matrix<double> done = lines(base), next = lines(base + k);
      gather(base, 2 * k, false, false);
      move(next, k, done);
      multiply(uplo::upper, k, 0, k, done);
      multiply(1, carry, 0, k, 0, k, done);
      multiply(uplo::lower, 0, k, k, carry);
      multiply(1, next, k, k, k, k, carry);
    }
    const index last = n - base, left = last - k;
    const matrix<double> copy = lines(base), end = lines(n - k);
    gather(base, last, false, true);
    move(lines(base + k), left, copy);
    multiply(0, copy, k, left, left, k, end);
    multiply(1, carry, 0, k, left, k, end);
    multiply(uplo::upper, k, 0, left, copy);
    multiply(1, carry, 0, k, 0, left, copy);
  }

  void descend() const {
    const index k = sweeps;
    index base = ((n - 1) / k - 1) * k;
    const index order = n - base, rest = order - k;
    const matrix<double> low = lines(base), high = lines(base + rest);
    gather(base, order, true, base == 0);
    multiply(0, high, rest, k, 0, k, carry);
    multiply(1, low, 0, rest, 0, k, carry);
    multiply(uplo::lower, 0, k, rest, low);
    multiply(1, high, rest, k, k, rest, low);
    move(low, rest, lines(base + k));
    if (base == 0) return move(carry, k, low);

    for (base -= k; base > 0; base -= k) {
      const matrix<double> next = lines(base), done = lines(base + k);
      gather(base, 2 * k, false, false);
      move(next, k, done);
      multiply(uplo::lower, 0, k, k, done);
      multiply(1, carry, k, k, k, k, done);
      multiply(uplo::upper, k, 0, k, carry);
      multiply(1, next, 0, k, 0, k, carry);
    }
    const matrix<double> start = lines(0), copy = lines(k);
    gather(0, 2 * k, false, true);
    move(start, k, copy);
    multiply(0, copy, 0, k, 0, k, start);
    multiply(1, carry, k, k, 0, k, start);
    multiply(uplo::lower, 0, k, k, copy);
    multiply(1, carry, k, k, k, k, copy);
  }
};

}  // namespace

void lasr_sweeps(side at, bool forward, index m, index n, index sweeps, matrix<const double> rotations,
                 matrix<double> a, double* work) {
  if (sweeps == 0 || m == 0 || n == 0) return;
  if ((at == side::right ? m : n) > short_line) return window(at, forward, m, n, sweeps, rotations, a, work).apply();
  for (index k = 0; k < sweeps; ++k) lasr(at, forward, m, n, rotations.column(2 * k), rotations.column(2 * k + 1), a);
}

void cover_same_lines(matrix<double> rotations, index count, index first, index last, index from, index to) {
  const auto fill = [=](index begin, index end, index sweep, index sweeps) {
    for (; sweep < sweeps; ++sweep)
      for (index i = begin; i < end; ++i) rotations(i, 2 * sweep) = 1, rotations(i, 2 * sweep + 1) = 0;
  };
  fill(first, from, count, count + 1), fill(to, last, count, count + 1);
  fill(from, first, 0, count), fill(last, to, 0, count);
}

}  // namespace ruv
