// One invocation of a shader.
#pragma once

#include <optional>

#include "bed/eval_ops.h"
#include "bed/eval_state.h"

class EvalRun {
  public:
    EvalRun(NUR_Shader* shader, const EvalInput& input, EvalMemory& memory);

    // Goes on to the end, or to the next barrier; false at the end. Never throws.
    bool run();
    void fail(const std::string& error);
    EvalResult finish();

  private:
    struct Frame {
        NUR_Function* function;
        NUR_Inst* call;              // null for the main function
        const NUR_Parameters* args;  // of the call, when it came with them
        const NUR_Label* label;      // of the caller's block
    };

    // ---- eval.cpp: control flow and operands
    void step();
    void enter(NUR_Function* function, NUR_Inst* call);
    void leave();
    void jump();
    bool isJumpTaken();
    void enterLabel();
    void choosePhis();
    void passArguments(const NUR_Function* callee, const NUR_Parameters* args, bool isReturn);
    std::string describe(const std::string& what) const;

    struct Place {
        const NUR_Symbol* symbol;  // null for a hardware register
        uint32_t offset;           // or the hardware register
        uint32_t shift;            // the channel at which the value starts
    };
    Place placeOf(const NUR_Operand* operand);
    EvalRegister& registerAt(const Place& place, uint32_t offset = 0);
    uint32_t indexValue(const EvalWord& word, uint32_t typeId) const;
    // As the operation sees it: swizzled, with modifiers.
    EvalRegister read(const NUR_Operand* operand);
    EvalRegister readFrom(const NUR_Operand* operand, const EvalRegister& value, uint32_t shift);
    // A source as read() gives it; undefined when there is none.
    EvalRegister source(uint32_t index);
    uint32_t address(uint32_t index);
    // Into the channels that are enabled.
    void write(const NUR_Operand* dest, const EvalRegister& value, uint32_t offset = 0);
    // The same for the instruction's destination, after its modifier.
    void writeResult(EvalRegister value);
    bool isWritten(uint32_t channel) const { return inst_->dest->swizzle >> channel & 1; }
    EvalType typeOf(const NUR_Operand* operand) const;
    uint32_t regCountOf(uint32_t typeId) const;
    // Values that take registers as they are: arrays, structs and matrices.
    bool isAggregate(uint32_t typeId) const;
    void copyRegisters(const NUR_Operand* dest, const NUR_Operand* from);

    // ---- eval_inst.cpp: what instructions compute
    void compute();
    void computeChannels();
    void compare();
    void select();
    void convert();
    void moveElement();
    void insertBits();
    void computeFactors();
    std::array<EvalWord, 4> conditions();

    // ---- eval_vector.cpp: vectors, matrices and the functions of the library
    bool computeVector();
    void multiplyMatrices();
    void intrinsic();

    // ---- eval_memory.cpp
    // How a matrix or an array lies in memory, in bytes.
    struct MemoryLayout {
        uint32_t matrixStride = 0;
        bool isRowMajor = false;
        uint32_t arrayStride = 0;
    };
    template <class Access>
    void visitWords(uint32_t typeId, uint32_t address, uint32_t reg, MemoryLayout layout,
                    const Access& access);
    template <class Access>
    void visitMemory(const Access& access);
    void load();
    void store();
    void atomic();

    NUR_Shader* shader_;
    const EvalInput& input_;
    EvalState state_;
    EvalResult result_;
    std::vector<Frame> frames_;
    NUR_Inst* inst_ = nullptr;
    NUR_Inst* next_ = nullptr;
    const NUR_Parameters* args_ = nullptr;  // of the call that comes next
    const NUR_Label* label_ = nullptr;      // of the block that runs
    const NUR_Label* previousLabel_ = nullptr;
};
