// The real product on packed panels: a tile of C is held in registers while a panel of A and one of B run by.
#pragma once

#include "blas/level3/gemm_blocks.h"

namespace ruv::RUV_LEVEL {

inline constexpr int tile_columns = 6, tile_vectors = tile_sums / tile_columns;
static_assert(tile_vectors > 0, "a tile has at least one vector of rows");
static_assert(tile_columns % 2 == 0, "rows that fill no vector read the columns of a panel in pairs");

// c := s + beta c, and c := s without reading c if beta is 0.
template <class V>
RUV_INLINE void merge(V s, double beta, double* c) {
  store(c, 0, beta == 0 ? s : s + load<V>(c, 0) * V(beta));
}

// The product of V vectors of rows of A with a panel of B. An element is one sum from +0, or two, of the even and of
// the odd steps. The vectors named by the bits of Crossed take the steps in the order 0 2 1 3, 4 6 5 7 and so on. The
// depth is a multiple of 4 and not 0. Nothing else lives in this function: the sums need every register.
template <int V, int Crossed, int Sums>
[[gnu::noinline]] void tile_product(index depth, const double* a, const double* b, double* product) {
  real_vector s[Sums * tile_columns * V];
  unrolled<Sums * tile_columns * V>([&](auto e) { s[e] = real_vector(0.0); });
  constexpr int group = Crossed ? 4 : Sums;
  static_assert(depth_granule % group == 0, "the steps of a panel fill whole groups");
  do {
    unrolled<group * tile_columns * V>([&](auto e) {
      constexpr int q = e / (tile_columns * V), j = e / V % tile_columns, v = e % V;
      constexpr int step = Crossed >> v & 1 && (q == 1 || q == 2) ? 3 - q : q;
      real_vector& sum = s[e % (Sums * tile_columns * V)];
      sum = sum + load<real_vector>(a, (step * V + v) * lanes) * spread<real_vector>(b + step * tile_columns + j);
    });
    a += group * V * lanes, b += group * tile_columns;
  } while (depth -= group);
  unrolled<tile_columns * V>(
      [&](auto e) { store(product, e * lanes, Sums == 2 ? s[e] + s[(Sums - 1) * tile_columns * V + e] : s[e]); });
}

// C := P + beta C for a tile of C.
template <int V, int Crossed = 0, int Sums = 1>
RUV_INLINE void tile(index depth, const double* a, const double* b, double beta, matrix<double> c, index rows,
                     index columns) {
  constexpr int height = V * lanes;
  alignas(32) double product[tile_columns * height];
  tile_product<V, Crossed, Sums>(depth, a, b, product);
  for (index j = 0; j < columns; ++j) {
    const double* const column = product + j * height;
    if (rows == height)
      for (int i = 0; i < height; i += lanes) merge(load<real_vector>(column, i), beta, c.column(j) + i);
    else
      for (index i = 0; i < rows; ++i) merge(column[i], beta, &c(i, j));
  }
}

// The lowest levels take the first two of every four rows in the crossed order.
inline constexpr bool has_crossed_rows = level_up_to(tier::sse2);

// Packed blocks of A, times alpha, and of B. An element of their product is made of Sums sums.
template <int Sums = 1>
struct packed_blocks {
  double alpha;
  op_matrix<const double> a, b;
  matrix<double> c;
  double *packed_a = nullptr, *packed_b = nullptr;

  static constexpr int vectors = Sums == 1 ? tile_vectors : 1, height = vectors * lanes;
  static constexpr panels of_a{height, lanes}, of_b{tile_columns, tile_columns};
  static_assert(!has_crossed_rows || 4 % height == 0, "crossed rows, the first two of four, are the first of a tile");

  // Row i of packed A, behind the whole panels, and column j of packed B.
  strided<const double> row(index i, index depth) const {
    return {packed_a + i / lanes * lanes * depth + i % lanes, 1, lanes};
  }
  strided<const double> column(index j, index depth) const {
    return {packed_b + j / tile_columns * tile_columns * depth + j % tile_columns, 1, tile_columns};
  }

  // C := A B + beta C for the packed rows and columns.
  void multiply(range rows, range columns, range slice, double beta, bool crossed = false) const {
    const index depth = panel_depth(slice.count);
    for (index j = 0; j < columns.count; j += tile_columns) {
      const matrix<double> to = c.block(rows.first, columns.first + j);
      const double* const panel = packed_b + j * depth;
      const index width = at_most(tile_columns, columns.count - j);
      index i = 0;
      for (; i + height <= rows.count; i += height)
        if (has_crossed_rows && crossed && i % 4 == 0 && i + 4 <= rows.count)
          tile<vectors, has_crossed_rows, Sums>(depth, packed_a + i * depth, panel, beta, to.block(i, 0), height,
                                                width);
        else
          tile<vectors, 0, Sums>(depth, packed_a + i * depth, panel, beta, to.block(i, 0), height, width);
      for (; i < rows.count; i += lanes)
        tile<1, 0, Sums>(depth, packed_a + i * depth, panel, beta, to.block(i, 0), at_most(lanes, rows.count - i),
                         width);
    }
  }
};

}  // namespace ruv::RUV_LEVEL
