// Rows and columns of a pair (A, B) exchanged so that eigenvalues which can be read off stand at both ends:
// (x x x; 0 block x; 0 0 x), with triangles around a block that is still to be solved.
#include <utility>

#include "core/blas.h"
#include "lapack/generalized/generalized.h"

namespace ruv {

template <class T>
std::pair<index, index> ggbal(index n, matrix<T> a, matrix<T> b, double* rows, double* columns) {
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

template <class T>
void ggbak(index n, index first, index end, const double* exchanged, matrix<T> v) {
  const auto undo = [&](index i) {
    if (const index other = static_cast<index>(exchanged[i]); other != i) swap(n, &v(i, 0), v.ld, &v(other, 0), v.ld);
  };
  for (index i = first - 1; i >= 0; --i) undo(i);
  for (index i = end; i < n; ++i) undo(i);
}

#define RUV_FOR(T)                                                                       \
  template std::pair<index, index> ggbal(index, matrix<T>, matrix<T>, double*, double*); \
  template void ggbak(index, index, index, const double*, matrix<T>);
RUV_FOR(double)
RUV_FOR(cplx)
#undef RUV_FOR

}  // namespace ruv
