// The generalized singular value decomposition.
#include "lapack/generalized/ggsvd.h"

#include "interface/arguments.h"

namespace ruv::checked {
namespace {

template <class T>
int ggsvd(const char* name, named<bool, 'N', 'U'> jobu, vectors_letter jobv, named<bool, 'N', 'Q'> jobq, int m, int n,
          int p, int* k, int* l, T* a, int lda, T* b, int ldb, double* alpha, double* beta, T* u, int ldu, T* v,
          int ldv, T* q, int ldq, T* work, double* real_work, int* places) {
  const pair_factors<T> factors{{jobu ? u : nullptr, ldu}, {jobv ? v : nullptr, ldv}, {jobq ? q : nullptr, ldq}};
  checks wrong = arguments();
  wrong.option(1, jobu).option(2, jobv).option(3, jobq).size(4, m).size(5, n).size(6, p);
  wrong.leading(10, lda, m, n).leading(12, ldb, p, n).leading(16, ldu, jobu ? m : 0, m);
  wrong.leading(18, ldv, jobv ? p : 0, p).leading(20, ldq, jobq ? n : 0, n);
  if (const int info = wrong.info(name)) return info;
  pair_ranks ranks;
  const int info = ruv::ggsvd<T>(m, n, p, ranks, {a, lda}, {b, ldb}, alpha, beta, factors, work, real_work, places);
  *k = static_cast<int>(ranks.k), *l = static_cast<int>(ranks.l);
  return info;
}

}  // namespace
}  // namespace ruv::checked

namespace checked = ruv::checked;
using ruv::z;

void dggsvd(const char* jobu, const char* jobv, const char* jobq, const int* m, const int* n, const int* p, int* k,
            int* l, double* a, const int* lda, double* b, const int* ldb, double* alpha, double* beta, double* u,
            const int* ldu, double* v, const int* ldv, double* q, const int* ldq, double* work, int* iwork, int* info) {
  *info = checked::ggsvd("DGGSVD", *jobu, *jobv, *jobq, *m, *n, *p, k, l, a, *lda, b, *ldb, alpha, beta, u, *ldu, v,
                         *ldv, q, *ldq, work, work, iwork);
}
void zggsvd(const char* jobu, const char* jobv, const char* jobq, const int* m, const int* n, const int* p, int* k,
            int* l, void* a, const int* lda, void* b, const int* ldb, double* alpha, double* beta, void* u,
            const int* ldu, void* v, const int* ldv, void* q, const int* ldq, void* work, double* rwork, int* iwork,
            int* info) {
  *info = checked::ggsvd("ZGGSVD", *jobu, *jobv, *jobq, *m, *n, *p, k, l, z(a), *lda, z(b), *ldb, alpha, beta, z(u),
                         *ldu, z(v), *ldv, z(q), *ldq, z(work), rwork, iwork);
}
