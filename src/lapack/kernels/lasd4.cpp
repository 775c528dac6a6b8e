// One singular value of a diagonal matrix with a dense row: sigma with 1/rho + sum of z_j^2 / (d_j^2 - sigma^2) = 0, in
// the interval behind d_i.
//
// It is sought as the distance tau from the nearer of the poles beside it, and so are all d_j - sigma and d_j + sigma:
// they keep all their digits. A step comes from a function with two or three poles that agrees with the sum and its
// slope. At the level that fuses, products are fused to what they are added to, but not those in the sums.
#include "core/kernels.h"
#include "core/scalar.h"
#include "lapack/auxiliary/secular.h"

namespace ruv::RUV_LEVEL {
namespace {

constexpr double eps = 0x1p-53;
constexpr int last_pass = 400;

double root(double x) { return __builtin_sqrt(x); }
double size(double x) { return __builtin_fabs(x); }
double square(double x) { return x * x; }

// Terms of the sum from one side, their slope, and the sum of the partial sums, which bounds the rounding errors.
struct terms {
  double sum = 0, slope = 0, partial = 0;
  RUV_INLINE void add(double z, double den) {
    const double t = z / den;
    sum += z * t, slope += t * t, partial += sum;
  }
};

class search {
  const index n;
  const double *const d, *const z;
  const double inverse_rho, rho;
  double *const difference, *const sum;  // d_j - sigma, d_j + sigma
  double origin = 0, tau = 0, sigma = 0, farthest = 0, last_step = 0;
  double w = 0, slope = 0, error = 0;
  terms below, above;

 public:
  search(index n, const double* d, const double* z, double rho, double* difference, double* sum)
      : n(n), d(d), z(z), inverse_rho(1 / rho), rho(rho), difference(difference), sum(sum) {}

  double value() const { return sigma; }
  bool last_root();
  bool inner_root(index i);

 private:
  double den(index j) const { return sum[j] * difference[j]; }
  double gap(index i, index j) const { return (d[i] - d[j]) * (d[i] + d[j]); }
  bool converged() const { return size(w) <= eps * error; }
  // Between two neighbouring numbers the search may swing for ever.
  bool stands_still() const { return size(last_step) <= 8 * eps * size(tau); }

  void place(double pole, double distance) {
    for (index j = 0; j < n; ++j) {
      sum[j] = (d[j] + pole) + distance;
      difference[j] = (d[j] - pole) - distance;
    }
  }
  void start(double pole, double distance) {
    origin = pole, tau = distance, sigma = pole + distance, farthest = size(distance);
    place(pole, distance);
  }
  // A step in sigma^2 as one in sigma.
  double in_sigma(double step) const { return step / (sigma + root(madd(sigma, sigma, step))); }
  void go(double step) {
    tau += step, sigma += step, last_step = step;
    if (size(tau) > farthest) farthest = size(tau);
    if (size(tau) < farthest / 8) {  // the differences have rounding errors of a larger tau
      farthest = size(tau);
      return place(origin, tau);
    }
    for (index j = 0; j < n; ++j) sum[j] += step, difference[j] -= step;
  }

