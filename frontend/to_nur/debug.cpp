// What a debugger is told: functions, scopes, variables, their types and their places.
#include <algorithm>

#include "to_nur/translator.h"

namespace frontend {
namespace {

constexpr size_t kMaxMembers = 64;  // of one variable

// Starts out empty, with first above last, so that the first line added sets both. Adding 7 and
// then 4 gives 4 to 7.
struct Lines {
    uint32_t first = UINT32_MAX, last = 0;

    void add(uint32_t line) {
        if (!line) return;
        first = std::min(first, line);
        last = std::max(last, line);
    }
    // An empty range lies within every other.
    bool holds(const Lines& other) const { return first <= other.first && other.last <= last; }
};

}  // namespace

// The parts of a `for` lie in one line, and glslang knows no columns. So they are numbered.
void Translator::noteLine(const Instruction& in) {
    constexpr uint32_t kMaxColumn = 1023;
    if (!in.line) return;
    if (in.line != code_.line || in.opcode == spv::OpLabel)
        code_.column = std::min(++frame_->lineVisits[in.line], kMaxColumn);
    code_.line = in.line;
}

// Variables of the same name are told apart by the lines that use them: each gets a block there.
void Translator::noteFunction(const spirv::Function& function) {
    TZC_DI_CONTEXT* info = shader_.debugInfo.get();
    if (!info) return;
    Lines all;
    // Holds just the function's own variables. Operands that are not in it, such as globals, are
    // passed over.
    std::map<Id, Lines> uses;
    std::map<std::string, uint32_t> names;
    // Parameters count as well, so a local variable named like a parameter gets a block of its
    // own.
    for (const Instruction& parameter : function.parameters)
        ++names[module_.name(parameter.result)];
    for (const Instruction& in : function.code) {
        all.add(in.line);
        if (in.opcode == spv::OpVariable) {
            // Makes the entry, still empty, so that later operands find it.
            uses[in.result];
            ++names[module_.name(in.result)];
        }
        for (const Id id : in.operands)
            if (const auto found = uses.find(id); found != uses.end()) found->second.add(in.line);
    }
    const auto addScope = [&](uint32_t tag, uint16_t parent, const char* name, const Lines& lines) {
        return tzcDIAddDIE(info, tag, parent, name, 0, lines.first, lines.last, 0);
    };
    NUR_Function* made = code_.position.function;
    const char* name = NUR_Symbol_GetNameString(code_.shader(), code_.symbol(made->symbolId));
    made->debugEntry = addScope(TZC_DI_TAG_SUBPROGRAM, info->cuDie, name, all);

    std::vector<std::pair<Id, Lines>> blocks;
    // A name that occurs once needs no block, and a variable without a known line has no place for
    // one.
    for (const auto& [id, lines] : uses)
        if (names[module_.name(id)] > 1 && lines.last) blocks.emplace_back(id, lines);
    // By first line, and for the same first line the longer range goes first. So 10 to 20 comes
    // before 10 to 12, and a block always comes before those inside it.
    std::ranges::stable_sort(blocks, [](const auto& a, const auto& b) {
        return std::pair(a.second.first, b.second.last) < std::pair(b.second.first, a.second.last);
    });
    // A stack of the blocks around the current one. The function's own range holds the lines of
    // all uses, so the search below stops there at the latest. Ranges that merely overlap, such as
    // 10 to 14 and 12 to 18, do not nest and end up side by side.
    std::vector<std::pair<uint16_t, Lines>> open = {{static_cast<uint16_t>(made->debugEntry), all}};
    for (const auto& [id, lines] : blocks) {
        while (!open.back().second.holds(lines)) open.pop_back();
        const uint16_t block =
            addScope(TZC_DI_TAG_LEXICAL_BLOCK, open.back().first, nullptr, lines);
        open.emplace_back(block, lines);
        // Looked up by noteVariable(), so this has to run before the function's variables are
        // noted.
        frame_->scopes[id] = block;
    }
}

void Translator::noteVariable(uint32_t tag, Id id, const NUR_Symbol* variable, const Type& type) {
    if (!shader_.debugInfo) return;
    const auto block = frame_->scopes.find(id);
    const auto scope = globals_.contains(id)           ? shader_.debugInfo->cuDie
                       : block != frame_->scopes.end() ? block->second
                                                       : code_.position.function->debugEntry;
    noteVariable(tag, module_.name(id), static_cast<uint16_t>(scope), variable, type);
}

// A debugger finds a variable by its registers, so it gets them here and not from the compiler.
void Translator::noteVariable(uint32_t tag, const std::string& name, uint16_t scope,
                              const NUR_Symbol* variable, const Type& type) {
    // Leaves before any registers are reserved, so the compiler stays free to place what has no
    // name.
    if (name.empty()) return;
    const uint32_t first = code_.reserveRegisters(variable, type.slots);
    notePlaces(tzcDIAddDIE(shader_.debugInfo.get(), tag, scope, name.c_str(), 0, code_.line,
                           code_.line, 0),
               type, first);
}

// Its members lie in memory, and the compiler knows the address.
void Translator::noteBlock(const Resource& block, uint16_t index) {
    TZC_DI_CONTEXT* info = shader_.debugInfo.get();
    if (!info || block.binding.arraySize > 1) return;
    const uint16_t entry = tzcDIAddDIE(info, TZC_DI_TAG_VARIABLE, info->cuDie, block.name.c_str(),
                                       0, code_.line, code_.line, 0);
    for (const Member& member :
         std::span(block.members).first(std::min(block.members.size(), kMaxMembers))) {
        const uint16_t part =
            tzcDIAddDIE(info, TZC_DI_TAG_VARIABLE, entry, member.name.c_str(), 0, 0, 0, 0);
        const uint16_t place = tzcDIAddSWLoc(info);
        if (part == TZC_DI_NONE || place == TZC_DI_NONE) return;
        const Shape& shape = member.shape;
        // Indexed by shape.scalar, so the order has to match its values.
        constexpr uint32_t kScalars[] = {NUR_TYPE_FLOAT, NUR_TYPE_INT, NUR_TYPE_UINT,
                                         NUR_TYPE_BOOL};
        tzcDIGetDIE(info, part)->typeWord0 = 1;
        tzcDIGetDIE(info, part)->typeWord1 =
            NUR_TypeId_ComposeNonOpaqueType(kScalars[shape.scalar], shape.rows, shape.columns);
        tzcDIGetDIE(info, part)->firstSWLoc = place;
        // Lines are what the matrix stride separates: columns, or rows if the member is row-major.
        // A line takes 4 bytes for each component.
        const uint32_t lines = member.isRowMajor ? shape.rows : shape.columns;
        const uint32_t line = 4 * (member.isRowMajor ? shape.columns : shape.rows);
        TZC_DI_SW_LOCATION* location = tzcDIGetSWLoc(info, place);
        location->isUniform = 1;
        location->regFirst = index;
        location->memStart = static_cast<uint16_t>(member.offset);
        // The end is exclusive, and the last line counts without its padding. Four columns of
        // three rows at offset 32 with stride 16 end at 32 + 3 * 16 + 12 = 92. A vector has one
        // line, so its stride does not matter.
        location->memEnd =
            static_cast<uint16_t>(member.offset + (lines - 1) * member.matrixStride + line);
    }
}

// The members of a struct are entries below its own, whatever lies between.
void Translator::notePlaces(uint16_t entry, const Type& type, uint32_t first) {
    TZC_DI_CONTEXT* info = shader_.debugInfo.get();
    if (entry == TZC_DI_NONE) return;
    if (type.withoutArrays().isStruct()) {
        // Shared by all levels of the recursion, so the limit holds for the whole variable and not
        // for each struct in it.
        uint32_t count = 0;
        const auto addMembers = [&](const auto& self, const std::string& name, const Type& whole,
                                    uint32_t reg) -> void {
            // Arrays of plain types stop here too: they stay one entry, and the code below writes
            // down their dimensions.
            if (!whole.withoutArrays().isStruct()) {
                if (++count > kMaxMembers) return;
                return notePlaces(
                    tzcDIAddDIE(info, TZC_DI_TAG_VARIABLE, entry, name.c_str(), 0, 0, 0, 0), whole,
                    reg);
            }
            for (uint32_t i = 0; i < whole.partCount(); ++i) {
                const std::string part =
                    whole.isStruct() ? (name.empty() ? "" : name + ".") + whole.fields[i].name
                                     : spirv::elementName(name, i);
                // Registers add up on the way down, as the names do: field b of field a becomes
                // "a.b", at the slot of a plus that of b.
                self(self, part, whole.part(i), reg + whole.slotOf(i));
            }
        };
        return addMembers(addMembers, "", type, first);
    }

    const uint16_t place = tzcDIAddSWLoc(info);
    if (place == TZC_DI_NONE) return;
    TZC_DIE* variable = tzcDIGetDIE(info, entry);
    variable->firstSWLoc = place;
    variable->typeWord0 = 1;
    variable->typeWord1 = typeId(type.withoutArrays());
    // From the outermost dimension inwards, so an array of 2 arrays of 3 is noted as 2, 3. There
    // is room for four; further ones are left out.
    for (const Type* array = &type; array->isArray(); array = array->element)
        if (variable->typeWord2 < 4) variable->typeWords3to6[variable->typeWord2++] = array->count;
    TZC_DI_SW_LOCATION* location = tzcDIGetSWLoc(info, place);
    location->isRegister = 1;
    location->regFirst = static_cast<uint16_t>(first);
    // Inclusive, unlike endVirReg: 3 slots from register 8 on end at 10.
    location->regLast = static_cast<uint16_t>(first + type.slots - 1);
    // One bit for each component: three rows give 8 - 1 = 7, which is x, y and z.
    location->channelMask = static_cast<uint16_t>((1u << type.withoutArrays().shape().rows) - 1);
}

}  // namespace frontend
