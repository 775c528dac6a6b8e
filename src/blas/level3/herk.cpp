// C := alpha op(A) op(A)^H + beta C on one triangle of a Hermitian matrix.
#include "blas/rank_update.h"
#include "core/rows.h"
#include "core/sums.h"

namespace ruv::RUV_LEVEL {
namespace {

inline constexpr index order = 32;  // of the diagonal blocks, and the most terms that a sum takes before it goes into C

// Rows of op(A) for one diagonal block, term by term: element i of term l is terms[l][i]. What lies past the block is
// multiplied along with it, but never stored.
struct slice {
  cplx terms[order][order];
};

// The three orders of summation of a block, and the levels that have their own form of each.
enum class block_case { plain, lower, upper };
enum { at_avx2, at_avx, below };
inline constexpr int form = per_level(below, below, below, below, below, at_avx, at_avx2);

template <block_case Case, class S, class Step>
RUV_INLINE S sum_of_slice(S s, index n, Step step) {
  using in_turn = deal<1, 0, 2, 1, 3>;
  if constexpr (Case == block_case::plain && form != below)
    return lane_sum<deal<1, 0, 1, 0, 1, 0, 1, 0, 1>, deal<1, 0, 1>>(s, n, step);
  else if constexpr (Case == block_case::lower && form != below)
    return lane_sum<in_turn>(s, n, step);
  else if constexpr (Case == block_case::upper && form == at_avx2)
    return lane_sum<deal<1, 0, 4, 2, 6, 1, 5, 3, 7>, in_turn>(s, n, step);
  else if constexpr (Case == block_case::upper && form == at_avx)
    return lane_sum<deal<1, 0, 4, 2, 6, 1, 5, 3, 7>>(s, n, step);
  else if constexpr (Case == block_case::upper)
    return lane_sum<deal<1, 0, 1>>(s, n, step);
  else
    return lane_sum<>(s, n, step);
}

// The sum of |x|^2 on the diagonal of the upper block of A^H A, which has an order of its own.
double squares_of_slice(const slice& x, index i, index n) {
  struct part {
    const slice& x;
    index i;
    double cplx::*which;
    double operator[](index l) const { return x.terms[l][i].*which; }
  };
  const part re{x, i, &cplx::re}, im{x, i, &cplx::im};
  const auto step = [&]<class V>(V s, index l) {
    const V a = load<V>(re, l), b = load<V>(im, l);
    return s + madd(a, a, b * b);
  };
  if constexpr (form == at_avx) return lane_sum<deal<4, 0, 1, 0, 1>, deal<4, 0>>(0.0, n, step);
  if constexpr (form == below) return lane_sum<deal<2, 0, 1, 2, 3>>(0.0, n, step);
  using V = vec<double, 4>;
  const auto eight = [&](V s, index l) {
    const V a = load<V>(re, l), b = load<V>(im, l), c = load<V>(re, l + 8), d = load<V>(im, l + 8);
    return quad(s, term{a, a}, term{b, b}, term{c, c}, term{d, d});
  };
  double s = 0;
  index done = 0;
  if (n >= 16) {
    V first(0.0), second(0.0);
    for (; n - done >= 16; done += 16) first = eight(first, done), second = eight(second, done + 4);
    s = join(first + second);
  }
  return lane_sum<deal<4, 0>>(s, n - done, [&]<class U>(U u, index l) { return step(u, done + l); });
}

// C := C + alpha (sums over one slice) for a diagonal block of order n.
template <block_case Case>
void add_slice(uplo half, index n, index k, double alpha, const slice& x, matrix<cplx> c) {
  constexpr int R = lanes / 2, K = 2;  // rows side by side in a vector, columns at a time
  using rows_vector = vec<cplx, R>;
  using sums = many<rows_vector, K>;
  for (index j = 0; j < n; j += K) {
    const index first = half == uplo::upper ? 0 : j, end = half == uplo::upper ? j + K : n;
    for (index i = first; i < end; i += R) {
      // x is the factor that is conjugated. Which comes first shows where products are fused.
      const auto step = [&]<bool Mirrored>(sums s, index l, std::bool_constant<Mirrored>) {
        const rows_vector row = load<rows_vector>(&x.terms[l][0], i);
        for (int q = 0; q < K; ++q) {
          const rows_vector column(x.terms[l][j + q]);
          const rows_vector u = conj(Case == block_case::plain ? column : row);
          const rows_vector v = Case == block_case::plain ? row : column;
          s[q] = s[q] + (Mirrored ? cmul(v, u) : cmul(u, v));
        }
        return s;
      };
      constexpr bool last_alone = Case == block_case::plain && form == at_avx2;
      const index together = last_alone ? k / 2 * 2 : k;
      sums s = sum_of_slice<Case>(sums{}, together, [&](sums t, index l) {
        return step(t, l, std::bool_constant<Case == block_case::lower>());
      });
      if (together < k) s = step(s, together, std::true_type());
      for (int q = 0; q < K; ++q)
        for (index r = i; r < i + R && r < n && j + q < n; ++r) {
          cplx& to = c(r, j + q);
          const cplx sum = s[q][r - i];
          if (r == j + q)
            to = cplx(madd(alpha, Case == block_case::upper ? squares_of_slice(x, r, k) : sum.re, to.re));
          else if ((r < j + q) == (half == uplo::upper))
            to = {to.re + alpha * sum.re, to.im + alpha * sum.im};
        }
    }
  }
}

}  // namespace

void zherk(uplo half, op trans, index n, index k, double alpha, matrix<const cplx> a, double beta, matrix<cplx> c) {
  if (no_update(n, k, alpha, beta)) return;
  if (beta != 1) scale_hermitian(half, n, c, beta, [](index) { return 0; });
  if (alpha == 0) return;
  const bool plain = trans == op::none;
  const auto add = plain                 ? add_slice<block_case::plain>
                   : half == uplo::upper ? add_slice<block_case::upper>
                                         : add_slice<block_case::lower>;
  const rank_update<cplx> update{half, plain, op::conj_trans, n, k};
  slice x{};
  const auto block = [&](range b, matrix<cplx> to) {
    const op_matrix<const cplx> rows(update.rows(a, b), plain ? op::none : op::trans);
    for (const range part : blocks(k, order)) {
      for (index l = 0; l < part.count; ++l)
        for (index i = 0; i < b.count; ++i) x.terms[l][i] = rows(i, part.first + l);
      add(half, b.count, part.count, alpha, x, to);
    }
  };
  update.walk(order, c, block, [&](range rows, range columns, matrix<cplx> to) {
    update.cross(a, rows, a, columns, cplx(alpha), cplx(1), to);
  });
}

}  // namespace ruv::RUV_LEVEL
