// B = Q S P^T for a bidiagonal matrix B, by QR sweeps with and without shift.
#include <utility>

#include "core/blas.h"
#include "lapack/auxiliary/rotations.h"
#include "lapack/auxiliary/tuning.h"
#include "lapack/svd/svd.h"

namespace ruv {

void lower_to_upper(index n, double* d, double* e, double* c, double* s) {
  for (index i = 0; i < n - 1; ++i) {
    const rotation<double> r = lartg(d[i], e[i]);
    d[i] = r.r, e[i] = r.s * d[i + 1], d[i + 1] *= r.c;
    c[i] = r.c, s[i] = r.s;
  }
}

namespace {

constexpr double tolerance = 98.70149282610821 * rounding;

// The vectors of one side of B. Rows that are as long as columns lie transposed while the iteration lasts: then they
// are columns, too.
struct vectors {
  matrix<double> a;
  index n, length;
  bool columns, transposed = false;

  vectors(index n, lines from, bool columns) : a(from.a), n(n), length(from.length), columns(columns) {}
  double* line(index i) const { return columns ? a.column(i) : &a(i, 0); }
  index step() const { return columns ? 1 : a.ld; }
  void transpose() {
    for (index j = 0; j < n; ++j)
      for (index i = 0; i < j; ++i) std::swap(a(i, j), a(j, i));
    columns = transposed = !transposed;
  }
  void rotate(index i, double c, double s) const {
    if (length > 0) rot(length, line(i), step(), line(i + 1), step(), c, s);
  }
  void exchange(index i, index j) const {
    if (length > 0) swap(length, line(i), step(), line(j), step());
  }
  // Applies rotations of neighbours, from line `first` on, to `count` lines: in turn those of each sweep.
  void rotate_all(bool forward, index first, index count, index sweeps, matrix<const double> rotations) const {
    if (length == 0) return;
    for (index k = 0; k < sweeps; ++k) {
      const double *const c = rotations.column(2 * k), *const s = rotations.column(2 * k + 1);
      if (columns)
        lasr(side::right, forward, length, count, c, s, a.block(0, first));
      else
        lasr(side::left, forward, count, length, c, s, a.block(first, 0));
    }
  }
};

struct all_vectors {
  vectors vt, u, c;
  bool none() const { return vt.length == 0 && u.length == 0 && c.length == 0; }
  index longest() const { return at_least(at_least(vt.length, u.length), c.length); }
};

// The rotations of several sweeps in one direction, which are applied together. Each sweep has a column of cosines and
// one of sines for either side of B, with identities where it reaches less far than others.
class gathered_sweeps {
  const all_vectors& all;
  const index n;
  const workspace<double> buffer;
  const index capacity;
  const matrix<double> left, right;
  index count, first, last;  // so many sweeps, over these lines

  void clear() { count = 0, first = n, last = 0; }
  void fill(index from, index to, index sweep, index end) const {
    for (; sweep < end; ++sweep)
      for (const matrix<double>& rotations : {left, right})
        for (index i = from; i < to; ++i) rotations(i, 2 * sweep) = 1, rotations(i, 2 * sweep + 1) = 0;
  }

 public:
  bool forward = true;

  // Without a buffer there is room for one sweep, in `work`.
  gathered_sweeps(index n, const all_vectors& all, double* work)
      : all(all),
        n(n),
        buffer(all.none() ? 0 : block_bdsqr(n) * (all.longest() + 4 * n + 4 * block_bdsqr(n))),
        capacity(buffer ? block_bdsqr(n) : 1),
        left{buffer ? buffer : work, n - 1},
        right(left.block(0, 2 * capacity)) {
    clear();
  }
  // Where the next sweep goes.
  matrix<double> for_left() const { return left.block(0, 2 * count); }
  matrix<double> for_right() const { return right.block(0, 2 * count); }

  void take(index from, index to) {
    fill(first, from, count, count + 1);
    fill(to, last, count, count + 1);
    fill(from, first, 0, count);
    fill(last, to, 0, count);
    first = at_most(from, first), last = at_least(to, last);
    if (++count == capacity) apply();
  }
  void apply() {
    if (count > 0) {
      const index lines = last - first + 1;
      all.vt.rotate_all(forward, first, lines, count, right.block(first, 0));
      all.u.rotate_all(forward, first, lines, count, left.block(first, 0));
      all.c.rotate_all(forward, first, lines, count, left.block(first, 0));
    }
    clear();
  }
};

// The unreduced part of B that is worked on, seen from the end where a sweep starts: 0 .. last.
struct part {
  double *d_start, *e_start;
  index step, last;

