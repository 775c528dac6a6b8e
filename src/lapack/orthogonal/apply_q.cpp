// c := op(Q) c or c op(Q), where Q is what a factorization has left of it.
#include "core/blas.h"
#include "lapack/auxiliary/tuning.h"
#include "lapack/orthogonal/panels.h"

namespace ruv {
namespace {

// Does the first reflector meet c first? Q is H(1) H(2) .. where v lies in columns with its 1 at the near end or in
// rows with its 1 at the far one, and the other way round else.
bool first_comes_first(direction d, along v_lies, side at, op trans) {
  const bool ascending = (d == direction::forward) == (v_lies == along::columns);
  return ascending == ((at == side::left) != (trans == op::none));
}

// The part of c that a reflector of so many elements reaches.
template <class T>
matrix<T> reached(side at, matrix<T> c, index first) {
  return at == side::left ? c.block(first, 0) : c.block(0, first);
}

}  // namespace

template <class T>
void orm2(direction d, along v_lies, side at, op trans, index m, index n, index k, matrix<const T> a, const T* tau,
          matrix<T> c, T* work) {
  if (m == 0 || n == 0 || k == 0) return;
  const bool forward = d == direction::forward, rows = v_lies == along::rows, left = at == side::left;
  const bool first_first = first_comes_first(d, v_lies, at, trans);
  const index order = left ? m : n;
  // Complex rows hold conj(v).
  const workspace<T> buffer(is_complex<T> && rows ? order : 0);
  for (index step = 0; step < k; ++step) {
    const index i = first_first ? step : k - 1 - step;
    const index first = forward ? i : 0, count = forward ? order - i : order - k + i + 1;
    const T *v = rows ? &a(i, first) : &a(first, i), factor = rows == (trans == op::none) ? conj(tau[i]) : tau[i];
    const auto apply = [&](const T* v, index incv) {
      larf_implicit_unit(at, left ? count : m, left ? n : count, forward ? 0 : count - 1, v, incv, factor,
                         reached(at, c, first), work);
    };
    if (!is_complex<T> || !rows) {
      apply(v, rows ? a.ld : 1);
    } else if (buffer) {
      copy(count, v, a.ld, buffer, 1);
      conjugate(count, buffer, 1);
      apply(buffer, 1);
    } else {  // in the caller's array, which gets its numbers back
      T* const own = const_cast<T*>(v);
      conjugate(count, own, a.ld);
      apply(own, a.ld);
      conjugate(count, own, a.ld);
    }
  }
}

namespace {

// By blocks: first T of each, side by side in work, then c in slices that stay in the cache while all blocks pass.
template <class T>
void apply(direction d, along v_lies, side at, op trans, index m, index n, index k, matrix<const T> a, const T* tau,
           matrix<T> c, work<T> w) {
  if (m == 0 || n == 0 || k == 0) return;
  const bool forward = d == direction::forward, left = at == side::left;
  const index order = left ? m : n, lines = left ? n : m, width = block_ormqr<T>(m, n);
  const bool blocked = width >= 2 && width < k;
  const wanted_work<T> space(w, blocked ? ormqr_work<T>(at, m, n, k) : 0);
  if (!blocked || space.size() < ormqr_work<T>(at, m, n, k))
    return orm2(d, v_lies, at, trans, m, n, k, a, tau, c, w.data);

  work<T> rest = space;
  const matrix<T> t = rest.take(width, k), scratch{rest.data, lines};
  const op block_trans = v_lies == along::columns ? trans : other(trans, adjoint<T>);
  const bool first_first = first_comes_first(d, v_lies, at, trans);
  // What a block reaches of c, and where its vectors start.
  struct block {
    index first, reach;
    matrix<const T> v;
  };
  const auto block_at = [&](index i, index count) {
    const index first = forward ? i : 0, reach = forward ? order - i : order - k + i + count;
    return block{first, reach, v_lies == along::columns ? a.block(first, i) : a.block(i, first)};
  };
  each_block(k, width, first_first, [&](index i, index count) {
    const block b = block_at(i, count);
    larft(d, v_lies, b.reach, count, b.v, tau + i, t.block(0, i));
  });
  for (const range slice : blocks(lines, 256))
    each_block(k, width, first_first, [&](index i, index count) {
      const block b = block_at(i, count);
      larfb<T>(at, block_trans, d, v_lies, left ? b.reach : slice.count, left ? slice.count : b.reach, count, b.v,
               t.block(0, i), left ? c.block(b.first, slice.first) : c.block(slice.first, b.first), scratch);
    });
}

}  // namespace

template <class T>
double ormqr_work(side at, double m, double n, double k) {
  return ((at == side::left ? n : m) + k) * block_ormqr<T>(m, n);
}

template <class T>
void ormqr(side at, op trans, index m, index n, index k, matrix<const T> a, const T* tau, matrix<T> c, work<T> w) {
  apply(direction::forward, along::columns, at, trans, m, n, k, a, tau, c, w);
}
template <class T>
void ormlq(side at, op trans, index m, index n, index k, matrix<const T> a, const T* tau, matrix<T> c, work<T> w) {
  apply(direction::forward, along::rows, at, trans, m, n, k, a, tau, c, w);
}
template <class T>
void ormql(side at, op trans, index m, index n, index k, matrix<const T> a, const T* tau, matrix<T> c, work<T> w) {
  apply(direction::backward, along::columns, at, trans, m, n, k, a, tau, c, w);
}

RUV_INSTANTIATE(orm2)
RUV_INSTANTIATE(ormqr_work)
RUV_INSTANTIATE(ormqr)
RUV_INSTANTIATE(ormlq)
RUV_INSTANTIATE(ormql)

}  // namespace ruv
