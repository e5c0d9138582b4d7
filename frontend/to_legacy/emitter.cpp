// The shader as a whole, what its ids mean, and the way of each instruction to its translation.
#include "to_legacy/emitter.h"

#include <algorithm>
#include <cstring>

#include "hep.h"
#include "opencl.h"

namespace frontend::legacy {
namespace {

// Turns GLSL or SPIR-V into finished shaders and hosts the core of the Emitter. Sources are
// grouped by stage, compiled to SPIR-V modules and translated one by one; a stage with several
// objects is merged into one shader at the end. Within a module the Emitter declares variables,
// writes the functions and then expands main, while each instruction passes through a fixed chain
// of handlers until one takes it. What an id means is kept in the current frame, so nothing can be
// looked up without one. Libraries take a shorter way that writes functions only. The table is
// indexed by the value of Stage, so both must keep the same order.
constexpr uint32_t kShaderTypes[] = {ztSHADER_TYPE_VERTEX,   ztSHADER_TYPE_TCS,
                                     ztSHADER_TYPE_TES,      ztSHADER_TYPE_GEOMETRY,
                                     ztSHADER_TYPE_FRAGMENT, ztSHADER_TYPE_COMPUTE};

void setLayout(ztSHADER* shader, const spirv::StageLayout& layout, const PipelineState& state) {
    switch (layout.stage) {
        case Stage::Vertex:
            break;
        case Stage::TessControl:
            shader->layout.tcs.outputVertices = layout.outputVertices;
            // The patch size of the input is no part of the module; it comes from the state of the
            // pipeline, here and for evaluation alike.
            shader->inputPatchVertices = state.patchVertices;
            break;
        case Stage::TessEvaluation:
            shader->layout.tes = {layout.domain, layout.spacing, layout.ordering, layout.pointMode};
            shader->inputPatchVertices = state.patchVertices;
            break;
        case Stage::Geometry:
            shader->layout.geometry = {layout.invocations, layout.outputVertices,
                                       layout.inputPrimitive, layout.outputPrimitive};
            break;
        case Stage::Fragment:
            check(ztSHADER_SetEarlyFragTest(shader, layout.testsEarly));
            break;
        case Stage::Compute:
            std::ranges::copy(layout.groupSize, shader->layout.compute.localSize);
            shader->layout.compute.isSizeDeclared = true;
            break;
    }
}

// By what its #version says. A module that does not say it counts as the newest ES.
ShaderPtr constructStage(uint32_t type, const spirv::Module& module) {
    // The version is a decimal number: 450 gives major 4 and minor 5, 310 gives 3 and 1.
    const uint32_t major = module.languageVersion / 100, minor = module.languageVersion / 10 % 10;
    if (module.language == spv::SourceLanguageGLSL)
        return construct(type, ztCLIENT_GL, ztLANGUAGE_GL, ztCOMPILER_VERSION(major, minor));
    constexpr ztCLIENT_API kClients[] = {ztCLIENT_ES30, ztCLIENT_ES31, ztCLIENT_ES32};
    // The minor version picks the client: 310 leads to kClients[1], ES 3.1. Version 100 has major
    // 1 and so falls through to ES 3.2, as does any minor beyond the table.
    if (module.language == spv::SourceLanguageESSL && major == 3 && minor < std::size(kClients))
        return construct(type, kClients[minor], ztLANGUAGE_ES, ztCOMPILER_VERSION(major, minor));
    return construct(type, ztCLIENT_ES32, ztLANGUAGE_ES, ztCOMPILER_VERSION(3, 2));
}

// Without the line that asks for the extension, no declarations.
std::string withAssembly(std::string text) {
    const size_t name = text.find("#extension GL_KEX_asm");
    if (name == text.npos) return text;
    const std::string declarations = assemblyDeclarations(text);
    const auto line = std::count(text.begin(), text.begin() + name, '\n') + 1;
    return text.replace(name, text.find('\n', name) - name,
                        declarations + "#line " + std::to_string(line + 1));
}

}  // namespace

// The status is dropped, since a deleter may run while an error is already on its way and has
// nobody to report to.
void ShaderDeleter::operator()(ztSHADER* shader) const {
    (void)ztSHADER_Destroy(shader);
}

ShaderPtr construct(uint32_t type, ztCLIENT_API client, ztLANGUAGE language, uint32_t version) {
    ztSHADER* made;
    check(ztSHADER_Construct(type, &made));
    // Owned from here on, so that a failure in one of the checks below still destroys the shader.
    ShaderPtr shader(made);
    const uint32_t compiler[] = {ztCOMPILER_TYPE(language, type), version};
    check(ztSHADER_SetCompilerVersion(made, compiler));
    check(ztSHADER_SetClientApiVersion(made, client));
    return shader;
}

TZC_DI_CONTEXT* addDebugInfo(ztSHADER* shader) {
    TZC_DI_CONTEXT* info = nullptr;
    // Failure is no error here: the shader then goes without debug info and the caller gets null.
    if (tzcDIConstructContext(nullptr, nullptr, &info) == ztSTATUS_OK) {
        info->enableWord = 1;
        check(ztSHADER_SetDebugInfo(shader, info));
    }
    return info;
}

ShaderPtr translate(const GlslModule& source, const PipelineState& state) {
    const spirv::Module module(source.spirv);
    // An object may be only a piece of its stage, so its layout is read from the module of the
    // whole stage, while its code still comes from its own module.
    const spirv::StageLayout layout = source.isObject
                                          ? spirv::describeStage(spirv::Module(source.wholeStage))
                                          : spirv::describeStage(module);
    ShaderPtr shader = constructStage(kShaderTypes[static_cast<size_t>(layout.stage)], module);
    setLayout(shader.get(), layout, state);
    // Must come before the Emitter is made, whose constructor asks the shader for its debug info.
    addDebugInfo(shader.get());
    Emitter(module, shader.get(), source).emitStage(layout.stage);
    return shader;
}

std::vector<ShaderPtr> compile(std::span<const Source> sources, const PipelineState& state) {
    std::map<Stage, std::vector<size_t>> stages;
    for (size_t i = 0; i < sources.size(); ++i) stages[sources[i].stage].push_back(i);
    // Fewer stages than sources means that some stage has more than one. A vertex and two fragment
    // sources make 2 stages of 3 sources, and then all of them are compiled as objects.
    const bool hasObjects = stages.size() < sources.size();
    const std::vector<GlslModule> modules =
        hasObjects ? compileGlslObjects(sources) : compileGlslModules(sources);

    std::vector<ShaderPtr> shaders;
    size_t next = 0;
    for (const auto& [stage, positions] : stages) {
        std::vector<ShaderPtr> objects;
        std::vector<ztSHADER*> pointers;
        for (const size_t position : positions) {
            // Objects are found by the position of their source, whole modules in the order of the
            // stages. So `next` has to advance once for each stage, in the order of this map.
            objects.push_back(translate(modules[hasObjects ? position : next++], state));
            pointers.push_back(objects.back().get());
        }
        // Evaluation without a control stage gets one made from the default levels. It is pushed
        // before the evaluation shader, which keeps the result in pipeline order.
        if (stage == Stage::TessEvaluation && state.defaultLevels &&
            !stages.contains(Stage::TessControl)) {
            // `next` has already moved past the evaluation module, hence the step back.
            const GlslModule& evaluation = modules[hasObjects ? positions[0] : next - 1];
            shaders.push_back(translate(
                compileDefaultControl(hasObjects ? evaluation.wholeStage : evaluation.spirv, state),
                state));
        }
        ztSHADER* main = pointers[0];
        if (hasObjects)
            check(ztSHADER_MergeShader(static_cast<int32_t>(pointers.size()), pointers.data(),
                                       &main));
        // Merging may choose any of the objects as the one that holds the result, so its owner is
        // searched for by address. The others are destroyed when this round of the loop ends.
        shaders.push_back(std::move(*std::ranges::find(objects, main, &ShaderPtr::get)));
    }
    return shaders;
}

ShaderPtr compileLibrary(uint32_t shaderType, std::string text) {
    const bool isEmbedded = text.find("#version 4") == text.npos;
    // GLSL compiles to a module with an entry point, so a library without main gets an empty one.
    // emitLibrary never writes it.
    if (text.find("void main") == text.npos) text += "\nvoid main() {}\n";
    // Compiled as a fragment shader whatever `shaderType` is; that type only decides which shader
    // receives the functions.
    const GlslModule source =
        compileGlslFunctions({Stage::Fragment, withAssembly(std::move(text)), "library"});
    ShaderPtr shader =
        isEmbedded ? construct(shaderType, ztCLIENT_ES31, ztLANGUAGE_ES, ztCOMPILER_VERSION(3, 1))
                   : construct(shaderType, ztCLIENT_GL, ztLANGUAGE_GL, ztCOMPILER_VERSION(4, 0));
    const spirv::Module module(source.spirv);
    Emitter(module, shader.get(), source).emitLibrary();
    return shader;
}

ztSTATUS answerCallback(const std::function<ShaderPtr()>& compile, ztSHADER** shader, char** log) {
    *shader = nullptr;
    try {
        *shader = compile().release();
        // The caller owns the shader from here on, as release gave it up.
        return ztSTATUS_OK;
    } catch (const Error& error) {
        // One more byte for the terminating zero, which memcpy takes along. Without `log`, or when
        // the allocation fails, the message is lost but the status still says that it failed.
        const size_t size = std::strlen(error.what()) + 1;
        void* text;
        if (log && ztoOS_Allocate(nullptr, size, &text) == ztSTATUS_OK)
            *log = static_cast<char*>(std::memcpy(text, error.what(), size));
        return ztSTATUS_FAILED;
    }
}

ztSTATUS compileGlslForLibrary(uint32_t shaderType, uint32_t length, const char* text,
                               ztSHADER** shader, char** log) {
    return answerCallback(
        [&] {
            // Ends at the length or at the first zero byte, whichever comes first: a length of 100
            // with a zero at 40 gives 40 characters.
            return compileLibrary(shaderType, {text, strnlen(text, length)});
        },
        shader, log);
}

void installCompilers() {
    ztSetGLSLCompiler(compileGlslForLibrary);
    ztSetCLCompiler(compileOpenClForLibrary);
}

// The order decides where temps lie: variables first, then callees and other functions, and main
// last. Main is no routine but is expanded in place, so its returns become jumps to a label at the
// end.
void Emitter::emitStage(Stage stage) {
    stage_ = stage;
    if (stage == Stage::Compute) code_.requireIntegers();
    declareVariables();
    emitCallees(module_.entry);
    emitOtherFunctions();
    // Stands for the place outside all functions, since meaning and define use frame_ without
    // asking whether it is null.
    Frame outside;
    frame_ = &outside;
    // What fills variables belongs to where main begins.
    const auto& code = module_.function(module_.entry).code;
    const auto first = std::ranges::find_if(code, &Instruction::line);
    if (first != code.end()) moveToLineOf(*first);
    initializeVariables();
    // An object without main still gives its variables their first values there.
    expand(module_.entry, {});
    if (source_.hasMain) check(ztSHADER_SetFlag(code_.shader(), ztSHADER_FLAG_HAS_MAIN));
    check(ztSHADER_Pack(code_.shader()));
}

void Emitter::emitLibrary() {
    isLibrary_ = true;
    declareVariables();
    // The prologue runs at the start of main, and a library has none to run it.
    if (!prologue_.empty()) spirv::notTranslated("a variable of a library that main would fill");
    emitOtherFunctions();
    check(ztSHADER_Pack(code_.shader()));
}

// The frame comes first, then globals, then constants, which are built anew at each use. An id
// found in none of them makes the module invalid.
Meaning Emitter::meaning(Id id) {
    if (const auto found = frame_->meanings.find(id); found != frame_->meanings.end())
        return found->second;
    if (const auto found = globals_.find(id); found != globals_.end()) return found->second;
    if (const Instruction* found = module_.constant(id)) return constant(*found);
    spirv::damaged("%" + std::to_string(id) + " is used before it is defined");
}

// The sign is the operation's business; what reads the result goes by its declared type.
void Emitter::define(const Instruction& in, Meaning meaning) {
    // Pointers, texels and opaque values are stored as they are. Other values must have as many
    // registers as their type, and each one takes the format and component count declared for it.
    if (Value* result = std::get_if<Value>(&meaning); result && !resultType(in).isOpaque()) {
        const Value shapes = shapesOf(resultType(in));
        if (shapes.size() != result->size()) spirv::damaged(in.name() + " has the wrong type");
        for (size_t i = 0; i < shapes.size(); ++i)
            (*result)[i] = (*result)[i].as(shapes[i].format).components(0, shapes[i].count);
    }
    frame_->meanings.insert_or_assign(in.result, std::move(meaning));
}

uint32_t Emitter::precisionOfResult(const Instruction& in) const {
    if (!in.type) return ztPRECISION_HIGH;
    const uint32_t precision = precisionOf(module_.type(in.type), module_.isRelaxed(in.result));
    const bool isPhi = in.opcode == spv::OpPhi, isSelect = in.opcode == spv::OpSelect;
    if (precision != ztPRECISION_HIGH ||
        (!isPhi && !isSelect && in.opcode != spv::OpCompositeConstruct))
        return precision;
    // Each value of a phi has its block behind it.
    for (size_t i = isSelect; i < in.operands.size(); i += 1 + isPhi)
        if (!module_.constant(in[i])) return precision;
    return ztPRECISION_DEFAULT;
}

void Emitter::moveToLineOf(const Instruction& in) {
    notes_.enter(in);
    code_.sourceLocation = notes_.line << 16 | notes_.column;
}

void Emitter::translate(const Instruction& in) {
    moveToLineOf(in);
    spirv::workOn(in);
    // Holds for all code that this instruction makes and ends with the scope.
    const Builder::Precision own(code_, precisionOfResult(in));
    if (auto result = isLibrary_ ? std::nullopt : resourceFunction(in)) {
        if (in.result) define(in, std::move(*result));
        return;
    }
    // These three define their results themselves and return false for what is not theirs.
    if (accessMemory(in) || controlFlow(in) || accessImage(in)) return;
    // No code is needed: the copy means the same registers, or the same pointer.
    if (in.opcode == spv::OpCopyObject) return define(in, meaning(in[0]));
    if (in.opcode == spv::OpExtInst) {
        const std::string set = module_.name(in[0]);
        // Has to be asked before the next test, as this name also starts with "NonSemantic." and
        // would be skipped.
        if (set == kAssemblySet) return define(in, assemblyInstruction(in));
        if (set.starts_with("NonSemantic.")) return;
        if (set != "GLSL.std.450") spirv::notTranslated("the instructions of " + set);
    }
    if (in.opcode != spv::OpExtInst) {
        if (auto result = composite(in)) return define(in, std::move(*result));
        if (auto result = groupOperation(in)) return define(in, std::move(*result));
    }
    std::optional<Value> result = libraryFunction(in);
    if (!result) result = in.opcode == spv::OpExtInst ? builtInFunction(in) : arithmetic(in);
    if (!result) spirv::notTranslated(in.name());
    // Results of 8 or 16 bits are brought back into range before anything can read them.
    cut(*result, resultType(in));
    define(in, std::move(*result));
}

}  // namespace frontend::legacy
