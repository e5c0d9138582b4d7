// Which lines have computed a value, as far as copies can be followed.
#pragma once

#include <algorithm>
#include <map>
#include <unordered_map>
#include <vector>

#include "bed/nur/eval/state.h"
#include "nur/code/questions.h"
#include "nur/flow.h"
#include "tzc/nur/type.h"

using Lines = std::vector<uint32_t>;
// A line that is already there is skipped, so {3, 8} and {8, 5} give {3, 8, 5}.
inline void addLines(Lines& all, const Lines& more) {
    for (const uint32_t line : more)
        if (std::ranges::find(all, line) == all.end()) all.push_back(line);
}
// False if either list is empty, so a value of unknown origin shares nothing with another.
inline bool haveCommon(const Lines& a, const Lines& b) {
    return std::ranges::any_of(a, [&](uint32_t line) { return std::ranges::find(b, line) != b.end(); });
}

// Origins belong to the addresses of words, not to variables. enter() comes before an instruction
// runs and leave() after it, with no other instruction or thread between them, because both work
// on the same pending_ and args_.
class SourceOrigins {
  public:
    explicit SourceOrigins(NUR_Shader* shader) : shader_(shader) {}
    // Needed before the words' memory serves another run, or a new word at an old address would
    // inherit its lines.
    void clear() { known_.clear(); callers_.clear(); }
    // Empty for a word without a known origin. The reference holds until clear(), but its lines
    // change when the word is written again.
    const Lines& of(const EvalWord* word) { return known_[word]; }
    void enter(const NUR_Inst* inst, EvalState& state) {
        // Comes before the early returns, so that leave() finds nothing left over from another
        // instruction.
        pending_.clear();
        if (inst->opcode == NUR_OP_CALL) { args_ = inst->prev && inst->prev->opcode == NUR_OP_PARM ? inst->prev->src[0]->parameters : nullptr; return; }
        // Done while the thread is still in the callee; a call is handled in leave() instead.
        if (inst->opcode == NUR_OP_RET) { passBack(inst, state); return; }
        if (!inst->dest || tzc::isJump(inst) || !tzc::namesSymbol(inst->dest->kind)) return;
        const bool isMove = inst->opcode == NUR_OP_MOV, isChoice = inst->opcode == NUR_OP_SELECT || inst->opcode == NUR_OP_CSELECT || inst->opcode == NUR_OP_CMOV;
        uint32_t offset = 0;
        if (!offsetOf(inst->dest, state, offset)) return;
        const uint32_t count = countOf(inst->dest);
        const bool isWhole = isWholeValue(inst->dest);
        for (uint32_t reg = 0; reg < count; ++reg)
            for (uint32_t channel = 0; channel < 4; ++channel) {
                // Here the swizzle is a mask: 0b0101 writes x and z, and the other channels keep
                // their origins.
                if (!isWhole && !(inst->dest->swizzle >> channel & 1)) continue;
                EvalWord* target = &state.registerOf(inst->dest->symbol, offset, reg)[channel];
                Pending pending = {target, {}, inst->sourceLine, isMove || isChoice};
                if (isMove || isChoice)
                    for (uint32_t i = 0; i < inst->srcCount; ++i) {
                        const NUR_Operand* source = inst->src[i];
                        // With a modifier the value is no plain copy. A move left without sources
                        // counts as the origin itself.
                        if (!source || source->modifier || !tzc::namesSymbol(source->kind)) continue;
                        uint32_t from = 0;
                        if (!offsetOf(source, state, from)) continue;
                        const uint32_t ch = isWholeValue(source) ? channel : nurSwizzleChannel(source->swizzle, channel);
                        try {
                            EvalWord* word = &state.registerOf(source->symbol, from, reg)[ch];
                            // Bits and lines are copied now, as the instruction may overwrite its
                            // own source: if one move swaps x and y, y must get the lines that x
                            // had before.
                            pending.sources.emplace_back(word->bits, known_[word]);
                        } catch (...) {}
                    }
                pending_.push_back(std::move(pending));
            }
    }
    void leave(const NUR_Inst* inst, EvalState& state) {
        if (inst->opcode == NUR_OP_CALL) { pass(inst, state); return; }
        for (Pending& each : pending_) {
            Lines lines;
            // Only the bits tell which source a choice took, so sources with equal bits all count.
            if (each.copies)
                for (const auto& [bits, origin] : each.sources)
                    if (bits == each.target->bits) addLines(lines, origin);
            if (lines.empty() || inst->opcode != NUR_OP_MOV) addLines(lines, {each.line});
            known_[each.target] = lines;
        }
        pending_.clear();
    }

