// Joining the shaders of one stage, its objects, into the one with main: first what they declare
// outside their functions, and then each function that it only declares, from the object that
// defines it.
#include "config/gates.h"
#include "legacy/shader/code/builder.h"
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/merge/array_lengths.h"
#include "legacy/shader/merge/function_copy.h"
#include "legacy/shader/merge/initializers.h"
#include "legacy/shader/merge/interface.h"
#include "legacy/shader/merge/shared_variables.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/shader.h"
#include "legacy/shader/views.h"
#include "support/destroyed.h"
#include "tzc/legacy/merge.h"

using namespace tzc;

namespace {

using Shaders = Members<ztSHADER>;

ztSTATUS complain(const char* text) {
    ztoOS_Print("%s", text);
    return ztSTATUS_INVALID_DATA;
}

ztSTATUS findMain(Shaders shaders, ztSHADER** main) {
    const ztSHADER* first = nullptr;
    for (ztSHADER* shader : shaders) {
        if (!first) first = shader;
        if (shader->type != first->type)
            return complain("ERROR: cannot merge shaders of different types\n");
        if (!(shader->flags & ztSHADER_FLAG_HAS_MAIN)) continue;
        if (*main) return complain("ERROR: more than one main functions are defined.\n");
        *main = shader;
    }
    return *main ? ztSTATUS_OK
                 : complain("ERROR: no main shader is defined, which has ztSHADER_FLAG_HAS_MAIN\n");
}

// Who has not declared the word takes it from the other.
bool reconcile(uint32_t& one, uint32_t& other) {
    if (one == ztLAYOUT_UNDECLARED) one = other;
    if (other == ztLAYOUT_UNDECLARED) other = one;
    return one == other;
}

// Such a layout is as ztSHADER_Construct leaves it: any that is declared has an invocation.
bool isUntouched(const ztGEOMETRY_LAYOUT& layout) {
    return !layout.invocations && !layout.maxVertices && !layout.inputPrimitive &&
           !layout.outputPrimitive;
}

ztSTATUS reconcileGeometry(Shaders shaders, ztGEOMETRY_LAYOUT& main) {
    for (ztSHADER* shader : shaders) {
        ztGEOMETRY_LAYOUT& other = shader->layout.geometry;
        if (isUntouched(other)) continue;
        if (isUntouched(main)) main = other;
        // Of two counts that of main stands.
        if (main.invocations == ztLAYOUT_UNDECLARED) main.invocations = other.invocations;
        if (!reconcile(main.inputPrimitive, other.inputPrimitive))
            return complain("ERROR: mismatched input layout of geometry shader\n");
        if (!reconcile(main.outputPrimitive, other.outputPrimitive) ||
            !reconcile(main.maxVertices, other.maxVertices))
            return complain("ERROR: mismatched output layout of geometry shader\n");
    }
    if (main.inputPrimitive == ztLAYOUT_UNDECLARED)
        return complain("ERROR: no input layout is defined for geometry shader\n");
    // Where only one of the two is missing, the link names it.
    if (main.outputPrimitive == ztLAYOUT_UNDECLARED && main.maxVertices == ztLAYOUT_UNDECLARED)
        return complain("ERROR: no output layout is defined for geometry shader\n");
    return ztSTATUS_OK;
}

void takeIfMissing(uint32_t& own, uint32_t other) {
    if (!own) own = other;
}

// Front ends may leave the size as ztSHADER_Construct has set it.
bool haveTwoSizes(const ztSTAGE_LAYOUT& one, const ztSTAGE_LAYOUT& other) {
    const auto isChosen = [](const ztSTAGE_LAYOUT& layout) {
        return layout.compute.isSizeDeclared &&
               std::ranges::any_of(layout.compute.localSize,
                                   [](uint32_t size) { return size != 1; });
    };
    return isChosen(one) && isChosen(other) &&
           !std::ranges::equal(one.compute.localSize, other.compute.localSize);
}

// Any object may declare how the stage works, and each a part of it. Outside geometry shaders 0
// stands for what is not declared. It may also be a value, such as triangles, but then no other
// object may declare another one.
ztSTATUS reconcileLayouts(Shaders shaders, ztSHADER* main) {
    ztSTAGE_LAYOUT& own = main->layout;
    if (main->type == ztSHADER_TYPE_GEOMETRY) return reconcileGeometry(shaders, own.geometry);
    if (main->type == ztSHADER_TYPE_COMPUTE && sl::areSharedUnlisted(shaders))
        return complain(
            "ERROR: several objects use shared variables, so the block needs members\n");
    for (const ztSHADER* shader : shaders) {
        const ztSTAGE_LAYOUT& other = shader->layout;
        if (main->type == ztSHADER_TYPE_COMPUTE && haveTwoSizes(own, other))
            return complain("ERROR: two objects declare work groups of different sizes\n");
        // ztSHADER_Construct sets it; a front end clears it in an object that declares no size.
        if (main->type == ztSHADER_TYPE_COMPUTE && !own.compute.isSizeDeclared)
            own.compute = other.compute;
        if (main->type == ztSHADER_TYPE_TCS)
            takeIfMissing(own.tcs.outputVertices, other.tcs.outputVertices);
        if (main->type == ztSHADER_TYPE_TES) {
            takeIfMissing(own.tes.primitiveMode, other.tes.primitiveMode);
            takeIfMissing(own.tes.vertexSpacing, other.tes.vertexSpacing);
            takeIfMissing(own.tes.ordering, other.tes.ordering);
            takeIfMissing(own.tes.pointMode, other.tes.pointMode);
        }
    }
    return ztSTATUS_OK;
}

void dumpIncoming(const ztSHADER* shader) {
    char title[64];
    uint32_t length = 0;
    (void)ztoOS_PrintStrSafe(title, sizeof title, &length, "Incoming %s Shader",
                             sl::shaderTypeName(shader->type));
    sl::dumpTitled(nullptr, title, shader);
}

// Nobody has to declare what main defines itself, so the Resolver does not see a second body.
void warnOfSecondBody(const ztSHADER* main, Shaders shaders) {
    for (const ztSHADER* shader : shaders)
        for (const ztFUNCTION* function : functionsOf(shader)) {
            if (shader == main || !function->codeLength || sl::isFromBuiltinLibrary(function))
                continue;
            const ztFUNCTION* own = sl::functionByName(main, sl::nameOf(function));
            if (!own || !own->codeLength) continue;
            return TZC_WARN(
                ztSTATUS_INVALID_DATA,
                "two of the objects define the function '%s', and all go on with that of main",
                function->name);
        }
}

// Brings in what the other objects declare outside their functions, and the code that gives their
// variables their first values.
ztSTATUS joinObjects(ztSHADER* shader, Shaders shaders) {
    // Before the first object is joined, since a longer array gets other temps.
    for (const ztSHADER* object : shaders) TZC_TRY(sl::lengthenArrays(shader, object));
    for (ztSHADER* object : shaders) {
        if (object == shader) continue;
        if (sl::hasLabels(object)) TZC_TRY(ztSHADER_Pack(object));
        TZC_TRY(sl::moveSharedMemory(shader, object));
        ztLIB_LINK_MAP* map = ztSHADER_GetLibLinkMap(object, shader);
        if (!map) return ztSTATUS_FAILED;
        TZC_TRY(sl::joinInterface(shader, object, map));
        std::span<ztSL_INSTRUCTION> initializers;
        TZC_TRY(sl::copyInitializers(shader, object, &initializers));
        sl::handOnSharedAddress(shader, object, initializers);
    }
    return ztSTATUS_OK;
}

// Finds the functions that a shader only declares, and copies them in.
class Resolver {
  public:
    // What the shaders define now counts; copies that they get on the way do not.
    ztSTATUS collect(Shaders shaders) {
        for (ztSHADER* shader : shaders)
            for (const ztFUNCTION* function : functionsOf(shader))
                if (!(function->flags & ztFUNCTION_FLAG_EXTERN) && function->codeLength)
                    TZC_TRY(definitions_.push({shader, function}));
        return ztSTATUS_OK;
    }

