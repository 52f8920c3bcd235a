import { isEqual } from '@/schema'
import { type PptxParagraph, type PptxRun, type PptxRunStyle, paragraphText } from '@/presentation/model'

/** A place in a text: UTF-16 positions in the joined runs of a paragraph. */
export interface TextPosition {
  readonly paragraph: number
  readonly offset: number
}

/** Line feeds separate paragraphs, a vertical tab breaks a line inside one. */
export const normalizedText = (text: string): string => text.replaceAll(/\r\n?/g, '\n')

const isSameStyle = (one: PptxRun, other: PptxRun) => isEqual({ ...one, text: '' }, { ...other, text: '' })

/** Breaks, tabs, fields and equations stand alone. */
const isSingle = ({ text, math, fieldType }: PptxRun) =>
  text === '\n' || text === '\t' || math !== undefined || fieldType !== undefined

/**
 * Several lists of runs as one, without empty runs. Equal neighbours become one where two lists meet, and only there:
 * runs that a file keeps apart stay as they are.
 */
export function joinedRuns(...lists: readonly (readonly PptxRun[])[]): PptxRun[] {
  const joined: PptxRun[] = []
  for (const runs of lists) {
    let isSeam = true
    for (const run of runs) {
      if (run.text === '' && !run.math && !run.fieldType) continue
      const last = joined.at(-1)
      if (isSeam && last && !isSingle(last) && !isSingle(run) && isSameStyle(last, run)) {
        joined[joined.length - 1] = { ...last, text: last.text + run.text }
      } else joined.push(run)
      isSeam = false
    }
  }
  return joined
}

/** The runs between two offsets. Fields and equations are taken whole when any of their letters is. */
export function sliceRuns(runs: readonly PptxRun[], start: number, end = Infinity): PptxRun[] {
  const sliced: PptxRun[] = []
  let at = 0
  for (const run of runs) {
    const next = at + run.text.length
    if (next > start && at < end) {
      const isWhole = (at >= start && next <= end) || run.math !== undefined || run.fieldType !== undefined
      sliced.push(isWhole ? run : { ...run, text: run.text.slice(Math.max(0, start - at), end - at) })
    }
    at = next
  }
  return sliced
}

/** The runs without what lies between two offsets. */
function cutRuns(runs: readonly PptxRun[], start: number, end: number): PptxRun[] {
  const [before, after]: [PptxRun[], PptxRun[]] = [[], []]
  let at = 0
  for (const run of runs) {
    const next = at + run.text.length
    if (next <= start) before.push(run)
    else if (at >= end) after.push(run)
    else if (!run.math && !run.fieldType) {
      before.push({ ...run, text: run.text.slice(0, Math.max(0, start - at)) })
      after.push({ ...run, text: run.text.slice(Math.max(0, end - at)) })
    }
    at = next
  }
  return joinedRuns(before, after)
}

/** The style that new text takes: that of the letter before it. */
export function styleAt(paragraph: PptxParagraph, offset: number, fallback: PptxRunStyle = {}): PptxRunStyle {
  let at = 0
  let found: PptxRun | undefined
  for (const run of paragraph.runs) {
    if (found && at >= offset) break
    found = run
    at += run.text.length
  }
  if (!found) return paragraph.endRunStyle ?? fallback
  const { text: _, math: __, fieldType: ___, fieldId: ____, ...style } = found
  return style
}

/** Runs of plain text; tabs and breaks are runs of their own. */
export const runsOf = (text: string, style: PptxRunStyle): PptxRun[] =>
  text
    .split(/([\t\v])/)
    .filter(Boolean)
    .map((piece) => ({ text: piece === '\v' ? '\n' : piece, ...style }))

export function deleteRange(
  paragraphs: readonly PptxParagraph[],
  from: TextPosition,
  to: TextPosition,
): readonly PptxParagraph[] {
  const [first, last] = [paragraphs[from.paragraph]!, paragraphs[to.paragraph]!]
  const runs =
    first === last
      ? cutRuns(first.runs, from.offset, to.offset)
      : joinedRuns(cutRuns(first.runs, from.offset, Infinity), cutRuns(last.runs, 0, to.offset))
  const merged = { ...first, runs, ...emptyStyle(first, runs) }
  return paragraphs.toSpliced(from.paragraph, to.paragraph - from.paragraph + 1, merged)
}

