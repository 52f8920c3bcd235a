import type { InlineNode, TextFormat } from '@/word/model'
import { codeFont } from './styles'

/** An element within a paragraph, by its opening tag as it is written. */
export interface HtmlTag {
  readonly name: string
  readonly source: string
}

const mono = { fontFamily: codeFont }
const bold = { bold: true }
const italic = { italic: true }
const struck = { strikethrough: true }
const underlined = { underline: 'single' }
/** How text in these elements looks. In others it looks like the text around it. */
const looks: Readonly<Record<string, TextFormat>> = {
  b: bold,
  strong: bold,
  i: italic,
  em: italic,
  cite: italic,
  var: italic,
  dfn: italic,
  s: struck,
  strike: struck,
  del: struck,
  u: underlined,
  ins: underlined,
  sub: { subscript: true },
  sup: { superscript: true },
  code: mono,
  samp: mono,
  tt: mono,
  kbd: { ...mono, shading: 'EAEEF2' },
  mark: { shading: 'FFF8C5' },
}

/** What they hold is no text of the paragraph. */
const foreign = new Set('script style iframe object embed noscript template textarea title select'.split(' '))

/** An opening tag whose element holds text; nothing for other pieces of HTML. */
export function readOpeningTag(source: string): HtmlTag | undefined {
  const name = /^<([a-z][\w-]*)(?:\s.*)?(?<!\/)>$/i.exec(source)?.[1]?.toLowerCase()
  return name && !foreign.has(name) ? { name, source } : undefined
}

export const isForeignTag = (source: string): boolean =>
  foreign.has(/^<([a-z][\w-]*)/i.exec(source)?.[1]?.toLowerCase() ?? '')

/** The value of an attribute, with the signs that HTML writes in its own way. */
export function attributeOf(source: string, name: string): string | undefined {
  const found = new RegExp(`\\s${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)'|([^\\s"'>]+))`, 'i').exec(source)
  const signs: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': "'" }
  return (found?.[1] ?? found?.[2] ?? found?.[3])?.replaceAll(
    /&(amp|lt|gt|quot|#39);/g,
    (_, sign: string) => signs[sign]!,
  )
}

/** The address of a link that may be followed. */
export function linkAddress(source: string): string | undefined {
  const address = attributeOf(source, 'href')?.trim()
  const scheme = /^([a-z][a-z\d+.-]*):/i.exec(address?.replaceAll(/[\0- ]/g, '') ?? '')?.[1]
  return address && (!scheme || /^(?:https?|mailto|tel)$/i.test(scheme)) ? address : undefined
}

export function lookOf({ name, source }: HtmlTag): TextFormat {
  const color = /(?:^|[\s;"'])color\s*:\s*#([\da-f]{6})\b/i.exec(attributeOf(source, 'style') ?? '')?.[1]
  return { ...looks[name], ...(color && { color: color.toUpperCase() }) }
}

/*
 * Each node names the elements around it, the outermost first, so that they are written back as they were. An element
 * has a number of its own: two that stand side by side stay two.
 */
const mark = 'markdown-tag-'

export const withinTag = (node: InlineNode, number: string, { source }: HtmlTag): InlineNode => ({
  ...node,
  sourceId: [`${mark}${number} ${source}`, ...(node.sourceId?.startsWith(mark) ? [node.sourceId] : [])].join('\n'),
})

/** The outermost element around a node. One whose look somebody has taken off counts no more. */
export function tagAround(node: InlineNode): string | undefined {
  if (!node.sourceId?.startsWith(mark)) return undefined
  return node.sourceId.split('\n').find((entry) => {
    const tag = tagOf(entry)
    if (tag.name === 'a') return node.type === 'hyperlink' && node.url === linkAddress(tag.source)
    return node.type !== 'text' || Object.entries(lookOf(tag)).every(([key, value]) => node.format[key] === value)
  })
}

export function tagOf(entry: string): HtmlTag {
  const source = entry.slice(entry.indexOf(' ') + 1)
  return { source, name: /^<([\w-]+)/.exec(source)![1]!.toLowerCase() }
}

/** What stands in the element, as if the element weren't there. */
export function withoutTag(node: InlineNode, entry: string): readonly InlineNode[] {
  const tag = tagOf(entry)
  const entries = node.sourceId!.split('\n')
  const inner = entries.slice(entries.indexOf(entry) + 1).join('\n')
  const bare = withoutLook({ ...node, sourceId: inner }, lookOf(tag))
  return tag.name === 'a' && bare.type === 'hyperlink' ? bare.children : [bare]
}

function withoutLook(node: InlineNode, look: TextFormat): InlineNode {
  if (node.type === 'text') {
    const format = Object.entries(node.format).filter(([key, value]) => look[key] !== value)
    return { ...node, format: Object.fromEntries(format) }
  }
  return 'children' in node ? { ...node, children: node.children.map((child) => withoutLook(child, look)) } : node
}
