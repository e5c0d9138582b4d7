// Random GLSL for a program whose stages lie in several objects each. Their functions call each
// other, and share inputs, outputs, uniforms, blocks, memory and global variables.
#pragma once

#include <algorithm>
#include <set>
#include <vector>

#include "frontend.h"
#include "frontend/random_text.h"

// Writes random GLSL for either a compute stage or a vertex and fragment pair, and leaves it as
// objects that each carry their own declarations. For one stage it draws function heads, writes a
// body for each by replacing the letters after @ with random pieces, spreads the bodies over up to
// three texts, and puts before each text the declarations it names. The stage's forms, the heads
// and the index of the current function are shared state that the pieces read, so they are set
// before a body is written. A depth counter bounds how far pieces nest.
class ObjectWriter final : TextWriter {
  public:
    // The whole work is done here, so objects is complete once the constructor returns. Vertex and
    // fragment get separate sets of functions, but draw on the same uniforms.
    ObjectWriter(uint32_t seed, bool computes) : TextWriter(seed) {
        if (computes) {
            write(kCompute);
        } else {
            write(kVertex);
            write(kFragment);
        }
    }

    std::vector<frontend::Source> objects;

  private:
    // object() searches the code for name. The text is a declaration without its semicolon, and
    // value is an initializer, null for whatever is not a global variable.
    struct Declared {
        const char *name, *text, *value;
    };
    struct Forms {
        frontend::Stage stage;
        std::vector<Declared> declared;
        const char *begin, *end;  // of main
        std::vector<const char*> vectors, numbers, statements;
    };
    // Where a block has no instance name, its key must be contained in the name of each member:
    // horizon is also found in horizonMarks.
    inline static const std::vector<Declared> kCommon = {
        {"scale", "uniform float scale"},
        {"tones", "uniform vec4 tones[3]"},
        {"turn", "uniform mat3 turn"},
        {"flags", "uniform ivec4 flags"},
        {"lights", "uniform Light lights[2]"},
        {"skins", "uniform Skin { vec4 tone; ivec2 cell; } skins[2]"},
        {"scene", "uniform Scene { vec4 fog; mat2 grid; float steps[3]; } scene"},
        {"horizon", "layout(std140) uniform Far { ivec4 horizonMarks; vec4 horizon; }"},
        {"lower", "uniform Rows { layout(row_major) mat3 rows; Light lamp; } lower"},
        {"store", "readonly buffer Store { vec4 kept[4]; float rest[]; } store"},
        {"maps", "uniform sampler2D maps[2]"},
        {"single", "uniform sampler2D single"},
        // global variables, which one object gives a value
        {"sum", "vec4 sum", " = vec4(scale, 1, 2, 3)"},
        {"count", "int count", " = 2"},
        {"parts", "float parts[3]", " = float[](scale, 2, 3)"},
        {"prime", "Light prime", " = Light(vec4(1), scale, ivec2[](ivec2(1, 2), ivec2(3, 4)))"},
    };
    // The begin text names and writes each output. So main's object declares them all, which gives
    // every fragment input its counterpart, and statements that read an output first, such as
    // those with +=, find a defined value.
    inline static const Forms kVertex = {
        frontend::Stage::Vertex,
        {{"place", "in vec4 place"},
         {"side", "in vec4 side"},
         {"tint", "out vec4 tint"},
         {"which", "flat out int which"},
         {"frame", "out mat2 frame[2]"},
         {"data", "out Data { vec4 tone[2]; flat int kind; } data"}},
        "gl_Position = place; gl_PointSize = 1; tint = side; which = 1; data.kind = 2;\n"
        "data.tone[0] = data.tone[1] = place; frame[0] = frame[1] = mat2(place);\n",
        "tint += v;",
        {"place", "side", "vec4(gl_VertexIndex)", "vec4(gl_InstanceIndex)"},
        {"gl_VertexIndex"},
        {"tint = @v;", "which = @i;", "data.tone[@i & 1] = @v;", "data.kind ^= @i;",
         "tint.@c += @f;", "frame[@i & 1][@i & 1] = @v.xz;", "frame[1] *= scene.grid;",
         "gl_PointSize = 2;"}};
    // The first four entries must agree in name and type with the outputs of kVertex, so change
    // both together.
    inline static const Forms kFragment = {
        frontend::Stage::Fragment,
        {{"tint", "in vec4 tint"},
         {"which", "flat in int which"},
         {"frame", "in mat2 frame[2]"},
         {"data", "in Data { vec4 tone[2]; flat int kind; } data"},
         {"color", "layout(location = 0) out vec4 color"},
         {"other", "layout(location = 1) out vec4 other"}},
        "color = other = vec4(0); gl_FragDepth = 0.5;\n",
        "color += v;",
        {"tint", "data.tone[@i & 1]", "vec4(gl_FragCoord.xy * 0.1, 1, 2)",
         "frame[@n & 1][@i & 1].xyxy"},
        {"which", "data.kind", "int(gl_FrontFacing)"},
        {"color = @v;", "other.@c = @f;", "other += @v;", "gl_FragDepth = 0.25;",
         "color.xz = @v.yw;", "if (@i == 5) discard;"}};
    // Two groups run at once, and do the same.
    inline static const Forms kCompute = {
        frontend::Stage::Compute,
        {{"data", "buffer Data { vec4 tone[4]; int words[4]; } data"},
         {"found", "buffer Found { int foundTotal; ivec4 found[]; }"},
         {"mine", "shared vec4 mine[4]"},
         {"own", "shared int own[4]"}},
        "mine[gl_LocalInvocationIndex] = vec4(1); own[gl_LocalInvocationIndex] = 3;\n",
        "barrier(); data.tone[gl_LocalInvocationIndex] = v + mine[gl_LocalInvocationIndex ^ 1];\n"
        "data.words[gl_LocalInvocationIndex] = i + own[gl_LocalInvocationIndex ^ 2];",
        {"mine[gl_LocalInvocationIndex]", "vec4(gl_LocalInvocationID, 1)"},
        {"own[gl_LocalInvocationIndex]", "int(gl_LocalInvocationIndex)", "int(gl_WorkGroupSize.x)"},
        {"mine[gl_LocalInvocationIndex] = @v;", "own[gl_LocalInvocationIndex] ^= @i;",
         "data.tone[gl_LocalInvocationIndex].@c = @f;", "data.words[gl_LocalInvocationIndex] = @i;",
         "found[gl_LocalInvocationIndex].@c = @i;", "atomicAdd(foundTotal, @i);",
         "atomicXor(own[gl_LocalInvocationIndex], @i);"}};

