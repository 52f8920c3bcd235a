import { changeAfter, changesBetween, type TextChange } from '@/text/differences'
import { type InlineNode, stableModelJson, type WordBlock, type WordDocument } from '@/word/model'
import { contentOf } from './changed-blocks'

/*
 * A step back or forward restores whole blocks. Where others have written in the same ones since, it is made upon what
 * they have now, so that it changes only what it had changed before.
 */

type Paragraph = Extract<WordBlock, { readonly type: 'paragraph' }>
type Table = Extract<WordBlock, { readonly type: 'table' }>
type Cell = Table['rows'][number]['cells'][number]
type NewId = (of: string) => string

const isSame = (a: object, b: object) => a === b || contentOf(a) === contentOf(b)

/** What became of something that a step had brought from `opposite` to `target`; nothing when others changed it, too. */
function stepped<Part extends object>(target: Part, opposite: Part, current: Part): Part | undefined {
  if (isSame(target, opposite)) return current
  return isSame(current, opposite) ? target : undefined
}

/** One letter, or a whole node that isn't plain text. */
interface Piece {
  readonly letter?: string
  readonly node: InlineNode
}

const piecesOf = (nodes: readonly InlineNode[]): readonly Piece[] =>
  nodes.flatMap((node): readonly Piece[] =>
    node.type === 'text' && !node.__wordSymbolSource ? [...node.text].map((letter) => ({ letter, node })) : [{ node }],
  )

/** Each kind of piece gets a sign of its own, so that paragraphs can be compared as texts. */
class Signs {
  private readonly known = new Map<string, string>()
  private readonly pieces = new Map<string, Piece>()
  private readonly looks = new WeakMap<InlineNode, string>()

  /** Nothing when there are too many kinds. */
  write(pieces: readonly Piece[]): string | undefined {
    const text = pieces.map((piece) => this.signOf(piece)).join('')
    return this.known.size < LAST_SIGN - FIRST_SIGN ? text : undefined
  }
  read(text: string): readonly Piece[] {
    return [...text].map((sign) => this.pieces.get(sign)!)
  }

  private signOf(piece: Piece): string {
    const { letter = '', node } = piece
    let look = this.looks.get(node)
    if (look === undefined) {
      look = stableModelJson(node.type === 'text' && letter ? { format: node.format } : node)
      this.looks.set(node, look)
    }
    let sign = this.known.get(letter + look)
    if (!sign) this.known.set(letter + look, (sign = String.fromCharCode(FIRST_SIGN + this.known.size)))
    this.pieces.set(sign, piece)
    return sign
  }
}
/** Signs that no text has. */
const [FIRST_SIGN, LAST_SIGN] = [0xe000, 0xf8ff]

/** Others may write within or beside what a step changes, but not replace it. */
const collide = (mine: TextChange, theirs: TextChange) =>
  theirs.end > theirs.start &&
  (mine.end > mine.start
    ? mine.start < theirs.end && theirs.start < mine.end
    : theirs.start < mine.start && mine.start < theirs.end)

/** Letters that stood in one node stand in one again. */
function joined(pieces: readonly Piece[], newId: NewId): readonly InlineNode[] {
  const nodes: InlineNode[] = []
  let last: InlineNode | undefined
  for (const { letter, node } of pieces) {
    const end = nodes.at(-1)
    const isPlain = letter !== undefined && node.type === 'text'
    if (isPlain && end?.type === 'text' && last?.id === node.id && isSame(end.format, node.format)) {
      nodes[nodes.length - 1] = { ...end, text: end.text + letter }
    } else {
      const id = nodes.some((one) => one.id === node.id) ? newId(node.id) : node.id
      nodes.push(isPlain ? { ...node, id, text: letter } : node)
    }
    last = isPlain ? node : undefined
  }
  return nodes
}

function paragraphAfterStep(
  target: Paragraph,
  opposite: Paragraph,
  current: Paragraph,
  newId: NewId,
): Paragraph | undefined {
  const frame = (paragraph: Paragraph): Paragraph => ({ ...paragraph, children: [] })
  const outer = stepped(frame(target), frame(opposite), frame(current))
  if (!outer) return undefined
  const signs = new Signs()
  const [to, from, now] = [target, opposite, current].map(({ children }) => signs.write(piecesOf(children)))
  if (to === undefined || from === undefined || now === undefined) return undefined
  const mine = changesBetween(from, to)
  const theirs = changesBetween(from, now)
  if (mine.some((one) => theirs.some((other) => collide(one, other)))) return undefined
  const pieces = [...piecesOf(current.children)]
  for (const change of mine.toReversed()) {
    const { start, end, text } = changeAfter(change, theirs)
    pieces.splice(start, end - start, ...signs.read(text))
  }
  return { ...outer, children: pieces.length > 0 ? joined(pieces, newId) : target.children }
}

