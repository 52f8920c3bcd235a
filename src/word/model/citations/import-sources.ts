/*
 * Turns the text of a citation file into sources with CSL field names, and tells whether two such
 * sources are the same work. `readCitationList` picks the format from the first character or a
 * marker line and hands the text to one reader. The BibTeX and RIS readers gather raw fields by
 * name or tag, then map them through a type table, `dateOf` and `present`; CSL JSON items pass
 * through nearly as they are. Unrecognised text gives undefined, not an error.
 */
import { citationNameOf, parseEndnoteXmlSources } from './endnote'
import type { CitationDate, CitationName, CitationSource } from './source'

export type CitationListFormat = 'csl-json' | 'word' | 'endnote-xml' | 'bibtex' | 'ris'

export interface CitationList {
  readonly format: CitationListFormat
  readonly items: readonly CitationSource[]
}

type Fields = Readonly<Record<string, string | undefined>>

/**
 * Drops undefined and empty strings, so a field that the file lacks is an absent key and not an
 * empty one. Null and 0 would stay.
 */
const present = (fields: Readonly<Record<string, unknown>>) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined && value !== ''))

const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']

/** Parts count as long as those before them are known. */
function dateOf(year = '', month = '', day = ''): CitationDate | undefined {
  // Three letters are enough, so "March" and "mar." both give 3. An unknown name gives -1 + 1 = 0,
  // which lets the month be tried as a number.
  const named = MONTHS.indexOf(month.trim().slice(0, 3).toLowerCase()) + 1
  const parts = [Number.parseInt(year, 10), named || Number.parseInt(month, 10), Number.parseInt(day, 10)]
  // A part that is NaN or 0 cuts the list there: 2020, no month, day 5 leaves [2020]. When all
  // three are good, `findIndex` gives -1, which `>>> 0` turns into 4294967295, so `slice` keeps
  // everything; a plain -1 would drop the day.
  const known = parts.slice(0, parts.findIndex((part) => !(part > 0)) >>> 0)
  if (known.length > 0) return { 'date-parts': [known] }
  return year.trim() ? { literal: year.trim() } : undefined
}

function readCslJson(text: string): CitationSource[] | undefined {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    return undefined
  }
  const { items } = (value ?? {}) as { readonly items?: unknown }
  // Takes a bare array, an object with an `items` array, or a single object as a list of one.
  const list: readonly unknown[] = Array.isArray(value) ? value : Array.isArray(items) ? items : [value]
  return list
    .filter(
      (item): item is Readonly<Record<string, unknown>> =>
        typeof item === 'object' && item !== null && !Array.isArray(item),
    )
    .map((item) => ({ ...item, id: String(item['id'] ?? ''), type: String(item['type'] ?? 'document') }))
}

const BIBTEX_TYPES: Readonly<Record<string, string>> = {
  article: 'article-journal',
  book: 'book',
  booklet: 'book',
  inbook: 'chapter',
  incollection: 'chapter',
  inproceedings: 'paper-conference',
  conference: 'paper-conference',
  proceedings: 'book',
  techreport: 'report',
  report: 'report',
  phdthesis: 'thesis',
  mastersthesis: 'thesis',
  thesis: 'thesis',
  online: 'webpage',
  www: 'webpage',
}

/** Marks that a letter gets by a sign, and by a letter. */
const ACCENTS: Readonly<Record<string, string>> = {
  '"': '\u0308',
  "'": '\u0301',
  '`': '\u0300',
  '^': '\u0302',
  '~': '\u0303',
  '=': '\u0304',
  '.': '\u0307',
  c: '\u0327',
  d: '\u0323',
  H: '\u030b',
  k: '\u0328',
  r: '\u030a',
  u: '\u0306',
  v: '\u030c',
}

const SIGNS: Readonly<Record<string, string>> = {
  aa: 'å',
  AA: 'Å',
  ae: 'æ',
  AE: 'Æ',
  oe: 'œ',
  OE: 'Œ',
  o: 'ø',
  O: 'Ø',
  l: 'ł',
  L: 'Ł',
  ss: 'ß',
  i: 'i',
  j: 'j',
  textendash: '–',
  textemdash: '—',
  textquoteleft: '‘',
  textquoteright: '’',
  ldots: '…',
  dots: '…',
}

/**
 * A combining mark goes behind its letter. Both patterns that use this capture only keys of
 * `ACCENTS`, so the lookup finds a mark.
 */
const accented = (_: string, accent: string, letter: string) => letter + ACCENTS[accent]!

/**
 * The order counts. Signs come before accents, so `\'{\i}` can become í. Accents come before the
 * step that strips commands in front of a brace, or `\c{c}` would lose its mark, and before `~`
 * becomes a space. Braces go only after the patterns that look for them. NFC then joins letter and
 * mark into one character.
 */
