/*
 * Interprets a program of MC instructions on the registers and memory of an McMachine. The run
 * loop decodes the instruction at pc_ into inst_, and step() passes it on by opcode. The handlers
 * fetch operands through read(), which applies swizzle and modifiers, and most put their result
 * through write(), which applies saturation and the write mask. Control flow works by changing
 * nextPc_ before the loop takes it over. Registers hold raw 32-bit words, which are seen as floats
 * or integers as each instruction demands. The first failure is kept in result_ and ends the run
 * after the current step.
 */
#include "machine.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <numbers>
#include <optional>

#include "support/dumper.h"

namespace {

// Holds for temps and uniforms alike. The constructor sizes both by it and indexed() checks
// against it, so the two have to agree.
constexpr uint32_t kRegisterCount = 512;
// Turns an endless loop into an error instead of a hanging test.
constexpr uint32_t kMaxSteps = 1'000'000;

// Reinterprets the bits without converting: 0x3F800000 is 1.0.
float asFloat(uint32_t bits) {
    return std::bit_cast<float>(bits);
}
uint32_t bitsOf(float value) {
    return std::bit_cast<uint32_t>(value);
}
int32_t asInt(uint32_t bits) {
    return static_cast<int32_t>(bits);
}

// Truncates; what does not fit becomes the nearest value that does.
uint32_t floatToInt(double value, bool isSigned) {
    // NaN has to go first, since clamping keeps it and casting it to an integer is undefined.
    if (std::isnan(value)) return 0;
    // Doubles hold both limits exactly; a float would round 4294967295 up to 4294967296.
    const double low = isSigned ? -2147483648.0 : 0.0;
    const double high = isSigned ? 2147483647.0 : 4294967295.0;
    // The detour through int64_t keeps negative results defined: -1.5 becomes -1 and then
    // 0xFFFFFFFF if signed, and 0 if unsigned.
    return static_cast<uint32_t>(static_cast<int64_t>(std::clamp(std::trunc(value), low, high)));
}

// Whether a and b, or a alone, meet a condition; nothing for conditions that are not known.
std::optional<bool> holds(uint32_t condition, uint32_t type, uint32_t a, uint32_t b) {
    // One switch serves floats, signed and unsigned integers, as the type of the arguments picks
    // the comparison. With a NaN the comparisons fail except for NE and NZ, which hold.
    const auto compare = [&](auto x, auto y) -> std::optional<bool> {
        const decltype(x) zero = 0;
        switch (condition) {
            case MC_COND_ALWAYS:
                return true;
            case MC_COND_GT:
                return x > y;
            case MC_COND_LT:
                return x < y;
            case MC_COND_GE:
                return x >= y;
            case MC_COND_LE:
                return x <= y;
            case MC_COND_EQ:
                return x == y;
            case MC_COND_NE:
                return x != y;
            case MC_COND_NOT:
                return x == zero;
            case MC_COND_NZ:
                return x != zero;
            case MC_COND_GEZ:
                return x >= zero;
            case MC_COND_GZ:
                return x > zero;
            case MC_COND_LEZ:
                return x <= zero;
            case MC_COND_LZ:
                return x < zero;
            default:
                return std::nullopt;
        }
    };
    // Floats leave here, so the bitwise conditions and the carry below give no result for them.
    if (type == MC_TYPE_F32) return compare(asFloat(a), asFloat(b));
    switch (condition) {
        case MC_COND_AND:
            return (a & b) != 0;
        case MC_COND_OR:
            return (a | b) != 0;
        case MC_COND_XOR:
            return (a ^ b) != 0;
        case MC_COND_UC:
            // Holds when the unsigned sum carries: 0xFFFFFFFF + 1 wraps to 0, which is less than
            // a.
            return a + b < a;
        default:
            return type == MC_TYPE_S32 ? compare(asInt(a), asInt(b)) : compare(a, b);
    }
}

// By IEEE rules infinity times zero is NaN. With infX0To0 set it is 0, whichever side the zero is
// on.
float multiply(float a, float b, bool infX0To0) {
    const bool infX0 = (std::isinf(a) && b == 0) || (a == 0 && std::isinf(b));
    return infX0To0 && infX0 ? 0.0f : a * b;
}

// The casts to Int decide between sign and zero extension, and a sum of 64 bits cannot overflow.
// 0x7FFFFFFF + 1 stays 0x7FFFFFFF when signed and becomes 0x80000000 when unsigned.
template <class Int>
uint32_t saturatingAdd(uint32_t a, uint32_t b) {
    const int64_t sum = int64_t{static_cast<Int>(a)} + static_cast<Int>(b);
    return static_cast<uint32_t>(
        std::clamp<int64_t>(sum, std::numeric_limits<Int>::min(), std::numeric_limits<Int>::max()));
}

// One channel of an operation on floats.
std::optional<float> floatOp(const TZC_MC_DECODED_INST& inst, float a, float b, float c) {
    switch (inst.opcode) {
        case MC_OP_ADD:
            return a + b;
        case MC_OP_MUL:
        case MC_OP_NORM_MUL:
            return multiply(a, b, inst.control.infX0To0);
        case MC_OP_MAD:
            return multiply(a, b, inst.control.infX0To0) + c;
        case MC_OP_FMA:
            // Rounds once, after the addition, and takes no notice of infX0To0.
            return std::fma(a, b, c);
        case MC_OP_FRC:
            // Measured from the floor, so the result of -0.25 is 0.75.
            return a - std::floor(a);
        case MC_OP_FLOOR:
            return std::floor(a);
        case MC_OP_CEIL:
            return std::ceil(a);
        case MC_OP_SIGN:
            // Both zeros and NaN give 0.
            return a > 0 ? 1.0f : a < 0 ? -1.0f : 0.0f;
        default:
            return std::nullopt;
    }
}

// One channel of an operation on 32-bit integers.
std::optional<uint32_t> intOp(uint32_t opcode, bool isSigned, uint32_t a, uint32_t b, uint32_t c) {
    switch (opcode) {
        case MC_OP_ADD:
            // Operands stay unsigned so that overflow wraps. The low 32 bits of sums and products
            // are the same for signed and unsigned values, so isSigned is not needed.
            return a + b;
        case MC_OP_IADDSAT:
            return isSigned ? saturatingAdd<int32_t>(a, b) : saturatingAdd<uint32_t>(a, b);
        case MC_OP_IMULLO0:
            return a * b;
        case MC_OP_IMADLO0:
            return a * b + c;
        // The high half does depend on the sign: 0xFFFFFFFF times 2 gives 0xFFFFFFFF when signed,
        // as the product is -2, and 1 when unsigned.
        case MC_OP_IMULHI0:
            return isSigned ? static_cast<uint32_t>(int64_t{asInt(a)} * asInt(b) >> 32)
                            : static_cast<uint32_t>(uint64_t{a} * b >> 32);
        case MC_OP_IDIV0:
        case MC_OP_IMOD0: {
            // No result here makes compute() report an error, where the C++ division would be
            // undefined.
            if (b == 0) return std::nullopt;
            // In 64 bits the lowest int32_t divided by -1 does not overflow; it gives 0x80000000
            // after the cast. A remainder takes the sign of x: -7 % 3 is -1.
            const int64_t x = isSigned ? int64_t{asInt(a)} : int64_t{a};
            const int64_t y = isSigned ? int64_t{asInt(b)} : int64_t{b};
            return static_cast<uint32_t>(opcode == MC_OP_IDIV0 ? x / y : x % y);
        }
        case MC_OP_IABS:
            return isSigned && asInt(a) < 0 ? 0 - a : a;
        case MC_OP_LSHIFT:
            // Only the low five bits of the count matter, so 33 shifts by 1. C++ leaves shifts of
            // 32 and more undefined.
            return a << (b & 31);
        case MC_OP_RSHIFT:
            return isSigned ? static_cast<uint32_t>(asInt(a) >> (b & 31)) : a >> (b & 31);
        default:
            return std::nullopt;
    }
}

// Works on bits whatever the data type is, so compute() tries it before the operations on floats
// and integers.
std::optional<uint32_t> bitOp(uint32_t opcode, uint32_t a, uint32_t b) {
    switch (opcode) {
        case MC_OP_AND:
            return a & b;
        case MC_OP_OR:
            return a | b;
        case MC_OP_XOR:
            return a ^ b;
        case MC_OP_NOT:
            return ~a;
        default:
            return std::nullopt;
    }
}

// The operations of the unit that computes one value at a time.
std::optional<float> scalarOp(uint32_t opcode, float a, float b, bool anglesInPi) {
    // The argument counts in units of pi on the newer unit and of half pi otherwise: the sine is 1
    // at 0.5 with the first and at 1 with the second.
    const double angle = a * std::numbers::pi * (anglesInPi ? 1.0 : 0.5);
    switch (opcode) {
        case MC_OP_RCP:
            return 1.0f / a;
        case MC_OP_RSQ:
            return 1.0f / std::sqrt(a);
        case MC_OP_SQRT:
            return std::sqrt(a);
        case MC_OP_EXP:
            return std::exp2(a);
        case MC_OP_LOG:
            return std::log2(a);
        case MC_OP_SIN:
            return static_cast<float>(std::sin(angle));
        case MC_OP_COS:
            return static_cast<float>(std::cos(angle));
        case MC_OP_DIV:
            return a / b;
        default:
            return std::nullopt;
    }
}

// On a chip with TZC_HW_DIV_TRIG_PI these write two channels whose product is the result; see
// computeScalar().
bool givesTwoFactors(uint32_t opcode) {
    return opcode == MC_OP_SIN || opcode == MC_OP_COS || opcode == MC_OP_LOG || opcode == MC_OP_DIV;
}

// 0 stands for any opcode that is not a dot product, and compute() uses it as a false condition.
uint32_t dotProductSize(uint32_t opcode) {
    switch (opcode) {
        case MC_OP_DP2:
        case MC_OP_NORM_DP2:
            return 2;
        case MC_OP_DP3:
        case MC_OP_NORM_DP3:
            return 3;
        case MC_OP_DP4:
        case MC_OP_NORM_DP4:
            return 4;
        default:
            return 0;
    }
}

// Runs one program. A step that fails sets the error, and nothing after it counts.
class Runner {
  public:
    // The machine is held by reference, so what the program does to registers and memory is still
    // there after the run.
    Runner(McMachine& machine, std::span<const TZC_MC_INST> code) : machine_(machine), code_(code) {
        tzcMC_BeginCodec(&codec_, &machine.caps, 0, 0);
    }

