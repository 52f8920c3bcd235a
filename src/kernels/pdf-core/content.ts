/*
 * Splits a content stream into operators with their operands and byte positions, and does the
 * matrix arithmetic for placing what they draw. Reading is lazy: the generator moves one lexer
 * forward and lends it to the reader of inline images, which has to leave it behind the picture's
 * raw data. Matrices are six numbers, and combining them puts the one that applies first on the
 * left.
 */
import type { PdfFile } from './file'
import { isBlank, PdfKeyword, PdfLexer } from './lexer'
import { PdfDict, PdfName, PdfStream, type PdfValue } from './objects'

/** One operator of a content stream with what stands before it. */
export interface ContentOperation {
  readonly operator: string
  readonly operands: readonly PdfValue[]
  readonly start: number
  readonly end: number
  /** The picture of an inline image, whose operator is "BI". */
  readonly image?: PdfStream
}

/** Reads the operators of a content stream one after the other. */
export function* readContent(bytes: Uint8Array): Generator<ContentOperation, void> {
  const lexer = new PdfLexer(bytes, 0, bytes.length, false)
  let operands: PdfValue[] = []
  let start = -1
  for (;;) {
    lexer.skipBlanks()
    // Set at the first operand only, so that the range from start to end covers the operands along
    // with their operator.
    if (start < 0) start = lexer.position
    const token = lexer.next()
    // Operands that no operator follows are dropped.
    if (token === undefined) return
    if (!(token instanceof PdfKeyword)) {
      operands.push(token)
      continue
    }
    if (token.text === 'BI') {
      const image = readInlineImage(lexer)
      if (image) yield { operator: 'BI', operands: [], start, end: lexer.position, image }
    } else yield { operator: token.text, operands, start, end: lexer.position }
    // A new array is needed, since the operation just yielded still holds the old one.
    operands = []
    start = -1
  }
}

/** How many graphics states a page's content leaves open: what follows it would be drawn within them. */
export function openStates(content: Uint8Array): number {
  let open = 0
  for (const { operator } of readContent(content)) {
    if (operator === 'q') open++
    else if (operator === 'Q' && open) open--
  }
  return open
}

const longNames: Readonly<Record<string, string>> = {
  BPC: 'BitsPerComponent',
  CS: 'ColorSpace',
  D: 'Decode',
  DP: 'DecodeParms',
  F: 'Filter',
  H: 'Height',
  IM: 'ImageMask',
  I: 'Interpolate',
  W: 'Width',
}
const longValues: Readonly<Record<string, string>> = {
  G: 'DeviceGray',
  RGB: 'DeviceRGB',
  CMYK: 'DeviceCMYK',
  I: 'Indexed',
}

/**
 * Expects the lexer right behind "BI". Gives undefined when the data ends or a keyword other than
 * "ID" comes first.
 */
function readInlineImage(lexer: PdfLexer): PdfStream | undefined {
  const dict = new PdfDict()
  for (;;) {
    const key = lexer.next()
    if (key === undefined) return undefined
    if (key instanceof PdfKeyword) {
      if (key.text === 'ID') break
      return undefined
    }
    const value = lexer.next()
    if (!(key instanceof PdfName) || value === undefined || value instanceof PdfKeyword) continue
    const name = longNames[key.text] ?? key.text
    // Only color spaces get long values, within lists too: /CS [/I /RGB …] becomes Indexed over
    // DeviceRGB. Short filter names are stored as they stand.
    const long = (entry: PdfValue): PdfValue =>
      entry instanceof PdfName ? PdfName.of(longValues[entry.text] ?? entry.text) : entry
    const isColor = name === 'ColorSpace'
    dict.entries.set(
      name,
      isColor && Array.isArray(value) ? (value as readonly PdfValue[]).map(long) : isColor ? long(value) : value,
    )
  }
  const { bytes } = lexer
  // Just one blank belongs to "ID"; a second one is already data.
  const begin = lexer.position + (isBlank(bytes[lexer.position]) ? 1 : 0)
  // Starting behind the bytes that an uncompressed picture must have skips any "EI" among its
  // pixels.
  let end = begin + rawLength(dict)
  // The data ends before "EI" on its own; the letters may also stand within it.
  for (; end < bytes.length; end++) {
    if (bytes[end] !== 0x45 || bytes[end + 1] !== 0x49) continue
    const isAlone = (end === begin || isBlank(bytes[end - 1])) && (end + 2 >= bytes.length || isBlank(bytes[end + 2]))
    if (isAlone && looksLikeContent(bytes, end + 2)) break
  }
  lexer.position = Math.min(bytes.length, end + 2)
  // One blank before "EI" separates it from the data and is left out.
  const stop = end > begin && isBlank(bytes[end - 1]) ? end - 1 : end
  return new PdfStream(dict, bytes.subarray(begin, Math.min(stop, bytes.length)))
}

