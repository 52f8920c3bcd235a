/*
 * Shrinks a PNG, JPEG or GIF, given as its file bytes, to at most 32 by 32 mean colours, without
 * drawing it. pictureTones picks a reader by the kind of picture; each reader walks the blocks of
 * its format, unpacks just enough and adds samples to a Fields object, whose tones method then
 * gives the result. Rows of a PNG and codes of a GIF or JPEG build on what was decoded before
 * them, so they have to be read in order even where their values aren't used. Readers give
 * undefined for what they don't handle, and errors thrown on the way end as undefined too.
 */
import { unzlibSync } from 'fflate'
import { pictureTypeOf } from './type'

/** A picture as it looks from afar: a few fields side by side, row by row. */
export interface PictureTones {
  readonly columns: number
  readonly rows: number
  /** Red, green, blue and alpha of each field, from 0 to 255. */
  readonly fields: Uint8ClampedArray
}

/** Finer than words are high on a slide. */
const MOST_FIELDS = 32
/**
 * Checked against the size in the header before anything of that size is set aside, so that a few
 * bytes can't ask for huge arrays.
 */
const MOST_PIXELS = 60_000_000

/** The mean of what is added to each field. */
class Fields {
  readonly columns: number
  readonly rows: number
  private readonly sums: Float64Array
  private readonly counts: Uint32Array

  /**
   * A size above 1 keeps fields from being narrower than one sample, which would leave some empty:
   * 100 pixels with samples 16 wide give 7 columns, not 32.
   */
  constructor(
    private readonly width: number,
    private readonly height: number,
    /** Of what is added at a time, at least. */
    size = 1,
    private readonly channels = 4,
  ) {
    this.columns = Math.min(MOST_FIELDS, Math.ceil(width / size))
    this.rows = Math.min(MOST_FIELDS, Math.ceil(height / size))
    this.sums = new Float64Array(this.columns * this.rows * channels)
    this.counts = new Uint32Array(this.sums.length)
  }

  /**
   * Gives the place of the field's first channel in the sums; callers add the channel to it. With
   * 32 columns over 100 pixels, x = 50 falls into column 16.
   */
  at(x: number, y: number): number {
    const column = Math.min(this.columns - 1, Math.floor((x * this.columns) / this.width))
    const row = Math.min(this.rows - 1, Math.floor((y * this.rows) / this.height))
    return (row * this.columns + column) * this.channels
  }

  /**
   * The weight lets colours count by their alpha, so that invisible pixels don't tint a field.
   */
  add(index: number, value: number, weight = 1): void {
    this.sums[index]! += value * weight
    this.counts[index]! += weight
  }

  /**
   * A field without any weight gives 0 instead of dividing by zero. As an arrow function it keeps
   * its object when jpegTones takes it out by itself.
   */
  mean = (index: number): number => this.sums[index]! / (this.counts[index] || 1)

  /**
   * Calls colorOf with the place of each field's first channel, which is not the place in the
   * result when there are three channels. The clamped array rounds, and cuts off what lies outside
   * 0 to 255.
   */
  tones(colorOf: (index: number) => readonly [red: number, green: number, blue: number, alpha: number]): PictureTones {
    const { columns, rows, channels } = this
    const fields = new Uint8ClampedArray(columns * rows * 4)
    for (let field = 0; field < columns * rows; field++) fields.set(colorOf(field * channels), field * 4)
    return { columns, rows, fields }
  }
}

/**
 * The bytes may be a part of a larger buffer, so the view needs their offset; without it, reads
 * would begin at the buffer's start.
 */
const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)

