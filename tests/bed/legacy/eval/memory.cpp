// Memory, the attributes of patches, images and textures.
#include <algorithm>

#include "bed/legacy/eval/run.h"
#include "legacy/shader/opcodes.h"
#include "nur/type/table.h"

using namespace tzc;

// The lowest enabled component lies at the start.
uint32_t LegacyRun::addressOf(uint32_t start, uint32_t component) const {
    const bool isLocal = inst().opcode == ztSL_LOAD_L || inst().opcode == ztSL_STORE_L;
    // With z and w enabled and a width of 32, z is element 0 at start and w is element 1 at start
    // + 4.
    const uint32_t element = component - std::countr_zero(uint32_t{inst().target.enable});
    return (isLocal ? world_.localAddress(start) : start) + element * format().width / 8;
}

void LegacyRun::load() {
    // A missing source counts as 0. The sum must be taken before at_ moves below, because source()
    // goes by the current instruction.
    const uint32_t start = word(source(0)) + word(source(1));
    const Source base = sl::sourceOf(neighbour(1), 0);
    // A load whose target is the base of a flagged atomic instruction right after it only supplies
    // the address. Both run as one step: at_ moves to the atomic one, so that its operands, format
    // and target are the ones used, and fetch() goes on behind it.
    if (inst().opcode == ztSL_LOAD && sl::hasFlag(neighbour(1), sl::kAtomic) && base.isTemp() &&
        base.index == inst().target.index) {
        at_ = next_++;
        return atomic(start);
    }
    Value value;
    for (uint32_t i = 0; i < 4; ++i)
        if (isEnabled(i)) value[i] = world_.memory.read(addressOf(start, i), format().width / 8);
    write(value);
}

void LegacyRun::store() {
    // A plain store adds sources 0 and 1 for the address and keeps its data in the target field,
    // which is thus read and not written. The other form has the address in source 0 and the data
    // in source 1.
    const bool storesTarget = inst().opcode == ztSL_STORE;
    const uint32_t start = word(source(0)) + (storesTarget ? word(source(1)) : 0);
    const Value value = read(storesTarget ? targetAsSource() : source(1));
    for (uint32_t i = 0; i < 4; ++i)
        if (isEnabled(i))
            world_.memory.write(addressOf(start, i), format().width / 8, value[i],
                                format().isFloat());
}

void LegacyRun::atomic(uint32_t address) {
    static const std::map<uint32_t, uint32_t> kOperations = {
        {ztSL_ATOMADD, NUR_OP_ADD},         {ztSL_ATOMSUB, NUR_OP_SUB},
        {ztSL_ATOMMIN, NUR_OP_MIN},         {ztSL_ATOMMAX, NUR_OP_MAX},
        {ztSL_ATOMOR, NUR_OP_OR_BITWISE},   {ztSL_ATOMAND, NUR_OP_AND_BITWISE},
        {ztSL_ATOMXOR, NUR_OP_XOR_BITWISE},
    };
    const uint32_t opcode = inst().opcode;
    // Integers are combined through evalInteger, so a float can only be exchanged.
    if (format().width != 32 || (format().isFloat() && opcode != ztSL_ATOMXCHG))
        throw EvalError{"an atomic operation of that format"};
    // x holds the operand, or what a compare-exchange expects to find. Its y holds the new value.
    const Value b = read(1);
    const EvalNumber old = world_.memory.read(address, 4);
    EvalNumber now = b[0];
    // Both sides are cut to the format before they are compared. On a mismatch the old value is
    // written back, which leaves memory as it was.
    if (opcode == ztSL_ATOMCMPXCHG)
        now = format().fit(old.bits) == format().fit(b[0].bits) ? b[1] : old;
    else if (opcode != ztSL_ATOMXCHG)
        now.bits = *evalInteger(kOperations.at(opcode), format(), old.bits, b[0].bits, 0);
    // An exchange does not depend on what was there, so only its own operand decides whether the
    // new word is defined. In the other operations an undefined old value or operand makes the
    // result undefined.
    if (opcode != ztSL_ATOMXCHG) now.isDefined &= old.isDefined && b[0].isDefined;
    world_.memory.write(address, 4, now, format().isFloat());
    // The old value goes to all positions, and write() keeps the enabled ones.
    write({old, old, old, old});
}

