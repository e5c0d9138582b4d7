/*
 * Takes one kernel out of a program, compiles it and runs it on a simulated chip, with the results
 * copied back into the arguments. A run goes through load, which makes a Hardware from the
 * compiled states and hints, then through a Launch, which lays out the memory and works out what
 * each uniform holds, and then through the constant states to dispatch and download. There are two
 * ways to compile: link fills program_, and create fills created_, which takes precedence in load,
 * listing and run once it is there. One of them must have succeeded before a run, because load
 * reads the hints that it leaves.
 */
#include "bed/legacy/kernel.h"

#include <algorithm>

#include "bed/legacy/eval/state.h"
#include "bed/option_word.h"
#include "bed/program/resources.h"
#include "bed/results.h"
#include "config/gates.h"
#include "hep.h"
#include "support/try.h"
#include "tzc/driver_options.h"
#include "tzc/legacy/binary.h"
#include "tzc/legacy/convert.h"
#include "tzc/legacy/merge.h"
#include "tzc/legacy/patch.h"
#include "tzc/link.h"
#include "tzc/nur/shader.h"
#include "tzc/shader_api.h"

using namespace tzc;

namespace {

using Registers = std::vector<McChannels>;

// Blocks start at multiples of the distance, and the first one lies a whole distance behind
// kFirstAddress, at 0x60100000.
constexpr uint32_t kFirstAddress = 0x6000'0000, kBlockDistance = 0x10'0000;
// The size of the widest OpenCL vectors, such as long16, which are aligned to their size.
constexpr uint32_t kLargestAlignment = 128;
// Beside the kinds of uniforms.
constexpr uint32_t kThreadCount = 0x100, kGroupCount = 0x101;

uint32_t productOf(const std::array<uint32_t, 3>& sizes) {
    return sizes[0] * sizes[1] * sizes[2];
}

// One run of a kernel, and what its uniforms hold in it.
class Launch {
  public:
    // Puts the arguments into memory in two passes, because local pointers share one block whose
    // size is known only after the first. The range, the arguments and the memory are kept by
    // reference and must outlive the Launch. There must be one argument for each of the kernel's
    // first uniforms, which run checks beforehand.
    Launch(const ztSHADER* kernel, std::span<KernelArgument> arguments, const KernelRange& range,
           McMemory& memory)
        : kernel_(kernel), arguments_(arguments), range_(range), memory_(memory) {
        // No local size may be 0. A global size of 6 with a local size of 4 is refused, while 8
        // with 4 gives two groups.
        for (uint32_t axis = 0; axis < 3; ++axis) {
            if (range.global[axis] % range.local[axis]) throw McError{"a part of a work group"};
            groups[axis] = range.global[axis] / range.local[axis];
        }
        const auto isLocal = [&](size_t i) {
            return sl::kindOf(kernel->uniforms[i]) == ztUNIFORM_KIND_KERNEL_ARG_LOCAL;
        };
        addresses_.resize(arguments.size());
        for (size_t i = 0; i < arguments.size(); ++i) {
            // For a local pointer this is only an offset for now, from the start of a group's
            // share.
            addresses_[i] = isLocal(i) ? localBytes_ : upload(arguments[i].bytes);
            // Rounds up so that the next local pointer is aligned too: 5 bytes take 128, and 130
            // take 256. The bytes of a local argument count only by their number and are not
            // uploaded.
            if (isLocal(i))
                localBytes_ +=
                    (arguments[i].bytes.size() + kLargestAlignment - 1) & -kLargestAlignment;
        }
        // Has a share for every group of the range, as concurrentGroups is not set yet at this
        // point. The addresses made from it are those in the first share.
        const uint32_t localStart = reserve(localBytes_ * productOf(groups));
        for (size_t i = 0; i < arguments.size(); ++i)
            if (isLocal(i)) addresses_[i] += localStart;
    }

