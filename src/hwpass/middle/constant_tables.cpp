// An array that gets nothing but constants, and in each place always the same one, might as well
// hold them from the start. So it becomes a uniform with a value, which no thread has to write, and
// which takes none of its registers:
//
//     MOV   a, 0.5               float[2] uniform table = {0.5, 0.25};
//     MOV   a+1, 0.25
//     LDARR x, a, i              LDARR x, table, i
//
// It does not matter when the code writes the constants: what is read before may be anything.
//
// Where constant registers run short, or are slow to index, the table goes into the block of memory
// that the compiler makes for such uniforms. An index outside the table must not read there what
// belongs to others.
#include <algorithm>
#include <bit>

#include "config/chip.h"
#include "hwpass/edit.h"
#include "hwpass/passes.h"
#include "hwpass/uniform_blocks/table.h"
#include "hwpass/walks.h"
#include "nur/constant/fold.h"
#include "nur/dump/trace.h"
#include "opt/common/hidden_regs.h"
#include "pass/pass_manager.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// Up to so many registers cost less than loads from memory.
constexpr uint32_t kFewRegisters = 16;
// What later passes may put into constant registers, besides the vectors that are in the code.
constexpr uint32_t kSpareRegisters = 32;

enum class Home {
    kVariable,  // as it is
    kConstantRegisters,
    kMemory
};

// Registers that an index may choose from, up to below `end`.
struct Table {
    uint32_t first;
    uint32_t end;
    uint32_t place = 0;  // of its first register in the lists of values
    Home home = Home::kVariable;
    bool isConstant = true;
    bool hasFloatIndex = false;  // which nothing would keep inside a table in memory
    uint32_t scalarTypeId = NUR_TYPE_UNKNOWN;
    uint32_t channels = 0;  // that are written or read
    uint32_t precision = NUR_PRECISION_DEFAULT;
    NUR_Symbol* uniform = nullptr;

    uint32_t count() const { return end - first; }
    uint32_t elementTypeId() const {
        return vectorType(scalarTypeId, static_cast<uint32_t>(std::bit_width(channels)));
    }
};

// An instruction that writes a table, or a source that reads one.
struct Access {
    NUR_Inst* inst;
    NUR_Operand* source;  // null when it writes
    uint32_t table;
};

using Values = LaneValues;  // of one register

bool choosesElement(const NUR_Inst* inst) {
    return inst->opcode == NUR_OP_LDARR && hasRegNumber(inst->src[0]) && !isLiteral(inst->src[1]);
}

// Lowering has put a MOVA before each load, unless the legacy code generator will do that.
bool hasOwnMova(const NUR_Inst* load) {
    return load->prev && load->prev->opcode == NUR_OP_MOVA &&
           load->prev->dest->symbol == load->src[1]->symbol;
}
NUR_Operand* indexOf(const NUR_Inst* load) {
    return hasOwnMova(load) ? load->prev->src[0] : load->src[1];
}

// Whether a value of the type lies in one register, with a whole word for each component.
bool isPlainType(uint32_t typeId) {
    const uint32_t scalarTypeId = wordTypeOf(typeId);
    return fitsOneRegister(typeId) &&
           (scalarTypeId == NUR_TYPE_FLOAT || scalarTypeId == NUR_TYPE_INT ||
            scalarTypeId == NUR_TYPE_UINT || scalarTypeId == NUR_TYPE_BOOL);
}

// Whether all that it does is to put constant words into a register which nobody outside sees.
bool writesConstant(const NUR_Inst* inst) {
    const NUR_Operand* source = inst->src[0];
    return inst->opcode == NUR_OP_MOV && !inst->condition && !inst->isPacked && !inst->isKept &&
           isPrivate(inst->dest) && !isModifiedOrShifted(inst->dest) && !source->leftShift &&
           NUR_Operand_IsConstOrInitUniform(source) && isPlainType(inst->dest->typeId) &&
           isPlainType(source->typeId);
}

class TableMaker {
  public:
    explicit TableMaker(TZC_PASS_WORKER* worker)
        : worker_(worker),
          shader_(shaderOf(worker)),
          tables_(worker->mm),
          accesses_(worker->mm),
          values_(worker->mm),
          written_(worker->mm) {}

