import { isEqual } from '@/schema'
import { placeAfter, type TextChange, typedChanges } from '@/text/differences'
import { classifyScript, firstLetter, isComplexScript } from '@/text/scripts'
import {
  type PptxLinks,
  type PptxParagraph,
  type PptxRun,
  type PptxRunStyle,
  paragraphText,
} from '@/presentation/model'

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

/** The style of the letter before a place, or of the first one. */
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

const LINK = [
  ...(['hyperlink', 'hyperlinkAction', 'hyperlinkTooltip'] as const),
  ...(['hoverHyperlink', 'hoverHyperlinkAction', 'hoverHyperlinkTooltip'] as const),
] satisfies readonly (keyof PptxLinks)[]
const LINK_LOOK = ['color', 'unlinkedColor', 'underline', 'underlineStyle'] as const

const isPlain = (style: PptxRunStyle) => LINK.every((name) => style[name] === undefined)

/** The style with some fields as another one has them, and as its theme gives them. */
function withFieldsOf(style: PptxRunStyle, other: PptxRunStyle, names: readonly (keyof PptxRunStyle)[]): PptxRunStyle {
  const next: Record<string, unknown> = { ...style }
  const refs: Record<string, string> = { ...style.themeRefs }
  for (const name of names) {
    delete next[name]
    delete refs[name]
    if (other[name] !== undefined) next[name] = other[name]
    const ref = other.themeRefs?.[name]
    if (ref !== undefined) refs[name] = ref
  }
  if (Object.keys(refs).length > 0) next.themeRefs = refs
  else delete next.themeRefs
  return next
}

/** The style in the colour and with the underline of the next letters that are no link, or as it was before it was one. */
function withoutLink(
  style: PptxRunStyle,
  runs: readonly PptxRun[],
  end: readonly (PptxRunStyle | undefined)[],
): PptxRunStyle {
  const { unlinkedColor: color, themeRefs: { unlinkedColor: ref } = {} } = style
  const own = color === undefined ? undefined : { color, ...(ref !== undefined && { themeRefs: { color: ref } }) }
  const plain = [...runs, own, ...end].find((one) => one && isPlain(one))
  return withFieldsOf(style, plain ?? {}, [...LINK, ...LINK_LOOK])
}

/** The style that new text takes: that of the letter before it. Only between two letters of a link it joins that. */
function typedStyleAt(paragraph: PptxParagraph, offset: number, fallback: PptxRunStyle = {}): PptxRunStyle {
  const style = styleAt(paragraph, offset, fallback)
  if (isPlain(style)) return style
  const [before, after] = [sliceRuns(paragraph.runs, 0, offset), sliceRuns(paragraph.runs, offset)]
  const [last, next] = [before.at(-1), after[0]]
  if (last && next && LINK.every((name) => last[name] === next[name])) return style
  return withoutLink(style, [...before.toReversed(), ...after], [paragraph.endRunStyle ?? fallback, fallback])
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
  // Whole lines go with their formats.
  if (from.offset === 0 && to.offset === 0) return paragraphs.toSpliced(from.paragraph, to.paragraph - from.paragraph)
  const [first, last] = [paragraphs[from.paragraph]!, paragraphs[to.paragraph]!]
  const runs =
    first === last
      ? cutRuns(first.runs, from.offset, to.offset)
      : joinedRuns(cutRuns(first.runs, from.offset, Infinity), cutRuns(last.runs, 0, to.offset))
  const merged = { ...first, runs, ...emptyStyle(first, runs) }
  return paragraphs.toSpliced(from.paragraph, to.paragraph - from.paragraph + 1, merged)
}

/** A paragraph that lost its text remembers how the text looked, and how it looks behind a link. */
function emptyStyle(before: PptxParagraph, runs: readonly PptxRun[]): Partial<PptxParagraph> {
  if (runs.length > 0 || before.runs.length === 0) return {}
  const style = styleAt(before, 1)
  const isKnown = [...before.runs, before.endRunStyle].some((one) => one && (isPlain(one) || one.unlinkedColor))
  return { endRunStyle: isKnown && !isPlain(style) ? withoutLink(style, before.runs, [before.endRunStyle]) : style }
}

/** Inside a field or an equation there is no room for letters: the next place is behind it. */
function behindWhole({ runs }: PptxParagraph, offset: number): number {
  let at = 0
  for (const { text, math, fieldType } of runs) {
    const next = at + text.length
    if (offset > at && offset < next) return math !== undefined || fieldType !== undefined ? next : offset
    at = next
  }
  return offset
}

