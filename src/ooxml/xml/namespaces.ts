import { XmlScanner } from './scanner'

const OFFICE = 'http://schemas.openxmlformats.org'
const STRICT = 'http://purl.oclc.org/ooxml'
const MICROSOFT = 'http://schemas.microsoft.com/office'

export const RELATIONSHIPS_NAMESPACE_URI = `${OFFICE}/package/2006/relationships`
export const CONTENT_TYPES_NAMESPACE_URI = `${OFFICE}/package/2006/content-types`

/**
 * All namespaces of office documents by their customary prefix; where both dialects of the standard have one, that of
 * the strict dialect comes second. Readers get names with these prefixes, whatever the document uses, and writers
 * declare them.
 */
const NAMESPACES = {
  a: [`${OFFICE}/drawingml/2006/main`, `${STRICT}/drawingml/main`],
  a14: `${MICROSOFT}/drawing/2010/main`,
  a15: `${MICROSOFT}/drawing/2012/main`,
  a16: `${MICROSOFT}/drawing/2014/main`,
  adec: `${MICROSOFT}/drawing/2017/decorative`,
  ahyp: `${MICROSOFT}/drawing/2018/hyperlinkcolor`,
  aink: `${MICROSOFT}/drawing/2016/ink`,
  am3d: `${MICROSOFT}/drawing/2017/model3d`,
  asvg: `${MICROSOFT}/drawing/2016/SVG/main`,
  b: [`${OFFICE}/officeDocument/2006/bibliography`, `${STRICT}/officeDocument/bibliography`],
  c: [`${OFFICE}/drawingml/2006/chart`, `${STRICT}/drawingml/chart`],
  c14: `${MICROSOFT}/drawing/2007/8/2/chart`,
  c15: `${MICROSOFT}/drawing/2012/chart`,
  c16: `${MICROSOFT}/drawing/2014/chart`,
  cp: `${OFFICE}/package/2006/metadata/core-properties`,
  cs: `${MICROSOFT}/drawing/2012/chartStyle`,
  cx: `${MICROSOFT}/drawing/2014/chartex`,
  cx1: `${MICROSOFT}/drawing/2015/9/8/chartex`,
  cx2: `${MICROSOFT}/drawing/2015/10/21/chartex`,
  cx4: `${MICROSOFT}/drawing/2016/5/10/chartex`,
  dc: 'http://purl.org/dc/elements/1.1/',
  dcterms: 'http://purl.org/dc/terms/',
  dgm: [`${OFFICE}/drawingml/2006/diagram`, `${STRICT}/drawingml/diagram`],
  ds: [`${OFFICE}/officeDocument/2006/customXml`, `${STRICT}/officeDocument/customXml`],
  dsp: `${MICROSOFT}/drawing/2008/diagram`,
  ep: [`${OFFICE}/officeDocument/2006/extended-properties`, `${STRICT}/officeDocument/extendedProperties`],
  m: [`${OFFICE}/officeDocument/2006/math`, `${STRICT}/officeDocument/math`],
  mc: `${OFFICE}/markup-compatibility/2006`,
  o: 'urn:schemas-microsoft-com:office:office',
  op: [`${OFFICE}/officeDocument/2006/custom-properties`, `${STRICT}/officeDocument/customProperties`],
  p: [`${OFFICE}/presentationml/2006/main`, `${STRICT}/presentationml/main`],
  p14: `${MICROSOFT}/powerpoint/2010/main`,
  p15: `${MICROSOFT}/powerpoint/2012/main`,
  p159: `${MICROSOFT}/powerpoint/2015/09/main`,
  p188: `${MICROSOFT}/powerpoint/2018/8/main`,
  pic: [`${OFFICE}/drawingml/2006/picture`, `${STRICT}/drawingml/picture`],
  /** What we say beyond the standard. */
  quarnel: 'urn:quarnel:drawing:2026',
  r: [`${OFFICE}/officeDocument/2006/relationships`, `${STRICT}/officeDocument/relationships`],
  sle: `${MICROSOFT}/drawing/2010/slicer`,
  tc: `${MICROSOFT}/spreadsheetml/2018/threadedcomments`,
  v: 'urn:schemas-microsoft-com:vml',
  vt: [`${OFFICE}/officeDocument/2006/docPropsVTypes`, `${STRICT}/officeDocument/docPropsVTypes`],
  w: [`${OFFICE}/wordprocessingml/2006/main`, `${STRICT}/wordprocessingml/main`],
  w10: 'urn:schemas-microsoft-com:office:word',
  w14: `${MICROSOFT}/word/2010/wordml`,
  w15: `${MICROSOFT}/word/2012/wordml`,
  w16: `${MICROSOFT}/word/2018/wordml`,
  w16cex: `${MICROSOFT}/word/2018/wordml/cex`,
  w16cid: `${MICROSOFT}/word/2016/wordml/cid`,
  wp: [`${OFFICE}/drawingml/2006/wordprocessingDrawing`, `${STRICT}/drawingml/wordprocessingDrawing`],
  wp14: `${MICROSOFT}/word/2010/wordprocessingDrawing`,
  wpc: `${MICROSOFT}/word/2010/wordprocessingCanvas`,
  wpg: `${MICROSOFT}/word/2010/wordprocessingGroup`,
  wps: `${MICROSOFT}/word/2010/wordprocessingShape`,
  x: [`${OFFICE}/spreadsheetml/2006/main`, `${STRICT}/spreadsheetml/main`],
  x14: `${MICROSOFT}/spreadsheetml/2009/9/main`,
  x15: `${MICROSOFT}/spreadsheetml/2010/11/main`,
  xda: `${MICROSOFT}/spreadsheetml/2017/dynamicarray`,
  xdr: [`${OFFICE}/drawingml/2006/spreadsheetDrawing`, `${STRICT}/drawingml/spreadsheetDrawing`],
  xm: `${MICROSOFT}/excel/2006/main`,
  xsi: 'http://www.w3.org/2001/XMLSchema-instance',
} as const satisfies Readonly<Record<string, string | readonly [transitional: string, strict: string]>>

