#include <ruvalis.h>
#include <stdio.h>

int main(void) {
  double x[] = {1, 2, 3}, y[] = {10, 20, 30};
  cblas_daxpy(3, 2.0, x, 1, y, 1);
  printf("%g %g %g\n", y[0], y[1], y[2]);
  return 0;
}