    TZC_ERR run();

  private:
    TZC_ERR findArrays();
    TZC_ERR lookAt(NUR_Inst* inst);
    TZC_ERR note(NUR_Inst* inst, NUR_Operand* source, const Regs& regs);
    bool takeValue(Table& table, const NUR_Inst* move, uint32_t reg);
    bool takeRead(Table& table, NUR_Inst* inst, NUR_Operand* source, const Regs& regs);

    int64_t freeConstantRegisters() const;
    bool canMoveUniforms() const;
    void chooseHome(Table& table);
    std::span<const Values> valuesOf(const Table& table) const {
        return {&values_[table.place], table.count()};
    }
    const Table* twinOf(const Table& table) const;
    TZC_ERR makeUniform(Table& table);

    TZC_ERR rewriteLoad(const Table& table, NUR_Inst* load);
    TZC_ERR rewrite(const Access& access);

    TZC_PASS_WORKER* worker_;
    NUR_Shader* shader_;
    Vector<Table> tables_;  // in the order of their registers
    Vector<Access> accesses_;
    Vector<Values> values_;
    Vector<uint8_t> written_;  // the channels that have one
    int64_t freeRegisters_ = 0;
};

TZC_ERR TableMaker::run() {
    TZC_TRY(findArrays());
    for (NUR_Inst* inst : AllInsts(shader_)) TZC_TRY(lookAt(inst));  // are they constant?
    freeRegisters_ = freeConstantRegisters();
    for (Table& table : tables_) {
        if (table.isConstant && table.scalarTypeId) TZC_TRY(makeUniform(table));
    }
    for (const Access& access : accesses_) TZC_TRY(rewrite(access));
    return TZC_OK;
}

// ---- finding

// Arrays that share registers, as the members of an array of structs do, make one table.
TZC_ERR TableMaker::findArrays() {
    for (NUR_Inst* inst : AllInsts(shader_)) {
        if (!choosesElement(inst)) continue;
        const Regs regs = regsRead(inst, inst->src[0]);
        TZC_TRY(tables_.push({.first = regs.first, .end = regs.first + regs.count}));
    }
    std::ranges::sort(tables_, {}, &Table::first);
    uint32_t count = 0;
    for (const Table& table : tables_) {
        if (count && table.first < tables_[count - 1].end) {
            tables_[count - 1].end = std::max(tables_[count - 1].end, table.end);
        } else {
            tables_[count++] = table;
        }
    }
    tables_.truncate(count);

    HiddenRegs hidden(worker_->mm);
    TZC_TRY(hidden.find(shader_));
    uint32_t place = 0;
    for (Table& table : tables_) {
        table.isConstant = !hidden.has(Regs{table.first, table.count()});
        table.place = place;
        place += table.count();
    }
    TZC_TRY(values_.resize(place));
    return written_.resize(place);
}

// False when the register has got another value, or the table other types.
bool TableMaker::takeValue(Table& table, const NUR_Inst* move, uint32_t reg) {
    const uint32_t scalarTypeId = wordTypeOf(move->src[0]->typeId);
    if (!table.scalarTypeId) table.scalarTypeId = scalarTypeId;
    if (table.scalarTypeId != scalarTypeId) return false;
    const uint32_t place = table.place + reg - table.first;
    for (const uint32_t channel : Channels(move->dest->swizzle)) {
        const uint32_t value =
            NUR_Operand_GetConstChannelValue(move->src[0], shader_, channel, nullptr);
        if (nurEnableHas(written_[place], channel) && values_[place][channel] != value)
            return false;
        values_[place][channel] = value;
    }
    written_[place] |= move->dest->swizzle;
    table.channels |= move->dest->swizzle;
    table.precision = std::max(table.precision, NUR_Operand_GetPrecision(move->dest));
    return true;
}

