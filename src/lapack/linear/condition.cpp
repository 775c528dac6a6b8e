// The condition of a matrix from its LU factors, and the careful triangular solve that it needs.
#include "core/blas.h"
#include "lapack/auxiliary/norm_estimate.h"
#include "lapack/auxiliary/scalar.h"
#include "lapack/linear/linear.h"

namespace ruv {
namespace {

constexpr double biggest = 1 / least_pivot;

// One solve: x and all that says how large its elements are.
template <class T>
class careful_solve {
  // The magnitude of a complex number is |re| + |im|, which can be twice the largest double.
  static constexpr double margin = is_complex<T> ? 0.5 : 1;

  const bool upper, plain, conjugated, unit;
  const index n;
  const matrix<const T> a;
  T* const x;
  double* const norms;
  double scale = 1, largest = 0, shrunk = 1;  // columns are multiplied by `shrunk` where their norms are too large

  index row(index step) const { return upper != plain ? step : n - 1 - step; }
  index first(index j) const { return upper ? 0 : j + 1; }  // column j without its diagonal
  index count(index j) const { return upper ? j : n - 1 - j; }
  T diagonal(index j) const {
    if (unit) return T(shrunk);
    return mul(conjugated ? conj(a(j, j)) : a(j, j), T(shrunk));
  }

  void multiply(double by) {
    scal(n, by, x, 1);
    scale *= by;
  }
  void multiply_all(double by) {
    multiply(by);
    largest *= by;
  }

  // A lower bound for the reciprocal of the largest number that a plain solve can meet.
  double growth() const {
    if (shrunk != 1) return 0;
    double grow = margin / std::max(largest, least_pivot), bound = grow;
    if (unit) grow = std::min(1.0, grow);
    for (index step = 0; step < n; ++step) {
      if (grow <= least_pivot) return grow;
      const index j = row(step);
      const double beside = 1 + norms[j];
      if (unit) {
        grow /= beside;
        continue;
      }
      const double d = magnitude(a(j, j));
      const bool lost = is_complex<T> && d < least_pivot;
      if (plain) {
        bound = lost ? 0 : std::min(bound, std::min(1.0, d) * grow);
        grow = d + norms[j] >= least_pivot ? grow * (d / (d + norms[j])) : 0;
      } else {
        grow = std::min(grow, bound / beside);
        if (lost)
          bound = 0;
        else if (beside > d)
          bound *= d / beside;
      }
    }
    return unit ? grow : plain ? bound : std::min(grow, bound);
  }

  // x(j) / a(j, j), after making room for it. A zero on the diagonal leaves a vector that A maps to 0.
  void divide_row(index j, double norm) {
    if (unit && shrunk == 1) return;
    const T d = diagonal(j);
    const double by = magnitude(d), xj = magnitude(x[j]);
    if (by > least_pivot) {
      if (by < 1 && xj > by * biggest) multiply_all(1 / xj);
    } else if (by > 0) {
      if (xj > by * biggest) multiply_all(by * biggest / xj / std::max(1.0, norm));
    } else {
      for (index i = 0; i < n; ++i) x[i] = T(i == j);
      scale = largest = 0;
      return;
    }
    x[j] = ladiv(x[j], d);
  }

  void solve_column(index j) {
    divide_row(j, norms[j]);
    const double xj = magnitude(x[j]);
    if (xj > 1) {
      const double room = 1 / xj;
      if (norms[j] > (biggest - largest) * room) multiply(0.5 * room);
    } else if (xj * norms[j] > biggest - largest) {
      multiply(0.5);
    }
    if (count(j) == 0) return;
    axpy(count(j), mul(-x[j], T(shrunk)), &a(first(j), j), 1, x + first(j), 1);
    largest = magnitude(x[first(j) + iamax(count(j), x + first(j), 1) - 1]);
  }

