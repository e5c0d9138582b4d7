// The instructions that read textures and images, in the forms of all levels.
#include <algorithm>

#include "bed/nur/eval/run.h"
#include "bed/texel.h"
#include "nur/type/table.h"
#include "nur/views.h"

using namespace tzc;

namespace {

// What the sources behind the coordinate mean.
enum Extra {
    kNothing,
    kModifiers,  // one operand for all that follow
    kLevel,
    kBias,
    // The fourth component of the coordinate itself, so no further operand is needed.
    kLevelInW,
    kBiasInW,
    // sample() turns them into gradients by taking the coordinate away.
    kPoints,  // two, to the right and below
    kComponent,
    kSampleIndex,
};
// Bits, because one form may both project and compare. kProjects must stay 1: sample() also
// subtracts it from a component index.
enum FormFlag {
    kProjects = 1,
    kCompares = 2,
};
// How an opcode lays out its sources. The extra is a first assumption, which sample() corrects
// once it sees the actual operands.
struct Form {
    uint32_t opcode;
    Extra extra;
    uint32_t flags = 0;
};
// Searched by opcode. An opcode that counts as a texture sample but has no row here makes sample()
// throw.
constexpr Form kForms[] = {
    {NUR_OP_TEXLD, kModifiers},
    {NUR_OP_TEXLD_U, kModifiers},
    {NUR_OP_TEXLDPROJ, kModifiers, kProjects},
    {NUR_OP_TEXLDPCF, kModifiers, kCompares},
    {NUR_OP_TEXLDPCFPROJ, kModifiers, kProjects | kCompares},
    {NUR_OP_TEXLD_PLAIN, kNothing},
    {NUR_OP_TEXLD_PCF, kNothing, kCompares},
    {NUR_OP_TEXLD_LOD, kLevel},
    {NUR_OP_TEXLD_LOD_PCF, kLevel, kCompares},
    {NUR_OP_TEXLD_U_F_L, kLevel},
    {NUR_OP_TEXLD_U_S_L, kLevel},
    {NUR_OP_TEXLD_U_U_L, kLevel},
    {NUR_OP_TEXLD_BIAS, kBias},
    {NUR_OP_TEXLD_BIAS_PCF, kBias, kCompares},
    {NUR_OP_TEXLD_U_F_B, kBias},
    {NUR_OP_TEXLDL, kLevelInW},
    {NUR_OP_TEXLDB, kBiasInW},
    {NUR_OP_TEXLD_G, kPoints},
    {NUR_OP_TEXLDD, kPoints},
    {NUR_OP_TEXLD_G_PCF, kPoints, kCompares},
    {NUR_OP_TEXLD_GATHER, kComponent},
    {NUR_OP_TEXLD_GATHER_PCF, kComponent, kCompares},
    {NUR_OP_TEXLD_FETCH_MS, kSampleIndex},
    {NUR_OP_LODQ, kBias},
};

// Goes through the evaluator's own SAT, so that a reference is limited by the same rule as a value
// in the shader.
float saturated(float value) {
    return *evalFloat(NUR_OP_SAT, value, 0, 0);
}

}  // namespace

// Gives false for an opcode of no group here and leaves everything untouched. The groups are
// ranges of opcode numbers, so they depend on the order in which the opcodes are declared.
bool EvalRun::accessResource() {
    const uint32_t opcode = inst_->opcode;
    if (nurOpcodeIsTextureSample(opcode)) {
        sample();
    } else if (opcode >= NUR_OP_GET_SAMPLER_IDX && opcode <= NUR_OP_GET_SAMPLER_LS) {
        querySampler();
    } else if (opcode >= NUR_OP_IMG_READ && opcode <= NUR_OP_IMG_ADDR_3D) {
        accessImage();
    } else if (opcode >= NUR_OP_IMG_WIDTH && opcode <= NUR_OP_IMG_TYPE) {
        queryImage();
    } else {
        return false;
    }
    return true;
}

