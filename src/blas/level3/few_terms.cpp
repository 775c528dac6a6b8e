// Rank updates with few terms: see few_terms.h. An element c takes the terms of a product in the orders that gemm has
// for so few, which are frozen. Term t0 is x0 y0, a left factor times a right one. Alpha is either in the right
// factors, and c takes p0 = x0 (alpha y0) and so on, or it multiplies the sum s = (t0 + t1) + ..:
//
//   taken_in_turn    beside diagonal blocks, A as it is     ((c + p0) + p1) + ..
//   summed           beside diagonal blocks, A transposed   c + alpha s
//   product_first    in diagonal blocks, A as it is         c + ((p0 + p1) + ..)
//                    in diagonal blocks, A transposed       c + (0 + alpha s), up to sse3 c + alpha s
//   as_in_dsyrk      in those of dsyrk, from ssse3 on       c + alpha s, in one madd
//
// The forms with alpha s differ only in infinities, in signs of zeros, and in whether alpha s is rounded first.
//
// Four complex terms make s = (t0 + t2) + (t1 + t3).
//
// The factors of c(i, j) are from the rows i and j of op(A) and op(B); in syrk B is A:
//
//                                            left factors   right factors
//   first product                            row i of A     row j of B
//   second product, beside diagonal blocks   row i of B     row j of A
//   mirrored product, in diagonal blocks     row j of A     row i of B
//
// In a diagonal block gemm forms the first product only, and the second one is its mirror image: c(i, j) takes element
// (j, i). Of the single product of syrk it forms the lower half, so that an upper C takes the mirror image, too.
#include "blas/level3/few_terms.h"

#include <cassert>

#include "blas/level3/syrk_block.h"
#include "core/partial_sums.h"
#include "core/sweep.h"
#include "core/terms.h"

namespace ruv::RUV_LEVEL {
namespace {

template <class V>
RUV_INLINE V with_alpha(V x, element_of<V> alpha) {
  return product(column_term(x, V(alpha)));
}

// What an element of C takes from one product, or a vector of elements from the same column.
template <class V, int Terms>
struct product_factors {
  many<V, Terms> left, right;
  element_of<V> alpha;
  V signs;  // where they are -0 a finished product changes its own
};

// s + t0 + t1 + .. as in updates: real terms are fused with the sum, and in complex ones the left factor leads.
template <class V, int Terms>
RUV_INLINE V add_in_turn(V s, const product_factors<V, Terms>& p) {
  for (int l = 0; l < Terms; ++l) s = chain(s, column_term(p.left[l], p.right[l]));
  return s;
}
// t0 + t1 + .. as in dot products: terms are rounded first, and in complex ones the right factor leads.
template <class V, int Terms>
RUV_INLINE V sum_of_terms(const product_factors<V, Terms>& p) {
  const auto add = [&](V s, int l) {
    return fused ? s + mul(p.right[l], p.left[l]) : chain(s, column_term(p.left[l], p.right[l]));
  };
  V s(element_of<V>(0));
  if constexpr (Terms == 4) return add(add(s, 0), 2) + add(add(s, 1), 3);
  for (int l = 0; l < Terms; ++l) s = add(s, l);
  return s;
}

// The orders of the table above: add() has C take a product, and mirrored[p] tells whether product p is mirrored.
struct taken_in_turn {
  static constexpr bool mirrored[] = {false, false};
  template <class V, int Terms>
  RUV_INLINE static V add(V c, const product_factors<V, Terms>& p) {
    return add_in_turn(c, p);
  }
};
struct summed {
  static constexpr bool mirrored[] = {false, false};
  template <class V, int Terms>
  RUV_INLINE static V add(V c, const product_factors<V, Terms>& p) {
    // gemm multiplies a complex c by beta even if that is 1, which shows with infinities and signs of zeros.
    if constexpr (is_complex<element_of<V>>) c = scaled_sum(c, cplx(1));
    return c + with_alpha(sum_of_terms(p), p.alpha);
  }
};
template <bool Plain, bool Mirrored>
struct product_first {
  static constexpr bool mirrored[] = {Mirrored, true};
  template <class V, int Terms>
  RUV_INLINE static V element(const product_factors<V, Terms>& p) {
    const V zero(element_of<V>(0));
    if constexpr (Plain) return add_in_turn(zero, p);
    const V sum = with_alpha(sum_of_terms(p), p.alpha);
    return upper_levels ? zero + sum : sum;  // 0 + makes +0 of -0
  }
  template <class V, int Terms>
  RUV_INLINE static V add(V c, const product_factors<V, Terms>& p) {
    if constexpr (is_complex<element_of<V>>) return c + with_signs(element(p), p.signs);
    return c + element(p);
  }
};
template <bool Fused>
struct as_in_dsyrk {
  static constexpr bool mirrored[] = {false};  // real products are the same either way
  template <class V, int Terms>
  RUV_INLINE static V add(V c, const product_factors<V, Terms>& p) {
    return madd(V(p.alpha), Fused ? add_in_turn(V(0.0), p) : sum_of_terms(p), c);
  }
};

// Element (i, j) of C takes the terms row_factors(i, l) column_factors(j, l). Those of the row are the left factors,
// but in a mirrored product the right ones.
template <class T>
struct terms_of_product {
  matrix<const T> row_factors;
  op_matrix<const T> column_factors;
  T alpha;
};

// The elements of C that take these terms: a rectangle beside a diagonal block, or the triangle of C in one.
template <class T>
struct part_of_c {
  part elements;
  index rows, columns;
  matrix<T> c;
  const T* zeros;           // a column to read instead of C where C counts as zero, or null
  bool hermitian = false;   // C takes the conjugate of the second product
  bool fuses_rows = false;  // with a transposed A dsyrk fuses the products of some rows: see fused_rows()
};

// One column of C, and the factors of all terms that it takes.
template <int Terms, int Products, class T>
struct column_of_c {
  using all_lanes = vec<T, per_vector<T>>;
  const T* from;  // this column, or zeros
  T* to;
  index ld;
  const T* of_rows[Products][Terms];           // element i belongs to row i
  many<all_lanes, Terms> of_column[Products];  // the same for all rows
  T alpha[Products];
  T second_signs;  // those of the second product; the first one keeps its signs

