/*
 * Finds out which values of the source's variables are still needed at a line, and whether the
 * machine code has them in a register or in memory there. SourceReads works out from the source
 * alone which parts of variables matter; SourceNeeds follows the evaluator's threads, notes values
 * at each visit to a line, and keeps those that are read before they are overwritten. MachineNeeds
 * does the same with registers and memory words as a thread stops at and passes each instruction.
 * Ways searches the paths that did not run, and count() uses it to drop places that hold a value
 * only by chance.
 */
#include "bed/program/live_values.h"

#include <algorithm>

#include "codegen/mcode/fields.h"
#include "hep.h"
#include "nur/code/questions.h"
#include "nur/flow.h"
#include "nur/symbol/reg_symbol.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/type.h"

using namespace tzc;

// ---------------------------------------------------------------- the ways

bool Ways::reaches(uint32_t from, uint32_t place, const std::vector<uint32_t>& ends) {
    // The cache keeps every step that can be reached from here with the place intact, not the
    // answer for these ends, so a later question with other ends needs no new search.
    const auto [known, isNew] = behind_.try_emplace({from, place}, steps.size());
    std::vector<bool>& isBehind = known->second;
    const auto isEnd = [&](uint32_t at) { return isBehind[at]; };
    if (!isNew) return std::ranges::any_of(ends, isEnd);

    // One entry more than there are steps, because a target may lie directly behind the last step.
    std::vector<bool> isEntry(steps.size() + 1);
    for (const Step& step : steps)
        if (step.isCall) isEntry[step.target] = true;
    // The function of a step begins at the nearest entry at or before it; step 0 begins the first
    // function even if nothing calls it.
    const auto functionOf = [&](uint32_t at) {
        while (at && !isEntry[at]) --at;
        return at;
    };
    // Steps reached through a call on the way are kept apart from the others, because a return
    // means something different in them. A step can thus be visited twice, once in each state.
    std::vector<bool> isBehindInCall(steps.size());
    std::vector<std::pair<uint32_t, bool>> open;
    const auto leave = [&](uint32_t at, bool isInCall) {
        const Step& step = steps[at];
        const auto goTo = [&](uint32_t next, bool isNextInCall) {
            if (next >= steps.size() || isBehind[next]) return;
            // A visit outside a call finds all that one inside a call would, and the callers too,
            // so the second is not needed after the first. The other order does need both.
            if (isNextInCall && isBehindInCall[next]) return;
            (isNextInCall ? isBehindInCall : isBehind)[next] = true;
            open.emplace_back(next, isNextInCall);
        };
        // The functions lie one behind the other, and a jump behind the first one ends the program.
        if (step.isCall)
            goTo(step.target, true);
        else if (step.target != kNone && (step.target <= at || !isEntry[step.target]))
            goTo(step.target, isInCall);
        // A call is entered above and also stepped over here, in the state of the caller.
        if (step.goesOn && at + 1 < steps.size() && !isEntry[at + 1]) goTo(at + 1, isInCall);
        // Inside a call the step behind it has been added already. Otherwise the way began in this
        // function and the caller is unknown, so it goes on behind every call of the function.
        if (!step.isReturn || isInCall) return;
        for (uint32_t call = 0; call < steps.size(); ++call)
            if (steps[call].isCall && steps[call].target == functionOf(at)) goTo(call + 1, false);
    };
    // The start is left without asking whether it replaces the place, as its own result is what is
    // being followed. It counts as behind itself only if a loop leads back to it.
    leave(from, false);
    while (!open.empty()) {
        const auto [at, isInCall] = open.back();
        open.pop_back();
        // A step that replaces the place has already been marked as reached, so it can still be an
        // end; only what follows it is cut off.
        if (!steps[at].replaces(place)) leave(at, isInCall);
    }
    for (uint32_t at = 0; at < steps.size(); ++at)
        if (isBehindInCall[at]) isBehind[at] = true;
    return std::ranges::any_of(ends, isEnd);
}

std::set<uint32_t> Ways::othersThatWrite(uint32_t place, const std::vector<uint32_t>& ends) {
    std::set<uint32_t> lines;
    for (uint32_t at = 0; at < steps.size(); ++at)
        if (!steps[at].hasRun && steps[at].writes(place) && reaches(at, place, ends))
            lines.insert(steps[at].line);
    return lines;
}

bool Ways::leavesAlone(uint32_t place, uint32_t line, const std::vector<uint32_t>& ends) {
    // Only the first step of each unbroken run of the line is asked. If a later step of the run
    // replaces the place, the search in reaches() stops there by itself.
    for (uint32_t at = 0; at < steps.size(); ++at)
        if (steps[at].line == line && (!at || steps[at - 1].line != line) &&
            !steps[at].replaces(place) && reaches(at, place, ends))
            return true;
    return false;
}

// ---------------------------------------------------------------- the source

static bool isWhole(const NUR_Operand* operand) {
    // Types that are not built in, and matrices, are handled as a whole: their swizzle is ignored,
    // and if one lane is wanted all four channels are.
    return !isBuiltinType(operand->typeId) ||
           builtinType(operand->typeId).kind == NUR_TYPEKIND_MATRIX;
}

