/*
 * Turns pages and elements into the plain records that answers carry, and measures elements to
 * report layout problems. Summaries pass through one filter that drops undefined and false fields,
 * so a missing flag means false. Connector summaries also look up the glued shapes on the page and
 * describe where each end is attached. The geometry helpers work on upright boxes in page pixels,
 * and diagnosticsOf combines them with the text layout while walking down through groups. Nothing
 * here changes the model.
 */
import { gluedShape, type Point, type VsdxConnector, type VsdxElement, type VsdxPage, withMembers } from '../../model'
import { vsdxTextBounds } from '../../render'

/** What answers say of pages and elements. Lengths are page pixels with at most two decimals. */

export const rounded = (value: number): number => Math.round(value * 100) / 100

type Fields = Record<string, unknown>
type Box = { readonly x: number; readonly y: number; readonly width: number; readonly height: number }

export const roundedBox = ({ x, y, width, height }: Box): Box => ({
  x: rounded(x),
  y: rounded(y),
  width: rounded(width),
  height: rounded(height),
})

export type Inclusion = 'text' | 'style' | 'shapeData' | 'hyperlink' | 'connections' | 'assets' | 'computedLayout'

/**
 * Longest text digest, in UTF-16 code units as slice counts them.
 */
const DIGEST = 80

/** The record without fields that have no value or are false. */
function told(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined && value !== false))
}

export function pageSummary(page: VsdxPage): Fields {
  // Starts from the comments on the page itself and adds those of each entry in page.elements.
  const comments = page.elements.reduce((sum, one) => sum + (one.comments?.length ?? 0), page.comments?.length ?? 0)
  return told({
    pageId: page.id,
    name: page.name,
    width: rounded(page.width),
    height: rounded(page.height),
    isBackground: page.isBackground,
    backgroundPageId: page.backgroundPageId,
    theme: page.theme,
    description: page.description,
    elementCount: page.elements.length,
    commentCount: comments,
  })
}

export const kindOf = (element: VsdxElement): string =>
  element.kind === 'connector' && element.edgeKind === 'line' ? 'line' : element.kind

/**
 * Finds the shapes at both ends. An end is undefined when no shape is found or when the id leads
 * to another connector, so connectors are never named as endpoints.
 */
export function gluedElements(page: VsdxPage, { fromShapeId, toShapeId }: VsdxConnector) {
  const find = (id: number | undefined) => {
    const found = gluedShape(withMembers(page.elements), id)
    return found?.kind === 'connector' ? undefined : found
  }
  return { from: find(fromShapeId), to: find(toShapeId) }
}

const SIDES = ['top', 'right', 'bottom', 'left']

/**
 * Names the side nearest to a position given as fractions of the shape, and how far along that
 * side it lies. Without a position only the element and the connection point index are told.
 */
function endpoint(element: VsdxElement | undefined, position: Point | undefined, index: number | undefined) {
  if (!element) return undefined
  if (!position) return told({ elementId: element.id, connectionPointId: index })
  const { x, y } = position
  // The order must match SIDES, since the index of the smallest distance picks the name. For x 1
  // and y 0.25 the distances are 0.25, 0, 0.75 and 1, which gives "right". On a tie the earlier
  // side wins, so the corner 0, 0 is "top".
  const distances = [Math.abs(y), Math.abs(1 - x), Math.abs(1 - y), Math.abs(x)]
  const side = distances.indexOf(Math.min(...distances))
  return told({
    elementId: element.id,
    side: SIDES[side],
    offset: rounded(side % 2 ? y : x),
    connectionPointId: index,
  })
}

/** What a shape says in boxes of their own, such as the name and the role of a person in a chart. */
const boxedTexts = (element: VsdxElement): readonly string[] =>
  (element.kind === 'shape' ? (element.geometry?.textSlots ?? []) : []).flatMap(({ text }) => text || [])

/**
 * Text of the element itself goes before that of its slots, which are joined by line breaks. The
 * last operand keeps an empty text apart from a missing one: the first gives "", the second
 * undefined.
 */
export const textOf = (element: VsdxElement): string | undefined =>
  element.kind === 'image' ? undefined : element.text || boxedTexts(element).join('\n') || element.text

/**
 * Without "text" or "shapeData" in include, the answer holds only a digest with the full length,
 * or the field names, so a client can tell whether asking for more is worthwhile.
 */
