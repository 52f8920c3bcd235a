import UTIF, { type IFD } from 'utif2'
import { KernelFailure } from '../../frame'
import { encodePng } from '@/graphics/pictures'
import { decodeFax, type FaxStrip } from './fax'
import { decodeLzw } from './lzw'
import { secureDirectories } from './tiff-directories'
import { SampleKind, samplePixels } from './tiff-samples'

export interface TiffPage {
  readonly width: number
  readonly height: number
  /** Number of full pages in the file. */
  readonly pages: number
  /** As the file stored the page, 1 to 8; the picture is upright already. */
  readonly orientation: number
}

const maxPixels = 120_000_000

const tag = (page: IFD, number: number): number | undefined => {
  const value = (page as unknown as Record<string, unknown>)[`t${number}`]
  return Array.isArray(value) && typeof value[0] === 'number' ? value[0] : undefined
}

/** A small preview, or a mask, that stands among the pages. */
const isReduced = (page: IFD): boolean => ((tag(page, 254) ?? 0) & 5) !== 0 || tag(page, 255) === 2

/** One page of a TIFF file, upright, as a PNG. */
export function decodeTiffPage(file: Uint8Array, index: number): { readonly page: TiffPage; readonly png: Uint8Array } {
  const { buffer } = new Uint8Array(file)
  const directories = readDirectories(buffer)
  const full = directories.filter((page) => !isReduced(page))
  const pages = full.length ? full : directories
  const page = pages[index]
  if (!page) throw new KernelFailure('InvalidRange', `The TIFF file has no page ${index + 1}.`)
  const [width, height] = [tag(page, 256) ?? 0, tag(page, 257) ?? 0]
  if (!(width > 0 && height > 0)) throw damaged()
  if (width * height > maxPixels) {
    const message = `A TIFF page may have at most ${maxPixels / 1_000_000} million pixels.`
    throw new KernelFailure('LimitExceeded', message, { reason: 'limit' })
  }
  const pixels = readPixels(buffer, page, directories)
  if (pixels.length < width * height * 4) throw damaged()
  const orientation = tag(page, 274) ?? 1
  const upright = turnUpright(pixels, width, height, orientation)
  return {
    page: { width: upright.width, height: upright.height, pages: pages.length, orientation },
    png: encodePng(upright.pixels, upright.width, upright.height, colourProfile(page)),
  }
}

/** What scanners and cameras say of their colours; nothing of those that were only turned into red, green and blue. */
function colourProfile(page: IFD): Uint8Array | undefined {
  const { t34675: profile } = page as unknown as Record<string, unknown>
  if (!(profile instanceof Uint8Array)) return undefined
  return String.fromCharCode(...profile.subarray(16, 20)) === 'RGB ' ? profile : undefined
}

const damaged = (cause?: unknown) =>
  new KernelFailure('InvalidData', 'The TIFF file is damaged.', { reason: 'damaged' }, { cause })

function readDirectories(buffer: ArrayBuffer): IFD[] {
  if (!secureDirectories(new Uint8Array(buffer))) throw damaged()
  try {
    const directories = UTIF.decode(buffer)
    if (directories.length) return directories
  } catch (error) {
    throw damaged(error)
  }
  throw damaged()
}

const knownCompressions = new Set([1, 2, 3, 4, 5, 6, 7, 8, 32773, 32809, 32946, 34892])

/** Some pages need the others, which the library's types don't tell. */
const decodeImage = UTIF.decodeImage as (file: ArrayBuffer, page: IFD, all: readonly IFD[]) => void

function readPixels(buffer: ArrayBuffer, page: IFD, directories: readonly IFD[]): Uint8Array {
  const compression = tag(page, 259) ?? 1
  if (!knownCompressions.has(compression)) {
    throw unsupported(`compression ${compression}`)
  }
  if (!secureStrips(page, buffer.byteLength)) throw damaged()
  try {
    if (tag(page, 284) === 2) return colourPixels(joinPlanes(buffer, page))
    decodeImage(buffer, page, directories)
    return colourPixels(page)
  } catch (error) {
    throw error instanceof KernelFailure ? error : damaged(error)
  }
}

const unsupported = (what: string) =>
  new KernelFailure('NotSupported', `TIFF pictures of ${what} can't be read.`, { reason: 'unsupported' })

const FLOAT = 3
/** Colours that the library knows how to read: of a list, and two that separate light from colour. */
const libraryKinds = new Set([3, 6, 32845])
const kindOf = (number: number) => Object.values(SampleKind).find((kind) => kind === number)

function colourPixels(page: IFD): Uint8Array {
  const { data, width, height, isLE } = page as IFD & { readonly isLE: boolean }
  const depth = tag(page, 258) ?? 1
  const channels = tag(page, 277) ?? 1
  const number = tag(page, 262) ?? (depth === 1 ? SampleKind.whiteIsZero : SampleKind.rgb)
  const kind = number === SampleKind.rgb && channels < 3 ? SampleKind.blackIsZero : kindOf(number)
  const [isFloat, isForetold] = [tag(page, 339) === FLOAT, depth > 16 && (tag(page, 317) ?? 1) !== 1]
  if (isForetold || ![1, 2, 4, 8, 16, 32].includes(depth)) throw unsupported(`${depth} bits a colour`)
  if (isFloat || libraryKinds.has(number)) return UTIF.toRGBA8(page)
  if (kind === undefined) throw unsupported(`colours of kind ${number}`)
  const beside = ([undefined, 'premultiplied', 'alpha'] as const)[tag(page, 338) ?? 2]
  // The library has turned those of 16 bits.
  return samplePixels({ kind, data, width, height, channels, depth, isHighestLast: isLE || depth === 16, beside })
}

