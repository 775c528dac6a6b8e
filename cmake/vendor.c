/* Prints the vendor identification of this processor. */
#include <cpuid.h>
#include <stdio.h>

int main(void) {
  unsigned leaves, vendor[3];
  __cpuid(0, leaves, vendor[0], vendor[2], vendor[1]);
  return printf("%.12s", (const char*)vendor) != 12;
}