  void evaluate_last();
  double evaluate_inner(index pole);
  double two_poles(index i, bool at_left, bool alternative);
  bool three_poles(index pole, bool at_left, bool alternative, bool fresh, double& step) const;
};

void search::evaluate_last() {
  below = above = {};
  for (index j = 0; j < n - 1; ++j) below.add(z[j], den(j));
  above.add(z[n - 1], den(n - 1));
  const double phi = above.sum, psi = below.sum;
  error = 8 * (-phi - psi) + size(below.partial) - phi + inverse_rho;
  w = inverse_rho + phi + psi;
}

bool search::last_root() {
  const double dn = d[n - 1], dm = d[n - 2], zn = z[n - 1], zm = z[n - 2];
  place(dn, rho / 2 / (dn + root(madd(dn, dn, rho / 2))));
  double c = 0;
  for (index j = 0; j < n - 2; ++j) c += square(z[j]) / den(j);
  c += inverse_rho;
  const double at_middle = c + square(zm) / den(n - 2) + square(zn) / den(n - 1);
  double distance = rho;
  const double end = root(madd(dn, dn, rho));
  if (!(at_middle <= 0 && c <= square(zm) / ((dm + end) * (dn - dm + rho / (dn + end))) + square(zn) / rho)) {
    const double between = gap(n - 1, n - 2), a = madd(zn, zn, madd(zm, zm, -c * between)), b = square(zn) * between;
    const double step = root_of(a, -b, c);
    distance = step / (dn + root(madd(dn, dn, step)));
  }
  start(dn, distance);
  evaluate_last();

  for (int pass = 2; pass <= last_pass; ++pass) {
    if (converged()) return true;
    const double q1 = den(n - 2), q = den(n - 1);
    slope = below.slope + above.slope;
    double c = msub(q, above.slope, msub(q1, below.slope, w));
    const double a = msub(q * q1, slope, (q + q1) * w), b = q * q1 * w;
    if (pass == 2) c = size(c);
    double step = c != 0 ? root_of(a, b, c) : pass == 2 ? msub(sigma, sigma, rho) : -w / slope;
    if (w * step > 0) step = -w / slope;
    if (pass == 2 && step - q > rho) step = rho + q;
    if (pass > 2 && step - q <= 0) step /= 2;
    go(in_sigma(step));
    evaluate_last();
  }
  return converged() || stands_still();
}

// Returns the sum without the term of the origin.
double search::evaluate_inner(index pole) {
  below = above = {};
  for (index j = 0; j < pole; ++j) below.add(z[j], den(j));
  above.partial = size(below.partial);
  for (index j = n - 1; j > pole; --j) above.add(z[j], den(j));
  const double others = inverse_rho + above.sum + below.sum, t = z[pole] / den(pole), own = z[pole] * t;
  slope = below.slope + above.slope + t * t;
  w = others + own;
  error = madd(3, size(own), madd(2, inverse_rho, 8 * (above.sum - below.sum) + above.partial));
  return others;
}

// The step from the poles on both sides of the root. `alternative`: each of them stands for all on its side.
double search::two_poles(index i, bool at_left, bool alternative) {
  const double left = den(i), right = den(i + 1), zl = z[i], zr = z[i + 1];
  double c, slopes = below.slope + above.slope;
  if (alternative) {
    (at_left ? below : above).slope += square(z[at_left ? i : i + 1] / den(at_left ? i : i + 1));
    c = msub(right, above.slope, msub(left, below.slope, w));
  } else if (at_left) {
    c = madd(gap(i + 1, i), square(zl / left), msub(right, slope, w));
  } else {
    c = msub(gap(i + 1, i), square(zr / right), msub(left, slope, w));
  }
  double a = msub(right * left, slope, (right + left) * w);
  const double b = right * left * w;
  if (c != 0) return root_of(-a, -b, -c);
  if (a == 0)
    a = alternative ? madd(square(right), above.slope, square(left) * below.slope)
        : at_left   ? madd(square(right), slopes, square(zl))
                    : madd(square(left), slopes, square(zr));
  return b / a;
}

// The step from three poles; false where it is not found.
bool search::three_poles(index pole, bool at_left, bool alternative, bool fresh, double& step) const {
  const index i = pole - 1, k = pole + 1;
  const double left = den(i), right = den(k), others = inverse_rho + below.sum + above.sum,
               slopes = below.slope + above.slope;
  double c, weights[3] = {square(z[i]), square(z[pole]), square(z[k])};
  if (alternative) {
    c = msub(right, above.slope, msub(left, below.slope, others));
    weights[0] = square(left) * below.slope, weights[2] = square(right) * above.slope;
  } else if (at_left) {
    const double t = square(z[i] / left);
    c = msub(gap(i, k), t, msub(right, slopes, others));
    weights[2] = square(right) * (below.slope < t ? above.slope : (below.slope - t) + above.slope);
  } else {
    const double t = square(z[k] / right);
    c = msub(gap(k, i), t, msub(left, slopes, others));
    weights[0] = square(left) * (above.slope < t ? below.slope : below.slope + (above.slope - t));
  }
  return laed6(fresh, at_left, c, {left, den(pole), right}, weights, w, step);
}

bool search::inner_root(index i) {
  const double dl = d[i], dr = d[i + 1], zl = z[i], zr = z[i + 1], between = gap(i + 1, i), half = between / 2,
               middle = root(madd(dr, dr, dl * dl) / 2);
  place(dl, half / (dl + middle));
  double psi = 0, phi = 0;
  for (index j = 0; j < i; ++j) psi += square(z[j]) / den(j);
  for (index j = n - 1; j > i + 1; --j) phi += square(z[j]) / den(j);
  const double c = inverse_rho + psi + phi;
  const bool at_left = c + square(zl) / den(i) + square(zr) / den(i + 1) > 0;
  const index pole = at_left ? i : i + 1;

  double low = 0, high = 0, distance;
  bool geometric = false;  // the root may be smaller than the pole by orders of magnitude
  if (at_left) {
    high = half / (dl + middle);
    const double step = root_of(-madd(zr, zr, madd(zl, zl, c * between)), -(square(zl) * between), -c);
    distance = step / (dl + root(madd(dl, dl, step)));
    const double tiny = 0x1.6a09e667f3bcdp-27;  // the root of eps
    if (dl <= tiny * dr && size(zl) <= tiny && dl > 0) {
      distance = 10 * dl < high ? 10 * dl : high;
      geometric = true;
    }
  } else {
    low = -half / (dr + middle);
    const double step = root_of(msub(zr, zr, msub(zl, zl, c * between)), square(zr) * between, -c);
    distance = step / (dr + root(size(madd(dr, dr, step))));
  }
  start(d[pole], distance);
  const double others = evaluate_inner(pole);
  bool three = pole > 0 && pole < n - 1 && (at_left ? others < 0 : others > 0), alternative = false;

  for (int pass = 2; pass <= last_pass; ++pass) {
    if (converged()) break;
    if (w <= 0)
      low = tau > low ? tau : low;
    else
      high = tau < high ? tau : high;
    double step;
    if (three) three = three_poles(pole, at_left, alternative, pass == 2, step);
    if (!three) step = two_poles(i, at_left, alternative);
    if (w * step >= 0) step = -w / slope;
    step = in_sigma(step);
    if (!(tau + step <= high && tau + step >= low)) {
      const double end = w < 0 ? high : low;
      step = (end - tau) / 2;
      if (geometric && (w < 0 ? tau : low) > 0) step = root(end * tau) - tau;
    }
    const double before = w;
    go(step);
    evaluate_inner(pole);
    if (pass == 2)
      alternative = (at_left ? -w : w) > size(before) / 10;
    else if (w * before > 0 && size(w) > size(before) / 10)
      alternative = !alternative;
  }
  sigma = origin + tau;
  return converged() || stands_still();
}

// Two poles: a quadratic equation.
double root_of_two(bool first, const double* d, const double* z, double rho, double* difference, double* sum) {
  const double d1 = d[0], d2 = d[1], apart = d2 - d1, between = apart * (d2 + d1), z1 = square(z[0]), z2 = square(z[1]);
  if (first && 1 + 4 * rho * (z2 / (d1 + 3 * d2) - z1 / (3 * d1 + d2)) / apart > 0) {
    const double b = between + rho * (z1 + z2), c = rho * z1 * between;
    double tau = 2 * c / (b + root(size(b * b - 4 * c)));
    tau /= d1 + root(d1 * d1 + tau);
    difference[0] = -tau, difference[1] = apart - tau;
    sum[0] = 2 * d1 + tau, sum[1] = (d1 + tau) + d2;
    return d1 + tau;
  }
  const double b = rho * (z1 + z2) - between, c = rho * z2 * between, r = root(b * b + 4 * c);
  double tau = first ? (b > 0 ? -2 * c / (b + r) : (b - r) / 2) : b > 0 ? (b + r) / 2 : 2 * c / (r - b);
  tau /= d2 + root(size(d2 * d2 + tau));
  difference[0] = -(apart + tau), difference[1] = -tau;
  sum[0] = (d1 + tau) + d2, sum[1] = 2 * d2 + tau;
  return d2 + tau;
}

}  // namespace

bool dlasd4(index n, index i, const double* d, const double* z, double rho, double* sigma, double* difference,
            double* sum) {
  if (n == 1) {
    *sigma = root(d[0] * d[0] + rho * z[0] * z[0]);
    difference[0] = sum[0] = 1;
    return true;
  }
  if (n == 2) {
    *sigma = root_of_two(i == 0, d, z, rho, difference, sum);
    return true;
  }
  search s(n, d, z, rho, difference, sum);
  const bool found = i == n - 1 ? s.last_root() : s.inner_root(i);
  *sigma = s.value();
  return found;
}

}  // namespace ruv::RUV_LEVEL
