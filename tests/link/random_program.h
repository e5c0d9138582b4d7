// Random programs in text: the same for the same seed.
#pragma once

#include <bit>
#include <random>
#include <string>
#include <vector>

#include "bed/nur/random/shader.h"

// Two random shaders that share their uniforms, with the fragment stage fed by the vertex stage.
inline std::vector<std::string> randomPairText(uint32_t seed, RandomShaderOptions options = {}) {
    // Replaces the last occurrence of `from`. If `from` is missing, rfind gives npos and
    // std::string::replace throws std::out_of_range, so text that no longer holds the pattern
    // can't slip through unpatched.
    const auto replace = [](std::string& text, const std::string& from, const std::string& to) {
        text.replace(text.rfind(from), from.size(), to);
    };
    options.stage = NUR_SHADER_VERTEX;
    // Both stages get the same options but for the stage; the fragment stage takes ~seed below, so
    // its random stream is another one, yet still fixed by the one seed.
    std::string vertex = randomShaderText(seed, options);
    // Jumps may hang on the float input, so it must arrive exactly.
    replace(vertex, "vec4 out gl_Position;",
            "vec4 out gl_Position;\nvec4 out layout(location=20) fout;\n"
            "ivec4 out layout(location=21) flat iout;");
    // The copies go in right before the last ADD that writes gl_Position. The names and types here
    // must match the two outputs declared above.
    replace(vertex, "ADD gl_Position,", "MOV fout, fin\nMOV iout, intSum\nADD gl_Position,");
    options.stage = NUR_SHADER_FRAGMENT;
    std::string fragment = randomShaderText(~seed, options);
    // Inputs 0 and 1 of the fragment stage move to 20 and 21, the locations of fout and iout.
    // Change these numbers only together with those in the vertex text.
    replace(fragment, "in layout(location=0)", "in layout(location=20)");
    replace(fragment, "in layout(location=1)", "in layout(location=21)");
    return {vertex, fragment};
}

// Stages with simple code and random interfaces: scalars to matrices, arrays, flat, dead and
// narrower inputs, shared locations, values of a patch, clip and cull distances. Each stage sums up
// what it reads with weights of its own, and each component that it writes is another function of
// the sum.
class RandomInterfaces {
  public:
    // Half of the interfaces take all slots that the chip has, but for those of built-ins.
    RandomInterfaces(uint32_t seed, bool hasTessellation, bool hasGeometry, uint32_t slotCount = 16)
        : random_(seed),
          isVulkan_(chance(60)),
          controlCutsPatches_(seed % 3 == 0),
          slotCount_(slotCount) {
        // Kept in pipeline order: the loop below feeds the outputs of one entry to the next, and
        // the fragment stage must come last.
        std::vector<uint32_t> kinds = {NUR_SHADER_VERTEX};
        if (hasTessellation) kinds.insert(kinds.end(), {NUR_SHADER_TC, NUR_SHADER_TE});
        if (hasGeometry) kinds.push_back(NUR_SHADER_GEOMETRY);
        kinds.push_back(NUR_SHADER_FRAGMENT);
        // Without tessellation this draws nothing from random_ and leaves 3.
        inputPoints_ = hasTessellation && chance(50) ? 9 : 3;
        outputPoints_ = chance(50) ? 3 : 5;

        // Fixed inputs of the first stage, at locations 0 and 1. The fields after the name are
        // isInt, width, columns, length and location.
        std::vector<Varying> inputs = {{"place", false, 4, 1, 0, 0}, {"bits", true, 4, 1, 0, 1}};
        for (size_t i = 0; i < kinds.size(); ++i) {
            std::vector<Varying> outputs = {{"color", false, 4, 1, 0, 0},
                                            {"mask", true, 4, 1, 0, 2}};
            // The number i becomes part of the names, so variables of different stages don't
            // clash. Only the control stage may get values of a patch.
            if (kinds[i] != NUR_SHADER_FRAGMENT)
                outputs = makeInterface(i, kinds[i] == NUR_SHADER_TC);
            // The stage right before the fragment stage. With vertex, control, evaluation and
            // fragment there are 4 kinds, so i = 2, the evaluation stage.
            const bool isLast = i + 2 == kinds.size();
            texts.push_back(makeStage(kinds[i], inputs, outputs, isLast));
            if (isLast) {
                for (const Varying& output : outputs) lastOutputs.push_back(output.name);
            }
            // The Varying goes on whole, so the use and readWidth drawn along with an output say
            // how the next stage reads it.
            inputs = outputs;
        }
    }

