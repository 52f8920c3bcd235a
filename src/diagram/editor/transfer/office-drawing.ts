import {
  canvasGeometryOf,
  connectorRoutePoints,
  curveBends,
  type DrawingElement,
  presetGeometry,
  presetName,
  presetOutline,
  presetShapeNames,
  rotatePoint,
  translateElements,
} from '@/graphics/shapes'
import {
  OFFICE_DRAWING_VERSION,
  type OfficeChart,
  type OfficeDiagram,
  type OfficeDrawingPayload,
  portableLink,
  stackedParts,
} from '@/graphics/payloads'
import {
  connectorBends,
  gluedShape,
  isBareGroup,
  isRoundedRectangle,
  presetOutline as ownOutline,
  VSDX_FIELDS_OF_KIND,
  VSDX_TEXT_MARGINS,
  type VsdxConnector,
  type VsdxElement,
  type VsdxPage,
  type VsdxShape,
  type VsdxTextFormat,
  type VsdxTextMargins,
  vsdxCornerRadius,
} from '../../model'
import { writtenScript } from '@/text/equations'
import { DATA_LETTERS, dataGraphicParts, vsdxTextBounds } from '../../render'
import { paintedParts } from './painted-parts'
import { withWoundHoles } from './wound-holes'

/** Elements of a page as every editor of the suite takes them. */
export function officeDrawingOf(elements: readonly VsdxElement[], page: VsdxPage): OfficeDrawingPayload {
  return {
    kind: 'office-drawing',
    version: OFFICE_DRAWING_VERSION,
    source: 'vsdx',
    canvasWidthPx: page.width,
    canvasHeightPx: page.height,
    // Members of groups count their places within these.
    elements: elements
      .flatMap((element) => portable(element, elements))
      .map((one, zIndex) => ({ ...withWrittenScripts(one), zIndex })),
  }
}

/** Shapes of other editors have no raised letters. */
function withWrittenScripts(element: DrawingElement): DrawingElement {
  const { textRuns = [] } = element
  const written = textRuns.map((run) => ({
    ...run,
    text: writtenScript(run.text, (run.format as VsdxTextFormat | undefined)?.position),
  }))
  const isChanged = written.some(({ text }, index) => text !== textRuns[index]!.text)
  return isChanged ? { ...element, text: written.map(({ text }) => text).join(''), textRuns: written } : element
}

/** Lines of other programs have no text: a label stands in a box of its own, as high and wide as its lines. */
function labelOf(connector: VsdxConnector): DrawingElement[] {
  const bounds = vsdxTextBounds(connector)
  if (!bounds) return []
  const { zIndex, text, textRuns, textFormat, textAlignment, textBox } = connector
  const { textBackground, textBackgroundOpacity } = connector
  const { x, y, width, height } = bounds.content
  // Other programs measure letters otherwise.
  const room = 4 + width * 0.05
  return [
    {
      id: `${connector.id}-label`,
      kind: 'shape',
      shapeType: 'textBox',
      zIndex,
      x: x - room,
      y,
      width: width + 2 * room,
      height,
      rotation: textBox?.rotation,
      text,
      textRuns,
      textFormat: { fontSizePt: LABEL_SIZE, ...textFormat },
      textAlignment: textAlignment ?? 'center',
      textMargins: { left: 0, right: 0, top: 0, bottom: 0 },
      fill: textBackground ?? textBox?.background ?? '#ffffff',
      fillOpacity: textBackgroundOpacity ?? textBox?.backgroundOpacity,
      stroke: 'none',
    },
  ]
}
const LABEL_SIZE = 9

/** How high the lines of a shape are elsewhere: other programs measure letters otherwise. */
const heightOfLines = (shape: VsdxShape): number => (vsdxTextBounds(shape)?.content.height ?? 0) * 1.05

/** Other editors have margins of their own, which don't shrink with a copy, and cut off lines that don't fit between them. */
function marginsAround(shape: VsdxShape): Required<VsdxTextMargins> {
  const margins = { ...VSDX_TEXT_MARGINS, ...shape.textMargins }
  const { top, bottom } = margins
  const room = Math.max(0, shape.height - heightOfLines(shape))
  if (!shape.text || shape.textDirection === 'vertical' || top < 0 || bottom < 0 || top + bottom <= room) return margins
  const share = room / (top + bottom)
  return { ...margins, top: top * share, bottom: bottom * share }
}

