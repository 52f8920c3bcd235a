/*
 * Keeps the table of line ends and turns it into menu entries with pictures. A line end is known
 * by its code, which is its place in the table; parseLineEnd brings stored names and numbers to
 * such a code. For the menu, each row's drawing becomes an SVG mask, the mask becomes the style of
 * an entry, and the entries are gathered by category.
 */
import type { MenuItem } from '@/ui/menu'
import type { VsdxArrow } from '../../model'

/**
 * 'none' belongs to code 0 alone, which stands by itself in the menu; each of the others needs an
 * entry in GROUPS, or its line ends appear nowhere.
 */
export type LineEndCategory = 'none' | 'arrow' | 'geometry' | 'marker'

export interface LineEndPreset {
  /** As files have it. */
  readonly code: number
  readonly label: string
  readonly chinese: string
  readonly category: LineEndCategory
  /** Where the line stops, and the drawing of its end; both in a strip that is 24 high and runs from 40 to 72. */
  readonly shaft: number
  readonly head: string
}

/**
 * Non-scaling strokes stay 1.5 thick although heads are drawn at half size. Black is never seen as
 * such: in a mask only the opacity counts.
 */
const STROKE =
  'fill="none" stroke="black" stroke-width="1.5" stroke-linecap="round" stroke-linejoin="round" vector-effect="non-scaling-stroke"'
/**
 * Unfilled even where the path closes with Z, which is how the open triangles are made.
 */
const open = (d: string) => `<path d="${d}" ${STROKE}/>`
const filled = (d: string) => `<path d="${d}" fill="black"/>`
/**
 * Centred on 12, the middle of the strip, where the line runs.
 */
const openCircle = (x: number, r: number) => `<circle cx="${x}" cy="12" r="${r}" ${STROKE}/>`
const filledCircle = (x: number, r: number) => `<circle cx="${x}" cy="12" r="${r}" fill="black"/>`
/**
 * Joined without a separator, since the pieces go straight into the SVG: bars(61, 67) gives two
 * paths from 3 down to 21.
 */
const bars = (...places: readonly number[]) => places.map((x) => open(`M${x} 3 V21`)).join('')
/**
 * From 53 to 67 across and 5 to 19 down, so it is centred on the line too. The paint decides
 * between filled and outlined.
 */
const square = (paint: string) => `<rect x="53" y="5" width="14" height="14" ${paint}/>`
const SMALL_DIAMOND = open('M56 12 L62 6 L68 12 L62 18 Z')

type Row = readonly [label: string, chinese: string, category: LineEndCategory, shaft: number, head: string]

