// The binary form of functions: labels, operands, instructions.
#include <algorithm>

#include "nur/binary/io.h"
#include "nur/code/opcode_table.h"
#include "support/hash_table.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"

using namespace tzc;

namespace {

template <class Io>
void describe(Io& io, RecordOf<Io, NUR_Label>& label) {
    io.words(label.id, label.symbolId);
    // A load does without it: the LABEL instruction itself names its label.
    uint32_t definitionId = label.definition ? label.definition->id : NUR_NONE;
    io.words(definitionId);
}

// ---- operands

// The qualities of an operand in one word, and its hardware register in another.
struct StoredQualities {
    uint32_t isForeign : 1;  // the symbol is a local one of another function
    uint32_t spare : 15;
    uint32_t componentOffset : 2;
    uint32_t modifierOrder : 2;
    uint32_t isBigEndian : 1;
    uint32_t precision : 3;
    uint32_t swizzle : 8;
};
struct StoredHwRegister {
    uint32_t spare : 5;
    uint32_t leftShift : 3;
    uint32_t hwHighChannel : 2;
    uint32_t hwHighRegister : 10;
    uint32_t hwRegister : 10;
    uint32_t hwChannel : 2;
};

constexpr auto copyHwRegister = [](auto& to, const auto& from) {
    to.leftShift = from.leftShift;
    to.hwHighChannel = from.hwHighChannel;
    to.hwHighRegister = from.hwHighRegister;
    to.hwRegister = from.hwRegister;
    to.hwChannel = from.hwChannel;
};
constexpr auto copyQualities = [](auto& to, const auto& from) {
    to.componentOffset = from.componentOffset;
    to.modifierOrder = from.modifierOrder;
    to.isBigEndian = from.isBigEndian;
    to.precision = from.precision;
    to.swizzle = from.swizzle;
};

bool hasForeignSymbol(const Saver& io, const NUR_Operand& operand) {
    const NUR_Symbol* symbol = namesSymbol(operand.kind) ? operand.symbol : nullptr;
    const NUR_Function* function = io.context()->function;
    return symbol && symbol->flags & NUR_SYMFLAG_LOCAL && function &&
           symbol->ownerFunction != function;
}

// The precision that counts is that of the symbol, where there is one.
bool describeQualities(Saver& io, const NUR_Operand& operand) {
    StoredQualities stored = {};
    copyQualities(stored, operand);
    if (!namesSymbol(operand.kind) || operand.symbol) {
        stored.precision = NUR_Operand_GetPrecision(&operand) & 7;
    }
    stored.isForeign = hasForeignSymbol(io, operand);
    io.words(stored);
    return stored.isForeign;
}
bool describeQualities(Loader& io, NUR_Operand& operand) {
    StoredQualities stored;
    io.words(stored);
    copyQualities(operand, stored);
    return stored.isForeign;
}

// Clears an operand that no instruction holds any more: what it names may be gone.
void releaseOperand(NUR_Operand& operand) {
    const uint32_t id = operand.id;
    operand = {};
    operand.kind = NUR_OPND_UNUSED;
    operand.id = id;
}

void describeSymbol(Saver& io, const NUR_Operand& operand, bool isForeign) {
    io.words(operand.symbol ? operand.symbol->id : NUR_NONE);
    if (isForeign) io.words(operand.symbol->ownerFunction->symbolId);
}

// An operand can name a symbol of a function that is loaded later. Such operands are completed at
// the end of the load.
void describeSymbol(Loader& io, NUR_Operand& operand, bool isForeign) {
    const uint32_t id = io.word();
    if (isForeign) {
        operand.payload = uint64_t{io.word()} << 32 | id;
        io.postpone(io.context()->pendingOperands, &operand);
        return;
    }
    const NUR_Function* function = io.shader()->currentFunction;
    operand.symbol = function ? NUR_Function_GetSymFromId(function, id) : nullptr;
}

template <class Io>
void describe(Io& io, RecordOf<Io, NUR_Parameters>& list) {
    for (uint32_t i = 0; i < list.count; ++i) io.operand(list.args[i]);
}

// describeNew() is for what an operand has in memory of its own, which a load makes anew.
void describeNew(Saver& io, const NUR_Parameters* list) {
    io.words(list ? list->count : NUR_NONE);
    if (list) describe(io, *list);
}
void describeNew(Loader& io, NUR_Parameters*& slot) {
    slot = nullptr;
    const uint32_t count = io.word();
    if (count == NUR_NONE || !io.has(uint64_t{count} * sizeof(uint32_t))) return;
    static_assert(sizeof(NUR_Parameters) == sizeof(uint64_t));
    const uint64_t words = 1 + (count ? uint64_t{count} : 1);  // the count, then the pointers
    auto* list = reinterpret_cast<NUR_Parameters*>(io.allocate<uint64_t>(words));
    if (!list) return;
    list->count = count;
    describe(io, *list);
    slot = list;
}

template <class Io>
void describe(Io& io, RecordOf<Io, NUR_PhiOperandArray>& array) {
    for (uint32_t i = 0; i < array.count; ++i) {
        auto& entry = array.operands[i];
        io.operand(entry.value);
        io.label(entry.label);
        auto flags = static_cast<uint32_t>(entry.flags);
        io.words(flags);
        if constexpr (Io::kLoads) entry.flags = flags;
    }
}

void describeNew(Saver& io, const NUR_PhiOperandArray* array) {
    const uint32_t count = array ? array->count : 0;
    io.reserve(16 + 24 * uint64_t{count});  // the bytes of the records in memory
    io.words(count);
    if (array) describe(io, *array);
}
void describeNew(Loader& io, NUR_PhiOperandArray*& slot) {
    constexpr uint64_t kStoredEntrySize = 12;
    slot = nullptr;
    const uint32_t count = io.word();
    NUR_Function* function = io.shader()->currentFunction;
    io.require(function);
    if (!io.has(count * kStoredEntrySize)) return;
    io.fail(NUR_Function_NewPhiOperandArray(function, count, &slot));
    if (!io.error()) describe(io, *slot);
}

// The indices of an array operand, up to NUR_NONE.
void describeNew(Saver& io, const NUR_OperandLink* cell) {
    for (; cell; cell = cell->next) io.operand(cell->operand);
    io.none();
}
void describeNew(Loader& io, NUR_OperandLink*& first) {
    first = nullptr;
    for (NUR_OperandLink** end = &first; !io.error(); end = &(*end)->next) {
        NUR_Operand* index;
        io.operand(index);
        if (!index) return;
        *end = io.allocate<NUR_OperandLink>();
        if (!*end) return;
        (*end)->operand = index;
    }
}

template <class Io>
void describePayload(Io& io, RecordOf<Io, NUR_Operand>& operand, bool isForeign) {
    switch (operand.kind) {
        case NUR_OPND_PARAMETERS:
            describeNew(io, operand.parameters);
            break;
        case NUR_OPND_ARRAY:
        case NUR_OPND_FIELD:
            io.operand(operand.base);
            break;
        case NUR_OPND_LABEL:
            io.label(operand.label);
            break;
        case NUR_OPND_FUNCTION:
            io.function(operand.function);
            break;
        case NUR_OPND_INTRINSIC:
        case NUR_OPND_CONST:
        case NUR_OPND_VX_MODIFIER:
        case NUR_OPND_NAME:
            io.words(operand.constId);  // the low half of the payload
            break;
        case NUR_OPND_PHI:
            describeNew(io, operand.phi);
            break;
        case NUR_OPND_NONE:
        case NUR_OPND_UNDEF:
        case NUR_OPND_UNUSED:
            break;
        default:
            if (namesSymbol(operand.kind)) {
                describeSymbol(io, operand, isForeign);
            } else {
                io.words(operand.immediate);  // describe() has it once more, as for any operand
            }
    }
}

template <class Io>
void describe(Io& io, RecordOf<Io, NUR_Operand>& operand) {
    io.tag(kDebugTag);
    io.words(operand.header);
    if (operand.kind == NUR_OPND_TEXLD) {
        for (auto& slot : operand.texld) io.operand(slot);
        return;
    }
    io.words(operand.typeId);
    const bool isForeign = describeQualities(io, operand);
    io.template packed<StoredHwRegister>(operand, copyHwRegister);
    io.words(operand.flags);
    describePayload(io, operand, isForeign);
    if (operand.kind == NUR_OPND_ARRAY) {
        describeNew(io, operand.indexList);
    } else {
        io.words(operand.indexWord);
    }
    io.words(operand.immediate, operand.immediateHigh);
}

bool namesNothing(const NUR_Operand& operand) {
    return (namesSymbol(operand.kind) && !operand.symbol) ||
           (operand.kind == NUR_OPND_LABEL && !operand.label) ||
           (operand.kind == NUR_OPND_FUNCTION && !operand.function);
}

constexpr uint32_t kOperandIdMask = 0xfffff;  // an operand keeps so many bits of its id

template <class Io>
void describeOperands(Io& io, RecordOf<Io, TZC_BLOCK_TABLE>& table) {
    describeTable(io, table, 0, [&io, id = 0u](void* entry) mutable {
        auto& operand = *static_cast<RecordOf<Io, NUR_Operand>*>(entry);
        describe(io, operand);
        if constexpr (Io::kLoads) {
            io.require(operand.id == (id++ & kOperandIdMask));
            if (namesNothing(operand)) releaseOperand(operand);
        }
    });
}

template <class Io>
void describeLabels(Io& io, RecordOf<Io, TZC_BLOCK_TABLE>& table) {
    describeTable(io, table, 0, [&io, id = 0u](void* entry) mutable {
        auto& label = *static_cast<RecordOf<Io, NUR_Label>*>(entry);
        describe(io, label);
        if constexpr (Io::kLoads) io.require(label.id == id++);
    });
    describeHashIndex(io, table);
}

// ---- instructions

struct StoredOpcode {
    uint32_t flagB : 1;  // only carried along, like flagA: nothing here sets or reads them
    uint32_t flagA : 1;
    uint32_t id : 20;
    uint32_t opcode : 10;
};
struct StoredControl {
    uint32_t spare : 6;
    uint32_t isGroupPlace : 1;
    uint32_t isUnaligned : 1;
    uint32_t isEndOfBlock : 1;
    uint32_t isHoisted : 1;
    uint32_t isFromPattern : 1;
    uint32_t resOpType : 6;
    uint32_t inBlock : 1;  // 0: a loaded shader has no blocks
    uint32_t threadMode : 3;
    uint32_t srcCount : 3;
    uint32_t isPacked : 1;
    uint32_t isFullDef : 1;
    uint32_t isKept : 1;
    uint32_t condition : 5;
};

constexpr auto copyOpcode = [](auto& to, const auto& from) {
    to.flagB = from.flagB;
    to.flagA = from.flagA;
    to.id = from.id;
    to.opcode = from.opcode;
};
constexpr auto copyControl = [](auto& to, const auto& from) {
    to.isGroupPlace = from.isGroupPlace;
    to.isUnaligned = from.isUnaligned;
    to.isEndOfBlock = from.isEndOfBlock;
    to.isHoisted = from.isHoisted;
    to.isFromPattern = from.isFromPattern;
    to.resOpType = from.resOpType;
    to.threadMode = from.threadMode;
    to.srcCount = from.srcCount;
    to.isPacked = from.isPacked;
    to.isFullDef = from.isFullDef;
    to.isKept = from.isKept;
    to.condition = from.condition;
};

template <class Io>
void describe(Io& io, RecordOf<Io, NUR_Inst>& inst) {
    io.template packed<StoredOpcode>(inst, copyOpcode);
    io.words(inst.typeId);
    io.template packed<StoredControl>(inst, copyControl);
    if constexpr (Io::kLoads) {
        io.require(inst.opcode < NUR_OP_MAXOPCODE);
        if (io.error()) inst.opcode = NUR_OP_NOP;
        // Only a damaged file has more.
        if (inst.srcCount > NUR_MAX_SOURCES) inst.srcCount = opcodeInfo(inst.opcode).sourceCount;
    }
    io.words(inst.sourceLocation);
    io.operand(inst.dest);
    for (auto& source : sourcesOf(&inst)) io.operand(source);
    io.tag(tagOf("INST"));
}

// There is no count: a 0 announces each instruction, and NUR_NONE ends them.
void describeInstructions(Saver& io, const NUR_Function& function) {
    for (const NUR_Inst* inst : instsOf(&function)) {
        io.words(0u);
        describe(io, *inst);
    }
    io.none();
}

// Every new instruction takes an id, but the next one must get the id that the file says.
void describeInstructions(Loader& io, NUR_Function& function) {
    const uint32_t nextInstId = function.nextInstId;
    while (io.word() != NUR_NONE && !io.error()) {
        NUR_Inst* inst;
        io.fail(NUR_Function_AddInstruction(&function, NUR_OP_NOP, 0, &inst));
        if (!io.error()) describe(io, *inst);
    }
    function.nextInstId = nextInstId;
}

// Each label learns its LABEL instruction and the jumps that lead to it.
void linkLabels(Loader& io, NUR_Function& function) {
    if (io.error()) return;
    for (NUR_Inst* inst : instsOf(&function)) {
        const bool isLabel =
            inst->opcode == NUR_OP_LABEL && inst->dest && inst->dest->kind == NUR_OPND_LABEL;
        if (isLabel) inst->dest->label->definition = inst;
    }
    io.fail(NUR_Function_BuildLabelReferrers(&function));
}

// ---- functions

template <class Element>
void describeValues(Saver& io, const NUR_ValueList& list) {
    io.fail(tzcNUR_SaveValueList(io.context(), &list, nullptr));
}
template <class Element>
void describeValues(Loader& io, NUR_ValueList& list) {
    NUR_ValueList* slot = &list;
    list.elementSize = sizeof(Element);
    if (!io.error()) io.fail(tzcNUR_LoadValueList(io.context(), &slot, nullptr));
}

template <class Io>
void describe(Io& io, RecordOf<Io, NUR_KernelInfo>& kernel) {
    io.words(kernel.nameId, kernel.localMemorySize);
    io.idList(kernel.uniformArgs);
    io.words(kernel.samplerArgCount);
    describeValues<NUR_KernelImageSampler>(io, kernel.imageSamplers);
    describeValues<NUR_KernelProperty>(io, kernel.properties);
    io.words(kernel.isMain);
}

void describeKernelInfo(Saver& io, const NUR_KernelInfo* kernel) {
    if (!kernel) return io.none();
    io.words(0u);
    describe(io, *kernel);
}
void describeKernelInfo(Loader& io, NUR_KernelInfo*& kernel) {
    kernel = nullptr;
    if (io.word() == NUR_NONE) return;
    kernel = io.allocate<NUR_KernelInfo>();
    if (kernel) describe(io, *kernel);
}

}  // namespace

