// Making, copying and finding the member records of a legacy shader, where several files need it.
#pragma once

#include "legacy/shader/memory.h"
#include "legacy/shader/views.h"
#include "support/destroyed.h"
#include "support/refuse.h"

extern "C" {

// Appends a copy of another shader's attribute.
ztSTATUS ztSHADER_CopyAttribute(ztSHADER* shader, const ztATTRIBUTE* attribute, ztATTRIBUTE** copy);
// Whether `shader` has an attribute with the full name that `attribute` has in `owner`.
uint32_t ztSHADER_FindAttributeByFullName(const ztSHADER* shader, const ztSHADER* owner,
                                          const ztATTRIBUTE* attribute, ztATTRIBUTE** found);

}  // extern "C"

namespace tzc::sl {

enum BuiltinSide : uint8_t {
    kFromInput = 1,
    kFromOutput = 2,
    kFromVariable = 4
};

struct Builtin {
    const char* key;   // behind "gl_" or "#"; null: cannot be asked for by name
    const char* name;  // for drivers, who may get null
    const char* canonicalName;
    const char* dumpName;
    uint8_t infoSlot;   // in ztSHADER_INFO.builtinSlot
    uint8_t infoSides;  // which kinds of record fill the slot
};

// Null for anything that is no built-in id, such as the length of a name.
const Builtin* builtinOf(int32_t id);
int32_t builtinId(std::string_view name);

// The stored name of an attribute or output, or the built-in one.
template <class Record>
std::string_view fullNameOf(const ztSHADER* shader, const Record* record, bool isInput) {
    const Builtin* builtin = builtinOf(record->nameLength);
    if (!builtin) return nameOf(record);
    const char* name = ztSHADER_GetBuiltinNameString(shader, record->nameLength, isInput);
    return name ? name : builtin->canonicalName;
}

// `kind` is what the shader is about to get, such as "a uniform".
ztSTATUS refuseNoName(const ztSHADER* shader, const char* kind);
inline ztSTATUS checkName(const ztSHADER* shader, const char* kind, const char* name) {
    return name ? ztSTATUS_OK : refuseNoName(shader, kind);
}

// For what canLink() denies.
inline ztSTATUS refuseRelatives(const char* name) {
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                      "'%s' cannot have this parent and previous sibling: -1 says none", name);
}

// A zeroed record with its magic and its name, or the built-in id in place of that.
template <class Record>
ztSTATUS newRecord(uint32_t magic, std::string_view name, Record** out, int32_t builtin = 0) {
    if (builtin) name = {};
    TZC_TRY(allocateBytes(sizeof(Record) + name.size() + 1, out));
    (*out)->magic = magic;
    (*out)->nameLength = builtin ? builtin : static_cast<int32_t>(name.size());
    name.copy((*out)->name, name.size());
    return ztSTATUS_OK;
}
// The new record has the values that say "none".
ztSTATUS newUniform(std::string_view name, ztUNIFORM** out);
// What a uniform is declared with.
struct UniformDeclaration {
    uint32_t type;
    uint16_t typeNameIndex = 0;  // of a structure, in place of its type
    uint32_t precision = ztPRECISION_DEFAULT;
    std::span<const int32_t> arrayLengths = {};
    uint32_t category = ztUNIFORM_NORMAL;
    int32_t location = -1;
    int32_t binding = -1;
    int32_t offset = -1;
    int16_t parent = -1;  // it becomes the last child
    int16_t prevSibling = -1;
    uint16_t imageFormat = ztIMAGE_DEFAULT;
};
ztSTATUS declareUniform(ztSHADER* shader, const char* name, const UniformDeclaration& declaration,
                        ztUNIFORM** out);
// A function, or for the other magic a kernel.
ztSTATUS newRoutine(uint32_t magic, std::string_view name, ztFUNCTION** out);

// All that is no list, name or label; of a kernel what it has beyond its function.
void copyPlainFields(ztFUNCTION* copy, const ztFUNCTION* original);
void copyPlainFields(ztKERNEL_FUNCTION* copy, const ztKERNEL_FUNCTION* original);
// Those, the arguments and the local variables, into a new record. The variables of `from` lie in
// `shader` from firstVariable on.
ztSTATUS copyRoutine(ztSHADER* shader, ztFUNCTION* copy, const ztSHADER* from,
                     const ztFUNCTION* original, uint32_t firstVariable);

