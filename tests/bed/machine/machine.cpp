// Threads, control flow and operands of machine code.
#include <algorithm>
#include <bit>
#include <list>

#include "bed/half.h"
#include "bed/machine/runner.h"
#include "bed/watch.h"
#include "codegen/mcode/fields.h"
#include "support/dumper.h"

namespace {

// Executes machine code, for one thread in mcRun and for groups of threads in mcRunGroups.
// McRunner::advance decodes one instruction into inst_, lets step() run it and then moves pc_; an
// McError thrown on the way ends the thread with a message. Operands go through read(), which
// widens a lane or half of a register to 32 bits, and write(), which narrows the result and merges
// it back. Small groups go in step, so that a quad of pixels can see each other's registers, and
// larger ones run thread by thread up to each barrier.
constexpr size_t kReturnAddresses = 3;
// How many instructions of a thread the chip issues while it loads a value. It runs others
// meanwhile.
constexpr uint32_t kLoadTime = 8;

using Threads = std::list<McRunner>;

// Both let a group run to its next barrier, and say whether it has come to one.
bool runInTurn(Threads& threads) {
    // Counts the threads that stopped at a barrier; the others have ended. If three of four wait
    // and one has ended, all four fail, though a thread that failed earlier keeps its first error.
    // With nobody waiting, the group is done and the answer is false.
    size_t waiting = 0;
    for (McRunner& thread : threads) {
        while (!thread.hasEnded()) {
            if (!thread.advance()) continue;
            ++waiting;
            break;
        }
    }
    if (waiting && waiting != threads.size())
        for (McRunner& thread : threads) thread.fail("not all threads come to the barrier");
    return waiting == threads.size();
}

// The threads that are next: those ahead wait for the others to come to the same instruction.
std::vector<McRunner*> nextOf(Threads& threads) {
    // Collects the threads with the smallest position. For the positions 7, 5, 5 the first thread
    // is taken, then dropped when the second proves to be behind it, and the second and third are
    // returned.
    std::vector<McRunner*> next;
    for (McRunner& thread : threads) {
        if (thread.hasEnded()) continue;
        if (!next.empty() && thread.position() < next[0]->position()) next.clear();
        if (next.empty() || thread.position() == next[0]->position()) next.push_back(&thread);
    }
    return next;
}

// Of a source. Four pixels are two rows of two, and each row, or each column, has a derivative of
// its own.
std::vector<McChannels> derivativesOf(Threads& quad, uint32_t pc, uint32_t source, size_t step) {
    std::vector<McChannels> values, derivatives(quad.size());
    for (McRunner& pixel : quad) values.push_back(pixel.sourceOf(pc, source));
    for (size_t i = 0; i < quad.size(); ++i) {
        // Clearing and setting the bit `step` finds both ends of the row or column. For pixel 3,
        // step 1 subtracts pixel 2 from pixel 3, and step 2 subtracts pixel 1 from pixel 3.
        const McChannels &from = values[i & ~step], &to = values[i | step];
        for (size_t channel = 0; channel < 4; ++channel)
            derivatives[i][channel] = std::bit_cast<uint32_t>(std::bit_cast<float>(to[channel]) -
                                                              std::bit_cast<float>(from[channel]));
    }
    return derivatives;
}

// For the instruction that comes next.
void showNeighbours(Threads& quad, uint32_t pc, uint32_t opcode) {
    const bool isDerivative = opcode == MC_OP_DSX || opcode == MC_OP_DSY;
    // A derivative is taken of source 0, and a texture instruction has its coordinates in source
    // 1, hence `!isDerivative` as the number of the source below.
    if (!isDerivative && !quad.front().choosesLevel(pc)) return;
    const std::vector<McChannels> x = derivativesOf(quad, pc, !isDerivative, 1),
                                  y = derivativesOf(quad, pc, !isDerivative, 2);
    size_t i = 0;
    for (McRunner& pixel : quad) {
        isDerivative ? pixel.giveDerivative(opcode == MC_OP_DSX ? x[i] : y[i])
                     : pixel.giveGradients(x[i], y[i]);
        ++i;
    }
}

bool runInStep(Threads& threads, std::span<const TZC_MC_INST> code) {
    for (bool isAtBarrier = false; !isAtBarrier;) {
        const std::vector<McRunner*> next = nextOf(threads);
        if (next.empty()) return false;
        const uint32_t pc = next[0]->position().second;
        // The neighbours must be read before any thread advances, or some would already have
        // changed their registers. All four are passed on, so a pixel that was killed still
        // supplies its values to the others.
        if (threads.size() == 4 && pc < code.size()) {
            const uint32_t opcode = mcGetOpcode(&code[pc]);
            showNeighbours(threads, pc, opcode);
        }
        // `|=` does not short-circuit, so all threads at this position advance even after one has
        // come to a barrier.
        for (McRunner* thread : next) isAtBarrier |= thread->advance();
    }
    return true;
}

}  // namespace

