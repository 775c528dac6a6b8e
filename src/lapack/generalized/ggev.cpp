// A x = lambda B x, and the Schur form of the pair: scale, permute, reduce, iterate; then carry the vectors back, or
// bring selected eigenvalues to the front.
#include <algorithm>
#include <cmath>

#include "lapack/auxiliary/matrices.h"
#include "lapack/auxiliary/tuning.h"
#include "lapack/generalized/generalized.h"
#include "lapack/nonsymmetric/cluster.h"
#include "lapack/orthogonal/orthogonal.h"

namespace ruv {
namespace {

// The factors that have brought both matrices of a pair into range. Undone, they leave the eigenvalues of a range of
// places as those of the pair that was given.
struct pair_scaling {
  scaling of_a, of_b;
  void undo(range places, const alpha_beta<double>& w) const {
    const auto [first, count] = places;
    of_a.undo(count, w.alpha_r + first), of_a.undo(count, w.alpha_i + first), of_b.undo(count, w.beta + first);
  }
  void undo(range places, const alpha_beta<cplx>& w) const {
    of_a.undo(places.count, w.alpha + places.first), of_b.undo(places.count, w.beta + places.first);
  }
};

}  // namespace

template <class T>
int hgeqz(bool schur, index n, index first, index end, matrix<T> h, matrix<T> t, alpha_beta<T> w, matrix<T> q,
          matrix<T> z) {
  // The block that is reduced mixes with nothing outside of it.
  const index order = end - first;
  const matrix<T> block_h = h.block(first, first), block_t = t.block(first, first);
  const pair_scaling scaled{bring_into_range(order, order, block_h, part::hessenberg),
                            bring_into_range(order, order, block_t, part::hessenberg)};
  const int info = hgeqz_in_range(schur, n, first, end, h, t, w, q, z);
  scaled.of_a.undo(order, order, block_h, part::hessenberg);
  scaled.of_b.undo(order, order, block_t, part::hessenberg);
  const index known = at_least(first, info);
  scaled.undo({known, end - known}, w);
  return info;
}
RUV_INSTANTIATE(hgeqz)

namespace {

// The eigenvalues of a pair that is in range and permuted, and with `schur` its form and factors. Without it only the
// active block is reduced.
template <class T>
int find_eigenvalues(bool schur, index n, range active, matrix<T> a, matrix<T> b, alpha_beta<T> w, matrix<T> vl,
                     matrix<T> vr, work<T> space) {
  const auto [first, order] = active;
  const index reached = schur ? n - first : order;
  const matrix<T> active_a = a.block(first, first), active_b = b.block(first, first);
  T* const tau = space.take(order);
  geqrf<T>(order, reached, active_b, tau, space);
  ormqr<T>(side::left, adjoint<T>, order, reached, order, active_b, tau, active_a, space);
  if (vl) {
    laset(part::full, n, n, T(0), T(1), vl);
    if (order > 1) lacpy(part::lower, order - 1, order - 1, active_b.block(1, 0), vl.block(first + 1, first));
    orgqr<T>(order, order, order, vl.block(first, first), tau, space);
  }
  if (vr) laset(part::full, n, n, T(0), T(1), vr);

  if (schur)
    gghrd(n, first, active.end(), a, b, vl, vr);
  else
    gghrd(order, 0, order, active_a, active_b, vl, vr);
  return hgeqz_in_range(schur, n, first, active.end(), a, b, w, vl, vr);
}

// Turns the vectors back to the pair before it was permuted.
template <class T>
void undo_exchanges(index n, range active, const double* rows, const double* columns, matrix<T> vl, matrix<T> vr) {
  if (vl) ggbak(balancing::permute, n, active, rows, n, vl);
  if (vr) ggbak(balancing::permute, n, active, columns, n, vr);
}

// The largest element of each vector is next to 1 and becomes 1; where there is no vector it is next to nothing, and
// stays. S shows which vectors have two parts.
template <class T>
void normalise(index n, matrix<const T> s, matrix<T> v) {
  for (index j = 0, parts; j < n; j += parts) {
    parts = block_at(n, s, j).count;
    double size = 0;
    for (index i = 0; i < n; ++i) size = std::max(size, magnitude(v(i, j)) + (parts == 2 ? magnitude(v(i, j + 1)) : 0));
    if (size <= safe_minimum) continue;
    for (index k = j; k < j + parts; ++k)
      for (index i = 0; i < n; ++i) v(i, k) = mul(1 / size, v(i, k));
  }
}

// A driver makes use of n elements more for each further column of a block.
template <class T>
pair_work with_blocks(bool left, index n, long long least) {
  if (n == 0) return {1, 1};
  const index factoring = at_least(block_geqrf(n, 1), block_ormqr<T>(n, 1)),
              widest = left ? at_least(factoring, block_orgqr<T>(n, 1, n)) : factoring;
  return {least, least + (widest - 1LL) * n};
}

}  // namespace

template <class T>
pair_work ggev_work(bool left, index n) {
  return with_blocks<T>(left, n, (is_complex<T> ? 2LL : 8LL) * n);
}
RUV_INSTANTIATE(ggev_work)
pair_work gges_work(bool left, index n) { return with_blocks<double>(left, n, std::max(8LL * n, 6LL * n + 16)); }

template <class T>
int ggev(index n, matrix<T> a, matrix<T> b, alpha_beta<T> w, matrix<T> vl, matrix<T> vr, work<T> space,
         double* real_work) {
  if constexpr (!is_complex<T>) real_work = space.take(2 * n);
  double *const rows = real_work, *const columns = rows + n;
  const pair_scaling scaled{bring_into_range(n, n, a), bring_into_range(n, n, b)};
  const range active = ggbal(balancing::permute, n, a, b, rows, columns);
  const bool vectors = vl || vr;
  int info = find_eigenvalues(vectors, n, active, a, b, w, vl, vr, space);
  if (info == 0 && vectors) {
    const auto all = which_vectors::carried_back;
    if constexpr (is_complex<T>)
      info = tgevc(all, nullptr, n, n, a, b, vl, vr, space.data, columns + n);
    else
      info = tgevc(all, nullptr, n, n, a, b, vl, vr, space.data);
    if (info) {
      info = static_cast<int>(n + 2);
    } else {
      undo_exchanges(n, active, rows, columns, vl, vr);
      if (vl) normalise<T>(n, a, vl);
      if (vr) normalise<T>(n, a, vr);
    }
  }
  scaled.undo({0, n}, w);
  return info;
}
RUV_INSTANTIATE(ggev)

namespace {

// Where undoing the scaling would take a number of a complex eigenvalue out of the range, alpha and beta are multiplied
// by the same power of two.
void keep_in_range(index n, const pair_scaling& scaled, const alpha_beta<double>& w) {
  if (!scaled.of_a.needed() && !scaled.of_b.needed()) return;
  const auto undone = [](const scaling& of, double x) {
    return std::fabs(static_cast<long double>(x) * of.from / of.to);
  };
  for (index i = 0; i < n; ++i) {
    if (w.alpha_i[i] == 0) continue;
    const long double re = undone(scaled.of_a, w.alpha_r[i]), im = undone(scaled.of_a, w.alpha_i[i]),
                      beta = undone(scaled.of_b, w.beta[i]);
    const long double least = std::min({im, re > 0 ? re : im, beta > 0 ? beta : im}), most = std::max({im, re, beta});
    if (!(least < safe_minimum || most > 0x1p1022L)) continue;
    const int by = std::min(-1022 - std::min(-1022, std::ilogb(least)), 1022 - std::ilogb(most));
    for (double* const x : {w.alpha_r + i, w.alpha_i + i, w.beta + i}) *x = std::scalbn(*x, by);
  }
}

}  // namespace

int gges(index n, matrix<double> a, matrix<double> b, alpha_beta<double> w, matrix<double> vsl, matrix<double> vsr,
         pair_selection* select, int* chosen, int& selected, work<double> space) {
  double *const rows = space.take(n), *const columns = space.take(n);
  const pair_scaling scaled{bring_into_range(n, n, a), bring_into_range(n, n, b)};
  const range active = ggbal(balancing::permute, n, a, b, rows, columns);
  if (const int info = find_eigenvalues(true, n, active, a, b, w, vsl, vsr, space)) return info;
  int info = 0;
  selected = 0;
  const auto answer = [&](index i) { return select(w.alpha_r + i, w.alpha_i + i, w.beta + i); };
  const auto undo_scaling = [&] {
    keep_in_range(n, scaled, w);
    scaled.undo({0, n}, w);
  };
  if (select) {
    undo_scaling();
    for (index i = 0; i < n; ++i) chosen[i] = answer(i);
    if (tgsen(n, a, b, w, vsl, vsr, chosen, space.data).refused) info = static_cast<int>(n + 3);
  }
  undo_exchanges(n, active, rows, columns, vsl, vsr);
  scaled.of_a.undo(n, n, a, part::hessenberg), scaled.of_b.undo(n, n, b, part::upper);
  undo_scaling();
  if (select) {
    const auto [count, in_front] = count_chosen(n, w.alpha_i, answer);
    selected = static_cast<int>(count);
    if (!in_front) info = static_cast<int>(n + 2);
  }
  return info;
}

}  // namespace ruv
