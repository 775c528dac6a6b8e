// The eigenvalues alpha / beta of a complex pair (H, T), H upper Hessenberg and T upper triangular: sweeps of rotations
// with a single shift bring H to triangular form, too, from the lower right corner up.
#include <complex>

#include "lapack/auxiliary/matrices.h"
#include "lapack/auxiliary/norms.h"
#include "lapack/auxiliary/tuning.h"
#include "lapack/generalized/factor_updates.h"
#include "lapack/generalized/generalized.h"

namespace ruv {
namespace {

cplx square_root(cplx x) {
  const std::complex<double> root = std::sqrt(std::complex<double>(x.re, x.im));
  return {root.real(), root.imag()};
}
double larger(double a, double b) { return a < b ? b : a; }

class qz_iteration {
  const bool schur;
  const index n, lowest;  // lowest: where the part to reduce begins
  const matrix<cplx> h, t;
  cplx *const alpha, *const beta;
  factor_updates<cplx> factors;

  double h_negligible = 0, t_negligible = 0, h_scale = 0, t_scale = 0;
  index last = 0;                    // where the block at work ends; the eigenvalues behind it are known
  index first_row = 0, columns = 0;  // rotations of columns reach from this row on, those of rows up to these columns
  index sweeps = 0;                  // since the last eigenvalue
  cplx exceptional_shift{0};

  // Rows i and i + 1 from column j on, and columns i + 1 and i from one row to another.
  void turn_rows(matrix<cplx> x, index i, index j, const rotation<cplx>& r) const {
    if (j < columns) rot(columns - j, &x(i, j), x.ld, &x(i + 1, j), x.ld, r.c, r.s);
  }
  static void turn_columns(matrix<cplx> x, index i, index from, index end, double c, cplx s) {
    if (from < end) rot(end - from, &x(from, i + 1), 1, &x(from, i), 1, c, s);
  }

  bool standardize(index j, cplx& factor);
  void chase_zero_down(index j);
  index drop_rows(index j, bool above);
  void deflate_infinite();
  bool deflate();
  enum class found { block, eigenvalue, infinite };
  found search(index& first);
  cplx shift(cplx& start_of_pair) const;
  void sweep(index first);

 public:
  qz_iteration(bool schur, index n, index lowest, matrix<cplx> h, matrix<cplx> t, cplx* alpha, cplx* beta,
               const matrix<cplx>* q, const matrix<cplx>* z)
      : schur(schur),
        n(n),
        lowest(lowest),
        h(h),
        t(t),
        alpha(alpha),
        beta(beta),
        factors(n, tiny(n, -1) ? 1 : block_hgeqz, true, q, z) {}

