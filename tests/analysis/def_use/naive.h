// Reaching definitions and liveness by the plainest means: sets of (instruction, register, channel)
// that are pushed through the blocks until nothing changes. Knows what randomDefUseShader() uses.
#pragma once

#include <map>
#include <random>
#include <set>
#include <tuple>

#include "analysis/def_use/graphs.h"
#include "tzc/nur/operand.h"
#include "tzc/nur/symbol.h"

// Repeats whole passes over the blocks, forwards for reaching definitions and backwards for
// liveness, until a pass changes nothing. The constructor does all the work, and the results are
// then read from the public maps, readBy() and outputsAtEnd(). It keeps a reference to the graphs,
// which have to outlive it and need their control flow built before.
class NaiveDefUse {
  public:
    using Def = std::tuple<const NUR_Inst*, uint32_t, uint32_t>;
    using Defs = std::set<Def>;

    explicit NaiveDefUse(const DefUseGraphs& graphs) : graphs_(graphs) {
        // Collects every definition before any solving, because kills() and the entry sets of the
        // summaries look through all of them. An input has no instruction that writes it, so the
        // channels that are read stand as its definitions.
        forEachInst([this](NUR_Inst* inst) {
            for (const Def& def : writesOf(inst)) all_.insert(def);
            for (const NUR_Operand* source : readsOf(inst)) {
                if (variableOf(source)->storageClass != NUR_STORAGE_IN) continue;
                const uint32_t mask = NUR_Swizzle_GetUsedChannels(NUR_ENABLE_XYZW, source->swizzle);
                for (uint32_t c = 0; c < 4; ++c) {
                    if (mask >> c & 1) inputs_.insert({INPUT_DEF_INST, regsOf(inst, source)[0], c});
                }
            }
        });
        all_.insert(inputs_.begin(), inputs_.end());
        // The summaries have to be complete before the second run, whose passCall() uses them to
        // carry definitions over calls.
        for (const bool forSummaries : {true, false}) {
            // The first run leaves definitions without instruction in here. In a loop they would
            // feed themselves and never go away.
            reachOut.clear();
            while (reachOnce(forSummaries)) {
            }
        }
        // This needs the definitions before each instruction from the runs above, and liveOnce()
        // needs its result at calls.
        mainOwn_ = mainOwn();
        while (liveOnce()) {
        }
    }

    // Those of the definitions given that an operand reads.
    Defs readBy(const NUR_Inst* inst, const NUR_Operand* operand) const {
        const uint32_t mask = NUR_Operand_GetUsedChannels(operand, inst, nullptr);
        Defs read;
        for (const uint32_t reg : regsOf(inst, operand)) {
            // Takes the state just before the instruction, so an instruction that reads and writes
            // a register sees the old value here.
            for (const Def& def : before_.at(inst)) {
                const auto [by, defReg, channel] = def;
                if (defReg == reg && mask >> channel & 1) read.insert(def);
            }
        }
        return read;
    }
    Defs outputsAtEnd() const {
        Defs outputs;
        // An entry is made when an exit block is visited, so a main function without one has none.
        const auto end = functionOut_.find(graphs_.function("main"));
        if (end == functionOut_.end()) return outputs;  // it never ends
        for (const Def& def : end->second) {
            if (isOutput(std::get<1>(def))) outputs.insert(def);
        }
        return outputs;
    }

    std::map<const TZC_BASIC_BLOCK*, Defs> reachIn, reachOut, liveIn, liveOut;

  private:
    template <class Visit>
    void forEachInst(Visit visit) const {
        for (const NUR_Function* function : tzc::functionsOf(graphs_.shader.get())) {
            for (NUR_Inst* inst : tzc::instsOf(function)) visit(inst);
        }
    }
    template <class Visit>
    void forEachBlock(Visit visit) const {
        for (const NUR_Function* function : tzc::functionsOf(graphs_.shader.get())) {
            for (const TZC_BASIC_BLOCK* block : tzc::blocksOf(tzc::cfgOf(function))) visit(block);
        }
    }

