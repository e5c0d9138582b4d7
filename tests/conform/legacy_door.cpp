// An OpenGL driver in small: uniforms and attributes go by their names, to the places that the
// records of the linked shaders give.
#include <algorithm>

#include "bed/legacy/checker.h"
#include "bed/legacy/eval/state.h"
#include "bed/legacy/program.h"
#include "bed/nur/passes.h"
#include "builtins/library/sources.h"
#include "conform/texels.h"
#include "legacy.h"
#include "legacy/shader/opcodes.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/views.h"

namespace conform {
namespace {

using namespace tzc;

// Without the chip's image instructions, code reads the texels from memory as the format declares
// them, and takes an image that has none for one of halves.
uint32_t formatOf(const ztSHADER* shader, const ztUNIFORM* image) {
    // Indexed by imageTexelFormat, which has to be from 0 to 13; the order of the entries has to
    // follow its numbering.
    constexpr uint8_t kFormats[] = {10, 1, 10, 3, 26, 27, 4, 13, 32, 6, 7, 16, 35, 9};
    return usesImageInsts(shader) ? 0 : kFormats[image->imageTexelFormat];
}

// The float that is left in a half.
uint32_t asHalf(uint32_t word) {
    // The way there and back drops what a half cannot hold: 0.1 becomes 0.0999755859375, while 0.5
    // stays as it is.
    const uint32_t half = NUR_ConvFloat32ToFloat16(std::bit_cast<float>(word));
    return std::bit_cast<uint32_t>(NUR_ConvFloat16ToFloat32(static_cast<uint16_t>(half)));
}

// Whose precisions count.
void makeEs(ztSHADER* shader) {
    // The kind of stage is kept and only the language changes. In desktop GLSL, precision
    // qualifiers are accepted but mean nothing, so a test of medium precision needs this before
    // the link.
    const uint32_t compiler[] = {ztCOMPILER_TYPE(ztLANGUAGE_ES, shader->type),
                                 ztCOMPILER_VERSION(3, 2)};
    (void)ztSHADER_SetCompilerVersion(shader, compiler);
    (void)ztSHADER_SetClientApiVersion(shader, ztCLIENT_ES32);
}

// The oldest chips have a float in place of each integer or bool.
uint32_t asHeld(uint32_t word, uint32_t type) {
    // A float, or any word on a chip with one of the two features, passes through unchanged.
    const uint32_t format = ztTYPE_GetFormat(type);
    if (format == ztSL_FLOAT || ztHW_HasFeature(ztGetHWCaps(), TZC_HW_INTEGER) ||
        ztHW_HasFeature(ztGetHWCaps(), TZC_HW_FULL_LINKER))
        return word;
    // A double holds every integer of 32 bits, so the comparison below finds exactly those that a
    // float loses: 16777217 would become 16777216 and is refused, while 3 becomes the bits of 3.0.
    // Only a signed type reads 0xffffffff as -1.
    const double value = format == ztSL_INT ? static_cast<int32_t>(word) : double{1} * word;
    const auto held = static_cast<float>(value);
    if (held != value) notTranslated("an integer that no float holds, on a chip without integers");
    return std::bit_cast<uint32_t>(held);
}

// A linked program with what is needed to reach its variables by name. The constructor notes the
// names and types of each shader before the link, as they are declared; load and place then use
// these notes, and the records of the linked shaders, to turn bindings and vertices into what the
// chip starts with.
class OpenGlProgram final : public Executable {
  public:
    OpenGlProgram(const Case& source, uint32_t flags, const Setup& setup) {
        const std::vector<frontend::Source> sources =
            setup.hasObjects ? asObjects(source.sources) : source.sources;
        // Whatever has neither a geometry nor an evaluation stage counts as a pair, a kernel too.
        const bool isPair = std::ranges::none_of(sources, [](const frontend::Source& each) {
            return each.stage == frontend::Stage::Geometry ||
                   each.stage == frontend::Stage::TessEvaluation;
        });
        if (!isPair && flags & (ztLINK_LEGACY_CODEGEN | ztLINK_NUR_CODEGEN))
            notTranslated(kOnlyNewLinker);
        for (auto& shader : frontend::legacy::compile(sources, source.pipeline)) {
            // Comes first, so that the notes, the checker and the link all meet the shader in its
            // final language.
            if (setup.isMedium) makeEs(shader.get());
            noteUniforms(shader.get());
            const auto isHelper = [](const ztATTRIBUTE* attribute) {
                return sl::isBuiltin(attribute, ztBUILTIN_HELPER_INVOCATION);
            };
            // A test that expects true somewhere could not pass here, so the case is refused and
            // not called wrong.
            if (!ztHW_HasFeature(ztGetHWCaps(), TZC_HW_HELPER_INVOCATION) &&
                attributesOf(shader.get()).find(isHelper))
                notTranslated("gl_HelperInvocation, which is always false on this chip");
            // The first complaint ends the case, before the linker can stumble over what the front
            // end has made.
            for (const std::string& complaint : checkShader(shader.get()))
                throw Verdict{Outcome::Wrong, "the checker complains of the front end", complaint};
            program_.add(LegacyShaderPtr(shader.release()));
        }
        // Otherwise a patch counts as having as many vertices as the stage makes of it.
        if (const auto& control = program_.shaders[Hardware::kControl])
            control->tcsInputVerticesPatched = true;
        // Has to exist before the link and outlive it, as the complaint and the name of the failed
        // pass are read from it afterwards.
        const PassChecker checker;
        const ztSTATUS status = program_.link(flags);
        // The listing is made only for a link that has failed, where it shows the code as the
        // failed pass left it.
        requireLinked(status, checker.complaint,
                      status < 0 ? checker.failedPass + "\n" + listing() : "");
        if (setup.isReloaded && isPair) program_.reload();
    }