type OfficePrefix = keyof typeof NAMESPACES

/** What documents write without a prefix has none for us either, even where a document gives it one. */
const BARE: readonly string[] = [
  ...NAMESPACES.x,
  `${MICROSOFT}/visio/2012/main`,
  `${MICROSOFT}/visio/2011/1/core`,
  RELATIONSHIPS_NAMESPACE_URI,
  CONTENT_TYPES_NAMESPACE_URI,
]

/** The namespace of a customary prefix in one of the dialects. */
export function officeNamespace(prefix: OfficePrefix, isStrict?: boolean): string
export function officeNamespace(prefix: string, isStrict?: boolean): string | undefined
export function officeNamespace(prefix: string, isStrict = false): string | undefined {
  const found = Object.hasOwn(NAMESPACES, prefix) ? NAMESPACES[prefix as OfficePrefix] : undefined
  return typeof found === 'string' ? found : found?.[isStrict ? 1 : 0]
}

/** Attributes that declare customary prefixes: ` xmlns:a="…" xmlns:r="…"` for "a r". */
export const declaredPrefixes = (prefixes: string, isStrict = false): string =>
  prefixes
    .split(' ')
    .map((prefix) => ` xmlns:${prefix}="${officeNamespace(prefix, isStrict)}"`)
    .join('')

/** Markup with the namespaces of the strict dialect in the places of the usual ones; texts may quote them. */
export const inStrictDialect = (markup: string): string =>
  markup.replaceAll(/<(?:[^<>]*\sxmlns|(?:[\w.-]+:)?graphicData\s)[^<>]*/g, (tag) =>
    tag.replaceAll(/(\s(?:xmlns(?::[\w.-]+)?|uri)=")([^"]*)/g, (_, start: string, uri: string) => {
      const prefix = OFFICE_PREFIXES[uri]
      const known = prefix && officeNamespace(prefix, true)
      return start + (known || uri.replace(`${OFFICE}/drawingml/2006/`, `${STRICT}/drawingml/`))
    }),
  )

