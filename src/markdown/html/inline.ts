import { escapeHtml } from '@/ooxml'
import { serializeMathLinear } from '@/text/equations'
import { normalizeHexColor } from '@/ui/base'
import { equationOf, isDisplayedEquation } from '@/ui/canvas'
import {
  aroundAddresses,
  codeSpan,
  escapeMarkdown,
  joinInline,
  writeDestination,
  writeMarked,
  writeMath,
} from '../model'

export interface HtmlConversionOptions {
  /** A line break becomes an HTML one, which may stand alone. */
  readonly preserveBlankLines?: boolean
  /** Coloured text keeps its colour; on unless false. */
  readonly htmlTextColor?: boolean
  /** What Markdown has no marks for stays HTML, such as keys and raised letters, and the size of pictures. */
  readonly inlineHtml?: boolean
  /** Headings and paragraphs say to which side they keep, as in `Text {align=center}`. */
  readonly sides?: boolean
  /** Tables with merged cells become Markdown, too, with empty ones in their place. */
  readonly plainTables?: boolean
  /** How reference elements stand inside HTML: as themselves, or as "text". */
  readonly references?: 'text'
}

const bold = { sign: '**', element: 'strong', names: 'b, strong' }
const italic = { sign: '*', element: 'em', names: 'i, em' }
const struck = { sign: '~~', element: 'del', names: 's, del, strike' }
const marks: Readonly<Record<string, typeof bold>> = {
  strong: bold,
  b: bold,
  em: italic,
  i: italic,
  s: struck,
  del: struck,
  strike: struck,
}

const inlineNames = new Set('sub sup kbd u ins mark samp'.split(' '))

const safeNames: Readonly<Record<string, string>> = {
  strong: 'strong',
  b: 'strong',
  em: 'em',
  i: 'em',
  s: 'del',
  del: 'del',
  strike: 'del',
  sup: 'sup',
  sub: 'sub',
}

export function isElement(node: Node | null | undefined): node is HTMLElement {
  return node?.nodeType === Node.ELEMENT_NODE
}

/** White space as a page shows it. */
export function collapse(text: string | null): string {
  return (text ?? '').replaceAll(/[ \t\r\n\f]+/g, ' ')
}

/** An element that stands for something the document refers to, such as a mention: it is kept as it is. */
export function isReference(element: Element): boolean {
  return element.hasAttribute('data-qrn-reference')
}

export function referenceMarkup(element: Element): string {
  const name = element.localName
  const value = escapeHtml(element.getAttribute('data-qrn-reference') ?? '')
  return `<${name} data-qrn-reference="${value}">${escapeHtml(collapse(element.textContent).trim())}</${name}>`
}

function textColor(element: HTMLElement): string | undefined {
  return normalizeHexColor(element.style?.color || element.getAttribute('color') || '')
}

export const inlineChildren = (element: Node, options: HtmlConversionOptions): string =>
  inlineNodesToMarkdown(element.childNodes, options)

/** What stands side by side in a line: marks are read as such between the words beside them. */
export function inlineNodesToMarkdown(nodes: ArrayLike<Node>, options: HtmlConversionOptions): string {
  const parts = Array.from(nodes, (node) => htmlInlineToMarkdown(node, options))
  return parts.reduce((before, part, index) => {
    const node = nodes[index]!
    const mark = isElement(node) ? marks[node.localName] : undefined
    const [, start, inner, end] = /^(\s*)([^]*?)(\s*)$/.exec(part)!
    const isMarked = mark && inner!.startsWith(mark.sign) && inner!.endsWith(mark.sign) && !isWithinMark(node, mark)
    if (!isMarked || inner!.length <= 2 * mark.sign.length) return joinInline(before, part)
    const words = inner!.slice(mark.sign.length, -mark.sign.length)
    return before + start! + writeMarked(words, mark, start ? '' : before, end! || (parts[index + 1] ?? '')) + end!
  }, '')
}

const isWithinMark = ({ parentElement }: Node, { names }: typeof bold): boolean => !!parentElement?.closest(names)

/** The text of a block: a line break at its end only ends it. */
export const inlineText = (element: Node, options: HtmlConversionOptions): string =>
  withoutEnd(inlineChildren(element, options))

export const withoutEnd = (inline: string): string =>
  inline
    .replace(/(?:\\\n\s*)+$/, '')
    .replaceAll(/ *\\\n */g, '\\\n')
    .trim()

/** Mails and web pages have pictures of one point, by which their senders see that somebody reads them. */
const isHiddenPicture = (picture: HTMLElement): boolean =>
  (['width', 'height'] as const).some((side) =>
    /^[01](?:\.\d+)?(?:px)?$/.test(picture.style[side] || (picture.getAttribute(side) ?? '').trim()),
  )

const isWithinLine = (element: Element): boolean =>
  element.matches('a, b, code, del, em, font, i, ins, kbd, mark, s, small, span, strike, strong, sub, sup, u')

