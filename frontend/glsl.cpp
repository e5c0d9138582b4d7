// GLSL and HLSL to SPIR-V, by glslang. For GLSL its optimiser stays off: that is the compiler's
// work. Without it HLSL may pass textures in structs, which no driver takes.
// Debian's library has it, and says so to its own build alone.
#define ENABLE_HLSL 1

#include <glslang/MachineIndependent/iomapper.h>
#include <glslang/MachineIndependent/localintermediate.h>
#include <glslang/Public/ResourceLimits.h>
#include <glslang/Public/ShaderLang.h>
#include <glslang/SPIRV/GlslangToSpv.h>

#include <algorithm>
#include <list>
#include <regex>
#include <set>

#include "frontend.h"

namespace frontend {
namespace {

// Turns GLSL and HLSL text into SPIR-V by way of glslang. GLSL passes through compile(), which
// parses the sources, groups the shaders into programs and hands these to link(), where variables
// get their places and a module is generated for each stage present. A Places map, held by the
// public function, outlives the single link, so that objects compiled one after another agree with
// the program linked before them. HLSL takes a path of its own, with a separate program for each
// entry point. startGlslang() has to run before the first shader is made, and a failure reported
// by glslang leaves through refuse() as an Error.
constexpr EShLanguage kLanguages[] = {EShLangVertex,   EShLangTessControl, EShLangTessEvaluation,
                                      EShLangGeometry, EShLangFragment,    EShLangCompute};
constexpr auto kRules = static_cast<EShMessages>(EShMsgSpvRules | EShMsgVulkanRules);
constexpr int kVulkanDialect = 100;

// The locations and bindings of a program, by stage, storage and name.
using Places = std::map<std::tuple<EShLanguage, glslang::TStorageQualifier, std::string>, int>;

// Left alone, it gives a resource that main does not reach binding 0, whoever else has that. The
// objects of a program take the places that the first link has given.
class Resolver : public glslang::TDefaultGlslIoResolver {
  public:
    Resolver(const glslang::TIntermediate& stage, Places& places)
        : TDefaultGlslIoResolver(stage), places_(places) {}

    // Marking the entry live makes the inherited resolver give it a binding of its own. The result
    // is stored in newBinding here as well, because the inherited method does not run when the
    // place is already in the map.
    int resolveBinding(EShLanguage stage, glslang::TVarEntryInfo& entry) override {
        entry.live = true;
        return entry.newBinding = placeOf(stage, entry, [&] {
                   return TDefaultGlslIoResolver::resolveBinding(stage, entry);
               });
    }
    int resolveInOutLocation(EShLanguage stage, glslang::TVarEntryInfo& entry) override {
        return entry.newLocation = placeOf(stage, entry, [&] {
                   return entry.symbol->getQualifier().patch
                              ? placeInPatch(stage, entry.symbol->getType(), entry)
                              : TDefaultGlslIoResolver::resolveInOutLocation(stage, entry);
               });
    }

  private:
    // What belongs to the whole patch has locations of its own.
    int placeInPatch(EShLanguage stage, const glslang::TType& type,
                     const glslang::TVarEntryInfo& entry) {
        // -1 asks for no new location: the text has given one, or the variable is a built-in.
        if (type.getQualifier().hasLocation() || type.isBuiltIn()) return -1;
        const auto written = places_.find(
            {EShLangTessControl, glslang::EvqVaryingOut, entry.symbol->getAccessName().c_str()});
        // An input of the evaluation stage takes the location of the control stage's output of the
        // same name. The test of the stage matters: placeOf() has already inserted the entry being
        // resolved, with the value 0, so a control output would find itself here.
        if (stage == EShLangTessEvaluation && written != places_.end()) return written->second;
        // Gives the old value and moves the counter past the variable. A mat4 that comes first
        // gets location 0 and takes four, so the next variable gets 4.
        return std::exchange(
            nextInPatch_,
            nextInPatch_ + glslang::TIntermediate::computeTypeLocationSize(type, stage));
    }

