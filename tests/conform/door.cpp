// What the drivers of all doors do alike.
#include "conform/door.h"

#include "bed/chip.h"
#include "conform/texels.h"
#include "hep_chips.h"
#include "tzc/options.h"

namespace conform {

// Holds the steps around a link and a run that do not depend on the linker. Before a link,
// useChipOf sets the chip and the options of the optimizer, which are global, and
// requireInterpolation then asks that chip. After it, requireLinked turns failures into verdicts.
// For a run, fillBlock, addBuffers and addPictures turn the Bindings into input, chipWith notes
// where buffers and images lie, and takeBack uses those addresses to copy what was stored into the
// Bindings.
TZC_HW_CONFIG useChipOf(const Setup& setup) {
    // The legacy generator runs two threads at a time only as a whole, with 16 bits for everything.
    constexpr uint32_t kWhereItFits = 2, kAlways = 3;
    // As many as desktop OpenGL promises, where there are states for them.
    constexpr uint32_t kVaryings = 32;
    ztHW_CAPS caps = chips::named(setup.chip).value();
    if (ztHW_HasFeature(&caps, TZC_HW_VARYING_STATES_V2))
        caps.maxVaryingSlot = caps.maxInputs = kVaryings;
    if (setup.isMedium) ztHW_SetFeature(&caps, TZC_HW_DUAL16, true);
    // A level that the setup gives decides alone, with 0 and 1 as legacy; otherwise the chip
    // decides by its features.
    const bool isLegacy =
        setup.level ? *setup.level < 2 : !ztHW_HasFeature(&caps, TZC_HW_FULL_LINKER);
    // Both options are written for every setup, also with 0, because they outlast the call and
    // would carry over from the setup before.
    ztGetOptimizerOption()[ztOPTION_DUAL16_GIVEN] = setup.isMedium;
    ztGetOptimizerOption()[ztOPTION_DUAL16_MODE] = !setup.isMedium ? 0
                                                   : isLegacy      ? kWhereItFits
                                                                   : kAlways;
    return useCaps(caps);
}

// Asks the current chip, so useChipOf has to be called first. It searches the plain text of the
// fragment stages for the word.
void requireInterpolation(const Case& source) {
    if (ztHW_HasFeature(ztGetHWCaps(), TZC_HW_VARYING_STATES_V2)) return;
    for (const frontend::Source& each : source.sources)
        if (each.stage == frontend::Stage::Fragment &&
            each.text.find("noperspective") != std::string::npos)
            notTranslated("an input without perspective, which this chip does not have");
}

void requireLinked(ztSTATUS status, const std::string& complaint, const std::string& details) {
    // Comes before the status, so a complaint makes the case Wrong whether or not the link
    // succeeded. The reason ends before the colon: "after folding: bad use" gives "the checker
    // complains after folding", and cases that fail after the same pass share it.
    if (complaint.starts_with("after "))
        throw Verdict{Outcome::Wrong,
                      "the checker complains " + complaint.substr(0, complaint.find(':')),
                      complaint};
    if (status != ztSTATUS_OK)
        throw Verdict{Outcome::Refused, frontend::reasonFor(status), details};
}

std::vector<uint32_t> fillBlock(uint32_t byteSize, const std::vector<frontend::Member>& members,
                                const std::string& prefix, const Uniforms& uniforms) {
    constexpr std::string_view kFirst = "[0]";
    // Rounds up to whole words, so 18 bytes take 5. They start as 0, which is what members keep
    // that the application has not set.
    std::vector<uint32_t> words((byteSize + 3) / 4);
    for (const frontend::Member& member : members) {
        const std::string name = prefix + member.name;
        auto set = uniforms.find(name);
        // An array has the name of its first element too.
        if (set == uniforms.end() && name.ends_with(kFirst))
            set = uniforms.find(name.substr(0, name.size() - kFirst.size()));
        // A value may thus be stored as "weights[0]" or as "weights"; the name with the index is
        // looked up first and wins.
        if (set != uniforms.end()) member.write(set->second, words);
    }
    return words;
}

std::string bufferName(const std::string& block, uint32_t binding) {
    // A counter block and a storage buffer may both have binding 0, so counters keep the name of
    // their block, and the two do not share an entry.
    return block.starts_with(kCounters) ? block : std::to_string(binding);
}

void addBuffers(const BufferBlocks& blocks, const Bindings& bindings, EvalInput& input) {
    // Bindings know a buffer by the name from bufferName(), the input by the name of its block.
    // `blocks` leads from one to the other, here and in chipWith.
    for (const auto& [block, buffer] : blocks) {
        if (!bindings.buffers.contains(buffer)) notTranslated(kUnfilledResource, block);
        input.memory[block] = bindings.buffers.at(buffer);
    }
}

Chip chipWith(Hardware hardware, const EvalInput& input, const BufferBlocks& blocks,
              const EvalMemory& memory) {
    Chip chip = {std::move(hardware)};
    // Textures get their pictures by name; one without a picture in the input keeps what the
    // hardware came with.
    for (auto& ofStage : chip.textures)
        for (auto& [slot, texture] : ofStage)
            if (const auto found = input.pictures.find(texture.name); found != input.pictures.end())
                texture.picture = found->second;
    // What no code has asked for has no address.
    for (const auto& [name, block] : memory.blocks()) {
        // Stored under the names that Bindings use, so that takeBack can copy without knowing the
        // blocks.
        if (blocks.contains(name)) chip.buffers[blocks.at(name)] = block.address;
        if (input.imageSizes.contains(name)) chip.images[name] = block.address;
    }
    return chip;
}

void Executable::takeBack(const Chip& chip, Bindings& bindings) const {
    // Replaces the whole buffer in the bindings, so that later commands see what was stored.
    // Blocks without an address are not in these maps and keep their contents.
    for (const auto& [name, address] : chip.buffers)
        bindings.buffers[name] = chip.memory.at(address);
    // The chip holds an image packed in its format, so it is unpacked into the picture that the
    // bindings share.
    for (const auto& [name, address] : chip.images)
        takePacked(chip.memory.at(address), formatOf(name), imageOf(bindings, name));
}

// The one that a sampler or image has, or an element of an array of them.
static uint32_t unitOf(const Uniforms& uniforms, const std::string& name, uint32_t element) {
    // A unit set for this very element comes before all other ways to find one.
    const auto exact = uniforms.find(evalElementName(name, element));
    if (exact != uniforms.end()) return exact->second.at(0);
    // The first name in order that begins with "name[". If it has a second index, this is an array
    // of arrays.
    const auto inner = uniforms.lower_bound(name + "[");
    const bool hasInner = inner != uniforms.end() && inner->first.starts_with(name + "[") &&
                          inner->first.find("][") != name.npos;
    // An entry "maps[]" has the unit of the first element, and the others count on from it: with 3
    // there, element 2 has unit 5. With no entry at all the unit is 0.
    const auto declared = uniforms.find(name + "[]");
    if (!hasInner && !element && uniforms.contains(name)) return uniforms.at(name).at(0);
    if (!hasInner) return declared == uniforms.end() ? 0 : declared->second.at(0) + element;
    // Those of an array of arrays lie in the order of their names.
    auto set = inner;
    while (element-- && set != uniforms.end()) ++set;
    // `element` counts through the inner arrays: for maps[2][2], element 2 is "maps[1][0]". That
    // holds only if the names start at [0][0], and the one reached must still belong to this
    // array.
    if (inner->first != name + "[0][0]" || set == uniforms.end() ||
        !set->first.starts_with(name + "["))
        notTranslated("an array of arrays that is set in part");
    return set->second.at(0);
}

// Where the application has put nothing, a texture is black.
static std::shared_ptr<Picture> textureOf(const Bindings& bindings, const std::string& uniform,
                                          uint32_t element = 0) {
    const auto found = bindings.textures.find(unitOf(bindings.uniforms, uniform, element));
    if (found != bindings.textures.end()) return found->second;
    const McChannels black = mcFloats(0, 0, 0, 1);
    return std::make_shared<Picture>(Picture{{{{1, 1}, {black.begin(), black.end()}}}});
}

Image& imageOf(const Bindings& bindings, const std::string& uniform) {
    // Splits off the last index: "layers[1]" is element 1 of "layers", and "layers[1][2]" is
    // element 2 of "layers[1]". Without an index it is element 0.
    const size_t at = uniform.ends_with(']') ? uniform.rfind('[') : uniform.size();
    const uint32_t element = at < uniform.size() ? std::stoul(uniform.substr(at + 1)) : 0;
    const auto found =
        bindings.textures.find(unitOf(bindings.uniforms, uniform.substr(0, at), element));
    // Unlike a texture, an image needs something to be bound, as stores have to go somewhere. The
    // reference leads into the shared picture, so writing to it changes what the bindings hold,
    // although they are const here.
    if (found == bindings.textures.end()) notTranslated(kUnfilledResource, uniform);
    return found->second->levels.at(0);
}

void addPictures(const std::string& sampler, uint32_t length, const Bindings& bindings,
                 EvalInput& input) {
    // Each element adds four words to each list, so element i begins at word 4 * i.
    std::vector<uint32_t> sizes, levels, bounds;
    for (uint32_t i = 0; i < length; ++i) {
        const std::shared_ptr<Picture> picture = textureOf(bindings, sampler, i);
        input.pictures[evalElementName(sampler, i)] = picture;
        const ImageSize size = picture->levels.at(picture->firstLevel).size;
        sizes.insert(sizes.end(), {size.width, size.height, 1, 0});
        // Both ends count: levels 1 to 4 are 4 levels, and the highest that sampling may reach,
        // counted from the first, is then 3. A picture that does not use its levels is held at 0.
        const auto count = static_cast<uint32_t>(picture->lastLevel - picture->firstLevel + 1);
        levels.insert(levels.end(), {count, 1, 0, 0});
        bounds.insert(bounds.end(), {0, picture->usesLevels ? count - 1 : 0, 0, 0});
    }
    input.values[sampler + "LevelsSamples"] = levels;
    // Each linker has its own names for these.
    for (const std::string head : {"", "#"}) {
        input.values[head + sampler + "$LevelBaseSize"] = sizes;
        input.values[head + sampler + "$LodMinMax"] = bounds;
    }
    // The bare name stands for the first element, so `length` has to be at least 1.
    input.pictures[sampler] = input.pictures.at(evalElementName(sampler, 0));
}

}  // namespace conform