// Registers start with a marker for values that were not written, the same that spoilDest puts
// back. The sizes of the files are also the limits that registerIn enforces.
McMachine::McMachine(const ztHW_CAPS& chip) : caps(chip) {
    constexpr McChannels notWritten = {kNotWritten, kNotWritten, kNotWritten, kNotWritten};
    temps.assign(128, notWritten);
    uniforms.assign(512, notWritten);
}

// The machine serves as its own group, and the registers stay in it afterwards for the caller to
// read. The loop ends even for endless code, because advance() fails the thread after maxSteps.
McRunResult mcRun(McMachine& machine, std::span<const TZC_MC_INST> code, uint32_t endPc,
                  bool allowNops) {
    McRunner thread(machine, machine, code, endPc, allowNops);
    while (!thread.hasEnded()) thread.advance();
    return thread.result();
}

std::vector<McRunResult> mcRunGroups(std::span<McMachine> machines,
                                     std::span<const TZC_MC_INST> code, uint32_t endPc,
                                     size_t groupCount) {
    // The number of machines must be a multiple of groupCount, and neither may be zero. Eight
    // machines in two groups give the groups 0 to 3 and 4 to 7.
    const size_t groupSize = machines.size() / groupCount;
    const bool fitsCores = groupSize <= 4 * machines[0].caps.threadBudget;
    std::vector<Threads> groups(groupCount);
    for (size_t i = 0; i < machines.size(); ++i)
        groups[i / groupSize].emplace_back(machines[i], machines[0], code, endPc, true);
    // It is called through count_if, which visits all groups in each pass, so each goes on to its
    // next barrier. The loop stops after a pass in which no group came to one; calling a finished
    // group again does no harm.
    const auto goOn = [&](Threads& group) {
        return fitsCores ? runInStep(group, code) : runInTurn(group);
    };
    while (std::ranges::count_if(groups, goOn)) continue;
    std::vector<McRunResult> results;
    for (const Threads& group : groups)
        for (const McRunner& thread : group) results.push_back(thread.result());
    return results;
}

// ---------------------------------------------------------------- control flow

McRunner::McRunner(McMachine& machine, McMachine& group, std::span<const TZC_MC_INST> code,
                   uint32_t endPc, bool allowNops)
    : machine_(machine), group_(group), code_(code), endPc_(endPc), allowNops_(allowNops) {
    // The codec is set up for one or two threads here, so dual16Thread must be set before the
    // runner is made.
    tzcMC_BeginCodec(&codec_, &machine.caps, machine.dual16Thread.has_value(), 0);
}

bool McRunner::hasEnded() const {
    // The instruction at endPc_ is still executed. Having callers means that the thread is inside
    // a subroutine, where passing that place is not the end.
    return result_.killed || !result_.error.empty() || (pc_ == endPc_ + 1 && callers_.empty());
}

