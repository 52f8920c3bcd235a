/*
 * Serves two requests about a finished package: the bytes of a single part, decoded if it is an
 * embedded font, and a copy without headers and footers. For the latter, the parts, their
 * relationships and the elements that refer to them have to go together, or the main part would
 * point to what is no longer there.
 */
import { KernelFailure } from '@/kernels/frame'
import { OpenXmlPackage, PackageEditor } from '@/ooxml'

/** The bytes of one part; an obfuscated font is decoded with its key. */
export function readPackagePart(file: OpenXmlPackage, path: string, key: string | undefined): Uint8Array {
  // Part names may begin with a slash, but entries are looked up without it.
  const entry = file.get(path.replace(/^\//, ''))
  if (!entry) throw new KernelFailure('NotFound', `The package has no part ${path}.`)
  const bytes = entry.bytes()
  return key === undefined ? bytes : deobfuscate(bytes, key)
}

/** Embedded fonts have their first 32 bytes mixed with the digits of a key, in reverse order. */
function deobfuscate(bytes: Uint8Array, key: string): Uint8Array {
  // Braces and hyphens go, which leaves the 32 digits of a GUID.
  const digits = key.replace(/[^0-9a-f]/gi, '')
  if (digits.length !== 32) throw new KernelFailure('InvalidArgument', 'The key of the embedded font is none.')
  // Pairs are read from the end: byte 0 comes from digits 30 and 31, byte 15 from digits 0 and 1.
  const mask = Uint8Array.from({ length: 16 }, (_, index) => parseInt(digits.slice(30 - 2 * index, 32 - 2 * index), 16))
  const decoded = bytes.slice()
  // The 16 bytes of the mask serve twice; a shorter file ends the loop early.
  for (let index = 0; index < Math.min(32, decoded.length); index++) decoded[index]! ^= mask[index % 16]!
  return decoded
}

/** The package without headers and footers, whatever refers to them included. */
export function omitHeaderFooter(bytes: Uint8Array): Uint8Array {
  const file = new OpenXmlPackage(bytes)
  const { mainPart } = file
  if (mainPart === undefined) throw new KernelFailure('InvalidDocument', 'The file holds no Word document.')
  const editor = new PackageEditor(file, undefined)
  for (const { id, kind, partPath } of file.loadRelationships(mainPart)) {
    if ((kind !== 'header' && kind !== 'footer') || partPath === undefined) continue
    editor.remove(partPath)
    editor.unrelate(mainPart, id)
  }
  // Writes a part only if the pattern took something out of it.
  const without = (path: string, pattern: RegExp) => {
    const text = editor.text(path)
    const next = text?.replace(pattern, '')
    if (next !== undefined && next !== text) editor.write(path, next)
  }
  // Matches self-closing elements and empty pairs under any prefix.
  const element = (names: string) => new RegExp(`<(?:[\\w.-]+:)?(?:${names})\\b[^>]*?(?:/>|>\\s*</[^>]*>)`, 'g')
  without(mainPart, element('headerReference|footerReference|titlePg'))
  const settings = file.relatedPart(mainPart, 'settings')
  if (settings) without(settings, element('evenAndOddHeaders'))
  return editor.finish()
}