    Registers argument(uint32_t number) const {
        const ztUNIFORM* uniform = kernel_->uniforms[number];
        // The descriptor fills two registers. Its address is known only here, after the upload of
        // the texels, so it is set in a copy and the caller's descriptor stays as it was.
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
        // Categories come before kinds, because the two counts have no kind of their own and use
        // the numbers defined beside them.
        if (uniform->category == ztUNIFORM_WORK_THREAD_COUNT) return supplied(kThreadCount);
        if (uniform->category == ztUNIFORM_WORK_GROUP_COUNT) return supplied(kGroupCount);
        if (uniform->category == ztUNIFORM_IMAGE_FOR_CL_IMAGE) return argument(imageOf(uniform));
        return supplied(sl::kindOf(uniform));
    }
    // Gives one register for each kind it knows. The three address kinds reserve new memory at
    // each call, so a second call for the same kind gives another block and not the same address
    // again.
    Registers supplied(uint32_t kind) {
        const auto sizes = [](const std::array<uint32_t, 3>& size) {
            return Registers{{size[0], size[1], size[2]}};
        };
        switch (kind) {
            case kThreadCount:
                return {{itemCount()}};
            case kGroupCount:
                return {{productOf(groups)}};
            case ztUNIFORM_KIND_PRIVATE_ADDRESS:
                // Follows concurrentItems, so that must be set before this is asked for.
                return {{reserve(kernel_->privateMemorySize * itemCount())}};
            case ztUNIFORM_KIND_LOCAL_ADDRESS:
                return {{reserve(kernel_->localMemorySize *
                                 (concurrentGroups ? concurrentGroups : productOf(groups)))}};
            case ztUNIFORM_KIND_CONSTANT_ADDRESS:
                return {{upload({static_cast<const std::byte*>(kernel_->constantMemory),
                                 kernel_->constantMemorySize})}};
            case ztUNIFORM_KIND_LOCAL_MEMORY_SIZE:
                // The rounded size of one group's share, not of the whole block.
                return {{localBytes_}};
            case ztUNIFORM_KIND_GLOBAL_SIZE:
                return sizes(range_.global);
            case ztUNIFORM_KIND_LOCAL_SIZE:
                return sizes(range_.local);
            case ztUNIFORM_KIND_NUM_GROUPS:
                return sizes(groups);
            case ztUNIFORM_KIND_GLOBAL_OFFSET:
                return sizes(range_.offset);
            case ztUNIFORM_KIND_WORK_DIM:
                // Without a given number, the last axis longer than 1 decides: {4, 1, 2} has three
                // dimensions and {4, 1, 1} has one.
                return {{range_.dimensions      ? range_.dimensions
                         : range_.global[2] > 1 ? 3u
                         : range_.global[1] > 1 ? 2u
                                                : 1u}};
            default:
                // No registers, so the caller writes nothing and the constant keeps its state.
                return {};
        }
    }

    // Values and images are copied back as well as buffers; only local pointers are left out, as
    // they have no contents of the caller's. The block is made of whole words, so it is cut to the
    // argument's size: 6 bytes come out of a block of 8.
    void download() {
        for (size_t i = 0; i < arguments_.size(); ++i) {
            std::vector<std::byte>& bytes = arguments_[i].bytes;
            if (sl::kindOf(kernel_->uniforms[i]) != ztUNIFORM_KIND_KERNEL_ARG_LOCAL)
                std::ranges::copy(
                    std::as_bytes(std::span(memory_[addresses_[i]])).first(bytes.size()),
                    bytes.begin());
        }
    }

    // An empty span gets an address of its own too. If the size is no multiple of 4, the last
    // bytes of the block keep the mark of unwritten memory.
    uint32_t upload(std::span<const std::byte> bytes) {
        const uint32_t address = reserve(bytes.size());
        std::ranges::copy(bytes, std::as_writable_bytes(std::span(memory_[address])).begin());
        return address;
    }

    std::array<uint32_t, 3> groups;
    uint32_t concurrentItems = 0;   // those that have private memory; 0 for all
    uint32_t concurrentGroups = 0;  // those that have local memory; 0 for all

  private:
    uint32_t itemCount() const {
        return concurrentItems ? concurrentItems : productOf(range_.global);
    }
    // Marks the words as not written and moves on by at least one distance, and always past the
    // end: 16 bytes take one distance, and exactly 0x100000 bytes take two. So blocks never touch,
    // and an access just behind one doesn't land in the next.
    uint32_t reserve(uint32_t bytes) {
        const uint32_t address = next_;
        memory_[address].assign((bytes + 3) / 4, McMachine::kNotWritten);
        next_ += (bytes / kBlockDistance + 1) * kBlockDistance;
        return address;
    }

    // The variant of an image for a sampler begins with the image's name.
    uint32_t imageOf(const ztUNIFORM* variant) const {
        // The "$" belongs to the comparison, or an image "a" would also match the variants of an
        // image "ab".
        for (uint32_t i = 0; i < arguments_.size(); ++i)
            if (sl::nameOf(variant).starts_with(kernel_->uniforms[i]->name + std::string("$")))
                return i;
        throw McError{std::string("no image for ") + variant->name};
    }

