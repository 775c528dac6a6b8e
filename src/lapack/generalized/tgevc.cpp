// Eigenvectors of a complex pair (S, P) of triangular matrices, P with a real diagonal: (a S - b P) x = 0 and
// y^H (a S - b P) = 0 for each eigenvalue b / a, solved element by element and kept within the range.
#include "core/blas.h"
#include "lapack/generalized/pencil.h"

namespace ruv {
namespace {

class triangular_pair : pencil<cplx> {
  pencil_value<cplx> w;

  void scale(cplx* x, index count, double factor) const {
    for (index i = 0; i < count; ++i) x[i] = mul(factor, x[i]);
  }
  cplx diagonal(index j) const {
    const cplx d = mul(w.a, s(j, j)) - cmul(w.b, p(j, j));
    return magnitude(d) <= w.least ? cplx(w.least) : d;
  }

 public:
  using pencil::pencil;
  bool choose(index j) { return pencil::choose(j, w); }
  void left(index j, cplx* x) const;
  void right(index j, cplx* x) const;
};

// Forward from row j; the rows above are 0. The sums must stay in range before a and b are multiplied in.
void triangular_pair::left(index j, cplx* x) const {
  double size = 1;
  std::fill_n(x, n, cplx(0));
  x[j] = cplx(1);
  for (index k = j + 1; k < n; ++k) {
    if (std::max({s_sums[k], p_sums[k], growth(k, w)}) > large * (1 / size)) scale(x + j, k - j, 1 / size), size = 1;
    cplx s_sum(0), p_sum(0);
    for (index i = j; i < k; ++i) {
      s_sum = s_sum + cmul(conj(s(i, k)), x[i]);
      p_sum = p_sum + cmul(conj(p(i, k)), x[i]);
    }
    cplx sum = mul(w.a, s_sum) - cmul(conj(w.b), p_sum);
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

// Backward from row j; the rows below are 0. Here a x and b x come first, and must stay in range.
void triangular_pair::right(index j, cplx* x) const {
  std::fill_n(x, n, cplx(0));
  for (index i = 0; i < j; ++i) x[i] = mul(w.a, s(i, j)) - cmul(w.b, p(i, j));
  x[j] = cplx(1);
  for (index k = j - 1; k >= 0; --k) {
    const cplx d = diagonal(k);
    if (magnitude(d) < 1 && magnitude(x[k]) >= large * magnitude(d)) scale(x, j + 1, 1 / magnitude(x[k]));
    x[k] = ladiv(-x[k], d);
    if (k == 0) break;
    const double size = magnitude(x[k]);
    if (size > 1 && std::max({w.a_size, w.b_size, growth(k, w)}) >= large * (1 / size)) scale(x, j + 1, 1 / size);
    const cplx by_s = mul(w.a, x[k]), by_p = cmul(w.b, x[k]);
    for (index i = 0; i < k; ++i) x[i] = x[i] + cmul(by_s, s(i, k)) - cmul(by_p, p(i, k));
  }
}

// Copies the rows of a vector so that the largest becomes 1; the others are 0, and so are all where there is nothing to
// enlarge.
void normalised(index n, const cplx* x, range rows, cplx* to) {
  double size = 0;
  bool nothing = true;  // a NaN is something
  for (index i = rows.first; i < rows.end(); ++i) {
    const double element = magnitude(x[i]);
    size = std::max(size, element), nothing = nothing && element <= safe_minimum;
  }
  std::fill_n(to, n, cplx(0));
  if (!nothing)
    for (index i = rows.first; i < rows.end(); ++i) to[i] = mul(1 / size, x[i]);
}

void find_vectors(which_vectors which, const int* selected, index m, index n, matrix<const cplx> s,
                  matrix<const cplx> p, matrix<cplx> vl, matrix<cplx> vr, cplx* work, double* real_work) {
  triangular_pair pair(n, s, p, real_work);
  cplx *const x = work, *const carried = work + n;
  const bool carry = which == which_vectors::carried_back;
  for (const bool left : {true, false}) {
    const matrix<cplx> v = left ? vl : vr;
    if (!v) continue;
    // A vector takes the place of a column of Q or Z that no later one needs.
    index column = left ? -1 : m;
    for (index i = 0; i < n; ++i) {
      const index j = left ? i : n - 1 - i;
      if (which == which_vectors::selected && !selected[j]) continue;
      column += left ? 1 : -1;
      cplx* const to = v.column(column);
      if (!pair.choose(j)) {
        std::fill_n(to, n, cplx(0));
        to[column] = cplx(1);  // no vector: it marks its column, and is not multiplied
        continue;
      }
      left ? pair.left(j, x) : pair.right(j, x);
      const range rows = left ? range{j, n - j} : range{0, j + 1};
      if (carry) gemv(op::none, n, rows.count, cplx(1), v.block(0, rows.first), x + rows.first, 1, cplx(0), carried, 1);
      normalised(n, carry ? carried : x, carry ? range{0, n} : rows, to);
    }
  }
}

}  // namespace

int tgevc(which_vectors which, const int* selected, index m, index n, matrix<const cplx> s, matrix<const cplx> p,
          matrix<cplx> vl, matrix<cplx> vr, cplx* work, double* real_work) {
  if (n == 0) return 0;
  solve_in_range(n, s, p, [&](matrix<const cplx> s, matrix<const cplx> p) {
    find_vectors(which, selected, m, n, s, p, vl, vr, work, real_work);
  });
  return 0;
}

}  // namespace ruv