    Chip load(const Bindings& bindings, const std::array<uint32_t, 3>& groups) const override {
        EvalInput input = inputFor(bindings);
        // Names with '#' are passed over by noteUniforms, so no uniform of the case can get in the
        // way of this one.
        input.values["#num_groups"].assign(groups.begin(), groups.end());
        const LegacyDriver driver(program_, input);
        return chipWith(driver.hardware, input, buffers_, driver.blocks());
    }

    std::map<uint32_t, McChannels> place(const Vertex& vertex) const override {
        std::map<uint32_t, McChannels> byRegister;
        for (const ztATTRIBUTE* attribute : attributesOf(program_.shaders[0].get())) {
            // What the link has left without a register takes nothing from the vertex.
            if (!(attribute->flags & ztATTRIBUTE_FLAG_ENABLED) || attribute->inputIndex < 0)
                continue;
            const auto given = vertex.find(attribute->name);
            for (uint32_t i = 0; i < sl::registerCountOf(attribute); ++i) {
                // The value that OpenGL gives an attribute that is not set. It goes in first and
                // stays for each register that the vertex has no words for, whether the name is
                // missing or the given columns run out.
                McChannels& value = byRegister[attribute->inputIndex + i] = mcFloats(0, 0, 0, 1);
                if (given == vertex.end() || i >= given->second.size()) continue;
                std::ranges::transform(given->second[i], value.begin(), [&](uint32_t word) {
                    return asHeld(word, attribute->type);
                });
            }
        }
        return byRegister;
    }

    std::string listing() const override { return program_.listing(); }

  private:
    // Hides the function of the same name, which noteUniforms therefore calls with its namespace.
    // An image that was not noted makes at() throw.
    uint32_t formatOf(const std::string& image) const override { return images_.at(image); }

    struct Uniform {
        uint32_t type, length;
        bool hasHalves;  // though its registers have floats
    };

    // Runs once for each shader and sorts its uniforms by kind, since each kind is filled in
    // another way: images and samplers from pictures, members of blocks into memory, the rest into
    // registers. A uniform that several stages share sets the same entry again.
    void noteUniforms(const ztSHADER* shader) {
        for (const ztSTORAGE_BLOCK* block : storageBlocksOf(shader))
            if (block->name[0] != '#')
                buffers_[block->name] = bufferName(block->name, block->bindingPoint);
        for (const ztUNIFORM* uniform : uniformsOf(shader)) {
            if (uniform->name[0] == '#' || !sl::hasTypeId(uniform)) continue;
            if (sl::typeInfoOf(uniform).category == ztCATEGORY_IMAGE) {
                // Each element of an array gets its own entry, such as "image[0]", as each is
                // bound to an image of its own.
                const bool isArray = uniform->flags & ztUNIFORM_FLAG_ARRAY;
                for (int32_t i = 0; i < (isArray ? uniform->arrayLength : 1); ++i)
                    images_[isArray ? evalElementName(uniform->name, i) : uniform->name] =
                        conform::formatOf(shader, uniform);
            } else if (sl::isSampler(uniform)) {
                // The length may be below 1 for what is no array, but there is always one to fill.
                samplers_[uniform->name] = std::max(uniform->arrayLength, 1);
            } else if (uniform->category == ztUNIFORM_BLOCK_MEMBER) {
                noteMember(uniformBlocksOf(shader).at(uniform->blockIndex), uniform);
            } else if (uniform->category == ztUNIFORM_NORMAL) {
                // Adding 0u makes the length unsigned, as braces do not allow an int to be
                // narrowed into the field.
                uniforms_[uniform->name] = {uniform->type, std::max(uniform->arrayLength, 1) + 0u,
                                            uniform->imageFormat == ztSL_FLOAT16};
            }
        }
    }

