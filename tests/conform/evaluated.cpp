#include "conform/evaluated.h"

#include <algorithm>

#include "bed/nur/text/shader_text.h"

namespace conform {
namespace {

constexpr uint32_t kUndefinedColor = 0x7fc00000;  // no number
constexpr char kDrawsNothing[] = "another result than the case wants, of work groups";
constexpr char kPlaceCounts[] = "16 bits in a colour that depends on what is drawn";

template <class Visit>
void forEachResource(const frontend::Program& program, Visit visit) {
    for (const frontend::Shader& shader : program.shaders())
        for (const frontend::Resource& resource : shader.resources) visit(resource);
}

// Calls visit(index, "[index]") for each element of an array, and visit(0, "") for what is none.
template <class Visit>
void forEachElement(const frontend::Resource& resource, Visit visit) {
    visit(0, "");
    for (uint32_t i = 0; i < resource.binding.arraySize; ++i) visit(i, evalElementName("", i));
}

}  // namespace

EvaluatedCase::EvaluatedCase(const Case& source, bool marksUndefined)
    : program_(frontend::compileGlsl(source.sources), source.pipeline),
      marksUndefined_(marksUndefined) {
    for (const frontend::Shader& shader : program_.shaders()) {
        if (shader.stage == frontend::Stage::Compute) notTranslated(kDrawsNothing);
        stages_.at(static_cast<size_t>(shader.stage)) = shader.nur.get();
    }
}

Drawn::Fragment EvaluatedCase::drawFragment(const Bindings& bindings, uint32_t halfSeed) const {
    if (findSymbol(stages_[Hardware::kFragment], "gl_Position")) notTranslated(kPlaceCounts);
    EvalInput input = inputFor(program_, bindings);
    input.halfSeed = halfSeed;
    const auto drawWith = [&](uint32_t seed) {
        input.seed = seed;
        const ExpectedDraw drawn = expectedDraw(stages_, input, drawFor(stages_, seed));
        const EvalResult& result = drawn.fragments.at(0);
        if (result.outputs.size() != 1) throw EvalError{"another output than one colour"};
        Drawn::Fragment fragment = {.isKilled = result.isKilled};
        std::ranges::transform(std::span(result.outputs.begin()->second).first(4),
                               fragment.colors[0].begin(), [&](const EvalWord& word) {
                                   return word.isDefined || !marksUndefined_ ? word.bits
                                                                             : kUndefinedColor;
                               });
        return fragment;
    };
    const Drawn::Fragment fragment = drawWith(0), other = drawWith(1);
    if (fragment.isKilled != other.isKilled || fragment.colors != other.colors)
        notTranslated(kPlaceCounts);
    return fragment;
}

BufferBlocks buffersOf(const frontend::Program& program) {
    BufferBlocks blocks;
    forEachResource(program, [&](const frontend::Resource& resource) {
        if (resource.binding.type != TZC_DESCRIPTOR_STORAGE_BUFFER) return;
        forEachElement(resource, [&](uint32_t index, const std::string& element) {
            blocks[resource.name + element] =
                bufferName(resource.name, resource.binding.binding + index);
        });
    });
    return blocks;
}

std::map<std::string, Image*> imagesOf(const frontend::Program& program, const Bindings& bindings) {
    std::map<std::string, Image*> images;
    forEachResource(program, [&](const frontend::Resource& resource) {
        const uint32_t type = resource.binding.type;
        if (type == TZC_DESCRIPTOR_STORAGE_IMAGE)
            forEachElement(resource, [&](uint32_t, const std::string& element) {
                images[resource.name + element] = &imageOf(bindings, resource.name + element);
            });
        else if (type != TZC_DESCRIPTOR_UNIFORM_BUFFER && type != TZC_DESCRIPTOR_STORAGE_BUFFER &&
                 type != TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER)
            notTranslated(kUnfilledResource, resource.name);
    });
    return images;
}

EvalInput inputFor(const frontend::Program& program, const Bindings& bindings) {
    EvalInput input = {.values = kScreenValues};
    for (const auto& [name, image] : imagesOf(program, bindings)) {
        input.memory[name] = image->words;
        input.imageSizes[name] = image->size;
    }
    addBuffers(buffersOf(program), bindings, input);
    forEachResource(program, [&](const frontend::Resource& resource) {
        if (resource.binding.type == TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER)
            addPictures(resource.name, resource.binding.arraySize, bindings, input);
        if (resource.binding.type != TZC_DESCRIPTOR_UNIFORM_BUFFER) return;
        const std::string& block = resource.blockName;
        forEachElement(resource, [&](uint32_t, const std::string& element) {
            input.memory[resource.name + element] =
                fillBlock(resource.byteSize, resource.members,
                          block.empty() ? "" : block + element + ".", bindings.uniforms);
        });
    });
    return input;
}

}  // namespace conform
