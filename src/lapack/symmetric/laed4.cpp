// The eigenvalues of a diagonal matrix D + rho z z^T: the roots of 1/rho + sum of z_j^2 / (d_j - x), one behind each
// d_j.
//
// A root is sought as the distance tau from the nearer of the poles beside it, and all d_j - x are formed from tau: so
// they keep all their digits, on which the vectors depend. A step comes from a function with two or three poles that
// agrees with the sum and its slope.
#include <algorithm>
#include <cmath>

#include "lapack/auxiliary/scalar.h"
#include "lapack/auxiliary/secular.h"
#include "lapack/symmetric/symmetric.h"

namespace ruv {
namespace {

constexpr int last_pass = 400;

double square(double x) { return x * x; }

// Terms of the sum from one side, their slope, and the sum of the partial sums, which bounds the rounding errors.
struct terms {
  double sum = 0, slope = 0, partial = 0;
  void add(double z, double distance) {
    const double t = z / distance;
    sum += z * t, slope += t * t, partial += sum;
  }
};

class search {
  const index n;
  const double *const d, *const z;
  const double rho, inverse_rho;
  double* const distance;  // d_j - x
  index pole = 0;          // the origin
  double tau = 0, low = 0, high = 0;
  double w = 0, slope = 0, error = 0;
  terms below, above;

 public:
  search(index n, const double* d, const double* z, double rho, double* distance)
      : n(n), d(d), z(z), rho(rho), inverse_rho(1 / rho), distance(distance) {}

  bool last_root();
  bool inner_root(index i);
  double value() const { return d[pole] + tau; }

 private:
  void place(double from, double by) {
    for (index j = 0; j < n; ++j) distance[j] = (d[j] - from) - by;
  }
  double term(index j) const { return z[j] * z[j] / distance[j]; }
  bool converged() const { return std::fabs(w) <= rounding * error; }
  void narrow() {
    if (w <= 0)
      low = std::max(low, tau);
    else
      high = std::min(high, tau);
  }
  // Goes a step, or half the way to the end of the interval if it leads out of it or nowhere. Tells whether tau moved
  // by more than a few roundings.
  bool go(double step) {
    if (!(tau + step <= high && tau + step >= low)) step = ((w < 0 ? high : low) - tau) / 2;
    tau += step;
    place(d[pole], tau);
    return std::fabs(step) > 8 * rounding * std::fabs(tau);
  }

