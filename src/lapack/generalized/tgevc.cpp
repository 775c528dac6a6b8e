// Eigenvectors of a complex pair (S, P) of triangular matrices, P with a real diagonal: (a S - b P) x = 0 and
// y^H (a S - b P) = 0 for each eigenvalue b / a, solved element by element and kept within the range.
#include <algorithm>

#include "core/blas.h"
#include "lapack/auxiliary/scalar.h"
#include "lapack/generalized/generalized.h"

namespace ruv {
namespace {

class triangular_pair {
  const index n;
  const matrix<const cplx> s, p;
  double *const s_sums, *const p_sums;  // of the columns above the diagonal
  const double small, large;
  double s_norm, p_norm, s_scale, p_scale;

  // Of one eigenvalue.
  double a, a_size, b_size, least;
  cplx b;

  void scale(cplx* x, index count, double factor) const {
    for (index i = 0; i < count; ++i) x[i] = mul(factor, x[i]);
  }
  cplx diagonal(index j) const {
    const cplx d = mul(a, s(j, j)) - cmul(b, p(j, j));
    return magnitude(d) <= least ? cplx(least) : d;
  }
  double growth(index j) const { return a_size * s_sums[j] + b_size * p_sums[j]; }

 public:
  triangular_pair(index n, matrix<const cplx> s, matrix<const cplx> p, double* sums)
      : n(n),
        s(s),
        p(p),
        s_sums(sums),
        p_sums(sums + n),
        small(safe_minimum * static_cast<double>(n) / precision),
        large(1 / (safe_minimum * static_cast<double>(n))) {
    const auto norm = [n](matrix<const cplx> x, double* sum) {
      double most = 0;
      for (index j = 0; j < n; ++j) {
        sum[j] = 0;
        for (index i = 0; i < j; ++i) sum[j] += magnitude(x(i, j));
        most = std::max(most, sum[j] + magnitude(x(j, j)));
      }
      return most;
    };
    s_norm = norm(s, s_sums), p_norm = norm(p, p_sums);
    s_scale = 1 / std::max(s_norm, safe_minimum), p_scale = 1 / std::max(p_norm, safe_minimum);
  }

