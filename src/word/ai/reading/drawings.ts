/*
 * Serves one drawing to callers in two ways: its elements page by page, and a report on geometry
 * and text fit. `requireDrawing` finds the record that both `readDrawingElements` and
 * `checkDrawingTextFit` take. Paging keeps no state here, because the cursor itself carries
 * drawing, revision and position. The fit check combines turned bounds, a sweep for overlaps and
 * text measurement, and only proposes commands; it applies none.
 */
import { aiResponseByteLength } from '@/core/ai'
import type { TextFormat, WordDocument } from '@/word/model'
import { invalid, refusal } from '../errors'
import { drawings } from './context-fields'
import type { drawingReadModel } from './drawing-record'
import { sensitiveBlockIds } from './sensitive-blocks'
import { measureTextBox, type TextBox } from './text-box'

type Fields = Readonly<Record<string, unknown>>
type Drawing = ReturnType<typeof drawingReadModel>

export function requireDrawing(document: WordDocument, id: string): Drawing {
  // The hidden block ids go into the listing, so a drawing that it leaves out gets the same
  // `NotFound` as an unknown id.
  const found = drawings({ document, hidden: sensitiveBlockIds(document) }).find((one) => one['id'] === id)
  if (found) return found
  throw refusal('NotFound', `Drawing not found: ${id}`, { path: 'drawingId' })
}

export interface ElementsRequest {
  readonly expectedRevision?: number
  readonly cursor?: string
  readonly limit?: number
  readonly maxBytes?: number
  readonly fields?: readonly string[]
}

const stale = (revision: number) =>
  refusal('RevisionConflict', 'Drawing revision changed; restart the element read.', { revision })

/**
 * Gives the index of the first element of the page. A cursor is URI-encoded JSON of drawing id,
 * revision and next index, as `page` below writes it.
 */
function elementStart(drawing: Drawing, revision: number, cursor: string | undefined): number {
  if (cursor === undefined) return 0
  let value: unknown
  try {
    // Both a bad percent escape and bad JSON throw, and both become the same error on `cursor`.
    value = JSON.parse(decodeURIComponent(cursor))
  } catch {
    throw invalid('Invalid drawing element cursor.', { path: 'cursor' })
  }
  const [id, at, next] = Array.isArray(value) && value.length === 3 ? (value as readonly unknown[]) : []
  if (id !== drawing['id'] || !Number.isInteger(at) || !Number.isInteger(next) || (next as number) < 0) {
    throw invalid('Cursor does not identify this drawing.', { path: 'cursor' })
  }
  // Compared before the range, because the number of elements may differ between revisions: an old
  // cursor should tell the caller to restart, not that its index is wrong.
  if (at !== revision) throw stale(revision)
  // An index equal to the length is accepted and gives an empty last page.
  if ((next as number) > drawing.elements.length) throw invalid('Cursor is outside the drawing.', { path: 'cursor' })
  return next as number
}

/** A drawing's elements in pages that end by number or by size. */
export function readDrawingElements(drawing: Drawing, revision: number, request: ElementsRequest): Fields {
  const { expectedRevision, fields, maxBytes = 16_384 } = request
  if (expectedRevision !== undefined && expectedRevision !== revision) throw stale(revision)
  const { elements } = drawing
  const from = elementStart(drawing, revision, request.cursor)
  // Clamps to 1 through 200: a limit of 0 gives 1, 500 gives 200, and none gives 50.
  const limit = Math.min(200, Math.max(1, request.limit ?? 50))
  const candidates = elements.slice(from, from + limit).map((element) => {
    if (!fields) return element
    // `id` comes first whatever was asked for, so that each item can be addressed. Fields that an
    // element lacks are left out without an error.
    const named = ['id', ...fields].flatMap((name) => (name in element ? [[name, element[name]] as const] : []))
    return Object.fromEntries(named)
  })
  // Builds the complete answer, as its size is measured with cursor and counters included. With
  // 120 elements, `from` 50 and 30 items that fit, `next` is 80 and `hasMore` is true. `truncated`
  // tells that the byte limit, not `limit`, ended the page.
  const page = (items: readonly Fields[]) => {
    const next = from + items.length
    const hasMore = next < elements.length
    const truncated = items.length < candidates.length
    return {
      drawingId: drawing['id'],
      revision,
      total: elements.length,
      from,
      returned: items.length,
      items,
      hasMore,
      ...(hasMore && { nextCursor: encodeURIComponent(JSON.stringify([drawing['id'], revision, next])) }),
      truncated,
      ...(truncated && { reason: 'maxBytes' }),
      maxBytes,
    }
  }
  // The first element is taken without measuring. If it alone exceeds `maxBytes` it is still
  // returned, since an empty page would give a cursor that never moves on.
  let count = Math.min(1, candidates.length)
  while (count < candidates.length && aiResponseByteLength(page(candidates.slice(0, count + 1))) <= maxBytes) count++
  return page(candidates.slice(0, count))
}