    const NUR_Symbol* variableOf(const NUR_Operand* operand) const {
        return NUR_Symbol_GetVirRegOwnerInfo(graphs_.shader.get(), operand->symbol).variable;
    }
    bool isOutput(uint32_t reg) const { return reg == graphs_.reg("o"); }

    // An array access by a constant touches one register, every other one the whole array.
    std::vector<uint32_t> regsOf(const NUR_Inst* inst, const NUR_Operand* operand) const {
        // The array is the first source of a load and the destination of a store. Other operands
        // of these instructions, such as the index, go by their own register.
        const bool isLoad = inst->opcode == NUR_OP_LDARR && operand == inst->src[0];
        const bool isStore = inst->opcode == NUR_OP_STARR && operand == inst->dest;
        const uint32_t reg = operand->symbol->regNumber;
        if (!isLoad && !isStore) return {reg};
        const NUR_Operand* index = inst->src[isLoad ? 1 : 0];
        // With the array at register 5, index 2 gives register 7. An index in a register gives 5,
        // 6 and 7 for an array of three.
        if (index->kind == NUR_OPND_IMMEDIATE) return {reg + index->immediate};
        const NUR_Symbol* array = variableOf(operand);
        std::vector<uint32_t> regs;
        for (uint32_t r = array->firstVirReg; r < array->endVirReg; ++r) regs.push_back(r);
        return regs;
    }
    static std::vector<const NUR_Operand*> readsOf(const NUR_Inst* inst) {
        std::vector<const NUR_Operand*> reads;
        // Empty source slots and immediates have no register to read.
        for (const NUR_Operand* source : tzc::sourcesOf(inst)) {
            if (source && source->kind == NUR_OPND_SYMBOL) reads.push_back(source);
        }
        return reads;
    }
    Defs writesOf(const NUR_Inst* inst) const {
        Defs writes;
        if (!inst->dest || inst->dest->kind != NUR_OPND_SYMBOL) return writes;
        for (const uint32_t reg : regsOf(inst, inst->dest)) {
            for (uint32_t c = 0; c < 4; ++c) {
                // For a destination the swizzle field is a mask of written channels: .yz has bits
                // 1 and 2 set and gives two definitions.
                if (inst->dest->swizzle >> c & 1) writes.insert({inst, reg, c});
            }
        }
        return writes;
    }
    // A conditional move replaces nothing, unless it is the only one to write the register.
    bool kills(const NUR_Inst* inst, uint32_t writtenReg) const {
        // A store by a register index may hit any element, so the older definitions of all of them
        // have to stay.
        if (inst->opcode == NUR_OP_STARR) return inst->src[0]->kind == NUR_OPND_IMMEDIATE;
        if (inst->opcode != NUR_OP_CMOV) return true;
        // Looks for another instruction that writes any channel of the register. If there is none,
        // nothing older can shine through, and in the backward walk the register is not live above
        // the move.
        for (const auto& [by, reg, channel] : all_) {
            if (reg == writtenReg && by != inst) return false;
        }
        return true;
    }
    void removeKilled(Defs& defs, const NUR_Inst* inst) const {
        for (const auto& [by, writtenReg, writtenChannel] : writesOf(inst)) {
            if (!kills(inst, writtenReg)) continue;
            // Drops the channel whoever wrote it. Walking forwards these are the replaced
            // definitions, and walking backwards those that nobody above the write needs to keep.
            std::erase_if(defs, [r = writtenReg, c = writtenChannel](const Def& def) {
                return std::get<1>(def) == r && std::get<2>(def) == c;
            });
        }
    }

    static bool replace(Defs& set, Defs by) {
        // The result tells the solver whether another pass is needed.
        if (set == by) return false;
        set = std::move(by);
        return true;
    }
    static void add(Defs& to, const Defs& from) { to.insert(from.begin(), from.end()); }
    static const NUR_Function* calleeOf(const NUR_Inst* inst) {
        return inst->opcode == NUR_OP_CALL ? inst->dest->function : nullptr;
    }

