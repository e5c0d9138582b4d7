// A sampler on the texels of type $T that _kex_fetch_$SOURCE gives. Directions from `axes` on are
// not filtered: they choose a layer, or are 0. Integers have no linear filter.
// What //@ and $ mean is said in builtins/library/template.h.
$T4 _kex_sample_$SOURCE(uint4 image, uint4 more, float4 at, int axes, uint sampler) {
    const int4 size = _kex_getImageSize(image, more);
    const int4 isAxis = (int4)(0, 1, 2, 3) < axes;
    const int4 layer = clamp(convert_int4_rte(at), (int4)0, size - 1);
    at = _kex_unnormalized(at, size, sampler);
    //@if $T == float
    if (sampler & LINEAR) {
        const float4 first = floor(at - 0.5f);
        const float4 share = select((float4)0.0f, at - 0.5f - first, isAxis);
        float4 sum = 0.0f;
        for (int corner = 0; corner < 1 << axes; ++corner) {
            const int4 isSecond = (corner & (int4)(1, 2, 4, 0)) != 0;
            const int4 place = _kex_addressed(convert_int4(first) - isSecond, size, sampler);
            const float4 weight = select(1.0f - share, share, isSecond);
            sum += weight.x * weight.y * weight.z *
                   _kex_fetch_$SOURCE(image, more, select(layer, place, isAxis));
        }
        return sum;
    }
    //@end
    const int4 nearest = _kex_addressed(convert_int4(floor(at)), size, sampler);
    return _kex_fetch_$SOURCE(image, more, select(layer, nearest, isAxis));
}
