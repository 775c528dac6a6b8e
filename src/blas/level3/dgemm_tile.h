// The real product on packed panels: a tile of C is held in registers while a panel of A and one of B run by.
#pragma once

#include "blas/panels.h"
#include "core/vec.h"

namespace ruv::RUV_LEVEL {

using real_row = vec<double, lanes>;

// 64-bit programs have registers for twelve sums, others for six.
inline constexpr int tile_vectors = sizeof(void*) == 8 ? 2 : 1;
inline constexpr int tile_rows = tile_vectors * lanes, tile_columns = 6;

// c := s + beta c, and c := s without reading c if beta is 0.
template <class V>
RUV_INLINE void merge(V s, double beta, double* c) {
  store(c, 0, beta == 0 ? s : s + load<V>(c, 0) * V(beta));
}

// C := P + beta C for a tile of C, P being the product of V vectors of rows of A with a panel of B. An element is one
// sum from +0, or two, of the even and of the odd steps. The vectors named by the bits of Crossed take the steps in the
// order 0 2 1 3, 4 6 5 7 and so on. The depth is a multiple of 4 and not 0: knowing that, compilers keep the sums in
// registers, and they have them all for the loop in a function of its own.
template <int V, int Crossed = 0, int Sums = 1>
[[gnu::noinline]] void tile(index depth, const double* a, const double* b, double beta, matrix<double> c, index rows,
                            index columns) {
  real_row s[Sums][tile_columns][V];
  for (auto& part : s)
    for (auto& column : part)
      for (auto& x : column) x = real_row(0.0);
  constexpr int group = Crossed ? 4 : Sums;
  do {
    for (int q = 0; q < group; ++q) {
      const auto step = [q](int v) { return Crossed >> v & 1 && (q == 1 || q == 2) ? 3 - q : q; };
      for (int j = 0; j < tile_columns; ++j)
        for (int v = 0; v < V; ++v)
          s[q % Sums][j][v] = s[q % Sums][j][v] + load<real_row>(a, (step(v) * V + v) * lanes) *
                                                      spread<real_row>(b + step(v) * tile_columns + j);
    }
    a += group * V * lanes, b += group * tile_columns;
  } while (depth -= group);
  if constexpr (Sums == 2)
    for (int j = 0; j < tile_columns; ++j)
      for (int v = 0; v < V; ++v) s[0][j][v] = s[0][j][v] + s[1][j][v];

  if (rows == V * lanes && columns == tile_columns) {
    for (int j = 0; j < tile_columns; ++j)
      for (int v = 0; v < V; ++v) merge(s[0][j][v], beta, c.column(j) + v * lanes);
  } else {
    double part[tile_columns][V * lanes];
    for (int j = 0; j < tile_columns; ++j)
      for (int v = 0; v < V; ++v) store(part[j] + v * lanes, 0, s[0][j][v]);
    for (index j = 0; j < columns; ++j)
      for (index i = 0; i < rows; ++i) merge(part[j][i], beta, &c(i, j));
  }
}

// The lowest levels take the first two of every four rows in the crossed order.
inline constexpr bool has_crossed_rows = per_level(true, true, false, false, false, false, false);

// Adds blocks of alpha op(A) op(B) to C. An element is made of Sums sums.
template <int Sums = 1>
struct packed_blocks {
  double alpha;
  op_matrix<const double> a, b;
  matrix<double> c;
  double *packed_a, *packed_b;

  static constexpr int vectors = Sums == 1 ? tile_vectors : 1, height = vectors * lanes;
  static constexpr index depth_of(range slice) { return round_up(slice.count, 4); }

  void pack_b(range columns, range slice) const {
    pack_block<tile_columns, tile_columns>(columns.count, slice.count, depth_of(slice),
                                           b.block(slice.first, columns.first).transposed(), packed_b,
                                           [](double x) { return x; });
  }
  void pack_a(range rows, range slice) const {
    pack_block<height, lanes>(rows.count, slice.count, depth_of(slice), a.block(rows.first, slice.first), packed_a,
                              [factor = alpha](double x) { return factor * x; });
  }
  // Column j of packed B; its elements are tile_columns apart.
  RUV_INLINE const double* column(index j, index depth) const {
    return packed_b + j / tile_columns * tile_columns * depth + j % tile_columns;
  }

  // C := A B + beta C for the packed rows and columns.
  void multiply(range rows, range columns, range slice, double beta, bool crossed = false) const {
    const index depth = depth_of(slice);
    for (index j = 0; j < columns.count; j += tile_columns) {
      const matrix<double> to = c.block(rows.first, columns.first + j);
      const double* const panel = column(j, depth);
      const index width = smaller(tile_columns, columns.count - j);
      index i = 0;
      for (; i + height <= rows.count; i += height)
        if (has_crossed_rows && crossed && i % 4 == 0 && i + 4 <= rows.count)
          tile<vectors, has_crossed_rows, Sums>(depth, packed_a + i * depth, panel, beta, to.block(i, 0), height,
                                                width);
        else
          tile<vectors, 0, Sums>(depth, packed_a + i * depth, panel, beta, to.block(i, 0), height, width);
      for (; i < rows.count; i += lanes)
        tile<1, 0, Sums>(depth, packed_a + i * depth, panel, beta, to.block(i, 0), smaller(lanes, rows.count - i),
                         width);
    }
  }
};

}  // namespace ruv::RUV_LEVEL