// False when a uniform cannot take the table's place there: inside another operand, such as a list
// of arguments, or where the instruction reaches for a whole array.
bool TableMaker::takeRead(Table& table, NUR_Inst* inst, NUR_Operand* source, const Regs& regs) {
    const bool isElement = isArrayOfLoad(inst, source);
    table.channels |= regs.channels;
    table.hasFloatIndex |= isElement && isFloat(indexOf(inst));
    return (isElement || !mayTouchArray(inst)) && isPrivate(source) &&
           isPlainType((isElement ? inst->dest : source)->typeId) &&
           std::ranges::count(sourcesOf(inst), source);
}

TZC_ERR TableMaker::note(NUR_Inst* inst, NUR_Operand* source, const Regs& regs) {
    for (Table* table = std::ranges::upper_bound(tables_, regs.first, {}, &Table::end);
         table != tables_.end() && table->first < regs.first + regs.count; ++table) {
        if (!table->isConstant) continue;
        table->isConstant = source ? takeRead(*table, inst, source, regs)
                                   : writesConstant(inst) && takeValue(*table, inst, regs.first);
        const auto index = static_cast<uint32_t>(table - tables_.begin());
        if (table->isConstant) TZC_TRY(accesses_.push({inst, source, index}));
    }
    return TZC_OK;
}

TZC_ERR TableMaker::lookAt(NUR_Inst* inst) {
    const auto mayTouch = [&](const NUR_Operand* operand) {
        const uint32_t reg = regOf(operand);
        return reg != NUR_NONE &&
               (mayTouchArray(inst) || (reg >= tables_.front().first && reg < tables_.back().end));
    };
    if (mayTouch(inst->dest)) TZC_TRY(note(inst, /*source=*/nullptr, regsWritten(inst)));
    for (NUR_Operand* source : AllSources(inst)) {
        if (mayTouch(source)) TZC_TRY(note(inst, source, regsRead(inst, source)));
    }
    return TZC_OK;
}

// ---- where tables go

// How many constant registers nothing else may need.
int64_t TableMaker::freeConstantRegisters() const {
    const ztHW_CAPS& caps = hwConfigOf(worker_)->caps;
    const uint32_t stage = constantStageOf(shader_, hwConfigOf(worker_));
    if (stage >= kUniformStageCount) return 0;
    int64_t count = std::min(caps.constRegCount, caps.stageConstRegCount[stage]);
    count -= kSpareRegisters;
    for (const uint32_t id : idsOf(shader_->uniforms)) {
        const NUR_Symbol* symbol = symbolAt(shader_, id);
        if (symbol && symbol->kind != NUR_SYM_SAMPLER)
            count -= NUR_Symbol_GetVirRegCount(shader_, symbol);
    }
    for (NUR_Inst* inst : AllInsts(shader_)) {
        for (const NUR_Operand* source : sourcesOf(inst)) count -= isOfKind(source, NUR_OPND_CONST);
    }
    return count;
}

// Whether a pass will come by that moves uniforms to memory: see uniform_blocks/passes.cpp. This
// may say yes only where isApplicable() in blocks.cpp does.
bool TableMaker::canMoveUniforms() const {
    const TZC_HW_CONFIG* hw = hwConfigOf(worker_);
    const uint32_t client = shader_->clientKind;
    if (!worker_->manager->options->dubo.on || !usesFullLinker(hw) ||
        !tzcHW_HasFeature(hw, TZC_HW_UNIFORM_BLOCKS) || NUR_Shader_IsES11(shader_) ||
        client == NUR_CLIENT_VG || shader_->clientApi == NUR_API_VG) {
        return false;
    }
    return client != NUR_CLIENT_CL || tzcHW_HasFeature(hw, TZC_HW_B0_REGISTER);
}

// A chip with B0 indexes constant registers slowly where the index differs between threads.
void TableMaker::chooseHome(Table& table) {
    const bool isSlow = tzcHW_HasFeature(hwConfigOf(worker_), TZC_HW_B0_REGISTER);
    if (!isSlow && table.count() <= freeRegisters_) {
        table.home = Home::kConstantRegisters;
        freeRegisters_ -= table.count();
    } else if (table.count() > kFewRegisters && !table.hasFloatIndex && canMoveUniforms()) {
        table.home = Home::kMemory;
    }
}

