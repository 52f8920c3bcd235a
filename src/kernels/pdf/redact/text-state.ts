import {
  combine,
  identity,
  type Matrix,
  type PdfFile,
  PdfRef,
  type PdfValue,
  readFont,
  type ReadFont,
} from '@/kernels/pdf-core'

/** What a content stream has set so far; copies are cheap. */
export interface GraphicsState {
  readonly matrix: Matrix
  readonly lineWidth: number
  readonly font: ReadFont | undefined
  readonly fontValue: PdfValue
  readonly size: number
  readonly charSpace: number
  readonly wordSpace: number
  /** 1 for letters of their usual width. */
  readonly stretch: number
  readonly leading: number
  readonly rise: number
  /** The name of a pattern that areas are filled with. */
  readonly pattern: string | undefined
  /** That of lines. */
  readonly linePattern: string | undefined
}

export const initialState = (matrix: Matrix = identity): GraphicsState => ({
  matrix,
  lineWidth: 1,
  font: undefined,
  fontValue: null,
  size: 0,
  charSpace: 0,
  wordSpace: 0,
  stretch: 1,
  leading: 0,
  rise: 0,
  pattern: undefined,
  linePattern: undefined,
})

/** Fonts that were read, by their objects. */
export class FontCache {
  private readonly fonts = new Map<number, ReadFont | undefined>()

  constructor(private readonly file: PdfFile) {}

  get(value: PdfValue): ReadFont | undefined {
    if (!(value instanceof PdfRef)) return readFont(this.file, value)
    if (!this.fonts.has(value.number)) this.fonts.set(value.number, readFont(this.file, value))
    return this.fonts.get(value.number)
  }
}

/** Where the next sign goes, and where its line began. */
export class TextPlace {
  matrix: Matrix = identity
  private line: Matrix = identity

  set(matrix: Matrix): void {
    this.matrix = this.line = matrix
  }

  nextLine(x: number, y: number): void {
    this.set(combine([1, 0, 0, 1, x, y], this.line))
  }

  advance(x: number, y: number): void {
    this.matrix = combine([1, 0, 0, 1, x, y], this.matrix)
  }
}
