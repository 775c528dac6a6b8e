// One singular value of a diagonal matrix with a dense row: sigma with 1/rho + sum of z_j^2 / (d_j^2 - sigma^2) = 0, in
// the interval behind d_i. At the level that fuses, products are fused to what they are added to, but not those in the
// sums.
#include "core/kernels.h"
#include "lapack/auxiliary/secular_search.h"

namespace ruv::RUV_LEVEL {
namespace {

double root(double x) { return __builtin_sqrt(x); }

class search : public secular_search<search> {
  double *const difference, *const sum;  // d_j - sigma, d_j + sigma
  double sigma = 0, farthest = 0;
  bool geometric = false;  // the root may be smaller than the pole by orders of magnitude

  // A step in sigma^2 as one in sigma.
  double in_sigma(double step) const { return step / (sigma + root(madd(sigma, sigma, step))); }

 public:
  search(index n, const double* d, const double* z, double rho, double* difference, double* sum)
      : secular_search(n, d, z, rho), difference(difference), sum(sum) {}

  double value(bool last) const { return last ? sigma : d[pole] + tau; }
  template <class V>
  V den(index j) const {
    return load<V>(sum, j) * load<V>(difference, j);
  }
  double gap(index i, index j) const { return (d[i] - d[j]) * (d[i] + d[j]); }
  void place() {
    sigma = d[pole] + tau;
    form();
  }
  void form() {
    farthest = magnitude(tau);
    sweep<double>({0, n}, [&]<class V>(V, index j) {
      const V x = load<V>(d, j), origin = d[pole], distance = tau;
      store(sum, j, (x + origin) + distance);
      store(difference, j, (x - origin) - distance);
    });
  }
  void go(double step) {
    sigma += step;
    if (magnitude(tau) > farthest) farthest = magnitude(tau);
    if (magnitude(tau) < farthest / 8) return form();  // the differences have rounding errors of a larger tau
    sweep<double>({0, n}, [&]<class V>(V, index j) {
      store(sum, j, load<V>(sum, j) + V(step));
      store(difference, j, load<V>(difference, j) - V(step));
    });
  }
  double middle(index i, index from) const {
    const double half = gap(i + 1, i) / 2, at_middle = root(madd(d[i + 1], d[i + 1], d[i] * d[i]) / 2);
    return (from == i ? half : -half) / (d[from] + at_middle);
  }
  double from_pole(index j, double step) const { return step / (d[j] + root(magnitude(madd(d[j], d[j], step)))); }
  double guess(double from_left) {
    const double* const l = d + pole;
    geometric = l[0] <= root_of_rounding * l[1] && magnitude(z[pole]) <= root_of_rounding && l[0] > 0;
    // Beside a tiny pole the search starts at ten times its size, and inner_step then takes geometric means.
    return !geometric ? from_left : 10 * l[0] < high ? 10 * l[0] : high;
  }
  double beyond() const {
    const double dn = d[n - 1], dm = d[n - 2], end = root(madd(dn, dn, rho));
    return (dm + end) * (dn - dm + rho / (dn + end));
  }
  double to_end() const { return msub(sigma, sigma, rho); }
  double last_step(double step, bool first) const {
    const double q = den<double>(n - 1);
    if (!(magnitude(step) < __builtin_inf())) step = -w / slope;
    if (first && step - q > rho) step = rho + q;
    if (!first && step - q <= 0) step /= 2;
    return in_sigma(step);
  }
  double inner_step(double step) const {
    step = in_sigma(step);
    if (!inside(step) && geometric && (w < 0 ? tau : low) > 0) return root((w < 0 ? high : low) * tau) - tau;
    return within(step);
  }
  double slack() const { return 0; }
};

// Two poles (lasd5): a quadratic equation.
double root_of_two(bool first, const double* d, const double* z, double rho, double* difference, double* sum) {
  const double d1 = d[0], d2 = d[1], apart = d2 - d1, between = apart * (d2 + d1), z1 = z[0] * z[0], z2 = z[1] * z[1];
  if (first && 1 + 4 * rho * (z2 / (d1 + 3 * d2) - z1 / (3 * d1 + d2)) / apart > 0) {
    const double b = between + rho * (z1 + z2), c = rho * z1 * between;
    double tau = 2 * c / (b + root(magnitude(b * b - 4 * c)));
    tau /= d1 + root(d1 * d1 + tau);
    difference[0] = -tau;
    difference[1] = apart - tau;
    sum[0] = 2 * d1 + tau;
    sum[1] = (d1 + tau) + d2;
    return d1 + tau;
  }
  const double b = rho * (z1 + z2) - between, c = rho * z2 * between, r = root(b * b + 4 * c);
  double tau = first ? (b > 0 ? -2 * c / (b + r) : (b - r) / 2) : b > 0 ? (b + r) / 2 : 2 * c / (r - b);
  tau /= d2 + root(magnitude(d2 * d2 + tau));
  difference[0] = -(apart + tau);
  difference[1] = -tau;
  sum[0] = (d1 + tau) + d2;
  sum[1] = 2 * d2 + tau;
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
  const bool found = s.find(i);
  *sigma = s.value(i == n - 1);
  return found;
}

}  // namespace ruv::RUV_LEVEL