void Saver::instGroup(const NUR_InstGroup& group) {
    words(group.capacity);
    if (!group.capacity) return;
    words(group.reserved0, group.count);
    array(group.values, group.count);
    for (uint32_t i = 0; i < group.count; ++i) describe(*this, group.insts[i]);
}

// The instructions of a group belong to no function, so the ids of their operands lead nowhere, and
// they come back without any.
void Loader::instGroup(NUR_InstGroup& group) {
    constexpr uint64_t kLeastInstSize = 24;
    int32_t capacity;
    uint32_t count;
    words(capacity);
    if (!capacity) return;
    words(group.reserved0, count);
    require(capacity > 0 && count <= static_cast<uint32_t>(capacity));
    // The values behind the count are not stored; a file may still not ask for any number of them.
    if (!has(std::max(count * kLeastInstSize, uint64_t{static_cast<uint32_t>(capacity)}))) return;
    group.values = allocate<int32_t>(static_cast<uint32_t>(capacity));
    group.insts = allocate<NUR_Inst>(count);
    if (error()) return;
    group.capacity = capacity;
    group.count = count;
    bytes(group.values, count * static_cast<uint32_t>(sizeof(int32_t)));
    for (uint32_t i = 0; i < count; ++i) describe(*this, group.insts[i]);
}

