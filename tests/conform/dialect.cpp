// The front end takes the GLSL of Vulkan. Older dialects become that word by word, and what they
// had from fixed functions is declared in front of the text, whose lines keep their numbers.
#include <algorithm>
#include <bit>
#include <regex>
#include <set>
#include <utility>

#include "conform/case.h"

namespace conform {
namespace {

using frontend::Stage;

// Reworks the text of shaders before the front end sees it. `reword` moves the initialisers of
// uniforms into `uniforms`, applies kPhrases, then goes through the text word by word with
// kRewordings and collects the declarations that the new names need. The other functions make
// variants of such a text: with medium precision, with 16-bit floats, or with a stage split in
// two. withMediumPrecision and withHalves put their additions right behind the first line, so the
// version must stand there already. Regular expressions and counted braces do the work, not a
// parser, so words in comments are matched too.
struct Rewording {
    // Takes the place of the key in the text, and is also the name that the declaration gets.
    std::string word;
    std::string declaration = "";  // what stands before it
};

// clang-format off
const std::map<std::string, Rewording> kRewordings = {
    {"attribute",                    {"in"}},
    {"gl_Vertex",                    {kPlaceAttribute, "in vec4"}},
    {"gl_ModelViewProjectionMatrix", {kProjectionUniform, "uniform mat4"}},
    {"gl_FrontColor",                {"fixed_Color", "out vec4"}},
    {"gl_Color",                     {"fixed_Color", "in vec4"}},
    {"gl_Color of a vertex",         {kColorUniform, "uniform vec4"}},
    {"gl_MultiTexCoord0",            {kTexCoordAttribute, "in vec4"}},
    {"gl_TexCoord",                  {"fixed_TexCoord", "varying vec4[8]"}},
    {"gl_FragColor",                 {"fixed_FragColor", "layout(location = 0) out vec4"}},
    {"gl_FragData",                  {"fixed_FragData", "layout(location = 0) out vec4[4]"}},
    {"gl_VertexID",                  {"gl_VertexIndex"}},
    {"gl_InstanceID",                {"gl_InstanceIndex"}},
    {"gl_InstanceIDARB",             {"gl_InstanceIndex"}},
    {"GL_ARB_draw_buffers",          {"GL_ARB_explicit_attrib_location"}},  // which is known too
};
// clang-format on

const std::pair<std::regex, const char*> kPhrases[] = {
    // Much that was an extension is part of 450, where the front end does not know its name.
    {std::regex(R"((#\s*extension\s+\w+\s*:\s*)require\b)"), "$1enable"},
    {std::regex(R"(\btexture(?:[123]D|Cube)(?:Rect|Array)?(Proj)?(Lod|Grad)?(?:ARB|EXT)?(\s*\())"),
     "texture$1$2$3"},
    {std::regex(R"(\bftransform\s*\(\s*\))"), "(gl_ModelViewProjectionMatrix * gl_Vertex)"},
};

// Only an initialiser that lists every component is understood, or the one that all have, or those
// on a matrix's diagonal. Gives the number of elements.
size_t readInitialiser(const std::smatch& match, Uniforms& uniforms) {
    // A number has to follow the start, a bracket, a comma or a space. So the 4 of `vec4(` and the
    // 3 of `float[3](` are not taken for components.
    static const std::regex kNumber(R"((?:^|[(,\s])(-?[\d.][\w.+-]*))");
    // The groups are the size of a vector, then the columns and rows of a matrix.
    static const std::regex kType(R"(float|u?int|[iu]?vec(\d)|mat(\d)(?:x(\d))?)");
    const std::string type = match[2], name = match[4], list = match[6];
    const std::string length = match[3].matched ? match[3] : match[5];
    const bool isArray = match[3].matched || match[5].matched;
    std::vector<uint32_t> words;
    for (std::sregex_iterator at(list.begin(), list.end(), kNumber), end; at != end; ++at)
        words.push_back(Line((*at)[1]).component(type));

    std::smatch shape;
    const bool isKnown = std::regex_match(type, shape, kType);
    const auto digit = [&](int group, size_t otherwise) {
        return shape[group].matched ? std::stoul(shape[group]) : otherwise;
    };
    // A group that did not match counts as 1, except that a matrix without rows is square: vec3
    // gives 3, mat3 gives 3 * 3 = 9, and mat2x3 gives 2 * 3 = 6.
    const size_t size = isKnown ? digit(1, 1) * digit(2, 1) * digit(3, digit(2, 1)) : 0;
    // An array without a length gets it from its list: four numbers for `vec2 a[]` make two
    // elements. With five numbers the division also gives 2, and the check below then turns the
    // case away, as 2 * 2 is not 5.
    const size_t count = !isArray          ? 1
                         : !length.empty() ? std::stoul(length)
                                           : words.size() / std::max<size_t>(size, 1);
    // One number for a whole vector or matrix, as in `vec3(1.0)`. Arrays are left out, since there
    // one number could not be told from a list that is too short.
    if (isKnown && !isArray && words.size() == 1 && size > 1) {
        const size_t rows = digit(3, digit(2, 0));
        const uint32_t word = words[0];
        words.assign(size, 0);
        // For vectors `rows` is 0 and every component gets the number. For matrices, whose
        // components lie column after column, it goes where column and row are equal: with mat2x3
        // that is i = 0 and i = 4, and the others stay 0.
        for (size_t i = 0; i < size; ++i)
            if (!rows || i / rows == i % rows) words[i] = word;
    }
    if (!isKnown || words.size() != size * count)
        notTranslated("this initialiser of a uniform", match[0]);
    // An array is stored element by element, as "weights[0]", "weights[1]" and so on; anything
    // else goes under its bare name.
    for (size_t i = 0; i < count; ++i) {
        uniforms[!isArray ? name : name + "[" + std::to_string(i) + "]"].assign(
            words.begin() + i * size, words.begin() + (i + 1) * size);
    }
    return count;
}

std::string withoutInitialisers(std::string text, Uniforms& uniforms) {
    // The groups are the declaration without its initialiser, the type, a length behind the type,
    // the name, a length behind the name, and the list. readInitialiser relies on these numbers.
    // The semicolon is not part of the match, so it stays in the text.
    static const std::regex kInitialised(
        R"((\buniform\s+(\w+)(?:\[(\d*)\])?\s+(\w+)(?:\[(\d*)\])?)\s*=([^;]*))");
    // Searches from the start again after each replacement, which moves the text that `match`
    // points into. It ends because a replaced declaration has no `=` left to match.
    for (std::smatch match; std::regex_search(text, match, kInitialised);) {
        std::string declaration = match[1];
        const std::string length = std::to_string(readInitialiser(match, uniforms));
        // Without its list, `a[]` would no longer tell its length, so three elements make it
        // `a[3]`.
        if (const size_t open = declaration.find("[]"); open != declaration.npos)
            declaration.insert(open + 1, length);
        text.replace(match.position(), match.length(), declaration);
    }
    return text;
}

// The text begins with its version.
void insertDeclaration(std::string& text, const std::string& declaration) {
    text.insert(text.find('\n') + 1, declaration + ";\n");
}

// Takes an unsigned char because std::isalnum is not defined for the negative values that a plain
// char may have.
bool isInWord(unsigned char letter) {
    return std::isalnum(letter) || letter == '_';
}

}  // namespace

std::string withSharedUniformsHigh(const std::string& text, const std::string& otherStages) {
    // The match itself ends before the type, and the lookahead finds the name, so `highp ` can go
    // between the two. The type has to follow `uniform` directly, so a declaration that already
    // has a precision there is passed over.
    static const std::regex kUniform(
        R"(\buniform\s+(?=(?:float|u?int|[iu]?vec|mat)\w*[^;{]*\s(\w+)))");
    std::string result;
    auto rest = text.cbegin();
    for (std::smatch match; std::regex_search(rest, text.cend(), match, kUniform);) {
        // The name must stand in a declaration of a uniform there; its use in an expression does
        // not count.
        const std::regex twin("\\buniform\\s[^;{]*\\b" + match[1].str() + "\\b");
        result += match.prefix().str() + match.str();
        if (std::regex_search(otherStages, twin)) result += "highp ";
        rest = match[0].second;
    }
    return result.append(rest, text.cend());
}

std::string withMediumPrecision(std::string text, bool forIntegers, Uniforms& uniforms) {
    // Takes what follows a `<` if it looks like a tolerance: 1e-5 and 0.01 do, 0.5 does not.
    static const std::regex kTolerance(R"((<\s*)(\d[\d.]*e-\d+|0\.0\d+)\b)");
    std::smatch match;
    // The first tolerance found sets the uniform. Once it has a value, numbers in later texts stay
    // as they are, since they may differ from it. The value is read before the text is replaced,
    // as `match` points into the text.
    if (!uniforms.contains(kToleranceUniform) && std::regex_search(text, match, kTolerance)) {
        uniforms[kToleranceUniform] = {Line(match[2]).component("float")};
        text.replace(match.position(2), match.length(2), kToleranceUniform);
        insertDeclaration(text, std::string("uniform float ") + kToleranceUniform);
    }
    // Goes in after the uniform and so stands above it, which puts the tolerance under this
    // precision as well.
    insertDeclaration(text, "precision mediump float");
    if (forIntegers) insertDeclaration(text, "precision mediump int");
    return text;
}

std::string withHalves(std::string text) {
    // Applied in this order: `float` becomes float16_t, `mat2x3` becomes f16mat2x3, and 0.5 or
    // 1.0f become 0.5hf and 1.0hf. Integers and doubles such as 1.0lf do not match, nor does the
    // 16 in the new names.
    static const std::pair<std::regex, const char*> kWords[] = {
        {std::regex(R"(\bfloat\b)"), "float16_t"},
        {std::regex(R"(\b(vec[234]|mat[234](?:x[234])?)\b)"), "f16$1"},
        {std::regex(
             R"((^|[^\w.])((?:\d+\.\d*|\.\d+)(?:[eE][-+]?\d+)?|\d+[eE][-+]?\d+)[fF]?(?!\w))"),
         "$1$2hf"}};
    // The version has to remain the first line, with the extensions behind it and ahead of the
    // types that need them.
    const size_t body = text.find('\n') + 1;
    std::string rest = text.substr(body);
    for (const auto& [word, half] : kWords) rest = std::regex_replace(rest, word, half);
    return text.substr(0, body) +
           "#extension GL_EXT_shader_explicit_arithmetic_types : require\n"
           "#extension GL_EXT_shader_16bit_storage : require\n" +
           rest;
}

// One has the body of main, and the other those of all other functions.
std::vector<frontend::Source> asObjects(std::span<const frontend::Source> sources) {
    static const std::regex kFunction(R"((\w+)\s*\([^()]*\)\s*$)");
    std::vector<frontend::Source> objects;
    for (const frontend::Source& source : sources) {
        const std::string& text = source.text;
        // The first gets main and the second the other functions. Both are copies, so they keep
        // the stage and whatever else the source has.
        frontend::Source halves[] = {source, source};
        for (frontend::Source& half : halves) half.text.clear();
        size_t done = 0;
        for (size_t at; (at = text.find('{', done)) != text.npos;) {
            size_t end = at;
            // Stops at the brace that closes the block, where the depth is back at 0, or at the
            // end of the text.
            for (int depth = 0;
                 end < text.size() && (depth += (text[end] == '{') - (text[end] == '}'));)
                ++end;
            const std::string body = text.substr(at, end + 1 - at);
            std::string head = text.substr(done, at - done);
            // Without a closing brace `end` is the size of the text, and one more would make the
            // last substr throw.
            done = std::min(end + 1, text.size());
            std::smatch function;
            // A macro may look like a function with a body, but both halves need it whole.
            const bool isMacro = head[head.rfind('\n') + 1] == '#';
            const bool isFunction = !isMacro && std::regex_search(head, function, kFunction);
            const bool isMain = isFunction && function[1] == "main";
            // What is no function, such as a struct or a block, goes whole into both halves: here
            // into the second, and below into the first.
            halves[!isMain].text += head + body;
            // The half without main still needs the declarations in this head, so it keeps a
            // prototype under a name that nothing calls.
            if (isMain) head.replace(head.rfind("main"), 4, "notMain");
            // The lines keep their numbers.
            halves[isMain].text +=
                head +
                (isFunction ? ";" + std::string(std::ranges::count(body, '\n'), '\n') : body);
        }
        for (frontend::Source& half : halves) {
            half.text += text.substr(done);
            objects.push_back(half);
        }
    }
    return objects;
}

std::string reword(Stage stage, const std::string& given, Uniforms& uniforms) {
    std::string text = withoutInitialisers(given, uniforms);
    // The end of the line stays, so that the lines behind it keep their numbers.
    if (const size_t at = text.find("#version"); at != text.npos)
        text.erase(at, text.find('\n', at) - at);
    // Has to come before the loop over words, which replaces the names that the text for
    // ftransform() brings in.
    for (const auto& [phrase, meaning] : kPhrases) text = std::regex_replace(text, phrase, meaning);
    static const std::regex kOnlyColor(R"(\bgl_FragColor\b)");
    // Both names would be declared at location 0, so a shader that mentions gl_FragData gets one
    // array for both.
    if (text.find("gl_FragData") != text.npos)
        text = std::regex_replace(text, kOnlyColor, "gl_FragData[0]");

    const std::string direction = stage == Stage::Fragment ? "in" : "out";
    std::string body;
    std::set<std::string> declarations, redeclared;
    // Takes a run of letters, digits and underscores as one word, and any other character by
    // itself, so that `body` gets everything that is not replaced.
    for (auto at = text.begin(); at != text.end();) {
        const auto end = isInWord(*at) ? std::find_if_not(at, text.end(), isInWord) : at + 1;
        std::string word(std::exchange(at, end), end);
        if (word == "varying") word = direction;
        if (word == "invariant" && stage == Stage::Fragment) word.clear();  // only of outputs now
        // No word of the text has spaces in it, so this key cannot be met by accident.
        if (word == "gl_Color" && stage == Stage::Vertex) word += " of a vertex";
        if (const auto found = kRewordings.find(word); found != kRewordings.end()) {
            word = found->second.word;
            std::string declaration = found->second.declaration;
            if (declaration.starts_with("varying")) declaration.replace(0, 7, direction);
            // Behind a type the shader declares the name itself, as in `varying vec4
            // gl_TexCoord[2]`, and a second declaration would clash. The same holds if the text
            // already has the new name. The set keeps one declaration however often a name is
            // used.
            if (body.ends_with("vec4 ")) {
                redeclared.insert(word);
            } else if (!declaration.empty() && !redeclared.contains(word) &&
                       text.find(word) == text.npos) {
                declarations.insert(declaration + " " + word + ";\n");
            }
        }
        body += word;
    }
    std::string head = "#version 450\n";
    for (const std::string& declaration : declarations) head += declaration;
    // `body` still begins with the first line of the given text, so the front end reports lines as
    // the case has them.
    return head + "#line 1\n" + body;
}

}  // namespace conform