    template <class Resolve>
    int placeOf(EShLanguage stage, const glslang::TVarEntryInfo& entry, Resolve resolve) {
        // The storage is part of the key, so an input and an output of one name in the same stage
        // keep separate places. The name is copied into a std::string, since the map outlives the
        // program whose memory holds the original.
        const glslang::TStorageQualifier storage = entry.symbol->getQualifier().storage;
        const auto [place, isNew] =
            places_.try_emplace({stage, storage, entry.symbol->getAccessName().c_str()});
        // Only the first request for a key runs the resolver. Later ones, also from later links
        // with the same map, get the stored number, even if that is -1.
        if (isNew) place->second = resolve();
        return place->second;
    }

    // Belongs to the caller, and carries the places from one link to the next.
    Places& places_;
    int nextInPatch_ = 0;
};

void startGlslang() {
    // A local static is set up once, on the first call, even with several threads, and is torn
    // down when the process ends. Further calls cost nothing.
    static const struct Process {
        Process() { glslang::InitializeProcess(); }
        ~Process() { glslang::FinalizeProcess(); }
    } process;
}

// Throws the log as a BadSource error without its warnings. From "WARNING: a\nERROR: b\n" the
// first step leaves "\nERROR: b\n", and the trimming leaves "ERROR: b". A log of nothing but
// warnings becomes empty.
[[noreturn]] void refuse(std::string log) {
    static const std::regex kWarnings("(^|\\n)WARNING: [^\\n]*");
    log = std::regex_replace(log, kWarnings, "");
    log.erase(0, log.find_first_not_of('\n'));
    while (log.ends_with('\n')) log.pop_back();
    throw Error(Error::BadSource, log);
}

void parse(glslang::TShader& shader, const Source& source, EShMessages rules) {
    const char* text = source.text.c_str();
    const char* name = source.name.c_str();
    // A null for the lengths means that the strings end with a zero. glslang keeps the pointers to
    // these local variables, so the parse has to happen before this function returns.
    shader.setStringsWithLengthsAndNames(&text, nullptr, &name, 1);
    shader.setEnvInput(glslang::EShSourceGlsl, shader.getStage(), glslang::EShClientVulkan,
                       kVulkanDialect);
    // Without the OpCopyLogical of 1.4, glslang garbles a struct that comes from a block and goes
    // into a constructor.
    shader.setEnvClient(glslang::EShClientVulkan, glslang::EShTargetVulkan_1_2);
    shader.setEnvTarget(glslang::EShTargetSpv, glslang::EShTargetSpv_1_4);
    // Admits uniforms outside any block, which strict Vulkan rules refuse; glslang gathers them in
    // a block of its own.
    shader.setEnvInputVulkanRulesRelaxed();
    // Lets the text leave out bindings and locations. The numbers come later, from mapIO() in
    // link().
    shader.setAutoMapBindings(true);
    shader.setAutoMapLocations(true);
    // 450 is the version for a text without a #version line.
    if (!shader.parse(GetDefaultResources(), 450, false, rules)) refuse(shader.getInfoLog());
}

// SPIR-V has pointers for all three directions, and does not tell them apart.
void noteDirections(const glslang::TIntermediate& stage, Directions& directions) {
    glslang::TIntermAggregate* root = stage.getTreeRoot()->getAsAggregate();
    for (TIntermNode* node : root->getSequence()) {
        glslang::TIntermAggregate* function = node->getAsAggregate();
        // The root also holds things that are no functions, such as the list of linker objects.
        if (!function || function->getOp() != glslang::EOpFunction) continue;
        // glslang's name for a function includes the parameter types, so overloads get separate
        // lists.
        std::vector<ztARGUMENT_QUALIFIER>& list = directions[function->getName().c_str()];
        // The first child of a function node is the list of its parameters, in the order of
        // declaration.
        for (TIntermNode* parameter : function->getSequence()[0]->getAsAggregate()->getSequence()) {
            const glslang::TQualifier& qualifier = parameter->getAsTyped()->getQualifier();
            // An inout parameter counts as output and as input, so the output test comes first and
            // the input test then parts inout from out.
            list.push_back(!qualifier.isParamOutput() ? ztARGUMENT_IN
                           : qualifier.isParamInput() ? ztARGUMENT_INOUT
                                                      : ztARGUMENT_OUT);
        }
    }
}

// The calls of functions that the object does not define.
class ForeignCalls : public glslang::TIntermTraverser {
  public:
    // Collects the definitions before it looks at calls, so a function defined further down than
    // its call is not taken for a foreign one.
    explicit ForeignCalls(glslang::TIntermAggregate* root) {
        for (TIntermNode* node : root->getSequence())
            if (const glslang::TIntermAggregate* function = node->getAsAggregate();
                function && function->getOp() == glslang::EOpFunction)
                defined_.insert(function->getName().c_str());
        root->traverse(this);
    }
    bool visitAggregate(glslang::TVisit, glslang::TIntermAggregate* node) override {
        const std::string name = node->getName().c_str();
        // One call for each name is enough, as it shows the types and directions of the
        // parameters; emplace ignores the later ones.
        if (node->getOp() == glslang::EOpFunctionCall && !defined_.contains(name))
            calls.emplace(name, node);
        // Goes on into the children, to find calls inside the arguments of other calls.
        return true;
    }

