// Complex products with few rows, whose sums go in slices as they do in tiles. A is packed; B is read where it lies.
#pragma once

#include "blas/few_rows.h"
#include "blas/level3/zgemm_tile.h"

namespace ruv::RUV_LEVEL {

// Local functions are inlined more readily: with the packing inlined small products take a twentieth less time.
namespace {

// s + a b. Where the level fuses it adds whole products, elsewhere the terms with re(a), then those with im(a).
template <int W>
RUV_INLINE vec<cplx, W> with_product(vec<cplx, W> s, vec<cplx, W> a, vec<cplx, W> b) {
  if constexpr (fused) return s + cmul(a, b);
  s = s.v + of_parts<0, 0>(a).v * b.v;
  return s.v + of_parts<1, 1>(a).v * times_i(b).v;
}

// from[0] and, if V has two lanes, from[step]. Lanes beyond the remaining terms are zeros.
template <class V>
RUV_INLINE V next_terms(const cplx* from, index step, index remaining) {
  if constexpr (lanes_of<V> == 1)
    return load<V>(from, 0);
  else
    return remaining >= 2 ? beside(from, step) : V::first(remaining == 1 ? *from : cplx(0));
}

// The last row of an odd number takes a slice: x times `Columns` columns of B, of which only the first `columns` exist.
// Two vectors take the terms in turn, and are joined at the end. Five terms become
//   ((t0 + t2) + (t1 + t3)) + t4   where a vector holds one number
//   ((t0 + t4) + t2) + (t1 + t3)   in the order two_sums, where it holds two, and zeros follow the last term
template <part_order Parts, int Columns>
RUV_INLINE void multiply_row(index depth, strided<const cplx> x, const op_matrix<const cplx>& b, bool from_zero,
                             matrix<cplx> c, index columns = Columns) {
  constexpr int W = per_vector<cplx>;
  index column[Columns];  // where each starts in B; missing ones repeat the last
  for (int j = 0; j < Columns; ++j) column[j] = at_most(j, columns - 1) * b.column_step;
  const auto add = [&](auto s, index l, index remaining) __attribute__((always_inline)) {
    using V = std::remove_reference_t<decltype(s[0])>;
    const V x_l = next_terms<V>(&x[l], x.inc, remaining);
    unrolled<Columns>([&](auto j) {
      const V y_l = next_terms<V>(b.at(l, 0) + column[j], b.row_step, remaining);
      s[j] = with_product(s[j], x_l, b.conjugated ? conj(y_l) : y_l);
    });
    return s;
  };
  partial_sums<many<cplx, Columns>, W, 2> partial({});
  index l = partial.template add<0, 1>(
      0, depth, [&](auto s, index l) __attribute__((always_inline)) { return add(s, l, W); });
  if (Parts == part_order::two_sums && l < depth) {
    partial.template add<0, 1>(l, l + 2 * W, [&](auto s, index l) { return add(s, l, depth - l); });
    l = depth;
  }
  const many<cplx, Columns> total = partial.total();
  many<one_number<cplx>, Columns> s;
  for (int j = 0; j < Columns; ++j) s[j] = total[j];
  if (l < depth) s = add(s, l, 1);
  for (int j = 0; j < Columns && j < columns; ++j) c(0, j) = from_zero ? s[j][0] : s[j][0] + c(0, j);
}

// Some elements of C take `depth` terms in the order that they have in a tile. compute_columns() passes read(), which
// gives the elements, and p(l), which gives the factors of their terms l.
template <part_order Parts>
struct sum_as_in_tile {
  index depth;
  bool conjugated, from_zero;