export function elementSummary(page: VsdxPage, element: VsdxElement, include: ReadonlySet<Inclusion>): Fields {
  const text = textOf(element)
  const data = element.kind === 'shape' ? element.shapeData : undefined
  return told({
    elementId: element.id,
    clientId: element.clientId,
    kind: kindOf(element),
    name: element.name,
    ...roundedBox(element),
    zIndex: element.zIndex,
    rotation: element.rotation ? rounded(element.rotation) : undefined,
    groupId: element.groupId,
    locked: element.locked,
    hidden: element.hidden,
    commentCount: element.comments?.length || undefined,
    hasHyperlink: Boolean(element.hyperlink),
    ...(include.has('text') ? { text } : { textDigest: text?.slice(0, DIGEST), textLength: text?.length }),
    ...(include.has('shapeData') ? { shapeData: data } : { shapeDataFields: data && Object.keys(data) }),
    style: include.has('style') ? elementStyle(element) : undefined,
    hyperlink: include.has('hyperlink') ? element.hyperlink : undefined,
    ...(element.kind === 'connector' && connectorFields(page, element)),
  })
}

function connectorFields(page: VsdxPage, connector: VsdxConnector): Fields {
  const { from, to } = gluedElements(page, connector)
  const { x, y, width, height, routePoints = [], routeMode, connectorType } = connector
  const point = (px: number, py: number) => ({ x: rounded(px), y: rounded(py) })
  const connections = told({
    from: endpoint(from, connector.fromConnectionPosition, connector.fromConnectionPointIndex),
    to: endpoint(to, connector.toConnectionPosition, connector.toConnectionPointIndex),
  })
  return {
    fromElementId: from?.id,
    toElementId: to?.id,
    geometry: {
      start: point(x, y),
      end: point(x + width, y + height),
      points: routePoints.map((one) => point(one.x, one.y)),
      routeMode: routeMode ?? (connectorType === 'straight' ? 'straight' : routePoints.length ? 'manual' : 'auto'),
    },
    connections: connector.edgeKind !== 'line' || from || to ? connections : undefined,
  }
}

export function elementStyle(element: VsdxElement): Fields {
  // An element without a dash pattern is reported as "solid", except for images, whose record
  // leaves the pattern out.
  const { fill, stroke, strokeWidth, altText, dashPattern = 'solid', lineCap } = element
  const common = { fill, stroke, strokeWidth }
  if (element.kind === 'image') return told({ ...common, imageFit: element.imageFit, altText })
  const { textBackground, textBackgroundOpacity, textMargins } = element
  const texts = { dashPattern, lineCap, textBackground, textBackgroundOpacity, textMargins, altText }
  if (element.kind === 'connector') {
    const { connectorType, startArrow, endArrow, arrowSize, lineJoin, strokeOpacity: opacity } = element
    // Undefined has to pass through untouched: String would make it the word "undefined", which
    // told would keep.
    const arrow = (one: unknown) => (one === undefined ? undefined : String(one))
    return told({
      ...common,
      connectorType,
      startArrow: arrow(startArrow),
      endArrow: arrow(endArrow),
      arrowSize,
      lineJoin,
      opacity,
      ...texts,
    })
  }
  const { fillOpacity, strokeOpacity, textFormat, textAlignment, verticalAlignment, shapeType, cornerRadius } = element
  const { shadow, fillGradient } = element
  return told({
    ...common,
    fillGradient,
    shadow,
    fillOpacity,
    strokeOpacity,
    textFormat,
    textAlignment,
    verticalAlignment,
    shapeType,
    cornerRadius,
    ...texts,
  })
}

/** The upright box around all that is painted of an element. */
export function visualBounds(element: VsdxElement): Box {
  const { rotation = 0, strokeWidth = 1, shadow } = element
  // A negative size means the element extends left of or above its origin. Both are turned into a
  // positive size with the true left and top edge, as the rotation below expects.
  const [left, width] = element.width < 0 ? [element.x + element.width, -element.width] : [element.x, element.width]
  const [top, height] = element.height < 0 ? [element.y + element.height, -element.height] : [element.y, element.height]
  const angle = (rotation * Math.PI) / 180
  const [cos, sin] = [Math.abs(Math.cos(angle)), Math.abs(Math.sin(angle))]
  // Size of the upright box around the rotated one. A 100 by 50 element turned by 90 degrees
  // becomes 50 wide and 100 high, around the same centre.
  const [wide, high] = [width * cos + height * sin, width * sin + height * cos]
  // Half the stroke lies outside the outline, and a shadow adds its blur and distance on all four
  // sides whatever its direction. A shadow with neither value set adds 7 pixels.
  const room = Math.max(0, strokeWidth) / 2 + (shadow ? (shadow.blurPx ?? 4) + (shadow.distancePx ?? 3) : 0)
  return {
    x: left + width / 2 - wide / 2 - room,
    y: top + height / 2 - high / 2 - room,
    width: wide + 2 * room,
    height: high + 2 * room,
  }
}

