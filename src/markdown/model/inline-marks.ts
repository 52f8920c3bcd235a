import { type MarkSigns, readText, writeMarked } from './marked-text'
import type { SourceRange } from './source-range'

const signs = {
  strikethrough: { sign: '~~', element: 'del' },
  italic: { sign: '*', element: 'em' },
  bold: { sign: '**', element: 'strong' },
} as const satisfies Record<string, MarkSigns>

export type WordMark = keyof typeof signs

const names = Object.keys(signs) as WordMark[]

/** Words with the marks around them. Code, formulas, links and tags are one piece. */
interface Piece extends SourceRange {
  readonly text: string
  readonly marks: readonly WordMark[]
}

const without = (marks: readonly WordMark[], mark: WordMark) => marks.filter((one) => one !== mark)

const whole = [
  /\\[^]/,
  /(`+)(?!`)[^]*?[^`]\1(?!`)/,
  /\$[^\s\d$][^$]*\$/,
  /<[a-z/][^>]*>/,
  /!?\[(?:\\[^]|[^\\[\]])*\]\((?:\\[^]|[^\\()]|\([^()]*\))*\)/,
]
const token = new RegExp([...whole, /\*+|~~+|[^\\`$<![*~]+|[^]/].map(({ source }) => source).join('|'), 'gi')
const isWhole = (text: string) => /^(?:[\\`$<]|!?\[)./.test(text)

/** The marks that begin or end with a sign; nothing when it is no sign of ours. */
function turnedBy(text: string): readonly WordMark[] | undefined {
  const turned = names.filter((name) => {
    const { sign, element } = signs[name]
    return text === sign || text === `<${element}>` || text === `</${element}>`
  })
  return text === '***' ? ['italic', 'bold'] : turned.length > 0 ? turned : undefined
}

/** The words between the signs; nothing when these are other ones, or have no partners. */
function readPieces(source: string): readonly Piece[] | undefined {
  const pieces: Piece[] = []
  let open: readonly WordMark[] = []
  for (const { index: start, 0: text } of source.matchAll(token)) {
    const end = start + text.length
    const turned = turnedBy(text)
    const isSign = /^(?:\*+|~~+)$/.test(text) && /\S/.test(source.charAt(start - 1) + source.charAt(end))
    if (isSign && !turned) return undefined
    if (turned && (isSign || text.startsWith('<'))) {
      open = names.filter((name) => open.includes(name) !== turned.includes(name))
    } else pieces.push({ start, end, text, marks: open })
  }
  return open.length > 0 ? undefined : pieces
}

/** The mark that reaches farthest stands around the others, so that none of them cross. */
function writePieces(pieces: readonly Piece[]): string {
  let text = ''
  for (let index = 0; index < pieces.length;) {
    const { text: own, marks } = pieces[index]!
    const endOf = (mark: WordMark) => {
      const end = pieces.findIndex((piece, at) => at > index && !piece.marks.includes(mark))
      return end < 0 ? pieces.length : end
    }
    const [mark] = marks.toSorted((a, b) => endOf(b) - endOf(a))
    if (!mark) {
      text += own
      index++
      continue
    }
    const end = endOf(mark)
    const inner = pieces.slice(index, end).map((piece) => ({ ...piece, marks: without(piece.marks, mark) }))
    text += writeMarked(writePieces(inner), signs[mark], text, pieces[end]?.text.charAt(0) ?? '')
    index = end
  }
  return text
}

/**
 * Words of a paragraph with a mark on a part of them, or without it when all of that part has it, whatever other marks
 * begin or end there. `part` is where that part is then, and `isAdded` whether it has the mark. Nothing where people would
 * read signs among the words.
 */
export function turnMark(
  words: string,
  range: SourceRange,
  mark: WordMark,
): { readonly text: string; readonly part: SourceRange; readonly isAdded: boolean } | undefined {
  const read = readPieces(words)
  const isCut = ({ start, end, text }: Piece) =>
    isWhole(text) && [range.start, range.end].some((at) => at > start && at < end)
  if (!read || read.some(isCut)) return undefined
  const pieces = read.flatMap((piece) => {
    const cuts = [piece.start, range.start, range.end, piece.end].filter((at) => at >= piece.start && at <= piece.end)
    return cuts.slice(1).flatMap((end, at) => {
      const start = cuts[at]!
      return end > start ? [{ ...piece, start, end, text: words.slice(start, end) }] : []
    })
  })
  const isWithin = ({ start, end }: SourceRange) => start >= range.start && end <= range.end
  const chosen = pieces.filter((piece) => isWithin(piece) && piece.text.trim())
  if (chosen.length === 0) return undefined
  const added = chosen.every(({ marks }) => marks.includes(mark)) ? [] : [mark]
  const text = writePieces(
    pieces.map((piece) => (isWithin(piece) ? { ...piece, marks: [...without(piece.marks, mark), ...added] } : piece)),
  )
  if (readText(text) !== readText(words)) return undefined
  const lettersBefore = (count: number) => pieces.slice(0, count).reduce((sum, piece) => sum + piece.text.length, 0)
  const written = readPieces(text) ?? []
  /** Between which signs a letter stands now. */
  const placeOf = (letter: number) => {
    let passed = 0
    const piece = written.find(({ text: own }) => (passed += own.length) > letter)
    return piece ? piece.end - (passed - letter) : text.length
  }
  const start = placeOf(lettersBefore(pieces.indexOf(chosen[0]!)))
  const end = placeOf(lettersBefore(pieces.indexOf(chosen.at(-1)!) + 1) - 1) + 1
  return { text, part: { start, end }, isAdded: added.length > 0 }
}
