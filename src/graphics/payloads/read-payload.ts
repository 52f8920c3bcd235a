/*
 * Turns clipboard text into drawings, pictures or tables, and such records back into text. Small
 * rules are put together into one rule for each kind of record, and `reader` combines that with a
 * limit on length and a check of the envelope. A value that breaks a rule anywhere, however deep,
 * makes the whole record undefined. What passes is the parsed object itself, so fields that no
 * rule names stay in it.
 */
import { isSafeAuthoredMathAst } from '@/text/equations'
import {
  OFFICE_DIAGRAM_LAYOUTS,
  OFFICE_DRAWING_VERSION,
  OFFICE_IMAGES_VERSION,
  OFFICE_PAYLOAD_SOURCES,
  OFFICE_TABLE_VERSION,
} from './payload'
import type { OfficeDrawingPayload, OfficeImagesPayload, OfficeTablePayload } from './payload'
import { portableLink } from './portable-link'
import { anyOf, finite, flag, isRecord, list, oneOf, optional, partial, record, text } from './rules'
import type { Rule } from './rules'

/*
 * What editors accept from one another. A record is taken whole or not at all; a reader never throws, so that an editor
 * can go on to the next form of what was copied.
 */

const number = finite()
/**
 * An id needs at least one character, whereas references to ids, such as groupId or parentId, may
 * be empty and aren't compared with the ids that are there.
 */
const id = text(1024, 1)
const label = text(100_000)
const color = text(256)
/**
 * Pictures come as embedded data or as object addresses, in any case of letters:
 * "DATA:IMAGE/png;base64," passes, an https address doesn't. The rule for text runs first, so that
 * the pattern meets a string.
 */
const pictureSource: Rule = (value) => text(20_000_000)(value) && /^(?:data:image\/|blob:)/i.test(value as string)
const source = optional(oneOf(...OFFICE_PAYLOAD_SOURCES))
const box = { x: number, y: number, width: number, height: number }
/**
 * Either a flag or a named style; the cells of tables further down take a flag only.
 */
const decoration = anyOf(flag, text(64))

/**
 * portableLink gives back the address unchanged or undefined, so equality means that it is
 * allowed. A link to a place within a document fails, and the whole record with it.
 */
const hyperlink = optional((value) => typeof value === 'string' && portableLink(value) === value)

const commonFields = record({
  id,
  ...box,
  name: optional(label),
  hidden: optional(flag),
  locked: optional(flag),
  groupId: optional(text(1024)),
  hyperlink,
  textRuns: optional(list(partial({ hyperlink, equation: isSafeAuthoredMathAst }), 100_000)),
  stroke: optional(color),
  strokeWidth: optional(finite(-Infinity, 1000)),
  opacity: optional(finite(0, 1)),
})

const textFormat = partial({
  fontFamily: text(256),
  fontSizePt: finite(-Infinity, 10_000),
  bold: flag,
  italic: flag,
  underline: decoration,
  strikethrough: decoration,
  overline: decoration,
  smallCaps: flag,
  color,
  highlight: color,
  opacity: finite(0, 1),
})

/**
 * The keys are the kinds of elements that are accepted. A new kind needs its entry here, or each
 * drawing that contains one is refused.
 */
const fieldsOfKind: Readonly<Record<string, Rule>> = {
  shape: record({
    shapeType: text(256),
    text: optional(text(1_000_000)),
    fill: optional(color),
    textFormat: optional(textFormat),
    textAlignment: optional(oneOf('left', 'center', 'right')),
    verticalAlignment: optional(oneOf('top', 'middle', 'bottom')),
    lineSpacing: optional(finite(0.1, 100)),
    rotation: optional(finite(-Infinity, 100_000)),
  }),
  connector: partial({
    connectorType: oneOf('straight', 'elbow', 'curved'),
    fromElementId: text(1024),
    toElementId: text(1024),
    startArrow: text(256),
    endArrow: text(256),
    dashPattern: oneOf('solid', 'dash', 'dot'),
    routePoints: list(record({ x: number, y: number }), 10_000),
  }),
  image: partial({ altText: label, imageFit: oneOf('fill', 'contain', 'cover'), src: pictureSource }),
}