bool McRunner::advance() {
    try {
        if (pc_ >= code_.size()) throw McError{"the program leaves its code"};
        ++mcCosts.instructions;
        ++clock_;
        if (++result_.steps > machine_.maxSteps) throw McError{"the program does not end"};
        if (!tzcMC_DecodeInst(&codec_, &code_[pc_], &inst_))
            throw McError{"an unknown instruction"};
        if (inst_.opcode == MC_OP_NOP && pc_ != endPc_ && !allowNops_) {
            throw McError{"an empty slot: was an instruction rejected?"};
        }
        // Set before step(), so that jumps and returns can replace it and a call can save it as
        // the return address.
        nextPc_ = pc_ + 1;
        // The watcher sees the registers as they are before the instruction.
        if (currentWatch.machine) currentWatch.machine(pc_, machine_, group_);
        step();
        // Reached only if nothing was thrown, so fail() names the instruction that went wrong and
        // not the next one.
        pc_ = nextPc_;
        return inst_.opcode == MC_OP_BARRIER;
    } catch (const McError& error) {
        fail(error.what);
        return false;
    }
}

bool McRunner::choosesLevel(uint32_t pc) {
    const auto hasLevels = [](const auto& texture) {
        return texture.second.picture && texture.second.picture->levels.size() > 1;
    };
    // Without a texture of several levels there is nothing to choose, and the cost of the
    // gradients is saved. Decoding overwrites inst_, which is harmless because advance() decodes
    // again.
    if (std::ranges::none_of(machine_.textures, hasLevels) ||
        !tzcMC_DecodeInst(&codec_, &code_[pc], &inst_))
        return false;
    return mcIsAny(inst_.opcode, MC_PSEUDO_TEXLD, MC_PSEUDO_TEXLD_PCF, MC_PSEUDO_TEXLDB,
                   MC_PSEUDO_TEXLDB_PCF, MC_PSEUDO_TEXLD_U_F_B_BIAS) ||
           (inst_.opcode == MC_OP_EXTENDED && inst_.subOpcode == MC_EXT_LODQ);
}

McChannels McRunner::sourceOf(uint32_t pc, uint32_t number) {
    lane_ = 0;
    if (pc >= code_.size() || !tzcMC_DecodeInst(&codec_, &code_[pc], &inst_)) return {};
    try {
        return read(number);
    } catch (const McError&) {
        return {};  // it fails when it comes there itself
    }
}

void McRunner::fail(const std::string& reason) {
    // The first reason is kept, since later ones may only follow from it.
    if (!result_.error.empty()) return;
    result_.error = "pc " + std::to_string(pc_) + ": " + reason;
    if (pc_ >= code_.size()) return;
    char text[512] = "";
    TZC_DUMPER dumper;
    tzcDumper_Initialize(&dumper, nullptr, nullptr, text, sizeof text);
    tzcMC_DisassembleInst(&codec_, &code_[pc_], pc_, &dumper);
    result_.error += std::string("\n") + text;
}

