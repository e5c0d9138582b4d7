// Where the chip cannot gather, the four texels are read one by one, each at its middle, where no
// filter mixes it with another.
#include "hwpass/middle/gather.h"

#include "hwpass/edit.h"
#include "hwpass/immediates.h"
#include "hwpass/walks.h"
#include "nur/emitter.h"
#include "tzc/nur/api.h"

namespace tzc {
namespace {

// In the unit of the texture's coordinates: the middle of the texel to the left and above, and the
// steps from there to its neighbours.
struct Footprint {
    Value first, right, down;
};

class GatherRewrite {
  public:
    explicit GatherRewrite(NUR_Inst* inst)
        : inst_(inst), type_(typeInfo(inst->src[0])), code_(Emitter::before(inst)) {}

    TZC_ERR run() {
        // In the order of the result's channels
        constexpr bool kIsRight[] = {false, true, true, false},
                       kIsDown[] = {true, true, false, false};
        const Value at = code_.mov(inst_->src[1]->typeId, inst_->src[1]);
        const Footprint footprint =
            type_.flags & NUR_BUILTIN_SAMPLER_CUBE ? onCube(at) : onPlane(at);
        const uint32_t scalar = typeInfo(inst_->dest).componentTypeId;
        const Value texels = code_.newRegister(vectorType(scalar, NUR_CHANNEL_COUNT));
        for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
            const Value place = code_.mov(at.typeId(), at);
            const Value moved =
                leading(place, builtinType(footprint.first.typeId()).componentCount);
            code_.into(moved).mov(footprint.first);
            if (kIsRight[i]) code_.into(moved).add(moved, footprint.right);
            if (kIsDown[i]) code_.into(moved).add(moved, footprint.down);
            code_.into(scalarOf(texels, i)).mov(read(place, texels.typeId()));
        }
        code_.into(inst_->dest).mov(texels);
        TZC_TRY(code_.finish());
        return NUR_Function_DeleteInstruction(functionOf(inst_), inst_);
    }

  private:
    // The texture's size in the unit of its coordinates: those of a rectangle count texels.
    Value sizeOf(uint32_t count) {
        if (type_.typeId >= NUR_TYPE_SAMPLER_2D_RECT &&
            type_.typeId <= NUR_TYPE_SAMPLER_2D_RECT_SHADOW)
            return 1.0f;
        const Value size = code_.op(NUR_OP_GET_SAMPLER_LBS, NUR_TYPE_INT_X4, {inst_->src[0], 0u});
        return code_.op(NUR_OP_CONVERT, vectorType(NUR_TYPE_FLOAT, count), {leading(size, count)});
    }

    // The last middle of a texel to the left of a place and above it. Here a texel is 1 long, and
    // the middles lie at 0.5, 1.5 and so on: for (3.2, 7.9) this is (2.5, 7.5).
    Value middleBefore(const Value& place) {
        constexpr uint32_t kType = NUR_TYPE_FLOAT_X2;
        const Value texel = code_.op(NUR_OP_FLOOR, kType, {code_.add(kType, place, -0.5f)});
        return code_.add(kType, texel, 0.5f);
    }

    Footprint onPlane(const Value& at) {
        constexpr uint32_t kType = NUR_TYPE_FLOAT_X2;
        const Value step = code_.op(NUR_OP_DIV, kType, {1.0f, sizeOf(2)});
        const Value inTexels = code_.op(NUR_OP_DIV, kType, {leading(at, 2), step});
        return {code_.mul(kType, middleBefore(inTexels), step), only(step, NUR_CHANNEL_X, kType),
                only(step, NUR_CHANNEL_Y, kType)};
    }

    // The vector with its other channels 0.
    Value only(const Value& vector, uint32_t channel, uint32_t typeId) {
        const Value result = code_.mov(typeId, 0.0f);
        code_.into(scalarOf(result, channel)).mov(scalarOf(vector, channel));
        return result;
    }

    // A face of the cube that reaches from -1 to 1 on each axis, and the directions of its rows (s)
    // and columns (t).
    //
    //     face    middle       s            t
    //     +x       1  0  0     0  0 -1      0 -1  0
    //     -x      -1  0  0     0  0  1      0 -1  0
    //     +y       0  1  0     1  0  0      0  0  1
    //     -y       0 -1  0     1  0  0      0  0 -1
    //     +z       0  0  1     1  0  0      0 -1  0
    //     -z       0  0 -1    -1  0  0      0 -1  0
    struct Face {
        Value middle, s, t;
    };

