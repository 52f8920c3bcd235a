import type { PptxAutoFit, PptxParagraph, PptxParagraphStyle, PptxRunStyle, PptxTextBody } from '../text'
import type { PptxFill, PptxLine } from '../paint'
import {
  type ActionSchema,
  anyRecord,
  clearable,
  count,
  either,
  type Field,
  field,
  type Fields,
  flag,
  index,
  length,
  list,
  name,
  number,
  oneOf,
  positive,
  record,
  share,
  text,
} from './schema'

export const ids = list(name, { minItems: 1 })
export const shadow = record({ color: text, blur: length, offsetX: number, offsetY: number }, {})
export const glow = record({ color: text, radius: length }, {})
export const reflection = record({}, { blur: length, distance: length, startOpacity: share, endOpacity: share })
export const rect = record({}, { left: number, top: number, right: number, bottom: number })

/** "theme:accent1+lumMod75" names a theme colour; everything else is a CSS colour. */
export const color = text

const lineEnd = record(
  { type: oneOf('none', 'triangle', 'stealth', 'diamond', 'oval', 'arrow') },
  { width: oneOf('sm', 'med', 'lg'), length: oneOf('sm', 'med', 'lg') },
)

const gradient = record(
  {
    type: oneOf('linear', 'path'),
    stops: list(record({ position: field<number>({ type: 'number', minimum: 0, maximum: 100 }), color }, {}), {
      minItems: 2,
    }),
  },
  {
    angle: number,
    scaled: flag,
    path: oneOf('circle', 'rect', 'shape'),
    fillToRect: rect,
    flip: text,
    rotateWithShape: flag,
    tileRect: rect,
  },
)

const fillImage = record(
  {},
  {
    src: name,
    sourcePath: name,
    relId: name,
    mediaPath: name,
    sourceMode: oneOf('embed', 'link'),
    rotateWithShape: flag,
    fillRect: rect,
    crop: rect,
    tile: flag,
    tileOptions: record(
      {},
      { scaleX: number, scaleY: number, offsetX: number, offsetY: number, align: text, flip: text },
    ),
    effects: anyRecord<NonNullable<NonNullable<PptxFill['image']>['effects']>>(),
  },
)

const measure = record({ unit: oneOf('pt', 'percent'), value: number }, {})

export const links = {
  hyperlink: clearable(text),
  hyperlinkAction: clearable(text),
  hyperlinkTooltip: clearable(text),
} as const satisfies Fields

/** Members of a run's style, as text actions carry them. */
export const runFields = {
  fontSize: clearable(field<number>({ type: 'number', minimum: 1, maximum: 4000 })),
  fontFamily: clearable(name),
  color: clearable(color),
  bold: clearable(flag),
  italic: clearable(flag),
  underline: clearable(flag),
  underlineStyle: clearable(oneOf('solid', 'double', 'dotted', 'dashed', 'wavy')),
  underlineColor: clearable(color),
  strike: clearable(flag),
  capitalization: clearable(oneOf('all', 'small', 'none')),
  characterSpacing: clearable(number),
  kerning: clearable(length),
  baseline: clearable(number),
  highlight: clearable(color),
  outline: clearable(
    record({}, { width: length, color, dash: text, cap: text, compound: text, join: text, miterLimit: number }),
  ),
  fillGradient: clearable(gradient),
  shadow: clearable(shadow),
  glow: clearable(glow),
  softEdge: clearable(length),
  reflection: clearable(reflection),
  ...links,
  language: clearable(text),
  noProof: clearable(flag),
} as const satisfies Fields

export const paragraphFields = {
  level: clearable(field<number>({ type: 'integer', minimum: 0, maximum: 8 })),
  align: clearable(
    oneOf('l', 'ctr', 'r', 'just', 'justLow', 'dist', 'thaiDist', 'justDist', 'left', 'center', 'right', 'justify'),
  ),
  marginLeft: clearable(number),
  marginRight: clearable(number),
  indent: clearable(number),
  rtl: clearable(flag),
  spaceBefore: clearable(measure),
  spaceAfter: clearable(measure),
  lineSpacing: clearable(measure),
  tabStops: clearable(list(record({ position: number }, { align: text, leader: text }))),
  bullet: clearable(flag),
  bulletChar: clearable(name),
  bulletFontFamily: clearable(name),
  bulletColor: clearable(color),
  bulletSize: clearable(measure),
  autoNumber: clearable(name),
  autoNumberStart: clearable(field<number>({ type: 'integer', minimum: 1, maximum: 32_767 })),
} as const satisfies Fields

