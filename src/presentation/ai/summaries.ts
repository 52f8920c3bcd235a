/*
 * Condenses elements and slides into small records for callers who can't see the deck. The text of
 * an element is gathered as paragraphs, then lines, then a shortened summary, which elementSummary
 * joins with place and look. slideSummary lists these records flat, while slideGeometry builds on
 * the same ones and nests the members of groups. Values that say nothing, such as no rotation or
 * an empty name, become undefined and are dropped by `defined`.
 */
import {
  isElementHidden,
  opacityOf,
  paragraphText,
  type PptxDocument,
  type PptxElement,
  type PptxParagraph,
  type PptxSlide,
  writtenNodes,
} from '../model'

const LONGEST = 160

/** The paragraphs of an element, those of all cells for a table. */
export function paragraphsOf(element: PptxElement): readonly PptxParagraph[] {
  if (element.type === 'text') return element.paragraphs
  if (element.type !== 'table') return []
  // A merged cell is skipped along with any text it holds.
  return element.rows.flatMap(({ cells }) => cells.flatMap(({ merged, text }) => (merged ? [] : text)))
}

/** What people read in an element, line by line: what diagrams and titles of charts say, too. */
export function linesOf(element: PptxElement): readonly string[] {
  if (element.type === 'diagram') return writtenNodes(element).map(({ text }) => text)
  if (element.type === 'chart') return element.chart?.title ? [element.chart.title] : []
  return paragraphsOf(element).map(paragraphText)
}

/** The record without members that are undefined. */
export const defined = <T extends object>(record: T): T =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T

function textSummary(element: PptxElement): string | undefined {
  // Empty lines are dropped before joining. Cells of a table are joined by spaces, so its rows
  // can't be told apart in the summary.
  const text = linesOf(element)
    .filter(Boolean)
    .join(element.type === 'table' ? ' ' : '\n')
  // A text of 200 characters comes out as its first 160 and an ellipsis; one of exactly 160 stays
  // whole. An empty text gives undefined, so the field disappears.
  return text.length > LONGEST ? `${text.slice(0, LONGEST)}…` : text || undefined
}

/**
 * Skips paragraphs without runs. Size and colour in the summaries come from this run alone, even
 * when later ones look different; elements without paragraphs have none.
 */
const firstRun = (element: PptxElement) => paragraphsOf(element).flatMap(({ runs }) => runs)[0]

/** An element in a few words: what it is, where it stands and what it says. */
export function elementSummary(element: PptxElement, z: number) {
  // z is the index in the slide's list of elements. slideSummary passes this function straight to
  // map, so the index has to stay the second parameter.
  const { id, type, name, x, y, width, height, rotation, placeholder, tags } = element
  const run = firstRun(element)
  return defined({
    id,
    type,
    name: name || undefined,
    x,
    y,
    width,
    height,
    rotation: rotation || undefined,
    z,
    hidden: isElementHidden(element) || undefined,
    // It belongs to the layout or master, and can't be changed here.
    inherited: element.sourceTransform?.inheritedProjection || undefined,
    groupId: tags?.editorGroupId,
    placeholderType: placeholder?.type,
    textSummary: textSummary(element),
    fontSize: run?.fontSize,
    fill: 'fill' in element ? element.fill : undefined,
    color: run?.color,
  })
}

export function backgroundOf({ backgroundFill: fill, background, ...slide }: PptxSlide): string | undefined {
  // A solid fill gives its colour, another kind its resolved one. Only when that is missing do the
  // slide's plain background and then the inherited one count.
  const own = fill?.type === 'solid' ? fill.color : fill?.resolved
  return own ?? background ?? slide.inheritedBackground
}

export function slideSummary(deck: PptxDocument, slideIndex: number) {
  // The index has to be that of an existing slide; otherwise reading its id throws.
  const slide = deck.slides[slideIndex]!
  const { width, height } = deck.slideSize
  return defined({
    slideId: slide.id,
    slideIndex,
    name: slide.name || undefined,
    hidden: slide.hidden || undefined,
    slideSize: { width, height },
    background: backgroundOf(slide),
    elements: slide.elements.map(elementSummary),
  })
}

const EFFECTS = ['shadow', 'innerShadow', 'glow', 'softEdge', 'reflection', 'threeD'] as const

function geometryNode(element: PptxElement, z: number) {
  const { id, type, x, y, width, height, flipH, flipV, locks } = element
  const {
    name,
    rotation,
    hidden,
    inherited,
    placeholderType,
    textSummary: text,
    fontSize,
    fill,
    color,
  } = elementSummary(element, z)
  // Not every type of element has these, hence the cast. A border wins over the colour of a line.
  const { border, line } = element as { readonly border?: string; readonly line?: { readonly color?: string } }
  const effects = EFFECTS.filter((effect) => element[effect] !== undefined)
  // Opacity is compared with 1 instead of tested for truth, so a fully transparent element still
  // reports 0. If nothing is left in here, the node has no appearance at all.
  const appearance = defined({
    fill,
    border: border ?? line?.color,
    textColor: color,
    opacity: opacityOf(element) < 1 ? opacityOf(element) : undefined,
    effects: effects.length > 0 ? effects : undefined,
  })
  return defined({
    kind: 'element' as const,
    id,
    type,
    name,
    position: { x, y },
    size: { width, height },
    rotation,
    flipH: flipH || undefined,
    flipV: flipV || undefined,
    z,
    hidden,
    inherited,
    locked: Object.values(locks ?? {}).some(Boolean) || undefined,
    placeholderType,
    textSummary: text,
    fontSize,
    appearance: Object.keys(appearance).length > 0 ? appearance : undefined,
  })
}

type GeometryNode = ReturnType<typeof geometryNode>

/** What stands on a slide, from the back to the front; the members of a group in one node. */
export function slideGeometry(deck: PptxDocument, slideIndex: number) {
  const { slideId, name, slideSize: size, background } = slideSummary(deck, slideIndex)
  // Holds the same arrays that the group nodes in `children` have, so a member pushed here shows
  // up in its group.
  const groups = new Map<string, GeometryNode[]>()
  const children: (GeometryNode | { kind: 'group'; id: string; z: number; children: readonly GeometryNode[] })[] = []
  for (const [z, element] of deck.slides[slideIndex]!.elements.entries()) {
    const node = geometryNode(element, z)
    const groupId = element.tags?.editorGroupId
    const members = groupId === undefined ? undefined : groups.get(groupId)
    if (members) members.push(node)
    else if (groupId === undefined) children.push(node)
    else {
      // A group stands where its rearmost member does and takes that z. With a and c in one group
      // and b between them, the result is the group at z 0 holding a and c, then b at z 1; c keeps
      // its own z 2, which tells that it lies in front of b.
      const first = [node]
      groups.set(groupId, first)
      children.push({ kind: 'group', id: groupId, z, children: first })
    }
  }
  return defined({
    kind: 'slide' as const,
    slideId,
    slideIndex,
    name,
    size,
    background,
    coordinateSpace: { units: 'css-px', pixelsPerInch: 96, origin: 'top-left', xAxis: 'right', yAxis: 'down' },
    children,
  })
}
