// GLSL to SPIR-V, by glslang. Its optimiser stays off: that is the compiler's work.
#include <glslang/MachineIndependent/iomapper.h>
#include <glslang/MachineIndependent/localintermediate.h>
#include <glslang/Public/ResourceLimits.h>
#include <glslang/Public/ShaderLang.h>
#include <glslang/SPIRV/GlslangToSpv.h>

#include <algorithm>
#include <list>

#include "frontend.h"

namespace frontend {
namespace {

constexpr EShLanguage kLanguages[] = {EShLangVertex,   EShLangTessControl, EShLangTessEvaluation,
                                      EShLangGeometry, EShLangFragment,    EShLangCompute};
constexpr auto kRules = static_cast<EShMessages>(EShMsgSpvRules | EShMsgVulkanRules);
constexpr int kVulkanDialect = 100;

// Left alone, it gives a resource that main does not reach binding 0, whoever else has that.
struct Resolver : glslang::TDefaultGlslIoResolver {
    using TDefaultGlslIoResolver::TDefaultGlslIoResolver;
    int resolveBinding(EShLanguage stage, glslang::TVarEntryInfo& entry) override {
        entry.live = true;
        return TDefaultGlslIoResolver::resolveBinding(stage, entry);
    }
};

void startGlslang() {
    static const struct Process {
        Process() { glslang::InitializeProcess(); }
        ~Process() { glslang::FinalizeProcess(); }
    } process;
}

[[noreturn]] void refuse(std::string log) {
    while (log.ends_with('\n')) log.pop_back();
    throw Error(Error::BadSource, log);
}

void parse(glslang::TShader& shader, const Source& source, EShMessages rules) {
    const char* text = source.text.c_str();
    const char* name = source.name.c_str();
    shader.setStringsWithLengthsAndNames(&text, nullptr, &name, 1);
    shader.setEnvInput(glslang::EShSourceGlsl, shader.getStage(), glslang::EShClientVulkan,
                       kVulkanDialect);
    // Without the OpCopyLogical of 1.4, glslang garbles a struct that comes from a block and goes
    // into a constructor.
    shader.setEnvClient(glslang::EShClientVulkan, glslang::EShTargetVulkan_1_2);
    shader.setEnvTarget(glslang::EShTargetSpv, glslang::EShTargetSpv_1_4);
    shader.setEnvInputVulkanRulesRelaxed();
    shader.setAutoMapBindings(true);
    shader.setAutoMapLocations(true);
    if (!shader.parse(GetDefaultResources(), 450, false, rules)) refuse(shader.getInfoLog());
}

// SPIR-V has pointers for all three directions, and does not tell them apart.
void noteDirections(const glslang::TIntermediate& stage, Directions& directions) {
    glslang::TIntermAggregate* root = stage.getTreeRoot()->getAsAggregate();
    for (TIntermNode* node : root->getSequence()) {
        glslang::TIntermAggregate* function = node->getAsAggregate();
        if (!function || function->getOp() != glslang::EOpFunction) continue;
        std::vector<ztARGUMENT_QUALIFIER>& list = directions[function->getName().c_str()];
        for (TIntermNode* parameter : function->getSequence()[0]->getAsAggregate()->getSequence()) {
            const glslang::TQualifier& qualifier = parameter->getAsTyped()->getQualifier();
            list.push_back(!qualifier.isParamOutput() ? ztARGUMENT_IN
                           : qualifier.isParamInput() ? ztARGUMENT_INOUT
                                                      : ztARGUMENT_OUT);
        }
    }
}

// Whether the text says where everything lies, so that the stages need not know each other.
bool namesAllPlaces(glslang::TShader& shader) {
    const auto hasPlace = [](TIntermNode* node) {
        const glslang::TType& type = node->getAsSymbolNode()->getType();
        const glslang::TQualifier& qualifier =
            type.isStruct() && !type.getQualifier().hasLocation() && !type.getStruct()->empty()
                ? type.getStruct()->front().type->getQualifier()
                : type.getQualifier();
        if (type.getQualifier().isUniformOrBuffer())
            return type.getQualifier().hasBinding() || type.getQualifier().isPushConstant();
        const bool isVarying =
            type.getQualifier().isPipeInput() || type.getQualifier().isPipeOutput();
        return !isVarying || qualifier.hasLocation() || qualifier.builtIn != glslang::EbvNone;
    };
    const glslang::TIntermAggregate* objects = shader.getIntermediate()->findLinkerObjects();
    return !objects || std::ranges::all_of(objects->getSequence(), hasPlace);
}

void link(std::list<glslang::TShader*> shaders, EShMessages rules,
          std::vector<GlslModule>& modules) {
    glslang::TProgram program;
    for (glslang::TShader* shader : shaders) program.addShader(shader);
    if (!program.link(rules)) refuse(program.getInfoLog());

    // This pair matches the stages by names, as OpenGL does.
    Resolver resolver(*program.getIntermediate(shaders.front()->getStage()));
    glslang::TGlslIoMapper mapper;
    if (!program.mapIO(&resolver, &mapper)) refuse(program.getInfoLog());

    for (const EShLanguage language : kLanguages) {
        if (const glslang::TIntermediate* stage = program.getIntermediate(language)) {
            glslang::GlslangToSpv(*stage, modules.emplace_back().spirv);
            noteDirections(*stage, modules.back().directions);
        }
    }
}

std::vector<GlslModule> compile(std::span<const Source> sources, EShMessages rules) {
    if (sources.empty()) return {};
    startGlslang();
    std::list<glslang::TShader> shaders;
    for (const Source& source : sources)
        parse(shaders.emplace_back(kLanguages[static_cast<size_t>(source.stage)]), source, rules);

    const bool areApart = std::ranges::all_of(shaders, namesAllPlaces);
    std::map<EShLanguage, std::list<glslang::TShader*>> programs;
    for (glslang::TShader& shader : shaders)
        programs[areApart ? shader.getStage() : shaders.front().getStage()].push_back(&shader);
    std::vector<GlslModule> modules;
    for (const auto& [first, members] : programs) link(members, rules, modules);
    return modules;
}

}  // namespace

std::vector<Spirv> compileGlsl(std::span<const Source> sources) {
    std::vector<Spirv> modules;
    for (GlslModule& module : compileGlslModules(sources))
        modules.push_back(std::move(module.spirv));
    return modules;
}

std::vector<GlslModule> compileGlslModules(std::span<const Source> sources) {
    return compile(sources, kRules);
}

GlslModule compileGlslFunctions(const Source& source) {
    return compile({&source, 1}, static_cast<EShMessages>(kRules | EShMsgKeepUncalled)).at(0);
}

}  // namespace frontend
