// The layer, between stages that were compiled apart. The rasterizer takes it from the fragment
// stage, out of w of the first register, where only code can put it. A stage that was compiled
// without the layer gets that code here, and one that expects a layer which nobody writes gets 0.
#include "codegen/mcode/inst.h"
#include "config/hw_limits.h"
#include "link/hw/link.h"
#include "support/refuse.h"
#include "support/try.h"

using namespace tzc;

namespace {

constexpr TZC_IO_USAGE kLayer = TZC_IO_USAGE_RENDERTARGETARRAYINDEX;

struct Place {
    uint32_t reg;
    uint32_t channel;

    bool operator==(const Place&) const = default;
};
constexpr Place kHandedOn = {0, NUR_CHANNEL_W};

// A few instructions on single words.
class Code {
  public:
    explicit Code(const ztHW_CAPS& caps) : caps_(caps) {}

    void move(Place to, Place from) {
        if (to != from) add(MC_OP_MOV, to, {&from, 1});
    }
    void clear(Place place) {
        const Place both[] = {place, place};
        add(MC_OP_XOR, place, both);
    }
    TZC_ERR insert(uint32_t pc, uint32_t firstMoved, Sep* sep) const {
        if (!isEncoded_) return TZC_ERR_FAILURE;
        return insertCode(caps_, {insts_, count_}, pc, firstMoved, sep);
    }
    uint32_t count() const { return count_; }

  private:
    void add(uint32_t opcode, Place to, std::span<const Place> from) {
        TZC_MC_DECODED_INST inst = {.opcode = opcode, .subOpcode = MC_NO_SUB_OPCODE};
        inst.control.dataType = MC_TYPE_U32;
        inst.control.pack = 1;
        inst.hasDest = 1;
        inst.dest.reg = to.reg;
        inst.dest.writeMask = 1u << to.channel;
        for (const Place& place : from) {
            TZC_MC_SRC& source = inst.sources[inst.sourceCount++];
            source.reg = place.reg;
            source.swizzle = place.channel * NUR_SWIZZLE_YYYY;  // four times the same
        }
        TZC_MC_CODEC codec;
        tzcMC_BeginCodec(&codec, &caps_, /*dual16=*/0, 1);
        isEncoded_ &= tzcMC_EncodeInst(&codec, &inst, &insts_[count_++]) != 0;
        tzcMC_EndCodec(&codec);
    }

    const ztHW_CAPS& caps_;
    TZC_MC_INST insts_[2];
    uint32_t count_ = 0;
    bool isEncoded_ = true;
};

// Behind the inputs that the hardware fills one after the other. The first register is that of the
// position, whether or not the code reads it.
uint32_t nextInputRegister(const TZC_IO_MAPPING_TABLE& inputs) {
    uint32_t next = 1;
    for (const uint32_t index : usedIndicesOf(inputs)) {
        const uint32_t reg = firstChannelOf(inputs.ioRegMappings[index]).hwRegNo;
        if (reg < TZC_HW_REG_SPECIAL) next = std::max(next, reg + 1);
    }
    return next;
}

// With no more than the link and the states ask for.
TZC_ERR addLayerInput(uint32_t index, uint32_t reg, TZC_IO_MAPPING_TABLE* inputs) {
    while (inputs->countOfIoRegMapping <= index) {
        TZC_IO_REG_MAPPING* entry = appendOwned(inputs->ioRegMappings, inputs->countOfIoRegMapping);
        if (!entry) return TZC_ERR_OUT_OF_MEMORY;
        tzcSEP_InitializeIoRegMapping(entry);
    }
    TZC_IO_REG_MAPPING& entry = inputs->ioRegMappings[index];
    entry.firstValidIoChannel = NUR_CHANNEL_X;
    entry.validChannelMask = NUR_ENABLE_X;
    TZC_IO_CHANNEL_MAPPING& channel = entry.ioChannelMapping[NUR_CHANNEL_X];
    channel.flags = TZC_IO_CHANNEL_USED | TZC_IO_CHANNEL_FLAT | TZC_IO_CHANNEL_INTEGER;
    channel.ioUsage = kLayer;
    channel.hwRegNo = reg;
    inputs->ioIndexMask |= uint64_t{1} << index;
    inputs->usageMappings[kLayer].ioIndexMask = uint64_t{1} << index;
    return TZC_OK;
}

TZC_ERR clearLayer(const ztHW_CAPS& caps, Sep* sep) {
    const TZC_IO_MAPPING_TABLE& inputs = sep->inputMapping.perVertex;
    const uint32_t index = inputs.usageMappings[kLayer].mainIoIndex;
    if (!isUsed(inputs, index)) return TZC_ERR_INVALID_DATA;
    const TZC_IO_CHANNEL_MAPPING& layer = firstChannelOf(inputs.ioRegMappings[index]);
    Code first(caps);
    first.clear({layer.hwRegNo, layer.hwChannel});
    TZC_TRY(first.insert(0, 0, sep));
    sep->endPC += first.count();
    return TZC_OK;
}

// The code uses the register in which the layer arrives for other things, so it is kept in a new
// one. The chip puts what it says of the samples into z or w of the first register, or into x of
// the last. So where that was the last, or is w of the first, it moves to the new last one. Of five
// registers, with the layer in r3.x and the samples in r4.x:
//
//     mov  r5.x, r3.x      keeps the layer
//     mov  r4.x, r6.x      brings the samples from the new last register to where the code looks
//     ...
//     mov  r6.x, r4.x      and back
//     mov  r0.w, r5.x      the layer, for the rasterizer
TZC_ERR handOnLayer(const TZC_HW_CONFIG& hw, uint32_t index, Sep* sep) {
    TZC_IO_MAPPING_TABLE& inputs = sep->inputMapping.perVertex;
    if (isUsed(inputs, index)) return TZC_ERR_INTERFACE_MISMATCH;
    const Place arrival = {nextInputRegister(inputs), NUR_CHANNEL_X};
    const Place kept = {std::max(arrival.reg, sep->tempRegCount), NUR_CHANNEL_X};
    const Place samples = {hintOf(*sep, TZC_HINT_psSpecialInputRegNo),
                           hintOf(*sep, TZC_HINT_psSpecialInputChannel)};
    TZC_TRY(addLayerInput(index, arrival.reg, &inputs));
    sep->tempRegCount = kept.reg + 1;

    Code first(hw.caps), last(hw.caps);
    first.move(kept, arrival);
    if (samples.reg != 0 || samples == kHandedOn) {
        const Place newSamples = {sep->tempRegCount++, NUR_CHANNEL_X};
        first.move(samples, newSamples);
        last.move(newSamples, samples);  // where the chip looks for them
        tzcSetHint(&sep->exeHints, TZC_HINT_psSpecialInputRegNo, newSamples.reg);
        tzcSetHint(&sep->exeHints, TZC_HINT_psSpecialInputChannel, newSamples.channel);
    }
    last.move(kHandedOn, kept);
    if (sep->tempRegCount > tzcGetHwMaxTempRegCount(&hw)) return TZC_ERR_INTERFACE_MISMATCH;

    // A jump to the end, which is right behind endPC, then leads to the last instructions.
    TZC_TRY(last.insert(sep->endPC + 1, sep->endPC + 2, sep));
    TZC_TRY(first.insert(0, 0, sep));
    sep->endPC += first.count() + last.count();
    return TZC_OK;
}

}  // namespace