const idsOf = ({ rows }: Table) => rows.map(({ id, cells }) => [id, ...cells.map((cell) => cell.id)].join()).join(';')

function cellAfterStep(target: Cell, opposite: Cell, current: Cell, newId: NewId): Cell | undefined {
  const whole = stepped(target, opposite, current)
  if (whole) return whole
  const ids = ({ blocks }: Cell) => blocks.map(({ id }) => id).join()
  const frame = (cell: Cell): Cell => ({ ...cell, blocks: [] })
  const outer = stepped(frame(target), frame(opposite), frame(current))
  if (!outer || ids(target) !== ids(current) || ids(opposite) !== ids(current)) return undefined
  const blocks = current.blocks.map((block, b) => blockAfterStep(target.blocks[b]!, opposite.blocks[b]!, block, newId))
  return blocks.every((block) => block !== undefined) ? { ...outer, blocks } : undefined
}

/** The table as it is, but for what a step changed. Nothing when others changed the same, or its rows. */
function tableAfterStep(target: Table, opposite: Table, current: Table, newId: NewId): Table | undefined {
  const ids = idsOf(current)
  if (idsOf(target) !== ids || idsOf(opposite) !== ids) return undefined
  const frame = ({ rows, ...own }: Table) => ({ own, rows: rows.map((row) => ({ ...row, cells: [] })) })
  const outer = stepped(frame(target), frame(opposite), frame(current))
  if (!outer) return undefined
  const rows = current.rows.map((row, r) => {
    const cells = row.cells.map((cell, c) =>
      cellAfterStep(target.rows[r]!.cells[c]!, opposite.rows[r]!.cells[c]!, cell, newId),
    )
    return cells.every((cell) => cell !== undefined) ? { ...outer.rows[r]!, cells } : undefined
  })
  return rows.every((row) => row !== undefined) ? ({ ...outer.own, rows } as Table) : undefined
}

function blockAfterStep(
  target: WordBlock,
  opposite: WordBlock,
  current: WordBlock,
  newId: NewId,
): WordBlock | undefined {
  const whole = stepped(target, opposite, current)
  if (whole) return whole
  if (target.type === 'paragraph' && opposite.type === 'paragraph' && current.type === 'paragraph') {
    return paragraphAfterStep(target, opposite, current, newId)
  }
  if (target.type !== 'table' || opposite.type !== 'table' || current.type !== 'table') return undefined
  return tableAfterStep(target, opposite, current, newId)
}

/** Comments as they are now where only their place has moved: that follows from the text. */
function withPlaces(document: WordDocument, current: WordDocument): WordDocument {
  const now = new Map(current.comments.map((comment) => [comment.id, comment]))
  const comments = document.comments.map((comment) => {
    const present = now.get(comment.id)
    if (!present || present === comment) return comment
    return isSame({ ...present, range: undefined }, { ...comment, range: undefined }) ? present : comment
  })
  return comments.some((comment, index) => comment !== document.comments[index]) ? { ...document, comments } : document
}

/**
 * The states between which a step goes, with what others have written since in the same paragraphs and tables: the step
 * leaves that alone.
 */
export function withOthersWork(
  target: WordDocument,
  opposite: WordDocument,
  current: WordDocument,
  newId: NewId,
): readonly [target: WordDocument, opposite: WordDocument] {
  const byId = ({ blocks }: WordDocument) => new Map(blocks.map((block) => [block.id, block]))
  const [old, now] = [byId(opposite), byId(current)]
  const [targets, opposites] = [new Map<string, WordBlock>(), new Map<string, WordBlock>()]
  for (const block of target.blocks) {
    const [from, present] = [old.get(block.id), now.get(block.id)]
    if (!from || !present || from === block || from === present) continue
    if (isSame(from, block) || isSame(from, present)) continue
    const next = blockAfterStep(block, from, present, newId)
    if (!next) continue
    targets.set(block.id, next)
    opposites.set(block.id, present)
  }
  if (targets.size === 0) return [target, opposite]
  const exchange = (document: WordDocument, by: ReadonlyMap<string, WordBlock>) =>
    withPlaces({ ...document, blocks: document.blocks.map((block) => by.get(block.id) ?? block) }, current)
  return [exchange(target, targets), exchange(opposite, opposites)]
}