function pngTones(bytes: Uint8Array): PictureTones | undefined {
  const view = viewOf(bytes)
  // Interlaced pictures begin with every eighth pixel of every eighth row, which is enough.
  const [width, height] = [16, 20].map((at) => Math.ceil(view.getUint32(at) / (bytes[28] ? 8 : 1))) as [number, number]
  const [depth, type] = [bytes[24]!, bytes[25]!]
  // Channels by colour type: grey 1, colour 3, palette 1, grey with alpha 2, colour with alpha 4.
  // The zeros are types that don't exist, and end in undefined below.
  const channels = [1, 0, 3, 1, 2, 0, 4][type]
  if (!channels || !width || !height || width * height > MOST_PIXELS) return undefined
  const chunks: Uint8Array[] = []
  let palette: Uint8Array = new Uint8Array()
  let alphas: Uint8Array = new Uint8Array()
  // A chunk is its length, its name, the body and a checksum, which makes 12 bytes besides the
  // body. The pixel data may be spread over several chunks that form one packed stream, so they
  // are joined before unpacking.
  for (let at = 8; at + 12 <= bytes.length;) {
    const length = view.getUint32(at)
    const body = bytes.subarray(at + 8, at + 8 + length)
    const name = String.fromCharCode(...bytes.subarray(at + 4, at + 8))
    if (name === 'PLTE') palette = body
    if (name === 'tRNS') alphas = body
    if (name === 'IDAT') chunks.push(body)
    at += length + 12
  }
  const packed = new Uint8Array(chunks.reduce((size, { length }) => size + length, 0))
  chunks.reduce((at, chunk) => (packed.set(chunk, at), at + chunk.length), 0)
  // How many bytes back the same channel of the pixel before lies. Pixels smaller than a byte use
  // the byte before.
  const step = Math.max(1, (channels * depth) / 8)
  const stride = Math.ceil((width * channels * depth) / 8)
  // Each row has one byte for its filter in front. An interlaced picture unpacks to later passes
  // too, so it gets more room, but only the first pass at the front is read.
  const rows = unzlibSync(packed, { out: new Uint8Array(height * (stride + 1) * (bytes[28] ? 80 : 1)) })
  const fields = new Fields(width, height)
  // Some pixels of each field are enough.
  const [across, down] = [width, height].map((size) => Math.ceil(size / (8 * MOST_FIELDS))) as [number, number]
  // Gives a channel as 0 to 255, but a palette place unscaled. Of 16 bits the upper byte is
  // enough. With a depth of 2, index 5 starts at bit 10: byte 1, shifted right by 4; a grey of 2
  // there becomes 2 * 255 / 3 = 170.
  const sample = (start: number, index: number) => {
    if (depth === 8) return rows[start + index]!
    if (depth === 16) return rows[start + 2 * index]!
    const value = (rows[start + ((index * depth) >> 3)]! >> (8 - depth - ((index * depth) & 7))) & ((1 << depth) - 1)
    return type === 3 ? value : (value * 255) / ((1 << depth) - 1)
  }
  for (let y = 0; y < height; y++) {
    const start = y * (stride + 1) + 1
    // Rows that aren't sampled are restored as well, because the row below may need them.
    unfilter(rows, start, stride, step, y > 0)
    for (let x = 0; x < width && y % down === 0; x += across) {
      const first = sample(start, x * channels)
      const isColor = type === 2 || type === 6
      const color = (at: number) =>
        type === 3 ? palette[first * 3 + at]! : isColor ? sample(start, x * channels + at) : first
      // The list of alphas may be shorter than the palette; colours beyond its end are opaque.
      const alpha = type === 3 ? (alphas[first] ?? 255) : type >= 4 ? sample(start, x * channels + channels - 1) : 255
      const field = fields.at(x, y)
      for (let at = 0; at < 3; at++) fields.add(field + at, color(at), alpha)
      fields.add(field + 3, alpha)
    }
  }
  return fields.tones((at) => [fields.mean(at), fields.mean(at + 1), fields.mean(at + 2), fields.mean(at + 3)])
}

