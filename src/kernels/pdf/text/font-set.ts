import { PdfDict, type PdfValue } from '@/kernels/pdf-core'
import { number } from '../drawing'
import type { TextFont } from './font'
import type { DrawnCharacter } from './joining'

const nameAt = (index: number) => `F${index + 1}`

/** The fonts that a drawing's text needs. Each sign is drawn in the first one that has it. */
export class FontSet implements Pick<TextFont, 'has' | 'width' | 'ascent' | 'descent'> {
  readonly ascent: number
  readonly descent: number

  /** Lines are as high as letters of `letterFonts`. */
  constructor(
    private readonly fonts: readonly TextFont[],
    private readonly letterFonts = fonts,
  ) {
    this.ascent = Math.max(...letterFonts.map((font) => font.ascent))
    this.descent = Math.min(...letterFonts.map((font) => font.descent))
  }

  /** Has one more font, beside which lines stay as high as they are. */
  with = (font: TextFont): FontSet => new FontSet([...this.fonts, font], this.letterFonts)

  private indexOf(character: string): number {
    return Math.max(
      0,
      this.fonts.findIndex((font) => font.has(character)),
    )
  }

  readonly has = (character: string): boolean => this.fonts.some((font) => font.has(character))

  width(character: string): number {
    return this.fonts[this.indexOf(character)]!.width(character)
  }

  /** What a text begins with. */
  select(size: number, index = 0): string {
    return `/${nameAt(index)} ${number(size)} Tf`
  }

  /** Draws signs from where the text stands. */
  show(signs: readonly DrawnCharacter[], size: number): string {
    if (this.fonts.length === 1) return `${this.fonts[0]!.encode(signs)} Tj\n`
    const runs: { readonly index: number; readonly signs: DrawnCharacter[] }[] = []
    for (const sign of signs) {
      const index = this.indexOf(sign.character)
      const run = runs.at(-1)
      if (run?.index === index) run.signs.push(sign)
      else runs.push({ index, signs: [sign] })
    }
    return runs
      .map((run) => `${this.select(size, run.index)} ${this.fonts[run.index]!.encode(run.signs)} Tj\n`)
      .join('')
  }

  /** The one that programs take that draw the text again. */
  get main(): PdfValue {
    return this.fonts[0]!.resource()
  }

  /** By their names in the drawing. */
  resources(): PdfDict {
    return PdfDict.of(Object.fromEntries(this.fonts.map((font, index) => [nameAt(index), font.resource()])))
  }
}
