/*
 * Turns the choices of a layout menu into patches for a section's format, and reads the current
 * choice back from a section. Lengths are kept in CSS pixels throughout, so presets in inches or
 * millimetres are converted once, at 96 pixels to the inch. The patch functions return undefined
 * when there is nothing to change, and the reading functions when no preset fits. Reading allows
 * for small rounding differences, since sizes in millimetres seldom give whole pixels.
 */
import type { TextKey } from '@/ui/base'
import type { DocxCommand, SectionSetup, WordSection } from '@/word/model'

export type SectionPatch = DocxCommand<'section.format'>['format']

const INCH = 96
const CENTIMETRE = INCH / 2.54
const MILLIMETRE = CENTIMETRE / 10

/** Inches, from the top on clockwise. */
export const MARGIN_PRESETS: Readonly<Record<string, readonly [number, number, number, number]>> = {
  normal: [1, 1, 1, 1],
  narrow: [0.5, 0.5, 0.5, 0.5],
  moderate: [1, 0.75, 1, 0.75],
  wide: [1, 2, 1, 2],
}

interface PaperSize {
  readonly id: string
  readonly label: string
  /** CSS pixels, upright. */
  readonly width: number
  readonly height: number
  readonly hint: string
}

/**
 * The sizes are multiplied into pixels, while the hint keeps the numbers in the unit they were
 * given in.
 */
const inches = (id: string, label: string, width: number, height: number): PaperSize => ({
  id,
  label,
  width: width * INCH,
  height: height * INCH,
  hint: `${width}″ × ${height}″`,
})
const millimetres = (id: string, label: string, width: number, height: number): PaperSize => ({
  id,
  label,
  width: width * MILLIMETRE,
  height: height * MILLIMETRE,
  hint: `${width} × ${height} mm`,
})

export const PAPER_SIZES: readonly PaperSize[] = [
  inches('letter', 'Letter', 8.5, 11),
  inches('legal', 'Legal', 8.5, 14),
  inches('executive', 'Executive', 7.25, 10.5),
  millimetres('a3', 'A3', 297, 420),
  millimetres('a4', 'A4', 210, 297),
  millimetres('a5', 'A5', 148, 210),
  millimetres('b5', 'B5 (JIS)', 182, 257),
]

export const COLUMN_COUNTS = [1, 2, 3] as const

export const DEFAULT_PAGE = { width: 8.5 * INCH, height: 11 * INCH }

/**
 * An id without a preset, such as "custom", gives no patch. "moderate" becomes 96, 72, 96 and 72
 * pixels from the top on clockwise.
 */
export function marginPatch(id: string): SectionPatch | undefined {
  const inchesOf = MARGIN_PRESETS[id]
  if (!inchesOf) return undefined
  const [marginTop, marginRight, marginBottom, marginLeft] = inchesOf.map((value) => value * INCH)
  return { marginTop: marginTop!, marginRight: marginRight!, marginBottom: marginBottom!, marginLeft: marginLeft! }
}

/**
 * An orientation that is set wins over the sides. Without any page size, 0 is compared with 1,
 * which gives portrait; a square page is portrait, too.
 */
export const orientationOf = ({ pageSize }: SectionSetup): 'portrait' | 'landscape' =>
  pageSize?.orientation ?? ((pageSize?.width ?? 0) > (pageSize?.height ?? 1) ? 'landscape' : 'portrait')

const turned = (size: { readonly width: number; readonly height: number }, orientation: 'portrait' | 'landscape') => {
  // Sorting the sides first makes the result independent of how the size lay before: 1123 × 794
  // becomes 794 × 1123 for portrait, and so does 794 × 1123.
  const [short, long] = [Math.min(size.width, size.height), Math.max(size.width, size.height)]
  const isWide = orientation === 'landscape'
  return { width: isWide ? long : short, height: isWide ? short : long, orientation }
}

/** Nothing when the page already lies that way. The margins turn with the page. */
export function orientationPatch(section: WordSection, orientation: string): SectionPatch | undefined {
  if (orientation !== 'portrait' && orientation !== 'landscape') return undefined
  if (orientationOf(section) === orientation) return undefined
  return { pageSize: turned(section.pageSize ?? DEFAULT_PAGE, orientation) }
}

export function paperSizePatch(section: WordSection, id: string): SectionPatch | undefined {
  const size = PAPER_SIZES.find((one) => one.id === id)
  // The new paper lies as the old one did: A5 on a landscape page becomes about 794 wide and 559
  // high.
  return size && { pageSize: turned(size, orientationOf(section)) }
}

/** The paper that a section has, within a pixel. */
export function paperSizeOf({ pageSize = DEFAULT_PAGE }: SectionSetup): PaperSize | undefined {
  // The presets are upright, so a landscape page has to be turned before it is compared. A page of
  // 1123 × 794 is then within half a pixel of A4.
  const upright = turned(pageSize, 'portrait')
  return PAPER_SIZES.find(
    ({ width, height }) => Math.abs(width - upright.width) < 1.5 && Math.abs(height - upright.height) < 1.5,
  )
}

/** Paper, how it lies, its margins and columns in words. */
export function describeSetup(
  setup: SectionSetup,
  tr: (key: TextKey, values?: Readonly<Record<string, unknown>>) => string,
) {
  const { pageSize = DEFAULT_PAGE, pageMargins, columnCount = 1 } = setup
  // One decimal at most: 816 pixels give "21.6", and 756 give "20" rather than "20.0".
  const centimetres = (pixels: number) => (pixels / CENTIMETRE).toFixed(1).replace(/\.0$/, '')
  const size = `${centimetres(pageSize.width)} × ${centimetres(pageSize.height)} cm`
  const { top, right, bottom, left } = pageMargins ?? { top: INCH, right: INCH, bottom: INCH, left: INCH }
  const margins = [top, right, bottom, left].map(centimetres).join(' / ')
  return [
    paperSizeOf(setup)?.label ?? size,
    tr(`docx.layout.${orientationOf(setup)}`),
    `${tr('docx.layout.margins')} ${margins} cm`,
    columnCount === 1 ? tr('docx.layout.oneColumn') : tr('docx.layout.columns', { count: columnCount }),
  ]
}

export function marginPresetOf({ pageMargins }: WordSection): string | undefined {
  if (!pageMargins) return undefined
  const { top, right, bottom, left } = pageMargins
  // The same order as in the presets, because the sides are compared by index.
  const here = [top, right, bottom, left]
  return Object.keys(MARGIN_PRESETS).find((id) =>
    MARGIN_PRESETS[id]!.every((value, index) => Math.abs(value * INCH - here[index]!) < 1.5),
  )
}
