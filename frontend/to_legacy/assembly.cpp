// GL_KEX_asm, the extension in which the built-in libraries say what GLSL cannot. Each function
// kex_asm_<name> stands for one instruction or group. It is declared as an extended instruction
// whose number is its row here.
#include "to_legacy/emitter.h"

namespace frontend::legacy {
namespace {

// What becomes of the arguments a, b, c and d; t is the result.
enum Form {
    // For the forms that reach the end of assemblyInstruction, the GLSL result type sizes the
    // target. Rows with a single parameter, such as get_sampler_lbs, leave b empty, and the
    // builder adds no source for an empty operand.
    kPlain,     // opcode t, a, b
    kStore,     // b goes to the address a
    // The instruction has no offset parameter in GLSL, so the builder gets a constant 0 for it.
    kAtomic,    // on the address a, with b
    kWrite,     // opcode c, a, b: the target is what is written
    kModified,  // modifier a, c, then opcode t, a, b
    // A row with three parameters, such as texgather, leaves d empty, so its modifier gets one
    // source only.
    kPaired,    // modifier c, d, then opcode t, a, b
    kFromHalf,  // a half in the low bits becomes a float
    kToHalf,    // and back, to the nearest; the other bits are not defined
};

// In a signature, G stands for nothing, i and u, and S for each shape of a sampler.
struct Row {
    // Without the kex_asm_ prefix. Several rows may share a name as overloads; each still has its
    // own number.
    const char* name;
    const char* result;
    // The commas matter: assemblyDeclarations puts highp behind each of them, so parameters must
    // be separated by nothing else.
    const char* parameters;
    Form form;
    uint32_t opcode;
    // Read for kModified and kPaired only. The rows that give a format write 0 here just to reach
    // the next field.
    uint32_t modifier = ztSL_NOP;
    // Used by kStore, kPlain and the modified forms. A load with a format needs a conversion
    // afterwards, because its GLSL result is 32 bits wide.
    std::optional<uint32_t> format = {};  // in memory, when it is not that of the value
};

// clang-format off
const Row kRows[] = {
    {"load_uint",         "uint",  "uint, uint",                   kPlain,    ztSL_LOAD},
    {"load_int",          "int",   "uint, uint",                   kPlain,    ztSL_LOAD},
    {"load_float",        "float", "uint, uint",                   kPlain,    ztSL_LOAD},
    {"load_uvec2",        "uvec2", "uint, uint",                   kPlain,    ztSL_LOAD},
    {"load_uvec4",        "uvec4", "uint, uint",                   kPlain,    ztSL_LOAD},
    {"load_ivec4",        "ivec4", "uint, uint",                   kPlain,    ztSL_LOAD},
    {"load_vec4",         "vec4",  "uint, uint",                   kPlain,    ztSL_LOAD},
    {"load_uint8",        "uint",  "uint, uint",                   kPlain,    ztSL_LOAD, 0, ztSL_UINT8},
    {"load_int8",         "int",   "uint, uint",                   kPlain,    ztSL_LOAD, 0, ztSL_INT8},
    {"load_uint16",       "uint",  "uint, uint",                   kPlain,    ztSL_LOAD, 0, ztSL_UINT16},
    {"load_int16",        "int",   "uint, uint",                   kPlain,    ztSL_LOAD, 0, ztSL_INT16},
    {"store",             "void",  "uint, uint",                   kStore,    ztSL_STORE1},
    {"store",             "void",  "uint, int",                    kStore,    ztSL_STORE1},
    {"store",             "void",  "uint, float",                  kStore,    ztSL_STORE1},
    {"store",             "void",  "uint, Gvec2",                  kStore,    ztSL_STORE1},
    {"store",             "void",  "uint, Gvec4",                  kStore,    ztSL_STORE1},
    {"store_uint8",       "void",  "uint, uint",                   kStore,    ztSL_STORE1, 0, ztSL_UINT8},
    {"store_uint16",      "void",  "uint, uint",                   kStore,    ztSL_STORE1, 0, ztSL_UINT16},
    {"atomadd",           "uint",  "uint, uint",                   kAtomic,   ztSL_ATOMADD},
    {"atomadd",           "int",   "uint, int",                    kAtomic,   ztSL_ATOMADD},
    {"atomsub",           "uint",  "uint, uint",                   kAtomic,   ztSL_ATOMSUB},
    {"atomsub",           "int",   "uint, int",                    kAtomic,   ztSL_ATOMSUB},
    {"atomxchg",          "uint",  "uint, uint",                   kAtomic,   ztSL_ATOMXCHG},
    {"atomxchg",          "int",   "uint, int",                    kAtomic,   ztSL_ATOMXCHG},
    {"atommin",           "uint",  "uint, uint",                   kAtomic,   ztSL_ATOMMIN},
    {"atommin",           "int",   "uint, int",                    kAtomic,   ztSL_ATOMMIN},
    {"atommax",           "uint",  "uint, uint",                   kAtomic,   ztSL_ATOMMAX},
    {"atommax",           "int",   "uint, int",                    kAtomic,   ztSL_ATOMMAX},
    {"atomor",            "uint",  "uint, uint",                   kAtomic,   ztSL_ATOMOR},
    {"atomor",            "int",   "uint, int",                    kAtomic,   ztSL_ATOMOR},
    {"atomand",           "uint",  "uint, uint",                   kAtomic,   ztSL_ATOMAND},
    {"atomand",           "int",   "uint, int",                    kAtomic,   ztSL_ATOMAND},
    {"atomxor",           "uint",  "uint, uint",                   kAtomic,   ztSL_ATOMXOR},
    {"atomxor",           "int",   "uint, int",                    kAtomic,   ztSL_ATOMXOR},
    {"atomcmpxchg",       "uint",  "uint, uvec2",                  kAtomic,   ztSL_ATOMCMPXCHG},
    {"atomcmpxchg",       "int",   "uint, ivec2",                  kAtomic,   ztSL_ATOMCMPXCHG},
    {"image_rd_float",    "vec4",  "uvec4, ivec2",                 kPlain,    ztSL_IMAGE_RD},
    {"image_rd_int",      "ivec4", "uvec4, ivec2",                 kPlain,    ztSL_IMAGE_RD},
    {"image_rd_uint",     "uvec4", "uvec4, ivec2",                 kPlain,    ztSL_IMAGE_RD},
    {"image_rd_3d_float", "vec4",  "uvec4, ivec3",                 kPlain,    ztSL_IMAGE_RD_3D},
    {"image_rd_3d_int",   "ivec4", "uvec4, ivec3",                 kPlain,    ztSL_IMAGE_RD_3D},
    {"image_rd_3d_uint",  "uvec4", "uvec4, ivec3",                 kPlain,    ztSL_IMAGE_RD_3D},
    {"image_wr",          "void",  "uvec4, ivec2, Gvec4",          kWrite,    ztSL_IMAGE_WR},
    {"image_wr_3d",       "void",  "uvec4, ivec3, Gvec4",          kWrite,    ztSL_IMAGE_WR_3D},
    {"image_addr",        "uint",  "uvec4, ivec2",                 kPlain,    ztSL_IMAGE_ADDR},
    {"image_addr_3d",     "uint",  "uvec4, ivec3",                 kPlain,    ztSL_IMAGE_ADDR_3D},
    {"texld",             "Gvec4", "GsamplerS, vec4",              kPlain,    ztSL_TEXLD},
    {"texldp",            "Gvec4", "GsamplerS, vec4",              kPlain,    ztSL_TEXLDP},
    {"texldpcf",          "Gvec4", "GsamplerS, vec4",              kPlain,    ztSL_TEXLDPCF},
    {"texldpcfproj",      "Gvec4", "GsamplerS, vec4",              kPlain,    ztSL_TEXLDPCFPROJ},
    {"texld_bias",        "Gvec4", "GsamplerS, vec4, float",       kModified, ztSL_TEXLD,    ztSL_TEXBIAS},
    {"texld_lod",         "Gvec4", "GsamplerS, vec4, float",       kModified, ztSL_TEXLD,    ztSL_TEXLOD},
    {"texld_grad",        "Gvec4", "GsamplerS, vec4, vec4, vec4",  kPaired,   ztSL_TEXLD,    ztSL_TEXGRAD},
    {"texld_u",           "Gvec4", "GsamplerS, ivec4, int",        kModified, ztSL_TEXLD_U,  ztSL_TEXLOD},
    {"texgather",         "Gvec4", "GsamplerS, vec4, int",         kPaired,   ztSL_TEXLD,    ztSL_TEXGATHER},
    {"texgather_pcf",     "Gvec4", "GsamplerS, vec4, int, float",  kPaired,   ztSL_TEXLDPCF, ztSL_TEXGATHER},
    {"texfetch_ms",       "Gvec4", "GsamplerS, ivec4, int",        kModified, ztSL_TEXLD,    ztSL_TEXFETCH_MS},
    {"get_sampler_lbs",   "ivec4", "GsamplerS",                    kPlain,    ztSL_GET_SAMPLER_LBS},
    {"get_sampler_lmm",   "ivec4", "GsamplerS",                    kPlain,    ztSL_GET_SAMPLER_LMM},
    {"texldpcf_lod",      "Gvec4", "GsamplerS, vec4, float",       kModified, ztSL_TEXLDPCF, ztSL_TEXLOD},
    {"texldpcf_bias",     "Gvec4", "GsamplerS, vec4, float",       kModified, ztSL_TEXLDPCF, ztSL_TEXBIAS},
    {"get_image_size",    "ivec4", "uvec4",                        kPlain,    ztSL_GET_SAMPLER_LBS},
    {"from_half",          "float", "uint",                        kFromHalf, ztSL_CONV},
    {"from_half",          "vec2",  "uvec2",                       kFromHalf, ztSL_CONV},
    {"from_half",          "vec3",  "uvec3",                       kFromHalf, ztSL_CONV},
    {"from_half",          "vec4",  "uvec4",                       kFromHalf, ztSL_CONV},
    {"to_half",            "uint",  "float",                       kToHalf,   ztSL_CONV},
    {"to_half",            "uvec2", "vec2",                        kToHalf,   ztSL_CONV},
    {"to_half",            "uvec3", "vec3",                        kToHalf,   ztSL_CONV},
    {"to_half",            "uvec4", "vec4",                        kToHalf,   ztSL_CONV},
};
// clang-format on

// Those that the text does not name may need an extension that it does not have.
constexpr const char* kShapes[] = {"1D",         "1DArray",         "2D",          "3D",
                                   "Cube",       "2DArray",         "2DMS",        "2DMSArray",
                                   "CubeArray",  "2DRect",          "2DShadow",    "2DArrayShadow",
                                   "CubeShadow", "CubeArrayShadow", "2DRectShadow"};

// Finds the word only where no letter, digit or underscore touches it. So kex_asm_load_int is not
// found inside kex_asm_load_int8, nor sampler2D inside isampler2D or sampler2DArray.
bool hasWord(std::string_view text, const std::string& word) {
    const auto isInWord = [&](size_t at) {
        // For a match at the very start, at - 1 wraps to the largest size_t. This bound then makes
        // it count as outside the text, so the start is a word boundary.
        return at < text.size() &&
               (std::isalnum(static_cast<unsigned char>(text[at])) || text[at] == '_');
    };
    // A match inside a longer word does not end the search; it goes on one character later.
    for (size_t at = 0; (at = text.find(word, at)) != text.npos; ++at)
        if (!isInWord(at - 1) && !isInWord(at + word.size())) return true;
    return false;
}

// The search resumes behind the inserted text. That is needed for S, since a shape such as
// 2DShadow has an S of its own that must stay. With an empty replacement the text shrinks by one
// letter each time, so the loop still ends.
std::string replaced(std::string text, char letter, const std::string& by) {
    for (size_t at = 0; (at = text.find(letter, at)) != text.npos; at += by.size())
        text.replace(at, 1, by);
    return text;
}

}  // namespace

// Builds the GLSL prototypes for the instructions that the text names. The id in each one is what
// assemblyInstruction later receives as in[1], so both must be built from the same table.
std::string assemblyDeclarations(std::string_view text) {
    // Pairs of prefix and shape for the sampler types found, for example {"u", "2DArray"} for
    // usampler2DArray.
    std::vector<std::pair<std::string, std::string>> samplers;
    for (const std::string prefix : {"", "i", "u"}) {
        for (const char* shape : kShapes)
            if (hasWord(text, prefix + "sampler" + shape)) samplers.emplace_back(prefix, shape);
    }
    std::string declarations = "#extension GL_EXT_spirv_intrinsics : require\n";
    // There is no break after a match, so one name brings in all its overloads: kex_asm_store
    // declares five rows.
    for (const Row& row : kRows) {
        const std::string name = std::string("kex_asm_") + row.name;
        if (!hasWord(text, name)) continue;
        const std::string result = row.result;
        // For load_uint this gives "highp uint kex_asm_load_uint(highp uint, highp uint);". A void
        // result must go without the qualifier, which GLSL does not allow there.
        const std::string signature = (result == "void" ? result : "highp " + result) + " " + name +
                                      "(highp " + replaced(row.parameters, ',', ", highp") + ");\n";
        // The id is the distance of the row from the start of kRows, which is why the loop takes
        // rows by reference; a copy would have another address. All variants that come from one
        // row share its id, because their types are known from the SPIR-V.
        const auto declare = [&](const std::string& prefix, const std::string& shape) {
            declarations +=
                "spirv_instruction(extensions = [\"SPV_KHR_non_semantic_info\"], set = \"" +
                std::string(kAssemblySet) + "\", id = " + std::to_string(&row - kRows) + ") " +
                replaced(replaced(signature, 'G', prefix), 'S', shape);
        };
        // This test comes ahead of the one for G, because sampler rows contain both letters and
        // must get prefix and shape as a pair. When the text names no sampler type, such a row
        // yields no declaration.
        if (signature.find('S') != signature.npos) {
            for (const auto& [prefix, shape] : samplers) declare(prefix, shape);
        } else if (signature.find('G') != signature.npos) {
            // Gvec4 becomes vec4, ivec4 and uvec4 here, three prototypes from one row.
            for (const char* prefix : {"", "i", "u"}) declare(prefix, "");
        } else {
            declare("", "");
        }
    }
    return declarations;
}

// Turns one call of a kex_asm_ function back into chip instructions. in[1] is the row and the
// arguments start at in[2]. Forms without a result, or with a fixed sequence, return early; the
// others share the target made from the result type.
Value Emitter::assemblyInstruction(const Instruction& in) {
    // The number comes from the module, so it is checked before it indexes the table.
    if (in[1] >= std::size(kRows)) spirv::notTranslated("this instruction of GL_KEX_asm");
    const Row& row = kRows[in[1]];
    Value given;
    for (const Id id : in.from(2)) {
        // An argument may arrive as a pointer; then its value is loaded first. Each argument is a
        // single operand, hence the at(0).
        const bool isPointer = module_.typeOf(id).kind == spv::OpTypePointer;
        given.push_back(isPointer ? load(pointer(id)).at(0) : operand(id));
    }
    // Fills the missing arguments with empty operands, so that a to d can be bound whatever the
    // row takes. The references must come after this, since resizing may move the elements.
    given.resize(4);
    const Operand &a = given[0], &b = given[1], &c = given[2], &d = given[3];
    // Only the format of the operand decides how much is stored: store_uint8 relabels its uint as
    // ztSL_UINT8, while plain store keeps the format of b.
    if (row.form == kStore) {
        code_.store(a, b.as(row.format.value_or(b.format)));
        return {};
    }
    if (row.form == kWrite) {
        // The data takes the place of the target, which is named by a register number and a mask.
        // A constant has no register, so the data is first copied to a temp.
        code_.add({row.opcode, code_.copy(c), a, b});
        return {};
    }
    if (row.form == kAtomic) return {code_.atomic(row.opcode, a, 0u, b)};
    // The relabelling changes no bits; it tells convert that the source is a half, which leads to
    // ztSL_CONV.
    if (row.form == kFromHalf) return {code_.convert(a.as(ztSL_FLOAT16), ztSL_FLOAT)};
    // The result is a half in a register, and GLSL declares it as uint, so it is relabelled
    // without another conversion.
    if (row.form == kToHalf) return {code_.convert(a, ztSL_FLOAT16, ztSL_ROUND_RTNE).as(ztSL_UINT)};

    const Operand shape = shapesOf(resultType(in)).at(0);
    // With a format of its own, the row loads into a temp of that format: load_int8 has a
    // ztSL_INT8 target although the function returns int.
    const Operand result = code_.temp(row.format.value_or(shape.format), shape.count);
    if (row.form == kPlain) {
        code_.add({row.opcode, result, a, b});
    } else {
        // The modifier and its instruction are one group, so whatever the builder must compute for
        // their sources goes in front of both and not between them.
        code_.group(
            {row.form == kModified ? Code{row.modifier, {}, a, c} : Code{row.modifier, {}, c, d},
             {row.opcode, result, a, b}});
    }
    // Brings a narrow value to the declared 32-bit type, for example ztSL_UINT16 to ztSL_UINT for
    // load_uint16.
    return {row.format ? code_.convert(result, shape.format) : result};
}

}  // namespace frontend::legacy