// Turns the number in a sampler register back into a symbol and an element. With a step of 256,
// the value 770 is element 2 of symbol 3. The symbol's type is checked because a shader can
// compute any number.
Texture EvalRun::textureOf(const NUR_Operand* sampler) {
    const uint32_t value = indexValue(swizzled(sampler, nullptr, 0)[0], sampler->typeId);
    const NUR_Symbol* symbol = symbolAt(shader_, value / kEvalSamplerStep);
    const NUR_Type* type = symbol ? evalInnermostType(shader_, symbol->typeId) : nullptr;
    if (!type || type->kind != NUR_TYPEKIND_SAMPLER) throw EvalError{"no such sampler"};
    Texture texture = evalTextureOf(symbol, value % kEvalSamplerStep);
    // A picture of the input replaces the texture's own; without an entry under that name it keeps
    // what evalTextureOf gave.
    const auto picture = input_.pictures.find(texture.name);
    if (picture != input_.pictures.end()) texture.picture = picture->second;
    return texture;
}

// Collects all operands in a TextureRead and only then reads. The order matters: the form settles
// what the extra operand means, the reference is taken from the coordinate, and the projection
// then divides both.
void EvalRun::sample() {
    const Form* form = std::ranges::find(kForms, inst_->opcode, &Form::opcode);
    if (form == std::end(kForms)) throw EvalError{"an instruction that is not known"};
    const Texture texture = textureOf(inst_->src[0]);
    const uint32_t direction = textureDirectionChannels(texture.typeId);
    // Cleared by vectorOf as soon as one channel that it reads is undefined; at the end it goes
    // into all four words of the result.
    bool isDefined = true;
    // Reads the channels in the mask as floats, converting from the operand's own format. The
    // others stay 0, and whether they are defined does not count: a mask of 3 looks at x and y
    // alone.
    const auto vectorOf = [&](const NUR_Operand* operand, uint32_t channels) {
        const Numbers all = numbers(operand);
        TextureRead::Vector vector = {};
        for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
            if (!(channels >> i & 1)) continue;
            const auto bits =
                evalConvert(all[i].bits, all.shape.format, {EvalType::Float}, 0, false);
            vector[i] = std::bit_cast<float>(static_cast<uint32_t>(*bits));
            isDefined = isDefined && all[i].isDefined;
        }
        return vector;
    };
    const auto channelOf = [&](const NUR_Operand* operand, uint32_t channel = 0) {
        return vectorOf(operand, 1u << channel)[channel];
    };

    const NUR_Operand* coordinate = inst_->src[1];
    const NUR_Operand* third = hasSource(2) ? inst_->src[2] : nullptr;
    // The last component of the coordinate, where projecting forms keep their divisor: 2 for a
    // vector of three.
    const uint32_t last = std::min(shapeOf(coordinate).count, 4u) - 1;
    TextureRead read;
    read.coordinate = vectorOf(coordinate, textureCoordinateChannels(texture.typeId));
    read.givesIntegers = !shapeOf(inst_->dest).format.isFloat();
    // An integer coordinate names a texel, so this is a fetch without filtering.
    if (!shapeOf(coordinate).format.isFloat()) read.kind = TextureRead::Kind::Fetch;
    // Only a fragment shader has neighbouring pixels from which a level could follow, and a fetch
    // needs none. An explicit level below still replaces this 0.
    if (shader_->kind != NUR_SHADER_FRAGMENT || read.kind == TextureRead::Kind::Fetch)
        read.level = 0;

    Extra extra = form->extra;
    // With a fourth source the level query has the two neighbouring points instead of a bias.
    if (inst_->opcode == NUR_OP_LODQ && hasSource(3)) extra = kPoints;
    if (third && third->kind == NUR_OPND_TEXLD) extra = kModifiers;
    // Modifiers may be left out, and so may the bias of a level query. From here on kModifiers
    // implies that there is a third operand, which the next check relies on.
    if (!third && (extra == kModifiers || inst_->opcode == NUR_OP_LODQ)) extra = kNothing;
    if (extra == kModifiers && third->kind != NUR_OPND_TEXLD) throw EvalError{"no modifiers"};
    if (!third && extra != kNothing && extra != kLevelInW && extra != kBiasInW) {
        throw EvalError{"an operand is missing"};
    }
    switch (extra) {
        case kModifiers: {
            NUR_Operand* const* slots = third->texld;
            const bool isSample = third->texldFlags & NUR_TEXLDFLAG_FETCH_MS;
            // Direction and layer fill all four components of such a coordinate, so the reference
            // has to travel in the slot for the bias.
            const bool isCubeArray = texture.typeId == NUR_TYPE_SAMPLER_CUBE_ARRAY_SHADOW;
            if (const NUR_Operand* bias = slots[NUR_TEXLD_BIAS]) {
                if (isCubeArray && form->flags & kCompares) {
                    read.reference = channelOf(bias);
                } else {
                    read.bias = channelOf(bias);
                }
            }
            // For a multisample fetch this slot holds the index of the sample, which is picked up
            // below.
            if (slots[NUR_TEXLD_LOD] && !isSample) read.level = channelOf(slots[NUR_TEXLD_LOD]);
            // The two gradients come as a pair; the first stands for both.
            if (slots[NUR_TEXLD_DX]) {
                read.gradients = {vectorOf(slots[NUR_TEXLD_DX], direction),
                                  vectorOf(slots[NUR_TEXLD_DY], direction)};
            }
            if (slots[NUR_TEXLD_OFFSET]) read.offset = vectorOf(slots[NUR_TEXLD_OFFSET], direction);
            if (slots[NUR_TEXLD_GATHER_REFZ])
                read.reference = channelOf(slots[NUR_TEXLD_GATHER_REFZ]);
            // Hands the component or the sample index on as the third operand, so that the code
            // behind the switch treats it like that of the forms without modifiers.
            third = slots[isSample ? NUR_TEXLD_LOD : NUR_TEXLD_GATHER_COMP];
            extra = !third ? kNothing : isSample ? kSampleIndex : kComponent;
            break;
        }
        case kLevel:
        case kLevelInW:
            read.level = extra == kLevel ? channelOf(third) : channelOf(coordinate, 3);
            break;
        case kBias:
        case kBiasInW:
            read.bias = extra == kBias ? channelOf(third) : channelOf(coordinate, 3);
            break;
        case kPoints:
            read.gradients = {vectorOf(third, direction), vectorOf(inst_->src[3], direction)};
            // The operands are places, while the read wants distances: with the coordinate at 0.5
            // and the point to the right at 0.75, the gradient is 0.25.
            for (TextureRead::Vector& point : *read.gradients) {
                for (uint32_t i = 0; i < 3; ++i) point[i] -= read.coordinate[i];
            }
            break;
        default:
            break;
    }
    if (extra == kComponent || extra == kSampleIndex) {
        read.kind =
            extra == kComponent ? TextureRead::Kind::Gather : TextureRead::Kind::Multisample;
        // The limits keep the conversion from float within range, and the step through 64 bits
        // lets a negative number wrap instead of being undefined: -1 becomes 4294967295.
        read.number =
            static_cast<uint32_t>(static_cast<int64_t>(std::clamp(channelOf(third), -1e9f, 1e9f)));
        read.level = 0;
    }

    // Asks the form and not extra, which the switch may have changed by now. A reference from a
    // modifier wins; otherwise it is the last component, or the one before the divisor. With four
    // components and a projection that is z, and w divides.
    if (form->flags & kCompares && form->extra == kModifiers) {
        if (!read.reference)
            read.reference = channelOf(coordinate, last - (form->flags & kProjects));
    } else if (form->flags & kCompares) {
        // A level or bias takes the third source and moves the reference to the fourth; without
        // either the reference is the third. Two points take both, which leaves w of the
        // coordinate.
        const uint32_t index = hasSource(3) ? 3 : 2;
        if (extra == kPoints) {
            read.reference = channelOf(coordinate, 3);
        } else if (hasSource(index)) {  // without one the shader compares the depth itself
            read.reference = channelOf(inst_->src[index]);
        }
    }
    // Has to follow the choice of the reference, which is divided as well. The coordinate (2, 1)
    // with a divisor of 4 becomes (0.5, 0.25).
    if (form->flags & kProjects) {
        const float divisor = channelOf(coordinate, last);
        for (float& value : read.coordinate) value /= divisor;
        if (read.reference) *read.reference /= divisor;
    }
    // After the division, since it is the projected depth that is compared. The forms without
    // modifiers keep their reference as it is.
    if (read.reference && form->extra == kModifiers) read.reference = saturated(*read.reference);

    const auto texel = inst_->opcode == NUR_OP_LODQ ? queryTextureLevel(texture, read)
                                                    : readTexture(texture, read);
    EvalRegister value;
    for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
        // The swizzle on the sampler operand reorders the texel: with wzyx there, x of the result
        // gets the texel's w.
        value[channel] = {texel[nurSwizzleChannel(inst_->src[0]->swizzle, channel)], isDefined};
    }
    writeResult(value);
}

