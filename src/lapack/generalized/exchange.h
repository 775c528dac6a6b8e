// What exchanges of diagonal blocks are made of.
#pragma once

#include <cmath>
#include <initializer_list>

#include "lapack/auxiliary/norms.h"
#include "lapack/auxiliary/rotations.h"
#include "lapack/auxiliary/scalar.h"
#include "lapack/generalized/generalized.h"

namespace ruv {

// Exchanges the blocks of orders n1 and n2, not both 1, from row j of a real pair on. False: refused. work: 4 n + 16.
bool tgex2(index n, index j, index n1, index n2, matrix<double> a, matrix<double> b, matrix<double> q, matrix<double> z,
           double* work);

// Turns a pair of order 2 with a triangular B, from both sides: A becomes triangular if its eigenvalues alpha / beta
// are real, else B diagonal.
struct standard_pair {
  rotation<double> left, right;
  cplx alpha[2];
  double beta[2];
};
standard_pair lagv2(matrix<double> a, matrix<double> b);

// Copies of the diagonal blocks that are to be exchanged: it is tried on them first, and judged by one norm for both.
// Blocks that differ much in size, or whose products would leave the range, are therefore brought next to 1, each by a
// power of 2; that does not change what exchanges their eigenvalues.
template <class T, index Most>
class block_pair {
  alignas(64) T elements[2 * Most * Most] = {};

 public:
  int s_exponent = 0, t_exponent = 0;  // of what the copies have been multiplied with

  matrix<T> s() { return {elements, Most}; }
  matrix<T> t() { return {elements + Most * Most, Most}; }

  block_pair(index order, matrix<const T> a, matrix<const T> b) {
    for (index j = 0; j < order; ++j)
      for (index i = 0; i < order; ++i) s()(i, j) = a(i, j), t()(i, j) = b(i, j);
    const double s_size = lange<T>(norm::largest, order, order, s()),
                 t_size = lange<T>(norm::largest, order, order, t());
    const auto moderate = [](double size) { return size >= 0x1p-400 && size <= 0x1p400; };
    if (moderate(s_size) && moderate(t_size) && s_size <= 1024 * t_size && t_size <= 1024 * s_size) return;
    const auto next_to_1 = [](double size) { return size > 0 && std::isfinite(size) ? -std::ilogb(size) : 0; };
    s_exponent = next_to_1(s_size), t_exponent = next_to_1(t_size);
    scale(s_exponent, t_exponent);
  }
  void scale(int s_by, int t_by) {
    for (index i = 0; i < Most * Most; ++i) {
      elements[i] = times_power_of_2(elements[i], s_by);
      elements[Most * Most + i] = times_power_of_2(elements[Most * Most + i], t_by);
    }
  }

  double norm_of_both() const {
    double scale = 0, sum = 1;
    lassq(2 * Most * Most, elements, 1, scale, sum);
    return scale * std::sqrt(sum);
  }
  // How far an exchange may be off.
  double allowed() const { return std::fmax(20 * precision * norm_of_both(), least_pivot); }
  // Is this, turned back, what the blocks were?
  bool restores(const block_pair& before, double allowed) const {
    block_pair difference = *this;
    for (index i = 0; i < 2 * Most * Most; ++i) difference.elements[i] = elements[i] - before.elements[i];
    return difference.norm_of_both() <= allowed;
  }
};

}  // namespace ruv