    // The face that the direction leads to, which lies across its longest component.
    Face faceTowards(const Value& direction) {
        constexpr uint32_t kScalar = NUR_TYPE_FLOAT, kVector = NUR_TYPE_FLOAT_X3;
        const Value length = code_.op(NUR_OP_ABS, kVector, {direction});
        const Value side = code_.op(NUR_OP_SIGN, kVector, {direction});
        const Value x = scalarOf(length, 0), y = scalarOf(length, 1), z = scalarOf(length, 2);
        const auto zeroIfAtLeast = [&](const Value& a, const Value& b, const Value& otherwise) {
            return code_.op(NUR_OP_CSELECT, kScalar, {code_.sub(kScalar, a, b), 0.0f, otherwise},
                            NUR_COND_GE);
        };
        // One of isX, isY and isZ is 1, and the others are 0.
        const Value isNotZ = zeroIfAtLeast(z, code_.op(NUR_OP_MAX, kScalar, {x, y}), 1.0f);
        const Value isX = zeroIfAtLeast(y, x, isNotZ);
        const Value isY = code_.sub(kScalar, isNotZ, isX);
        const Value isZ = code_.sub(kScalar, 1.0f, isNotZ);

        const Value middle = code_.newRegister(kVector), s = code_.mov(kVector, 0.0f),
                    t = code_.mov(kVector, 0.0f);
        code_.into(scalarOf(middle, 0)).mul(isX, scalarOf(side, 0));
        code_.into(scalarOf(middle, 1)).mul(isY, scalarOf(side, 1));
        code_.into(scalarOf(middle, 2)).mul(isZ, scalarOf(side, 2));
        code_.into(scalarOf(s, 0)).add(scalarOf(middle, 2), isY);
        code_.into(scalarOf(s, 2)).mov(scalarOf(middle, 0).negated());
        code_.into(scalarOf(t, 1)).sub(isY, 1.0f);
        code_.into(scalarOf(t, 2)).mov(scalarOf(middle, 1));
        return {middle, s, t};
    }

    // The coordinates of a cube are a direction. A step over the edge of the face that it leads to
    // leads on to the next one.
    Footprint onCube(const Value& at) {
        constexpr uint32_t kScalar = NUR_TYPE_FLOAT, kVector = NUR_TYPE_FLOAT_X3;
        const Value direction = leading(at, 3);
        const Face face = faceTowards(direction);
        // Where it meets the face, from -1 to 1 along s and t: how far it goes along these for each
        // step towards the face.
        const Value forward = code_.op(NUR_OP_DOT, kScalar, {direction, face.middle});
        const Value along = code_.newRegister(NUR_TYPE_FLOAT_X2);
        code_.into(scalarOf(along, 0)).op(NUR_OP_DOT, {direction, face.s});
        code_.into(scalarOf(along, 1)).op(NUR_OP_DOT, {direction, face.t});
        const Value half = code_.mul(kScalar, sizeOf(1), 0.5f);
        const Value step = code_.op(NUR_OP_DIV, kScalar, {1.0f, half});
        const Value onFace = code_.op(NUR_OP_DIV, NUR_TYPE_FLOAT_X2, {along, forward});

        const Value inTexels = code_.mad(NUR_TYPE_FLOAT_X2, onFace, half, half);
        const Value first = code_.mad(NUR_TYPE_FLOAT_X2, middleBefore(inTexels), step, -1.0f);
        const Value inRow = code_.mad(kVector, face.s, scalarOf(first, 0), face.middle);
        return {code_.mad(kVector, face.t, scalarOf(first, 1), inRow),
                code_.mul(kVector, face.s, step), code_.mul(kVector, face.t, step)};
    }

    // One texel of the base level: the channel that is gathered, or whether it passes.
    Value read(const Value& place, uint32_t typeId) {
        const Value texel = code_.op(inst_->opcode, typeId, {inst_->src[0], place});
        NUR_Inst* load = code_.last();
        if (!load) return texel;
        NUR_Operand* const* slots = inst_->src[2]->texld;
        const auto give = [&](auto setter, const Value& value) {
            NUR_Operand* operand;
            if (!code_.check(NUR_Function_NewOperand(functionOf(inst_), &operand))) return;
            value.storeIn(operand);
            setter(load->src[2], operand);
        };
        give(NUR_Operand_SetTexldLod, 0.0f);
        if (slots[NUR_TEXLD_GATHER_REFZ])
            give(NUR_Operand_SetTexldGatherRefZ, slots[NUR_TEXLD_GATHER_REFZ]);
        code_.check(NUR_Inst_UpdateResOpType(load));
        if (inst_->opcode == NUR_OP_TEXLDPCF) return scalarOf(texel);
        const NUR_Operand* component = slots[NUR_TEXLD_GATHER_COMP];
        const auto number = knownWord(functionOf(inst_)->shader, component,
                                      nurSwizzleChannel(component->swizzle, NUR_CHANNEL_X));
        if (!code_.check(number ? TZC_OK : TZC_ERR_INVALID_DATA)) return texel;
        return scalarOf(texel, *number & 3);
    }

    NUR_Inst* inst_;
    const NUR_BuiltinTypeInfo& type_;
    Emitter code_;
};

}  // namespace

bool gathers(const NUR_Inst* inst) {
    return nurOpcodeIsTextureSample(inst->opcode) && isOfKind(sourceAt(inst, 2), NUR_OPND_TEXLD) &&
           inst->src[2]->texld[NUR_TEXLD_GATHER_COMP];
}

TZC_ERR gatherOneByOne(NUR_Inst* inst) {
    return GatherRewrite(inst).run();
}

}  // namespace tzc
