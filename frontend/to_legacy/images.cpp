// Instructions on textures and images. A coordinate is put together as the chip takes it: the
// direction, of a line with y = 0, then the layer, then what a depth is compared with. No
// instruction takes an offset in texels, so it goes into the coordinate.
#include <algorithm>

#include "to_legacy/emitter.h"

namespace frontend::legacy {
namespace {

// The legacy generator has no pattern for TEXLD_U.
bool hasIntegerCoordinates() {
    const ztHW_CAPS* caps = ztGetHWCaps();
    // Without both, sampleOnce reads a plain fetch with float coordinates at the middle of the
    // texel.
    return ztHW_HasFeature(caps, TZC_HW_TEXLD_U) &&
           ztUseFullNewLinker(ztHW_HasFeature(caps, TZC_HW_FULL_LINKER));
}

// Each code generator has its own instruction for it, and no legacy library function stands in.
bool queriesLod() {
    // Where the query is missing, levelOf falls back to the base unless a level is given, and
    // OpImageQueryLod is refused.
    const ztHW_CAPS* caps = ztGetHWCaps();
    const bool isNew = ztUseFullNewLinker(ztHW_HasFeature(caps, TZC_HW_FULL_LINKER));
    return ztHW_HasFeature(caps, isNew ? TZC_HW_LODQ : TZC_HW_LODQ_FLUSH);
}

bool gathers(spv::Op op) {
    return op == spv::OpImageGather || op == spv::OpImageDrefGather;
}

bool projects(spv::Op op) {
    return op >= spv::OpImageSampleProjImplicitLod && op <= spv::OpImageSampleProjDrefExplicitLod;
}

bool compares(spv::Op op) {
    return op == spv::OpImageSampleDrefImplicitLod || op == spv::OpImageSampleDrefExplicitLod ||
           op == spv::OpImageSampleProjDrefImplicitLod ||
           op == spv::OpImageSampleProjDrefExplicitLod || op == spv::OpImageDrefGather;
}

}  // namespace

// What an instruction gives beside its coordinate. An operand that is missing is empty and tests
// as false, so a level of constant 0 is not the same as no level.
struct Emitter::ImageOperands {
    Operand bias, lod, dx, dy, offset, sample;
    Value offsets;
};

Emitter::ImageOperands Emitter::imageOperands(const Instruction& in, size_t first) {
    ImageOperands operands;
    const uint32_t mask = first < in.operands.size() ? in[first++] : 0;
    if (mask & (spv::ImageOperandsMinLodMask | spv::ImageOperandsOffsetsMask))
        spirv::notTranslated("an operand of " + in.name());
    // The operands follow the mask in the order of its bits, and a call moves first on, so the
    // calls below must keep that order; a gradient has one bit but two operands and is taken
    // twice. Value(1) with parentheses is a list of one empty operand, so that [0] is there to
    // read.
    const auto take = [&](uint32_t bit) { return mask & bit ? value(in[first++]) : Value(1); };
    operands.bias = take(spv::ImageOperandsBiasMask)[0];
    operands.lod = take(spv::ImageOperandsLodMask)[0];
    operands.dx = take(spv::ImageOperandsGradMask)[0];
    operands.dy = take(spv::ImageOperandsGradMask)[0];
    operands.offset = take(spv::ImageOperandsConstOffsetMask | spv::ImageOperandsOffsetMask)[0];
    operands.offsets = take(spv::ImageOperandsConstOffsetsMask);
    operands.sample = take(spv::ImageOperandsSampleMask)[0];
    // A line is read as an image with y = 0, so its steps get a y of 0 too.
    for (Operand* gradient : {&operands.dx, &operands.dy})
        if (*gradient && gradient->count == 1) *gradient = code_.join({*gradient, 0.0f});
    return operands;
}

// Without a level, that of the base.
Operand Emitter::sizeOf(Id resource, const Operand& level) {
    const Type& image = imageOf(module_.typeOf(resource));
    // A cube is addressed by three numbers, but a face has just a width and a height.
    const uint32_t count = image.image.dim == spv::DimCube ? 2 : directionOf(image);
    if (!isLibrary_) return textureSize(resource, level, count + image.image.isArrayed);
    const Operand base = code_.temp(ztSL_INT, 3);
    code_.add({ztSL_GET_SAMPLER_LBS, base, operand(resource)});
    Operand size = base.components(0, count);
    // Halved for each level but at least 1: at level 3 a width of 256 is 32 and one of 4 is 1. The
    // number of layers does not shrink with the level and is not shifted.
    if (level) size = code_.op(ztSL_MAX, code_.op(ztSL_RSHIFT, size, level.as(ztSL_INT)), 1);
    return image.image.isArrayed ? code_.join({size, base[2]}) : size;
}

// The number of the level that a sample is read from; nothing when that is the base.
Operand Emitter::levelOf(const Instruction& in, const ImageOperands& operands,
                         const Operand& direction) {
    if (operands.lod) return code_.convert(operands.lod, ztSL_INT);
    // A gather reads the base, and outside a fragment there are no derivatives to choose a level
    // by.
    if (gathers(in.opcode) || module_.model != spv::ExecutionModelFragment || !queriesLod())
        return {};
    Operand dx = operands.dx, dy = operands.dy;
    if (operands.bias) {  // as if the steps were so much longer
        // The level goes with the logarithm to base 2 of the step, so a bias of 1 doubles the
        // step.
        const Operand factor = code_.op(ztSL_EXP, operands.bias);
        dx = code_.op(ztSL_MUL, code_.op(ztSL_DSX, direction), factor);
        dy = code_.op(ztSL_MUL, code_.op(ztSL_DSY, direction), factor);
    }
    const Operand levels = code_.temp(ztSL_FLOAT, 2);
    const Code query = {ztSL_TEXLODQ, levels, operand(in[0]), direction};
    dx ? code_.group({{ztSL_TEXGRAD, {}, dx, dy}, query}) : code_.add(query);
    // The level lies in the register as an integer, so its bits are read as they are and not
    // converted.
    return levels[0].as(ztSL_INT);
}

Operand Emitter::sampleOnce(const Instruction& in, const ImageOperands& operands) {
    const spv::Op op = in.opcode;
    const Type& image = imageOf(module_.typeOf(in[0]));
    const bool fetches = op == spv::OpImageFetch;
    const uint32_t count = directionOf(image);
    const Operand sampler = operand(in[0]);
    const Operand given = operand(in[1]).as(fetches ? ztSL_INT : ztSL_FLOAT);
    const Operand result = code_.tempsLike(shapesOf(resultType(in))).at(0);
    // A coordinate keeps its precision, whatever the texels have.
    const Builder::Precision own(code_, given.precision ? given.precision : ztPRECISION_HIGH + 0u);

    Operand direction = given.components(0, count);
    Operand reference = compares(op) ? operand(in[2]) : Operand();
    if (projects(op)) {
        direction = code_.op(ztSL_DIV, direction, given[count]);
        if (reference) reference = code_.op(ztSL_DIV, reference, given[count]);
    }
    // An empty offset skips this. A fetch counts in texels and takes the step as it is, a
    // rectangle texture as a float. Otherwise the step is divided by the size of the level read: 3
    // texels are 0.046875 of a width of 64, but 0.1875 at level 2, where the width is 16.
    if (Operand step = operands.offset.as(ztSL_INT)) {
        if (!fetches) step = code_.convert(step, ztSL_FLOAT);
        if (!fetches && image.image.dim != spv::DimRect) {
            const Operand level = levelOf(in, operands, direction);
            const Operand size = sizeOf(in[0], level).components(0, count);
            step = code_.op(ztSL_DIV, step, code_.convert(size, ztSL_FLOAT));
        }
        direction = code_.op(ztSL_ADD, direction, step);
    }

    // A fetch names its level, so a missing one becomes an explicit 0 and is not left to the
    // derivatives.
    Operand lod = fetches && !operands.lod ? Operand(0) : operands.lod;
    Operand layer = given[count];
    const bool takesIntegers = fetches && (operands.sample || hasIntegerCoordinates());
    if (fetches && !takesIntegers) {
        // No filter mixes a texel with another at its middle.
        direction = code_.op(ztSL_ADD, code_.convert(direction, ztSL_FLOAT), 0.5f);
        // Texel 5 of 8 becomes 5.5 / 8 = 0.6875. The level must still be an integer here, as
        // sizeOf shifts by it; it is converted afterwards.
        if (image.image.dim != spv::DimRect) {
            const Operand size = sizeOf(in[0], lod).components(0, count);
            direction = code_.op(ztSL_DIV, direction, code_.convert(size, ztSL_FLOAT));
        }
        lod = code_.convert(lod, ztSL_FLOAT);
        if (image.image.isArrayed) layer = code_.convert(layer, ztSL_FLOAT);
    }

    // A read is given one modifier, so the order of the cases matters: the sample comes before the
    // level, because a multisampled fetch without a level has been given level 0 as well.
    Code modifier = {ztSL_NOP};
    if (gathers(op)) {
        // The gather carries the reference itself and then compares with channel 0; otherwise
        // in[2] is the channel. Clearing the reference keeps it out of the coordinate.
        modifier = {ztSL_TEXGATHER, {}, reference ? Operand(0) : operand(in[2]), reference};
        reference = {};
    } else if (reference && image.image.dim == spv::DimCube && image.image.isArrayed) {
        // The coordinate has no channel left for it.
        if (operands.bias || operands.lod)
            spirv::notTranslated("a level for the comparison with a cube array");
        // The reference travels in the place of the bias, and the exchange empties it so that it
        // is not appended to the coordinate.
        modifier = {ztSL_TEXBIAS, {}, sampler, std::exchange(reference, {})};
    } else if (operands.bias) {
        modifier = {ztSL_TEXBIAS, {}, sampler, operands.bias};
    } else if (operands.sample) {
        modifier = {ztSL_TEXFETCH_MS, {}, sampler, operands.sample};
    } else if (lod) {
        modifier = {ztSL_TEXLOD, {}, sampler, lod};
    } else if (operands.dx) {
        modifier = {ztSL_TEXGRAD, {}, operands.dx, operands.dy};
    }

    Value parts = {direction};
    if (count == 1) parts.push_back(Operand::constant(direction.format, 0));
    if (image.image.isArrayed) {
        // Rounded to the nearest layer and not below the first: 1.6 gives 2, -0.7 gives 0. A fetch
        // has a whole number already.
        if (!fetches)
            layer = code_.op(ztSL_MAX, code_.op(ztSL_FLOOR, code_.op(ztSL_ADD, layer, 0.5f)), 0.0f);
        parts.push_back(layer);
    }
    if (reference) parts.push_back(reference);

    // A multisampled fetch keeps its integer coordinate but goes by ztSL_TEXLD, with the sample in
    // the modifier.
    const uint32_t opcode = compares(op)                        ? ztSL_TEXLDPCF
                            : takesIntegers && !operands.sample ? ztSL_TEXLD_U
                                                                : ztSL_TEXLD;
    const Code read = {opcode, result, sampler.as(result.format), code_.join(parts)};
    modifier.opcode == ztSL_NOP ? code_.add(read) : code_.group({modifier, read});
    return result;
}

Operand Emitter::sample(const Instruction& in) {
    // A gather has its channel and a comparison its reference at 2, which moves the mask to 3.
    ImageOperands operands = imageOperands(in, gathers(in.opcode) || compares(in.opcode) ? 3 : 2);
    if (!operands.offsets[0]) return sampleOnce(in, operands);
    // Each component has an offset of its own; the texel at the corner itself comes in w.
    Value corners;
    for (const Operand& offset : operands.offsets) {
        operands.offset = offset;
        corners.push_back(sampleOnce(in, operands)[3]);
    }
    return code_.join(corners);
}

// Of the three plain opcodes. Gives the target.
Operand Emitter::imageInstruction(uint32_t opcode, const Operand& target, const Operand& image,
                                  const Type& type, const Operand& given) {
    Operand coordinate = given.as(ztSL_INT);
    if (coordinate.count == 1) coordinate = code_.join({coordinate, 0});
    if (directionOf(type) == 3 || type.image.isArrayed) {
        opcode = opcode == ztSL_IMAGE_RD   ? ztSL_IMAGE_RD_3D
                 : opcode == ztSL_IMAGE_WR ? ztSL_IMAGE_WR_3D
                                           : ztSL_IMAGE_ADDR_3D;
    }
    // For a read or an address the target is written; for a write it holds the texels.
    code_.add({opcode, target, image, coordinate});
    return target;
}

bool Emitter::accessImage(const Instruction& in) {
    switch (in.opcode) {
        case spv::OpImage:
            sampledTypes_[in.result] = &module_.typeOf(in[0]);
            define(in, value(in[0]));
            break;
        case spv::OpImageTexelPointer:
            define(in, Texel{in[0], in[1]});
            break;
        case spv::OpImageRead:
            define(in,
                   Value{imageInstruction(ztSL_IMAGE_RD, code_.temp(formatOf(resultType(in)), 4),
                                          operand(in[0]), module_.typeOf(in[0]), operand(in[1]))});
            break;
        case spv::OpImageWrite:
            imageInstruction(ztSL_IMAGE_WR, code_.copy(operand(in[2]).components(0, 4)),
                             operand(in[0]), module_.typeOf(in[0]), operand(in[1]));
            break;
        case spv::OpImageQueryLod: {
            if (!queriesLod()) spirv::notTranslated("textureQueryLod on a chip without it");
            const Operand levels = code_.temp(ztSL_FLOAT, 2);
            code_.add({ztSL_TEXLODQ, levels, operand(in[0]), operand(in[1])});
            // The level that is read comes as an integer.
            define(
                in,
                Value{code_.join({code_.convert(levels[0].as(ztSL_INT), ztSL_FLOAT), levels[1]})});
            break;
        }
        case spv::OpImageQuerySizeLod:
        case spv::OpImageQuerySize:
            // OpImageQuerySize has no level, so it gives the size of the base.
            define(in, Value{sizeOf(in[0], in.operands.size() > 1 ? operand(in[1]) : Operand())});
            break;
        default:
            // The opcodes of sampling, fetching and gathering are numbered in a row; one outside
            // them gives false and defines nothing.
            if (in.opcode < spv::OpImageSampleImplicitLod || in.opcode > spv::OpImageDrefGather)
                return false;
            define(in, Value{sample(in)});
    }
    return true;
}

}  // namespace frontend::legacy
