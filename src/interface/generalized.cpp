// The LAPACK functions for matrix pairs.
#include "lapack/generalized/generalized.h"

#include "interface/arguments.h"

namespace ruv {
template <>
inline constexpr const char* letters_of<factor_wanted> = "NVI";
}  // namespace ruv

namespace ruv::checked {
namespace {

// The rows that a factor must have room for.
index rows_of(factor_wanted wanted, int n) { return wanted == factor_wanted::no ? 0 : n; }

template <class T>
int gghrd(const char* name, char compq, char compz, int n, int ilo, int ihi, T* a, int lda, T* b, int ldb, T* q,
          int ldq, T* z, int ldz) {
  checks wrong = arguments();
  wrong.option(1, compq, "NVI").option(2, compz, "NVI").size(3, n).at_least(4, ilo, 1);
  wrong.between(5, ilo - 1LL, ihi, n).leading(7, lda, n, n).leading(9, ldb, n, n);
  const auto want_q = option<factor_wanted>(compq), want_z = option<factor_wanted>(compz);
  wrong.at_least(11, ldq, ruv::at_least(1, rows_of(want_q, n)));
  wrong.at_least(13, ldz, ruv::at_least(1, rows_of(want_z, n)));
  if (const int info = wrong.info(name)) return info;
  ruv::gghrd<T>(want_q, want_z, n, ilo - 1, ihi, {a, lda}, {b, ldb}, {q, ldq}, {z, ldz});
  return 0;
}

}  // namespace
}  // namespace ruv::checked

namespace checked = ruv::checked;
using ruv::z;

void dgghrd(const char* compq, const char* compz, const int* n, const int* ilo, const int* ihi, double* a,
            const int* lda, double* b, const int* ldb, double* q, const int* ldq, double* z, const int* ldz,
            int* info) {
  *info = checked::gghrd("DGGHRD", *compq, *compz, *n, *ilo, *ihi, a, *lda, b, *ldb, q, *ldq, z, *ldz);
}
void zgghrd(const char* compq, const char* compz, const int* n, const int* ilo, const int* ihi, void* a, const int* lda,
            void* b, const int* ldb, void* q, const int* ldq, void* z, const int* ldz, int* info) {
  *info = checked::gghrd("ZGGHRD", *compq, *compz, *n, *ilo, *ihi, ruv::z(a), *lda, ruv::z(b), *ldb, ruv::z(q), *ldq,
                         ruv::z(z), *ldz);
}