  private:
    struct Pending {
        EvalWord* target;
        std::vector<std::pair<uint32_t, Lines>> sources;
        uint32_t line;
        bool copies;
    };
    // Structures and matrices have no swizzle to follow and take all four channels of each
    // register.
    bool isWholeValue(const NUR_Operand* operand) const {
        return !tzc::isBuiltinType(operand->typeId) || tzc::builtinType(operand->typeId).kind == NUR_TYPEKIND_MATRIX;
    }
    uint32_t countOf(const NUR_Operand* operand) const {
        return NUR_Type_GetVirRegCount(shader_, tzc::typeAt(shader_, operand->typeId), UINT32_MAX);
    }
    // With subIndex 2 and a constant index 3 the offset is 5. An index in a register is read as it
    // is now, so the moment of the call matters. False means that the operand cannot be followed.
    bool offsetOf(const NUR_Operand* operand, EvalState& state, uint32_t& offset) const {
        offset = operand->subIndex;
        if (evalVariableOf(operand->symbol)->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX) return false;
        if (operand->isImmediateIndex) offset += operand->index;
        else if (tzc::isIndexedByRegister(operand)) {
            const NUR_Symbol* index = tzc::symbolAt(shader_, tzc::indexSymbolId(operand));
            offset += state.registerOf(index, 0)[operand->indexMode - NUR_INDEX_X].bits;
        }
        return true;
    }
    // Parameters take lines from arguments on the way in, and give them back if isBack is set.
    void copy(const NUR_Symbol* parameter, const NUR_Operand* arg, EvalState& state, bool isBack, uint32_t line) {
        uint32_t offset = 0;
        if (!tzc::namesSymbol(arg->kind) || !offsetOf(arg, state, offset)) {
            // An argument that cannot be followed makes the call's line the origin; on the way
            // back there is nothing to update.
            if (!isBack)
                for (uint32_t reg = 0; reg < NUR_Type_GetVirRegCount(shader_, tzc::typeAt(shader_, parameter->typeId), UINT32_MAX); ++reg)
                    for (EvalWord& word : state.registerOf(parameter, reg)) known_[&word] = {line};
            return;
        }
        const uint32_t count = NUR_Type_GetVirRegCount(shader_, tzc::typeAt(shader_, parameter->typeId), UINT32_MAX);
        const bool isWhole = !tzc::isBuiltinType(parameter->typeId) || tzc::builtinType(parameter->typeId).kind == NUR_TYPEKIND_MATRIX;
        for (uint32_t reg = 0; reg < count; ++reg)
            for (uint32_t channel = 0; channel < (isWhole ? 4 : tzc::builtinType(parameter->typeId).channels); ++channel) {
                EvalWord* inside = &state.registerOf(parameter, reg)[channel];
                // Unlike a destination's mask, this swizzle selects in both directions: with yz,
                // the parameter's x belongs to the argument's y.
                EvalWord* outside = &state.registerOf(arg->symbol, offset, reg)[isWhole ? channel : nurSwizzleChannel(arg->swizzle, channel)];
                if (isBack) known_[outside] = known_[inside]; else known_[inside] = known_[outside];
            }
    }
    void pass(const NUR_Inst* call, EvalState& state) {
        const NUR_Function* callee = NUR_Inst_GetCallee(const_cast<NUR_Inst*>(call));
        // Pushed even without arguments, since each return pops one frame.
        callers_[&state].push_back({callee, args_, call->sourceLine});
        if (!args_) return;
        for (uint32_t i = 0; i < callee->parameters.count; ++i) {
            const NUR_Symbol* parameter = NUR_Function_GetSymFromId(const_cast<NUR_Function*>(callee), callee->parameters.ids[i]);
            if (parameter->storageClass != NUR_STORAGE_OUTPARM) copy(parameter, args_->args[i], state, false, call->sourceLine);
        }
    }
    void passBack(const NUR_Inst*, EvalState& state) {
        auto& callers = callers_[&state];
        // A return from the outermost function has no caller to give anything to.
        if (callers.empty()) return;
        const auto [callee, args, line] = callers.back();
        callers.pop_back();
        if (!args) return;
        for (uint32_t i = 0; i < callee->parameters.count; ++i) {
            const NUR_Symbol* parameter = NUR_Function_GetSymFromId(const_cast<NUR_Function*>(callee), callee->parameters.ids[i]);
            if (parameter->storageClass != NUR_STORAGE_INPARM) copy(parameter, args->args[i], state, true, line);
        }
    }

    struct Frame { const NUR_Function* callee; const NUR_Parameters* args; uint32_t line; };
    NUR_Shader* shader_;
    std::unordered_map<const EvalWord*, Lines> known_;
    std::vector<Pending> pending_;
    // By thread, as several may be inside calls at once.
    std::map<const EvalState*, std::vector<Frame>> callers_;
    const NUR_Parameters* args_ = nullptr;
};
