import {
  formatPathData,
  parsePathData,
  roundLength,
  shiftElement,
  transformPath,
  type VsdxElement,
  vsdxLooksEqual,
  type VsdxShape,
  withMembers,
} from '@/diagram/model'
import type { ShapeCells } from '../sheet/shape-cells'
import type { DrawingFile } from './drawing'
import { cellsWithText } from './fitted-text'
import { pageContext, type ReadPage } from './page'
import { readElement } from './shape'

/** What another size changes about a shape's look. */
const LAID_OUT = ['x', 'y', 'width', 'height', 'geometry', 'cornerRadius', 'textMargins'] as const

/** Boxes that the file fits to texts, for those that were typed anew; `cells` learns them of its members. */
function withTextsOf(cells: ShapeCells, read: VsdxElement, now: VsdxElement): ShapeCells {
  if (read.kind !== 'shape' || now.kind !== 'shape') return cells
  const { shapes } = cells.context
  for (const [i, member] of (read.children ?? []).entries()) {
    const [own, present] = [shapes.get(member.sourceShapeId), now.children?.[i]]
    if (own && present) shapes.set(member.sourceShapeId, withTextsOf(own, member, present))
  }
  return cellsWithText(cells, read, now) ?? cells
}

/** The group with its titles as wide as they are since their words were typed anew. */
function withTitlesOf(cells: ShapeCells, read: VsdxElement, now: VsdxShape, scale: number): ShapeCells {
  const widths = new Map<number, number>()
  for (const [i, { sourceShapeId: id, width }] of (membersOf(read) ?? []).entries()) {
    const present = now.children?.[i]
    const isTyped = present?.sourceShapeId === id && Math.abs(present.width - width) >= NEAR
    if (isTyped && cells.context.shapes.get(id)?.isSizedToText('Width')) widths.set(id, present.width / scale)
  }
  return widths.size ? cells.withTitleWidths(widths) : cells
}

/** The shape as the file's own formulas lay it out in that size; nothing where they can't be asked. */
function layOut(
  drawing: DrawingFile,
  page: ReadPage,
  number: number,
  size: VsdxShape,
  /** Has the titles as wide as their words are. */
  worded = size,
): VsdxShape | undefined {
  const cells = page.cells.get(number)
  const read = withMembers(page.page.elements).find(({ sourceShapeId }) => sourceShapeId === number)
  if (!cells || !read) return undefined
  const scale = Math.abs(page.frame.scaleX)
  const sized = withTitlesOf(cells, read, worded, scale).withMembersResized(size.width / scale, size.height / scale)
  return shapeOfCells(drawing, page, withTextsOf(sized, read, size), size)
}

/** What these cells make of the shape, brought to where it stands. */
export function shapeOfCells(
  drawing: DrawingFile,
  page: ReadPage,
  root: ShapeCells,
  { x, y }: VsdxShape,
): VsdxShape | undefined {
  const context = pageContext(drawing, page.entry.sheet, page.connects, root.context)
  const element = readElement(root, page.frame, 0, context)
  return element.kind === 'shape' ? shiftElement(element, x - element.x, y - element.y) : undefined
}

const membersOf = (element: VsdxElement) => (element.kind === 'image' ? undefined : element.children)

/** Pixels. Files keep values that their programs computed a little otherwise. */
const NEAR = 0.5

/** The outline in the size of its shape, into which it is stretched where people see it. */
function withOwnOutline(element: VsdxElement): VsdxElement {
  if (element.kind !== 'shape' || !element.geometry) return element
  const { width, height, geometry } = element
  const [wide, high] = [width / (geometry.width || width || 1), height / (geometry.height || height || 1)]
  if (wide === 1 && high === 1) return element
  const paths = geometry.paths.map((path) => ({
    ...path,
    d: formatPathData(transformPath(parsePathData(path.d), [wide, 0, 0, high, 0, 0])),
  }))
  return { ...element, geometry: { ...geometry, width, height, paths } }
}

/** Whether the element stands as the formulas have it. */
export function isLaidOutAs(element: VsdxElement, lawful: VsdxElement): boolean {
  if (element.kind === 'connector') return lawful.kind === 'connector'
  const [one, other] = [element, lawful].map(withOwnOutline) as unknown as readonly Readonly<Record<string, unknown>>[]
  const [members = [], others = []] = [membersOf(element), membersOf(lawful)]
  return (
    element.kind === lawful.kind &&
    LAID_OUT.every((name) => vsdxLooksEqual(one![name], other![name], NEAR)) &&
    members.length === others.length &&
    members.every((member, i) => member.sourceShapeId === others[i]!.sourceShapeId && isLaidOutAs(member, others[i]!))
  )
}

const PLACE = ['x', 'y', 'width', 'height'] as const
const LINE_LAYOUT = [...PLACE, 'path', 'routePoints', 'textBox'] as const

/** How an element was, and how the formulas had it then. */
interface Before {
  readonly element: VsdxElement
  readonly lawful: VsdxElement
}

/** Lines find their way between the shapes that they hold on to; others may be ornaments that formulas place. */
const isPlacedLine = ({ element, lawful }: Before): boolean =>
  element.kind === 'connector' &&
  element.edgeKind === 'line' &&
  lawful.kind === 'connector' &&
  PLACE.every((name) => Math.abs(element[name] - lawful[name]) < NEAR)

/** Without `before` lines stay as they are. */
export function withLayoutOf<T extends VsdxElement>(element: T, lawful: VsdxElement, before?: Before): T {
  const isLine = element.kind === 'connector'
  if (isLine && !(before && isPlacedLine(before))) return element
  const next: Record<string, unknown> = { ...element }
  for (const name of isLine ? LINE_LAYOUT : LAID_OUT) {
    const value = (lawful as unknown as Record<string, unknown>)[name]
    if (value === undefined) delete next[name]
    else next[name] = value
  }
  const [others, were, known] = [lawful, before?.element, before?.lawful].map((one) => one && membersOf(one))
  const members = membersOf(element)?.map((member, i) =>
    withLayoutOf(member, others![i]!, were?.[i] && known?.[i] && { element: were[i], lawful: known[i] }),
  )
  return { ...next, ...(members && { children: members }) } as unknown as T
}

/**
 * A resized shape with its outline and members where the file's formulas place them, as other programs will show it:
 * headings keep their height, corners their radius. `after` stays as it is where somebody changed the layout before.
 */
export function resizedByFormulas(
  drawing: DrawingFile,
  page: ReadPage,
  before: VsdxShape,
  after: VsdxShape,
): VsdxShape {
  const known = layOut(drawing, page, before.sourceShapeId, before)
  if (!known || !isLaidOutAs(before, known)) return after
  const lawful = layOut(drawing, page, before.sourceShapeId, after, before)
  if (!lawful) return after
  const { x, y, width, height } = after
  const isFitting = [lawful.width - width, lawful.height - height].every((gap) => Math.abs(roundLength(gap)) < 0.01)
  return isFitting ? { ...withLayoutOf(after, lawful, { element: before, lawful: known }), x, y, width, height } : after
}