  template <class Read, class Term>
  RUV_INLINE auto operator()(Read read, Term p) const {
    using S = decltype(read());
    constexpr int elements = sizeof(S) / sizeof(S{}[0]);
    const auto each_product = [ =, this ](auto add) __attribute__((always_inline)) {
      for (index l = 0; l < depth; ++l) {
        const term<S, S> factors = p(l);
        unrolled<elements>([&](auto e) { add(e, factors.a[e], conjugated ? conj(factors.t[e]) : factors.t[e]); });
      }
    };
    S s{};
    if constexpr (Parts == part_order::two_sums) {
      S cross{};
      each_product([&](int e, auto x, auto y) {
        s[e] = s[e].v + x.v * of_parts<0, 0>(y).v;
        cross[e] = cross[e].v + x.v * of_parts<1, 1>(y).v;
      });
      for (int e = 0; e < elements; ++e) s[e] = s[e] + times_i(cross[e]);
    } else {
      each_product([&](int e, auto x, auto y) { s[e] = with_product(s[e], x, y); });
    }
    return from_zero ? s : s + read();
  }
};

// `Rows` rows of C, from `first` on, take a slice of the depth. x has `Rows` factors for each term, packed.
template <part_order Parts, int Rows>
[[gnu::noinline]] void multiply_rows(const gemm_arguments<cplx>& g, const cplx* x, const far_op_matrix<const cplx>& b,
                                     index first, range columns, range slice) {
  const index depth = slice.count, end = g.lower_half ? at_most(columns.end(), first + Rows) : columns.end();
  const bool from_zero = slice.first == 0 && g.beta == cplx(0), conjugated = g.transb == op::conj_trans;
  if constexpr (Rows == 1) {
    index j = columns.first;
    const auto multiply_columns = [&](auto count) __attribute__((always_inline)) {
      for (; end - j >= count; j += count)
        multiply_row<Parts, count>(depth, {x + slice.first, depth, 1}, b.block(slice.first, j), from_zero,
                                   g.c.block(first, j));
    };
    multiply_columns(std::integral_constant<int, 4>());
    multiply_columns(std::integral_constant<int, 1>());
  } else {
    const sum_as_in_tile<Parts> sum{depth, conjugated, from_zero};
    compute_columns<Rows, 4 / few_rows<cplx, Rows>::vectors, 1>(
        matrix<const cplx>{x + slice.first * Rows, Rows}, far_op_matrix<const cplx>{b.block(slice.first, 0), b.far},
        g.c.block(first, 0), columns.first, end, sum);
  }
}

// C := alpha op(A) op(B) + beta C, where beta is 0 or 1, in slices of `slice_size` terms. False if the work space for
// the packed rows is refused.
template <part_order Parts>
bool multiply_few_rows(const gemm_arguments<cplx>& g, index slice_size) {
  quick_workspace<cplx, packed_on_stack<cplx>> space(g.m * g.k, "xgemm");
  if (!space) return false;
  const auto each_group = [&](auto f) __attribute__((always_inline)) {
    index i = 0;
    for (; g.m - i >= lanes; i += lanes) f(std::integral_constant<int, lanes>(), i);
    if (lanes > 2 && g.m - i >= 2) {
      f(std::integral_constant<int, 2>(), i);
      i += 2;
    }
    if (i < g.m) f(std::integral_constant<int, 1>(), i);
  };
  constexpr free_limit columns_in_cache = 64;  // columns of B that all rows read before the next ones
  cplx* const packed = space;
  each_group([&](auto rows, index i) {
    pack_panel<rows>(rows, g.k, g.k, op_matrix<const cplx>(g.a, g.transa).block(i, 0), packed + i * g.k,
                     [alpha = g.alpha](auto x) { return cmul<real_part::subtract>(x, decltype(x)(alpha)); });
  });
  const far_op_matrix<const cplx> b{{g.b, g.transb}, comes_from_memory<cplx>(g.n * g.k)};
  for (const range columns : blocks(g.n, columns_in_cache))
    for (const range slice : blocks(g.k, slice_size))
      each_group([&](auto rows, index i) { multiply_rows<Parts, rows>(g, packed + i * g.k, b, i, columns, slice); });
  return true;
}

}  // namespace
}  // namespace ruv::RUV_LEVEL
