// What the flags of a legacy link decide where nobody has them.
#pragma once

#include "tzc/options.h"

namespace tzc {

struct LinkWords {
    uint32_t optimizerFlags;  // ztOPTIMIZE_*
    uint32_t level;           // ztNURCG_*
    uint32_t isForced;        // whether the chip's features do not count
};

// Those of a link with these flags, and those in force.
LinkWords linkWords(uint32_t linkFlags);
LinkWords linkWords();

// They hold for as long as this lives, and only for its thread, so no link depends on others before
// it or beside it. Without one, the options of the process hold.
class LinkOptions {
  public:
    explicit LinkOptions(const LinkWords& words);
    explicit LinkOptions(uint32_t linkFlags) : LinkOptions(linkWords(linkFlags)) {}
    LinkOptions(const LinkOptions&) = delete;
    ~LinkOptions();

  private:
    const LinkWords words_;
    const LinkWords* const outer_;  // a library that is compiled meanwhile may link, too
};

}  // namespace tzc