    McRunResult run(uint32_t endPc, bool allowNops) {
        // endPc itself is still run. Being just past it ends the program only when no call is
        // open, because a subroutine may start at exactly that place.
        while (!result_.killed && (pc_ != endPc + 1 || !callers_.empty())) {
            // Jump targets are not checked when they are set, so this has to come before the code
            // is read.
            if (pc_ >= code_.size()) {
                return fail("the program leaves its code"), result_;
            }
            if (++result_.steps > kMaxSteps) return fail("the program does not end"), result_;
            const TZC_MC_INST& words = code_[pc_];
            if (!tzcMC_DecodeInst(&codec_, &words, &inst_)) {
                return fail("an unknown instruction"), result_;
            }
            // An empty slot is accepted at endPc, or anywhere if the caller allows it.
            if (inst_.opcode == MC_OP_NOP && pc_ != endPc && !allowNops) {
                return fail("an empty slot: was an instruction rejected?"), result_;
            }
            // Set before the step, so that branches, calls and returns can overwrite it.
            nextPc_ = pc_ + 1;
            step();
            // pc_ has not moved yet, so it still names the instruction that failed.
            if (!result_.error.empty()) return result_;
            pc_ = nextPc_;
        }
        return result_;
    }

  private:
    // Keeps the first reason, so errors that follow from it do not hide it. It does not stop the
    // handler that calls it; callers return by themselves or go on with a harmless value until
    // run() sees the error.
    void fail(const std::string& reason) {
        if (!result_.error.empty()) return;
        result_.error = "pc " + std::to_string(pc_) + ": " + reason;
        // Past the end there is no instruction to disassemble.
        if (pc_ >= code_.size()) return;
        char text[512] = "";
        TZC_DUMPER dumper;
        tzcDumper_Initialize(&dumper, nullptr, nullptr, text, sizeof text);
        tzcMC_DisassembleInst(&codec_, &code_[pc_], pc_, &dumper);
        result_.error += std::string("\n") + text;
    }

