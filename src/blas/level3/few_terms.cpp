// Rank updates with few terms: see few_terms.h.
#include "blas/few_terms.h"

#include "core/partial_sums.h"
#include "core/sweep.h"
#include "core/terms.h"

namespace ruv::RUV_LEVEL {
namespace {

// How an element c takes the products p0, p1 .. of its terms, or s, their sum. All are frozen: so does gemm.
enum class taking {
  in_turn,    // c + p0 + p1 + .., beside the diagonal blocks
  after_all,  // beta c + alpha s, there with A transposed; beta is 1, which shows with infinities and signs of zero
  sum,        // c + s, in a diagonal block
  product,    // c + (0 + alpha s), there with A transposed; up to sse3 without the 0
  own_sum     // c + alpha s, fused where the level fuses, in the diagonal blocks of dsyrk
};

// Where the level fuses, the products of a plain A and those of a transposed one differ: real ones are fused onto the
// sum or rounded first, complex ones begin with the factor of the row or with that of the column.
template <taking How, bool Transposed, int Terms, class V, class T>
RUV_INLINE V take(V c, const many<V, Terms>& rows, const many<V, Terms>& columns, T alpha) {
  constexpr bool other = fused && (Transposed || How == taking::own_sum);
  const auto add = [&](V s, int l) __attribute__((always_inline)) {
    return other ? s + mul(columns[l], rows[l]) : chain(s, column_term(rows[l], columns[l]));
  };
  V s = How == taking::in_turn ? c : V(T(0));
  if constexpr (Terms == 4 && (How == taking::after_all || How == taking::product))
    s = add(add(s, 0), 2) + add(add(V(T(0)), 1), 3);
  else
    unrolled<Terms>([&](auto l) { s = add(s, l); });
  if constexpr (How == taking::in_turn) return s;
  if constexpr (How == taking::sum) return c + s;
  if constexpr (How == taking::own_sum) return madd(V(alpha), s, c);
  s = product(column_term(s, V(alpha)));
  if constexpr (How == taking::product) return c + (level_from(processor_type::ssse3) ? V(T(0)) + s : s);
  return (is_complex<T> ? scaled_sum(c, T(1)) : c) + s;
}

// The terms rows(i, l) columns(j, l) of a product.
template <class T>
struct terms_of_product {
  matrix<const T> rows;
  op_matrix<const T> columns;
};

// So many columns of C, and which rows of the first one are meant; from column to column their ends may move.
template <class T>
struct part_of_c {
  matrix<T> c;
  index columns, first, end;
  bool first_moves, end_moves;
  const T* zeros;  // what a C is taken for that is not read
};

template <int Terms, int Products, taking How, bool Transposed, class T>
void take_terms(const terms_of_product<T>* products, T alpha, const part_of_c<T>& given) {
  using all_lanes = vec<T, per_vector<T>>;
  constexpr int vectors = is_complex<T> && Terms > 1 ? 1 : 4 / lanes;  // in a turn of the loop
  part_of_c<T> part = given;                                           // a copy, which no store to C can change
  const T* x[Products][Terms];
  for (int p = 0; p < Products; ++p) unrolled<Terms>([&](auto l) { x[p][l] = products[p].rows.column(l); });
  for (index j = 0; j < part.columns; ++j) {
    many<all_lanes, Terms> y[Products];
    for (int p = 0; p < Products; ++p)
      unrolled<Terms>([&](auto l) {
        y[p][l] = spread<all_lanes>(products[p].columns.at(j, l));
        if constexpr (How == taking::in_turn) y[p][l] = product(column_term(y[p][l], all_lanes(alpha)));
      });
    T* const to = part.c.column(j);
    const T* const from = part.zeros ? part.zeros : to;
    const auto step = [&]<class W>(W, index i) __attribute__((always_inline)) {
      using V = std::conditional_t<std::is_same_v<W, T>, one_number<T>, W>;
      if constexpr (is_complex<T>) __builtin_prefetch(to + 8 * part.c.ld + i);  // short columns of a C from memory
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
        c = take<How, Transposed>(c, rows, columns, alpha);
      });
      store(to, i, c);
    };
    sweep<T, vectors>({part.first, part.end - part.first}, step);
    part.first += part.first_moves;
    part.end += part.end_moves;
  }
}

// The function that takes so many terms. Some ways to take them are the same for real numbers that are not fused.
template <class T>
using taker = void (*)(const terms_of_product<T>*, T, const part_of_c<T>&);
template <int Products, taking How, bool Transposed, class T>
taker<T> taker_of(index terms) {
  constexpr bool same = !is_complex<T> && !fused &&
                        (How == taking::own_sum || (How == taking::product && level_up_to(processor_type::sse3)));
  constexpr taking how = same ? taking::after_all : How;
  taker<T> r = nullptr;
  unrolled<most_terms<T, How == taking::in_turn || How == taking::sum>>([&](auto fewer) {
    constexpr int count = fewer + 1;
    if (terms == count) r = take_terms < count, Products, how, fused && Transposed > ;
  });
  return r;
}

