import {
  gluedShape,
  type Point,
  type VsdxArrow,
  type VsdxConnector,
  type VsdxElement,
  type VsdxPage,
  withMembers,
} from '../../model'
import type { DiagramEditor, DiagramTool } from '../editor-context'
import { drawingCommands, isWritable } from './conditions'
import { asSeen } from './formats'
import { nearestSide } from './glue'
import type { ElementIdentity } from './shapes'
import { dressed } from './themes'
import { isPaperWhite } from './tints'

/** The colour of the words is said as it is for shapes, so that themes change it, too. */
const LINE = { stroke: '#4472C4', strokeWidth: 1.5, endArrow: 'triangle', textFormat: { color: '#000000' } } as const

/** A connector from the right of the first element to the left of the second; without them, in the middle of the page. */
export function connectorBetween(
  page: VsdxPage,
  [from, to]: readonly VsdxElement[],
  identity: ElementIdentity,
  { connectorType, endArrow }: { connectorType: VsdxConnector['connectorType']; endArrow: VsdxArrow },
): VsdxConnector {
  const start = from
    ? { x: from.x + from.width, y: from.y + from.height / 2 }
    : { x: page.width / 2 - 100, y: page.height / 2 }
  const end = to ? { x: to.x, y: to.y + to.height / 2 } : { x: start.x + 200, y: start.y }
  const glued = (element: VsdxElement | undefined) => element !== undefined && element.kind !== 'connector'
  const look = lineLookFrom(page.elements, from)
  return {
    ...identity,
    kind: 'connector',
    connectorType,
    x: start.x,
    y: start.y,
    width: end.x - start.x,
    height: end.y - start.y,
    // Glued ends have the line made anew, round the corners that it needs.
    path: glued(from) && glued(to) ? '' : `M ${start.x} ${start.y} L ${end.x} ${end.y}`,
    ...(glued(from) && { fromShapeId: from!.sourceShapeId }),
    ...(glued(to) && { toShapeId: to!.sourceShapeId }),
    ...look,
    endArrow: endArrow === 'none' ? endArrow : look.endArrow,
    ...(endArrow === 'none' && { edgeKind: 'line' }),
    zIndex: page.elements.length,
  }
}

/** A new line in the colours of its page. A colour that it has from something there is one of them already. */
export function dressedLine(editor: DiagramEditor, line: VsdxConnector): VsdxConnector {
  const next = dressed(editor, line)
  return line.stroke === LINE.stroke ? next : { ...next, stroke: line.stroke }
}

function add(editor: DiagramEditor, page: VsdxPage, plain: VsdxConnector) {
  const element = dressedLine(editor, plain)
  const result = editor.run([{ type: 'element.add', pageId: page.id, element }])
  if (result && !result.noop) editor.selection.select(result.createdIds)
}

export function addConnectorElement(
  editor: DiagramEditor,
  connectorType: VsdxConnector['connectorType'],
  endArrow: VsdxArrow,
): void {
  const { value: page } = editor.page
  if (!page || editor.isReadOnly.value) return
  const ends = editor.selection.elements.value.filter(({ kind }) => kind !== 'connector')
  add(editor, page, connectorBetween(page, ends, editor.nextIdentity('connector'), { connectorType, endArrow }))
}

export const addConnector = (editor: DiagramEditor): void => addConnectorElement(editor, 'elbow', 'triangle')
export const addLine = (editor: DiagramEditor): void => addConnectorElement(editor, 'straight', 'none')

/** A connector that was drawn on the page. Sites are connection points of the element, or its sides when it has none. */
export interface DrawnConnector {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  readonly fromElementId?: string
  /** The member of it that the line begins at. */
  readonly fromMemberId?: string
  readonly fromConnectionSite?: number
  readonly fromConnectionPosition?: Point
  readonly toElementId?: string
  readonly toConnectionSite?: number
  readonly toConnectionPosition?: Point
  /** A plain line has no arrowhead and runs straight. */
  readonly isLine?: boolean
}

