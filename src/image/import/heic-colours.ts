/** What the wide colours of phones are called by number, and where their red lies in a profile. */
const wideNumber = 12
const wideRed = 0.515

interface Box {
  readonly name: string
  readonly start: number
  readonly end: number
}

/**
 * Which colours the numbers of a HEIC photo mean. The decoder hands them over as they are, and those of phones would
 * look dull if they were taken for the usual ones.
 */
export function heicColourSpace(file: Uint8Array): PredefinedColorSpace {
  const view = new DataView(file.buffer, file.byteOffset, file.byteLength)
  const nameAt = (at: number) => String.fromCharCode(...file.subarray(at, at + 4))

  function boxes(start: number, end: number): readonly Box[] {
    const found: Box[] = []
    for (let at = start; at + 8 <= end;) {
      const size = view.getUint32(at)
      const isLong = size === 1 && at + 16 <= end
      const length = isLong ? Number(view.getBigUint64(at + 8)) : size || end - at
      if (length < 8 || at + length > end) break
      found.push({ name: nameAt(at + 4), start: at + (isLong ? 16 : 8), end: at + length })
      at += length
    }
    return found
  }

  function isWide({ start, end }: Box): boolean {
    if (nameAt(start) === 'nclx') return end - start >= 6 && view.getUint16(start + 4) === wideNumber
    const profile = start + 4
    if (end - profile < 132) return false
    for (let index = 0, tag = profile + 132; index < view.getUint32(profile + 128); index++, tag += 12) {
      if (tag + 12 > end) return false
      const red = profile + view.getUint32(tag + 4) + 8
      if (nameAt(tag) === 'rXYZ') return red + 4 <= end && Math.abs(view.getInt32(red) / 65_536 - wideRed) < 0.01
    }
    return false
  }

  const colours = boxes(0, file.length)
    .filter(({ name }) => name === 'meta')
    .flatMap(({ start, end }) => boxes(start + 4, end))
    .filter(({ name }) => name === 'iprp')
    .flatMap(({ start, end }) => boxes(start, end))
    .filter(({ name }) => name === 'ipco')
    .flatMap(({ start, end }) => boxes(start, end))
    .filter(({ name }) => name === 'colr')
  return colours.some(isWide) ? 'display-p3' : 'srgb'
}