/** Their places are their codes. */
const ROWS: readonly Row[] = [
  ['None', '无', 'none', 68, ''],
  ['Line arrow', '线条箭头', 'arrow', 68, open('M56 5 L68 12 L56 19')],
  ['Small triangle', '小三角形', 'arrow', 68, filled('M59 7 L68 12 L59 17 Z')],
  ['Medium line arrow', '中号线条箭头', 'arrow', 68, open('M53 3 L68 12 L53 21')],
  ['Medium triangle', '中号三角形', 'arrow', 68, filled('M54 4 L68 12 L54 20 Z')],
  ['Inward curved triangle', '内弯三角形', 'arrow', 68, filled('M53 4 L68 12 L53 20 Q59 12 53 4 Z')],
  ['Outward curved triangle', '外弯三角形', 'arrow', 68, filled('M55 4 Q48 12 55 20 L68 12 Z')],
  ['Curved line arrow', '弯曲线条箭头', 'arrow', 68, open('M53 4 Q63 5 68 12 Q63 19 53 20')],
  ['Concave triangle', '凹三角形', 'arrow', 68, filled('M52 4 L68 12 L52 20 L58 12 Z')],
  ['Half arrow', '半箭头', 'arrow', 68, open('M52 12 L68 4')],
  ['Filled circle', '实心圆', 'geometry', 52, filledCircle(60, 7)],
  ['Filled square', '实心方形', 'geometry', 53, square('fill="black"')],
  ['Large line arrow', '大线条箭头', 'arrow', 68, open('M49 2 L68 12 L49 22')],
  ['Large triangle', '大三角形', 'arrow', 68, filled('M49 2 L68 12 L49 22 Z')],
  ['Large open triangle', '大空心三角形', 'arrow', 49, open('M49 2 L68 12 L49 22 Z')],
  ['Small open triangle', '小空心三角形', 'arrow', 60, open('M60 7 L68 12 L60 17 Z')],
  ['Medium open triangle', '中号空心三角形', 'arrow', 54, open('M54 4 L68 12 L54 20 Z')],
  ['Open inward curved triangle', '空心内弯三角形', 'arrow', 54, open('M53 4 L68 12 L53 20 Q59 12 53 4 Z')],
  ['Open outward curved triangle', '空心外弯三角形', 'arrow', 54, open('M55 4 Q48 12 55 20 L68 12 Z')],
  ['Open concave triangle', '空心凹三角形', 'arrow', 54, open('M52 4 L68 12 L52 20 L58 12 Z')],
  ['Open circle', '空心圆', 'geometry', 52, openCircle(60, 7)],
  ['Open square', '空心方形', 'geometry', 53, square(STROKE)],
  ['Open diamond', '空心菱形', 'geometry', 51, open('M51 12 L60 3 L69 12 L60 21 Z')],
  ['Half arrow with bar', '半箭头加竖线', 'marker', 52, open('M52 12 L64 5') + bars(68)],
  ['Single bar', '单竖线', 'marker', 66, bars(66)],
  ['Double bar', '双竖线', 'marker', 61, bars(61, 67)],
  ['Triple bar', '三竖线', 'marker', 56, bars(56, 62, 68)],
  ['Reverse line arrow', '反向线条箭头', 'arrow', 68, open('M68 4 L55 12 L68 20')],
  ['Reverse line arrow with bar', '反向线条箭头加竖线', 'arrow', 68, open('M65 4 L53 12 L65 20') + bars(69)],
  ['Reverse line arrow with circle', '反向线条箭头加圆', 'arrow', 52, open('M66 5 L55 12 L66 19') + openCircle(49, 4)],
  ['Bar with open circle', '竖线加空心圆', 'marker', 52, bars(53) + openCircle(62, 6)],
  ['Open circle with bar', '空心圆加竖线', 'marker', 49, openCircle(56, 6) + bars(67)],
  ['Open circle with double bar', '空心圆加双竖线', 'marker', 45, openCircle(52, 6) + bars(62, 68)],
  ['Open circle with triple bar', '空心圆加三竖线', 'marker', 41, openCircle(48, 6) + bars(58, 63, 68)],
  ['Open circle with diamond', '空心圆加菱形', 'marker', 42, openCircle(49, 6) + SMALL_DIAMOND],
  ['Filled circle with bar', '实心圆加竖线', 'marker', 48, filledCircle(55, 6) + bars(67)],
  ['Filled circle with double bar', '实心圆加双竖线', 'marker', 44, filledCircle(51, 6) + bars(61, 67)],
  ['Filled circle with triple bar', '实心圆加三竖线', 'marker', 40, filledCircle(47, 6) + bars(57, 62, 68)],
  ['Filled circle with diamond', '实心圆加菱形', 'marker', 42, filledCircle(49, 6) + SMALL_DIAMOND],
  ['Double triangle', '双三角形', 'arrow', 68, filled('M48 4 L59 12 L48 20 Z') + filled('M57 4 L68 12 L57 20 Z')],
  ['Double open triangle', '双空心三角形', 'arrow', 48, open('M48 4 L59 12 L48 20 Z M57 4 L68 12 L57 20 Z')],
  ['Small open circle', '小空心圆', 'geometry', 58, openCircle(63, 4)],
  ['Small filled circle', '小实心圆', 'geometry', 58, filledCircle(63, 4)],
  ['Double line arrow', '双线条箭头', 'arrow', 68, open('M48 4 L58 12 L48 20 M57 4 L68 12 L57 20')],
  ['Line arrow with bar', '线条箭头加竖线', 'arrow', 68, open('M52 4 L64 12 L52 20') + bars(68)],
  [
    'Double line arrow with bar',
    '双线条箭头加竖线',
    'arrow',
    68,
    open('M45 4 L55 12 L45 20 M53 4 L64 12 L53 20') + bars(68),
  ],
]

/**
 * The index becomes the code. A row put in or moved anywhere but at the end shifts the codes
 * behind it, which changes what stored numbers mean and breaks NAMES and GROUPS, as both refer to
 * rows by number.
 */
export const LINE_END_PRESETS: readonly LineEndPreset[] = ROWS.map(([label, chinese, category, shaft, head], code) => ({
  code,
  label,
  chinese,
  category,
  shaft,
  head,
}))

/**
 * Keys are in lower case because parseLineEnd lowers the text before it looks here. Each value
 * must be the place of a row: 5 is the inward curved triangle, 22 the open diamond.
 */
