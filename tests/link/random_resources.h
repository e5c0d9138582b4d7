// Programs with two and more of each resource, and now and then with all that a chip has.
#pragma once

#include <random>
#include <string>
#include <vector>

#include "link/stage_text.h"

// What a driver for the chips of the bed tells an application.
struct ResourceLimits {
    // Every limit has to be at least 2, since amount() takes a remainder by limit - 1 and would
    // divide by zero for 1.
    uint32_t uniformBlocks = 16, storageBlocks = 16, samplers = 16, images = 8;
    uint32_t attributes = 16, varyings = 15, targets = 8;
};

// Each stage adds up what it reads, with weights of its own, so that no value can stand for
// another.
class RandomResources {
  public:
    // Each draw advances the one generator, so a draw added or moved anywhere changes whatever the
    // same seed makes behind it.
    explicit RandomResources(uint32_t seed, const ResourceLimits& limits = {})
        : random_(seed), limits_(limits) {}

    // The number of varyings is drawn once for both stages, so the fragment stage reads just the
    // v0, v1 and so on that the vertex stage writes.
    std::vector<std::string> pair() {
        const uint32_t varyings = amount(limits_.varyings);
        std::string vertex = resources(0, false);
        vertex += inputs(amount(limits_.attributes), "place");
        const std::string outputs =
            numbered(varyings, "vec4 out layout(location=#) v#;") + "vec4 out gl_Position;\n";
        // The vertex text has to be finished here, because the next call of resources() starts
        // declarations_ afresh.
        std::vector<std::string> texts = {
            stageText("VK:vertex", declarations_ + outputs,
                      vertex + results(varyings, "v") + "MUL gl_Position, sum, 0.5\n")};
        const uint32_t targets = amount(limits_.targets);
        std::string fragment = resources(1, true);
        fragment += inputs(varyings, "v");
        texts.push_back(stageText(
            "VK:fragment", declarations_ + numbered(targets, "vec4 out layout(location=#) color#;"),
            fragment + results(targets, "color")));
        return texts;
    }

    std::string compute() {
        // Must run before the text is put together, as it also fills declarations_. Its sets end
        // at 3, which keeps set 9 free for the result.
        const std::string code = resources(0, true);
        return stageText("VK:compute\ngroup_size 1 1 1",
                         declarations_ +
                             "struct R { vec4 a; }\n"
                             "struct R buffer layout(std430 set=9 binding=0) result;\n",
                         code + "STORE value, result, 0u, sum\n");
    }

  private:
    uint32_t below(uint32_t end) { return random_() % end; }
    // One time in four the limit itself, otherwise 2 to 5, or up to the limit where that is less.
    // A limit of 16 gives 2 + below(4), one of 2 gives 2 + below(1), which is 2.
    uint32_t amount(uint32_t limit) {
        return below(4) ? 2 + below(std::min(limit - 1, 4u)) : limit;
    }
    // Eighths from 0.125 to 1.0, which binary floats hold exactly.
    std::string weight() { return std::to_string((1 + below(8)) / 8.0); }
    // Turning the sum by one component before each addition makes the order count, so two
    // resources that change places give another result.
    std::string add() { return "MAD sum, sum.yzwx, " + weight() + ", value\n"; }

    // Declares them in sets of the stage's own, and adds up something from each.
    std::string resources(uint32_t stage, bool hasImages) {
        // Four sets for a stage, one for each kind: image 2 of stage 1 gets set 7, binding 2.
        const auto place = [&](uint32_t kind, uint32_t number) {
            return "set=" + std::to_string(4 * stage + kind) +
                   " binding=" + std::to_string(number) + ") ";
        };
        // 0, 16 or 32, the starts of the three vectors in B.
        const auto offset = [&] { return std::to_string(16 * below(3)) + "u\n"; };
        // Assigned and not appended, so inputs() may add its declarations only after this.
        declarations_ = "struct B { vec4[3] a; }\nvec4 global sum;\nvec4 global value;\n";
        std::string code = "MOV sum, vec4(1.0, 2.0, 3.0, 4.0)\n";
        for (uint32_t i = amount(limits_.uniformBlocks); i--;) {
            const std::string name = "given" + std::to_string(i);
            declarations_ += "struct B uniform layout(std140 " + place(0, i) + name + ";\n";
            code += "LOAD value, " + name + ", " + offset() + add();
        }
        for (uint32_t i = amount(limits_.storageBlocks); i--;) {
            const std::string name = "kept" + std::to_string(i);
            declarations_ += "struct B buffer layout(std430 " + place(1, i) + name + ";\n";
            code += "LOAD value, " + name + ", " + offset() + add();
        }
        for (uint32_t i = amount(limits_.samplers); i--;) {
            const std::string name = "map" + std::to_string(i);
            declarations_ += "sampler2D uniform layout(" + place(2, i) + name + ";\n";
            // The level is spelled out because vertex and compute stages, which have no
            // derivatives to find it from, get this line too.
            code += "TEXLD value, " + name + ", vec2(0.25, " + weight() + "), [lod, 0.0]\n" + add();
        }
        for (uint32_t i = hasImages ? amount(limits_.images) : 0; i--;) {
            const std::string name = "picture" + std::to_string(i);
            declarations_ += "image_2d uniform layout(" + place(3, i) + name + ";\n";
            code += "IMG_READ value, " + name + ", ivec2(1, " + std::to_string(below(3)) + ")\n" +
                    add();
        }
        return code;
    }

    // Takes the locations from 0 on, and adds to both the declarations and the sum, which
    // resources() must have begun.
    std::string inputs(uint32_t count, const std::string& name) {
        std::string code;
        for (uint32_t i = 0; i < count; ++i) {
            const std::string number = std::to_string(i);
            declarations_ += "vec4 in layout(location=" + number + ") " + name + number + ";\n";
            code += "MOV value, " + name + number + "\n" + add();
        }
        return code;
    }

    // Only the code; the caller declares the outputs.
    std::string results(uint32_t count, const std::string& name) {
        std::string code;
        for (uint32_t i = 0; i < count; ++i)
            code += "MUL " + name + std::to_string(i) + ", sum, " + weight() + "\n";
        return code;
    }

    std::mt19937 random_;
    ResourceLimits limits_;
    std::string declarations_;
};