function gluedEnd(page: VsdxPage, end: 'from' | 'to', drawn: DrawnConnector) {
  const element = page.elements.find(({ id }) => id === drawn[`${end}ElementId`])
  if (!element) return {}
  const position = drawn[`${end}ConnectionPosition`]
  const site = drawn[`${end}ConnectionSite`]
  const hasPoint = element.kind === 'shape' && site !== undefined && element.connectionPoints?.[site] !== undefined
  const side = position ? nearestSide(position) : site
  return {
    [`${end}ShapeId`]: element.sourceShapeId,
    ...(side !== undefined && { [`${end}ConnectionSite`]: side }),
    ...(position && { [`${end}ConnectionPosition`]: position }),
    ...(hasPoint && { [`${end}ConnectionPointIndex`]: site }),
  }
}

/** Whether a line holds on to the shape. */
const holdsOne =
  ({ sourceShapeId }: VsdxElement) =>
  (one: VsdxElement): boolean =>
    one.kind === 'connector' && [one.fromShapeId, one.toShapeId].includes(sourceShapeId)

/**
 * Labels look like those of other lines, or as these would. Else they have the shape's font: its colour may be for letters
 * on its paint.
 */
function labelLookFrom(
  elements: readonly VsdxElement[],
  source: VsdxElement,
  isHeld: (one: VsdxElement) => boolean,
): Pick<VsdxConnector, 'textFormat'> {
  const lines = elements.filter((one) => one.kind === 'connector')
  const labelled = lines.filter(({ text }) => text)
  const other = labelled.findLast(isHeld) ?? labelled.at(-1)
  const model = other ?? lines.findLast(({ textFormat }) => textFormat?.fontSizePt !== undefined) ?? source
  const words = model.kind === 'image' ? {} : { ...model.textRuns?.[0]?.format, ...model.textFormat }
  const { fontFamily, fontSizePt, color } = words
  const textFormat = {
    ...(fontFamily !== undefined && { fontFamily }),
    ...(fontSizePt !== undefined && { fontSizePt }),
    color: (model !== source && color) || LINE.textFormat.color,
  }
  return { textFormat }
}

const isShown = (stroke: string | undefined): stroke is string =>
  stroke !== undefined && stroke !== 'none' && stroke !== 'transparent'

const shownLines = (elements: readonly VsdxElement[]) =>
  elements.filter(
    (one): one is VsdxConnector => one.kind === 'connector' && one.edgeKind !== 'line' && isShown(one.stroke),
  )

/** Where another line has no arrowheads, as in plans of people, the next one has none either. */
function lookOf({ stroke, strokeWidth = LINE.strokeWidth, startArrow = 'none', endArrow = 'none' }: VsdxConnector) {
  const isBare = startArrow === 'none' && endArrow === 'none'
  return { stroke, strokeWidth, endArrow: isBare ? ('none' as const) : LINE.endArrow }
}

/** One of the lines if all have the same colour. */
const commonLine = ([first, ...others]: readonly VsdxConnector[]): VsdxConnector | undefined =>
  others.every(({ stroke }) => stroke === first!.stroke) ? first : undefined

/**
 * Lines look like another one at the shape that they begin at, and on free ground as all others do. The first at a shape
 * looks as all lines do at shapes with the same outline, else it has the shape's colour or, if it shows none, looks as all
 * others do.
 * `member` is the part of a plan that is meant, whose lines are among the members.
 */
