import { Deflate, Inflate, deflateSync, inflateSync } from 'fflate'
import { combineCrc32, crc32 } from './crc32'

/** Data as an archive holds it. */
export interface PackedData {
  readonly method: CompressionMethod
  /** Checksum and length of the data once unpacked. */
  readonly crc32: number
  readonly size: number
  /** The packed bytes, in order. They belong to the archive: read only. */
  readonly chunks: readonly Uint8Array[]
}

/** 0 stored, 8 deflated. Others are only copied. */
export type CompressionMethod = number
export const STORED = 0
export const DEFLATED = 8

/** Only little larger results than at the usual 6, in two thirds of its time. */
const LEVEL = 4

/** No data can grow more than this when it is inflated. */
export const MOST_EXPANSION = 1032

/** So much compressed data is inflated at a time: at worst it gives 33 MB. */
const SLICE = 0x8000

/** Up to here data is inflated in one go, which is faster. Data that lies about its length is noticed at the end only. */
const LARGEST_AT_ONCE = 2 ** 20

/** Deflates data, or stores it where that wouldn't make it smaller. */
export function packData(content: Uint8Array): PackedData {
  const whole = { crc32: crc32(content), size: content.length }
  if (content.length > 32 && !isAlreadyCompressed(content)) {
    const deflated = deflateSync(content, { level: LEVEL })
    if (deflated.length < content.length) return { ...whole, method: DEFLATED, chunks: [deflated] }
  }
  return { ...whole, method: STORED, chunks: [content] }
}

const COMPRESSED_FILES = ['\x89PNG', '\xff\xd8\xff', 'GIF8', 'PK\x03\x04', '\x1f\x8b\x08', 'ID3', 'wOFF', 'wOF2']

/** Whether the content begins like a picture, sound, film, font or archive that is compressed by itself. */
function isAlreadyCompressed(content: Uint8Array): boolean {
  const start = String.fromCharCode(...content.subarray(0, 12))
  return (
    COMPRESSED_FILES.some((signature) => start.startsWith(signature)) ||
    start.startsWith('ftyp', 4) ||
    start.startsWith('WEBP', 8)
  )
}

/** A stretch of data, deflated on its own, so that it can be kept while its neighbours change. */
export interface DeflatedPiece {
  readonly bytes: Uint8Array
  readonly crc32: number
  readonly size: number
}

export function deflatePiece(content: Uint8Array): DeflatedPiece {
  const chunks: Uint8Array[] = []
  const deflater = new Deflate({ level: LEVEL }, (chunk) => chunks.push(chunk))
  deflater.push(content)
  deflater.flush(true)
  return { bytes: joinChunks(chunks), crc32: crc32(content), size: content.length }
}

/** Pieces one after another as one valid stream. */
export function joinDeflatedPieces(pieces: readonly DeflatedPiece[]): PackedData {
  let checksum = 0
  let size = 0
  for (const piece of pieces) {
    checksum = combineCrc32(checksum, piece.crc32, piece.size)
    size += piece.size
  }
  const lastBlock = new Uint8Array([3, 0])
  return { method: DEFLATED, crc32: checksum, size, chunks: [...pieces.map(({ bytes }) => bytes), lastBlock] }
}

/** Inflates raw deflate data of a known length. It fails when the data is damaged or has another length. */
export function inflate(chunks: readonly Uint8Array[], size: number): Uint8Array {
  const content = new Uint8Array(size)
  const [first] = chunks
  if (chunks.length === 1 && first!.length <= LARGEST_AT_ONCE) {
    if (inflateSync(first!, { out: content }).length !== size) throw new Error('The data ends too early')
    return content
  }
  let position = 0
  for (const piece of inflateInPieces(chunks, size)) {
    content.set(piece, position)
    position += piece.length
  }
  return content
}

/** The same, piece by piece: only some hundred kilobytes are in memory at a time. */
export function* inflateInPieces(chunks: readonly Uint8Array[], size: number): Generator<Uint8Array, void> {
  const ready: Uint8Array[] = []
  const inflater = new Inflate((piece) => ready.push(piece))
  let rest = size
  for (const [index, chunk] of chunks.entries()) {
    for (let start = 0; start < chunk.length; start += SLICE) {
      inflater.push(chunk.subarray(start, start + SLICE), index === chunks.length - 1 && start + SLICE >= chunk.length)
      for (const piece of ready.splice(0)) {
        rest -= piece.length
        if (rest < 0) throw new Error('The data goes on past its stated end')
        if (piece.length) yield piece
      }
    }
  }
  if (rest) throw new Error('The data ends too early')
}

/** So much compressed data before the damage is given up at most. */
const SMALLEST_SLICE = 32

/**
 * What can be inflated of damaged data, up to where nothing follows from it any more. More than the stated length is a
 * sign that it went astray before; then it ends soon.
 */
export function inflateReadable(chunks: readonly Uint8Array[], size: number): Uint8Array {
  const packed = joinChunks(chunks)
  const pieces: Uint8Array[] = []
  let sound = 0
  // What was in the slice that fails is lost: from the last sound one on, another inflater takes smaller steps.
  for (const slice of [SLICE, SMALLEST_SLICE]) {
    let length = 0
    const inflater = new Inflate((piece) => {
      pieces.push(piece)
      length += piece.length
    })
    pieces.length = 0
    try {
      for (let start = 0; start < packed.length && length < size;) {
        const end = start + (start < sound ? SLICE : slice)
        inflater.push(packed.subarray(start, end))
        start = end
        sound = Math.max(sound, end)
      }
      break
    } catch {
      // The damage is known to a slice now.
    }
  }
  return joinChunks(pieces)
}

export function joinChunks(chunks: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const joined = new Uint8Array(chunks.reduce((length, chunk) => length + chunk.length, 0))
  let position = 0
  for (const chunk of chunks) {
    joined.set(chunk, position)
    position += chunk.length
  }
  return joined
}