    // Each component has a word, and its high word in the next register.
    static Registers valueOf(const ztUNIFORM* uniform, std::span<const std::byte> bytes) {
        const EvalFormat format = evalFormatOf(ztTYPE_GetFormat(uniform->type));
        // A 64-bit component needs two words, so its rows come in pairs, low words first.
        const uint32_t size = format.width / 8, rows = size == 8 ? 2 : 1;
        Registers registers(sl::registerCountOf(uniform));
        // Stops before a component that the bytes hold only in part. Bytes for more components
        // than the uniform has registers make at() throw.
        for (uint32_t i = 0; (i + 1) * size <= bytes.size(); ++i) {
            uint64_t bits = 0;
            // Copies only the bytes of the component, so bits has to start at 0 for the upper
            // ones.
            std::memcpy(&bits, &bytes[i * size], size);
            // Component 5 of a long type goes to channel 1 of registers 2 and 3, and component 5
            // of an int type to channel 1 of register 1.
            for (uint32_t row = 0; row < rows; ++row)
                registers.at(i / 4 * rows + row)[i % 4] = format.fit(bits) >> 32 * row;
        }
        return registers;
    }

    const ztSHADER* kernel_;
    std::span<KernelArgument> arguments_;
    const KernelRange& range_;
    McMemory& memory_;
    // By argument number, for local pointers too once the constructor is done.
    std::vector<uint32_t> addresses_;
    uint32_t localBytes_ = 0;
    uint32_t next_ = kFirstAddress + kBlockDistance;
};

}  // namespace

// The options outlast the call, so both are written for each level, and the legacy level turns
// them off again. They must be set before the kernel is compiled.
uint32_t useKernelLevel(uint32_t level) {
    ztGetOptimizerOption()[ztOPTION_CL_NURCG] = level != ztNURCG_LEGACY;
    ztGetOptimizerOption()[ztOPTION_CL_INT64_IN_NUR] = level != ztNURCG_LEGACY;
    return useLevel(level);
}

// Goes through the binary format to get a copy, as LoadKernel changes the shader it is given. The
// first save only asks for the size, the second fills the bytes.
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
    // Hands over ownership before the steps that may throw, so the copy is freed if one of them
    // does.
    program_.shaders[0].reset(copy);
    require(ztSHADER_LoadEx(copy, bytes.data(), size));
    require(ztSHADER_LoadKernel(copy, name.c_str()));
    // Can be read only after LoadKernel has chosen the current function. In run it separates the
    // uniforms that are arguments from those that the driver supplies.
    argumentCount_ = copy->currentKernelFunction->uniformArgumentCount;
}

// Notes which kind of code the kernel gets, because load needs it to tell whether the thread
// counts are to be divided and passes it on to Hardware.
ztSTATUS Kernel::link(uint32_t flags) {
    isLegacyCode_ = !ztSHADER_GoNURPass(shader()) ||
                    !ztUseFullNewLinker(ztHW_HasFeature(ztGetHWCaps(), TZC_HW_FULL_LINKER));
    return program_.link(flags);
}

struct Kernel::Created {
    explicit Created(const TZC_HW_CONFIG& config) : chip(config) {
        (void)tzcInitializeHwPipelineShadersStates(&context, &states);
    }
    // The context points to the chip in the same object, and the destructor releases what the
    // object owns, so a copy would point into the original and release everything twice.
    Created(const Created&) = delete;
    ~Created() {
        (void)tzcFinalizeHwPipelineShadersStates(&context, &states);
        (void)tzcFinalizeKEP(&kep);
        (void)tzcDestroyShader(shader);
    }

