// C := alpha op(A) op(B) + beta C
#include "blas/level3/dgemm_small.h"
#include "blas/level3/dgemm_tile.h"
#include "core/kernels.h"
#include "core/workspace.h"

namespace ruv::RUV_LEVEL {
namespace {

struct arguments {
  op transa, transb;
  index m, n, k;
  double alpha;
  matrix<const double> a, b;
  double beta;
  matrix<double> c;
};

void multiply_unpacked(const arguments& g) {
  small_product(g.transa, g.transb, g.m, g.n, g.k, g.alpha, g.a, g.b, g.beta, g.c);
}

// Packs blocks into work space and lets `multiply` have them. False if there is none; that has been reported.
template <int Sums = 1, class Multiply>
bool multiply_packed(const arguments& g, index m, index n, slicing slices, const char* tag, Multiply multiply) {
  const index depth = round_up(smaller(slices.size, g.k), 4);
  const index size_a = round_up(smaller(m, block_rows<double>), lanes) * depth;
  const workspace<double> space(size_a + round_up(smaller(n, block_columns<double>), tile_columns) * depth, tag);
  if (!space) return false;
  const packed_blocks<Sums> packed{g.alpha, {g.a, g.transa}, {g.b, g.transb}, g.c, space, space + size_a};
  for (const range columns : blocks(n, block_columns<double>))
    for (index s = 0; s < slices.count(); ++s) {
      packed.pack_b(columns, slices[s]);
      for (const range rows : blocks(m, block_rows<double>)) {
        packed.pack_a(rows, slices[s]);
        multiply(packed, rows, columns, slices[s], s == 0);
      }
    }
  return true;
}

// From ssse3 on the rows that fill a vector are plain sums; the others go through the depth in lanes. What a level
// decides is which shapes are worth packing, and how these last rows are summed.
struct packing {
  index m, n, k;          // the smallest shape; where B counts as packed it takes one more of each
  index in_place;         // up to so many bytes a slice of B does not count as packed
  index granule;          // of the depth
  bool in_pairs = false;  // sums take the depth two steps at a time
};
constexpr index mega = 1 << 20;
constexpr packing usual =
    per_level<packing>({}, {}, {}, {2, 4, 4, 4 * mega, 4}, {2, 4, 4, 6 * mega, 4}, {4, 4, 4, 0, 4}, {4, 4, 4, 0, 4});
constexpr packing without_sse41{2, 8, 2, 4 * mega, 2, true};

// One of the rows that fill no vector, times the packed columns.
struct last_row {
  strided<const double> x;
  index depth;
  bool in_place;

  // Two columns at a time.
  template <class Y>
  RUV_INLINE vec<double, 2> two_columns(Y y, index lead) const {
    using two = vec<double, 2>;
    const auto p = [&](index l) { return two(x[l]) * load<two>(y, l * tile_columns); };
    const auto step = [&]<class S>(S s, index l) {
      if constexpr (std::is_same_v<S, two>)
        s = s + p(l);
      else
        for (int w = 0; w < lanes; ++w) s[w] = s[w] + p(l + w);
      return s;
    };
    return lane_sum<deal<lanes, 0>>(two(0.0), depth, step, lead);
  }

