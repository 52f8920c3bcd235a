/*
 * Recognises a reference file by its content and reads it into citation sources with the field
 * names of CSL. The BibTeX and RIS readers split the text into entries, translate kinds and fields
 * through the tables beside them and leave the splitting of names to `readNames`. Ids come out as
 * the file has them, so they can be empty or occur twice, and whoever adds the sources to a list
 * has to settle that. A separate comparison tells whether two sources are the same work.
 */
import type { CitationSource } from '@/word/model'
import { readNames } from './source-draft'

/** Sources out of a file of another program: CSL JSON, BibTeX or RIS. Nothing when it is none of these. */
export function parseCitationSources(file: string): readonly CitationSource[] | undefined {
  const text = file.replace(/^\uFEFF/, '').trim()
  // Text that begins like JSON is read as nothing else: if it doesn't parse, the result is
  // undefined, and the other formats aren't tried.
  if (/^[[{]/.test(text)) return readCslJson(text)
  if (/^@\w+\s*[{(]/m.test(text)) return readBibTex(text)
  if (/^TY {2}- /m.test(text)) return readRis(text)
  return undefined
}

function readCslJson(text: string): readonly CitationSource[] | undefined {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    return undefined
  }
  // Takes an array, an object with an `items` array, or a single item, which is wrapped in a list
  // of one.
  const items = Array.isArray(value) ? value : ((value as { items?: unknown }).items ?? [value])
  if (!Array.isArray(items)) return undefined
  const isItem = (item: unknown): item is CitationSource =>
    typeof item === 'object' && item !== null && ('title' in item || 'author' in item || 'type' in item)
  // Entries without a title, author or type are dropped silently. Numeric ids become strings, and
  // a missing one becomes the empty string.
  return items.filter(isItem).map((item) => ({ ...item, id: String(item.id ?? '') }))
}

const BIBTEX_TYPES: Readonly<Record<string, string>> = {
  article: 'article-journal',
  book: 'book',
  inbook: 'chapter',
  incollection: 'chapter',
  inproceedings: 'paper-conference',
  conference: 'paper-conference',
  techreport: 'report',
  online: 'webpage',
  www: 'webpage',
}
const BIBTEX_FIELDS: Readonly<Record<string, string>> = {
  title: 'title',
  journal: 'container-title',
  journaltitle: 'container-title',
  booktitle: 'container-title',
  publisher: 'publisher',
  institution: 'publisher',
  address: 'publisher-place',
  location: 'publisher-place',
  volume: 'volume',
  number: 'issue',
  edition: 'edition',
  pages: 'page',
  doi: 'DOI',
  url: 'URL',
}

const ACCENTS: Readonly<Record<string, string>> = {
  '"': '\u0308',
  "'": '\u0301',
  '`': '\u0300',
  '^': '\u0302',
  '~': '\u0303',
}

/**
 * Accents are resolved before the braces go, since a brace may enclose the letter: `M{\"u}ller`
 * becomes "u" with a combining mark, and NFC then joins the two into "ü". Runs of hyphens turn
 * into an en dash, so "12--18" reads "12–18".
 */
const plainTex = (text: string) =>
  text
    .replace(/\\(["'`^~])\s*\{?([A-Za-z])\}?/g, (_, accent: string, letter: string) => letter + ACCENTS[accent]!)
    .replace(/\\([&%$#_])/g, '$1')
    .replace(/[{}]/g, '')
    .replace(/--+/g, '–')
    .replace(/\s+/g, ' ')
    .normalize('NFC')
    .trim()

/** The end of a value that begins at `start`: braces pair up, quotes end at the next one outside of braces. */
function valueEnd(text: string, start: number): number {
  const quoted = text[start] === '"'
  let depth = 0
  for (let at = quoted ? start + 1 : start; at < text.length; at++) {
    const letter = text[at]
    // Skips the escaped character, so that `\{` or `\"` neither nests nor ends the value.
    if (letter === '\\') at++
    else if (letter === '{') depth++
    else if (letter === '}' && --depth <= 0 && !quoted) return depth < 0 ? at : at + 1
    else if (letter === '"' && quoted && depth === 0) return at + 1
    else if (letter === ',' && depth === 0 && !quoted) return at
  }
  // A value that isn't closed runs to the end of the text.
  return text.length
}

function readBibTex(text: string): CitationSource[] {
  const sources: CitationSource[] = []
  for (const entry of text.matchAll(/@(\w+)\s*[{(]\s*([^,\s]*)\s*,/g)) {
    const [head, kind, key] = entry
    if (/^(?:comment|preamble|string)$/i.test(kind!)) continue
    const fields: Record<string, string> = {}
    let at = entry.index + head.length
    // Reads one `name = value` after the other, with `at` moving behind each value. The loop ends
    // where no further name follows, usually at the closing brace of the entry.
    for (;;) {
      const name = /^\s*,?\s*([\w-]+)\s*=\s*/.exec(text.slice(at, at + 200))
      if (!name) break
      const start = at + name[0].length
      at = valueEnd(text, start)
      // Quotes around the value go here, braces in `plainTex`. A field that is given twice keeps
      // its last value.
      fields[name[1]!.toLowerCase()] = plainTex(text.slice(start, at).replace(/^"|"$/g, ''))
    }
    // `readNames` splits at semicolons, so the "and" between BibTeX names is turned into one
    // first.
    const names = (value: string | undefined) => (value ? readNames(value.replace(/\s+and\s+/g, ';')) : undefined)
    // Without `year`, the first four characters of `date` count: "2019-05" gives 2019. With
    // neither, the result is NaN, and `issued` is left out below.
    const year = Number(fields.year ?? fields.date?.slice(0, 4))
    const [author, editor] = [names(fields.author), names(fields.editor)]
    // Where several names lead to one field, the later row of the table wins: `booktitle` replaces
    // `journal`.
    const known = Object.entries(BIBTEX_FIELDS).flatMap(([from, to]) => (fields[from] ? [[to, fields[from]]] : []))
    sources.push({
      ...Object.fromEntries(known),
      id: key ?? '',
      type: BIBTEX_TYPES[kind!.toLowerCase()] ?? 'document',
      ...(author && { author }),
      ...(editor && { editor }),
      ...(Number.isInteger(year) && year > 0 && { issued: { 'date-parts': [[year]] } }),
    })
  }
  return sources
}

const RIS_TYPES: Readonly<Record<string, string>> = {
  BOOK: 'book',
  CHAP: 'chapter',
  JOUR: 'article-journal',
  NEWS: 'article-newspaper',
  CONF: 'paper-conference',
  CPAPER: 'paper-conference',
  RPRT: 'report',
  ELEC: 'webpage',
}
const RIS_FIELDS: Readonly<Record<string, string>> = {
  TI: 'title',
  T1: 'title',
  JO: 'container-title',
  JF: 'container-title',
  T2: 'container-title',
  PB: 'publisher',
  CY: 'publisher-place',
  VL: 'volume',
  IS: 'issue',
  ET: 'edition',
  DO: 'DOI',
  UR: 'URL',
}

/**
 * Cuts the text at the `ER` lines, turns each record into pairs of tag and value, and drops pieces
 * without a `TY` line, such as the rest behind the last record.
 */
function readRis(text: string): CitationSource[] {
  return text
    .split(/^ER {2}-.*$/m)
    .map((record) =>
      [...record.matchAll(/^([A-Z][A-Z0-9]) {2}- ?(.*)$/gm)].map(([, tag, value]) => [tag!, value!.trim()] as const),
    )
    .filter((lines) => lines.some(([tag]) => tag === 'TY'))
    .map((lines) => {
      // The order of the lines in the record decides, not that of the arguments; empty values are
      // passed over.
      const first = (...tags: string[]) => lines.find(([tag, value]) => tags.includes(tag) && value)?.[1]
      const author = lines.filter(([tag]) => tag === 'AU' || tag === 'A1').flatMap(([, name]) => readNames(name))
      const [year, month, day] = (first('PY', 'Y1', 'DA') ?? '').split('/').map(Number)
      // Keeps the parts before the first missing one: "2020//" gives [2020]. When none is missing,
      // `findIndex` returns -1, which `>>> 0` turns into a huge number, so the slice keeps all
      // three.
      const date = [year, month, day].slice(0, [year, month, day].findIndex((part) => !part) >>> 0)
      const pages = [first('SP'), first('EP')].filter(Boolean).join('–')
      // The pairs are reversed below, so here the earlier row of the table wins: `TI` over `T1`,
      // and `JO` over `T2`.
      const known = Object.entries(RIS_FIELDS).flatMap(([from, to]) => (first(from) ? [[to, first(from)]] : []))
      return {
        ...Object.fromEntries(known.reverse()),
        id: first('ID') ?? '',
        type: RIS_TYPES[first('TY') ?? ''] ?? 'document',
        ...(author.length > 0 && { author }),
        ...(pages && { page: pages }),
        ...(date.length > 0 && { issued: { 'date-parts': [date as number[]] } }),
      }
    })
}

const plain = (value: unknown) =>
  String(value ?? '')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, '')

/** The same DOI, or the same title where one of them has none. */
export function isSameSource(a: CitationSource, b: CitationSource): boolean {
  const [one, other] = [plain(a.DOI), plain(b.DOI)]
  if (one && other) return one === other
  // Two sources without a title don't count as the same.
  return plain(a.title) !== '' && plain(a.title) === plain(b.title)
}