// The library's function takes the coordinate as GLSL has it.
void EvalRun::fetchTexel(std::span<NUR_Operand* const> args) {
    const Texture texture = textureOf(args[0]);
    const EvalRegister at = this->read(args[1]);
    const uint32_t channels = textureCoordinateChannels(texture.typeId);
    TextureRead read = {.kind = TextureRead::Kind::Fetch, .level = 0};
    read.givesIntegers = !shapeOf(inst_->dest).format.isFloat();
    bool isDefined = true;
    // The components lie without gaps in the argument but not always in the read: for a texture
    // that uses x and z, components 0 and 1 go to channels 0 and 2. So `from` moves on only for a
    // channel in use.
    for (uint32_t i = 0, from = 0; i < NUR_CHANNEL_COUNT; ++i) {
        if (!(channels >> i & 1)) continue;
        isDefined = isDefined && at[from].isDefined;
        read.coordinate[i] = static_cast<float>(at[from++].asInt());
    }
    if (args.size() > 2) read.level = static_cast<float>(this->read(args[2])[0].asInt());
    EvalRegister value;
    std::ranges::transform(readTexture(texture, read), value.begin(), [&](uint32_t word) {
        return EvalWord{word, isDefined};
    });
    writeResult(value);
}

// Answers from the fixed shape that all test textures share, apart from the level query, which
// needs the coordinate. Any intrinsic but the two named here gets 1.
void EvalRun::queryTexture(uint32_t intrinsic, const NUR_Operand* texture,
                           const EvalRegister& coordinate) {
    std::array<uint32_t, 4> words = {};
    if (intrinsic == NUR_INTRIN_IMAGE_QUERY_LOD) {
        TextureRead read;
        std::ranges::transform(coordinate, read.coordinate.begin(), &EvalWord::asFloat);
        const Texture queried = textureOf(texture);
        // The next pixels look in the same direction, so they meet a cube where this one does.
        if (builtinType(queried.typeId).flags & NUR_BUILTIN_SAMPLER_CUBE) read.gradients.emplace();
        words = queryTextureLevel(queried, read);
        // The first word is a whole number here and leaves as the bits of a float, 2 as those of
        // 2.0. The other words pass unchanged.
        words[0] = std::bit_cast<uint32_t>(static_cast<float>(words[0]));
    } else {
        words.fill(intrinsic == NUR_INTRIN_IMAGE_QUERY_LEVELS ? kTextureLevels : 1);
    }
    EvalRegister value;
    std::ranges::transform(words, value.begin(), [](uint32_t word) {
        return EvalWord{word, true};
    });
    writeResult(value);
}

