// A failure travels up as its code:
//
//     TZC_TRY(NUR_Function_NewOperand(function, &operand));
#pragma once

#include "tzc/base.h"

namespace tzc {

constexpr bool failed(TZC_ERR code) {
    return code != TZC_OK;
}
// A positive status is an answer.
constexpr bool failed(ztSTATUS status) {
    return status < 0;
}

}  // namespace tzc

#define TZC_TRY(...)                                                               \
    do {                                                                           \
        if (const auto tried_ = (__VA_ARGS__); tzc::failed(tried_)) return tried_; \
    } while (0)
