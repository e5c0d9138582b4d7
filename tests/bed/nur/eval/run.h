// One invocation of a shader.
#pragma once

#include <functional>
#include <optional>
#include <span>

#include "bed/nur/eval/ops.h"
#include "bed/nur/eval/state.h"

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
    void shortenResult();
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
        std::optional<uint32_t> vertex = {};
    };
    Place placeOf(const NUR_Operand* operand);
    // Element `offset` from the place on; a value of several registers has further parts.
    EvalRegister& registerAt(const Place& place, uint32_t offset = 0, uint32_t part = 0);
    uint32_t indexValue(const EvalWord& word, uint32_t typeId) const;
    // The first register as the operation sees it: swizzled, with modifiers.
    EvalRegister read(const NUR_Operand* operand);
    bool hasSource(uint32_t index) const;
    // As read() gives it, but halves as floats.
    EvalRegister readWide(const NUR_Operand* operand);
    // The same of a source; undefined when there is none.
    EvalRegister source(uint32_t index);
    uint32_t address(uint32_t index);
    // Into the channels that are enabled.
    void write(const NUR_Operand* dest, const EvalRegister& value, uint32_t offset = 0);
    // The same for the instruction's destination, after its modifier; halves are given as floats.
    void writeResult(EvalRegister value);
    bool isWritten(uint32_t channel) const { return inst_->dest->swizzle >> channel & 1; }
    EvalType typeOf(const NUR_Operand* operand) const;
    uint32_t regCountOf(uint32_t typeId) const;
    // Values that take registers as they are: arrays, structs and matrices.
    bool isAggregate(uint32_t typeId) const;
    void copyRegisters(const NUR_Operand* dest, const NUR_Operand* from);

    // ---- numbers.cpp: operands of any type, taken apart into their components
    struct Numbers {
        EvalShape shape;
        // Channel after channel. What has fewer registers than the result is repeated.
        std::array<EvalNumber, 32> all = {};
        uint32_t size() const { return shape.groups * 4 * shape.lanes; }
        const EvalNumber& operator[](uint32_t i) const { return all[i % size()]; }
    };
    EvalShape shapeOf(const NUR_Operand* operand) const;
    EvalRegister swizzled(const NUR_Operand* operand, const Place* place, uint32_t part);
    // Swizzled, with modifiers. `place` is that of a register that the operand does not name
    // itself.
    Numbers numbers(const NUR_Operand* operand, const EvalShape& shape,
                    const Place* place = nullptr);
    Numbers numbers(const NUR_Operand* operand) { return numbers(operand, shapeOf(operand)); }
    // With as many components in a channel as the result has: registers have no type.
    Numbers numbersLike(const NUR_Operand* operand, const EvalShape& result,
                        const Place* place = nullptr);
    void writeNumbers(const NUR_Operand* dest, const Numbers& value, const Place* place = nullptr);
    struct Computed {
        EvalNumber number;
        bool isKept = false;  // the destination had it before

        Computed(EvalNumber number, bool isKept = false) : number(number), isKept(isKept) {}
    };
    // Gives each written component compute(its place, how many come before it), and applies the
    // destination's modifier to floats that are new.
    void computeEach(const std::function<Computed(uint32_t place, uint32_t ordinal)>& compute);

    // ---- inst.cpp: what instructions compute
    void compute();
    void computeChannels();
    void compare();
    void select();
    void convert();
    void moveElement();
    void moveAttribute();
    void shuffleBytes();
    void insertBits();
    void computeFactors();
    void computeArc();
    // Whether the condition holds for each component of the compared sources: 0 or 1.
    Numbers conditions();

    // ---- vector.cpp: vectors, matrices and the functions of the library
    bool computeVector();
    void multiplyMatrices();
    void intrinsic();

    // ---- memory.cpp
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
    void visitAggregate(const Access& access);
    template <class Access>
    void visitComponents(const EvalShape& shape, const Access& access);
    uint32_t accessAddress(bool hasOffset = true);
    void load();
    void store();
    void atomic();

    // ---- texture.cpp: textures and images
    // False when the instruction is none of these.
    bool accessResource();
    Texture textureOf(const NUR_Operand* sampler);
    void sample();
    void queryTexture(uint32_t intrinsic, const NUR_Operand* texture,
                      const EvalRegister& coordinate);
    void querySampler();
    void accessImage();
    // By the functions of the library, which count slices and know the size.
    void fetchTexel(std::span<NUR_Operand* const> args);
    void callImage(uint32_t intrinsic, std::span<NUR_Operand* const> args);
    void accessTexel(std::optional<uint32_t> address, uint32_t format, const NUR_Operand* stored);
    void accessSplitTexel(std::array<uint32_t, 2> halves, uint32_t words,
                          const NUR_Operand* stored);
    void queryImage();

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
