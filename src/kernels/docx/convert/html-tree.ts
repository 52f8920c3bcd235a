/*
 * Decodes the bytes of a page and parses its text into a tree of elements and strings. The parser
 * scans for tags with one pattern and keeps a stack of open elements; text and new elements go
 * into the innermost one. A start tag may first close elements whose end tags were left out, and
 * an end tag closes everything inside its element too. Character references are resolved on the
 * way, except in raw content such as scripts and styles.
 */
import { decodeLeniently, markedEncoding, normalizeEncodingName } from '@/text/encodings'

export interface HtmlElement {
  /** In lower case. */
  readonly name: string
  readonly attributes: Readonly<Record<string, string>>
  readonly children: readonly HtmlNode[]
}

/** An element, or text with its character references resolved. */
export type HtmlNode = HtmlElement | string

/**
 * Children can be added while the parser has the element open; readers get the read-only view.
 */
interface OpenElement extends HtmlElement {
  readonly children: HtmlNode[]
}

/**
 * These have no content, so they never go on the stack and need no end tag.
 */
const VOID = new Set('area base br col embed hr img input link meta param source track wbr'.split(' '))
/**
 * Markup inside these isn't read as tags; their content runs to their own end tag.
 */
const RAW = new Set(['script', 'style', 'textarea', 'title', 'xmp', 'noembed', 'noframes', 'iframe'])

const BLOCKS =
  'address article aside blockquote center details div dl dir fieldset figure footer form h1 h2 h3 h4 h5 h6 header hr ' +
  'main menu nav ol p pre section table ul'

/** Elements that end where one of these begins, up to the element that bounds the search. */
const ENDED_BY: Readonly<Record<string, { readonly starts: ReadonlySet<string>; readonly within: string }>> = {
  p: { starts: new Set(BLOCKS.split(' ')), within: 'td th table button body' },
  li: { starts: new Set(['li']), within: 'ul ol menu' },
  dt: { starts: new Set(['dt', 'dd']), within: 'dl' },
  dd: { starts: new Set(['dt', 'dd']), within: 'dl' },
  td: { starts: new Set(['td', 'th', 'tr', 'tbody', 'thead', 'tfoot']), within: 'table' },
  th: { starts: new Set(['td', 'th', 'tr', 'tbody', 'thead', 'tfoot']), within: 'table' },
  tr: { starts: new Set(['tr', 'tbody', 'thead', 'tfoot']), within: 'table' },
  tbody: { starts: new Set(['tbody', 'thead', 'tfoot']), within: 'table' },
  thead: { starts: new Set(['tbody', 'thead', 'tfoot']), within: 'table' },
  option: { starts: new Set(['option', 'optgroup']), within: 'select' },
}

/** Deeper elements count as part of those that enclose them. */
const DEEPEST = 200