  void evaluate_last();
  double evaluate_inner();
  double two_poles(index i, bool alternative) const;
  bool three_poles(bool at_left, bool alternative, bool fresh, double& step) const;
};

void search::evaluate_last() {
  below = above = {};
  for (index j = 0; j < n - 1; ++j) below.add(z[j], distance[j]);
  above.add(z[n - 1], distance[n - 1]);
  slope = below.slope + above.slope;
  error = 8 * (-above.sum - below.sum) + std::fabs(below.partial) - above.sum + inverse_rho + std::fabs(tau) * slope;
  w = inverse_rho + above.sum + below.sum;
}

bool search::last_root() {
  pole = n - 1;
  const double half = rho / 2, zn = z[n - 1] * z[n - 1], zm = z[n - 2] * z[n - 2], between = d[n - 1] - d[n - 2];
  place(d[pole], half);
  double c = 0;
  for (index j = 0; j < n - 2; ++j) c += term(j);
  c += inverse_rho;
  const bool far = c + term(n - 2) + term(n - 1) <= 0;
  low = far ? half : 0, high = far ? rho : half;
  tau = far && c <= zm / (between + rho) + zn / rho ? rho : root_of(-c * between + zm + zn, -(zn * between), c);
  place(d[pole], tau);
  evaluate_last();

  bool moves = true;
  for (int pass = 2; pass <= last_pass; ++pass) {
    if (converged()) return true;
    narrow();
    const double p = distance[n - 2], q = distance[n - 1];
    double c = w - p * below.slope - q * above.slope;
    if (pass == 2) c = std::fabs(c);
    double step = pass == 2 && c == 0 ? high - tau : root_of((p + q) * w - p * q * slope, p * q * w, c);
    if (w * step > 0) step = -w / slope;
    moves = go(step);
    evaluate_last();
  }
  return converged() || !moves;
}

// Returns the sum without the term of the origin.
double search::evaluate_inner() {
  below = above = {};
  for (index j = 0; j < pole; ++j) below.add(z[j], distance[j]);
  above.partial = std::fabs(below.partial);
  for (index j = n - 1; j > pole; --j) above.add(z[j], distance[j]);
  const double others = inverse_rho + above.sum + below.sum, t = z[pole] / distance[pole], own = z[pole] * t;
  slope = below.slope + above.slope + t * t;
  w = others + own;
  error = 8 * (above.sum - below.sum) + above.partial + 2 * inverse_rho + 3 * std::fabs(own) + std::fabs(tau) * slope;
  return others;
}

// The step from the poles on both sides of the root. `alternative`: each of them stands for all on its side.
double search::two_poles(index i, bool alternative) const {
  const bool at_left = pole == i;
  const double left = distance[i], right = distance[i + 1], between = d[i + 1] - d[i];
  double on_left = below.slope, on_right = above.slope, c;
  if (alternative) {
    (at_left ? on_left : on_right) += square(z[pole] / distance[pole]);
    c = w - left * on_left - right * on_right;
  } else if (at_left) {
    c = w - right * slope + between * square(z[i] / left);
  } else {
    c = w - left * slope - between * square(z[i + 1] / right);
  }
  double a = (left + right) * w - left * right * slope;
  const double b = left * right * w;
  if (c != 0) return root_of(-a, -b, -c);
  if (a == 0)
    a = alternative ? left * left * on_left + right * right * on_right
        : at_left   ? z[i] * z[i] + right * right * (on_left + on_right)
                    : z[i + 1] * z[i + 1] + left * left * (on_left + on_right);
  return b / a;
}

// The step from three poles; false where it is not found.
bool search::three_poles(bool at_left, bool alternative, bool fresh, double& step) const {
  const index i = pole - 1, k = pole + 1;
  const double left = distance[i], right = distance[k], others = inverse_rho + below.sum + above.sum;
  double c, weights[3] = {z[i] * z[i], z[pole] * z[pole], z[k] * z[k]};
  if (alternative) {
    c = others - left * below.slope - right * above.slope;
    weights[0] = left * left * below.slope, weights[2] = right * right * above.slope;
  } else if (at_left) {
    const double t = square(z[i] / left);
    c = others - right * (below.slope + above.slope) - (d[i] - d[k]) * t;
    weights[2] = right * right * ((below.slope - t) + above.slope);
  } else {
    const double t = square(z[k] / right);
    c = others - left * (below.slope + above.slope) - (d[k] - d[i]) * t;
    weights[0] = left * left * (below.slope + (above.slope - t));
  }
  return laed6(fresh, at_left, c, {left, distance[pole], right}, weights, w, step);
}

bool search::inner_root(index i) {
  const double between = d[i + 1] - d[i], half = between / 2, zl = z[i] * z[i], zr = z[i + 1] * z[i + 1];
  place(d[i], half);
  double psi = 0, phi = 0;
  for (index j = 0; j < i; ++j) psi += term(j);
  for (index j = n - 1; j > i + 1; --j) phi += term(j);
  const double c = inverse_rho + psi + phi;
  const bool at_left = c + term(i) + term(i + 1) > 0;
  if (at_left) {
    pole = i, high = half;
    tau = root_of(-(c * between + zl + zr), -(zl * between), -c);
  } else {
    pole = i + 1, low = -half;
    tau = root_of(c * between - zl - zr, zr * between, -c);
  }
  place(d[pole], tau);
  const double others = evaluate_inner();
  bool three = pole > 0 && pole < n - 1 && (at_left ? others < 0 : others > 0), alternative = false, moves = true;

  for (int pass = 2; pass <= last_pass; ++pass) {
    if (converged()) return true;
    narrow();
    double step;
    if (three) three = three_poles(at_left, alternative, pass == 2, step);
    if (!three) step = two_poles(i, alternative);
    if (w * step >= 0) step = -w / slope;
    const double before = w;
    moves = go(step);
    evaluate_inner();
    if (pass == 2)
      alternative = (at_left ? -w : w) > std::fabs(before) / 10;
    else if (w * before > 0 && std::fabs(w) > std::fabs(before) / 10)
      alternative = !alternative;
  }
  return converged() || !moves;
}

// Two poles: a quadratic equation, and the vector at once.
double root_of_two(bool first, const double* d, const double* z, double rho, double* vector) {
  const double apart = d[1] - d[0], z1 = z[0] * z[0], z2 = z[1] * z[1];
  double x;
  if (first && 1 + 2 * rho * (z2 - z1) / apart > 0) {
    const double b = apart + rho * (z1 + z2), c = rho * z1 * apart;
    const double tau = 2 * c / (b + std::sqrt(std::fabs(b * b - 4 * c)));
    x = d[0] + tau;
    vector[0] = -z[0] / tau, vector[1] = z[1] / (apart - tau);
  } else {
    const double b = -apart + rho * (z1 + z2), c = rho * z2 * apart, r = std::sqrt(b * b + 4 * c);
    const double tau = first ? (b > 0 ? -2 * c / (b + r) : (b - r) / 2) : b > 0 ? (b + r) / 2 : 2 * c / (r - b);
    x = d[1] + tau;
    vector[0] = -z[0] / (apart + tau), vector[1] = -z[1] / tau;
  }
  const double length = std::sqrt(vector[0] * vector[0] + vector[1] * vector[1]);
  vector[0] /= length, vector[1] /= length;
  return x;
}

}  // namespace

bool laed4(index n, index i, const double* d, const double* z, double rho, double* distance, double* x) {
  if (n == 1) {
    *x = d[0] + rho * z[0] * z[0];
    distance[0] = 1;
    return true;
  }
  if (n == 2) {
    *x = root_of_two(i == 0, d, z, rho, distance);
    return true;
  }
  search s(n, d, z, rho, distance);
  const bool found = i == n - 1 ? s.last_root() : s.inner_root(i);
  *x = s.value();
  return found;
}

}  // namespace ruv