/**
 * Text that stands below or beside its shape, is wider than it or turned in it: other editors keep the words of a shape
 * inside and upright, so that these get a box of their own.
 */
function wordsBeside(shape: VsdxShape): DrawingElement[] {
  const { id, x, y, width, height, rotation = 0, textMargins, textRotation = 0, zIndex } = shape
  const { text, textRuns, textFormat, textAlignment, verticalAlignment } = shape
  if (!text?.trim() || !textMargins) return []
  const { left = 0, right = 0, top = 0, bottom = 0 } = textMargins
  const [across, down] = [width - left - right, height - top - bottom]
  const [dx, dy] = [(left - right) / 2, (top - bottom) / 2]
  const isInside = Math.abs(dx) < width / 2 && Math.abs(dy) < height / 2 && across < width * 1.25
  if ((isInside && !textRotation) || across <= 0) return []
  // Other programs measure letters otherwise.
  const wide = across * 1.1 + 8
  const high = Math.max(1, down, heightOfLines(shape))
  const growth = { top: high - down, middle: 0, bottom: down - high }[verticalAlignment ?? 'middle'] / 2
  const angle = (rotation * Math.PI) / 180
  const centre = {
    x: x + width / 2 + dx * Math.cos(angle) - dy * Math.sin(angle),
    y: y + height / 2 + dx * Math.sin(angle) + dy * Math.cos(angle),
  }
  return [
    {
      id: `${id}-text`,
      kind: 'shape',
      shapeType: 'textBox',
      zIndex,
      x: centre.x - wide / 2,
      y: centre.y + growth - high / 2,
      width: wide,
      height: high,
      rotation: (rotation + textRotation) % 360 || undefined,
      text,
      textRuns,
      textFormat,
      textAlignment: textAlignment ?? 'center',
      verticalAlignment: verticalAlignment ?? 'middle',
      textMargins: { left: 0, right: 0, top: 0, bottom: 0 },
      fill: 'none',
      stroke: 'none',
    },
  ]
}

/** What stands beside a shape for its data is a shape of its own elsewhere. */
function shownData(shape: VsdxShape): DrawingElement[] {
  const about = { x: shape.x + shape.width / 2, y: shape.y + shape.height / 2 }
  return dataGraphicParts(shape).map(({ x, y, width, height, isRound, lines, ...paint }, index): DrawingElement => {
    const middle = rotatePoint({ x: x + width / 2, y: y + height / 2 }, about, shape.rotation ?? 0)
    return {
      id: `${shape.id}-data-${index + 1}`,
      kind: 'shape',
      shapeType: isRound ? 'ellipse' : 'rect',
      zIndex: shape.zIndex,
      x: middle.x - width / 2,
      y: middle.y - height / 2,
      width,
      height,
      rotation: shape.rotation,
      fill: 'none',
      stroke: 'none',
      strokeWidth: 1,
      ...paint,
      ...(lines && {
        text: lines.map(({ text }) => text).join('\n'),
        textRuns: lines.map(({ text, color }, line) => ({ text: line ? `\n${text}` : text, format: { color } })),
        textFormat: DATA_LETTERS,
        textAlignment: isRound ? 'center' : 'left',
        verticalAlignment: 'middle',
        textMargins: { left: isRound ? 0 : 6, right: 0, top: 0, bottom: 0 },
      }),
    }
  })
}

/** What a shape becomes stays together, such as a person's box with its name and role, or a lane with its name. */
function portable(element: VsdxElement, among: readonly VsdxElement[]): DrawingElement[] {
  const parts = partsOf(element, among)
  const groupId = element.groupId ?? (element.kind === 'shape' && parts.length > 1 ? `${element.id}-whole` : undefined)
  return groupId === undefined ? parts : parts.map((part) => ({ ...part, groupId }))
}

