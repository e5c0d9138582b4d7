#version 310 es
in vec4 position;
in vec2 texCoord;
out highp vec2 uv;

void main() {
    gl_Position = position;
    uv = texCoord;
}
