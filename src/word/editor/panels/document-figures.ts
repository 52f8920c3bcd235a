/*
 * Turns the body of a document into a list of its figures with their captions. documentPictures
 * cuts the body into groups at the section breaks, figuresOf walks a group's blocks and the cells
 * of its tables, and the geometry helpers decide which floating objects of a paragraph count as
 * one figure. One set of block ids goes through the whole walk, so that a neighbouring paragraph
 * taken as a caption isn't taken a second time. The groups have to be visited in document order,
 * since a figure's number can carry over from one to the next.
 */
import {
  childrenOf,
  type DrawingNode,
  type InlineNode,
  type ParagraphBlock,
  paragraphText,
  type PictureNode,
  type WordBlock,
  type WordDocument,
  type WordSection,
} from '@/word/model'
import { detectCaptionText, type DocumentObject, neighbourCaption, plain, short } from './document-objects'

/*
 * What a reader takes for one figure may be several objects: shapes that were placed together, or a picture with
 * labels laid over it.
 */

type Visual = PictureNode | DrawingNode
interface Box {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

/**
 * The search ends at a picture or drawing and doesn't enter it; other nodes are searched through
 * their children, in document order.
 */
const visualsIn = (nodes: readonly InlineNode[]): Visual[] =>
  nodes.flatMap((node) =>
    node.type === 'inlinePicture' || node.type === 'inlineDrawing' ? [node] : visualsIn(childrenOf(node) ?? []),
  )

const isFloating = ({ wrap = 'inline' }: Visual) => wrap !== 'inline'
/**
 * Offsets can be compared only when they start from the same places. A missing reference counts as
 * an empty one, so two objects without references match.
 */
const referencesOf = ({ horizontalPosition, verticalPosition }: Visual) =>
  `${horizontalPosition?.relativeTo ?? ''} ${verticalPosition?.relativeTo ?? ''}`

/** Where an object floats; nothing when its place isn't told by numbers. */
function boxOf(node: Visual): Box | undefined {
  const [left, top] = [node.horizontalPosition?.offsetPx, node.verticalPosition?.offsetPx]
  if (!isFloating(node) || left === undefined || top === undefined) return undefined
  return { left, top, right: left + (node.widthPx ?? 0), bottom: top + (node.heightPx ?? 0) }
}
/**
 * Boxes that lie apart give an intersection with negative sides. Without the clamp, one of -10 by
 * -10 would count as 100.
 */
const areaOf = ({ left, top, right, bottom }: Box) => Math.max(0, right - left) * Math.max(0, bottom - top)
const overlap = (a: Box, b: Box) =>
  areaOf({
    left: Math.max(a.left, b.left),
    top: Math.max(a.top, b.top),
    right: Math.min(a.right, b.right),
    bottom: Math.min(a.bottom, b.bottom),
  })

/** A group stands for the drawings that float around it, measured from the same places. */
function withoutAbsorbed(visuals: readonly Visual[]): readonly Visual[] {
  const taken = new Set<Visual>()
  const drawings = visuals.filter((node) => node.type === 'inlineDrawing')
  for (const group of drawings) {
    if (group.container !== 'group' || taken.has(group) || !boxOf(group)) continue
    for (const other of drawings) {
      // Distance plays no part: the same references are enough. Other groups and pictures stay in
      // the list.
      const belongs = boxOf(other) && other.container !== 'group' && referencesOf(other) === referencesOf(group)
      if (belongs) taken.add(other)
    }
  }
  return visuals.filter((node) => !taken.has(node))
}

/** The one picture of a paragraph whose other objects are only labels on it. */
export function annotatedPicture({ children }: ParagraphBlock): PictureNode | undefined {
  // A child that is neither bookmark, picture nor drawing, such as text, makes the count below
  // fail, and the paragraph then has no annotated picture.
  const objects = children.filter(({ type }) => type !== 'bookmark')
  const pictures = objects.filter((node) => node.type === 'inlinePicture')
  const labels = objects.filter((node) => node.type === 'inlineDrawing')
  const [picture] = pictures
  const frame = picture && boxOf(picture)
  if (!frame || pictures.length !== 1 || !labels.length || objects.length !== labels.length + 1) return undefined
  const isLabel = (label: DrawingNode) => {
    const box = boxOf(label)
    const holdsText = label.elements.every(
      ({ kind, text = '' }) => kind !== 'image' && kind !== 'connector' && text.trim(),
    )
    // At least half of a label must lie on the picture. One of 40 by 20 px that reaches 25 px over
    // the side has 15 × 20 = 300 of its 800 on it, less than the 400 needed, so it isn't a label.
    return (
      box !== undefined &&
      holdsText &&
      referencesOf(label) === referencesOf(picture) &&
      areaOf(box) < areaOf(frame) &&
      overlap(box, frame) >= areaOf(box) / 2
    )
  }
  return labels.every(isLabel) ? picture : undefined
}

const isVisible = (node: Visual) =>
  node.type === 'inlinePicture' ||
  (node.elements.length > 0 && (node.widthPx ?? 0) >= 1 && (node.heightPx ?? 0) >= 1) ||
  node.advancedObject !== undefined

function figuresOf(blocks: readonly WordBlock[], taken: Set<string>): DocumentObject[] {
  return blocks.flatMap((block, index): DocumentObject[] => {
    if (block.type === 'table') {
      return block.rows.flatMap(({ cells }) => cells.flatMap((cell) => figuresOf(cell.blocks, taken)))
    }
    if (block.type !== 'paragraph') return []
    const annotated = annotatedPicture(block)
    const visuals = annotated ? [annotated] : withoutAbsorbed(visualsIn(block.children)).filter(isVisible)
    if (visuals.length === 0) return []
    // The paragraph's own text comes first; a neighbour is marked as taken only if that is no
    // caption. The visuals of one paragraph share what is found.
    const caption = detectCaptionText(block, 'figure') ?? neighbourCaption(blocks, index, 'figure', taken)
    const context = plain(paragraphText(block))
    return visuals.map((node) => ({
      id: node.id,
      blockId: block.id,
      ...(caption && { caption: short(caption) }),
      ...(context && context !== caption && { context: short(context, 120) }),
      ...(node.altText && { altText: short(plain(node.altText)) }),
      ...(node.type === 'inlineDrawing' && node.name && { name: short(plain(node.name)) }),
      detail: node.widthPx && node.heightPx ? `${Math.round(node.widthPx)} × ${Math.round(node.heightPx)} px` : '',
      ...(node.type === 'inlinePicture' && { picture: node }),
    }))
  })
}

/** The body's blocks by the pages that they begin on anew, each with the section in force. */
function pageGroups({ blocks, sections }: Pick<WordDocument, 'blocks' | 'sections'>) {
  const groups: { readonly section: WordSection | undefined; readonly blocks: WordBlock[] }[] = [
    { section: sections?.[0], blocks: [] },
  ]
  // A continuous break stays in the current group as a block, which keeps that group from counting
  // as a lone figure. A break that opens a group isn't among its blocks.
  for (const block of blocks) {
    const { section } = block.type === 'sectionBreak' ? block : {}
    if (!section || (section.type ?? section.sectionType) === 'continuous') groups.at(-1)!.blocks.push(block)
    else groups.push({ section, blocks: [] })
  }
  return groups
}

const headerLines = (section: WordSection | undefined) =>
  (section?.header?.text ?? '')
    .replace(/\{\{\w+\}\}/g, '')
    .split('\n')
    .map(plain)
    .filter(Boolean)
const NUMBERED = /^(?:figure|fig\.?|图|圖)\s*\d+/i

/** The figures of the body. Where a page holds nothing but one, the page's header may be its caption. */
export function documentPictures(document: Pick<WordDocument, 'blocks' | 'sections'>): DocumentObject[] {
  const taken = new Set<string>()
  /** A figure that goes on over several pages names its number only on the first. */
  let running: { readonly number: string; readonly title: string } | undefined
  return pageGroups(document).flatMap(({ section, blocks }) => {
    const figures = figuresOf(blocks, taken)
    const [only] = figures
    const isAlone =
      figures.length === 1 && blocks.every((block) => block.type === 'paragraph' && !plain(paragraphText(block)))
    if (!isAlone) {
      running = undefined
      return figures
    }
    const lines = headerLines(section)
    const [first = '', title = ''] = lines
    // Header lines "Figure 3" and "Harbour" start a run and give "Figure 3 — Harbour". If the next
    // page's header is just "Harbour", it equals the running title and gives the same caption. An
    // empty first line must not match, because a header with a number alone leaves the running
    // title empty.
    if (NUMBERED.test(first)) running = { number: first, title }
    else if (!first || first !== running?.title) {
      running = undefined
      return figures
    }
    const caption = only!.caption ?? (first === running.number ? lines : [running.number, ...lines]).join(' — ')
    return [{ ...only!, caption: short(caption) }]
  })
}
