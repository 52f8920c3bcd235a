/*
 * Flattens a paragraph's tree of inline nodes into text, measurable pieces or page-break parts,
 * and cuts that tree at a text offset. The walks go down through childrenOf, but at a tracked
 * change they take the children that revisionChildrenForView gives for the view, so an offset
 * holds only in the view it was counted in. Outside the final view, cutting measures nodes with
 * inlineOffsetText. The tree is never changed: cut nodes are copies, and uncut ones are passed on
 * as they are.
 */
import {
  type BreakNode,
  childrenOf,
  formSignText,
  type InlineNode,
  inlineText,
  isFormSign,
  isHiddenHyperlinkField,
  isTcField,
  OBJECT_CHARACTER,
  type ParagraphBlock,
  resolveRunTextFormat,
  revisionChildrenForView,
  splitInlines,
  type TextFormat,
  type TextNode,
  type WordStyle,
} from '@/word/model'
import { layoutSettings } from '../settings'
import { isHiddenTextShown } from './line-metrics'
import { splitSymbolRuns } from './symbols'

/** A paragraph's text as all offsets count it, in a view of the tracked changes. */
export function inlineOffsetText(inlines: readonly InlineNode[], view: string): string {
  return inlines
    .map((node) => {
      if (node.type === 'revision') return inlineOffsetText(revisionChildrenForView(node, view), view)
      const children = childrenOf(node)
      return children ? inlineOffsetText(children, view) : inlineText([node])
    })
    .join('')
}

export interface LoneBreak {
  readonly id: string
  /** Of its run, where the file has it. */
  readonly format: TextFormat | undefined
}

/**
 * Line breaks with nothing to be seen on their line, by their places. Where nothing else stands there at all, the height
 * of their own letters counts.
 */
export function loneBreaks(
  { children, __docxSourceSoftBreakFormats: formats }: ParagraphBlock,
  view: string,
): ReadonlyMap<number, LoneBreak> {
  const found = new Map<number, LoneBreak>()
  // `isAtStart` holds while nothing visible has come since the last newline, `isBare` while
  // nothing with text has. For "ab", break, break, the break at 2 is passed over because of "ab",
  // and the one at 3 is found with its format. A space between the two breaks would keep the
  // second one found, now at 4, but without a format.
  let [place, isAtStart, isBare] = [0, true, true]
  const walk = (nodes: readonly InlineNode[]) => {
    for (const node of nodes) {
      const inner = node.type === 'revision' ? revisionChildrenForView(node, view) : childrenOf(node)
      if (inner) {
        walk(inner)
        continue
      }
      const text = inlineText([node])
      // A node without text must not touch the state, or an empty node between two breaks would
      // make the line count as not bare.
      if (text === '') continue
      if (isAtStart && text === '\n') found.set(place, { id: node.id, format: isBare ? formats?.[node.id] : undefined })
      const isUnseen = node.type === 'text' && node.format.hidden === true && !isHiddenTextShown()
      isBare = text.endsWith('\n')
      // Hidden text leaves the line unseen only while the layout doesn't show hidden text; blanks
      // never count as seen.
      isAtStart = isBare || (isAtStart && (isUnseen || text.trim() === ''))
      // Counts hidden text too, so that the places agree with the offsets of inlineOffsetText.
      place += text.length
    }
  }
  walk(children)
  return found
}

/** A piece of a paragraph that one font measures. */
export interface MeasurePiece {
  readonly text: string
  readonly format: TextFormat
  readonly inheritsParagraphTracking?: boolean
  /** What a symbol font shows, and the family that gives the line its height. */
  readonly symbolText?: string
  readonly symbolLineFamily?: string
  readonly noteReference?: boolean
  /** What stands there instead. */
  readonly label?: string
  /** A picture, drawing or shape: no letter, whose font would count for the line. */
  readonly isObject?: boolean
  /** The size of the small letters above it that say how it is read. */
  readonly guideSizePt?: number
}

