// Tessellation and geometry stages: the numbers of their layouts, and the vertices that they read.
// Those that a geometry shader emits are for vertices.cpp, and which stage has an instruction at
// all for instructions.cpp.
#include "legacy/link/handed_over/temps.h"
#include "link/states/values.h"
#include "nur/shader/stage_layout.h"
#include "support/numeric.h"
#include "tzc/nur/setters.h"

namespace tzc::tree {

// ---------------------------------------------------------------- layouts

namespace {

// The first element of an array stands for all of them.
ztSTATUS checkControlOutputs(const ztSHADER* shader) {
    constexpr uint32_t kMostOuter = 4, kMostInner = 2;
    // The first fault found ends the loop, so a shader with several of them is told of one at a
    // time.
    for (const ztOUTPUT* output : outputsOf(shader)) {
        if (output->arrayIndex) continue;
        const bool isOuter = sl::isBuiltin(output, ztBUILTIN_TESS_LEVEL_OUTER);
        const bool isLevel = isOuter || sl::isBuiltin(output, ztBUILTIN_TESS_LEVEL_INNER);
        // Levels belong to the patch and need PER_PATCH. Another output needs one of the two
        // flags, and either bit will do. The plus turns the enumerator into an integer, so that
        // both arms of the choice have an arithmetic type.
        const uint32_t kinds = isLevel ? +ztOUTPUT_FLAG_PER_PATCH
                                       : ztOUTPUT_FLAG_PER_PATCH | ztOUTPUT_FLAG_PER_VERTEX_ARRAY;
        if (!(output->flags & kinds))
            return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                              "the output '%s' of the tessellation control shader has no "
                              "ztOUTPUT_FLAG_PER_PATCH%s",
                              sl::shownName(output),
                              isLevel ? "" : ", and no ztOUTPUT_FLAG_PER_VERTEX_ARRAY either");
        // For an output that is no level this is the limit of the inner levels, and it means
        // nothing: only the test of isLevel below keeps it from being applied.
        const uint32_t most = isOuter ? kMostOuter : kMostInner;
        if (isLevel && output->arrayLength > most)
            return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                              "the tessellation control shader declares '%s' with %u elements, of "
                              "at most %u",
                              sl::shownName(output), output->arrayLength, most);
    }
    return ztSTATUS_OK;
}

// Checks the sizes of patches first, and then the outputs through checkControlOutputs, which is
// reached only if the sizes pass.
ztSTATUS checkControl(const ztSHADER* shader) {
    const uint32_t count = shader->layout.tcs.outputVertices;
    if (!count)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the tessellation control shader gives patches without vertices: "
                          "layout.tcs.outputVertices is 0");
    // A limit of 0 counts as unknown, and then no size is refused.
    const uint32_t most = ztGetGLSLCaps()->words[ztGLSL_PATCH_VERTICES];
    // The size of the incoming patches counts only with tcsInputVerticesPatched; otherwise 0
    // stands for it and cannot win the comparison.
    const uint32_t taken = shader->tcsInputVerticesPatched ? shader->inputPatchVertices : 0;
    // One comparison covers both sizes. With a limit of 32, 4 vertices given and 40 taken make 40,
    // which is refused; as 4 is within the limit, the message says "takes".
    if (!most || std::max(count, taken) <= most) return checkControlOutputs(shader);
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "the tessellation control shader %s patches of %u vertices, of at most %u",
                      count > most ? "gives" : "takes", std::max(count, taken), most);
}

ztSTATUS checkEvaluation(const ztSHADER* shader) {
    // One past the last known spacing is let through as well, so the test below must compare with
    // this and not with NUR_TESS_FRACTIONAL_ODD.
    constexpr uint32_t kNoSpacing = NUR_TESS_FRACTIONAL_ODD + 1;  // counts as equal
    // The names are bound by position: a field added to layout.tes or moved in it breaks this line
    // or silently changes what is tested. The pointMode is bound because all fields must be, and
    // is not checked.
    const auto& [mode, spacing, order, pointMode] = shader->layout.tes;
    if (mode <= NUR_TESS_ISOLINES && spacing <= kNoSpacing && order <= NUR_TESS_COUNTER_CLOCKWISE)
        return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "layout.tes of the tessellation evaluation shader has the primitiveMode %u, "
                      "the vertexSpacing %u and the ordering %u, and not all of them are known",
                      mode, spacing, order);
}