    bool isFloat() const { return inst_.control.dataType == MC_TYPE_F32; }
    bool isSigned() const { return inst_.control.dataType == MC_TYPE_S32; }

    uint32_t indexed(uint32_t reg, uint32_t relative) {
        switch (relative) {
            case MC_REL_NONE:
                break;
            case MC_REL_A0_X:
            case MC_REL_A0_Y:
            case MC_REL_A0_Z:
            case MC_REL_A0_W:
                // The addition wraps, which makes negative offsets work: register 5 plus
                // 0xFFFFFFFE is 3. A result below zero becomes a huge number and is caught by the
                // check of the range.
                reg += machine_.a0[relative - MC_REL_A0_X];
                break;
            case MC_REL_B0:
                reg += machine_.b0[0];
                break;
            default:
                fail("an index register that is not known");
        }
        if (reg < kRegisterCount) return reg;
        // Printed as signed, so that one below the first register shows as -1.
        fail("register " + std::to_string(asInt(reg)) + " does not exist");
        // Register 0 exists, so the caller can finish its access after the error.
        return 0;
    }

    McChannels readRegister(const TZC_MC_SRC& src) {
        if (src.type == MC_SRC_TEMP) return machine_.temps[indexed(src.reg, src.relative)];
        if (src.type == MC_SRC_UNIFORM) return machine_.uniforms[indexed(src.reg, src.relative)];
        // Other sources have to be supplied in specials under their type and number. One that is
        // absent is an error, not a zero.
        const auto special = machine_.specials.find({src.type, src.reg});
        if (special != machine_.specials.end()) return special->second;
        fail("a source without a value");
        return {};
    }