// All answers but the index come from constants, so the sampler itself is not looked up.
void EvalRun::querySampler() {
    const bool isFloat = shapeOf(inst_->dest).format.isFloat();
    std::array<uint32_t, 4> words = {};
    switch (inst_->opcode) {
        case NUR_OP_GET_SAMPLER_IDX:
            // Adding works because neighbouring elements differ by one: 768 for the first element
            // of symbol 3 and an index of 2 give 770, which textureOf takes apart again.
            words.fill(indexValue(swizzled(inst_->src[0], nullptr, 0)[0], NUR_TYPE_UINT) +
                       (hasSource(1) ? indexValue(source(1)[0], inst_->src[1]->typeId) : 0));
            break;
        case NUR_OP_GET_SAMPLER_LMM:
            // The lowest and the highest level, hence one less than their count.
            words = {0, kTextureLevels - 1};
            break;
        case NUR_OP_GET_SAMPLER_LBS:
            words = kTextureSize;
            break;
        default:
            words = {kTextureLevels, 1};
    }
    // Sizes and counts are integers, whatever the destination is called.
    const bool converts = isFloat && inst_->opcode <= NUR_OP_GET_SAMPLER_LMM;
    EvalRegister value;
    for (uint32_t i = 0; i < NUR_CHANNEL_COUNT; ++i) {
        value[i] = {converts ? std::bit_cast<uint32_t>(static_cast<float>(words[i])) : words[i],
                    true};
    }
    writeResult(value);
}