// What the operand names, for these lanes of the instruction.
static uint32_t channelsOf(const NUR_Operand* operand, uint32_t lanes = NUR_ENABLE_XYZW) {
    if (isWhole(operand)) return lanes ? uint32_t{NUR_ENABLE_XYZW} : 0;
    // In a destination the swizzle is a mask of written channels, in a source it selects one for
    // each lane. With lane x alone, a source swizzled yyxx uses only y.
    return operand->isDest ? operand->swizzle & lanes
                           : NUR_Swizzle_GetUsedChannels(lanes, operand->swizzle);
}

// Of variables that have registers.
template <class Visit>
static void forEachComponent(const NUR_Shader* shader, const NUR_Operand* operand,
                             const Visit& visit, uint32_t lanes = NUR_ENABLE_XYZW) {
    if (!operand || !namesSymbol(operand->kind)) return;
    const NUR_Symbol* symbol = operand->symbol;
    if (symbol->kind != NUR_SYM_VARIABLE || !symbol->endVirReg) return;
    uint32_t first = symbol->firstVirReg, end = symbol->endVirReg;
    // With an index known only at run time, any register of the variable may be meant, so the
    // whole range stays. Otherwise the constant offset and the operand's type narrow it.
    if (!hasRunTimeIndex(operand)) {
        first += static_cast<uint32_t>(constantOffsetOf(operand));
        end = first + NUR_Type_GetVirRegCount(shader, typeAt(shader, operand->typeId), UINT32_MAX);
    }
    // Components number all channels of all registers in one row: z of register 3 is 4 * 3 + 2 =
    // 14.
    for (uint32_t reg = first; reg < end; ++reg)
        for (const uint32_t channel : Channels(channelsOf(operand, lanes)))
            visit(NUR_CHANNEL_COUNT * reg + channel);
}

template <class Visit>
void SourceReads::forEachPart(const NUR_Operand* operand, uint32_t lanes,
                              const Visit& visit) const {
    if (!namesSymbol(operand->kind)) return;
    const auto countOf = [&](uint32_t typeId) {
        return NUR_Type_GetVirRegCount(shader_, typeAt(shader_, typeId), UINT32_MAX);
    };
    // Parts are counted from the start of the underlying variable, so that an access through a
    // symbol for a piece of it and one through the variable itself give the same part.
    const NUR_Symbol* variable = underlyingSymbol(operand);
    uint32_t first = 0, count = countOf(variable ? variable->typeId : operand->symbol->typeId);
    if (!hasRunTimeIndex(operand)) {
        first = static_cast<uint32_t>(constantOffsetOf(operand));
        // If the variable starts at register 5, the symbol at 7 and the constant offset is 1, then
        // first is 1 + 2 = 3, and the parts begin at 12.
        if (variable != operand->symbol && variable)
            first += operand->symbol->regNumber - variable->firstVirReg;
        count = countOf(operand->typeId);
    }
    for (uint32_t reg = first; reg < first + count; ++reg)
        for (const uint32_t channel : Channels(channelsOf(operand, lanes)))
            visit(Part{variable ? variable : operand->symbol, NUR_CHANNEL_COUNT * reg + channel});
}

// For a move of a whole value, gives just the source parts whose counterparts in the destination
// are read. No value means that this is no such copy and the lanes decide; an empty set means that
// it is one but nothing of it is read.
std::optional<std::set<SourceReads::Part>> SourceReads::partsCopied(const NUR_Inst* inst) const {
    const NUR_Operand *dest = inst->dest, *source = inst->src[0];
    if (inst->opcode != NUR_OP_MOV || !isWhole(dest) || !isWhole(source) ||
        !namesSymbol(dest->kind) || !namesSymbol(source->kind) || hasRunTimeIndex(dest) ||
        hasRunTimeIndex(source))
        return {};
    std::vector<Part> to, from;
    forEachPart(dest, NUR_ENABLE_XYZW, [&](const Part& part) { to.push_back(part); });
    forEachPart(source, NUR_ENABLE_XYZW, [&](const Part& part) { from.push_back(part); });
    // Parts are paired by their order, which works only with equal counts.
    if (to.size() != from.size()) return {};
    std::set<Part> copied;
    for (size_t i = 0; i < to.size(); ++i)
        if (parts_.contains(to[i])) copied.insert(from[i]);
    return copied;
}

// Visits the components whose values the instruction needs, which can be fewer than its operands
// name: lanes without a reader and unread parts of whole copies are left out.
template <class Visit>
void SourceReads::forEachRead(NUR_Inst* inst, const Visit& visit) const {
    const uint32_t lanes = lanesOf(inst);
    const auto copied = partsCopied(inst);
    for (const NUR_Operand* source : AllSources(inst))
        forEachComponent(
            shader_, source,
            [&](uint32_t component) {
                const NUR_Symbol* variable = source->symbol;
                // The visit gets a number within all registers, while the parts count from the
                // variable, so its start is taken off before the lookup.
                const uint32_t first = NUR_CHANNEL_COUNT * variable->firstVirReg;
                if (!copied || copied->contains({variable, component - first})) visit(component);
            },
            lanes);
}

