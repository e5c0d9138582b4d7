// What constant propagation knows at one point of a walk through a block, and the step that takes
// this past an instruction.
#pragma once

#include <algorithm>
#include <optional>

#include "opt/common/hidden_regs.h"
#include "opt/common/trace.h"

namespace tzc {

inline constexpr uint32_t kTraceConstants = 0x4;

// The bits of a channel, and the scalar type that they were written or are read as. Those of a half
// are the bits of the float with the same value, so here no other type can read them.
struct TZC_CPF_CONST {
    uint32_t bits;
    uint32_t typeId;
};
using MaybeConstant = std::optional<TZC_CPF_CONST>;

struct TZC_CPF_CONST_KEY {
    uint32_t reg : 30;
    uint32_t channel : 2;
};
// No two keys have the same.
inline uint32_t tzcCPF_ConstKeyHash(TZC_CPF_CONST_KEY key) {
    return key.reg * NUR_CHANNEL_COUNT + key.channel;
}
inline bool tzcCPF_ConstKeyEqual(TZC_CPF_CONST_KEY a, TZC_CPF_CONST_KEY b) {
    return tzcCPF_ConstKeyHash(a) == tzcCPF_ConstKeyHash(b);
}

// The channels that are constant. Forgetting all of them costs nothing.
class ConstantChannels {
  public:
    explicit ConstantChannels(TZC_MM* mm) : regs_(mm), values_(mm), keys_(mm) {}

    TZC_ERR open(uint32_t regCount) {
        TZC_TRY(values_.reserve(uint64_t{regCount} * NUR_CHANNEL_COUNT));
        return regs_.resize(regCount);
    }
    void forgetAll() {
        ++age_;
        keys_.clear();
    }
    MaybeConstant get(TZC_CPF_CONST_KEY key) const {
        return hasAnyOf(key.reg) && nurEnableHas(regs_[key.reg].constant, key.channel)
                   ? MaybeConstant(valueOf(key))
                   : std::nullopt;
    }
    bool hasAnyOf(uint32_t reg) const { return regs_[reg].age == age_ && regs_[reg].constant; }
    void forget(uint32_t reg, uint32_t channels) { regs_[reg].constant &= ~channels; }
    // A value of unknown type counts as none.
    TZC_ERR set(TZC_CPF_CONST_KEY key, TZC_CPF_CONST constant) {
        Reg& reg = regs_[key.reg];
        if (reg.age != age_) reg = {age_, 0, 0};
        const uint32_t bit = 1u << key.channel;
        reg.constant =
            static_cast<uint8_t>(constant.typeId ? reg.constant | bit : reg.constant & ~bit);
        valueOf(key) = constant;
        if (reg.listed & bit) return TZC_OK;
        reg.listed |= bit;
        return keys_.push(key);
    }
    // All that are constant, and some that have been.
    const Vector<TZC_CPF_CONST_KEY>& keys() const { return keys_; }

  private:
    struct Reg {
        uint32_t age;      // the channels below count only while this is age_
        uint8_t constant;  // which have a value in values_
        uint8_t listed;    // in keys_
    };

    TZC_CPF_CONST& valueOf(TZC_CPF_CONST_KEY key) const {
        return values_.data()[tzcCPF_ConstKeyHash(key)];
    }

    Vector<Reg> regs_;
    Vector<TZC_CPF_CONST> values_;  // only reserved: regs_ says which hold something
    Vector<TZC_CPF_CONST_KEY> keys_;
    uint32_t age_ = 1;
};

// What all steps of the propagation share.
struct TZC_CPF {
    TZC_CPF(NUR_Shader* forShader, const TZC_HW_CONFIG* forHw, const HiddenRegs& allHidden,
            TZC_MM* memory, Trace forTrace)
        : shader(forShader),
          hw(forHw),
          mm(memory),
          trace(forTrace),
          hidden(allHidden),
          constants(memory) {}

    NUR_Shader* shader;
    const TZC_HW_CONFIG* hw;
    TZC_MM* mm;
    Trace trace;
    const HiddenRegs& hidden;
    ConstantChannels constants;
    uint32_t changeCount = 0;
};

enum class CpfMode {
    kRewrite,
    kAnalyze  // leaves the code as it is
};
// Takes cpf.constants past the instruction.
TZC_ERR tzcCPF_EvaluateInst(TZC_CPF& cpf, NUR_Inst* inst, CpfMode mode);

// Whether it may give a constant, or change, by what is known.
bool makesConstants(const TZC_CPF& cpf, const NUR_Inst* inst);

// ---- calculating

// The scalar in which values of the type are calculated; NUR_TYPE_UNKNOWN when they are not.
uint32_t tzcCPF_GetComponentType(uint32_t typeId);

bool isFoldable(const NUR_Inst* inst);
inline bool isSelection(uint32_t opcode) {
    return opcode == NUR_OP_CSELECT || opcode == NUR_OP_SELECT;
}
// One channel of the result, from what is known of that lane of each source.
std::optional<uint32_t> foldChannel(const NUR_Inst* inst,
                                    std::span<const MaybeConstant, 3> sources);
// Likewise for the condition.
std::optional<bool> foldCondition(const NUR_Inst* inst, std::span<const MaybeConstant, 3> sources);
// What the source makes of a value that it reads.
MaybeConstant applyModifiers(const NUR_Operand* source, TZC_CPF_CONST constant);

}  // namespace tzc
