import { detectXmlEncoding } from '../xml/encoding'
import { mendXml } from '../xml/mend'
import { XmlScanner } from '../xml/scanner'
import type { ZipEntry } from '../zip/entry'
import { ZipError } from '../zip/error'

/** Whether a part can be unpacked and is well-formed. */
export function isSoundPart(entry: ZipEntry): boolean {
  try {
    const xml = new XmlScanner(entry.pieces())
    let hasRoot = false
    while (xml.next()) hasRoot ||= xml.kind === 'start'
    return hasRoot
  } catch {
    return false
  }
}

/** What can be read of a damaged part, as a well-formed text; nothing where that is nothing. */
export function mendPart(entry: ZipEntry): string | undefined {
  const pieces: Uint8Array[] = []
  try {
    for (const piece of entry.pieces()) pieces.push(piece)
  } catch (error) {
    // What came before the damage is still good.
    if (!(error instanceof ZipError)) throw error
  }
  const [first = new Uint8Array(0)] = pieces
  const decoder = new TextDecoder(detectXmlEncoding(first).encoding)
  const text = pieces.map((piece) => decoder.decode(piece, { stream: true })).join('') + decoder.decode()
  return mendXml(text)?.replace(/^(<\?xml[^>]*?\sencoding=)(?:"[^"]*"|'[^']*')/, '$1"UTF-8"')
}
