// One table of a profile's inputs or outputs: for each I/O index the register or the memory that
// carries its channels, what they mean to the hardware and how they are interpolated.
#include "hwpass/variables.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/type/table.h"
#include "profile/sep/generate.h"

using namespace tzc;

namespace {

constexpr struct {
    uint32_t nameId;
    TZC_IO_USAGE usage;
} kUsages[] = {
    {NUR_NAME_GL_POSITION, TZC_IO_USAGE_POSITION},
    {NUR_NAME_GL_POSITION_W, TZC_IO_USAGE_POSITION},
    {NUR_NAME_GL_IN_GL_POSITION, TZC_IO_USAGE_POSITION},
    {NUR_NAME_GL_POINT_SIZE, TZC_IO_USAGE_PSIZE},
    {NUR_NAME_GL_IN_GL_POINT_SIZE, TZC_IO_USAGE_PSIZE},
    {NUR_NAME_GL_COLOR, TZC_IO_USAGE_COLOR},
    {NUR_NAME_GL_FRONT_FACING, TZC_IO_USAGE_ISFRONTFACE},
    {NUR_NAME_GL_POINT_COORD, TZC_IO_USAGE_POINTCOORD},
    {NUR_NAME_GL_FRAG_DEPTH, TZC_IO_USAGE_DEPTH},
    {NUR_NAME_GL_FOG_FRAG_COORD, TZC_IO_USAGE_FOGCOORD},
    {NUR_NAME_GL_VERTEX_ID, TZC_IO_USAGE_VERTEXID},
    {NUR_NAME_GL_VERTEX_INDEX, TZC_IO_USAGE_VERTEXID},
    {NUR_NAME_GL_INSTANCE_ID, TZC_IO_USAGE_INSTANCEID},
    {NUR_NAME_GL_WORK_GROUP_ID, TZC_IO_USAGE_THREADGROUPID},
    {NUR_NAME_GL_LOCAL_INVOCATION_ID, TZC_IO_USAGE_THREADIDINGROUP},
    {NUR_NAME_GL_GLOBAL_INVOCATION_ID, TZC_IO_USAGE_THREADID},
    {NUR_NAME_GL_HELPER_INVOCATION, TZC_IO_USAGE_HELPERPIXEL},
    {NUR_NAME_SUBSAMPLE_DEPTH, TZC_IO_USAGE_SAMPLEDEPTH},
    {NUR_NAME_GL_INVOCATION_ID, TZC_IO_USAGE_INSTANCINGID},
    {NUR_NAME_GL_PRIMITIVE_ID, TZC_IO_USAGE_PRIMITIVEID},
    {NUR_NAME_GL_PRIMITIVE_IDIN, TZC_IO_USAGE_PRIMITIVEID},
    {NUR_NAME_GL_TESS_LEVEL_OUTER, TZC_IO_USAGE_TESSFACTOR},
    {NUR_NAME_GL_TESS_LEVEL_INNER, TZC_IO_USAGE_INSIDETESSFACTOR},
    {NUR_NAME_GL_LAYER, TZC_IO_USAGE_RENDERTARGETARRAYINDEX},
    {NUR_NAME_PS_OUT_LAYER, TZC_IO_USAGE_RENDERTARGETARRAYINDEX},
    {NUR_NAME_GL_TESS_COORD, TZC_IO_USAGE_DOMAIN},
    {NUR_NAME_GL_PATCH_VERTICES_IN, TZC_IO_USAGE_INPUTVTXCPCOUNT},
    {NUR_NAME_GL_SAMPLE_ID, TZC_IO_USAGE_SAMPLEINDEX},
    {NUR_NAME_GL_SAMPLE_POSITION, TZC_IO_USAGE_SAMPLEPOS},
    {NUR_NAME_GL_SAMPLE_MASK_IN, TZC_IO_USAGE_SAMPLEMASK},
    {NUR_NAME_GL_SAMPLE_MASK, TZC_IO_USAGE_SAMPLEMASK},
};

// One input or output, and what all its registers have in common.
struct Io {
    NUR_Shader* shader;
    const TZC_HW_CONFIG* hw;
    const NUR_Symbol* symbol;
    bool isInput;

