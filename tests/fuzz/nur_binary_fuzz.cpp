/* Loads a shader from any bytes. What loads must be usable in every way; its file and that of its
 * copy are the same, and load again. Its graphs say what its code says, however odd that is. */
#include <stdlib.h>

#include "analysis/call_graph.h"
#include "analysis/dominators.h"
#include "analysis/reachability.h"
#include "bed/nur/checker.h"
#include "bed/nur/flow_checker.h"
#include "fuzz/nur_binary_names.h"
#include "hep_test.h"

static bool hasSoundFlow(NUR_Shader* shader) {
    TZC_MM* mm = &shader->pool.mm;
    TZC_CALL_GRAPH callGraph{};
    const bool isBuilt = !tzcNUR_BuildCallGraph(mm, shader, &callGraph) &&
                         !tzcNUR_BuildCFG(mm, shader) && !tzcNUR_BuildDomTree(shader) &&
                         !tzcNUR_BuildPostDomTree(shader) && !tzcNUR_BuildDomFrontier(shader) &&
                         !tzcNUR_BuildPostDomFrontier(shader);
    const bool isSound = !isBuilt || (checkFlow(shader).empty() && checkDominators(shader).empty());
    (void)tzcNUR_DestroyCallGraph(&callGraph);
    return isSound;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const std::string names = builtinTypeNames();
    std::string file(reinterpret_cast<const char*>(data), size);
    replaceFirst(file, kNamesMark, names);
    DriverShader shader = loadShader(file);
    if (!shader) return 0;
    if (!checkShader(shader.get()).empty()) abort();

    hepTestCaptureConsole();
    (void)tzcPrintShader(shader.get(), nullptr, "", 1);
    hepTestTakeConsole();
    const std::string saved = saveShader(shader.get());
    const DriverShader copy = copyShader(shader.get());
    shader.reset();
    if (saveShader(copy.get()) != saved) abort();
    const DriverShader again = loadShader(saved);
    if (!again || saveShader(again.get()) != saved || !hasSoundFlow(again.get())) abort();
    return 0;
}
