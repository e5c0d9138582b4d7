// One application lets all it draws lie on the far plane, and is known by the text of its shaders.
#include <cstring>

#include "tzc/legacy/shader.h"

namespace {

// Blanks, line ends and backslashes of the text are passed over where the pattern has none.
bool containsLoosely(const char* text, const char* pattern) {
    for (; *text; ++text) {
        const char* wanted = pattern;
        if (*text != *wanted) continue;
        for (const char* at = text; *at && *wanted; ++at) {
            if (*at == *wanted)
                ++wanted;
            else if (!std::strchr("\\\t\n\r ", *at))
                break;
        }
        if (!*wanted) return true;
    }
    return false;
}

}  // namespace

ztSTATUS ztSHADER_CheckClipW(const char* vertexSource, const char* fragmentSource,
                             uint32_t* clipW) {
    constexpr char kVertex[] =
        "void main(){gl_Position=mvp*vec4(in_position,1.0);gl_Position.z=gl_Position.w;"
        "out_texcoord0=in_texcoord0;}";
    constexpr char kFragment[] =
        "void main(){gl_FragColor=texture2D(texture_unit0,out_texcoord0);}";
    if (vertexSource && fragmentSource && containsLoosely(vertexSource, kVertex) &&
        containsLoosely(fragmentSource, kFragment))
        *clipW = 1;
    return ztSTATUS_OK;
}
