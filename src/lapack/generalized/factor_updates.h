// Q and Z take the rotations of a reduction late: they are kept, one sequence after another, and applied to a strip of
// rows at a time. Each element sees what it would have seen at once. Without memory, or by choice, they are applied at
// once after all.
#pragma once

#include "core/blas.h"
#include "core/view.h"
#include "core/workspace.h"
#include "lapack/auxiliary/rotations.h"

namespace ruv {

template <class T>
class factor_updates {
 public:
  struct turn {
    double c;
    T s;
    turn(const rotation<T>& made) : c(made.c), s(made.s) {}
  };
  // Of rows p and p + 1, and of columns p + 1 and p, of the reduced matrices.
  struct turns {
    turn rows, columns;
  };

 private:
  struct sequence {
    index first, end;  // the places p, forward
    T factor;          // for column `end` of Z, before them
  };

  const index n, width;
  const matrix<T> q, z;
  const bool forward;
  const workspace<turns> memory;
  const workspace<sequence> kept;
  index count = 0;

  void turn_q(range rows, index p, const turn& t) const {
    rot(rows.count, &q(rows.first, p), 1, &q(rows.first, p + 1), 1, t.c, conj(t.s));
  }
  void turn_z(range rows, index p, const turn& t) const {
    rot(rows.count, &z(rows.first, p + 1), 1, &z(rows.first, p), 1, t.c, t.s);
  }

 public:
  // Keeps `width` sequences and applies them to as many rows at a time, or none where that is 0.
  factor_updates(index n, index width, bool forward, matrix<T> q, matrix<T> z)
      : n(n), width(width), q(q), z(z), forward(forward), memory(n * width), kept(width) {}

  bool keeps() const { return memory && kept; }
  turns& at(index p) { return memory[count * n + p]; }  // of the sequence that is being made

  // Ends a sequence.
  void keep(index first, index end, T factor = T(1)) {
    kept[count++] = {first, end, factor};
    if (count == width) apply();
  }

  void apply() {
    for (const bool to_q : {true, false}) {
      if (!(to_q ? q : z)) continue;
      for (const range rows : blocks(count ? n : 0, width))
        for (index k = 0; k < count; ++k) {
          const auto& [first, end, factor] = kept[k];
          if (!to_q && !(factor == T(1))) scal(rows.count, factor, &z(rows.first, end), 1);
          for (index i = first; i < end; ++i) {
            const index p = forward ? i : first + end - 1 - i;
            const turns& t = memory[k * n + p];
            to_q ? turn_q(rows, p, t.rows) : turn_z(rows, p, t.columns);
          }
        }
    }
    count = 0;
  }

  // Multiplies a column of Z.
  void scale_column(index j, T factor) {
    if (factor == T(1)) return;
    if (keeps()) return keep(j, j, factor);
    if (z) scal(n, factor, z.column(j), 1);
  }

  // At once; what is kept has been applied.
  void turn_rows(index p, const turn& t) const {
    if (q) turn_q({0, n}, p, t);
  }
  void turn_columns(index p, const turn& t) const {
    if (z) turn_z({0, n}, p, t);
  }
};

}  // namespace ruv
