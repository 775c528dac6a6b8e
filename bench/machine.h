// What this core can do, measured next to each benchmark, so that a result is a share of it and not a time.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstddef>

namespace ruv::bench {

double peak_flops();                     // fused multiply-adds in full vectors, two operations each
double two_lane_flops();                 // separate multiplies and adds of two doubles
double reading_rate(std::size_t bytes);  // bytes per second, reading that many again and again
// The same for the columns of a triangle where they lie, in a matrix of order n whose elements have so many bytes.
double triangle_reading_rate(bool upper, std::size_t n, std::size_t element);

// How long the work takes. What is short is repeated.
template <class Work>
double seconds(int repeats, Work work) {
  using clock = std::chrono::steady_clock;
  const auto start = clock::now();
  for (int r = 0; r < repeats; ++r) work();
  return std::chrono::duration<double>(clock::now() - start).count() / repeats;
}

// The same of the shortest of many runs.
template <class Work>
double best_time(benchmark::State& state, int repeats, Work work) {
  double best = 1e300;
  for (auto _ : state) best = std::min(best, seconds(repeats, work));
  return best;
}

// Percent of the core's peak.
template <class Work>
void share_of_peak(benchmark::State& state, double flops, Work work, double (*peak)() = peak_flops) {
  const double before = peak(), best = best_time(state, flops < 1e5 ? 100 : 1, work), after = peak();
  state.counters["GF/s"] = flops / best * 1e-9;
  state.counters["%peak"] = 100 * flops / best / (before > after ? before : after);
}

// Percent of the rate at which memory of this size can be read.
template <class Work>
void share_of_reading(benchmark::State& state, double bytes, Work work) {
  const double before = reading_rate(bytes), best = best_time(state, bytes < 1e6 ? 20 : 1, work),
               after = reading_rate(bytes);
  state.counters["GB/s"] = bytes / best * 1e-9;
  state.counters["%read"] = 100 * bytes / best / (before > after ? before : after);
}

}  // namespace ruv::bench