    std::map<std::string, glslang::TIntermAggregate*> calls;

  private:
    std::set<std::string> defined_;
};

// SPIR-V has no calls into another module, so these functions get an empty body. Gives their names.
std::set<std::string> defineForeignFunctions(const glslang::TIntermediate& object) {
    constexpr long long kFirstId = 1 << 30;  // above those of all symbols
    glslang::TIntermAggregate* root = object.getTreeRoot()->getAsAggregate();
    std::set<std::string> names;
    long long id = kFirstId;
    for (const auto& [name, call] : ForeignCalls(root).calls) {
        // glslang's nodes are allocated from its memory pool and vanish with it, so nothing
        // deletes them here.
        auto* parameters = new glslang::TIntermAggregate(glslang::EOpParameters);
        for (size_t i = 0; i < call->getSequence().size(); ++i) {
            glslang::TType type;
            type.shallowCopy(call->getSequence()[i]->getAsTyped()->getType());
            // glslang would put the empty body in the place of the call.
            if (type.isStruct() && type.containsOpaque())
                throw Error(Error::NotTranslated,
                            "a texture in a struct for a function of another object");
            // The type comes from the argument, whose qualifier may say uniform or const. A
            // parameter keeps none of that, only the direction that the call has recorded.
            type.getQualifier().clear();
            type.getQualifier().storage = call->getQualifierList()[i];
            // The parameters share one name, so the id alone tells them apart. It keeps counting
            // across functions: two parameters of the first get 2^30 and 2^30 + 1, and the next
            // function starts at 2^30 + 2.
            parameters->getSequence().push_back(
                new glslang::TIntermSymbol(id++, "parameter", type));
        }
        auto* function = new glslang::TIntermAggregate(glslang::EOpFunction);
        // The full name with the parameter types, by which the call finds its function.
        function->setName(call->getName());
        function->setType(call->getType());
        function->getSequence().push_back(parameters);
        // At the front, because glslang expects the linker objects to remain the last child of the
        // root.
        root->getSequence().insert(root->getSequence().begin(), function);
        names.insert(name);
    }
    return names;
}

// Whether the text says where everything lies, so that the stages need not know each other.
bool namesAllPlaces(glslang::TShader& shader) {
    const auto hasPlace = [](TIntermNode* node) {
        const glslang::TType& type = node->getAsSymbolNode()->getType();
        // A block without a location of its own is judged by its first member. So gl_PerVertex
        // counts as placed, since its first member is a built-in.
        const glslang::TQualifier& qualifier =
            type.isStruct() && !type.getQualifier().hasLocation() && !type.getStruct()->empty()
                ? type.getStruct()->front().type->getQualifier()
                : type.getQualifier();
        if (type.getQualifier().isUniformOrBuffer())
            return type.getQualifier().hasBinding() || type.getQualifier().isPushConstant();
        const bool isVarying =
            type.getQualifier().isPipeInput() || type.getQualifier().isPipeOutput();
        // What is neither a resource nor passed between stages, such as a shared variable, needs
        // no place.
        return !isVarying || qualifier.hasLocation() || qualifier.builtIn != glslang::EbvNone;
    };
    const glslang::TIntermAggregate* objects = shader.getIntermediate()->findLinkerObjects();
    return !objects || std::ranges::all_of(objects->getSequence(), hasPlace);
}

// glslang takes each array that a control stage writes for one of the patch's vertices, and then
// finds that those of the patch itself differ from what the next stage reads.
bool agreesAfterAll(const std::string& log) {
    static const std::regex kSameArrays(
        R"re(ERROR: [^\n]*: Array sizes must be compatible:\n[^\n]*: "([^\n]*)"\n[^\n]*: "\1"\n)re");
    // Drops the complaints whose two quoted declarations are the same text, which the \1 demands.
    // If no other error is left, link() carries on although glslang has reported a failure.
    return std::regex_replace(log, kSameArrays, "").find("ERROR") == log.npos;
}

// Links the shaders as one program and appends a module for each stage present, in the order of
// kLanguages. Several shaders of one stage end up in one module. The program only points to the
// shaders, so the caller keeps them alive.
void link(std::list<glslang::TShader*> shaders, EShMessages rules, Places& places,
          std::vector<GlslModule>& modules) {
    glslang::TProgram program;
    for (glslang::TShader* shader : shaders) program.addShader(shader);
    if (!program.link(rules) && !agreesAfterAll(program.getInfoLog())) refuse(program.getInfoLog());

    // This pair matches the stages by names, as OpenGL does.
    Resolver resolver(*program.getIntermediate(shaders.front()->getStage()), places);
    glslang::TGlslIoMapper mapper;
    if (!program.mapIO(&resolver, &mapper)) refuse(program.getInfoLog());

    for (const EShLanguage language : kLanguages) {
        // Null for a stage that has no shader in this program.
        if (const glslang::TIntermediate* stage = program.getIntermediate(language)) {
            glslang::SpvOptions options;
            options.generateDebugInfo = ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL] != ztDEBUG_OFF;
            glslang::GlslangToSpv(*stage, modules.emplace_back().spirv, &options);
            noteDirections(*stage, modules.back().directions);
        }
    }
}

std::vector<GlslModule> compile(std::span<const Source> sources, EShMessages rules, Places& places,
                                bool isObject = false) {
    // The grouping below needs a first shader.
    if (sources.empty()) return {};
    startGlslang();
    // A list, since the programs hold pointers to the shaders and these must not move as more are
    // added.
    std::list<glslang::TShader> shaders;
    std::set<std::string> foreign;
    for (const Source& source : sources) {
        // The value of the stage is the index, so kLanguages must keep the order of Stage.
        glslang::TShader& shader =
            shaders.emplace_back(kLanguages[static_cast<size_t>(source.stage)]);
        parse(shader, source, rules);
        // Replaces the names of the source before, so an object is compiled with one source at a
        // time.
        if (isObject) foreign = defineForeignFunctions(*shader.getIntermediate());
    }

    const bool areApart = std::ranges::all_of(shaders, namesAllPlaces);
    std::map<EShLanguage, std::list<glslang::TShader*>> programs;
    // Vertex and fragment texts that name all places become two programs; if either leaves one
    // out, both go into a single program under the first stage's key. Modules come out in stage
    // order both ways, as the map sorts its keys and link() follows kLanguages.
    // compileGlslObjects() relies on that.
    for (glslang::TShader& shader : shaders)
        programs[areApart ? shader.getStage() : shaders.front().getStage()].push_back(&shader);
    std::vector<GlslModule> modules;
    for (const auto& [first, members] : programs) link(members, rules, places, modules);
    if (isObject) modules[0].foreign = std::move(foreign);
    return modules;
}

// Without the added flag glslang drops functions that main does not reach, and in a library or an
// object those are the ones wanted.
constexpr auto kKeepAll = static_cast<EShMessages>(kRules | EShMsgKeepUncalled);

// Each kind of register counts from 0.
void spreadRegisters(glslang::TShader& shader) {
    // Keeps t0, s0 and u0 from sharing a binding: they become 32, 64 and 96, and t3 becomes 35.
    // Constant buffers are not shifted and stay below 32. This holds for registers 0 to 31 of a
    // kind.
    constexpr uint32_t kRegistersOfAKind = 32;
    constexpr std::pair<glslang::TResourceType, uint32_t> kPlaces[] = {
        {glslang::EResTexture, 1}, {glslang::EResSampler, 2}, {glslang::EResUav, 3}};
    shader.setHlslIoMapping(true);
    for (const auto& [kind, place] : kPlaces)
        shader.setShiftBindingForSet(kind, place * kRegistersOfAKind, 0);
}

Spirv compileHlslStage(const std::string& text, const std::string& name, EShLanguage stage,
                       const char* entryPoint) {
    constexpr auto kHlslRules =
        static_cast<EShMessages>(kRules | EShMsgReadHlsl | EShMsgHlslOffsets);
    glslang::TShader shader(stage);
    const char *textBegin = text.c_str(), *nameBegin = name.c_str();
    shader.setStringsWithLengthsAndNames(&textBegin, nullptr, &nameBegin, 1);
    shader.setEnvInput(glslang::EShSourceHlsl, stage, glslang::EShClientVulkan, kVulkanDialect);
    shader.setEnvClient(glslang::EShClientVulkan, glslang::EShTargetVulkan_1_0);
    shader.setEnvTarget(glslang::EShTargetSpv, glslang::EShTargetSpv_1_0);
    // The text may hold entry points for several stages; this picks the one for the present stage.
    shader.setEntryPoint(entryPoint);
    shader.setAutoMapBindings(true);
    spreadRegisters(shader);
    if (!shader.parse(GetDefaultResources(), 500, false, kHlslRules)) refuse(shader.getInfoLog());

    glslang::TProgram program;
    program.addShader(&shader);
    if (!program.link(kHlslRules) || !program.mapIO()) refuse(program.getInfoLog());
    glslang::SpvOptions options;
    options.disableOptimizer = false;
    options.generateDebugInfo = ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL] != ztDEBUG_OFF;
    Spirv spirv;
    glslang::GlslangToSpv(*program.getIntermediate(stage), spirv, &options);
    return spirv;
}

}  // namespace

