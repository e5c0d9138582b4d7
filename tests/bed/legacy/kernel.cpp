#include "bed/legacy/kernel.h"

#include <algorithm>

#include "bed/legacy/eval/state.h"
#include "config/gates.h"
#include "support/try.h"
#include "tzc/legacy/binary.h"
#include "tzc/legacy/merge.h"

using namespace tzc;

namespace {

using Registers = std::vector<McChannels>;

constexpr uint32_t kFirstAddress = 0x6000'0000, kBlockDistance = 0x10'0000;
constexpr uint32_t kLargestAlignment = 128;

uint32_t productOf(const std::array<uint32_t, 3>& sizes) {
    return sizes[0] * sizes[1] * sizes[2];
}

// One run of a kernel, and what its uniforms hold in it.
class Launch {
  public:
    Launch(const ztSHADER* kernel, std::span<KernelArgument> arguments, const KernelRange& range,
           McMemory& memory)
        : kernel_(kernel), arguments_(arguments), range_(range), memory_(memory) {
        for (uint32_t axis = 0; axis < 3; ++axis) {
            if (range.global[axis] % range.local[axis]) throw McError{"a part of a work group"};
            groups[axis] = range.global[axis] / range.local[axis];
        }
        const auto isLocal = [&](size_t i) {
            return sl::kindOf(kernel->uniforms[i]) == ztUNIFORM_KIND_KERNEL_ARG_LOCAL;
        };
        addresses_.resize(arguments.size());
        for (size_t i = 0; i < arguments.size(); ++i) {
            addresses_[i] = isLocal(i) ? localBytes_ : upload(arguments[i].bytes);
            if (isLocal(i))
                localBytes_ +=
                    (arguments[i].bytes.size() + kLargestAlignment - 1) & -kLargestAlignment;
        }
        const uint32_t localStart = reserve(localBytes_ * productOf(groups));
        for (size_t i = 0; i < arguments.size(); ++i)
            if (isLocal(i)) addresses_[i] += localStart;
    }

    Registers argument(uint32_t number) const {
        const ztUNIFORM* uniform = kernel_->uniforms[number];
        if (sl::typeInfoOf(uniform).category == ztCATEGORY_CL_IMAGE) {
            ImageDescriptor image = arguments_[number].image;
            image.address = addresses_[number];
            const auto both = std::bit_cast<std::array<McChannels, 2>>(image);
            return {both[0], both[1]};
        }
        return uniform->stageBits.isPointer ? Registers{{addresses_[number]}}
                                            : valueOf(uniform, arguments_[number].bytes);
    }

    // Nothing for what the linker has set.
    Registers supplied(const ztUNIFORM* uniform) {
        const auto sizes = [](const std::array<uint32_t, 3>& size) {
            return Registers{{size[0], size[1], size[2]}};
        };
        if (uniform->category == ztUNIFORM_WORK_THREAD_COUNT) return {{productOf(range_.global)}};
        if (uniform->category == ztUNIFORM_WORK_GROUP_COUNT) return {{productOf(groups)}};
        if (uniform->category == ztUNIFORM_IMAGE_FOR_CL_IMAGE) return argument(imageOf(uniform));
        switch (sl::kindOf(uniform)) {
            case ztUNIFORM_KIND_PRIVATE_ADDRESS:
                return {{reserve(kernel_->privateMemorySize * productOf(range_.global))}};
            case ztUNIFORM_KIND_LOCAL_ADDRESS:
                return {{reserve(kernel_->localMemorySize * productOf(groups))}};
            case ztUNIFORM_KIND_CONSTANT_ADDRESS:
                return {{upload({static_cast<const std::byte*>(kernel_->constantMemory),
                                 kernel_->constantMemorySize})}};
            case ztUNIFORM_KIND_LOCAL_MEMORY_SIZE:
                return {{localBytes_}};
            case ztUNIFORM_KIND_GLOBAL_SIZE:
                return sizes(range_.global);
            case ztUNIFORM_KIND_LOCAL_SIZE:
                return sizes(range_.local);
            case ztUNIFORM_KIND_NUM_GROUPS:
                return sizes(groups);
            case ztUNIFORM_KIND_GLOBAL_OFFSET:
                return sizes({});
            case ztUNIFORM_KIND_WORK_DIM:
                return {{range_.global[2] > 1 ? 3u : range_.global[1] > 1 ? 2u : 1u}};
            default:
                return {};
        }
    }

    void download() {
        for (size_t i = 0; i < arguments_.size(); ++i) {
            std::vector<std::byte>& bytes = arguments_[i].bytes;
            if (sl::kindOf(kernel_->uniforms[i]) != ztUNIFORM_KIND_KERNEL_ARG_LOCAL)
                std::ranges::copy(
                    std::as_bytes(std::span(memory_[addresses_[i]])).first(bytes.size()),
                    bytes.begin());
        }
    }

    std::array<uint32_t, 3> groups;