  // False: both diagonal elements are 0, and any number is an eigenvalue.
  bool choose(index j);
  void left(index j, cplx* x) const;
  void right(index j, cplx* x) const;
};

bool triangular_pair::choose(index j) {
  const double s_size = magnitude(s(j, j)), p_size = std::fabs(p(j, j).re);
  if (s_size <= safe_minimum && p_size <= safe_minimum) return false;
  const double factor = 1 / std::max({s_size * s_scale, p_size * p_scale, safe_minimum});
  const cplx alpha = mul(s_scale, mul(factor, s(j, j)));
  const double beta = factor * p(j, j).re * p_scale;
  a = beta * s_scale, b = mul(p_scale, alpha);
  const bool a_lost = std::fabs(beta) >= safe_minimum && std::fabs(a) < small,
             b_lost = magnitude(alpha) >= safe_minimum && magnitude(b) < small;
  if (a_lost || b_lost) {
    double up = 1;
    if (a_lost) up = small / std::fabs(beta) * std::min(s_norm, 1 / small);
    if (b_lost) up = std::max(up, small / magnitude(alpha) * std::min(p_norm, 1 / small));
    up = std::min(up, 1 / (safe_minimum * std::max({1.0, std::fabs(a), magnitude(b)})));
    a = a_lost ? s_scale * (up * beta) : up * a;
    b = b_lost ? mul(p_scale, mul(up, alpha)) : mul(up, b);
  }
  a_size = std::fabs(a), b_size = magnitude(b);
  least = std::max({precision * a_size * s_norm, precision * b_size * p_norm, safe_minimum});
  return true;
}

// Forward from row j; the rows above are 0.
void triangular_pair::left(index j, cplx* x) const {
  double size = 1;
  std::fill_n(x, n, cplx(0));
  x[j] = cplx(1);
  for (index k = j + 1; k < n; ++k) {
    if (std::max({s_sums[k], p_sums[k], growth(k)}) > large * (1 / size)) scale(x + j, k - j, 1 / size), size = 1;
    cplx s_sum(0), p_sum(0);
    for (index i = j; i < k; ++i) {
      s_sum = s_sum + cmul(conj(s(i, k)), x[i]);
      p_sum = p_sum + cmul(conj(p(i, k)), x[i]);
    }
    cplx sum = mul(a, s_sum) - cmul(conj(b), p_sum);
    const cplx d = conj(diagonal(k));
    if (magnitude(d) < 1 && magnitude(sum) >= large * magnitude(d)) {
      const double down = 1 / magnitude(sum);
      scale(x + j, k - j, down);
      size *= down, sum = mul(down, sum);
    }
    x[k] = ladiv(-sum, d);
    size = std::max(size, magnitude(x[k]));
  }
}

// Backward from row j; the rows below are 0.
void triangular_pair::right(index j, cplx* x) const {
  std::fill_n(x, n, cplx(0));
  for (index i = 0; i < j; ++i) x[i] = mul(a, s(i, j)) - cmul(b, p(i, j));
  x[j] = cplx(1);
  for (index k = j - 1; k >= 0; --k) {
    const cplx d = diagonal(k);
    if (magnitude(d) < 1 && magnitude(x[k]) >= large * magnitude(d)) scale(x, j + 1, 1 / magnitude(x[k]));
    x[k] = ladiv(-x[k], d);
    if (k == 0) break;
    const double size = magnitude(x[k]);
    if (size > 1 && std::max({a_size, b_size, growth(k)}) >= large * (1 / size)) scale(x, j + 1, 1 / size);
    const cplx by_s = mul(a, x[k]), by_p = cmul(b, x[k]);
    for (index i = 0; i < k; ++i) x[i] = x[i] + cmul(by_s, s(i, k)) - cmul(by_p, p(i, k));
  }
}

// Copies the rows of a vector so that the largest becomes 1; the others are 0, and so are all where there is nothing to
// enlarge.
void normalized(index n, const cplx* x, range rows, cplx* to) {
  double size = 0;
  for (index i = rows.first; i < rows.end(); ++i) size = std::max(size, magnitude(x[i]));
  std::fill_n(to, n, cplx(0));
  if (size > safe_minimum)
    for (index i = rows.first; i < rows.end(); ++i) to[i] = mul(1 / size, x[i]);
}

}  // namespace

void tgevc(which_vectors which, const int* selected, index m, index n, matrix<const cplx> s, matrix<const cplx> p,
           const matrix<cplx>* vl, const matrix<cplx>* vr, cplx* work, double* real_work) {
  if (n == 0) return;
  triangular_pair pair(n, s, p, real_work);
  cplx *const x = work, *const carried = work + n;
  const bool carry = which == which_vectors::carried_back;
  for (const bool left : {true, false}) {
    const matrix<cplx>* const v = left ? vl : vr;
    if (!v) continue;
    // A vector takes the place of a column of Q or Z that no later one needs.
    index column = left ? -1 : m;
    for (index i = 0; i < n; ++i) {
      const index j = left ? i : n - 1 - i;
      if (which == which_vectors::selected && !selected[j]) continue;
      column += left ? 1 : -1;
      cplx* const to = v->column(column);
      if (!pair.choose(j)) {
        std::fill_n(to, n, cplx(0));
        to[column] = cplx(1);
        continue;
      }
      left ? pair.left(j, x) : pair.right(j, x);
      const range rows = left ? range{j, n - j} : range{0, j + 1};
      if (carry)
        gemv(op::none, n, rows.count, cplx(1), v->block(0, rows.first), x + rows.first, 1, cplx(0), carried, 1);
      normalized(n, carry ? carried : x, carry ? range{0, n} : rows, to);
    }
  }
}

}  // namespace ruv
