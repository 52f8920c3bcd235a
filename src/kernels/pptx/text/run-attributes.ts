/*
 * Holds the rules by which fields of a run's style become attributes and back, and the names of
 * underlines in both directions. Underlines stand apart from the table, as many names in files
 * share one CSS style. Reading is therefore coarser than the file in places, and writing gives one
 * plain form for each style.
 */
import type { PptxRunStyle } from '@/presentation/model'
import { isOn, numberOf, shareOf } from '../xml/element'

/** How a field of a run's style stands in an attribute. */
export interface AttributeRule<Field extends string> {
  readonly field: Field
  readonly attribute: string
  readonly read: (text: string) => unknown
  /**
   * Takes never so that rules for different types fit one list; a caller has to cast.
   */
  readonly write: (value: never) => string
  /** What the attribute says where the field is switched off although it would be inherited. */
  readonly off: string
  /** Facts about this very run, which no other takes over. */
  readonly isOwn?: boolean
}

const flag = { read: isOn, write: (value: boolean) => (value ? '1' : '0'), off: '0' }
const text = { read: (value: string) => value, write: (value: string) => value, off: '' }
/**
 * "1800" is 18. Writing rounds, as 1.1 * 100 isn't exactly 110 in floating point.
 */
const hundredths = {
  read: (value: string) => (numberOf(value) ?? 0) / 100,
  write: (value: number) => String(Math.round(value * 100)),
  off: '0',
}

const LINES: Readonly<Record<string, string>> = {
  dbl: 'double',
  wavy: 'wavy',
  wavyHeavy: 'wavy',
  wavyDbl: 'wavy',
  dotted: 'dotted',
  dottedHeavy: 'dotted',
}
/**
 * Not a full inverse of LINES: "wavyDbl" is read as wavy and written as "wavy".
 */
const WRITTEN_LINES: Readonly<Record<string, string>> = {
  solid: 'sng',
  double: 'dbl',
  dotted: 'dotted',
  dashed: 'dash',
  wavy: 'wavy',
}

/** The CSS style of an underline. */
export const underlineStyleOf = (value: string): string | undefined =>
  value === 'none' ? undefined : (LINES[value] ?? (/[dD]ash/.test(value) ? 'dashed' : 'solid'))

/**
 * Never gives "none": a missing or unknown style becomes "sng", so a caller has to deal with text
 * that has no underline beforehand.
 */
export const writtenUnderline = (style: string | undefined): string => WRITTEN_LINES[style ?? 'solid'] ?? 'sng'

/**
 * The size "1800" for switched off is the 18 points with which the cascade starts.
 */
export const RUN_ATTRIBUTES: readonly AttributeRule<keyof PptxRunStyle & string>[] = [
  { field: 'language', attribute: 'lang', ...text },
  { field: 'alternateLanguage', attribute: 'altLang', ...text },
  { field: 'fontSize', attribute: 'sz', ...hundredths, off: '1800' },
  { field: 'bold', attribute: 'b', ...flag },
  { field: 'italic', attribute: 'i', ...flag },
  {
    field: 'strike',
    attribute: 'strike',
    // Double strikes count too, and are written back as single ones.
    read: (value) => value !== 'noStrike',
    write: (value: boolean) => (value ? 'sngStrike' : 'noStrike'),
    off: 'noStrike',
  },
  // Text that doesn't ask for another kerning takes what it inherits.
  { field: 'kerning', attribute: 'kern', ...hundredths, off: '' },
  { field: 'capitalization', attribute: 'cap', ...text, off: 'none' },
  { field: 'characterSpacing', attribute: 'spc', ...hundredths },
  {
    field: 'baseline',
    attribute: 'baseline',
    // A share of 0.3 is held as 30 percent and written as "30000"; negative values lower the text.
    read: (value) => (shareOf(value) ?? 0) * 100,
    write: (value: number) => String(Math.round(value * 1000)),
    off: '0',
  },
  { field: 'normalizeHeight', attribute: 'normalizeH', ...flag },
  { field: 'noProof', attribute: 'noProof', ...flag },
  { field: 'kumimoji', attribute: 'kumimoji', ...flag },
  { field: 'dirty', attribute: 'dirty', ...flag, isOwn: true },
  { field: 'proofingError', attribute: 'err', ...flag, isOwn: true },
  { field: 'smartTagClean', attribute: 'smtClean', ...flag, isOwn: true },
  {
    field: 'smartTagId',
    attribute: 'smtId',
    read: numberOf,
    write: (value: number) => String(value),
    off: '0',
    isOwn: true,
  },
]
