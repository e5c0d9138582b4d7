// Which components of variables an instruction of the machine code assigns to, and which have lost
// an assignment in front of it.
#pragma once

#include "codegen/debug/origins.h"
#include "opt/common/code.h"
#include "tzc/nur/constant.h"

namespace tzc {

// Whether an instruction of the line gives this component of a variable something else than the
// line itself does.
inline bool givesAnother(const DebugValues& values, const ValueNames& names, uint32_t component,
                         const ValueNames::Part& part) {
    const uint32_t assigned = values.equals.assigned.get({component, part.location});
    return assigned && assigned != EqualValues::kByIndex && names.hasValue(part) &&
           names.valueAt(part).number != assigned;
}

// Whether an instruction's line calls an inlined function whose code is still to come. What the
// call gives may be there already. Asks for one instruction after another.
class CallsAhead {
  public:
    explicit CallsAhead(const ValueNames& names) : names_(names) {}

    bool isInFront(const NUR_Inst* inst) {
        const uint32_t line = inst->sourceLocation;
        const NUR_Inst* last = std::exchange(last_, inst);
        if (last && last == inst->prev && last->sourceLocation == line) return isInFront_;
        const NUR_Inst* next = inst;
        uint32_t own = 0;
        for (; next && next->sourceLocation == line; next = next->next)
            if (!own) own = names_.copyOf(next);
        uint32_t call = next ? names_.copyOf(next) : 0;
        while (call && !(names_.copyAt(call).callee && names_.copyAt(call).location == line))
            call = names_.copyAt(call).outer;
        // The function may have been called on its own line.
        while (own && own != call) own = names_.copyAt(own).outer;
        return isInFront_ = call && !own;
    }

  private:
    const ValueNames& names_;
    const NUR_Inst* last_ = nullptr;
    bool isInFront_ = false;
};
inline bool isForArrayInMemory(const NUR_Inst* inst);

// Whether the instruction's line has written the component in the straight code in front of it.
inline bool hasWritten(const DebugValues& values, const ValueNames& names, const NUR_Inst* inst,
                       uint32_t component) {
    bool hasStored = false;
    for (const NUR_Inst* each = inst->prev; each && each->sourceLocation == inst->sourceLocation;
         each = each->prev) {
        if (each->opcode == NUR_OP_LABEL || jumpTarget(each)) return false;
        hasStored |= each->opcode == NUR_OP_STORE_S;
        if (!hasStored && isForArrayInMemory(each)) continue;
        if (!namesRegister(each->dest) || hasRunTimeIndex(each->dest) ||
            each->opcode == NUR_OP_LOAD_S)
            continue;
        const ValueNames::Part part = names.partOf(each, component % NUR_CHANNEL_COUNT);
        const uint32_t* reg =
            part.symbol ? nullptr : values.regs.find(part.component / NUR_CHANNEL_COUNT);
        if (reg && *reg == component / NUR_CHANNEL_COUNT &&
            each->dest->swizzle >> component % NUR_CHANNEL_COUNT & 1)
            return true;
    }
    return false;
}
// A kernel is called on its own line.
inline bool isOfKernel(const DebugValues& values, const ValueNames::Copy& call) {
    const uint32_t function = values.functionOf(call.location);
    return function < DebugValues::kMaxFunctions &&
           values.callees[function].symbolId == call.callee;
}
// Whether the component may have what the call of the instruction's inlined function is yet to
// give.
inline bool isAheadOfCall(const DebugValues& values, const ValueNames& names, const NUR_Inst* inst,
                          uint32_t component, Origins origins) {
    // In a loop, the line may also have it from the round before.
    if (origins & kAhead && hasWritten(values, names, inst, component) &&
        CallsAhead(names).isInFront(inst))
        return true;
    uint32_t copy = origins & kAhead ? names.copyOf(inst) : 0;
    for (; copy; copy = names.copyAt(copy).outer) {
        const auto [outer, callee, location] = names.copyAt(copy);
        const uint32_t* line = callee ? values.lines.find({component, location}) : nullptr;
        if (!line || !(origins >> *line & 1)) continue;
        if (!isOfKernel(values, names.copyAt(copy)) &&
            values.results.contains({component, location, callee}))
            return true;
    }
    return false;
}

class Assignments {
  public:
    static constexpr uint32_t kStillThere = UINT32_MAX;
    struct Assignment {
        // The same, as if it were sure.
        Assignment asSure() const {
            Assignment sure = *this;
            sure.location = sure.part.location = mayBeFrom;
            return sure;
        }