template <class Visit>
void SourceReads::forEachResult(const NUR_Inst* call, const Visit& visit) const {
    const NUR_Function* callee = NUR_Inst_GetCallee(call);
    // Leaving here matters for the next step, which takes the instruction before the call to be
    // the one with the arguments.
    if (!callee->parameters.count) return;
    const auto args = argsOf(call->prev->src[0]->parameters);
    for (uint32_t i = 0; i < callee->parameters.count; ++i) {
        const NUR_Symbol* parameter = NUR_Function_GetSymFromId(callee, callee->parameters.ids[i]);
        // A parameter that hands a value back counts only if some instruction other than a PARM
        // reads the variable passed for it.
        if (parameter->storageClass != NUR_STORAGE_INPARM && read_.contains(args[i]->symbol))
            visit(parameter);
    }
}

SourceReads::SourceReads(NUR_Shader* shader) : shader_(shader) {
    const auto addAll = [&](const NUR_Symbol* variable) {
        for (uint32_t i = NUR_CHANNEL_COUNT * variable->firstVirReg;
             i < NUR_CHANNEL_COUNT * variable->endVirReg; ++i)
            parts_.emplace(variable, i - NUR_CHANNEL_COUNT * variable->firstVirReg);
    };
    for (const uint32_t id : idsOf(shader->outputs)) addAll(symbolAt(shader, id));
    // This loop has to be complete before the calls are looked at, since forEachResult() asks
    // read_. PARM is left out because passing a variable on does not show that its value is used.
    for (NUR_Inst* inst : AllInsts(shader))
        for (const NUR_Operand* source : AllSources(inst))
            if (inst->opcode != NUR_OP_PARM && namesSymbol(source->kind))
                read_.insert(source->symbol);
    for (const NUR_Inst* inst : AllInsts(shader))
        if (inst->opcode == NUR_OP_CALL) forEachResult(inst, addAll);
    const auto add = [&](const Part& part) { parts_.insert(part); };
    const auto addIndex = [&](const NUR_Operand* operand) {
        if (namesSymbol(operand->kind) && isIndexedByRegister(operand))
            parts_.emplace(symbolAt(shader, indexSymbolId(operand)), 0);
    };
    // Whether an instruction matters depends on readers that may come later or in an earlier line
    // of a loop, so the rounds go on until one adds nothing. Parts are only ever added, hence
    // equal sizes mean an equal set.
    for (size_t known = SIZE_MAX; known != parts_.size();) {
        known = parts_.size();
        for (NUR_Inst* inst : AllInsts(shader)) {
            const uint32_t lanes = lanesOf(inst);
            // Nobody reads the result, so the sources are not needed for its sake. A later round
            // asks again, when more parts may be known.
            if (!lanes) continue;
            if (inst->dest) addIndex(inst->dest);
            const auto copied = partsCopied(inst);
            if (copied) parts_.insert(copied->begin(), copied->end());
            for (const NUR_Operand* source : AllSources(inst)) {
                if (!copied) forEachPart(source, lanes, add);
                addIndex(source);
            }
        }
    }
}

// Gives the lanes of the instruction that matter. What jumps, writes memory, passes arguments or
// has no symbol as destination has an effect of its own and counts in full.
uint32_t SourceReads::lanesOf(const NUR_Inst* inst) const {
    const NUR_Operand* dest = inst->dest;
    const bool isForItself = dest && namesSymbol(dest->kind) && !isJump(inst) &&
                             !writesMemory(inst->opcode) && inst->opcode != NUR_OP_PARM;
    if (!isForItself) return NUR_ENABLE_XYZW;
    uint32_t lanes = 0;
    forEachPart(dest, NUR_ENABLE_XYZW, [&](const Part& part) {
        if (parts_.contains(part)) lanes |= 1u << part.second % NUR_CHANNEL_COUNT;
    });
    // In a componentwise instruction that writes xy, if only y is read, the lanes are 0b0010 and
    // the sources need only what y uses. In others one result can depend on all channels, so one
    // read lane asks for all.
    const bool isByChannel = isComponentwise(inst) && !isWhole(dest) && !inst->isPacked;
    return lanes && !isByChannel ? uint32_t{NUR_ENABLE_XYZW} : lanes;
}

SourceNeeds::SourceNeeds(NUR_Shader* shader, const SourceReads& reads)
    : needed(componentCountOf(shader)), shader_(shader), reads_(reads) {
    // A jump to a label that has come before it in the code goes backwards, so that label is the
    // head of a loop.
    std::set<const NUR_Inst*> labels;
    for (const NUR_Inst* inst : AllInsts(shader)) {
        if (inst->opcode == NUR_OP_LABEL) labels.insert(inst);
        const NUR_Label* target = jumpTarget(inst);
        if (target && labels.contains(target->definition)) rounds_.insert(target->definition);
    }
}

uint32_t componentCountOf(const NUR_Shader* shader) {
    return NUR_CHANNEL_COUNT * NUR_Shader_GetVirRegCount(shader);
}

