/* A first look at Ruvalis: vectors in, results out.
 *
 * Build it against an installed library with
 *   cc demo.c $(pkg-config --cflags --libs ruvalis) -lm */
#include <math.h>
#include <ruvalis.h>
#include <stdio.h>

int main(void) {
  /* Vectors live in your own arrays. An increment says how far apart their elements are. */
  double x[] = {3, 0, 4, 0};
  double y[] = {1, 1, 1, 1};

  printf("length of (3, 4):        %g\n", cblas_dnrm2(2, x, 2));
  printf("x . y:                   %g\n", cblas_ddot(4, x, 1, y, 1));

  cblas_daxpy(4, 2.0, x, 1, y, 1); /* y := 2 x + y */
  printf("2 x + y:                 %g %g %g %g\n", y[0], y[1], y[2], y[3]);

  /* Complex numbers are pairs of doubles. */
  double z[] = {1, 2, 3, -1}, dot[2];
  cblas_zdotc_sub(2, z, 1, z, 1, dot);
  printf("z^H z:                   %g%+gi\n", dot[0], dot[1]);

  /* Work buffers are kept for the next call; this gives them back. */
  RUV_Free_Buffers();
  return 0;
}
