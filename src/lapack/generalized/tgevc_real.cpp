// Eigenvectors of a real pair (S, P), S with blocks of order 2 beside a diagonal P: (a S - b P) x = 0 and
// (a S - conj(b) P)^T y = 0, solved block by block and kept within the range. Complex eigenvalues have complex vectors,
// in the same steps.
#include "core/blas.h"
#include "lapack/auxiliary/small_systems.h"
#include "lapack/generalized/pencil.h"

namespace ruv {
namespace {

// One eigenvector. V: double or cplx, as the eigenvalue is.
template <class V>
class vector_of {
  const pencil<double>& pair;
  const pencil_value<V>& w;
  V* const x;
  double most = 1;  // no element is larger

  void scale(index from, index end, double factor) {
    for (index i = from; i < end; ++i) x[i] = mul(factor, x[i]);
    most *= factor;
  }
  V diagonal(index k) const { return V(w.a * pair.s(k, k)) - mul(pair.p(k, k), w.b); }
  small_solution<V> solve(bool transposed, index k, index order, const V (&right)[2]) const {
    return laln2(transposed, order, w.least, w.a, pair.s.block(k, k), pair.p(k, k),
                 order == 2 ? pair.p(k + 1, k + 1) : 0, right, w.b);
  }
  void begin(side at, range own);
  void take_over(index k);

