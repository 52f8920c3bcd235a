/*
 * Reads the bibliography part of a document into citation sources with the field names of the
 * citation style language. The text is parsed and accepted by its root element; each source below
 * it is then converted by readSource, which draws on the tables for kinds, texts and containers
 * and on the helpers for names and dates. Fields without a value are left out rather than set to
 * something empty. readCitationLibrary adds the chosen citation style, matched by its name or file
 * name.
 */
import { type CitationName, type CitationLibrary, type CitationSource, findCitationStyle } from '@/word/model'
import { childOf, parseElement, type XmlElement } from '../xml/element'

/** Works that a document cites, as the package keeps them. */

export const SOURCES_NAMESPACES: ReadonlySet<string> = new Set([
  'http://schemas.openxmlformats.org/officeDocument/2006/bibliography',
  'http://purl.oclc.org/ooxml/officeDocument/bibliography',
])

/** The format's kinds of works with those of the citation style language; of two that share one, the first counts. */
export const SOURCE_TYPES: readonly (readonly [element: string, type: string])[] = [
  ['Book', 'book'],
  ['BookSection', 'chapter'],
  ['JournalArticle', 'article-journal'],
  ['ArticleInAPeriodical', 'article-magazine'],
  ['ArticleInAPeriodical', 'article-newspaper'],
  ['ConferenceProceedings', 'paper-conference'],
  ['Report', 'report'],
  ['InternetSite', 'webpage'],
  ['DocumentFromInternetSite', 'webpage'],
  ['Patent', 'patent'],
  ['Film', 'motion_picture'],
  ['SoundRecording', 'song'],
  ['Interview', 'interview'],
  ['Case', 'legal_case'],
  ['Art', 'graphic'],
  ['Misc', 'document'],
]

/** Texts that have an element of their own. */
export const SOURCE_TEXTS: readonly (readonly [element: string, field: string])[] = [
  ['Title', 'title'],
  ['Volume', 'volume'],
  ['Issue', 'issue'],
  ['Pages', 'page'],
  ['Publisher', 'publisher'],
  ['City', 'publisher-place'],
  ['Edition', 'edition'],
  ['DOI', 'DOI'],
  ['URL', 'URL'],
  ['StandardNumber', 'ISBN'],
]

/** The element that names what a work stands in; the first one fits every kind. */
export const CONTAINERS: Readonly<Record<string, readonly string[]>> = {
  BookSection: ['BookTitle'],
  JournalArticle: ['JournalName'],
  ArticleInAPeriodical: ['PeriodicalTitle'],
  ConferenceProceedings: ['ConferenceName'],
  InternetSite: ['InternetSiteTitle'],
  DocumentFromInternetSite: ['InternetSiteTitle'],
}
/**
 * The set removes the title that both kinds of internet sources share. The order matters, as
 * readSource takes the first of these elements that has a text, whatever the kind of work.
 */
export const ALL_CONTAINERS = [...new Set(Object.values(CONTAINERS).flat()), 'PublicationTitle']

/**
 * Blank text counts as missing, so callers need a single test for both.
 */
const textOf = (element: XmlElement, name: string): string | undefined =>
  childOf(element, `b:${name}`)?.text.trim() || undefined

/**
 * An organisation's name takes the place of any list of people. A missing element gives an empty
 * list.
 */
function readNames(element: XmlElement | undefined): CitationName[] {
  const corporate = element && textOf(element, 'Corporate')
  if (corporate) return [{ literal: corporate }]
  const people = childOf(element, 'b:NameList')?.children ?? []
  return people.map((person) => {
    // First and middle names are joined to one: "Ada" and "M." give "Ada M.", and a missing one
    // leaves no stray space.
    const given = [textOf(person, 'First'), textOf(person, 'Middle')].filter(Boolean).join(' ')
    const family = textOf(person, 'Last')
    return { ...(family && { family }), ...(given && { given }) }
  })
}

const MONTHS = 'jan feb mar apr may jun jul aug sep oct nov dec'.split(' ')

/**
 * Accepts 1 to 12 or a name, of which the first three letters count in any case: "September" is
 * found at position 8 and gives 9. Anything else gives undefined.
 */
