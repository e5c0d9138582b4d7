// The control stage that OpenGL has of its own. It is written as GLSL from what the evaluation
// stage reads, and the two agree on locations, since a name can only be that of the input.
#include <bit>

#include "spirv/module.h"

namespace frontend {
namespace {

using spirv::Type;

// Each word ends in a space, so the result can stand right before "in", "out" or a type: Flat and
// Centroid together give "flat centroid ".
std::string interpolationOf(const spirv::Decorations& decorations) {
    std::string words;
    for (const auto& [which, word] : {std::pair(spv::DecorationFlat, "flat "),
                                      std::pair(spv::DecorationNoPerspective, "noperspective "),
                                      std::pair(spv::DecorationCentroid, "centroid "),
                                      std::pair(spv::DecorationSample, "sample "),
                                      std::pair(spv::DecorationRelaxedPrecision, "mediump ")})
        if (decorations.contains(which)) words += word;
    return words;
}

// Location 3 with component 2 gives "layout(location = 3, component = 2) ". A component of 0 is
// left out, being what GLSL assumes.
std::string placeOf(const spirv::Decorations& decorations) {
    if (!decorations.contains(spv::DecorationLocation)) return "";
    std::string place = "location = " + std::to_string(decorations.get(spv::DecorationLocation));
    if (const uint32_t component = decorations.get(spv::DecorationComponent))
        place += ", component = " + std::to_string(component);
    return "layout(" + place + ") ";
}

// The constructor collects declarations and copies from the module; text() merely puts them
// together with the state, which therefore plays no part in the collecting.
class DefaultControl {
  public:
    explicit DefaultControl(const Spirv& evaluation) : module_(evaluation) {
        for (const spirv::Instruction& variable : module_.variables)
            if (isInput(variable) && hasVertices(module_, Stage::TessEvaluation, variable))
                handOn(variable);
    }

    // The state must have defaultLevels, which are read here without a test.
    std::string text(const PipelineState& state) const {
        const auto levels = [](const char* name, std::span<const float> values) {
            std::string text;
            // Levels are written as their bits, so that they come through exactly and need no
            // decimal form: 1.0 becomes uintBitsToFloat(1065353216u).
            for (size_t i = 0; i < values.size(); ++i)
                text += std::string(name) + "[" + std::to_string(i) + "] = uintBitsToFloat(" +
                        std::to_string(std::bit_cast<uint32_t>(values[i])) + "u);\n";
            return text;
        };
        // As many vertices go out as come in, so invocation i can copy vertex i. The structs stand
        // before the variables because GLSL wants a type declared before its use.
        return "#version 450\nlayout(vertices = " + std::to_string(state.patchVertices) +
               ") out;\n" + structs_ + variables_ + "void main() {\n" + copies_ +
               levels("gl_TessLevelOuter", state.defaultLevels->outer) +
               levels("gl_TessLevelInner", state.defaultLevels->inner) + "}\n";
    }

  private:
    void handOn(const spirv::Instruction& variable) {
        const Type& type = typeOfOneVertex(module_, Stage::TessEvaluation, variable);
        const bool isBlock = module_.decorations(type.id).contains(spv::DecorationBlock);
        // The first member tells a block of built-ins. It needs no declaration, as gl_in and
        // gl_out exist already.
        if (isBlock && type.fields.at(0).decorations.contains(spv::DecorationBuiltIn))
            return copy("gl_out", "gl_in", ".gl_Position"),
                   copy("gl_out", "gl_in", ".gl_PointSize");
        // The result id is unique in the module, so the variable with id 12 becomes in12 and out12
        // whatever it was called.
        const std::string number = std::to_string(variable.result), from = "in" + number,
                          to = "out" + number;
        const spirv::Decorations& decorations = module_.decorations(variable.result);
        const std::string head = placeOf(decorations) + interpolationOf(decorations),
                          what = isBlock ? module_.name(type.id) + membersOf(type) : nameOf(type);
        // The empty brackets are for the vertices and come before the variable's own lengths: two
        // floats for each vertex give "in float in12[][2];".
        variables_ += head + "in " + what + " " + from + "[]" + lengthsOf(type) + ";\n";
        variables_ += head + "out " + what + " " + to + "[]" + lengthsOf(type) + ";\n";
        // GLSL cannot assign a block as a whole, so its members are copied one by one; other
        // variables are copied entire, arrays and structs included.
        if (!isBlock) return copy(to, from, "");
        for (const spirv::Field& field : type.fields) copy(to, from, "." + field.name);
    }

    void copy(const std::string& to, const std::string& from, const std::string& member) {
        // An invocation may write only its own vertex of the outputs, hence this index on both
        // sides.
        const std::string place = "[gl_InvocationID]" + member;
        copies_ += to + place + " = " + from + place + ";\n";
    }

    // The outermost length comes first, as in GLSL: two arrays of three give "[2][3]".
    static std::string lengthsOf(const Type& type) {
        return type.isArray() ? "[" + std::to_string(type.count) + "]" + lengthsOf(*type.element)
                              : "";
    }

    // Serves blocks and structs alike. Through nameOf it may add to structs_, so it must run
    // before the text that uses those structs is put together.
    std::string membersOf(const Type& type) {
        std::string text = " {\n";
        for (const spirv::Field& field : type.fields) {
            text += placeOf(field.decorations) + interpolationOf(field.decorations) +
                    nameOf(*field.type) + " " + field.name + lengthsOf(*field.type) + ";\n";
        }
        return text + "}";
    }

    // Without the lengths of an array.
    std::string nameOf(const Type& whole) {
        const Type& type = whole.withoutArrays();
        if (type.isStruct()) {
            const std::string head = "struct " + module_.name(type.id);
            // The members are written out before the search, so a nested struct is in structs_
            // ahead of the one that holds it. The brace in the search keeps "struct Light" from
            // matching "struct Lights".
            if (const std::string members = membersOf(type);
                structs_.find(head + " {") == structs_.npos)
                structs_ += head + members + ";\n";
            return module_.name(type.id);
        }
        // Indexed by Shape::Scalar, which begins with Float, Int and Uint. GLSL allows no bool
        // among the inputs of a stage.
        constexpr const char *kScalars[] = {"float", "int", "uint"}, *kPrefixes[] = {"", "i", "u"};
        const Shape shape = type.shape();
        const std::string rows = std::to_string(shape.rows);
        // GLSL puts the columns first: three columns of four rows are mat3x4.
        if (shape.columns > 1) return "mat" + std::to_string(shape.columns) + "x" + rows;
        return shape.rows > 1 ? kPrefixes[shape.scalar] + ("vec" + rows) : kScalars[shape.scalar];
    }

    const spirv::Module module_;
    std::string structs_, variables_, copies_;
};

}  // namespace

GlslModule compileDefaultControl(const Spirv& evaluation, const PipelineState& state) {
    // The span below points to this one source, so one module comes back.
    const Source source = {Stage::TessControl, DefaultControl(evaluation).text(state)};
    return compileGlslModules({&source, 1}).at(0);
}

}  // namespace frontend