    TZC_IO_USAGE usage() const {
        if (symbol->flags & NUR_IOFLAG_POINT_COORD) return TZC_IO_USAGE_POINTCOORD;
        if (isNamed(symbol, NUR_NAME_GL_INVOCATION_ID) && shader->kind == NUR_SHADER_TC) {
            return TZC_IO_USAGE_OUTPUTCONTROLPOINTID;
        }
        for (const auto& row : kUsages) {
            if (symbol->nameId == row.nameId) return row.usage;
        }
        const bool isColor = !isInput && shader->kind == NUR_SHADER_FRAGMENT;
        return isColor ? TZC_IO_USAGE_COLOR : TZC_IO_USAGE_GENERIC;
    }

    bool isInMemory() const {
        if (symbol->flags & NUR_SYMFLAG_LD_ST_ATTR) return true;
        return symbol->ioMemOffset != kNoOffset &&
               (isInput ? hasAttributeMemory(shader) : writesOutputsToMemory(shader, hw));
    }

    bool hasHighHalf() const {
        return shader->dual16Mode && symbol->precision == NUR_PRECISION_HIGH;
    }

    bool isInSpecialRegister(TZC_IO_USAGE usage) const {
        switch (usage) {
            case TZC_IO_USAGE_HELPERPIXEL:
            case TZC_IO_USAGE_ISFRONTFACE:
            case TZC_IO_USAGE_SAMPLEPOS:
            case TZC_IO_USAGE_SAMPLEINDEX:
                return true;
            case TZC_IO_USAGE_VERTEXID:
            case TZC_IO_USAGE_INSTANCEID:
                return !tzcHW_HasFeature(hw, TZC_HW_VERTEX_ID_INPUTS);
            case TZC_IO_USAGE_SAMPLEMASK:
                return isInput;
            default:
                return false;
        }
    }

    // Of a packed input that counts as flat, the members say how they are interpolated.
    const NUR_Symbol* memberAt(uint32_t reg, uint32_t component) const {
        if (!isInput || !(symbol->flags & NUR_SYMFLAG_FLAT)) return symbol;
        for (const uint32_t id : idsOf(shader->attributes)) {
            const NUR_Symbol* member = symbolAt(shader, id);
            if (!(member->flags & NUR_SYMFLAG_VECTORIZED_OUT) || reg < member->firstVirReg ||
                reg >= member->endVirReg)
                continue;
            uint32_t first, end;
            NUR_Symbol_GetComponentRange(member, /*wholeRegister=*/true, &first, &end);
            if (component >= first && component < end) return member;
        }
        return symbol;
    }

    // What the code names, where no link has compared it with a neighbour.
    uint32_t channelsNamed() const {
        const bool isApart = shader->flags & NUR_SHADERFLAG_SEPARATE_PROGRAM;
        if (!isApart || isInMemory() || usage() != TZC_IO_USAGE_GENERIC) return NUR_ENABLE_XYZW;
        if (isInput) return channelsReadAnywhere(shader, symbol);
        const uint32_t written = channelsWrittenAnywhere(shader, symbol);
        const bool isSure = written || symbol->flags2 & NUR_SYMFLAG2_NEVER_WRITTEN;
        return isSure ? written : +NUR_ENABLE_XYZW;
    }