/**
 * Own keys only: a kind of "constructor" would otherwise find the function that objects inherit,
 * which returns something truthy for any element.
 */
const element: Rule = (value) =>
  commonFields(value) &&
  isRecord(value) &&
  typeof value.kind === 'string' &&
  Object.hasOwn(fieldsOfKind, value.kind) &&
  fieldsOfKind[value.kind]!(value)

const diagramNumber = finite(-Infinity, 10_000)
/**
 * Needs at least one node. The shapes follow the same rule as the drawing's own elements and have
 * a limit of their own; whether connections name existing nodes isn't checked.
 */
const diagram = record({
  id,
  ...box,
  name: optional(label),
  elementsBelow: optional(number),
  layout: oneOf(...OFFICE_DIAGRAM_LAYOUTS),
  layoutId: optional(text(256)),
  nodes: list(
    record({
      id,
      text: text(1_000_000),
      parentId: optional(text(1024)),
      picture: optional(partial({ altText: label, source: pictureSource })),
    }),
    10_000,
    1,
  ),
  connections: optional(list(record({ sourceId: text(Infinity), targetId: text(Infinity) }), 20_000)),
  appearance: optional(
    partial({
      variant: oneOf('filled', 'subtle', 'outline'),
      fillMode: oneOf('solid', 'gradient'),
      effect: oneOf('none', 'subtle', 'moderate', 'intense'),
      colors: list(color, 256),
      textColor: color,
      connectionColor: color,
      fontFamily: text(256),
      fontSize: diagramNumber,
      minimumFontSize: diagramNumber,
      lineWidth: diagramNumber,
      transparency: diagramNumber,
      textAutoFit: flag,
      shadow: flag,
    }),
  ),
  shapes: optional(list(element, 10_000)),
})

const chart = record({
  id,
  ...box,
  name: optional(label),
  altText: optional(label),
  elementsBelow: optional(number),
  // The chartSpace tag may have a prefix or none: `<c:chartSpace/>` passes, `<w:document/>`
  // doesn't.
  markup: (value) => text(10_000_000)(value) && /<(?:\w+:)?chartSpace\b/.test(value as string),
  themeColors: optional((value) => isRecord(value) && list(text(64), 64)(Object.values(value))),
})

/**
 * The list of elements must be there even if it is empty, as beside a lone diagram; then one of
 * the three lists must have an entry. The record is checked first, which is what lets the second
 * step read lengths without a further look at types.
 */
const drawing: Rule = (value) =>
  record({
    canvasWidthPx: optional(number),
    canvasHeightPx: optional(number),
    elements: list(element, 10_000),
    diagrams: optional(list(diagram, 1000)),
    charts: optional(list(chart, 1000)),
  })(value) &&
  ['elements', 'diagrams', 'charts'].some((name) => ((value as Record<string, unknown[]>)[name]?.length ?? 0) > 0)

const images = record({
  images: list(
    record({
      src: pictureSource,
      altText: optional(label),
      mimeType: optional((value) => text(128)(value) && /^image\/[a-z0-9.+-]+$/i.test(value as string)),
      widthPx: optional(finite(0, 1_000_000)),
      heightPx: optional(finite(0, 1_000_000)),
      rotation: optional(finite()),
    }),
    1000,
    1,
  ),
})

const border = partial({
  style: oneOf('none', 'solid', 'dashed', 'dotted', 'double'),
  widthPt: finite(0, 100),
  color: text(128),
})
const borders = partial({ top: border, right: border, bottom: border, left: border })
const cellFormat = partial({
  fontFamily: text(256),
  color,
  fill: color,
  numberFormat: text(4096),
  fontSizePt: finite(0, 1000),
  bold: flag,
  italic: flag,
  underline: flag,
  strike: flag,
  wrapText: flag,
  horizontalAlign: oneOf('left', 'center', 'right', 'justify'),
  verticalAlign: oneOf('top', 'middle', 'bottom'),
  borders,
  seenBorders: borders,
})
/**
 * finite alone would let 1.5 through; 0 fails at the lower bound.
 */
