#include "bed/program/live_values.h"

#include <algorithm>

#include "codegen/mcode/fields.h"
#include "hep.h"
#include "nur/code/questions.h"
#include "nur/flow.h"
#include "tzc/nur/type.h"

using namespace tzc;

// ---------------------------------------------------------------- the source

SourceNeeds::SourceNeeds(NUR_Shader* shader) : shader_(shader) {
    for (NUR_Inst* inst : AllInsts(shader))
        for (const NUR_Operand* source : AllSources(inst))
            if (inst->opcode != NUR_OP_PARM && namesSymbol(source->kind))
                read_.insert(source->symbol);
}

void Visits::add(Range range) {
    if (!ranges_.empty() && ranges_.back().first <= range.first &&
        range.first <= ranges_.back().second + 1)
        ranges_.back().second = std::max(ranges_.back().second, range.second);
    else
        ranges_.push_back(range);
}

Visits Visits::commonWith(const Visits& others) const {
    Visits common;
    for (const auto& [first, last] : ranges_)
        for (const auto& [otherFirst, otherLast] : others.ranges_)
            if (first <= otherLast && otherFirst <= last)
                common.add({std::max(first, otherFirst), std::min(last, otherLast)});
    return common;
}

uint32_t SourceNeeds::visitOf(const EvalState* thread, uint32_t line) {
    Thread& state = threads_[thread];
    if (state.now.line != line) {
        state.now = {line, newVisit(line)};
        ++state.stretch;
    }
    return state.now.visit;
}

void SourceNeeds::note(const EvalState* thread, uint32_t component, EvalWord value) {
    Thread& state = threads_[thread];
    Noted& noted = state.components[component];
    if (std::exchange(noted.stretch, state.stretch) == state.stretch) return;
    const auto isKnown = [&](const auto& known) {
        return std::get<uint32_t>(known) == state.now.line &&
               std::get<EvalWord>(known).bits == value.bits;
    };
    auto known = std::ranges::find_if(noted.values, isKnown);
    if (known == noted.values.end())
        known = noted.values.insert(known, {state.now.line, value, Visits()});
    std::get<Visits>(*known).add({state.now.visit, state.now.visit});
}

// Of variables that have registers.
template <class Visit>
void SourceNeeds::forEachComponent(const NUR_Operand* operand, const Visit& visit) const {
    if (!operand || !namesSymbol(operand->kind)) return;
    const NUR_Symbol* symbol = operand->symbol;
    if (symbol->kind != NUR_SYM_VARIABLE || !symbol->endVirReg) return;
    uint32_t first = symbol->firstVirReg, end = symbol->endVirReg;
    if (!hasRunTimeIndex(operand)) {
        first += static_cast<uint32_t>(constantOffsetOf(operand));
        end =
            first + NUR_Type_GetVirRegCount(shader_, typeAt(shader_, operand->typeId), UINT32_MAX);
    }
    const bool isWhole =
        !isBuiltinType(operand->typeId) || builtinType(operand->typeId).kind == NUR_TYPEKIND_MATRIX;
    const uint32_t channels = isWhole ? uint32_t{NUR_ENABLE_XYZW}
                              : operand->isDest
                                  ? operand->swizzle
                                  : NUR_Swizzle_GetUsedChannels(NUR_ENABLE_XYZW, operand->swizzle);
    for (uint32_t reg = first; reg < end; ++reg)
        for (const uint32_t channel : Channels(channels)) visit(NUR_CHANNEL_COUNT * reg + channel);
}

void SourceNeeds::read(const EvalState* thread, uint32_t component) {
    for (const auto& [line, value, visits] :
         std::exchange(threads_[thread].components[component].values, {}))
        needed[{line, component}][value].add(visits);
}