// Joins what overlaps or directly follows the newest range: 1 to 3 and then 4 to 6 become 1 to 6.
// Anything else, even a lower start, opens a new range, so the earlier ones need not be sorted and
// may overlap.
void Visits::add(uint32_t first, uint32_t last) {
    if (!areNone() && range_.first <= first && first <= range_.last + 1) {
        range_.last = std::max(range_.last, last);
        return;
    }
    if (!areNone()) earlier_.push_back(range_);
    range_ = {first, last};
}

Visits Visits::commonWith(const Visits& others) const {
    Visits common;
    forEachRange([&](const Range& one) {
        others.forEachRange([&](const Range& other) {
            // The overlap of two ranges runs from the later start to the earlier end: 1 to 5 and 4
            // to 9 share 4 to 5. If the start lies behind the end, they share nothing.
            const uint32_t first = std::max(one.first, other.first);
            const uint32_t last = std::min(one.last, other.last);
            if (first <= last) common.add(first, last);
        });
    });
    return common;
}

uint32_t Visits::first() const {
    uint32_t first = range_.first;
    for (const Range& range : earlier_) first = std::min(first, range.first);
    return first;
}

// The values stay sorted by rank, which allows the binary search. Values of equal rank share one
// entry, under the one that came first.
Visits& VisitsByValue::operator[](const EvalWord& value) {
    const auto rank = [](const auto& each) { return rankOf(each.first); };
    auto known = std::ranges::lower_bound(values_, rankOf(value), {}, rank);
    if (known == values_.end() || rank(*known) != rankOf(value))
        known = values_.insert(known, {value, Visits()});
    return known->second;
}

// A thread stays in the same visit while its line does not change. A new visit also opens the way
// for note() again, so this has to be called before it.
uint32_t SourceNeeds::visitOf(const EvalState* thread, uint32_t line) {
    Thread& state = at(thread);
    if (state.now.line != line) {
        state.now = {line, newVisit(line, state.now.call), state.now.call};
        state.isNoted = false;
    }
    return state.now.visit;
}

// Finds the first later visit to the line that belongs to another call. If visits 0, 1 and 2
// belong to calls 1, 1 and 2, visit 0 gives 2. An unknown line or visit is given back unchanged.
uint32_t SourceNeeds::nextCallBehind(uint32_t line, uint32_t visit) const {
    const auto known = visits_.find(line);
    if (known == visits_.end() || visit >= known->second.size()) return visit;
    const std::vector<uint32_t>& calls = known->second;
    const uint32_t call = calls[visit];
    while (visit < calls.size() && calls[visit] == call) ++visit;
    return visit;
}

void SourceNeeds::note(const EvalState* thread, std::span<const uint32_t> components,
                       std::span<const EvalWord> values) {
    Thread& state = at(thread);
    // Only the values at the start of a visit are noted; further instructions of the same line
    // would show results that the line itself has made.
    if (std::exchange(state.isNoted, true)) return;
    for (const uint32_t component : components) {
        std::vector<Noted>& all = state.components[component];
        const EvalWord& value = values[component];
        // A value that a line sees again extends the visits of its entry instead of adding one,
        // which keeps loops with constant values short.
        auto noted = std::ranges::find_if(all, [&](const Noted& each) {
            return each.line == state.now.line && each.value.bits == value.bits;
        });
        if (noted == all.end()) noted = all.insert(noted, {state.now.line, value, {}});
        noted->visits.add(state.now.visit, state.now.visit);
    }
}

// The read proves that the noted values were needed at their lines. They are then cleared, since a
// second read would only add the same visits again.
void SourceNeeds::read(Thread& thread, uint32_t component) {
    for (const auto& [line, value, visits] : thread.components[component])
        needed[line][component][value].add(visits);
    thread.components[component].clear();
}

// Handles the reads of an instruction, leave() its writes. For x = x + 1 the old x has to be
// counted as needed before its notes are dropped, so enter() comes first.
void SourceNeeds::enter(const NUR_Inst* inst, const EvalState* thread) {
    Thread& state = at(thread);
    // With the line forgotten, another round of a loop written on a single line still counts as a
    // new visit.
    if (rounds_.contains(inst)) state.now.line = 0;
    if (inst->opcode == NUR_OP_CALL) {
        // The number of the caller's own call is kept with the instruction, so that visits after
        // the return belong to that call again.
        state.callers.emplace_back(inst, state.now.call);
        state.now = {.call = ++callCount_};
    }
    const auto readIndex = [&](const NUR_Operand* operand) {
        // An index is one number, held in the first channel of its variable, so only that
        // component is read.
        if (!namesSymbol(operand->kind) || !isIndexedByRegister(operand)) return;
        const NUR_Symbol* index = symbolAt(shader_, indexSymbolId(operand));
        if (index->kind == NUR_SYM_VARIABLE && index->endVirReg)
            read(state, NUR_CHANNEL_COUNT * index->firstVirReg);
    };
    if (inst->dest) readIndex(inst->dest);
    NUR_Inst* reader = const_cast<NUR_Inst*>(inst);
    reads_.forEachRead(reader, [&](uint32_t component) { read(state, component); });
    if (reads_.lanesOf(inst))
        for (const NUR_Operand* source : AllSources(reader)) readIndex(source);
    if (inst->opcode == NUR_OP_EMIT0) readOutputs(state);
    if (inst->opcode != NUR_OP_RET || state.callers.empty()) return;
    const auto [caller, call] = state.callers.back();
    state.callers.pop_back();
    state.now.call = call;
    // The results go back to the arguments without an instruction that reads the parameters, so
    // they are counted as read at the return.
    reads_.forEachResult(caller, [&](const NUR_Symbol* parameter) {
        for (uint32_t component = NUR_CHANNEL_COUNT * parameter->firstVirReg;
             component < NUR_CHANNEL_COUNT * parameter->endVirReg; ++component)
            read(state, component);
    });
}