// An earlier table that is the same: front ends make one wherever an array constant is read.
const Table* TableMaker::twinOf(const Table& table) const {
    for (const Table* other = tables_.begin(); other != &table; ++other) {
        const bool canShare = other->home != Home::kMemory || !table.hasFloatIndex;
        if (other->uniform && canShare && other->elementTypeId() == table.elementTypeId() &&
            std::ranges::equal(valuesOf(*other), valuesOf(table))) {
            return other;
        }
    }
    return nullptr;
}

TZC_ERR TableMaker::makeUniform(Table& table) {
    if (const Table* twin = twinOf(table)) {
        table.home = twin->home;
        table.uniform = twin->uniform;
    } else {
        chooseHome(table);
        if (table.home == Home::kVariable) return TZC_OK;
        Vector<uint32_t> constIds(worker_->mm);
        TZC_TRY(constIds.reserve(table.count()));
        for (const Values& values : valuesOf(table)) {
            uint32_t id, words[std::size(NUR_Const().value.u32)] = {};
            std::ranges::copy(values, words);
            TZC_TRY(NUR_Shader_AddConstant(shader_, table.elementTypeId(), words, &id));
            constIds.pushReserved(id);
        }
        TZC_TRY(NUR_Shader_AddConstantArray(shader_, table.elementTypeId(), constIds.data(),
                                            table.count(), &table.uniform));
        if (table.home == Home::kMemory)
            NUR_Symbol_SetFlag(table.uniform, NUR_UNIFLAG_MOVING_TO_DUBO);
    }
    table.uniform->precision = std::max<uint32_t>(table.uniform->precision, table.precision);
    return TZC_OK;
}

// ---- rewriting

TZC_ERR TableMaker::rewriteLoad(const Table& table, NUR_Inst* load) {
    const auto start = static_cast<int32_t>(regOf(load->src[0]) - table.first);
    const Value elements(table.uniform, table.elementTypeId());
    if (table.home != Home::kMemory) {
        nameSamePlace(load->src[0], &elements.element(start).operand());
        return TZC_OK;
    }
    // Without a sign, and counted from the start of the table, every index outside is greater than
    // the last one inside.
    nameSamePlace(load->src[0], &elements.operand());
    NUR_Inst* reader = hasOwnMova(load) ? load->prev : load;
    NUR_Operand* index = indexOf(load);
    Emitter code = Emitter::before(reader);
    Value place = Value(index).x().as(NUR_TYPE_UINT);
    if (start) place = code.add(NUR_TYPE_UINT, place, start);
    place = code.op(NUR_OP_MIN, NUR_TYPE_UINT, {place, table.count() - 1});
    TZC_TRY(code.finish());
    place.as(index->typeId).storeIn(index);
    return TZC_OK;
}

TZC_ERR TableMaker::rewrite(const Access& access) {
    const Table& table = tables_[access.table];
    NUR_Inst* inst = access.inst;
    if (!table.isConstant || !table.uniform) return TZC_OK;
    if (!access.source) return NUR_Function_DeleteInstruction(functionOf(inst), inst);
    if (isArrayOfLoad(inst, access.source)) return rewriteLoad(table, inst);

    const uint32_t reg = regOf(access.source) - table.first;
    Emitter code = Emitter::before(inst);
    code.setPrecision(table.precision);
    const Value copy =
        code.mov(table.elementTypeId(),
                 Value(table.uniform, table.elementTypeId()).element(static_cast<int32_t>(reg)));
    TZC_TRY(code.finish());
    access.source->symbol = copy.symbol();
    return TZC_OK;
}

}  // namespace

void TZC_TABLES_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_LOW;
    property->optionKind = TZC_OPTION_CPF;
}

uint32_t TZC_TABLES_NeedRun(TZC_PASS_WORKER* worker) {
    return !isDebugging() && anyInst(shaderOf(worker), choosesElement);
}

TZC_ERR TZC_TABLES_Perform(TZC_PASS_WORKER* worker) {
    TZC_TRY(TableMaker(worker).run());
    report(worker, TZC_PASS_SPOILS_CFG);
    dumpIfVerbose(shaderOf(worker), "After constant tables");
    return TZC_OK;
}