export interface TextFitRequest {
  readonly minFontSizePt?: number
  /** Proposes smaller letters where text spills over. */
  readonly suggestFit?: boolean
}

interface Box {
  readonly id: string
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/** A drawing's element as far as its geometry and text go. */
interface MeasuredElement extends Box, TextBox {
  readonly kind: string
  readonly rotation?: number
  readonly hidden?: boolean
}

const MOST_OVERLAPS = 100
const TOLERANCE = 0.5

/** The upright box round an element that may be turned. */
function boundsOf({ id, x, y, width, height, rotation = 0 }: MeasuredElement): Box {
  const angle = (rotation * Math.PI) / 180
  const [cos, sin] = [Math.abs(Math.cos(angle)), Math.abs(Math.sin(angle))]
  // The element turns about its centre, which stays in place. A box of 100 by 20 at 0,0 turned by
  // 90 degrees becomes 20 by 100 at 40,-40.
  const [w, h] = [width * cos + height * sin, width * sin + height * cos]
  return { id, x: x + (width - w) / 2, y: y + (height - h) / 2, width: w, height: h }
}

function overlapping(boxes: readonly Box[]) {
  const pairs: [string, string][] = []
  // Sorted by left edge, on a copy, so that the inner loop can stop at the first box that starts
  // beyond the right edge: the ones after it start no further left. Boxes that merely touch don't
  // count.
  const sorted = [...boxes].sort((a, b) => a.x - b.x)
  for (const [index, box] of sorted.entries()) {
    for (const other of sorted.slice(index + 1)) {
      if (other.x >= box.x + box.width) break
      if (other.y >= box.y + box.height || box.y >= other.y + other.height) continue
      // Reached only with a pair beyond the limit, so exactly 100 overlaps are not reported as
      // cut.
      if (pairs.length === MOST_OVERLAPS) return { pairs, isCut: true }
      pairs.push([box.id, other.id])
    }
  }
  return { pairs, isCut: false }
}

/**
 * Six numbers in the order of a CSS matrix, with the canvas size after turning. For 90 degrees x
 * becomes width - y and y becomes x, so the source origin lands in the top right corner. Other
 * values than 90, 180 and 270 give the identity.
 */
function sourceMatrix(rotation: unknown, width: number, height: number): number[] {
  if (rotation === 90) return [0, 1, -1, 0, width, 0]
  if (rotation === 180) return [-1, 0, 0, -1, width, height]
  return rotation === 270 ? [0, -1, 1, 0, 0, height] : [1, 0, 0, 1, 0, 0]
}

/** The largest size, in half points, at which the text fits; nothing when even the smallest is too large. */
function fittingSize(element: MeasuredElement, minimum: number, current: number): number | undefined {
  // `!== false` also covers a box that can't be measured, so no size is proposed for it.
  if (measureTextBox(element, minimum)?.overflow !== false) return undefined
  // The search relies on `minimum` fitting, as just tested, and on `current` spilling, which the
  // caller has found out. Each step halves the gap and keeps both true.
  let [fits, spills] = [minimum, current]
  for (let step = 0; step < 12 && spills - fits > 0.25; step++) {
    const middle = (fits + spills) / 2
    if (measureTextBox(element, middle)?.overflow) spills = middle
    else fits = middle
  }
  // Rounds down so that the result still fits. From 8 to 12 with text that fits up to 9.8, the
  // search ends at 9.75 and gives 9.5. The outer `max` keeps a minimum such as 8.2 from being
  // rounded to 8.
  return Math.max(minimum, Math.floor(fits * 2) / 2)
}

/** What of a drawing lies outside of it, overlaps, or doesn't fit its boxes. Nothing is changed. */
export function checkDrawingTextFit(
  drawing: Drawing,
  revision: number,
  { minFontSizePt = 8, suggestFit }: TextFitRequest,
) {
  if (!Number.isFinite(minFontSizePt) || minFontSizePt < 1 || minFontSizePt > 72) {
    throw invalid('Minimum font size must be between 1 and 72 pt.', { path: 'minFontSizePt' })
  }
  const width = (drawing['widthPx'] as number | undefined) ?? 0
  const height = (drawing['heightPx'] as number | undefined) ?? 0
  const findings: { elementId: string; kind: string; detail: unknown }[] = []
  const proposedCommands: Fields[] = []
  const boxes: Box[] = []
  let measuredTextElements = 0
  for (const element of drawing.elements as unknown as readonly MeasuredElement[]) {
    // Hidden elements take no part in any check, overlaps included.
    if (element.hidden) continue
    const note = (kind: string, detail: unknown) => findings.push({ elementId: element.id, kind, detail })
    const box = boundsOf(element)
    const isOutside =
      box.x < -TOLERANCE ||
      box.y < -TOLERANCE ||
      box.x + box.width > width + TOLERANCE ||
      box.y + box.height > height + TOLERANCE
    if (isOutside) note('outsideCanvas', box)
    // Lines and connectors are tested against the canvas but not for overlaps, since the box round
    // a slanted line covers much that the line doesn't touch.
    if (element.kind !== 'connector' && element.kind !== 'line') boxes.push(box)
    if ((element.kind !== 'shape' && element.kind !== 'text') || !element.text) continue
    if (element.textWrap === 'none') {
      note(
        'wordNoWrapMayResize',
        'Word can shrink an unwrapped text box to its text width, changing alignment even with fixed autofit. Use square wrapping when fixed bounds are required; verify long text before changing it.',
      )
    }
    const format: TextFormat = element.textFormat ?? {}
    const { fontSizePt, fontFamily } = format
    // Without a family and a size there is nothing definite to measure, so the element gets a note
    // instead of a verdict.
    if (!fontSizePt || !fontFamily) {
      note('fontMetricsNotRun', 'Specify font family and size for reproducible measurement.')
      continue
    }
    if (fontSizePt < minFontSizePt) note('fontBelowMinimum', { fontSizePt, minimum: minFontSizePt })
    const measured = measureTextBox(element, fontSizePt)
    if (!measured) {
      note('textMeasurementNotRun', 'Mounted browser and loaded fonts are required.')
      continue
    }
    measuredTextElements++
    note(measured.overflow ? 'textOverflow' : 'textFits', measured)
    // Letters at or below the minimum have no room to shrink, so their overflow is noted without a
    // proposal.
    if (!measured.overflow || !suggestFit || fontSizePt <= minFontSizePt) continue
    const size = fittingSize(element, minFontSizePt, fontSizePt)
    if (size === undefined) continue
    // The present format is spread in first, so the command carries the other text settings along
    // with the new size.
    proposedCommands.push({
      type: 'drawing.element.update',
      drawingId: drawing['id'],
      elementId: element.id,
      changes: { textFormat: { ...format, fontSizePt: size } },
    })
  }
  const { pairs, isCut } = overlapping(boxes)
  // The factor 0.75 is 72 points over 96 CSS pixels to the inch: 200 px are 150 pt.
  return {
    resolvedGeometry: {
      unit: 'css-px',
      origin: 'canvasTopLeft',
      sourceToCanvas: sourceMatrix(drawing['normalizationRotation'], width, height),
      cssPixelsToPoints: 0.75,
      clipBox: { x: 0, y: 0, width, height },
      pagePlacement: 'requiresHostLayout',
    },
    drawingId: drawing['id'],
    revision,
    coordinateUnit: 'css-px',
    origin: 'canvasTopLeft',
    minFontSizePt,
    measuredTextElements,
    findings,
    overlapCandidates: pairs,
    overlapLimitReached: isCut,
    proposedCommands,
    mutationApplied: false,
  }
}