    // A source as the operation sees it.
    McChannels read(uint32_t number, bool asFloats) {
        if (number >= inst_.sourceCount) return fail("an operand is missing"), McChannels{};
        const TZC_MC_SRC& src = inst_.sources[number];
        if (src.type == MC_SRC_IMMEDIATE) {
            // Signed immediates have 20 bits with the sign in bit 19: 0xFFFFF extends to
            // 0xFFFFFFFF, which is -1. The value goes to all channels, without swizzle or
            // modifiers.
            const bool extend = src.immediateKind == MC_IMM_SIGNED && (src.value & 0x80000);
            const uint32_t value = extend ? src.value | 0xFFF00000 : src.value;
            return {value, value, value, value};
        }
        const McChannels reg = readRegister(src);
        McChannels value;
        for (uint32_t channel = 0; channel < 4; ++channel) {
            // Two bits of the swizzle pick the register channel for each operand channel, the
            // lowest two for x.
            uint32_t bits = reg[src.swizzle >> 2 * channel & 3];
            // Comes before the negation, so that both modifiers together give -|x|.
            if (src.absolute) bits &= 0x7FFFFFFF;
            // A float changes its sign bit, an integer becomes its two's complement. This is why
            // callers must say how they see the bits.
            if (src.negate) bits = asFloats ? bits ^ 0x80000000 : 0 - bits;
            value[channel] = bits;
        }
        return value;
    }
    McChannels read(uint32_t number) { return read(number, isFloat()); }
    // A source that only some operations of a group have.
    McChannels readIfThere(uint32_t number) {
        // Absent sources read as zeros, so compute() can fetch three operands for any opcode.
        return number < inst_.sourceCount ? read(number) : McChannels{};
    }

