import { type HeaderFooterMarkup, type RichTextParagraph, type RichTextRun, stableStringify } from '@/word/model'
import { childOf, findIn, parseElement, type XmlElement } from '../xml/element'

/** A paragraph of a note, or one of a header, which also has its place in the file. */
type Line = RichTextParagraph | HeaderFooterMarkup
type Lines = readonly Line[]

/** A cell into which the one above it reaches. */
export function isMergedAway(element: XmlElement): boolean {
  const merge = element.name === 'w:tc' ? findIn(element, 'w:tcPr', 'w:vMerge') : undefined
  return merge !== undefined && merge.attributes['w:val'] !== 'restart'
}

/** Paragraphs in reading order, those in tables and controls too, but none inside of others or unseen. */
const paragraphsIn = ({ children }: XmlElement): XmlElement[] =>
  children.flatMap((child) => {
    if (child.name === 'w:p') return [child]
    return isMergedAway(child) ? [] : paragraphsIn(child)
  })

type Run = Partial<Pick<RichTextRun, 'type' | 'text' | 'field' | 'controls' | 'comments' | 'revision'>>

/** Without what says nothing, and with runs that look the same in one. */
function plain(whole: Line): string {
  const { runs, partPath: _, markup: __, cells: ___, ...line } = whole as HeaderFooterMarkup & RichTextParagraph
  const joined: { key: string; text: string }[] = []
  for (const run of runs as readonly Run[]) {
    const { type, text = '', field, controls } = run
    const [key, last] = [meaning({ ...run, text: '' }), joined.at(-1)]
    const isText = !field && (type ?? 'text') === 'text'
    if (isText && last?.key === key) last.text += text
    else if (text || !isText || controls) joined.push({ key, text })
  }
  return meaning({ ...line, joined })
}
/** Controls, comments and tracked changes may be others now, though the text around them isn't. */
function holdsMarks(line: Line): boolean {
  const { runs, controls, changes, markup } = line as HeaderFooterMarkup
  const isMarked = (run: Run) => run.controls ?? run.comments ?? run.revision
  return Boolean(controls ?? changes ?? markup) || (runs as readonly Run[]).some(isMarked)
}
/** The number of an item follows from those before it. */
const meaning = (value: object): string =>
  stableStringify(Object.fromEntries(Object.entries(value).filter(([, one]) => !isNothing(one))), (_, key, one) =>
    key === 'numbering' ? undefined : one,
  )
const isNothing = (value: unknown): boolean =>
  value === undefined || (typeof value === 'object' && value !== null && Object.keys(value).length === 0)

/** What a paragraph's properties say, apart from its text. */
function lookOf(line: Line): string {
  const {
    cells: ______,
    runs: _,
    format,
    partPath: __,
    markup: ___,
    changes: ____,
    controls: _____,
    ...look
  } = line as HeaderFooterMarkup & RichTextParagraph
  return meaning({ ...look, format: format && meaning(format) })
}

/** For each line the one that it was before. A text that was taken apart goes on with what it had. */
function linesBefore(before: Lines, now: Lines): (number | undefined)[] {
  const [old, next] = [before.map(plain), now.map(plain)]
  const most = Math.min(old.length, next.length)
  let start = 0
  while (start < most && old[start] === next[start]) start++
  let end = 0
  while (end < most - start && old[old.length - 1 - end] === next[next.length - 1 - end]) end++
  return next.map((_, index) => {
    if (index < start) return index
    if (index >= next.length - end) return index - next.length + old.length
    return index < old.length - end ? index : undefined
  })
}

/**
 * A changed note with what its record doesn't hold: paragraphs that nobody touched stay as they are in the file, others
 * keep their lists and lines.
 */
export function withNoteSource(source: string, written: string, before: Lines, now: Lines): string {
  const [old, next] = [source, written].map((xml) => paragraphsIn(parseElement(xml))) as [XmlElement[], XmlElement[]]
  if (old.length !== before.length || next.length !== now.length) return written
  const texts = keptTexts({ source, written }, { old, next }, { before, now, places: linesBefore(before, now) })
  let content = ''
  let at = 0
  for (const [index, { start, end }] of next.entries()) {
    content += written.slice(at, start) + texts[index]!
    at = end
  }
  return content + written.slice(at)
}

/** The same for the content of a header or footer, which has its tables. */
export function withHeaderSource(source: string, written: string, before: Lines, now: Lines): string {
  const [old, next] = [parseElement(source), parseElement(`<w:hdr>${written}</w:hdr>`)]
  const isPlain = [...old.children, ...next.children].every(({ name }) => name === 'w:p' || name === 'w:tbl')
  if (!isPlain || old.children.length !== before.length || next.children.length !== now.length) return written
  const places = linesBefore(before, now)
  const xml = { source, written: `<w:hdr>${written}</w:hdr>` }
  return keptTexts(xml, { old: old.children, next: next.children }, { before, now, places }).join('')
}

function keptTexts(
  { source, written }: { readonly source: string; readonly written: string },
  { old, next }: { readonly old: readonly XmlElement[]; readonly next: readonly XmlElement[] },
  { before, now, places }: { before: Lines; now: Lines; places: readonly (number | undefined)[] },
): string[] {
  return next.map((element, index) => {
    const own = written.slice(element.start, element.end)
    const at = places[index] ?? places.slice(0, index).findLast((one) => one !== undefined)
    if (at === undefined) return own
    const [known, line, paragraph] = [before[at]!, now[index]!, old[at]!]
    const isSame =
      places[index] !== undefined && plain(known) === plain(line) && !holdsMarks(known) && !holdsMarks(line)
    if (isSame) return source.slice(paragraph.start, paragraph.end)
    const properties = paragraph.name === 'w:p' && element.name === 'w:p' && childOf(paragraph, 'w:pPr')
    if (!properties || known.changes || line.changes || lookOf(known) !== lookOf(line)) return own
    const { start, end } = childOf(element, 'w:pPr') ?? { start: element.contentStart, end: element.contentStart }
    const kept = source.slice(properties.start, properties.end)
    return written.slice(element.start, start) + kept + written.slice(end, element.end)
  })
}