  part(bool forward, index first, index last, double* d, double* e)
      : d_start(d + (forward ? first : last)),
        e_start(e + (forward ? first : last - 1)),
        step(forward ? 1 : -1),
        last(last - first) {}
  double& d(index i) const { return d_start[i * step]; }
  double& e(index i) const { return e_start[i * step]; }
};

// Finds a negligible element and removes it. Otherwise it leaves a lower bound for the smallest singular value.
bool removed_element(part b, double& smallest) {
  if (std::fabs(b.e(b.last - 1)) <= tolerance * std::fabs(b.d(b.last))) {
    b.e(b.last - 1) = 0;
    return true;
  }
  double bound = smallest = std::fabs(b.d(0));
  for (index i = 0; i < b.last; ++i) {
    if (std::fabs(b.e(i)) <= tolerance * bound) {
      b.e(i) = 0;
      return true;
    }
    bound = std::fabs(b.d(i + 1)) * (bound / (bound + std::fabs(b.e(i))));
    if (bound < smallest) smallest = bound;
  }
  return false;
}

// One sweep. store(i, first, second) gets the two rotations of lines i and i + 1.
template <class Store>
void sweep_shifted(part b, double shift, Store store) {
  const double start = b.d(0);
  double f = start < 0 ? (1 - shift / start) * (start + shift) : (shift / start + 1) * (start - shift), g = b.e(0);
  for (index i = 0; i < b.last; ++i) {
    double &d = b.d(i), &e = b.e(i), &next = b.d(i + 1);
    const rotation<double> right = lartg(f, g);
    if (i > 0) b.e(i - 1) = right.r;
    f = right.c * d + right.s * e;
    e = right.c * e - right.s * d;
    g = right.s * next;
    next *= right.c;
    const rotation<double> left = lartg(f, g);
    d = left.r;
    f = left.c * e + left.s * next;
    next = left.c * next - left.s * e;
    if (i + 1 < b.last) {
      g = left.s * b.e(i + 1);
      b.e(i + 1) *= left.c;
    }
    store(i, right, left);
  }
  b.e(b.last - 1) = f;
}

// Without a shift no number is subtracted, and even the smallest singular values keep their digits.
template <class Store>
void sweep_unshifted(part b, Store store) {
  rotation<double> right{1, 0, 0}, left{1, 0, 0};
  for (index i = 0; i < b.last; ++i) {
    right = lartg(b.d(i) * right.c, b.e(i));
    if (i > 0) b.e(i - 1) = left.s * right.r;
    left = lartg(left.c * right.r, b.d(i + 1) * right.s);
    b.d(i) = left.r;
    store(i, right, left);
  }
  const double h = b.d(b.last) * right.c;
  b.d(b.last) = h * left.c;
  b.e(b.last - 1) = h * left.s;
}

// Makes B diagonal; false where that takes too long.
bool iterate(index n, double* d, double* e, const all_vectors& all, double* work) {
  double smallest = std::fabs(d[0]), bound = smallest;
  for (index i = 1; i < n && smallest != 0; ++i) {
    bound = std::fabs(d[i]) * (bound / (bound + std::fabs(e[i - 1])));
    if (bound < smallest) smallest = bound;
  }
  const double limit = 6.0 * n * n, least_negligible = limit * safe_minimum,
               relative = tolerance * (smallest / std::sqrt(static_cast<double>(n))),
               negligible = relative > least_negligible ? relative : least_negligible;  // a NaN does not count

  gathered_sweeps sweeps(n, all, work);
  index old_first = -1, old_last = -1;
  double steps = 0;
  for (index last = n - 1; last > 0;) {
    if (steps > limit) {
      sweeps.apply();
      return false;
    }
    index first = last;
    double largest = std::fabs(d[last]);
    for (; first > 0 && !(std::fabs(e[first - 1]) <= negligible); --first)
      for (const double x : {d[first - 1], e[first - 1]})
        if (std::fabs(x) > largest) largest = std::fabs(x);
    if (first > 0) e[first - 1] = 0;
    if (first == last) {
      --last;
      continue;
    }
    if (first == last - 1) {
      sweeps.apply();
      const triangle_svd two = lasv2(d[first], e[first], d[last]);
      d[first] = two.largest, e[first] = 0, d[last] = two.smallest;
      all.vt.rotate(first, two.right.c, two.right.s);
      all.u.rotate(first, two.left.c, two.left.s);
      all.c.rotate(first, two.left.c, two.left.s);
      last -= 2;
      continue;
    }
    if (first > old_last || last < old_first) {
      sweeps.apply();
      sweeps.forward = std::fabs(d[first]) >= std::fabs(d[last]);
    }
    const bool forward = sweeps.forward;
    const part b(forward, first, last, d, e);
    if (removed_element(b, smallest)) continue;
    old_first = first, old_last = last;

    double shift = 0;
    if (!(n * tolerance * (smallest / largest) <= rounding)) {
      const double start = std::fabs(b.d(0));
      shift = las2(b.d(b.last - 1), b.e(b.last - 1), b.d(b.last)).smallest;
      if (start > 0 && shift / start * (shift / start) < rounding) shift = 0;
    }
    steps += last - first;

    // A sweep starts with a rotation of columns where it goes forward, and of rows where it goes back.
    const matrix<double> one = forward ? sweeps.for_right() : sweeps.for_left(),
                         other = forward ? sweeps.for_left() : sweeps.for_right();
    const auto store = [&](index i, const rotation<double>& r, const rotation<double>& l) {
      const index at = forward ? first + i : last - 1 - i;
      one(at, 0) = r.c, one(at, 1) = forward ? r.s : -r.s;
      other(at, 0) = l.c, other(at, 1) = forward ? l.s : -l.s;
    };
    if (shift == 0)
      sweep_unshifted(b, store);
    else
      sweep_shifted(b, shift, store);
    if (std::fabs(b.e(b.last - 1)) <= negligible) b.e(b.last - 1) = 0;
    if (!all.none()) sweeps.take(first, last);
  }
  sweeps.apply();
  return true;
}

void order_values(index n, double* d, const all_vectors& all) {
  for (index i = 0; i < n; ++i)
    if (d[i] < 0) {
      d[i] = -d[i];
      if (all.vt.length > 0) scal(all.vt.length, -1.0, all.vt.line(i), all.vt.step());
    }
  for (index end = n - 1; end > 0; --end) {
    index least = 0;
    for (index i = 1; i <= end; ++i)
      if (d[i] <= d[least]) least = i;
    if (least == end) continue;
    std::swap(d[least], d[end]);
    for (const vectors* v : {&all.vt, &all.u, &all.c}) v->exchange(least, end);
  }
}

}  // namespace

int bdsqr(uplo half, index n, double* d, double* e, lines vt, lines u, lines c, double* work) {
  if (n == 0) return 0;
  all_vectors all{{n, vt, false}, {n, u, true}, {n, c, false}};
  if (n == 1) {
    order_values(n, d, all);
    return 0;
  }
  if (all.none() && lasq1(n, d, e, work)) return 0;
  if (half == uplo::lower) {
    lower_to_upper(n, d, e, work, work + n - 1);
    for (const vectors* v : {&all.u, &all.c}) v->rotate_all(true, 0, n, 1, {work, n - 1});
  }
  const auto turn_square_rows = [&] {
    for (vectors* v : {&all.vt, &all.c})
      if (v->length == n) v->transpose();
  };
  turn_square_rows();
  const bool finished = iterate(n, d, e, all, work);
  int left = 0;
  if (!finished)
    for (index i = 0; i < n - 1; ++i) left += e[i] != 0;
  if (left == 0) order_values(n, d, all);
  turn_square_rows();
  return left;
}

int lasdq(uplo half, bool one_more, index n, double* d, double* e, lines vt, lines u, lines c, double* work) {
  if (n == 0) return 0;
  const vectors rows(n + 1, vt, false), columns(n, u, true), more_rows(n, c, false);
  double *const cosines = work, *const sines = work + n;
  // The last rotation takes the element of the additional line into the last one of the diagonal.
  const auto turn = [&](bool with_last) {
    lower_to_upper(n, d, e, cosines, sines);
    if (!with_last) return;
    const rotation<double> r = lartg(d[n - 1], e[n - 1]);
    d[n - 1] = r.r, cosines[n - 1] = r.c, sines[n - 1] = r.s;
  };
  if (half == uplo::upper && one_more) {
    turn(true);
    e[n - 1] = 0;
    rows.rotate_all(true, 0, n + 1, 1, {work, n});
    half = uplo::lower, one_more = false;
  }
  if (half == uplo::lower) {
    turn(one_more);
    for (const vectors* v : {&columns, &more_rows}) v->rotate_all(true, 0, n + one_more, 1, {work, n});
  }
  const int info = bdsqr(uplo::upper, n, d, e, vt, u, c, work);
  for (index i = 0; i < n; ++i) {
    index least = i;
    for (index j = i + 1; j < n; ++j)
      if (d[j] < d[least]) least = j;
    if (least == i) continue;
    std::swap(d[least], d[i]);
    for (const vectors* v : {&rows, &columns, &more_rows}) v->exchange(least, i);
  }
  return info;
}

}  // namespace ruv