  // Eigenvalues outside of the part to reduce.
  void finish(index from, index end) {
    cplx factor;
    for (index j = from; j < end; ++j)
      if (standardize(j, factor)) factors.scale_column(j, factor);
  }
  int run(index end);
};

// Makes T(j, j) real and not negative, which completes eigenvalue j. True if column j of Z is to be multiplied, too.
bool qz_iteration::standardize(index j, cplx& factor) {
  const double size = modulus(t(j, j));
  const bool turned = size > safe_minimum;
  if (turned) {
    factor = {t(j, j).re / size, -t(j, j).im / size};
    if (schur) scal(j, factor, t.column(j), 1), scal(j, factor, h.column(j), 1);
    h(j, j) = cmul(h(j, j), factor);
  }
  t(j, j) = cplx(turned ? size : 0);
  alpha[j] = h(j, j), beta[j] = t(j, j);
  return turned;
}

// T(j, j) = 0 inside a block: the zero goes down to the end of the block.
void qz_iteration::chase_zero_down(index j) {
  for (; j < last; ++j) {
    const rotation<cplx> rows = lartg(t(j, j + 1), t(j + 1, j + 1));
    t(j, j + 1) = rows.r, t(j + 1, j + 1) = cplx(0);
    turn_rows(t, j, j + 2, rows);
    turn_rows(h, j, j - 1, rows);
    factors.turn_rows(j, rows);
    const rotation<cplx> back = lartg(h(j + 1, j), h(j + 1, j - 1));
    h(j + 1, j) = back.r, h(j + 1, j - 1) = cplx(0);
    turn_columns(h, j - 1, first_row, j + 1, back.c, back.s);
    turn_columns(t, j - 1, first_row, j, back.c, back.s);
    factors.turn_columns(j - 1, back);
  }
}

// T(j, j) = 0 where a block begins: a rotation takes H(j + 1, j) away, and row j is done. Returns the first row behind
// it whose T is not 0. `above`: H(j, j - 1) is not 0, but small enough to be left out.
index qz_iteration::drop_rows(index j, bool above) {
  for (; j < last; ++j) {
    const rotation<cplx> rows = lartg(h(j, j), h(j + 1, j));
    h(j, j) = rows.r, h(j + 1, j) = cplx(0);
    turn_rows(h, j, j + 1, rows);
    turn_rows(t, j, j + 1, rows);
    factors.turn_rows(j, rows);
    if (above) h(j, j - 1) = mul(rows.c, h(j, j - 1));
    above = false;
    if (magnitude(t(j + 1, j + 1)) >= t_negligible) return j + 1;
    t(j + 1, j + 1) = cplx(0);
  }
  return last + 1;
}

// Looks from the end upwards for the block to work on, or for an eigenvalue that is already there.
qz_iteration::found qz_iteration::search(index& first) {
  const auto splits = [&](index j) {
    if (j == lowest) return true;
    if (!(magnitude(h(j, j - 1)) <= h_negligible)) return false;
    h(j, j - 1) = cplx(0);
    return true;
  };
  if (splits(last)) return found::eigenvalue;
  if (modulus(t(last, last)) <= t_negligible) return t(last, last) = cplx(0), found::infinite;
  for (index j = last - 1;; --j) {
    const bool begins = splits(j);
    if (modulus(t(j, j)) < t_negligible) {
      t(j, j) = cplx(0);
      const bool nearly = !begins && magnitude(h(j, j - 1)) * (h_scale * magnitude(h(j + 1, j))) <=
                                         magnitude(h(j, j)) * (h_scale * h_negligible);
      factors.apply();
      if (!begins && !nearly) return chase_zero_down(j), found::infinite;
      first = drop_rows(j, nearly);
      return first < last ? found::block : first == last ? found::eigenvalue : found::infinite;
    }
    if (begins) return first = j, found::block;
  }
}

// T(last, last) = 0: a rotation of columns takes away what H has beside its last diagonal element.
void qz_iteration::deflate_infinite() {
  const rotation<cplx> r = lartg(h(last, last), h(last, last - 1));
  h(last, last) = r.r, h(last, last - 1) = cplx(0);
  for (const matrix<cplx>& x : {h, t}) turn_columns(x, last - 1, first_row, last, r.c, r.s);
  if (!factors.keeps()) return factors.turn_columns(last - 1, r);
  factors.at(last - 1) = {{1, cplx(0)}, {r.c, r.s}};
  factors.keep(last - 1, last);
}

// H(last, last - 1) = 0: one eigenvalue more. False if it was the last one.
bool qz_iteration::deflate() {
  cplx factor;
  if (standardize(last, factor))
    factors.keeps() ? factors.keep(last, last, factor) : factors.scale_column(last, factor);
  if (--last < lowest) return false;
  sweeps = 0, exceptional_shift = cplx(0);
  if (!schur) {
    columns = last + 1;
    if (first_row > last) first_row = lowest;
  }
  return true;
}

// The eigenvalue of the last two rows of H T^-1 that is nearer to its last element. `start` becomes the first element
// of the shifted pair as it is for a block of just these rows, free of cancellation.
cplx qz_iteration::shift(cplx& start) const {
  const index k = last - 1;
  const cplx d = mul(t_scale, t(k, k)), e = mul(t_scale, t(last, last));
  const cplx a11 = quotient(mul(h_scale, h(k, k)), d), a21 = quotient(mul(h_scale, h(last, k)), d),
             a22 = quotient(mul(h_scale, h(last, last)), e), u12 = quotient(t(k, last), t(last, last));
  const cplx b22 = a22 - cmul(u12, a21),
             b12 = quotient(mul(h_scale, h(k, last)) - cmul(mul(t_scale, t(k, last)), a11), e);
  const cplx x = mul(0.5, a11 - b22), y = square_root(cmul(x, x) + cmul(b12, a21));
  const cplx one = a11 - (x + y), other = a11 - (x - y);
  const bool nearer = modulus(one - a22) < modulus(other - a22);
  start = cmul(nearer ? x + y : x - y, d);
  return nearer ? one : other;
}

void qz_iteration::sweep(index first) {
  cplx start{0}, by;
  const bool exceptional = ++sweeps % 10 == 0;
  if (!schur) first_row = first;
  if (exceptional)
    by = exceptional_shift =
        exceptional_shift + quotient(mul(h_scale, h(last, last - 1)), mul(t_scale, t(last - 1, last - 1)));
  else
    by = shift(start);

  // The sweep may begin below two small elements in a row.
  const auto shifted = [&](index j) { return mul(h_scale, h(j, j)) - cmul(by, mul(t_scale, t(j, j))); };
  index j = last - 1;
  for (; j > first; --j) {
    double here = magnitude(shifted(j)), below = h_scale * magnitude(h(j + 1, j));
    const double size = larger(here, below);
    if (size < 1 && size != 0) here /= size, below /= size;
    if (magnitude(h(j, j - 1)) * below <= here * h_negligible) break;
  }
  if (j > first || first < last - 1 || exceptional) start = shifted(j);

  const index begin = j;
  rotation<cplx> rows = lartg(start, mul(h_scale, h(begin + 1, begin)));
  for (; j < last; ++j) {
    if (j > begin) {
      rows = lartg(h(j, j - 1), h(j + 1, j - 1));
      h(j, j - 1) = rows.r, h(j + 1, j - 1) = cplx(0);
    }
    turn_rows(h, j, j, rows);
    turn_rows(t, j, j, rows);
    const rotation<cplx> back = lartg(t(j + 1, j + 1), t(j + 1, j));
    t(j + 1, j + 1) = back.r, t(j + 1, j) = cplx(0);
    // What the rest of the sweep does not read can wait.
    turn_columns(h, j, factors.keeps() ? j + 1 : first_row, at_most(j + 2, last) + 1, back.c, back.s);
    if (factors.keeps()) {
      factors.at(j) = {{rows.c, rows.s}, {back.c, back.s}};
    } else {
      turn_columns(t, j, first_row, j + 1, back.c, back.s);
      factors.turn_rows(j, rows), factors.turn_columns(j, back);
    }
  }
  if (!factors.keeps()) return;
  for (const matrix<cplx>& x : {t, h})
    for (j = begin; j < last; ++j) {
      const auto& [c, s] = factors.at(j).columns;
      turn_columns(x, j, first_row, j + 1, c, s);
    }
  factors.keep(begin, last);
}

int qz_iteration::run(index end) {
  const index order = end - lowest;
  const double h_norm = lanhs<cplx>(order, h.block(lowest, lowest)),
               t_norm = lanhs<cplx>(order, t.block(lowest, lowest));
  h_negligible = larger(safe_minimum, precision * h_norm), t_negligible = larger(safe_minimum, precision * t_norm);
  h_scale = 1 / larger(safe_minimum, h_norm), t_scale = 1 / larger(safe_minimum, t_norm);
  last = end - 1, first_row = schur ? 0 : lowest, columns = schur ? n : end;

  index passes = 30 * order;
  for (bool more = true; more && passes > 0; --passes) {
    index first;
    const found what = search(first);
    if (what == found::infinite) deflate_infinite();
    if (what == found::block)
      sweep(first);
    else
      more = deflate();
  }
  factors.apply();
  return static_cast<int>(last < lowest ? 0 : last + 1);
}

}  // namespace

int hgeqz(bool schur, factor_wanted want_q, factor_wanted want_z, index n, index first, index end, matrix<cplx> h,
          matrix<cplx> t, cplx* alpha, cplx* beta, matrix<cplx> q, matrix<cplx> z) {
  if (want_q == factor_wanted::alone) laset<cplx>(part::full, n, n, cplx(0), cplx(1), q);
  if (want_z == factor_wanted::alone) laset<cplx>(part::full, n, n, cplx(0), cplx(1), z);
  qz_iteration pair(schur, n, first, h, t, alpha, beta, want_q == factor_wanted::no ? nullptr : &q,
                    want_z == factor_wanted::no ? nullptr : &z);
  pair.finish(end, n);
  if (end > first)
    if (const int info = pair.run(end)) return info;
  pair.finish(0, first);
  return 0;
}

}  // namespace ruv