void McRunner::step() {
    requireFeatures();
    const uint32_t thread = inst_.control.thread;
    // In code for two threads an instruction may belong to one of them; the other does not execute
    // it but loses what it had in the destination.
    if (machine_.dual16Thread && thread != MC_THREAD_BOTH &&
        thread != MC_THREAD_0 + *machine_.dual16Thread) {
        return leaveToOtherThread();
    }
    lane_ = 0;
    switch (inst_.opcode) {
        case MC_OP_NOP:
        case MC_OP_BARRIER:
            return;
        case MC_OP_BRANCH:
        case MC_OP_BRANCH_ANY:
            return branch();
        case MC_OP_CALL:
            // Checked before the push, so three calls may be nested and the fourth fails.
            if (callers_.size() == kReturnAddresses) throw McError{"the call stack overflows"};
            callers_.push_back(nextPc_);
            return jump(inst_.sources[0]);
        case MC_OP_RET:
            if (callers_.empty()) throw McError{"a return without a call"};
            nextPc_ = callers_.back();
            return callers_.pop_back();
        case MC_OP_TEXKILL:
            // One channel that passes the test is enough to kill the thread.
            result_.killed = std::ranges::count(condition(), true) != 0;
            return;
        case MC_OP_MOVAI:
        case MC_OP_MOVAF:
            // The legacy generator names the channels without a destination.
            inst_.dest.writeMask = mcGet(code_[pc_], mcField::kWriteMask);
            return writeAddress();
        case MC_OP_I2F:
        case MC_OP_F2I:
        case MC_OP_F2IRND:
        case MC_OP_CONV:
        case MC_OP_I2I:
            return convert();
        case MC_OP_SWIZZLE:
            return shuffleBytes();
        case MC_OP_MOV:
        case MC_OP_CMP:
        case MC_OP_SELECT:
        case MC_OP_SET:
            return choose();
        default:
            break;
    }
    if (inst_.opcode == MC_OP_EXTENDED && inst_.subOpcode == MC_EXT_MOVBIX) return writeAddress();
    if (inst_.opcode == MC_OP_EXTENDED && inst_.subOpcode == MC_EXT_FLUSH) return;
    if (access()) {
        if (!inst_.hasDest) return;
        const uint32_t reg = indexed(inst_.dest.reg, inst_.dest.relative);
        // waitFor() sets the time of the register to the present and makes room for it, so the
        // line below means eight from now. After a load at clock 10 the value is ready at 18, and
        // a read at clock 12 adds 6 to the waits.
        waitFor(reg);
        readyAt_[reg] += kLoadTime;
        return;
    }
    // Packed types repeat the operation for each lane: twice for 16 bits, four times for 8.
    for (; lane_ < laneCount(); ++lane_) compute();
}

// Nobody knows what it writes, so nothing that this thread needs may lie there.
void McRunner::leaveToOtherThread() {
    const bool writesAddress = mcIsAny(inst_.opcode, MC_OP_MOVAI, MC_OP_MOVAF) ||
                               (inst_.opcode == MC_OP_EXTENDED && inst_.subOpcode == MC_EXT_MOVBIX);
    if (writesAddress || inst_.dest.relative) return;
    // Without high precision, thread 0 spoils 0xffff0000 and thread 1 spoils 0x0000ffff, each the
    // half that belongs to the other thread.
    spoilDest(inst_.dest.highPrecision ? UINT32_MAX : 0xffff0000 >> 16 * *machine_.dual16Thread);
}

void McRunner::jump(const TZC_MC_SRC& target) {
    if (target.type != MC_SRC_IMMEDIATE) throw McError{"a target in a register"};
    nextPc_ = target.value;
}

void McRunner::branch() {
    const auto count = std::ranges::count(condition(), true);
    // BRANCH needs all four channels to pass, BRANCH_ANY just one. The mark is asked for only when
    // the jump is taken.
    if (inst_.opcode == MC_OP_BRANCH ? count == 4 : count != 0) {
        jump(inst_.sources[inst_.sourceCount - 1]);
        requireMarkBefore(nextPc_);
    }
}

// ---------------------------------------------------------------- operands

McFormat McFormat::of(uint32_t dataType) {
    // The order is that of the data type numbers, which index this table directly.
    constexpr McFormat kFormats[] = {kMcFloat,           {true, false, 16}, kMcInt,
                                     {false, true, 16},  {false, true, 8},  kMcUint,
                                     {false, false, 16}, {false, false, 8}};
    if (dataType >= std::size(kFormats)) throw McError{"a data type that is not known"};
    return kFormats[dataType];
}

uint32_t McFormat::widen(uint32_t stored) const {
    if (isFloat) return width == 16 ? std::bit_cast<uint32_t>(halfToFloat(stored)) : stored;
    // Shifting up and back drops whatever lies above the value, so callers may pass a word that
    // still holds higher lanes. The 8-bit value in 0x12F0 becomes 0xF0 unsigned and 0xFFFFFFF0
    // signed.
    const uint32_t spare = 32 - width;
    if (!isSigned) return stored << spare >> spare;
    return static_cast<uint32_t>(static_cast<int32_t>(stored << spare) >> spare);
}

