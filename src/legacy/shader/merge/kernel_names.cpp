// The names that the inputs of a kernel merge have in common.
#include "legacy/shader/merge/kernel_names.h"

#include "legacy/shader/merge/interface.h"

namespace tzc::sl {

namespace {

template <class Record>
using Table = Scratch<KernelNames::Entry<Record>>;

bool isBuiltin(const ztFUNCTION* routine) {
    return isFromBuiltinLibrary(routine) && !routine->codeLength;
}

// Searches linearly by name alone, so a function's arguments play no part in the match.
template <class Record>
KernelNames::Entry<Record>* find(const Table<Record>& table, const Record* record) {
    const auto found = std::ranges::find(table, nameOf(record),
                                         [](const auto& entry) { return nameOf(entry.record); });
    return found == table.end() ? nullptr : found;
}

// A definition takes the place of a declaration, and later definitions only raise the count. With
// an extern in input 0 and definitions in inputs 1 and 2, the entry goes from {extern, 0, 0} to
// {definition, 1, 1}, and then its count becomes 2.
template <class Record>
ztSTATUS enter(Table<Record>& table, uint32_t input, const Record* record, bool defines) {
    KernelNames::Entry<Record>* entry = find(table, record);
    if (!entry) return table.push({record, input, defines});
    if (defines && entry->definitionCount++ == 0) *entry = {record, input, 1};
    return ztSTATUS_OK;
}

template <class Record>
bool isSound(const KernelNames::Entry<Record>& entry, const char* what) {
    if (entry.definitionCount > 1)
        ztoOS_Print("ERROR: %s \"%s\" multiply defined\n", what, entry.record->name);
    if (entry.definitionCount == 0)
        ztoOS_Print("ERROR: extern %s \"%s\" undefined\n", what, entry.record->name);
    return entry.definitionCount == 1;
}

}  // namespace

ztSTATUS KernelNames::add(uint32_t input, const ztSHADER* shader) {
    const auto addRoutine = [&](const ztFUNCTION* routine) {
        // Each declaration counts as a definition here, so the first one stays in the entry. The
        // count may well pass 1, which is why report() leaves this table out.
        if (isBuiltin(routine)) return enter(builtins_, input, routine, /*defines=*/true);
        // Several inputs may have a static function of one name. A driver finds kernels by theirs.
        if (!asKernel(routine) && routine->flags & ztFUNCTION_FLAG_STATIC) return ztSTATUS_OK;
        return enter(routines_, input, routine, !(routine->flags & ztFUNCTION_FLAG_EXTERN));
    };
    for (const ztKERNEL_FUNCTION* kernel : kernelsOf(shader))
        TZC_TRY(addRoutine(&kernel->function));
    // Functions share the table of the kernels: an extern function may find its definition in a
    // kernel, and a kernel and a non-static function of one name clash.
    for (const ztFUNCTION* function : functionsOf(shader)) TZC_TRY(addRoutine(function));
    for (const ztVARIABLE* variable : variablesOf(shader))
        if (isGlobal(variable))
            TZC_TRY(
                enter(variables_, input, variable, !(variable->flags & ztVARIABLE_FLAG_EXTERN)));
    return ztSTATUS_OK;
}

// Call it after the last add(), or an extern whose definition is still to come is reported as
// undefined. The `&=` does not stop at the first error, so one run prints them all.
ztSTATUS KernelNames::report() const {
    bool areSound = true;
    for (const Entry<ztFUNCTION>& entry : routines_)
        areSound &= isSound(entry, asKernel(entry.record) ? "kernel function" : "function");
    for (const Entry<ztVARIABLE>& entry : variables_) areSound &= isSound(entry, "variable");
    return areSound ? ztSTATUS_OK : ztSTATUS_INVALID_DATA;
}

// For an extern the entry is sure to be a definition only once report() has succeeded; until then
// it may be another declaration.
const KernelNames::Entry<ztFUNCTION>* KernelNames::definitionOf(const ztFUNCTION* routine) const {
    if (!isBuiltin(routine) && !(routine->flags & ztFUNCTION_FLAG_EXTERN)) return nullptr;
    const Entry<ztFUNCTION>* entry = find(isBuiltin(routine) ? builtins_ : routines_, routine);
    // The first declaration of a built-in function finds itself here, and so stands for itself.
    return entry && entry->record != routine ? entry : nullptr;
}

// Needs no test for finding itself: after a successful report() the entry holds a definition,
// which is never extern.
const KernelNames::Entry<ztVARIABLE>* KernelNames::definitionOf(const ztVARIABLE* variable) const {
    const bool isDeclared = isGlobal(variable) && variable->flags & ztVARIABLE_FLAG_EXTERN;
    return isDeclared ? find(variables_, variable) : nullptr;
}

}  // namespace tzc::sl