// Reads and writes count slices; loads, stores and addresses have the address of the slice in z.
// Outside the image reads give zeros and writes nothing.
void EvalRun::accessImage() {
    // Works on the image's descriptor: the first register has the address in x, width and height
    // as the halves of z, and flags in w; the second has the size of a slice in x and the number
    // of slices in the low half of y.
    const uint32_t opcode = inst_->opcode;
    const NUR_Operand* image = inst_->src[0];
    const auto wordsOf = [](const EvalRegister& value, uint32_t count) {
        std::array<uint32_t, 4> words = {};
        for (uint32_t i = 0; i < count; ++i) {
            // No address can be worked out from an undefined word, so this ends the run instead of
            // marking the result.
            if (!value[i].isDefined) throw EvalError{"an address that nobody wrote"};
            words[i] = value[i].bits;
        }
        return words;
    };
    const auto first = wordsOf(swizzled(image, nullptr, 0), 4);
    const bool hasSlice = opcode == NUR_OP_IMG_READ_3D || opcode == NUR_OP_IMG_WRITE_3D;
    const bool hasSliceAddress = opcode == NUR_OP_IMG_LOAD_3D || opcode == NUR_OP_IMG_STORE_3D ||
                                 opcode == NUR_OP_IMG_ADDR_3D;
    // An image of height 1 needs no y. It stays 0, and the shader may leave it unwritten.
    const bool isLine =
        first[2] >> 16 == 1 && (opcode == NUR_OP_IMG_READ || opcode == NUR_OP_IMG_WRITE);
    const bool isWrite = opcode >= NUR_OP_IMG_WRITE && opcode <= NUR_OP_IMG_STORE_3D;

    auto at = wordsOf(source(1), isLine ? 1 : hasSlice || hasSliceAddress ? 3 : 2);
    for (uint32_t& word : at) word = indexValue({word, true}, inst_->src[1]->typeId);
    // One word holds the offsets for both x and y. For stores the third source is the value, so
    // only loads look here.
    if ((opcode == NUR_OP_IMG_LOAD || opcode == NUR_OP_IMG_LOAD_3D) && hasSource(2)) {
        const uint32_t offsets = wordsOf(source(2), 1)[0];
        for (uint32_t i = 0; i < 2; ++i) at[i] += texelOffset(offsets, i);
    }
    uint32_t slice = hasSliceAddress ? at[2] : first[0];
    if (hasSlice) {
        const auto second = wordsOf(swizzled(image, nullptr, 1), 2);
        const auto lastSlice = static_cast<int32_t>(second[1] & 0xffff) - 1;
        // A write beyond the slices lands in the nearest one: of 8 slices, 9 means 7 and -1 means
        // 0. Reads keep their z.
        if (isWrite) at[2] = std::clamp(static_cast<int32_t>(at[2]), 0, lastSlice);
        // With slices of 4096 bytes, z = 2 starts 8192 bytes behind the image.
        slice += second[0] * at[2];
    }
    const auto address = texelAddress(first, at[0], at[1], slice);

    // Relies on the address opcodes being the last of the group. Outside the image the address is
    // 0, unlike in callImage, which throws.
    if (opcode >= NUR_OP_IMG_ADDR) {
        EvalRegister value;
        value.fill({address.value_or(0), true});
        return writeResult(value);
    }
    // Null means a read, for accessTexel and accessSplitTexel alike.
    const NUR_Operand* stored = isWrite ? inst_->src[2] : nullptr;
    const uint32_t format = texelFormatOf(first);
    // A front end means the whole texel. The compile makes accesses to both images of it.
    if (!address || !(first[3] & kSplitTexels) || shader_->level > NUR_LEVEL_HIGH)
        return accessTexel(address, format, stored);
    const uint32_t typeId = evalInnermostType(shader_, image->typeId)->typeId;
    const uint32_t layer = state_.memory.extraLayer(first[0], typeId).address;
    // The other half lies as far into the extra layer as the first does into the image: an image
    // at 1000, its layer at 5000 and a texel at 1016 give 5016. Without a format number a half has
    // four words.
    accessSplitTexel({*address, *address - first[0] + layer}, format ? 2 : 4, stored);
}