    // The chosen form is filled as well, so the letters in it become pieces in turn.
    std::string oneOf(const std::vector<const char*>& all) { return fill(all[below(all.size())]); }

    void write(const Forms& forms) {
        forms_ = &forms;
        // The heads named shade are overloads, told apart by the types of the arguments. Other
        // methods search these strings for parts such as "int i" or "Light l", so a change of
        // spelling here must be followed there.
        heads_ = {"vec4 shade(vec4 v, int i)",          "vec4 shade(vec2 p, int i)",
                  "vec4 shade(inout vec4 v, Light l)",  "vec4 shade(float a[3], out int i)",
                  "Light turned(Light l, const int n)", "void paint(vec4 v)"};
        // This order also decides who may call whom. As calls only go towards the end of the list,
        // no recursion can arise, which GLSL forbids.
        std::ranges::shuffle(heads_, random_);
        // Keeps one to six heads, so there are two to seven functions with main.
        heads_.resize(1 + below(heads_.size()));
        heads_.insert(heads_.begin(), "void main()");
        std::vector<std::string> codes(1 + below(3));
        // The index is a member because it names the function's table and limits its callees. Each
        // function lands in a random text, so main may be apart from what it calls.
        for (function_ = 0; function_ < heads_.size(); ++function_)
            codes[below(codes.size())] += function();
        // A text that drew no function would become an object of declarations alone.
        std::erase(codes, "");
        std::set<std::string> initialized;
        for (const std::string& code : codes)
            objects.push_back({forms.stage, object(code, initialized)});
    }