        uint32_t component;
        uint32_t location, copy;  // 0 when it is not known which one it is
        ValueNames::Part part = {};
        uint32_t copied = NUR_NONE;     // the component that it copies, if that is known
        ValueNames::Part uniform = {};  // or that of a uniform
        bool isCertain = true;          // not one element of many, which an index chooses
        uint32_t reg = NUR_NONE;        // that of the code, which an inlined function has anew
        uint32_t time = kStillThere;    // else when it was lost
        uint32_t mayBeFrom = 0;         // the line, if it is not sure that it did assign
    };

    Assignments(const DebugValues& values, const CodeHistory& history, TZC_MM* mm)
        : values_(values),
          history_(history),
          others_(mm),
          last_(mm),
          steps_(mm),
          block_(mm),
          latest_(mm),
          calls_(mm),
          lost_(mm) {}

    // An inlined function has registers of its own. What was copied from a variable before, and a
    // debugger, know that by its first ones.
    static uint32_t shownReg(const ValueNames::Part& part) {
        return (part.symbol ? firstRegOf(part.symbol) : 0) + part.component / NUR_CHANNEL_COUNT;
    }
    // Before the code is walked through.
    TZC_ERR prepare(const NUR_Shader* shader);
    // Of the variables' components, and of those of other registers, from which a variable had a
    // value that it lost.
    uint32_t count() const { return NUR_CHANNEL_COUNT * (values_.regs.size() + others_.size()); }
    // That of the register's first channel, or NUR_NONE.
    uint32_t componentOf(uint32_t reg) const {
        if (const uint32_t* known = values_.regs.find(reg)) return NUR_CHANNEL_COUNT * *known;
        const uint32_t* other = others_.find(reg);
        return other ? NUR_CHANNEL_COUNT * (values_.regs.size() + *other) : NUR_NONE;
    }
    // For each instruction, in the order of the code: what is lost in front of it, what it assigns
    // to, and what is lost behind it. Calls visit(assignment) and visit(assignment, channel).
    template <class Visit>
    void passLost(const NUR_Inst* inst, bool isBehind, const Visit& visit) {
        // The walk may have been through the function that a call leads to.
        blockNumber_ +=
            isBehind ? inst->opcode == NUR_OP_CALL : inst->opcode == NUR_OP_LABEL || !inst->prev;
        const Side side = isBehind ? Side::kBehind : Side::kInFront;
        forEachLost(inst, side, [&](const Assignment& assignment) {
            noteLast(assignment);
            visit(assignment);
        });
    }
    template <class Visit>
    void passWritten(const NUR_Inst* inst, const Visit& visit) {
        forEachWritten(inst, [&](Assignment assignment, uint32_t channel) {
            noteLast(assignment);
            if (steps_.contains({inst, assignment.component})) assignment.location = 0;
            visit(assignment, channel);
        });
    }
    // The last assignment to the component, if it has come in the code right in front, or in a
    // block from this one on.
    struct Last {
        uint32_t block = 0, location = 0, copy = 0;
    };
    Last latestOf(uint32_t component) const { return latestOf(component, blockNumber_); }
    Last latestOf(uint32_t component, uint32_t firstBlock) const {
        const Last& last = last_[component];
        return last.block >= firstBlock ? last : Last{};
    }
    uint32_t block() const { return blockNumber_; }
    // Whether anything is lost only on the way that a jump takes.
    bool hasLostOnWay(const NUR_Inst* jump) const {
        bool hasLost = false;
        forEachOnWay(jump, [&](const Assignment&) { hasLost = true; });
        return hasLost;
    }
    // Calls visit(assignment) for that.
    template <class Visit>
    void forEachOnWay(const NUR_Inst* jump, const Visit& visit) const {
        forEachLost(jump, Side::kOnWay, visit);
    }
    // Calls visit(assignment) for all that is lost beside the instruction.
    template <class Visit>
    void forEachLost(const NUR_Inst* inst, const Visit& visit) const {
        for (const Side side : {Side::kInFront, Side::kBehind, Side::kOnWay})
            forEachLost(inst, side, visit);
    }
    // Whether the component has lost an assignment in front of the instruction, other than x = x.
    bool hasLostAt(const NUR_Inst* inst, uint32_t component) const {
        bool hasLost = false;
        forEachLost(inst, Side::kInFront, [&](const Assignment& assignment) {
            hasLost |= assignment.component == component && assignment.copied != component;
        });
        return hasLost;
    }

