// The operands of one ztSL instruction, as the emitter takes them. A failure goes to the emitter,
// which then writes nothing more.
#pragma once

#include "legacy/convert/conversion.h"

namespace tzc::convert {

// How many components a source has, when not a fixed number:
inline constexpr int8_t kByEnable = 0;   // one if it reads only one, else as many as are written
inline constexpr int8_t kBySymbol = -1;  // as many as what it names

// The type of the variable or parameter that the temp belongs to, without arrays; else the unknown
// type.
uint32_t declaredTypeOf(const Conversion& c, uint32_t temp);

class Operands {
  public:
    Operands(Conversion& conversion, Emitter& code) : c_(conversion), code_(code) {}

    Value source(const ztSL_INSTRUCTION& inst, uint32_t which, int countRule = kByEnable);
    Dest dest(const ztSL_INSTRUCTION& inst);

  private:
    Value fail(const char* what, uint32_t number);
    Value inRegister(uint32_t temp, uint32_t format, uint32_t precision);
    Value inSymbol(const NUR_Symbol* symbol, uint32_t offset);
    Value inUniform(const sl::Source& source);
    Value inOutput(const sl::Source& source, bool staysWhole);
    Value inSampler(const sl::Source& source);
    Value place(const ztSL_INSTRUCTION& inst, const sl::Source& source);
    Value indexed(const Value& value, uint32_t indexMode, uint32_t indexReg);
    uint32_t typeFor(const ztSL_INSTRUCTION& inst, uint32_t format, uint32_t count,
                     uint32_t packedCount) const;

    Conversion& c_;
    Emitter& code_;
};

}  // namespace tzc::convert