    // The definition's register channel.
    bool mayWrite(const NUR_Function* function, const Def& def,
                  std::set<const NUR_Function*> callers) const {
        // A function that is already on the way here is being searched further out, so recursion
        // ends without losing a write. The set is passed by value and holds just the current chain
        // of calls.
        if (!callers.insert(function).second) return false;
        for (const NUR_Inst* inst : tzc::instsOf(function)) {
            if (calleeOf(inst)
                    ? mayWrite(calleeOf(inst), def, callers)
                    : writesOf(inst).contains({inst, std::get<1>(def), std::get<2>(def)}))
                return true;
        }
        return false;
    }

    // What a call leaves of the definitions, and what it adds.
    void passCall(Defs& defs, const NUR_Function* callee) {
        // In a summary a definition without instruction means that some way through the callee
        // leaves the channel as it was. If the callee writes a.x on one of two branches, the
        // caller's a.x survives and the callee's is added. If it writes on both, just the callee's
        // are left.
        const Defs& summary = summaries_[callee];
        std::erase_if(defs, [&](const Def& def) {
            const Def channel = {nullptr, std::get<1>(def), std::get<2>(def)};
            // The answer does not change between passes, so it is kept for each callee and
            // channel.
            const auto [known, isNew] = mayWrite_.try_emplace({callee, channel});
            if (isNew) known->second = mayWrite(callee, def, {});
            // A channel that the callee cannot write passes without the summary, provided that the
            // callee has an exit block at all.
            return known->second ? !summary.contains(channel) : !tzc::exitBlock(tzc::cfgOf(callee));
        });
        // Entries without instruction merely say that something passes. What passes is already in
        // defs, so they are not copied.
        std::ranges::copy_if(summary, std::inserter(defs, defs.end()),
                             [](const Def& def) { return std::get<0>(def); });
    }

    // For the summaries every channel enters a function as a definition without instruction.
    bool reachOnce(bool forSummaries) {
        bool changed = false;
        forEachBlock([&](const TZC_BASIC_BLOCK* block) {
            const NUR_Function* function = block->cfg->owner->function;
            Defs defs;
            if (block->flowKind == TZC_FLOW_ENTRY && forSummaries) {
                for (const auto& [by, reg, channel] : all_) defs.insert({nullptr, reg, channel});
            } else if (block->flowKind == TZC_FLOW_ENTRY) {
                // What reaches any call of the function enters here together. Since passCall()
                // filters the caller's own set, a definition from one call does not come out
                // behind another.
                defs = functionIn_[function];
                if (function == graphs_.function("main")) add(defs, inputs_);
            }
            for (const auto* before : tzc::predecessorsOf<TZC_BASIC_BLOCK>(block))
                add(defs, reachOut[before]);
            changed |= replace(reachIn[block], defs);
            for (const NUR_Inst* inst : tzc::instsOf(block)) {
                // Later passes overwrite this, so the state of the last pass is what stays.
                before_[inst] = defs;
                if (const NUR_Function* callee = calleeOf(inst)) {
                    // The summaries describe a function without regard to its callers, so nothing
                    // is handed in while they are made.
                    if (!forSummaries) add(functionIn_[callee], defs);
                    passCall(defs, callee);
                    // A call has no writes of its own here, as passCall() has added those of the
                    // callee.
                    continue;
                }
                removeKilled(defs, inst);
                add(defs, writesOf(inst));
            }
            changed |= replace(reachOut[block], defs);
            if (block->flowKind == TZC_FLOW_EXIT)
                changed |= replace((forSummaries ? summaries_ : functionOut_)[function], defs);
        });
        return changed;
    }

