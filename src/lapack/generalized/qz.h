// What real and complex iterations for a pair (H, T) share, H upper Hessenberg and T upper triangular: the search for a
// block to work on, the ways in which an eigenvalue splits off, and a sweep of rotations with one shift.
#pragma once

#include <initializer_list>

#include "core/well_spaced.h"
#include "lapack/auxiliary/norms.h"
#include "lapack/generalized/factor_updates.h"
#include "lapack/generalized/generalized.h"

namespace ruv {

// Lest products underflow: a larger number below 1 becomes 1, and the other one keeps its share.
inline void bring_to_one(double& x, double& y) {
  const double size = std::max(x, y);
  if (size < 1 && size != 0) x /= size, y /= size;
}

template <class T>
class qz_pair {
 protected:
  const bool schur;
  const index n, lowest;  // lowest: where the part to reduce begins
  const matrix<T> h, t;
  factor_updates<T> factors;

  double h_negligible, t_negligible, h_scale, t_scale;
  index last;                // where the block at work ends; the eigenvalues behind it are known
  index first_row, columns;  // rotations of columns reach from this row on, those of rows up to these columns
  index sweeps = 0;          // since the last eigenvalue
  T exceptional_shift{0};

  qz_pair(bool schur, index n, index lowest, index end, matrix<T> h, matrix<T> t, index width, matrix<T> q, matrix<T> z)
      : schur(schur),
        n(n),
        lowest(lowest),
        h(h),
        t(t),
        factors(n, width, true, q, z),
        last(end - 1),
        first_row(schur ? 0 : lowest),
        columns(schur ? n : end) {
    const auto measure = [&](matrix<T> x, double& negligible, double& scale) {
      const double norm = end > lowest ? lanhs<T>(end - lowest, x.block(lowest, lowest)) : 0;
      // Beside an infinity nothing is negligible: what comes of it shows.
      negligible = std::isinf(norm) ? safe_minimum : std::max(safe_minimum, precision * norm);
      scale = 1 / std::max(safe_minimum, norm);
    };
    measure(h, h_negligible, h_scale), measure(t, t_negligible, t_scale);
  }

  // Rows i and i + 1 from column j on, and columns i + 1 and i from one row to another.
  void turn_rows(matrix<T> x, index i, index j, const rotation<T>& r) const { turn_rows(x, i, j, columns, r); }
  static void turn_rows(matrix<T> x, index i, index j, index end, const rotation<T>& r) {
    if (j < end) rot(end - j, &x(i, j), x.ld, &x(i + 1, j), x.ld, r.c, r.s);
  }
  static void turn_columns(matrix<T> x, index i, index from, index end, double c, T s) {
    if (from < end) rot(end - from, &x(from, i + 1), 1, &x(from, i), 1, c, s);
  }

  // Can an element beside the diagonal be left out, given the one below the diagonal and that on it?
  bool negligible_beside(double beside, double below, double diagonal) const {
    if constexpr (!is_complex<T>) bring_to_one(beside, diagonal);
    return beside * (h_scale * below) <= diagonal * (h_scale * h_negligible);
  }

  void chase_zero_down(index j);
  index drop_rows(index j, bool above);
  void deflate_infinite();
  enum class found { block, eigenvalue, infinite };
  found isolate(index& first);
  // A NaN that decides on the shift spreads in every sweep, and never goes away.
  bool hopeless() const {
    double sum = 0;
    for (const matrix<T>& x : {h.block(last - 1, last - 1), t.block(last - 1, last - 1)})
      sum += magnitude(x(0, 0)) + magnitude(x(1, 0)) + magnitude(x(0, 1)) + magnitude(x(1, 1));
    return std::isnan(sum);
  }

  // Goes on to the rows before `end`. False: there are none.
  bool go_on(index end) {
    last = end - 1;
    if (last < lowest) return false;
    sweeps = 0, exceptional_shift = T(0);
    if (!schur) {
      columns = end;
      if (first_row > last) first_row = lowest;
    }
    return true;
  }

