// What the functions on textures share. `size` is that of the base level: width, height, and depth
// or the number of layers.
// What //@ and $ mean is said in builtins/library/template.h.

#define LAYER(coordinate) max(floor((coordinate) + 0.5), 0.0)

// The face of a cube that a direction meets: its middle, and the directions of its s and t.
void _kex_evaluate_UV(vec3 direction, out vec3 middle, out vec3 s, out vec3 t) {
    vec3 size = abs(direction);
    vec3 side = mix(vec3(1.0), vec3(-1.0), lessThan(direction, vec3(0.0)));
    if (size.z >= size.x && size.z >= size.y) {
        middle = vec3(0.0, 0.0, side.z);
        s = vec3(side.z, 0.0, 0.0);
        t = vec3(0.0, -1.0, 0.0);
    } else if (size.y >= size.x) {
        middle = vec3(0.0, side.y, 0.0);
        s = vec3(1.0, 0.0, 0.0);
        t = vec3(0.0, 0.0, side.y);
    } else {
        middle = vec3(side.x, 0.0, 0.0);
        s = vec3(0.0, 0.0, -side.x);
        t = vec3(0.0, -1.0, 0.0);
    }
}

//@for classes
// A chip that cannot fetch a sample has the four of a pixel as two by two texels.
$Gvec4 _kex_fetch_sample_$CLASS($Gsampler2D tex, ivec2 size, ivec3 at, int number) {
//@if $MSFETCH
    return kex_asm_texfetch_ms(tex, at.xyzz, number);
//@else
    vec2 texel = vec2(2 * at.xy + ivec2(number & 1, number >> 1));
    return kex_asm_texld_lod(tex, vec4((texel + 0.5) / vec2(2 * size), vec2(at.z)), 0.0);
//@end
}
//@end