    // Written and read by the main function alone.
    Defs mainOwn() const {
        // Starts with every definition and takes away what other functions write or read.
        Defs own = all_;
        forEachBlock([&](const TZC_BASIC_BLOCK* block) {
            if (tzc::functionOf(block) == graphs_.function("main")) return;
            Defs read;
            // An empty block has no last instruction, so the check of inst comes before
            // block->first is used.
            for (const NUR_Inst* inst = block->last; inst && inst != block->first->prev;
                 inst = inst->prev) {
                for (const Def& def : writesOf(inst)) own.erase(def);
                // What the block overwrites itself is not needed from outside, so it is dropped on
                // the way up.
                removeKilled(read, inst);
                for (const NUR_Operand* source : readsOf(inst)) addRead(read, inst, source, {});
            }
            for (const Def& def : read) own.erase(def);
        });
        return own;
    }

    // What an operand keeps alive: its definitions, and when they are one LDARR's, its array.
    void addRead(Defs& live, const NUR_Inst* inst, const NUR_Operand* operand,
                 std::set<const NUR_Inst*> loads) const {
        // The definitions are those that reach the operand at inst. For the array of a load the
        // call below asks again at the load, because the array may have been written since.
        const Defs read = readBy(inst, operand);
        add(live, read);
        std::set<const NUR_Inst*> writers;
        for (const Def& def : read) writers.insert(std::get<0>(def));
        // No writer, several writers or an input end the chain. Pseudo instructions have to be
        // sorted out before the opcode is read.
        if (writers.size() != 1 || tzc::isPseudoInst(*writers.begin())) return;
        const NUR_Inst* load = *writers.begin();
        // The set of loads stops the search when loads feed one another in a circle.
        if (load->opcode != NUR_OP_LDARR || !loads.insert(load).second) return;
        addRead(live, load, load->src[0], loads);
    }

    bool liveOnce() {
        bool changed = false;
        forEachBlock([&](const TZC_BASIC_BLOCK* block) {
            const NUR_Function* function = block->cfg->owner->function;
            Defs defs;
            if (block->flowKind == TZC_FLOW_EXIT) {
                // Holds what is live behind any call of the function. For main there is also what
                // the shader puts out at its end.
                defs = functionLiveOut_[function];
                if (function == graphs_.function("main")) add(defs, outputsAtEnd());
            }
            for (const auto* after : tzc::successorsOf<TZC_BASIC_BLOCK>(block)) {
                add(defs, liveIn[after]);
            }
            changed |= replace(liveOut[block], defs);
            // The instructions of neighbouring blocks are chained, so the walk ends at the one
            // before the block. In an empty block both ends are null and nothing is walked.
            const NUR_Inst* end = block->first ? block->first->prev : nullptr;
            for (const NUR_Inst* inst = block->last; inst != end; inst = inst->prev) {
                if (const NUR_Function* callee = calleeOf(inst)) {
                    // What is live behind the call has to be live at the end of the callee.
                    add(functionLiveOut_[callee], defs);
                    const auto isOwn = [&](const Def& def) {
                        return function == graphs_.function("main") && mainOwn_.contains(def);
                    };
                    // Definitions that belong to main alone stay live across the call directly.
                    // The others have to come through the callee, which may overwrite them.
                    std::erase_if(defs, std::not_fn(isOwn));
                    // The callee's set mixes all its calls. Main's own definitions are left out,
                    // or one that is live behind the first call would also seem live before the
                    // second.
                    std::ranges::remove_copy_if(functionLiveIn_[callee],
                                                std::inserter(defs, defs.end()), isOwn);
                    continue;
                }
                // The write goes before the reads because the walk is backwards. For MAD a, a, b,
                // c the other order would drop the old value of a, which the instruction still
                // needs.
                removeKilled(defs, inst);
                for (const NUR_Operand* source : readsOf(inst)) addRead(defs, inst, source, {});
            }
            changed |= replace(liveIn[block], defs);
            if (block->flowKind == TZC_FLOW_ENTRY) {
                changed |= replace(functionLiveIn_[function], defs);
            }
        });
        return changed;
    }