    void write(McChannels value, bool asFloats) {
        if (!inst_.hasDest) return fail("a destination is missing");
        if (inst_.control.saturate) {
            if (!asFloats) return fail("saturation of integers");
            for (uint32_t& bits : value) {
                const float number = asFloat(bits);
                // The comparison is false for NaN, which therefore saturates to 0.
                bits = bitsOf(number > 0 ? std::min(number, 1.0f) : 0.0f);
            }
        }
        writeMasked(machine_.temps[indexed(inst_.dest.reg, inst_.dest.relative)], value);
    }
    void write(const McChannels& value) { write(value, isFloat()); }

    // Channels outside the mask keep their old contents.
    void writeMasked(McChannels& target, const McChannels& value) {
        for (uint32_t channel = 0; channel < 4; ++channel) {
            if (isWritten(channel)) target[channel] = value[channel];
        }
    }
    // Bit 0 of the mask is x, so a mask of 5 writes x and z.
    bool isWritten(uint32_t channel) const { return inst_.dest.writeMask >> channel & 1; }

    // The condition in each channel, on the first one or two sources.
    std::array<bool, 4> condition() {
        // Sources that the condition does not compare are not read, so they cannot cause an error
        // here.
        const uint32_t compared = _tzcMC_CondOperandCount(inst_.control.condition);
        const McChannels a = compared > 0 ? read(0) : McChannels{};
        const McChannels b = compared > 1 ? read(1) : McChannels{};
        std::array<bool, 4> results = {};
        for (uint32_t channel = 0; channel < 4; ++channel) {
            const auto result =
                holds(inst_.control.condition, inst_.control.dataType, a[channel], b[channel]);
            if (!result) fail("a condition that is not known");
            // An unknown condition counts as false, and the error already set ends the run after
            // this step.
            results[channel] = result.value_or(false);
        }
        return results;
    }

    void step() {
        const uint32_t type = inst_.control.dataType;
        // CONV and I2I may carry other types at this point; convert() checks both of their ends
        // itself.
        const bool isConversion = inst_.opcode == MC_OP_CONV || inst_.opcode == MC_OP_I2I;
        if (type != MC_TYPE_F32 && type != MC_TYPE_S32 && type != MC_TYPE_U32 && !isConversion) {
            return fail("a data type that is not known");
        }
        // The rest of the code treats a channel as one whole 32-bit word.
        if (!inst_.control.pack) return fail("packed components");
        switch (inst_.opcode) {
            case MC_OP_NOP:
            case MC_OP_BARRIER:
                return;
            case MC_OP_BRANCH:
            case MC_OP_BRANCH_ANY:
                return branch();
            case MC_OP_CALL:
                return call();
            case MC_OP_RET:
                return ret();
            case MC_OP_TEXKILL:
                // One channel that meets the condition is enough. The loop in run() then ends
                // without an error.
                result_.killed = std::ranges::count(condition(), true) != 0;
                return;
            case MC_OP_MOV:
            case MC_OP_CMP:
            case MC_OP_SELECT:
            case MC_OP_SET:
                return choose();
            case MC_OP_MOVAI:
            case MC_OP_MOVAF:
            case MC_OP_EXTENDED:
                return writeAddress();
            case MC_OP_LOAD:
                return load();
            case MC_OP_STORE:
                return store();
            case MC_OP_I2F:
            case MC_OP_F2I:
            case MC_OP_F2IRND:
            case MC_OP_CONV:
            case MC_OP_I2I:
                return convert();
            default:
                return compute();
        }
    }

    // Only nextPc_ changes; whether the target lies inside the code is checked by run() on its
    // next round.
    void jump(const TZC_MC_SRC& target) {
        if (target.type != MC_SRC_IMMEDIATE) return fail("a target in a register");
        nextPc_ = target.value;
    }