    // One for each element of an array.
    void noteMember(const ztUNIFORM_BLOCK* block, const ztUNIFORM* uniform) {
        const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(uniform);
        std::string name = uniform->name;
        // The record has the instance's name before the dot but the application uses the block's:
        // for a block Light with the instance l, "l.color" becomes "Light.color". With an instance
        // name, the member's name has to contain a dot.
        if (block->blockFlags & ztBLOCK_FLAG_HAS_INSTANCE_NAME)
            name = block->name + name.substr(name.find('.'));
        Block& noted = blocks_[block->name];
        noted.byteSize = block->byteSize;
        const EvalFormat format = evalFormatOf(uniform->imageFormat & ztUNIFORM_FORMAT_MASK);
        // Element i lies i strides behind the first: with offset 16 and stride 16, element 2 is at
        // 48.
        for (int32_t i = 0; i < std::max(uniform->arrayLength, 1); ++i) {
            noted.members.push_back(
                {.name = uniform->flags & ztUNIFORM_FLAG_ARRAY ? evalElementName(name, i) : name,
                 .shape = {format.isFloat() ? frontend::Shape::Float : frontend::Shape::Int,
                           type.components, type.rows},
                 .offset = static_cast<uint32_t>(uniform->offset + i * uniform->elementStride),
                 .matrixStride = static_cast<uint32_t>(uniform->vectorStride),
                 .isRowMajor = static_cast<bool>(uniform->stageBits.isRowMajor),
                 .width = format.width});
        }
    }

    // A register has four words. What the application has not set is 0.
    EvalInput inputFor(const Bindings& bindings) const {
        EvalInput input = {.values = kScreenValues};
        for (const auto& [name, format] : images_) {
            const Image& image = imageOf(bindings, name);
            input.memory[name] = asPacked(image, format);
            input.imageSizes[name] = image.size;
        }
        addBuffers(buffers_, bindings, input);
        for (const auto& [name, length] : samplers_) addPictures(name, length, bindings, input);
        // The records have one dimension for all.
        for (const auto& [name, value] : bindings.uniforms)
            if (name.find("][") != name.npos && blocks_.contains(name.substr(0, name.find('.'))))
                notTranslated("an array of arrays that is set in part");
        // The prefix is empty, as noteMember has already put the block's name into the names of
        // the members where it is needed.
        for (const auto& [name, block] : blocks_)
            input.memory[name] = fillBlock(block.byteSize, block.members, "", bindings.uniforms);
        for (const auto& [name, uniform] : uniforms_) {
            const ztSHADER_TYPE_INFO& type = sl::typeInfo(uniform.type);
            std::vector<uint32_t>& words = input.values[name];
            // Each row takes a whole register, however few components it has: an array of two mat3
            // gets 4 * 3 * 2 = 24 words.
            words.resize(4 * type.rows * uniform.length);
            for (uint32_t element = 0; element < uniform.length; ++element) {
                auto set = bindings.uniforms.find(evalElementName(name, element));
                // The first element may be set by the bare name too, but "name[0]" is looked up
                // first and wins.
                if (set == bindings.uniforms.end() && !element) set = bindings.uniforms.find(name);
                if (set == bindings.uniforms.end()) continue;
                // Words beyond the size of one element are ignored.
                for (size_t i = 0; i < set->second.size() && i < type.rows * type.components; ++i) {
                    // Goes to the register of the row and then to the component: for element 1 of
                    // a mat3 array, word 4 is component 1 of row 1 and lands at 4 * (3 + 1) + 1 =
                    // 17.
                    words[4 * (element * type.rows + i / type.components) + i % type.components] =
                        uniform.hasHalves ? asHalf(set->second[i])
                                          : asHeld(set->second[i], uniform.type);
                }
            }
        }
        return input;
    }

    struct Block {
        uint32_t byteSize;
        std::vector<frontend::Member> members;
    };

    LegacyProgram program_;
    std::map<std::string, uint32_t> samplers_;  // and how many each array has
    std::map<std::string, Block> blocks_;
    BufferBlocks buffers_;
    std::map<std::string, Uniform> uniforms_;  // as they were declared
    std::map<std::string, uint32_t> images_;   // and their formats
};

}  // namespace

// Sets up the chip, the limits and the level, and then builds the program. As the constructor
// compiles and links, a refusal or a wrong link comes out of this call and not out of a later
// load.
std::unique_ptr<Executable> linkAsOpenGl(const Case& source, const Setup& setup) {
    const TZC_HW_CONFIG chip = useChipOf(setup);
    requireInterpolation(source);
    // The platform promises less than the chip can do.
    ztGetGLSLCaps()->words[ztGLSL_WORK_GROUP_INVOCATIONS] = chip.caps.maxWorkGroupSize;
    // What the chip takes if the case is not run at a given level.
    const uint32_t usual =
        ztHW_HasFeature(&chip.caps, TZC_HW_FULL_LINKER) ? ztNURCG_FULL_LINKER : ztNURCG_NUR;
    uint32_t flags = useLevel(setup.level.value_or(usual));
    // The changes come after useLevel, whose flags they start from.
    if (setup.isPlain) flags &= ~uint32_t{ztLINK_OPTIMIZE};
    if (setup.isRobust) flags |= ztLINK_ROBUST_ACCESS;
    return std::make_unique<OpenGlProgram>(source, flags, setup);
}

}  // namespace conform
