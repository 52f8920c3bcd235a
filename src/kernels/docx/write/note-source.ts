import { type RichTextParagraph, type RichTextRun, stableStringify } from '@/word/model'
import { childOf, parseElement, type XmlElement } from '../xml/element'

type Lines = readonly RichTextParagraph[]

/** Paragraphs in reading order, those in tables and controls too, but none inside of others. */
const paragraphsIn = ({ children }: XmlElement): XmlElement[] =>
  children.flatMap((child) => (child.name === 'w:p' ? [child] : paragraphsIn(child)))

/** Without what says nothing, and with runs that look the same in one. */
function plain({ runs, ...line }: RichTextParagraph): string {
  const keyOf = (run: RichTextRun) => meaning({ ...run, text: '' })
  const joined: { key: string; text: string }[] = []
  for (const run of runs) {
    const [key, last] = [keyOf(run), joined.at(-1)]
    if (last?.key === key && !run.field && run.type !== 'object') last.text += run.text
    else if (run.text || run.type === 'object' || run.controls) joined.push({ key, text: run.text })
  }
  return meaning({ ...line, joined })
}
const meaning = (value: object): string =>
  stableStringify(Object.fromEntries(Object.entries(value).filter(([, one]) => !isNothing(one))))
const isNothing = (value: unknown): boolean =>
  value === undefined || (typeof value === 'object' && value !== null && Object.keys(value).length === 0)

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
 * keep their lists and lines, and tables stay around their text unless that was taken apart.
 */
export function withNoteSource(source: string, written: string, before: Lines, now: Lines): string {
  const [old, next] = [parseElement(source), parseElement(written)]
  const paragraphs = paragraphsIn(old)
  const isList = next.children.every(({ name }) => name === 'w:p')
  if (!isList || paragraphs.length !== before.length || next.children.length !== now.length) return written
  const places = linesBefore(before, now)
  const texts = next.children.map((element, index) => {
    const own = written.slice(element.start, element.end)
    const at = places[index] ?? places.slice(0, index).findLast((one) => one !== undefined)
    if (at === undefined) return own
    const [known, line, paragraph] = [before[at]!, now[index]!, paragraphs[at]!]
    if (places[index] !== undefined && plain(known) === plain(line)) return source.slice(paragraph.start, paragraph.end)
    const lookOf = ({ format, styleId }: RichTextParagraph) => meaning({ format: format && meaning(format), styleId })
    const properties = childOf(paragraph, 'w:pPr')
    if (!properties || known.changes || line.changes || lookOf(known) !== lookOf(line)) return own
    const { start, end } = childOf(element, 'w:pPr') ?? { start: element.contentStart, end: element.contentStart }
    return (
      written.slice(element.start, start) +
      source.slice(properties.start, properties.end) +
      written.slice(end, element.end)
    )
  })
  const content = withTables(source, old, paragraphs, texts, places) ?? texts.join('')
  return written.slice(0, next.contentStart) + content + written.slice(next.contentEnd)
}

/** Nothing for a note without tables, or from which their whole text was taken. */
function withTables(
  source: string,
  { children }: XmlElement,
  paragraphs: readonly XmlElement[],
  texts: readonly string[],
  places: readonly (number | undefined)[],
): string | undefined {
  const first = children.findIndex(({ name }) => name === 'w:tbl')
  if (first < 0) return undefined
  const held = children.slice(first, children.findLastIndex(({ name }) => name === 'w:tbl') + 1)
  const inTables = held.flatMap((one) => (one.name === 'w:p' ? [one] : paragraphsIn(one)))
  const from = paragraphs.indexOf(inTables[0]!)
  const to = from + inTables.length
  /** What stands now where a paragraph stood: new lines go on with the one above them. */
  const found = new Map<number, string>()
  let last = -1
  for (const [index, text] of texts.entries()) {
    last = places[index] ?? last
    found.set(last, (found.get(last) ?? '') + text)
  }
  if (!inTables.some((_, index) => found.has(from + index))) return undefined
  let tables = ''
  let at = held[0]!.start
  for (const [index, one] of inTables.entries()) {
    tables += source.slice(at, one.start) + (found.get(from + index) ?? '<w:p/>')
    at = one.end
  }
  tables += source.slice(at, held.at(-1)!.end)
  const textOf = (isMeant: (place: number) => boolean) =>
    [...found].flatMap(([place, text]) => (isMeant(place) ? [text] : [])).join('')
  return textOf((place) => place < from) + tables + textOf((place) => place >= to)
}
