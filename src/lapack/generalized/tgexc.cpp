// Moves an eigenvalue along the diagonal of a complex generalized Schur form, one exchange of neighbours after another.
// An exchange that would cost accuracy is refused, and leaves everything as it is.
#include <cmath>
#include <initializer_list>

#include "core/blas.h"
#include "lapack/auxiliary/norms.h"
#include "lapack/auxiliary/rotations.h"
#include "lapack/auxiliary/scalar.h"
#include "lapack/generalized/generalized.h"

namespace ruv {
namespace {

// Two blocks side by side, so that one norm takes both.
struct block_pair {
  alignas(64) cplx elements[8];
  matrix<cplx> s() { return {elements, 2}; }
  matrix<cplx> t() { return {elements + 4, 2}; }
  double norm() const {
    double scale = 0, sum = 1;
    lassq(8, elements, 1, scale, sum);
    return scale * std::sqrt(sum);
  }
};

// Errors are judged by one norm for both blocks. Blocks that differ much in size, or whose products would leave the
// range, are brought next to 1 each; that does not change the rotations which exchange their eigenvalues.
void balance(matrix<cplx> s, matrix<cplx> t) {
  const double s_size = lange<cplx>(norm::largest, 2, 2, s), t_size = lange<cplx>(norm::largest, 2, 2, t);
  const auto moderate = [](double size) { return size >= 0x1p-400 && size <= 0x1p400; };
  if (moderate(s_size) && moderate(t_size) && s_size <= 1024 * t_size && t_size <= 1024 * s_size) return;
  const auto bring_next_to_1 = [](matrix<cplx> block, double size) {
    if (size == 0 || !std::isfinite(size)) return;
    const int exponent = -std::ilogb(size);
    for (index i = 0; i < 4; ++i) {
      cplx& x = block.data[i];
      x = {std::ldexp(x.re, exponent), std::ldexp(x.im, exponent)};
    }
  };
  bring_next_to_1(s, s_size), bring_next_to_1(t, t_size);
}

// Exchanges the eigenvalues j and j + 1. False: refused.
bool exchange(index n, index j, matrix<cplx> a, matrix<cplx> b, const matrix<cplx>* q, const matrix<cplx>* z) {
  block_pair blocks;
  const matrix<cplx> s = blocks.s(), t = blocks.t();
  for (index l = 0; l < 2; ++l)
    for (index i = 0; i < 2; ++i) s(i, l) = a(j + i, j + l), t(i, l) = b(j + i, j + l);
  balance(s, t);
  const block_pair before = blocks;
  const double size = 20 * precision * before.norm(), least = safe_minimum / precision;
  const double threshold = size < least ? least : size;

  const cplx f = cmul(s(1, 1), t(0, 0)) - cmul(t(1, 1), s(0, 0)), g = cmul(s(1, 1), t(0, 1)) - cmul(t(1, 1), s(0, 1));
  const bool by_s = modulus(s(1, 1)) >= modulus(t(1, 1));
  const rotation<cplx> columns = lartg(g, f);
  const cplx column_sine = -conj(columns.s);
  for (const auto x : {s, t}) rot(2, x.column(0), 1, x.column(1), 1, columns.c, column_sine);
  const rotation<cplx> rows = by_s ? lartg(s(0, 0), s(1, 0)) : lartg(t(0, 0), t(1, 0));
  for (const auto x : {s, t}) rot(2, &x(0, 0), 2, &x(1, 0), 2, rows.c, rows.s);
  if (!(modulus(s(1, 0)) + modulus(t(1, 0)) <= threshold)) return false;

  // Turned back, the blocks must be what they were.
  block_pair back = blocks;
  for (const auto x : {back.s(), back.t()}) rot(2, x.column(0), 1, x.column(1), 1, columns.c, -column_sine);
  for (const auto x : {back.s(), back.t()}) rot(2, &x(0, 0), 2, &x(1, 0), 2, rows.c, -rows.s);
  for (index i = 0; i < 8; ++i) back.elements[i] = back.elements[i] - before.elements[i];
  if (!(back.norm() <= threshold)) return false;

  for (const auto x : {a, b}) rot(j + 2, x.column(j), 1, x.column(j + 1), 1, columns.c, column_sine);
  for (const auto x : {a, b}) rot(n - j, &x(j, j), x.ld, &x(j + 1, j), x.ld, rows.c, rows.s);
  a(j + 1, j) = b(j + 1, j) = cplx(0);
  if (z) rot(n, z->column(j), 1, z->column(j + 1), 1, columns.c, column_sine);
  if (q) rot(n, q->column(j), 1, q->column(j + 1), 1, rows.c, conj(rows.s));
  return true;
}

}  // namespace

int tgexc(index n, matrix<cplx> a, matrix<cplx> b, const matrix<cplx>* q, const matrix<cplx>* z, index from,
          index& to) {
  if (n <= 1 || from == to) return 0;
  const index step = from < to ? 1 : -1, last = from < to ? to - 1 : to;
  for (index j = from < to ? from : from - 1;; j += step) {
    const bool exchanged = exchange(n, j, a, b, q, z);
    if (!exchanged || j == last) {
      to = j;
      return !exchanged;
    }
  }
}

}  // namespace ruv
