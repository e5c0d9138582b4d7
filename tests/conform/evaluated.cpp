/*
 * Runs a case with the evaluator and keeps only what does not rest on chance. The constructor
 * compiles the sources and sorts the shaders by stage. Drawing and computing both build their
 * input with inputFor and then evaluate twice, with another seed or in the opposite order: a
 * fragment that differs is refused, a word that differs is marked. The maps from buffersOf and
 * imagesOf serve the input as well as the results, so that words go back to where they came from,
 * and formatOf has to pack texels alike both ways.
 */
#include "conform/evaluated.h"

#include <algorithm>

#include "bed/nur/text/shader_text.h"
#include "conform/texels.h"
#include "nur/views.h"

namespace conform {
namespace {

// Over all groups of a dispatch together: 16 groups of 1024 still run, 17 do not.
constexpr size_t kMostInvocations = 1 << 14;
constexpr char kPlaceCounts[] = "16 bits in a colour that depends on what is drawn";

template <class Visit>
void forEachResource(const frontend::Program& program, Visit visit) {
    for (const frontend::Shader& shader : program.shaders())
        for (const frontend::Resource& resource : shader.resources) visit(resource);
}

// Calls visit(index, "[index]") for each element of an array, and visit(0, "") for what is none.
template <class Visit>
void forEachElement(const frontend::Resource& resource, Visit visit) {
    // The bare name is visited for an array too: with two elements the calls are "", "[0]" and
    // "[1]", and the first two both have index 0.
    visit(0, "");
    for (uint32_t i = 0; i < resource.binding.arraySize; ++i) visit(i, evalElementName("", i));
}

}  // namespace

EvaluatedCase::EvaluatedCase(const Case& source, bool marksUndefined)
    : program_(frontend::compileGlsl(source.sources), source.pipeline),
      marksUndefined_(marksUndefined) {
    for (const frontend::Shader& shader : program_.shaders()) {
        // A kernel has no place among the stages of a draw. The pointers are borrowed from
        // program_, which has to outlive their use.
        if (shader.stage == frontend::Stage::Compute) {
            kernel_ = shader.nur.get();
            continue;
        }
        stages_.at(static_cast<size_t>(shader.stage)) = shader.nur.get();
    }
}

// The fragment is evaluated with two seeds for the made-up attributes. halfSeed is the same in
// both, so that a difference can come from the attributes but not from the choice of the 16-bit
// numbers.
Drawn::Fragment EvaluatedCase::drawFragment(const Bindings& bindings, uint32_t halfSeed) const {
    if (findSymbol(stages_[Hardware::kFragment], "gl_Position")) notTranslated(kPlaceCounts);
    EvalInput input = inputFor(program_, bindings);
    input.halfSeed = halfSeed;
    input.leavesOpen = marksUndefined_;
    const auto drawWith = [&](uint32_t seed) {
        input.seed = seed;
        const ExpectedDraw drawn = expectedDraw(stages_, input, drawFor(stages_, seed));
        const EvalResult& result = drawn.fragments.at(0);
        // No output at all is refused here as well, so that begin() below has something to point
        // to.
        if (result.outputs.size() != 1) throw EvalError{"another output than one colour"};
        Drawn::Fragment fragment = {.isKilled = result.isKilled};
        // The output needs at least four words, as first(4) asks for them.
        std::ranges::transform(std::span(result.outputs.begin()->second).first(4),
                               fragment.colors[0].begin(), [&](const EvalWord& word) {
                                   return word.isDefined || !marksUndefined_ ? word.bits
                                                                             : kUndefinedWord;
                               });
        return fragment;
    };
    const Drawn::Fragment fragment = drawWith(0), other = drawWith(1);
    // A fragment that is killed under one seed and kept under the other is refused even if its
    // colours agree.
    if (fragment.isKilled != other.isKilled || fragment.colors != other.colors)
        notTranslated(kPlaceCounts);
    return fragment;
}

// Buffers and images stay in one memory from group to group, so a later group sees what an earlier
// one has written. With isBackwards both the groups and the invocations in each are turned round.
EvalValues EvaluatedCase::runGroups(const EvalInput& input, const std::array<uint32_t, 3>& groups,
                                    bool isBackwards) const {
    const uint32_t count = groups[0] * groups[1] * groups[2];
    EvalMemory memory(kernel_, input);
    for (uint32_t i = 0; i < count; ++i) {
        // Turns a number into a place, with x running fastest: for groups of 2, 3 and 4, number 9
        // gives (1, 1, 1), as 1 + 2 * 1 + 6 * 1 = 9. If a dimension is 0, count is 0 and nothing
        // is divided by it.
        const uint32_t at = isBackwards ? count - 1 - i : i;
        std::vector<EvalInput> invocations =
            groupInputs(kernel_, inGroup(input, {at % groups[0], at / groups[0] % groups[1],
                                                 at / groups[0] / groups[1]}));
        // The size of a group is known only once its inputs are built. The check still comes
        // before the evaluation, so that too large a dispatch ends at its first group.
        if (count * invocations.size() > kMostInvocations)
            notTranslated("so many invocations for the evaluator");
        if (isBackwards) std::ranges::reverse(invocations);
        // Shared variables belong to one group, so the next must not find their old values.
        memory.forgetShared();
        for (const EvalResult& result : evaluateGroup(kernel_, invocations, memory))
            if (!result.error.empty()) throw EvalError{result.error};
    }
    return memory.contents();
}

void EvaluatedCase::compute(Bindings& bindings, const std::array<uint32_t, 3>& groups) const {
    EvalInput input = inputFor(program_, bindings);
    input.values["gl_NumWorkGroups"].assign(groups.begin(), groups.end());
    input.leavesOpen = marksUndefined_;
    // Both runs start from the same input, and bindings change only after both have ended: an
    // error in either leaves them as they were.
    const EvalValues first = runGroups(input, groups, false),
                     second = runGroups(input, groups, true);
    // Of the given words only the number counts, as each is replaced. A counter that ends at 8 in
    // both orders stays 8; a word that is 3 in one and 5 in the other becomes kUndefinedWord.
    const auto resultOf = [&](const std::string& name, std::vector<uint32_t> words) {
        for (size_t i = 0; i < words.size(); ++i) {
            const EvalWord &one = first.at(name).at(i), &other = second.at(name).at(i);
            const bool isKnown = one.isDefined && other.isDefined && one.bits == other.bits;
            words[i] = isKnown ? one.bits : kUndefinedWord;
        }
        return words;
    };
    for (const auto& [block, buffer] : buffersOf(program_))
        if (first.contains(block))
            bindings.buffers[buffer] = resultOf(block, bindings.buffers[buffer]);
    // The packed input gives the number of words, and the format is the one that inputFor packed
    // with, so that the texels unpack in the same way.
    for (const auto& [name, image] : imagesOf(program_, bindings))
        if (first.contains(name))
            takePacked(resultOf(name, input.memory.at(name)), formatOf(program_, name), *image);
}

// Without the chip's image instructions, code reads the texels as the format declares them.
uint32_t formatOf(const frontend::Program& program, const std::string& image) {
    // Taken for an image that declares no format.
    constexpr uint32_t kHalves = 10;
    const TZC_HW_CONFIG chip = {*ztGetHWCaps(), nullptr};
    for (const frontend::Shader& shader : program.shaders()) {
        // A shader whose images the chip's instructions can read has no say; if no other shader
        // has the image, the result is 0.
        if (NUR_Shader_HwSupportsImageInst(shader.nur.get(), &chip, false)) continue;
        for (const uint32_t id : tzc::idsOf(shader.nur->uniforms)) {
            const NUR_Symbol* symbol = tzc::symbolAt(shader.nur.get(), id);
            // The elements of an array share one symbol, so "image[2]" is looked up as "image".
            // Without a bracket, find gives npos and the whole name stays.
            if (symbol->kind == NUR_SYM_IMAGE &&
                image.substr(0, image.find('[')) == tzc::textAt(shader.nur.get(), symbol->nameId))
                return symbol->imageFormat ? symbol->imageFormat : kHalves;
        }
    }
    return 0;
}

BufferBlocks buffersOf(const frontend::Program& program) {
    BufferBlocks blocks;
    forEachResource(program, [&](const frontend::Resource& resource) {
        if (resource.binding.type != TZC_DESCRIPTOR_STORAGE_BUFFER) return;
        // Each element has a binding of its own, counted from that of the array: at binding 3,
        // element 2 belongs to binding 5. A block that several stages declare just sets the same
        // entry again.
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
        // Buffers and combined samplers are passed over, as inputFor fills them by other ways. A
        // kind that nothing fills is refused here, and so before the evaluator starts.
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
        input.memory[name] = asPacked(*image, formatOf(program, name));
        input.imageSizes[name] = image->size;
    }
    addBuffers(buffersOf(program), bindings, input);
    forEachResource(program, [&](const frontend::Resource& resource) {
        if (resource.binding.type == TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER)
            addPictures(resource.name, resource.binding.arraySize, bindings, input);
        if (resource.binding.type != TZC_DESCRIPTOR_UNIFORM_BUFFER) return;
        const std::string& block = resource.blockName;
        forEachElement(resource, [&](uint32_t, const std::string& element) {
            // The memory goes by the resource's name, but the uniforms by that of the block:
            // element 1 of a block Light has members that begin with "Light[1].". Without a block
            // name, the members go by their own names.
            input.memory[resource.name + element] =
                fillBlock(resource.byteSize, resource.members,
                          block.empty() ? "" : block + element + ".", bindings.uniforms);
        });
    });
    return input;
}

}  // namespace conform
