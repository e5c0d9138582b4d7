// What constant propagation knows at one point of a walk through a block, and the step that takes
// this past an instruction.
#pragma once

#include <algorithm>
#include <optional>

#include "opt/common/hidden_regs.h"
#include "opt/common/trace.h"

namespace tzc {

inline constexpr uint32_t kTraceConstants = 0x4;

// The bits of a channel, and the scalar type that they were written or are read as.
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
    explicit ConstantChannels(TZC_MM* mm) : cells_(mm), keys_(mm) {}

    TZC_ERR open(uint32_t regCount) {
        return cells_.resize(uint64_t{regCount} * NUR_CHANNEL_COUNT);
    }
    void forgetAll() {
        ++age_;
        keys_.clear();
    }
    MaybeConstant get(TZC_CPF_CONST_KEY key) const {
        const Cell& cell = cells_[tzcCPF_ConstKeyHash(key)];
        return cell.age == age_ && cell.constant.typeId ? MaybeConstant(cell.constant)
                                                        : std::nullopt;
    }
    bool hasAnyOf(uint32_t reg) const {
        const Cell* cell = &cells_[reg * NUR_CHANNEL_COUNT];
        return std::any_of(cell, cell + NUR_CHANNEL_COUNT, [this](const Cell& channel) {
            return channel.age == age_ && channel.constant.typeId;
        });
    }
    void forget(TZC_CPF_CONST_KEY key) {
        cells_[tzcCPF_ConstKeyHash(key)].constant.typeId = NUR_TYPE_UNKNOWN;
    }
    TZC_ERR set(TZC_CPF_CONST_KEY key, TZC_CPF_CONST constant) {
        Cell& cell = cells_[tzcCPF_ConstKeyHash(key)];
        cell.constant = constant;
        return std::exchange(cell.age, age_) == age_ ? TZC_OK : keys_.push(key);
    }
    // All that are constant, and some that have been.
    const Vector<TZC_CPF_CONST_KEY>& keys() const { return keys_; }

  private:
    struct Cell {
        TZC_CPF_CONST constant;
        uint32_t age;
    };

    Vector<Cell> cells_;
    Vector<TZC_CPF_CONST_KEY> keys_;
    uint32_t age_ = 1;
};

struct TZC_CPF {
    TZC_CPF(NUR_Shader* forShader, const TZC_HW_CONFIG* forHw, TZC_MM* memory, Trace forTrace)
        : shader(forShader),
          hw(forHw),
          mm(memory),
          trace(forTrace),
          hidden(memory),
          constants(memory) {}

    NUR_Shader* shader;
    const TZC_HW_CONFIG* hw;
    TZC_MM* mm;
    Trace trace;
    HiddenRegs hidden;
    ConstantChannels constants;
    bool isChanged = false;
};

enum class CpfMode {
    kRewrite,
    kAnalyze
};
TZC_ERR tzcCPF_EvaluateInst(TZC_CPF& cpf, NUR_Inst* inst, CpfMode mode);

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
