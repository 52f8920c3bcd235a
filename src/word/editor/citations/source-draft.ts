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
  readonly issued: DateDraft
  readonly accessed: DateDraft
  readonly values: Readonly<Partial<Record<SourceField, string>>>
  /** The short name that the source is cited by; empty for the suggested one. */
  readonly tag: string
  readonly showAll: boolean
}

/** Year, month and day. */
export type DateDraft = readonly [year: string, month: string, day: string]

/** For each kind of source the fields that people fill in; the others show on demand. */
export const SOURCE_TYPES: Readonly<Record<string, readonly SourceField[]>> = {
  book: ['title', 'publisher', 'publisher-place', 'edition'],
  chapter: ['title', 'container-title', 'page', 'publisher', 'publisher-place'],
  'article-journal': ['title', 'container-title', 'volume', 'issue', 'page', 'DOI'],
  'article-magazine': ['title', 'container-title', 'page'],
  'paper-conference': ['title', 'container-title', 'page', 'publisher-place'],
  report: ['title', 'publisher', 'publisher-place'],
  webpage: ['title', 'container-title', 'URL'],
  patent: ['title', 'publisher-place'],
  legal_case: ['title', 'publisher-place'],
  interview: ['title', 'container-title'],
  motion_picture: ['title', 'publisher'],
  song: ['title', 'container-title', 'publisher'],
  graphic: ['title', 'publisher', 'publisher-place'],
  document: ['title', 'publisher', 'URL'],
}

/** In the order of the dialog. */
export const SOURCE_FIELDS: readonly SourceField[] = [
  'title',
  'container-title',
  'publisher',
  'publisher-place',
  'edition',
  'volume',
  'issue',
  'page',
  'DOI',
  'URL',
]

const NO_DATE: DateDraft = ['', '', '']
export const emptySource: SourceDraft = {
  type: 'book',
  authors: '',
  corporate: false,
  issued: NO_DATE,
  accessed: NO_DATE,
  values: {},
  tag: '',
  showAll: false,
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

const dateDraft = (date: CitationSource['issued']): DateDraft => {
  const [year = '', month = '', day = ''] = date?.['date-parts']?.[0] ?? []
  return [String(year), String(month), String(day)]
}

export function draftOfSource(source: CitationSource): SourceDraft {
  const type = source.type && SOURCE_TYPES[source.type] ? source.type : 'document'
  const author = source.author ?? []
  const values = Object.fromEntries(
    SOURCE_FIELDS.flatMap((field) => (source[field] ? [[field, String(source[field])]] : [])),
  )
  const accessed = dateDraft(source.accessed as CitationSource['issued'])
  return {
    type,
    authors: author.map(nameText).join('; '),
    corporate: author[0]?.literal !== undefined,
    issued: dateDraft(source.issued),
    accessed,
    values,
    tag: source.id,
    showAll: Object.keys(values).some((field) => !SOURCE_TYPES[type]!.includes(field as SourceField)),
  }
}

const whole = (text: string, most: number) => {
  const value = Number(text.trim())
  return text.trim() && Number.isInteger(value) && value > 0 && value <= most ? value : undefined
}

const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']
/** A number, with or without "月", or an English name. */
const monthOf = (text: string) => {
  const named = MONTHS.indexOf(text.trim().slice(0, 3).toLowerCase())
  return named < 0 ? whole(text.replace('月', ''), 12) : named + 1
}

/** A part of a date counts only when all before it do. */
function dateOf([year, month, day]: DateDraft): CitationSource['issued'] {
  const parts = [whole(year, 9999), monthOf(month), whole(day, 31)]
  const missing = parts.indexOf(undefined)
  const known = (missing < 0 ? parts : parts.slice(0, missing)) as number[]
  return known.length ? { 'date-parts': [known] } : undefined
}

/** What the dialog doesn't show of an edited source, or what wasn't touched in it, stays as it was. */
export function sourceOfDraft(draft: SourceDraft, id: string, edited?: CitationSource): CitationSource {
  const shown = new Set<string>(['id', 'type', 'author', 'issued', 'accessed', ...SOURCE_FIELDS])
  const kept = Object.fromEntries(Object.entries(edited ?? {}).filter(([field]) => !shown.has(field)))
  const before = edited && draftOfSource(edited)
  const isSame = (key: 'type' | 'issued' | 'accessed') => String(before?.[key]) === String(draft[key])
  const hasSameAuthors = before?.authors === draft.authors && before.corporate === draft.corporate
  const author = hasSameAuthors
    ? edited!.author
    : draft.corporate
      ? draft.authors.trim() && [{ literal: draft.authors.trim() }]
      : readNames(draft.authors)
  const issued = isSame('issued') ? edited!.issued : dateOf(draft.issued)
  const accessed = isSame('accessed') ? edited!['accessed'] : dateOf(draft.accessed)
  const values = Object.entries(draft.values).flatMap(([field, text]) => (text?.trim() ? [[field, text.trim()]] : []))
  return {
    ...kept,
    id,
    type: isSame('type') ? (edited!.type ?? draft.type) : draft.type,
    ...(author && author.length > 0 && { author }),
    ...Object.fromEntries(values),
    ...(issued && { issued }),
    ...(accessed ? { accessed } : {}),
  }
}

/** A short tag such as "Mil01" that no other source has. */
export function suggestSourceTag(source: CitationSource, taken: ReadonlySet<string>): string {
  const [first] = source.author ?? []
  const name = first?.family ?? first?.literal ?? source.title ?? 'Src'
  const letters = [...name.replace(/[^\p{L}\p{N}]/gu, '')].slice(0, 3).join('') || 'Src'
  const year = source.issued?.['date-parts']?.[0]?.[0]
  return freeTag(`${letters}${year === undefined ? '' : String(year).slice(-2)}`, taken)
}

/** A source that is given the tag of another one would take its place: it gets a number behind it. */
export function freeTag(base: string, taken: ReadonlySet<string>): string {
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
