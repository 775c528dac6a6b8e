// Rank updates with few terms: see few_terms.h. An element c takes the terms of a product in the orders that gemm has
// for so few, which are frozen. The terms are t0 = a0 b0, t1 = a1 b1 and so on; in p0 = a0 (alpha b0), p1 and so on the
// factor of B has alpha in it:
//
//   in_turn            beside diagonal blocks, A as it is   ((c + p0) + p1) + ..
//   summed             .. A transposed                      c + alpha ((t0 + t1) + ..)
//   finished           in diagonal blocks, A as it is       c + ((p0 + p1) + ..)
//                      .. A transposed                      c + alpha ((t0 + t1) + ..)
//   finished_by_syrk   in these, dsyrk from ssse3 on        c + alpha ((t0 + t1) + ..)
//
// Four complex terms of a transposed A are added up as (t0 + t2) + (t1 + t3). In syr2k and her2k c takes the first
// product, and then the second one.
#include "blas/few_terms.h"

#include <cassert>

#include "blas/level3/syrk_block.h"
#include "core/partial_sums.h"
#include "core/sweep.h"
#include "core/terms.h"

namespace ruv::RUV_LEVEL {
namespace {

// C is updated in strips of so many rows: 128 where factors of these rows are copied, and 512 in dsyrk with a plain A,
// which reads all factors in place. No diagonal block is larger than a strip.
constexpr index most_rows = 128, most_uncopied_rows = 512;

// Where the level fuses, the terms of updates (A as it is) differ from those of dot products (A transposed). Real terms
// are fused with the sum in updates, and rounded first in dot products. Complex ones are always rounded first, but the
// factor of A leads in updates, and that of B in dot products.
enum class term_of { update, dot_product };

// add(s, l), which returns s + a[l] b[l].
template <term_of Kind, class V, int Terms>
RUV_INLINE auto adding(const many<V, Terms>& a, const many<V, Terms>& b) {
  return [&](V s, int l) __attribute__((always_inline)) {
    if constexpr (fused && Kind == term_of::dot_product) return s + mul(b[l], a[l]);
    return chain(s, column_term(a[l], b[l]));
  };
}
template <term_of Kind, class V, int Terms>
RUV_INLINE V add_in_turn(V s, const many<V, Terms>& a, const many<V, Terms>& b) {
  const auto add = adding<Kind>(a, b);
  unrolled<Terms>([&](auto l) { s = add(s, l); });
  return s;
}
// alpha times the sum of a dot product.
template <class V, int Terms, class T>
RUV_INLINE V dot_product(const many<V, Terms>& a, const many<V, Terms>& b, T alpha) {
  const V zero(T(0));
  V s;
  if constexpr (Terms == 4) {
    const auto add = adding<term_of::dot_product>(a, b);
    s = add(add(zero, 0), 2) + add(add(zero, 1), 3);
  } else {
    s = add_in_turn<term_of::dot_product>(zero, a, b);
  }
  return product(column_term(s, V(alpha)));
}

// Each order of the table above is a type. Its take() adds the terms of a product to c, given the factors of its row
// and of its column. `Product` is 1 for the second of two products, which `signs` conjugate if C is Hermitian.

// Beside the diagonal blocks, with A as it is. The factors of the column have alpha in them.
struct in_turn {
  template <int Product, class V, int Terms, class T>
  RUV_INLINE static V take(V c, const many<V, Terms>& rows, const many<V, Terms>& columns, T, V) {
    return add_in_turn<term_of::update>(c, rows, columns);
  }
};
// .. and with A transposed. gemm then multiplies a complex c by beta even if that is 1, which shows with infinities and
// signs of zeros.
struct summed {
  template <int Product, class V, int Terms, class T>
  RUV_INLINE static V take(V c, const many<V, Terms>& rows, const many<V, Terms>& columns, T alpha, V) {
    const V s = dot_product(rows, columns, alpha);
    return (is_complex<T> ? scaled_sum(c, T(1)) : c) + s;
  }
};
// In the diagonal blocks, whose products are finished before C takes them. Element (i, j) of C takes element (i, j) of
// the product, or element (j, i) of a product that is mirrored: then the factor of A belongs to the column of C. The
// second of two products is the first one mirrored; a single one may be mirrored, too. The leading factor belongs to
//
//                   a product    a mirrored one
//   A as it is      the row      the column
//   A transposed    the column   the row
template <bool Plain, bool Mirrored>
struct finished {
  template <int Product, class V, int Terms, class T>
  RUV_INLINE static V take(V c, const many<V, Terms>& rows, const many<V, Terms>& columns, T alpha, V signs) {
    constexpr bool mirrored = Mirrored || (fused && is_complex<T> && Product == 1);  // elsewhere it doesn't show
    const many<V, Terms>& a = mirrored ? columns : rows;
    const many<V, Terms>& b = mirrored ? rows : columns;
    V s;
    if constexpr (Plain)
      s = add_in_turn<term_of::update>(V(T(0)), a, b);
    else
      s = dot_product(a, b, alpha);
    if constexpr (!Plain && level_from(processor_type::ssse3)) s = V(T(0)) + s;  // makes +0 of -0
    if constexpr (is_complex<T> && Product == 1) s = with_signs(s, signs);
    return c + s;
  }
};
// In the diagonal blocks of dsyrk, which has sums of its own from ssse3 on: see syrk_block.h.
template <term_of Kind>
struct finished_by_syrk {
  template <int Product, class V, int Terms>
  RUV_INLINE static V take(V c, const many<V, Terms>& rows, const many<V, Terms>& columns, double alpha, V) {
    return madd(V(alpha), add_in_turn<Kind>(V(0.0), rows, columns), c);
  }
};
struct finished_by_transposed_syrk : finished_by_syrk<term_of::dot_product> {};  // but for the rows of fused_rows()

// Term l of a product is row_factors(i, l) column_factors(j, l) for element (i, j) of C.
template <class T>
struct terms_of_product {
  matrix<const T> row_factors;
  op_matrix<const T> column_factors;
  T alpha;
};

// Some columns of C, and their rows from `first` to `end`. Those are the limits in the first column: in a triangle one
// of them moves on by one from column to column.
template <class T>
struct part_of_c {
  matrix<T> c;
  index columns, first, end;
  bool first_moves = false, end_moves = false;
  const T* zeros;           // a column to read instead of C where C counts as zero, or null
  bool conjugated = false;  // does C take the conjugate of the second product?
};

// The elements of `part` take the terms of one product, or of two. For each product and term, x is the column with the
// factors of the rows, and y the factor of column j in all lanes.
template <int Terms, int Products, class Order, class T>
void take_terms(const terms_of_product<T>* products, const part_of_c<T>& part) {
  using all_lanes = vec<T, per_vector<T>>;
  constexpr int vectors = is_complex<T> && Terms > 1 ? 1 : 4 / lanes;  // at a time
  // Local copies, which no store to C can change. Read one by one, as they were written: a vector of two would wait.
  const index columns = part.columns, ld = part.c.ld, first_moves_by = part.first_moves, end_moves_by = part.end_moves;
  const T* const zeros = part.zeros;
  index first = part.first, end = part.end;
  T* to = part.c.data;
  const all_lanes signs(part.conjugated ? conj(T(0)) : T(0));
  const T* x[Products][Terms];
  T alpha[Products];
  for (int p = 0; p < Products; ++p) {
    alpha[p] = products[p].alpha;
    unrolled<Terms>([&](auto l) { x[p][l] = products[p].row_factors.column(l); });
  }
  for (index j = 0; j < columns; ++j, to += ld) {
    many<all_lanes, Terms> y[Products];
    for (int p = 0; p < Products; ++p)
      unrolled<Terms>([&](auto l) {
        const op_matrix<const T>& factors = products[p].column_factors;
        y[p][l] = spread<all_lanes>(factors.at(j, l));
        if (is_complex<T> && factors.conjugated) y[p][l] = conj(y[p][l]);
        if constexpr (std::is_same_v<Order, in_turn>) y[p][l] = product(column_term(y[p][l], all_lanes(alpha[p])));
      });
    const T* const from = zeros ? zeros : to;
    const auto take_rows = [&]<class RowsOrder>(RowsOrder, range rows) __attribute__((always_inline)) {
      const auto step = [&]<class W>(W, index i) __attribute__((always_inline)) {
        using V = std::conditional_t<std::is_same_v<W, T>, one_number<T>, W>;
        if constexpr (is_complex<T>) __builtin_prefetch(to + 8 * ld + i);  // short columns of a C from memory
        V c = load<V>(from, i);
        unrolled<Products>([&](auto p) {
          many<V, Terms> row_factors, column_factors;
          unrolled<Terms>([&](auto l) {
            row_factors[l] = load<V>(x[p][l], i);
            if constexpr (std::is_same_v<V, all_lanes>)
              column_factors[l] = y[p][l];
            else
              column_factors[l] = V(y[p][l][0]);
          });
          c = RowsOrder::template take<p>(c, row_factors, column_factors, alpha[p], V(signs[0]));
        });
        store(to, i, c);
      };
      sweep<T, vectors>(rows, step);
    };
    if constexpr (std::is_same_v<Order, finished_by_transposed_syrk>) {
      range with_fused_terms = fused_rows(first_moves_by ? uplo::lower : uplo::upper, j, columns);
      with_fused_terms.first += part.first;
      take_rows(Order(), {first, with_fused_terms.first - first});
      take_rows(finished_by_syrk<term_of::update>(), with_fused_terms);
      take_rows(Order(), {with_fused_terms.end(), end - with_fused_terms.end()});
    } else {
      take_rows(Order(), {first, end - first});
    }
    first += first_moves_by;
    end += end_moves_by;
  }
}

// Whether C takes the sums of syrk_block.h in diagonal blocks: dsyrk has these from ssse3 on.
template <int Products, class T>
inline constexpr bool own_sums = Products == 1 && !is_complex<T> && level_from(processor_type::ssse3);

// The order in diagonal blocks. If the product is `Mirrored` only its factors that lead may show it.
template <int Products, bool Plain, bool Mirrored, class T>
constexpr auto order_inside() {
  constexpr bool own = own_sums<Products, T>;
  constexpr bool mirrored = Mirrored && Products == 1 && is_complex<T> && fused;
  // Real sums that are not fused have the same bits as those beside the blocks of a transposed A, and use their loop.
  if constexpr (!is_complex<T> && !fused && (own || (!Plain && level_up_to(processor_type::sse3))))
    return summed();
  else if constexpr (!own)
    return finished<Plain, mirrored>();
  else if constexpr (Plain)
    return finished_by_syrk<term_of::dot_product>();
  else
    return finished_by_transposed_syrk();
}

// A take_terms() for one number of terms; and the two that an update needs, beside diagonal blocks and inside them.
template <class T>
using term_loop = void (*)(const terms_of_product<T>*, const part_of_c<T>&);
template <class T>
struct term_loops {
  term_loop<T> beside, inside;
};
template <int Products, bool Plain, class T, class Order>
term_loop<T> loop_for(index terms, Order) {
  term_loop<T> found = nullptr;
  unrolled<most_terms<T, Plain, Products>>([&](auto fewer) {
    constexpr int count = fewer + 1;
    if (terms == count) found = take_terms<count, Products, Order>;
  });
  return found;
}
template <int Products, bool Plain, class T>
term_loops<T> loops_for(index terms, bool mirrored) {
  const auto loop_by = [=](auto order) { return loop_for<Products, Plain, T>(terms, order); };
  return {loop_by(std::conditional_t<Plain, in_turn, summed>()),
          mirrored ? loop_by(order_inside<Products, Plain, true, T>())
                   : loop_by(order_inside<Products, Plain, false, T>())};
}
template <int Products, class T>
term_loops<T> loops_for(const rank_update<T>& update, bool mirrored) {
  return update.plain ? loops_for<Products, true, T>(update.k, mirrored)
                      : loops_for<Products, false, T>(update.k, mirrored);
}

// The diagonal of a Hermitian C takes twice the real part of the product.
void add_to_diagonal(const rank_update<cplx>& update, const terms_of_product<cplx>& product, index n, matrix<cplx> c) {
  cplx x[most_rows];
  for (index j = 0; j < n; ++j) x[j] = -cplx(0);  // -0 + s is s, even if that is -0
  // To the loop x is the diagonal of a matrix: its columns lie 0 elements apart, so that element (j, j) is x[j].
  const part_of_c<cplx> diagonal{
      .c = {x, 0}, .columns = n, .first = 0, .end = 1, .first_moves = true, .end_moves = true, .zeros = nullptr};
  loops_for<1>(update, false).inside(&product, diagonal);
  for (index j = 0; j < n; ++j) c(j, j) = (update.from_zero ? cplx(0) : c(j, j)) + cplx(x[j].re + x[j].re);
}

// Copies some rows of op(X), so that the factors of each term are contiguous. With a plain A only B is copied,
// whose factors have alpha in them.
template <class T>
matrix<const T> copy_factors(const rank_update<T>& update, T alpha, matrix<const T> x, range rows, bool conjugated,
                             T* copy) {
  for (index l = 0; l < update.k; ++l) {
    T* const to = copy + l * most_rows;
    if (update.plain) {
      const T* const from = &x(rows.first, l);
      sweep<T, 1>({0, rows.count}, [&]<class W>(W, index i) {
        const auto e = load<std::conditional_t<std::is_same_v<W, T>, one_number<T>, W>>(from, i);
        store(to, i, scaled_sum(conjugated ? conj(e) : e, alpha));
      });
    } else {
      const T* const from = &x(l, rows.first);
      for (index i = 0; i < rows.count; ++i) to[i] = conjugated ? conj(from[i * x.ld]) : from[i * x.ld];
    }
  }
  return {copy, most_rows};
}

}  // namespace

template <int Products, class T>
void add_few_terms(const rank_update<T>& update, index block_size, T alpha, matrix<const T> a, matrix<const T> b,
                   matrix<T> c) {
  constexpr bool own = own_sums<Products, T>;
  const bool upper = update.half == uplo::upper, plain = update.plain;
  // A Hermitian C takes A B^H and B A^H, or A^H B and B^H A: both products conjugate the second factor, or the first.
  const bool hermitian = is_complex<T> && Products == 2 && update.mirror == op::conj_trans;
  const bool first_conjugated = hermitian && !plain, second_conjugated = hermitian && plain;
  // zsyrk and dsyrk multiply only the lower half of a diagonal block, and an upper C takes it mirrored.
  const bool mirrored = Products == 1 && !own && upper;
  const auto [beside, inside] = loops_for<Products>(update, mirrored);
  const index strip = own && plain ? most_uncopied_rows : most_rows;
  assert(strip % block_size == 0);  // so that no diagonal block is cut
  T zero_column[own ? most_uncopied_rows : most_rows];
  const T* const zeros = update.from_zero ? zero_column : nullptr;
  for (index i = 0; zeros && i < at_most(strip, update.n); ++i) zero_column[i] = T(0);
  // Copied are the factors of B; if A is transposed also those of A, and for a Hermitian C those of B in both forms.
  constexpr index of_plain = most_terms<T, true, Products>, of_transposed = most_terms<T, false, Products>;
  alignas(32) T copies[at_least(of_plain, (Products == 1 ? 1 : is_complex<T> ? 3 : 2) * of_transposed)][most_rows];

  for (const range rows : blocks(update.n, strip)) {
    const auto copy = [&](index number, matrix<const T> x, bool conjugated) {
      return copy_factors(update, alpha, x, rows, conjugated, copies[number * update.k]);
    };
    // These rows of A and B as the first factor of a product, and of B as the second: conjugation may differ.
    const matrix<const T> first_a = plain ? a.block(rows.first, 0) : copy(0, a, first_conjugated);
    const matrix<const T> first_b = Products == 1 ? first_a
                                    : plain       ? b.block(rows.first, 0)
                                                  : copy(1, b, first_conjugated);
    const bool same_as_first = own || !(plain || hermitian);
    const matrix<const T> second_b = same_as_first ? first_b : copy(plain ? 0 : 2, b, second_conjugated);
    for (const range columns : blocks(update.n, block_size)) {
      const auto factors = [&](matrix<const T> x, bool conjugated) {
        return op_matrix<const T>(update.rows(x, columns).data, plain ? 1 : x.ld, plain ? x.ld : 1, conjugated);
      };
      const matrix<T> to = c.block(rows.first, columns.first);
      // Rows of C, counted from the start of the strip: the diagonal block in these columns, and what lies beside it.
      const index block_first = columns.first - rows.first, block_end = block_first + columns.count;
      const index first = upper ? 0 : at_least(0, block_end);
      const index end = upper ? at_most(rows.count, block_first) : rows.count;
      if (first < end) {
        const terms_of_product<T> products[] = {
            {first_a, factors(b, second_conjugated), alpha},
            {first_b, factors(a, second_conjugated), hermitian ? conj(alpha) : alpha}};
        beside(products, {.c = to, .columns = columns.count, .first = first, .end = end, .zeros = zeros});
      }
      if (block_first < 0 || block_first >= rows.count) continue;  // the block is in another strip
      // The diagonal block takes a product and its mirror image, or a single one of these.
      const op_matrix<const T> second_factors =
          own ? factors(a, false) : op_matrix<const T>(&second_b(block_first, 0), 1, second_b.ld);
      const terms_of_product<T> product_and_mirror[] = {{first_a, second_factors, alpha},
                                                        {second_b, factors(a, first_conjugated), alpha}};
      if constexpr (is_complex<T> && Products == 2)
        if (hermitian)
          add_to_diagonal(update, {first_a.block(block_first, 0), second_factors, alpha}, columns.count,
                          to.block(block_first, 0));
      const index finished = hermitian ? 1 : 0;  // rows in each column: the diagonal
      const part_of_c<T> triangle{.c = to,
                                  .columns = columns.count,
                                  .first = upper ? block_first : block_first + finished,
                                  .end = upper ? block_first + 1 - finished : block_end,
                                  .first_moves = !upper,
                                  .end_moves = upper,
                                  .zeros = zeros,
                                  .conjugated = hermitian};
      inside(mirrored ? &product_and_mirror[1] : product_and_mirror, triangle);
    }
  }
}

template void add_few_terms<1>(const rank_update<double>&, index, double, matrix<const double>, matrix<const double>,
                               matrix<double>);
template void add_few_terms<2>(const rank_update<double>&, index, double, matrix<const double>, matrix<const double>,
                               matrix<double>);
template void add_few_terms<1>(const rank_update<cplx>&, index, cplx, matrix<const cplx>, matrix<const cplx>,
                               matrix<cplx>);
template void add_few_terms<2>(const rank_update<cplx>&, index, cplx, matrix<const cplx>, matrix<const cplx>,
                               matrix<cplx>);

}  // namespace ruv::RUV_LEVEL
