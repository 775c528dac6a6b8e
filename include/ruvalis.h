/* Ruvalis: dense linear algebra in double precision, real and complex.
 *
 * Matrices and vectors stay in the caller's storage and results are written in place. A complex number is two doubles,
 * the real part first; complex arguments are pointers to such pairs. */
#ifndef RUVALIS_H
#define RUVALIS_H

#include <stddef.h>

#if defined(__GNUC__)
#define RUV_API __attribute__((visibility("default")))
#else
#define RUV_API
#endif

#ifdef __cplusplus
extern "C" {
#endif

/* Memory. Buffers are aligned to at least 64 bytes; a null pointer means that there was no memory. The library keeps up
 * to five work buffers for each thread that called it; the last two functions give the idle ones back. */
RUV_API void* RUV_malloc(size_t size, int alignment);
RUV_API void RUV_free(void* buffer);
RUV_API void RUV_Free_Buffers(void);
RUV_API void RUV_Thread_Free_Buffers(void);

/* Options of the CBLAS functions. */
typedef enum CBLAS_ORDER { CblasRowMajor = 101, CblasColMajor = 102 } CBLAS_ORDER;
typedef enum CBLAS_TRANSPOSE { CblasNoTrans = 111, CblasTrans = 112, CblasConjTrans = 113 } CBLAS_TRANSPOSE;
typedef enum CBLAS_UPLO { CblasUpper = 121, CblasLower = 122 } CBLAS_UPLO;
typedef enum CBLAS_DIAG { CblasNonUnit = 131, CblasUnit = 132 } CBLAS_DIAG;
typedef enum CBLAS_SIDE { CblasLeft = 141, CblasRight = 142 } CBLAS_SIDE;
typedef CBLAS_ORDER CBLAS_LAYOUT;

/* Level 1: vectors. An increment may be negative: the vector then starts at the far end of its array. */
RUV_API double cblas_dasum(int N, const double* X, int incX);
RUV_API double cblas_dzasum(int N, const void* X, int incX);
RUV_API double cblas_dnrm2(int N, const double* X, int incX);
RUV_API double cblas_dznrm2(int N, const void* X, int incX);
RUV_API double cblas_ddot(int N, const double* X, int incX, const double* Y, int incY);
RUV_API void cblas_zdotc_sub(int N, const void* X, int incX, const void* Y, int incY, void* dotc);
RUV_API void cblas_zdotu_sub(int N, const void* X, int incX, const void* Y, int incY, void* dotu);
RUV_API void cblas_dcopy(int N, const double* X, int incX, double* Y, int incY);
RUV_API void cblas_zcopy(int N, const void* X, int incX, void* Y, int incY);
RUV_API void cblas_dswap(int N, double* X, int incX, double* Y, int incY);
RUV_API void cblas_zswap(int N, void* X, int incX, void* Y, int incY);
RUV_API void cblas_dscal(int N, double alpha, double* X, int incX);
RUV_API void cblas_zscal(int N, const void* alpha, void* X, int incX);
RUV_API void cblas_daxpy(int N, double alpha, const double* X, int incX, double* Y, int incY);
RUV_API void cblas_zaxpy(int N, const void* alpha, const void* X, int incX, void* Y, int incY);

/* The position, from 0, of the first element of largest or smallest magnitude (complex: |Re| + |Im|); 0 when N or incX
 * is not positive. */
RUV_API int cblas_idamax(int N, const double* X, int incX);
RUV_API int cblas_idamin(int N, const double* X, int incX);
RUV_API int cblas_izamax(int N, const void* X, int incX);
RUV_API int cblas_izamin(int N, const void* X, int incX);

/* Plane rotations: x := c x + s y, y := c y - s x, and their construction. */
RUV_API void cblas_drot(int N, double* X, int incX, double* Y, int incY, double c, double s);
RUV_API void cblas_drotg(double* a, double* b, double* c, double* s);
RUV_API void cblas_drotm(int N, double* X, int incX, double* Y, int incY, const double* P);
RUV_API void cblas_drotmg(double* d1, double* d2, double* b1, double b2, double* P);
RUV_API void zdrot(const int* N, void* ZX, const int* incX, void* ZY, const int* incY, const double* c,
                   const double* s);
RUV_API void zrotg_(void* ca, const void* cb, double* c, void* s);

#ifdef __cplusplus
}
#endif

#endif
