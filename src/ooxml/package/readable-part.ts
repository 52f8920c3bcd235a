import { isOneLetterOff } from '../xml/characters'
import { detectXmlEncoding } from '../xml/encoding'
import { mendXml } from '../xml/mend'
import { XmlScanner } from '../xml/scanner'
import type { ZipEntry } from '../zip/entry'
import { ZipError } from '../zip/error'
import {
  CONTENT_TYPES_NAMESPACE_URI,
  RELATIONSHIPS_NAMESPACE_URI,
  repairMissingNamespaceDeclarations,
  withKnownNamespaces,
} from '../xml/namespaces'

/** Parts that hold what their authors like, and those whose namespaces have no customary prefix. */
const isFree = (name: string): boolean => /^\/?customXml\/|\.rels$|^\/?\[Content_Types\]\.xml$/i.test(name)

/** Lists of relationships and of content types. */
export const isList = (name: string): boolean => /\.rels$|^\/?\[Content_Types\]\.xml$/i.test(name)

/** In any other, a list is empty to all programs. */
const namespaceOfList = (name: string) =>
  /\.rels$/i.test(name) ? RELATIONSHIPS_NAMESPACE_URI : CONTENT_TYPES_NAMESPACE_URI

/** What an entry of a list is known by, and what else it must say. */
const ENTRIES: Readonly<Record<string, readonly [key: string, ...others: readonly string[]]>> = {
  Relationship: ['Id', 'Type', 'Target'],
  Override: ['PartName', 'ContentType'],
  Default: ['Extension', 'ContentType'],
}

/**
 * A list of the entries that have lost nothing and don't say again what others say: no program takes them. Its own root
 * has nothing that could be lost.
 */
function withWholeEntries(list: string, name: string): string {
  const known = new Set<string>()
  const entries = Array.from(
    list.matchAll(/<(?:[\w.-]+:)?(Relationship|Override|Default)\b([^>]*?)\/?>/g),
    ([, kind, attributes]) => {
      const [key, ...others] = ENTRIES[kind!]!.map(
        (name) => new RegExp(`\\s${name}\\s*=\\s*["']([^"']+)["']`).exec(attributes!)?.[1],
      )
      if (key === undefined || others.includes(undefined) || known.has(`${kind} ${key}`)) return ''
      known.add(`${kind} ${key}`)
      return `<${kind}${attributes}/>`
    },
  )
  const root = /\.rels$/i.test(name) ? 'Relationships' : 'Types'
  return `<?xml version="1.0" encoding="UTF-8" standalone="yes"?><${root} xmlns="${namespaceOfList(name)}">${entries.join('')}</${root}>`
}

const isSheet = (name: string): boolean => /^\/?xl\/worksheets\/[^/]+$/i.test(name)

/** Cells are read by their tags alone, which must not stand within others. */
const SHEET_DEPTHS: ReadonlyMap<string, number> = new Map([
  ['sheetData', 1],
  ['row', 2],
  ['c', 3],
])

const PLACES: Readonly<Record<string, RegExp>> = {
  row: /^(\d{1,7})$/,
  c: /^(?:[A-Z]{1,2}|[A-W][A-Z]{2}|X[A-E][A-Z]|XF[A-D])(\d{1,7})$/,
}
const LAST_ROW = 1_048_576