    uint32_t channelFlags(const NUR_Symbol* member) const {
        const NUR_Type* type = typeInsideArrays(shader, member->typeId);
        const NUR_BuiltinTypeInfo& info =
            builtinType(type && isBuiltinType(type->typeId) ? type->typeId : 0);
        uint32_t flags = TZC_IO_CHANNEL_USED;
        // Drivers know halves as flat too.
        if (member->flags & NUR_SYMFLAG_FLAT || info.componentTypeId == NUR_TYPE_HALF) {
            flags |= TZC_IO_CHANNEL_FLAT;
        } else if (!(member->flags2 & NUR_SYMFLAG2_NOPERSPECTIVE)) {
            flags |= TZC_IO_CHANNEL_PERSPECTIVE;
        }
        if (member->flags & NUR_IOFLAG_CENTROID) flags |= TZC_IO_CHANNEL_CENTROID;
        if (member->flags & NUR_IOFLAG_SAMPLE) flags |= TZC_IO_CHANNEL_SAMPLE;
        if (info.flags & NUR_BUILTIN_INTEGER_OR_BOOL) flags |= TZC_IO_CHANNEL_INTEGER;
        if (hasHighHalf()) flags |= TZC_IO_CHANNEL_HAS_HIGH_HALF;
        return flags;
    }
};

// Where the first channel of one register lies; the others follow it.
struct Place {
    uint32_t reg;
    uint32_t channel;
    uint32_t highReg;
    uint32_t highChannel;
};

// The registers of an input follow each other; each of an output has a place of its own.
Place registerPlace(const Io& io, TZC_IO_USAGE usage, uint32_t offset) {
    const NUR_Symbol* holder = io.symbol;
    uint32_t step = offset * NUR_Symbol_GetDual16IoRegCount(io.shader, io.hw, io.symbol);
    const uint32_t firstReg = firstRegOf(io.symbol);
    if (!io.isInput && firstReg != NUR_NONE) {
        if (const NUR_Symbol* reg = NUR_Shader_FindVirRegSymbol(io.shader, firstReg + offset)) {
            holder = reg;
            step = 0;
        }
    }
    Place place = {holder->hwRegister + step, holder->hwChannel, holder->hwHighRegister + step,
                   holder->hwHighChannel};
    if (io.isInSpecialRegister(usage)) place.reg = place.highReg = TZC_HW_REG_SPECIAL;
    // The code keeps the depth of the sample in its last register, in dual-16 in the last two.
    if (usage == TZC_IO_USAGE_SAMPLEDEPTH) {
        place.highReg = io.shader->hwRegCount - 1;
        place.reg = place.highReg - (io.shader->dual16Mode ? 1 : 0);
    }
    return place;
}

// Which of a variable's components transform feedback captures.
uint32_t capturedComponents(const NUR_Symbol* varying) {
    if (!(varying->flags & NUR_SYMFLAG_VECTORIZED_OUT)) return (1u << NUR_CHANNEL_COUNT) - 1;
    // It lies in the packed one.
    uint32_t first, end;
    NUR_Symbol_GetComponentRange(varying, /*wholeRegister=*/true, &first, &end);
    return (1u << end) - (1u << first);
}

// Calls visit(components, buffer, position) for each variable that transform feedback captures in
// the register. Several may lie there side by side.
template <class Visit>
void forEachCapture(const NUR_Shader* shader, uint32_t reg, const Visit& visit) {
    const NUR_TransformFeedbackInfo& feedback = shader->transformFeedback;
    if (!feedback.varyings) return;
    const bool isInterleaved = feedback.bufferMode == 0;
    uint32_t buffer = 0, position = 0;
    for (uint32_t i = 0; i < feedback.varyings->count; ++i) {
        const NUR_Symbol* varying = symbolAt(shader, feedback.varyings->ids[i]);
        if (!varying) continue;
        const NUR_FeedbackRegInfo* info = NUR_Shader_GetTransformFeedbackVaryingRegInfo(shader, i);
        const uint32_t count = info ? info->itemCount : regCountOf(varying);
        const uint32_t first = firstRegOf(varying);
        // If they are not interleaved, each variable has a buffer for itself.
        if (reg >= first && reg - first < count) {
            const uint32_t offset = reg - first;
            visit(capturedComponents(varying), isInterleaved ? buffer : i,
                  isInterleaved ? position + offset : offset);
        }
        position += count;
        if (varying->flags2 & NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER) {
            ++buffer;
            position = 0;
        }
    }
}

// Says which of the slot's channels transform feedback captures, and where it puts them. If a vec2
// `a` and a vec2 `b` share the register, the slot has the place of `a`, and the channels z and w
// have that of `b`.
bool captureChannels(const NUR_Shader* shader, uint32_t reg, TZC_IO_REG_MAPPING* slot) {
    bool isCaptured = false;
    forEachCapture(shader, reg, [&](uint32_t components, uint32_t buffer, uint32_t position) {
        if (!isCaptured && shader->clientKind != NUR_CLIENT_D3D) {
            slot->soStreamBufferSlot = buffer;
            slot->soSeqInStreamBuffer = position;
        }
        const bool isApart = isCaptured;
        isCaptured = true;
        for (TZC_IO_CHANNEL_MAPPING& channel :
             std::span(slot->ioChannelMapping).subspan(slot->firstValidIoChannel)) {
            if (components & 1 && channel.flags & TZC_IO_CHANNEL_USED) {
                channel.flags |= TZC_IO_CHANNEL_STREAM_OUT;
                if (isApart) {
                    channel.flags |= TZC_IO_CHANNEL_STREAM_OUT_APART;
                    channel.soStreamBufferSlot = buffer;
                    channel.soSeqInStreamBuffer = position;
                }
            }
            components >>= 1;
        }
    });
    return isCaptured;
}

void mapRegister(const Io& io, uint32_t offset, TZC_IO_MAPPING_TABLE* table) {
    const uint32_t index = io.symbol->ioIndex + offset;
    const uint64_t bit = uint64_t{1} << index;
    const TZC_IO_USAGE usage = io.usage();
    const bool isTessLevel =
        usage == TZC_IO_USAGE_TESSFACTOR || usage == TZC_IO_USAGE_INSIDETESSFACTOR;
    TZC_IO_REG_MAPPING& slot = table->ioRegMappings[index];
    table->ioIndexMask |= bit;
    slot.ioIndex = index;
    slot.inMemory = io.isInMemory();
    table->ioMemAccessed |= slot.inMemory;

    TZC_IO_CHANNEL_MAPPING channel = slot.ioChannelMapping[0];
    channel.ioUsage = usage;
    channel.usageIndex = isTessLevel ? offset : 0;

    const Place place = slot.inMemory ? Place{} : registerPlace(io, usage, offset);
    const uint32_t firstReg = firstRegOf(io.symbol);
    const uint32_t components =
        std::min(NUR_Symbol_GetRegComponentCount(io.symbol), NUR_CHANNEL_COUNT - place.channel);
    slot.firstValidIoChannel = place.channel;
    const uint32_t named = io.channelsNamed();
    for (uint32_t i = 0; i < components; ++i) {
        channel.flags = io.channelFlags(io.memberAt(firstReg + offset, i));
        if (!nurEnableHas(named, i)) channel.flags |= TZC_IO_CHANNEL_IDLE;
        if (slot.inMemory) {
            // The tessellation levels lie side by side.
            channel.hwRegNo = io.symbol->ioMemOffset + offset * (isTessLevel ? 1 : 4) + i;
            channel.hwChannel = channel.hwRegNo & 3;
        } else {
            channel.hwRegNo = place.reg;
            channel.hwChannel = place.channel + i;
            channel.hwRegNoHigh = io.hasHighHalf() ? place.highReg : kUnassigned;
            channel.hwChannelHigh = io.hasHighHalf() ? (place.highChannel + i) & 3 : 0;
        }
        slot.ioChannelMapping[place.channel + i] = channel;
        slot.validChannelMask |= 1u << (place.channel + i);
    }
    if (!io.isInput && firstReg != NUR_NONE && captureChannels(io.shader, firstReg + offset, &slot))
        table->soIoIndexMask |= bit;

    TZC_IO_USAGE_MAPPING& record = table->usageMappings[usage];
    record.usageIndexMask = 1u << (channel.usageIndex & 31);  // of the last slot alone
    record.ioIndexMask |= bit;
    // The copy of w that goes to the next stage as a varying must not stand for the position.
    if (channel.usageIndex == 0 && !isNamed(io.symbol, NUR_NAME_GL_POSITION_W)) {
        record.mainIoIndex = index;
        record.mainChannelMask = slot.validChannelMask;
        record.mainFirstChannel = slot.firstValidIoChannel;
    }
}

}  // namespace

