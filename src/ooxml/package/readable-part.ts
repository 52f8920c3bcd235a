import { detectXmlEncoding } from '../xml/encoding'
import { mendXml } from '../xml/mend'
import { XmlScanner } from '../xml/scanner'
import type { ZipEntry } from '../zip/entry'
import { ZipError } from '../zip/error'
import { repairMissingNamespaceDeclarations, withKnownNamespaces } from '../xml/namespaces'

/** Parts that hold what their authors like, and those whose namespaces have no customary prefix. */
const isFree = (name: string): boolean => /^\/?customXml\/|\.rels$|^\/?\[Content_Types\]\.xml$/i.test(name)

/** Lists of relationships and of content types. */
export const isList = (name: string): boolean => /\.rels$|^\/?\[Content_Types\]\.xml$/i.test(name)

/** What an entry of a list is known by, and what else it must say. */
const ENTRIES: Readonly<Record<string, readonly [key: string, ...others: readonly string[]]>> = {
  Relationship: ['Id', 'Type', 'Target'],
  Override: ['PartName', 'ContentType'],
  Default: ['Extension', 'ContentType'],
}

/** Leaves out entries of a list that have lost something, or say again what others say: no program takes such a list. */
function withWholeEntries(list: string): string {
  const known = new Set<string>()
  return list.replaceAll(
    /<(?:[\w.-]+:)?(Relationship|Override|Default)\b[^>]*?(?:\/>|>[^<]*<\/[^>]*>)/g,
    (entry, kind: string) => {
      const [key, ...others] = ENTRIES[kind]!.map(
        (name) => new RegExp(`\\s${name}\\s*=\\s*["']([^"']+)["']`).exec(entry)?.[1],
      )
      if (key === undefined || others.includes(undefined) || known.has(`${kind} ${key}`)) return ''
      known.add(`${kind} ${key}`)
      return entry
    },
  )
}

/** Whether a part can be unpacked, is well-formed and begins as it should. */
export function isSoundPart(entry: ZipEntry): boolean {
  try {
    const xml = new XmlScanner(entry.pieces())
    let hasRoot = false
    while (xml.next()) {
      if (hasRoot || xml.kind !== 'start') continue
      hasRoot = true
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

/** Whether a part can be unpacked. It isn't held for that. */
export function canUnpack(entry: ZipEntry): boolean {
  try {
    for (const _ of entry.pieces());
    return true
  } catch (error) {
    if (!(error instanceof ZipError)) throw error
    return false
  }
}

/** What can be unpacked of a part, up to where it is damaged. */
export function readablePieces(entry: ZipEntry): readonly Uint8Array[] {
  const pieces: Uint8Array[] = []
  try {
    for (const piece of entry.pieces()) pieces.push(piece)
  } catch (error) {
    if (!(error instanceof ZipError)) throw error
  }
  return pieces
}

/** What can be read of a damaged part, as a well-formed text; nothing where that is nothing. */
export function mendPart(entry: ZipEntry): string | undefined {
  const pieces = readablePieces(entry)
  const [first = new Uint8Array(0)] = pieces
  const decoder = new TextDecoder(detectXmlEncoding(first).encoding)
  const text = pieces.map((piece) => decoder.decode(piece, { stream: true })).join('') + decoder.decode()
  const mended = mendXml(text)?.replace(/^(<\?xml[^>]*?\sencoding=)(?:"[^"]*"|'[^']*')/, '$1"UTF-8"')
  if (mended === undefined) return undefined
  if (isList(entry.name)) return withWholeEntries(mended)
  const known = isFree(entry.name) ? mended : mended.replace(/<[^\s/>!?][^>]*>/, withKnownNamespaces)
  // A tag that was cut off has lost declarations.
  return repairMissingNamespaceDeclarations(known, (prefix) => `urn:unknown:${prefix}`)
}
