// The binary form of operands, and of the lists that hang on them. io.h shows how one description
// serves to save and to load.
#include "nur/binary/io.h"
#include "nur/code/opcode_table.h"
#include "tzc/nur/function.h"
#include "tzc/nur/operand.h"

using namespace tzc;

namespace {

// The qualities of an operand in one word, and its hardware register in another.
struct StoredQualities {
    uint32_t isForeign : 1;  // the symbol is a local one of another function
    // The fields add up to 32 bits, because words() casts the whole struct to one uint32_t. The
    // spare bits are written as 0, since saving starts from an empty struct.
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

// Both parameters are generic, so one list of fields serves to save and to load. A field that is
// missing here is stored as 0 and is not restored by a load.
constexpr auto copyHwRegister = [](auto& to, const auto& from) {
    to.leftShift = from.leftShift;
    to.hwHighChannel = from.hwHighChannel;
    to.hwHighRegister = from.hwHighRegister;
    to.hwRegister = from.hwRegister;
    to.hwChannel = from.hwChannel;
};
// isForeign is left out: it is worked out from the symbol when saving, and a load only hands it to
// the caller.
constexpr auto copyQualities = [](auto& to, const auto& from) {
    to.componentOffset = from.componentOffset;
    to.modifierOrder = from.modifierOrder;
    to.isBigEndian = from.isBigEndian;
    to.precision = from.precision;
    to.swizzle = from.swizzle;
};

// The id of a local symbol is looked up in the current function, so a symbol of another function
// needs its owner stored too. While no function is entered, nothing counts as foreign.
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
    // An operand that should name a symbol but has none keeps the precision copied above. In the
    // other cases the computed one replaces it, so this must come after copyQualities().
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
    // The flag goes back to describe(), because it decides whether the symbol takes one word or
    // two.
    return stored.isForeign;
}

// Clears an operand that no instruction holds any more: what it names may be gone.
void releaseOperand(NUR_Operand& operand) {
    // The id has to outlive the clearing, since it is the operand's place in its table.
    const uint32_t id = operand.id;
    operand = {};
    operand.kind = NUR_OPND_UNUSED;
    operand.id = id;
}

void describeSymbol(Saver& io, const NUR_Operand& operand, bool isForeign) {
    io.words(operand.symbol ? operand.symbol->id : NUR_NONE);
    // The second word is there only for a foreign symbol, and the loader reads it under the same
    // flag. A foreign operand has a symbol, so the pointer is not null here.
    if (isForeign) io.words(operand.symbol->ownerFunction->symbolId);
}

// An operand can name a symbol of a function that is loaded later. At the end of the load,
// findForeignSymbols() in binary.cpp completes such operands.
void describeSymbol(Loader& io, NUR_Operand& operand, bool isForeign) {
    const uint32_t id = io.word();
    if (isForeign) {
        // The owner's id goes into the high half and the symbol's into the low one: symbol 5 of
        // function 7 gives 0x0000000700000005. The list keeps the operand's address, so the
        // operand must not move before the load ends.
        operand.payload = uint64_t{io.word()} << 32 | id;
        io.postpone(io.context()->pendingOperands, &operand);
        return;
    }
    const NUR_Function* function = io.shader()->currentFunction;
    operand.symbol = function ? NUR_Function_GetSymFromId(function, id) : nullptr;
}

template <class Io>
void describe(Io& io, RecordOf<Io, NUR_Parameters>& list) {
    // The count is not written here. When loading, it must be set and the room for args made
    // beforehand.
    for (uint32_t i = 0; i < list.count; ++i) io.operand(list.args[i]);
}

// describeNew() is for what an operand has in memory of its own, which a load makes anew.
void describeNew(Saver& io, const NUR_Parameters* list) {
    // A null list is stored as NUR_NONE and an empty one as 0, so a load can tell them apart.
    io.words(list ? list->count : NUR_NONE);
    if (list) describe(io, *list);
}
void describeNew(Loader& io, NUR_Parameters*& slot) {
    slot = nullptr;
    const uint32_t count = io.word();
    // Each argument takes one 4-byte id in the file. Checking this before the allocation keeps a
    // damaged count from asking for memory that the file cannot fill.
    if (count == NUR_NONE || !io.has(uint64_t{count} * sizeof(uint32_t))) return;
    static_assert(sizeof(NUR_Parameters) == sizeof(uint64_t));
    // Three arguments take 1 + 3 = 4 words, or 32 bytes, and an empty list still gets two words.
    // Allocating in uint64_t keeps the pointers aligned.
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
        // words() needs a 32-bit variable that it can refer to, so the flags pass through a local
        // one and are put back when loading.
        auto flags = static_cast<uint32_t>(entry.flags);
        io.words(flags);
        if constexpr (Io::kLoads) entry.flags = flags;
    }
}

