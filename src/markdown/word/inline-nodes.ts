import type { Token } from 'markdown-it'
import type { InlineNode, TextFormat } from '@/word/model'
import { mathTokenType, type WrittenReference } from '../model/parser'
import { convertFormula } from '../render/math'
import { attributeOf, type HtmlTag, isForeignTag, linkAddress, lookOf, readOpeningTag, withinTag } from './html-tags'
import { codeFont, linkLook } from './styles'

/** Gives each node of a document an id of its own. */
export type NodeIds = (kind: string) => string

export interface PictureSize {
  readonly widthPx: number
  readonly heightPx: number
}

export interface InlineOptions {
  readonly id: NodeIds
  /** Of pictures whose size is known, by their addresses. */
  readonly sizes?: ReadonlyMap<string, PictureSize>
  /**
   * HTML between the words looks like what it means. What has no look stays as its source on a page to write on, and is
   * left out on one that is only read. Without this all of it is source.
   */
  readonly html?: 'written' | 'read' | undefined
}

export const checkBoxes = { ' ': '☐', x: '☑' } as const

/** Marks of text that is written back just as it stands. */
export const rawTextType = 'markdown:html'
export const softBreakType = 'markdown:softbreak'
/** A picture that HTML brings; its path is the tag. */
export const htmlPictureType = 'markdown:html-picture'

/** The size that a tag asks for. One side follows the other, once the picture's own size is known. */
export function htmlPictureSize(source: string, natural: PictureSize | undefined): Partial<PictureSize> {
  const [widthPx, heightPx] = ['width', 'height'].map((name) =>
    Number(/^(\d+)(?:px)?$/.exec(attributeOf(source, name) ?? '')?.[1]),
  )
  if (widthPx && heightPx) return { widthPx, heightPx }
  if (!natural) return {}
  const scale = widthPx ? widthPx / natural.widthPx : heightPx ? heightPx / natural.heightPx : 1
  return { widthPx: Math.round(natural.widthPx * scale), heightPx: Math.round(natural.heightPx * scale) }
}

/** The address that a name stands for, and how it is named. */
export interface LinkReference extends WrittenReference {
  readonly address: string
  readonly title: string
}

/** What a link or a picture is written with: its attributes, and the name of its address. */
function anchorsOf(named: Token, closing: Token | undefined, address: string, title = '') {
  const reference = (named.meta as { readonly reference?: WrittenReference } | null)?.reference
  if (!reference) return withAttributes(closing)
  const [attributes = ''] = withAttributes(closing).sourceAnchors ?? []
  return { sourceAnchors: [attributes, { ...reference, address, title } satisfies LinkReference] }
}

/** Attributes in braces. Where a paragraph is split, its second part has no anchors, so they stay with the first. */
export const withAttributes = (token: Token | undefined) => {
  const attributes = (token?.meta as { readonly attributes?: string } | null | undefined)?.attributes
  return attributes ? { sourceAnchors: [attributes] } : {}
}

const isLineBreakTag = (text: string) => /^<br\s*\/?>$/i.test(text)

/** Inline Markdown as the nodes of a Word paragraph. */
export function inlineNodes(tokens: readonly Token[], options: InlineOptions): InlineNode[] {
  const reader = new InlineReader(tokens, options)
  return reader.read({})
}

class InlineReader {
  private at = 0
  /** What ended the element that was read last. */
  private closed: Token | undefined

  constructor(
    private readonly tokens: readonly Token[],
    private readonly options: InlineOptions,
  ) {}

  read(format: TextFormat, closing?: string, end = this.tokens.length): InlineNode[] {
    const nodes: InlineNode[] = []
    while (this.at < end) {
      const token = this.tokens[this.at++]!
      if (token.type === closing) {
        this.closed = token
        break
      }
      nodes.push(...this.nodesOf(token, format))
    }
    return nodes
  }

  /** The attributes of a mark are kept by the last text that has it. */
  private marked(format: TextFormat, closing: string): InlineNode[] {
    const nodes = this.read(format, closing)
    const last = nodes.at(-1)
    return last ? nodes.with(-1, { ...last, ...withAttributes(this.closed) }) : nodes
  }

  private text(text: string, format: TextFormat, sourceType?: `markdown:${string}`): InlineNode[] {
    if (!text) return []
    return [{ id: this.options.id('text'), type: 'text', text, format, ...(sourceType && { sourceType }) }]
  }