/** Some kinds are unpacked here: the library may never come to an end with damaged ones. */
Object.assign(UTIF.decode, {
  _decodeG2: decodeFaxAs('runs'),
  _decodeG3: decodeFaxAs('ended'),
  _decodeG4: decodeFaxAs('compared'),
  _decodeLZW: decodeLzw,
})

interface JpegDecoder {
  getData(wanted: {
    readonly width: number
    readonly height: number
    forceRGB: boolean
    isSourcePDF: boolean
  }): Uint8Array
}
const { prototype: jpegDecoder } = (UTIF as unknown as { readonly JpegDecoder: { readonly prototype: JpegDecoder } })
  .JpegDecoder
const { getData } = jpegDecoder
/** Grey and inks stay what the page says they are: the library would make three colours of them, which have no room. */
jpegDecoder.getData = function (wanted) {
  return getData.call(this, { ...wanted, forceRGB: false, isSourcePDF: true })
}

function decodeFaxAs(kind: FaxStrip['kind']) {
  return (
    data: Uint8Array,
    start: number,
    length: number,
    target: Uint8Array,
    targetStart: number,
    width: number,
    order: number,
    isMixed = false,
  ): void => decodeFax({ data, start, length, width, isReversed: order === 2, kind, isMixed }, target, targetStart)
}

/**
 * Keeps the pieces of a page within the file and their number within what the page needs. Answers whether its size and
 * depth can be at all.
 */
function secureStrips(page: IFD, length: number): boolean {
  const fields = page as unknown as Record<string, number[] | undefined>
  const [width = 0, height = 0, depth = 1, channels = 1] = [256, 257, 258, 277].map((number) => tag(page, number))
  if (depth > 64 || channels > 64) return false
  const planes = tag(page, 284) === 2 ? channels : 1
  const [tileWidth, tileHeight] = [tag(page, 322), tag(page, 323)]
  let count = Math.ceil(height / Math.max(1, Math.min(height, tag(page, 278) ?? height))) * planes
  if (tileWidth !== undefined || tileHeight !== undefined) {
    if (!tileWidth || !tileHeight || tileWidth > 2 * width + 1024 || tileHeight > 2 * height + 1024) return false
    count = Math.ceil(width / tileWidth) * Math.ceil(height / tileHeight) * planes
    if ((fields.t324?.length ?? 0) < count) return false
  }
  for (const [starts, sizes] of [
    ['t273', 't279'],
    ['t324', 't325'],
  ] as const) {
    const [offsets, lengths] = [fields[starts], fields[sizes]]
    if (!offsets) continue
    fields[starts] = offsets.slice(0, count)
    if (lengths)
      fields[sizes] = lengths.slice(0, count).map((size, i) => Math.max(0, Math.min(size, length - offsets[i]!)))
  }
  return true
}

/** The library reads colours that stand side by side; here each has a picture of its own. */
function joinPlanes(buffer: ArrayBuffer, page: IFD): IFD {
  const fields = page as unknown as Record<string, readonly number[]>
  const { t258: depths = [1], t277: [channels = 1] = [], t273: offsets = [], t279: lengths = [] } = fields
  const bytes = Math.max(1, depths[0]! >> 3)
  const perPlane = offsets.length / channels
  const planes = Array.from({ length: channels }, (_, channel) => {
    const strips = (all: readonly number[]) => all.slice(channel * perPlane, (channel + 1) * perPlane)
    const plane = {
      ...page,
      t258: [depths[0]],
      t277: [1],
      t262: [1],
      t284: [1],
      t273: strips(offsets),
      t279: strips(lengths),
    } as unknown as IFD
    UTIF.decodeImage(buffer, plane)
    return plane
  })
  const { width, height } = planes[0]!
  const data = new Uint8Array(width * height * bytes * channels)
  for (const [channel, plane] of planes.entries()) {
    for (let from = 0, to = channel * bytes; from < width * height * bytes; from += bytes, to += bytes * channels) {
      for (let byte = 0; byte < bytes; byte++) data[to + byte] = plane.data[from + byte]!
    }
  }
  return { ...page, t284: [1], data, width, height, isLE: planes[0]!.isLE! }
}

/** 2 to 4 are mirrored or upside down, 5 to 8 lie on their side. */
function turnUpright(source: Uint8Array, width: number, height: number, orientation: number) {
  if (orientation < 2 || orientation > 8) return { pixels: source.subarray(0, width * height * 4), width, height }
  const isSideways = orientation >= 5
  const size = isSideways ? { width: height, height: width } : { width, height }
  const from = new Uint32Array(source.slice(0, width * height * 4).buffer)
  const to = new Uint32Array(width * height)
  const isRightToLeft = [2, 3, 6, 7].includes(orientation)
  const isBottomToTop = [3, 4, 7, 8].includes(orientation)
  for (let y = 0; y < size.height; y++) {
    for (let x = 0; x < size.width; x++) {
      const across = isRightToLeft ? size.width - 1 - x : x
      const down = isBottomToTop ? size.height - 1 - y : y
      const [column, row] = isSideways ? [down, across] : [across, down]
      to[y * size.width + x] = from[row * width + column]!
    }
  }
  return { pixels: new Uint8Array(to.buffer), ...size }
}
