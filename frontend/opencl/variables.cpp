// The variables of the source, for a debugger. They have become values, and notes in the code say
// which. Each gets temps of its own, to which all its values are copied.
#include <algorithm>
#include <utility>

#include "opencl/translator.h"

namespace frontend::opencl {

bool Translator::isNote(const Instruction& in) const {
    return in.opcode == spv::OpExtInst && module_.name(in[0]).starts_with("OpenCL.DebugInfo");
}

bool Translator::addVariable(const Instruction& note) {
    const Type& type = module_.typeOf(note[3]);
    const Type& lane = type.isVector() ? *type.element : type;
    const bool isNumber = lane.kind == spv::OpTypeInt || lane.kind == spv::OpTypeFloat;
    if (!isNumber || lane.width != 32 || type.count > 4) return false;
    Value& temps = frame_->variables.temps[note[2]];
    if (!temps.count()) {
        temps = code_.temps(formatOf(type), type.count);
        notes_.addVariable(TZC_DI_TAG_VARIABLE, note[2], frame_->debugEntry, type,
                           temps.lanes[0].number);
    }
    return temps.count() == type.count;
}

void Translator::noteValue(const Instruction& note) {
    if (notes_ && addVariable(note)) keepValue(note[2], note[3]);
}

// Copies the value to the variable, unless that has it.
void Translator::keepValue(Id variable, Id given) {
    Id& held = frame_->variables.held[frame_->block][variable];
    if (std::exchange(held, given) != given)
        code_.move(frame_->variables.temps.at(variable), value(given));
}

// A block begins with what the only one before it has left in the variables.
void Translator::beginVariables() {
    Variables& variables = frame_->variables;
    if (const Id before = variables.onlyBefore[frame_->block])
        variables.held[frame_->block] = variables.held[before];
}

// A phi that stands for a variable gets its value through that, which so lives on in loops. A block
// can feed several phis through one variable only when all get the same.
void Translator::joinVariables() {
    std::set<std::pair<Id, Id>> given;     // each variable with all its values
    std::map<std::pair<Id, Id>, Id> left;  // by variable and block, what the phis get
    for (const auto& [block, code] : frame_->blocks) {
        if (code.empty()) spirv::damaged("a block without an end");
        for (const Instruction& in : code)
            if (isNote(in)) given.emplace(in[2], in[3]);
        for (const Id next : successorsOf(module_, code.back())) {
            const auto [before, isFirst] = frame_->variables.onlyBefore.emplace(next, block);
            if (!isFirst) before->second = 0;
        }
    }
    const auto fits = [&](const Instruction& phi, Id variable) {
        for (size_t i = 0; i < phi.operands.size(); i += 2) {
            const auto known = left.find({variable, phi[i + 1]});
            if (!given.contains({variable, phi[i]}) ||
                (known != left.end() && known->second != phi[i]))
                return false;
        }
        return true;
    };
    for (const auto& [block, code] : frame_->blocks) {
        std::map<Id, const Instruction*> phis;
        std::set<Id> joined;
        for (const Instruction& in : code) {
            if (in.opcode == spv::OpPhi) phis[in.result] = &in;
            if (!isNote(in) || joined.contains(in[2])) continue;
            const auto phi = phis.find(in[3]);
            if (phi == phis.end() || frame_->variables.ofPhi.contains(in[3]) ||
                !fits(*phi->second, in[2]) || !addVariable(in))
                continue;
            const Instruction& source = *phi->second;
            for (size_t i = 0; i < source.operands.size(); i += 2)
                left[{in[2], source[i + 1]}] = source[i];
            frame_->incoming[in[3]] = frame_->variables.temps.at(in[2]);
            frame_->variables.ofPhi[in[3]] = in[2];
            joined.insert(in[2]);
        }
    }
}

}  // namespace frontend::opencl
