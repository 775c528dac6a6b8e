// C := alpha op(A) op(B) + beta C
#include "blas/level3/dgemm_small.h"
#include "blas/level3/dgemm_tile.h"
#include "blas/panels.h"
#include "core/kernels.h"
#include "core/workspace.h"

namespace ruv::RUV_LEVEL {
namespace {

// What a level decides for a product: which shapes are worth packing, and how the rows that fill no vector are summed.
struct packing {
  index m, n, k;          // at least so large; larger still where B counts as packed
  index in_place;         // up to so many bytes a slice of B does not count as packed
  index granule;          // of the depth
  bool in_pairs = false;  // sums take the steps of the depth two by two
};
constexpr index mega = 1 << 20;
constexpr packing usual = per_level<packing>({2, 4, 4, 0, 4}, {2, 4, 4, 0, 4}, {2, 4, 4, 0, 4}, {2, 4, 4, 4 * mega, 4},
                                             {2, 4, 4, 6 * mega, 4}, {4, 4, 4, 0, 4}, {4, 4, 4, 0, 4});

// One product on packed panels.
template <packing P>
struct packed_product {
  index m, n;
  double alpha, beta;
  op_matrix<const double> a, b;
  matrix<double> c;
  bool in_place;
  double *packed_a, *packed_b;

  void pack_b(range columns, range slice) const {
    pack_block<tile_columns, tile_columns>(columns.count, slice.count, round_up(slice.count, 4),
                                           b.block(slice.first, columns.first).transposed(), packed_b,
                                           [](double x) { return x; });
  }

  void multiply(range rows, range columns, range slice, bool first) const {
    const index depth = round_up(slice.count, 4), whole = rows.count / lanes * lanes;
    pack_block<tile_rows, lanes>(rows.count, slice.count, depth, a.block(rows.first, slice.first), packed_a,
                                 [=, this](double x) { return alpha * x; });
    const double scale = first ? beta : 1;
    const matrix<double> to = c.block(rows.first, columns.first);
    for (index j = 0; j < columns.count; j += tile_columns) {
      const double* const panel = packed_b + j * depth;
      const index width = smaller(tile_columns, columns.count - j);
      index i = 0;
      for (; i + tile_rows <= whole; i += tile_rows)
        tile<tile_vectors>(depth, packed_a + i * depth, panel, scale, to.block(i, j), tile_rows, width);
      for (; i < whole; i += lanes) tile<1>(depth, packed_a + i * depth, panel, scale, to.block(i, j), lanes, width);
    }
    for (index i = whole; i < rows.count; ++i)
      left_over_row(i - whole, rows.count - whole, packed_a + whole * depth, columns, slice, scale, to.block(i, 0));
  }

  // Row r of the `count` rows that fill no vector. Their sums go through the depth in lanes.
  void left_over_row(index r, index count, const double* panel, range columns, range slice, double scale,
                     matrix<double> to) const {
    const index padded = round_up(slice.count, 4), depth = in_place ? slice.count : padded;
    const strided<const double> x(panel + r, 1, lanes);
    const auto column = [&](index j) { return packed_b + j / tile_columns * tile_columns * padded + j % tile_columns; };
    const auto lead = [&](index guide) {
      return in_place && b.row_step == 1 ? lead_of(b.at(slice.first, columns.first + guide)) : 0;
    };
    index j = 0;
    for (; j < columns.count / 4 * 4; j += 2) {
      const double* const y = column(j);
      using two = vec<double, 2>;
      const auto p = [&](index l) { return two(x[l]) * load<two>(y, l * tile_columns); };
      const auto step = [&]<class S>(S s, index l) {
        if constexpr (std::is_same_v<S, two>) {
          return s + p(l);
        } else {
          for (int w = 0; w < lanes; ++w) s[w] = s[w] + p(l + w);
          return s;
        }
      };
      const two s = lane_sum<deal<lanes, 0>>(two(0.0), depth, step, lead(j | 3));
      merge(s[0], scale, to.column(j));
      merge(s[1], scale, to.column(j + 1));
    }
    const place p = count == 1 ? place::alone : count == 2 && r == 0 ? place::first : place::second;
    for (; j < columns.count; ++j)
      merge(edge_sum(p, depth, x, strided<const double>(column(j), 1, tile_columns), lead(j)), scale, to.column(j));
  }
};

template <packing P>
void product(op transa, op transb, index m, index n, index k, double alpha, matrix<const double> a,
             matrix<const double> b, double beta, matrix<double> c) {
  const index kb = k <= 256 ? k : k < 512 ? round_up(k / 2, P.granule) : 256;
  const bool in_place = 8 * smaller(k, kb) * smaller(n, 5000) <= P.in_place;
  const index more = in_place ? 0 : 1;
  if (m >= P.m + more && n >= P.n + more && k >= P.k + more) {
    const index depth = round_up(kb, 4), size_b = round_up(smaller(n, block_columns<double>), tile_columns) * depth;
    const workspace<double> space(size_b + round_up(smaller(m, block_rows<double>), lanes) * depth, "xgemm");
    if (space) {
      const packed_product<P> product{m, n, alpha, beta, {a, transa}, {b, transb}, c, in_place, space + size_b, space};
      return for_blocks<double>(
          m, n, {k, kb}, [&](auto... block) { product.pack_b(block...); },
          [&](auto... block) { product.multiply(block...); });
    }
  }
  scale(part::full, m, n, c, beta);
  small_product(transa, transb, m, n, k, alpha, a, b, 1, c);
}

}  // namespace

void dgemm(op transa, op transb, index m, index n, index k, double alpha, matrix<const double> a,
           matrix<const double> b, double beta, matrix<double> c) {
  if (m <= 0 || n <= 0) return;
  if (alpha == 0) return scale(part::full, m, n, c, beta);
  product<usual>(transa, transb, m, n, k, alpha, a, b, beta, c);
}

}  // namespace ruv::RUV_LEVEL