    // What the code names comes before it, in an order of its own.
    std::string object(const std::string& code, std::set<std::string>& initialized) {
        std::vector<Declared> all = forms_->declared;
        all.insert(all.end(), kCommon.begin(), kCommon.end());
        std::ranges::shuffle(all, random_);
        std::string others, variables;
        for (const auto& [name, text, value] : all) {
            // The search also finds parts of words, so "return" brings in turn; that merely adds a
            // declaration. The uniform scale is declared in each object, because initial values
            // use it where the code itself may not name it.
            if (code.find(name) == code.npos && name != std::string("scale")) continue;
            // The insertion succeeds only for the first object of the stage that names the
            // variable. If two objects use count, one gets "int count = 2;" and the next "int
            // count;".
            const bool isFirst = value && initialized.insert(name).second;
            (value ? variables : others) += text + std::string(isFirst ? value : "") + ";\n";
        }
        std::string text = "struct Light { vec4 color; float power; ivec2 kind[2]; };\n";
        // With four invocations gl_LocalInvocationIndex runs from 0 to 3, which fits the arrays in
        // kCompute, and ^ 1 or ^ 2 stays in that range: 3 ^ 2 is 1. Statements touch only the
        // invocation's own slots of mine and own; those of a neighbour are read after the barrier
        // at the end of main.
        if (forms_->stage == frontend::Stage::Compute)
            text = "layout(local_size_x = 4) in;\n" + text;
        // Initial values name scale, so the variables must follow the uniforms in spite of the
        // shuffle. Light stands before both, as entries of either kind use it.
        text += others + variables;
        // Prototypes let a call compile whether its callee comes later in this object or lies in
        // another.
        for (size_t i = 1; i < heads_.size(); ++i) text += heads_[i] + ";\n";
        return text + code;
    }

    static bool takes(const std::string& head, const char* parameter) {
        return head.find(parameter) != head.npos;
    }

    // Each has the variables v, i, a and l, and a table of its own.
    std::string function() {
        const std::string& head = heads_[function_];
        // The index in the table's name keeps the tables of functions in one object apart.
        std::string text = fill("const float @T[3] = float[](1, @n, -@n);\n") + head + " {\n";
        if (!function_) text += forms_->begin;
        // An out parameter is undefined on entry, so it needs a value before a statement reads it.
        if (takes(head, "out int i")) text += fill("i = @n;\n");
        // "out int i" contains "int i" too, so i is not declared a second time there.
        if (!takes(head, "int i")) text += takes(head, "int n") ? "int i = n;\n" : "int i = 1;\n";
        if (!takes(head, "vec4 v"))
            text += takes(head, "vec2 p") ? "vec4 v = p.xyyx;\n" : "vec4 v = vec4(1);\n";
        if (!takes(head, "float a")) text += fill("float a[3] = @T;\n");
        if (!takes(head, "Light l")) text += "Light l = lights[1];\n";
        for (uint32_t count = 2 + below(4); count--;) text += fill("@S\n");
        // The end text uses v, and in compute also i, so it follows the statements that change
        // them. Through it the results of called functions reach an output.
        if (!function_) return text + forms_->end + " }\n";
        if (takes(head, "void")) return text + "}\n";
        return text + (takes(head, "Light turned") ? "return l; }\n" : "return v; }\n");
    }

    std::string call() {
        // With four heads and function_ at 1, two callees remain, at 2 and 3. The last function
        // has none; "void" then leads to a plain v, as it does for paint, which gives no value
        // back.
        const size_t callees = heads_.size() - function_ - 1;
        const std::string head = callees ? heads_[function_ + 1 + below(callees)] : "void";
        return fill(takes(head, "void")           ? "v"
                    : takes(head, "Light turned") ? "turned(@l, @i).color"
                    : takes(head, "vec2 p")       ? "shade(@v.xy, @i)"
                    : takes(head, "inout vec4 v") ? "shade(@w, @l)"
                    : takes(head, "float a")      ? "shade(@a, @o)"
                                                  : "shade(@v, @i)");
    }

    std::string piece(char kind) override {
        // Past a depth of four a leaf is forced, and before that one piece in three is a leaf.
        // Statements ignore this and look at depth_ themselves.
        const bool isLeaf = ++depth_ > 4 || below(3) == 0;
        const std::string text = kind == 'S' ? statement() : isLeaf ? leaf(kind) : branch(kind);
        --depth_;
        return text;
    }