    // Each value where the profile says.
    void write(Launch& launch, Hardware& hardware) const {
        // Translates the kinds of the profile into those that Launch::supplied knows. The constant
        // address space is not among them, because its contents come from the profile and not from
        // the shader.
        constexpr std::pair<uint32_t, uint32_t> kSupplied[] = {
            {TZC_PRIV_CONST_WORK_THREAD_COUNT, kThreadCount},
            {TZC_PRIV_CONST_WORK_GROUP_COUNT, kGroupCount},
            {TZC_PRIV_CONST_LOCAL_ADDR_SPACE, ztUNIFORM_KIND_LOCAL_ADDRESS},
            {TZC_PRIV_CONST_PRIVATE_ADDR_SPACE, ztUNIFORM_KIND_PRIVATE_ADDRESS},
            {TZC_PRIV_CONST_KERNEL_ARG_LOCAL_MEM_SIZE, ztUNIFORM_KIND_LOCAL_MEMORY_SIZE},
            {TZC_PRIV_CONST_GLOBAL_SIZE, ztUNIFORM_KIND_GLOBAL_SIZE},
            {TZC_PRIV_CONST_LOCAL_SIZE, ztUNIFORM_KIND_LOCAL_SIZE},
            {TZC_PRIV_CONST_NUM_GROUPS, ztUNIFORM_KIND_NUM_GROUPS},
            {TZC_PRIV_CONST_GLOBAL_OFFSET, ztUNIFORM_KIND_GLOBAL_OFFSET},
            {TZC_PRIV_CONST_WORK_DIM, ztUNIFORM_KIND_WORK_DIM}};
        const auto place = [&](const TZC_CONST_SUB_ARRAY_MAPPING* where, const Registers& value) {
            const TZC_CONST_HW_LOCATION& first = where->hwFirstConstLoc;
            // The value's first component goes to the lowest channel of the mask. With the mask
            // 0b1100 the components 0 and 1 go to the channels 2 and 3, and the loop ends when no
            // bit is left above. The mask is taken to have no gaps.
            const uint32_t channel = std::countr_zero(first.validChannelMask);
            // The location may have more registers than the value or fewer; the smaller number
            // counts, and an empty value writes nothing.
            for (uint32_t reg = 0; reg < std::min<size_t>(first.hwRegRange, value.size()); ++reg)
                for (uint32_t i = 0; first.validChannelMask >> (channel + i); ++i)
                    hardware.states[hardware.constantState(
                        hardware.computePipe(), first.hwRegNo + reg, channel + i)] = value[reg][i];
        };
        for (const auto& constant : std::span(kep.constants, kep.countOfConstants))
            place(constant.value, launch.argument(constant.number));
        for (const auto& image : std::span(kep.images, kep.countOfImages))
            place(image.descriptor, launch.argument(image.imageNumber));
        const TZC_STATIC_PRIV_MAPPING_TABLE& more = kep.sep.staticPrivMapping;
        for (const auto& value :
             std::span(more.privConstantMappings, more.countOfPrivConstantMapping)) {
            if (value.privConstKind == TZC_PRIV_CONST_CONST_ADDR_SPACE) {
                const std::span constants(kep.constantMemory, kep.constantMemorySize);
                place(value.location.subArray, {{launch.upload(std::as_bytes(constants))}});
                continue;
            }
            const auto row = std::ranges::find(kSupplied, value.privConstKind,
                                               &std::pair<uint32_t, uint32_t>::first);
            // Refuses a kind that the table lacks, as the kernel would otherwise run with a
            // constant that nobody has set.
            if (row == std::end(kSupplied))
                throw McError{"a value of kind " + std::to_string(value.privConstKind)};
            place(value.location.subArray, launch.supplied(row->second));
        }
    }

