// The variables of the source, for a debugger. Each has temps of its own, unless its address goes
// somewhere, or an index chooses a part of it at run time: then it lies in memory, as without a
// debugger, and has no place that the records could name.
#include <algorithm>

#include "opencl/translator.h"

namespace frontend::opencl {
namespace {

constexpr uint32_t kMostParts = 64;

bool isChain(const Instruction& in) {
    return in.opcode == spv::OpPtrAccessChain || in.opcode == spv::OpInBoundsPtrAccessChain;
}

// Whether the instruction only reads or writes the variable. Literals may be the same number.
bool accesses(const Instruction& in, Id variable) {
    // These hold literals or cannot pass the address on, so their operands are not searched; a
    // literal equal to the variable's id would otherwise push it into memory.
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
            // Storing to the variable is fine, but storing its address as the value lets it
            // escape.
            return in[1] != variable;
        case spv::OpExtInst:
            return !std::ranges::count(in.from(2), variable);
        default:
            return !std::ranges::count(in.operands, variable);
    }
}

// Whether each slot of the type is one register.
bool fitsSlots(const Type& type) {
    if (type.isArray()) return fitsSlots(*type.element);
    // A float8 or a long needs more than one register, so a structure or array with one inside
    // stays in memory.
    if (!type.isStruct()) return type.width < 64 && type.count <= 4;
    return std::ranges::all_of(type.fields,
                               [](const spirv::Field& field) { return fitsSlots(*field.type); });
}

}  // namespace

// Three passes: gather candidates and the pointers to their parts, drop each variable with a use
// that needs its address, then find those with a single value. The first relies on a chain coming
// after the pointer it starts from, since findPart looks that pointer up.
void Translator::findLocals(const spirv::Function& function) {
    std::map<Id, std::set<Id>> given;
    for (const Instruction& in : function.code) {
        if (in.opcode == spv::OpStore) given[in[0]].insert(in[1]);
        if (in.opcode == spv::OpVariable) {
            const Type& type = *module_.typeOf(in.result).element;
            if (!type.isComposite() || (type.slots <= kMostParts && fitsSlots(type)))
                frame_->toLocals[in.result] = {in.result, 0};
        }
        if (isChain(in)) findPart(in);
    }
    const auto isSimple = [&](const Instruction& in, Id pointer) {
        // A chain that findPart could not resolve is not in toLocals, so it falls through to
        // accesses, which finds the pointer among its operands and rejects it.
        if (isChain(in) && frame_->toLocals.contains(in.result)) return in[0] == pointer;
        const bool isMove = in.opcode == spv::OpLoad || in.opcode == spv::OpStore;
        return accesses(in, pointer) && !(isMove && module_.typeOf(pointer).element->isComposite());
    };
    std::set<Id> others;
    for (const Instruction& in : function.code)
        for (const uint32_t word : in.operands)
            if (const auto local = frame_->toLocals.find(word);
                local != frame_->toLocals.end() && !isSimple(in, word))
                others.insert(local->second.first);
    // Parts carry the id of their variable in the key, so one bad use of a part removes the
    // variable with all its parts.
    std::erase_if(frame_->toLocals,
                  [&](const auto& known) { return others.contains(known.second.first); });
    // The set counts distinct values, not stores: storing the same id twice still leaves one.
    for (const auto& [pointer, key] : frame_->toLocals)
        if (given[pointer].size() == 1 && pointer == key.first)
            frame_->locals[key].always = frame_->uniforms[*given[pointer].begin()];
}

// Of a structure or an array.
void Translator::findPart(const Instruction& chain) {
    const auto whole = frame_->toLocals.find(chain[0]);
    const auto step = module_.number(chain[1]);
    if (whole == frame_->toLocals.end() || !step) return;
    auto [variable, slot] = whole->second;
    const Type& all = *module_.typeOf(variable).element;
    if (!all.isComposite()) return;
    const Type* type = module_.typeOf(chain[0]).element;
    // The first index moves by whole pointees. From a pointer to slot 3 of an array with one slot
    // per element, a step of 2 gives 3 + 2 * 1 = 5.
    slot += *step * type->slots;
    for (const Id index : chain.from(2)) {
        const auto part = module_.number(index);
        if (!part || !type->isComposite() || *part >= type->partCount()) return;
        slot += type->slotOf(*part);
        type = &type->part(*part);
    }
    // A step can lead past the end, so the slot is checked against the whole variable. Pointers
    // with equal keys share one Local.
    if (slot < all.slots) frame_->toLocals[chain.result] = {variable, slot};
}

Translator::Local* Translator::localAt(Id pointer) {
    const auto known = frame_->toLocals.find(pointer);
    return known == frame_->toLocals.end() ? nullptr : &frame_->locals[known->second];
}

void Translator::declareLocal(Id variable) {
    const Type& type = *module_.typeOf(variable).element;
    if (type.isOpaque()) return;
    const auto known = module_.declared(variable);
    Type shown = known ? *known->type : type;
    Value place;
    if (type.isComposite()) {
        // One register of four components for each slot, so a part begins at the first register
        // plus its slot.
        place = code_.temps(ztSL_UINT, 4 * type.slots);
        for (const auto& [pointer, key] : frame_->toLocals) {
            const Type& part = *module_.typeOf(pointer).element;
            if (key.first == variable && !part.isComposite())
                frame_->locals[key].temps =
                    inTemps(place.lanes[0].number + key.second, formatOf(part), part.count);
        }
    } else {
        Local& local = frame_->locals[{variable, 0}];
        place = local.temps = code_.temps(formatOf(type), type.count);
        // The debugger is shown the uniform, while the temps still serve loads and stores.
        if (local.always.count()) place = local.always;
        const auto slotOf = [](const Lane& lane) { return lane.number + lane.row; };
        // Counts registers from the first lane to the last: lanes in registers 8 and 9 give 2
        // slots, or 3 if the value is long.
        shown.slots =
            slotOf(place.lanes.back()) - slotOf(place.lanes[0]) + (place.isLong() ? 2 : 1);
    }
    if (known)
        notes_.addVariable(TZC_DI_TAG_VARIABLE, variable, frame_->debugEntry, shown,
                           place.lanes[0].number, place.lanes[0].uniform);
}

// A copy serves until the variable changes.
Value Translator::loadLocal(Local& local) {
    if (!local.copy.count()) local.copy = code_.copy(local.temps);
    return local.copy;
}

void Translator::storeLocal(Local& local, const Value& data) {
    // Without temps the copy is the only holder of the value, so no move is needed.
    if (!local.temps.count()) {
        local.copy = data;
        return;
    }
    Value target = {local.temps.format, {}}, changed = {data.format, {}};
    const Value whole = data.spread(local.temps.count());
    for (uint32_t i = 0; i < whole.count(); ++i) {
        // If the copy is (a, b, c, d) and the new value (a, e, c, d), only the second lane is
        // moved.
        if (local.copy.count() && local.copy.lanes[i] == whole.lanes[i]) continue;
        target += local.temps[i];
        changed += whole[i];
    }
    code_.move(target, changed);
    local.copy = {};
}

// Another way may lead to the next block.
void Translator::forgetCopies() {
    // Locals without temps keep their copy, as there is nothing to read it from again.
    for (auto& [id, local] : frame_->locals)
        if (local.temps.count()) local.copy = {};
}

}  // namespace frontend::opencl
