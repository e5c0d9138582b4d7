/*
 * Writes the debug entries of a module: functions, the blocks in them, variables, and the
 * registers or bytes where these lie. The first addFunction makes the scopes of all functions;
 * each call then finds the blocks of its own function and fills scopes_ and arguments_.
 * addVariable reads both, so it has to come after addFunction for the same function. Variables of
 * the whole module go below the entry of the compilation unit instead. New variables take the line
 * that enter saw last, and without info_ nothing is recorded.
 */
#include "source_notes.h"

#include <algorithm>
#include <array>
#include <numeric>

namespace frontend {

using spirv::Id;
using spirv::Instruction;
using spirv::Type;

namespace {

constexpr size_t kMaxMembers = 64;  // of one variable

// Starts empty, with first above last. Any range holds the empty one, so addFunction tests last
// before it asks.
struct Lines {
    uint32_t first = UINT32_MAX, last = 0;

    void add(uint32_t line) {
        if (!line) return;
        first = std::min(first, line);
        last = std::max(last, line);
    }
    bool holds(const Lines& other) const { return first <= other.first && other.last <= last; }
};

uint32_t typeIdOf(const Shape& shape, uint32_t width = 32) {
    // By the bytes of a component.
    static const std::map<uint32_t, std::array<uint32_t, 4>> kScalars = {
        {1, {0, NUR_TYPE_CHAR, NUR_TYPE_UCHAR}},
        {2, {NUR_TYPE_HALF, NUR_TYPE_SHORT, NUR_TYPE_USHORT}},
        {4, {NUR_TYPE_FLOAT, NUR_TYPE_INT, NUR_TYPE_UINT, NUR_TYPE_BOOL}},
        {8, {NUR_TYPE_DOUBLE, NUR_TYPE_INT64, NUR_TYPE_UINT64}}};
    // The row comes from width / 8 and the column from shape.scalar; a width with no row, such as
    // 1, makes at() throw.
    return NUR_TypeId_ComposeNonOpaqueType(kScalars.at(width / 8)[shape.scalar], shape.rows,
                                           shape.columns);
}

// "[1][2]"; nothing for what is no array.
std::string elementOf(const Type& type, uint32_t number) {
    if (!type.isArray()) return "";
    // For an int[2][3], number 5 gives 5 / 3 = 1 and 5 % 3 = 2, so "[1][2]".
    const uint32_t below = type.element->elementCount();
    return spirv::elementName("", number / below) + elementOf(*type.element, number % below);
}

std::vector<uint32_t> inARow(uint32_t first, uint32_t count) {
    std::vector<uint32_t> numbers(count);
    std::iota(numbers.begin(), numbers.end(), first);
    return numbers;
}

}  // namespace

void SourceNotes::enter(const Instruction& in) {
    constexpr uint32_t kMaxColumn = 1023;
    if (!info_ || !in.line) return;
    if (in.line != line || in.opcode == spv::OpLabel || isBehindCall)
        column = std::min(++visits_[in.line], kMaxColumn);
    line = in.line;
    isBehindCall = in.opcode == spv::OpFunctionCall;
}

static Lines linesOf(const spirv::Function& function) {
    Lines lines;
    for (const Instruction& in : function.code) lines.add(in.line);
    return lines;
}

// The entry point also gives global variables their initial values, on lines that may lie on the
// other side of other functions. Its last instruction is its own.
static Lines ownLinesOf(const spirv::Module& module, const spirv::Function& function) {
    Lines own = linesOf(function);
    if (module.isOpenCl || &function != &module.function(module.entry)) return own;
    // The fixed point: functions that end before this line cut the range from below, those that
    // start after it from above. The function itself does neither, as its range contains the line.
    const uint32_t line = function.code.back().line;
    for (const Id id : module.functionIds) {
        const Lines other = linesOf(module.function(id));
        // Where main only begins, it runs nothing yet.
        const bool isShared = std::ranges::any_of(function.code, [&](const Instruction& in) {
            return in.line == other.last && in.opcode != spv::OpLabel &&
                   in.opcode != spv::OpVariable;
        });
        if (other.last < line) own.first = std::max(own.first, other.last + !isShared);
        if (other.first > line) own.last = std::min(own.last, other.first - 1);
    }
    return own;
}

uint16_t SourceNotes::addFunction(const spirv::Function& function) {
    if (!info_) return TZC_DI_NONE;
    const auto addScope = [&](uint32_t tag, uint16_t parent, const char* text, const Lines& lines) {
        return tzcDIAddDIE(info_, tag, parent, text, 0, lines.first, lines.last, 0);
    };
    // Of functions that share a line, a debugger takes the first one: always the same.
    if (functions_.empty())
        for (const Id id : module_.functionIds) {
            const spirv::Function& each = module_.function(id);
            const std::string name = module_.name(id).substr(0, module_.name(id).find('('));
            functions_[&each] = addScope(TZC_DI_TAG_SUBPROGRAM, info_->cuDie, name.c_str(),
                                         ownLinesOf(module_, each));
        }
    // The keys are addresses, so the function has to be the module's own object, not a copy.
    const uint16_t entry = functions_.at(&function);
    const Lines all = ownLinesOf(module_, function);
    std::map<Id, Lines> uses;
    std::map<std::string, uint32_t> names;
    for (const Instruction& parameter : function.parameters)
        if (!module_.isOpenCl) ++names[module_.name(parameter.result)];
    for (const Instruction& in : function.code) {
        if (in.opcode == spv::OpVariable) {
            const auto known = module_.declared(in.result);
            uses[in.result] = known ? Lines{known->firstLine, known->lastLine} : Lines{};
            ++names[module_.name(in.result)];
        }
        for (const Id id : in.opcode == spv::OpFunctionCall ? in.from(1) : std::span<const Id>()) {
            // Outside OpenCL, a variable named param that is passed to a call is left out:
            // addVariable skips it, and it no longer makes the name a repeated one. A second call
            // with it finds nothing to erase, so the name is counted down once.
            if (module_.isOpenCl || module_.name(id) != "param" || !uses.erase(id)) continue;
            --names["param"];
            arguments_.insert(id);
        }
        for (const Id id : in.operands)
            if (const auto found = uses.find(id); found != uses.end()) found->second.add(in.line);
    }

    std::vector<std::pair<Id, Lines>> blocks;
    // Only a name that occurs more than once needs a block; other variables stay in the function's
    // scope, as do those whose lines leave it.
    for (const auto& [id, lines] : uses)
        if (names[module_.name(id)] > 1 && lines.last && all.holds(lines))
            blocks.emplace_back(id, lines);
    // Earlier starts come first, and of equal starts the longer range, so an outer block precedes
    // those in it: 3-9, then 3-5, then 4-5.
    std::ranges::stable_sort(blocks, [](const auto& a, const auto& b) {
        return std::pair(a.second.first, b.second.last) < std::pair(b.second.first, a.second.last);
    });
    // The blocks still open, innermost last. For 3-9, 4-5 and 7-8, the second is popped before the
    // third, whose parent is then 3-9. The function at the bottom holds each range in blocks, so
    // the stack cannot run empty.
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
                              uint32_t firstRegister, bool isUniform) {
    const std::string name = module_.name(id);
    if (!info_ || name.empty() || arguments_.contains(id)) return;
    const auto block = scopes_.find(id);
    const uint16_t scope = block == scopes_.end() ? function : block->second;
    const std::vector<uint32_t> registers = inARow(firstRegister, type.slots);
    addPlaces(tzcDIAddDIE(info_, tag, scope, name.c_str(), 0, line, line, 0), type, 0,
              {registers, isUniform});
}

void SourceNotes::addGlobal(const std::string& name, const Type& type, uint32_t firstRegister) {
    const std::vector<uint32_t> registers = inARow(firstRegister, type.slots);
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
    // The limit is tested once per element: with 20 members, elements 0 to 3 go in, 80 entries in
    // all.
    for (uint32_t i = 0; i < places.size() && i * members.size() < kMaxMembers; ++i)
        for (const Member& member : members)
            addMember(entry, elementOf(type, i), member, isUniform, places[i]);
}

void SourceNotes::addMember(uint16_t block, std::string name, const Member& member, bool isUniform,
                            const BlockPlace& where) {
    const Shape& shape = member.shape;
    const uint32_t vectors = member.isRowMajor ? shape.rows : shape.columns;
    const uint32_t bytes = 4 * (member.isRowMajor ? shape.columns : shape.rows);
    // A 3x3 column-major matrix at offset 16 with stride 16 ends at 16 + 2 * 16 + 12 = 60. The
    // location stores both ends in 16 bits, so a member that ends higher is left out.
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
    // These two hold the place of the block here, not registers; the bytes are in memStart and
    // memEnd.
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
        // Walks down to the members that are no structures and puts each straight below the entry
        // under its full name, such as "lights[1].color". An array of plain values stays one
        // entry. Here reg is still a slot, not yet a register.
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
    const Type& element = type.withoutArrays();
    variable->typeWord1 = typeIdOf(element.shape(), element.width);
    // Outer dimensions first, at most four: a float[2][3] adds 2 and 3.
    for (const Type* array = &type; array->isArray(); array = array->element)
        if (variable->typeWord2 < 4) variable->typeWords3to6[variable->typeWord2++] = array->count;
    TZC_DI_SW_LOCATION* location = tzcDIGetSWLoc(info_, place);
    location->isRegister = 1;
    location->isUniform = slots.areUniforms;
    first = slots.numbers[first];
    location->regFirst = static_cast<uint16_t>(first);
    // Within one entry the registers must follow each other: slot 4 in register 9, with 3 slots,
    // gives 9 to 11.
    location->regLast = static_cast<uint16_t>(first + type.slots - 1);
    // One bit per channel: three rows give 7.
    location->channelMask =
        static_cast<uint16_t>((1u << std::min(element.shape().rows, NUR_CHANNEL_COUNT + 0u)) - 1);
}

}  // namespace frontend
