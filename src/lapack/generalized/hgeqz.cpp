// The eigenvalues alpha / beta of a complex pair (H, T), H upper Hessenberg and T upper triangular: sweeps of rotations
// with a single shift bring H to triangular form, too, from the lower right corner up.
#include "lapack/auxiliary/matrices.h"
#include "lapack/auxiliary/tuning.h"
#include "lapack/generalized/generalized.h"
#include "lapack/generalized/qz.h"

namespace ruv {
namespace {

class complex_qz : qz_pair<cplx> {
  const alpha_beta<cplx> w;

  bool standardise(index j, cplx& factor);
  bool deflate();
  cplx shift(cplx& start) const;
  void sweep(index first);

 public:
  complex_qz(bool schur, index n, index lowest, index end, matrix<cplx> h, matrix<cplx> t, const alpha_beta<cplx>& w,
             matrix<cplx> q, matrix<cplx> z)
      : qz_pair(schur, n, lowest, end, h, t, tiny(n, -1) ? 1 : block_hgeqz, q, z), w(w) {}

  // Eigenvalues outside of the part to reduce.
  void finish(index from, index end) {
    cplx factor;
    for (index j = from; j < end; ++j)
      if (standardise(j, factor)) factors.scale_column(j, factor);
  }
  int run();
};

// Makes T(j, j) real and not negative, which completes eigenvalue j. True if column j of Z is to be multiplied, too.
bool complex_qz::standardise(index j, cplx& factor) {
  const double size = modulus(t(j, j));
  const bool turned = size > safe_minimum;
  if (turned) {
    factor = quotient(conj(t(j, j)), size);
    if (schur) scal(j, factor, t.column(j), 1), scal(j, factor, h.column(j), 1);
    h(j, j) = cmul(h(j, j), factor);
  }
  t(j, j) = cplx(size <= safe_minimum ? 0 : size);  // a NaN stays
  w.alpha[j] = h(j, j), w.beta[j] = t(j, j);
  return turned;
}

// H(last, last - 1) = 0: one eigenvalue more. False if it was the last one.
bool complex_qz::deflate() {
  cplx factor;
  if (standardise(last, factor))
    factors.keeps() ? factors.keep(last, last, factor) : factors.scale_column(last, factor);
  return go_on(last);
}

// The eigenvalue of the last two rows of H T^-1 that is nearer to its last element. `start` becomes the first element
// of the shifted pair as it is for a block of just these rows, free of cancellation.
cplx complex_qz::shift(cplx& start) const {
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

void complex_qz::sweep(index first) {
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
    bring_to_one(here, below);
    if (magnitude(h(j, j - 1)) * below <= here * h_negligible) break;
  }
  if (j > first || first < last - 1 || exceptional) start = shifted(j);
  sweep_from(j, lartg(start, mul(h_scale, h(j + 1, j))));
}

int complex_qz::run() {
  index passes = 30 * (last + 1 - lowest);
  for (bool more = true; more && passes > 0; --passes) {
    index first;
    const found what = isolate(first);
    if (what == found::infinite) deflate_infinite();
    if (what == found::block && hopeless()) break;
    if (what == found::block)
      sweep(first);
    else
      more = deflate();
  }
  factors.apply();
  return static_cast<int>(last < lowest ? 0 : last + 1);
}

}  // namespace

int hgeqz_in_range(bool schur, index n, index first, index end, matrix<cplx> h, matrix<cplx> t, alpha_beta<cplx> w,
                   matrix<cplx> q, matrix<cplx> z) {
  return solve_pair<complex_qz>(schur, n, first, end, h, t, w, q, z);
}

}  // namespace ruv