// Tests the primitives first, then whether maxVertices is declared, and the limits last, so that a
// missing declaration gets a message of its own and is not reported as too large a number.
ztSTATUS checkGeometry(const ztSHADER* shader) {
    const auto& [invocations, maxVertices, input, output] = shader->layout.geometry;
    // The output is compared with each known value, and not with an upper bound as the input is,
    // so a value that lies between the known ones is refused too.
    const bool isStrip = output == NUR_GEOMETRY_LINE_STRIP || output == NUR_GEOMETRY_TRIANGLE_STRIP;
    if (input > NUR_GEOMETRY_TRIANGLES_ADJACENCY || (!isStrip && output != NUR_GEOMETRY_POINTS))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "layout.geometry of the geometry shader has the inputPrimitive %d and "
                          "the outputPrimitive %d, and not both are known",
                          static_cast<int32_t>(input), static_cast<int32_t>(output));
    if (maxVertices == ztLAYOUT_UNDECLARED)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "layout.geometry of the geometry shader has no maxVertices");
    // Invocations may be left undeclared, unlike maxVertices. Otherwise the subtraction is
    // compared as unsigned: 0 wraps to 4294967295 and is refused, 1 becomes 0 and passes, and
    // kMostInvocations itself is the last to pass.
    const bool isCounted = invocations == ztLAYOUT_UNDECLARED || invocations - 1 < kMostInvocations;
    if (isCounted && maxVertices <= kMostEmittedVertices) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "layout.geometry of the geometry shader has %d invocations of up to %u "
                      "vertices, and may have 1 to %u of %u",
                      static_cast<int32_t>(invocations), maxVertices, kMostInvocations,
                      kMostEmittedVertices);
}

}  // namespace

// Each stage is checked by the function for its own part of the layout, as the others hold no
// values for it. Stages without such a layout pass unchecked.
ztSTATUS checkLayout(const ztSHADER* shader) {
    switch (shader->type) {
        case ztSHADER_TYPE_TCS:
            return checkControl(shader);
        case ztSHADER_TYPE_TES:
            return checkEvaluation(shader);
        case ztSHADER_TYPE_GEOMETRY:
            return checkGeometry(shader);
        default:
            return ztSTATUS_OK;
    }
}

// ---------------------------------------------------------------- vertices

namespace {

// Finds the output whose registers include the temp, or null. The subtraction is unsigned, so one
// comparison tests both ends: an output of 3 registers from temp 5 holds 5 to 7, while temp 4
// gives 4294967295 and temp 8 gives 3, and neither is below 3.
const ztOUTPUT* outputAt(const ztSHADER* shader, uint32_t temp) {
    return outputsOf(shader).find([temp](const ztOUTPUT* output) {
        return temp - output->tempIndex < sl::registerCountOf(output);
    });
}

// What the patch has once is no vertex's: there the second source is the number of a register.
ztSTATUS checkStoredElement(const ztSHADER* shader, const ztOUTPUT* output, const Source& element) {
    const uint32_t count = sl::registerCountOf(output);
    // The flag matters for an array of one element, whose register count alone looks like that of
    // a single value.
    const bool isArray = count > 1 || output->flags & ztOUTPUT_FLAG_ARRAY;
    // A constant must lie within the registers: of 4, it may be 0 to 3, and a negative one has
    // bits far too large. Any other source is known only when the shader runs, and passes if there
    // is an array to index. A single value therefore accepts the constant 0 and nothing else.
    if (element.isConstant() ? element.bits() < count : isArray) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "ATTR_ST in the %s shader names a vertex of '%s', which the patch has once: "
                      "MOV and its like write it",
                      sl::stageName(shader), sl::shownName(output));
}

// The sources may be swapped.
void warnOfStoredNumber(const ztSHADER* shader, const ztOUTPUT* output, const Inst& store) {
    // The first source is the value to store and the second the vertex. An invocation number that
    // goes to an output of floats suggests that the two changed places, but it may be meant, so
    // this only warns.
    const Source value = sl::sourceOf(store, 0);
    const ztATTRIBUTE* input =
        value.kind == ztSL_KIND_ATTRIBUTE ? attributesOf(shader).at(value.number()) : nullptr;
    if (input && sl::isBuiltin(input, ztBUILTIN_INVOCATION_ID) &&
        numbersOf(output) == Numbers::kFloats)
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "ATTR_ST in the %s shader stores the integer gl_InvocationID to '%s', of floats: "
                 "the vertex comes second",
                 sl::stageName(shader), sl::shownName(output));
}