  template <class Order>
  RUV_INLINE void set_column_factors(const terms_of_product<T>* products, index j) {
    for (int p = 0; p < Products; ++p)
      for (int l = 0; l < Terms; ++l) {
        const op_matrix<const T>& factors = products[p].column_factors;
        all_lanes x = spread<all_lanes>(factors.at(j, l));
        if (factors.conjugated) x = conj(x);
        // Only here is alpha still missing in the factors. In diagonal blocks copy_with_alpha() has put it into the
        // right ones if A is plain; all other orders multiply the sum.
        if constexpr (std::is_same_v<Order, taken_in_turn>) x = with_alpha(x, alpha[p]);
        of_column[p][l] = x;
      }
  }

  // What element i takes from product p, or a vector of elements from i on.
  template <class Order, class V>
  RUV_INLINE product_factors<V, Terms> factors(int p, index i) const {
    many<V, Terms> row, column;
    for (int l = 0; l < Terms; ++l) {
      row[l] = load<V>(of_rows[p][l], i);
      if constexpr (std::is_same_v<V, all_lanes>)
        column[l] = of_column[p][l];
      else
        column[l] = V(of_column[p][l][0]);
    }
    const V signs(p == 1 ? second_signs : T(0));
    // Which factor is the left one shows only in complex products that are fused.
    if (fused && is_complex<T> && Order::mirrored[p]) return {column, row, alpha[p], signs};
    return {row, column, alpha[p], signs};
  }
  template <class Order>
  RUV_INLINE void take_rows(range rows) const {
    constexpr int vectors = is_complex<T> && Terms * Products > 1 ? 1 : 4 / lanes;  // at a time
    sweep<T, vectors>(rows, [&]<class W>(W, index i) {
      using V = one_number<W>;
      if constexpr (is_complex<T>) __builtin_prefetch(to + 8 * ld + i);  // short columns of a C from memory
      V c = load<V>(from, i);
      for (int p = 0; p < Products; ++p) c = Order::add(c, factors<Order, V>(p, i));
      store(to, i, c);
    });
  }
  // The diagonal of a Hermitian C takes a product and its conjugate at once.
  template <class Order>
  RUV_INLINE void take_twice_the_real_part(index j) const {
    const T x(Order::element(factors<Order, one_number<T>>(0, j))[0]);
    to[j] = from[j] + T(x.re + x.re);
  }
};

// These elements of C take the terms of one product, or of two.
template <int Terms, int Products, class Order, class T>
void take_terms(const terms_of_product<T>* products, const part_of_c<T>& given) {
  const part_of_c<T> to = given;  // a local copy, which no store to C can change
  column_of_c<Terms, Products, T> column;
  column.to = to.c.data;
  column.ld = to.c.ld;
  column.second_signs = to.hermitian ? conj(T(0)) : T(0);
  for (int p = 0; p < Products; ++p) {
    column.alpha[p] = products[p].alpha;
    for (int l = 0; l < Terms; ++l) column.of_rows[p][l] = products[p].row_factors.column(l);
  }
  const bool lower = to.elements == part::lower, upper = to.elements == part::upper;
  index first = 0, end = upper ? 1 : to.rows;  // rows of the first column: in a triangle one of the two moves on
  for (index j = 0; j < to.columns; ++j, first += lower, end += upper) {
    column.from = to.zeros ? to.zeros : column.to;
    column.template set_column_factors<Order>(products, j);
    range rows{first, end - first};
    if constexpr (is_complex<T> && Products == 2 && Order::mirrored[1])
      if (to.hermitian) {
        column.template take_twice_the_real_part<Order>(j);
        rows.cut(1, lower);
      }
    if constexpr (std::is_same_v<Order, as_in_dsyrk<false>>) {
      const range fusing = to.fuses_rows ? fused_rows(upper ? uplo::upper : uplo::lower, j, to.columns) : range{end, 0};
      column.template take_rows<Order>({first, fusing.first - first});
      column.template take_rows<as_in_dsyrk<true>>(fusing);
      column.template take_rows<Order>({fusing.end(), end - fusing.end()});
    } else {
      column.template take_rows<Order>(rows);
    }
    column.to += column.ld;
  }
}

// Whether C takes the sums of syrk_block.h in diagonal blocks: dsyrk has these from ssse3 on.
template <int Products, class T>
inline constexpr bool own_sums = Products == 1 && !is_complex<T> && upper_levels;

// The take_terms() for so many terms.
template <int Products, bool Plain, class Order, class T>
auto loop_for(index terms) {
  void (*found)(const terms_of_product<T>*, const part_of_c<T>&) = nullptr;
  with_constant<most_terms<T, Plain, Products>>(terms,
                                                [&](auto count) { found = take_terms<count, Products, Order, T>; });
  return found;
}
// .. in a diagonal block, where a single product may be mirrored.
template <int Products, bool Plain, class T>
auto loop_inside(index terms, bool mirrored) {
  constexpr bool own = own_sums<Products, T>;
  // These sums have the same bits as those beside the blocks of a transposed A, and use their loop.
  if constexpr (!is_complex<T> && !fused && (own || (!Plain && !upper_levels)))
    return loop_for<Products, Plain, summed, T>(terms);
  else if constexpr (own)
    return loop_for<Products, Plain, as_in_dsyrk<false>, T>(terms);
  else if (fused && is_complex<T> && mirrored)
    return loop_for<Products, Plain, product_first<Plain, true>, T>(terms);
  else
    return loop_for<Products, Plain, product_first<Plain, false>, T>(terms);
}

// C is updated in strips of so many rows, and no diagonal block is larger: 128 where factors of these rows are copied,
// and 512 in dsyrk from ssse3 on with a plain A, which reads all of them in place.
constexpr index most_rows = 128, most_uncopied_rows = 512;

// An update of C, strip by strip: some rows of all columns, so that the factors copied for these rows serve a whole
// strip. It goes by the columns of one diagonal block after the other.
template <int Products, class T>
struct strip_update {
  using copied_rows = T[most_rows];  // the factors of one term