    const DefUseGraphs& graphs_;
    Defs mainOwn_;
    // Definitions at the exit of a function, with a null instruction for a channel that comes
    // through as it entered.
    std::map<const NUR_Function*, Defs> summaries_;
    std::map<std::pair<const NUR_Function*, Def>, bool> mayWrite_;
    Defs all_;
    Defs inputs_;
    std::map<const NUR_Inst*, Defs> before_;
    // Where functions meet: the sets at entry and exit, merged over the calls.
    std::map<const NUR_Function*, Defs> functionIn_, functionOut_, functionLiveIn_,
        functionLiveOut_;
};

// Loops, branches, calls and recursion; partial and conditional writes; arrays by constant and by
// register. The same for the same seed.
inline std::string randomDefUseShader(uint32_t seed) {
    // The sequence of mt19937 is fixed by the standard, and below() takes the remainder itself
    // because library distributions may differ. One more draw anywhere changes the shaders that
    // the seeds stand for.
    std::mt19937 random(seed);
    const auto below = [&](int end) { return static_cast<int>(random() % end); };
    const auto pick = [&](std::initializer_list<const char*> list) {
        return std::string(list.begin()[below(static_cast<int>(list.size()))]);
    };
    const auto source = [&] {
        return pick({"a", "b", "c", "u"}) + pick({"", ".x", ".y", ".wzyx", ".xyyy"});
    };
    const auto dest = [&] { return pick({"a", "b", "c", "o"}) + pick({"", ".x", ".yz", ".w"}); };
    // Two of five picks index by register. The constants stay within the three elements of the
    // array.
    const auto index = [&] { return pick({"k", "k", "0", "1", "2"}); };
    const int functionCount = 1 + below(3);
    const auto instruction = [&]() -> std::string {
        // Cases 0 to 5 have a chance of one in eight each, and MAD gets the remaining two.
        switch (below(8)) {
            case 0:
                return "STARR array" + pick({"", ".x", ".yz"}) + ", " + index() + ", " + source();
            case 1:
                return "LDARR " + dest() + ", array, " + index();
            case 2:
                // Nothing but a CMOV writes once, while a has other writers, so both answers of
                // kills() for a conditional move can come up.
                return "CMOV.gt " + pick({"a", "once"}) + ", k, b, 0";
            case 3:
                return "DP3 " + pick({"a.x", "b.y"}) + ", " + source() + ", " + source();
            case 4:
                return "ADD k, k, 1";
            case 5:
                return "MOV " + dest() + ", " + source();
            default:
                return "MAD " + dest() + ", " + source() + ", " + source() + ", " + source();
        }
    };
    const auto code = [&] {
        const int labelCount = 1 + below(5);
        // Any label of the function may be chosen, before or behind the jump, which is where loops
        // come from.
        const auto label = [&] { return "L" + std::to_string(below(labelCount)); };
        std::string text;
        for (int i = 0; i < labelCount; ++i) {
            text += "LABEL L" + std::to_string(i) + ":\n";
            for (int insts = below(5); insts > 0; --insts) text += instruction() + "\n";
            // A function may pick itself or one that calls it, so recursion comes up as well.
            if (below(4) == 0) text += "CALL @f" + std::to_string(below(functionCount)) + "\n";
            // Of six values, 0 jumps, 1 and 2 branch, and 3 returns in half of the cases.
            // Otherwise control falls through to the next label.
            const int end = below(6);
            if (end == 0) text += "JMP " + label() + "\n";
            if (end == 1 || end == 2) text += "JMPC.gt " + label() + ", k, 0\n";
            if (end == 3 && below(2)) text += "RET\n";
        }
        return text;
    };
    // The names matter to the solver: isOutput() looks for o, and u is the input.
    std::string text =
        "vec4 in layout(location=0) u;\nvec4 out layout(location=0) o;\nvec4 global a;\n"
        "vec4 global b;\nvec4 global c;\nvec4 global once;\nvec4[3] global array;\nint global "
        "k;\n" +
        mainOf(code());
    // The count drawn above also limits the names that CALL picks, so every callee is defined
    // here.
    for (int i = 0; i < functionCount; ++i) {
        text += "function @f" + std::to_string(i) + "(void)() {\n" + code() + "}\n";
    }
    return text;
}
