// A case in OpenCL C. A comment between /*! and !*/ has its tests: each names a kernel, its
// arguments, and what the buffers must hold after the run.
#pragma once

#include "bed/legacy/kernel.h"
#include "conform/door.h"

namespace conform {

// The contents of a buffer, or a value.
struct Numbers {
    enum Kind {
        Signed,
        Unsigned,
        Float
    } kind = Signed;
    uint32_t size = 0;  // of each, in bytes
    bool isBuffer = false;
    // The fourth component of a vector of three has none.
    std::vector<std::optional<uint64_t>> bits;
    double tolerance = 0;
    bool countsLastPlaces = false;  // the tolerance does

    KernelArgument bytes() const;
    // Of the first number that is not as it should be; empty when all are.
    std::string difference(const KernelArgument& actual) const;
};

struct KernelTest {
    std::string name, kernel;
    bool isRun = true;  // and not only linked
    KernelRange range;
    std::map<uint32_t, Numbers> in, out;
};

struct KernelCase {
    explicit KernelCase(const std::string& text);

    std::string options;
    std::vector<KernelTest> tests;  // without any, every kernel is to link
};

// The first test that does not pass decides.
Verdict runKernelCase(const std::string& text, const Setup& setup = {});

}  // namespace conform
