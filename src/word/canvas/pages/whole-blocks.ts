import type { WordBlock } from '@/word/model'
import { type LayoutPiece, sourceOf } from '@/word/layout'
import type { CanvasPage } from './endnotes'

/** Paragraphs that are drawn as one line are cut by their own rules, and stay as they are. */
const isPart = (piece: LayoutPiece): boolean =>
  piece.__layoutInlineParagraphRun === undefined &&
  (piece.type === 'table'
    ? piece.__layoutContinuation === true || piece.rows.length < (sourceOf(piece) as typeof piece).rows.length
    : piece.__layoutStartOffset !== undefined)

/** A row that breaks at the end of the page leaves as many rows as the table has, so the next page tells. */
const goesOn = (piece: LayoutPiece, next: CanvasPage | undefined): boolean =>
  next?.blocks[0]?.id === piece.id && next.blocks[0].__layoutContinuation === true

interface Flow {
  readonly page: CanvasPage
  readonly blocks: readonly WordBlock[]
  readonly shown: CanvasPage
}

/**
 * Pages for a view without them: each block stands whole where it begins. What is left without content goes. Pages that
 * show the same as before are the same objects.
 */
export function createWholeBlocks() {
  let known = new Map<string, Flow>()

  return function wholeBlocks(pages: readonly CanvasPage[]): readonly CanvasPage[] {
    const next = new Map<string, Flow>()
    const shown: CanvasPage[] = []
    for (const [at, page] of pages.entries()) {
      const blocks = page.blocks.flatMap((piece): readonly LayoutPiece[] => {
        if (!isPart(piece) && !goesOn(piece, pages[at + 1])) return [piece]
        return piece.__layoutContinuation ? [] : [sourceOf(piece)]
      })
      const isEmpty = blocks.length === 0 && !page.footnotes?.length && !page.endnotes?.length
      if (isEmpty && (shown.length > 0 || at < pages.length - 1)) continue
      const before = known.get(page.id)
      const index = shown.length
      const isSame =
        before?.page === page &&
        before.shown.index === index &&
        before.blocks.length === blocks.length &&
        blocks.every((block, place) => block === before.blocks[place])
      const flow = isSame ? before : { page, blocks, shown: { ...page, index, blocks } }
      next.set(page.id, flow)
      shown.push(flow.shown)
    }
    known = next
    return shown
  }
}
