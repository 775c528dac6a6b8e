// Eigenvalues of general matrices and the steps on the way to them.
#include "lapack/nonsymmetric/nonsymmetric.h"

#include "support/lapack.h"

namespace ruv::test {

TEST(lanv2, standard_form_by_a_rotation) {
  const double tiny = 3e-320;
  const double cases[][4] = {{0, 1, -1, 0},
                             {1, 2, 0, 3},
                             {1, 0, 2, 3},
                             {1, 2, 3, 4},
                             {1, -2, 3, 4},
                             {1, 1, 1e-17, 1},
                             {1, 1, -1e-17, 1},
                             {0, 0, 0, 0},
                             {1e300, 1e299, 1, -1},
                             {2, 1, -0.25, 1},
                             {1, 1e-200, 1e200, 1 + 1e-15},
                             {tiny, 2 * tiny, -tiny, 3 * tiny}};
  for (const auto& m : cases) {
    double a = m[0], b = m[1], c = m[2], d = m[3];
    const standard_form f = lanv2(a, b, c, d);
    SCOPED_TRACE(testing::Message() << m[0] << " " << m[1] << " " << m[2] << " " << m[3]);
    EXPECT_NEAR(f.c * f.c + f.s * f.s, 1, 1e-15);
    EXPECT_TRUE(c == 0 || (a == d && (b < 0) != (c < 0)));
    EXPECT_EQ(f.first.re, a);
    EXPECT_EQ(f.second.re, d);
    EXPECT_EQ(f.first.im > 0, c != 0);
    EXPECT_EQ(f.second.im, -f.first.im);
    // (c -s; s c) (a b; c d) = m (c -s; s c)
    const wide scale = std::abs(wide(m[0])) + std::abs(wide(m[1])) + std::abs(wide(m[2])) + std::abs(wide(m[3]));
    const wide cs = f.c, sn = f.s, allowed = 8 * scale * 0x1p-52L + 4 * 0x1p-1074L;
    EXPECT_LE(std::abs(cs * a - sn * c - (m[0] * cs + m[1] * sn)), allowed);
    EXPECT_LE(std::abs(cs * b - sn * d - (m[1] * cs - m[0] * sn)), allowed);
    EXPECT_LE(std::abs(sn * a + cs * c - (m[2] * cs + m[3] * sn)), allowed);
    EXPECT_LE(std::abs(sn * b + cs * d - (m[3] * cs - m[2] * sn)), allowed);
  }
}

}  // namespace ruv::test