void SourceNeeds::leave(const NUR_Inst* inst, const EvalState* thread) {
    Thread& state = at(thread);
    // What is still noted here was overwritten before anyone read it, so it is dropped without an
    // entry in needed.
    const auto forget = [&](uint32_t component) { state.components[component].clear(); };
    state.isDiscarded = inst->opcode == NUR_OP_KILL;  // if nothing follows
    // A run-time index leaves open which component was written, so no notes are dropped.
    if (inst->dest && !hasRunTimeIndex(inst->dest)) forEachComponent(shader_, inst->dest, forget);
    const NUR_Function* callee = inst->opcode == NUR_OP_CALL ? NUR_Inst_GetCallee(inst) : nullptr;
    if (!callee) return;
    // No instruction has the parameters as its destination when a call fills them, so their old
    // notes are ended here.
    for (const uint32_t id : idsOf(callee->parameters)) {
        const NUR_Symbol* parameter = NUR_Function_GetSymFromId(callee, id);
        for (uint32_t i = NUR_CHANNEL_COUNT * parameter->firstVirReg;
             i < NUR_CHANNEL_COUNT * parameter->endVirReg; ++i)
            forget(i);
    }
}

void SourceNeeds::readOutputs(Thread& thread) {
    for (const uint32_t id : idsOf(shader_->outputs)) {
        const NUR_Symbol* output = symbolAt(shader_, id);
        for (uint32_t i = NUR_CHANNEL_COUNT * output->firstVirReg;
             i < NUR_CHANNEL_COUNT * output->endVirReg; ++i)
            read(thread, i);
    }
}

void SourceNeeds::finish() {
    // Outputs count as read at the end, except in a thread whose last instruction was a kill: its
    // outputs go nowhere.
    for (auto& [thread, state] : threads_)
        if (!state.isDiscarded) readOutputs(state);
    threads_.clear();
}

// As x = x does, be it through a temporary.
static bool keepsAll(const NUR_Inst* inst) {
    if (inst->opcode != NUR_OP_MOV) return false;
    const NUR_Operand* source = inst->src[0];
    const NUR_Inst* load = inst->prev;
    // The move just before may have filled the temporary. Then its source is compared with the
    // destination, as for t = x and x = t.
    const bool isLoaded = load && load->opcode == NUR_OP_MOV && !load->src[0]->modifier &&
                          NUR_Operand_IsSameSymbolAndIndexing(load->dest, source);
    if (source->modifier ||
        !NUR_Operand_IsSameSymbolAndIndexing(inst->dest, isLoaded ? load->src[0] : source))
        return false;
    // Each written channel is followed back through one or both swizzles and has to arrive at
    // itself. With yxzw in both moves, x comes from y of the temporary, which came from x, so x is
    // kept.
    for (const uint32_t channel : Channels(inst->dest->swizzle)) {
        uint32_t from = source->swizzle >> 2 * channel & 3;
        if (isLoaded) from = load->src[0]->swizzle >> 2 * from & 3;
        if (from != channel) return false;
    }
    return true;
}

SourceWays::SourceWays(NUR_Shader* shader) {
    // All instructions get their numbers first, because jumps and calls may lead to ones further
    // down.
    for (const NUR_Inst* inst : AllInsts(shader)) {
        numbers_.emplace(inst, static_cast<uint32_t>(ways_.steps.size()));
        ways_.steps.push_back({.line = inst->sourceLine});
    }
    for (const NUR_Inst* inst : AllInsts(shader)) {
        Ways::Step& step = ways_.steps[numbers_.at(inst)];
        const auto add = [&](uint32_t component) { step.written.push_back(component); };
        // A move that keeps the value is not listed as a write, or a line like x = x would seem to
        // change the variable.
        if (inst->dest && !isJump(inst) && !keepsAll(inst))
            forEachComponent(shader, inst->dest, add);
        step.isReturn = inst->opcode == NUR_OP_RET;
        step.goesOn = inst->opcode != NUR_OP_JMP && !step.isReturn;
        if (const NUR_Label* label = jumpTarget(inst)) step.target = numbers_.at(label->definition);
        if (inst->opcode != NUR_OP_CALL) continue;
        const NUR_Function* callee = NUR_Inst_GetCallee(inst);
        step.isCall = true;
        step.target = numbers_.at(firstInst(callee));
        if (!callee->parameters.count) continue;
        const auto args = argsOf(inst->prev->src[0]->parameters);
        for (uint32_t i = 0; i < callee->parameters.count; ++i) {
            const NUR_Symbol* parameter =
                NUR_Function_GetSymFromId(callee, callee->parameters.ids[i]);
            // Seen from the caller, the call itself writes the arguments that get results back.
            if (parameter->storageClass != NUR_STORAGE_INPARM)
                forEachComponent(shader, args[i], add);
            for (uint32_t component = NUR_CHANNEL_COUNT * parameter->firstVirReg;
                 component < NUR_CHANNEL_COUNT * parameter->endVirReg; ++component)
                step.passed.push_back(component);
        }
    }
}

