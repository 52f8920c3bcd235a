const UNITS: Readonly<Record<string, number>> = { px: 1, pt: 4 / 3, pc: 16, in: 96, cm: 96 / 2.54, mm: 9.6 / 2.54 }
const NAMES: Readonly<Record<string, number>> = {
  'xx-small': 9,
  'x-small': 10,
  small: 13,
  medium: 16,
  large: 18,
  'x-large': 24,
  'xx-large': 32,
}

/** The pixels of a size of letters in CSS; nothing where it follows that of others. */
export function fixedLetterSize(size: string): number | undefined {
  const [, digits, unit = ''] = /^([\d.]+)([a-z]+)$/.exec(size) ?? []
  if (!digits) return NAMES[size]
  const scale = UNITS[unit]
  return scale && Number(digits) * scale
}