// A control stage stores the outputs of its own vertex, whichever the instruction names.
ztSTATUS checkStoredVertex(const ztSHADER* shader, uint32_t number) {
    // The caller has refused negative numbers, so only the upper end is left to test.
    const uint32_t count = shader->layout.tcs.outputVertices;
    if (number >= count)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "ATTR_ST in the %s shader names the vertex %u, and a patch gets %u",
                          sl::stageName(shader), number, count);
    // In a patch of one vertex the number can only be 0, which is also the only invocation's, so
    // nothing differs. With 3 vertices, a constant 1 still makes each invocation write its own
    // vertex.
    if (count > 1)
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "ATTR_ST in the %s shader names the vertex %u, and writes that of its "
                 "gl_InvocationID",
                 sl::stageName(shader), number);
    return ztSTATUS_OK;
}

// How many vertices a patch or primitive has is known when the stages meet.
ztSTATUS checkLoadedVertex(const ztSHADER* shader, const Inst& load, uint32_t number) {
    const uint32_t most = ztGetGLSLCaps()->words[ztGLSL_PATCH_VERTICES];
    // The limit is one of patches, so a geometry shader passes with whatever number it names, and
    // so does any stage when the limit is 0, which means unknown.
    if (shader->type == ztSHADER_TYPE_GEOMETRY || !most || number < most) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "%s in the %s shader names the vertex %u, and a patch has at most %u",
                      nameOf(load), sl::stageName(shader), number, most);
}

}  // namespace

// Checks the second source of an ATTR_LD or ATTR_ST, which names the vertex. A store first needs
// the output behind its target, since an output of the patch gives that source another meaning.
ztSTATUS checkVertex(const ztSHADER* shader, const Inst& access) {
    const Source vertex = sl::sourceOf(access, 1);
    // Stays null for a load, and by that the last line chooses between the rules for stores and
    // those for loads.
    const ztOUTPUT* stored = nullptr;
    if (access.opcode == ztSL_ATTR_ST) {
        const uint32_t temp = sl::targetOf(access).number();
        stored = outputAt(shader, temp);
        if (!stored)
            return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                              "ATTR_ST in the %s shader stores to temp %u, which is no output's",
                              sl::stageName(shader), temp);
        // This must return before the tests of vertices, which would take the number of a register
        // for that of a vertex.
        if (stored->flags & ztOUTPUT_FLAG_PER_PATCH)
            return checkStoredElement(shader, stored, vertex);
        warnOfStoredNumber(shader, stored, access);
    }
    if (vertex.kind == ztSL_KIND_ATTRIBUTE) {
        const ztATTRIBUTE* input = attributesOf(shader).at(vertex.number());
        // An input with one value per vertex cannot say which vertex is meant, so the sources are
        // probably swapped. An input that does not exist passes here, because checkInput deals
        // with it.
        if (!input || !(input->flags & ztATTRIBUTE_FLAG_PER_VERTEX_ARRAY)) return ztSTATUS_OK;
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader takes '%s' for the number of a vertex, which comes "
                          "second",
                          nameOf(access), sl::stageName(shader), sl::shownName(input));
    }
    // What a temp or a uniform holds is not known yet; warnOfVertex looks at the instruction that
    // made such a number.
    if (!vertex.isConstant()) return ztSTATUS_OK;
    const int32_t number = static_cast<int32_t>(vertex.bits());
    // The bits are used as they are and never converted: those of 1.0 would name the vertex
    // 1065353216. Zero has the same bits in both formats and needs no test.
    if (sl::isFloat(vertex.format) && vertex.bits() && !isSmallIntegerInFloat(vertex.bits()))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader names a vertex by a float: its number is an integer",
                          nameOf(access), sl::stageName(shader));
    // Needed before the number is passed on as unsigned: checkLoadedVertex lets a geometry shader
    // name any vertex, and would accept -1 as 4294967295.
    if (number < 0)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA, "%s in the %s shader names the vertex %d",
                          nameOf(access), sl::stageName(shader), number);
    return stored ? checkStoredVertex(shader, number) : checkLoadedVertex(shader, access, number);
}