/**
 * Needs at least one box: over an empty list Math.min gives Infinity, and no usable box results.
 */
export function unionOf(boxes: readonly Box[]): Box {
  const x = Math.min(...boxes.map((one) => one.x))
  const y = Math.min(...boxes.map((one) => one.y))
  const right = Math.max(...boxes.map((one) => one.x + one.width))
  const bottom = Math.max(...boxes.map((one) => one.y + one.height))
  return { x, y, width: right - x, height: bottom - y }
}

/** Nothing when they have no point in common. */
export function intersectionOf(a: Box, b: Box): Box | undefined {
  const [x, y] = [Math.max(a.x, b.x), Math.max(a.y, b.y)]
  const width = Math.min(a.x + a.width, b.x + b.width) - x
  const height = Math.min(a.y + a.height, b.y + b.height) - y
  // Boxes that merely touch along an edge have zero width or height in common and give undefined
  // as well.
  return width > 0 && height > 0 ? { x, y, width, height } : undefined
}

/**
 * Allows half a pixel on each side. An element flush with the page edge reaches 0.5 beyond it with
 * the default stroke of 1, and still counts as inside.
 */
const holds = (outer: Box, inner: Box): boolean =>
  inner.x >= outer.x - 0.5 &&
  inner.y >= outer.y - 0.5 &&
  inner.x + inner.width <= outer.x + outer.width + 0.5 &&
  inner.y + inner.height <= outer.y + outer.height + 0.5

/** How a text stands in its box. */
export function textLayout(element: VsdxElement) {
  const bounds = vsdxTextBounds(element)
  if (!bounds) return undefined
  const { box, content, margins, lineCount, overflowX, overflowY } = bounds
  // The bounds are estimates, so an excess of up to one pixel does not count as overflow.
  const hasOverflow = overflowX > 1 || overflowY > 1
  return {
    box: roundedBox(box),
    contentBounds: roundedBox(content),
    margins,
    isClipped: hasOverflow,
    hasOverflow,
    overflowX: rounded(overflowX),
    overflowY: rounded(overflowY),
    lineCount,
    measurement: 'estimated',
    // Labels of connectors have no box that says where they end.
    confidence: element.kind === 'connector' && !element.textBox ? 0.5 : 0.65,
  }
}

interface Diagnostic {
  readonly pageId: number
  readonly elementId: string
  readonly code: string
  readonly message: string
}

/** What a reader of the page would stumble over. */
export function diagnosticsOf(page: VsdxPage): Diagnostic[] {
  const found: Diagnostic[] = []
  const sheet = { x: 0, y: 0, width: page.width, height: page.height }
  // Reports an element before its children. Children are held against the same sheet with no
  // offset added, so their coordinates count as page pixels too.
  const visit = (element: VsdxElement, container?: VsdxElement) => {
    const add = (code: string, message: string) => found.push({ pageId: page.id, elementId: element.id, code, message })
    const bounds = visualBounds(element)
    if (!holds(sheet, bounds)) add('element-outside-page', 'Element is outside the page.')
    // Only images are compared with their group, and only with the one directly around them. Its
    // visual bounds are used, so stroke, shadow and rotation of the group widen the room.
    if (element.kind === 'image' && container && !holds(visualBounds(container), bounds)) {
      add('image-outside-container', 'Image extends outside its containing group.')
    }
    const text = textLayout(element)
    if (text?.isClipped) add('text-clipped', 'Text is clipped by its text box.')
    if (text?.hasOverflow) {
      add('text-overflow', 'Text exceeds its available layout box.')
      add('text-box-too-small', 'The text box is too small for its content.')
    }
    if (element.kind === 'shape') element.children?.forEach((child) => visit(child, element))
  }
  page.elements.forEach((element) => visit(element))
  return found
}
