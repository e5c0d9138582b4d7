// Stores, atomics, images and textures. The destination of a store only says which components are
// stored, and how they are rounded (kTypeKeepsRounding). The analyses take it for written, so it is
// a new register that nobody reads.
//
// docs/lowering.md explains the words of the tables. Where several ztSL opcodes have become one of
// NUR, withVariant() says which is meant; a row without it takes the plain one alone, even with
// kAnyOpcode. A sampler or a modifier means nothing without the access behind it: kRefusal, the
// last of such a table, ends the link.
#include "legacy/convert/convert.h"
#include "legacy/convert/patterns/lists.h"
#include "lower/high/cl_intrinsics.h"
#include "nur/code/opcode_classes.h"

namespace tzc::convert {

using namespace notation;

namespace {

// ---- stores

// An int constant that goes to a long stays one, so that the upper word repeats its sign. What goes
// to a half keeps its type too: the machine code takes that of the destination.
void _tzcConv_TakeDestType(PatternContext*, NUR_Inst* inst, NUR_Operand* operand) {
    const NUR_Operand* dest = inst->dest;
    if (componentOf(dest) == NUR_TYPE_HALF || (isImmediate(operand) && isInt64(dest))) return;
    operand->typeId = isImmediate(operand) ? componentOf(dest) : dest->typeId;
}

void _tzcConv_FillStoreSwizzle(PatternContext*, NUR_Inst* inst, NUR_Operand* value) {
    if (value->kind == NUR_OPND_SYMBOL)
        value->swizzle = NUR_Swizzle_FillDisabledFromPrevious(inst->dest->swizzle, value->swizzle);
}

constexpr auto fitStoredValue = inTurn<_tzcConv_FillStoreSwizzle, _tzcConv_TakeDestType>;
constexpr auto _tzcConv_SetSource1Zero = setInt<0>;
constexpr auto _tzcConv_SetDestEnableXYZW = setEnable<NUR_ENABLE_XYZW>;

// The z of IMG_WRITE_3D is the number of a slice, that of IMG_STORE_3D the slice's address.
bool _tzcConv_UseImageWrite(PatternContext* context, NUR_Inst*) {
    return isOpenClKernel(context->shader) && writesSlicesByNumber(conversionOf(context).shader);
}

// ---- a sum that is an address or a coordinate

// A product and its sum are better off as one instruction.
bool _tzcConv_AddIndependentOfMul(PatternContext*, NUR_Inst* add) {
    NUR_Inst* mul = add->prev;
    return !mul || mul->opcode != NUR_OP_MUL ||
           std::ranges::none_of(sourcesOf(add), [&](NUR_Operand* source) {
               return NUR_Operand_Overlaps(mul, mul->dest, add, source);
           });
}

bool isPlainSum(PatternContext* context, NUR_Inst* add) {
    return destIs<isInt32, isUnmodified>(context, add) && allSourcesAre<isInt32>(context, add) &&
           allSourcesAre<isUnmodified>(context, add) && !isImmediate(add->src[0]) &&
           sparesFirstSources(context, add);
}

uint32_t addressChannel(const NUR_Inst* store) {
    return nurSwizzleChannel(store->src[0]->swizzle, NUR_CHANNEL_X);
}
bool storesAtSum(PatternContext* context, NUR_Inst* store) {
    return readsPrevious(context, store) && isUnmodified(store->src[0]) &&
           nurEnableHas(store->prev->dest->swizzle, addressChannel(store));
}
void pickAddend(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    const uint32_t channel = addressChannel(context->matched->next);
    operand->swizzle = NUR_Swizzle_Broadcast(operand->swizzle, channel);
    operand->typeId = componentOf(operand);
}

// The offset has a field for x and for y, and the older generator has none.
bool _tzcConv_OffsetFits5Bit(PatternContext* context, NUR_Inst* add) {
    const NUR_Operand* offset = add->src[1];
    return hasFullLinker(context, add) && add->dest->swizzle == NUR_ENABLE_XY &&
           (isImmediate(offset) || typeInfo(offset).componentCount == 2) &&
           NUR_Operand_Fits5BitOffset(context->shader, offset);
}
// The image must also be a plain one, whose coordinate no later lowering takes apart.
bool _tzcConv_AddressCoversSwizzle(PatternContext* context, NUR_Inst* load) {
    const uint32_t flags = typeInfo(imageTypeOf(context->shader, load->src[0])).flags;
    return !isDefined(load->src[2]) &&
           !(channelsSelected(load->src[1]) & ~load->prev->dest->swizzle) &&
           (flags & NUR_BUILTIN_ANY_IMAGE) == NUR_BUILTIN_IMAGE_2D;
}
// An offset of 0 is not packed: it stays a plain 0.
void _tzcConv_PackOffset(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    if (!NUR_Operand_Pack5BitOffset(context->shader, /*ignored=*/nullptr, operand,
                                    /*alreadyPacked=*/false))
        becomeNumber(operand, NUR_TYPE_INT, 0);
}

// ---- images and textures

void _tzcConv_SetImageDataType(PatternContext* context, NUR_Inst*, NUR_Operand* operand) {
    typeImageAsWords(context->shader, operand);
}

bool precedesImageAccess(PatternContext*, NUR_Inst* inst) {
    const NUR_Inst* next = inst->next;
    return next && (next->opcode == NUR_OP_STARR || next->opcode == NUR_OP_IMG_ADDR ||
                    next->opcode == NUR_OP_IMG_ADDR_3D);
}

bool isTextureLoad(PatternContext*, NUR_Inst* inst) {
    return nurOpcodeIsTextureSample(inst->opcode);
}

// The modifier instruction is about to go, and gives its operands away, to source 2 of the load.
// One would expect these actions there. But that slot names no operand of the pattern, and the
// action of such a slot runs twice. So they stand at the destination.
NUR_Operand* takeSource(PatternContext* context, uint32_t index) {
    NUR_Operand*& source = context->matched->src[index];
    return isDefined(source) ? std::exchange(source, nullptr) : nullptr;
}
template <void (*set)(NUR_Operand*, NUR_Operand*)>
void moveOne(PatternContext* context, NUR_Inst* load, NUR_Operand*) {
    NUR_Operand* value = takeSource(context, 1);
    if (check(context, value ? TZC_OK : TZC_ERR_FAILURE)) set(load->src[2], value);
}
template <void (*set)(NUR_Operand*, NUR_Operand*, NUR_Operand*)>
void moveBoth(PatternContext* context, NUR_Inst* load, NUR_Operand*) {
    set(load->src[2], takeSource(context, 0), takeSource(context, 1));
}
constexpr auto _tzcConv_MoveBiasToTexld = moveOne<NUR_Operand_SetTexldBias>;
constexpr auto _tzcConv_MoveLodToTexld = moveOne<NUR_Operand_SetTexldLod>;
constexpr auto _tzcConv_MoveFetchMSToTexld = moveOne<NUR_Operand_SetTexldFetchMS>;
constexpr auto _tzcConv_MoveGradientToTexld = moveBoth<NUR_Operand_SetTexldGradient>;
constexpr auto _tzcConv_MoveGatherToTexld = moveBoth<NUR_Operand_SetTexldGather>;

bool isAtomicOperation(PatternContext*, NUR_Inst* inst) {
    return isAtomic(inst->opcode);
}

// clang-format off
// A store at a sum takes both parts as base and offset. The sum stays for its other readers.
#define STORE_AT_SUM(variant, opcode)                                                             \
    {{match(NUR_OP_ADD, o1, o2, o3).when(isPlainSum, _tzcConv_AddIndependentOfMul),               \
      match(withVariant(NUR_OP_STARR, variant), o4, o5, o6).when(storesAtSum)},                   \
     {emit(NUR_OP_ADD, o1, o2, o3),                                                               \
      emit(opcode, t1, o2(pickAddend), o3(pickAddend), o6(fitStoredValue))                        \
          .typed(kTypeKeepsRounding)}}
constexpr TZC_PATTERN kAddress[] = {
    STORE_AT_SUM(kStoresSource, NUR_OP_STORE),
    STORE_AT_SUM(kStoresLocally, NUR_OP_STORE_L),
};
#undef STORE_AT_SUM

// A read of an image takes a small offset beside its coordinate. Here too the sum stays.
constexpr TZC_PATTERN kCoordinate[] = {
    {{match(NUR_OP_ADD, o1, o2, o3).when(isPlainSum, _tzcConv_OffsetFits5Bit),
      match(kAnyOpcode, o4, o5, o1, o6, o7).when(_tzcConv_AddressCoversSwizzle)},
     {emit(NUR_OP_ADD, o1, o2, o3),
      emit(kSecondOpcode, o4, o5(_tzcConv_SetImageDataType), o2, o3(_tzcConv_PackOffset), o7)}},
};

// STARR stands for every store:
//
//     variant                            at                     writes
//     kStoresTarget                      o2 + o3, or o2         o1
//     kStoresSource, kStoresLocally      o2                     o3
//     kWritesImage, kWritesImage3D       o3 in the image o2     o1
//
// The new destination, t1, has the channels that are stored, and keeps their rounding.
#define STORE_SOURCE(variant, opcode)                                                             \
    {{match(withVariant(NUR_OP_STARR, variant), o1, o2, o3)},                                     \
     {emit(opcode, t1, o2, _(_tzcConv_SetSource1Zero), o3(fitStoredValue))                        \
          .typed(kTypeKeepsRounding)}}
#define STORE_TEXEL(variant, opcode, ...)                                                         \
    {{match(withVariant(NUR_OP_STARR, variant), o1, o2, o3) __VA_ARGS__},                         \
     {emit(opcode, t1(_tzcConv_SetDestEnableXYZW), o2, o3, o1).typed(kTypeKeepsRounding)}}
constexpr TZC_PATTERN kStore[] = {
    {{match(withVariant(NUR_OP_STARR, kStoresTarget), o1, o2, o3).when(sourceIs<1, isDefined>)},
     {emit(NUR_OP_STORE, t1, o2, o3, o1(_tzcConv_FillStoreSwizzle)).typed(kTypeKeepsRounding)}},
    {{match(withVariant(NUR_OP_STARR, kStoresTarget), o1, o2)},
     {emit(NUR_OP_STORE, t1, o2, _(_tzcConv_SetSource1Zero), o1(_tzcConv_FillStoreSwizzle)).typed(kTypeKeepsRounding)}},
    STORE_SOURCE(kStoresSource, NUR_OP_STORE),
    STORE_SOURCE(kStoresLocally, NUR_OP_STORE_L),
    STORE_TEXEL(kWritesImage, NUR_OP_IMG_WRITE, .when(_tzcConv_UseImageWrite)),
    STORE_TEXEL(kWritesImage, NUR_OP_IMG_STORE, ),
    STORE_TEXEL(kWritesImage3D, NUR_OP_IMG_WRITE_3D, .when(_tzcConv_UseImageWrite)),
    STORE_TEXEL(kWritesImage3D, NUR_OP_IMG_STORE_3D, ),
};
#undef STORE_TEXEL
#undef STORE_SOURCE

// Nothing is loaded: the two sources are the address.
constexpr TZC_PATTERN kLoad[] = {
    {{match(NUR_OP_LOAD, o1, o2, o3),
      match(kAnyOpcode, o4, o5, o6).when(isAtomicOperation, readsPrevious)},
     {emit(kSecondOpcode, o4, o2, o3, o6)}},
};

// An atomic at an address gets the offset 0.
constexpr TZC_PATTERN kAtomic[] = {
    {{match(kAnyOpcode, o1, o2, o3)},
     {emit(kSameOpcode, o1, o2, _(_tzcConv_SetSource1Zero), o3)}},
};

// The sampler for the image access behind it. A write or an address needs none.
constexpr TZC_PATTERN kImageSampler[] = {
    {{match(NUR_OP_IMG_SAMPLER, o1, o2, o3),
      match(NUR_OP_IMG_LOAD, o4, o5, o6)},
     {emit(NUR_OP_IMG_READ, o4, o5, o6, o3)}},
    {{match(NUR_OP_IMG_SAMPLER, o1, o2, o3),
      match(NUR_OP_IMG_LOAD_3D, o4, o5, o6)},
     {emit(NUR_OP_IMG_READ_3D, o4, o5, o6, o3)}},
    {{match(NUR_OP_IMG_SAMPLER, o1, o2, o3).when(precedesImageAccess)}, {}},
    kRefusal,
};

// What a texture is read with, such as a level, stands in front of the read, and goes into it.
#define MODIFIED(opcode, variant, action)                                                         \
    {{match(withVariant(opcode, variant), o1, o2, o3),                                            \
      match(kAnyOpcode, o4, o5, o6).when(isTextureLoad)},                                         \
     {emit(kSecondOpcode, o4(action), o5, o6)}}
constexpr TZC_PATTERN kTexld[] = {
    {{match(NUR_OP_TEXLD, o1, o2, o3)}, {}, TZC_PATTERN_KEEP},
    MODIFIED(NUR_OP_TEXLD, kBias, _tzcConv_MoveBiasToTexld),
    MODIFIED(NUR_OP_TEXLD, kGradient, _tzcConv_MoveGradientToTexld),
    MODIFIED(NUR_OP_TEXLD, kLod, _tzcConv_MoveLodToTexld),
    MODIFIED(NUR_OP_TEXLD, kGather, _tzcConv_MoveGatherToTexld),
    MODIFIED(NUR_OP_TEXLD, kFetchMS, _tzcConv_MoveFetchMSToTexld),
    {{match(withVariant(NUR_OP_TEXLD, kWholeCoordinates), o1, o2, o3),
      match(NUR_OP_TEXLD, o4, o5, o6)},
     {emit(NUR_OP_TEXLD_U_PLAIN, o4, o5, o6, o2)}},
    {{match(withVariant(NUR_OP_TEXLD, kWholeCoordinatesLod), o1, o2, o3),
      match(NUR_OP_TEXLD, o4, o5, o6)},
     {emit(NUR_OP_TEXLD_U_LOD, o4, o5, o6, o2, o3)}},
    kRefusal,
};

// A modifier is a TEXLD_U only in front of one, so there is no half of a group to refuse.
constexpr TZC_PATTERN kTexldU[] = {
    MODIFIED(NUR_OP_TEXLD_U, kLod, _tzcConv_MoveLodToTexld),
    MODIFIED(NUR_OP_TEXLD_U, kBias, _tzcConv_MoveBiasToTexld),
};
#undef MODIFIED

// The descriptor of the image is read as plain words.
constexpr TZC_PATTERN kVisionLoad[] = {
    {{match(kAnyOpcode, o1, o2, o3, o4, o5)},
     {emit(kSameOpcode, o1, o2(_tzcConv_SetImageDataType), o3, o4, o5)}},
};

constexpr TZC_PATTERN kVisionStore[] = {
    {{match(kAnyOpcode, _, o1, o2, o3, o4)},
     {emit(kSameOpcode, t1(inTurn<setType<NUR_TYPE_UINT_X4>, _tzcConv_SetDestEnableXYZW>),
           o1(_tzcConv_SetImageDataType), o2, o3, o4)},
     TZC_PATTERN_UNTYPED_TEMPS},
};
// clang-format on

// Most instructions are sums, and few of them come before a memory access.
PatternList sumPatterns(const NUR_Inst* next) {
    if (!next) return {};
    if (next->opcode == NUR_OP_STARR) return kAddress;
    if (next->opcode == NUR_OP_IMG_LOAD || next->opcode == NUR_OP_VX_IMG_LOAD) return kCoordinate;
    return {};
}

}  // namespace

PatternList memoryPatterns(const NUR_Inst* inst) {
    switch (inst->opcode) {
        case NUR_OP_ADD:
            return sumPatterns(inst->next);
        case NUR_OP_STARR:
            return kStore;
        case NUR_OP_LOAD:
            return kLoad;
        case NUR_OP_IMG_SAMPLER:
            return kImageSampler;
        case NUR_OP_TEXLD:
            return kTexld;
        case NUR_OP_TEXLD_U:
            return kTexldU;
        case NUR_OP_VX_IMG_LOAD:
        case NUR_OP_VX_IMG_LOAD_3D:
            return kVisionLoad;
        case NUR_OP_VX_IMG_STORE:
        case NUR_OP_VX_IMG_STORE_3D:
            return kVisionStore;
        default:
            return isAtomic(inst->opcode) ? kAtomic : PatternList();
    }
}

}  // namespace tzc::convert