std::vector<uint32_t> SourceWays::stepsOf(uint32_t line) const {
    std::vector<uint32_t> steps;
    for (uint32_t at = 0; at < ways_.steps.size(); ++at)
        if (ways_.steps[at].line == line) steps.push_back(at);
    return steps;
}

// ---------------------------------------------------------------- the machine

// A load or store goes to the address with its lowest channel, and leaves room for those that it
// lacks.
static uint32_t wordOf(uint32_t channel, uint32_t channels) {
    // For a mask of y and w, y goes to word 0 and w to word 3 - 1 = 2, with word 1 left between
    // them.
    return channel - firstChannel(channels);
}

MachineNeeds::MachineNeeds(std::span<const TZC_MC_INST> code, const TZC_DI_CONTEXT* told)
    : told_(told), hasRun_(code.size()), sights_(code.size()) {
    // A location that is neither register nor constant lies in memory, and its first register
    // holds the base address of that memory.
    for (const TZC_DI_HW_LOCATION& range : std::span(told->hwLocs, told->hwLocCount))
        if (!range.place.isRegister && !range.place.isConstant) baseReg_ = range.place.regFirst;
    TZC_MC_CODEC codec;
    tzcMC_BeginCodec(&codec, ztGetHWCaps(), false, 0);
    for (const TZC_MC_INST& word : code) {
        TZC_MC_DECODED_INST inst;
        const bool isKnown = tzcMC_DecodeInst(&codec, &word, &inst);
        insts_.push_back(isKnown ? std::optional(inst) : std::nullopt);
        // The size of the memory is taken from the stores at fixed offsets from the base: the
        // highest offset, say 32, gives 32 / 4 + 4 = 12 words, with room for four channels.
        // Without such a store no memory is followed.
        if (isKnown && mcEncodedOpcode(inst.opcode) == MC_OP_STORE &&
            inst.sources[0].reg == baseReg_ && inst.sources[0].type == MC_SRC_TEMP &&
            inst.sources[1].type == MC_SRC_IMMEDIATE)
            memoryWords_ = std::max(memoryWords_, inst.sources[1].value / 4 + 4);
    }
    tzcMC_EndCodec(&codec);
}

// Takes in the state of a thread before the instruction at pc runs. It also chooses the
// instruction and the thread that pass() and read() work on, so it has to come before them.
void MachineNeeds::stop(uint32_t pc, const McMachine& thread, const McMachine& group) {
    pc_ = pc;
    hasRun_[pc] = true;
    const auto [last, isFirst] = last_.try_emplace(&thread, pc);
    // From a thread's second stop on, the step from its last pc to this one is recorded as taken.
    // isByLuck() later looks at the branches that were not.
    if (!isFirst) taken_.emplace(std::exchange(last->second, pc), pc);
    memoryPlace_ = NUR_CHANNEL_COUNT * static_cast<uint32_t>(thread.temps.size());
    waiting_ = &threads_[&thread];
    words_.clear();
    // The index in words_ is the place: four for each register, then the words of memory from
    // memoryPlace_ on.
    for (const McChannels& reg : thread.temps) words_.insert(words_.end(), reg.begin(), reg.end());
    if (!memoryWords_) return;
    memoryStart_ = thread.temps.at(baseReg_)[0];
    // The block that can hold the address is the last one starting at or before it, the one ahead
    // of what upper_bound finds. A start at 0x120 in a block at 0x100 is word 8.
    const auto block = group.memory.upper_bound(memoryStart_);
    if (block == group.memory.begin()) return;
    const auto& [start, words] = *std::prev(block);
    const uint32_t first = (memoryStart_ - start) / 4;
    if (first > words.size()) return;
    // The last register of the last thread may end before its fourth word.
    const size_t count = std::min<size_t>(memoryWords_, words.size() - first);
    words_.insert(words_.end(), words.begin() + first, words.begin() + first + count);
    // The missing words are filled with zeros, so that the memory part has its full length.
    words_.resize(words_.size() + memoryWords_ - count);
}

bool MachineNeeds::isReturn(uint32_t pc) const {
    return hasOpcode(pc, MC_OP_RET);
}

bool MachineNeeds::isCall(uint32_t pc) const {
    return hasOpcode(pc, MC_OP_CALL);
}

bool MachineNeeds::isJump(uint32_t pc) const {
    return hasOpcode(pc, MC_OP_BRANCH) && !insts_[pc]->control.condition;
}