export function flattenMeasurePieces(
  inlines: readonly InlineNode[],
  view: string,
  styles: readonly WordStyle[],
  base?: TextFormat,
): MeasurePiece[] {
  return inlines.flatMap((node): MeasurePiece[] => {
    if (node.type === 'revision') {
      return flattenMeasurePieces(revisionChildrenForView(node, view), view, styles, base)
    }
    const children = childrenOf(node)
    if (children) {
      const pieces = flattenMeasurePieces(children, view, styles, base)
      const guide = node.type === 'inlineGroup' ? node.phoneticGuide : undefined
      // Set after the recursion, so with nested guides the outer size wins.
      if (guide) return pieces.map((piece) => ({ ...piece, guideSizePt: guide.fontSizePt }))
      if (!isHiddenHyperlinkField(node)) return pieces
      // Marks the pieces as hidden instead of dropping them, which keeps their text in the count.
      return pieces.map((piece) => ({ ...piece, format: { ...piece.format, hidden: true } }))
    }
    const text = inlineText([node])
    if (node.type === 'text') return textPieces(node, styles, base)
    if (node.type === 'footnoteReference' || node.type === 'endnoteReference') {
      const { footnoteLabels, endnoteLabels } = layoutSettings()
      const known =
        node.type === 'footnoteReference' ? footnoteLabels?.get(node.footnoteId) : endnoteLabels?.get(node.endnoteId)
      // The superscript is taken out of the format, and `noteReference` tells the measurer what
      // the piece is. `text` stays what the offsets count, while `label` is what stands there;
      // without a known label that is the object character.
      const { superscript: _, ...format } = node.format ?? {}
      return [{ text, format, noteReference: true, label: known ?? OBJECT_CHARACTER }]
    }
    if (isFormSign(node)) return [{ text, format: {}, label: formSignText(node) }]
    if (node.type === 'inlinePicture') {
      return [{ text, format: { hidden: node.runHidden === true }, isObject: true }]
    }
    if (node.type === 'inlineDrawing' || node.type === 'inlineShape') return [{ text, format: {}, isObject: true }]
    return [{ text, format: {} }]
  })
}

function textPieces(node: TextNode, styles: readonly WordStyle[], base: TextFormat | undefined): MeasurePiece[] {
  const format = resolveRunTextFormat(styles, node.format, base)
  const symbols = splitSymbolRuns(node, format)
  if (!symbols) {
    return [{ text: node.text, format, inheritsParagraphTracking: true }]
  }
  // One text node gives several pieces when only some of its letters are symbols. `text` keeps the
  // source letters, and `symbolText` carries those that are shown.
  return symbols.map(({ source, symbol }) => ({
    text: source,
    format: symbol?.format ?? format,
    inheritsParagraphTracking: true,
    ...(symbol && {
      symbolText: symbol.text,
      symbolLineFamily: symbol.sourceFamily,
    }),
  }))
}

export interface PageBreakSplit {
  /** The content before the first break, and after each. */
  readonly parts: readonly (readonly InlineNode[])[]
  /**
   * One fewer than the parts: `breaks[i]` ends `parts[i]`, which holds the break node as its last
   * content.
   */
  readonly breaks: readonly BreakNode['breakType'][]
}

/**
 * Keyed by the paragraph object itself, so a paragraph changed in place would still get its old
 * split. An edit has to bring a new object.
 */
const pageBreakSplits = new WeakMap<ParagraphBlock, Map<string, PageBreakSplit | undefined>>()

/** A paragraph at its page and column breaks; nothing when it has none. */
export function splitAtPageBreaks(paragraph: ParagraphBlock, view: string): PageBreakSplit | undefined {
  const known = pageBreakSplits.get(paragraph) ?? new Map<string, PageBreakSplit | undefined>()
  pageBreakSplits.set(paragraph, known)
  // Asks `has` and not `get`, because "no breaks" is stored as undefined and would otherwise be
  // worked out again on each call.
  if (!known.has(view)) {
    const breaks: BreakNode['breakType'][] = []
    const parts = partsOf(paragraph.children, view, breaks)
    known.set(view, breaks.length > 0 ? { parts, breaks } : undefined)
  }
  return known.get(view)
}