/** Groups come apart: their members are what other editors can draw. */
function partsOf(element: VsdxElement, among: readonly VsdxElement[]): DrawingElement[] {
  const {
    sourceShapeId: _number,
    hyperlink: link,
    comments: _comments,
    ...rest
  } = element as VsdxElement & Record<string, unknown>
  const hyperlink = portableLink(link?.address)
  const plain: Record<string, unknown> = { ...rest, ...(hyperlink && { hyperlink }) }
  if (element.kind === 'image') return [plain as unknown as DrawingElement]
  if (element.kind === 'connector') {
    const idOf = (shapeId: number | undefined) => gluedShape(among, shapeId)?.id
    const { fromShapeId, toShapeId, startArrow, endArrow, dashPattern } = element
    const arrow = (end: typeof endArrow) => (end === undefined ? undefined : (ARROW_NAMES[String(end)] ?? String(end)))
    const { path: _path, text: _text, textRuns: _runs, textBox: _box, ...line } = plain as Record<string, unknown>
    return [
      {
        ...line,
        routePoints: bendsOf(element),
        fromElementId: idOf(fromShapeId),
        toElementId: idOf(toShapeId),
        startArrow: arrow(startArrow),
        endArrow: arrow(endArrow),
        dashPattern: dashPattern === 'dashDot' ? 'dash' : dashPattern,
      } as unknown as DrawingElement,
      ...labelOf(element),
    ]
  }
  const { children, fillGradient } = element
  const { children: _children, dataGraphic: _graphic, ...shape } = plain as Record<string, unknown>
  const own = {
    // What the page shows where a shape says nothing.
    fill: '#ffffff',
    stroke: '#333333',
    ...shape,
    textMargins: marginsAround(element),
    // As new text boxes have it. Other editors know it by the word that files use.
    ...(element.fill === 'transparent' && { fill: 'none' }),
    ...(element.stroke === 'transparent' && { stroke: 'none' }),
    ...outlineElsewhere(element),
    ...(fillGradient && {
      fillGradient: {
        type: 'linear',
        angle: fillGradient.angle,
        stops: fillGradient.stops.map(({ position, ...stop }) => ({ offset: position, ...stop })),
      },
    }),
  } as unknown as DrawingElement
  const words = wordsBeside(element)
  const beside = [...words, ...shownData(element)]
  const { text: _text, textRuns: _runs, textMargins: _margins, ...wordless } = own
  const members = (children ?? []).flatMap((child) => portable(child, children!))
  const drawn = words.length > 0 ? wordless : own
  const parts = paintedParts(drawn)
  if (!parts) return [drawn, ...members, ...beside]
  // Lines hold on to the whole.
  const { sourceShapeId } = element
  const isHeld = among.some(
    (one) => one.kind === 'connector' && [one.fromShapeId, one.toShapeId].includes(sourceShapeId),
  )
  const { geometry: _outline, fillGradient: _gradient, ...frame } = wordless
  const held = isHeld ? [{ ...frame, shapeType: 'rect', fill: 'none', stroke: 'none' }] : []
  return [...held, ...parts, ...members, ...beside]
}

function bendsOf(line: VsdxConnector) {
  const { connectorType, routePoints, textFormat: _, textRuns: __, ...drawn } = line
  if (connectorType === 'curved') return curveBends(drawn as unknown as DrawingElement)
  return routePoints ?? connectorBends(line)
}

const RECTANGLES = new Set(['Shape', 'Foreign', 'TextBox', 'rectangle'])

/** The outline by the name that every editor knows, else written out. */
function outlineElsewhere(shape: VsdxShape): Partial<DrawingElement> {
  const { shapeType, width, height, geometry, path } = shape
  const name = !shapeType || RECTANGLES.has(shapeType) ? 'rect' : presetName(shapeType)
  if (geometry?.paths.length || isBareGroup(shape) || shapeType === 'textBox') return { shapeType: name }
  const usualRadius = Math.min(Math.abs(width), Math.abs(height)) / 6
  if (isRoundedRectangle(shape) && Math.abs(vsdxCornerRadius(shape) - usualRadius) < 0.5) {
    return { shapeType: 'roundRect', cornerRadius: undefined }
  }
  if (!path && !isRoundedRectangle(shape) && presetGeometry(name, 1, 1)) return { shapeType: name }
  const d = path || ownOutline(shape)
  return { shapeType: 'rect', cornerRadius: undefined, geometry: { width, height, paths: [{ d }] } }
}

/** Line ends that files give by number, as the shared drawing names them. */
const ARROW_NAMES: Readonly<Record<string, string>> = { '0': 'none', '1': 'open', '4': 'triangle', '5': 'stealth' }

/** Places for texts that were left empty would be invisible here. */
const isSeen = ({ kind, text, fill, stroke, geometry, dataGraphic }: DrawingElement): boolean =>
  kind !== 'shape' || Boolean(text || geometry || dataGraphic) || fill !== 'none' || stroke !== 'none'

