// A x = lambda B x, and the Schur form of the pair: scale, permute, reduce, iterate; then carry the vectors back, or
// bring selected eigenvalues to the front.
#include <algorithm>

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
template <class T>
pair_scaling bring_pair_into_range(index n, matrix<T> a, matrix<T> b, part which = part::full) {
  return {bring_into_range(n, n, a, which), bring_into_range(n, n, b, which)};
}

template <class T>
class driver {
  const index n;
  const matrix<T> a, b;
  const matrix<T> vl, vr;
  double *const rows, *const columns;  // what has changed places

 public:
  const std::pair<index, index> active;

  // Permutes the pair, which is in range. exchanged: 2 n elements.
  driver(index n, matrix<T> a, matrix<T> b, matrix<T> vl, matrix<T> vr, double* exchanged)
      : n(n),
        a(a),
        b(b),
        vl(vl),
        vr(vr),
        rows(exchanged),
        columns(exchanged + n),
        active(ggbal(balancing::permute, n, a, b, rows, columns)) {}

  int find_eigenvalues(bool schur, alpha_beta<T> w, work<T> space) const;
  void undo_exchanges() const {
    if (vl) ggbak(balancing::permute, n, active.first, active.second, rows, n, vl);
    if (vr) ggbak(balancing::permute, n, active.first, active.second, columns, n, vr);
  }
};

// Without the Schur form only the active block is reduced.
template <class T>
int driver<T>::find_eigenvalues(bool schur, alpha_beta<T> w, work<T> space) const {
  const auto [first, end] = active;
  const index order = end - first, reached = schur ? n - first : order;
  const matrix<T> active_a = a.block(first, first), active_b = b.block(first, first);
  work<T> rest = space;
  T* const tau = rest.take(order);
  geqrf<T>(order, reached, active_b, tau, rest);
  ormqr<T>(side::left, adjoint<T>, order, reached, order, active_b, tau, active_a, rest);
  if (vl) {
    laset(part::full, n, n, T(0), T(1), vl);
    if (order > 1) lacpy(part::lower, order - 1, order - 1, active_b.block(1, 0), vl.block(first + 1, first));
    orgqr<T>(order, order, order, vl.block(first, first), tau, rest);
  }
  if (vr) laset(part::full, n, n, T(0), T(1), vr);

  if (schur)
    gghrd(n, first, end, a, b, vl, vr);
  else
    gghrd(order, 0, order, active_a, active_b, vl, vr);
  return hgeqz_in_range(schur, n, first, end, a, b, w, vl, vr);
}

}  // namespace

template <class T>
int hgeqz(bool schur, index n, index first, index end, matrix<T> h, matrix<T> t, alpha_beta<T> w, matrix<T> q,
          matrix<T> z) {
  // The block that is reduced mixes with nothing outside of it.
  const index order = end - first;
  const matrix<T> block_h = h.block(first, first), block_t = t.block(first, first);
  const pair_scaling scaled = bring_pair_into_range(order, block_h, block_t, part::hessenberg);
  const int info = hgeqz_in_range(schur, n, first, end, h, t, w, q, z);
  scaled.of_a.undo(order, order, block_h, part::hessenberg);
  scaled.of_b.undo(order, order, block_t, part::hessenberg);
  const index known = at_least(first, info);
  scaled.undo({known, end - known}, w);
  return info;
}
RUV_INSTANTIATE(hgeqz)

namespace {

// The largest element of each vector becomes 1, unless it is next to nothing.
constexpr double next_to_nothing = 0x1p-459;
void normalise(index n, matrix<cplx> v, const alpha_beta<cplx>&) {
  for (index j = 0; j < n; ++j) {
    double size = 0;
    for (index i = 0; i < n; ++i) size = std::max(size, magnitude(v(i, j)));
    if (size < next_to_nothing) continue;
    for (index i = 0; i < n; ++i) v(i, j) = mul(1 / size, v(i, j));
  }
}
void normalise(index n, matrix<double> v, const alpha_beta<double>& w) {
  for (index j = 0, parts; j < n; j += parts) {
    parts = w.alpha_i[j] != 0 && j + 1 < n ? 2 : 1;
    double size = 0;
    for (index i = 0; i < n; ++i) size = std::max(size, std::fabs(v(i, j)) + (parts == 2 ? std::fabs(v(i, j + 1)) : 0));
    if (size < next_to_nothing) continue;
    for (index k = j; k < j + parts; ++k)
      for (index i = 0; i < n; ++i) v(i, k) *= 1 / size;
  }
}

// The widest block that a driver has use for.
template <class T>
long long widest_block(bool left, index n) {
  const index width = at_least(block_geqrf(n, 1), block_ormqr<T>(n, 1));
  return left ? at_least(width, block_orgqr<T>(n, 1, n)) : width;
}

}  // namespace

