import { isSeenThrough, writeOutPlaces } from './copied-page'
import { writeOutEquations } from './pasted-equations'

/*
 * What is copied out of a page that we show looks as its author made it: the colours, fonts and sizes that somebody reads
 * it in are no part of it. Browsers would give these along, and forget the pictures.
 */

/** Their items and cells mean nothing without them. */
const WHOLE = 'ul, ol, dl, table'
/** These are empty for a reason. */
const EMPTY = 'img, input, br, hr, th, td, math'
const UNSEEN = 'button, script, style, [aria-hidden="true"]'
/** They are bold or slanted by themselves. */
const BY_NAME = 'h1, h2, h3, h4, h5, h6, th, b, strong, i, em, cite, dfn, address'
const ATTRIBUTES = ['colspan', 'rowspan', 'start', 'type', 'checked', 'value', 'dir', 'lang', 'alt']
const LINES =
  'address, article, aside, blockquote, dd, div, dl, dt, figcaption, figure, footer, h1, h2, h3, h4, h5, h6, header, li, ol, p, pre, section, table, tr, ul'

/** The styles that an author gives an element, unless its place or name gives them, too. */
function ownLook(element: Element, around: CSSStyleDeclaration): string {
  const style = element.ownerDocument.defaultView!.getComputedStyle(element)
  const look: Record<string, string> = {}
  const isNamed = element.matches(BY_NAME)
  if (!isNamed && style.fontWeight !== around.fontWeight) look['font-weight'] = style.fontWeight
  if (!isNamed && style.fontStyle !== around.fontStyle) look['font-style'] = style.fontStyle
  const isLink = element.closest('a[href]') !== null
  const line = isLink ? undefined : /underline|line-through/.exec(style.textDecorationLine)?.[0]
  if (line) look['text-decoration'] = line
  if (!isLink && style.color !== around.color) look.color = style.color
  if (!isSeenThrough(style.backgroundColor)) look['background-color'] = style.backgroundColor
  if (/^(?:super|sub)$/.test(style.verticalAlign)) look['vertical-align'] = style.verticalAlign
  const isBlock = !style.display.startsWith('inline')
  if (isBlock && /^(?:center|right|end)$/.test(style.textAlign)) look['text-align'] = style.textAlign
  for (const side of element.matches('td, th') ? ['top', 'right', 'bottom', 'left'] : []) {
    const [width, kind, color] = ['width', 'style', 'color'].map((one) =>
      style.getPropertyValue(`border-${side}-${one}`),
    )
    if (kind !== 'none' && width !== '0px') look[`border-${side}`] = `${width} ${kind} ${color}`
  }
  return Object.entries(look)
    .map(([name, value]) => `${name}: ${value}`)
    .join('; ')
}

/** The words of a page, with a line for each of its paragraphs and rows. */
function plainly(page: Element): string {
  writeOutEquations(page)
  let text = ''
  const endLine = () => {
    text = text.replace(/ +$/, '')
    if (text && !text.endsWith('\n')) text += '\n'
  }
  const read = (parent: Node, isCode: boolean) => {
    for (const node of parent.childNodes) {
      if (node.nodeType === Node.TEXT_NODE) {
        const words = isCode ? node.textContent! : node.textContent!.replaceAll(/[\t\n\r ]+/g, ' ')
        text += isCode || !/(?:^|[\s])$/.test(text) ? words : words.trimStart()
      } else if (node.nodeType === Node.ELEMENT_NODE) {
        const element = node as Element
        const isLine = element.matches(LINES)
        if (isLine && !element.matches('td > :first-child, th > :first-child')) endLine()
        if (element.localName === 'br') text += '\n'
        read(element, isCode || element.localName === 'pre')
        if (element.matches('td, th')) text = text.trimEnd() + (element.nextElementSibling ? '\t' : '')
        else if (isLine) endLine()
      }
    }
  }
  read(page, false)
  return text.trim()
}

