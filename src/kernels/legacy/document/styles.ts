/*
 * Keeps the styles of a document and writes text and paragraphs as differences from them. Each
 * added style is turned into element maps at once; later calls to text and paragraph build the
 * maps of a given format and let differenceOf compare the two. Document defaults, made from plain
 * text in the default font, are the ground beneath styles without a base. Styles should be added
 * before formats that use them are written, because a style not yet known is neither named nor
 * compared with.
 */
import { attributeText } from '@/ooxml'
import { cleaned } from '../cleaned'
import type { Colors, Fonts } from './look'
import {
  PARAGRAPH_DEFAULTS,
  PARAGRAPH_ORDER,
  paragraphElements,
  type ParagraphFormat,
  plainParagraph,
} from './paragraph-format'
import { differenceOf, type Elements, plainText, textElements, type TextFormat } from './text-format'

/** A style with its whole look, whatever it is based on. */
export interface StyleDefinition {
  readonly kind: 'paragraph' | 'character'
  /** Unique among the styles of its kind; paragraphs without a style have number 0. */
  readonly number: number
  readonly name: string
  readonly basedOn?: number
  readonly next?: number
  readonly paragraph: ParagraphFormat
  readonly text: TextFormat
}

interface Style {
  readonly id: string
  readonly definition: StyleDefinition
  readonly paragraph: Elements
  readonly text: Elements
}

/**
 * The prefix keeps the two kinds apart: paragraph style 1 is "s1" and character style 1 is "cs1".
 */
const idOf = (kind: StyleDefinition['kind'], number: number | undefined) =>
  `${kind === 'paragraph' ? 's' : 'cs'}${number}`

/** Names that programs know by themselves are written in small letters. */
const builtInName = (name: string) =>
  /^(heading \d|header|footer|caption|toc \d)$/i.test(name) ? name.toLowerCase() : name

/** The styles of a document. Older files repeat a style's look wherever it is used; only what differs is written. */
export class StyleSheet {
  private readonly styles = new Map<string, Style>()
  private readonly defaults: Elements

  constructor(
    private readonly fonts: Fonts,
    private readonly colors: Colors,
    private readonly defaultFont: number | undefined,
  ) {
    this.defaults = textElements(plainText(defaultFont), fonts, colors)
    // Number 0 exists from the start, so paragraphs without a style have something to be compared
    // with. A later paragraph style with number 0 replaces it.
    this.add({
      kind: 'paragraph',
      number: 0,
      name: 'Normal',
      paragraph: plainParagraph(),
      text: plainText(defaultFont),
    })
  }

  add(definition: StyleDefinition): void {
    const { kind, number, paragraph, text } = definition
    const id = idOf(kind, number)
    const { style: _, ...own } = text
    // The look is complete, not just what differs from the base, so comparing with the direct base
    // is enough and no chain has to be followed.
    const look = textElements(own, this.fonts, this.colors)
    this.styles.set(id, {
      id,
      definition,
      paragraph: paragraphElements({ ...paragraph, style: 0, depth: 0 }, this.colors),
      // Character styles say only what they add.
      text: kind === 'character' ? without(look, this.defaults) : look,
    })
  }

  /** The look of letters as it differs from their paragraph's style and their own. */
  text(format: TextFormat, { style }: Pick<ParagraphFormat, 'style'>): string {
    const own = format.style === undefined ? undefined : this.styles.get(idOf('character', format.style))
    // Later entries win, so the character style covers the paragraph's. With a paragraph style of
    // size 28 in bold, text of size 28 that isn't bold yields only the element that turns bold
    // off.
    const base = new Map([...(this.styles.get(idOf('paragraph', style))?.text ?? this.defaults), ...(own?.text ?? [])])
    const name = own ? `<w:rStyle w:val="${own.id}"/>` : ''
    return name + differenceOf(textElements(format, this.fonts, this.colors), base)
  }

  paragraph(format: ParagraphFormat): string {
    const style = this.styles.get(idOf('paragraph', format.style))
    // Style 0 is the default style and needs no name, yet the layout is still compared with it
    // below.
    const name = style && format.style ? `<w:pStyle w:val="${style.id}"/>` : ''
    const own = paragraphElements(format, this.colors)
    return name + differenceOf(own, style?.paragraph ?? new Map(), PARAGRAPH_DEFAULTS, PARAGRAPH_ORDER)
  }

  toXml(): string {
    const items = [...this.styles.values()].map((style) => this.styleElement(style))
    const defaults = differenceOf(textElements(plainText(this.defaultFont), this.fonts, this.colors), new Map())
    return `<w:docDefaults><w:rPrDefault><w:rPr>${defaults}</w:rPr></w:rPrDefault><w:pPrDefault/></w:docDefaults>${items.join('')}`
  }

  private styleElement({ id, definition, paragraph, text }: Style): string {
    const { kind, number, name, basedOn, next } = definition
    const isParagraph = kind === 'paragraph'
    // Looked up only when writing, so a base may be added after the styles that build on it. A
    // style based on itself or on an unknown number is written without a base.
    const base = basedOn === undefined || basedOn === number ? undefined : this.styles.get(idOf(kind, basedOn))
    const follower = next === undefined || next === number ? undefined : this.styles.get(idOf('paragraph', next))
    // A character style without a base is compared with nothing, because add has already removed
    // the defaults from it.
    const look = differenceOf(text, base?.text ?? (isParagraph ? this.defaults : new Map()))
    const layout = isParagraph
      ? differenceOf(paragraph, base?.paragraph ?? new Map(), PARAGRAPH_DEFAULTS, PARAGRAPH_ORDER)
      : ''
    return (
      `<w:style w:type="${kind}"${id === 's0' ? ' w:default="1"' : ''} w:styleId="${id}">` +
      `<w:name w:val="${attributeText(builtInName(cleaned(name)))}"/>${base ? `<w:basedOn w:val="${base.id}"/>` : ''}` +
      `${follower ? `<w:next w:val="${follower.id}"/>` : ''}` +
      `${layout ? `<w:pPr>${layout}</w:pPr>` : ''}${look ? `<w:rPr>${look}</w:rPr>` : ''}</w:style>`
    )
  }
}

/**
 * Compares whole elements as text. Without this, a character style would carry the default size
 * and override that of the paragraph it stands in.
 */
const without = (elements: Elements, others: Elements): Elements =>
  new Map([...elements].filter(([name, element]) => others.get(name) !== element))
