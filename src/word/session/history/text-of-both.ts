import { lettersBeside } from '@/text/differences'
import {
  type InlineNode,
  joinPlainRuns,
  type PlainRun,
  stableModelJson,
  stableStringify,
  type WordBlock,
} from '@/word/model'

/*
 * Texts as lists of letters, so that what several people have made of one can go together.
 */

export type NewId = (of: string) => string

/** One letter, or a whole node that isn't plain text. */
export interface Piece {
  readonly letter?: string
  readonly node: InlineNode
}

export const piecesOf = (nodes: readonly InlineNode[]): readonly Piece[] =>
  nodes.flatMap((node): readonly Piece[] =>
    node.type === 'text' && !node.__wordSymbolSource ? [...node.text].map((letter) => ({ letter, node })) : [{ node }],
  )

/** Tells apart what reads or looks different. */
export function pieceKeys(): (piece: Piece) => string {
  const looks = new WeakMap<InlineNode, string>()
  return ({ letter = '', node }) => {
    let look = looks.get(node)
    if (look === undefined) {
      look = stableModelJson(node.type === 'text' && letter ? { format: node.format } : node)
      looks.set(node, look)
    }
    return letter + look
  }
}

/** Letters that stood in one node stand in one again. `used` are the ids that others have already. */
export function joinedPieces(
  pieces: readonly Piece[],
  newId: NewId,
  used: Set<string> = new Set(),
): readonly InlineNode[] {
  const nodes: InlineNode[] = []
  let last: InlineNode | undefined
  for (const { letter, node } of pieces) {
    const end = nodes.at(-1)
    const isPlain = letter !== undefined && node.type === 'text'
    if (
      isPlain &&
      end?.type === 'text' &&
      last?.id === node.id &&
      stableStringify(end.format) === stableStringify(node.format)
    ) {
      nodes[nodes.length - 1] = { ...end, text: end.text + letter }
    } else {
      const id = used.has(node.id) ? newId(node.id) : node.id
      used.add(id)
      nodes.push(isPlain ? { ...node, id, text: letter } : node)
    }
    last = isPlain ? node : undefined
  }
  return nodes
}

/** Where a paragraph ends, with all that is said of it; or another block as a whole. */
interface BlockEnd {
  readonly end: WordBlock
}

const piecesOfBlocks = (blocks: readonly WordBlock[]): readonly (Piece | BlockEnd)[] =>
  blocks.flatMap((block): readonly (Piece | BlockEnd)[] =>
    block.type === 'paragraph' ? [...piecesOf(block.children), { end: { ...block, children: [] } }] : [{ end: block }],
  )

/** What two people have made of the blocks of one text, such as that of a text box. Nothing that either wrote is lost. */
export function blocksOfBoth(
  from: readonly WordBlock[],
  mine: readonly WordBlock[],
  theirs: readonly WordBlock[],
  newId: NewId,
): readonly WordBlock[] {
  const [old, to, now] = [from, mine, theirs].map(piecesOfBlocks)
  const keyOf = pieceKeys()
  const pieces = lettersBeside(old!, to!, now!, (one) => ('end' in one ? stableModelJson(one.end) : keyOf(one)), {
    keepsBoth: true,
  })
  if (!pieces) return mine
  const used = new Set<string>()
  const blocks: WordBlock[] = []
  let line: Piece[] = []
  const close = (end: WordBlock) => {
    const id = used.has(end.id) ? newId(end.id) : end.id
    used.add(id)
    if (end.type !== 'paragraph') return blocks.push({ ...end, id })
    const children = joinedPieces(line, newId, used)
    line = []
    return blocks.push({ ...end, id, children })
  }
  for (const piece of pieces) {
    if ('end' in piece) close(piece.end)
    else line.push(piece)
  }
  const last = [...theirs, ...mine].findLast(({ type }) => type === 'paragraph')
  if (last && (line.length > 0 || blocks.length === 0)) close(last)
  return blocks
}

interface Line {
  readonly runs: readonly PlainRun[]
  readonly format?: object
  readonly alignment?: string
  readonly tabStops?: readonly object[]
  readonly numbering?: object
}

/** Records leave out what editors write as an empty format. */
const lookOf = (value: object) =>
  stableStringify(value, (_, __, inner) =>
    typeof inner === 'object' && inner !== null && Object.keys(inner).length === 0 ? undefined : inner,
  )

/** What is said of a line, but not its number. Those of headers may name some of their format beside it. */
const frameOf = ({ alignment, tabStops, ...line }: Line) => ({
  ...line,
  numbering: undefined,
  runs: [],
  format: { alignment, tabStops, ...line.format },
})

const isLetters = (run: PlainRun): run is PlainRun & { readonly text: string } =>
  'text' in run && run.text !== '' && !('field' in run && run.field) && !('type' in run && run.type !== 'text')

/** The same for the lines of notes, headers and footers. With `isStrict`, nothing when both have changed the same letters. */
export function linesOfBoth<Of extends Line>(
  from: readonly Of[],
  mine: readonly Of[],
  theirs: readonly Of[],
  { isStrict = false }: { readonly isStrict?: boolean } = {},
): readonly Of[] | undefined {
  type Run = Of['runs'][number]
  type Sign = { readonly letter?: string; readonly run: Run } | { readonly end: Of }
  const signsOf = (lines: readonly Of[]): readonly Sign[] =>
    lines.flatMap((line): readonly Sign[] => [
      ...line.runs.flatMap((run): readonly Sign[] =>
        isLetters(run) ? [...run.text].map((letter) => ({ letter, run })) : [{ run }],
      ),
      { end: line },
    ])
  const looks = new Map<Run, string>()
  const keyOf = (sign: Sign): string => {
    if ('end' in sign) return lookOf(frameOf(sign.end))
    const { letter, run } = sign
    const look = looks.get(run) ?? lookOf(letter === undefined ? run : { ...run, text: '' })
    looks.set(run, look)
    return `${letter ?? ''}${look}`
  }
  const [old, to, now] = [from, mine, theirs].map(signsOf)
  const signs = lettersBeside(old!, to!, now!, keyOf, { keepsBoth: !isStrict })
  if (!signs) return isStrict ? undefined : mine
  const lines: Of[] = []
  let runs: Run[] = []
  const close = (end: Of) => {
    lines.push({ ...end, runs: joinPlainRuns(runs) })
    runs = []
  }
  for (const sign of signs) {
    if ('end' in sign) close(sign.end)
    else runs.push(sign.letter === undefined ? sign.run : { ...sign.run, text: sign.letter })
  }
  const last = theirs.at(-1) ?? mine.at(-1)
  if (last && (runs.length > 0 || lines.length === 0)) close(last)
  return lines
}