std::vector<Spirv> compileHlsl(const std::string& text, const std::string& name) {
    startGlslang();
    // In the order of kLanguages, as one index serves both.
    constexpr const char* kEntryPoints[] = {"VSMain", "HSMain", "DSMain",
                                            "GSMain", "PSMain", "CSMain"};
    std::vector<Spirv> modules;
    for (size_t stage = 0; stage < std::size(kEntryPoints); ++stage) {
        // A search in the plain text, so the name needs a space before it and the parenthesis
        // right after it: "float4 PSMain(" is found, "PSMain (" is not.
        if (text.find(std::string(" ") + kEntryPoints[stage] + "(") != text.npos)
            modules.push_back(compileHlslStage(text, name, kLanguages[stage], kEntryPoints[stage]));
    }
    if (modules.empty()) refuse(name + ": has no entry point such as PSMain");
    return modules;
}

std::vector<Spirv> compileGlsl(std::span<const Source> sources) {
    std::vector<Spirv> modules;
    for (GlslModule& module : compileGlslModules(sources))
        modules.push_back(std::move(module.spirv));
    return modules;
}

std::vector<GlslModule> compileGlslModules(std::span<const Source> sources) {
    Places places;
    return compile(sources, kRules, places);
}

GlslModule compileGlslFunctions(const Source& source) {
    Places places;
    // A single source gives exactly one module.
    return compile({&source, 1}, kKeepAll, places).at(0);
}

std::vector<GlslModule> compileGlslObjects(std::span<const Source> sources) {
    Places places;
    // Has to come first: this link of the whole program fills the places that the objects then
    // take, and gives the complete stages for wholeStage.
    const std::vector<GlslModule> linked = compile(sources, kRules, places);
    // Sorted and without duplicates, so a stage has the same position here as its module has in
    // linked.
    std::set<Stage> stages;
    for (const Source& source : sources) stages.insert(source.stage);
    std::vector<GlslModule> objects;
    // A copy, because the text may grow by an empty main, without which the object would have no
    // entry point to link.
    for (Source source : sources) {
        const bool hasMain = source.text.find("void main") != source.text.npos;
        if (!hasMain) source.text += "\nvoid main() {}\n";
        objects.push_back(std::move(compile({&source, 1}, kKeepAll, places, true).at(0)));
        objects.back().isObject = true;
        objects.back().hasMain = hasMain;
        // For sources of the stages fragment, vertex, vertex the set is {Vertex, Fragment}, so the
        // first object takes linked[1] and the others linked[0].
        objects.back().wholeStage =
            linked.at(std::distance(stages.begin(), stages.find(source.stage))).spirv;
    }
    return objects;
}

}  // namespace frontend
