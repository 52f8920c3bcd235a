/** Their beginnings say how long these formats play, in milliseconds. */
const READERS: readonly ((bytes: Uint8Array, view: DataView) => number | undefined)[] = [
  filmLength,
  waveLength,
  webLength,
  oggLength,
  mp3Length,
]

/** How long a film or sound plays, in milliseconds; nothing when it doesn't say so. */
export function mediaLength(bytes: Uint8Array): number | undefined {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  for (const read of READERS) {
    try {
      const length = read(bytes, view)
      if (length !== undefined) return Number.isFinite(length) && length > 0 ? length : undefined
    } catch (error) {
      // It ends before it has said so.
      if (!(error instanceof RangeError)) throw error
    }
  }
  return undefined
}

const word = (bytes: Uint8Array, at: number) => String.fromCharCode(...bytes.subarray(at, at + 4))

/** MP4 and QuickTime are boxes in boxes, each with its size and name. */
function filmLength(bytes: Uint8Array, view: DataView): number | undefined {
  if (!['ftyp', 'moov', 'mdat', 'wide', 'free'].includes(word(bytes, 4))) return undefined
  let at = 0
  let end = bytes.length
  while (at + 8 <= end) {
    const name = word(bytes, at + 4)
    const short = view.getUint32(at)
    const [head, size] = short === 1 ? [16, Number(view.getBigUint64(at + 8))] : [8, short || end - at]
    if (name === 'mvhd') {
      const isLong = view.getUint8(at + head) === 1
      const scale = at + head + (isLong ? 20 : 12)
      const duration = isLong ? Number(view.getBigUint64(scale + 4)) : view.getUint32(scale + 4)
      return (duration / view.getUint32(scale)) * 1000
    }
    if (name === 'moov') {
      end = Math.min(end, at + size)
      at += head
    } else at += Math.max(8, size)
  }
  return undefined
}

function waveLength(bytes: Uint8Array, view: DataView): number | undefined {
  if (word(bytes, 0) !== 'RIFF' || word(bytes, 8) !== 'WAVE') return undefined
  let perSecond = 0
  for (let at = 12; ; at += 8 + view.getUint32(at + 4, true) + (view.getUint32(at + 4, true) % 2)) {
    if (word(bytes, at) === 'fmt ') perSecond = view.getUint32(at + 16, true)
    if (word(bytes, at) === 'data') return (view.getUint32(at + 4, true) / perSecond) * 1000
  }
}

/** WebM begins with elements, each with its number, its size and its content. */
function webLength(bytes: Uint8Array, view: DataView): number | undefined {
  if (view.getUint32(0) !== 0x1a45dfa3) return undefined
  const isSegment = (id: number) => id === 0x18538067 || id === 0x1549a966
  /** A number that begins with as many empty bits as further bytes follow. */
  const numberAt = (at: number, keepsMark: boolean): readonly [value: number, next: number] => {
    const first = view.getUint8(at)
    const length = Math.clz32(first) - 23
    let value = keepsMark ? first : first & (0xff >> length)
    for (let step = 1; step < length; step++) value = value * 256 + view.getUint8(at + step)
    return [value, at + length]
  }
  let scale = 1_000_000
  for (let at = 0; ;) {
    const [id, afterId] = numberAt(at, true)
    const [size, start] = numberAt(afterId, false)
    if (id === 0x2ad7b1) scale = bytes.subarray(start, start + size).reduce((sum, byte) => sum * 256 + byte, 0)
    if (id === 0x4489) return ((size === 8 ? view.getFloat64(start) : view.getFloat32(start)) * scale) / 1_000_000
    at = isSegment(id) ? start : start + size
  }
}

/** The last page says how many samples there were. */
function oggLength(bytes: Uint8Array, view: DataView): number | undefined {
  if (word(bytes, 0) !== 'OggS') return undefined
  const first = 27 + view.getUint8(26)
  const rate = word(bytes, first) === 'Opus' ? 48_000 : view.getUint32(first + 12, true)
  let last = bytes.length - 14
  while (word(bytes, last) !== 'OggS') last--
  return (Number(view.getBigUint64(last + 6, true)) / rate) * 1000
}

/** Kilobits in a second, for MPEG 1 and for the later ones with low rates. */
const BIT_RATES = [
  [32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320],
  [8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160],
] as const

function mp3Length(bytes: Uint8Array, view: DataView): number | undefined {
  let at = 0
  if (word(bytes, 0).startsWith('ID3')) {
    at = 10 + [6, 7, 8, 9].reduce((sum, place) => sum * 128 + view.getUint8(place), 0)
  }
  while (view.getUint8(at) === 0) at++
  if (view.getUint16(at) < 0xffe0 || (view.getUint8(at + 1) & 6) !== 2) return undefined
  const [version, rates] = [(view.getUint8(at + 1) >> 3) & 3, view.getUint8(at + 2)]
  const isFirst = version === 3
  const rate = [44_100, 48_000, 32_000][(rates >> 2) & 3]! / (isFirst ? 1 : version === 2 ? 2 : 4)
  const isMono = view.getUint8(at + 3) >> 6 === 3
  const facts = at + 4 + (isFirst ? (isMono ? 17 : 32) : isMono ? 9 : 17)
  // Sounds whose rate changes count their frames.
  if (['Xing', 'Info'].includes(word(bytes, facts)) && view.getUint8(facts + 7) % 2 === 1) {
    return ((view.getUint32(facts + 8) * (isFirst ? 1152 : 576)) / rate) * 1000
  }
  return ((bytes.length - at) * 8) / BIT_RATES[isFirst ? 0 : 1][(rates >> 4) - 1]!
}