/** Other editors know more of their elements than drawings do. */
function knownHere(element: VsdxElement): VsdxElement {
  const known = VSDX_FIELDS_OF_KIND[element.kind]
  return Object.fromEntries(
    Object.entries(element).filter(([name, value]) => known.has(name) && value !== undefined),
  ) as unknown as VsdxElement
}

/** Whether the middle of a box stands on a line. */
function isOnLine({ x, y, width, height }: DrawingElement, line: DrawingElement): boolean {
  const middle = { x: x + width / 2, y: y + height / 2 }
  const corners = connectorRoutePoints(line)
  return corners.slice(1).some((b, i) => {
    const a = corners[i]!
    const [dx, dy] = [b.x - a.x, b.y - a.y]
    const along = ((middle.x - a.x) * dx + (middle.y - a.y) * dy) / (dx ** 2 + dy ** 2 || 1)
    return along >= 0 && along <= 1 && Math.hypot(a.x + dx * along - middle.x, a.y + dy * along - middle.y) < 3
  })
}

/** Lines get the words that stand on them as a box of their own (`labelOf`): they would go round it. */
function withLabels(elements: readonly DrawingElement[]): readonly DrawingElement[] {
  const held = new Set(elements.flatMap(({ fromElementId, toElementId }) => [fromElementId, toElementId]))
  const isLabel = ({ id, kind, shapeType, text, fill = 'none', stroke = 'none' }: DrawingElement) =>
    kind === 'shape' && shapeType === 'textBox' && text?.trim() && fill !== 'none' && stroke === 'none' && !held.has(id)
  const labels = elements.filter(isLabel)
  const taken = new Set<DrawingElement>()
  const labelled = elements.map((line): DrawingElement => {
    if (line.kind !== 'connector' || line.text || !line.fromElementId || !line.toElementId) return line
    const label = labels.find((one) => !taken.has(one) && isOnLine(one, line))
    if (!label) return line
    taken.add(label)
    const { x, y, width, height, rotation, text, textRuns, textFormat, textAlignment, fill, fillOpacity } = label
    const textBox = { x: x + width / 2, y: y + height / 2, width, height, ...(rotation && { rotation }) }
    const ground = { textBackground: fill, textBackgroundOpacity: fillOpacity }
    return { ...line, text, textRuns, textFormat, textAlignment, textBox, ...ground }
  })
  return labelled.filter((element) => !taken.has(element))
}

const KNOWN_SHAPES = new Set(['rect', 'rectangle', 'textBox', ...presetShapeNames])

/** The outline of a shape that drawings don't have by its name. */
function unknownOutline({ shapeType = 'rect', width, height }: DrawingElement) {
  const outline = KNOWN_SHAPES.has(shapeType) ? undefined : presetOutline(shapeType, width, height)
  return outline && canvasGeometryOf(outline)
}

/** Of a line that needs no bend: a new one would go round lanes, which are mere rectangles elsewhere. */
function straightWay({ x, y, width, height, connectorType, routePoints }: DrawingElement): string {
  const isStraight =
    connectorType === 'elbow' && !routePoints?.length && Math.min(Math.abs(width), Math.abs(height)) < 1
  return isStraight ? `M ${x} ${y} L ${x + width} ${y + height}` : ''
}