const plainTex = (text: string) =>
  text
    .replace(/\\([A-Za-z]+)(?:\{\}|\s+(?!$))?/g, (whole, name: string) => SIGNS[name] ?? whole)
    .replace(/\\(["'`^~=.])\s*\{?([A-Za-z])\}?/g, accented)
    .replace(/\\([cdHkruv])(?:\s+|\s*\{)([A-Za-z])\}?/g, accented)
    .replace(/\\[A-Za-z]+\s*(?=\{)/g, '')
    .replace(/\\([&%$#_])/g, '$1')
    .replace(/[{}]/g, '')
    .replace(/(?:\s|~)+/g, ' ')
    .normalize('NFC')
    .trim()

/** Addresses have signs of their own. */
const plainAddress = (text: string) => text.replace(/\\([&%$#_~])/g, '$1').replace(/[{}\s]/g, '')

/** The end of a value that begins at `start`: braces pair up, quotes end at the next one outside of braces. */
function valueEnd(text: string, start: number): number {
  const quoted = text[start] === '"'
  let depth = 0
  // Depth tells what ended the value. A braced one is back at 0 and its brace is included; a bare
  // one such as `2020}` meets the brace of the entry at -1, which stays unread. Quoted text only
  // tracks depth, so a quote inside braces doesn't end it.
  for (let at = quoted ? start + 1 : start; at < text.length; at++) {
    const letter = text[at]
    if (letter === '\\') at++
    else if (letter === '{') depth++
    else if (letter === '}' && --depth <= 0 && !quoted) return depth < 0 ? at : at + 1
    else if (letter === '"' && quoted && depth === 0) return at + 1
    else if (letter === ',' && depth === 0 && !quoted) return at
  }
  return text.length
}

/** Names parted by "and"; one in braces is an organisation's. */
const bibtexNames = (value: string | undefined): CitationName[] | undefined => {
  // Needs the raw value, since `plainTex` would remove the braces that mark an organisation.
  const names = (value ?? '')
    .split(/\s+and\s+/i)
    .map((name) => name.trim())
    .filter(Boolean)
    .map((name) => (/^\{.*\}$/.test(name) ? { literal: plainTex(name) } : citationNameOf(plainTex(name))))
  return names.length > 0 ? names : undefined
}

function readBibtex(text: string): CitationSource[] {
  const sources: CitationSource[] = []
  for (const entry of text.matchAll(/@(\w+)\s*[{(]\s*([^,\s{}()]*)\s*(?=,|[})])/g)) {
    const [head, kind, id] = entry as unknown as readonly [string, string, string]
    if (/^(?:comment|preamble|string)$/i.test(kind)) continue
    const raw: Record<string, string> = {}
    let at = entry.index + head.length
    for (;;) {
      // Only the next 200 characters are searched for a field name, with or without a comma before
      // it. The first text that isn't `name =`, such as the closing brace of the entry, ends the
      // loop.
      const name = /^\s*,?\s*([\w-]+)\s*=\s*/.exec(text.slice(at, at + 200))
      if (!name) break
      const start = at + name[0].length
      at = valueEnd(text, start)
      const value = text.slice(start, at).trim()
      // One pair of delimiters comes off, so `{{Some Group}}` keeps the inner braces that
      // `bibtexNames` looks for. A repeated field overwrites the earlier one.
      raw[name[1]!.toLowerCase()] = /^(?:\{.*\}|".*")$/s.test(value) ? value.slice(1, -1) : value
    }
    const fields: Fields = Object.fromEntries(Object.entries(raw).map(([name, value]) => [name, plainTex(value)]))
    // A `year` wins over `date`; "2021-05-03" gives year 2021 and month 5, and the day isn't used.
    const [year, month] = fields['year'] ? [fields['year'], fields['month']] : (fields['date'] ?? '').split('-')
    sources.push({
      ...present({
        author: bibtexNames(raw['author']),
        editor: bibtexNames(raw['editor']),
        title: fields['title'],
        'container-title': fields['journal'] || fields['journaltitle'] || fields['booktitle'],
        publisher: fields['publisher'] || fields['institution'] || fields['school'],
        'publisher-place': fields['address'] || fields['location'],
        volume: fields['volume'],
        issue: fields['number'] || fields['issue'],
        page: fields['pages']?.replace(/--+/g, '-'),
        edition: fields['edition'],
        DOI: plainAddress(raw['doi'] ?? ''),
        URL: plainAddress(raw['url'] ?? ''),
        ISBN: fields['isbn'],
        issued: dateOf(year, month),
      }),
      id,
      type: BIBTEX_TYPES[kind.toLowerCase()] ?? 'document',
    })
  }
  return sources
}

const RIS_TYPES: Readonly<Record<string, string>> = {
  BOOK: 'book',
  EBOOK: 'book',
  CHAP: 'chapter',
  ECHAP: 'chapter',
  JOUR: 'article-journal',
  EJOUR: 'article-journal',
  MGZN: 'article-magazine',
  NEWS: 'article-newspaper',
  CONF: 'paper-conference',
  CPAPER: 'paper-conference',
  RPRT: 'report',
  THES: 'thesis',
  ELEC: 'webpage',
  BLOG: 'post-weblog',
  PAT: 'patent',
}

function readRis(text: string): CitationSource[] {
  const records: Map<string, string[]>[] = []
  let record: Map<string, string[]> | undefined
  for (const line of text.split(/\r?\n/)) {
    const [, tag, value = ''] = /^([A-Z][A-Z0-9]) {2}- ?(.*)$/.exec(line) ?? []
    // The record goes into the list as it opens, so one without an `ER` line isn't lost. After
    // `ER`, lines are dropped until the next `TY`.
    if (tag === 'TY') records.push((record = new Map()))
    if (tag === 'ER') record = undefined
    if (tag && value.trim()) record?.set(tag, [...(record.get(tag) ?? []), value.trim()])
  }
  return records.map((values) => {
    // Ordered by the tags asked for, then by the file, so `first('PY', 'Y1', 'DA')` prefers `PY`
    // wherever it stands.
    const all = (...tags: readonly string[]) => tags.flatMap((tag) => values.get(tag) ?? [])
    const first = (...tags: readonly string[]) => all(...tags)[0]
    const type = RIS_TYPES[first('TY') ?? ''] ?? 'document'
    const names = (...tags: readonly string[]) => {
      const found = all(...tags).map(citationNameOf)
      return found.length > 0 ? found : undefined
    }
    const [year, month, day] = (first('PY', 'Y1', 'DA') ?? '').split('/')
    // 12 and 18 give "12-18"; a start alone stands by itself, and an end alone gives no pages.
    const [start, end] = [first('SP'), first('EP')]
    return {
      ...present({
        author: names('AU', 'A1'),
        editor: type === 'article-journal' ? undefined : names('ED', 'A2'),
        title: first('TI', 'T1', 'CT'),
        'container-title': first('JO', 'JF', 'T2', 'BT', 'JA'),
        volume: first('VL'),
        issue: first('IS'),
        page: start && end ? `${start}-${end}` : start,
        publisher: first('PB'),
        'publisher-place': first('CY', 'PP'),
        edition: first('ET'),
        DOI: first('DO'),
        URL: first('UR', 'L2'),
        ISBN: first('SN'),
        issued: dateOf(year, month, day),
      }),
      id: first('ID') ?? '',
      type,
    }
  })
}

/** Whether a text is a list of sources as Word keeps them, which the kernel reads. */
export const isWordSourceList = (text: string): boolean => /^\s*</.test(text) && /<(?:[\w.-]+:)?Sources[\s>]/.test(text)

/** Sources out of the file of another program. Nothing when it holds none that are known here. */
export function readCitationList(file: string): CitationList | undefined {
  const text = file.replace(/^\uFEFF/, '').trim()
  // Broken JSON ends here with undefined and isn't tried as another format. An empty array still
  // gives a list, with no items.
  if (/^[[{]/.test(text)) {
    const items = readCslJson(text)
    return items && { format: 'csl-json', items }
  }
  if (text.startsWith('<')) {
    return /<records?[\s>]/.test(text) ? { format: 'endnote-xml', items: parseEndnoteXmlSources(text) } : undefined
  }
  if (/^\s*@\w+\s*[{(]/m.test(text)) return { format: 'bibtex', items: readBibtex(text) }
  return /^TY {2}- /m.test(text) ? { format: 'ris', items: readRis(text) } : undefined
}

const plainDoi = (value: unknown) =>
  String(value ?? '')
    .trim()
    .toLowerCase()
    .replace(/^https?:\/\/(?:dx\.)?doi\.org\//, '')

const plainTitle = (value: unknown) =>
  String(value ?? '')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()

/** Whether two sources are the same work: by their DOIs, else by title, year and first author. */
export function isSameCitationSource(a: CitationSource, b: CitationSource): boolean {
  const [one, other] = [plainDoi(a['DOI']), plainDoi(b['DOI'])]
  if (one && other) return one === other
  // "The Cell: A Study", 2020, Smith gives `the cell a study|2020|smith`. A part that both sources
  // lack compares as equal; one that only one of them has keeps them apart.
  const keyOf = ({ title, issued, author }: CitationSource) => {
    const name = author?.[0]?.family ?? author?.[0]?.literal ?? ''
    return [plainTitle(title), issued?.['date-parts']?.[0]?.[0] ?? '', name.toLowerCase()].join('|')
  }
  // Without a title there is too little to compare, so two bare sources aren't the same.
  return plainTitle(a.title) !== '' && keyOf(a) === keyOf(b)
}