    // Kinds without a leaf form go on to branch(). Past the depth limit the values inside those
    // forms are leaves again, so the text still ends.
    std::string leaf(char kind) {
        switch (kind) {
            case 't':
                return fill("@n");
            case 'i':
                return oneOf({"i", "@n", "flags.@c", "horizonMarks.@c", "count", "l.kind[0].y"});
            case 'f':
                return oneOf({"scale", "v.@c", "a[@n]", "l.power", "parts[@n]", "@T[@t]"});
            case 'v':
                return oneOf({"v", "tones[@n]", "scene.fog", "horizon", "sum", "l.color"});
            default:
                return branch(kind);
        }
    }
    std::string branch(char kind) {
        switch (kind) {
            case 'n':
                return std::to_string(below(3));
            case 'c':
                return std::string(1, "xyzw"[below(4)]);
            case 't':
                // An index for arrays of three. The mask comes first, since % of a negative int is
                // undefined in GLSL: -1 & 3 is 3, and 3 % 3 is 0.
                return fill("(@i & 3) % 3");
            case 'T':
                return "table" + std::to_string(function_);
            case 'a':
                return oneOf({"a", "parts", "scene.steps"});
            case 'l':
                return oneOf({"l", "prime", "lights[@i & 1]", "lower.lamp"});
            case 'o':  // an int that can be written, and a vector
                return oneOf({"i", "count", "l.kind[1].x", "prime.kind[@i & 1].y"});
            case 'w':
                return oneOf({"v", "sum", "prime.color", "l.color"});
            case 'b':
                return oneOf({"(@i > @n)", "((@i & 1) == 0)", "(@i < @i)"});
            case 'i':
                if (below(4) == 0) return oneOf(forms_->numbers);
                return oneOf({"(@i + @i)", "(@i ^ @i)", "(@i * @n)", "(@b ? @i : @i)",
                              "lights[@i & 1].kind[@i & 1].x", "prime.kind[@n & 1].y",
                              "lower.lamp.kind[@i & 1].y", "store.rest.length()",
                              "skins[@n & 1].cell.y"});
            case 'f':
                // As sinh grows exponentially, its argument is clamped, which holds the result
                // within about 1.18.
                return oneOf({"a[@t]", "parts[@t]", "scene.steps[@t]", "lower.rows[@t].y",
                              "dot(@v, vec4(0.25))", "float(@i & 7)", "(@f + @f)",
                              "store.rest[@i & 3]", "sinh(clamp(@f, -1.0, 1.0))"});
            default:
                if (below(3) == 0) return call();
                if (below(4) == 0) return oneOf(forms_->vectors);
                // The clamped factor can at most double a vector, which slows growth through
                // loops. The index into maps is made of a literal, so it is a constant expression,
                // and textureLod names its level, so it needs no derivatives and works in each
                // stage.
                return oneOf({"(@v + @v)", "(@v * clamp(@f, -2.0, 2.0))", "(@b ? @v : @v)",
                              "@v.wzyx", "clamp(vec4(turn * @v.xyz, 1), -99.0, 99.0)", "tones[@t]",
                              "max(@v, @v)", "lights[@i & 1].color", "lower.lamp.color",
                              "store.kept[@i & 3]", "vec4(scene.grid[@i & 1], @f, 1)",
                              "clamp(vec4(lower.rows * @v.xyz, @f), -99.0, 99.0)",
                              "textureLod(single, @v.xy, 0.0)", "skins[@i & 1].tone",
                              "textureLod(maps[@n & 1], @v.xy, 1.0)"});
        }
    }

    std::string statement() {
        // Kind 9 is a plain assignment. The function's own statements have depth 1, so those at
        // depth 4 can hold no others, and if, for and switch nest at most three deep.
        const uint32_t kind = depth_ > 3 ? 9 : below(12);
        if (kind == 0) return fill("if (@b) { @S @S }");
        // No other form assigns j, and an inner loop declares its own, so there are three rounds.
        // They add 0 + 1 + 2 to i, which lets the rounds differ.
        if (kind == 1) return fill("for (int j = 0; j < 3; j++) { @S i += j; }");
        // Case 0 runs on into case 1, while 2 and 3 take the default.
        if (kind == 2) return fill("switch (@i & 3) { case 0: @S case 1: @S break; default: @S }");
        const auto callees = std::span(heads_).subspan(function_ + 1);
        // Only a statement can call paint, as it has no value. If it is not among the callees,
        // kind 3 falls to the stage's statements below.
        if (kind == 3 && std::ranges::count(callees, "void paint(vec4 v)"))
            return fill("paint(@v);");
        if (kind < 7) return oneOf(forms_->statements);
        // Writes to sum, count, parts and prime carry values from one function to another, also
        // across objects.
        return oneOf({"v = @v;", "v.@c += @f;", "a[@t] = @f;", "l.color = @v;", "i = @i;",
                      "l.kind[@i & 1].x ^= @i;", "sum += @v;", "count += @i;", "parts[@t] = @f;",
                      "prime = @l;", "prime.power = @f;", "l = @l;", "sum[@i & 3] = @f;"});
    }

    const Forms* forms_ = nullptr;
    std::vector<std::string> heads_;  // main is the first, and each calls only those behind it
    size_t function_ = 0;             // that is being written
    uint32_t depth_ = 0;
};
