// Blocks of C and F are solved one by one, each with the diagonal blocks that it meets, and taken over to those that
// wait for them: from the lower left corner on, or transposed from the upper right one.
#include <cmath>
#include <initializer_list>

#include "core/blas.h"
#include "lapack/auxiliary/matrices.h"
#include "lapack/generalized/sylvester.h"

namespace ruv {
namespace {

constexpr index width = 2;  // of the blocks that are taken over by matrix products

// Cuts t into blocks of so many rows, or one more to keep a diagonal block of order 2 whole. Returns how many.
index cut(index n, index size, matrix<const double> t, int* starts) {
  index count = 0;
  for (index i = 0; i < n;) {
    starts[count++] = static_cast<int>(i);
    i += size;
    if (size > 1 ? i + 1 >= n : i >= n) break;  // a last row does not stand alone
    if (t(i, i - 1) != 0) ++i;
  }
  starts[count] = static_cast<int>(n);
  return count;
}

// z := z + alpha op(x) op(y), one of them a solved block that stands on that side. Blocks of `size` 1 are single
// diagonal blocks, at most 2 by 2, and take what is cheapest for their shape.
void add_product(index size, side solved, op x_op, op y_op, index m, index n, index k, double alpha,
                 matrix<const double> x, matrix<const double> y, matrix<double> z) {
  if (m == 0 || n == 0) return;
  const index across = solved == side::left ? m : n;
  if (size > 1 || (k > 1 && across > 1)) return gemm(x_op, y_op, m, n, k, alpha, x, y, 1.0, z);
  const op_matrix<const double> u(x, x_op), v(y, y_op);
  if (across > 1)
    gerc(m, n, alpha, u.data, u.row_step, v.data, v.column_step, z);
  else if (solved == side::left)
    for (index l = 0; l < k; ++l) axpy(n, alpha * u(0, l), v.at(l, 0), v.column_step, z.data, z.ld);
  else if (k == 1)
    axpy(m, alpha * v(0, 0), u.data, u.row_step, z.data, 1);
  else
    gemv(x_op, x_op == op::none ? m : k, x_op == op::none ? k : m, alpha, x, y.data, 1, 1.0, z.data, 1);
}

class solver {
  const op trans;
  const hard_side* const chosen;  // null: solves for C and F

  double solve_one(const sylvester& s);

 public:
  bool perturbed = false;
  double squares_scale = 0, squares = 1;
  index systems = 0;

  solver(op trans, const hard_side* chosen) : trans(trans), chosen(chosen) {}
  double solve(const sylvester& s, index size, int* starts);
};

// The equation of two diagonal blocks, as one system for vec(R) and vec(L).
double solver::solve_one(const sylvester& s) {
  const index half = s.m * s.n, order = 2 * half;
  double elements[64] = {}, x[8];
  int rows[8], columns[8];
  const op_matrix<double> z({elements, 8}, trans);
  for (index j = 0; j < s.n; ++j)
    for (index i = 0; i < s.m; ++i) {
      const index here = i + j * s.m;
      for (index k = 0; k < s.m; ++k) {
        *z.at(here, k + j * s.m) = s.a(i, k);
        if (i <= k) *z.at(half + here, k + j * s.m) = s.d(i, k);
      }
      for (index k = 0; k < s.n; ++k) {
        *z.at(here, half + i + k * s.m) = -s.b(k, j);
        if (k <= j) *z.at(half + here, half + i + k * s.m) = -s.e(k, j);
      }
      x[here] = s.c(i, j), x[half + here] = s.f(i, j);
    }
  perturbed |= getc2(order, {elements, 8}, rows, columns) > 0;
  const small_factors factors{order, {elements, 8}, rows, columns};
  double scale = 1;
  if (chosen)
    latdf(*chosen, factors, x, squares_scale, squares);
  else
    scale = gesc2(factors, x);
  for (index j = 0; j < s.n; ++j)
    for (index i = 0; i < s.m; ++i) s.c(i, j) = x[i + j * s.m], s.f(i, j) = x[half + i + j * s.m];
  ++systems;
  return scale;
}

double solver::solve(const sylvester& s, index size, int* starts) {
  const index p = cut(s.m, size, s.a, starts), q = cut(s.n, size, s.b, starts + p + 1);
  int *const column_starts = starts + p + 1, *const rest = column_starts + q + 1;
  double scale = 1;
  const auto solve_block = [&](index i, index i_end, index j, index j_end) {
    const index m = i_end - i, n = j_end - j;
    const matrix<double> r = s.c.block(i, j), l = s.f.block(i, j);
    const sylvester block{m, n, s.a.block(i, i), s.b.block(j, j), r, s.d.block(i, i), s.e.block(j, j), l};
    const double local = size > 1 ? solve(block, 1, rest) : solve_one(block);
    if (local != 1) {
      for (const matrix<double>& x : {s.c, s.f})
        for (index k = 0; k < s.n; ++k) {
          const bool beside = k >= j && k < j_end;
          scal(beside ? i : s.m, local, x.column(k), 1);
          if (beside) scal(s.m - i_end, local, &x(0, k) + i_end, 1);
        }
      scale *= local;
    }
    const auto from_left = [&](matrix<const double> x, matrix<const double> y, matrix<double> z) {
      if (trans == op::none)
        add_product(size, side::left, trans, trans, m, s.n - j_end, n, 1, x, y.block(j, j_end), z.block(i, j_end));
      else
        add_product(size, side::left, op::none, trans, m, j, n, 1, x, y.block(0, j), z.block(i, 0));
    };
    const auto from_right = [&](matrix<const double> x, matrix<const double> y, matrix<double> z) {
      if (trans == op::none)
        add_product(size, side::right, trans, trans, i, n, m, -1, x.block(0, i), y, z.block(0, j));
      else
        add_product(size, side::right, trans, op::none, s.m - i_end, n, m, -1, x.block(i, i_end), y, z.block(i_end, j));
    };
    if (trans == op::none) {
      from_right(s.a, r, s.c), from_right(s.d, r, s.f);
      from_left(l, s.b, s.c), from_left(l, s.e, s.f);
    } else {
      from_left(r, s.b, s.f), from_left(l, s.e, s.f);
      from_right(s.a, r, s.c), from_right(s.d, l, s.c);
    }
  };
  for (index step = 0; step < p * q; ++step) {
    const index i = trans == op::none ? p - 1 - step % p : step / q,
                j = trans == op::none ? step / p : q - 1 - step % q;
    solve_block(starts[i], starts[i + 1], column_starts[j], column_starts[j + 1]);
  }
  return scale;
}

}  // namespace

sylvester_solved tgsyl(op trans, const sylvester& s, int* starts) {
  solver of(trans, nullptr);
  const double scale = of.solve(s, width, starts);
  return {scale, of.perturbed};
}

double separation(hard_side chosen, const sylvester& s, int* starts) {
  laset<double>(part::full, s.m, s.n, 0, 0, s.c), laset<double>(part::full, s.m, s.n, 0, 0, s.f);
  solver of(op::none, &chosen);
  of.solve(s, width, starts);
  const index count = chosen == hard_side::look_ahead ? 2 * s.m * s.n : of.systems;
  return std::sqrt(static_cast<double>(count)) / (of.squares_scale * std::sqrt(of.squares));
}

}  // namespace ruv
