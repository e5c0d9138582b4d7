#version 450
layout(location = 0) in vec4 position;
layout(location = 1) in vec4 place;
layout(location = 0) out vec4 uv;
layout(push_constant) uniform View { mat4 view; };

void main() {
    gl_Position = view * position;
    uv.xy = place.xy;
}
