// What the levels share in level 1, to the last bit.
#include "support/judge.h"
#include "support/levels.h"
#include "support/memory.h"

namespace ruv::test {

TEST(level1, axpy_fuses_at_avx2_only) {
  for (const kernels& k : levels()) {
    const double x = 1 + 0x1p-30;
    double y = -(1 + 0x1p-29);
    k.daxpy(1, x, &x, 1, &y, 1);
    EXPECT_EQ(y, k.level == std::string("avx2") ? 0x1p-60 : 0) << k.level;
  }
}

}  // namespace ruv::test