template <>
pair_work ggev_work<cplx>(bool left, index n) {
  return {std::max(1LL, 2LL * n), std::max(1LL, n * (1 + widest_block<cplx>(left, n)))};
}
template <>
pair_work ggev_work<double>(bool left, index n) {
  return {std::max(1LL, 8LL * n), std::max(1LL, n * (7 + widest_block<double>(left, n)))};
}
pair_work gges_work(bool left, index n) {
  if (n == 0) return {1, 1};
  const long long least = std::max(8LL * n, 6LL * n + 16);
  return {least, least + n * (widest_block<double>(left, n) - 1)};
}

template <class T>
int ggev(index n, matrix<T> a, matrix<T> b, alpha_beta<T> w, matrix<T> vl, matrix<T> vr, work<T> space,
         double* real_work) {
  double* exchanged = real_work;
  if constexpr (!is_complex<T>) exchanged = space.take(2 * n);
  const pair_scaling scaled = bring_pair_into_range(n, a, b);
  const driver<T> pair(n, a, b, vl, vr, exchanged);
  const bool vectors = vl || vr;
  int info = pair.find_eigenvalues(vectors, w, space);
  if (info == 0 && vectors) {
    const auto all = which_vectors::carried_back;
    if constexpr (is_complex<T>)
      info = tgevc(all, nullptr, n, n, a, b, vl, vr, space.data, real_work + 2 * n);
    else
      info = tgevc(all, nullptr, n, n, a, b, vl, vr, space.data);
    if (info) {
      info = static_cast<int>(n + 2);
    } else {
      pair.undo_exchanges();
      if (vl) normalise(n, vl, w);
      if (vr) normalise(n, vr, w);
    }
  }
  scaled.undo({0, n}, w);
  return info;
}
RUV_INSTANTIATE(ggev)

namespace {

// Complex eigenvalues that would leave the range when the scaling is undone get another alpha and beta with the same
// quotient, as large as what stands in the matrix.
void keep_in_range(index n, const pair_scaling& scaled, matrix<const double> a, matrix<const double> b,
                   const alpha_beta<double>& w) {
  const auto resize = [&](const scaling& of, index i, double x, const double& element) {
    const double up = of.to / of.from, down = of.from / of.to;
    if (x == 0 || !(x * safe_minimum > up || safe_minimum / x > down)) return false;
    const double by = std::fabs(element / x);
    if (!(by > 0 && std::isfinite(by))) return false;
    w.beta[i] *= by, w.alpha_r[i] *= by, w.alpha_i[i] *= by;
    return true;
  };
  for (index i = 0; i < n && scaled.of_a.needed(); ++i)
    if (w.alpha_i[i] != 0 && !resize(scaled.of_a, i, w.alpha_r[i], a(i, i)) && i + 1 < n)
      resize(scaled.of_a, i, w.alpha_i[i], a(i, i + 1));
  for (index i = 0; i < n && scaled.of_b.needed(); ++i)
    if (w.alpha_i[i] != 0) resize(scaled.of_b, i, w.beta[i], b(i, i));
}

}  // namespace

int gges(index n, matrix<double> a, matrix<double> b, alpha_beta<double> w, matrix<double> vsl, matrix<double> vsr,
         pair_selection* select, int* chosen, int& selected, work<double> space) {
  double* const exchanged = space.take(2 * n);
  const pair_scaling scaled = bring_pair_into_range(n, a, b);
  const driver<double> pair(n, a, b, vsl, vsr, exchanged);
  if (const int info = pair.find_eigenvalues(true, w, space)) return info;
  int info = 0;
  selected = 0;
  const auto answer = [&](index i) { return select(w.alpha_r + i, w.alpha_i + i, w.beta + i); };
  if (select) {
    scaled.undo({0, n}, w);
    for (index i = 0; i < n; ++i) chosen[i] = answer(i);
    if (tgsen(n, a, b, w, vsl, vsr, chosen, space.data).refused) info = static_cast<int>(n + 3);
  }
  pair.undo_exchanges();
  keep_in_range(n, scaled, a, b, w);
  scaled.of_a.undo(n, n, a, part::hessenberg), scaled.of_b.undo(n, n, b, part::upper);
  scaled.undo({0, n}, w);
  if (select) {
    const auto [count, in_front] = count_chosen(n, w.alpha_i, answer);
    selected = static_cast<int>(count);
    if (!in_front) info = static_cast<int>(n + 2);
  }
  return info;
}

}  // namespace ruv