// From ssse3 on dsyrk has sums of its own in diagonal blocks.
template <int Products, class T>
inline constexpr bool own_sums = Products == 1 && !is_complex<T> && level_from(processor_type::ssse3);

// What takes the terms beside the diagonal blocks and in these. There a complex triangle may be the mirror image of a
// product, whose rows and columns are exchanged.
template <class T>
struct both_takers {
  taker<T> beside, inside;
};
template <int Products, bool Plain, class T>
both_takers<T> takers_of(index terms, bool exchanged) {
  constexpr taking beside = Plain ? taking::in_turn : taking::after_all;
  constexpr taking inside = own_sums<Products, T> ? taking::own_sum : Plain ? taking::sum : taking::product;
  return {taker_of<Products, beside, !Plain, T>(terms), is_complex<T> && exchanged
                                                            ? taker_of<Products, inside, Plain, T>(terms)
                                                            : taker_of<Products, inside, !Plain, T>(terms)};
}

// The terms of some rows as the first and as the second factor of a product, which takes alpha if A is plain. Each term
// stands side by side, so one of them is a copy.
template <class T, int Most>
struct both_factors {
  matrix<const T> first, second;
  T copy[most_terms<T, true>][Most];

  void take(const rank_update<T>& update, T alpha, matrix<const T> x, range rows, bool first_only) {
    second = {copy[0], Most};
    first = update.plain ? x.block(rows.first, 0) : second;
    if (update.plain && first_only) return;
    for (index l = 0; l < update.k; ++l)
      for (index i = 0; i < rows.count; ++i)
        copy[l][i] = update.plain ? scaled_sum(x(rows.first + i, l), alpha) : x(l, rows.first + i);
  }
};

}  // namespace

template <int Products, class T>
void add_few_terms(const rank_update<T>& update, index order, T alpha, matrix<const T> a, matrix<const T> b,
                   matrix<T> c) {
  constexpr bool own = own_sums<Products, T>;
  constexpr int most = own ? 512 : 128;  // rows at a time; no order is larger
  const bool upper = update.half == uplo::upper, plain = update.plain, image = Products == 1 && !own && upper;
  const auto [beside, inside] =
      plain ? takers_of<Products, true, T>(update.k, image) : takers_of<Products, false, T>(update.k, image);
  both_factors<T, most> factors[Products];
  const both_factors<T, most>&of_a = factors[0], &of_b = factors[Products - 1];
  T room[most];
  const T* const zeros = update.from_zero ? room : nullptr;
  for (index i = 0; zeros && i < at_most(most, update.n); ++i) room[i] = T(0);

  for (const range rows : blocks(update.n, most)) {
    factors[0].take(update, alpha, a, rows, own || Products == 2);
    if (Products == 2) factors[1].take(update, alpha, b, rows, false);
    for (const range columns : blocks(update.n, order)) {
      const op transposed = plain ? op::none : op::trans;
      const op_matrix<const T> x(update.rows(a, columns), transposed), y(update.rows(b, columns), transposed);
      const matrix<T> to = c.block(rows.first, columns.first);
      const index diagonal = columns.first - rows.first, below = diagonal + columns.count;
      const index first = upper ? 0 : at_least(0, below), end = upper ? at_most(rows.count, diagonal) : rows.count;
      if (first < end) {
        const terms_of_product<T> products[] = {{of_a.first, y}, {of_b.first, x}};
        beside(products, alpha, {to, columns.count, first, end, false, false, zeros});
      }
      if (diagonal < 0 || diagonal >= rows.count) continue;
      if constexpr (own)
        if (leaves_diagonal_blocks(update)) continue;
      const op_matrix<const T> second(of_b.second.block(diagonal, 0), op::none);
      const terms_of_product<T> with_image[] = {{of_a.first, own ? x : second}, {of_b.second, x}};
      inside(with_image + image, alpha,
             {to, columns.count, diagonal, upper ? diagonal + 1 : below, !upper, upper, zeros});
    }
  }
}

template void add_few_terms<1>(const rank_update<double>&, index, double, matrix<const double>, matrix<const double>,
                               matrix<double>);
template void add_few_terms<2>(const rank_update<double>&, index, double, matrix<const double>, matrix<const double>,
                               matrix<double>);
template void add_few_terms<1>(const rank_update<cplx>&, index, cplx, matrix<const cplx>, matrix<const cplx>,
                               matrix<cplx>);

}  // namespace ruv::RUV_LEVEL