  T column_sum(index j, T factor) const {
    const T *column = &a(first(j), j), *known = x + first(j);
    if (factor == T(1)) return conjugated ? dotc(count(j), column, 1, known, 1) : dotu(count(j), column, 1, known, 1);
    T sum(0);
    for (index i = 0; i < count(j); ++i)
      sum = sum + mul(mul(conjugated ? conj(column[i]) : column[i], factor), known[i]);
    return sum;
  }
  void solve_row(index j) {
    T factor(shrunk);
    double room = 1 / std::max(largest, 1.0);
    if (norms[j] > (biggest - magnitude(x[j])) * room) {
      room *= 0.5;
      if (const T d = diagonal(j); magnitude(d) > 1) {
        room = std::min(1.0, room * magnitude(d));
        factor = ladiv(factor, d);
      }
      if (room < 1) multiply_all(room);
    }
    const T sum = column_sum(j, factor);
    if (factor == T(shrunk)) {
      x[j] = x[j] - sum;
      divide_row(j, 0);
    } else {
      x[j] = ladiv(x[j], diagonal(j)) - sum;
    }
    largest = std::max(largest, magnitude(x[j]));
  }

 public:
  careful_solve(uplo half, op trans, diag unit, index n, matrix<const T> a, T* x, double* norms)
      : upper(half == uplo::upper),
        plain(trans == op::none),
        conjugated(trans == op::conj_trans),
        unit(unit == diag::unit),
        n(n),
        a(a),
        x(x),
        norms(norms) {}

  void find_norms() const {
    for (index j = 0; j < n; ++j) norms[j] = asum(count(j), &a(first(j), j), 1);
  }
  template <class Plain>
  double operator()(Plain plain_solve) {
    if (const double widest = amax(n, norms); !(widest <= biggest * margin)) {
      shrunk = margin / (least_pivot * widest);
      scal(n, shrunk, norms, 1);
    }
    for (index i = 0; i < n; ++i) largest = std::max(largest, magnitude(mul(x[i], T(margin))));

    if (growth() * shrunk > least_pivot) {
      plain_solve();
    } else {
      if (largest > biggest * margin) {
        multiply(biggest * margin / largest);
        largest = biggest;
      } else {
        largest /= margin;
      }
      for (index step = 0; step < n; ++step) plain ? solve_column(row(step)) : solve_row(row(step));
      scale /= shrunk;
    }
    if (shrunk != 1) scal(n, 1 / shrunk, norms, 1);
    return scale;
  }
};

}  // namespace

template <class T>
double latrs(uplo half, op trans, diag unit, bool norms_known, index n, matrix<const T> a, T* x, double* norms) {
  if (n == 0) return 1;
  careful_solve<T> solve(half, trans, unit, n, a, x, norms);
  if (!norms_known) solve.find_norms();
  return solve([=] { trsv(half, trans, unit, n, a, x, 1); });
}
RUV_INSTANTIATE(latrs)

void rscl(index n, double divisor, double* x, index incx) {
  if (n <= 0) return;
  double below = divisor, above = 1;
  while (!std::isinf(divisor)) {
    const double less_below = below * safe_minimum, less_above = above * safe_minimum;
    if (std::fabs(less_below) > std::fabs(above) && above != 0) {
      scal(n, safe_minimum, x, incx);
      below = less_below;
    } else if (std::fabs(less_above) > std::fabs(below)) {
      scal(n, 1 / safe_minimum, x, incx);
      above = less_above;
    } else {
      break;
    }
  }
  scal(n, above / below, x, incx);
}

double gecon(bool one_norm, index n, matrix<const double> lu, double norm, double* work, int* signs) {
  if (n == 0) return 1;
  if (norm == 0) return 0;
  double *const x = work, *const v = work + n, *const norms_of_l = work + 2 * n, *const norms_of_u = work + 3 * n;
  bool known = false;
  const auto apply_inverse = [&](bool adjoint) {
    const auto lower = [&](op trans) { return latrs(uplo::lower, trans, diag::unit, known, n, lu, x, norms_of_l); };
    const auto upper = [&](op trans) { return latrs(uplo::upper, trans, diag::non_unit, known, n, lu, x, norms_of_u); };
    double scale;
    if (adjoint != one_norm) {
      scale = lower(op::none);
      scale *= upper(op::none);
    } else {
      scale = upper(op::trans);
      scale *= lower(op::trans);
    }
    known = true;
    if (scale == 1) return true;
    if (scale == 0 || amax(n, x) * safe_minimum > scale) return false;
    rscl(n, scale, x, 1);
    return true;
  };
  const double inverse_norm = estimate_norm(n, x, v, real_steps{signs}, apply_inverse);
  return inverse_norm != 0 ? 1 / inverse_norm / norm : 0;
}

}  // namespace ruv