void SourceNeeds::enter(const NUR_Inst* inst, const EvalState* thread) {
    Thread& state = threads_[thread];
    if (inst->opcode == NUR_OP_LABEL) state.now = {};
    if (inst->opcode == NUR_OP_CALL) {
        state.calls.push_back(state.now);
        state.callers.push_back(inst);
    }
    const auto readIndex = [&](const NUR_Operand* operand) {
        if (!namesSymbol(operand->kind) || !isIndexedByRegister(operand)) return;
        const NUR_Symbol* index = symbolAt(shader_, indexSymbolId(operand));
        if (index->kind == NUR_SYM_VARIABLE && index->endVirReg)
            read(thread, NUR_CHANNEL_COUNT * index->firstVirReg);
    };
    if (inst->dest) readIndex(inst->dest);
    for (const NUR_Operand* source : AllSources(const_cast<NUR_Inst*>(inst))) {
        forEachComponent(source, [&](uint32_t component) { read(thread, component); });
        readIndex(source);
    }
    if (inst->opcode == NUR_OP_EMIT0) readOutputs(thread);
    if (inst->opcode != NUR_OP_RET || state.callers.empty()) return;
    const NUR_Inst* parm = state.callers.back()->prev;
    state.callers.pop_back();
    const NUR_Function* function = functionOf(inst);
    if (!function->parameters.count) return;
    const auto args = argsOf(parm->src[0]->parameters);
    for (uint32_t i = 0; i < function->parameters.count; ++i) {
        const NUR_Symbol* parameter =
            NUR_Function_GetSymFromId(function, function->parameters.ids[i]);
        // One that is given by value comes back in a copy, which nobody reads.
        if (parameter->storageClass == NUR_STORAGE_INPARM || !read_.contains(args[i]->symbol))
            continue;
        for (uint32_t component = NUR_CHANNEL_COUNT * parameter->firstVirReg;
             component < NUR_CHANNEL_COUNT * parameter->endVirReg; ++component)
            read(thread, component);
    }
}

void SourceNeeds::leave(const NUR_Inst* inst, const EvalState* thread) {
    const auto forget = [&](uint32_t component) {
        threads_[thread].components[component].values.clear();
    };
    threads_[thread].isDiscarded = inst->opcode == NUR_OP_KILL;  // if nothing follows
    if (inst->dest && !hasRunTimeIndex(inst->dest)) forEachComponent(inst->dest, forget);
    const NUR_Function* callee = inst->opcode == NUR_OP_CALL ? NUR_Inst_GetCallee(inst) : nullptr;
    if (!callee) return;
    Thread& state = threads_[thread];
    state.now = state.calls.back();
    state.calls.pop_back();
    ++state.stretch;
    for (const uint32_t id : idsOf(callee->parameters)) {
        const NUR_Symbol* parameter = NUR_Function_GetSymFromId(callee, id);
        for (uint32_t i = NUR_CHANNEL_COUNT * parameter->firstVirReg;
             i < NUR_CHANNEL_COUNT * parameter->endVirReg; ++i)
            forget(i);
    }
}

void SourceNeeds::readOutputs(const EvalState* thread) {
    for (const uint32_t id : idsOf(shader_->outputs)) {
        const NUR_Symbol* output = symbolAt(shader_, id);
        for (uint32_t i = NUR_CHANNEL_COUNT * output->firstVirReg;
             i < NUR_CHANNEL_COUNT * output->endVirReg; ++i)
            read(thread, i);
    }
}

void SourceNeeds::finish() {
    for (const auto& [thread, state] : threads_)
        if (!state.isDiscarded) readOutputs(thread);
    threads_.clear();
}

// ---------------------------------------------------------------- the machine

MachineNeeds::MachineNeeds(std::span<const TZC_MC_INST> code, const TZC_DI_CONTEXT* told)
    : code_(code) {
    for (const TZC_DI_HW_LOCATION& range : std::span(told->hwLocs, told->hwLocCount))
        if (!range.place.isRegister && !range.place.isConstant) baseReg_ = range.place.regFirst;
    TZC_MC_CODEC codec;
    tzcMC_BeginCodec(&codec, ztGetHWCaps(), false, 0);
    for (const TZC_MC_INST& word : code) {
        if (!tzcMC_DecodeInst(&codec, &word, &inst_) ||
            mcEncodedOpcode(inst_.opcode) != MC_OP_STORE || inst_.sources[0].reg != baseReg_ ||
            inst_.sources[0].type != MC_SRC_TEMP || inst_.sources[1].type != MC_SRC_IMMEDIATE)
            continue;
        memoryWords_ = std::max(memoryWords_, inst_.sources[1].value / 4 + 4);
    }
    tzcMC_EndCodec(&codec);
}

