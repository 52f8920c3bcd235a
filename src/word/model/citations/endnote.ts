/*
 * Reads EndNote XML into citation sources. Each record element is mapped on its own: path lookups
 * fetch the texts, names are split into family and given parts, and the kind of work is translated
 * through a table. The XML and name helpers are exported, and field-works.ts uses some of them for
 * EndNote data inside fields.
 */
import { parseXmlString } from '@/ooxml'
import type { CitationName, CitationSource } from './source'

/** The kinds of works by the names that EndNote gives them. */
const TYPES: Readonly<Record<string, string>> = {
  book: 'book',
  'edited book': 'book',
  'book section': 'chapter',
  'journal article': 'article-journal',
  'magazine article': 'article-magazine',
  'newspaper article': 'article-newspaper',
  'conference paper': 'paper-conference',
  'conference proceedings': 'paper-conference',
  report: 'report',
  thesis: 'thesis',
  'web page': 'webpage',
  blog: 'post-weblog',
  patent: 'patent',
}

/**
 * Joins the text of nested elements, so styled fragments within a title read as one string. A
 * missing element gives an empty string.
 */
export const textOfXml = (element: Element | undefined): string =>
  (element?.textContent ?? '').replace(/\s+/g, ' ').trim()

/** The first element along a path of names. */
export function xmlAt(element: Element, path: string): Element | undefined {
  let at: Element | undefined = element
  // Each step searches descendants at any depth and takes the first match without going back. If
  // the first "titles" has no "title", the result is undefined even when a later one has it.
  for (const name of path.split('/')) at = at?.getElementsByTagName(name)[0]
  return at
}

/** "Family, Given" or "Given Family"; a name of one word is a family's. */
export function citationNameOf(text: string): CitationName {
  const name = text.replace(/\s+/g, ' ').trim()
  const comma = name.indexOf(',')
  // "Lee, Mary Ann" and "Mary Ann Lee" both give family Lee, given Mary Ann. "Lee," gives a family
  // name alone.
  if (comma > 0) {
    const given = name.slice(comma + 1).trim()
    return { family: name.slice(0, comma).trim(), ...(given && { given }) }
  }
  const space = name.lastIndexOf(' ')
  return space < 0 ? { family: name } : { family: name.slice(space + 1), given: name.slice(0, space) }
}

function sourceOf(record: Element): CitationSource {
  // Tries the paths in order and returns the first non-empty text, so an empty element counts as
  // missing.
  const text = (...paths: readonly string[]) => {
    for (const path of paths) {
      const found = textOfXml(xmlAt(record, path))
      if (found) return found
    }
    return undefined
  }
  const names = (path: string) =>
    Array.from(xmlAt(record, path)?.getElementsByTagName('author') ?? [])
      .map(textOfXml)
      .filter(Boolean)
      .map(citationNameOf)
  // Table keys are lower case, hence the conversion. A missing or unlisted kind ends as
  // "document".
  const kind = xmlAt(record, 'ref-type')?.getAttribute('name')?.toLowerCase() ?? 'generic'
  const [author, editor] = [names('contributors/authors'), names('contributors/secondary-authors')]
  // parseInt reads leading digits, so "2020 Spring" gives 2020. Missing or unreadable years give
  // NaN, and the date is then left out.
  const year = Number.parseInt(text('dates/year') ?? '', 10)
  const fields: Readonly<Record<string, string | undefined>> = {
    title: text('titles/title'),
    'container-title': text('titles/secondary-title', 'periodical/full-title'),
    volume: text('volume'),
    issue: text('number'),
    page: text('pages'),
    publisher: text('publisher'),
    'publisher-place': text('pub-location'),
    edition: text('edition'),
    DOI: text('electronic-resource-num'),
    URL: text('urls/url'),
    ISBN: text('isbn'),
  }
  // Absent fields are omitted instead of being set to undefined; only id and type are present in
  // every result.
  return {
    id: text('rec-number') ?? '',
    type: TYPES[kind] ?? 'document',
    ...(author.length > 0 && { author }),
    ...(editor.length > 0 && { editor }),
    ...Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)),
    ...(Number.isInteger(year) && { issued: { 'date-parts': [[year]] } }),
  }
}

/** The works of an EndNote file; none when it can't be read. */
export function parseEndnoteXmlSources(xml: string): CitationSource[] {
  // One failure discards the whole file, not just a single record.
  try {
    return Array.from(parseXmlString(xml, true).getElementsByTagName('record')).map(sourceOf)
  } catch {
    return []
  }
}