// Gives the single number that an address needs, from the first lane of the source. Relative
// sources and other kinds count as 0.
uint32_t MachineNeeds::valueOf(const TZC_MC_SRC& source, const McMachine& thread) const {
    if (source.type == MC_SRC_IMMEDIATE) return source.value;
    if (source.relative || (source.type != MC_SRC_TEMP && source.type != MC_SRC_UNIFORM)) return 0;
    return (source.type == MC_SRC_TEMP ? thread.temps
                                       : thread.uniforms)[source.reg][source.swizzle & 3];
}

static bool contains(const std::vector<uint32_t>& places, uint32_t place) {
    return std::ranges::find(places, place) != places.end();
}

static void addOnce(std::vector<uint32_t>& places, uint32_t place) {
    if (!contains(places, place)) places.push_back(place);
}

void MachineNeeds::forgetThreads() {
    for (const auto& [thread, waiting] : threads_)
        for (const auto& [place, sights] : waiting)
            for (Sight* sight : sights)
                if (place < memoryPlace_) addOnce(sight->left, place);
    threads_.clear();
    last_.clear();
}

void MachineNeeds::read(uint32_t place) {
    std::vector<Sight*>& waiting = (*waiting_)[place];
    for (Sight* sight : waiting) addOnce(sight->read, place);
    waiting.clear();
}

// Sources come before the destination, as in enter() and leave(): an instruction that reads and
// writes one register still counts as a reader of the old value.
void MachineNeeds::pass(const McMachine& thread) {
    if (!insts_[pc_]) return;
    const TZC_MC_DECODED_INST& inst = *insts_[pc_];
    const uint32_t opcode = mcEncodedOpcode(inst.opcode);
    const uint32_t channels = inst.dest.writeMask;
    const auto regOf = [&](uint32_t reg, uint32_t relative) {
        // The address register is added at run time: register 4 with 3 in the chosen channel of a0
        // means register 7.
        return relative >= MC_REL_A0_X && relative <= MC_REL_A0_W
                   ? reg + thread.a0[relative - MC_REL_A0_X]
                   : reg;
    };
    for (uint32_t i = 0; i < inst.sourceCount; ++i) {
        const TZC_MC_SRC& source = inst.sources[i];
        if (source.type != MC_SRC_TEMP) continue;
        for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel)
            if (opcode != MC_OP_STORE || i < 2 || channels >> channel & 1)
                read(NUR_CHANNEL_COUNT * regOf(source.reg, source.relative) +
                     (source.swizzle >> 2 * channel & 3));
    }
    const bool isMemory = opcode == MC_OP_LOAD || opcode == MC_OP_STORE;
    if (isMemory && memoryWords_ && inst.sources[0].type == MC_SRC_TEMP) {
        const uint32_t start = valueOf(inst.sources[0], thread) +
                               (valueOf(inst.sources[1], thread) << inst.control.offsetShift);
        // An address below the start wraps to a large number, so the one comparison with
        // memoryWords_ drops words on both sides of the memory.
        const uint32_t first = (start - memoryStart_) / 4;
        for (const uint32_t channel : Channels(channels)) {
            const uint32_t word = first + wordOf(channel, channels);
            if (word >= memoryWords_) continue;
            const uint32_t place = memoryPlace_ + word;
            // A load reads the word, while a store replaces it and ends the wait of what was seen
            // there.
            opcode == MC_OP_LOAD ? read(place) : (*waiting_)[place].clear();
        }
    }
    if (inst.hasDest && opcode != MC_OP_STORE)
        for (const uint32_t channel : Channels(channels))
            (*waiting_)[NUR_CHANNEL_COUNT * regOf(inst.dest.reg, inst.dest.relative) + channel]
                .clear();
}

// Builds the steps of the machine code, one for each pc, whether it ran or not. Places are
// numbered as in stop(), so memoryPlace_ has to be set by then.
void MachineNeeds::followWays() {
    isTarget_.resize(insts_.size() + 1);
    for (uint32_t pc = 0; pc < insts_.size(); ++pc) {
        Ways::Step& step = ways_.steps.emplace_back();
        tzcDIGetSrcLineByPC(told_, pc, &step.line);
        step.hasRun = hasRun_[pc];
        if (!insts_[pc]) continue;
        const TZC_MC_DECODED_INST& inst = *insts_[pc];
        const uint32_t opcode = mcEncodedOpcode(inst.opcode);
        step.isCall = opcode == MC_OP_CALL;
        step.isReturn = opcode == MC_OP_RET;
        const bool isBranch = opcode == MC_OP_BRANCH || opcode == MC_OP_BRANCH_ANY;
        step.goesOn = !step.isReturn && (!isBranch || inst.control.condition);
        if (step.isCall || isBranch) {
            step.target = inst.sources[inst.sourceCount - 1].value;
            isTarget_[step.target] = true;
        }
        const bool isMemory =
            (opcode == MC_OP_STORE || opcode == MC_OP_LOAD) && inst.sources[0].reg == baseReg_ &&
            inst.sources[0].type == MC_SRC_TEMP && inst.sources[1].type == MC_SRC_IMMEDIATE;
        // With 64 registers memoryPlace_ is 256, and an offset of 32 bytes without a shift gives
        // place 256 + 8 = 264.
        const uint32_t firstWord =
            memoryPlace_ + (inst.sources[1].value << inst.control.offsetShift) / 4;
        // A relative destination is not known without a run, so it is not listed as written.
        const bool isRegister = opcode != MC_OP_STORE && inst.hasDest && !inst.dest.relative;
        for (const uint32_t channel : Channels(inst.dest.writeMask)) {
            const uint32_t place = NUR_CHANNEL_COUNT * inst.dest.reg + channel;
            if (isRegister) step.written.push_back(place);
            const uint32_t word = firstWord + wordOf(channel, inst.dest.writeMask);
            // Remembers which memory word a register channel was loaded from, so that isByLuck()
            // can judge the word instead of the register.
            if (isRegister && isMemory) loaded_[{pc, place}] = word;
            if (!isRegister && isMemory) step.written.push_back(word);
        }
    }
}

