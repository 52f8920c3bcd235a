import { codePageDecoder, escapeXml10Attribute } from '@/ooxml'
import { BorderBox } from './borders'
import {
  PARAGRAPH_DEFAULTS,
  PARAGRAPH_ORDER,
  paragraphElements,
  type ParagraphFormat,
  ParagraphWords,
  plainParagraph,
} from './paragraph-format'
import { groupsOf, purposeOf, type RtfGroup, type RtfNode } from './syntax'
import { changeText, differenceOf, type Elements, plainText, textElements, type TextFormat } from './text-format'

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

/** Without what documents can't hold. */
export const cleaned = (text: string): string =>
  // oxlint-disable-next-line no-control-regex -- that's what it looks for
  text.replaceAll(/[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]|\p{Surrogate}/gu, '')

export class RtfFonts {
  private readonly fonts = new Map<number, Font>()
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
          if (!purposeOf(node).isOptional && purposeOf(node).word !== 'falt') visit(node.nodes)
        } else if (node.kind === 'text') {
          if (font) font.name += this.decode(node.bytes, undefined)
        } else if (node.word === 'f') {
          font = { name: '', charset: undefined, codePage: undefined }
          this.fonts.set(node.value ?? 0, font)
        } else if (font && node.word === 'fcharset') font.charset = node.value
        else if (font && node.word === 'cpg') font.codePage = node.value
      }
    }
    visit(table.nodes)
    for (const one of this.fonts.values()) one.name = cleaned(one.name.replace(/;.*/s, '')).trim()
  }

  /** As the value of an attribute. */
  nameOf(number: number | undefined): string | undefined {
    const name = number === undefined ? undefined : this.fonts.get(number)?.name
    return name ? escapeXml10Attribute(name) : undefined
  }

  /** Letters of such a font are pictures with numbers. */
  isSymbolic(number: number | undefined): boolean {
    return number !== undefined && this.fonts.get(number)?.charset === SYMBOLS
  }

  decode(bytes: Uint8Array, number: number | undefined): string {
    const { charset, codePage } = (number === undefined ? undefined : this.fonts.get(number)) ?? {}
    const page = codePage || CODE_PAGES[charset ?? -1] || this.codePage
    let decoder = this.decoders.get(page)
    if (!decoder) this.decoders.set(page, (decoder = codePageDecoder(page)))
    return decoder.decode(bytes)
  }
}

export class RtfColors {
  private readonly colors: (string | undefined)[] = []

