// Packed members lie in another variable now. Code names that variable, but the profile still asks
// some members where they lie: what feedback captures, and what is interpolated in its own way. So
// these get its registers, and say in which channel they begin.
#include "opt/vectorize/io_places.h"

#include "nur/symbol/reg_symbol.h"
#include "opt/common/variables.h"
#include "tzc/nur/create.h"
#include "tzc/nur/setters.h"

namespace tzc {
namespace {

// `part` is the member, or lies in it, and moves as it does: if the array a had registers 4 to 6,
// and now begins at register 10, its register 5 becomes 11.
void locate(NUR_Symbol* part, const NUR_Symbol* member, const TZC_VEC_IO_PACKED& place,
            uint32_t channel) {
    const uint32_t regCount = regCountOfVariable(part);
    part->firstVirReg += place.variable->firstVirReg + place.regOffset - member->firstVirReg;
    part->endVirReg = part->firstVirReg + regCount;
    nurSymbolSetComponent(part, channel);
}

// Feedback may name a single register of an array, which then gets a variable of its own in the
// same place.
TZC_ERR replaceRegister(const NUR_Symbol* reg, uint32_t* capturedId) {
    NUR_Shader* shader = shaderOf(reg);
    TZC_TRY(NUR_Shader_DuplicateVariable(shader, variableOf(reg), capturedId));
    NUR_Symbol* captured = symbolAt(shader, *capturedId);
    captured->typeId = reg->typeId;
    captured->firstVirReg = reg->regNumber;
    captured->endVirReg = reg->regNumber + 1;
    captured->flags2 &= ~NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER;
    captured->flags2 |= reg->flags2 & NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER;
    return TZC_OK;
}

// What feedback captures moves with the member that it lies in:
//
//     captured                         lies in                 from
//     a register of an array           the array               its first channel
//     b, which an earlier run packed   a+b, a member by now    the channel that it has there
//     a member                         itself                  its first channel
TZC_ERR locateCaptured(NUR_Shader* shader, const Packing& packing, uint32_t& id) {
    const NUR_Symbol* captured = symbolAt(shader, id);
    const NUR_Symbol* member = captured;
    uint32_t channelInMember = 0;
    const bool isRegister = captured->kind == NUR_SYM_VIRREG;
    const bool wasPackedBefore =
        captured->flags & NUR_SYMFLAG_VECTORIZED_OUT && !packing.find(captured);
    if (isRegister) {
        member = variableOf(captured);
    } else if (wasPackedBefore) {
        member = variableOf(NUR_Shader_FindVirRegSymbol(shader, captured->firstVirReg));
        channelInMember = captured->component;
    }
    const TZC_VEC_IO_PACKED* place = packing.find(member);
    if (!place) return TZC_OK;
    if (isRegister) TZC_TRY(replaceRegister(captured, &id));
    locate(symbolAt(shader, id), member, *place, place->channel + channelInMember);
    return TZC_OK;
}

}  // namespace

TZC_ERR locateAllCaptured(NUR_Shader* shader, const Packing& packing) {
    NUR_IdList* varyings = shader->transformFeedback.varyings;
    if (!varyings || packing.empty()) return TZC_OK;
    for (uint32_t& id : std::span(varyings->ids, varyings->count))
        TZC_TRY(locateCaptured(shader, packing, id));
    return TZC_OK;
}

void locateMixed(const TZC_VEC_IO_GROUP& group, const Packing& packing) {
    if (!group.mixesKinds || group.isOutputSide) return;
    for (NUR_Symbol* member : membersOf(group)) {
        if (const TZC_VEC_IO_PACKED* place = packing.find(member))
            locate(member, member, *place, place->channel);
    }
}

}  // namespace tzc
