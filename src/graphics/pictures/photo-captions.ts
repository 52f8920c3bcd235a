/*
 * What people and programs say about a photo, as title, caption, keywords and author: a text in XML, which all kinds of
 * files can hold (XMP), and an older list that only JPEG files hold (IPTC).
 */

/** What isn't true of a picture made from the photo: sides, colours, small pictures, faces, and files that hung on it. */
const outdated =
  'tiff:(?:Orientation|ImageWidth|ImageLength)|exif:(?:PixelXDimension|PixelYDimension|ColorSpace)|dc:format|' +
  'photoshop:ICCProfile|xmp:Thumbnails|xmpNote:HasExtendedXMP|mwg-rs:Regions|' +
  '(?:crs|hdrgm|Container|GContainer|GCamera|GDepth|GImage|GPano):[\\w-]+'
const outdatedAttributes = new RegExp(`\\s(?:${outdated})\\s*=\\s*(?:"[^"]*"|'[^']*')`, 'g')
const outdatedElements = new RegExp(`<(${outdated})(?:\\s[^<>]*)?>`, 'g')
const longestPacket = 1 << 20

/** The XML of a photo for a picture that is made from it; nothing when it is damaged. */
export function captionsFor(packet: Uint8Array): Uint8Array | undefined {
  if (packet.length > longestPacket) return undefined
  const text = new TextDecoder().decode(packet).replace(outdatedAttributes, '')
  if (!text.includes('</rdf:RDF>')) return undefined
  let [kept, at] = ['', 0]
  for (const { 0: opening, 1: name, index } of text.matchAll(outdatedElements)) {
    if (index < at) continue
    kept += text.slice(at, index)
    at = index + opening.length
    if (opening.endsWith('/>')) continue
    const end = `</${name}>`
    const closing = text.indexOf(end, at)
    if (closing < 0) return undefined
    at = closing + end.length
  }
  return new TextEncoder().encode(kept + text.slice(at))
}

const listId = 0x0404
const viewOf = ({ buffer, byteOffset, byteLength }: Uint8Array) => new DataView(buffer, byteOffset, byteLength)

/** The older list, out of the blocks ("8BIM", number, name, length, content) in which JPEG files keep it. */
export function captionList(blocks: Uint8Array): Uint8Array | undefined {
  const view = viewOf(blocks)
  for (let at = 0; at + 12 <= blocks.length && view.getUint32(at) === 0x3842494d;) {
    const nameLength = blocks[at + 6]! + 1
    const start = at + 6 + nameLength + (nameLength % 2) + 4
    if (start > blocks.length) return undefined
    const length = view.getUint32(start - 4)
    if (view.getUint16(at + 4) === listId) {
      return length > 0 && start + length <= blocks.length ? blocks.subarray(start, start + length) : undefined
    }
    at = start + length + (length % 2)
  }
  return undefined
}

export function captionBlock(list: Uint8Array): Uint8Array {
  const block = new Uint8Array(12 + list.length + (list.length % 2))
  const view = viewOf(block)
  view.setUint32(0, 0x3842494d)
  view.setUint16(4, listId)
  view.setUint32(8, list.length)
  block.set(list, 12)
  return block
}

/** Entries of the older list, and what they are called in XML. */
const entries: Readonly<Record<number, readonly [name: string, list: 'Alt' | 'Bag' | 'Seq']>> = {
  5: ['title', 'Alt'],
  25: ['subject', 'Bag'],
  80: ['creator', 'Seq'],
  116: ['rights', 'Alt'],
  120: ['description', 'Alt'],
}

/** The older list as XML, for files that can't hold it. */
export function captionsOfList(list: Uint8Array): Uint8Array | undefined {
  const view = viewOf(list)
  const found = new Map<number, string[]>()
  let encoding = 'windows-1252'
  for (let at = 0; at + 5 <= list.length && list[at] === 0x1c;) {
    const [part, entry, start] = [list[at + 1], list[at + 2]!, at + 5]
    at = start + view.getUint16(at + 3)
    const value = list.subarray(start, at)
    if (part === 1 && entry === 90 && value[1] === 0x25 && value[2] === 0x47) encoding = 'utf-8'
    if (part !== 2 || !entries[entry]) continue
    const text = new TextDecoder(encoding).decode(value).replace(/[<&]/g, (sign) => `&#${sign.charCodeAt(0)};`)
    found.set(entry, [...(found.get(entry) ?? []), text])
  }
  if (found.size === 0) return undefined
  const properties = [...found].map(([entry, texts]) => {
    const [name, kind] = entries[entry]!
    const language = kind === 'Alt' ? ' xml:lang="x-default"' : ''
    const items = texts.map((text) => `<rdf:li${language}>${text}</rdf:li>`).join('')
    return `<dc:${name}><rdf:${kind}>${items}</rdf:${kind}></dc:${name}>`
  })
  return new TextEncoder().encode(
    '<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#">' +
      '<rdf:Description rdf:about="" xmlns:dc="http://purl.org/dc/elements/1.1/">' +
      `${properties.join('')}</rdf:Description></rdf:RDF></x:xmpmeta>`,
  )
}