  // The depth two steps at a time. In all but the last column of an odd number both products are added one by one.
  double in_pairs(strided<const double> y, bool last) const {
    const auto p = [&]<class V>(V, index q, int t) {
      return load<V>(strided<const double>(&x[t], 1, 2 * x.inc), q) *
             load<V>(strided<const double>(&y[t], 1, 2 * y.inc), q);
    };
    const auto one_by_one = [&](auto s, index q) { return s + p(s, q, 0) + p(s, q, 1); };
    const auto summed = [&](auto s, index q) { return s + (p(s, q, 0) + p(s, q, 1)); };
    double s = !last      ? lane_sum<deal<2, 0>>(0.0, depth / 2, one_by_one)
               : in_place ? lane_sum<deal<2, 0, 1, 0, 1>>(0.0, depth / 2, summed)
                          : lane_sum<deal<2, 0, 1, 2, 3>>(0.0, depth / 2, summed);
    if (depth % 2 != 0) s = s + x[depth - 1] * y[depth - 1];
    return s;
  }
};

template <packing P>
void multiply_by_lanes(arguments g) {
  const index kb = g.k <= 256 ? g.k : g.k < 512 ? round_up(g.k / 2, P.granule) : 256;
  const bool in_place = 8 * smaller(g.k, kb) * smaller(g.n, 5000) <= P.in_place;
  const index more = in_place ? 0 : 1;

  const auto multiply = [&](const auto& packed, range rows, range columns, range slice, bool first) {
    const double beta = first ? g.beta : 1;
    const range whole{rows.first, rows.count / lanes * lanes};
    packed.multiply(whole, columns, slice, beta);

    const index padded = packed.depth_of(slice), left = rows.count - whole.count;
    for (index r = 0; r < left; ++r) {
      const last_row row{{packed.packed_a + whole.count * padded + r, 1, lanes},
                         in_place ? slice.count : round_up(slice.count, P.granule),
                         in_place};
      const matrix<double> to = g.c.block(whole.end() + r, columns.first);
      const auto y = [&](index j) { return strided<const double>(packed.column(j, padded), 1, tile_columns); };
      if constexpr (P.in_pairs) {
        for (index j = 0; j < columns.count; ++j)
          merge(row.in_pairs(y(j), j == columns.count / 2 * 2), beta, to.column(j));
        continue;
      }
      const auto lead = [&](index j) {
        return in_place && g.transb == op::none ? lead_of(&g.b(slice.first, columns.first + j)) : 0;
      };
      index j = 0;
      for (; j < columns.count / 4 * 4; j += 2) {
        const vec<double, 2> s = row.two_columns(packed.column(j, padded), lead(j | 3));
        merge(s[0], beta, to.column(j));
        merge(s[1], beta, to.column(j + 1));
      }
      const place p = left == 1 ? place::alone : left == 2 && r == 0 ? place::first : place::second;
      for (; j < columns.count; ++j) merge(edge_sum(p, row.depth, row.x, y(j), lead(j)), beta, to.column(j));
    }
  };
  if (g.m >= P.m + more && g.n >= P.n + more && g.k >= P.k + more && multiply_packed < P.in_pairs
          ? 2
          : 1 > (g, g.m, g.n, {g.k, kb}, "xgemm", multiply))
    return;
  scale(part::full, g.m, g.n, g.c, g.beta);
  g.beta = 1;
  multiply_unpacked(g);
}

// Below ssse3 the last columns, and at sse3 the last row, that fill no tile are products of their own. Whether B counts
// as packed decides on the order of some sums.
struct tiling {
  index depth = 1, columns = 1, rows = 1;
};
constexpr tiling tiled = per_level<tiling>({104, 2, 1}, {104, 2, 1}, {128, 4, 2}, {}, {}, {}, {});

bool reads_b_in_place(op transb, index m, index n, index k) {
  if constexpr (!has_crossed_rows) return false;
  if (transb == op::none) return n <= 100 ? m <= 600 : n < 600 ? m <= k + 100 : n > 600 && m < k - 100 && m <= 600;
  return (m <= k && m < 300 && n >= 80) || (n <= 100 && m < 250 && k > 100);
}

void multiply_by_tiles(const arguments& g) {
  if (g.m < 4 || g.n < 8 || g.k < 8) return multiply_unpacked(g);
  const bool in_place = reads_b_in_place(g.transb, g.m, g.n, g.k);
  const slicing slices{g.k, tiled.depth, true};
  const index m = g.m - g.m % tiled.rows, n = g.n - g.n % tiled.columns;
  const auto multiply = [&](const auto& packed, range rows, range columns, range slice, bool first) {
    const bool crossed = !first || ((slice.count + 1) % 4 <= 1 && (in_place || g.beta == 1));
    packed.multiply(rows, columns, slice, first ? g.beta : 1, crossed);
  };
  if (!multiply_packed(g, m, n, slices, "xdgemm", multiply)) return multiply_unpacked(g);

  const op_matrix<const double> a(g.a, g.transa), b(g.b, g.transb);
  const auto add_column = [&](index j, range rows, range slice, double beta) {
    const bool plain = g.transa == op::none;
    gemv(g.transa, plain ? rows.count : slice.count, plain ? slice.count : rows.count, g.alpha,
         {a.at(rows.first, slice.first), g.a.ld}, b.at(slice.first, j), b.row_step, beta, &g.c(rows.first, j), 1);
  };
  for (index j = n; j < g.n; ++j)
    if (!in_place)
      add_column(j, {0, g.m}, {0, g.k}, g.beta);
    else
      for (index s = 0; s < slices.count(); ++s)
        for (const range rows : blocks(g.m, 260)) add_column(j, rows, slices[s], s == 0 ? g.beta : 1);
  if (m < g.m)
    for (index s = 0; s < slices.count(); ++s)
      small_product(g.transa, g.transb, 1, n, slices[s].count, g.alpha, {a.at(m, slices[s].first), g.a.ld},
                    {b.at(slices[s].first, 0), g.b.ld}, s == 0 ? g.beta : 1, g.c.block(m, 0));
}

}  // namespace

void dgemm(op transa, op transb, index m, index n, index k, double alpha, matrix<const double> a,
           matrix<const double> b, double beta, matrix<double> c) {
  if (m <= 0 || n <= 0) return;
  if (alpha == 0) return scale(part::full, m, n, c, beta);
  const arguments g{transa, transb, m, n, k, alpha, a, b, beta, c};
  if constexpr (!upper_levels) return multiply_by_tiles(g);
  if constexpr (per_level(false, false, false, true, false, false, false))
    if (!svc_sse41_allowed()) return multiply_by_lanes<without_sse41>(g);
  multiply_by_lanes<usual>(g);
}

}  // namespace ruv::RUV_LEVEL