    std::vector<std::string> texts;
    std::vector<std::string> lastOutputs;  // of the stage before the rasterizer

  private:
    // How the next stage treats a value; the stage that writes it ignores this. The order counts:
    // read() skips what is above kReadInDeadCode, and 1 + below(3) picks one of the three besides
    // kRead.
    enum Use {
        kRead,
        kReadInDeadCode,
        kDeclared,
        kNotDeclared
    };
    struct Varying {
        std::string name;
        bool isInt;
        uint32_t width;
        uint32_t columns;
        uint32_t length;  // 0: no array
        // -1 here means no layout in the declaration; -1 in component leaves out just the
        // component.
        int location;
        int component = -1;
        bool isFlat = false;
        bool isPerPatch = false;
        Use use = kRead;
        // Follows width only at construction. Code that changes width later must set this too.
        uint32_t readWidth = width;

        // A mat2 takes 2, a vec3[3] takes 3 and a mat2[2] takes 4. An array of length 1 takes one
        // register like a plain vector, but is still declared and indexed as an array.
        uint32_t regCount() const { return columns * std::max(length, 1u); }
    };

    // The limit must not be 0.
    uint32_t below(uint32_t limit) { return random_() % limit; }
    bool chance(uint32_t percent) { return below(100) < percent; }

    std::vector<Varying> makeInterface(size_t number, bool hasPatch) {
        constexpr uint32_t kDistanceSlots = 2, kBuiltInSlots = 3;
        std::vector<Varying> all;
        uint32_t distancesLeft = isVulkan_ && chance(40) ? 8 : 0;
        // With 16 slots this is 13, or 11 when distances may appear. The subtraction is unsigned,
        // so slotCount_ must cover what is reserved or the result wraps.
        const uint32_t end = slotCount_ - kBuiltInSlots - (distancesLeft ? kDistanceSlots : 0);
        uint32_t location = 0;
        // Each round takes at least one location, so starting from `end` rounds is enough to fill
        // them all. The other half of the interfaces gets 1 to 8 rounds.
        for (uint32_t left = chance(50) ? 1 + below(8) : end; left && location < end; --left) {
            // Braces evaluate their items from left to right, so the order of these draws is
            // fixed.
            Varying v = {"", chance(30), 1 + below(4), 1, chance(20) ? 1 + below(3) : 0, -1};
            if (!v.isInt && v.width > 1 && chance(20)) v.columns = v.width;
            // A mat3[2] would need 6 registers and loses its array; a mat2[2] needs just 4 and
            // keeps it.
            if (v.regCount() > 4) v.length = 0;
            // What would run past the end shrinks to a single register, which fits because
            // location < end. So a vec2[3] at 12 with end 13 becomes a vec2.
            if (location + v.regCount() > end) v.length = 0, v.columns = 1;
            // Integers can't be interpolated, so they are flat without exception.
            v.isFlat = v.isInt || chance(25);
            v.isPerPatch = hasPatch && chance(30);
            if (isVulkan_ || chance(20)) v.location = location;
            // Advances even when the variable got no explicit location, so the total of registers
            // stays within the end.
            location += v.regCount();
            const bool isShared = isVulkan_ && v.columns == 1 && v.width < 4 && chance(35);
            // Leaves at least one component free after the variable: width 2 starts at 0 or 1 and
            // so ends before component 3.
            if (isShared) v.component = below(4 - v.width);
            all.push_back(v);
            if (!isShared) continue;
            // From here v is the partner, with the type, flatness and patch flag of the first. It
            // starts right behind it: width 2 at component 0 gives a partner at 2 that is 1 or 2
            // wide. location isn't advanced, as both lie in the same slots.
            v.component += v.width;
            v.width = v.readWidth = 1 + below(4 - v.component);
            // Instead of a second array, the partner may be a single vector beside one element of
            // the first, for example at location 6 next to an array over 5 to 7.
            if (v.length > 1 && chance(50)) {
                v.location += below(v.length);
                v.length = 0;
            }
            all.push_back(v);
        }
        for (size_t i = 0; i < all.size(); ++i) {
            Varying& v = all[i];
            // Named only now, when the partners are in the list too, so that each gets an index of
            // its own.
            v.name = "v" + std::to_string(number) + "_" + std::to_string(i);
            if (chance(30)) v.use = static_cast<Use>(1 + below(3));
            // Only single registers are narrowed; matrices and arrays keep their width. The draw
            // may also give the full width again.
            if (isVulkan_ && v.regCount() == 1 && !v.length && chance(15))
                v.readWidth = 1 + below(v.width);
        }
        // Clip and cull distances share one budget of 8: if clip takes 5, cull gets at most 3, and
        // if clip takes all, cull is left out. They come after the naming loop, which would
        // overwrite their names.
        for (const char* name : {"gl_ClipDistance", "gl_CullDistance"}) {
            if (!distancesLeft || chance(20)) continue;
            Varying v = {name, false, 1, 1, 1 + below(distancesLeft), -1};
            if (chance(30)) v.use = static_cast<Use>(1 + below(3));
            distancesLeft -= v.length;
            all.push_back(v);
        }
        return all;
    }

