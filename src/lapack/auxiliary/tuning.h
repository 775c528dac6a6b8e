// How wide the blocked routines cut their panels. The widths are part of the results: they decide how the sums are
// split.
#pragma once

#include "core/types.h"

namespace ruv {

// Problems that are small in both sizes are not blocked at all.
constexpr bool tiny(index n1, index n2) { return n1 <= 10 && n2 <= 10; }

// The value of the first step that reaches n.
struct step {
  index up_to;
  int value;
};
template <int Steps>
constexpr index stepped(index n, const step (&steps)[Steps]) {
  for (const step& s : steps)
    if (n <= s.up_to) return s.value;
  return steps[Steps - 1].value;
}

// The LU factorization: the largest power of two below n for the widest panels, which are cut again by their own width.
constexpr index block_getrf(index m, index n) {
  if (tiny(m, n) || n <= 8) return 1;
  if (n <= 256) return stepped(n, {{32, 8}, {128, 32}, {256, 128}});
  index width = 256;
  while (2 * width < n && width < 32768) width *= 2;
  return width;
}
constexpr index block_zgetrf(index n) {
  return stepped(
      n, {{16, 1}, {32, 16}, {64, 32}, {128, 64}, {1024, 128}, {2048, 1024}, {4096, 2048}, {8192, 4096}, {all, 8192}});
}

// Inverses of triangular matrices and from the LU factors.
constexpr index block_inverse(index n) {
  return stepped(n, {{999, 64}, {2000, 224}, {3500, 384}, {7500, 576}, {all, 672}});
}

constexpr index block_potrf(index n) {
  if (tiny(n, -1)) return 1;
  return stepped(n, {{128, 128},
                     {450, 24},
                     {700, 32},
                     {900, 56},
                     {1050, 96},
                     {1400, 128},
                     {1800, 192},
                     {2000, 256},
                     {3000, 384},
                     {all, 512}});
}
constexpr index block_lauum(index n) { return tiny(n, -1) ? 1 : stepped(n, {{128, 32}, {4500, 64}, {all, 128}}); }

// Packed matrices are unpacked in blocks; without work space they are worked on in place, with widths of their own.
constexpr index block_pptrf(index n) { return at_most(n, n <= 3000 ? 64 : at_least(16, ceiling(n, ceiling(n, 200)))); }
constexpr index block_pptrf_in_place(index n) { return at_most(n, 128); }
constexpr index block_pptrs(index n, index nrhs, bool in_place) {
  return at_most(n, at_least(16, ceiling(nrhs, ceiling(nrhs, in_place ? 48 : 200))));
}
constexpr index block_tptrs(index n) { return at_most(n, 256); }
// Up to this order a packed system is solved column by column.
constexpr index crossover_packed_solve(index n, index nrhs) {
  return tiny(n, nrhs) ? 32 : nrhs < 6 ? 50000 : nrhs < 12 ? 500 : 50;
}

constexpr index block_gbtrf(index m, index n, index ku) { return tiny(m, n) || ku <= 64 ? 1 : 32; }
constexpr index block_gbtrs(index n, index band, index nrhs) {
  if (tiny(n, band)) return 1;
  const bool worthwhile = (band >= 12 && nrhs >= 8) || (n * band > 131072 && nrhs > 2 && nrhs < 8);
  const index cap = at_most(128, nrhs) * n > 768000 ? 64 : 128;
  return !worthwhile ? 1 : band < cap ? band / 4 * 4 : cap;
}

}  // namespace ruv
