/*
 * Writes citation sources as CSL JSON, RIS or BibTeX text. JSON passes the sources through as they
 * are, while the other two build each record from tag and value pairs and drop the empty ones.
 * Shared helpers turn loosely typed values, names and dates into plain text first. BibTeX entries
 * also share a set of used keys, so they must be built one after another.
 */
import type { CitationName, CitationSource } from './source'

export type CitationExportFormat = 'csl-json' | 'ris' | 'bibtex'

/**
 * Numbers are accepted because a volume may be 12 or "12". Other types become an empty string,
 * which the writers treat as absent.
 */
const text = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() : ''

/**
 * A literal name wins over its parts. Otherwise particle "van", family "Berg" and given "Ann"
 * become "van Berg, Ann".
 */
const nameText = ({ literal, family = '', given, 'non-dropping-particle': particle }: CitationName): string =>
  literal ?? [[particle, family].filter(Boolean).join(' '), given].filter(Boolean).join(', ')

const namesOf = (value: unknown): readonly CitationName[] => (Array.isArray(value) ? value : [])

/**
 * Falls back to the literal date, so the result may be words instead of a number.
 */
const yearOf = ({ issued }: CitationSource): string => text(issued?.['date-parts']?.[0]?.[0]) || text(issued?.literal)

const RIS_TYPES: Readonly<Record<string, string>> = {
  book: 'BOOK',
  chapter: 'CHAP',
  'article-journal': 'JOUR',
  'article-magazine': 'MGZN',
  'article-newspaper': 'NEWS',
  'paper-conference': 'CPAPER',
  report: 'RPRT',
  thesis: 'THES',
  webpage: 'ELEC',
  'post-weblog': 'BLOG',
  patent: 'PAT',
}

function risRecord(source: CitationSource): string {
  // "45-67" gives start 45 and end 67, with a hyphen or an en dash. A single page has no end, so
  // its EP line is dropped.
  const [start, end] = text(source['page']).split(/[-–]/)
  const lines: readonly (readonly [tag: string, value: unknown])[] = [
    ...namesOf(source.author).map((name) => ['AU', nameText(name)] as const),
    ...namesOf(source.editor).map((name) => ['ED', nameText(name)] as const),
    ['TI', source.title],
    ['T2', source['container-title']],
    ['PY', yearOf(source)],
    ['VL', source['volume']],
    ['IS', source['issue']],
    ['SP', start],
    ['EP', end],
    ['PB', source['publisher']],
    ['CY', source['publisher-place']],
    ['ET', source['edition']],
    ['DO', source['DOI']],
    ['UR', source['URL']],
    ['SN', source['ISBN'] ?? source['ISSN']],
  ]
  // TY opens and ER closes a record, so they stay outside the filtered list. Collapsing whitespace
  // keeps a value with line breaks on one tagged line.
  return [
    `TY  - ${RIS_TYPES[source.type ?? ''] ?? 'GEN'}`,
    ...lines.flatMap(([tag, value]) => (text(value) ? [`${tag}  - ${text(value).replace(/\s+/g, ' ')}`] : [])),
    'ER  - ',
  ].join('\r\n')
}

const BIBTEX_TYPES: Readonly<Record<string, string>> = {
  book: 'book',
  chapter: 'incollection',
  'article-journal': 'article',
  'article-magazine': 'article',
  'article-newspaper': 'article',
  'paper-conference': 'inproceedings',
  report: 'techreport',
  thesis: 'phdthesis',
  webpage: 'online',
  'post-weblog': 'online',
}

/** The source's own key where it fits, else one made of name and year that no other entry has. */
function bibtexKey(source: CitationSource, taken: Set<string>): string {
  const [first] = namesOf(source.author)
  // NFKD separates an accent from its letter, so "Müller" becomes "Muller". Letters with no ASCII
  // base disappear.
  const letters = (first?.family ?? first?.literal ?? 'ref').normalize('NFKD').replace(/[^A-Za-z0-9]/g, '')
  // The plus binds before ||, so "ref" is used here only when both name and year come out empty.
  const base = letters + yearOf(source) || 'ref'
  let key = /^[A-Za-z][\w:-]*$/.test(source.id) ? source.id : base
  // Suffixes go on the base, even if the source's own id was the one taken. Three entries with
  // base Lee2020 get Lee2020, Lee2020a and Lee2020b; after z come numbers from 26.
  for (let count = 0; taken.has(key); count++)
    key = base + (count < 26 ? String.fromCharCode(97 + count) : String(count))
  taken.add(key)
  return key
}

function bibtexEntry(source: CitationSource, taken: Set<string>): string {
  // Values are wrapped in braces later, so braces inside them are removed to keep the entry
  // balanced.
  const bare = (value: unknown) => text(value).replace(/[{}]/g, '')
  // A literal name gets its own braces so that BibTeX keeps it whole instead of splitting it at a
  // comma or "and".
  const names = (list: unknown) =>
    namesOf(list)
      .map((name) => (name.literal ? `{${bare(name.literal)}}` : bare(nameText(name))))
      .join(' and ')
  const isPart = source.type === 'chapter' || source.type === 'paper-conference'
  // The order here is the order in the file. In pages, the first run of dashes becomes two
  // hyphens: 45-67 turns into 45--67.
  const fields: readonly (readonly [name: string, value: string])[] = [
    ['author', names(source.author)],
    ['editor', names(source.editor)],
    ['title', bare(source.title)],
    [isPart ? 'booktitle' : 'journal', bare(source['container-title'])],
    ['year', bare(yearOf(source))],
    ['volume', bare(source['volume'])],
    ['number', bare(source['issue'])],
    ['pages', bare(source['page']).replace(/[-–]+/, '--')],
    ['publisher', bare(source['publisher'])],
    ['address', bare(source['publisher-place'])],
    ['edition', bare(source['edition'])],
    ['doi', bare(source['DOI'])],
    ['url', bare(source['URL'])],
    ['isbn', bare(source['ISBN'])],
  ]
  const lines = fields.flatMap(([name, value]) => (value ? [`  ${name} = {${value}}`] : []))
  return `@${BIBTEX_TYPES[source.type ?? ''] ?? 'misc'}{${[bibtexKey(source, taken), ...lines].join(',\n')}\n}`
}

/** Sources as a file for other programs. */
export function exportCitationSources(sources: readonly CitationSource[], format: CitationExportFormat): string {
  if (format === 'csl-json') return `${JSON.stringify(sources, null, 2)}\n`
  if (format === 'ris') return `${sources.map(risRecord).join('\r\n\r\n')}\r\n`
  // A new set per export makes keys unique within one file; the same source may get another key in
  // a different selection.
  const taken = new Set<string>()
  return `${sources.map((source) => bibtexEntry(source, taken)).join('\n\n')}\n`
}