  private nodesOf(token: Token, format: TextFormat): InlineNode[] {
    const { id } = this.options
    const { content, attrs } = token
    const attribute = (name: string) => attrs?.find(([key]) => key === name)?.[1]?.toString()
    switch (token.type) {
      case 'text':
      case 'text_special':
        return this.text(content, format)
      case 'softbreak':
        return this.text(' ', format, softBreakType)
      case 'hardbreak':
        return [{ id: id('break'), type: 'break', breakType: 'line' }]
      case 'code_inline':
        return this.text(content, { ...format, fontFamily: codeFont }, 'markdown:inline-code').map((node) => ({
          ...node,
          ...withAttributes(token),
        }))
      case 'strong_open':
        return this.marked({ ...format, bold: true }, 'strong_close')
      case 'em_open':
        return this.marked({ ...format, italic: true }, 'em_close')
      case 's_open':
        return this.marked({ ...format, strikethrough: true }, 's_close')
      case 'link_open': {
        const [url = '', tooltip] = [attribute('href'), attribute('title')]
        const isBare = token.markup === 'linkify'
        const children = this.read({ ...format, ...linkLook }, 'link_close')
        const sourceType = isBare ? ({ sourceType: 'markdown:bare-link' } as const) : undefined
        const own = { ...(tooltip && { tooltip }), ...sourceType, ...anchorsOf(token, this.closed, url, tooltip) }
        return [{ id: id('link'), type: 'hyperlink', url, children, ...own }]
      }
      case 'image': {
        const [src = '', title] = [attribute('src'), attribute('title')]
        const size = this.options.sizes?.get(src)
        const altText = content || (token.children?.map((child) => child.content).join('') ?? '')
        const own = {
          src,
          altText,
          wrap: 'inline' as const,
          ...size,
          ...(title && { sourcePath: title }),
          ...anchorsOf(token, token, src, title),
        }
        return [{ id: id('image'), type: 'inlinePicture', ...own }]
      }
      case mathTokenType: {
        const formula = convertFormula(content, token.markup === '$$')
        const source = `${token.markup}${content}${token.markup}`
        if (!formula) return this.text(source, format, rawTextType)
        const { ast, mathMl } = formula
        const display = token.markup === '$$'
        return [{ id: id('math'), type: 'math', ast, mathMl, display, textFallback: content, sourcePath: source }]
      }
      case 'html_inline':
        return isLineBreakTag(content)
          ? [{ id: id('break'), type: 'break', breakType: 'line' }]
          : this.html(token, format)
      default:
        return []
    }
  }

  private html({ content: source, level }: Token, format: TextFormat): InlineNode[] {
    const { html, id } = this.options
    if (html && /^<img\s/i.test(source)) return this.htmlPicture(source)
    const tag = html && readOpeningTag(source)
    const end = html ? this.closingTag(source, level) : -1
    if (tag && end > this.at) {
      const look = lookOf(tag)
      const url = tag.name === 'a' ? linkAddress(source) : undefined
      const children = this.read({ ...format, ...look, ...(url && linkLook) }, undefined, end)
      this.at = end + 1
      const nodes: InlineNode[] = url ? [{ id: id('link'), type: 'hyperlink', url, children }] : children
      return html === 'read' ? nodes : this.within(tag, nodes)
    }
    if (html !== 'read') return this.text(source, { ...format, fontFamily: codeFont, color: '6E7781' }, rawTextType)
    // Scripts and the like aren't to be read.
    if (end >= this.at && isForeignTag(source)) this.at = end + 1
    return []
  }

  private within(tag: HtmlTag, nodes: readonly InlineNode[]): InlineNode[] {
    const number = this.options.id('tag')
    return nodes.map((node) => withinTag(node, number, tag))
  }

  /** Where the element ends that an opening tag begins; -1 when it doesn't end between the same marks. */
  private closingTag(source: string, level: number): number {
    const name = /^<([a-z][\w-]*)/i.exec(source)?.[1]
    if (!name) return -1
    const pattern = new RegExp(`^<(/?)${name}(?=[\\s>])`, 'i')
    let depth = 1
    for (let at = this.at; at < this.tokens.length; at++) {
      const token = this.tokens[at]!
      if (token.level < level) return -1
      const found = token.type === 'html_inline' && token.level === level ? pattern.exec(token.content) : null
      if (found) depth += found[1] ? -1 : 1
      if (!depth) return at
    }
    return -1
  }

  private htmlPicture(source: string): InlineNode[] {
    const src = attributeOf(source, 'src')
    if (!src) return []
    const size = htmlPictureSize(source, this.options.sizes?.get(src))
    const own = { src, altText: attributeOf(source, 'alt') ?? '', wrap: 'inline', ...size } as const
    const written = { sourceType: htmlPictureType, sourcePath: source } as const
    return [{ id: this.options.id('image'), type: 'inlinePicture', ...own, ...written }]
  }
}

/** Text of several lines, a break between them. */
export function textLines(text: string, id: NodeIds, format: TextFormat = {}): InlineNode[] {
  return text
    .split('\n')
    .flatMap((line, index): InlineNode[] => [
      ...(index ? [{ id: id('break'), type: 'break', breakType: 'line' } as const] : []),
      ...(line ? [{ id: id('text'), type: 'text', text: line, format } as const] : []),
    ])
}