/**
 * Adds to the shared `breaks` in document order while it goes down, and returns one more part than
 * the breaks found beneath these nodes.
 */
function partsOf(nodes: readonly InlineNode[], view: string, breaks: BreakNode['breakType'][]): InlineNode[][] {
  const parts: InlineNode[][] = [[]]
  for (const node of nodes) {
    const isBreak = node.type === 'break' && node.breakType !== 'line'
    const children = node.type === 'revision' ? revisionChildrenForView(node, view) : childrenOf(node)
    // A field of this kind is kept whole, so breaks inside it don't cut the paragraph.
    if (isBreak || !children || isTcField(node)) {
      parts.at(-1)!.push(node)
      if (isBreak) {
        breaks.push(node.breakType)
        parts.push([])
      }
      continue
    }
    const inner = partsOf(children, view, breaks)
    // Without a break inside, the node itself is passed on, not a copy.
    if (inner.length === 1) {
      parts.at(-1)!.push(node)
      continue
    }
    for (const [index, part] of inner.entries()) {
      if (index > 0) parts.push([])
      // In the original view such a revision gets the part under both names, so that neither list
      // of the copy still holds the whole content.
      const previous = node.type === 'revision' && node.previousChildren && view === 'original'
      const copy = { ...node, children: part, ...(previous && { previousChildren: part }) } as InlineNode
      // The wrapper is repeated around each part that has content: a link over "ab", break, "cd"
      // becomes two links with the same id. A link that ends with its break leaves no empty link
      // behind.
      if (part.length > 0) parts.at(-1)!.push(copy)
    }
  }
  return parts
}

/** Inline content before and after an offset of the view's text. */
export function splitInlinesAt(
  inlines: readonly InlineNode[],
  offset: number,
  view: string,
): [left: InlineNode[], right: InlineNode[]] {
  if (view === 'final') return splitInlines(inlines, offset)
  const left: InlineNode[] = []
  let rest = Math.max(0, offset)
  for (const [index, node] of inlines.entries()) {
    const length = inlineOffsetText([node], view).length
    // A node that ends right at the offset goes left, and so do empty nodes that stand there. An
    // offset past the end puts everything on the left.
    if (length <= rest) {
      left.push(node)
      rest -= length
      continue
    }
    if (rest === 0) return [left, inlines.slice(index)]
    const [before, after] = splitNodeAt(node, rest, view)
    return [
      [...left, ...before],
      [...after, ...inlines.slice(index + 1)],
    ]
  }
  return [left, []]
}

/**
 * Called only with an offset inside the node, so both halves of a text have letters. The halves
 * get ids of their own, unlike the copies made at page breaks.
 */
function splitNodeAt(node: InlineNode, offset: number, view: string): [left: InlineNode[], right: InlineNode[]] {
  const half = (side: 'left' | 'right', change: object) =>
    ({ ...node, ...change, id: `${node.id}-${side}` }) as InlineNode
  if (node.type === 'text') {
    return [[half('left', { text: node.text.slice(0, offset) })], [half('right', { text: node.text.slice(offset) })]]
  }
  const children = childrenOf(node)
  // A field, or a revision whose shown list isn't its `children`, can't be cut by replacing
  // `children`. It goes to the right whole, so the cut then falls before the offset asked for.
  const isHeld =
    node.type === 'field' || (node.type === 'revision' && revisionChildrenForView(node, view) !== node.children)
  if (!children || isHeld) return [[], [node]]
  const [before, after] = splitInlinesAt(children, offset, view)
  // The left half can be empty when the first child is held whole; then no empty wrapper is made.
  return [
    before.length > 0 ? [half('left', { children: before })] : [],
    after.length > 0 ? [half('right', { children: after })] : [],
  ]
}
