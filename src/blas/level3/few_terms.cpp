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

// s + a b.
template <term_of Kind, class V>
RUV_INLINE V add_term(V s, V a, V b) {
  if constexpr (fused && Kind == term_of::dot_product) return s + mul(b, a);
  return chain(s, column_term(a, b));
}
template <term_of Kind, class V, int Terms>
RUV_INLINE V add_in_turn(V s, const many<V, Terms>& a, const many<V, Terms>& b) {
  for (int l = 0; l < Terms; ++l) s = add_term<Kind>(s, a[l], b[l]);
  return s;
}
// alpha times the sum of a dot product.
template <class V, int Terms, class T>
RUV_INLINE V dot_product(const many<V, Terms>& a, const many<V, Terms>& b, T alpha) {
  const V zero(T(0));
  V s;
  if constexpr (Terms == 4) {
    const auto add = [&](V s, int l) { return add_term<term_of::dot_product>(s, a[l], b[l]); };
    s = add(add(zero, 0), 2) + add(add(zero, 1), 3);
  } else {
    s = add_in_turn<term_of::dot_product>(zero, a, b);
  }
  return product(column_term(s, V(alpha)));
}

// What an element of C takes from one product, or a vector of elements from the same column.
template <class V, int Terms>
struct product_factors {
  many<V, Terms> row, column;  // term l is row[l] column[l]
  element_of<V> alpha;
  bool second_product;  // of two: `signs` conjugate it if C is Hermitian
  V signs;
};

// Each order of the table above is a type, whose add() returns c + alpha (the sum of all terms).

