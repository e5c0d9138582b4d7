// A stand-in for the front end of an OpenGL driver: GLSL in, legacy shaders out.
//
//     legacy::installCompilers();
//     const Source sources[] = {{Stage::Vertex, vertexText}, {Stage::Fragment, fragmentText}};
//     std::vector<legacy::ShaderPtr> shaders = legacy::compile(sources);
//
// Uniforms outside any block are uniforms of the shader, under their names. A built-in function
// that is no instruction is a call into the built-in library. What goes wrong is thrown as an
// Error.
#pragma once

#include <functional>

#include "frontend.h"

namespace frontend::legacy {

struct ShaderDeleter {
    void operator()(ztSHADER* shader) const;
};
using ShaderPtr = std::unique_ptr<ztSHADER, ShaderDeleter>;

// The module's first entry point. A parameter whose direction is not known goes in and out.
ShaderPtr translate(const GlslModule& module, const PipelineState& state = {});
// One for each stage that has sources, in the order of the stages. Several sources of one stage are
// translated apart and merged, as a driver does it.
std::vector<ShaderPtr> compile(std::span<const Source> sources, const PipelineState& state = {});

// All functions of the text but main, under their plain names, in a shader of that
// ztSHADER_TYPE_*. The text may use GL_KEX_asm.
ShaderPtr compileLibrary(uint32_t shaderType, std::string text);

// The same as a ztGLSL_COMPILER.
ztSTATUS compileGlslForLibrary(uint32_t shaderType, uint32_t length, const char* text,
                               ztSHADER** shader, char** log);

// Lets the compiler compile the text of its built-in libraries.
void installCompilers();
// Gives a shader, or the Error that is thrown, as a compile callback does.
ztSTATUS answerCallback(const std::function<ShaderPtr()>& compile, ztSHADER** shader, char** log);

}  // namespace frontend::legacy