function monthOf(text: string | undefined): number | undefined {
  const number = Number(text)
  if (number >= 1 && number <= 12) return number
  const index = text ? MONTHS.indexOf(text.slice(0, 3).toLowerCase()) : -1
  return index < 0 ? undefined : index + 1
}

function readDate(element: XmlElement, suffix: string) {
  const year = textOf(element, `Year${suffix}`)
  if (!year) return undefined
  // A year that isn't one to four digits, such as "in press", is kept as written, without month
  // and day.
  if (!/^\d{1,4}$/.test(year)) return { literal: year }
  const month = monthOf(textOf(element, `Month${suffix}`))
  const day = Number(textOf(element, `Day${suffix}`))
  // The parts are told apart by position, so a day without a month has to be dropped. Year 2020,
  // month 5 and day 40 give [2020, 5].
  const parts = [Number(year), ...(month ? [month] : []), ...(month && day > 0 && day < 32 ? [day] : [])]
  return { 'date-parts': [parts] }
}

export function readSource(element: XmlElement): CitationSource {
  const kind = textOf(element, 'SourceType')
  // The outer element holds all roles; the author proper is a child of it with the same name.
  const roles = childOf(element, 'b:Author')
  // Roles are not merged: the first in the given order that has names wins, so an inventor counts
  // when there is no author.
  const role = (...names: readonly string[]) =>
    names.map((name) => readNames(childOf(roles, `b:${name}`))).find((names) => names.length > 0)
  const author = role('Author', 'Inventor', 'Artist', 'Interviewee', 'Director', 'Performer', 'Composer', 'Writer')
  const editor = role('Editor', 'BookAuthor')
  const container = ALL_CONTAINERS.map((name) => textOf(element, name)).find(Boolean)
  const issued = readDate(element, '')
  const accessed = readDate(element, 'Accessed')
  const texts = SOURCE_TEXTS.flatMap(([name, field]) => {
    const text = textOf(element, name)
    return text ? [[field, text]] : []
  })
  // A kind that is unknown or missing becomes 'document'. An article in a periodical becomes
  // 'article-magazine', the first of its two pairs.
  return {
    id: textOf(element, 'Tag') ?? '',
    type: SOURCE_TYPES.find(([name]) => name === kind)?.[1] ?? 'document',
    ...(author && { author }),
    ...(editor && { editor }),
    ...Object.fromEntries(texts),
    ...(container && { 'container-title': container }),
    ...(issued && { issued }),
    ...(accessed && { accessed }),
  }
}

/** The root of a sources part; nothing for other texts. */
export function sourcesElement(text: string): XmlElement | undefined {
  // A text that can't be parsed is treated like one with another root.
  try {
    const root = parseElement(text)
    return root.name === 'b:Sources' ? root : undefined
  } catch {
    return undefined
  }
}

/** The works that a sources part lists; null when the text is none. */
export function parseWordSources(text: string): readonly CitationSource[] | null {
  const root = sourcesElement(text)
  // A sources part without works gives an empty list, which callers can tell from null.
  return root ? root.children.filter(({ name }) => name === 'b:Source').map(readSource) : null
}

export function readCitationLibrary(text: string): CitationLibrary | undefined {
  const root = sourcesElement(text)
  if (!root) return undefined
  const { SelectedStyle: file = '', StyleName: name = '' } = root.attributes
  // Reduces a path with either kind of slash to its file name in lower case: "\Styles\GB.XSL"
  // becomes "gb.xsl", whose leading letters are then looked up as "gb7714".
  const selected = file.toLowerCase().replace(/^.*[\\/]/, '')
  // Newer editions of a style have newer file names, but keep its name in front.
  const known =
    findCitationStyle(name) ?? findCitationStyle(/^[a-z]+/.exec(selected)?.[0].replace(/^gb$/, 'gb7714') ?? '')
  // A style that isn't known keeps the name the file gives it, so the choice isn't lost. With no
  // name either, the library has no styleId.
  const styleId = known?.id ?? (selected.startsWith('apa') ? 'apa' : name || undefined)
  // This parses the text again. As the root was found above, the fallback to an empty list just
  // satisfies the type.
  return { ...(styleId && { styleId }), sources: parseWordSources(text) ?? [] }
}
