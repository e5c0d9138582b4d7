// Random GLSL in which structures, arrays and vectors are copied as a whole and in part, also into
// functions and back out of them. Lines hold several statements, and calls hold other calls. Each
// variable has one of two names for its type, so that many hide others. All numbers are whole.
#pragma once

#include <map>
#include <vector>

#include "frontend/random_text.h"

// Writes one random shader in which structures, arrays and vectors are assigned, swapped, passed
// and returned, whole or in part. Fixed declarations come first, then up to three functions, then
// main, which gives each global a start value, runs random statements and folds many globals into
// three results. Letters after @ are replaced by pieces; for a type, the capital gives a place
// that can be assigned and the small letter a value. Budgets for compound statements, calls and
// loops are members, set before a body is filled.
class StructureWriter final : TextWriter {
  public:
    // A fragment shader reads its input and writes its outputs, a compute shader the block Data.
    // Conditions and many values are numbers of their own, as in GlslWriter.
    StructureWriter(uint32_t seed, bool isFragment) : TextWriter(seed), isFragment_(isFragment) {}

    std::string text() {
        // As * binds tighter than ^, MIX(5, 2) is 5 ^ 6, which is 3. SWAP opens a block of its
        // own, so two swaps in one scope do not declare old twice.
        std::string text = R"(
            #define MIX(a, b) ((a) ^ (b) * 3)
            #define SWAP(Type, a, b) { Type old = a; a = b; b = old; }
            struct Item { int key; ivec2 at; };
            struct Box { Item items[2]; ivec4 v; int n; };
        )";
        // Both kinds of shader get the names result0 to result2, so the last lines of main serve
        // either. In compute they are elements of data, which the start values read; the results
        // are therefore written last.
        text += isFragment_ ? R"(
            flat in ivec4 given;
            layout(location = 0) out ivec4 result0;
            layout(location = 1) out ivec4 result1;
            layout(location = 2) out ivec4 result2;
        )"
                            : R"(
            buffer Data { ivec4 data[4]; };
            #define result0 data[0]
            #define result1 data[1]
            #define result2 data[2]
        )";
        text += chancesDeclared();
        for (const Type& type : kTypes)
            text +=
                std::string(type.name) + " " + type.variables[0] + ", " + type.variables[1] + ";\n";
        // A function enters calls_ only when its body is finished, so it can call just the earlier
        // ones. That rules out recursion and makes prototypes needless.
        for (uint32_t count = 1 + below(3); count--;) text += function();

        text += "void main() {\nrounds = 0;\n";
        // Set after the functions are written: start values in them come from chance() alone,
        // those in main also from the input.
        start_ = isFragment_ ? "given ^ " : "data[@n] ^ ";
        // The order of kTypes matters, as the start of a Box reads item and other, which must have
        // values by then.
        for (const Type& type : kTypes)
            for (const char* variable : type.variables) text += started(type, variable);
        // Seldom, so that most runs come to the end.
        leave_ = isFragment_ ? "if ((@h & 7) == 0) discard;" : ";";
        statements_ = 6;
        // Loops in main may nest two deep; the functions were written under the initial limit of
        // one.
        mostLoops_ = 2;
        callsLeft_ = 4;
        // The blocks opened by @B are closed here, so these names mean the globals again. In
        // result1 the sum w + line[1] is taken before the ^.
        return text + fill(R"(@B@B@B@B
            result0 = v + n;
            result1 = ivec4(row[0], row[1], row[2], row[3]) ^ w + line[1];
            result2 = ivec4(item.key + k, box.items[1].at + at, items[0].key);
        })");
    }

  private:
    // By a step that keeps what decides in one round from deciding nearby in the next.
    static constexpr char kCounted[] = "rounds += 11;";
    struct Type {
        char value, place;  // the letters for them
        const char *name, *variables[2], *start;
    };
    static constexpr Type kTypes[] = {
        {'i', 'I', "int", {"n", "k"}, "@g.x"},
        {'p', 'P', "ivec2", {"at", "to"}, "@g.yz"},
        {'v', 'V', "ivec4", {"v", "w"}, "@g"},
        {'t', 'T', "Item", {"item", "other"}, "Item(@g.x, @g.yz)"},
        {'r', 'R', "int[4]", {"row", "line"}, "int[](@g.x, @g.y, @g.z, @g.w)"},
        {'s', 'S', "Item[2]", {"items", "all"}, "Item[](Item(@g.x, @g.yz), Item(@g.x, @g.yz))"},
        {'x', 'X', "Box", {"box", "crate"}, "Box(Item[](item, other), @g, @g.x)"},
    };

    std::string started(const Type& type, const char* variable) {
        return std::string(variable) + " = " + fill(type.start) + ";\n";
    }

    std::string function() {
        const std::string name = "f" + std::to_string(functions_++);
        std::string head = name + "(", call = head, body = std::string(") { ") + kCounted + "\n";
        // Up to three neighbours in kTypes, so types and names differ: first 5 and count 3 give s,
        // x and i. Item and Box lie too far apart to meet in one list, so the start of an out Box
        // reads the global item and other.
        const uint32_t count = below(4), first = below(std::size(kTypes));
        for (uint32_t i = 0; i < count; ++i) {
            const Type& type = kTypes[(first + i) % std::size(kTypes)];
            const char *way = oneOf({"", "in ", "inout ", "out "}),
                       *variable = oneOf(type.variables), *comma = i ? ", " : "";
            // Both inout and out need an argument that can be written, hence the capital letter.
            // The call is kept with its letters unfilled, so each use draws new arguments.
            const bool isPlace = std::string_view(way).find("out") != std::string::npos;
            head += comma + std::string(way) + type.name + " " + variable;
            call += comma + std::string("@") + (isPlace ? type.place : type.value);
            // An out parameter is undefined until it is written, and the body may read it first.
            if (std::string_view(way) == "out ") body += started(type, variable);
        }
        const Type result = oneOf(kTypes);
        const bool givesBack = below(4);
        // Still holds its letter, so each early return in the body draws a value of its own.
        leave_ = givesBack ? std::string("return @") + result.value + ";" : "return;";
        statements_ = 4;
        callsLeft_ = 2;
        body += fill("@B@B" + leave_ + " }\n");
        calls_[givesBack ? result.value : 0].push_back(call + ")");
        return (givesBack ? result.name : "void") + (" " + head) + body;
    }

    std::string piece(char kind) override {
        // The keys are small letters and 0, so a call can stand for a value but not for a place.
        // The budget drops before the arguments are filled, so calls within them count too.
        if (const auto calls = calls_.find(kind);
            calls != calls_.end() && callsLeft_ && below(5) == 0) {
            --callsLeft_;
            return fill(oneOf(calls->second));
        }
        switch (kind) {
            case 'n':
                return std::to_string(below(4));
            case 'c':
                return std::string(1, "xyzw"[below(4)]);
            case 'd':
                // No pair repeats a component, because @V.@d is also assigned to, and GLSL forbids
                // writing to a swizzle with repeats.
                return oneOf({"xy", "zw", "yz", "wx", "zx"});
            case 'h':
                return chance() + "." + "xyzw"[below(4)];
            case 'g':
                return "(" + fill(start_) + chance() + ")";
            case 'e':  // which element
                // Can be out of range by itself; each use masks it, with & 1 for two elements and
                // & 3 for four.
                return oneOf({"n", "k", "at.x", "0", "1"});
            case 'b':
                return fill(oneOf({"(@h & 1) == 0", "(@h & 3) == 0", "(@h & 3) != 0"}));

            case 'I':
                return expression({"n", "k"}, {"@P.x", "@P.y", "@P[@e & 1]", "@V.@c", "@V[@e & 3]",
                                               "@R[@n]", "@R[@e & 3]", "@T.key", "@X.n"});
            case 'P':
                return expression({"at", "to"}, {"@T.at", "@V.@d"});
            case 'V':
                return expression({"v", "w"}, {"@X.v"});
            case 'T':
                return expression({"item", "other"}, {"@S[@e & 1]"});
            case 'R':
                return oneOf({"row", "line"});
            case 'S':
                return expression({"items", "all"}, {"@X.items"});
            case 'X':
                return oneOf({"box", "crate"});

            case 'i':
                return expression({"@I", "@I", "@h"},
                                  {"(@i + @i)", "MIX(@i, @h)", "(@b ? @i : @i)", "@I"});
            case 'p':
                return expression({"@P"}, {"ivec2(@i, @i)", "(@p + @p)", "(@b ? @p : @p)", "@P"});
            case 'v':
                return expression(
                    {"@V"}, {"ivec4(@p, @p)", "(@v + @v)", "(@b ? @v : @v)", "@V.@d@d", "@V"});
            case 't':
                return expression({"@T"}, {"Item(@i, @p)", "(@b ? @t : @t)", "@T"});
            case 'r':
                return expression({"@R"}, {"int[](@i, @i, @i, @i)", "@R"});
            case 's':
                return expression({"@S"}, {"Item[](@t, @t)", "@S"});
            case 'x':
                return expression({"@X"}, {"Box(@s, @v, @i)", "@X"});

            case 'B': {
                std::string text;
                for (uint32_t count = 1 + below(3); count--;)
                    text += statement() + oneOf({" ", "\n", "\n"});
                return text;
            }
            default:  // the body of a loop
                // statement() reads this count to see whether break and continue are allowed and
                // whether another loop may open, so it is raised only while the body is written.
                ++loops_;
                const std::string text = kCounted + (" " + piece('B'));
                --loops_;
                return text;
        }
    }

    std::string statement() {
        const uint32_t kind = below(10);
        // The budget is tested before it is lowered, so it stops at zero instead of wrapping. Once
        // it is spent, these kinds end in the plain assignments below, which stops the nesting.
        if (kind < 4 && statements_ && statements_--) {
            if (kind == 0) {
                const Type& type = oneOf(kTypes);
                // In GLSL a name starts after its initializer, so the value may still read the
                // outer variable that this one hides.
                return fill("{ " + std::string(type.name) + " " + oneOf(type.variables) + " = @" +
                            type.value + "; @B@B}");
            }
            // At the loop limit, kinds 2 and 3 become branches as well.
            if (kind == 1 || loops_ == mostLoops_)
                return fill(
                    oneOf({"if (@b) {\n@B}", "if (@b) { @B} else {\n@B}",
                           "switch (@i & 3) { case 0: @B case 1: @B break;\ndefault: @B }"}));
            // No place letter yields i, so a body cannot change the counter, and it moves in the
            // head or condition, where continue cannot skip it. The do loop runs at most four
            // times: i++ < 3 holds for 0, 1 and 2 and fails at 3.
            return fill(oneOf({"for (int i = 0; i < 3; ++i) { int n = i;\n@L}",
                               "for (int i = @i & 3; i > 0; i--) {\n@L}",
                               "{ int i = @i & 3; while (i-- > 0) { @L} }",
                               "{ int i = 0; do {\n@L} while (i++ < (@h & 3)); }"}));
        }
        const char* leave = leave_.c_str();
        if (kind == 4)
            return fill("if (@b) " +
                        std::string(loops_ ? oneOf({"break;", "continue;", leave}) : leave));
        // Without count(), the lookup could add an empty list and leave oneOf nothing to choose
        // from.
        if (kind == 5 && calls_.count(0)) return fill(oneOf(calls_[0]) + ";");
        return fill(oneOf({"@I = @i;", "@I += @i;", "@I++;", "@P = @p;", "@V = @v;", "@V += @v;",
                           "@T = @t;", "@T = @t;", "@R = @r;", "@S = @s;", "@X = @x;",
                           "SWAP(Item, item, other)", "SWAP(ivec4, v, w)",
                           "SWAP(Item, items[0], all[1])"}));
    }

    bool isFragment_;
    // Each loop body lowers loops_ again, so it is zero when the next function or main begins and
    // needs no reset.
    uint32_t functions_ = 0, statements_ = 0, callsLeft_ = 0, loops_ = 0, mostLoops_ = 1;
    std::map<char, std::vector<std::string>> calls_;  // by the letter of what they give back
    std::string start_, leave_;
};
