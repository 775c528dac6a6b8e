// Q^H A Z = H, Q^H B Z = T. Rotations of rows k - 1 and k take column j of A from the bottom up to its subdiagonal.
// Each of them leaves one element below the diagonal of B, which a rotation of columns k and k - 1 takes away at once.
//
// Large matrices see them window by window along the diagonal: only the window itself is turned at once, what lies
// beside it follows in strips. That changes the order between elements, never that of the rotations of one element.
#include "core/blas.h"
#include "core/well_spaced.h"
#include "lapack/auxiliary/matrices.h"
#include "lapack/auxiliary/tuning.h"
#include "lapack/generalized/factor_updates.h"
#include "lapack/generalized/generalized.h"

namespace ruv {
namespace {

constexpr index width = block_gghrd;

// Finds both rotations for row k, and applies them to the rows from `top` on and the columns before `end`.
template <class T>
std::pair<rotation<T>, rotation<T>> turn(index j, index k, range rows_of_a, index top_of_b, range columns_of_a,
                                         index end, matrix<T> a, matrix<T> b) {
  const rotation<T> rows = lartg(a(k - 1, j), a(k, j));
  a(k - 1, j) = rows.r, a(k, j) = T(0);
  rot(columns_of_a.count, &a(k - 1, columns_of_a.first), a.ld, &a(k, columns_of_a.first), a.ld, rows.c, rows.s);
  rot(end + 1 - k, &b(k - 1, k - 1), b.ld, &b(k, k - 1), b.ld, rows.c, rows.s);
  const rotation<T> columns = lartg(b(k, k), b(k, k - 1));
  b(k, k) = columns.r, b(k, k - 1) = T(0);
  rot(rows_of_a.count, &a(rows_of_a.first, k), 1, &a(rows_of_a.first, k - 1), 1, columns.c, columns.s);
  rot(k - top_of_b, &b(top_of_b, k), 1, &b(top_of_b, k - 1), 1, columns.c, columns.s);
  return {rows, columns};
}

template <class T>
void in_windows(index n, index first, index end, matrix<T> a, matrix<T> b, factor_updates<T>& factors) {
  for (index j = first; j < end - 2; ++j) {
    for (index bottom = end - 1, top; bottom > j + 1; bottom = top) {
      top = at_least(j + 1, bottom - width + 1);
      const range window{top, bottom - top + 1};
      double c[width];
      T s[width];
      for (index k = bottom; k > top; --k) {
        const auto [rows, columns] = turn(j, k, window, top, window, bottom + 1, a, b);
        c[k - 1 - top] = rows.c, s[k - 1 - top] = rows.s;
        factors.at(k - 1) = {{rows.c, rows.s}, {columns.c, columns.s}};
      }

      const auto turn_rows = [&](matrix<T> x, range lines) {
        rot_rows(false, window.count, lines.count, c, s, x.block(top, lines.first));
      };
      const auto strip = [](range lines, bool cut) { return blocks(lines.count, cut ? width : lines.count); };
      const auto turn_columns = [&](matrix<T> x, range lines, bool cut) {
        for (const range s : strip(lines, cut))
          for (index k = bottom, i = lines.first + s.first; k > top; --k) {
            const auto& r = factors.at(k - 1).columns;
            rot(s.count, &x(i, k), 1, &x(i, k - 1), 1, r.c, r.s);
          }
      };
      const range right{bottom + 1, n - bottom - 1}, below{bottom + 1, end - bottom - 1};
      turn_rows(a, {j + 1, top - j - 1});
      turn_rows(a, right);
      turn_rows(b, right);
      turn_columns(b, {0, top}, top >= crossover_gghrd);
      turn_columns(a, {0, top}, top >= crossover_gghrd);
      turn_columns(a, below, below.count >= crossover_gghrd);
    }
    factors.keep(j + 1, end - 1);
  }
  factors.apply();
}

}  // namespace

template <class T>
void gghrd(index n, index first, index end, matrix<T> a, matrix<T> b, matrix<T> q, matrix<T> z) {
  if (n <= 1) return;
  laset<T>(part::lower, n - 1, n - 1, T(0), T(0), b.block(1, 0));

  const well_spaced near_a(part::full, n, n, a), near_b(part::full, n, n, b);
  a = near_a.block, b = near_b.block;
  factor_updates<T> factors(n, n < crossover_gghrd ? 0 : width, false, q, z);
  if (factors.keeps()) return in_windows(n, first, end, a, b, factors);
  for (index j = first; j < end - 2; ++j)
    for (index k = end - 1; k > j + 1; --k) {
      const auto [rows, columns] = turn(j, k, {0, end}, 0, {j + 1, n - 1 - j}, n, a, b);
      factors.turn_rows(k - 1, rows), factors.turn_columns(k - 1, columns);
    }
}
RUV_INSTANTIATE(gghrd)

}  // namespace ruv
