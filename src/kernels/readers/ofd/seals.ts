/*
 * Finds the signatures of a document body, compares the files they cover with the recorded
 * digests, and extracts the stamps to show on pages. readSignatures drives this: signatureParts
 * follows the list named in the body to the part of each signature, which is then checked and
 * searched for stamps. The picture of a stamp comes out of a binary file, which findPicture walks
 * as nested DER values.
 */
import { toDataUrl } from '@/ooxml'
import { webPicture } from '../images/web-picture'
import { type Box, boxOf } from './geometry'
import { attribute, child, children, childText, descendants, type OfdElement } from './markup'
import { type OfdPackage, resolvePath } from './package'
import { digest } from './digests'

/** The stamp of a signature on a page. */
export interface Seal {
  readonly pageId: string
  readonly box: Box
  /** Part of the box, where the stamp goes over several pages. */
  readonly clip: Box | undefined
  readonly picture: SealPicture
}

/**
 * Either a picture ready to show, or the bytes of a seal that is an OFD document itself and is
 * passed on undrawn.
 */
export type SealPicture = { readonly url: string } | { readonly document: Uint8Array }

export interface Signatures {
  readonly seals: readonly Seal[]
  /**
   * True as soon as one signature fails isSignatureKept, which includes a covered file that is
   * missing.
   */
  readonly isChanged: boolean
  readonly isSigned: boolean
}

interface SignaturePart {
  readonly path: string
  readonly element: OfdElement
}

export function signatureParts(files: OfdPackage, body: OfdElement): SignaturePart[] {
  const location = childText(body, 'Signatures')
  if (!location) return []
  const listPath = resolvePath('OFD.xml', location)
  return children(files.findElement(listPath), 'Signature').flatMap((entry) => {
    const base = attribute(entry, 'BaseLoc')
    // Locations resolve in two steps: the list against OFD.xml, then each signature against the
    // list. A signature whose part can't be found is dropped and doesn't count for isSigned.
    const path = base && resolvePath(listPath, base)
    const element = path && files.findElement(path)
    return element ? [{ path, element }] : []
  })
}

/**
 * Whether all files that a signature covers are as they were, and pages are among them. Unknown kinds of digests count as
 * kept.
 */
export function isSignatureKept(files: OfdPackage, { path, element }: SignaturePart): boolean {
  const references = descendants(element, 'References')[0]
  const method = attribute(references, 'CheckMethod') ?? 'MD5'
  let coversPage = false
  // An empty list of references passes every, but coversPage stays false, so such a signature
  // isn't kept. Stopping at the first difference may leave coversPage unset, which doesn't matter
  // as the result is false anyway.
  const areSame = children(references, 'Reference').every((reference) => {
    const file = attribute(reference, 'FileRef')
    // The value may be wrapped over lines in the XML; its whitespace would make equal digests
    // differ.
    const expected = childText(reference, 'CheckValue').replaceAll(/\s/g, '')
    const covered = file && resolvePath(path, file)
    const bytes = covered && files.find(covered)
    if (!bytes) return false
    // The root element tells a page from other XML files. Once a page is found, later files aren't
    // parsed for this.
    coversPage ||= covered.endsWith('.xml') && files.findElement(covered)?.local === 'Page'
    const own = digest(method, bytes)
    return own === undefined || own === expected
  })
  return areSame && coversPage
}

export function readSignatures(files: OfdPackage, body: OfdElement): Signatures {
  const parts = signatureParts(files, body)
  return {
    isSigned: parts.length > 0,
    isChanged: parts.some((part) => !isSignatureKept(files, part)),
    seals: parts.flatMap((part) => {
      const stamps = descendants(part.element, 'StampAnnot')
      // The picture is looked for once per signature and shared by its stamps; without stamps the
      // search is spared.
      const picture = stamps.length ? sealPicture(files, part) : undefined
      if (!picture) return []
      return stamps.flatMap((stamp) => {
        const box = boxOf(attribute(stamp, 'Boundary'))
        return box
          ? [{ pageId: attribute(stamp, 'PageRef') ?? '', box, clip: boxOf(attribute(stamp, 'Clip')), picture }]
          : []
      })
    }),
  }
}

function sealPicture(files: OfdPackage, { path, element }: SignaturePart): SealPicture | undefined {
  const signed = childText(element, 'SignedValue') || 'SignedValue.dat'
  const seal = childText(child(child(element, 'SignedInfo'), 'Seal'), 'BaseLoc')
  // The signature value comes first, the separate seal file second. A picture that webPicture
  // can't convert doesn't end the search: the next location still gets its turn.
  for (const location of [signed, seal]) {
    const bytes = location && files.find(resolvePath(path, location))
    const found = bytes && findPicture(new Uint8Array(bytes), 0, bytes.length, 0)
    if (!found) continue
    if (found.type === 'ofd') return { document: found.data }
    const picture = webPicture(found.data)
    if (picture) return { url: toDataUrl(picture.bytes, picture.mediaType) }
  }
  return undefined
}

interface DerValue {
  readonly tag: number
  readonly start: number
  readonly end: number
}

/** The values one after the other between two places, up to the first that doesn't fit. */
function derValues(bytes: Uint8Array, from: number, to: number): DerValue[] {
  const values: DerValue[] = []
  for (let at = from; at + 2 <= to;) {
    const tag = bytes[at++]!
    let length = bytes[at++]!
    // Long form: the low seven bits count the length bytes that follow. The bytes 82 01 0A in
    // hexadecimal give a size of 2 and a length of 1 × 256 + 10 = 266.
    if (length & 128) {
      const size = length & 127
      length = 0
      // Six bytes at most keep the number exact; multiplying avoids the 32-bit limit of shifts.
      // The position still moves past the full size.
      for (let index = 0; index < Math.min(size, 6); index++) length = length * 256 + (bytes[at + index] ?? 0)
      at += size
    }
    if (at + length > to) break
    values.push({ tag, start: at, end: at + length })
    at += length
  }
  return values
}

/** A seal holds its picture as a sequence: the picture's type, its data, its width and height. */
function findPicture(
  bytes: Uint8Array,
  from: number,
  to: number,
  depth: number,
): { readonly type: string; readonly data: Uint8Array } | undefined {
  const values = derValues(bytes, from, to)
  const [type, data, width, height] = values
  // In DER, tag 4 is an octet string and 2 an integer; 12, 19 and 22 are UTF-8, printable and IA5
  // strings. Only the first four values of a level are looked at.
  const isPicture = type && data?.tag === 4 && width?.tag === 2 && height?.tag === 2 && [12, 19, 22].includes(type.tag)
  const name =
    isPicture && new TextDecoder().decode(bytes.subarray(type.start, type.end)).toLowerCase().replace(/^\./, '')
  if (name && /^(png|jpe?g|bmp|gif|tiff?|ofd)$/.test(name))
    return { type: name, data: bytes.slice(data!.start, data!.end) }
  // Bounds the recursion on deeply nested input. The check above still runs at depth 13, but
  // nothing below that is opened.
  if (depth > 12) return undefined
  for (const { tag, start, end } of values) {
    // Some seals stand inside a plain string of bytes.
    const isOpen = (tag & 0x20) !== 0 || ((tag === 4 || tag === 3) && end - start > 64)
    // The content of a bit string begins with a byte that counts unused bits, so the nested values
    // start one byte later. Bit 0x20 marks a constructed value.
    const found = isOpen && findPicture(bytes, tag === 3 ? start + 1 : start, end, depth + 1)
    if (found) return found
  }
  return undefined
}