 public:
  vector_of(const pencil<double>& pair, const pencil_value<V>& w, V* x) : pair(pair), w(w), x(x) {}
  void left(range own);
  void right(range own);
};

// -x / d. The reciprocal of a d next to 0 is infinite.
template <class V>
V minus_quotient(V x, double d) {
  if (has_reciprocal(std::fabs(d))) return mul(-1 / d, x);
  return mul(-1 / (d / safe_minimum), mul(1 / safe_minimum, x));
}

// The rows of the eigenvalue itself.
template <class V>
void vector_of<V>::begin(side at, range own) {
  std::fill_n(x, pair.n, V(0));
  const index k = own.first;
  if (own.count == 1) return void(x[k] = V(1));
  const index u = at == side::left ? k : k + 1, v = 2 * k + 1 - u;
  const double beside = w.a * pair.s(k + 1, k), size = magnitude(diagonal(u));
  if (at == side::left ? std::fabs(beside) > size : std::fabs(beside) >= size)
    x[u] = V(1), x[v] = minus_quotient(diagonal(u), beside);
  else
    x[v] = V(1), x[u] = minus_quotient(diagonal(v), w.a * pair.s(k, k + 1));
  most = std::max(magnitude(x[k]), magnitude(x[k + 1]));
}

// Forward from the rows of the eigenvalue; those above are 0.
template <class V>
void vector_of<V>::left(range own) {
  begin(side::left, own);
  const index first = own.first;
  for (index k = own.end(), order; k < pair.n; k += order) {
    order = pair.joined(k + 1) ? 2 : 1;
    double size = 0;
    for (index l = k; l < k + order; ++l) size = std::max({size, pair.s_sums[l], pair.p_sums[l], pair.growth(l, w)});
    const double down = 1 / std::max(1.0, most);
    if (size > pair.large * down) scale(first, k, down);

    V right[2] = {};
    for (index l = 0; l < order; ++l) {
      V s_sum(0), p_sum(0);
      for (index i = first; i < k; ++i) {
        s_sum = s_sum + mul(pair.s(i, k + l), x[i]);
        p_sum = p_sum + mul(pair.p(i, k + l), x[i]);
      }
      right[l] = mul(w.b, p_sum) - mul(w.a, s_sum);
    }
    const small_solution<V> found = solve(true, k, order, right);
    if (found.scale < 1) scale(first, k, found.scale);
    most = std::max(most, found.norm);
    std::copy_n(found.x, order, x + k);
  }
}

// Takes what is known of row k to the other side of the equations above.
template <class V>
void vector_of<V>::take_over(index k) {
  const index above = pair.joined(k) ? k - 1 : k;
  const V by_s = mul(-w.a, x[k]), by_p = mul(w.b, x[k]);
  const double *const s = pair.s.column(k), *const p = pair.p.column(k);
  for (index i = 0; i < above; ++i) x[i] = x[i] + mul(s[i], by_s) + mul(p[i], by_p);
}

// Backward; the rows below are 0.
template <class V>
void vector_of<V>::right(range own) {
  begin(side::right, own);
  const index end = own.end();
  for (index k = own.first; k < end; ++k) take_over(k);
  for (index k = own.first, order; k > 0;) {
    order = pair.joined(k - 1) ? 2 : 1;
    k -= order;
    const V right[2] = {x[k], x[k + order - 1]};
    const small_solution<V> found = solve(false, k, order, right);
    if (found.scale < 1) scale(0, end, found.scale);
    most = std::max(most, found.norm);
    std::copy_n(found.x, order, x + k);
    if (k == 0) break;

    double size = std::max(w.a_size, w.b_size);
    for (index l = k; l < k + order; ++l) size = std::max(size, pair.growth(l, w));
    const double down = 1 / std::max(1.0, most);
    if (size > pair.large * down) scale(0, end, down);
    for (index l = k; l < k + order; ++l) take_over(l);
  }
}

// The first of the two eigenvalues of rows k and k + 1. False: they are real.
bool choose_pair(const pencil<double>& pair, index k, pencil_value<cplx>& w) {
  const pair_eigenvalues found = lag2(pair.s.block(k, k), pair.p.block(k, k), 100 * safe_minimum);
  if (found.im == 0) return false;
  w.a = found.first.scale, w.b = {found.first.re, found.im};
  pair.measure(w);
  const auto lost = [](double size) { return size * precision < safe_minimum && size >= safe_minimum; };
  double by = 1;
  if (lost(w.a_size)) by = least_pivot / w.a_size;
  if (lost(w.b_size)) by = std::max(by, least_pivot / w.b_size);
  if (safe_minimum * w.a_size > pair.s_scale) by = pair.s_scale / (safe_minimum * w.a_size);
  if (safe_minimum * w.b_size > pair.p_scale) by = std::min(by, pair.p_scale / (safe_minimum * w.b_size));
  w.a *= by, w.b = mul(by, w.b);
  pair.measure(w);
  return true;
}

// Puts a vector into as many columns as it has parts, or what the matrix there makes of it, and makes its largest
// element 1.
template <class V>
void store(index n, const V* x, range rows, matrix<double> carried_by, double* carried, double* to, index ld) {
  constexpr index parts = sizeof(V) / sizeof(double);
  const double* const each = reinterpret_cast<const double*>(x);
  for (index part = 0; part < parts; ++part) {
    double* const column = carried + part * n;
    if (carried_by)
      gemv(op::none, n, rows.count, 1.0, carried_by.block(0, rows.first), each + parts * rows.first + part, parts, 0.0,
           column, 1);
    else
      copy(n, each + part, parts, column, 1);
  }
  double size = 0;
  for (index i = 0; i < n; ++i)
    size = std::max(size, std::fabs(carried[i]) + (parts > 1 ? std::fabs(carried[n + i]) : 0));
  const double by = size > safe_minimum ? 1 / size : 1;
  for (index part = 0; part < parts; ++part)
    for (index i = 0; i < n; ++i) to[i + part * ld] = by * carried[i + part * n];
}

int find_vectors(which_vectors which, const int* selected, index m, index n, matrix<const double> s,
                 matrix<const double> p, matrix<double> vl, matrix<double> vr, double* work) {
  const pencil<double> pair(n, s, p, work);
  double *const x = work + 2 * n, *const carried = work + 4 * n;
  for (const side at : {side::left, side::right}) {
    const bool left = at == side::left;
    const matrix<double> v = left ? vl : vr;
    if (!v) continue;
    const auto compute = [&]<class V>(const pencil_value<V>& w, range own, double* to) {
      V* const element = reinterpret_cast<V*>(x);
      vector_of<V> vector(pair, w, element);
      left ? vector.left(own) : vector.right(own);
      const range rows = left ? range{own.first, n - own.first} : range{0, own.end()};
      store(n, element, rows, which == which_vectors::carried_back ? v : matrix<double>{}, carried, to, v.ld);
    };
    // A vector takes the place of columns of Q or Z that no later one needs.
    index column = left ? 0 : m;
    for (index next = left ? 0 : n, order; left ? next < n : next > 0; next += left ? order : -order) {
      order = pair.joined(left ? next + 1 : next - 1) ? 2 : 1;
      const index k = left ? next : next - order;
      if (which == which_vectors::selected && !selected[k] && !selected[k + order - 1]) continue;
      if (!left) column -= order;
      double* const to = v.column(column);
      pencil_value<double> single;
      pencil_value<cplx> complex;
      if (order == 2) {
        if (!choose_pair(pair, k, complex)) return static_cast<int>(k + 1);
        if (left) complex.b = conj(complex.b);
        compute(complex, {k, 2}, to);
      } else if (pair.choose(k, single)) {
        compute(single, {k, 1}, to);
      } else {
        std::fill_n(to, n, 0.0);
        to[column] = 1;  // no vector: it marks its column, and is not multiplied
      }
      if (left) column += order;
    }
  }
  return 0;
}

}  // namespace

int tgevc(which_vectors which, const int* selected, index m, index n, matrix<const double> s, matrix<const double> p,
          matrix<double> vl, matrix<double> vr, double* work) {
  if (n == 0) return 0;
  return solve_in_range(n, s, p, [&](matrix<const double> s, matrix<const double> p) {
    return find_vectors(which, selected, m, n, s, p, vl, vr, work);
  });
}

}  // namespace ruv
