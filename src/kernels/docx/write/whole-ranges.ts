import {
  type BookmarkNode,
  type CommentAnchorNode,
  mapInlineNodes,
  type RangeRole,
  walkInlineNodes,
  type WordBlock,
} from '@/word/model'

type RangePiece = BookmarkNode | CommentAnchorNode

const roleOf = ({ rangeRole = 'single' }: RangePiece): RangeRole => rangeRole

const piecesByBlock = new WeakMap<WordBlock, readonly RangePiece[]>()

/** Kept for each block, so that a save looks only into those that have changed. */
function piecesIn(block: WordBlock): readonly RangePiece[] {
  let pieces = piecesByBlock.get(block)
  if (!pieces) {
    const found: RangePiece[] = []
    walkInlineNodes([block], (node) => {
      const isPart = node.type === 'bookmark' && roleOf(node) !== 'single'
      if (isPart || node.type === 'commentAnchor') found.push(node)
    })
    piecesByBlock.set(block, (pieces = found))
  }
  return pieces
}

function isWhole(pieces: readonly RangePiece[]): boolean {
  let isOpen = false
  for (const role of pieces.map(roleOf)) {
    const fits = role === 'single' ? pieces.length === 1 : isOpen === (role !== 'start')
    if (!fits) return false
    isOpen = role === 'start' || role === 'middle'
  }
  return !isOpen
}

/** The ranges that don't begin and end in turn, by what they belong to. */
function brokenRanges(blocks: readonly WordBlock[]): ReadonlyMap<string, readonly RangePiece[]> {
  const ranges = new Map<string, RangePiece[]>()
  for (const block of blocks) {
    for (const piece of piecesIn(block)) {
      const key = piece.type === 'bookmark' ? `bookmark ${piece.name}` : piece.commentId
      const known = ranges.get(key)
      if (known) known.push(piece)
      else ranges.set(key, [piece])
    }
  }
  return new Map([...ranges].filter(([, pieces]) => !isWhole(pieces)))
}

/**
 * Blocks in which each range of a bookmark or comment begins once and ends once, also after it was cut in two or lost one
 * of its ends. Ranges that the file itself left open stay as they are: their other end stands between blocks.
 */
export function withWholeRanges(blocks: readonly WordBlock[], original: readonly WordBlock[]): readonly WordBlock[] {
  const broken = brokenRanges(blocks)
  if (broken.size === 0) return blocks
  const before = brokenRanges(original)
  const roles = new Map<string, RangeRole>()
  for (const [key, pieces] of broken) {
    if (before.has(key)) continue
    for (const [index, piece] of pieces.entries()) {
      const role = index === 0 ? 'start' : index === pieces.length - 1 ? 'end' : 'middle'
      roles.set(piece.id, pieces.length === 1 ? 'single' : role)
    }
  }
  if (roles.size === 0) return blocks
  return blocks.map((block) => {
    if (!piecesIn(block).some(({ id }) => roles.has(id))) return block
    const [mended] = mapInlineNodes([block], (node) => {
      const rangeRole = roles.get(node.id)
      return rangeRole === undefined ? node : ({ ...node, rangeRole } as RangePiece)
    })
    return mended!
  })
}