void MachineNeeds::stop(uint32_t pc, const McMachine& thread, const McMachine& group) {
    pc_ = pc;
    waiting_ = &threads_[&thread];
    words_.clear();
    for (const McChannels& reg : thread.temps) words_.insert(words_.end(), reg.begin(), reg.end());
    if (!memoryWords_) return;
    memoryStart_ = thread.temps.at(baseReg_)[0];
    const auto block = group.memory.upper_bound(memoryStart_);
    if (block == group.memory.begin()) return;
    const auto& [start, words] = *std::prev(block);
    const uint32_t first = (memoryStart_ - start) / 4;
    if (first > words.size()) return;
    // The last register of the last thread may end before its fourth word.
    const size_t count = std::min<size_t>(memoryWords_, words.size() - first);
    words_.insert(words_.end(), words.begin() + first, words.begin() + first + count);
    words_.resize(words_.size() + memoryWords_ - count);
}

bool MachineNeeds::decode(uint32_t pc, TZC_MC_DECODED_INST* inst) const {
    TZC_MC_CODEC codec;
    tzcMC_BeginCodec(&codec, ztGetHWCaps(), false, 0);
    const bool isKnown = tzcMC_DecodeInst(&codec, &code_[pc], inst);
    tzcMC_EndCodec(&codec);
    return isKnown;
}

bool MachineNeeds::isReturn(uint32_t pc) const {
    TZC_MC_DECODED_INST inst;
    return decode(pc, &inst) && inst.opcode == MC_OP_RET;
}

uint32_t MachineNeeds::valueOf(const TZC_MC_SRC& source, const McMachine& thread) const {
    if (source.type == MC_SRC_IMMEDIATE) return source.value;
    if (source.relative || (source.type != MC_SRC_TEMP && source.type != MC_SRC_UNIFORM)) return 0;
    return (source.type == MC_SRC_TEMP ? thread.temps
                                       : thread.uniforms)[source.reg][source.swizzle & 3];
}

void MachineNeeds::read(uint32_t place) {
    for (Sight* sight : std::exchange((*waiting_)[place], {})) sight->read.insert(place);
}

void MachineNeeds::pass(const McMachine& thread) {
    if (!decode(pc_, &inst_)) return;
    const uint32_t opcode = mcEncodedOpcode(inst_.opcode);
    const uint32_t channels = inst_.dest.writeMask;
    const auto regOf = [&](uint32_t reg, uint32_t relative) {
        return relative >= MC_REL_A0_X && relative <= MC_REL_A0_W
                   ? reg + thread.a0[relative - MC_REL_A0_X]
                   : reg;
    };
    for (uint32_t i = 0; i < inst_.sourceCount; ++i) {
        const TZC_MC_SRC& source = inst_.sources[i];
        if (source.type != MC_SRC_TEMP) continue;
        for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel)
            if (opcode != MC_OP_STORE || i < 2 || channels >> channel & 1)
                read(NUR_CHANNEL_COUNT * regOf(source.reg, source.relative) +
                     (source.swizzle >> 2 * channel & 3));
    }
    const bool isMemory = opcode == MC_OP_LOAD || opcode == MC_OP_STORE;
    if (isMemory && memoryWords_ && inst_.sources[0].type == MC_SRC_TEMP) {
        const uint32_t start = valueOf(inst_.sources[0], thread) +
                               (valueOf(inst_.sources[1], thread) << inst_.control.offsetShift);
        const uint32_t first = (start - memoryStart_) / 4;
        for (uint32_t i = 0; i < channelCount(channels) && first + i < memoryWords_; ++i) {
            const uint32_t place = NUR_CHANNEL_COUNT * thread.temps.size() + first + i;
            opcode == MC_OP_LOAD ? read(place) : (*waiting_)[place].clear();
        }
    }
    if (inst_.hasDest && opcode != MC_OP_STORE)
        for (const uint32_t channel : Channels(channels))
            (*waiting_)[NUR_CHANNEL_COUNT * regOf(inst_.dest.reg, inst_.dest.relative) + channel]
                .clear();
}

MachineNeeds::Count MachineNeeds::count(const std::set<uint32_t>& outputs) {
    Count count;
    for (auto& [where, sight] : sights_) {
        if (!sight.varies || sight.isOnlySign) continue;
        const bool isOutput = outputs.contains(where.second);
        const auto isRead = [isOutput, &read = sight.read](uint32_t place) {
            return isOutput || read.contains(place);
        };
        if (std::ranges::any_of(sight.places, isRead))
            ++(sight.isFound ? count.found : count.missed);
    }
    return count;
}