export function lineLookFrom(
  onPage: readonly VsdxElement[],
  owner: VsdxElement | undefined,
  member?: VsdxElement,
): Pick<VsdxConnector, 'stroke' | 'strokeWidth' | 'endArrow' | 'textFormat'> {
  if (!owner) {
    const common = commonLine(shownLines(onPage))
    return common ? { ...LINE, ...lookOf(common) } : LINE
  }
  const source = member ?? owner
  const elements = member ? withMembers(onPage) : onPage
  // Lines that were drawn to members since hold on to the group, wherever they end.
  const isHeld = holdsOne(elements.some(holdsOne(source)) ? source : owner)
  const label = labelLookFrom(elements, source, isHeld)
  const { stroke } = asSeen(source)
  const lines = shownLines(elements)
  const hasAlike = ({ fromShapeId, toShapeId }: VsdxConnector) =>
    [fromShapeId, toShapeId].some((id) => {
      const held = gluedShape(elements, id)
      return held && asSeen(held).stroke === stroke
    })
  const alike = lines.filter(hasAlike)
  // Devices and people are often drawn with white lines between their parts.
  const own = isShown(stroke) && !isPaperWhite(stroke) ? { stroke } : undefined
  const other =
    lines.findLast(isHeld) ??
    (alike.length > 1 ? commonLine(alike) : undefined) ??
    (own ? undefined : commonLine(lines))
  return other ? { ...lookOf(other), ...label } : { ...LINE, ...own, ...label }
}

/** Lines between shapes that stand in line tell nothing of how others run. */
const isInLine = ({ width, height }: VsdxConnector) => Math.min(Math.abs(width), Math.abs(height)) < 1

/** How a new connector runs: like those of the page where all run straight, or curved, as in many plans of others. */
function routeFrom(onPage: readonly VsdxElement[]): VsdxConnector['connectorType'] {
  const lines = shownLines(withMembers(onPage)).filter((one) => one.connectorType !== 'elbow' || !isInLine(one))
  const [first, ...others] = lines.map(({ connectorType }) => connectorType)
  return first && others.length > 0 && others.every((one) => one === first) ? first : 'elbow'
}

/** The connector that a gesture draws; its line is made when it is added. */
export function connectorFromGesture(page: VsdxPage, drawn: DrawnConnector, identity: ElementIdentity): VsdxConnector {
  const { x, y, width, height, isLine = false } = drawn
  const from = page.elements.find(({ id }) => id === drawn.fromElementId)
  const member =
    from && drawn.fromMemberId ? withMembers([from]).find(({ id }) => id === drawn.fromMemberId) : undefined
  return {
    ...identity,
    kind: 'connector',
    connectorType: isLine ? 'straight' : routeFrom(page.elements),
    x,
    y,
    width,
    height,
    path: '',
    ...gluedEnd(page, 'from', drawn),
    ...gluedEnd(page, 'to', drawn),
    ...lineLookFrom(page.elements, from, member),
    ...(isLine && { edgeKind: 'line', endArrow: 'none' }),
    zIndex: page.elements.length,
  }
}

export function addConnectorFromGesture(editor: DiagramEditor, drawn: DrawnConnector): void {
  const { value: page } = editor.page
  if (!page || editor.isReadOnly.value) return
  add(editor, page, connectorFromGesture(page, drawn, editor.nextIdentity('connector')))
}

const chosen = (tool: DiagramTool) => ({
  isOn: (editor: DiagramEditor) => editor.tool.value === tool,
  run: (editor: DiagramEditor) => void (editor.tool.value = tool),
})

/** What the next press on the page does. */
export const toolCommands = drawingCommands(
  {
    'edit.pointer': {
      text: 'drawing.tool.pointer',
      icon: 'move',
      keys: ['Ctrl+1'],
      isUnlisted: true,
      ...chosen('pointer'),
    },
    'insert.connector': {
      text: 'drawing.tool.connector',
      fullText: 'drawing.tool.drawConnector',
      icon: 'connector-elbow',
      keys: ['Ctrl+3'],
      ...chosen('connector'),
    },
    'insert.text': {
      text: 'drawing.tool.text',
      fullText: 'drawing.tool.drawText',
      icon: 'text-box',
      keys: ['Ctrl+2'],
      ...chosen('text'),
    },
  },
  { can: [isWritable] },
)

export const connectorCommands = drawingCommands(
  {
    'insert.newConnector': {
      text: 'drawing.tool.connector',
      hint: 'drawing.insert.connectorHint',
      icon: 'connector-elbow',
      run: addConnector,
    },
    'insert.newLine': { text: 'drawing.tool.line', icon: 'line', run: addLine },
  },
  { can: [isWritable], isUnlisted: true },
)
