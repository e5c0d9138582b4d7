// Atomics on the images of legacy shaders, whose texels are single words.
// What //@ and $ mean is said in builtins/library/template.h.

//@table operations  NAME      INSTRUCTION
//@                  Add       atomadd
//@                  Min       atommin
//@                  Max       atommax
//@                  And       atomand
//@                  Or        atomor
//@                  Xor       atomxor
//@                  Exchange  atomxchg
//@end

//@for imageShapes
//@for classes
//@if $CLASS == float
float _kex_imageAtomicExchange_image$SHAPE(uvec4 image, $COORDINATE at, float value) {
    return uintBitsToFloat(kex_asm_atomxchg(_kex_image_atomic_address(image, $AT), floatBitsToUint(value)));
}
//@else
//@for operations
$CLASS _kex_imageAtomic$NAME_$Gimage$SHAPE(uvec4 image, $COORDINATE at, $CLASS value) {
    return kex_asm_$INSTRUCTION(_kex_image_atomic_address(image, $AT), value);
}
//@end

$CLASS _kex_imageAtomicCompSwap_$Gimage$SHAPE(uvec4 image, $COORDINATE at, $CLASS expected, $CLASS value) {
    return kex_asm_atomcmpxchg(_kex_image_atomic_address(image, $AT), $Gvec2(expected, value));
}
//@end
//@end
//@end
