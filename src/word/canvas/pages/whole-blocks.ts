import type { WordBlock, WordDocument } from '@/word/model'
import { type LayoutPiece, sourceOf } from '@/word/layout'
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
    : piece.__layoutStartOffset !== undefined || piece.__layoutLineParts !== undefined)

/** A row that breaks at the end of the page leaves as many rows as the table has, so the next page tells. */
const goesOn = (piece: LayoutPiece, next: CanvasPage | undefined): boolean =>
  next?.blocks[0]?.id === piece.id && next.blocks[0].__layoutContinuation === true

interface Flow {
  readonly page: CanvasPage
  /** The last block goes on after the page. */
  readonly isCut: boolean
  readonly blocks: readonly LayoutPiece[]
  /** Which of them are cut, and stand there as beginnings. */
  readonly begun: readonly number[]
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

/**
 * Pages for a view without them: each block stands whole where it begins. What is left without content goes. Pages that
 * show the same as before are the same objects.
 */
export function createWholeBlocks() {
  let known = new Map<string, Flow>()

  function flowOf(page: CanvasPage, isCut: boolean, document: WordDocument): Omit<Flow, 'shown'> {
    const begun: number[] = []
    const last = page.blocks.at(-1)
    const blocks = page.blocks.filter((piece) => !(piece.__layoutContinuation && isPart(piece)))
    const whole = blocks.map((piece, at) => {
      if (!isPart(piece) && !(isCut && piece === last)) return piece
      begun.push(at)
      return currentBlock(document, page, piece)
    })
    return { page, isCut, blocks: whole, begun }
  }

  return function wholeBlocks(pages: readonly CanvasPage[], document: WordDocument): readonly CanvasPage[] {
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
        before.begun.every((place) => currentBlock(document, page, before.blocks[place]!) === before.blocks[place])
      const flow = isSame ? before : flowOf(page, isCut, document)
      const { blocks } = flow
      const isEmpty = blocks.length === 0 && !page.footnotes?.length && !page.endnotes?.length
      if (isEmpty && (index > 0 || at < pages.length - 1)) continue
      const drawn = isSame && before.shown.index === index ? before.shown : { ...page, index, blocks }
      next.set(page.id, { ...flow, shown: drawn })
      shown.push(drawn)
    }
    known = next
    return shown
  }
}