/** Customary prefixes by namespace; the empty one for names that have none. */
export const OFFICE_PREFIXES: Readonly<Record<string, string>> = {
  ...Object.fromEntries(
    Object.entries(NAMESPACES).flatMap(([prefix, names]) => [names].flat().map((name) => [name, prefix])),
  ),
  ...Object.fromEntries(BARE.map((name) => [name, ''])),
}

/** Nesting beyond this is an attack, not a document. */
const MAX_DEPTH = 1024

/** Reads a part of an office document, with customary prefixes whatever the file uses. */
export const scanOfficeXml = (source: string | Uint8Array | Iterable<Uint8Array>, maxDepth = MAX_DEPTH): XmlScanner =>
  new XmlScanner(source, { prefixes: OFFICE_PREFIXES, maxDepth })

/**
 * Declares the customary prefixes that a text uses but whose root element doesn't declare; some writers leave them
 * out. The text stays the same when none is missing. `namespaceFor` may give a namespace to prefixes that nobody knows.
 */
export function repairMissingNamespaceDeclarations(text: string, namespaceFor?: (prefix: string) => string): string {
  const root = /<((?:[A-Za-z_][\w.-]*:)?[A-Za-z_][\w.-]*)(?=[\s>/])/.exec(text)
  if (!root) return text
  const nameEnd = root.index + root[0].length
  const close = text.indexOf('>', nameEnd)
  const rootTag = text.slice(root.index, close < 0 ? nameEnd : close)
  const used = new Set(Array.from(text.matchAll(/(?:<\/?|\s)([A-Za-z_][\w.-]*):[A-Za-z_]/g), (match) => match[1]!))
  const declared = new Set(Array.from(rootTag.matchAll(/\sxmlns:([\w.-]+)\s*=/g), (match) => match[1]!))
  const missing = Object.keys(NAMESPACES).filter((prefix) => used.has(prefix) && !declared.has(prefix))
  const unknown = [...used].filter(
    (prefix) =>
      namespaceFor && !/^xml(?:ns)?$/.test(prefix) && !(prefix in NAMESPACES) && !text.includes(`xmlns:${prefix}=`),
  )
  if (missing.length + unknown.length === 0) return text
  const others = unknown.map((prefix) => ` xmlns:${prefix}="${namespaceFor!(prefix)}"`)
  const customary = missing.length > 0 ? declaredPrefixes(missing.join(' ')) : ''
  return text.slice(0, nameEnd) + customary + others.join('') + text.slice(nameEnd)
}

/** Prefixes that no office document gives another meaning. */
const FIRM: ReadonlySet<string> = new Set(['a', 'p', 'r', 'w'])
/** The same for elements that documents begin with and that have no prefix. */
const ROOTS: Readonly<Record<string, readonly string[]>> = {
  Relationships: [RELATIONSHIPS_NAMESPACE_URI],
  Types: [CONTENT_TYPES_NAMESPACE_URI],
  sst: [...NAMESPACES.x],
  styleSheet: [...NAMESPACES.x],
  workbook: [...NAMESPACES.x],
  worksheet: [...NAMESPACES.x],
}

/**
 * The tag that a part begins with, with the namespaces that it must mean: a single wrong letter in one hides everything
 * that belongs to it.
 */
export function withKnownNamespaces(tag: string): string {
  const [, root = ''] = /^<([^\s/>]+)/.exec(tag) ?? []
  return tag.replace(/(\sxmlns(?::([\w.-]+))?\s*=\s*)(["'])(.*?)\3/g, (whole, start, prefix, quote, uri) => {
    const meant =
      prefix === undefined ? ROOTS[root] : FIRM.has(prefix) ? [NAMESPACES[prefix as OfficePrefix]].flat() : undefined
    return !meant || meant.includes(uri) ? whole : `${start}${quote}${meant[0]}${quote}`
  })
}
