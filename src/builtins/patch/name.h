// The name of something that a patch adds or looks for, put together from pieces:
//
//     Name name;
//     TZC_TRY(name.add("#%s$LodMinMax", sampler->name));
#pragma once

#include "legacy/shader/memory.h"

namespace tzc::patch {

class Name {
  public:
    // Adds text as printf would write it, behind what is there.
    ztSTATUS add(const char* format, ...) HEP_PRINTF(2, 3);
    const char* text() const { return letters_.size() ? letters_.begin() : ""; }
    uint32_t length() const { return letters_.size() ? letters_.size() - 1 : 0; }

  private:
    sl::Scratch<char> letters_;  // and a zero
};

}  // namespace tzc::patch