  const rank_update<T>& update;
  T alpha;
  matrix<const T> a, b;
  matrix<T> c;
  const T* zeros;  // as in part_of_c
  // For a Hermitian C the right factors are conjugated if A is plain, as in A B^H, and otherwise the left ones, as in
  // A^H B.
  bool hermitian = is_complex<T> && Products == 2 && update.mirror == op::conj_trans;
  bool upper = update.half == uplo::upper;

  range rows{};  // of the strip
  // The factors from the rows of this strip, with those of one term contiguous. Beside diagonal blocks the first
  // product takes left_a and the second one left_b; in these blocks both products take left_a and right_b.
  matrix<const T> left_a{}, left_b{}, right_b{};

  void begin(range strip, copied_rows* copies) {
    rows = strip;
    if (update.plain) {
      left_a = a.block(rows.first, 0);
      left_b = b.block(rows.first, 0);
      right_b = own_sums<Products, T> ? left_b : copy_with_alpha(left_b, copies);  // own sums take alpha themselves
    } else {
      left_a = copy_transposed(a, hermitian, copies);
      left_b = Products == 1 ? left_a : copy_transposed(b, hermitian, copies + update.k);
      right_b = hermitian ? copy_transposed(b, false, copies + 2 * update.k) : left_b;
    }
  }
  matrix<const T> copy_with_alpha(matrix<const T> x, copied_rows* copies) const {
    for (index l = 0; l < update.k; ++l) {
      const T* const from = x.column(l);
      T* const to = copies[l];
      sweep<T, 1>({0, rows.count}, [&]<class V>(V, index i) {
        const auto e = load<one_number<V>>(from, i);
        store(to, i, with_alpha(hermitian ? conj(e) : e, alpha));
      });
    }
    return {copies[0], most_rows};
  }
  matrix<const T> copy_transposed(matrix<const T> x, bool conjugated, copied_rows* copies) const {
    for (index l = 0; l < update.k; ++l) {
      const T* const from = &x(l, rows.first);
      for (index i = 0; i < rows.count; ++i) copies[l][i] = conjugated ? conj(from[i * x.ld]) : from[i * x.ld];
    }
    return {copies[0], most_rows};
  }