void describeNew(Saver& io, const NUR_PhiOperandArray* array) {
    const uint32_t count = array ? array->count : 0;
    // With two entries this reserves 16 + 48 = 64 bytes, though only 4 + 24 = 28 are written. It
    // has an effect only on the size that a caller asks for.
    io.reserve(16 + 24 * uint64_t{count});  // the bytes of the records in memory
    io.words(count);
    if (array) describe(io, *array);
}
void describeNew(Loader& io, NUR_PhiOperandArray*& slot) {
    // The ids of the value and the label, and the flags: three words.
    constexpr uint64_t kStoredEntrySize = 12;
    slot = nullptr;
    const uint32_t count = io.word();
    NUR_Function* function = io.shader()->currentFunction;
    // The array is made through the function. If there is none, this failure makes has() return
    // false, so the call below is not reached with null.
    io.require(function);
    if (!io.has(count * kStoredEntrySize)) return;
    // fail() ignores TZC_OK, so a success leaves the error as it was.
    io.fail(NUR_Function_NewPhiOperandArray(function, count, &slot));
    if (!io.error()) describe(io, *slot);
}

// The indices of an array operand, up to NUR_NONE.
void describeNew(Saver& io, const NUR_OperandLink* cell) {
    // A cell must have an operand, because a null one is stored as NUR_NONE and would end the list
    // early for the loader.
    for (; cell; cell = cell->next) io.operand(cell->operand);
    io.none();
}
void describeNew(Loader& io, NUR_OperandLink*& first) {
    first = nullptr;
    // `end` is the link to fill next, first the head and then each cell's next, so the cells keep
    // the order of the file.
    for (NUR_OperandLink** end = &first; !io.error(); end = &(*end)->next) {
        NUR_Operand* index;
        io.operand(index);
        if (!index) return;
        *end = io.allocate<NUR_OperandLink>();
        // Also ends the loop after a failed read: the id is then 0, which may name a real operand,
        // but allocate() returns null once there is an error.
        if (!*end) return;
        (*end)->operand = index;
    }
}

template <class Io>
void describePayload(Io& io, RecordOf<Io, NUR_Operand>& operand, bool isForeign) {
    // The kind comes from the header, which describe() has already read, so both directions take
    // the same branch.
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
    // The header must come first, since the kind in it decides which words follow.
    io.words(operand.header);
    // Such an operand has only its slots after the header: no type, qualities, register or
    // payload.
    if (operand.kind == NUR_OPND_TEXLD) {
        for (auto& slot : operand.texld) io.operand(slot);
        return;
    }
    io.words(operand.typeId);
    const bool isForeign = describeQualities(io, operand);
    io.template packed<StoredHwRegister>(operand, copyHwRegister);
    io.words(operand.flags);
    describePayload(io, operand, isForeign);
    // The list of indices takes the place of the index word, so a record has one or the other.
    if (operand.kind == NUR_OPND_ARRAY) {
        describeNew(io, operand.indexList);
    } else {
        io.words(operand.indexWord);
    }
    io.words(operand.immediate, operand.immediateHigh);
}

