// The variables of the source, for a debugger. Each has temps of its own, unless its address goes
// somewhere: then it lies in memory, as without a debugger.
#include <algorithm>

#include "opencl/translator.h"

namespace frontend::opencl {
namespace {

// Whether the instruction only reads or writes the variable. Literals may be the same number.
bool accesses(const Instruction& in, Id variable) {
    switch (in.opcode) {
        case spv::OpCompositeExtract:
        case spv::OpCompositeInsert:
        case spv::OpVectorShuffle:
        case spv::OpSwitch:
        case spv::OpVariable:
        case spv::OpLoad:
        case spv::OpLifetimeStart:
        case spv::OpLifetimeStop:
            return true;
        case spv::OpStore:
            return in[1] != variable;
        case spv::OpExtInst:
            return !std::ranges::count(in.from(2), variable);
        default:
            return !std::ranges::count(in.operands, variable);
    }
}

}  // namespace

void Translator::findLocals(const spirv::Function& function) {
    std::map<Id, std::set<Id>> given;
    for (const Instruction& in : function.code) {
        if (in.opcode == spv::OpVariable && !module_.typeOf(in.result).element->isComposite())
            frame_->locals[in.result];
        if (in.opcode == spv::OpStore) given[in[0]].insert(in[1]);
    }
    for (const Instruction& in : function.code)
        for (const uint32_t word : in.operands)
            if (!accesses(in, word)) frame_->locals.erase(word);
    for (auto& [id, local] : frame_->locals)
        if (given[id].size() == 1) local.always = frame_->uniforms[*given[id].begin()];
}

void Translator::declareLocal(Id id) {
    Local& local = frame_->locals.at(id);
    const Type& type = *module_.typeOf(id).element;
    if (type.isOpaque()) return;
    local.temps = code_.temps(formatOf(type), type.count);
    const auto known = module_.declared(id);
    if (!known) return;
    const auto slotOf = [](const Lane& lane) { return lane.number + lane.row; };
    const Value& place = local.always.count() ? local.always : local.temps;
    const uint32_t first = slotOf(place.lanes[0]);
    Type shown = *known->type;
    shown.slots = slotOf(place.lanes.back()) - first + (place.isLong() ? 2 : 1);
    notes_.addVariable(TZC_DI_TAG_VARIABLE, id, frame_->debugEntry, shown, first,
                       local.always.count());
}

// A copy serves until the variable changes.
Value Translator::loadLocal(Local& local) {
    if (!local.copy.count()) local.copy = code_.copy(local.temps);
    return local.copy;
}

void Translator::storeLocal(Local& local, const Value& data) {
    if (!local.temps.count()) {
        local.copy = data;
        return;
    }
    Value target = {local.temps.format, {}}, changed = {data.format, {}};
    const Value whole = data.spread(local.temps.count());
    for (uint32_t i = 0; i < whole.count(); ++i) {
        if (local.copy.count() && local.copy.lanes[i] == whole.lanes[i]) continue;
        target += local.temps[i];
        changed += whole[i];
    }
    code_.move(target, changed);
    local.copy = {};
}

// Another way may lead to the next block.
void Translator::forgetCopies() {
    for (auto& [id, local] : frame_->locals)
        if (local.temps.count()) local.copy = {};
}

}  // namespace frontend::opencl