template <class Io>
void tzc::describeFunction(Io& io, RecordOf<Io, NUR_Function>& function) {
    io.enter(&function);
    const uint32_t symbolId = function.symbolId;
    io.words(function.nextInstId, function.nextLabelNumber, function.symbolId, function.flags,
             function.reserved);
    io.require(function.symbolId == symbolId);
    describeSymbols(io, function.localSymbolTable);
    io.tag(tagOf("SYMT"));
    describeLabels(io, function.labelTable);
    describeOperands(io, function.operandTable);
    io.idList(function.localVariables);
    io.idList(function.parameters);
    io.idList(function.extraIds);
    describeKernelInfo(io, function.kernelInfo);
    io.words(function.firstTemp, function.tempCount);
    describeInstructions(io, function);
    io.tag(kDebugTag);
    if constexpr (Io::kLoads) linkLabels(io, function);
    io.enter(nullptr);
}

template void tzc::describeFunction(Saver&, const NUR_Function&);
template void tzc::describeFunction(Loader&, NUR_Function&);

// ---- by name

TZC_ERR tzcNUR_SaveLabelTable(TZC_NUR_SHADER_IO* io, const TZC_BLOCK_TABLE* table) {
    return perform<Saver>(io, [=](Saver& saver) { describeLabels(saver, *table); });
}
TZC_ERR tzcNUR_LoadLabelTable(TZC_NUR_SHADER_IO* io, TZC_BLOCK_TABLE* table) {
    return perform<Loader>(io, [=](Loader& loader) { describeLabels(loader, *table); });
}
TZC_ERR tzcNUR_SaveOperandTable(TZC_NUR_SHADER_IO* io, const TZC_BLOCK_TABLE* table) {
    return perform<Saver>(io, [=](Saver& saver) { describeOperands(saver, *table); });
}
TZC_ERR tzcNUR_LoadOperandTable(TZC_NUR_SHADER_IO* io, TZC_BLOCK_TABLE* table) {
    return perform<Loader>(io, [=](Loader& loader) { describeOperands(loader, *table); });
}
TZC_ERR tzcNUR_SaveLabelEntry(TZC_NUR_SHADER_IO* io, const NUR_Label* label) {
    return perform<Saver>(io, [=](Saver& saver) { describe(saver, *label); });
}
TZC_ERR tzcNUR_LoadLabelEntry(TZC_NUR_SHADER_IO* io, NUR_Label* label) {
    return perform<Loader>(io, [=](Loader& loader) { describe(loader, *label); });
}
TZC_ERR tzcNUR_SaveOperand(TZC_NUR_SHADER_IO* io, const NUR_Operand* operand) {
    return perform<Saver>(io, [=](Saver& saver) { describe(saver, *operand); });
}
TZC_ERR tzcNUR_LoadOperand(TZC_NUR_SHADER_IO* io, NUR_Operand* operand) {
    return perform<Loader>(io, [=](Loader& loader) { describe(loader, *operand); });
}
TZC_ERR tzcNUR_SaveParameters(TZC_NUR_SHADER_IO* io, const NUR_Parameters* list) {
    return perform<Saver>(io, [=](Saver& saver) { describeNew(saver, list); });
}
TZC_ERR tzcNUR_LoadParameters(TZC_NUR_SHADER_IO* io, NUR_Parameters** slot) {
    return perform<Loader>(io, [=](Loader& loader) { describeNew(loader, *slot); });
}
TZC_ERR tzcNUR_SaveLinkList(TZC_NUR_SHADER_IO* io, const NUR_OperandLink* firstCell) {
    return perform<Saver>(io, [=](Saver& saver) { describeNew(saver, firstCell); });
}
TZC_ERR tzcNUR_SavePhiOperandArray(TZC_NUR_SHADER_IO* io, const NUR_PhiOperandArray* array) {
    return perform<Saver>(io, [=](Saver& saver) { describeNew(saver, array); });
}
TZC_ERR tzcNUR_LoadPhiOperandArray(TZC_NUR_SHADER_IO* io, NUR_PhiOperandArray** slot) {
    return perform<Loader>(io, [=](Loader& loader) { describeNew(loader, *slot); });
}
TZC_ERR tzcNUR_SaveInstruction(TZC_NUR_SHADER_IO* io, const NUR_Inst* inst) {
    return perform<Saver>(io, [=](Saver& saver) { describe(saver, *inst); });
}
TZC_ERR tzcNUR_LoadInstruction(TZC_NUR_SHADER_IO* io, NUR_Inst* inst) {
    return perform<Loader>(io, [=](Loader& loader) { describe(loader, *inst); });
}
TZC_ERR tzcNUR_SaveInstructionList(TZC_NUR_SHADER_IO* io, const NUR_Function* function) {
    return perform<Saver>(io, [=](Saver& saver) { describeInstructions(saver, *function); });
}
TZC_ERR tzcNUR_LoadInstructionList(TZC_NUR_SHADER_IO* io, NUR_Function* function) {
    return perform<Loader>(io, [=](Loader& loader) { describeInstructions(loader, *function); });
}
TZC_ERR tzcNUR_SaveFunctionExtraRecord(TZC_NUR_SHADER_IO* io, const NUR_KernelInfo* record) {
    return perform<Saver>(io, [=](Saver& saver) { describeKernelInfo(saver, record); });
}
TZC_ERR tzcNUR_LoadFunctionExtraRecord(TZC_NUR_SHADER_IO* io, NUR_Function* function) {
    return perform<Loader>(
        io, [=](Loader& loader) { describeKernelInfo(loader, function->kernelInfo); });
}
TZC_ERR tzcNUR_SaveFunction(TZC_NUR_SHADER_IO* io, const NUR_Function* function) {
    return perform<Saver>(io, [=](Saver& saver) { describeFunction(saver, *function); });
}
TZC_ERR tzcNUR_LoadFunction(TZC_NUR_SHADER_IO* io, NUR_Function* function) {
    return perform<Loader>(io, [=](Loader& loader) { describeFunction(loader, *function); });
}
