// An input at another place in the pixel: its value, moved along its derivatives. The link adds the
// arguments from `mode` on. A place is given from the pixel's corner, in pixels.
// What //@ and $ mean is said in builtins/library/template.h.

#define AT_CENTROID 0
#define AT_SAMPLE 1
#define MIDDLE vec2(0.5)

#define PIXEL int mode, vec4 position, bool isMultisample, bool shadesSamples, int ownSample
#define SAMPLES vec4 sample0, vec4 sample1, vec4 sample2, vec4 sample3
#define PLACE_OF(number) _kex_sample_place(number, sample0, sample1, sample2, sample3)
// Where the value was interpolated.
#define OWN_PLACE (isMultisample && (shadesSamples || mode == AT_SAMPLE) ? PLACE_OF(ownSample) : MIDDLE)

vec2 _kex_sample_place(int number, SAMPLES) {
    vec4 pair = (number & 2) == 0 ? vec4(sample0.xy, sample1.xy) : vec4(sample2.xy, sample3.xy);
    return (number & 1) == 0 ? pair.xy : pair.zw;
}

// The mean of the samples that are covered, which lies inside the primitive.
vec2 _kex_calculate_sample_mask(int coverage, SAMPLES) {
    vec4 covered = vec4(ivec4(coverage) >> ivec4(0, 1, 2, 3) & 1);
    float count = dot(covered, vec4(1.0));
    vec2 sum = covered.x * sample0.xy + covered.y * sample1.xy + covered.z * sample2.xy + covered.w * sample3.xy;
    return count == 0.0 || count == 4.0 ? MIDDLE : sum / count;
}

//@for widths
$T _kex_interpolate_$T($T value, vec2 way) {
    return value + dFdx(value) * way.x + dFdy(value) * way.y;
}

$T _kex_interpolateAtCentroid_$T($T value, PIXEL, int coverage, SAMPLES) {
    vec2 way = _kex_calculate_sample_mask(coverage, sample0, sample1, sample2, sample3) - OWN_PLACE;
    return _kex_interpolate_$T(value, isMultisample && mode != AT_CENTROID ? way : vec2(0.0));
}

$T _kex_interpolateAtSample_$T($T value, int number, PIXEL, SAMPLES) {
    return _kex_interpolate_$T(value, (isMultisample ? PLACE_OF(number) : MIDDLE) - OWN_PLACE);
}

$T _kex_interpolateAtOffset_$T($T value, vec2 offset, PIXEL, SAMPLES) {
    return _kex_interpolate_$T(value, MIDDLE + offset - OWN_PLACE);
}
//@end
