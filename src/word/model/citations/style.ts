import type { CitationItem } from './cluster'
import {
  type CitationEntryView,
  type CitationSource,
  citationYear,
  isEmptyCitationItem,
  NO_DATE,
  normalizeCitationSource,
} from './source'

export interface CitationStyle {
  readonly id: string
  readonly name: string
  /** The style's file, as Word notes it with a document's sources. */
  readonly selectedStyle: string
  /** Whether entries of a bibliography hang. */
  readonly hanging: boolean
  /** Whether sources are cited by number. */
  readonly numbered: boolean
}

const style = (id: string, name: string, file: string, hanging: boolean, numbered = false): CitationStyle => ({
  id,
  name,
  selectedStyle: `\\${file}`,
  hanging,
  numbered,
})

export const citationStyles: readonly CitationStyle[] = [
  style('apa', 'APA', 'APASixthEditionOfficeOnline.xsl', true),
  style('chicago', 'Chicago', 'CHICAGO.XSL', true),
  style('gb7714', 'GB7714', 'GB.XSL', false),
  style('harvard', 'Harvard - Anglia', 'HarvardAnglia2008OfficeOnline.xsl', false),
  style('ieee', 'IEEE', 'IEEE2006OfficeOnline.xsl', false, true),
  style('mla', 'MLA', 'MLASeventhEditionOfficeOnline.xsl', true),
  style('turabian', 'Turabian', 'TURABIAN.XSL', true),
]

/** By id or name. */
export function findCitationStyle(text: string): CitationStyle | undefined {
  const wanted = text.trim().toLowerCase()
  return citationStyles.find(({ id, name }) => id === wanted || name.toLowerCase() === wanted)
}

export interface CitedItem extends Pick<
  CitationItem,
  'prefix' | 'suffix' | 'label' | 'suppressAuthor' | 'suppressYear' | 'suppressTitle'
> {
  readonly source: CitationSource
  /** In styles that number sources: its place among them, by first citation. */
  readonly number: number
  /** The locator, which counts pages unless a `label` says otherwise. */
  readonly pages?: string
}

/** What a citation can point to inside of a work, with how that is written before its number. */
export const LOCATOR_LABELS: Readonly<Record<string, string | undefined>> = {
  page: 'p.',
  chapter: 'chap.',
  section: 'sec.',
  paragraph: 'para.',
  part: 'pt.',
  volume: 'vol.',
  figure: 'fig.',
  line: 'l.',
  verse: 'v.',
  note: 'n.',
}

const joined = (separator: string, ...parts: readonly (string | undefined | false)[]) =>
  parts.filter(Boolean).join(separator)

function listed(names: readonly string[], conjunction: string): string {
  return names.length < 2 ? (names[0] ?? '') : `${names.slice(0, -1).join(', ')} ${conjunction} ${names.at(-1)}`
}

/** The names as a style gives them in the text; the title where there are none. */
function authorPart(styleId: string, { kind, persons, title }: CitationEntryView): string {
  const names = persons.map(({ literal, last }) => literal ?? last)
  const [first] = names
  if (first === undefined) return title
  const others = `${first}, et al.`
  switch (styleId) {
    case 'chicago':
    case 'turabian':
      return names.length > 3 ? others : listed(names, 'and')
    case 'mla':
      return listed(names.slice(0, 3), 'and')
    case 'harvard':
      return names.length > 2 ? others : names.join(' & ')
    case 'gb7714':
      if (kind === 'journal' || kind === 'conference') return title
      return names.length > 1 ? others : first
    default:
      if (names.length > 5) return others
      return names.length < 3 ? names.join(' & ') : `${names.slice(0, -1).join(', ')}, & ${names.at(-1)}`
  }
}

function itemText(styleId: string, item: CitedItem): string {
  const { source, number, pages, label = 'page', suppressAuthor, suppressYear, suppressTitle } = item
  if (isEmptyCitationItem(source)) {
    return styleId === 'ieee' ? String(number) : styleId === 'harvard' ? 'Anon., n.d.' : source.id
  }
  const place = pages && `${LOCATOR_LABELS[label] ?? label} ${pages}`
  const known = normalizeCitationSource(source)
  // It stands where there is no author.
  const entry = suppressTitle ? { ...known, title: '' } : known
  const isLeftOut = styleId === 'harvard' || styleId === 'gb7714'
  const author = suppressAuthor ? (isLeftOut ? '' : entry.title) : authorPart(styleId, entry)
  const year = suppressYear ? '' : citationYear(entry) || (styleId === 'gb7714' ? '' : NO_DATE)
  switch (styleId) {
    case 'ieee':
      return joined(', ', String(number), place)
    case 'mla':
      return joined(' ', author, label === 'page' ? pages : place)
    case 'chicago':
    case 'turabian':
      return joined(', ', joined(' ', author, year), label === 'page' ? pages : place)
    case 'gb7714':
      return joined(' ', joined(', ', author, year), place)
    default:
      return joined(', ', author, year, place)
  }
}

/** Words around an item stand apart from it; marks such as a comma or an opening bracket don't. */
function wrapped(text: string, { prefix = '', suffix = '' }: CitedItem): string {
  const before = prefix && !/[\s([{"“‘«]$/.test(prefix) ? `${prefix} ` : prefix
  const after = /^[^\s,;.:)\]}"”’»]/.test(suffix) ? ` ${suffix}` : suffix
  return before + text + after
}

/** The text of a citation: all its sources in one pair of brackets. */
export function formatCitationCluster(styleId: string, items: readonly CitedItem[]): string {
  const texts = items.map((item) => {
    const text = itemText(styleId, item)
    return styleId === 'ieee' ? text : wrapped(text, item)
  })
  if (styleId === 'ieee') return `[${texts.join(', ')}]`
  return `(${texts.join(styleId === 'chicago' || styleId === 'turabian' ? ', ' : '; ')})`
}
