/** The head of a file, in which profiles stand. */
const HEAD = 4 << 20
const ICC = 'ICC_PROFILE\0'

interface Segment {
  readonly start: number
  readonly end: number
}

/** Where a JPEG for print keeps its colour profile; nothing for other pictures, and for damaged ones. */
function inkProfile(bytes: Uint8Array): readonly Segment[] {
  const text = (start: number, length: number) => String.fromCharCode(...bytes.subarray(start, start + length))
  const found: Segment[] = []
  let hasFourColors = false
  let isForInk = false
  let at = 2
  while (at + 4 <= bytes.length) {
    if (bytes[at] !== 0xff) return []
    const marker = bytes[at + 1]!
    if (marker === 0xff) at++
    else if (marker === 0xda) return hasFourColors && isForInk ? found : []
    else {
      const end = at + 2 + bytes[at + 2]! * 256 + bytes[at + 3]!
      if (end < at + 4 || end > bytes.length) return []
      const content = at + 4
      if (marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)) {
        hasFourColors = bytes[content + 5] === 4
      } else if (marker === 0xe2 && text(content, ICC.length) === ICC) {
        found.push({ start: at, end })
        if (bytes[content + 12] === 1) isForInk = text(content + 30, 4) === 'CMYK'
      }
      at = end
    }
  }
  return []
}

/**
 * A photo for print without its printer's profile: office applications show its colours as they are mixed, and so do
 * the files made from it.
 */
export async function withoutInkProfile(picture: Blob): Promise<Blob> {
  const head = new Uint8Array(await picture.slice(0, HEAD).arrayBuffer())
  if (head[0] !== 0xff || head[1] !== 0xd8) return picture
  const profile = inkProfile(head)
  if (profile.length === 0) return picture
  const ends = [0, ...profile.map(({ end }) => end)]
  const pieces = ends.map((end, index) => picture.slice(end, profile[index]?.start))
  return new Blob(pieces, { type: picture.type })
}