/** What another editor copied, as elements that can be added to a page. */
export async function elementsFromOfficeDrawing(payload: OfficeDrawingPayload): Promise<VsdxElement[]> {
  const { elements, diagrams = [], charts = [] } = payload
  const objects = await Promise.all([
    ...diagrams.map(async (one) => ({ elementsBelow: one.elementsBelow, parts: await diagramElements(one) })),
    ...charts.map(async (one) => ({ elementsBelow: one.elementsBelow, parts: await chartElement(one) })),
  ])
  // The elements are counted before lines take their labels.
  const labelled = new Map(withLabels(elements).map((element) => [element.id, element]))
  const all = stackedParts(
    elements.map(({ id }) => labelled.get(id)),
    objects,
  ).filter((element) => element !== undefined && isSeen(element)) as DrawingElement[]
  const numbers = new Map(all.map(({ id }, index) => [id, -(index + 1)]))
  const converted = all.map((element, index): VsdxElement => {
    const { id, kind, fromElementId, toElementId, zIndex = index, ...fields } = structuredClone(element)
    // Here a link belongs to the whole shape.
    const runs = element.textRuns?.map(({ hyperlink: _link, equation: _equation, ...run }) => run)
    const address = element.hyperlink ?? element.textRuns?.find((run) => run.hyperlink)?.hyperlink
    const base = {
      ...fields,
      ...(runs && { textRuns: runs }),
      hyperlink: address === undefined ? undefined : { address },
      id,
      sourceShapeId: -(index + 1),
      zIndex,
    }
    if (kind === 'image') return { ...base, kind } as unknown as VsdxElement
    if (kind === 'connector') {
      const end = (name: 'from' | 'to', target: string | undefined) => {
        const shapeId = target === undefined ? undefined : numbers.get(target)
        return shapeId === undefined ? {} : { [`${name}ShapeId`]: shapeId }
      }
      const { connectorType = 'straight' } = element
      const held = { ...end('from', fromElementId), ...end('to', toElementId) }
      // Curves find their own way here.
      const bends = connectorType === 'curved' ? { routePoints: undefined } : {}
      const line = { ...base, ...bends, kind, connectorType, path: straightWay(element), ...held }
      return line as unknown as VsdxConnector
    }
    const { fillGradient, dataGraphic, shapeType = 'rect', geometry = unknownOutline(element) } = element
    const { opacity = 1, fillOpacity = 1, strokeOpacity = 1 } = element
    return {
      ...base,
      kind: 'shape',
      shapeType,
      ...(opacity * fillOpacity < 1 && { fillOpacity: opacity * fillOpacity }),
      ...(opacity * strokeOpacity < 1 && { strokeOpacity: opacity * strokeOpacity }),
      ...(geometry && { geometry: withWoundHoles(geometry) }),
      ...(dataGraphic && { dataGraphic: { ...dataGraphic, fieldName: dataGraphic.label ?? '' } }),
      ...(fillGradient && {
        fillGradient: {
          angle: fillGradient.angle,
          stops: fillGradient.stops.map(({ offset, ...stop }) => ({ position: offset, ...stop })),
        },
      }),
    } as unknown as VsdxElement
  })
  return converted.map(knownHere)
}

/** A SmartArt diagram as shapes and the lines between them. */
async function diagramElements(diagram: OfficeDiagram): Promise<DrawingElement[]> {
  const { id, x, y, width, height, shapes } = diagram
  if (shapes?.length) {
    return translateElements(shapes, x, y).map((shape, index): DrawingElement => {
      const { fromElementId: _, toElementId: __, ...own } = shape
      const { kind, shapeType = 'rect', geometry } = own
      const isKnown = kind !== 'shape' || geometry !== undefined || /^(?:rect|ellipse)$/.test(shapeType)
      const outline = isKnown ? undefined : presetOutline(shapeType, own.width, own.height)
      return { ...own, id: `${id}-${index + 1}`, ...(outline && { geometry: canvasGeometryOf(outline) }) }
    })
  }
  const { elementsOfPortableSmartArt } = await import('@/graphics/smartart')
  return elementsOfPortableSmartArt(diagram, width, height).map((element, index): DrawingElement => {
    const { kind, src, altText, shapeType = 'rect', shapeAdjustments, customGeometry, bevel: _, ...look } = element
    const box = { id: `${id}-${index + 1}`, x: element.x + x, y: element.y + y }
    if (kind === 'image') {
      return { ...box, kind, width: element.width, height: element.height, src: src ?? '', altText: altText ?? '' }
    }
    if (kind === 'connector') return { ...look, kind, ...box }
    const isPlain = shapeType === 'rect' || shapeType === 'ellipse'
    const outline =
      customGeometry ??
      (isPlain ? undefined : presetOutline(shapeType, element.width, element.height, shapeAdjustments))
    return {
      ...look,
      kind,
      ...box,
      shapeType: isPlain ? shapeType : 'rect',
      ...(outline && { geometry: canvasGeometryOf(outline) }),
    }
  })
}

/** Drawings have no charts of their own: one comes as a picture, as sharp as it is printed. */
async function chartElement({ id, name, altText, markup, ...box }: OfficeChart): Promise<DrawingElement[]> {
  const { chartPicture } = await import('@/graphics/charts/view')
  const src = await chartPicture(markup, box)
  const { x, y, width, height } = box
  return src === undefined
    ? []
    : [{ id, kind: 'image', x, y, width, height, src, altText: altText ?? name ?? '', ...(name && { name }) }]
}