    void branch() {
        const auto results = condition();
        const auto count = std::ranges::count(results, true);
        // BRANCH needs the condition in all four channels, BRANCH_ANY in at least one.
        if (inst_.opcode == MC_OP_BRANCH ? count == 4 : count != 0) {
            // The target is the last source, after those that the condition compares.
            jump(inst_.sources[inst_.sourceCount - 1]);
        }
    }

    void call() {
        // nextPc_ is still the instruction after the call and has to be saved before jump()
        // replaces it.
        callers_.push_back(nextPc_);
        jump(inst_.sources[0]);
    }

    void ret() {
        if (callers_.empty()) return fail("a return without a call");
        nextPc_ = callers_.back();
        callers_.pop_back();
    }

    // Moves and choices. Only the channels of the result count, so it is written through the mask.
    void choose() {
        // The condition takes the first sources and the values are counted from the end, so the
        // same code fits conditions with different numbers of operands.
        const auto chosen = condition();
        const uint32_t last = inst_.sourceCount - 1;
        McChannels yes = {}, no = {};
        switch (inst_.opcode) {
            case MC_OP_MOV:
                yes = read(last);
                // Where the condition fails, a conditional move leaves the old value of the
                // destination.
                no = machine_.temps[indexed(inst_.dest.reg, inst_.dest.relative)];
                break;
            // Like a move, but channels that fail the condition become 0.
            case MC_OP_CMP:
                yes = read(last);
                break;
            case MC_OP_SET:
                yes.fill(isFloat() ? bitsOf(1.0f) : 1);
                break;
            // SELECT has both values: the last source but one where the condition holds, the last
            // one elsewhere.
            default:
                yes = read(last - 1);
                no = read(last);
        }
        for (uint32_t channel = 0; channel < 4; ++channel) {
            if (!chosen[channel]) yes[channel] = no[channel];
        }
        write(yes);
    }

    void writeAddress() {
        McChannels value = read(0);
        if (inst_.opcode == MC_OP_EXTENDED) {
            // The second source of movbix is always 0 in generated code.
            if (inst_.subOpcode != MC_EXT_MOVBIX || isFloat() || read(1) != McChannels{}) {
                return fail("an operation that is not known");
            }
            // Address registers lie outside the temps, so the result goes there directly, with the
            // mask but without write().
            return writeMasked(machine_.b0, value);
        }
        if (inst_.opcode == MC_OP_MOVAF) {
            // MOVAF takes floats and truncates them to signed integers: -1.5 gives an index of -1.
            for (uint32_t& bits : value) bits = floatToInt(asFloat(bits), true);
        }
        writeMasked(machine_.a0, value);
    }

    // The word at an address: null, and an error, where there is no memory.
    uint32_t* wordAt(uint32_t address) {
        const bool isLocal = inst_.control.memoryFlags & MC_MEM_LOCAL_MASK;
        McMemory& memory = isLocal ? machine_.localMemory : machine_.memory;
        // Blocks are sorted by their first address, so the one before the first that starts later
        // is the only candidate. In a block of four words at 256, address 264 is word 2, and 272
        // lies past the end.
        auto block = memory.upper_bound(address);
        if (address % 4 == 0 && block != memory.begin()) {
            --block;
            const uint32_t index = (address - block->first) / 4;
            if (index < block->second.size()) return &block->second[index];
        }
        fail("no word of memory at address " + std::to_string(address));
        return nullptr;
    }

    // The lowest written channel is the one at the address, the others follow it.
    template <class Access>
    void accessMemory(Access access) {
        if (inst_.control.memoryFlags & (MC_MEM_BIG_ENDIAN_MASK | MC_MEM_ZEMI_MASK)) {
            return fail("a form of memory access that is not known");
        }
        // The shift goes before the factor: an offset of 2 with a shift of 2 and offsetTimes3 is
        // 24 bytes.
        const uint32_t scale = inst_.control.offsetTimes3 ? 3 : 1;
        const uint32_t offset = (read(1, false)[0] << inst_.control.offsetShift) * scale;
        // Addresses are read as integers even when the data are floats, so that a negation is done
        // right.
        const uint32_t address = read(0, false)[0] + offset;
        const auto lowest = static_cast<uint32_t>(std::countr_zero(inst_.dest.writeMask));
        for (uint32_t channel = 0; channel < 4; ++channel) {
            if (!isWritten(channel)) continue;
            // With a mask of y and z, y is at the address and z four bytes later.
            uint32_t* word = wordAt(address + 4 * (channel - lowest));
            // wordAt() has set the error. Channels before this one have already been accessed, so
            // a store can be half done.
            if (!word) return;
            access(*word, channel);
        }
    }