TZC_ERR tzcSEP_BuildIoMappingTable(NUR_Shader* shader, IoSide side, const TZC_HW_CONFIG* hw,
                                   IoSymbols symbols, TZC_IO_MAPPING_TABLE* table) {
    uint64_t count = 0;
    for (const NUR_Symbol* symbol : symbols) {
        if (!isLive(symbol)) continue;
        count =
            std::max(count, uint64_t{static_cast<uint32_t>(symbol->ioIndex)} + regCountOf(symbol));
    }
    if (count == 0) return TZC_OK;
    if (count > TZC_IO_INDEX_COUNT) return TZC_ERR_VERTEX_BUFFER_FULL;
    table->ioRegMappings = hepAllocate<TZC_IO_REG_MAPPING>(count);
    if (!table->ioRegMappings) return TZC_ERR_OUT_OF_MEMORY;
    table->countOfIoRegMapping = static_cast<uint32_t>(count);
    for (uint32_t i = 0; i < count; ++i) tzcSEP_InitializeIoRegMapping(&table->ioRegMappings[i]);

    for (const NUR_Symbol* symbol : symbols) {
        if (!isLive(symbol)) continue;
        const Io io = {shader, hw, symbol, side == IoSide::kInputs};
        for (uint32_t i = 0, regs = regCountOf(symbol); i < regs; ++i) mapRegister(io, i, table);
    }
    return TZC_OK;
}
