/** Office files measure drawings in English metric units, which hold points, pixels and millimetres without a remainder. */
export const EMU_PER_POINT = 12_700
/** CSS pixels, of which 96 make an inch. */
export const EMU_PER_PIXEL = 9525
