// An OpenCL driver in small: it links one kernel of a program, gives it arguments and memory by the
// kinds of its uniforms, and lets the chip of bed/program/hardware.h run all work groups.
//
//     const uint32_t flags = useKernelLevel(2);
//     Kernel kernel(program, "scale");
//     ASSERT_EQ(kernel.link(flags), ztSTATUS_OK);
//     std::vector<KernelArgument> arguments = {std::vector{1.0f, 2.0f}, std::vector{3.0f}};
//     kernel.run(arguments, {.global = {2, 1, 1}});
//     arguments[0].as<float>();
#pragma once

#include <cstring>

#include "bed/legacy/program.h"

// As useLevel, and every kernel takes that road, also one with 64-bit integers.
uint32_t useKernelLevel(uint32_t level);

// The kernel says what it is: the bytes behind a pointer, which a run changes, those of a value or
// of a sampler, or as many as a local pointer needs.
struct KernelArgument {
    KernelArgument() = default;
    template <class T>
    KernelArgument(const std::vector<T>& values) : bytes(values.size() * sizeof(T)) {
        std::ranges::copy(std::as_bytes(std::span(values)), bytes.begin());
    }
    template <class T>
    std::vector<T> as() const {
        std::vector<T> values(bytes.size() / sizeof(T));
        std::memcpy(values.data(), bytes.data(), values.size() * sizeof(T));
        return values;
    }

    std::vector<std::byte> bytes;
    ImageDescriptor image = {};  // but for its address
};

struct KernelRange {
    std::array<uint32_t, 3> global = {1, 1, 1};
    std::array<uint32_t, 3> local = {1, 1, 1};
    std::array<uint32_t, 3> offset = {};
    uint32_t dimensions = 0;  // 0 for as many as the sizes need
};

class Kernel {
  public:
    // From the binary of the program, which stays as it is.
    Kernel(const ztSHADER* program, const std::string& name);

    ztSHADER* shader() const { return program_.shaders[0].get(); }
    ztSTATUS link(uint32_t flags);
    void reload() { program_.reload(); }
    // In its place, as a driver does that knows a kernel by its profile alone.
    ztSTATUS create(const TZC_HW_CONFIG& chip);
    // Throws an McError.
    void run(std::span<KernelArgument> arguments, const KernelRange& range = {}) const;
    std::string listing() const;
    std::vector<TZC_MC_INST> code() const;

    // For uniforms that a test has added: the argument whose register, 0 or 1, each is to hold.
    std::map<std::string, std::pair<uint32_t, uint32_t>> aliases;

  private:
    struct Created;
    Hardware load(const KernelRange& range) const;

    LegacyProgram program_;
    std::shared_ptr<Created> created_;
    uint32_t argumentCount_;
    bool isLegacyCode_ = false;
};
