import type { LayoutPage } from '@/word/layout'
import { inlineLength, type ParagraphBlock, type WordPosition } from '@/word/model'

type Piece = LayoutPage['blocks'][number]
type ParagraphPiece = Extract<Piece, ParagraphBlock>

/** The paragraphs that stand there, or their pieces, in tables too; header rows count where they stand first. */
const piecesOf = (blocks: readonly Piece[]): readonly ParagraphPiece[] =>
  blocks.flatMap((block) => {
    if (block.type === 'paragraph') return [block]
    if (block.type !== 'table') return []
    const rows = block.rows.slice(block.__layoutRepeatedRows ?? 0)
    return rows.flatMap(({ cells }) => cells.flatMap((cell) => piecesOf(cell.blocks)))
  })

/** Offsets of the paragraph at which a caret stands in the piece; the end of one that goes on belongs to the next page. */
function reachOf(piece: ParagraphPiece, whole: number): readonly [first: number, last: number] {
  const { __layoutStartOffset: start = 0, __layoutEndOffset: end = whole } = piece
  return [start, end < whole ? Math.max(start, end - 1) : whole]
}

/**
 * Where Page Up (-1) and Page Down (1) lead from a place in the text: to the first paragraph of the page before or after,
 * as far into it as here.
 */
export function placeOnNextPage(
  pages: readonly Pick<LayoutPage, 'blocks'>[],
  { blockId, offset }: WordPosition,
  step: 1 | -1,
  find: (id: string) => ParagraphBlock | undefined,
): WordPosition | undefined {
  const paragraph = find(blockId)
  if (!paragraph) return undefined
  const whole = inlineLength(paragraph.children)
  const here = pages.findIndex(({ blocks }) =>
    piecesOf(blocks).some((piece) => piece.id === blockId && offset <= reachOf(piece, whole)[1]),
  )
  const page = pages[Math.max(0, Math.min(here + step, pages.length - 1))]
  const piece =
    here >= 0 && page && (page.blocks.find((block) => block.type === 'paragraph') ?? piecesOf(page.blocks)[0])
  const target = piece && find(piece.id)
  if (!target) return undefined
  const [first, last] = reachOf(piece, inlineLength(target.children))
  return { blockId: target.id, offset: Math.min(Math.max(first, offset), last) }
}
