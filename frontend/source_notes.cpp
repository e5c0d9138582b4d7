#include "source_notes.h"

#include <algorithm>
#include <numeric>

namespace frontend {

using spirv::Id;
using spirv::Instruction;
using spirv::Type;

namespace {

constexpr size_t kMaxMembers = 64;  // of one variable

struct Lines {
    uint32_t first = UINT32_MAX, last = 0;

    void add(uint32_t line) {
        if (!line) return;
        first = std::min(first, line);
        last = std::max(last, line);
    }
    bool holds(const Lines& other) const { return first <= other.first && other.last <= last; }
};

uint32_t typeIdOf(const Shape& shape) {
    constexpr uint32_t kScalars[] = {NUR_TYPE_FLOAT, NUR_TYPE_INT, NUR_TYPE_UINT, NUR_TYPE_BOOL};
    return NUR_TypeId_ComposeNonOpaqueType(kScalars[shape.scalar], shape.rows, shape.columns);
}

// "[1][2]"; nothing for what is no array.
std::string elementOf(const Type& type, uint32_t number) {
    if (!type.isArray()) return "";
    const uint32_t below = type.element->elementCount();
    return spirv::elementName("", number / below) + elementOf(*type.element, number % below);
}

}  // namespace

void SourceNotes::enter(const Instruction& in) {
    constexpr uint32_t kMaxColumn = 1023;
    if (!info_ || !in.line) return;
    if (in.line != line || in.opcode == spv::OpLabel)
        column = std::min(++visits_[in.line], kMaxColumn);
    line = in.line;
}

uint16_t SourceNotes::addFunction(const std::string& name, const spirv::Function& function) {
    if (!info_) return TZC_DI_NONE;
    Lines all;
    std::map<Id, Lines> uses;
    std::map<Id, Id> holders;  // the variable that has a value
    uint32_t last = 0;
    std::map<std::string, uint32_t> names;
    for (const Instruction& parameter : function.parameters)
        ++names[module_.name(parameter.result)];
    for (const Instruction& in : function.code) {
        all.add(in.line);
        if (in.opcode == spv::OpVariable) {
            uses[in.result];
            ++names[module_.name(in.result)];
        }
        if (in.line) last = in.line;
        if (in.opcode == spv::OpExtInst && module_.name(in[0]).starts_with("OpenCL.DebugInfo")) {
            const auto [variable, isNew] = uses.try_emplace(in[2]);
            variable->second.add(last);
            if (isNew) ++names[module_.name(in[2])];
            if (!module_.constant(in[3])) holders[in[3]] = in[2];
            continue;
        }
        for (const Id id : in.operands) {
            const auto holder = holders.find(id);
            const auto found = uses.find(holder == holders.end() ? id : holder->second);
            if (found != uses.end()) found->second.add(in.line);
        }
    }
    const auto addScope = [&](uint32_t tag, uint16_t parent, const char* text, const Lines& lines) {
        return tzcDIAddDIE(info_, tag, parent, text, 0, lines.first, lines.last, 0);
    };
    const uint16_t entry = addScope(TZC_DI_TAG_SUBPROGRAM, info_->cuDie, name.c_str(), all);

    std::vector<std::pair<Id, Lines>> blocks;
    for (const auto& [id, lines] : uses)
        if (names[module_.name(id)] > 1 && lines.last) blocks.emplace_back(id, lines);
    std::ranges::stable_sort(blocks, [](const auto& a, const auto& b) {
        return std::pair(a.second.first, b.second.last) < std::pair(b.second.first, a.second.last);
    });
    std::vector<std::pair<uint16_t, Lines>> open = {{entry, all}};
    for (const auto& [id, lines] : blocks) {
        while (!open.back().second.holds(lines)) open.pop_back();
        const uint16_t block =
            addScope(TZC_DI_TAG_LEXICAL_BLOCK, open.back().first, nullptr, lines);
        open.emplace_back(block, lines);
        scopes_[id] = block;
    }
    return entry;
}

void SourceNotes::addVariable(uint32_t tag, Id id, uint16_t function, const Type& type,
                              uint32_t firstRegister) {
    const std::string name = module_.name(id);
    if (!info_ || name.empty()) return;
    const auto block = scopes_.find(id);
    const uint16_t scope = block == scopes_.end() ? function : block->second;
    addPlaces(tzcDIAddDIE(info_, tag, scope, name.c_str(), 0, line, line, 0), type, firstRegister);
}

void SourceNotes::addGlobal(const std::string& name, const Type& type, uint32_t firstRegister) {
    std::vector<uint32_t> registers(type.slots);
    std::iota(registers.begin(), registers.end(), firstRegister);
    addGlobal(name, type, {registers});
}

void SourceNotes::addGlobal(const std::string& name, const Type& type, const NotedSlots& slots) {
    if (!info_ || name.empty() || type.isOpaque()) return;
    addPlaces(tzcDIAddDIE(info_, TZC_DI_TAG_VARIABLE, info_->cuDie, name.c_str(), 0, line, line, 0),
              type, 0, slots);
}

void SourceNotes::addBlock(const std::string& name, const Type& type, bool isUniform,
                           std::span<const BlockPlace> places) {
    if (!info_) return;
    const uint16_t entry =
        tzcDIAddDIE(info_, TZC_DI_TAG_VARIABLE, info_->cuDie, name.c_str(), 0, line, line, 0);
    const std::vector<Member> members = spirv::membersOf(type.withoutArrays(), kMaxMembers);
    for (uint32_t i = 0; i < places.size() && i * members.size() < kMaxMembers; ++i)
        for (const Member& member : members)
            addMember(entry, elementOf(type, i), member, isUniform, places[i]);
}

void SourceNotes::addMember(uint16_t block, std::string name, const Member& member, bool isUniform,
                            const BlockPlace& where) {
    const Shape& shape = member.shape;
    const uint32_t vectors = member.isRowMajor ? shape.rows : shape.columns;
    const uint32_t bytes = 4 * (member.isRowMajor ? shape.columns : shape.rows);
    const uint32_t end = member.offset + (vectors - 1) * member.matrixStride + bytes;
    if (end > UINT16_MAX) return;
    name += (name.empty() ? "" : ".") + member.name;
    const uint16_t part = tzcDIAddDIE(info_, TZC_DI_TAG_VARIABLE, block, name.c_str(), 0, 0, 0, 0);
    const uint16_t place = tzcDIAddSWLoc(info_);
    if (part == TZC_DI_NONE || place == TZC_DI_NONE) return;
    tzcDIGetDIE(info_, part)->typeWord0 = 1;
    tzcDIGetDIE(info_, part)->typeWord1 = typeIdOf(shape);
    tzcDIGetDIE(info_, part)->firstSWLoc = place;
    TZC_DI_SW_LOCATION* location = tzcDIGetSWLoc(info_, place);
    location->isUniform = isUniform;
    location->regFirst = where.index;
    location->regLast = where.element;
    location->memStart = static_cast<uint16_t>(member.offset);
    location->memEnd = static_cast<uint16_t>(end);
}

// The members of a struct are entries below its own, whatever lies between.
void SourceNotes::addPlaces(uint16_t entry, const Type& type, uint32_t first,
                            const NotedSlots& slots) {
    if (entry == TZC_DI_NONE || type.isOpaque()) return;
    if (type.withoutArrays().isStruct()) {
        uint32_t count = 0;
        const auto addMembers = [&](const auto& self, const std::string& name, const Type& whole,
                                    uint32_t reg) -> void {
            if (!whole.withoutArrays().isStruct()) {
                if (++count > kMaxMembers) return;
                return addPlaces(
                    tzcDIAddDIE(info_, TZC_DI_TAG_VARIABLE, entry, name.c_str(), 0, 0, 0, 0), whole,
                    reg, slots);
            }
            for (uint32_t i = 0; i < whole.partCount(); ++i) {
                const std::string part =
                    whole.isStruct() ? (name.empty() ? "" : name + ".") + whole.fields[i].name
                                     : spirv::elementName(name, i);
                self(self, part, whole.part(i), reg + whole.slotOf(i));
            }
        };
        return addMembers(addMembers, "", type, first);
    }

    const uint16_t place = tzcDIAddSWLoc(info_);
    if (place == TZC_DI_NONE) return;
    TZC_DIE* variable = tzcDIGetDIE(info_, entry);
    variable->firstSWLoc = place;
    variable->typeWord0 = 1;
    variable->typeWord1 = typeIdOf(type.withoutArrays().shape());
    for (const Type* array = &type; array->isArray(); array = array->element)
        if (variable->typeWord2 < 4) variable->typeWords3to6[variable->typeWord2++] = array->count;
    TZC_DI_SW_LOCATION* location = tzcDIGetSWLoc(info_, place);
    location->isRegister = 1;
    location->isUniform = slots.areUniforms;
    if (!slots.numbers.empty()) first = slots.numbers[first];
    location->regFirst = static_cast<uint16_t>(first);
    location->regLast = static_cast<uint16_t>(first + type.slots - 1);
    location->channelMask = static_cast<uint16_t>((1u << type.withoutArrays().shape().rows) - 1);
}

}  // namespace frontend
