// A word of the process options has this value for as long as the object lives.
#pragma once

#include <utility>

#include "tzc/options.h"

class OptionWord {
  public:
    OptionWord(uint32_t index, uint32_t value)
        : word_(ztGetOptimizerOption()[index]), outer_(std::exchange(word_, value)) {}
    ~OptionWord() { word_ = outer_; }

  private:
    uint32_t& word_;
    uint32_t outer_;
};