// Bytes of the names of an io block, without the zero behind them.
inline size_t namesLength(const ztIO_BLOCK* block) {
    const size_t instance = instanceNameOf(block).size();
    return blockNameOf(block).size() + (instance ? instance + 1 : 0);
}

// A record with its name and its own list of dimensions. Members of a block are not copied, and are
// collected again when somebody asks.
template <class Record>
ztSTATUS cloneRecord(const Record* record, Record** out) {
    Record* copy;
    if constexpr (requires { record->names; }) {
        TZC_TRY(allocateBytes(sizeof(Record) + namesLength(record) + 1, &copy));
        std::memcpy(copy, record, offsetof(Record, names) + namesLength(record));
    } else {
        TZC_TRY(newRecord(record->magic, nameOf(record), &copy));
        std::memcpy(copy, record, offsetof(Record, name));
    }
    if constexpr (requires { record->members; }) {
        copy->members = nullptr;
        copy->memberCount = 0;
    }
    if constexpr (requires { record->arrayLengths; }) {
        const ztSTATUS status = duplicate(record->arrayLengths, std::max(record->arrayDimCount, 0),
                                          &copy->arrayLengths);
        if (failed(status)) {
            release(copy);
            return status;
        }
    }
    *out = copy;
    return ztSTATUS_OK;
}

// Gives a new uniform or variable its dimensions; after a failure the record is gone.
template <class Record>
ztSTATUS setDimensions(Record*& record, int32_t count, const int32_t* lengths) {
    if (count <= 0) return ztSTATUS_OK;
    const auto end = [&](ztSTATUS status) {
        release(record);
        return status;
    };
    if (!lengths)
        return end(TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "'%s' has %d dimensions and no lengths",
                              record->name, count));
    for (const int32_t length : std::span(lengths, count))
        if (length < -1)  // which says that nobody knows it
            return end(TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "'%s' has the length %d", record->name,
                                  length));
    record->arrayDimCount = count;
    record->arrayLength = lengths[0];
    const ztSTATUS status = duplicate(lengths, count, &record->arrayLengths);
    return failed(status) ? end(status) : status;
}

// Whether a new record can be linked to these two, each of which may be -1.
template <class Record>
bool canLink(Members<Record> all, uint32_t position, int16_t parent, int16_t previous) {
    if (parent == -1 && previous == -1) return true;
    return position <= INT16_MAX && (parent == -1 || all.at(parent)) &&
           (previous == -1 || all.at(previous));
}

// Makes the record at `position` the last child of its parent, and the next of its previous
// sibling, which must be the last one so far: any behind it would be lost.
template <class Record>
void linkIntoTree(Members<Record> all, Record* record, int16_t position) {
    Record* parent = all.at(record->parent);
    Record* previous = all.at(record->prevSibling);
    if (parent && parent->firstChild == -1) {
        parent->firstChild = position;
    } else if (parent) {
        const bool isSibling = previous && previous->parent == record->parent;
        Record* last = nullptr;
        for (Record* child : Siblings(all, isSibling ? record->prevSibling : parent->firstChild))
            last = child;
        if (last) last->nextSibling = position;
    }
    if (previous) previous->nextSibling = position;
}

// No name, or a built-in id for the length, matches the length alone.
template <class Record>
Record* findByName(Members<Record> records, const char* name, int32_t length) {
    return records.find([&](const Record* record) {
        return record->nameLength == length &&
               (!name || length < 0 || std::memcmp(record->name, name, length) == 0);
    });
}

// The counts that answer a null shader with a failure.
inline ztSTATUS giveCount(const ztSHADER* shader, uint32_t ztSHADER::*field, uint32_t* count) {
    if (!shader) return ztSTATUS_FAILED;
    TZC_TRY(checkNotDestroyed(shader));
    return give(count, shader->*field);
}

template <class Record>
ztSTATUS giveName(const Record* record, uint32_t* length, const char** name) {
    if (length) *length = record->nameLength;
    return give(name, +record->name);
}

// Of an array of arrays those of all dimensions together; -1 where one of these is open.
template <class Record>
int32_t elementCountOf(const Record* record) {
    if (record->arrayDimCount <= 0) return record->arrayLength;
    int64_t product = 1;
    for (const int32_t length : std::span(record->arrayLengths, record->arrayDimCount))
        product = length < 0 || product < 0 ? -1 : std::min<int64_t>(product * length, INT32_MAX);
    return static_cast<int32_t>(product);
}

}  // namespace tzc::sl