void LegacyRun::moveAttribute() {
    const bool isLoad = inst().opcode == ztSL_ATTR_LD;
    // A load names the attribute in source 0, a store in its target. Source 1 chooses the vertex
    // and counts as 0 when it is missing.
    const Source place = isLoad ? source(0) : targetAsSource();
    Value value = isLoad ? Value{} : read(0);
    const int64_t offset = offsetOf(place);
    EvalRegister& words = state_.vertexRegister(place, offset, word(source(1)));
    for (uint32_t i = 0; i < 4; ++i) {
        // This is a reference into the state, so a store changes the register in place. For a
        // store the swizzle of place is the identity, and component i lands in component i.
        EvalWord& word = words[sl::componentAt(place.swizzle, i)];
        if (isLoad)
            value[i] = {word.bits, word.isDefined};
        else if (isEnabled(i))
            word = {static_cast<uint32_t>(value[i].bits), value[i].isDefined, format().isFloat()};
    }
    if (isLoad) write(value);
}

// Outside the image a read gives zeros and a write does nothing.
void LegacyRun::accessImage() {
    const uint32_t opcode = inst().opcode;
    const Source descriptor = source(0).as(ztSL_UINT);
    const std::array<uint32_t, 4> first = {word(descriptor, 0), word(descriptor, 1),
                                           word(descriptor, 2)};
    // The first word of the descriptor is the address of the image and also the key under which
    // the world knows it.
    const auto image = world_.images.find(first[0]);
    if (image == world_.images.end()) throw EvalError{"no such image"};
    // Only kernels name places between texels.
    const bool isBetween = sl::isFloat(source(1).format) && shader_->type == ztSHADER_TYPE_CL;
    if (isBetween || format().width != 32)
        throw EvalError{"an access that needs the sampler or the format"};

    const bool hasSlices =
        opcode == ztSL_IMAGE_RD_3D || opcode == ztSL_IMAGE_WR_3D || opcode == ztSL_IMAGE_ADDR_3D;
    // For a line y is taken as 0 without looking at the operand, since word() throws if nobody
    // wrote that component.
    const bool isLine = first[2] >> 16 == 1;
    const uint32_t slice = hasSlices ? word(source(1), 2) : 0;
    const std::optional<uint32_t> texel =
        texelAddress(first, word(source(1), 0), isLine ? 0 : word(source(1), 1),
                     first[0] + slice * image->second.sliceBytes);
    // The slice is unsigned, so a negative one becomes a large number and fails the comparison
    // with the depth.
    const bool isInside = texel && slice < image->second.depth;
    const uint32_t address = isInside ? *texel : 0;
    // With a sampler instruction in front, the result outside the image is not simply zero, so the
    // run gives up instead of guessing.
    if (!isInside && neighbour(-1).opcode == ztSL_IMAGE_SAMPLER)
        throw EvalError{"needs the sampler"};

    // An instruction that reads its target is a write to the image, with the target as the data.
    const bool isWrite = sl::roleOf(inst()) == sl::Role::Read;
    Value value = isWrite ? read(targetAsSource()) : Value{};
    for (uint32_t i = 0; i < 4; ++i) {
        // Each position gets the same address, which is 0 outside the image. In the other cases a
        // position stands for its own word of four bytes.
        if (opcode == ztSL_IMAGE_ADDR || opcode == ztSL_IMAGE_ADDR_3D)
            value[i] = {address, true};
        else if (!isWrite)
            value[i] = isInside ? world_.memory.read(address + 4 * i, 4) : EvalNumber{0, true};
        else if (isInside && isEnabled(i))
            world_.memory.write(address + 4 * i, 4, value[i], format().isFloat());
    }
    if (!isWrite) write(value);
}