/** Rows tell the difference to what stands before and above. */
function unfilter(rows: Uint8Array, start: number, stride: number, step: number, hasAbove: boolean): void {
  // Works in place, from left to right, so that left, up and corner are bytes already restored.
  // The byte above lies stride + 1 back, because of the filter byte before each row.
  const kind = rows[start - 1]
  if (!kind) return
  for (let at = 0; at < stride; at++) {
    const left = at >= step ? rows[start + at - step]! : 0
    const up = hasAbove ? rows[start + at - stride - 1]! : 0
    const corner = hasAbove && at >= step ? rows[start + at - stride - 1 - step]! : 0
    let guess = kind === 1 ? left : kind === 2 ? up : (left + up) >> 1
    // Takes whichever neighbour is nearest to left + up - corner, with ties going to left, then
    // up. For left 10, up 20 and corner 12 the distances are 8, 2 and 6, so up is taken.
    if (kind === 4) {
      const [a, b, c] = [Math.abs(up - corner), Math.abs(left - corner), Math.abs(left + up - 2 * corner)]
      guess = a <= b && a <= c ? left : b <= c ? up : corner
    }
    // The sum wraps at 256, as the filter requires: 250 + 10 becomes 4.
    rows[start + at]! += guess
  }
}

/** What a GIF's packed pixels are, as places in its palette. */
function gifPixels(packed: Uint8Array, codeSize: number, count: number): Uint8Array {
  const pixels = new Uint8Array(count)
  const [clear, end] = [1 << codeSize, (1 << codeSize) + 1]
  // Each code stands for a stretch of what came before.
  const [starts, lengths] = [new Uint32Array(4096), new Uint32Array(4096)]
  // Codes grow from codeSize + 1 bits up to 12. A before of -1 means that no stretch precedes, as
  // at the start and after a clear code.
  let [next, size, before, done, held, bits] = [end + 1, codeSize + 1, -1, 0, 0, 0]
  for (let at = 0; done < count;) {
    while (bits < size) {
      // Data that ends early leaves the other pixels at 0.
      if (at >= packed.length) return pixels
      held |= packed[at++]! << bits
      bits += 8
    }
    const code = held & ((1 << size) - 1)
    held >>>= size
    bits -= size
    if (code === end) break
    if (code === clear) {
      ;[next, size, before] = [end + 1, codeSize + 1, -1]
      continue
    }
    const start = done
    // The new entry is made before the code is looked up, since the code may be that very entry.
    // With codeSize 2, the codes 1 and 6 give the pixels 1, 1, 1: entry 6 starts at pixel 0 with
    // length 2, and its second pixel is the one just copied. Once 4096 entries exist, no more are
    // added.
    if (before >= 0 && next < 4096) {
      // The stretch before, and the first pixel of this one.
      lengths[next] = start - before + 1
      starts[next++] = before
      if (next === 1 << size && size < 12) size++
    }
    if (code < clear) pixels[done++] = code
    else {
      const from = starts[code]!
      // Has to copy one pixel at a time, forwards, because the stretch may overlap what is being
      // written.
      for (let index = 0; index < lengths[code]! && done < count; index++) pixels[done++] = pixels[from + index]!
    }
    before = start
  }
  return pixels
}

