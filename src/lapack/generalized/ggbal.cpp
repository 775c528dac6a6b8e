// Balancing of a pair (A, B). Rows and columns change places so that eigenvalues which can be read off stand at both
// ends: (x x x; 0 block x; 0 0 x), with triangles around a block that is still to be solved. Rows and columns of the
// block are multiplied by powers of 10 that bring its elements next to 1.
#include <cmath>
#include <initializer_list>
#include <utility>

#include "core/blas.h"
#include "lapack/auxiliary/scalar.h"
#include "lapack/generalized/generalized.h"

namespace ruv {
namespace {

template <class T>
std::pair<index, index> permute(index n, matrix<T> a, matrix<T> b, double* rows, double* columns) {
  index first = 0, end = n;
  const auto zero = [&](index i, index j) { return a(i, j) == T(0) && b(i, j) == T(0); };
  // The one place of a line that is not 0, its last if all are, -1 if there are several.
  const auto single = [&](auto is_zero) -> index {
    index place = -1;
    for (index p = first; p < end; ++p) {
      if (is_zero(p)) continue;
      if (place >= 0) return -1;
      place = p;
    }
    return place < 0 ? end - 1 : place;
  };
  const auto exchange = [&](index i, index j, index to) {
    rows[to] = static_cast<double>(i), columns[to] = static_cast<double>(j);
    for (const matrix<T>* x : {&a, &b}) {
      if (i != to) swap(n - first, &(*x)(i, first), x->ld, &(*x)(to, first), x->ld);
      if (j != to) swap(end, x->column(j), 1, x->column(to), 1);
    }
  };

  for (index i = end - 1; i >= 0 && end > 1; --i)
    if (const index j = single([&](index p) { return zero(i, p); }); j >= 0) {
      exchange(i, j, end - 1);
      i = --end;
    }
  for (index j = 0; j < end && end > 1; ++j)
    if (const index i = single([&](index p) { return zero(p, j); }); i >= 0) {
      exchange(i, j, first);
      j = first++;
    }
  return {first, end};
}

// The exponents r(i) and c(j) that make r(i) + c(j) + log |A(i, j)| and the same for B small, in the mean over all
// elements other than 0: a system of linear equations, solved by conjugate gradients to half a unit.
template <class T>
void find_exponents(index first, index end, matrix<T> a, matrix<T> b, double* rows, double* columns, double* work,
                    index stride) {
  const index count = end - first;
  double *const to_columns = work + first, *const to_rows = to_columns + stride, *const by_rows = to_rows + stride,
                *const by_columns = by_rows + stride, *const row_rest = by_columns + stride,
                *const column_rest = row_rest + stride;
  const matrix<T> blocks[] = {a.block(first, first), b.block(first, first)};
  for (double* x : {rows + first, columns + first, to_columns, to_rows, row_rest, column_rest})
    for (index i = 0; i < count; ++i) x[i] = 0;
  for (index i = 0; i < count; ++i)
    for (index j = 0; j < count; ++j)
      for (const matrix<T>& x : blocks) {
        const double size = x(i, j) == T(0) ? 0 : std::log10(magnitude(x(i, j)));
        row_rest[i] -= size, column_rest[j] -= size;
      }

  const auto dot = [&](const double* x, const double* y) { return dotc(count, x, 1, y, 1); };
  const auto total = [&](const double* x) {
    double sum = 0;
    for (index i = 0; i < count; ++i) sum += x[i];
    return sum;
  };
  // For each line its own direction times its elements other than 0, and those of the lines that these stand in.
  const auto multiply = [&](bool by_row, const double* own, const double* others, double* product) {
    for (index i = 0; i < count; ++i) {
      double elements = 0, sum = 0;
      for (index j = 0; j < count; ++j)
        for (const matrix<T>& x : blocks)
          if (!((by_row ? x(i, j) : x(j, i)) == T(0))) elements += 1, sum += others[j];
      product[i] = elements * own[i] + sum;
    }
  };
  const double half = 1 / static_cast<double>(2 * count), quarter = half * half, eighth = 0.5 * quarter;
  double gamma_before = 0;
  for (index step = 0; step < count + 2; ++step) {
    const double rows_sum = total(row_rest), columns_sum = total(column_rest), difference = rows_sum - columns_sum;
    const double gamma = half * (dot(row_rest, row_rest) + dot(column_rest, column_rest)) -
                         quarter * (rows_sum * rows_sum + columns_sum * columns_sum) -
                         eighth * (difference * difference);
    if (gamma == 0) break;
    const double beta = step == 0 ? 0 : gamma / gamma_before;
    const double to_all_rows = eighth * (columns_sum - 3 * rows_sum),
                 to_all_columns = eighth * (rows_sum - 3 * columns_sum);
    scal(count, beta, to_columns, 1), scal(count, beta, to_rows, 1);
    axpy(count, half, row_rest, 1, to_rows, 1), axpy(count, half, column_rest, 1, to_columns, 1);
    for (index i = 0; i < count; ++i) to_columns[i] += to_all_columns, to_rows[i] += to_all_rows;
    multiply(true, to_rows, to_columns, by_rows), multiply(false, to_columns, to_rows, by_columns);

    const double alpha = gamma / (dot(to_rows, by_rows) + dot(to_columns, by_columns));
    double most = 0;
    for (index i = 0; i < count; ++i)
      for (const auto& [x, change] : {std::pair{rows, alpha * to_rows[i]}, {columns, alpha * to_columns[i]}}) {
        most = std::max(most, std::fabs(change));
        x[first + i] += change;
      }
    if (most < 0.5) break;
    axpy(count, -alpha, by_rows, 1, row_rest, 1), axpy(count, -alpha, by_columns, 1, column_rest, 1);
    gamma_before = gamma;
  }
}

// The power of 10 for a line with that largest element; it keeps the line within the range.
double factor(double exponent, double largest) {
  constexpr double least = -306, most = 307;
  const double digits = std::trunc(std::log10(largest + safe_minimum) + 1);
  double whole = std::trunc(exponent + with_sign(0.5, exponent));
  whole = std::fmin(std::fmin(std::fmax(whole, least), most), most - digits);
  return std::isfinite(exponent) && std::isfinite(digits) ? power(10, static_cast<int>(whole)) : 1;
}

template <class T>
void scale(index n, index first, index end, matrix<T> a, matrix<T> b, double* rows, double* columns, double* work) {
  find_exponents(first, end, a, b, rows, columns, work, n);
  const auto largest = [&](index count, const T* x, index incx, const T* y, index incy) {
    return std::max(modulus(y[(iamax(count, y, incy) - 1) * incy]), modulus(x[(iamax(count, x, incx) - 1) * incx]));
  };
  for (index i = first; i < end; ++i) {
    rows[i] = factor(rows[i], largest(n - first, &a(i, first), a.ld, &b(i, first), b.ld));
    columns[i] = factor(columns[i], largest(end, a.column(i), 1, b.column(i), 1));
  }
  for (const matrix<T>& x : {a, b}) {
    for (index i = first; i < end; ++i) scal(n - first, rows[i], &x(i, first), x.ld);
    for (index j = first; j < end; ++j) scal(end, columns[j], x.column(j), 1);
  }
}

}  // namespace

template <class T>
std::pair<index, index> ggbal(balancing job, index n, matrix<T> a, matrix<T> b, double* rows, double* columns,
                              double* work) {
  std::pair<index, index> active{0, n};
  if (job != balancing::scale) active = permute(n, a, b, rows, columns);
  const auto [first, end] = active;
  for (index i = first; i < end; ++i) rows[i] = columns[i] = 1;
  if (job != balancing::permute && end - first > 1) scale(n, first, end, a, b, rows, columns, work);
  return active;
}

template <class T>
void ggbak(balancing job, index n, index first, index end, const double* record, index m, matrix<T> v) {
  if (job != balancing::permute && end - first > 1)
    for (index i = first; i < end; ++i) scal(m, record[i], &v(i, 0), v.ld);
  if (job == balancing::scale) return;
  const auto undo = [&](index i) {
    if (const index other = static_cast<index>(record[i]); other != i) swap(m, &v(i, 0), v.ld, &v(other, 0), v.ld);
  };
  for (index i = first - 1; i >= 0; --i) undo(i);
  for (index i = end; i < n; ++i) undo(i);
}

RUV_INSTANTIATE(ggbal)
RUV_INSTANTIATE(ggbak)

}  // namespace ruv