/** How long the data is at least, where it isn't compressed. */
function rawLength(dict: PdfDict): number {
  // The size of compressed data can't be worked out, so the search starts at once.
  if (dict.has('Filter')) return 0
  const number = (key: string, fallback: number) => {
    const value = dict.raw(key)
    return typeof value === 'number' ? value : fallback
  }
  const space = dict.raw('ColorSpace')
  const name = space instanceof PdfName ? space.text : ''
  // Other color spaces count as one component, which keeps the result a lower bound.
  const components = name === 'DeviceRGB' ? 3 : name === 'DeviceCMYK' ? 4 : 1
  const bits = dict.raw('ImageMask') === true ? 1 : number('BitsPerComponent', 8)
  // Rows fill whole bytes: a mask 10 wide and 3 high takes 2 bytes a row, 6 in all.
  return Math.ceil((number('Width', 0) * components * bits) / 8) * number('Height', 0)
}

/**
 * Compressed data may hold a lone "EI" by chance, but the 12 bytes after it are then rarely all
 * plain ASCII. At the end of the data there is nothing to object to.
 */
function looksLikeContent(bytes: Uint8Array, from: number): boolean {
  for (let index = from; index < Math.min(bytes.length, from + 12); index++) {
    const byte = bytes[index]!
    if (byte > 126 || (byte < 32 && !isBlank(byte))) return false
  }
  return true
}

export type Matrix = readonly [number, number, number, number, number, number]
export const identity: Matrix = [1, 0, 0, 1, 0, 0]

/** What `first` does, and then `second`. */
export const combine = (first: Matrix, second: Matrix): Matrix => [
  first[0] * second[0] + first[1] * second[2],
  first[0] * second[1] + first[1] * second[3],
  first[2] * second[0] + first[3] * second[2],
  first[2] * second[1] + first[3] * second[3],
  first[4] * second[0] + first[5] * second[2] + second[4],
  first[4] * second[1] + first[5] * second[3] + second[5],
]

/**
 * Doubling and then moving by 10 and 20, [2, 0, 0, 2, 10, 20], takes the point (3, 4) to (16, 28).
 */
export const apply = ([a, b, c, d, e, f]: Matrix, x: number, y: number): [number, number] => [
  a * x + c * y + e,
  b * x + d * y + f,
]

export function invert([a, b, c, d, e, f]: Matrix): Matrix | undefined {
  const determinant = a * d - b * c
  // A matrix that flattens everything onto a line or point has no inverse, and dividing by almost
  // zero would give useless numbers.
  if (Math.abs(determinant) < 1e-12) return undefined
  return [
    d / determinant,
    -b / determinant,
    -c / determinant,
    a / determinant,
    (c * f - d * e) / determinant,
    (b * e - a * f) / determinant,
  ]
}

export const matrixOf = (file: PdfFile, value: PdfValue): Matrix =>
  (file.numbers(value, 6) as unknown as Matrix | undefined) ?? identity

/** The smallest upright box around a rectangle that a matrix moves. */
export function movedBox(matrix: Matrix, [left, bottom, right, top]: readonly [number, number, number, number]) {
  // Any corner can become the outermost one. A quarter turn [0, 1, -1, 0, 0, 0] makes the box 0,
  // 0, 2, 1 into -1, 0, 0, 2.
  const corners = [
    apply(matrix, left, bottom),
    apply(matrix, right, bottom),
    apply(matrix, left, top),
    apply(matrix, right, top),
  ]
  const xs = corners.map(([x]) => x)
  const ys = corners.map(([, y]) => y)
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)] as const
}