    // Must stay before the context, which takes its address.
    TZC_HW_CONFIG chip;
    TZC_SYSTEM_CONTEXT context = {&chip, nullptr, ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    NUR_Shader* shader = nullptr;
    TZC_KERNEL_EXECUTABLE_PROFILE kep = {};
    TZC_HW_PIPELINE_SHADERS_STATES states;
};

Hardware Kernel::load(const KernelRange& range) const {
    ztPROGRAM_STATE state = program_.state;
    // A copy, because the group sizes below are changed for this range only.
    ztHINTS hints = created_ ? created_->states.hints : *state.hints;
    if (created_) {
        const TZC_HW_PIPELINE_SHADERS_STATES& made = created_->states;
        state = {.stateBufferSize = made.stateBufferSize,
                 .stateBuffer = made.stateBuffer,
                 .stateDeltaSize = made.stateDeltaSize,
                 .stateDelta = made.stateDelta};
    }
    // A thread of a work group that was cut does the work of several items. Legacy code has the
    // size of the group there.
    const auto threadsFor = [&](uint32_t items, uint32_t factor) {
        // A factor of 0 means that the group was not cut. With 8 items along an axis and a factor
        // of 2 there are 4 threads.
        return factor && !isLegacyCode_ ? items / factor : items;
    };
    hints.workGroupSizeX = threadsFor(range.local[0], hints.computeHalfA);
    hints.workGroupSizeY = threadsFor(range.local[1], hints.computeHalfB);
    hints.workGroupSizeZ = threadsFor(range.local[2], hints.computeHalfC);
    // The states give their sizes in bytes, while Hardware takes words.
    return {*ztGetHWCaps(),
            {state.stateBuffer, state.stateBufferSize / 4},
            {state.stateDelta, state.stateDeltaSize / 4},
            hints,
            isLegacyCode_};
}

std::string Kernel::listing() const {
    return created_ ? disassemble(created_->kep.sep, created_->chip.caps) : program_.listing();
}

std::vector<TZC_MC_INST> Kernel::code() const {
    // The default range will do, as only the instructions are taken from it and nothing is
    // dispatched.
    const Hardware hardware = load({});
    return hardware.codeOf(hardware.computePipe()).insts;
}

// Replaces what an earlier create has made. The new object is in place before the compiler runs,
// so the caller must check the status before using the kernel.
ztSTATUS Kernel::create(const TZC_HW_CONFIG& chip) {
    created_ = std::make_shared<Created>(chip);
    // Lives until the function returns, and so spans the linking of the libraries, the conversion
    // and the compilation.
    const OptionWord path(ztOPTION_DRIVER_NUR_PATH, 1);
    ztSHADER* slots[ztSTAGE_SLOT_COUNT] = {shader()};
    // Comes before the conversion, which has to find the library functions in the shader.
    TZC_TRY(ztSHADER_LinkBuiltinLibs(slots));
    TZC_TRY(tzcConvertZtShader2NurShader(shader(), &created_->shader));
    TZC_COMPILE_PARAM request = {.clientApi = NUR_CLIENT_CL,
                                 .systemContext = &created_->context,
                                 .compileFlags = TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN,
                                 .driverOptionFlags = TZC_DRIVER_INLINE,
                                 .shader = created_->shader};
    created_->shader->id = 0;  // it would be in names
    // Noted here as converted and below once more as compiled.
    noteResult(created_->shader);
    TZC_TRY(tzcCreateKernel(&request, &created_->kep, &created_->states));
    noteResult(created_->shader);
    noteProfile(TZC_EP_KERNEL, &created_->kep);
    noteStates(created_->states);
    return ztSTATUS_OK;
}

void Kernel::run(std::span<KernelArgument> arguments, const KernelRange& range) const {
    if (arguments.size() != argumentCount_)
        throw McError{"not as many arguments as the kernel has"};
    // Must exist before the Launch, which writes into its memory, and must outlive it.
    Hardware hardware = load(range);
    hardware.idOffset = range.offset;
    Launch launch(shader(), arguments, range, hardware.memory);
    const ztHINTS& hints = created_ ? created_->states.hints : *program_.state.hints;
    // Set before a supplied value is asked for, since the sizes of private and local memory and
    // the thread count depend on them.
    launch.concurrentItems = hints.concurrentItemCount;
    launch.concurrentGroups = hints.concurrentGroupCount;
    // The chip has registers for fewer items than private memory is kept for.
    if (launch.concurrentItems && shader()->privateMemorySize)
        hardware.mostGroups =
            std::clamp(launch.concurrentItems / productOf(range.local), 1u, hardware.mostGroups);
    if (created_) {
        created_->write(launch, hardware);
        hardware.dispatch(launch.groups);
        return launch.download();
    }
    for (const ztUNIFORM* uniform : uniformsOf(shader())) {
        // Such a uniform has no register to write to.
        if (uniform->physical < 0 || uniform->flags & ztUNIFORM_FLAG_INACTIVE) continue;
        // The states have the address of memory for as many groups as run at a time.
        if (hints.sharedMemNode && sl::kindOf(uniform) == ztUNIFORM_KIND_LOCAL_ADDRESS) continue;
        const bool isGroupCount = uniform->category == ztUNIFORM_WORK_GROUP_COUNT;
        const auto alias = aliases.find(uniform->name);
        // The order matters: an alias wins over the rest, and the group count is taken straight
        // from the hints, where Launch would put the number of all groups for a 0. Then the index
        // tells arguments from what the driver supplies.
        const Registers value =
            alias != aliases.end()
                ? Registers{launch.argument(alias->second.first).at(alias->second.second)}
            : isGroupCount                    ? Registers{{hints.concurrentGroupCount}}
            : uniform->index < argumentCount_ ? launch.argument(uniform->index)
                                              : launch.supplied(uniform);
        const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(uniform);
        // A used size of 0 sets no limit, so the length of the value decides. If 2 elements with
        // one row each are used, two registers are written even if the value has more.
        const uint32_t used =
            uniform->usedArraySize ? uniform->usedArraySize * type.rows : UINT32_MAX;
        // The low two bits of the swizzle are the first channel: with 2 there, a value of two
        // components goes to the channels 2 and 3.
        for (uint32_t reg = 0; reg < std::min<size_t>(used, value.size()); ++reg)
            for (uint32_t i = 0; i < type.components; ++i)
                hardware.states[hardware.constantState(
                    hardware.computePipe(), uniform->physical + reg, (uniform->swizzle & 3) + i)] =
                    value[reg][i];
    }
    hardware.dispatch(launch.groups);
    launch.download();
}
