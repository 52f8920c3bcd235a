/*
 * Reads the font and colour tables of an RTF document and answers lookups by number. `RtfFonts`
 * also decodes bytes into text, since the code page depends on the font. Both have to read their
 * table before a lookup can find anything; until then `decode` falls back on the code page of the
 * document.
 */
import { codePageDecoder, attributeText } from '@/ooxml'
import { cleaned } from '../cleaned'
import type { Colors, Fonts } from '../document/look'
import { purposeOf, type RtfGroup, type RtfNode } from './syntax'

/** Code pages by the numbers that fonts have for their letters. */
const CODE_PAGES: Readonly<Record<number, number>> = {
  0: 1252,
  77: 10_000,
  128: 932,
  129: 949,
  134: 936,
  136: 950,
  161: 1253,
  162: 1254,
  163: 1258,
  177: 1255,
  178: 1256,
  186: 1257,
  204: 1251,
  222: 874,
  238: 1250,
}
const SYMBOLS = 2

interface Font {
  name: string
  charset: number | undefined
  codePage: number | undefined
}

export class RtfFonts implements Fonts {
  private readonly fonts = new Map<number, Font>()
  /**
   * Decoders by code page, shared by the fonts that use the same one.
   */
  private readonly decoders = new Map<number, ReturnType<typeof codePageDecoder>>()

  constructor(
    private readonly codePage: number,
    readonly first: number | undefined,
  ) {}

  read(table: RtfGroup): void {
    let font: Font | undefined
    const visit = (nodes: readonly RtfNode[]) => {
      for (const node of nodes) {
        if (node.kind === 'group') {
          // Optional groups and alternative names are passed over, or their letters would run into
          // the font's own name.
          if (!purposeOf(node).isOptional && purposeOf(node).word !== 'falt') visit(node.nodes)
        } else if (node.kind === 'text') {
          if (font) font.name += this.decode(node.bytes, undefined)
        } else if (node.word === 'f') {
          // Text and words that follow belong to this font, until the next `f`. A number that
          // comes twice keeps the later font.
          font = { name: '', charset: undefined, codePage: undefined }
          this.fonts.set(node.value ?? 0, font)
        } else if (font && node.word === 'fcharset') font.charset = node.value
        else if (font && node.word === 'cpg') font.codePage = node.value
      }
    }
    visit(table.nodes)
    // "Arial;" becomes "Arial". This waits until the end because a name may arrive in several
    // pieces.
    for (const one of this.fonts.values()) one.name = cleaned(one.name.replace(/;.*/s, '')).trim()
  }

  /** As the value of an attribute. */
  nameOf(number: number | undefined): string | undefined {
    const name = number === undefined ? undefined : this.fonts.get(number)?.name
    return name ? attributeText(name) : undefined
  }

  /** Letters of such a font are pictures with numbers. */
  isSymbolic(number: number | undefined): boolean {
    return number !== undefined && this.fonts.get(number)?.charset === SYMBOLS
  }

  decode(bytes: Uint8Array, number: number | undefined): string {
    const { charset, codePage } = (number === undefined ? undefined : this.fonts.get(number)) ?? {}
    // The font's own code page wins, then the one for its charset, then the document's. Charset
    // 128 without a page of its own gives 932; a page of 0 counts as none.
    const page = codePage || CODE_PAGES[charset ?? -1] || this.codePage
    let decoder = this.decoders.get(page)
    if (!decoder) this.decoders.set(page, (decoder = codePageDecoder(page)))
    return decoder.decode(bytes)
  }
}

export class RtfColors implements Colors {
  private readonly colors: (string | undefined)[] = []

  read({ nodes }: RtfGroup): void {
    // A semicolon (0x3b) ends each colour. The table `;\red255\green0\blue0;` gives undefined at
    // 0, the automatic colour, and "FF0000" at 1.
    let parts: Record<string, number> = {}
    for (const node of nodes) {
      if (node.kind === 'word') parts[node.word] = node.value ?? 0
      else if (node.kind === 'text') {
        for (const byte of node.bytes) {
          if (byte !== 0x3b) continue
          const { red, green, blue } = parts
          const hex = [red, green, blue].map((part) => ((part ?? 0) & 255).toString(16).padStart(2, '0'))
          this.colors.push(red === undefined ? undefined : hex.join('').toUpperCase())
          parts = {}
        }
      }
    }
  }

  /** Nothing for the automatic colour. */
  hex(number: number | undefined): string | undefined {
    return number === undefined ? undefined : this.colors[number]
  }
}