    ztSTATUS _ztSHADER_ResolveExternFunctions(ztSHADER* shader, Shaders shaders) {
        sl::closeInstruction(shader);
        // This only checks, before anything is changed: a function that no shader defines, or
        // several do, is an error. The copying below would miss one that comes in with its caller.
        ztSHADER* definer;
        for (const ztFUNCTION* function : functionsOf(shader))
            if (function->flags & ztFUNCTION_FLAG_EXTERN)
                TZC_TRY(findDefiner(shader, function, &definer));

        TZC_TRY(joinObjects(shader, shaders));

        // A copy may bring further declarations with it.
        for (uint32_t i = 0; i < shader->functionCount; ++i) {
            const ztFUNCTION* function = shader->functions[i];
            if (!function || !(function->flags & ztFUNCTION_FLAG_EXTERN)) continue;
            TZC_TRY(findDefiner(shader, function, &definer));
            if (const ztFUNCTION* defined = sl::functionByName(definer, function->name))
                sl::warnOfQualifiers(function, defined);
            TZC_TRY(_ztSHADER_CopyFunction(shader, definer, function->name, nullptr));
        }
        TZC_TRY(ztSHADER_Pack(shader));
        shader->flags &= ~uint32_t{ztSHADER_FLAG_EXTERN_FUNCTIONS};
        return ztSHADER_AnalyzeFunctions(shader, /*checkMain=*/true);
    }