    // ---- text

    static std::string vectorType(bool isInt, uint32_t width) {
        if (width == 1) return isInt ? "int" : "float";
        return (isInt ? "ivec" : "vec") + std::to_string(width);
    }
    static std::string scratch(bool isInt, uint32_t width) {
        // Names the scratch variables that makeStage() declares for each type and width, such as
        // f3 or i2.
        return (isInt ? "i" : "f") + std::to_string(width);
    }
    // One register of it, without the index.
    static std::string row(const Varying& v, uint32_t width) {
        return vectorType(v.isInt, width) + " " + v.name;
    }
    // The index counts registers across both array and columns, so a mat2[2] goes from 0 to 3.
    static std::string element(const Varying& v, uint32_t width, uint32_t reg) {
        return row(v, width) + (v.length || v.columns > 1 ? "[" + std::to_string(reg) + "]" : "");
    }

    // Gives, for example, "vec2[3] out per_vertex layout(location=4 component=1) v0_2;". For a
    // matrix the width is also the number of columns.
    std::string declare(const Varying& v, const char* role, uint32_t width, bool isArrayed) const {
        std::string text =
            v.columns > 1 ? "mat" + std::to_string(width) : vectorType(v.isInt, width);
        if (v.length) text += "[" + std::to_string(v.length) + "]";
        text += std::string(v.isPerPatch ? " patch " : " ") + role + (v.isFlat ? " flat" : "");
        if (isArrayed && !v.isPerPatch) text += " per_vertex";
        if (v.location >= 0) {
            text += " layout(location=" + std::to_string(v.location);
            text += v.component >= 0 ? " component=" + std::to_string(v.component) + ")" : ")";
        }
        return text + " " + v.name + ";\n";
    }

    // Integers are odd, from 3 to 101, so multiplying by them loses no bits in 32-bit arithmetic.
    // Floats are multiples of 1/64 from 0.25 up, which the six decimals of std::to_string give
    // exactly.
    std::string weights(bool isInt, uint32_t width) {
        std::string list;
        for (uint32_t i = 0; i < width; ++i) {
            list += (i ? ", " : "") + (isInt ? std::to_string(3 + 2 * below(50))
                                             : std::to_string(0.25 + below(64) / 64.0));
        }
        return width == 1 ? list : vectorType(isInt, width) + "(" + list + ")";
    }