// The flags say whose an input is. In the stages that have a vertex, patch or primitive:
//
//     ATTR_LD t, v, 2           of a vertex: PER_VERTEX_ARRAY, also for gl_in.gl_Position
//     MOV     t, p              of the patch: PER_PATCH
//     MOV     t, gl_TessCoord   of the invocation: none, as for all other built-in ones
ztSTATUS checkOwner(HandedOver& handed, const Inst& inst, uint32_t which,
                    const ztATTRIBUTE* input) {
    const ztSHADER* shader = handed.shader;
    const bool isOfVertices = input->flags & ztATTRIBUTE_FLAG_PER_VERTEX_ARRAY;
    // The comparison relies on the tessellation and geometry stages standing together in the
    // enumeration, from TCS to GEOMETRY.
    if (shader->type < ztSHADER_TYPE_TCS || shader->type > ztSHADER_TYPE_GEOMETRY) {
        if (!isOfVertices) return ztSTATUS_OK;
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "%s in the %s shader reads '%s', whose ztATTRIBUTE_FLAG_PER_VERTEX_ARRAY "
                          "is for tessellation and geometry",
                          nameOf(inst), sl::stageName(shader), sl::shownName(input));
    }
    // Only the first source of an ATTR_LD is loaded from a vertex. The second gives the number,
    // and may well be a built-in input such as gl_InvocationID.
    const bool isLoaded = inst.opcode == ztSL_ATTR_LD && !which;
    // Such a read still has a meaning, that of the first vertex, so it gets a warning and goes on
    // to pass the test below.
    if (isOfVertices && inst.opcode != ztSL_ATTR_LD)
        TZC_WARN_ONCE(handed, Doubt::kNoVertex,
                      "%s in the %s shader reads '%s' of the first vertex: ATTR_LD names others",
                      nameOf(inst), sl::stageName(shader), sl::shownName(input));
    // A built-in input without flags belongs to the invocation, so a MOV may read gl_TessCoord,
    // but an ATTR_LD that names a vertex of it is refused.
    if (isOfVertices || input->flags & ztATTRIBUTE_FLAG_PER_PATCH ||
        (!isLoaded && hasBuiltinName(input)))
        return ztSTATUS_OK;
    return TZC_REFUSE(
        ztSTATUS_INVALID_DATA,
        "%s in the %s shader reads '%s', which has no "
        "ztATTRIBUTE_FLAG_PER_VERTEX_ARRAY%s",
        nameOf(inst), sl::stageName(shader), sl::shownName(input),
        shader->type == ztSHADER_TYPE_TES ? ", and no ztATTRIBUTE_FLAG_PER_PATCH either" : "");
}

void warnOfPatchSize(HandedOver& handed, const ztATTRIBUTE* input) {
    const ztSHADER* shader = handed.shader;
    // An inputPatchVertices of 0 means that none was given. Given 3 against 4 output vertices, the
    // shader sees 4 in gl_PatchVerticesIn, unless tcsInputVerticesPatched makes the 3 count.
    const uint32_t given = shader->inputPatchVertices, counted = shader->layout.tcs.outputVertices;
    if (shader->type != ztSHADER_TYPE_TCS || !given || given == counted ||
        shader->tcsInputVerticesPatched || !sl::isBuiltin(input, ztBUILTIN_PATCH_VERTICES_IN))
        return;
    TZC_WARN_ONCE(handed, Doubt::kPatchSize,
                  "gl_PatchVerticesIn is %u, as many as the tessellation control shader gives: its "
                  "inputPatchVertices, %u, do not count without ztCreateTcsInputMismatch",
                  counted, given);
}

namespace {

bool isInvocation(const ztSHADER* shader, const Source& vertex) {
    const ztATTRIBUTE* input =
        vertex.kind == ztSL_KIND_ATTRIBUTE ? attributesOf(shader).at(vertex.number()) : nullptr;
    return input && sl::isBuiltin(input, ztBUILTIN_INVOCATION_ID);
}

// Looks at the inputs that the shader has, and not at whether an instruction reads this one, so an
// unused gl_PatchVerticesIn also silences the warning.
bool asksForPatchSize(const ztSHADER* shader) {
    return attributesOf(shader).find(
        [](const ztATTRIBUTE* input) { return sl::isBuiltin(input, ztBUILTIN_PATCH_VERTICES_IN); });
}

// The vertex is a number, or that of the invocation: then the last invocation names the last one.
void warnOfVertexBeyond(HandedOver& handed, const Inst& load, const Source& vertex) {
    const ztSHADER* shader = handed.shader;
    const uint32_t count = shader->inputPatchVertices;
    // Without that flag inputPatchVertices does not count, and there is no size to compare with.
    if (shader->type != ztSHADER_TYPE_TCS || !shader->tcsInputVerticesPatched) return;
    const bool isOwn = isInvocation(shader, vertex);
    // Only a constant or gl_InvocationID tells the vertex now; anything else is left alone, as is
    // a constant in a float format.
    if (!isOwn && (!vertex.isConstant() || sl::isFloat(vertex.format))) return;
    // With 4 output vertices the invocations are 0 to 3, so patches of 3 vertices lack the vertex
    // 3. A count of 0 would wrap around here; checkControl refuses it.
    const uint32_t last = isOwn ? shader->layout.tcs.outputVertices - 1 : vertex.bits();
    // Code that asks for the size may load only what there is.
    if (last < count || asksForPatchSize(shader)) return;
    // The last invocations may jump over the load.
    if (isOwn && std::ranges::any_of(codeOf(shader), sl::isJump)) return;
    TZC_WARN_ONCE(handed, Doubt::kNoVertex,
                  "%s in the %s shader names the vertex %u of patches that have %u%s", nameOf(load),
                  sl::stageName(shader), last, count, isOwn ? ", by gl_InvocationID" : "");
}

}  // namespace

