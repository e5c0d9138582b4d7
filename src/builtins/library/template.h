// The library text lies in ../text as GLSL and OpenCL C, and the build embeds it. What differs only
// in a type, a shape or a format is written once; comment lines say how it is repeated:
//
//     //@include glsl/header.glsl
//
//     //@for T in float vec2 vec3 vec4
//     $T twice_$T($T x) { return x + x; }
//     //@end
//
//     //@table integers  T     BITS          a table has a name and columns,
//     //@                int   31            and a row a line; "-" is an empty cell
//     //@                uint  32
//     //@end
//     //@for integers                        once for each row, anywhere behind the table
//     //@if $T == int ivec2                  one of these; also "!=", "$ON", "!$ON" and "A && B"
//     //@else
//     //@end
//     //@end
//
// A variable's name has capital letters only, so that $T4 and $T_x need no braces; ${T}X has them.
// Values that stand together are one word: "$A$B != 11" holds unless both switches are on.
// An empty value and "0" are off. Lines that are nothing but a comment are dropped.
#pragma once

#include <span>
#include <string_view>

#include "tzc/base.h"

namespace tzc {

struct TextFile {
    std::string_view name;  // its path below the folder
    std::string_view text;
};
extern const std::span<const TextFile> kEmbeddedTexts;

struct TextVariable {
    std::string_view name;
    std::string_view value;
};

// Expands the file `name`; *length does not count the closing zero. Without a buffer that is all,
// else the buffer must have room for what was counted. A fault in the template is printed, and is
// invalid data.
ztSTATUS expandTemplate(std::span<const TextFile> files, std::string_view name,
                        std::span<const TextVariable> variables, char* buffer, uint32_t* length);

}  // namespace tzc