uint32_t McFormat::narrow(uint32_t value, bool truncates) const {
    // Integers wrap and are not clamped: 300 as an unsigned 8-bit value becomes 44.
    if (!isFloat) return widen(value);
    return width == 16 ? floatToHalf(std::bit_cast<float>(value), truncates) : value;
}

// The bit means nothing for 32-bit types, and the legacy generator never sets it.
uint32_t McRunner::laneCount() const {
    return inst_.control.pack || !machine_.packsComponents ? 1 : 32 / format().width;
}

uint32_t McRunner::indexed(uint32_t reg, uint32_t relative) const {
    if (relative == MC_REL_NONE) return reg;
    // The sum is unsigned, so an index below zero wraps to a huge number. registerIn then refuses
    // it and prints it as signed: register 2 with an index of -3 is reported as -1.
    if (relative <= MC_REL_A0_W) return reg + machine_.a0[relative - MC_REL_A0_X];
    if (relative == MC_REL_B0) return reg + machine_.b0[0];
    throw McError{"an index register that is not known"};
}

static McChannels& registerIn(std::vector<McChannels>& file, uint32_t reg) {
    if (reg < file.size()) return file[reg];
    throw McError{"register " + std::to_string(static_cast<int32_t>(reg)) + " does not exist"};
}

void McRunner::waitFor(uint32_t reg) {
    // The cost counts up to the highest register touched: if r5 is the first, it adds 6, though r0
    // to r4 are not used.
    if (reg >= readyAt_.size()) {
        mcCosts.registers += reg + 1 - readyAt_.size();
        readyAt_.resize(reg + 1);
    }
    if (readyAt_[reg] > clock_) {
        mcCosts.waits += readyAt_[reg] - clock_;
        clock_ = readyAt_[reg];
    }
    readyAt_[reg] = clock_;
}

McChannels& McRunner::temp(uint32_t reg, uint32_t relative) {
    // The check of the range must come before waitFor(), which would otherwise grow its table for
    // a register that does not exist, or wrap to 0 in `reg + 1`.
    McChannels& channels = registerIn(machine_.temps, indexed(reg, relative));
    waitFor(indexed(reg, relative));
    return channels;
}

McChannels McRunner::readRegister(const TZC_MC_SRC& src) {
    if (src.type == MC_SRC_TEMP) return temp(src.reg, src.relative);
    if (src.type == MC_SRC_UNIFORM)
        return registerIn(machine_.uniforms, indexed(src.reg, src.relative));
    // Such a source is a whole 32-bit register in code for two threads, so read() does not halve
    // it, and it cannot serve both threads at once. In other code it is looked up among the
    // specials.
    if (src.type == MC_SRC_HIGH_TEMP && machine_.dual16Thread) {
        if (inst_.control.thread == MC_THREAD_BOTH) throw McError{"one value for two threads"};
        return temp(src.reg, src.relative);
    }
    const auto special = machine_.specials.find({src.type, src.reg});
    if (special == machine_.specials.end()) throw McError{"a source without a value"};
    return special->second;
}