export function insertText(
  paragraphs: readonly PptxParagraph[],
  { paragraph: index, offset: wanted }: TextPosition,
  text: string,
  fallback?: PptxRunStyle,
  style: PptxRunStyle = typedStyleAt(paragraphs[index]!, wanted, fallback),
): readonly PptxParagraph[] {
  const paragraph = paragraphs[index]!
  const offset = behindWhole(paragraph, wanted)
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

/**
 * A letter that stands twice may have been typed as either of the two, and an empty line may have come behind the line
 * above or before the one below. The caret tells; without it, lines come behind and go from below.
 */
function placedChange(old: string, change: TextChange, end: number, caret: number | undefined): TextChange {
  const { start, text } = change
  if (text !== '' && start !== change.end) return change
  const { length } = text || old.slice(start, change.end)
  const near = old.slice(0, start) + (text || old.slice(start, change.end))
  const mayMove = (back: number) =>
    back > 0 &&
    back <= start &&
    near.slice(start - back, start) === near.slice(start - back + length, start + length) &&
    !isSecondHalf(old, start - back)
  const isOfLines = near.endsWith('\n') && old[start - 1] === '\n'
  const back = caret === undefined ? Number(isOfLines) : end - caret
  if (!mayMove(back)) return change
  const from = start - back
  return { start: from, end: change.end - back, text: text && near.slice(from, from + length) }
}

const isSecondHalf = (text: string, at: number) => /[\uDC00-\uDFFF]/.test(text.charAt(at))

/** Letters that go on both sides of others leave those alone. */
function trimmedChange(old: string, change: TextChange): readonly TextChange[] {
  const { start, end, text } = change
  const before = text === '' ? -1 : old.slice(start, end).indexOf(text)
  const after = end - start - text.length - before
  // More would be another text that only says the same by chance.
  if (before < 0 || before > 2 || after > 2) return [change]
  const gone = [
    { start, end: start + before, text: '' },
    { start: end - after, end, text: '' },
  ]
  return gone.filter((one) => one.end > one.start)
}

/**
 * Makes the whole text say something else, and leaves everything alone that it says already. `caret` is where the caret
 * stands in the new text after typing.
 */
export function rewriteText(
  paragraphs: readonly PptxParagraph[],
  text: string,
  fallback?: PptxRunStyle,
  caret?: number,
): readonly PptxParagraph[] {
  const present = paragraphs.length > 0 ? paragraphs : [{ runs: [], ...(fallback && { endRunStyle: fallback }) }]
  const wanted = normalizedText(text)
  // Who gives a text without the caret may write breaks as line feeds.
  const isExact = caret !== undefined || wanted.includes('\v')
  const old = present
    .map((one) => (isExact ? paragraphText(one).replaceAll('\n', '\v') : paragraphText(one)))
    .join('\n')
  const typed = typedChanges(old, wanted, caret)
  const changes = caret === undefined ? typed.flatMap((change) => trimmedChange(old, change)) : typed
  if (changes.length === 0) return paragraphs
  return changes.reduceRight((now, change, index) => {
    const end = placeAfter(change.start, changes.slice(0, index)) + change.text.length
    return withChange(now, placedChange(old, change, end, caret), fallback)
  }, present)
}

function withChange(
  paragraphs: readonly PptxParagraph[],
  { start, end, text }: TextChange,
  fallback: PptxRunStyle | undefined,
): readonly PptxParagraph[] {
  const from = positionAt(paragraphs, start)
  const paragraph = paragraphs[from.paragraph]!
  const typed = (style: PptxRunStyle) => inOwnScript(style, text, paragraphs)
  if (start === end)
    return insertText(paragraphs, from, text, fallback, typed(typedStyleAt(paragraph, from.offset, fallback)))
  const cut = deleteRange(paragraphs, from, positionAt(paragraphs, end))
  if (text === '') return cut
  // What replaces letters looks like the first of them, not like the one before.
  return insertText(cut, from, text, fallback, typed(styleAt(paragraph, from.offset + 1, fallback)))
}

const complexScriptOf = (text: string) => {
  const script = classifyScript(firstLetter(text) ?? '')
  return isComplexScript(script) ? script : undefined
}

/** Hebrew among English words, and the like, is in the language and font of the Hebrew words beside it. */
function inOwnScript(style: PptxRunStyle, text: string, paragraphs: readonly PptxParagraph[]): PptxRunStyle {
  const script = complexScriptOf(text)
  const like = script && paragraphs.flatMap(({ runs }) => runs).find((run) => complexScriptOf(run.text) === script)
  if (!like || like.language === style.language) return style
  // The theme's fonts go by the language.
  return withFieldsOf(style, like, ['language', 'complexFontFamily', 'eastAsianFontFamily'])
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