// The uniform and its element.
std::pair<const ztUNIFORM*, uint32_t> LegacyRun::samplerOf(const Source& source) {
    uint32_t number;
    if (source.isUniform()) {
        int64_t element = offsetOf(source);
        const ztUNIFORM* named = sl::uniformByNumber(shader_, source.number());
        // A uniform named directly is resolved to its leaf. Only an indexed one that has a parent
        // goes on to the search by number below.
        if (!source.isIndexed() || !uniformsOf(shader_).at(named->parent)) {
            const ztUNIFORM* uniform = state_.leafOf(source.number(), element);
            if (sl::isSampler(uniform)) return {uniform, element};
            throw EvalError{"no sampler"};
        }
        // In an array of structures an index counts the textures.
        number = named->physical + element;
    } else {
        // The swizzle of a temp chooses the number, and any other one is for the texel.
        Source chosen = source.as(ztSL_UINT);
        if (!source.isTemp()) chosen.swizzle = ztSL_SWIZZLE_XXXX;
        number = word(chosen.x());
    }
    // The unsigned difference tests both ends at once. For a sampler at 4 with 3 registers, number
    // 5 gives element 1, while number 3 wraps to a huge value and fails.
    for (const ztUNIFORM* uniform : uniformsOf(shader_))
        if (sl::isSampler(uniform) && number - uniform->physical < sl::registerCountOf(uniform))
            return {uniform, number - uniform->physical};
    throw EvalError{"no such sampler"};
}

