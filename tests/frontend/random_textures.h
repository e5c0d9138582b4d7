// Random GLSL for a compute shader whose functions hand textures and images to each other, and for
// Vulkan also samplers of their own. What it reads comes into the second vector of the block Data.
#pragma once

#include <algorithm>
#include <vector>

#include "frontend/random_text.h"

// Writes a random program of two to five functions in its constructor. Main is number 0, and a
// function calls only those with higher numbers, so nothing recurses. The parameters of all
// functions are drawn before the first body, because a call has to match a function that is
// written later. Bodies come from filling in forms, where piece() chooses by function_ and kind_.
// object() then puts in front of the given bodies the uniforms that they mention and a prototype
// of each function but main.
class TextureWriter final : TextWriter {
  public:
    explicit TextureWriter(uint32_t seed, bool isVulkan = false)
        : TextWriter(seed), kindCount_(isVulkan ? std::size(kKinds) : kTexture) {
        // If below(4) gives 3, there are five functions, 0 to 4. The list of main stays empty,
        // which is why the loop below starts at 1.
        parameters_.resize(2 + below(4));
        for (size_t i = 1; i < parameters_.size(); ++i)
            for (uint32_t count = 1 + below(2); count--;)
                parameters_[i].push_back({anyKind(), below(4) == 0});
        for (function_ = 0; function_ < parameters_.size(); ++function_) {
            const bool isMain = !function_;
            // The forms for places use p in every body. The others get it as their first
            // parameter, so main has to declare it.
            std::string text =
                isMain ? "void main() { vec2 p = data[0].xy;" : head(function_) + " {";
            text += " vec4 sum = vec4(0);\n";
            for (uint32_t count = 1 + below(3); count--;) text += "sum += " + fill("@v;\n");
            functions.push_back(text + (isMain ? "data[1] = sum; }\n" : "return sum; }\n"));
        }
    }

    // Main is the first.
    std::vector<std::string> functions;

    // These with all that they need, in an order of its own.
    std::string object(const std::vector<std::string>& members) {
        std::string code, text = "#extension GL_EXT_shader_image_load_formatted : require\n";
        for (const std::string& member : members) code += member;
        std::vector<std::string> uniforms;
        // A name counts as used wherever it occurs in the code, so the one8 that a form of the
        // last kind spells out is declared too. This relies on kinds having one digit: with an
        // eleventh, a use of one10 would also declare one1.
        for (uint32_t kind = 0; kind < std::size(kKinds); ++kind)
            for (const char* name : {"one", "two", "many"})
                if (const std::string full = name + std::to_string(kind);
                    code.find(full) != code.npos)
                    uniforms.push_back("uniform " +
                                       declared(kKinds[kind].type, full, *name == 'm') + ";\n");
        std::ranges::shuffle(uniforms, random_);
        for (const std::string& uniform : uniforms) text += uniform;
        text += "buffer Data { vec4 data[4]; };\n";
        // A body may call a function that is defined after it, and the members may come in any
        // order, so prototypes go first.
        for (size_t i = 1; i < functions.size(); ++i) text += head(i) + ";\n";
        return text + code;
    }

  private:
    struct Kind {
        const char* type;
        // @s: one of this kind, @r: a sampler, @p: a place
        std::vector<const char*> reads;
    };
    // Indices into kKinds, which have to follow its order. Without Vulkan only the kinds before
    // kTexture are drawn.
    static constexpr uint32_t kTexture = 8, kSampler = 9;
    inline static const Kind kKinds[] = {
        {"sampler2D",
         {"texture(@s, @p)", "textureLod(@s, @p, 1.0)", "vec4(textureSize(@s, 1), 0, 1)",
          "textureGather(@s, @p, 2)", "texelFetch(@s, ivec2(1, 2), 1)",
          "textureOffset(@s, @p, ivec2(1, 2))"}},
        {"isampler3D", {"vec4(texture(@s, @p.xyy))", "vec4(textureSize(@s, 1), 1)"}},
        {"samplerCube", {"texture(@s, @p.xyy)"}},
        {"sampler2DArray", {"texture(@s, @p.xyy)", "vec4(textureSize(@s, 0), 1)"}},
        {"sampler2DShadow", {"vec4(texture(@s, @p.xyy))", "textureGather(@s, @p, 0.5)"}},
        {"samplerBuffer", {"texelFetch(@s, 3)"}},
        {"image2D", {"imageLoad(@s, ivec2(1, 2))", "vec4(imageSize(@s), 1, 1)"}},
        {"iimage2DArray", {"vec4(imageLoad(@s, ivec3(1, 2, 1)))", "vec4(imageSize(@s), 1)"}},
        {"texture2D",
         {"textureLod(sampler2D(@s, @r), @p, 1.0)", "texture(sampler2D(@s, @r), @p)",
          "texelFetch(@s, ivec2(1, 2), 1)"}},
        {"sampler", {"textureLod(sampler2D(one8, @s), @p, 0.0)"}},
    };
    struct Parameter {
        uint32_t kind;
        bool isArray;
    };