McChannels McRunner::read(uint32_t number, McFormat format) {
    if (number >= inst_.sourceCount) throw McError{"an operand is missing"};
    const TZC_MC_SRC& src = inst_.sources[number];
    // The remainder keeps the shift valid when the format is wider than the lanes: lane 1 read as
    // 32 bits gives 0, not 32.
    uint32_t shift = lane_ * format.width % 32;
    McChannels value;
    if (src.type == MC_SRC_IMMEDIATE) {
        uint32_t bits = src.value;
        // Signed immediates have 20 bits, so bit 19 is the sign: 0xFFFFE becomes -2.
        if (src.immediateKind == MC_IMM_SIGNED && bits & 0x80000) bits |= 0xFFF00000;
        if (src.immediateKind == MC_IMM_PACKED16) {
            // The 16 bits are repeated in both halves, so either lane finds them after its shift:
            // 0x3C00 becomes 0x3C003C00.
            bits = (bits & 0xffff) * 0x10001;
            if (machine_.dual16Thread) format = format.halved();
        }
        // A float immediate is already a 32-bit float even where the operation works on halves, so
        // widening it would misread its bits.
        const bool isReady = src.immediateKind == MC_IMM_FLOAT && format.isFloat;
        value.fill(isReady ? bits : format.widen(bits >> shift));
        return value;
    }
    if (machine_.dual16Thread && src.type == MC_SRC_TEMP) {
        format = format.halved();
        shift = 16 * *machine_.dual16Thread;
    }
    const McChannels reg = readRegister(src);
    for (uint32_t channel = 0; channel < 4; ++channel) {
        uint32_t bits = format.widen(reg[src.swizzle >> 2 * channel & 3] >> shift);
        const auto negated = [&] { return format.isFloat ? bits ^ 0x80000000 : 0 - bits; };
        // The absolute value comes before the negation, so with both, -2 becomes 2 and then -2
        // again. Widening has brought the sign to bit 31 for all widths, and unsigned values
        // ignore the modifier.
        if (src.absolute && (format.isFloat || format.isSigned) && bits >> 31) bits = negated();
        value[channel] = src.negate ? negated() : bits;
    }
    return value;
}

McFormat McRunner::formatOfCopy(uint32_t number) const {
    const TZC_MC_SRC& src = inst_.sources[number];
    const bool isModified = src.type != MC_SRC_IMMEDIATE && (src.negate || src.absolute);
    // A plain copy moves all 32 bits untouched. Read as a 16-bit type instead, it would lose the
    // upper half of the register, so the type counts only where something depends on it.
    const bool isTyped =
        isModified || inst_.control.saturate || machine_.dual16Thread || laneCount() > 1;
    return isTyped ? format() : kMcUint;
}

void McRunner::write(McChannels value, McFormat format) {
    if (!inst_.hasDest) throw McError{"a destination is missing"};
    if (inst_.control.saturate && !format.isFloat) throw McError{"saturation of integers"};
    uint32_t mask = UINT32_MAX, shift = 0;
    if (machine_.dual16Thread && !inst_.dest.highPrecision) {
        format = format.halved();
        shift = 16 * *machine_.dual16Thread;
        // Thread 1 writes 0xffff0000 and leaves the lower half to thread 0.
        mask = 0xffff << shift;
    } else if (machine_.dual16Thread && inst_.control.thread == MC_THREAD_BOTH) {
        throw McError{"one place for two threads"};
    } else if (format.width < 32 && laneCount() > 1) {
        // Lane 2 of an 8-bit type has shift 16 and mask 0x00ff0000. The test of the width above
        // also keeps the shift by `format.width` below 32.
        shift = lane_ * format.width;
        mask = ((1u << format.width) - 1) << shift;
    }
    McChannels& target = temp(inst_.dest.reg, inst_.dest.relative);
    for (uint32_t channel = 0; channel < 4; ++channel) {
        if (!isWritten(channel)) continue;
        uint32_t bits = value[channel];
        if (inst_.control.saturate) {
            const auto number = std::bit_cast<float>(bits);
            // NaN fails the comparison and becomes 0, as do negative numbers and -0.
            bits = std::bit_cast<uint32_t>(number > 0 ? std::min(number, 1.0f) : 0.0f);
        }
        bits = format.narrow(bits, inst_.control.rounding == MC_ROUND_ZERO);
        // Bits outside the mask survive, so lanes written one after another add up to a full word.
        target[channel] = (target[channel] & ~mask) | (bits << shift & mask);
    }
}

void McRunner::spoilDest(uint32_t bits) {
    // Without a destination nothing happens. Otherwise only the given bits of the written channels
    // take the marker, and the rest of each word stays as it was.
    for (uint32_t channel = 0; channel < 4 && inst_.hasDest; ++channel) {
        uint32_t& word = temp(inst_.dest.reg, inst_.dest.relative)[channel];
        if (isWritten(channel)) word = (word & ~bits) | (McMachine::kNotWritten & bits);
    }
}
