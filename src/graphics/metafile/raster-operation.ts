/** The codes that nearly all files use. */
const COMMON: Readonly<Record<number, (pattern: number, source: number, destination: number) => number>> = {
  0x00: () => 0,
  0xff: () => 255,
  0xcc: (_, source) => source,
  0xaa: (_, __, destination) => destination,
  0xf0: (pattern) => pattern,
  0x66: (_, source, destination) => source ^ destination,
  0x88: (_, source, destination) => source & destination,
  0xee: (_, source, destination) => source | destination,
  0x55: (_, __, destination) => ~destination & 255,
  0x33: (_, source) => ~source & 255,
}

/** Combines brush, source and picture bit by bit: each code is the table of its eight answers. */
export function evaluateRop3Byte(rop: number, pattern: number, source: number, destination: number): number {
  // Higher bits are dropped, so a caller must first shift the wanted byte of a longer code down.
  const code = rop & 255
  const common = COMMON[code]
  if (common) return common(pattern, source, destination) & 255
  let result = 0
  for (let bit = 0; bit < 8; bit++) {
    // Pattern weighs 4, source 2 and destination 1. With code 0xb8 and bits 1, 0 and 1 the place
    // is 5, and bit 5 of 0xb8 is 1.
    const place = ((pattern >>> bit) & 1) * 4 + ((source >>> bit) & 1) * 2 + ((destination >>> bit) & 1)
    result |= ((code >>> place) & 1) << bit
  }
  return result
}

/**
 * Lays the answers for source 1 over those for source 0; a difference means that the source
 * matters. 0xf0 gives 0x30 twice, so there it does not.
 */
export const ropUsesSource = (code: number): boolean => ((code >>> 2) & 0x33) !== (code & 0x33)

/**
 * Compares the upper four answers with the lower four: 0xcc gives 0x0c twice, so it needs no
 * brush.
 */
export const ropUsesPattern = (code: number): boolean => ((code >>> 4) & 0x0f) !== (code & 0x0f)

/**
 * The code is the index, so the order is fixed. Inverting entries can be negative: ~0 is -1.
 */
const ROP2: readonly ((drawn: number, before: number) => number)[] = [
  (drawn) => drawn,
  () => 0,
  (drawn, before) => ~(drawn | before),
  (drawn, before) => before & ~drawn,
  (drawn) => ~drawn,
  (drawn, before) => drawn & ~before,
  (_, before) => ~before,
  (drawn, before) => drawn ^ before,
  (drawn, before) => ~(drawn & before),
  (drawn, before) => drawn & before,
  (drawn, before) => ~(drawn ^ before),
  (_, before) => before,
  (drawn, before) => before | ~drawn,
  (drawn) => drawn,
  (drawn, before) => drawn | ~before,
  (drawn, before) => drawn | before,
  () => 255,
]

/** Combines what a pen or brush draws with what was there. */
export const evaluateRop2 = (code: number): ((drawn: number, before: number) => number) => ROP2[code] ?? ROP2[0]!