/** The first picture of those that move. */
function gifTones(bytes: Uint8Array): PictureTones | undefined {
  const view = viewOf(bytes)
  // The top bit of the flags tells that there is a palette, the lowest three how long it is: 7
  // gives 6 << 7 = 768 bytes, or 256 colours. Without one, the result is empty.
  const paletteAt = (at: number, flags: number) => bytes.subarray(at, flags & 128 ? at + (6 << (flags & 7)) : at)
  let palette = paletteAt(13, bytes[10]!)
  let clear = -1
  for (let at = 13 + palette.length; at < bytes.length;) {
    const isPicture = bytes[at] === 0x2c
    if (!isPicture && bytes[at] !== 0x21) return undefined
    const [width, height, flags] = [view.getUint16(at + 5, true), view.getUint16(at + 7, true), bytes[at + 9]!]
    if (isPicture) {
      if (!width || !height || width * height > MOST_PIXELS) return undefined
      const own = paletteAt(at + 10, flags)
      if (own.length) palette = own
      // Passes the 10 bytes of the description, the palette and the code size, which is then the
      // byte just before the data.
      at += 11 + own.length
    } else {
      // A control block before the picture names the palette place that is see-through.
      if (bytes[at + 1] === 0xf9 && bytes[at + 3]! & 1) clear = bytes[at + 6]!
      at += 2
    }
    const codeSize = bytes[at - 1]!
    const parts: number[] = []
    // Data comes in pieces, each behind a byte with its length, and a length of 0 ends them. The
    // parts hold where those length bytes are.
    for (; bytes[at]; at += bytes[at]! + 1) if (isPicture) parts.push(at)
    at++
    if (!isPicture) continue
    const packed = new Uint8Array(parts.reduce((size, part) => size + bytes[part]!, 0))
    parts.reduce(
      (to, part) => (packed.set(bytes.subarray(part + 1, part + 1 + bytes[part]!), to), to + bytes[part]!),
      0,
    )
    const pixels = gifPixels(packed, codeSize, width * height)
    const fields = new Fields(width, height)
    // Every eighth row comes first, then those between.
    const starts = flags & 64 ? [0, 4, 2, 1] : [0]
    // Lists the rows in the order in which they are stored. Interlaced with a height of 10, that
    // is 0, 8, 4, 2, 6, 1, 3, 5, 7, 9.
    const rows = starts.flatMap((start, index) => {
      const apart = flags & 64 ? [8, 8, 4, 2][index]! : 1
      return Array.from({ length: Math.ceil((height - start) / apart) }, (_, row) => start + row * apart)
    })
    rows.forEach((y, row) => {
      for (let x = 0; x < width; x++) {
        const index = pixels[row * width + x]!
        const [field, alpha] = [fields.at(x, y), index === clear ? 0 : 255]
        for (let part = 0; part < 3; part++) fields.add(field + part, palette[index * 3 + part]!, alpha)
        fields.add(field + 3, alpha)
      }
    })
    return fields.tones(
      (field) => [0, 1, 2, 3].map((part) => fields.mean(field + part)) as [number, number, number, number],
    )
  }
  return undefined
}

/**
 * One colour channel of the photo. Across and down tell how densely it is sampled compared to the
 * others, scale is the step by which its means are multiplied, and isKnown is set once a scan has
 * given its means.
 */
interface JpegPart {
  readonly id: number
  readonly across: number
  readonly down: number
  readonly scale: number
  isKnown: boolean
}

/** The bits of a scan, with zeros behind its end. */
class JpegBits {
  private held = 0
  private count = 0

  constructor(
    private readonly bytes: Uint8Array,
    private at: number,
  ) {}

  /** A letter of a code, whose table has its length and meaning for all 16 bits that may begin with it. */
  letter(table: Uint16Array): number {
    this.fill()
    // An entry holds the length of the code in its upper byte and the meaning in its lower one.
    // Filling first leaves at least 25 bits, more than the 16 looked at.
    const found = table[(this.held >>> (this.count - 16)) & 0xffff]!
    this.count -= found >> 8
    return found & 0xff
  }

  /** A number of so many bits, half of which are negative. */
  number(length: number): number {
    if (length === 0) return 0
    this.fill()
    this.count -= length
    const value = (this.held >>> this.count) & ((1 << length) - 1)
    // A leading 0 bit marks a negative number: of three bits, 101 is 5, while 010 is 2 - 8 + 1 =
    // -5.
    return value < 1 << (length - 1) ? value - (1 << length) + 1 : value
  }

  /**
   * Drops the bits left over, as the data goes on at a whole byte behind the mark.
   */
  restart(): void {
    this.count = 0
    while (this.at + 1 < this.bytes.length && (this.bytes[this.at] !== 0xff || !(this.bytes[this.at + 1]! & 0xd0))) {
      this.at++
    }
    this.at += 2
  }

  /**
   * A mark is never passed: the position stays there and zeros are handed out, until restart moves
   * on.
   */
  private fill(): void {
    while (this.count <= 24) {
      let byte = this.bytes[this.at] ?? 0
      if (byte === 0xff) {
        // A byte of zeros follows where this is no mark.
        if (this.bytes[this.at + 1] === 0) this.at += 2
        else byte = 0
      } else this.at++
      this.held = (this.held << 8) | byte
      this.count += 8
    }
  }
}