// True for an operand whose kind calls for a symbol, label or function that was not found, or was
// null when saved.
bool namesNothing(const NUR_Operand& operand) {
    return (namesSymbol(operand.kind) && !operand.symbol) ||
           (operand.kind == NUR_OPND_LABEL && !operand.label) ||
           (operand.kind == NUR_OPND_FUNCTION && !operand.function);
}

constexpr uint32_t kOperandIdMask = 0xfffff;  // an operand keeps so many bits of its id

}  // namespace

template <class Io>
void tzc::describeOperands(Io& io, RecordOf<Io, TZC_BLOCK_TABLE>& table) {
    // The table has its full length before the first entry is read, so an operand can refer to one
    // further on. The counter starts at 0 like the table and lives in the lambda from entry to
    // entry.
    describeTable(io, table, 0, [&io, id = 0u](void* entry) mutable {
        auto& operand = *static_cast<RecordOf<Io, NUR_Operand>*>(entry);
        describe(io, operand);
        if constexpr (Io::kLoads) {
            // The count is masked because ids wrap after 20 bits: entry 0x100003 must have the id
            // 3.
            io.require(operand.id == (id++ & kOperandIdMask));
            if (namesNothing(operand)) releaseOperand(operand);
        }
    });
}

// The body of the template is in this file alone, so other files link to these two instances.
template void tzc::describeOperands(Saver&, const TZC_BLOCK_TABLE&);
template void tzc::describeOperands(Loader&, TZC_BLOCK_TABLE&);

// ---- by name

TZC_ERR tzcNUR_SaveOperandTable(TZC_NUR_SHADER_IO* io, const TZC_BLOCK_TABLE* table) {
    return perform<Saver>(io, [=](Saver& saver) { describeOperands(saver, *table); });
}
TZC_ERR tzcNUR_LoadOperandTable(TZC_NUR_SHADER_IO* io, TZC_BLOCK_TABLE* table) {
    // Ids are looked up in the shader's current function, which must be set before this call.
    return perform<Loader>(io, [=](Loader& loader) { describeOperands(loader, *table); });
}
TZC_ERR tzcNUR_SaveOperand(TZC_NUR_SHADER_IO* io, const NUR_Operand* operand) {
    return perform<Saver>(io, [=](Saver& saver) { describe(saver, *operand); });
}
TZC_ERR tzcNUR_LoadOperand(TZC_NUR_SHADER_IO* io, NUR_Operand* operand) {
    // Reads the record alone. The check of the id and the release of operands that name nothing
    // belong to describeOperands().
    return perform<Loader>(io, [=](Loader& loader) { describe(loader, *operand); });
}
TZC_ERR tzcNUR_SaveParameters(TZC_NUR_SHADER_IO* io, const NUR_Parameters* list) {
    return perform<Saver>(io, [=](Saver& saver) { describeNew(saver, list); });
}
TZC_ERR tzcNUR_LoadParameters(TZC_NUR_SHADER_IO* io, NUR_Parameters** slot) {
    // The slot is overwritten without freeing what it held, and is null if the file has no list.
    return perform<Loader>(io, [=](Loader& loader) { describeNew(loader, *slot); });
}
TZC_ERR tzcNUR_SaveLinkList(TZC_NUR_SHADER_IO* io, const NUR_OperandLink* firstCell) {
    // A null first cell is an empty list and writes only the end mark.
    return perform<Saver>(io, [=](Saver& saver) { describeNew(saver, firstCell); });
}
TZC_ERR tzcNUR_SavePhiOperandArray(TZC_NUR_SHADER_IO* io, const NUR_PhiOperandArray* array) {
    return perform<Saver>(io, [=](Saver& saver) { describeNew(saver, array); });
}
TZC_ERR tzcNUR_LoadPhiOperandArray(TZC_NUR_SHADER_IO* io, NUR_PhiOperandArray** slot) {
    // Fails with kDamaged and leaves the slot null when the shader has no current function.
    return perform<Loader>(io, [=](Loader& loader) { describeNew(loader, *slot); });
}