/** Behind other words of its line, a text can't begin a list or a heading. */
function followsWords(text: Node): boolean {
  for (let at: Node | null = text; at && (at === text || (isElement(at) && isWithinLine(at))); at = at.parentNode) {
    for (let before = at.previousSibling; before; before = before.previousSibling) {
      if (isElement(before) && (!isWithinLine(before) || before.querySelector('br'))) return false
      if (before.textContent?.trim()) return true
    }
  }
  return false
}

export function htmlInlineToMarkdown(node: Node, options: HtmlConversionOptions = {}): string {
  if (node.nodeType === Node.TEXT_NODE) {
    const isLineStart = !followsWords(node)
    const text = collapse(node.textContent)
    // In the words of a link, an address is one of them.
    if (node.parentElement?.closest('a')) return escapeMarkdown(text, isLineStart)
    return aroundAddresses(text, (part, at) => escapeMarkdown(part, isLineStart && at === 0))
  }
  if (!isElement(node)) return ''
  if (isReference(node)) return referenceMarkup(node)
  const name = node.localName
  if (name === 'br') return options.preserveBlankLines ? '<br>' : '\\\n'
  if (name === 'code') {
    const code = collapse(node.textContent)
    return code && codeSpan(code)
  }
  if (name === 'img') {
    if (isHiddenPicture(node)) return ''
    const source = node.getAttribute('src') ?? ''
    // An empty line would end the picture.
    const alt = collapse(node.getAttribute('alt')).trim()
    const sizes = ['width', 'height'].filter((side) => node.hasAttribute(side))
    // Not every program takes the address of a drawing that is in the text.
    const isDrawing = /^data:image\/svg/i.test(source)
    if (options.inlineHtml && (sizes.length || isDrawing)) {
      const attributes = sizes.map((key) => ` ${key}="${escapeHtml(node.getAttribute(key) ?? '')}"`)
      return `<img src="${escapeHtml(source)}" alt="${escapeHtml(alt)}"${attributes.join('')}>`
    }
    return `![${escapeMarkdown(alt)}](${writeDestination(source)})`
  }
  if (node.matches('li input[type="checkbox"]')) return node.hasAttribute('checked') ? '[x] ' : '[ ] '
  const equation = equationOf(node)
  if (equation) {
    return writeMath(serializeMathLinear(equation, 'latex'), isDisplayedEquation(node))
  }
  const content = inlineChildren(node, options)
  if (name === 'a') {
    const target = node.getAttribute('href')
    // Some headings have a link to themselves that shows only a sign.
    if (target === null || !content.trim()) return content
    // Markdown has no links that run something, or lead to a file of the device.
    if (/^\s*(?:javascript|vbscript|file|data):/i.test(target)) return content
    // An address with blanks is none without brackets around it.
    const address = /[\s<>]/.test(target) ? writeDestination(target) : target.replaceAll(/[()]/g, String.raw`\$&`)
    return `[${content}](${address})`
  }
  if (!content.trim()) return content
  const mark = marks[name]
  if (mark) return isWithinMark(node, mark) ? content : surround(content, mark.sign)
  // Without them, 10² would be 102.
  const isRaised = name === 'sup' || name === 'sub'
  if (isRaised || (options.inlineHtml && inlineNames.has(name))) return `<${name}>${content}</${name}>`
  const color = options.htmlTextColor === false ? undefined : textColor(node)
  return color ? `<span style="color:${color}">${content}</span>` : content
}

/** White space at the ends stays outside, since `** a **` is not bold. */
function surround(content: string, mark: string): string {
  const [, lead, inner, trail] = /^(\s*)([^]*?)(\s*)$/.exec(content)!
  return lead! + mark + inner! + mark + trail!
}

/** Inline HTML with nothing but what it means. */
export function htmlInlineToSafeHtml(node: Node, options: HtmlConversionOptions = {}): string {
  if (node.nodeType === Node.TEXT_NODE) return escapeHtml(collapse(node.textContent))
  if (!isElement(node)) return ''
  if (isReference(node)) {
    return options.references === 'text' ? escapeHtml(referenceMarkup(node)) : referenceMarkup(node)
  }
  const name = node.localName
  if (name === 'br') return '<br>'
  if (name === 'code') return `<code>${escapeHtml(collapse(node.textContent))}</code>`
  if (name === 'img') {
    const [source, text] = ['src', 'alt'].map((attribute) => escapeHtml(node.getAttribute(attribute) ?? ''))
    return `<img src="${source}" alt="${text}">`
  }
  const content = safeChildren(node, options)
  if (name === 'a') {
    const target = node.getAttribute('href')
    return target === null ? content : `<a href="${escapeHtml(target)}">${content}</a>`
  }
  const safeName = safeNames[name]
  if (safeName) return `<${safeName}>${content}</${safeName}>`
  const color = options.htmlTextColor === false ? undefined : textColor(node)
  return color ? `<span style="color:${color}">${content}</span>` : content
}

export function safeChildren(element: Node, options: HtmlConversionOptions): string {
  return Array.from(element.childNodes, (child) => htmlInlineToSafeHtml(child, options)).join('')
}
