// The eigenvalues of a diagonal matrix D + rho z z^T: the roots of 1/rho + sum of z_j^2 / (d_j - x), one behind each
// d_j.
#include "lapack/auxiliary/numbers.h"
#include "lapack/auxiliary/secular_search.h"
#include "lapack/symmetric/symmetric.h"

namespace ruv {
namespace {

class search : public secular_search<search> {
  double* const distance;  // d_j - x

 public:
  search(index n, const double* d, const double* z, double rho, double* distance)
      : secular_search(n, d, z, rho), distance(distance) {}

  double value() const { return d[pole] + tau; }
  template <class V>
  V den(index j) const {
    return load<V>(distance, j);
  }
  double gap(index i, index j) const { return d[i] - d[j]; }
  void place() {
    sweep<double>({0, n}, [&]<class V>(V, index j) { store(distance, j, (load<V>(d, j) - V(d[pole])) - V(tau)); });
  }
  void go(double) { place(); }
  double middle(index i, index from) const { return from == i ? gap(i + 1, i) / 2 : -gap(i + 1, i) / 2; }
  double from_pole(index, double step) const { return step; }
  double guess(double from_left) const { return from_left; }
  double beyond() const { return gap(n - 1, n - 2) + rho; }
  double to_end() const { return high - tau; }
  double last_step(double step, bool) const { return within(step); }
  double inner_step(double step) const { return within(step); }
  double slack() const { return magnitude(tau) * slope; }
};

// Two poles (laed5): a quadratic equation, and the vector at once.
double root_of_two(bool first, const double* d, const double* z, double rho, double* vector) {
  const double apart = d[1] - d[0], z1 = z[0] * z[0], z2 = z[1] * z[1];
  double x;
  if (first && 1 + 2 * rho * (z2 - z1) / apart > 0) {
    const double b = apart + rho * (z1 + z2), c = rho * z1 * apart;
    const double tau = 2 * c / (b + std::sqrt(std::fabs(b * b - 4 * c)));
    x = d[0] + tau;
    vector[0] = -z[0] / tau;
    vector[1] = z[1] / (apart - tau);
  } else {
    const double b = -apart + rho * (z1 + z2), c = rho * z2 * apart, r = std::sqrt(b * b + 4 * c);
    const double tau = first ? (b > 0 ? -2 * c / (b + r) : (b - r) / 2) : b > 0 ? (b + r) / 2 : 2 * c / (r - b);
    x = d[1] + tau;
    vector[0] = -z[0] / (apart + tau);
    vector[1] = -z[1] / tau;
  }
  const double length = std::sqrt(vector[0] * vector[0] + vector[1] * vector[1]);
  vector[0] /= length;
  vector[1] /= length;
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
  const bool found = s.find(i);
  *x = s.value();
  return found;
}

}  // namespace ruv