// Beside the diagonal blocks, with A as it is. The factors of the column have alpha in them.
struct in_turn {
  template <class V, int Terms>
  RUV_INLINE static V add(V c, const product_factors<V, Terms>& p) {
    return add_in_turn<term_of::update>(c, p.row, p.column);
  }
};
// .. and with A transposed. gemm then multiplies a complex c by beta even if that is 1, which shows with infinities and
// signs of zeros.
struct summed {
  template <class V, int Terms>
  RUV_INLINE static V add(V c, const product_factors<V, Terms>& p) {
    if constexpr (is_complex<element_of<V>>) c = scaled_sum(c, cplx(1));
    return c + dot_product(p.row, p.column, p.alpha);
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
  template <class V, int Terms>
  RUV_INLINE static V add(V c, const product_factors<V, Terms>& p) {
    constexpr bool complex = is_complex<element_of<V>>;
    const bool mirrored = Mirrored || (fused && complex && p.second_product);  // elsewhere it doesn't show
    const many<V, Terms>&a = mirrored ? p.column : p.row, &b = mirrored ? p.row : p.column;
    const V zero(element_of<V>(0));
    V s;
    if constexpr (Plain)
      s = add_in_turn<term_of::update>(zero, a, b);
    else
      s = dot_product(a, b, p.alpha);
    if constexpr (!Plain && level_from(processor_type::ssse3)) s = zero + s;  // makes +0 of -0
    if constexpr (complex)
      if (p.second_product) s = with_signs(s, p.signs);
    return c + s;
  }
};
// In the diagonal blocks of dsyrk, which has sums of its own from ssse3 on: see syrk_block.h.
template <term_of Kind>
struct finished_by_syrk {
  template <class V, int Terms>
  RUV_INLINE static V add(V c, const product_factors<V, Terms>& p) {
    return madd(V(p.alpha), add_in_turn<Kind>(V(0.0), p.row, p.column), c);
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
  const T* zeros;  // a column to read instead of C where C counts as zero, or null
  bool first_moves = false, end_moves = false;
  bool conjugated = false;  // does C take the conjugate of the second product?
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
  all_lanes signs;

  template <class Order>
  RUV_INLINE void set_column_factors(const terms_of_product<T>* products, index j) {
    for (int p = 0; p < Products; ++p)
      for (int l = 0; l < Terms; ++l) {
        const op_matrix<const T>& factors = products[p].column_factors;
        all_lanes x = spread<all_lanes>(factors.at(j, l));
        if (is_complex<T> && factors.conjugated) x = conj(x);
        if constexpr (std::is_same_v<Order, in_turn>) x = product(column_term(x, all_lanes(alpha[p])));
        of_column[p][l] = x;
      }
  }

  // Element i, or a vector of elements from i on, takes all terms.
  template <class Order, class V>
  RUV_INLINE void take_row(index i) const {
    V c = load<V>(from, i);
    for (int p = 0; p < Products; ++p) {
      product_factors<V, Terms> factors;
      factors.alpha = alpha[p];
      factors.second_product = p == 1;
      factors.signs = V(signs[0]);
      for (int l = 0; l < Terms; ++l) {
        factors.row[l] = load<V>(of_rows[p][l], i);
        if constexpr (std::is_same_v<V, all_lanes>)
          factors.column[l] = of_column[p][l];
        else
          factors.column[l] = V(of_column[p][l][0]);
      }
      c = Order::add(c, factors);
    }
    store(to, i, c);
  }
  template <class Order>
  RUV_INLINE void take_rows(index first, index end) const {
    constexpr int vectors = is_complex<T> && Terms > 1 ? 1 : 4 / lanes;  // at a time
    sweep<T, vectors>({first, end - first}, [&]<class V>(V, index i) {
      if constexpr (is_complex<T>) __builtin_prefetch(to + 8 * ld + i);  // short columns of a C from memory
      take_row<Order, one_number<V>>(i);
    });
  }
};

// The elements of `part` take the terms of one product, or of two.
template <int Terms, int Products, class Order, class T>
void take_terms(const terms_of_product<T>* products, const part_of_c<T>& part) {
  // Local copies, which no store to C can change. Read one by one, as they were written: a vector of two would wait.
  const index columns = part.columns, first_moves_by = part.first_moves, end_moves_by = part.end_moves;
  const T* const zeros = part.zeros;
  index first = part.first, end = part.end;
  column_of_c<Terms, Products, T> column;
  column.to = part.c.data;
  column.ld = part.c.ld;
  column.signs = part.conjugated ? conj(T(0)) : T(0);
  for (int p = 0; p < Products; ++p) {
    column.alpha[p] = products[p].alpha;
    for (int l = 0; l < Terms; ++l) column.of_rows[p][l] = products[p].row_factors.column(l);
  }
  for (index j = 0; j < columns; ++j) {
    column.from = zeros ? zeros : column.to;
    column.template set_column_factors<Order>(products, j);
    if constexpr (std::is_same_v<Order, finished_by_transposed_syrk>) {
      const range with_fused_terms = fused_rows(first_moves_by ? uplo::lower : uplo::upper, j, columns);
      column.template take_rows<Order>(first, with_fused_terms.first);
      column.template take_rows<finished_by_syrk<term_of::update>>(with_fused_terms.first, with_fused_terms.end());
      column.template take_rows<Order>(with_fused_terms.end(), end);
    } else {
      column.template take_rows<Order>(first, end);
    }
    column.to += column.ld;
    first += first_moves_by;
    end += end_moves_by;
  }
}

// Whether C takes the sums of syrk_block.h in diagonal blocks: dsyrk has these from ssse3 on.
template <int Products, class T>
inline constexpr bool own_sums = Products == 1 && !is_complex<T> && level_from(processor_type::ssse3);

// The order in diagonal blocks.
template <int Products, bool Plain, class T>
constexpr auto order_inside() {
  constexpr bool own = own_sums<Products, T>;
  // Real sums that are not fused have the same bits as those beside the blocks of a transposed A, and use their loop.
  if constexpr (!is_complex<T> && !fused && (own || (!Plain && level_up_to(processor_type::sse3))))
    return summed();
  else if constexpr (!own)
    return finished<Plain, false>();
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
  const term_loop<T> beside = loop_by(std::conditional_t<Plain, in_turn, summed>());
  if constexpr (Products == 1 && is_complex<T> && fused)  // elsewhere it doesn't show
    if (mirrored) return {beside, loop_by(finished<Plain, true>())};
  return {beside, loop_by(order_inside<Products, Plain, T>())};
}
template <int Products, class T>
term_loops<T> loops_for(const rank_update<T>& update, bool mirrored) {
  return update.plain ? loops_for<Products, true, T>(update.k, mirrored)
                      : loops_for<Products, false, T>(update.k, mirrored);
}

// An update of C, strip by strip.
template <int Products, class T>
struct strip_update {
  const rank_update<T>& update;
  T alpha;
  matrix<const T> a, b;
  matrix<T> c;
  const T* zeros;  // as in part_of_c
  // A Hermitian C takes A B^H and B A^H, or A^H B and B^H A: both products conjugate the second factor, or the first.
  bool hermitian = is_complex<T> && Products == 2 && update.mirror == op::conj_trans;
  bool upper = update.half == uplo::upper;
  // syrk multiplies only the lower half of a diagonal block, and an upper C takes it mirrored.
  bool mirrored = Products == 1 && upper;
  term_loops<T> loops = loops_for<Products>(update, mirrored);