/**
 * The 16 counts of codes per length come first, then the letters. Codes are given out in rising
 * order, so one of length 2 fills 16384 entries in a row: all 16-bit values that begin with it.
 */
function jpegCode(bytes: Uint8Array, at: number): Uint16Array {
  const table = new Uint16Array(0x10000)
  let [code, letter] = [0, at + 16]
  for (let length = 1; length <= 16; length++) {
    for (let index = 0; index < bytes[at + length - 1]!; index++, letter++) {
      const size = 1 << (16 - length)
      table.fill((length << 8) | bytes[letter]!, code, code + size)
      code += size
    }
  }
  return table
}

/** Photos hold the mean of each 8 by 8 pixels by itself, so that nothing else has to be worked out. */
function jpegTones(bytes: Uint8Array): PictureTones | undefined {
  const view = viewOf(bytes)
  const codes = new Map<number, Uint16Array>()
  const scales = new Map<number, number>()
  let parts: JpegPart[] = []
  let [width, height, interval, isProgressive, isPlainRgb] = [0, 0, 0, false, false]
  let fields: Fields | undefined
  for (let at = 2; at + 4 < bytes.length;) {
    const mark = bytes[at + 1]!
    // Steps on byte by byte where no block begins. This is also how the walk gets through the
    // packed data behind a scan, whose stuffed zeros and restart marks are passed over here.
    if (bytes[at] !== 0xff || mark === 0 || mark === 0xff || (mark >= 0xd0 && mark <= 0xd8)) {
      at++
      continue
    }
    const end = at + 2 + view.getUint16(at + 2)
    let from = at + 4
    if (mark === 0xdb) {
      while (from < end) {
        // Only the first step of each table is kept, the one for the mean. The tables have 64
        // steps of one or two bytes behind their leading byte.
        const isWide = bytes[from]! > 15
        scales.set(bytes[from]! & 15, isWide ? view.getUint16(from + 1) : bytes[from + 1]!)
        from += isWide ? 129 : 65
      }
    } else if (mark === 0xc4) {
      while (from < end) {
        // The key is the byte as it stands: below 16 for codes of means, from 16 on for the rest,
        // as the scan looks them up.
        codes.set(bytes[from]!, jpegCode(bytes, from + 1))
        from += 17 + bytes.subarray(from + 1, from + 17).reduce((sum, one) => sum + one, 0)
      }
    } else if (mark === 0xdd) interval = view.getUint16(from)
    else if (mark === 0xee && bytes[from] === 0x41) isPlainRgb = bytes[from + 11] === 0
    else if (mark >= 0xc0 && mark <= 0xc2) {
      isProgressive = mark === 0xc2
      ;[height, width] = [view.getUint16(from + 1), view.getUint16(from + 3)]
      parts = Array.from({ length: bytes[from + 5]! }, (_, index): JpegPart => {
        const [id, size, scale] = bytes.subarray(from + 6 + 3 * index)
        return { id: id!, across: size! >> 4, down: size! & 15, scale: scales.get(scale!) ?? 1, isKnown: false }
      })
      // Inks of printers say little of what is seen.
      if (!width || !height || width * height > MOST_PIXELS || (parts.length !== 1 && parts.length !== 3))
        return undefined
      // The channel sampled least has one mean for so many pixels; smaller fields could miss it.
      fields = new Fields(width, height, 8 * Math.max(...parts.flatMap(({ across, down }) => [across, down])), 3)
    } else if (mark >= 0xc3 && mark <= 0xcf) return undefined
    else if (mark === 0xda && fields) {
      const count = bytes[from]!
      const [start, , shifts] = bytes.subarray(from + 1 + 2 * count)
      // Takes only scans that hold the means in their first, coarse pass. Later passes of a
      // progressive photo, which refine them or add detail, are skipped.
      if (start === 0 && shifts! < 16) {
        const scan = Array.from({ length: count }, (_, index) => {
          const [id, tables] = bytes.subarray(from + 1 + 2 * index)
          const part = parts.findIndex((one) => one.id === id)
          return { part, mean: codes.get(tables! >> 4), rest: codes.get(16 + (tables! & 15)) }
        })
        if (scan.some(({ part, mean, rest }) => part < 0 || !mean || (!isProgressive && !rest))) return undefined
        const [across, down] = [0, 1].map((side) => Math.max(...parts.map((one) => (side ? one.down : one.across))))
        const isAlone = count === 1
        const bits = new JpegBits(bytes, end)
        const before = parts.map(() => 0)
        const only = parts[scan[0]!.part]!
        // A channel alone in its scan is stored block by block, without the padding to whole
        // units. At 100 pixels wide and a largest across of 2, there are 7 units, but 13 blocks
        // for a lone channel with across 2.
        const columns = Math.ceil((width * (isAlone ? only.across : 1)) / (8 * across!))
        const rows = Math.ceil((height * (isAlone ? only.down : 1)) / (8 * down!))
        for (let unit = 0; unit < columns * rows; unit++) {
          if (interval && unit > 0 && unit % interval === 0) {
            bits.restart()
            before.fill(0)
          }
          const [column, row] = [unit % columns, Math.floor(unit / columns)]
          for (const { part, mean, rest } of scan) {
            const one = parts[part]!
            const [wide, high] = isAlone ? [1, 1] : [one.across, one.down]
            for (let block = 0; block < wide * high; block++) {
              // Means are stored as differences to the block before of the same channel, so none
              // may be left out.
              before[part]! += bits.number(bits.letter(mean!))
              // The other 63 values aren't used, but their bits must be read to reach the next
              // block. The upper half of a letter counts zeros to skip, the lower half is the
              // length of the number that follows; a letter of 0 ends the block.
              for (let known = 1; !isProgressive && known < 64; known++) {
                const next = bits.letter(rest!)
                if (next === 0) break
                known += next >> 4
                bits.number(next & 15)
              }
              const x = ((column * wide + (block % wide)) * 8 * across!) / one.across
              const y = ((row * high + Math.floor(block / wide)) * 8 * down!) / one.down
              // Blocks that only fill up the edge are dropped here, after their bits and
              // difference have been taken in.
              if (x >= width || y >= height) continue
              // The stored value is eight times the mean, counted from 128: 10 with a scale of 16
              // gives 128 + 160 / 8 = 148.
              const value = 128 + ((before[part]! << (shifts! & 15)) * one.scale) / 8
              fields.add(fields.at(x, y) + part, value)
            }
          }
        }
        for (const { part } of scan) parts[part]!.isKnown = true
        // Channels may come in separate scans, so the walk goes on until each has its means.
        if (parts.every(({ isKnown }) => isKnown)) break
      }
    }
    at = end
  }
  if (!fields || !parts.every(({ isKnown }) => isKnown)) return undefined
  const { mean } = fields
  return fields.tones((at) => {
    const [light, blue, red] = [mean(at), mean(at + 1) - 128, mean(at + 2) - 128]
    if (parts.length === 1) return [light, light, light, 255]
    if (isPlainRgb) return [light, blue + 128, red + 128, 255]
    // From brightness and two colour differences to red, green and blue. Light 100, blue 0 and red
    // 50 give about 170, 64 and 100.
    return [light + 1.402 * red, light - 0.344 * blue - 0.714 * red, light + 1.772 * blue, 255]
  })
}

/** What a photo or drawing looks like from afar. Nothing for kinds that aren't known here, and for damaged ones. */
export function pictureTones(bytes: Uint8Array): PictureTones | undefined {
  const type = pictureTypeOf(bytes)
  // Damaged files show up as errors, such as a read behind the end of the view or a packed stream
  // that can't be unpacked.
  try {
    if (type === 'image/png') return pngTones(bytes)
    if (type === 'image/jpeg') return jpegTones(bytes)
    return type === 'image/gif' ? gifTones(bytes) : undefined
  } catch {
    return undefined
  }
}