/** A paragraph that lost its text remembers how the text looked. */
const emptyStyle = (before: PptxParagraph, runs: readonly PptxRun[]): Partial<PptxParagraph> =>
  runs.length === 0 && before.runs.length > 0 ? { endRunStyle: styleAt(before, 1) } : {}

export function insertText(
  paragraphs: readonly PptxParagraph[],
  { paragraph: index, offset }: TextPosition,
  text: string,
  fallback?: PptxRunStyle,
): readonly PptxParagraph[] {
  const paragraph = paragraphs[index]!
  const style = styleAt(paragraph, offset, fallback)
  const [before, after] = [sliceRuns(paragraph.runs, 0, offset), sliceRuns(paragraph.runs, offset)]
  const lines = normalizedText(text).split('\n')
  const { anchors: _, ...format } = paragraph
  const next = lines.map((line, at): PptxParagraph => {
    const runs = joinedRuns(at === 0 ? before : [], runsOf(line, style), at === lines.length - 1 ? after : [])
    const base = at === 0 ? paragraph : format
    return { ...base, runs, ...(runs.length === 0 && { endRunStyle: style }) }
  })
  return paragraphs.toSpliced(index, 1, ...next)
}

/** The place of a position in the paragraphs' texts joined by line feeds. */
function positionAt(paragraphs: readonly PptxParagraph[], position: number): TextPosition {
  let left = position
  for (const [paragraph, one] of paragraphs.entries()) {
    const { length } = paragraphText(one)
    if (left <= length) return { paragraph, offset: left }
    left -= length + 1
  }
  const last = paragraphs.length - 1
  return { paragraph: last, offset: paragraphText(paragraphs[last]!).length }
}

const isSurrogate = (text: string, at: number) => /[\uDC00-\uDFFF]/.test(text.charAt(at))

/** Makes the whole text say something else, and leaves everything alone that it says already. */
export function rewriteText(
  paragraphs: readonly PptxParagraph[],
  text: string,
  fallback?: PptxRunStyle,
): readonly PptxParagraph[] {
  const present = paragraphs.length > 0 ? paragraphs : [{ runs: [], ...(fallback && { endRunStyle: fallback }) }]
  const wanted = normalizedText(text)
  const compared = wanted.replaceAll('\v', '\n')
  const old = present.map(paragraphText).join('\n')
  if (compared === old) return paragraphs
  const shorter = Math.min(old.length, compared.length)
  let start = 0
  while (start < shorter && old[start] === compared[start]) start++
  if (isSurrogate(old, start) || isSurrogate(compared, start)) start--
  let end = 0
  while (end < shorter - start && old[old.length - 1 - end] === compared[compared.length - 1 - end]) end++
  if (end > 0 && isSurrogate(old, old.length - end)) end--
  const [from, to] = [positionAt(present, start), positionAt(present, old.length - end)]
  const inserted = wanted.slice(start, wanted.length - end)
  // What replaces letters looks like the first of them, not like the one before.
  const isReplaced = inserted !== '' && (from.paragraph !== to.paragraph || from.offset !== to.offset)
  const style =
    isReplaced && start < old.length ? styleAt(present[from.paragraph]!, from.offset + 1, fallback) : undefined
  const cut = deleteRange(present, from, to)
  if (inserted === '') return cut
  return style && from.offset === 0
    ? insertStyled(cut, from, inserted, style)
    : insertText(cut, from, inserted, fallback)
}

function insertStyled(
  paragraphs: readonly PptxParagraph[],
  at: TextPosition,
  text: string,
  style: PptxRunStyle,
): readonly PptxParagraph[] {
  const paragraph = paragraphs[at.paragraph]!
  // An empty run before the place lends its style.
  const lent = { ...paragraph, runs: [{ text: '', ...style }, ...paragraph.runs] }
  return insertText(paragraphs.with(at.paragraph, lent), at, text, style)
}

/** Changes the style of the runs between two offsets. */
export function changeRuns(
  paragraph: PptxParagraph,
  start: number,
  end: number,
  change: (run: PptxRun) => PptxRun,
): PptxParagraph {
  const changed = sliceRuns(paragraph.runs, start, end).map(change)
  const runs = joinedRuns(sliceRuns(paragraph.runs, 0, start), changed, sliceRuns(paragraph.runs, end))
  return { ...paragraph, runs }
}