// There is no address outside the image.
void EvalRun::accessTexel(std::optional<uint32_t> address, uint32_t formatNumber,
                          const NUR_Operand* stored) {
    constexpr TexelFormat kFourWords = {TexelFormat::Kind::Uint, {32, 32, 32, 32}};
    const TexelFormat& format = formatNumber ? texelFormat(formatNumber) : kFourWords;
    // A texel below four bytes is accessed in one piece: 2 bytes make one unit of 2, 8 bytes two
    // units of 4. Without an address the count is 0, so neither loop touches memory.
    const uint32_t unit = std::min(format.bytes(), 4u), count = address ? format.bytes() / unit : 0;
    std::array<EvalNumber, 4> words = {};
    EvalRegister value;
    // The word in which a channel starts. With 16 bits per channel, z starts at bit 32 and so lies
    // in word 1.
    const auto wordOf = [&](uint32_t channel) -> EvalNumber& {
        return words[format.startOf(channel) / 32];
    };
    if (stored) {
        value = readWide(stored);
        Texel channels;
        std::ranges::transform(value, channels.begin(), &EvalWord::bits);
        const Texel packed = packTexel(format, channels);
        for (uint32_t i = 0; i < 4; ++i) words[i] = {packed[i], true};
        // One undefined channel spoils the whole word that it shares. Channels that the format
        // lacks do not count.
        for (uint32_t i = 0; i < 4 && format.bits[i]; ++i)
            wordOf(i).isDefined &= value[i].isDefined;
        // A word is a float to the memory only if it is one whole channel; packed channels are
        // mere bits.
        const bool isFloat = shapeOf(stored).format.isFloat() && format.bits[0] == 32;
        for (uint32_t i = 0; i < count; ++i)
            state_.memory.write(*address + 4 * i, unit, words[i], isFloat);
        return;
    }
    Texel packed = {};
    for (uint32_t i = 0; i < count; ++i) {
        words[i] = state_.memory.read(*address + 4 * i, unit);
        packed[i] = static_cast<uint32_t>(words[i].bits);
    }
    const Texel channels = unpackTexel(format, packed);
    // Zeros from outside and channels that the format lacks are defined. Both tests must come
    // first, as their words were never read.
    for (uint32_t i = 0; i < 4; ++i)
        value[i] = {channels[i], !address || !format.bits[i] || wordOf(i).isDefined};
    writeResult(value);
}

// Of an image with kSplitTexels. The halves lie at these addresses, each twice where a texel has
// four words.
void EvalRun::accessSplitTexel(std::array<uint32_t, 2> halves, uint32_t words,
                               const NUR_Operand* stored) {
    EvalRegister value = stored ? readWide(stored) : EvalRegister{};
    // With two words, the halves hold xy and zw. With four, they hold xyxy and zwzw: word 5 is the
    // second of the second half and belongs to w. A read takes the first two words of each half, a
    // write fills all.
    for (uint32_t i = 0; i < 2 * words; ++i) {
        EvalWord& word = state_.memory.wordAt(halves[i / words] + 4 * (i % words));
        EvalWord& channel = value[i / words * 2 + i % 2];
        if (!stored && i % words < 2) channel = word;
        if (!stored) continue;
        // Copies the whole EvalWord, so an undefined channel stays undefined in memory. The flags
        // are set afterwards, or the copy would overwrite them.
        word = channel;
        word.isFloat = shapeOf(stored).format.isFloat();
        word.isStored = true;
    }
    if (!stored) writeResult(value);
}

