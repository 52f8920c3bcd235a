/*
 * Converts margins and column gaps between stored CSS pixels and the text of a length field.
 * Reading goes through storedLengths and writtenLength; typed text passes typedLength, the range
 * check in readLength and a check for room on the page before it reaches formatSection. Both
 * directions share the chosen unit, so a bare number is read in the unit in which lengths are
 * shown.
 */
import { ref, type Ref } from 'vue'
import { typedDecimal, withUsualDigits } from '@/text/numbers'
import type { WordSection } from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { DEFAULT_PAGE } from './page-presets'

/** CSS pixels. */
export const LENGTH_UNITS = { cm: 96 / 2.54, mm: 96 / 25.4, in: 96, pt: 96 / 72 } as const
export type LengthUnit = keyof typeof LENGTH_UNITS

export const PAGE_LENGTHS = ['marginTop', 'marginBottom', 'marginLeft', 'marginRight', 'columnGap'] as const
export type PageLength = (typeof PAGE_LENGTHS)[number]

/** Margins and the room between columns, in the unit that people chose. */
export interface DocxPageLengths {
  readonly pageLengthUnit: Ref<LengthUnit>
  pageLength(key: PageLength): string
  /** What leaves no room for text is refused. */
  setPageLength(key: PageLength, text: string): void
}

/** The widest margin that word processors take: 22 inches. */
const MOST = 22 * 96

/**
 * Missing values become one inch, or half an inch for the gap; a stored zero is kept.
 */
const storedLengths = ({ pageMargins, columnGap }: WordSection): Record<PageLength, number> => ({
  marginTop: pageMargins?.top ?? 96,
  marginBottom: pageMargins?.bottom ?? 96,
  marginLeft: pageMargins?.left ?? 96,
  marginRight: pageMargins?.right ?? 96,
  columnGap: columnGap ?? 48,
})
/**
 * Rounds to two decimals, so 96 pixels give "2.54" in cm. Reading the text back can differ
 * slightly: 100 pixels give "2.65", which is about 100.16.
 */
export const writtenLength = (pixels: number, unit: LengthUnit): string =>
  String(Math.round((pixels / LENGTH_UNITS[unit]) * 100) / 100)

const UNIT_NAMES: { readonly [name: string]: LengthUnit } = { '"': 'in', 厘米: 'cm', 毫米: 'mm', 英寸: 'in', 磅: 'pt' }

/** The pixels of a length as people type it: in the unit of its field, or in one that they name behind the number. */
export function typedLength(text: string, unit: LengthUnit): number | undefined {
  const [, number = '', name = ''] = /^([-+]?[\d.,]+)\s*(\D*)$/.exec(withUsualDigits(text.trim())) ?? []
  // The cast checks nothing: an unknown name finds no factor, the product becomes NaN, and the
  // result is undefined. "2 CM" passes through the lower-casing and gives about 75.6.
  const own = name === '' ? unit : (UNIT_NAMES[name] ?? (name.toLowerCase() as LengthUnit))
  const pixels = typedDecimal(number) * LENGTH_UNITS[own]
  return number && Number.isFinite(pixels) ? pixels : undefined
}

/**
 * Both bounds are included: "22 in" gives 2112 and passes, "22.1 in" and negative lengths do not.
 */
export function readLength(text: string, unit: LengthUnit): number | undefined {
  const pixels = typedLength(text, unit)
  return pixels !== undefined && pixels >= 0 && pixels <= MOST ? pixels : undefined
}

export function useDocxPageLengths(
  editor: Pick<DocxEditorController, 'activeSection' | 'formatSection'>,
): DocxPageLengths {
  const pageLengthUnit = ref<LengthUnit>('cm')
  return {
    pageLengthUnit,
    pageLength: (key) => writtenLength(storedLengths(editor.activeSection.value)[key], pageLengthUnit.value),
    setPageLength(key, text) {
      const length = readLength(text, pageLengthUnit.value)
      if (length === undefined) return
      const { pageSize = DEFAULT_PAGE } = editor.activeSection.value
      const next = { ...storedLengths(editor.activeSection.value), [key]: length }
      // More than one centimetre must remain. On a page 816 pixels wide the margins must total
      // less than about 778, so 384 + 384 fits and 400 + 400 does not.
      const hasRoom = (a: number, b: number, room: number) => a + b < room - LENGTH_UNITS.cm
      const isSound =
        hasRoom(next.marginLeft, next.marginRight, pageSize.width) &&
        hasRoom(next.marginTop, next.marginBottom, pageSize.height)
      // Sends only the edited key, so the defaults filled in for the check are not written to the
      // section.
      if (isSound) editor.formatSection({ [key]: length })
    },
  }
}