bool MachineNeeds::endsStretch(uint32_t pc) const {
    const Ways::Step& step = ways_.steps[pc];
    // A stretch of straight code ends with a jump, call or return, and also before a step that
    // something jumps to.
    return step.target != Ways::kNone || step.isReturn || isTarget_[pc + 1];
}

// Looks for a conditional branch where the component was seen, but not in this place. If its
// untaken side can reach pc without a write to the place, while the source leaves the component
// alone, the place would hold something else on that way.
bool MachineNeeds::mayComeWithAnother(uint32_t pc, uint32_t component, uint32_t place,
                                      SourceWays& source) {
    const std::vector<uint32_t> here = {pc}, there = source.stepsOf(lineOf(pc));
    for (uint32_t at = 0; at < ways_.steps.size(); ++at) {
        const Ways::Step& step = ways_.steps[at];
        const bool isChoice = step.target != Ways::kNone && step.goesOn && !step.isCall;
        const auto sight = isChoice ? sights_[at].find(component) : sights_[at].end();
        if (sight == sights_[at].end() || !sight->second.isKnown ||
            contains(sight->second.places, place))
            continue;
        for (const uint32_t next : {at + 1, step.target})
            if (!taken_.contains({at, next}) && ways_.leadsTo(next, place, here) &&
                source.ways().leavesAlone(component, lineOf(at), there))
                return true;
    }
    return false;
}

// Asks whether the place matched the component only because of the path that happened to run. It
// did if, on another path, the two would no longer agree.
bool MachineNeeds::isByLuck(uint32_t pc, uint32_t component, uint32_t place, SourceWays& source) {
    if (ways_.steps.empty()) followWays();
    const std::vector<uint32_t> here = {pc}, there = source.stepsOf(lineOf(pc));
    // Here machine code that has not run would overwrite the place on the way to pc, while the
    // source keeps the component unchanged on that line.
    for (const uint32_t line : ways_.othersThatWrite(place, here))
        if (source.ways().leavesAlone(component, line, there)) return true;
    const std::set<uint32_t> others = source.ways().othersThatWrite(component, there);
    const auto writesPlace = [&](const Ways::Step& step) {
        return others.contains(step.line) && step.writes(place);
    };
    // Here the reverse holds: the source has lines that change the component on the way here, but
    // the machine code of none of them writes this place.
    if (!others.empty() && std::ranges::none_of(ways_.steps, writesPlace)) return true;
    if (mayComeWithAnother(pc, component, place, source)) return true;
    // What the line has loaded is as good as what is in memory.
    for (uint32_t at = pc; at-- && !endsStretch(at) && lineOf(at) == lineOf(pc);) {
        if (!ways_.steps[at].writes(place)) continue;
        const auto loaded = loaded_.find({at, place});
        return loaded != loaded_.end() && isByLuck(at, component, loaded->second, source);
    }
    return false;
}

MachineNeeds::Count MachineNeeds::count(const std::set<uint32_t>& outputs, SourceWays* source) {
    Count count;
    // The threads have to be closed first, as this fills the lists of what was left in registers.
    forgetThreads();
    const auto add = [&](const std::pair<uint32_t, uint32_t>& where, Sight& sight) {
        if (!sight.varies || sight.isOnlySign) return;
        // Only sights that were not found have their places thinned out, and only if the ways of
        // the source are given. The places are erased for good, so a later count no longer sees
        // them.
        if (!sight.isFound && source)
            std::erase_if(sight.places, [&](uint32_t place) {
                return isByLuck(where.first, where.second, place, *source);
            });
        const bool isOutput = outputs.contains(where.second);
        // What outputs have at the end is a result.
        const auto isRead = [&](uint32_t place) {
            // A place counts if something read it after the sight; for an output it is also enough
            // that the value was still there at the end.
            return (isOutput && contains(sight.left, place)) || contains(sight.read, place);
        };
        // One place with a reader is enough, and the sight counts once: with places 5 and 9 of
        // which only 9 is read, it adds 1. Without a reader it counts neither as found nor as
        // missed.
        if (std::ranges::any_of(sight.places, isRead))
            ++(sight.isFound ? count.found : count.missed);
    };
    for (uint32_t pc = 0; pc < sights_.size(); ++pc)
        for (auto& [component, sight] : sights_[pc]) add({pc, component}, sight);
    return count;
}
