// A request that is refused for what its caller gave says why, in one line on the console with the
// status that the caller gets:
//
//     if (count > limit)
//         return TZC_REFUSE(TZC_ERR_TOO_MANY_INPUTS, "%u inputs, of at most %u", count, limit);
//
// Only where nobody tries again, so that whoever reads the line can trust it. Failures of the
// machine, such as a lack of memory, say nothing.
#pragma once

#include "support/dumper.h"

namespace tzc {

inline uint32_t shownStatus(TZC_ERR code) {
    return static_cast<uint32_t>(tzcERR_ErrToStatus(code));
}
inline uint32_t shownStatus(ztSTATUS status) {
    return static_cast<uint32_t>(status);
}

// Why uniform blocks are refused on either road, if the driver has not made the call named here.
inline constexpr char kNoLimits[] =
    "there are no limits for uniform blocks, which ztInitGLSLCaps(ztGetGLSLCaps()) sets";

}  // namespace tzc

#define TZC_REFUSE(code, ...) \
    (tzcERR_ReportError(__FILE_NAME__, __LINE__, tzc::shownStatus(code), __VA_ARGS__), code)

namespace tzc {

// A front end that does something odd most often does it everywhere. So while this lives, its
// thread tells of each kind, which is one TZC_WARN, only the first.
class OneWarningOfEachKind {
  public:
    OneWarningOfEachKind();
    OneWarningOfEachKind(const OneWarningOfEachKind&) = delete;
    ~OneWarningOfEachKind();

    // Gives whether it was untold. What finds no room any more always is.
    bool markTold(const char* format);

  private:
    const char* told_[32];
    uint32_t count_ = 0;
};

}  // namespace tzc

// Of what may be meant so: a line on the console, with no other effect.
#define TZC_WARN(code, ...) \
    tzcERR_ReportWarning(__FILE_NAME__, __LINE__, tzc::shownStatus(code), __VA_ARGS__)