    void load() {
        McChannels value = {};
        // Collects the channels first and writes once, so saturation applies to loaded values as
        // well.
        accessMemory([&](uint32_t word, uint32_t channel) { value[channel] = word; });
        write(value);
    }

    void store() {
        // Without this check an empty mask would make the store do nothing and go unnoticed.
        if (!inst_.dest.writeMask) return fail("a store without channels");
        const McChannels value = read(2);
        // Takes the word by reference, unlike load(), as it has to change the memory itself.
        accessMemory([&](uint32_t& word, uint32_t channel) { word = value[channel]; });
    }

    void convert() {
        const uint32_t type = inst_.control.dataType;
        // The data type stands for both ends until the opcode replaces one of them.
        uint32_t from = type, to = type;
        switch (inst_.opcode) {
            case MC_OP_I2F:
                to = MC_TYPE_F32;
                break;
            case MC_OP_F2I:
            case MC_OP_F2IRND:
                from = MC_TYPE_F32;
                break;
            case MC_OP_CONV:
                // For CONV the data type is the target, and the second source holds the type to
                // convert from.
                from = read(1, false)[0];
                break;
            default:
                // For I2I it is the other way round: the second source names the target type,
                // above its low four bits.
                to = read(1, false)[0] / 16;
        }
        for (const uint32_t end : {from, to}) {
            if (end != MC_TYPE_F32 && end != MC_TYPE_S32 && end != MC_TYPE_U32) {
                return fail("a conversion that is not known");
            }
        }
        // Decides between 2.7 becoming 3 or 2. In the default rounding mode std::nearbyint takes
        // halves to the even neighbour, so 2.5 becomes 2.
        const bool rounds =
            inst_.opcode == MC_OP_F2IRND || inst_.control.rounding == MC_ROUND_NEAREST_EVEN;
        // A negation has to follow the type converted from, which can differ from the data type of
        // the instruction.
        McChannels value = read(0, from == MC_TYPE_F32);
        for (uint32_t& bits : value) {
            if (from == to) continue;
            if (from == MC_TYPE_F32) {
                const float number = asFloat(bits);
                bits = floatToInt(rounds ? std::nearbyint(number) : number, to == MC_TYPE_S32);
            } else if (to == MC_TYPE_F32) {
                bits = bitsOf(from == MC_TYPE_S32 ? static_cast<float>(asInt(bits))
                                                  : static_cast<float>(bits));
            } else if (inst_.control.saturate) {
                // Between signed and unsigned only the values of the lower half are common.
                if (asInt(bits) < 0) bits = from == MC_TYPE_S32 ? 0 : 0x7FFFFFFF;
            }
        }
        const bool toFloat = to == MC_TYPE_F32;
        // Integers are already clamped here, and write() rejects saturation for them. The change
        // ends with this step, as the next one decodes inst_ anew.
        if (!toFloat) inst_.control.saturate = 0;
        write(value, toFloat);
    }

