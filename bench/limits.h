#pragma once

namespace ruv::bench {

void compare_limits();  // prints the table

}  // namespace ruv::bench
