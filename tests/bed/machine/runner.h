// One thread that runs machine code.
#pragma once

#include <optional>

#include "bed/machine/machine.h"

// How an operation reads the bits of its operands. While it computes, a half is a float and a
// narrow integer is extended.
struct McFormat {
    bool isFloat, isSigned;
    uint32_t width;

    static McFormat of(uint32_t dataType);
    // What a dual-16 shader keeps of it in a register that both threads share.
    McFormat halved() const { return {isFloat, isSigned, width < 16 ? width : 16}; }
    uint32_t widen(uint32_t stored) const;
    uint32_t narrow(uint32_t value, bool truncates = false) const;
};
inline constexpr McFormat kMcFloat = {true, false, 32}, kMcInt = {false, true, 32},
                          kMcUint = {false, false, 32};

// Arithmetic gives no denormal number, and neither do loads and stores of floats, unless the
// instruction keeps them.
uint32_t resultBits(const TZC_MC_DECODED_INST& inst, float value);

class McRunner {
  public:
    // The memory is that of `group`, the first thread of the work group.
    McRunner(McMachine& machine, McMachine& group, std::span<const TZC_MC_INST> code,
             uint32_t endPc, bool allowNops);

    bool hasEnded() const;
    // Runs one instruction; true when that was a barrier. A failure ends the thread.
    bool advance();
    // Threads that run in step take the instruction first that is the least.
    std::pair<int, uint32_t> position() const { return {-static_cast<int>(callers_.size()), pc_}; }
    // Whether an instruction reads a picture with several levels, and leaves it to the neighbours
    // which.
    bool choosesLevel(uint32_t pc);
    // A source of an instruction, with what this thread has in its registers.
    McChannels sourceOf(uint32_t pc, uint32_t number = 0);
    // What the next one gives that the neighbours have a say in.
    void giveDerivative(const McChannels& value) { derivative_ = value; }
    // How the coordinate changes from pixel to pixel, for the level of the next picture.
    void giveGradients(const McChannels& x, const McChannels& y) { gradients_ = {{x, y}}; }
    void fail(const std::string& reason);
    const McRunResult& result() const { return result_; }

  private:
    // ---- machine.cpp: control flow and operands
    void step();
    void leaveToOtherThread();
    // features.cpp
    void requireFeatures() const;
    void requireWidth() const;
    void requireMarkBefore(uint32_t target) const;
    // Until a register has what was loaded into it.
    void waitFor(uint32_t reg);
    void jump(const TZC_MC_SRC& target);
    void branch();

    McFormat format() const { return McFormat::of(inst_.control.dataType); }
    uint32_t laneCount() const;
    bool isWritten(uint32_t channel) const { return inst_.dest.writeMask >> channel & 1; }
    uint32_t indexed(uint32_t reg, uint32_t relative) const;
    McChannels& temp(uint32_t reg, uint32_t relative);
    McChannels readRegister(const TZC_MC_SRC& src);
    // A source as the operation sees it.
    McChannels read(uint32_t number, McFormat format);
    McChannels read(uint32_t number) { return read(number, format()); }
    // A value that is only passed on: of whatever type, all its bits.
    McFormat formatOfCopy(uint32_t number) const;
    void write(McChannels value, McFormat format);
    void write(const McChannels& value) { write(value, format()); }
    void spoilDest(uint32_t bits = UINT32_MAX);

    // ---- compute.cpp
    // In each channel, on the first one or two sources.
    std::array<bool, 4> condition();
    void choose();
    void writeAddress();
    void convert();
    void shuffleBytes();
    void compute();
    void dotProduct(uint32_t size);
    void computeScalar();

    // ---- memory.cpp
    // False when the instruction is no access to memory, images, textures or attributes.
    bool access();
    uint32_t& wordAt(uint32_t address);
    uint32_t address();
    bool mayTouch(uint32_t first, uint32_t bytes);
    void loadOrStore(bool isStore);
    void atomic();
    void accessImage();
    void sample();
    void accessAttributes();

    McMachine& machine_;
    McMachine& group_;
    std::span<const TZC_MC_INST> code_;
    uint32_t endPc_;
    bool allowNops_;
    TZC_MC_CODEC codec_;
    TZC_MC_DECODED_INST inst_;
    uint32_t lane_ = 0;  // of packed components
    std::optional<McChannels> derivative_;
    std::optional<std::array<McChannels, 2>> gradients_;
    std::vector<uint32_t> callers_;
    uint32_t pc_ = 0, nextPc_ = 0;
    uint32_t clock_ = 0;
    std::vector<uint32_t> readyAt_;  // each register that was touched
    McRunResult result_;
};
