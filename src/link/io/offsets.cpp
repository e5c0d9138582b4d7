// Where the values between two stages lie when either side keeps them in memory. An offset counts
// components, four to a register. The steps of run() go in the order in which the hardware link
// gives out slots (link/hw/slots.cpp). A fragment stage that reads `a` and `b`, for instance, gets:
//
//     gl_Position 0, a 4, b 8, gl_PointSize 12
#include "link/io/interface.h"
#include "nur/symbol/builtin_names.h"

using namespace tzc;

namespace {

class OffsetGiver {
  public:
    OffsetGiver(const Interface& interface, const TZC_LINK_CONTEXT& context)
        : io_(interface), search_(interface, context.mm), hw_(context.hwConfig) {
        if (io_.isPerPatch) {
            if (io_.producer->kind == NUR_SHADER_TC) next_ = kTessLevelComponents;
        } else if (isRasterized()) {
            builtins_.position = take(1);
        }
    }

    TZC_ERR run() {
        TZC_TRY(search_.begin());
        placePairs();
        // What a vertex stage does not write is undefined, but must be read from somewhere.
        if (io_.producer->kind == NUR_SHADER_VERTEX) builtins_.position = builtins_.pointSize = 0;
        if (isRasterized()) placeRasterizerValues();
        for (uint32_t id : feedbackIdsOf(io_.producer)) {
            NUR_Symbol* output = feedbackVariable(io_.producer, id);
            if (std::ranges::count(io_.outputs, output) && !isForHardware(output)) place(output);
        }
        placeHardwareIo();
        if (writesOutputsToMemory(io_.producer, hw_)) {
            for (NUR_Symbol* output : io_.outputs) place(output);
        }
        return TZC_OK;
    }

  private:
    bool isRasterized() const { return io_.consumer->kind == NUR_SHADER_FRAGMENT; }
    bool comesFromProducer(const NUR_Symbol* input) const {
        return tzc::comesFromProducer(io_, input, LinkMode::kAssign);
    }
    bool isForHardware(const NUR_Symbol* output) const {
        return tzc::isForHardware(io_, output, LinkMode::kAssign);
    }

    int32_t take(uint32_t regs) { return std::exchange(next_, next_ + 4 * regs); }
    void place(NUR_Symbol* output) {
        if (isLive(output) && output->ioMemOffset == kNoOffset) {
            output->ioMemOffset = take(regCountOf(output));
        }
    }

    // Fragment inputs arrive in consecutive registers, so one that dies later must keep its own.
    void setInputOffset(NUR_Symbol* input, int32_t offset) {
        input->ioMemOffset = offset;
        if (isRasterized()) input->flags |= NUR_SYMFLAG_ALLOCATE_IF_UNUSED;
    }

    void placePairs() {
        for (NUR_Symbol* input : io_.inputs) {
            if (!isLive(input) || !comesFromProducer(input)) continue;
            NUR_Symbol* output = search_.match(input);
            if (!output) continue;
            output->ioMemOffset = take(regCountOf(output));
            setInputOffset(input, output->ioMemOffset);
        }
    }

    // With the flag the register allocator puts the input behind the others, where it arrives.
    int32_t placeSuppliedInput(uint32_t nameId, NUR_ShaderFlag flag) {
        NUR_Symbol* input = findNamed(io_.inputs, nameId);
        if (!input || !isLive(input) || input->ioMemOffset != kNoOffset) return kNoOffset;
        io_.consumer->flags |= flag;
        setInputOffset(input, take(1));
        return input->ioMemOffset;
    }

    void placeRasterizerValues() {
        builtins_.pointCoord =
            placeSuppliedInput(NUR_NAME_GL_POINT_COORD, NUR_SHADERFLAG_POINT_COORD_FROM_GS);
        builtins_.primitiveId =
            placeSuppliedInput(NUR_NAME_GL_PRIMITIVE_ID, NUR_SHADERFLAG_PRIMITIVE_ID_FROM_GS);
        if (findNamed(io_.outputs, NUR_NAME_GL_POINT_SIZE)) builtins_.pointSize = take(1);
    }

    void placeHardwareIo() {
        for (NUR_Symbol* output : io_.outputs) {
            if (isLive(output) && isForHardware(output)) {
                tzcLNK_SetBuiltinMemOffset(io_.producer->kind, output, builtins_);
            }
        }
        for (NUR_Symbol* input : io_.inputs) {
            if (isLive(input) && !comesFromProducer(input)) {
                tzcLNK_SetBuiltinMemOffset(io_.consumer->kind, input, builtins_);
            }
        }
    }

    const Interface& io_;
    OutputSearch search_;
    const TZC_HW_CONFIG* hw_;
    BuiltinOffsets builtins_;
    int32_t next_ = 0;
};

}  // namespace

static TZC_ERR tzcLNK_AssignIoMemOffsets(const TZC_LINK_CONTEXT& context,
                                         const Interface& interface) {
    return OffsetGiver(interface, context).run();
}

TZC_ERR tzc::assignMemOffsets(const TZC_LINK_CONTEXT& context, Stages stages) {
    TZC_TRY(tzcLNK_AssignFirstStageInputMemOffsets(context, stages.front()));
    for (size_t i = 1; i < stages.size(); ++i) {
        NUR_Shader *producer = stages[i - 1], *consumer = stages[i];
        if (!hasAttributeMemory(consumer) && !writesOutputsToMemory(producer, context.hwConfig)) {
            continue;
        }
        TZC_TRY(forEachInterface(context, producer, consumer, [&](const Interface& interface) {
            return tzcLNK_AssignIoMemOffsets(context, interface);
        }));
    }
    return tzcLNK_AssignLastStageOutputMemOffsets(context, stages.back());
}
