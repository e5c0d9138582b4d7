// Random OpenCL C for a kernel k whose functions hand images and samplers to each other.
#pragma once

#include <vector>

#include "builtins/opencl/images.h"
#include "frontend/random_text.h"

// Writes a kernel and one to four helper functions as random text, in which piece() replaces each
// letter after an at-sign. The constructor first draws the parameters of all functions, since
// headers, calls and the choice of arguments depend on them, and then writes the bodies in order.
// Meanwhile function_ tells given() whose arguments may be named, and kind_ tells piece() which
// kind a statement is about. Calls go only to functions with a higher number, so there is no
// recursion.
class ImageWriter final : TextWriter {
  public:
    explicit ImageWriter(uint32_t seed) : TextWriter(seed) {
        parameters_.resize(2 + below(4));
        // The kernel has two arguments of each kind, in the order of kKinds: a0 to a11 are images,
        // a12 and a13 samplers, and data comes last. givenImages() has to keep to this order.
        for (uint32_t kind = 0; kind < std::size(kKinds); ++kind)
            parameters_[0].insert(parameters_[0].end(), 2, kind);
        for (size_t i = 1; i < parameters_.size(); ++i)
            for (uint32_t count = 1 + below(3); count--;)
                parameters_[i].push_back(below(std::size(kKinds)));
        std::string head =
            "#pragma OPENCL EXTENSION cl_khr_3d_image_writes : enable\n"
            "constant sampler_t smooth = CLK_NORMALIZED_COORDS_TRUE | CLK_FILTER_LINEAR |"
            " CLK_ADDRESS_CLAMP_TO_EDGE;\n";
        // Declared up front, so that a body can call functions that are defined after it.
        for (size_t i = 1; i < parameters_.size(); ++i) head += headOf(i) + ";\n";
        pieces.push_back(head);
        for (function_ = 0; function_ < parameters_.size(); ++function_) {
            std::string text = headOf(function_) + " {\n" +
                               (function_ ? "" : "float4 p = data[get_global_id(0)];\n") +
                               "const sampler_t near = CLK_ADDRESS_REPEAT |"
                               " CLK_NORMALIZED_COORDS_TRUE | CLK_FILTER_NEAREST;\n"
                               "float4 sum = 0;\n";
            for (uint32_t count = 2 + below(3); count--;) text += fill("@S\n");
            pieces.push_back(text +
                             (function_ ? "return sum; }\n" : "data[get_global_id(0)] = sum; }\n"));
        }
    }

    // What all sources have in common, and then one definition each. The kernel is the first.
    std::vector<std::string> pieces;

    static std::vector<images::Image> givenImages() {
        std::vector<images::Image> all;
        for (const Kind& kind : kKinds)
            for (uint32_t i = 0; i < 2 && kind.format; ++i)
                all.push_back({*kind.format, images::kShapes[kind.shape]});
        return all;
    }

  private:
    struct Kind {
        const images::Format* format;  // none for a sampler
        uint32_t shape;
        const char* type;
        // Statements to pick from. In them, @g is a read_only image2d_t for a sampler to read.
        std::vector<const char*> uses;
    };
    // @i: one of this kind, @s: a sampler, @n: a small number
    inline static const Kind kKinds[] = {
        {&images::kFloat,
         0,
         "read_only image2d_t",
         {"sum += read_imagef(@i, @s, p.xy);", "sum += read_imagef(@i, @s, p.yx);",
          "sum += read_imagef(@i, (int2)(@n, p.x));",
          "sum.xy += convert_float2(get_image_dim(@i));"}},
        {&images::kInt32,
         1,
         "read_only image3d_t",
         {"sum += convert_float4(read_imagei(@i, (int4)(@n, 1, @n, 0)));",
          "sum.z += get_image_depth(@i);"}},
        {&images::kFormats[9],
         2,
         "read_only image2d_array_t",
         {"sum += convert_float4(read_imageui(@i, (int4)(@n, @n, p.y * 2, 0)));",
          "sum.w += get_image_array_size(@i);"}},
        {&images::kFloat, 5, "read_only image1d_buffer_t", {"sum += read_imagef(@i, @n);"}},
        {&images::kFormats[9],
         0,
         "write_only image2d_t",
         {"write_imageui(@i, (int2)(get_global_id(0), @n), (uint4)(@n, 2, 3, p.x * 9));"}},
        {&images::kFloat,
         1,
         "write_only image3d_t",
         {"write_imagef(@i, (int4)(get_global_id(0), @n, @n, 0), p);"}},
        {nullptr, 0, "sampler_t", {"sum += read_imagef(@g, @i, p.xy);"}},
    };

    std::string headOf(size_t function) const {
        std::string text =
            function ? "float4 f" + std::to_string(function) + "(" : "kernel void k(";
        // Names follow the position, as in given(). The comma after each is right, because p or
        // data still follows.
        for (size_t i = 0; i < parameters_[function].size(); ++i)
            text += kKinds[parameters_[function][i]].type + (" a" + std::to_string(i)) + ", ";
        return text + (function ? "float4 p)" : "global float4* data)");
    }
    std::string piece(char letter) override {
        if (letter == 'n') return std::to_string(below(2));
        if (letter == 'i') return given(kind_);
        if (letter == 'g') return given(0);
        if (letter == 's') {
            // The sampler has to stay the last kind of kKinds, and the plain 2D image the first,
            // which @g and the check for it below take as kind 0.
            const std::string known = given(std::size(kKinds) - 1);
            return known.empty() || below(2) ? below(2) ? "smooth" : "near" : known;
        }
        if (below(5) == 0) return fill("for (int i = 0; i < 2; i++) { @S }");
        if (below(5) == 0) return fill("if (p.x > 0.4f) { @S }");
        for (uint32_t tries = 0; tries < 20; ++tries) {
            const size_t callees = parameters_.size() - function_ - 1;
            if (!callees || below(2)) {
                // Set before fill(), as it decides what @i becomes. A sampler is of use only if
                // the function also has an image of kind 0.
                kind_ = below(std::size(kKinds));
                if (!given(kind_).empty() && (kKinds[kind_].format || !given(0).empty()))
                    return fill(oneOf(kKinds[kind_].uses));
                continue;
            }
            const size_t callee = function_ + 1 + below(callees);
            std::string text = "sum += f" + std::to_string(callee) + "(";
            // If this function lacks a wanted kind, text turns empty and stays so, and the call is
            // given up. From the kernel, a call of an f1 that takes kinds 0 and 6 may become "sum
            // += f1(a1, a12, p * 0.5f);".
            for (const uint32_t wanted : parameters_[callee])
                text = text.empty() || given(wanted).empty() ? "" : text + given(wanted) + ", ";
            if (!text.empty()) return text + "p * 0.5f);";
        }
        // Needs no argument, so it fits a function for which no try worked out.
        return "sum += p;";
    }
    // One of the arguments.
    std::string given(uint32_t kind) {
        const std::vector<uint32_t>& all = parameters_[function_];
        const auto count = static_cast<uint32_t>(std::ranges::count(all, kind));
        if (!count) return "";
        // How many matches to pass over. If the kinds are 0, 6, 0 and kind 0 is wanted, a 1 here
        // passes over a0 and gives a2. The loop below needs no bound, as there is at least one
        // match.
        uint32_t left = below(count);
        for (size_t i = 0;; ++i)
            if (all[i] == kind && !left--) return "a" + std::to_string(i);
    }

    std::vector<std::vector<uint32_t>> parameters_;
    size_t function_ = 0;  // that is being written
    uint32_t kind_ = 0;    // that is being used
};
