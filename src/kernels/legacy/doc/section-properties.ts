/*
 * Applies one stored property at a time to a section's format, changing it in place. Codes that
 * match nothing leave the format as it was.
 */
import type { SectionFormat } from '../document/sections'
import type { Property } from './properties'

const NUMBERS: Readonly<Record<number, keyof SectionFormat>> = {
  0xb01f: 'width',
  0xb020: 'height',
  0xb021: 'left',
  0xb022: 'right',
  0x9023: 'top',
  0x9024: 'bottom',
  0xb025: 'gutter',
  0xb017: 'header',
  0xb018: 'footer',
  0x900c: 'columnSpace',
}
const KINDS = ['continuous', 'nextColumn', 'nextPage', 'evenPage', 'oddPage']
const PAGE_NUMBERS = ['decimal', 'upperRoman', 'lowerRoman', 'upperLetter', 'lowerLetter']

/**
 * An explicit first page wins in either order: it overwrites the 1 that 0x3011 puts there, and
 * `??=` leaves a number alone that is already set. Zero changes neither. Columns are stored as one
 * less than their number, so 1 means two columns.
 */
export function changeSection(format: SectionFormat, { code, value, signed }: Property): void {
  const name = NUMBERS[code]
  if (name) (format as unknown as Record<string, number>)[name] = signed
  else if (code === 0x3009) format.kind = KINDS[value] ?? 'nextPage'
  else if (code === 0x500b) format.columns = value + 1
  else if (code === 0x301d) format.isLandscape = value === 2
  else if (code === 0x300a) format.hasTitlePage = value !== 0
  else if (code === 0x3019) format.hasColumnLine = value !== 0
  else if (code === 0x300e) format.pageNumbers = PAGE_NUMBERS[value]
  else if (code === 0x301a) format.align = [undefined, 'center', 'both', 'bottom'][value]
  else if (code === 0x3011 && value) format.firstPage ??= 1
  else if ((code === 0x501c || code === 0x7044) && value) format.firstPage = value
}