  range rows{};  // of the strip
  // The rows of op(A) and op(B) for this strip, as first factors of a product, and as second ones in diagonal blocks.
  // The factors of each term are contiguous. If A is plain the second ones have alpha in them.
  matrix<const T> first_a{}, first_b{}, second_b{};

  using copied_rows = T[most_rows];  // the factors of one term

  void begin(range strip, copied_rows* copies) {
    rows = strip;
    if (update.plain) {
      first_a = a.block(rows.first, 0);
      first_b = b.block(rows.first, 0);
      second_b = own_sums<Products, T> ? first_b : times_alpha(first_b, copies);
    } else {
      first_a = transposed(a, hermitian, copies);
      first_b = Products == 1 ? first_a : transposed(b, hermitian, copies + update.k);
      second_b = hermitian ? transposed(b, false, copies + 2 * update.k) : first_b;
    }
  }
  matrix<const T> times_alpha(matrix<const T> x, copied_rows* copies) const {
    for (index l = 0; l < update.k; ++l) {
      const T* const from = x.column(l);
      T* const to = copies[l];
      sweep<T, 1>({0, rows.count}, [&]<class V>(V, index i) {
        const auto e = load<one_number<V>>(from, i);
        store(to, i, scaled_sum(hermitian ? conj(e) : e, alpha));
      });
    }
    return {copies[0], most_rows};
  }
  matrix<const T> transposed(matrix<const T> x, bool conjugated, copied_rows* copies) const {
    for (index l = 0; l < update.k; ++l) {
      const T* const from = &x(l, rows.first);
      for (index i = 0; i < rows.count; ++i) copies[l][i] = conjugated ? conj(from[i * x.ld]) : from[i * x.ld];
    }
    return {copies[0], most_rows};
  }

  // Updates what the strip has beside the diagonal block in these columns.
  void add_beside(range columns) const {
    const index first = upper ? 0 : at_least(0, columns.end() - rows.first);
    const index end = upper ? at_most(rows.count, columns.first - rows.first) : rows.count;
    if (first >= end) return;
    const auto of_columns = [&](matrix<const T> x) {
      const bool plain = update.plain;
      return op_matrix<const T>(update.rows(x, columns).data, plain ? 1 : x.ld, plain ? x.ld : 1, hermitian && plain);
    };
    const terms_of_product<T> products[] = {{first_a, of_columns(b), alpha},
                                            {first_b, of_columns(a), hermitian ? conj(alpha) : alpha}};
    loops.beside(products, {c.block(rows.first, columns.first), columns.count, first, end, zeros});
  }

  // Updates the diagonal block in these columns, if it lies in this strip: it takes a product and its mirror image, or
  // a single one of these.
  void add_inside(range columns) const {
    const index i = columns.first - rows.first;
    if (i < 0 || i >= rows.count) return;
    const matrix<const T> x = first_a.block(i, 0), y = second_b.block(i, 0);
    const terms_of_product<T> product_and_mirror[] = {{x, {y, op::none}, alpha}, {y, {x, op::none}, alpha}};
    const matrix<T> block = c.block(columns.first, columns.first);
    if constexpr (is_complex<T> && Products == 2)
      if (hermitian) add_to_diagonal(product_and_mirror[0], columns.count, block);
    const index finished = hermitian ? 1 : 0;  // rows in each column: the diagonal
    part_of_c<T> triangle{block, columns.count, upper ? 0 : finished, upper ? 1 - finished : columns.count, zeros};
    triangle.first_moves = !upper;
    triangle.end_moves = upper;
    triangle.conjugated = hermitian;
    loops.inside(product_and_mirror + mirrored, triangle);
  }
  // The diagonal of a Hermitian C takes twice the real part of the product.
  void add_to_diagonal(const terms_of_product<T>& product, index n, matrix<T> block) const {
    T x[most_rows];
    for (index j = 0; j < n; ++j) x[j] = -T(0);  // -0 + s is s, even if that is -0
    // To the loop x is the diagonal of a matrix: its columns lie 0 elements apart, so that element (j, j) is x[j].
    part_of_c<T> diagonal{{x, 0}, n, 0, 1, nullptr};
    diagonal.first_moves = diagonal.end_moves = true;
    loops_for<1>(update, false).inside(&product, diagonal);
    for (index j = 0; j < n; ++j) block(j, j) = (zeros ? T(0) : block(j, j)) + T(x[j].re + x[j].re);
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
