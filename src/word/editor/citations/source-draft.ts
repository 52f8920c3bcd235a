import { type CitationName, type CitationSource, citationYear, normalizeCitationSource } from '@/word/model'

/** The text fields of a source, by the names of the Citation Style Language. */
export type SourceField =
  | 'title'
  | 'container-title'
  | 'publisher'
  | 'publisher-place'
  | 'volume'
  | 'issue'
  | 'edition'
  | 'page'
  | 'DOI'
  | 'URL'

/** What the dialog for a source shows, as it is typed. */
export interface SourceDraft {
  readonly type: string
  /** One name after the other, with semicolons between: "Family, Given; Family, Given". */
  readonly authors: string
  /** The author is an organisation. */
  readonly corporate: boolean
  readonly year: string
  readonly month: string
  readonly day: string
  readonly values: Readonly<Partial<Record<SourceField, string>>>
}

/** For each kind of source the fields that people fill in. */
export const SOURCE_TYPES: Readonly<Record<string, readonly SourceField[]>> = {
  book: ['title', 'publisher', 'publisher-place', 'edition'],
  chapter: ['title', 'container-title', 'page', 'publisher', 'publisher-place'],
  'article-journal': ['title', 'container-title', 'volume', 'issue', 'page', 'DOI'],
  'article-newspaper': ['title', 'container-title', 'page'],
  'paper-conference': ['title', 'container-title', 'page', 'publisher-place'],
  report: ['title', 'publisher', 'publisher-place'],
  webpage: ['title', 'container-title', 'URL'],
  document: ['title', 'publisher', 'URL'],
}

export const emptySource: SourceDraft = {
  type: 'book',
  authors: '',
  corporate: false,
  year: '',
  month: '',
  day: '',
  values: {},
}

const nameText = ({ literal, family, given, 'non-dropping-particle': particle }: CitationName) =>
  literal ?? [[particle, family].filter(Boolean).join(' '), given].filter(Boolean).join(', ')

export function readNames(text: string): CitationName[] {
  return text
    .split(';')
    .map((name) => name.trim())
    .filter(Boolean)
    .map((name) => {
      const [family, given] = name.split(',').map((part) => part.trim())
      if (given !== undefined) return { family: family!, ...(given && { given }) }
      // "Given Family", as people write without a comma.
      const words = name.split(/\s+/)
      return words.length > 1 ? { family: words.at(-1)!, given: words.slice(0, -1).join(' ') } : { family: name }
    })
}

export function draftOfSource(source: CitationSource): SourceDraft {
  const type = source.type && SOURCE_TYPES[source.type] ? source.type : 'document'
  const author = source.author ?? []
  const [year = '', month = '', day = ''] = source.issued?.['date-parts']?.[0] ?? []
  const fields = [...new Set(Object.values(SOURCE_TYPES).flat())]
  return {
    type,
    authors: author.map(nameText).join('; '),
    corporate: author[0]?.literal !== undefined,
    year: String(year),
    month: String(month),
    day: String(day),
    values: Object.fromEntries(fields.flatMap((field) => (source[field] ? [[field, String(source[field])]] : []))),
  }
}

const whole = (text: string, most: number) => {
  const value = Number(text.trim())
  return text.trim() && Number.isInteger(value) && value > 0 && value <= most ? value : undefined
}

/** A part of a date counts only when all before it do. */
function dateOf({ year, month, day }: SourceDraft): readonly number[] | undefined {
  const parts = [whole(year, 9999), whole(month, 12), whole(day, 31)]
  const missing = parts.indexOf(undefined)
  const known = (missing < 0 ? parts : parts.slice(0, missing)) as number[]
  return known.length ? known : undefined
}

/** What the dialog doesn't show of an edited source stays as it was. */
export function sourceOfDraft(draft: SourceDraft, id: string, edited?: CitationSource): CitationSource {
  const shown = new Set<string>(['id', 'type', 'author', 'issued', ...Object.values(SOURCE_TYPES).flat()])
  const kept = Object.fromEntries(Object.entries(edited ?? {}).filter(([field]) => !shown.has(field)))
  const author = draft.corporate ? [{ literal: draft.authors.trim() }] : readNames(draft.authors)
  const date = dateOf(draft)
  const values = Object.entries(draft.values).flatMap(([field, text]) => (text?.trim() ? [[field, text.trim()]] : []))
  return {
    ...kept,
    id,
    type: draft.type,
    ...(draft.authors.trim() && { author }),
    ...Object.fromEntries(values),
    ...(date && { issued: { 'date-parts': [date] } }),
  }
}

/** A short tag such as "Mil01" that no other source has. */
export function suggestSourceTag(source: CitationSource, taken: ReadonlySet<string>): string {
  const [first] = source.author ?? []
  const name = first?.family ?? first?.literal ?? source.title ?? 'Src'
  const letters = [...name.replace(/[^\p{L}\p{N}]/gu, '')].slice(0, 3).join('') || 'Src'
  const year = source.issued?.['date-parts']?.[0]?.[0]
  const base = `${letters}${year === undefined ? '' : String(year).slice(-2)}`
  let tag = base
  for (let number = 1; taken.has(tag); number++) tag = `${base}${number}`
  return tag
}

/** One line: who, what, when. */
export function sourceLabel(source: CitationSource): string {
  const view = normalizeCitationSource(source)
  const who = view.persons.map(({ last }) => last).join(', ')
  const year = citationYear(view)
  return [who, view.title, year && `(${year})`].filter(Boolean).join(' · ') || source.id
}