    // `vertex` is empty for a stage that sees one vertex.
    std::string read(const Varying& v, const std::string& vertex) {
        if (v.use > kReadInDeadCode) return "";
        const std::string value = scratch(v.isInt, v.readWidth), sum = v.isInt ? "isum" : "fsum";
        // The first readWidth letters of "xyzw": "xy" for 2.
        const std::string part = sum + "." + std::string("xyzw", v.readWidth);
        std::string code;
        for (uint32_t reg = 0; reg < v.regCount(); ++reg) {
            code += vertex.empty() || v.isPerPatch
                        ? "MOV " + value + ", " + element(v, v.readWidth, reg) + "\n"
                        : "ATTR_LD " + value + ", " + row(v, v.readWidth) + ", " + vertex + ", " +
                              std::to_string(reg) + "\n";
            // The load into the scratch variable stays, but its value never reaches the sum, which
            // makes it dead.
            if (v.use == kReadInDeadCode) continue;
            code += "MAD " + part + ", " + value + ", " + weights(v.isInt, v.readWidth) + ", " +
                    part + "\n";
            // Turns the sum so that the next value lands elsewhere: after a scalar was added to x,
            // the old y moves there, and the next scalar is added to that one.
            code += "MOV " + sum + ", " + sum + ".yzwx\n";
        }
        return code;
    }

    // A number, or what the code that it appends works out.
    std::string vertexBelow(uint32_t count, std::string& code) {
        if (chance(70)) return std::to_string(below(count));
        // Masks with a power of two less one, so the index stays below count whatever the sum
        // holds: 9 gives the mask 7, 5 gives 3 and 3 gives 1. Each call overwrites `at`, so the
        // read must follow before the next call.
        code += "AND_BITWISE at, isum.y, " + std::to_string(std::bit_floor(count) - 1) + "\n";
        return "at.x";
    }

    std::string write(const Varying& v, bool isArrayed) {
        const std::string value = scratch(v.isInt, v.width), sum = v.isInt ? "isum" : "fsum";
        std::string code;
        for (uint32_t reg = 0; reg < v.regCount(); ++reg) {
            // The swizzle starts at a random component and wraps: start 3 and width 2 give "wx".
            // Even start 3 with width 4 just fits the seven letters.
            code += "MAD " + value + ", " + sum + "." +
                    std::string("xyzwxyz").substr(below(4), v.width) + ", " +
                    weights(v.isInt, v.width) + ", " + weights(v.isInt, v.width) + "\n";
            // A control invocation stores per-vertex values only to its own vertex; values of a
            // patch have no vertex index and take a plain MOV.
            code += isArrayed && !v.isPerPatch
                        ? "ATTR_ST " + row(v, v.width) + ", gl_InvocationID, " +
                              std::to_string(reg) + ", " + value + "\n"
                        : "MOV " + element(v, v.width, reg) + ", " + value + "\n";
        }
        return code;
    }

    std::string header(uint32_t kind) {
        constexpr const char* kPatches = "tess triangles equal cw\n";
        // Only Vulkan leaves it to the compiler to give the variables their registers.
        const auto stage = [&](const std::string& name) {
            return isVulkan_ ? "VK:" + name + "\n" : "ES32:" + name + "\nlevel 2\n";
        };
        switch (kind) {
            case NUR_SHADER_VERTEX:
                return stage("vertex");
            case NUR_SHADER_TC:
                // Exactly one of the two tessellation stages carries kPatches, chosen by
                // controlCutsPatches_.
                return stage("TC") + (controlCutsPatches_ ? kPatches : "") + "input_vertices " +
                       std::to_string(inputPoints_) + "\noutput_vertices " +
                       std::to_string(outputPoints_) +
                       "\nint in gl_InvocationID;\nfloat[4] patch out gl_TessLevelOuter;\n";
            case NUR_SHADER_TE:
                return stage("TE") + (controlCutsPatches_ ? "" : kPatches) +
                       "vec3 in gl_TessCoord;\n";
            case NUR_SHADER_GEOMETRY:
                // max_vertices must cover the EMIT0s that makeStage() writes, one for each of its
                // 3 rounds.
                return stage("geometry") + "geometry invocations 1 max_vertices 3 in 3 out 6\n";
            default:
                return stage("fragment");
        }
    }