  // Updates what the strip has beside the diagonal block in these columns.
  void add_beside(range columns) const {
    const range beside = outside(columns, upper, update.n);
    const index first = at_least(beside.first, rows.first), end = at_most(beside.end(), rows.end());
    if (first >= end) return;
    const index i = first - rows.first;
    const bool plain = update.plain;
    const auto right = [&](matrix<const T> x) {
      const auto [data, ld] = update.rows(x, columns);
      return plain ? op_matrix(data, 1, ld, hermitian) : op_matrix(data, ld, 1);
    };
    const terms_of_product<T> products[] = {{left_a.block(i, 0), right(b), alpha},
                                            {left_b.block(i, 0), right(a), hermitian ? conj(alpha) : alpha}};
    const part_of_c<T> rectangle{part::full, end - first, columns.count, c.block(first, columns.first), zeros};
    const auto loop =
        plain ? loop_for<Products, true, taken_in_turn, T>(update.k) : loop_for<Products, false, summed, T>(update.k);
    loop(products, rectangle);
  }

  // Updates the diagonal block in these columns, if it lies in this strip.
  void add_inside(range columns) const {
    const index i = columns.first - rows.first, n = columns.count;
    if (i < 0 || i >= rows.count) return;
    const matrix<const T> left = left_a.block(i, 0), right = right_b.block(i, 0);
    // A product and its mirror image, of which syrk takes one.
    const terms_of_product<T> both[] = {{left, {right, op::none}, alpha}, {right, {left, op::none}, alpha}};
    const bool only_mirrored = Products == 1 && upper;
    const part_of_c<T> triangle{part_of(update.half), n, n, c.block(columns.first, columns.first), zeros, hermitian,
                                !update.plain};
    const auto loop = update.plain ? loop_inside<Products, true, T>(update.k, only_mirrored)
                                   : loop_inside<Products, false, T>(update.k, only_mirrored);
    loop(only_mirrored ? &both[1] : &both[0], triangle);
  }
};

}  // namespace

template <int Products, class T>
void add_few_terms(const rank_update<T>& update, index block_size, T alpha, matrix<const T> a, matrix<const T> b,
                   matrix<T> c) {
  constexpr bool own = own_sums<Products, T>;
  const index height = own && update.plain ? most_uncopied_rows : most_rows;
  assert(height % block_size == 0);  // so that no diagonal block is cut
  T zeros[own ? most_uncopied_rows : most_rows];
  for (index i = 0; update.from_zero && i < at_most(height, update.n); ++i) zeros[i] = T(0);
  // With a plain A only B is copied; with a transposed one also A, and for a Hermitian C both forms of B.
  constexpr index of_plain = most_terms<T, true, Products>, of_transposed = most_terms<T, false, Products>;
  alignas(32) T copies[at_least(of_plain, (Products == 1 ? 1 : is_complex<T> ? 3 : 2) * of_transposed)][most_rows];

  strip_update<Products, T> strip{update, alpha, a, b, c, update.from_zero ? zeros : nullptr};
  for (const range rows : blocks(update.n, height)) {
    strip.begin(rows, copies);
    for (const range columns : blocks(update.n, block_size)) {
      strip.add_beside(columns);
      strip.add_inside(columns);
    }
  }
}

template decltype(add_few_terms<1, double>) add_few_terms<1, double>;
template decltype(add_few_terms<2, double>) add_few_terms<2, double>;
template decltype(add_few_terms<1, cplx>) add_few_terms<1, cplx>;
template decltype(add_few_terms<2, cplx>) add_few_terms<2, cplx>;

}  // namespace ruv::RUV_LEVEL