  private:
    uint32_t reserve(uint32_t bytes) {
        next_ += kBlockDistance;
        memory_[next_].assign((bytes + 3) / 4, McMachine::kNotWritten);
        return next_;
    }
    uint32_t upload(std::span<const std::byte> bytes) {
        const uint32_t address = reserve(bytes.size());
        std::ranges::copy(bytes, std::as_writable_bytes(std::span(memory_[address])).begin());
        return address;
    }

    // The variant of an image for a sampler begins with the image's name.
    uint32_t imageOf(const ztUNIFORM* variant) const {
        for (uint32_t i = 0; i < arguments_.size(); ++i)
            if (sl::nameOf(variant).starts_with(kernel_->uniforms[i]->name + std::string("$")))
                return i;
        throw McError{std::string("no image for ") + variant->name};
    }

    // Each component has a word, and its high word in the next register.
    static Registers valueOf(const ztUNIFORM* uniform, std::span<const std::byte> bytes) {
        const EvalFormat format = evalFormatOf(ztTYPE_GetFormat(uniform->type));
        const uint32_t size = format.width / 8, rows = size == 8 ? 2 : 1;
        Registers registers(sl::registerCountOf(uniform));
        for (uint32_t i = 0; (i + 1) * size <= bytes.size(); ++i) {
            uint64_t bits = 0;
            std::memcpy(&bits, &bytes[i * size], size);
            for (uint32_t row = 0; row < rows; ++row)
                registers.at(i / 4 * rows + row)[i % 4] = format.fit(bits) >> 32 * row;
        }
        return registers;
    }

    const ztSHADER* kernel_;
    std::span<KernelArgument> arguments_;
    const KernelRange& range_;
    McMemory& memory_;
    std::vector<uint32_t> addresses_;
    uint32_t localBytes_ = 0;
    uint32_t next_ = kFirstAddress;
};

}  // namespace

uint32_t useKernelLevel(uint32_t level) {
    ztGetOptimizerOption()[ztOPTION_CL_NURCG] = level != ztNURCG_LEGACY;
    ztGetOptimizerOption()[ztOPTION_CL_INT64_IN_NUR] = level != ztNURCG_LEGACY;
    return useLevel(level);
}

Kernel::Kernel(const ztSHADER* program, const std::string& name) {
    const auto require = [&](ztSTATUS status) {
        if (failed(status)) throw McError{"the kernel " + name + " does not load"};
    };
    uint32_t size = 0;
    require(ztSHADER_SaveEx(program, nullptr, &size));
    std::string bytes(size, '?');
    require(ztSHADER_SaveEx(program, bytes.data(), &size));
    ztSHADER* copy;
    require(ztSHADER_Construct(ztSHADER_TYPE_CL, &copy));
    program_.shaders[0].reset(copy);
    require(ztSHADER_LoadEx(copy, bytes.data(), size));
    require(ztSHADER_LoadKernel(copy, name.c_str()));
    argumentCount_ = copy->currentKernelFunction->uniformArgumentCount;
}

ztSTATUS Kernel::link(uint32_t flags) {
    isLegacyCode_ = !ztSHADER_GoNURPass(shader()) ||
                    !ztUseFullNewLinker(ztHW_HasFeature(ztGetHWCaps(), TZC_HW_FULL_LINKER));
    return program_.link(flags);
}

Hardware Kernel::load(const KernelRange& range) const {
    const ztPROGRAM_STATE& state = program_.state;
    ztHINTS hints = *state.hints;
    hints.workGroupSizeX = range.local[0];
    hints.workGroupSizeY = range.local[1];
    hints.workGroupSizeZ = range.local[2];
    return {*ztGetHWCaps(),
            {state.stateBuffer, state.stateBufferSize / 4},
            {state.stateDelta, state.stateDeltaSize / 4},
            hints,
            isLegacyCode_};
}

std::vector<TZC_MC_INST> Kernel::code() const {
    const Hardware hardware = load({});
    return hardware.codeOf(hardware.computePipe()).insts;
}

void Kernel::run(std::span<KernelArgument> arguments, const KernelRange& range) const {
    if (arguments.size() != argumentCount_)
        throw McError{"not as many arguments as the kernel has"};
    Hardware hardware = load(range);
    Launch launch(shader(), arguments, range, hardware.memory);
    for (const ztUNIFORM* uniform : uniformsOf(shader())) {
        if (uniform->physical < 0 || uniform->flags & ztUNIFORM_FLAG_INACTIVE) continue;
        const auto alias = aliases.find(uniform->name);
        const Registers value =
            alias != aliases.end()
                ? Registers{launch.argument(alias->second.first).at(alias->second.second)}
            : uniform->index < argumentCount_ ? launch.argument(uniform->index)
                                              : launch.supplied(uniform);
        const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(uniform);
        const uint32_t used =
            uniform->usedArraySize ? uniform->usedArraySize * type.rows : UINT32_MAX;
        for (uint32_t reg = 0; reg < std::min<size_t>(used, value.size()); ++reg)
            for (uint32_t i = 0; i < type.components; ++i)
                hardware.states[hardware.constantState(
                    hardware.computePipe(), uniform->physical + reg, (uniform->swizzle & 3) + i)] =
                    value[reg][i];
    }
    hardware.dispatch(launch.groups);
    launch.download();
}
