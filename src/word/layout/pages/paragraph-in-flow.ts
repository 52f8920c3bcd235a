import {
  type DrawingNode,
  type InlineNode,
  mapNodes,
  type ObjectPlacement,
  type ParagraphBlock,
  type PictureNode,
  resolveParagraphFormats,
  type ShapeNode,
} from '@/word/model'
import type { FlowContext } from '../blocks/paragraph-lines'
import { rememberPiece, withObjectChanges } from '../blocks/paragraph-piece'
import { floatStart } from '../lines/exclusions'
import type { LayoutPiece, ObjectKeys } from '../piece'
import { pointsToPx } from '../rules/lengths'
import { isInline, isPageRelative, isPlacedByPage, isSkipped, isWrapped } from '../rules/objects'
import { contentHeight } from '../tables/row-heights'
import { boxInWidth } from './grown-boxes'

type Placed = PictureNode | DrawingNode | ShapeNode
type Change = Partial<Placed> & ObjectPlacement & ObjectKeys

/** The text of a window, which has no pages: how wide it is there, and how wide on paper. Pixels of the page. */
export interface TextFlow {
  readonly widthPx: number
  readonly paperPx: number
  /** Of the column on paper. */
  readonly columnPx: number
}

const NOTHING: InlineNode = { id: '', type: 'text', text: '', format: {} }

/** Less room beside an object is left empty: lines of a word or two can't be read. */
const LEAST_BESIDE = 160

/** A paragraph as it stands in a text that isn't as wide as on paper. */
export function paragraphInFlow(
  paragraph: LayoutPiece<ParagraphBlock>,
  flow: TextFlow,
  context: FlowContext,
): LayoutPiece<ParagraphBlock> {
  const all: Placed[] = []
  mapNodes(paragraph.children, (node) => {
    if (node.type === 'inlinePicture' || node.type === 'inlineDrawing' || node.type === 'inlineShape') all.push(node)
    return node
  })
  const inLine = all.filter(isInline).map(({ widthPx = 240 }) => widthPx)
  const indented = withRoomForText(paragraph, flow, context, Math.max(0, ...inLine))
  const objects = all.filter((node) => !isInline(node))
  return objects.length > 0 ? withObjectsInFlow(indented, objects, flow, context) : indented
}

/** What indents take of a narrow window: wide ones shrink, but a deeper level still stands further in. */
const indentsInWindow = (indentsPx: number, widthPx: number): number =>
  Math.min(indentsPx, widthPx / 5 + Math.max(0, indentsPx - widthPx / 5) / 5, widthPx / 2)

/** The indents of wide paper would leave a letter or two to the lines of a narrow window, and too little to pictures. */
function withRoomForText(
  paragraph: LayoutPiece<ParagraphBlock>,
  { widthPx, columnPx }: TextFlow,
  { styles }: FlowContext,
  objectPx: number,
): LayoutPiece<ParagraphBlock> {
  if (widthPx >= columnPx) return paragraph
  const { paragraphFormat } = resolveParagraphFormats(styles, paragraph)
  const { leftIndentPt: left = 0, rightIndentPt: right = 0, firstLineIndentPt: first = 0 } = paragraphFormat
  const [start, end] = [Math.max(0, left), Math.max(0, right)]
  const isNear = (one: number, other: number) => Math.abs(one - other) < 0.01
  /** Behind the names of a form, its lines begin below each other. Items of lists hang out by less. */
  const column =
    first < -start / 2 ? paragraphFormat.tabStops?.find(({ positionPt }) => isNear(positionPt, start)) : undefined
  const inWindow = (indentPt: number) => {
    const indentPx = pointsToPx(indentPt)
    const shown = column ? Math.min(indentPx, widthPx / 2) : indentsInWindow(indentPx, widthPx)
    return Math.min(shown, Math.max(0, widthPx - objectPx)) / pointsToPx(1)
  }
  const share = inWindow(start + end) / Math.max(1, start + end)
  const indents = {
    leftIndentPt: start * share,
    rightIndentPt: end * share,
    firstLineIndentPt: first > 0 ? inWindow(first) : Math.max(-start * share, first),
  }
  if (
    isNear(indents.leftIndentPt, left) &&
    isNear(indents.rightIndentPt, right) &&
    isNear(indents.firstLineIndentPt, first)
  )
    return paragraph
  const tabStops = column && [
    ...(paragraph.format.tabStops ?? []).filter(({ positionPt }) => !isNear(positionPt, start)),
    { ...column, alignment: 'clear' as const },
    { ...column, positionPt: indents.leftIndentPt },
  ]
  return rememberPiece(paragraph, `indents ${JSON.stringify(indents)}`, () => ({
    ...paragraph,
    format: { ...paragraph.format, ...indents, ...(tabStops && { tabStops }) },
  }))
}

