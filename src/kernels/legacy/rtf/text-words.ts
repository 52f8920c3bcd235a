/*
 * Applies control words about letters to a text format, which is changed in place. changeText
 * tries the tables of switches, underlines and numbers and then the words with rules of their own.
 * Fonts depend on order: a script word is remembered in the format and decides which field the
 * next font word sets. fontOf reads back by the same rule, and asWritten derives the fields for
 * text that runs from right to left.
 */
import type { TextFormat } from '../document/text-format'

export interface RtfTextFormat extends TextFormat {
  /** Which letters the next words about fonts mean; of these the text is, too. */
  script?: 'loch' | 'hich' | 'dbch'
  insertedBy?: number
  insertedOn?: number
  deletedBy?: number
  deletedOn?: number
  isInserted?: boolean
  isDeleted?: boolean
}

/** Where letters run from right to left, the words without an "a" mean those. */
export function asWritten(format: RtfTextFormat): RtfTextFormat {
  // Missing bold and italic become an explicit false, so complexBold and complexItalic are
  // replaced even when they were set before. The complex font is replaced only if there is a font
  // to take its place. The given format is not changed.
  const { rightToLeft, font, size, bold = false, italic = false } = format
  if (!rightToLeft) return format
  return {
    ...format,
    ...(font === undefined ? {} : { complexFont: font }),
    complexSize: size,
    complexBold: bold,
    complexItalic: italic,
  }
}

/**
 * Mirrors the word f in changeText: after dbch the number was stored in eastFont, so it must be
 * looked for there.
 */
export const fontOf = ({ script, font, eastFont }: RtfTextFormat): number | undefined =>
  script === 'dbch' ? eastFont : font

const UNDERLINES: Readonly<Record<string, string>> = {
  ul: 'single',
  uld: 'dotted',
  uldash: 'dash',
  uldashd: 'dotDash',
  uldashdd: 'dotDotDash',
  uldb: 'double',
  ulhwave: 'wavyHeavy',
  ulldash: 'dashLong',
  ulth: 'thick',
  ulthd: 'dottedHeavy',
  ulthdash: 'dashedHeavy',
  ulthdashd: 'dashDotHeavy',
  ulthdashdd: 'dashDotDotHeavy',
  ulthldash: 'dashLongHeavy',
  ululdbwave: 'wavyDouble',
  ulw: 'words',
  ulwave: 'wave',
}

/**
 * A switch without a number is on: b gives true and b0 gives false.
 */
const SWITCHES: Readonly<Record<string, keyof RtfTextFormat>> = {
  b: 'bold',
  i: 'italic',
  strike: 'strike',
  striked: 'doubleStrike',
  caps: 'caps',
  scaps: 'smallCaps',
  v: 'hidden',
  outl: 'outline',
  shad: 'shadow',
  embo: 'emboss',
  impr: 'imprint',
  revised: 'isInserted',
  deleted: 'isDeleted',
}

/**
 * chcbpat and cb set the same field, so the later of the two wins.
 */
const NUMBERS: Readonly<Record<string, keyof RtfTextFormat>> = {
  cs: 'style',
  cf: 'color',
  ulc: 'underlineColor',
  highlight: 'highlight',
  chcbpat: 'background',
  cb: 'background',
  expndtw: 'spacing',
  kerning: 'kerning',
  charscalex: 'scale',
  lang: 'language',
  revauth: 'insertedBy',
  revdttm: 'insertedOn',
  revauthdel: 'deletedBy',
  revdttmdel: 'deletedOn',
}

/** Takes a control word that belongs to letters; false for others. */
export function changeText(format: RtfTextFormat, word: string, value: number | undefined): boolean {
  const set = (name: keyof RtfTextFormat, to: unknown) => {
    ;(format as unknown as Record<string, unknown>)[name] = to
    return true
  }
  const name = SWITCHES[word]
  if (name) return set(name, value !== 0)
  // Zero clears the underline whichever word had set it: uldb followed by ul0 leaves none.
  if (UNDERLINES[word]) return set('underline', value === 0 ? undefined : UNDERLINES[word])
  if (NUMBERS[word]) return set(NUMBERS[word]!, value ?? 0)
  switch (word) {
    case 'ulnone':
      return set('underline', undefined)
    case 'fs':
      // Sizes are in half points, so 24 is 12 points. A missing, zero or negative size gives 24,
      // and 5000 is cut to 3276.
      return set('size', value && value > 0 ? Math.min(value, 3276) : 24)
    case 'super':
      return set('vertical', value === 0 ? undefined : 'superscript')
    case 'sub':
      return set('vertical', value === 0 ? undefined : 'subscript')
    case 'nosupersub':
      return set('vertical', undefined)
    case 'up':
      return set('position', value ?? 6)
    // Raising and lowering share one field told apart by sign: dn4 stores -4, and dn without a
    // number -6.
    case 'dn':
      return set('position', -(value ?? 6))
    case 'rtlch':
    // A direction word forgets the script, so that a following af sets complexFont again. Left to
    // right is stored as undefined, not false.
    case 'ltrch':
      set('script', undefined)
      return set('rightToLeft', word === 'rtlch' || undefined)
    case 'loch':
    case 'hich':
    case 'dbch':
      return set('script', word)
    case 'af':
      // Without a script before it, this is the font of letters that run the other way.
      return set(format.script === 'dbch' ? 'eastFont' : format.script ? 'font' : 'complexFont', value ?? 0)
    case 'afs':
      return set('complexSize', value || undefined)
    case 'ab':
      return set('complexBold', value !== 0)
    case 'ai':
      return set('complexItalic', value !== 0)
    case 'f':
      return set(format.script === 'dbch' ? 'eastFont' : 'font', value ?? 0)
    default:
      // Nothing was changed, so the caller can offer the word elsewhere, as readStyles does with
      // paragraph words and borders.
      return false
  }
}