const autoFit = record(
  { type: oneOf('none', 'normal', 'shape') },
  { fontScale: field<number>({ type: 'number', minimum: 1, maximum: 100 }), lineSpacingReduction: length },
)

export const bodyFields = {
  verticalAlign: clearable(oneOf('t', 'ctr', 'mid', 'b')),
  anchorCenter: clearable(flag),
  columns: clearable(field<number>({ type: 'integer', minimum: 1, maximum: 16 })),
  columnGap: clearable(length),
  padding: clearable(rect),
  textDirection: clearable(name),
  wrap: clearable(oneOf('none')),
  horizontalOverflow: clearable(name),
  verticalOverflow: clearable(name),
  autoFit: clearable(field<PptxAutoFit>({ $ref: '#/$defs/TextAutoFit' })),
  textRotation: clearable(number),
  rtlColumns: clearable(flag),
  upright: clearable(flag),
  spaceFirstLastParagraph: clearable(flag),
  textWarp: clearable(record({ type: name }, { adjustments: list(record({ name, value: number }, {})) })) as Field<
    PptxTextBody['textWarp'] | null
  >,
} as const satisfies Fields

export const runStyle: Field<PptxRunStyle> = field({ $ref: '#/$defs/TextRunStyle' })
export const paragraphStyle: Field<PptxParagraphStyle> = field({ $ref: '#/$defs/TextParagraphStyle' })
export const paragraphs: Field<readonly PptxParagraph[]> = list(field({ $ref: '#/$defs/TextParagraph' }), {
  minItems: 1,
})
export const fill: Field<PptxFill> = field({ $ref: '#/$defs/Fill' })
export const line: Field<PptxLine> = field({ $ref: '#/$defs/Line' })

/** The schemas to which others refer as "#/$defs/NAME". */
export const ACTION_SCHEMA_DEFINITIONS: Readonly<Record<string, ActionSchema>> = {
  TextRunStyle: record({}, runFields).schema,
  TextParagraphStyle: record({}, paragraphFields).schema,
  TextParagraph: record(
    { runs: list(record({ text }, { ...runFields, fieldType: name, fieldId: text, math: anyRecord<object>() })) },
    { ...paragraphFields, endRunStyle: runStyle },
  ).schema,
  TextAutoFit: autoFit.schema,
  Fill: record({ type: oneOf('none', 'solid', 'gradient', 'image') }, { color, gradient, image: fillImage }).schema,
  Line: record(
    {},
    {
      color: clearable(color),
      width: clearable(length),
      gradient: clearable(gradient),
      cap: clearable(oneOf('rnd', 'sq', 'flat')),
      compound: clearable(oneOf('sng', 'dbl', 'thickThin', 'thinThick', 'tri')),
      join: clearable(oneOf('round', 'bevel', 'miter')),
      miterLimit: clearable(length),
      dash: clearable(name),
      headEnd: clearable(lineEnd),
      tailEnd: clearable(lineEnd),
    },
  ).schema,
}

export const cellRange = record({ startRow: index, startColumn: index, endRow: index, endColumn: index }, {})
export const point = record({ x: number, y: number }, {})
export const area = record({ x: number, y: number, width: positive, height: positive }, {})
export const box = { x: number, y: number, width: positive, height: positive } as const satisfies Fields
export const anchor = record(
  { elementId: name },
  { side: oneOf('top', 'right', 'bottom', 'left'), connectionIndex: index },
)
export const connectorEnd = record(
  { x: number, y: number },
  { elementId: name, side: oneOf('top', 'right', 'bottom', 'left'), connectionIndex: index },
)
export const slideOrArea = either(oneOf('safe'), area)
export const values = list(clearable(number))
export const chartSeries = record({ values }, { name: text, color, xValues: values, bubbleSizes: values })
export const times = count