/** None is wider than the text, and each has its place from the paragraph: there are no heights of a page to count from. */
function withObjectsInFlow(
  paragraph: LayoutPiece<ParagraphBlock>,
  objects: readonly Placed[],
  flow: TextFlow,
  context: FlowContext,
): LayoutPiece<ParagraphBlock> {
  const ids = new Set(objects.map(({ id }) => id))
  const text = { ...paragraph, children: mapNodes(paragraph.children, (node) => (ids.has(node.id) ? NOTHING : node)) }
  const changes = placesInFlow(objects, flow, context, {
    above: pointsToPx(resolveParagraphFormats(context.styles, paragraph).paragraphFormat.spaceBeforePt),
    height: contentHeight([text], flow.widthPx, context),
  })
  return withObjectChanges(paragraph, changes)
}

/** From the top of its paragraph; those that hang on the page or need no room are in nobody's way. */
const topOf = (node: Placed): number =>
  isPlacedByPage(node) || isSkipped(node) ? Infinity : (node.verticalPosition?.offsetPx ?? 0)

function placesInFlow(
  objects: readonly Placed[],
  { widthPx, paperPx, columnPx }: TextFlow,
  context: FlowContext,
  text: { readonly above: number; readonly height: number },
): ReadonlyMap<string, Change> {
  const changes = new Map<string, Change>()
  // On a cover, texts stand on shapes that are placed by the page, too: they stay together.
  const isOnFigure = objects.some((node) => isSkipped(node) && isPlacedByPage(node))
  /** Where the objects above end on paper, at each side. */
  const ends = { left: 0, right: 0 }
  for (const [index, node] of objects.entries()) {
    if (isSkipped(node) || !(isWrapped(node) || node.wrap === 'topBottom')) continue
    if (isOnFigure && isPlacedByPage(node)) {
      changes.set(node.id, { wrap: 'inFrontText' })
      continue
    }
    const { widthPx: own = 240, heightPx: height = 150, distanceFromTextPx: distance = {}, wrapText } = node
    const size = sizeInFlow(node, widthPx, context)
    const width = size?.widthPx ?? own
    if (width > widthPx) {
      // The page draws those in a line as small as the window needs.
      changes.set(node.id, { wrap: 'inline' })
      continue
    }
    const room = isPageRelative(node.horizontalPosition) ? paperPx : columnPx
    const share = Math.min(1, Math.max(0, own < room ? floatStart(node, own, room) / (room - own) : 0))
    const isLeft = wrapText === 'right' || (wrapText !== 'left' && share <= 0.5)
    const gap = (isLeft ? distance.right : distance.left) ?? 0
    const isBeside = isWrapped(node) && widthPx - width - gap >= LEAST_BESIDE
    const sides = !isBeside ? (['left', 'right'] as const) : [isLeft ? ('left' as const) : ('right' as const)]
    const above = Math.max(...sides.map((side) => ends[side]))
    // The browser places none above those before it in the text: what would have to wait for later ones doesn't.
    const top = isPlacedByPage(node) ? above : Math.min(...objects.slice(index).map(topOf))
    for (const side of sides) ends[side] = Math.max(ends[side], top + height)
    // Text stands at one side only here: what is left at the other would stay empty.
    const offsetPx = (isBeside ? Number(!isLeft) : share) * (widthPx - width)
    changes.set(node.id, {
      ...size,
      ...(!isBeside && { wrap: 'topBottom' }),
      horizontalPosition: { relativeTo: 'column', offsetPx },
      verticalPosition: {
        relativeTo: 'paragraph',
        // At most it follows its paragraph: what hangs further down on paper would leave a gap here.
        offsetPx: above > 0 ? Math.max(0, top - above) + text.above : Math.min(Math.max(0, top), text.height),
      },
      ...(above > 0 && { __layoutClears: true }),
    })
  }
  return changes
}

/** Nothing where an object has its own size. */
function sizeInFlow(node: Placed, most: number, context: FlowContext): Change | undefined {
  const { widthPx: width = 240, heightPx: height = 150 } = node
  if (width <= most) return undefined
  if (node.type === 'inlinePicture') return { widthPx: most, heightPx: (height * most) / width }
  return node.type === 'inlineDrawing' ? boxInWidth(node, most, context) : undefined
}
