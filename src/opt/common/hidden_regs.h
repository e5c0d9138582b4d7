// Registers with accesses that the analyses do not see, which the optimiser therefore leaves alone:
// indexes, arrays and matrices that an operand indexes or takes as a whole, what other invocations
// share, what is bound to a hardware register, what a library shares with callers to come, and what
// a debugger looks at.
//
// Every other register is read and written only by operands that name it, and by LDARR, STARR and
// COPY.
#pragma once

#include "analysis/def_use/def_use.h"
#include "opt/common/code.h"
#include "support/vector.h"

namespace tzc {

class HiddenRegs {
  public:
    explicit HiddenRegs(TZC_MM* mm) : kinds_(mm) {}

    // Looks through the whole shader. A register that is made later counts as not hidden.
    TZC_ERR find(NUR_Shader* shader);
    // The same, and notes in `du` when there are none. Then the next call does not look again:
    // passes that keep `du` up add no hidden accesses. `du` may be null.
    TZC_ERR findAndNote(NUR_Shader* shader, TZC_DU_INFO* du);

    bool hasAny() const { return hasAny_; }
    // Whether writes must stay, as somebody may read the place unseen, be it only a debugger. A
    // place is a register, some of them, or an operand.
    template <class Place>
    bool has(const Place& place) const {
        return hasAny_ && isAny(place, kUnseen | kDebugged);
    }
    // Whether the value may change unseen. A debugger changes none. So behind `MOV t, 5`, where it
    // looks at t, this is false: the move stays, but readers of t may read 5 instead.
    template <class Place>
    bool isUnseen(const Place& place) const {
        return hasAny_ && isAny(place, kUnseen);
    }

  private:
    enum Kind : uint8_t {
        kUnseen = 1,
        kDebugged = 2
    };

    bool isAny(uint32_t reg, uint32_t kinds) const {
        return reg < kinds_.size() && kinds_[reg] & kinds;
    }
    bool isAny(const Regs& regs, uint32_t kinds) const;
    // Whether it names its registers in a way that regOf() does not know.
    static bool namesOtherwise(const NUR_Operand* operand) {
        return operand->kind == NUR_OPND_VIRREG || operand->symbol->kind == NUR_SYM_FIELD;
    }
    bool isAny(const NUR_Operand* operand, uint32_t kinds) const {
        return namesSymbol(operand->kind) &&
               (namesOtherwise(operand) || isAny(regOf(operand), kinds));
    }
    void look(NUR_Shader* shader, const NUR_Inst* inst, const NUR_Operand* operand);
    void hide(uint32_t first, uint32_t count, Kind kind = kUnseen);
    void hideVariable(const NUR_Symbol* symbol);
    void hideInterface(const NUR_Shader* shader);

    Vector<uint8_t> kinds_;  // by register
    bool hasAny_ = false;
};

}  // namespace tzc