/** Reads HTML as browsers do: nothing is refused, missing ends are added. */
export function parseHtml(source: string): HtmlElement {
  const root: OpenElement = { name: '#root', attributes: {}, children: [] }
  // The root stays at index 0. Searches through the stack stop above it, so there is an element to
  // add to at any time.
  const open = [root]
  const addText = (text: string) => {
    if (text !== '') open.at(-1)!.children.push(decodeHtmlText(text))
  }
  // Matches comments, declarations and tags. An unclosed comment runs to the end of the source,
  // and a quoted value may contain ">". A "<" without a letter, slash, "!" or "?" behind it
  // matches nothing and stays text, as in "a < b".
  const tag = /<(?:!--[\s\S]*?(?:-->|$)|[!?][^>]*>?|(\/?)([a-z][^\s/>]*)((?:[^>"']|"[^"]*"|'[^']*')*)>?)/gi
  let at = 0
  for (let match = tag.exec(source); match; match = tag.exec(source)) {
    addText(source.slice(at, match.index))
    at = tag.lastIndex
    const [, slash, written, attributes = ''] = match
    // Comments and declarations have no name and leave nothing in the tree.
    if (written === undefined) continue
    const name = written.toLowerCase()
    if (slash) {
      // The nearest open element of that name ends, with all inside it: </b> after <b><i> ends
      // both. An end tag without a start is ignored, but for br and p, which give an empty element
      // as in browsers.
      const index = open.findLastIndex((element) => element.name === name)
      if (index > 0) open.length = index
      else if (name === 'br' || name === 'p') open.at(-1)!.children.push({ name, attributes: {}, children: [] })
      continue
    }
    // This has to come before the push below, or a second li would land inside the first.
    closeImplied(open, name)
    const element: OpenElement = { name, attributes: readAttributes(attributes), children: [] }
    open.at(-1)!.children.push(element)
    if (VOID.has(name)) continue
    if (RAW.has(name)) {
      const end = new RegExp(`</${name}[^>]*>`, 'gi')
      end.lastIndex = at
      const found = end.exec(source)
      // Without an end tag the index is undefined, and the text runs to the end of the source.
      const text = source.slice(at, found?.index)
      if (text) element.children.push(name === 'title' || name === 'textarea' ? decodeHtmlText(text) : text)
      // The tag pattern must go on behind the raw content, or it would find tags within it.
      at = tag.lastIndex = found ? end.lastIndex : source.length
    } else if (open.length < DEEPEST && !attributes.trimEnd().endsWith('/')) open.push(element)
  }
  addText(source.slice(at))
  return root
}

function closeImplied(open: OpenElement[], name: string): void {
  // Goes from the innermost element outwards. For <ul><li>a<li>b the second li ends the first and
  // the search stops at ul, so an item around a nested list stays open.
  for (let index = open.length - 1; index > 0; index--) {
    const one = open[index]!.name
    const rule = ENDED_BY[one]
    if (rule?.starts.has(name)) {
      // Cutting the stack also closes what stood deeper, such as a b left open in a paragraph.
      open.length = index
      continue
    }
    if (Object.values(ENDED_BY).some(({ starts, within }) => starts.has(name) && within.split(' ').includes(one)))
      return
  }
}

function readAttributes(text: string): Record<string, string> {
  const attributes: Record<string, string> = {}
  for (const match of text.matchAll(/([^\s=/"']+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"']+)))?/g)) {
    const name = match[1]!.toLowerCase()
    // The first of two equal names wins, and one without a value gets an empty string. The check
    // looks at own properties only, so a name like "constructor" isn't taken for a duplicate.
    if (!Object.hasOwn(attributes, name)) attributes[name] = decodeHtmlText(match[2] ?? match[3] ?? match[4] ?? '')
  }
  return attributes
}

/** Names of the characters from 160 to 255. */
const LATIN =
  'nbsp iexcl cent pound curren yen brvbar sect uml copy ordf laquo not shy reg macr deg plusmn sup2 sup3 acute micro para ' +
  'middot cedil sup1 ordm raquo frac14 frac12 frac34 iquest Agrave Aacute Acirc Atilde Auml Aring AElig Ccedil Egrave ' +
  'Eacute Ecirc Euml Igrave Iacute Icirc Iuml ETH Ntilde Ograve Oacute Ocirc Otilde Ouml times Oslash Ugrave Uacute Ucirc ' +
  'Uuml Yacute THORN szlig agrave aacute acirc atilde auml aring aelig ccedil egrave eacute ecirc euml igrave iacute icirc ' +
  'iuml eth ntilde ograve oacute ocirc otilde ouml divide oslash ugrave uacute ucirc uuml yacute thorn yuml'

/**
 * The place in the list gives the code: copy is at index 9, so 169. Names differ by case, as
 * Agrave and agrave do.
 */
const NAMED: ReadonlyMap<string, string> = new Map([
  ...LATIN.split(' ').map((name, index) => [name, String.fromCharCode(160 + index)] as const),
  ...Object.entries({
    amp: '&',
    lt: '<',
    gt: '>',
    quot: '"',
    apos: "'",
    ensp: '\u2002',
    emsp: '\u2003',
    thinsp: '\u2009',
    zwnj: '\u200C',
    zwj: '\u200D',
    ndash: '–',
    mdash: '—',
    lsquo: '‘',
    rsquo: '’',
    sbquo: '‚',
    ldquo: '“',
    rdquo: '”',
    bdquo: '„',
    dagger: '†',
    Dagger: '‡',
    bull: '•',
    hellip: '…',
    permil: '‰',
    prime: '′',
    Prime: '″',
    lsaquo: '‹',
    rsaquo: '›',
    euro: '€',
    trade: '™',
    larr: '←',
    uarr: '↑',
    rarr: '→',
    darr: '↓',
    harr: '↔',
    minus: '−',
    infin: '∞',
    ne: '≠',
    le: '≤',
    ge: '≥',
    asymp: '≈',
    sum: '∑',
    radic: '√',
    OElig: 'Œ',
    oelig: 'œ',
    Scaron: 'Š',
    scaron: 'š',
  }),
])

function decodeHtmlText(text: string): string {
  if (!text.includes('&')) return text
  return text.replace(/&(?:#x([0-9a-f]+)|#(\d+)|([a-z][a-z0-9]*));?/gi, (whole, hex, decimal, name) => {
    // An unknown name stays as written, with its ampersand.
    if (name) return NAMED.get(name) ?? whole
    const code = hex ? parseInt(hex, 16) : Number(decimal)
    // Zero, halves of surrogate pairs and numbers beyond Unicode become the replacement character.
    const isCharacter = code > 0 && code <= 0x10ffff && (code < 0xd800 || code > 0xdfff)
    // Numbers from 128 to 159 mean what Windows shows for these bytes.
    if (code >= 128 && code < 160) return decodeLeniently(Uint8Array.of(code), 'windows-1252')
    return isCharacter ? String.fromCodePoint(code) : '\uFFFD'
  })
}

/** The text of a page, by its mark, what it says of itself, or else as UTF-8. */
export function decodeHtml(bytes: Uint8Array): string {
  const marked = markedEncoding(bytes)
  // The encoding isn't known yet, but a single-byte reading shows the plain letters of a charset
  // declaration near the start.
  const head = decodeLeniently(bytes.subarray(0, 2048), 'windows-1252')
  const named = /charset\s*=\s*["']?([\w-]+)/i.exec(head)?.[1]
  let encoding = marked ?? 'utf-8'
  // A byte order mark outranks what the page says of itself.
  if (!marked && named) {
    try {
      encoding = normalizeEncodingName(named)
    } catch {
      // A name that nobody knows says nothing.
    }
  }
  // The mark itself is no text, so it is removed if decoding left it in.
  return decodeLeniently(bytes, encoding).replace(/^\uFEFF/, '')
}
