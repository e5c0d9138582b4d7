// Texels by the image instructions, which convert every format and know the border. They take the
// descriptor as the driver gave it, and a slice by its address.
// What //@ and $ mean is said in builtins/library/template.h.
//@for results

$T4 _kex_fetch_$T(uint4 image, uint4 more, int4 at) {
    const bool isInside = (uint)at.z < _kex_getImageSize(image, more).z;
    return kex_asm_image_rd_3d_$RET(image, (int3)(isInside ? at.x : -1, at.y, image.x + at.z * more.x));
}
//@end
