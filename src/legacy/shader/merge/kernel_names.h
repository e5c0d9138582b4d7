// Which input of a kernel merge defines each function, kernel and global variable.
#pragma once

#include "legacy/shader/memory.h"
#include "legacy/shader/views.h"

namespace tzc::sl {

class KernelNames {
  public:
    template <class Record>
    struct Entry {
        const Record* record;  // the definition, else the first declaration
        uint32_t input;
        uint32_t definitionCount;
    };

    ztSTATUS add(uint32_t input, const ztSHADER* shader);
    // Prints all that is defined twice or not at all.
    ztSTATUS report() const;

    // Null for a record that stands for itself. The first declaration of a built-in function stands
    // for all, since the library gives a body to only one.
    const Entry<ztFUNCTION>* definitionOf(const ztFUNCTION* routine) const;
    const Entry<ztVARIABLE>* definitionOf(const ztVARIABLE* variable) const;

  private:
    Scratch<Entry<ztFUNCTION>> routines_;
    Scratch<Entry<ztFUNCTION>> builtins_;
    Scratch<Entry<ztVARIABLE>> variables_;
};

}  // namespace tzc::sl
