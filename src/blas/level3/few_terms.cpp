// Rank updates with few terms: see few_terms.h.
#include "blas/few_terms.h"

#include "blas/level3/syrk_block.h"
#include "core/partial_sums.h"
#include "core/sweep.h"
#include "core/terms.h"

namespace ruv::RUV_LEVEL {
namespace {

// How many rows are taken at a time: of those whose terms are copied, and of a plain A in dsyrk, whose terms are read
// where they lie. No diagonal block is larger.
constexpr index most_rows = 128, most_uncopied_rows = 512;

// What adds term l to a sum. Where the level fuses, the products of a plain A and those of a transposed one differ:
// real ones are fused onto the sum or rounded first, complex ones begin with the factor of the row or with that of the
// column.
template <bool Transposed, class V, int Terms>
RUV_INLINE auto adding(const many<V, Terms>& rows, const many<V, Terms>& columns) {
  return [&](V s, int l) __attribute__((always_inline)) {
    if constexpr (fused && Transposed) return s + mul(columns[l], rows[l]);
    return chain(s, column_term(rows[l], columns[l]));
  };
}
template <bool Transposed, class V, int Terms>
RUV_INLINE V add_in_turn(V s, const many<V, Terms>& rows, const many<V, Terms>& columns) {
  const auto add = adding<Transposed>(rows, columns);
  unrolled<Terms>([&](auto l) { s = add(s, l); });
  return s;
}
// alpha times the sum, as it is with A transposed: four terms go to two sums by turns.
template <bool Transposed, class V, int Terms, class T>
RUV_INLINE V multiple_of_sum(const many<V, Terms>& rows, const many<V, Terms>& columns, T alpha) {
  const auto add = adding<Transposed>(rows, columns);
  const V zero(T(0));
  V s;
  if constexpr (Terms == 4)
    s = add(add(zero, 0), 2) + add(add(zero, 1), 3);
  else
    s = add_in_turn<Transposed>(zero, rows, columns);
  return product(column_term(s, V(alpha)));
}

// How an element c takes the terms of a product, given the factors of its row and of its column: in the orders of gemm,
// which are frozen. `signs` turn those of a second product that is conjugated.

// Beside the diagonal blocks, with A as it is: one after the other. Their columns have alpha in them.
struct in_turn {
  template <int Product, class V, int Terms, class T>
  RUV_INLINE static V take(V c, const many<V, Terms>& rows, const many<V, Terms>& columns, T, V) {
    return add_in_turn<false>(c, rows, columns);
  }
};
// .. and with A transposed: their sum. There c is multiplied by a beta of 1, which shows with infinities and signs of
// zeros.
struct summed {
  template <int Product, class V, int Terms, class T>
  RUV_INLINE static V take(V c, const many<V, Terms>& rows, const many<V, Terms>& columns, T alpha, V) {
    const V s = multiple_of_sum<true>(rows, columns, alpha);
    return (is_complex<T> ? scaled_sum(c, T(1)) : c) + s;
  }
};
// In the diagonal blocks, whose products are finished before C takes them. The second product is the first one
// mirrored, with its rows and columns exchanged; a single one may be, too.
template <bool Plain, bool Mirrored>
struct finished {
  template <int Product, class V, int Terms, class T>
  RUV_INLINE static V take(V c, const many<V, Terms>& rows, const many<V, Terms>& columns, T alpha, V signs) {
    constexpr bool exchanged = is_complex<T> && Mirrored != (Product == 1), transposed = Plain == exchanged;
    V s;
    if constexpr (Plain)
      s = add_in_turn<transposed>(V(T(0)), rows, columns);
    else
      s = multiple_of_sum<transposed>(rows, columns, alpha);
    if constexpr (!Plain && level_from(processor_type::ssse3)) s = V(T(0)) + s;
    if constexpr (is_complex<T> && Product == 1) s = with_signs(s, signs);
    return c + s;
  }
};
// In those of dsyrk, which from ssse3 on has sums of its own: see syrk_block.h.
template <bool Fused>
struct finished_by_syrk {
  template <int Product, class V, int Terms>
  RUV_INLINE static V take(V c, const many<V, Terms>& rows, const many<V, Terms>& columns, double alpha, V) {
    return madd(V(alpha), add_in_turn<!Fused>(V(0.0), rows, columns), c);
  }
};
struct finished_by_transposed_syrk : finished_by_syrk<false> {};  // but for its fused_rows()

// The terms rows(i, l) columns(j, l) of a product.
template <class T>
struct terms_of_product {
  matrix<const T> rows;
  op_matrix<const T> columns;
  T alpha;
};

// So many columns of C, and which rows of the first one are meant; from column to column their ends may move.
template <class T>
struct part_of_c {
  matrix<T> c;
  index columns, first, end;
  bool first_moves = false, end_moves = false;
  const T* zeros;           // what a C is taken for that is not read
  bool conjugated = false;  // does C take the conjugate of the second product?
};

template <int Terms, int Products, class Order, class T>
void take_terms(const terms_of_product<T>* products, const part_of_c<T>& part) {
  using all_lanes = vec<T, per_vector<T>>;
  constexpr int vectors = is_complex<T> && Terms > 1 ? 1 : 4 / lanes;  // in a turn of the loop
  // Copies, which no store to C can change. They are read one by one, as they were written: a vector of two would wait.
  const index columns = part.columns, ld = part.c.ld, first_step = part.first_moves, end_step = part.end_moves;
  const T* const zeros = part.zeros;
  index first = part.first, end = part.end;
  T* to = part.c.data;
  const all_lanes signs(part.conjugated ? conj(T(0)) : T(0));
  const T* x[Products][Terms];
  T alpha[Products];
  for (int p = 0; p < Products; ++p) {
    alpha[p] = products[p].alpha;
    unrolled<Terms>([&](auto l) { x[p][l] = products[p].rows.column(l); });
  }
  for (index j = 0; j < columns; ++j, to += ld) {
    many<all_lanes, Terms> y[Products];
    for (int p = 0; p < Products; ++p)
      unrolled<Terms>([&](auto l) {
        const op_matrix<const T>& of = products[p].columns;
        y[p][l] = spread<all_lanes>(of.at(j, l));
        if (is_complex<T> && of.conjugated) y[p][l] = conj(y[p][l]);
        if constexpr (std::is_same_v<Order, in_turn>) y[p][l] = product(column_term(y[p][l], all_lanes(alpha[p])));
      });
    const T* const from = zeros ? zeros : to;
    const auto take_rows = [&]<class By>(By, range some) __attribute__((always_inline)) {
      sweep<T, vectors>(
          some, [&]<class W>(W, index i) __attribute__((always_inline)) {
            using V = std::conditional_t<std::is_same_v<W, T>, one_number<T>, W>;
            if constexpr (is_complex<T>) __builtin_prefetch(to + 8 * ld + i);  // short columns of a C from memory
            V c = load<V>(from, i);
            unrolled<Products>([&](auto p) {
              many<V, Terms> rows, columns;
              unrolled<Terms>([&](auto l) {
                rows[l] = load<V>(x[p][l], i);
                if constexpr (std::is_same_v<V, all_lanes>)
                  columns[l] = y[p][l];
                else
                  columns[l] = V(y[p][l][0]);
              });
              c = By::template take<p>(c, rows, columns, alpha[p], V(signs[0]));
            });
            store(to, i, c);
          });
    };
    if constexpr (std::is_same_v<Order, finished_by_transposed_syrk>) {
      range some = fused_rows(first_step ? uplo::lower : uplo::upper, j, columns);
      some.first += part.first;
      take_rows(Order(), {first, some.first - first});
      take_rows(finished_by_syrk<true>(), some);
      take_rows(Order(), {some.end(), end - some.end()});
    } else {
      take_rows(Order(), {first, end - first});
    }
    first += first_step;
    end += end_step;
  }
}

// From ssse3 on dsyrk has sums of its own in diagonal blocks.
template <int Products, class T>
inline constexpr bool own_sums = Products == 1 && !is_complex<T> && level_from(processor_type::ssse3);

template <int Products, bool Plain, bool Mirrored, class T>
constexpr auto order_inside() {
  constexpr bool own = own_sums<Products, T>, mirrored = Mirrored && fused;  // which shows only there
  // Real numbers that are not fused may come as beside the blocks, which saves code.
  if constexpr (!is_complex<T> && !fused && (own || (!Plain && level_up_to(processor_type::sse3))))
    return summed();
  else if constexpr (!own)
    return finished<Plain, mirrored>();
  else if constexpr (Plain)
    return finished_by_syrk<false>();
  else
    return finished_by_transposed_syrk();
}

// What takes the terms beside the diagonal blocks and in these. There a single complex product may be a mirrored one.
template <class T>
using taker = void (*)(const terms_of_product<T>*, const part_of_c<T>&);
template <class T>
struct both_takers {
  taker<T> beside, inside;
};
template <int Products, class T>
both_takers<T> takers_of(const rank_update<T>& update, bool mirrored) {
  const auto takers = [&]<bool Plain>(std::bool_constant<Plain>) -> both_takers<T> {
    const auto taker_by = [&]<class Order>(Order) {
      taker<T> r = nullptr;
      unrolled<most_terms<T, Plain, Products>>([&](auto fewer) {
        constexpr int count = fewer + 1;
        if (update.k == count) r = take_terms<count, Products, Order>;
      });
      return r;
    };
    const taker<T> beside = taker_by(std::conditional_t<Plain, in_turn, summed>());
    if constexpr (is_complex<T> && Products == 1)
      if (mirrored) return {beside, taker_by(order_inside<Products, Plain, true, T>())};
    return {beside, taker_by(order_inside<Products, Plain, false, T>())};
  };
  return update.plain ? takers(std::true_type()) : takers(std::false_type());
}

// The diagonal of a Hermitian C takes twice the real part of the product.
void add_to_diagonal(const rank_update<cplx>& update, const terms_of_product<cplx>& product, index n, matrix<cplx> c) {
  cplx x[most_rows];
  for (index j = 0; j < n; ++j) x[j] = -cplx(0);  // which changes no sum
  // The diagonal of a matrix whose columns lie 0 apart.
  const part_of_c<cplx> diagonal{
      .c = {x, 0}, .columns = n, .first = 0, .end = 1, .first_moves = true, .end_moves = true, .zeros = nullptr};
  takers_of<1>(update, false).inside(&product, diagonal);
  for (index j = 0; j < n; ++j) c(j, j) = (update.from_zero ? cplx(0) : c(j, j)) + cplx(x[j].re + x[j].re);
}

// The terms of some rows, each of them contiguous. Those of a plain A are the second factor of a product, which takes
// alpha.
template <class T>
matrix<const T> copy_terms(const rank_update<T>& update, T alpha, matrix<const T> x, range rows, bool conjugated,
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
void add_few_terms(const rank_update<T>& update, index order, T alpha, matrix<const T> a, matrix<const T> b,
                   matrix<T> c) {
  constexpr bool own = own_sums<Products, T>;
  const bool upper = update.half == uplo::upper, plain = update.plain;
  const bool hermitian = is_complex<T> && Products == 2 && update.mirror == op::conj_trans;
  const bool mirrored = Products == 1 && !own && upper;
  const auto [beside, inside] = takers_of<Products>(update, mirrored);
  const index most = own && plain ? most_uncopied_rows : most_rows;
  T room[own ? most_uncopied_rows : most_rows];
  const T* const zeros = update.from_zero ? room : nullptr;
  for (index i = 0; zeros && i < at_most(most, update.n); ++i) room[i] = T(0);
  // For each term the rows of a plain B; or those of a transposed A and B, which a Hermitian C needs in both forms.
  constexpr index of_plain = most_terms<T, true, Products>, of_transposed = most_terms<T, false, Products>;
  alignas(32) T copies[at_least(of_plain, (Products == 1 ? 1 : is_complex<T> ? 3 : 2) * of_transposed)][most_rows];

  for (const range rows : blocks(update.n, most)) {
    const auto copy = [&](index place, matrix<const T> x, bool conjugated) {
      return copy_terms(update, alpha, x, rows, conjugated, copies[place * update.k]);
    };
    // Rows as the first factor of a product, and those of B as the second one.
    const matrix<const T> of_a = plain ? a.block(rows.first, 0) : copy(0, a, hermitian);
    const matrix<const T> of_b = Products == 1 ? of_a : plain ? b.block(rows.first, 0) : copy(1, b, hermitian);
    const matrix<const T> second = own || !(plain || hermitian) ? of_b : copy(plain ? 0 : 2, b, plain && hermitian);
    for (const range columns : blocks(update.n, order)) {
      const auto columns_of = [&](matrix<const T> x, bool conjugated) {
        return op_matrix<const T>(update.rows(x, columns).data, plain ? 1 : x.ld, plain ? x.ld : 1, conjugated);
      };
      const matrix<T> to = c.block(rows.first, columns.first);
      const index diagonal = columns.first - rows.first, below = diagonal + columns.count;
      const index first = upper ? 0 : at_least(0, below), end = upper ? at_most(rows.count, diagonal) : rows.count;
      if (first < end) {  // beside the diagonal block
        const terms_of_product<T> products[] = {
            {of_a, columns_of(b, hermitian && plain), alpha},
            {of_b, columns_of(a, hermitian && plain), hermitian ? conj(alpha) : alpha}};
        beside(products, {.c = to, .columns = columns.count, .first = first, .end = end, .zeros = zeros});
      }
      if (diagonal < 0 || diagonal >= rows.count) continue;  // the block is among other rows
      const terms_of_product<T> products[] = {
          {of_a, own ? columns_of(a, false) : op_matrix<const T>(&second(diagonal, 0), 1, second.ld), alpha},
          {second, columns_of(a, hermitian && !plain), alpha}};
      if constexpr (is_complex<T> && Products == 2)
        if (hermitian)
          add_to_diagonal(update, {of_a.block(diagonal, 0), products[0].columns, alpha}, columns.count,
                          to.block(diagonal, 0));
      inside(products + mirrored, {.c = to,
                                   .columns = columns.count,
                                   .first = diagonal + (hermitian && !upper),
                                   .end = upper ? diagonal + !hermitian : below,
                                   .first_moves = !upper,
                                   .end_moves = upper,
                                   .zeros = zeros,
                                   .conjugated = hermitian});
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