    // The channel with which the instruction surely assigns to the component, or NUR_NONE.
    uint32_t channelFor(const NUR_Inst* inst, uint32_t component) const {
        uint32_t found = NUR_NONE;
        // What an index chooses is not sure, and would take long in a large array.
        const bool isByIndex =
            namesRegister(inst->dest) && (hasRunTimeIndex(inst->dest) || mayTouchArray(inst));
        if (isByIndex || inst->opcode == NUR_OP_STORE_S) return found;
        forEachWritten(inst, [&](const Assignment& assignment, uint32_t channel) {
            if (assignment.component == component && assignment.location && assignment.isCertain)
                found = channel;
        });
        return found;
    }
    // Whether straight code begins here.
    static bool isStart(const NUR_Inst* inst) {
        return !inst->prev || inst->opcode == NUR_OP_LABEL || isEnd(inst->prev);
    }
    // Whether straight code ends with it.
    static bool isEnd(const NUR_Inst* inst) {
        return !inst->next || inst->next->opcode == NUR_OP_LABEL || jumpTarget(inst) ||
               inst->opcode == NUR_OP_CALL;
    }

  private:
    struct Sight {
        const NUR_Inst* inst;
        uint64_t component;
    };
    struct Line {
        uint32_t component, location, copy;
    };
    // The symbol of the only function that assigns to the variable, or NUR_NONE.
    uint32_t ownerOf(uint32_t component) const {
        const uint32_t number = component / NUR_CHANNEL_COUNT;
        const uint32_t owner = number < values_.regs.size()
                                   ? values_.owners[values_.variables[number]]
                                   : DebugValues::kNobody;
        return owner < values_.callees.size() ? values_.callees[owner].symbolId : NUR_NONE;
    }
    // Nothing in the source assigns to an input, but the compiler's own code may compute it.
    bool isOnlyGiven(uint32_t component) const {
        const uint32_t number = component / NUR_CHANNEL_COUNT;
        return number < values_.regs.size() && values_.isInput[number] &&
               values_.lineCounts[component] == 1;
    }
    // Whether an index may choose the part's register on its line.
    bool mayBeChosen(const ValueNames::Part& part, uint32_t channels) const {
        const uint32_t* known = values_.regs.find(shownReg(part));
        return !known || values_.mayBeChosen(*known, channels, part.location);
    }
    enum class Side {
        kInFront,
        kBehind,
        kOnWay
    };
    template <class Visit>
    void forEachLost(const NUR_Inst* inst, Side side, const Visit& visit) const;
    template <class Visit>
    void forEachWritten(const NUR_Inst* inst, const Visit& visit) const;
    TZC_ERR findOthers(const NUR_Shader* shader);
    TZC_ERR noteSteps();
    void noteLast(const Assignment& assignment) {
        last_[assignment.component] = {blockNumber_, assignment.location, assignment.copy};
    }

