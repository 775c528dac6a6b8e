// One step of the dqds algorithm on an unreduced block of a qd array.
//
// The array stands for the tridiagonal matrix L U, where L has a unit diagonal and e below it, and U has q on its
// diagonal and 1 above it. A transform finds the q and e of U L - shift.
#pragma once

#include "lapack/auxiliary/numbers.h"

namespace ruv::dqds {

// Two versions of each number: a transform reads one and writes the other.
struct entry {
  double q[2], e[2];
};

// An e that is smaller than this, beside its neighbours, separates what stands on its two sides.
inline constexpr double tolerance = 100 * precision, tolerance_squared = tolerance * tolerance;

// Turns the block from index `first` to `last` upside down.
void reverse(entry* z, index first, index last);
// Turns it so that its larger end comes first; false if it was.
bool put_large_end_first(entry* z, index first, index last, int now);

// The eigenvalues of the last two indices: the larger one in place of q1, the smaller one in place of q2.
void solve_pair(double& q1, double e1, double& q2);

// Goes from one index to the next without a shift, in an order of operations that stays in range. `sum` is d + e.
inline void plain_step(double& d, double sum, double e, double next_q, double& new_e) {
  if (safe_minimum * next_q < sum && safe_minimum * sum < next_q) {
    const double ratio = next_q / sum;
    new_e = e * ratio;
    d *= ratio;
  } else {
    new_e = next_q * (e / sum);
    d = next_q * (d / sum);
  }
}

class block {
 public:
  entry* z;
  index first, last;
  int now = 0;            // the version that is valid
  bool reversed = false;  // just before this step, which then takes nothing off
  double largest_q = 0;
  double sum = 0, sum_rest = 0;  // of the shifts so far, and what it lost by rounding

  // What it took: two transforms have been made before.
  index transforms = 2, divisions, failed_shifts = 0;

  // The smallest d that the last transform met, the smallest without the last one and without the last two; these.
  double smallest = 0, smallest1 = 0, smallest2 = 0, last_d = 0, last_d1 = 0, last_d2 = 0;

  block(entry* z, index n) : z(z), last(n - 1), divisions(2 * (n - 1)) {}
  // Takes off what has converged at the end, and transforms the rest once.
  void step();

 private:
  double shift = 0;
  int rule = 0;      // by which the shift was chosen; lowered by 11 or 12 each time that it was too large
  double share = 0;  // of the smallest d, by rule -6

  double& q(index k) const { return z[k].q[now]; }
  double& e(index k) const { return z[k].e[now]; }
  double& new_q(index k) const { return z[k].q[1 - now]; }
  double& new_e(index k) const { return z[k].e[1 - now]; }

  void take_off_converged();
  void turn();
  void transform();
  void transform_without_shift();
  template <class Next>
  void end_transform(const double& d, const double& least_d, const double& least_e, Next next);
  void count() {
    ++transforms;
    divisions += last - first + 2;
  }

  void choose_shift(index taken_off);
  void shift_for_same_end();
  template <class Enough>
  bool add_ratios(index k, double term, double& ratios, Enough enough) const;
  bool add_last_ratios(index k, double term, double& ratios) const;
  void shift_by_norm(double d, double next_d, bool two_terms);
};

}  // namespace ruv::dqds