    // What the chip gives to a stage or takes from it, and who else may write it.
    struct BuiltIn {
        uint32_t kind;
        // The declaration goes before the function and the code into main; makeStage() adds the
        // line ends.
        const char *declaration, *code;
    };
    std::vector<BuiltIn> someBuiltIns(uint32_t kind, bool isLast) {
        static constexpr BuiltIn kAll[] = {
            {NUR_SHADER_TC, "int in gl_PrimitiveID;", "ADD isum, isum, gl_PrimitiveID.xxxx"},
            {NUR_SHADER_TC, "int in gl_PatchVerticesIn;",
             "ADD isum, isum, gl_PatchVerticesIn.xxxx"},
            {NUR_SHADER_TE, "int in gl_PrimitiveID;", "ADD isum, isum, gl_PrimitiveID.xxxx"},
            {NUR_SHADER_TE, "int in gl_PatchVerticesIn;",
             "ADD isum, isum, gl_PatchVerticesIn.xxxx"},
            {NUR_SHADER_GEOMETRY, "int in gl_InvocationID;",
             "ADD isum, isum, gl_InvocationID.xxxx"},
            {NUR_SHADER_GEOMETRY, "int in gl_PrimitiveIDIn;",
             "ADD isum, isum, gl_PrimitiveIDIn.xxxx"},
            {NUR_SHADER_GEOMETRY, "int out flat gl_PrimitiveID;", "MOV gl_PrimitiveID, isum.x"},
            {NUR_SHADER_FRAGMENT, "int in flat gl_PrimitiveID;",
             "ADD isum, isum, gl_PrimitiveID.xxxx"},
            {NUR_SHADER_FRAGMENT, "int in flat gl_Layer;", "ADD isum, isum, gl_Layer.xxxx"},
            {NUR_SHADER_FRAGMENT, "vec2 in gl_PointCoord;", "ADD fsum, fsum, gl_PointCoord.xyxy"},
            {NUR_SHADER_FRAGMENT, "vec4 in gl_Position;", "ADD fsum, fsum, gl_Position.wzyx"},
            {NUR_SHADER_FRAGMENT, "int in gl_SampleID;", "ADD isum, isum, gl_SampleID.xxxx"},
            {NUR_SHADER_FRAGMENT, "vec2 in gl_SamplePosition;",
             "ADD fsum, fsum, gl_SamplePosition.xyxy"},
            {NUR_SHADER_FRAGMENT, "float out gl_FragDepth;", "MOV gl_FragDepth, fsum.y"},
        };
        std::vector<BuiltIn> some;
        for (const BuiltIn& each : kAll) {
            if (each.kind == kind && chance(20)) some.push_back(each);
        }
        // For whichever stage comes right before the rasterizer, so it can't sit in the table by
        // kind.
        if (isLast && chance(20))
            some.push_back({kind, "int out flat gl_Layer;", "MOV gl_Layer, isum.z"});
        return some;
    }

