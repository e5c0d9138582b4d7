// The binary form of functions: labels and instructions; operands.cpp has the operands. io.h shows
// how one description serves to save and to load.
#include <algorithm>

#include "nur/binary/io.h"
#include "nur/code/opcode_table.h"
#include "support/hash_table.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"

using namespace tzc;

namespace {

// ---- labels

template <class Io>
void describe(Io& io, RecordOf<Io, NUR_Label>& label) {
    io.words(label.id, label.symbolId);
    // A load does without it: the LABEL instruction itself names its label.
    uint32_t definitionId = label.definition ? label.definition->id : NUR_NONE;
    io.words(definitionId);
}

// The order of the calls in these templates is the layout of the file, so moving one changes what
// is saved and what a load expects.
template <class Io>
void describeLabels(Io& io, RecordOf<Io, TZC_BLOCK_TABLE>& table) {
    describeTable(io, table, 0, [&io, id = 0u](void* entry) mutable {
        auto& label = *static_cast<RecordOf<Io, NUR_Label>*>(entry);
        describe(io, label);
        // Labels are found by place, so the ids must run 0, 1, 2. The counter lives in the lambda
        // and starts anew for each table.
        if constexpr (Io::kLoads) io.require(label.id == id++);
    });
    describeHashIndex(io, table);
}

// ---- instructions

struct StoredOpcode {
    // The fields fill one 32-bit word, which leaves room for instruction ids up to 1048575 and
    // opcodes up to 1023.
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
    // Three bits can say up to 7, so a load has to compare the number with NUR_MAX_SOURCES.
    uint32_t srcCount : 3;
    uint32_t isPacked : 1;
    uint32_t isFullDef : 1;
    uint32_t isKept : 1;
    uint32_t condition : 5;
};

// Both parameters are generic, so the same function packs an instruction for saving and unpacks it
// when loading.
constexpr auto copyOpcode = [](auto& to, const auto& from) {
    to.flagB = from.flagB;
    to.flagA = from.flagA;
    to.id = from.id;
    to.opcode = from.opcode;
};
// Leaves out spare and inBlock, so a load does not change inBlock in the instruction. A field
// added to StoredControl must be added here as well.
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

// The control word must come before the sources, because its srcCount decides how many operands
// follow.
template <class Io>
void describe(Io& io, RecordOf<Io, NUR_Inst>& inst) {
    io.template packed<StoredOpcode>(inst, copyOpcode);
    io.words(inst.typeId);
    io.template packed<StoredControl>(inst, copyControl);
    if constexpr (Io::kLoads) {
        io.require(inst.opcode < NUR_OP_MAXOPCODE);
        // Reading goes on after an error, and opcodeInfo is about to be indexed with this number.
        // NOP keeps that lookup inside the table.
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
    // Two instructions give 0, the first, 0, the second, NUR_NONE.
    for (const NUR_Inst* inst : instsOf(&function)) {
        io.words(0u);
        describe(io, *inst);
    }
    io.none();
}

// Every new instruction takes an id, but the next one must get the id that the file says.
void describeInstructions(Loader& io, NUR_Function& function) {
    // Kept from the header of the function, which has been read by now. If it says 9 and three
    // instructions follow, adding them would move it on, so 9 is put back at the end.
    const uint32_t nextInstId = function.nextInstId;
    // The test for an error ends the loop when the data runs out before a NUR_NONE is found.
    while (io.word() != NUR_NONE && !io.error()) {
        NUR_Inst* inst;
        // Added as a NOP without sources; describe then overwrites the opcode, the source count
        // and the id with those from the file.
        io.fail(NUR_Function_AddInstruction(&function, NUR_OP_NOP, 0, &inst));
        if (!io.error()) describe(io, *inst);
    }
    function.nextInstId = nextInstId;
}

// Each label learns its LABEL instruction and the jumps that lead to it.
void linkLabels(Loader& io, NUR_Function& function) {
    // Has to wait until all instructions are there, since a jump may lead forward to a label that
    // is defined later.
    if (io.error()) return;
    for (NUR_Inst* inst : instsOf(&function)) {
        // This runs before checkLoadedShader has seen the function, so the destination and its
        // kind are tested before label is used.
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
    // The loader takes a pointer to a pointer. This one leads to the list inside the record, so
    // that the list is filled in place.
    NUR_ValueList* slot = &list;
    list.elementSize = sizeof(Element);
    if (!io.error()) io.fail(tzcNUR_LoadValueList(io.context(), &slot, nullptr));
}

// isMain comes last, behind the lists of variable length, so none of these fields has a fixed
// offset.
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
    // NUR_NONE alone stands for a function without kernel info; a 0 announces a record, as with
    // instructions.
    if (!kernel) return io.none();
    io.words(0u);
    describe(io, *kernel);
}
void describeKernelInfo(Loader& io, NUR_KernelInfo*& kernel) {
    // Set first, so that the pointer is null when the file has no record or the allocation fails.
    kernel = nullptr;
    if (io.word() == NUR_NONE) return;
    kernel = io.allocate<NUR_KernelInfo>();
    if (kernel) describe(io, *kernel);
}

}  // namespace

void Saver::instGroup(const NUR_InstGroup& group) {
    words(group.capacity);
    // A group without capacity is this one word. The loader stops at the same place.
    if (!group.capacity) return;
    words(group.reserved0, group.count);
    array(group.values, group.count);
    for (uint32_t i = 0; i < group.count; ++i) describe(*this, group.insts[i]);
}

// The instructions of a group belong to no function, so the ids of their operands lead nowhere, and
// they come back without any.
void Loader::instGroup(NUR_InstGroup& group) {
    // Six words of 4 bytes, for an instruction without sources: opcode, type, control, source
    // location, destination and tag.
    constexpr uint64_t kLeastInstSize = 24;
    int32_t capacity;
    uint32_t count;
    words(capacity);
    if (!capacity) return;
    words(group.reserved0, count);
    // The capacity is signed, so a negative one has to be refused before the cast makes it a huge
    // number.
    require(capacity > 0 && count <= static_cast<uint32_t>(capacity));
    // The values behind the count are not stored; a file may still not ask for any number of them.
    if (!has(std::max(count * kLeastInstSize, uint64_t{static_cast<uint32_t>(capacity)}))) return;
    // Room for the full capacity, though only count values are read. With capacity 1000 and count
    // 2, the test above asks for max(48, 1000) = 1000 bytes of data.
    group.values = allocate<int32_t>(static_cast<uint32_t>(capacity));
    group.insts = allocate<NUR_Inst>(count);
    if (error()) return;
    // Set only after both allocations, so a group does not claim entries that it has no memory
    // for.
    group.capacity = capacity;
    group.count = count;
    bytes(group.values, count * static_cast<uint32_t>(sizeof(int32_t)));
    for (uint32_t i = 0; i < count; ++i) describe(*this, group.insts[i]);
}

template <class Io>
void tzc::describeFunction(Io& io, RecordOf<Io, NUR_Function>& function) {
    // Tells io which function the following parts belong to; the matching call with nullptr at the
    // end must not be skipped.
    io.enter(&function);
    // A load expects the function to have its symbol id already, and the file must name the same
    // one. A save compares the number with itself.
    const uint32_t symbolId = function.symbolId;
    io.words(function.nextInstId, function.nextLabelNumber, function.symbolId, function.flags,
             function.reserved);
    io.require(function.symbolId == symbolId);
    describeSymbols(io, function.localSymbolTable);
    io.tag(tagOf("SYMT"));
    describeLabels(io, function.labelTable);
    // Symbols, labels and operands come before the instructions, which refer to them.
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

// The template is defined only in this source file, so the two forms that others link against must
// be made here.
template void tzc::describeFunction(Saver&, const NUR_Function&);
template void tzc::describeFunction(Loader&, NUR_Function&);

// ---- by name

TZC_ERR tzcNUR_SaveLabelTable(TZC_NUR_SHADER_IO* io, const TZC_BLOCK_TABLE* table) {
    return perform<Saver>(io, [=](Saver& saver) { describeLabels(saver, *table); });
}
TZC_ERR tzcNUR_LoadLabelTable(TZC_NUR_SHADER_IO* io, TZC_BLOCK_TABLE* table) {
    return perform<Loader>(io, [=](Loader& loader) { describeLabels(loader, *table); });
}
TZC_ERR tzcNUR_SaveLabelEntry(TZC_NUR_SHADER_IO* io, const NUR_Label* label) {
    return perform<Saver>(io, [=](Saver& saver) { describe(saver, *label); });
}
TZC_ERR tzcNUR_LoadLabelEntry(TZC_NUR_SHADER_IO* io, NUR_Label* label) {
    return perform<Loader>(io, [=](Loader& loader) { describe(loader, *label); });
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
// Labels are not linked here, unlike in a load of the whole function, so their definitions are not
// set by this call.
TZC_ERR tzcNUR_LoadInstructionList(TZC_NUR_SHADER_IO* io, NUR_Function* function) {
    return perform<Loader>(io, [=](Loader& loader) { describeInstructions(loader, *function); });
}
TZC_ERR tzcNUR_SaveFunctionExtraRecord(TZC_NUR_SHADER_IO* io, const NUR_KernelInfo* record) {
    return perform<Saver>(io, [=](Saver& saver) { describeKernelInfo(saver, record); });
}
// Takes the function rather than the record, because the load allocates the record and stores the
// pointer in it.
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