  // Takes H(j + 1, j - 1) away.
  rotation<T> push(index j) const {
    const rotation<T> rows = lartg(h(j, j - 1), h(j + 1, j - 1));
    h(j, j - 1) = rows.r, h(j + 1, j - 1) = T(0);
    return rows;
  }
  void turn(index j, const rotation<T>& rows, index end);
  void sweep_from(index begin, rotation<T> rows);
};

// T(j, j) = 0 inside a block: the zero goes down to the end of the block.
template <class T>
void qz_pair<T>::chase_zero_down(index j) {
  for (; j < last; ++j) {
    const rotation<T> rows = lartg(t(j, j + 1), t(j + 1, j + 1));
    t(j, j + 1) = rows.r, t(j + 1, j + 1) = T(0);
    turn_rows(t, j, j + 2, rows);
    turn_rows(h, j, j - 1, rows);
    factors.turn_rows(j, rows);
    const rotation<T> back = lartg(h(j + 1, j), h(j + 1, j - 1));
    h(j + 1, j) = back.r, h(j + 1, j - 1) = T(0);
    turn_columns(h, j - 1, first_row, j + 1, back.c, back.s);
    turn_columns(t, j - 1, first_row, j, back.c, back.s);
    factors.turn_columns(j - 1, back);
  }
}

// T(j, j) = 0 where a block begins: a rotation takes H(j + 1, j) away, and row j is done. Returns the first row behind
// it whose T is not 0. `above`: H(j, j - 1) is not 0, but small enough to be left out.
template <class T>
index qz_pair<T>::drop_rows(index j, bool above) {
  for (; j < last; ++j) {
    const rotation<T> rows = lartg(h(j, j), h(j + 1, j));
    h(j, j) = rows.r, h(j + 1, j) = T(0);
    turn_rows(h, j, j + 1, rows);
    turn_rows(t, j, j + 1, rows);
    factors.turn_rows(j, rows);
    if (above) h(j, j - 1) = mul(rows.c, h(j, j - 1));
    above = false;
    if (magnitude(t(j + 1, j + 1)) >= t_negligible) return j + 1;
    t(j + 1, j + 1) = T(0);
  }
  return last + 1;
}

// Isolates the last block to work on, or an eigenvalue that is already there: what is negligible becomes 0, and a zero
// on the diagonal of T leaves the block.
template <class T>
typename qz_pair<T>::found qz_pair<T>::isolate(index& first) {
  const auto split = [&](index j) {
    if (j == lowest) return true;
    if (!(magnitude(h(j, j - 1)) <= h_negligible)) return false;
    h(j, j - 1) = T(0);
    return true;
  };
  if (split(last)) return found::eigenvalue;
  if (modulus(t(last, last)) <= t_negligible) return t(last, last) = T(0), found::infinite;
  for (index j = last - 1;; --j) {
    const bool begins = split(j);
    if (modulus(t(j, j)) < t_negligible) {
      t(j, j) = T(0);
      const bool nearly =
          !begins && negligible_beside(magnitude(h(j, j - 1)), magnitude(h(j + 1, j)), magnitude(h(j, j)));
      factors.apply();
      if (!begins && !nearly) return chase_zero_down(j), found::infinite;
      first = drop_rows(j, nearly);
      return first < last ? found::block : first == last ? found::eigenvalue : found::infinite;
    }
    if (begins) return first = j, found::block;
  }
}

// T(last, last) = 0: a rotation of columns takes away what H has beside its last diagonal element.
template <class T>
void qz_pair<T>::deflate_infinite() {
  const rotation<T> r = lartg(h(last, last), h(last, last - 1));
  h(last, last) = r.r, h(last, last - 1) = T(0);
  for (const matrix<T>& x : {h, t}) turn_columns(x, last - 1, first_row, last, r.c, r.s);
  if (!factors.keeps()) return factors.turn_columns(last - 1, r);
  factors.at(last - 1) = {{1, T(0)}, {r.c, r.s}};
  factors.keep(last - 1, last);
}

// Turns rows j and j + 1 before column `end`, and columns so that T stays triangular.
template <class T>
void qz_pair<T>::turn(index j, const rotation<T>& rows, index end) {
  turn_rows(h, j, j, end, rows);
  turn_rows(t, j, j, end, rows);
  const rotation<T> back = lartg(t(j + 1, j + 1), t(j + 1, j));
  t(j + 1, j + 1) = back.r, t(j + 1, j) = T(0);
  // What the rest of the sweep does not read can wait.
  turn_columns(h, j, factors.keeps() ? j + 1 : first_row, at_most(j + 2, last) + 1, back.c, back.s);
  if (factors.keeps()) {
    factors.at(j) = {{rows.c, rows.s}, {back.c, back.s}};
  } else {
    turn_columns(t, j, first_row, j + 1, back.c, back.s);
    factors.turn_rows(j, rows), factors.turn_columns(j, back);
  }
}

// Brings H back to Hessenberg form behind a rotation of rows `begin` and the next. The columns right of a window see
// the rotations of its rows together.
template <class T>
void qz_pair<T>::sweep_from(index begin, rotation<T> rows) {
  constexpr index window = 32;
  double c[window];
  T s[window];
  for (index top = begin, end; top < last; top = end) {
    end = at_most(last, top + window);
    for (index j = top; j < end; ++j) {
      if (j > begin) rows = push(j);
      c[j - top] = rows.c, s[j - top] = rows.s;
      turn(j, rows, end + 1);
    }
    if (end + 1 < columns)
      for (const matrix<T>& x : {h, t}) rot_rows(true, end - top + 1, columns - end - 1, c, s, x.block(top, end + 1));
  }
  if (!factors.keeps()) return;
  for (const matrix<T>& x : {t, h})
    for (index j = begin; j < last; ++j) {
      const auto& [c, s] = factors.at(j).columns;
      turn_columns(x, j, first_row, j + 1, c, s);
    }
  factors.keep(begin, last);
}

// All eigenvalues by such an iteration; those outside of the part to reduce stand on the diagonals already.
template <class Iteration, class T>
int solve_pair(bool schur, index n, index first, index end, matrix<T> h, matrix<T> t, const alpha_beta<T>& w,
               const matrix<T>& q, const matrix<T>& z) {
  const well_spaced near_h(part::full, n, n, h), near_t(part::full, n, n, t);
  Iteration pair(schur, n, first, end, near_h.block, near_t.block, w, q, z);
  pair.finish(end, n);
  if (end > first)
    if (const int info = pair.run()) return info;
  pair.finish(0, first);
  return 0;
}

}  // namespace ruv
