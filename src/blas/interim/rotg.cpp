#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void drotg(double*, double*, double*, double*) {}
void zrotg(cplx*, const cplx*, double*, cplx*) {}
void drotm(index, double*, index, double*, index, const double*) {}
void drotmg(double*, double*, double*, double, double*) {}

}  // namespace ruv::RUV_LEVEL
