// For the legacy code generator: an array of temps that gets nothing but constants, and in each
// place always the same one, becomes a uniform with these values. No thread has to write it then,
// and a long one needs no more registers than a fragment may have.
//
//     MOV temp(4).x, 0.5                      uniform float table[2] = {0.5, 0.25}
//     MOV temp(5).x, 0.25
//     MOV temp(7).x, temp(4+temp(6).x).x      MOV temp(7).x, uniform(0+temp(6).x).x
//
// When the writes run does not matter: who reads a place before has an undefined value either way.
//
// Shaders that go through NUR have a pass there that does the same.
#include "legacy/shader/members/tables.h"
#include "legacy/link/blocks/blocks.h"
#include "legacy/link/steps.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/temps.h"

using namespace tzc;

namespace {

constexpr uint32_t kMostIndexedOffset = ztSL_LOW_OFFSET_MASK;  // beside an index register

struct Table {
    sl::TempRange temps;
    uint32_t place = 0;  // of its first temp in the list of values
    bool isConstant = true;
    bool isWritten = false;
    uint8_t format = ztSL_FLOAT;
    uint32_t components = 0;  // that are written or read
    const ztUNIFORM* uniform = nullptr;
};

struct Value {
    uint32_t words[4];
    uint32_t written;
};

bool isChosenByRegister(const sl::TempUse& use) {
    return use.isIndexed && (use.place == sl::Place::Source0 || use.place == sl::Place::Source1);
}

class TableMaker {
  public:
    explicit TableMaker(ztSHADER* shader) : shader_(shader) {}

    ztSTATUS run();

  private:
    ztSTATUS findArrays();
    Table* tableOf(const sl::TempUse& use);
    void look(const ztSL_INSTRUCTION& inst, const sl::TempUse& use);
    bool takeValue(Table& table, const ztSL_INSTRUCTION& inst, const sl::TempUse& use);
    bool hasRoom(const Table& table) const;
    ztSTATUS makeUniform(Table& table);
    void rewrite(ztSL_INSTRUCTION& inst);