  read({ nodes }: RtfGroup): void {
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

interface Style {
  readonly id: string
  readonly kind: 'paragraph' | 'character'
  readonly name: string
  readonly basedOn: string | undefined
  readonly next: string | undefined
  readonly paragraph: Elements
  readonly text: Elements
}

/** Names that programs know by themselves are written in small letters. */
const builtInName = (name: string) =>
  /^(heading \d|header|footer|title|caption)$/i.test(name) && !/^title$/i.test(name) ? name.toLowerCase() : name

/** The styles of a document. A file repeats a style's look wherever it is used; only what differs is written. */
export class RtfStyles {
  private readonly styles = new Map<string, Style>()
  readonly defaults: Elements

  constructor(
    private readonly fonts: RtfFonts,
    private readonly colors: RtfColors,
  ) {
    this.defaults = textElements(plainText(fonts.first), fonts, colors)
  }

  read(sheet: RtfGroup): void {
    for (const group of groupsOf(sheet)) {
      const paragraph = plainParagraph()
      const text = plainText(this.fonts.first)
      const borders = new BorderBox()
      const words = new ParagraphWords(borders)
      let [kind, number, name]: ['s' | 'cs' | 'ts', number, string] = ['s', 0, '']
      let basedOn: number | undefined
      let next: number | undefined
      for (const node of group.nodes) {
        if (node.kind === 'text') name += this.fonts.decode(node.bytes, undefined)
        if (node.kind !== 'word') continue
        const { word, value } = node
        if (word === 's' || word === 'cs' || word === 'ts') [kind, number] = [word, value ?? 0]
        else if (word === 'sbasedon') basedOn = value
        else if (word === 'snext') next = value
        else if (!changeText(text, word, value) && !words.change(paragraph, word, value)) borders.change(word, value)
      }
      if (kind === 'ts' || (kind === 'cs' && /^default paragraph font/i.test(name))) continue
      const id = `${kind}${number}`
      delete text.style
      const look = textElements(text, this.fonts, this.colors)
      this.styles.set(id, {
        id,
        kind: kind === 's' ? 'paragraph' : 'character',
        name: cleaned(name.replace(/;.*/s, '')).trim() || `Style ${number}`,
        basedOn: basedOn === undefined || basedOn === 222 ? undefined : `${kind}${basedOn}`,
        next: next === undefined ? undefined : `s${next}`,
        paragraph: paragraphElements({ ...paragraph, style: 0, depth: 0 }, this.colors),
        // Character styles say only what they add.
        text: kind === 'cs' ? without(look, this.defaults) : look,
      })
    }
    if (!this.styles.has('s0')) {
      const look = { paragraph: new Map(), text: this.defaults, basedOn: undefined, next: undefined }
      this.styles.set('s0', { ...look, id: 's0', kind: 'paragraph', name: 'Normal' })
    }
  }

  /** The look of letters as it differs from their paragraph's style and their own. */
  text(format: TextFormat, { style }: Pick<ParagraphFormat, 'style'>): string {
    const own = this.styles.get(`cs${format.style ?? ''}`)
    const base = new Map([...(this.styles.get(`s${style}`)?.text ?? this.defaults), ...(own?.text ?? [])])
    const name = own ? `<w:rStyle w:val="${own.id}"/>` : ''
    return name + differenceOf(textElements(format, this.fonts, this.colors), base)
  }

  paragraph(format: ParagraphFormat): string {
    const style = this.styles.get(`s${format.style}`)
    const name = style && format.style ? `<w:pStyle w:val="${style.id}"/>` : ''
    const own = paragraphElements(format, this.colors)
    return name + differenceOf(own, style?.paragraph ?? new Map(), PARAGRAPH_DEFAULTS, PARAGRAPH_ORDER)
  }

  toXml(): string {
    const items = [...this.styles.values()].map((style) => {
      const { id, kind, name, basedOn, next, paragraph, text } = style
      const base = basedOn === id ? undefined : this.styles.get(basedOn ?? '')
      const baseText = kind === 'character' ? (base?.text ?? new Map()) : (base?.text ?? this.defaults)
      const look = differenceOf(text, baseText)
      const layout =
        kind === 'paragraph'
          ? differenceOf(paragraph, base?.paragraph ?? new Map(), PARAGRAPH_DEFAULTS, PARAGRAPH_ORDER)
          : ''
      return (
        `<w:style w:type="${kind}"${id === 's0' ? ' w:default="1"' : ''} w:styleId="${id}">` +
        `<w:name w:val="${escapeXml10Attribute(builtInName(name))}"/>${base ? `<w:basedOn w:val="${base.id}"/>` : ''}` +
        `${next && next !== id && this.styles.has(next) ? `<w:next w:val="${next}"/>` : ''}` +
        `${layout ? `<w:pPr>${layout}</w:pPr>` : ''}${look ? `<w:rPr>${look}</w:rPr>` : ''}</w:style>`
      )
    })
    const defaults = differenceOf(this.defaults, new Map())
    return `<w:docDefaults><w:rPrDefault><w:rPr>${defaults}</w:rPr></w:rPrDefault><w:pPrDefault/></w:docDefaults>${items.join('')}`
  }
}

const without = (elements: Elements, others: Elements): Elements =>
  new Map([...elements].filter(([name, element]) => others.get(name) !== element))