void LegacyRun::sample() {
    const uint32_t opcode = inst().opcode;
    auto [sampler, element] = samplerOf(source(0));
    // Converts four words to the format of the target. They are defined or undefined together,
    // because one operand that nobody wrote spoils the whole texel.
    const auto give = [&](const std::array<uint32_t, 4>& words, EvalFormat from, bool isDefined) {
        Value value;
        for (uint32_t i = 0; i < 4; ++i)
            value[i] = {*evalConvert(words[i], from, format(), NUR_ROUND_NONE, false), isDefined};
        write(value);
    };
    // The three queries need no coordinate and return before any is read, so an undefined one does
    // not matter to them.
    if (opcode == ztSL_GET_SAMPLER_LBS) return give(kTextureSize, {EvalType::Uint}, true);
    if (opcode == ztSL_GET_SAMPLER_LMM)
        return give({0, kTextureLevels - 1}, {EvalType::Uint}, true);
    if (opcode == ztSL_GET_SAMPLER_IDX) {
        const uint32_t value = sampler->physical + element + word(source(1));
        return give({value, value, value, value}, {EvalType::Uint}, true);
    }

    const bool isArray = sampler->flags & ztUNIFORM_FLAG_ARRAY;
    const Texture texture = {isArray ? evalElementName(sampler->name, element) : sampler->name,
                             opaqueTypeOf(sampler->type)};
    bool isDefined = true;
    // Reads only the positions in the mask and leaves the others at 0. Each one read also counts
    // towards isDefined, so the mask must not name components that the texture ignores.
    const auto vectorOf = [&](const Source& source, uint32_t positions) {
        const Value value = read(source);
        TextureRead::Vector vector = {};
        for (uint32_t i = 0; i < 4; ++i) {
            if (!(positions >> i & 1)) continue;
            vector[i] = std::bit_cast<float>(
                static_cast<uint32_t>(*evalConvert(value[i].bits, evalFormatOf(source.format),
                                                   {EvalType::Float}, NUR_ROUND_NONE, false)));
            isDefined &= value[i].isDefined;
        }
        return vector;
    };
    const auto scalarOf = [&](const Source& source, uint32_t position = 0) {
        return vectorOf(source, 1u << position)[position];
    };

    // A shadow sampler with the patched flag is read like a plain one, and then only the opcodes
    // that ask for a comparison compare.
    const bool isShadow = builtinType(texture.typeId).flags & NUR_BUILTIN_SAMPLER_SHADOW &&
                          !(sampler->flags & ztUNIFORM_FLAG_DEPTH_COMPARE_PATCHED);
    const bool projects = opcode == ztSL_TEXLDP || opcode == ztSL_TEXLDPCFPROJ;
    const bool compares = opcode == ztSL_TEXLDPCF || opcode == ztSL_TEXLDPCFPROJ ||
                          (isShadow && (opcode == ztSL_TEXLD || opcode == ztSL_TEXLDP));
    TextureRead access;
    access.coordinate = vectorOf(source(1), textureCoordinateChannels(texture.typeId));
    // x, the layer, and what it compares with, which w repeats.
    const uint32_t swizzle = source(1).swizzle;
    // When z and w select the same component, z is the reference and not the layer. The layer is
    // then in y and is copied to where the coordinate has it.
    if (sampler->type == ztTYPE_SAMPLER_1D_ARRAY_SHADOW &&
        sl::componentAt(swizzle, 2) == sl::componentAt(swizzle, 3))
        access.coordinate[2] = scalarOf(source(1), 1);
    access.givesIntegers = !format().isFloat();
    // Integer coordinates address texels directly, so nothing is filtered.
    if (!sl::isFloat(source(1).format)) access.kind = TextureRead::Kind::Fetch;
    // Without the derivatives of a fragment shader there is nothing to choose a level from. This
    // default must come before the modifiers, because TEXLOD replaces it.
    if (shader_->type != ztSHADER_TYPE_FRAGMENT || access.kind == TextureRead::Kind::Fetch)
        access.level = 0;

    // A modifier is a separate instruction right before this one, and its operands belong to this
    // access.
    const ztSL_INSTRUCTION modifier = neighbour(-1);
    const Source a = sl::sourceOf(modifier, 0), b = sl::sourceOf(modifier, 1);
    const uint32_t direction = textureDirectionChannels(texture.typeId);
    // The coordinate of a cube array fills all four channels, so the reference comes in the
    // operand that otherwise holds the bias.
    if (modifier.opcode == ztSL_TEXBIAS && compares &&
        sampler->type == ztTYPE_SAMPLER_CUBE_ARRAY_SHADOW) {
        access.reference = scalarOf(b);
    } else if (modifier.opcode == ztSL_TEXBIAS) {
        access.bias = scalarOf(b);
    } else if (modifier.opcode == ztSL_TEXLOD) {
        access.level = scalarOf(b);
    } else if (modifier.opcode == ztSL_TEXGRAD) {
        access.gradients = {vectorOf(a, direction), vectorOf(b, direction)};
    } else if (modifier.opcode == ztSL_TEXGATHER || modifier.opcode == ztSL_TEXFETCH_MS) {
        const bool gathers = modifier.opcode == ztSL_TEXGATHER;
        access.kind = gathers ? TextureRead::Kind::Gather : TextureRead::Kind::Multisample;
        // A float outside the range of int32_t has no defined conversion, hence the clamp before
        // the cast.
        access.number = static_cast<int32_t>(std::clamp(scalarOf(gathers ? a : b), -1e9f, 1e9f));
        access.level = 0;
        if (gathers && b.kind != ztSL_KIND_NONE) access.reference = scalarOf(b);
    }

    // Unless a modifier gave the reference, it is in z when w is the divisor, and in w otherwise.
    if (compares && !access.reference) access.reference = scalarOf(source(1), projects ? 2 : 3);
    // With a projected source of (2, 4, 1, 4), x becomes 0.5, y becomes 1 and the reference 0.25.
    // The reference was read from the source and not from the coordinate, so it is divided only
    // once.
    const float divisor = projects ? scalarOf(source(1), 3) : 1;
    for (float& value : access.coordinate) value /= divisor;
    if (access.reference)
        access.reference = *evalFloat(NUR_OP_SAT, *access.reference / divisor, 0, 0);
    if (opcode == ztSL_TEXLODQ)
        return give(queryTextureLevel(texture, access), {format().type}, isDefined);
    // For a temp or a constant the swizzle does not describe the texel, which therefore keeps its
    // order. The plus turns the enumerator into an integer, so that both arms have an arithmetic
    // type.
    const bool isNumber = source(0).isTemp() || source(0).isConstant();
    const uint32_t texel = isNumber ? +ztSL_SWIZZLE_XYZW : source(0).swizzle;
    const std::array<uint32_t, 4> read = readTexture(texture, access);
    std::array<uint32_t, 4> words;
    for (uint32_t i = 0; i < 4; ++i) words[i] = read[sl::componentAt(texel, i)];
    give(words, {format().type}, isDefined);
}