    // Half of those for Vulkan are textures and samplers apart.
    uint32_t anyKind() {
        // The second half is drawn from all ten kinds, so textures and samplers apart make up 1/2
        // + 1/2 * 2/10, or six in ten.
        return kindCount_ > kTexture && below(2) ? kTexture + below(2) : below(kindCount_);
    }
    static std::string declared(const std::string& type, const std::string& name, bool isArray) {
        return type + " " + name + (isArray ? "[3]" : "");
    }
    std::string head(size_t function) const {
        std::string text = "vec4 f" + std::to_string(function) + "(vec2 p";
        for (size_t i = 0; i < parameters_[function].size(); ++i) {
            const auto& [kind, isArray] = parameters_[function][i];
            text += ", " + declared(kKinds[kind].type, "s" + std::to_string(i), isArray);
        }
        return text + ")";
    }

    std::string piece(char letter) override {
        constexpr const char* kPlaces[] = {"p", "p.yx", "vec2(0.25, 0.5)"};
        if (letter == 'p') return kPlaces[below(std::size(kPlaces))];
        if (letter == 's') return resource({kind_, false});
        if (letter == 'r') return resource({kSampler, false});
        // In the last function this is 0, so it can only read. With four functions, number 1 has
        // two to choose from, 2 and 3.
        const size_t callees = parameters_.size() - function_ - 1;
        if (callees && below(2)) {
            const size_t callee = function_ + 1 + below(callees);
            std::string text = fill("f" + std::to_string(callee) + "(@p");
            for (const Parameter& parameter : parameters_[callee])
                text += ", " + resource(parameter);
            return text + ")";
        }
        // Has to be set before the form is filled in, since each @s in it asks for a resource of
        // this kind.
        kind_ = anyKind();
        return fill(oneOf(kKinds[kind_].reads));
    }

    // A uniform, or rather what the function was given.
    std::string resource(const Parameter& wanted) {
        const std::string kind = std::to_string(wanted.kind);
        std::vector<std::string> choices = {"many" + kind + element(wanted.isArray)};
        if (!wanted.isArray) choices.insert(choices.end(), {"one" + kind, "two" + kind});
        // An array can give one of its elements, but a single resource cannot stand for an array.
        // Each match goes in three times to be chosen more often: one match for a single resource
        // has 3 of 6 chances.
        for (size_t i = 0; i < parameters_[function_].size(); ++i) {
            const Parameter& given = parameters_[function_][i];
            if (given.kind == wanted.kind && given.isArray >= wanted.isArray)
                choices.insert(choices.end(), 3,
                               "s" + std::to_string(i) + element(given.isArray == wanted.isArray));
        }
        return choices[below(choices.size())];
    }
    std::string element(bool isWhole) {
        // The last one is known only when the shader runs, and gives 1 or 2, so it stays within
        // the three elements.
        constexpr const char* kElements[] = {"[0]", "[1]", "[2]", "[(int(data[2].x) & 1) + 1]"};
        return isWhole ? "" : kElements[below(std::size(kElements))];
    }

    uint32_t kindCount_;
    std::vector<std::vector<Parameter>> parameters_;
    size_t function_ = 0;  // that is being written
    uint32_t kind_ = 0;    // that is being read
};
