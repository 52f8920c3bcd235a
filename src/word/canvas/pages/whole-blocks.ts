import {
  type ParagraphBlock,
  projectDocumentTableStyles,
  resolveParagraphFormats,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import {
  currentFontEpoch,
  type LayoutPiece,
  pairSpacingSuppression,
  paragraphInFlow,
  type RevisionsView,
  sourceOf,
  type TextFlow,
  withGrownBoxes,
  withSpacing,
} from '@/word/layout'
import type { CanvasPage } from './endnotes'

/**
 * Paragraphs that are drawn as one line are cut by their own rules, and stay as they are. Text stands at both sides of
 * something on pages only.
 */
const isPart = (piece: LayoutPiece): boolean =>
  piece.__layoutInlineParagraphRun === undefined &&
  (piece.type === 'table'
    ? piece.__layoutContinuation === true ||
      piece.__layoutPageTableFloatSide === 'middle' ||
      piece.rows.length < (sourceOf(piece) as typeof piece).rows.length
    : piece.__layoutStartOffset !== undefined ||
      piece.__layoutLineParts !== undefined ||
      piece.__layoutPlace !== undefined)

/** Layout has found a place on paper for it, or for its objects. */
const isPlacedOnPage = (piece: LayoutPiece): boolean =>
  piece.__layoutInlineParagraphRun === undefined &&
  (piece.__layoutPageExclusions !== undefined ||
    piece.__layoutPageTableFloatSide !== undefined ||
    piece.__layoutPageTableClearancePx !== undefined ||
    (piece.type === 'paragraph' && piece.children !== (sourceOf(piece) as ParagraphBlock).children))

/** How the text of a block runs in the window; nothing where its lines are those of the paper. */
function textFlowOf(page: CanvasPage, piece: LayoutPiece, widthPx: number): TextFlow | undefined {
  const { geometry, sectionBands, columnFrames: frames = [] } = page
  const index = page.blocks.indexOf(piece)
  const [columnPx = geometry.columnWidth] = (sectionBands ?? [{ frames, columns: geometry.columns }]).flatMap(
    ({ frames, columns }) =>
      frames.flatMap(({ start, end, column }) => (index >= start && index < end ? [columns[column]!.width] : [])),
  )
  return Math.abs(widthPx - columnPx) > 1 ? { widthPx, paperPx: geometry.contentWidth, columnPx } : undefined
}

/** A row that breaks at the end of the page leaves as many rows as the table has, so the next page tells. */
const goesOn = (piece: LayoutPiece, next: CanvasPage | undefined): boolean =>
  next?.blocks[0]?.id === piece.id && next.blocks[0].__layoutContinuation === true

interface Flow {
  readonly page: CanvasPage
  /** The last block goes on after the page. */
  readonly isCut: boolean
  readonly blocks: readonly LayoutPiece[]
  /** Pieces that give way to the document's own blocks. */
  readonly replaced: ReadonlyMap<LayoutPiece, WordBlock>
  /** What stands above it. */
  readonly above: LayoutPiece | undefined
  readonly shown: CanvasPage
}

/** Pages know of what they show only: the rest of a block may have changed since. */
function currentBlock({ blocks }: WordDocument, page: CanvasPage, piece: LayoutPiece): WordBlock {
  const isWanted = ({ id }: WordBlock) => id === piece.id
  return (
    blocks.slice(page.sourceStartIndex, page.sourceEndIndex + 1).find(isWanted) ??
    blocks.find(isWanted) ??
    sourceOf(piece)
  )
}

/** Nothing stands above what begins a page on paper. Here the text before it does, with its own space below. */
function belowOthers(
  blocks: readonly LayoutPiece[],
  above: LayoutPiece | undefined,
  { styles }: WordDocument,
): readonly LayoutPiece[] {
  const [first, ...others] = blocks
  if (!above || first?.type !== 'paragraph' || first.__layoutInlineParagraphRun !== undefined) return blocks
  const formatOf = (paragraph: ParagraphBlock) => resolveParagraphFormats(styles, paragraph).paragraphFormat
  const isAfterText = above.type === 'paragraph'
  const isDropped = isAfterText && pairSpacingSuppression(above, first, styles, formatOf).before
  const own = isDropped ? 0 : (formatOf(sourceOf(first) as ParagraphBlock).spaceBeforePt ?? 0)
  const spaceBeforePt = Math.max(0, own - (isAfterText ? (formatOf(above).spaceAfterPt ?? 0) : 0))
  return [withSpacing(first, { spaceBeforePt }), ...others]
}

interface Window {
  /** Of the text. Pixels of the page. */
  readonly widthPx: number
  readonly view: RevisionsView
}

/**
 * Pages for a view without them: each block stands whole where it begins, and objects where the window has room for them.
 * What is left without content goes. Pages that show the same as before are the same objects. Asked within a layout step.
 */
export function createWholeBlocks() {
  let known = new Map<string, Flow>()
  let facts: readonly unknown[] = []

  function flowOf(
    page: CanvasPage,
    isCut: boolean,
    document: WordDocument,
    { widthPx, view }: Window,
  ): Omit<Flow, 'above' | 'shown'> {
    const replaced = new Map<LayoutPiece, WordBlock>()
    const last = page.blocks.at(-1)
    const context = { styles: document.styles, view }
    const blocks = page.blocks
      .filter((piece) => !(piece.__layoutContinuation && isPart(piece)))
      .map((piece) => {
        const flow = textFlowOf(page, piece, widthPx)
        const isWhole = !isPart(piece) && !(isCut && piece === last) && !(flow && isPlacedOnPage(piece))
        const block = isWhole ? piece : currentBlock(document, page, piece)
        if (!isWhole) replaced.set(piece, block)
        // Pieces have the look of their table's style, the document's own blocks don't.
        if (block.type !== 'paragraph')
          return isWhole ? block : projectDocumentTableStyles({ ...document, blocks: [block] }).blocks[0]!
        const grown = isWhole ? block : (withGrownBoxes(block, context) as ParagraphBlock)
        return flow ? paragraphInFlow(grown, flow, context) : grown
      })
    return { page, isCut, blocks, replaced }
  }

  return function wholeBlocks(
    pages: readonly CanvasPage[],
    document: WordDocument,
    window: Window,
  ): readonly CanvasPage[] {
    const now = [window.widthPx, window.view, document.styles, currentFontEpoch()]
    if (now.some((fact, index) => fact !== facts[index])) known = new Map()
    facts = now
    const next = new Map<string, Flow>()
    const shown: CanvasPage[] = []
    for (const [at, page] of pages.entries()) {
      const last = page.blocks.at(-1)
      const isCut = last !== undefined && goesOn(last, pages[at + 1])
      const before = known.get(page.id)
      const index = shown.length
      const isSame =
        before?.page === page &&
        before.isCut === isCut &&
        [...before.replaced].every(([piece, block]) => currentBlock(document, page, piece) === block)
      const flow = isSame ? before : flowOf(page, isCut, document, window)
      const above = shown.at(-1)?.blocks.at(-1)
      const isBelowSame = isSame && before.above === above
      const blocks = isBelowSame ? before.shown.blocks : belowOthers(flow.blocks, above, document)
      const isEmpty = blocks.length === 0 && !page.footnotes?.length && !page.endnotes?.length
      if (isEmpty && (index > 0 || at < pages.length - 1)) continue
      const drawn = isBelowSame && before.shown.index === index ? before.shown : { ...page, index, blocks }
      next.set(page.id, { ...flow, above, shown: drawn })
      shown.push(drawn)
    }
    known = next
    return shown
  }
}