const NAMES: Readonly<Record<string, number>> = {
  none: 0,
  open: 1,
  triangle: 4,
  stealth: 5,
  oval: 10,
  square: 11,
  diamond: 22,
}

/**
 * With 46 rows the codes run from 0 to 45; NaN and fractions fail the integer test.
 */
const isCode = (value: number) => Number.isInteger(value) && value >= 0 && value < ROWS.length

/** The code of a line end; 0 for whatever names none. */
export function parseLineEnd(value: VsdxArrow | undefined): number {
  // A number is taken as a code directly: 22 stays 22, while 46 or 2.5 becomes 0.
  if (typeof value === 'number') return isCode(value) ? value : 0
  const text = (value ?? '').trim().toLowerCase()
  if (!text) return 0
  // Names go first, then digits: " Oval " gives 10, "13" gives 13, and an unknown word becomes NaN
  // and ends as 0. Asking for own keys keeps a word like "constructor" from finding something
  // inherited.
  const code = Object.hasOwn(NAMES, text) ? NAMES[text]! : Number(text)
  return isCode(code) ? code : 0
}

/** A picture of the line end, for use as a mask: it shows in the colour of the text around it. */
export function lineEndMaskImage(code: number): string {
  // Falling back to the first preset is what makes the assertion hold for any number.
  const { shaft, head } = LINE_END_PRESETS[isCode(code) ? code : 0]!
  // Shrinks the head by half around the point where the line stops, so the two still meet. With a
  // shaft of 49, a tip at 68 comes to 49 + 19 / 2 = 58.5.
  const half = `translate(${shaft} 12) scale(0.5) translate(${-shaft} -12)`
  // The line starts at 3 but the view begins at 40, so it runs in from the left edge without a
  // visible cap. Encoding is needed because the markup is full of double quotes, which would end
  // the quoted url.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="40 0 32 24">${open(`M3 12 H${shaft}`)}<g transform="${half}">${head}</g></svg>`
  return `url("data:image/svg+xml,${encodeURIComponent(svg)}")`
}

/**
 * The order of the submenus, each with the code whose picture stands for the group: medium
 * triangle, open diamond and double bar.
 */
const GROUPS = [
  ['arrow', 4],
  ['geometry', 22],
  ['marker', 25],
] as const

/**
 * A square of the text colour, cut out by the mask. The view of 32 by 24 is fitted into 24 by 24,
 * so the picture is 18 high and centred. The prefixed properties repeat the plain ones for
 * browsers that know only those.
 */
function glyph(code: number): Partial<MenuItem> {
  const image = lineEndMaskImage(code)
  return {
    previewText: ' ',
    previewStyle: {
      display: 'inline-block',
      width: '24px',
      height: '24px',
      backgroundColor: 'currentColor',
      maskImage: image,
      WebkitMaskImage: image,
      maskPosition: 'center',
      WebkitMaskPosition: 'center',
      maskRepeat: 'no-repeat',
      WebkitMaskRepeat: 'no-repeat',
      maskSize: '24px 24px',
      WebkitMaskSize: '24px 24px',
    },
  }
}

/**
 * Any Chinese locale, such as zh-CN or zh-TW, gets the Chinese label; all others get the English
 * one.
 */
export const lineEndLabel = ({ label, chinese }: LineEndPreset, locale: string): string =>
  locale.startsWith('zh') ? chinese : label

/** "None" and a submenu for each group; ids of line ends are their codes. */
export function lineEndItems(locale: string, groupLabel: (group: LineEndCategory) => string): MenuItem[] {
  const itemOf = (preset: LineEndPreset, label: string): MenuItem => ({
    id: String(preset.code),
    label,
    ...glyph(preset.code),
  })
  // Entries in submenus carry their code, as in "4. Medium triangle", and since groups are picked
  // out of one table, the numbers within a group have gaps. The prefix in group ids keeps them
  // apart from the ids that are plain codes.
  return [
    itemOf(LINE_END_PRESETS[0]!, lineEndLabel(LINE_END_PRESETS[0]!, locale)),
    ...GROUPS.map(([group, sample]) => ({
      id: `group-${group}`,
      label: groupLabel(group),
      ...glyph(sample),
      children: LINE_END_PRESETS.filter(({ category }) => category === group).map((preset) =>
        itemOf(preset, `${preset.code}. ${lineEndLabel(preset, locale)}`),
      ),
    })),
  ]
}
