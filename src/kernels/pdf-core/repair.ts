/*
 * Rebuilds the object table by searching the bytes for "obj" and reading the two numbers before
 * each match backwards. The value behind it shows whether the object is a pack, a catalog or a
 * cross reference stream. Trailer entries are then gathered into one dictionary. Without a single
 * object the result is undefined.
 */
import { indexOfWord } from './bytes'
import { isBlank, PdfLexer } from './lexer'
import { isDict, isName, PdfDict, PdfRef } from './objects'
import { PdfXref, PLAIN } from './xref'

/**
 * Objects inside the packs aren't in `xref`; `packs` only lists where to look for them.
 */
export interface ScannedFile {
  readonly xref: PdfXref
  readonly trailer: PdfDict
  /** Streams that hold further objects, in the order of the file. */
  readonly packs: readonly number[]
}

/** Finds the objects of a file whose cross references are broken. The last definition of a number wins. */
export function scanFile(bytes: Uint8Array): ScannedFile | undefined {
  const xref = new PdfXref()
  const trailer = new PdfDict()
  const packs: number[] = []
  let root: number | undefined
  for (let at = indexOfWord(bytes, 'obj'); at >= 0; at = indexOfWord(bytes, 'obj', at + 3)) {
    const head = headBefore(bytes, at)
    if (!head) continue
    xref.set(head.number, PLAIN, head.start, head.generation, true)
    const value = new PdfLexer(bytes, at + 3).value()
    if (!isDict(value)) continue
    const type = value.raw('Type')
    if (isName(type, 'ObjStm')) packs.push(head.number)
    else if (isName(type, 'Catalog')) root = head.number
    else if (isName(type, 'XRef')) keepTrailer(trailer, value)
  }
  if (!xref.size) return undefined
  // Read after the cross reference streams, so entries from these trailers win.
  for (let at = indexOfWord(bytes, 'trailer'); at >= 0; at = indexOfWord(bytes, 'trailer', at + 7)) {
    const dict = new PdfLexer(bytes, at + 7).value()
    if (isDict(dict)) keepTrailer(trailer, dict)
  }
  const stated = trailer.raw('Root')
  // A stated root stays if its object was found; otherwise the last catalog found takes its place.
  if (root !== undefined && !(stated instanceof PdfRef && xref.get(stated.number))) {
    trailer.entries.set('Root', new PdfRef(root))
  }
  return { xref, trailer, packs }
}

/**
 * Later values replace earlier ones, while a missing entry leaves the earlier one standing.
 */
function keepTrailer(trailer: PdfDict, from: PdfDict): void {
  for (const key of ['Root', 'Encrypt', 'ID', 'Info']) {
    const value = from.raw(key)
    if (value !== null) trailer.entries.set(key, value)
  }
}

/** The "12 0 " that stands before "obj". */
function headBefore(bytes: Uint8Array, at: number) {
  // From "12 0 obj" it takes 0, then 2 + 1 * 10 = 12, and stops before the "1", hence `position +
  // 1` as the start.
  let position = at - 1
  const skip = () => {
    const from = position
    while (isBlank(bytes[position])) position--
    return from > position
  }
  const number = () => {
    let value = 0
    let scale = 1
    const from = position
    while (bytes[position]! >= 48 && bytes[position]! <= 57) {
      value += (bytes[position--]! - 48) * scale
      scale *= 10
    }
    return from > position ? value : undefined
  }
  skip()
  const generation = number()
  // The blank between the numbers is required, as "120" alone can't be split in two.
  if (generation === undefined || !skip()) return undefined
  const object = number()
  return object === undefined ? undefined : { number: object, generation, start: position + 1 }
}