    // Builds a whole stage: header, globals, declarations, then a main that reads the inputs into
    // the sums and writes the outputs from them. `inputs` is a copy because the names change
    // below.
    std::string makeStage(uint32_t kind, std::vector<Varying> inputs,
                          const std::vector<Varying>& outputs, bool isLast) {
        const bool isControl = kind == NUR_SHADER_TC;
        const bool seesVertices = isControl || kind == NUR_SHADER_TE || kind == NUR_SHADER_GEOMETRY;
        for (Varying& v : inputs) {
            // Of the inputs only the distances start with gl_. Stages that see several vertices
            // reach them through gl_in, and the quotes become part of the name in the text.
            if (seesVertices && v.name.starts_with("gl_")) v.name = "\"gl_in." + v.name + "\"";
        }
        std::string text = header(kind) + "vec4 global fsum;\nivec4 global isum;\nint global at;\n";
        for (uint32_t width = 1; width <= 4; ++width) {
            for (const bool isInt : {false, true}) {
                text += vectorType(isInt, width) + " global " + scratch(isInt, width) + ";\n";
            }
        }
        std::vector<Varying> declared = inputs;
        // Only the declarations are shuffled, so inputs can't be matched to outputs by their
        // order. The reads below keep the order of `inputs`.
        std::shuffle(declared.begin(), declared.end(), random_);
        for (const Varying& v : declared) {
            if (v.use != kNotDeclared) text += declare(v, "in", v.readWidth, seesVertices);
        }
        // Outputs are declared and written at full width, even those that the next stage narrows,
        // ignores or doesn't declare.
        for (const Varying& v : outputs) text += declare(v, "out", v.width, isControl);
        const bool hasSize = isLast && chance(30);
        const std::vector<BuiltIn> builtIns = someBuiltIns(kind, isLast);
        for (const BuiltIn& each : builtIns) text += std::string(each.declaration) + "\n";
        if (isLast) text += "vec4 out gl_Position;\n";
        if (hasSize) text += "float out gl_PointSize;\n";

        // The sums start from random constants, so outputs get values even if no input is read.
        text += "function @main(void)() {\nMOV fsum, " + weights(false, 4) + "\nMOV isum, " +
                weights(true, 4) + "\n";
        // A geometry stage repeats the body for each of its 3 vertices. The sums aren't reset
        // between rounds, so later vertices build on earlier ones.
        for (uint32_t round = kind == NUR_SHADER_GEOMETRY ? 3 : 1; round; --round) {
            // The evaluation stage reads as many vertices as the control stage puts out. Stages
            // that see one vertex ignore this number.
            const uint32_t vertices = isControl               ? inputPoints_
                                      : kind == NUR_SHADER_TE ? outputPoints_
                                                              : 3;
            for (const Varying& v : inputs) {
                // Appends its code to text before the read that uses the index.
                const std::string vertex = seesVertices ? vertexBelow(vertices, text) : "";
                text += read(v, vertex);
            }
            if (kind == NUR_SHADER_TE) text += "ADD fsum, fsum, gl_TessCoord.xyzx\n";
            for (const BuiltIn& each : builtIns) text += std::string(each.code) + "\n";
            if (isControl) {
                // What belongs to the patch is the same for all invocations.
                text += "MOV gl_TessLevelOuter[1], fsum.y\n";
                // Must come before gl_InvocationID enters the sums; after that, invocations would
                // write different values to the same patch output.
                for (const Varying& v : outputs) text += v.isPerPatch ? write(v, true) : "";
                text += "CONVERT f1, gl_InvocationID\nADD fsum, fsum, f1.xxxx\n";
                text += "ADD isum, isum, gl_InvocationID.xxxx\n";
            }
            // In a control stage these are the per-vertex outputs, which do differ by invocation.
            // In other stages no output is per patch, so this writes them all.
            for (const Varying& v : outputs) text += v.isPerPatch ? "" : write(v, isControl);
            if (isLast) text += "MOV gl_Position, fsum\n";
            if (hasSize) text += "MOV gl_PointSize, 2.5\n";
            // Comes last in the round, since a vertex takes the output values as they are when it
            // is emitted.
            if (kind == NUR_SHADER_GEOMETRY) text += "EMIT0\n";
        }
        return text + "RET\n}\n";
    }

    // Must stay declared before isVulkan_: members are initialized in this order, and chance()
    // already draws from it there.
    std::mt19937 random_;
    bool isVulkan_;
    bool controlCutsPatches_;  // or the evaluation stage says how
    uint32_t slotCount_;
    uint32_t inputPoints_, outputPoints_;
};