// The same accesses as a call, with the image, the place and the value to store as arguments. Here
// texelAddress works out the slice from the image's type.
void EvalRun::callImage(uint32_t intrinsic, std::span<NUR_Operand* const> args) {
    const auto wordsOf = [](const EvalRegister& value) {
        std::array<uint32_t, 4> words;
        std::ranges::transform(value, words.begin(), &EvalWord::bits);
        return words;
    };
    const uint32_t typeId = evalInnermostType(shader_, args[0]->typeId)->typeId;
    const auto image = wordsOf(swizzled(args[0], nullptr, 0));
    const EvalRegister at = read(args[1]);
    // Only as many components as the type of the place has; the rest of the register may be
    // undefined.
    for (uint32_t i = 0; i < builtinType(args[1]->typeId).channels; ++i) {
        if (!at[i].isDefined) throw EvalError{"a place that nobody wrote"};
    }
    const auto address = texelAddress(image, typeId, wordsOf(at));
    if (intrinsic != NUR_INTRIN_IMAGE_ADDR) {
        const NUR_Operand* stored = intrinsic == NUR_INTRIN_IMAGE_STORE ? args[2] : nullptr;
        const uint32_t format = texelFormatOf(image);
        // Does not ask for the level as accessImage does: a call means the whole texel at every
        // level.
        if (!address || !(image[3] & kSplitTexels)) return accessTexel(address, format, stored);
        const uint32_t layer = state_.memory.extraLayer(image[0], typeId).address;
        return accessSplitTexel({*address, *address - image[0] + layer}, format ? 2 : 4, stored);
    }
    if (!address) throw EvalError{"the address of a texel outside the image"};
    EvalRegister value;
    value.fill({*address, true});
    writeResult(value);
}

void EvalRun::queryImage() {
    // A copy without the operand's swizzle, because field() counts channels of the descriptor
    // itself.
    NUR_Operand image = *inst_->src[0];
    image.swizzle = NUR_SWIZZLE_XYZW;
    // Two numbers share a word: 0x00400080 in z of the first register is a width of 128 and a
    // height of 64. An undefined word gives an undefined answer and does not throw.
    const auto field = [&](uint32_t part, uint32_t channel, bool isHigh) {
        const EvalWord word = swizzled(&image, nullptr, part)[channel];
        return EvalWord{isHigh ? word.bits >> 16 : word.bits & 0xffff, word.isDefined};
    };
    // The operand may name a register of the image, whose type says nothing about the image; the
    // variable's does.
    const uint32_t typeId =
        evalInnermostType(shader_, evalVariableOf(image.symbol)->typeId)->typeId;
    EvalRegister value;
    switch (inst_->opcode) {
        case NUR_OP_IMG_WIDTH:
        case NUR_OP_IMG_HEIGHT:
            value.fill(field(0, 2, inst_->opcode == NUR_OP_IMG_HEIGHT));
            break;
        case NUR_OP_IMG_DEPTH:
        case NUR_OP_IMG_ARRAY_SIZE:
            // Depth and number of layers share one field of the descriptor.
            value.fill(field(1, 1, false));
            break;
        case NUR_OP_IMG_ORDER:
        case NUR_OP_IMG_FORMAT:
            value.fill(field(1, 2, inst_->opcode == NUR_OP_IMG_FORMAT));
            break;
        case NUR_OP_IMG_DIM:
            value = {field(0, 2, false), field(0, 2, true)};
            if (builtinType(typeId).flags & NUR_BUILTIN_IMAGE_3D) {
                value[2] = field(1, 1, false);
                value[3] = {0, true};
            }
            break;
        default: {
            // Kernel image types are numbered from the one-dimensional one, which is 0; every
            // other image answers with all bits set.
            const bool isKernelImage = typeId >= NUR_TYPE_IMAGE1D_T && typeId <= NUR_TYPE_IMAGE3D_T;
            value.fill({isKernelImage ? typeId - NUR_TYPE_IMAGE1D_T : UINT32_MAX, true});
        }
    }
    writeResult(value);
}