// For a load that names its vertex itself; warnOfVertex serves one that takes the number from a
// temp.
void warnOfMissingVertex(HandedOver& handed, const Inst& load) {
    warnOfVertexBeyond(handed, load, sl::sourceOf(load, 1));
}
// The maker is the instruction that wrote the number of the vertex. A MOV only hands it on, so for
// a load its source is judged as if the load named it directly.
void warnOfVertex(HandedOver& handed, const Inst& access, const Inst& maker) {
    if (access.opcode == ztSL_ATTR_LD) {
        if (maker.opcode == ztSL_MOV) warnOfVertexBeyond(handed, access, sl::sourceOf(maker, 0));
        return;
    }
    const ztOUTPUT* stored = outputAt(handed.shader, sl::targetOf(access).number());
    // A sum such as gl_InvocationID + 1 is meant for another vertex, which the store does not
    // reach. A MOV is not warned of, as it may hold the invocation's own number.
    const bool isSum = maker.opcode == ztSL_ADD || maker.opcode == ztSL_SUB;
    if (isSum && stored && !(stored->flags & ztOUTPUT_FLAG_PER_PATCH))
        TZC_WARN_ONCE(handed, Doubt::kNoVertex,
                      "ATTR_ST in the %s shader computes the number of a vertex, and writes that "
                      "of its gl_InvocationID",
                      sl::stageName(handed.shader));
}

// Compares the levels that the control stage declares and writes with those that the primitiveMode
// of the evaluation stage needs. It can do so only where both stages are at hand, and it never
// refuses.
void warnOfLevels(const HandedOver& handed, std::span<const TempNotes> temps) {
    const ztSHADER *shader = handed.shader, *evaluation = handed.evaluation;
    if (shader->type != ztSHADER_TYPE_TCS || !evaluation) return;
    const uint32_t mode = evaluation->layout.tes.primitiveMode;
    if (mode >= std::size(kTessLevels)) return;  // it comes from an earlier link
    const struct {
        int32_t id;
        uint32_t needed;
        const char* name;
    } levels[] = {{ztBUILTIN_TESS_LEVEL_OUTER, kTessLevels[mode].outer, "gl_TessLevelOuter"},
                  {ztBUILTIN_TESS_LEVEL_INNER, kTessLevels[mode].inner, "gl_TessLevelInner"}};
    for (const auto& [id, needed, name] : levels) {
        const auto isLevel = [id = id](const ztOUTPUT* output) {
            return sl::isBuiltin(output, id);
        };
        const ztOUTPUT* first = outputsOf(shader).find(isLevel);
        // A missing output counts as 0 elements. If some are needed, that is warned of below; if
        // none are, the loop over elements does not run, so the null pointer is not followed in
        // either case.
        const uint32_t count = first ? first->arrayLength : 0;
        if (count < needed) {
            TZC_WARN(ztSTATUS_INVALID_DATA,
                     "the tessellation control stage gives %u elements of %s, of which the chip "
                     "reads %u",
                     count, name, needed);
            continue;
        }
        for (uint32_t i = 0; i < needed; ++i) {
            // Each element has a register of its own and lies in its x component: with tempIndex
            // 6, element 2 is the x of temp 8.
            const uint32_t temp = first->tempIndex + i;
            // A temp without notes is passed over, since nothing is known of it. A write anywhere
            // in the notes is enough, even if some path through the code avoids it.
            if (temp >= temps.size() || temps[temp].written & ztSL_ENABLE_X) continue;
            TZC_WARN(ztSTATUS_INVALID_DATA,
                     "the tessellation control stage never writes %s[%u], which the chip reads",
                     name, i);
            // One missing element is told for each of the two built-ins, and the outer loop goes
            // on to the next.
            break;
        }
    }
}

}  // namespace tzc::tree
