// Keeps equal numbers equal in a dual-16 shader. A temporary of medium precision has 16 bits there,
// but the chip reads a constant register with all its 32. So after `t = 0.1` the code compares a
// half with a float, and finds that they differ:
//
//     t == 0.1    0.0999756 == 0.1
//
// Then the constant must lose the same bits. Three passes see to that, with what is declared here;
// u and v are constant registers:
//
//     t - 0.1          TZC_IMM2UNIFORM stores the number 0.1 as 0.0999756
//     t == 0.1, t - u  TZC_CGPREPROC copies the constant register to a temporary of 16 bits
//     u == v, u - v    TZC_READPORTFIX copies both, where the chip can read only one
//
// Integers lose bits in the same way: after `unsigned t = -1u` the code reads 0xffff.
#pragma once

#include "support/map.h"
#include "tzc/nur/nur.h"

namespace tzc {

// Whether the instruction finds out which of two floats is the greater, or whether they are equal.
bool comparesFloats(const NUR_Inst* inst);
// A sum of two floats is 0 for two that are equal but for the sign, so it finds that out, too.
bool sumsFloats(const NUR_Inst* inst);
inline bool findsEqualFloats(const NUR_Inst* inst) {
    return comparesFloats(inst) || sumsFloats(inst);
}

// Whether this source, one of the first two, meets a temporary of 16 bits in the other.
bool meetsHalf(const NUR_Inst* inst, uint32_t index);
// The half nearest to the float. A number outside the range of halves stays as it is, so that it
// remains on its side of 0.
uint32_t nearestHalf(uint32_t floatBits);
// Whether all that the instruction reads of this uniform are known numbers, which a half holds as
// they are.
bool holdsHalves(const NUR_Inst* inst, const NUR_Operand* uniform);

// The temporaries of 16 bits that hold the float of a constant register, and so may have lost bits.
class ShortenedCopies {
  public:
    explicit ShortenedCopies(TZC_MM* mm) : symbols_(mm) {}
    TZC_ERR find(const NUR_Shader* shader);
    bool contains(const NUR_Symbol* symbol) const { return symbols_.contains(symbol); }

  private:
    TZC_ERR note(const NUR_Inst* inst);

    Set<const NUR_Symbol*> symbols_;
};

// Whether the instruction must read a copy of 16 bits in place of this constant register. One of
// sources 0 and 1 is the register, and the other a temporary that has 16 bits.
bool seesLostBits(const NUR_Inst* inst, uint32_t index, const ShortenedCopies& copies);

}  // namespace tzc