    ztSHADER* shader_;
    sl::Scratch<Table> tables_;
    sl::Scratch<Value> values_;
};

// The arrays that some source indexes. What is written to an output is seen from outside.
ztSTATUS TableMaker::findArrays() {
    for (const ztVARIABLE* variable : variablesOf(shader_)) {
        if (variable->parent != -1) continue;
        const sl::TempRange temps = sl::indexingRangeOf(shader_, variable);
        if (temps.size() > 1) TZC_TRY(tables_.push({.temps = temps}));
    }
    uint32_t count = 0;
    for (Table& table : tables_) {
        const auto isIndexed = [&](const ztSL_INSTRUCTION& inst) {
            return std::ranges::any_of(sl::tempsOf(inst), [&](const sl::TempUse& use) {
                return isChosenByRegister(use) && table.temps.holds(use.temp);
            });
        };
        const auto overlaps = [&](const Table& other) {
            return &other != &table && other.temps.first < table.temps.end &&
                   table.temps.first < other.temps.end;
        };
        const bool isOutput = outputsOf(shader_).find(
            [&](const ztOUTPUT* output) { return table.temps.holds(output->tempIndex); });
        table.isConstant = !isOutput && std::ranges::none_of(tables_, overlaps) &&
                           std::ranges::any_of(codeOf(shader_), isIndexed);
    }
    for (const Table& table : tables_) {
        if (table.isConstant) tables_[count++] = table;
    }
    tables_.truncate(count);
    for (Table& table : tables_) {
        table.place = values_.size();
        TZC_TRY(values_.grow(table.temps.size()));
    }
    return ztSTATUS_OK;
}

Table* TableMaker::tableOf(const sl::TempUse& use) {
    const sl::TempRange temps = {use.temp + use.offset, use.temp + use.offset + use.count};
    for (Table& table : tables_) {
        if (table.temps.holds(use.temp) ||
            (temps.first < table.temps.end && table.temps.first < temps.end))
            return &table;
    }
    return nullptr;
}

// False when the instruction gives the temp anything but a constant, or another one than before.
bool TableMaker::takeValue(Table& table, const ztSL_INSTRUCTION& inst, const sl::TempUse& use) {
    const sl::Source source = sl::sourceOf(inst, 0);
    const sl::Target target = sl::targetOf(inst);
    const bool isWord =
        source.format == ztSL_FLOAT || source.format == ztSL_INT || source.format == ztSL_UINT;
    if (inst.opcode != ztSL_MOV || !source.isConstant() || source.hasModifier() || !isWord ||
        target.format != source.format || target.saturate || use.isIndexed ||
        (table.isWritten && table.format != source.format))
        return false;
    table.isWritten = true;
    table.format = source.format;
    table.components |= use.components;
    Value& value = values_[table.place + use.temp + use.offset - table.temps.first];
    for (uint32_t i = 0; i < 4; ++i) {
        if (!(use.components >> i & 1)) continue;
        if (value.written >> i & 1 && value.words[i] != source.bits()) return false;
        value.words[i] = source.bits();
    }
    value.written |= use.components;
    return true;
}

// An array stays one of constants while its writes are as above, and each read is a source of one
// register that lies in it. An operand that only names a temp (Role::Named) does neither.
void TableMaker::look(const ztSL_INSTRUCTION& inst, const sl::TempUse& use) {
    Table* table = tableOf(use);
    if (!table || !table->isConstant) return;
    if (use.place == sl::Place::Target) {
        table->isConstant = use.role == sl::Role::Named || takeValue(*table, inst, use);
        return;
    }
    const uint32_t distance = use.temp + use.offset - table->temps.first;
    table->components |= use.components;
    table->isConstant = (use.place == sl::Place::Source0 || use.place == sl::Place::Source1) &&
                        use.count == 1 && table->temps.holds(use.temp + use.offset) &&
                        (!use.isIndexed || distance <= kMostIndexedOffset);
}

bool TableMaker::hasRoom(const Table& table) const {
    constexpr uint32_t kSpareRegisters = 32;  // for other constants
    uint32_t count = kSpareRegisters + table.temps.size();
    for (const uint32_t category : {ztUNIFORM_NORMAL, ztUNIFORM_BLOCK_MEMBER}) {
        uint32_t taken = 0;
        (void)ztSHADER_GetUniformVectorCountByCategory(shader_, category, &taken);
        count += taken;
    }
    return count <= tree::constantRegisterLimit(shader_->type);
}

ztSTATUS TableMaker::makeUniform(Table& table) {
    const auto width = static_cast<uint32_t>(std::bit_width(table.components));
    sl::Scratch<uint32_t> words;
    for (uint32_t i = 0; i < table.temps.size(); ++i) {
        for (uint32_t component = 0; component < width; ++component)
            TZC_TRY(words.push(values_[table.place + i].words[component]));
    }
    uint32_t rows, type;
    ztTYPE_GetTypeAndRowsFromFormat(table.format, width, &rows, &type);
    ztUNIFORM* uniform;
    TZC_TRY(sl::addTable(shader_, type, table.temps.size(), words.begin(), &uniform));
    uniform->flags |= ztUNIFORM_FLAG_USED_IN_SHADER | ztUNIFORM_FLAG_READ_INDEXED;
    table.uniform = uniform;
    return ztSTATUS_OK;
}

void TableMaker::rewrite(ztSL_INSTRUCTION& inst) {
    const ztSL_INSTRUCTION before = inst;
    for (const sl::TempUse& use : sl::tempsOf(before)) {
        const Table* table = tableOf(use);
        if (!table || !table->uniform || use.role == sl::Role::Named) continue;
        if (use.place == sl::Place::Target) {
            ztSL_ClearInstruction(&inst);
            return;
        }
        const uint32_t which = use.place == sl::Place::Source1;
        sl::Source source = sl::sourceOf(inst, which);
        source.kind = ztSL_KIND_UNIFORM;
        source.setNumber(table->uniform->index);
        sl::setSource(inst, which, source.atOffset(use.temp + use.offset - table->temps.first));
    }
}

ztSTATUS TableMaker::run() {
    TZC_TRY(findArrays());
    if (!tables_.size()) return ztSTATUS_OK;
    for (const ztSL_INSTRUCTION& inst : codeOf(shader_))
        for (const sl::TempUse& use : sl::tempsOf(inst)) look(inst, use);
    for (Table& table : tables_)
        if (table.isConstant && table.isWritten && hasRoom(table)) TZC_TRY(makeUniform(table));
    for (ztSL_INSTRUCTION& inst : codeOf(shader_)) rewrite(inst);
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS _ztLinkConstantTables(ztSHADER* shader) {
    const bool indexesTemps = std::ranges::any_of(codeOf(shader), [](const ztSL_INSTRUCTION& inst) {
        return std::ranges::any_of(sl::tempsOf(inst), isChosenByRegister);
    });
    return indexesTemps ? TableMaker(shader).run() : ztSTATUS_OK;
}