FittedFragment::~FittedFragment() {
    releaseOwned(sep_.machineCode);
    releaseOwned(sep_.inputMapping.perVertex.ioRegMappings);
}

TZC_ERR FittedFragment::copy(const Sep& sep) {
    const TZC_IO_MAPPING_TABLE& inputs = sep.inputMapping.perVertex;
    sep_ = sep;
    sep_.machineCode = nullptr;
    sep_.instCount = 0;
    TZC_IO_MAPPING_TABLE& newInputs = sep_.inputMapping.perVertex;
    newInputs.ioRegMappings = nullptr;
    newInputs.countOfIoRegMapping = 0;
    TZC_MC_INST* code = appendOwned(sep_.machineCode, sep_.instCount, sep.instCount);
    if (!code) return TZC_ERR_OUT_OF_MEMORY;
    std::copy_n(sep.machineCode, sep.instCount, code);
    TZC_IO_REG_MAPPING* entries = appendOwned(
        newInputs.ioRegMappings, newInputs.countOfIoRegMapping, inputs.countOfIoRegMapping);
    if (!entries) return TZC_ERR_OUT_OF_MEMORY;
    std::copy_n(inputs.ioRegMappings, inputs.countOfIoRegMapping, entries);
    return TZC_OK;
}

TZC_ERR FittedFragment::fit(TZC_HW_LINK_REQUEST* request) {
    TZC_TRY(tzcLNK_CheckHwLinkRequest(request));
    Sep*& fragment = request->stages[TZC_PEP_STAGE_FRAGMENT];
    const Sep* producer = nullptr;
    for (const Sep* sep : std::span(request->stages, TZC_PEP_STAGE_FRAGMENT)) {
        if (sep) producer = sep;
    }
    if (!fragment || !producer) return TZC_OK;
    const TZC_IO_MAPPING_TABLE& outputs = producer->outputMapping.perVertex;
    const bool isWritten = hasUsage(outputs, kLayer);
    if (isWritten == hasUsage(fragment->inputMapping.perVertex, kLayer)) return TZC_OK;
    // No stage of a Vulkan program runs in dual-16 mode or reads the depth of a sample.
    if (hintOf(*fragment, TZC_HINT_executeOnDual16) ||
        hasUsage(fragment->inputMapping.perVertex, TZC_IO_USAGE_SAMPLEDEPTH)) {
        return TZC_REFUSE(TZC_ERR_INTERFACE_MISMATCH,
                          "the %s stage and the fragment stage must both use gl_Layer, or neither",
                          stageName(*producer));
    }
    TZC_TRY(copy(*fragment));
    fragment = &sep_;
    const TZC_HW_CONFIG& hw = *request->systemContext->hwConfig;
    return isWritten ? handOnLayer(hw, outputs.usageMappings[kLayer].mainIoIndex, &sep_)
                     : clearLayer(hw.caps, &sep_);
}
