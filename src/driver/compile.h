// What every entry point that compiles shaders needs around the pipeline.
#pragma once

#include "driver/pipeline.h"
#include "support/chunk_store.h"
#include "support/refuse.h"

namespace tzc {

// Without a chip nothing can be compiled.
ztSTATUS checkContext(const TZC_SYSTEM_CONTEXT* context);
void warnOfUnknown(uint32_t clientApi, uint32_t compileFlags);
template <class Request>
ztSTATUS checkRequest(const Request* request) {
    if (!request) return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "there is no request");
    warnOfUnknown(request->clientApi, request->compileFlags);
    return checkContext(request->systemContext);
}
ztSTATUS checkShader(const NUR_Shader* shader);
// Whether the shader has the outputs that transform feedback is to capture.
TZC_ERR checkFeedback(const NUR_Shader* shader);
// Refuses a count without a list, of a resource layout or the libraries.
TZC_ERR checkList(const void* list, uint32_t count, const char* name);

// Of one binding of a resource layout: whether there are such a type and such a set.
TZC_ERR checkBinding(const TZC_PROG_VK_BINDING& binding);
// Warns where a stage has two descriptors at one place.
void warnOfTwins(std::span<const TZC_PROG_VK_BINDING> bindings, const NUR_Shader* shader);

// A shader is compiled to code only once. A copy of one that was has code too.
TZC_ERR checkHasNoCode(const NUR_Shader* shader);
// A profile without code would pass for a success.
TZC_ERR refuseWithoutCode(uint32_t compileFlags);

// The memory, the options and the pass manager of one request.
class CompileSession {
  public:
    explicit CompileSession(TZC_COMPILE_PARAM* request);
    CompileSession(const CompileSession&) = delete;
    ~CompileSession();
    TZC_ERR begin();

    TZC_SHADER_PASS_MANAGER pm = {};

  private:
    ChunkStore chunks_;  // while it lives, pools hand their memory on to each other
    TZC_COMPILE_PARAM* request_;
    TZC_PASS_MEMORY memory_;
    TZC_OPTIONS options_;
};

// Whether the libraries of the request are there. Warns where they do nothing.
TZC_ERR checkLibraries(const TZC_COMPILE_PARAM* request);
// The libraries of a request are all linked at once, and so need one level: the highest of the
// shader's own, leastLevel, and the linkLevels of the libraries. Those whose linkLevel is lower are
// compiled to that level here. One whose linkLevel it is must come from the driver at that level.
TZC_ERR compileLibraries(const TZC_COMPILE_PARAM* request, uint32_t leastLevel);

}  // namespace tzc
