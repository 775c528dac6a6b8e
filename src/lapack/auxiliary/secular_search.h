// The search for a root x of a secular equation, 1/rho + sum of z_j^2 / (p_j - x) = 0, in the interval behind a pole.
//
// A step comes from a function with two or three poles that agrees with the sum and its slope. The root is known by
// tau, the distance from the nearer of the poles beside it, and all p_j - x are formed from that: they keep their
// digits, on which the vectors depend. What p is to d, and x to tau, is what the searches differ in:
//
//   den(j), gap(i, j)         p_j - x and p_i - p_j
//   place(), go(step)         form all den anew, for `pole` and tau, or after a step of tau
//   from_pole(j, x)           tau for an x behind or before p_j
//   middle(i, j)              tau for the middle between the poles i and i + 1, seen from j
//   guess(tau)                a better start than tau behind `pole`, if there is one
//   beyond(), to_end()        how far the last root is at most from the last pole but one, and from where x is
//   last_step, inner_step     a step of x as one of tau that does not lead too far; is it the first one?
//   slack()                   the error of the sum that comes from tau
#pragma once

#include "core/sweep.h"
#include "lapack/auxiliary/secular.h"

namespace ruv::RUV_LEVEL {

template <class Search>
class secular_search {
  // Terms of the sum from one side, their slope, and the sum of the partial sums, which bounds the rounding errors.
  struct terms {
    double sum = 0, slope = 0, partial = 0;
    RUV_INLINE void add(double z, double t) {
      sum += z * t;
      slope += t * t;
      partial += sum;
    }
  };
  static constexpr int last_pass = 400;
  terms below, above;
  double error = 0, moved = 0;

  Search& self() { return static_cast<Search&>(*this); }
  const Search& self() const { return static_cast<const Search&>(*this); }
  double den(index j) const { return self().template den<double>(j); }
  double term(index j) const { return square(z[j]) / den(j); }
  // visit(j, x_j / den(j)) for so many poles in turn, from the first one on or from the last. x is made of z.
  template <class Make, class Visit>
  RUV_INLINE void quotients(index count, bool from_last, Make make, Visit visit) const {
    index k = 0;
    const auto next = [&]<class V>(V) {
      constexpr int W = lanes_of<V>;
      const index first = from_last ? n - k - W : k;
      double t[W];
      store(t + 0, 0, make(load<V>(z, first)) / self().template den<V>(first));
      for (int l = 0; l < W; ++l, ++k) {
        const int lane = from_last ? W - 1 - l : l;
        visit(first + lane, t[lane]);
      }
    };
    if (count >= 4 * lanes) {
      // The vectors that have just been stored: a processor waits for one that is put together from two.
      while (from_last && (n - k) % lanes != 0) next(0.0);
      while (count - k >= lanes) next(real_vector());
    }
    while (k < count) next(0.0);
  }
  RUV_INLINE terms sum_terms(index count, bool from_last, double partial) const {
    terms all{0, 0, partial};
    quotients(
        count, from_last, [](auto x) { return x; }, [&](index j, double t) { all.add(z[j], t); });
    return all;
  }
  double start_sum(index count, bool from_last) const {
    double sum = 0;
    quotients(
        count, from_last, [](auto x) { return x * x; }, [&](index, double t) { sum += t; });
    return sum;
  }

 protected:
  const index n;
  const double *const d, *const z;
  const double rho, inverse_rho;
  index pole = 0;
  double tau = 0, low = 0, high = 0;  // low <= tau <= high
  double w = 0, slope = 0;            // of the left side of the equation at x

  secular_search(index n, const double* d, const double* z, double rho)
      : n(n), d(d), z(z), rho(rho), inverse_rho(1 / rho) {}

  static double square(double x) { return x * x; }
  bool inside(double step) const { return tau + step <= high && tau + step >= low; }
  // Half the way to a limit instead of beyond it.
  double within(double step) const { return inside(step) ? step : ((w < 0 ? high : low) - tau) / 2; }

 public:
  // False where it is not found to the last digits.
  bool find(index i) { return i == n - 1 ? last_root() : inner_root(i); }

 private:
  void start(index from, double distance) {
    pole = from;
    tau = distance;
    self().place();
  }
  void narrow() {
    if (w <= 0)
      low = tau > low ? tau : low;
    else
      high = tau < high ? tau : high;
  }
  void go(double step) {
    tau += moved = step;
    self().go(step);
  }
  bool converged() const { return magnitude(w) <= rounding * error; }
  // Between two neighbouring numbers the search may swing for ever.
  bool stands_still() const { return magnitude(moved) <= 8 * rounding * magnitude(tau); }

  void evaluate_last() {
    below = sum_terms(n - 1, false, 0);
    above = sum_terms(1, true, 0);
    const double phi = above.sum, psi = below.sum;
    slope = below.slope + above.slope;
    error = 8 * (-phi - psi) + magnitude(below.partial) - phi + inverse_rho + self().slack();
    w = inverse_rho + phi + psi;
  }