  private:
    struct Definition {
        ztSHADER* shader;
        const ztFUNCTION* function;
    };

    ztSTATUS findDefiner(const ztSHADER* shader, const ztFUNCTION* declared,
                         ztSHADER** definer) const {
        uint32_t count = 0;
        for (const auto& [other, function] : definitions_) {
            if (other == shader || sl::nameOf(function) != sl::nameOf(declared)) continue;
            TZC_TRY(sl::checkForOverloads(other, function));
            *definer = other;
            ++count;
        }
        if (count == 1) return ztSTATUS_OK;
        ztoOS_Print("ERROR: function %s is %s\n", declared->name,
                    count ? "redefined" : "undefined");
        return ztSTATUS_INVALID_DATA;
    }

    sl::Scratch<Definition> definitions_;
};

}  // namespace

ztSTATUS ztSHADER_MergeShader(int32_t count, ztSHADER* const* array, ztSHADER** merged) {
    if (!merged || (count > 0 && !array)) return ztSTATUS_INVALID_ARGUMENT;
    const Shaders shaders(array, std::max(count, 0));
    *merged = nullptr;
    for (const ztSHADER* shader : shaders) TZC_TRY(checkNotDestroyed(shader));
    TZC_TRY(findMain(shaders, merged));
    ztSHADER* main = *merged;
    TZC_TRY(reconcileLayouts(shaders, main));
    if (count == 1) {
        if (!(main->flags & ztSHADER_FLAG_EXTERN_FUNCTIONS)) return ztSTATUS_OK;
        const ztFUNCTION* missing = functionsOf(main).find(
            [](const ztFUNCTION* function) { return function->flags & ztFUNCTION_FLAG_EXTERN; });
        ztoOS_Print("ERROR: undefined function %s\n", missing ? missing->name : "");
        return ztSTATUS_INVALID_DATA;
    }
    for (const ztSHADER* shader : shaders)
        if (ztSHADER_DumpCodeGenVerbose(shader)) dumpIncoming(shader);

    const OneWarningOfEachKind warnings;
    warnOfSecondBody(main, shaders);
    Resolver resolver;
    TZC_TRY(resolver.collect(shaders));
    const ztSTATUS status = resolver._ztSHADER_ResolveExternFunctions(main, shaders);
    for (ztSHADER* shader : shaders) {
        ztSHADER_FreeLibLinkMaps(shader);
        if (shader != main) shader->flags |= ztSHADER_FLAG_MERGED;
    }
    if (!failed(status) && ztSHADER_DumpCodeGenVerbose(main))
        sl::dumpShader(nullptr, "Shader after merging", main);
    return status;
}