const span: Rule = (value) => Number.isInteger(value) && finite(1, 10_000)(value)
const cell = record({
  text: text(1_000_000),
  rowSpan: optional(span),
  columnSpan: optional(span),
  covered: optional(flag),
  value: optional(anyOf(text(Infinity), number, flag)),
  valueType: optional(oneOf('blank', 'string', 'number', 'boolean', 'date', 'error')),
  formula: optional(text(1_000_000)),
  format: optional(cellFormat),
  richText: optional(list(record({ text: text(1_000_000), format: optional(cellFormat), hyperlink }), 100_000)),
  items: optional(
    list(record({ line: number, mark: text(256), level: optional(finite(0, 8)), isNumbered: optional(flag) }), 100_000),
  ),
  rightToLeftLines: optional(list(number, 100_000)),
})
/**
 * Single entries may be missing because JSON.stringify writes NaN and Infinity as null; one
 * unknown width doesn't cost the whole table.
 */
const lengths = optional(list(optional(number), 10_000))

/**
 * Checks the fields around the grid first, then the grid by hand, since the limit of 100,000 cells
 * holds for all rows together. The sum is compared before a row's cells are looked at: with rows
 * of 1001 cells it reaches 100,100 at the hundredth, whose cells are no longer checked. Rows may
 * be empty or differ in length.
 */
const table: Rule = (value) => {
  if (!record({ isRightToLeft: optional(flag), columnWidthsPx: lengths, rowHeightsPx: lengths })(value)) return false
  const { rows } = value as { rows?: unknown }
  if (!Array.isArray(rows) || rows.length === 0 || rows.length > 10_000) return false
  let cells = 0
  return rows.every((row) => {
    if (!Array.isArray(row) || row.length > 10_000) return false
    cells += row.length
    return cells <= 100_000 && row.every(cell)
  })
}

/**
 * Makes the parser for one kind of record. The length is compared before parsing, so an oversized
 * text costs no work, and a text of exactly `longest` characters still passes. Kind and version
 * must match exactly: a version of "1" as text is refused.
 */
function reader<Payload>(kind: string, version: number, longest: number, body: Rule) {
  const envelope = record({ kind: oneOf(kind), version: oneOf(version), source })
  return (payload: string | null | undefined): Payload | undefined => {
    if (!payload || payload.length > longest) return undefined
    try {
      const value: unknown = JSON.parse(payload)
      return envelope(value) && body(value) ? (value as Payload) : undefined
    } catch {
      // Not JSON, or nested too deeply: the next form of what was copied has its turn.
      return undefined
    }
  }
}

/**
 * The mark tells bundlers that this call has no side effects, so that a parser which nobody
 * imports can be dropped together with its rules.
 */
export const parseOfficeDrawingPayload = /* @__PURE__ */ reader<OfficeDrawingPayload>(
  'office-drawing',
  OFFICE_DRAWING_VERSION,
  50_000_000,
  drawing,
)
export const parseOfficeImagesPayload = /* @__PURE__ */ reader<OfficeImagesPayload>(
  'office-images',
  OFFICE_IMAGES_VERSION,
  50_000_000,
  images,
)
export const parseOfficeTablePayload = /* @__PURE__ */ reader<OfficeTablePayload>(
  'office-table',
  OFFICE_TABLE_VERSION,
  20_000_000,
  table,
)

/** The text that goes under the kind's MIME type. */
export const serializeOfficeDrawingPayload = (payload: OfficeDrawingPayload): string => JSON.stringify(payload)
/**
 * Nothing is checked on writing: a record beyond the limits still becomes text, and the parser
 * then returns undefined for it. Fields that are undefined are left out.
 */
export const serializeOfficeImagesPayload = (payload: OfficeImagesPayload): string => JSON.stringify(payload)
export const serializeOfficeTablePayload = (payload: OfficeTablePayload): string => JSON.stringify(payload)