    const DebugValues& values_;
    const CodeHistory& history_;
    Map<uint32_t, uint32_t> others_;  // the numbers of registers that belong to no variable
    Vector<Last> last_;               // by component, the last one that the walk has met
    uint32_t blockNumber_ = 0;
    Set<Sight> steps_;  // what does not yet give the component the value that its line assigns
    Vector<const NUR_Inst*> block_;
    // By line, and by the function that an inlined call on it has: the last place in the block.
    Map<Line, uint32_t> latest_, calls_;
    Set<Line> lost_;  // in the block, by line
};

// The number that the instruction has for a source, which a chip without immediates reads from a
// uniform; NUR_NONE when it varies.
inline uint32_t numberIn(const NUR_Inst* inst, uint32_t source) {
    const NUR_Operand* operand = inst->src[source];
    NUR_Shader* shader = functionOf(inst)->shader;
    return NUR_Operand_IsConstOrInitUniform(operand)
               ? NUR_Operand_GetConstChannelValue(operand, shader, NUR_CHANNEL_X, nullptr)
               : NUR_NONE;
}
// The word that the constant gives to a channel, where each takes one.
inline uint32_t wordIn(const NUR_Shader* shader, uint32_t constId, uint32_t typeId,
                       uint32_t channel) {
    const NUR_Const* constant = constantAt(shader, constId);
    const bool isWord = constant && isBuiltinType(typeId) && builtinType(typeId).regCount == 1 &&
                        builtinType(scalarTypeOf(typeId)).byteSize == sizeof(uint32_t);
    return isWord ? constant->value.u32[channel] : NUR_NONE;
}
// The same of a literal; NUR_NONE for all other operands.
inline uint32_t literalIn(const NUR_Shader* shader, const NUR_Operand* operand, uint32_t channel) {
    // A front end may leave the swizzle of a vector unset.
    const bool isConstant = operand->kind == NUR_OPND_CONST && !isIndexed(operand) &&
                            !operand->modifier && (operand->swizzle || !channel);
    if (isConstant)
        return wordIn(shader, operand->constId, operand->typeId,
                      nurSwizzleChannel(operand->swizzle, channel));
    const bool isWord = operand->kind == NUR_OPND_IMMEDIATE && !operand->modifier &&
                        isBuiltinType(operand->typeId) &&
                        builtinType(scalarTypeOf(operand->typeId)).byteSize == sizeof(uint32_t);
    return isWord ? operand->immediate : NUR_NONE;
}
// Of one that reads what a vertex has given: the vertex's number, or the input that has it.
inline uint32_t vertexOf(const NUR_Inst* inst) {
    constexpr uint32_t kOfInput = 1u << 30;
    const NUR_Operand* vertex = inst->src[1];
    const bool isInput = vertex->kind == NUR_OPND_SYMBOL && !isIndexed(vertex) &&
                         vertex->symbol->kind == NUR_SYM_VARIABLE &&
                         vertex->symbol->storageClass == NUR_STORAGE_IN;
    return isInput ? kOfInput | vertex->symbol->id : numberIn(inst, 1);
}
// Whether that is the same each time.
inline bool readsSameVertex(const NUR_Inst* inst) {
    return namesSymbol(inst->src[0]->kind) && !inst->dest->modifier &&
           !hasRunTimeIndex(inst->dest) && vertexOf(inst) != NUR_NONE &&
           numberIn(inst, 2) != NUR_NONE;
}
inline bool isIndexedSlot(const NUR_Inst* access) {
    return numberIn(access, 1) == NUR_NONE;
}

// Calls visit(assignment).
template <class Visit>
void Assignments::forEachLost(const NUR_Inst* inst, Side side, const Visit& visit) const {
    if (!history_.hasLost(inst)) return;
    history_.forEach(inst, [&](const CodeHistory::Lost& lost) {
        if (side != (lost.isOnWay ? Side::kOnWay : lost.isBehind ? Side::kBehind : Side::kInFront))
            return;
        const bool isOne = lost.regCount == 1;
        const uint32_t copied = isOne ? componentOf(lost.copiedReg) : NUR_NONE;
        for (uint32_t i = 0; i < lost.regCount; ++i) {
            ValueNames::Part part = lost.part;
            part.component += NUR_CHANNEL_COUNT * i;
            part.location = lost.location;
            if (lost.chosenFor && !mayBeChosen(part, lost.chosenFor)) continue;
            const uint32_t first = componentOf(lost.firstReg + i);
            for (const uint32_t channel : Channels(first == NUR_NONE ? 0 : lost.channels)) {
                const uint32_t from = nurSwizzleChannel(lost.swizzle, channel);
                Assignment assignment = {first + channel, lost.location, lost.copy, part};
                assignment.part.component += channel;
                assignment.time = lost.time;
                assignment.isCertain = !lost.chosenFor;
                if (copied != NUR_NONE) assignment.copied = copied + from;
                assignment.mayBeFrom = lost.location ? 0 : lost.mayBeFrom;
                if (isOne) assignment.uniform = lost.uniform;
                assignment.uniform.component += from;
                if (!isOnlyGiven(assignment.component)) visit(assignment);
            }
        }
    });
}

// Whether the result goes to an array in memory at a run-time index, right behind the instruction.
inline bool isForArrayInMemory(const NUR_Inst* inst) {
    constexpr uint32_t kMostBetween = 2;  // which find its address
    const NUR_Inst* store = inst->next;
    for (uint32_t i = 0; i < kMostBetween && store && store->opcode != NUR_OP_STORE_S; ++i)
        store = store->next;
    return store && store->opcode == NUR_OP_STORE_S && isIndexedSlot(store) &&
           namesRegister(store->src[2]) && store->src[2]->hwRegister == inst->dest->hwRegister;
}

// Whether the channel may keep what was there, as nothing in front of the instruction has written
// it for the same line.
inline bool mayLeaveAlone(const NUR_Inst* inst, uint32_t channel) {
    if (!namesRegister(inst->dest) || !NUR_Inst_IsPartialDestWrite(inst)) return false;
    const auto isStep = [&](const NUR_Inst* other) {
        return other->sourceLocation == inst->sourceLocation && namesRegister(other->dest) &&
               other->opcode != NUR_OP_LOAD_S && !storedDataOf(other) &&
               regOf(other->dest) == regOf(inst->dest) && other->dest->swizzle >> channel & 1;
    };
    const NUR_Inst* other = inst->prev;
    while (other && other->opcode != NUR_OP_LABEL && !jumpTarget(other) && !isStep(other))
        other = other->prev;
    return !other || !isStep(other);
}

// Calls visit(assignment, channel).
template <class Visit>
void Assignments::forEachWritten(const NUR_Inst* inst, const Visit& visit) const {
    const bool isArrayStore = inst->opcode == NUR_OP_STORE_S && isIndexedSlot(inst);
    const NUR_Operand* dest = isArrayStore ? inst->src[2] : inst->dest;
    if (!namesRegister(dest) || inst->opcode == NUR_OP_LOAD_S ||
        (storedDataOf(inst) && !isArrayStore))
        return;
    // The store behind it is the assignment.
    if (isForArrayInMemory(inst)) return;
    const bool isCertain = !isArrayStore && !hasRunTimeIndex(dest) && !mayTouchArray(inst);
    const bool isOwn = isOwnCopy(inst);
    const auto visitIn = [&](const ValueNames::Part& part, uint32_t reg, uint32_t shown,
                             uint32_t channel) {
        const uint32_t first = componentOf(shown);
        if (first == NUR_NONE) return;
        const uint32_t component = first + part.component % NUR_CHANNEL_COUNT;
        if (!history_.names.copyOf(inst) && isOnlyGiven(component)) return;
        // The compiler's own copy assigns nothing, even if a call gives a value to the line, or the
        // assignment is still to come.
        if (isOwn &&
            (!values_.lines.contains({component, part.location}) ||
             values_.isResult(component, part.location) || steps_.contains({inst, component})))
            return;
        Assignment assignment = {
            component,
            givesAnother(values_, history_.names, component, part) ? 0 : part.location,
            history_.names.copyOf(inst),
            part,
            NUR_NONE,
            {},
            isCertain,
            reg};
        visit(assignment, channel);
    };
    const auto visitPart = [&](const ValueNames::Part& part, uint32_t reg, uint32_t channel) {
        visitIn(part, reg, reg, channel);
        if (shownReg(part) != reg) visitIn(part, reg, shownReg(part), channel);
    };
    if (isCertain) {
        for (const uint32_t channel : Channels(dest->swizzle))
            visitPart(history_.names.partOf(inst, channel),
                      regOf(dest) + static_cast<uint32_t>(constantOffsetOf(dest)), channel);
        return;
    }
    const NUR_Symbol* variable = variableOf(dest->symbol);
    const uint32_t channels = mayTouchArray(inst) ? NUR_ENABLE_XYZW + 0u : inst->dest->swizzle;
    for (uint32_t i = 0; variable && i < variable->endVirReg - variable->firstVirReg; ++i) {
        ValueNames::Part part = history_.names.partOf(variable, i, 0, inst->sourceLocation);
        const uint32_t first = part.component;
        for (const uint32_t channel :
             Channels(mayBeChosen(part, inst->dest->swizzle) ? channels : 0)) {
            part.component = first + channel;
            visitPart(part, variable->firstVirReg + i, channel);
        }
    }
}

inline TZC_ERR Assignments::findOthers(const NUR_Shader* shader) {
    TZC_ERR err = TZC_OK;
    for (uint32_t known = UINT32_MAX; known != others_.size() && !err;) {
        known = others_.size();
        for (const NUR_Inst* inst : AllInsts(shader))
            history_.forEach(inst, [&](const CodeHistory::Lost& lost) {
                if (lost.copiedReg != NUR_NONE && componentOf(lost.firstReg) != NUR_NONE &&
                    componentOf(lost.copiedReg) == NUR_NONE && !err)
                    err = others_.set(lost.copiedReg, others_.size());
            });
    }
    return err;
}

inline TZC_ERR Assignments::prepare(const NUR_Shader* shader) {
    TZC_TRY(findOthers(shader));
    TZC_TRY(last_.resize(count()));
    for (const NUR_Inst* inst : AllInsts(shader)) {
        TZC_TRY(block_.push(inst));
        if (!isEnd(inst)) continue;
        TZC_TRY(noteSteps());
        block_.clear();
    }
    return TZC_OK;
}

// The last of several instructions that write a component for the same line completes its value.
// An argument is whole where the code of its call begins; another call on the line has its own.
inline TZC_ERR Assignments::noteSteps() {
    TZC_ERR err = TZC_OK;
    latest_.clear();
    lost_.clear();
    calls_.clear();
    const ValueNames& names = history_.names;
    const auto addLost = [&](const Assignment& lost) {
        if (!err) err = lost_.set({lost.component, lost.location, lost.copy});
    };
    for (uint32_t i = block_.size(); i-- > 0;) {
        const bool isOwn = isOwnCopy(block_[i]);
        forEachLost(block_[i], Side::kBehind, addLost);
        const auto [outer, callee, location] = names.copyAt(names.copyOf(block_[i]));
        if (callee) TZC_TRY(calls_.set({callee, location, outer}, i));
        forEachWritten(block_[i], [&](const Assignment& assignment, uint32_t) {
            const Line line = {assignment.component, assignment.location, assignment.copy};
            if (err || !assignment.isCertain) return;
            const uint32_t* later = latest_.find(line);
            const uint32_t owner = ownerOf(assignment.component);
            const bool isArgument = owner != NUR_NONE && later &&
                                    calls_.get({owner, line.location, line.copy}, *later) < *later;
            const bool isLost = isOwn && lost_.contains(line);  // what the line does assign
            if ((later && !isArgument) || isLost)
                err = steps_.set({block_[i], assignment.component});
            else
                err = latest_.set(line, i);
        });
        forEachLost(block_[i], Side::kInFront, addLost);
    }
    return err;
}

}  // namespace tzc
