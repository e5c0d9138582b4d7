#version 450
const int COLUMNS = 8;
layout(set = 0, binding = 0) uniform Sheet { vec2 screenSize; vec2 spriteSize; int frame; };
layout(location = 0) in vec2 corner;
layout(location = 1) in vec2 place;
layout(location = 2) in int first;
layout(location = 3) in int frameCount;
layout(location = 0) out vec2 uv;

void main() {
    int number = first + frame / 6 % frameCount;
    ivec2 cell = ivec2(number % COLUMNS, number / COLUMNS);
    uv = (vec2(cell) + corner) / float(COLUMNS);
    vec2 pixel = place + corner * spriteSize;
    gl_Position = vec4(pixel / screenSize * 2.0 - 1.0, 0.0, 1.0);
}
