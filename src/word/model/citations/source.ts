/** A name of a person, or of an organisation in `literal`. */
export interface CitationName {
  readonly family?: string
  readonly given?: string
  readonly 'non-dropping-particle'?: string
  readonly literal?: string
}

export interface CitationDate {
  /** Year, month and day of the beginning, and of the end of a span. */
  readonly 'date-parts'?: readonly (readonly (number | string)[])[]
  readonly literal?: string
}

/** A work that can be cited, with the field names of the Citation Style Language. Others pass through unchanged. */
export interface CitationSource {
  readonly id: string
  /** "document" when absent. */
  readonly type?: string
  readonly author?: readonly CitationName[]
  readonly editor?: readonly CitationName[]
  readonly title?: string
  readonly 'container-title'?: string
  readonly issued?: CitationDate
  readonly accessed?: CitationDate
  readonly [field: string]: unknown
}

export interface CitationPerson {
  readonly last: string
  readonly first: string
  readonly middle: string
  readonly literal?: string
}

export interface CitationDay {
  readonly year?: number
  readonly month?: number
  readonly day?: number
  readonly literal?: string
}

/** What formatters read of a source: every text is there, if only an empty one. */
export interface CitationEntryView {
  readonly kind: 'book' | 'journal' | 'web' | 'section' | 'report' | 'conference' | 'other'
  readonly persons: readonly CitationPerson[]
  readonly title: string
  readonly container: string
  readonly volume: string
  readonly issue: string
  readonly pages: string
  readonly city: string
  readonly publisher: string
  readonly issued: CitationDay
  readonly accessed: CitationDay
  readonly url: string
}

const KINDS: Readonly<Record<string, CitationEntryView['kind']>> = {
  book: 'book',
  'article-journal': 'journal',
  'article-magazine': 'journal',
  'article-newspaper': 'journal',
  webpage: 'web',
  'post-weblog': 'web',
  chapter: 'section',
  report: 'report',
  'paper-conference': 'conference',
}

const textOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() : ''

function personOf(name: CitationName): CitationPerson {
  const literal = textOf(name.literal)
  if (literal) return { last: literal, first: '', middle: '', literal }
  const [first = '', ...middle] = textOf(name.given).split(/\s+/)
  const last = [name['non-dropping-particle'], name.family].map(textOf).filter(Boolean).join(' ')
  return { last, first, middle: middle.join(' ') }
}

function dayOf(date: CitationDate | undefined): CitationDay {
  const [year, month, day] = (date?.['date-parts']?.[0] ?? []).map(Number)
  const literal = textOf(date?.literal)
  return { ...(year && { year }), ...(month && { month }), ...(day && { day }), ...(literal && { literal }) }
}

const listOf = <Item>(value: readonly Item[] | undefined): readonly Item[] => (Array.isArray(value) ? value : [])

export function normalizeCitationSource(source: CitationSource): CitationEntryView {
  const authors = listOf(source.author)
  const doi = textOf(source.DOI)
  return {
    kind: KINDS[source.type ?? ''] ?? 'other',
    persons: (authors.length > 0 ? authors : listOf(source.editor)).map(personOf),
    title: textOf(source.title),
    container: textOf(source['container-title']),
    volume: textOf(source.volume),
    issue: textOf(source.issue),
    pages: textOf(source.page),
    city: textOf(source['publisher-place']),
    publisher: textOf(source.publisher),
    issued: dayOf(source.issued),
    accessed: dayOf(source.accessed),
    url: textOf(source.URL) || (doi && `https://doi.org/${doi}`),
  }
}

/** What stands for the year of a source without one. */
export const NO_DATE = 'n.d.'

export const citationYear = ({ issued }: CitationEntryView): string =>
  issued.year === undefined ? (issued.literal ?? '') : String(issued.year)

/** Whether a source only holds the place of one that is still to be described. */
export function isEmptyCitationItem({ author, editor, title, issued, ...source }: CitationSource): boolean {
  const hasNames = listOf(author).length > 0 || listOf(editor).length > 0
  return !hasNames && !textOf(title) && !issued && !textOf(source['container-title'])
}