/** Rows and cells of a sheet that have lost their place come after those before them. */
function withValidPlaces(sheet: string): string {
  return sheet.replaceAll(
    /(<(?:\w+:)?(row|c)(?:\s[^\s=]+=(?:"[^"]*"|'[^']*'))*?)\sr=("[^"]*"|'[^']*')/g,
    (whole, tag: string, kind: string, place: string) => {
      const row = Number(PLACES[kind]!.exec(place.slice(1, -1))?.[1])
      return row >= 1 && row <= LAST_ROW ? whole : tag
    },
  )
}

/** A value that has lost its end runs on into the next tag, which may pass for a part of it. */
const WHOLE_TAG =
  /^<[^\s<>/="']+(?:\s+[A-Za-z_:\u0080-\uffff][\w:.\-\u0080-\uffff]*\s*=\s*(?:"[^"<&]*(?:&#?\w+;[^"<&]*)*"|'[^'<&]*(?:&#?\w+;[^'<&]*)*'))*\s*\/?>$/

const DECLARATION =
  /^<\?xml\s+version\s*=\s*(["'])1\.\d\1(?:\s+encoding\s*=\s*(["'])([A-Za-z][\w.-]*)\2)?(?:\s+standalone\s*=\s*(["'])(?:yes|no)\4)?\s*\?>/

/** Here a wrong letter in the first line of a part changes nothing, but other programs refuse the whole file for it. */
export function hasSoundDeclaration(entry: ZipEntry): boolean {
  try {
    const [beginning = new Uint8Array(0)] = entry.pieces()
    const text = new TextDecoder(detectXmlEncoding(beginning).encoding).decode(beginning.subarray(0, 400))
    if (!/^<\?xml\s/i.test(text)) return true
    const declaration = DECLARATION.exec(text)
    return declaration !== null && new TextDecoder(declaration[3]).encoding !== ''
  } catch (error) {
    // An encoding that doesn't exist; what can't be unpacked is told by others.
    return !(error instanceof RangeError)
  }
}

/** Whether a part can be unpacked, is well-formed and begins as it should. */
export function isSoundPart(entry: ZipEntry): boolean {
  if (!hasSoundDeclaration(entry)) return false
  try {
    const xml = new XmlScanner(entry.pieces())
    let hasRoot = false
    while (xml.next()) {
      if (xml.kind !== 'start') continue
      if (!WHOLE_TAG.test(xml.source)) return false
      if (hasRoot) continue
      hasRoot = true
      if (isList(entry.name) && xml.namespace !== namespaceOfList(entry.name)) return false
      if (!isFree(entry.name) && withKnownNamespaces(xml.source) !== xml.source) return false
    }
    return hasRoot
  } catch {
    return false
  }
}

export function isWellFormed(text: string): boolean {
  try {
    const xml = new XmlScanner(text)
    while (xml.next());
    return true
  } catch {
    return false
  }
}

/** Tells piece by piece whether a part can be unpacked, or is packed in a way that only others know. It isn't held. */
export function* unpacking(entry: ZipEntry): Generator<void, boolean> {
  try {
    for (const _ of entry.pieces()) yield
    return true
  } catch (error) {
    if (!(error instanceof ZipError)) throw error
    return error.code === 'unsupported'
  }
}

export function canUnpack(entry: ZipEntry): boolean {
  const reading = unpacking(entry)
  let state = reading.next()
  while (!state.done) state = reading.next()
  return state.value
}

/** The content of a part: of a damaged one what can be unpacked, as the upper half of a picture. */
export function readableBytes(entry: ZipEntry): Uint8Array {
  for (const read of [() => entry.bytes(), () => entry.readable()]) {
    try {
      return read()
    } catch (error) {
      if (!(error instanceof ZipError)) throw error
    }
  }
  return new Uint8Array(0)
}

const ROOTS =
  /^(?:document|styles|numbering|settings|footnotes|endnotes|comments|hdr|ftr|workbook|worksheet|sst|styleSheet|presentation|sldMaster|sldLayout|sld|notes|theme|VisioDocument|Masters|MasterContents|Pages|PageContents|Windows)$/

/** A part whose root has a wrong letter in its name is called again as it ends. Its first element would pass for the root. */
function withRightRoot(text: string): string {
  const [, name, word = ''] = /<\/((?:[\w.-]+:)?(\w+))\s*>\s*$/.exec(text.slice(-100)) ?? []
  if (!ROOTS.test(word)) return text
  return text.replace(/^(\s*(?:<\?xml\s[^>]*>\s*)?)([^\s>]*)/, (whole, before: string, tag: string) =>
    tag === `<${name}` || tag.startsWith('<!') || tag.startsWith('<?') ? whole : `${before}<${name}`,
  )
}

const HOSTS = ['http://schemas.openxmlformats.org/', 'http://schemas.microsoft.com/']

/** Packed texts repeat what stood before: with one wrong bit in a name that begins so, all of them are wrong. */
const withRightHosts = (text: string): string =>
  text.replace(/(["'])(http:\/\/[^"'/]+\/)/g, (whole, quote: string, start: string) => {
    const host = HOSTS.find((one) => isOneLetterOff(start, one))
    return host ? quote + host : whole
  })

/** What can be read of a damaged part, as a well-formed text; nothing where that is nothing. */
export function mendPart(entry: ZipEntry): string | undefined {
  const bytes = readableBytes(entry)
  const text = withRightHosts(new TextDecoder(detectXmlEncoding(bytes).encoding).decode(bytes))
  // Data that went astray ends in pieces of other texts.
  const depths = isSheet(entry.name) ? SHEET_DEPTHS : undefined
  // A wrong letter in the declaration is enough for other programs to refuse the document.
  let mended = mendXml(withRightRoot(text), { untilBroken: bytes.length !== entry.size, depths })?.replace(
    /^<\?[^]*?\?>/,
    '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>',
  )
  if (mended === undefined) return undefined
  if (isList(entry.name)) return withWholeEntries(mended, entry.name)
  if (isSheet(entry.name)) mended = withValidPlaces(mended)
  const known = isFree(entry.name) ? mended : mended.replace(/<[^\s/>!?][^>]*>/, withKnownNamespaces)
  // A tag that was cut off has lost declarations.
  return repairMissingNamespaceDeclarations(known, (prefix) => `urn:unknown:${prefix}`)
}