  bool last_root() {
    const index l = n - 1, m = n - 2;
    const double half = self().from_pole(l, rho / 2), between = self().gap(l, m);
    start(l, half);
    const double c = start_sum(m, false) + inverse_rho;
    const bool far = c + term(m) + term(l) <= 0;
    low = far ? half : 0;
    high = far ? rho : half;
    const double a = madd(z[l], z[l], madd(z[m], z[m], -c * between)), b = square(z[l]) * between;
    const bool farthest = far && c <= square(z[m]) / self().beyond() + square(z[l]) / rho;
    start(l, farthest ? rho : self().from_pole(l, root_of(a, -b, c)));
    evaluate_last();

    for (int pass = 2; pass <= last_pass; ++pass) {
      if (converged()) return true;
      narrow();
      const double p = den(m), q = den(l), a = msub(p * q, slope, (p + q) * w), b = p * q * w;
      double c = msub(q, above.slope, msub(p, below.slope, w));
      if (pass == 2) c = magnitude(c);
      double step = pass == 2 && c == 0 ? self().to_end() : root_of(a, b, c);
      if (w * step > 0) step = -w / slope;
      go(self().last_step(step, pass == 2));
      evaluate_last();
    }
    return converged() || stands_still();
  }

  // Returns the sum without the term of the origin.
  double evaluate_inner() {
    below = sum_terms(pole, false, 0);
    above = sum_terms(n - 1 - pole, true, magnitude(below.partial));
    const double others = inverse_rho + above.sum + below.sum, t = z[pole] / den(pole), at_pole = z[pole] * t;
    slope = below.slope + above.slope + t * t;
    w = others + at_pole;
    error =
        madd(3, magnitude(at_pole), madd(2, inverse_rho, 8 * (above.sum - below.sum) + above.partial)) + self().slack();
    return others;
  }

  // The step from the poles on both sides of the root. `alternative`: each of them stands for all on its side.
  double two_poles(index i, bool alternative) const {
    const bool at_left = pole == i;
    const double left = den(i), right = den(i + 1), between = self().gap(i + 1, i);
    double on_left = below.slope, on_right = above.slope, c;
    if (alternative) {
      (at_left ? on_left : on_right) += square(z[pole] / den(pole));
      c = msub(right, on_right, msub(left, on_left, w));
    } else if (at_left) {
      c = madd(between, square(z[i] / left), msub(right, slope, w));
    } else {
      c = msub(between, square(z[i + 1] / right), msub(left, slope, w));
    }
    double a = msub(right * left, slope, (right + left) * w);
    const double b = right * left * w;
    if (c != 0) return root_of(-a, -b, -c);
    if (a == 0)
      a = alternative ? madd(square(right), on_right, square(left) * on_left)
                      : madd(square(at_left ? right : left), on_left + on_right, square(z[pole]));
    return b / a;
  }

  // The step from three poles; false where it is not found.
  bool three_poles(bool at_left, bool alternative, bool fresh, double& step) const {
    const index i = pole - 1, k = pole + 1;
    const double left = den(i), right = den(k), between = self().gap(k, i),
                 others = inverse_rho + below.sum + above.sum, slopes = below.slope + above.slope;
    double c, weights[3] = {square(z[i]), square(z[pole]), square(z[k])};
    if (alternative) {
      c = msub(right, above.slope, msub(left, below.slope, others));
      weights[0] = square(left) * below.slope;
      weights[2] = square(right) * above.slope;
    } else if (at_left) {
      const double t = square(z[i] / left);
      c = madd(between, t, msub(right, slopes, others));
      weights[2] = square(right) * ((below.slope - t) + above.slope);
    } else {
      const double t = square(z[k] / right);
      c = msub(between, t, msub(left, slopes, others));
      weights[0] = square(left) * (below.slope + (above.slope - t));
    }
    return laed6(fresh, at_left, c, {left, den(pole), right}, weights, w, step);
  }

  bool inner_root(index i) {
    const double zl = z[i], zr = z[i + 1], between = self().gap(i + 1, i);
    start(i, self().middle(i, i));
    const double c = inverse_rho + start_sum(i, false) + start_sum(n - 2 - i, true);
    const bool at_left = c + term(i) + term(i + 1) > 0;
    if (at_left) {
      high = tau;
      const double a = madd(zr, zr, madd(zl, zl, c * between));
      start(i, self().guess(self().from_pole(i, root_of(-a, -(square(zl) * between), -c))));
    } else {
      low = self().middle(i, i + 1);
      const double a = msub(zr, zr, msub(zl, zl, c * between));
      start(i + 1, self().from_pole(i + 1, root_of(a, square(zr) * between, -c)));
    }
    const double others = evaluate_inner();
    bool three = pole > 0 && pole < n - 1 && (at_left ? others < 0 : others > 0), alternative = false;

    for (int pass = 2; pass <= last_pass; ++pass) {
      if (converged()) return true;
      narrow();
      double step;
      if (three) three = three_poles(at_left, alternative, pass == 2, step);
      if (!three) step = two_poles(i, alternative);
      if (w * step >= 0) step = -w / slope;
      const double before = w;
      go(self().inner_step(step));
      evaluate_inner();
      if (pass == 2)
        alternative = (at_left ? -w : w) > magnitude(before) / 10;
      else if (w * before > 0 && magnitude(w) > magnitude(before) / 10)
        alternative = !alternative;
    }
    return converged() || stands_still();
  }
};

}  // namespace ruv::RUV_LEVEL