/** The words of copied HTML. Browsers give each letter of a formula a line of its own in the plain text beside it. */
export function wordsOfPage(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  writeOutPlaces(body)
  return plainly(body)
}

/**
 * The part of a shown page that a range chooses, for the clipboard; nothing where it chooses nothing there. `addressOf`
 * gives a picture an address that others can follow, too.
 */
export function copiedPage(
  shown: Element,
  range: Range,
  addressOf: (address: string) => string | undefined = (address) => address,
): { readonly plainText: string; readonly html: string } | undefined {
  const { startContainer, endContainer, commonAncestorContainer } = range
  const page = shown.ownerDocument
  const styleOf = (element: Element) => page.defaultView!.getComputedStyle(element)

  function picture(element: Element, address: string | null): Element | undefined {
    const src = address && addressOf(address)
    if (!src) return undefined
    const image = page.createElement('img')
    const { width, height } = element.getBoundingClientRect()
    image.setAttribute('src', src)
    image.setAttribute('alt', element.getAttribute('alt') ?? '')
    image.setAttribute('width', String(Math.round(width)))
    image.setAttribute('height', String(Math.round(height)))
    return image
  }

  function copy(node: Node): Node | undefined {
    if (!range.intersectsNode(node)) return undefined
    if (node.nodeType === Node.TEXT_NODE) {
      const { data } = node as Text
      const end = node === endContainer ? range.endOffset : data.length
      return page.createTextNode(data.slice(node === startContainer ? range.startOffset : 0, end))
    }
    if (node.nodeType !== Node.ELEMENT_NODE) return undefined
    const element = node as Element
    const { localName } = element
    if (element.matches(UNSEEN) || styleOf(element).display === 'none') return undefined
    if (localName === 'math') return element.cloneNode(true)
    if (localName === 'img') return picture(element, element.getAttribute('src'))
    if (localName === 'svg') return picture(element, element.querySelector('image')?.getAttribute('href') ?? null)
    const { display, float, position } = styleOf(element)
    // Books write their verses so.
    const isVerse = localName === 'span' && display === 'block' && float === 'none' && !/absolute|fixed/.test(position)
    const made = page.createElement(isVerse ? 'div' : localName)
    for (const name of ATTRIBUTES) {
      const value = element.getAttribute(name)
      if (value !== null) made.setAttribute(name, value)
    }
    const language = localName === 'code' && /\blanguage-\S+/.exec(element.className)?.[0]
    if (language) made.className = language
    const target = localName === 'a' ? element.getAttribute('href') : null
    if (target && /^(?:https?|mailto|tel):/i.test(target)) made.setAttribute('href', target)
    const look = ownLook(element, styleOf(element.parentElement ?? element))
    if (look) made.setAttribute('style', look)
    made.append(...copies(element))
    // Numbers of verses stand at the other side of the page.
    if (float === 'right' && made.textContent) made.prepend(' ')
    return made.matches(EMPTY) || made.textContent !== '' || made.querySelector(EMPTY) ? made : undefined
  }
  const copies = (parent: Node) => [...parent.childNodes].flatMap((child) => copy(child) ?? [])

  // Words keep the emphasis around them, but a few of them are no heading or item.
  let top = commonAncestorContainer as Element
  const isPart = () => styleOf(top).display.startsWith('inline') || top.matches('thead, tbody, tfoot, tr')
  while (top.nodeType !== Node.ELEMENT_NODE || (shown.contains(top) && top !== shown && isPart())) {
    top = top.parentElement!
  }
  if (!shown.contains(top)) top = shown
  const isWhole = top.matches(WHOLE) || (top.matches('pre') && range.toString().includes('\n'))
  const copied = page.createElement('div')
  copied.append(...(isWhole ? [copy(top) ?? ''] : copies(top)))
  const html = copied.innerHTML
  return html ? { html, plainText: plainly(copied) } : undefined
}