    void compute() {
        const McChannels a = read(0), b = readIfThere(1), c = readIfThere(2);
        const uint32_t opcode = inst_.opcode;
        if (const uint32_t size = dotProductSize(opcode)) return dotProduct(size, a, b);
        // A trial call with dummy arguments: only whether there is a result matters, so the list
        // of scalar opcodes exists just once.
        if (scalarOp(opcode, 1, 1, false)) return computeScalar(a, b);

        McChannels value = {};
        for (uint32_t channel = 0; channel < 4; ++channel) {
            // Skipping these also means that a zero divisor in an unwritten channel is no error.
            if (!isWritten(channel)) continue;
            std::optional<uint32_t> bits = bitOp(opcode, a[channel], b[channel]);
            if (!bits && isFloat()) {
                const auto number =
                    floatOp(inst_, asFloat(a[channel]), asFloat(b[channel]), asFloat(c[channel]));
                if (number) bits = bitsOf(*number);
            } else if (!bits) {
                bits = intOp(opcode, isSigned(), a[channel], b[channel], c[channel]);
            }
            if (!bits) return fail("an operation without a known result");
            value[channel] = *bits;
        }
        write(value);
    }

    void dotProduct(uint32_t size, const McChannels& a, const McChannels& b) {
        if (!isFloat()) return fail("a dot product of integers");
        // With a single source the vector is multiplied by itself: (3, 4) gives 25.
        const bool withItself = inst_.sourceCount == 1;
        float sum = 0;
        for (uint32_t channel = 0; channel < size; ++channel) {
            sum += multiply(asFloat(a[channel]), asFloat((withItself ? a : b)[channel]),
                            inst_.control.infX0To0);
        }
        McChannels value;
        // All channels get the sum and the mask picks among them.
        value.fill(bitsOf(sum));
        write(value);
    }

    void computeScalar(const McChannels& a, const McChannels& b) {
        const bool newUnit = ztHW_HasFeature(&machine_.caps, TZC_HW_DIV_TRIG_PI);
        // Two factors need both the newer unit and an opcode that splits its result; RCP, for one,
        // always writes a single channel.
        const uint32_t wanted = newUnit && givesTwoFactors(inst_.opcode) ? 2 : 1;
        if (!isFloat()) return fail("an operation that is for floats");
        if (std::popcount(inst_.dest.writeMask) != static_cast<int>(wanted)) {
            return fail("writes " + std::to_string(wanted) + " channels, no more and no less");
        }
        const auto first = static_cast<uint32_t>(std::countr_zero(inst_.dest.writeMask));
        // The highest written channel. With a single one it equals the first, and the comparison
        // below then holds trivially.
        const auto second = static_cast<uint32_t>(std::bit_width(inst_.dest.writeMask)) - 1;
        // The unit computes one value, so both written channels have to see the same arguments,
        // compared bit by bit.
        if (a[first] != a[second] || b[first] != b[second]) {
            return fail("two arguments for one result");
        }
        // compute() has already found that scalarOp() knows this opcode, so there is a value to
        // take.
        const float result = *scalarOp(inst_.opcode, asFloat(a[first]), asFloat(b[first]), newUnit);
        McChannels value = {};
        // Neither factor alone is the result, so that code which drops one is found out.
        if (wanted == 2) value[second] = bitsOf(2.0f);
        // A result of 3 is written as 1.5 and 2, and the program has to multiply them.
        value[first] = bitsOf(wanted == 2 ? result * 0.5f : result);
        write(value);
    }

    McMachine& machine_;
    std::span<const TZC_MC_INST> code_;
    TZC_MC_CODEC codec_;
    TZC_MC_DECODED_INST inst_;
    // Where to go on after each open call, the innermost last.
    std::vector<uint32_t> callers_;
    uint32_t pc_ = 0, nextPc_ = 0;
    McRunResult result_;
};

}  // namespace

McMachine::McMachine(const ztHW_CAPS& chip) : caps(chip) {
    // Registers start with a marker in each channel instead of zeros, so a caller has to fill in
    // the inputs before the run.
    constexpr McChannels notWritten = {kNotWritten, kNotWritten, kNotWritten, kNotWritten};
    temps.assign(kRegisterCount, notWritten);
    uniforms.assign(kRegisterCount, notWritten);
}

// Each run starts at instruction 0 with no open calls, but the machine keeps its state, so a
// second run sees what the first one left.
McRunResult mcRun(McMachine& machine, std::span<const TZC_MC_INST> code, uint32_t endPc,
                  bool allowNops) {
    return Runner(machine, code).run(endPc, allowNops);
}
